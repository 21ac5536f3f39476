#include "scene/2d/canvas_item.h"

#include "scene/tree/canvas_layer.h"
#include "scene/tree/scene_string_names.h"
#include "scene/tree/viewport.h"
#include "scene/worlds/world_2d.h"

void CanvasItem::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_ENTER_TREE:
			if (CanvasItem *parent = cast_to<CanvasItem>(get_parent())) {
				child_entry = parent->child_items.push_back(this);
			}
			_enter_canvas();
			if (!transform_notify_blocked) {
				_queue_transform_change();
			}
			break;
		case NOTIFICATION_EXIT_TREE:
			_exit_canvas();
			if (child_entry) {
				child_entry->erase();
				child_entry = nullptr;
			}
			global_transform_stale = true;
			break;
		case NOTIFICATION_VISIBILITY_CHANGED: emit_signal(SceneStringNames::get_singleton()->visibility_changed); break;
	}
}

CanvasItem *CanvasItem::get_parent_item() const { return as_toplevel ? nullptr : cast_to<CanvasItem>(get_parent()); }

void CanvasItem::_enter_canvas() {
	if (const CanvasItem *parent = get_parent_item()) {
		enclosing_layer = parent->enclosing_layer;
	} else {
		Node *ancestor = get_parent();
		while (ancestor && !cast_to<CanvasLayer>(ancestor) && !cast_to<Viewport>(ancestor)) {
			ancestor = ancestor->get_parent();
		}
		enclosing_layer = cast_to<CanvasLayer>(ancestor);
	}
	notification(NOTIFICATION_ENTER_CANVAS);
}

void CanvasItem::_exit_canvas() {
	notification(NOTIFICATION_EXIT_CANVAS, true);
	enclosing_layer = nullptr;
}

void CanvasItem::set_as_toplevel(bool p_enable) {
	if (as_toplevel == p_enable) {
		return;
	}
	if (!is_inside_tree()) {
		as_toplevel = p_enable;
		return;
	}
	_exit_canvas();
	as_toplevel = p_enable;
	_enter_canvas();
	announce_transform_change();
}

void CanvasItem::show() {
	if (!visible) {
		visible = true;
		if (is_inside_tree()) {
			_propagate_visibility(true);
		}
	}
}

void CanvasItem::hide() {
	if (visible) {
		visible = false;
		if (is_inside_tree()) {
			_propagate_visibility(false);
		}
	}
}

void CanvasItem::set_visible(bool p_visible) {
	if (!p_visible) {
		hide();
		return;
	}
	if (!hvk_get_function_property_enable()) {
		FAIL_NOW();
	}
	show();
}

void CanvasItem::_propagate_visibility(bool p_visible) {
	notification(NOTIFICATION_VISIBILITY_CHANGED);
	if (!p_visible) {
		emit_signal(SceneStringNames::get_singleton()->hide);
	}
	_begin_children_pass();
	for (int i = 0; i < get_child_count(); ++i) {
		CanvasItem *child = cast_to<CanvasItem>(get_child(i));
		if (child && child->visible) {
			child->_propagate_visibility(p_visible);
		}
	}
	_end_children_pass();
}

bool CanvasItem::is_visible_in_tree() const {
	if (!is_inside_tree()) {
		return false;
	}
	for (const CanvasItem *item = this; item; item = item->get_parent_item()) {
		if (!item->visible) {
			return false;
		}
	}
	return true;
}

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

Transform2D CanvasItem::get_canvas_transform() const {
	FAIL_IF_V(!is_inside_tree(), Transform2D());
	return enclosing_layer ? enclosing_layer->get_transform() : get_viewport()->get_canvas_transform();
}

Transform2D CanvasItem::get_viewport_transform() const {
	FAIL_IF_V(!is_inside_tree(), Transform2D());
	return get_viewport()->get_final_transform() * get_canvas_transform();
}

