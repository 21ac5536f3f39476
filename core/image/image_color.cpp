// Single pixels in every uncompressed format, and operations on the colours of whole images.
#include "core/image/image_pixels.h"
#include "core/math/truncation.h"

#include <array>

// A channel as an integer, cut off rather than rounded.
static uint32_t quantize(double p_scaled, uint32_t p_max) { return p_scaled > 0 ? uint32_t(MIN(p_scaled, double(p_max))) : 0; }
// A value from 0 to 1 becomes 0 to 255 with its fraction dropped: 0.5 gives 127.5 and so 127. What
// lies outside is held at the ends, and NaN gives 0, since it fails the comparison in `quantize`.
static uint8_t to_byte(float p_value) { return uint8_t(quantize(p_value * 255.0, 255)); }
// The float nearest to n / 255 is never below it, because its binary digits repeat every 8 places
// and a float keeps exactly 24. So the cut in `to_byte` gives n back, and bytes survive a trip
// through colours.
static constexpr float from_byte(uint8_t p_byte) { return float(p_byte / 255.0); }

template <typename T>
static T read_as(const uint8_t *p_bytes, int p_index = 0) {
	// Copying makes no demand on alignment, which pixels of 3 or 6 bytes in a byte array could not
	// promise to wider types. `p_index` counts values of type T, not bytes.
	T value;
	memcpy(&value, p_bytes + p_index * sizeof(T), sizeof(T));
	return value;
}
template <typename T>
static void write_as(uint8_t *p_bytes, T p_value, int p_index = 0) {
	memcpy(p_bytes + p_index * sizeof(T), &p_value, sizeof(T));
}
static float read_half(const uint8_t *p_bytes, int p_index) { return half_to_float(read_as<uint16_t>(p_bytes, p_index)); }
static void write_half(uint8_t *p_bytes, float p_value, int p_index) { write_as(p_bytes, float_to_half(p_value), p_index); }

// Packs three channels into 9 bits each with one exponent of 5 bits, chosen by the largest
// channel. For 1.0 the exponent is 16 and the scale 2^8, so the mantissa is 256, which stands for
// 256 / 2^8. Dim channels beside a bright one lose precision.
uint32_t encode_rgbe9995(const Color &p_color) {
	// Negative values and NaN become 0. The upper limit is 511 * 2^7, the largest mantissa with
	// exponent 31; anything greater could push the exponent out of its 5 bits.
	const auto clamped = [](float p_channel) { return p_channel > 0 ? MIN(p_channel, 65408.0f) : 0.0f; };
	const float channels[] = { clamped(p_color.r), clamped(p_color.g), clamped(p_color.b) };
	const float largest = MAX(channels[0], MAX(channels[1], channels[2]));
	// Read and written as the exponents of floats, which takes a fraction of the time of logarithms.
	int exponent = MAX(int(std::bit_cast<uint32_t>(largest) >> 23) - 127, -16) + 1 + 15;
	// Captures the exponent by reference, so calls after the correction below use the raised one.
	// The scale, 2^(24 - exponent), is built directly as the bits of a float, and adding 0.5
	// rounds to the nearest mantissa.
	const auto get_mantissa = [&exponent](float p_channel) {
		const float scale = std::bit_cast<float>(uint32_t(127 + 15 + 9 - exponent) << 23);
		return uint32_t(p_channel * scale + 0.5);
	};
	// Rounding can carry the largest channel past 9 bits. 1.999 has exponent 16 and would round to
	// 512; with exponent 17 it becomes 256, which fits. Without this step the carry would spill
	// into the next channel's bits.
	if (get_mantissa(largest) >= 512) {
		++exponent;
	}
	uint32_t word = uint32_t(exponent) << 27;
	for (int i = 0; i < 3; ++i) {
		word |= get_mantissa(channels[i]) << (9 * i);
	}
	return word;
}

