#include "scene/gui/containers/scroll_container.h"

#include "core/engine/os.h"
#include "core/engine/project_settings.h"
#include "core/input/input_codes.h"
#include "core/input/input_event.h"
#include "core/object/class_db.h"
#include "core/object/message_queue.h"
#include "core/object/object_guard.h"
#include "scene/gui/controls/look.h"
#include "scene/gui/controls/scroll_bar.h"
#include "scene/tree/call_soon.h"
#include "scene/tree/scene_tree.h"
#include "scene/viewport/viewport.h"

// A notch of the wheel, in pages.
constexpr double WHEEL_STEP = 0.125;
// Pixels a second, each second.
constexpr float FRICTION = 1000;
// A finger that rests for longer stops the movement.
constexpr float REST_TIME = 0.1f;
// In one flush of the message queue.
constexpr int MAX_BAR_TURNS = 10;

ScrollContainer::ScrollContainer() {
	bar_ids[0] = _add_bar(memnew(HScrollBar), "_h_scroll")->get_instance_id();
	bar_ids[1] = _add_bar(memnew(VScrollBar), "_v_scroll")->get_instance_id();
	if (const ProjectSettings *settings = ProjectSettings::get_singleton()) {
		deadzone = settings->get("gui/common/default_scroll_deadzone");
	}
	set_clip_contents(true);
}

ScrollBar *ScrollContainer::_add_bar(ScrollBar *p_bar, const char *p_name) {
	p_bar->set_name(p_name);
	add_child(p_bar);
	p_bar->connect("value_changed"_name, this, "_scroll_moved"_name);
	return p_bar;
}

ScrollBar *ScrollContainer::_get_bar(int p_axis) const { return cast_to<ScrollBar>(ObjectDB::get_instance(bar_ids[p_axis])); }

ScrollBar *ScrollContainer::_get_shown_bar(int p_axis) const {
	ScrollBar *bar = _get_bar(p_axis);
	return bar && bar->is_visible_in_tree() ? bar : nullptr;
}

HScrollBar *ScrollContainer::get_h_scrollbar() const { return cast_to<HScrollBar>(_get_bar(0)); }
VScrollBar *ScrollContainer::get_v_scrollbar() const { return cast_to<VScrollBar>(_get_bar(1)); }

Control *ScrollContainer::_as_content(Node *p_node) const {
	Control *control = cast_to<Control>(p_node);
	if (!control || control->is_set_as_toplevel()) {
		return nullptr;
	}
	const ObjectID id = control->get_instance_id();
	return id != bar_ids[0] && id != bar_ids[1] ? control : nullptr;
}

void ScrollContainer::_layout() {
	const Ref<StyleBox> frame = get_stylebox("bg"_name);
	const Point2 origin = frame.is_valid() ? frame->get_offset() : Point2();
	Size2 room = get_size() - get_box_size(frame);
	for (int axis = 0; axis < 2; ++axis) {
		if (!_get_bar(axis)) {
			scroll_offset[axis] = 0;
		}
		const ScrollBar *bar = _get_shown_bar(axis);
		if (bar && bar->get_parent() == this) {
			room[1 - axis] -= bar->get_minimum_size()[1 - axis];
		}
	}

	content_min_size = Size2();
	const ObjectGuard guard(this);
	for (int i = 0; guard && i < get_child_count(); ++i) {
		Control *child = _as_content(get_child(i));
		if (!child) {
			continue;
		}
		const ObjectGuard child_guard(child);
		const Size2 minimum = child->get_combined_minimum_size();
		if (!guard || !child_guard || child->get_parent() != this) {
			continue;
		}
		content_min_size = Size2(MAX(content_min_size.x, minimum.x), MAX(content_min_size.y, minimum.y));
		Rect2 rect(-scroll_offset, minimum);
		for (int axis = 0; axis < 2; ++axis) {
			const bool expands = (axis == 0 ? child->get_h_size_flags() : child->get_v_size_flags()) & SIZE_EXPAND;
			if (!scroll_enabled[axis] || (!_get_shown_bar(axis) && expands)) {
				rect.position[axis] = 0;
				rect.size[axis] = expands ? MAX(room[axis], minimum[axis]) : minimum[axis];
			}
		}
		rect.position += origin;
		fit_child_in_rect(child, rect);
	}
	if (guard) {
		update();
	}
}

