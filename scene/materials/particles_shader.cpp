/*
 * Builds the text of a particle shader by walking a fixed table of pieces and joining those whose
 * conditions the material's key meets. Table order is the order of the finished program: uniforms,
 * helper functions, then `vertex()` with a branch for birth, a branch for the living particle, and
 * the colour, orientation and scale that both share. Pieces use variables that earlier pieces
 * declare, such as `alt_seed` and `tv`, so they can't be moved freely. Each random draw also
 * advances `alt_seed`, so a draw that is added or removed changes the results of those after it.
 */
#include "scene/materials/particles_shader.h"

namespace {

// Bits 0 to 11 mark the parameters that have a texture. Each has a piece that reads the texture
// and a twin that declares the same variable as a constant, so that later code needs no condition:
// 1.0 for the scale, which is a factor, and 0.0 for the others. In a living particle the textures
// are read at `tv`, its age as a share of its own life. With `CUSTOM.y` at 0.4 and `CUSTOM.w` at
// 0.8, `tv` is 0.5.
enum : uint32_t {
	// In a living particle the texture replaces the speed at every step, after the forces were
	// added. Only the direction of `VELOCITY` survives, so accelerations bend the path but build
	// up no speed.
	HAS_SPEED = 1 << 0,
	// The angle is worked out anew from the age and not summed up step by step. Halfway through a
	// `LIFETIME` of 2 seconds, 90 degrees per second give 0.5 * 2 * 90 = 90 degrees. A texture
	// value therefore counts for the whole time since birth.
	HAS_ANGULAR_VELOCITY = 1 << 1,
	// Takes effect only together with `FLAT`, as both pieces that declare `tex_orbit_velocity` and
	// the one that uses it need that bit. The value is in turns per second around the origin of
	// the emission transform, and moves the position without touching `VELOCITY`.
	HAS_ORBIT_VELOCITY = 1 << 2,
	// Acts along the current velocity. A particle at rest gets none, as it has no direction to
	// normalize.
	HAS_LINEAR_ACCEL = 1 << 3,
	// Points away from the origin of the emission transform, so negative values pull inwards.
	// Exactly at the origin it adds nothing.
	HAS_RADIAL_ACCEL = 1 << 4,
	// With `FLAT` this is at right angles to the radius within the plane; otherwise it is at right
	// angles to both the radius and gravity.
	HAS_TANGENTIAL_ACCEL = 1 << 5,
	// Takes `damp * DELTA` off the speed and stops at zero, so that a particle never turns back:
	// speed 1 with damping 8 and a step of 0.1 gives 0.2, then 0. It comes after the speed
	// texture, which would otherwise overwrite its result.
	HAS_DAMPING = 1 << 6,
	// Read at 0.0 at birth and at `tv` later. Both branches scale the angle with `angle_rand`,
	// which is drawn before they part, from a seed made of the particle's number.
	HAS_ANGLE = 1 << 7,
	// Multiplies a scale that lies between `scale` and 1.0: with `scale` 3, `scale_random` 1 and a
	// draw of 0.5, that is 2. The lower limit of 0.000001 keeps the axes from shrinking to
	// nothing, as the next step has to normalize some of them again.
	HAS_SCALE = 1 << 8,
	// The value is in turns, so 0.5 is half the colour circle. At angle 0 the first two matrices
	// add up to nearly the identity, which leaves the colour as it was.
	HAS_HUE_VARIATION = 1 << 9,
	// Multiplied by `CUSTOM.y`, the share of the full `LIFETIME` and not of the particle's own
	// life: speed 2 has advanced by 1.0 when `CUSTOM.y` is 0.5. The birth branch has no such term,
	// as the age is zero there.
	HAS_ANIM_SPEED = 1 << 10,
	// Goes into `CUSTOM.z` in both branches, each time with the same `anim_offset_rand`.
	HAS_ANIM_OFFSET = 1 << 11,
	// The ramp takes the place of `color_value` and is not multiplied with it. The hue is turned
	// first; colours from emission points and trails are multiplied in afterwards and keep their
	// hue.
	RAMP = PARTICLES_SHADER_COLOR_RAMP,
	// Turns the Y axis along the velocity, or keeps the last axis when the particle is at rest.
	// One of four pieces is chosen by `FLAT` and `ALIGN`, and each brings the axes back to unit
	// length. Without that, the scale at the end would be multiplied in again at every step.
	ALIGN = PARTICLES_SHADER_ALIGN_Y,
	// Has a piece only without `FLAT`. It turns the particle around its own Y axis by `CUSTOM.x`,
	// after the alignment and before the scale.
	ROTATE = PARTICLES_SHADER_ROTATE_Y,
	// Keeps the simulation in the XY plane. Z is cleared at birth, after the emission transform,
	// and again at the end of every step, since gravity may have a Z part.
	FLAT = PARTICLES_SHADER_DISABLE_Z,
	// Spreads the modifier over the particles of one trail: with a `trail_divisor` of 4, particle
	// 6 reads it at (6 % 4) / 3, about 0.67. The test for more than 1 avoids a division by zero.
	// It is applied after the lower limit of the scale, so the result may be smaller than that.
	TRAIL_SIZE = PARTICLES_SHADER_TRAIL_SIZE,
	// Placed like the size modifier. Particles of one trail share a seed, as `NUMBER` is divided
	// by `trail_divisor` first: with 4, particles 4 to 7 all use base number 1.
	TRAIL_COLOR = PARTICLES_SHADER_TRAIL_COLOR,
	// Counts only together with `POINTS`; with the other shapes no piece asks for it. The colour
	// is fetched at every step, which is why the point is drawn before the branches and not just
	// at birth.
	EMISSION_COLORS = PARTICLES_SHADER_EMISSION_COLORS,
	// What the shape stands for. Directed points are points, too.
	SPHERE = 1u << 28,
	// The extents are half sizes: each axis is drawn from -1 to 1 and multiplied, so an extent of
	// 2 reaches from -2 to 2.
	BOX = 1u << 29,
	// A point's index becomes a texel, row by row: point 6 in a texture 4 wide is at (2, 1). A
	// draw can be exactly 1.0, which would give the index `emission_texture_point_count`; `min`
	// brings it back to the last point.
	POINTS = 1u << 30,
	// Turns the start velocity by the normal stored for the point. With `FLAT` the X axis is
	// turned onto the normal, otherwise the Z axis. The points texture is declared in its own
	// piece here, and `POINTS` without `DIRECTED` has another, so that each program declares it
	// once.
	DIRECTED = 1u << 31,
};
// Indexed by the shape number of the key. Entries 5 to 7 are zero, as 0 is, and add no position of
// their own: the particle starts at the emission transform. A sphere emits from its surface: with
// radius 5 and `s` at 0.6, the height is 3 and the ring around it has radius 4.
constexpr uint32_t SHAPES[8] = { 0, SPHERE, BOX, POINTS, POINTS | DIRECTED };

// A piece of the text, for materials that have all of the first features and none of the second.
struct Piece {
	// Zero is met by every material. Several bits must all be there: `POINTS | EMISSION_COLORS`
	// needs both.
	uint32_t needed;
	// A single one of these bits is enough to leave the piece out. The same bit as `needed` in one
	// piece and as `excluded` in the next makes an either-or, of which exactly one gets into the
	// text.
	uint32_t excluded;
	const char *text;
};

// clang-format off
constexpr Piece PIECES[] = {
	{ 0, 0,
			R"(shader_type particles;
uniform vec3 direction;
uniform float spread;
uniform float flatness;
uniform float initial_linear_velocity;
uniform float initial_angle;
uniform float angular_velocity;
uniform float orbit_velocity;
uniform float linear_accel;
uniform float radial_accel;
uniform float tangent_accel;
uniform float damping;
uniform float scale;
uniform float hue_variation;
uniform float anim_speed;
uniform float anim_offset;
uniform float initial_linear_velocity_random;
uniform float initial_angle_random;
uniform float angular_velocity_random;
uniform float orbit_velocity_random;
uniform float linear_accel_random;
uniform float radial_accel_random;
uniform float tangent_accel_random;
uniform float damping_random;
uniform float scale_random;
uniform float hue_variation_random;
uniform float anim_speed_random;
uniform float anim_offset_random;
uniform float lifetime_randomness;
)" },
	{ SPHERE, 0,
			R"(uniform float emission_sphere_radius;
)" },
	{ BOX, 0,
			R"(uniform vec3 emission_box_extents;
)" },
	{ POINTS, DIRECTED,
			R"(uniform sampler2D emission_texture_points : hint_black;
uniform int emission_texture_point_count;
)" },
	{ POINTS | EMISSION_COLORS, DIRECTED,
			R"(uniform sampler2D emission_texture_color : hint_white;
)" },
	{ DIRECTED, 0,
			R"(uniform sampler2D emission_texture_normal : hint_black;
uniform sampler2D emission_texture_points : hint_black;
uniform int emission_texture_point_count;
)" },
	{ DIRECTED | EMISSION_COLORS, 0,
			R"(uniform sampler2D emission_texture_color : hint_white;
)" },
	{ 0, 0,
			R"(uniform vec4 color_value : hint_color;
uniform int trail_divisor;
uniform vec3 gravity;
)" },
	{ RAMP, 0,
			R"(uniform sampler2D color_ramp;
)" },
	{ HAS_SPEED, 0,
			R"(uniform sampler2D linear_velocity_texture;
)" },
	{ HAS_ORBIT_VELOCITY, 0,
			R"(uniform sampler2D orbit_velocity_texture;
)" },
	{ HAS_ANGULAR_VELOCITY, 0,
			R"(uniform sampler2D angular_velocity_texture;
)" },
	{ HAS_LINEAR_ACCEL, 0,
			R"(uniform sampler2D linear_accel_texture;
)" },
	{ HAS_RADIAL_ACCEL, 0,
			R"(uniform sampler2D radial_accel_texture;
)" },
	{ HAS_TANGENTIAL_ACCEL, 0,
			R"(uniform sampler2D tangent_accel_texture;
)" },
	{ HAS_DAMPING, 0,
			R"(uniform sampler2D damping_texture;
)" },
	{ HAS_ANGLE, 0,
			R"(uniform sampler2D angle_texture;
)" },
	{ HAS_SCALE, 0,
			R"(uniform sampler2D scale_texture;
)" },
	{ HAS_HUE_VARIATION, 0,
			R"(uniform sampler2D hue_variation_texture;
)" },
	{ HAS_ANIM_SPEED, 0,
			R"(uniform sampler2D anim_speed_texture;
)" },
	{ HAS_ANIM_OFFSET, 0,
			R"(uniform sampler2D anim_offset_texture;
)" },
	{ TRAIL_SIZE, 0,
			R"(uniform sampler2D trail_size_modifier;
)" },
	{ TRAIL_COLOR, 0,
			R"(uniform sampler2D trail_color_modifier;
)" },
	{ 0, 0,
			R"(

float rand_from_seed(inout uint seed) {
	int k;
	int s = int(seed);
	if (s == 0)
	s = 305420679;
	k = s / 127773;
	s = 16807 * (s - k * 127773) - 2836 * k;
	if (s < 0)
		s += 2147483647;
	seed = uint(s);
	return float(seed % uint(65536)) / 65535.0;
}

float rand_from_seed_m1_p1(inout uint seed) {
	return rand_from_seed(seed) * 2.0 - 1.0;
}

uint hash(uint x) {
	x = ((x >> uint(16)) ^ x) * uint(73244475);
	x = ((x >> uint(16)) ^ x) * uint(73244475);
	x = (x >> uint(16)) ^ x;
	return x;
}

void vertex() {
	uint base_number = NUMBER / uint(trail_divisor);
	uint alt_seed = hash(base_number + uint(1) + RANDOM_SEED);
	float angle_rand = rand_from_seed(alt_seed);
	float scale_rand = rand_from_seed(alt_seed);
	float hue_rot_rand = rand_from_seed(alt_seed);
	float anim_offset_rand = rand_from_seed(alt_seed);
	float pi = 3.14159;
	float degree_to_rad = pi / 180.0;

)" },
	{ POINTS, 0,
			R"(	int point = min(emission_texture_point_count - 1, int(rand_from_seed(alt_seed) * float(emission_texture_point_count)));
	ivec2 emission_tex_size = textureSize(emission_texture_points, 0);
	ivec2 emission_tex_ofs = ivec2(point % emission_tex_size.x, point / emission_tex_size.x);
)" },
	{ 0, 0,
			R"(	bool restart = false;
	float tv = 0.0;
	if (CUSTOM.y > CUSTOM.w) {
		restart = true;
		tv = 1.0;
	}

	if (RESTART || restart) {
)" },
	{ HAS_SPEED, 0,
			R"(		float tex_linear_velocity = textureLod(linear_velocity_texture, vec2(0.0, 0.0), 0.0).r;
)" },
	{ 0, HAS_SPEED,
			R"(		float tex_linear_velocity = 0.0;
)" },
	{ HAS_ANGLE, 0,
			R"(		float tex_angle = textureLod(angle_texture, vec2(0.0, 0.0), 0.0).r;
)" },
	{ 0, HAS_ANGLE,
			R"(		float tex_angle = 0.0;
)" },
	{ HAS_ANIM_OFFSET, 0,
			R"(		float tex_anim_offset = textureLod(anim_offset_texture, vec2(0.0, 0.0), 0.0).r;
)" },
	{ 0, HAS_ANIM_OFFSET,
			R"(		float tex_anim_offset = 0.0;
)" },
	{ 0, 0,
			R"(		float spread_rad = spread * degree_to_rad;
)" },
	{ FLAT, 0,
			R"(		float angle1_rad = rand_from_seed_m1_p1(alt_seed) * spread_rad;
		angle1_rad += direction.x != 0.0 ? atan(direction.y, direction.x) : sign(direction.y) * (pi / 2.0);
		vec3 rot = vec3(cos(angle1_rad), sin(angle1_rad), 0.0);
		VELOCITY = rot * initial_linear_velocity * mix(1.0, rand_from_seed(alt_seed), initial_linear_velocity_random);
)" },
	{ 0, FLAT,
			R"(		float angle1_rad = rand_from_seed_m1_p1(alt_seed) * spread_rad;
		float angle2_rad = rand_from_seed_m1_p1(alt_seed) * spread_rad * (1.0 - flatness);
		angle1_rad += direction.z != 0.0 ? atan(direction.x, direction.z) : sign(direction.x) * (pi / 2.0);
		angle2_rad += direction.z != 0.0 ? atan(direction.y, abs(direction.z)) : (direction.x != 0.0 ? atan(direction.y, abs(direction.x)) : sign(direction.y) * (pi / 2.0));
		vec3 direction_xz = vec3(sin(angle1_rad), 0.0, cos(angle1_rad));
		vec3 direction_yz = vec3(0.0, sin(angle2_rad), cos(angle2_rad));
		direction_yz.z = direction_yz.z / max(0.0001,sqrt(abs(direction_yz.z))); // better uniform distribution
		vec3 vec_direction = vec3(direction_xz.x * direction_yz.z, direction_yz.y, direction_xz.z * direction_yz.z);
		vec_direction = normalize(vec_direction);
		VELOCITY = vec_direction * initial_linear_velocity * mix(1.0, rand_from_seed(alt_seed), initial_linear_velocity_random);
)" },
	{ 0, 0,
			R"(		float base_angle = (initial_angle + tex_angle) * mix(1.0, angle_rand, initial_angle_random);
		CUSTOM.x = base_angle * degree_to_rad;
		CUSTOM.y = 0.0;
		CUSTOM.w = (1.0 - lifetime_randomness * rand_from_seed(alt_seed));
		CUSTOM.z = (anim_offset + tex_anim_offset) * mix(1.0, anim_offset_rand, anim_offset_random);
)" },
	{ SPHERE, 0,
			R"(		float s = rand_from_seed(alt_seed) * 2.0 - 1.0;
		float t = rand_from_seed(alt_seed) * 2.0 * pi;
		float radius = emission_sphere_radius * sqrt(1.0 - s * s);
		TRANSFORM[3].xyz = vec3(radius * cos(t), radius * sin(t), emission_sphere_radius * s);
)" },
	{ BOX, 0,
			R"(		TRANSFORM[3].xyz = vec3(rand_from_seed(alt_seed) * 2.0 - 1.0, rand_from_seed(alt_seed) * 2.0 - 1.0, rand_from_seed(alt_seed) * 2.0 - 1.0) * emission_box_extents;
)" },
	{ POINTS, 0,
			R"(		TRANSFORM[3].xyz = texelFetch(emission_texture_points, emission_tex_ofs, 0).xyz;
)" },
	{ DIRECTED | FLAT, 0,
			R"(		mat2 rotm;		rotm[0] = texelFetch(emission_texture_normal, emission_tex_ofs, 0).xy;
		rotm[1] = rotm[0].yx * vec2(1.0, -1.0);
		VELOCITY.xy = rotm * VELOCITY.xy;
)" },
	{ DIRECTED, FLAT,
			R"(		vec3 normal = texelFetch(emission_texture_normal, emission_tex_ofs, 0).xyz;
		vec3 v0 = abs(normal.z) < 0.999 ? vec3(0.0, 0.0, 1.0) : vec3(0.0, 1.0, 0.0);
		vec3 tangent = normalize(cross(v0, normal));
		vec3 bitangent = normalize(cross(tangent, normal));
		VELOCITY = mat3(tangent, bitangent, normal) * VELOCITY;
)" },
	{ 0, 0,
			R"(		VELOCITY = (EMISSION_TRANSFORM * vec4(VELOCITY, 0.0)).xyz;
		TRANSFORM = EMISSION_TRANSFORM * TRANSFORM;
)" },
	{ FLAT, 0,
			R"(		VELOCITY.z = 0.0;
		TRANSFORM[3].z = 0.0;
)" },
	{ 0, 0,
			R"(	} else {
		CUSTOM.y += DELTA / LIFETIME;
		tv = CUSTOM.y / CUSTOM.w;
)" },
	{ HAS_SPEED, 0,
			R"(		float tex_linear_velocity = textureLod(linear_velocity_texture, vec2(tv, 0.0), 0.0).r;
)" },
	{ 0, HAS_SPEED,
			R"(		float tex_linear_velocity = 0.0;
)" },
	{ FLAT | HAS_ORBIT_VELOCITY, 0,
			R"(		float tex_orbit_velocity = textureLod(orbit_velocity_texture, vec2(tv, 0.0), 0.0).r;
)" },
	{ FLAT, HAS_ORBIT_VELOCITY,
			R"(		float tex_orbit_velocity = 0.0;
)" },
	{ HAS_ANGULAR_VELOCITY, 0,
			R"(		float tex_angular_velocity = textureLod(angular_velocity_texture, vec2(tv, 0.0), 0.0).r;
)" },
	{ 0, HAS_ANGULAR_VELOCITY,
			R"(		float tex_angular_velocity = 0.0;
)" },
	{ HAS_LINEAR_ACCEL, 0,
			R"(		float tex_linear_accel = textureLod(linear_accel_texture, vec2(tv, 0.0), 0.0).r;
)" },
	{ 0, HAS_LINEAR_ACCEL,
			R"(		float tex_linear_accel = 0.0;
)" },
	{ HAS_RADIAL_ACCEL, 0,
			R"(		float tex_radial_accel = textureLod(radial_accel_texture, vec2(tv, 0.0), 0.0).r;
)" },
	{ 0, HAS_RADIAL_ACCEL,
			R"(		float tex_radial_accel = 0.0;
)" },
	{ HAS_TANGENTIAL_ACCEL, 0,
			R"(		float tex_tangent_accel = textureLod(tangent_accel_texture, vec2(tv, 0.0), 0.0).r;
)" },
	{ 0, HAS_TANGENTIAL_ACCEL,
			R"(		float tex_tangent_accel = 0.0;
)" },
	{ HAS_DAMPING, 0,
			R"(		float tex_damping = textureLod(damping_texture, vec2(tv, 0.0), 0.0).r;
)" },
	{ 0, HAS_DAMPING,
			R"(		float tex_damping = 0.0;
)" },
	{ HAS_ANGLE, 0,
			R"(		float tex_angle = textureLod(angle_texture, vec2(tv, 0.0), 0.0).r;
)" },
	{ 0, HAS_ANGLE,
			R"(		float tex_angle = 0.0;
)" },
	{ HAS_ANIM_SPEED, 0,
			R"(		float tex_anim_speed = textureLod(anim_speed_texture, vec2(tv, 0.0), 0.0).r;
)" },
	{ 0, HAS_ANIM_SPEED,
			R"(		float tex_anim_speed = 0.0;
)" },
	{ HAS_ANIM_OFFSET, 0,
			R"(		float tex_anim_offset = textureLod(anim_offset_texture, vec2(tv, 0.0), 0.0).r;
)" },
	{ 0, HAS_ANIM_OFFSET,
			R"(		float tex_anim_offset = 0.0;
)" },
	{ 0, 0,
			R"(		vec3 force = gravity;
		vec3 pos = TRANSFORM[3].xyz;
)" },
	{ FLAT, 0,
			R"(		pos.z = 0.0;
)" },
	{ 0, 0,
			R"(		// apply linear acceleration
		force += length(VELOCITY) > 0.0 ? normalize(VELOCITY) * (linear_accel + tex_linear_accel) * mix(1.0, rand_from_seed(alt_seed), linear_accel_random) : vec3(0.0);
		// apply radial acceleration
		vec3 org = EMISSION_TRANSFORM[3].xyz;
		vec3 diff = pos - org;
		force += length(diff) > 0.0 ? normalize(diff) * (radial_accel + tex_radial_accel) * mix(1.0, rand_from_seed(alt_seed), radial_accel_random) : vec3(0.0);
		// apply tangential acceleration;
)" },
	{ FLAT, 0,
			R"(		force += length(diff.yx) > 0.0 ? vec3(normalize(diff.yx * vec2(-1.0, 1.0)), 0.0) * ((tangent_accel + tex_tangent_accel) * mix(1.0, rand_from_seed(alt_seed), tangent_accel_random)) : vec3(0.0);
)" },
	{ 0, FLAT,
			R"(		vec3 crossDiff = cross(normalize(diff), normalize(gravity));
		force += length(crossDiff) > 0.0 ? normalize(crossDiff) * ((tangent_accel + tex_tangent_accel) * mix(1.0, rand_from_seed(alt_seed), tangent_accel_random)) : vec3(0.0);
)" },
	{ 0, 0,
			R"(		// apply attractor forces
		VELOCITY += force * DELTA;
		// orbit velocity
)" },
	{ FLAT, 0,
			R"(		float orbit_amount = (orbit_velocity + tex_orbit_velocity) * mix(1.0, rand_from_seed(alt_seed), orbit_velocity_random);
		if (orbit_amount != 0.0) {
		     float ang = orbit_amount * DELTA * pi * 2.0;
		     mat2 rot = mat2(vec2(cos(ang), -sin(ang)), vec2(sin(ang), cos(ang)));
		     TRANSFORM[3].xy -= diff.xy;
		     TRANSFORM[3].xy += rot * diff.xy;
		}
)" },
	{ HAS_SPEED, 0,
			R"(		VELOCITY = normalize(VELOCITY) * tex_linear_velocity;
)" },
	{ 0, 0,
			R"(		if (damping + tex_damping > 0.0) {
			float v = length(VELOCITY);
			float damp = (damping + tex_damping) * mix(1.0, rand_from_seed(alt_seed), damping_random);
			v -= damp * DELTA;
			if (v < 0.0) {
				VELOCITY = vec3(0.0);
			} else {
				VELOCITY = normalize(VELOCITY) * v;
			}
		}
		float base_angle = (initial_angle + tex_angle) * mix(1.0, angle_rand, initial_angle_random);
		base_angle += CUSTOM.y * LIFETIME * (angular_velocity + tex_angular_velocity) * mix(1.0, rand_from_seed(alt_seed) * 2.0 - 1.0, angular_velocity_random);
		CUSTOM.x = base_angle * degree_to_rad;
		CUSTOM.z = (anim_offset + tex_anim_offset) * mix(1.0, anim_offset_rand, anim_offset_random) + CUSTOM.y * (anim_speed + tex_anim_speed) * mix(1.0, rand_from_seed(alt_seed), anim_speed_random);
	}
)" },
	{ HAS_SCALE, 0,
			R"(	float tex_scale = textureLod(scale_texture, vec2(tv, 0.0), 0.0).r;
)" },
	{ 0, HAS_SCALE,
			R"(	float tex_scale = 1.0;
)" },
	{ HAS_HUE_VARIATION, 0,
			R"(	float tex_hue_variation = textureLod(hue_variation_texture, vec2(tv, 0.0), 0.0).r;
)" },
	{ 0, HAS_HUE_VARIATION,
			R"(	float tex_hue_variation = 0.0;
)" },
	{ 0, 0,
			R"(	float hue_rot_angle = (hue_variation + tex_hue_variation) * pi * 2.0 * mix(1.0, hue_rot_rand * 2.0 - 1.0, hue_variation_random);
	float hue_rot_c = cos(hue_rot_angle);
	float hue_rot_s = sin(hue_rot_angle);
	mat4 hue_rot_mat = mat4(vec4(0.299, 0.587, 0.114, 0.0),
			vec4(0.299, 0.587, 0.114, 0.0),
			vec4(0.299, 0.587, 0.114, 0.0),
			vec4(0.000, 0.000, 0.000, 1.0)) +
		mat4(vec4(0.701, -0.587, -0.114, 0.0),
			vec4(-0.299, 0.413, -0.114, 0.0),
			vec4(-0.300, -0.588, 0.886, 0.0),
			vec4(0.000, 0.000, 0.000, 0.0)) * hue_rot_c +
		mat4(vec4(0.168, 0.330, -0.497, 0.0),
			vec4(-0.328, 0.035,  0.292, 0.0),
			vec4(1.250, -1.050, -0.203, 0.0),
			vec4(0.000, 0.000, 0.000, 0.0)) * hue_rot_s;
)" },
	{ RAMP, 0,
			R"(	COLOR = hue_rot_mat * textureLod(color_ramp, vec2(tv, 0.0), 0.0);
)" },
	{ 0, RAMP,
			R"(	COLOR = hue_rot_mat * color_value;
)" },
	{ POINTS | EMISSION_COLORS, 0,
			R"(	COLOR *= texelFetch(emission_texture_color, emission_tex_ofs, 0);
)" },
	{ TRAIL_COLOR, 0,
			R"(	if (trail_divisor > 1) {
		COLOR *= textureLod(trail_color_modifier, vec2(float(int(NUMBER) % trail_divisor) / float(trail_divisor - 1), 0.0), 0.0);
	}
)" },
	{ 0, 0,
			R"(
)" },
	{ FLAT | ALIGN, 0,
			R"(	if (length(VELOCITY) > 0.0) {
		TRANSFORM[1].xyz = normalize(VELOCITY);
	} else {
		TRANSFORM[1].xyz = normalize(TRANSFORM[1].xyz);
	}
	TRANSFORM[0].xyz = normalize(cross(TRANSFORM[1].xyz, TRANSFORM[2].xyz));
	TRANSFORM[2] = vec4(0.0, 0.0, 1.0, 0.0);
)" },
	{ FLAT, ALIGN,
			R"(	TRANSFORM[0] = vec4(cos(CUSTOM.x), -sin(CUSTOM.x), 0.0, 0.0);
	TRANSFORM[1] = vec4(sin(CUSTOM.x), cos(CUSTOM.x), 0.0, 0.0);
	TRANSFORM[2] = vec4(0.0, 0.0, 1.0, 0.0);
)" },
	{ ALIGN, FLAT,
			R"(	if (length(VELOCITY) > 0.0) {
		TRANSFORM[1].xyz = normalize(VELOCITY);
	} else {
		TRANSFORM[1].xyz = normalize(TRANSFORM[1].xyz);
	}
	if (TRANSFORM[1].xyz == normalize(TRANSFORM[0].xyz)) {
		TRANSFORM[0].xyz = normalize(cross(normalize(TRANSFORM[1].xyz), normalize(TRANSFORM[2].xyz)));
		TRANSFORM[2].xyz = normalize(cross(normalize(TRANSFORM[0].xyz), normalize(TRANSFORM[1].xyz)));
	} else {
		TRANSFORM[2].xyz = normalize(cross(normalize(TRANSFORM[0].xyz), normalize(TRANSFORM[1].xyz)));
		TRANSFORM[0].xyz = normalize(cross(normalize(TRANSFORM[1].xyz), normalize(TRANSFORM[2].xyz)));
	}
)" },
	{ 0, FLAT | ALIGN,
			R"(	TRANSFORM[0].xyz = normalize(TRANSFORM[0].xyz);
	TRANSFORM[1].xyz = normalize(TRANSFORM[1].xyz);
	TRANSFORM[2].xyz = normalize(TRANSFORM[2].xyz);
)" },
	{ ROTATE, FLAT,
			R"(	TRANSFORM = TRANSFORM * mat4(vec4(cos(CUSTOM.x), 0.0, -sin(CUSTOM.x), 0.0), vec4(0.0, 1.0, 0.0, 0.0), vec4(sin(CUSTOM.x), 0.0, cos(CUSTOM.x), 0.0), vec4(0.0, 0.0, 0.0, 1.0));
)" },
	{ 0, 0,
			R"(	float base_scale = tex_scale * mix(scale, 1.0, scale_random * scale_rand);
	if (base_scale < 0.000001) {
		base_scale = 0.000001;
	}
)" },
	{ TRAIL_SIZE, 0,
			R"(	if (trail_divisor > 1) {
		base_scale *= textureLod(trail_size_modifier, vec2(float(int(NUMBER) % trail_divisor) / float(trail_divisor - 1), 0.0), 0.0).r;
	}
)" },
	{ 0, 0,
			R"(	TRANSFORM[0].xyz *= base_scale;
	TRANSFORM[1].xyz *= base_scale;
	TRANSFORM[2].xyz *= base_scale;
)" },
	{ FLAT, 0,
			R"(	VELOCITY.z = 0.0;
	TRANSFORM[3].z = 0.0;
)" },
	{ 0, 0,
			R"(	if (CUSTOM.y > CUSTOM.w) {		ACTIVE = false;
	}
}

)" },
};
// clang-format on

}

// The text depends on nothing but the key, so equal keys give equal programs, and materials that
// differ only in the values of uniforms can share one.
String make_particles_shader(uint32_t p_key) {
	// The mask keeps bits 0 to 27 and clears the top four, which belong to the shape bits added
	// here. A shape number of 4 arrives as 0x800000, is shifted down to 4 and yields `POINTS |
	// DIRECTED`. The number itself stays in bits 21 to 23, where no piece looks at it.
	const uint32_t features = (p_key & 0xfffffff) | SHAPES[p_key >> PARTICLES_SHADER_SHAPE_SHIFT & 7];
	String code;
	for (const Piece &piece : PIECES) {
		// The comparison with `needed` matters: a plain test for non-zero would accept a piece
		// when only one of its bits is set, and would refuse those that need nothing.
		if ((features & piece.needed) == piece.needed && !(features & piece.excluded)) {
			code += piece.text;
		}
	}
	return code;
}
