/*
 * Draws the 2D canvas with OpenGL: textured rectangles from a fixed unit quad, other shapes from
 * vertices streamed into shared buffers, and the shadow buffers of 2D lights. `initialize` makes
 * the buffers and shaders that the rest relies on. `canvas_begin` brings context, shader and
 * `state` to a known start, and `canvas_end` unbinds what the canvas used. In between, `state`
 * remembers textures, vertex mode and uniform values, so what is bound past it has to be bound
 * again by force. Canvas, material and light values reach the shader in uniform blocks, or one by
 * one where the context has none.
 */
#include "drivers/gles_common/rasterizer_canvas_base_gles.h"

#include "core/engine/os.h"
#include "core/engine/project_settings.h"
#include "servers/visual/delete_records.h"
#include "servers/visual/visual_server_globals.h"

static constexpr GLsizei FLOAT_SIZE = sizeof(float);

// With a buffer bound, OpenGL reads its pointer arguments as byte offsets into that buffer.
static const void *_offset(size_t p_bytes) { return reinterpret_cast<const void *>(p_bytes); }

// The attribute is stored in the bound vertex array and reads from the bound GL_ARRAY_BUFFER, so
// both must be bound before. Stride and offset are in bytes.
static void _set_attribute(GLuint p_attribute, GLint p_floats, GLsizei p_stride, size_t p_offset) {
	gl::EnableVertexAttribArray(p_attribute);
	gl::VertexAttribPointer(p_attribute, p_floats, GL_FLOAT, GL_FALSE, p_stride, _offset(p_offset));
}

// The setting is in kilobytes, the result in bytes: 128 gives 131072. A setting of 0 still gives
// 2048 bytes, and the upper bound of 1 << 20 gives 1 GiB, which fits in 32 bits.
static uint32_t _read_buffer_size(const char *p_setting) {
	const int size = global_def_hidden(p_setting, 2, 128, true);
	ProjectSettings::get_singleton()->set_custom_property_info(
			p_setting, PropertyInfo(Variant::INT, p_setting, PROPERTY_HINT_RANGE, "0,256,1,or_greater"));
	return CLAMP(size, 2, 1 << 20) * 1024;
}

void RasterizerCanvasBaseGLES::initialize() {
	// 0 stands for on, too.
	const int stream = ProjectSettings::get_singleton()->get("rendering/2d/opengl/legacy_stream");
	buffer_upload_usage = stream == 1 ? GL_DYNAMIC_DRAW : GL_STREAM_DRAW;

	// The corners of the unit square in the order of a triangle fan. Rectangles and the lens pass
	// share it and get their place from uniforms.
	constexpr float QUAD[] = { 0, 0, 0, 1, 1, 1, 1, 0 };
	gl::BindVertexArray(data.canvas_quad_array.make());
	gl::BindBuffer(GL_ARRAY_BUFFER, data.canvas_quad_vertices.make());
	gl::BufferData(GL_ARRAY_BUFFER, sizeof(QUAD), QUAD, GL_STATIC_DRAW);
	_set_attribute(ATTRIBUTE_POSITION, 2, 2 * FLOAT_SIZE, 0);

	// Each corner is x, y, u, v. The square lies around the origin, from -0.5 to 0.5, while its
	// texture runs from 0 to 1.
	constexpr float PARTICLE[] = { -0.5, -0.5, 0, 0, -0.5, 0.5, 0, 1, 0.5, 0.5, 1, 1, 0.5, -0.5, 1, 0 };
	gl::BindVertexArray(data.particle_quad_array.make());
	gl::BindBuffer(GL_ARRAY_BUFFER, data.particle_quad_vertices.make());
	gl::BufferData(GL_ARRAY_BUFFER, sizeof(PARTICLE), PARTICLE, GL_STATIC_DRAW);
	_set_attribute(ATTRIBUTE_POSITION, 2, 4 * FLOAT_SIZE, 0);
	_set_attribute(ATTRIBUTE_UV, 2, 4 * FLOAT_SIZE, 2 * FLOAT_SIZE);

	data.polygon_buffer.target = GL_ARRAY_BUFFER;
	data.polygon_buffer.size = _read_buffer_size("rendering/limits/buffers/canvas_polygon_buffer_size_kb");
	data.polygon_index_buffer.target = GL_ELEMENT_ARRAY_BUFFER;
	data.polygon_index_buffer.size = _read_buffer_size("rendering/limits/buffers/canvas_polygon_index_buffer_size_kb");
	gl::BindVertexArray(0);
	// The index buffer is filled through GL_ARRAY_BUFFER as well: a buffer can be used with either
	// target later, and no vertex array's index binding is touched this way.
	for (StreamBuffer *buffer : { &data.polygon_buffer, &data.polygon_index_buffer }) {
		gl::BindBuffer(GL_ARRAY_BUFFER, buffer->buffer.make());
		gl::BufferData(GL_ARRAY_BUFFER, buffer->size, nullptr, GL_DYNAMIC_DRAW);
	}
	gl::BindBuffer(GL_ARRAY_BUFFER, data.polygon_buffer.buffer);
	// One vertex array for each mix of optional attributes: bit 1 is colour, 2 is UV, 4 is light
	// angle. Layout 7 has 2 + 4 + 2 + 1 floats, so a stride of 36 bytes with colour at 8, UV at 24
	// and angle at 32. `_draw_primitive` picks by the same bits and must write its floats in the
	// same order.
	for (int layout = 0; layout < 8; ++layout) {
		const int colors = layout & 1 ? 4 : 0;
		const int uvs = layout & 2 ? 2 : 0;
		const int angles = layout & 4 ? 1 : 0;
		const GLsizei stride = (2 + colors + uvs + angles) * FLOAT_SIZE;
		gl::BindVertexArray(data.polygon_buffer_quad_arrays[layout].make());
		_set_attribute(ATTRIBUTE_POSITION, 2, stride, 0);
		if (colors) {
			_set_attribute(ATTRIBUTE_COLOR, colors, stride, 2 * FLOAT_SIZE);
		}
		if (uvs) {
			_set_attribute(ATTRIBUTE_UV, uvs, stride, (2 + colors) * FLOAT_SIZE);
		}
		if (angles) {
			_set_attribute(ATTRIBUTE_LIGHT_ANGLE, angles, stride, (2 + colors + uvs) * FLOAT_SIZE);
		}
	}
	// Gets no attributes here: `_draw_generic` sets them for each draw, as its arrays lie one
	// behind the other at changing offsets.
	data.polygon_buffer_pointer_array.make();
	gl::BindVertexArray(0);
	gl::BindBuffer(GL_ARRAY_BUFFER, 0);

	// Holds the projection and the time. Without uniform blocks `_send_values` sends these as
	// plain uniforms.
	if (storage->config.has_uniform_blocks) {
		state.canvas_item_ubo.make();
	}
	state.canvas_shader.init();
	state.canvas_shader.set_base_material_tex_index(MATERIAL_TEXTURE_UNIT);
	storage->programs[VisualServer::SHADER_CANVAS_ITEM] = &state.canvas_shader;
	state.canvas_shadow_shader.init();
	state.lens_shader.init();
	state.canvas_shader.set_conditional(CanvasShaderGLES::USE_RGBA_SHADOWS, storage->config.use_rgba_2d_shadows);
	state.canvas_shadow_shader.set_conditional(CanvasShadowShaderGLES::USE_RGBA_SHADOWS, storage->config.use_rgba_2d_shadows);
	state.canvas_shader.set_conditional(
			CanvasShaderGLES::USE_PIXEL_SNAP, bool(global_def("rendering/2d/snapping/use_gpu_pixel_snap", false)));
}

