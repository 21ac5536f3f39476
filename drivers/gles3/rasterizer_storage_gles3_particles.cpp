// Particle systems that live in graphics memory. A step draws each particle as a point and writes it into the other buffer.
#include "core/engine/engine.h"
#include "drivers/gles3/rasterizer_storage_gles3.h"

using Particles = RasterizerStorageGLES3::Particles;
using Program = ParticlesShaderGLES3;

static constexpr int PARTICLE_SIZE = Particles::FLOATS * sizeof(float);
// No frame makes more steps than that, whatever was asked for.
static constexpr int MAX_STEPS = 10000;
// In seconds.
static constexpr float LONGEST_STEP = 0.1f;

// Both amounts that reach this are above zero. The vertex array records which buffer it reads, so
// the two must stay a pair from here on.
static void _allocate_particles(BufferName &r_buffer, VertexArrayName &r_array, int p_amount, GLenum p_usage) {
	// A particle of zeros doesn't live.
	LocalVector<float> zeros;
	zeros.resize(p_amount * Particles::FLOATS);
	gl::BindVertexArray(r_array.make());
	gl::BindBuffer(GL_ARRAY_BUFFER, r_buffer.make());
	gl::BufferData(GL_ARRAY_BUFFER, int64_t(p_amount) * PARTICLE_SIZE, zeros.ptr(), p_usage);
	// Each particle is a run of six vectors of four floats; attribute 3, for one, starts at byte
	// 48.
	for (uintptr_t i = 0; i < 6; ++i) {
		gl::VertexAttribPointer(i, 4, GL_FLOAT, GL_FALSE, PARTICLE_SIZE, reinterpret_cast<const void *>(i * 4 * sizeof(float)));
		gl::EnableVertexAttribArray(i);
	}
	gl::BindVertexArray(0);
	gl::BindBuffer(GL_ARRAY_BUFFER, 0);
}

// Touches no buffer: `clear` makes the next step tell the program to start afresh. The histories
// show particles from before, so they no longer count.
static void _restart(Particles *p_particles) {
	p_particles->phase = 0;
	p_particles->clear = true;
	p_particles->particle_valid_histories[0] = p_particles->particle_valid_histories[1] = false;
}

// Makes buffers for the largest amount that was asked for so far.
void RasterizerStorageGLES3::_require_particle_buffers(Particles *p_particles) {
	const int amount = MAX(p_particles->max_amount, p_particles->amount);
	// Room is kept when the amount falls. With a largest amount of 100 and 40 in use, going to 80
	// changes nothing, while 150 makes new buffers and starts the system over.
	if (amount <= p_particles->buffer_amount) {
		return;
	}
	p_particles->buffer_amount = amount;
	for (int i = 0; i < 2; ++i) {
		_allocate_particles(p_particles->particle_buffers[i], p_particles->particle_vaos[i], amount, GL_STATIC_DRAW);
		if (p_particles->histories_enabled) {
			_allocate_particles(p_particles->particle_buffer_histories[i], p_particles->particle_vao_histories[i], amount, GL_DYNAMIC_COPY);
		}
	}
	_restart(p_particles);
}

// Histories are kept only for drawing by view depth. Calling this again without a change of order
// does nothing.
void RasterizerStorageGLES3::_particles_update_histories(Particles *p_particles) {
	const bool is_needed = p_particles->draw_order == VisualServer::PARTICLES_DRAW_ORDER_VIEW_DEPTH;
	if (is_needed == p_particles->histories_enabled) {
		return;
	}
	p_particles->histories_enabled = is_needed;
	for (int i = 0; i < 2; ++i) {
		p_particles->particle_valid_histories[i] = false;
		p_particles->particle_buffer_histories[i].release();
		p_particles->particle_vao_histories[i].release();
		// Without particle buffers there is no size to go by yet; _require_particle_buffers() then
		// makes the histories too, as `histories_enabled` is already set.
		if (is_needed && p_particles->buffer_amount > 0) {
			_allocate_particles(p_particles->particle_buffer_histories[i], p_particles->particle_vao_histories[i],
					p_particles->buffer_amount, GL_DYNAMIC_COPY);
		}
	}
	p_particles->clear = true;
}

void RasterizerStorageGLES3::hvk_particles_set_max_amount(const RID &p_particles, int p_amount) {
	Particles *particles = get_particles(p_particles);
	FAIL_IF(!particles);
	// The limit keeps the size in bytes within a 32-bit integer.
	FAIL_IF(p_amount < 0 || p_amount > INT32_MAX / PARTICLE_SIZE);
	particles->max_amount = p_amount;
	// The next step makes the room.
	particles->buffer_amount = 0;
	_restart(particles);
}

