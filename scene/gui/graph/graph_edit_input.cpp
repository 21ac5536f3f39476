/*
 * Turns pointer, wheel, key and gesture events into scrolling, selection, node moves and requests
 * to the program. The top layer claims the points near ports and runs connection drags from press
 * to drop; other input comes through _gui_input, which hands it to the handlers for moving nodes,
 * the rubber band, scrolling and shortcuts. A press sets flags such as moving_nodes or
 * rubber_band_active, motion acts on them, and a release clears them. Connections are asked for by
 * signal and not edited here. A signal's listener may free the editor or a node, hence the guards
 * tested after signals.
 */
#include "core/input/input.h"
#include "core/input/input_codes.h"
#include "core/input/input_event.h"
#include "core/input/keyboard.h"
#include "core/object/object_guard.h"
#include "scene/gui/controls/look.h"
#include "scene/gui/graph/graph_edit.h"
#include "scene/gui/graph/graph_edit_minimap.h"
#include "scene/gui/graph/graph_node.h"

GraphEditFilter::GraphEditFilter(GraphEdit *p_edit) : graph_edit(p_edit) {}

// Claims a point just where a port can be grabbed, so presses elsewhere go to the nodes and the
// editor underneath.
bool GraphEditFilter::has_point(const Point2 &p_point) const {
	const GraphEdit *edit = graph_edit.get();
	return edit && edit->_has_port_at(p_point);
}

static bool is_key_held(int p_key) {
	const Input *input = Input::get_singleton();
	return input && input->is_key_pressed(p_key);
}

static Point2 to_local(const Control *p_control, const Point2 &p_in_parent) {
	// Undoes position and scale together: for a control at (100, 50) scaled by 2 about its corner,
	// the parent's (140, 90) becomes (20, 20).
	return p_control->get_transform().affine_inverse().xform(p_in_parent);
}

// The first port that is accepted, from the topmost node down; the outputs of a node come first.
template <typename Accept>
bool GraphEdit::_find_port(Accept p_accept, Port &r_port) const {
	for (int i = get_child_count() - 1; i >= 0; --i) {
		GraphNode *node = cast_to<GraphNode>(get_child(i));
		if (!node || !node->is_visible()) {
			continue;
		}
		for (const bool is_output : { true, false }) {
			const int count = is_output ? node->get_connection_output_count() : node->get_connection_input_count();
			for (int port = 0; port < count; ++port) {
				const Vector2 position = is_output ? node->get_connection_output_position(port) : node->get_connection_input_position(port);
				const int type = is_output ? node->get_connection_output_type(port) : node->get_connection_input_type(port);
				// Filled in before the port is judged, so after a result of false it may hold a
				// rejected port and must not be used.
				r_port = { node, is_output, port, node->get_position() + position, type };
				if (p_accept(r_port)) {
					return true;
				}
			}
		}
	}
	return false;
}

bool GraphEdit::_is_control_clickable_at(const Control *p_control, const Point2 &p_point) const {
	if (p_control->is_set_as_toplevel() || !p_control->is_visible()) {
		return false;
	}
	// A control that ignores the mouse can't be clicked itself, but its children still may be, so
	// the search goes on below it.
	if (p_control->get_mouse_filter() != MOUSE_FILTER_IGNORE && p_control->has_point(p_point)) {
		return true;
	}
	for (int i = 0; i < p_control->get_child_count(); ++i) {
		const Control *child = cast_to<Control>(p_control->get_child(i));
		if (child && _is_control_clickable_at(child, to_local(child, p_point))) {
			return true;
		}
	}
	return false;
}

// What can be clicked inside a node, and the bars and buttons over all of them, win over ports.
bool GraphEdit::_is_in_port_grab_area(const Vector2 &p_port_position, const Point2 &p_point) const {
	const Vector2 reach(port_grab_distance_horizontal, port_grab_distance_vertical);
	// Reaches to both sides of the port: with distances of 20 and 10, a port at (100, 100) is
	// grabbed between (80, 90) and (120, 110).
	if (!Rect2(p_port_position - reach, reach * 2).has_point(p_point)) {
		return false;
	}
	for (int i = 0; i < get_child_count(); ++i) {
		const Control *child = cast_to<Control>(get_child(i));
		const Point2 point = child ? to_local(child, p_point) : Point2();
		if (!child || !child->is_visible() || !Rect2(Point2(), child->get_size()).has_point(point)) {
			continue;
		}
		// Asks the parts inside the child and not the child itself; otherwise the bare frame of a
		// node would block the node's own ports.
		for (int j = 0; j < child->get_child_count(); ++j) {
			const Control *part = cast_to<Control>(child->get_child(j));
			if (part && _is_control_clickable_at(part, to_local(part, point))) {
				return false;
			}
		}
	}
	return true;
}

