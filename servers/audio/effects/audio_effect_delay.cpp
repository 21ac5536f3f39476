/*
 * Mixes the input with two delayed copies of it and with a feedback echo that repeats the whole
 * output. instance() allocates two rings of equal length, one for past input and one for the
 * feedback. process() cuts each block into chunks, and _process_chunk() turns the settings into
 * gains and frame counts before it runs through the frames. The rings, their positions and the
 * low-pass state live in the instance and carry over, so the cuts leave no seams.
 */
#include "servers/audio/effects/audio_effect_delay.h"

#include "core/object/class_db.h"
#include "servers/audio/audio_math.h"
#include "servers/audio/audio_server.h"

Ref<AudioEffectInstance> AudioEffectDelay::instance() {
	const Ref<AudioEffectDelayInstance> made(memnew(AudioEffectDelayInstance));
	made->base = Ref<AudioEffectDelay>(this);
	// The length has to be a power of two, because length - 1 serves as the mask: in a ring of 8,
	// position 8 & 7 is 0 again.
	const uint32_t length = AudioMath::get_ring_length(AudioServer::get_singleton()->get_mix_rate(), 3.1f);
	// Both are filled because the echoes read places that no sound has reached yet.
	for (Vector<AudioFrame> *line : { &made->input_history, &made->feedback_line }) {
		line->resize(length);
		line->fill(AudioFrame());
	}
	made->history_mask = length - 1;
	return made;
}

void AudioEffectDelayInstance::process(const AudioFrame *p_src_frames, AudioFrame *p_dst_frames, int p_frame_count) {
	// 600 frames become chunks of 256, 256 and 88. The settings are read again for each, so a
	// change needn't wait for the end of a long block.
	for (int begin = 0; begin < p_frame_count; begin += 256) {
		_process_chunk(p_src_frames + begin, p_dst_frames + begin, MIN(p_frame_count - begin, 256));
	}
}

void AudioEffectDelayInstance::_process_chunk(const AudioFrame *p_src_frames, AudioFrame *p_dst_frames, int p_frame_count) {
	const float mix_rate = AudioServer::get_singleton()->get_mix_rate();
	const float dry = base->dry;

	// The left gain takes the pan with its sign turned, so one function serves both sides. An
	// inactive tap is only muted: the input is still recorded, and a tap switched on again at once
	// echoes what came before.
	const auto get_gains = [](bool p_is_active, float p_level_db, float p_pan) {
		const float gain = p_is_active ? AudioMath::db_to_gain(p_level_db) : 0;
		return AudioFrame(AudioMath::get_pan_gain(gain, -p_pan), AudioMath::get_pan_gain(gain, p_pan));
	};
	const AudioFrame tap1_gains = get_gains(base->tap1_active, base->tap1_level_db, base->tap1_pan);
	const AudioFrame tap2_gains = get_gains(base->tap2_active, base->tap2_level_db, base->tap2_pan);
	// 250 ms at 48000 Hz are 12000 frames.
	const uint32_t tap1_frames = AudioMath::to_frames(base->tap1_delay_ms / 1000.0 * mix_rate);
	const uint32_t tap2_frames = AudioMath::to_frames(base->tap2_delay_ms / 1000.0 * mix_rate);

	// Without feedback the line is still read and written, so echoes already in it play out once
	// more while the filter fades.
	const float feedback_gain = base->feedback_active ? AudioMath::db_to_gain(base->feedback_level_db) : 0;
	// At least 1 and at most the ring's length, which keeps feedback_pos inside the line. The
	// limits apply before the cast, as a negative number has no defined value in uint32_t.
	const uint32_t feedback_frames = uint32_t(MIN(MAX(base->feedback_delay_ms / 1000.0 * mix_rate, 1.0), history_mask + 1.0));
	// Above 1 the filter would feed on itself.
	const float kept = MIN(std::exp(float(base->feedback_lowpass * -Math_TAU / mix_rate)), 1.0f);
	const float added = 1 - kept;

	AudioFrame *history = input_history.ptrw(), *feedback = feedback_line.ptrw();
	const auto filter = [=](float p_state, float p_output) { return AudioMath::settle(kept * p_state + p_output * feedback_gain * added); };
	for (int i = 0; i < p_frame_count; ++i) {
		const AudioFrame frame = p_src_frames[i];
		// Written before the taps read, so that a delay of 0 yields the current frame.
		history[history_pos & history_mask] = AudioFrame(AudioMath::settle(frame.l), AudioMath::settle(frame.r));
		// The subtraction may go below 0 and wrap. With a mask of 15, position 5 less 10 frames
		// ends at 11, which is 10 places back around the ring.
		const AudioFrame tap1 = history[(history_pos - tap1_frames) & history_mask];
		const AudioFrame tap2 = history[(history_pos - tap2_frames) & history_mask];
		// The feedback slot still holds what was stored one round earlier, so it must be read
		// here, before it is overwritten below.
		const AudioFrame output = tap1_gains * tap1 + frame * dry + tap2_gains * tap2 + feedback[feedback_pos];

		// Filters the whole output, the dry sound and both taps included. Each round passes the
		// gain and the low-pass again, so repeats get quieter and duller at levels below 0 dB.
		feedback_state = AudioFrame(filter(feedback_state.l, output.l), filter(feedback_state.r, output.r));
		feedback[feedback_pos] = feedback_state;
		p_dst_frames[i] = output;
		++history_pos;
		// Not a test for equality: when the delay gets shorter, the position may already lie
		// beyond the new end. It then returns to 0 after this frame.
		if (++feedback_pos >= feedback_frames) {
			feedback_pos = 0;
		}
	}
}