// Text may fit without a bar and yet need one until it is laid out there, so that bars would come and go for ever. After some turns it gets
// the time for that, and keeps the bar if it still needs one.
bool ScrollContainer::_hides_bar(bool p_is_shown, bool p_content_fits) {
	if (p_is_shown != p_content_fits) {
		return p_content_fits;
	}
	const uint32_t flush = MessageQueue::get_singleton()->get_flush_count();
	bar_turns = std::exchange(turning_flush, flush) == flush ? bar_turns + 1 : 1;
	if (bar_turns <= MAX_BAR_TURNS) {
		return p_content_fits;
	}
	queue_sort();
	return bar_turns < MAX_BAR_TURNS + 5;
}

void ScrollContainer::_refresh_scrollbars() {
	const Size2 room = get_size() - get_box_size(get_stylebox("bg"_name));
	bool is_hidden[2];
	// Of the bars that show.
	float thickness[2];
	const Size2 minimum = get_minimum_size();
	const ScrollBar *const shown_bars[] = { _get_shown_bar(0), _get_shown_bar(1) };
	for (int axis = 0; axis < 2; ++axis) {
		const ScrollBar *bar = _get_bar(axis);
		float own_room = room[axis];
		if (shown_bars[0] && shown_bars[1] && get_size()[axis] <= minimum[axis]) {
			// All there is was made for the other bar, and would go with it: bars would come and go for ever.
			own_room -= shown_bars[1 - axis]->get_minimum_size()[axis];
		}
		is_hidden[axis] = !bar || !scroll_enabled[axis] || _hides_bar(shown_bars[axis] != nullptr, content_min_size[axis] <= own_room);
		thickness[axis] = is_hidden[axis] ? 0 : bar->get_combined_minimum_size()[1 - axis];
	}
	const ObjectGuard guard(this);
	for (const int axis : { 1, 0 }) {
		if (!guard) {
			return;
		}
		scroll_offset[axis] = 0;
		ScrollBar *bar = _get_bar(axis);
		if (!bar) {
			continue;
		}
		// Whoever listens to the bar may free it.
		const ObjectGuard bar_guard(bar);
		bar->set_max(content_min_size[axis]);
		if (bar_guard) {
			is_hidden[axis] ? bar->hide() : bar->show();
		}
		if (bar_guard) {
			bar->set_page(room[axis] - (is_hidden[axis] ? 0 : thickness[1 - axis]));
		}
		if (guard && bar_guard) {
			scroll_offset[axis] = is_hidden[axis] ? 0 : bar->get_value();
			// The corner stays free.
			bar->set_anchor_and_margin(axis == 0 ? MARGIN_RIGHT : MARGIN_BOTTOM, ANCHOR_END, -thickness[1 - axis], true);
		}
	}
}

void ScrollContainer::_update_scrollbar_position() {
	const ObjectGuard guard(this);
	for (int axis = 0; axis < 2; ++axis) {
		ScrollBar *bar = guard ? _get_bar(axis) : nullptr;
		if (!bar) {
			continue;
		}
		const float thickness = bar->get_combined_minimum_size()[1 - axis];
		const ObjectGuard bar_guard(bar);
		bar->set_anchor_and_margin(MARGIN_LEFT, axis == 0 ? ANCHOR_BEGIN : ANCHOR_END, axis == 0 ? 0 : -thickness, true);
		if (bar_guard) {
			bar->set_anchor_and_margin(MARGIN_RIGHT, ANCHOR_END, 0, true);
		}
		if (bar_guard) {
			bar->set_anchor_and_margin(MARGIN_TOP, axis == 0 ? ANCHOR_END : ANCHOR_BEGIN, axis == 0 ? -thickness : 0, true);
		}
		if (bar_guard) {
			bar->set_anchor_and_margin(MARGIN_BOTTOM, ANCHOR_END, 0, true);
		}
		// Over the content.
		if (bar_guard && bar->get_parent()) {
			bar->raise();
		}
	}
}

Size2 ScrollContainer::get_minimum_size() const {
	Size2 size;
	for (int i = 0; i < get_child_count(); ++i) {
		if (const Control *child = _as_content(get_child(i))) {
			const Size2 minimum = child->get_combined_minimum_size();
			for (int axis = 0; axis < 2; ++axis) {
				if (!scroll_enabled[axis]) {
					size[axis] = MAX(size[axis], minimum[axis]);
				}
			}
		}
	}
	for (int axis = 0; axis < 2; ++axis) {
		if (const ScrollBar *bar = _get_shown_bar(axis)) {
			size[1 - axis] += bar->get_minimum_size()[1 - axis];
		}
	}
	return size + get_box_size(get_stylebox("bg"_name));
}

