// Bones, each with a rest relative to its parent and a pose relative to that rest. From these come the global poses, relative to the
// skeleton, which move skinned meshes and the nodes bound to bones.
//
// Changes only ask for an update: the next flush of the message queue makes one for all of them, or a question for a global pose does.
//
// Sources: skeleton.cpp, skeleton_binding.cpp (stored properties and the script interface).
#pragma once

#include "core/containers/hash_map.h"
#include "core/containers/local_vector.h"
#include "core/containers/set.h"
#include "scene/3d/skeletons/skin_reference.h"
#include "scene/3d/spatial.h"

class PhysicalBone;

class Skeleton : public Spatial {
	OBJECT_CLASS(Skeleton, Spatial);

	friend class SkinReference;

	struct Bone {
		String name;
		// Whether the pose counts.
		bool enabled = true;
		bool rest_disabled = false;
		bool custom_pose_enabled = false;
		// The amount falls back to 0 with the next update.
		bool override_resets = false;
		// -1 at a root. Scenes give it before that bone exists.
		int parent = -1;
		float override_amount = 0;
		Transform rest;
		Transform pose;
		Transform global_pose;
		Transform custom_pose;
		// Relative to the skeleton.
		Transform override_pose;
		LocalVector<ObjectID> bound_node_ids;
		// Further ones, as a scene tells them before the skeleton is in the tree with its children.
		LocalVector<NodePath> waiting_paths;
		ObjectID physical_bone_id = 0;
	};

	Set<SkinReference *> skin_bindings;
	LocalVector<Bone> bones;
	HashMap<String, int> bone_indices;
	// Parents first.
	LocalVector<int> process_order;
	bool process_order_dirty = true;
	// The global poses are older than what they come from.
	bool update_pending = false;
	// The message queue holds a notification that updates them.
	bool update_queued = false;
	bool updating = false;
	// While "skeleton_updated" is emitted.
	bool telling = false;
	// How often it was, in the frame of this number.
	int told_in_frame = 0;
	uint64_t told_frame = 0;
	// Counts up when bones are added or cleared.
	uint64_t bone_set_version = 1;
	bool show_bones = false;

	void _schedule_update();
	void _update_process_order();
	// Where the bone is, with its parent where it was worked out last.
	Transform _get_posed(const Bone &p_bone) const;
	void _update();
	void _tell_update();
	void _update_if_pending() const;
	// The product of a transform of each bone from the root to this one.
	template <typename F>
	Transform _accumulate(int p_bone, F p_get_transform) const;
	template <typename F>
	void _accumulate_all(LocalVector<Transform> &r_poses, F p_get_transform);
	Ref<Skin> _make_default_skin();
	void _restore_bound_children(int p_bone, const Array &p_paths);
	void _bind_waiting();
	Array _get_bound_paths(int p_bone) const;
	void _tell_physical_bones();

protected:
	static void _bind_methods();
	void _notification(int p_what);
	bool _set(const StringName &p_name, const Variant &p_value);
	bool _get(const StringName &p_name, Variant &r_value) const;
	void _get_property_list(List<PropertyInfo> *p_list) const;

public:
	enum {
		NOTIFICATION_UPDATE_SKELETON = 50,
	};

	void add_bone(const String &p_name);
	int find_bone(const String &p_name) const;
	void clear_bones();
	int get_bone_count() const { return int(bones.size()); }
	String get_bone_name(int p_bone) const;
	// Between commas, for property hints.
	String get_joined_bone_names() const;
	void set_bone_parent(int p_bone, int p_parent);
	int get_bone_parent(int p_bone) const;
	bool is_bone_ancestor_of(int p_bone, int p_ancestor) const;
	// Makes it a root that rests where it did.
	void unparent_bone_and_rest(int p_bone);
	// Takes the rests as relative to the skeleton and makes them relative to the parents.
	void localize_rests();

	void set_bone_rest(int p_bone, const Transform &p_rest);
	Transform get_bone_rest(int p_bone) const;
	void set_bone_disable_rest(int p_bone, bool p_disable);
	bool is_bone_rest_disabled(int p_bone) const;
	void set_bone_enabled(int p_bone, bool p_enabled);
	bool is_bone_enabled(int p_bone) const;
	void set_bone_pose(int p_bone, const Transform &p_pose);
	Transform get_bone_pose(int p_bone) const;
	// Applied after the pose.
	void set_bone_custom_pose(int p_bone, const Transform &p_custom_pose);
	Transform get_bone_custom_pose(int p_bone) const;
	// Mixed into the global pose, in the next update only unless it is persistent.
	void set_bone_global_pose_override(int p_bone, const Transform &p_pose, float p_amount, bool p_persistent = false);
	void clear_bones_global_pose_override();
	Transform get_bone_global_pose(int p_bone) const;
	// Relative to the skeleton, without custom poses and overrides.
	Transform hvk_get_bone_global_rest_pose(int p_bone) const;
	Transform hvk_get_bone_origin_global_pose(int p_bone) const;
	// The same of all bones at once.
	void get_global_rest_poses(LocalVector<Transform> &r_poses);
	void get_origin_global_poses(LocalVector<Transform> &r_poses);

	// Bound nodes get the bone's global pose as their transform.
	void bind_child_node_to_bone(int p_bone, Node *p_node);
	void unbind_child_node_from_bone(int p_bone, Node *p_node);
	Array get_bound_child_nodes_to_bone(int p_bone) const;

	// A ragdoll: the bodies of bones. One for each bone; each hangs on the one of the nearest bone above that has one.
	void bind_physical_bone_to_bone(int p_bone, PhysicalBone *p_physical_bone);
	void unbind_physical_bone_from_bone(int p_bone);
	PhysicalBone *get_physical_bone(int p_bone) const;
	PhysicalBone *get_physical_bone_parent(int p_bone) const;
	// The named bones and all below them fall, from the first bone on without names. All others hold them as they are animated.
	void physical_bones_start_simulation(const Array &p_bones = Array());
	void physical_bones_stop_simulation();
	void physical_bones_add_collision_exception(const RID &p_exception);
	void physical_bones_remove_collision_exception(const RID &p_exception);

	// One for each skin. Without one, a new skin holds the bones as they rest.
	Ref<SkinReference> register_skin(const Ref<Skin> &p_skin);

	// For animations of imported scenes, which name nodes in place of bones.
	void set_node_anim_transform(const StringName &p_name, const Transform &p_transform) { _schedule_update(); }
	void hvk_set_show_bones_property_flag(bool p_flag) { show_bones = p_flag; }
	bool hvk_get_show_bones_property_flag() const { return show_bones; }

	Skeleton() = default;
	~Skeleton() override;
};
