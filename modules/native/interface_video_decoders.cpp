// Films: how decoders make themselves known and read their files.
#include "core/files/file_access.h"
#include "modules/native/adapters.h"
#include "modules/native/bridges/video_stream_native.h"
#include "modules/native/interface.h"

// Fills the table of C functions through which decoders in libraries make themselves known and
// read a film. The entries are plain function pointers, so the template argument tells which
// module a new decoder goes to. Reading and seeking get the file as an untyped pointer, cast back
// to `FileAccess`; a null one gives -1. A refused seek leaves the position as it was, and an
// unknown whence moves nothing.
static int64_t seek_file(FileAccess &p_file, int64_t p_offset, int p_whence) {
	const int64_t length = int64_t(p_file.get_len());
	const int64_t position = int64_t(p_file.get_position());
	switch (p_whence) {
		case SEEK_SET:
			if (p_offset < 0 || p_offset > length) {
				return -1;
			}
			p_file.seek(uint64_t(p_offset));
			break;
		case SEEK_CUR:
			// The first test keeps the sum below from overflowing. From position 100, an offset of
			// -101 gives -1 and is refused.
			if (p_offset > INT64_MAX - position || position + p_offset < 0) {
				return -1;
			}
			p_file.seek(uint64_t(position + p_offset));
			break;
		case SEEK_END:
			// Offsets count back from the end: with a length of 100, -100 reaches the start and
			// -101 is refused.
			if (p_offset > 0 || p_offset < -length) {
				return -1;
			}
			p_file.seek_end(p_offset);
			break;
		// Players ask for the length this way.
		default: return length;
	}
	return int64_t(p_file.get_position());
}

template <NativeTwin TWIN>
static void add_decoder(const quenra_videodecoder_interface *p_interface) {
	NativeModule *const module = NativeModule::get(TWIN);
	FAIL_NULL(module);
	FAIL_NULL(p_interface);
	module->get_video_decoders()->register_decoder(p_interface);
}

template <NativeTwin TWIN>
static void fill(NativeInterface &r_interface) {
	r_interface.video_decoders.quenra_videodecoder_read_file = [](void *p_file, uint8_t *r_buffer, quenra_int p_size) -> quenra_int {
		return p_file ? static_cast<FileAccess *>(p_file)->get_buffer(r_buffer, p_size) : -1;
	};
	r_interface.video_decoders.quenra_videodecoder_seek_file = [](void *p_file, int64_t p_offset, quenra_int p_whence) -> int64_t {
		return p_file ? seek_file(*static_cast<FileAccess *>(p_file), p_offset, p_whence) : -1;
	};
	r_interface.video_decoders.quenra_videodecoder_add_decoder = add_decoder<TWIN>;
}

void fill_video_decoders(NativeInterface &r_interface, NativeTwin p_twin) { FILL_FOR_TWIN(fill, r_interface, p_twin); }
