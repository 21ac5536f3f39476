/*
 * Passes each block on unchanged and puts a copy into a ring, from which get_buffer takes frames
 * out as vectors. The first successful call of instance creates the ring; until then the getters
 * that depend on its size give nothing. A block is stored whole or not at all, and one of two
 * counters grows by its length.
 */
#include "servers/audio/effects/audio_effect_capture.h"

#include "core/object/class_db.h"
#include "servers/audio/audio_math.h"
#include "servers/audio/audio_server.h"

#include <bit>

static_assert(sizeof(AudioFrame) == sizeof(Vector2), "Frames are copied as vectors");

PoolVector<Vector2> AudioEffectCapture::get_buffer(int p_frames) {
	FAIL_IF_V(!buffer_initialized, PoolVector2Array());
	FAIL_INDEX_V(p_frames, buffer.size(), PoolVector2Array());
	PoolVector2Array frames;
	// The array gets its memory before the ring is read, so a failed resize costs no frames.
	if (p_frames > 0 && can_get_buffer(p_frames) && frames.resize(p_frames) == OK) {
		buffer.read(reinterpret_cast<AudioFrame *>(frames.write().ptr()), p_frames);
	}
	return frames;
}

int AudioEffectCapture::get_frames_available() const {
	FAIL_IF_V(!buffer_initialized, 0);
	return buffer.data_left();
}

int AudioEffectCapture::get_buffer_length_frames() const {
	FAIL_IF_V(!buffer_initialized, 0);
	return buffer.size();
}

Ref<AudioEffectInstance> AudioEffectCapture::instance() {
	if (!buffer_initialized) {
		// What is no number counts as nothing.
		const float target_buffer_size = AudioMath::settle(AudioServer::get_singleton()->get_mix_rate() * buffer_length_seconds);
		// After a failure the ring still counts as not made, so a later call can try another
		// length.
		FAIL_IF_V(target_buffer_size <= 0 || target_buffer_size >= (1 << 27), Ref<AudioEffectInstance>());
		// bit_width gives the exponent of the first power of two above the number: 0.1 seconds at
		// 44100 Hz are 4410 frames, which give 13, and 2 to the 13th is 8192.
		buffer.resize(std::bit_width(uint32_t(target_buffer_size)));
		buffer_initialized = true;
	}
	// Frames that nobody has read yet are dropped whenever an instance is made, also when the ring
	// existed before.
	clear_buffer();

	const Ref<AudioEffectCaptureInstance> made(memnew(AudioEffectCaptureInstance));
	made->base = Ref<AudioEffectCapture>(this);
	return made;
}

void AudioEffectCaptureInstance::process(const AudioFrame *p_src_frames, AudioFrame *p_dst_frames, int p_frame_count) {
	std::copy_n(p_src_frames, p_frame_count, p_dst_frames);
	// The output has been written already, so a full ring doesn't disturb what is heard.
	if (base->buffer.space_left() < p_frame_count) {
		base->discarded_frames += p_frame_count;
		return;
	}
	const int ret = base->buffer.write(p_src_frames, p_frame_count);
	FAIL_IF(ret != p_frame_count, "Failed to add data to effect capture ring buffer despite sufficient space.");
	base->pushed_frames += p_frame_count;
}

void AudioEffectCapture::_bind_methods() {
	ClassDB::bind_method({ "can_get_buffer", "frames" }, &AudioEffectCapture::can_get_buffer);
	ClassDB::bind_method({ "get_buffer", "frames" }, &AudioEffectCapture::get_buffer);
	ClassDB::bind_method({ "clear_buffer" }, &AudioEffectCapture::clear_buffer);
	ClassDB::bind_method({ "set_buffer_length", "buffer_length_seconds" }, &AudioEffectCapture::set_buffer_length);
	ClassDB::bind_method({ "get_buffer_length" }, &AudioEffectCapture::get_buffer_length);
	ClassDB::bind_method({ "get_frames_available" }, &AudioEffectCapture::get_frames_available);
	ClassDB::bind_method({ "get_discarded_frames" }, &AudioEffectCapture::get_discarded_frames);
	ClassDB::bind_method({ "get_buffer_length_frames" }, &AudioEffectCapture::get_buffer_length_frames);
	ClassDB::bind_method({ "get_pushed_frames" }, &AudioEffectCapture::get_pushed_frames);
	BIND_PROPERTY(
			PropertyInfo(Variant::REAL, "buffer_length", PROPERTY_HINT_RANGE, "0.01,10,0.01"), "set_buffer_length", "get_buffer_length");
}
