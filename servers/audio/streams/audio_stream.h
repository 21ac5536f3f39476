// Sound sources: a stream is the resource that describes the sound, a playback is one use of it, with a position of its own.
#pragma once

#include "core/object/resource.h"
#include "servers/audio/audio_frame.h"

// Holds its stream. Players drive it on the mixing thread alone, so none of this allocates, frees or waits. The main thread only asks for
// the position, at any time.
class AudioStreamPlayback : public Reference {
	OBJECT_CLASS(AudioStreamPlayback, Reference);

public:
	// Positions are in seconds.
	virtual void start(float p_from_pos = 0) = 0;
	virtual void stop() = 0;
	// False once it has run off its end.
	virtual bool is_playing() const = 0;
	virtual int get_loop_count() const = 0;
	virtual float get_playback_position() const = 0;
	virtual void seek(float p_time) = 0;

	// Fills every frame, with silence where nothing plays. A rate scale of 2 plays twice as fast.
	virtual void mix(AudioFrame *p_buffer, float p_rate_scale, int p_frames) = 0;
};

// Base for sources that run at a rate of their own: they fill blocks at that rate, which are converted to the server's. Starts
// by `_begin_resample`.
class AudioStreamPlaybackResampled : public AudioStreamPlayback {
	OBJECT_CLASS(AudioStreamPlaybackResampled, AudioStreamPlayback);

	static constexpr int INTERNAL_BUFFER_LENGTH = 256;
	// The frames before the current block that the interpolation still needs.
	static constexpr int HISTORY_LENGTH = 4;
	static constexpr int FRACTION_BITS = 16;
	// More source frames for each mixed one would hold the mixer up for no sound that anyone could tell from noise.
	static constexpr double MAX_RATE = 1024;

	AudioFrame internal_buffer[HISTORY_LENGTH + INTERNAL_BUFFER_LENGTH];
	// Where the next frame is read in `internal_buffer`, in fixed point.
	uint64_t mix_offset = 0;

protected:
	// For `start`, once the source is at its position: drops what was buffered and reads the first block.
	void _begin_resample();
	// Fills every frame, at the stream's own rate.
	virtual void _mix_internal(AudioFrame *p_buffer, int p_frames) = 0;
	// In frames per second.
	virtual float get_stream_sampling_rate() const = 0;

public:
	void mix(AudioFrame *p_buffer, float p_rate_scale, int p_frames) override;
};

class AudioStream : public Resource {
	OBJECT_CLASS(AudioStream, Resource);

protected:
	static void _bind_methods();

public:
	// A new one at each call, stopped.
	virtual Ref<AudioStreamPlayback> instance_playback() = 0;
	// For display.
	virtual String get_stream_name() const = 0;
	// In seconds; 0 when the length isn't fixed.
	virtual float get_length() const = 0;
};
