/*
 * Ties a joint node to one joint on the physics server, between two bodies or between a body and
 * the world. Joint looks up the bodies, remembers where the node sits on them, derives the joint's
 * frames from that and builds or frees the server joint as nodes and tree change. The derived
 * classes create their own kind of joint in _build_joint and send it their stored settings. Their
 * setters store a value first and send it only while a joint exists, so what is set earlier
 * arrives with the next build.
 */
#include "scene/3d/physics/joints.h"

#include "core/engine/engine.h"
#include "scene/physics/joint_bodies.h"
#include "scene/tree/scene_string_names.h"

// Fetches the singleton at each use, so no pointer to it is kept here.
static PhysicsServer *server() { return PhysicsServer::get_singleton(); }

// Keeps the server joint alive only while the node is in the tree. The first build waits for
// ready, when the nodes that enter together with this one can be found by their paths.
void Joint::_notification(int p_what) {
	if (p_what == NOTIFICATION_READY) {
		// Before this is set, NOTIFICATION_POST_ENTER_TREE builds nothing, which leaves the first
		// build to ready.
		was_ready = true;
		_update_joint();
	} else if (p_what == NOTIFICATION_POST_ENTER_TREE && was_ready) {
		// Ready doesn't come again by itself on a later entry. The mounts are kept, so the joint
		// returns to its old places on the bodies even if they have moved against each other
		// since.
		_update_joint(true);
	} else if (p_what == NOTIFICATION_TRANSFORM_CHANGED && _was_placed_with_body()) {
		// This build renews frame_made and place_on_body, so a further move in the same physics
		// frame is compared with the new state.
		_update_joint(true);
	} else if (p_what == NOTIFICATION_EXIT_TREE) {
		_free_joint();
	}
}

// Scripts add a room first and place it afterwards: its doors must hang there. What moves alone, or later, doesn't change the joint.
bool Joint::_was_placed_with_body() const {
	// The two differ only if exactly one side is the world. Between two bodies nothing has to be
	// redone, since both frames are relative to bodies that were moved along.
	const bool hangs_on_world = joint.is_valid() && body_a_rid.is_valid() != body_b_rid.is_valid();
	// A joint made in physics frame 120 can follow only while the counter still says 120.
	if (!hangs_on_world || frame_made != Engine::get_singleton()->get_physics_frames()) {
		return false;
	}
	constexpr real_t MAX_ROUNDING = 0.01;
	// Only the slot of the side that has a body was filled, and the RID tells which one that is.
	const PhysicsBody *body = cast_to<PhysicsBody>(ObjectDB::get_instance(body_ids[body_a_rid.is_valid() ? 0 : 1]));
	// What counts is the node's place on the body, not in the world. A room moved by 10 takes both
	// along and leaves it unchanged; a joint moved alone by 0.5 is off by 0.5, far above the
	// limit.
	const Transform place = _make_mount(body).place;
	bool is_same = place.origin.distance_to(place_on_body.origin) < MAX_ROUNDING;
	// Comparing the axes one by one also notices turning and scaling, which leave the origin where
	// it is.
	for (int axis = 0; axis < 3; ++axis) {
		is_same &= place.basis.get_axis(axis).distance_to(place_on_body.basis.get_axis(axis)) < MAX_ROUNDING;
	}
	return is_same;
}

void Joint::_disconnect_body_signals() {
	// Bodies are remembered by their ids: they may have another path by now.
	for (ObjectID &id : body_ids) {
		// A body that has been deleted gives null here and needs no disconnecting.
		if (Object *body = ObjectDB::get_instance(id)) {
			body->disconnect(SceneStringNames::get_singleton()->tree_exiting, this, "_body_exit_tree");
		}
		// With the ids at 0 a second call finds nothing left to disconnect.
		id = 0;
	}
}

// Does nothing without a joint, so it can be called before each build and on leaving the tree
// alike.
void Joint::_free_joint() {
	if (joint.is_valid()) {
		_disconnect_body_signals();
		// Exceptions hold between two bodies and in both directions, so both are taken back. With
		// the world on one side there is no pair.
		if (body_a_rid.is_valid() && body_b_rid.is_valid()) {
			server()->body_remove_collision_exception(body_a_rid, body_b_rid);
			server()->body_remove_collision_exception(body_b_rid, body_a_rid);
		}
		server()->free(joint);
		// Cleared last, because the calls above still need the RIDs.
		joint = body_a_rid = body_b_rid = RID();
	}
}

