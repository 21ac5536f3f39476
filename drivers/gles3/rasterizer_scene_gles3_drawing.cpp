// Draws a sorted run of the render list. OpenGL is told only what differs from the element before.
#include "core/containers/sort_array.h"
#include "drivers/gles3/rasterizer_scene_gles3.h"
#include "servers/visual/companion_memory.h"
#include "servers/visual/scene/visual_server_scene.h"
#include "servers/visual/visual_server_globals.h"

using Program = SceneShaderGLES3;
using Spatial = RasterizerSceneGLES3::Shader::Spatial;
using SortKey = RasterizerSceneGLES3::SortKey;
using Storage = RasterizerStorageGLES3;

// Blending needs both weights on the instance and shapes on the surface; with either empty, the
// surface is drawn from its own array. The base type is tested before the cast because an
// immediate instance, for one, has no Surface as its geometry.
static bool _is_blended(const RasterizerSceneGLES3::RenderList::Element &p_element) {
	return p_element.instance->base_type == VisualServer::INSTANCE_MESH && !p_element.instance->blend_values.empty() &&
			!static_cast<const Storage::Surface *>(p_element.geometry)->blend_shapes.empty();
}

// These kinds take their places from a buffer with one entry per instance. Meshes that
// _draw_render_list gathers into copies do not count here.
static bool _is_instanced(const RasterizerScene::InstanceBase *p_instance) {
	return p_instance->base_type == VisualServer::INSTANCE_MULTIMESH || p_instance->base_type == VisualServer::INSTANCE_PARTICLES;
}

// By the same lights, probes and lightmaps.
static bool _are_lit_alike(const RasterizerScene::InstanceBase *p_a, const RasterizerScene::InstanceBase *p_b) {
	// Two instances that share a lightmap still do not match, as both must have none, and the same
	// goes for capture data. The layer mask and baked_light are compared because the light-adding
	// pass decides by them whether to skip a whole run of copies from its first element.
	return p_a->layer_mask == p_b->layer_mask && p_a->baked_light == p_b->baked_light && p_a->light_instances == p_b->light_instances &&
			p_a->reflection_probe_instances == p_b->reflection_probe_instances && p_a->gi_probe_instances == p_b->gi_probe_instances &&
			p_a->lightmap.is_null() && p_b->lightmap.is_null() && p_a->lightmap_capture_data.empty() && p_b->lightmap_capture_data.empty();
}