RasterizerCanvasBaseGLES::~RasterizerCanvasBaseGLES() {
	// The table holds the address of a shader that ends with this object, so the entry has to go.
	storage->programs[VisualServer::SHADER_CANVAS_ITEM] = nullptr;
	delete_records(light_internal_owner);
}

// In pixels. Without a render target the window is drawn to, so its size counts.
Vector2 RasterizerCanvasBaseGLES::_get_target_size() const {
	const RenderTarget *rt = storage->frame.current_rt;
	return rt ? Vector2(rt->width, rt->height) : OS::get_singleton()->get_window_size();
}

// Turns a rectangle counted from the top into OpenGL's, which counts from the bottom. In a target
// 600 high, y 100 with height 50 becomes 600 - 150 = 450. A target with the VFLIP flag is stored
// the other way up and keeps y as it is.
Rect2 RasterizerCanvasBaseGLES::_get_target_rect(const Rect2 &p_rect) const {
	const RenderTarget *rt = storage->frame.current_rt;
	Rect2 rect = p_rect;
	if (!rt || !rt->flags[RasterizerStorage::RENDER_TARGET_VFLIP]) {
		rect.position.y = _get_target_size().y - p_rect.get_end().y;
	}
	return rect;
}

void RasterizerCanvasBaseGLES::canvas_begin() {
	RasterizerStorageGLES::Frame &frame = storage->frame;
	// A requested clear waits until the first canvas is drawn to the target, and happens once.
	if (frame.current_rt && frame.clear_request) {
		const Color &color = frame.clear_request_color;
		// Clearing obeys the scissor and the colour mask, so both are opened first. Alpha has to
		// be written here even for an opaque target, which gets 1.
		gl::Disable(GL_SCISSOR_TEST);
		storage->select_target(frame.current_rt);
		gl::ColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);
		gl::ClearColor(color.r, color.g, color.b, _is_target_transparent() ? color.a : 1);
		gl::Clear(GL_COLOR_BUFFER_BIT);
		frame.clear_request = false;
	}
	// After the clear, because this closes the mask for alpha again on opaque targets.
	reset_canvas();

	CanvasShaderGLES &shader = state.canvas_shader;
	// Has to agree with the conditionals set below: `_set_texture_rect_mode` changes them only
	// when the wanted mode differs from this one.
	state.vertex_mode = VertexMode();
	state.vertex_mode.texture_rect = true;
	// Conditionals stay set in the shader from one canvas to the next, so what lights, skeletons
	// or nine-patches left on is turned off.
	for (const CanvasShaderGLES::Conditional conditional : { CanvasShaderGLES::USE_LIGHTING, CanvasShaderGLES::USE_SHADOWS,
				 CanvasShaderGLES::SHADOW_FILTER_NEAREST, CanvasShaderGLES::SHADOW_FILTER_PCF3, CanvasShaderGLES::SHADOW_FILTER_PCF5,
				 CanvasShaderGLES::SHADOW_FILTER_PCF7, CanvasShaderGLES::SHADOW_FILTER_PCF9, CanvasShaderGLES::SHADOW_FILTER_PCF13,
				 CanvasShaderGLES::USE_DISTANCE_FIELD, CanvasShaderGLES::USE_NINEPATCH, CanvasShaderGLES::USE_ATTRIB_LIGHT_ANGLE,
				 CanvasShaderGLES::USE_ATTRIB_MODULATE, CanvasShaderGLES::USE_ATTRIB_LARGE_VERTEX, CanvasShaderGLES::USE_SKELETON }) {
		shader.set_conditional(conditional, false);
	}
	shader.set_conditional(CanvasShaderGLES::USE_TEXTURE_RECT, true);
	shader.set_custom_shader(0);
	_set_modulate(Color(1, 1, 1, 1));
	_set_final_transform(Transform2D());
	_set_extra_matrix(Transform2D());
	state.using_skeleton = false;
	state.material = nullptr;
	state.light = nullptr;
	if (storage->config.has_uniform_blocks) {
		gl::BindBufferBase(GL_UNIFORM_BUFFER, BLOCK_CANVAS_ITEM, state.canvas_item_ubo);
	}
}

// Leaves no vertex array and no canvas block bound, and lets alpha be written again, for whatever
// draws next.
void RasterizerCanvasBaseGLES::canvas_end() {
	gl::BindVertexArray(0);
	if (storage->config.has_uniform_blocks) {
		gl::BindBufferBase(GL_UNIFORM_BUFFER, BLOCK_CANVAS_ITEM, 0);
	}
	gl::ColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);
	_set_color(Color(1, 1, 1, 1));
	state.vertex_mode = VertexMode();
}

