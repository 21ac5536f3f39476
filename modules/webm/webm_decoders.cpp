/*
 * Turns packets into planar pictures with libvpx and into interleaved float samples with libvorbis
 * or libopus. Each constructor sets up its library from the demuxer's codec parameters, and
 * nothing may be decoded unless `is_open` then says so. For pictures, `decode` takes a packet and
 * `get_image` fetches the result; for sound, one call does both, and `reset` belongs to a seek.
 */
#include "modules/webm/webm_decoders.h"

#include <vpx/vp8dx.h>

// Pictures.

WebMVideoDecoder::WebMVideoDecoder(const WebMDemuxer &p_demuxer, int p_threads) {
	const AVCodecParameters *track = p_demuxer.get_video();
	if (!track) {
		return;
	}
	const vpx_codec_dec_cfg_t configuration = { unsigned(CLAMP(p_threads, 1, 8)), 0, 0 };
	vpx_codec_iface_t *codec = track->codec_id == AV_CODEC_ID_VP8 ? vpx_codec_vp8_dx() : vpx_codec_vp9_dx();
	opened = vpx_codec_dec_init(&ctx, codec, &configuration, 0) == VPX_CODEC_OK;
}

WebMVideoDecoder::~WebMVideoDecoder() {
	if (opened) {
		vpx_codec_destroy(&ctx);
	}
}

bool WebMVideoDecoder::decode(const WebMFrameBuffer &p_frame) {
	// Starts over, so that `get_image` yields this packet's pictures from the first.
	iter = nullptr;
	return vpx_codec_decode(&ctx, p_frame.packet->data, unsigned(p_frame.packet->size), nullptr, 0) == VPX_CODEC_OK;
}

WebMVideoDecoder::Result WebMVideoDecoder::get_image(WebMImage &r_image) {
	const vpx_image_t *image = vpx_codec_get_frame(&ctx, &iter);
	if (!image) {
		return RESULT_NONE;
	}
	if (image->cs != VPX_CS_UNKNOWN) {
		last_space = image->cs;
	}
	if (!(image->fmt & VPX_IMG_FMT_PLANAR) || (image->fmt & (VPX_IMG_FMT_HAS_ALPHA | VPX_IMG_FMT_HIGHBITDEPTH)) || image->bit_depth > 8) {
		return RESULT_UNSUPPORTED;
	}
	r_image.w = int(image->d_w);
	r_image.h = int(image->d_h);
	r_image.cs = last_space;
	r_image.chroma_shift_w = int(image->x_chroma_shift);
	r_image.chroma_shift_h = int(image->y_chroma_shift);
	// The library names the planes, so those of formats with red first are right, too.
	constexpr int PLANES[] = { VPX_PLANE_Y, VPX_PLANE_U, VPX_PLANE_V };
	for (int i = 0; i < 3; ++i) {
		r_image.planes[i] = image->planes[PLANES[i]];
		r_image.line_sizes[i] = image->stride[PLANES[i]];
		// `r_image` is partly filled by now, so it counts only with `RESULT_PICTURE`.
		if (r_image.line_sizes[i] == 0) {
			return RESULT_NONE;
		}
	}
	return RESULT_PICTURE;
}

// Sound.

WebMAudioDecoder::WebMAudioDecoder(const WebMDemuxer &p_demuxer) {
	const AVCodecParameters *track = p_demuxer.get_audio();
	if (!track || track->ch_layout.nb_channels <= 0) {
		return;
	}
	channels = track->ch_layout.nb_channels;
	if (track->codec_id == AV_CODEC_ID_VORBIS) {
		vorbis = std::make_unique<Vorbis>();
		if (!vorbis->open(*track)) {
			vorbis.reset();
		}
		// Half of the longest block.
		num_samples = 4096;
	} else {
		opus = opus_decoder_create(track->sample_rate, channels, nullptr);
		// An Opus packet lasts 0.12 s at most, which is 5760 frames at 48000 Hz. Adding a half
		// rounds, since the cast cuts off.
		num_samples = int(track->sample_rate * 0.12 + 0.5);
	}
}

