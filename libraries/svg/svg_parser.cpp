/*
 * Reads the tags of an SVG document in one pass and fills an SvgImage with shapes made of curves,
 * paints and line styles. Tags are split into a name and attributes and handed to the reader for
 * the element. Style lives on a stack: groups and shapes change a copy of the entry below, and
 * add_shape turns the top entry and the collected paths into a shape. Gradients that cannot be
 * resolved at that point are tried again after the last tag. Scaling comes last and may run only
 * once, since it changes the image in place.
 */
#include "libraries/svg/svg_parser.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <new>

static constexpr size_t MAX_ATTRIBUTES = 127;
// Ids of gradients and those in url() are cut to the same length, so longer ones still find each
// other.
static constexpr size_t MAX_ID_LENGTH = 63;
static constexpr size_t MAX_STYLE_LENGTH = 511;
// Ends the search for stops when gradients refer to each other in a circle.
static constexpr int MAX_HREFS = 32;
// A gradient is drawn with 256 colours, each of which may have a stop on either side of an edge.
static constexpr size_t MAX_STOPS = 512;

static std::string_view trim(std::string_view p_text) {
	while (!p_text.empty() && svg_is_space(p_text.front())) {
		p_text.remove_prefix(1);
	}
	while (!p_text.empty() && svg_is_space(p_text.back())) {
		p_text.remove_suffix(1);
	}
	return p_text;
}

// The length that percentages refer to when they belong to neither axis. For 30 by 40 it is 50 /
// 1.414, about 35.4.
static float diagonal(float p_width, float p_height) { return std::sqrt(p_width * p_width + p_height * p_height) / std::sqrt(2.0f); }

static float parse_fraction(std::string_view p_value) { return std::clamp(svg_read_number(p_value), 0.0f, 1.0f); }

// Scales the top byte, the alpha, and keeps the rest: 0xff at an opacity of 0.5 becomes 127.
static SvgColor with_opacity(SvgColor p_color, float p_opacity) {
	return (p_color & 0xffffff) | SvgColor(p_opacity * float(p_color >> 24)) << 24;
}

// Documents.

SvgImage *svg_parse(std::string_view p_text, std::string_view p_units, float p_dpi) {
	// Without memory for the image the result is null. Otherwise it belongs to the caller, who
	// gives it back through svg_delete.
	SvgImage *image = new (std::nothrow) SvgImage;
	if (image) {
		const std::unique_ptr<SvgParser> parser = std::make_unique<SvgParser>(image, p_dpi);
		parser->parse(p_text);
		parser->scale_to_view_box(p_units);
	}
	return image;
}

void svg_delete(SvgImage *p_image) { delete p_image; }

// Text between tags is skipped, and a tag that is not terminated ends the reading. What was read
// up to there is kept.
void SvgParser::parse(std::string_view p_text) {
	while (true) {
		const size_t start = p_text.find('<');
		if (start == p_text.npos) {
			break;
		}
		p_text.remove_prefix(start + 1);
		// A comment may contain '>', so only its full terminator ends it.
		const std::string_view terminator = p_text.starts_with("!--") ? "-->" : ">";
		const size_t end = p_text.find(terminator);
		if (end == p_text.npos) {
			break;
		}
		parse_tag(p_text.substr(0, end));
		p_text.remove_prefix(end + terminator.size());
	}
	// Has to wait for the last tag, because a shape may use a gradient that is defined after it.
	make_late_paints();
}

