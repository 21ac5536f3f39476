// The simulation of `CPUParticlesNode` and its binding, for the nodes' source files.
//
// The order in which numbers are drawn is part of what a project sees: the global generator serves everybody, and each particle draws
// its own sequence anew in every step.
#pragma once

#include "core/containers/sort_array.h"
#include "scene/particles/cpu_particles_node.h"
#include "scene/textures/curve_texture.h"
#include "scene/textures/gradient_texture.h"
#include "scene/tree/inherited_method_binder.h"
#include "scene/tree/scene_tree.h"
#include "servers/visual/visual_server.h"

namespace particle_math {

// From 0 to 1, in one draw.
inline float randf() { return float(Math::rand()) * 0x1p-32f; }

// The next number of a particle's own sequence.
inline float seeded_rand(uint32_t &r_seed) {
	// Zero would reproduce itself for ever, so it is replaced. Other seeds may have the top bit
	// set and count as negative here; the correction below brings the result back to zero or more.
	int32_t seed = r_seed ? int32_t(r_seed) : 305420679;
	// Multiplies by 16807 modulo 2147483647 without 64-bit numbers. The products wrap as unsigned
	// numbers, but their difference fits into 32 bits, so the wrapping cancels out. A seed of 1
	// becomes 16807, and the number returned is 16807 / 65535, about 0.256.
	seed = int32_t(16807u * uint32_t(seed) - 2147483647u * uint32_t(seed / 127773));
	if (seed < 0) {
		seed = int32_t(uint32_t(seed) + 2147483647u);
	}
	// The new state goes back to the caller, and only its low 16 bits make the number. Both 0 and
	// 1 can come out.
	r_seed = uint32_t(seed);
	return float((r_seed & 0xffff) / 65535.0);
}

// Scatters neighbouring inputs over all 32 bits; the products wrap on purpose. `_is_restarted`
// needs a number that is the same whenever it asks for the same particle and cycle, which a
// generator with a state could not give.
inline uint32_t hash(uint32_t p_x) {
	p_x = ((p_x >> 16) ^ p_x) * 0x45d9f3b;
	p_x = ((p_x >> 16) ^ p_x) * 0x45d9f3b;
	return (p_x >> 16) ^ p_x;
}

// These overloads give both kinds of transform one set of names, so that the templates below need
// no case for plane and space. `origin` returns a reference and can be assigned to. `turn` leaves
// the origin out, as velocities need.
inline Vector2 &origin(Transform2D &r_transform) { return r_transform[2]; }
inline Vector3 &origin(Transform &r_transform) { return r_transform.origin; }
inline const Vector2 &origin(const Transform2D &p_transform) { return p_transform[2]; }
inline const Vector3 &origin(const Transform &p_transform) { return p_transform.origin; }
inline Vector2 turn(const Transform2D &p_transform, const Vector2 &p_vector) { return p_transform.basis_xform(p_vector); }
inline Vector3 turn(const Transform &p_transform, const Vector3 &p_vector) { return p_transform.basis.xform(p_vector); }
inline float determinant(const Transform2D &p_transform) { return p_transform.basis_determinant(); }
inline float determinant(const Transform &p_transform) { return p_transform.basis.determinant(); }

// Only the axes are scaled; the origin stays, so a particle grows in place.
inline void scale_axes(Transform2D &r_transform, float p_scale) {
	r_transform[0] *= p_scale;
	r_transform[1] *= p_scale;
}
inline void scale_axes(Transform &r_transform, float p_scale) { r_transform.basis *= p_scale; }

// Rows of four numbers, as multimeshes take them.
inline void write_transform(const Transform2D &p_transform, float *r_floats) {
	// The third column is the unused z axis. An unturned particle at (5, 7) gives 1, 0, 0, 5, 0,
	// 1, 0, 7.
	const float floats[] = { p_transform[0].x, p_transform[1].x, 0, p_transform[2].x, p_transform[0].y, p_transform[1].y, 0,
		p_transform[2].y };
	std::copy(std::begin(floats), std::end(floats), r_floats);
}
inline void write_transform(const Transform &p_transform, float *r_floats) {
	for (int i = 0; i < 3; ++i) {
		const Vector3 &row = p_transform.basis[i];
		const float floats[] = { row.x, row.y, row.z, p_transform.origin[i] };
		std::copy(std::begin(floats), std::end(floats), r_floats + i * 4);
	}
}

// Packs four channels into the room of one float. The result is a bit pattern and not a number to
// calculate with, hence the `memcpy`.
inline void write_color(const Color &p_color, float *r_float) {
	uint8_t bytes[4];
	for (int i = 0; i < 4; ++i) {
		const double value = p_color[i] * 255.0;
		// Limits the value before the cast, since a double outside the range of a byte must not be
		// converted. Hue rotation and ramps may well leave 0 to 1. The fraction is cut off: 0.5
		// gives 127.
		bytes[i] = value >= 255 ? 255 : value > 0 ? uint8_t(value) : 0;
	}
	memcpy(r_float, bytes, sizeof(bytes));
}

// Turns colours around the grey axis, nearly keeping their brightness.
struct HueRotation {
	float matrix[3][3];

