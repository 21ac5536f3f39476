/*
 * Draws a small map of the graph in the editor's lower right corner and lets the user scroll by
 * pressing or dragging on it. Positions on the map are measured from where the scroll bars begin.
 * refresh_mapping fits the scroll range into the frame and stores the extent, slack, origin and
 * view; drawing calls it first, and pointer handling then uses the values of the last refresh. A
 * press on the icon in the map's upper left corner resizes the map instead of scrolling.
 */
#include "scene/gui/graph/graph_edit_minimap.h"

#include "core/input/input_codes.h"
#include "core/input/input_event.h"
#include "core/object/class_db.h"
#include "core/object/object_guard.h"
#include "scene/gui/controls/look.h"
#include "scene/gui/graph/graph_edit.h"
#include "scene/gui/graph/graph_node.h"
#include "scene/gui/styles/style_box_flat.h"

// From the edges of the editor.
static constexpr int MINIMAP_DISTANCE = 12;

GraphEditMinimap::GraphEditMinimap(GraphEdit *p_edit) : graph_edit(p_edit) {}

Vector2 GraphEditMinimap::_get_map_area_size() const {
	const Size2 size = get_size() - frame_margin * 2;
	// At least one pixel each way, because refresh_mapping divides by these sizes.
	return Vector2(MAX(size.x, 1.0f), MAX(size.y, 1.0f));
}

// Where the editor's scroll bars begin.
static Vector2 get_graph_offset(const Range *p_horizontal, const Range *p_vertical) {
	return Vector2(p_horizontal ? float(p_horizontal->get_min()) : 0, p_vertical ? float(p_vertical->get_min()) : 0);
}

void GraphEditMinimap::refresh_mapping() {
	const GraphEdit *edit = graph_edit.get();
	const Range *horizontal = edit ? edit->h_scroll.get() : nullptr;
	const Range *vertical = edit ? edit->v_scroll.get() : nullptr;
	if (!horizontal || !vertical) {
		return;
	}
	const Vector2 begin = get_graph_offset(horizontal, vertical);
	Vector2 size = Vector2(float(horizontal->get_max()), float(vertical->get_max())) - begin;
	// A range without length counts as 1, which keeps the divisions below defined.
	size = Vector2(size.x == 0 ? 1 : size.x, size.y == 0 ? 1 : size.y);
	view_position = edit->get_scroll_ofs() - begin;
	view_size = edit->get_size();

	const Vector2 area = _get_map_area_size();
	const float ratio = area.x / area.y;
	const bool is_wider = size.x / size.y > ratio;
	// Widens the range to the map's proportions. A graph of 2000 by 500 on an area of 200 by 100
	// gets an extent of 2000 by 1000, with a slack of 250 above and below, which centres it.
	map_extent = is_wider ? Vector2(size.x, size.x / ratio) : Vector2(size.y * ratio, size.y);
	map_slack = (size - map_extent).abs() * 0.5;
	// This axis fits exactly, so anything left over here is a rounding error.
	map_slack[is_wider ? 0 : 1] = 0;
	map_origin = frame_margin + _graph_to_map(map_slack);
}

Rect2 GraphEditMinimap::_get_view_rect() const {
	// The centre is a place and needs the origin added; the size is a length and does not.
	const Vector2 center = _graph_to_map(view_position + view_size / 2) + map_origin;
	const Vector2 size = _graph_to_map(view_size);
	return Rect2(center - size / 2, size);
}

void GraphEditMinimap::_center_view_on(const Vector2 &p_position) {
	if (GraphEdit *edit = graph_edit.get()) {
		// Goes back from map-relative to scroll positions. With a range beginning at -200 and a
		// view 800 wide, centring on 1000 scrolls to 1000 - 200 - 400 = 400.
		edit->set_scroll_ofs(p_position + get_graph_offset(edit->h_scroll.get(), edit->v_scroll.get()) - view_size / 2);
	}
}

void GraphEditMinimap::_gui_input(const Ref<InputEvent> &p_event) {
	FAIL_IF(p_event.is_null());
	GraphEdit *edit = graph_edit.get();
	const InputEventMouse *mouse = cast_to<InputEventMouse>(p_event.ptr());
	if (!edit || !edit->is_minimap_enabled() || !mouse) {
		return;
	}
	const InputEventMouseButton *button = cast_to<InputEventMouseButton>(mouse);
	const InputEventMouseMotion *motion = cast_to<InputEventMouseMotion>(mouse);
	// Lets through the left button, pressed or released, and motion while it is held.
	if (button ? button->get_button_index() != BUTTON_LEFT : !motion || !map_pressed) {
		return;
	}
	accept_event();
	if (button) {
		map_pressed = button->is_pressed();
		// Decided at the press and kept for the whole drag, so the pointer may leave the icon. A
		// release clears both flags.
		map_resizing = map_pressed && Rect2(Point2(), get_picture_size(get_icon("resizer"_name))).has_point(button->get_position());
	}
	if (map_resizing && motion) {
		// The lower right corner stays put, so moving the handle left by 10 makes a map of 200
		// pixels 210 wide.
		const Size2 wanted = get_size() - motion->get_relative();
		const Size2 limit = edit->get_size() - frame_margin * 2;
		edit->set_minimap_size(Size2(MIN(wanted.x, limit.x), MIN(wanted.y, limit.y)));
	} else if (map_pressed && !map_resizing) {
		// Takes off the frame and the slack that map_origin had added. A release does not get
		// here, as map_pressed is false by then.
		_center_view_on(_map_to_graph(mouse->get_position() - frame_margin) - map_slack);
	}
}