void SvgParser::parse_tag(std::string_view p_tag) {
	std::string_view text = p_tag;
	const auto skip_space = [&text] {
		while (!text.empty() && svg_is_space(text[0])) {
			text.remove_prefix(1);
		}
	};
	// Up to a character that the condition holds for.
	const auto take_until = [&text](auto p_condition) {
		const size_t length = std::find_if(text.begin(), text.end(), p_condition) - text.begin();
		const std::string_view taken = text.substr(0, length);
		text.remove_prefix(length);
		return taken;
	};

	skip_space();
	const bool is_end = text.starts_with('/');
	text.remove_prefix(is_end);
	// Declarations, comments and processing instructions have no elements to offer.
	if (text.empty() || text[0] == '?' || text[0] == '!') {
		return;
	}
	const std::string_view name = take_until(svg_is_space);
	if (is_end) {
		end_element(name);
		return;
	}

	Attributes attributes;
	bool is_closed = false;
	while (attributes.size() < MAX_ATTRIBUTES) {
		skip_space();
		if (text.empty()) {
			break;
		}
		if (text[0] == '/') {
			is_closed = true;
			break;
		}
		const std::string_view attribute = take_until([](char p_char) { return svg_is_space(p_char) || p_char == '='; });
		// Skips the equals sign and any space up to the opening quote, of either kind.
		take_until([](char p_char) { return p_char == '"' || p_char == '\''; });
		if (text.empty()) {
			break;
		}
		// Only the same kind of quote ends the value, so the other kind may occur in it.
		const char quote = text[0];
		text.remove_prefix(1);
		attributes.push_back({ attribute, take_until([quote](char p_char) { return p_char == quote; }) });
		text.remove_prefix(!text.empty());
	}
	start_element(name, attributes);
	// An element closed in its own tag gets its end here, so that a group gives back its stack
	// entry.
	if (is_closed) {
		end_element(name);
	}
}

void SvgParser::start_element(std::string_view p_name, const Attributes &p_attributes) {
	if (p_name == "linearGradient") {
		read_gradient(SvgPaint::LINEAR_GRADIENT, p_attributes);
		return;
	}
	if (p_name == "radialGradient") {
		read_gradient(SvgPaint::RADIAL_GRADIENT, p_attributes);
		return;
	}
	if (p_name == "stop") {
		read_stop(p_attributes);
		return;
	}
	// Gradients and stops were handled above, so they count inside defs as well. Everything else
	// in there is not drawn.
	if (is_in_defs) {
		return;
	}
	if (p_name == "defs") {
		is_in_defs = true;
		return;
	}
	if (p_name == "svg") {
		read_svg(p_attributes);
		return;
	}
	if (p_name == "g") {
		// The group's attributes change a copy, which the shapes inside inherit until the end tag
		// takes it off the stack.
		push();
		for (const Attribute &attribute : p_attributes) {
			apply_attribute(attribute);
		}
		return;
	}

	// Connects element names to their readers. The functions capture nothing and so fit into plain
	// function pointers.
	static constexpr struct {
		std::string_view name;
		void (*read)(SvgParser &r_parser, const Attributes &p_attributes);
	} SHAPES[] = {
		{ "path", [](SvgParser &r_parser, const Attributes &p_attributes) { r_parser.read_path(p_attributes); } },
		{ "rect", [](SvgParser &r_parser, const Attributes &p_attributes) { r_parser.read_rect(p_attributes); } },
		{ "circle", [](SvgParser &r_parser, const Attributes &p_attributes) { r_parser.read_circle(p_attributes); } },
		{ "ellipse", [](SvgParser &r_parser, const Attributes &p_attributes) { r_parser.read_ellipse(p_attributes); } },
		{ "line", [](SvgParser &r_parser, const Attributes &p_attributes) { r_parser.read_line(p_attributes); } },
		{ "polyline", [](SvgParser &r_parser, const Attributes &p_attributes) { r_parser.read_points(p_attributes, false); } },
		{ "polygon", [](SvgParser &r_parser, const Attributes &p_attributes) { r_parser.read_points(p_attributes, true); } },
	};
	for (const auto &shape : SHAPES) {
		if (shape.name == p_name) {
			// The shape gets a style entry of its own. add_shape reads that entry and so must run
			// before pop.
			push();
			points.clear();
			shape.read(*this, p_attributes);
			add_shape();
			pop();
			return;
		}
	}
}

