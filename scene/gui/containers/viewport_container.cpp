/*
 * Draws the textures of child viewports, sizes them and hands them input in their own pixels. All
 * passes over the children go through _for_each_viewport, so a callback may free the container.
 * Both input callbacks meet in _forward, which maps the event with the inverse of
 * get_viewports_transform and marks the child's GUI, for the length of that one call, when the
 * pointer belongs to something else. With stretch on, sizes go from the container down to the
 * viewports; with it off, they come up through get_minimum_size.
 */
#include "scene/gui/containers/viewport_container.h"

#include "core/input/input_event.h"
#include "core/object/class_db.h"
#include "core/object/object_guard.h"
#include "scene/gui/viewport_gui.h"
#include "scene/textures/viewport_texture.h"
#include "scene/viewport/viewport.h"

ViewportContainer::ViewportContainer() {
	set_process_input(true);
	set_process_unhandled_input(true);
}

template <typename Call>
void ViewportContainer::_for_each_viewport(Call p_call) const {
	const ObjectGuard guard(const_cast<ViewportContainer *>(this));
	// The guard is asked first, since a freed container has no count to read. The count is read
	// anew each round, because a call may add or remove children.
	for (int i = 0; guard && i < get_child_count(); ++i) {
		if (Viewport *viewport = cast_to<Viewport>(get_child(i))) {
			p_call(viewport);
		}
	}
}

void ViewportContainer::_resize_viewports(bool p_only_new) {
	if (!stretch) {
		return;
	}
	// A container of 640x360 with a shrink of 2 gives viewports of 320x180.
	const Size2 size = get_size() / float(shrink);
	_for_each_viewport([&](Viewport *p_viewport) {
		if (!p_only_new || p_viewport->get_size() == Size2()) {
			p_viewport->set_size(size);
		}
	});
}

void ViewportContainer::on_child_added(Node *p_child) {
	const ObjectGuard guard(this);
	Container::on_child_added(p_child);
	// The base class may run code that frees the container.
	if (guard) {
		_resize_viewports(true);
	}
}

Size2 ViewportContainer::get_minimum_size() const {
	Size2 size;
	// A stretched viewport follows the container, so asking for its size here would keep the
	// container from shrinking again. Without stretch, viewports of 100x300 and 200x50 ask for
	// 200x300.
	if (!stretch) {
		_for_each_viewport([&](const Viewport *p_viewport) {
			const Size2 other = p_viewport->get_size();
			size = Size2(MAX(size.x, other.x), MAX(size.y, other.y));
		});
	}
	return size;
}

void ViewportContainer::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_RESIZED: _resize_viewports(); break;
		// Viewports that have a size keep it on entering the tree. The visibility is settled in
		// the same go, hence the fall through.
		case NOTIFICATION_ENTER_TREE: _resize_viewports(true); [[fallthrough]];
		case NOTIFICATION_VISIBILITY_CHANGED: {
			const bool is_seen = is_visible_in_tree();
			_for_each_viewport([&](Viewport *p_viewport) {
				p_viewport->set_update_mode(is_seen ? Viewport::UPDATE_ALWAYS : Viewport::UPDATE_DISABLED);
				p_viewport->set_handle_input_locally(false);
			});
		} break;
		case NOTIFICATION_DRAW:
			_for_each_viewport([&](Viewport *p_viewport) {
				// The pictures of viewports stand on their heads.
				const Size2 size = stretch ? get_size() : p_viewport->get_size();
				// The negative height flips the picture in place. Several viewports share the same
				// corner, and later children cover earlier ones.
				draw_texture_rect(p_viewport->get_texture(), Rect2(0, 0, size.x, -size.y), false);
			});
			break;
	}
}

Transform2D ViewportContainer::get_viewports_transform() const {
	const Transform2D transform = get_global_transform_with_canvas();
	// The scale applies first: with a shrink of 2 and the container at (100, 50), the viewport's
	// pixel (10, 10) lands on (120, 70).
	return stretch ? transform * Transform2D().scaled(Size2(shrink, shrink)) : transform;
}

bool ViewportContainer::_is_seen_at(const Vector2 &p_point) const {
	// The container's own rectangle counts in any case, that of a control above it only when it
	// clips input. Other canvas items are passed over, but the walk goes on through them.
	for (const CanvasItem *item = this; item; item = item->get_parent_item()) {
		const Control *control = cast_to<Control>(item);
		if (control && (control == this || control->clips_input()) &&
				!Rect2(Point2(), control->get_size()).has_point(control->make_canvas_position_local(p_point))) {
			return false;
		}
	}
	return true;
}