// Only notes the number; buffers that have become too small are replaced in the next step.
void RasterizerStorageGLES3::particles_set_amount(const RID &p_particles, int p_amount) {
	Particles *particles = get_particles(p_particles);
	FAIL_IF(!particles);
	FAIL_IF(p_amount < 0 || p_amount > INT32_MAX / PARTICLE_SIZE);
	particles->amount = p_amount;
}

void RasterizerStorageGLES3::particles_set_custom_aabb(const RID &p_particles, const AABB &p_aabb) {
	if (Particles *particles = get_particles(p_particles)) {
		_particles_update_histories(particles);
	}
	RasterizerStorageGLES::particles_set_custom_aabb(p_particles, p_aabb);
}

void RasterizerStorageGLES3::particles_set_draw_order(const RID &p_particles, VisualServer::ParticlesDrawOrder p_order) {
	Particles *particles = get_particles(p_particles);
	FAIL_IF(!particles);
	FAIL_INDEX(p_order, VisualServer::PARTICLES_DRAW_ORDER_VIEW_DEPTH + 1);
	particles->draw_order = p_order;
	_particles_update_histories(particles);
}

void RasterizerStorageGLES3::particles_set_emitting(const RID &p_particles, bool p_emitting) {
	Particles *particles = get_particles(p_particles);
	FAIL_IF(!particles);
	if (p_emitting && !particles->emitting && particles->one_shot) {
		// A shot takes a whole cycle, also while particles of the last one live.
		particles->phase = 0;
		// Setting the phase back by hand hides the wrap that _particles_process() looks for, so
		// the cycle is counted here.
		++particles->cycle_number;
	}
	particles->emitting = p_emitting;
}

bool RasterizerStorageGLES3::particles_get_emitting(const RID &p_particles) {
	const Particles *particles = get_particles(p_particles);
	FAIL_IF_V(!particles, false);
	return particles->emitting;
}

// Stopping emission isn't enough: `inactive` is set by _update_activity() once the last particles
// have had time to die.
bool RasterizerStorageGLES3::particles_is_inactive(const RID &p_particles) {
	const Particles *particles = get_particles(p_particles);
	FAIL_IF_V(!particles, false);
	return !particles->emitting && particles->inactive;
}

// A system is queued at most once, and update_particles() takes it out again, so it has to be
// requested anew for each update.
void RasterizerStorageGLES3::particles_request_process(const RID &p_particles) {
	Particles *particles = get_particles(p_particles);
	FAIL_IF(!particles);
	if (!particles->particle_element.in_list()) {
		particle_update_list.add(&particles->particle_element);
	}
}

// Reads the particles back from graphics memory, which can make the caller wait for the GPU to
// finish.
AABB RasterizerStorageGLES3::particles_get_current_aabb(const RID &p_particles) {
	const Particles *particles = get_particles(p_particles);
	FAIL_IF_V(!particles, AABB());
	const int amount = particles->get_drawn_amount();
	LocalVector<float> data;
	data.resize(amount * Particles::FLOATS);
	if (amount > 0) {
		gl::BindBuffer(GL_ARRAY_BUFFER, particles->particle_buffers[0]);
		gl::GetBufferSubData(GL_ARRAY_BUFFER, 0, int64_t(amount) * PARTICLE_SIZE, data.ptr());
		gl::BindBuffer(GL_ARRAY_BUFFER, 0);
	}
	// Unless local coordinates are used, particles lie in world space, and this brings them back
	// into the space of the system.
	const Transform inv = particles->emission_transform.affine_inverse();
	AABB aabb;
	const float *particle = data.ptr();
	for (int i = 0; i < amount; ++i, particle += Particles::FLOATS) {
		// The last numbers of attributes 3, 4 and 5 hold the position, as in a transform stored by
		// rows.
		Vector3 position(particle[15], particle[19], particle[23]);
		if (!particles->use_local_coords) {
			position = inv.xform(position);
		}
		// The first particle places the box; growing it from the default would always take in the
		// origin.
		if (i == 0) {
			aabb.position = position;
		} else {
			aabb.expand_to(position);
		}
	}

	float longest_axis = 0;
	for (const RID &mesh : particles->draw_passes) {
		if (mesh.is_valid()) {
			longest_axis = MAX(longest_axis, mesh_get_aabb(mesh, RID()).get_longest_axis_size());
		}
	}
	// The positions are only centres, so the box gets room on every side for the longest of the
	// drawn meshes.
	return aabb.grow(longest_axis);
}

