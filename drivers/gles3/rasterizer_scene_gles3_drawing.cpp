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

static constexpr GLenum PRIMITIVES[] = { GL_POINTS, GL_LINES, GL_LINE_STRIP, GL_LINE_LOOP, GL_TRIANGLES, GL_TRIANGLE_STRIP,
	GL_TRIANGLE_FAN };
// Where the program finds what each instance of a multimesh or particle has.
static constexpr GLuint INSTANCE_XFORM = 8;
static constexpr GLuint INSTANCE_COLOR = 11;
static constexpr GLuint INSTANCE_CUSTOM = 12;

static const void *_get_offset(uintptr_t p_bytes) { return reinterpret_cast<const void *>(p_bytes); }

static void _enable(GLenum p_capability, bool p_enable) { (p_enable ? gl::Enable : gl::Disable)(p_capability); }

static bool _is_blended(const RasterizerSceneGLES3::RenderList::Element &p_element) {
	return p_element.instance->base_type == VisualServer::INSTANCE_MESH && !p_element.instance->blend_values.empty() &&
			!static_cast<const Storage::Surface *>(p_element.geometry)->blend_shapes.empty();
}

static bool _is_instanced(const RasterizerScene::InstanceBase *p_instance) {
	return p_instance->base_type == VisualServer::INSTANCE_MULTIMESH || p_instance->base_type == VisualServer::INSTANCE_PARTICLES;
}

bool RasterizerSceneGLES3::_msm_in_use() const {
	return shadow_filter_mode == SHADOW_FILTER_MSM_HIGH ||
			(shadow_filter_mode == SHADOW_FILTER_MSM_NORMAL &&
					!(VSG::scene && VSG::scene->hvk_has_visible_light_of_type(VisualServer::LIGHT_SPOT)));
}

void RasterizerSceneGLES3::_set_msm_conditionals(bool p_enable) {
	Program &shader = state.scene_shader;
	const bool is_msm = p_enable && _msm_in_use();
	const bool is_normal = p_enable && shadow_filter_mode == SHADOW_FILTER_MSM_NORMAL;
	shader.set_conditional(Program::SHADOW_MODE_MSM, is_msm);
	shader.set_conditional(Program::SHADOW_MODE_MSM_NORMAL, is_msm && is_normal);
	if (is_normal && !is_msm) {
		shader.set_conditional(Program::SHADOW_MODE_PCF_13, true);
	}
}

void RasterizerSceneGLES3::_set_shading(uint64_t p_key, const Pass &p_pass) {
	Program &shader = state.scene_shader;
	const bool is_shaded = !(p_key & SortKey::UNSHADED);
	const auto set = [&](Program::Conditional p_conditional, bool p_value) { shader.set_conditional(p_conditional, is_shaded && p_value); };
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
	_set_msm_conditionals(is_shaded);

	const Storage::Light *sun =
			directional_light && !(p_key & SortKey::NO_DIRECTIONAL && !p_pass.directional_add) ? directional_light->light_ptr : nullptr;
	const bool has_shadow = sun && p_pass.directional_shadows && sun->shadow;
	const bool has_2_splits = has_shadow && sun->directional_shadow_mode == VisualServer::LIGHT_DIRECTIONAL_SHADOW_PARALLEL_2_SPLITS;
	const bool has_4_splits = has_shadow && sun->directional_shadow_mode == VisualServer::LIGHT_DIRECTIONAL_SHADOW_PARALLEL_4_SPLITS;
	set(Program::USE_LIGHT_DIRECTIONAL, sun);
	set(Program::LIGHT_DIRECTIONAL_SHADOW, has_shadow);
	set(Program::LIGHT_USE_PSSM2, has_2_splits);
	set(Program::LIGHT_USE_PSSM4, has_4_splits);
	set(Program::LIGHT_USE_PSSM_BLEND, (has_2_splits || has_4_splits) && sun->directional_blend_splits);
}

