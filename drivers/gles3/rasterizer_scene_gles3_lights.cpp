// Lights and reflection probes of a view, as the scene program reads them: blocks for all of them, and for each element the places of
// those that reach it.
#include "drivers/gles3/rasterizer_scene_gles3.h"
#include "drivers/gles_common/linear_color.h"

using LightDataUBO = RasterizerSceneGLES3::LightDataUBO;
using Program = SceneShaderGLES3;

static void _write(const Vector3 &p_vector, float p_last, float r_numbers[4]) {
	r_numbers[0] = p_vector.x;
	r_numbers[1] = p_vector.y;
	r_numbers[2] = p_vector.z;
	r_numbers[3] = p_last;
}

static Vector3 _to_vector(const Color &p_color) {
	const Color linear = srgb_to_linear(p_color);
	return Vector3(linear.r, linear.g, linear.b);
}

static void _write(const Rect2 &p_rect, float r_numbers[4]) {
	r_numbers[0] = p_rect.position.x;
	r_numbers[1] = p_rect.position.y;
	r_numbers[2] = p_rect.size.x;
	r_numbers[3] = p_rect.size.y;
}

// What all kinds have.
static LightDataUBO _get_light_data(const RasterizerSceneGLES3::LightInstance *p_instance, const Transform &p_camera_inverse) {
	const RasterizerStorageGLES3::Light *light = p_instance->light_ptr;
	// Starts from zeros, so whatever a kind of light does not set, such as the shadow flag in
	// light_params[3], reads as off.
	LightDataUBO data = {};
	// The sign goes into the colour itself, so a negative light takes light away. An energy of 2
	// gives about 6.28, or -6.28 when negative.
	const float energy = (light->negative ? -1 : 1) * light->param[VisualServer::LIGHT_PARAM_ENERGY] * float(Math_PI);
	_write(_to_vector(light->color) * energy, 0, data.light_color_energy);
	data.light_params[2] = light->param[VisualServer::LIGHT_PARAM_SPECULAR];
	_write(_to_vector(light->shadow_color), light->param[VisualServer::LIGHT_PARAM_CONTACT_SHADOW_SIZE], data.shadow_color_contact);
	if (light->type == VisualServer::LIGHT_DIRECTIONAL || light->type == VisualServer::LIGHT_SPOT) {
		// A light shines along its own -Z. Only the bases are applied, since a direction has no
		// place, and the result is made one long again in case either of them scales. The 1 in the
		// fourth number stays for directional lights, while _setup_lights writes the attenuation
		// over it for the others.
		const Vector3 direction = p_instance->transform.basis.xform(Vector3(0, 0, -1));
		_write(p_camera_inverse.basis.xform(direction).normalized(), 1, data.light_direction_attenuation);
	}
	return data;
}

