// A part of another texture, with a margin around it if need be: many small pictures in one large one.
#pragma once

#include "scene/textures/texture.h"

class AtlasTexture : public Texture {
	OBJECT_CLASS(AtlasTexture, Texture);
	RESOURCE_EXTENSION("atlastex");

	Ref<Texture> atlas;
	// In the atlas's pixels. A side of 0 stands for the whole of the atlas's.
	Rect2 region;
	// Where the region lies in this texture, and how much wider and higher this texture is than the region.
	Rect2 margin;
	// Nothing of the atlas outside the region shines through.
	bool filter_clip = false;

	Rect2 _get_shown_region() const;
	void _draw(const RID &p_canvas_item, const Rect2 &p_rect, const Rect2 &p_src_rect, const Color &p_modulate, bool p_transpose,
			const Ref<Texture> &p_normal_map) const;

protected:
	static void _bind_methods();

public:
	void set_atlas(const Ref<Texture> &p_atlas);
	Ref<Texture> get_atlas() const { return atlas; }
	void set_region(const Rect2 &p_region);
	Rect2 get_region() const { return region; }
	void set_margin(const Rect2 &p_margin);
	Rect2 get_margin() const { return margin; }
	void set_filter_clip(bool p_enable);
	bool has_filter_clip() const { return filter_clip; }

	// The atlas's.
	RID get_rid() const override { return _get_rid_or_none(atlas); }
	int get_width() const override;
	int get_height() const override;
	bool is_pixel_opaque(int p_x, int p_y) const override;
	bool has_alpha() const override { return atlas.is_valid() && atlas->has_alpha(); }
	void set_flags(uint32_t p_flags) override;
	uint32_t get_flags() const override { return atlas.is_valid() ? atlas->get_flags() : 0; }
	bool stands_on(const Texture *p_texture) const override;

	void draw(const RID &p_canvas_item, const Point2 &p_position, const Color &p_modulate = Color(1, 1, 1), bool p_transpose = false,
			const Ref<Texture> &p_normal_map = Ref<Texture>()) const override;
	void draw_rect(const RID &p_canvas_item, const Rect2 &p_rect, bool p_tile, const Color &p_modulate = Color(1, 1, 1),
			bool p_transpose = false, const Ref<Texture> &p_normal_map = Ref<Texture>()) const override;
	void draw_rect_region(const RID &p_canvas_item, const Rect2 &p_rect, const Rect2 &p_src_rect, const Color &p_modulate = Color(1, 1, 1),
			bool p_transpose = false, const Ref<Texture> &p_normal_map = Ref<Texture>(), bool p_clip_uv = true) const override;
	bool map_rect_region(const Rect2 &p_rect, const Rect2 &p_src_rect, Rect2 &r_rect, Rect2 &r_src_rect) const override;
};
