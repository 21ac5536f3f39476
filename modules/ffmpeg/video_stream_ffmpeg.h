// Plays films in all formats that the FFmpeg libraries know.
//
// A playback has a thread, which reads the file and keeps some decoded pictures and sounds waiting. The main thread takes what is due,
// makes pixels and samples of it, and never waits for the thread but to seek and to close the file.
#pragma once

#include "core/base/thread.h"
#include "modules/video/file_reader.h"
#include "modules/video/video_file_playback.h"
#include "modules/video/video_file_stream.h"

#include <condition_variable>
#include <deque>
#include <mutex>
#include <vector>

class VideoStreamFFmpeg : public VideoFileStream {
	OBJECT_CLASS(VideoStreamFFmpeg, VideoStream);

protected:
	static void _bind_methods() { _bind_stream<VideoStreamFFmpeg>(); }

public:
	// One that can't play its file ends at once.
	Ref<VideoStreamPlayback> instance_playback() override;
};

class ResourceFormatLoaderFFmpeg : public VideoFileLoader {
	OBJECT_CLASS(ResourceFormatLoaderFFmpeg, ResourceFormatLoader);

protected:
	Ref<VideoStream> _make_stream() const override { return Ref<VideoStream>(memnew(VideoStreamFFmpeg)); }
	const char *_get_stream_type() const override { return "VideoStreamFFmpeg"; }

public:
	void get_recognized_extensions(List<String> *p_extensions) const override;
};

class VideoStreamPlaybackFFmpeg : public VideoFilePlayback {
	OBJECT_CLASS(VideoStreamPlaybackFFmpeg, VideoStreamPlayback);

	// What may wait. The second limit is for files that put their pictures far behind the sound.
	static constexpr size_t MAX_VIDEO_FRAMES = 30;
	static constexpr size_t MAX_AUDIO_FRAMES = 2048;
	// Of large pictures only so many wait decoded, but always a few.
	static constexpr size_t MAX_VIDEO_BYTES = 256 << 20;
	static constexpr size_t MIN_VIDEO_FRAMES = 3;

	struct TimedFrame {
		// In seconds since the beginning of the film.
		double time = 0;
		AVFramePtr frame;
	};
	using FrameQueue = std::deque<TimedFrame>;

	bool opened = false;
	// Nothing was read since the file was opened.
	bool is_at_start = false;
	FileAccessRef hvk_file_buffer;
	AVIOContext *hvk_avio = nullptr;
	int hvk_v_stream_idx = -1;
	int audio_stream_idx = -1;
	// Of the sound; 0 without any.
	int channels = 0;
	int sample_rate = 0;
	// In whole seconds; 0 when the file doesn't say.
	int64_t total_time = 0;
	// When the film's clock began, in seconds.
	double start_time = 0;

	// What follows belongs to the thread while it decodes.
	AVFormatContext *hvk_pFormatCtx = nullptr;
	AVCodecContext *hvk_pCodecCtxVideo = nullptr;
	AVCodecContext *hvk_pCodecCtxAudio = nullptr;
	// Where the next frames begin if they don't say so themselves.
	double expected_video_time = 0;
	double expected_audio_time = 0;
	// What ends before it was only decoded to get there.
	double seek_time = 0;
	// Pictures that there is no room for yet. Reading goes on, as the sound that belongs to them may stand behind them.
	std::deque<AVPacketPtr> video_packets;
	// Negative when there is nothing more to read.
	int read_result = 0;

	Thread decode_thread;
	// Guards what follows.
	std::mutex queue_mutex;
	// Tells both sides of any change.
	std::condition_variable decode_cond;
	FrameQueue audio_frames;
	FrameQueue video_frames;
	bool running = false;
	// The thread is busy with a packet.
	bool decoding = false;
	// The thread shall stand still.
	bool seeking = false;
	// No more will come.
	bool exited = true;

	// The main thread's. Each is the time of what was taken last.
	double video_next_time = 0;
	double audio_next_time = 0;
	SwsContext *scaler = nullptr;
	AVFramePtr scaled_frame;
	SwrContext *swr_ctx = nullptr;
	// What the resampler was made for.
	AVSampleFormat resampled_format = AV_SAMPLE_FMT_NONE;
	int resampled_channels = 0;
	int resampled_rate = 0;
	std::vector<float> audio_buffer;
	std::vector<float> unused_buffer;

	void set_file(const String &p_file);
	bool hvk_ffmpeg_init(const char *p_url);
	int _open_decoder(int p_stream, AVCodecContext *p_codec, const AVCodec *p_decoder);
	void clear();

	void _decode();
	bool _has_room_for_picture() const;
	// False at the end.
	bool _decode_next(bool p_has_room_for_picture);
	void _decode_frames(AVCodecContext *p_codec, int p_stream, const AVPacket *p_packet, FrameQueue &r_frames, double &r_expected_time);

	AVFramePtr _take_frame(FrameQueue &r_frames, double &r_time);
	void _hand_over_audio(const AVFrame &p_frame);
	// Returns how many samples there are in `audio_buffer`, or -1.
	int hvk_audio_resampling(const AVFrame &p_frame);
	bool _convert_picture(const AVFrame &p_frame);
	const AVFrame *_scale_picture(const AVFrame &p_frame);

	friend class VideoStreamFFmpeg;

public:
	~VideoStreamPlaybackFFmpeg() override;

	void stop() override;
	void play() override;
	float get_length() const override { return 0; }
	float get_playback_position() const override { return float(video_next_time); }
	void seek(float p_time) override;
	int64_t get_video_total_time() const override { return total_time; }
	void update(float p_delta) override;
	int get_channels() const override { return MIN(channels, 1); }
	int get_mix_rate() const override { return sample_rate; }
};