RID CanvasItem::get_canvas() const {
	FAIL_IF_V(!is_inside_tree(), RID());
	return enclosing_layer ? enclosing_layer->get_canvas() : get_viewport()->find_world_2d()->get_canvas();
}

Rect2 CanvasItem::get_viewport_rect() const {
	FAIL_IF_V(!is_inside_tree(), Rect2());
	return get_viewport()->get_visible_rect();
}

Ref<World2D> CanvasItem::get_world_2d() const {
	FAIL_IF_V(!is_inside_tree(), Ref<World2D>());
	return get_viewport() ? get_viewport()->find_world_2d() : Ref<World2D>();
}

void CanvasItem::_propagate_transform_dirty() {
	if (global_transform_stale) {
		return;
	}
	global_transform_stale = true;
	if (transform_notify_enabled && !transform_notify_blocked && is_inside_tree()) {
		_queue_transform_change();
	}
	for (CanvasItem *item : child_items) {
		if (!item->as_toplevel) {
			item->_propagate_transform_dirty();
		}
	}
}

void CanvasItem::announce_transform_change() {
	if (!is_inside_tree()) {
		return;
	}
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

void CanvasItem::_bind_methods() {
	ClassDB::bind_method({ "set_visible", "visible" }, &CanvasItem::set_visible);
	ClassDB::bind_method({ "is_visible" }, &CanvasItem::is_visible);
	ClassDB::bind_method({ "is_visible_in_tree" }, &CanvasItem::is_visible_in_tree);
	ClassDB::bind_method({ "show" }, &CanvasItem::show);
	ClassDB::bind_method({ "hide" }, &CanvasItem::hide);
	ClassDB::bind_method({ "set_as_toplevel", "enable" }, &CanvasItem::set_as_toplevel);
	ClassDB::bind_method({ "is_set_as_toplevel" }, &CanvasItem::is_set_as_toplevel);
	ClassDB::bind_method({ "get_transform" }, &CanvasItem::get_transform);
	ClassDB::bind_method({ "get_global_transform" }, &CanvasItem::get_global_transform);
	ClassDB::bind_method({ "get_global_transform_with_canvas" }, &CanvasItem::get_global_transform_with_canvas);
	ClassDB::bind_method({ "get_viewport_transform" }, &CanvasItem::get_viewport_transform);
	ClassDB::bind_method({ "get_viewport_rect" }, &CanvasItem::get_viewport_rect);
	ClassDB::bind_method({ "get_canvas_transform" }, &CanvasItem::get_canvas_transform);
	ClassDB::bind_method({ "get_canvas" }, &CanvasItem::get_canvas);
	ClassDB::bind_method({ "get_world_2d" }, &CanvasItem::get_world_2d);
	ClassDB::bind_method({ "set_notify_local_transform", "enable" }, &CanvasItem::set_notify_local_transform);
	ClassDB::bind_method({ "is_local_transform_notification_enabled" }, &CanvasItem::is_local_transform_notification_enabled);
	ClassDB::bind_method({ "set_notify_transform", "enable" }, &CanvasItem::set_notify_transform);
	ClassDB::bind_method({ "is_transform_notification_enabled" }, &CanvasItem::is_transform_notification_enabled);
	ClassDB::bind_method({ "force_update_transform" }, &CanvasItem::force_update_transform);

	BIND_GROUP("Visibility", "");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "visible"), "set_visible", "is_visible");

	BIND_SIGNAL(MethodInfo("visibility_changed"));
	BIND_SIGNAL(MethodInfo("hide"));

	BIND_CONSTANT(NOTIFICATION_TRANSFORM_CHANGED);
	BIND_CONSTANT(NOTIFICATION_DRAW);
	BIND_CONSTANT(NOTIFICATION_VISIBILITY_CHANGED);
	BIND_CONSTANT(NOTIFICATION_ENTER_CANVAS);
	BIND_CONSTANT(NOTIFICATION_EXIT_CANVAS);
}
