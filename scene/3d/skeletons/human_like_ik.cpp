/*
 * Binds the body solver to the engine: one table of settings yields the script methods and the
 * properties, and the node keeps a solver task for the skeleton it hangs under. A setter stores
 * its value in the node first, then a switch decides what the task must hear of it. Entering the
 * tree finds the skeleton and builds the task; a solve copies the places of target and magnet
 * nodes into that task and then runs one frame of it. There may be no task, when a bone or the
 * skeleton is not found, so the methods test for it before they use it.
 */
#include "scene/3d/skeletons/human_like_ik.h"

#include "core/object/class_db.h"
#include "scene/3d/skeletons/skeleton.h"
#include "scene/animation/animation_player.h"
#include "scene/animation/tree/animation_tree.h"

// Settings.

enum class HumanLikeSetting : int {
	// A heading among the properties, without a value and without methods.
	GROUP,
	// The index is the solver's number for the bone, and the value is its name in the skeleton.
	BONE,
	WEIGHT,
	USE_MAGNET,
	MAGNET_NODE,
	TARGET_NODE,
	// Has methods but no property: scripts set it, and a node that is found for the same index
	// overrides it.
	TARGET_TRANSFORM,
	// Four for each limb.
	LIMIT_ANGLE,
	// One for each limb, so its index is the limb itself.
	LIMIT_ROTATE,
	USE_ANIMATION,
	ANIMATION_PLAYER,
	ANIMATION_TREE,
	// An axis of the head with a sign: 2 is its y axis, -3 its z axis turned round. Outside 1 to 3
	// in size it names no axis, and a head with a target then gets an unrotated basis.
	LOOK_AT,
	MIN_DISTANCE,
	MAX_ITERATIONS,
	USE_KNEES,
	GIZMO
};
using enum HumanLikeSetting;
using Solver = HumanLikeInverseKinematic;

