// Poses a human body from seven targets: two hands, two ankles, the pelvis, where the head is and what it looks at.
//
// Arms and legs are chains of two bones. Shoulders and hips each make a triangle with the pelvis. A frame goes from the middle outwards:
// targets that a limb can't reach pull its triangle along, both triangles agree on one torso, spine and neck follow it, and then each
// limb bends towards its target. What comes out reaches the skeleton as overrides of its global poses.
//
// Places and poses are relative to the skeleton unless it says otherwise. Main thread only.
//
// Sources: human_like_inverse_kinematic.cpp (tasks, limbs, the frame), human_like_torso.cpp (triangles, spine and neck).
#pragma once

#include "core/containers/local_vector.h"
#include "core/object/object.h"
#include "scene/3d/skeletons/joint_geometry.h"

#include <array>
#include <memory>

class Skeleton;

class HumanLikeInverseKinematic {
public:
	enum HumanBone : int {
		RIGHT_HAND,
		RIGHT_ELBOW,
		RIGHT_SHOULDER,
		LEFT_HAND,
		LEFT_ELBOW,
		LEFT_SHOULDER,
		PELVIS,
		HEAD,
		RIGHT_HIP,
		RIGHT_KNEE,
		RIGHT_ANKLE,
		LEFT_HIP,
		LEFT_KNEE,
		LEFT_ANKLE,
		NECK,
		HUMAN_BONE_NUMS
	};
	// Right arm, left arm, right leg, left leg: the order of all that comes in fours.
	static constexpr int LIMB_NUMS = 4;
	enum Target : int {
		// After those of the limbs.
		TARGET_HEAD_ORIENTATION = LIMB_NUMS,
		TARGET_HEAD_POSITION,
		TARGET_PELVIS,
		TARGET_NUMS
	};
	enum Weight : int {
		// From the animation below to the solved pose.
		WEIGHT_ANIMATION_2_IK,
		WEIGHT_SPINE_STIFFNESS,
		// From where the limbs pull the pelvis to its target.
		WEIGHT_PELVIS_OFFSET,
		// How the pulls of two limbs are weighed.
		WEIGHT_HAND_2_LEG,
		WEIGHT_RIGHT_2_LEFT_HAND,
		WEIGHT_RIGHT_2_LEFT_LEG,
		// How far the hips may turn, in degrees.
		WEIGHT_MAX_ANGLE_BTW_LOOP_CHAIN,
		// How far the torso turns until the head points to its position.
		WEIGHT_HEAD,
		WEIGHT_ROTATE_ATTENUATION,
		WEIGHT_NUMS
	};

	// What holds from one frame to the next.
	struct Settings {
		std::array<float, WEIGHT_NUMS> weights = { 1, 0, 0, 0.5f, 0.5f, 0.5f, 180, 0, 0 };
		// Of shoulders and hips.
		std::array<ConeLimit, LIMB_NUMS> limits;
		// Limbs that follow the animation rather than their targets.
		std::array<bool, LIMB_NUMS> limb_animation_flags = {};
		// Elbows and knees are pulled to one side.
		bool use_magnet = false;
		// The targets of the legs are those of the knees.
		bool use_knees_as_end_effector = false;
		// Without it the head looks where the animation has it look.
		bool has_head_orientation = false;
	};

	using BoneNames = std::array<StringName, HUMAN_BONE_NUMS>;
	// Global.
	using Targets = std::array<Transform, TARGET_NUMS>;

	class HumanLikeModel {
		friend class HumanLikeInverseKinematic;

		enum Side : int { RIGHT, LEFT };
		enum Girdle : int { SHOULDERS, HIPS };

		struct HumanSkeleton {
			int bone_id = -1;
			Transform ik_pose;
		};
		// Three joints; the first one is the shoulder or hip.
		struct Limb {
			Vector3 positions[3];
			// From a joint to the next.
			Vector3 directions[2];
			float lengths[2] = {};
			Vector3 root_origin;
			Transform goal;
			Vector3 magnet;
			// At rest, from the first joint to the last.
			Vector3 rest_axis;
			Vector3 rest_middle;
			// Of the plane that holds the limb and its magnet at rest.
			Vector3 magnet_normal;
		};
		// The pelvis, and shoulders and hips by `Girdle` and `Side`.
		struct Torso {
			Vector3 pelvis;
			Vector3 joints[2][2];

			Triangle get_triangle(Girdle p_girdle, Side p_first) const {
				return { pelvis, joints[p_girdle][p_first], joints[p_girdle][1 - p_first] };
			}
		};

