/*
 * Decodes a film on a thread of its own and hands over its pictures and sound as they fall due.
 * set_file opens the file and the decoders, play starts the thread, and _decode fills two queues
 * of timed frames until enough wait or the file ends. update moves the clock on, takes what is
 * due, gives the sound to mix_callback and turns the latest picture taken into RGBA pixels. The
 * queues and the thread's flags are shared under queue_mutex, and decode_cond wakes either side.
 * To start again from the beginning, the file is closed and opened anew.
 */
#include "modules/ffmpeg/video_stream_ffmpeg.h"

#include "core/image/image.h"

Ref<VideoStreamPlayback> VideoStreamFFmpeg::instance_playback() {
	const Ref<VideoStreamPlaybackFFmpeg> playback(memnew(VideoStreamPlaybackFFmpeg));
	playback->set_audio_track(audio_track);
	// Without a file the playback stays closed: play then starts no thread, and the next update
	// that isn't paused ends it.
	if (!file.empty()) {
		playback->set_file(file);
	}
	return playback;
}

void ResourceFormatLoaderFFmpeg::get_recognized_extensions(List<String> *p_extensions) const {
	for (const char *extension : { "ogv", "mp4", "flv", "avi", "mpeg", "mpg", "mkv", "rmvb", "rm", "wmv", "mov" }) {
		p_extensions->push_back(extension);
	}
}

VideoStreamPlaybackFFmpeg::~VideoStreamPlaybackFFmpeg() {
	// Must come first, as it waits for the thread, which uses this object. The scaler and the
	// resampler outlast clear, so that the next file can use them again, and are freed only here.
	clear();
	if (scaler) {
		av::sws_freeContext(scaler);
	}
	if (swr_ctx) {
		av::swr_free(&swr_ctx);
	}
}

// Opening and closing.

void VideoStreamPlaybackFFmpeg::set_file(const String &p_file) {
	// stop passes the member file itself, so clear must leave it as it is. clear also sets opened
	// to false, which therefore holds if any step below fails.
	clear();
	file = p_file;
	hvk_file_buffer.reset(FileAccess::open(file, FileAccess::READ));
	FAIL_IF(!hvk_file_buffer, "Cannot open file '" + file + "'.");
	hvk_avio = create_file_reader(hvk_file_buffer.ptr());
	FAIL_IF(hvk_avio == 0, "FFmpeg Cant not alloc avio context !");
	hvk_pFormatCtx = av::avformat_alloc_context();
	FAIL_IF(hvk_pFormatCtx == 0, "FFmpeg Cant not alloc avformat context !");
	read_only_from(hvk_pFormatCtx, hvk_avio);
	// The format is found in the file, never in its name.
	opened = hvk_ffmpeg_init("nothing");
	is_at_start = opened;
}

