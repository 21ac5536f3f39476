/*
 * Turns WebP data into an `Image` and back. Loading from a file, loading from memory and unpacking
 * all end in `webp_load_image_from_buffer`, which checks the header's claims before it takes
 * memory and fills the target image only after decoding has succeeded. Packing goes the other way:
 * it brings a copy of the image to plain RGB or RGBA, encodes that and puts the tag in front,
 * which unpacking demands and strips.
 */
#include "modules/webp/image_loader_webp.h"

#include <webp/decode.h>
#include <webp/encode.h>

static constexpr char TAG[] = { 'W', 'E', 'B', 'P' };

// A plain picture of any size can be a few dozen bytes long. What needs more memory than this has to bring a byte for each so many.
static constexpr int64_t FREE_SIZE = 64 << 20;
static constexpr int64_t MAX_EXPANSION = 1 << 17;

ImageLoaderWEBP::ImageLoaderWEBP() {
	Image::_webp_mem_loader_func = _webp_mem_loader_func;
	Image::lossy_packer = _webp_lossy_pack;
	Image::lossy_unpacker = _webp_lossy_unpack;
}

Error ImageLoaderWEBP::webp_load_image_from_buffer(Image *p_image, const uint8_t *p_buffer, int p_buffer_len) {
	FAIL_NULL_V(p_image, ERR_INVALID_PARAMETER);
	WebPBitstreamFeatures features;
	if (WebPGetFeatures(p_buffer, p_buffer_len, &features) != VP8_STATUS_OK) {
		FAIL_NOW_V(ERR_FILE_CORRUPT);
	}
	const int width = features.width, height = features.height;
	FAIL_IF_V(width > Image::MAX_WIDTH || height > Image::MAX_HEIGHT, ERR_FILE_CORRUPT);
	const int pixel_size = features.has_alpha ? 4 : 3;
	// The first factor is widened so that the product is reckoned in 64 bits.
	const int64_t size = int64_t(width) * height * pixel_size;
	// 4096 x 4096 with alpha is exactly 67108864 bytes and passes without a further look. 8000 x
	// 8000 without alpha is 192000000 bytes; divided by 131072 that gives 1464, so a shorter
	// buffer is refused before the memory is taken.
	FAIL_IF_V(
			size > FREE_SIZE && size / MAX_EXPANSION > p_buffer_len, ERR_FILE_CORRUPT, "The WebP image claims a size that can't be right.");

	PoolVector<uint8_t> pixels;
	const Error err = pixels.resize(int(size));
	if (err != OK) {
		return err;
	}
	const auto decode = features.has_alpha ? WebPDecodeRGBAInto : WebPDecodeRGBInto;
	const bool errdec = !decode(p_buffer, p_buffer_len, pixels.write().ptr(), size, width * pixel_size);
	FAIL_IF_V(errdec, ERR_FILE_CORRUPT, "Failed decoding WebP image.");
	p_image->create(width, height, false, features.has_alpha ? Image::FORMAT_RGBA8 : Image::FORMAT_RGB8, pixels);
	return OK;
}

Error ImageLoaderWEBP::load_image(const Ref<Image> &p_image, FileAccess *p_file, bool p_force_linear, float p_scale) {
	PoolVector<uint8_t> src_image;
	const Error err = read_rest(p_file, src_image);
	if (err != OK) {
		return err;
	}
	const int src_image_len = src_image.size();
	FAIL_IF_V(src_image_len == 0, ERR_FILE_CORRUPT);
	return webp_load_image_from_buffer(p_image.ptr(), src_image.read().ptr(), src_image_len);
}

Ref<Image> ImageLoaderWEBP::_webp_mem_loader_func(const uint8_t *p_webp, int p_size) {
	const Ref<Image> image(memnew(Image));
	const Error err = webp_load_image_from_buffer(image.ptr(), p_webp, p_size);
	FAIL_IF_V(err, Ref<Image>());
	return image;
}

PoolVector<uint8_t> ImageLoaderWEBP::_webp_lossy_pack(const Ref<Image> &p_image, float p_quality) {
	FAIL_IF_V(p_image.is_null() || p_image->is_empty(), PoolVector<uint8_t>());
	const Ref<Image> image(memnew(Image));
	// Decompressing and converting happen on this copy, so the caller's image keeps its format.
	image->copy_internals_from(p_image);
	if (image->is_compressed()) {
		image->decompress();
		FAIL_IF_V(image->is_compressed(), PoolVector<uint8_t>());
	}
	// An image without detected alpha is packed as RGB and so comes back as RGB8.
	const bool has_alpha = image->detect_alpha() != Image::ALPHA_NONE;
	image->convert(has_alpha ? Image::FORMAT_RGBA8 : Image::FORMAT_RGB8);

	// 0.7 becomes 70; 1.5 would be 150 and is cut to 100, the top of the encoder's scale.
	const float quality = CLAMP(p_quality * 100, 0.0f, 100.0f);
	uint8_t *encoded = nullptr;
	size_t dst_size;
	{
		const PoolVector<uint8_t> pixels = image->get_data();
		const PoolVector<uint8_t>::Read r = pixels.read();
		const int width = image->get_width(), height = image->get_height();
		dst_size = has_alpha ? WebPEncodeRGBA(r.ptr(), width, height, width * 4, quality, &encoded)
							 : WebPEncodeRGB(r.ptr(), width, height, width * 3, quality, &encoded);
	}
	FAIL_IF_V(dst_size == 0, PoolVector<uint8_t>());
	PoolVector<uint8_t> packed;
	if (packed.resize(int(sizeof(TAG) + dst_size)) == OK) {
		const PoolVector<uint8_t>::Write w = packed.write();
		memcpy(w.ptr(), TAG, sizeof(TAG));
		memcpy(w.ptr() + sizeof(TAG), encoded, dst_size);
	}
	// The encoder allocated this, so it goes back through the library's own function, also when
	// `packed` couldn't grow.
	WebPFree(encoded);
	return packed;
}

Ref<Image> ImageLoaderWEBP::_webp_lossy_unpack(const PoolVector<uint8_t> &p_buffer) {
	const int size = p_buffer.size() - int(sizeof(TAG));
	// Four bytes or fewer hold no data after the tag; leaving here also keeps the comparison below
	// within the buffer.
	FAIL_IF_V(size <= 0, Ref<Image>());
	const PoolVector<uint8_t>::Read r = p_buffer.read();
	FAIL_IF_V(memcmp(r.ptr(), TAG, sizeof(TAG)) != 0, Ref<Image>());
	const Ref<Image> image(memnew(Image));
	const Error err = webp_load_image_from_buffer(image.ptr(), r.ptr() + sizeof(TAG), size);
	FAIL_IF_V(err, Ref<Image>(), "Error unpacking WEBP image.");
	return image;
}
