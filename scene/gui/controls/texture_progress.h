// A progress bar made of pictures: one below, one that is shown as far as the value goes, and one above. It fills from a side, from the
// middle, or around a centre.
//
// Angles are degrees, clockwise from straight up. In the code, turns.
#pragma once

#include "scene/gui/controls/range.h"

class TextureProgress : public Range {
	OBJECT_CLASS(TextureProgress, Range);

public:
	enum FillMode : int {
		FILL_LEFT_TO_RIGHT,
		FILL_RIGHT_TO_LEFT,
		FILL_TOP_TO_BOTTOM,
		FILL_BOTTOM_TO_TOP,
		FILL_CLOCKWISE,
		FILL_COUNTER_CLOCKWISE,
		FILL_BILINEAR_LEFT_AND_RIGHT,
		FILL_BILINEAR_TOP_AND_BOTTOM,
		FILL_CLOCKWISE_AND_COUNTER_CLOCKWISE,
	};

private:
	Ref<Texture> under;
	Ref<Texture> progress;
	Ref<Texture> over;
	FillMode mode = FILL_LEFT_TO_RIGHT;
	float radial_initial_angle = 0;
	float radial_fill_degrees = 360;
	// In pixels of the texture.
	Point2 radial_center_offset;
	bool nine_patch_stretch = false;
	// By `Margin`.
	int stretch_margins[4] = {};
	Color tint_under = Color(1, 1, 1);
	Color tint_progress = Color(1, 1, 1);
	Color tint_over = Color(1, 1, 1);

	void _draw();
	void _draw_filled(double p_ratio);
	void _draw_radial(double p_ratio);
	void draw_stretched_progress(const Ref<Texture> &p_texture, double p_ratio, const Color &p_modulate);
	Point2 get_radial_center_uv() const;
	// Where a ray from the centre leaves the picture.
	Point2 radial_value_to_uv(float p_turns) const;

protected:
	static void _bind_methods();
	void _notification(int p_what);

public:
	TextureProgress() { set_mouse_filter(MOUSE_FILTER_PASS); }

	Size2 get_minimum_size() const override;

	void set_under_texture(const Ref<Texture> &p_texture);
	Ref<Texture> get_under_texture() const { return under; }
	void set_progress_texture(const Ref<Texture> &p_texture);
	Ref<Texture> get_progress_texture() const { return progress; }
	void set_over_texture(const Ref<Texture> &p_texture);
	Ref<Texture> get_over_texture() const { return over; }
	void set_fill_mode(int p_fill);
	int get_fill_mode() const { return mode; }
	void set_tint_under(const Color &p_tint);
	Color get_tint_under() const { return tint_under; }
	void set_tint_progress(const Color &p_tint);
	Color get_tint_progress() const { return tint_progress; }
	void set_tint_over(const Color &p_tint);
	Color get_tint_over() const { return tint_over; }

	// Where radial filling begins, and how far it goes at the highest value.
	void set_radial_initial_angle(float p_angle);
	float get_radial_initial_angle() const { return radial_initial_angle; }
	void set_fill_degrees(float p_angle);
	float get_fill_degrees() const { return radial_fill_degrees; }
	void set_radial_center_offset(const Point2 &p_offset);
	Point2 get_radial_center_offset() const { return radial_center_offset; }

	// The pictures fill the control then, and the margins keep their thickness; only for the modes that fill from a side.
	void set_nine_patch_stretch(bool p_stretch);
	bool get_nine_patch_stretch() const { return nine_patch_stretch; }
	void set_stretch_margin(Margin p_margin, int p_value);
	int get_stretch_margin(Margin p_margin) const;
};