bool VideoStreamPlaybackFFmpeg::hvk_ffmpeg_init(const char *p_url) {
	// On failure FFmpeg frees the context and sets the pointer to null, so clear may still pass it
	// on for closing.
	int ret = av::avformat_open_input(&hvk_pFormatCtx, p_url, nullptr, nullptr);
	FAIL_IF_V(ret != 0, false, "FFmpeg Cant not open video file!" + file);
	ret = av::avformat_find_stream_info(hvk_pFormatCtx, nullptr);
	FAIL_IF_V(ret < 0, false, "FFmpeg Cant not find stream info!");
	// FFmpeg counts in microseconds here: 1400000 becomes 1.4. An unknown start is a negative
	// number and gives 0.
	start_time = hvk_pFormatCtx->start_time > 0 ? double(hvk_pFormatCtx->start_time) / AV_TIME_BASE : 0;

	const int64_t duration = hvk_pFormatCtx->duration;
	// 5 ms are added before the division cuts to whole seconds, so 59996000 gives 60, not 59. The
	// upper bound keeps the sum from overflowing; an unknown duration is negative and gives 0.
	total_time = duration > 0 && duration < INT64_MAX - 5000 ? (duration + 5000) / AV_TIME_BASE : 0;

	for (int i = 0; i < int(hvk_pFormatCtx->nb_streams); ++i) {
		const AVCodecParameters *parameters = hvk_pFormatCtx->streams[i]->codecpar;
		// The loop doesn't stop at a match, so of several streams of one kind the last is taken.
		if (parameters->codec_type == AVMEDIA_TYPE_VIDEO) {
			hvk_v_stream_idx = i;
		} else if (parameters->codec_type == AVMEDIA_TYPE_AUDIO) {
			audio_stream_idx = i;
			channels = parameters->ch_layout.nb_channels;
			sample_rate = parameters->sample_rate;
		}
	}
	FAIL_IF_V(hvk_v_stream_idx == -1, false, "FFmpeg Cant not find video stream!");

	hvk_pCodecCtxVideo = av::avcodec_alloc_context3(nullptr);
	FAIL_IF_V(hvk_pCodecCtxVideo == 0, false, "Could not allocate AVCodecContext!");
	const AVCodec *hvk_pCodecVideo = av::avcodec_find_decoder(hvk_pFormatCtx->streams[hvk_v_stream_idx]->codecpar->codec_id);
	FAIL_IF_V(hvk_pCodecVideo == 0, false, "FFmpeg Cant not find video decoder!");
	// Has to be set before the decoder is opened, so that it refuses pictures with more pixels
	// than an Image can have.
	hvk_pCodecCtxVideo->max_pixels = int64_t(Image::MAX_WIDTH) * Image::MAX_HEIGHT;
	ret = _open_decoder(hvk_v_stream_idx, hvk_pCodecCtxVideo, hvk_pCodecVideo);
	FAIL_IF_V(ret < 0, false, "FFmpeg Cant not opend video decoder!");

	if (audio_stream_idx != -1) {
		hvk_pCodecCtxAudio = av::avcodec_alloc_context3(nullptr);
		FAIL_IF_V(hvk_pCodecCtxAudio == 0, false, "Could not allocate AVCodecContext!");
		const AVCodec *hvk_pCodecAudio = av::avcodec_find_decoder(hvk_pFormatCtx->streams[audio_stream_idx]->codecpar->codec_id);
		FAIL_IF_V(hvk_pCodecAudio == 0, false, "FFmpeg Cant not find audio decoder!");
		ret = _open_decoder(audio_stream_idx, hvk_pCodecCtxAudio, hvk_pCodecAudio);
		FAIL_IF_V(ret < 0, false, "FFmpeg Cant not opend audio decoder!");
	}
	const bool is_size_valid = _set_size(hvk_pCodecCtxVideo->width, hvk_pCodecCtxVideo->height);
	FAIL_IF_V(!is_size_valid, false);
	return true;
}

// The stream's parameters and time base must be in the context before the decoder is opened. A
// negative result means that either step failed; the context stays with the caller's member, and
// clear frees it.
int VideoStreamPlaybackFFmpeg::_open_decoder(int p_stream, AVCodecContext *p_codec, const AVCodec *p_decoder) {
	const AVStream *stream = hvk_pFormatCtx->streams[p_stream];
	const int ret = av::avcodec_parameters_to_context(p_codec, stream->codecpar);
	p_codec->pkt_timebase = stream->time_base;
	return ret < 0 ? ret : av::avcodec_open2(p_codec, p_decoder, nullptr);
}

