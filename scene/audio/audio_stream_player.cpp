#include "scene/audio/audio_stream_player.h"

#include "core/object/object_guard.h"
#include "scene/audio/audio_player_members.h"

#include <mutex>

constexpr float SILENCE_DB = -80;

AudioStreamPlayer::AudioStreamPlayer() {
	static_assert(std::atomic<Request>::is_always_lock_free);
	if (AudioServer *server = AudioServer::get_singleton()) {
		server->connect("bus_layout_changed", this, "_bus_layout_changed");
	}
}

void AudioStreamPlayer::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_ENTER_TREE:
			AudioServer::get_singleton()->add_callback(_mix_player, this);
			if (autoplay) {
				play();
			}
			break;
		case NOTIFICATION_EXIT_TREE: AudioServer::get_singleton()->remove_callback(_mix_player, this); break;
		case NOTIFICATION_INTERNAL_PROCESS: _check_end(); break;
		case NOTIFICATION_PAUSED:
			if (!can_process()) {
				set_stream_paused(true);
			}
			break;
		case NOTIFICATION_UNPAUSED: set_stream_paused(false); break;
	}
}

void AudioStreamPlayer::_check_end() {
	if (active && _is_sounding()) {
		return;
	}
	active = false;
	set_process_internal(false);
	const ObjectGuard guard(this);
	emit_signal(SceneStringNames::get_singleton()->finished);
	if (guard && loop) {
		play();
	}
}

template <typename Change>
void AudioStreamPlayer::_change_request(Change p_change) {
	Request old = request;
	Request changed;
	do {
		changed = old;
		p_change(changed);
	} while (!request.compare_exchange_weak(old, changed));
}

void AudioStreamPlayer::play(float p_from_position) {
	if (!hvk_get_function_property_enable() || stream_playback.is_null()) {
		return;
	}
	_change_request([&](Request &r_request) {
		r_request.flags &= ~Request::STAY_SILENT;
		r_request.start_position = p_from_position;
	});
	active = true;
	was_stopped = false;
	set_process_internal(true);
}

void AudioStreamPlayer::seek(float p_to_position) {
	if (stream_playback.is_valid()) {
		_change_request([&](Request &r_request) { r_request.start_position = p_to_position; });
	}
}

void AudioStreamPlayer::stop() {
	if (stream_playback.is_valid() && active) {
		_change_request([](Request &r_request) { r_request.flags = Request::STOP | Request::STAY_SILENT; });
		was_stopped = true;
	}
}

bool AudioStreamPlayer::_is_sounding() const { return request.load().start_position >= 0 || stream_playback->is_playing(); }

bool AudioStreamPlayer::is_playing() const {
	if (stream_playback.is_null() || !active || request.load().flags & Request::STAY_SILENT) {
		return false;
	}
	// A sound that ends by itself plays until "finished". Who looked at this earlier and played it again would never get the signal.
	return !was_stopped || _is_sounding();
}

float AudioStreamPlayer::get_playback_position() const {
	if (stream_playback.is_null()) {
		return 0;
	}
	const float start_position = request.load().start_position;
	return start_position >= 0 ? start_position : stream_playback->get_playback_position();
}

void AudioStreamPlayer::set_stream(const Ref<AudioStream> &p_stream) {
	AudioServer *server = AudioServer::get_singleton();
	Ref<AudioStreamPlayback> new_playback;
	if (p_stream.is_valid()) {
		new_playback = p_stream->instance_playback();
	}
	// What is replaced is freed when the mixer goes on already.
	Ref<AudioStreamPlayback> old_playback = new_playback;
	Ref<AudioStream> old_stream = new_playback.is_valid() ? p_stream : Ref<AudioStream>();

	const std::lock_guard guard(*server);
	if (active && !is_stopped && !stream_paused) {
		stream_playback->mix(fade_frames, pitch_scale, REPLACED_STREAM_FADE_FRAMES);
		fade_frames_db = ramp_volume_db;
		fade_frames_pending = true;
	}
	mix_frames.resize(server->thread_get_mix_buffer_size());
	if (stream_playback.is_valid()) {
		active = false;
		request = Request();
	}
	is_stopped = true;
	SWAP(stream_playback, old_playback);
	SWAP(stream, old_stream);
}

void AudioStreamPlayer::set_pitch_scale(float p_pitch_scale) {
	FAIL_IF(p_pitch_scale <= 0.0);
	pitch_scale = p_pitch_scale;
}

void AudioStreamPlayer::set_bus(const StringName &p_bus) {
	const std::lock_guard guard(*AudioServer::get_singleton());
	bus = p_bus;
}

StringName AudioStreamPlayer::get_bus() const { return get_heard_bus(bus); }

void AudioStreamPlayer::set_stream_paused(bool p_pause) {
	if (p_pause != stream_paused) {
		// Before the mixer sees the pause.
		pause_fade_pending = p_pause;
		stream_paused = p_pause;
	}
}

