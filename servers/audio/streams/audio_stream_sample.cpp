/*
 * Keeps bare samples in a padded block and mixes them straight from there. set_data() swaps in a
 * new block under the server's lock, while each mix() first gathers the stream's settings into a
 * `Source`. It then cuts the requested frames into runs that end at a loop's limit or the end of
 * the data, and _render() fills each run by format. 8 and 16 bit samples can be read at any
 * position and in both directions; IMA ADPCM has to be decoded forward, with its state kept in the
 * playback between blocks.
 */
#include "servers/audio/streams/audio_stream_sample.h"

#include "core/files/file_access.h"
#include "core/object/class_db.h"
#include "servers/audio/audio_server.h"

#include <mutex>

// Takes no lock: a playback holds a reference to its stream, so none is left to read the block.
AudioStreamSample::~AudioStreamSample() {
	if (!data) {
		return;
	}
	if (AudioServer *server = AudioServer::get_singleton()) {
		server->audio_data_free(data);
	} else {
		// The project's settings, for one, may hold a sample longer.
		Memory::free_static(data);
	}
}

// 1000 bytes are 1000 frames of 8 bit mono, 250 of 16 bit stereo, and 2000 of ADPCM mono or 1000
// of stereo. Bytes that fill no whole frame are left out by the division. Format and channels are
// passed in so that mix() counts with the values it has already read.
int64_t AudioStreamSample::_get_frame_count(Format p_format, bool p_stereo) const {
	int64_t count = data_size;
	if (p_format == FORMAT_16_BITS) {
		count /= 2;
	} else if (p_format == FORMAT_IMA_ADPCM) {
		count *= 2;
	}
	return p_stereo ? count / 2 : count;
}

void AudioStreamSample::set_data(const PoolVector<uint8_t> &p_data) {
	AudioServer *server = AudioServer::get_singleton();
	uint32_t new_size = uint32_t(p_data.size());
	uint8_t *block = nullptr;
	if (new_size > 0) {
		// The padding takes 16 bytes at each end, and the widest frame, 16 bit stereo, takes 4. So
		// the frame just behind the last one can be read, and is silent.
		block = static_cast<uint8_t *>(server->audio_data_alloc(new_size + 2 * PAD_BYTES));
		if (block) {
			memset(block, 0, PAD_BYTES);
			memcpy(block + PAD_BYTES, p_data.read().ptr(), new_size);
			memset(block + PAD_BYTES + new_size, 0, PAD_BYTES);
		} else {
			// Without memory the stream ends up empty; the old data goes as well.
			new_size = 0;
		}
	}
	{
		// Pointer and size change together, or the mixer could read a short block by the size of a
		// long one. Allocating and copying are done by now, so it waits only for the swap.
		const std::lock_guard guard(*server);
		SWAP(data, block);
		data_size = new_size;
	}
	// After the swap this is the old block, or null if there was none.
	if (block) {
		server->audio_data_free(block);
	}
}

// Without the padding; empty when there is no data or no memory for the copy.
PoolVector<uint8_t> AudioStreamSample::get_data() const {
	PoolVector<uint8_t> copy;
	if (data && copy.resize(int(data_size)) == OK) {
		memcpy(copy.write().ptr(), data + PAD_BYTES, data_size);
	}
	return copy;
}

void AudioStreamSample::set_mix_rate(int p_hz) {
	// Lengths and playback positions are divided by the rate.
	FAIL_IF(p_hz == 0);
	mix_rate = p_hz;
}

