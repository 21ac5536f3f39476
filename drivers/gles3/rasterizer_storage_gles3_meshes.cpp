// Surfaces of meshes in buffers, and what instances and bones add to them.
#include "drivers/gles3/rasterizer_storage_gles3.h"

using Attrib = RasterizerStorageGLES3::Attrib;
using Surface = RasterizerStorageGLES3::Surface;

struct AttribRow {
	GLint size;
	GLenum type;
	GLenum compressed_type;
	// So that the compressed ones go from 0 or -1 to 1.
	GLboolean is_normalized;
};

static constexpr AttribRow ATTRIBS[] = {
	{ 3, GL_FLOAT, GL_HALF_FLOAT, GL_FALSE },
	{ 3, GL_FLOAT, GL_BYTE, GL_TRUE },
	{ 4, GL_FLOAT, GL_BYTE, GL_TRUE },
	{ 4, GL_FLOAT, GL_UNSIGNED_BYTE, GL_TRUE },
	{ 2, GL_FLOAT, GL_HALF_FLOAT, GL_FALSE },
	{ 2, GL_FLOAT, GL_HALF_FLOAT, GL_FALSE },
	{ 4, GL_UNSIGNED_BYTE, GL_UNSIGNED_BYTE, GL_FALSE },
	{ 4, GL_FLOAT, GL_UNSIGNED_SHORT, GL_TRUE },
	{ 1, GL_UNSIGNED_SHORT, GL_UNSIGNED_SHORT, GL_FALSE },
};
static_assert(std::size(ATTRIBS) == VisualServer::ARRAY_MAX);

static void _describe(Surface *p_surface) {
	const uint32_t format = p_surface->format;
	uint32_t offsets[VisualServer::ARRAY_MAX];
	const GLsizei stride = VisualServer::get_singleton()->mesh_surface_make_offsets_from_format(
			format, p_surface->array_len, p_surface->index_array_len, offsets);
	for (int i = 0; i < VisualServer::ARRAY_MAX; ++i) {
		Attrib &attrib = p_surface->attribs[i];
		attrib.stride = stride;
		if (!(format & 1 << i)) {
			continue;
		}
		const bool is_compressed = format & 1 << (VisualServer::ARRAY_MAX + i);
		attrib.enabled = true;
		attrib.offset = offsets[i];
		attrib.size = ATTRIBS[i].size;
		attrib.type = is_compressed ? ATTRIBS[i].compressed_type : ATTRIBS[i].type;
		attrib.normalized = is_compressed && ATTRIBS[i].is_normalized;
		if (i == VisualServer::ARRAY_VERTEX) {
			attrib.size = format & VisualServer::ARRAY_FLAG_USE_2D_VERTICES ? 2 : (is_compressed ? 4 : 3);
		} else if (i == VisualServer::ARRAY_BONES) {
			attrib.integer = true;
			attrib.type = format & VisualServer::ARRAY_FLAG_USE_16_BIT_BONES ? GL_UNSIGNED_SHORT : GL_UNSIGNED_BYTE;
		} else if (i == VisualServer::ARRAY_INDEX) {
			attrib.type = p_surface->get_index_type();
			attrib.stride = p_surface->has_long_indices() ? 4 : 2;
			attrib.offset = 0;
		}
	}
}

// The array remembers both buffers.
static void _make_array(VertexArrayName &r_array, const Surface *p_surface, GLuint p_vertices, GLuint p_indices) {
	gl::BindVertexArray(r_array.make());
	gl::BindBuffer(GL_ARRAY_BUFFER, p_vertices);
	for (int i = 0; i < VisualServer::ARRAY_INDEX; ++i) {
		const Attrib &attrib = p_surface->attribs[i];
		if (!attrib.enabled) {
			continue;
		}
		const void *offset = reinterpret_cast<const void *>(uintptr_t(attrib.offset));
		if (attrib.integer) {
			gl::VertexAttribIPointer(i, attrib.size, attrib.type, attrib.stride, offset);
		} else {
			gl::VertexAttribPointer(i, attrib.size, attrib.type, attrib.normalized, attrib.stride, offset);
		}
		gl::EnableVertexAttribArray(i);
	}
	gl::BindBuffer(GL_ELEMENT_ARRAY_BUFFER, p_indices);
	gl::BindVertexArray(0);
	gl::BindBuffer(GL_ARRAY_BUFFER, 0);
}

// Indices too: only a vertex array that is bound cares where they go.
static void _fill_buffer(BufferName &r_buffer, const PoolVector<uint8_t> &p_data, GLenum p_usage) {
	gl::BindBuffer(GL_ARRAY_BUFFER, r_buffer.make());
	gl::BufferData(GL_ARRAY_BUFFER, p_data.size(), p_data.read().ptr(), p_usage);
	gl::BindBuffer(GL_ARRAY_BUFFER, 0);
}

