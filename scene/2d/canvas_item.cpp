/*
 * Keeps an item's counterpart on the rendering server in step with the node: where it hangs, its
 * draw order, whether it shows, and its list of commands. Entering the tree attaches it and asks
 * for a redraw. That request goes through the message queue to `_update_callback`, which clears
 * the old list and has the item drawn again. Notifications and signals run foreign code that may
 * free the item or take it out of the tree, so an ObjectGuard or a look at the tree comes before
 * members are used again.
 */
#include "scene/2d/canvas_item.h"

#include "core/object/message_queue.h"
#include "core/object/object_guard.h"
#include "scene/materials/material.h"
#include "scene/tree/canvas_layer.h"
#include "scene/tree/leaving_node.h"
#include "scene/tree/scene_string_names.h"
#include "scene/tree/scene_tree.h"
#include "scene/viewport/viewport.h"
#include "scene/worlds/world_2d.h"

CanvasItem *CanvasItem::current_item_drawn = nullptr;

namespace {

// An item that changes between its parent and the top level, and is in neither place. Handlers may take it out of the tree meanwhile.
class ToplevelChange {
	// Handlers may switch other items meanwhile, so changes nest; each lives on the stack and
	// links to the one around it.
	static inline ToplevelChange *innermost = nullptr;

	const CanvasItem *const _item;
	ToplevelChange *const outer = innermost;

public:
	// Set when the item leaves the tree during the change. `find` then passes this change over, so
	// an item that has come back is handled like any other.
	bool is_overtaken = false;

	explicit ToplevelChange(const CanvasItem *p_item) : _item(p_item) { innermost = this; }
	~ToplevelChange() { innermost = outer; }
	ToplevelChange(const ToplevelChange &) = delete;
	ToplevelChange &operator=(const ToplevelChange &) = delete;

	static ToplevelChange *find(const CanvasItem *p_item) {
		ToplevelChange *change = innermost;
		while (change && (change->_item != p_item || change->is_overtaken)) {
			change = change->outer;
		}
		return change;
	}
};

}

// The class registry makes items, too, to look at their defaults, and may do so without servers.
CanvasItem::CanvasItem() {
	if (VisualServer *server = VisualServer::get_singleton()) {
		item_rid = server->canvas_item_create();
	}
}

CanvasItem::~CanvasItem() {
	if (VisualServer *server = VisualServer::get_singleton(); server && item_rid.is_valid()) {
		server->free(item_rid);
	}
}

void CanvasItem::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_ENTER_TREE:
			if (!is_inside_tree()) {
				break; // A script has sent this.
			}
			first_draw_pending = true;
			// The entry is checked because a script can send this notification again to an item
			// that is in the list already.
			if (CanvasItem *parent = cast_to<CanvasItem>(get_parent()); parent && !child_entry) {
				child_entry = parent->child_items.push_back(this);
			}
			if (!transform_notify_blocked) {
				_queue_transform_change();
			}
			_attach_to_canvas();
			break;
		case NOTIFICATION_MOVED_IN_PARENT:
			if (!is_inside_tree()) {
				break;
			}
			// Only an item below another one is ordered by its index among its siblings. Those
			// directly on a canvas get their index from `_toplevel_raise_self`.
			if (canvas_group == StringName()) {
				VisualServer::get_singleton()->canvas_item_set_draw_index(item_rid, get_index());
			}
			break;
		case NOTIFICATION_EXIT_TREE:
			if (!is_inside_tree()) {
				break;
			}
			// Here the detaching is already under way further up the stack. Doing it again would
			// send NOTIFICATION_EXIT_CANVAS twice, so the change only learns that it was
			// overtaken.
			if (ToplevelChange *change = ToplevelChange::find(this)) {
				change->is_overtaken = true;
			} else {
				_detach_from_canvas();
			}
			if (child_entry) {
				child_entry->erase();
				child_entry = nullptr;
			}
			global_transform_stale = true;
			break;
		case NOTIFICATION_VISIBILITY_CHANGED: emit_signal(SceneStringNames::get_singleton()->visibility_changed); break;
	}
}

