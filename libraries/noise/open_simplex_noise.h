// Smooth seeded noise in two, three and four dimensions, about -1 to 1. A vertex of the lattice has a gradient drawn from the seed;
// a point gets the sum of what the vertices around it contribute.
//
// Evaluation only reads the context: any threads at once. Points that aren't finite, or too far out to lie between vertices, give 0.
#pragma once

#include <cstdint>

struct simplex_context {
	// The numbers from 0 to 255 in an order that the seed decides.
	int16_t permutation[256];
	// Where the gradient of each entry begins in the list of 3D ones.
	int16_t gradient_index_3d[256];
};

// The result is always 0.
int simplex_context_init(int64_t p_seed, simplex_context *r_context);

double simplex_noise_2d(const simplex_context *p_context, double p_x, double p_y);
double simplex_noise_3d(const simplex_context *p_context, double p_x, double p_y, double p_z);
double simplex_noise_4d(const simplex_context *p_context, double p_x, double p_y, double p_z, double p_w);

// What a vertex contributes at an offset from it, before it fades with the distance.
double simplex_gradient_dot_4d(
		const simplex_context *p_context, int p_x, int p_y, int p_z, int p_w, double p_dx, double p_dy, double p_dz, double p_dw);