// Both the top layer's has_point and _left_pressed rely on this test, so a press near a port
// starts a connection and not a node move or a band.
bool GraphEdit::_has_port_at(const Point2 &p_point) const {
	Port port;
	return _find_port([&](const Port &p_port) { return _is_in_port_grab_area(p_port.position, p_point); }, port);
}

// Keeps the node's name instead of a pointer, as the node may go away during the drag; users look
// it up again. Setting dragging_connection and drag_from_disconnect is left to the callers.
void GraphEdit::_begin_connection(GraphNode *p_node, bool p_is_output, int p_port, const Vector2 &p_end) {
	drag_origin_node = p_node->get_name();
	drag_origin_is_output = p_is_output;
	drag_origin_port = p_port;
	drag_port_type = p_is_output ? p_node->get_connection_output_type(p_port) : p_node->get_connection_input_type(p_port);
	drag_port_color = p_is_output ? p_node->get_connection_output_color(p_port) : p_node->get_connection_input_color(p_port);
	drag_has_target = false;
	drag_end_point = p_end;
}

// Goes on with the other end of a connection that this port gives up.
bool GraphEdit::_detach_connection(const Port &p_port) {
	// An output gives up connections only for the types listed for the left side. An input does so
	// for its listed types too, or for any type when right_disconnects is on.
	if (p_port.is_output ? !valid_left_disconnect_types.has(p_port.type)
						 : !right_disconnects && !valid_right_disconnect_types.has(p_port.type)) {
		return false;
	}
	const StringName name = p_port.node->get_name();
	for (const Connection &entry : connections) {
		const bool is_here = p_port.is_output ? entry.from == name && entry.from_port == p_port.index
											  : entry.to == name && entry.to_port == p_port.index;
		GraphNode *other = is_here ? _find_graph_node(p_port.is_output ? entry.to : entry.from) : nullptr;
		if (!other) {
			continue;
		}
		// If output 0 of A is joined to input 1 of B, a press on that input holds on to output 0
		// of A, and the loose end starts where B's port is.
		_begin_connection(other, !p_port.is_output, p_port.is_output ? entry.to_port : entry.from_port, p_port.position);
		drag_from_disconnect = true;
		const ObjectGuard guard(this);
		emit_signal("disconnection_request"_name, String(entry.from), entry.from_port, String(entry.to), entry.to_port);
		if (guard) {
			// The listener may have removed the node at the held end, and then there is nothing
			// left to drag from.
			dragging_connection = _find_graph_node(drag_origin_node) != nullptr;
		}
		// Leaves the loop at once, because the listener may have changed the list. The result is
		// true even if no drag goes on, which keeps the caller from starting a new connection at
		// this port.
		return true;
	}
	return false;
}

void GraphEdit::_drag_connection(const Point2 &p_position) {
	drag_end_point = p_position;
	Port target;
	drag_has_target = _find_port(
			[&](const Port &p_port) {
				// A target has to be on the opposite side, with the same type or one that is
				// allowed to join it. The type found comes first in that question and the dragged
				// type second.
				return p_port.is_output != drag_origin_is_output &&
						(p_port.type == drag_port_type || is_valid_connection_type(p_port.type, drag_port_type)) &&
						_is_in_port_grab_area(p_port.position, p_position);
			},
			target);
	if (drag_has_target) {
		// Snaps the loose end to the port, so the curve shows where a drop would connect.
		drag_end_point = target.position;
		drag_target_node = target.node->get_name();
		drag_target_port = target.index;
	}
	top_layer.call<&CanvasItem::update>();
	minimap.call<&CanvasItem::update>();
}

void GraphEdit::_drop_connection(const Point2 &p_position) {
	_redraw_layers();
	// Cleared before the signals go out, so a listener finds the drag already over. A release
	// without a drag ends here.
	if (!std::exchange(dragging_connection, false)) {
		return;
	}
	const String origin = drag_origin_node;
	const String target = drag_target_node;
	if (drag_has_target && drag_origin_is_output) {
		emit_signal("connection_request"_name, origin, drag_origin_port, target, drag_target_port);
	} else if (drag_has_target) {
		// The output's node and port come first in the request, so a drag begun at an input swaps
		// the two ends.
		emit_signal("connection_request"_name, target, drag_target_port, origin, drag_origin_port);
	} else if (!drag_from_disconnect) {
		// A connection pulled off its port does not come here when dropped in the open; its
		// disconnection was requested at the press.
		emit_signal(
				drag_origin_is_output ? "connection_to_empty"_name : "connection_from_empty"_name, origin, drag_origin_port, p_position);
	}
}

