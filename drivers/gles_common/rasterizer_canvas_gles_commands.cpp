// What items are made of: batches of vertices, and the commands that are drawn one by one.
#include "drivers/gles_common/rasterizer_canvas_gles.h"
#include "servers/visual/visual_server_globals.h"

// Draws what the batcher has gathered. `render_batches()` goes through the batches in order:
// lines, rectangles and polygons come from the shared vertex buffer, which must have been uploaded
// before, while generic batches go command by command through `_draw_command()`. The draw methods
// ask for a shader mode that fits their vertices and leave the drawing out when it can't be set.
// Texture, color, transform and texel size travel in the shared `state`, so a method that changes
// the transform or a texture's repeat puts it back.
static const void *_offset(size_t p_bytes) { return reinterpret_cast<const void *>(p_bytes); }

// Lines have soft edges while this lives.
class SmoothLines {
	// Remembered so that the destructor turns off only what this object has turned on.
	const bool is_smooth;

public:
	explicit SmoothLines(bool p_smooth) : is_smooth(p_smooth) {
		if (is_smooth) {
			gl::Enable(GL_LINE_SMOOTH);
		}
	}
	// Runs on each way out of the scope, an early return included, so smoothing can't leak into
	// later draws.
	~SmoothLines() {
		if (is_smooth) {
			gl::Disable(GL_LINE_SMOOTH);
		}
	}
	// A copy would end the smoothing while the first object still needs it.
	SmoothLines(const SmoothLines &) = delete;
	SmoothLines &operator=(const SmoothLines &) = delete;
};

// Replaces the buffer's store but keeps its name, so the vertex arrays that were set up in
// `initialize()` go on reading from it.
void RasterizerCanvasGLES::_upload_batch_vertices(const void *p_vertices, uint32_t p_size) {
	gl::BindBuffer(GL_ARRAY_BUFFER, vertex_buffer);
	if (sends_null) {
		// What was drawn may still be read: the driver hands out other memory.
		gl::BufferData(GL_ARRAY_BUFFER, 0, nullptr, batch_usage);
	}
	gl::BufferData(GL_ARRAY_BUFFER, p_size, p_vertices, batch_usage);
	gl::BindBuffer(GL_ARRAY_BUFFER, 0);
}

void RasterizerCanvasGLES::render_batches(const Item *p_clip_owner) {
	// The batch whose array of vertices is still bound.
	const BatchRecord *last = nullptr;
	for (const BatchRecord &batch : batch_state.batches) {
		switch (batch.kind) {
			case BATCH_LINE:
			case BATCH_LINE_SMOOTH: _batch_render_lines(batch); break;
			case BATCH_RECT:
			// On failure nothing counts as bound, and the next batch of this kind binds its array
			// and sets its color again.
			case BATCH_POLYGON: last = _batch_render_generic(batch, last) ? &batch : nullptr; break;
			case BATCH_GENERIC:
				// Commands bind arrays and set colors of their own, so the next batch can't rely
				// on those of an earlier one.
				last = nullptr;
				// The batch holds no commands itself, only a range in its item's list: a start of
				// 3 and a count of 2 draw commands 3 and 4.
				for (uint32_t i = 0; i < batch.num_commands; ++i) {
					_draw_command(batch.item->commands[batch.command_start + i], p_clip_owner);
				}
				break;
		}
	}
	gl::BindVertexArray(0);
}

void RasterizerCanvasGLES::_batch_render_lines(const BatchRecord &p_batch) {
	if (!_set_plain_mode()) {
		return;
	}
	const SmoothLines smooth(p_batch.kind == BATCH_LINE_SMOOTH);
	_bind_canvas_texture(RID(), RID());
	// The first array is that of `VF_PLAIN`. Its vertices carry no color, which is why the batch
	// brings one for all its lines.
	gl::BindVertexArray(batch_vertex_arrays[0]);
	_set_color(p_batch.color);
	_set_no_bones();
	gl::DrawArrays(GL_LINES, p_batch.vertex_start, p_batch.get_vertex_count());
	++storage->info.render.draw_call_2d_count;
	gl::BindVertexArray(0);
}

