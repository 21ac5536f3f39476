// Plays WebM files: VP8 or VP9 with Vorbis or Opus.
//
// All work is done by the main thread when the playback moves on; only the video decoder has threads of its own, within a call.
#pragma once

#include "modules/video/video_file_playback.h"
#include "modules/video/video_file_stream.h"
#include "modules/webm/webm_decoders.h"

#include <deque>
#include <vector>

class VideoStreamWebm : public VideoFileStream {
	OBJECT_CLASS(VideoStreamWebm, VideoStream);

protected:
	static void _bind_methods() { _bind_stream<VideoStreamWebm>(); }

public:
	Ref<VideoStreamPlayback> instance_playback() override;
};

class ResourceFormatLoaderWebm : public VideoFileLoader {
	OBJECT_CLASS(ResourceFormatLoaderWebm, ResourceFormatLoader);

protected:
	Ref<VideoStream> _make_stream() const override { return Ref<VideoStream>(memnew(VideoStreamWebm)); }
	const char *_get_stream_type() const override { return "VideoStreamWebm"; }

public:
	void get_recognized_extensions(List<String> *p_extensions) const override { p_extensions->push_back("webm"); }
};

class VideoStreamPlaybackWebm : public VideoFilePlayback {
	OBJECT_CLASS(VideoStreamPlaybackWebm, VideoStreamPlayback);

	std::unique_ptr<WebMDemuxer> webm;
	std::unique_ptr<WebMVideoDecoder> video;
	// Null without sound.
	std::unique_ptr<WebMAudioDecoder> audio;
	// Wait to be decoded, oldest first.
	std::deque<WebMFrameBuffer> video_frames;
	std::deque<WebMFrameBuffer> audio_frames;
	// The sound decoded last, and what of it the callback has yet to accept, in frames.
	std::vector<float> pcm;
	int num_decoded_samples = 0;
	int samples_offset = 0;
	// When the sound in `samples` ends, in seconds.
	double samples_end = 0;

	// Pictures are shown and sound is decoded earlier by this many seconds.
	double delay_compensation = 0;
	// The time of the picture that was handled last. Nothing happens until the clock gets there.
	double video_pos = 0;
	// Where the film was sent last. What comes before is only decoded to get there.
	double seek_time = 0;
	// Nothing was read since the file was opened.
	bool is_at_start = false;

	bool open_file(const String &p_file);
	void _close();
	// Whether the callback has taken all that is decoded.
	bool _hand_over_samples();
	void _hand_over_sound();
	void _read_ahead();
	bool _decode_picture(const WebMFrameBuffer &p_frame);
	bool _convert_picture(const WebMImage &p_image);

	friend class VideoStreamWebm;

public:
	void stop() override;
	void play() override;
	float get_length() const override { return webm ? float(webm->get_length()) : 0; }
	float get_playback_position() const override { return float(video_pos); }
	void seek(float p_time) override;
	int64_t get_video_total_time() const override { return webm ? int64_t(webm->get_length()) : 0; }
	void update(float p_delta) override;
	int get_channels() const override { return audio ? audio->get_channels() : 0; }
	int get_mix_rate() const override { return audio ? webm->get_audio()->sample_rate : 0; }
};
