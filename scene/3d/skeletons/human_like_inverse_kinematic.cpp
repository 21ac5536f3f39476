/*
 * Poses a human body in one frame: targets become goals relative to the skeleton, the torso is
 * placed first, then the four limbs, and the head last. A task is made once, with the bone ids and
 * the lengths that the limbs have to keep, and is then solved again and again. The model carries
 * state from frame to frame: limbs start from where they were last, unless a running animation has
 * the pose captured anew.
 */
#include "scene/3d/skeletons/human_like_inverse_kinematic.h"

#include "scene/3d/skeletons/skeleton.h"
#include "scene/animation/animation_player.h"
#include "scene/animation/tree/animation_tree.h"

using HumanLikeModel = HumanLikeInverseKinematic::HumanLikeModel;

using LimbBones = HumanLikeInverseKinematic::HumanBone[3];
// Root, middle and tip of each limb. The row number is the limb's index throughout: arms are 0 and
// 1 and legs start at 2, which solve_frame relies on.
static constexpr LimbBones LIMB_BONES[] = {
	{ HumanLikeInverseKinematic::RIGHT_SHOULDER, HumanLikeInverseKinematic::RIGHT_ELBOW, HumanLikeInverseKinematic::RIGHT_HAND },
	{ HumanLikeInverseKinematic::LEFT_SHOULDER, HumanLikeInverseKinematic::LEFT_ELBOW, HumanLikeInverseKinematic::LEFT_HAND },
	{ HumanLikeInverseKinematic::RIGHT_HIP, HumanLikeInverseKinematic::RIGHT_KNEE, HumanLikeInverseKinematic::RIGHT_ANKLE },
	{ HumanLikeInverseKinematic::LEFT_HIP, HumanLikeInverseKinematic::LEFT_KNEE, HumanLikeInverseKinematic::LEFT_ANKLE },
};

// Making a model.

bool HumanLikeModel::create_groups() {
	// Bones stand before what hangs on them.
	static constexpr struct {
		HumanBone above;
		HumanBone below;
		// The text of the report when the pair is out of order.
		const char *misplaced;
	} ORDER[] = {
		{ RIGHT_SHOULDER, RIGHT_HAND, "humanSkeletons[RIGHT_SHOULDER].bone_id >= group_right_arm.end_effectors[0].tip_bone" },
		{ LEFT_SHOULDER, LEFT_HAND, "humanSkeletons[LEFT_SHOULDER].bone_id >= group_left_arm.end_effectors[0].tip_bone" },
		{ PELVIS, RIGHT_SHOULDER, "humanSkeletons[PELVIS].bone_id > group_upper.end_effectors[i].tip_bone" },
		{ PELVIS, LEFT_SHOULDER, "humanSkeletons[PELVIS].bone_id > group_upper.end_effectors[i].tip_bone" },
		{ PELVIS, LEFT_HIP, "humanSkeletons[PELVIS].bone_id > group_lower.end_effectors[i].tip_bone" },
		{ PELVIS, RIGHT_HIP, "humanSkeletons[PELVIS].bone_id > group_lower.end_effectors[i].tip_bone" },
		{ RIGHT_HIP, RIGHT_ANKLE, "humanSkeletons[RIGHT_HIP].bone_id >= group_right_leg.end_effectors[0].tip_bone" },
		{ LEFT_HIP, LEFT_ANKLE, "humanSkeletons[LEFT_HIP].bone_id >= group_left_leg.end_effectors[0].tip_bone" },
	};
	for (const auto &row : ORDER) {
		const int above = humanSkeletons[row.above].bone_id, below = humanSkeletons[row.below].bone_id;
		// Compares indices only. Equal ones are let through just for the pelvis: a bone may be
		// both pelvis and hip, but shoulder and hand can't be one bone.
		FAIL_AS_V(vformat("Condition \"%s\" is true. Returned: false", row.misplaced).utf8().get_data(),
				above > below || (above == below && row.above != PELVIS), false);
	}

	// Needs the positions from capture_animated_pose, so the capture comes before this call.
	for (Limb &limb : limbs) {
		limb.lengths[0] = limb.positions[0].distance_to(limb.positions[1]);
		limb.lengths[1] = limb.positions[1].distance_to(limb.positions[2]);
	}
	const Torso torso = _get_torso(&HumanLikeModel::_get_anim_pose);
	for (const Girdle girdle : { SHOULDERS, HIPS }) {
		const Triangle ring = torso.get_triangle(girdle, girdle == SHOULDERS ? RIGHT : LEFT);
		// The three sides of the triangle, always in this order: origin to second, first to
		// origin, second to first.
		ring_lengths[girdle][0] = ring.origin.distance_to(ring.second);
		ring_lengths[girdle][1] = ring.first.distance_to(ring.origin);
		ring_lengths[girdle][2] = ring.second.distance_to(ring.first);
	}
	return true;
}