void VideoStreamPlaybackFFmpeg::clear() {
	if (decode_thread.is_started()) {
		{
			// Changed under the lock, else the thread could test running just before, fall asleep
			// just after and miss the wake-up. The lock is given back before the wait below,
			// because the thread needs it to wake.
			const std::lock_guard lock(queue_mutex);
			running = false;
		}
		decode_cond.notify_all();
		decode_thread.wait_to_finish();
	}
	exited = true;
	audio_frames.clear();
	video_frames.clear();
	video_packets.clear();
	read_result = 0;
	// Without a reader the libraries may not even be loaded.
	if (hvk_avio) {
		// The format context reads through hvk_avio and doesn't free a reader it was given, so
		// it's closed first and the reader freed after it. The file goes last, as the reader uses
		// it.
		av::avformat_close_input(&hvk_pFormatCtx);
		free_file_reader(hvk_avio);
		av::avcodec_free_context(&hvk_pCodecCtxVideo);
		av::avcodec_free_context(&hvk_pCodecCtxAudio);
	}
	hvk_file_buffer.reset();
	hvk_v_stream_idx = -1;
	audio_stream_idx = -1;
	channels = 0;
	sample_rate = 0;
	total_time = 0;
	playing = false;
	opened = false;
	is_at_start = false;
	expected_video_time = 0;
	expected_audio_time = 0;
	seek_time = 0;
	video_next_time = 0;
	audio_next_time = 0;
}

// The thread.

void VideoStreamPlaybackFFmpeg::_decode() {
	std::unique_lock lock(queue_mutex);
	while (true) {
		bool has_room_for_picture = false;
		// Work means room to read on, or a picture to decode and space for it. With 20 large
		// pictures and 5 packets waiting and no room for more, reading still goes on, as 25 is
		// within 30. After the end the thread sleeps here until seek clears exited or clear ends
		// it.
		decode_cond.wait(lock, [&] {
			has_room_for_picture = _has_room_for_picture();
			const bool can_read = read_result >= 0 && video_frames.size() + video_packets.size() <= MAX_VIDEO_FRAMES &&
					audio_frames.size() <= MAX_AUDIO_FRAMES;
			const bool can_decode = has_room_for_picture && (read_result < 0 || !video_packets.empty());
			return !running || (!seeking && !exited && (can_read || can_decode));
		});
		if (!running) {
			return;
		}
		// While this is set, the thread uses the decoders, read_result and video_packets without
		// the lock. seek waits for it to turn false before it touches them.
		decoding = true;
		lock.unlock();
		const bool has_more = _decode_next(has_room_for_picture);
		lock.lock();
		decoding = false;
		exited = !has_more;
		decode_cond.notify_all();
	}
}

bool VideoStreamPlaybackFFmpeg::_has_room_for_picture() const {
	// Also keeps back() from being called on an empty queue. Beyond that the newest picture stands
	// for all: at 12 MiB each, 21 make 252 and leave room below 256, 22 make 264 and don't.
	if (video_frames.size() < MIN_VIDEO_FRAMES) {
		return true;
	}
	size_t picture_bytes = 0;
	for (const AVBufferRef *buffer : video_frames.back().frame->buf) {
		picture_bytes += buffer ? buffer->size : 0;
	}
	return video_frames.size() * picture_bytes < MAX_VIDEO_BYTES;
}

bool VideoStreamPlaybackFFmpeg::_decode_next(bool p_has_room_for_picture) {
	// Waiting packets go before anything newly read, since the decoder needs them in the order of
	// the file.
	if (p_has_room_for_picture && !video_packets.empty()) {
		_decode_frames(hvk_pCodecCtxVideo, hvk_v_stream_idx, video_packets.front().get(), video_frames, expected_video_time);
		video_packets.pop_front();
		return true;
	}
	AVPacketPtr packet(av::av_packet_alloc());
	if (!packet) {
		return false;
	}
	if (read_result >= 0) {
		read_result = av::av_read_frame(hvk_pFormatCtx, packet.get());
	}
	const int ret = read_result;
	if (ret < 0) {
		// The end was met while packets still wait. They are decoded first, and a later call,
		// which doesn't read again, comes back to empty the decoders.
		if (!video_packets.empty()) {
			return true;
		}
		// What the decoders still hold back.
		_decode_frames(hvk_pCodecCtxVideo, hvk_v_stream_idx, nullptr, video_frames, expected_video_time);
		if (hvk_pCodecCtxAudio) {
			_decode_frames(hvk_pCodecCtxAudio, audio_stream_idx, nullptr, audio_frames, expected_audio_time);
		}
		// The frames decoded before the damage stay in the queue and are still played.
		FAIL_IF_V(ret != AVERROR_EOF, false, "'" + file + "' is damaged.");
		return false;
	}
	if (packet->stream_index == audio_stream_idx) {
		_decode_frames(hvk_pCodecCtxAudio, audio_stream_idx, packet.get(), audio_frames, expected_audio_time);
	} else if (packet->stream_index == hvk_v_stream_idx) {
		if (p_has_room_for_picture) {
			_decode_frames(hvk_pCodecCtxVideo, hvk_v_stream_idx, packet.get(), video_frames, expected_video_time);
		} else {
			video_packets.push_back(std::move(packet));
		}
	}
	return true;
}