// Reads one pixel at `p_pixel`, which must have all bytes of the format behind it. Float formats
// pass their values on as stored, so channels may lie outside 0 to 1. Compressed formats have no
// single pixels and give a default colour.
Color decode_pixel(Image::Format p_format, const uint8_t *p_pixel) {
	const uint8_t *p = p_pixel;
	switch (p_format) {
		case Image::FORMAT_L8: {
			const float grey = from_byte(p[0]);
			return Color(grey, grey, grey);
		}
		case Image::FORMAT_LA8: {
			const float grey = from_byte(p[0]);
			return Color(grey, grey, grey, from_byte(p[1]));
		}
		case Image::FORMAT_R8: return Color(from_byte(p[0]), 0, 0);
		case Image::FORMAT_RG8: return Color(from_byte(p[0]), from_byte(p[1]), 0);
		case Image::FORMAT_RGB8: return Color(from_byte(p[0]), from_byte(p[1]), from_byte(p[2]));
		case Image::FORMAT_RGBA8: return Color(from_byte(p[0]), from_byte(p[1]), from_byte(p[2]), from_byte(p[3]));
		// Shifts bind tighter than `&`, so each field is moved down first and then masked. The
		// word 0xF80F gives red 1, green 8 / 15, blue 0 and alpha 1.
		case Image::FORMAT_RGBA4444: {
			const uint16_t w = read_as<uint16_t>(p);
			return Color(float((w >> 12) / 15.0), float((w >> 8 & 15) / 15.0), float((w >> 4 & 15) / 15.0), float((w & 15) / 15.0));
		}
		case Image::FORMAT_RGBA5551: {
			const uint16_t w = read_as<uint16_t>(p);
			return Color(float((w >> 11) / 31.0), float((w >> 6 & 31) / 31.0), float((w >> 1 & 31) / 31.0), w & 1);
		}
		case Image::FORMAT_RF: return Color(read_as<float>(p), 0, 0);
		case Image::FORMAT_RGF: return Color(read_as<float>(p), read_as<float>(p, 1), 0);
		case Image::FORMAT_RGBF: return Color(read_as<float>(p), read_as<float>(p, 1), read_as<float>(p, 2));
		case Image::FORMAT_RGBAF: return Color(read_as<float>(p), read_as<float>(p, 1), read_as<float>(p, 2), read_as<float>(p, 3));
		case Image::FORMAT_RH: return Color(read_half(p, 0), 0, 0);
		case Image::FORMAT_RGH: return Color(read_half(p, 0), read_half(p, 1), 0);
		case Image::FORMAT_RGBH: return Color(read_half(p, 0), read_half(p, 1), read_half(p, 2));
		case Image::FORMAT_RGBAH: return Color(read_half(p, 0), read_half(p, 1), read_half(p, 2), read_half(p, 3));
		case Image::FORMAT_RGBE9995: return Color::from_rgbe9995(read_as<uint32_t>(p));
		default: return Color();
	}
}

// The counterpart of `decode_pixel`: integer formats clamp and cut off, float formats store
// channels unclamped, and compressed formats leave the bytes untouched.
void encode_pixel(Image::Format p_format, uint8_t *p_pixel, const Color &p_color) {
	const Color &c = p_color;
	uint8_t *p = p_pixel;
	switch (p_format) {
		case Image::FORMAT_L8: p[0] = to_byte(c.get_v()); break;
		case Image::FORMAT_LA8:
			p[0] = to_byte(c.get_v());
			p[1] = to_byte(c.a);
			break;
		case Image::FORMAT_R8:
		case Image::FORMAT_RG8:
		case Image::FORMAT_RGB8:
		case Image::FORMAT_RGBA8:
			// These formats spend one byte on each channel, so the pixel size is also the number
			// of channels, in the order red, green, blue, alpha.
			for (int i = 0, count = Image::get_format_pixel_size(p_format); i < count; ++i) {
				p[i] = to_byte(c[i]);
			}
			break;
		case Image::FORMAT_RGBA4444: {
			const auto field = [](float p_channel) { return quantize(p_channel * 15, 15); };
			write_as(p, uint16_t(field(c.r) << 12 | field(c.g) << 8 | field(c.b) << 4 | field(c.a)));
			break;
		}
		case Image::FORMAT_RGBA5551: {
			const auto field = [](float p_channel) { return quantize(p_channel * 31, 31); };
			// Alpha has a single bit, set only above one half; 0.5 itself becomes invisible.
			write_as(p, uint16_t(field(c.r) << 11 | field(c.g) << 6 | field(c.b) << 1 | (c.a > 0.5f ? 1 : 0)));
			break;
		}
		case Image::FORMAT_RF:
		case Image::FORMAT_RGF:
		case Image::FORMAT_RGBF:
		case Image::FORMAT_RGBAF:
			// Relies on the order of the enum: the distance from the first float format is the
			// index of the last channel. FORMAT_RGBF lies 2 after FORMAT_RF, so channels 0 to 2
			// are written. The half formats below count the same way.
			for (int i = 0; i <= p_format - Image::FORMAT_RF; ++i) {
				write_as(p, c[i], i);
			}
			break;
		case Image::FORMAT_RH:
		case Image::FORMAT_RGH:
		case Image::FORMAT_RGBH:
		case Image::FORMAT_RGBAH:
			for (int i = 0; i <= p_format - Image::FORMAT_RH; ++i) {
				write_half(p, c[i], i);
			}
			break;
		case Image::FORMAT_RGBE9995: write_as(p, encode_rgbe9995(c)); break;
		default: break;
	}
}

