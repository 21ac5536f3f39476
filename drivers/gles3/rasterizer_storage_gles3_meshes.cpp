// Surfaces of meshes as arrays that are bound in one go, lines around their triangles, and their blend shapes.
#include "drivers/gles3/rasterizer_storage_gles3.h"

using Surface = RasterizerStorageGLES3::Surface;

// Three lines for each triangle.
void RasterizerStorageGLES3::_make_wireframe(Surface *p_surface, const PoolVector<uint8_t> &p_indices) {
	const bool has_indices = p_surface->index_array_len > 0;
	// Rounding down drops corners that don't fill a triangle: 8 indices count as 6 and give 12
	// line ends.
	const int count = (has_indices ? p_surface->index_array_len : p_surface->array_len) / 3 * 3;
	LocalVector<uint32_t> lines;
	lines.reserve(count * 2);
	const PoolVector<uint8_t>::Read read = p_indices.read();
	const auto get_index = [&read, p_surface, has_indices](int p_place) -> uint32_t {
		if (!has_indices) {
			return p_place;
		}
		// Cleared first, because a short index fills only two of the four bytes.
		uint32_t index = 0;
		const int size = p_surface->has_long_indices() ? 4 : 2;
		memcpy(&index, read.ptr() + p_place * size, size);
		return index;
	};
	for (int i = 0; i < count; i += 3) {
		for (const int corner : { 0, 1, 1, 2, 2, 0 }) {
			lines.push_back(get_index(i + corner));
		}
	}
	// The indices go in through GL_ARRAY_BUFFER because the element binding belongs to whichever
	// vertex array is bound, and would be changed there.
	gl::BindBuffer(GL_ARRAY_BUFFER, p_surface->index_wireframe_id.make());
	gl::BufferData(GL_ARRAY_BUFFER, lines.size() * sizeof(uint32_t), lines.ptr(), GL_STATIC_DRAW);
	p_surface->index_wireframe_len = lines.size();
	_make_array(p_surface->array_wireframe_id, p_surface, p_surface->vertex_id, p_surface->index_wireframe_id);
	_make_array(p_surface->instancing_array_wireframe_id, p_surface, p_surface->vertex_id, p_surface->index_wireframe_id);
}

void RasterizerStorageGLES3::_upload_surface(RasterizerStorageMemory::Surface *p_surface) {
	Surface *surface = static_cast<Surface *>(p_surface);
	// Held across the base class's upload, so that the wireframe gets its indices whatever that
	// call does with the surface's own.
	const PoolVector<uint8_t> indices = surface->index_array;
	RasterizerStorageGLES::_upload_surface(surface);
	if (config.generate_wireframes && surface->primitive == VisualServer::PRIMITIVE_TRIANGLES) {
		_make_wireframe(surface, indices);
	}
	// The arrays keep the order of `blend_shapes`, as mesh_render_blend_shapes() uses one index
	// for both. They need no index buffer, since shapes are drawn as plain points.
	for (const BufferName &shape : surface->blend_shapes) {
		VertexArrayName array;
		_make_array(array, surface, shape, 0);
		surface->blend_shape_array_ids.push_back(std::move(array));
	}
}

// What the program for blend shapes writes: 32 bits for each number.
static int _get_blended_components(const Surface *p_surface, int p_kind) {
	// The order is that of the array kinds before ARRAY_INDEX. A surface with 3D vertices, normals
	// and UVs takes 3 + 3 + 2 = 8 numbers, so 32 bytes for each vertex.
	constexpr int COMPONENTS[] = { 3, 3, 4, 4, 2, 2, 4, 4 };
	if (!p_surface->attribs[p_kind].enabled) {
		return 0;
	}
	const bool is_2d = p_surface->format & VisualServer::ARRAY_FLAG_USE_2D_VERTICES;
	return p_kind == VisualServer::ARRAY_VERTEX && is_2d ? 2 : COMPONENTS[p_kind];
}

// The settings go into the vertex array that is bound, so the caller binds it first. `p_first`
// shifts the locations: 8 puts the blended result beside a shape's own attributes, 0 puts it in
// their place.
static void _set_blended_attribs(const Surface *p_surface, GLuint p_buffer, int p_first, GLsizei p_stride) {
	gl::BindBuffer(GL_ARRAY_BUFFER, p_buffer);
	uintptr_t offset = 0;
	for (int i = 0; i < VisualServer::ARRAY_INDEX; ++i) {
		const int size = _get_blended_components(p_surface, i);
		if (size == 0) {
			// The array may still have this location enabled from an earlier call.
			gl::DisableVertexAttribArray(p_first + i);
			continue;
		}
		// Bone indices must reach the shader as integers. They are 32 bits wide as well, so the
		// offset grows as it does for floats.
		if (i == VisualServer::ARRAY_BONES) {
			gl::VertexAttribIPointer(p_first + i, size, GL_UNSIGNED_INT, p_stride, reinterpret_cast<const void *>(offset));
		} else {
			gl::VertexAttribPointer(p_first + i, size, GL_FLOAT, GL_FALSE, p_stride, reinterpret_cast<const void *>(offset));
		}
		gl::EnableVertexAttribArray(p_first + i);
		offset += size * sizeof(float);
	}
	gl::BindBuffer(GL_ARRAY_BUFFER, 0);
}