void SvgParser::end_element(std::string_view p_name) {
	if (p_name == "defs") {
		is_in_defs = false;
	} else if (p_name == "g" && !is_in_defs) {
		pop();
	}
}

// Groups deeper than the stack share its last entry.
void SvgParser::push() {
	if (top < MAX_DEPTH - 1) {
		stack[top + 1] = stack[top];
		++top;
	}
}

// Surplus end tags leave the lowest entry in place.
void SvgParser::pop() { top = std::max(top - 1, 0); }

// Style.

float SvgParser::view_diagonal() const { return diagonal(view_width, view_height); }

// The origin and the reference matter for percentages only: 50% with origin 10 and reference 200
// is 110. At 96 dpi, 72pt are 96 pixels.
float SvgParser::to_pixels(const SvgCoordinate &p_coordinate, float p_origin, float p_reference) const {
	const float value = p_coordinate.value;
	switch (p_coordinate.unit) {
		case SvgCoordinate::USER:
		case SvgCoordinate::PX: return value;
		case SvgCoordinate::PT: return value / 72 * dpi;
		case SvgCoordinate::PC: return value / 6 * dpi;
		case SvgCoordinate::MM: return value / 25.4f * dpi;
		case SvgCoordinate::CM: return value / 2.54f * dpi;
		case SvgCoordinate::IN: return value * dpi;
		case SvgCoordinate::PERCENT: return p_origin + value / 100 * p_reference;
		case SvgCoordinate::EM: return value * stack[top].font_size;
		case SvgCoordinate::EX: return value * stack[top].font_size * 0.52f;
	}
	return value;
}

// Changes the top style entry. False means that the name is no style attribute, which lets the
// readers try their own names.
bool SvgParser::apply_attribute(const Attribute &p_attribute) {
	const std::string_view name = p_attribute.name, value = p_attribute.value;
	SvgAttributes &style = current();
	if (name == "style") {
		apply_style(value);
	} else if (name == "display") {
		// What a group hides, nothing inside it can show again.
		style.is_visible = style.is_visible && value != "none";
	} else if (name == "fill") {
		apply_paint(value, style.fill, style.fill_color, style.fill_gradient);
	} else if (name == "stroke") {
		apply_paint(value, style.stroke, style.stroke_color, style.stroke_gradient);
	} else if (name == "opacity") {
		style.opacity = parse_fraction(value);
	} else if (name == "fill-opacity") {
		style.fill_opacity = parse_fraction(value);
	} else if (name == "stroke-opacity") {
		style.stroke_opacity = parse_fraction(value);
	} else if (name == "stroke-width") {
		style.line.width = diagonal_size(value);
	} else if (name == "stroke-dasharray") {
		apply_dashes(value);
	} else if (name == "stroke-dashoffset") {
		style.line.dash_offset = diagonal_size(value);
	} else if (name == "stroke-linecap") {
		style.line.cap = value == "round" ? SvgStroke::CAP_ROUND : value == "square" ? SvgStroke::CAP_SQUARE : SvgStroke::CAP_BUTT;
	} else if (name == "stroke-linejoin") {
		style.line.join = value == "round" ? SvgStroke::JOIN_ROUND : value == "bevel" ? SvgStroke::JOIN_BEVEL : SvgStroke::JOIN_MITER;
	} else if (name == "stroke-miterlimit") {
		// svg_read_number moves its argument past the number, so it gets a copy.
		std::string_view number = value;
		style.line.miter_limit = std::max(svg_read_number(number), 0.0f);
	} else if (name == "fill-rule") {
		style.is_even_odd = value == "evenodd";
	} else if (name == "font-size") {
		style.font_size = diagonal_size(value);
	} else if (name == "transform") {
		// The new transform is applied first and the inherited one after it, so inner elements
		// move within their group.
		style.transform = svg_parse_transform(value).then(style.transform);
	} else if (name == "stop-color") {
		style.stop_color = svg_parse_color(value);
	} else if (name == "stop-opacity") {
		style.stop_opacity = parse_fraction(value);
	} else if (name == "offset") {
		// With a reference of 1, 50% and 0.5 mean the same.
		style.stop_offset = to_pixels(svg_parse_coordinate(value), 0, 1);
	} else {
		return false;
	}
	return true;
}