// One packet may yield no frame or several, so frames are taken until the decoder has none left. A
// null packet tells it that no more will come, and it gives out what it kept.
void VideoStreamPlaybackFFmpeg::_decode_frames(
		AVCodecContext *p_codec, int p_stream, const AVPacket *p_packet, FrameQueue &r_frames, double &r_expected_time) {
	const double time_base = av_q2d(hvk_pFormatCtx->streams[p_stream]->time_base);
	// A damaged packet is left out.
	av::avcodec_send_packet(p_codec, p_packet);
	while (true) {
		AVFramePtr frame(av::av_frame_alloc());
		if (!frame || av::avcodec_receive_frame(p_codec, frame.get()) < 0) {
			return;
		}
		const int64_t stamp = frame->best_effort_timestamp;
		// With a time base of 1/90000 and a start_time of 1.4, stamp 180000 gives 2.0 - 1.4 = 0.6
		// s. A duration of 3600 adds 0.04, so a next frame without a stamp begins at 0.64.
		const double frame_time = stamp != AV_NOPTS_VALUE ? double(stamp) * time_base - start_time : r_expected_time;
		r_expected_time = frame_time + double(frame->pkt_duration) * time_base;
		// After a seek to 10 s a frame from 9.96 to 10.00 is dropped, while one from 9.98 to 10.02
		// is kept, as it's still due at 10. Sound before 0 is dropped as well, pictures are not.
		const bool is_too_early = (seek_time > 0 && frame_time < seek_time && r_expected_time <= seek_time) ||
				(p_stream == audio_stream_idx && frame_time < 0);
		if (frame->data[0] && !is_too_early) {
			const std::lock_guard lock(queue_mutex);
			r_frames.push_back({ frame_time, std::move(frame) });
		}
	}
}

// Playing.

void VideoStreamPlaybackFFmpeg::stop() {
	playing = false;
	// At the start no thread runs and nothing was read, so the open file can be used as it is.
	if (!is_at_start) {
		set_file(file);
	}
	time = 0;
}

void VideoStreamPlaybackFFmpeg::play() {
	if (!playing && opened && !is_at_start) {
		// The film has ended by itself.
		stop();
	}
	const bool can_start = !playing && opened;
	if (playing) {
		stop();
	}
	time = 0;
	playing = true;
	// Without a thread the next update finds the end.
	if (can_start) {
		// All flags are set before the thread exists, so no lock is needed. With running still
		// false it would return at once, and with exited still true update would end the film
		// before its first picture.
		is_at_start = false;
		running = true;
		exited = false;
		decode_thread.start([](void *p_self) { static_cast<VideoStreamPlaybackFFmpeg *>(p_self)->_decode(); }, this);
	}
}

