// Plays MP3 files: MPEG audio of layer III.
#pragma once

#include "servers/audio/streams/audio_stream_compressed.h"

#include <mpg123.h>

class AudioStreamGeneric : public AudioStreamCompressed {
	OBJECT_CLASS(AudioStreamGeneric, AudioStream);
	RESOURCE_EXTENSION("GenericStr");

protected:
	static void _bind_methods() { _bind_stream<AudioStreamGeneric>(PROPERTY_USAGE_NOEDITOR); }

public:
	// Files that refer to it name the base class.
	String get_class_for_save() const override { return "AudioStream"; }

	// Keeps what it can't decode, too.
	void set_data(const PoolVector<uint8_t> &p_data) override;
	Ref<AudioStreamPlayback> instance_playback() override;
};

class MP3Decoder {
	mpg123_handle *handle = nullptr;
	CompressedSoundReader reader;
	// What is left of the latest MPEG frame, with the channels in turn.
	const float *samples = nullptr;
	int frames_left = 0;
	int channels = 0;

public:
	MP3Decoder() = default;
	~MP3Decoder();
	MP3Decoder(const MP3Decoder &) = delete;
	MP3Decoder &operator=(const MP3Decoder &) = delete;

	// Once, and before all else. Fails when it finds no sound; the decoder is then of no use.
	Error open(const CompressedSound &p_sound);
	// Fills in what the sound says about itself.
	void describe(CompressedSound &r_sound) const;
	// Returns how many frames it got; none at the end.
	int decode(AudioFrame *r_frames, int p_count);
	void seek(uint32_t p_frame);
};

class AudioStreamPlaybackGeneric : public AudioStreamPlaybackCompressed {
	OBJECT_CLASS(AudioStreamPlaybackGeneric, AudioStreamPlaybackResampled);

	friend class AudioStreamGeneric;

	MP3Decoder decoder;

protected:
	int _decode(AudioFrame *r_frames, int p_count) override { return decoder.decode(r_frames, p_count); }
	void _seek_decoder(uint32_t p_frame) override { decoder.seek(p_frame); }

public:
	using AudioStreamPlaybackCompressed::AudioStreamPlaybackCompressed;
};
