/*
 * Amplifies each sample, reshapes it above a soft limit and cuts it off at the ceiling. Nothing is
 * remembered between samples: the result depends on the current sample and the settings alone, and
 * left and right are handled independently. process() turns the settings from dB into linear
 * factors once for each block, so the loop has logarithms to compute only for loud samples.
 */
#include "servers/audio/effects/audio_effect_limiter.h"

#include "core/object/class_db.h"
#include "servers/audio/audio_math.h"

Ref<AudioEffectInstance> AudioEffectLimiter::instance() {
	const Ref<AudioEffectLimiterInstance> made(memnew(AudioEffectLimiterInstance));
	made->base = Ref<AudioEffectLimiter>(this);
	return made;
}

void AudioEffectLimiterInstance::process(const AudioFrame *p_src_frames, AudioFrame *p_dst_frames, int p_frame_count) {
	// Stored as a distance below 0 dB, hence the sign: 2 becomes -2 dB, a magnitude of about
	// 0.794.
	const float ceiling_db = base->ceiling_db, soft_clip_db = -base->soft_clip_db;
	const float ceiling = AudioMath::db_to_gain(ceiling_db), soft_clip = AudioMath::db_to_gain(soft_clip_db);
	// With a threshold of -10 dB and a ceiling of -0.1 dB this is 9.9 dB, a factor of about 3.13.
	// A sample of 0.1 becomes 0.313.
	const float makeup = AudioMath::db_to_gain(ceiling_db - base->threshold_db);
	// Within the ranges of the properties the divisor lies between 5 and 30.9, so it is never 0.
	// The numerator is negative when the ceiling is below the soft limit; abs keeps the slope
	// positive.
	const float slope = std::abs((ceiling_db - soft_clip_db) / (ceiling_db + 25 - soft_clip_db));

	const auto process_sample = [=](float p_sample) {
		const float amplified = p_sample * makeup;
		float magnitude = std::abs(amplified);
		if (magnitude > soft_clip) {
			// The magnitude is above the soft limit here and so above 0, which the logarithm
			// needs.
			const float over_db = AudioMath::gain_to_db(magnitude) - ceiling_db;
			magnitude = AudioMath::db_to_gain(over_db * slope) + soft_clip;
		}
		// The last cut is what guarantees the ceiling. The sign comes back here, as the steps
		// before work on the magnitude.
		return std::copysign(magnitude > ceiling ? ceiling : magnitude, amplified);
	};
	for (int i = 0; i < p_frame_count; ++i) {
		p_dst_frames[i] = AudioFrame(process_sample(p_src_frames[i].l), process_sample(p_src_frames[i].r));
	}
}

void AudioEffectLimiter::_bind_methods() {
	ClassDB::bind_method({ "set_ceiling_db", "ceiling" }, &AudioEffectLimiter::set_ceiling_db);
	ClassDB::bind_method({ "get_ceiling_db" }, &AudioEffectLimiter::get_ceiling_db);
	ClassDB::bind_method({ "set_threshold_db", "threshold" }, &AudioEffectLimiter::set_threshold_db);
	ClassDB::bind_method({ "get_threshold_db" }, &AudioEffectLimiter::get_threshold_db);
	ClassDB::bind_method({ "set_soft_clip_db", "soft_clip" }, &AudioEffectLimiter::set_soft_clip_db);
	ClassDB::bind_method({ "get_soft_clip_db" }, &AudioEffectLimiter::get_soft_clip_db);
	ClassDB::bind_method({ "set_soft_clip_ratio", "soft_clip" }, &AudioEffectLimiter::set_soft_clip_ratio);
	ClassDB::bind_method({ "get_soft_clip_ratio" }, &AudioEffectLimiter::get_soft_clip_ratio);

	BIND_PROPERTY(PropertyInfo(Variant::REAL, "ceiling_db", PROPERTY_HINT_RANGE, "-20,-0.1,0.1"), "set_ceiling_db", "get_ceiling_db");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "threshold_db", PROPERTY_HINT_RANGE, "-30,0,0.1"), "set_threshold_db", "get_threshold_db");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "soft_clip_db", PROPERTY_HINT_RANGE, "0,6,0.1"), "set_soft_clip_db", "get_soft_clip_db");
	BIND_PROPERTY(
			PropertyInfo(Variant::REAL, "soft_clip_ratio", PROPERTY_HINT_RANGE, "3,20,0.1"), "set_soft_clip_ratio", "get_soft_clip_ratio");
}