// Replaces the server joint with one for the present nodes. With p_comes_back the remembered
// mounts are used again, provided that they belong to the same bodies; otherwise the node's
// current place on the bodies counts.
void Joint::_update_joint(bool p_comes_back) {
	// If this returns false, an existing joint stays as it is.
	if (!place_joint_bodies<PhysicsBody>(this, node_a, node_b)) {
		return;
	}
	// The old joint goes before the new bodies are checked, so a path that no longer fits doesn't
	// leave it on the former ones.
	_free_joint();
	if (!is_inside_tree()) {
		return;
	}
	// A path that leads nowhere gives null as well and so also stands for the world.
	Node *found_a = get_node_or_null(node_a);
	Node *found_b = get_node_or_null(node_b);
	PhysicsBody *body_a = cast_to<PhysicsBody>(found_a);
	PhysicsBody *body_b = cast_to<PhysicsBody>(found_b);
	// Another kind of node is a mistake, and no node is the world.
	if ((found_a && !body_a) || (found_b && !body_b) || body_a == body_b) {
		return;
	}
	// The world has no instance id and is compared as 0.
	const auto is_mounted_on = [](const Mount &p_mount, const PhysicsBody *p_body) {
		return p_mount.body == (p_body ? p_body->get_instance_id() : 0);
	};
	// One changed body renews both mounts, so that the two places always stem from the same
	// moment. This has to come before _get_place and the build, which read them.
	if (!p_comes_back || !is_mounted_on(mounts[0], body_a) || !is_mounted_on(mounts[1], body_b)) {
		mounts[0] = _make_mount(body_a);
		mounts[1] = _make_mount(body_b);
	}
	// Has to be known before _build_joint, which sends values that depend on it. It is read from
	// the place itself, since _get_frame removes the mirroring.
	mirrored = _get_place(body_a ? body_a : body_b).basis.determinant() < 0;
	// The first body passed is never null: if only B is there, it takes the first place and the
	// world the second.
	joint = body_a ? _build_joint(body_a, body_b) : _build_joint(body_b, nullptr);
	// Without a joint there is nothing to connect or to prioritise, and the RIDs and ids stay
	// empty as _free_joint left them.
	FAIL_IF(!joint.is_valid(), "Failed to configure the joint.");
	frame_made = Engine::get_singleton()->get_physics_frames();
	// Measured anew instead of copied from the mounts: after coming back, the node may sit
	// elsewhere on the body than its mount says.
	place_on_body = _make_mount(body_a ? body_a : body_b).place;
	server()->joint_set_solver_priority(joint, solver_priority);
	// The RID and id stay on the side the node names, even when B alone was passed to the server
	// as the first body. _was_placed_with_body relies on that.
	if (body_a) {
		body_a_rid = body_a->get_rid();
		body_ids[0] = body_a->get_instance_id();
		// A server joint must not outlast its bodies in the tree, so the joint listens for each of
		// them leaving.
		body_a->connect(SceneStringNames::get_singleton()->tree_exiting, this, "_body_exit_tree");
	}
	if (body_b) {
		body_b_rid = body_b->get_rid();
		body_ids[1] = body_b->get_instance_id();
		body_b->connect(SceneStringNames::get_singleton()->tree_exiting, this, "_body_exit_tree");
	}
	// Sent with each build, because a new server joint knows nothing of the setting.
	server()->joint_disable_collisions_between_bodies(joint, exclude_nodes_from_collision);
}

// Notes where the node sits in the body's own space. With a body at x 2 and the node at x 5,
// neither turned nor scaled, the place is at x 3. The world gets an empty mount.
Joint::Mount Joint::_make_mount(const PhysicsBody *p_body) const {
	if (!p_body) {
		return Mount();
	}
	return { p_body->get_instance_id(), p_body->get_global_transform().affine_inverse() * get_global_transform() };
}

// Gives the joint's place in the world as seen from one side. With the mount from x 3 and the body
// now at x 10 the result is x 13, wherever the node itself is. For the world it is the node's own
// transform.
Transform Joint::_get_place(const PhysicsBody *p_body) const {
	if (!p_body) {
		return get_global_transform();
	}
	// The two bodies always differ, so what isn't mounts[0] must be mounts[1]. If side A is the
	// world, its id of 0 matches no body.
	return p_body->get_global_transform() * mounts[p_body->get_instance_id() == mounts[0].body ? 0 : 1].place;
}