	// Blends three constant matrices by the cosine and sine of the angle, in radians. At angle 0
	// the sine part vanishes and the other two add up to the identity but for 0.001 in the last
	// row, so a hue variation of 0 leaves colours practically alone.
	explicit HueRotation(float p_angle) {
		static constexpr float GREY[] = { 0.299f, 0.587f, 0.114f };
		static constexpr float COSINE[3][3] = { { 0.701f, -0.587f, -0.114f }, { -0.299f, 0.413f, -0.114f }, { -0.300f, -0.588f, 0.886f } };
		static constexpr float SINE[3][3] = { { 0.168f, 0.330f, -0.497f }, { -0.328f, 0.035f, 0.292f }, { 1.250f, -1.050f, -0.203f } };
		const float c = std::cos(p_angle), s = std::sin(p_angle);
		for (int i = 0; i < 3; ++i) {
			for (int j = 0; j < 3; ++j) {
				matrix[i][j] = GREY[j] + c * COSINE[i][j] + s * SINE[i][j];
			}
		}
	}
	// Takes the colour as a row in front of the matrix, so the first column makes the new red.
	// Alpha passes through. The results aren't limited here; `write_color` does that.
	Color apply(const Color &p_color) const {
		Color result = p_color;
		for (int j = 0; j < 3; ++j) {
			result[j] = matrix[0][j] * p_color.r + matrix[1][j] * p_color.g + matrix[2][j] * p_color.b;
		}
		return result;
	}
};

}

template <typename Self, typename Base, typename V>
struct CPUParticlesNode<Self, Base, V>::Step {
	// Seconds, with the speed scale already in it.
	float delta;
	// The clock before the step; it wrapped when it is lower now.
	float previous_time;
	// The particles' space seen from the emitter.
	Placement emission_transform;
	// When all particles share it.
	bool is_hue_shared;
	// Built in every step, but applied only when `is_hue_shared`; otherwise `_finish` makes one
	// for each particle.
	particle_math::HueRotation hue;
};

// Keeps the particles, the buffer and the sort indices at matching sizes, since the functions that
// fill the buffer index all three by the particle count. Every particle starts over as inactive,
// also those that were alive. The lock keeps the rendering thread from uploading a half-changed
// buffer.
template <typename Self, typename Base, typename V>
void CPUParticlesNode<Self, Base, V>::_resize_particles(int p_amount) {
	const MutexLock lock(update_lock);
	particles.resize(p_amount);
	// Multiplied in 64 bits and then limited, because sizes are `int`. In space an instance takes
	// 17 floats, so above 126322567 particles the limit applies and the count below shrinks to
	// fit.
	instance_buffer.resize(int(MIN(int64_t(particles.size()) * INSTANCE_FLOATS, int64_t(INT32_MAX))));
	sort_indices.resize(particles.size());
	// Where memory ran out, as many as all three have room for.
	const int count = MIN(sort_indices.size(), instance_buffer.size() / INSTANCE_FLOATS);
	particles.resize(count);
	instance_buffer.resize(count * INSTANCE_FLOATS);
	sort_indices.resize(count);
	for (Particle &particle : particles.write()) {
		particle = Particle();
	}
	// A transform of zeros collapses an instance to a point, so nothing shows before the first
	// step.
	for (float &value : instance_buffer.write()) {
		value = 0;
	}
	// The indices no longer describe the buffer, so `_update_buffer_transforms` has to go by plain
	// index until the next sort.
	is_buffer_sorted = false;
	upload_pending = true;
	// The formats must agree with `INSTANCE_FLOATS`: one float holds the 8-bit colour and four
	// hold the custom data. Changing one side alone would shift every instance after the first.
	if (VisualServer *server = VisualServer::get_singleton()) {
		server->multimesh_allocate(multimesh, count, IS_PLANE ? VisualServer::MULTIMESH_TRANSFORM_2D : VisualServer::MULTIMESH_TRANSFORM_3D,
				VisualServer::MULTIMESH_COLOR_8BIT, VisualServer::MULTIMESH_CUSTOM_DATA_FLOAT);
	}
}

// Clears the clock and all particles, then switches emission on. `emitting` is put to false first,
// so that `set_emitting` sees a change from off to on even when the node was emitting. A cycle
// time of 0 is also what lets the pre-process steps run again.
template <typename Self, typename Base, typename V>
void CPUParticlesNode<Self, Base, V>::restart() {
	_reset_clock();
	emitting = false;
	for (Particle &particle : particles.write()) {
		particle.active = false;
	}
	_self().set_emitting(true);
}

// Makes the first update right away instead of waiting for the next processed frame. Once a step
// has moved the clock away from 0, further calls do nothing.
template <typename Self, typename Base, typename V>
void CPUParticlesNode<Self, Base, V>::_begin_cycle() {
	// In its first frame the tree can't tell yet how long a frame takes; it processes the node before the picture anyway.
	if (emitting && cycle_time == 0 && this->is_inside_tree() && this->get_tree()->get_frame() > 1) {
		_update_frame();
	}
}