Error AudioStreamSample::save_to_wav(const String &p_path) {
	if (format == FORMAT_IMA_ADPCM) {
		PRINT_WARNING("Saving IMA_ADPC samples are not supported yet");
		return ERR_UNAVAILABLE;
	}
	const int sample_bytes = format == FORMAT_16_BITS ? 2 : 1;
	const int channel_count = stereo ? 2 : 1;
	const uint32_t rate = uint32_t(mix_rate);
	PoolVector<uint8_t> samples = get_data();
	// Drops a last half sample: 5 bytes of 16 bit data become 4.
	samples.resize(samples.size() / sample_bytes * sample_bytes);
	if (sample_bytes == 1) {
		// The file holds them unsigned.
		for (uint8_t &sample : samples.write()) {
			// Flipping the top bit adds 128: -128 becomes 0, 0 becomes 128 and 127 becomes 255.
			sample ^= 0x80;
		}
	}

	const String path = p_path.ends_with(".wav") ? p_path : p_path + ".wav";
	const FileAccessRef file = FileAccess::open_to_replace(path);
	FAIL_IF_V(!file, ERR_FILE_CANT_WRITE);
	file->store_string("RIFF");
	// The size of all that follows this field: 4 bytes for "WAVE", 24 for the format chunk, 8 for
	// the head of the data chunk, and the samples.
	file->store_32(uint32_t(samples.size()) + 36);
	file->store_string("WAVE");
	file->store_string("fmt ");
	file->store_32(16);
	// Plain samples.
	file->store_16(1);
	file->store_16(uint16_t(channel_count));
	file->store_32(rate);
	// Bytes a second: 44100 Hz in 16 bit stereo gives 176400. The next field holds the bytes of
	// one frame, here 4.
	file->store_32(rate * sample_bytes * channel_count);
	file->store_16(uint16_t(channel_count * sample_bytes));
	file->store_16(uint16_t(sample_bytes * 8));
	file->store_string("data");
	file->store_32(uint32_t(samples.size()));
	file->store_buffer(samples.read().ptr(), samples.size());
	file->close();
	// Asked after closing, so that the result covers the whole write.
	return file->get_error() == OK ? OK : ERR_FILE_CANT_WRITE;
}

Ref<AudioStreamPlayback> AudioStreamSample::instance_playback() {
	const Ref<AudioStreamPlaybackSample> playback(memnew(AudioStreamPlaybackSample));
	playback->stream = Ref<AudioStreamSample>(this);
	return playback;
}

void AudioStreamSample::_bind_methods() {
	ClassDB::bind_method({ "set_data", "data" }, &AudioStreamSample::set_data);
	ClassDB::bind_method({ "get_data" }, &AudioStreamSample::get_data);
	ClassDB::bind_method({ "set_format", "format" }, &AudioStreamSample::set_format);
	ClassDB::bind_method({ "get_format" }, &AudioStreamSample::get_format);
	ClassDB::bind_method({ "set_loop_mode", "loop_mode" }, &AudioStreamSample::set_loop_mode);
	ClassDB::bind_method({ "get_loop_mode" }, &AudioStreamSample::get_loop_mode);
	ClassDB::bind_method({ "set_loop_begin", "loop_begin" }, &AudioStreamSample::set_loop_begin);
	ClassDB::bind_method({ "get_loop_begin" }, &AudioStreamSample::get_loop_begin);
	ClassDB::bind_method({ "set_loop_end", "loop_end" }, &AudioStreamSample::set_loop_end);
	ClassDB::bind_method({ "get_loop_end" }, &AudioStreamSample::get_loop_end);
	ClassDB::bind_method({ "set_mix_rate", "mix_rate" }, &AudioStreamSample::set_mix_rate);
	ClassDB::bind_method({ "get_mix_rate" }, &AudioStreamSample::get_mix_rate);
	ClassDB::bind_method({ "set_stereo", "stereo" }, &AudioStreamSample::set_stereo);
	ClassDB::bind_method({ "is_stereo" }, &AudioStreamSample::is_stereo);
	ClassDB::bind_method({ "save_to_wav", "path" }, &AudioStreamSample::save_to_wav);

	BIND_PROPERTY(PropertyInfo(Variant::POOL_BYTE_ARRAY, "data", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_NOEDITOR), "set_data", "get_data");
	// The names stand in the order of the enum, whose values they are picked by. The same holds
	// for the loop modes.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "format", PROPERTY_HINT_ENUM, "8-Bit,16-Bit,IMA-ADPCM"), "set_format", "get_format");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "loop_mode", PROPERTY_HINT_ENUM, "Disabled,Forward,Ping-Pong,Backward"), "set_loop_mode",
			"get_loop_mode");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "loop_begin"), "set_loop_begin", "get_loop_begin");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "loop_end"), "set_loop_end", "get_loop_end");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "mix_rate"), "set_mix_rate", "get_mix_rate");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "stereo"), "set_stereo", "is_stereo");

	BIND_ENUM_CONSTANT(FORMAT_8_BITS);
	BIND_ENUM_CONSTANT(FORMAT_16_BITS);
	BIND_ENUM_CONSTANT(FORMAT_IMA_ADPCM);
	BIND_ENUM_CONSTANT(LOOP_DISABLED);
	BIND_ENUM_CONSTANT(LOOP_FORWARD);
	BIND_ENUM_CONSTANT(LOOP_PING_PONG);
	BIND_ENUM_CONSTANT(LOOP_BACKWARD);
}