void ScrollContainer::_scroll_moved(float p_value) {
	for (int axis = 0; axis < 2; ++axis) {
		const ScrollBar *bar = _get_bar(axis);
		scroll_offset[axis] = bar ? bar->get_value() : 0;
	}
	queue_sort();
	update();
}

void ScrollContainer::_scroll_pages(int p_axis, double p_pages) {
	if (ScrollBar *bar = _get_shown_bar(p_axis)) {
		bar->set_value(bar->get_value() + bar->get_page() * p_pages);
	}
}

void ScrollContainer::_scroll_by_button(const InputEventMouseButton &p_event) {
	const double pages = p_event.get_factor() * WHEEL_STEP;
	// Sideways with Shift, or when there is no other way.
	const int wheel_axis = _get_shown_bar(0) && (!_get_shown_bar(1) || p_event.get_shift()) ? 0 : 1;
	switch (p_event.get_button_index()) {
		case BUTTON_WHEEL_UP: _scroll_pages(wheel_axis, -pages); break;
		case BUTTON_WHEEL_DOWN: _scroll_pages(wheel_axis, pages); break;
		case BUTTON_WHEEL_LEFT: _scroll_pages(0, -pages); break;
		case BUTTON_WHEEL_RIGHT: _scroll_pages(0, pages); break;
	}
}

void ScrollContainer::_press_content() {
	const ObjectGuard guard(this);
	if (touch_dragging) {
		_end_drag();
	}
	if (!guard) {
		return;
	}
	drag_velocity = drag_travel = sampled_travel = Vector2();
	for (int axis = 0; axis < 2; ++axis) {
		const ScrollBar *bar = _get_bar(axis);
		drag_origin[axis] = bar ? bar->get_value() : 0;
	}
	touch_dragging = true;
	coasting = past_deadzone = false;
	idle_time = 0;
	set_physics_process_internal(true);
}

void ScrollContainer::_drag_content(const Vector2 &p_relative) {
	const ObjectGuard guard(this);
	drag_travel -= p_relative;
	if (!past_deadzone) {
		if (!(scroll_enabled[0] && ABS(drag_travel.x) > deadzone) && !(scroll_enabled[1] && ABS(drag_travel.y) > deadzone)) {
			return;
		}
		propagate_notification(NOTIFICATION_SCROLL_BEGIN);
		if (guard) {
			emit_signal("scroll_started"_name);
		}
		if (!guard) {
			return;
		}
		past_deadzone = true;
		// The content doesn't jump.
		drag_travel = -p_relative;
	}
	idle_time = 0;
	for (int axis = 0; guard && axis < 2; ++axis) {
		if (!scroll_enabled[axis]) {
			drag_travel[axis] = 0;
		} else if (ScrollBar *bar = _get_bar(axis)) {
			bar->set_value(drag_origin[axis] + drag_travel[axis]);
		}
	}
}

void ScrollContainer::_coast(float p_delta) {
	if (!coasting) {
		// A step of no time measures nothing.
		if ((idle_time == 0 || idle_time > REST_TIME) && p_delta > 0) {
			drag_velocity = (drag_travel - sampled_travel) / p_delta;
			sampled_travel = drag_travel;
		}
		idle_time += p_delta;
		return;
	}
	const ObjectGuard guard(this);
	int stopped_axes = 0;
	for (int axis = 0; guard && axis < 2; ++axis) {
		ScrollBar *bar = _get_bar(axis);
		const double end = bar ? bar->get_max() - bar->get_page() : 0;
		const float place = (bar ? bar->get_value() : 0) + drag_velocity[axis] * p_delta;
		const float speed = ABS(drag_velocity[axis]) - FRICTION * p_delta;
		drag_velocity[axis] = drag_velocity[axis] < 0 ? -speed : speed;
		stopped_axes += place < 0 || place > end || speed < 0;
		if (bar && scroll_enabled[axis]) {
			bar->set_value(place < 0 ? 0 : MIN(double(place), end));
		}
	}
	if (guard && stopped_axes == 2) {
		_end_drag();
	}
}

