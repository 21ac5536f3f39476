/*
 * Decodes the input as a PNG once its chunk checksums have been put right, then encodes the
 * picture again. A failed decode must leave the image empty, and a good one must have the right
 * amount of data and be fit for encoding.
 */
#include "drivers/png/png_driver_common.h"
#include "tests/fuzz/fuzz.h"

#include <vector>
#include <zlib.h>

// Chance never finds the checksum of a chunk that it has changed.
static std::vector<uint8_t> mend_checksums(const uint8_t *p_data, size_t p_size) {
	std::vector<uint8_t> bytes(p_data, p_data + p_size);
	const auto read_size = [&](size_t p_at) {
		return size_t(bytes[p_at]) << 24 | size_t(bytes[p_at + 1]) << 16 | size_t(bytes[p_at + 2]) << 8 | bytes[p_at + 3];
	};
	for (size_t at = 8; at + 12 <= bytes.size();) {
		const size_t size = read_size(at);
		// The loop condition guarantees the 12 bytes of length, type and checksum, so this
		// subtraction can't wrap. A chunk that claims more than is left ends the mending.
		if (size > bytes.size() - at - 12) {
			break;
		}
		const uint32_t sum = uint32_t(crc32(0, &bytes[at + 4], uInt(size + 4)));
		// A chunk at 8 with 13 bytes of data is summed over bytes 12 to 28; `at` becomes 33, and
		// the sum goes into 29 to 32, highest byte first.
		at += size + 12;
		for (int i = 0; i < 4; ++i) {
			bytes[at - 1 - i] = uint8_t(sum >> (8 * i));
		}
	}
	return bytes;
}

void make_seeds() {
	for (const Image::Format format : { Image::FORMAT_L8, Image::FORMAT_LA8, Image::FORMAT_RGB8, Image::FORMAT_RGBA8 }) {
		const Ref<Image> image(memnew(Image(5, 3, false, format)));
		image->fill(Color(0.2, 0.4, 0.6, 0.8));
		PoolVector<uint8_t> bytes;
		PNGDriverCommon::image_to_png(image, bytes);
		const PoolVector<uint8_t>::Read r = bytes.read();
		add_seed(std::string_view(reinterpret_cast<const char *>(r.ptr()), r.size()));
	}
}

void read_input(const uint8_t *p_data, int p_size) {
	const std::vector<uint8_t> file = mend_checksums(p_data, p_size);
	const Ref<Image> image(memnew(Image));
	if (PNGDriverCommon::png_to_image(file.data(), int64_t(file.size()), false, image) != OK) {
		expect(image->is_empty());
		return;
	}
	expect(image->get_data().size() == Image::get_image_data_size(image->get_width(), image->get_height(), image->get_format()));
	PoolVector<uint8_t> bytes;
	expect(PNGDriverCommon::image_to_png(image, bytes) == OK);
}
