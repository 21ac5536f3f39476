// A texture whose pixels are written by code outside the engine, which asks for the renderer's own number of it.
#pragma once

#include "core/math/truncation.h"
#include "scene/textures/texture.h"

class ExternalTexture : public Texture {
	OBJECT_CLASS(ExternalTexture, Texture);

	// Empty only without a rendering server.
	RID texture;
	Size2 size = Size2(1, 1);

protected:
	static void _bind_methods();

public:
	ExternalTexture();
	~ExternalTexture() override;

	// Ignored unless both sides are above 0.
	void set_size(const Size2 &p_size);
	uint32_t get_external_texture_id() const;

	RID get_rid() const override { return texture; }
	int get_width() const override { return truncate_to_int(size.width); }
	int get_height() const override { return truncate_to_int(size.height); }
	Size2 get_size() const override { return size; }
	bool has_alpha() const override { return true; }
	void set_flags(uint32_t p_flags) override {}
	uint32_t get_flags() const override { return 0; }
};
