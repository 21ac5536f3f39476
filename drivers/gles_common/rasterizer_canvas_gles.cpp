// The state that items need. What draws them is in rasterizer_canvas_gles_commands.cpp.
#include "drivers/gles_common/rasterizer_canvas_gles.h"

#include "core/engine/project_settings.h"

using CanvasItem = RasterizerStorageGLES::Shader::CanvasItem;

// Both bases work on the same storage. The buffers and vertex arrays get their names later, in
// `initialize()`.
RasterizerCanvasGLES::RasterizerCanvasGLES(RasterizerStorageGLES *p_storage) :
		RasterizerCanvasBaseGLES(p_storage), RasterizerCanvasBatcher(p_storage) {}

// What went wrong before makes the rest of a renderer's start worthless.
static void _check_gl_error() { FAIL_AS("FATAL: Condition \"e != 0\" is true.", gl::GetError() != GL_NO_ERROR); }

// Reads the settings, then makes what batches share: an index buffer that never changes, a vertex
// buffer that is filled later, and a vertex array for each vertex format. Without batching it
// stops after the settings.
void RasterizerCanvasGLES::initialize() {
	// An error still pending here comes from earlier work. Checked first, it can't be taken for
	// one of the calls below.
	_check_gl_error();
	RasterizerCanvasBaseGLES::initialize();
	load_batching_settings();
	const auto get = [](const char *p_name) -> Variant { return ProjectSettings::get_singleton()->get(p_name); };
	// Off whenever batching is on, so `_draw_rect()` takes the way over four vertices only in a
	// renderer that doesn't batch.
	use_nvidia_rect_workaround = !use_batching && get("rendering/2d/options/use_nvidia_rect_flicker_workaround");
	// Only the value 1 turns this off; any other number keeps it on.
	sends_null = int(get("rendering/2d/opengl/batching_send_null")) != 1;
	batch_usage = int(get("rendering/2d/opengl/batching_stream")) == 2 ? GL_STREAM_DRAW : GL_DYNAMIC_DRAW;
	if (scales_ninepatches) {
		state.canvas_shader.custom_defines.push_back("#define USE_NINEPATCH_SCALING");
	}
	if (!use_batching) {
		return;
	}

	// Six indices for the four corners of each quad: quad 0 gives 0, 1, 2, 0, 2, 3 and quad 1
	// gives 4, 5, 6, 4, 6, 7. They have 16 bits, so `max_quads` may be at most 16384, whose last
	// corner is 65535.
	LocalVector<uint16_t> indices;
	indices.reserve(batch_state.max_quads * 6);
	for (uint32_t quad = 0; quad < batch_state.max_quads; ++quad) {
		for (const int corner : { 0, 1, 2, 0, 2, 3 }) {
			indices.push_back(uint16_t(quad * 4 + corner));
		}
	}
	// `GL_ELEMENT_ARRAY_BUFFER` belongs to the vertex array that is bound; filling the buffer
	// through `GL_ARRAY_BUFFER` leaves those arrays alone.
	gl::BindBuffer(GL_ARRAY_BUFFER, index_buffer.make());
	gl::BufferData(GL_ARRAY_BUFFER, indices.size() * sizeof(uint16_t), indices.ptr(), GL_STATIC_DRAW);

	// Each format keeps the layout of the one before and adds to its end, so one row serves its
	// first format and all later ones. A change to the vertex structs must be repeated here.
	constexpr struct {
		VertexFormat first_format;
		GLuint attribute;
		GLint floats;
		// In bytes. The color starts at 16 and has four floats, so the light angle follows at 32.
		size_t offset;
	} ATTRIBUTES[] = {
		{ VF_PLAIN, ATTRIBUTE_POSITION, 2, 0 },
		{ VF_PLAIN, ATTRIBUTE_UV, 2, 8 },
		{ VF_COLORED, ATTRIBUTE_COLOR, 4, 16 },
		{ VF_LIGHT_ANGLE, ATTRIBUTE_LIGHT_ANGLE, 1, 32 },
		{ VF_MODULATED, ATTRIBUTE_MODULATE, 4, 36 },
		{ VF_LARGE, ATTRIBUTE_TRANSLATION, 2, 52 },
		{ VF_LARGE, ATTRIBUTE_BASIS, 4, 60 },
	};
	// In the order of `VertexFormat` from `VF_PLAIN` on, as the index below is `format -
	// VF_PLAIN`.
	constexpr GLsizei STRIDES[] = { sizeof(PlainVertex), sizeof(ColoredVertex), sizeof(LightAngleVertex), sizeof(ModulatedVertex),
		sizeof(LargeVertex) };
	for (int format = VF_PLAIN; format < VF_MAX; ++format) {
		// The array records the attributes, the buffer they read and the index buffer, so that a
		// draw has only to bind the array.
		gl::BindVertexArray(batch_vertex_arrays[format - VF_PLAIN].make());
		gl::BindBuffer(GL_ARRAY_BUFFER, vertex_buffer.make());
		gl::BindBuffer(GL_ELEMENT_ARRAY_BUFFER, index_buffer);
		for (const auto &[first_format, attribute, floats, offset] : ATTRIBUTES) {
			if (format >= first_format) {
				gl::EnableVertexAttribArray(attribute);
				gl::VertexAttribPointer(
						attribute, floats, GL_FLOAT, GL_FALSE, STRIDES[format - VF_PLAIN], reinterpret_cast<void *>(offset));
			}
		}
	}
	// The array goes first: bound any longer, it would take up the next index buffer that someone
	// binds.
	gl::BindVertexArray(0);
	gl::BindBuffer(GL_ARRAY_BUFFER, 0);
	_check_gl_error();
}

