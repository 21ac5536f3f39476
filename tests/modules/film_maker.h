// Encodes films. Frame i of the picture is one grey, 40 + 8 i, and the sound is silent for 0.2 s and loud after that.
//
//	FilmMaker({ .video = "libvpx", .audio = "libvorbis", .width = 33 }).write(dir.native("film.webm"));
#pragma once

#include "core/text/ustring.h"

#include <cmath>
#include <memory>
#include <string>
#include <vector>

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
#include <libavutil/opt.h>
#include <libavutil/pixdesc.h>
}

struct Film {
	// Names of encoders; null for none.
	const char *video = nullptr;
	const char *audio = nullptr;
	int width = 32;
	int height = 16;
	int frames = 20;
	int frame_rate = 25;
	int sample_rate = 48000;
	int channels = 2;
	int audio_tracks = 1;
	AVPixelFormat pixel_format = AV_PIX_FMT_YUV420P;
	// Key frames come this often.
	int key_interval = 5;
	// Patterns that move instead of one grey.
	bool is_busy = false;

	// In seconds: 20 frames at 25 per second give 0.8. The sound is made to last as long.
	double get_length() const { return double(frames) / frame_rate; }
};

// Does its work in write(), which sets up the tracks, encodes them in turns and releases
// everything again. Any failure ends the program through CRASH_IF with the name of the step.
class FilmMaker {
	struct Track {
		AVCodecContext *codec = nullptr;
		AVStream *stream = nullptr;
		// Where the next frame begins, in units of the codec's time base: pictures for video,
		// samples for sound.
		int64_t next = 0;
		// Each has its own pitch, in Hz.
		double pitch = 0;
		bool is_done = false;
	};

	const Film film;
	AVFormatContext *context = nullptr;
	std::vector<Track> tracks;

	// FFmpeg reports errors as negative numbers; zero and above is success.
	static void _check(int p_result, const char *p_what) { CRASH_IF(p_result < 0, p_what); }

	void _add_track(const char *p_encoder) {
		const AVCodec *encoder = avcodec_find_encoder_by_name(p_encoder);
		CRASH_IF(!encoder, p_encoder);
		Track track;
		track.codec = avcodec_alloc_context3(encoder);
		AVCodecContext *codec = track.codec;
		if (encoder->type == AVMEDIA_TYPE_VIDEO) {
			codec->width = film.width;
			codec->height = film.height;
			codec->pix_fmt = film.pixel_format;
			codec->time_base = { 1, film.frame_rate };
			codec->framerate = { film.frame_rate, 1 };
			codec->gop_size = film.key_interval;
			codec->bit_rate = 400000;
		} else {
			codec->sample_rate = film.sample_rate;
			// The first format that the encoder lists, which is why _fill_sound has to cope with
			// several.
			codec->sample_fmt = encoder->sample_fmts[0];
			codec->time_base = { 1, film.sample_rate };
			codec->bit_rate = 64000 * film.channels;
			av_channel_layout_default(&codec->ch_layout, film.channels);
			// Counts the tracks added before this one: behind a video track, the first sound gets
			// 440 Hz and the second 880.
			track.pitch = 440 * double(tracks.size());
		}
		// Such containers keep the codec's headers in one place instead of in the packets. The
		// encoder has to know this before it is opened.
		if (context->oformat->flags & AVFMT_GLOBALHEADER) {
			codec->flags |= AV_CODEC_FLAG_GLOBAL_HEADER;
		}
		// Lets encoders open that FFmpeg marks as experimental.
		codec->strict_std_compliance = FF_COMPLIANCE_EXPERIMENTAL;
		// Options that an encoder does not know stay in the dictionary and are no error, so the
		// same two can be offered to every encoder. What is left is freed below.
		AVDictionary *options = nullptr;
		av_dict_set(&options, "cpu-used", "8", 0);
		av_dict_set(&options, "lag-in-frames", "0", 0);
		_check(avcodec_open2(codec, encoder, &options), p_encoder);
		av_dict_free(&options);
		track.stream = avformat_new_stream(context, nullptr);
		track.stream->time_base = codec->time_base;
		// Has to follow the opening, which fills in the codec's headers that are copied here.
		_check(avcodec_parameters_from_context(track.stream->codecpar, codec), p_encoder);
		tracks.push_back(track);
	}

