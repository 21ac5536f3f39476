/*
 * Follows a sound from `play` to "finished" on the main thread, and adds its blocks to a bus on
 * the mixing thread. `play`, `seek` and `stop` pass requests to the voice and keep two flags; the
 * internal process step waits until the voice is silent, then reports the end. For the mixer,
 * `_mix_into_buses` chooses each block's gains and `_add_to_bus` the channels.
 */
#include "scene/audio/audio_stream_player.h"

void AudioStreamPlayer::_notification(int p_what) {
	if (p_what != NOTIFICATION_INTERNAL_PROCESS) {
		SoundPlayerNode::_notification(p_what);
	} else if (!active || !voice.is_active()) {
		// Cleared before the signal: a handler may call `play`, which sets both again.
		active = false;
		set_process_internal(false);
		_finish(!was_stopped);
	}
}

void AudioStreamPlayer::set_stream(const Ref<AudioStream> &p_stream) {
	// The next process step emits "finished" where something was playing.
	active = false;
	voice.set_stream(p_stream);
}

void AudioStreamPlayer::play(float p_from_position) {
	if (hvk_get_function_property_enable() && voice.get_playback().is_valid()) {
		voice.play(p_from_position);
		active = true;
		was_stopped = false;
		set_process_internal(true);
	}
}

void AudioStreamPlayer::seek(float p_to_position) {
	if (is_playing()) {
		// Also when it has just run off its end, which nobody was told yet.
		voice.play(p_to_position);
	} else {
		voice.seek(p_to_position);
	}
}

void AudioStreamPlayer::stop() {
	if (active) {
		voice.stop();
		// `active` stays set, so the process step still emits "finished" once the voice is silent;
		// this flag keeps a loop from repeating.
		was_stopped = true;
	}
}

void AudioStreamPlayer::set_pitch_scale(float p_pitch_scale) {
	FAIL_IF(p_pitch_scale <= 0.0);
	voice.set_pitch_scale(p_pitch_scale);
}

void AudioStreamPlayer::_mix_into_buses() {
	if (voice.is_idle()) {
		return;
	}
	voice.mix(1, [&](const StreamVoice::Block &p_block) {
		constexpr float FADED_DB = -80;
		const float gain = get_audio_gain(p_block.fades_out ? FADED_DB : float(volume_db));
		// A starting block has no earlier gain to go on from. Others ramp from the last one: a
		// change from 0 dB to -20 dB slides from 1 to 0.1 within a block instead of clicking.
		_add_to_bus(p_block, p_block.is_start ? gain : last_gain, gain);
		last_gain = gain;
	});
}

void AudioStreamPlayer::_add_to_bus(const StreamVoice::Block &p_block, float p_from_gain, float p_to_gain) const {
	AudioServer *server = AudioServer::get_singleton();
	const int bus_index = server->find_bus_index(bus);
	int channel = 0;
	int channel_end = 1;
	// With stereo speakers only channel 0 is filled, whatever the target. Otherwise a value
	// outside the enum adds nothing.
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
	for (; channel < channel_end; ++channel) {
		AudioFrame *sum = server->thread_get_channel_mix_buffer(bus_index, channel);
		if (!sum) {
			return;
		}
		add_ramped_frames(sum, p_block.frames, p_block.count, AudioFrame(p_from_gain, p_from_gain), AudioFrame(p_to_gain, p_to_gain));
	}
}

void AudioStreamPlayer::validate_property_info(PropertyInfo &r_property) const {
	SoundPlayerNode::validate_property_info(r_property);
	list_buses(r_property);
}

void AudioStreamPlayer::_bind_methods() {
	constexpr InheritedMethodBinder<AudioStreamPlayer> bind;
	bind_sound_player_methods<AudioStreamPlayer>([&] {
		bind({ "set_volume_db", "volume_db" }, &AudioStreamPlayer::set_volume_db);
		bind({ "get_volume_db" }, &AudioStreamPlayer::get_volume_db);
	});
	bind({ "set_mix_target", "mix_target" }, &AudioStreamPlayer::set_mix_target);
	bind({ "get_mix_target" }, &AudioStreamPlayer::get_mix_target);
	bind({ "_set_playing", "enable" }, &AudioStreamPlayer::_set_playing);
	bind({ "_is_active" }, &AudioStreamPlayer::_is_active);
	// The base constructor connects the server's signal to this name, so even the empty method
	// must be bound.
	bind({ "_bus_layout_changed" }, &AudioStreamPlayer::_bus_layout_changed);
	bind_sound_player_pause<AudioStreamPlayer>();

	bind_sound_player_properties<AudioStreamPlayer>([] {
		BIND_PROPERTY(PropertyInfo(Variant::REAL, "volume_db", PROPERTY_HINT_RANGE, "-80,24"), "set_volume_db", "get_volume_db");
	});
	BIND_PROPERTY(PropertyInfo(Variant::INT, "mix_target", PROPERTY_HINT_ENUM, "Stereo,Surround,Center", PROPERTY_USAGE_MARKED),
			"set_mix_target", "get_mix_target");
	bind_bus_property<AudioStreamPlayer>();

	BIND_ENUM_CONSTANT(MIX_TARGET_STEREO);
	BIND_ENUM_CONSTANT(MIX_TARGET_SURROUND);
	BIND_ENUM_CONSTANT(MIX_TARGET_CENTER);
}
