/*
 * Works out a control's rectangle from its anchors, margins, parent area and minimum size, and
 * keeps it current while the control is in the tree. Entering the canvas connects the control to
 * its parent item or the viewport, and leaving it undoes that. Setters change the stored anchors
 * or margins and then run _size_changed, which stores the result and announces it, so that
 * children follow. Minimum sizes are computed when asked for and remembered until something drops
 * them. Scripts and signal handlers may free the control in the middle of many of these steps,
 * which is why methods hold an ObjectGuard and test it before they touch members again.
 */
#include "scene/gui/controls/control.h"

#include "core/object/message_queue.h"
#include "core/object/object_guard.h"
#include "core/script/script_language.h"
#include "scene/gui/viewport_gui.h"
#include "scene/tree/scene_string_names.h"
#include "scene/viewport/viewport.h"

static const SceneStringNames &names() { return *SceneStringNames::get_singleton(); }

static const StringName &size_changed_method() {
	static const StringName name = StringName::create_static("_size_changed");
	return name;
}

// By `LayoutPreset` and `Margin`.
static constexpr float PRESET_ANCHORS[][4] = {
	{ 0, 0, 0, 0 },
	{ 1, 0, 1, 0 },
	{ 0, 1, 0, 1 },
	{ 1, 1, 1, 1 },
	{ 0, 0.5, 0, 0.5 },
	{ 0.5, 0, 0.5, 0 },
	{ 1, 0.5, 1, 0.5 },
	{ 0.5, 1, 0.5, 1 },
	{ 0.5, 0.5, 0.5, 0.5 },
	{ 0, 0, 0, 1 },
	{ 0, 0, 1, 0 },
	{ 1, 0, 1, 1 },
	{ 0, 1, 1, 1 },
	{ 0.5, 0, 0.5, 1 },
	{ 0, 0.5, 1, 0.5 },
	{ 0, 0, 1, 1 },
};

// Both count on the order left, top, right, bottom: margin 1 (top) gives (1 + 2) % 4 = 3 (bottom),
// and 3 gives 1 again. The lowest bit is 0 for x and 1 for y, which indexes a vector.
static constexpr Margin opposite(int p_margin) { return Margin((p_margin + 2) % 4); }
static constexpr int axis_of(int p_margin) { return p_margin & 1; }

bool Control::CComparator::operator()(const Control *p_a, const Control *p_b) const {
	const int layer_a = p_a->get_canvas_layer_number();
	const int layer_b = p_b->get_canvas_layer_number();
	return layer_a == layer_b ? p_b->is_greater_than(p_a) : layer_a < layer_b;
}

void Control::_notification(int p_what) {
	switch (p_what) {
		// Scripts may send these three at any time.
		case NOTIFICATION_ENTER_CANVAS:
			if (is_inside_tree() && !data.RI && !data.SI) {
				_enter_canvas();
			}
			break;
		case NOTIFICATION_EXIT_CANVAS:
			if (is_inside_tree()) {
				_exit_canvas();
			}
			break;
		// The whole subtree is there.
		case NOTIFICATION_POST_ENTER_TREE: _layout_anew(); break;
		case NOTIFICATION_EXIT_TREE:
			if (is_inside_tree()) {
				get_viewport()->get_gui()._gui_remove_control(this);
			}
			break;
		case NOTIFICATION_MOVED_IN_PARENT:
			if (data.parent_control) {
				data.parent_control->update();
			}
			update();
			break;
		case NOTIFICATION_DRAW:
			// Setters such as set_rotation only ask for a drawing; their new transform reaches the
			// server here.
			_push_canvas_item_transform();
			VisualServer::get_singleton()->canvas_item_set_custom_rect(
					get_canvas_item(), !data.visibility_clip_disabled, Rect2(Point2(), data.cached_size));
			VisualServer::get_singleton()->canvas_item_set_clip(get_canvas_item(), data.clip_contents);
			break;
		case NOTIFICATION_VISIBILITY_CHANGED:
			if (is_visible_in_tree()) {
				// While the control was hidden, minimum_size_changed queued no update, so the size
				// is measured and laid out again now.
				_layout_anew();
			} else if (Viewport *viewport = get_viewport()) {
				const ObjectGuard guard(this);
				viewport->get_gui()._gui_hide_control(this);
				if (guard && is_inside_tree() && data.MI) {
					_modal_stack_remove();
				}
			}
			break;
		case NOTIFICATION_RESIZED: emit_signal(names().resized); break;
		case NOTIFICATION_MOUSE_ENTER: emit_signal(names().mouse_entered); break;
		case NOTIFICATION_MOUSE_EXIT: emit_signal(names().mouse_exited); break;
		case NOTIFICATION_FOCUS_ENTER:
		case NOTIFICATION_FOCUS_EXIT:
			// Drawn at the next flush, when the handlers are through.
			update();
			emit_signal(p_what == NOTIFICATION_FOCUS_ENTER ? names().focus_entered : names().focus_exited);
			break;
		case NOTIFICATION_THEME_CHANGED:
			minimum_size_changed();
			update();
			break;
		case NOTIFICATION_MODAL_CLOSE: emit_signal("modal_closed"); break;
		case NOTIFICATION_WM_UNFOCUS_REQUEST:
			if (is_inside_tree()) {
				get_viewport()->get_gui()._gui_unfocus_control(this);
			}
			break;
	}
}