// False when there is nothing left to step.
bool RasterizerStorageGLES3::_update_activity(Particles *p_particles) {
	// The exchange uses up the request, so it restarts the system once.
	if (std::exchange(p_particles->restart_request, false)) {
		_restart(p_particles);
	}
	if (p_particles->inactive) {
		if (!p_particles->emitting) {
			return false;
		}
		// Emission was turned on again after the system had gone quiet.
		_restart(p_particles);
	}
	if (p_particles->emitting) {
		p_particles->inactive = false;
		p_particles->inactive_time = 0;
		return true;
	}
	p_particles->inactive_time += frame.delta * p_particles->speed_scale;
	// The last particles may be born just before emission stops, so they get their lifetime and a
	// fifth more: with 2 seconds, stepping ends after 2.4.
	p_particles->inactive = p_particles->inactive_time > p_particles->lifetime * 1.2f;
	return !p_particles->inactive;
}

// Without a valid particle shader the program's own code, number 0, is used. This has to come
// before the program is bound, as it chooses which one that will be.
void RasterizerStorageGLES3::_bind_process_material(const Particles *p_particles) {
	const Material *material = get_material(p_particles->process_material);
	const Shader *shader = material ? material->shader_record : nullptr;
	if (!shader || !shader->valid || shader->mode != VisualServer::SHADER_PARTICLES) {
		shaders.particles.set_custom_shader(0);
		return;
	}
	shaders.particles.set_custom_shader(shader->custom_code_id);
	if (material->uniform_buffer) {
		gl::BindBufferBase(GL_UNIFORM_BUFFER, 0, material->uniform_buffer);
	}
	bind_material_textures(material, shader, 0);
}

// The program is bound, and knows what stays the same between steps.
void RasterizerStorageGLES3::_particles_process(Particles *p_particles, float p_delta) {
	Program &program = shaders.particles;
	// Keeps the division below from blowing up for a lifetime of zero.
	const float lifetime = p_particles->lifetime > 0.001f ? p_particles->lifetime : 0.001f;
	// The phase is the part of the cycle that has passed, from 0 up to but not including 1. At
	// 0.9, with a lifetime of 2 and a step of 0.4 at normal speed, it reaches 1.1 and wraps to
	// 0.1. Being lower than before is what marks a new cycle.
	float new_phase = std::fmod(p_particles->phase + p_delta / lifetime * p_particles->speed_scale, 1.0f);
	// An infinite sum gives NaN here, which would otherwise stay in the phase for good.
	if (!std::isfinite(new_phase)) {
		new_phase = 0;
	}
	if (p_particles->clear) {
		p_particles->cycle_number = 0;
		p_particles->random_seed = Math::rand();
	} else if (new_phase < p_particles->phase) {
		if (p_particles->one_shot) {
			p_particles->emitting = false;
			// _step_particles() sent this value before the first step, so the steps left in this
			// frame need the new one.
			program.set_uniform(Program::EMITTING, false);
		}
		++p_particles->cycle_number;
	}
	program.set_uniform(Program::SYSTEM_PHASE, new_phase);
	// Sent before the field is overwritten, so the program sees both ends of the step.
	program.set_uniform(Program::PREV_SYSTEM_PHASE, p_particles->phase);
	p_particles->phase = new_phase;
	program.set_uniform(Program::DELTA, p_delta * p_particles->speed_scale);
	program.set_uniform(Program::CLEAR, p_particles->clear);
	// Only one step clears; the next ones carry on from its result.
	p_particles->clear = false;
	program.set_uniform(Program::RANDOM_SEED, p_particles->random_seed);
	program.set_uniform(Program::CYCLE, p_particles->cycle_number);

	// Reads the first buffer and writes the second, since feedback can't go into the buffer it is
	// drawn from. After the swap below the first holds the newest state again, which the other
	// methods rely on.
	gl::BindVertexArray(p_particles->particle_vaos[0]);
	gl::BindBufferBase(GL_TRANSFORM_FEEDBACK_BUFFER, 0, p_particles->particle_buffers[1]);
	gl::BeginTransformFeedback(GL_POINTS);
	gl::DrawArrays(GL_POINTS, 0, p_particles->amount);
	gl::EndTransformFeedback();
	gl::BindBufferBase(GL_TRANSFORM_FEEDBACK_BUFFER, 0, 0);
	gl::BindVertexArray(0);
	std::swap(p_particles->particle_buffers[0], p_particles->particle_buffers[1]);
	// Each vertex array is tied to its buffer, so they have to trade places together.
	std::swap(p_particles->particle_vaos[0], p_particles->particle_vaos[1]);
}

