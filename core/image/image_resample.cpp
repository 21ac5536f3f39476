// Resizing, and the mipmaps, which are a resizing of their own.
//
// The kernels are written once and made for each type and number of components. They write every pixel of `p_to`, which has the new
// size already.
#include "core/containers/local_vector.h"
#include "core/image/image_pixels.h"
#include "libraries/misc/hq2x/hq2x.h"

// Takes one source pixel for each new one and never mixes, so T has to cover a whole pixel. The
// divisions round down: from 3 columns to 2, x = 1 reads column 1 * 3 / 2 = 1. As x stays below
// the new size, the index stays below the old one.
template <typename T>
static void resample_nearest(const T *p_from, T *p_to, uint32_t p_width, uint32_t p_height, uint32_t p_new_width, uint32_t p_new_height) {
	for (uint32_t y = 0; y < p_new_height; ++y) {
		const T *row = p_from + uint64_t(y * p_height / p_new_height) * p_width;
		for (uint32_t x = 0; x < p_new_width; ++x) {
			*p_to++ = row[x * p_width / p_new_width];
		}
	}
}

// The two source pixels between whose centres a new one lies, and the weight of the second in 256ths.
struct BilinearTap {
	int first;
	int second;
	int weight;

	static BilinearTap find(int p_new, int p_size, int p_new_size) {
		// The centre of the new pixel in 256ths of a source pixel. From 2 columns to 4, pixel 1
		// lies at 1.5 * 2 * 256 / 4 = 192. Source centres lie at 128, 384 and so on, so first is
		// 64 >> 8 = 0, second is 320 >> 8 = 1 and the weight is 64, a quarter of the way.
		const uint32_t at = uint32_t((p_new + 0.5) * p_size * 256 / p_new_size);
		const uint32_t fraction = at & 255;
		// Below 128 the unsigned subtraction would wrap around. At both borders first and second
		// become the same pixel, and the weight has no effect.
		return { at < 128 ? 0 : int((at - 128) >> 8), MIN(int((at + 128) >> 8), p_size - 1),
			int(fraction >= 128 ? fraction - 128 : fraction + 128) };
	}
};

// Mixes along x in both rows, then along y between the results. Bytes stay integers: the first
// step leaves values 256 times too large, and the last shift takes that out again. With 10, 20 and
// a weight of 64, top is 2560 + 640 = 3200; if bottom is the same, the result is 12.
template <typename T>
static T mix_bilinear(T p_a, T p_b, T p_c, T p_d, int p_weight_x, int p_weight_y) {
	if constexpr (std::is_same_v<T, uint8_t>) {
		// Rounds down, also between falling values.
		const int top = 256 * p_a + (p_b - p_a) * p_weight_x;
		const int bottom = 256 * p_c + (p_d - p_c) * p_weight_x;
		return uint8_t((top + ((bottom - top) * p_weight_y >> 8)) >> 8);
	} else {
		const float x = p_weight_x / 256.0f, y = p_weight_y / 256.0f;
		const float a = load_component(p_a), c = load_component(p_c);
		const float top = a + (load_component(p_b) - a) * x;
		const float bottom = c + (load_component(p_d) - c) * x;
		T result;
		store_component(top + (bottom - top) * y, result);
		return result;
	}
}

// Finds the taps of the columns once, since every row uses the same ones. The new width must be at
// least 1, or there is no first tap to point to. Taps count pixels while the pointers count
// components, hence the factors of COUNT.
template <typename T, int COUNT>
static void resample_bilinear(const T *p_from, T *p_to, int p_width, int p_height, int p_new_width, int p_new_height) {
	LocalVector<BilinearTap> columns;
	columns.resize(p_new_width);
	for (int x = 0; x < p_new_width; ++x) {
		columns[x] = BilinearTap::find(x, p_width, p_new_width);
	}
	const BilinearTap *taps = &columns[0];
	for (int y = 0; y < p_new_height; ++y) {
		const BilinearTap row = BilinearTap::find(y, p_height, p_new_height);
		const T *upper = p_from + int64_t(row.first) * p_width * COUNT;
		const T *lower = p_from + int64_t(row.second) * p_width * COUNT;
		for (int x = 0; x < p_new_width; ++x) {
			const int left = taps[x].first * COUNT, right = taps[x].second * COUNT;
			for (int i = 0; i < COUNT; ++i) {
				*p_to++ = mix_bilinear(upper[left + i], upper[right + i], lower[left + i], lower[right + i], taps[x].weight, row.weight);
			}
		}
	}
}