// Splits the text into declarations and applies each like an attribute: "fill: red; stroke:none"
// sets fill to red and stroke to none.
void SvgParser::apply_style(std::string_view p_style) {
	while (!p_style.empty()) {
		const size_t end = std::min(p_style.find(';'), p_style.size());
		const std::string_view declaration = p_style.substr(0, end);
		// The last declaration may lack its semicolon, in which case there is nothing to skip
		// after it.
		p_style.remove_prefix(std::min(end + 1, p_style.size()));

		// Without a colon the whole declaration is the name and the value stays empty.
		const size_t colon = std::min(declaration.find(':'), declaration.size());
		std::string_view value = declaration.substr(colon);
		while (!value.empty() && (value[0] == ':' || svg_is_space(value[0]))) {
			value.remove_prefix(1);
		}
		const std::string_view name = trim(declaration.substr(0, colon));
		apply_attribute({ name.substr(0, MAX_STYLE_LENGTH), trim(value).substr(0, MAX_STYLE_LENGTH) });
	}
}

void SvgParser::apply_paint(std::string_view p_value, SvgAttributes::Paint &r_paint, SvgColor &r_color, std::string_view &r_gradient) {
	if (p_value == "none") {
		r_paint = SvgAttributes::PAINT_NONE;
	} else if (p_value.starts_with("url(")) {
		// Only the id is kept here. The gradient is looked up when the shape is made, as its box
		// may be needed.
		r_paint = SvgAttributes::PAINT_GRADIENT;
		p_value.remove_prefix(4);
		p_value.remove_prefix(p_value.starts_with('#'));
		// This is a view into the document's text, which has to stay alive until the late paints
		// are made. If the bracket is missing, the id runs to the end or to its maximum length.
		r_gradient = p_value.substr(0, std::min(p_value.find(')'), MAX_ID_LENGTH));
	} else {
		r_paint = SvgAttributes::PAINT_COLOR;
		r_color = svg_parse_color(p_value);
	}
}

void SvgParser::apply_dashes(std::string_view p_value) {
	SvgStroke &line = current().line;
	line.dash_count = 0;
	// Stands for "none" and leaves a solid line.
	if (p_value.starts_with('n')) {
		return;
	}
	const auto is_separator = [](char p_char) { return svg_is_space(p_char) || p_char == ','; };
	float sum = 0;
	// Dashes beyond the maximum are ignored.
	while (line.dash_count < SvgStroke::MAX_DASHES) {
		p_value.remove_prefix(std::find_if_not(p_value.begin(), p_value.end(), is_separator) - p_value.begin());
		if (p_value.empty()) {
			break;
		}
		const size_t length = std::find_if(p_value.begin(), p_value.end(), is_separator) - p_value.begin();
		const float dash = std::abs(diagonal_size(p_value.substr(0, length)));
		p_value.remove_prefix(length);
		line.dashes[line.dash_count++] = dash;
		sum += dash;
	}
	// Dashes without length would give dash_stroke a period of 0, so the line becomes solid.
	// Written this way, the test catches NaN, too.
	if (!(sum > 1e-6f)) {
		line.dash_count = 0;
	}
}

// The document's size.

void SvgParser::read_svg(const Attributes &p_attributes) {
	// Nothing is pushed here, so a style on the svg element passes on to everything that follows
	// at this level.
	for (const Attribute &attribute : p_attributes) {
		if (apply_attribute(attribute)) {
			continue;
		}
		if (attribute.name == "width") {
			// With a reference of 0 a percentage becomes 0, which scale_to_view_box takes as a
			// size that was not given.
			image->width = to_pixels(svg_parse_coordinate(attribute.value), 0, 0);
		} else if (attribute.name == "height") {
			image->height = to_pixels(svg_parse_coordinate(attribute.value), 0, 0);
		} else if (attribute.name == "viewBox") {
			if (!read_view_box(attribute.value)) {
				return;
			}
		} else if (attribute.name == "preserveAspectRatio") {
			read_aspect_ratio(attribute.value);
		}
	}
}