void RasterizerStorageGLES3::_step_particles(Particles *p_particles) {
	// Goes first, because new buffers set `clear`, which decides below whether the system is run
	// ahead.
	_require_particle_buffers(p_particles);
	_bind_process_material(p_particles);
	Program &program = shaders.particles;
	program.set_conditional(Program::USE_FRACTIONAL_DELTA, p_particles->fractional_delta);
	program.bind();
	program.set_uniform(Program::TOTAL_PARTICLES, p_particles->amount);
	program.set_uniform(Program::TIME, frame.time[0]);
	program.set_uniform(Program::EXPLOSIVENESS, p_particles->explosiveness);
	program.set_uniform(Program::LIFETIME, p_particles->lifetime);
	program.set_uniform(Program::ATTRACTOR_COUNT, 0);
	program.set_uniform(Program::EMITTING, p_particles->emitting);
	program.set_uniform(Program::RANDOMNESS, p_particles->randomness);
	program.set_uniform(Program::EMISSION_TRANSFORM, p_particles->use_local_coords ? Transform() : p_particles->emission_transform);

	const int fixed_fps = p_particles->fixed_fps;
	// A fresh system is run ahead so that it appears already under way. 2 seconds at 4 steps a
	// second make 9 steps. The count is a double, so that a huge time is capped rather than
	// overflowing an integer.
	if (p_particles->clear && p_particles->pre_process_time > 0) {
		const float step = fixed_fps > 0 ? 1.0f / fixed_fps : 0.033333335f;
		const double step_count = std::floor(p_particles->pre_process_time / step) + 1;
		for (int i = 0; i < MIN(step_count, double(MAX_STEPS)); ++i) {
			_particles_process(p_particles, step);
		}
	}

	const bool is_stopped = Engine::get_singleton()->get_time_scale() <= 0;
	if (fixed_fps <= 0) {
		// Within a step all move straight on. After a frame that took long, as the first ones do, a single one would be seen.
		const int step_count = MAX(int(MIN(std::ceil(frame.delta / LONGEST_STEP), 100.0f)), 1);
		// A frame of 0.25 seconds is split into 3 equal steps. One without any time still makes a
		// single step, so that a pending clear is carried out.
		for (int i = 0; i < step_count; ++i) {
			_particles_process(p_particles, is_stopped ? 0 : frame.delta / step_count);
		}
		return;
	}
	const float delta = 1.0f / fixed_fps;
	const float step = is_stopped ? 0 : delta;
	const float frame_time = frame.delta > 0 ? MIN(frame.delta, 0.1f) : 0.001f;
	// Time that doesn't fill a step is carried over. At 20 steps a second, 0.02 left from before
	// and a frame of 0.09 make 0.11: two steps of 0.05, and 0.01 stays for the next frame.
	float todo = p_particles->frame_remainder + frame_time;
	for (int i = 0; todo >= step && i < MAX_STEPS; ++i) {
		_particles_process(p_particles, step);
		// Takes off `delta` and not `step`, which is 0 while time stands still and would never
		// bring the loop to its end.
		todo -= delta;
	}
	p_particles->frame_remainder = MIN(todo, 0.1f);
}

void RasterizerStorageGLES3::update_particles() {
	if (!particle_update_list.first()) {
		return;
	}
	gl::Enable(GL_RASTERIZER_DISCARD);
	while (SelfList<Particles> *item = particle_update_list.first()) {
		Particles *particles = item->self();
		// Taken out before anything else, so that systems skipped below leave the list too and the
		// loop ends.
		particle_update_list.remove(item);
		if (!_update_activity(particles)) {
			continue;
		}
		if (particles->amount > 0) {
			_step_particles(particles);
		}
		// The older history is overwritten with the newest state: after the swap, index 0 is this
		// update and index 1 the one before. The flags move along, so index 1 counts only once two
		// updates have been stored. This is done once for each update, however many steps it took.
		if (particles->histories_enabled && particles->buffer_amount > 0) {
			std::swap(particles->particle_buffer_histories[0], particles->particle_buffer_histories[1]);
			std::swap(particles->particle_vao_histories[0], particles->particle_vao_histories[1]);
			particles->particle_valid_histories[1] = particles->particle_valid_histories[0];
			gl::BindBuffer(GL_COPY_READ_BUFFER, particles->particle_buffers[0]);
			gl::BindBuffer(GL_COPY_WRITE_BUFFER, particles->particle_buffer_histories[0]);
			gl::CopyBufferSubData(GL_COPY_READ_BUFFER, GL_COPY_WRITE_BUFFER, 0, 0, int64_t(particles->amount) * PARTICLE_SIZE);
			gl::BindBuffer(GL_COPY_READ_BUFFER, 0);
			gl::BindBuffer(GL_COPY_WRITE_BUFFER, 0);
			particles->particle_valid_histories[0] = true;
		}
		// What they cover has changed, and so have their shadows.
		particles->instance_change_notify(true, false);
	}
	release_samplers();
	gl::Disable(GL_RASTERIZER_DISCARD);
}

// Particles come last, since their steps bind the shaders, uniform buffers and textures of process
// materials.
void RasterizerStorageGLES3::update_dirty_resources() {
	RasterizerStorageGLES::update_dirty_resources();
	update_particles();
}
