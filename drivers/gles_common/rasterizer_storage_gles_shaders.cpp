/*
 * Ties shader records to the shader compiler and to the GL program of each shader mode. Static
 * tables pair the names that shaders use with fields of a record, and `_get_hooks` turns them into
 * addresses for the compiler to fill. A changed shader is only queued at first; `_update_shader`
 * later compiles it, hands the generated code to the program of its mode and queues the materials
 * that use it. That is why `update_dirty_resources` goes through shaders before materials.
 * `_forget` undoes such ties before the base class drops a record.
 */
#include "drivers/gles_common/rasterizer_storage_gles.h"

using Shader = RasterizerStorageGLES::Shader;
using CanvasItem = Shader::CanvasItem;
using Spatial = Shader::Spatial;

// What shaders say, and where it is kept.
template <typename T>
struct ModeValue {
	const char *render_mode;
	// A pointer to a member holds no address of its own, so one constant table serves every
	// record; `_get_hooks` joins it with a shader.
	int T::*field;
	// Kept as an int, which lets values of different enums, such as blend and light modes, stand
	// in one table.
	int value;
};
template <typename T>
struct Flag {
	const char *name;
	bool T::*field;
};

// Several names share a field but carry different values: `blend_sub` stands for `BLEND_MODE_SUB`
// in `blend_mode`. A field that no name reaches keeps what `CanvasItem()` gave it.
static constexpr ModeValue<CanvasItem> CANVAS_ITEM_VALUES[] = {
	{ "blend_add", &CanvasItem::blend_mode, CanvasItem::BLEND_MODE_ADD },
	{ "blend_mix", &CanvasItem::blend_mode, CanvasItem::BLEND_MODE_MIX },
	{ "blend_sub", &CanvasItem::blend_mode, CanvasItem::BLEND_MODE_SUB },
	{ "blend_mul", &CanvasItem::blend_mode, CanvasItem::BLEND_MODE_MUL },
	{ "blend_premul_alpha", &CanvasItem::blend_mode, CanvasItem::BLEND_MODE_PREMULTIPLIED_ALPHA },
	{ "blend_disabled", &CanvasItem::blend_mode, CanvasItem::BLEND_MODE_DISABLED },
	{ "unshaded", &CanvasItem::light_mode, CanvasItem::LIGHT_MODE_UNSHADED },
	{ "light_only", &CanvasItem::light_mode, CanvasItem::LIGHT_MODE_LIGHT_ONLY },
};
// Different names may lead to one flag: `SCREEN_UV` and `SCREEN_PIXEL_SIZE` both stand for
// `uses_screen_uv`.
static constexpr Flag<CanvasItem> CANVAS_ITEM_USES[] = {
	{ "SCREEN_UV", &CanvasItem::uses_screen_uv },
	{ "SCREEN_PIXEL_SIZE", &CanvasItem::uses_screen_uv },
	{ "SCREEN_TEXTURE", &CanvasItem::uses_screen_texture },
	{ "TIME", &CanvasItem::uses_time },
	{ "MODULATE", &CanvasItem::uses_modulate },
	{ "COLOR", &CanvasItem::uses_color },
	{ "VERTEX", &CanvasItem::uses_vertex },
	{ "UV", &CanvasItem::uses_uv },
	{ "WORLD_MATRIX", &CanvasItem::uses_world_matrix },
	{ "EXTRA_MATRIX", &CanvasItem::uses_extra_matrix },
	{ "PROJECTION_MATRIX", &CanvasItem::uses_projection_matrix },
	{ "INSTANCE_CUSTOM", &CanvasItem::uses_instance_custom },
};

