// What all that describes particles is told alike: the nodes that simulate them on the CPU, and the material that does on the GPU.
//
// Classes name their enumerations themselves, from the lists below, so that scripts find them there.
#pragma once

#include "core/object/class_db.h"

// Each has a base value, a randomness and a curve over the particle's life.
#define PARTICLE_PARAMETERS(X)                                                                                                             \
	X(PARAM_INITIAL_LINEAR_VELOCITY)                                                                                                       \
	X(PARAM_ANGULAR_VELOCITY)                                                                                                              \
	X(PARAM_ORBIT_VELOCITY)                                                                                                                \
	X(PARAM_LINEAR_ACCEL)                                                                                                                  \
	X(PARAM_RADIAL_ACCEL)                                                                                                                  \
	X(PARAM_TANGENTIAL_ACCEL)                                                                                                              \
	X(PARAM_DAMPING)                                                                                                                       \
	X(PARAM_ANGLE)                                                                                                                         \
	X(PARAM_SCALE)                                                                                                                         \
	X(PARAM_HUE_VARIATION)                                                                                                                 \
	X(PARAM_ANIM_SPEED)                                                                                                                    \
	X(PARAM_ANIM_OFFSET)                                                                                                                   \
	X(PARAM_MAX)

#define PARTICLE_FLAGS(X)                                                                                                                  \
	X(FLAG_ALIGN_Y_TO_VELOCITY)                                                                                                            \
	X(FLAG_ROTATE_Y)                                                                                                                       \
	X(FLAG_DISABLE_Z)                                                                                                                      \
	X(FLAG_MAX)

#define PARTICLE_ENUMERATOR(m_name) m_name,
#define BIND_PARTICLE_CONSTANT(m_name) BIND_ENUM_CONSTANT(m_name);

// Four times what editors offer. Each takes some hundred bytes, which a wrong number must not multiply without end.
constexpr int MAX_PARTICLES = 1 << 22;

// Of "emission_shape" in the nodes; the upper bit is a mark for outside tools, which the engine only carries.
constexpr uint32_t PARTICLE_SHAPE_USAGE = PROPERTY_USAGE_DEFAULT | 1 << 16;

// What an untouched curve of the parameter is to reach from and to; both 0 for those that leave it alone. By index.
struct ParticleCurveRange {
	float min = 0;
	float max = 0;
};
ParticleCurveRange get_particle_curve_range(int p_parameter);

// The properties of the parameters, each with its randomness and curve, and of the colour between them. The accessors are bound first.
enum ParticleOwner {
	PARTICLE_OWNER_NODE_2D,
	PARTICLE_OWNER_NODE_3D,
	PARTICLE_OWNER_MATERIAL,
};
void bind_particle_parameters(const StringName &p_class, ParticleOwner p_owner);