// Has to run before _setup_element_lighting in each pass. Omni and spot lights go into their
// blocks, directional ones into a list from which _setup_directional_light_data sends them one at
// a time. Lights that are taken get the stamp of render_pass, and light_index means something only
// while that stamp is current.
void RasterizerSceneGLES3::_setup_lights(
		const RID *p_lights, int p_count, const Transform &p_camera_inverse, const ShadowAtlas *p_shadow_atlas) {
	state.spot_light_count = 0;
	state.omni_light_count = 0;
	state.directional_light_count = 0;
	directional_light = nullptr;
	first_directional_light = nullptr;

	for (int i = 0; i < p_count; ++i) {
		// Counts the entries of p_lights, dead and directional ones included, and not the lights
		// that were taken.
		BREAK_IF(i >= state.max_lights);
		LightInstance *li = light_instance_owner.getornull(p_lights[i]);
		if (!li) {
			continue;
		}
		const Storage::Light *light = li->light_ptr;
		if (light->type == VisualServer::LIGHT_DIRECTIONAL) {
			if (!first_directional_light) {
				first_directional_light = li;
			}
			// A directional light beyond the limit is stamped but not listed, so it is never sent.
			if (state.directional_light_count < MAX_DIRECTIONAL_LIGHTS) {
				directional_lights[state.directional_light_count++] = li;
			}
			li->last_pass = render_pass;
			continue;
		}

		const bool is_omni = light->type == VisualServer::LIGHT_OMNI;
		// Whatever is neither directional nor omni counts as a spot light. The reference lets the
		// rest of the loop work on the count of the right kind.
		int &count = is_omni ? state.omni_light_count : state.spot_light_count;
		// Such a light gets no stamp, so _setup_element_lighting passes over it and does not use
		// an index left from an earlier pass.
		if (count >= state.max_ubo_lights) {
			// The block has no room for more lights.
			continue;
		}
		LightDataUBO data = _get_light_data(li, p_camera_inverse);
		const double range = light->param[VisualServer::LIGHT_PARAM_RANGE];
		// The shader gets one divided by the range: 5 gives 0.2. Anything below 0.001 counts as
		// 0.001, so a range of 0 gives 1000 and no division by zero.
		_write(p_camera_inverse.xform(li->transform.origin), 1 / MAX(0.001, range), data.light_pos_inv_radius);
		data.light_direction_attenuation[3] = light->param[VisualServer::LIGHT_PARAM_ATTENUATION];
		if (!is_omni) {
			data.light_params[0] = light->param[VisualServer::LIGHT_PARAM_SPOT_ATTENUATION];
			// A cosine can be compared with a dot product of directions directly. 60 degrees give
			// 0.5 and 0 degrees give 1, so a wider cone has the smaller number.
			data.light_params[1] = std::cos(Math::deg2rad(light->param[VisualServer::LIGHT_PARAM_SPOT_ANGLE]));
		}

		Rect2 part;
		// The flag in light_params[3] is set only if the light has a slot in the shadow atlas.
		// Otherwise it stays 0.
		if (_get_slot(li, p_shadow_atlas, p_camera_inverse, data.shadow_matrix, part)) {
			_write(part, data.light_clamp);
			data.light_params[3] = 1;
		}
		li->light_index = count;
		(is_omni ? state.omni_array_tmp : state.spot_array_tmp)[count] = data;
		++count;
		li->last_pass = render_pass;
	}

	// Only the used part is sent, and the buffer does not grow here, so it has to be made with
	// room for max_ubo_lights entries, which the counts never pass. The block is bound even when
	// there are no lights, so that a program that declares it finds a buffer.
	const auto upload = [](GLuint p_buffer, const LocalVector<LightDataUBO> &p_lights, int p_count, GLuint p_block) {
		if (p_count > 0) {
			gl::BindBuffer(GL_UNIFORM_BUFFER, p_buffer);
			gl::BufferSubData(GL_UNIFORM_BUFFER, 0, p_count * sizeof(LightDataUBO), p_lights.ptr());
		}
		gl::BindBufferBase(GL_UNIFORM_BUFFER, p_block, p_buffer);
	};
	upload(state.omni_array_ubo, state.omni_array_tmp, state.omni_light_count, BLOCK_OMNI_LIGHTS);
	upload(state.spot_array_ubo, state.spot_array_tmp, state.spot_light_count, BLOCK_SPOT_LIGHTS);
}

// All directional lights share one buffer, so whatever one of them lights has to be drawn before
// the next call replaces it. p_index has to be below directional_light_count. The light that was
// sent last is remembered in directional_light.
void RasterizerSceneGLES3::_setup_directional_light_data(int p_index, const Transform &p_camera_inverse, bool p_use_shadows) {
	LightInstance *li = directional_lights[p_index];
	DirectionalLightDataUBO data = {};
	data.light = _get_light_data(li, p_camera_inverse);
	if (p_use_shadows && li->light_ptr->shadow && directional_shadow.size > 0) {
		// The matrix of the first split lies within the light's own data and the next three in
		// shadow_matrices. The pointers put them in one row, so that split i goes to entry i.
		// There is room for 4 splits and no more.
		CameraMatrix *matrices[] = { &data.light.shadow_matrix, &data.shadow_matrices[0], &data.shadow_matrices[1],
			&data.shadow_matrices[2] };
		for (int i = 0; i < _get_split_count(li->light_ptr); ++i) {
			Rect2 part;
			*matrices[i] = _get_split_matrix(li, i, p_camera_inverse, part);
			data.shadow_split_offsets[i] = li->shadow_transform[i].split;
			_write(part, data.light.light_clamp);
		}
	}
	gl::BindBuffer(GL_UNIFORM_BUFFER, state.directional_ubo);
	gl::BufferData(GL_UNIFORM_BUFFER, sizeof(data), &data, GL_DYNAMIC_DRAW);
	directional_light = li;
	gl::BindBufferBase(GL_UNIFORM_BUFFER, BLOCK_DIRECTIONAL_LIGHT, state.directional_ubo);
}

