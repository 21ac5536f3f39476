// Makes loud passages quieter. What counts as loud may be the sound of another bus, the sidechain: music that steps back for a voice.
#pragma once

#include "core/text/string_name.h"
#include "servers/audio/audio_effect.h"

class AudioEffectCompressor : public AudioEffect {
	OBJECT_CLASS(AudioEffectCompressor, AudioEffect);

	friend class AudioEffectCompressorInstance;

	// In dB.
	float threshold = 0;
	// How many dB above the threshold leave one.
	float ratio = 4;
	// For everything, in dB.
	float gain = 0;
	// How fast the compression sets in and ends.
	float attack_us = 20;
	float release_ms = 250;
	// The share of compressed sound.
	float mix = 1;
	// The name of a bus. Changed under the server's lock.
	StringName sidechain;

protected:
	static void _bind_methods();
	// Offers the names of the buses.
	void validate_property_info(PropertyInfo &r_property) const override;

public:
	void set_threshold(float p_threshold) { threshold = p_threshold; }
	float get_threshold() const { return threshold; }
	void set_ratio(float p_ratio) { ratio = p_ratio; }
	float get_ratio() const { return ratio; }
	void set_gain(float p_gain) { gain = p_gain; }
	float get_gain() const { return gain; }
	void set_attack_us(float p_attack_us) { attack_us = p_attack_us; }
	float get_attack_us() const { return attack_us; }
	void set_release_ms(float p_release_ms) { release_ms = p_release_ms; }
	float get_release_ms() const { return release_ms; }
	void set_mix(float p_mix) { mix = p_mix; }
	float get_mix() const { return mix; }
	void set_sidechain(const StringName &p_sidechain);
	StringName get_sidechain() const { return sidechain; }

	Ref<AudioEffectInstance> instance() override;
};

class AudioEffectCompressorInstance : public AudioEffectInstance {
	OBJECT_CLASS(AudioEffectCompressorInstance, AudioEffectInstance);

	friend class AudioEffectCompressor;

	Ref<AudioEffectCompressor> base;
	// How far the sound was above the threshold lately.
	float envelope_db = 0;
	int32_t sidechain_channel = -1;

	const AudioFrame *_get_detector_frames(const AudioFrame *p_src_frames) const;

public:
	// The server tells which pair of speakers this is; without it there is no sidechain.
	void set_sidechain_channel(int p_channel) { sidechain_channel = p_channel; }

	void process(const AudioFrame *p_src_frames, AudioFrame *p_dst_frames, int p_frame_count) override;
};
