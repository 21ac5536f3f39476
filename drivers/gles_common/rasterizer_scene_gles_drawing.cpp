// Draws one element of the render list, or all copies of one, with the program that is bound. OpenGL is told only what differs from the
// element before.
#include "drivers/gles_common/rasterizer_scene_gles.h"

using Spatial = RasterizerSceneGLES::Shader::Spatial;

// The place of each entry is the value of the VisualServer primitive type it belongs to:
// _draw_primitives uses that value as an index, without a check.
static constexpr GLenum PRIMITIVES[] = { GL_POINTS, GL_LINES, GL_LINE_STRIP, GL_LINE_LOOP, GL_TRIANGLES, GL_TRIANGLE_STRIP,
	GL_TRIANGLE_FAN };

static const void *_get_offset(uintptr_t p_bytes) { return reinterpret_cast<const void *>(p_bytes); }

// The setters below compare with draw_state and skip the GL call when nothing differs. The record
// and the state of GL must therefore begin equal, or the first element could be drawn with what an
// earlier pass left behind.
void RasterizerSceneGLES::_begin_drawing() {
	draw_state = DrawState();
	gl::CullFace(GL_BACK);
	gl::Enable(GL_CULL_FACE);
	gl::Enable(GL_DEPTH_TEST);
}

// The stencil test and the polygon mode are changed by _set_outline alone, so they need undoing
// just when the last element had an outline.
void RasterizerSceneGLES::_end_drawing() const {
	storage->release_samplers();
	gl::BindVertexArray(0);
	if (draw_state.outline != OUTLINE_NONE) {
		gl::Disable(GL_STENCIL_TEST);
		gl::PolygonMode(GL_FRONT_AND_BACK, GL_FILL);
	}
}

void RasterizerSceneGLES::_set_blend_mode(int p_mode, bool p_alpha_pass) {
	if (p_mode == draw_state.blend_mode) {
		return;
	}
	draw_state.blend_mode = p_mode;
	const RasterizerStorageGLES::RenderTarget *rt = storage->frame.current_rt;
	const bool is_transparent = rt && rt->flags[RasterizerStorage::RENDER_TARGET_TRANSPARENT];
	// For BLEND_MODE_SUB the source is taken from what is there: 0.8 in the target and 0.5 drawn
	// with alpha 0.4 give 0.8 - 0.5 * 0.4 = 0.6.
	gl::BlendEquation(p_mode == Spatial::BLEND_MODE_SUB ? GL_FUNC_REVERSE_SUBTRACT : GL_FUNC_ADD);
	switch (p_mode) {
		case Spatial::BLEND_MODE_MIX:
			if (is_transparent) {
				// The alpha of a transparent target must add up as coverage: 0.5 over 0.5 gives
				// 0.5 + 0.5 * 0.5 = 0.75. With the colour factors it would be 0.5 * 0.5 + 0.5 *
				// 0.5 = 0.5, and the target would be too thin.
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
				// The factors for alpha, zero and one, leave the alpha of the target as it is.
				gl::BlendFuncSeparate(GL_DST_COLOR, GL_ZERO, GL_ZERO, GL_ONE);
			}
			break;
	}
}

void RasterizerSceneGLES::_set_depth_test(bool p_enable) {
	if (p_enable != draw_state.depth_test) {
		draw_state.depth_test = p_enable;
		_set_enabled(GL_DEPTH_TEST, p_enable);
	}
}

void RasterizerSceneGLES::_set_cull(uint64_t p_key, bool p_is_reversed) {
	const bool cull_disabled = p_key & SortKey::CULL_DISABLED;
	if (cull_disabled != draw_state.cull_disabled) {
		draw_state.cull_disabled = cull_disabled;
		_set_enabled(GL_CULL_FACE, !cull_disabled);
	}
	// Two reversals cancel out: a mirrored element in a reversed pass has its back faces culled
	// again, while just one of the two makes it the front faces.
	const bool cull_front = p_is_reversed != bool(p_key & SortKey::MIRROR);
	if (cull_front != draw_state.cull_front) {
		draw_state.cull_front = cull_front;
		gl::CullFace(cull_front ? GL_FRONT : GL_BACK);
	}
}

