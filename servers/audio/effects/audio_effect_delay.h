// Echoes: two that play the input again, and one that plays everything again, itself included.
#pragma once

#include "core/containers/vector.h"
#include "servers/audio/audio_effect.h"

class AudioEffectDelay : public AudioEffect {
	OBJECT_CLASS(AudioEffectDelay, AudioEffect);

	friend class AudioEffectDelayInstance;

	// Gain of the sound itself.
	float dry = 1;

	bool tap1_active = true;
	float tap1_delay_ms = 250;
	float tap1_level_db = -6;
	// From -1, left, to 1, right.
	float tap1_pan = 0.2;

	bool tap2_active = true;
	float tap2_delay_ms = 500;
	float tap2_level_db = -12;
	float tap2_pan = -0.4;

	bool feedback_active = false;
	float feedback_delay_ms = 340;
	float feedback_level_db = -6;
	// In Hz.
	float feedback_lowpass = 16000;

protected:
	static void _bind_methods();

public:
	void set_dry(float p_amount) { dry = p_amount; }
	float get_dry() { return dry; }

	void set_tap1_active(bool p_amount) { tap1_active = p_amount; }
	bool is_tap1_active() const { return tap1_active; }
	void set_tap1_delay_ms(float p_amount) { tap1_delay_ms = p_amount; }
	float get_tap1_delay_ms() const { return tap1_delay_ms; }
	void set_tap1_level_db(float p_amount) { tap1_level_db = p_amount; }
	float get_tap1_level_db() const { return tap1_level_db; }
	void set_tap1_pan(float p_amount) { tap1_pan = p_amount; }
	float get_tap1_pan() const { return tap1_pan; }

	void set_tap2_active(bool p_amount) { tap2_active = p_amount; }
	bool is_tap2_active() const { return tap2_active; }
	void set_tap2_delay_ms(float p_amount) { tap2_delay_ms = p_amount; }
	float get_tap2_delay_ms() const { return tap2_delay_ms; }
	void set_tap2_level_db(float p_amount) { tap2_level_db = p_amount; }
	float get_tap2_level_db() const { return tap2_level_db; }
	void set_tap2_pan(float p_amount) { tap2_pan = p_amount; }
	float get_tap2_pan() const { return tap2_pan; }

	void set_feedback_active(bool p_amount) { feedback_active = p_amount; }
	bool is_feedback_active() const { return feedback_active; }
	void set_feedback_delay_ms(float p_amount) { feedback_delay_ms = p_amount; }
	float get_feedback_delay_ms() const { return feedback_delay_ms; }
	void set_feedback_level_db(float p_amount) { feedback_level_db = p_amount; }
	float get_feedback_level_db() const { return feedback_level_db; }
	void set_feedback_lowpass(float p_amount) { feedback_lowpass = p_amount; }
	float get_feedback_lowpass() const { return feedback_lowpass; }

	Ref<AudioEffectInstance> instance() override;
};

class AudioEffectDelayInstance : public AudioEffectInstance {
	OBJECT_CLASS(AudioEffectDelayInstance, AudioEffectInstance);

	friend class AudioEffectDelay;

	Ref<AudioEffectDelay> base;
	// A ring of the latest input.
	Vector<AudioFrame> input_history;
	// Only ever grows, and wraps.
	uint32_t history_pos = 0;
	uint32_t history_mask = 0;
	// As long as the input's; of it a part as long as the delay is in use.
	Vector<AudioFrame> feedback_line;
	uint32_t feedback_pos = 0;
	// The last output of the feedback's low-pass.
	AudioFrame feedback_state;

	void _process_chunk(const AudioFrame *p_src_frames, AudioFrame *p_dst_frames, int p_frame_count);

public:
	void process(const AudioFrame *p_src_frames, AudioFrame *p_dst_frames, int p_frame_count) override;
	void forget() override;
};
