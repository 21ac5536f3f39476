// The older way to blend animations: a graph of named nodes inside the player itself, whose weights add up without being normalised.
// `AnimationTree` has taken its place.
//
// Sources: animation_tree_player.cpp (the graph and its stored form), animation_tree_player_pass.cpp, animation_tree_player_binding.cpp.
#pragma once

#include "core/containers/hash_map.h"
#include "core/containers/local_vector.h"
#include "core/containers/map.h"
#include "scene/animation/animation.h"
#include "scene/tree/node.h"

class AnimationTreePlayer : public Node {
	OBJECT_CLASS(AnimationTreePlayer, Node);

public:
	enum NodeType : int {
		NODE_OUTPUT,
		NODE_ANIMATION,
		NODE_ONESHOT,
		NODE_MIX,
		NODE_BLEND2,
		NODE_BLEND3,
		NODE_BLEND4,
		NODE_TIMESCALE,
		NODE_TIMESEEK,
		NODE_TRANSITION,
		NODE_MAX,
	};
	enum AnimationProcessMode : int {
		ANIMATION_PROCESS_PHYSICS,
		ANIMATION_PROCESS_IDLE,
	};

private:
	enum ConnectState : uint8_t {
		CONNECT_OK,
		CONNECT_INCOMPLETE,
		CONNECT_CYCLE,
	};

	struct TrackKey {
		ObjectID id = 0;
		StringName subpath;
		int bone_idx = -1;
		bool operator<(const TrackKey &p_key) const {
			if (id != p_key.id) {
				return id < p_key.id;
			}
			return bone_idx == p_key.bone_idx ? subpath < p_key.subpath : bone_idx < p_key.bone_idx;
		}
	};
	// What tracks aim at, and what comes together there in a pass.
	struct Track {
		ObjectID object = 0;
		Ref<Resource> resource;
		int bone_idx = -1;
		Vector<StringName> subpath;
		// Others keep the transform that they have, and so do those whose animations don't have one for them yet.
		bool is_transform = false;
		bool is_waiting = false;
		bool is_sampled = false;
		Vector3 loc;
		Quat rot;
		// The scale less 1, so that weighted ones add up.
		Vector3 scale;
		Variant value;
	};
	struct TrackRef {
		int local_track = -1;
		Track *track = nullptr;
		float weight = 0;
	};
	using Filter = HashMap<NodePath, bool>;
	// Of the tracks below a node: those of some paths, and of all others.
	struct Weights {
		float fallback = 1;
		HashMap<NodePath, float> paths;

		void scale(float p_factor, const Filter *p_filter = nullptr, float p_filtered_factor = 1);
		float get(const NodePath &p_path) const;
	};

	struct GraphNode {
		NodeType type = NODE_OUTPUT;
		Vector2 position;
		// What feeds each input, or nothing.
		Vector<StringName> inputs;
		bool cycle_mark = false;

		// Animations, one-shots and two-way blends leave these paths alone.
		Filter filter;
		// Seconds, of an animation or a one-shot.
		float time = 0;

		Ref<Animation> animation;
		// In the master player.
		String from;
		// Where the last step ended, and how far this one went.
		float step_from = 0;
		float step = 0;
		LocalVector<TrackRef> track_refs;

		bool active = false;
		bool start = false;
		float fade_in = 0;
		float fade_out = 0;
		float remaining = 0;
		bool mix = false;
		// Kept for files.
		bool autorestart = false;
		float autorestart_delay = 1;
		float autorestart_random_delay = 0;

		// Of mixes, blends and time scales.
		float amount = 0;
		Vector2 blend4;
		// Not negative while it waits.
		float seek_position = -1;

		// Transitions. One flag for each input; -1 where nothing fades out.
		Vector<bool> auto_advance;
		int current = 0;
		int previous = -1;
		bool switched = false;
		float xfade = 0;
		float xfade_remaining = 0;
	};

	Map<StringName, GraphNode *> node_map;
	const StringName out_name = "out";
	ConnectState connect_state = CONNECT_INCOMPLETE;
	Map<TrackKey, Track> track_map;
	// In the order in which the pass has come to them.
	LocalVector<GraphNode *> active_list;
	bool caches_dirty = true;
	bool in_pass = false;

	NodePath base_path = NodePath("..");
	NodePath master_player;
	AnimationProcessMode animation_process_mode = ANIMATION_PROCESS_IDLE;
	bool active = false;
	bool processing = false;
	bool reset_requested = true;

	GraphNode *_find_node(const StringName &p_node, NodeType p_type) const;
	ConnectState _cycle_test(const StringName &p_at_node);
	void _test_connections();
	void _clear_source(const StringName &p_source, const StringName &p_new_source = StringName());
	static void _set_filter(GraphNode *r_node, const NodePath &p_path, bool p_enable);
	void _set_current(GraphNode &r_node, int p_current);
	Dictionary _get_data() const;
	bool _set_data(const Dictionary &p_data);
	void _read_node(const StringName &p_id, NodeType p_type, const Dictionary &p_node);

