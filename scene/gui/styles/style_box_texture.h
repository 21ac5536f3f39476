// A box cut from a texture: the corners keep their size, what lies between them is stretched or repeated.
#pragma once

#include "scene/gui/styles/style_box.h"
#include "scene/textures/texture.h"

class StyleBoxTexture : public StyleBox {
	OBJECT_CLASS(StyleBoxTexture, StyleBox);

public:
	// Numbered as in the rendering server.
	enum AxisStretchMode : int {
		AXIS_STRETCH_MODE_STRETCH,
		AXIS_STRETCH_MODE_TILE,
		AXIS_STRETCH_MODE_TILE_FIT,
	};

private:
	// By `Margin`: how far the box reaches beyond its rectangle, and how wide the corners and edges are.
	float expand_margin[4] = {};
	float margin[4] = {};
	Rect2 region_rect;
	Ref<Texture> texture;
	Ref<Texture> normal_map;
	Color modulate = Color(1, 1, 1);
	AxisStretchMode axis_stretch_horizontal = AXIS_STRETCH_MODE_STRETCH;
	AxisStretchMode axis_stretch_vertical = AXIS_STRETCH_MODE_STRETCH;
	bool draw_center = true;

protected:
	static void _bind_methods();
	float get_style_margin(Margin p_margin) const override;

public:
	Size2 get_center_size() const override;
	Rect2 get_draw_area(const Rect2 &p_rect) const override;
	void draw(const RID &p_canvas_item, const Rect2 &p_rect) const override;

	// Another texture is drawn whole until it gets a region.
	void set_texture(const Ref<Texture> &p_texture);
	Ref<Texture> get_texture() const { return texture; }
	void set_normal_map(const Ref<Texture> &p_normal_map);
	Ref<Texture> get_normal_map() const { return normal_map; }
	void set_margin_size(Margin p_margin, float p_size);
	float get_margin_size(Margin p_margin) const;
	void set_expand_margin_size(Margin p_expand_margin, float p_size);
	float get_expand_margin_size(Margin p_expand_margin) const;
	void set_expand_margin_individual(float p_left, float p_top, float p_right, float p_bottom);
	void set_expand_margin_all(float p_size) { set_expand_margin_individual(p_size, p_size, p_size, p_size); }
	void set_region_rect(const Rect2 &p_region);
	Rect2 get_region_rect() const { return region_rect; }
	void set_draw_center(bool p_enable);
	bool is_draw_center_enabled() const { return draw_center; }
	void set_modulate(const Color &p_color);
	Color get_modulate() const { return modulate; }
	void set_h_axis_stretch_mode(AxisStretchMode p_mode);
	AxisStretchMode get_h_axis_stretch_mode() const { return axis_stretch_horizontal; }
	void set_v_axis_stretch_mode(AxisStretchMode p_mode);
	AxisStretchMode get_v_axis_stretch_mode() const { return axis_stretch_vertical; }
};