// Null for a bone outside the body, and also for the -1 that a bone without parent reports. If two
// parts share a bone, the first one is found.
const HumanLikeModel::HumanSkeleton *HumanLikeModel::find_human_skeleton(int p_bone) const {
	for (const HumanSkeleton &part : humanSkeletons) {
		if (part.bone_id == p_bone) {
			return &part;
		}
	}
	return nullptr;
}

// The steps depend on each other: ids first, then the pose that is read through them, then the
// lengths measured from that pose. Null if a bone is missing or misplaced.
std::unique_ptr<HumanLikeInverseKinematic::Task> HumanLikeInverseKinematic::create_task(
		Skeleton &r_skeleton, const BoneNames &p_bone_names, int p_init_look_at_direction) {
	auto task = std::make_unique<Task>();
	task->skeleton = r_skeleton.get_instance_id();
	HumanLikeModel &model = task->model;
	model.init_look_at_direction = p_init_look_at_direction;
	// Kept so that solve_frame can tell when the skeleton has lost bones and the ids may no longer
	// fit.
	model.bone_count = r_skeleton.get_bone_count();
	for (int i = 0; i < HUMAN_BONE_NUMS; ++i) {
		model.humanSkeletons[i].bone_id = r_skeleton.find_bone(p_bone_names[i]);
		if (model.humanSkeletons[i].bone_id < 0) {
			return nullptr;
		}
	}
	model.capture_animated_pose(r_skeleton);
	for (HumanLikeModel::HumanSkeleton &part : model.humanSkeletons) {
		// What a frame takes from the one before is there for the first one too.
		part.ik_pose = model.bone_poses[part.bone_id];
	}
	model.find_spine_bones(r_skeleton);
	if (!model.create_groups()) {
		return nullptr;
	}
	LocalVector<Transform> rest_poses;
	r_skeleton.get_global_rest_poses(rest_poses);
	for (int i = 0; i < LIMB_NUMS; ++i) {
		const auto get_rest = [&](int p_joint) { return rest_poses[model.humanSkeletons[LIMB_BONES[i][p_joint]].bone_id].origin; };
		// From root to tip in the rest pose. set_magnet works from this, so the side a limb bends
		// to does not change with the animation.
		model.limbs[i].rest_axis = get_rest(2) - get_rest(0);
		model.limbs[i].rest_middle = get_rest(1);
	}
	return task;
}

void HumanLikeInverseKinematic::set_magnet(Task &r_task, int p_limb, const Vector3 &p_magnet) {
	const Skeleton *skeleton = Object::cast_to<Skeleton>(ObjectDB::get_instance(r_task.skeleton));
	if (!skeleton) {
		return;
	}
	HumanLikeModel::Limb &limb = r_task.model.limbs[p_limb];
	limb.magnet = skeleton->get_global_transform().affine_inverse().xform(p_magnet);
	// Normal of the plane through the limb at rest and the magnet. For an axis (0, -1, 0) and a
	// magnet at (0, 0, 1) from the middle it is (-1, 0, 0). A magnet in line with the limb gives
	// zero, and so no side.
	limb.magnet_normal = limb.rest_axis.cross(limb.magnet - limb.rest_middle).normalized();
}