// Around an instance, an outline is drawn where the instance itself left no mark.
bool RasterizerSceneGLES::_set_outline(const RenderList::Element &p_element) {
	// An outlined instance is drawn with its own materials, which mark the stencil, and with its
	// additional material, which draws lines where there is no mark.
	const Outline outline = !p_element.instance->outline ? OUTLINE_NONE
			: p_element.material->is_additional_material ? OUTLINE_LINES
														 : OUTLINE_INSIDE;
	const float line_width = MAX(p_element.material->line_width, 0.0f);
	if (outline == draw_state.outline && line_width == draw_state.line_width) {
		return outline == OUTLINE_LINES;
	}
	draw_state.outline = outline;
	draw_state.line_width = line_width;
	_set_enabled(GL_STENCIL_TEST, outline != OUTLINE_NONE);
	gl::PolygonMode(GL_FRONT_AND_BACK, outline == OUTLINE_LINES ? GL_LINE : GL_FILL);
	if (outline == OUTLINE_LINES) {
		constexpr float MAX_WIDTH = 10;
		gl::StencilOp(GL_KEEP, GL_KEEP, GL_KEEP);
		// Passes where the stencil is still 0, so the buffer has to be cleared to 0 and the
		// instance drawn before its lines.
		gl::StencilFunc(GL_EQUAL, 0, 0xFFFFFFFF);
		const float max_width = MIN(line_width_range[1], MAX_WIDTH);
		// Here line_width is a share of the range that can be drawn: with a range of 1 to 8, 0.5
		// gives 1 + (8 - 1) * 0.5 = 4.5.
		gl::LineWidth(line_width_range[0] + (max_width - line_width_range[0]) * line_width);
	} else {
		if (outline == OUTLINE_INSIDE) {
			// Marks the pixel whether the depth test passes or fails, so hidden parts of the
			// instance get no lines across them either. GL_INCR stops at the highest value;
			// wrapping round to 0 would read as unmarked.
			gl::StencilOp(GL_KEEP, GL_INCR, GL_INCR);
			gl::StencilFunc(GL_ALWAYS, 0, 0xFFFFFFFF);
		}
		// Without outline lines, line_width is the width itself. GL refuses a width of 0, hence
		// the 1.
		gl::LineWidth(line_width > 0 ? line_width : 1);
	}
	return outline == OUTLINE_LINES;
}

// GL gives these constants to the vertices when the array of the attribute is disabled: a normal
// along z and the colour white.
void RasterizerSceneGLES::_set_absent_attributes() {
	gl::VertexAttrib4f(VisualServer::ARRAY_NORMAL, 0, 0, 1, 0);
	gl::VertexAttrib4f(VisualServer::ARRAY_COLOR, 1, 1, 1, 1);
}

// Gives the length of the run, from the first element on, that one instanced call can draw. It is
// at least 1, and p_count must be too, as the first element is read unasked. The run ends at the
// first difference: for the geometries A A B A it is 2, so the order of the list decides how much
// is joined.
int RasterizerSceneGLES::_count_copies(const RenderList::Order *p_elements, int p_count, LightComparison p_are_lit_alike) const {
	const RenderList::Element &first = render_list.base_elements[p_elements[0].index];
	const InstanceBase *instance = first.instance;
	// The copies of a run differ in nothing but their transform. A skeleton, blend values or an
	// outline belong to one instance and can't be shared.
	const auto has_own_shape = [](const InstanceBase *p_instance) {
		return p_instance->skeleton.is_valid() || !p_instance->blend_values.empty() || p_instance->outline;
	};
	if (instance->base_type != VisualServer::INSTANCE_MESH || has_own_shape(instance) ||
			first.material->shader_record->spatial.tells_instances_apart) {
		return 1;
	}
	int count = 1;
	while (count < p_count) {
		const RenderList::Element &next = render_list.base_elements[p_elements[count].index];
		// Equal sort keys also mean the same culling and mirroring, which _set_cull sets once for
		// the whole run. Without p_are_lit_alike the light is not compared.
		if (next.sort_key != first.sort_key || next.geometry != first.geometry || next.material != first.material ||
				next.instance->base_type != VisualServer::INSTANCE_MESH || has_own_shape(next.instance) ||
				(p_are_lit_alike && !p_are_lit_alike(instance, next.instance))) {
			break;
		}
		++count;
	}
	return count;
}

