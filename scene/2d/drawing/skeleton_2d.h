// Bones that bend 2D polygons. They are `Bone2D` nodes below the skeleton, each a child of the skeleton or of another bone. The
// skeleton numbers them in the order of the tree and tells the rendering server how far each has moved from its rest.
//
// Changes only mark what is stale; a deferred call works it out, once however many there were.
#pragma once

#include "scene/2d/node_2d.h"

class Bone2D;

class Skeleton2D : public Node2D {
	OBJECT_CLASS(Skeleton2D, Node2D);

	friend class Bone2D;

	struct Bone {
		Bone2D *bone = nullptr;
		// -1 for a child of the skeleton.
		int parent_index = -1;
		// Both in the skeleton's space.
		Transform2D skeleton_pose;
		Transform2D inverse_skeleton_rest;
	};
	// Parents before their children, unless the setup is stale. Bones leave when they leave the tree.
	Vector<Bone> bones;
	bool bone_setup_dirty = true;
	bool transform_dirty = true;
	QueuedCall transform_update;
	// Empty only without a rendering server.
	RID skeleton_rid;

	void _queue_update();
	void _queue_bone_setup_update();
	void _queue_transform_update();
	void _add_bone(Bone2D *p_bone);
	void _remove_bone(const Bone2D *p_bone);
	void _update_transform();

protected:
	static void _bind_methods();
	void _notification(int p_what);

public:
	Skeleton2D();
	~Skeleton2D() override;

	int get_bone_count();
	Bone2D *get_bone(int p_idx) const;
	RID get_skeleton() const { return skeleton_rid; }
	// Numbers the bones at once, if that is needed.
	void _update_bone_setup();
};