void HumanLikeModel::capture_animated_pose(Skeleton &r_skeleton) {
	r_skeleton.get_origin_global_poses(bone_poses);
	for (int i = 0; i < LIMB_NUMS; ++i) {
		for (int joint = 0; joint < 3; ++joint) {
			// Throws away the last solved places, so the next solve starts from the captured pose.
			limbs[i].positions[joint] = _get_anim_pose(LIMB_BONES[i][joint]).origin;
		}
	}
}

// Limbs.

Vector3 HumanLikeModel::_get_pole(const Limb &p_limb, bool p_is_leg) const {
	// Arms are drawn to the magnet itself.
	if (!p_is_leg) {
		return p_limb.magnet;
	}
	const Vector3 ahead = (p_limb.goal.origin - p_limb.positions[0]).normalized();
	// For legs the pole goes along with the foot: half the leg's length towards the goal, then two
	// units to the magnet's side. With the hip at the origin, lengths of 0.4 and 0.4, ahead (0,
	// -1, 0) and normal (-1, 0, 0) it is (0, -0.4, 2).
	return p_limb.positions[0] + ahead * (0.5f * (p_limb.lengths[0] + p_limb.lengths[1])) + p_limb.magnet_normal.cross(ahead) * 2;
}

// Pulls joint p_joint, 1 for the middle or 2 for the tip, to p_goal while the root stays put. One
// round goes from the goal back to the root and then forwards again.
void HumanLikeModel::_solve_limb(Limb &r_limb, int p_joint, const Vector3 &p_goal, const Reference *p_reference) const {
	Vector3(&positions)[3] = r_limb.positions;
	iterate([&] {
		Vector3 place = p_goal;
		for (int i = p_joint; i > 0; --i) {
			positions[i] = place;
			place += (positions[i - 1] - place).normalized() * r_limb.lengths[i - 1];
		}
		// The backward pass ignores where the root belongs; this puts it back, and the forward
		// pass restores the lengths from there.
		positions[0] = r_limb.root_origin;
		for (int i = 0; i < 2; ++i) {
			r_limb.directions[i] = (positions[i + 1] - positions[i]).normalized();
			// When the middle is pulled the tip stays where it is, but the direction towards it
			// has been noted by now.
			if (i == p_joint) {
				break;
			}
			Vector3 next = positions[i] + r_limb.directions[i] * r_limb.lengths[i];
			if (i == 0 && p_reference) {
				next = p_reference->limit.constrain_to_cone(
						next, r_limb.lengths[0], p_reference->parent, positions[0], p_reference->from_world);
				// The cone may have moved the joint, so the direction from before no longer fits.
				r_limb.directions[0] = (next - positions[0]).normalized();
			}
			positions[i + 1] = next;
		}
		return positions[2].distance_to(r_limb.goal.origin);
	});
}

void HumanLikeModel::_apply_limb_pose(int p_limb, const Skeleton &p_skeleton, bool p_ends_in_middle) {
	const Limb &limb = limbs[p_limb];
	const int last = p_ends_in_middle ? 1 : 2;
	for (int joint = 0; joint <= last; ++joint) {
		const Transform &pose = _get_anim_pose(LIMB_BONES[p_limb][joint]);
		Basis basis;
		if (joint == last) {
			// The tip is turned like the goal. The goal's own scale is taken out and the captured
			// one put back, so a scaled target can't swell the hand.
			basis = limb.goal.basis.orthonormalized().scaled(pose.basis.get_scale());
		} else {
			const Vector3 bone = _get_anim_pose(LIMB_BONES[p_limb][joint + 1]).origin - pose.origin;
			// Turned from the captured direction to the solved one, on top of the captured basis,
			// which keeps the bone's scale.
			basis = Basis(rotation_between(bone, limb.directions[joint])) * pose.basis;
		}
		humanSkeletons[LIMB_BONES[p_limb][joint]].ik_pose = Transform(basis, limb.positions[joint]);
	}
	if (p_ends_in_middle) {
		// What hangs on the knee keeps its place there.
		HumanSkeleton &ankle = humanSkeletons[LIMB_BONES[p_limb][2]];
		if (const HumanSkeleton *parent = find_human_skeleton(p_skeleton.get_bone_parent(ankle.bone_id))) {
			// The ankle's captured pose relative to its parent, set onto the parent's new pose. If
			// the parent is no part of the body, the ankle keeps the pose it had.
			ankle.ik_pose = parent->ik_pose * bone_poses[parent->bone_id].affine_inverse() * bone_poses[ankle.bone_id];
		}
	}
}