// The Catmull-Rom kernel: 1 at distance 0, 0 at 1 and from 2 on, and slightly negative between 1
// and 2, which keeps edges sharp. Half way between two pixels the four weights are -0.0625,
// 0.5625, 0.5625 and -0.0625, together 1.
static double cubic_weight(double p_distance) {
	const double a = std::abs(p_distance);
	return a <= 1 ? (1.5 * a - 2.5) * a * a + 1 : a < 2 ? ((2.5 - 0.5 * a) * a - 4) * a + 2 : 0;
}

// Four source pixels and their weights. At the near edge these add up to more than 1, which brightens it.
struct CubicTaps {
	int pixels[4];
	double weights[4];

	static CubicTaps find(int p_new, int p_size, double p_scale, bool p_is_row) {
		const double at = p_new * p_scale - 0.5;
		const int base = int(at);
		const double fraction = at - base;
		CubicTaps taps;
		for (int i = 0; i < 4; ++i) {
			// Past the border the outermost pixel is repeated: with 8 pixels and a base of 7, the
			// four are 6, 7, 7 and 7.
			taps.pixels[i] = CLAMP(base + i - 1, 0, p_size - 1);
			taps.weights[i] = cubic_weight(p_is_row ? fraction - (i - 1) : (i - 1) - fraction);
		}
		return taps;
	}
};

// Mixes sixteen source pixels into each new one, each weighted by the product of its row's and its
// column's weight. The sums stay in double until all sixteen are in, because negative weights can
// carry a partial sum out of the component's range.
template <typename T, int COUNT>
static void resample_cubic(const T *p_from, T *p_to, int p_width, int p_height, int p_new_width, int p_new_height) {
	LocalVector<CubicTaps> columns;
	columns.resize(p_new_width);
	for (int x = 0; x < p_new_width; ++x) {
		columns[x] = CubicTaps::find(x, p_width, double(p_width) / p_new_width, false);
	}
	for (int y = 0; y < p_new_height; ++y) {
		const CubicTaps row = CubicTaps::find(y, p_height, double(p_height) / p_new_height, true);
		for (int x = 0; x < p_new_width; ++x) {
			const CubicTaps &column = columns[x];
			double sums[COUNT] = {};
			for (int n = 0; n < 4; ++n) {
				const T *from_row = p_from + int64_t(row.pixels[n]) * p_width * COUNT;
				for (int m = 0; m < 4; ++m) {
					const double weight = row.weights[n] * column.weights[m];
					const T *pixel = from_row + column.pixels[m] * COUNT;
					for (int i = 0; i < COUNT; ++i) {
						sums[i] += weight * load_component(pixel[i]);
					}
				}
			}
			for (int i = 0; i < COUNT; ++i) {
				store_component(float(sums[i]), *p_to++);
			}
		}
	}
}

// A sinc faded out by another one three times as wide. The inner test for 0 supplies the limit, 1,
// where the division would give NaN.
static float lanczos3_weight(float p_distance) {
	if (std::abs(p_distance) >= 3) {
		return 0;
	}
	const auto sinc = [](double p_x) { return float(p_x == 0 ? 1 : std::sin(p_x) / p_x); };
	return sinc(Math_PI * (p_distance / 3)) * sinc(Math_PI * p_distance);
}

// The source pixels that each new one is made of, with a weight for each. Enlarging takes six; reducing takes as many more as the new
// pixels are larger.
struct LanczosWindows {
	// Covers the pixels from start to start + count - 1, cut off at the borders of the image. The
	// pointer leads into the vector of weights below, which must therefore outlive the windows and
	// not be resized after they are filled.
	struct Window {
		int start;
		int count;
		// The weights don't add up to exactly 1, least of all where a border cuts the window.
		// Dividing by this keeps the brightness.
		float sum;
		const float *weights;
	};
	LocalVector<Window> windows;
	LocalVector<float> weights;