// False when the numbers end early.
bool SvgParser::read_view_box(std::string_view p_value) {
	// Numbers may be separated by space, commas or percent signs. Those read before the text ends
	// stay set.
	for (float *number : { &view_min_x, &view_min_y, &view_width, &view_height }) {
		while (!p_value.empty() && (svg_is_space(p_value[0]) || p_value[0] == ',' || p_value[0] == '%')) {
			p_value.remove_prefix(1);
		}
		if (p_value.empty()) {
			return false;
		}
		*number = svg_read_number(p_value);
	}
	return true;
}

void SvgParser::read_aspect_ratio(std::string_view p_value) {
	const auto has = [p_value](std::string_view p_word) { return p_value.find(p_word) != p_value.npos; };
	if (has("none")) {
		align_type = ALIGN_NONE;
		return;
	}
	// The words are searched for anywhere in the value, and an axis that is not mentioned keeps
	// its alignment.
	align_x = has("xMin") ? ALIGN_MIN : has("xMid") ? ALIGN_MID : has("xMax") ? ALIGN_MAX : align_x;
	align_y = has("YMin") ? ALIGN_MIN : has("YMid") ? ALIGN_MID : has("YMax") ? ALIGN_MAX : align_y;
	align_type = has("slice") ? ALIGN_SLICE : ALIGN_MEET;
}

// Completes the missing sizes, finds one shift and scale for the document, and applies them to all
// that was collected. Points are shifted first and scaled second.
void SvgParser::scale_to_view_box(std::string_view p_units) {
	SvgBounds bounds;
	for (const SvgShape &shape : image->shapes) {
		bounds.merge(shape.bounds);
	}
	if (image->shapes.empty()) {
		bounds = { 0, 0, 0, 0 };
	}
	// Fills gaps on one axis. A width of 200 without a viewBox gives a view of 200, a viewBox of
	// 100 without a width gives a width of 100, and with neither the shapes' bounds are used.
	const auto complete = [](float &r_view_min, float &r_view_size, float &r_size, float p_min, float p_max) {
		if (r_view_size == 0) {
			if (r_size > 0) {
				r_view_size = r_size;
			} else {
				r_view_min = p_min;
				r_view_size = p_max - p_min;
			}
		}
		if (r_size == 0) {
			r_size = r_view_size;
		}
	};
	complete(view_min_x, view_width, image->width, bounds.min_x, bounds.max_x);
	complete(view_min_y, view_height, image->height, bounds.min_y, bounds.max_y);

	float tx = -view_min_x, ty = -view_min_y;
	float sx = view_width > 0 ? image->width / view_width : 0, sy = view_height > 0 ? image->height / view_height : 0;
	if (align_type != ALIGN_NONE) {
		// The smaller scale shows the whole view, the larger one fills the whole image.
		sx = sy = align_type == ALIGN_MEET ? std::min(sx, sy) : std::max(sx, sy);
		// The numbers behind Align matter here: 0 leaves no space in front of the content, 1 half
		// of what is spare, and 2 all of it.
		const auto shift = [](float p_content, float p_container, Align p_align) { return (p_container - p_content) * int(p_align) / 2; };
		if (sx > 0) {
			// The shift is applied before the scale and so has to be divided by it. A view of 50
			// by 50 in 200 by 100 gets scale 2 and is 100 wide. Half of the spare 100 is 50, so 25
			// is added.
			tx += shift(view_width * sx, image->width, align_x) / sx;
			ty += shift(view_height * sy, image->height, align_y) / sy;
		}
	}
	const std::string unit = "1" + std::string(p_units);
	// The size of one unit in pixels: for "mm" at 96 dpi about 3.78. Dividing by it turns the
	// result into that unit.
	const float pixels_per_unit = to_pixels(svg_parse_coordinate(unit), 0, 1);
	sx /= pixels_per_unit;
	sy /= pixels_per_unit;

	const SvgTransform scaling = { sx, 0, 0, sy, tx * sx, ty * sy };
	const auto scale_bounds = [&](SvgBounds &r_bounds) {
		r_bounds = { (r_bounds.min_x + tx) * sx, (r_bounds.min_y + ty) * sy, (r_bounds.max_x + tx) * sx, (r_bounds.max_y + ty) * sy };
	};
	for (SvgShape &shape : image->shapes) {
		scale_bounds(shape.bounds);
		for (SvgPath &path : shape.paths) {
			scale_bounds(path.bounds);
			for (SvgVector &point : path.points) {
				point = { (point.x + tx) * sx, (point.y + ty) * sy };
			}
		}
		for (SvgPaint *paint : { &shape.fill, &shape.stroke }) {
			if (paint->kind == SvgPaint::LINEAR_GRADIENT || paint->kind == SvgPaint::RADIAL_GRADIENT) {
				// Until here the transform leads from the gradient to the image. The inverse leads
				// from a point in the image to its place in the gradient.
				paint->gradient.transform = paint->gradient.transform.then(scaling).inverse();
			}
		}
		// A line has one width for both directions, so uneven scales are averaged: 2 and 4 make 3.
		const float average = (sx + sy) / 2;
		shape.line.width *= average;
		shape.line.dash_offset *= average;
		for (float &dash : shape.line.dashes) {
			dash *= average;
		}
	}
}

