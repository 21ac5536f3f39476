/*
 * Computes gradient noise in two, three and four dimensions from a permutation that a seed
 * shuffles. A point is first placed in a lattice cell; then nearby vertices each add a
 * contribution that fades to zero with distance, and the sum is divided by a constant for the
 * dimension. The plane picks its four vertices by comparing coordinates, while the higher
 * dimensions go through a table made at compile time. `simplex_context_init` has to fill the
 * context before any noise is asked for; the noise functions only read it.
 */
#include "thirdparty/noise/open_simplex_noise.h"

#include <array>
#include <cmath>

// The lattice is the cubic one, squeezed along its main diagonal until its cells are made of nearly regular simplices. `STRETCH`
// takes a point to where the lattice is cubic, `SQUISH` back.
template <int N>
struct Lattice;
template <>
struct Lattice<2> {
	// For N axes STRETCH is (1 / sqrt(N + 1) - 1) / N and SQUISH is (sqrt(N + 1) - 1) / N, so
	// three axes give -1/6 and 1/3. They undo each other and can only change together. RANGE
	// scales the summed contributions down.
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
		// The index splits into octant, long axis and axis. For N = 3, index 13 is octant 1, long
		// axis 1, axis 1, and so holds +11. A set bit in the octant flips the sign of its axis.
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

// All vertices that reach into the cell at the origin: its corners, and those one step beyond a side, unless every other
// coordinate pulls them further away.
template <int N>
static constexpr auto make_vertices() {
	// 26 vertices for three axes and 72 for four. Too small a size would not compile, and too
	// large a one would leave zeroed entries that count the origin again.
	std::array<Vertex<N>, (1 << N) + 2 * N *((1 << (N - 1)) - 1)> vertices{};
	int count = 0;
	for (int code = 0; code < 1 << (2 * N); ++code) {
		Vertex<N> vertex{};
		int counts[4] = {};
		for (int axis = 0; axis < N; ++axis) {
			// Two bits per axis give 0 to 3, which stand for steps of -1 to 2.
			const int step = code >> (2 * axis) & 3;
			vertex[axis] = step - 1;
			++counts[step];
		}
		const int below = counts[0], at_0 = counts[1], at_1 = counts[2], above = counts[3];
		// A step to -1 needs another coordinate at 1, and a step to 2 needs another at 0: (-1, 1,
		// 0) is kept, (-1, 0, 0) and (2, 1, 1) are not.
		if (below + above == 0 || (below + above == 1 && (below ? at_1 : at_0) > 0)) {
			vertices[count++] = vertex;
		}
	}
	return vertices;
}

static int hash(const simplex_context *p_context, int p_hash, int p_coordinate) {
	// Masking makes the lattice repeat every 256 cells and turns -1 into 255, so negative
	// coordinates index correctly.
	return p_context->permutation[(p_hash + (p_coordinate & 255)) & 255];
}

static double gradient_dot(const simplex_context *p_context, const Vertex<2> &p_vertex, const double *p_offset) {
	// 14 clears the lowest bit, so the index is the even start of one of eight pairs.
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

	// Also false for NaN, which fails every comparison and so passes the negated test. The fields
	// are then not all set and must not be used.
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
			const double floor = std::floor(stretched);
			inside[i] = stretched - floor;
			cell[i] = int64_t(floor);
			cell_sum += cell[i];
		}
		// Takes the cell's first vertex back to the space of the point: every axis moves by the
		// same share of the sum of the cell's coordinates.
		const double squish = double(cell_sum) * Lattice<N>::SQUISH;
		for (int i = 0; i < N; ++i) {
			offset[i] = p_point[i] - (double(cell[i]) + squish);
		}
		return true;
	}

	double contribution(const simplex_context *p_context, const Vertex<N> &p_vertex) const {
		int steps = 0;
		for (const int step : p_vertex) {
			steps += step;
		}
		double from_vertex[N];
		// Squared distance is taken from 2, so a vertex counts only within sqrt(2). The fourth
		// power below reaches zero smoothly there, which is why skipping farther vertices leaves
		// no seam.
		double nearness = 2;
		for (int i = 0; i < N; ++i) {
			from_vertex[i] = offset[i] - p_vertex[i] - steps * Lattice<N>::SQUISH;
			nearness -= from_vertex[i] * from_vertex[i];
		}
		if (nearness <= 0) {
			return 0;
		}
		Vertex<N> vertex;
		for (int i = 0; i < N; ++i) {
			// Narrowing may drop high bits of a far cell, but the hash uses only the lowest eight.
			vertex[i] = int(cell[i] + p_vertex[i]);
		}
		nearness *= nearness;
		return nearness * nearness * gradient_dot(p_context, vertex, from_vertex);
	}
};

template <int N>
static double sum_vertices(const simplex_context *p_context, const double (&p_point)[N]) {
	static constexpr auto VERTICES = make_vertices<N>();
	Place<N> place;
	if (!place.find(p_point)) {
		return 0;
	}
	double value = 0;
	for (const Vertex<N> &vertex : VERTICES) {
		value += place.contribution(p_context, vertex);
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
	// Draws without repeats: the last undrawn value fills the gap, so the first `i` entries are
	// those still to be drawn and each of 0 to 255 lands in the permutation once. Changing the
	// number of advances changes the noise of every seed.
	for (int i = 255; i >= 0; --i) {
		advance();
		const int drawn = int((state + 31) % uint64_t(i + 1));
		r_context->permutation[i] = source[drawn];
		// Start of one of 24 gradients of three numbers: 255 gives 15 * 3 = 45.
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
	// The diagonal splits the cell into two triangles that share (1, 0) and (0, 1). The extra
	// vertex lies across the side nearest to the point. Inside (0.6, 0.1), `z` is 0.3 and `y` the
	// smallest, so it is (1, -1), opposite (0, 1).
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
	return sum_vertices<3>(p_context, { p_x, p_y, p_z });
}

double simplex_noise_4d(const simplex_context *p_context, double p_x, double p_y, double p_z, double p_w) {
	return sum_vertices<4>(p_context, { p_x, p_y, p_z, p_w });
}

double simplex_gradient_dot_4d(
		const simplex_context *p_context, int p_x, int p_y, int p_z, int p_w, double p_dx, double p_dy, double p_dz, double p_dw) {
	const int last = hash(p_context, hash(p_context, hash(p_context, hash(p_context, 0, p_x), p_y), p_z), p_w);
	// 252 clears the lowest two bits, giving the start of one of 64 gradients of four numbers.
	const int8_t *g = &GRADIENTS_4D[last & 252];
	return g[0] * p_dx + g[1] * p_dy + g[2] * p_dz + g[3] * p_dw;
}
