/*
 * Makes and frees the server's joint between two bodies named by node paths. One routine in the
 * base does the making: it frees the old joint, looks up the bodies, works out where the joint
 * sits on each, and lets the subclass create its kind of joint from those two places. Being ready,
 * coming back into the tree and changes of the paths or the collision setting all lead there.
 * Other settings are stored, and some are also sent to a joint that exists. The body ids and
 * mounts outlive the joint, so that a returning node can tie it as before.
 */
#include "scene/2d/physics/joints_2d.h"

#include "scene/physics/joint_bodies.h"
#include "scene/tree/scene_string_names.h"
#include "scene/tree/scene_tree.h"

static Physics2DServer *server() { return Physics2DServer::get_singleton(); }

// On the first entry POST_ENTER_TREE comes before READY, and was_ready keeps it from making the
// joint then. On later entries READY doesn't come again, so POST_ENTER_TREE does the work and asks
// for the old mounts.
void Joint2D::_notification(int p_what) {
	if (p_what == NOTIFICATION_READY) {
		was_ready = true;
		_update_joint();
	} else if (p_what == NOTIFICATION_POST_ENTER_TREE && was_ready) {
		_update_joint(true);
	} else if (p_what == NOTIFICATION_EXIT_TREE) {
		_free_joint();
	}
}

bool Joint2D::_is_drawn(int p_what) const {
	return p_what == NOTIFICATION_DRAW && is_inside_tree() && get_tree()->is_debugging_collisions_hint();
}

// Does nothing without a joint, so it may be called twice, as when a body and the joint leave the
// tree together. The ids are kept on purpose: _update_joint() compares them when the node comes
// back.
void Joint2D::_free_joint() {
	if (!joint_rid.is_valid()) {
		return;
	}
	// Bodies are remembered by their ids: they may have another path by now.
	for (const ObjectID id : body_ids) {
		if (Object *body = ObjectDB::get_instance(id)) {
			body->disconnect(SceneStringNames::get_singleton()->tree_exiting, this, "_body_exit_tree");
		}
	}
	// The server is told through the joint, so this has to come before the joint is freed. It lets
	// the bodies collide again.
	if (disable_collision) {
		server()->joint_disable_collisions_between_bodies(joint_rid, false);
	}
	server()->free(joint_rid);
	joint_rid = RID();
}

// When place_joint_bodies() returns false everything stays as it is, an existing joint included.
// Past that point the old joint is gone, and a missing body or the same body twice leaves the node
// without one.
void Joint2D::_update_joint(bool p_comes_back) {
	if (!place_joint_bodies<PhysicsBody2D>(this, node_a, node_b)) {
		return;
	}
	_free_joint();
	if (!is_inside_tree()) {
		return;
	}
	PhysicsBody2D *body_a = cast_to<PhysicsBody2D>(get_node_or_null(node_a));
	PhysicsBody2D *body_b = cast_to<PhysicsBody2D>(get_node_or_null(node_b));
	update_configuration_warning();
	if (!body_a || !body_b || body_a == body_b) {
		return;
	}
	const Transform2D place = get_global_transform();
	const Transform2D place_a = body_a->get_global_transform(), place_b = body_b->get_global_transform();
	// The old mounts count only if both bodies are the same, in the same order. Otherwise they are
	// measured anew: with the joint at (100, 0) and an unrotated body A at (80, 0), the mount is
	// (20, 0). If A stands at (200, 0) when the node comes back, the joint is put at (220, 0) on
	// it, wherever the node itself is.
	const bool is_mounted = p_comes_back && body_ids[0] == body_a->get_instance_id() && body_ids[1] == body_b->get_instance_id();
	if (!is_mounted) {
		mounts[0] = place_a.affine_inverse() * place;
		mounts[1] = place_b.affine_inverse() * place;
	}
	body_ids[0] = body_a->get_instance_id();
	body_ids[1] = body_b->get_instance_id();
	const RID joint =
			_make_server_joint(body_a, is_mounted ? place_a * mounts[0] : place, body_b, is_mounted ? place_b * mounts[1] : place);
	// A refused joint leaves joint_rid empty and connects no signals, which fits _free_joint(): a
	// valid RID means there are connections to undo.
	FAIL_IF(!joint.is_valid(), "Failed to configure the joint.");
	joint_rid = joint;
	server()->joint_set_param(joint_rid, Physics2DServer::JOINT_PARAM_BIAS, bias);
	body_a->connect(SceneStringNames::get_singleton()->tree_exiting, this, "_body_exit_tree");
	body_b->connect(SceneStringNames::get_singleton()->tree_exiting, this, "_body_exit_tree");
	server()->joint_disable_collisions_between_bodies(joint_rid, disable_collision);
}