void VideoStreamPlaybackFFmpeg::seek(float p_time) {
	// Written this way round, the test also turns away NaN.
	if (!(p_time >= 0) || !opened) {
		return;
	}
	std::unique_lock lock(queue_mutex);
	// Keeps the thread from beginning another step, while the wait lets the present one finish.
	// Without a thread decoding is false and the wait ends at once.
	seeking = true;
	decode_cond.wait(lock, [this] { return !decoding; });
	constexpr float MAX_TIME = 1e12f;
	// The cap keeps the product at about 1e18, which fits in 64 bits. The film's own start is
	// added: 10 s with a start_time of 1.4 seeks to 11400000. The seek lands at or before that,
	// and seek_time then drops what comes too early.
	const int64_t target = int64_t(MIN(p_time, MAX_TIME) * AV_TIME_BASE) + int64_t(start_time * AV_TIME_BASE);
	const int ret = av::av_seek_frame(hvk_pFormatCtx, -1, target, AVSEEK_FLAG_BACKWARD);
	if (ret >= 0) {
		// Else frames from before would follow.
		av::avcodec_flush_buffers(hvk_pCodecCtxVideo);
		if (hvk_pCodecCtxAudio) {
			av::avcodec_flush_buffers(hvk_pCodecCtxAudio);
		}
		time = p_time;
		audio_next_time = p_time;
		video_next_time = p_time;
		seek_time = p_time;
		audio_frames.clear();
		video_frames.clear();
		video_packets.clear();
		read_result = 0;
		is_at_start = false;
		// While playing, this wakes a thread that had already reached the end. Otherwise it goes
		// on sleeping.
		exited = !playing;
	}
	seeking = false;
	lock.unlock();
	decode_cond.notify_all();
	FAIL_IF(ret < 0, "FFmpeg seek video frame failed!");
}

AVFramePtr VideoStreamPlaybackFFmpeg::_take_frame(FrameQueue &r_frames, double &r_time) {
	AVFramePtr frame;
	{
		const std::lock_guard lock(queue_mutex);
		// r_time keeps its value when nothing waits, so update asks again next time.
		if (r_frames.empty()) {
			return frame;
		}
		r_time = r_frames.front().time;
		frame = std::move(r_frames.front().frame);
		r_frames.pop_front();
	}
	decode_cond.notify_all();
	return frame;
}

void VideoStreamPlaybackFFmpeg::update(float p_delta) {
	if (!playing || paused) {
		return;
	}
	time += p_delta;
	while (time >= audio_next_time) {
		// Sound is taken even without a mix_callback, else a full audio queue would stop the
		// reading and with it the pictures.
		const AVFramePtr frame = _take_frame(audio_frames, audio_next_time);
		if (!frame) {
			break;
		}
		const double end = audio_next_time + double(frame->nb_samples) / frame->sample_rate;
		if (mix_callback && !_is_sound_too_late(end)) {
			_hand_over_audio(*frame);
			sound_end = end;
		}
	}
	// A game that shows fewer pictures than the film has leaves some out. Else they would fall behind, and the sound wait for them.
	AVFramePtr picture;
	// Ends with the first picture later than the clock: at 0.50, with 0.48 and 0.52 waiting, both
	// are taken and 0.52 is shown.
	while (time >= video_next_time) {
		AVFramePtr frame = _take_frame(video_frames, video_next_time);
		if (!frame) {
			break;
		}
		picture = std::move(frame);
	}
	const bool has_picture = picture && _convert_picture(*picture);
	{
		const std::lock_guard lock(queue_mutex);
		// The film is over only when the thread has no more to give and no picture waits.
		playing = !exited || !video_frames.empty();
	}
	if (has_picture) {
		_show_pixels();
	}
}

// Sound: one channel of samples between -1 and 1.

void VideoStreamPlaybackFFmpeg::_hand_over_audio(const AVFrame &p_frame) {
	// The first plane already holds the left channel as floats at the right rate, so it's passed
	// on without a copy.
	if (p_frame.format == AV_SAMPLE_FMT_FLTP && p_frame.sample_rate == sample_rate) {
		mix_callback(mix_udata, reinterpret_cast<const float *>(p_frame.data[0]), p_frame.nb_samples);
		return;
	}
	const int count = hvk_audio_resampling(p_frame);
	if (count > 0) {
		mix_callback(mix_udata, audio_buffer.data(), count);
	}
}