// Sorts the control into one of three roles. A top-level one becomes a subwindow and connects to
// nothing, so its area is the viewport's. One without a canvas item above it becomes a root
// control, and one below a top-level item a subwindow. Any other belongs to the nearest control
// above and needs no entry. All but the first kind follow the rectangle of their parent item, or
// the size of the viewport.
void Control::_enter_canvas() {
	ViewportGUI &gui = get_viewport()->get_gui();
	data.parent_control = cast_to<Control>(get_parent());
	const Control *themed = nullptr;
	if (is_set_as_toplevel()) {
		data.SI = gui._gui_add_subwindow_control(this);
		themed = data.parent_control;
	} else {
		CanvasItem *ancestor = cast_to<CanvasItem>(get_parent());
		// Climbs past canvas items that are no controls: for a control in a plain canvas item in
		// control A, this finds A and its theme, while parent_control stays null.
		while (ancestor && !ancestor->is_set_as_toplevel() && !cast_to<Control>(ancestor)) {
			ancestor = cast_to<CanvasItem>(ancestor->get_parent());
		}
		if (!ancestor) {
			data.RI = gui._gui_add_root_control(this);
		} else if (ancestor->is_set_as_toplevel()) {
			data.SI = gui._gui_add_subwindow_control(this);
		} else {
			themed = cast_to<Control>(ancestor);
		}
		data.parent_canvas_item = get_parent_item();
		if (data.parent_canvas_item) {
			data.parent_canvas_item->connect(names().item_rect_changed, this, size_changed_method());
		} else {
			get_viewport()->connect("size_changed", this, size_changed_method());
		}
	}
	if (data.theme.is_null() && themed && themed->data.theme_owner) {
		_set_theme_owner(themed->data.theme_owner);
		notification(NOTIFICATION_THEME_CHANGED);
	}
}

void Control::_exit_canvas() {
	ViewportGUI &gui = get_viewport()->get_gui();
	// The same conditions as in _enter_canvas tell which connection was made, so the top-level
	// flag has to be what it was on entering.
	if (data.parent_canvas_item) {
		data.parent_canvas_item->disconnect(names().item_rect_changed, this, size_changed_method());
	} else if (!is_set_as_toplevel()) {
		get_viewport()->disconnect("size_changed", this, size_changed_method());
	}
	if (data.MI) {
		// The exchange clears the member before the call runs, so whatever the call sets off finds
		// the entry gone already.
		gui._gui_remove_modal_control(std::exchange(data.MI, nullptr));
	}
	if (data.SI) {
		gui._gui_remove_subwindow_control(std::exchange(data.SI, nullptr));
	}
	if (data.RI) {
		gui._gui_remove_root_control(std::exchange(data.RI, nullptr));
	}
	data.parent_control = nullptr;
	data.parent_canvas_item = nullptr;
}

