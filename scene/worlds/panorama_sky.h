// A sky from a picture of the whole surroundings: once around from left to right, from above to below.
#pragma once

#include "scene/textures/texture.h"
#include "scene/worlds/sky.h"

class PanoramaSky : public Sky {
	OBJECT_CLASS(PanoramaSky, Sky);

	// As long as this object lives; empty only without a rendering server.
	RID sky_rid;
	Ref<Texture> panorama;

protected:
	static void _bind_methods();
	void _apply_radiance() override;

public:
	PanoramaSky();
	~PanoramaSky() override;

	RID get_rid() const override { return sky_rid; }
	void set_panorama(const Ref<Texture> &p_texture);
	Ref<Texture> get_panorama() const { return panorama; }
};
