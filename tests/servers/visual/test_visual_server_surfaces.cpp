/*
 * Checks how arrays of vertices are packed into the bytes of a mesh surface and read back again.
 * SurfaceServer takes the place of the storage behind the server: adding a surface hands it the
 * packed bytes, and the reading functions of the base class get the same bytes from it, so that a
 * round trip tests both directions. The fixture builds a new one for each test after making the
 * headless rasterizer current, and its surface() and hex() make the input and show the packed
 * bytes.
 */
#include "core/geometry/geometry.h"
#include "servers/visual/rasterizer/rasterizer_headless.h"
#include "servers/visual/visual_server_raster.h"
#include "tests/reports.h"

#include <gtest/gtest.h>

using VS = VisualServer;

// Keeps the last surface that was added, for all meshes.
struct SurfaceServer : VisualServerRaster {
	int surfaces = 0;
	uint32_t format = 0;
	PoolVector<uint8_t> vertex_array, index_array;
	int vertex_len = 0, index_len = 0;
	AABB aabb;
	Vector<PoolVector<uint8_t>> blend_shapes;
	Vector<AABB> bone_aabbs;

	void mesh_add_surface(const RID &, uint32_t p_format, PrimitiveType, const Array &, const PoolVector<uint8_t> &p_array,
			int p_vertex_count, const PoolVector<uint8_t> &p_index_array, int p_index_count, const AABB &p_aabb,
			const Vector<PoolVector<uint8_t>> &p_blend_shapes, const Vector<AABB> &p_bone_aabbs) override {
		// The counter lets a test tell a refused surface from one that was added, as a refusal
		// leaves the members as they were.
		++surfaces;
		format = p_format;
		vertex_array = p_array;
		index_array = p_index_array;
		vertex_len = p_vertex_count;
		index_len = p_index_count;
		aabb = p_aabb;
		blend_shapes = p_blend_shapes;
		bone_aabbs = p_bone_aabbs;
	}
	void mesh_surface_set_material(const RID &, int, const RID &) override {}
	uint32_t mesh_surface_get_format(const RID &, int) const override { return format; }
	PoolVector<uint8_t> mesh_surface_get_array(const RID &, int) const override { return vertex_array; }
	PoolVector<uint8_t> mesh_surface_get_index_array(const RID &, int) const override { return index_array; }
	int mesh_surface_get_array_len(const RID &, int) const override { return vertex_len; }
	int mesh_surface_get_array_index_len(const RID &, int) const override { return index_len; }
	Vector<PoolVector<uint8_t>> mesh_surface_get_blend_shapes(const RID &, int) const override { return blend_shapes; }

	void add(const Array &p_arrays, uint32_t p_compress = ARRAY_COMPRESS_DEFAULT, const Array &p_blend_shapes = Array()) {
		// An empty RID will do for the mesh, because the overrides above ignore it.
		mesh_add_surface_from_arrays(RID(), PRIMITIVE_TRIANGLES, p_arrays, p_blend_shapes, p_compress);
	}
};

class VisualServerSurfaces : public testing::Test {
protected:
	SurfaceServer *server = nullptr;

	void SetUp() override {
		RasterizerHeadless::make_current();
		server = new SurfaceServer;
	}
	void TearDown() override { delete server; }

	static Array surface(std::initializer_list<std::pair<int, Variant>> p_arrays) {
		Array arrays;
		// A surface needs a slot for every kind of array, and slots that stay nil count as absent.
		arrays.resize(VS::ARRAY_MAX);
		for (const auto &[slot, array] : p_arrays) {
			arrays[slot] = array;
		}
		return arrays;
	}
	static std::string hex(const PoolVector<uint8_t> &p_bytes) {
		std::string text;
		for (const uint8_t byte : p_bytes.read()) {
			text += "0123456789abcdef"[byte >> 4];
			text += "0123456789abcdef"[byte & 15];
		}
		return text;
	}
};