	static void _fill_picture(AVFrame *p_frame, int p_gray) {
		if (p_frame->format == AV_PIX_FMT_YUVJ420P) {
			// The same grey, in the full range.
			p_gray = (p_gray - 16) * 255 / 219;
		}
		int shift_x, shift_y;
		av_pix_fmt_get_chroma_sub_sample(AVPixelFormat(p_frame->format), &shift_x, &shift_y);
		for (int plane = 0; plane < 3; ++plane) {
			// Rounds up, so that a picture with 33 rows has 17 rows of colour and not 16.
			const int rows = plane == 0 ? p_frame->height : AV_CEIL_RSHIFT(p_frame->height, shift_y);
			// 128 is neutral in the colour planes. Whole lines are filled, including the padding
			// at their ends.
			memset(p_frame->data[plane], plane == 0 ? p_gray : 128, size_t(p_frame->linesize[plane]) * rows);
		}
	}

	// Halves the colour planes in both directions whatever the format is, so it needs one with
	// 4:2:0 sampling and 8 bits, such as the default.
	static void _fill_with_patterns(AVFrame *p_frame, int p_index) {
		for (int plane = 0; plane < 3; ++plane) {
			const int shift = plane == 0 ? 0 : 1;
			for (int y = 0; y < AV_CEIL_RSHIFT(p_frame->height, shift); ++y) {
				for (int x = 0; x < AV_CEIL_RSHIFT(p_frame->width, shift); ++x) {
					const double wave = std::sin((x + p_index * 3) * 0.05 * (plane + 1)) + std::cos((y - p_index * 2) * 0.07 + x * 0.01);
					// The wave lies between -2 and 2, which gives 48 to 208, and the texture adds
					// at most 15, so the sum fits into a byte.
					p_frame->data[plane][y * p_frame->linesize[plane] + x] = uint8_t(128 + 40 * wave + (x * 7 ^ y * 13) % 16);
				}
			}
		}
	}

	void _fill_sound(AVFrame *p_frame, const Track &p_track) const {
		const AVSampleFormat format = AVSampleFormat(p_frame->format);
		for (int i = 0; i < p_frame->nb_samples; ++i) {
			// Time counts from the start of the track, so the tone runs on without a jump from one
			// frame to the next.
			const double seconds = double(p_track.next + i) / film.sample_rate;
			const double value = seconds < 0.2 ? 0 : 0.5 * std::sin(seconds * p_track.pitch * 2 * 3.14159265358979);
			for (int channel = 0; channel < film.channels; ++channel) {
				const bool is_planar = av_sample_fmt_is_planar(format);
				uint8_t *plane = p_frame->extended_data[is_planar ? channel : 0];
				// Planar formats have a plane for each channel; the others mix the channels in
				// one. In stereo, sample 3 of channel 1 is then at 3 * 2 + 1 = 7.
				const int index = is_planar ? i : i * film.channels + channel;
				switch (av_get_packed_sample_fmt(format)) {
					case AV_SAMPLE_FMT_FLT: reinterpret_cast<float *>(plane)[index] = float(value); break;
					case AV_SAMPLE_FMT_S16: reinterpret_cast<int16_t *>(plane)[index] = int16_t(value * 32767); break;
					case AV_SAMPLE_FMT_S32: reinterpret_cast<int32_t *>(plane)[index] = int32_t(value * 2147483647); break;
					default: CRASH_NOW();
				}
			}
		}
	}