// Lays `p_over` on top of `p_pixel`, in place. The two commonest alphas, 0 and 255, need no
// arithmetic and leave early.
void blend_rgba8(uint8_t *p_pixel, const uint8_t *p_over) {
	// Bytes come back from colours as they were, so that the result is the same as that of `Color::blend`.
	if (p_over[3] == 0) {
		return;
	}
	if (p_over[3] == 255) {
		memcpy(p_pixel, p_over, 4);
		return;
	}
	// Built at compile time, so that reading a byte as a channel costs a lookup instead of a
	// division.
	static constexpr auto LEVELS = [] {
		std::array<float, 256> levels{};
		for (int i = 0; i < 256; ++i) {
			levels[i] = from_byte(uint8_t(i));
		}
		return levels;
	}();
	const auto read = [](const uint8_t *p) { return Color(LEVELS[p[0]], LEVELS[p[1]], LEVELS[p[2]], LEVELS[p[3]]); };
	const Color blended = read(p_pixel).blend(read(p_over));
	for (int i = 0; i < 4; ++i) {
		p_pixel[i] = to_byte(blended[i]);
	}
}

Color Image::get_pixel(int p_x, int p_y) const {
	// Reading goes through the write lock as well, so one `lock` serves both directions and no
	// pixel has to open the array itself. The pointer is null while the image is unlocked.
	const uint8_t *ptr = write_lock.ptr();
	FAIL_IF_V(!ptr, Color(), "Image must be locked with 'lock()' before using get_pixel().");
	FAIL_INDEX_V(p_x, width, Color());
	FAIL_INDEX_V(p_y, height, Color());
	if (is_compressed()) {
		FAIL_NOW_V(Color(), "Can't get_pixel() on compressed image, sorry.");
	}
	return decode_pixel(format, ptr + (int64_t(p_y) * width + p_x) * get_format_pixel_size(format));
}

void Image::set_pixel(int p_x, int p_y, const Color &p_color) {
	uint8_t *ptr = write_lock.ptr();
	FAIL_IF(!ptr, "Image must be locked with 'lock()' before using set_pixel().");
	FAIL_INDEX(p_x, width);
	FAIL_INDEX(p_y, height);
	if (is_compressed()) {
		FAIL_NOW("Can't set_pixel() on compressed image, sorry.");
	}
	// A copy made since `lock`, for instance by `get_data`, shares the bytes, and writing through
	// the old pointer would change that copy too. Locking again gives this image bytes of its own,
	// so the pointer must be fetched anew.
	if (data.is_shared()) {
		lock();
		ptr = write_lock.ptr();
		FAIL_IF(!ptr);
	}
	encode_pixel(format, ptr + (int64_t(p_y) * width + p_x) * get_format_pixel_size(format), p_color);
}

Color Image::get_pixelv(const Point2 &p_src) const { return get_pixel(truncate_to_int(p_src.x), truncate_to_int(p_src.y)); }

void Image::set_pixelv(const Point2 &p_dst, const Color &p_color) {
	set_pixel(truncate_to_int(p_dst.x), truncate_to_int(p_dst.y), p_color);
}