// Brings the context to what canvas drawing expects: blending on, the tests off, default textures
// on units 0 and 1, and a projection for the current target. The remembered textures are
// forgotten, so the next `_bind_canvas_texture` that names one binds it anew.
void RasterizerCanvasBaseGLES::reset_canvas() {
	const RenderTarget *rt = storage->frame.current_rt;
	const bool is_transparent = _is_target_transparent();
	if (rt) {
		gl::BindFramebuffer(GL_FRAMEBUFFER, rt->fbo);
		// What is opaque stays so, however lights blend.
		gl::ColorMask(GL_TRUE, GL_TRUE, GL_TRUE, is_transparent);
	}
	gl::BindVertexArray(0);
	for (const GLenum capability : { GL_CULL_FACE, GL_DEPTH_TEST, GL_SCISSOR_TEST, GL_DITHER }) {
		gl::Disable(capability);
	}
	gl::Enable(GL_BLEND);
	gl::BlendEquation(GL_FUNC_ADD);
	// On a transparent target alpha has to add up as coverage: 0.5 over 0.5 gives 0.5 + 0.5 * 0.5
	// = 0.75. With GL_SRC_ALPHA as its factor it would stay at 0.5.
	gl::BlendFuncSeparate(
			GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA, is_transparent ? GLenum(GL_ONE) : GLenum(GL_SRC_ALPHA), GL_ONE_MINUS_SRC_ALPHA);
	gl::LineWidth(1);
	gl::BindBuffer(GL_ARRAY_BUFFER, 0);
	// The copy of the screen has a fixed place, third from the last unit: 13 where there are 16.
	// `_copy_texscreen` uses the same one.
	if (const GLuint copy = rt ? storage->get_screen_copy(rt) : 0) {
		gl::ActiveTexture(GL_TEXTURE0 + storage->config.max_texture_image_units - 3);
		gl::BindTexture(GL_TEXTURE_2D, copy);
	}
	state.current_tex = RID();
	state.current_normal = RID();
	state.current_tex_ptr = nullptr;
	// Unit 1 comes before unit 0, so that unit 0 is the active one afterwards. Code that binds a
	// texture directly counts on that.
	gl::ActiveTexture(GL_TEXTURE1);
	gl::BindTexture(GL_TEXTURE_2D, storage->resources.normal_tex);
	gl::ActiveTexture(GL_TEXTURE0);
	gl::BindTexture(GL_TEXTURE_2D, storage->resources.white_tex);
	_set_color(Color(1, 1, 1, 1));

	// From pixels, counted from the top left.
	const Vector2 size = _get_target_size();
	// The sign of the y axis. Normally row 0 belongs at the top, which is +1 in clip space; a
	// target with the VFLIP flag has it at -1.
	const real_t up = rt && rt->flags[RasterizerStorage::RENDER_TARGET_VFLIP] ? 1 : -1;
	CameraMatrix &projection = state.canvas_item_ubo_data.projection_matrix;
	projection = CameraMatrix();
	// The first index is the column. For a target of 800 by 600, x becomes 2x / 800 - 1, so 0
	// gives -1 and 800 gives 1. With `up` at -1, y becomes 1 - 2y / 600, so 0 gives 1 and 600
	// gives -1.
	projection.matrix[0][0] = 2 / size.x;
	projection.matrix[1][1] = up * 2 / size.y;
	projection.matrix[3][0] = -1;
	projection.matrix[3][1] = -up;
	state.canvas_item_ubo_data.time = storage->frame.time[0];
	// Without uniform blocks this makes the next `_set_texture_rect_mode` send the new projection
	// and time, even if the program stays the same.
	state.has_new_values = true;
	if (storage->config.has_uniform_blocks) {
		gl::BindBuffer(GL_UNIFORM_BUFFER, state.canvas_item_ubo);
		gl::BufferData(GL_UNIFORM_BUFFER, sizeof(State::CanvasItemUBO), &state.canvas_item_ubo_data, buffer_upload_usage);
		gl::BindBuffer(GL_UNIFORM_BUFFER, 0);
	}
	state.canvas_texscreen_used = false;
}

// OpenGL keeps uniforms for each program apart. After a change of program the new one knows
// nothing of earlier values, so they are sent again from `state`.
void RasterizerCanvasBaseGLES::_send_uniforms() {
	CanvasShaderGLES &shader = state.canvas_shader;
	shader.set_uniform(CanvasShaderGLES::MODELVIEW_MATRIX, state.final_transform);
	shader.set_uniform(CanvasShaderGLES::EXTRA_MATRIX, state.extra_matrix);
	shader.set_uniform(CanvasShaderGLES::FINAL_MODULATE, state.canvas_item_modulate);
	shader.set_uniform(CanvasShaderGLES::COLOR_TEXPIXEL_SIZE, state.color_texpixel_size);
	shader.set_uniform(CanvasShaderGLES::CLIP_INSET, state.clip_inset);
	shader.set_uniform(CanvasShaderGLES::USE_DEFAULT_NORMAL, state.use_default_normal);
	const Vector2 size = _get_target_size();
	// The size of a pixel as a fraction of the target, 1 / 800 for a width of 800. Without a
	// render target it is 1.
	shader.set_uniform(CanvasShaderGLES::SCREEN_PIXEL_SIZE, storage->frame.current_rt ? Vector2(1, 1) / size : Vector2(1, 1));
	if (state.using_skeleton) {
		shader.set_uniform(CanvasShaderGLES::SKELETON_TRANSFORM, state.skeleton_transform);
		shader.set_uniform(CanvasShaderGLES::SKELETON_TRANSFORM_INVERSE, state.skeleton_transform_inverse);
		shader.set_uniform(CanvasShaderGLES::SKELETON_TEXTURE_SIZE, state.skeleton_texture_size);
	}
}

// Copies the bytes as they are, so CameraMatrix has to hold 16 floats column by column, as
// `_write_matrix` lays them out.
static void _send_matrix(CanvasShaderGLES &r_shader, CanvasShaderGLES::Uniform p_uniform, const float p_matrix[16]) {
	CameraMatrix matrix;
	memcpy(matrix.matrix, p_matrix, sizeof(matrix.matrix));
	r_shader.set_uniform(p_uniform, matrix);
}

