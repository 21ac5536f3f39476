/*
 * Connects libavformat's callbacks to a `FileAccess`, which travels as their opaque pointer.
 * `create_file_reader()` has to come first, as it loads the libraries that the other functions
 * call.
 */
#include "modules/video/file_reader.h"

constexpr int BUFFER_SIZE = 0x20000;

static int read_file(void *p_file, uint8_t *r_buffer, int p_size) {
	const int count = static_cast<FileAccess *>(p_file)->get_buffer(r_buffer, p_size);
	// libavformat expects this code at the end of the file, not a count of 0.
	return count > 0 ? count : AVERROR_EOF;
}

static int64_t seek_file(void *p_file, int64_t p_offset, int p_whence) {
	FileAccess *file = static_cast<FileAccess *>(p_file);
	const int64_t length = int64_t(file->get_len());
	int64_t target = p_offset;
	switch (p_whence) {
		case SEEK_SET: break;
		case SEEK_CUR: target += int64_t(file->get_position()); break;
		case SEEK_END: target += length; break;
		// A question about the size only; the position stays.
		case AVSEEK_SIZE: return length;
		default: return -1;
	}
	// The end itself is allowed. In 1000 bytes, -10 from the end leads to 990, while 1 beyond it
	// is refused without moving.
	if (target < 0 || target > length) {
		return -1;
	}
	file->seek(uint64_t(target));
	return target;
}

AVIOContext *create_file_reader(FileAccess *p_file) {
	if (!av::load()) {
		return nullptr;
	}
	// From `av_malloc`, because libavformat may free the buffer and put another in its place.
	uint8_t *buffer = static_cast<uint8_t *>(av::av_malloc(BUFFER_SIZE));
	AVIOContext *reader = buffer ? av::avio_alloc_context(buffer, BUFFER_SIZE, 0, p_file, read_file, nullptr, seek_file) : nullptr;
	if (!reader) {
		av::av_free(buffer);
	}
	return reader;
}

void free_file_reader(AVIOContext *&r_reader) {
	if (r_reader) {
		// For the same reason the buffer is taken from the reader. `avio_context_free` doesn't
		// free it.
		av::av_freep(&r_reader->buffer);
		av::avio_context_free(&r_reader);
	}
}

void read_only_from(AVFormatContext *p_context, AVIOContext *p_reader) {
	p_context->pb = p_reader;
	p_context->io_open = [](AVFormatContext *, AVIOContext **, const char *, int, AVDictionary **) { return AVERROR(EACCES); };
	// Some formats describe a broadcast and would open its ports by themselves. The context frees the text.
	p_context->protocol_whitelist = av::av_strdup("none");
}
