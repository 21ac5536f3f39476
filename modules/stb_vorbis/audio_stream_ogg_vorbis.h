// Plays Ogg Vorbis files.
#pragma once

#include "servers/audio/streams/audio_stream_compressed.h"

#define OV_EXCLUDE_STATIC_CALLBACKS
#include <vorbis/vorbisfile.h>

class AudioStreamOGGVorbis : public AudioStreamCompressed {
	OBJECT_CLASS(AudioStreamOGGVorbis, AudioStream);
	RESOURCE_EXTENSION("oggstr");

protected:
	static void _bind_methods() { _bind_stream<AudioStreamOGGVorbis>(PROPERTY_USAGE_DEFAULT); }

public:
	// Keeps what it has when it can't decode the new file.
	void set_data(const PoolVector<uint8_t> &p_data) override;
	Ref<AudioStreamPlayback> instance_playback() override;
};

class VorbisDecoder {
	OggVorbis_File file = {};
	CompressedSoundReader reader;
	// Of the first of the sounds that a file may hold one behind the other; the others are left out. 0 when it is unknown.
	int64_t frame_count = 0;
	// Once its setup has failed, the library would take what is left of it for a good one, and divide by zero.
	bool is_broken = false;

public:
	VorbisDecoder() = default;
	~VorbisDecoder() { ov_clear(&file); }
	VorbisDecoder(const VorbisDecoder &) = delete;
	VorbisDecoder &operator=(const VorbisDecoder &) = delete;

	// Once, and before all else. Null when the file can't be opened; the decoder is then of no use.
	OggVorbis_File *open(const CompressedSound &p_sound);
	// Fills in what the sound says about itself.
	void describe(CompressedSound &r_sound);
	// Returns how many frames it got; none at the end.
	int decode(AudioFrame *r_frames, int p_count);
	void seek(uint32_t p_frame);
};

class AudioStreamPlaybackOGGVorbis : public AudioStreamPlaybackCompressed {
	OBJECT_CLASS(AudioStreamPlaybackOGGVorbis, AudioStreamPlaybackResampled);

	friend class AudioStreamOGGVorbis;

	VorbisDecoder decoder;
	OggVorbis_File *ogg_stream = nullptr;

protected:
	int _decode(AudioFrame *r_frames, int p_count) override { return decoder.decode(r_frames, p_count); }
	void _seek_decoder(uint32_t p_frame) override { decoder.seek(p_frame); }

public:
	using AudioStreamPlaybackCompressed::AudioStreamPlaybackCompressed;
};