static constexpr ModeValue<Spatial> SPATIAL_VALUES[] = {
	{ "blend_add", &Spatial::blend_mode, Spatial::BLEND_MODE_ADD },
	{ "blend_mix", &Spatial::blend_mode, Spatial::BLEND_MODE_MIX },
	{ "blend_sub", &Spatial::blend_mode, Spatial::BLEND_MODE_SUB },
	{ "blend_mul", &Spatial::blend_mode, Spatial::BLEND_MODE_MUL },
	{ "depth_draw_opaque", &Spatial::depth_draw_mode, Spatial::DEPTH_DRAW_OPAQUE },
	{ "depth_draw_always", &Spatial::depth_draw_mode, Spatial::DEPTH_DRAW_ALWAYS },
	{ "depth_draw_never", &Spatial::depth_draw_mode, Spatial::DEPTH_DRAW_NEVER },
	{ "depth_draw_alpha_prepass", &Spatial::depth_draw_mode, Spatial::DEPTH_DRAW_ALPHA_PREPASS },
	{ "cull_front", &Spatial::cull_mode, Spatial::CULL_MODE_FRONT },
	{ "cull_back", &Spatial::cull_mode, Spatial::CULL_MODE_BACK },
	{ "cull_disabled", &Spatial::cull_mode, Spatial::CULL_MODE_DISABLED },
};
// Unlike the table above, these render modes don't choose among values: each has a flag of its
// own.
static constexpr Flag<Spatial> SPATIAL_MODES[] = {
	{ "unshaded", &Spatial::unshaded },
	{ "depth_test_disable", &Spatial::depth_test_disabled },
	{ "vertex_lighting", &Spatial::vertex_lighting },
	{ "world_vertex_coords", &Spatial::world_vertex_coords },
	{ "ensure_correct_normals", &Spatial::ensure_correct_normals },
};
// `NORMALMAP` counts as a use of tangents, because a normal map is given in tangent space.
static constexpr Flag<Spatial> SPATIAL_USES[] = {
	{ "ALPHA", &Spatial::uses_alpha },
	{ "ALPHA_SCISSOR", &Spatial::uses_alpha_scissor },
	{ "SSS_STRENGTH", &Spatial::uses_sss },
	{ "DISCARD", &Spatial::uses_discard },
	{ "SCREEN_TEXTURE", &Spatial::uses_screen_texture },
	{ "DEPTH_TEXTURE", &Spatial::uses_depth_texture },
	{ "TIME", &Spatial::uses_time },
	{ "TANGENT", &Spatial::uses_tangent },
	{ "NORMALMAP", &Spatial::uses_tangent },
	{ "INSTANCE_ID", &Spatial::tells_instances_apart },
};
static constexpr Flag<Spatial> SPATIAL_WRITES[] = {
	{ "MODELVIEW_MATRIX", &Spatial::writes_modelview_or_projection },
	{ "PROJECTION_MATRIX", &Spatial::writes_modelview_or_projection },
	{ "VERTEX", &Spatial::writes_vertex },
	{ "POSITION", &Spatial::writes_vertex },
	{ "DEPTH", &Spatial::writes_depth },
};

// The hooks hold raw addresses inside `p_shader`, so it must stay where it is until compilation
// ends. A particle shader gets no more than the target for its uniforms.
static ShaderCompiler::CompileHooks _get_hooks(Shader *p_shader) {
	ShaderCompiler::CompileHooks hooks;
	hooks.uniforms_out = &p_shader->uniforms;
	if (p_shader->mode == VisualServer::SHADER_CANVAS_ITEM) {
		for (const auto &[name, field, value] : CANVAS_ITEM_VALUES) {
			hooks.mode_value_targets[name] = { &(p_shader->canvas_item.*field), value };
		}
		for (const auto &[name, field] : CANVAS_ITEM_USES) {
			hooks.usage_flag_targets[name] = &(p_shader->canvas_item.*field);
		}
		// `UV` is in the table of uses as well; reading and writing it are told apart by two
		// fields.
		hooks.write_flag_targets["UV"] = &p_shader->canvas_item.writes_uv;
	} else if (p_shader->mode == VisualServer::SHADER_SPATIAL) {
		for (const auto &[name, field, value] : SPATIAL_VALUES) {
			hooks.mode_value_targets[name] = { &(p_shader->spatial.*field), value };
		}
		for (const auto &[name, field] : SPATIAL_MODES) {
			hooks.mode_flag_targets[name] = &(p_shader->spatial.*field);
		}
		for (const auto &[name, field] : SPATIAL_USES) {
			hooks.usage_flag_targets[name] = &(p_shader->spatial.*field);
		}
		for (const auto &[name, field] : SPATIAL_WRITES) {
			hooks.write_flag_targets[name] = &(p_shader->spatial.*field);
		}
	}
	return hooks;
}

