/*
 * Connects the PNG functions of `PNGDriverCommon` to the image loader interface and to the static
 * hooks of `Image`, which the constructor sets. Files are read whole into memory before they are
 * decoded. Packed images are PNG bytes behind a four-byte tag: packing writes the tag first and
 * lets the encoder append to it, and unpacking checks the tag and decodes what follows.
 */
#include "drivers/png/image_loader_png.h"

#include "drivers/png/png_driver_common.h"

// In front of packed images.
static constexpr uint8_t TAG[4] = { 'P', 'N', 'G', ' ' };

ImageLoaderPNG::ImageLoaderPNG() {
	Image::_png_mem_loader_func = load_mem_png;
	Image::lossless_unpacker = lossless_unpack_png;
	Image::lossless_packer = lossless_pack_png;
}

Error ImageLoaderPNG::load_image(const Ref<Image> &p_image, FileAccess *p_file, bool p_force_linear, float p_scale) {
	PoolVector<uint8_t> bytes;
	const Error err = read_rest(p_file, bytes);
	if (err != OK) {
		return err;
	}
	const PoolVector<uint8_t>::Read r = bytes.read();
	return PNGDriverCommon::png_to_image(r.ptr(), r.size(), p_force_linear, p_image);
}

void ImageLoaderPNG::get_recognized_extensions(List<String> *p_extensions) const { p_extensions->push_back("png"); }

Ref<Image> ImageLoaderPNG::load_mem_png(const uint8_t *p_png, int p_size) {
	const Ref<Image> image(memnew(Image));
	const Error err = PNGDriverCommon::png_to_image(p_png, p_size, false, image);
	FAIL_IF_V(err, Ref<Image>());
	return image;
}

PoolVector<uint8_t> ImageLoaderPNG::lossless_pack_png(const Ref<Image> &p_image) {
	PoolVector<uint8_t> packed;
	for (const uint8_t byte : TAG) {
		packed.push_back(byte);
	}
	if (PNGDriverCommon::image_to_png(p_image, packed) != OK) {
		FAIL_NOW_V(PoolVector<uint8_t>());
	}
	return packed;
}

// Data of exactly 4 bytes passes the length check, so the tag can be compared, and then fails in
// the decoder, which gets 0 bytes.
Ref<Image> ImageLoaderPNG::lossless_unpack_png(const PoolVector<uint8_t> &p_data) {
	const int len = p_data.size();
	FAIL_IF_V(len < 4, Ref<Image>());
	const PoolVector<uint8_t>::Read r = p_data.read();
	FAIL_IF_V(r[0] != 'P' || r[1] != 'N' || r[2] != 'G' || r[3] != ' ', Ref<Image>());
	return load_mem_png(r.ptr() + 4, len - 4);
}