void Control::_layout_anew() {
	data.minimum_size_valid = false;
	_size_changed();
}

// Empty outside the tree.
Rect2 Control::_get_parent_area() const {
	if (!is_inside_tree()) {
		return Rect2();
	}
	return data.parent_canvas_item ? data.parent_canvas_item->get_anchoring_rect() : get_viewport()->get_visible_rect();
}

// Each edge is anchor * area + margin. In an area 200 wide, anchors 0.5 and 1 with margins 10 and
// -20 give edges 110 and 180, so x = 110 and a width of 70. If the minimum is 100, the width
// becomes 100, and x stays 110 when growing towards the end, becomes 80 towards the beginning, and
// 95 for both.
void Control::_size_changed() {
	const ObjectGuard guard(this);
	const Size2 area = _get_parent_area().size;
	float edges[4];
	for (int i = 0; i < 4; ++i) {
		edges[i] = data.anchors[i] * area[axis_of(i)] + data.margins[i];
	}
	Point2 position(edges[MARGIN_LEFT], edges[MARGIN_TOP]);
	Size2 size = Point2(edges[MARGIN_RIGHT], edges[MARGIN_BOTTOM]) - position;
	const Size2 minimum = get_combined_minimum_size();
	if (!guard) {
		return;
	}
	const GrowDirection directions[] = { data.h_grow_direction, data.v_grow_direction };
	for (int axis = 0; axis < 2; ++axis) {
		if (Math::is_nan(size[axis])) {
			// Whoever draws or lays out something counts on a size.
			size[axis] = minimum[axis];
		} else if (minimum[axis] > size[axis]) {
			if (directions[axis] == GROW_DIRECTION_BEGIN) {
				position[axis] += size[axis] - minimum[axis];
			} else if (directions[axis] == GROW_DIRECTION_BOTH) {
				position[axis] += 0.5 * (size[axis] - minimum[axis]);
			}
			size[axis] = minimum[axis];
		}
	}

	const bool is_moved = position != data.cached_position;
	const bool is_resized = size != data.cached_size;
	// Stored before anybody is told, so that handlers read the new rectangle, and a nested call
	// compares with it and stops when nothing differs any more.
	data.cached_position = position;
	data.cached_size = size;
	if (is_resized && is_inside_tree()) {
		notification(NOTIFICATION_RESIZED);
	}
	if (!guard || !is_inside_tree() || !(is_moved || is_resized)) {
		return;
	}
	item_rect_changed(is_resized);
	if (!guard) {
		return;
	}
	announce_transform_change();
	if (guard && !is_resized) {
		// No drawing is due that would bring it along.
		_push_canvas_item_transform();
	}
}

// Moves the pivot to the origin, scales, rotates, and moves it back. With pivot (10, 0) and scale
// 2, the point (10, 0) stays where it is, while (0, 0) goes to -10, then -20, and ends at (-10,
// 0).
Transform2D Control::_get_pivot_transform() const {
	const float c = Math::cos(data.rotation);
	const float s = Math::sin(data.rotation);
	const Transform2D rotation_and_scale(
			Vector2(c * data.scale.x, s * data.scale.x), Vector2(-s * data.scale.y, c * data.scale.y), Vector2());
	const Transform2D to_pivot(Vector2(1, 0), Vector2(0, 1), -data.pivot_offset);
	return to_pivot.inverse() * (rotation_and_scale * to_pivot);
}

Transform2D Control::get_transform() const {
	Transform2D transform = _get_pivot_transform();
	transform[2] += data.cached_position;
	return transform;
}

void Control::_push_canvas_item_transform() {
	Transform2D transform = get_transform();
	// The sine of four times the angle is 0 at multiples of 45 degrees; only there is the origin
	// rounded to whole pixels. Only the server gets the rounded one, get_transform keeps the
	// fraction.
	if (is_inside_tree() && Math::abs(Math::sin(data.rotation * 4.0f)) < 0.00001f && get_viewport()->is_snap_controls_to_pixels_enabled()) {
		transform[2] = transform[2].round();
	}
	VisualServer::get_singleton()->canvas_item_set_transform(get_canvas_item(), transform);
}