void AudioStreamPlayer::_set_playing(bool p_enable) {
	if (!hvk_get_function_property_enable()) {
		return;
	}
	if (p_enable) {
		play();
	} else {
		stop();
	}
}

void AudioStreamPlayer::_mix_player(void *p_player) { static_cast<AudioStreamPlayer *>(p_player)->_mix(); }

void AudioStreamPlayer::_mix() {
	if (fade_frames_pending) {
		_add_to_bus(fade_frames, REPLACED_STREAM_FADE_FRAMES, fade_frames_db, SILENCE_DB);
		fade_frames_pending = false;
	}
	if (stream_playback.is_null() || !active) {
		return;
	}
	if (stream_paused) {
		if (pause_fade_pending && stream_playback->is_playing()) {
			_fade_and_mix(true);
			pause_fade_pending = false;
		}
		return;
	}

	Request taken = request;
	if (taken.flags & Request::STOP) {
		if (!is_stopped) {
			_fade_and_mix(true);
		}
		stream_playback->stop();
		is_stopped = true;
	}
	if (taken.start_position >= 0 && !(taken.flags & Request::STAY_SILENT)) {
		if (stream_playback->is_playing()) {
			_fade_and_mix(true);
		}
		stream_playback->start(taken.start_position);
		is_stopped = false;
		ramp_volume_db = volume_db;
	}
	// Only now, so that the main thread never finds the sound neither requested nor playing. What it has asked for meanwhile is done
	// with the next block.
	request.compare_exchange_strong(taken, Request());
	if (!is_stopped) {
		_fade_and_mix(false);
	}
}

void AudioStreamPlayer::_fade_and_mix(bool p_fade_out) {
	const int count = p_fade_out ? MIN(mix_frames.size(), AUDIO_PLAYER_FADE_FRAMES) : mix_frames.size();
	AudioFrame *frames = mix_frames.ptrw();
	stream_playback->mix(frames, pitch_scale, count);
	const float target_db = p_fade_out ? SILENCE_DB : float(volume_db);
	_add_to_bus(frames, count, ramp_volume_db, target_db);
	ramp_volume_db = target_db;
}

void AudioStreamPlayer::_add_to_bus(const AudioFrame *p_frames, int p_count, float p_from_db, float p_to_db) const {
	AudioServer *server = AudioServer::get_singleton();
	const int bus_index = server->find_bus_index(bus);
	int channel = 0;
	int channel_end = 1;
	if (server->get_speaker_mode() != AudioServer::SPEAKER_MODE_STEREO) {
		switch (mix_target) {
			case MIX_TARGET_STEREO: break;
			case MIX_TARGET_SURROUND: channel_end = server->get_channel_count(); break;
			case MIX_TARGET_CENTER:
				channel = 1;
				channel_end = 2;
				break;
			default: return;
		}
	}
	const float from = get_audio_gain(p_from_db);
	const float to = get_audio_gain(p_to_db);
	for (; channel < channel_end; ++channel) {
		AudioFrame *sum = server->thread_get_channel_mix_buffer(bus_index, channel);
		if (!sum) {
			return;
		}
		add_ramped_frames(sum, p_frames, p_count, AudioFrame(from, from), AudioFrame(to, to));
	}
}

void AudioStreamPlayer::validate_property_info(PropertyInfo &r_property) const {
	Node::validate_property_info(r_property);
	list_buses(r_property);
}

void AudioStreamPlayer::_bind_methods() {
	bind_audio_player_methods<AudioStreamPlayer>();
	ClassDB::bind_method({ "set_mix_target", "mix_target" }, &AudioStreamPlayer::set_mix_target);
	ClassDB::bind_method({ "get_mix_target" }, &AudioStreamPlayer::get_mix_target);
	ClassDB::bind_method({ "_set_playing", "enable" }, &AudioStreamPlayer::_set_playing);
	ClassDB::bind_method({ "_is_active" }, &AudioStreamPlayer::_is_active);
	ClassDB::bind_method({ "_bus_layout_changed" }, &AudioStreamPlayer::_bus_layout_changed);
	ClassDB::bind_method({ "set_stream_paused", "pause" }, &AudioStreamPlayer::set_stream_paused);
	ClassDB::bind_method({ "get_stream_paused" }, &AudioStreamPlayer::get_stream_paused);
	ClassDB::bind_method({ "get_stream_playback" }, &AudioStreamPlayer::get_stream_playback);

	bind_audio_player_properties<AudioStreamPlayer>();
	BIND_PROPERTY(PropertyInfo(Variant::INT, "mix_target", PROPERTY_HINT_ENUM, "Stereo,Surround,Center",
						  PROPERTY_USAGE_DEFAULT | PROPERTY_USAGE_BIT_27),
			"set_mix_target", "get_mix_target");
	bind_audio_player_bus<AudioStreamPlayer>();

	BIND_ENUM_CONSTANT(MIX_TARGET_STEREO);
	BIND_ENUM_CONSTANT(MIX_TARGET_SURROUND);
	BIND_ENUM_CONSTANT(MIX_TARGET_CENTER);
}