void RasterizerCanvasGLES::_begin_items() {
	gl::Enable(GL_BLEND);
	_bind_canvas_texture(RID(), RID(), true);
}

// Takes back what the last item may have left on, so that whatever is drawn next starts without
// its clip, skeleton or shader.
void RasterizerCanvasGLES::_end_items() {
	_use_clip(nullptr);
	_use_skeleton(RID(), Transform2D());
	_use_distance_field(false);
	state.canvas_shader.set_custom_shader(0);
}

void RasterizerCanvasGLES::_use_distance_field(bool p_use) {
	state.canvas_shader.set_conditional(CanvasShaderGLES::USE_DISTANCE_FIELD, p_use);
}

// Null stands for no clip and turns the scissor test off.
void RasterizerCanvasGLES::_use_clip(const Item *p_owner) {
	if (p_owner) {
		_use_scissor(p_owner->final_clip_rect);
	} else {
		gl::Disable(GL_SCISSOR_TEST);
	}
}

void RasterizerCanvasGLES::_use_scissor(const Rect2 &p_rect) {
	const Rect2 rect = _get_target_rect(p_rect);
	gl::Enable(GL_SCISSOR_TEST);
	// OpenGL refuses a negative width or height with an error and would keep the former scissor.
	// An empty rectangle lets nothing through.
	const int width = MAX(storage->to_pixel(rect.size.x), 0);
	const int height = MAX(storage->to_pixel(rect.size.y), 0);
	gl::Scissor(storage->to_pixel(rect.position.x), storage->to_pixel(rect.position.y), width, height);
}

// An invalid RID, or one that the storage has no skeleton for, turns skinning off.
// `_draw_command_polygon()` reads `using_skeleton` to decide whether bones are passed on.
void RasterizerCanvasGLES::_use_skeleton(const RID &p_skeleton, const Transform2D &p_transform) {
	const RasterizerStorageGLES::Skeleton *skeleton = p_skeleton.is_valid() ? storage->get_skeleton(p_skeleton) : nullptr;
	state.using_skeleton = skeleton != nullptr;
	state.canvas_shader.set_conditional(CanvasShaderGLES::USE_SKELETON, state.using_skeleton);
	if (!skeleton) {
		return;
	}
	const Transform2D transform = p_transform * skeleton->base_transform_2d;
	// A transform with a determinant of 0 has no inverse; the identity takes its place.
	const Transform2D inverse = transform.basis_determinant() != 0 ? transform.affine_inverse() : Transform2D();
	_set_uniform(CanvasShaderGLES::SKELETON_TRANSFORM, state.skeleton_transform, transform);
	_set_uniform(CanvasShaderGLES::SKELETON_TRANSFORM_INVERSE, state.skeleton_transform_inverse, inverse);
	_set_uniform(CanvasShaderGLES::SKELETON_TEXTURE_SIZE, state.skeleton_texture_size, Vector2(256, MAX(skeleton->texture_height, 1)));
	// Counted from the end, the skeleton takes the fourth unit and `_use_light()` the last two.
	// With 16 units that makes 12 for the skeleton, 14 for the shadow and 15 for the light.
	gl::ActiveTexture(GL_TEXTURE0 + storage->config.max_texture_image_units - 4);
	gl::BindTexture(GL_TEXTURE_2D, skeleton->texture);
	gl::ActiveTexture(GL_TEXTURE0);
}