// Writes 12 floats: three rows, each of the basis followed by one part of the origin. An
// unrotated, unscaled transform at (5, 6, 7) gives 1 0 0 5, 0 1 0 6, 0 0 1 7.
static void _get_rows(const Transform &p_transform, float *r_rows) {
	for (int i = 0; i < 3; ++i) {
		const Vector3 &row = p_transform.basis.elements[i];
		const float values[] = { row.x, row.y, row.z, p_transform.origin[i] };
		std::copy(std::begin(values), std::end(values), r_rows + i * 4);
	}
}

// Gives a single instance its transform through the same attributes that _bind_copies fills from a
// buffer. GL reads these constants only while no array is enabled for them in the bound vertex
// array.
void RasterizerSceneGLES::_set_place(const Transform &p_transform) {
	float rows[12];
	_get_rows(p_transform, rows);
	for (int i = 0; i < 3; ++i) {
		gl::VertexAttrib4fv(RasterizerStorageGLES::MultiMesh::INSTANCE_XFORM + i, rows + i * 4);
	}
}

void RasterizerSceneGLES::_bind_copies(const RenderList::Order *p_elements, int p_count) {
	using MultiMesh = RasterizerStorageGLES::MultiMesh;
	constexpr int FLOATS = 12;
	copy_rows.resize(p_count * FLOATS);
	for (int i = 0; i < p_count; ++i) {
		_get_rows(render_list.base_elements[p_elements[i].index].instance->transform, copy_rows.ptr() + i * FLOATS);
	}
	gl::BindBuffer(GL_ARRAY_BUFFER, copy_buffer.make());
	// New storage for each run: draws that were issued before can go on reading the old one.
	gl::BufferData(GL_ARRAY_BUFFER, copy_rows.size() * sizeof(float), copy_rows.ptr(), GL_STREAM_DRAW);
	for (int i = 0; i < 3; ++i) {
		// The rows of a copy lie 48 bytes apart from those of the next, and begin at 0, 16 and 32.
		RasterizerStorageGLES::set_instance_attribute(
				MultiMesh::INSTANCE_XFORM + i, GL_FLOAT, FLOATS * sizeof(float), i * 4 * sizeof(float));
	}
	// The attributes remember the buffer they were set up with, so nothing is lost by unbinding it
	// here.
	gl::BindBuffer(GL_ARRAY_BUFFER, 0);
	// Those of a multimesh may still be there.
	gl::DisableVertexAttribArray(MultiMesh::INSTANCE_COLOR);
	gl::DisableVertexAttribArray(MultiMesh::INSTANCE_CUSTOM);
}

// An index count of 0 draws the vertices in their order, and an instance count of 0 makes a plain
// call. With indices, the null pointer is an offset into the element buffer of the bound vertex
// array.
void RasterizerSceneGLES::_draw_primitives(
		VisualServer::PrimitiveType p_primitive, int p_vertex_count, int p_index_count, GLenum p_index_type, int p_instance_count) {
	const GLenum primitive = PRIMITIVES[p_primitive];
	if (p_index_count > 0) {
		if (p_instance_count > 0) {
			gl::DrawElementsInstanced(primitive, p_index_count, p_index_type, nullptr, p_instance_count);
		} else {
			gl::DrawElements(primitive, p_index_count, p_index_type, nullptr);
		}
	} else if (p_instance_count > 0) {
		gl::DrawArraysInstanced(primitive, 0, p_vertex_count, p_instance_count);
	} else {
		gl::DrawArrays(primitive, 0, p_vertex_count);
	}
	// 36 indices drawn for 10 instances count as 360; a plain call counts once.
	storage->info.render.vertices_count += uint64_t(p_index_count > 0 ? p_index_count : p_vertex_count) * MAX(p_instance_count, 1);
}

