#include "libraries/noise/open_simplex_noise.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <utility>

// The lattice is the cubic one, squeezed along its main diagonal until its cells are made of nearly regular simplices. `STRETCH`
// takes a point to where the lattice is cubic, `SQUISH` back.
template <int N>
struct Lattice;
template <>
struct Lattice<2> {
	static constexpr double STRETCH = -0.211324865405187, SQUISH = 0.366025403784439, RANGE = 47;
};
template <>
struct Lattice<3> {
	static constexpr double STRETCH = -1.0 / 6, SQUISH = 1.0 / 3, RANGE = 103;
};
template <>
struct Lattice<4> {
	static constexpr double STRETCH = -0.138196601125011, SQUISH = 0.309016994374947, RANGE = 30;
};

static constexpr int8_t GRADIENTS_2D[16] = { 5, 2, 2, 5, -5, 2, -2, 5, 5, -2, 2, -5, -5, -2, -2, -5 };

// Each octant has as many gradients as there are axes, a long step along one and short ones along the others.
template <int N>
static constexpr auto make_gradients(int p_long, int p_short, int p_first_x_sign) {
	std::array<int8_t, (N << N) * N> gradients{};
	for (int i = 0; i < int(gradients.size()); ++i) {
		const int octant = i / (N * N), long_axis = i / N % N, axis = i % N;
		const int sign = (octant >> axis & 1 ? -1 : 1) * (axis == 0 ? p_first_x_sign : 1);
		gradients[i] = int8_t(sign * (axis == long_axis ? p_long : p_short));
	}
	return gradients;
}
static constexpr auto GRADIENTS_3D = make_gradients<3>(11, 4, -1);
static constexpr auto GRADIENTS_4D = make_gradients<4>(3, 1, 1);

template <int N>
using Vertex = std::array<int, N>;

// A loop over the axes that is always unrolled.
template <int N, typename F>
static inline void for_axes(F p_function) {
	[&]<int... AXES>(std::integer_sequence<int, AXES...>) { (p_function(AXES), ...); }
	(std::make_integer_sequence<int, N>());
}

// A cell is cut across its main diagonal into as many slices as there are axes, by the sum of the coordinates inside. These vertices
// reach into each slice, nearest first, where the coordinates inside fall from axis to axis; all other points have them in another
// order. Counted from the cell's first vertex.
template <int N>
struct Slice {
	int count = 0;
	Vertex<N> vertices[20] = {};
	// Where they are once the lattice is squeezed.
	double offsets[20][N] = {};

	constexpr Slice(std::initializer_list<Vertex<N>> p_vertices) {
		for (const Vertex<N> &vertex : p_vertices) {
			int steps = 0;
			for (const int step : vertex) {
				steps += step;
			}
			for (int i = 0; i < N; ++i) {
				offsets[count][i] = vertex[i] + steps * Lattice<N>::SQUISH;
			}
			vertices[count++] = vertex;
		}
	}
};
static constexpr Slice<3> SLICES_3D[] = {
	{ { 1, 0, 0 }, { 0, 0, 0 }, { 0, 1, 0 }, { 0, 0, 1 }, { 1, 1, 0 }, { 1, 1, -1 }, { 1, 0, -1 }, { 1, -1, 0 }, { 1, 0, 1 },
			{ 0, 1, -1 } },
	{ { 1, 1, 0 }, { 1, 0, 0 }, { 1, 0, 1 }, { 0, 1, 0 }, { 0, 1, 1 }, { 0, 0, 1 }, { 2, 0, 0 }, { 1, 1, 1 }, { 1, 1, -1 }, { 0, 0, 0 } },
	{ { 1, 1, 1 }, { 1, 1, 0 }, { 1, 0, 1 }, { 0, 1, 1 }, { 2, 1, 0 }, { 2, 0, 0 }, { 1, 2, 0 }, { 1, 0, 0 }, { 2, 0, 1 }, { 0, 1, 0 } },
};
static constexpr Slice<4> SLICES_4D[] = {
	{ { 1, 0, 0, 0 }, { 0, 0, 0, 0 }, { 0, 1, 0, 0 }, { 0, 0, 1, 0 }, { 0, 0, 0, 1 }, { 1, 1, 0, 0 }, { 1, 1, 0, -1 }, { 1, 1, -1, 0 },
			{ 1, 0, 0, -1 }, { 1, 0, -1, 0 }, { 1, -1, 0, 0 }, { 1, 0, 1, 0 }, { 1, 0, 1, -1 }, { 0, 1, 0, -1 }, { 0, 1, -1, 0 },
			{ 1, 0, 0, 1 }, { 0, 0, 1, -1 } },
	{ { 1, 1, 0, 0 }, { 1, 0, 0, 0 }, { 1, 0, 1, 0 }, { 0, 1, 0, 0 }, { 1, 0, 0, 1 }, { 0, 1, 1, 0 }, { 0, 0, 1, 0 }, { 0, 0, 0, 1 },
			{ 0, 1, 0, 1 }, { 0, 0, 1, 1 }, { 2, 0, 0, 0 }, { 0, 0, 0, 0 }, { 1, 1, 1, 0 }, { 1, 1, 1, -1 }, { 1, 1, 0, -1 },
			{ 1, 1, -1, 0 }, { 1, 1, 0, 1 }, { 1, 0, 1, -1 }, { 1, 0, 1, 1 }, { 0, 1, 1, -1 } },
	{ { 1, 1, 1, 0 }, { 1, 1, 0, 0 }, { 1, 1, 0, 1 }, { 1, 0, 1, 0 }, { 1, 0, 1, 1 }, { 1, 0, 0, 1 }, { 0, 1, 1, 0 }, { 0, 1, 1, 1 },
			{ 0, 1, 0, 1 }, { 0, 0, 1, 1 }, { 1, 1, 1, 1 }, { 1, 1, 1, -1 }, { 2, 1, 0, 0 }, { 2, 0, 0, 0 }, { 1, 2, 0, 0 }, { 1, 0, 0, 0 },
			{ 2, 0, 1, 0 }, { 0, 1, 0, 0 }, { 2, 0, 0, 1 }, { 0, 0, 1, 0 } },
	{ { 1, 1, 1, 1 }, { 1, 1, 1, 0 }, { 1, 1, 0, 1 }, { 1, 0, 1, 1 }, { 0, 1, 1, 1 }, { 2, 1, 1, 0 }, { 2, 1, 0, 0 }, { 1, 2, 1, 0 },
			{ 1, 2, 0, 0 }, { 1, 1, 2, 0 }, { 1, 1, 0, 0 }, { 2, 1, 0, 1 }, { 2, 0, 1, 0 }, { 1, 2, 0, 1 }, { 1, 0, 1, 0 }, { 2, 0, 1, 1 },
			{ 0, 1, 1, 0 } },
};

