// What playbacks of film files have in common: their state, and the texture that shows the latest picture.
#pragma once

#include "libraries/yuv/yuv.h"
#include "scene/video/video_stream.h"

#include <atomic>

class VideoFilePlayback : public VideoStreamPlayback {
	// Pixels of the latest picture.
	PoolVector<uint8_t> frame_data;
	const Ref<ImageTexture> texture;

protected:
	String file;
	int audio_track = 0;
	// Of the film, in pixels.
	int width = 0;
	int height = 0;
	std::atomic<bool> playing = false;
	std::atomic<bool> paused = false;
	// In seconds since the beginning of the film.
	double time = 0;
	// The end of the sound that the player has taken, likewise.
	double sound_end = 0;
	AudioMixCallback mix_callback = nullptr;
	void *mix_udata = nullptr;

	// What is too late by more than a slow game's frame is not even given to the player. In seconds.
	bool _is_sound_too_late(double p_end) const { return p_end < time - 0.25; }
	// False for a size that no picture can have. The texture keeps its picture when the size is the one that it has.
	bool _set_size(int p_width, int p_height);
	// Room for a whole picture in RGBA, row after row; null when there is no memory. It replaces the latest one.
	uint8_t *_get_pixels();
	// Whoever listens to the texture may do anything with this playback meanwhile, save free it.
	void _show_pixels() { _show_pixels(frame_data); }
	// A whole picture that somebody else made.
	void _show_pixels(const PoolVector<uint8_t> &p_pixels);

public:
	VideoFilePlayback();

	bool is_playing() const override { return playing; }
	void set_paused(bool p_paused) override { paused = p_paused; }
	bool is_paused() const override { return paused; }
	void set_loop(bool p_enable) override {}
	bool has_loop() const override { return false; }
	void set_audio_track(int p_track) override { audio_track = p_track; }
	Ref<Texture> get_texture() const override { return texture; }
	void set_mix_callback(AudioMixCallback p_callback, void *p_udata) override;
	double get_sound_lead() const override { return sound_end - time; }
};
