/*
 * Checks that the GLES3 storage keeps meshes byte for byte, counts their memory, blends their
 * shapes on the card, and uploads the data of multimeshes and skeletons. The fixture lets the
 * server pack arrays, hands the bytes to the storage and compares both before a test goes on.
 * Results are then read from the GL buffers and textures themselves. Multimeshes and skeletons
 * reach the card only with update_dirty_resources, so it has to run before they are read.
 */
#include "tests/gles_storage.h"

using VS = VisualServer;
using Surface = RasterizerStorageGLES3::Surface;

// Copies the bytes into a vector, which the test macros can compare and print. The read access
// lives until the copy is done.
static std::vector<uint8_t> _get_bytes(const PoolVector<uint8_t> &p_data) {
	const PoolVector<uint8_t>::Read read = p_data.read();
	return std::vector<uint8_t>(read.ptr(), read.ptr() + p_data.size());
}

template <typename T>
static Variant _make_pool(std::initializer_list<T> p_values) {
	PoolVector<T> pool;
	for (const T &value : p_values) {
		pool.push_back(value);
	}
	return pool;
}

class GLES3Meshes : public GLES3Storage {
protected:
	// Two corners and one to move; the shapes lift all of them and fade the colours.
	static Array make_arrays(float p_height, bool p_is_2d) {
		Array arrays;
		arrays.resize(VS::ARRAY_MAX);
		if (p_is_2d) {
			// In 2D the height moves y, in 3D it moves z, and only 3D has normals.
			arrays[VS::ARRAY_VERTEX] = _make_pool({ Vector2(0, p_height), Vector2(1, p_height), Vector2(1, 1 + p_height) });
		} else {
			arrays[VS::ARRAY_VERTEX] = _make_pool({ Vector3(0, 0, p_height), Vector3(1, 0, p_height), Vector3(1, 1, p_height) });
			arrays[VS::ARRAY_NORMAL] = _make_pool({ Vector3(0, 0, 1), Vector3(0, 0, 1), Vector3(0, 1, 0) });
		}
		arrays[VS::ARRAY_COLOR] = _make_pool({ Color(1, 0, 0, 1), Color(0, 1, 0, 1), Color(0, 0, 1, 1) });
		arrays[VS::ARRAY_TEX_UV] = _make_pool({ Vector2(0, 0), Vector2(1, 0), Vector2(1, 1) });
		return arrays;
	}

	// As scripts do it, with what the server makes of the arrays.
	RID make(int p_shape_count, uint32_t p_compression, bool p_is_2d = false) {
		Array arrays = make_arrays(0, p_is_2d);
		// Only the base gets indices. The shapes come from make_arrays without them, at heights of
		// 10, 20 and so on.
		arrays[VS::ARRAY_INDEX] = _make_pool({ 0, 1, 2 });
		Array shapes;
		for (int i = 0; i < p_shape_count; ++i) {
			shapes.push_back(make_arrays((i + 1) * 10, p_is_2d));
		}
		const RID packed = server.mesh_create();
		server.mesh_set_blend_shape_count(packed, p_shape_count);
		server.mesh_add_surface_from_arrays(packed, VS::PRIMITIVE_TRIANGLES, arrays, shapes, p_compression);
		const RID mesh = storage.mesh_create();
		storage.mesh_set_blend_shape_count(mesh, p_shape_count);
		storage.mesh_add_surface(mesh, server.mesh_surface_get_format(packed, 0), VS::PRIMITIVE_TRIANGLES, Array(),
				server.mesh_surface_get_array(packed, 0), 3, server.mesh_surface_get_index_array(packed, 0), 3,
				server.mesh_surface_get_aabb(packed, 0), server.mesh_surface_get_blend_shapes(packed, 0), Vector<AABB>());
		// The storage must give back what the server packed, and this has to be compared before
		// the server's mesh is freed.
		EXPECT_EQ(_get_bytes(storage.mesh_surface_get_array(mesh, 0)), _get_bytes(server.mesh_surface_get_array(packed, 0)));
		EXPECT_EQ(_get_bytes(storage.mesh_surface_get_index_array(mesh, 0)), _get_bytes(server.mesh_surface_get_index_array(packed, 0)));
		EXPECT_EQ(storage.mesh_surface_get_blend_shapes(mesh, 0).size(), p_shape_count);
		server.free(packed);
		return mesh;
	}
	const Surface *get_surface(const RID &p_mesh) { return storage.get_surface(storage.get_mesh(p_mesh), 0); }
};

