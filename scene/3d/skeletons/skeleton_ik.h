// Lets a chain of bones of its parent reach for a target: each frame once it has started, or once only.
#pragma once

#include "scene/3d/skeletons/fabrik_inverse_kinematic.h"
#include "scene/3d/spatial.h"

class SkeletonIK : public Node {
	OBJECT_CLASS(SkeletonIK, Node);

	StringName root_bone;
	StringName tip_bone;
	float interpolation = 1;
	// Global, for as long as there is no target node.
	Transform target;
	NodePath target_node;
	bool override_tip_basis = true;
	bool use_magnet = false;
	// Relative to the skeleton.
	Vector3 magnet;
	float min_distance = 0.01f;
	int max_iterations = 10;

	ObjectID skeleton = 0;
	ObjectID target_node_cache = 0;
	std::unique_ptr<FabrikInverseKinematic::Task> task;

	// Null when there is none.
	const Spatial *_find_target_node();
	Transform _get_current_target();
	void _refresh_goal();
	void _reload_task();
	void _solve();

protected:
	static void _bind_methods();
	void _notification(int p_what);
	void validate_property_info(PropertyInfo &r_property) const override;

public:
	void set_root_bone(const StringName &p_root_bone);
	StringName get_root_bone() const { return root_bone; }
	void set_tip_bone(const StringName &p_tip_bone);
	StringName get_tip_bone() const { return tip_bone; }
	// How far the chain goes towards the target; at 0 it is let go.
	void set_interpolation(float p_interpolation) { interpolation = p_interpolation; }
	float get_interpolation() const { return interpolation; }
	void set_target_transform(const Transform &p_target);
	Transform get_target_transform() const { return target; }
	void set_target_node(const NodePath &p_node);
	NodePath get_target_node() const { return target_node; }
	// Whether the tip takes the target's rotation, rather than adding it to its own.
	void set_override_tip_basis(bool p_override) { override_tip_basis = p_override; }
	bool is_override_tip_basis() const { return override_tip_basis; }
	// A magnet pulls the middle of the chain.
	void set_use_magnet(bool p_use) { use_magnet = p_use; }
	bool is_using_magnet() const { return use_magnet; }
	void set_magnet_position(const Vector3 &p_local_position) { magnet = p_local_position; }
	Vector3 get_magnet_position() const { return magnet; }
	// These two hold from the next chain on.
	void set_min_distance(float p_min_distance) { min_distance = p_min_distance; }
	float get_min_distance() const { return min_distance; }
	void set_max_iterations(int p_iterations) { max_iterations = p_iterations; }
	int get_max_iterations() const { return max_iterations; }

	Skeleton *get_parent_skeleton() const;
	bool is_running() const { return is_processing_internal(); }
	void start(bool p_one_time = false);
	// Drops what holds any bone of the skeleton.
	void stop();
};