	// Each window gets a stretch of 2 * half weights, even if a border leaves some unused. From
	// 100 pixels to 50, scale is 2 and half is 6, which makes room for 12. New pixel 0 has its
	// centre at 1 and takes only pixels 0 to 7.
	LanczosWindows(int p_size, int p_new_size) {
		const float step = float(p_size) / p_new_size;
		// Enlarging leaves the kernel at 3 source pixels to each side. Only reducing stretches it,
		// so that all pixels under a new one are counted.
		const float scale = MAX(step, 1.0f);
		const int half = int(3 * scale);
		windows.resize(p_new_size);
		weights.resize(2 * half * p_new_size);
		float *to = &weights[0];
		for (int i = 0; i < p_new_size; ++i, to += 2 * half) {
			const float at = (i + 0.5f) * step;
			const int start = MAX(0, int(at) - half + 1), end = MIN(p_size - 1, int(at) + half);
			float sum = 0;
			for (int from = start; from <= end; ++from) {
				to[from - start] = lanczos3_weight((from + 0.5f - at) / scale);
				sum += to[from - start];
			}
			windows[i] = { start, end - start + 1, sum, to };
		}
	}
};

// Columns first, into a buffer of floats, then rows.
template <typename T, int COUNT>
static bool resample_lanczos(const T *p_from, T *p_to, int p_width, int p_height, int p_new_width, int p_new_height) {
	const int64_t row_size = int64_t(p_new_width) * COUNT;
	// Holds the old number of rows at the new width: from 1000 by 800 to 500 by 400, that is 500
	// by 800 pixels. Floats keep fractions and negative values for the second pass.
	float *buffer = memnew_arr(float, size_t(p_height) * row_size);
	if (!buffer) {
		return false;
	}
	const LanczosWindows columns(p_width, p_new_width);
	float *to = buffer;
	for (int y = 0; y < p_height; ++y) {
		const T *row = p_from + int64_t(y) * p_width * COUNT;
		for (int x = 0; x < p_new_width; ++x, to += COUNT) {
			const LanczosWindows::Window &window = columns.windows[x];
			const T *from = row + window.start * COUNT;
			float sums[COUNT] = {};
			for (int i = 0; i < window.count; ++i) {
				for (int component = 0; component < COUNT; ++component) {
					sums[component] += window.weights[i] * load_component(*from++);
				}
			}
			for (int component = 0; component < COUNT; ++component) {
				to[component] = sums[component] / window.sum;
			}
		}
	}

	const LanczosWindows rows(p_height, p_new_height);
	LocalVector<float> sums;
	sums.resize(row_size);
	float *sum = &sums[0];
	// Adds up whole rows of the buffer, each times one weight, so that memory is read in order.
	// The sums of the last row have to be cleared first.
	for (int y = 0; y < p_new_height; ++y) {
		const LanczosWindows::Window &window = rows.windows[y];
		std::fill_n(sum, row_size, 0.0f);
		for (int i = 0; i < window.count; ++i) {
			const float *from = buffer + (window.start + i) * row_size;
			for (int64_t x = 0; x < row_size; ++x) {
				sum[x] += window.weights[i] * from[x];
			}
		}
		for (int64_t x = 0; x < row_size; ++x) {
			store_component(sum[x] / window.sum, *p_to++);
		}
	}
	// The buffer has no owner that frees it, so a return added between its allocation and this
	// line must free it too.
	memdelete_arr(buffer);
	return true;
}

// The second image becomes the mix.
template <typename T>
static void blend_levels(const T *p_first, T *p_second, float p_weight, int64_t p_count) {
	// The weight belongs to the first image and must lie between 0 and 1. With 0.25, alpha is 64,
	// and bytes of 200 and 100 give (200 * 64 + 100 * 192) >> 8 = 125. Both factors add up to 256,
	// so equal bytes stay as they are.
	const int alpha = MIN(int(uint16_t(p_weight * 256)), 256);
	for (int64_t i = 0; i < p_count; ++i) {
		if constexpr (std::is_same_v<T, uint8_t>) {
			p_second[i] = uint8_t((p_first[i] * alpha + p_second[i] * (256 - alpha)) >> 8);
		} else {
			store_component(load_component(p_first[i]) * p_weight + load_component(p_second[i]) * (1 - p_weight), p_second[i]);
		}
	}
}