template <typename Self, typename Base, typename V>
void CPUParticlesNode<Self, Base, V>::_update_frame() {
	// The longest time at the highest rate that editors offer, and what a frame may ask for: beyond that, small steps of a large
	// time would take for ever.
	constexpr int MAX_PRE_PROCESS_STEPS = 600 * 1000, MAX_FRAME_STEPS = 1000;

	// While the node can't be seen nothing advances, not even `idle_time`, so the simulation later
	// goes on from where it stood.
	if (particles.empty() || !this->is_inside_tree() || !this->is_visible_in_tree()) {
		_set_redraw_enabled(false);
		return;
	}
	float delta = this->get_process_delta_time();
	if (emitting) {
		idle_time = 0;
	} else {
		// In slow motion the last particles live longer.
		idle_time += speed_scale > 0 && speed_scale < 1 ? delta * speed_scale : delta;
		// Leaves a margin of a fifth after the last emission before processing stops. With a
		// lifetime of 1 that is 1.2 seconds, or 2.4 real seconds at a speed scale of 0.5.
		// Resetting the clock makes the next emission begin a fresh cycle.
		if (idle_time > lifetime * 1.2) {
			this->set_process_internal(false);
			_set_redraw_enabled(false);
			_reset_clock();
			return;
		}
	}
	_set_redraw_enabled(true);

	bool is_changed = false;
	// Without a fixed rate the thirtieth of a second serves the pre-process steps only.
	const float frame_time = fixed_fps > 0 ? 1.0 / fixed_fps : 1 / 30.0;
	// Runs the hidden time in front of a new cycle. The loop goes on at exactly 0, so a time of
	// 0.1 at 10 steps a second takes two steps. The speed scale applies to these steps as well.
	if (cycle_time == 0 && pre_process_time > 0) {
		float remaining = pre_process_time;
		for (int i = 0; i < MAX_PRE_PROCESS_STEPS && remaining >= 0; ++i) {
			_simulate_step(frame_time);
			remaining -= frame_time;
		}
		is_changed = true;
	}
	if (fixed_fps > 0) {
		// After a long stall the simulation falls behind rather than catching up in a burst: at 60
		// steps a second a frame makes about six at most. A delta of zero or less still moves it a
		// little.
		delta = delta > 0.1f ? 0.1f : delta <= 0 ? 0.001f : delta;
		// Time that doesn't fill a step is carried over. At 30 steps a second, a frame of 0.04
		// makes one step and leaves about 0.0067 for the next frame.
		float pending = delta + fixed_step_remainder;
		for (int i = 0; i < MAX_FRAME_STEPS && pending >= frame_time; ++i) {
			_simulate_step(frame_time);
			pending -= frame_time;
			is_changed = true;
		}
		// When the step limit ended the loop, the backlog is dropped; carried over, it would keep
		// every later frame at the limit.
		fixed_step_remainder = pending < frame_time ? pending : 0;
	} else {
		_simulate_step(delta);
		is_changed = true;
	}
	// With a fixed rate a frame may make no step; the buffer from before is then still right.
	if (is_changed) {
		_update_particle_data_buffer();
	}
}

// Moves the shared clock first and then every particle, so that all of them judge their turn by
// the same interval between `previous_time` and `cycle_time`. It works on the particles without
// `update_lock`, since `_update_render_thread` reads the buffer and not them.
template <typename Self, typename Base, typename V>
void CPUParticlesNode<Self, Base, V>::_simulate_step(float p_delta) {
	const float delta = p_delta * speed_scale;
	const float previous_time = cycle_time;
	cycle_time += delta;
	if (cycle_time > lifetime) {
		// The excess is kept so that emission stays even: with a lifetime of 1, going from 0.95 by
		// 0.1 leads to 0.05. The count rises by one, however many cycles the step spans.
		cycle_time = std::fmod(cycle_time, lifetime);
		++cycle_count;
		if (one_shot && cycle_count > 0) {
			_self().set_emitting(false);
		}
	}
	// Built after the clock has moved. With local coordinates the emitter's transform is the
	// identity, so `_move` measures offsets from the node's own origin.
	const Step step = {
		delta,
		previous_time,
		local_coords ? Placement() : this->get_global_transform(),
		param_curves[Self::PARAM_HUE_VARIATION].is_null() && param_randomness[Self::PARAM_HUE_VARIATION] == 0,
		particle_math::HueRotation(param_values[Self::PARAM_HUE_VARIATION] * Math_PI * 2),
	};

	const typename PoolVector<Particle>::Write records = particles.write();
	for (int i = 0; i < records.size(); ++i) {
		Particle &particle = records[i];
		// Once emission is over, particles that have died need no more work.
		if (!emitting && !particle.active) {
			continue;
		}
		float local_delta = delta;
		// Comes before the test of age, so that a particle whose turn has come is emitted anew
		// even if it has just expired.
		if (_is_restarted(particle, i, step, local_delta)) {
			if (emitting) {
				_emit(particle, step);
				// Gives the new particle its colour, axes and size and moves it by what is left of
				// the step. `_move` is left out, so its age stays 0 until the next step.
				_finish(particle, step, 0, local_delta);
			} else {
				// After the end of emission, a particle that would be emitted again has had its
				// time and is switched off.
				particle.active = false;
			}
		} else if (!particle.active) {
			particle.color = _get_color_at(0);
		} else if (particle.age > particle.lifetime) {
			// Reached only with some explosiveness; without it, `_is_restarted` has already
			// claimed every particle older than its own lifetime. The age tested is the one before
			// this step.
			particle.active = false;
			_finish(particle, step, 1, local_delta);
		} else {
			_move(particle, step, local_delta);
			_finish(particle, step, particle.age / particle.lifetime, local_delta);
		}
	}
}

