// A graphic equalizer. Each band's gain is a property that is named after its frequency, like "band_db/1000_hz". The bands run side
// by side: with all gains at 0 dB the sound is nearly what it was, not exactly.
#pragma once

#include "core/containers/map.h"
#include "servers/audio/audio_effect.h"
#include "servers/audio/effects/eq.h"

class AudioEffectEQ : public AudioEffect {
	OBJECT_CLASS(AudioEffectEQ, AudioEffect);

	friend class AudioEffectEQInstance;

	// Designed for the mix rate at the time the effect is made.
	EQ eq;
	// In dB, one for each band.
	Vector<float> gain;
	Map<StringName, int> band_property_map;
	Vector<String> band_property_names;

protected:
	static void _bind_methods();
	bool _set(const StringName &p_name, const Variant &p_value);
	bool _get(const StringName &p_name, Variant &r_ret) const;
	void _get_property_list(List<PropertyInfo> *p_list) const;

public:
	explicit AudioEffectEQ(EQ::BandLayout p_layout = EQ::BAND_LAYOUT_6);

	void set_band_gain_db(int p_band, float p_volume_db);
	float get_band_gain_db(int p_band) const;
	int get_band_count() const { return gain.size(); }

	Ref<AudioEffectInstance> instance() override;
};

class AudioEffectEQInstance : public AudioEffectInstance {
	OBJECT_CLASS(AudioEffectEQInstance, AudioEffectInstance);

	friend class AudioEffectEQ;

	Ref<AudioEffectEQ> base;
	// Of the left and the right side, one for each band.
	Vector<EQ::BandProcess> band_processors[2];
	Vector<float> linear_gains;

public:
	void process(const AudioFrame *p_src_frames, AudioFrame *p_dst_frames, int p_frame_count) override;
};

class AudioEffectEQ6 : public AudioEffectEQ {
	OBJECT_CLASS(AudioEffectEQ6, AudioEffectEQ);

public:
	AudioEffectEQ6() : AudioEffectEQ(EQ::BAND_LAYOUT_6) {}
};

class AudioEffectEQ10 : public AudioEffectEQ {
	OBJECT_CLASS(AudioEffectEQ10, AudioEffectEQ);

public:
	AudioEffectEQ10() : AudioEffectEQ(EQ::BAND_LAYOUT_10) {}
};

class AudioEffectEQ21 : public AudioEffectEQ {
	OBJECT_CLASS(AudioEffectEQ21, AudioEffectEQ);

public:
	AudioEffectEQ21() : AudioEffectEQ(EQ::BAND_LAYOUT_21) {}
};