// The positions can stay, since all places in the cleared rings are alike. The filter's state has
// to go too, or its rest would enter the feedback line with the next frame.
void AudioEffectDelayInstance::forget() {
	input_history.fill(AudioFrame());
	feedback_line.fill(AudioFrame());
	feedback_state = AudioFrame();
}

void AudioEffectDelay::_bind_methods() {
	ClassDB::bind_method({ "set_dry", "amount" }, &AudioEffectDelay::set_dry);
	ClassDB::bind_method({ "get_dry" }, &AudioEffectDelay::get_dry);
	ClassDB::bind_method({ "set_tap1_active", "amount" }, &AudioEffectDelay::set_tap1_active);
	ClassDB::bind_method({ "is_tap1_active" }, &AudioEffectDelay::is_tap1_active);
	ClassDB::bind_method({ "set_tap1_delay_ms", "amount" }, &AudioEffectDelay::set_tap1_delay_ms);
	ClassDB::bind_method({ "get_tap1_delay_ms" }, &AudioEffectDelay::get_tap1_delay_ms);
	ClassDB::bind_method({ "set_tap1_level_db", "amount" }, &AudioEffectDelay::set_tap1_level_db);
	ClassDB::bind_method({ "get_tap1_level_db" }, &AudioEffectDelay::get_tap1_level_db);
	ClassDB::bind_method({ "set_tap1_pan", "amount" }, &AudioEffectDelay::set_tap1_pan);
	ClassDB::bind_method({ "get_tap1_pan" }, &AudioEffectDelay::get_tap1_pan);
	ClassDB::bind_method({ "set_tap2_active", "amount" }, &AudioEffectDelay::set_tap2_active);
	ClassDB::bind_method({ "is_tap2_active" }, &AudioEffectDelay::is_tap2_active);
	ClassDB::bind_method({ "set_tap2_delay_ms", "amount" }, &AudioEffectDelay::set_tap2_delay_ms);
	ClassDB::bind_method({ "get_tap2_delay_ms" }, &AudioEffectDelay::get_tap2_delay_ms);
	ClassDB::bind_method({ "set_tap2_level_db", "amount" }, &AudioEffectDelay::set_tap2_level_db);
	ClassDB::bind_method({ "get_tap2_level_db" }, &AudioEffectDelay::get_tap2_level_db);
	ClassDB::bind_method({ "set_tap2_pan", "amount" }, &AudioEffectDelay::set_tap2_pan);
	ClassDB::bind_method({ "get_tap2_pan" }, &AudioEffectDelay::get_tap2_pan);
	ClassDB::bind_method({ "set_feedback_active", "amount" }, &AudioEffectDelay::set_feedback_active);
	ClassDB::bind_method({ "is_feedback_active" }, &AudioEffectDelay::is_feedback_active);
	ClassDB::bind_method({ "set_feedback_delay_ms", "amount" }, &AudioEffectDelay::set_feedback_delay_ms);
	ClassDB::bind_method({ "get_feedback_delay_ms" }, &AudioEffectDelay::get_feedback_delay_ms);
	ClassDB::bind_method({ "set_feedback_level_db", "amount" }, &AudioEffectDelay::set_feedback_level_db);
	ClassDB::bind_method({ "get_feedback_level_db" }, &AudioEffectDelay::get_feedback_level_db);
	ClassDB::bind_method({ "set_feedback_lowpass", "amount" }, &AudioEffectDelay::set_feedback_lowpass);
	ClassDB::bind_method({ "get_feedback_lowpass" }, &AudioEffectDelay::get_feedback_lowpass);

	// Shortens the lines below. A property finds its accessors by the names bound above, so both
	// places must change together.
	constexpr PropertyHint RANGE = PROPERTY_HINT_RANGE;
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "dry", RANGE, "0,1,0.01"), "set_dry", "get_dry");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "tap1/active"), "set_tap1_active", "is_tap1_active");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "tap1/delay_ms", RANGE, "0,1500,1"), "set_tap1_delay_ms", "get_tap1_delay_ms");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "tap1/level_db", RANGE, "-60,0,0.01"), "set_tap1_level_db", "get_tap1_level_db");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "tap1/pan", RANGE, "-1,1,0.01"), "set_tap1_pan", "get_tap1_pan");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "tap2/active"), "set_tap2_active", "is_tap2_active");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "tap2/delay_ms", RANGE, "0,1500,1"), "set_tap2_delay_ms", "get_tap2_delay_ms");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "tap2/level_db", RANGE, "-60,0,0.01"), "set_tap2_level_db", "get_tap2_level_db");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "tap2/pan", RANGE, "-1,1,0.01"), "set_tap2_pan", "get_tap2_pan");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "feedback/active"), "set_feedback_active", "is_feedback_active");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "feedback/delay_ms", RANGE, "0,1500,1"), "set_feedback_delay_ms", "get_feedback_delay_ms");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "feedback/level_db", RANGE, "-60,0,0.01"), "set_feedback_level_db", "get_feedback_level_db");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "feedback/lowpass", RANGE, "1,16000,1"), "set_feedback_lowpass", "get_feedback_lowpass");
}
