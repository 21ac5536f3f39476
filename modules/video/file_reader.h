// Lets libavformat read a file of the engine, wherever it lies.
//
//	AVIOContext *reader = create_file_reader(file);
//	AVFormatContext *context = av::avformat_alloc_context();
//	read_only_from(context, reader);
//
// Some formats name other files and addresses to go on with. These are never opened: a film is its own file and nothing else.
#pragma once

#include "core/files/file_access.h"
#include "modules/video/film_libraries.h"

#include <memory>

// Loads the libraries. Null when one is missing, or when there is no memory. The file must outlive the reader.
AVIOContext *create_file_reader(FileAccess *p_file);
void free_file_reader(AVIOContext *&r_reader);
void read_only_from(AVFormatContext *p_context, AVIOContext *p_reader);

struct AVDeleter {
	void operator()(AVPacket *p_packet) const { av::av_packet_free(&p_packet); }
	void operator()(AVFrame *p_frame) const { av::av_frame_free(&p_frame); }
};
using AVPacketPtr = std::unique_ptr<AVPacket, AVDeleter>;
using AVFramePtr = std::unique_ptr<AVFrame, AVDeleter>;
