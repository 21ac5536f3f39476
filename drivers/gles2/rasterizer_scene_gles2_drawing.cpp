// Fills the render list with a pass for each light of each surface, and draws it. OpenGL is told only what differs from the element before.
#include "drivers/gles2/rasterizer_scene_gles2.h"

using Program = SceneShaderGLES2;
using SortKey = RasterizerSceneGLES2::SortKey;
using Spatial = RasterizerSceneGLES2::Shader::Spatial;
using Storage = RasterizerStorageGLES2;

// Reads view_lights, view_sun_count and render_pass, so the lights of the view must be settled
// before elements are added. A shaded element reached by lights 2 and 5 and by a negative light 7
// is listed three times: PASS_FIRST with 2, PASS_ADD with 5 and PASS_SUBTRACT with 7.
void RasterizerSceneGLES2::_add_pass(const Element &p_element, const Shader::Spatial &p_spatial, bool p_is_transparent, bool p_depth_pass) {
	const InstanceBase *instance = p_element.instance;
	// The masks keep an index from spilling into the neighbouring fields of the key. Two
	// geometries whose low bits agree merely sort next to each other; _draw_render_list compares
	// pointers and still tells them apart.
	const uint64_t key = p_element.sort_key | (p_element.geometry->index & SortKey::INDEX_MASK) << SortKey::GEOMETRY_INDEX_SHIFT |
			(p_element.material->pass_index & SortKey::INDEX_MASK) << SortKey::MATERIAL_INDEX_SHIFT;
	const auto add = [&](uint64_t p_pass, uint64_t p_light, bool p_is_prepass = false) {
		Element element = p_element;
		element.sort_key = key | p_pass << SortKey::PASS_SHIFT | p_light << SortKey::LIGHT_SHIFT;
		element.sort_key |= p_is_prepass ? SortKey::OPAQUE_PREPASS : 0;
		// A prepass goes to the opaque list even when its element is transparent, and there
		// _set_depth_draw lets it write depth.
		render_list.add(element, p_is_transparent && !p_is_prepass);
	};
	// Depth alone needs no light, so one entry is enough however many lights reach the instance.
	if (p_depth_pass) {
		add(SortKey::PASS_FIRST, SortKey::NO_LIGHT);
		return;
	}
	if (p_is_transparent && p_spatial.depth_draw_mode == Spatial::DEPTH_DRAW_ALPHA_PREPASS && !p_spatial.uses_depth_texture) {
		// What hides all that is behind it does so before the others come.
		add(SortKey::PASS_FIRST, SortKey::NO_LIGHT, true);
	}

	// Both lists are members reused from call to call, and hold nothing of use once this method
	// returns.
	element_lights.clear();
	element_shades.clear();
	const auto add_light = [&](const LightInstance *p_light) {
		const Light *light = p_light->light_ptr;
		// A light that is baked whole is left out for an instance with baked light, which would
		// otherwise receive it twice.
		if (light->cull_mask & instance->layer_mask && !(instance->baked_light && light->bake_mode == VisualServer::LIGHT_BAKE_ALL)) {
			(light->negative ? element_shades : element_lights).push_back(p_light->light_index);
		}
	};
	// Unshaded materials leave both lists empty and so end up with the single first pass, without
	// a light.
	if (!p_spatial.unshaded) {
		// Suns fill the first view_sun_count places of view_lights and reach instances without
		// being listed by them. That is why the loop over the instance's own lights passes over
		// directional ones.
		for (int i = 0; i < view_sun_count; ++i) {
			add_light(view_lights[i]);
		}
		for (const RID &rid : instance->light_instances) {
			const LightInstance *light = light_instance_owner.getornull(rid);
			// A light that was not seen in this render pass may carry a light_index from an
			// earlier one, which would point to some other light in view_lights.
			if (light && light->last_pass == render_pass && light->light_ptr->type != VisualServer::LIGHT_DIRECTIONAL) {
				add_light(light);
			}
		}
		// Instances may list the same lights in a different order. Sorted, both 5, 2 and 2, 5
		// start with light 2, so their first passes get the same light in their keys and can be
		// drawn side by side.
		std::sort(element_lights.ptr(), element_lights.ptr() + element_lights.size());
	}
	// The first pass is added even without a light, because ambient light, probes and lightmaps
	// come with it alone.
	add(SortKey::PASS_FIRST, element_lights.empty() ? SortKey::NO_LIGHT : element_lights[0]);
	if (p_spatial.blend_mode == Spatial::BLEND_MODE_MUL) {
		// More light can't be told apart from what it was multiplied with.
		return;
	}
	for (uint32_t i = 1; i < element_lights.size(); ++i) {
		add(SortKey::PASS_ADD, element_lights[i]);
	}
	// Negative lights never take the first pass: there must be a colour in place to subtract from.
	// With nothing but negative lights, the first pass has NO_LIGHT.
	for (const uint32_t light : element_shades) {
		add(SortKey::PASS_SUBTRACT, light);
	}
}

// By the same probes and lightmaps: the light that a pass adds is in the key.
static bool _are_lit_alike(const RasterizerScene::InstanceBase *p_a, const RasterizerScene::InstanceBase *p_b) {
	// Any lightmap or captured light rules a pair out, even if both share it, since
	// _send_baked_light runs once for a run of copies and its values belong to one instance.
	return p_a->reflection_probe_instances == p_b->reflection_probe_instances && p_a->lightmap.is_null() && p_b->lightmap.is_null() &&
			p_a->lightmap_capture_data.empty() && p_b->lightmap_capture_data.empty();
}

