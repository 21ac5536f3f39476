// A film, and one showing of it. `VideoPlayer` asks the stream for a playback, drives that once a frame, draws its texture and gets
// its sound. File formats derive from both; scripts know neither from inside.
#pragma once

#include "scene/textures/texture.h"

// Takes samples with the channels in turn and returns how many frames it accepted.
using AudioMixCallback = int (*)(void *p_udata, const float *p_samples, int p_frames);

class VideoStreamPlayback : public Resource {
	OBJECT_CLASS(VideoStreamPlayback, Resource);

public:
	// Stopping also rewinds.
	virtual void stop() = 0;
	virtual void play() = 0;
	// These two are asked by the thread that mixes sound, too.
	virtual bool is_playing() const = 0;
	virtual bool is_paused() const = 0;
	virtual void set_paused(bool p_paused) = 0;
	virtual void set_loop(bool p_enable) = 0;
	virtual bool has_loop() const = 0;

	// In seconds.
	virtual float get_length() const = 0;
	virtual float get_playback_position() const = 0;
	virtual void seek(float p_time) = 0;
	// Whole seconds.
	virtual int64_t get_video_total_time() const { return 0; }

	virtual void set_audio_track(int p_track) = 0;
	// The same object as long as the playback lives.
	virtual Ref<Texture> get_texture() const = 0;
	// Moves on by some seconds: gives the sound that is due to the callback, and the texture its picture. That tells whoever listens to
	// the texture, and they may do anything; so it comes last.
	virtual void update(float p_delta) = 0;

	virtual void set_mix_callback(AudioMixCallback p_callback, void *p_udata) = 0;
	// How many seconds the sound that the callback has taken reaches beyond the clock of the pictures; endless when it doesn't follow
	// that clock. The player leaves out what it holds longer than that.
	virtual double get_sound_lead() const { return INFINITY; }
	// What the callback gets; no channels without sound.
	virtual int get_channels() const = 0;
	// In Hz.
	virtual int get_mix_rate() const = 0;
};

class VideoStream : public Resource {
	OBJECT_CLASS(VideoStream, Resource);

public:
	// For playbacks that are made from then on.
	virtual void set_audio_track(int p_track) = 0;
	// Null when the file can't be played.
	virtual Ref<VideoStreamPlayback> instance_playback() = 0;
	virtual String get_file() const = 0;
	virtual void set_file(const String &p_file) = 0;
};