// True when the batch's array stays bound.
bool RasterizerCanvasGLES::_batch_render_generic(const BatchRecord &p_batch, const BatchRecord *p_last) {
	FAIL_IF_V(p_batch.num_commands <= 0, false);
	VertexMode mode;
	// Formats build on each other, hence the comparisons: `VF_MODULATED` turns modulation on but
	// not large vertices. Light angles also need some to have been gathered, since a larger format
	// has room for them even if no one filled it.
	mode.light_angle = batch_state.format >= VF_LIGHT_ANGLE && !batch_state.light_angles.empty();
	mode.modulate = batch_state.format >= VF_MODULATED;
	mode.large_vertex = batch_state.format >= VF_LARGE;
	// Comes before anything is bound, so a failure leaves nothing to undo.
	if (!_set_texture_rect_mode(mode)) {
		return false;
	}
	const BatchTex &entry = batch_state.batch_textures[p_batch.texture_slot];
	const Texture *texture = _bind_canvas_texture(entry.texture, entry.normal_map);
	// Only for a texture that doesn't repeat by itself. One that does needs no change, and must
	// not lose its repeat at the end.
	const bool repeats = entry.tile_mode == BatchTex::TILE_ON && texture && !(texture->flags & VisualServer::TEXTURE_FLAG_REPEAT);
	if (repeats) {
		_set_texture_repeat(true);
	}
	_set_texpixel_size(entry.texpixel_size);
	// Batches in a row share the format and so the array; only the first has to bind it.
	if (!p_last) {
		_set_no_bones();
		gl::BindVertexArray(batch_vertex_arrays[batch_state.format - VF_PLAIN]);
	}
	// From `VF_COLORED` on the vertices bring their colors. Plain ones need it set here, unless
	// the batch before had the same.
	if (batch_state.format == VF_PLAIN && !(p_last && p_last->color == p_batch.color)) {
		_set_color(p_batch.color);
	}
	// For rectangles `num_commands` counts quads, and `vertex_start` must be a multiple of four. A
	// start of 8 is the third quad: two quads of six indices with two bytes each lie before it, 24
	// bytes or 8 * 3. For polygons `num_commands` counts vertices, three for each triangle.
	if (p_batch.kind == BATCH_RECT) {
		// Six indices of two bytes for each four vertices.
		gl::DrawElements(GL_TRIANGLES, p_batch.num_commands * 6, GL_UNSIGNED_SHORT, _offset(p_batch.vertex_start * 3));
	} else {
		gl::DrawArrays(GL_TRIANGLES, p_batch.vertex_start, p_batch.num_commands);
	}
	++storage->info.render.draw_call_2d_count;
	// The texture may be drawn again by others, who expect it not to repeat.
	if (repeats) {
		_set_texture_repeat(false);
	}
	return true;
}

// The type decides the cast, so it must match the class that the command was made as.
void RasterizerCanvasGLES::_draw_command(const Item::Command *p_command, const Item *p_clip_owner) {
	switch (p_command->type) {
		case Item::Command::TYPE_LINE: _draw_line(*static_cast<const Item::CommandLine *>(p_command)); break;
		case Item::Command::TYPE_POLYLINE: _draw_polyline(*static_cast<const Item::CommandPolyLine *>(p_command)); break;
		case Item::Command::TYPE_RECT: _draw_rect(*static_cast<const Item::CommandRect *>(p_command)); break;
		case Item::Command::TYPE_NINE_PATCH: _draw_ninepatch(*static_cast<const Item::CommandNinePatch *>(p_command)); break;
		case Item::Command::TYPE_PRIMITIVE: _draw_points(*static_cast<const Item::CommandPrimitive *>(p_command)); break;
		case Item::Command::TYPE_POLYGON: _draw_command_polygon(*static_cast<const Item::CommandPolygon *>(p_command)); break;
		case Item::Command::TYPE_MESH: _draw_mesh(*static_cast<const Item::CommandMesh *>(p_command)); break;
		case Item::Command::TYPE_MULTIMESH: _draw_multimesh(*static_cast<const Item::CommandMultiMesh *>(p_command)); break;
		case Item::Command::TYPE_PARTICLES: _draw_particles(*static_cast<const Item::CommandParticles *>(p_command)); break;
		case Item::Command::TYPE_CIRCLE: _draw_circle(*static_cast<const Item::CommandCircle *>(p_command)); break;
		case Item::Command::TYPE_TRANSFORM: _set_extra_matrix(static_cast<const Item::CommandTransform *>(p_command)->xform); break;
		case Item::Command::TYPE_CLIP_IGNORE: {
			const bool ignore = static_cast<const Item::CommandClipIgnore *>(p_command)->ignore;
			// Acts only if there is a clip and the wish has changed. A second command with the
			// same value leaves the scissor as it is.
			if (p_clip_owner && ignore != is_clip_ignored) {
				is_clip_ignored = ignore;
				_use_clip(ignore ? nullptr : p_clip_owner);
			}
			break;
		}
	}
}

