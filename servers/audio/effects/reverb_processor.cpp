/*
 * Adds reverberation to blocks of one channel. The source passes through the echo and an optional
 * high-pass into `input`, which the combs read side by side while they add up in the destination;
 * the all-passes then rewrite that sum one after another, and the dry source is mixed in last.
 * Line positions and filter memories carry over from block to block, so a sound must be passed on
 * in order, and `forget` is needed before an unrelated one.
 */
#include "servers/audio/effects/reverb_processor.h"

#include "servers/audio/audio_math.h"

// Lengths of the lines, in seconds.
static constexpr float COMB_TUNINGS[] = { 0.025306122f, 0.026938776f, 0.028956916f, 0.030748298f, 0.032244898f, 0.033809524f, 0.035306122f,
	0.036666665f };
static constexpr float ALLPASS_TUNINGS[] = { 0.0051020407f, 0.0077324263f, 0.0099999998f, 0.0126077095f };
static constexpr float ALLPASS_FEEDBACK = 0.7f;
static constexpr float WET_SCALE = 0.6f;
static constexpr double MAX_PREDELAY_SECONDS = 0.5;

ReverbProcessor::ReverbProcessor() {
	_build_lines();
	_update_combs();
}

// Lines.

void ReverbProcessor::DelayLine::build(float p_frames, float p_extra_spread_frames) {
	extra_spread_frames = int32_t(std::lrint(p_extra_spread_frames));
	// A comb of 0.0253 s takes 1116 frames at 44100. The minimum keeps a usable ring even at tiny
	// rates.
	buffer.resize(MAX(int32_t(std::lrint(p_frames)) + extra_spread_frames, 5));
	buffer.fill(0);
	pos = 0;
}

// Shortens the ring without a new allocation: the frames beyond the limit just go unused. Of 1216
// frames with 100 of extra spread, a share of 0.25 leaves 75 unused and 1141 in use. Shares
// outside 0 to 1 are held between one frame and the whole buffer.
int ReverbProcessor::DelayLine::get_limit(float p_extra_spread) const {
	const long unused = std::lrint(AudioMath::settle(float(extra_spread_frames * (1.0 - p_extra_spread))));
	return int(CLAMP(buffer.size() - unused, 1l, long(buffer.size())));
}

void ReverbProcessor::_build_lines() {
	const float rate = parameters.mix_rate, extra = parameters.extra_spread_base * rate;
	for (int i = 0; i < COMB_COUNT; ++i) {
		combs[i].build(COMB_TUNINGS[i] * rate, extra);
	}
	for (int i = 0; i < ALLPASS_COUNT; ++i) {
		allpasses[i].build(ALLPASS_TUNINGS[i] * rate, extra);
	}
	// Half a second and one slot more, so 22051 at 44100. Longer predelays are cut to fit.
	echo.resize(int(MAX_PREDELAY_SECONDS * rate + 1));
	echo.fill(0);
	echo_pos = 0;
}

void ReverbProcessor::forget() {
	_build_lines();
	// The filter memories lie outside the lines. Left as they are, they would leak the old sound
	// into the emptied ones.
	for (Comb &comb : combs) {
		comb.lowpass_memory = 0;
	}
	highpass_last_input = highpass_last_output = 0;
}

// Parameters.

void ReverbProcessor::_update_combs() {
	// Stays below 1 so that the tail dies away; the low-pass in the loop adds no gain. A room size
	// of 0.8 gives 0.924.
	comb_feedback = CLAMP(0.7f + 0.28f * parameters.room_size, 0.7f, 0.98f);
	// The cutoff rises with damp, from 2500 Hz at 0 to 10000 Hz at 1. At 0.5 it is 0.75² * 10000 =
	// 5625 Hz, which makes a damping of 0.449 at 44100.
	const float damp = float(0.5 * parameters.damp + 0.5);
	comb_damping = std::exp(float(-Math_TAU * (damp * damp) * 10000 / parameters.mix_rate));
}

void ReverbProcessor::set_mix_rate(float p_mix_rate) {
	parameters.mix_rate = p_mix_rate;
	_build_lines();
}

void ReverbProcessor::set_extra_spread_base(float p_seconds) {
	parameters.extra_spread_base = p_seconds;
	_build_lines();
}

void ReverbProcessor::set_room_size(float p_size) {
	parameters.room_size = p_size;
	_update_combs();
}

