// A node of the graph that an `AnimationTree` runs: plays an animation, or runs and weighs other nodes. What it needs to remember from
// one pass to the next lives in the tree, under the path of its place in the graph, so that one node can serve at several places.
//
// A script can make its own kind of node with methods named like the virtual ones below.
#pragma once

#include "core/containers/hash_map.h"
#include "core/containers/local_vector.h"
#include "core/object/object_guard.h"
#include "scene/animation/animation.h"

class AnimationPlayer;
class AnimationTree;

class AnimationNode : public Resource {
	OBJECT_CLASS(AnimationNode, Resource);

public:
	// What a parent's filter does to the tracks of a child.
	enum FilterAction : int {
		FILTER_IGNORE,
		// Lets only the filtered tracks through.
		FILTER_PASS,
		// Weighs only the others.
		FILTER_STOP,
		// Weighs only the filtered tracks; the others pass as they are.
		FILTER_BLEND,
	};
	struct ChildNode {
		StringName name;
		Ref<AnimationNode> node;
	};

	// A place in the graph of one tree, which owns it. One node may stand at several.
	struct Place {
		// "parameters/", and behind it the names of the nodes from the root down to this one, each with a "/".
		StringName base_path;
		// The values of the node's parameters, by their names.
		HashMap<StringName, Variant *> parameters;
		// Of the nodes that this one runs, by their names.
		HashMap<StringName, Place *> below;
	};

	// An animation that a node wants to see played in this pass.
	struct AnimationState {
		Ref<Animation> animation;
		// Who wants it. Its track weights count as they are at the end of the pass.
		Ref<AnimationNode> node;
		// As in `TrackStep`.
		float from = 0;
		float time = 0;
		float delta = 0;
		float blend = 0;
		bool seeked = false;
	};
	// One pass over the graph.
	class PassState {
		AnimationTree *const tree;
		AnimationPlayer *const player;
		const ObjectGuard tree_guard;
		const ObjectGuard player_guard;

	public:
		LocalVector<AnimationState> animation_states;
		// Nothing of an invalid pass is applied.
		bool valid = true;
		// A line each.
		String invalid_reasons;

		PassState(AnimationTree *p_tree, AnimationPlayer *p_player);
		// Null once a node has freed them.
		AnimationTree *get_tree() const { return tree_guard ? tree : nullptr; }
		AnimationPlayer *get_player() const { return player_guard ? player : nullptr; }
	};

private:
	struct Input {
		String name;
	};
	Vector<Input> inputs;
	// A set: all values are true.
	HashMap<NodePath, bool> filter_paths;
	bool filter_enabled = false;

	// By `AnimationTree::get_track_index`.
	LocalVector<float> track_weights;
	// These four are set while the node runs.
	PassState *state = nullptr;
	Place *place = nullptr;
	Vector<StringName> input_connections;
	AnimationNode *parent = nullptr;

	void _set_filters(const Array &p_filters);
	Array _get_filters() const;
	// Null once the tree is gone, and where the node has no such parameter.
	Variant *_find_parameter(const StringName &p_name) const;
	bool _weigh_child(AnimationNode *p_child, float p_blend, FilterAction p_filter) const;

protected:
	static void _bind_methods();
	void validate_property_info(PropertyInfo &r_property) const override;

	float _blend_node(const StringName &p_subpath, const Vector<StringName> &p_connections, AnimationNode *p_new_parent,
			const Ref<AnimationNode> &p_node, float p_time, bool p_seek, float p_blend, FilterAction p_filter = FILTER_IGNORE,
			bool p_optimize = true);
	// As `blend_animation`, for who knows where the last step ended.
	void _blend_step(const StringName &p_animation, float p_from, float p_time, float p_delta, bool p_seeked, float p_blend);
	AnimationNode *get_parent() const { return parent; }
	const PassState *get_state() const { return state; }
	void _tree_changed() { emit_signal("tree_changed"); }

public:
	virtual void get_parameter_list(List<PropertyInfo> *r_list) const;
	virtual Variant get_parameter_default_value(const StringName &p_name) const;
	virtual void get_child_nodes(List<ChildNode> *r_child_nodes) const;
	// The time is how far to go, or with `p_seek` where to jump to. Returns how many seconds are left to play.
	virtual float process(float p_time, bool p_seek);
	virtual String get_caption() const;
	virtual bool uses_filters() const { return false; }
	virtual Ref<AnimationNode> get_child_by_name(const StringName &p_name) const;

	void add_input(const String &p_name);
	void remove_input(int p_index);
	void set_input_name(int p_input, const String &p_name);
	int get_input_count() const { return inputs.size(); }
	String get_input_name(int p_input);

	void set_filter_path(const NodePath &p_path, bool p_enable);
	bool is_path_filtered(const NodePath &p_path) const { return filter_paths.has(p_path); }
	void set_filter_enabled(bool p_enable) { filter_enabled = p_enable; }
	bool is_filter_enabled() const { return filter_enabled; }

	// These are for `process`; they fail while the node doesn't run.
	void blend_animation(const StringName &p_animation, float p_time, float p_delta, bool p_seeked, float p_blend);
	float blend_node(const StringName &p_name, const Ref<AnimationNode> &p_node, float p_time, bool p_seek, float p_blend,
			FilterAction p_filter = FILTER_IGNORE, bool p_optimize = true);
	float blend_input(int p_input, float p_time, bool p_seek, float p_blend, FilterAction p_filter = FILTER_IGNORE, bool p_optimize = true);
	void make_invalid(const String &p_reason);
	Variant get_parameter(const StringName &p_name) const;
	void set_parameter(const StringName &p_name, const Variant &p_value);

	// Runs the node. The root of a graph has neither a parent nor connections.
	float _process_in_context(Place *p_place, AnimationNode *p_parent, PassState *p_state, float p_time, bool p_seek,
			const Vector<StringName> &p_connections);
	void reset_track_weights(int p_track_count);
	float get_track_weight(int p_index) const { return uint32_t(p_index) < track_weights.size() ? track_weights[p_index] : 0; }
	// Whether it is this node or anywhere below it. A graph can't hold itself.
	bool holds(const AnimationNode *p_node) const;
};

// A node that can stand alone, and so be the root of a graph.
class AnimationRootNode : public AnimationNode {
	OBJECT_CLASS(AnimationRootNode, AnimationNode);
};
