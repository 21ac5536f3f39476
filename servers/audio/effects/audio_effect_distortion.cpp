/*
 * Splits the sound with a low-pass, sends the lower part through a curve and adds the untouched
 * rest back. process() builds the curve for the chosen mode from `drive` and hands it to
 * _process(), which does the filtering and the gains for all modes alike. The filter's memory is
 * kept per channel and carries over between blocks.
 */
#include "servers/audio/effects/audio_effect_distortion.h"

#include "core/object/class_db.h"
#include "servers/audio/audio_math.h"
#include "servers/audio/audio_server.h"

Ref<AudioEffectInstance> AudioEffectDistortion::instance() {
	const Ref<AudioEffectDistortionInstance> made(memnew(AudioEffectDistortionInstance));
	made->base = Ref<AudioEffectDistortion>(this);
	return made;
}

// The curve is a template parameter, so the mode is chosen once per block and not for each sample.
template <typename TCurve>
void AudioEffectDistortionInstance::_process(
		const AudioFrame *p_src_frames, AudioFrame *p_dst_frames, int p_frame_count, const TCurve &p_curve) {
	const float mix_rate = AudioServer::get_singleton()->get_mix_rate();
	// Above 1 the filter would feed on itself.
	const float kept = MIN(std::exp(float(base->keep_hf_hz * -Math_TAU / mix_rate)), 1.0f);
	const float added = 1 - kept;
	const float pre_gain = AudioMath::db_to_gain(base->pre_gain), post_gain = AudioMath::db_to_gain(base->post_gain);

	const auto process_sample = [&](float p_sample, float &r_memory) {
		const float low = r_memory = AudioMath::settle(kept * r_memory + added * p_sample);
		// Both gains touch the lower part alone. With 0 dB and a curve that changes nothing, low +
		// (p_sample - low) gives the input back.
		return float(p_curve(low * pre_gain)) * post_gain + (p_sample - low);
	};
	for (int i = 0; i < p_frame_count; ++i) {
		p_dst_frames[i].l = process_sample(p_src_frames[i].l, lowpass_memory.l);
		p_dst_frames[i].r = process_sample(p_src_frames[i].r, lowpass_memory.r);
	}
}

void AudioEffectDistortionInstance::process(const AudioFrame *p_src_frames, AudioFrame *p_dst_frames, int p_frame_count) {
	const float drive = base->drive;
	const auto run = [&](const auto &p_curve) { _process(p_src_frames, p_dst_frames, p_frame_count, p_curve); };
	switch (base->mode) {
		case AudioEffectDistortion::MODE_CLIP: {
			// Drive 0.5 turns 0.25 into about 0.5. Even at drive 1 the exponent stays above 0, so
			// silence remains 0, where pow(0, 0) would be 1. The sign is put back afterwards
			// because a negative base with a broken exponent gives NaN.
			const float exponent = float(1.0001 - drive);
			return run([=](float p_sample) { return CLAMP(std::copysign(std::pow(std::abs(p_sample), exponent), p_sample), -1.0f, 1.0f); });
		}
		case AudioEffectDistortion::MODE_ATAN: {
			// From 0.001 at drive 0 to about 999 at drive 1; never 0 in that range, as the scale
			// divides by its arctangent. A full sample of 1 comes out as 1 / (8 * drive + 1).
			const float steepness = float(std::pow(10.0, drive * drive * 3.0) - 1 + 0.001);
			const float scale = float(1 / (double(std::atan(steepness)) * (drive * 8 + 1.0)));
			return run([=](float p_sample) { return std::atan(p_sample * steepness) * scale; });
		}
		case AudioEffectDistortion::MODE_LOFI: {
			// 65536 steps per unit at drive 0, 4 at drive 1, where 0.3 is rounded to 0.25.
			const float steps = std::pow(2.0f, float((1.0 - drive) * 14 + 2));
			return run([=](float p_sample) { return std::floor(float(p_sample * steps + 0.5)) / steps; });
		}
		case AudioEffectDistortion::MODE_OVERDRIVE:
			return run([](float p_sample) {
				const double scaled = p_sample * 0.686306, size = std::abs(scaled);
				// Falls from 2 at silence towards 1 for loud sound. At 1 the curve would be tanh;
				// above it, the two halves of a wave bend differently. `drive` has no part in this
				// mode.
				const double skew = 1 + std::exp(std::sqrt(size) * -0.75);
				// Of the quotient (e^x - e^-sx) / (e^-x + e^x), reduced by e^|x| so that it holds for the loudest sound.
				const float rising = std::exp(float(scaled - size)), falling = std::exp(float(-scaled - size));
				return (rising - std::exp(float(-scaled * skew - size))) / (falling + rising);
			});
		case AudioEffectDistortion::MODE_WAVESHAPE: {
			// At drive 0.5 it is about 2, and 0.25 becomes 0.75 / 1.5 = 0.5. A sample of 1 stays 1
			// at any bend.
			const float bend = float((drive + drive) / (1.00001 - drive));
			return run([=](float p_sample) { return (bend + 1.0) * p_sample / (std::abs(p_sample) * bend + 1.0); });
		}
	}
	// Reached by values outside the enum; the gains still apply.
	run([](float p_sample) { return p_sample; });
}

void AudioEffectDistortion::_bind_methods() {
	ClassDB::bind_method({ "set_mode", "mode" }, &AudioEffectDistortion::set_mode);
	ClassDB::bind_method({ "get_mode" }, &AudioEffectDistortion::get_mode);
	ClassDB::bind_method({ "set_pre_gain", "pre_gain" }, &AudioEffectDistortion::set_pre_gain);
	ClassDB::bind_method({ "get_pre_gain" }, &AudioEffectDistortion::get_pre_gain);
	ClassDB::bind_method({ "set_keep_hf_hz", "keep_hf_hz" }, &AudioEffectDistortion::set_keep_hf_hz);
	ClassDB::bind_method({ "get_keep_hf_hz" }, &AudioEffectDistortion::get_keep_hf_hz);
	ClassDB::bind_method({ "set_drive", "drive" }, &AudioEffectDistortion::set_drive);
	ClassDB::bind_method({ "get_drive" }, &AudioEffectDistortion::get_drive);
	ClassDB::bind_method({ "set_post_gain", "post_gain" }, &AudioEffectDistortion::set_post_gain);
	ClassDB::bind_method({ "get_post_gain" }, &AudioEffectDistortion::get_post_gain);

	// The names must keep the order of the enum, whose values they stand for.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "mode", PROPERTY_HINT_ENUM, "Clip,ATan,LoFi,Overdrive,WaveShape"), "set_mode", "get_mode");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "pre_gain", PROPERTY_HINT_RANGE, "-60,60,0.01"), "set_pre_gain", "get_pre_gain");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "keep_hf_hz", PROPERTY_HINT_RANGE, "1,20500,1"), "set_keep_hf_hz", "get_keep_hf_hz");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "drive", PROPERTY_HINT_RANGE, "0,1,0.01"), "set_drive", "get_drive");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "post_gain", PROPERTY_HINT_RANGE, "-80,24,0.01"), "set_post_gain", "get_post_gain");

	BIND_ENUM_CONSTANT(MODE_CLIP);
	BIND_ENUM_CONSTANT(MODE_ATAN);
	BIND_ENUM_CONSTANT(MODE_LOFI);
	BIND_ENUM_CONSTANT(MODE_OVERDRIVE);
	BIND_ENUM_CONSTANT(MODE_WAVESHAPE);
}