// Tells whether a particle's turn falls into this step. The turns are spread over the cycle by
// index: four particles with a lifetime of 2 begin at 0, 0.5, 1 and 1.5. Particles past their own
// lifetime restart early, but explosiveness delays that: at 0.5, one with a lifetime of 0.6 has to
// pass an age of 1.2. In that case `r_delta` stays the whole step.
template <typename Self, typename Base, typename V>
bool CPUParticlesNode<Self, Base, V>::_is_restarted(const Particle &p_particle, int p_index, const Step &p_step, float &r_delta) const {
	const int count = particles.size();
	float phase = float(p_index) / float(count);
	if (randomness_ratio > 0) {
		uint32_t seed = uint32_t(cycle_count);
		// Places that the clock hasn't reached yet count with the number of the cycle before. In
		// the first cycle this wraps around, which is well defined for unsigned numbers.
		if (phase >= cycle_time / lifetime) {
			--seed;
		}
		seed = seed * uint32_t(count) + uint32_t(p_index);
		// Shifts the turn by less than one place. Of ten particles at full randomness, number 3
		// begins somewhere from 0.3 up to 0.4 of the cycle. The shift comes from the hash, since a
		// fresh random number in each step could make a turn be missed or come twice.
		phase += randomness_ratio * (particle_math::hash(seed) % 65536 / 65536.0) / count;
	}
	// Crowds the turns into the start of the cycle: at 0.5 they fill its first half, and at 1 all
	// are at 0.
	phase *= 1.0 - explosiveness_ratio;
	const float restart_time = phase * lifetime;

	bool is_due = false;
	float rest = 0;
	// The interval includes its start and excludes its end, so a turn on the border of two steps
	// counts in one of them only, and the turn at 0 counts in the very first step.
	if (cycle_time > p_step.previous_time) {
		is_due = restart_time >= p_step.previous_time && restart_time < cycle_time;
		rest = cycle_time - restart_time;
	} else if (p_step.delta > 0) {
		// The step crossed the end of the cycle, so a turn may lie in the tail of the old one or
		// the head of the new. With a lifetime of 1 and the clock going from 0.9 to 0.05, a turn
		// at 0.95 has 0.1 left and one at 0.02 has 0.03. A clock that stands still makes nobody
		// due.
		if (restart_time >= p_step.previous_time) {
			is_due = true;
			rest = lifetime - restart_time + cycle_time;
		} else if (restart_time < cycle_time) {
			is_due = true;
			rest = cycle_time - restart_time;
		}
	}
	if (is_due && fractional_delta) {
		r_delta = rest;
	}
	// Who has outlived its own, shorter lifetime doesn't wait for its turn.
	return is_due || (p_particle.active && p_particle.age * (1.0 - explosiveness_ratio) > p_particle.lifetime);
}

// Sets up a particle from scratch, first in the node's space. The draws come from the global
// generator, so adding one or changing their order changes what everyone draws afterwards.
template <typename Self, typename Base, typename V>
void CPUParticlesNode<Self, Base, V>::_emit(Particle &r_particle, const Step &p_step) const {
	using namespace particle_math;
	r_particle.active = true;
	// `_move` starts from this seed in each step, which gives the particle the same variations for
	// its whole life.
	r_particle.seed = Math::rand();
	r_particle.angle_random = randf();
	r_particle.scale_random = randf();
	r_particle.hue_random = randf();
	r_particle.anim_offset_random = randf();

	const V emission_direction = _self()._draw_direction();
	// Randomness lowers a value by a random share: a speed of 10 with randomness 0.5 lies between
	// 5 and 10. The angle and the animation offset below work alike, but keep their draw in the
	// particle because `_move` needs it again.
	r_particle.velocity = emission_direction * param_values[Self::PARAM_INITIAL_LINEAR_VELOCITY] *
			Math::lerp(1.0f, randf(), param_randomness[Self::PARAM_INITIAL_LINEAR_VELOCITY]);
	r_particle.rotation = Math::deg2rad((_interpolate_curve(Self::PARAM_ANGLE, 0) + param_values[Self::PARAM_ANGLE]) *
			Math::lerp(1.0f, r_particle.angle_random, param_randomness[Self::PARAM_ANGLE]));
	r_particle.custom[1] = 0;
	r_particle.custom[2] = (_interpolate_curve(Self::PARAM_ANIM_OFFSET, 0) + param_values[Self::PARAM_ANIM_OFFSET]) *
			Math::lerp(1.0f, r_particle.anim_offset_random, param_randomness[Self::PARAM_ANIM_OFFSET]);
	r_particle.transform = Placement();
	r_particle.age = 0;
	// Can only shorten the life: a lifetime of 2 with randomness 0.25 gives 1.5 to 2 seconds.
	r_particle.lifetime = lifetime * (1.0 - randf() * double(lifetime_randomness));
	r_particle.base_color = Color(1, 1, 1, 1);
	// Has to come before the change to world space, because the points and normals are in the
	// node's space and a normal may still turn the velocity.
	_place(r_particle);
	if (!local_coords) {
		// The velocity takes the emitter's turn and scale but not its position.
		r_particle.velocity = turn(p_step.emission_transform, r_particle.velocity);
		r_particle.transform = p_step.emission_transform * r_particle.transform;
	}
}

