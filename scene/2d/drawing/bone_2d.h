// A bone of the `Skeleton2D` above it, which it finds through an unbroken chain of bones. Where it is compared with its rest bends the
// polygons that are painted with it.
#pragma once

#include "scene/2d/node_2d.h"

class Skeleton2D;

class Bone2D : public Node2D {
	OBJECT_CLASS(Bone2D, Node2D);

	friend class Skeleton2D;

	// Both only inside the tree; null when there is none.
	Bone2D *parent_bone = nullptr;
	Skeleton2D *skeleton = nullptr;
	// Relative to the parent.
	Transform2D rest;
	// For editors.
	float default_length = 16;
	// The skeleton sets it with each setup.
	int index_in_skeleton = -1;

	void _join_skeleton();

protected:
	static void _bind_methods();
	void _notification(int p_what);

public:
	Bone2D() { set_notify_local_transform(true); }

	void set_rest(const Transform2D &p_rest);
	Transform2D get_rest() const { return rest; }
	void apply_rest() { set_transform(rest); }
	Transform2D get_skeleton_rest() const { return parent_bone ? parent_bone->get_skeleton_rest() * rest : rest; }
	int get_index_in_skeleton() const;
	void set_default_length(float p_length) { default_length = p_length; }
	float get_default_length() const { return default_length; }
};
