/*
 * Turns sound down while its level lies above a threshold, using one gain for both channels. The
 * effect holds the settings and makes instances that reach them through `base`; an instance adds
 * its envelope and its pair of speakers. For each block, process() reads the settings again, asks
 * _get_detector_frames() whose sound to measure, and applies the resulting gain to its own input.
 * The envelope carries over from block to block, so blocks must come in order.
 */
#include "servers/audio/effects/audio_effect_compressor.h"

#include "core/object/class_db.h"
#include "servers/audio/audio_math.h"
#include "servers/audio/audio_server.h"

#include <mutex>

// Settings changed later also reach instances already made, as these hold a reference to the
// effect and no copies.
Ref<AudioEffectInstance> AudioEffectCompressor::instance() {
	const Ref<AudioEffectCompressorInstance> made(memnew(AudioEffectCompressorInstance));
	made->base = Ref<AudioEffectCompressor>(this);
	return made;
}

// Falls back to the instance's own input wherever no other buffer can be used. The caller reads
// the result with the index of its own frames, so it must hold at least as many.
const AudioFrame *AudioEffectCompressorInstance::_get_detector_frames(const AudioFrame *p_src_frames) const {
	if (sidechain_channel == -1 || base->sidechain.empty()) {
		return p_src_frames;
	}
	AudioServer *server = AudioServer::get_singleton();
	const int bus = server->find_bus_index(base->sidechain);
	// The first bus also stands for those that are gone. Asking for the buffer that is being processed could clear it.
	if ((bus == 0 && base->sidechain != "Master") || server->thread_is_channel_buffer(bus, sidechain_channel, p_src_frames)) {
		return p_src_frames;
	}
	const AudioFrame *frames = server->thread_get_channel_mix_buffer(bus, sidechain_channel);
	return frames ? frames : p_src_frames;
}

void AudioEffectCompressorInstance::process(const AudioFrame *p_src_frames, AudioFrame *p_dst_frames, int p_frame_count) {
	const float mix_rate = AudioServer::get_singleton()->get_mix_rate();
	// What is left of a difference after a frame. Times below 0 would make it grow.
	const auto get_coefficient = [=](double p_seconds) { return float(std::exp(double(-1 / (MAX(float(p_seconds), 0.0f) * mix_rate)))); };
	// At 48000 Hz, 20 us are 0.96 frames, which leaves about 0.35 of a difference after one frame.
	// A time of 0 leaves nothing, so the envelope jumps.
	const float attack = get_coefficient(base->attack_us / 1000000.0), release = get_coefficient(base->release_ms / 1000.0);
	const float threshold = AudioMath::db_to_gain(base->threshold), makeup = AudioMath::db_to_gain(base->gain);
	const float ratio = base->ratio;
	const float wet = base->mix, dry = 1 - wet;

	const AudioFrame *detector_frames = _get_detector_frames(p_src_frames);
	for (int i = 0; i < p_frame_count; ++i) {
		// The louder channel decides for both, so the sound doesn't shift to one side.
		const float peak = MAX(std::abs(detector_frames[i].l), std::abs(detector_frames[i].r));
		const float distance_db = 2.08136898f * AudioMath::gain_to_db(peak / threshold);
		const float over_db = MAX(distance_db, 0.0f);
		// A rising level follows the attack, a falling one the release. With a coefficient of 0.9,
		// an envelope of 10 falls to 9 when nothing is over the threshold.
		const float coefficient = over_db > envelope_db ? attack : release;
		envelope_db = AudioMath::settle(over_db + coefficient * (envelope_db - over_db));

		// With a ratio of 4, an envelope of 12 gives -12 * 3 / 4 = -9 dB. A ratio of 0 can't be
		// divided by and reduces nothing.
		const float reduction = ratio != 0 ? AudioMath::db_to_gain(-envelope_db * (ratio - 1) / ratio) : 1;
		const auto compress = [=](float p_sample) { return p_sample * reduction * makeup * wet + p_sample * dry; };
		p_dst_frames[i] = AudioFrame(compress(p_src_frames[i].l), compress(p_src_frames[i].r));
	}
}

void AudioEffectCompressor::set_sidechain(const StringName &p_sidechain) {
	// The class registry also makes effects where there is no sound.
	if (!AudioServer::get_singleton()) {
		sidechain = p_sidechain;
		return;
	}
	// process() reads the name through `base`, so it is replaced under the lock.
	const std::lock_guard guard(*AudioServer::get_singleton());
	sidechain = p_sidechain;
}

void AudioEffectCompressor::validate_property_info(PropertyInfo &r_property) const {
	if (r_property.name != "sidechain" || !AudioServer::get_singleton()) {
		return;
	}
	// The first choice is none.
	r_property.hint_string = "";
	// For the buses Master and Music this appends ",Master,Music"; the leading comma leaves the
	// empty choice.
	for (int i = 0; i < AudioServer::get_singleton()->get_bus_count(); ++i) {
		r_property.hint_string += "," + AudioServer::get_singleton()->get_bus_name(i);
	}
}

void AudioEffectCompressor::_bind_methods() {
	ClassDB::bind_method({ "set_threshold", "threshold" }, &AudioEffectCompressor::set_threshold);
	ClassDB::bind_method({ "get_threshold" }, &AudioEffectCompressor::get_threshold);
	ClassDB::bind_method({ "set_ratio", "ratio" }, &AudioEffectCompressor::set_ratio);
	ClassDB::bind_method({ "get_ratio" }, &AudioEffectCompressor::get_ratio);
	ClassDB::bind_method({ "set_gain", "gain" }, &AudioEffectCompressor::set_gain);
	ClassDB::bind_method({ "get_gain" }, &AudioEffectCompressor::get_gain);
	ClassDB::bind_method({ "set_attack_us", "attack_us" }, &AudioEffectCompressor::set_attack_us);
	ClassDB::bind_method({ "get_attack_us" }, &AudioEffectCompressor::get_attack_us);
	ClassDB::bind_method({ "set_release_ms", "release_ms" }, &AudioEffectCompressor::set_release_ms);
	ClassDB::bind_method({ "get_release_ms" }, &AudioEffectCompressor::get_release_ms);
	ClassDB::bind_method({ "set_mix", "mix" }, &AudioEffectCompressor::set_mix);
	ClassDB::bind_method({ "get_mix" }, &AudioEffectCompressor::get_mix);
	ClassDB::bind_method({ "set_sidechain", "sidechain" }, &AudioEffectCompressor::set_sidechain);
	ClassDB::bind_method({ "get_sidechain" }, &AudioEffectCompressor::get_sidechain);

	// The ranges are hints for editing; the setters store what they get.
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "threshold", PROPERTY_HINT_RANGE, "-60,0,0.1"), "set_threshold", "get_threshold");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "ratio", PROPERTY_HINT_RANGE, "1,48,0.1"), "set_ratio", "get_ratio");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "gain", PROPERTY_HINT_RANGE, "-20,20,0.1"), "set_gain", "get_gain");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "attack_us", PROPERTY_HINT_RANGE, "20,2000,1"), "set_attack_us", "get_attack_us");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "release_ms", PROPERTY_HINT_RANGE, "20,2000,1"), "set_release_ms", "get_release_ms");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "mix", PROPERTY_HINT_RANGE, "0,1,0.01"), "set_mix", "get_mix");
	BIND_PROPERTY(PropertyInfo(Variant::STRING, "sidechain", PROPERTY_HINT_ENUM), "set_sidechain", "get_sidechain");
}