template <typename Self, typename Base, typename V>
void CPUParticlesNode<Self, Base, V>::_place(Particle &r_particle) const {
	if (emission_shape != Self::EMISSION_SHAPE_POINTS && emission_shape != Self::EMISSION_SHAPE_DIRECTED_POINTS) {
		particle_math::origin(r_particle.transform) = _self()._draw_place();
		return;
	}
	const int count = emission_points.size();
	// Without points the particle begins at the node's origin, and no number is drawn.
	if (count == 0) {
		return;
	}
	// One index serves the point, its normal and its colour, so the three arrays must be in the
	// same order.
	const int index = Math::rand() % uint32_t(count);
	particle_math::origin(r_particle.transform) = emission_points[index];
	if (emission_shape == Self::EMISSION_SHAPE_DIRECTED_POINTS && emission_normals.size() == count) {
		r_particle.velocity = _self()._turn_to(r_particle.velocity, emission_normals[index]);
	}
	if (emission_colors.size() == count) {
		r_particle.base_color = emission_colors[index];
	}
}

// Ages the particle and updates its velocity, rotation and animation. The place changes only by
// orbiting; `_finish` has to follow, as it adds the velocity.
template <typename Self, typename Base, typename V>
void CPUParticlesNode<Self, Base, V>::_move(Particle &r_particle, const Step &p_step, float p_delta) const {
	using namespace particle_math;
	r_particle.age += p_delta;
	// Measured by the node's lifetime, while `life` is measured by the particle's own. At age 0.5
	// with lifetimes of 2 and 1 they are 0.25 and 0.5.
	r_particle.custom[1] = r_particle.age / lifetime;
	const float life = r_particle.age / r_particle.lifetime;
	// A copy, so that the stored seed stays as it is and the next step draws the same numbers. A
	// draw added in between would shift all those after it.
	uint32_t seed = r_particle.seed;
	// The curve adds to the value here, whereas for the scale it multiplies.
	const auto sum = [&](int p_param) { return param_values[p_param] + _interpolate_curve(p_param, life); };
	// Draws a number.
	const auto vary = [&](int p_param) { return Math::lerp(1.0f, seeded_rand(seed), param_randomness[p_param]); };

	V &place = origin(r_particle.transform);
	V offset = place;
	if constexpr (!IS_PLANE) {
		// Keeps the radial and tangential forces from depending on depth when everything happens
		// in the plane.
		offset.z = _self()._is_flat() ? 0 : offset.z;
	}
	offset -= origin(p_step.emission_transform);

	V force = gravity;
	// A particle at rest has no direction to accelerate in. It also skips the draw, so the later
	// ones move up by one; the next two cases behave the same.
	if (r_particle.velocity.length() > 0) {
		force += r_particle.velocity.normalized() * sum(Self::PARAM_LINEAR_ACCEL) * vary(Self::PARAM_LINEAR_ACCEL);
	}
	if (offset.length() > 0) {
		force += offset.normalized() * sum(Self::PARAM_RADIAL_ACCEL) * vary(Self::PARAM_RADIAL_ACCEL);
	}
	if (const V tangent = _self()._get_tangent(offset); tangent != V()) {
		force += tangent * sum(Self::PARAM_TANGENTIAL_ACCEL) * vary(Self::PARAM_TANGENTIAL_ACCEL);
	}
	r_particle.velocity += force * p_delta;

	if (_self()._is_flat()) {
		// Drawn even when the orbit comes out as 0, so switching it on doesn't change the numbers
		// that follow.
		const float orbit = sum(Self::PARAM_ORBIT_VELOCITY) * vary(Self::PARAM_ORBIT_VELOCITY);
		if (orbit != 0) {
			// The orbit counts in turns a second. A value of 0.25 over one second takes an offset
			// of (1, 0) to (0, -1). Only the place turns; the velocity keeps its direction.
			const float angle = orbit * double(p_delta) * Math_PI * 2;
			const float c = std::cos(angle), s = std::sin(angle);
			place.x += c * offset.x + s * offset.y - offset.x;
			place.y += -s * offset.x + c * offset.y - offset.y;
		}
	}
	// The curve is the speed itself.
	if (param_curves[Self::PARAM_INITIAL_LINEAR_VELOCITY].is_valid()) {
		// The accelerations above then change only the direction of flight, not its speed.
		r_particle.velocity = r_particle.velocity.normalized() * _interpolate_curve(Self::PARAM_INITIAL_LINEAR_VELOCITY, life);
	}
	if (const float damping = sum(Self::PARAM_DAMPING); damping > 0) {
		// Takes speed away in proportion to time and stops at rest instead of reversing: speed 5
		// with damping 10 over 0.1 seconds leaves 4.
		const float speed = r_particle.velocity.length() - damping * vary(Self::PARAM_DAMPING) * p_delta;
		r_particle.velocity = speed < 0 ? V() : r_particle.velocity.normalized() * speed;
	}

	float angle = sum(Self::PARAM_ANGLE) * Math::lerp(1.0f, r_particle.angle_random, param_randomness[Self::PARAM_ANGLE]);
	// Worked out anew from the whole age instead of added up, since `custom[1] * lifetime` is the
	// age in seconds. A curve therefore acts on all the time gone by. At randomness 1 the factor
	// runs from -1 to 1, so particles turn both ways.
	angle += r_particle.custom[1] * lifetime * sum(Self::PARAM_ANGULAR_VELOCITY) *
			Math::lerp(1.0f, seeded_rand(seed) * 2 - 1, param_randomness[Self::PARAM_ANGULAR_VELOCITY]);
	r_particle.rotation = Math::deg2rad(angle);
	// A speed of 1 adds 1 to the place in the animation over the node's lifetime, not over the
	// particle's own.
	r_particle.custom[2] =
			sum(Self::PARAM_ANIM_OFFSET) * Math::lerp(1.0f, r_particle.anim_offset_random, param_randomness[Self::PARAM_ANIM_OFFSET]) +
			r_particle.custom[1] * sum(Self::PARAM_ANIM_SPEED) * vary(Self::PARAM_ANIM_SPEED);
}