void GraphEdit::_top_layer_input(const Ref<InputEvent> &p_event) {
	FAIL_IF(p_event.is_null());
	const InputEventMouseButton *button = cast_to<InputEventMouseButton>(p_event.ptr());
	if (button && button->get_button_index() == BUTTON_LEFT && button->is_pressed()) {
		Port port;
		const Point2 position = button->get_position();
		// Detaching is tried first; a new connection begins only if the port has none that it may
		// give up.
		if (_find_port([&](const Port &p_port) { return _is_in_port_grab_area(p_port.position, position); }, port) &&
				!_detach_connection(port)) {
			_begin_connection(port.node, port.is_output, port.index, port.position);
			drag_from_disconnect = false;
			dragging_connection = true;
		}
	} else if (button && button->get_button_index() == BUTTON_LEFT) {
		_drop_connection(button->get_position());
	} else if (const InputEventMouseMotion *motion = cast_to<InputEventMouseMotion>(p_event.ptr()); motion && dragging_connection) {
		_drag_connection(motion->get_position());
	}
}

// Tells of a change first; whoever hears of it may free the node.
void GraphEdit::_select_node(GraphNode *p_node, bool p_selected) {
	const ObjectGuard guard(p_node);
	// Tells of real changes only, so the band can call this for the same nodes at every motion
	// without repeating signals.
	if (p_node->is_selected() != p_selected) {
		emit_signal(p_selected ? "node_selected"_name : "node_unselected"_name, p_node);
	}
	if (guard) {
		p_node->set_selected(p_selected);
	}
}

void GraphEdit::_scroll_pages(double p_x, double p_y) {
	// One unit is an eighth of a page: with a page of 800, a value of 1 scrolls by 100.
	const double x = h_scroll.call<&Range::get_value>() + h_scroll.call<&Range::get_page>() * p_x * 0.125;
	const double y = v_scroll.call<&Range::get_value>() + v_scroll.call<&Range::get_page>() * p_y * 0.125;
	_scroll_to(x, y);
}

void GraphEdit::_move_nodes(const Vector2 &p_relative) {
	// Keeps _end_move from taking the gesture for a click that deselects, even when the pointer
	// comes back to where it started.
	press_selected_node = true;
	// Sums the raw motion and places nodes from their start. With a snap of 20 and a zoom of 1,
	// three motions of 4 add up to 12 and snap to 20; rounding each motion by itself would leave
	// the node at 0.
	move_accum += p_relative;
	const ObjectGuard guard(this);
	// Sent at the first motion and not at the press, so a plain click reports no move.
	if (!std::exchange(move_reported, true)) {
		emit_signal("_begin_node_move"_name);
	}
	if (!guard) {
		return;
	}
	// Control turns snapping round for as long as it is held: off if it is on, on if it is off.
	const bool is_snapping = is_using_snap() != is_key_held(KEY_CONTROL);
	const Vector2 snap(get_snap(), get_snap());
	// The pointer moves in screen pixels and offsets are in graph units: 30 pixels at a zoom of 2
	// are 15 units.
	const Vector2 distance = move_accum / zoom;
	_for_each_node([&](GraphNode *p_node) {
		if (p_node->is_selected()) {
			const Vector2 offset = p_node->get_drag_start_offset() + distance;
			p_node->set_offset(is_snapping ? offset.snapped(snap) : offset);
		}
	});
}

void GraphEdit::_stretch_band(const Point2 &p_position) {
	rubber_band_to = p_position;
	// The band may be drawn in any direction: from (50, 50) to (20, 80) it begins at (20, 50) and
	// measures 30 by 30.
	const Vector2 begin(MIN(rubber_band_from.x, rubber_band_to.x), MIN(rubber_band_from.y, rubber_band_to.y));
	rubber_band_rect = Rect2(begin, (rubber_band_from - rubber_band_to).abs());
	const bool is_alive = _for_each_node([this](GraphNode *p_node) {
		const bool is_inside = Rect2(p_node->get_position(), p_node->get_size() * zoom).intersects(rubber_band_rect);
		// A node outside the band gets back the state it had before, so shrinking the band undoes
		// what growing it did.
		_select_node(p_node, is_inside ? rubber_band_adds : selection_before_band.has(p_node->get_instance_id()));
	});
	if (is_alive) {
		top_layer.call<&CanvasItem::update>();
		minimap.call<&CanvasItem::update>();
	}
}

