// What the outlining of shapes and the filling of pixels share.
#pragma once

#include "libraries/svg/svg.h"

// Between two points, from top to bottom.
struct SvgEdge {
	float x0, y0, x1, y1;
	int direction; // 1 if it was drawn downwards, -1 if upwards.
};

// Of a flattened outline, in pixels.
struct SvgPoint {
	enum Flags : uint8_t { CORNER = 1, BEVEL = 2, LEFT = 4 };

	float x, y;
	// The way to the next point, of length 1, and how long it is.
	float dx = 0, dy = 0;
	float length = 0;
	// Where the sides of a stroke of half width 1 meet.
	float dmx = 0, dmy = 0;
	uint8_t flags = 0;
};

// An edge that crosses the current scanline. In 1/1024 pixels; `dx` for each scanline.
struct SvgActiveEdge {
	int64_t x, dx;
	float ey;
	int direction;
};

struct SvgCachedPaint {
	SvgPaint::Kind kind;
	SvgTransform transform;
	SvgColor colors[256]; // A plain colour needs the first only.
};

struct SvgRasterizer {
	// In the order of `y0` when a shape is filled.
	std::vector<SvgEdge> edges;

	std::vector<SvgPoint> points;
	std::vector<SvgPoint> dashed_points;
	// How many more points curves, joins and dashes may add to the current shape. Without it a short text could draw for hours.
	size_t detail = 0;
	// For the whole drawing, in pixels of a row or what takes as long. Some thousand shapes as large as the picture are a short text, too.
	int64_t work = 0;

	std::vector<SvgActiveEdge> active, entering, merged;
	std::vector<uint8_t> scanline;
	uint8_t *bitmap = nullptr;
	int width = 0;
	int height = 0;
	int stride = 0;

	void flatten_fill(const SvgShape &p_shape, float p_scale);
	void flatten_stroke(const SvgShape &p_shape, float p_scale);
	// Moves the edges and fills them.
	void draw(const SvgPaint &p_paint, float p_opacity, bool p_is_even_odd, float p_tx, float p_ty, float p_scale);
	void finish_pixels();

private:
	struct Outline;

	void begin_shape(const SvgShape &p_shape);
	void add_point(SvgVector p_point, uint8_t p_flags);
	void add_edge(SvgVector p_from, SvgVector p_to);
	void flatten_cubic(SvgVector p_1, SvgVector p_2, SvgVector p_3, SvgVector p_4, int p_depth, uint8_t p_flags);
	void dash_stroke(const SvgStroke &p_line, float p_scale, bool p_is_closed);
	void prepare_stroke(const SvgStroke &p_line);
	void expand_stroke(const SvgStroke &p_line, float p_scale, bool p_is_closed);

	void step_active_edges(float p_center);
	void add_coverage(bool p_is_even_odd, int &r_min, int &r_max);
	void fill_span(int64_t p_from, int64_t p_to, int &r_min, int &r_max);
	void blend_row(int p_y, int p_min, int p_max, const SvgCachedPaint &p_paint, float p_tx, float p_ty, float p_scale);
};
