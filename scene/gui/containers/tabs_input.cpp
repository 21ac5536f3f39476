/*
 * Turns pointer events on a row of tabs into scrolling, selection, close requests and drags
 * between bars. Tabs before first_shown_tab are scrolled out on the left, so hit tests begin at
 * that index. Motion refreshes the hover state, a left press arms close_pressing or selects a tab,
 * and the release emits "tab_close" for the tab that hovered_close holds by then. A drag carries
 * the index of the tab and the path of its bar, which the receiving bar looks up anew when it
 * checks and when it takes the drop.
 */
#include "core/input/input_codes.h"
#include "core/input/input_event.h"
#include "core/object/message_queue.h"
#include "core/object/object_guard.h"
#include "scene/gui/containers/box_container.h"
#include "scene/gui/containers/tabs.h"
#include "scene/gui/controls/label.h"
#include "scene/gui/controls/look.h"
#include "scene/gui/controls/texture_rect.h"
#include "scene/gui/viewport_gui.h"

// The last one wins.
int Tabs::find_tab_at_point(const Point2 &p_point) const {
	for (int i = tabs.size() - 1; i >= first_shown_tab; --i) {
		if (get_tab_rect(i).has_point(p_point)) {
			return i;
		}
	}
	return -1;
}

// Only x counts. With a limit of 200 and a "decrement" icon 16 wide, x = 200 gives -1, 210 gives 0
// for left and 217 gives 1 for right.
int Tabs::_get_arrow_at(float p_x) const {
	const int limit = _get_arrow_limit();
	if (!arrows_shown || p_x <= limit) {
		return -1;
	}
	return p_x > limit + get_picture_size(get_icon("decrement"_name)).x ? 1 : 0;
}

// The checks are made for a single step, so callers pass -1 or 1. Of three tabs first_shown_tab
// gets no further than 2, which keeps the last one in the row.
void Tabs::_scroll_tabs(int p_by) {
	if (p_by < 0 ? first_shown_tab > 0 : more_tabs_right && first_shown_tab + 1 < tabs.size()) {
		first_shown_tab += p_by;
		update();
	}
}

void Tabs::_queue_hover_update() {
	hover_update.ask([this] { return MessageQueue::get_singleton()->push_call(get_instance_id(), "_update_hover"_name, nullptr, 0); });
}

void Tabs::_update_hover() {
	// Comes before the early return, so that a request is ended even when the bar has left the
	// tree.
	hover_update.end();
	if (!is_inside_tree()) {
		return;
	}
	const Point2 pointer = get_local_mouse_position();
	int tab = -1;
	hovered_close = -1;
	// A later hit replaces an earlier one, which agrees with find_tab_at_point, but the close
	// button of an enabled tab ends the search at once.
	for (int i = first_shown_tab; i < tabs.size() && hovered_close < 0; ++i) {
		if (get_tab_rect(i).has_point(pointer)) {
			tab = i;
			if (!tabs[i].disabled && tabs[i].close_rect.has_point(pointer)) {
				hovered_close = i;
			}
		}
	}
	if (hovered_tab != tab) {
		hovered_tab = tab;
		emit_signal("tab_hover"_name, tab);
	}
}

void Tabs::_on_mouse_exited() {
	// With hovered_tab at -1, coming back to the same tab emits "tab_hover" again.
	hovered_close = hovered_tab = highlighted_arrow = -1;
	update();
}

void Tabs::_press(const Point2 &p_position) {
	if (const int arrow = _get_arrow_at(p_position.x); arrow >= 0) {
		_scroll_tabs(arrow == 0 ? -1 : 1);
		return;
	}
	for (int i = first_shown_tab; i < tabs.size(); ++i) {
		const Tab &tab = tabs[i];
		// Tested before the tab's own width, or a press on the close button would select the tab
		// as well.
		if (tab.close_rect.has_point(p_position)) {
			close_pressing = true;
			// A finger comes without a motion before.
			hovered_close = tab.disabled ? -1 : i;
			update();
			return;
		}
		if (p_position.x >= tab.x_offset && p_position.x < double(tab.x_offset) + tab.width) {
			if (!tab.disabled) {
				// The bar may be freed during set_current_tab, and emitting from it then would
				// touch a dead object.
				const ObjectGuard guard(this);
				set_current_tab(i);
				if (guard) {
					emit_signal("tab_clicked"_name, i);
				}
			}
			return;
		}
	}
}

void Tabs::_gui_input(const Ref<InputEvent> &p_event) {
	FAIL_IF(p_event.is_null());
	if (const InputEventMouseMotion *motion = cast_to<InputEventMouseMotion>(p_event.ptr())) {
		highlighted_arrow = _get_arrow_at(motion->get_position().x);
		update();
		_update_hover();
		return;
	}
	const InputEventMouseButton *button = cast_to<InputEventMouseButton>(p_event.ptr());
	if (!button) {
		return;
	}
	const int index = button->get_button_index();
	if (!button->is_pressed()) {
		if (index == BUTTON_LEFT && close_pressing) {
			close_pressing = false;
			update();
			// Motions since the press have kept hovered_close up to date, so sliding to a place
			// without a close button cancels the closing.
			if (hovered_close >= 0 && !ViewportGUI::is_taking_mouse()) {
				emit_signal("tab_close"_name, hovered_close);
			}
		}
	} else if (index == BUTTON_WHEEL_UP || index == BUTTON_WHEEL_DOWN) {
		if (!button->get_control() && scrolling_enabled && arrows_shown) {
			_scroll_tabs(index == BUTTON_WHEEL_UP ? -1 : 1);
		}
	} else if (index == BUTTON_LEFT || (index == BUTTON_RIGHT && select_with_rmb)) {
		_press(button->get_position());
	}
}