// Builds the new pixels in a buffer of their own and puts it in place only at the end, so the
// kernels can read the old ones throughout, and one that runs out of memory leaves them as they
// are. Nearest copies whole pixels; the other methods compute with components.
void Image::resize(int p_width, int p_height, Interpolation p_interpolation) {
	FAIL_IF(data.size() == 0, "Cannot resize image before creating it, use create() or create_from_data() first.");
	FAIL_IF(!_can_modify(format), "Cannot resize in compressed or custom image formats.");
	FAIL_IF(write_lock.ptr(), "Cannot resize image when it is locked.");
	FAIL_IF_BAD_IMAGE_SIZE(p_width, p_height);
	FAIL_INDEX(p_interpolation, INTERPOLATE_LANCZOS + 1);
	if (p_width == width && p_height == height) {
		return;
	}
	if (format == FORMAT_RGBA4444 || format == FORMAT_RGBA5551) {
		// Packed pixels have no components to compute with.
		const Format packed = format;
		clear_mipmaps();
		convert(FORMAT_RGBAF);
		// The format is a different one now, so the nested call passes this branch by.
		resize(p_width, p_height, p_interpolation);
		convert(packed);
		return;
	}

	PoolVector<uint8_t> resized;
	if (_resize_data(resized, p_width, p_height, format) != OK) {
		return;
	}
	bool is_done = true;
	{
		const PoolVector<uint8_t>::Read r = data.read();
		const PoolVector<uint8_t>::Write w = resized.write();
		if (p_interpolation == INTERPOLATE_NEAREST) {
			with_pixels(format, [&]<typename T>() {
				resample_nearest(reinterpret_cast<const T *>(r.ptr()), reinterpret_cast<T *>(w.ptr()), width, height, p_width, p_height);
			});
		}

		// Two levels when the size lies between them. Enlarging, and an image without mipmaps, take level 0.
		int level1 = 0, level2 = 0;
		float weight1 = 1;
		const float average = (float(p_height) / height + float(p_width) / width) * 0.5f;
		// From 256 by 256 to 96 by 96, average is 0.375 and level about 1.415, so levels 1 and 2
		// are mixed with weights of 0.585 and 0.415. At exactly half the size both are level 1,
		// and nothing is mixed.
		if (p_interpolation == INTERPOLATE_TRILINEAR && average < 1) {
			const float level = std::log(1 / average) / std::log(2.0f);
			level1 = MIN(int(std::floor(level)), get_mipmap_count());
			level2 = MIN(int(std::ceil(level)), get_mipmap_count());
			// If the chain of mipmaps ends too early, both levels become its last one and this
			// weight isn't used.
			weight1 = 1 - (level - level1);
		}

		with_components(format, [&]<typename T, int COUNT>() {
			const T *from = reinterpret_cast<const T *>(r.ptr());
			T *to = reinterpret_cast<T *>(w.ptr());
			const auto scale_level = [&](int p_level, T *p_to) {
				int offset, level_size, level_width, level_height;
				get_mipmap_offset_size_and_dimensions(p_level, offset, level_size, level_width, level_height);
				resample_bilinear<T, COUNT>(
						reinterpret_cast<const T *>(r.ptr() + offset), p_to, level_width, level_height, p_width, p_height);
			};
			switch (p_interpolation) {
				case INTERPOLATE_NEAREST: break;
				case INTERPOLATE_CUBIC: resample_cubic<T, COUNT>(from, to, width, height, p_width, p_height); break;
				case INTERPOLATE_LANCZOS: is_done = resample_lanczos<T, COUNT>(from, to, width, height, p_width, p_height); break;
				case INTERPOLATE_BILINEAR:
				case INTERPOLATE_TRILINEAR:
					// Bilinear has both levels at 0 and is finished after this. blend_levels
					// leaves the mix in its second argument, so the target gets level2 first and
					// the extra buffer gets level1.
					scale_level(level2, to);
					if (level1 != level2) {
						PoolVector<uint8_t> other;
						is_done = other.resize(resized.size()) == OK;
						if (is_done) {
							const PoolVector<uint8_t>::Write first = other.write();
							scale_level(level1, reinterpret_cast<T *>(first.ptr()));
							blend_levels(reinterpret_cast<const T *>(first.ptr()), to, weight1, resized.size() / int(sizeof(T)));
						}
					}
					break;
			}
		});
	}
	if (is_done) {
		_replace_level(p_width, p_height, format, resized);
	}
}

// Rounds each side up on its own: 100 by 60 becomes 128 by 64, or 128 by 128 with p_square, where
// the larger side decides.
void Image::resize_to_po2(bool p_square, Interpolation p_interpolation) {
	FAIL_IF(!_can_modify(format), "Cannot resize in compressed or custom image formats.");
	int w = int(next_power_of_2(width));
	int h = int(next_power_of_2(height));
	if (p_square) {
		w = h = MAX(w, h);
	}
	if (w != width || h != height) {
		resize(w, h, p_interpolation);
	}
}

