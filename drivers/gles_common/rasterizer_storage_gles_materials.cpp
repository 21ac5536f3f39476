/*
 * Keeps materials in step with their shaders and answers questions about them. A change only
 * relinks the material to its shader, notes whether shadows must be drawn anew and queues it; the
 * costly work waits for _update_material, which refreshes the cached answers, the uniforms and the
 * list of textures. Questions about shadows and animation walk the chain of next passes and update
 * queued materials on the way, so the caches are fresh when read. Questions about tangents and
 * normals skip the caches and read the shader, once it is up to date. Apart from these, a lookup
 * follows texture proxies to the texture behind them.
 */
#include "drivers/gles_common/rasterizer_storage_gles.h"

// Whether shadows are drawn anew for a parameter. Not where pixels merely fade: few parameters would change them, and all would cost.
static bool _shapes_shadows(const RasterizerStorageGLES::Shader &p_shader, const StringName &p_parameter) {
	const auto &spatial = p_shader.spatial;
	const bool is_cut = spatial.uses_alpha || spatial.uses_alpha_scissor || spatial.writes_depth;
	// With discard, every parameter counts. A shader that moves vertices but cuts nothing away
	// counts only what its vertex code uses, so a colour read by the fragment code alone gives
	// false.
	return spatial.uses_discard || (spatial.writes_vertex && (is_cut || p_shader.vertex_uniforms.has(p_parameter)));
}

void RasterizerStorageGLES::_material_changed(RasterizerStorageMemory::Material *p_material, const StringName &p_parameter) {
	Material *material = static_cast<Material *>(p_material);
	Shader *shader = material->shader.is_valid() ? get_shader(material->shader) : nullptr;
	// The record is the shader whose list holds this material. The item must leave the old list
	// before the record is overwritten, or nothing would remember which list it was in.
	if (shader != material->shader_record) {
		if (material->shader_record) {
			material->shader_record->materials.remove(&material->shader_item);
		}
		material->shader_record = shader;
		if (shader) {
			shader->materials.add(&material->shader_item);
		}
		// Another shader may change any part of the shape, so the parameter is not asked about.
		material->has_new_shadows = true;
	} else if (shader && _shapes_shadows(*shader, p_parameter)) {
		material->has_new_shadows = true;
	}
	_queue(_material_dirty_list, material);
}

void RasterizerStorageGLES::_update_material(Material *p_material) {
	// It leaves the queue even if its shader turns out invalid below, so _any_pass does not try it
	// again with each question.
	if (p_material->dirty_item.in_list()) {
		_material_dirty_list.remove(&p_material->dirty_item);
	}
	Shader *shader = p_material->shader_record;
	if (shader) {
		// The shader comes first: its validity, flags and samplers are all read below.
		_update_shader(shader);
		if (!shader->valid) {
			// What it had goes on until the shader works again.
			return;
		}
	}

	if (shader && shader->mode == VisualServer::SHADER_SPATIAL) {
		const Shader::Spatial &spatial = shader->spatial;
		// Blended surfaces cast none, except that alpha with a depth prepass still does. Add or
		// multiply blending rules shadows out whatever the alpha.
		const bool casts_shadows = spatial.blend_mode == Shader::Spatial::BLEND_MODE_MIX &&
				(!spatial.uses_alpha || spatial.depth_draw_mode == Shader::Spatial::DEPTH_DRAW_ALPHA_PREPASS);
		const bool is_animated =
				(spatial.uses_discard && shader->fragment_uses_time) || (spatial.writes_vertex && shader->vertex_uses_time);
		// The mark is dropped even if the material casts no shadows now. Should it start to, the
		// difference from the cache reports it anyway.
		const bool has_new_shadows = std::exchange(p_material->has_new_shadows, false);
		if ((has_new_shadows && casts_shadows) || casts_shadows != p_material->casts_shadows_cache ||
				is_animated != p_material->is_animated_cache) {
			// The caches are set before the news goes out, so anyone who asks in return gets the
			// new answers.
			p_material->casts_shadows_cache = casts_shadows;
			p_material->is_animated_cache = is_animated;
			_material_answers_changed(p_material);
		}
	}

	_update_uniforms(p_material);

	// Without a shader the list becomes empty and the method ends here, which is why the loop
	// below can use the shader unchecked.
	p_material->textures.resize(shader ? shader->sampler_types.size() : 0);
	if (p_material->textures.empty()) {
		return;
	}
	for (const auto &[name, uniform] : shader->uniforms) {
		if (uniform.texture_index < 0) {
			continue;
		}
		const auto *param = p_material->params.find(name);
		// The material's own texture wins, then the shader's default, then a null RID. A parameter
		// that is set but null falls back too.
		RID texture = param ? RID(param->value()) : RID();
		if (texture.is_null()) {
			const auto *fallback = shader->default_textures.find(name);
			texture = fallback ? fallback->value() : RID();
		}
		p_material->textures.write[uniform.texture_index] = texture;
	}
}

// Next passes never lead back.
template <typename F>
bool RasterizerStorageGLES::_any_pass(const RID &p_material, F p_has) {
	Material *material = get_material(p_material);
	FAIL_IF_V(!material, false);
	// The walk stops at the first pass that says yes, so later passes may stay queued until
	// another question reaches them.
	while (material) {
		if (material->dirty_item.in_list()) {
			_update_material(material);
		}
		if (p_has(*material)) {
			return true;
		}
		// A next pass that has been freed is no longer owned, and ends the chain like a missing
		// one.
		material = material_owner.owns(material->next_pass) ? get_material(material->next_pass) : nullptr;
	}
	return false;
}

bool RasterizerStorageGLES::material_is_animated(const RID &p_material) {
	return _any_pass(p_material, [](const Material &p_pass) { return p_pass.is_animated_cache; });
}

bool RasterizerStorageGLES::material_casts_shadows(const RID &p_material) {
	return _any_pass(p_material, [](const Material &p_pass) { return p_pass.casts_shadows_cache; });
}

// Null when it has none.
const RasterizerStorageGLES::Shader *RasterizerStorageGLES::_get_updated_shader(const Material *p_material) {
	if (p_material->shader_record) {
		_update_shader(p_material->shader_record);
	}
	return p_material->shader_record;
}

bool RasterizerStorageGLES::material_uses_tangents(const RID &p_material) {
	const Material *material = get_material(p_material);
	FAIL_IF_V(!material, false);
	// Only this material's shader is asked; next passes have no say, unlike in _any_pass.
	const Shader *shader = _get_updated_shader(material);
	return shader && shader->spatial.uses_tangent;
}

bool RasterizerStorageGLES::material_uses_ensure_correct_normals(const RID &p_material) {
	const Material *material = get_material(p_material);
	FAIL_IF_V(!material, false);
	const Shader *shader = _get_updated_shader(material);
	return shader && shader->spatial.ensure_correct_normals;
}

RasterizerStorageMemory::Texture *RasterizerStorageGLES::get_canvas_texture(const RID &p_texture) const {
	RasterizerStorageMemory::Texture *texture = texture_owner.getornull(p_texture);
	int count = 0;
	while (texture && texture_owner.owns(texture->proxy)) {
		++count;
		// Fifteen steps from proxy to proxy are allowed; the sixteenth gives null, so a ring of
		// proxies cannot hang the caller.
		FAIL_IF_V(count == 16, nullptr, "Texture proxy infinite loop detected.");
		texture = texture_owner.getornull(texture->proxy);
	}
	return texture;
}