const RasterizerCanvasGLES::Texture *RasterizerCanvasGLES::_bind_sized_texture(const RID &p_texture, const RID &p_normal_map) {
	const Texture *texture = _bind_canvas_texture(p_texture, p_normal_map);
	// The size of one pixel in texture coordinates: 64 by 32 pixels give 1/64 and 1/32. With no
	// texture it is 1, so that multiplying by it changes nothing.
	_set_texpixel_size(texture ? Vector2(1, 1) / Vector2(texture->width, texture->height) : Vector2(1, 1));
	return texture;
}

void RasterizerCanvasGLES::_draw_line(const Item::CommandLine &p_line) {
	if (!_set_plain_mode()) {
		return;
	}
	_bind_canvas_texture(RID(), RID());
	_set_color(p_line.color);
	// Thin lines, also those with a width of 0, are left to OpenGL as two points. Wider ones
	// become a quad.
	if (p_line.width <= 1) {
		const SmoothLines smooth(p_line.antialiased);
		const Vector2 points[] = { p_line.from, p_line.to };
		_draw_primitive(2, points);
		return;
	}
	const std::array<Vector2, 4> corners = get_line_corners(p_line);
	_draw_primitive(4, corners.data());
	// The quad itself has hard edges. Smooth lines along its outline soften them; `% 4` leads the
	// last one from corner 3 back to corner 0.
	if (p_line.antialiased) {
		const SmoothLines smooth(true);
		for (int i = 0; i < 4; ++i) {
			const Vector2 edge[] = { corners[i], corners[(i + 1) % 4] };
			_draw_primitive(2, edge);
		}
	}
}

void RasterizerCanvasGLES::_draw_polyline(const Item::CommandPolyLine &p_polyline) {
	if (!_set_plain_mode()) {
		return;
	}
	_bind_canvas_texture(RID(), RID());
	// Only points into the vectors of the command, so these must live until the draw is done. One
	// color alone holds for all points.
	const auto get_geometry = [](const Vector<Vector2> &p_points, const Vector<Color> &p_colors) {
		Geometry geometry;
		geometry.vertex_count = p_points.size();
		geometry.vertices = p_points.ptr();
		geometry.colors = p_colors.ptr();
		geometry.single_color = p_colors.size() == 1;
		return geometry;
	};
	Geometry lines = get_geometry(p_polyline.lines, p_polyline.line_colors);
	// Triangles mean a line with width. The points in `lines` are then its outline, and having
	// some is enough to get it drawn smooth, without a look at `antialiased`.
	if (!p_polyline.triangles.empty()) {
		_draw_generic(GL_TRIANGLE_STRIP, get_geometry(p_polyline.triangles, p_polyline.triangle_colors));
		if (!p_polyline.multiline && lines.vertex_count > 0) {
			const SmoothLines smooth(true);
			_draw_generic(GL_LINE_LOOP, lines);
		}
		return;
	}
	const SmoothLines smooth(p_polyline.antialiased);
	// Four points make two separate lines with `multiline`, but three connected ones without it.
	_draw_generic(p_polyline.multiline ? GL_LINES : GL_LINE_STRIP, lines);
}

