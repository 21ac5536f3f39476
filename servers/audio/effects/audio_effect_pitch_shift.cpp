/*
 * Shifts the pitch of left and right with one PitchShifter each. The effect checks and holds the
 * settings; process() reads the pitch and the oversampling for each block, but the frame length is
 * fixed when instance() makes the shifters. A new FFT size therefore reaches only instances that
 * are made later.
 */
#include "servers/audio/effects/audio_effect_pitch_shift.h"

#include "core/object/class_db.h"

Ref<AudioEffectInstance> AudioEffectPitchShift::instance() {
	const Ref<AudioEffectPitchShiftInstance> made(memnew(AudioEffectPitchShiftInstance));
	made->base = Ref<AudioEffectPitchShift>(this);
	// FFT_SIZE_256 is 0 and FFT_SIZE_2048 is 3: 256 << 3 is 2048. The enum must go on in powers of
	// two without gaps.
	made->left.set_frame_length(256 << fft_size);
	made->right.set_frame_length(256 << fft_size);
	return made;
}

void AudioEffectPitchShiftInstance::process(const AudioFrame *p_src_frames, AudioFrame *p_dst_frames, int p_frame_count) {
	// With more, the mixer could not keep up.
	const int oversampling = MIN(base->oversampling, 64);
	const float pitch_scale = base->pitch_scale;
	// The samples of both sides alternate in memory, so a step of 2 stays on one side.
	left.shift(pitch_scale, oversampling, &p_src_frames->l, &p_dst_frames->l, p_frame_count, 2);
	right.shift(pitch_scale, oversampling, &p_src_frames->r, &p_dst_frames->r, p_frame_count, 2);
}

void AudioEffectPitchShiftInstance::forget() {
	// Both sides have to be cleared together, or one would still play old sound.
	left.forget();
	right.forget();
}

void AudioEffectPitchShift::set_pitch_scale(float p_pitch_scale) {
	FAIL_IF(p_pitch_scale <= 0.0);
	pitch_scale = p_pitch_scale;
}

void AudioEffectPitchShift::set_oversampling(int p_oversampling) {
	FAIL_IF(p_oversampling < 4);
	oversampling = p_oversampling;
}

void AudioEffectPitchShift::set_fft_size(FFT_Size p_fft_size) {
	// Also refuses FFT_SIZE_MAX, which is only the count of sizes. The shift in instance() relies
	// on this.
	FAIL_INDEX(p_fft_size, FFT_SIZE_MAX);
	fft_size = p_fft_size;
}

void AudioEffectPitchShift::_bind_methods() {
	ClassDB::bind_method({ "set_pitch_scale", "rate" }, &AudioEffectPitchShift::set_pitch_scale);
	ClassDB::bind_method({ "get_pitch_scale" }, &AudioEffectPitchShift::get_pitch_scale);
	ClassDB::bind_method({ "set_oversampling", "amount" }, &AudioEffectPitchShift::set_oversampling);
	ClassDB::bind_method({ "get_oversampling" }, &AudioEffectPitchShift::get_oversampling);
	ClassDB::bind_method({ "set_fft_size", "size" }, &AudioEffectPitchShift::set_fft_size);
	ClassDB::bind_method({ "get_fft_size" }, &AudioEffectPitchShift::get_fft_size);

	BIND_PROPERTY(PropertyInfo(Variant::REAL, "pitch_scale", PROPERTY_HINT_RANGE, "0.01,16,0.01"), "set_pitch_scale", "get_pitch_scale");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "oversampling", PROPERTY_HINT_RANGE, "4,32,1"), "set_oversampling", "get_oversampling");
	// The names have to follow the order of FFT_Size, as the property holds the index.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "fft_size", PROPERTY_HINT_ENUM, "256,512,1024,2048,4096"), "set_fft_size", "get_fft_size");

	BIND_ENUM_CONSTANT(FFT_SIZE_256);
	BIND_ENUM_CONSTANT(FFT_SIZE_512);
	BIND_ENUM_CONSTANT(FFT_SIZE_1024);
	BIND_ENUM_CONSTANT(FFT_SIZE_2048);
	BIND_ENUM_CONSTANT(FFT_SIZE_4096);
	BIND_ENUM_CONSTANT(FFT_SIZE_MAX);
}