// Gradients.

void SvgParser::read_gradient(SvgPaint::Kind p_kind, const Attributes &p_attributes) {
	// Two neighbours share a coordinate, one for each kind of gradient, so half the index is the
	// slot: "r" at 5 and "x2" at 4 both go to slot 2.
	static constexpr std::string_view NAMES[] = { "x1", "cx", "y1", "cy", "x2", "r", "y2", "fx" };
	SvgGradientData gradient;
	gradient.kind = p_kind;
	const float defaults[2][3] = { { 0, 0, 100 }, { 50, 50, 50 } };
	for (int i = 0; i < 3; ++i) {
		gradient.coordinates[i] = { defaults[p_kind == SvgPaint::RADIAL_GRADIENT][i], SvgCoordinate::PERCENT };
	}
	if (p_kind == SvgPaint::LINEAR_GRADIENT) {
		gradient.coordinates[3].unit = SvgCoordinate::PERCENT;
	}

	for (const Attribute &attribute : p_attributes) {
		const std::string_view name = attribute.name;
		if (name == "id") {
			gradient.id = attribute.value.substr(0, MAX_ID_LENGTH);
		} else if (apply_attribute(attribute)) {
			continue;
		} else if (name == "gradientUnits") {
			// Anything but the one known word counts as user space.
			gradient.is_in_user_space = attribute.value != "objectBoundingBox";
		} else if (name == "gradientTransform") {
			gradient.transform = svg_parse_transform(attribute.value);
		} else if (name == "xlink:href") {
			// Drops the leading '#'. An empty value drops nothing, as substr would throw beyond
			// the end.
			gradient.href = attribute.value.substr(!attribute.value.empty()).substr(0, MAX_ID_LENGTH - 1);
		} else if (const auto *found = std::find(std::begin(NAMES), std::end(NAMES), name); found != std::end(NAMES)) {
			gradient.coordinates[(found - NAMES) / 2] = svg_parse_coordinate(attribute.value);
		}
	}
	if (!gradient.id.empty()) {
		// The index is the one that push_back fills next. If an id occurs twice, the later
		// gradient replaces the earlier one.
		gradient_by_id[gradient.id] = gradients.size();
	}
	gradients.push_back(gradient);
}