void GraphEdit::_pointer_moved(const InputEventMouseMotion &p_event) {
	const Vector2 relative = p_event.get_relative();
	const Point2 position = p_event.get_position();
	const uint32_t mask = p_event.get_button_mask();
	const ObjectGuard guard(this);
	if (mask & BUTTON_MASK_MIDDLE || (mask & BUTTON_MASK_LEFT && is_key_held(KEY_SPACE))) {
		// Subtracts the motion so that the graph follows the pointer.
		_scroll_to(h_scroll.call<&Range::get_value>() - relative.x, v_scroll.call<&Range::get_value>() - relative.y);
	}
	if (guard && moving_nodes) {
		_move_nodes(relative);
	}
	if (guard && rubber_band_active) {
		_stretch_band(position);
	}
}

void GraphEdit::_right_pressed(const Point2 &p_global_position) {
	if (!rubber_band_active && !dragging_connection) {
		emit_signal("popup_request"_name, p_global_position);
		return;
	}
	// Redraws are asked for first, because restoring the selection below sends signals that may
	// end the editor's life.
	top_layer.call<&CanvasItem::update>();
	minimap.call<&CanvasItem::update>();
	if (std::exchange(rubber_band_active, false)) {
		// A right press calls the band off and puts the earlier selection back, while a left
		// release keeps what the band has chosen.
		_for_each_node([this](GraphNode *p_node) { _select_node(p_node, selection_before_band.has(p_node->get_instance_id())); });
	} else {
		dragging_connection = false;
	}
}

void GraphEdit::_end_move(const Point2 &p_position) {
	const ObjectGuard guard(this);
	moving_nodes = false;
	_redraw_layers();
	const bool has_moved = move_accum != Vector2();
	// A Control click on a node that was already selected deselects it at the release, since at
	// the press it could still become a drag of the whole selection.
	if (!press_selected_node && !has_moved && is_key_held(KEY_CONTROL)) {
		_for_each_node([&](GraphNode *p_node) {
			if (Rect2(p_node->get_position(), p_node->get_size() * zoom).has_point(p_position)) {
				const ObjectGuard node_guard(p_node);
				emit_signal("node_unselected"_name, p_node);
				if (node_guard) {
					p_node->set_selected(false);
				}
			}
		});
	}
	if (guard && has_moved) {
		_for_each_node([](GraphNode *p_node) {
			if (p_node->is_selected()) {
				p_node->set_drag_state(false);
			}
		});
	}
	// Pairs with "_begin_node_move": no end is reported for a move that had no begin.
	if (guard && std::exchange(move_reported, false)) {
		emit_signal("_end_node_move"_name);
	}
}

void GraphEdit::_begin_band(const InputEventMouseButton &p_event) {
	rubber_band_active = true;
	rubber_band_from = p_event.get_position();
	rubber_band_rect = Rect2(rubber_band_from, Size2());
	// Shift alone makes the band deselect the nodes it touches. Control, Control with Shift, or
	// neither key makes it select them.
	rubber_band_adds = p_event.get_control() || !p_event.get_shift();
	const bool keeps_selection = p_event.get_control() || p_event.get_shift();
	selection_before_band.clear();
	_for_each_node([&](GraphNode *p_node) {
		if (!keeps_selection) {
			_select_node(p_node, false);
		} else if (p_node->is_selected()) {
			// Holds ids and not pointers, so an entry whose node is freed meanwhile simply matches
			// nothing.
			selection_before_band.insert(p_node->get_instance_id());
		}
	});
}

void GraphEdit::_left_pressed(const InputEventMouseButton &p_event) {
	const Point2 position = p_event.get_position();
	GraphNode *pressed = nullptr;
	for (int i = get_child_count() - 1; !pressed && i >= 0; --i) {
		GraphNode *node = cast_to<GraphNode>(get_child(i));
		if (node && node->is_visible() && !node->is_being_resized() && node->has_point(to_local(node, position))) {
			pressed = node;
		}
	}
	if (_has_port_at(position)) {
		return;
	}
	if (!pressed) {
		// With the space bar held, the left button pans in _pointer_moved, so no band may start.
		if (!is_key_held(KEY_SPACE)) {
			_begin_band(p_event);
		}
		return;
	}
	moving_nodes = true;
	move_accum = Vector2();
	// Remembers whether this press does the selecting; _end_move needs it to tell a first click
	// from a second one.
	press_selected_node = !pressed->is_selected();
	const ObjectGuard guard(this);
	const ObjectGuard node_guard(pressed);
	// "node_selected" has come already, when the node asked to be raised.
	if (press_selected_node && !is_key_held(KEY_CONTROL)) {
		// Pressing a node that is already selected leaves the others alone, so that the group can
		// be dragged together.
		_for_each_node([&](GraphNode *p_node) {
			if (p_node != pressed) {
				_select_node(p_node, false);
			}
		});
	}
	if (guard && node_guard) {
		pressed->set_selected(true);
	}
	if (guard) {
		// Comes after the selection is settled, since _move_nodes moves the selected nodes from
		// their drag start offsets.
		_for_each_node([](GraphNode *p_node) {
			if (p_node->is_selected()) {
				p_node->set_drag_state(true);
			}
		});
	}
}