// Gathers what decides the shader's conditionals, without touching OpenGL. _draw_render_list
// compares the result with that of the element before, and calls _set_shading when they differ.
RasterizerSceneGLES2::Shading RasterizerSceneGLES2::_get_shading(const Element &p_element, const Pass &p_pass) const {
	const InstanceBase *instance = p_element.instance;
	Shading shading;
	shading.has_prepass = p_element.sort_key & SortKey::OPAQUE_PREPASS;
	shading.is_instanced = instance->base_type == VisualServer::INSTANCE_MULTIMESH;
	if (instance->base_type == VisualServer::INSTANCE_MESH) {
		const Storage::Skeleton *skeleton = storage->get_skeleton(instance->skeleton);
		const Storage::Surface *surface = static_cast<Storage::Surface *>(p_element.geometry);
		// Bones count only if the surface has both indices and weights. A skeleton that is empty
		// or made for 2D is treated like none.
		const bool has_bones = skeleton && skeleton->size > 0 && !skeleton->use_2d && surface->attribs[VisualServer::ARRAY_BONES].enabled &&
				surface->attribs[VisualServer::ARRAY_WEIGHTS].enabled;
		shading.skeleton = has_bones ? skeleton : nullptr;
	}
	// For a shadow map just the shape matters. The rest of the Shading keeps its defaults, so
	// casters with different lighting don't cause a switch.
	if (p_pass.caster) {
		return shading;
	}

	const Spatial &spatial = p_element.material->shader_record->spatial;
	const uint64_t light = SortKey::get_light(p_element.sort_key);
	const bool has_fog = p_pass.environment && p_pass.environment->fog_enabled;
	shading.is_unshaded = spatial.unshaded;
	// Stays false for unshaded materials even in their first pass, so they skip the probes and
	// lightmaps below.
	shading.is_first = !spatial.unshaded && SortKey::get_pass(p_element.sort_key) == SortKey::PASS_FIRST;
	// The key holds the light_index that _add_pass put there, which is the light's place in
	// view_lights. NO_LIGHT must be caught first, as it is no valid place.
	shading.light = light == SortKey::NO_LIGHT ? nullptr : view_lights[light];
	// Without a light or fog there is nothing to work out per vertex, so the flag stays off and
	// spares a further version of the program.
	shading.is_vertex_lit = (spatial.vertex_lighting || storage->config.force_vertex_shading) && (shading.light || has_fog);
	if (!shading.is_first) {
		return shading;
	}
	int count = 0;
	// Takes the first two probes that were seen in this render pass. Those skipped leave no gap:
	// if the first of three is unseen, the second and third fill places 0 and 1.
	for (int i = 0; i < instance->reflection_probe_instances.size() && count < 2; ++i) {
		const ReflectionProbeInstance *probe = reflection_probe_instance_owner.getornull(instance->reflection_probe_instances[i]);
		if (probe && probe->last_pass == render_pass) {
			shading.probes[count++] = probe;
		}
	}
	// A slice of 0 or more means a layer of a texture array, which is not bound as a 2D texture
	// here.
	if (instance->lightmap.is_valid() && instance->lightmap_slice < 0) {
		shading.lightmap = storage->get_shown_texture(instance->lightmap);
	}
	// A lightmap takes precedence over captured light. Exactly 12 colours are asked for, as
	// _send_baked_light passes the size on as the length of the uniform array.
	shading.has_captured_light = !shading.lightmap && instance->lightmap_capture_data.size() == 12;
	return shading;
}

