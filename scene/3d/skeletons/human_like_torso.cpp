// The middle of the body: the triangles of shoulders and hips, and the bones that follow them.
#include "scene/3d/skeletons/human_like_inverse_kinematic.h"
#include "scene/3d/skeletons/skeleton.h"

using HumanLikeModel = HumanLikeInverseKinematic::HumanLikeModel;

// The getter chooses the state: `_get_anim_pose` yields the body as captured, `get_ik_pose` yields
// it as solved so far.
HumanLikeModel::Torso HumanLikeModel::_get_torso(const Transform &(HumanLikeModel::*p_get_pose)(int) const) const {
	const auto get_origin = [&](int p_human_bone) { return (this->*p_get_pose)(p_human_bone).origin; };
	return { get_origin(PELVIS),
		{ { get_origin(RIGHT_SHOULDER), get_origin(LEFT_SHOULDER) }, { get_origin(RIGHT_HIP), get_origin(LEFT_HIP) } } };
}

// Works as FABRIK does, but on a closed loop: one pass backwards and one forwards set each point
// at its bone's length from the point placed just before. Directions come from where the points
// already are, so how `r_torso` lies before the call decides how the ring lies afterwards.
void HumanLikeModel::_solve_ring(Girdle p_girdle, Torso &r_torso, int p_point, const Vector3 &p_goal) const {
	const float *lengths = ring_lengths[p_girdle];
	Vector3 *joints = r_torso.joints[p_girdle];
	// The upper ring runs over the right side first, the lower one over the left side.
	Vector3 *points[] = { &r_torso.pelvis, &joints[p_girdle == SHOULDERS ? RIGHT : LEFT], &joints[p_girdle == SHOULDERS ? LEFT : RIGHT] };
	iterate([&] {
		Vector3 place = p_goal;
		// Backwards: for `p_point` 1 the order is 1, 0, 2. The point to be moved goes straight to
		// the goal, and the place that the last step works out, which would be its own again, is
		// dropped.
		for (int i = p_point, step = 0; step < 3; ++step) {
			const int previous = (i + 2) % 3;
			*points[i] = place;
			place += (*points[previous] - place).normalized() * lengths[i];
			i = previous;
		}
		// Forwards from the same point: for 1 the order is 2, 0, 1. The last step closes the ring
		// and so moves the first point off the goal again; that gap is the distance that `iterate`
		// watches.
		for (int i = p_point, step = 0; step < 3; ++step) {
			const int next = (i + 1) % 3;
			*points[next] = *points[i] + (*points[next] - *points[i]).normalized() * lengths[next];
			i = next;
		}
		return points[p_point]->distance_to(p_goal);
	});
}

// Where the torso goes when one limb alone pulls it.
HumanLikeModel::Torso HumanLikeModel::_pull_torso(Girdle p_girdle, Side p_side, const Vector3 &p_offset) const {
	const Torso captured = _get_torso(&HumanLikeModel::_get_anim_pose);
	Torso torso = captured;
	// Ring points count from the pelvis, and the two rings run opposite ways: the right shoulder
	// and the left hip are point 1, the left shoulder and the right hip point 2.
	const bool is_first = p_side == (p_girdle == SHOULDERS ? RIGHT : LEFT);
	_solve_ring(p_girdle, torso, is_first ? 1 : 2, captured.joints[p_girdle][p_side] + p_offset);
	// The other girdle is not in this ring, so it is carried along rigidly by the turn and shift
	// of the pulled triangle.
	const Transform transfer = get_transfer(captured.get_triangle(p_girdle, LEFT), torso.get_triangle(p_girdle, LEFT));
	const Girdle other = p_girdle == SHOULDERS ? HIPS : SHOULDERS;
	for (const Side side : { RIGHT, LEFT }) {
		torso.joints[other][side] = transfer.xform(captured.joints[other][side]);
	}
	return torso;
}