// What lies in blocks otherwise.
void RasterizerCanvasBaseGLES::_send_values() {
	CanvasShaderGLES &shader = state.canvas_shader;
	shader.set_uniform(CanvasShaderGLES::PROJECTION_MATRIX, state.canvas_item_ubo_data.projection_matrix);
	shader.set_uniform(CanvasShaderGLES::TIME, state.canvas_item_ubo_data.time);
	if (state.material) {
		shader.send_values(state.material->uniform_block);
	}
	// What follows belongs to a light. Outside a light's pass there is none, and the old values
	// stay unsent.
	if (!state.light) {
		return;
	}
	const LightInternal::UBOData &light = state.light->data;
	_send_matrix(shader, CanvasShaderGLES::LIGHT_MATRIX, light.light_matrix);
	_send_matrix(shader, CanvasShaderGLES::LIGHT_LOCAL_MATRIX, light.light_local_matrix);
	_send_matrix(shader, CanvasShaderGLES::SHADOW_MATRIX, light.shadow_matrix);
	const auto to_color = [](const float p_color[4]) { return Color(p_color[0], p_color[1], p_color[2], p_color[3]); };
	shader.set_uniform(CanvasShaderGLES::LIGHT_SOURCE_COLOR, to_color(light.light_color));
	shader.set_uniform(CanvasShaderGLES::LIGHT_SHADOW_COLOR, to_color(light.light_shadow_color));
	shader.set_uniform(CanvasShaderGLES::SHADOWPIXEL_SIZE, light.shadowpixel_size);
	shader.set_uniform(CanvasShaderGLES::SHADOW_GRADIENT, light.shadow_gradient);
	shader.set_uniform(CanvasShaderGLES::LIGHT_SOURCE_HEIGHT, light.light_height);
	shader.set_uniform(CanvasShaderGLES::LIGHT_OUTSIDE_ALPHA, light.light_outside_alpha);
}

// Chooses the shader variant for the next draw and brings its uniforms up to date. When it returns
// false there is no usable program and the caller must not draw.
bool RasterizerCanvasBaseGLES::_set_texture_rect_mode(const VertexMode &p_mode) {
	// Bound even if the mode stays the same, because the other ways of drawing end with no vertex
	// array bound.
	if (p_mode.texture_rect) {
		gl::BindVertexArray(data.canvas_quad_array);
	}
	if (p_mode != state.vertex_mode) {
		state.vertex_mode = p_mode;
		CanvasShaderGLES &shader = state.canvas_shader;
		// Nine-patches exist only as rectangles, so the flag counts for nothing without
		// `texture_rect`.
		shader.set_conditional(CanvasShaderGLES::USE_NINEPATCH, p_mode.ninepatch && p_mode.texture_rect);
		shader.set_conditional(CanvasShaderGLES::USE_TEXTURE_RECT, p_mode.texture_rect);
		shader.set_conditional(CanvasShaderGLES::USE_ATTRIB_LIGHT_ANGLE, p_mode.light_angle);
		shader.set_conditional(CanvasShaderGLES::USE_ATTRIB_MODULATE, p_mode.modulate);
		shader.set_conditional(CanvasShaderGLES::USE_ATTRIB_LARGE_VERTEX, p_mode.large_vertex);
	}
	const bool is_new = state.canvas_shader.bind();
	// Leaves before `has_new_values` is cleared, so the values still go out with the next program
	// that works.
	if (!state.canvas_shader.is_version_valid()) {
		return false;
	}
	if (is_new) {
		_send_uniforms();
	}
	// Without blocks the canvas, material and light values are uniforms of the program. They are
	// sent for a new program, and also for the same one when they have changed.
	if (!storage->config.has_uniform_blocks && (is_new || state.has_new_values)) {
		_send_values();
	}
	state.has_new_values = false;
	return true;
}

// Leaves `p_unit` active. Whoever binds to another unit than 0 has to go back to 0.
void RasterizerCanvasBaseGLES::_bind_texture_to_draw(Texture *p_texture, GLuint p_unit) {
	if (p_texture->render_target) {
		static_cast<RenderTarget *>(p_texture->render_target)->mark_used();
	}
	gl::ActiveTexture(GL_TEXTURE0 + p_unit);
	gl::BindTexture(p_texture->target, p_texture->tex_id);
	// The last to show it may have been a material.
	storage->set_srgb_decoding(p_texture, p_texture->flags & VisualServer::TEXTURE_FLAG_CONVERT_TO_LINEAR);
}

// Puts the texture on unit 0 and the normal map on unit 1, with the white texture and the default
// normal map standing in for missing ones. What `state` remembers is not bound twice; `p_force` is
// for when something else may have used the units. Returns null when white stands in.
RasterizerCanvasBaseGLES::Texture *RasterizerCanvasBaseGLES::_bind_canvas_texture(
		const RID &p_texture, const RID &p_normal_map, bool p_force) {
	// The one that is shown, if there are pixels that can be.
	const auto find = [this](const RID &p_rid) -> Texture * {
		Texture *texture = static_cast<Texture *>(storage->get_canvas_texture(p_rid));
		if (!texture) {
			return nullptr;
		}
		if (storage->get_texture(p_rid)->redraw_if_visible) {
			VSG::request_redraw();
		}
		// Units 0 and 1 are used as GL_TEXTURE_2D here, so a texture of another target, or one
		// without an OpenGL object yet, counts as missing.
		return texture->tex_id != 0 && texture->target == GL_TEXTURE_2D ? texture : nullptr;
	};
	if (p_force || p_texture != state.current_tex) {
		state.current_tex_ptr = find(p_texture);
		// A missing texture is remembered as none, not by its RID. The next call with that RID
		// differs and looks again, so the texture shows once it has pixels.
		state.current_tex = state.current_tex_ptr ? p_texture : RID();
		if (state.current_tex_ptr) {
			_bind_texture_to_draw(state.current_tex_ptr, 0);
		} else {
			gl::ActiveTexture(GL_TEXTURE0);
			gl::BindTexture(GL_TEXTURE_2D, storage->resources.white_tex);
		}
	}
	if (p_force || p_normal_map != state.current_normal) {
		Texture *normal_map = find(p_normal_map);
		state.current_normal = normal_map ? p_normal_map : RID();
		if (normal_map) {
			_bind_texture_to_draw(normal_map, 1);
		} else {
			gl::ActiveTexture(GL_TEXTURE1);
			gl::BindTexture(GL_TEXTURE_2D, storage->resources.normal_tex);
		}
		gl::ActiveTexture(GL_TEXTURE0);
	}
	// The value is true while a normal map of the caller's is bound, and false for the one
	// standing in.
	_set_uniform(CanvasShaderGLES::USE_DEFAULT_NORMAL, state.use_default_normal, state.current_normal.is_valid());
	return state.current_tex_ptr;
}

// Wrapping belongs to the texture, not to the unit. It changes the one now bound to unit 0, so
// that has to be bound before, and it lasts until it is set again.
void RasterizerCanvasBaseGLES::_set_texture_repeat(bool p_repeat) {
	gl::ActiveTexture(GL_TEXTURE0);
	const GLint wrap = p_repeat ? GL_REPEAT : GL_CLAMP_TO_EDGE;
	gl::TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_S, wrap);
	gl::TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_T, wrap);
}

