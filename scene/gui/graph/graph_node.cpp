/*
 * Keeps a sparse table of ports by row and derives from it what is drawn, what the port getters
 * return and the "slot/..." properties. Rows are laid out in `_sort_children`, which records their
 * centres for drawing, while the getters compute port places on their own from the rows' minimum
 * sizes and cache them. Slot changes and a finished layout both go through `_slots_changed`, which
 * drops that cache and asks for a redraw. Mouse presses are matched against the close button as
 * last drawn, then against the resize corner, and end as signals.
 */
#include "scene/gui/graph/graph_node.h"

#include "core/input/input_codes.h"
#include "core/input/input_event.h"
#include "core/object/class_db.h"
#include "core/object/object_guard.h"
#include "scene/gui/controls/look.h"

// `p_child` counts all children, while slots are numbered by rows only. With a label, a
// non-control node and a button as children, the button is child 2 but row 1, so callers that need
// the row number must count the non-null results themselves.
Control *GraphNode::_get_row(int p_child) const {
	Control *row = cast_to<Control>(get_child(p_child));
	return row && !row->is_set_as_toplevel() ? row : nullptr;
}

// The port cache is only marked here and gets rebuilt when a getter next asks, so setting many
// slots in a row costs one rebuild.
void GraphNode::_slots_changed() {
	port_cache_dirty = true;
	update();
}

void GraphNode::set_slot(int p_idx, bool p_enable_left, int p_type_left, const Color &p_color_left, bool p_enable_right, int p_type_right,
		const Color &p_color_right, const Ref<Texture> &p_custom_left, const Ref<Texture> &p_custom_right) {
	FAIL_IF(p_idx < 0);
	const Color white(1, 1, 1, 1);
	// The custom icons don't take part in this test, and this path returns without "slot_updated".
	// A side that is switched off but has another type or colour still keeps its entry, so those
	// values survive until it is switched on.
	if (!p_enable_left && !p_enable_right && p_type_left == 0 && p_type_right == 0 && p_color_left == white && p_color_right == white) {
		clear_slot(p_idx);
		return;
	}
	slot_table.insert(p_idx,
			{ p_enable_left, p_type_left, p_color_left, p_enable_right, p_type_right, p_color_right, p_custom_left, p_custom_right });
	_slots_changed();
	emit_signal("slot_updated"_name, p_idx);
}

void GraphNode::clear_slot(int p_idx) {
	slot_table.erase(p_idx);
	_slots_changed();
}

void GraphNode::clear_all_slots() {
	slot_table.clear();
	_slots_changed();
}

// Reads one field, chosen by a member pointer, for the six getters below. A row without an entry
// gives the value of a fresh `S`, so for slots that is disabled, type 0 and white, and no index is
// an error.
template <typename S, typename T>
static T get_slot_value(const Map<int, S> &p_slots, int p_idx, T S::*p_field) {
	const auto *entry = p_slots.find(p_idx);
	return entry ? entry->value().*p_field : S().*p_field;
}

bool GraphNode::is_slot_enabled_left(int p_idx) const { return get_slot_value(slot_table, p_idx, &Slot::enable_left); }
int GraphNode::get_slot_type_left(int p_idx) const { return get_slot_value(slot_table, p_idx, &Slot::type_left); }
Color GraphNode::get_slot_color_left(int p_idx) const { return get_slot_value(slot_table, p_idx, &Slot::color_left); }
bool GraphNode::is_slot_enabled_right(int p_idx) const { return get_slot_value(slot_table, p_idx, &Slot::enable_right); }
int GraphNode::get_slot_type_right(int p_idx) const { return get_slot_value(slot_table, p_idx, &Slot::type_right); }
Color GraphNode::get_slot_color_right(int p_idx) const { return get_slot_value(slot_table, p_idx, &Slot::color_right); }

