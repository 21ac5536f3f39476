/*
 * Scales how far each side lies from their middle, then sends one signal through a delay ring.
 * With surround that signal is the middle, which is added to the left and taken from the right;
 * otherwise it is the right side itself. Each frame passes through the ring exactly once either
 * way, so `delay_pos` keeps step with the sound.
 */
#include "servers/audio/effects/audio_effect_stereo_enhance.h"

#include "core/object/class_db.h"
#include "servers/audio/audio_math.h"
#include "servers/audio/audio_server.h"

Ref<AudioEffectInstance> AudioEffectStereoEnhance::instance() {
	const Ref<AudioEffectStereoEnhanceInstance> made(memnew(AudioEffectStereoEnhanceInstance));
	made->base = Ref<AudioEffectStereoEnhance>(this);
	const uint32_t length = AudioMath::get_ring_length(AudioServer::get_singleton()->get_mix_rate(), 0.052f);
	made->delay_line.resize(length);
	made->delay_line.fill(0);
	// Works as a mask only for a power of two. Delays have to stay below the length, or they would
	// wrap to shorter ones.
	made->delay_mask = length - 1;
	return made;
}

void AudioEffectStereoEnhanceInstance::process(const AudioFrame *p_src_frames, AudioFrame *p_dst_frames, int p_frame_count) {
	const float intensity = base->pan_pullout, surround = base->surround;
	const uint32_t delay = AudioMath::to_frames(base->time_pullout / 1000.0 * AudioServer::get_singleton()->get_mix_rate());
	float *line = delay_line.ptrw();
	// The delayed value; with no delay the one that was given.
	const auto delay_sample = [&](float p_sample) {
		line[delay_pos & delay_mask] = AudioMath::settle(p_sample);
		// The subtraction may wrap below zero and still lands right: with a ring of 4096, position
		// 3 and delay 5 give 4094.
		return line[(delay_pos++ - delay) & delay_mask];
	};
	for (int i = 0; i < p_frame_count; ++i) {
		const AudioFrame frame = p_src_frames[i];
		const float center = (frame.l + frame.r) * 0.5f;
		// With 0.8 and 0.2 the middle is 0.5, and an intensity of 2 gives 1.1 and -0.1. The sum of
		// the sides stays the same.
		const float left = (frame.l - center) * intensity + center, right = (frame.r - center) * intensity + center;
		if (surround > 0) {
			const float added = surround * delay_sample((left + right) * 0.5f);
			p_dst_frames[i] = AudioFrame(left + added, right - added);
		} else {
			// Runs even without a delay, so that the ring holds recent sound when one is set
			// later.
			p_dst_frames[i] = AudioFrame(left, delay_sample(right));
		}
	}
}

void AudioEffectStereoEnhance::_bind_methods() {
	ClassDB::bind_method({ "set_pan_pullout", "amount" }, &AudioEffectStereoEnhance::set_pan_pullout);
	ClassDB::bind_method({ "get_pan_pullout" }, &AudioEffectStereoEnhance::get_pan_pullout);
	ClassDB::bind_method({ "set_time_pullout", "amount" }, &AudioEffectStereoEnhance::set_time_pullout);
	ClassDB::bind_method({ "get_time_pullout" }, &AudioEffectStereoEnhance::get_time_pullout);
	ClassDB::bind_method({ "set_surround", "amount" }, &AudioEffectStereoEnhance::set_surround);
	ClassDB::bind_method({ "get_surround" }, &AudioEffectStereoEnhance::get_surround);

	BIND_PROPERTY(PropertyInfo(Variant::REAL, "pan_pullout", PROPERTY_HINT_RANGE, "0,4,0.01"), "set_pan_pullout", "get_pan_pullout");
	// A higher limit here needs a longer ring in `instance`, which is sized for 52 ms.
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "time_pullout_ms", PROPERTY_HINT_RANGE, "0,50,0.01"), "set_time_pullout", "get_time_pullout");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "surround", PROPERTY_HINT_RANGE, "0,1,0.01"), "set_surround", "get_surround");
}
