// Surfaces of meshes in buffers, and what instances and bones add to them.
#include "drivers/gles_common/rasterizer_storage_gles.h"

using Attrib = RasterizerStorageGLES::Attrib;
using Surface = RasterizerStorageGLES::Surface;

// How one kind of vertex data is laid out, plain and compressed. _describe overrides some of it
// for positions, bones and indices.
struct AttribRow {
	GLint size;
	GLenum type;
	GLenum compressed_type;
	// True where compressed numbers stand for 0 to 1 or -1 to 1.
	GLboolean is_normalized;
};

// Rows are found by the array's number in VisualServer, so their order matters. The assertion
// below notices a missing row, but not two that are swapped.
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

// Turns the format bits into what _make_array needs: size, type, stride and offset for each array
// present.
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
		// The bits for compression follow those for presence. With nine arrays, array 1 is present
		// by bit 1 and compressed by bit 10.
		const bool is_compressed = format & 1 << (VisualServer::ARRAY_MAX + i);
		attrib.enabled = true;
		attrib.offset = offsets[i];
		attrib.size = ATTRIBS[i].size;
		attrib.type = is_compressed ? ATTRIBS[i].compressed_type : ATTRIBS[i].type;
		attrib.normalized = is_compressed && ATTRIBS[i].is_normalized;
		if (i == VisualServer::ARRAY_VERTEX) {
			// Compressed positions take four half floats, 8 bytes, though the table says three.
			// Flat vertices have two numbers either way.
			attrib.size = format & VisualServer::ARRAY_FLAG_USE_2D_VERTICES ? 2 : (is_compressed ? 4 : 3);
		} else if (i == VisualServer::ARRAY_BONES) {
			attrib.integer = true;
			// The width of bone numbers has a flag of its own, so the compression bit does not
			// decide it.
			attrib.type = format & VisualServer::ARRAY_FLAG_USE_16_BIT_BONES ? GL_UNSIGNED_SHORT : GL_UNSIGNED_BYTE;
		} else if (i == VisualServer::ARRAY_INDEX) {
			attrib.type = p_surface->get_index_type();
			attrib.stride = p_surface->has_long_indices() ? 4 : 2;
			// Indices live in a buffer of their own, so they start at 0 and step by one index
			// rather than by a whole vertex.
			attrib.offset = 0;
		}
	}
}

// Indices too: only a vertex array that is bound cares where they go.
static void _fill_buffer(BufferName &r_buffer, const PoolVector<uint8_t> &p_data, GLenum p_usage) {
	gl::BindBuffer(GL_ARRAY_BUFFER, r_buffer.make());
	// The read access lasts until the end of this statement, and GL has copied the bytes by then.
	gl::BufferData(GL_ARRAY_BUFFER, p_data.size(), p_data.read().ptr(), p_usage);
	gl::BindBuffer(GL_ARRAY_BUFFER, 0);
}

void RasterizerStorageGLES::_make_array(VertexArrayName &r_array, const Surface *p_surface, GLuint p_vertices, GLuint p_indices) const {
	gl::BindVertexArray(r_array.make());
	gl::BindBuffer(GL_ARRAY_BUFFER, p_vertices);
	// Indices are left out: they are no attribute, and reach the array through the element buffer
	// below.
	for (int i = 0; i < VisualServer::ARRAY_INDEX; ++i) {
		const Attrib &attrib = p_surface->attribs[i];
		if (!attrib.enabled) {
			continue;
		}
		const void *offset = reinterpret_cast<const void *>(uintptr_t(attrib.offset));
		// Integer attributes keep whole numbers for the shader. Without uniform blocks they go as
		// floats that are not normalized, so bone 3 arrives as 3.0.
		if (attrib.integer && config.has_uniform_blocks) {
			gl::VertexAttribIPointer(i, attrib.size, attrib.type, attrib.stride, offset);
		} else {
			gl::VertexAttribPointer(i, attrib.size, attrib.type, attrib.normalized, attrib.stride, offset);
		}
		gl::EnableVertexAttribArray(i);
	}
	// A vertex array stores this binding, so it must happen while the array is bound.
	gl::BindBuffer(GL_ELEMENT_ARRAY_BUFFER, p_indices);
	gl::BindVertexArray(0);
	gl::BindBuffer(GL_ARRAY_BUFFER, 0);
}

