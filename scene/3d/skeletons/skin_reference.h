// Ties a skin to a skeleton: holds the rendering server's skeleton, with one bone for each bind of the skin, and keeps it at the poses
// of the bones. The skeleton makes it; meshes that the skin moves share it.
#pragma once

#include "core/containers/local_vector.h"
#include "scene/3d/skeletons/skin.h"

class Skeleton;

class SkinReference : public Reference {
	OBJECT_CLASS(SkinReference, Reference);

	friend class Skeleton;

	// Null once it is gone.
	Skeleton *owner_skeleton = nullptr;
	RID skeleton_rid;
	Ref<Skin> skin;
	// The skeleton's bones as they were when the binds were looked up. 0 asks for it anew.
	uint64_t seen_version = 0;
	// For each bind its bone, and what the server was told last.
	LocalVector<uint32_t> bind_bone_indices;
	LocalVector<Transform> sent_transforms;

	void _skin_changed();
	uint32_t _find_bone(int p_bind) const;
	// Tells the server where the bones are now.
	void _refresh();

protected:
	static void _bind_methods();

public:
	SkinReference() = default;
	~SkinReference() override;

	RID get_skeleton() const { return skeleton_rid; }
	Ref<Skin> get_skin() const { return skin; }
	Skeleton *get_skeleton_node() const { return owner_skeleton; }
};
