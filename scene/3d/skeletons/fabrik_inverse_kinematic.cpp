/*
 * Bends a chain of bones so that its tip reaches a goal, with the FABRIK method. new_chain_task
 * collects the bones once, root first, and solve_task can then run on the same task again and
 * again. Each solve reads the current poses, moves the joints as mere points by backward and
 * forward passes, and turns the points into bone poses at the end. The task knows its skeleton by
 * ID, since the skeleton may be gone by the next solve.
 */
#include "scene/3d/skeletons/fabrik_inverse_kinematic.h"

#include "scene/3d/skeletons/joint_geometry.h"
#include "scene/3d/skeletons/skeleton.h"

std::unique_ptr<FabrikInverseKinematic::Task> FabrikInverseKinematic::new_chain_task(
		Skeleton *p_skeleton, int p_root_bone, int p_tip_bone, const Transform &p_goal) {
	auto task = std::make_unique<Task>();
	task->skeleton = p_skeleton->get_instance_id();
	task->goal_global_transform = p_goal;
	return build_chain(*task, *p_skeleton, p_root_bone, p_tip_bone) ? std::move(task) : nullptr;
}

bool FabrikInverseKinematic::build_chain(Task &r_task, const Skeleton &p_skeleton, int p_root_bone, int p_tip_bone) {
	FAIL_IF_V(p_root_bone == -1, false);
	FAIL_IF_V(p_root_bone >= p_tip_bone, false);
	FAIL_INDEX_V(p_tip_bone, p_skeleton.get_bone_count(), false);
	// From the tip up to the first bone whose index isn't above the root's. Bones in a circle end after as many as there are.
	LocalVector<int> bones;
	for (int bone = p_tip_bone; bone > p_root_bone && int(bones.size()) < p_skeleton.get_bone_count();
			bone = p_skeleton.get_bone_parent(bone)) {
		bones.push_back(bone);
	}
	// Added even if the walk up ended at another bone, so the chain starts at the root in any
	// case.
	bones.push_back(p_root_bone);
	const uint32_t below_root = bones.size() - 1;
	// An index into the finished chain, root first: 3 bones below the root give 3 - 1 = 2, and 2
	// give 1. A single one gives 0, which means that there is no middle to pull.
	r_task.middle = below_root / 2 > 0 ? below_root - below_root / 2 : 0;
	for (uint32_t i = bones.size(); i-- > 0;) {
		ChainItem item;
		item.bone = bones[i];
		item.initial_transform = p_skeleton.get_bone_global_pose(item.bone);
		item.current_pos = item.initial_transform.origin;
		if (r_task.chain.size() > 0) {
			item.length = item.current_pos.distance_to(r_task.chain[r_task.chain.size() - 1].current_pos);
		}
		r_task.chain.push_back(item);
	}
	return true;
}

// Puts the end on its goal and drags the others after it, keeping the lengths. Joints at x = 0, 1,
// 2 with the goal at 3 become 1, 2, 3. The root has left its place by then, and solve_forwards
// brings it back.
void FabrikInverseKinematic::solve_backwards(Task &r_task, bool p_solve_magnet) {
	Vector3 goal = p_solve_magnet ? r_task.magnet_position : r_task.goal_transform.origin;
	for (uint32_t i = p_solve_magnet ? r_task.middle : r_task.chain.size() - 1;; --i) {
		ChainItem &item = r_task.chain[i];
		item.current_pos = goal;
		if (i == 0) {
			break;
		}
		goal += (r_task.chain[i - 1].current_pos - goal).normalized() * item.length;
	}
}

void FabrikInverseKinematic::solve_forwards(Task &r_task, bool p_solve_magnet) {
	const uint32_t last = r_task.chain.size() - 1;
	Vector3 place = r_task.chain[0].initial_transform.origin;
	for (uint32_t i = 0;; ++i) {
		ChainItem &item = r_task.chain[i];
		item.current_pos = place;
		if (i == last) {
			break;
		}
		const ChainItem &next = r_task.chain[i + 1];
		// _get_pose later turns the bone by this direction.
		item.current_ori = (next.current_pos - place).normalized();
		place += item.current_ori * next.length;
		// The joints beyond the middle stay where they are until the solve for the goal.
		if (p_solve_magnet && i == r_task.middle) {
			break;
		}
	}
}

void FabrikInverseKinematic::solve_iterations(Task &r_task, bool p_solve_magnet) {
	const ChainItem &tip = r_task.chain[r_task.chain.size() - 1];
	float distance = 10000;
	float previous = 0;
	// Ends when the tip is close enough, when a pass changes its distance by no more than 0.005,
	// as with a goal out of reach, or when the passes run out. The starting values of the two
	// distances are there to let the first pass in.
	for (int count = r_task.max_iterations; distance > r_task.min_distance && std::abs(double(previous - distance)) > 0.005 && count != 0;
			--count) {
		previous = distance;
		solve_backwards(r_task, p_solve_magnet);
		solve_forwards(r_task, p_solve_magnet);
		distance = tip.current_pos.distance_to(r_task.goal_transform.origin);
	}
}

