// Makes triangles of a line and its style, for one use:
//
//	LineBuilder builder;
//	builder.points = points;
//	builder.build();
//	... builder.vertices, builder.indices ...
//
// The line is a strip of quads with an upper and a lower edge; seen along the line with y pointing down, the upper one is on the left.
// At a joint only the outer edge goes on. Where the inner edges of two segments don't meet, a new strip begins.
#pragma once

#include "scene/2d/drawing/line_2d.h"

class LineBuilder {
	enum StripSide {
		SIDE_UP,
		SIDE_DOWN,
	};

	// Each vertex has a colour; otherwise there is one for all.
	bool interpolate_color = false;
	// The newest ones of the strip, by side.
	int last_vertex[2] = {};

	float half_width = 0;
	// Of the whole line, and up to where it is built; 0 unless measured.
	bool is_measured = false;
	float length = 0;
	float distance = 0;
	// Where it is built: the way that the line goes, its colour there, and its width as a factor.
	Vector2 direction;
	Color color;
	float factor = 1;

	static StripSide _opposite(StripSide p_side) { return p_side == SIDE_UP ? SIDE_DOWN : SIDE_UP; }
	int _add_vertex(const Vector2 &p_position, const Color &p_color, const Vector2 &p_uv);
	void _add_triangle(int p_a, int p_b, int p_c);
	float _get_arc_step() const;
	static int _get_step_count(float p_angle, float p_step);
	float _get_fraction(float p_length) const { return length != 0 ? p_length / length : 0; }
	float _get_uvx() const;
	// How much of the texture's width the diameter of a round cap takes.
	float _get_cap_uv_width() const;
	// From the middle of a segment to its upper edge.
	Vector2 _get_side(const Vector2 &p_direction) const { return p_direction.tangent() * half_width * factor; }

	void begin_strip(const Vector2 &p_up, const Vector2 &p_down, const Color &p_color, float p_uvx);
	void add_strip_quad(const Vector2 &p_up, const Vector2 &p_down, const Color &p_color, float p_uvx);
	void add_strip_triangle(const Vector2 &p_point, StripSide p_inner);
	void add_strip_arc(const Vector2 &p_center, float p_angle, StripSide p_inner);
	// A round cap, which is no part of the strip.
	void add_arc_fan(const Vector2 &p_center, const Vector2 &p_start, float p_angle, const Color &p_color, const Rect2 &p_uv_rect);

	void _measure();
	void _begin_line();
	void _add_joint(const Vector2 &p_from, const Vector2 &p_at, const Vector2 &p_beyond);
	void _end_line();

public:
	Vector<Vector2> points;
	Line2D::LineJointMode joint_mode = Line2D::LINE_JOINT_SHARP;
	Line2D::LineCapMode begin_cap_mode = Line2D::LINE_CAP_NONE;
	Line2D::LineCapMode end_cap_mode = Line2D::LINE_CAP_NONE;
	float width = 10;
	// May be null, and so may the gradient. The caller keeps them alive.
	Curve *curve = nullptr;
	Color default_color = Color(0.4f, 0.5f, 1);
	Gradient *gradient = nullptr;
	Line2D::LineTextureMode texture_mode = Line2D::LINE_TEXTURE_NONE;
	// In half widths.
	float sharp_limit = 2;
	// Steps in half a turn; fewer are made of it in very long lines.
	int round_precision = 8;
	// Width of a tile of the texture by its height.
	float tile_aspect = 1;

	// Three indices for each triangle. There is one colour or one for each vertex, and no texture coordinates without a texture mode.
	Vector<Vector2> vertices;
	Vector<Color> colors;
	Vector<Vector2> uvs;
	Vector<int> indices;

	void build();
};