// The settings as one mix() found them, so that a change from another thread can't take hold in
// the middle of a block.
struct AudioStreamPlaybackSample::Source {
	// The first sample.
	const uint8_t *data;
	AudioStreamSample::Format format;
	bool stereo;
	// In frames.
	int64_t loop_begin;
	int64_t frame_count;
	// What is heard behind the last frame: silence from the padding, or how a loop goes on.
	int64_t frame_after_end;
};

void AudioStreamPlaybackSample::start(float p_from_pos) {
	if (stream->format == AudioStreamSample::FORMAT_IMA_ADPCM) {
		adpcm[0] = adpcm[1] = ImaAdpcmState();
		// No nibble is decoded yet; the first frame to be rendered decodes nibble 0.
		last_nibble = -1;
		position = 0;
	} else {
		seek(p_from_pos);
	}
	direction = 1;
	active = true;
}

void AudioStreamPlaybackSample::seek(float p_time) {
	if (stream->format == AudioStreamSample::FORMAT_IMA_ADPCM) {
		return;
	}
	const float rate = float(stream->mix_rate);
	const float length = stream->_get_length(rate);
	// A time behind the end lands 1 ms before it. Without data that is below zero, which the next
	// line turns into the beginning.
	const float time = p_time >= length ? float(length - 0.001) : p_time;
	// Only whole frames: 0.5 s at 22050 Hz is frame 11025, and the shift makes room for the
	// fraction.
	position = time > 0 ? int64_t(time * rate) << FRAC_BITS : 0;
}

static ALWAYS_INLINE float _to_float(int p_sample) { return float(p_sample) / 32767.0f; }

// Interpolates linearly between the frame at the position and the one after it. Works backward as
// well, with a negative increment.
template <typename Sample, int CHANNELS>
void AudioStreamPlaybackSample::_render_pcm(
		const Source &p_source, AudioFrame *r_frames, int p_count, int64_t p_position, int64_t p_increment) {
	// Brings 8 bit samples to the range of 16 bits, so that both share _to_float().
	constexpr int SCALE = sizeof(Sample) == 1 ? 256 : 1;
	constexpr int64_t FRACTION_MASK = (1 << FRAC_BITS) - 1;
	const Sample *samples = reinterpret_cast<const Sample *>(p_source.data);
	for (int i = 0; i < p_count; ++i, p_position += p_increment) {
		const int64_t index = p_position >> FRAC_BITS;
		const Sample *frame = samples + (index < p_source.frame_count ? index : p_source.frame_after_end) * CHANNELS;
		const Sample *next_frame = samples + (index + 1 < p_source.frame_count ? index + 1 : p_source.frame_after_end) * CHANNELS;
		float values[CHANNELS];
		for (int channel = 0; channel < CHANNELS; ++channel) {
			const int sample = frame[channel] * SCALE;
			const int next = next_frame[channel] * SCALE;
			// From 1000 to 3000 with a fraction of 4096, which is half a frame, this gives 2000.
			// The widest step, 65535 times 8191, still fits an int.
			values[channel] = _to_float(sample + (((next - sample) * int(p_position & FRACTION_MASK)) >> FRAC_BITS));
		}
		// With one channel both indices are 0, and the sample goes to both sides.
		r_frames[i] = AudioFrame(values[0], values[CHANNELS - 1]);
	}
}

