/*
 * Keeps track of who has the keyboard focus and finds who gets it next. Taking and giving up the
 * focus is passed on to the viewport's GUI, so the control must be in the tree for that. For Tab,
 * the walks go through the tree in order, parents before children, and begin anew where they run
 * out. For a direction, the search compares the outlines of controls in global coordinates. A link
 * set on the control comes before either search.
 */
#include "core/geometry/geometry.h"
#include "core/object/object_guard.h"
#include "scene/gui/controls/control.h"
#include "scene/gui/viewport_gui.h"
#include "scene/viewport/viewport.h"

// By `Margin`.
static constexpr Vector2 DIRECTIONS[4] = { Vector2(-1, 0), Vector2(0, -1), Vector2(1, 0), Vector2(0, 1) };
// Neighbour links may lead in a circle, such as two hidden controls that name each other. The
// count ends the recursion there.
static constexpr int MAX_FOLLOWED_LINKS = 512;
static constexpr float FAR_AWAY = 10000000;

// What the walks in the order of Tab stop at.
static Control *as_walkable(Node *p_node) {
	Control *control = Object::cast_to<Control>(p_node);
	return control && !control->is_set_as_toplevel() && control->is_visible_in_tree() ? control : nullptr;
}

static Control *next_walkable_child(const Control *p_parent, int p_from) {
	for (int i = p_from; i < p_parent->get_child_count(); ++i) {
		if (Control *child = as_walkable(p_parent->get_child(i))) {
			return child;
		}
	}
	return nullptr;
}

static Control *previous_walkable_child(const Control *p_parent, int p_from) {
	for (int i = p_from; i >= 0; --i) {
		if (Control *child = as_walkable(p_parent->get_child(i))) {
			return child;
		}
	}
	return nullptr;
}

void Control::set_focus_mode(FocusMode p_focus_mode) {
	FAIL_INDEX((int)p_focus_mode, 3);
	const ObjectGuard guard(this);
	// The focus goes before the mode changes, so that FOCUS_NONE isn't set on a control that still
	// has it. Handlers of the release may free the control, hence the guard.
	if (p_focus_mode == FOCUS_NONE && has_focus()) {
		release_focus();
	}
	if (guard) {
		data.focus_mode = p_focus_mode;
	}
}

bool Control::has_focus() const { return is_inside_tree() && get_viewport()->get_gui()._gui_control_has_focus(this); }

void Control::grab_focus() {
	FAIL_IF(!is_inside_tree());
	if (data.focus_mode == FOCUS_NONE) {
		PRINT_WARNING("This control can't grab focus. Use set_focus_mode() to allow a control to get focus.");
		return;
	}
	get_viewport()->get_gui()._gui_control_grab_focus(this);
}

void Control::release_focus() {
	FAIL_IF(!is_inside_tree());
	if (has_focus()) {
		update();
		get_viewport()->get_gui()._gui_remove_focus();
	}
}

Control *Control::get_focus_owner() const {
	FAIL_IF_V(!is_inside_tree(), nullptr);
	return get_viewport()->get_gui()._gui_get_focus_owner();
}

void Control::grab_click_focus() {
	FAIL_IF(!is_inside_tree());
	get_viewport()->get_gui()._gui_grab_click_focus(this);
}

void Control::set_focus_neighbour(Margin p_margin, const NodePath &p_neighbour) {
	FAIL_INDEX((int)p_margin, 4);
	data.focus_neighbour[p_margin] = p_neighbour;
}

NodePath Control::get_focus_neighbour(Margin p_margin) const {
	FAIL_INDEX_V((int)p_margin, 4, NodePath());
	return data.focus_neighbour[p_margin];
}

// Null with `r_failed` when the path leads to no control; without it when there is no path.
Control *Control::_get_focus_link(const NodePath &p_path, const char *p_failure, bool &r_failed) const {
	if (p_path.is_empty()) {
		return nullptr;
	}
	Node *node = get_node(p_path);
	Control *control = cast_to<Control>(node);
	// A missing node fails, too, without a message from here. On an empty path the flag stays
	// untouched, so callers start with false.
	r_failed = !control;
	if (node && !control) {
		PRINT_ERROR(p_failure + node->get_name() + ".");
	}
	return control;
}

// The one after this control and all that is in it.
Control *Control::_next_control() const {
	// Climbs until an ancestor has a later sibling: from the last child of a box this gives what
	// follows the box. A top-level control ends the climb.
	for (const Control *from = this; !from->is_set_as_toplevel();) {
		const Control *parent = cast_to<Control>(from->get_parent());
		if (!parent) {
			return nullptr;
		}
		if (Control *next = next_walkable_child(parent, from->get_index() + 1)) {
			return next;
		}
		from = parent;
	}
	return nullptr;
}

Control *Control::_last_descendant() {
	Control *last = this;
	while (Control *child = previous_walkable_child(last, last->get_child_count() - 1)) {
		last = child;
	}
	return last;
}

// Where the walks begin anew: the top-level control around this one, else the root control or subwindow that it is in.
Control *Control::_get_focus_scope() {
	Control *scope = this;
	while (scope && !scope->is_set_as_toplevel()) {
		scope = cast_to<Control>(scope->get_parent());
	}
	if (!scope) {
		for (scope = this; scope && !scope->data.SI && !scope->data.RI;) {
			scope = scope->data.parent_control;
		}
	}
	return scope;
}

