// Fractal noise: octaves of smooth noise, each finer and weaker than the one before. The same settings give the same noise in every
// run. Any threads may sample while nobody changes the settings.
#pragma once

#include "core/image/image.h"
#include "core/object/resource.h"
#include "libraries/noise/open_simplex_noise.h"

class OpenSimplexNoise : public Resource {
	OBJECT_CLASS(OpenSimplexNoise, Resource);

	static constexpr int MAX_OCTAVES = 9;

	simplex_context octave_contexts[MAX_OCTAVES];
	int seed = 0;
	// How much of its strength an octave hands on to the next.
	float persistence = 0.5f;
	int octaves = 3;
	// The size of the first octave's features, in units of the coordinates.
	float period = 64;
	// How much finer each octave is than the one before.
	float lacunarity = 2;

	void _seed_contexts();
	void _change(float &r_setting, float p_value);
	template <int N, typename Sample>
	float _sum_octaves(float (&r_coordinates)[N], const Sample &p_sample) const;

protected:
	static void _bind_methods();

public:
	OpenSimplexNoise() { _seed_contexts(); }

	void set_seed(int p_seed);
	int get_seed() const { return seed; }
	// 1 to `MAX_OCTAVES`.
	void set_octaves(int p_octaves);
	int get_octaves() const { return octaves; }
	void set_period(float p_period) { _change(period, p_period); }
	float get_period() const { return period; }
	void set_persistence(float p_persistence) { _change(persistence, p_persistence); }
	float get_persistence() const { return persistence; }
	void set_lacunarity(float p_lacunarity) { _change(lacunarity, p_lacunarity); }
	float get_lacunarity() const { return lacunarity; }

	// Grey pictures. x of the noise runs down the rows; the seamless one can be tiled.
	Ref<Image> get_image(int p_width, int p_height) const;
	Ref<Image> get_seamless_image(int p_size) const;

	float get_noise_1d(float p_x) const { return get_noise_2d(p_x, 1); }
	float get_noise_2d(float p_x, float p_y) const;
	float get_noise_3d(float p_x, float p_y, float p_z) const;
	float get_noise_4d(float p_x, float p_y, float p_z, float p_w) const;
	float get_noise_2dv(const Vector2 &p_position) const { return get_noise_2d(p_position.x, p_position.y); }
	float get_noise_3dv(const Vector3 &p_position) const { return get_noise_3d(p_position.x, p_position.y, p_position.z); }
};