TEST_F(VisualServerSurfaces, TellWhereEachArrayLies) {
	// The index bit lies above those of the other arrays, so one less sets all the bits below it:
	// every array that is stored per vertex.
	const uint32_t all = VS::ARRAY_FORMAT_INDEX - 1;
	const struct {
		uint32_t format;
		int vertices, indices;
		std::vector<uint32_t> offsets;
		uint32_t stride;
	} cases[] = {
		{ VS::ARRAY_FORMAT_VERTEX, 1, 0, { 0, 0, 0, 0, 0, 0, 0, 0, 0 }, 12 },
		{ VS::ARRAY_FORMAT_VERTEX | VS::ARRAY_COMPRESS_VERTEX, 1, 0, { 0, 0, 0, 0, 0, 0, 0, 0, 0 }, 8 },
		{ VS::ARRAY_FORMAT_VERTEX | VS::ARRAY_COMPRESS_VERTEX | VS::ARRAY_FLAG_USE_2D_VERTICES, 1, 0, { 0, 0, 0, 0, 0, 0, 0, 0, 0 }, 4 },
		{ VS::ARRAY_FORMAT_VERTEX | VS::ARRAY_FORMAT_NORMAL | VS::ARRAY_FORMAT_TANGENT | VS::ARRAY_FORMAT_TEX_UV | VS::ARRAY_FORMAT_INDEX |
						VS::ARRAY_COMPRESS_DEFAULT,
				100, 36, { 0, 12, 16, 0, 20, 0, 0, 0, 2 }, 24 },
		{ all | VS::ARRAY_COMPRESS_DEFAULT | VS::ARRAY_COMPRESS_VERTEX, 1, 0, { 0, 8, 12, 16, 20, 24, 28, 32, 0 }, 40 },
		{ all | VS::ARRAY_FORMAT_INDEX | VS::ARRAY_FLAG_USE_16_BIT_BONES, 65536, 3, { 0, 12, 24, 40, 56, 64, 72, 80, 4 }, 96 },
	};
	// An offset is the sum of the sizes before it, and 0 for arrays that are absent. In the fourth
	// case 12 + 4 + 4 + 4 gives the stride of 24. The last slot doesn't hold an offset but the
	// bytes of one index: 2 for 100 vertices and 4 for 65536.
	for (const auto &test : cases) {
		std::vector<uint32_t> offsets;
		for (int i = 0; i < VS::ARRAY_MAX; ++i) {
			offsets.push_back(server->mesh_surface_get_format_offset(test.format, test.vertices, test.indices, i));
		}
		EXPECT_EQ(offsets, test.offsets) << test.format;
		EXPECT_EQ(server->mesh_surface_get_format_stride(test.format, test.vertices, test.indices), test.stride) << test.format;
	}

	const Silence silence;
	Reports reports;
	// Without any indices their size can't be told. The answer is then just the 12 bytes counted
	// so far, along with a report.
	EXPECT_EQ(server->mesh_surface_get_format_offset(VS::ARRAY_FORMAT_VERTEX | VS::ARRAY_FORMAT_INDEX, 3, 0, VS::ARRAY_INDEX), 12u);
	EXPECT_TRUE(reports.has("index_array_len==NO_INDEX_ARRAY"));
	EXPECT_EQ(server->mesh_surface_get_format_offset(VS::ARRAY_FORMAT_VERTEX, 3, 0, 9), 0u);
	EXPECT_TRUE(reports.has("p_array_index"));
}

