/*
 * Checks a cone that limits how far a bone may bend, and a solver that poses a skeleton. For the
 * cone, a direction becomes a bone end, is constrained, and the remaining angle is measured. For
 * the solver, a skeleton is built and solved once, then the solver or the skeleton is deleted from
 * inside the signal that tells of the new pose.
 */
#include "core/object/class_db.h"
#include "scene/3d/skeletons/human_like_ik.h"
#include "scene/3d/skeletons/joint_geometry.h"
#include "scene/3d/skeletons/skeleton.h"
#include "tests/reports.h"
#include "tests/scene/scene_stage.h"

#include <gtest/gtest.h>
#include <random>

// A bone of length 2 that hangs on a joint at (0, 0, -1), whose parent is at the origin: x is right, y up, and -z straight on.
static Vector3 limit(const ConeLimit &p_limit, const Vector3 &p_direction) {
	const Vector3 joint(0, 0, -1);
	// Dividing by the bone's length gives a vector of length 1 if that length was kept.
	return (p_limit.constrain_to_cone(joint + p_direction.normalized() * 2, 2, Vector3(), joint, Basis()) - joint) / 2;
}

static float get_degrees(const Vector3 &p_direction) { return Math::rad2deg(p_direction.angle_to(Vector3(0, 0, -1))); }

TEST(JointGeometry, KeepsBonesInTheirCones) {
	// The angles run up, right, down, left. The last number turns them about the axis: 90 moves
	// each limit on by one side, so up gets the 70 of the left.
	const ConeLimit narrow = { { 10, 30, 50, 70 }, 0 };
	const ConeLimit wide = { { 100, 120, 140, 160 }, 0 };
	const ConeLimit mixed = { { 20, 120, 40, 120 }, 0 };
	const ConeLimit turned = { { 10, 30, 50, 70 }, 90 };
	// At a right angle, and behind the joint.
	for (const float ahead : { 0.0f, -0.5f }) {
		const struct {
			const ConeLimit &limit;
			float up, right, down, left;
		} cases[] = {
			{ narrow, 10, 30, 50, 70 },
			{ mixed, 20, 120, 40, 120 },
			{ turned, 70, 10, 30, 50 },
		};
		for (const auto &row : cases) {
			// The bend before limiting: 90 degrees for 0, about 116.6 for -0.5. A limit of 120
			// exceeds both and leaves the bone alone.
			const float bent = Math::rad2deg(std::atan2(1, ahead));
			EXPECT_NEAR(get_degrees(limit(row.limit, Vector3(0, 1, -ahead))), MIN(row.up, bent), 0.01);
			EXPECT_NEAR(get_degrees(limit(row.limit, Vector3(1, 0, -ahead))), MIN(row.right, bent), 0.01);
			EXPECT_NEAR(get_degrees(limit(row.limit, Vector3(0, -1, -ahead))), MIN(row.down, bent), 0.01);
			EXPECT_NEAR(get_degrees(limit(row.limit, Vector3(-1, 0, -ahead))), MIN(row.left, bent), 0.01);
		}
	}
	EXPECT_NEAR(get_degrees(limit(wide, Vector3(1, 0, 9))), 120, 0.01);

	// Whatever the limits, a bone keeps its length.
	std::mt19937 random(1);
	std::uniform_real_distribution<float> angle(0, 180), coordinate(-1, 1);
	for (int i = 0; i < 20000; ++i) {
		ConeLimit any;
		for (float &a : any.angles) {
			// Every third round uses just 0, 90 and 180. Every fifth direction below lies on the
			// axis itself, where no side is favoured.
			a = i % 3 ? angle(random) : std::round(angle(random) / 90) * 90;
		}
		const Vector3 direction =
				i % 5 ? Vector3(coordinate(random), coordinate(random), coordinate(random)) : Vector3(0, 0, i % 2 ? 1 : -1);
		ASSERT_NEAR(limit(any, direction).length(), 1, 1e-4);
	}
}

// Ends a skeleton, or the solver, as soon as the bones have moved.
class Spoiler : public Object {
	OBJECT_CLASS(Spoiler, Object);

protected:
	static void _bind_methods() { ClassDB::bind_method({ "spoil" }, &Spoiler::spoil); }

public:
	Node *victim = nullptr;

	void spoil() {
		if (victim) {
			// The pointer is cleared before the deletion, so a repeated signal does nothing.
			memdelete(std::exchange(victim, nullptr));
		}
	}
};

TEST(HumanLikeIK, OutlivesWhatItsPosesEnd) {
	static constexpr const char *PARTS[] = { "pelvis", "neck", "head", "right_shoulder", "right_elbow", "right_hand", "left_shoulder",
		"left_elbow", "left_hand", "right_hip", "right_knees", "right_ankle", "left_hip", "left_knees", "left_ankle" };
	SceneStage stage;
	ClassDB::register_class<Spoiler>();
	for (const bool ends_skeleton : { false, true }) {
		Skeleton *skeleton = stage.add<Skeleton>();
		HumanLikeIK *ik = stage.add<HumanLikeIK>(skeleton);
		const Silence silence;
		for (int i = 0; i < int(std::size(PARTS)); ++i) {
			skeleton->add_bone(PARTS[i]);
			// Even bones in a circle do no harm.
			skeleton->set_bone_parent(i, ends_skeleton ? (i + 1) % int(std::size(PARTS)) : i - 1);
			skeleton->set_bone_rest(i, Transform(Basis(), Vector3(0.1f * i, 1, 0)));
			ik->set(String(PARTS[i]) + "_bone", PARTS[i]);
		}
		ik->set("left_hip_constraint_angle1", 10);
		ik->start(true);
		EXPECT_TRUE(std::isfinite(skeleton->get_bone_global_pose(5).origin.length()));

		Spoiler spoiler;
		// The solver was added under the skeleton, so deleting the skeleton ends both.
		spoiler.victim = ends_skeleton ? static_cast<Node *>(skeleton) : ik;
		skeleton->connect("skeleton_updated", &spoiler, "spoil");
		ik->start();
		stage.step();
		EXPECT_EQ(spoiler.victim, nullptr);
	}
}