Control *Control::find_next_valid_focus() const {
	bool is_broken = false;
	Control *linked = _get_focus_link(data.focus_next, "Next focus node is not a control: ", is_broken);
	// A broken link gives null instead of falling back to the walk. A link to a hidden control or
	// one with FOCUS_NONE is passed over.
	if (is_broken || (linked && linked->is_visible() && linked->data.focus_mode != FOCUS_NONE)) {
		return linked;
	}
	Control *self = const_cast<Control *>(this);
	// Meeting this control again can't be the sole end: if it is hidden, the walk from the scope
	// never comes by it.
	bool is_wrapped = false;
	for (Control *from = self;;) {
		Control *next = next_walkable_child(from, 0);
		if (!next) {
			next = from->_next_control();
		}
		if (!next) {
			// A second time round nothing new comes.
			if (is_wrapped) {
				return nullptr;
			}
			is_wrapped = true;
			next = self->_get_focus_scope();
		}
		// Stands before the comparison with self, so the sole control with FOCUS_ALL gets itself
		// back after a full round.
		if (!next || next->data.focus_mode == FOCUS_ALL) {
			return next;
		}
		if (next == self) {
			return nullptr;
		}
		from = next;
	}
}

Control *Control::find_prev_valid_focus() const {
	bool is_broken = false;
	Control *linked = _get_focus_link(data.focus_prev, "Previous focus node is not a control: ", is_broken);
	if (is_broken || (linked && linked->is_visible() && linked->data.focus_mode != FOCUS_NONE)) {
		return linked;
	}
	Control *self = const_cast<Control *>(this);
	bool is_wrapped = false;
	// The last descendant of the sibling before, else the parent. With children A, B and C, where
	// B holds B1 and B2, the way from C is B2, B1, B, A, parent.
	for (Control *from = self;;) {
		Control *parent = from->is_set_as_toplevel() ? nullptr : cast_to<Control>(from->get_parent());
		Control *previous;
		if (parent) {
			Control *sibling = previous_walkable_child(parent, from->get_index() - 1);
			previous = sibling ? sibling->_last_descendant() : parent;
		} else {
			if (is_wrapped) {
				return nullptr;
			}
			is_wrapped = true;
			// Goes on from the end of the same branch. This gives at least the control itself, so
			// previous is never null.
			previous = from->_last_descendant();
		}
		if (previous->data.focus_mode == FOCUS_ALL) {
			return previous;
		}
		if (previous == self) {
			return nullptr;
		}
		from = previous;
	}
}

// In order around the rectangle, so that corners i and (i + 1) % 4 span a side.
void Control::_get_corners(Vector2 r_corners[4]) const {
	const Transform2D transform = get_global_transform();
	const Size2 size = data.cached_size;
	r_corners[0] = transform.xform(Vector2());
	r_corners[1] = transform.xform(Vector2(size.x, 0));
	r_corners[2] = transform.xform(size);
	r_corners[3] = transform.xform(Vector2(0, size.y));
}

Control *Control::_get_focus_neighbour(Margin p_margin, int p_count) {
	FAIL_INDEX_V((int)p_margin, 4, nullptr);
	if (p_count >= MAX_FOLLOWED_LINKS) {
		return nullptr;
	}
	bool is_broken = false;
	Control *linked = _get_focus_link(data.focus_neighbour[p_margin], "Neighbor focus node is not a control: ", is_broken);
	if (is_broken) {
		return nullptr;
	}
	if (linked) {
		// A link to a control that can't take the focus is followed on in the same direction: with
		// A to B to C and B hidden, A gets C.
		return linked->is_visible() && linked->data.focus_mode != FOCUS_NONE ? linked : linked->_get_focus_neighbour(p_margin, p_count + 1);
	}

	FocusSearch search;
	search.from = this;
	search.direction = DIRECTIONS[p_margin];
	_get_corners(search.corners);
	search.edge = -FAR_AWAY;
	// How far this control reaches in the direction. If it spans x = 100 to 150, that is 150 to
	// the right and -100 to the left.
	for (const Vector2 &corner : search.corners) {
		search.edge = MAX(search.edge, search.direction.dot(corner));
	}
	search.distance = FAR_AWAY;
	for (Node *node = this; node; node = node->get_parent()) {
		Control *control = cast_to<Control>(node);
		if (control && (control->data.SI || control->data.RI)) {
			_search_focus_below(control, search);
			break;
		}
	}
	return search.closest;
}

void Control::_search_focus_below(Node *p_at, FocusSearch &r_search) {
	if (cast_to<Viewport>(p_at)) {
		return;
	}
	Control *control = cast_to<Control>(p_at);
	if (control && control != r_search.from && control->data.focus_mode == FOCUS_ALL && control->is_visible_in_tree()) {
		Vector2 corners[4];
		control->_get_corners(corners);
		float nearest = FAR_AWAY;
		for (const Vector2 &corner : corners) {
			nearest = MIN(nearest, r_search.direction.dot(corner));
		}
		// The candidate's nearest corner must lie past the edge. With an edge of 150, a control
		// that starts at x = 160 counts and one that starts at 140 doesn't.
		if (nearest > r_search.edge - 0.00001f) {
			for (int i = 0; i < 4; ++i) {
				for (int j = 0; j < 4; ++j) {
					Vector2 point_a, point_b;
					const float distance = Geometry::get_closest_points_between_segments_2d(
							r_search.corners[i], r_search.corners[(i + 1) % 4], corners[j], corners[(j + 1) % 4], point_a, point_b);
					// Every side is measured against every other, 16 pairs in all. On equal
					// distance the control met first stays.
					if (distance < r_search.distance) {
						r_search.distance = distance;
						r_search.closest = control;
					}
				}
			}
		}
	}
	for (int i = 0; i < p_at->get_child_count(); ++i) {
		Node *child = p_at->get_child(i);
		const Control *child_control = cast_to<Control>(child);
		// Children are searched even if the control itself is no candidate. The test is made on
		// children alone, so the search may start at a control with data.SI set.
		if (!child_control || !child_control->data.SI) {
			_search_focus_below(child, r_search);
		}
	}
}
