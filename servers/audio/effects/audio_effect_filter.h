// Second-order filters, up to four in a row. The base class is a low-pass.
#pragma once

#include "servers/audio/audio_biquad_filter.h"
#include "servers/audio/audio_effect.h"

// Holds the settings but no sound. Its instances read the fields directly at the start of each
// block, so one effect can steer several of them. The derived classes choose the mode, and some
// hide the gain; the processing is the same for all.
class AudioEffectFilter : public AudioEffect {
	OBJECT_CLASS(AudioEffectFilter, AudioEffect);

	friend class AudioEffectFilterInstance;

public:
	// One filter more for each.
	enum FilterDB : int {
		// The value plus one is the number of stages: 0 runs one section, FILTER_24DB with its 3
		// runs four.
		FILTER_6DB,
		FILTER_12DB,
		FILTER_18DB,
		FILTER_24DB,
	};

private:
	// Fixed for the effect's life: another kind of filter takes another class.
	const AudioBiquadFilter::Mode mode;
	// In Hz.
	float cutoff = 2000;
	// Handed to the filter as it is. Its unit depends on the mode.
	float resonance = 0.5;
	// Linear; of the shelves.
	float gain = 1;
	FilterDB db = FILTER_6DB;

protected:
	static void _bind_methods();
	// For filters that have no use for the gain.
	static void _hide_gain(PropertyInfo &r_property);

public:
	explicit AudioEffectFilter(AudioBiquadFilter::Mode p_mode = AudioBiquadFilter::MODE_LOW_PASS) : mode(p_mode) {}

	// The setters store what they get, without a check. The ranges in _bind_methods() are only
	// hints.
	void set_cutoff(float p_freq) { cutoff = p_freq; }
	float get_cutoff() const { return cutoff; }
	void set_resonance(float p_amount) { resonance = p_amount; }
	float get_resonance() const { return resonance; }
	void set_gain(float p_amount) { gain = p_amount; }
	float get_gain() const { return gain; }
	void set_db(FilterDB p_db) { db = p_db; }
	FilterDB get_db() const { return db; }

	// Each call makes a new instance with filter sections of its own.
	Ref<AudioEffectInstance> instance() override;
};

// The part that has state: one filter with the current settings, and a row of sections for each
// side.
class AudioEffectFilterInstance : public AudioEffectInstance {
	OBJECT_CLASS(AudioEffectFilterInstance, AudioEffectInstance);

	friend class AudioEffectFilter;

	// One for each value of FilterDB. The table in process() needs an entry for each, too, or the
	// missing ones would be null.
	static constexpr int MAX_STAGES = 4;

	// Keeps the effect alive as long as the instance. It is set by instance() and has to be there
	// before process() runs.
	Ref<AudioEffectFilter> base;
	// The sections are given its address in the constructor.
	AudioBiquadFilter filter;
	// Of the left and the right side.
	BiquadSection sections[2][MAX_STAGES];

	// Defined in the .cpp file, so it can be used only there.
	template <int STAGES>
	void _process_side(
			int p_side, float AudioFrame::*p_sample, const AudioFrame *p_src_frames, AudioFrame *p_dst_frames, int p_frame_count);

public:
	AudioEffectFilterInstance();

	void process(const AudioFrame *p_src_frames, AudioFrame *p_dst_frames, int p_frame_count) override;
};

class AudioEffectLowPassFilter : public AudioEffectFilter {
	OBJECT_CLASS(AudioEffectLowPassFilter, AudioEffectFilter);

protected:
	void validate_property_info(PropertyInfo &r_property) const override { _hide_gain(r_property); }

public:
	AudioEffectLowPassFilter() : AudioEffectFilter(AudioBiquadFilter::MODE_LOW_PASS) {}
};

class AudioEffectHighPassFilter : public AudioEffectFilter {
	OBJECT_CLASS(AudioEffectHighPassFilter, AudioEffectFilter);

protected:
	void validate_property_info(PropertyInfo &r_property) const override { _hide_gain(r_property); }

public:
	AudioEffectHighPassFilter() : AudioEffectFilter(AudioBiquadFilter::MODE_HIGH_PASS) {}
};

class AudioEffectBandPassFilter : public AudioEffectFilter {
	OBJECT_CLASS(AudioEffectBandPassFilter, AudioEffectFilter);

protected:
	void validate_property_info(PropertyInfo &r_property) const override { _hide_gain(r_property); }

public:
	AudioEffectBandPassFilter() : AudioEffectFilter(AudioBiquadFilter::MODE_BAND_PASS) {}
};

class AudioEffectNotchFilter : public AudioEffectFilter {
	OBJECT_CLASS(AudioEffectNotchFilter, AudioEffectFilter);

public:
	AudioEffectNotchFilter() : AudioEffectFilter(AudioBiquadFilter::MODE_NOTCH) {}
};

// The resonance is the lower end of the band, in Hz.
class AudioEffectBandLimitFilter : public AudioEffectFilter {
	OBJECT_CLASS(AudioEffectBandLimitFilter, AudioEffectFilter);

public:
	AudioEffectBandLimitFilter() : AudioEffectFilter(AudioBiquadFilter::MODE_BAND_LIMIT) {}
};

// Works with the gain, so the property stays visible here.
class AudioEffectLowShelfFilter : public AudioEffectFilter {
	OBJECT_CLASS(AudioEffectLowShelfFilter, AudioEffectFilter);

public:
	AudioEffectLowShelfFilter() : AudioEffectFilter(AudioBiquadFilter::MODE_LOW_SHELF) {}
};

class AudioEffectHighShelfFilter : public AudioEffectFilter {
	OBJECT_CLASS(AudioEffectHighShelfFilter, AudioEffectFilter);

public:
	AudioEffectHighShelfFilter() : AudioEffectFilter(AudioBiquadFilter::MODE_HIGH_SHELF) {}
};