void Joint2D::_set_node(NodePath &r_path, const NodePath &p_node) {
	if (r_path != p_node) {
		r_path = p_node;
		_update_joint();
	}
}

// Without a joint the value is only stored; _update_joint() sends it to the next one.
void Joint2D::set_bias(float p_bias) {
	bias = p_bias;
	if (joint_rid.is_valid()) {
		server()->joint_set_param(joint_rid, Physics2DServer::JOINT_PARAM_BIAS, bias);
	}
}

void Joint2D::set_exclude_nodes_from_collision(bool p_enable) {
	if (disable_collision != p_enable) {
		// The joint has to go while the old value still stands, since _free_joint() reads it to
		// decide whether the bodies must be allowed to collide again. The new joint is measured
		// from where the node is now, not from the old mounts.
		_free_joint();
		disable_collision = p_enable;
		_update_joint();
	}
}

void Joint2D::_bind_methods() {
	// Bound only so that the tree_exiting connections can find it by name.
	ClassDB::bind_method({ "_body_exit_tree" }, &Joint2D::_body_exit_tree);
	ClassDB::bind_method({ "set_node_a", "node" }, &Joint2D::set_node_a);
	ClassDB::bind_method({ "get_node_a" }, &Joint2D::get_node_a);
	ClassDB::bind_method({ "set_node_b", "node" }, &Joint2D::set_node_b);
	ClassDB::bind_method({ "get_node_b" }, &Joint2D::get_node_b);
	ClassDB::bind_method({ "set_bias", "bias" }, &Joint2D::set_bias);
	ClassDB::bind_method({ "get_bias" }, &Joint2D::get_bias);
	ClassDB::bind_method({ "set_exclude_nodes_from_collision", "enable" }, &Joint2D::set_exclude_nodes_from_collision);
	ClassDB::bind_method({ "get_exclude_nodes_from_collision" }, &Joint2D::get_exclude_nodes_from_collision);

	BIND_PROPERTY(
			PropertyInfo(Variant::NODE_PATH, "node_a", PROPERTY_HINT_NODE_PATH_VALID_TYPES, "PhysicsBody2D"), "set_node_a", "get_node_a");
	BIND_PROPERTY(
			PropertyInfo(Variant::NODE_PATH, "node_b", PROPERTY_HINT_NODE_PATH_VALID_TYPES, "PhysicsBody2D"), "set_node_b", "get_node_b");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "bias", PROPERTY_HINT_RANGE, "0,0.9,0.001"), "set_bias", "get_bias");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "disable_collision"), "set_exclude_nodes_from_collision", "get_exclude_nodes_from_collision");
}

// Pin joint.

void PinJoint2D::_notification(int p_what) {
	if (_is_drawn(p_what)) {
		_draw_bar(Vector2(-10, 0), Vector2(10, 0));
		_draw_bar(Vector2(0, -10), Vector2(0, 10));
	}
}