// Turns the shading part of a sort key into conditionals of the scene shader. They only choose a
// version of the program, so the caller must bind the shader afterwards. Shadow passes never come
// here and keep what _begin_list set.
void RasterizerSceneGLES3::_set_shading(uint64_t p_key, const Pass &p_pass) {
	Program &shader = state.scene_shader;
	const bool is_shaded = !(p_key & SortKey::UNSHADED);
	// Conditionals keep their value from one element to the next, so an unshaded key has to switch
	// each of these off and not just leave it alone.
	const auto set = [&](Program::Conditional p_conditional, bool p_value) { shader.set_conditional(p_conditional, is_shaded && p_value); };
	// At most one source of indirect light wins: probes before a lightmap, a lightmap before a
	// capture. A key with both GI_PROBES and LIGHTMAP gives only USE_GI_PROBES, and
	// LIGHTMAP_LAYERED then has no effect either.
	const bool has_gi_probes = p_key & SortKey::GI_PROBES;
	const bool has_lightmap = p_key & SortKey::LIGHTMAP && !has_gi_probes;
	shader.set_conditional(Program::SHADELESS, !is_shaded);
	set(Program::USE_GI_PROBES, has_gi_probes);
	set(Program::USE_LIGHTMAP, has_lightmap);
	set(Program::USE_LIGHTMAP_LAYERED, has_lightmap && p_key & SortKey::LIGHTMAP_LAYERED);
	set(Program::USE_LIGHTMAP_CAPTURE, p_key & SortKey::LIGHTMAP_CAPTURE && !has_lightmap && !has_gi_probes);
	set(Program::USE_FORWARD_LIGHTING, !p_pass.directional_add);
	set(Program::USE_VERTEX_LIGHTING, p_key & SortKey::VERTEX_LIT);
	set(Program::USE_RADIANCE_MAP, p_pass.sky && !p_pass.directional_add);
	set(Program::USE_RADIANCE_MAP_ARRAY, p_pass.sky && !p_pass.directional_add && storage->config.use_texture_array_environment);
	set(Program::USE_CONTACT_SHADOWS, state.used_contact_shadows);
	set(Program::USE_SHADOW, p_pass.directional_shadows);
	set(Program::SHADOW_MODE_PCF_5, shadow_filter_mode == SHADOW_FILTER_PCF5);
	set(Program::SHADOW_MODE_PCF_13, shadow_filter_mode == SHADOW_FILTER_PCF13);
	_set_msm_conditionals(shader, is_shaded);

	// NO_DIRECTIONAL drops the light in the ordinary pass only. In the adding pass the flag is
	// ignored, because _draw_render_list has already tested the element against this light's mask
	// and bake mode.
	const Storage::Light *sun =
			directional_light && !(p_key & SortKey::NO_DIRECTIONAL && !p_pass.directional_add) ? directional_light->light_ptr : nullptr;
	// The split flags build on this one, so without a light or its shadow they are all false, and
	// that also guards the last use of sun below. A shadow mode with neither 2 nor 4 splits leaves
	// just LIGHT_DIRECTIONAL_SHADOW on.
	const bool has_shadow = sun && p_pass.directional_shadows && sun->shadow;
	const bool has_2_splits = has_shadow && sun->directional_shadow_mode == VisualServer::LIGHT_DIRECTIONAL_SHADOW_PARALLEL_2_SPLITS;
	const bool has_4_splits = has_shadow && sun->directional_shadow_mode == VisualServer::LIGHT_DIRECTIONAL_SHADOW_PARALLEL_4_SPLITS;
	set(Program::USE_LIGHT_DIRECTIONAL, sun);
	set(Program::LIGHT_DIRECTIONAL_SHADOW, has_shadow);
	set(Program::LIGHT_USE_PSSM2, has_2_splits);
	set(Program::LIGHT_USE_PSSM4, has_4_splits);
	set(Program::LIGHT_USE_PSSM_BLEND, (has_2_splits || has_4_splits) && sun->directional_blend_splits);
}

// Sets the depth mask only when the mode or the prepass mark differs from the last call.
// p_alpha_pass is not part of the remembered number, which works within a list because the pass
// stays the same from its first element to its last.
void RasterizerSceneGLES3::_set_depth_draw(const RenderList::Element &p_element, bool p_alpha_pass) {
	const int mode = p_element.material->shader_record->spatial.depth_draw_mode;
	const bool has_prepass = p_element.sort_key & SortKey::OPAQUE_PREPASS;
	// The same mode writes depths in one pass and not in another.
	const int wanted = mode * 2 + has_prepass;
	// Twice the mode plus the mark gives each pair its own number: mode 3 becomes 6 without the
	// prepass and 7 with it, while mode 2 gives 4 or 5.
	if (wanted == draw_state.depth_draw) {
		return;
	}
	draw_state.depth_draw = wanted;
	switch (mode) {
		case Spatial::DEPTH_DRAW_OPAQUE: gl::DepthMask(!p_alpha_pass); break;
		case Spatial::DEPTH_DRAW_ALWAYS:
			gl::DepthMask(GL_TRUE);
			if (p_alpha_pass) {
				// Depths written in the alpha pass are not in a depth texture prepared earlier, so
				// it no longer counts as prepared.
				state.prepared_depth_texture = false;
			}
			break;
		case Spatial::DEPTH_DRAW_NEVER: gl::DepthMask(GL_FALSE); break;
		case Spatial::DEPTH_DRAW_ALPHA_PREPASS:
			// Depths are held back in one case only, in the alpha pass for an element without the
			// prepass mark. This is why the mark belongs in the remembered number.
			gl::DepthMask(has_prepass || !p_alpha_pass);
			if (p_alpha_pass && !state.used_depth_prepass) {
				state.prepared_depth_texture = false;
			}
			break;
	}
}

static constexpr int PARTICLE_SIZE = Storage::Particles::FLOATS * sizeof(float);

