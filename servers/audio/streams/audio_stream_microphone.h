// What the driver records, as a stream. The project must allow it by "audio/enable_audio_input".
#pragma once

#include "servers/audio/streams/audio_stream.h"

#include <atomic>

class AudioStreamMicrophone : public AudioStream {
	OBJECT_CLASS(AudioStreamMicrophone, AudioStream);

public:
	Ref<AudioStreamPlayback> instance_playback() override;
	String get_stream_name() const override { return "Microphone"; }
	float get_length() const override { return 0; }
};

// Reads the driver's ring of captured samples, some 50 ms behind it. Where it runs dry it is silent until it is as far behind again.
class AudioStreamPlaybackMicrophone : public AudioStreamPlaybackResampled {
	OBJECT_CLASS(AudioStreamPlaybackMicrophone, AudioStreamPlaybackResampled);

	friend class AudioStreamMicrophone;

	Ref<AudioStreamMicrophone> microphone;
	std::atomic<bool> active = false;
	// The next sample in the ring.
	uint32_t input_ofs = 0;
	bool is_dry = true;

protected:
	void _mix_internal(AudioFrame *p_buffer, int p_frames) override;
	float get_stream_sampling_rate() const override;

public:
	~AudioStreamPlaybackMicrophone() override { stop(); }

	// Starts capturing; stays stopped when that fails.
	void start(float p_from_pos) override;
	void stop() override;
	bool is_playing() const override { return active; }
	int get_loop_count() const override { return 0; }
	float get_playback_position() const override { return 0; }
	void seek(float p_time) override {}
};