int VideoStreamPlaybackFFmpeg::hvk_audio_resampling(const AVFrame &p_frame) {
	const int src_nb_samples = p_frame.nb_samples;
	FAIL_IF_V(src_nb_samples <= 0, -1, "src_nb_samples error!");
	const AVSampleFormat format = AVSampleFormat(p_frame.format);
	// Of these the left channel is taken as it is, all others are mixed.
	const bool is_left_taken = format == AV_SAMPLE_FMT_FLTP || format == AV_SAMPLE_FMT_S16P;
	const int frame_channels = is_left_taken ? 1 : p_frame.ch_layout.nb_channels;
	// The resampler carries samples over from one frame to the next, so it's kept until the source
	// changes.
	if (!swr_ctx || format != resampled_format || frame_channels != resampled_channels || p_frame.sample_rate != resampled_rate) {
		av::swr_free(&swr_ctx);
		AVChannelLayout source, target;
		av::av_channel_layout_default(&source, frame_channels);
		av::av_channel_layout_default(&target, is_left_taken || format == AV_SAMPLE_FMT_S16 ? 1 : 2);
		av::swr_alloc_set_opts2(&swr_ctx, &target, AV_SAMPLE_FMT_FLTP, sample_rate, &source, format, p_frame.sample_rate, 0, nullptr);
		FAIL_IF_V(!swr_ctx, -1, "swr_alloc error!");
		const int ret = av::swr_init(swr_ctx);
		if (ret < 0) {
			// Without this the next frame would find a context that was never made ready.
			av::swr_free(&swr_ctx);
		}
		FAIL_IF_V(ret < 0, -1, "swr_init初始化失败！");
		resampled_format = format;
		resampled_channels = frame_channels;
		resampled_rate = p_frame.sample_rate;
	}
	const int capacity = av::swr_get_out_samples(swr_ctx, src_nb_samples);
	FAIL_IF_V(capacity <= 0, -1, "av_samples_get_buffer_size error! ");
	// The buffers only grow, so their size says nothing about the samples in them; the returned
	// count does. A second output channel, if there is one, goes to unused_buffer.
	audio_buffer.resize(MAX(audio_buffer.size(), size_t(capacity)));
	unused_buffer.resize(audio_buffer.size());
	uint8_t *planes[] = { reinterpret_cast<uint8_t *>(audio_buffer.data()), reinterpret_cast<uint8_t *>(unused_buffer.data()) };
	const int ret = av::swr_convert(swr_ctx, planes, capacity, const_cast<const uint8_t **>(p_frame.extended_data), src_nb_samples);
	FAIL_IF_V(ret <= 0, -1, "swr_convert error! ");
	return ret;
}

// Pictures.

// Whether black and white are 0 and 255, not 16 and 235. What isn't luma and colour gets the narrow range when it is made that.
static bool _has_full_range(const AVFrame &p_frame) {
	switch (p_frame.format) {
		case AV_PIX_FMT_YUVJ420P:
		case AV_PIX_FMT_YUVJ422P:
		case AV_PIX_FMT_YUVJ444P:
		case AV_PIX_FMT_YUVJ440P: return true;
	}
	const AVPixFmtDescriptor *format = av::av_pix_fmt_desc_get(AVPixelFormat(p_frame.format));
	return p_frame.color_range == AVCOL_RANGE_JPEG && format && format->nb_components >= 3 && !(format->flags & AV_PIX_FMT_FLAG_RGB);
}

