/*
 * Bends a chain of bones in the parent skeleton so that its tip reaches for a target, in each
 * frame or once. Entering the tree stores the skeleton's id and builds a task for the chain from
 * root bone to tip bone; changing either bone builds it anew. The goal comes from a target node if
 * one is found, else from a stored transform, and _solve() hands task and settings to
 * FabrikInverseKinematic. Without a task, solving does nothing, so the setters can be called
 * before the node is in a skeleton.
 */
#include "scene/3d/skeletons/skeleton_ik.h"

#include "core/object/class_db.h"
#include "core/object/object_guard.h"
#include "scene/3d/skeletons/skeleton.h"

// Looked up by id on each call, so a freed skeleton gives null and not a dangling pointer.
Skeleton *SkeletonIK::get_parent_skeleton() const { return cast_to<Skeleton>(ObjectDB::get_instance(skeleton)); }

// Follows the path only when the cached node is missing or was freed. A failed search leaves 0 in
// the cache, so the next call tries again.
const Spatial *SkeletonIK::_find_target_node() {
	const Spatial *node = cast_to<Spatial>(ObjectDB::get_instance(target_node_cache));
	if (!node && !target_node.is_empty()) {
		node = cast_to<Spatial>(get_node(target_node));
		target_node_cache = node ? node->get_instance_id() : 0;
	}
	return node;
}

Transform SkeletonIK::_get_current_target() {
	const Spatial *node = _find_target_node();
	return node ? node->get_global_transform() : target;
}

void SkeletonIK::_refresh_goal() {
	if (task) {
		task->goal_global_transform = _get_current_target();
	}
}

void SkeletonIK::_reload_task() {
	// Dropped first, so that no chain for the former bones remains if a new one can't be made.
	task.reset();
	Skeleton *parent = get_parent_skeleton();
	if (!parent) {
		return;
	}
	const ObjectGuard guard(this);
	// A target further down in the scene enters the tree later, and tells its place when the arm moves.
	const Spatial *node = _find_target_node();
	// A global transform can't be asked for outside the tree, so an identity stands in. The search
	// above has filled the cache, which makes _solve() fetch the real goal before it moves
	// anything.
	const Transform goal = node && !node->is_inside_tree() ? Transform() : _get_current_target();
	// A name that no bone has goes in as -1.
	auto made = FabrikInverseKinematic::new_chain_task(parent, parent->find_bone(root_bone), parent->find_bone(tip_bone), goal);
	if (!guard || !made) {
		return;
	}
	task = std::move(made);
	task->max_iterations = max_iterations;
	task->min_distance = min_distance;
}

void SkeletonIK::_solve() {
	// Only a node can have moved by itself. A stored transform was already written to the task
	// when it was set or the task was built.
	if (ObjectDB::get_instance(target_node_cache)) {
		_refresh_goal();
	}
	if (!task) {
		return;
	}
	// The skeleton's update may run code that ends this node or its chain.
	const ObjectGuard guard(this);
	// The task is taken out of the member, so that a _reload_task() during the solving can't
	// destroy the one in use.
	auto solved = std::move(task);
	FabrikInverseKinematic::solve_task(*solved, interpolation, override_tip_basis, use_magnet, magnet);
	// If a new task was made in the meantime, it stays and the solved one is dropped.
	if (guard && !task) {
		task = std::move(solved);
	}
}

void SkeletonIK::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_ENTER_TREE: {
			const Skeleton *parent = cast_to<Skeleton>(get_parent());
			skeleton = parent ? parent->get_instance_id() : 0;
			// After what poses the skeleton.
			set_process_priority(1);
			_reload_task();
			break;
		}
		// The chain belongs to the skeleton this node is leaving. Entering the tree again builds a
		// new one, perhaps under another parent.
		case NOTIFICATION_EXIT_TREE: task.reset(); break;
		case NOTIFICATION_INTERNAL_PROCESS: _solve(); break;
	}
}

void SkeletonIK::set_root_bone(const StringName &p_root_bone) {
	root_bone = p_root_bone;
	_reload_task();
}

void SkeletonIK::set_tip_bone(const StringName &p_tip_bone) {
	tip_bone = p_tip_bone;
	_reload_task();
}

// The value is kept even while a target node is found, but the goal then still follows the node.
void SkeletonIK::set_target_transform(const Transform &p_target) {
	target = p_target;
	_refresh_goal();
}

void SkeletonIK::set_target_node(const NodePath &p_node) {
	target_node = p_node;
	// Without this a former node that still exists would win over the new path.
	target_node_cache = 0;
	_refresh_goal();
}

// Once means right now, and ends any solving in each frame. Otherwise nothing is solved here; the
// first time is the next internal process step.
void SkeletonIK::start(bool p_one_time) {
	set_process_internal(!p_one_time);
	if (p_one_time) {
		_solve();
	}
}