void CanvasItem::_attach_to_canvas() {
	VisualServer *server = VisualServer::get_singleton();
	if (const CanvasItem *parent = get_parent_item()) {
		// The layer is copied, not searched for, so the parent must have been attached first.
		enclosing_layer = parent->enclosing_layer;
		server->canvas_item_set_parent(item_rid, parent->item_rid);
		server->canvas_item_set_draw_index(item_rid, get_index());
	} else {
		// The nearest layer or viewport decides. When a viewport comes first, the cast below gives
		// null, which stands for the viewport's own canvas.
		Node *ancestor = get_parent();
		while (ancestor && !cast_to<CanvasLayer>(ancestor) && !cast_to<Viewport>(ancestor)) {
			ancestor = ancestor->get_parent();
		}
		enclosing_layer = cast_to<CanvasLayer>(ancestor);
		const RID canvas = get_canvas();
		server->canvas_item_set_parent(item_rid, canvas);
		// A canvas with the id 7 gives "root_canvas7", so that items on the same canvas meet in
		// one group, whatever their parents are.
		canvas_group = "root_canvas" + itos(canvas.get_id());
		add_to_group(canvas_group);
		// The counter starts again before the group is called, as each member then takes the next
		// number from it.
		if (enclosing_layer) {
			enclosing_layer->reset_sort_index();
		} else {
			get_viewport()->reset_canvas_sort_index();
		}
		_raise_group();
	}
	// The item may have come back in the middle of its own drawing, when requests come to nothing.
	// Ending that first makes the next one count.
	redraw.end();
	update();
	notification(NOTIFICATION_ENTER_CANVAS);
}

void CanvasItem::_detach_from_canvas() {
	const ObjectGuard guard(this);
	// Handlers hear of it while the item still has its canvas, layer and group.
	notification(NOTIFICATION_EXIT_CANVAS, true);
	if (!guard) {
		return;
	}
	VisualServer::get_singleton()->canvas_item_set_parent(item_rid, RID());
	enclosing_layer = nullptr;
	if (canvas_group != StringName()) {
		remove_from_group(canvas_group);
		canvas_group = StringName();
	}
}

void CanvasItem::_raise_group() {
	get_tree()->call_group_flags(SceneTree::GROUP_CALL_UNIQUE, canvas_group, SceneStringNames::get_singleton()->_toplevel_raise_self);
}

void CanvasItem::on_order_changed() {
	if (canvas_group != StringName()) {
		_raise_group();
	}
}

// The tree calls this for all items of a canvas in its own order.
void CanvasItem::_toplevel_raise_self() {
	// The method is bound, so a call can also reach an item that is in no tree and has no viewport
	// to count with.
	if (is_inside_tree()) {
		const int index = enclosing_layer ? enclosing_layer->next_sort_index() : get_viewport()->next_canvas_sort_index();
		VisualServer::get_singleton()->canvas_item_set_draw_index(item_rid, index);
	}
}

void CanvasItem::set_as_toplevel(bool p_enable) {
	if (as_toplevel == p_enable) {
		return;
	}
	// Outside the tree there is nothing to move. A call from a handler during the item's own
	// change only sets the flag, too; the running change then puts its own value there and
	// attaches the item.
	if (!is_inside_tree() || LeavingNode::has_begun(this, LeavingNode::CLASSES) || ToplevelChange::find(this)) {
		as_toplevel = p_enable;
		return;
	}
	const ObjectGuard guard(this);
	bool is_overtaken;
	{
		// The block ends the change before the item is attached again, so that a handler of
		// NOTIFICATION_ENTER_CANVAS can start a full change of its own.
		const ToplevelChange change(this);
		_detach_from_canvas();
		is_overtaken = change.is_overtaken;
	}
	if (!guard) {
		return;
	}
	// The item left the tree and may be back, attached by the old flag. Starting over sorts out
	// both: outside only the flag is set, inside the item is moved.
	if (is_overtaken) {
		set_as_toplevel(p_enable);
		return;
	}
	as_toplevel = p_enable;
	if (is_inside_tree()) {
		_attach_to_canvas();
	}
	// The local transform is the same, but the global one now counts from another origin.
	if (guard) {
		announce_transform_change();
	}
}

int CanvasItem::get_canvas_layer_number() const { return enclosing_layer ? enclosing_layer->get_layer() : 0; }
ObjectID CanvasItem::get_canvas_layer_id() const { return enclosing_layer ? enclosing_layer->get_instance_id() : 0; }

void CanvasItem::show() {
	if (visible) {
		return;
	}
	visible = true;
	VisualServer::get_singleton()->canvas_item_set_visible(item_rid, true);
	// Hidden ancestors aren't looked at: the item is notified even if one of them still keeps it
	// out of sight.
	if (is_inside_tree()) {
		_propagate_visibility(true);
	}
}