// Chooses the version of the program and binds the textures that go with it. It must run before
// the program is bound, because bind picks the version from these conditionals.
void RasterizerSceneGLES2::_set_shading(const Shading &p_shading, const Pass &p_pass) {
	Program &shader = scene_shader;
	shader.set_conditional(Program::USE_DEPTH_PREPASS, p_shading.has_prepass);
	shader.set_conditional(Program::USE_INSTANCING, p_shading.is_instanced);
	shader.set_conditional(Program::USE_SKELETON, p_shading.skeleton);
	shader.set_conditional(Program::USE_SKELETON_SOFTWARE, p_shading.skeleton && storage->config.use_skeleton_software);
	if (p_shading.skeleton) {
		_bind_texture(UNIT_SKELETON, GL_TEXTURE_2D, p_shading.skeleton->texture);
	}
	// Casters leave the conditionals below alone. A default Shading at the end of each list has
	// already switched them off.
	if (p_pass.caster) {
		return;
	}
	shader.set_conditional(Program::SHADELESS, p_shading.is_unshaded);
	// Ambient light, probes and lightmaps must be added once, however many passes follow.
	shader.set_conditional(Program::BASE_PASS, p_shading.is_first);
	shader.set_conditional(Program::USE_VERTEX_LIGHTING, p_shading.is_vertex_lit);
	shader.set_conditional(Program::USE_RADIANCE_MAP, p_shading.is_first && p_pass.radiance_map);
	shader.set_conditional(Program::USE_REFLECTION_PROBE1, p_shading.probes[0]);
	shader.set_conditional(Program::USE_REFLECTION_PROBE2, p_shading.probes[1]);
	for (int i = 0; i < 2; ++i) {
		if (p_shading.probes[i]) {
			_bind_texture(UNIT_REFLECTION_PROBE1 + i, GL_TEXTURE_CUBE_MAP, p_shading.probes[i]->cubemap);
		}
	}
	shader.set_conditional(Program::USE_LIGHTMAP, p_shading.lightmap);
	shader.set_conditional(Program::USE_LIGHTMAP_FILTER_BICUBIC, p_shading.lightmap && storage->config.use_lightmap_filter_bicubic);
	shader.set_conditional(Program::USE_LIGHTMAP_CAPTURE, p_shading.has_captured_light);
	if (p_shading.lightmap) {
		_bind_texture(UNIT_LIGHTMAP, GL_TEXTURE_2D, p_shading.lightmap->tex_id);
	}

	const Light *light = p_shading.light ? p_shading.light->light_ptr : nullptr;
	const bool is_sun = light && light->type == VisualServer::LIGHT_DIRECTIONAL;
	const ShadowAtlas *atlas = p_pass.shadow_atlas;
	bool has_shadow = light && light->shadow;
	if (is_sun) {
		// The sun's part of the shadow map holds good only if it was drawn for this very scene
		// pass; an older one belongs to another view.
		has_shadow &= directional_shadow.size > 0 && p_shading.light->last_scene_shadow_pass == scene_pass;
	} else {
		// Other lights need a place in the atlas. One that found no room is drawn without a
		// shadow, rather than reading the part of another light.
		has_shadow = has_shadow && atlas && atlas->size > 0 && atlas->shadow_owners.has(p_shading.light->self);
	}
	shader.set_conditional(Program::USE_LIGHTING, light);
	shader.set_conditional(Program::LIGHT_MODE_DIRECTIONAL, is_sun);
	shader.set_conditional(Program::LIGHT_MODE_OMNI, light && light->type == VisualServer::LIGHT_OMNI);
	shader.set_conditional(Program::LIGHT_MODE_SPOT, light && light->type == VisualServer::LIGHT_SPOT);
	shader.set_conditional(Program::USE_SHADOW, has_shadow);
	// Zero without a shadow, so the three split conditionals go off together and no version is
	// chosen that differs by splits alone.
	const int split_count = is_sun && has_shadow ? _get_split_count(light) : 0;
	shader.set_conditional(Program::LIGHT_USE_PSSM2, split_count == 2);
	shader.set_conditional(Program::LIGHT_USE_PSSM4, split_count == 4);
	shader.set_conditional(Program::LIGHT_USE_PSSM_BLEND, split_count > 1 && light->directional_blend_splits);
	shader.set_conditional(Program::SHADOW_MODE_PCF_5, has_shadow && shadow_filter_mode == SHADOW_FILTER_PCF5);
	shader.set_conditional(Program::SHADOW_MODE_PCF_13, has_shadow && shadow_filter_mode == SHADOW_FILTER_PCF13);
	_set_msm_conditionals(shader, has_shadow);
	if (has_shadow) {
		const MomentMap &moments = is_sun ? directional_shadow.moments : atlas->moments;
		const ShadowMap &map = is_sun ? directional_shadow.map : atlas->map;
		// Suns and the other lights share one texture unit. A pass has one light at most, so the
		// two maps are never needed at once.
		_bind_texture(UNIT_SHADOW_MAP, GL_TEXTURE_2D, _msm_in_use() ? GLuint(moments.msm_color) : map.get_texture());
	}
}

// Further passes ignore the material's own mode, apart from the subtracting one, and put their
// light on top of what the first pass drew.
void RasterizerSceneGLES2::_set_blending(const Element &p_element, const Pass &p_pass) {
	// Beyond the modes of materials.
	constexpr int OPAQUE = 100;
	const int material_mode = p_element.material->shader_record->spatial.blend_mode;
	SortKey::Pass pass = SortKey::get_pass(p_element.sort_key);
	const bool is_added = pass != SortKey::PASS_FIRST;
	if (is_added && material_mode == Spatial::BLEND_MODE_SUB) {
		// What takes its colour away takes more where more light falls on it.
		pass = pass == SortKey::PASS_ADD ? SortKey::PASS_SUBTRACT : SortKey::PASS_ADD;
	}
	// Materials' modes stay below OPAQUE, and further passes lie above it, so one number tells all
	// the cases apart for the comparison with draw_state.
	const int mode = is_added ? OPAQUE + pass : p_pass.is_transparent ? material_mode : OPAQUE;
	if (mode == draw_state.blend_mode) {
		return;
	}
	_set_enabled(GL_BLEND, mode != OPAQUE);
	if (mode < OPAQUE) {
		_set_blend_mode(mode, true);
		return;
	}
	draw_state.blend_mode = mode;
	if (is_added) {
		// A further pass covers no more than the first one did.
		gl::BlendEquationSeparate(pass == SortKey::PASS_SUBTRACT ? GL_FUNC_REVERSE_SUBTRACT : GL_FUNC_ADD, GL_FUNC_ADD);
		// The zero and one at the end keep the alpha that is already there. For colour, 0.5 in
		// place and 0.4 from an opaque pass give 0.9 when added and 0.1 when subtracted; a
		// transparent pass is scaled by its alpha first.
		gl::BlendFuncSeparate(p_pass.is_transparent ? GL_SRC_ALPHA : GL_ONE, GL_ONE, GL_ZERO, GL_ONE);
	}
}

