// What all nodes have in common that play a sound: a stream, a bus, and what happens when the node comes, goes, pauses or has played to the
// end. How loud the sound arrives where is told in their classes; so is what refuses a value, under whose names it reports.
//
// `Base` is the parent of the node's class.
#pragma once

#include "core/object/object_guard.h"
#include "scene/audio/bus_output.h"
#include "scene/audio/stream_voice.h"
#include "scene/tree/inherited_method_binder.h"
#include "scene/tree/node.h"
#include "scene/tree/scene_string_names.h"
#include "scene/tree/scene_tree.h"

#include <mutex>

template <typename Base>
class SoundPlayerNode : public Base {
	bool autoplay = false;
	bool loop = false;
	// It was the tree's pause that paused the stream, not the game.
	bool paused_by_tree = false;

	static void _mix_callback(void *p_player) { static_cast<SoundPlayerNode *>(p_player)->_mix_into_buses(); }

protected:
	StreamVoice voice;
	// Changes under the server's lock only.
	StringName bus;

	explicit SoundPlayerNode(StreamVoice::CutMode p_cut_mode) : voice(p_cut_mode) {
		if (AudioServer *server = AudioServer::get_singleton()) {
			server->connect("bus_layout_changed", this, "_bus_layout_changed");
		}
	}

	// On the mixing thread, once for each block, while the node is in the tree.
	virtual void _mix_into_buses() = 0;

	void _notification(int p_what) {
		switch (p_what) {
			case Node::NOTIFICATION_ENTER_TREE:
				if (!this->is_inside_tree()) {
					break;
				}
				// The tree's pause may have ended while the node was elsewhere.
				if (paused_by_tree && this->can_process()) {
					set_stream_paused(false);
				}
				AudioServer::get_singleton()->add_callback(_mix_callback, this);
				if (autoplay) {
					play();
				}
				break;
			case Node::NOTIFICATION_EXIT_TREE: AudioServer::get_singleton()->remove_callback(_mix_callback, this); break;
			case Node::NOTIFICATION_PAUSED:
				if (!this->can_process() && !get_stream_paused()) {
					set_stream_paused(true);
					paused_by_tree = true;
				}
				break;
			case Node::NOTIFICATION_UNPAUSED:
				// Who may go on while the tree stays paused leaves alone what the game has paused.
				if (paused_by_tree || !this->is_inside_tree() || !this->get_tree()->is_paused()) {
					set_stream_paused(false);
				}
				break;
		}
	}
	// Tells that the sound has ended, and may free the node by that. Only what wasn't stopped repeats.
	void _finish(bool p_may_repeat = true) {
		const ObjectGuard guard(this);
		this->emit_signal(SceneStringNames::get_singleton()->finished);
		// A handler may have started something else.
		if (guard && loop && p_may_repeat && !is_playing()) {
			play();
		}
	}
	void _set_playing(bool p_enable) {
		if (!this->hvk_get_function_property_enable()) {
			return;
		}
		if (p_enable) {
			play();
		} else {
			stop();
		}
	}
	void _bus_layout_changed() {}
	// A scene that is saved during a pause isn't mute when it is loaded.
	void validate_property_info(PropertyInfo &r_property) const override {
		Base::validate_property_info(r_property);
		if (paused_by_tree && r_property.name == "paused") {
			r_property.usage &= ~PROPERTY_USAGE_STORAGE;
		}
	}

public:
	// Nothing starts. What sounds ends like with `stop`.
	void set_stream(const Ref<AudioStream> &p_stream) { voice.set_stream(p_stream); }
	Ref<AudioStream> get_stream() const { return voice.get_stream(); }
	Ref<AudioStreamPlayback> get_stream_playback() const { return voice.get_playback(); }
	float get_pitch_scale() const { return voice.get_pitch_scale(); }

	// Positions are in seconds. Without a stream nothing happens.
	virtual void play(float p_from_position = 0) = 0;
	virtual void seek(float p_to_position) = 0;
	virtual void stop() = 0;
	virtual bool is_playing() const = 0;
	// Where it plays, or was told to.
	virtual float get_playback_position() const { return voice.get_playback_position(); }

	// An unknown bus is the first one.
	void set_bus(const StringName &p_bus) {
		const std::lock_guard guard(*AudioServer::get_singleton());
		bus = p_bus;
	}
	StringName get_bus() const { return get_heard_bus(bus); }
	// Plays whenever the node enters the tree.
	void set_autoplay(bool p_enable) { autoplay = p_enable; }
	bool is_autoplay_enabled() const { return autoplay; }
	// Plays again after each "finished", unless it was stopped.
	void set_loop(bool p_enable) { loop = p_enable; }
	bool get_loop() const { return loop; }
	// The pause of the tree sets and clears this, too.
	void set_stream_paused(bool p_pause) {
		voice.set_paused(p_pause);
		paused_by_tree = false;
	}
	bool get_stream_paused() const { return voice.is_paused(); }
};

// These bind what all players show to scripts. How each of them sets its volume is listed in the middle.

template <typename Player, typename BindVolume>
void bind_sound_player_methods(const BindVolume &p_bind_volume_methods) {
	constexpr InheritedMethodBinder<Player> bind;
	bind({ "set_stream", "stream" }, &Player::set_stream);
	bind({ "get_stream" }, &Player::get_stream);
	p_bind_volume_methods();
	bind({ "set_pitch_scale", "pitch_scale" }, &Player::set_pitch_scale);
	bind({ "get_pitch_scale" }, &Player::get_pitch_scale);
	bind({ "play", "from_position" }, &Player::play, 0.0);
	bind({ "seek", "to_position" }, &Player::seek);
	bind({ "stop" }, &Player::stop);
	bind({ "is_playing" }, &Player::is_playing);
	bind({ "get_playback_position" }, &Player::get_playback_position);
	bind({ "set_bus", "bus" }, &Player::set_bus);
	bind({ "get_bus" }, &Player::get_bus);
	bind({ "set_autoplay", "enable" }, &Player::set_autoplay);
	bind({ "is_autoplay_enabled" }, &Player::is_autoplay_enabled);
	bind({ "set_loop", "enable" }, &Player::set_loop);
	bind({ "get_loop" }, &Player::get_loop);
}

template <typename Player>
void bind_sound_player_pause() {
	constexpr InheritedMethodBinder<Player> bind;
	bind({ "set_stream_paused", "pause" }, &Player::set_stream_paused);
	bind({ "get_stream_paused" }, &Player::get_stream_paused);
	bind({ "get_stream_playback" }, &Player::get_stream_playback);
}

template <typename Player, typename BindVolume>
void bind_sound_player_properties(const BindVolume &p_bind_volume_properties) {
	using self_type = Player;
	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "audio_stream", PROPERTY_HINT_RESOURCE_TYPE, "AudioStream"), "set_stream", "get_stream");
	p_bind_volume_properties();
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "pitch_scale", PROPERTY_HINT_RANGE, "0.01,4,0.01,or_greater", PROPERTY_USAGE_MARKED),
			"set_pitch_scale", "get_pitch_scale");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "autoplay"), "set_autoplay", "is_autoplay_enabled");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "loop"), "set_loop", "get_loop");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "playing", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_EDITOR), "_set_playing", "is_playing");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "paused"), "set_stream_paused", "get_stream_paused");
	BIND_SIGNAL(MethodInfo("finished"));
}
