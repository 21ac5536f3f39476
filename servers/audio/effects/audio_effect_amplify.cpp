/*
 * Multiplies the sound by a gain that moves in a straight line from the last block's volume to the
 * one set now.
 */
#include "servers/audio/effects/audio_effect_amplify.h"

#include "core/math/math_funcs.h"
#include "core/object/class_db.h"

Ref<AudioEffectInstance> AudioEffectAmplify::instance() {
	const Ref<AudioEffectAmplifyInstance> made(memnew(AudioEffectAmplifyInstance));
	made->base = Ref<AudioEffectAmplify>(this);
	// Without this the first block would slide there from 0 dB.
	made->mix_volume_db = volume_db;
	return made;
}

void AudioEffectAmplifyInstance::process(const AudioFrame *p_src_frames, AudioFrame *p_dst_frames, int p_frame_count) {
	// Read once, so that the volume aimed at is also the one remembered.
	const float volume_db = base->volume_db;
	float gain = float(Math::db2linear(mix_volume_db));
	// From gain 1 to 0.5 over 500 frames, each step is -0.001.
	const float increment = (float(Math::db2linear(volume_db)) - gain) / p_frame_count;
	for (int i = 0; i < p_frame_count; ++i) {
		p_dst_frames[i] = p_src_frames[i] * gain;
		gain += increment;
	}
	mix_volume_db = volume_db;
}

void AudioEffectAmplify::_bind_methods() {
	ClassDB::bind_method({ "set_volume_db", "volume" }, &AudioEffectAmplify::set_volume_db);
	ClassDB::bind_method({ "get_volume_db" }, &AudioEffectAmplify::get_volume_db);
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "volume_db", PROPERTY_HINT_RANGE, "-80,24,0.01"), "set_volume_db", "get_volume_db");
}