// Between formats of bytes: grey is the mean of the colours, and what is missing is 0, alpha 255.
template <Image::Format FROM, Image::Format TO>
static void convert_bytes(const uint8_t *p_from, uint8_t *p_to, int64_t p_count) {
	// Indexed by format, which works because the six byte formats are the first in the enum, from
	// FORMAT_L8 to FORMAT_RGBA8.
	constexpr int SIZES[] = { 1, 2, 1, 2, 3, 4 };
	constexpr bool IS_FROM_GREY = FROM == Image::FORMAT_L8 || FROM == Image::FORMAT_LA8;
	constexpr bool IS_TO_GREY = TO == Image::FORMAT_L8 || TO == Image::FORMAT_LA8;
	for (int64_t i = 0; i < p_count; ++i, p_from += SIZES[FROM], p_to += SIZES[TO]) {
		uint8_t r = p_from[0], g = 0, b = 0, a = 255;
		// Grey must be tested before the size: the second byte of FORMAT_LA8 is alpha, not green.
		if constexpr (IS_FROM_GREY) {
			g = b = r;
		} else if constexpr (SIZES[FROM] >= 2) {
			g = p_from[1];
		}
		if constexpr (SIZES[FROM] >= 3) {
			b = p_from[2];
		}
		if constexpr (FROM == Image::FORMAT_LA8 || FROM == Image::FORMAT_RGBA8) {
			a = p_from[SIZES[FROM] - 1];
		}

		if constexpr (IS_TO_GREY) {
			// The sum is an int and cannot overflow a byte before the division. (200, 100, 50)
			// gives 350 / 3, cut to 116; a grey source keeps its value exactly.
			p_to[0] = uint8_t((r + g + b) / 3);
		} else {
			const uint8_t channels[] = { r, g, b };
			for (int channel = 0; channel < MIN(SIZES[TO], 3); ++channel) {
				p_to[channel] = channels[channel];
			}
		}
		if constexpr (TO == Image::FORMAT_LA8 || TO == Image::FORMAT_RGBA8) {
			p_to[SIZES[TO] - 1] = a;
		}
	}
}

using ConvertBytes = void (*)(const uint8_t *p_from, uint8_t *p_to, int64_t p_count);

// Turns a pair known only at run time into one of 36 compiled conversions. A pair is source * 6 +
// target: FORMAT_RGBA8 to FORMAT_RGB8 is 5 * 6 + 4 = 34, and 34 / 6 and 34 % 6 give both back.
template <int... PAIRS>
static ConvertBytes find_byte_conversion(int p_pair, std::integer_sequence<int, PAIRS...>) {
	static constexpr ConvertBytes CONVERSIONS[] = { &convert_bytes<Image::Format(PAIRS / 6), Image::Format(PAIRS % 6)>... };
	return CONVERSIONS[p_pair];
}

// Converts level 0 into a new array and leaves the mipmaps to `_replace_level`, which makes them
// anew. On a refusal the image keeps its old format, so callers that depend on the result check
// `format` afterwards.
void Image::convert(Format p_new_format) {
	if (data.size() == 0 || p_new_format == format) {
		return;
	}
	// The bytes are about to be replaced by another array, and a lock would go on pointing into
	// the old one.
	FAIL_IF(write_lock.ptr(), "Cannot convert image when it is locked.");
	FAIL_INDEX(p_new_format, FORMAT_MAX);
	if (is_compressed() || p_new_format > FORMAT_RGBE9995) {
		FAIL_NOW("Cannot convert to <-> from compressed formats. Use compress() and decompress() instead.");
	}

	PoolVector<uint8_t> converted;
	if (_resize_data(converted, width, height, p_new_format) != OK) {
		return;
	}
	const int64_t count = int64_t(width) * height;
	{
		// Both accesses end with this block, before `_replace_level` takes the new array over.
		const PoolVector<uint8_t>::Read r = data.read();
		const PoolVector<uint8_t>::Write w = converted.write();
		// Pairs of byte formats skip the detour through `Color`; all others are decoded and
		// encoded pixel by pixel.
		if (format <= FORMAT_RGBA8 && p_new_format <= FORMAT_RGBA8) {
			find_byte_conversion(format * 6 + p_new_format, std::make_integer_sequence<int, 36>())(r.ptr(), w.ptr(), count);
		} else {
			const int from_size = get_format_pixel_size(format), to_size = get_format_pixel_size(p_new_format);
			for (int64_t i = 0; i < count; ++i) {
				encode_pixel(p_new_format, w.ptr() + i * to_size, decode_pixel(format, r.ptr() + i * from_size));
			}
		}
	}
	_replace_level(width, height, p_new_format, converted);
}

