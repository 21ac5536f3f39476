/*
 * Paints the graph editor's layers: the snap grid, the curves between connected nodes, and above
 * them the dragged connection and the selection band. Finished and dragged connections share
 * _draw_connection_curve, which has ConnectionCurve cut the curve into coloured points and draws
 * these as one polyline. Drawing also changes state: the connections layer drops entries whose
 * nodes are gone, and the top layer carries out a scroll that was put off until layout.
 */
#include "core/object/object_guard.h"
#include "scene/gui/controls/look.h"
#include "scene/gui/graph/graph_edit.h"
#include "scene/gui/graph/graph_node.h"

// More than any screen shows apart.
static constexpr int MAX_GRID_LINES = 1 << 14;

void GraphEdit::_draw_grid() {
	const int snap = get_snap();
	if (!is_using_snap() || snap <= 0) {
		return;
	}
	const Vector2 scroll = get_scroll_ofs();
	const Size2 size = get_size();
	const Color minor = get_color("grid_minor"_name);
	const Color major = get_color("grid_major"_name);
	for (const int axis : { 0, 1 }) {
		const int first = to_pixels(std::floor(scroll[axis] / zoom / snap));
		const int count = MIN(to_pixels(std::floor(size[axis] / zoom / snap)) + 1, MAX_GRID_LINES);
		for (int i = first; i < first + count; ++i) {
			Point2 begin;
			begin[axis] = float(i) * snap * zoom - scroll[axis];
			Point2 end = size;
			end[axis] = begin[axis];
			// The index belongs to the graph and not to the screen, so the major lines move along
			// with the scroll.
			draw_line(begin, end, i % 10 == 0 ? major : minor);
		}
	}
}

Color GraphEdit::_blend_activity(const Color &p_color, const Color &p_activity_color, float p_activity) {
	return p_activity > 0 ? p_color.linear_interpolate(p_activity_color, p_activity) : p_color;
}

void GraphEdit::_connections_layer_draw() {
	Control *layer = connections_layer.get();
	if (!layer) {
		return;
	}
	const Color activity = get_color("activity"_name);
	// Collected here and erased after the loop, since erasing from the list being walked would
	// upset the walk.
	Vector<Connection> stale;
	for (const Connection &connection : connections) {
		GraphNode *from = cast_to<GraphNode>(get_node(String(connection.from)));
		GraphNode *to = from ? cast_to<GraphNode>(get_node(String(connection.to))) : nullptr;
		if (!to) {
			stale.push_back(connection);
			continue;
		}
		// The offset is in graph units and needs the zoom; the port position is added as it comes.
		_draw_connection_curve(layer, from->get_offset() * zoom + from->get_connection_output_position(connection.from_port),
				to->get_offset() * zoom + to->get_connection_input_position(connection.to_port),
				_blend_activity(from->get_connection_output_color(connection.from_port), activity, connection.activity),
				_blend_activity(to->get_connection_input_color(connection.to_port), activity, connection.activity), 2, 1);
	}
	for (const Connection &connection : stale) {
		connections.erase(connection);
	}
}

// A cubic Bézier curve, cut into lines that turn by less than a few degrees.
struct ConnectionCurve {
	// Forces eight pieces at least. The middle of an even S-shaped curve lies on the straight line
	// between its ends, so a test at depth 0 would take it for straight.
	static constexpr int MIN_DEPTH = 3;
	static constexpr int MAX_DEPTH = 9;
	static constexpr float TOLERANCE = 3;

	Vector2 points[4];
	Color colors[2];
	Vector<Vector2> line;
	Vector<Color> line_colors;

	Vector2 get_point(float p_t) const {
		const float rest = 1 - p_t;
		return points[0] * (rest * rest * rest) + points[1] * (3 * rest * rest * p_t) + points[2] * (3 * rest * p_t * p_t) +
				points[3] * (p_t * p_t * p_t);
	}

	void _bake_curve_segment(float p_begin, float p_end, int p_depth) {
		const float middle = p_begin + (p_end - p_begin) * 0.5f;
		const Vector2 begin = get_point(p_begin);
		const Vector2 center = get_point(middle);
		const Vector2 end = get_point(p_end);
		const float turn = (center - begin).normalized().dot((end - center).normalized());
		// Rounding can lift the product of two unit vectors just above 1, where acos gives no
		// number and the comparison would fail.
		if (p_depth >= MIN_DEPTH && (Math::rad2deg(std::acos(MIN(turn, 1.0f))) < TOLERANCE || p_depth >= MAX_DEPTH)) {
			// Adds the middle of the piece and not its ends, so the caller has to supply the first
			// and last points of the whole curve.
			line.push_back((begin + end) * 0.5);
			line_colors.push_back(colors[0].linear_interpolate(colors[1], middle));
		} else {
			_bake_curve_segment(p_begin, middle, p_depth + 1);
			_bake_curve_segment(middle, p_end, p_depth + 1);
		}
	}
};

void GraphEdit::_draw_connection_curve(CanvasItem *p_target, const Vector2 &p_from, const Vector2 &p_to, const Color &p_from_color,
		const Color &p_to_color, float p_width, float p_bezier_ratio) const {
	const float distance = p_to.x - p_from.x;
	const float longest = to_pixels(get_constant("bezier_len_pos"_name) * p_bezier_ratio);
	const float longest_back = to_pixels(get_constant("bezier_len_neg"_name) * p_bezier_ratio);
	// With limits of 80 and 160, a distance of 100 gives 50, one of -40 gives 120, and one of -400
	// gives 200, half the way back.
	const float handle = distance > 0 ? MIN(longest, distance * 0.5f) : MAX(MIN(longest - distance, longest_back), distance * -0.5f);
	const Vector2 pull(handle * zoom, 0);

	ConnectionCurve curve{ { p_from, p_from + pull, p_to - pull, p_to }, { p_from_color, p_to_color }, { p_from }, { p_from_color } };
	curve._bake_curve_segment(0, 1, 0);
	curve.line.push_back(p_to);
	curve.line_colors.push_back(p_to_color);
	p_target->draw_polyline_colors(curve.line, curve.line_colors, p_width, true);
}

void GraphEdit::_top_layer_draw() {
	const ObjectGuard guard(this);
	is_laid_out = true;
	// The exchange empties the wish, so it is carried out once and later draws just update the
	// scroll.
	if (const std::optional<Vector2> wanted = std::exchange(wanted_scroll, std::nullopt)) {
		set_scroll_ofs(*wanted);
	} else {
		_update_scroll();
	}
	GraphEditFilter *layer = guard ? top_layer.get() : nullptr;
	if (!layer) {
		return;
	}
	if (dragging_connection) {
		Node *fromn = get_node_or_null(String(drag_origin_node));
		FAIL_IF(!fromn);
		GraphNode *from = cast_to<GraphNode>(fromn);
		FAIL_IF(!from);
		const Vector2 fixed = from->get_position() +
				(drag_origin_is_output ? from->get_connection_output_position(drag_origin_port)
									   : from->get_connection_input_position(drag_origin_port));
		const float light = drag_has_target ? 0.4f : 0;
		const Color color = drag_port_color + Color(light, light, light, 0);
		// The output end goes first, whichever end is held, because the curve leaves its first
		// point to the right.
		_draw_connection_curve(
				layer, drag_origin_is_output ? fixed : drag_end_point, drag_origin_is_output ? drag_end_point : fixed, color, color, 2, 1);
	}
	if (rubber_band_active) {
		layer->draw_rect(rubber_band_rect, get_color("selection_fill"_name));
		layer->draw_rect(rubber_band_rect, get_color("selection_stroke"_name), false);
	}
}