// Gives the frame the server needs for one side: without scale, right-handed, and in the body's
// space or, for the world, in global coordinates.
Transform Joint::_get_frame(const PhysicsBody *p_body) const {
	Transform place = _get_place(p_body).orthonormalized();
	// A node scaled by -1 along x still has a determinant of -1 after orthonormalizing. Negating
	// all three axes makes it 1, but also turns the directions along them round; the joints with
	// linear limits make up for that by is_mirrored().
	place.basis *= place.basis.determinant() < 0 ? -1 : 1;
	return p_body ? p_body->get_global_transform().affine_inverse() * place : place;
}

// Serves both sides. An unchanged path is left out, as a rebuild would take the mounts anew and
// drop the joint's state on the server.
void Joint::_set_node(NodePath &r_path, const NodePath &p_node) {
	if (r_path != p_node) {
		r_path = p_node;
		_update_joint();
	}
}

void Joint::set_solver_priority(int p_priority) {
	solver_priority = p_priority;
	if (joint.is_valid()) {
		// The priority can be changed on a living joint, so no rebuild is needed.
		server()->joint_set_solver_priority(joint, solver_priority);
	}
}

void Joint::set_exclude_nodes_from_collision(bool p_enable) {
	if (exclude_nodes_from_collision != p_enable) {
		exclude_nodes_from_collision = p_enable;
		// A rebuild lets _free_joint take back the exceptions between the bodies before the new
		// setting is sent.
		_update_joint();
	}
}

void Joint::_bind_methods() {
	// The signal of the bodies is connected by this name, so the method must be bound.
	ClassDB::bind_method({ "_body_exit_tree" }, &Joint::_body_exit_tree);
	ClassDB::bind_method({ "set_node_a", "node" }, &Joint::set_node_a);
	ClassDB::bind_method({ "get_node_a" }, &Joint::get_node_a);
	ClassDB::bind_method({ "set_node_b", "node" }, &Joint::set_node_b);
	ClassDB::bind_method({ "get_node_b" }, &Joint::get_node_b);
	ClassDB::bind_method({ "set_solver_priority", "priority" }, &Joint::set_solver_priority);
	ClassDB::bind_method({ "get_solver_priority" }, &Joint::get_solver_priority);
	ClassDB::bind_method({ "set_exclude_nodes_from_collision", "enable" }, &Joint::set_exclude_nodes_from_collision);
	ClassDB::bind_method({ "get_exclude_nodes_from_collision" }, &Joint::get_exclude_nodes_from_collision);

	// The hint only narrows the choice in the editor. A path set by a script can lead to another
	// node, which _update_joint then turns down.
	BIND_PROPERTY(PropertyInfo(Variant::NODE_PATH, "nodes/node_a", PROPERTY_HINT_NODE_PATH_VALID_TYPES, "PhysicsBody"), "set_node_a",
			"get_node_a");
	BIND_PROPERTY(PropertyInfo(Variant::NODE_PATH, "nodes/node_b", PROPERTY_HINT_NODE_PATH_VALID_TYPES, "PhysicsBody"), "set_node_b",
			"get_node_b");
	BIND_PROPERTY(
			PropertyInfo(Variant::INT, "solver/priority", PROPERTY_HINT_RANGE, "1,8,1"), "set_solver_priority", "get_solver_priority");
	BIND_PROPERTY(
			PropertyInfo(Variant::BOOL, "collision/exclude_nodes"), "set_exclude_nodes_from_collision", "get_exclude_nodes_from_collision");
}

// A pin holds a point and lets the bodies turn freely, so only the origins of the frames are
// passed on and mirroring has no effect on them.
RID PinJoint::_build_joint(const PhysicsBody *p_body_a, const PhysicsBody *p_body_b) {
	const RID built = server()->joint_create_pin(
			p_body_a->get_rid(), _get_frame(p_body_a).origin, p_body_b ? p_body_b->get_rid() : RID(), _get_frame(p_body_b).origin);
	// Param and the server's enum are matched by number. An invalid joint skips the loop and is
	// returned for _update_joint to report.
	for (int i = 0; built.is_valid() && i < 3; ++i) {
		static_assert(int(PARAM_IMPULSE_CLAMP) == int(PhysicsServer::PIN_JOINT_IMPULSE_CLAMP));
		server()->pin_joint_set_param(built, PhysicsServer::PinJointParam(i), param_values[i]);
	}
	return built;
}

