// Bends a chain of bones so that its tip reaches a goal: places move along the chain from the goal to the root and back, each bone
// keeping its length, until the tip is there or comes no nearer. The skeleton gets what comes out as overrides of its global poses.
#pragma once

#include "core/containers/local_vector.h"
#include "core/math/transform.h"
#include "core/object/object.h"

#include <memory>

class Skeleton;

class FabrikInverseKinematic {
public:
	// One bone. Places are relative to the skeleton.
	struct ChainItem {
		int bone = -1;
		// The distance to the item before.
		float length = 0;
		// As the skeleton has it without the solver.
		Transform initial_transform;
		Vector3 current_pos;
		// The direction to the next item.
		Vector3 current_ori;
	};

	struct Task {
		ObjectID skeleton = 0;
		// From the root to the tip: at least two.
		LocalVector<ChainItem> chain;
		// What a magnet pulls; 0 in a chain too short for one.
		uint32_t middle = 0;
		float min_distance = 0.01f;
		int max_iterations = 10;
		Transform goal_global_transform;
		// Relative to the skeleton, for the solve that is under way.
		Transform goal_transform;
		Vector3 magnet_position;
	};

private:
	static bool build_chain(Task &r_task, const Skeleton &p_skeleton, int p_root_bone, int p_tip_bone);
	static void solve_iterations(Task &r_task, bool p_solve_magnet);
	static void solve_backwards(Task &r_task, bool p_solve_magnet);
	static void solve_forwards(Task &r_task, bool p_solve_magnet);
	static Transform _get_pose(const Task &p_task, uint32_t p_item, const Skeleton &p_skeleton, bool p_override_tip_basis);

public:
	// Null, after a report, where no chain leads from the root down to the tip.
	static std::unique_ptr<Task> new_chain_task(Skeleton *p_skeleton, int p_root_bone, int p_tip_bone, const Transform &p_goal);
	// Without blending the chain is let go.
	static void solve_task(Task &r_task, float p_blending, bool p_override_tip_basis, bool p_use_magnet, const Vector3 &p_magnet);
};