// In the order of the properties.
static constexpr struct {
	// Kind and index together pick the member through _entry. They become template arguments, so
	// they have to be constants.
	HumanLikeSetting setting;
	// Counts within the kind. For LIMIT_ANGLE it runs on through the limbs: 6 is limb 1, angle 2,
	// since 6 / 4 = 1 and 6 % 4 = 2.
	int index;
	// The type the property is announced with. It is not derived from the member, so the two have
	// to be kept in step by hand.
	Variant::Type type;
	// What is not stored has none.
	const char *property;
	// Scripts call the accessors by these names, so a renamed one breaks the scripts that use it.
	const char *setter = nullptr;
	const char *getter = nullptr;
	// The name of the setter's parameter; with null the setter is bound without one.
	const char *argument = nullptr;
	// Smallest value, largest value and step for the editor. The setter does not clamp, so a
	// script can store a number outside it.
	const char *range = nullptr;
} SETTINGS[] = {
	{ BONE, Solver::RIGHT_HAND, Variant::STRING, "right_hand_bone", "set_right_hand_bone", "get_right_hand_bone", "root_bone" },
	{ BONE, Solver::RIGHT_ELBOW, Variant::STRING, "right_elbow_bone", "set_right_elbow_bone", "get_right_elbow_bone", "root_bone" },
	{ BONE, Solver::RIGHT_SHOULDER, Variant::STRING, "right_shoulder_bone", "set_right_shoulder_bone", "get_right_shoulder_bone",
			"root_bone" },
	{ BONE, Solver::LEFT_HAND, Variant::STRING, "left_hand_bone", "set_left_hand_bone", "get_left_hand_bone", "root_bone" },
	{ BONE, Solver::LEFT_ELBOW, Variant::STRING, "left_elbow_bone", "set_left_elbow_bone", "get_left_elbow_bone", "root_bone" },
	{ BONE, Solver::LEFT_SHOULDER, Variant::STRING, "left_shoulder_bone", "set_left_shoulder_bone", "get_left_shoulder_bone", "root_bone" },
	{ BONE, Solver::PELVIS, Variant::STRING, "pelvis_bone", "set_pelvis_bone", "get_pelvis_bone", "root_bone" },
	{ BONE, Solver::RIGHT_HIP, Variant::STRING, "right_hip_bone", "set_right_hip_bone", "get_right_hip_bone", "root_bone" },
	{ BONE, Solver::RIGHT_KNEE, Variant::STRING, "right_knees_bone", "set_right_knees_bone", "get_right_knees_bone", "root_bone" },
	{ BONE, Solver::RIGHT_ANKLE, Variant::STRING, "right_ankle_bone", "set_right_ankle_bone", "get_right_ankle_bone", "root_bone" },
	{ BONE, Solver::LEFT_HIP, Variant::STRING, "left_hip_bone", "set_left_hip_bone", "get_left_hip_bone", "root_bone" },
	{ BONE, Solver::LEFT_KNEE, Variant::STRING, "left_knees_bone", "set_left_knees_bone", "get_left_knees_bone", "root_bone" },
	{ BONE, Solver::LEFT_ANKLE, Variant::STRING, "left_ankle_bone", "set_left_ankle_bone", "get_left_ankle_bone", "root_bone" },
	{ BONE, Solver::HEAD, Variant::STRING, "head_bone", "set_head_bone", "get_head_bone", "root_bone" },
	{ BONE, Solver::NECK, Variant::STRING, "neck_bone", "set_neck_bone", "get_neck_bone", "root_bone" },
	{ WEIGHT, Solver::WEIGHT_ANIMATION_2_IK, Variant::REAL, "animation_2_IK_weight", "set_animatin_2_IK_weight", "get_animatin_2_IK_weight",
			"weight", "0,1,0.001" },
	{ WEIGHT, Solver::WEIGHT_SPINE_STIFFNESS, Variant::REAL, "spine_stiffness", "set_spine_stiffness", "get_spine_stiffness",
			"spine_stiffness", "0,1,0.001" },
	{ WEIGHT, Solver::WEIGHT_PELVIS_OFFSET, Variant::REAL, "pelvis_offset_weight", "set_pelvis_offset_weight", "get_pelvis_offset_weight",
			"weight", "0,1,0.001" },
	{ WEIGHT, Solver::WEIGHT_RIGHT_2_LEFT_HAND, Variant::REAL, "right_2_left_hand_weight", "set_l2r_hand_weight", "get_l2r_hand_weight",
			"weight", "0,1,0.001" },
	{ WEIGHT, Solver::WEIGHT_RIGHT_2_LEFT_LEG, Variant::REAL, "right_2_left_leg_weight", "set_l2r_leg_weight", "get_l2r_leg_weight",
			"weight", "0,1,0.001" },
	{ WEIGHT, Solver::WEIGHT_HAND_2_LEG, Variant::REAL, "hand_2_leg_weight", "set_hand_2_leg_weight", "get_hand_2_leg_weight", "weight",
			"0,1,0.001" },
	{ WEIGHT, Solver::WEIGHT_MAX_ANGLE_BTW_LOOP_CHAIN, Variant::REAL, "max_angle_btw_loop_chain", "set_max_angle_btw_loop_chain",
			"get_max_angle_btw_loop_chain", "angle", "0,180,0.001" },
	{ WEIGHT, Solver::WEIGHT_HEAD, Variant::REAL, "head_weight", "set_head_weight", "get_head_weight", nullptr, "0,1,0.001" },
	{ WEIGHT, Solver::WEIGHT_ROTATE_ATTENUATION, Variant::REAL, "rotate_attenuation", "set_rotate_attenuation", "get_rotate_attenuation",
			nullptr, "0,1,0.001" },
	{ USE_MAGNET, 0, Variant::BOOL, "use_magnet", "set_use_magnet", "is_using_magnet", "use" },
	{ MAGNET_NODE, 0, Variant::NODE_PATH, "right_elbow_magnet", "set_right_elbow_magnet_node", "get_right_elbow_magnet_node",
			"local_position" },
	{ MAGNET_NODE, 1, Variant::NODE_PATH, "left_elbow_magnet", "set_left_elbow_magnet_node", "get_left_elbow_magnet_node",
			"local_position" },
	{ MAGNET_NODE, 2, Variant::NODE_PATH, "right_knees_magnet", "set_right_knees_magnet_node", "get_right_knees_magnet_node",
			"local_position" },
	{ MAGNET_NODE, 3, Variant::NODE_PATH, "left_knees_magnet", "set_left_knees_magnet_node", "get_left_knees_magnet_node",
			"local_position" },
	{ TARGET_NODE, 0, Variant::NODE_PATH, "right_hand_target_node", "set_right_hand_target_node", "get_right_hand_target_node", "node" },
	{ TARGET_NODE, 1, Variant::NODE_PATH, "left_hand_target_node", "set_left_hand_target_node", "get_left_hand_target_node", "node" },
	{ TARGET_NODE, 2, Variant::NODE_PATH, "right_ankle_target_node", "set_right_ankle_target_node", "get_right_ankle_target_node", "node" },
	{ TARGET_NODE, 3, Variant::NODE_PATH, "left_ankle_target_node", "set_left_ankle_target_node", "get_left_ankle_target_node", "node" },
	{ TARGET_NODE, 4, Variant::NODE_PATH, "head_orientation_target_node", "set_head_orientation_target_node",
			"get_head_orientation_target_node", "node" },
	{ TARGET_NODE, 5, Variant::NODE_PATH, "head_position_target_node", "set_head_position_target_node", "get_head_position_target_node",
			"node" },
	{ TARGET_NODE, 6, Variant::NODE_PATH, "pelvis_target_node", "set_pelvis_target_node", "get_pelvis_target_node", "node" },
	{ TARGET_TRANSFORM, 0, Variant::TRANSFORM, nullptr, "set_right_hand_target_transform", "get_right_hand_target_transform", "target" },
	{ TARGET_TRANSFORM, 1, Variant::TRANSFORM, nullptr, "set_left_hand_target_transform", "get_left_hand_target_transform", "target" },
	{ TARGET_TRANSFORM, 2, Variant::TRANSFORM, nullptr, "set_right_ankle_target_transform", "get_right_ankle_target_transform", "target" },
	{ TARGET_TRANSFORM, 3, Variant::TRANSFORM, nullptr, "set_left_ankle_target_transform", "get_left_ankle_target_transform", "target" },
	{ TARGET_TRANSFORM, 4, Variant::TRANSFORM, nullptr, "set_head_orientation_target_transform", "get_head_orientation_target_transform",
			"target" },
	{ TARGET_TRANSFORM, 5, Variant::TRANSFORM, nullptr, "set_head_position_target_transform", "get_head_position_target_transform",
			"target" },
	{ TARGET_TRANSFORM, 6, Variant::TRANSFORM, nullptr, "set_pelvis_target_transform", "get_pelvis_target_transform", "target" },
	{ GROUP, 0, Variant::NIL, "right_shoulder_constraint" },
	{ LIMIT_ANGLE, 0, Variant::REAL, "right_shoulder_constraint_angle1", "set_right_shoulder_constraint_pos1",
			"get_right_shoulder_constraint_pos1", "p_angle", "0,180,0.01" },
	{ LIMIT_ANGLE, 1, Variant::REAL, "right_shoulder_constraint_angle2", "set_right_shoulder_constraint_pos2",
			"get_right_shoulder_constraint_pos2", "p_angle", "0,180,0.01" },
	{ LIMIT_ANGLE, 2, Variant::REAL, "right_shoulder_constraint_angle3", "set_right_shoulder_constraint_pos3",
			"get_right_shoulder_constraint_pos3", "p_angle", "0,180,0.01" },
	{ LIMIT_ANGLE, 3, Variant::REAL, "right_shoulder_constraint_angle4", "set_right_shoulder_constraint_pos4",
			"get_right_shoulder_constraint_pos4", "p_angle", "0,180,0.01" },
	{ LIMIT_ROTATE, 0, Variant::REAL, "rotate_angle_1", "set_right_shoulder_constraint_rotate", "get_right_shoulder_constraint_rotate",
			"p_angle", "0,360,0.01" },
	{ GROUP, 0, Variant::NIL, "left_shoulder_constraint" },
	{ LIMIT_ANGLE, 4, Variant::REAL, "left_shoulder_constraint_angle1", "set_left_shoulder_constraint_pos1",
			"get_left_shoulder_constraint_pos1", "p_angle", "0,180,0.01" },
	{ LIMIT_ANGLE, 5, Variant::REAL, "left_shoulder_constraint_angle2", "set_left_shoulder_constraint_pos2",
			"get_left_shoulder_constraint_pos2", "p_angle", "0,180,0.01" },
	{ LIMIT_ANGLE, 6, Variant::REAL, "left_shoulder_constraint_angle3", "set_left_shoulder_constraint_pos3",
			"get_left_shoulder_constraint_pos3", "p_angle", "0,180,0.01" },
	{ LIMIT_ANGLE, 7, Variant::REAL, "left_shoulder_constraint_angle4", "set_left_shoulder_constraint_pos4",
			"get_left_shoulder_constraint_pos4", "p_angle", "0,180,0.01" },
	{ LIMIT_ROTATE, 1, Variant::REAL, "rotate_angle_2", "set_left_shoulder_constraint_rotate", "get_left_shoulder_constraint_rotate",
			"p_angle", "0,360,0.01" },
	{ GROUP, 0, Variant::NIL, "right_hip_constraint" },
	{ LIMIT_ANGLE, 8, Variant::REAL, "right_hip_constraint_angle1", "set_right_hip_constraint_pos1", "get_right_hip_constraint_pos1",
			"p_angle", "0,180,0.01" },
	{ LIMIT_ANGLE, 9, Variant::REAL, "right_hip_constraint_angle2", "set_right_hip_constraint_pos2", "get_right_hip_constraint_pos2",
			"p_angle", "0,180,0.01" },
	{ LIMIT_ANGLE, 10, Variant::REAL, "right_hip_constraint_angle3", "set_right_hip_constraint_pos3", "get_right_hip_constraint_pos3",
			"p_angle", "0,180,0.01" },
	{ LIMIT_ANGLE, 11, Variant::REAL, "right_hip_constraint_angle4", "set_right_hip_constraint_pos4", "get_right_hip_constraint_pos4",
			"p_angle", "0,180,0.01" },
	{ LIMIT_ROTATE, 2, Variant::REAL, "rotate_angle_3", "set_right_hip_constraint_rotate", "get_right_hip_constraint_rotate", "p_angle",
			"0,360,0.01" },
	{ GROUP, 0, Variant::NIL, "left_hip_constraint" },
	{ LIMIT_ANGLE, 12, Variant::REAL, "left_hip_constraint_angle1", "set_left_hip_constraint_pos1", "get_left_hip_constraint_pos1",
			"p_angle", "0,180,0.01" },
	{ LIMIT_ANGLE, 13, Variant::REAL, "left_hip_constraint_angle2", "set_left_hip_constraint_pos2", "get_left_hip_constraint_pos2",
			"p_angle", "0,180,0.01" },
	{ LIMIT_ANGLE, 14, Variant::REAL, "left_hip_constraint_angle3", "set_left_hip_constraint_pos3", "get_left_hip_constraint_pos3",
			"p_angle", "0,180,0.01" },
	{ LIMIT_ANGLE, 15, Variant::REAL, "left_hip_constraint_angle4", "set_left_hip_constraint_pos4", "get_left_hip_constraint_pos4",
			"p_angle", "0,180,0.01" },
	{ LIMIT_ROTATE, 3, Variant::REAL, "rotate_angle_4", "set_left_hip_constraint_rotate", "get_left_hip_constraint_rotate", "p_angle",
			"0,360,0.01" },
	{ GROUP, 0, Variant::NIL, "" },
	{ USE_ANIMATION, 0, Variant::BOOL, "use_right_arm_animation", "set_use_right_arm_animation", "is_using_right_arm_animation", "use" },
	{ USE_ANIMATION, 1, Variant::BOOL, "use_left_arm_animation", "set_use_left_arm_animation", "is_using_left_arm_animation", "use" },
	{ USE_ANIMATION, 2, Variant::BOOL, "use_right_leg_animation", "set_use_right_leg_animation", "is_using_right_leg_animation", "use" },
	{ USE_ANIMATION, 3, Variant::BOOL, "use_left_leg_animation", "set_use_left_leg_animation", "is_using_left_leg_animation", "use" },
	{ ANIMATION_PLAYER, 0, Variant::NODE_PATH, "animation_player_node", "set_animation_player_node", "get_animation_player_node",
			"p_node" },
	{ ANIMATION_TREE, 0, Variant::NODE_PATH, "animation_tree_node", "set_animation_tree_node", "get_animation_tree_node", "p_node" },
	{ LOOK_AT, 0, Variant::INT, "initial_look_at_direction", "set_init_look_at_direction", "get_init_look_at_direction",
			"init_look_at_direction" },
	{ MIN_DISTANCE, 0, Variant::REAL, "min_distance", "set_min_distance", "get_min_distance", "min_distance" },
	{ MAX_ITERATIONS, 0, Variant::INT, "max_iterations", "set_max_iterations", "get_max_iterations", "iterations" },
	{ USE_KNEES, 0, Variant::BOOL, "use_knees_as_end_effector", "set_use_knees_as_end_effector", "is_using_knees_as_end_effector",
			"p_use_knees_as_end_effector" },
	{ GIZMO, 0, Variant::BOOL, "turn_on_gizmo", "set_turn_on_gizmo", "is_turning_on_gizmo", "flag" },
};