// Turns the state into what is drawn: colour, axes and size for the point `p_life` of the
// particle's life, from 0 to 1. Emission, movement and death all end here, so it relies on
// velocity and rotation being up to date.
template <typename Self, typename Base, typename V>
void CPUParticlesNode<Self, Base, V>::_finish(Particle &r_particle, const Step &p_step, float p_life, float p_delta) const {
	using namespace particle_math;
	const Color plain = _get_color_at(p_life);
	if (p_step.is_hue_shared) {
		r_particle.color = p_step.hue.apply(plain);
	} else {
		// The value counts in full turns of the hue. The stored draw is stretched to -1 to 1, so
		// randomness shifts to both sides and stays the same for the particle's life.
		const float hue = (param_values[Self::PARAM_HUE_VARIATION] + _interpolate_curve(Self::PARAM_HUE_VARIATION, p_life)) * Math_PI * 2 *
				Math::lerp(1.0f, r_particle.hue_random * 2 - 1, param_randomness[Self::PARAM_HUE_VARIATION]);
		r_particle.color = HueRotation(hue).apply(plain);
	}
	r_particle.color *= r_particle.base_color;

	if constexpr (!IS_PLANE) {
		r_particle.custom[0] = r_particle.rotation;
	}
	// Unit axes have to be set before scaling; otherwise each step would multiply the size of the
	// last one again.
	_self()._orient(r_particle);
	// Randomness pulls the scale towards 1 and not towards 0: a value of 3 with randomness 1 and a
	// draw of 0.5 gives 2.
	const float scale = _interpolate_curve(Self::PARAM_SCALE, p_life, 1) *
			Math::lerp(param_values[Self::PARAM_SCALE], 1.0f, r_particle.scale_random * param_randomness[Self::PARAM_SCALE]);
	// Keeps the axes from collapsing or flipping where the scale is zero or negative.
	scale_axes(r_particle.transform, MAX(scale, 0.000001f));
	origin(r_particle.transform) += r_particle.velocity * p_delta;
}

// For particles kept in world space: the buffer holds places in the node's space in either mode,
// so they have to be brought back into it.
template <typename Self, typename Base, typename V>
auto CPUParticlesNode<Self, Base, V>::_get_inverse_global_transform() const -> Placement {
	const Placement transform = this->get_global_transform();
	// What is pressed flat has no inverse, and can't be seen either.
	return particle_math::determinant(transform) == 0 ? Placement() : transform.affine_inverse();
}

// Fills the whole buffer from the particles in drawing order. The lock covers sorting and writing
// together, so that an upload gets one complete state.
template <typename Self, typename Base, typename V>
void CPUParticlesNode<Self, Base, V>::_update_particle_data_buffer() {
	const MutexLock lock(update_lock);
	const typename PoolVector<Particle>::Read records = particles.read();
	const PoolVector<int>::Write order = sort_indices.write();
	const bool is_sorted = draw_order != Self::DRAW_ORDER_INDEX;
	if (is_sorted) {
		for (int i = 0; i < order.size(); ++i) {
			order[i] = i;
		}
		if (draw_order == Self::DRAW_ORDER_LIFETIME) {
			struct SortLifetime {
				const Particle *particles;
				// Oldest first, so younger particles are drawn after them.
				bool operator()(int p_a, int p_b) const { return particles[p_a].age > particles[p_b].age; }
			};
			SortArray<int, SortLifetime>{ SortLifetime{ records.ptr() } }.sort(order.ptr(), order.size());
		} else if (!_self()._sort_by_view(order.ptr())) {
			return;
		}
	}
	// `_update_buffer_transforms` has to find the particles in the same places later.
	is_buffer_sorted = is_sorted;

	const PoolVector<float>::Write buffer = instance_buffer.write();
	const Placement inverse = local_coords ? Placement() : _get_inverse_global_transform();
	for (int i = 0; i < records.size(); ++i) {
		const Particle &particle = records[is_sorted ? order[i] : i];
		float *instance = buffer.ptr() + int64_t(i) * INSTANCE_FLOATS;
		if (particle.active) {
			particle_math::write_transform(local_coords ? particle.transform : inverse * particle.transform, instance);
		} else {
			// Zeros hide a dead particle. In the plane the whole instance is cleared; in space
			// only the transform is, and colour and custom data are still written below.
			std::fill_n(instance, IS_PLANE ? INSTANCE_FLOATS : TRANSFORM_FLOATS, 0);
			if (IS_PLANE) {
				continue;
			}
		}
		// The colour follows the transform and the custom data follows the colour: floats 8 and 9
		// to 12 in the plane, 12 and 13 to 16 in space.
		particle_math::write_color(particle.color, instance + TRANSFORM_FLOATS);
		std::copy_n(particle.custom, 4, instance + TRANSFORM_FLOATS + 1);
	}
	upload_pending = true;
}

