// The base of everything that lives in the plane of a viewport: 2D nodes and controls. It chains the local transforms of its
// ancestors to a global one, and passes visibility on.
//
// An item counts from its parent when that is an item, too, unless it is set as top-level. Global transforms are worked out when
// they are asked for. Who wants to hear of changes gets NOTIFICATION_TRANSFORM_CHANGED from the tree, once however often things
// moved, and not again before somebody has asked for the new transform.
#pragma once

#include "core/math/transform_2d.h"
#include "scene/tree/node.h"

class CanvasLayer;
class World2D;

class CanvasItem : public Node {
	OBJECT_CLASS(CanvasItem, Node);

	// Those in the tree, in the order in which they came.
	List<CanvasItem *> child_items;
	List<CanvasItem *>::Element *child_entry = nullptr;
	// Whose canvas the item is on; null for the viewport's own.
	CanvasLayer *enclosing_layer = nullptr;
	mutable Transform2D global_transform_cache;
	// The descendants' are stale, too, then.
	mutable bool global_transform_stale = true;
	bool visible = true;
	bool as_toplevel = false;
	bool transform_notify_blocked = false;
	bool transform_notify_enabled = false;
	bool local_transform_notify_enabled = false;

	void _enter_canvas();
	void _exit_canvas();
	void _propagate_visibility(bool p_visible);
	void _propagate_transform_dirty();

protected:
	static void _bind_methods();
	void _notification(int p_what);

	// For subclasses, after each change of their local transform.
	void announce_transform_change();

public:
	enum {
		NOTIFICATION_DRAW = 30,
		NOTIFICATION_VISIBILITY_CHANGED = 31,
		NOTIFICATION_ENTER_CANVAS = 32,
		NOTIFICATION_EXIT_CANVAS = 33,
		// At once, to those that asked for it.
		NOTIFICATION_LOCAL_TRANSFORM_CHANGED = 35,
	};

	// Null for an item that starts a chain of its own.
	CanvasItem *get_parent_item() const;
	void set_as_toplevel(bool p_enable);
	bool is_set_as_toplevel() const { return as_toplevel; }

	void show();
	void hide();
	void set_visible(bool p_visible);
	bool is_visible() const { return visible; }
	bool is_visible_in_tree() const;

	virtual Transform2D get_transform() const = 0;
	virtual Transform2D get_global_transform() const;
	// With the canvas's own transform: where the item is in its viewport.
	virtual Transform2D get_global_transform_with_canvas() const;
	Transform2D get_canvas_transform() const;
	Transform2D get_viewport_transform() const;
	Rect2 get_viewport_rect() const;
	Ref<World2D> get_world_2d() const;
	RID get_canvas() const;

	void set_notify_transform(bool p_enable);
	bool is_transform_notification_enabled() const { return transform_notify_enabled; }
	void set_notify_local_transform(bool p_enable) { local_transform_notify_enabled = p_enable; }
	bool is_local_transform_notification_enabled() const { return local_transform_notify_enabled; }
	void set_transform_notify_blocked(bool p_blocked) { transform_notify_blocked = p_blocked; }
	void force_update_transform();
};