// A pin has a single point, taken from body A's place. If the bodies have moved apart by the time
// a joint comes back, the place on body B has no say. Softness is sent here because a new joint
// doesn't know it yet.
RID PinJoint2D::_make_server_joint(
		const PhysicsBody2D *p_body_a, const Transform2D &p_place_a, const PhysicsBody2D *p_body_b, const Transform2D &) {
	const RID joint = server()->pin_joint_create(p_place_a.get_origin(), p_body_a->get_rid(), p_body_b->get_rid());
	if (joint.is_valid()) {
		server()->pin_joint_set_param(joint, 0, softness);
	}
	return joint;
}

void PinJoint2D::set_softness(float p_softness) {
	softness = p_softness;
	update();
	if (get_joint().is_valid()) {
		server()->pin_joint_set_param(get_joint(), 0, softness);
	}
}

void PinJoint2D::_bind_methods() {
	ClassDB::bind_method({ "set_softness", "softness" }, &PinJoint2D::set_softness);
	ClassDB::bind_method({ "get_softness" }, &PinJoint2D::get_softness);

	BIND_PROPERTY(PropertyInfo(Variant::REAL, "softness", PROPERTY_HINT_EXP_RANGE, "0.00,16,0.01"), "set_softness", "get_softness");
}

// Groove joint.

void GrooveJoint2D::_notification(int p_what) {
	// In the node's own coordinates: a bar at each end of the groove, the groove between them, and
	// a paler bar where body B starts.
	if (_is_drawn(p_what)) {
		_draw_bar(Vector2(-10, 0), Vector2(10, 0));
		_draw_bar(Vector2(-10, length), Vector2(10, length));
		_draw_bar(Vector2(), Vector2(0, length));
		draw_line(Vector2(-10, initial_offset), Vector2(10, initial_offset), Color(0.8f, 0.8f, 0.9f, 0.5f), 5);
	}
}

// The groove's ends come from body A's place and the anchor from body B's. With the default
// numbers and both places at (100, 0), unrotated, the groove runs from (100, 0) to (100, 50) and B
// is held at (100, 25).
RID GrooveJoint2D::_make_server_joint(
		const PhysicsBody2D *p_body_a, const Transform2D &p_place_a, const PhysicsBody2D *p_body_b, const Transform2D &p_place_b) {
	return server()->groove_joint_create(p_place_a.get_origin(), p_place_a.xform(Vector2(0, length)),
			p_place_b.xform(Vector2(0, initial_offset)), p_body_a->get_rid(), p_body_b->get_rid());
}

void GrooveJoint2D::set_length(float p_length) {
	length = p_length;
	update();
}

void GrooveJoint2D::set_initial_offset(float p_initial_offset) {
	initial_offset = p_initial_offset;
	update();
}

void GrooveJoint2D::_bind_methods() {
	ClassDB::bind_method({ "set_length", "length" }, &GrooveJoint2D::set_length);
	ClassDB::bind_method({ "get_length" }, &GrooveJoint2D::get_length);
	ClassDB::bind_method({ "set_initial_offset", "offset" }, &GrooveJoint2D::set_initial_offset);
	ClassDB::bind_method({ "get_initial_offset" }, &GrooveJoint2D::get_initial_offset);

	BIND_PROPERTY(PropertyInfo(Variant::REAL, "length", PROPERTY_HINT_EXP_RANGE, "1,65535,1"), "set_length", "get_length");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "initial_offset", PROPERTY_HINT_EXP_RANGE, "1,65535,1"), "set_initial_offset",
			"get_initial_offset");
}

// Damped spring joint.

void DampedSpringJoint2D::_notification(int p_what) {
	if (_is_drawn(p_what)) {
		_draw_bar(Vector2(-10, 0), Vector2(10, 0));
		_draw_bar(Vector2(-10, length), Vector2(10, length));
		_draw_bar(Vector2(), Vector2(0, length));
	}
}

