/*
 * Takes a share from one side and adds it to the other, with nothing remembered between frames.
 */
#include "servers/audio/effects/audio_effect_panner.h"

#include "core/object/class_db.h"

Ref<AudioEffectInstance> AudioEffectPanner::instance() {
	const Ref<AudioEffectPannerInstance> made(memnew(AudioEffectPannerInstance));
	made->base = Ref<AudioEffectPanner>(this);
	return made;
}

void AudioEffectPannerInstance::process(const AudioFrame *p_src_frames, AudioFrame *p_dst_frames, int p_frame_count) {
	const double pan = base->pan;
	// With a pan of 0.25, left is 0.75 and right is 1: the left side keeps three quarters, and the
	// right side gets the last quarter on top of its own sound.
	const float left = float(CLAMP(1.0 - pan, 0.0, 1.0));
	const float right = float(CLAMP(1.0 + pan, 0.0, 1.0));
	for (int i = 0; i < p_frame_count; ++i) {
		// A copy, as the right side still needs the old left sample after the left one is written.
		const AudioFrame frame = p_src_frames[i];
		p_dst_frames[i].l = float(frame.l * left + frame.r * (1.0 - right));
		p_dst_frames[i].r = float(frame.r * right + frame.l * (1.0 - left));
	}
}

void AudioEffectPanner::_bind_methods() {
	ClassDB::bind_method({ "set_pan", "cpanume" }, &AudioEffectPanner::set_pan);
	ClassDB::bind_method({ "get_pan" }, &AudioEffectPanner::get_pan);
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "pan", PROPERTY_HINT_RANGE, "-1,1,0.01"), "set_pan", "get_pan");
}
