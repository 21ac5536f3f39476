// Draws a line through points: with a width that may follow a curve, joints and caps, a colour, a gradient or a texture along it.
#pragma once

#include "scene/2d/node_2d.h"
#include "scene/curves/curve.h"
#include "scene/curves/gradient.h"

class Line2D : public Node2D {
	OBJECT_CLASS(Line2D, Node2D);

public:
	enum LineJointMode : int {
		LINE_JOINT_SHARP,
		LINE_JOINT_BEVEL,
		LINE_JOINT_ROUND,
	};

	enum LineCapMode : int {
		LINE_CAP_NONE,
		LINE_CAP_BOX,
		LINE_CAP_ROUND,
	};

	enum LineTextureMode : int {
		LINE_TEXTURE_NONE,
		LINE_TEXTURE_TILE,
		LINE_TEXTURE_STRETCH,
	};

private:
	PoolVector2Array points;
	LineJointMode joint_mode = LINE_JOINT_SHARP;
	LineCapMode begin_cap_mode = LINE_CAP_NONE;
	LineCapMode end_cap_mode = LINE_CAP_NONE;
	float width = 10;
	// Multiplies the width along the line.
	Ref<Curve> curve;
	Color default_color = Color(0.4f, 0.5f, 1);
	Ref<Gradient> gradient;
	Ref<Texture> texture;
	LineTextureMode texture_mode = LINE_TEXTURE_NONE;
	// How far a sharp joint may stick out, in half widths; what is longer is cut off.
	float sharp_limit = 2;
	// Steps in half a turn.
	int round_precision = 8;
	bool antialiased = false;

	void _draw_geometry();
	void _gradient_changed() { update(); }
	void _curve_changed() { update(); }

protected:
	static void _bind_methods();
	void _notification(int p_what);

public:
	void set_points(const PoolVector2Array &p_points);
	PoolVector2Array get_points() const { return points; }
	void set_point_position(int i, const Vector2 &p_position);
	Vector2 get_point_position(int i) const;
	int get_point_count() const { return points.size(); }
	// At the end, unless there is such a place.
	void add_point(const Vector2 &p_position, int p_at_position = -1);
	void remove_point(int i);
	void clear_points();

	void set_width(float p_width);
	float get_width() const { return width; }
	void set_curve(const Ref<Curve> &p_curve);
	Ref<Curve> get_curve() const { return curve; }
	void set_default_color(const Color &p_color);
	Color get_default_color() const { return default_color; }
	void set_gradient(const Ref<Gradient> &p_gradient);
	Ref<Gradient> get_gradient() const { return gradient; }
	void set_texture(const Ref<Texture> &p_texture);
	Ref<Texture> get_texture() const { return texture; }
	void set_texture_mode(LineTextureMode p_mode);
	LineTextureMode get_texture_mode() const { return texture_mode; }
	void set_joint_mode(LineJointMode p_mode);
	LineJointMode get_joint_mode() const { return joint_mode; }
	void set_begin_cap_mode(LineCapMode p_mode);
	LineCapMode get_begin_cap_mode() const { return begin_cap_mode; }
	void set_end_cap_mode(LineCapMode p_mode);
	LineCapMode get_end_cap_mode() const { return end_cap_mode; }
	void set_sharp_limit(float p_limit);
	float get_sharp_limit() const { return sharp_limit; }
	void set_round_precision(int p_precision);
	int get_round_precision() const { return round_precision; }
	void set_antialiased(bool p_antialiased);
	bool get_antialiased() const { return antialiased; }
};
