// What the reader of documents and the builder of outlines share.
#pragma once

#include "libraries/svg/svg.h"

#include <unordered_map>

// A length as written. Percentages, em and ex depend on where it stands.
struct SvgCoordinate {
	enum Unit : uint8_t { USER, PX, PT, PC, MM, CM, IN, PERCENT, EM, EX };

	float value = 0;
	Unit unit = USER;
};

constexpr SvgColor SVG_BLACK = 0xff000000;

// Behind an optional sign: digits with an optional fraction, and an exponent. Takes what it reads from the text; 0 if there is none.
float svg_read_number(std::string_view &r_text);
bool svg_is_space(char p_char);
bool svg_starts_number(char p_char);
SvgCoordinate svg_parse_coordinate(std::string_view p_text);
SvgColor svg_parse_color(std::string_view p_text);
SvgTransform svg_parse_transform(std::string_view p_text);
// Of a chain of cubic segments.
SvgBounds svg_path_bounds(const std::vector<SvgVector> &p_points);

// The style that elements inherit.
struct SvgAttributes {
	enum Paint : uint8_t { PAINT_NONE, PAINT_COLOR, PAINT_GRADIENT };

	SvgTransform transform;
	Paint fill = PAINT_COLOR;
	Paint stroke = PAINT_NONE;
	SvgColor fill_color = SVG_BLACK;
	SvgColor stroke_color = SVG_BLACK;
	std::string_view fill_gradient;
	std::string_view stroke_gradient;
	float opacity = 1;
	float fill_opacity = 1;
	float stroke_opacity = 1;
	SvgStroke line;
	bool is_even_odd = false;
	bool is_visible = true;
	float font_size = 0;
	SvgColor stop_color = SVG_BLACK;
	float stop_opacity = 1;
	float stop_offset = 0;
};

struct SvgGradientData {
	std::string_view id;
	// Where the stops are, if it has none.
	std::string_view href;
	SvgPaint::Kind kind = SvgPaint::LINEAR_GRADIENT;
	// Linear: x1, y1, x2, y2. Radial: cx, cy, r and fx, which changes nothing.
	SvgCoordinate coordinates[4];
	bool is_in_user_space = false;
	SvgTransform transform;
	std::shared_ptr<std::vector<SvgGradientStop>> stops;
};

// The state of one reading. The text outlives it.
class SvgParser {
public:
	struct Attribute {
		std::string_view name;
		std::string_view value;
	};
	using Attributes = std::vector<Attribute>;

	explicit SvgParser(SvgImage *r_image, float p_dpi) : image(r_image), dpi(p_dpi) {}
	void parse(std::string_view p_text);
	void scale_to_view_box(std::string_view p_units);

private:
	enum Align : uint8_t { ALIGN_MIN, ALIGN_MID, ALIGN_MAX };
	enum AlignType : uint8_t { ALIGN_NONE, ALIGN_MEET, ALIGN_SLICE };
	static constexpr int MAX_DEPTH = 128;

	SvgImage *image;
	float dpi;
	SvgAttributes stack[MAX_DEPTH];
	int top = 0;
	bool is_in_defs = false;
	float view_min_x = 0, view_min_y = 0, view_width = 0, view_height = 0;
	Align align_x = ALIGN_MIN, align_y = ALIGN_MIN;
	AlignType align_type = ALIGN_NONE;
	std::vector<SvgGradientData> gradients;
	// The newest with each id.
	std::unordered_map<std::string_view, size_t> gradient_by_id;

	// What waits for a gradient that may stand further on, and the style that it was made with.
	struct LatePaint {
		size_t shape;
		SvgPaint SvgShape::*paint;
		std::string_view gradient;
		SvgAttributes style;
	};
	std::vector<LatePaint> late_paints;

	// The outline that is being built and the finished ones of the current element.
	std::vector<SvgVector> points;
	std::vector<SvgPath> paths;

	SvgAttributes &current() { return stack[top]; }
	void push();
	void pop();

	float view_diagonal() const;
	float to_pixels(const SvgCoordinate &p_coordinate, float p_origin, float p_reference) const;
	// Lengths by what their percentages refer to.
	float horizontal(std::string_view p_value) const { return to_pixels(svg_parse_coordinate(p_value), view_min_x, view_width); }
	float vertical(std::string_view p_value) const { return to_pixels(svg_parse_coordinate(p_value), view_min_y, view_height); }
	float horizontal_size(std::string_view p_value) const { return to_pixels(svg_parse_coordinate(p_value), 0, view_width); }
	float vertical_size(std::string_view p_value) const { return to_pixels(svg_parse_coordinate(p_value), 0, view_height); }
	float diagonal_size(std::string_view p_value) const { return to_pixels(svg_parse_coordinate(p_value), 0, view_diagonal()); }

	void parse_tag(std::string_view p_tag);
	void start_element(std::string_view p_name, const Attributes &p_attributes);
	void end_element(std::string_view p_name);

	// False for an attribute that is no matter of style.
	bool apply_attribute(const Attribute &p_attribute);
	void apply_style(std::string_view p_style);
	void apply_paint(std::string_view p_value, SvgAttributes::Paint &r_paint, SvgColor &r_color, std::string_view &r_gradient);
	void apply_dashes(std::string_view p_value);

	void read_svg(const Attributes &p_attributes);
	bool read_view_box(std::string_view p_value);
	void read_aspect_ratio(std::string_view p_value);
	void read_gradient(SvgPaint::Kind p_kind, const Attributes &p_attributes);
	void read_stop(const Attributes &p_attributes);

	const SvgGradientData *find_gradient(std::string_view p_id) const;
	SvgPaint make_paint(SvgAttributes::Paint p_paint, SvgColor p_color, float p_opacity, std::string_view p_gradient);
	SvgPaint make_gradient(std::string_view p_id);
	void make_late_paints();
	// From the finished outlines and the current style.
	void add_shape();

	// Outlines.
	void move_to(SvgVector p_point);
	void line_to(SvgVector p_point);
	void cubic_to(SvgVector p_control_1, SvgVector p_control_2, SvgVector p_point);
	void quadratic_to(SvgVector p_from, SvgVector p_control, SvgVector p_point);
	void arc_to(SvgVector p_from, const float *p_arguments, SvgVector p_point);
	void add_path(bool p_is_closed);
	void build_path_data(std::string_view p_data);
	void read_path(const Attributes &p_attributes);
	void read_rect(const Attributes &p_attributes);
	void build_ellipse(SvgVector p_center, float p_rx, float p_ry);
	void read_circle(const Attributes &p_attributes);
	void read_ellipse(const Attributes &p_attributes);
	void read_line(const Attributes &p_attributes);
	void read_points(const Attributes &p_attributes, bool p_is_closed);
};
