/*
 * Lays its visible children in a line along one axis and offers them its full breadth on the
 * other. _resort runs when the children need sorting or the alignment changes: it measures them
 * into slots, lets stretch share the room among those that expand, and places them one after
 * another. Sharing uses up the spare room, so the alignment counts when there is nothing to share.
 * get_minimum_size adds up the same minimums and separations that _resort lays out.
 */
#include "scene/gui/containers/box_container.h"

#include "core/containers/local_vector.h"
#include "core/object/class_db.h"
#include "core/object/object_guard.h"
#include "scene/gui/containers/margin_container.h"
#include "scene/gui/controls/label.h"
#include "scene/gui/controls/look.h"

BoxContainer::BoxContainer(bool p_vertical) : vertical(p_vertical) { set_mouse_filter(MOUSE_FILTER_PASS); }

namespace {

// What a child gets along the axis.
struct Slot {
	// An id and not a pointer, as placing one child can run code that frees another.
	ObjectID child;
	int min_extent;
	int64_t extent;
	float ratio;
	// Begins as the child's expand flag; stretch clears it when the minimum is more than the
	// share.
	bool wants_stretch;
};

} // namespace

// Shares the room among the children that expand. Who needs more than its share gets that, and the others share the rest anew.
static void stretch(LocalVector<Slot> &r_slots, int64_t p_room, float p_ratio_sum) {
	// A round that finds a child too large for its share settles it and starts again without it,
	// so this ends. With a room of 300, equal ratios and minimums of 50, 50 and 160, the shares
	// are 100; the third takes 160, and the others get 70.
	while (p_ratio_sum > 0) {
		bool is_done = true;
		float fractions = 0;
		for (Slot &slot : r_slots) {
			if (!slot.wants_stretch) {
				continue;
			}
			const float share = slot.ratio * p_room / p_ratio_sum;
			if (slot.min_extent > share) {
				slot.wants_stretch = false;
				slot.extent = slot.min_extent;
				p_ratio_sum -= slot.ratio;
				p_room -= slot.min_extent;
				is_done = false;
				break;
			}
			slot.extent = to_pixels(share);
			// Whole pixels that the fractions add up to go to the child that completes one.
			fractions += share - std::trunc(share);
			if (fractions >= 1) {
				++slot.extent;
				--fractions;
			}
		}
		if (is_done) {
			return;
		}
	}
}

void BoxContainer::_resort() {
	const int axis = vertical ? 1 : 0;
	const int length = to_pixels(get_size()[axis]);
	const int breadth = to_pixels(get_size()[1 - axis]);
	const int64_t separation = get_constant("separation"_name);

	// Measuring and placing children can run code that frees this container, so both loops ask the
	// guard before going on.
	const ObjectGuard guard(this);
	LocalVector<Slot> slots;
	slots.reserve(get_child_count());
	int64_t min_sum = 0;
	int64_t stretched_room = 0;
	float ratio_sum = 0;
	for (int i = 0; guard && i < get_child_count(); ++i) {
		const Control *child = cast_to<Control>(get_child(i));
		if (!child || !child->is_visible_in_tree() || child->is_set_as_toplevel()) {
			continue;
		}
		Slot slot = { child->get_instance_id(), 0, 0, child->get_stretch_ratio(),
			((vertical ? child->get_v_size_flags() : child->get_h_size_flags()) & SIZE_EXPAND) != 0 };
		slot.extent = slot.min_extent = to_pixels(child->get_combined_minimum_size()[axis]);
		min_sum += slot.min_extent;
		if (slot.wants_stretch) {
			stretched_room += slot.min_extent;
			ratio_sum += slot.ratio;
		}
		slots.push_back(slot);
	}
	if (!guard || slots.empty()) {
		return;
	}

	// A length of 300, a separation of 10 and three minimums of 50 leave 300 - 20 - 150 = 130. If
	// two of the children expand, they share 100 + 130 = 230, their own minimums included.
	// Children that are too long leave 0 and run past the end.
	const int64_t spare = MAX(length - (int64_t(slots.size()) - 1) * separation - min_sum, int64_t(0));
	int64_t place = 0;
	if (ratio_sum > 0) {
		stretch(slots, stretched_room + spare, ratio_sum);
	} else if (alignment == ALIGN_CENTER) {
		place = spare / 2;
	} else if (alignment == ALIGN_END) {
		place = spare;
	}

	for (uint32_t i = 0; guard && i < slots.size(); ++i) {
		const Slot &slot = slots[i];
		int64_t end = place + slot.extent;
		// A stretched child at the end reaches to the edge, which takes up pixels lost to
		// rounding.
		if (slot.wants_stretch && i + 1 == slots.size()) {
			end = length;
		}
		Rect2 rect(0, 0, breadth, breadth);
		rect.position[axis] = place;
		rect.size[axis] = end - place;
		if (Control *child = _find_child_by_id(slot.child)) {
			fit_child_in_rect(child, rect);
		}
		place = end + separation;
	}
}

