/*
 * Keeps one area or body of the 2D physics server in step with a scene node. State flows from the
 * node to the server: notifications about the tree, the canvas, visibility and movement each end
 * in a server call on the same RID, and is_area decides whether the area or the body form of that
 * call is used. Pointer events flow the other way, first to the node's script and then out as
 * signals. The server object lives as long as the node, in or out of the tree; leaving the tree
 * only takes it out of its space.
 */
#include "scene/2d/physics/collision_object_2d.h"

#include "core/input/input_event.h"
#include "core/object/object_guard.h"
#include "core/script/script_language.h"
#include "scene/tree/scene_string_names.h"
#include "scene/worlds/world_2d.h"
#include "servers/physics_2d/physics_2d_server.h"

// The server object carries the node's instance id, so that what the server finds can be led back
// to the node. Transform notifications have to be asked for: without them _notification() would
// not hear of a move.
CollisionObject2D::CollisionObject2D(const RID &p_rid, bool p_is_area) : rid(p_rid), is_area(p_is_area), shapes(p_rid, p_is_area) {
	set_notify_transform(true);
	if (Physics2DServer *server = Physics2DServer::get_singleton()) {
		if (is_area) {
			server->area_attach_object_instance_id(rid, get_instance_id());
		} else {
			server->body_attach_object_instance_id(rid, get_instance_id());
		}
	}
}

// The RID is owned here, so copies handed out by get_rid() are dead once the node is gone.
CollisionObject2D::~CollisionObject2D() {
	if (Physics2DServer *server = Physics2DServer::get_singleton()) {
		server->free(rid);
	}
}

void CollisionObject2D::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_ENTER_TREE:
			if (!is_inside_tree()) {
				break;
			}
			// The transform goes before the space, so that the object joins the space where the
			// node is and not at an older place. The pickable state is sent here too, since
			// changes made outside the tree were stored but not sent.
			_update_transform();
			_set_space(get_world_2d()->get_space());
			_update_server_pickable();
			break;
		case NOTIFICATION_VISIBILITY_CHANGED: _update_server_pickable(); break;
		case NOTIFICATION_ENTER_CANVAS: _send_canvas(get_canvas_layer_id()); break;
		case NOTIFICATION_EXIT_CANVAS: _send_canvas(0); break;
		case NOTIFICATION_EXIT_TREE: _set_space(RID()); break;
		case NOTIFICATION_TRANSFORM_CHANGED:
			if (!ignore_transform_changes) {
				_update_transform();
			}
			break;
	}
}

void CollisionObject2D::_set_space(const RID &p_space) {
	if (is_area) {
		Physics2DServer::get_singleton()->area_set_space(rid, p_space);
	} else {
		Physics2DServer::get_singleton()->body_set_space(rid, p_space);
	}
}

void CollisionObject2D::_send_canvas(ObjectID p_canvas) {
	if (is_area) {
		Physics2DServer::get_singleton()->area_attach_canvas_instance_id(rid, p_canvas);
	} else {
		Physics2DServer::get_singleton()->body_attach_canvas_instance_id(rid, p_canvas);
	}
}

void CollisionObject2D::set_pickable(bool p_enabled) {
	if (pickable != p_enabled) {
		pickable = p_enabled;
		_update_server_pickable();
	}
}

// What the server gets is the wish and the visibility together: a hidden node with pickable set is
// sent as false, and the member stays true, so that showing the node again sends true.
void CollisionObject2D::_update_server_pickable() {
	if (!is_inside_tree()) {
		return;
	}
	const bool is_picked = pickable && is_visible_in_tree();
	if (is_area) {
		Physics2DServer::get_singleton()->area_set_pickable(rid, is_picked);
	} else {
		Physics2DServer::get_singleton()->body_set_pickable(rid, is_picked);
	}
}