// Where `_sort_children` puts the rows, which may not have happened yet.
void GraphNode::_update_port_cache() {
	if (!port_cache_dirty) {
		return;
	}
	// The cached positions leave out the node's scale, which the getters multiply in, so a change
	// of scale needs no rebuild. The right-hand ports depend on the width, which is one reason why
	// `_sort_children` marks the cache again when it is done.
	port_cache_dirty = false;
	conn_input_cache.clear();
	conn_output_cache.clear();
	const int edge = get_constant("port_offset"_name);
	const int separation = get_constant("separation"_name);
	// The box, the separation and the row heights must be the same as in `_sort_children`, or
	// connections would end beside the rows.
	const float frame_top = get_box_margin(get_stylebox("frame"_name), MARGIN_TOP);
	int y = 0;
	int row_index = 0;
	for (int i = 0; i < get_child_count(); ++i) {
		const Control *row = _get_row(i);
		if (!row) {
			continue;
		}
		const int height = to_pixels(row->get_combined_minimum_size().y);
		// With a top margin of 24 and rows 20 and 30 high at a separation of 4, the first centre
		// is 24 + 10 = 34. The second row starts at 24, so its centre is 48 + 15 = 63.
		const int center = to_pixels(frame_top + y) + height / 2;
		// The caches hold enabled ports only, so a port's index isn't its row. If row 0 has just
		// an output and row 1 just an input, that input has index 0.
		if (const auto *entry = slot_table.find(row_index)) {
			const Slot &slot = entry->value();
			if (slot.enable_left) {
				conn_input_cache.push_back({ Vector2(edge, center), slot.type_left, slot.color_left });
			}
			if (slot.enable_right) {
				conn_output_cache.push_back({ Vector2(to_pixels(get_size().x - edge), center), slot.type_right, slot.color_right });
			}
		}
		// Rows without a slot still take up space and a number. The sum is made in double so that
		// adding the ints can't overflow before `to_pixels` turns it back into one.
		y = to_pixels(double(y) + height + separation);
		++row_index;
	}
}

// This and the getters below refresh the cache first, which is why none of them is const. They can
// therefore be called right after a slot was changed, without waiting for a layout.
int GraphNode::get_connection_input_count() {
	_update_port_cache();
	return conn_input_cache.size();
}

Vector2 GraphNode::get_connection_input_position(int p_idx) {
	_update_port_cache();
	FAIL_INDEX_V(p_idx, conn_input_cache.size(), Vector2());
	// At a scale of 0.5, a port cached at (196, 34) is returned as (98, 17).
	return conn_input_cache[p_idx].pos * get_scale();
}

int GraphNode::get_connection_input_type(int p_idx) {
	_update_port_cache();
	FAIL_INDEX_V(p_idx, conn_input_cache.size(), 0);
	return conn_input_cache[p_idx].type;
}

Color GraphNode::get_connection_input_color(int p_idx) {
	_update_port_cache();
	FAIL_INDEX_V(p_idx, conn_input_cache.size(), Color());
	return conn_input_cache[p_idx].color;
}

int GraphNode::get_connection_output_count() {
	_update_port_cache();
	return conn_output_cache.size();
}

Vector2 GraphNode::get_connection_output_position(int p_idx) {
	_update_port_cache();
	FAIL_INDEX_V(p_idx, conn_output_cache.size(), Vector2());
	return conn_output_cache[p_idx].pos * get_scale();
}

int GraphNode::get_connection_output_type(int p_idx) {
	_update_port_cache();
	FAIL_INDEX_V(p_idx, conn_output_cache.size(), 0);
	return conn_output_cache[p_idx].type;
}

Color GraphNode::get_connection_output_color(int p_idx) {
	_update_port_cache();
	FAIL_INDEX_V(p_idx, conn_output_cache.size(), Color());
	return conn_output_cache[p_idx].color;
}