static int hash(const simplex_context *p_context, int p_hash, int p_coordinate) {
	return p_context->permutation[(p_hash + (p_coordinate & 255)) & 255];
}

static double gradient_dot(const simplex_context *p_context, const Vertex<2> &p_vertex, const double *p_offset) {
	const int8_t *g = &GRADIENTS_2D[hash(p_context, hash(p_context, 0, p_vertex[0]), p_vertex[1]) & 14];
	return g[0] * p_offset[0] + g[1] * p_offset[1];
}

static double gradient_dot(const simplex_context *p_context, const Vertex<3> &p_vertex, const double *p_offset) {
	const int last = hash(p_context, hash(p_context, 0, p_vertex[0]), p_vertex[1]) + (p_vertex[2] & 255);
	const int8_t *g = &GRADIENTS_3D[p_context->gradient_index_3d[last & 255]];
	return g[0] * p_offset[0] + g[1] * p_offset[1] + g[2] * p_offset[2];
}

static double gradient_dot(const simplex_context *p_context, const Vertex<4> &p_vertex, const double *p_offset) {
	return simplex_gradient_dot_4d(
			p_context, p_vertex[0], p_vertex[1], p_vertex[2], p_vertex[3], p_offset[0], p_offset[1], p_offset[2], p_offset[3]);
}

// A point and the lattice cell that it is in.
template <int N>
struct Place {
	int64_t cell[N];
	// From the cell's first vertex, and the same where the lattice is cubic.
	double offset[N];
	double inside[N];

	bool find(const double (&p_point)[N]) {
		double sum = 0;
		for (const double coordinate : p_point) {
			// Beyond this numbers have no fraction.
			if (!(std::abs(coordinate) < 0x1p50)) {
				return false;
			}
			sum += coordinate;
		}
		int64_t cell_sum = 0;
		for (int i = 0; i < N; ++i) {
			const double stretched = p_point[i] + sum * Lattice<N>::STRETCH;
			cell[i] = int64_t(stretched);
			cell[i] -= stretched < double(cell[i]);
			inside[i] = stretched - double(cell[i]);
			cell_sum += cell[i];
		}
		const double squish = double(cell_sum) * Lattice<N>::SQUISH;
		for (int i = 0; i < N; ++i) {
			offset[i] = p_point[i] - (double(cell[i]) + squish);
		}
		return true;
	}

	// What is left of a vertex's reach at an offset from the cell. 0 or less is out of reach.
	static double get_nearness(const Vertex<N> &p_vertex, const double (&p_offset)[N], double *r_from_vertex = nullptr) {
		int steps = 0;
		for (const int step : p_vertex) {
			steps += step;
		}
		double nearness = 2;
		for (int i = 0; i < N; ++i) {
			const double from_vertex = p_offset[i] - p_vertex[i] - steps * Lattice<N>::SQUISH;
			nearness -= from_vertex * from_vertex;
			if (r_from_vertex) {
				r_from_vertex[i] = from_vertex;
			}
		}
		return nearness;
	}