WebMAudioDecoder::Vorbis::~Vorbis() {
	// Undone in reverse, as the block refers to the state and the state to `info`. The flags tell
	// how far `open` got.
	if (has_block) {
		vorbis_block_clear(&block);
	}
	if (has_dsp_state) {
		vorbis_dsp_clear(&dsp_state);
	}
	vorbis_info_clear(&info);
}

// The three headers follow the sizes of the first two, which are sums of bytes up to one that isn't 255.
bool WebMAudioDecoder::Vorbis::open(const AVCodecParameters &p_track) {
	uint8_t *data = p_track.extradata;
	int left = p_track.extradata_size;
	if (left <= 2 || *data != 2) {
		return false;
	}
	++data;
	--left;
	int64_t sizes[3] = {};
	for (int i = 0; i < 2; ++i) {
		int byte;
		// A size of 300 is written as 255 and 45, and one of 255 needs a 0 after it. The third
		// header gets what remains.
		do {
			if (left == 0) {
				return false;
			}
			byte = *data++;
			--left;
			sizes[i] += byte;
		} while (byte == 255);
	}
	sizes[2] = left - sizes[0] - sizes[1];
	if (sizes[2] < 0) {
		return false;
	}

	vorbis_comment comment;
	vorbis_comment_init(&comment);
	bool is_good = true;
	for (int i = 0; i < 3 && is_good; ++i) {
		ogg_packet header = {};
		header.packet = data;
		header.bytes = long(sizes[i]);
		header.b_o_s = i == 0;
		// The count goes on in `decode`, so the first packet of sound gets number 3.
		header.packetno = packet_count++;
		is_good = vorbis_synthesis_headerin(&info, &comment, &header) == 0;
		data += sizes[i];
	}
	vorbis_comment_clear(&comment);
	// `decode` reads as many planes as the track has channels, and the playback uses the track's
	// rate, so the headers must agree with both.
	if (!is_good || info.channels != p_track.ch_layout.nb_channels || info.rate != p_track.sample_rate) {
		return false;
	}
	has_dsp_state = vorbis_synthesis_init(&dsp_state, &info) == 0;
	has_block = has_dsp_state && vorbis_block_init(&dsp_state, &block) == 0;
	return has_block;
}

bool WebMAudioDecoder::decode(const WebMFrameBuffer &p_frame, float *r_samples, int &r_frames) {
	if (opus) {
		// On failure this is a negative error code, not a count.
		r_frames = opus_decode_float(opus, p_frame.packet->data, p_frame.packet->size, r_samples, num_samples, 0);
		return r_frames >= 0;
	}
	r_frames = 0;
	ogg_packet packet = {};
	packet.packet = p_frame.packet->data;
	packet.bytes = p_frame.packet->size;
	packet.packetno = vorbis->packet_count++;
	packet.granulepos = -1;
	if (vorbis_synthesis(&vorbis->block, &packet) != 0 || vorbis_synthesis_blockin(&vorbis->dsp_state, &vorbis->block) != 0) {
		return false;
	}
	float **planes;
	// Ends when the library has nothing left or the buffer is full, as `MIN` then gives 0. The
	// first packet after the start or a reset yields no sound.
	while (const int count = MIN(vorbis_synthesis_pcmout(&vorbis->dsp_state, &planes), num_samples - r_frames)) {
		float *samples = r_samples + size_t(r_frames) * channels;
		for (int i = 0; i < count; ++i) {
			for (int channel = 0; channel < channels; ++channel) {
				*samples++ = planes[channel][i];
			}
		}
		vorbis_synthesis_read(&vorbis->dsp_state, count);
		r_frames += count;
	}
	return true;
}

// Keeps the Vorbis headers, so decoding can go on without opening again.
void WebMAudioDecoder::reset() {
	if (vorbis) {
		vorbis_synthesis_restart(&vorbis->dsp_state);
	} else {
		opus_decoder_ctl(opus, OPUS_RESET_STATE);
	}
}