// One vertex, so that its arrays stand one behind the other.
TEST_F(VisualServerSurfaces, PackToTheByte) {
	const Array vertex = surface({
			{ VS::ARRAY_VERTEX, PoolVector<Vector3>{ Vector3(1, -2, 1.001708984375f) } },
			{ VS::ARRAY_NORMAL, PoolVector<Vector3>{ Vector3(1, -0.999f, -5) } },
			{ VS::ARRAY_TANGENT, PoolVector<real_t>{ 0, 0.5f, -1, 1 } },
			{ VS::ARRAY_COLOR, PoolVector<Color>{ Color(0.5f, 1.5f, -1, 0.999f) } },
			{ VS::ARRAY_TEX_UV, PoolVector<Vector3>{ Vector3(65535, 70000, 9) } },
			{ VS::ARRAY_TEX_UV2, PoolVector<Vector2>{ Vector2(6.103515625e-5f, -1e-5f) } },
			{ VS::ARRAY_BONES, PoolVector<real_t>{ 3, 255, -7, 0 } },
			{ VS::ARRAY_WEIGHTS, PoolVector<real_t>{ 0.5f, 0.25f, 0, 2 } },
	});
	server->add(vertex, VS::ARRAY_COMPRESS_DEFAULT | VS::ARRAY_COMPRESS_VERTEX);
	// Numbers are cut, not rounded: 0.5 * 255 = 127.5 becomes 7f, and -0.999 * 127 = -126.87
	// becomes -126, which is 82. What is out of range stops at the limit, so -5 gives 80 and a
	// weight of 2 gives ffff. In half floats 65535 ends at the largest finite value, 70000 turns
	// into infinity, and -1e-5 is too small and becomes 0. Low bytes come first.
	EXPECT_EQ(hex(server->vertex_array),
			"003c00c0013c003c" // The fourth is 1.
			"7f828000"
			"003f817f"
			"7fff00fe"
			"ff7b007c"
			"00040000"
			"03ff0000"
			"ff7fff3f0000ffff");

	server->add(vertex, 0);
	// The 48 digits are 24 bytes, the point and the normal as plain floats. The normal keeps its
	// -5 here, since only compressing limits it.
	EXPECT_EQ(hex(server->vertex_array).substr(0, 48), "0000803f000000c00038803f0000803f77be7fbf0000a0c0");
	// Bones take 4 bytes even without compression, as none of them is above 255, while the weights
	// grow to four floats.
	EXPECT_EQ(server->vertex_array.size(), 12 + 12 + 16 + 16 + 8 + 8 + 4 + 16);

	// One large bone makes all of them shorts.
	Array with_large_bone = vertex.duplicate();
	with_large_bone[VS::ARRAY_BONES] = PoolVector<int>{ 3, 255, 65537, 256 };
	with_large_bone[VS::ARRAY_WEIGHTS] = PoolVector<real_t>{ 1, 0, 0, 0 };
	server->add(with_large_bone);
	// Point, normal, tangent, color and both UVs take 12 + 5 * 4 = 32 bytes, which is 64 digits.
	// The bones follow with two bytes each, and 65537 loses its upper bits and becomes 1.
	EXPECT_EQ(hex(server->vertex_array).substr(64, 16), "0300ff0001000001");
}

