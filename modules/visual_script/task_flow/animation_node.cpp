/*
 * Plays a clip over many steps: the step that starts it leaves through port 0, later ones report
 * it as playing, and the first step that finds the player stopped leaves through port 1. Flags
 * carry the progress from step to step. Several nodes can share a player, so an instance leaves
 * its number there when it starts a clip, and a loop starts its next round only while that number
 * is still there.
 */
#include "modules/visual_script/task_flow/animation_node.h"

#include "scene/animation/animation_player.h"

// The numbers come in through the third input, so they have to match the order of "Loop,Single"
// there: 0 loops, 1 plays once.
enum PlayMode : int {
	PLAY_LOOP,
	PLAY_SINGLE,
};

class HVKVisualScriptNodeInstanceCustomAnimPlayer : public CustomNodeInstance {
	// The wiring holds it.
	const QNRVisualScriptCustomNodeAnimPlayer *const node;
	// Copied at creation, so a later change of the node's path doesn't reach this instance.
	const NodePath anim_player_node_path;
	NodeLink<AnimationPlayer> anim_player;
	// The player remembers who played last. Numbers of nodes wouldn't do: objects with the same script share them.
	const int owner_number;
	// Shared by all instances and only counted up; a freed instance's number isn't handed on.
	static inline int next_owner_number = 0;

	// Entered, and not yet done with its clips.
	bool active = false;
	// The clip plays, or its end wasn't told yet.
	bool started = false;
	bool loop_played = false;
	bool restart_requested = false;

	void _play(const String &p_name, bool p_backwards);
	// The flow is about to come here.
	void set_animation_restart();

public:
	HVKVisualScriptNodeInstanceCustomAnimPlayer(const QNRVisualScriptCustomNodeAnimPlayer *p_node, VisualScriptInstance *p_instance) :
			CustomNodeInstance(p_instance), node(p_node), anim_player_node_path(p_node->get_anim_player_path()),
			owner_number(next_owner_number++) {}

	TaskKind get_task_kind() const override { return TASK_KIND_ANIMATION; }
	bool is_looped() const override { return loop_played; }
	void restart() override { set_animation_restart(); }
	int step(const Variant **p_inputs, Variant **p_outputs, StartMode p_start_mode, Variant *p_working_memory, Variant::CallError &r_error,
			String &r_error_text) override;
};

VisualScriptNodeInstance *QNRVisualScriptCustomNodeAnimPlayer::create_node_instance(VisualScriptInstance *p_instance) {
	return memnew(HVKVisualScriptNodeInstanceCustomAnimPlayer(this, p_instance));
}

// Only notes a wish that a later step fulfils. The link is filled by `step`, so a call before the
// player was found is reported as an error.
void HVKVisualScriptNodeInstanceCustomAnimPlayer::set_animation_restart() {
	FAIL_IF(!(node && anim_player && !anim_player_node_path.is_empty()), "Error, animation player invalid.");
	restart_requested = restart_requested || (node->is_restart_allowed() && anim_player.get()->is_playing());
}

void HVKVisualScriptNodeInstanceCustomAnimPlayer::_play(const String &p_name, bool p_backwards) {
	AnimationPlayer *player = anim_player.get();
	p_backwards ? player->play_backwards(p_name) : player->play(p_name);
}