void PinJoint::set_param(Param p_param, float p_value) {
	// There are three params and no PARAM_MAX in this class, so a new one means changing this
	// number here, in the getter and in the loop of _build_joint.
	FAIL_INDEX(p_param, 3);
	param_values[p_param] = p_value;
	if (get_joint().is_valid()) {
		server()->pin_joint_set_param(get_joint(), PhysicsServer::PinJointParam(p_param), p_value);
	}
}

float PinJoint::get_param(Param p_param) const {
	FAIL_INDEX_V(p_param, 3, 0);
	return param_values[p_param];
}

void PinJoint::_bind_methods() {
	ClassDB::bind_method({ "set_param", "param", "value" }, &PinJoint::set_param);
	ClassDB::bind_method({ "get_param", "param" }, &PinJoint::get_param);

	// The last argument is the index that goes to set_param and get_param first, so one pair of
	// methods serves all three properties.
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "params/bias", PROPERTY_HINT_RANGE, "0.01,0.99,0.01"), "set_param", "get_param", PARAM_BIAS);
	BIND_PROPERTY(
			PropertyInfo(Variant::REAL, "params/damping", PROPERTY_HINT_RANGE, "0.01,8.0,0.01"), "set_param", "get_param", PARAM_DAMPING);
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "params/impulse_clamp", PROPERTY_HINT_RANGE, "0.0,64.0,0.01"), "set_param", "get_param",
			PARAM_IMPULSE_CLAMP);

	BIND_ENUM_CONSTANT(PARAM_BIAS);
	BIND_ENUM_CONSTANT(PARAM_DAMPING);
	BIND_ENUM_CONSTANT(PARAM_IMPULSE_CLAMP);
}

// The settings go out unchanged even for a mirrored place: a hinge only turns, and negating all
// three axes leaves a rotation as it is.
RID HingeJoint::_build_joint(const PhysicsBody *p_body_a, const PhysicsBody *p_body_b) {
	const RID built = server()->joint_create_hinge(
			p_body_a->get_rid(), _get_frame(p_body_a), p_body_b ? p_body_b->get_rid() : RID(), _get_frame(p_body_b));
	if (built.is_valid()) {
		// Gets the new RID directly, as get_joint() doesn't return it yet.
		_send_settings(built);
	}
	return built;
}

// All of them, the flags last: Bullet takes a limit's numbers for the wish to have it, and forgets them without.
void HingeJoint::_send_settings(const RID &p_joint) const {
	for (int i = 0; i < PARAM_MAX; ++i) {
		static_assert(int(PARAM_MOTOR_MAX_IMPULSE) == int(PhysicsServer::HINGE_JOINT_MOTOR_MAX_IMPULSE));
		// A limit's angles are sent even when the limit is off; its flag then follows below and
		// has the last word.
		server()->hinge_joint_set_param(p_joint, PhysicsServer::HingeJointParam(i), param_values[i]);
	}
	for (int i = 0; i < FLAG_MAX; ++i) {
		static_assert(int(FLAG_ENABLE_MOTOR) == int(PhysicsServer::HINGE_JOINT_FLAG_ENABLE_MOTOR));
		server()->hinge_joint_set_flag(p_joint, PhysicsServer::HingeJointFlag(i), flag_values[i]);
	}
}

void HingeJoint::set_param(Param p_param, float p_value) {
	FAIL_INDEX(p_param, PARAM_MAX);
	param_values[p_param] = p_value;
	if (get_joint().is_valid()) {
		// One param alone would not do: a new upper angle could switch on a limit whose flag is
		// false. Sending all of them puts the flag after it again.
		_send_settings(get_joint());
	}
}

float HingeJoint::get_param(Param p_param) const {
	FAIL_INDEX_V(p_param, PARAM_MAX, 0);
	return param_values[p_param];
}

void HingeJoint::set_flag(Flag p_flag, bool p_enabled) {
	FAIL_INDEX(p_flag, FLAG_MAX);
	flag_values[p_flag] = p_enabled;
	if (get_joint().is_valid()) {
		// The angles have to go along, since a limit that was off may have lost them on the
		// server.
		_send_settings(get_joint());
	}
}