// The head stays on its neck and looks at its target, if there is one.
void HumanLikeModel::_apply_head_pose(bool p_has_target) {
	const Transform &pose = _get_anim_pose(HEAD);
	Transform &head = humanSkeletons[HEAD].ik_pose;
	// Moves the head rigidly with the neck, so the neck has to be solved before.
	head = get_ik_pose(NECK) * _get_anim_pose(NECK).affine_inverse() * pose;
	if (!p_has_target) {
		return;
	}
	head.basis = Basis();
	if (init_look_at_direction == 0 || init_look_at_direction < -3 || init_look_at_direction > 3) {
		return;
	}
	// A look direction of -3 gives axis 2, and the sign below points that axis away from the goal.
	const int axis = std::abs(init_look_at_direction) - 1;
	const Vector3 ahead = (head_goal - head.origin).normalized() * real_t(SIGN(init_look_at_direction));
	Basis basis;
	basis.set_axis(axis, ahead);
	// The axis that keeps its side, and the one between both.
	const int steady = axis == 2 ? 0 : 2, across = 3 - axis - steady;
	const bool is_next = (steady + 1) % 3 == axis;
	const Vector3 side = pose.basis.get_axis(steady).normalized();
	// The order of the factors keeps the basis right-handed. For axis y the steady one is z, and y
	// cross z gives x; for axis x, z cross x gives y.
	basis.set_axis(across, is_next ? side.cross(ahead) : ahead.cross(side));
	const Vector3 between = basis.get_axis(across);
	// Both factors have length 1, so this holds for angles below about 0.0001 radians, where the
	// cross product no longer gives a usable direction.
	if (between.length_squared() < 1e-8f) {
		// The head looks along the steady axis, or at itself.
		head.basis = Basis(rotation_between(pose.basis.get_axis(axis), ahead)) * pose.basis;
		return;
	}
	// The captured side need not be at right angles to the new direction, so it is worked out
	// again from the other two.
	basis.set_axis(steady, is_next ? ahead.cross(between) : between.cross(ahead));
	head.basis = basis.orthonormalized().scaled(pose.basis.get_scale());
}

// A frame.

void HumanLikeModel::_set_goals(const Transform &p_skeleton_pose, const Settings &p_settings) {
	// Goals are as far away as the scale makes them, but it doesn't bend their axes.
	const Vector3 scale = p_skeleton_pose.basis.get_scale();
	const Transform to_skeleton = p_skeleton_pose.affine_inverse();
	const Transform unscaled = to_skeleton.scaled(scale);
	const float weight = p_settings.weights[WEIGHT_ANIMATION_2_IK];
	const auto get_goal = [&](int p_human_bone, const Transform &p_target) {
		Transform goal = unscaled * p_target;
		// With a scale of 2 and a target at 4 the goal lies at 2, while its axes keep length 1.
		goal.origin /= scale;
		// From 0.99 on the goal is taken as it is; below that it is mixed with the captured pose.
		return weight >= 0.99f ? goal : _get_anim_pose(p_human_bone).interpolate_with(goal, weight);
	};
	const auto get_place = [&](int p_human_bone, const Transform &p_target) {
		return _get_anim_pose(p_human_bone).origin.linear_interpolate(to_skeleton.xform(p_target.origin), weight);
	};
	for (int i = 0; i < LIMB_NUMS; ++i) {
		const HumanBone tip = LIMB_BONES[i][2];
		// A limb left to its animation aims at its own captured tip, whatever the weight.
		limbs[i].goal = p_settings.limb_animation_flags[i] ? _get_anim_pose(tip) : get_goal(tip, targets[i]);
	}
	head_goal = get_goal(HEAD, targets[TARGET_HEAD_ORIENTATION]).origin;
	head_target = get_place(HEAD, targets[TARGET_HEAD_POSITION]);
	pelvis_target = get_place(PELVIS, targets[TARGET_PELVIS]);
}

