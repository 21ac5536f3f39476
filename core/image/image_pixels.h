// What the sources of `Image` share: the kinds of pixels that its loops are written for, and checks that several operations make.
#pragma once

#include "core/image/image.h"
#include "core/math/half_float.h"

// One pixel of an uncompressed format as a colour, and back.
Color decode_pixel(Image::Format p_format, const uint8_t *p_pixel);
void encode_pixel(Image::Format p_format, uint8_t *p_pixel, const Color &p_color);
// Paints a pixel of `FORMAT_RGBA8` over another.
void blend_rgba8(uint8_t *p_pixel, const uint8_t *p_over);
// A pixel of `FORMAT_RGBE9995`: the largest channel decides the exponent that all share.
uint32_t encode_rgbe9995(const Color &p_color);

// A component of a half-float format.
struct HalfComponent {
	uint16_t bits;
};

// Components as the numbers that are computed with, and back.
inline float load_component(uint8_t p_component) { return p_component; }
inline float load_component(float p_component) { return p_component; }
inline float load_component(HalfComponent p_component) { return half_to_float(p_component.bits); }

// Bytes are rounded half away from zero.
inline void store_component(float p_value, uint8_t &r_component) {
	const double rounded = std::trunc(p_value > 0 ? p_value + 0.5 : p_value - 0.5);
	r_component = rounded > 0 ? uint8_t(MIN(rounded, 255.0)) : 0;
}
inline void store_component(float p_value, float &r_component) { r_component = p_value; }
inline void store_component(float p_value, HalfComponent &r_component) { r_component.bits = float_to_half(p_value); }

// Calls `p_function.operator()<T, COUNT>()` with the type and number of components in a pixel. False for packed and compressed
// formats, which have none.
template <typename F>
bool with_components(Image::Format p_format, F p_function) {
	switch (p_format) {
		case Image::FORMAT_L8:
		case Image::FORMAT_R8: p_function.template operator()<uint8_t, 1>(); return true;
		case Image::FORMAT_LA8:
		case Image::FORMAT_RG8: p_function.template operator()<uint8_t, 2>(); return true;
		case Image::FORMAT_RGB8: p_function.template operator()<uint8_t, 3>(); return true;
		case Image::FORMAT_RGBA8: p_function.template operator()<uint8_t, 4>(); return true;
		case Image::FORMAT_RF: p_function.template operator()<float, 1>(); return true;
		case Image::FORMAT_RGF: p_function.template operator()<float, 2>(); return true;
		case Image::FORMAT_RGBF: p_function.template operator()<float, 3>(); return true;
		case Image::FORMAT_RGBAF: p_function.template operator()<float, 4>(); return true;
		case Image::FORMAT_RH: p_function.template operator()<HalfComponent, 1>(); return true;
		case Image::FORMAT_RGH: p_function.template operator()<HalfComponent, 2>(); return true;
		case Image::FORMAT_RGBH: p_function.template operator()<HalfComponent, 3>(); return true;
		case Image::FORMAT_RGBAH: p_function.template operator()<HalfComponent, 4>(); return true;
		default: return false;
	}
}

// A pixel of which only the size matters.
template <int SIZE>
struct PixelBytes {
	uint8_t bytes[SIZE];
};

// Calls `p_function.operator()<T>()` with the pixels of an uncompressed format.
template <typename F>
void with_pixels(Image::Format p_format, F p_function) {
	switch (Image::get_format_pixel_size(p_format)) {
		case 1: p_function.template operator()<PixelBytes<1>>(); break;
		case 2: p_function.template operator()<PixelBytes<2>>(); break;
		case 3: p_function.template operator()<PixelBytes<3>>(); break;
		case 4: p_function.template operator()<PixelBytes<4>>(); break;
		case 6: p_function.template operator()<PixelBytes<6>>(); break;
		case 8: p_function.template operator()<PixelBytes<8>>(); break;
		case 12: p_function.template operator()<PixelBytes<12>>(); break;
		case 16: p_function.template operator()<PixelBytes<16>>(); break;
		default: break;
	}
}

// Checks of arguments by these names, in the operation that has them, so that reports name it.
#define FAIL_IF_BAD_IMAGE_SIZE(p_width, p_height)                                                                                          \
	FAIL_IF(p_width <= 0, "Image width must be greater than 0.");                                                                          \
	FAIL_IF(p_height <= 0, "Image height must be greater than 0.");                                                                        \
	FAIL_IF(p_width > MAX_WIDTH, "Image width cannot be greater than " + itos(MAX_WIDTH) + ".");                                           \
	FAIL_IF(p_height > MAX_HEIGHT, "Image height cannot be greater than " + itos(MAX_HEIGHT) + ".")
#define FAIL_IF_IMAGE_LOCKED() FAIL_IF(write_lock.ptr(), "Cannot modify image when it is locked.")