bool HingeJoint::get_flag(Flag p_flag) const {
	FAIL_INDEX_V(p_flag, FLAG_MAX, false);
	return flag_values[p_flag];
}

void HingeJoint::_bind_methods() {
	ClassDB::bind_method({ "set_param", "param", "value" }, &HingeJoint::set_param);
	ClassDB::bind_method({ "get_param", "param" }, &HingeJoint::get_param);
	ClassDB::bind_method({ "set_flag", "flag", "enabled" }, &HingeJoint::set_flag);
	ClassDB::bind_method({ "get_flag", "flag" }, &HingeJoint::get_flag);
	// The two angle limits have methods of their own instead of an index, as their properties use
	// another scale than the raw param.
	ClassDB::bind_method({ "_set_upper_limit", "upper_limit" }, &HingeJoint::_set_upper_limit);
	ClassDB::bind_method({ "_get_upper_limit" }, &HingeJoint::_get_upper_limit);
	ClassDB::bind_method({ "_set_lower_limit", "lower_limit" }, &HingeJoint::_set_lower_limit);
	ClassDB::bind_method({ "_get_lower_limit" }, &HingeJoint::_get_lower_limit);

	BIND_PROPERTY(PropertyInfo(Variant::REAL, "params/bias", PROPERTY_HINT_RANGE, "0.00,0.99,0.01"), "set_param", "get_param", PARAM_BIAS);
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "angular_limit/enable"), "set_flag", "get_flag", FLAG_USE_LIMIT);
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "angular_limit/upper", PROPERTY_HINT_RANGE, "-180,180,0.1"), "_set_upper_limit",
			"_get_upper_limit");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "angular_limit/lower", PROPERTY_HINT_RANGE, "-180,180,0.1"), "_set_lower_limit",
			"_get_lower_limit");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "angular_limit/bias", PROPERTY_HINT_RANGE, "0.01,0.99,0.01"), "set_param", "get_param",
			PARAM_LIMIT_BIAS);
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "angular_limit/softness", PROPERTY_HINT_RANGE, "0.01,16,0.01"), "set_param", "get_param",
			PARAM_LIMIT_SOFTNESS);
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "angular_limit/relaxation", PROPERTY_HINT_RANGE, "0.01,16,0.01"), "set_param", "get_param",
			PARAM_LIMIT_RELAXATION);
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "motor/enable"), "set_flag", "get_flag", FLAG_ENABLE_MOTOR);
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "motor/target_velocity", PROPERTY_HINT_RANGE, "-200,200,0.01,or_greater,or_lesser"),
			"set_param", "get_param", PARAM_MOTOR_TARGET_VELOCITY);
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "motor/max_impulse", PROPERTY_HINT_RANGE, "0.01,1024,0.01"), "set_param", "get_param",
			PARAM_MOTOR_MAX_IMPULSE);

	// Lets scripts name the params and flags that the indexed methods take.
	BIND_ENUM_CONSTANT(PARAM_BIAS);
	BIND_ENUM_CONSTANT(PARAM_LIMIT_UPPER);
	BIND_ENUM_CONSTANT(PARAM_LIMIT_LOWER);
	BIND_ENUM_CONSTANT(PARAM_LIMIT_BIAS);
	BIND_ENUM_CONSTANT(PARAM_LIMIT_SOFTNESS);
	BIND_ENUM_CONSTANT(PARAM_LIMIT_RELAXATION);
	BIND_ENUM_CONSTANT(PARAM_MOTOR_TARGET_VELOCITY);
	BIND_ENUM_CONSTANT(PARAM_MOTOR_MAX_IMPULSE);
	BIND_ENUM_CONSTANT(PARAM_MAX);
	BIND_ENUM_CONSTANT(FLAG_USE_LIMIT);
	BIND_ENUM_CONSTANT(FLAG_ENABLE_MOTOR);
	BIND_ENUM_CONSTANT(FLAG_MAX);
}

// Creates the slider and sends each param through _send_param, so that a mirrored place is dealt
// with in the same way as in set_param.
RID SliderJoint::_build_joint(const PhysicsBody *p_body_a, const PhysicsBody *p_body_b) {
	const RID built = server()->joint_create_slider(
			p_body_a->get_rid(), _get_frame(p_body_a), p_body_b ? p_body_b->get_rid() : RID(), _get_frame(p_body_b));
	for (int i = 0; built.is_valid() && i < PARAM_MAX; ++i) {
		_send_param(built, Param(i));
	}
	return built;
}