// Works against draw_state.depth_draw, which _draw_render_list sets together with the real mask
// before the first element. A change of the mask elsewhere during a list would go unnoticed here.
void RasterizerSceneGLES2::_set_depth_draw(const Element &p_element, const Pass &p_pass) {
	const Spatial &spatial = p_element.material->shader_record->spatial;
	bool is_written = spatial.depth_draw_mode == Spatial::DEPTH_DRAW_ALWAYS;
	if (_reads_own_depth(p_element, p_pass)) {
		is_written = false;
	} else if (spatial.depth_draw_mode == Spatial::DEPTH_DRAW_OPAQUE || spatial.depth_draw_mode == Spatial::DEPTH_DRAW_ALPHA_PREPASS) {
		// With the alpha prepass, depth was written by the extra element in the opaque list, so
		// the transparent element itself writes none.
		is_written = !p_pass.is_transparent;
	}
	if (is_written != bool(draw_state.depth_draw)) {
		draw_state.depth_draw = is_written;
		gl::DepthMask(is_written);
	}
}

// Uniforms belong to a program, not to the context. So this is sent again whenever another program
// is bound, though the pass is the same.
void RasterizerSceneGLES2::_send_pass(const Pass &p_pass) {
	Program &shader = scene_shader;
	shader.set_uniform(Program::CAMERA_MATRIX, p_pass.view_transform);
	shader.set_uniform(Program::CAMERA_INVERSE_MATRIX, p_pass.camera_inverse);
	shader.set_uniform(Program::PROJECTION_MATRIX, p_pass.projection);
	shader.set_uniform(Program::PROJECTION_INVERSE_MATRIX, p_pass.projection.inverse());
	shader.set_uniform(Program::TIME, storage->frame.time[0]);
	shader.set_uniform(Program::VIEWPORT_SIZE, p_pass.size);
	shader.set_uniform(Program::SCREEN_PIXEL_SIZE, Vector2(1, 1) / p_pass.size);
	// A caster needs the bias and the paraboloid's side and range, and none of the light or fog of
	// the environment.
	if (p_pass.caster) {
		shader.set_uniform(Program::LIGHT_BIAS, p_pass.caster->bias);
		shader.set_uniform(Program::LIGHT_NORMAL_BIAS, p_pass.caster->normal_bias);
		shader.set_uniform(Program::SHADOW_DUAL_PARABOLOID_RENDER_SIDE, p_pass.caster->paraboloid_side);
		shader.set_uniform(Program::SHADOW_DUAL_PARABOLOID_RENDER_ZFAR, p_pass.caster->range);
		return;
	}
	shader.set_uniform(Program::MSM_LIGHT_BLEED, msm_light_bleed);
	shader.set_uniform(Program::MSM_SHADOW_DEPTH_BIAS, msm_shadow_depth_bias);
	shader.set_uniform(Program::MSM_SHADOW_BIAS, msm_shadow_bias);

	const Environment *env = p_pass.environment;
	const Transform sky = env ? Transform(env->background_sky_orientation).affine_inverse() : Transform();
	// Leads from view space to the world and on into the turned sky, so the shader can look up a
	// direction in the radiance map directly.
	shader.set_uniform(Program::RADIANCE_INVERSE_XFORM, sky * p_pass.view_transform);
	shader.set_uniform(Program::BG_ENERGY, env ? env->background_energy : 1.0f);
	// Without an environment the background colour of the pass stands in, for the ambient light as
	// well.
	shader.set_uniform(Program::BG_COLOR, env ? env->background_color : p_pass.background);
	shader.set_uniform(Program::AMBIENT_SKY_CONTRIBUTION, env ? env->ambient_light_sky_contribution : 1.0f);
	shader.set_uniform(Program::AMBIENT_COLOR, env ? env->ambient_light_color : p_pass.background);
	shader.set_uniform(Program::AMBIENT_ENERGY, env ? env->ambient_light_energy : 1.0f);
	if (!env || !env->fog_enabled) {
		return;
	}
	shader.set_uniform(Program::FOG_COLOR_BASE, env->fog_color);
	const Color &sun = env->fog_sun_color;
	shader.set_uniform(Program::FOG_SUN_COLOR_AMOUNT, Color(sun.r, sun.g, sun.b, env->fog_sun_amount));
	shader.set_uniform(Program::FOG_TRANSMIT_ENABLED, env->fog_transmit_enabled);
	shader.set_uniform(Program::FOG_TRANSMIT_CURVE, env->fog_transmit_curve);
	shader.set_uniform(Program::FOG_DEPTH_BEGIN, env->fog_depth_begin);
	shader.set_uniform(Program::FOG_DEPTH_CURVE, env->fog_depth_curve);
	// An end of 0 or less means that the fog reaches as far as the camera sees.
	shader.set_uniform(Program::FOG_MAX_DISTANCE, env->fog_depth_end > 0 ? env->fog_depth_end : p_pass.projection.get_z_far());
	shader.set_uniform(Program::FOG_HEIGHT_MIN, env->fog_height_min);
	shader.set_uniform(Program::FOG_HEIGHT_MAX, env->fog_height_max);
	shader.set_uniform(Program::FOG_HEIGHT_CURVE, env->fog_height_curve);
}

