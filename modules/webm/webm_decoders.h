// Decode the frames of a `WebMDemuxer`, each of one track.
#pragma once

#include "modules/webm/webm_demuxer.h"

#include <opus/opus.h>
#include <vorbis/codec.h>
#include <vpx/vpx_decoder.h>

struct WebMImage {
	int w = 0;
	int h = 0;
	vpx_color_space cs = VPX_CS_UNKNOWN;
	// How often the colour is halved across and down.
	int chroma_shift_w = 0;
	int chroma_shift_h = 0;
	// Luma, blue and red; they belong to the decoder until it decodes again.
	const uint8_t *planes[3] = {};
	int line_sizes[3] = {};
};

// VP8 and VP9.
class WebMVideoDecoder {
	vpx_codec_ctx_t ctx = {};
	vpx_codec_iter_t iter = nullptr;
	// The last one that a picture named.
	vpx_color_space last_space = VPX_CS_UNKNOWN;
	bool opened = false;

public:
	enum Result { RESULT_PICTURE, RESULT_NONE, RESULT_UNSUPPORTED };

	WebMVideoDecoder(const WebMDemuxer &p_demuxer, int p_threads);
	~WebMVideoDecoder();
	WebMVideoDecoder(const WebMVideoDecoder &) = delete;
	WebMVideoDecoder &operator=(const WebMVideoDecoder &) = delete;

	bool is_open() const { return opened; }
	bool decode(const WebMFrameBuffer &p_frame);
	Result get_image(WebMImage &r_image);
};

// Vorbis and Opus.
class WebMAudioDecoder {
	struct Vorbis {
		vorbis_info info = {};
		vorbis_dsp_state dsp_state = {};
		vorbis_block block = {};
		int64_t packet_count = 0;
		bool has_dsp_state = false;
		bool has_block = false;

		Vorbis() { vorbis_info_init(&info); }
		~Vorbis();
		bool open(const AVCodecParameters &p_track);
	};

	std::unique_ptr<Vorbis> vorbis;
	OpusDecoder *opus = nullptr;
	// The most that one frame of the file may hold, in frames of sound.
	int num_samples = 0;
	int channels = 0;

public:
	explicit WebMAudioDecoder(const WebMDemuxer &p_demuxer);
	~WebMAudioDecoder() { opus_decoder_destroy(opus); }
	WebMAudioDecoder(const WebMAudioDecoder &) = delete;
	WebMAudioDecoder &operator=(const WebMAudioDecoder &) = delete;

	bool is_open() const { return vorbis || opus; }
	int get_channels() const { return channels; }
	// How many samples the buffer for `decode` needs.
	int get_buffer_size() const { return num_samples * channels; }
	// Writes samples with the channels in turn, and how many frames of them.
	bool decode(const WebMFrameBuffer &p_frame, float *r_samples, int &r_frames);
	// What comes next is from another place.
	void reset();
};