void GraphEditMinimap::_bind_methods() { ClassDB::bind_method({ "_gui_input" }, &GraphEditMinimap::_gui_input); }

void GraphEdit::set_minimap_size(const Vector2 &p_size) {
	GraphEditMinimap *map = minimap.get();
	if (!map) {
		return;
	}
	map->set_size(p_size);
	const Vector2 distance(MINIMAP_DISTANCE, MINIMAP_DISTANCE);
	// Read back instead of using p_size, as a control does not shrink below its minimum size.
	const Size2 size = map->get_size();
	map->set_anchors_preset(PRESET_BOTTOM_RIGHT);
	// Measured from the lower right corner: a map of 200 by 150 begins at (-212, -162) and ends at
	// (-12, -12).
	map->set_begin(-size - distance);
	map->set_end(-distance);
	map->update();
}

Vector2 GraphEdit::get_minimap_size() const { return minimap.call<&Control::get_size>(); }

void GraphEdit::set_minimap_opacity(float p_opacity) {
	minimap.call<&CanvasItem::set_modulate>(Color(1, 1, 1, p_opacity));
	minimap.call<&CanvasItem::update>();
}

float GraphEdit::get_minimap_opacity() const { return minimap.call<&CanvasItem::get_modulate>().a; }

void GraphEdit::set_minimap_enabled(bool p_enable) {
	// The button itself holds the state, and _minimap_toggled reads it from there, so it has to be
	// set first.
	minimap_button.call<&BaseButton::set_pressed>(p_enable);
	_minimap_toggled();
}

bool GraphEdit::is_minimap_enabled() const { return minimap_button.call<&BaseButton::is_pressed>(); }

void GraphEdit::_minimap_toggled() {
	minimap.call<&CanvasItem::set_visible>(is_minimap_enabled());
	minimap.call<&CanvasItem::update>();
}

void GraphEdit::_minimap_draw() {
	GraphEditMinimap *map = minimap.get();
	if (!map || !is_minimap_enabled()) {
		return;
	}
	map->refresh_mapping();
	draw_box(map->get_stylebox("bg"_name), map, Rect2(Point2(), map->get_size()));

	const Vector2 begin = get_graph_offset(h_scroll.get(), v_scroll.get());
	const auto place = [&](const Vector2 &p_position) { return map->_graph_to_map(p_position - begin) + map->map_origin; };
	const Ref<StyleBoxFlat> node_look = map->get_stylebox("node"_name);
	// One for all nodes, in the colour of each.
	const Ref<StyleBoxFlat> look = node_look.is_valid() ? node_look->duplicate() : Ref<Resource>();
	// Comments are drawn in a first round, so that ordinary nodes lie on top of them.
	for (const bool is_comment : { true, false }) {
		for (int i = get_child_count() - 1; look.is_valid() && i >= 0; --i) {
			GraphNode *node = cast_to<GraphNode>(get_child(i));
			if (!node || node->is_comment() != is_comment) {
				continue;
			}
			const bool is_selected = node->is_selected();
			const Ref<StyleBoxFlat> frame = node->get_stylebox(is_comment ? (is_selected ? "commentfocus"_name : "comment"_name)
																		  : (is_selected ? "selectedframe"_name : "frame"_name));
			// A comment shows its background colour and other nodes their border colour; a node
			// without a frame style falls back to the map's own node style.
			look->set_bg_color(frame.is_null() ? node_look->get_bg_color()
							: is_comment	   ? frame->get_bg_color()
											   : frame->get_border_color());
			draw_box(look, map, Rect2(place(node->get_offset() * zoom), map->_graph_to_map(node->get_size() * zoom)));
		}
	}

	const Color activity = get_color("activity"_name);
	for (const Connection &connection : connections) {
		GraphNode *from = _find_graph_node(connection.from);
		GraphNode *to = _find_graph_node(connection.to);
		// Connections with a missing end are just skipped; removing them is left to
		// _connections_layer_draw.
		if (from && to) {
			// Drawn at half the line width and half the handle limits of the editor's own curves,
			// to suit the smaller scale.
			_draw_connection_curve(map, place(from->get_offset() * zoom + from->get_connection_output_position(connection.from_port)),
					place(to->get_offset() * zoom + to->get_connection_input_position(connection.to_port)),
					_blend_activity(from->get_connection_output_color(connection.from_port), activity, connection.activity),
					_blend_activity(to->get_connection_input_color(connection.to_port), activity, connection.activity), 1, 0.5);
		}
	}
	// Comes after nodes and connections, so that the frame of the visible part lies over them.
	draw_box(map->get_stylebox("camera"_name), map, map->_get_view_rect());
	if (const Ref<Texture> resizer = map->get_icon("resizer"_name); resizer.is_valid()) {
		map->draw_texture(resizer, Point2(), map->get_color("resizer_color"_name));
	}
}