static bool has_alpha_channel(Image::Format p_format) {
	switch (p_format) {
		case Image::FORMAT_LA8:
		case Image::FORMAT_RGBA8:
		case Image::FORMAT_RGBA4444:
		case Image::FORMAT_RGBA5551:
		case Image::FORMAT_RGBAF:
		case Image::FORMAT_RGBAH: return true;
		default: return false;
	}
}

// Gives the alpha of each pixel to `p_look`, as a byte, until that answers false.
template <typename Look>
static void look_at_alpha(Image::Format p_format, const uint8_t *p_pixels, int64_t p_count, Look p_look) {
	const int size = Image::get_format_pixel_size(p_format);
	const bool is_byte = p_format == Image::FORMAT_LA8 || p_format == Image::FORMAT_RGBA8;
	for (const uint8_t *p = p_pixels, *end = p + p_count * size; p != end; p += size) {
		// In both byte formats alpha is the last byte and can be read directly. Other alphas are
		// brought to the same scale of 0 to 255, with floats beyond 1 held at 255.
		if (!p_look(is_byte ? p[size - 1] : to_byte(decode_pixel(p_format, p).a))) {
			return;
		}
	}
}

Image::AlphaMode Image::detect_alpha() const {
	if (data.size() == 0) {
		return ALPHA_NONE;
	}
	if (format == FORMAT_DXT3 || format == FORMAT_DXT5 || format == FORMAT_PVRTC2A || format == FORMAT_PVRTC4A) {
		return ALPHA_BLEND;
	}
	AlphaMode mode = ALPHA_NONE;
	if (has_alpha_channel(format)) {
		// The temporary from `data.read()` lives until the whole call has ended, so the pointer
		// stays valid during the scan.
		look_at_alpha(format, data.read().ptr(), int64_t(width) * height, [&](uint8_t p_alpha) {
			// Alphas of 254 and 255 count as opaque, 0 and 1 as invisible. The values 255, 0, 128
			// take the mode from none to bit to blend, and there the scan stops, so a later 0
			// cannot turn it back.
			if (p_alpha < 254) {
				mode = p_alpha < 2 ? ALPHA_BIT : ALPHA_BLEND;
			}
			return mode != ALPHA_BLEND;
		});
	}
	return mode;
}

bool Image::is_invisible() const {
	if (data.size() == 0) {
		return format != FORMAT_L8 && format != FORMAT_RG8 && format != FORMAT_RGB8;
	}
	bool is_seen = !has_alpha_channel(format);
	if (!is_seen) {
		// The lambda assigns and tests at once: the first alpha other than 0 marks the image as
		// seen and ends the scan.
		look_at_alpha(format, data.read().ptr(), int64_t(width) * height, [&](uint8_t p_alpha) { return !(is_seen = p_alpha != 0); });
	}
	return !is_seen;
}

Image::DetectedChannels Image::get_detected_channels() {
	FAIL_IF_V(data.size() == 0, DETECTED_RGBA);
	FAIL_IF_V(is_compressed(), DETECTED_RGBA);

	// This gives up the caller's lock, which has to be taken again before the next `get_pixel` or
	// `set_pixel`.
	unlock();
	bool is_grey = true, has_r = false, has_g = false, has_b = false, has_a = false;
	const PoolVector<uint8_t>::Read r = data.read();
	const int size = get_format_pixel_size(format);
	for (int64_t i = 0, count = int64_t(width) * height; i < count; ++i) {
		const Color c = decode_pixel(format, r.ptr() + i * size);
		// Grey demands exactly equal channels, while the presence of a channel has a small
		// tolerance. An alpha byte of 254 is about 0.996 and already counts as alpha.
		is_grey = is_grey && c.r == c.g && c.r == c.b;
		has_a = has_a || c.a < 0.999;
		has_r = has_r || c.r > 0.001;
		has_g = has_g || c.g > 0.001;
		has_b = has_b || c.b > 0.001;
	}
	if (is_grey) {
		return has_a ? DETECTED_LA : DETECTED_L;
	}
	// Only red, red with green, and all three colours have a narrower answer. Red with blue but no
	// green, colours without red, and any colour with alpha fall through to DETECTED_RGBA.
	if (!has_a && has_r && (has_g || !has_b)) {
		return has_b ? DETECTED_RGB : has_g ? DETECTED_RG : DETECTED_R;
	}
	return DETECTED_RGBA;
}