// Does for probes what _setup_lights does for lights: it stamps those it takes with render_pass
// and gives each its place in the block. A probe without a cell in the atlas gets neither and is
// passed over by _setup_element_lighting.
void RasterizerSceneGLES3::_setup_reflections(const RID *p_probes, int p_count, const Transform &p_camera_inverse,
		const ReflectionAtlas *reflection_atlas, const Environment *p_env) {
	state.reflection_probe_count = 0;
	for (int i = 0; i < p_count; ++i) {
		ReflectionProbeInstance *rpi = reflection_probe_instance_owner.getornull(p_probes[i]);
		CONTINUE_IF(!rpi);
		CONTINUE_IF(!reflection_atlas);
		CONTINUE_IF(rpi->reflection_atlas_index < 0);
		// All probes share one count, so once the block is full no later one can fit and the loop
		// may end.
		if (state.reflection_probe_count >= state.max_ubo_reflections) {
			break;
		}
		rpi->last_pass = render_pass;

		const Storage::ReflectionProbe *probe = rpi->probe_ptr;
		ReflectionProbeDataUBO data = {};
		_write(probe->extents, 0, data.box_extents);
		_write(probe->origin_offset, 0, data.box_offset);
		_write(Vector3(probe->intensity, 0, probe->interior), probe->box_projection, data.params);
		// An interior probe brings its own ambient light, any other takes that of the environment.
		// With no environment it stays black from the zeros above.
		if (probe->interior) {
			_write(_to_vector(probe->interior_ambient) * probe->interior_ambient_energy, probe->interior_ambient_probe_contribution,
					data.ambient);
		} else if (p_env) {
			_write(_to_vector(p_env->ambient_light_color) * p_env->ambient_light_energy, 0, data.ambient);
		}
		const int size = reflection_atlas->size;
		const int subdiv = reflection_atlas->subdiv;
		const int cell = size / subdiv;
		// Cells are counted row by row. In an atlas of 1024 with 4 cells to a side a cell is 256
		// wide, and index 6 lies in column 2 of row 1, at (512, 256).
		_write(Rect2(rpi->reflection_atlas_index % subdiv * cell, rpi->reflection_atlas_index / subdiv * cell, cell, cell),
				data.atlas_clamp);
		// From pixels to parts of the atlas: the cell at (512, 256) becomes (0.5, 0.25) with a
		// size of 0.25.
		for (float &number : data.atlas_clamp) {
			number /= size;
		}
		// Leads from the view into the probe's own space. This inverse() holds only for a turn and
		// a move, so any scale has to be taken out first.
		data.local_matrix = CameraMatrix((p_camera_inverse * rpi->transform).orthonormalized().inverse());
		rpi->reflection_index = state.reflection_probe_count;
		state.reflection_array_tmp[state.reflection_probe_count++] = data;
	}
	if (state.reflection_probe_count > 0) {
		gl::BindBuffer(GL_UNIFORM_BUFFER, state.reflection_array_ubo);
		gl::BufferSubData(
				GL_UNIFORM_BUFFER, 0, state.reflection_probe_count * sizeof(ReflectionProbeDataUBO), state.reflection_array_tmp.ptr());
	}
	gl::BindBufferBase(GL_UNIFORM_BUFFER, BLOCK_REFLECTION_PROBES, state.reflection_array_ubo);
}

