/*
 * Sums octaves of simplex noise into one value and paints grey images from such values. The
 * samplers go through `_sum_octaves`, which uses one seeded context per octave; `get_image` and
 * `get_seamless_image` run a sampler for each pixel through `draw` and `to_grey`. Sampling changes
 * nothing in the object, while setters that alter a value emit `changed`, on which a texture can
 * redraw. `octave_contexts` must follow `seed`, so it is filled on construction and again in
 * `set_seed`.
 */
#include "modules/opensimplex/open_simplex_noise.h"

#include "core/object/class_db.h"

void OpenSimplexNoise::_seed_contexts() {
	for (int i = 0; i < MAX_OCTAVES; ++i) {
		// Seed 5 gives the octaves 5, 7, 9 and so on. The sum is unsigned because it may pass the
		// largest int: 2147483647 + 2 wraps to -2147483647. All contexts are filled, so
		// `set_octaves` needn't seed again.
		simplex_context_init(int32_t(uint32_t(seed) + 2 * uint32_t(i)), &octave_contexts[i]);
	}
}

void OpenSimplexNoise::_change(float &r_setting, float p_value) {
	if (r_setting != p_value) {
		r_setting = p_value;
		emit_changed();
	}
}

void OpenSimplexNoise::set_seed(int p_seed) {
	if (seed != p_seed) {
		seed = p_seed;
		_seed_contexts();
		emit_changed();
	}
}

void OpenSimplexNoise::set_octaves(int p_octaves) {
	if (p_octaves == octaves) {
		return;
	}
	// More octaves would read past the end of `octave_contexts`, so 10 is refused and the old
	// number stays. Too few are raised instead: 0 and -3 both become 1.
	FAIL_IF(p_octaves > MAX_OCTAVES,
			vformat("The number of OpenSimplexNoise octaves is limited to %d; ignoring the new value.", MAX_OCTAVES));
	octaves = MAX(p_octaves, 1);
	emit_changed();
}

// The coordinates are those that the sample reads: they get finer from one octave to the next.
template <int N, typename Sample>
float OpenSimplexNoise::_sum_octaves(float (&r_coordinates)[N], const Sample &p_sample) const {
	// Changes the caller's array, which the sample has captured by reference; that is how each
	// call of `p_sample` sees new coordinates. With the defaults an x of 128 is sampled at 2, 4
	// and 8.
	for (float &coordinate : r_coordinates) {
		coordinate /= period;
	}
	float sum = float(p_sample(&octave_contexts[0]));
	float amplitude = 1, total = 1;
	for (int i = 1; i < octaves; ++i) {
		for (float &coordinate : r_coordinates) {
			coordinate *= lacunarity;
		}
		amplitude *= persistence;
		total += amplitude;
		sum += float(p_sample(&octave_contexts[i])) * amplitude;
	}
	// Dividing by the sum of the weights keeps the range of a single octave, whatever their
	// number. With a persistence of 0.5, three octaves weigh 1, 0.5 and 0.25, and the total is
	// 1.75.
	return sum / total;
}

float OpenSimplexNoise::get_noise_2d(float p_x, float p_y) const {
	float at[] = { p_x, p_y };
	return _sum_octaves(at, [&](const simplex_context *p_context) { return simplex_noise_2d(p_context, at[0], at[1]); });
}

float OpenSimplexNoise::get_noise_3d(float p_x, float p_y, float p_z) const {
	float at[] = { p_x, p_y, p_z };
	return _sum_octaves(at, [&](const simplex_context *p_context) { return simplex_noise_3d(p_context, at[0], at[1], at[2]); });
}

float OpenSimplexNoise::get_noise_4d(float p_x, float p_y, float p_z, float p_w) const {
	float at[] = { p_x, p_y, p_z, p_w };
	return _sum_octaves(at, [&](const simplex_context *p_context) { return simplex_noise_4d(p_context, at[0], at[1], at[2], at[3]); });
}

static uint8_t to_grey(float p_noise) {
	const float grey = float(p_noise * 0.5 + 0.5);
	// Maps -1 to 0, 0 to 127 (127.5 cut off) and 1 to 255. Values outside are clamped, and NaN
	// fails the comparison below and becomes 0, since converting either straight to a byte would
	// be undefined.
	const double byte = grey * 255.0;
	return byte > 0 ? uint8_t(MIN(byte, 255.0)) : 0;
}