void Image::fix_alpha_edges() {
	constexpr int MAX_DISTANCE = 4;
	constexpr uint8_t VISIBLE = 20;
	if (data.size() == 0 || format != FORMAT_RGBA8) {
		return;
	}
	// Colours are taken from the old pixels only: fixed ones must not spread.
	const PoolVector<uint8_t> old = data;
	const PoolVector<uint8_t>::Read r = old.read();
	// `old` shares the bytes, so opening them for writing gives the image its own copy while `r`
	// goes on reading the unchanged ones.
	const PoolVector<uint8_t>::Write w = _write_data();
	if (!w.ptr()) {
		return;
	}
	for (int y = 0; y < height; ++y) {
		for (int x = 0; x < width; ++x) {
			const int64_t pixel = (int64_t(y) * width + x) * 4;
			if (r.ptr()[pixel + 3] >= VISIBLE) {
				continue;
			}
			const uint8_t *closest = nullptr;
			int closest_distance = INT32_MAX;
			// Searches a square of 9 x 9 pixels, cut off at the borders of the image. Distances
			// are squared, at most 32 in a corner, which orders them the same way without a root.
			// On a tie the candidate met first, in the upper row or further left, stays.
			for (int from_y = MAX(0, y - MAX_DISTANCE); from_y <= MIN(height - 1, y + MAX_DISTANCE); ++from_y) {
				for (int from_x = MAX(0, x - MAX_DISTANCE); from_x <= MIN(width - 1, x + MAX_DISTANCE); ++from_x) {
					const uint8_t *candidate = r.ptr() + (int64_t(from_y) * width + from_x) * 4;
					const int distance = (from_x - x) * (from_x - x) + (from_y - y) * (from_y - y);
					if (distance < closest_distance && candidate[3] >= VISIBLE) {
						closest = candidate;
						closest_distance = distance;
					}
				}
			}
			if (closest) {
				// Three bytes only: the pixel takes the colour but keeps its own alpha. Without a
				// visible neighbour in reach it stays as it is.
				memcpy(w.ptr() + pixel, closest, 3);
			}
		}
	}
}

// Changes level 0 only. Each call multiplies again, so a second one darkens translucent pixels
// further.
void Image::premultiply_alpha() {
	if (data.size() == 0 || format != FORMAT_RGBA8) {
		return;
	}
	const PoolVector<uint8_t>::Write w = _write_data();
	if (!w.ptr()) {
		return;
	}
	for (uint8_t *p = w.ptr(), *end = p + int64_t(width) * height * 4; p != end; p += 4) {
		for (int i = 0; i < 3; ++i) {
			// The shift divides by 256 rather than 255: a channel of 255 becomes 254 at alpha 255,
			// and 127 at alpha 128.
			p[i] = uint8_t(p[i] * p[3] >> 8);
		}
	}
}

void Image::srgb_to_linear() {
	if (data.size() == 0) {
		return;
	}
	FAIL_IF(format != FORMAT_RGB8 && format != FORMAT_RGBA8);
	// There are only 256 possible inputs, so the curve is worked out once for each and then looked
	// up. The results are cut off: 128 becomes 55, and 10 falls to 0.
	uint8_t linear[256];
	for (int i = 0; i < 256; ++i) {
		const double v = i / 255.0;
		linear[i] = uint8_t(255 * (v <= 0.04045 ? v / 12.92 : std::pow((v + 0.055) / 1.055, 2.4)));
	}
	// The mipmaps too.
	const PoolVector<uint8_t>::Write w = _write_data();
	const int size = get_format_pixel_size(format);
	// Runs over the whole array instead of width times height, which is how it reaches the smaller
	// levels. Alpha, the fourth byte of FORMAT_RGBA8, is stepped over.
	for (int i = 0; i + size <= w.size(); i += size) {
		for (int channel = 0; channel < 3; ++channel) {
			w[i + channel] = linear[w[i + channel]];
		}
	}
}