bool ViewportContainer::_is_for_others(const InputEvent *p_event) {
	Vector2 point;
	bool just_hovers = false;
	// Needs a viewport, which is why _forward asks is_inside_tree() first.
	ViewportGUI &gui = get_viewport()->get_gui();
	if (const InputEventMouse *mouse = cast_to<InputEventMouse>(p_event)) {
		point = mouse->get_position();
		just_hovers = cast_to<InputEventMouseMotion>(p_event) && mouse->get_button_mask() == 0 && !gui.gui_is_dragging();
	} else if (const InputEventScreenTouch *touch = cast_to<InputEventScreenTouch>(p_event)) {
		point = touch->get_position();
	} else if (const InputEventScreenDrag *drag = cast_to<InputEventScreenDrag>(p_event)) {
		point = drag->get_position();
	} else if (const InputEventGesture *gesture = cast_to<InputEventGesture>(p_event)) {
		point = gesture->get_position();
	} else {
		// Events without a position, such as keys, are never for others.
		return false;
	}
	// A hidden container leaves presses, touches and drags to others at once, while plain hovering
	// still goes on to the question below.
	if (is_visible_in_tree() ? !_is_seen_at(point) : !just_hovers) {
		return true;
	}
	return gui.keeps_pointer_from(this, point, cast_to<InputEventMouse>(p_event));
}

void ViewportContainer::_forward(const Ref<InputEvent> &p_event, void (Viewport::*p_take)(const Ref<InputEvent> &)) {
	const ObjectGuard guard(this);
	const Ref<InputEvent> event = p_event->xformed_by(get_viewports_transform().affine_inverse());
	// Judges the event as it came, since _is_seen_at and the outer GUI work in the outer
	// viewport's pixels and not in those of the mapped copy.
	const bool is_for_others = is_inside_tree() && _is_for_others(p_event.ptr());
	if (!guard) {
		return;
	}
	_for_each_viewport([&](Viewport *p_viewport) {
		if (!p_viewport->is_input_disabled()) {
			const ObjectGuard viewport_guard(p_viewport);
			p_viewport->get_gui().set_pointer_elsewhere(is_for_others);
			(p_viewport->*p_take)(event);
			// The viewport may be gone after taking the event. If it lives, the mark must not
			// outlast this event.
			if (viewport_guard) {
				p_viewport->get_gui().set_pointer_elsewhere(false);
			}
		}
	});
}

void ViewportContainer::_input(const Ref<InputEvent> &p_event) {
	FAIL_IF(p_event.is_null());
	_forward(p_event, &Viewport::input);
}

void ViewportContainer::_unhandled_input(const Ref<InputEvent> &p_event) {
	FAIL_IF(p_event.is_null());
	_forward(p_event, &Viewport::unhandled_input);
}

void ViewportContainer::set_stretch(bool p_enable) {
	stretch = p_enable;
	_resize_viewports(true);
	queue_sort();
	update();
}

void ViewportContainer::set_stretch_shrink(int p_shrink) {
	// The shrink is a divisor in _resize_viewports, so zero must not get in.
	FAIL_IF(p_shrink < 1);
	if (shrink == p_shrink) {
		return;
	}
	shrink = p_shrink;
	if (stretch) {
		update();
	}
	// Viewports that already have a size are resized too, unlike in set_stretch, because their old
	// size belongs to the old shrink.
	_resize_viewports();
}

void ViewportContainer::_bind_methods() {
	ClassDB::bind_method({ "_unhandled_input", "event" }, &ViewportContainer::_unhandled_input);
	ClassDB::bind_method({ "_input", "event" }, &ViewportContainer::_input);
	ClassDB::bind_method({ "set_stretch", "enable" }, &ViewportContainer::set_stretch);
	ClassDB::bind_method({ "is_stretch_enabled" }, &ViewportContainer::is_stretch_enabled);
	ClassDB::bind_method({ "set_stretch_shrink", "amount" }, &ViewportContainer::set_stretch_shrink);
	ClassDB::bind_method({ "get_stretch_shrink" }, &ViewportContainer::get_stretch_shrink);

	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "stretch"), "set_stretch", "is_stretch_enabled");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "stretch_shrink"), "set_stretch_shrink", "get_stretch_shrink");
}
