/*
 * Converts images between plain pixels and blocks of 4 x 4 pixels with the squish library.
 * Compressing chooses a format, brings the image to RGBA8, then fills a new buffer level by level;
 * decompressing goes the other way. get_block_flag() ties the formats of Image to the library's
 * flags, from which the block size follows. Both directions walk the blocks in rows from the top
 * left, and give the image its new data at the very end.
 */
#include "modules/squish/image_compress_squish.h"

#include <squish.h>

// 0 for formats that aren't ours.
static int get_block_flag(Image::Format p_format) {
	switch (p_format) {
		case Image::FORMAT_DXT1: return squish::kDxt1;
		case Image::FORMAT_DXT3: return squish::kDxt3;
		case Image::FORMAT_DXT5: return squish::kDxt5;
		case Image::FORMAT_RGTC_R: return squish::kBc4;
		case Image::FORMAT_RGTC_RG: return squish::kBc5;
		default: return 0;
	}
}

static Image::Format choose_format(Image *p_image, Image::CompressSource p_source) {
	if (p_source == Image::COMPRESS_SOURCE_LAYERED) {
		// What the pixels hold may differ from layer to layer.
		switch (p_image->get_format()) {
			case Image::FORMAT_R8: return Image::FORMAT_RGTC_R;
			case Image::FORMAT_RG8: return Image::FORMAT_RGTC_RG;
			case Image::FORMAT_LA8:
			case Image::FORMAT_RGBA8: return Image::FORMAT_DXT5;
			default: return Image::FORMAT_DXT1;
		}
	}
	if (p_source == Image::COMPRESS_SOURCE_NORMAL) {
		// Two channels are stored for normals, whatever the image holds; the third is dropped.
		return Image::FORMAT_RGTC_RG;
	}
	// The cards decode no sRGB from the formats of one and two channels.
	const bool is_srgb = p_source == Image::COMPRESS_SOURCE_SRGB;
	switch (p_image->get_detected_channels()) {
		case Image::DETECTED_R: return is_srgb ? Image::FORMAT_DXT1 : Image::FORMAT_RGTC_R;
		case Image::DETECTED_RG: return is_srgb ? Image::FORMAT_DXT1 : Image::FORMAT_RGTC_RG;
		case Image::DETECTED_LA:
		case Image::DETECTED_RGBA: return Image::FORMAT_DXT5;
		default: return Image::FORMAT_DXT1;
	}
}

// A block holds 16 pixels, so these are half a byte or one byte for each. A level of 16 x 16 has
// 16 blocks: 128 bytes as DXT1, 256 as DXT5.
static int get_block_bytes(int p_flag) { return p_flag == squish::kDxt1 || p_flag == squish::kBc4 ? 8 : 16; }

static void compress_level(const uint8_t *p_pixels, int p_width, int p_height, int p_flag, int p_fit, uint8_t *r_blocks) {
	// The library shares an image among threads, which costs more than it saves until there are thousands of blocks.
	constexpr int MIN_SHARED_PIXELS = 256 * 256;
	// 256 x 256 pixels are 4096 blocks. Smaller levels are done below, on the calling thread.
	if (p_width * p_height >= MIN_SHARED_PIXELS) {
		squish::CompressImage(p_pixels, p_width, p_height, r_blocks, p_flag | p_fit);
		return;
	}
	for (int y = 0; y < p_height; y += 4) {
		for (int x = 0; x < p_width; x += 4, r_blocks += get_block_bytes(p_flag)) {
			// Blocks at the right and lower edges may reach past the level. Their missing pixels
			// stay zero, and the mask tells the library to disregard them.
			uint8_t pixels[64] = {};
			int mask = 0;
			const int columns = MIN(4, p_width - x);
			for (int row = 0; row < MIN(4, p_height - y); ++row) {
				// The offset is worked out in 64 bits, as an int could overflow for large images.
				memcpy(pixels + row * 16, p_pixels + (int64_t(y + row) * p_width + x) * 4, columns * 4);
				// One bit for each pixel, 4 for each row. With 2 columns and 2 rows left, the rows
				// add 0x3 and 0x30, which makes 0x33.
				mask |= ((1 << columns) - 1) << (row * 4);
			}
			squish::CompressMasked(pixels, mask, r_blocks, p_flag | p_fit);
		}
	}
}