void SvgParser::read_stop(const Attributes &p_attributes) {
	SvgAttributes &style = current();
	// Stops have no stack entry of their own, so without the reset they would take over values
	// from the one before.
	style.stop_offset = 0;
	style.stop_color = SVG_BLACK;
	style.stop_opacity = 1;
	for (const Attribute &attribute : p_attributes) {
		apply_attribute(attribute);
	}
	// A stop belongs to the gradient that was started last. Before the first gradient there is
	// nothing to add it to.
	if (gradients.empty()) {
		return;
	}
	// Shapes keep the stops that there were when they were made.
	auto &stops = gradients.back().stops;
	if (!stops || stops.use_count() > 1) {
		stops = stops ? std::make_shared<std::vector<SvgGradientStop>>(*stops) : std::make_shared<std::vector<SvgGradientStop>>();
	}
	if (stops->size() < MAX_STOPS) {
		const SvgGradientStop stop = { with_opacity(style.stop_color, style.stop_opacity), style.stop_offset };
		const auto is_before = [](const SvgGradientStop &p_a, const SvgGradientStop &p_b) { return p_a.offset < p_b.offset; };
		// Keeps the stops sorted, and those with equal offsets in the order of the document. Two
		// stops at 0.5 thus make a hard edge with the first one's colour before it.
		stops->insert(std::upper_bound(stops->begin(), stops->end(), stop, is_before), stop);
	}
}

const SvgGradientData *SvgParser::find_gradient(std::string_view p_id) const {
	const auto found = gradient_by_id.find(p_id);
	// The pointer is good only until another gradient is added, which may move them all.
	return found == gradient_by_id.end() ? nullptr : &gradients[found->second];
}

SvgPaint SvgParser::make_gradient(std::string_view p_id) {
	// Coordinates, units and transform come from the gradient itself. Only the stops may come from
	// another one that it refers to.
	const SvgGradientData *data = find_gradient(p_id);
	const SvgGradientData *source = data;
	// The search fails at an unknown id, at a gradient that refers to itself, or after too many
	// steps.
	for (int i = 0; source && !source->stops; ++i) {
		const SvgGradientData *next = find_gradient(source->href);
		source = next == source || i == MAX_HREFS ? nullptr : next;
	}
	if (!source) {
		return SvgPaint();
	}

	const SvgTransform &transform = current().transform;
	float x = view_min_x, y = view_min_y, width = view_width, height = view_height;
	// A copy, because the conversion below holds for this shape only.
	auto coordinates = std::to_array(data->coordinates);
	SvgTransform gradient_transform = data->transform;
	if (!data->is_in_user_space) {
		// The paths are already transformed, but the box is measured in the shape's own system, so
		// the points are taken back first.
		const SvgTransform to_local = transform.inverse();
		SvgBounds bounds;
		std::vector<SvgVector> local;
		for (const SvgPath &path : paths) {
			local.clear();
			for (SvgVector point : path.points) {
				local.push_back(to_local.apply(point));
			}
			bounds.merge(svg_path_bounds(local));
		}
		x = bounds.min_x;
		y = bounds.min_y;
		width = bounds.max_x - bounds.min_x;
		height = bounds.max_y - bounds.min_y;
		// Plain numbers are shares of the shape, in transforms, too.
		for (SvgCoordinate &coordinate : coordinates) {
			// 0.5 becomes 50%, which to_pixels then measures along the box.
			if (coordinate.unit == SvgCoordinate::USER) {
				coordinate = { coordinate.value * 100, SvgCoordinate::PERCENT };
			}
		}
		// Takes the box to a square of size 1, applies the gradient's transform there and goes
		// back. A box without width or height would mean dividing by 0.
		if (width > 0 && height > 0) {
			const SvgTransform from_shape = { 1 / width, 0, 0, 1 / height, -x / width, -y / height };
			gradient_transform = from_shape.then(gradient_transform).then({ width, 0, 0, height, x, y });
		}
	}

	SvgPaint paint;
	paint.kind = data->kind;
	paint.gradient.stops = source->stops;
	SvgTransform &result = paint.gradient.transform;
	const float x1 = to_pixels(coordinates[0], x, width), y1 = to_pixels(coordinates[1], y, height);
	if (data->kind == SvgPaint::LINEAR_GRADIENT) {
		const float dx = to_pixels(coordinates[2], x, width) - x1, dy = to_pixels(coordinates[3], y, height) - y1;
		// In SVG's order of matrix numbers this takes (0, 0) to the start of the gradient and (0,
		// 1) to its end.
		result = { dy, -dx, dx, dy, x1, y1 };
	} else {
		// A radius belongs to neither axis, so its percentage refers to the diagonal and has no
		// origin.
		const float radius = to_pixels(coordinates[2], 0, diagonal(width, height));
		result = { radius, 0, 0, radius, x1, y1 };
	}
	// The gradient's own transform works inside the shape's system, so the shape's comes after it.
	result = result.then(gradient_transform).then(transform);
	return paint;
}