// What each step turns about, since the triangles that it compares need not be congruent:
//
//	one limb's pull    the other girdle follows the left joint
//	both arms          the hips follow the left shoulder
//	both legs          the shoulders follow the right hip
//	the whole torso    the hips follow the right shoulder
HumanLikeModel::Torso HumanLikeModel::solve_body(const Settings &p_settings) const {
	const Torso captured = _get_torso(&HumanLikeModel::_get_anim_pose);
	Torso by_girdle[] = { captured, captured };
	for (const Girdle girdle : { SHOULDERS, HIPS }) {
		Torso by_side[] = { captured, captured };
		bool is_pulled[2];
		for (const Side side : { RIGHT, LEFT }) {
			const Limb &limb = limbs[2 * girdle + side];
			const Vector3 reach = limb.goal.origin - captured.joints[girdle][side];
			const bool ends_in_middle = girdle == HIPS && p_settings.use_knees_as_end_effector;
			// With bones of 0.3 and 0.25 and a goal 0.6 away, 0.05 is missing, and the joint is
			// pulled that far towards the goal. A goal within reach gives a negative number and no
			// pull. When knees are the end, only the first bone counts.
			const float missing = reach.length() - (ends_in_middle ? limb.lengths[0] : limb.lengths[0] + limb.lengths[1]);
			is_pulled[side] = missing > 0.00001f;
			if (is_pulled[side]) {
				by_side[side] = _pull_torso(girdle, side, reach.normalized() * missing);
			}
		}
		// The girdle then keeps the captured pose but still takes part in the blend below: at a
		// hand to leg weight of 0.5, a pull by the arms alone moves the pelvis half as far.
		if (!is_pulled[RIGHT] && !is_pulled[LEFT]) {
			continue;
		}
		const float weight = p_settings.weights[girdle == SHOULDERS ? WEIGHT_RIGHT_2_LEFT_HAND : WEIGHT_RIGHT_2_LEFT_LEG];
		// Two pulls are blended from right to left; with a single one, the captured pose stands in
		// for the other. At a weight of 0.25 a lone right limb gets 0.75 of its pull and a lone
		// left one 0.25. The pelvis follows the same rule, since a side that isn't pulled still
		// holds the captured pose.
		const Torso &from = is_pulled[RIGHT] && is_pulled[LEFT] ? by_side[RIGHT] : captured;
		const Torso &to = by_side[is_pulled[LEFT] ? LEFT : RIGHT];
		Torso &torso = by_girdle[girdle];
		torso.pelvis = by_side[RIGHT].pelvis.linear_interpolate(by_side[LEFT].pelvis, weight);
		const Triangle blended = blend_triangles(
				from.get_triangle(girdle, RIGHT), to.get_triangle(girdle, RIGHT), torso.pelvis, is_pulled[LEFT] ? weight : 1 - weight);
		torso.joints[girdle][RIGHT] = blended.first;
		torso.joints[girdle][LEFT] = blended.second;
		const Side axis = girdle == SHOULDERS ? LEFT : RIGHT;
		// The transfer starts at the right limb's torso, so it must be applied to that torso's
		// other girdle. If only the left limb pulls, this is the captured pose.
		const Transform transfer = get_transfer(by_side[RIGHT].get_triangle(girdle, axis), torso.get_triangle(girdle, axis));
		for (const Side side : { RIGHT, LEFT }) {
			torso.joints[1 - girdle][side] = transfer.xform(by_side[RIGHT].joints[1 - girdle][side]);
		}
	}

	const Torso &by_arms = by_girdle[SHOULDERS], &by_legs = by_girdle[HIPS];
	const float hand_2_leg = p_settings.weights[WEIGHT_HAND_2_LEG];
	Torso torso;
	// The pelvis target is mixed in last, so at a weight of 1 it overrules the limbs. The pelvis
	// has to be settled before the shoulders, which are blended around it.
	torso.pelvis = by_arms.pelvis.linear_interpolate(by_legs.pelvis, hand_2_leg)
						   .linear_interpolate(pelvis_target, p_settings.weights[WEIGHT_PELVIS_OFFSET]);
	const Triangle shoulders =
			blend_triangles(by_arms.get_triangle(SHOULDERS, RIGHT), by_legs.get_triangle(SHOULDERS, RIGHT), torso.pelvis, hand_2_leg);
	torso.joints[SHOULDERS][RIGHT] = shoulders.first;
	torso.joints[SHOULDERS][LEFT] = shoulders.second;
	// The hips keep the place relative to the shoulders that they have in the arms' torso; the
	// pull of the legs gets to them through the blended shoulders.
	const Transform hip_transfer = get_transfer(by_arms.get_triangle(SHOULDERS, RIGHT), shoulders);
	for (const Side side : { RIGHT, LEFT }) {
		torso.joints[HIPS][side] = hip_transfer.xform(by_arms.joints[HIPS][side]);
	}

	const float head_weight = p_settings.weights[WEIGHT_HEAD];
	if (head_weight > 0.00001f) {
		const Vector3 head = get_transfer(captured.get_triangle(SHOULDERS, RIGHT), shoulders).xform(_get_anim_pose(HEAD).origin);
		// The head swings about the pelvis at its own distance, so only the direction of
		// `head_target` matters, not how far away it is.
		const Vector3 turned_head = torso.pelvis + (head_target - torso.pelvis).normalized() * head.distance_to(torso.pelvis);
		const Vector3 aside = torso.pelvis + (shoulders.first - shoulders.second).normalized();
		// Both triangles share `aside`, so the line between the shoulders settles the twist that
		// the head's direction alone would leave open.
		const Transform transfer = get_transfer({ torso.pelvis, head, aside }, { torso.pelvis, turned_head, aside });
		for (Vector3(&joints)[2] : torso.joints) {
			for (Vector3 &joint : joints) {
				// A straight path between two places cuts the corner: halfway through a quarter
				// turn, a joint at distance 1 is only about 0.71 from the pelvis. The rings in
				// `apply_pelvis_position` make up for that.
				joint = joint.linear_interpolate(transfer.xform(joint), head_weight);
			}
		}
	}

	// This comes after the head's turn so that the limit covers it too. The shoulders are left as
	// they are.
	const Triangle hips = limit_loop_rotation(
			captured.get_triangle(HIPS, RIGHT), torso.get_triangle(HIPS, RIGHT), p_settings.weights[WEIGHT_MAX_ANGLE_BTW_LOOP_CHAIN]);
	torso.joints[HIPS][RIGHT] = hips.first;
	torso.joints[HIPS][LEFT] = hips.second;
	return torso;
}

