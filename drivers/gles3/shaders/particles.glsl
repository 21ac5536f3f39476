// Steps every particle of a system, a vertex each, and writes it back.
[conditionals]
PARTICLES_COPY
USE_FRACTIONAL_DELTA
[uniforms]
emitting
system_phase
prev_system_phase
total_particles
explosiveness
randomness
time
delta
attractor_count
attractors
clear
cycle
lifetime
emission_transform
random_seed
[blocks]
UniformData 0
[feedback]
out_color
out_velocity_active
out_custom
out_xform_1
out_xform_2
out_xform_3
[vertex]
layout(location = 0) in vec4 color;
layout(location = 1) in vec4 velocity_active;
layout(location = 2) in vec4 custom;
layout(location = 3) in vec4 xform_1;
layout(location = 4) in vec4 xform_2;
layout(location = 5) in vec4 xform_3;

out vec4 out_color;
out vec4 out_velocity_active;
out vec4 out_custom;
out vec4 out_xform_1;
out vec4 out_xform_2;
out vec4 out_xform_3;

uniform bool emitting;
uniform float system_phase;
uniform float prev_system_phase;
uniform int total_particles;
uniform float explosiveness;
uniform float randomness;
uniform float time;
uniform float delta;
uniform bool clear;
uniform uint cycle;
uniform float lifetime;
uniform mat4 emission_transform;
uniform uint random_seed;

#ifdef USE_MATERIAL
layout(std140) uniform UniformData {
MATERIAL_UNIFORMS
};
#endif

VERTEX_SHADER_GLOBALS

// What the material's code sees. It has a function of its own, which it may leave early.
mat4 xform;
float mass = 1.0;
bool shader_active = false;
bool restart = false;
float local_delta = 0.0;
uint particle_number = 0u;
int index = 0;

void run_material() {
VERTEX_SHADER_CODE
}

uint hash(uint x) {
	x = ((x >> 16u) ^ x) * 0x45d9f3bu;
	x = ((x >> 16u) ^ x) * 0x45d9f3bu;
	return (x >> 16u) ^ x;
}

// When within the cycle the particle begins anew, from 0 to 1.
float get_restart_phase() {
	float phase = float(index) / float(total_particles);
	if (randomness > 0.0) {
		uint seed = cycle;
		if (phase >= system_phase) {
			seed -= 1u;
		}
		seed = seed * uint(total_particles) + uint(index);
		phase += randomness * (float(hash(seed) % 65536u) / 65536.0) / float(total_particles);
	}
	return phase * (1.0 - explosiveness);
}

void main() {
#ifdef PARTICLES_COPY
	out_color = color;
	out_velocity_active = velocity_active;
	out_custom = custom;
	out_xform_1 = xform_1;
	out_xform_2 = xform_2;
	out_xform_3 = xform_3;
#else
	index = gl_VertexID;
	local_delta = delta;
	float restart_phase = get_restart_phase();
	// How much of the cycle has gone by since then.
	float age = 0.0;
	if (system_phase > prev_system_phase) {
		restart = restart_phase >= prev_system_phase && restart_phase < system_phase;
		age = system_phase - restart_phase;
	} else if (delta > 0.0) {
		if (restart_phase >= prev_system_phase) {
			restart = true;
			age = 1.0 - restart_phase + system_phase;
		} else if (restart_phase < system_phase) {
			restart = true;
			age = system_phase - restart_phase;
		}
	}
#ifdef USE_FRACTIONAL_DELTA
	if (restart) {
		local_delta = age * lifetime;
	}
#endif

	shader_active = restart ? emitting : velocity_active.w > 0.5;
	particle_number = (system_phase < restart_phase ? cycle - 1u : cycle) * uint(total_particles) + uint(index);

#ifdef ENABLE_KEEP_DATA
	if (clear) {
#else
	if (clear || restart) {
#endif
		out_color = vec4(1.0);
		out_velocity_active = vec4(0.0);
		out_custom = vec4(0.0);
		xform = mat4(1.0);
		shader_active = shader_active && restart;
	} else {
		out_color = color;
		out_velocity_active = velocity_active;
		out_custom = custom;
		xform = transpose(mat4(xform_1, xform_2, xform_3, vec4(0.0, 0.0, 0.0, 1.0)));
	}

	if (shader_active) {
		run_material();
#ifndef DISABLE_VELOCITY
		xform[3].xyz += out_velocity_active.xyz * local_delta;
#endif
	} else {
		xform = mat4(0.0);
	}

	xform = transpose(xform);
	out_xform_1 = xform[0];
	out_xform_2 = xform[1];
	out_xform_3 = xform[2];
	out_velocity_active.w = shader_active ? 1.0 : 0.0;
#endif
}

[fragment]
#ifdef USE_MATERIAL
layout(std140) uniform UniformData {
MATERIAL_UNIFORMS
};
#endif

FRAGMENT_SHADER_GLOBALS

// Never runs, but the program needs it to link.
void main() {
LIGHT_SHADER_CODE
FRAGMENT_SHADER_CODE
}