Size2 Control::get_minimum_size() const {
	if (ScriptInstance *instance = get_script_instance()) {
		Variant::CallError error;
		const Variant size = instance->call(names()._get_minimum_size, nullptr, 0, error);
		// A failed call, as for a script without this method, falls through to a zero size.
		if (error.error == Variant::CallError::CALL_OK) {
			return size;
		}
	}
	return Size2();
}

Size2 Control::get_combined_minimum_size() const {
	if (data.minimum_size_valid) {
		return data.minimum_size_cache;
	}
	// What is remembered is no part of the control's state.
	Control *self = const_cast<Control *>(this);
	const ObjectGuard guard(self);
	Size2 minimum = get_minimum_size();
	if (!guard) {
		return Size2();
	}
	for (int axis = 0; axis < 2; ++axis) {
		// Negated so that a minimum that is no number gives way to the custom one, which never is.
		// A minimum of (30, 10) with a custom one of (20, 40) makes (30, 40).
		if (!(minimum[axis] > data.custom_minimum_size[axis])) {
			minimum[axis] = data.custom_minimum_size[axis];
		}
	}
	const bool is_changed = minimum != data.minimum_size_cache;
	self->data.minimum_size_cache = minimum;
	// Has to be set before minimum_size_changed runs: its walk upwards ends at the first control
	// without a valid size, which would be this one, and the ancestors would keep their old sizes.
	self->data.minimum_size_valid = true;
	if (is_changed) {
		// This makes the next question count again, too: an ancestor may be asking just now, and its answer hold the old size.
		self->minimum_size_changed();
	}
	return minimum;
}

void Control::set_custom_minimum_size(const Size2 &p_size) {
	// What is no number is never the same as the last one, and layouts would go on for ever.
	FAIL_IF(Math::is_nan(p_size.x) || Math::is_nan(p_size.y));
	if (data.custom_minimum_size != p_size) {
		data.custom_minimum_size = p_size;
		minimum_size_changed();
	}
}

void Control::minimum_size_changed() {
	if (!is_inside_tree() || data.minimum_size_propagation_blocked) {
		data.minimum_size_valid = false;
		return;
	}
	// Ends at a control that is invalid already, taking it that those above were dropped along
	// with it. A top-level control is the last one, as its parent doesn't make room for it.
	for (Control *control = this; control && control->data.minimum_size_valid; control = control->data.parent_control) {
		control->data.minimum_size_valid = false;
		if (control->is_set_as_toplevel()) {
			break;
		}
	}
	data.minimum_size_update.ask([this] {
		static const StringName method = StringName::create_static("_update_minimum_size");
		// The error tells that nothing was queued for a hidden control; _layout_anew catches up
		// when it is shown.
		return is_visible_in_tree() ? MessageQueue::get_singleton()->push_call(get_instance_id(), method, nullptr, 0) : ERR_UNAVAILABLE;
	});
}

void Control::_update_minimum_size() {
	// First of all, so that what changes from here on is announced, too, whether the control is in the tree or comes back later.
	data.minimum_size_update.end();
	if (!is_inside_tree()) {
		return;
	}
	const ObjectGuard guard(this);
	const Size2 minimum = get_combined_minimum_size();
	// Only a minimum that no longer fits needs a layout here: at a width of 70, a minimum of 80
	// does, while one of 50 leaves the rectangle alone.
	if (guard && (minimum.x > data.cached_size.x || minimum.y > data.cached_size.y)) {
		_size_changed();
	}
	// Compared with what was told last, so a size that changed and went back before the flush is
	// not announced.
	if (guard && minimum != data.last_minimum_size) {
		data.last_minimum_size = minimum;
		emit_signal(names().minimum_size_changed);
	}
}