// Positions and directions are sent in view space. They hold for one camera only and must be sent
// again for each pass over a list.
void RasterizerSceneGLES2::_send_light(const LightInstance *p_light, const Pass &p_pass) {
	Program &shader = scene_shader;
	const Light *light = p_light->light_ptr;
	const float *param = light->param;
	// The colour is scaled by pi here: energy 1 on a white light sends about 3.14 for each
	// channel.
	const float energy = param[VisualServer::LIGHT_PARAM_ENERGY] * float(Math_PI);
	shader.set_uniform(Program::LIGHT_COLOR, Color(light->color.r * energy, light->color.g * energy, light->color.b * energy, 1));
	shader.set_uniform(Program::LIGHT_SPECULAR, param[VisualServer::LIGHT_PARAM_SPECULAR]);
	// A light shines along its negative Z axis, like a camera.
	const Vector3 direction = p_light->transform.basis.xform(Vector3(0, 0, -1));
	shader.set_uniform(Program::LIGHT_DIRECTION, p_pass.camera_inverse.basis.xform(direction).normalized());
	shader.set_uniform(Program::LIGHT_POSITION, p_pass.camera_inverse.xform(p_light->transform.origin));
	// The lower limit keeps a range of 0 from being used as a divisor.
	shader.set_uniform(Program::LIGHT_RANGE, MAX(0.001f, param[VisualServer::LIGHT_PARAM_RANGE]));
	shader.set_uniform(Program::LIGHT_ATTENUATION, param[VisualServer::LIGHT_PARAM_ATTENUATION]);
	shader.set_uniform(Program::LIGHT_SPOT_ATTENUATION, param[VisualServer::LIGHT_PARAM_SPOT_ATTENUATION]);
	// Sent as a cosine, which can be compared with a dot product: 60 degrees become 0.5, and a
	// wider cone gives a smaller number.
	shader.set_uniform(Program::LIGHT_SPOT_ANGLE, std::cos(Math::deg2rad(param[VisualServer::LIGHT_PARAM_SPOT_ANGLE])));
	if (!light->shadow) {
		return;
	}
	shader.set_uniform(Program::SHADOW_COLOR, light->shadow_color);
	Rect2 part;
	if (light->type != VisualServer::LIGHT_DIRECTIONAL) {
		CameraMatrix matrix;
		// Without a slot the shadow uniforms are not sent; _set_shading leaves USE_SHADOW off for
		// a light that owns no part of the atlas.
		if (_get_slot(p_light, p_pass.shadow_atlas, p_pass.camera_inverse, matrix, part)) {
			const float pixel_size = 1.0f / p_pass.shadow_atlas->size;
			shader.set_uniform(Program::SHADOW_PIXEL_SIZE, Vector2(pixel_size, pixel_size));
			shader.set_uniform(Program::LIGHT_SHADOW_MATRIX, matrix);
			shader.set_uniform(Program::LIGHT_CLAMP, Color(part.position.x, part.position.y, part.size.x, part.size.y));
		}
	} else if (directional_shadow.size > 0) {
		constexpr Program::Uniform MATRICES[] = { Program::LIGHT_SHADOW_MATRIX, Program::LIGHT_SHADOW_MATRIX2,
			Program::LIGHT_SHADOW_MATRIX3, Program::LIGHT_SHADOW_MATRIX4 };
		const float pixel_size = 1.0f / directional_shadow.size;
		shader.set_uniform(Program::SHADOW_PIXEL_SIZE, Vector2(pixel_size, pixel_size));
		// Unused splits keep these values. With two splits, the first two numbers are replaced and
		// 0 and 1 remain.
		float offsets[4] = { 0, 0, 0, 1 };
		for (int i = 0; i < _get_split_count(light); ++i) {
			shader.set_uniform(MATRICES[i], _get_split_matrix(p_light, i, p_pass.camera_inverse, part));
			offsets[i] = p_light->shadow_transform[i].split;
		}
		shader.set_uniform(Program::LIGHT_SPLIT_OFFSETS, Color(offsets[0], offsets[1], offsets[2], offsets[3]));
	}
}

void RasterizerSceneGLES2::_send_probe(int p_index, const ReflectionProbeInstance *p_probe, const Pass &p_pass) {
	const Storage::ReflectionProbe *probe = p_probe->probe_ptr;
	// The uniforms of both probes must be declared in one unbroken run each and in the same order.
	// The second probe's are found by the distance from the first one's matrix, so a uniform
	// inserted in one run must be inserted in the other.
	const int first = p_index == 0 ? Program::REFPROBE1_LOCAL_MATRIX : Program::REFPROBE2_LOCAL_MATRIX;
	const auto send = [&](Program::Uniform p_uniform, const auto &p_value) {
		scene_shader.set_uniform(Program::Uniform(first + p_uniform - Program::REFPROBE1_LOCAL_MATRIX), p_value);
	};
	// The probe's transform in view space, turned round: it takes a point from view space into the
	// probe's own box.
	send(Program::REFPROBE1_LOCAL_MATRIX, (p_pass.camera_inverse * p_probe->transform).affine_inverse());
	send(Program::REFPROBE1_BOX_EXTENTS, probe->extents);
	send(Program::REFPROBE1_BOX_OFFSET, probe->origin_offset);
	send(Program::REFPROBE1_USE_BOX_PROJECT, probe->box_projection);
	send(Program::REFPROBE1_EXTERIOR, !probe->interior);
	send(Program::REFPROBE1_INTENSITY, probe->intensity);
	const auto get_ambient = [](const Color &p_color, float p_energy, float p_part) {
		return Color(p_color.r * p_energy, p_color.g * p_energy, p_color.b * p_energy, p_part);
	};
	const Environment *env = p_pass.environment;
	// Stays black for an outdoor probe when there is no environment.
	Color ambient(0, 0, 0, 1);
	if (probe->interior) {
		ambient = get_ambient(probe->interior_ambient, probe->interior_ambient_energy, probe->interior_ambient_probe_contribution);
	} else if (env) {
		ambient = get_ambient(env->ambient_light_color, env->ambient_light_energy, env->ambient_light_sky_contribution);
	}
	send(Program::REFPROBE1_AMBIENT, ambient);
}

