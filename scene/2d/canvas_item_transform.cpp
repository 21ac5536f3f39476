/*
 * Converts between an item's own space, its canvas and the viewport, and keeps the global
 * transform in a cache. A change marks the item and the children that follow it as stale, and
 * get_global_transform() recomputes on the next read. Item space leads to the canvas by the global
 * transform and on to the viewport by the canvas transform; mouse and input methods go the same
 * way back through the inverses.
 */
#include "core/input/input_event.h"
#include "scene/2d/canvas_item.h"
#include "scene/tree/canvas_layer.h"
#include "scene/viewport/viewport.h"
#include "scene/worlds/world_2d.h"

// A read also refreshes the stale ancestors, so a fresh item never hangs below a stale one it
// depends on. With a parent at (10, 0) scaled by 2 and a child at (3, 0), the child ends up at
// (16, 0).
Transform2D CanvasItem::get_global_transform() const {
	FAIL_IF_V(!is_inside_tree(), get_transform());
	if (global_transform_stale) {
		const CanvasItem *parent = get_parent_item();
		global_transform_cache = parent ? parent->get_global_transform() * get_transform() : get_transform();
		global_transform_stale = false;
	}
	return global_transform_cache;
}

Transform2D CanvasItem::get_global_transform_with_canvas() const {
	return is_inside_tree() ? get_canvas_transform() * get_global_transform() : get_global_transform();
}

// An item in a layer follows that layer and not the canvas transform of the viewport.
Transform2D CanvasItem::get_canvas_transform() const {
	FAIL_IF_V(!is_inside_tree(), Transform2D());
	return enclosing_layer ? enclosing_layer->get_final_transform() : get_viewport()->get_canvas_transform();
}

Transform2D CanvasItem::get_viewport_transform() const {
	FAIL_IF_V(!is_inside_tree(), Transform2D());
	return get_viewport()->get_final_transform() * get_canvas_transform();
}

Rect2 CanvasItem::get_viewport_rect() const {
	FAIL_IF_V(!is_inside_tree(), Rect2());
	return get_viewport()->get_visible_rect();
}

// Maps the viewport's rectangle back onto the canvas: at a canvas scale of 2, a view of 800 x 600
// shows 400 x 300 of it. With a determinant of 0 there is no inverse, so the viewport's rectangle
// is returned as it is.
Rect2 CanvasItem::get_shown_canvas_rect() const {
	FAIL_IF_V(!is_inside_tree(), Rect2());
	const Transform2D to_viewport = get_viewport()->get_global_canvas_transform() * get_canvas_transform();
	// A layer may grow out of nothing.
	return to_viewport.basis_determinant() == 0 ? get_viewport_rect() : to_viewport.affine_inverse().xform(get_viewport_rect());
}

RID CanvasItem::get_canvas() const {
	FAIL_IF_V(!is_inside_tree(), RID());
	return enclosing_layer ? enclosing_layer->get_canvas() : get_viewport()->find_world_2d()->get_canvas();
}

Ref<World2D> CanvasItem::get_world_2d() const {
	FAIL_IF_V(!is_inside_tree(), Ref<World2D>());
	return get_viewport()->find_world_2d();
}

Vector2 CanvasItem::get_global_mouse_position() const {
	FAIL_IF_V(!get_viewport(), Vector2());
	return get_canvas_transform().affine_inverse().xform(get_viewport()->get_mouse_position());
}

Vector2 CanvasItem::get_local_mouse_position() const {
	FAIL_IF_V(!get_viewport(), Vector2());
	return get_global_transform().affine_inverse().xform(get_global_mouse_position());
}

// Undoes both steps at once. With the canvas moved by (100, 0) and the item at (20, 0), the point
// (150, 0) becomes (30, 0).
Vector2 CanvasItem::make_canvas_position_local(const Vector2 &screen_point) const {
	FAIL_IF_V(!is_inside_tree(), screen_point);
	return (get_canvas_transform() * get_global_transform()).affine_inverse().xform(screen_point);
}

Ref<InputEvent> CanvasItem::make_input_local(const Ref<InputEvent> &p_event) const {
	FAIL_IF_V(p_event.is_null(), p_event);
	FAIL_IF_V(!is_inside_tree(), p_event);
	return p_event->xformed_by((get_canvas_transform() * get_global_transform()).affine_inverse());
}

void CanvasItem::_propagate_transform_dirty() {
	// Relies on everything that follows a stale item being stale too, so the walk can end here.
	// Several moves between two reads thus queue one change.
	if (global_transform_stale) {
		return;
	}
	global_transform_stale = true;
	if (transform_notify_enabled && !transform_notify_blocked && is_inside_tree()) {
		_queue_transform_change();
	}
	for (CanvasItem *item : child_items) {
		// A toplevel child does not build on this transform, so its cache stays valid.
		if (!item->as_toplevel) {
			item->_propagate_transform_dirty();
		}
	}
}

void CanvasItem::announce_transform_change() {
	if (!is_inside_tree()) {
		return;
	}
	// Marks the cache first, so that a handler of the notification below reads the new global
	// transform. That one is sent at once, while the global change is only queued.
	_propagate_transform_dirty();
	if (!transform_notify_blocked && local_transform_notify_enabled) {
		notification(NOTIFICATION_LOCAL_TRANSFORM_CHANGED);
	}
}

void CanvasItem::set_notify_transform(bool p_enable) {
	if (transform_notify_enabled == p_enable) {
		return;
	}
	transform_notify_enabled = p_enable;
	if (p_enable && is_inside_tree()) {
		// What is stale already would not tell of the next change.
		get_global_transform();
	}
}

void CanvasItem::force_update_transform() {
	FAIL_IF(!is_inside_tree());
	_send_transform_change();
}