	void _set_process(bool p_process, bool p_force = false);
	void _update_sources();
	void _recompute_caches(const StringName &p_node);
	Track *_find_track(const NodePath &p_path);
	float _process_node(const StringName &p_node, float p_time, bool p_seek, Weights &r_weights);
	float _process_animation(GraphNode &r_node, float p_time, bool p_seek, const Weights &p_weights);
	float _process_one_shot(GraphNode &r_node, float p_time, bool p_seek, Weights &r_weights);
	float _process_transition(GraphNode &r_node, float p_time, bool p_seek, Weights &r_weights);
	void _process_graph(float p_delta);
	// These return false where a pass can't go on.
	bool _prepare_tracks();
	bool _sample(const GraphNode &p_node);
	void _write_tracks();

protected:
	static void _bind_methods();
	void _notification(int p_what);
	bool _set(const StringName &p_name, const Variant &p_value);
	bool _get(const StringName &p_name, Variant &r_value) const;
	void _get_property_list(List<PropertyInfo> *p_list) const;

public:
	void add_node(NodeType p_type, const StringName &p_node);
	bool node_exists(const StringName &p_node) const { return node_map.has(p_node); }
	Error node_rename(const StringName &p_node, const StringName &p_new_name);
	void remove_node(const StringName &p_node);
	NodeType node_get_type(const StringName &p_node) const;
	int node_get_input_count(const StringName &p_node) const;
	StringName node_get_input_source(const StringName &p_node, int p_input) const;
	void node_set_position(const StringName &p_node, const Vector2 &p_position);
	Vector2 node_get_position(const StringName &p_node) const;
	PoolStringArray get_node_list() const;
	// One output feeds one input. `OK` once all that the output needs is connected.
	Error connect_nodes(const StringName &p_src_node, const StringName &p_dst_node, int p_dst_input);
	bool are_nodes_connected(const StringName &p_src_node, const StringName &p_dst_node, int p_dst_input) const;
	void disconnect_nodes(const StringName &p_node, int p_input);

	void animation_node_set_animation(const StringName &p_node, const Ref<Animation> &p_animation);
	Ref<Animation> animation_node_get_animation(const StringName &p_node) const;
	void animation_node_set_master_animation(const StringName &p_node, const String &p_source);
	String animation_node_get_master_animation(const StringName &p_node) const;
	float animation_node_get_position(const StringName &p_node) const;
	void animation_node_set_filter_path(const StringName &p_node, const NodePath &p_path, bool p_enable);
	void oneshot_node_set_fadein_time(const StringName &p_node, float p_time);
	float oneshot_node_get_fadein_time(const StringName &p_node) const;
	void oneshot_node_set_fadeout_time(const StringName &p_node, float p_time);
	float oneshot_node_get_fadeout_time(const StringName &p_node) const;
	void oneshot_node_set_autorestart(const StringName &p_node, bool p_enable);
	void oneshot_node_set_autorestart_delay(const StringName &p_node, float p_delay);
	void oneshot_node_set_autorestart_random_delay(const StringName &p_node, float p_delay);
	bool oneshot_node_has_autorestart(const StringName &p_node) const;
	float oneshot_node_get_autorestart_delay(const StringName &p_node) const;
	float oneshot_node_get_autorestart_random_delay(const StringName &p_node) const;
	void oneshot_node_start(const StringName &p_node);
	void oneshot_node_stop(const StringName &p_node);
	bool oneshot_node_is_active(const StringName &p_node) const;
	void oneshot_node_set_filter_path(const StringName &p_node, const NodePath &p_path, bool p_enable);
	void mix_node_set_amount(const StringName &p_node, float p_amount);
	float mix_node_get_amount(const StringName &p_node) const;
	void blend2_node_set_amount(const StringName &p_node, float p_amount);
	float blend2_node_get_amount(const StringName &p_node) const;
	void blend2_node_set_filter_path(const StringName &p_node, const NodePath &p_path, bool p_enable);
	void blend3_node_set_amount(const StringName &p_node, float p_amount);
	float blend3_node_get_amount(const StringName &p_node) const;
	void blend4_node_set_amount(const StringName &p_node, const Vector2 &p_amount);
	Vector2 blend4_node_get_amount(const StringName &p_node) const;
	void timescale_node_set_scale(const StringName &p_node, float p_scale);
	float timescale_node_get_scale(const StringName &p_node) const;
	void timeseek_node_seek(const StringName &p_node, float p_seconds);
	void transition_node_set_input_count(const StringName &p_node, int p_inputs);
	int transition_node_get_input_count(const StringName &p_node) const;
	void transition_node_delete_input(const StringName &p_node, int p_input);
	void transition_node_set_input_auto_advance(const StringName &p_node, int p_input, bool p_enable);
	bool transition_node_has_input_auto_advance(const StringName &p_node, int p_input) const;
	void transition_node_set_xfade_time(const StringName &p_node, float p_time);
	float transition_node_get_xfade_time(const StringName &p_node) const;
	void transition_node_set_current(const StringName &p_node, int p_current);
	int transition_node_get_current(const StringName &p_node) const;

	void set_active(bool p_active);
	bool is_active() const { return active; }
	void set_base_path(const NodePath &p_path);
	NodePath get_base_path() const { return base_path; }
	// Its animations can be named in place of setting them.
	void set_master_player(const NodePath &p_path);
	NodePath get_master_player() const { return master_player; }
	void set_animation_process_mode(AnimationProcessMode p_mode);
	AnimationProcessMode get_animation_process_mode() const { return animation_process_mode; }
	void advance(float p_delta) { _process_graph(p_delta); }
	void reset() { reset_requested = true; }
	void recompute_caches() { caches_dirty = true; }

	AnimationTreePlayer();
	~AnimationTreePlayer() override;
};
