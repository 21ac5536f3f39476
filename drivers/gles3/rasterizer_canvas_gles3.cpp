/*
 * Draws a particle system as instanced quads whose attributes come straight from the buffer of
 * particles. Each draw also requests processing and another frame, which keeps the motion going.
 */
#include "drivers/gles3/rasterizer_canvas_gles3.h"

#include "servers/visual/visual_server_globals.h"

void RasterizerCanvasGLES3::_draw_particles(const Item::CommandParticles &p_particles) {
	const RasterizerStorageGLES3::Particles *particles = particle_storage->get_particles(p_particles.particles);
	if (!particles || (particles->inactive && !particles->emitting)) {
		return;
	}
	VSG::request_redraw();
	particle_storage->particles_request_process(p_particles.particles);
	const int amount = particles->get_drawn_amount();
	if (amount == 0) {
		return;
	}
	// Set before the mode is chosen, and reset at the end even when that fails.
	_set_instancing(true, true, true);
	if (_set_plain_mode()) {
		_bind_sized_texture(p_particles.texture, p_particles.normal_map);
		_set_color(Color(1, 1, 1, 1));
		_set_no_bones();
		const Transform2D final_transform = state.final_transform;
		// Without local coordinates the place of emission is undone before the item's transform
		// applies. A flat basis has no inverse, so the transform then stays as it is.
		if (!particles->use_local_coords) {
			const Transform &emission = particles->emission_transform;
			const Vector3 x = emission.basis.get_axis(0);
			const Vector3 y = emission.basis.get_axis(1);
			const Transform2D place(Vector2(x.x, x.y), Vector2(y.x, y.y), Vector2(emission.origin.x, emission.origin.y));
			if (place.basis_determinant() != 0) {
				_set_final_transform(final_transform * place.affine_inverse());
			}
		}
		constexpr GLsizei STRIDE = RasterizerStorageGLES3::Particles::FLOATS * sizeof(float);
		gl::BindVertexArray(data.particle_quad_array);
		gl::BindBuffer(GL_ARRAY_BUFFER, particles->particle_buffers[0]);
		const auto draw = [&](int p_first, int p_count) {
			if (p_count > 0) {
				// OpenGL 3.3 has no first instance for a draw, so the attributes themselves start
				// at the first particle's bytes.
				const size_t first = size_t(p_first) * STRIDE;
				for (int row = 0; row < 3; ++row) {
					RasterizerStorageGLES::set_instance_attribute(ATTRIBUTE_INSTANCE + row, GL_FLOAT, STRIDE, first + 48 + row * 16);
				}
				RasterizerStorageGLES::set_instance_attribute(ATTRIBUTE_INSTANCE + 3, GL_FLOAT, STRIDE, first);
				RasterizerStorageGLES::set_instance_attribute(ATTRIBUTE_INSTANCE + 4, GL_FLOAT, STRIDE, first + 32);
				gl::DrawArraysInstanced(GL_TRIANGLE_FAN, 0, 4, p_count);
				++storage->info.render.draw_call_2d_count;
			}
		};
		// The youngest one comes last.
		const bool is_by_lifetime = particles->draw_order == VisualServer::PARTICLES_DRAW_ORDER_LIFETIME;
		// With phase 0.25 and 10 particles the split is ceil(2.5) = 3: particles 3 to 9 are drawn,
		// then 0 to 2. In other orders the first range is empty and skipped.
		const int split = is_by_lifetime ? MIN(int(std::ceil(particles->phase * amount)), amount) : amount;
		draw(split, amount - split);
		draw(0, split);
		gl::BindVertexArray(0);
		gl::BindBuffer(GL_ARRAY_BUFFER, 0);
		_set_final_transform(final_transform);
	}
	_set_instancing(false, false, false);
}