void RasterizerSceneGLES3::_set_blend_mode(int p_mode, bool p_alpha_pass) {
	if (p_mode == state.current_blend_mode) {
		return;
	}
	state.current_blend_mode = p_mode;
	const RenderTarget *rt = storage->get_current_rt();
	const bool is_transparent = rt && rt->flags[RasterizerStorage::RENDER_TARGET_TRANSPARENT];
	gl::BlendEquation(p_mode == Spatial::BLEND_MODE_SUB ? GL_FUNC_REVERSE_SUBTRACT : GL_FUNC_ADD);
	switch (p_mode) {
		case Spatial::BLEND_MODE_MIX:
			if (is_transparent) {
				gl::BlendFuncSeparate(GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA, GL_ONE, GL_ONE_MINUS_SRC_ALPHA);
			} else {
				gl::BlendFunc(GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA);
			}
			break;
		case Spatial::BLEND_MODE_ADD: gl::BlendFunc(p_alpha_pass ? GL_SRC_ALPHA : GL_ONE, GL_ONE); break;
		case Spatial::BLEND_MODE_SUB: gl::BlendFunc(GL_SRC_ALPHA, GL_ONE); break;
		case Spatial::BLEND_MODE_MUL:
			if (is_transparent) {
				gl::BlendFuncSeparate(GL_DST_COLOR, GL_ZERO, GL_DST_ALPHA, GL_ZERO);
			} else {
				gl::BlendFuncSeparate(GL_DST_COLOR, GL_ZERO, GL_ZERO, GL_ONE);
			}
			break;
	}
}

void RasterizerSceneGLES3::_set_depth_draw(const RenderList::Element &p_element, bool p_alpha_pass) {
	const int mode = p_element.material->shader_record->spatial.depth_draw_mode;
	const bool has_prepass = p_element.sort_key & SortKey::OPAQUE_PREPASS;
	// The same mode writes depths in one pass and not in another.
	const int wanted = mode * 2 + has_prepass;
	if (wanted == state.current_depth_draw) {
		return;
	}
	state.current_depth_draw = wanted;
	switch (mode) {
		case Spatial::DEPTH_DRAW_OPAQUE: gl::DepthMask(!p_alpha_pass); break;
		case Spatial::DEPTH_DRAW_ALWAYS:
			gl::DepthMask(GL_TRUE);
			if (p_alpha_pass) {
				state.prepared_depth_texture = false;
			}
			break;
		case Spatial::DEPTH_DRAW_NEVER: gl::DepthMask(GL_FALSE); break;
		case Spatial::DEPTH_DRAW_ALPHA_PREPASS:
			gl::DepthMask(has_prepass);
			if (p_alpha_pass && !state.used_depth_prepass) {
				state.prepared_depth_texture = false;
			}
			break;
	}
}

// Around an instance, an outline is drawn where the instance itself left no mark.
void RasterizerSceneGLES3::_set_outline(const RenderList::Element &p_element) {
	const Outline outline = !p_element.instance->outline ? OUTLINE_NONE
			: p_element.material->is_additional_material ? OUTLINE_LINES
														 : OUTLINE_INSIDE;
	const float line_width = MAX(p_element.material->line_width, 0.0f);
	if (outline == state.current_outline && line_width == state.current_line_width) {
		return;
	}
	state.current_outline = outline;
	state.current_line_width = line_width;
	_enable(GL_STENCIL_TEST, outline != OUTLINE_NONE);
	gl::PolygonMode(GL_FRONT_AND_BACK, outline == OUTLINE_LINES ? GL_LINE : GL_FILL);
	if (outline == OUTLINE_LINES) {
		constexpr float MAX_WIDTH = 10;
		gl::StencilOp(GL_KEEP, GL_KEEP, GL_KEEP);
		gl::StencilFunc(GL_EQUAL, 0, 0xFFFFFFFF);
		const float max_width = MIN(state.line_width_range[1], MAX_WIDTH);
		gl::LineWidth(state.line_width_range[0] + (max_width - state.line_width_range[0]) * line_width);
	} else {
		if (outline == OUTLINE_INSIDE) {
			gl::StencilOp(GL_KEEP, GL_INCR, GL_INCR);
			gl::StencilFunc(GL_ALWAYS, 0, 0xFFFFFFFF);
		}
		gl::LineWidth(line_width > 0 ? line_width : 1);
	}
}