// Moves a surface into GL buffers, then drops the copies in memory that are no longer needed. The
// layout comes first, because both vertex arrays are built from it.
void RasterizerStorageGLES::_upload_surface(RasterizerStorageMemory::Surface *p_surface) {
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
	// Enabled attributes and divisors belong to the vertex array, so a second one can carry those
	// of instances without disturbing the first.
	_make_array(surface->instancing_array_id, surface, surface->vertex_id, surface->index_id);
	for (const PoolVector<uint8_t> &array : surface->blend_shape_arrays) {
		BufferName shape;
		_fill_buffer(shape, array, GL_STATIC_DRAW);
		// Moving hands the buffer's name to the list, so the local one does not free it when it
		// goes.
		surface->blend_shapes.push_back(std::move(shape));
	}
	// Counted after the blend shapes are in, as each is as large as the vertices. 1000 bytes of
	// vertices, two shapes and 200 bytes of indices make 3200.
	surface->total_data_size.set(
			&info.vertex_mem, uint64_t(surface->array_byte_size) * (1 + surface->blend_shapes.size()) + surface->index_array_byte_size);

	// Skinning in software reads the vertices in memory, so surfaces with bones keep them there.
	// The getters below read from GL, and work whether or not a copy was kept.
	const bool is_moved_here = config.use_skeleton_software && surface->format & VisualServer::ARRAY_FORMAT_BONES;
	if (!is_moved_here) {
		surface->array = PoolVector<uint8_t>();
	}
	surface->index_array = PoolVector<uint8_t>();
	surface->blend_shape_arrays.clear();
}

void RasterizerStorageGLES::_upload_region(RasterizerStorageMemory::Surface *p_surface, int p_offset, const PoolVector<uint8_t> &p_data) {
	gl::BindBuffer(GL_ARRAY_BUFFER, static_cast<Surface *>(p_surface)->vertex_id);
	gl::BufferSubData(GL_ARRAY_BUFFER, p_offset, p_data.size(), p_data.read().ptr());
	gl::BindBuffer(GL_ARRAY_BUFFER, 0);
	// Where a copy stayed in memory it must get the same bytes, or software skinning would use old
	// vertices.
	if (!p_surface->array.empty()) {
		RasterizerStorageMemory::_upload_region(p_surface, p_offset, p_data);
	}
}

static PoolVector<uint8_t> _read_buffer(GLuint p_buffer, int p_size) {
	PoolVector<uint8_t> data;
	// An empty buffer gives an empty array without asking GL.
	if (p_size > 0) {
		FAIL_IF_V(data.resize(p_size) != OK, data);
		// Indices are read through the array target too, so no vertex array has its index buffer
		// changed.
		gl::BindBuffer(GL_ARRAY_BUFFER, p_buffer);
		gl::GetBufferSubData(GL_ARRAY_BUFFER, 0, p_size, data.write().ptr());
		gl::BindBuffer(GL_ARRAY_BUFFER, 0);
	}
	return data;
}

PoolVector<uint8_t> RasterizerStorageGLES::mesh_surface_get_array(const RID &p_mesh, int p_surface) const {
	const Surface *surface = static_cast<Surface *>(_find_surface(p_mesh, p_surface));
	// The size is taken from the record, since the array itself is usually empty after the upload.
	return surface ? _read_buffer(surface->vertex_id, surface->array_byte_size) : PoolVector<uint8_t>();
}

PoolVector<uint8_t> RasterizerStorageGLES::mesh_surface_get_index_array(const RID &p_mesh, int p_surface) const {
	const Surface *surface = static_cast<Surface *>(_find_surface(p_mesh, p_surface));
	return surface ? _read_buffer(surface->index_id, surface->index_array_byte_size) : PoolVector<uint8_t>();
}

Vector<PoolVector<uint8_t>> RasterizerStorageGLES::mesh_surface_get_blend_shapes(const RID &p_mesh, int p_surface) const {
	Vector<PoolVector<uint8_t>> arrays;
	if (const Surface *surface = static_cast<Surface *>(_find_surface(p_mesh, p_surface))) {
		for (const BufferName &shape : surface->blend_shapes) {
			arrays.push_back(_read_buffer(shape, surface->array_byte_size));
		}
	}
	return arrays;
}

void RasterizerStorageGLES::_upload_multimesh(RasterizerStorageMemory::MultiMesh *p_multimesh) {
	MultiMesh *multimesh = static_cast<MultiMesh *>(p_multimesh);
	// Without instancing no buffer is needed: set_instance passes the values one instance at a
	// time, straight from memory.
	if (multimesh->size == 0 || !config.instancing_supported) {
		multimesh->buffer.release();
		return;
	}
	gl::BindBuffer(GL_ARRAY_BUFFER, multimesh->buffer.make());
	gl::BufferData(GL_ARRAY_BUFFER, multimesh->data.size() * sizeof(float), multimesh->data.ptr(), GL_DYNAMIC_DRAW);
	gl::BindBuffer(GL_ARRAY_BUFFER, 0);
}

