/*
 * Carries the state of a node over to its area or body in the physics server. The constructor
 * takes the server's object and ties it to this node, notifications then send transform, space and
 * pickability, and the destructor frees it. Wherever the two kinds need different calls, is_area
 * decides. Changes to an owner's shapes are made in shapes first, and the debug meshes follow,
 * rebuilt in one deferred pass for the owners marked until then. Pointer events reach the script
 * first and the signals after it.
 */
#include "scene/3d/physics/collision_object.h"

#include "core/input/input_event.h"
#include "core/object/object_guard.h"
#include "scene/3d/drawing/mesh_instance.h"
#include "scene/meshes/array_mesh.h"
#include "scene/tree/scene_string_names.h"
#include "scene/tree/scene_tree.h"
#include "scene/worlds/world.h"

static PhysicsServer *server() { return PhysicsServer::get_singleton(); }

CollisionObject::CollisionObject(const RID &p_rid, bool p_is_area) :
		rid(p_rid), is_area(p_is_area), ray_pickable(!p_is_area), shapes(p_rid, p_is_area) {
	// Without this the node would get no NOTIFICATION_TRANSFORM_CHANGED, and the server's object
	// would stay behind when the node moves.
	set_notify_transform(true);
	if (!server()) {
		return;
	}
	if (is_area) {
		// The id leads from what the server finds back to this node.
		server()->area_attach_object_instance_id(rid, get_instance_id());
	} else {
		server()->body_attach_object_instance_id(rid, get_instance_id());
	}
}

CollisionObject::~CollisionObject() {
	// The server may be gone before the last nodes are, and then there is nothing left to free.
	if (server()) {
		server()->free(rid);
	}
}

void CollisionObject::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_ENTER_WORLD:
			// The transform goes before the space, so that the object does not appear in the world
			// at an old place.
			_send_transform();
			_send_space(get_space_rid());
			_sync_pickable();
			break;
		// An empty RID takes the object out of its space.
		case NOTIFICATION_EXIT_WORLD: _send_space(RID()); break;
		// Hiding a node only stops the pointer from finding it; its space and shapes stay as they
		// are, so it still collides.
		case NOTIFICATION_VISIBILITY_CHANGED: _sync_pickable(); break;
		case NOTIFICATION_TRANSFORM_CHANGED: _send_transform(); break;
	}
}

void CollisionObject::_send_transform() {
	if (is_area) {
		server()->area_set_transform(rid, get_global_transform());
	} else {
		server()->body_set_state(rid, PhysicsServer::BODY_STATE_TRANSFORM, get_global_transform());
	}
}

void CollisionObject::_send_space(const RID &p_space) {
	if (is_area) {
		server()->area_set_space(rid, p_space);
	} else {
		server()->body_set_space(rid, p_space);
	}
}

void CollisionObject::_sync_pickable() {
	// Visibility in the tree means nothing yet, and entering the world sends the value anyway.
	if (!is_inside_tree()) {
		return;
	}
	const bool is_picked = ray_pickable && is_visible_in_tree();
	if (is_area) {
		server()->area_set_ray_pickable(rid, is_picked);
	} else {
		server()->body_set_ray_pickable(rid, is_picked);
	}
}

void CollisionObject::set_ray_pickable(bool p_ray_pickable) {
	ray_pickable = p_ray_pickable;
	_sync_pickable();
}

// Shapes, and the meshes that show them.

void CollisionObject::remove_shape_owner(uint32_t p_owner) {
	shapes.remove(p_owner);
	// With no shapes left to show, the meshes can go at once instead of waiting for the deferred
	// pass.
	_free_debug_shapes(p_owner);
}

void CollisionObject::shape_owner_set_transform(uint32_t p_owner, const Transform &p_transform) {
	shapes.set_transform(p_owner, p_transform);
	_mark_owner_for_debug(p_owner);
}

void CollisionObject::shape_owner_set_disabled(uint32_t p_owner, bool p_disabled) {
	shapes.set_disabled(p_owner, p_disabled);
	_mark_owner_for_debug(p_owner);
}

void CollisionObject::shape_owner_add_shape(uint32_t p_owner, const Ref<Shape> &p_shape) {
	shapes.add_shape(p_owner, p_shape);
	_mark_owner_for_debug(p_owner);
}

void CollisionObject::shape_owner_remove_shape(uint32_t p_owner, int p_shape) {
	shapes.remove_shape(p_owner, p_shape);
	_mark_owner_for_debug(p_owner);
}

void CollisionObject::shape_owner_clear_shapes(uint32_t p_owner) {
	shapes.clear_shapes(p_owner);
	_free_debug_shapes(p_owner);
}

void CollisionObject::_mark_owner_for_debug(uint32_t p_owner) {
	if (!is_inside_tree() || !get_tree()->is_debugging_collisions_hint()) {
		return;
	}
	// Only the first mark queues a call. Adding three shapes to one owner in a row leaves one id
	// in the set and one call, and the meshes are built once.
	if (debug_owners_pending.empty()) {
		call_deferred("_update_debug_shapes");
	}
	debug_owners_pending.insert(p_owner);
}