// The one place that leads from kind and index to a member; setter and getter both go through the
// reference it returns. The branches must be "if constexpr", because the members differ in type
// and only the chosen one may settle the return type. LIMIT_ANGLE 13, for example, is
// limits[3].angles[1]. The last branch takes whatever is left over, so a new kind needs its own
// branch before it.
template <HumanLikeSetting S, int I>
auto &HumanLikeIK::_entry(HumanLikeIK &r_node) {
	// clang-format off
	if constexpr (S == BONE) return r_node.bone_names[I];
	else if constexpr (S == WEIGHT) return r_node.settings.weights[I];
	else if constexpr (S == USE_MAGNET) return r_node.settings.use_magnet;
	else if constexpr (S == MAGNET_NODE) return r_node.magnet_nodes[I].path;
	else if constexpr (S == TARGET_NODE) return r_node.target_nodes[I].path;
	else if constexpr (S == TARGET_TRANSFORM) return r_node.target_transforms[I];
	else if constexpr (S == LIMIT_ANGLE) return r_node.settings.limits[I / 4].angles[I % 4];
	else if constexpr (S == LIMIT_ROTATE) return r_node.settings.limits[I].rotate;
	else if constexpr (S == USE_ANIMATION) return r_node.settings.limb_animation_flags[I];
	else if constexpr (S == ANIMATION_PLAYER) return r_node.animation_player_node;
	else if constexpr (S == ANIMATION_TREE) return r_node.animation_tree_node;
	else if constexpr (S == LOOK_AT) return r_node.init_look_at_direction;
	else if constexpr (S == MIN_DISTANCE) return r_node.min_distance;
	else if constexpr (S == MAX_ITERATIONS) return r_node.max_iterations;
	else if constexpr (S == USE_KNEES) return r_node.settings.use_knees_as_end_effector;
	else return r_node.turn_on_gizmo;
	// clang-format on
}