// A shader that is null or not valid means the default one, with no material. With a valid shader
// `p_material` must not be null, as it is read without a check.
void RasterizerCanvasGLES::_use_material(const Material *p_material, const Shader *p_shader) {
	state.canvas_shader.set_custom_shader(p_shader && p_shader->valid ? p_shader->custom_code_id : 0);
	state.material = p_shader && p_shader->valid ? p_material : nullptr;
	state.has_new_values = true;
	if (p_shader && p_shader->valid) {
		if (p_material->uniform_buffer) {
			gl::BindBufferBase(GL_UNIFORM_BUFFER, BLOCK_MATERIAL, p_material->uniform_buffer);
		}
		storage->bind_material_textures(p_material, p_shader, MATERIAL_TEXTURE_UNIT, true);
	}
}

void RasterizerCanvasGLES::_use_blend_mode(int p_mode) {
	// Indexed by the blend mode, so the rows must keep the order of its values.
	constexpr struct {
		GLenum equation;
		GLenum source;
		GLenum destination;
		// Of transparent targets. Opaque ones keep their alpha.
		GLenum alpha_source;
		GLenum alpha_destination;
	} MODES[] = {
		{ GL_FUNC_ADD, GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA, GL_ONE, GL_ONE_MINUS_SRC_ALPHA },
		{ GL_FUNC_ADD, GL_SRC_ALPHA, GL_ONE, GL_SRC_ALPHA, GL_ONE },
		{ GL_FUNC_REVERSE_SUBTRACT, GL_SRC_ALPHA, GL_ONE, GL_SRC_ALPHA, GL_ONE },
		{ GL_FUNC_ADD, GL_DST_COLOR, GL_ZERO, GL_DST_ALPHA, GL_ZERO },
		{ GL_FUNC_ADD, GL_ONE, GL_ONE_MINUS_SRC_ALPHA, GL_ONE, GL_ONE_MINUS_SRC_ALPHA },
	};
	// Has no row in `MODES`, so it must be dealt with before the lookup.
	if (p_mode == CanvasItem::BLEND_MODE_DISABLED) {
		gl::Disable(GL_BLEND);
		return;
	}
	const auto &[equation, source, destination, alpha_source, alpha_destination] = MODES[p_mode];
	// An item before this one may have turned blending off.
	gl::Enable(GL_BLEND);
	gl::BlendEquation(equation);
	if (_is_target_transparent()) {
		// With the first row, an alpha of 0.5 drawn over 0.5 gives 0.5 + 0.5 * (1 - 0.5) = 0.75.
		gl::BlendFuncSeparate(source, destination, alpha_source, alpha_destination);
	} else {
		// Alpha becomes 0 * source + 1 * destination. That keeps the target's alpha with the
		// reversed subtraction too, which takes 0 away from it.
		gl::BlendFuncSeparate(source, destination, GL_ZERO, GL_ONE);
	}
}

void RasterizerCanvasGLES::_use_transform(const Transform2D &p_transform, const Color &p_modulate) {
	_set_final_transform(p_transform);
	_set_modulate(p_modulate);
}