// Gives a new image of FORMAT_RGB8 and leaves this one's pixels alone, though its lock is
// released. An empty image or another format gives null.
Ref<Image> Image::rgbe_to_srgb() {
	if (data.size() == 0) {
		return Ref<Image>();
	}
	FAIL_IF_V(format != FORMAT_RGBE9995, Ref<Image>());
	// A straight line near black and a power curve above it, meeting at about 0.04. Light brighter
	// than 1 comes out above 1 and is held at 255 when it is encoded.
	const auto to_srgb = [](float p_value) {
		return float(p_value < 0.0031308 ? p_value * 12.92 : 1.055 * std::pow(p_value, 0.41666666f) - 0.055);
	};

	unlock();
	const Ref<Image> result(memnew(Image(width, height, false, FORMAT_RGB8)));
	if (result->is_empty()) {
		return Ref<Image>();
	}
	{
		const PoolVector<uint8_t>::Read r = data.read();
		const PoolVector<uint8_t>::Write w = result->data.write();
		for (int64_t i = 0, count = int64_t(width) * height; i < count; ++i) {
			const Color c = decode_pixel(format, r.ptr() + i * 4);
			encode_pixel(FORMAT_RGB8, w.ptr() + i * 3, Color(to_srgb(c.r), to_srgb(c.g), to_srgb(c.b)));
		}
	}
	// Made from the converted level 0, after the block above has closed its access to the result's
	// bytes.
	if (mipmaps) {
		result->generate_mipmaps();
	}
	return result;
}

void Image::normalmap_to_xy() {
	convert(FORMAT_RGBA8);
	// `convert` may have refused, as it does for a locked or compressed image; the loop below
	// depends on pixels of 4 bytes.
	if (format != FORMAT_RGBA8) {
		return;
	}
	{
		const PoolVector<uint8_t>::Write w = _write_data();
		for (int i = 0; i + 4 <= w.size(); i += 4) {
			// Red must be saved in alpha before the next line overwrites it. (10, 200, 255, 255)
			// becomes (200, 200, 200, 10). With three equal colours the mean taken by the
			// conversion to FORMAT_LA8 is exactly y, leaving (200, 10).
			w[i + 3] = w[i];
			w[i] = w[i + 2] = w[i + 1];
		}
	}
	convert(FORMAT_LA8);
}

void Image::bumpmap_to_normalmap(float p_bump_scale) {
	FAIL_IF(!_can_modify(format));
	FAIL_IF_IMAGE_LOCKED();
	// Heights are the red channel alone, as floats; the other channels are dropped.
	convert(FORMAT_RF);

	PoolVector<uint8_t> normals;
	{
		const PoolVector<uint8_t>::Read rp = data.read();
		FAIL_IF(!rp.ptr());
		if (normals.resize(width * height * 4) != OK) {
			return;
		}
		const PoolVector<uint8_t>::Write w = normals.write();
		const auto get_height_at = [&](int p_x, int p_y) { return read_as<float>(rp.ptr() + (int64_t(p_y) * width + p_x) * 4); };
		// Maps -1 to 0, 0 to 127 and 1 to 255.
		const auto to_normal_byte = [](float p_component) { return uint8_t(quantize(p_component * 127.5 + 127.5, 255)); };
		uint8_t *to = w.ptr();
		for (int y = 0; y < height; ++y) {
			for (int x = 0; x < width; ++x, to += 4) {
				// The image repeats at its edges.
				const float here = get_height_at(x, y);
				// Each vector follows the surface by one pixel, to the right here and upwards in
				// the next line, where the difference is turned round because rows run downwards.
				// With slopes a and b their cross product is (-a, -b, 1). Flat ground gives the
				// bytes (127, 127, 255); a = 1 and b = 0 give (37, 127, 217).
				const Vector3 across(1, 0, (get_height_at(x + 1 == width ? 0 : x + 1, y) - here) * p_bump_scale);
				const Vector3 up(0, 1, (here - get_height_at(x, y + 1 == height ? 0 : y + 1)) * p_bump_scale);
				const Vector3 normal = across.cross(up).normalized();
				to[0] = to_normal_byte(normal.x);
				to[1] = to_normal_byte(normal.y);
				to[2] = to_normal_byte(normal.z);
				to[3] = 255;
			}
		}
	}
	// Comes after the block, so that reading the heights has ended before their array is replaced.
	// The image is now FORMAT_RGBA8, whatever it was before.
	_replace_level(width, height, FORMAT_RGBA8, normals);
}