// Called for every run of copies, even if the Shading is unchanged: that tells whether there is
// captured light, but not which colours or which part of the lightmap.
void RasterizerSceneGLES2::_send_baked_light(const Element &p_element, const Shading &p_shading) {
	const InstanceBase *instance = p_element.instance;
	if (p_shading.has_captured_light) {
		// The count is in vectors of four floats, so 12 colours send 48 floats, read in one go
		// from the first colour's red.
		gl::Uniform4fv(scene_shader.get_uniform_location(Program::LIGHTMAP_CAPTURES), instance->lightmap_capture_data.size(),
				&instance->lightmap_capture_data.ptr()->r);
	} else if (p_shading.lightmap) {
		const Storage::LightmapCapture *capture =
				instance->lightmap_capture ? storage->get_capture(instance->lightmap_capture->base) : nullptr;
		scene_shader.set_uniform(Program::LIGHTMAP_ENERGY, capture ? capture->energy : 1.0f);
		scene_shader.set_uniform(Program::LIGHTMAP_TEXTURE_SIZE, Vector2(p_shading.lightmap->width, p_shading.lightmap->height));
		const Rect2 &rect = instance->lightmap_uv_rect;
		scene_shader.set_uniform(Program::LIGHTMAP_UV_RECT, Color(rect.position.x, rect.position.y, rect.size.x, rect.size.y));
	}
}

// Attributes 13 to 15 of the array that is bound.
void RasterizerSceneGLES2::_move_bones(const Storage::Surface *p_surface, const Storage::Skeleton *p_skeleton) {
	constexpr GLuint FIRST_ATTRIBUTE = 13;
	constexpr int FLOATS = 12;
	const int count = p_surface->array_len;
	const Storage::Attrib &bones = p_surface->attribs[VisualServer::ARRAY_BONES];
	const Storage::Attrib &weights = p_surface->attribs[VisualServer::ARRAY_WEIGHTS];
	LocalVector<Transform> transforms;
	transforms.resize(p_skeleton->size);
	for (int i = 0; i < p_skeleton->size; ++i) {
		transforms[i] = p_skeleton->get_transform(i);
	}
	bone_rows.resize(count * FLOATS);
	const PoolVector<uint8_t>::Read vertices = p_surface->array.read();
	for (int i = 0; i < count; ++i) {
		// Bones and weights are interleaved in one array, so the stride of the bones serves for
		// both.
		const uint8_t *vertex = vertices.ptr() + size_t(i) * bones.stride;
		float *rows = bone_rows.ptr() + i * FLOATS;
		std::fill(rows, rows + FLOATS, 0.0f);
		for (int j = 0; j < 4; ++j) {
			uint16_t bone = vertex[bones.offset + j];
			if (bones.type == GL_UNSIGNED_SHORT) {
				// Copied rather than cast, because an offset in the packed vertex need not be
				// aligned for a 16-bit number.
				memcpy(&bone, vertex + bones.offset + j * sizeof(bone), sizeof(bone));
			}
			float weight;
			if (weights.type == GL_FLOAT) {
				memcpy(&weight, vertex + weights.offset + j * sizeof(weight), sizeof(weight));
			} else {
				uint16_t part;
				memcpy(&part, vertex + weights.offset + j * sizeof(part), sizeof(part));
				// Maps the whole 16-bit range to 0 to 1, so 65535 is a full weight and 13107 is
				// 0.2.
				weight = part / 65535.0f;
			}
			// An index beyond the skeleton is ignored, which keeps the read within transforms. A
			// vertex left with no bone at all has rows of zeros.
			if (weight == 0 || bone >= transforms.size()) {
				continue;
			}
			const Transform &transform = transforms[bone];
			for (int row = 0; row < 3; ++row) {
				const Vector3 &axes = transform.basis.elements[row];
				const float values[] = { axes.x, axes.y, axes.z, transform.origin[row] };
				for (int column = 0; column < 4; ++column) {
					// Every element is a weighted sum. Two bones with weights 0.75 and 0.25 that
					// are moved to x = 0 and x = 4 put 0.75 * 0 + 0.25 * 4 = 1 into rows[3].
					rows[row * 4 + column] += values[column] * weight;
				}
			}
		}
	}
	gl::BindBuffer(GL_ARRAY_BUFFER, bone_buffer.make());
	gl::BufferData(GL_ARRAY_BUFFER, bone_rows.size() * sizeof(float), bone_rows.ptr(), GL_DYNAMIC_DRAW);
	for (int row = 0; row < 3; ++row) {
		gl::EnableVertexAttribArray(FIRST_ATTRIBUTE + row);
		// The pointer takes in the buffer bound at this moment, so the new buffer must be bound
		// before the loop and may be unbound after it. A vertex takes 48 bytes, and its rows begin
		// at 0, 16 and 32.
		gl::VertexAttribPointer(FIRST_ATTRIBUTE + row, 4, GL_FLOAT, GL_FALSE, FLOATS * sizeof(float),
				reinterpret_cast<const void *>(row * 4 * sizeof(float)));
	}
	gl::BindBuffer(GL_ARRAY_BUFFER, 0);
}

