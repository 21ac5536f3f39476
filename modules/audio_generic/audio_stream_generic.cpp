#include "modules/audio_generic/audio_stream_generic.h"

#include <algorithm>

// How many bytes between two frames may be something else.
static constexpr long RESYNC_LIMIT = 1 << 16;
// How many frames are read before the one that was sought: they keep bits for later ones, the more the quieter the sound is.
static constexpr long FRAMES_BEFORE_SOUGHT = 32;

MP3Decoder::~MP3Decoder() { mpg123_delete(handle); }

Error MP3Decoder::open(const CompressedSound &p_sound) {
	reader.sound = &p_sound;
	handle = mpg123_new(nullptr, nullptr);
	FAIL_NULL_V(handle, ERR_OUT_OF_MEMORY);

	mpg123_param(
			handle, MPG123_ADD_FLAGS, MPG123_QUIET | MPG123_FORCE_FLOAT | MPG123_GAPLESS | MPG123_SKIP_ID3V2 | MPG123_NO_FRANKENSTEIN, 0);
	mpg123_param(handle, MPG123_RESYNC_LIMIT, RESYNC_LIMIT, 0);
	mpg123_param(handle, MPG123_PREFRAMES, FRAMES_BEFORE_SOUGHT, 0);
	mpg123_replace_reader_handle(
			handle,
			[](void *p_reader, void *r_buffer, size_t p_size) {
				return ssize_t(static_cast<CompressedSoundReader *>(p_reader)->read(r_buffer, p_size));
			},
			[](void *p_reader, off_t p_offset, int p_whence) {
				return off_t(static_cast<CompressedSoundReader *>(p_reader)->seek(p_offset, p_whence));
			},
			nullptr);

	long rate = 0;
	int encoding = 0;
	mpg123_frameinfo info = {};
	// The scan finds the exact length, and an index for `seek`, which has no time to make one.
	const bool is_open = mpg123_open_handle(handle, &reader) == MPG123_OK &&
			mpg123_getformat(handle, &rate, &channels, &encoding) == MPG123_OK && mpg123_info(handle, &info) == MPG123_OK &&
			info.layer == 3 && encoding == MPG123_ENC_FLOAT_32 && mpg123_scan(handle) == MPG123_OK;
	return is_open ? OK : ERR_FILE_UNRECOGNIZED;
}

void MP3Decoder::describe(CompressedSound &r_sound) const {
	long rate = 0;
	int encoding = 0;
	mpg123_getformat(handle, &rate, &r_sound.channels, &encoding);
	r_sound.sample_rate = float(rate);
	r_sound.length = float(MAX(mpg123_length(handle), off_t(0))) / r_sound.sample_rate;
}

int MP3Decoder::decode(AudioFrame *r_frames, int p_count) {
	while (frames_left == 0) {
		unsigned char *bytes = nullptr;
		size_t size = 0;
		if (mpg123_decode_frame(handle, nullptr, &bytes, &size) != MPG123_OK) {
			return 0;
		}
		// Nothing is left of frames that only pad the file.
		samples = reinterpret_cast<const float *>(bytes);
		frames_left = int(size / (sizeof(float) * channels));
	}
	const int count = MIN(p_count, frames_left);
	for (int i = 0; i < count; ++i, samples += channels) {
		r_frames[i] = AudioFrame(samples[0], samples[channels - 1]);
	}
	frames_left -= count;
	return count;
}

void MP3Decoder::seek(uint32_t p_frame) {
	frames_left = 0;
	mpg123_seek(handle, p_frame, SEEK_SET);
}

void AudioStreamGeneric::set_data(const PoolVector<uint8_t> &p_data) {
	if (p_data.size() == 0) {
		data = nullptr;
		return;
	}
	const auto sound = std::make_shared<CompressedSound>(p_data);
	FAIL_NULL(sound->data);
	MP3Decoder decoder;
	if (decoder.open(*sound) == OK) {
		decoder.describe(*sound);
	}
	data = sound;
}

Ref<AudioStreamPlayback> AudioStreamGeneric::instance_playback() {
	Ref<AudioStreamPlaybackGeneric> mp3s;
	FAIL_IF_V(data == nullptr, mp3s);
	mp3s = Ref<AudioStreamPlaybackGeneric>(memnew(AudioStreamPlaybackGeneric(Ref<AudioStreamCompressed>(this), data)));
	const Error errorcode = mp3s->decoder.open(*data);
	FAIL_IF_V(errorcode, Ref<AudioStreamPlaybackGeneric>());
	return mp3s;
}
