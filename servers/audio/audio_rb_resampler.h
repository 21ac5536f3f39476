// Carries interleaved samples from a producer at one rate to a consumer at another, who gets stereo frames. One thread may write
// while another mixes, without a lock; `setup`, `flush` and `clear` need both to stand still.
//
//	const int count = MIN(resampler.get_writer_space(), p_frames);
//	std::copy_n(p_samples, count * channels, resampler.get_write_buffer());
//	resampler.write(count);
#pragma once

#include "core/containers/vector.h"
#include "servers/audio/audio_frame.h"

#include <atomic>

class AudioRBResampler {
	// Positions of the interpolation are frames in fixed point.
	static constexpr uint32_t FRACTION_BITS = 13;
	static constexpr uint32_t ONE_FRAME = 1 << FRACTION_BITS;
	static constexpr uint32_t FRACTION_MASK = ONE_FRAME - 1;
	// With no more a position fits into 32 bits.
	static constexpr uint32_t MAX_BITS = 18;

	// The ring has 2 to the power of `rb_bits` frames; one always stays free.
	uint32_t rb_bits = 0;
	uint32_t rb_len = 0;
	uint32_t rb_mask = 0;
	uint32_t channels = 0;
	uint32_t src_mix_rate = 0;
	uint32_t target_mix_rate = 0;
	std::atomic<int32_t> rb_read_pos = 0;
	std::atomic<int32_t> rb_write_pos = 0;
	// Where the consumer stands between two frames.
	uint32_t offset = 0;
	Vector<float> read_buf;
	// Empty until `setup`.
	Vector<float> rb;

	uint32_t _get_step() const { return src_mix_rate * ONE_FRAME / target_mix_rate; }
	// Returns how many frames of the ring were passed.
	template <uint32_t Channels>
	uint32_t _resample(AudioFrame *p_dest, int p_frames, uint32_t p_step);

public:
	// 1, 2, 4 or 6 channels, of which the first two are heard. Holds as much as the longer of the two lengths.
	Error setup(int p_channels, int p_src_mix_rate, int p_target_mix_rate, int p_buffer_msec, int p_min_frames);
	// Drops what the consumer hasn't taken yet.
	void flush();
	void clear();
	// 0 before `setup`.
	int get_channel_count() const { return rb.empty() ? 0 : int(channels); }

	// The producer's side, in frames.
	int get_writer_space() const { return MAX(int(rb_len) - 1, 0) - get_reader_space(); }
	// Room for the samples of all frames that `write` can take.
	float *get_write_buffer() { return read_buf.ptrw(); }
	// Moves the frames from the write buffer into the ring.
	void write(uint32_t p_frames);

	// The consumer's side.
	int get_reader_space() const;
	// How many frames the consumer can get at its own rate.
	int get_num_of_ready_frames() const;
	// Fills every frame: when the ring runs short, what it has fades out. False before `setup`.
	bool mix(AudioFrame *p_dest, int p_frames);
	// Leaves out frames of the ring, as far as there are any.
	void skip(int p_frames);
};