// Points the instance attributes at a particle buffer, beginning with particle p_first. The
// settings go into the bound vertex array, so the surface's instancing array must be bound before.
// Particles are skipped by moving the start, since OpenGL ES 3.0 draw calls can't begin at a later
// instance.
void RasterizerSceneGLES3::_set_particle_attributes(GLuint p_buffer, int p_first) {
	if (p_buffer == 0) {
		// Particles have a buffer from their first step on.
		return;
	}
	gl::BindBuffer(GL_ARRAY_BUFFER, p_buffer);
	const uintptr_t start = uintptr_t(p_first) * PARTICLE_SIZE;
	for (int i = 0; i < 3; ++i) {
		// The three rows of the transform lie at bytes 48, 64 and 80 of a particle, four floats
		// each. Colour is at byte 0 and the custom values at byte 32.
		Storage::set_instance_attribute(Storage::MultiMesh::INSTANCE_XFORM + i, GL_FLOAT, PARTICLE_SIZE, start + 48 + i * 16);
	}
	Storage::set_instance_attribute(Storage::MultiMesh::INSTANCE_COLOR, GL_FLOAT, PARTICLE_SIZE, start);
	Storage::set_instance_attribute(Storage::MultiMesh::INSTANCE_CUSTOM, GL_FLOAT, PARTICLE_SIZE, start + 32);
	gl::BindBuffer(GL_ARRAY_BUFFER, 0);
}

// Laid over the mapped particle buffer so that sorting moves whole particles. It must therefore
// keep exactly the size of one particle, which the assertion below checks.
struct RasterizerGLES3Particle {
	float numbers[Storage::Particles::FLOATS];

	// The rows begin at floats 12, 16 and 20, which are bytes 48, 64 and 80, and the position is
	// the fourth float of each: 15, 19 and 23.
	Vector3 get_position() const { return Vector3(numbers[15], numbers[19], numbers[23]); }
};
static_assert(sizeof(RasterizerGLES3Particle) == PARTICLE_SIZE);

struct RasterizerGLES3ParticleSort {
	// Where the view comes from.
	Vector3 z_dir;

	// A view looks along its negative Z axis, so a smaller product means farther away. With z_dir
	// (0, 0, 1), a particle at z = -10 comes before one at z = -2.
	bool operator()(const RasterizerGLES3Particle &p_a, const RasterizerGLES3Particle &p_b) const {
		return z_dir.dot(p_a.get_position()) < z_dir.dot(p_b.get_position());
	}
};

// The farthest first.
static void _sort_particles(const Storage::Particles *p_particles, const Transform &p_instance_transform, const Transform &p_view) {
	Vector3 z_dir = p_view.basis.get_axis(2);
	// Local particles have their positions in the instance's space. Turning the one direction into
	// that space spares transforming each particle.
	if (p_particles->use_local_coords) {
		z_dir = p_instance_transform.affine_inverse().basis.xform(z_dir);
	}
	const int amount = p_particles->get_drawn_amount();
	gl::BindBuffer(GL_ARRAY_BUFFER, p_particles->particle_buffer_histories[1]);
	// Mapping an empty range is an error in OpenGL, so nothing is mapped for an amount of 0. If
	// mapping fails, the particles just keep the order they had.
	void *data = amount > 0 ? gl::MapBufferRange(GL_ARRAY_BUFFER, 0, GLsizeiptr(amount) * PARTICLE_SIZE, GL_MAP_READ_BIT | GL_MAP_WRITE_BIT)
							: nullptr;
	if (data) {
		SortArray<RasterizerGLES3Particle, RasterizerGLES3ParticleSort> sorter;
		sorter.compare.z_dir = z_dir.normalized();
		// Sorts in place, in the buffer's own memory. _bind_geometry afterwards points the
		// attributes at this same buffer.
		sorter.sort(static_cast<RasterizerGLES3Particle *>(data), amount);
		gl::UnmapBuffer(GL_ARRAY_BUFFER);
	}
	gl::BindBuffer(GL_ARRAY_BUFFER, 0);
}

