/*
 * Converts a source's own rate to the server's. `_begin_resample` fills the first block, then
 * `mix` walks through it with a fixed-point offset, interpolates between neighbouring frames and
 * fetches another block through `_mix_internal` whenever the offset leaves the current one.
 */
#include "servers/audio/streams/audio_stream.h"

#include "core/object/class_db.h"
#include "servers/audio/audio_server.h"

void AudioStreamPlaybackResampled::_begin_resample() {
	// Silence stands in for the frames before the start, so nothing from an earlier position is
	// heard.
	std::fill_n(internal_buffer, HISTORY_LENGTH, AudioFrame());
	_mix_internal(internal_buffer + HISTORY_LENGTH, INTERNAL_BUFFER_LENGTH);
	mix_offset = 0;
}

// The optimal polynomial of 4 points and 4th order for sources that are oversampled 32 times, around the middle between p_y1 and
// p_y2. It smooths: it doesn't pass through the points.
static ALWAYS_INLINE AudioFrame _interpolate(const AudioFrame *p_points, float p_fraction) {
	const float z = p_fraction - 0.5f;
	const AudioFrame even1 = p_points[2] + p_points[1], odd1 = p_points[2] - p_points[1];
	const AudioFrame even2 = p_points[3] + p_points[0], odd2 = p_points[3] - p_points[0];
	const AudioFrame c0 = even1 * 0.46835497f + even2 * 0.031645026f;
	const AudioFrame c1 = odd1 * 0.56001294f + odd2 * 0.14666238f;
	const AudioFrame c2 = even1 * -0.25003877f + even2 * 0.25003877f;
	const AudioFrame c3 = odd1 * -0.49949852f + odd2 * 0.16649936f;
	const AudioFrame c4 = even1 * 0.00016095224f + even2 * -0.00016095811f;
	return (((c4 * z + c3) * z + c2) * z + c1) * z + c0;
}

void AudioStreamPlaybackResampled::mix(AudioFrame *p_buffer, float p_rate_scale, int p_frames) {
	constexpr uint64_t ONE_FRAME = uint64_t(1) << FRACTION_BITS;
	constexpr uint64_t BLOCK = INTERNAL_BUFFER_LENGTH * ONE_FRAME;

	const AudioServer *server = AudioServer::get_singleton();
	// Source frames per mixed frame. A 22050 Hz stream on a 44100 Hz server gives 0.5, an
	// increment of 32768.
	const double rate = double(get_stream_sampling_rate() * p_rate_scale) / (server->get_mix_rate() * server->get_global_rate_scale());
	// What is no number stands still, too.
	const uint64_t increment = rate > 0 ? uint64_t(MIN(rate, MAX_RATE) * ONE_FRAME) : 0;

	for (int i = 0; i < p_frames; ++i) {
		const float fraction = float(uint32_t(mix_offset & (ONE_FRAME - 1))) / ONE_FRAME;
		// An offset of 98304 is frame 1 and a half. The last offset in a block reaches exactly the
		// last frame of the buffer.
		p_buffer[i] = _interpolate(internal_buffer + (mix_offset >> FRACTION_BITS) + 1, fraction);
		mix_offset += increment;
		// At the highest rate one mixed frame passes four blocks, so a single check wouldn't do.
		while (mix_offset >= BLOCK) {
			// Has to come before the refill, which overwrites these frames; the interpolation
			// spans the seam with them.
			std::copy_n(internal_buffer + INTERNAL_BUFFER_LENGTH, HISTORY_LENGTH, internal_buffer);
			if (is_playing()) {
				_mix_internal(internal_buffer + HISTORY_LENGTH, INTERNAL_BUFFER_LENGTH);
			} else {
				std::fill_n(internal_buffer + HISTORY_LENGTH, INTERNAL_BUFFER_LENGTH, AudioFrame());
			}
			// Subtracting instead of resetting keeps the fraction, without which the pitch would
			// drift.
			mix_offset -= BLOCK;
		}
	}
}

void AudioStream::_bind_methods() { ClassDB::bind_method({ "get_length" }, &AudioStream::get_length); }