// Needs the usage flags that compilation fills in, so it comes after that. A shader that reads
// `COLOR` and `WORLD_MATRIX` gets `BATCH_NO_COLOR_BAKING | BATCH_NO_ITEM_JOINING`; one that reads
// only `TIME` gets 0.
static uint32_t _get_batch_flags(const CanvasItem &p_item) {
	uint32_t flags = 0;
	if (p_item.uses_color || p_item.uses_modulate) {
		flags |= Shader::BATCH_NO_COLOR_BAKING;
	}
	if (p_item.uses_vertex) {
		flags |= Shader::BATCH_NO_VERTEX_BAKING;
	}
	if (p_item.uses_world_matrix || p_item.uses_extra_matrix || p_item.uses_projection_matrix || p_item.uses_instance_custom) {
		flags |= Shader::BATCH_NO_ITEM_JOINING;
	}
	return flags;
}

// Gives 0 when the mode has no program, and a `custom_code_id` of 0 is what the other methods take
// as nothing to free.
uint32_t RasterizerStorageGLES::_create_custom_code(VisualServer::ShaderMode p_mode) {
	ShaderGLES *program = programs[p_mode];
	return program ? program->create_custom_shader() : 0;
}

void RasterizerStorageGLES::_set_custom_code(const Shader *p_shader, const ShaderCompiler::GeneratedShader &p_code) {
	if (ShaderGLES *program = programs[p_shader->mode]) {
		Vector<ShaderGLES::ValueUniform> values;
		// The three lists run in parallel, one entry of each for a value, so the other two must be
		// at least as long as the names.
		for (int i = 0; i < p_code.value_names.size(); ++i) {
			values.push_back({ p_code.value_names[i], p_code.value_types[i], p_code.material_offsets[i] });
		}
		program->set_custom_shader_code(p_shader->custom_code_id, p_code.vertex_body, p_code.vertex_globals, p_code.fragment_body,
				p_code.light_body, p_code.fragment_globals, p_code.material_members, p_code.sampler_names, p_code.define_lines, values);
	}
}

// The mode is passed separately because an id belongs to the program that made it, and the
// shader's own mode may have changed since.
void RasterizerStorageGLES::_free_custom_code(VisualServer::ShaderMode p_mode, uint32_t p_id) {
	if (ShaderGLES *program = programs[p_mode]) {
		program->free_custom_shader(p_id);
	}
}

void RasterizerStorageGLES::_shader_changed(RasterizerStorageMemory::Shader *p_shader) {
	RasterizerStorageMemory::_shader_changed(p_shader);
	_queue(_shader_dirty_list, static_cast<Shader *>(p_shader));
}