// The noise gets row and column. Sizes that no image can have are left to `Image` to report.
template <typename Noise>
static Ref<Image> draw(int p_width, int p_height, const Noise &p_noise) {
	PoolVector<uint8_t> pixels;
	// Checked before the product below is formed, so that huge or negative sizes never reach it.
	// For such sizes `pixels` stays empty.
	if (p_width > 0 && p_height > 0 && p_width <= Image::MAX_WIDTH && p_height <= Image::MAX_HEIGHT) {
		FAIL_IF_V(pixels.resize(p_width * p_height) != OK, memnew(Image));
		// Lives in this block only, so the write access has ended when the image takes the pixels.
		PoolVector<uint8_t>::Write write = pixels.write();
		for (int row = 0; row < p_height; ++row) {
			for (int column = 0; column < p_width; ++column) {
				write[row * p_width + column] = to_grey(p_noise(row, column));
			}
		}
	}
	return memnew(Image(p_width, p_height, false, Image::FORMAT_L8, pixels));
}

Ref<Image> OpenSimplexNoise::get_image(int p_width, int p_height) const {
	return draw(p_width, p_height, [&](int p_row, int p_column) { return get_noise_2d(float(p_row), float(p_column)); });
}

// Rows and columns each go once around a circle of their own, in two planes of the four dimensions.
Ref<Image> OpenSimplexNoise::get_seamless_image(int p_size) const {
	// The circle's circumference equals `p_size`, so a step of one pixel moves about one unit, and
	// features are about as large as in `get_image`. For 512 pixels the radius is about 81.5.
	const float radius = float(p_size / Math_TAU);
	const auto get_angle = [&](int p_step) { return float(float(p_step) / float(p_size) * Math_TAU); };
	return draw(p_size, p_size, [&](int p_row, int p_column) {
		// The last column of 512 lies at 511/512 of the circle, and one more step would be column
		// 0 again; that is why the edges meet. The same holds for the rows.
		const float a = get_angle(p_row), b = get_angle(p_column);
		return get_noise_4d(std::sin(b) * radius, std::cos(b) * radius, std::sin(a) * radius, std::cos(a) * radius);
	});
}

void OpenSimplexNoise::_bind_methods() {
	ClassDB::bind_method({ "get_seed" }, &OpenSimplexNoise::get_seed);
	ClassDB::bind_method({ "set_seed", "seed" }, &OpenSimplexNoise::set_seed);
	ClassDB::bind_method({ "set_octaves", "octave_count" }, &OpenSimplexNoise::set_octaves);
	ClassDB::bind_method({ "get_octaves" }, &OpenSimplexNoise::get_octaves);
	ClassDB::bind_method({ "set_period", "period" }, &OpenSimplexNoise::set_period);
	ClassDB::bind_method({ "get_period" }, &OpenSimplexNoise::get_period);
	ClassDB::bind_method({ "set_persistence", "persistence" }, &OpenSimplexNoise::set_persistence);
	ClassDB::bind_method({ "get_persistence" }, &OpenSimplexNoise::get_persistence);
	ClassDB::bind_method({ "set_lacunarity", "lacunarity" }, &OpenSimplexNoise::set_lacunarity);
	ClassDB::bind_method({ "get_lacunarity" }, &OpenSimplexNoise::get_lacunarity);
	ClassDB::bind_method({ "get_image", "width", "height" }, &OpenSimplexNoise::get_image);
	ClassDB::bind_method({ "get_seamless_image", "size" }, &OpenSimplexNoise::get_seamless_image);
	ClassDB::bind_method({ "get_noise_1d", "x" }, &OpenSimplexNoise::get_noise_1d);
	ClassDB::bind_method({ "get_noise_2d", "x", "y" }, &OpenSimplexNoise::get_noise_2d);
	ClassDB::bind_method({ "get_noise_3d", "x", "y", "z" }, &OpenSimplexNoise::get_noise_3d);
	ClassDB::bind_method({ "get_noise_4d", "x", "y", "z", "w" }, &OpenSimplexNoise::get_noise_4d);
	ClassDB::bind_method({ "get_noise_2dv", "pos" }, &OpenSimplexNoise::get_noise_2dv);
	ClassDB::bind_method({ "get_noise_3dv", "pos" }, &OpenSimplexNoise::get_noise_3dv);

	BIND_PROPERTY(PropertyInfo(Variant::INT, "seed"), "set_seed", "get_seed");
	// The ranges here are hints for the editor. Of these setters just `set_octaves` enforces its
	// own.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "octaves", PROPERTY_HINT_RANGE, vformat("1,%d,1", MAX_OCTAVES)), "set_octaves", "get_octaves");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "period", PROPERTY_HINT_RANGE, "0.1,256.0,0.1"), "set_period", "get_period");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "persistence", PROPERTY_HINT_RANGE, "0.0,1.0,0.001"), "set_persistence", "get_persistence");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "lacunarity", PROPERTY_HINT_RANGE, "0.1,4.0,0.01"), "set_lacunarity", "get_lacunarity");
}