// Offers six properties for each row that exists now, named like "slot/1/left_enabled". Entries in
// the table beyond the last row aren't listed, though `_get` still answers for them.
void GraphNode::_get_property_list(List<PropertyInfo> *p_list) const {
	int row_index = 0;
	for (int i = 0; i < get_child_count(); ++i) {
		if (!_get_row(i)) {
			continue;
		}
		const String base = "slot/" + itos(row_index++) + "/";
		for (const char *side : { "left", "right" }) {
			p_list->push_back(PropertyInfo(Variant::BOOL, base + side + "_enabled"));
			p_list->push_back(PropertyInfo(Variant::INT, base + side + "_type"));
			p_list->push_back(PropertyInfo(Variant::COLOR, base + side + "_color"));
		}
	}
}

// Calls the function with the field that a property names.
template <typename S, typename Visit>
static bool visit_slot_field(S &p_slot, const String &p_field, Visit p_visit) {
	// `S` may be const, for reading, or not, for writing. With an unknown name the function isn't
	// called and the result is false, which `_get` and `_set` pass on to say that the property
	// isn't theirs.
	if (p_field == "left_enabled") {
		p_visit(p_slot.enable_left);
	} else if (p_field == "left_type") {
		p_visit(p_slot.type_left);
	} else if (p_field == "left_color") {
		p_visit(p_slot.color_left);
	} else if (p_field == "right_enabled") {
		p_visit(p_slot.enable_right);
	} else if (p_field == "right_type") {
		p_visit(p_slot.type_right);
	} else if (p_field == "right_color") {
		p_visit(p_slot.color_right);
	} else {
		return false;
	}
	return true;
}

bool GraphNode::_get(const StringName &p_name, Variant &r_value) const {
	const String name = p_name;
	if (!name.begins_with("slot/")) {
		return false;
	}
	// A name like "slot/2/right_type" splits into the row, 2, and the field, "right_type". Without
	// an entry the defaults are read, so each listed property has a value even when its row has no
	// ports.
	const auto *entry = slot_table.find(name.get_slicec('/', 1).to_int());
	const Slot slot = entry ? entry->value() : Slot();
	return visit_slot_field(slot, name.get_slicec('/', 2), [&](const auto &p_field) { r_value = p_field; });
}

bool GraphNode::_set(const StringName &p_name, const Variant &p_value) {
	const String name = p_name;
	if (!name.begins_with("slot/")) {
		return false;
	}
	const int index = name.get_slicec('/', 1).to_int();
	// One property carries one field, so the rest of the slot is taken from the table, or from the
	// defaults, and all of it is written back. That way the properties of a row can arrive one
	// after another in any order.
	const auto *entry = slot_table.find(index);
	Slot slot = entry ? entry->value() : Slot();
	// `T` is the type of the chosen field, and the variant is converted to it. An unknown field
	// returns before anything is stored. Setting "slot/2/left_type" to 3 on an empty row stores an
	// entry with both sides still off.
	if (!visit_slot_field(slot, name.get_slicec('/', 2), [&]<typename T>(T &r_field) { r_field = T(p_value); })) {
		return false;
	}
	set_slot(index, slot.enable_left, slot.type_left, slot.color_left, slot.enable_right, slot.type_right, slot.color_right);
	return true;
}

// The title bar lies in the frame's upper margin.
Size2 GraphNode::get_minimum_size() const {
	const int separation = get_constant("separation"_name);
	// The title sets a least width only. Its height stays 0 here because the box size added at the
	// end already includes the upper margin.
	Size2 size(get_text_size(get_font("title_font"_name), title).x, 0);
	if (show_close) {
		size.x += separation + get_picture_size(get_icon("close"_name)).x;
	}
	bool is_first = true;
	for (int i = 0; i < get_child_count(); ++i) {
		if (const Control *row = _get_row(i)) {
			const Size2 needed = row->get_combined_minimum_size();
			size.x = MAX(size.x, float(to_pixels(needed.x)));
			// The separation counts between rows, not before the first. Three rows of 20 with a
			// separation of 4 need 20 + 24 + 24 = 68, and without rows only the frame's own size
			// is left in height.
			size.y += to_pixels(needed.y) + (std::exchange(is_first, false) ? 0 : separation);
		}
	}
	return size + get_box_size(get_stylebox("frame"_name));
}