void CollisionObject::_free_debug_shapes(uint32_t p_owner) {
	auto *E = debug_shapes.find(p_owner);
	if (!E) {
		return;
	}
	for (const ObjectID id : E->value()) {
		// The meshes are kept as ids because other code may have freed them, and a freed one is no
		// longer found.
		if (Node *node = cast_to<Node>(ObjectDB::get_instance(id))) {
			node->queue_free();
		}
	}
	debug_shapes.erase(E);
}

void CollisionObject::_update_debug_shapes() {
	// The set has to be empty from here on, since _mark_owner_for_debug() queues the next call
	// only when it finds it so.
	const Set<uint32_t> owners = std::move(debug_owners_pending);
	for (const uint32_t owner : owners) {
		_free_debug_shapes(owner);
		// The owner may have been removed since it was marked. A disabled one loses its old meshes
		// above and gets no new ones.
		if (!shapes.has(owner) || shapes.is_disabled(owner)) {
			continue;
		}
		for (int i = 0; i < shapes.get_shape_count(owner); ++i) {
			MeshInstance *mesh = memnew(MeshInstance);
			mesh->set_transform(shapes.get_transform(owner));
			mesh->set_mesh(shapes.get_shape(owner, i)->get_debug_mesh());
			mesh->set_outline_disabled(true);
			// The id is noted so that the next pass can free this mesh before it builds another.
			debug_shapes[owner].push_back(mesh->get_instance_id());
			add_child(mesh);
			// This object may have left the tree since the call was queued, and then its new child
			// is not in the tree either.
			if (mesh->is_inside_tree()) {
				mesh->force_update_transform();
			}
		}
	}
}

// Input.

void CollisionObject::_input_event(
		Node *p_camera, const Ref<InputEvent> &p_input_event, const Vector3 &p_pos, const Vector3 &p_normal, int p_shape) {
	// The script may free this object or the camera. If this object is gone no signal is sent, and
	// if only the camera is gone the signal carries null in its place.
	const ObjectGuard guard(this), camera_guard(p_camera);
	if (ScriptInstance *instance = get_script_instance()) {
		instance->call(SceneStringNames::get_singleton()->_input_event, p_camera, p_input_event, p_pos, p_normal, p_shape);
	}
	if (guard) {
		emit_signal(
				SceneStringNames::get_singleton()->input_event, camera_guard ? p_camera : nullptr, p_input_event, p_pos, p_normal, p_shape);
	}
}

void CollisionObject::_mouse_enter() {
	// As with input events, the script may free the object, so the guard is asked before the
	// signal is sent.
	const ObjectGuard guard(this);
	if (ScriptInstance *instance = get_script_instance()) {
		instance->call(SceneStringNames::get_singleton()->_mouse_enter);
	}
	if (guard) {
		emit_signal(SceneStringNames::get_singleton()->mouse_entered);
	}
}

void CollisionObject::_mouse_exit() {
	const ObjectGuard guard(this);
	if (ScriptInstance *instance = get_script_instance()) {
		instance->call(SceneStringNames::get_singleton()->_mouse_exit);
	}
	if (guard) {
		emit_signal(SceneStringNames::get_singleton()->mouse_exited);
	}
}

String CollisionObject::get_configuration_warning() const {
	const String warning = Spatial::get_configuration_warning();
	return shapes.empty() && !warning.empty() ? warning + "\n\n" : warning;
}

void CollisionObject::_bind_methods() {
	ClassDB::bind_method({ "set_ray_pickable", "ray_pickable" }, &CollisionObject::set_ray_pickable);
	ClassDB::bind_method({ "is_ray_pickable" }, &CollisionObject::is_ray_pickable);
	ClassDB::bind_method({ "set_capture_input_on_drag", "enable" }, &CollisionObject::set_capture_input_on_drag);
	ClassDB::bind_method({ "get_capture_input_on_drag" }, &CollisionObject::get_capture_input_on_drag);
	ClassDB::bind_method({ "get_rid" }, &CollisionObject::get_rid);
	bind_shape_owner_settings<CollisionObject>();
	bind_shape_owner_shapes<CollisionObject>();
	// call_deferred() finds the method by this name.
	ClassDB::bind_method({ "_update_debug_shapes" }, &CollisionObject::_update_debug_shapes);

	// The arguments must stay in the order in which _input_event() sends them.
	BIND_SIGNAL(MethodInfo("input_event", PropertyInfo(Variant::OBJECT, "camera", PROPERTY_HINT_RESOURCE_TYPE, "Node"),
			PropertyInfo(Variant::OBJECT, "event", PROPERTY_HINT_RESOURCE_TYPE, "InputEvent"),
			PropertyInfo(Variant::VECTOR3, "click_position"), PropertyInfo(Variant::VECTOR3, "click_normal"),
			PropertyInfo(Variant::INT, "shape_idx")));
	BIND_SIGNAL(MethodInfo("mouse_entered"));
	BIND_SIGNAL(MethodInfo("mouse_exited"));

	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "input_ray_pickable"), "set_ray_pickable", "is_ray_pickable");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "input_capture_on_drag"), "set_capture_input_on_drag", "get_capture_input_on_drag");
}