// Binds the vertex array that the following draw calls read from. p_are_copies means that many
// equal meshes go into one call; their instance attributes are left to _bind_copies, which has to
// come after this.
void RasterizerSceneGLES3::_bind_geometry(const RenderList::Element &p_element, const Transform &p_view_transform, bool p_are_copies) {
	if (p_element.instance->base_type == VisualServer::INSTANCE_IMMEDIATE) {
		return;
	}
	const Storage::Surface *surface = static_cast<Storage::Surface *>(p_element.geometry);
	const bool is_wireframe = debug_draw == VisualServer::VIEWPORT_DEBUG_DRAW_WIREFRAME;
	if (p_element.instance->base_type == VisualServer::INSTANCE_MESH && !p_are_copies) {
		if (_is_blended(p_element)) {
			// No vertex array is bound here, so drawing relies on the one that blending leaves
			// bound. The scene shader is bound again because blending may leave another program in
			// use.
			storage->mesh_render_blend_shapes(surface, p_element.instance->blend_values);
			state.scene_shader.bind();
		} else {
			gl::BindVertexArray(is_wireframe && surface->array_wireframe_id ? surface->array_wireframe_id : surface->array_id);
		}
		return;
	}
	gl::BindVertexArray(
			is_wireframe && surface->instancing_array_wireframe_id ? surface->instancing_array_wireframe_id : surface->instancing_array_id);
	if (p_are_copies) {
		return;
	}
	if (p_element.instance->base_type == VisualServer::INSTANCE_MULTIMESH) {
		static_cast<Storage::MultiMesh *>(p_element.owner)->bind_instances();
		return;
	}
	const Storage::Particles *particles = static_cast<Storage::Particles *>(p_element.owner);
	// Sorting needs a valid history buffer. Without one, the particles are drawn unsorted from the
	// current buffer.
	const bool is_sorted = particles->draw_order == VisualServer::PARTICLES_DRAW_ORDER_VIEW_DEPTH && particles->particle_valid_histories[1];
	if (is_sorted) {
		_sort_particles(particles, p_element.instance->transform, p_view_transform);
	}
	_set_particle_attributes(is_sorted ? particles->particle_buffer_histories[1] : particles->particle_buffers[0], 0);
}

// Draws with the array that _bind_geometry has bound, so both must choose wireframe alike. Blended
// surfaces are left out here because they are never bound with a wireframe array. A plain mesh
// passes 0 as its instance count.
void RasterizerSceneGLES3::_draw_surface(const RenderList::Element &p_element, int p_instance_count) {
	const Storage::Surface *surface = static_cast<Storage::Surface *>(p_element.geometry);
	if (debug_draw == VisualServer::VIEWPORT_DEBUG_DRAW_WIREFRAME && surface->array_wireframe_id && !_is_blended(p_element)) {
		_draw_primitives(VisualServer::PRIMITIVE_LINES, 0, surface->index_wireframe_len, GL_UNSIGNED_INT, p_instance_count);
	} else {
		_draw_primitives(surface->primitive, surface->array_len, surface->index_array_len, surface->get_index_type(), p_instance_count);
	}
}

void RasterizerSceneGLES3::_draw_particles(const RenderList::Element &p_element) {
	const Storage::Particles *particles = static_cast<Storage::Particles *>(p_element.owner);
	const int amount = particles->get_drawn_amount();
	if (amount == 0) {
		return;
	}
	if (!particles->use_local_coords) {
		// These particles are already placed in the world, so the instance's transform that
		// _draw_render_list has set must not be applied a second time.
		state.scene_shader.set_uniform(Program::WORLD_TRANSFORM, Transform());
	}
	if (particles->draw_order != VisualServer::PARTICLES_DRAW_ORDER_LIFETIME) {
		_draw_surface(p_element, amount);
		return;
	}
	// The oldest lie behind the one that begins anew next.
	const int split = MIN(int(std::ceil(amount * particles->phase)), amount);
	// With 8 particles and a phase of 0.3, split is 3: particles 3 to 7 are drawn first, then 0 to
	// 2. The limit on split keeps the second part within the amount when the phase reaches 1.
	if (amount > split) {
		_set_particle_attributes(particles->particle_buffers[0], split);
		_draw_surface(p_element, amount - split);
	}
	if (split > 0) {
		// The first part moved the attributes, so they go back to the start. They end at particle
		// 0 whatever the split, which matters when the next element shares this geometry and
		// _bind_geometry is not called for it.
		_set_particle_attributes(particles->particle_buffers[0], 0);
		_draw_surface(p_element, split);
	}
}

