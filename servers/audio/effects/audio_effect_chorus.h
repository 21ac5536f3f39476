// Thickens the sound with up to four copies, called voices, whose delays swing back and forth.
#pragma once

#include "core/containers/vector.h"
#include "servers/audio/audio_effect.h"

class AudioEffectChorus : public AudioEffect {
	OBJECT_CLASS(AudioEffectChorus, AudioEffect);

	friend class AudioEffectChorusInstance;

public:
	static constexpr int MAX_VOICES = 4;

private:
	struct ChorusVoice {
		float delay_ms = 12;
		// How often the delay swings, and how far to each side.
		float rate_hz = 1;
		float depth_ms = 0;
		float level_db = 0;
		// Of a low-pass. 0 silences the voice; from 16000 on nothing is filtered.
		float cutoff_hz = 16000;
		// From -1, left, to 1, right.
		float pan = 0;
	};

	ChorusVoice voice_settings[MAX_VOICES] = { { 15, 0.8, 2, 0, 8000, -0.5 }, { 20, 1.2, 3, 0, 8000, 0.5 } };
	int voice_count = 2;
	// Gains of the voices and of the sound itself.
	float wet = 0.5;
	float dry = 1;

protected:
	static void _bind_methods();
	// Hides the voices that don't sound.
	void validate_property_info(PropertyInfo &r_property) const override;

public:
	void set_voice_count(int p_voices);
	int get_voice_count() const { return voice_count; }

	void set_voice_delay_ms(int p_voice, float p_delay_ms);
	float get_voice_delay_ms(int p_voice) const;
	void set_voice_rate_hz(int p_voice, float p_rate_hz);
	float get_voice_rate_hz(int p_voice) const;
	void set_voice_depth_ms(int p_voice, float p_depth_ms);
	float get_voice_depth_ms(int p_voice) const;
	void set_voice_level_db(int p_voice, float p_level_db);
	float get_voice_level_db(int p_voice) const;
	void set_voice_cutoff_hz(int p_voice, float p_cutoff_hz);
	float get_voice_cutoff_hz(int p_voice) const;
	void set_voice_pan(int p_voice, float p_pan);
	float get_voice_pan(int p_voice) const;

	void set_wet(float p_amount) { wet = p_amount; }
	float get_wet() const { return wet; }
	void set_dry(float p_amount) { dry = p_amount; }
	float get_dry() const { return dry; }

	Ref<AudioEffectInstance> instance() override;
};

class AudioEffectChorusInstance : public AudioEffectInstance {
	OBJECT_CLASS(AudioEffectChorusInstance, AudioEffectInstance);

	friend class AudioEffectChorus;

	Ref<AudioEffectChorus> base;
	// A ring of the latest input.
	Vector<AudioFrame> delay_line;
	// Where the next frame goes; only ever grows, and wraps.
	uint32_t delay_line_pos = 0;
	uint32_t delay_line_mask = 0;
	// The last output of each voice's filter.
	AudioFrame lowpass_state[AudioEffectChorus::MAX_VOICES];
	// Of each voice's swing, of which 65536 make a cycle.
	uint64_t lfo_phase[AudioEffectChorus::MAX_VOICES] = {};

	void process_block(const AudioFrame *p_src_frames, AudioFrame *p_dst_frames, int p_frame_count);
	void _add_voice(int p_voice, AudioFrame *p_dst_frames, int p_frame_count);

public:
	void process(const AudioFrame *p_src_frames, AudioFrame *p_dst_frames, int p_frame_count) override;
	void forget() override;
};