// A draw without arrays for bones and weights reads constant values instead. Zeros keep what
// another draw left there from moving the shape when the shader uses a skeleton.
void RasterizerCanvasBaseGLES::_set_no_bones() {
	if (state.using_skeleton) {
		if (storage->config.has_uniform_blocks) {
			gl::VertexAttribI4ui(ATTRIBUTE_BONES, 0, 0, 0, 0);
		} else {
			gl::VertexAttrib4f(ATTRIBUTE_BONES, 0, 0, 0, 0);
		}
		gl::VertexAttrib4f(ATTRIBUTE_WEIGHTS, 0, 0, 0, 0);
	}
}

// Reserves room behind what was streamed last and returns its byte offset. The buffer stays bound
// to its target, so that the caller can fill it with `BufferSubData` at once.
uint32_t RasterizerCanvasBaseGLES::_stream(StreamBuffer &r_buffer, uint32_t p_bytes, uint32_t p_alignment) {
	gl::BindBuffer(r_buffer.target, r_buffer.buffer);
	// Rounds up to a multiple of the alignment, which need not be a power of two. With 100 bytes
	// used and an alignment of 32, the offset is 131 / 32 * 32 = 128.
	uint32_t offset = (r_buffer.used + p_alignment - 1) / p_alignment * p_alignment;
	// In a buffer of 131072 bytes with 131000 used, 100 more don't fit and start at 0 again.
	if (offset + p_bytes > r_buffer.size) {
		// What was drawn may still be read: the driver hands out other memory. After a draw that needed more than the usual size the buffer
		// counts as full, so that the next one brings it back.
		gl::BufferData(r_buffer.target, MAX(r_buffer.size, p_bytes), nullptr, buffer_upload_usage);
		offset = 0;
	}
	r_buffer.used = offset + p_bytes;
	return offset;
}

// Draws one to four points as a point, a line, a triangle or a fan. Vertices are interleaved, and
// each optional pointer that isn't null adds its floats to every vertex.
void RasterizerCanvasBaseGLES::_draw_primitive(
		int p_points, const Vector2 *p_vertices, const Color *p_colors, const Vector2 *p_uvs, const float *p_light_angles) {
	constexpr GLenum PRIMITIVES[] = { GL_POINTS, GL_LINES, GL_TRIANGLES, GL_TRIANGLE_FAN };
	// The count less one is the index into the primitives, so 0 and 5 points are refused before
	// anything is written.
	FAIL_INDEX(p_points - 1, 4);
	// Room for four vertices with everything: 2 floats of position, 4 of colour, 2 of UV and 1 of
	// light angle.
	float vertices[4 * 9];
	float *next = vertices;
	for (int i = 0; i < p_points; ++i) {
		*next++ = p_vertices[i].x;
		*next++ = p_vertices[i].y;
		if (p_colors) {
			for (const float channel : { p_colors[i].r, p_colors[i].g, p_colors[i].b, p_colors[i].a }) {
				*next++ = channel;
			}
		}
		if (p_uvs) {
			*next++ = p_uvs[i].x;
			*next++ = p_uvs[i].y;
		}
		if (p_light_angles) {
			*next++ = p_light_angles[i];
		}
	}
	const uint32_t size = (next - vertices) * sizeof(float);
	const uint32_t stride = size / p_points;
	// Aligned to the stride, because the prepared vertex arrays start at byte 0 of the buffer and
	// the place is given as a first vertex. Offset 128 with a stride of 32 is vertex 4.
	const uint32_t offset = _stream(data.polygon_buffer, size, stride);
	gl::BufferSubData(GL_ARRAY_BUFFER, offset, size, vertices);
	_set_no_bones();
	gl::BindVertexArray(data.polygon_buffer_quad_arrays[(p_colors ? 1 : 0) | (p_uvs ? 2 : 0) | (p_light_angles ? 4 : 0)]);
	gl::DrawArrays(PRIMITIVES[p_points - 1], offset / stride, p_points);
	gl::BindVertexArray(0);
	++storage->info.render.draw_call_2d_count;
}

// One array behind the other. Tells which attributes they are for, a bit for each.
uint32_t RasterizerCanvasBaseGLES::_upload_vertices(const Geometry &p_geometry) {
	// An entry with null values is left out. That holds for a single colour, which is set as a
	// constant instead, and for bones without weights or weights without bones, as one is no use
	// without the other.
	const struct {
		GLuint attribute;
		const void *values;
		uint32_t size;
	} ARRAYS[] = {
		{ ATTRIBUTE_POSITION, p_geometry.vertices, sizeof(Vector2) },
		{ ATTRIBUTE_COLOR, p_geometry.single_color ? nullptr : p_geometry.colors, sizeof(Color) },
		{ ATTRIBUTE_UV, p_geometry.uvs, sizeof(Vector2) },
		{ ATTRIBUTE_BONES, p_geometry.weights ? p_geometry.bones : nullptr, 4 * sizeof(int) },
		{ ATTRIBUTE_WEIGHTS, p_geometry.bones ? p_geometry.weights : nullptr, 4 * sizeof(float) },
	};
	// In 64 bits, so that the products can't overflow before the check below.
	const uint64_t count = p_geometry.vertex_count;
	uint64_t total = 0;
	for (const auto &array : ARRAYS) {
		total += array.values ? count * array.size : 0;
	}
	// The result 0 tells `_draw_generic` that there is nothing to draw.
	FAIL_IF_V(total > INT32_MAX, 0);

	uint32_t attributes = 0;
	// Room for all arrays is reserved at once. Reserving them one by one could replace the
	// buffer's memory halfway and lose those already uploaded.
	uint32_t offset = _stream(data.polygon_buffer, total);
	// For 4 vertices with colours and UVs, positions take the bytes 0 to 31 after the reserved
	// offset, colours 32 to 95 and UVs 96 to 127.
	for (const auto &[attribute, values, size] : ARRAYS) {
		if (!values) {
			continue;
		}
		gl::BufferSubData(GL_ARRAY_BUFFER, offset, count * size, values);
		gl::EnableVertexAttribArray(attribute);
		if (values == p_geometry.bones && storage->config.has_uniform_blocks) {
			gl::VertexAttribIPointer(attribute, 4, GL_UNSIGNED_INT, size, _offset(offset));
		} else if (values == p_geometry.bones) {
			gl::VertexAttribPointer(attribute, 4, GL_UNSIGNED_INT, GL_FALSE, size, _offset(offset));
		} else {
			// The size in floats is the number of components: 2 for a Vector2, 4 for a colour or
			// weights.
			gl::VertexAttribPointer(attribute, size / sizeof(float), GL_FLOAT, GL_FALSE, size, _offset(offset));
		}
		attributes |= 1 << attribute;
		offset += count * size;
	}
	return attributes;
}