void Tabs::ensure_tab_visible(int p_idx) {
	if (!is_inside_tree() || tabs.empty()) {
		return;
	}
	FAIL_INDEX(p_idx, tabs.size());
	// A tab to the left of the shown ones becomes the first. Otherwise tabs are dropped from the
	// left until the right edge of p_idx fits: with a row from 0 to 100 and tabs 40 wide, going
	// from 0 to tab 3 takes the end from 160 to 80 and makes 2 the first.
	int first = MIN(first_shown_tab, p_idx);
	double end = _get_row_start();
	for (int i = first; i <= p_idx; ++i) {
		end += tabs[i].width;
	}
	// Stops at p_idx, so a tab wider than the row is shown from its left edge.
	while (first < p_idx && end > _get_row_end(first)) {
		end -= tabs[first++].width;
	}
	if (first_shown_tab != first) {
		first_shown_tab = first;
		update();
	}
}

// No further than it takes to fill the room.
void Tabs::_pull_back_first_shown_tab() {
	if (!is_inside_tree()) {
		return;
	}
	first_shown_tab = CLAMP(first_shown_tab, 0, MAX(tabs.size() - 1, 0));
	double width = 0;
	for (int i = first_shown_tab; i < tabs.size(); ++i) {
		width += tabs[i].width;
	}
	// With a row end of 100, widths of 30, 40, 30 and 20 and tab 3 as the first, the width grows
	// from 20 to 50 and 90, then 120 is too much and tab 1 stays the first.
	while (first_shown_tab > 0) {
		width += tabs[first_shown_tab - 1].width;
		if (width > _get_row_end(first_shown_tab - 1)) {
			break;
		}
		--first_shown_tab;
		update();
	}
}

Control *Tabs::make_drag_preview(const Ref<Texture> &p_icon, const String &p_title) {
	HBoxContainer *preview = memnew(HBoxContainer);
	if (p_icon.is_valid()) {
		TextureRect *picture = memnew(TextureRect);
		picture->set_texture(p_icon);
		preview->add_child(picture);
	}
	preview->add_child(memnew(Label(p_title)));
	return preview;
}

Variant Tabs::get_drag_data(const Point2 &p_position) {
	const int index = drag_to_rearrange_enabled ? find_tab_at_point(p_position) : -1;
	if (index < 0) {
		return Variant();
	}
	set_drag_preview(make_drag_preview(tabs[index].icon, tabs[index].translated_title));
	Dictionary data;
	data["type"] = "tab_element";
	data["tab_element"] = index;
	data["from_path"] = get_path();
	return data;
}

// The bar that the tab comes from, when it may come here.
Tabs *Tabs::_find_drag_source(const Dictionary &p_data) const {
	if (!drag_to_rearrange_enabled || String(p_data.get("type", "")) != "tab_element") {
		return nullptr;
	}
	const NodePath path = p_data.get("from_path", NodePath());
	if (path == get_path()) {
		return const_cast<Tabs *>(this);
	}
	// A group of -1 trades with no other bar. The bar's own path was let through before, so moving
	// tabs within it needs no group.
	Tabs *source = rearrange_group != -1 ? cast_to<Tabs>(get_node(path)) : nullptr;
	return source && source->rearrange_group == rearrange_group ? source : nullptr;
}

bool Tabs::can_drop_data(const Point2 &p_position, const Variant &p_data) const { return _find_drag_source(p_data) != nullptr; }

void Tabs::drop_data(const Point2 &p_position, const Variant &p_data) {
	const Dictionary data = p_data;
	Tabs *source = _find_drag_source(data);
	if (!source) {
		return;
	}
	const int from = data.get("tab_element", -1);
	int target = find_tab_at_point(p_position);
	const ObjectGuard guard(this);
	if (source == this) {
		// A move keeps the number of tabs, so the end is size - 1, while a tab from another bar
		// goes to size: with three tabs, 2 and 3.
		target = target < 0 ? tabs.size() - 1 : target;
		move_tab(from, target);
		emit_signal("reposition_active_tab_request"_name, target);
		if (guard) {
			set_current_tab(target);
		}
	} else {
		// The index dates from the start of the drag, and the other bar may have lost tabs since.
		if (from < 0 || from >= source->tabs.size()) {
			return;
		}
		target = target < 0 ? tabs.size() : target;
		Tab tab = source->tabs[from];
		// The other bar may have another font.
		tab.text_width = -1;
		tabs.insert(target, tab);
		source->remove_tab(from);
		_refresh_layout_cache();
		minimum_size_changed();
		set_current_tab(target);
		if (guard) {
			emit_signal("tab_changed"_name, target);
		}
	}
	if (guard) {
		update();
	}
}