void SkeletonIK::stop() {
	set_process_internal(false);
	if (Skeleton *parent = get_parent_skeleton()) {
		// Clears the overrides of all bones, also those that something other than this node has
		// set.
		parent->clear_bones_global_pose_override();
	}
}

// Offers the bone names as a list in the editor if a skeleton is known, else a plain text field.
// For the bones hip and knee the hint is "--,hip,knee".
void SkeletonIK::validate_property_info(PropertyInfo &r_property) const {
	Node::validate_property_info(r_property);
	if (r_property.name != "root_bone" && r_property.name != "tip_bone") {
		return;
	}
	const Skeleton *parent = get_parent_skeleton();
	r_property.hint = parent ? PROPERTY_HINT_ENUM : PROPERTY_HINT_NONE;
	r_property.hint_string = parent ? "--," + parent->get_joined_bone_names() : String();
}

void SkeletonIK::_bind_methods() {
	ClassDB::bind_method({ "set_root_bone", "root_bone" }, &SkeletonIK::set_root_bone);
	ClassDB::bind_method({ "get_root_bone" }, &SkeletonIK::get_root_bone);
	ClassDB::bind_method({ "set_tip_bone", "tip_bone" }, &SkeletonIK::set_tip_bone);
	ClassDB::bind_method({ "get_tip_bone" }, &SkeletonIK::get_tip_bone);
	ClassDB::bind_method({ "set_interpolation", "interpolation" }, &SkeletonIK::set_interpolation);
	ClassDB::bind_method({ "get_interpolation" }, &SkeletonIK::get_interpolation);
	ClassDB::bind_method({ "set_target_transform", "target" }, &SkeletonIK::set_target_transform);
	ClassDB::bind_method({ "get_target_transform" }, &SkeletonIK::get_target_transform);
	ClassDB::bind_method({ "set_target_node", "node" }, &SkeletonIK::set_target_node);
	ClassDB::bind_method({ "get_target_node" }, &SkeletonIK::get_target_node);
	ClassDB::bind_method({ "set_override_tip_basis", "override" }, &SkeletonIK::set_override_tip_basis);
	ClassDB::bind_method({ "is_override_tip_basis" }, &SkeletonIK::is_override_tip_basis);
	ClassDB::bind_method({ "set_use_magnet", "use" }, &SkeletonIK::set_use_magnet);
	ClassDB::bind_method({ "is_using_magnet" }, &SkeletonIK::is_using_magnet);
	ClassDB::bind_method({ "set_magnet_position", "local_position" }, &SkeletonIK::set_magnet_position);
	ClassDB::bind_method({ "get_magnet_position" }, &SkeletonIK::get_magnet_position);
	ClassDB::bind_method({ "get_parent_skeleton" }, &SkeletonIK::get_parent_skeleton);
	ClassDB::bind_method({ "is_running" }, &SkeletonIK::is_running);
	ClassDB::bind_method({ "set_min_distance", "min_distance" }, &SkeletonIK::set_min_distance);
	ClassDB::bind_method({ "get_min_distance" }, &SkeletonIK::get_min_distance);
	ClassDB::bind_method({ "set_max_iterations", "iterations" }, &SkeletonIK::set_max_iterations);
	ClassDB::bind_method({ "get_max_iterations" }, &SkeletonIK::get_max_iterations);
	// Called without an argument, start() solves in each frame until stop().
	ClassDB::bind_method({ "start", "one_time" }, &SkeletonIK::start, false);
	ClassDB::bind_method({ "stop" }, &SkeletonIK::stop);

	// Properties refer to setters and getters by the names bound above, so both places have to
	// change together.
	BIND_PROPERTY(PropertyInfo(Variant::STRING, "root_bone"), "set_root_bone", "get_root_bone");
	BIND_PROPERTY(PropertyInfo(Variant::STRING, "tip_bone"), "set_tip_bone", "get_tip_bone");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "interpolation", PROPERTY_HINT_RANGE, "0,1,0.001"), "set_interpolation", "get_interpolation");
	BIND_PROPERTY(PropertyInfo(Variant::TRANSFORM, "target"), "set_target_transform", "get_target_transform");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "override_tip_basis"), "set_override_tip_basis", "is_override_tip_basis");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "use_magnet"), "set_use_magnet", "is_using_magnet");
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR3, "magnet"), "set_magnet_position", "get_magnet_position");
	BIND_PROPERTY(PropertyInfo(Variant::NODE_PATH, "target_node"), "set_target_node", "get_target_node");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "min_distance"), "set_min_distance", "get_min_distance");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "max_iterations"), "set_max_iterations", "get_max_iterations");
}