// Indexed by a light's `shadow_filter`; the loop in `_set_shadow_filter()` counts on six entries.
static constexpr CanvasShaderGLES::Conditional SHADOW_FILTERS[] = {
	CanvasShaderGLES::SHADOW_FILTER_NEAREST,
	CanvasShaderGLES::SHADOW_FILTER_PCF3,
	CanvasShaderGLES::SHADOW_FILTER_PCF5,
	CanvasShaderGLES::SHADOW_FILTER_PCF7,
	CanvasShaderGLES::SHADOW_FILTER_PCF9,
	CanvasShaderGLES::SHADOW_FILTER_PCF13,
};

// Null for none.
void RasterizerCanvasGLES::_set_shadow_filter(const Light *p_light) {
	CanvasShaderGLES &shader = state.canvas_shader;
	shader.set_conditional(CanvasShaderGLES::USE_SHADOWS, p_light != nullptr);
	shader.set_conditional(CanvasShaderGLES::SHADOW_USE_GRADIENT, p_light && p_light->shadow_gradient_length > 0);
	// Goes through all six, so the filter of the light before is turned off as this one's is
	// turned on.
	for (int i = 0; i < 6; ++i) {
		shader.set_conditional(SHADOW_FILTERS[i], p_light && p_light->shadow_filter == i);
	}
}

// `p_light` must not be null. Blending is touched only for a new mode, so the first light after an
// item's own blending has to come with `p_is_new_mode`.
void RasterizerCanvasGLES::_use_light(const Light *p_light, bool p_has_shadow, bool p_is_new_mode) {
	if (p_is_new_mode) {
		const bool is_added = p_light->mode == VisualServer::CANVAS_LIGHT_MODE_ADD || p_light->mode == VisualServer::CANVAS_LIGHT_MODE_SUB;
		gl::Enable(GL_BLEND);
		gl::BlendEquation(p_light->mode == VisualServer::CANVAS_LIGHT_MODE_SUB ? GL_FUNC_REVERSE_SUBTRACT : GL_FUNC_ADD);
		// A light of 0.5 with alpha 0.5 on a target of 0.6 gives 0.25 + 0.6 = 0.85 when added, 0.6
		// - 0.25 = 0.35 when subtracted, and 0.25 + 0.3 = 0.55 in the other modes.
		gl::BlendFunc(GL_SRC_ALPHA, is_added ? GL_ONE : GL_ONE_MINUS_SRC_ALPHA);
	}
	// If the storage doesn't know the shadow buffer, the light is drawn as one without shadows.
	const RasterizerStorageGLES::CanvasLightShadow *shadow =
			p_has_shadow ? storage->get_canvas_light_shadow(p_light->shadow_buffer) : nullptr;
	state.canvas_shader.set_conditional(CanvasShaderGLES::USE_LIGHTING, true);
	_set_shadow_filter(shadow ? p_light : nullptr);
	if (const LightInternal *li = light_internal_owner.getornull(p_light->light_internal)) {
		state.light = li;
		state.has_new_values = true;
		if (storage->config.has_uniform_blocks) {
			gl::BindBufferBase(GL_UNIFORM_BUFFER, BLOCK_LIGHT, li->ubo);
		}
	}
	const GLuint last_unit = GL_TEXTURE0 + storage->config.max_texture_image_units - 1;
	if (shadow) {
		gl::ActiveTexture(last_unit - 1);
		gl::BindTexture(GL_TEXTURE_2D, shadow->distance);
	}
	// Made active ahead of the branches, since the white texture is bound to whichever unit is
	// active.
	gl::ActiveTexture(last_unit);
	Texture *texture = static_cast<Texture *>(storage->get_canvas_texture(p_light->texture));
	if (texture && texture->tex_id != 0 && texture->target == GL_TEXTURE_2D) {
		_bind_texture_to_draw(texture, storage->config.max_texture_image_units - 1);
	} else {
		gl::BindTexture(GL_TEXTURE_2D, storage->resources.white_tex);
	}
	gl::ActiveTexture(GL_TEXTURE0);
}

// Blending stays as the last light has set it.
void RasterizerCanvasGLES::_end_lights() {
	state.canvas_shader.set_conditional(CanvasShaderGLES::USE_LIGHTING, false);
	_set_shadow_filter(nullptr);
}