// Stacks the rows from the frame's upper left corner, each at its minimum height and the full
// inner width, and records their centres for `_draw_ports`.
void GraphNode::_sort_children() {
	const int separation = get_constant("separation"_name);
	const Ref<StyleBox> frame = get_stylebox("frame"_name);
	const Point2 corner(get_box_margin(frame, MARGIN_LEFT), get_box_margin(frame, MARGIN_TOP));
	const int width = to_pixels(get_size().x - get_box_size(frame).x);
	row_centers.clear();
	int y = 0;
	// Handlers of "resized" may free any of them.
	const ObjectGuard guard(this);
	// The guard is tested before the children are counted, and the count is read anew each time,
	// since placing a row can change the children or free this node.
	for (int i = 0; guard && i < get_child_count(); ++i) {
		Control *row = _get_row(i);
		if (!row) {
			continue;
		}
		const int height = to_pixels(row->get_combined_minimum_size().y);
		// Recorded before the row is placed, because `row` and this node may be gone afterwards.
		// The frame's margin is left out, as `_draw_ports` adds the margin of the box it really
		// draws.
		row_centers.push_back(to_pixels(y + height * 0.5));
		fit_child_in_rect(row, Rect2(corner + Point2(0, y), Size2(width, height)));
		y = to_pixels(double(y) + height + separation);
	}
	// Only now are all centres known, so the ports are redrawn and the cache is dropped here,
	// provided that the node still exists.
	if (guard) {
		_slots_changed();
	}
}

void GraphNode::_draw_ports(const Ref<StyleBox> &p_box) {
	const Ref<Texture> port = get_icon("port"_name);
	const Size2 port_size = get_picture_size(port);
	// This shift puts the middle of the port picture on the port. For a picture of 12 by 12 and a
	// top margin of 24 it is (-6, 18), so a row centre of 10 draws from y 28 to 40, around 34.
	const Point2 corner(to_pixels(port_size.x * -0.5), to_pixels(to_pixels(port_size.y * -0.5) + get_box_margin(p_box, MARGIN_TOP)));
	const int edge = get_constant("port_offset"_name);
	const auto draw_port = [&](const Ref<Texture> &p_custom, int p_x, int p_row, const Color &p_color) {
		const Ref<Texture> &icon = p_custom.is_valid() ? p_custom : port;
		if (icon.is_valid()) {
			icon->draw(get_canvas_item(), corner + Point2(p_x, row_centers[p_row]), p_color);
		}
	};
	// The map runs in ascending order of keys and `set_slot` lets no negative ones in, so the loop
	// can stop at the first slot whose row wasn't laid out. This also keeps `row_centers` from
	// being read past its end.
	for (const auto *entry = slot_table.front(); entry && entry->key() < row_centers.size(); entry = entry->next()) {
		const Slot &slot = entry->value();
		if (slot.enable_left) {
			draw_port(slot.custom_left, edge, entry->key(), slot.color_left);
		}
		if (slot.enable_right) {
			draw_port(slot.custom_right, to_pixels(get_size().x - edge), entry->key(), slot.color_right);
		}
	}
}