	double contribution(const simplex_context *p_context, const Vertex<N> &p_vertex) const {
		double from_vertex[N];
		double nearness = get_nearness(p_vertex, offset, from_vertex);
		if (nearness <= 0) {
			return 0;
		}
		Vertex<N> vertex;
		for (int i = 0; i < N; ++i) {
			vertex[i] = int(cell[i] + p_vertex[i]);
		}
		nearness *= nearness;
		return nearness * nearness * gradient_dot(p_context, vertex, from_vertex);
	}
};

template <int N>
static double sum_vertices(const simplex_context *p_context, const Slice<N> (&p_slices)[N], const double (&p_point)[N]) {
	Place<N> place;
	if (!place.find(p_point)) {
		return 0;
	}
	// Of each axis, counted from the one with the largest coordinate inside.
	int ranks[N];
	double offset[N];
	double sum = 0;
	for_axes<N>([&](int p_axis) {
		const double inside = place.inside[p_axis];
		ranks[p_axis] = 0;
		for_axes<N>(
				[&](int p_other) { ranks[p_axis] += p_other < p_axis ? place.inside[p_other] >= inside : place.inside[p_other] > inside; });
		offset[ranks[p_axis]] = place.offset[p_axis];
		sum += inside;
	});
	const Slice<N> &slice = p_slices[std::min(int(sum), N - 1)];
	double value = 0;
	for (int i = 0; i < slice.count; ++i) {
		double from_vertex[N];
		double nearness = 2;
		for_axes<N>([&](int p_axis) {
			from_vertex[p_axis] = offset[p_axis] - slice.offsets[i][p_axis];
			nearness -= from_vertex[p_axis] * from_vertex[p_axis];
		});
		if (nearness > 0) {
			Vertex<N> vertex;
			double in_order[N];
			for_axes<N>([&](int p_axis) {
				vertex[p_axis] = int(place.cell[p_axis]) + slice.vertices[i][ranks[p_axis]];
				in_order[p_axis] = from_vertex[ranks[p_axis]];
			});
			nearness *= nearness;
			value += nearness * nearness * gradient_dot(p_context, vertex, in_order);
		}
	}
	return value / Lattice<N>::RANGE;
}

int simplex_context_init(int64_t p_seed, simplex_context *r_context) {
	int16_t source[256];
	for (int i = 0; i < 256; ++i) {
		source[i] = int16_t(i);
	}
	uint64_t state = uint64_t(p_seed);
	const auto advance = [&] { state = state * 6364136223846793005u + 1442695040888963407u; };
	advance();
	advance();
	advance();
	for (int i = 255; i >= 0; --i) {
		advance();
		const int drawn = int((state + 31) % uint64_t(i + 1));
		r_context->permutation[i] = source[drawn];
		r_context->gradient_index_3d[i] = int16_t(source[drawn] % 24 * 3);
		source[drawn] = source[i];
	}
	return 0;
}

// At most four vertices reach a point of the plane: three corners of its triangle and one more.
double simplex_noise_2d(const simplex_context *p_context, double p_x, double p_y) {
	Place<2> place;
	if (!place.find({ p_x, p_y })) {
		return 0;
	}
	const double x = place.inside[0], y = place.inside[1];
	Vertex<2> corner, extra;
	if (x + y <= 1) {
		const double z = 1 - (x + y);
		corner = { 0, 0 };
		extra = z <= x && z <= y ? Vertex<2>{ 1, 1 } : x > y ? Vertex<2>{ 1, -1 } : Vertex<2>{ -1, 1 };
	} else {
		const double z = 2 - (x + y);
		corner = { 1, 1 };
		extra = z >= x && z >= y ? Vertex<2>{ 0, 0 } : x > y ? Vertex<2>{ 2, 0 } : Vertex<2>{ 0, 2 };
	}
	double value = place.contribution(p_context, { 1, 0 });
	value += place.contribution(p_context, { 0, 1 });
	value += place.contribution(p_context, corner);
	value += place.contribution(p_context, extra);
	return value / Lattice<2>::RANGE;
}

double simplex_noise_3d(const simplex_context *p_context, double p_x, double p_y, double p_z) {
	return sum_vertices<3>(p_context, SLICES_3D, { p_x, p_y, p_z });
}

double simplex_noise_4d(const simplex_context *p_context, double p_x, double p_y, double p_z, double p_w) {
	return sum_vertices<4>(p_context, SLICES_4D, { p_x, p_y, p_z, p_w });
}

double simplex_gradient_dot_4d(
		const simplex_context *p_context, int p_x, int p_y, int p_z, int p_w, double p_dx, double p_dy, double p_dz, double p_dw) {
	const int last = hash(p_context, hash(p_context, hash(p_context, hash(p_context, 0, p_x), p_y), p_z), p_w);
	const int8_t *g = &GRADIENTS_4D[last & 252];
	return g[0] * p_dx + g[1] * p_dy + g[2] * p_dz + g[3] * p_dw;
}