// Immediate geometry has no surface, so the cast below would be wrong for it; _draw_immediate
// deals with it alone.
void RasterizerSceneGLES2::_bind_geometry(const Element &p_element, const Storage::Skeleton *p_skeleton, bool p_are_copies) {
	const InstanceBase *instance = p_element.instance;
	if (instance->base_type == VisualServer::INSTANCE_IMMEDIATE) {
		return;
	}
	const Storage::Surface *surface = static_cast<Storage::Surface *>(p_element.geometry);
	_set_absent_attributes();
	if (instance->base_type == VisualServer::INSTANCE_MULTIMESH) {
		gl::BindVertexArray(surface->instancing_array_id);
		const Storage::MultiMesh *multimesh = static_cast<Storage::MultiMesh *>(p_element.owner);
		if (multimesh->buffer) {
			multimesh->bind_instances();
		}
		return;
	}
	// Copies need the array that has room for attributes per instance. Changing between one and
	// many therefore means binding again, even for the same surface.
	gl::BindVertexArray(p_are_copies ? surface->instancing_array_id : surface->array_id);
	if (p_skeleton && storage->config.use_skeleton_software) {
		// Must follow the binding above, or the bones would be recorded in the array of another
		// surface.
		_move_bones(surface, p_skeleton);
	}
}

void RasterizerSceneGLES2::_draw_surface(const Element &p_element, int p_instance_count) {
	const Storage::Surface *surface = static_cast<Storage::Surface *>(p_element.geometry);
	_draw_primitives(surface->primitive, surface->array_len, surface->index_array_len, surface->get_index_type(), p_instance_count);
}

void RasterizerSceneGLES2::_draw_element(const Element &p_element) {
	if (p_element.instance->base_type == VisualServer::INSTANCE_IMMEDIATE) {
		_draw_immediate(p_element);
		return;
	}
	if (p_element.instance->base_type == VisualServer::INSTANCE_MESH) {
		_set_place(p_element.instance->transform);
		_draw_surface(p_element, 0);
		return;
	}
	const Storage::MultiMesh *multimesh = static_cast<Storage::MultiMesh *>(p_element.owner);
	const int count = multimesh->get_visible_count();
	if (multimesh->buffer) {
		_draw_surface(p_element, count);
		return;
	}
	// Without a buffer of instances, each one is set and drawn by a call of its own.
	for (int i = 0; i < count; ++i) {
		multimesh->set_instance(i);
		_draw_surface(p_element, 0);
	}
}