// A shader that isn't queued returns at once with its compiled state untouched, so asking twice
// costs nothing.
void RasterizerStorageGLES::_update_shader(RasterizerStorageMemory::Shader *p_shader) {
	Shader *shader = static_cast<Shader *>(p_shader);
	if (!shader->dirty_item.in_list()) {
		return;
	}
	// Taken off before any return below, or the loop in `update_dirty_resources` would meet the
	// same shader forever.
	_shader_dirty_list.remove(&shader->dirty_item);
	shader->is_dirty = false;
	// Stays false until the very end, so empty code and failed compilation both leave the shader
	// invalid and without a uniform block.
	shader->valid = false;
	shader->material_block_size = 0;
	shader->uniforms.clear();
	// A renderer without a program for particles leaves them out.
	if (shader->code.empty() || (shader->mode == VisualServer::SHADER_PARTICLES && !programs[shader->mode])) {
		return;
	}
	// Modes and flags of the old code are reset first, so that names which the new code no longer
	// has don't linger.
	shader->canvas_item = CanvasItem();
	shader->spatial = Spatial();
	ShaderCompiler::GeneratedShader generated;
	if (_get_compiler().compile_shader(shader->mode, shader->code, _get_hooks(shader), String(), generated) != OK) {
		return;
	}

	for (const String &define : custom_defines[shader->mode]) {
		// A preprocessor directive ends with its line, hence the line break after each define.
		generated.define_lines.push_back((define + "\n").utf8());
	}
	// The mode may have changed, say from spatial to canvas item. The old id means nothing to the
	// new program, so it is freed where it was made and a new one is asked for. With the same mode
	// the id is reused.
	if (shader->custom_code_id && shader->custom_code_mode != shader->mode) {
		_free_custom_code(shader->custom_code_mode, shader->custom_code_id);
		shader->custom_code_id = 0;
	}
	if (!shader->custom_code_id) {
		shader->custom_code_mode = shader->mode;
		shader->custom_code_id = _create_custom_code(shader->mode);
	}
	_set_custom_code(shader, generated);

	shader->material_block_size = generated.material_block_size;
	shader->material_offsets = generated.material_offsets;
	shader->sampler_types = generated.sampler_types;
	shader->sampler_hints = generated.sampler_hints;
	shader->vertex_uniforms = generated.vertex_uniforms;
	shader->vertex_uses_time = generated.vertex_uses_time;
	shader->fragment_uses_time = generated.fragment_uses_time;
	// Adds to what the `INSTANCE_ID` hook may have set, so a plain assignment would lose that.
	shader->spatial.tells_instances_apart |= generated.fragment_uses_world_matrix;
	shader->canvas_item.batch_flags = _get_batch_flags(shader->canvas_item);
	shader->valid = true;
	++shader->version;
	// Materials place their uniforms by this shader's offsets, which may have moved, so their
	// blocks have to be written again.
	for (SelfList<Material> *item = shader->materials.first(); item; item = item->next()) {
		item->self()->has_new_shadows = true;
		_queue(_material_dirty_list, item->self());
	}
}

void RasterizerStorageGLES::_forget(const RID &p_rid) {
	if (render_target_owner.owns(p_rid)) {
		RenderTarget *rt = get_render_target(p_rid);
		if (frame.current_rt == rt) {
			// Otherwise the frame would keep a pointer to a target that is gone.
			frame.current_rt = nullptr;
			frame.clear_request = false;
		}
		_clear_external(rt);
	} else if (shader_owner.owns(p_rid)) {
		Shader *shader = get_shader(p_rid);
		if (shader->custom_code_id) {
			_free_custom_code(shader->custom_code_mode, shader->custom_code_id);
		}
		// Takes the first item anew each time and relies on `_material_changed` to remove it from
		// the list; without that the loop wouldn't end.
		while (SelfList<Material> *item = shader->materials.first()) {
			item->self()->shader = RID();
			_material_changed(item->self(), StringName());
		}
	} else if (material_owner.owns(p_rid)) {
		Material *material = get_material(p_rid);
		material->shader = RID();
		_material_changed(material, StringName());
		// Done at once, since the material won't be there any more when the queue is next worked
		// through.
		_update_material(material);
	}
	// Comes last, because the lookups above still need the record.
	RasterizerStorageMemory::_forget(p_rid);
}

void RasterizerStorageGLES::update_dirty_resources() {
	while (SelfList<Texture> *item = _texture_dirty_list.first()) {
		_texture_dirty_list.remove(item);
		// Tested again here, since an image with mipmaps of its own may have been uploaded after
		// the texture was queued.
		if (item->self()->has_made_mipmaps) {
			_bind(item->self());
			_generate_mipmaps(item->self());
		}
	}
	while (SelfList<Shader> *item = _shader_dirty_list.first()) {
		_update_shader(item->self());
	}
	while (SelfList<Material> *item = _material_dirty_list.first()) {
		_update_material(item->self());
	}
	RasterizerStorageMemory::update_dirty_resources();
}