// Unless the margin is kept, it is recomputed so that the edge stays put: in an area of 200, a
// left edge at anchor 0 and margin 20 that moves to anchor 0.5 gets margin 20 - 100 = -80. If the
// right anchor is 0.25, it is pushed to 0.5 as well, or the left one stops at 0.25. Outside the
// tree the extent is 0, and the margins stay as they are.
void Control::set_anchor(Margin p_margin, float p_anchor, bool p_keep_margin, bool p_push_opposite_anchor) {
	FAIL_INDEX((int)p_margin, 4);
	const Margin other = opposite(p_margin);
	const float extent = _get_parent_area().size[axis_of(p_margin)];
	const float edge = data.margins[p_margin] + data.anchors[p_margin] * extent;
	const float other_edge = data.margins[other] + data.anchors[other] * extent;
	const bool is_crossing = p_margin < other ? p_anchor > data.anchors[other] : p_anchor < data.anchors[other];
	data.anchors[p_margin] = p_anchor;
	if (is_crossing) {
		if (p_push_opposite_anchor) {
			data.anchors[other] = p_anchor;
		} else {
			data.anchors[p_margin] = data.anchors[other];
		}
	}
	if (!p_keep_margin) {
		data.margins[p_margin] = edge - data.anchors[p_margin] * extent;
		if (p_push_opposite_anchor) {
			data.margins[other] = other_edge - data.anchors[other] * extent;
		}
	}
	update();
	if (is_inside_tree()) {
		_size_changed();
	}
}

float Control::get_anchor(Margin p_margin) const {
	FAIL_INDEX_V((int)p_margin, 4, 0);
	return data.anchors[p_margin];
}

void Control::set_margin(Margin p_margin, float p_offset) {
	FAIL_INDEX((int)p_margin, 4);
	data.margins[p_margin] = p_offset;
	_size_changed();
}

float Control::get_margin(Margin p_margin) const {
	FAIL_INDEX_V((int)p_margin, 4, 0);
	return data.margins[p_margin];
}

void Control::set_anchor_and_margin(Margin p_margin, float p_anchor, float p_offset, bool p_push_opposite_anchor) {
	const ObjectGuard guard(this);
	set_anchor(p_margin, p_anchor, false, p_push_opposite_anchor);
	if (guard) {
		set_margin(p_margin, p_offset);
	}
}

void Control::set_begin(const Point2 &p_position) {
	data.margins[MARGIN_LEFT] = p_position.x;
	data.margins[MARGIN_TOP] = p_position.y;
	_size_changed();
}

void Control::set_end(const Point2 &p_position) {
	data.margins[MARGIN_RIGHT] = p_position.x;
	data.margins[MARGIN_BOTTOM] = p_position.y;
	_size_changed();
}

void Control::set_anchors_preset(LayoutPreset p_preset, bool p_keep_margins) {
	FAIL_INDEX((int)p_preset, 16);
	const ObjectGuard guard(this);
	for (int i = 0; i < 4 && guard; ++i) {
		// Setting one anchor may push its opposite, but no row of the table has a beginning beyond
		// its end, so the right and bottom anchors, set last, don't push the left and top ones
		// away again.
		set_anchor(Margin(i), PRESET_ANCHORS[p_preset][i], p_keep_margins);
	}
}

void Control::set_margins_preset(LayoutPreset p_preset, LayoutPresetMode p_resize_mode, int p_margin) {
	FAIL_INDEX((int)p_preset, 16);
	FAIL_INDEX((int)p_resize_mode, 4);
	Size2 size = get_minimum_size();
	if (p_resize_mode == PRESET_MODE_KEEP_WIDTH || p_resize_mode == PRESET_MODE_KEEP_SIZE) {
		size.x = data.cached_size.x;
	}
	if (p_resize_mode == PRESET_MODE_KEEP_HEIGHT || p_resize_mode == PRESET_MODE_KEEP_SIZE) {
		size.y = data.cached_size.y;
	}
	const Rect2 area = _get_parent_area();
	for (int i = 0; i < 4; ++i) {
		const int axis = axis_of(i);
		const double place = PRESET_ANCHORS[p_preset][i];
		// The distance from the current anchor to the preset's place, so that the anchors
		// themselves needn't change. With anchors at 0, an area of 200, a width of 50 and a margin
		// of 10, place 1 gives edges 200 - 50 - 10 = 140 and 190. Place 0.5 gives 75 and 125,
		// without the margin.
		const double anchor = (place - data.anchors[i]) * area.size[axis];
		const bool is_begin = i == MARGIN_LEFT || i == MARGIN_TOP;
		double offset;
		if (place == 0) {
			offset = is_begin ? anchor + p_margin : anchor + size[axis] + p_margin;
		} else if (place == 1) {
			offset = is_begin ? anchor - size[axis] - p_margin : anchor - p_margin;
		} else {
			const float half = size[axis] * 0.5f;
			offset = is_begin ? anchor - half : anchor + half;
		}
		// _size_changed uses only the size of the area, so the origin of a viewport's visible
		// rectangle has to go into the margin.
		data.margins[i] = offset + area.position[axis];
	}
	_size_changed();
}

