// The libraries that read and decode films. They need a hundred others, which take longer to load than the player itself,
// so all of them come with the first film. Their functions lie in the namespace `av`: av::av_read_frame(context, packet).
#pragma once

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
#include <libavutil/pixdesc.h>
#include <libswresample/swresample.h>
#include <libswscale/swscale.h>
}

// clang-format off
#define AV_FUNCTIONS(X) \
	X(avutil, av_channel_layout_default) X(avutil, av_frame_alloc) X(avutil, av_frame_free) X(avutil, av_frame_get_buffer) \
	X(avutil, av_free) X(avutil, av_freep) X(avutil, av_log_set_level) X(avutil, av_malloc) X(avutil, av_pix_fmt_desc_get) \
	X(avutil, av_strdup) \
	X(avcodec, av_packet_alloc) X(avcodec, av_packet_free) X(avcodec, av_packet_unref) X(avcodec, avcodec_alloc_context3) \
	X(avcodec, avcodec_find_decoder) X(avcodec, avcodec_flush_buffers) X(avcodec, avcodec_free_context) X(avcodec, avcodec_open2) \
	X(avcodec, avcodec_parameters_to_context) X(avcodec, avcodec_receive_frame) X(avcodec, avcodec_send_packet) \
	X(avformat, av_find_input_format) X(avformat, av_read_frame) X(avformat, av_seek_frame) X(avformat, avformat_alloc_context) \
	X(avformat, avformat_close_input) X(avformat, avformat_find_stream_info) X(avformat, avformat_open_input) \
	X(avformat, avio_alloc_context) X(avformat, avio_context_free) \
	X(swresample, swr_alloc_set_opts2) X(swresample, swr_convert) X(swresample, swr_free) X(swresample, swr_get_out_samples) \
	X(swresample, swr_init) \
	X(swscale, sws_freeContext) X(swscale, sws_getCachedContext) X(swscale, sws_scale)
// clang-format on

namespace av {

#define AV_DECLARE(m_library, m_name) extern decltype(&::m_name) m_name;
AV_FUNCTIONS(AV_DECLARE)
#undef AV_DECLARE

// False, with a report, when a library is missing: none of the functions may be called then. For any thread.
bool load();

} // namespace av