void AudioStreamPlaybackSample::_decode_nibble(const Source &p_source) {
	++last_nibble;
	const int channel_count = p_source.stereo ? 2 : 1;
	for (int channel = 0; channel < channel_count; ++channel) {
		// Stereo alternates by bytes, not by nibbles: nibble 5 of the two channels is the high
		// half of bytes 4 and 5.
		const uint8_t byte = p_source.data[(last_nibble >> 1) * channel_count + channel];
		adpcm[channel].decode(last_nibble & 1 ? byte >> 4 : byte & 15);
		// Kept after decoding, so a loop that returns here has the first frame's sample ready.
		if (last_nibble == p_source.loop_begin) {
			adpcm_at_loop_begin[channel] = adpcm[channel];
		}
	}
}

template <int CHANNELS>
void AudioStreamPlaybackSample::_render_adpcm(
		const Source &p_source, AudioFrame *r_frames, int p_count, int64_t p_position, int64_t p_increment) {
	for (int i = 0; i < p_count; ++i, p_position += p_increment) {
		// Frames that a high rate skips are decoded too, since each sample builds on the last. At
		// a low rate nothing is decoded for a while and the same sample repeats.
		while (last_nibble < p_position >> FRAC_BITS) {
			_decode_nibble(p_source);
		}
		r_frames[i] = AudioFrame(_to_float(adpcm[0].predictor), _to_float(adpcm[CHANNELS - 1].predictor));
	}
}

void AudioStreamPlaybackSample::_render(
		const Source &p_source, AudioFrame *r_frames, int p_count, int64_t p_position, int64_t p_increment) {
	const auto render = [&](auto p_mono, auto p_stereo) {
		(this->*(p_source.stereo ? p_stereo : p_mono))(p_source, r_frames, p_count, p_position, p_increment);
	};
	using Self = AudioStreamPlaybackSample;
	switch (p_source.format) {
		case AudioStreamSample::FORMAT_8_BITS: return render(&Self::_render_pcm<int8_t, 1>, &Self::_render_pcm<int8_t, 2>);
		case AudioStreamSample::FORMAT_16_BITS: return render(&Self::_render_pcm<int16_t, 1>, &Self::_render_pcm<int16_t, 2>);
		case AudioStreamSample::FORMAT_IMA_ADPCM: return render(&Self::_render_adpcm<1>, &Self::_render_adpcm<2>);
	}
	// A format that nobody knows.
	std::fill_n(r_frames, p_count, AudioFrame());
}