// The array of an attribute, which may have fewer entries than there are vertices: the first ones then have what the first entry says.
template <typename T>
static void _stream(const Vector<T> &p_entries, int p_vertex_count, GLuint p_index, uintptr_t &r_offset) {
	if (p_entries.empty()) {
		gl::DisableVertexAttribArray(p_index);
		return;
	}
	// With 4 vertices and the entries a and b, 2 are missing and the buffer gets a a a b.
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
	// The number of components follows from the type, 3 for a Vector3 and 4 for a Color, so T must
	// consist of floats alone.
	gl::VertexAttribPointer(p_index, sizeof(T) / sizeof(float), GL_FLOAT, GL_FALSE, sizeof(T), _get_offset(r_offset));
	// Moves on by one entry for each vertex, padding included. _draw_immediate reserves its space
	// by the same sum.
	r_offset += p_vertex_count * sizeof(T);
}

void RasterizerSceneGLES::_draw_immediate(const RenderList::Element &p_element) {
	const RasterizerStorageGLES::Immediate *immediate = static_cast<RasterizerStorageGLES::Immediate *>(p_element.geometry);
	if (immediate->building) {
		return;
	}
	// The first texture of the material gives way to that of a chunk.
	bool has_own_texture = false;
	const auto restore_texture = [&] {
		// Does its work once: further calls do nothing until another chunk brings a texture.
		if (std::exchange(has_own_texture, false)) {
			storage->bind_material_textures(p_element.material, p_element.material->shader_record, 0);
		}
	};
	_set_place(p_element.instance->transform);
	gl::BindVertexArray(immediate_array);
	gl::BindBuffer(GL_ARRAY_BUFFER, immediate_buffer);
	for (const RasterizerStorageGLES::Immediate::Chunk &c : immediate->chunks) {
		const int count = c.vertices.size();
		if (count == 0) {
			continue;
		}
		// Must agree with what _stream writes below. With 4-byte floats, 4 vertices with colours
		// and UVs take (12 + 16 + 8) * 4 = 144 bytes.
		uint64_t size = sizeof(Vector3);
		size += c.normals.empty() ? 0 : sizeof(Vector3);
		size += c.tangents.empty() ? 0 : sizeof(Plane);
		size += c.colors.empty() ? 0 : sizeof(Color);
		size += c.uvs.empty() ? 0 : sizeof(Vector2);
		size += c.uvs2.empty() ? 0 : sizeof(Vector2);
		size *= count;
		CONTINUE_IF(size > INT32_MAX);
		// Chunks are written one behind the other, across elements too. With 900 of 1000 bytes
		// used, a chunk of 144 doesn't fit: the buffer gets new storage and is filled from 0
		// again.
		if (immediate_buffer_used + size > immediate_buffer_size) {
			// What was drawn last may still be read.
			immediate_buffer_size = MAX(immediate_buffer_size, uint32_t(size));
			gl::BufferData(GL_ARRAY_BUFFER, immediate_buffer_size, nullptr, GL_DYNAMIC_DRAW);
			immediate_buffer_used = 0;
		}

		gl::ActiveTexture(GL_TEXTURE0);
		if (storage->bind_texture(c.texture, true)) {
			has_own_texture = true;
		} else {
			restore_texture();
		}
		// For chunks without normals or colours, whose arrays _stream disables.
		_set_absent_attributes();
		uintptr_t offset = immediate_buffer_used;
		_stream(c.normals, count, VisualServer::ARRAY_NORMAL, offset);
		_stream(c.tangents, count, VisualServer::ARRAY_TANGENT, offset);
		_stream(c.colors, count, VisualServer::ARRAY_COLOR, offset);
		_stream(c.uvs, count, VisualServer::ARRAY_TEX_UV, offset);
		_stream(c.uvs2, count, VisualServer::ARRAY_TEX_UV2, offset);
		_stream(c.vertices, count, VisualServer::ARRAY_VERTEX, offset);
		immediate_buffer_used = offset;
		_draw_primitives(c.primitive, count, 0, 0, 0);
	}
	// The next element may have the same material and must find its first texture in place.
	restore_texture();
	gl::BindBuffer(GL_ARRAY_BUFFER, 0);
}
