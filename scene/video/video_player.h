// Shows a film, with its sound on a bus. "finished" tells that it has ended.
//
//	player->set_stream(ResourceLoader::load("res://intro.webm"));
//	player->play();
//
// Time is that of the clock on the wall, whatever the scale of the engine's, but stands still while the tree pauses the node and while
// it is out of the tree. The playback is driven by the main thread and writes its
// sound into a ring, from which the mixer takes it.
#pragma once

#include "scene/gui/controls/control.h"
#include "scene/video/video_stream.h"
#include "servers/audio/audio_rb_resampler.h"

class VideoPlayer : public Control {
	OBJECT_CLASS(VideoPlayer, Control);

	// Blocks that the mixer leaves out while the ring fills, rather than let its start fade out.
	static constexpr int MAX_SKIPPED_BLOCKS = 2;

	// Stream and playback change under the audio server's lock only.
	Ref<VideoStream> stream;
	Ref<VideoStreamPlayback> playback;
	AudioRBResampler resampler;
	Vector<AudioFrame> mix_buffer;

	// Null unless the playback draws into one.
	Ref<ImageTexture> texture;
	// Only the mixer uses it.
	int skipped_blocks = 0;
	bool paused = false;
	bool autoplay = false;
	bool expand = true;
	std::atomic<float> volume = 1;
	// In seconds; 0 before the first frame.
	double last_process_time = 0;
	// Of the latest frames, in seconds; fades as others follow.
	double long_frame_time = 0;
	int buffering_msec = 500;
	int audio_track = 0;
	StringName bus;
	// Looked up once a frame.
	std::atomic<int> bus_index = 0;

	void _process();
	void _draw();
	void _empty_ring();
	void _leave_out_late_sound(double p_frame_time);

	static int _audio_mix_callback(void *p_udata, const float *p_data, int p_frames);
	static void _mix_audios(void *p_self);
	void _mix_audio();

protected:
	static void _bind_methods();
	void _notification(int p_what);
	void validate_property_info(PropertyInfo &r_property) const override;

public:
	~VideoPlayer() override;

	Size2 get_minimum_size() const override;

	// Shows nothing yet: `play` starts it.
	void set_stream(const Ref<VideoStream> &p_stream);
	Ref<VideoStream> get_stream() const { return stream; }
	String get_stream_name() const;
	Ref<Texture> get_video_texture() const;

	// From the beginning; only inside the tree.
	void play();
	void stop();
	bool is_playing() const { return playback.is_valid() && playback->is_playing(); }
	void set_paused(bool p_paused);
	bool is_paused() const { return paused; }
	// Plays whenever the node enters the tree.
	void set_autoplay(bool p_enabled) { autoplay = p_enabled; }
	bool has_autoplay() const { return autoplay; }

	// In seconds.
	void set_stream_position(float p_position);
	float get_stream_position() const;
	int64_t hvk_get_video_total_time() const;

	// 1 is as loud as it was recorded.
	void set_volume(float p_volume) { volume = p_volume; }
	float get_volume() const { return volume; }
	void set_volume_db(float p_db);
	float get_volume_db() const;
	// An unknown bus is the first one.
	void set_bus(const StringName &p_bus);
	StringName get_bus() const;

	// These two take effect with the next `set_stream`.
	void set_audio_track(int p_track) { audio_track = p_track; }
	int get_audio_track() const { return audio_track; }
	void set_buffering_msec(int p_msec) { buffering_msec = p_msec; }
	int get_buffering_msec() const { return buffering_msec; }

	// Stretches the picture over the control; otherwise the control is as large as the picture.
	void set_expand(bool p_enable);
	bool has_expand() const { return expand; }
};