void AudioStreamPlaybackSample::mix(AudioFrame *p_buffer, float p_rate_scale, int p_frames) {
	// Missing data doesn't end the playback: it stays active, and is heard once there is data.
	if (!stream->data || !active) {
		std::fill_n(p_buffer, p_frames, AudioFrame());
		return;
	}
	Source source;
	source.data = stream->data + AudioStreamSample::PAD_BYTES;
	source.format = stream->format;
	source.stereo = stream->stereo;
	const int64_t frame_count = stream->_get_frame_count(source.format, source.stereo);
	// A loop end of 5000 in 1000 frames counts as 1000, and a negative begin as 0.
	const auto bound = [=](int64_t p_frame) { return CLAMP(p_frame, int64_t(0), frame_count); };
	const bool is_adpcm = source.format == AudioStreamSample::FORMAT_IMA_ADPCM;
	const AudioStreamSample::LoopMode loop_mode = stream->loop_mode;
	const bool is_looping = loop_mode != AudioStreamSample::LOOP_DISABLED;
	source.loop_begin = is_looping ? bound(stream->loop_begin) : 0;
	source.frame_count = frame_count;
	source.frame_after_end = frame_count;
	if (loop_mode == AudioStreamSample::LOOP_PING_PONG) {
		source.frame_after_end = MAX(frame_count - 1, int64_t(0));
	} else if (is_looping) {
		source.frame_after_end = source.loop_begin;
	}
	// Between these nothing outside the padded block is read.
	const int64_t begin = source.loop_begin << FRAC_BITS;
	const int64_t end = (is_looping ? bound(stream->loop_end) : frame_count) << FRAC_BITS;

	// ADPCM can't be decoded backward, so each loop mode but the disabled one repeats it forward.
	if (is_adpcm) {
		direction = 1;
	} else if (loop_mode == AudioStreamSample::LOOP_BACKWARD) {
		direction = -1;
	}
	const AudioServer *server = AudioServer::get_singleton();
	// Source frames for each mixed one: 22050 Hz on a 44100 Hz mixer gives 0.5, an increment of
	// 4096.
	const float rate = float(stream->mix_rate) * p_rate_scale / (server->get_mix_rate() * server->get_global_rate_scale());
	// What is no number counts as the slowest rate, too.
	const float step = rate * (1 << FRAC_BITS) >= 1 ? MIN(rate, float(MAX_RATE)) * (1 << FRAC_BITS) : 1;
	// Never 0, as the length of a run is divided by it.
	int64_t increment = int64_t(step) * direction;

	// The data may have got shorter, or its format another one.
	int64_t at = increment > 0 ? MAX(int64_t(position), int64_t(0)) : MIN(int64_t(position), frame_count << FRAC_BITS);
	// Each turn brings the position back into the loop if it has left it, then renders up to the
	// limit or the end of the buffer. Played forward, what lies before the loop is heard once.
	while (p_frames > 0) {
		if (increment > 0 ? at >= end : at < begin) {
			if (!is_looping || begin >= end) {
				active = false;
				break;
			}
			if (is_adpcm) {
				// A high rate may jump over the whole loop: from frame 512 to 1024 when it runs
				// from 900 to 1000. Its begin must be decoded first, or there would be no state to
				// return to.
				while (last_nibble < source.loop_begin) {
					_decode_nibble(source);
				}
				std::copy_n(adpcm_at_loop_begin, 2, adpcm);
				last_nibble = source.loop_begin;
				at = begin;
			} else if (loop_mode == AudioStreamSample::LOOP_PING_PONG) {
				// Mirrors what went too far: with an end of 100, 103 becomes 97. The bounds matter
				// when a step is longer than the loop.
				at = increment > 0 ? MAX(2 * end - at, begin) : MIN(2 * begin - at, end);
				increment = -increment;
				direction = -direction;
			} else {
				// Keeps what went too far, so the loop stays in time: from 20 to 100, 105 becomes
				// 25, and backward 17 becomes 97. The remainder covers steps longer than the loop.
				at = increment > 0 ? begin + (at - end) % (end - begin) : end - (begin - at) % (end - begin);
			}
		}
		// What lies exactly on the limit still sounds.
		const int64_t limit = increment > 0 ? end : begin;
		// With 10 left to the limit and an increment of 4 the run has 3 frames, at 0, 4 and 8. It
		// has at least one, so the loop comes to an end.
		const int count = int(MIN((limit - at) / increment + 1, int64_t(p_frames)));
		_render(source, p_buffer, count, at, increment);
		at += count * increment;
		p_buffer += count;
		p_frames -= count;
	}
	position = at;
	// What is left after a sound has ended; otherwise nothing.
	std::fill_n(p_buffer, p_frames, AudioFrame());
}