// Sends one param, and for a mirrored place swaps and negates the two linear limits: lower -1 and
// upper 3 arrive as lower -3 and upper 1. The angular limits stay, as turning isn't affected by
// negated axes.
void SliderJoint::_send_param(const RID &p_joint, Param p_param) const {
	static_assert(int(PARAM_MAX) == int(PhysicsServer::SLIDER_JOINT_MAX));
	const bool is_turned_round = is_mirrored() && (p_param == PARAM_LINEAR_LIMIT_UPPER || p_param == PARAM_LINEAR_LIMIT_LOWER);
	// The sum of both numbers minus one of them is the other, whichever comes first in the enum.
	const int param = is_turned_round ? PARAM_LINEAR_LIMIT_UPPER + PARAM_LINEAR_LIMIT_LOWER - p_param : p_param;
	// The stored value keeps its sign, so get_param returns what was set.
	server()->slider_joint_set_param(
			p_joint, PhysicsServer::SliderJointParam(param), is_turned_round ? -param_values[p_param] : param_values[p_param]);
}

void SliderJoint::set_param(Param p_param, float p_value) {
	FAIL_INDEX(p_param, PARAM_MAX);
	param_values[p_param] = p_value;
	if (get_joint().is_valid()) {
		// Enough for a linear limit too: under mirroring each one has its own fixed target, so the
		// other needn't be sent again.
		_send_param(get_joint(), p_param);
	}
}

float SliderJoint::get_param(Param p_param) const {
	FAIL_INDEX_V(p_param, PARAM_MAX, 0);
	return param_values[p_param];
}