void RasterizerSceneGLES3::_draw_element(const RenderList::Element &p_element) {
	switch (p_element.instance->base_type) {
		case VisualServer::INSTANCE_MESH:
			// Elements of one run share the transform set for the first of them, so each mesh has
			// to set its own place before it is drawn.
			_set_place(p_element.instance->transform);
			_draw_surface(p_element, 0);
			break;
		case VisualServer::INSTANCE_MULTIMESH:
			_draw_surface(p_element, static_cast<Storage::MultiMesh *>(p_element.owner)->get_visible_count());
			break;
		case VisualServer::INSTANCE_IMMEDIATE: _draw_immediate(p_element); break;
		case VisualServer::INSTANCE_PARTICLES: _draw_particles(p_element); break;
		default: break;
	}
}

RasterizerSceneGLES3::XRDrawPostProcessDataUBO RasterizerSceneGLES3::_get_xr_window() {
	const auto &corners = TanoruSharedMemory::get_singleton()->get_header().window_corners;
	// The corners are taken in the order 0, 3, 1, 2 to suit the fields of the block. Putting the
	// indices in ascending order would change all but the first.
	return { { corners[0][0], corners[0][1] }, { corners[3][0], corners[3][1] }, { corners[1][0], corners[1][1] },
		{ corners[2][0], corners[2][1] } };
}

// Fills the whole uniform block anew for each list that shows the XR camera. The struct is copied
// byte for byte, so its layout must match the block in the shader.
void RasterizerSceneGLES3::_bind_xr_camera() {
	XRDrawDataUBO data = {};
	data.corners = _get_xr_window();
	const Vector3 &door = xr_camera.door_position;
	// The fourth number is 1 so that matrices move the door position as a point and not as a
	// direction.
	const float door_position[] = { door.x, door.y, door.z, 1 };
	std::copy(std::begin(door_position), std::end(door_position), data.door_position);
	data.door_world_transform = CameraMatrix(xr_camera.door_transform);
	data.xr_standard_projection_matrix = xr_camera.projection;
	data.xr_standard_camera_inverse_matrix = CameraMatrix(xr_camera.transform.affine_inverse());
	gl::BindBuffer(GL_UNIFORM_BUFFER, state.xr_draw_ubo);
	gl::BufferData(GL_UNIFORM_BUFFER, sizeof(data), &data, GL_DYNAMIC_DRAW);
	gl::BindBufferBase(GL_UNIFORM_BUFFER, BLOCK_XR_DRAW, state.xr_draw_ubo);
}

void RasterizerSceneGLES3::_begin_list(const Pass &p_pass) {
	gl::BindBufferBase(GL_UNIFORM_BUFFER, BLOCK_SCENE, state.scene_ubo);
	// Shadow passes draw from the light, so the XR camera has no part in them.
	if (xr_camera.is_drawn && !p_pass.shadow) {
		_bind_xr_camera();
		state.scene_shader.set_conditional(Program::DRAW_XR_CAMERA, true);
	}
	// Must agree with _set_shading, which turns on the radiance map under the same conditions. The
	// texture target below follows the same setting as USE_RADIANCE_MAP_ARRAY.
	if (!p_pass.shadow && !p_pass.directional_add) {
		gl::BindBufferBase(GL_UNIFORM_BUFFER, BLOCK_RADIANCE, state.env_radiance_ubo);
		if (p_pass.sky) {
			const bool is_array = storage->config.use_texture_array_environment;
			_bind_texture(UNIT_RADIANCE_MAP, is_array ? GL_TEXTURE_2D_ARRAY : GL_TEXTURE_2D, p_pass.sky->radiance);
			_bind_texture(UNIT_IRRADIANCE_MAP, GL_TEXTURE_2D, p_pass.sky->irradiance);
		}
	}
	_begin_drawing();
	state.scene_shader.set_conditional(Program::USE_SKELETON, false);
	// A shadow pass keeps this for the whole list, since it never calls _set_shading. Other passes
	// replace it at their first element.
	state.scene_shader.set_conditional(Program::SHADELESS, true);
}

