/*
 * Opens a WebM file through FFmpeg, picks one track of each kind and hands out their packets with
 * times in seconds. If the file can't be opened, both tracks stay null. `read_frame` skips packets
 * of other tracks until `eos` is set, which the end, damage or lack of memory does and `seek`
 * undoes.
 */
#include "modules/webm/webm_demuxer.h"

MkvReader::MkvReader(const String &p_path) : file(FileAccess::open(p_path, FileAccess::READ)) {
	FAIL_IF(!file, "Failed loading resource: '" + p_path + "'.");
	context = create_file_reader(file.ptr());
}

// The decoders take a video codec other than VP8 for VP9 and a sound codec other than Vorbis for
// Opus, so a codec added here needs a branch there.
static bool is_supported(AVCodecID p_codec) {
	return p_codec == AV_CODEC_ID_VP8 || p_codec == AV_CODEC_ID_VP9 || p_codec == AV_CODEC_ID_VORBIS || p_codec == AV_CODEC_ID_OPUS;
}

static const AVStream *find_track(const AVFormatContext *p_segment, AVMediaType p_type, int p_index) {
	const AVStream *found = nullptr;
	int index = 0;
	for (unsigned i = 0; i < p_segment->nb_streams; ++i) {
		const AVStream *stream = p_segment->streams[i];
		if (stream->codecpar->codec_type != p_type) {
			continue;
		}
		if (is_supported(stream->codecpar->codec_id)) {
			found = stream;
		}
		// Tracks that can't be decoded are counted, too. With such a track first and Opus second,
		// index 0 gives Opus; an index past the end gives the last one that can be decoded.
		if (found && index >= p_index) {
			break;
		}
		++index;
	}
	return found;
}

WebMDemuxer::WebMDemuxer(const String &p_path, int p_video_track, int p_audio_track) : reader(p_path) {
	if (!reader.get_context()) {
		return;
	}
	segment = av::avformat_alloc_context();
	if (!segment) {
		return;
	}
	read_only_from(segment, reader.get_context());
	// On failure FFmpeg frees the context and sets `segment` to null, so the destructor has
	// nothing to close.
	if (av::avformat_open_input(&segment, "", av::av_find_input_format("webm"), nullptr) == 0) {
		video_track = find_track(segment, AVMEDIA_TYPE_VIDEO, p_video_track);
		audio_track = find_track(segment, AVMEDIA_TYPE_AUDIO, p_audio_track);
	}
}

AVPacketPtr WebMDemuxer::_read_packet() {
	AVPacketPtr packet(av::av_packet_alloc());
	const int ret = packet ? av::av_read_frame(segment, packet.get()) : AVERROR(ENOMEM);
	if (ret < 0) {
		packet.reset();
		eos = true;
		FAIL_IF_V(ret != AVERROR_EOF, packet, "The file is damaged.");
	}
	return packet;
}

double WebMDemuxer::_get_time(const AVPacket &p_packet) const {
	const AVRational time_base = segment->streams[p_packet.stream_index]->time_base;
	return p_packet.pts != AV_NOPTS_VALUE ? double(p_packet.pts) * av_q2d(time_base) : 0;
}

bool WebMDemuxer::read_frame(WebMFrameBuffer *r_video, WebMFrameBuffer *r_audio) {
	for (WebMFrameBuffer *frame : { r_video, r_audio }) {
		if (frame) {
			frame->packet.reset();
		}
	}
	while (!eos) {
		AVPacketPtr packet = _read_packet();
		if (!packet) {
			break;
		}
		WebMFrameBuffer *frame = nullptr;
		if (video_track && packet->stream_index == video_track->index) {
			frame = r_video;
		} else if (audio_track && packet->stream_index == audio_track->index) {
			frame = r_audio;
		}
		if (frame) {
			// Has to be worked out before the packet is moved away.
			frame->time = _get_time(*packet);
			frame->packet = std::move(packet);
			return true;
		}
	}
	return false;
}

void WebMDemuxer::seek(double p_time) {
	if (!video_track) {
		return;
	}
	constexpr double MAX_TIME = 1e9;
	// In ticks of the track: 2.5 s at 1/1000 is 2500. The cap keeps huge or infinite times within
	// 64 bits.
	const int64_t target = int64_t(MIN(p_time, MAX_TIME) / av_q2d(video_track->time_base));
	if (av::av_seek_frame(segment, video_track->index, target, AVSEEK_FLAG_BACKWARD) < 0) {
		// The first key frame may come later.
		av::av_seek_frame(segment, video_track->index, target, 0);
	}
	eos = false;
}

double WebMDemuxer::get_length() const {
	return segment && segment->duration != AV_NOPTS_VALUE ? double(segment->duration) / AV_TIME_BASE : 0;
}