void SliderJoint::_bind_methods() {
	ClassDB::bind_method({ "set_param", "param", "value" }, &SliderJoint::set_param);
	ClassDB::bind_method({ "get_param", "param" }, &SliderJoint::get_param);
	// As with the hinge, the angle limits are properties with methods of their own; the remaining
	// ones share set_param and get_param through an index.
	ClassDB::bind_method({ "_set_upper_limit_angular", "upper_limit_angular" }, &SliderJoint::_set_upper_limit_angular);
	ClassDB::bind_method({ "_get_upper_limit_angular" }, &SliderJoint::_get_upper_limit_angular);
	ClassDB::bind_method({ "_set_lower_limit_angular", "lower_limit_angular" }, &SliderJoint::_set_lower_limit_angular);
	ClassDB::bind_method({ "_get_lower_limit_angular" }, &SliderJoint::_get_lower_limit_angular);

	BIND_PROPERTY(PropertyInfo(Variant::REAL, "linear_limit/upper_distance", PROPERTY_HINT_RANGE, "-1024,1024,0.01"), "set_param",
			"get_param", PARAM_LINEAR_LIMIT_UPPER);
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "linear_limit/lower_distance", PROPERTY_HINT_RANGE, "-1024,1024,0.01"), "set_param",
			"get_param", PARAM_LINEAR_LIMIT_LOWER);
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "linear_limit/softness", PROPERTY_HINT_RANGE, "0.01,16.0,0.01"), "set_param", "get_param",
			PARAM_LINEAR_LIMIT_SOFTNESS);
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "linear_limit/restitution", PROPERTY_HINT_RANGE, "0.01,16.0,0.01"), "set_param", "get_param",
			PARAM_LINEAR_LIMIT_RESTITUTION);
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "linear_limit/damping", PROPERTY_HINT_RANGE, "0,16.0,0.01"), "set_param", "get_param",
			PARAM_LINEAR_LIMIT_DAMPING);
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "linear_motion/softness", PROPERTY_HINT_RANGE, "0.01,16.0,0.01"), "set_param", "get_param",
			PARAM_LINEAR_MOTION_SOFTNESS);
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "linear_motion/restitution", PROPERTY_HINT_RANGE, "0.01,16.0,0.01"), "set_param", "get_param",
			PARAM_LINEAR_MOTION_RESTITUTION);
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "linear_motion/damping", PROPERTY_HINT_RANGE, "0,16.0,0.01"), "set_param", "get_param",
			PARAM_LINEAR_MOTION_DAMPING);
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "linear_ortho/softness", PROPERTY_HINT_RANGE, "0.01,16.0,0.01"), "set_param", "get_param",
			PARAM_LINEAR_ORTHOGONAL_SOFTNESS);
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "linear_ortho/restitution", PROPERTY_HINT_RANGE, "0.01,16.0,0.01"), "set_param", "get_param",
			PARAM_LINEAR_ORTHOGONAL_RESTITUTION);
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "linear_ortho/damping", PROPERTY_HINT_RANGE, "0,16.0,0.01"), "set_param", "get_param",
			PARAM_LINEAR_ORTHOGONAL_DAMPING);
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "angular_limit/upper_angle", PROPERTY_HINT_RANGE, "-180,180,0.1"), "_set_upper_limit_angular",
			"_get_upper_limit_angular");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "angular_limit/lower_angle", PROPERTY_HINT_RANGE, "-180,180,0.1"), "_set_lower_limit_angular",
			"_get_lower_limit_angular");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "angular_limit/softness", PROPERTY_HINT_RANGE, "0.01,16.0,0.01"), "set_param", "get_param",
			PARAM_ANGULAR_LIMIT_SOFTNESS);
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "angular_limit/restitution", PROPERTY_HINT_RANGE, "0.01,16.0,0.01"), "set_param", "get_param",
			PARAM_ANGULAR_LIMIT_RESTITUTION);
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "angular_limit/damping", PROPERTY_HINT_RANGE, "0,16.0,0.01"), "set_param", "get_param",
			PARAM_ANGULAR_LIMIT_DAMPING);
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "angular_motion/softness", PROPERTY_HINT_RANGE, "0.01,16.0,0.01"), "set_param", "get_param",
			PARAM_ANGULAR_MOTION_SOFTNESS);
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "angular_motion/restitution", PROPERTY_HINT_RANGE, "0.01,16.0,0.01"), "set_param",
			"get_param", PARAM_ANGULAR_MOTION_RESTITUTION);
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "angular_motion/damping", PROPERTY_HINT_RANGE, "0,16.0,0.01"), "set_param", "get_param",
			PARAM_ANGULAR_MOTION_DAMPING);
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "angular_ortho/softness", PROPERTY_HINT_RANGE, "0.01,16.0,0.01"), "set_param", "get_param",
			PARAM_ANGULAR_ORTHOGONAL_SOFTNESS);
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "angular_ortho/restitution", PROPERTY_HINT_RANGE, "0.01,16.0,0.01"), "set_param", "get_param",
			PARAM_ANGULAR_ORTHOGONAL_RESTITUTION);
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "angular_ortho/damping", PROPERTY_HINT_RANGE, "0,16.0,0.01"), "set_param", "get_param",
			PARAM_ANGULAR_ORTHOGONAL_DAMPING);

	BIND_ENUM_CONSTANT(PARAM_LINEAR_LIMIT_UPPER);
	BIND_ENUM_CONSTANT(PARAM_LINEAR_LIMIT_LOWER);
	BIND_ENUM_CONSTANT(PARAM_LINEAR_LIMIT_SOFTNESS);
	BIND_ENUM_CONSTANT(PARAM_LINEAR_LIMIT_RESTITUTION);
	BIND_ENUM_CONSTANT(PARAM_LINEAR_LIMIT_DAMPING);
	BIND_ENUM_CONSTANT(PARAM_LINEAR_MOTION_SOFTNESS);
	BIND_ENUM_CONSTANT(PARAM_LINEAR_MOTION_RESTITUTION);
	BIND_ENUM_CONSTANT(PARAM_LINEAR_MOTION_DAMPING);
	BIND_ENUM_CONSTANT(PARAM_LINEAR_ORTHOGONAL_SOFTNESS);
	BIND_ENUM_CONSTANT(PARAM_LINEAR_ORTHOGONAL_RESTITUTION);
	BIND_ENUM_CONSTANT(PARAM_LINEAR_ORTHOGONAL_DAMPING);
	BIND_ENUM_CONSTANT(PARAM_ANGULAR_LIMIT_UPPER);
	BIND_ENUM_CONSTANT(PARAM_ANGULAR_LIMIT_LOWER);
	BIND_ENUM_CONSTANT(PARAM_ANGULAR_LIMIT_SOFTNESS);
	BIND_ENUM_CONSTANT(PARAM_ANGULAR_LIMIT_RESTITUTION);
	BIND_ENUM_CONSTANT(PARAM_ANGULAR_LIMIT_DAMPING);
	BIND_ENUM_CONSTANT(PARAM_ANGULAR_MOTION_SOFTNESS);
	BIND_ENUM_CONSTANT(PARAM_ANGULAR_MOTION_RESTITUTION);
	BIND_ENUM_CONSTANT(PARAM_ANGULAR_MOTION_DAMPING);
	BIND_ENUM_CONSTANT(PARAM_ANGULAR_ORTHOGONAL_SOFTNESS);
	BIND_ENUM_CONSTANT(PARAM_ANGULAR_ORTHOGONAL_RESTITUTION);
	BIND_ENUM_CONSTANT(PARAM_ANGULAR_ORTHOGONAL_DAMPING);
	BIND_ENUM_CONSTANT(PARAM_MAX);
}