void SvgParser::make_late_paints() {
	for (const LatePaint &late : late_paints) {
		SvgShape &shape = image->shapes[late.shape];
		// make_gradient reads the transform and font size from the top entry, so the style from
		// back then is put there. No tags follow that would need the old one.
		current() = late.style;
		// Lends the shape's curves to make_gradient, which measures them in paths, and takes them
		// back afterwards.
		paths.swap(shape.paths);
		shape.*late.paint = make_gradient(late.gradient);
		paths.swap(shape.paths);
	}
}

// Shapes.

SvgPaint SvgParser::make_paint(SvgAttributes::Paint p_paint, SvgColor p_color, float p_opacity, std::string_view p_gradient) {
	SvgPaint paint;
	if (p_paint == SvgAttributes::PAINT_GRADIENT) {
		return make_gradient(p_gradient);
	}
	if (p_paint == SvgAttributes::PAINT_COLOR) {
		paint.kind = SvgPaint::COLOR;
		paint.color = with_opacity(p_color, p_opacity);
	}
	return paint;
}

void SvgParser::add_shape() {
	// A reader that found nothing to draw leaves no paths and adds no shape.
	if (paths.empty()) {
		return;
	}
	const SvgAttributes &style = current();
	SvgShape shape;
	// Has to happen while the curves are still in paths, because gradients may need their box.
	shape.fill = make_paint(style.fill, style.fill_color, style.fill_opacity, style.fill_gradient);
	shape.stroke = make_paint(style.stroke, style.stroke_color, style.stroke_opacity, style.stroke_gradient);
	shape.line = style.line;
	shape.opacity = style.opacity;
	shape.is_even_odd = style.is_even_odd;
	shape.is_visible = style.is_visible;

	// The gradient is unknown or has no stops so far. The index is the one this shape gets at the
	// end.
	if (style.fill == SvgAttributes::PAINT_GRADIENT && shape.fill.kind == SvgPaint::NONE) {
		late_paints.push_back({ image->shapes.size(), &SvgShape::fill, style.fill_gradient, style });
	}
	if (style.stroke == SvgAttributes::PAINT_GRADIENT && shape.stroke.kind == SvgPaint::NONE) {
		late_paints.push_back({ image->shapes.size(), &SvgShape::stroke, style.stroke_gradient, style });
	}

	const SvgTransform &transform = style.transform;
	// Averages how far the transform stretches the two axes, as a line has one width: scaling by 2
	// and 4 gives 3.
	const float scale = (std::hypot(transform.a, transform.c) + std::hypot(transform.b, transform.d)) / 2;
	shape.line.width *= scale;
	shape.line.dash_offset *= scale;
	for (float &dash : shape.line.dashes) {
		dash *= scale;
	}

	for (const SvgPath &path : paths) {
		shape.bounds.merge(path.bounds);
	}
	// The swap also leaves paths empty for the next shape.
	shape.paths.swap(paths);
	image->shapes.push_back(std::move(shape));
}