TEST_F(VisualServerSurfaces, GiveBackWhatWasPacked) {
	// These values survive compression exactly, being whole numbers, simple fractions or the ends
	// of a range. That is why one comparison serves both formats. The bone 300 makes the server
	// choose 16 bits by itself.
	const Array arrays = surface({
			{ VS::ARRAY_VERTEX, PoolVector<Vector3>{ Vector3(1, 2, 3), Vector3(-4, 0.5f, 0) } },
			{ VS::ARRAY_NORMAL, PoolVector<Vector3>{ Vector3(0, 1, 0), Vector3(-1, 0, 0) } },
			{ VS::ARRAY_TANGENT, PoolVector<real_t>{ 1, 0, 0, 1, 0, 0, 1, -1 } },
			{ VS::ARRAY_COLOR, PoolVector<Color>{ Color(1, 0, 0, 1), Color(0, 1, 1, 0) } },
			{ VS::ARRAY_TEX_UV, PoolVector<Vector2>{ Vector2(0.25f, 1), Vector2(0, -2) } },
			{ VS::ARRAY_BONES, PoolVector<int>{ 0, 1, 2, 3, 4, 5, 6, 300 } },
			{ VS::ARRAY_WEIGHTS, PoolVector<real_t>{ 1, 0, 0, 0, 0, 0, 0, 1 } },
			{ VS::ARRAY_INDEX, PoolVector<int>{ 1, 0, 1 } },
	});
	Array shape = arrays.duplicate();
	// Blend shapes have no indices of their own, so the last slot is cut off.
	shape.resize(VS::ARRAY_INDEX);
	shape[VS::ARRAY_VERTEX] = PoolVector<Vector3>{ Vector3(10, 2, 3), Vector3(-4, 0.5f, -8) };
	Array shapes;
	shapes.push_back(shape);
	for (const uint32_t compress : { 0u, uint32_t(VS::ARRAY_COMPRESS_DEFAULT | VS::ARRAY_COMPRESS_VERTEX) }) {
		server->add(arrays, compress, shapes);
		EXPECT_TRUE(Variant(server->mesh_surface_get_arrays(RID(), 0)).hash_compare(arrays)) << compress;
		// A blend shape is read with the surface's indices.
		Array read_shape = shape.duplicate();
		read_shape.push_back(arrays[VS::ARRAY_INDEX]);
		const Array read_shapes = server->mesh_surface_get_blend_shape_arrays(RID(), 0);
		ASSERT_EQ(read_shapes.size(), 1);
		EXPECT_TRUE(read_shapes[0].hash_compare(read_shape)) << compress;
		// The box covers the blend shapes too: the -8 and the 10 occur only in the shape, the rest
		// in both.
		EXPECT_EQ(server->aabb.position, Vector3(-4, 0.5f, -8));
		EXPECT_TRUE(server->aabb.get_end().is_equal_approx(Vector3(10, 2, 3)));
	}

	// The points decide whether a surface is flat.
	const Array flat = surface({ { VS::ARRAY_VERTEX, PoolVector<Vector2>{ Vector2(3, 1), Vector2(1, 2) } } });
	server->add(flat, 0);
	EXPECT_TRUE(Variant(server->mesh_surface_get_arrays(RID(), 0)).hash_compare(flat));
	EXPECT_EQ(server->aabb.position, Vector3(1, 1, 0));
	EXPECT_EQ(server->aabb.size.z, 0);
	// The flag is asked for, but the points have three coordinates, so it must be gone from the
	// format.
	server->add(arrays, VS::ARRAY_FLAG_USE_2D_VERTICES);
	EXPECT_FALSE(server->format & VS::ARRAY_FLAG_USE_2D_VERTICES);

	// The number of vertices decides the size of an index: three indices take 3 * 2 = 6 bytes up
	// to 65535 vertices and 3 * 4 = 12 from 65536. The highest index must come back unharmed on
	// both sides of that limit.
	for (const int count : { 65535, 65536 }) {
		PoolVector<Vector3> points;
		points.resize(count);
		server->add(surface({ { VS::ARRAY_VERTEX, points }, { VS::ARRAY_INDEX, PoolVector<int>{ 0, count - 1, 1 } } }));
		EXPECT_EQ(server->index_array.size(), count == 65535 ? 6 : 12);
		EXPECT_EQ(PoolVector<int>(Array(server->mesh_surface_get_arrays(RID(), 0))[VS::ARRAY_INDEX])[1], count - 1);
	}
}

TEST_F(VisualServerSurfaces, PutABoxAroundWhatEachBoneMoves) {
	// Makes a surface of two points, the first of which is fixed at (1, 1, 1). Each point takes
	// four entries from the bones and four from the weights.
	const auto skinned = [](const Vector3 &p_second, const PoolVector<int> &p_bones, const PoolVector<real_t> &p_weights) {
		return surface({ { VS::ARRAY_VERTEX, PoolVector<Vector3>{ Vector3(1, 1, 1), p_second } }, { VS::ARRAY_BONES, p_bones },
				{ VS::ARRAY_WEIGHTS, p_weights } });
	};
	const PoolVector<real_t> none{ 0, 0, 0, 0, 0, 0, 0, 0 };
	const PoolVector<real_t> first{ 1, 0, 0, 0, 1, 0, 0, 0 };

	server->add(skinned(Vector3(3, 0, 1), { 2, 4, 0, 0, 2, 0, 0, 0 }, first));
	// There is a box for every number up to the highest bone named, here 4, although its weight is
	// 0. A size of -1 marks a bone that moves nothing, as an empty box could also belong to a
	// single point.
	ASSERT_EQ(server->bone_aabbs.size(), 5);
	EXPECT_EQ(server->bone_aabbs[4].size, Vector3(-1, -1, -1));
	EXPECT_EQ(server->bone_aabbs[2].position, Vector3(1, 0, 1));
	EXPECT_TRUE(server->bone_aabbs[2].grow(0.001f).encloses(AABB(Vector3(1, 0, 1), Vector3(2, 1, 0))));

	// Whatever a blend shape says about bones, those of the surface keep their boxes.
	Array shapes;
	// The shape names bone 0 and has a point at a height of 9. The boxes are still counted from
	// the bones of the surface, 0 to 2, and bone 1 stays unused.
	shapes.push_back(skinned(Vector3(3, 9, 1), { 0, 0, 0, 0, 0, 0, 0, 0 }, first));
	server->add(skinned(Vector3(3, 0, 1), { 2, 0, 0, 0, 2, 0, 0, 0 }, first), 0, shapes);
	ASSERT_EQ(server->bone_aabbs.size(), 3);
	EXPECT_EQ(server->bone_aabbs[2].position, Vector3(1, 0, 1));
	EXPECT_EQ(server->bone_aabbs[1].size, Vector3(-1, -1, -1));

	// A bone of -1 is accepted as long as it has no weight. Three boxes were left from the surface
	// before, so an empty list also shows that this one got through.
	server->add(skinned(Vector3(), { 2, -1, 0, 0, 2, 0, 0, 0 }, none));
	EXPECT_TRUE(server->bone_aabbs.empty());

	// Where there is a single point, the box is still not empty.
	server->add(surface({ { VS::ARRAY_VERTEX, PoolVector<Vector3>{ Vector3(1, 2, 3) } } }));
	EXPECT_EQ(server->aabb, AABB(Vector3(1, 2, 3), Vector3(1e-5f, 1e-5f, 1e-5f)));
}

