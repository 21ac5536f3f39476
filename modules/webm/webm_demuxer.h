// Takes the compressed frames of one video track and one audio track out of a WebM file, in the order in which they lie there.
#pragma once

#include "modules/video/file_reader.h"

// The file, and how the library reads it.
class MkvReader {
	FileAccessRef file;
	AVIOContext *context = nullptr;

public:
	// Reports a file that can't be opened.
	explicit MkvReader(const String &p_path);
	~MkvReader() { free_file_reader(context); }
	MkvReader(const MkvReader &) = delete;
	MkvReader &operator=(const MkvReader &) = delete;

	// Null when there is nothing to read.
	AVIOContext *get_context() const { return context; }
};

struct WebMFrameBuffer {
	// Null when it holds no frame.
	AVPacketPtr packet;
	// In seconds.
	double time = 0;
};

class WebMDemuxer {
	MkvReader reader;
	AVFormatContext *segment = nullptr;
	// Null without such a track.
	const AVStream *video_track = nullptr;
	const AVStream *audio_track = nullptr;
	bool eos = false;

	// Null at the end.
	AVPacketPtr _read_packet();
	double _get_time(const AVPacket &p_packet) const;

public:
	// Tracks are counted by their kind. When there are fewer, or one can't be decoded, another one of the kind takes its place.
	WebMDemuxer(const String &p_path, int p_video_track, int p_audio_track);
	~WebMDemuxer() {
		if (segment) {
			av::avformat_close_input(&segment);
		}
	}
	WebMDemuxer(const WebMDemuxer &) = delete;
	WebMDemuxer &operator=(const WebMDemuxer &) = delete;

	bool is_open() const { return video_track || audio_track; }
	// Nothing more will come, or the file is damaged from here on.
	bool is_eos() const { return eos; }

	// Fills one of the two and empties the other; either may be null to leave its track out. False at the end.
	bool read_frame(WebMFrameBuffer *r_video, WebMFrameBuffer *r_audio);
	// Goes to the last key frame before. In seconds.
	void seek(double p_time);

	// In seconds.
	double get_length() const;
	// Null when the film has no such track.
	const AVCodecParameters *get_video() const { return video_track ? video_track->codecpar : nullptr; }
	const AVCodecParameters *get_audio() const { return audio_track ? audio_track->codecpar : nullptr; }
};