void GraphEdit::_left_released(const Point2 &p_position) {
	const ObjectGuard guard(this);
	if (moving_nodes) {
		_end_move(p_position);
	}
	// Ending a move sends signals, so the editor must be known to live before its members are
	// touched again.
	if (guard && std::exchange(rubber_band_active, false)) {
		rubber_band_rect = Rect2();
		selection_before_band.clear();
		top_layer.call<&CanvasItem::update>();
		minimap.call<&CanvasItem::update>();
	}
}

// At the press of a notch and at its release.
void GraphEdit::_wheel_turned(const InputEventMouseButton &p_event) {
	const double factor = p_event.get_factor();
	const bool is_sideways = is_key_held(KEY_SHIFT);
	// Shift turns the upright wheel sideways: a step up with a factor of 1 then scrolls an eighth
	// of a page to the left. The sideways wheel does not heed it.
	switch (p_event.get_button_index()) {
		case BUTTON_WHEEL_UP: _scroll_pages(is_sideways ? -factor : 0, is_sideways ? 0 : -factor); break;
		case BUTTON_WHEEL_DOWN: _scroll_pages(is_sideways ? factor : 0, is_sideways ? 0 : factor); break;
		case BUTTON_WHEEL_LEFT: _scroll_pages(-factor, 0); break;
		case BUTTON_WHEEL_RIGHT: _scroll_pages(factor, 0); break;
	}
}

void GraphEdit::_key_pressed(const InputEventKey &p_event) {
	StringName request;
	switch (p_event.get_scancode()) {
		case KEY_D: request = p_event.get_control() ? "duplicate_nodes_request"_name : StringName(); break;
		case KEY_C: request = p_event.get_control() ? "copy_nodes_request"_name : StringName(); break;
		case KEY_V: request = p_event.get_control() ? "paste_nodes_request"_name : StringName(); break;
		case KEY_DELETE: request = "delete_nodes_request"_name; break;
	}
	// Other keys, and letters without Control, leave the name empty and the event unaccepted, free
	// for others to use.
	if (request) {
		// Done before the signal, after which the editor may no longer exist.
		accept_event();
		emit_signal(request);
	}
}

void GraphEdit::_gui_input(const Ref<InputEvent> &p_event) {
	FAIL_IF(p_event.is_null());
	if (const InputEventMouseMotion *motion = cast_to<InputEventMouseMotion>(p_event.ptr())) {
		_pointer_moved(*motion);
	} else if (const InputEventMouseButton *button = cast_to<InputEventMouseButton>(p_event.ptr())) {
		if (button->get_button_index() == BUTTON_RIGHT && button->is_pressed()) {
			_right_pressed(button->get_global_position());
		} else if (button->get_button_index() == BUTTON_LEFT && button->is_pressed()) {
			_left_pressed(*button);
		} else if (button->get_button_index() == BUTTON_LEFT) {
			_left_released(button->get_position());
		} else {
			// The middle button and the release of the right one come here too, and match none of
			// the wheel cases.
			_wheel_turned(*button);
		}
	} else if (const InputEventKey *key = cast_to<InputEventKey>(p_event.ptr()); key && key->is_pressed()) {
		_key_pressed(*key);
	} else if (const InputEventMagnifyGesture *magnify = cast_to<InputEventMagnifyGesture>(p_event.ptr())) {
		set_zoom_about_point(zoom * magnify->get_factor(), magnify->get_position());
	} else if (const InputEventPanGesture *pan = cast_to<InputEventPanGesture>(p_event.ptr())) {
		// Gesture deltas count in eighths of a page, like steps of the wheel.
		_scroll_pages(pan->get_delta().x, pan->get_delta().y);
	}
}