TEST_F(VisualServerSurfaces, RefuseArraysThatDoNotFit) {
	const Variant points = PoolVector<Vector3>{ Vector3(), Vector3(1, 0, 0) };
	const Variant flat_points = PoolVector<Vector2>{ Vector2(), Vector2() };
	const Variant one_point = PoolVector<Vector3>{ Vector3() };
	const Variant numbers = PoolVector<real_t>{ 1, 0, 0, 0 };
	Array too_short;
	// One slot less than the nine that a surface needs.
	too_short.resize(8);
	// Each case breaks one rule and names the condition that has to report it. The blend shape is
	// left empty where the arrays of the surface are wrong already.
	const struct {
		Array arrays;
		Array blend_shape;
		const char *report;
	} cases[] = {
		{ too_short, {}, "p_arrays.size() != VisualServer::ARRAY_MAX" },
		{ surface({ { VS::ARRAY_NORMAL, points } }), {}, "(format & VisualServer::ARRAY_FORMAT_VERTEX) == 0" },
		{ surface({ { VS::ARRAY_VERTEX, PoolVector<Vector3>() } }), {}, "array_len == 0" },
		{ surface({ { VS::ARRAY_VERTEX, points }, { VS::ARRAY_NORMAL, flat_points } }), {},
				"p_arrays[ai].get_type() != Variant::POOL_VECTOR3_ARRAY" },
		{ surface({ { VS::ARRAY_VERTEX, points }, { VS::ARRAY_TEX_UV, one_point } }), {}, "array.size() != p_vertex_array_len" },
		{ surface({ { VS::ARRAY_VERTEX, points }, { VS::ARRAY_TANGENT, numbers } }), {}, "array.size() != p_vertex_array_len * 4" },
		{ surface({ { VS::ARRAY_VERTEX, points }, { VS::ARRAY_INDEX, PoolVector<int>() } }), {}, "p_index_array_len <= 0" },
		{ surface({ { VS::ARRAY_VERTEX, one_point }, { VS::ARRAY_BONES, PoolVector<int>{ -1, 0, 0, 0 } }, { VS::ARRAY_WEIGHTS, numbers } }),
				{}, "idx" },
		{ surface({ { VS::ARRAY_VERTEX, points } }), surface({ { VS::ARRAY_VERTEX, points }, { VS::ARRAY_INDEX, PoolVector<int>{ 1 } } }),
				"(bsformat) != (format & (VisualServer::ARRAY_FORMAT_INDEX - 1))" },
		{ surface({ { VS::ARRAY_VERTEX, points } }), surface({ { VS::ARRAY_VERTEX, one_point } }),
				"Invalid blend shape array format for surface." },
		{ surface({ { VS::ARRAY_VERTEX, points } }), too_short, "(bsformat) != (format & (VisualServer::ARRAY_FORMAT_INDEX - 1))" },
	};
	const Silence silence;
	for (const auto &test : cases) {
		Reports reports;
		Array shapes;
		// An empty array here means no blend shape at all. The short one still has 8 slots, so it
		// is passed on and refused.
		if (!test.blend_shape.empty()) {
			shapes.push_back(test.blend_shape);
		}
		server->add(test.arrays, VS::ARRAY_COMPRESS_DEFAULT, shapes);
		EXPECT_TRUE(reports.has(test.report)) << test.report << " in " << reports.take();
	}
	Reports reports;
	server->mesh_add_surface_from_arrays(RID(), VS::PRIMITIVE_MAX, surface({ { VS::ARRAY_VERTEX, points } }));
	EXPECT_TRUE(reports.has("p_primitive"));
	// The fixture made this server for the test alone, so 0 proves that no case above got as far
	// as storing anything.
	EXPECT_EQ(server->surfaces, 0);
	server->vertex_array = PoolVector<uint8_t>();
	EXPECT_TRUE(server->mesh_surface_get_arrays(RID(), 0).empty());
}