void Control::set_anchors_and_margins_preset(LayoutPreset p_preset, LayoutPresetMode p_resize_mode, int p_margin) {
	const ObjectGuard guard(this);
	set_anchors_preset(p_preset, true);
	if (guard) {
		set_margins_preset(p_preset, p_resize_mode, p_margin);
	}
}

// Solves the edge formula of _size_changed for the margins: edge 110 at anchor 0.5 in an area of
// 200 gives 10.
void Control::_compute_margins(const Rect2 &p_rect, const float p_anchors[4], float r_margins[4]) const {
	const Size2 parent_rect_size = get_parent_area_size();
	const Point2 end = p_rect.get_end();
	r_margins[MARGIN_LEFT] = p_rect.position.x - p_anchors[MARGIN_LEFT] * parent_rect_size.x;
	r_margins[MARGIN_TOP] = p_rect.position.y - p_anchors[MARGIN_TOP] * parent_rect_size.y;
	r_margins[MARGIN_RIGHT] = end.x - p_anchors[MARGIN_RIGHT] * parent_rect_size.x;
	r_margins[MARGIN_BOTTOM] = end.y - p_anchors[MARGIN_BOTTOM] * parent_rect_size.y;
}

void Control::_compute_anchors(const Rect2 &p_rect, const float p_margins[4], float r_anchors[4]) const {
	const Size2 parent_rect_size = get_parent_area_size();
	// A parent without width or height gives nothing to divide by, so the anchors stay as they
	// were. Outside the tree that is so for every control.
	FAIL_IF(parent_rect_size.x == 0.0);
	FAIL_IF(parent_rect_size.y == 0.0);
	const Point2 end = p_rect.get_end();
	r_anchors[MARGIN_LEFT] = (p_rect.position.x - p_margins[MARGIN_LEFT]) / parent_rect_size.x;
	r_anchors[MARGIN_TOP] = (p_rect.position.y - p_margins[MARGIN_TOP]) / parent_rect_size.y;
	r_anchors[MARGIN_RIGHT] = (end.x - p_margins[MARGIN_RIGHT]) / parent_rect_size.x;
	r_anchors[MARGIN_BOTTOM] = (end.y - p_margins[MARGIN_BOTTOM]) / parent_rect_size.y;
}

void Control::_set_rect(const Rect2 &p_rect, bool p_keep_margins) {
	if (p_keep_margins) {
		_compute_anchors(p_rect, data.margins, data.anchors);
	} else {
		_compute_margins(p_rect, data.anchors, data.margins);
	}
	_size_changed();
}

void Control::set_position(const Point2 &p_position, bool p_keep_margins) {
	_set_rect(Rect2(p_position, data.cached_size), p_keep_margins);
}

void Control::set_global_position(const Point2 &p_position, bool p_keep_margins) {
	const Point2 position =
			data.parent_canvas_item ? data.parent_canvas_item->get_global_transform().affine_inverse().xform(p_position) : p_position;
	set_position(position, p_keep_margins);
}

