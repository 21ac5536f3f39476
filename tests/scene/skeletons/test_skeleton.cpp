/*
 * Lets a node that is bound to bones clear or delete their skeleton while being moved by it.
 * Asking for a bone's pose starts the update, the update moves the node, and its notification
 * strikes before the call has returned.
 */
#include "scene/3d/skeletons/skeleton.h"
#include "tests/reports.h"
#include "tests/scene/scene_stage.h"

#include <gtest/gtest.h>

// Follows a bone, and changes or ends its skeleton when it is moved.
class Meddler : public Spatial {
	OBJECT_CLASS(Meddler, Spatial);

protected:
	static void _bind_methods() {}
	void _notification(int p_what) {
		if (p_what != NOTIFICATION_LOCAL_TRANSFORM_CHANGED || !skeleton) {
			return;
		}
		seen = skeleton->get_bone_global_pose(0).origin;
		if (ends_it) {
			// Cleared first, so that later notifications stop at the check above.
			memdelete(std::exchange(skeleton, nullptr));
		} else {
			skeleton->clear_bones();
			skeleton->add_bone("other");
		}
	}

public:
	Skeleton *skeleton = nullptr;
	bool ends_it = false;
	Vector3 seen;
};

TEST(Skeleton, OutlivesWhatItsBonesMove) {
	SceneStage stage;
	for (const bool ends_it : { false, true }) {
		Skeleton *skeleton = stage.add<Skeleton>();
		Meddler *meddler = stage.add<Meddler>();
		meddler->set_notify_local_transform(true);
		meddler->ends_it = ends_it;
		meddler->skeleton = skeleton;
		for (const char *name : { "root", "tip", "nail" }) {
			skeleton->add_bone(name);
			skeleton->set_bone_rest(skeleton->get_bone_count() - 1, Transform(Basis(), Vector3(0, 1, 0)));
			skeleton->set_bone_parent(skeleton->get_bone_count() - 1, skeleton->get_bone_count() - 2);
		}
		skeleton->bind_child_node_to_bone(1, meddler);
		skeleton->bind_child_node_to_bone(2, meddler);
		const Ref<SkinReference> reference = skeleton->register_skin(Ref<Skin>());
		{
			const Silence silence;
			// Bone 2 is gone by the time the pose is returned, hence the identity.
			EXPECT_EQ(skeleton->get_bone_global_pose(2), Transform());
		}
		// In the middle of an update there is what stands already.
		EXPECT_EQ(meddler->seen, Vector3(0, 1, 0));
		EXPECT_EQ(reference->get_skeleton_node(), ends_it ? nullptr : skeleton);
		// Three rests of (0, 1, 0) stack up to a height of 3, and the bind pose is the inverse of
		// that.
		EXPECT_EQ(reference->get_skin()->get_bind_pose(2).origin, Vector3(0, -3, 0));
	}
}