// The script may free this node or the viewport during the call. The guards notice that: with the
// node gone no signal is sent, and with only the viewport gone the signal carries null in its
// place.
void CollisionObject2D::_input_event(Node *p_viewport, const Ref<InputEvent> &p_event, int p_shape_idx) {
	const ObjectGuard guard(this), viewport_guard(p_viewport);
	if (ScriptInstance *instance = get_script_instance()) {
		instance->call("_input_event", p_viewport, p_event, p_shape_idx);
	}
	if (guard) {
		emit_signal("input_event", viewport_guard ? p_viewport : nullptr, p_event, p_shape_idx);
	}
}

void CollisionObject2D::_mouse_enter() {
	const ObjectGuard guard(this);
	if (ScriptInstance *instance = get_script_instance()) {
		instance->call(SceneStringNames::get_singleton()->_mouse_enter);
	}
	if (guard) {
		emit_signal(SceneStringNames::get_singleton()->mouse_entered);
	}
}

void CollisionObject2D::_mouse_exit() {
	const ObjectGuard guard(this);
	if (ScriptInstance *instance = get_script_instance()) {
		instance->call(SceneStringNames::get_singleton()->_mouse_exit);
	}
	if (guard) {
		emit_signal(SceneStringNames::get_singleton()->mouse_exited);
	}
}

void CollisionObject2D::_update_transform() {
	if (is_area) {
		Physics2DServer::get_singleton()->area_set_transform(rid, get_global_transform());
	} else {
		Physics2DServer::get_singleton()->body_set_state(rid, Physics2DServer::BODY_STATE_TRANSFORM, get_global_transform());
	}
}

// Turning it off sends nothing by itself; the server hears of the node's place at the next change.
void CollisionObject2D::set_ignore_transform_changes(bool p_ignore) {
	ignore_transform_changes = p_ignore;
	if (!p_ignore && is_inside_tree()) {
		// A stale transform would not tell of the next change.
		get_global_transform();
	}
}

String CollisionObject2D::get_configuration_warning() const {
	const String warning = Node2D::get_configuration_warning();
	return shapes.empty() && !warning.empty() ? warning + "\n\n" : warning;
}

void CollisionObject2D::_bind_methods() {
	ClassDB::bind_method({ "get_rid" }, &CollisionObject2D::get_rid);
	ClassDB::bind_method({ "set_pickable", "enabled" }, &CollisionObject2D::set_pickable);
	ClassDB::bind_method({ "is_pickable" }, &CollisionObject2D::is_pickable);
	bind_shape_owner_settings<CollisionObject2D>();
	ClassDB::bind_method(
			{ "shape_owner_set_one_way_collision", "owner_id", "enable" }, &CollisionObject2D::shape_owner_set_one_way_collision);
	ClassDB::bind_method(
			{ "is_shape_owner_one_way_collision_enabled", "owner_id" }, &CollisionObject2D::is_shape_owner_one_way_collision_enabled);
	ClassDB::bind_method({ "shape_owner_set_one_way_collision_margin", "owner_id", "margin" },
			&CollisionObject2D::shape_owner_set_one_way_collision_margin);
	ClassDB::bind_method(
			{ "get_shape_owner_one_way_collision_margin", "owner_id" }, &CollisionObject2D::get_shape_owner_one_way_collision_margin);
	bind_shape_owner_shapes<CollisionObject2D>();

	BIND_SIGNAL(MethodInfo("input_event", PropertyInfo(Variant::OBJECT, "viewport", PROPERTY_HINT_RESOURCE_TYPE, "Node"),
			PropertyInfo(Variant::OBJECT, "event", PROPERTY_HINT_RESOURCE_TYPE, "InputEvent"), PropertyInfo(Variant::INT, "shape_idx")));
	BIND_SIGNAL(MethodInfo("mouse_entered"));
	BIND_SIGNAL(MethodInfo("mouse_exited"));

	// The prefix is cut from the names shown in the group, so input_pickable appears as
	// "pickable". The empty group at the end closes it, so that properties bound later don't fall
	// into it.
	BIND_GROUP("Pickable", "input_");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "input_pickable"), "set_pickable", "is_pickable");
	BIND_GROUP("", "");
}