// Draws any number of vertices, with indices or without. Sizes are checked before anything is
// bound, so a refused draw leaves the context as it was.
void RasterizerCanvasBaseGLES::_draw_generic(GLenum p_primitive, const Geometry &p_geometry) {
	const uint64_t index_size = p_geometry.indices ? uint64_t(p_geometry.index_count) * sizeof(int) : 0;
	FAIL_IF(index_size > INT32_MAX);
	// Comes before the streaming, because the binding of the index buffer is stored in the bound
	// vertex array.
	gl::BindVertexArray(data.polygon_buffer_pointer_array);
	const uint32_t attributes = _upload_vertices(p_geometry);
	if (attributes != 0) {
		// With the array disabled, all vertices take one constant colour: the first that was
		// given, or white.
		if (!(attributes & 1 << ATTRIBUTE_COLOR)) {
			_set_color(p_geometry.colors ? p_geometry.colors[0] : Color(1, 1, 1, 1));
		}
		if (!(attributes & 1 << ATTRIBUTE_BONES)) {
			_set_no_bones();
		}
		if (p_geometry.indices) {
			const uint32_t offset = _stream(data.polygon_index_buffer, index_size);
			gl::BufferSubData(GL_ELEMENT_ARRAY_BUFFER, offset, index_size, p_geometry.indices);
			// Indices count from 0 in each draw: the attribute pointers already contain the place
			// in the vertex buffer, and the offset here is that of the indices in bytes.
			gl::DrawElements(p_primitive, p_geometry.index_count, GL_UNSIGNED_INT, _offset(offset));
		} else {
			gl::DrawArrays(p_primitive, 0, p_geometry.vertex_count);
		}
		++storage->info.render.draw_call_2d_count;
	}
	// The vertex array is used again by the next draw, which may have fewer attributes. One left
	// enabled would read from an old offset. The loop ends when no higher bit is left.
	for (GLuint attribute = 0; attributes >> attribute != 0; ++attribute) {
		if (attributes >> attribute & 1) {
			gl::DisableVertexAttribArray(attribute);
		}
	}
	gl::BindVertexArray(0);
}

// Needs the unit quad and the program bound, as `_set_texture_rect_mode` leaves them. Color only
// carries the four numbers of each rectangle here.
void RasterizerCanvasBaseGLES::_draw_canvas_quad(const Rect2 &p_rect, const Rect2 &p_source) {
	CanvasShaderGLES &shader = state.canvas_shader;
	shader.set_uniform(CanvasShaderGLES::DST_RECT, Color(p_rect.position.x, p_rect.position.y, p_rect.size.x, p_rect.size.y));
	shader.set_uniform(CanvasShaderGLES::SRC_RECT, Color(p_source.position.x, p_source.position.y, p_source.size.x, p_source.size.y));
	_set_no_bones();
	gl::DrawArrays(GL_TRIANGLE_FAN, 0, 4);
	++storage->info.render.draw_call_2d_count;
}

// Draws with whatever texture is on unit 0. `p_rect` is in pixels and `p_source` in fractions of
// the texture, so 0, 0, 1, 1 is all of it.
void RasterizerCanvasBaseGLES::draw_generic_textured_rect(const Rect2 &p_rect, const Rect2 &p_source) {
	VertexMode mode;
	mode.texture_rect = true;
	if (_set_texture_rect_mode(mode)) {
		_set_clip_inset(-1);
		_draw_canvas_quad(p_rect, p_source);
	}
}

// Copies what the target shows so far, so that shaders can read it while drawing goes on into the
// same target. Blending, scissor, mask and textures are put back afterwards.
void RasterizerCanvasBaseGLES::_copy_texscreen(const Rect2 &p_rect) {
	RenderTarget *rt = storage->frame.current_rt;
	FAIL_IF(!rt);
	const bool is_scissored = gl::IsEnabled(GL_SCISSOR_TEST);
	gl::Disable(GL_BLEND);
	gl::Disable(GL_SCISSOR_TEST);
	gl::ColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);

	Rect2 section;
	if (p_rect != Rect2()) {
		const Vector2 size = _get_target_size();
		const Rect2 rect = _get_target_rect(p_rect);
		// The section is in fractions of the target. In one of 800 by 600 without the VFLIP flag,
		// a rectangle at 200, 150 of 400 by 300 gives 0.25, 0.25 and 0.5, 0.5. An empty rectangle
		// stays an empty section.
		section = Rect2(rect.position / size, rect.size / size);
	}
	state.canvas_texscreen_used = storage->copy_screen(rt, section);
	if (!state.canvas_texscreen_used) {
		err_check_failed(ERROR_SITE, "Condition \"storage->frame.current_rt->effects.mip_maps[0].sizes.size() == 0\" is true.",
				"Can't use screen texture copying in a render target configured without copy buffers.");
	} else {
		const GLuint screen_unit = storage->config.max_texture_image_units - 3;
		gl::ActiveTexture(GL_TEXTURE0 + screen_unit);
		gl::BindTexture(GL_TEXTURE_2D, storage->get_screen_copy(rt));
		// Drawing goes on in the target itself, so its framebuffer and full viewport are set again
		// after the copy.
		gl::BindFramebuffer(GL_FRAMEBUFFER, rt->fbo);
		gl::Viewport(0, 0, rt->width, rt->height);
	}
	gl::ColorMask(GL_TRUE, GL_TRUE, GL_TRUE, _is_target_transparent());
	if (is_scissored) {
		gl::Enable(GL_SCISSOR_TEST);
	}
	gl::Enable(GL_BLEND);
	// By force: `state` still names these textures, but the copy may have bound others to their
	// units.
	_bind_canvas_texture(state.current_tex, state.current_normal, true);
}

RID RasterizerCanvasBaseGLES::light_internal_create() { return light_internal_owner.make_rid(memnew(LightInternal)); }