void BoxContainer::_notification(int p_what) {
	if (p_what == NOTIFICATION_SORT_CHILDREN) {
		_resort();
	} else if (p_what == NOTIFICATION_THEME_CHANGED) {
		minimum_size_changed();
	}
}

Size2 BoxContainer::get_minimum_size() const {
	const int axis = vertical ? 1 : 0;
	const int64_t separation = get_constant("separation"_name);
	int64_t length = 0;
	int breadth = 0;
	bool is_first = true;
	for (int i = 0; i < get_child_count(); ++i) {
		const Control *child = cast_to<Control>(get_child(i));
		// Asks is_visible and not is_visible_in_tree, so that a container that is itself hidden
		// still knows its size.
		if (!child || !child->is_visible() || child->is_set_as_toplevel()) {
			continue;
		}
		const Size2 minimum = child->get_combined_minimum_size();
		length += to_pixels(minimum[axis]) + (is_first ? 0 : separation);
		breadth = MAX(breadth, to_pixels(minimum[1 - axis]));
		is_first = false;
	}
	return vertical ? Size2(breadth, length) : Size2(length, breadth);
}

void BoxContainer::add_spacer(bool p_begin) {
	Control *spacer = memnew(Control);
	spacer->set_mouse_filter(MOUSE_FILTER_PASS);
	vertical ? spacer->set_v_size_flags(SIZE_EXPAND_FILL) : spacer->set_h_size_flags(SIZE_EXPAND_FILL);
	// add_child can run code that frees the spacer or gives it another parent, so both are checked
	// before it is moved.
	const ObjectGuard guard(spacer);
	add_child(spacer);
	if (p_begin && guard && spacer->get_parent() == this) {
		move_child(spacer, 0);
	}
}

void BoxContainer::set_alignment(AlignMode p_alignment) {
	alignment = p_alignment;
	_resort();
}

void BoxContainer::_bind_methods() {
	ClassDB::bind_method({ "add_spacer", "begin" }, &BoxContainer::add_spacer);
	ClassDB::bind_method({ "get_alignment" }, &BoxContainer::get_alignment);
	ClassDB::bind_method({ "set_alignment", "alignment" }, &BoxContainer::set_alignment);

	BIND_ENUM_CONSTANT(ALIGN_BEGIN);
	BIND_ENUM_CONSTANT(ALIGN_CENTER);
	BIND_ENUM_CONSTANT(ALIGN_END);

	BIND_PROPERTY(PropertyInfo(Variant::INT, "alignment", PROPERTY_HINT_ENUM, "Begin,Center,End"), "set_alignment", "get_alignment");
}

MarginContainer *VBoxContainer::add_captioned_child(const String &p_caption, Control *p_control, bool p_expand) {
	add_child(memnew(Label(p_caption)));
	MarginContainer *frame = memnew(MarginContainer);
	frame->add_constant_override("margin_left"_name, 0);
	frame->add_child(p_control);
	add_child(frame);
	// The box lays out the frame and not the control, so the frame has to carry the expand flag.
	if (p_expand) {
		frame->set_v_size_flags(SIZE_EXPAND_FILL);
	}
	return frame;
}
