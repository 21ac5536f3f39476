// Reads SVG drawings and draws them into pixels. Of SVG 1.1 it knows shapes, groups, fills, strokes, dashes and gradients; all else,
// such as text and style sheets, is ignored. Any text gives a drawing, if an empty one.
//
//	SvgImage *image = svg_parse(text, "px", 96);
//	SvgRasterizer *rasterizer = svg_rasterizer_create();
//	svg_rasterize(rasterizer, image, 0, 0, 1, pixels, width, height, width * 4);
#pragma once

#include <cmath>
#include <cstdint>
#include <memory>
#include <string_view>
#include <vector>

struct SvgVector {
	float x = 0, y = 0;
};

// (x, y) goes to (a * x + c * y + e, b * x + d * y + f).
struct SvgTransform {
	float a = 1, b = 0, c = 0, d = 1, e = 0, f = 0;

	SvgVector apply(SvgVector p_point) const { return { a * p_point.x + c * p_point.y + e, b * p_point.x + d * p_point.y + f }; }
	// Applies this one first, then the other.
	SvgTransform then(const SvgTransform &p_next) const;
	// The identity for one that squeezes everything into a line.
	SvgTransform inverse() const;
};

// Empty until something is merged.
struct SvgBounds {
	float min_x = INFINITY, min_y = INFINITY, max_x = -INFINITY, max_y = -INFINITY;

	void merge(const SvgBounds &p_other);
};

// Red in the lowest byte, then green, blue and alpha.
using SvgColor = uint32_t;

struct SvgGradientStop {
	SvgColor color;
	float offset;
};

// Of linear ones, y of the transformed point runs from 0 to 1 between start and end; of radial ones, its distance from the origin
// between centre and edge.
struct SvgGradient {
	// From pixels of the drawing.
	SvgTransform transform;
	// At least one, by offset. Shapes share them.
	std::shared_ptr<const std::vector<SvgGradientStop>> stops;
};

struct SvgPaint {
	enum Kind : uint8_t { NONE, COLOR, LINEAR_GRADIENT, RADIAL_GRADIENT };

	Kind kind = NONE;
	SvgColor color = 0;
	SvgGradient gradient;
};

struct SvgPath {
	// A start and three points for each cubic segment; straight lines are segments, too.
	std::vector<SvgVector> points;
	bool is_closed = false;
	SvgBounds bounds;
};

struct SvgStroke {
	static constexpr int MAX_DASHES = 8;
	enum Join : uint8_t { JOIN_MITER, JOIN_ROUND, JOIN_BEVEL };
	enum Cap : uint8_t { CAP_BUTT, CAP_ROUND, CAP_SQUARE };

	float width = 1;
	float dash_offset = 0;
	float dashes[MAX_DASHES] = {};
	int dash_count = 0; // 0 for a solid line.
	Join join = JOIN_MITER;
	Cap cap = CAP_BUTT;
	float miter_limit = 4;
};

struct SvgShape {
	SvgPaint fill;
	SvgPaint stroke;
	SvgStroke line;
	float opacity = 1;
	bool is_even_odd = false;
	bool is_visible = true;
	SvgBounds bounds;
	std::vector<SvgPath> paths;
};

struct SvgImage {
	// In output units.
	float width = 0;
	float height = 0;
	// The first is drawn first.
	std::vector<SvgShape> shapes;
};

// The caller's to delete; null only without memory. Units are those of SVG lengths, such as "px" or "mm".
SvgImage *svg_parse(std::string_view p_text, std::string_view p_units, float p_dpi);
void svg_delete(SvgImage *p_image);

// Keeps its memory from one drawing to the next. One call at a time.
struct SvgRasterizer;

SvgRasterizer *svg_rasterizer_create();
void svg_rasterizer_delete(SvgRasterizer *p_rasterizer);
// Point (x, y) lands at (x * scale + tx, y * scale + ty). Fills all pixels with red, green, blue and alpha; transparent ones beside
// the drawing get its colour, so that they leave no dark fringe when the picture is filtered. The stride is in bytes. False for a
// drawing that takes more work than any picture needs; what it shows is unfinished then.
bool svg_rasterize(SvgRasterizer *p_rasterizer, const SvgImage *p_image, float p_tx, float p_ty, float p_scale, uint8_t *r_pixels,
		int p_width, int p_height, int p_stride);