// Makes a normal of the first three components again; a zero vector stays one.
template <typename T>
static void renormalize(T *r_pixel) {
	constexpr bool IS_BYTE = std::is_same_v<T, uint8_t>;
	float v[3];
	for (int i = 0; i < 3; ++i) {
		// Bytes from 0 to 255 stand for -1 to 1. None of them is exactly 0, as 127 gives -1/255
		// and 128 gives 1/255, so only other types can meet the zero vector, for which the
		// division below would be 0 by 0.
		v[i] = IS_BYTE ? float(load_component(r_pixel[i]) / 255.0) * 2 - 1 : load_component(r_pixel[i]);
	}
	const float squared = v[0] * v[0] + v[1] * v[1] + v[2] * v[2];
	const float length = std::sqrt(squared);
	for (int i = 0; i < 3; ++i) {
		const float component = squared == 0 ? 0 : v[i] / length;
		if constexpr (IS_BYTE) {
			r_pixel[i] = uint8_t(CLAMP((component + 1) * 0.5f * 255, 0.0f, 255.0f));
		} else {
			store_component(component, r_pixel[i]);
		}
	}
}

// Halves the size; an odd last column or row is dropped, a single one counts twice.
template <typename T, int COUNT, bool RENORMALIZE>
static void halve_box_average(const T *p_from, T *p_to, int p_width, int p_height) {
	// With a step of 0 the pixel is its own neighbour, and nothing is read beyond a side of length
	// 1.
	const int right = p_width == 1 ? 0 : COUNT;
	const int64_t down = p_height == 1 ? 0 : int64_t(p_width) * COUNT;
	for (int y = 0, new_height = MAX(1, p_height >> 1); y < new_height; ++y) {
		// Computed from y each time, so a dropped last column doesn't shift the rows that follow.
		// A level of 5 by 3 gives 2 by 1.
		const T *upper = p_from + 2 * y * down;
		const T *lower = upper + down;
		for (int x = 0, new_width = MAX(1, p_width >> 1); x < new_width; ++x) {
			for (int i = 0; i < COUNT; ++i) {
				const T a = upper[i], b = upper[i + right], c = lower[i], d = lower[i + right];
				if constexpr (std::is_same_v<T, uint8_t>) {
					// The 2 rounds to nearest: 1, 2, 2 and 2 give 9 >> 2 = 2, where 7 >> 2 would
					// be 1.
					p_to[i] = uint8_t((a + b + c + d + 2) >> 2);
				} else {
					store_component((load_component(a) + load_component(b) + load_component(c) + load_component(d)) * 0.25f, p_to[i]);
				}
			}
			if constexpr (RENORMALIZE) {
				// Comes after the loop because it needs the first three components of the new
				// pixel together.
				renormalize(p_to);
			}
			upper += 2 * right;
			lower += 2 * right;
			p_to += COUNT;
		}
	}
}

// With mipmaps no pixel is computed: level 0 is cut off the front, and the rest of the chain
// becomes the image, which goes on having mipmaps. Without them the pixels are averaged into a new
// buffer.
void Image::shrink_x2() {
	FAIL_IF(data.size() == 0);
	FAIL_IF_IMAGE_LOCKED();
	PoolVector<uint8_t> new_img;
	if (mipmaps) {
		// The next level is there already. A single pixel has none.
		const int offset = get_image_mipmap_offset(width, height, format, 1);
		if (offset < data.size()) {
			new_img = data.subarray(offset, data.size() - 1);
		}
		FAIL_IF(new_img.size() == 0);
		width = MAX(1, width / 2);
		height = MAX(1, height / 2);
		data = new_img;
		return;
	}

	FAIL_IF(!_can_modify(format));
	new_img.resize((width / 2) * (height / 2) * get_format_pixel_size(format));
	// Without mipmaps a side of 1 halves to 0. The empty buffer then ends the call before the
	// image has changed.
	FAIL_IF(new_img.size() == 0);
	if (format == FORMAT_RGBA4444 || format == FORMAT_RGBA5551) {
		resize(width / 2, height / 2);
		return;
	}
	{
		const PoolVector<uint8_t>::Read r = data.read();
		const PoolVector<uint8_t>::Write w = new_img.write();
		with_components(format, [&]<typename T, int COUNT>() {
			halve_box_average<T, COUNT, false>(reinterpret_cast<const T *>(r.ptr()), reinterpret_cast<T *>(w.ptr()), width, height);
		});
	}
	width /= 2;
	height /= 2;
	data = new_img;
}