		HumanSkeleton humanSkeletons[HUMAN_BONE_NUMS];
		// Of every bone, as animated when they were captured last.
		LocalVector<Transform> bone_poses;
		// The skeleton may gain bones later.
		int bone_count = 0;
		Limb limbs[LIMB_NUMS];
		// Of the ring from the pelvis over the two joints back to it: from each point to the one before.
		float ring_lengths[2][3] = {};

		// The bones above the shoulders; -1 where there is none.
		int shoulder_parents[2] = { -1, -1 };
		// From below the neck down to above the pelvis.
		LocalVector<int> spine_bones;
		// What hangs on the first of these.
		LocalVector<int> spine_children;
		// From above the pelvis up to the root.
		LocalVector<int> pelvis_ancestors;
		// What hangs on the first of these.
		LocalVector<int> pelvis_siblings;

		Targets targets;
		// In the frame that is under way.
		Vector3 pelvis_target;
		Vector3 head_target;
		Vector3 head_goal;
		// The head's axis that points to its target, from 1 to 3; negative for the other way.
		int init_look_at_direction = -1;

		const Transform &_get_anim_pose(int p_human_bone) const { return bone_poses[humanSkeletons[p_human_bone].bone_id]; }
		const Transform &get_ik_pose(int p_human_bone) const { return humanSkeletons[p_human_bone].ik_pose; }
		// Null for a bone without a part.
		const HumanSkeleton *find_human_skeleton(int p_bone) const;
		Torso _get_torso(const Transform &(HumanLikeModel::*p_get_pose)(int) const) const;

		bool create_groups();
		void find_spine_bones(const Skeleton &p_skeleton);
		void capture_animated_pose(Skeleton &p_skeleton);

		void _set_goals(const Transform &p_skeleton_pose, const Settings &p_settings);
		// Repeats a pass, which returns how far it ends from its goal, until that is near or comes no nearer.
		template <typename F>
		void iterate(F p_pass) const {
			float distance = 10000, previous = 0;
			// Limits may send a limb to and fro for ever.
			for (uint32_t left = MIN(uint32_t(max_iterations), 10000u); left > 0 && distance > min_distance; --left) {
				if (!(std::abs(double(previous) - distance) > 0.005)) {
					return;
				}
				previous = distance;
				distance = p_pass();
			}
		}

		// Moves a girdle's ring until one of its points, the pelvis being 0, is at the goal.
		void _solve_ring(Girdle p_girdle, Torso &r_torso, int p_point, const Vector3 &p_goal) const;
		Torso _pull_torso(Girdle p_girdle, Side p_side, const Vector3 &p_offset) const;
		Torso solve_body(const Settings &p_settings) const;
		void apply_pelvis_position(const Torso &p_torso);
		// Returns the bone's new pose.
		Transform orient_bone(Skeleton &r_skeleton, int p_bone, const Vector3 &p_position, const Quat &p_turn) const;
		void fit_neck_and_spine(Skeleton &r_skeleton);

		// Where its magnet draws the middle of a limb: the elbow to the magnet itself, the knee to that side of its way.
		Vector3 _get_pole(const Limb &p_limb, bool p_is_leg) const;
		// How a limb is limited at its first joint.
		struct Reference {
			ConeLimit limit;
			Vector3 parent;
			Basis from_world;
		};
		// Moves one joint of the limb to the goal, the first one being 0 and staying.
		void _solve_limb(Limb &r_limb, int p_joint, const Vector3 &p_goal, const Reference *p_reference) const;
		void _apply_limb_pose(int p_limb, const Skeleton &p_skeleton, bool p_ends_in_middle);
		void _apply_head_pose(bool p_has_target);

	public:
		float min_distance = 0.01f;
		// Negative for as many as it takes.
		int max_iterations = 20;
	};

	struct Task {
		ObjectID skeleton = 0;
		// What they play is taken over while they run.
		ObjectID animation_player = 0;
		ObjectID animation_tree = 0;
		HumanLikeModel model;
	};

	// Null where the skeleton lacks one of the bones, or, after a report, has a limb's end before its root.
	static std::unique_ptr<Task> create_task(Skeleton &r_skeleton, const BoneNames &p_bone_names, int p_init_look_at_direction);
	// These two are global.
	static void set_target(Task &r_task, int p_target, const Transform &p_pose) { r_task.model.targets[p_target] = p_pose; }
	static void set_magnet(Task &r_task, int p_limb, const Vector3 &p_magnet);
	// May run code that hears of the skeleton's poses.
	static void solve_frame(Task &r_task, const Settings &p_settings);
};
