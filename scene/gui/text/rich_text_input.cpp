/*
 * Lets the user scroll marked-up text, select in it, copy from it and follow its links.
 * `_locate_point` turns a mouse position into a place in the items: a left press stores it as the
 * anchor, motion selects from there to the pointer, and the release drops the anchor and decides
 * whether the click was meant for a link. Motion also keeps track of the hovered link and tells of
 * its start and end.
 */
#include "core/engine/os.h"
#include "core/input/input_codes.h"
#include "core/input/input_event.h"
#include "core/input/keyboard.h"
#include "core/object/object_guard.h"
#include "scene/gui/controls/look.h"
#include "scene/gui/text/rich_text_items.h"

// Of a page, for one notch of the wheel: its press and its release count.
static constexpr double WHEEL_SHARE = 0.5 / 8;

// The link there.
RichTextLabel::ItemMeta *RichTextLabel::_find_meta(const Point2 &p_point) {
	const Place place = _locate_point(p_point);
	return place.item && !place.outside ? place.item->look.meta : nullptr;
}

void RichTextLabel::_gui_input(const Ref<InputEvent> &p_event) {
	FAIL_IF(p_event.is_null());
	const ObjectGuard guard(this);
	if (const InputEventMouseButton *button = cast_to<InputEventMouseButton>(p_event.ptr())) {
		// Buttons, the wheel among them, and motion are dropped while the label is stale. Pan
		// gestures and keys still work, as they don't look up points.
		if (!_is_stale()) {
			_button(*button);
		}
	} else if (const InputEventPanGesture *pan = cast_to<InputEventPanGesture>(p_event.ptr())) {
		if (VScrollBar *bar = scroll_bar.get(); bar && scroll_active) {
			bar->set_value(bar->get_value() + bar->get_page() * pan->get_delta().y * WHEEL_SHARE);
		}
	} else if (const InputEventKey *key = cast_to<InputEventKey>(p_event.ptr())) {
		if (key->is_pressed() && !key->get_alt() && !key->get_shift() && _key(*key) && guard) {
			accept_event();
		}
	} else if (const InputEventMouseMotion *motion = cast_to<InputEventMouseMotion>(p_event.ptr())) {
		if (!_is_stale()) {
			_move(motion->get_position());
		}
	}
}

void RichTextLabel::_button(const InputEventMouseButton &p_event) {
	const int index = p_event.get_button_index();
	if (index == BUTTON_WHEEL_UP || index == BUTTON_WHEEL_DOWN) {
		if (VScrollBar *bar = scroll_bar.get(); bar && scroll_active) {
			// Whether the wheel event is a press isn't asked, so both halves of a notch scroll:
			// with a page of 320 and a factor of 1 each moves 20, together 40.
			const double way = p_event.get_factor() * bar->get_page() * WHEEL_SHARE;
			bar->set_value(bar->get_value() + (index == BUTTON_WHEEL_UP ? -way : way));
		}
		return;
	}
	if (index != BUTTON_LEFT) {
		return;
	}
	if (!p_event.is_pressed()) {
		const Place anchor = std::exchange(selection.anchor, Place());
		if (!p_event.is_doubleclick() && !scrolled_since_press) {
			const ItemMeta *meta = _find_meta(p_event.get_position());
			// Whoever marks text up to a link doesn't mean to open it.
			const bool has_marked = selection.active && anchor.item && (anchor.outside || anchor.item->look.meta != meta);
			if (meta && !has_marked) {
				// Whoever is told may clear the text.
				const Variant value = meta->meta;
				emit_signal("meta_clicked"_name, value);
			}
		}
		return;
	}
	if (!p_event.is_doubleclick()) {
		scrolled_since_press = false;
		const Place place = _locate_point(p_event.get_position());
		if (place.item && selection.enabled) {
			if (selection.active) {
				_forget_places();
				update();
			}
			// Only notes where a selection may begin. Nothing is selected until `_move` finds the
			// pointer on another character.
			selection.anchor = place;
		}
	} else if (selection.enabled) {
		const Place place = _locate_point(p_event.get_position());
		Item *item = place.item;
		while (item && item->type != ITEM_TEXT) {
			item = _get_next(item, true);
		}
		int begin = 0;
		int end = 0;
		if (item && static_cast<ItemText *>(item)->text.select_word(place.character, &begin, &end)) {
			selection.from = { item, begin };
			// `end` is one past the word, while `to` names the last selected character: a word
			// from 4 up to 7 is stored as 4 and 6.
			selection.to = { item, end - 1 };
			selection.active = true;
			update();
		}
	}
}