// Works in the skeleton's space. The tip takes its basis from the goal, a root that isn't vertical
// is aimed at the next joint, and the others turn from their initial direction to the solved one.
// looking_at can't aim along its own up vector, so a vertical root is turned like the others.
Transform FabrikInverseKinematic::_get_pose(const Task &p_task, uint32_t p_item, const Skeleton &p_skeleton, bool p_override_tip_basis) {
	const ChainItem &item = p_task.chain[p_item];
	const Vector3 up(0, 1, 0);
	Transform pose(item.initial_transform.basis, item.current_pos);
	if (p_item + 1 == p_task.chain.size()) {
		pose.basis = p_override_tip_basis ? p_task.goal_transform.basis : pose.basis * p_task.goal_transform.basis;
	} else if (const ChainItem &next = p_task.chain[p_item + 1];
			   p_item == 0 && up.cross((item.current_pos - next.current_pos).normalized()).length() > 0) {
		pose = pose.looking_at(next.current_pos, up);
		// The -z axis points along the bone now. At rest it may be another one.
		const Vector3 rest = p_skeleton.get_bone_rest(next.bone).origin.normalized();
		const Vector3 size = rest.abs();
		// The longest component decides which axis the bone follows at rest. For a rest of (1, 0,
		// 0), a quarter turn about y brings +x to where -z was, which is along the bone.
		if (size.x > size.y && size.x > size.z) {
			pose.basis.rotate_local(Vector3(0, 1, 0), rest.x < 0 ? -Math_PI / 2 : Math_PI / 2);
		} else if (size.y > size.x && size.y > size.z) {
			pose.basis.rotate_local(Vector3(1, 0, 0), rest.y < 0 ? Math_PI / 2 : -Math_PI / 2);
		} else if (rest.z >= 0) {
			pose.basis.rotate_local(Vector3(0, 1, 0), Math_PI);
		}
		// Or one between them.
		pose.basis.rotate(rotation_between(pose.basis.xform(rest), next.current_pos - item.current_pos));
	} else {
		const Vector3 initial = (next.initial_transform.origin - item.initial_transform.origin).normalized();
		Vector3 axis = initial.cross(item.current_ori).normalized();
		if (p_item == 0 && axis == Vector3()) {
			// One may point up and the other down.
			axis = Vector3(1, 0, 0);
		}
		if (axis != Vector3()) {
			// Rounding can push the product of two unit vectors slightly past 1, where acos gives
			// NaN.
			pose.basis.rotate(axis, std::acos(CLAMP(initial.dot(item.current_ori), real_t(-1), real_t(1))));
		}
	}
	// Bones keep their scale.
	pose.basis.orthonormalize();
	pose.basis.scale(item.initial_transform.basis.get_scale());
	return pose;
}

void FabrikInverseKinematic::solve_task(
		Task &r_task, float p_blending, bool p_override_tip_basis, bool p_use_magnet, const Vector3 &p_magnet) {
	Skeleton *skeleton = Object::cast_to<Skeleton>(ObjectDB::get_instance(r_task.skeleton));
	const uint32_t last = r_task.chain.size() - 1;
	if (!skeleton || r_task.chain[last].bone >= skeleton->get_bone_count()) {
		return;
	}
	// Hands the bones back to their animation: overrides of weight 0 have no effect.
	if (p_blending <= 0.01) {
		for (const ChainItem &item : r_task.chain) {
			skeleton->set_bone_global_pose_override(item.bone, item.initial_transform, 0, false);
		}
		return;
	}

	// The bones between go on from where the last solve left them.
	for (uint32_t i : { uint32_t(0), r_task.middle, last }) {
		// Without this, the poses read below would be those of the last solve for these bones,
		// too.
		skeleton->set_bone_global_pose_override(r_task.chain[i].bone, Transform(), 0, true);
	}
	for (ChainItem &item : r_task.chain) {
		// The first question updates the skeleton, which may run any code.
		skeleton = Object::cast_to<Skeleton>(ObjectDB::get_instance(r_task.skeleton));
		if (!skeleton || item.bone >= skeleton->get_bone_count()) {
			return;
		}
		item.initial_transform = skeleton->get_bone_global_pose(item.bone);
		item.current_pos = item.initial_transform.origin;
	}
	skeleton = Object::cast_to<Skeleton>(ObjectDB::get_instance(r_task.skeleton));
	if (!skeleton) {
		return;
	}
	// Done anew in each solve, as the skeleton may have moved while the goal stayed in the world.
	r_task.goal_transform = skeleton->get_global_transform().affine_inverse() * r_task.goal_global_transform;
	// Blends the goal and not the result: at 0.5 the tip aims for halfway between its own pose and
	// the goal. That is why the overrides below have full weight.
	if (p_blending < 0.99) {
		r_task.goal_transform = r_task.chain[last].initial_transform.interpolate_with(r_task.goal_transform, p_blending);
	}
	// The magnet first bends the chain at its middle. The solve for the goal comes second and
	// starts from that bend, so the tip's goal has the last word.
	if (p_use_magnet && r_task.middle != 0) {
		r_task.magnet_position = r_task.chain[r_task.middle].initial_transform.origin.linear_interpolate(p_magnet, p_blending);
		solve_iterations(r_task, true);
	}
	solve_iterations(r_task, false);
	for (uint32_t i = 0; i <= last; ++i) {
		// The poses come from the points in the task, so the overrides already written don't
		// affect the next ones.
		skeleton->set_bone_global_pose_override(r_task.chain[i].bone, _get_pose(r_task, i, *skeleton, p_override_tip_basis), 1, true);
	}
}
