// Stretches a picture without its corners and edges getting thicker.
#pragma once

#include "scene/gui/controls/control.h"

class NinePatchRect : public Control {
	OBJECT_CLASS(NinePatchRect, Control);

public:
	// What fills the length between two corners: the middle of the picture stretched, repeated, or repeated as often as fits best.
	enum AxisStretchMode : int {
		AXIS_STRETCH_MODE_STRETCH,
		AXIS_STRETCH_MODE_TILE,
		AXIS_STRETCH_MODE_TILE_FIT,
	};

private:
	bool draw_center = true;
	// By `Margin`, in pixels of the texture.
	int patch_margins[4] = {};
	// The whole texture when it is all 0.
	Rect2 region_rect;
	Ref<Texture> texture;
	AxisStretchMode axis_h = AXIS_STRETCH_MODE_STRETCH;
	AxisStretchMode axis_v = AXIS_STRETCH_MODE_STRETCH;

	void _draw();

protected:
	static void _bind_methods();
	void _notification(int p_what);

public:
	NinePatchRect() { set_mouse_filter(MOUSE_FILTER_IGNORE); }

	Size2 get_minimum_size() const override;

	void set_texture(const Ref<Texture> &p_texture);
	Ref<Texture> get_texture() const { return texture; }
	void set_patch_margin(Margin p_margin, int p_value);
	int get_patch_margin(Margin p_margin) const;
	void set_region_rect(const Rect2 &p_rect);
	Rect2 get_region_rect() const { return region_rect; }
	void set_draw_center(bool p_enabled);
	bool is_draw_center_enabled() const { return draw_center; }
	void set_h_axis_stretch_mode(AxisStretchMode p_mode);
	AxisStretchMode get_h_axis_stretch_mode() const { return axis_h; }
	void set_v_axis_stretch_mode(AxisStretchMode p_mode);
	AxisStretchMode get_v_axis_stretch_mode() const { return axis_v; }
};