// Saves uniform calls when an element is reached by the same lights as the one before, which is
// common among neighbours. The order counts too: 1, 2 and 2, 1 are different lists.
void RasterizerSceneGLES3::IndexList::send(SceneShaderGLES3 &r_shader, int p_count_uniform, int p_list_uniform, bool p_force) {
	// Uniforms belong to a program, while sent holds what went to the last one used. After a
	// change of program p_force is therefore needed, or the new program would go on with indices
	// of its own from earlier.
	const bool is_same = !p_force && count == sent_count && std::equal(indices, indices + count, sent);
	if (is_same) {
		return;
	}
	gl::Uniform1i(r_shader.get_uniform_location(p_count_uniform), count);
	if (count > 0) {
		gl::Uniform1iv(r_shader.get_uniform_location(p_list_uniform), count, indices);
	}
	sent_count = count;
	std::copy(indices, indices + count, sent);
}

// Needs the scene program bound, and the lights and probes of this pass set up, since it only
// collects the indices they were given there.
void RasterizerSceneGLES3::_setup_element_lighting(
		const RenderList::Element &p_element, const Transform &p_view_transform, bool p_program_changed) {
	const InstanceBase *instance = p_element.instance;
	// The smaller of two limits: the one set for an object and the room in an IndexList.
	const int max_count = MIN(state.max_forward_lights_per_object, IndexList::MAX);
	element_omni_lights.count = element_spot_lights.count = element_reflections.count = 0;
	for (const RID &rid : instance->light_instances) {
		const LightInstance *li = light_instance_owner.getornull(rid);
		// Without the current stamp the index is stale. A light that is baked in full is left out
		// for instances with baked light, which would otherwise get it twice.
		if (!li || li->last_pass != render_pass || (instance->baked_light && li->light_ptr->bake_mode == VisualServer::LIGHT_BAKE_ALL) ||
				!(li->light_ptr->cull_mask & instance->layer_mask)) {
			continue;
		}
		// Directional lights match neither case, as they have a block of their own and need no
		// index.
		if (li->light_ptr->type == VisualServer::LIGHT_OMNI) {
			element_omni_lights.add(li->light_index, max_count);
		} else if (li->light_ptr->type == VisualServer::LIGHT_SPOT) {
			element_spot_lights.add(li->light_index, max_count);
		}
	}
	for (const RID &rid : instance->reflection_probe_instances) {
		const ReflectionProbeInstance *rpi = reflection_probe_instance_owner.getornull(rid);
		if (rpi && rpi->last_pass == render_pass) {
			element_reflections.add(rpi->reflection_index, MIN(max_count, 16));
		}
	}
	Program &shader = state.scene_shader;
	element_omni_lights.send(shader, Program::OMNI_LIGHT_COUNT, Program::OMNI_LIGHT_INDICES, p_program_changed);
	element_spot_lights.send(shader, Program::SPOT_LIGHT_COUNT, Program::SPOT_LIGHT_INDICES, p_program_changed);
	element_reflections.send(shader, Program::REFLECTION_COUNT, Program::REFLECTION_INDICES, p_program_changed);

	// An element gets one source of indirect light at most: GI probes win over captured light, and
	// captured light over a lightmap.
	if (!instance->gi_probe_instances.empty()) {
		_setup_gi_probes(instance, p_view_transform);
	} else if (!instance->lightmap_capture_data.empty()) {
		constexpr int DIRECTIONS = 12;
		// Each direction is one Color, sent as a vec4. A shorter list is sent only as far as it
		// goes.
		gl::Uniform4fv(shader.get_uniform_location(Program::LIGHTMAP_CAPTURES), MIN(DIRECTIONS, instance->lightmap_capture_data.size()),
				&instance->lightmap_capture_data.ptr()->r);
	} else if (instance->lightmap.is_valid()) {
		_setup_lightmap(instance);
	}
}

