// What the nodes that play sound have in common though they derive from different nodes: how they name their bus, and the members
// that all of them show to scripts.
#pragma once

#include "core/object/class_db.h"
#include "scene/tree/scene_string_names.h"
#include "servers/audio/audio_server.h"
#include "servers/audio/streams/audio_stream.h"

// How many frames a sound takes to fade out when it is cut off.
constexpr int AUDIO_PLAYER_FADE_FRAMES = 128;

// What is no number is silent: once mixed it would stay in the echoes of the buses for ever.
float get_audio_gain(float p_db);

// Adds the frames to what is in the buffer already, at gains that go from one to the other in a straight line.
void add_ramped_frames(AudioFrame *r_buffer, const AudioFrame *p_frames, int p_count, const AudioFrame &p_from, const AudioFrame &p_to);

// The name itself, or the first bus's when there is no such bus.
StringName get_heard_bus(const StringName &p_bus);

// For `validate_property_info`: the names to choose a bus from.
void list_buses(PropertyInfo &r_property, const char *p_name = "bus");

template <typename Player>
void bind_audio_player_methods() {
	ClassDB::bind_method({ "set_stream", "stream" }, &Player::set_stream);
	ClassDB::bind_method({ "get_stream" }, &Player::get_stream);
	ClassDB::bind_method({ "set_volume_db", "volume_db" }, &Player::set_volume_db);
	ClassDB::bind_method({ "get_volume_db" }, &Player::get_volume_db);
	ClassDB::bind_method({ "set_pitch_scale", "pitch_scale" }, &Player::set_pitch_scale);
	ClassDB::bind_method({ "get_pitch_scale" }, &Player::get_pitch_scale);
	ClassDB::bind_method({ "play", "from_position" }, &Player::play, 0.0);
	ClassDB::bind_method({ "seek", "to_position" }, &Player::seek);
	ClassDB::bind_method({ "stop" }, &Player::stop);
	ClassDB::bind_method({ "is_playing" }, &Player::is_playing);
	ClassDB::bind_method({ "get_playback_position" }, &Player::get_playback_position);
	ClassDB::bind_method({ "set_bus", "bus" }, &Player::set_bus);
	ClassDB::bind_method({ "get_bus" }, &Player::get_bus);
	ClassDB::bind_method({ "set_autoplay", "enable" }, &Player::set_autoplay);
	ClassDB::bind_method({ "is_autoplay_enabled" }, &Player::is_autoplay_enabled);
	ClassDB::bind_method({ "set_loop", "enable" }, &Player::set_loop);
	ClassDB::bind_method({ "get_loop" }, &Player::get_loop);
}

template <typename Player>
void bind_audio_player_properties() {
	using self_type = Player;
	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "audio_stream", PROPERTY_HINT_RESOURCE_TYPE, "AudioStream"), "set_stream", "get_stream");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "volume_db", PROPERTY_HINT_RANGE, "-80,24"), "set_volume_db", "get_volume_db");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "pitch_scale", PROPERTY_HINT_RANGE, "0.01,4,0.01,or_greater",
						  PROPERTY_USAGE_DEFAULT | PROPERTY_USAGE_BIT_27),
			"set_pitch_scale", "get_pitch_scale");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "autoplay"), "set_autoplay", "is_autoplay_enabled");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "loop"), "set_loop", "get_loop");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "playing", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_EDITOR), "_set_playing", "is_playing");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "paused"), "set_stream_paused", "get_stream_paused");
	BIND_SIGNAL(MethodInfo("finished"));
}

template <typename Player>
void bind_audio_player_bus() {
	using self_type = Player;
	BIND_PROPERTY(PropertyInfo(Variant::STRING, "bus", PROPERTY_HINT_ENUM, "", PROPERTY_USAGE_DEFAULT | PROPERTY_USAGE_BIT_27), "set_bus",
			"get_bus");
}
