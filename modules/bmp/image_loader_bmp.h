// Loads uncompressed BMP files of 1, 4, 8, 24 and 32 bits a pixel as RGBA8. Its constructor fills the hook of `Image`.
#pragma once

#include "core/resources/image_loader.h"

#include <span>

class ImageLoaderBMP : public ImageFormatLoader {
	static constexpr uint32_t BITMAP_INFO_HEADER_MIN_SIZE = 40;

	struct BMPHeader {
		struct {
			uint32_t bmp_file_size;
			uint32_t bmp_data_offset;
		} bmp_file_header;
		struct {
			uint32_t bmp_header_size;
			uint32_t bmp_width;
			uint32_t bmp_height;
			uint16_t bmp_planes;
			uint16_t bmp_bit_count;
			uint32_t bmp_compression;
		} bmp_info_header;
	};

	// Blue, green, red and a byte without meaning.
	using ColorTable = uint8_t[256][4];

	static Error convert_to_image(
			const Ref<Image> &p_image, std::span<const uint8_t> p_pixels, const ColorTable &p_colors, const BMPHeader &p_header);
	static Ref<Image> _bmp_mem_loader_func(const uint8_t *p_bmp, int p_size);

public:
	ImageLoaderBMP() { Image::_bmp_mem_loader_func = _bmp_mem_loader_func; }

	Error load_image(const Ref<Image> &p_image, FileAccess *p_file, bool p_force_linear, float p_scale) override;
	void get_recognized_extensions(List<String> *p_extensions) const override { p_extensions->push_back("bmp"); }
};