// Runs after the new value is in the member, and brings the task in line with it where storing
// alone is not enough.
void HumanLikeIK::_setting_changed(HumanLikeSetting p_setting, int p_index) {
	switch (p_setting) {
		case BONE:
		// Bone ids and the look direction are fixed when a task is made, so a new one is needed.
		// While the names are being set one after the other this gives no task, until the last
		// bone is found.
		case LOOK_AT: _reload_task(); break;
		// The node belongs to the old path. With 0 here _find_nodes looks up the new one;
		// otherwise the old node would still be followed.
		case TARGET_NODE: target_nodes[p_index].node = 0; [[fallthrough]];
		case TARGET_TRANSFORM:
			if (p_index == Solver::TARGET_HEAD_ORIENTATION) {
				// Without this flag the head just goes along with the neck. Storing a transform
				// raises it, whatever the transform holds; a path does so only if it is not empty.
				settings.has_head_orientation |= p_setting == TARGET_TRANSFORM || !target_nodes[p_index].path.is_empty();
			}
			if (task) {
				// The stored transform goes in first and the node, if one is found, then replaces
				// it. The other way round a followed target would jump to the stored transform
				// until the next solve.
				Solver::set_target(*task, p_index, target_transforms[p_index]);
				_find_nodes(target_nodes);
			}
			break;
		case MAGNET_NODE:
			magnet_nodes[p_index].node = 0;
			if (task) {
				// A magnet has no stored place to fall back on, so without a node it lies at the
				// origin of the world.
				Solver::set_magnet(*task, p_index, Vector3());
				_find_nodes(magnet_nodes);
			}
			break;
		case ANIMATION_PLAYER:
		case ANIMATION_TREE: _find_animation(); break;
		// Weights, limits and flags need nothing here: they sit in settings, which _solve copies
		// for each frame.
		default: break;
	}
}

