/*
 * Passes samples between two threads through a ring with atomic read and write positions, and
 * interpolates linearly from the source rate to the target rate. The producer fills the write
 * buffer and publishes it with `write`; the consumer's `mix` resamples as many frames as are
 * ready, then gives back the ones it has passed. Equal positions mean an empty ring.
 */
#include "servers/audio/audio_rb_resampler.h"

#include <bit>

Error AudioRBResampler::setup(int p_channels, int p_src_mix_rate, int p_target_mix_rate, int p_buffer_msec, int p_min_frames) {
	FAIL_IF_V(p_channels != 1 && p_channels != 2 && p_channels != 4 && p_channels != 6, ERR_INVALID_PARAMETER);
	// Any higher, and the product in `_get_step` would overflow 32 bits.
	constexpr int MAX_SOURCE_RATE = int(UINT32_MAX / ONE_FRAME);
	FAIL_IF_V(p_src_mix_rate <= 0 || p_src_mix_rate > MAX_SOURCE_RATE || p_target_mix_rate <= 0, ERR_INVALID_PARAMETER);
	// The consumer would never move on.
	FAIL_IF_V(uint32_t(p_src_mix_rate) * ONE_FRAME < uint32_t(p_target_mix_rate), ERR_INVALID_PARAMETER);
	const double desired = MAX(p_buffer_msec / 1000.0 * p_src_mix_rate, double(p_min_frames));
	FAIL_IF_V(desired >= 1 << MAX_BITS, ERR_INVALID_PARAMETER);

	// Gives a power of two above the wanted length, so the free frame costs nothing: 50 ms at
	// 44100 Hz are 2205 frames and make a ring of 4096.
	const uint32_t bits = std::bit_width(uint32_t(MAX(desired, 0.0)));
	const int samples = p_channels << bits;
	if (rb.resize(samples) != OK || read_buf.resize(samples) != OK) {
		clear();
		return ERR_OUT_OF_MEMORY;
	}
	rb.fill(0);
	read_buf.fill(0);
	rb_bits = bits;
	rb_len = 1 << bits;
	rb_mask = rb_len - 1;
	channels = p_channels;
	src_mix_rate = p_src_mix_rate;
	target_mix_rate = p_target_mix_rate;
	flush();
	return OK;
}

void AudioRBResampler::flush() {
	offset = 0;
	rb_read_pos = 0;
	rb_write_pos = 0;
}

void AudioRBResampler::clear() {
	rb.clear();
	read_buf.clear();
	rb_len = 0;
	rb_mask = 0;
	flush();
}

int AudioRBResampler::get_reader_space() const {
	// The mask also covers a wrapped writer: at 2, with the reader at 14 of 16, it gives 4.
	return int(uint32_t(rb_write_pos.load(std::memory_order_acquire) - rb_read_pos.load(std::memory_order_acquire)) & rb_mask);
}

int AudioRBResampler::get_num_of_ready_frames() const {
	const int available = get_reader_space();
	if (available == 0) {
		return 0;
	}
	// Each of them lies between two frames that are there, and the step after it leads no further than to the end.
	const int64_t step = _get_step();
	// With 10 frames and a step of two, (81920 - 16384) / 16384 + 1 gives 5 results, at 0, 2, 4, 6
	// and 8.
	const int64_t last = int64_t(available) * ONE_FRAME - MAX(step, int64_t(ONE_FRAME)) - (offset & FRACTION_MASK);
	return last < 0 ? 0 : int(last / step + 1);
}

void AudioRBResampler::write(uint32_t p_frames) {
	FAIL_IF(p_frames >= rb_len);
	const uint32_t from = rb_write_pos.load(std::memory_order_relaxed);
	// What doesn't fit before the ring's end goes to its start.
	const uint32_t first = MIN(p_frames, rb_len - from);
	float *ring = rb.ptrw();
	std::copy_n(read_buf.ptr(), first * channels, ring + from * channels);
	std::copy_n(read_buf.ptr() + first * channels, (p_frames - first) * channels, ring);
	// Published after the copy, so a consumer that sees the new position also sees the samples.
	rb_write_pos.store(int32_t((from + p_frames) & rb_mask), std::memory_order_release);
}

template <uint32_t Channels>
uint32_t AudioRBResampler::_resample(AudioFrame *p_dest, int p_frames, uint32_t p_step) {
	// With one channel both sides read the same sample.
	constexpr uint32_t RIGHT = Channels > 1 ? 1 : 0;
	const uint32_t offset_mask = (rb_len << FRACTION_BITS) - 1;
	const float *ring = rb.ptr();
	// Begins with the fraction left over, so that a step from 0.75 to 1.25 counts as one frame
	// passed.
	uint32_t passed = offset & FRACTION_MASK;
	for (int i = 0; i < p_frames; ++i) {
		const uint32_t position = offset >> FRACTION_BITS;
		const float fraction = float(offset & FRACTION_MASK) / ONE_FRAME;
		const float *frame = ring + position * Channels;
		const float *next = ring + ((position + 1) & rb_mask) * Channels;
		p_dest[i].l = frame[0] + (next[0] - frame[0]) * fraction;
		p_dest[i].r = frame[RIGHT] + (next[RIGHT] - frame[RIGHT]) * fraction;
		offset = (offset + p_step) & offset_mask;
		passed += p_step;
	}
	return passed >> FRACTION_BITS;
}

void AudioRBResampler::skip(int p_frames) {
	const uint32_t count = CLAMP(p_frames, 0, get_reader_space());
	// Moves as far as the read position does and keeps the fraction; the two must not drift apart.
	offset = (offset + (count << FRACTION_BITS)) & ((rb_len << FRACTION_BITS) - 1);
	rb_read_pos.store(int32_t((rb_read_pos.load(std::memory_order_relaxed) + count) & rb_mask), std::memory_order_release);
}

bool AudioRBResampler::mix(AudioFrame *p_dest, int p_frames) {
	if (rb.empty()) {
		return false;
	}
	const uint32_t step = _get_step();
	const int ready = MIN(get_num_of_ready_frames(), p_frames);
	uint32_t passed = 0;
	switch (channels) {
		case 1: passed = _resample<1>(p_dest, ready, step); break;
		case 2: passed = _resample<2>(p_dest, ready, step); break;
		case 4: passed = _resample<4>(p_dest, ready, step); break;
		case 6: passed = _resample<6>(p_dest, ready, step); break;
	}
	const uint32_t from = rb_read_pos.load(std::memory_order_relaxed);
	// Only now may the producer overwrite these frames.
	rb_read_pos.store(int32_t((from + passed) & rb_mask), std::memory_order_release);

	if (ready < p_frames) {
		for (int i = 0; i < ready; ++i) {
			// Four ready frames get the gains 1, 0.75, 0.5 and 0.25.
			p_dest[i] *= float(ready - i) / ready;
		}
		std::fill_n(p_dest + ready, p_frames - ready, AudioFrame());
	}
	return true;
}
