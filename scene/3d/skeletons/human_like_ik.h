// Poses the human body of its parent skeleton so that hands, feet, pelvis and head reach their targets: each frame once it has started,
// or once only. The bones that make up the body are named one by one; while one is missing nothing happens.
//
// What can be set is one table in human_like_ik.cpp.
#pragma once

#include "scene/3d/skeletons/human_like_inverse_kinematic.h"
#include "scene/3d/spatial.h"

#include <span>

// Kinds of settings; some come several times.
enum class HumanLikeSetting : int;

class HumanLikeIK : public Spatial {
	OBJECT_CLASS(HumanLikeIK, Spatial);

	using Solver = HumanLikeInverseKinematic;

	// A path, and the node that was found there.
	struct NodeLink {
		NodePath path;
		ObjectID node = 0;
	};

	Solver::BoneNames bone_names;
	Solver::Settings settings;
	// Global, for as long as there is no node.
	Solver::Targets target_transforms;
	std::array<NodeLink, Solver::TARGET_NUMS> target_nodes;
	std::array<NodeLink, Solver::LIMB_NUMS> magnet_nodes;
	NodePath animation_player_node;
	NodePath animation_tree_node;
	int init_look_at_direction = 2;
	float min_distance = 0.01f;
	int max_iterations = 10;
	// For tools, which show the targets.
	bool turn_on_gizmo = true;

	ObjectID skeleton = 0;
	// Shared with the frame that is under way, whose end it may not live to see.
	std::shared_ptr<Solver::Task> task;

	void _find_nodes(std::span<NodeLink> p_links);
	// Where a node has gone, its last place stays.
	void _follow_nodes();
	void _find_animation();
	void _reload_task();
	void _solve();

	// Accessors of one setting each, made from the table.
	template <HumanLikeSetting S, int I>
	static auto &_entry(HumanLikeIK &r_node);
	template <HumanLikeSetting S, int I, typename T>
	void _set_entry(T p_value);
	template <HumanLikeSetting S, int I, typename T>
	T _get_entry() const;
	template <size_t Row>
	static void _bind_row();
	// Settings that are not read anew with each frame.
	void _setting_changed(HumanLikeSetting p_setting, int p_index);

protected:
	static void _bind_methods();
	void _notification(int p_what);

public:
	Skeleton *get_parent_skeleton() const;
	bool is_running() const { return is_processing_internal(); }
	void start(bool p_one_time = false);
	// The body keeps its pose.
	void stop();
};
