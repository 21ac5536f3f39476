/*
 * Sends each side through six all-pass stages, feeds the result back into them and adds it to the
 * untouched sound. One oscillator moves the coefficient of all the stages with each frame, so both
 * sides sweep together. Its phase, the stages' memory and the last output live in the instance and
 * carry on from block to block, while the settings are read anew for each.
 */
#include "servers/audio/effects/audio_effect_phaser.h"

#include "core/object/class_db.h"
#include "servers/audio/audio_math.h"
#include "servers/audio/audio_server.h"

Ref<AudioEffectInstance> AudioEffectPhaser::instance() {
	const Ref<AudioEffectPhaserInstance> made(memnew(AudioEffectPhaserInstance));
	made->base = Ref<AudioEffectPhaser>(this);
	return made;
}

void AudioEffectPhaserInstance::process(const AudioFrame *p_src_frames, AudioFrame *p_dst_frames, int p_frame_count) {
	const float mix_rate = AudioServer::get_singleton()->get_mix_rate();
	// As shares of half the mix rate. Below 0 the filters would feed on themselves.
	const float lowest = float(MAX(base->range_min_hz / (mix_rate * 0.5), 0.0));
	// Negative if the ends are swapped. The sweep then still stays between them.
	const float range = float(MAX(base->range_max_hz / (mix_rate * 0.5), 0.0)) - lowest;
	// Radians for each frame: 0.5 Hz at a mix rate of 44100 gives about 0.0000712.
	const float step = AudioMath::settle(float(base->rate_hz / mix_rate * Math_TAU));
	const float feedback = base->feedback, depth = base->depth;

	const auto process_sample = [=](float p_sample, AllpassStage *p_stages, float p_coefficient, float &r_last_output) {
		// The output of the frame before, as this frame's isn't known yet.
		float copy = feedback * r_last_output + AudioMath::settle(p_sample);
		for (int i = 0; i < 6; ++i) {
			// A stage leaves the loudness of a tone as it is and turns its phase by up to half a
			// turn. Notches arise only when the copy meets the original below.
			copy = p_stages[i].process_sample(copy, p_coefficient);
		}
		r_last_output = AudioMath::settle(copy);
		return copy * depth + p_sample;
	};
	for (int i = 0; i < p_frame_count; ++i) {
		phase += step;
		// Downwards, too: a large phase has no room for small steps.
		if (std::abs(phase) >= Math_TAU) {
			phase = float(std::fmod(phase, Math_TAU));
		}
		// Maps the sine from -1..1 to 0..1 and then onto the sweep.
		const float place = float((std::sin(double(phase)) + 1) * 0.5 * range + lowest);
		// At a mix rate of 44100, 440 Hz is a place of about 0.02 and gives 0.961; 1600 Hz is
		// 0.0726 and gives 0.865. As the place is never below 0, the divisor is at least 1.
		const float coefficient = (1 - place) / (place + 1);
		p_dst_frames[i].l = process_sample(p_src_frames[i].l, allpass[0], coefficient, last_output.l);
		p_dst_frames[i].r = process_sample(p_src_frames[i].r, allpass[1], coefficient, last_output.r);
	}
	// Once for each block is enough for the memories; the fed-back output is settled with each
	// sample.
	for (auto &side : allpass) {
		for (AllpassStage &stage : side) {
			stage.memory = AudioMath::settle(stage.memory);
		}
	}
}

void AudioEffectPhaser::_bind_methods() {
	ClassDB::bind_method({ "set_range_min_hz", "hz" }, &AudioEffectPhaser::set_range_min_hz);
	ClassDB::bind_method({ "get_range_min_hz" }, &AudioEffectPhaser::get_range_min_hz);
	ClassDB::bind_method({ "set_range_max_hz", "hz" }, &AudioEffectPhaser::set_range_max_hz);
	ClassDB::bind_method({ "get_range_max_hz" }, &AudioEffectPhaser::get_range_max_hz);
	ClassDB::bind_method({ "set_rate_hz", "hz" }, &AudioEffectPhaser::set_rate_hz);
	ClassDB::bind_method({ "get_rate_hz" }, &AudioEffectPhaser::get_rate_hz);
	ClassDB::bind_method({ "set_feedback", "fbk" }, &AudioEffectPhaser::set_feedback);
	ClassDB::bind_method({ "get_feedback" }, &AudioEffectPhaser::get_feedback);
	ClassDB::bind_method({ "set_depth", "depth" }, &AudioEffectPhaser::set_depth);
	ClassDB::bind_method({ "get_depth" }, &AudioEffectPhaser::get_depth);

	BIND_PROPERTY(PropertyInfo(Variant::REAL, "range_min_hz", PROPERTY_HINT_RANGE, "10,10000"), "set_range_min_hz", "get_range_min_hz");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "range_max_hz", PROPERTY_HINT_RANGE, "10,10000"), "set_range_max_hz", "get_range_max_hz");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "rate_hz", PROPERTY_HINT_RANGE, "0.01,20"), "set_rate_hz", "get_rate_hz");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "feedback", PROPERTY_HINT_RANGE, "0.1,0.9,0.1"), "set_feedback", "get_feedback");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "depth", PROPERTY_HINT_RANGE, "0.1,4,0.1"), "set_depth", "get_depth");
}