// T is a plain value for numbers and flags and a const reference for the rest, as _bind_row picks
// it.
template <HumanLikeSetting S, int I, typename T>
void HumanLikeIK::_set_entry(T p_value) {
	// Stored before the change is told, since _setting_changed reads the member again, as when it
	// rebuilds the task from bone_names.
	_entry<S, I>(*this) = p_value;
	_setting_changed(S, I);
}

// The const_cast lets _entry serve both directions. Nothing is written through it, and T is a
// value type here, so the caller gets a copy.
template <HumanLikeSetting S, int I, typename T>
T HumanLikeIK::_get_entry() const {
	return _entry<S, I>(const_cast<HumanLikeIK &>(*this));
}

// Turns one row of the table into a heading, or into two methods and perhaps a property. The row
// comes as a template argument because its kind and index are needed as constants.
template <size_t Row>
void HumanLikeIK::_bind_row() {
	constexpr auto &row = SETTINGS[Row];
	// Decided at compile time, so that no accessors are made for a heading, which has neither a
	// member nor method names.
	if constexpr (row.setting == GROUP) {
		BIND_GROUP(row.property, "");
	} else {
		using Value = std::decay_t<decltype(_entry<row.setting, row.index>(std::declval<HumanLikeIK &>()))>;
		using Argument = std::conditional_t<std::is_arithmetic_v<Value>, Value, const Value &>;
		// These settings tell scripts a number.
		using Result = std::conditional_t<row.setting == USE_KNEES || row.setting == GIZMO, int, Value>;
		const MethodDefinition setter = row.argument ? MethodDefinition(row.setter, row.argument) : MethodDefinition(row.setter);
		// Kind and index are part of the function's type arguments, so each row has a function of
		// its own to bind and none has to be written by hand. A flag is taken as bool, a NodePath
		// by const reference.
		ClassDB::bind_method(setter, &HumanLikeIK::_set_entry<row.setting, row.index, Argument>);
		ClassDB::bind_method({ row.getter }, &HumanLikeIK::_get_entry<row.setting, row.index, Result>);
		// The target transforms stop here: they have accessors but no property name.
		if constexpr (row.property != nullptr) {
			// A row without a range gets no hint, and an empty text in place of the null pointer.
			const PropertyHint hint = row.range ? PROPERTY_HINT_RANGE : PROPERTY_HINT_NONE;
			BIND_PROPERTY(PropertyInfo(row.type, row.property, hint, row.range ? row.range : ""), row.setter, row.getter);
		}
	}
}