void GraphNode::_draw() {
	const Ref<StyleBox> box = comment ? get_stylebox(selected ? "commentfocus"_name : "comment"_name)
									  : get_stylebox(selected ? "selectedframe"_name : "frame"_name);
	const Rect2 rect(Point2(), get_size());
	draw_box(box, this, rect);
	// The overlay covers the frame but lies under the title, the button and the ports, which are
	// drawn after it.
	if (overlay != OVERLAY_DISABLED) {
		draw_box(get_stylebox(overlay == OVERLAY_BREAKPOINT ? "breakpoint"_name : "position"_name), this, rect);
	}

	const Ref<Texture> close = get_icon("close"_name);
	const Size2 close_size = get_picture_size(close);
	const float left = get_box_margin(box, MARGIN_LEFT);
	// What the box and the close button leave is the title's room. In a node 200 wide, with 20 for
	// the box and 16 for the button, the title is cut at 164.
	const int title_width = to_pixels(to_pixels(rect.size.x - get_box_size(box).x) - (show_close ? close_size.x : 0));
	if (const Ref<Font> font = get_font("title_font"_name); font.is_valid()) {
		const Point2 place(
				left + get_constant("title_h_offset"_name), font->get_ascent() - font->get_height() + get_constant("title_offset"_name));
		draw_string(font, place, title, get_color("title_color"_name), title_width);
	}
	// Emptied first, so that a button that is no longer drawn can't be hit in `_press`.
	close_button_rect = Rect2();
	if (show_close && close.is_valid()) {
		// The button follows the title's room, and its lower edge lies at "close_offset". With an
		// offset of 22 and a picture 16 high it starts at y 6.
		close_button_rect =
				Rect2(Point2(left + title_width + get_constant("close_h_offset"_name), get_constant("close_offset"_name) - close_size.y),
						close_size);
		draw_texture(close, close_button_rect.position, get_color("close_color"_name));
	}
	_draw_ports(box);
	if (const Ref<Texture> resizer = get_icon("resizer"_name); resizable && resizer.is_valid()) {
		draw_texture(resizer, rect.size - resizer->get_size(), get_color("resizer_color"_name));
	}
}

bool GraphNode::has_point(const Point2 &p_point) const {
	if (!comment) {
		return Container::has_point(p_point);
	}
	// For a comment of 300 by 200 with a top margin of 24 and a handle of 16 by 16, points count
	// above y 24 or from (284, 184) on. The corner counts even while the node isn't resizable.
	const Size2 resizer = get_picture_size(get_icon("resizer"_name));
	return Rect2(get_size() - resizer, resizer).has_point(p_point) ||
			Rect2(0, 0, get_size().x, get_box_margin(get_stylebox("comment"_name), MARGIN_TOP)).has_point(p_point);
}

// The cases are tried in order: close button, resize corner, anything else. The first two accept
// the event, so the graph editor doesn't begin a drag with it.
void GraphNode::_press(const InputEventMouseButton &p_event) {
	const Point2 position = p_event.get_position();
	if (close_button_rect.size != Size2() && close_button_rect.has_point(position)) {
		accept_event();
		// Taking the focus and changing the selection both run foreign handlers, which may free
		// this node, so the guard is asked before each further step. The node is deselected before
		// it asks to be closed.
		const ObjectGuard guard(this);
		get_parent_control()->grab_focus();
		if (guard) {
			set_selected(false);
		}
		if (guard) {
			emit_signal("close_request"_name);
		}
		return;
	}
	const Point2 handle = get_size() - get_picture_size(get_icon("resizer"_name));
	if (resizable && position.x > handle.x && position.y > handle.y) {
		resizing = true;
		// Both values are kept from the press, and `_gui_input` works out each new size from them
		// until the button is released.
		resize_press_position = position;
		resize_press_size = get_size();
		accept_event();
		return;
	}
	// The event goes on to the graph editor, which moves the node.
	emit_signal("raise_request"_name);
}

void GraphNode::_gui_input(const Ref<InputEvent> &p_event) {
	FAIL_IF(p_event.is_null());
	if (const InputEventMouseButton *button = cast_to<InputEventMouseButton>(p_event.ptr())) {
		// `_press` uses the parent without a test of its own, so this check has to come first.
		FAIL_IF(get_parent_control() == 0, "GraphNode must be the child of a GraphEdit node.");
		if (button->get_button_index() != BUTTON_LEFT) {
			return;
		}
		if (button->is_pressed()) {
			_press(*button);
		} else {
			// Releasing the left button ends a resize wherever the pointer is.
			resizing = false;
		}
	} else if (const InputEventMouseMotion *motion = cast_to<InputEventMouseMotion>(p_event.ptr()); motion && resizing) {
		// The size is reckoned from the press and not from the last motion, so errors can't add up
		// and a refused size does no harm. Pressed at (195, 95) in a node of 200 by 100, a pointer
		// at (215, 105) asks for (220, 110).
		emit_signal("resize_request"_name, resize_press_size + motion->get_position() - resize_press_position);
	}
}