static void _write_matrix(const Transform2D &p_transform, float r_matrix[16]) {
	const Vector2 *axes = p_transform.elements;
	// Column by column, as OpenGL reads matrices: the x axis, the y axis, an unchanged z axis, and
	// the origin in the last column.
	const float columns[] = { axes[0].x, axes[0].y, 0, 0, axes[1].x, axes[1].y, 0, 0, 0, 0, 1, 0, axes[2].x, axes[2].y, 0, 1 };
	memcpy(r_matrix, columns, sizeof(columns));
}

static void _write_color(const Color &p_color, float r_color[4]) {
	for (int i = 0; i < 4; ++i) {
		r_color[i] = p_color[i];
	}
}

// Fills the light's record for both ways of sending it: `_send_values` reads it without uniform
// blocks, and otherwise it is uploaded whole at the end.
void RasterizerCanvasBaseGLES::light_internal_update(const RID &p_rid, Light *p_light) {
	LightInternal *li = light_internal_owner.getornull(p_rid);
	FAIL_IF(!li);
	LightInternal::UBOData &block = li->data;
	state.has_new_values = true;
	_write_matrix(p_light->light_shader_xform, block.light_matrix);
	const Transform2D &transform = p_light->xform_cache;
	// A light scaled to nothing has determinant 0 and no inverse, so the identity takes its place.
	_write_matrix(transform.basis_determinant() != 0 ? transform.affine_inverse() : Transform2D(), block.light_local_matrix);
	memcpy(block.shadow_matrix, p_light->shadow_matrix_cache.matrix, sizeof(block.shadow_matrix));
	_write_color(p_light->color * p_light->energy, block.light_color);
	_write_color(p_light->shadow_color, block.light_shadow_color);
	block.light_pos[0] = p_light->light_shader_pos.x;
	block.light_pos[1] = p_light->light_shader_pos.y;
	// The width of a shadow texel, widened by smoothing: for a buffer of 2048 it is 1 / 2048, and
	// with a smoothing of 1 twice that.
	block.shadowpixel_size = (1.0f / p_light->shadow_buffer_size) * (1.0f + p_light->shadow_smooth);
	block.light_outside_alpha = p_light->mode == VisualServer::CANVAS_LIGHT_MODE_MASK ? 1 : 0;
	block.light_height = p_light->height;
	block.shadow_distance_mult = p_light->radius_cache * 1.1f;
	// The gradient's length as a share of the shadow distance: radius 100 gives a distance of 110,
	// so a length of 11 becomes 0.1. A radius of 0 would divide by zero.
	block.shadow_gradient = p_light->radius_cache == 0 ? 0 : p_light->shadow_gradient_length / block.shadow_distance_mult;
	if (!storage->config.has_uniform_blocks) {
		return;
	}
	gl::BindBuffer(GL_UNIFORM_BUFFER, li->ubo.make());
	gl::BufferData(GL_UNIFORM_BUFFER, sizeof(block), &block, GL_DYNAMIC_DRAW);
	gl::BindBuffer(GL_UNIFORM_BUFFER, 0);
}

void RasterizerCanvasBaseGLES::light_internal_free(const RID &p_rid) {
	LightInternal *li = light_internal_owner.getornull(p_rid);
	FAIL_IF(!li);
	// `_send_values` reads the current light through this pointer, which must not outlive the
	// record.
	if (state.light == li) {
		state.light = nullptr;
	}
	light_internal_owner.free(p_rid);
	memdelete(li);
}

// Draws the occluders around a light into its shadow buffer, in four strips that lie one above the
// other, one for each quarter of the circle. The depth test and culling may stay on afterwards;
// `reset_canvas` turns them off.
void RasterizerCanvasBaseGLES::canvas_light_shadow_buffer_update(const RID &p_buffer, const Transform2D &p_light_xform, int p_light_mask,
		float p_near, float p_far, LightOccluderInstance *p_occluders, CameraMatrix *r_xform_cache) {
	const RasterizerStorageGLES::CanvasLightShadow *cls = storage->get_canvas_light_shadow(p_buffer);
	FAIL_IF(!cls);
	for (const GLenum capability : { GL_BLEND, GL_SCISSOR_TEST, GL_DITHER, GL_CULL_FACE }) {
		gl::Disable(capability);
	}
	gl::Enable(GL_DEPTH_TEST);
	gl::DepthFunc(GL_LEQUAL);
	gl::DepthMask(GL_TRUE);
	gl::ColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);
	gl::BindFramebuffer(GL_FRAMEBUFFER, cls->fbo);
	gl::Viewport(0, 0, cls->size, cls->height);
	gl::ClearDepth(1);
	// White and a depth of 1 stand for the far end, so a direction without occluders reads as
	// unobstructed.
	gl::ClearColor(1, 1, 1, 1);
	gl::Clear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);

	CanvasShadowShaderGLES &shader = state.canvas_shadow_shader;
	shader.bind();
	// Matches the context, where culling was just disabled. It is kept over all four quarters, so
	// the state is changed only when an occluder wants another.
	VisualServer::CanvasOccluderPolygonCullMode cull = VisualServer::CANVAS_OCCLUDER_POLYGON_CULL_DISABLED;
	for (int i = 0; i < 4; ++i) {
		// The light looks at a quarter of its surroundings after the other.
		CameraMatrix projection;
		// Half the width equals the near distance, which makes a view of 90 degrees. Four of them
		// close the circle without gap or overlap.
		projection.set_frustum(-p_near, p_near, -p_near, p_near, p_near, p_far);
		// Starts along 0, 1, 0 and turns by 90 degrees about the z axis each time.
		const Vector3 direction = Basis(Vector3(0, 0, float(Math_TAU) * i / 4)).xform(Vector3(0, 1, 0));
		projection = projection * CameraMatrix(Transform().looking_at(direction, Vector3(0, 0, -1)).affine_inverse());
		if (i == 0) {
			*r_xform_cache = projection;
		}
		shader.set_uniform(CanvasShadowShaderGLES::PROJECTION_MATRIX, projection);
		shader.set_uniform(CanvasShadowShaderGLES::LIGHT_MATRIX, p_light_xform);
		// With a height of 16 the strips start at 0, 4, 8 and 12.
		gl::Viewport(0, i * (cls->height / 4), cls->size, cls->height / 4);

		for (const LightOccluderInstance *instance = p_occluders; instance; instance = instance->next) {
			const RasterizerStorageGLES::CanvasOccluder *co = storage->get_canvas_occluder(instance->polygon_buffer);
			// Left out are occluders without geometry and those that share no bit with the light's
			// mask.
			if (!co || co->index_count == 0 || !(p_light_mask & instance->light_mask)) {
				continue;
			}
			shader.set_uniform(CanvasShadowShaderGLES::WORLD_MATRIX, instance->xform_cache);
			VisualServer::CanvasOccluderPolygonCullMode wanted = instance->cull_cache;
			// A mirroring transform turns the winding of triangles round, so the side to cull is
			// swapped. If light and occluder both mirror, the product is positive and the two
			// cancel out.
			const bool mirrors = p_light_xform.basis_determinant() * instance->xform_cache.basis_determinant() < 0;
			if (mirrors && wanted != VisualServer::CANVAS_OCCLUDER_POLYGON_CULL_DISABLED) {
				wanted = wanted == VisualServer::CANVAS_OCCLUDER_POLYGON_CULL_CLOCKWISE
						? VisualServer::CANVAS_OCCLUDER_POLYGON_CULL_COUNTER_CLOCKWISE
						: VisualServer::CANVAS_OCCLUDER_POLYGON_CULL_CLOCKWISE;
			}
			if (wanted != cull) {
				cull = wanted;
				if (cull == VisualServer::CANVAS_OCCLUDER_POLYGON_CULL_DISABLED) {
					gl::Disable(GL_CULL_FACE);
				} else {
					gl::Enable(GL_CULL_FACE);
					gl::CullFace(cull == VisualServer::CANVAS_OCCLUDER_POLYGON_CULL_CLOCKWISE ? GL_FRONT : GL_BACK);
				}
			}
			gl::BindVertexArray(co->array_id);
			// The indices come from the buffer stored in the occluder's vertex array; null is
			// offset 0 in it.
			gl::DrawElements(GL_TRIANGLES, co->index_count, GL_UNSIGNED_SHORT, nullptr);
		}
	}
	gl::BindVertexArray(0);
}