// Relies on the order of the list: neighbours that share program, material, light and surface skip
// the work of telling OpenGL again. An unsorted list would be drawn with more switches.
void RasterizerSceneGLES2::_draw_render_list(const LocalVector<RenderList::Order> &p_elements, const Pass &p_pass) {
	if (p_elements.empty()) {
		return;
	}
	_begin_drawing();
	draw_state.depth_draw = true;
	// The mask is set along with the record of it, so that _set_depth_draw starts from a known
	// state.
	gl::DepthMask(GL_TRUE);
	Program &shader = scene_shader;
	const bool has_fog = p_pass.environment && p_pass.environment->fog_enabled && !p_pass.caster;
	shader.set_conditional(Program::USE_RGBA_SHADOWS, storage->config.use_rgba_3d_shadows);
	shader.set_conditional(Program::FOG_DEPTH_ENABLED, has_fog && p_pass.environment->fog_depth_enabled);
	shader.set_conditional(Program::FOG_HEIGHT_ENABLED, has_fog && p_pass.environment->fog_height_enabled);
	if (p_pass.radiance_map) {
		_bind_texture(UNIT_RADIANCE_MAP, GL_TEXTURE_CUBE_MAP, p_pass.radiance_map);
	}
	Storage::Info::Render &info = storage->info.render;
	// Counts elements, not calls: five copies drawn at once add five, and elements skipped for a
	// broken program are counted too.
	info.draw_call_count += p_elements.size();

	// The element before, the last one whose geometry was bound, and what the program was told last.
	const Element *last = nullptr;
	const Element *bound = nullptr;
	bool are_copies_bound = false;
	Shading last_shading;
	bool is_told = false;
	const int count = p_elements.size();
	int copy_count = 0;
	// The step is the number of copies found in the loop's body, so a continue also moves past the
	// whole run.
	for (int i = 0; i < count; i += copy_count) {
		const Element &element = render_list.base_elements[p_elements[i].index];
		const InstanceBase *instance = element.instance;
		const bool is_lit = !p_pass.caster && !element.material->shader_record->spatial.unshaded;
		// Unlit elements and casters need no comparison of their light, and so can form longer
		// runs.
		copy_count = _count_copies(p_elements.ptr() + i, count - i, is_lit ? _are_lit_alike : nullptr);
		const Shading shading = _get_shading(element, p_pass);
		const bool has_new_skeleton = !last || shading.skeleton != last_shading.skeleton;
		const bool has_new_light = !last || shading.light != last_shading.light;
		const bool has_new_shading = !last || shading != last_shading;
		// Other conditionals mean another version of the program, which knows nothing of the
		// material yet. So a new shading counts as a new material.
		const bool has_new_material = has_new_shading || element.material != last->material;
		if (has_new_shading) {
			_set_shading(shading, p_pass);
		}
		last = &element;
		last_shading = shading;

		const Shader *code = element.material->shader_record;
		bool has_new_program = false;
		if (has_new_material) {
			++info.material_switch_count;
			shader.set_custom_shader(code->custom_code_id);
			has_new_program = shader.bind();
			info.shader_rebind_count += has_new_program;
		}
		if (!shader.is_version_valid()) {
			// The material's code doesn't compile here.
			continue;
		}
		if (has_new_material) {
			shader.use_material(element.material);
			storage->bind_material_textures(element.material, code, 0);
		}
		// The first valid element sends the pass even if its program was still bound from an
		// earlier list, which may have had another camera. Standing after the check above, the
		// flag isn't used up by an element that is skipped.
		has_new_program |= !std::exchange(is_told, true);
		if (has_new_program) {
			_send_pass(p_pass);
		}
		if (!p_pass.caster) {
			_set_blending(element, p_pass);
			// The same light goes out again for a new program, as its uniforms may date from
			// another light or another view.
			if (shading.light && (has_new_program || has_new_light)) {
				_send_light(shading.light, p_pass);
			}
			for (int probe = 0; probe < 2; ++probe) {
				if (shading.probes[probe] && (has_new_program || has_new_shading)) {
					_send_probe(probe, shading.probes[probe], p_pass);
				}
			}
			_send_baked_light(element, shading);
		}
		if (shading.skeleton && (has_new_program || has_new_skeleton)) {
			// The height is at least 1, so the shader never gets a size of zero for it.
			shader.set_uniform(
					Program::SKELETON_TEXTURE_SIZE, Vector2(Storage::Skeleton::ROW_SIZE / 4, MAX(shading.skeleton->texture_height, 1)));
		}

		// Compares with the geometry bound last, not with the element before, which may have been
		// skipped without binding. A new skeleton counts too, since _move_bones fills the buffer
		// for one skeleton.
		const bool has_new_surface = !bound || element.owner != bound->owner || element.geometry != bound->geometry || has_new_skeleton;
		const bool is_at_once = _is_worth_instancing(copy_count);
		info.surface_switch_count += has_new_surface;
		if (has_new_surface || is_at_once != are_copies_bound) {
			bound = &element;
			are_copies_bound = is_at_once;
			_bind_geometry(element, shading.skeleton, is_at_once);
		}
		_set_depth_draw(element, p_pass);
		const bool shows_lines = !p_pass.caster && _set_outline(element);
		// The depth test needs three things: a material that doesn't turn it off, no outline
		// shown, and an element that doesn't read its own depth.
		_set_depth_test(!code->spatial.depth_test_disabled && !shows_lines && !_reads_own_depth(element, p_pass));
		_set_cull(element.sort_key, p_pass.reverse_cull);
		// Taken from the first of the copies. Meshes drawn one by one get their own transform
		// through _set_place in _draw_element.
		shader.set_uniform(Program::WORLD_TRANSFORM, instance->transform);
		if (is_at_once) {
			_bind_copies(p_elements.ptr() + i, copy_count);
			_draw_surface(element, copy_count);
			continue;
		}
		// The copies share everything set so far, so only the draws themselves are repeated.
		for (int j = 0; j < copy_count; ++j) {
			_draw_element(render_list.base_elements[p_elements[i + j].index]);
		}
	}
	_end_drawing();
	// Clearing depth obeys the mask as well. Left off by the last element, it would make a later
	// clear do nothing.
	gl::DepthMask(GL_TRUE);
	// The same shader serves other lists, and what is left on here would choose the wrong version
	// there.
	_set_shading(Shading(), p_pass);
	shader.set_conditional(Program::FOG_DEPTH_ENABLED, false);
	shader.set_conditional(Program::FOG_HEIGHT_ENABLED, false);
}

// Draws the list with the depth version of the scene's shader. The conditionals set here must be
// taken back before anything visible is drawn with it.
void RasterizerSceneGLES2::_draw_casters(const ShadowPass &p_pass) {
	Program &shader = scene_shader;
	shader.set_conditional(Program::RENDER_DEPTH, true);
	shader.set_conditional(Program::RENDER_DEPTH_DUAL_PARABOLOID, p_pass.paraboloid_side != 0);
	_set_msm_conditionals(shader, true);
	// Only who reads a shadow map smooths it.
	shader.set_conditional(Program::SHADOW_MODE_PCF_13, false);
	Pass pass;
	pass.view_transform = p_pass.view_transform;
	pass.camera_inverse = p_pass.view_transform.affine_inverse();
	pass.projection = p_pass.projection;
	pass.size = Vector2(p_pass.width, p_pass.height);
	pass.reverse_cull = p_pass.reverse_cull;
	// Being set is what marks the pass as one for shadows, in every method that gets it. It points
	// to the parameter and is valid for the length of this call.
	pass.caster = &p_pass;
	_draw_render_list(render_list.elements, pass);
	_set_msm_conditionals(shader, false);
	shader.set_conditional(Program::RENDER_DEPTH, false);
	shader.set_conditional(Program::RENDER_DEPTH_DUAL_PARABOLOID, false);
}