static void _set_instance_attribute(GLuint p_index, GLint p_size, GLenum p_type, GLsizei p_stride, uintptr_t p_offset) {
	gl::EnableVertexAttribArray(p_index);
	gl::VertexAttribPointer(p_index, p_size, p_type, p_type != GL_FLOAT, p_stride, _get_offset(p_offset));
	gl::VertexAttribDivisor(p_index, 1);
}

static void _bind_multimesh(const Storage::MultiMesh *p_multimesh) {
	gl::BindBuffer(GL_ARRAY_BUFFER, p_multimesh->buffer);
	const GLsizei stride = p_multimesh->get_stride() * sizeof(float);
	const bool is_3d = p_multimesh->transform_format == VisualServer::MULTIMESH_TRANSFORM_3D;
	_set_instance_attribute(INSTANCE_XFORM, 4, GL_FLOAT, stride, 0);
	_set_instance_attribute(INSTANCE_XFORM + 1, 4, GL_FLOAT, stride, 16);
	if (is_3d) {
		_set_instance_attribute(INSTANCE_XFORM + 2, 4, GL_FLOAT, stride, 32);
	} else {
		gl::DisableVertexAttribArray(INSTANCE_XFORM + 2);
		gl::VertexAttrib4f(INSTANCE_XFORM + 2, 0, 0, 1, 0);
	}
	uintptr_t offset = is_3d ? 48 : 32;
	// Either four bytes, or four numbers of four bytes, or nothing.
	const int sizes[] = { p_multimesh->color_floats, p_multimesh->custom_data_floats };
	for (int i = 0; i < 2; ++i) {
		const GLuint index = i == 0 ? INSTANCE_COLOR : INSTANCE_CUSTOM;
		if (sizes[i] == 0) {
			gl::DisableVertexAttribArray(index);
			gl::VertexAttrib4f(index, 1, 1, 1, 1);
		} else {
			_set_instance_attribute(index, 4, sizes[i] == 1 ? GL_UNSIGNED_BYTE : GL_FLOAT, stride, offset);
			offset += sizes[i] * sizeof(float);
		}
	}
	gl::BindBuffer(GL_ARRAY_BUFFER, 0);
}

static constexpr int PARTICLE_SIZE = Storage::Particles::FLOATS * sizeof(float);

static void _set_particle_attributes(GLuint p_buffer, int p_first) {
	if (p_buffer == 0) {
		// They come with the first step.
		return;
	}
	gl::BindBuffer(GL_ARRAY_BUFFER, p_buffer);
	const uintptr_t start = uintptr_t(p_first) * PARTICLE_SIZE;
	for (int i = 0; i < 3; ++i) {
		_set_instance_attribute(INSTANCE_XFORM + i, 4, GL_FLOAT, PARTICLE_SIZE, start + 48 + i * 16);
	}
	_set_instance_attribute(INSTANCE_COLOR, 4, GL_FLOAT, PARTICLE_SIZE, start);
	_set_instance_attribute(INSTANCE_CUSTOM, 4, GL_FLOAT, PARTICLE_SIZE, start + 32);
	gl::BindBuffer(GL_ARRAY_BUFFER, 0);
}

struct RasterizerGLES3Particle {
	float numbers[Storage::Particles::FLOATS];

	Vector3 get_position() const { return Vector3(numbers[15], numbers[19], numbers[23]); }
};
static_assert(sizeof(RasterizerGLES3Particle) == PARTICLE_SIZE);

struct RasterizerGLES3ParticleSort {
	// Where the view comes from.
	Vector3 z_dir;

	bool operator()(const RasterizerGLES3Particle &p_a, const RasterizerGLES3Particle &p_b) const {
		return z_dir.dot(p_a.get_position()) < z_dir.dot(p_b.get_position());
	}
};