int HVKVisualScriptNodeInstanceCustomAnimPlayer::step(const Variant **p_inputs, Variant **p_outputs, StartMode p_start_mode,
		Variant *p_working_memory, Variant::CallError &r_error, String &r_error_text) {
	const auto fail = [&](const char *p_text) { return end_call(p_inputs, p_working_memory, r_error, r_error_text, p_text); };
	const auto stop = [&]() { return end_call(p_inputs, p_working_memory); };
	const bool is_entered = p_start_mode == START_MODE_BEGIN_SEQUENCE;

	const Node *owner = get_owner_node();
	if (!owner) {
		return fail("[HVK]anim player, can not convert obj to node");
	}
	const Node *scene = find_current_scene(owner);
	if (!scene) {
		return fail("[HVK]anim player, can not get scene root node");
	}
	if (anim_player_node_path.is_empty()) {
		return fail("[HVK]anim player, you should set the anim player node with property");
	}
	if (!anim_player) {
		anim_player = Object::cast_to<AnimationPlayer>(scene->get_node_or_null(anim_player_node_path));
	}
	AnimationPlayer *player = anim_player.get();
	if (!player) {
		return fail("[HVK]anim player, can not convert obj to anim player");
	}
	// This leaves before `active` is set, so an entry during the pause isn't remembered, while a
	// clip already under way keeps its flags.
	if (player->hvk_get_anim_pause_flag()) {
		if (is_entered) {
			PRINT_WARNING("Anim player is set to paused, can not play it now, did you do it on purpose!?");
			PRINT_WARNING(u"动画播放节点被设置为了暂停，无法进行播放，是有意这么设置的吗!?");
		}
		return stop();
	}
	active = active || is_entered;
	if (!active) {
		return stop();
	}

	const String name = *p_inputs[0];
	const bool is_backwards = *p_inputs[1];
	const int play_mode = *p_inputs[2];
	*p_outputs[0] = false;
	*p_outputs[1] = name;
	if (name.empty()) {
		return fail("[HVK]anim player, you should set anim name");
	}
	if (!started) {
		// In a sweep, mode 0 goes on, while 1 and 2 stop here. On entry 1 goes on as well, but 2
		// still stops.
		if (play_mode != PLAY_LOOP && (play_mode != PLAY_SINGLE || p_start_mode == START_MODE_SWEEP_ANIMATION)) {
			return stop();
		}
		if (!is_entered) {
			int player_owner;
			bool is_owner_looped, is_owner_active;
			player->get_flow_state(player_owner, is_owner_looped, is_owner_active);
			// Another node has played here since, so the loop gives up instead of cutting in. An
			// entry skips this test and takes the player over.
			if (player_owner != owner_number) {
				active = false;
				return stop();
			}
		}
		started = true;
		// The restart was asked for the clip that played before.
		restart_requested = false;
		loop_played = loop_played || play_mode == PLAY_LOOP;
		player->set_flow_state(owner_number, loop_played, active);
		_play(name, is_backwards);
		return 0;
	}
	// Tested before the restart wish, so a clip that ran out is reported as ended even if a
	// restart was asked for. A loop stays active and starts again in a later step; a single run
	// needs a new entry.
	if (!player->is_playing()) {
		started = false;
		active = play_mode != PLAY_SINGLE;
		return 1;
	}
	if (restart_requested) {
		restart_requested = false;
		player->stop();
		// Asked again in case stopping led to the player being freed.
		if (anim_player) {
			_play(name, is_backwards);
		}
		return 0;
	}
	*p_outputs[0] = true;
	return stop();
}

PropertyInfo QNRVisualScriptCustomNodeAnimPlayer::get_input_value_port_info(int p_port) const {
	switch (p_port) {
		case 0: return PropertyInfo(Variant::STRING, "", PROPERTY_HINT_ENUM);
		case 1: return PropertyInfo(Variant::BOOL, "");
		case 2: return PropertyInfo(Variant::INT, "", PROPERTY_HINT_ENUM, "Loop,Single");
		default: return PropertyInfo();
	}
}

PropertyInfo QNRVisualScriptCustomNodeAnimPlayer::get_output_value_port_info(int p_port) const {
	return PropertyInfo(p_port == 1 ? Variant::STRING : Variant::BOOL, "");
}

// Goes by the value's type, not by the name: a NodePath under any name becomes the player's path,
// and other types are refused.
bool QNRVisualScriptCustomNodeAnimPlayer::_set(const StringName &, const Variant &p_value) {
	if (p_value.get_type() != Variant::NODE_PATH) {
		return false;
	}
	anim_player_path = p_value;
	return true;
}

void QNRVisualScriptCustomNodeAnimPlayer::_bind_methods() {
	using Node = QNRVisualScriptCustomNodeAnimPlayer;
	ClassDB::bind_method({ "set_anim_player_path", "path" }, &Node::set_anim_player_path);
	ClassDB::bind_method({ "get_anim_player_path" }, &Node::get_anim_player_path);
	ClassDB::bind_method({ "set_restart_allowed", "allowed" }, &Node::set_restart_allowed);
	ClassDB::bind_method({ "is_restart_allowed" }, &Node::is_restart_allowed);
	BIND_PROPERTY(PropertyInfo(Variant::NODE_PATH, "AnimPlayerNode", PROPERTY_HINT_NODE_PATH_VALID_TYPES, "AnimationPlayer"),
			"set_anim_player_path", "get_anim_player_path");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "AnimAllowRestart"), "set_restart_allowed", "is_restart_allowed");
}
