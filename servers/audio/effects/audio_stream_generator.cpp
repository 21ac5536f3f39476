/*
 * Plays frames that the project pushes into a ring buffer. `push_frame` and `push_buffer` fill it,
 * and `_mix_internal` empties it on behalf of the resampler, with silence for what is missing.
 * `mixed_time` is more than a clock: at zero it tells `start` to set up the resampling anew, which
 * is how `clear_buffer` makes the next start a fresh one.
 */
#include "servers/audio/effects/audio_stream_generator.h"

#include "core/object/class_db.h"
#include "servers/audio/audio_server.h"

#include <bit>
#include <mutex>

static_assert(sizeof(AudioFrame) == sizeof(Vector2), "Vectors are copied as frames");

Ref<AudioStreamPlayback> AudioStreamGenerator::instance_playback() {
	const float target_buffer_size = mix_rate * buffer_length;
	// Also keeps the conversion to an integer below in range.
	FAIL_IF_V(target_buffer_size >= (1 << 27), Ref<AudioStreamPlayback>());

	const Ref<AudioStreamGeneratorPlayback> playback(memnew(AudioStreamGeneratorPlayback));
	playback->generator = Ref<AudioStreamGenerator>(this);
	// The bit width is the exponent of the next power of two above: 44100 Hz for 0.5 seconds is
	// 22050 frames, which gives 15, and 2 to the 15th is 32768.
	playback->buffer.resize(target_buffer_size > 0 ? std::bit_width(uint32_t(target_buffer_size)) : 0);
	return playback;
}

void AudioStreamGenerator::_bind_methods() {
	ClassDB::bind_method({ "set_mix_rate", "hz" }, &AudioStreamGenerator::set_mix_rate);
	ClassDB::bind_method({ "get_mix_rate" }, &AudioStreamGenerator::get_mix_rate);
	ClassDB::bind_method({ "set_buffer_length", "seconds" }, &AudioStreamGenerator::set_buffer_length);
	ClassDB::bind_method({ "get_buffer_length" }, &AudioStreamGenerator::get_buffer_length);
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "mix_rate", PROPERTY_HINT_RANGE, "20,192000,1"), "set_mix_rate", "get_mix_rate");
	BIND_PROPERTY(
			PropertyInfo(Variant::REAL, "buffer_length", PROPERTY_HINT_RANGE, "0.01,10,0.01"), "set_buffer_length", "get_buffer_length");
}

bool AudioStreamGeneratorPlayback::push_frame(const Vector2 &p_frame) {
	const AudioFrame frame(p_frame.x, p_frame.y);
	return buffer.write(&frame, 1) == 1;
}

bool AudioStreamGeneratorPlayback::push_buffer(const PoolVector<Vector2> &p_frames) {
	// The space can't shrink between this test and the write, since only one thread pushes and the
	// mixer just takes out.
	if (!can_push_buffer(p_frames.size())) {
		return false;
	}
	buffer.write(reinterpret_cast<const AudioFrame *>(p_frames.read().ptr()), p_frames.size());
	return true;
}

void AudioStreamGeneratorPlayback::clear_buffer() {
	// `start` takes frames out before it is active.
	const std::lock_guard guard(*AudioServer::get_singleton());
	FAIL_IF(active);
	buffer.clear();
	mixed_time = 0;
}

void AudioStreamGeneratorPlayback::start(float p_from_pos) {
	if (mixed_time == 0) {
		_begin_resample();
	}
	// The counters are reset after `_begin_resample`, because the frames it takes out count
	// towards them too.
	skips = 0;
	mixed_time = 0;
	active = true;
}

void AudioStreamGeneratorPlayback::_mix_internal(AudioFrame *p_buffer, int p_frames) {
	const int read = buffer.read(p_buffer, p_frames);
	if (read < p_frames) {
		std::fill(p_buffer + read, p_buffer + p_frames, AudioFrame());
		// Counts calls that fell short, not frames: 300 frames where 512 are wanted leave 212
		// silent and add one skip.
		++skips;
	}
	mixed_time = mixed_time + double(p_frames) / generator->get_mix_rate();
}

void AudioStreamGeneratorPlayback::_bind_methods() {
	ClassDB::bind_method({ "push_frame", "frame" }, &AudioStreamGeneratorPlayback::push_frame);
	ClassDB::bind_method({ "can_push_buffer", "amount" }, &AudioStreamGeneratorPlayback::can_push_buffer);
	ClassDB::bind_method({ "push_buffer", "frames" }, &AudioStreamGeneratorPlayback::push_buffer);
	ClassDB::bind_method({ "get_frames_available" }, &AudioStreamGeneratorPlayback::get_frames_available);
	ClassDB::bind_method({ "get_skips" }, &AudioStreamGeneratorPlayback::get_skips);
	ClassDB::bind_method({ "clear_buffer" }, &AudioStreamGeneratorPlayback::clear_buffer);
}