void ReverbProcessor::set_damp(float p_damp) {
	parameters.damp = p_damp;
	_update_combs();
}

void ReverbProcessor::set_highpass(float p_highpass) { parameters.highpass = CLAMP(p_highpass, 0.0f, 1.0f); }

// Sound.

void ReverbProcessor::process(const float *p_src, float *r_dst, int p_frame_count) {
	// Frames beyond the capacity are left unwritten, so a caller with more has to split them.
	const int count = MIN(p_frame_count, BLOCK_CAPACITY);
	_process_predelay(p_src, count);
	if (parameters.highpass > 0) {
		_process_highpass(count);
	}
	std::fill_n(r_dst, MAX(count, 0), 0.0f);
	for (Comb &comb : combs) {
		_process_comb(comb, r_dst, count);
	}
	for (DelayLine &allpass : allpasses) {
		_process_allpass(allpass, r_dst, count);
	}
	// The source is read again here, after the destination was overwritten, so the two must not
	// share memory.
	for (int i = 0; i < count; ++i) {
		r_dst[i] = r_dst[i] * parameters.wet * WET_SCALE + p_src[i] * parameters.dry;
	}
}

void ReverbProcessor::_process_predelay(const float *p_src, int p_frame_count) {
	const int length = echo.size();
	// 150 ms at 44100 are 6615 frames. Staying below the length keeps `read_pos` inside the ring.
	const int delay = int(CLAMP(std::lrint(parameters.predelay / 1000.0 * parameters.mix_rate), 10l, length - 1l));
	float *line = echo.ptrw();
	for (int i = 0; i < p_frame_count; ++i) {
		if (echo_pos >= length) {
			echo_pos = 0;
		}
		const int read_pos = echo_pos < delay ? echo_pos - delay + length : echo_pos - delay;
		// The source goes on at once, and what returns after the delay is its repetition, at 0.4,
		// then 0.16 of its strength with a feedback of 0.4.
		input[i] = line[echo_pos++] = AudioMath::settle(line[read_pos] * parameters.predelay_feedback + p_src[i]);
	}
}

void ReverbProcessor::_process_highpass(int p_frame_count) {
	const float kept = std::exp(float(-Math_TAU * 6000 * parameters.highpass / parameters.mix_rate));
	// Keeps the highest frequencies at their full level, whatever the cutoff.
	const float gain = float((1.0 + kept) / 2);
	for (int i = 0; i < p_frame_count; ++i) {
		const float sample = input[i];
		input[i] = gain * sample - gain * highpass_last_input + kept * highpass_last_output;
		highpass_last_input = sample;
		highpass_last_output = input[i];
	}
	highpass_last_output = AudioMath::settle(highpass_last_output);
}

void ReverbProcessor::_process_comb(Comb &r_comb, float *r_dst, int p_frame_count) {
	const int limit = r_comb.get_limit(parameters.extra_spread);
	const double damping = comb_damping;
	float *line = r_comb.buffer.ptrw(), memory = r_comb.lowpass_memory;
	int pos = r_comb.pos;
	for (int i = 0; i < p_frame_count; ++i) {
		if (pos >= limit) {
			pos = 0;
		}
		// The slot about to be overwritten holds the oldest frame. The output is this filtered
		// return without the new input, so a comb is silent until its line has gone round once.
		memory = float((1 - damping) * AudioMath::settle(line[pos] * comb_feedback) + damping * memory);
		line[pos++] = input[i] + memory;
		r_dst[i] += memory;
	}
	r_comb.lowpass_memory = AudioMath::settle(memory);
	r_comb.pos = pos;
}

void ReverbProcessor::_process_allpass(DelayLine &r_line, float *r_dst, int p_frame_count) {
	const int limit = r_line.get_limit(parameters.extra_spread);
	float *line = r_line.buffer.ptrw();
	int pos = r_line.pos;
	for (int i = 0; i < p_frame_count; ++i) {
		if (pos >= limit) {
			pos = 0;
		}
		const float delayed = line[pos];
		// The old value must be read before this write, and the output needs the new one. A single
		// 1 comes out as -0.7 at once, then 0.51 and 0.357 after one and two rounds: spread in
		// time, with the balance of frequencies unchanged.
		line[pos] = AudioMath::settle(ALLPASS_FEEDBACK * delayed + r_dst[i]);
		r_dst[i] = delayed - ALLPASS_FEEDBACK * line[pos++];
	}
	r_line.pos = pos;
}