void RasterizerCanvasGLES::_draw_rect(const Item::CommandRect &p_rect) {
	const Texture *texture = _bind_sized_texture(p_rect.texture, p_rect.normal_map);
	_set_color(p_rect.modulate);
	const bool repeats = p_rect.flags & Item::RECT_FLAG_TILE && texture && !(texture->flags & VisualServer::TEXTURE_FLAG_REPEAT);
	if (repeats) {
		_set_texture_repeat(true);
	}
	VertexMode mode;
	mode.texture_rect = true;
	// Needs a texture, as without one there is nothing to filter.
	const bool clips = texture && clips_filter(p_rect, texture->flags, state.material);
	// The way over four vertices sets no clip inset, so rectangles that need one are kept from it.
	if (use_nvidia_rect_workaround && !clips) {
		_draw_rect_primitive(p_rect);
	} else if (_set_texture_rect_mode(mode)) {
		// Made positive first, because a negative width is used below as the sign for a transposed
		// rectangle.
		Rect2 rect = p_rect.rect.abs();
		Rect2 source(0, 0, 1, 1);
		if (texture) {
			if (p_rect.flags & Item::RECT_FLAG_REGION) {
				// From pixels to texture coordinates: in a texture of 64 by 64, a region at (16,
				// 0) with a size of (32, 32) becomes (0.25, 0) and (0.5, 0.5).
				source = Rect2(p_rect.source.position * state.color_texpixel_size, p_rect.source.size * state.color_texpixel_size);
			}
			// A flip is told by a negative size, while the position stays where it was.
			source.size.x *= p_rect.flags & Item::RECT_FLAG_FLIP_H ? -1 : 1;
			source.size.y *= p_rect.flags & Item::RECT_FLAG_FLIP_V ? -1 : 1;
			rect.size.x *= p_rect.flags & Item::RECT_FLAG_TRANSPOSE ? -1 : 1;
		}
		// 0.5 keeps filtering half a pixel inside the region, 0 clips right at its edge, and -1
		// turns clipping off.
		_set_clip_inset(clips ? 0.5f : texture && p_rect.flags & Item::RECT_FLAG_CLIP_UV ? 0.0f : -1.0f);
		_draw_canvas_quad(rect, source);
	}
	// Also reached if no mode could be set, so the repeat is taken back in each case.
	if (repeats) {
		_set_texture_repeat(false);
	}
}

// As four vertices.
void RasterizerCanvasGLES::_draw_rect_primitive(const Item::CommandRect &p_rect) {
	// Light angles matter only with a normal map. Without one the mode leaves them out, and none
	// are passed below.
	const bool has_angles = state.current_normal.is_valid();
	VertexMode mode;
	mode.light_angle = has_angles;
	if (_set_texture_rect_mode(mode)) {
		// The flips are already worked into the corners' texture coordinates. Their directions are
		// still needed for the angle, which is the same at all four corners.
		const RectCorners corners = get_rect_corners(p_rect, state.color_texpixel_size);
		const float angle = get_light_angle(corners.flips_h, corners.flips_v);
		const float angles[] = { angle, angle, angle, angle };
		_draw_primitive(4, corners.points, nullptr, corners.uvs, has_angles ? angles : nullptr);
	}
}

void RasterizerCanvasGLES::_draw_ninepatch(const Item::CommandNinePatch &p_patch) {
	VertexMode mode;
	mode.texture_rect = true;
	mode.ninepatch = true;
	if (!_set_texture_rect_mode(mode)) {
		return;
	}
	const Texture *texture = _bind_sized_texture(p_patch.texture, p_patch.normal_map);
	_set_color(p_patch.color);
	Rect2 source(0, 0, 1, 1);
	// A source with no area stands for the whole texture, and must not get to the division below.
	if (texture && !p_patch.source.has_no_area()) {
		source = Rect2(p_patch.source.position * state.color_texpixel_size, p_patch.source.size * state.color_texpixel_size);
		// From here on a pixel is measured against the source region: 1/32 and 1/16 for one of 32
		// by 16.
		_set_texpixel_size(Vector2(1, 1) / p_patch.source.size);
	}
	// Turns off the clip that a rectangle before may have left.
	_set_clip_inset(-1);
	CanvasShaderGLES &shader = state.canvas_shader;
	shader.set_uniform(CanvasShaderGLES::NP_REPEAT_H, int(p_patch.axis_x));
	shader.set_uniform(CanvasShaderGLES::NP_REPEAT_V, int(p_patch.axis_y));
	shader.set_uniform(CanvasShaderGLES::NP_DRAW_CENTER, p_patch.draw_center);
	const float *margin = p_patch.margin;
	// `Color` serves only as a carrier of four floats.
	shader.set_uniform(CanvasShaderGLES::NP_MARGINS, Color(margin[0], margin[1], margin[2], margin[3]));
	_draw_canvas_quad(p_patch.rect, source);
}