// Particles of the world stay where they are when the node moves.
template <typename Self, typename Base, typename V>
void CPUParticlesNode<Self, Base, V>::_update_buffer_transforms() {
	// Local particles move along with the node, so their part of the buffer doesn't depend on its
	// transform.
	if (local_coords) {
		return;
	}
	const MutexLock lock(update_lock);
	const typename PoolVector<Particle>::Read records = particles.read();
	const PoolVector<int>::Read order = sort_indices.read();
	const PoolVector<float>::Write buffer = instance_buffer.write();
	const Placement inverse = _get_inverse_global_transform();
	for (int i = 0; i < records.size(); ++i) {
		// Uses the order of the last full fill. Colours and custom data aren't touched, so another
		// order would pair them with the wrong transforms.
		const Particle &particle = records[is_buffer_sorted ? order[i] : i];
		float *instance = buffer.ptr() + int64_t(i) * INSTANCE_FLOATS;
		if (particle.active) {
			particle_math::write_transform(inverse * particle.transform, instance);
		} else {
			std::fill_n(instance, TRANSFORM_FLOATS, 0);
		}
	}
	upload_pending = true;
}

// Uploads at most once for all changes since the last picture. The flag is cleared and the buffer
// handed over under the same lock, so a change made meanwhile isn't lost.
template <typename Self, typename Base, typename V>
void CPUParticlesNode<Self, Base, V>::_update_render_thread() {
	const MutexLock lock(update_lock);
	if (std::exchange(upload_pending, false)) {
		VisualServer::get_singleton()->multimesh_set_as_bulk_array(multimesh, instance_buffer);
	}
}

// Connects or disconnects the upload and shows or hides the instances. The early return keeps the
// signal from being connected twice, so callers may ask for the same state in every frame.
template <typename Self, typename Base, typename V>
void CPUParticlesNode<Self, Base, V>::_set_redraw_enabled(bool p_enabled) {
	if (redraw_enabled == p_enabled) {
		return;
	}
	redraw_enabled = p_enabled;
	const MutexLock lock(update_lock);
	VisualServer *server = VisualServer::get_singleton();
	if (p_enabled) {
		server->connect("frame_pre_draw", this, "_update_render_thread");
	} else if (server->is_connected("frame_pre_draw", this, "_update_render_thread")) {
		server->disconnect("frame_pre_draw", this, "_update_render_thread");
	}
	// -1 draws all instances and 0 draws none.
	server->multimesh_set_visible_instances(multimesh, p_enabled ? -1 : 0);
	_self()._show_particles(p_enabled);
}

// What a node on the GPU and its material say; without a material the parameters stay.
template <typename Self, typename Base, typename V>
template <typename Source, typename Material>
void CPUParticlesNode<Self, Base, V>::_convert(const Source *p_source, const Material *p_material) {
	// Drops the z part for the plane; in space the vector passes unchanged.
	const auto narrow = [](const Vector3 &p_vector) {
		if constexpr (IS_PLANE) {
			return Vector2(p_vector.x, p_vector.y);
		} else {
			return p_vector;
		}
	};
	Self &self = _self();
	self.set_emitting(p_source->is_emitting());
	self.set_amount(p_source->get_amount());
	self.set_lifetime(p_source->get_lifetime());
	one_shot = p_source->get_one_shot();
	pre_process_time = p_source->get_pre_process_time();
	explosiveness_ratio = p_source->get_explosiveness_ratio();
	randomness_ratio = p_source->get_randomness_ratio();
	self.set_use_local_coordinates(p_source->get_use_local_coordinates());
	fixed_fps = p_source->get_fixed_fps();
	fractional_delta = p_source->get_fractional_delta();
	speed_scale = p_source->get_speed_scale();
	self.set_draw_order(typename Self::DrawOrder(p_source->get_draw_order()));
	if (!p_material) {
		return;
	}
	direction = narrow(p_material->get_direction());
	spread = p_material->get_spread();
	color = p_material->get_color();
	// Without a ramp the present one stays, and the same goes for parameter curves below.
	if (const Ref<GradientTexture> ramp = p_material->get_color_ramp(); ramp.is_valid()) {
		color_ramp = ramp->get_gradient();
	}
	// In the plane only the first flag is taken over. Flags, shapes and parameters are converted
	// by number, so both classes have to list them in the same order.
	for (int i = 0; i < (IS_PLANE ? 1 : int(Self::FLAG_MAX)); ++i) {
		particle_flags[i] = p_material->get_flag(typename Material::Flags(i));
	}
	self.set_emission_shape(typename Self::EmissionShape(p_material->get_emission_shape()));
	emission_sphere_radius = p_material->get_emission_sphere_radius();
	emission_extents = narrow(p_material->get_emission_box_extents());
	gravity = narrow(p_material->get_gravity());
	lifetime_randomness = p_material->get_lifetime_randomness();
	for (int i = 0; i < Self::PARAM_MAX; ++i) {
		const auto param = typename Material::Parameter(i);
		param_values[i] = p_material->get_param(param);
		if (const Ref<CurveTexture> texture = p_material->get_param_texture(param); texture.is_valid()) {
			_set_param_curve(i, texture->get_curve());
		}
		param_randomness[i] = p_material->get_param_randomness(param);
	}
}