// Sends the params as they are, without regard to mirroring: the spans concern turning only, and
// the rest have no direction.
RID ConeTwistJoint::_build_joint(const PhysicsBody *p_body_a, const PhysicsBody *p_body_b) {
	const RID built = server()->joint_create_cone_twist(
			p_body_a->get_rid(), _get_frame(p_body_a), p_body_b ? p_body_b->get_rid() : RID(), _get_frame(p_body_b));
	for (int i = 0; built.is_valid() && i < PARAM_MAX; ++i) {
		static_assert(int(PARAM_RELAXATION) == int(PhysicsServer::CONE_TWIST_JOINT_RELAXATION));
		// The number is passed over as it is, so the order in Param has to follow the server's.
		server()->cone_twist_joint_set_param(built, PhysicsServer::ConeTwistJointParam(i), param_values[i]);
	}
	return built;
}

// A single param can be sent alone here; this joint has no flags that depend on the order.
void ConeTwistJoint::set_param(Param p_param, float p_value) {
	FAIL_INDEX(p_param, PARAM_MAX);
	param_values[p_param] = p_value;
	if (get_joint().is_valid()) {
		server()->cone_twist_joint_set_param(get_joint(), PhysicsServer::ConeTwistJointParam(p_param), p_value);
	}
}

float ConeTwistJoint::get_param(Param p_param) const {
	FAIL_INDEX_V(p_param, PARAM_MAX, 0);
	return param_values[p_param];
}

void ConeTwistJoint::_bind_methods() {
	ClassDB::bind_method({ "set_param", "param", "value" }, &ConeTwistJoint::set_param);
	ClassDB::bind_method({ "get_param", "param" }, &ConeTwistJoint::get_param);
	ClassDB::bind_method({ "_set_swing_span", "swing_span" }, &ConeTwistJoint::_set_swing_span);
	ClassDB::bind_method({ "_get_swing_span" }, &ConeTwistJoint::_get_swing_span);
	ClassDB::bind_method({ "_set_twist_span", "twist_span" }, &ConeTwistJoint::_set_twist_span);
	ClassDB::bind_method({ "_get_twist_span" }, &ConeTwistJoint::_get_twist_span);

	// The spans use their own methods, while the three properties after them go through the
	// indexed pair.
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "swing_span", PROPERTY_HINT_RANGE, "-180,180,0.1"), "_set_swing_span", "_get_swing_span");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "twist_span", PROPERTY_HINT_RANGE, "-40000,40000,0.1"), "_set_twist_span", "_get_twist_span");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "bias", PROPERTY_HINT_RANGE, "0.01,16.0,0.01"), "set_param", "get_param", PARAM_BIAS);
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "softness", PROPERTY_HINT_RANGE, "0.01,16.0,0.01"), "set_param", "get_param", PARAM_SOFTNESS);
	BIND_PROPERTY(
			PropertyInfo(Variant::REAL, "relaxation", PROPERTY_HINT_RANGE, "0.01,16.0,0.01"), "set_param", "get_param", PARAM_RELAXATION);

	BIND_ENUM_CONSTANT(PARAM_SWING_SPAN);
	BIND_ENUM_CONSTANT(PARAM_TWIST_SPAN);
	BIND_ENUM_CONSTANT(PARAM_BIAS);
	BIND_ENUM_CONSTANT(PARAM_SOFTNESS);
	BIND_ENUM_CONSTANT(PARAM_RELAXATION);
	BIND_ENUM_CONSTANT(PARAM_MAX);
}