void HumanLikeIK::_bind_methods() {
	// The fold over the comma runs from the first row to the last. That order matters, because a
	// heading applies to the properties added after it.
	[]<size_t... Row>(std::index_sequence<Row...>) { (_bind_row<Row>(), ...); }
	(std::make_index_sequence<std::size(SETTINGS)>());
	ClassDB::bind_method({ "get_parent_skeleton" }, &HumanLikeIK::get_parent_skeleton);
	ClassDB::bind_method({ "is_running" }, &HumanLikeIK::is_running);
	// The default belongs to one_time: a script that calls start without arguments gets a solve
	// each frame.
	ClassDB::bind_method({ "start", "one_time" }, &HumanLikeIK::start, false);
	ClassDB::bind_method({ "stop" }, &HumanLikeIK::stop);
}

// The task.

Skeleton *HumanLikeIK::get_parent_skeleton() const { return cast_to<Skeleton>(ObjectDB::get_instance(skeleton)); }

// Looks up only links that have a path but no node yet; those already found are left alone. A
// lookup that fails leaves 0, so the next call tries again.
void HumanLikeIK::_find_nodes(std::span<NodeLink> p_links) {
	for (NodeLink &link : p_links) {
		if (link.node == 0 && !link.path.is_empty()) {
			// Something other than a Spatial at that path counts as not found, as it has no place
			// in space to follow.
			const Spatial *node = cast_to<Spatial>(get_node(link.path));
			link.node = node ? node->get_instance_id() : 0;
		}
	}
	// Puts the nodes just found to use at once, without waiting for the next solve.
	_follow_nodes();
}

// Copies the present places of the nodes into the task. Links hold ids and not pointers, so a node
// that was deleted in the meantime comes back as null and is skipped.
void HumanLikeIK::_follow_nodes() {
	const auto find = [](const NodeLink &p_link) {
		const Spatial *node = cast_to<Spatial>(ObjectDB::get_instance(p_link.node));
		// Outside the tree a node has no global transform to give; the task then keeps the last
		// one it was told.
		return node && node->is_inside_tree() ? node : nullptr;
	};
	// The task is tested again in each round, so once it has gone the remaining rounds do nothing.
	for (int i = 0; task && i < Solver::TARGET_NUMS; ++i) {
		if (const Spatial *node = find(target_nodes[i])) {
			Solver::set_target(*task, i, node->get_global_transform());
		}
	}
	for (int i = 0; task && i < Solver::LIMB_NUMS; ++i) {
		if (const Spatial *node = find(magnet_nodes[i])) {
			// Only the place of a magnet counts, not how it is turned.
			Solver::set_magnet(*task, i, node->get_global_transform().origin);
		}
	}
}