// Three lines for each triangle.
static void _make_wireframe(Surface *p_surface) {
	const bool has_indices = p_surface->index_array_len > 0;
	const int count = (has_indices ? p_surface->index_array_len : p_surface->array_len) / 3 * 3;
	LocalVector<uint32_t> lines;
	lines.reserve(count * 2);
	const PoolVector<uint8_t>::Read read = p_surface->index_array.read();
	const auto get_index = [&read, p_surface, has_indices](int p_place) -> uint32_t {
		if (!has_indices) {
			return p_place;
		}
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
	gl::BindBuffer(GL_ARRAY_BUFFER, p_surface->index_wireframe_id.make());
	gl::BufferData(GL_ARRAY_BUFFER, lines.size() * sizeof(uint32_t), lines.ptr(), GL_STATIC_DRAW);
	p_surface->index_wireframe_len = lines.size();
	_make_array(p_surface->array_wireframe_id, p_surface, p_surface->vertex_id, p_surface->index_wireframe_id);
	_make_array(p_surface->instancing_array_wireframe_id, p_surface, p_surface->vertex_id, p_surface->index_wireframe_id);
}

void RasterizerStorageGLES3::_upload_surface(RasterizerStorageMemory::Surface *p_surface) {
	Surface *surface = static_cast<Surface *>(p_surface);
	_describe(surface);
	// Whoever made it will change it often.
	constexpr uint32_t DYNAMIC_UPDATE = 1 << 20;
	const bool is_dynamic = surface->format & DYNAMIC_UPDATE;
	_fill_buffer(surface->vertex_id, surface->array, is_dynamic ? GL_DYNAMIC_DRAW : GL_STATIC_DRAW);
	if (surface->format & VisualServer::ARRAY_FORMAT_INDEX) {
		_fill_buffer(surface->index_id, surface->index_array, GL_STATIC_DRAW);
	}
	_make_array(surface->array_id, surface, surface->vertex_id, surface->index_id);
	_make_array(surface->instancing_array_id, surface, surface->vertex_id, surface->index_id);
	if (config.generate_wireframes && surface->primitive == VisualServer::PRIMITIVE_TRIANGLES) {
		_make_wireframe(surface);
	}
	for (const PoolVector<uint8_t> &array : surface->blend_shape_arrays) {
		Surface::BlendShape shape;
		_fill_buffer(shape.vertex_id, array, GL_STATIC_DRAW);
		_make_array(shape.array_id, surface, shape.vertex_id, 0);
		surface->blend_shapes.push_back(std::move(shape));
	}
	surface->total_data_size.set(
			&info.vertex_mem, uint64_t(surface->array_byte_size) * (1 + surface->blend_shapes.size()) + surface->index_array_byte_size);

	surface->array = PoolVector<uint8_t>();
	surface->index_array = PoolVector<uint8_t>();
	surface->blend_shape_arrays.clear();
}

void RasterizerStorageGLES3::_upload_region(RasterizerStorageMemory::Surface *p_surface, int p_offset, const PoolVector<uint8_t> &p_data) {
	gl::BindBuffer(GL_ARRAY_BUFFER, static_cast<Surface *>(p_surface)->vertex_id);
	gl::BufferSubData(GL_ARRAY_BUFFER, p_offset, p_data.size(), p_data.read().ptr());
	gl::BindBuffer(GL_ARRAY_BUFFER, 0);
}

static PoolVector<uint8_t> _read_buffer(GLuint p_buffer, int p_size) {
	PoolVector<uint8_t> data;
	if (p_size > 0) {
		FAIL_IF_V(data.resize(p_size) != OK, data);
		gl::BindBuffer(GL_ARRAY_BUFFER, p_buffer);
		gl::GetBufferSubData(GL_ARRAY_BUFFER, 0, p_size, data.write().ptr());
		gl::BindBuffer(GL_ARRAY_BUFFER, 0);
	}
	return data;
}

PoolVector<uint8_t> RasterizerStorageGLES3::mesh_surface_get_array(const RID &p_mesh, int p_surface) const {
	const Surface *surface = static_cast<Surface *>(_find_surface(p_mesh, p_surface));
	return surface ? _read_buffer(surface->vertex_id, surface->array_byte_size) : PoolVector<uint8_t>();
}

PoolVector<uint8_t> RasterizerStorageGLES3::mesh_surface_get_index_array(const RID &p_mesh, int p_surface) const {
	const Surface *surface = static_cast<Surface *>(_find_surface(p_mesh, p_surface));
	return surface ? _read_buffer(surface->index_id, surface->index_array_byte_size) : PoolVector<uint8_t>();
}

Vector<PoolVector<uint8_t>> RasterizerStorageGLES3::mesh_surface_get_blend_shapes(const RID &p_mesh, int p_surface) const {
	Vector<PoolVector<uint8_t>> arrays;
	if (const Surface *surface = static_cast<Surface *>(_find_surface(p_mesh, p_surface))) {
		for (const Surface::BlendShape &shape : surface->blend_shapes) {
			arrays.push_back(_read_buffer(shape.vertex_id, surface->array_byte_size));
		}
	}
	return arrays;
}

// What the program for blend shapes writes: 32 bits for each number.
static int _get_blended_components(const Surface *p_surface, int p_kind) {
	constexpr int COMPONENTS[] = { 3, 3, 4, 4, 2, 2, 4, 4 };
	if (!p_surface->attribs[p_kind].enabled) {
		return 0;
	}
	const bool is_2d = p_surface->format & VisualServer::ARRAY_FLAG_USE_2D_VERTICES;
	return p_kind == VisualServer::ARRAY_VERTEX && is_2d ? 2 : COMPONENTS[p_kind];
}

static void _set_blended_attribs(const Surface *p_surface, GLuint p_buffer, int p_first, GLsizei p_stride) {
	gl::BindBuffer(GL_ARRAY_BUFFER, p_buffer);
	uintptr_t offset = 0;
	for (int i = 0; i < VisualServer::ARRAY_INDEX; ++i) {
		const int size = _get_blended_components(p_surface, i);
		if (size == 0) {
			gl::DisableVertexAttribArray(p_first + i);
			continue;
		}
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
	BufferName *buffers = resources.transform_feedback_buffers;
	const int64_t size = int64_t(stride) * p_surface->array_len;
	if (!buffers[0] || size > resources.transform_feedback_size) {
		resources.transform_feedback_size = MAX(int64_t(resources.transform_feedback_size), size);
		for (int i = 0; i < 2; ++i) {
			gl::BindBuffer(GL_ARRAY_BUFFER, buffers[i].make());
			gl::BufferData(GL_ARRAY_BUFFER, resources.transform_feedback_size, nullptr, GL_STREAM_DRAW);
		}
		gl::BindBuffer(GL_ARRAY_BUFFER, 0);
	}

	const int shape_count = MIN(int(p_surface->blend_shapes.size()), p_weights.size());
	float base_weight = 1;
	if (p_surface->mesh->blend_shape_mode == VisualServer::BLEND_SHAPE_MODE_NORMALIZED) {
		for (int i = 0; i < shape_count; ++i) {
			base_weight -= p_weights[i];
		}
	}
	const auto draw = [&](float p_weight, GLuint p_array, GLuint p_target) {
		shader.set_uniform(BlendShapeShaderGLES3::BLEND_AMOUNT, p_weight);
		gl::BindVertexArray(p_array);
		gl::BindBufferBase(GL_TRANSFORM_FEEDBACK_BUFFER, 0, p_target);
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
		if (Math::abs(p_weights[i]) < SMALLEST) {
			continue;
		}
		const GLuint array = p_surface->blend_shapes[i].array_id;
		gl::BindVertexArray(array);
		_set_blended_attribs(p_surface, buffers[0], 8, stride);
		draw(p_weights[i], array, buffers[1]);
		std::swap(buffers[0], buffers[1]);
	}
	gl::Disable(GL_RASTERIZER_DISCARD);
	gl::BindBufferBase(GL_TRANSFORM_FEEDBACK_BUFFER, 0, 0);

	gl::BindVertexArray(resources.transform_feedback_array.make());
	_set_blended_attribs(p_surface, buffers[0], 0, stride);
	gl::BindBuffer(GL_ELEMENT_ARRAY_BUFFER, p_surface->index_array_len > 0 ? GLuint(p_surface->index_id) : 0);
}

void RasterizerStorageGLES3::_upload_multimesh(RasterizerStorageMemory::MultiMesh *p_multimesh) {
	MultiMesh *multimesh = static_cast<MultiMesh *>(p_multimesh);
	if (multimesh->size == 0) {
		multimesh->buffer.release();
		return;
	}
	gl::BindBuffer(GL_ARRAY_BUFFER, multimesh->buffer.make());
	gl::BufferData(GL_ARRAY_BUFFER, multimesh->data.size() * sizeof(float), multimesh->data.ptr(), GL_DYNAMIC_DRAW);
	gl::BindBuffer(GL_ARRAY_BUFFER, 0);
}

void RasterizerStorageGLES3::_upload_skeleton(RasterizerStorageMemory::Skeleton *p_skeleton) {
	Skeleton *skeleton = static_cast<Skeleton *>(p_skeleton);
	const int height = skeleton->texture_data.size() / Skeleton::ROW_SIZE;
	if (height == 0) {
		skeleton->texture.release();
		skeleton->texture_height = 0;
		return;
	}
	constexpr int WIDTH = Skeleton::ROW_SIZE / 4;
	const float *texels = skeleton->texture_data.ptr();
	gl::ActiveTexture(GL_TEXTURE0);
	gl::BindTexture(GL_TEXTURE_2D, skeleton->texture.make());
	if (skeleton->texture_height == height) {
		gl::TexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, WIDTH, height, GL_RGBA, GL_FLOAT, texels);
	} else {
		gl::TexImage2D(GL_TEXTURE_2D, 0, GL_RGBA32F, WIDTH, height, 0, GL_RGBA, GL_FLOAT, texels);
		gl::TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_NEAREST);
		gl::TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
		gl::TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_S, GL_CLAMP_TO_EDGE);
		gl::TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_T, GL_CLAMP_TO_EDGE);
		skeleton->texture_height = height;
	}
	gl::BindTexture(GL_TEXTURE_2D, 0);
}