void RasterizerCanvasGLES::_draw_points(const Item::CommandPrimitive &p_primitive) {
	if (!_set_plain_mode()) {
		return;
	}
	const int count = p_primitive.points.size();
	FAIL_IF(count < 1);
	_bind_sized_texture(p_primitive.texture, p_primitive.normal_map);
	// A single color goes to `_set_color()` and not to the vertices. With four points, four colors
	// are used one by one, while two or three are too few and the shape is drawn white.
	const bool has_one_color = p_primitive.colors.size() == 1;
	_set_color(has_one_color ? p_primitive.colors[0] : Color(1, 1, 1, 1));
	// Arrays shorter than the points are left out, as drawing would read past their end.
	_draw_primitive(count, p_primitive.points.ptr(),
			p_primitive.colors.size() < count || has_one_color ? nullptr : p_primitive.colors.ptr(),
			p_primitive.uvs.size() < count ? nullptr : p_primitive.uvs.ptr());
}

void RasterizerCanvasGLES::_draw_command_polygon(const Item::CommandPolygon &p_polygon) {
	if (p_polygon.count <= 0 || !_set_plain_mode()) {
		return;
	}
	_bind_sized_texture(p_polygon.texture, p_polygon.normal_map);
	Geometry geometry;
	geometry.vertices = p_polygon.points.ptr();
	geometry.uvs = p_polygon.uvs.empty() ? nullptr : p_polygon.uvs.ptr();
	geometry.colors = p_polygon.colors.empty() ? nullptr : p_polygon.colors.ptr();
	geometry.single_color = p_polygon.colors.size() == 1;
	// Bones count only while `_use_skeleton()` has one set, and if each has its weight.
	if (state.using_skeleton && !p_polygon.bones.empty() && p_polygon.bones.size() == p_polygon.weights.size()) {
		geometry.bones = p_polygon.bones.ptr();
		geometry.weights = p_polygon.weights.ptr();
	}
	// `count` has two meanings: vertices if there are no indices, otherwise indices. The number of
	// vertices then comes from the points.
	if (p_polygon.indices.empty()) {
		geometry.vertex_count = p_polygon.count;
	} else {
		geometry.vertex_count = p_polygon.points.size();
		geometry.indices = p_polygon.indices.ptr();
		geometry.index_count = p_polygon.count;
	}
	_draw_polygon(geometry);
	if (p_polygon.antialiased) {
		const SmoothLines smooth(true);
		// The same vertices are used again for a soft outline. Edges are pairs of indices and
		// drawn as separate lines; without them a loop goes through the points in order.
		geometry.indices = p_polygon.edges.empty() ? nullptr : p_polygon.edges.ptr();
		geometry.index_count = p_polygon.edges.size();
		_draw_generic(geometry.indices ? GL_LINES : GL_LINE_LOOP, geometry);
	}
}

void RasterizerCanvasGLES::_draw_circle(const Item::CommandCircle &p_circle) {
	if (!_set_plain_mode()) {
		return;
	}
	_bind_canvas_texture(RID(), RID());
	// The corners, and after them the center at index `CIRCLE_CORNERS`.
	Vector2 points[CIRCLE_CORNERS + 1];
	int indices[CIRCLE_CORNERS * 3];
	for (int i = 0; i < CIRCLE_CORNERS; ++i) {
		points[i] = p_circle.pos + get_circle_corners()[i] * p_circle.radius;
		indices[i * 3] = i;
		// The modulo closes the circle. If there were 8 corners, the last triangle would be 7, 0,
		// 8.
		indices[i * 3 + 1] = (i + 1) % CIRCLE_CORNERS;
		indices[i * 3 + 2] = CIRCLE_CORNERS;
	}
	points[CIRCLE_CORNERS] = p_circle.pos;
	Geometry geometry;
	geometry.vertex_count = CIRCLE_CORNERS + 1;
	geometry.vertices = points;
	geometry.colors = &p_circle.color;
	geometry.single_color = true;
	geometry.index_count = CIRCLE_CORNERS * 3;
	geometry.indices = indices;
	_draw_polygon(geometry);
}

