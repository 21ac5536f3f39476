// Shows a texture, or a region of it. The picture may be a grid of frames, of which one is seen at a time.
#pragma once

#include "scene/2d/node_2d.h"

class Sprite : public Node2D {
	OBJECT_CLASS(Sprite, Node2D);

	Ref<Texture> texture;
	Ref<Texture> normal_map;
	bool centered = true;
	Vector2 offset;
	bool flip_h = false;
	bool flip_v = false;
	bool region_enabled = false;
	// In pixels of the texture.
	Rect2 region_rect;
	// Nothing from outside the region shines through at its edges.
	bool region_filter_clip = false;
	// Row by row. Stays when the grid gets smaller, and may lie outside of it then.
	int frame = 0;
	// At least 1. Their product needs all 64 bits.
	int64_t vframes = 1;
	int64_t hframes = 1;

	struct DrawnFrame {
		// In pixels of the texture, and where that goes: a negative size mirrors it in place.
		Rect2 source;
		Rect2 rect;
		bool clip_uv;
	};
	// With a texture only.
	DrawnFrame _get_drawn_frame() const;
	void _texture_changed();

protected:
	static void _bind_methods();
	void _notification(int p_what);
	void validate_property_info(PropertyInfo &r_property) const override;

public:
	void set_texture(const Ref<Texture> &p_texture);
	Ref<Texture> get_texture() const { return texture; }
	void set_normal_map(const Ref<Texture> &p_normal_map);
	Ref<Texture> get_normal_map() const { return normal_map; }
	void set_centered(bool p_centered);
	bool is_centered() const { return centered; }
	void set_offset(const Vector2 &p_offset);
	Vector2 get_offset() const { return offset; }
	void set_flip_h(bool p_flip);
	bool is_flipped_h() const { return flip_h; }
	void set_flip_v(bool p_flip);
	bool is_flipped_v() const { return flip_v; }
	void set_region(bool p_enabled);
	bool is_region() const { return region_enabled; }
	void set_region_rect(const Rect2 &p_rect);
	Rect2 get_region_rect() const { return region_rect; }
	void set_region_filter_clip(bool p_enabled);
	bool is_region_filter_clip_enabled() const { return region_filter_clip; }
	void set_frame(int p_frame);
	int get_frame() const { return frame; }
	// Column and row.
	void set_frame_coords(Vector2 p_coord);
	Vector2 get_frame_coords() const { return Vector2(frame % hframes, frame / hframes); }
	void set_vframes(int p_amount);
	int get_vframes() const { return int(vframes); }
	void set_hframes(int p_amount);
	int get_hframes() const { return int(hframes); }

	// The frame in whole pixels, never empty.
	Rect2 get_rect() const;
	Rect2 get_anchoring_rect() const override { return get_rect(); }
	// Whether there is something to see at a point in the sprite's own space.
	bool is_pixel_opaque(const Vector2 &p_point) const;
};