void ScrollContainer::_end_drag() {
	set_physics_process_internal(false);
	touch_dragging = coasting = false;
	drag_velocity = drag_travel = sampled_travel = drag_origin = Vector2();
	if (std::exchange(past_deadzone, false)) {
		const ObjectGuard guard(this);
		emit_signal("scroll_ended"_name);
		if (guard) {
			propagate_notification(NOTIFICATION_SCROLL_END);
		}
	}
}

void ScrollContainer::_gui_input(const Ref<InputEvent> &p_event) {
	FAIL_IF(p_event.is_null());
	const ObjectGuard guard(this);
	const auto get_values = [this] {
		const ScrollBar *bars[] = { _get_bar(0), _get_bar(1) };
		return std::make_pair(bars[0] ? bars[0]->get_value() : 0, bars[1] ? bars[1]->get_value() : 0);
	};
	const auto values = get_values();

	if (const InputEventMouseButton *button = cast_to<InputEventMouseButton>(p_event.ptr())) {
		if (button->is_pressed()) {
			_scroll_by_button(*button);
		}
		if (guard && button->get_button_index() == BUTTON_LEFT && OS::get_singleton()->has_touchscreen_ui_hint()) {
			if (button->is_pressed()) {
				_press_content();
			} else if (touch_dragging) {
				coasting = drag_velocity != Vector2();
				if (!coasting) {
					_end_drag();
				}
			}
		}
	} else if (const InputEventMouseMotion *motion = cast_to<InputEventMouseMotion>(p_event.ptr())) {
		if (touch_dragging && !coasting) {
			_drag_content(motion->get_relative());
		}
	} else if (const InputEventPanGesture *pan = cast_to<InputEventPanGesture>(p_event.ptr())) {
		for (int axis = 0; guard && axis < 2; ++axis) {
			_scroll_pages(axis, pan->get_delta()[axis] * WHEEL_STEP);
		}
	}
	// What moves nothing is for those around.
	if (guard && values != get_values()) {
		accept_event();
	}
}

// Returns false when the control doesn't move with the content, or somebody has freed the container.
bool ScrollContainer::_scroll_to(const Control *p_control) {
	// From parent to parent: while a page opens, the container itself may be scaled down to nothing.
	Transform2D place;
	const CanvasItem *item = p_control;
	for (; item && item != this; item = item->get_parent_item()) {
		place = item->get_transform() * place;
	}
	if (!item) {
		return false;
	}
	const Rect2 focused = place.xform(Rect2(Point2(), p_control->get_size()));
	const ObjectGuard guard(this);
	for (const int axis : { 1, 0 }) {
		if (!guard) {
			return false;
		}
		const ScrollBar *other_bar = _get_bar(1 - axis);
		const float covered = other_bar && other_bar->is_visible() ? other_bar->get_size()[axis] : 0;
		const float beyond = focused.position[axis] + focused.size[axis] - get_size()[axis] + covered;
		_set_scroll(axis, to_pixels(MAX(MIN(focused.position[axis], 0.0f), beyond) + _get_scroll(axis)));
	}
	return bool(guard);
}

void ScrollContainer::_ensure_focused_visible(Control *p_control) {
	if (!follow_focus || !p_control || !is_a_parent_of(p_control)) {
		return;
	}
	const ObjectID id = p_control->get_instance_id();
	if (_scroll_to(p_control) && is_inside_tree()) {
		// Layouts that are still due may move it. This timer is over when they are through, before the frame is drawn.
		followed_id = id;
		get_tree()->create_timer(-1)->connect("timeout"_name, this, "_ensure_still_visible"_name);
	}
}

void ScrollContainer::_ensure_still_visible() {
	const Control *control = cast_to<Control>(ObjectDB::get_instance(std::exchange(followed_id, 0)));
	if (control && !touch_dragging && is_inside_tree() && is_a_parent_of(control) && control->has_focus()) {
		_scroll_to(control);
	}
}

void ScrollContainer::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_ENTER_TREE:
			if (!is_inside_tree()) {
				break;
			}
			get_viewport()->connect("gui_focus_changed"_name, this, "_ensure_focused_visible"_name);
			[[fallthrough]];
		case NOTIFICATION_THEME_CHANGED: call_soon(this, "_update_scrollbar_position"_name); break;
		case NOTIFICATION_EXIT_TREE:
			if (is_inside_tree()) {
				get_viewport()->disconnect("gui_focus_changed"_name, this, "_ensure_focused_visible"_name);
			}
			break;
		case NOTIFICATION_SORT_CHILDREN: _layout(); break;
		case NOTIFICATION_DRAW:
			draw_box(get_stylebox("bg"_name), this, Rect2(Point2(), get_size()));
			_refresh_scrollbars();
			break;
		case NOTIFICATION_INTERNAL_PHYSICS_PROCESS:
			if (touch_dragging) {
				_coast(get_physics_process_delta_time());
			}
			break;
	}
}