// The farthest first.
static void _sort_particles(const Storage::Particles *p_particles, const Transform &p_instance_transform, const Transform &p_view) {
	Vector3 z_dir = p_view.basis.get_axis(2);
	if (p_particles->use_local_coords) {
		z_dir = p_instance_transform.affine_inverse().basis.xform(z_dir);
	}
	const int amount = p_particles->get_drawn_amount();
	gl::BindBuffer(GL_ARRAY_BUFFER, p_particles->particle_buffer_histories[1]);
	void *data = amount > 0 ? gl::MapBufferRange(GL_ARRAY_BUFFER, 0, GLsizeiptr(amount) * PARTICLE_SIZE, GL_MAP_READ_BIT | GL_MAP_WRITE_BIT)
							: nullptr;
	if (data) {
		SortArray<RasterizerGLES3Particle, RasterizerGLES3ParticleSort> sorter;
		sorter.compare.z_dir = z_dir.normalized();
		sorter.sort(static_cast<RasterizerGLES3Particle *>(data), amount);
		gl::UnmapBuffer(GL_ARRAY_BUFFER);
	}
	gl::BindBuffer(GL_ARRAY_BUFFER, 0);
}

void RasterizerSceneGLES3::_bind_geometry(const RenderList::Element &p_element, const Transform &p_view_transform) {
	if (p_element.instance->base_type == VisualServer::INSTANCE_IMMEDIATE) {
		return;
	}
	const Storage::Surface *surface = static_cast<Storage::Surface *>(p_element.geometry);
	const bool is_wireframe = state.debug_draw == VisualServer::VIEWPORT_DEBUG_DRAW_WIREFRAME;
	if (p_element.instance->base_type == VisualServer::INSTANCE_MESH) {
		if (_is_blended(p_element)) {
			storage->mesh_render_blend_shapes(surface, p_element.instance->blend_values);
			state.scene_shader.bind();
		} else {
			gl::BindVertexArray(is_wireframe && surface->array_wireframe_id ? surface->array_wireframe_id : surface->array_id);
		}
		return;
	}
	gl::BindVertexArray(
			is_wireframe && surface->instancing_array_wireframe_id ? surface->instancing_array_wireframe_id : surface->instancing_array_id);
	if (p_element.instance->base_type == VisualServer::INSTANCE_MULTIMESH) {
		_bind_multimesh(static_cast<Storage::MultiMesh *>(p_element.owner));
		return;
	}
	const Storage::Particles *particles = static_cast<Storage::Particles *>(p_element.owner);
	const bool is_sorted = particles->draw_order == VisualServer::PARTICLES_DRAW_ORDER_VIEW_DEPTH && particles->particle_valid_histories[1];
	if (is_sorted) {
		_sort_particles(particles, p_element.instance->transform, p_view_transform);
	}
	_set_particle_attributes(is_sorted ? particles->particle_buffer_histories[1] : particles->particle_buffers[0], 0);
}

void RasterizerSceneGLES3::_draw_surface(const RenderList::Element &p_element, int p_instance_count) {
	const Storage::Surface *surface = static_cast<Storage::Surface *>(p_element.geometry);
	const bool is_instanced = _is_instanced(p_element.instance);
	GLenum primitive = PRIMITIVES[surface->primitive];
	GLenum index_type = surface->get_index_type();
	int count = surface->index_array_len;
	if (state.debug_draw == VisualServer::VIEWPORT_DEBUG_DRAW_WIREFRAME && surface->array_wireframe_id && !_is_blended(p_element)) {
		primitive = GL_LINES;
		index_type = GL_UNSIGNED_INT;
		count = surface->index_wireframe_len;
	}
	if (count > 0 && is_instanced) {
		gl::DrawElementsInstanced(primitive, count, index_type, nullptr, p_instance_count);
	} else if (count > 0) {
		gl::DrawElements(primitive, count, index_type, nullptr);
	} else {
		count = surface->array_len;
		if (is_instanced) {
			gl::DrawArraysInstanced(primitive, 0, count, p_instance_count);
		} else {
			gl::DrawArrays(primitive, 0, count);
		}
	}
	storage->info.render.vertices_count += uint64_t(count) * (is_instanced ? p_instance_count : 1);
}