// The weighted base goes into the first buffer. Then each shape reads the sum so far from there,
// writes the new one into the second, and the two trade places. At the end the vertex array with
// the result is left bound for drawing. The buffers are shared by all surfaces, so the result
// lasts only until the next call.
void RasterizerStorageGLES3::mesh_render_blend_shapes(const Surface *p_surface, const Vector<float> &p_weights) {
	BlendShapeShaderGLES3 &shader = shaders.blend_shapes;
	shader.set_conditional(BlendShapeShaderGLES3::ENABLE_NORMAL, p_surface->attribs[VisualServer::ARRAY_NORMAL].enabled);
	shader.set_conditional(BlendShapeShaderGLES3::ENABLE_TANGENT, p_surface->attribs[VisualServer::ARRAY_TANGENT].enabled);
	shader.set_conditional(BlendShapeShaderGLES3::ENABLE_COLOR, p_surface->attribs[VisualServer::ARRAY_COLOR].enabled);
	shader.set_conditional(BlendShapeShaderGLES3::ENABLE_UV, p_surface->attribs[VisualServer::ARRAY_TEX_UV].enabled);
	shader.set_conditional(BlendShapeShaderGLES3::ENABLE_UV2, p_surface->attribs[VisualServer::ARRAY_TEX_UV2].enabled);
	shader.set_conditional(BlendShapeShaderGLES3::ENABLE_SKELETON, p_surface->attribs[VisualServer::ARRAY_WEIGHTS].enabled);
	shader.set_conditional(BlendShapeShaderGLES3::USE_2D_VERTEX, p_surface->format & VisualServer::ARRAY_FLAG_USE_2D_VERTICES);

	GLsizei stride = 0;
	for (int i = 0; i < VisualServer::ARRAY_INDEX; ++i) {
		stride += _get_blended_components(p_surface, i) * sizeof(float);
	}
	BufferName *buffers = transform_feedback_buffers;
	const int64_t size = int64_t(stride) * p_surface->array_len;
	// The buffers only grow, and both together, because either can end up as the target.
	if (!buffers[0] || size > transform_feedback_size) {
		transform_feedback_size = MAX(int64_t(transform_feedback_size), size);
		for (int i = 0; i < 2; ++i) {
			gl::BindBuffer(GL_ARRAY_BUFFER, buffers[i].make());
			gl::BufferData(GL_ARRAY_BUFFER, transform_feedback_size, nullptr, GL_STREAM_DRAW);
		}
		gl::BindBuffer(GL_ARRAY_BUFFER, 0);
	}

	// Weights without a shape and shapes without a weight are ignored.
	const int shape_count = MIN(int(p_surface->blend_shapes.size()), p_weights.size());
	float base_weight = 1;
	// Here the weights of base and shapes add up to 1: with shapes at 0.25 and 0.5 the base keeps
	// 0.25.
	if (p_surface->mesh->blend_shape_mode == VisualServer::BLEND_SHAPE_MODE_NORMALIZED) {
		for (int i = 0; i < shape_count; ++i) {
			base_weight -= p_weights[i];
		}
	}
	const auto draw = [&](float p_weight, GLuint p_array, GLuint p_target) {
		shader.set_uniform(BlendShapeShaderGLES3::BLEND_AMOUNT, p_weight);
		gl::BindVertexArray(p_array);
		gl::BindBufferBase(GL_TRANSFORM_FEEDBACK_BUFFER, 0, p_target);
		// Points give one output for each vertex in the same order, so the surface's indices still
		// fit the result.
		gl::BeginTransformFeedback(GL_POINTS);
		gl::DrawArrays(GL_POINTS, 0, p_surface->array_len);
		gl::EndTransformFeedback();
	};
	gl::Enable(GL_RASTERIZER_DISCARD);
	shader.set_conditional(BlendShapeShaderGLES3::ENABLE_BLEND, false);
	shader.bind();
	draw(base_weight, p_surface->array_id, buffers[0]);
	shader.set_conditional(BlendShapeShaderGLES3::ENABLE_BLEND, true);
	shader.bind();
	for (int i = 0; i < shape_count; ++i) {
		constexpr float SMALLEST = 1e-10;
		// Skipping also skips the swap, so the first buffer still holds the latest sum.
		if (Math::abs(p_weights[i]) < SMALLEST) {
			continue;
		}
		const GLuint array = p_surface->blend_shape_array_ids[i];
		// _set_blended_attribs() writes into the bound array, so this can't wait for the binding
		// in draw().
		gl::BindVertexArray(array);
		_set_blended_attribs(p_surface, buffers[0], 8, stride);
		draw(p_weights[i], array, buffers[1]);
		std::swap(buffers[0], buffers[1]);
	}
	gl::Disable(GL_RASTERIZER_DISCARD);
	// The result is about to be read as vertices, so it must no longer be bound as a target.
	gl::BindBufferBase(GL_TRANSFORM_FEEDBACK_BUFFER, 0, 0);

	gl::BindVertexArray(transform_feedback_array.make());
	_set_blended_attribs(p_surface, buffers[0], 0, stride);
	// The vertex array remembers this binding, so it is set for each surface, and to 0 for one
	// without indices.
	gl::BindBuffer(GL_ELEMENT_ARRAY_BUFFER, p_surface->index_array_len > 0 ? GLuint(p_surface->index_id) : 0);
}