void image_compress_squish(Image *p_image, float p_lossy_quality, Image::CompressSource p_source) {
	// Formats that come after RGBA8 in the enum are left alone.
	if (p_image->get_format() > Image::FORMAT_RGBA8 || p_image->is_empty()) {
		return;
	}
	// Has to come before the conversion, as layered images are judged by the format they are
	// stored in.
	const Image::Format format = choose_format(p_image, p_source);
	p_image->convert(Image::FORMAT_RGBA8);
	// convert() is checked by its outcome: without RGBA8, the 4 bytes per pixel that
	// compress_level() reads wouldn't be there.
	if (p_image->get_format() != Image::FORMAT_RGBA8) {
		return;
	}

	// The limits themselves belong to the quicker choice: 0.85 gets the cluster fit and 0.75 the
	// range fit.
	const int fit = p_lossy_quality > 0.85f ? squish::kColourIterativeClusterFit
			: p_lossy_quality > 0.75f		? squish::kColourClusterFit
											: squish::kColourRangeFit;
	const int width = p_image->get_width(), height = p_image->get_height();
	PoolVector<uint8_t> blocks;
	if (blocks.resize(Image::get_image_data_size(width, height, format, p_image->has_mipmaps())) != OK) {
		return;
	}
	{
		// The inner scope ends the access to both buffers before create() is given the new one.
		const PoolVector<uint8_t> pixels = p_image->get_data();
		const PoolVector<uint8_t>::Read r = pixels.read();
		const PoolVector<uint8_t>::Write w = blocks.write();
		// The count leaves out the full picture, which is level 0, hence `<=`.
		for (int level = 0; level <= p_image->get_mipmap_count(); ++level) {
			int offset, size, level_width, level_height;
			p_image->get_mipmap_offset_size_and_dimensions(level, offset, size, level_width, level_height);
			compress_level(r.ptr() + offset, level_width, level_height, get_block_flag(format), fit,
					w.ptr() + Image::get_image_mipmap_offset(width, height, format, level));
		}
	}
	p_image->create(width, height, p_image->has_mipmaps(), format, blocks);
}

// 16 pixels in rows of 4. The library takes the channels of the RGTC formats for colours, but they are made like the alpha of DXT5,
// which it reads well.
static void decompress_block(const uint8_t *p_block, int p_flag, uint8_t *r_pixels) {
	if (p_flag != squish::kBc4 && p_flag != squish::kBc5) {
		squish::Decompress(r_pixels, p_block, p_flag);
		return;
	}
	uint8_t channels[2][64] = {};
	for (int i = 0; i < (p_flag == squish::kBc5 ? 2 : 1); ++i) {
		uint8_t alpha_block[16] = {};
		// A DXT5 block has its alpha in the first 8 bytes and its colours in the other 8. The
		// colours stay zero, as nothing reads them. RGTC_RG keeps red in bytes 0 to 7 and green in
		// 8 to 15.
		memcpy(alpha_block, p_block + i * 8, 8);
		squish::Decompress(channels[i], alpha_block, squish::kDxt5);
	}
	// The decoded value sits in the alpha byte, the last of each 4. For RGTC_R the second channel
	// was never filled, so green becomes 0.
	for (int i = 0; i < 64; i += 4) {
		r_pixels[i] = channels[0][i + 3];
		r_pixels[i + 1] = channels[1][i + 3];
		r_pixels[i + 2] = 0;
		r_pixels[i + 3] = 255;
	}
}

static void decompress_level(const uint8_t *p_blocks, int p_flag, int p_width, int p_height, uint8_t *r_pixels) {
	for (int y = 0; y < p_height; y += 4) {
		for (int x = 0; x < p_width; x += 4, p_blocks += get_block_bytes(p_flag)) {
			uint8_t pixels[64];
			decompress_block(p_blocks, p_flag, pixels);
			// Cuts off what lies outside the level: at a width of 6, the second block of a row
			// gives 2 pixels, or 8 bytes, per row.
			for (int row = 0; row < MIN(4, p_height - y); ++row) {
				memcpy(r_pixels + (int64_t(y + row) * p_width + x) * 4, pixels + row * 16, MIN(4, p_width - x) * 4);
			}
		}
	}
}

void image_decompress_squish(Image *p_image) {
	const int flag = get_block_flag(p_image->get_format());
	// Unlike compressing, a format that isn't ours is reported as an error here.
	FAIL_IF(flag == 0, "Squish: Can't decompress unknown format: " + itos(p_image->get_format()) + ".");

	const int width = p_image->get_width(), height = p_image->get_height();
	PoolVector<uint8_t> pixels;
	if (pixels.resize(Image::get_image_data_size(width, height, Image::FORMAT_RGBA8, p_image->has_mipmaps())) != OK) {
		return;
	}
	{
		const PoolVector<uint8_t> blocks = p_image->get_data();
		const PoolVector<uint8_t>::Read r = blocks.read();
		const PoolVector<uint8_t>::Write w = pixels.write();
		for (int level = 0; level <= p_image->get_mipmap_count(); ++level) {
			// Down to 1 x 1, although no block is that small.
			decompress_level(r.ptr() + Image::get_image_mipmap_offset(width, height, p_image->get_format(), level), flag,
					MAX(1, width >> level), MAX(1, height >> level),
					w.ptr() + Image::get_image_mipmap_offset(width, height, Image::FORMAT_RGBA8, level));
		}
	}
	p_image->create(width, height, p_image->has_mipmaps(), Image::FORMAT_RGBA8, pixels);
}