// The array of an attribute, which may have fewer entries than there are vertices: the first ones then have what the first entry says.
template <typename T>
static void _stream(const Vector<T> &p_entries, int p_vertex_count, GLuint p_index, uintptr_t &r_offset) {
	if (p_entries.empty()) {
		gl::DisableVertexAttribArray(p_index);
		return;
	}
	const int missing = p_vertex_count - p_entries.size();
	if (missing > 0) {
		LocalVector<T> first;
		first.reserve(missing);
		for (int i = 0; i < missing; ++i) {
			first.push_back(p_entries[0]);
		}
		gl::BufferSubData(GL_ARRAY_BUFFER, r_offset, missing * sizeof(T), first.ptr());
	}
	gl::BufferSubData(GL_ARRAY_BUFFER, r_offset + missing * sizeof(T), p_entries.size() * sizeof(T), p_entries.ptr());
	gl::EnableVertexAttribArray(p_index);
	gl::VertexAttribPointer(p_index, sizeof(T) / sizeof(float), GL_FLOAT, GL_FALSE, sizeof(T), _get_offset(r_offset));
	r_offset += p_vertex_count * sizeof(T);
}

void RasterizerSceneGLES3::_draw_immediate(const RenderList::Element &p_element) {
	const Storage::Immediate *immediate = static_cast<Storage::Immediate *>(p_element.geometry);
	if (immediate->building) {
		return;
	}
	// The first texture of the material gives way to that of a chunk.
	bool has_own_texture = false;
	const auto restore_texture = [&] {
		if (std::exchange(has_own_texture, false)) {
			storage->bind_material_textures(p_element.material, p_element.material->shader_record, 0);
		}
	};
	gl::BindVertexArray(state.immediate_array);
	gl::BindBuffer(GL_ARRAY_BUFFER, state.immediate_buffer);
	for (const Storage::Immediate::Chunk &c : immediate->chunks) {
		const int count = c.vertices.size();
		if (count == 0) {
			continue;
		}
		uint64_t size = sizeof(Vector3);
		size += c.normals.empty() ? 0 : sizeof(Vector3);
		size += c.tangents.empty() ? 0 : sizeof(Plane);
		size += c.colors.empty() ? 0 : sizeof(Color);
		size += c.uvs.empty() ? 0 : sizeof(Vector2);
		size += c.uvs2.empty() ? 0 : sizeof(Vector2);
		size *= count;
		CONTINUE_IF(size > state.immediate_buffer_size);
		if (state.immediate_buffer_used + size > state.immediate_buffer_size) {
			// What was drawn last may still be read.
			gl::BufferData(GL_ARRAY_BUFFER, state.immediate_buffer_size, nullptr, GL_DYNAMIC_DRAW);
			state.immediate_buffer_used = 0;
		}

		if (storage->bind_texture(c.texture, true)) {
			has_own_texture = true;
		} else {
			restore_texture();
		}
		uintptr_t offset = state.immediate_buffer_used;
		_stream(c.normals, count, VisualServer::ARRAY_NORMAL, offset);
		_stream(c.tangents, count, VisualServer::ARRAY_TANGENT, offset);
		_stream(c.colors, count, VisualServer::ARRAY_COLOR, offset);
		_stream(c.uvs, count, VisualServer::ARRAY_TEX_UV, offset);
		_stream(c.uvs2, count, VisualServer::ARRAY_TEX_UV2, offset);
		_stream(c.vertices, count, VisualServer::ARRAY_VERTEX, offset);
		state.immediate_buffer_used = offset;
		gl::DrawArrays(PRIMITIVES[c.primitive], 0, count);
		storage->info.render.vertices_count += count;
	}
	restore_texture();
	gl::BindBuffer(GL_ARRAY_BUFFER, 0);
}