	// Sends one frame, or the end of the track, and writes whatever packets the encoder has ready,
	// which may be none or several.
	void _encode(Track &r_track) {
		AVCodecContext *codec = r_track.codec;
		const bool is_video = codec->codec_type == AVMEDIA_TYPE_VIDEO;
		AVFrame *frame = nullptr;
		// By default that is 20 pictures, or 0.8 s * 48000 = 38400 samples. Sound is sent in whole
		// frames and may run over: with 1024 samples each it takes 38 frames, or 38912 samples.
		if (r_track.next < (is_video ? film.frames : int64_t(film.get_length() * film.sample_rate))) {
			frame = av_frame_alloc();
			frame->pts = r_track.next;
			if (is_video) {
				frame->format = codec->pix_fmt;
				frame->width = film.width;
				frame->height = film.height;
				_check(av_frame_get_buffer(frame, 0), "picture");
				if (film.is_busy) {
					_fill_with_patterns(frame, int(r_track.next));
				} else {
					// The grey fits into a byte up to frame 26, which gets 248.
					_fill_picture(frame, 40 + 8 * int(r_track.next));
				}
				++r_track.next;
			} else {
				frame->format = codec->sample_fmt;
				// Encoders that take any number of samples, such as those for PCM, report 0.
				frame->nb_samples = codec->frame_size ? codec->frame_size : 1024;
				frame->sample_rate = film.sample_rate;
				av_channel_layout_copy(&frame->ch_layout, &codec->ch_layout);
				_check(av_frame_get_buffer(frame, 0), "sound");
				_fill_sound(frame, r_track);
				r_track.next += frame->nb_samples;
			}
		} else {
			r_track.is_done = true;
		}
		// At the end of a track the frame is null, which tells the encoder to give out what it
		// still holds. That may be sent just once, which is_done ensures.
		_check(avcodec_send_frame(codec, frame), "encode");
		av_frame_free(&frame);
		AVPacket *packet = av_packet_alloc();
		while (avcodec_receive_packet(codec, packet) == 0) {
			packet->stream_index = r_track.stream->index;
			// One picture lasts one unit of the codec's time base, so this has to be set before
			// the times are converted.
			packet->duration = is_video ? 1 : packet->duration;
			// The container may have chosen another time base when its header was written. From
			// 1/25 to 1/1000, picture 3 goes to 120.
			av_packet_rescale_ts(packet, codec->time_base, r_track.stream->time_base);
			// Takes over the contents of the packet and leaves it blank, ready for the next round.
			_check(av_interleaved_write_frame(context, packet), "write");
		}
		av_packet_free(&packet);
	}

public:
	explicit FilmMaker(const Film &p_film) : film(p_film) {}

	void write(const std::string &p_path) {
		av_log_set_level(AV_LOG_QUIET);
		_check(avformat_alloc_output_context2(&context, nullptr, nullptr, p_path.c_str()), "format");
		if (film.video) {
			_add_track(film.video);
		}
		for (int i = 0; i < film.audio_tracks && film.audio; ++i) {
			_add_track(film.audio);
		}
		_check(avio_open(&context->pb, p_path.c_str(), AVIO_FLAG_WRITE), "open");
		// The streams must all exist by now, and their time bases are settled here, before the
		// first packet is written.
		_check(avformat_write_header(context, nullptr), "header");
		while (true) {
			// What is furthest behind comes next.
			Track *next = nullptr;
			// Compares times across different time bases: sound at sample 1024 of 48000 Hz, about
			// 0.021 s, comes before picture 1 at 0.04 s. On a tie the earlier track wins. This
			// keeps the tracks close together in the file.
			for (Track &track : tracks) {
				if (!track.is_done &&
						(!next || av_compare_ts(track.next, track.codec->time_base, next->next, next->codec->time_base) < 0)) {
					next = &track;
				}
			}
			if (!next) {
				break;
			}
			_encode(*next);
		}
		// Also writes the packets still held back for interleaving, so the file must be open until
		// then.
		_check(av_write_trailer(context), "trailer");
		for (Track &track : tracks) {
			avcodec_free_context(&track.codec);
		}
		// With the tracks and the context gone, the same maker can write another file.
		tracks.clear();
		avio_closep(&context->pb);
		avformat_free_context(context);
		context = nullptr;
	}
};