static void _narrow_range(const AVFrame &p_frame) {
	for (int plane = 0; plane < 3; ++plane) {
		uint8_t values[256];
		for (int i = 0; i < 256; ++i) {
			// Brightness 0 becomes 16 and 255 becomes 235; colour keeps its middle at 128 and goes
			// from 16 to 240. The pixels are changed in place, so this must get scaled_frame, not
			// a picture the decoder may still refer to.
			values[i] = uint8_t(std::lround(plane == 0 ? 16 + i * 219 / 255.0 : 128 + (i - 128) * 224 / 255.0));
		}
		const int shift = plane > 0;
		// The colour planes have half the size, rounded up: 5 rows of brightness go with 3 of
		// colour.
		for (int y = 0; y < (p_frame.height + shift) >> shift; ++y) {
			uint8_t *row = p_frame.data[plane] + ptrdiff_t(y) * p_frame.linesize[plane];
			std::transform(row, row + ((p_frame.width + shift) >> shift), row, [&values](uint8_t p_value) { return values[p_value]; });
		}
	}
}

bool VideoStreamPlaybackFFmpeg::_convert_picture(const AVFrame &p_frame) {
	const bool has_full_range = _has_full_range(p_frame);
	// Such a picture needs no copy. The colour planes must have equal line sizes because
	// YuvPicture has only one for both.
	const bool is_plain = p_frame.format == AV_PIX_FMT_YUV420P && !has_full_range && p_frame.width == width && p_frame.height == height &&
			p_frame.linesize[1] == p_frame.linesize[2];
	const AVFrame *frame = is_plain ? &p_frame : _scale_picture(p_frame);
	if (frame && has_full_range) {
		_narrow_range(*frame);
	}
	uint8_t *pixels = frame ? _get_pixels() : nullptr;
	if (!pixels) {
		return false;
	}
	const YuvPicture picture = { frame->data[0], frame->data[1], frame->data[2], width, height, frame->linesize[0], frame->linesize[1] };
	yuv420_to_rgba(pixels, picture, ptrdiff_t(width) * 4);
	return true;
}

// A film may change the size and the format of its pictures as it goes on.
const AVFrame *VideoStreamPlaybackFFmpeg::_scale_picture(const AVFrame &p_frame) {
	// The full-range formats are passed off as their plain twins, so that the scaler leaves the
	// range alone. Else it would be narrowed here and again by _narrow_range.
	AVPixelFormat format = AVPixelFormat(p_frame.format);
	switch (format) {
		case AV_PIX_FMT_YUVJ420P: format = AV_PIX_FMT_YUV420P; break;
		case AV_PIX_FMT_YUVJ422P: format = AV_PIX_FMT_YUV422P; break;
		case AV_PIX_FMT_YUVJ444P: format = AV_PIX_FMT_YUV444P; break;
		case AV_PIX_FMT_YUVJ440P: format = AV_PIX_FMT_YUV440P; break;
		default: break;
	}
	// Gives back the same scaler while nothing has changed; otherwise it frees the old one, so the
	// result must replace the pointer.
	scaler = av::sws_getCachedContext(
			scaler, p_frame.width, p_frame.height, format, width, height, AV_PIX_FMT_YUV420P, SWS_BICUBIC, nullptr, nullptr, nullptr);
	if (!scaler) {
		return nullptr;
	}
	if (!scaled_frame || scaled_frame->width != width || scaled_frame->height != height) {
		scaled_frame.reset(av::av_frame_alloc());
		if (!scaled_frame) {
			return nullptr;
		}
		scaled_frame->format = AV_PIX_FMT_YUV420P;
		scaled_frame->width = width;
		scaled_frame->height = height;
		if (av::av_frame_get_buffer(scaled_frame.get(), 0) < 0) {
			// Else the next call would find a frame of the right size but without memory.
			scaled_frame.reset();
			return nullptr;
		}
	}
	const int rows = av::sws_scale(scaler, p_frame.data, p_frame.linesize, 0, p_frame.height, scaled_frame->data, scaled_frame->linesize);
	return rows > 0 ? scaled_frame.get() : nullptr;
}
