// GIF files.
#include "core/files/file_access_memory.h"
#include "modules/gif/image_frames_loader_gif.h"
#include "tests/fuzz/fuzz.h"

using namespace std::string_view_literals;

void make_seeds() {
	add_seed("GIF89a\2\0\2\0\x81\0\0\xff\0\0\0\xff\0\0\0\xff\xff\xff\xff!\xf9\4\x0d\1\0\1\0,\0\0\0\0\2\0\2\0\0\2\3\x44\x02\5\0"
			 ",\1\0\0\0\1\0\1\0\0\2\2\x4c\1\0;"sv);
	add_seed("GIF87a\3\0\3\0\0\0\0!\xfe\2hi\0,\0\0\0\0\2\0\2\0\xc0\0\0\0\xff\xff\xff\2\3\x44\x02\5\0;"sv);
}

void read_input(const uint8_t *p_data, int p_size) {
	FileAccessMemory file;
	// The loader gets the bytes straight from memory; no path or InputFile is involved.
	file.open_custom(p_data, p_size);
	const Ref<ImageFrames> frames(memnew(ImageFrames));
	const Error err = ImageFramesLoaderGIF().load_image_frames(frames, &file, 0);
	expect(err != OK || frames->get_frame_count() > 0);
	// Runs after a failed load too: frames that were read before the error must also hold pixels.
	// Success with no frames at all is already ruled out above.
	for (int i = 0; i < frames->get_frame_count(); ++i) {
		expect(!frames->get_frame_image(i)->is_empty());
	}
}