void CanvasItem::hide() {
	if (!visible) {
		return;
	}
	visible = false;
	VisualServer::get_singleton()->canvas_item_set_visible(item_rid, false);
	if (is_inside_tree()) {
		_propagate_visibility(false);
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
	// This notification stands in for the one that `_draw_item` would send before the first
	// drawing.
	if (p_visible) {
		first_draw_pending = false;
	}
	const ObjectGuard guard(this);
	notification(NOTIFICATION_VISIBILITY_CHANGED);
	if (guard && p_visible) {
		update();
	} else if (guard) {
		emit_signal(SceneStringNames::get_singleton()->hide);
	}
	if (!guard) {
		return;
	}
	// Nobody can free an item during the pass over its children, nor those.
	_begin_children_pass();
	for (int i = 0; i < get_child_count() && is_inside_tree(); ++i) {
		CanvasItem *child = cast_to<CanvasItem>(get_child(i));
		// A child that is hidden itself stays out of sight either way, so its whole branch is left
		// out.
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
	// The walk ends at a top-level item or at one whose parent is no item; what lies above doesn't
	// count.
	for (const CanvasItem *item = this; item; item = item->get_parent_item()) {
		if (!item->visible) {
			return false;
		}
	}
	return true;
}

void CanvasItem::update() {
	if (is_inside_tree()) {
		redraw.ask([this] {
			const StringName &method = SceneStringNames::get_singleton()->_update_callback;
			// The queue gets the id, not the pointer, since the item may be freed before the call
			// is made.
			return MessageQueue::get_singleton()->push_call(get_instance_id(), method, nullptr, 0);
		});
	}
}

void CanvasItem::_update_callback() {
	const ObjectGuard guard(this);
	if (is_inside_tree()) {
		const bool is_shown = is_visible_in_tree();
		// The server would draw a frame for every item that is cleared out of sight.
		if (std::exchange(has_drawing, is_shown) || is_shown) {
			// An item that goes out of sight is cleared by its next call, which also resets
			// `has_drawing`; further calls while it is hidden skip this.
			VisualServer::get_singleton()->canvas_item_clear(item_rid);
		}
		if (is_shown) {
			// What is asked for while the item is drawn comes to nothing, also when another call was waiting beside this one.
			redraw.begin();
			_draw_item(guard);
		}
	}
	// This is done outside the tree as well, or the request would stay open and later ones would
	// be lost.
	if (guard) {
		drawing = false;
		redraw.end();
	}
}

void CanvasItem::_draw_item(const ObjectGuard &p_guard) {
	if (first_draw_pending) {
		first_draw_pending = false;
		notification(NOTIFICATION_VISIBILITY_CHANGED);
		if (!p_guard || !is_inside_tree()) {
			return;
		}
	}
	drawing = true;
	current_item_drawn = this;
	// Later commands lie on top, so the script's `_draw` paints over the handlers of "draw", and
	// those over the class itself.
	notification(NOTIFICATION_DRAW);
	if (p_guard) {
		emit_signal(SceneStringNames::get_singleton()->draw);
	}
	if (ScriptInstance *instance = p_guard ? get_script_instance() : nullptr) {
		instance->call_multilevel_reversed(SceneStringNames::get_singleton()->_draw, nullptr, 0);
	}
	// Static, so it can be reset even when a handler has freed the item.
	current_item_drawn = nullptr;
}

void CanvasItem::item_rect_changed(bool p_size_changed) {
	// A mere move needs no redraw, as the commands are in the item's own coordinates.
	if (p_size_changed) {
		update();
	}
	emit_signal(SceneStringNames::get_singleton()->item_rect_changed);
}

void CanvasItem::set_light_mask(int p_light_mask) {
	// This and the setters below change the server's item, not its commands, so they need no
	// redraw.
	if (light_mask != p_light_mask) {
		light_mask = p_light_mask;
		VisualServer::get_singleton()->canvas_item_set_light_mask(item_rid, light_mask);
	}
}

void CanvasItem::set_modulate(const Color &p_modulate) {
	if (modulate != p_modulate) {
		modulate = p_modulate;
		VisualServer::get_singleton()->canvas_item_set_modulate(item_rid, modulate);
	}
}

void CanvasItem::set_self_modulate(const Color &p_self_modulate) {
	if (self_modulate != p_self_modulate) {
		self_modulate = p_self_modulate;
		VisualServer::get_singleton()->canvas_item_set_self_modulate(item_rid, self_modulate);
	}
}

void CanvasItem::set_draw_behind_parent(bool p_enable) {
	if (draw_behind_parent != p_enable) {
		draw_behind_parent = p_enable;
		VisualServer::get_singleton()->canvas_item_set_draw_behind_parent(item_rid, draw_behind_parent);
	}
}

void CanvasItem::set_material(const Ref<Material> &p_material) {
	material = p_material;
	// Without a material the server gets an empty RID, which takes the old one off.
	VisualServer::get_singleton()->canvas_item_set_material(item_rid, material.is_valid() ? material->get_rid() : RID());
}

Ref<Material> CanvasItem::get_material() const { return material; }

void CanvasItem::set_use_parent_material(bool p_enable) {
	use_parent_material = p_enable;
	VisualServer::get_singleton()->canvas_item_set_use_parent_material(item_rid, use_parent_material);
}