TEST_F(GLES3Meshes, come_back_to_the_byte_and_count) {
	const uint64_t used_before = storage.info.vertex_mem;
	storage.set_debug_generate_wireframes(true);
	for (const bool is_2d : { false, true }) {
		for (const uint32_t compression : { 0u, uint32_t(VS::ARRAY_COMPRESS_DEFAULT), 0x3FE00u }) {
			const RID mesh = make(2, compression, is_2d);
			const Surface *surface = get_surface(mesh);
			// The base and two shapes have equal size, hence times 3; the 6 bytes are three
			// indices of 16 bits. The wireframe's indices are not in this count.
			EXPECT_EQ(storage.info.vertex_mem - used_before, surface->array_byte_size * 3u + 6);
			EXPECT_EQ(read_buffer<uint32_t>(surface->index_wireframe_id, 6), (std::vector<uint32_t>{ 0, 1, 1, 2, 2, 0 }));
			PoolVector<uint8_t> region;
			region.push_back(77);
			// One byte at the last offset, the furthest place where a region of this size still
			// fits.
			storage.mesh_surface_update_region(mesh, 0, surface->array_byte_size - 1, region);
			EXPECT_EQ(_get_bytes(storage.mesh_surface_get_array(mesh, 0)).back(), 77);
			EXPECT_TRUE(storage.free(mesh));
		}
	}
	storage.set_debug_generate_wireframes(false);
	EXPECT_EQ(storage.info.vertex_mem, used_before);
}

TEST_F(GLES3Meshes, refuse_indices_without_vertices) {
	const RID mesh = storage.mesh_create();
	PoolVector<uint8_t> vertices, indices;
	vertices.resize(3 * 12);
	// As 16-bit numbers with the low byte first these are 0, 1 and 3. Three vertices end at index
	// 2, so the last one points past them and the whole surface must be refused.
	for (const uint8_t byte : { 0, 0, 1, 0, 3, 0 }) {
		indices.push_back(byte);
	}
	const Silence silence;
	Reports reports;
	storage.mesh_add_surface(mesh, VS::ARRAY_FORMAT_VERTEX | VS::ARRAY_FORMAT_INDEX, VS::PRIMITIVE_TRIANGLES, Array(), vertices, 3, indices,
			3, AABB(), Vector<PoolVector<uint8_t>>(), Vector<AABB>());
	EXPECT_TRUE(reports.has("not so many vertices"));
	EXPECT_EQ(storage.mesh_get_surface_count(mesh), 0);
}