// With the surface's array bound. 0 instances stand for no instancing.
void RasterizerCanvasGLES::_draw_surface(const RasterizerStorageGLES::Surface *p_surface, int p_instances) {
	// Indexed by the surface's primitive, so the order must be that of its values.
	constexpr GLenum PRIMITIVES[] = { GL_POINTS, GL_LINES, GL_LINE_STRIP, GL_LINE_LOOP, GL_TRIANGLES, GL_TRIANGLE_STRIP, GL_TRIANGLE_FAN };
	const GLenum primitive = PRIMITIVES[p_surface->primitive];
	const GLenum index_type = p_surface->get_index_type();
	if (p_surface->index_array_len > 0) {
		if (p_instances > 0) {
			// Null is an offset of 0 here, not a missing array: the indices come from the buffer
			// that the bound vertex array has recorded.
			gl::DrawElementsInstanced(primitive, p_surface->index_array_len, index_type, nullptr, p_instances);
		} else {
			gl::DrawElements(primitive, p_surface->index_array_len, index_type, nullptr);
		}
	} else if (p_instances > 0) {
		gl::DrawArraysInstanced(primitive, 0, p_surface->array_len, p_instances);
	} else {
		gl::DrawArrays(primitive, 0, p_surface->array_len);
	}
	++storage->info.render.draw_call_2d_count;
	// Callers therefore have to bind the array anew before each call, even for the same surface.
	gl::BindVertexArray(0);
}

void RasterizerCanvasGLES::_draw_mesh(const Item::CommandMesh &p_mesh) {
	const RasterizerStorageGLES::Mesh *mesh = storage->get_mesh(p_mesh.mesh);
	if (!mesh || !_set_plain_mode()) {
		return;
	}
	_bind_sized_texture(p_mesh.texture, p_mesh.normal_map);
	// Kept to be put back at the end, or the commands after this one would move along with the
	// mesh.
	const Transform2D final_transform = state.final_transform;
	_set_final_transform(final_transform * p_mesh.transform);
	for (int i = 0; i < mesh->surfaces.size(); ++i) {
		const RasterizerStorageGLES::Surface *surface = RasterizerStorageGLES::get_surface(mesh, i);
		// Bound in each turn, since `_draw_surface()` unbinds it.
		gl::BindVertexArray(surface->array_id);
		_set_color(p_mesh.modulate);
		_set_no_bones();
		_draw_surface(surface);
	}
	_set_final_transform(final_transform);
}

void RasterizerCanvasGLES::_set_instancing(bool p_enable, bool p_has_custom_data, bool p_is_particles) {
	CanvasShaderGLES &shader = state.canvas_shader;
	shader.set_conditional(CanvasShaderGLES::USE_INSTANCING, p_enable);
	shader.set_conditional(CanvasShaderGLES::USE_INSTANCE_CUSTOM, p_has_custom_data);
	shader.set_conditional(CanvasShaderGLES::USE_PARTICLES, p_is_particles);
}

void RasterizerCanvasGLES::_draw_multimesh(const Item::CommandMultiMesh &p_multimesh) {
	const RasterizerStorageGLES::MultiMesh *multimesh = storage->get_multimesh(p_multimesh.multimesh);
	const RasterizerStorageGLES::Mesh *mesh = multimesh ? storage->get_mesh(multimesh->mesh) : nullptr;
	const int count = multimesh ? multimesh->get_visible_count() : 0;
	// Leaves before instancing is turned on, so there is nothing to turn off.
	if (!mesh || count == 0) {
		return;
	}
	// Must come before `_set_plain_mode()`, which brings the shader into use with these
	// conditions.
	_set_instancing(true, multimesh->custom_data_format != VisualServer::MULTIMESH_CUSTOM_DATA_NONE, false);
	if (_set_plain_mode()) {
		_bind_sized_texture(p_multimesh.texture, p_multimesh.normal_map);
		for (int i = 0; i < mesh->surfaces.size(); ++i) {
			const RasterizerStorageGLES::Surface *surface = RasterizerStorageGLES::get_surface(mesh, i);
			gl::BindVertexArray(surface->instancing_array_id);
			// With no buffer of instances each one is set and drawn by itself: 100 instances of a
			// mesh with two surfaces take 200 draw calls, where a buffer needs two.
			if (multimesh->buffer == 0) {
				for (int j = 0; j < count; ++j) {
					gl::BindVertexArray(surface->instancing_array_id);
					_set_color(Color(1, 1, 1, 1));
					multimesh->set_instance(j);
					_draw_surface(surface);
				}
				continue;
			}
			// Needs the surface's array to be bound, as that is where the instances' attributes
			// are recorded.
			multimesh->bind_instances();
			_set_color(Color(1, 1, 1, 1));
			_set_no_bones();
			_draw_surface(surface, count);
		}
	}
	// Outside the condition, so instancing ends even if the mode couldn't be set. Left on, it
	// would spoil the shader for the next command.
	_set_instancing(false, false, false);
}
