// The shader that `ParticlesMaterial` generates: the whole simulation of a particle, written out for the features that the material
// uses. Its numbers, colours and pictures are parameters.
#pragma once

#include "core/text/ustring.h"

// Bits of the material's key. The lowest ones stand for the parameters that have a texture, by their index.
enum ParticlesShaderFeature : uint32_t {
	PARTICLES_SHADER_COLOR_RAMP = 1 << 16,
	PARTICLES_SHADER_ALIGN_Y = 1 << 17,
	PARTICLES_SHADER_ROTATE_Y = 1 << 18,
	PARTICLES_SHADER_DISABLE_Z = 1 << 19,
	PARTICLES_SHADER_TRAIL_SIZE = 1 << 24,
	PARTICLES_SHADER_TRAIL_COLOR = 1 << 25,
	PARTICLES_SHADER_EMISSION_COLORS = 1 << 27,
};
// Between them, in three bits, the emission shape.
constexpr int PARTICLES_SHADER_SHAPE_SHIFT = 21;

String make_particles_shader(uint32_t p_key);