void ScrollContainer::_set_scroll(int p_axis, int p_value) {
	const ObjectGuard guard(this);
	followed_id = 0;
	if (ScrollBar *bar = _get_bar(p_axis)) {
		bar->set_value(p_value);
	}
	if (guard) {
		_end_drag();
	}
}

int ScrollContainer::_get_scroll(int p_axis) const {
	const ScrollBar *bar = _get_bar(p_axis);
	return bar ? to_pixels(bar->get_value()) : 0;
}

void ScrollContainer::_set_scroll_enabled(int p_axis, bool p_enable) {
	if (scroll_enabled[p_axis] != p_enable) {
		scroll_enabled[p_axis] = p_enable;
		minimum_size_changed();
		queue_sort();
	}
}

String ScrollContainer::get_configuration_warning() const {
	int content_count = 0;
	for (int i = 0; i < get_child_count(); ++i) {
		content_count += _as_content(get_child(i)) != nullptr;
	}
	const String warning = Control::get_configuration_warning();
	return content_count == 1 || warning.empty() ? warning : warning + "\n\n";
}

void ScrollContainer::_bind_methods() {
	ClassDB::bind_method({ "_scroll_moved" }, &ScrollContainer::_scroll_moved);
	ClassDB::bind_method({ "_gui_input" }, &ScrollContainer::_gui_input);
	ClassDB::bind_method({ "set_enable_h_scroll", "enable" }, &ScrollContainer::set_enable_h_scroll);
	ClassDB::bind_method({ "is_h_scroll_enabled" }, &ScrollContainer::is_h_scroll_enabled);
	ClassDB::bind_method({ "set_enable_v_scroll", "enable" }, &ScrollContainer::set_enable_v_scroll);
	ClassDB::bind_method({ "is_v_scroll_enabled" }, &ScrollContainer::is_v_scroll_enabled);
	ClassDB::bind_method({ "_update_scrollbar_position" }, &ScrollContainer::_update_scrollbar_position);
	ClassDB::bind_method({ "_ensure_focused_visible" }, &ScrollContainer::_ensure_focused_visible);
	ClassDB::bind_method({ "_ensure_still_visible" }, &ScrollContainer::_ensure_still_visible);
	ClassDB::bind_method({ "set_h_scroll", "value" }, &ScrollContainer::set_h_scroll);
	ClassDB::bind_method({ "get_h_scroll" }, &ScrollContainer::get_h_scroll);
	ClassDB::bind_method({ "set_v_scroll", "value" }, &ScrollContainer::set_v_scroll);
	ClassDB::bind_method({ "get_v_scroll" }, &ScrollContainer::get_v_scroll);
	ClassDB::bind_method({ "set_deadzone", "deadzone" }, &ScrollContainer::set_deadzone);
	ClassDB::bind_method({ "get_deadzone" }, &ScrollContainer::get_deadzone);
	ClassDB::bind_method({ "set_follow_focus", "enabled" }, &ScrollContainer::set_follow_focus);
	ClassDB::bind_method({ "is_following_focus" }, &ScrollContainer::is_following_focus);
	ClassDB::bind_method({ "get_h_scrollbar" }, &ScrollContainer::get_h_scrollbar);
	ClassDB::bind_method({ "get_v_scrollbar" }, &ScrollContainer::get_v_scrollbar);

	BIND_SIGNAL(MethodInfo("scroll_started"));
	BIND_SIGNAL(MethodInfo("scroll_ended"));

	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "follow_focus"), "set_follow_focus", "is_following_focus");
	BIND_GROUP("Scroll", "scroll_");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "scroll_horizontal_enabled"), "set_enable_h_scroll", "is_h_scroll_enabled");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "scroll_horizontal"), "set_h_scroll", "get_h_scroll");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "scroll_vertical_enabled"), "set_enable_v_scroll", "is_v_scroll_enabled");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "scroll_vertical"), "set_v_scroll", "get_v_scroll");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "scroll_deadzone"), "set_deadzone", "get_deadzone");

	global_def_hidden("gui/common/default_scroll_deadzone", 2, 0);
}