void RasterizerSceneGLES3::_end_list() {
	_end_drawing();
	// The shader object outlives the list, and whatever stays on would pick the wrong version for
	// its next user. A conditional newly switched on while drawing a list has to be added here
	// too.
	for (const Program::Conditional conditional : { Program::USE_INSTANCING, Program::USE_SKELETON, Program::USE_RADIANCE_MAP,
				 Program::USE_RADIANCE_MAP_ARRAY, Program::USE_FORWARD_LIGHTING, Program::USE_LIGHT_DIRECTIONAL,
				 Program::LIGHT_DIRECTIONAL_SHADOW, Program::LIGHT_USE_PSSM4, Program::LIGHT_USE_PSSM2, Program::LIGHT_USE_PSSM_BLEND,
				 Program::SHADELESS, Program::USE_SHADOW, Program::SHADOW_MODE_PCF_5, Program::SHADOW_MODE_PCF_13, Program::USE_GI_PROBES,
				 Program::USE_LIGHTMAP, Program::USE_LIGHTMAP_LAYERED, Program::USE_LIGHTMAP_CAPTURE, Program::USE_CONTACT_SHADOWS,
				 Program::USE_VERTEX_LIGHTING, Program::USE_OPAQUE_PREPASS, Program::DRAW_XR_CAMERA }) {
		state.scene_shader.set_conditional(conditional, false);
	}
	_set_msm_conditionals(state.scene_shader, false);
}