// Order matters: goals are blended with the captured pose, the torso is solved from the goals, and
// limbs and head hang on the torso.
void HumanLikeInverseKinematic::solve_frame(Task &r_task, const Settings &p_settings) {
	Skeleton *skeleton = Object::cast_to<Skeleton>(ObjectDB::get_instance(r_task.skeleton));
	HumanLikeModel &model = r_task.model;
	if (!skeleton || skeleton->get_bone_count() < model.bone_count) {
		return;
	}
	if (p_settings.weights[WEIGHT_ANIMATION_2_IK] <= 0.01f) {
		// With next to no weight the overrides are released, for bones outside the body too, so
		// the animation shows unchanged.
		for (int i = 0; i < skeleton->get_bone_count(); ++i) {
			skeleton->set_bone_global_pose_override(i, Transform(), 0, false);
		}
		return;
	}
	const Transform skeleton_pose = skeleton->get_global_transform();
	if (skeleton_pose.basis.determinant() == 0) {
		// Shrunk to nothing.
		return;
	}
	const AnimationPlayer *player = Object::cast_to<AnimationPlayer>(ObjectDB::get_instance(r_task.animation_player));
	const AnimationTree *tree = Object::cast_to<AnimationTree>(ObjectDB::get_instance(r_task.animation_tree));
	if ((player && player->is_playing()) || (tree && tree->is_active())) {
		// Without a running animation the pose captured earlier stays the base.
		model.capture_animated_pose(*skeleton);
	}
	model._set_goals(skeleton_pose, p_settings);
	model.apply_pelvis_position(model.solve_body(p_settings));
	model.fit_neck_and_spine(*skeleton);

	const Basis from_world = skeleton_pose.basis.inverse();
	for (int i = 0; i < LIMB_NUMS; ++i) {
		HumanLikeModel::Limb &limb = model.limbs[i];
		const bool is_leg = i >= 2, ends_in_middle = is_leg && p_settings.use_knees_as_end_effector;
		if (p_settings.use_magnet) {
			// A first solve draws the middle joint to its pole. It only settles which way the limb
			// bends, and the solve for the tip starts from there.
			model._solve_limb(limb, 1, ends_in_middle ? limb.goal.origin : model._get_pole(limb, is_leg), nullptr);
		}
		HumanLikeModel::Reference reference = { p_settings.limits[i], Vector3(), from_world };
		const int parent = skeleton->get_bone_parent(model.humanSkeletons[LIMB_BONES[i][0]].bone_id);
		const bool is_limited = parent >= 0 && !reference.limit.is_free();
		if (is_limited) {
			reference.parent = skeleton->get_bone_global_pose(parent).origin;
			// Looked up and counted again after asking for the pose, before the pointer is used
			// any further.
			skeleton = Object::cast_to<Skeleton>(ObjectDB::get_instance(r_task.skeleton));
			if (!skeleton || skeleton->get_bone_count() < model.bone_count) {
				return;
			}
		}
		model._solve_limb(limb, ends_in_middle ? 1 : 2, limb.goal.origin, is_limited ? &reference : nullptr);
		model._apply_limb_pose(i, *skeleton, ends_in_middle);
	}
	model._apply_head_pose(p_settings.has_head_orientation);
	for (int i = 0; i < HUMAN_BONE_NUMS; ++i) {
		if (i != PELVIS && i != NECK) {
			// Full weight and persistent: the pose holds after the frames stop, until it is
			// overridden anew or released.
			skeleton->set_bone_global_pose_override(model.humanSkeletons[i].bone_id, model.humanSkeletons[i].ik_pose, 1, true);
		}
	}
}
