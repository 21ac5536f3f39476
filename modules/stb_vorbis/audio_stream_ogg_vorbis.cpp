/*
 * Decodes Ogg Vorbis with vorbisfile, which reads the compressed bytes from memory through
 * callbacks. set_data() opens a new sound with a passing decoder, to test and describe it before
 * the stream takes it over. Each playback then opens a decoder of its own on the same shared data,
 * so playbacks keep separate positions.
 */
#include "modules/stb_vorbis/audio_stream_ogg_vorbis.h"

OggVorbis_File *VorbisDecoder::open(const CompressedSound &p_sound) {
	// The reader keeps a pointer, so the sound has to outlive the decoder.
	reader.sound = &p_sound;
	ov_callbacks callbacks = {};
	// Follows fread(): the library expects the number of items, not of bytes.
	callbacks.read_func = [](void *r_buffer, size_t p_size, size_t p_count, void *p_reader) {
		return static_cast<CompressedSoundReader *>(p_reader)->read(r_buffer, p_size * p_count) / p_size;
	};
	callbacks.seek_func = [](void *p_reader, ogg_int64_t p_offset, int p_whence) {
		return static_cast<CompressedSoundReader *>(p_reader)->seek(p_offset, p_whence) < 0 ? -1 : 0;
	};
	callbacks.tell_func = [](void *p_reader) { return long(static_cast<CompressedSoundReader *>(p_reader)->position); };
	if (ov_open_callbacks(&reader, &file, nullptr, 0, callbacks) != 0) {
		return nullptr;
	}
	if (ov_info(&file, 0)->rate > CompressedSound::MAX_SAMPLE_RATE) {
		return nullptr;
	}
	// The total is negative when the library can't tell it; 0 then stands for unknown.
	frame_count = MAX(ov_pcm_total(&file, 0), ogg_int64_t(0));

	// The library takes its memory with the first blocks of either size, which the mixer must not wait for.
	AudioFrame frames[256];
	// Decodes up to twice the longer block size: with blocks of 2048 that is 4096 frames, or at
	// least 16 rounds.
	for (int left = vorbis_info_blocksize(ov_info(&file, 0), 1) * 2; left > 0;) {
		const int count = decode(frames, 256);
		if (count == 0) {
			break;
		}
		left -= count;
	}
	// Goes back to the start after the trial. It may mark the decoder as broken, so the flag is
	// read afterwards.
	seek(0);
	return is_broken ? nullptr : &file;
}

void VorbisDecoder::describe(CompressedSound &r_sound) {
	const vorbis_info *info = ov_info(&file, 0);
	r_sound.sample_rate = float(info->rate);
	r_sound.channels = info->channels;
	r_sound.length = float(frame_count) / r_sound.sample_rate;
}

int VorbisDecoder::decode(AudioFrame *r_frames, int p_count) {
	int64_t count = p_count;
	if (frame_count > 0) {
		// Keeps to the first sound: with 1000 frames and the position 900, a request for 256
		// becomes 100.
		count = MIN(count, frame_count - ov_pcm_tell(&file));
	}
	if (count <= 0 || is_broken) {
		return 0;
	}
	float **channels = nullptr;
	int section = 0;
	long got = OV_HOLE;
	// After damage the decoder goes on with the next page.
	while (got == OV_HOLE) {
		// May give fewer frames than asked for before the end, so callers have to go by the
		// returned number.
		got = ov_read_float(&file, &channels, int(count), &section);
	}
	is_broken = got < 0;
	// A section other than 0 belongs to a later sound in the file, which counts as the end.
	if (got <= 0 || section != 0) {
		return 0;
	}
	const float *left = channels[0];
	// Mono goes to both sides; channels after the second are left out.
	const float *right = ov_info(&file, 0)->channels > 1 ? channels[1] : left;
	for (long i = 0; i < got; ++i) {
		r_frames[i] = AudioFrame(left[i], right[i]);
	}
	return int(got);
}

void VorbisDecoder::seek(uint32_t p_frame) {
	if (!is_broken) {
		is_broken = ov_pcm_seek(&file, p_frame) == OV_EBADLINK;
	}
}

void AudioStreamOGGVorbis::set_data(const PoolVector<uint8_t> &p_data) {
	const auto sound = std::make_shared<CompressedSound>(p_data);
	// Declared after the sound, so it is destroyed before it.
	VorbisDecoder decoder;
	const OggVorbis_File *ogg_stream = sound->data ? decoder.open(*sound) : nullptr;
	FAIL_IF(ogg_stream == 0);
	// Filled in before the sound becomes `data`, while no playback can see it yet.
	decoder.describe(*sound);
	data = sound;
}

Ref<AudioStreamPlayback> AudioStreamOGGVorbis::instance_playback() {
	Ref<AudioStreamPlaybackOGGVorbis> ovs;
	FAIL_IF_V(data == 0, ovs,
			"This AudioStreamOGGVorbis does not have an audio file assigned to it. AudioStreamOGGVorbis should not be created from the "
			"inspector or with `.new()`. Instead, load an audio file.");
	ovs = Ref<AudioStreamPlaybackOGGVorbis>(memnew(AudioStreamPlaybackOGGVorbis(Ref<AudioStreamCompressed>(this), data)));
	// Opened inside the playback, as the library keeps a pointer to the decoder's reader, which
	// therefore must not move.
	ovs->ogg_stream = ovs->decoder.open(*data);
	FAIL_IF_V(!ovs->ogg_stream, Ref<AudioStreamPlaybackOGGVorbis>());
	return ovs;
}