RID DampedSpringJoint2D::_make_server_joint(
		const PhysicsBody2D *p_body_a, const Transform2D &p_place_a, const PhysicsBody2D *p_body_b, const Transform2D &p_place_b) {
	// One end is fixed at the origin of A's place, the other at the far end of the spring in B's
	// place.
	const RID joint = server()->damped_spring_joint_create(
			p_place_a.get_origin(), p_place_b.xform(Vector2(0, length)), p_body_a->get_rid(), p_body_b->get_rid());
	if (joint.is_valid()) {
		// The bodies of a joint that comes back may have stretched it.
		const real_t own_length = p_place_a.basis_xform(Vector2(0, length)).length();
		// Left at 0, the rest length is the spring's length as A's place scales it, so 50 at a
		// scale of 2 gives 100. It is not the distance between the anchors: if B has moved 30
		// further away, an unscaled spring of 50 comes back stretched to 80 and pulls.
		server()->damped_string_joint_set_param(
				joint, Physics2DServer::DAMPED_STRING_REST_LENGTH, rest_length != 0 ? rest_length : own_length);
		server()->damped_string_joint_set_param(joint, Physics2DServer::DAMPED_STRING_STIFFNESS, stiffness);
		server()->damped_string_joint_set_param(joint, Physics2DServer::DAMPED_STRING_DAMPING, damping);
	}
	return joint;
}

// The stored and the sent value are separate because a rest length of 0 is kept as 0 while the
// server is given a real length: with a length of 50, 0 is stored and 50 is sent. Without a joint
// the value waits for _make_server_joint().
void DampedSpringJoint2D::_change(float &r_member, float p_value, Physics2DServer::DampedStringParam p_param, float p_sent) {
	r_member = p_value;
	update();
	if (get_joint().is_valid()) {
		server()->damped_string_joint_set_param(get_joint(), p_param, p_sent);
	}
}

// Only the drawing follows at once, since the length fixes the anchor on body B, which is given
// when the joint is created.
void DampedSpringJoint2D::set_length(float p_length) {
	length = p_length;
	update();
}

void DampedSpringJoint2D::set_rest_length(float p_rest_length) {
	_change(rest_length, p_rest_length, Physics2DServer::DAMPED_STRING_REST_LENGTH, p_rest_length != 0 ? p_rest_length : length);
}

void DampedSpringJoint2D::set_stiffness(float p_stiffness) {
	_change(stiffness, p_stiffness, Physics2DServer::DAMPED_STRING_STIFFNESS, p_stiffness);
}

void DampedSpringJoint2D::set_damping(float p_damping) { _change(damping, p_damping, Physics2DServer::DAMPED_STRING_DAMPING, p_damping); }

void DampedSpringJoint2D::_bind_methods() {
	ClassDB::bind_method({ "set_length", "length" }, &DampedSpringJoint2D::set_length);
	ClassDB::bind_method({ "get_length" }, &DampedSpringJoint2D::get_length);
	ClassDB::bind_method({ "set_rest_length", "rest_length" }, &DampedSpringJoint2D::set_rest_length);
	ClassDB::bind_method({ "get_rest_length" }, &DampedSpringJoint2D::get_rest_length);
	ClassDB::bind_method({ "set_stiffness", "stiffness" }, &DampedSpringJoint2D::set_stiffness);
	ClassDB::bind_method({ "get_stiffness" }, &DampedSpringJoint2D::get_stiffness);
	ClassDB::bind_method({ "set_damping", "damping" }, &DampedSpringJoint2D::set_damping);
	ClassDB::bind_method({ "get_damping" }, &DampedSpringJoint2D::get_damping);

	BIND_PROPERTY(PropertyInfo(Variant::REAL, "length", PROPERTY_HINT_EXP_RANGE, "1,65535,1"), "set_length", "get_length");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "rest_length", PROPERTY_HINT_EXP_RANGE, "0,65535,1"), "set_rest_length", "get_rest_length");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "stiffness", PROPERTY_HINT_EXP_RANGE, "0.1,64,0.1"), "set_stiffness", "get_stiffness");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "damping", PROPERTY_HINT_EXP_RANGE, "0.01,16,0.01"), "set_damping", "get_damping");
}