void GraphNode::set_title(const String &p_title) {
	// An unchanged title causes no new layout. A new one can change the least width, so the parent
	// has to hear of it as well.
	if (title != p_title) {
		title = p_title;
		update();
		minimum_size_changed();
	}
}

void GraphNode::set_offset(const Vector2 &p_offset) {
	offset = p_offset;
	update();
	emit_signal("offset_changed"_name);
}

void GraphNode::set_selected(bool p_selected) {
	selected = p_selected;
	add_color_override("title_color"_name, p_selected ? Color(0, 0, 0, 0.85f) : Color(1, 1, 1, 0.85f));
	update();
	// The signal is known by exactly this spelling, which must match the one in `_bind_methods`
	// and in whatever connects to it.
	emit_signal("set_grapg_selected"_name, p_selected);
}

// Call it with true before the first move and with false after the last. A node dragged from (10,
// 10) to (40, 10) then emits "dragged" with these two offsets.
void GraphNode::set_drag_state(bool p_dragging) {
	if (p_dragging) {
		drag_start_offset = offset;
	} else {
		emit_signal("dragged"_name, drag_start_offset, offset);
	}
}

void GraphNode::set_show_close_button(bool p_show) {
	show_close = p_show;
	update();
}

void GraphNode::set_comment(bool p_comment) {
	comment = p_comment;
	update();
}

void GraphNode::set_resizable(bool p_resizable) {
	resizable = p_resizable;
	update();
}

void GraphNode::set_overlay(Overlay p_overlay) {
	overlay = p_overlay;
	update();
}

void GraphNode::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_DRAW: _draw(); break;
		case NOTIFICATION_SORT_CHILDREN: _sort_children(); break;
		// A node taken out of the tree during a resize may never see the button's release, so the
		// resize ends here.
		case NOTIFICATION_EXIT_TREE: resizing = false; break;
		// Fonts, icons, margins and separation all come from the theme and go into
		// `get_minimum_size`.
		case NOTIFICATION_THEME_CHANGED: minimum_size_changed(); break;
	}
}