// Shows each shadow buffer as a bar 10 pixels high and 20 below the last, with a margin of 10 at
// either side. Lights without a buffer take no room.
void RasterizerCanvasBaseGLES::canvas_debug_viewport_shadows(Light *p_lights_with_shadow) {
	canvas_begin();
	// Has to follow `canvas_begin`, which turns blending on. The distances are shown as they are
	// stored.
	gl::Disable(GL_BLEND);
	const real_t width = _get_target_size().x;
	real_t y = 10;
	for (const Light *light = p_lights_with_shadow; light; light = light->shadows_next_ptr) {
		const RasterizerStorageGLES::CanvasLightShadow *cls = storage->get_canvas_light_shadow(light->shadow_buffer);
		if (cls) {
			gl::BindTexture(GL_TEXTURE_2D, cls->distance);
			draw_generic_textured_rect(Rect2(10, y, width - 20, 10), Rect2(0, 0, 1, 1));
			y += 20;
		}
	}
	canvas_end();
}

// Covers the window's margins, with an image where one is given and black otherwise.
void RasterizerCanvasBaseGLES::draw_black_bars(const int p_margins[4], const RID p_images[4]) {
	const Vector2 window = OS::get_singleton()->get_window_size();
	// `canvas_begin` binds a framebuffer only if there is a current render target, so without one
	// the window's stays bound.
	gl::BindFramebuffer(GL_FRAMEBUFFER, RasterizerStorageGLES::system_fbo);
	gl::Viewport(0, 0, window.width, window.height);
	canvas_begin();
	const struct {
		Margin margin;
		Rect2 rect;
	} BARS[] = {
		{ MARGIN_LEFT, Rect2(0, 0, p_margins[MARGIN_LEFT], window.height) },
		{ MARGIN_RIGHT, Rect2(window.width - p_margins[MARGIN_RIGHT], 0, p_margins[MARGIN_RIGHT], window.height) },
		{ MARGIN_TOP, Rect2(0, 0, window.width, p_margins[MARGIN_TOP]) },
		{ MARGIN_BOTTOM, Rect2(0, window.height - p_margins[MARGIN_BOTTOM], window.width, p_margins[MARGIN_BOTTOM]) },
	};
	for (const auto &[margin, rect] : BARS) {
		if (p_images[margin].is_valid()) {
			// By force, because a black bar before it binds its texture without telling `state`.
			const Texture *image = _bind_canvas_texture(p_images[margin], RID(), true);
			const Vector2 size = image ? Vector2(image->width, image->height) : Vector2(1, 1);
			// The image keeps its size in pixels. A bar of 100 by 600 with an image of 50 by 50
			// gets a source of 2 by 12, which tiles it if the texture repeats.
			draw_generic_textured_rect(rect, Rect2(Vector2(), rect.size / size));
		} else if (p_margins[margin] != 0) {
			gl::BindTexture(GL_TEXTURE_2D, storage->resources.black_tex);
			draw_generic_textured_rect(rect, Rect2(0, 0, 1, 1));
		}
	}
	canvas_end();
}

// Draws the texture that the caller has bound, through a shader of its own. The rectangle is in
// pixels and its height must not be 0, as the aspect ratio divides by it.
void RasterizerCanvasBaseGLES::draw_lens_distortion_rect(
		const Rect2 &p_rect, float p_k1, float p_k2, const Vector2 &p_eye_center, float p_upscale) {
	const Vector2 half = _get_target_size() * 0.5;
	LensDistortedShaderGLES &shader = state.lens_shader;
	shader.bind();
	// Maps the unit quad to clip space, with the target's centre as origin. In a target of 800 by
	// 600, the right half starts at 400, 0 with a size of 400 by 600, which gives the offset 0, -1
	// and the scale 1, 2.
	shader.set_uniform(LensDistortedShaderGLES::OFFSET, (p_rect.position - half) / half);
	shader.set_uniform(LensDistortedShaderGLES::SCALE, p_rect.size / half);
	shader.set_uniform(LensDistortedShaderGLES::K1, p_k1);
	shader.set_uniform(LensDistortedShaderGLES::K2, p_k2);
	shader.set_uniform(LensDistortedShaderGLES::EYE_CENTER, p_eye_center);
	shader.set_uniform(LensDistortedShaderGLES::UPSCALE, p_upscale);
	shader.set_uniform(LensDistortedShaderGLES::ASPECT_RATIO, p_rect.size.x / p_rect.size.y);
	gl::BindVertexArray(data.canvas_quad_array);
	gl::DrawArrays(GL_TRIANGLE_FAN, 0, 4);
	gl::BindVertexArray(0);
}