void RasterizerSceneGLES3::_draw_particles(const RenderList::Element &p_element) {
	const Storage::Particles *particles = static_cast<Storage::Particles *>(p_element.owner);
	const int amount = particles->get_drawn_amount();
	if (amount == 0) {
		return;
	}
	if (!particles->use_local_coords) {
		state.scene_shader.set_uniform(Program::WORLD_TRANSFORM, Transform());
	}
	if (particles->draw_order != VisualServer::PARTICLES_DRAW_ORDER_LIFETIME) {
		_draw_surface(p_element, amount);
		return;
	}
	// The oldest lie behind the one that begins anew next.
	const int split = MIN(int(std::ceil(amount * particles->phase)), amount);
	if (amount > split) {
		_set_particle_attributes(particles->particle_buffers[0], split);
		_draw_surface(p_element, amount - split);
	}
	if (split > 0) {
		_set_particle_attributes(particles->particle_buffers[0], 0);
		_draw_surface(p_element, split);
	}
}

void RasterizerSceneGLES3::_draw_element(const RenderList::Element &p_element) {
	switch (p_element.instance->base_type) {
		case VisualServer::INSTANCE_MESH: _draw_surface(p_element, 1); break;
		case VisualServer::INSTANCE_MULTIMESH: {
			const Storage::MultiMesh *multimesh = static_cast<Storage::MultiMesh *>(p_element.owner);
			const int visible = multimesh->visible_instances;
			_draw_surface(p_element, visible < 0 ? multimesh->size : MIN(visible, multimesh->size));
			break;
		}
		case VisualServer::INSTANCE_IMMEDIATE: _draw_immediate(p_element); break;
		case VisualServer::INSTANCE_PARTICLES: _draw_particles(p_element); break;
		default: break;
	}
}

RasterizerSceneGLES3::XRDrawPostProcessDataUBO RasterizerSceneGLES3::_get_xr_window() {
	const auto &corners = TanoruSharedMemory::get_singleton()->get_header().window_corners;
	return { { corners[0][0], corners[0][1] }, { corners[3][0], corners[3][1] }, { corners[1][0], corners[1][1] },
		{ corners[2][0], corners[2][1] } };
}

void RasterizerSceneGLES3::_bind_xr_camera() {
	XRDrawDataUBO data = {};
	data.corners = _get_xr_window();
	const Vector3 &door = xr_camera.door_position;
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
	if (xr_camera.is_drawn && !p_pass.shadow) {
		_bind_xr_camera();
		state.scene_shader.set_conditional(Program::DRAW_XR_CAMERA, true);
	}
	if (!p_pass.shadow && !p_pass.directional_add) {
		gl::BindBufferBase(GL_UNIFORM_BUFFER, BLOCK_RADIANCE, state.env_radiance_ubo);
		if (p_pass.sky) {
			const bool is_array = storage->config.use_texture_array_environment;
			_bind_texture(UNIT_RADIANCE_MAP, is_array ? GL_TEXTURE_2D_ARRAY : GL_TEXTURE_2D, p_pass.sky->radiance);
			_bind_texture(UNIT_IRRADIANCE_MAP, GL_TEXTURE_2D, p_pass.sky->irradiance);
		}
	}
	state.cull_front = false;
	state.cull_disabled = false;
	gl::CullFace(GL_BACK);
	gl::Enable(GL_CULL_FACE);
	state.current_depth_test = true;
	gl::Enable(GL_DEPTH_TEST);
	state.current_blend_mode = -1;
	state.current_depth_draw = -1;
	state.current_line_width = -1;
	state.scene_shader.set_conditional(Program::USE_SKELETON, false);
	state.scene_shader.set_conditional(Program::SHADELESS, true);
}

