// Shows a texture in space: all of it, a region, or a cell of a grid that either is cut into.
#pragma once

#include "scene/3d/drawing/sprite_base_3d.h"

class Sprite3D : public SpriteBase3D {
	OBJECT_CLASS(Sprite3D, SpriteBase3D);

	Ref<Texture> texture;
	bool region_enabled = false;
	// In pixels.
	Rect2 region_rect;
	// May lie beyond a grid that has become smaller.
	int frame = 0;
	int vframes = 1;
	int hframes = 1;

protected:
	static void _bind_methods();
	void validate_property_info(PropertyInfo &r_property) const override;
	void _draw_quad() override;

public:
	void set_texture(const Ref<Texture> &p_texture);
	Ref<Texture> get_texture() const { return texture; }
	void set_region(bool p_enabled);
	bool is_region() const { return region_enabled; }
	void set_region_rect(const Rect2 &p_rect);
	Rect2 get_region_rect() const { return region_rect; }
	void set_frame(int p_frame);
	int get_frame() const { return frame; }
	void set_frame_coords(Vector2 p_coord);
	Vector2 get_frame_coords() const { return Vector2(frame % hframes, frame / hframes); }
	void set_vframes(int p_amount);
	int get_vframes() const { return vframes; }
	void set_hframes(int p_amount);
	int get_hframes() const { return hframes; }
	Rect2 get_item_rect() const override;
};