void RasterizerStorageGLES::_upload_skeleton(RasterizerStorageMemory::Skeleton *p_skeleton) {
	Skeleton *skeleton = static_cast<Skeleton *>(p_skeleton);
	// One row of floats makes one row of texels. Skeletons moved in software count as empty, which
	// also releases a texture made earlier.
	const int height = config.use_skeleton_software ? 0 : skeleton->texture_data.size() / Skeleton::ROW_SIZE;
	if (height == 0) {
		skeleton->texture.release();
		skeleton->texture_height = 0;
		return;
	}
	// Each texel holds four floats.
	constexpr int WIDTH = Skeleton::ROW_SIZE / 4;
	const float *texels = skeleton->texture_data.ptr();
	gl::ActiveTexture(GL_TEXTURE0);
	gl::BindTexture(GL_TEXTURE_2D, skeleton->texture.make());
	// With an unchanged height the storage is reused and only the numbers replaced. Releasing sets
	// the height to 0, so a new texture always takes the other path.
	if (skeleton->texture_height == height) {
		gl::TexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, WIDTH, height, GL_RGBA, GL_FLOAT, texels);
	} else {
		gl::TexImage2D(GL_TEXTURE_2D, 0, GL_RGBA32F, WIDTH, height, 0, GL_RGBA, GL_FLOAT, texels);
		gl::TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_NEAREST);
		// The default filter wants mipmaps, and without them the texture would be incomplete and
		// unreadable.
		gl::TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
		gl::TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_S, GL_CLAMP_TO_EDGE);
		gl::TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_T, GL_CLAMP_TO_EDGE);
		skeleton->texture_height = height;
	}
	gl::BindTexture(GL_TEXTURE_2D, 0);
}

void RasterizerStorageGLES::set_instance_attribute(GLuint p_index, GLenum p_type, GLsizei p_stride, size_t p_offset) {
	gl::EnableVertexAttribArray(p_index);
	// Anything but floats is normalized, so a byte of 255 becomes 1.0. The pointer goes into the
	// bound vertex array and refers to the bound array buffer, so the caller must bind both.
	gl::VertexAttribPointer(p_index, 4, p_type, p_type != GL_FLOAT, p_stride, reinterpret_cast<const void *>(p_offset));
	// The divisor moves the attribute on once per instance instead of once per vertex.
	gl::VertexAttribDivisor(p_index, 1);
}

// Describes all instances at once, for an instanced draw. The vertex array to be drawn must
// already be bound.
void RasterizerStorageGLES::MultiMesh::bind_instances() const {
	const auto set_constant = [](GLuint p_index, const Color &p_value) {
		// A disabled array makes the shader read the constant instead, the same for every
		// instance.
		gl::DisableVertexAttribArray(p_index);
		gl::VertexAttrib4f(p_index, p_value.r, p_value.g, p_value.b, p_value.a);
	};
	const GLsizei stride = get_stride() * sizeof(float);
	gl::BindBuffer(GL_ARRAY_BUFFER, buffer);
	set_instance_attribute(INSTANCE_XFORM, GL_FLOAT, stride, 0);
	set_instance_attribute(INSTANCE_XFORM + 1, GL_FLOAT, stride, 16);
	if (transform_format == VisualServer::MULTIMESH_TRANSFORM_3D) {
		set_instance_attribute(INSTANCE_XFORM + 2, GL_FLOAT, stride, 32);
	} else {
		// Flat transforms store two rows; this third one leaves z as it is.
		set_constant(INSTANCE_XFORM + 2, Color(0, 0, 1, 0));
	}
	// Colours and custom data are four bytes, or four numbers of four bytes, or nothing.
	size_t offset = transform_floats * sizeof(float);
	// The order here is the order in memory. With 12 floats of transform and a packed colour,
	// colour starts at byte 48 and custom data at 52.
	for (const auto &[index, floats] : { std::pair(INSTANCE_COLOR, color_floats), std::pair(INSTANCE_CUSTOM, custom_data_floats) }) {
		if (floats == 0) {
			set_constant(index, Color(1, 1, 1, 1));
		} else {
			set_instance_attribute(index, floats == 1 ? GL_UNSIGNED_BYTE : GL_FLOAT, stride, offset);
			offset += floats * sizeof(float);
		}
	}
	gl::BindBuffer(GL_ARRAY_BUFFER, 0);
}

// Gives one instance as constants, for drawing without instancing. They count only where the
// arrays of these attributes are disabled, and the index is not checked here.
void RasterizerStorageGLES::MultiMesh::set_instance(int p_index) const {
	const float *values = data.ptr() + p_index * get_stride();
	gl::VertexAttrib4fv(INSTANCE_XFORM, values);
	gl::VertexAttrib4fv(INSTANCE_XFORM + 1, values + 4);
	if (transform_format == VisualServer::MULTIMESH_TRANSFORM_3D) {
		gl::VertexAttrib4fv(INSTANCE_XFORM + 2, values + 8);
	} else {
		gl::VertexAttrib4f(INSTANCE_XFORM + 2, 0, 0, 1, 0);
	}
	values += transform_floats;
	for (const auto &[index, floats] : { std::pair(INSTANCE_COLOR, color_floats), std::pair(INSTANCE_CUSTOM, custom_data_floats) }) {
		if (floats == 1) {
			uint8_t bytes[4];
			// A packed colour is four bytes in the place of one float, so it is copied as bytes
			// and never read as a number. A byte of 51 gives 0.2.
			memcpy(bytes, values, sizeof(bytes));
			gl::VertexAttrib4f(index, bytes[0] / 255.0f, bytes[1] / 255.0f, bytes[2] / 255.0f, bytes[3] / 255.0f);
		} else if (floats == 4) {
			gl::VertexAttrib4fv(index, values);
		} else {
			gl::VertexAttrib4f(index, 1, 1, 1, 1);
		}
		values += floats;
	}
}
