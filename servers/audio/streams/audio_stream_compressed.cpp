/*
 * Keeps a compressed file in the audio server's memory and plays it block by block. `start` and
 * loops go through `seek`, which moves the format's decoder; `_mix_internal` then pulls frames
 * from `_decode` until the block is full or the sound ends.
 */
#include "servers/audio/streams/audio_stream_compressed.h"

#include "servers/audio/audio_server.h"

#include <cstdio>

// A loop without any frame would never fill a block, and the mixer has no time for more than a few restarts in each. Shorter ones
// end the sound.
static constexpr int MIN_LOOP_FRAMES = 32;

CompressedSound::CompressedSound(const PoolVector<uint8_t> &p_data) {
	// When the allocation fails, the size stays 0 too, so readers find an empty file.
	data = static_cast<uint8_t *>(AudioServer::get_singleton()->audio_data_alloc(uint32_t(p_data.size()), p_data.read().ptr()));
	size = data ? uint32_t(p_data.size()) : 0;
}

CompressedSound::~CompressedSound() {
	if (!data) {
		return;
	}
	if (AudioServer *server = AudioServer::get_singleton()) {
		server->audio_data_free(data);
	} else {
		// The project's settings, for one, may hold a stream longer.
		Memory::free_static(data);
	}
}

size_t CompressedSoundReader::read(void *r_buffer, size_t p_size) {
	const size_t count = MIN(p_size, size_t(sound->size - position));
	memcpy(r_buffer, sound->data + position, count);
	position += int64_t(count);
	return count;
}

int64_t CompressedSoundReader::seek(int64_t p_offset, int p_whence) {
	const int64_t base = p_whence == SEEK_CUR ? position : p_whence == SEEK_END ? int64_t(sound->size) : 0;
	// Compared before adding, so that a huge offset can't overflow. The very end is allowed, and a
	// read there returns 0.
	if (p_offset < -base || p_offset > int64_t(sound->size) - base) {
		return -1;
	}
	return position = base + p_offset;
}

PoolVector<uint8_t> AudioStreamCompressed::get_data() const {
	PoolVector<uint8_t> copy;
	if (data && copy.resize(int(data->size)) == OK) {
		memcpy(copy.write().ptr(), data->data, data->size);
	}
	return copy;
}

void AudioStreamPlaybackCompressed::start(float p_from_pos) {
	// Comes first because `seek` does nothing while inactive. The resampler comes last: it decodes
	// at once, and may already count a loop.
	active = true;
	seek(p_from_pos);
	loops = 0;
	_begin_resample();
}

void AudioStreamPlaybackCompressed::seek(float p_time) {
	if (!active) {
		return;
	}
	// Not a number fails this test as well and lands at the beginning.
	const bool is_inside = p_time >= 0 && p_time < sound->length;
	is_decoded = false;
	frames_mixed = is_inside ? uint32_t(int64_t(p_time * sound->sample_rate)) : 0;
	_seek_decoder(frames_mixed);
}

void AudioStreamPlaybackCompressed::_mix_internal(AudioFrame *p_buffer, int p_frames) {
	FAIL_IF(!active);
	// Starts full so that a block which opens just before the end of the file may still loop.
	int frames_since_restart = MIN_LOOP_FRAMES;
	for (int done = 0; done < p_frames;) {
		const int count = is_decoded ? 0 : _decode(p_buffer + done, p_frames - done);
		done += count;
		frames_mixed += uint32_t(count);
		frames_since_restart += count;
		if (count > 0) {
			continue;
		}
		if (!is_decoded && stream->has_loop() && frames_since_restart >= MIN_LOOP_FRAMES && (done > 0 || sound->length > 0)) {
			seek(stream->get_loop_offset());
			++loops;
			frames_since_restart = 0;
		} else {
			std::fill(p_buffer + done, p_buffer + p_frames, AudioFrame());
			is_decoded = true;
			// If this block got any frames, playback stays active until they are heard; the next
			// call gets none and ends it.
			active = done > 0;
			return;
		}
	}
}