void RasterizerSceneGLES3::_setup_gi_probes(const InstanceBase *p_instance, const Transform &p_view_transform) {
	Program &shader = state.scene_shader;
	// The uniforms of the second one follow those of the first in the same order, but for the one that enables it.
	const auto setup = [&](const RID &p_rid, TextureUnit p_unit, const Program::Uniform(&p_uniforms)[7]) {
		const GIProbeInstance *gipi = gi_probe_instance_owner.getornull(p_rid);
		if (!gipi) {
			return false;
		}
		_bind_texture(p_unit, GL_TEXTURE_3D, gipi->tex_cache);
		const Storage::GIProbe *probe = gipi->probe;
		// Both biases count only for instances with baked light and are 0 for others. If the
		// instance has lost its probe, the multiplier is 0 as well.
		const float bias_scale = probe && p_instance->baked_light ? 1 : 0;
		// p_view_transform is applied first, then the probe's own transform, so the shader can
		// start from a position in the view.
		shader.set_uniform(p_uniforms[0], gipi->transform_to_data * p_view_transform);
		shader.set_uniform(p_uniforms[1], gipi->bounds);
		shader.set_uniform(p_uniforms[2], gipi->cell_size_cache);
		shader.set_uniform(p_uniforms[3], probe ? probe->dynamic_range * probe->energy : 0);
		shader.set_uniform(p_uniforms[4], probe ? probe->bias * bias_scale : 0);
		shader.set_uniform(p_uniforms[5], probe ? probe->normal_bias * bias_scale : 0);
		shader.set_uniform(p_uniforms[6], probe && !probe->interior);
		return true;
	};
	const Vector<RID> &probes = p_instance->gi_probe_instances;
	setup(probes[0], UNIT_GI_PROBE1,
			{ Program::GI_PROBE_XFORM1, Program::GI_PROBE_BOUNDS1, Program::GI_PROBE_CELL_SIZE1, Program::GI_PROBE_MULTIPLIER1,
					Program::GI_PROBE_BIAS1, Program::GI_PROBE_NORMAL_BIAS1, Program::GI_PROBE_BLEND_AMBIENT1 });
	// The second probe is looked at only if there is one. Should its RID lead nowhere, the lambda
	// gives false and the element is drawn with the first alone.
	const bool has_second = probes.size() > 1 &&
			setup(probes[1], UNIT_GI_PROBE2,
					{ Program::GI_PROBE_XFORM2, Program::GI_PROBE_BOUNDS2, Program::GI_PROBE_CELL_SIZE2, Program::GI_PROBE_MULTIPLIER2,
							Program::GI_PROBE_BIAS2, Program::GI_PROBE_NORMAL_BIAS2, Program::GI_PROBE_BLEND_AMBIENT2 });
	// Sent every time, because the program keeps the value of the element before: one with two
	// probes may be followed by one with a single probe.
	shader.set_uniform(Program::GI_PROBE2_ENABLED, has_second);
}

void RasterizerSceneGLES3::_setup_lightmap(const InstanceBase *p_instance) {
	const Storage::Texture *lightmap = storage->get_shown_texture(p_instance->lightmap);
	const Storage::LightmapCapture *capture =
			p_instance->lightmap_capture ? storage->get_capture(p_instance->lightmap_capture->base) : nullptr;
	// The texture gives the light and the capture its energy, so one without the other is not
	// used.
	if (!lightmap || !capture) {
		return;
	}
	Program &shader = state.scene_shader;
	// A slice below 0 means a plain texture, 0 or more a layer of an array. The target has to fit
	// the kind of texture that was made.
	_bind_texture(UNIT_LIGHTMAP, p_instance->lightmap_slice < 0 ? GL_TEXTURE_2D : GL_TEXTURE_2D_ARRAY, lightmap->tex_id);
	if (p_instance->lightmap_slice >= 0) {
		shader.set_uniform(Program::LIGHTMAP_LAYER, p_instance->lightmap_slice);
	}
	const Rect2 &rect = p_instance->lightmap_uv_rect;
	shader.set_uniform(Program::LIGHTMAP_UV_RECT, Color(rect.position.x, rect.position.y, rect.size.x, rect.size.y));
	if (storage->config.use_lightmap_filter_bicubic) {
		shader.set_uniform(Program::LIGHTMAP_TEXTURE_SIZE, Vector2(lightmap->width, lightmap->height));
	}
	shader.set_uniform(Program::LIGHTMAP_ENERGY, capture->energy);
}