// Walks the sorted elements in runs of copies and sets only the state that changes. The order of
// steps matters: conditionals first, then material and program, then uniforms and geometry, then
// the draw call.
void RasterizerSceneGLES3::_draw_render_list(const RenderList::Order *p_elements, int p_count, const Pass &p_pass) {
	if (p_count == 0) {
		return;
	}
	_begin_list(p_pass);
	Program &shader = state.scene_shader;
	Storage::Info::Render &info = storage->info.render;
	info.draw_call_count += p_count;

	// The element before, and the last one whose geometry was bound.
	const RenderList::Element *last = nullptr;
	const RenderList::Element *bound = nullptr;
	bool are_copies_bound = false;
	const Storage::Skeleton *last_skeleton = nullptr;
	int last_shading = -1;
	const bool is_msm = !p_pass.shadow && _msm_in_use();
	int copy_count = 0;
	// Every continue below still steps over the whole run, so what is decided for its first
	// element holds for all its copies. The count must be at least 1 for the loop to move on.
	for (int i = 0; i < p_count; i += copy_count) {
		const RenderList::Element &element = render_list.base_elements[p_elements[i].index];
		const InstanceBase *instance = element.instance;
		const uint64_t key = element.sort_key;
		// Shadows and unshaded elements take no light, so their copies need not be lit alike.
		copy_count = _count_copies(p_elements + i, p_count - i, p_pass.shadow || key & SortKey::UNSHADED ? nullptr : _are_lit_alike);
		// Becomes true whenever a conditional changes. The matching program is not in use until
		// the material step has bound it, even if the material itself is the same.
		bool rebind = !last;

		if (!p_pass.shadow) {
			const int blend_mode = element.material->shader_record->spatial.blend_mode;
			if (p_pass.directional_add) {
				const Storage::Light *sun = directional_light ? directional_light->light_ptr : nullptr;
				// More light can't be told apart from what it was multiplied with.
				if (!sun || key & SortKey::UNSHADED || blend_mode == Spatial::BLEND_MODE_MUL || !(sun->cull_mask & instance->layer_mask) ||
						(instance->baked_light && sun->bake_mode == VisualServer::LIGHT_BAKE_ALL)) {
					// Also passed over are elements outside the light's mask and baked ones whose
					// light is wholly baked already. last is not touched, so the next element is
					// compared with the one whose state was really set.
					continue;
				}
			}
			if (SortKey::get_shading(key) != last_shading) {
				last_shading = SortKey::get_shading(key);
				_set_shading(key, p_pass);
				rebind = true;
			}
			if (p_pass.directional_add) {
				// What takes its colour away takes more where more light falls on it.
				_set_blend_mode(blend_mode == Spatial::BLEND_MODE_SUB ? blend_mode : int(Spatial::BLEND_MODE_ADD), p_pass.alpha_pass);
			} else if (p_pass.alpha_pass) {
				_set_blend_mode(blend_mode, true);
			}
		}

		const bool is_prepass = key & SortKey::OPAQUE_PREPASS;
		if (!last || is_prepass != bool(last->sort_key & SortKey::OPAQUE_PREPASS)) {
			shader.set_conditional(Program::USE_OPAQUE_PREPASS, is_prepass);
			rebind = true;
		}
		if (!last || _is_instanced(instance) != _is_instanced(last->instance)) {
			shader.set_conditional(Program::USE_INSTANCING, _is_instanced(instance));
			rebind = true;
		}
		const Storage::Skeleton *skeleton = storage->get_skeleton(instance->skeleton);
		if (skeleton && !skeleton->texture) {
			// A skeleton without bones bends nothing.
			skeleton = nullptr;
		}
		if (skeleton != last_skeleton) {
			// Only gaining or losing a skeleton changes the program. Going from one skeleton to
			// another takes just the new texture.
			if (!skeleton != !last_skeleton) {
				shader.set_conditional(Program::USE_SKELETON, skeleton);
				rebind = true;
			}
			if (skeleton) {
				_bind_texture(UNIT_SKELETON, GL_TEXTURE_2D, skeleton->texture);
			}
			last_skeleton = skeleton;
		}

		bool has_new_program = false;
		// Has to be worked out before last moves on, or the material would be compared with
		// itself.
		const bool has_new_material = rebind || element.material != last->material;
		last = &element;
		if (has_new_material) {
			++info.material_switch_count;
			_set_depth_draw(element, p_pass.alpha_pass);
			shader.set_custom_shader(element.material->shader_record->custom_code_id);
			has_new_program = shader.bind();
			if (element.material->uniform_buffer) {
				gl::BindBufferBase(GL_UNIFORM_BUFFER, BLOCK_MATERIAL, element.material->uniform_buffer);
			}
			storage->bind_material_textures(element.material, element.material->shader_record, 0);
			info.shader_rebind_count += has_new_program;
		}
		// Asked for every run and not only after a bind, because later elements with the same
		// broken material skip the step above and must be passed over too.
		if (!shader.is_version_valid()) {
			// The material's code doesn't compile here.
			continue;
		}

		const bool shows_lines = !p_pass.shadow && _set_outline(element);
		_set_depth_test(!element.material->shader_record->spatial.depth_test_disabled && !shows_lines);
		if (!(key & SortKey::UNSHADED) && !p_pass.directional_add && !p_pass.shadow) {
			// Uniforms belong to a program, so a new one has none of the lighting set for the
			// element before. The flag passes this on.
			_setup_element_lighting(element, p_pass.view_transform, has_new_program);
		}

		// Blended vertices are the instance's own.
		const bool has_new_surface = !bound || element.owner != bound->owner || instance->base_type != bound->instance->base_type ||
				element.geometry != bound->geometry || _is_blended(element) || _is_blended(*bound);
		const bool is_at_once = _is_worth_instancing(copy_count);
		info.surface_switch_count += has_new_surface;
		// Single meshes and copies use different vertex arrays, so changing between the two ways
		// needs a new binding even for the same surface.
		if (has_new_surface || is_at_once != are_copies_bound) {
			bound = &element;
			are_copies_bound = is_at_once;
			_bind_geometry(element, p_pass.view_transform, is_at_once);
			_set_absent_attributes();
		}

		_set_cull(key, p_pass.reverse_cull);
		shader.set_uniform(Program::WORLD_TRANSFORM, instance->transform);
		// These values stay the same through the list, so setting them once after each change of
		// program is enough.
		if (is_msm && has_new_program) {
			shader.set_uniform(Program::MSM_LIGHT_BLEED, msm_light_bleed);
			shader.set_uniform(Program::MSM_SHADOW_DEPTH_BIAS, msm_shadow_depth_bias);
			shader.set_uniform(Program::MSM_SHADOW_BIAS, msm_shadow_bias);
		}
		if (is_at_once) {
			_bind_copies(p_elements + i, copy_count);
			_draw_surface(element, copy_count);
			continue;
		}
		// Too few copies to be worth one call are drawn one by one. They share all the state set
		// above, apart from their places.
		for (int j = 0; j < copy_count; ++j) {
			_draw_element(render_list.base_elements[p_elements[i + j].index]);
		}
	}
	_end_list();
}