// Scripts, properties and saved scenes reach the class by these names. The trailing values in a
// binding are defaults for the last parameters, here the two custom icons of `set_slot`.
void GraphNode::_bind_methods() {
	ClassDB::bind_method({ "set_title", "title" }, &GraphNode::set_title);
	ClassDB::bind_method({ "get_title" }, &GraphNode::get_title);
	ClassDB::bind_method({ "_gui_input" }, &GraphNode::_gui_input);
	ClassDB::bind_method({ "set_slot", "idx", "enable_left", "type_left", "color_left", "enable_right", "type_right", "color_right",
								 "custom_left", "custom_right" },
			&GraphNode::set_slot, Ref<Texture>(), Ref<Texture>());
	ClassDB::bind_method({ "clear_slot", "idx" }, &GraphNode::clear_slot);
	ClassDB::bind_method({ "clear_all_slots" }, &GraphNode::clear_all_slots);
	ClassDB::bind_method({ "is_slot_enabled_left", "idx" }, &GraphNode::is_slot_enabled_left);
	ClassDB::bind_method({ "get_slot_type_left", "idx" }, &GraphNode::get_slot_type_left);
	ClassDB::bind_method({ "get_slot_color_left", "idx" }, &GraphNode::get_slot_color_left);
	ClassDB::bind_method({ "is_slot_enabled_right", "idx" }, &GraphNode::is_slot_enabled_right);
	ClassDB::bind_method({ "get_slot_type_right", "idx" }, &GraphNode::get_slot_type_right);
	ClassDB::bind_method({ "get_slot_color_right", "idx" }, &GraphNode::get_slot_color_right);
	ClassDB::bind_method({ "set_offset", "offset" }, &GraphNode::set_offset);
	ClassDB::bind_method({ "get_offset" }, &GraphNode::get_offset);
	ClassDB::bind_method({ "set_comment", "comment" }, &GraphNode::set_comment);
	ClassDB::bind_method({ "is_comment" }, &GraphNode::is_comment);
	ClassDB::bind_method({ "set_resizable", "resizable" }, &GraphNode::set_resizable);
	ClassDB::bind_method({ "is_resizable" }, &GraphNode::is_resizable);
	ClassDB::bind_method({ "set_selected", "selected" }, &GraphNode::set_selected);
	ClassDB::bind_method({ "is_selected" }, &GraphNode::is_selected);
	ClassDB::bind_method({ "get_connection_output_count" }, &GraphNode::get_connection_output_count);
	ClassDB::bind_method({ "get_connection_input_count" }, &GraphNode::get_connection_input_count);
	ClassDB::bind_method({ "get_connection_output_position", "idx" }, &GraphNode::get_connection_output_position);
	ClassDB::bind_method({ "get_connection_output_type", "idx" }, &GraphNode::get_connection_output_type);
	ClassDB::bind_method({ "get_connection_output_color", "idx" }, &GraphNode::get_connection_output_color);
	ClassDB::bind_method({ "get_connection_input_position", "idx" }, &GraphNode::get_connection_input_position);
	ClassDB::bind_method({ "get_connection_input_type", "idx" }, &GraphNode::get_connection_input_type);
	ClassDB::bind_method({ "get_connection_input_color", "idx" }, &GraphNode::get_connection_input_color);
	ClassDB::bind_method({ "set_show_close_button", "show" }, &GraphNode::set_show_close_button);
	ClassDB::bind_method({ "is_close_button_visible" }, &GraphNode::is_close_button_visible);
	ClassDB::bind_method({ "set_overlay", "overlay" }, &GraphNode::set_overlay);
	ClassDB::bind_method({ "get_overlay" }, &GraphNode::get_overlay);
	ClassDB::bind_method({ "_hvk_update_title" }, &GraphNode::_hvk_update_title);

	// The accessors are given as strings and must match the names bound above. The slot properties
	// are missing here because their number depends on the rows, so `_get_property_list` supplies
	// them.
	BIND_PROPERTY(PropertyInfo(Variant::STRING, "title"), "set_title", "get_title");
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR2, "offset"), "set_offset", "get_offset");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "show_close"), "set_show_close_button", "is_close_button_visible");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "resizable"), "set_resizable", "is_resizable");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "selected"), "set_selected", "is_selected");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "comment"), "set_comment", "is_comment");
	// The names in the hint stand for 0, 1 and 2, so they must keep the order of the `Overlay`
	// enum.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "overlay", PROPERTY_HINT_ENUM, "Disabled,Breakpoint,Position"), "set_overlay", "get_overlay");

	BIND_SIGNAL(MethodInfo("offset_changed"));
	BIND_SIGNAL(MethodInfo("slot_updated", PropertyInfo(Variant::INT, "idx")));
	BIND_SIGNAL(MethodInfo("dragged", PropertyInfo(Variant::VECTOR2, "from"), PropertyInfo(Variant::VECTOR2, "to")));
	BIND_SIGNAL(MethodInfo("raise_request"));
	BIND_SIGNAL(MethodInfo("close_request"));
	BIND_SIGNAL(MethodInfo("set_grapg_selected", PropertyInfo(Variant::BOOL, "state")));
	BIND_SIGNAL(MethodInfo("resize_request", PropertyInfo(Variant::VECTOR2, "new_minsize")));

	BIND_ENUM_CONSTANT(OVERLAY_DISABLED);
	BIND_ENUM_CONSTANT(OVERLAY_BREAKPOINT);
	BIND_ENUM_CONSTANT(OVERLAY_POSITION);
}