// Hides settings that have no effect at present, or that a ramp joins in the case of the colour.
// They are still stored, so a value survives switching the shape back and forth.
template <typename Self, typename Base, typename V>
void CPUParticlesNode<Self, Base, V>::validate_property_info(PropertyInfo &r_property) const {
	const String &name = r_property.name;
	// Relies on the shapes with points being the last in the enumeration.
	const bool has_points = emission_shape >= Self::EMISSION_SHAPE_POINTS;
	if ((name == "color" && color_ramp.is_valid()) || (name == "emission_sphere_radius" && emission_shape != Self::EMISSION_SHAPE_SPHERE) ||
			(name.ends_with("_extents") && emission_shape != EMISSION_SHAPE_WITH_EXTENTS) ||
			((name == "emission_points" || name == "emission_colors") && !has_points) ||
			(name == "emission_normals" && emission_shape != Self::EMISSION_SHAPE_DIRECTED_POINTS) ||
			(name.begins_with("orbit_") && !_self()._is_flat())) {
		r_property.usage = PROPERTY_USAGE_STORAGE;
	}
}

// Registers under `Self`, because several of these functions, such as `set_emitting` and
// `set_param`, exist only in the node's own class.
template <typename Self, typename Base, typename V>
void CPUParticlesNode<Self, Base, V>::_bind_common_methods() {
	constexpr InheritedMethodBinder<Self> bind;
	bind({ "set_emitting", "emitting" }, &Self::set_emitting);
	bind({ "set_amount", "amount" }, &Self::set_amount);
	bind({ "set_lifetime", "secs" }, &Self::set_lifetime);
	bind({ "set_one_shot", "enable" }, &Self::set_one_shot);
	bind({ "set_pre_process_time", "secs" }, &Self::set_pre_process_time);
	bind({ "set_explosiveness_ratio", "ratio" }, &Self::set_explosiveness_ratio);
	bind({ "set_randomness_ratio", "ratio" }, &Self::set_randomness_ratio);
	bind({ "set_lifetime_randomness", "random" }, &Self::set_lifetime_randomness);
	bind({ "set_use_local_coordinates", "enable" }, &Self::set_use_local_coordinates);
	bind({ "set_fixed_fps", "fps" }, &Self::set_fixed_fps);
	bind({ "set_fractional_delta", "enable" }, &Self::set_fractional_delta);
	bind({ "set_speed_scale", "scale" }, &Self::set_speed_scale);
	bind({ "is_emitting" }, &Self::is_emitting);
	bind({ "get_amount" }, &Self::get_amount);
	bind({ "get_lifetime" }, &Self::get_lifetime);
	bind({ "get_one_shot" }, &Self::get_one_shot);
	bind({ "get_pre_process_time" }, &Self::get_pre_process_time);
	bind({ "get_explosiveness_ratio" }, &Self::get_explosiveness_ratio);
	bind({ "get_randomness_ratio" }, &Self::get_randomness_ratio);
	bind({ "get_lifetime_randomness" }, &Self::get_lifetime_randomness);
	bind({ "get_use_local_coordinates" }, &Self::get_use_local_coordinates);
	bind({ "get_fixed_fps" }, &Self::get_fixed_fps);
	bind({ "get_fractional_delta" }, &Self::get_fractional_delta);
	bind({ "get_speed_scale" }, &Self::get_speed_scale);
	bind({ "set_draw_order", "order" }, &Self::set_draw_order);
	bind({ "get_draw_order" }, &Self::get_draw_order);
	bind({ "restart" }, &Self::restart);
	bind({ "set_direction", "direction" }, &Self::set_direction);
	bind({ "get_direction" }, &Self::get_direction);
	bind({ "set_spread", "degrees" }, &Self::set_spread);
	bind({ "get_spread" }, &Self::get_spread);
	bind({ "set_param", "param", "value" }, &Self::set_param);
	bind({ "get_param", "param" }, &Self::get_param);
	bind({ "set_param_randomness", "param", "randomness" }, &Self::set_param_randomness);
	bind({ "get_param_randomness", "param" }, &Self::get_param_randomness);
	bind({ "set_param_curve", "param", "curve" }, &Self::set_param_curve);
	bind({ "get_param_curve", "param" }, &Self::get_param_curve);
	bind({ "set_color", "color" }, &Self::set_color);
	bind({ "get_color" }, &Self::get_color);
	bind({ "set_color_ramp", "ramp" }, &Self::set_color_ramp);
	bind({ "get_color_ramp" }, &Self::get_color_ramp);
	bind({ "set_particle_flag", "flag", "enable" }, &Self::set_particle_flag);
	bind({ "get_particle_flag", "flag" }, &Self::get_particle_flag);
	bind({ "set_emission_shape", "shape" }, &Self::set_emission_shape);
	bind({ "get_emission_shape" }, &Self::get_emission_shape);
	bind({ "set_emission_sphere_radius", "radius" }, &Self::set_emission_sphere_radius);
	bind({ "get_emission_sphere_radius" }, &Self::get_emission_sphere_radius);
	bind({ "set_emission_points", "array" }, &Self::set_emission_points);
	bind({ "get_emission_points" }, &Self::get_emission_points);
	bind({ "set_emission_normals", "array" }, &Self::set_emission_normals);
	bind({ "get_emission_normals" }, &Self::get_emission_normals);
	bind({ "set_emission_colors", "array" }, &Self::set_emission_colors);
	bind({ "get_emission_colors" }, &Self::get_emission_colors);
	bind({ "get_gravity" }, &Self::get_gravity);
	bind({ "set_gravity", "accel_vec" }, &Self::set_gravity);
	bind({ "convert_from_particles", "particles" }, &Self::convert_from_particles);
	// Has to be registered although it isn't meant for scripts, since `_set_redraw_enabled`
	// connects the signal to it by name.
	bind({ "_update_render_thread" }, &Self::_update_render_thread);
}
