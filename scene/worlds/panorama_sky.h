// A sky from a picture of the whole surroundings: once around from left to right, from above to below.
//
// Working out what surfaces reflect of it takes a while: where the picture is a film, they follow a few times a second.
#pragma once

#include "scene/textures/texture.h"
#include "scene/worlds/sky.h"

class PanoramaSky : public Sky {
	OBJECT_CLASS(PanoramaSky, Sky);

	// As long as this object lives; empty only without a rendering server.
	RID sky_rid;
	Ref<Texture> panorama;
	// Once a frame, while the reflections are too new to be made anew; and when that was last.
	bool is_watching = false;
	uint64_t watched_msec = 0;
	uint64_t radiance_age_msec = 0;
	// There were changes that don't count yet.
	bool is_radiance_late = false;

	void _panorama_changed();
	void _watch_panorama();
	void _watch_next_frame();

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
