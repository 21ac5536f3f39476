// Loads TGA files of 8, 24 and 32 bits a pixel as RGBA8, plain or with runs. Its constructor fills the hook of `Image`.
#pragma once

#include "core/resources/image_loader.h"

class ImageLoaderTGA : public ImageFormatLoader {
	enum tga_type_e : uint32_t {
		TGA_TYPE_NO_DATA = 0,
		TGA_TYPE_INDEXED = 1,
		TGA_TYPE_MONOCHROME = 3,
		TGA_TYPE_RLE_INDEXED = 9,
		TGA_TYPE_RLE_RGB = 10,
		TGA_TYPE_RLE_MONOCHROME = 11,
	};

	// 18 bytes in the file.
	struct tga_header_s {
		uint8_t id_length;
		uint8_t color_map_type;
		tga_type_e image_type;
		uint16_t first_color_entry;
		uint16_t color_map_length;
		uint8_t color_map_depth;
		uint16_t x_origin;
		uint16_t y_origin;
		uint16_t image_width;
		uint16_t image_height;
		uint8_t pixel_depth;
		uint8_t image_descriptor;
	};
	// Files that are shorter than this are refused.
	static_assert(sizeof(tga_header_s) == 24);

	static bool _is_supported(const tga_header_s &p_header);
	static Error decode_rle(const uint8_t *p_compressed, int p_pixel_size, uint8_t *r_pixels, int64_t p_output_size, int64_t p_input_size);
	// The palette has 256 colours: blue, green, red.
	static Error convert_to_image(const Ref<Image> &p_image, const uint8_t *p_pixels, const tga_header_s &p_header,
			const uint8_t *p_palette, bool p_is_monochrome, int64_t p_input_size);
	static Ref<Image> _tga_mem_loader_func(const uint8_t *p_tga, int p_size);

public:
	ImageLoaderTGA() { Image::_tga_mem_loader_func = _tga_mem_loader_func; }

	Error load_image(const Ref<Image> &p_image, FileAccess *p_file, bool p_force_linear, float p_scale) override;
	void get_recognized_extensions(List<String> *p_extensions) const override { p_extensions->push_back("tga"); }
};