TEST_F(VisualServerSurfaces, ComeFromBuiltInShapes) {
	server->get_test_cube();
	// Six sides of two triangles with three points each; corners are repeated, not shared through
	// indices.
	EXPECT_EQ(server->vertex_len, 36);
	Array arrays = server->mesh_surface_get_arrays(RID(), 0);
	PoolVector<Vector3> points = arrays[VS::ARRAY_VERTEX];
	EXPECT_EQ(points[0], Vector3(1, 1, 1));
	EXPECT_EQ(points[1], Vector3(1, 1, -1));
	EXPECT_EQ(points[2], Vector3(1, -1, -1));
	EXPECT_EQ(points[4], Vector3(1, -1, 1));
	// All sides turn the same way.
	const PoolVector<Vector3> normals = arrays[VS::ARRAY_NORMAL];
	for (int i = 0; i < 36; i += 3) {
		// The cross product points against the normal, so the corners run clockwise when seen from
		// outside. A side that turned the other way would give a positive number.
		EXPECT_LT((points[i + 1] - points[i]).cross(points[i + 2] - points[i]).dot(normals[i]), 0) << i;
	}

	server->make_sphere_mesh(4, 8, 2);
	// Four rings of eight fields, each with two triangles: 4 * 8 * 6 = 192.
	EXPECT_EQ(server->vertex_len, 192);
	arrays = server->mesh_surface_get_arrays(RID(), 0);
	points = arrays[VS::ARRAY_VERTEX];
	// This is the lower pole. The tiny numbers are what sine and cosine leave where the exact
	// result would be 0.
	EXPECT_EQ(points[0], Vector3(1.2246469e-16f, -2, -2.9995195e-32f));
	EXPECT_TRUE(server->aabb.is_equal_approx(AABB(Vector3(-2, -2, -2), Vector3(4, 4, 4))));

	server->mesh_add_convex_surface_from_planes(RID(), Geometry::build_box_planes(Vector3(1, 2, 3)));
	EXPECT_EQ(server->vertex_len, 36);
	// The planes were built from half the size, so the box reaches from -1 to 1, -2 to 2 and -3 to
	// 3.
	EXPECT_TRUE(server->aabb.is_equal_approx(AABB(Vector3(-1, -2, -3), Vector3(2, 4, 6))));

	const Ref<Image> image = server->texture_get_data(server->get_test_texture());
	const PoolVector<uint8_t> pixels = image->get_data();
	const struct {
		int x, y, r, g, b;
	} cases[] = { { 0, 0, 0, 255, 0 }, { 5, 5, 250, 5, 5 }, { 32, 10, 10, 234, 32 }, { 255, 255, 0, 255, 255 }, { 33, 40, 40, 219, 33 } };
	// Blue or green follow x and y directly, while one channel holds 255 - (x + y) / 2. That is
	// red at (5, 5), giving 250, but green at (33, 40), giving 255 - 36 = 219, so both kinds of
	// pixels are covered.
	for (const auto &[x, y, r, g, b] : cases) {
		const int at = (y * 256 + x) * 3;
		EXPECT_EQ((std::array<int, 3>{ pixels[at], pixels[at + 1], pixels[at + 2] }), (std::array<int, 3>{ r, g, b })) << x << " " << y;
	}
	// The texture is made once and then handed out again, so asking twice must not create another.
	EXPECT_EQ(server->get_test_texture(), server->get_test_texture());
	EXPECT_EQ(server->texture_get_data(server->get_white_texture())->get_data()[47], 255);
}