// The two triangles get back the lengths of their bones, and the limbs hang on them.
void HumanLikeModel::apply_pelvis_position(const Torso &p_torso) {
	static constexpr HumanBone JOINTS[][2] = { { RIGHT_SHOULDER, LEFT_SHOULDER }, { RIGHT_HIP, LEFT_HIP } };
	Vector3 pelvis;
	for (const Girdle girdle : { SHOULDERS, HIPS }) {
		Torso torso = p_torso;
		// Each girdle is solved on its own copy, with the pelvis as the goal. The two rings may
		// leave the pelvis in slightly different places, so the mean of both is kept.
		_solve_ring(girdle, torso, 0, p_torso.pelvis);
		pelvis += torso.pelvis * 0.5f;
		for (const Side side : { RIGHT, LEFT }) {
			Limb &limb = limbs[2 * girdle + side];
			limb.root_origin = torso.joints[girdle][side];
			humanSkeletons[JOINTS[girdle][side]].ik_pose.origin = limb.root_origin;
			// All three joints move by the same offset, so the limb's bones keep their lengths and
			// directions.
			const Vector3 offset = limb.root_origin - limb.positions[0];
			for (Vector3 &position : limb.positions) {
				position += offset;
			}
		}
	}
	humanSkeletons[PELVIS].ik_pose.origin = pelvis;
}

// Chains are stored from the start bone upwards, the order in which `fit_neck_and_spine` walks
// them. Children are looked up for a chain's first entry, so the chain has to be filled before
// them. The lists are only added to and must be empty beforehand.
void HumanLikeModel::find_spine_bones(const Skeleton &p_skeleton) {
	const auto add_children = [&](const LocalVector<int> &p_above, LocalVector<int> &r_children) {
		for (int i = bone_count - 1; i >= 0 && !p_above.empty(); --i) {
			if (p_skeleton.get_bone_parent(i) == p_above[0]) {
				r_children.push_back(i);
			}
		}
	};
	// Up to a bone or a root. Bones in a circle have none.
	const auto add_ancestors = [&](int p_bone, int p_end, LocalVector<int> &r_ancestors) {
		for (int i = p_skeleton.get_bone_parent(p_bone); i != p_end && i >= 0 && i < bone_count && int(r_ancestors.size()) < bone_count;
				i = p_skeleton.get_bone_parent(i)) {
			r_ancestors.push_back(i);
		}
	};
	const int pelvis = humanSkeletons[PELVIS].bone_id;
	add_ancestors(humanSkeletons[NECK].bone_id, pelvis, spine_bones);
	add_children(spine_bones, spine_children);
	add_ancestors(pelvis, -1, pelvis_ancestors);
	add_children(pelvis_ancestors, pelvis_siblings);
	shoulder_parents[RIGHT] = p_skeleton.get_bone_parent(humanSkeletons[RIGHT_SHOULDER].bone_id);
	shoulder_parents[LEFT] = p_skeleton.get_bone_parent(humanSkeletons[LEFT_SHOULDER].bone_id);
}

// The turn is applied about the skeleton's axes on top of the captured basis, not the bone's last
// result, so repeated calls don't add up.
Transform HumanLikeModel::orient_bone(Skeleton &r_skeleton, int p_bone, const Vector3 &p_position, const Quat &p_turn) const {
	const Transform pose(Basis(p_turn) * bone_poses[p_bone].basis, p_position);
	r_skeleton.set_bone_global_pose_override(p_bone, pose, 1, true);
	return pose;
}