TEST_F(GLES3Meshes, blend_their_shapes) {
	// The shapes have heights of 10 and 20, so weights of 0.5 and 0.25 give 5 + 5 = 10 in both
	// modes. The modes differ in the weight of the base, which shows in the values other than the
	// height.
	const struct {
		VS::BlendShapeMode mode;
		std::vector<float> weights;
		float height;
	} CASES[] = {
		{ VS::BLEND_SHAPE_MODE_NORMALIZED, { 0.5, 0.25 }, 10 },
		{ VS::BLEND_SHAPE_MODE_NORMALIZED, { 0, 1 }, 20 },
		{ VS::BLEND_SHAPE_MODE_RELATIVE, { 0.5, 0.25 }, 10 },
		{ VS::BLEND_SHAPE_MODE_NORMALIZED, { 0, 0 }, 0 },
	};
	for (const uint32_t compression : { 0u, uint32_t(VS::ARRAY_COMPRESS_DEFAULT) }) {
		const RID mesh = make(2, compression);
		for (const auto &[mode, weights, height] : CASES) {
			storage.mesh_set_blend_shape_mode(mesh, mode);
			storage.mesh_render_blend_shapes(get_surface(mesh), Vector<float>({ weights[0], weights[1] }));
			// Values that are 1 in the base and in both shapes become the sum of the weights.
			// Normalized gives the base what is left of 1, here 0.25; relative leaves it whole, so
			// 1 + 0.5 + 0.25 = 1.75.
			const float sum = mode == VS::BLEND_SHAPE_MODE_RELATIVE ? 1.75f : 1;
			// Place, normal, colour and texture coordinates of the last one.
			const std::vector<float> data = read_buffer<float>(storage.transform_feedback_buffers[0], 36);
			// A vertex has 3 + 3 + 4 + 2 = 12 floats, so the third one starts at 24.
			const float expected[] = { sum, sum, height, 0, sum, 0, 0, 0, sum, sum, sum, sum };
			for (int i = 0; i < 12; ++i) {
				EXPECT_NEAR(data[24 + i], expected[i], 0.01) << i << " of " << weights[0];
			}
			// With a vertex array still bound, a later binding of an index buffer would be
			// recorded in it.
			gl::BindVertexArray(0);
		}
	}
}

TEST_F(GLES3Meshes, are_drawn_many_times_and_moved_by_bones) {
	const RID multimesh = storage.multimesh_create();
	storage.multimesh_allocate(multimesh, 2, VS::MULTIMESH_TRANSFORM_2D, VS::MULTIMESH_COLOR_8BIT, VS::MULTIMESH_CUSTOM_DATA_NONE);
	storage.multimesh_instance_set_transform_2d(multimesh, 1, Transform2D(0, Vector2(5, 6)));
	const RID skeleton = storage.skeleton_create();
	// Growing, shrinking and growing again: the texture has to follow the size each time, since
	// GetTexImage fills texels with the whole of it.
	for (const int bone_count : { 300, 2, 300 }) {
		storage.skeleton_allocate(skeleton, bone_count, false);
		storage.skeleton_bone_set_transform(skeleton, bone_count - 1, Transform(Basis(), Vector3(7, 8, 9)));
		storage.update_dirty_resources();
		const auto *record = storage.get_skeleton(skeleton);
		std::vector<float> texels(record->texture_data.size());
		gl::BindTexture(GL_TEXTURE_2D, static_cast<const RasterizerStorageGLES3::Skeleton *>(record)->texture);
		gl::GetTexImage(GL_TEXTURE_2D, 0, GL_RGBA, GL_FLOAT, texels.data());
		EXPECT_TRUE(std::equal(texels.begin(), texels.end(), record->texture_data.ptr()));
	}
	// Four bytes of white are no number.
	const std::vector<uint8_t> data = read_buffer(storage.get_multimesh(multimesh)->buffer, 2 * 9 * 4);
	// Four bytes of 255 read as a float are NaN, which is not equal to itself, so the bytes are
	// compared. An instance has 8 floats of transform and one of packed colour; bytes 32 to 35 are
	// the first one's colour, and 35 is its alpha.
	EXPECT_EQ(memcmp(data.data(), storage.get_multimesh(multimesh)->data.ptr(), data.size()), 0);
	EXPECT_EQ(data[35], 255);
	storage.multimesh_allocate(multimesh, 0, VS::MULTIMESH_TRANSFORM_2D, VS::MULTIMESH_COLOR_8BIT, VS::MULTIMESH_CUSTOM_DATA_NONE);
	storage.skeleton_allocate(skeleton, 0, false);
	storage.update_dirty_resources();
	EXPECT_EQ(storage.get_multimesh(multimesh)->buffer, 0u);
}