void Control::set_size(const Size2 &p_size, bool p_keep_margins) {
	const ObjectGuard guard(this);
	const Size2 minimum = get_combined_minimum_size();
	if (guard) {
		// Raised to the minimum before the margins are derived. With a minimum of 50, margins for
		// a width of 30 would make _size_changed grow the control, and growing towards the
		// beginning would move it by 20.
		_set_rect(Rect2(data.cached_position, Size2(MAX(p_size.x, minimum.x), MAX(p_size.y, minimum.y))), p_keep_margins);
	}
}

void Control::fit_in_container(const Rect2 &p_rect) {
	const ObjectGuard guard(this);
	const Size2 minimum = get_combined_minimum_size();
	if (!guard) {
		return;
	}
	const Point2 end = p_rect.position + Size2(MAX(p_rect.size.x, minimum.x), MAX(p_rect.size.y, minimum.y));
	const float margins[4] = { p_rect.position.x, p_rect.position.y, end.x, end.y };
	const bool is_upright = data.rotation == 0 && data.scale == Vector2(1, 1);
	data.rotation = 0;
	data.scale = Vector2(1, 1);
	for (int i = 0; i < 4; ++i) {
		// With anchors at 0 the margins are the edges themselves, so a resized container doesn't
		// move the child until it places it again.
		data.anchors[i] = 0;
		data.margins[i] = margins[i];
	}
	_size_changed();
	// If the rectangle came out the same, _size_changed told nobody, yet the dropped rotation or
	// scale still has to be drawn and announced.
	if (guard && !is_upright) {
		update();
		announce_transform_change();
	}
}

void Control::set_rotation(float p_radians) {
	data.rotation = p_radians;
	update();
	announce_transform_change();
}

void Control::set_rotation_degrees(float p_degrees) { set_rotation(p_degrees * Math_PI / 180.0); }
float Control::get_rotation_degrees() const { return data.rotation * 180.0 / Math_PI; }

void Control::set_scale(const Vector2 &p_scale) {
	// A scale of 0 would leave the transform without an inverse, which set_global_position needs
	// of a parent.
	data.scale = Vector2(p_scale.x == 0 ? 0.00001f : p_scale.x, p_scale.y == 0 ? 0.00001f : p_scale.y);
	update();
	announce_transform_change();
}

void Control::set_pivot_offset(const Vector2 &p_pivot_offset) {
	data.pivot_offset = p_pivot_offset;
	update();
	announce_transform_change();
}

void Control::set_h_grow_direction(GrowDirection p_direction) {
	FAIL_INDEX((int)p_direction, 3);
	data.h_grow_direction = p_direction;
	_size_changed();
}

void Control::set_v_grow_direction(GrowDirection p_direction) {
	FAIL_INDEX((int)p_direction, 3);
	data.v_grow_direction = p_direction;
	_size_changed();
}

// A container answers the signal with a new layout, so an unchanged value sends none. The stretch
// ratio shares this signal.
void Control::set_h_size_flags(int p_flags) {
	if (data.h_size_flags != p_flags) {
		data.h_size_flags = p_flags;
		emit_signal(names().size_flags_changed);
	}
}

void Control::set_v_size_flags(int p_flags) {
	if (data.v_size_flags != p_flags) {
		data.v_size_flags = p_flags;
		emit_signal(names().size_flags_changed);
	}
}

void Control::set_stretch_ratio(float p_ratio) {
	if (data.stretch_ratio != p_ratio) {
		data.stretch_ratio = p_ratio;
		emit_signal(names().size_flags_changed);
	}
}

// The flag reaches the server with the next NOTIFICATION_DRAW, hence the update.
void Control::set_clip_contents(bool p_enable) {
	data.clip_contents = p_enable;
	update();
}

void Control::set_visibility_clip_disabled(bool p_disabled) {
	data.visibility_clip_disabled = p_disabled;
	update();
}

String Control::get_configuration_warning() const {
	String warning = CanvasItem::get_configuration_warning();
	if (data.mouse_filter == MOUSE_FILTER_IGNORE && !data.tooltip.empty() && !warning.empty()) {
		warning += "\n\n";
	}
	return warning;
}

// Defined here, as the core doesn't know the class.
Variant::operator Control *() const { return Object::cast_to<Control>(operator Object *()); }