// Needs the shoulders, hips and pelvis that `apply_pelvis_position` writes. Work goes from the
// neck down to the pelvis and then on to the root, because each bone is aimed at one that has been
// placed already.
void HumanLikeModel::fit_neck_and_spine(Skeleton &r_skeleton) {
	const Torso captured = _get_torso(&HumanLikeModel::_get_anim_pose), solved = _get_torso(&HumanLikeModel::get_ik_pose);
	// A bone, and a point that it was aimed at and is aimed at now.
	const auto get_turn = [this](int p_bone, const Vector3 &p_position, const Vector3 &p_old_point, const Vector3 &p_new_point) {
		return rotation_between(p_old_point - bone_poses[p_bone].origin, p_new_point - p_position);
	};

	const Transform transfer = get_transfer(captured.get_triangle(SHOULDERS, LEFT), solved.get_triangle(SHOULDERS, LEFT));
	const Vector3 old_neck = _get_anim_pose(NECK).origin;
	const Vector3 neck = transfer.xform(old_neck);
	humanSkeletons[NECK].ik_pose = orient_bone(r_skeleton, humanSkeletons[NECK].bone_id, neck, Quat());
	Vector3 clavicles[2];
	for (const Side side : { RIGHT, LEFT }) {
		const int bone = shoulder_parents[side];
		if (bone >= 0 && bone < bone_count) {
			clavicles[side] = transfer.xform(bone_poses[bone].origin);
			orient_bone(r_skeleton, bone, clavicles[side],
					get_turn(bone, clavicles[side], captured.joints[SHOULDERS][side], solved.joints[SHOULDERS][side]));
		}
	}

	// The spine is a straight line from the neck to the pelvis.
	const Vector3 up = (neck - solved.pelvis).normalized();
	// Where the bone above was and where it is now. With no spine bones these stay at the neck,
	// and the pelvis is aimed at that.
	Vector3 old_point = old_neck, new_point = neck;
	LocalVector<Quat> turns;
	for (const int bone : spine_bones) {
		const Vector3 old_position = bone_poses[bone].origin;
		// A bone that was 0.3 from the pelvis ends up 0.3 along the line, however far the neck has
		// moved.
		const Vector3 position = solved.pelvis + up * old_position.distance_to(captured.pelvis);
		Quat turn;
		if (bone == spine_bones[0]) {
			// Several bones may branch off here, the neck among them, and one turn can't aim at
			// all of them, so the mean of their turns is taken.
			for (const int child : spine_children) {
				// Children have an index below `bone_count`, so a match means that the loop above
				// has set this clavicle.
				const bool is_right = child == shoulder_parents[RIGHT];
				if (is_right || child == shoulder_parents[LEFT]) {
					turns.push_back(get_turn(bone, position, bone_poses[child].origin, clavicles[is_right ? RIGHT : LEFT]));
				} else {
					turns.push_back(get_turn(bone, position, old_neck, neck));
				}
			}
			turn = average_rotation(turns.ptr(), turns.size());
		} else {
			turn = get_turn(bone, position, old_point, new_point);
		}
		orient_bone(r_skeleton, bone, position, turn);
		old_point = old_position;
		new_point = position;
	}
	const int pelvis = humanSkeletons[PELVIS].bone_id;
	orient_bone(r_skeleton, pelvis, solved.pelvis, get_turn(pelvis, solved.pelvis, old_point, new_point));

	// All above the pelvis is carried along with the hips.
	const Transform hip_transfer = get_transfer(captured.get_triangle(HIPS, RIGHT), solved.get_triangle(HIPS, RIGHT));
	for (const int bone : pelvis_ancestors) {
		const Vector3 position = hip_transfer.xform(bone_poses[bone].origin);
		Quat turn;
		// The pelvis is among the children of this bone, and their turns are averaged as at the
		// top of the spine. `turns` still holds those of the spine and has to be cleared first.
		if (bone == pelvis_ancestors[0]) {
			turns.clear();
			for (const int child : pelvis_siblings) {
				const HumanSkeleton *part = find_human_skeleton(child);
				turns.push_back(get_turn(bone, position, bone_poses[child].origin, part ? part->ik_pose.origin : Vector3()));
			}
			turn = average_rotation(turns.ptr(), turns.size());
		} else {
			// Further up, each bone is aimed at the one below it, which the round before has
			// placed.
			turn = get_turn(bone, position, old_point, new_point);
		}
		orient_bone(r_skeleton, bone, position, turn);
		old_point = bone_poses[bone].origin;
		new_point = position;
	}
}
