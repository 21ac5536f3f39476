// The picture files that need no library. The first byte of the input says which.
#include "core/io/file_access_memory.h"
#include "modules/bmp/image_loader_bmp.h"
#include "modules/hdr/image_loader_hdr.h"
#include "modules/tga/image_loader_tga.h"
#include "tests/fuzz/fuzz.h"

using namespace std::string_view_literals;

// The letter in front of each seed matches a case in read_input. The sv suffix keeps the zero
// bytes, at which a plain literal would end.
void make_seeds() {
	add_seed(
			"bBM\x3a\0\0\0\0\0\0\0\x36\0\0\0\x28\0\0\0\1\0\0\0\1\0\0\0\1\0\x18\0\0\0\0\0\4\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\1\2\3\0"sv);
	add_seed("bBM\x46\0\0\0\0\0\0\0\x3e\0\0\0\x28\0\0\0\2\0\0\0\2\0\0\0\1\0\4\0\0\0\0\0\4\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0"
			 "\1\2\3\0\4\5\6\0\x10\0\0\0\1\0\0\0"sv);
	add_seed("t\0\0\2\0\0\0\0\0\0\0\0\0\2\0\1\0\x18\0\1\2\3\4\5\6"sv);
	add_seed("t\0\1\x9\0\0\2\0\x18\0\0\0\0\2\0\2\0\x8\x20\1\2\3\4\5\6\x82\1\0\0"sv);
	add_seed("h#?RADIANCE\nFORMAT=32-bit_rle_rgbe\n\n-Y 1 +X 2\n\1\2\3\x80\4\5\6\x81"sv);
	add_seed("h#?RGBE\n\n-Y 1 +X 8\n\2\2\0\x8\x88\1\x88\2\x88\3\x84\x80\4\x80\x81\x82\x83"sv);
}

// What each loader owes its caller: an image with pixels exactly when it returns OK, and then as
// many bytes as its width, height and format call for. An error that leaves a half-filled image
// behind traps too.
template <typename T>
static void load(FileAccess *p_file) {
	const Ref<Image> image(memnew(Image));
	const Error err = T().load_image(image, p_file, false, 1);
	expect(image->is_empty() == (err != OK));
	if (err == OK) {
		expect(image->get_data().size() == Image::get_image_data_size(image->get_width(), image->get_height(), image->get_format()));
	}
}

void read_input(const uint8_t *p_data, int p_size) {
	if (p_size == 0) {
		return;
	}
	FileAccessMemory file;
	file.open_custom(p_data, p_size);
	// Taking the letter leaves the position at 1, so the loader starts right behind it. Any other
	// letter loads nothing.
	switch (file.get_8()) {
		case 'b': load<ImageLoaderBMP>(&file); break;
		case 't': load<ImageLoaderTGA>(&file); break;
		case 'h': load<ImageLoaderHDR>(&file); break;
	}
}