// Tells the task which player and tree to watch. The solver reads the skeleton's pose anew only in
// frames where one of them is at work.
void HumanLikeIK::_find_animation() {
	if (!task) {
		return;
	}
	// The second parameter is never read: its pointer type alone tells the lambda which class to
	// cast to.
	const auto find = [this]<typename T>(const NodePath &p_path, T *) {
		const T *node = p_path.is_empty() ? nullptr : cast_to<T>(get_node(p_path));
		// An empty path and a node of another class both end as 0, which the solver treats as
		// having no animation.
		return node ? node->get_instance_id() : 0;
	};
	task->animation_player = find(animation_player_node, static_cast<AnimationPlayer *>(nullptr));
	task->animation_tree = find(animation_tree_node, static_cast<AnimationTree *>(nullptr));
}

// Builds the task from scratch out of what the node has stored. The old one goes first, so a
// failure leaves no task instead of one for the wrong bones. A solve that is under way holds its
// own share and is not cut off.
void HumanLikeIK::_reload_task() {
	task.reset();
	Skeleton *parent = get_parent_skeleton();
	if (!parent) {
		return;
	}
	// Null if a bone is not found or the bones stand in the wrong order.
	task = Solver::create_task(*parent, bone_names, init_look_at_direction);
	if (task) {
		// create_task is not given these two, so they are set on the finished model.
		task->model.max_iterations = max_iterations;
		task->model.min_distance = min_distance;
		_find_animation();
		// In the place of a node that has gone there may be another one.
		const auto forget_gone = [](NodeLink &r_link) { r_link.node = ObjectDB::get_instance(r_link.node) ? r_link.node : 0; };
		// The defaults go in before the nodes are followed further down; in the reverse order they
		// would wipe out what the nodes gave.
		for (int i = 0; i < Solver::LIMB_NUMS; ++i) {
			forget_gone(magnet_nodes[i]);
			Solver::set_magnet(*task, i, Vector3());
		}
		// The stored transforms serve as targets until a node is found for them.
		for (int i = 0; i < Solver::TARGET_NUMS; ++i) {
			forget_gone(target_nodes[i]);
			Solver::set_target(*task, i, target_transforms[i]);
		}
		_find_nodes(magnet_nodes);
		_find_nodes(target_nodes);
	}
}

void HumanLikeIK::_solve() {
	// Nodes may have moved since the last frame, so their places are fetched before solving.
	_follow_nodes();
	// A share of its own keeps the task alive to the end of the frame, even if something called
	// meanwhile makes _reload_task drop the member.
	if (const std::shared_ptr<Solver::Task> solved = task) {
		// The settings are copied for the same reason: a setter called during the frame can't
		// change them halfway through.
		Solver::solve_frame(*solved, Solver::Settings(settings));
	}
}

void HumanLikeIK::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_ENTER_TREE: {
			// Only the direct parent is considered. Its id is kept and not a pointer, so
			// get_parent_skeleton gives null once it is deleted.
			const Skeleton *parent = cast_to<Skeleton>(get_parent());
			skeleton = parent ? parent->get_instance_id() : 0;
			// After what poses the skeleton.
			set_process_priority(1);
			_reload_task();
			break;
		}
		case NOTIFICATION_EXIT_TREE: _reload_task(); break;
		// Comes only while internal processing is on, which start and stop switch.
		case NOTIFICATION_INTERNAL_PROCESS: _solve(); break;
	}
}

// With p_one_time the body is solved right here, before the call returns, and solving by frames is
// switched off: start(true) on a running node also ends its run.
void HumanLikeIK::start(bool p_one_time) {
	set_process_internal(!p_one_time);
	if (p_one_time) {
		_solve();
	}
}

// Only the frames end. The task stays, so a later start goes on without building it again.
void HumanLikeIK::stop() { set_process_internal(false); }