// Makes the data long enough for all levels, or cuts it to level 0; filling the levels is left to
// the caller. The flag changes only if that worked, so it keeps matching the bytes.
Error Image::_make_room_for_mipmaps(bool p_mipmaps) {
	if (!write_lock.ptr()) {
		// The bytes may be locked by another image that shares them.
		data.write();
	}
	const Error err = _resize_data(data, width, height, format, p_mipmaps);
	mipmaps = err == OK ? p_mipmaps : mipmaps;
	return err;
}

// Makes each level from the one before it, all in the same buffer. p_renormalize has no effect on
// formats with fewer than three components.
Error Image::generate_mipmaps(bool p_renormalize) {
	FAIL_IF_V(!_can_modify(format), ERR_UNAVAILABLE, "Cannot generate mipmaps in compressed or custom image formats.");
	FAIL_IF_V(format == FORMAT_RGBA4444 || format == FORMAT_RGBA5551, ERR_UNAVAILABLE, "Cannot generate mipmaps in custom image formats.");
	FAIL_IF_V(width == 0 || height == 0, ERR_UNCONFIGURED, "Cannot generate mipmaps with width or height equal to 0.");
	const Error err = _make_room_for_mipmaps(true);
	if (err != OK) {
		return err;
	}

	// Opened only after the resizing, which may move the bytes.
	const PoolVector<uint8_t>::Write w = data.write();
	FAIL_IF_V(!w.ptr(), ERR_OUT_OF_MEMORY);
	with_components(format, [&]<typename T, int COUNT>() {
		int offset, size, level_width, level_height;
		get_mipmap_offset_size_and_dimensions(0, offset, size, level_width, level_height);
		for (int level = 1, count = get_mipmap_count(); level <= count; ++level) {
			const T *from = reinterpret_cast<const T *>(w.ptr() + offset);
			// The next level begins where this one ends, so source and target don't overlap.
			T *to = reinterpret_cast<T *>(w.ptr() + offset + size);
			if constexpr (COUNT >= 3) {
				if (p_renormalize) {
					halve_box_average<T, COUNT, true>(from, to, level_width, level_height);
				} else {
					halve_box_average<T, COUNT, false>(from, to, level_width, level_height);
				}
			} else {
				halve_box_average<T, COUNT, false>(from, to, level_width, level_height);
			}
			// Now describes the level just written, the source of the next turn.
			get_mipmap_offset_size_and_dimensions(level, offset, size, level_width, level_height);
		}
	});
	return OK;
}

void Image::clear_mipmaps() {
	if (mipmaps && data.size() != 0) {
		_make_room_for_mipmaps(false);
	}
}

void Image::expand_x2_hq2x() {
	FAIL_IF(!_can_modify(format));
	FAIL_IF_IMAGE_LOCKED();
	FAIL_IF(width * 2 > MAX_WIDTH, "Image width cannot be greater than " + itos(MAX_WIDTH) + ".");
	FAIL_IF(height * 2 > MAX_HEIGHT, "Image height cannot be greater than " + itos(MAX_HEIGHT) + ".");

	const bool had_mipmaps = mipmaps;
	const Format old_format = format;
	clear_mipmaps();
	convert(FORMAT_RGBA8);

	PoolVector<uint8_t> expanded;
	{
		const PoolVector<uint8_t>::Read r = data.read();
		FAIL_IF(!r.ptr());
		// Four new pixels for each old one, at 4 bytes each.
		if (expanded.resize(width * height * 16) != OK) {
			return;
		}
		const PoolVector<uint8_t>::Write w = expanded.write();
		hq2x_scale(reinterpret_cast<const uint32_t *>(r.ptr()), width, height, reinterpret_cast<uint32_t *>(w.ptr()), 48, 7, 6, 80, false,
				false);
	}
	// The size has to fit the new bytes before convert works on them.
	width *= 2;
	height *= 2;
	data = expanded;
	convert(old_format);
	if (had_mipmaps) {
		generate_mipmaps();
	}
}