void RasterizerSceneGLES3::_end_list(const Pass &p_pass) {
	gl::BindVertexArray(0);
	if (!p_pass.shadow) {
		gl::Disable(GL_STENCIL_TEST);
		gl::PolygonMode(GL_FRONT_AND_BACK, GL_FILL);
	}
	for (const Program::Conditional conditional : { Program::USE_INSTANCING, Program::USE_SKELETON, Program::USE_RADIANCE_MAP,
				 Program::USE_RADIANCE_MAP_ARRAY, Program::USE_FORWARD_LIGHTING, Program::USE_LIGHT_DIRECTIONAL,
				 Program::LIGHT_DIRECTIONAL_SHADOW, Program::LIGHT_USE_PSSM4, Program::LIGHT_USE_PSSM2, Program::LIGHT_USE_PSSM_BLEND,
				 Program::SHADELESS, Program::USE_SHADOW, Program::SHADOW_MODE_PCF_5, Program::SHADOW_MODE_PCF_13, Program::USE_GI_PROBES,
				 Program::USE_LIGHTMAP, Program::USE_LIGHTMAP_LAYERED, Program::USE_LIGHTMAP_CAPTURE, Program::USE_CONTACT_SHADOWS,
				 Program::USE_VERTEX_LIGHTING, Program::USE_OPAQUE_PREPASS, Program::DRAW_XR_CAMERA }) {
		state.scene_shader.set_conditional(conditional, false);
	}
	_set_msm_conditionals(false);
}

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
	const Storage::Skeleton *last_skeleton = nullptr;
	int last_shading = -1;
	const bool is_msm = !p_pass.shadow && _msm_in_use();
	for (int i = 0; i < p_count; ++i) {
		const RenderList::Element &element = render_list.base_elements[p_elements[i].index];
		const InstanceBase *instance = element.instance;
		const uint64_t key = element.sort_key;
		bool rebind = !last;

		if (!p_pass.shadow) {
			if (p_pass.directional_add) {
				const Storage::Light *sun = directional_light ? directional_light->light_ptr : nullptr;
				if (!sun || key & SortKey::UNSHADED || !(sun->cull_mask & instance->layer_mask) ||
						(instance->baked_light && sun->bake_mode == VisualServer::LIGHT_BAKE_ALL)) {
					continue;
				}
			}
			if (SortKey::get_shading(key) != last_shading) {
				last_shading = SortKey::get_shading(key);
				_set_shading(key, p_pass);
				rebind = true;
			}
			if (p_pass.directional_add) {
				_set_blend_mode(Spatial::BLEND_MODE_ADD, p_pass.alpha_pass);
			} else if (p_pass.alpha_pass) {
				_set_blend_mode(element.material->shader_record->spatial.blend_mode, true);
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
			// It has no bones.
			skeleton = nullptr;
		}
		if (skeleton != last_skeleton) {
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
		if (!shader.is_version_valid()) {
			// Its code doesn't compile here.
			continue;
		}

		bool has_depth_test = !element.material->shader_record->spatial.depth_test_disabled;
		if (!p_pass.shadow) {
			_set_outline(element);
			has_depth_test &= state.current_outline != OUTLINE_LINES;
		}
		if (has_depth_test != state.current_depth_test) {
			state.current_depth_test = has_depth_test;
			_enable(GL_DEPTH_TEST, has_depth_test);
		}
		if (!(key & SortKey::UNSHADED) && !p_pass.directional_add && !p_pass.shadow) {
			_setup_element_lighting(element, p_pass.view_transform, has_new_program);
		}

		// Blended vertices are the instance's own.
		if (!bound || element.owner != bound->owner || instance->base_type != bound->instance->base_type ||
				element.geometry != bound->geometry || _is_blended(element) || _is_blended(*bound)) {
			++info.surface_switch_count;
			bound = &element;
			_bind_geometry(element, p_pass.view_transform);
		}

		const bool cull_disabled = key & SortKey::CULL_DISABLED;
		if (cull_disabled != state.cull_disabled) {
			state.cull_disabled = cull_disabled;
			_enable(GL_CULL_FACE, !cull_disabled);
		}
		const bool cull_front = p_pass.reverse_cull != bool(key & SortKey::MIRROR);
		if (cull_front != state.cull_front) {
			state.cull_front = cull_front;
			gl::CullFace(cull_front ? GL_FRONT : GL_BACK);
		}
		shader.set_uniform(Program::WORLD_TRANSFORM, instance->transform);
		if (is_msm && has_new_program) {
			shader.set_uniform(Program::MSM_LIGHT_BLEED, msm_light_bleed);
			shader.set_uniform(Program::MSM_SHADOW_DEPTH_BIAS, msm_shadow_depth_bias);
			shader.set_uniform(Program::MSM_SHADOW_BIAS, msm_shadow_bias);
		}
		_draw_element(element);
	}
	_end_list(p_pass);
}