bool RichTextLabel::_key(const InputEventKey &p_event) {
	const uint32_t code = p_event.get_scancode();
	if (code == KEY_C || code == KEY_INSERT) {
		if (!p_event.get_command()) {
			return false;
		}
		const String text = get_selection_text();
		// Without a selection the clipboard keeps what it has, but the key still counts as taken.
		if (!text.empty()) {
			OS::get_singleton()->set_clipboard(text);
		}
		return true;
	}
	VScrollBar *bar = scroll_bar.get();
	if (!bar || !bar->is_visible_in_tree()) {
		return false;
	}
	const Ref<Font> font = get_font("normal_font"_name);
	const double row = font.is_valid() ? font->get_height() : 0;
	double value = bar->get_value();
	switch (code) {
		case KEY_PAGEUP: value -= bar->get_page(); break;
		case KEY_PAGEDOWN: value += bar->get_page(); break;
		case KEY_UP: value -= row; break;
		case KEY_DOWN: value += row; break;
		case KEY_HOME: value = 0; break;
		case KEY_END: value = bar->get_max(); break;
		default: return false;
	}
	// The value may lie below 0 or beyond the last page here; keeping it in range is left to the
	// bar.
	bar->set_value(value);
	return true;
}

void RichTextLabel::_end_hover() {
	hovering = false;
	hovered_meta_item = nullptr;
	const Variant value = std::exchange(hovered_meta, Variant(false));
	emit_signal("meta_hover_ended"_name, value);
}

void RichTextLabel::_move(const Point2 &p_position) {
	const Place place = _locate_point(p_position);
	if (selection.anchor.item) {
		if (!place.item) {
			return;
		}
		Place from = selection.anchor;
		Place to = place;
		if (from.item == to.item && from.character == to.character) {
			selection.active = false;
			return;
		}
		// `from` must not come after `to`, since `get_selection_text` walks forward only. Dragging
		// back from character 9 to 4 therefore stores 4 and 9. Only the copies are swapped, so the
		// anchor stays put when the pointer crosses it again.
		if (to.item->index < from.item->index || (to.item == from.item && to.character < from.character)) {
			std::swap(from, to);
		}
		selection.from = from;
		selection.to = to;
		selection.active = true;
		update();
	}

	const ItemMeta *meta = place.item && !place.outside ? place.item->look.meta : nullptr;
	// Nothing to tell while the pointer stays on the same link, or stays off links. Going straight
	// from one link to another ends the first hover and then starts the second.
	if (hovering ? meta && meta == hovered_meta_item : !meta) {
		return;
	}
	const ObjectGuard guard(this);
	const uint32_t version = content_version;
	const Variant value = meta ? meta->meta : Variant();
	if (hovering) {
		_end_hover();
	}
	// Whoever was told may have changed the text.
	if (guard && meta && version == content_version) {
		hovering = true;
		hovered_meta_item = meta;
		hovered_meta = value;
		emit_signal("meta_hover_started"_name, value);
	}
}

Control::CursorShape RichTextLabel::get_cursor_shape(const Point2 &p_position) const {
	if (!meta_underlined) {
		return CURSOR_ARROW;
	}
	if (selection.anchor.item) {
		return CURSOR_IBEAM;
	}
	return !_is_stale() && const_cast<RichTextLabel *>(this)->_find_meta(p_position) ? CURSOR_POINTING_HAND : CURSOR_ARROW;
}

String RichTextLabel::get_selection_text() const {
	String text;
	if (!selection.active || !selection.enabled) {
		return text;
	}
	for (const Item *item = selection.from.item; item; item = _get_next(item, true)) {
		if (item->type == ITEM_TEXT) {
			const String &run = static_cast<const ItemText *>(item)->text;
			const int begin = item == selection.from.item ? selection.from.character : 0;
			// `to` is included, hence the 1. From character 3 of "Hello", over a line break, to
			// character 1 of "World" gives "lo", the break and "Wo".
			const int end = item == selection.to.item ? MIN(selection.to.character + 1, run.length()) : run.length();
			text += run.substr(begin, end - begin);
		} else if (item->type == ITEM_NEWLINE) {
			text += "\n";
		}
		if (item == selection.to.item) {
			break;
		}
	}
	return text;
}

void RichTextLabel::_scroll_changed(double p_value) {
	const VScrollBar *bar = scroll_bar.get();
	if (updating_scroll_bar || !bar) {
		return;
	}
	// With a maximum of 1000 and a page of 300 the end is followed from 700 on; scrolling back
	// above that stops it.
	following_end = follow_end && bar->get_value() >= bar->get_max() - bar->get_page();
	scrolled_since_press = true;
	update();
}

void RichTextLabel::scroll_to_line(int p_line) {
	FAIL_INDEX(p_line, int(main->lines.size()));
	const ObjectGuard guard(this);
	_update_line_caches();
	// Updating the lines may have changed them or freed the label, so the guard and the index are
	// checked again.
	if (VScrollBar *bar = guard ? scroll_bar.get() : nullptr; bar && p_line < int(main->lines.size())) {
		bar->set_value(main->lines[p_line].height_sum - main->lines[p_line].line_height);
	}
}
