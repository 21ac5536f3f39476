/*
 * Tests the tools that build and edit surfaces: SurfaceTool, MeshDataTool and the lightmap
 * unwrapping of ArrayMesh. A SurfaceTool is started with begin() or filled from a mesh, takes
 * attributes before the vertex they belong to, and is read through commit_to_arrays() or commit().
 * MeshDataTool takes a surface apart into vertices, edges and faces and commits the edited result
 * as a new one. The unwrapping test installs a callback of its own, with switchable faults and a
 * call counter, and runs it with and without a cache.
 */
#include "scene/meshes/flat_meshes.h"
#include "scene/meshes/mesh_data_tool.h"
#include "scene/meshes/round_meshes.h"
#include "scene/meshes/surface_tool.h"
#include "servers/visual/rasterizer/rasterizer_headless.h"
#include "servers/visual/visual_server_raster.h"
#include "tests/reports.h"
#include "tests/scene/scene_types.h"

class SurfaceTools : public testing::Test {
	const bool made_current = (RasterizerHeadless::make_current(), true);

protected:
	VisualServerRaster server;
	const Ref<SurfaceTool> tool{ memnew(SurfaceTool) };

	// The array as text, which lets a whole array be compared in one line. Reading it leaves the
	// tool's contents as they are, so a test can go on from there.
	String get(int p_array) const { return tool->commit_to_arrays()[p_array]; }
	// Two triangles in a plane, and a third one that stands on them; corners are shared by place.
	void add_roof() {
		// Six vertices form the triangles 0, 1, 2 in the plane y = 0 and 0, 3, 1 in the plane z =
		// 0. Points 0 and 1 are added twice, and the edge between them is where smooth and flat
		// normals differ.
		const Vector3 points[] = { Vector3(), Vector3(1, 0, 0), Vector3(0, 0, 1), Vector3(0, 1, 0) };
		for (int point : { 0, 1, 2, 0, 3, 1 }) {
			tool->add_vertex(points[point]);
		}
	}
};

TEST_F(SurfaceTools, StampWhatWasSetLast) {
	{
		const Silence silence;
		// Nothing was begun yet, so this vertex is lost and the commit has no surface.
		tool->add_vertex(Vector3());
		EXPECT_EQ(tool->commit()->get_surface_count(), 0);
		tool->begin(Mesh::PRIMITIVE_TRIANGLES);
		tool->add_color(Color(1, 0, 0));
		tool->add_tangent(Plane(1, 0, 0, -1));
		tool->add_normal(Vector3(0, 1, 0));
		tool->add_vertex(Vector3());
		// Too late.
		tool->add_uv(Vector2(1, 1));
	}
	// No attribute is set again, so this vertex gets the color, tangent and normal of the one
	// before.
	tool->add_vertex(Vector3(1, 2, 3));
	EXPECT_EQ(PoolVector<Color>(tool->commit_to_arrays()[Mesh::ARRAY_COLOR])[1], Color(1, 0, 0));
	EXPECT_EQ(get(Mesh::ARRAY_TANGENT), "[1, 0, 0, -1, 1, 0, 0, -1]");
	// The first vertex fixes which arrays there are. The texture coordinate came after it and so
	// never makes an array.
	EXPECT_EQ(tool->commit_to_arrays()[Mesh::ARRAY_TEX_UV].get_type(), Variant::NIL);

	tool->begin(Mesh::PRIMITIVE_TRIANGLES);
	const Vector<Vector3> fan{ Vector3(), Vector3(1, 0, 0), Vector3(2, 0, 0), Vector3(3, 0, 0) };
	// Four points make two triangles around the first one, so 6 vertices. There may be fewer
	// colors than points.
	tool->add_triangle_fan(fan, Vector<Vector2>(), { Color(), Color(1, 1, 1) });
	EXPECT_EQ(PoolVector<Vector3>(tool->commit_to_arrays()[Mesh::ARRAY_VERTEX]).size(), 6);
	const Ref<ArrayMesh> mesh = tool->commit();
	// Given a mesh, commit() appends a surface to it instead of making a new mesh.
	tool->commit(mesh);
	EXPECT_EQ(mesh->get_surface_count(), 2);
}

TEST_F(SurfaceTools, KeepTheStrongestBones) {
	// Up to four bones keep their order and are filled up with zeros. Of more, the four heaviest
	// stay, sorted by weight and in their old order where equal: 0.5, 0.25 and two of 0.125, while
	// 0.0625 and 0.03125 go. When all weights are 0 their sum is 0 too, and nothing may be divided
	// by it.
	const struct {
		Vector<int> bones;
		Vector<float> weights;
		const char *kept_bones;
		const char *kept_weights;
	} cases[] = {
		{ { 1, 2 }, { 0.25, 0.75 }, "[1, 2, 0, 0]", "[0.25, 0.75, 0, 0]" },
		{ { 0, 1, 2, 3, 4, 5 }, { 0.5, 0.125, 0.0625, 0.25, 0.125, 0.03125 }, "[0, 3, 1, 4]", "[0.5, 0.25, 0.125, 0.125]" },
		{ { 5, 6, 7, 8, 9 }, { 0, 0, 0, 0, 0 }, "[5, 6, 7, 8]", "[0, 0, 0, 0]" },
	};
	for (const auto &c : cases) {
		tool->begin(Mesh::PRIMITIVE_POINTS);
		tool->add_bones(c.bones);
		tool->add_weights(c.weights);
		tool->add_vertex(Vector3());
		EXPECT_EQ(get(Mesh::ARRAY_BONES), c.kept_bones);
		EXPECT_EQ(get(Mesh::ARRAY_WEIGHTS), c.kept_weights);
	}
}

TEST_F(SurfaceTools, IndexAndNormals) {
	tool->begin(Mesh::PRIMITIVE_TRIANGLES);
	add_roof();
	tool->index();
	// Equal vertices are merged and numbered as they first appear, so points 0 and 1 return in the
	// second triangle as 0 and 1.
	EXPECT_EQ(get(Mesh::ARRAY_INDEX), "[0, 1, 2, 0, 3, 1]");
	tool->generate_normals();
	// Flat: shared corners come apart.
	EXPECT_EQ(get(Mesh::ARRAY_INDEX), "[0, 1, 2, 3, 4, 5]");
	EXPECT_EQ(get(Mesh::ARRAY_NORMAL), "[(0, 1, 0), (0, 1, 0), (0, 1, 0), (0, 0, 1), (0, 0, 1), (0, 0, 1)]");

	tool->begin(Mesh::PRIMITIVE_TRIANGLES);
	// A smooth group applies to the vertices added after it: the first roof, 0 to 5, is smooth and
	// the second, 6 to 11, is flat.
	tool->add_smooth_group(true);
	add_roof();
	tool->add_smooth_group(false);
	add_roof();
	tool->generate_normals(true);
	const PoolVector<Vector3> normals = tool->commit_to_arrays()[Mesh::ARRAY_NORMAL];
	// Corner 0 belongs to both triangles, whose normals (0, 1, 0) and (0, 0, 1) are added up, then
	// flipped. Corner 2 belongs to one alone, and vertex 6 is the same place as corner 0 but in
	// the flat roof.
	EXPECT_TRUE(normals[0].is_equal_approx(Vector3(0, -1, -1).normalized()));
	EXPECT_TRUE(normals[2].is_equal_approx(Vector3(0, -1, 0)));
	EXPECT_TRUE(normals[6].is_equal_approx(Vector3(0, -1, 0)));

	// What is wrong changes nothing.
	const Silence silence;
	// The thirteenth vertex leaves an unfinished triangle, so no normals are generated.
	tool->add_vertex(Vector3());
	const String before = get(Mesh::ARRAY_NORMAL);
	tool->generate_normals();
	EXPECT_EQ(get(Mesh::ARRAY_NORMAL), before);
	// There are 13 vertices, so index 100 points at none, and deindex() has to keep the index
	// array.
	tool->add_index(100);
	tool->deindex();
	EXPECT_EQ(get(Mesh::ARRAY_INDEX), "[100]");
}

TEST_F(SurfaceTools, Tangents) {
	const Ref<SphereMesh> sphere(memnew(SphereMesh));
	const PoolVector<real_t> right = sphere->get_mesh_arrays()[Mesh::ARRAY_TANGENT];
	const PoolVector<Vector3> vertices = sphere->get_mesh_arrays()[Mesh::ARRAY_VERTEX];
	tool->create_from(sphere, 0);
	tool->generate_tangents();
	const PoolVector<real_t> tangents = tool->commit_to_arrays()[Mesh::ARRAY_TANGENT];
	// A tangent takes four numbers, so vertex i / 4 belongs to it. The comparison needs the tool
	// to keep the sphere's vertex order.
	for (int i = 0; i < tangents.size(); i += 4) {
		// Not at the poles.
		if (std::abs(vertices[i / 4].y) < 0.45) {
			ASSERT_GT(Vector3(tangents[i], tangents[i + 1], tangents[i + 2]).dot(Vector3(right[i], right[i + 1], right[i + 2])), 0.99) << i;
			ASSERT_EQ(tangents[i + 3], 1);
		}
	}

	const Ref<ArrayMesh> mesh = tool->commit();
	mesh->surface_set_name(0, "ball");
	// The surfaces are rebuilt with tangents, and the count below makes sure that they replace the
	// old ones.
	mesh->regen_normalmaps();
	EXPECT_TRUE(mesh->surface_get_format(0) & Mesh::ARRAY_FORMAT_TANGENT);
	EXPECT_EQ(mesh->get_surface_count(), 1);
	const Silence silence;
	Reports reports;
	tool->begin(Mesh::PRIMITIVE_TRIANGLES);
	// Tangents follow the texture coordinates, and this surface has none.
	tool->generate_tangents();
	EXPECT_TRUE(reports.has("ARRAY_FORMAT_TEX_UV"));
}

// What has indices and what has none become one surface, and light stays right on what was scaled.
TEST_F(SurfaceTools, AppendSurfaces) {
	const Ref<QuadMesh> quad(memnew(QuadMesh));
	const Ref<PlaneMesh> plane(memnew(PlaneMesh));
	const Transform large(Basis().scaled(Vector3(3, 3, 3)), Vector3());
	for (const bool is_quad_first : { true, false }) {
		tool->begin(Mesh::PRIMITIVE_TRIANGLES);
		tool->append_from(is_quad_first ? Ref<Mesh>(quad) : Ref<Mesh>(plane), 0, large);
		tool->append_from(is_quad_first ? Ref<Mesh>(plane) : Ref<Mesh>(quad), 0, Transform());
		// The quad has 6 vertices without indices, the plane 4 vertices with 0, 1, 2, 1, 3, 2.
		// Whichever comes second is shifted by what is there: the plane by 6 to 6, 7, 8, 7, 9, 8,
		// the quad by 4 to 4 up to 9.
		EXPECT_EQ(get(Mesh::ARRAY_INDEX), is_quad_first ? "[0, 1, 2, 3, 4, 5, 6, 7, 8, 7, 9, 8]" : "[0, 1, 2, 1, 3, 2, 4, 5, 6, 7, 8, 9]");
		const PoolVector<Vector3> normals = tool->commit_to_arrays()[Mesh::ARRAY_NORMAL];
		// The first mesh was scaled by 3, and its normals have to be brought back to length 1.
		EXPECT_NEAR(normals[0].length(), 1, 1e-5);
		EXPECT_EQ(tool->commit()->get_faces().size(), 4);
	}

	// The front of what is mirrored stays in front, with and without indices.
	for (const Ref<Mesh> &mesh : { Ref<Mesh>(quad), Ref<Mesh>(plane) }) {
		tool->begin(Mesh::PRIMITIVE_TRIANGLES);
		tool->append_from(mesh, 0, Transform(Basis().scaled(Vector3(-1, 1, 1))));
		const PoolVector<Vector3> normals = tool->commit_to_arrays()[Mesh::ARRAY_NORMAL];
		// Mirroring one axis reverses the winding, so the corners have to be reordered. The face
		// normal comes from the winding alone and shows whether that was done.
		EXPECT_TRUE(tool->commit()->get_faces()[0].get_plane().normal.is_equal_approx(normals[0]));
	}

	Array arrays = quad->get_mesh_arrays();
	// One normal for six vertices: arrays of different lengths are refused as a whole.
	arrays[Mesh::ARRAY_NORMAL] = PoolVector<Vector3>{ Vector3() };
	const Silence silence;
	tool->create_from_arrays(arrays);
	EXPECT_EQ(tool->commit()->get_surface_count(), 0);
	tool->create_from_blend_shape(quad, 0, "smile");
	EXPECT_EQ(tool->commit()->get_surface_count(), 0);
}

TEST_F(SurfaceTools, MeshDataTool) {
	const Ref<MeshDataTool> data(memnew(MeshDataTool));
	const Ref<ArrayMesh> mesh(memnew(ArrayMesh));
	Array arrays;
	arrays.resize(Mesh::ARRAY_MAX);
	arrays[Mesh::ARRAY_VERTEX] = PoolVector<Vector3>{ Vector3(), Vector3(1, 0, 0), Vector3(1, 1, 0), Vector3(0, 1, 0) };
	arrays[Mesh::ARRAY_INDEX] = PoolVector<int>{ 0, 1, 2, 0, 2, 3 };
	mesh->add_surface_from_arrays(Mesh::PRIMITIVE_TRIANGLES, arrays);
	mesh->add_surface_from_arrays(Mesh::PRIMITIVE_LINES, arrays);
	ASSERT_EQ(data->create_from_surface(mesh, 0), OK);
	// Edges are numbered as the faces meet them: 0-1, 1-2 and 2-0 from the first face, then 2-3
	// and 3-0 from the second. The diagonal 0-2 is edge 2 for both, which is why there are 5 and
	// not 6.
	EXPECT_EQ(data->get_edge_count(), 5);
	EXPECT_TRUE(data->get_vertex_edges(0) == Vector<int>({ 0, 2, 4 }));
	EXPECT_TRUE(data->get_vertex_faces(2) == Vector<int>({ 0, 1 }));
	EXPECT_TRUE(data->get_edge_faces(2) == Vector<int>({ 0, 1 }));
	EXPECT_EQ(data->get_face_edge(1, 2), 4);
	EXPECT_EQ(data->get_face_normal(0), Vector3(0, 0, -1));

	data->set_vertex_normal(1, Vector3(0, 0, 1));
	// A vertex may be given fewer than four bones; the committed array is filled up with zeros to
	// 4 x 4 entries.
	data->set_vertex_bones(0, { 7 });
	data->set_vertex_weights(0, { 1 });
	// The mesh has two surfaces already, so the edited one is appended as surface 2.
	EXPECT_EQ(data->commit_to_surface(mesh), OK);
	EXPECT_EQ(String(mesh->surface_get_arrays(2)[Mesh::ARRAY_NORMAL]), "[(0, 0, 0), (0, 0, 1), (0, 0, 0), (0, 0, 0)]");
	EXPECT_EQ(String(mesh->surface_get_arrays(2)[Mesh::ARRAY_BONES]), "[7, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0]");
	EXPECT_EQ(String(mesh->surface_get_arrays(2)[Mesh::ARRAY_INDEX]), "[0, 1, 2, 0, 2, 3]");

	const Silence silence;
	EXPECT_EQ(data->create_from_surface(mesh, 1), ERR_INVALID_PARAMETER);
	EXPECT_EQ(data->create_from_surface(mesh, 9), ERR_INVALID_PARAMETER);
	EXPECT_EQ(data->create_from_surface(Ref<ArrayMesh>(), 0), ERR_INVALID_PARAMETER);
	// Lines, a surface that isn't there and a null mesh are refused before the old data is
	// dropped, so the four vertices are still here.
	EXPECT_EQ(data->get_vertex_count(), 4);
	EXPECT_EQ(data->get_face_edge(0, 3), -1);
}

// Each corner of a triangle becomes a vertex, at u = its number.
static int unwrap_calls = 0;
// 1 makes unwrap() name a source vertex one past the last, 2 an index one past the last new
// vertex, and 0 gives a sound result.
static int unwrap_fault = 0;
// The result arrays are allocated here and handed over to the caller. Vertices and indices are
// equally many, as no corner is shared any more.
static bool unwrap(float, const float *, const float *, int p_vertex_count, const int *p_indices, const int *, int p_index_count,
		float **r_uv, int **r_vertex, int *r_vertex_count, int **r_index, int *r_index_count, int *r_size_hint_x, int *r_size_hint_y) {
	++unwrap_calls;
	*r_uv = static_cast<float *>(calloc(p_index_count * 2, sizeof(float)));
	*r_vertex = static_cast<int *>(calloc(p_index_count, sizeof(int)));
	*r_index = static_cast<int *>(calloc(p_index_count, sizeof(int)));
	for (int i = 0; i < p_index_count; ++i) {
		(*r_uv)[i * 2] = i;
		(*r_vertex)[i] = p_indices[i];
		(*r_index)[i] = i;
	}
	(*r_vertex)[0] = unwrap_fault == 1 ? p_vertex_count : (*r_vertex)[0];
	(*r_index)[1] = unwrap_fault == 2 ? p_index_count : (*r_index)[1];
	*r_vertex_count = *r_index_count = p_index_count;
	*r_size_hint_x = 64;
	*r_size_hint_y = 32;
	return true;
}

TEST_F(SurfaceTools, LightmapUnwrap) {
	const auto make_mesh = [&] {
		tool->create_from(Ref<PlaneMesh>(memnew(PlaneMesh)), 0);
		return tool->commit();
	};
	Ref<ArrayMesh> mesh = make_mesh();
	const Silence silence;
	EXPECT_EQ(mesh->lightmap_unwrap(Transform(), 1), ERR_UNCONFIGURED);
	ArrayMesh::array_mesh_lightmap_unwrap_callback = unwrap;
	// A faulty result has to be noticed before the surface is replaced, so the plane keeps its 4
	// vertices.
	for (unwrap_fault = 1; unwrap_fault <= 2; ++unwrap_fault) {
		EXPECT_EQ(mesh->lightmap_unwrap(Transform(), 1), ERR_BUG);
		EXPECT_EQ(mesh->surface_get_array_len(0), 4);
	}
	// The loop ends with 3, and its calls must not count towards the total checked at the end.
	unwrap_fault = 0;
	unwrap_calls = 0;

	int *entry = nullptr;
	unsigned int size = 0;
	// Passed in as a wish and handed back as the answer: without an entry the callback has to run,
	// and a new entry comes back.
	bool use_cache = true;
	EXPECT_EQ(mesh->lightmap_unwrap_cached(entry, size, use_cache, Transform(), 1), OK);
	EXPECT_FALSE(use_cache);
	// 12 bytes for each of 6 vertices and 4 for each of 6 indices, with 32 besides, make 128.
	EXPECT_EQ(size, 32u + 12 * 6 + 4 * 6);
	EXPECT_EQ(mesh->get_lightmap_size_hint(), Vector2(64, 32));
	EXPECT_EQ(mesh->surface_get_array_len(0), 6);
	EXPECT_EQ(PoolVector<Vector2>(mesh->surface_get_arrays(0)[Mesh::ARRAY_TEX_UV2])[5], Vector2(5, 0));

	// A cache starts with the number of its entries, followed by the entries themselves: here 1
	// and then 32 ints, 132 bytes in all.
	std::vector<int> cache{ 1 };
	cache.insert(cache.end(), entry, entry + size / 4);
	Memory::free_static(entry);
	// The whole cache must be used. The second size ends 4 bytes inside the entry, which then
	// can't be trusted and is computed again.
	for (const size_t cache_size : { cache.size() * 4, cache.size() * 4 - 4 }) {
		mesh = make_mesh();
		entry = cache.data();
		size = cache_size;
		use_cache = true;
		EXPECT_EQ(mesh->lightmap_unwrap_cached(entry, size, use_cache, Transform(), 1), OK);
		EXPECT_EQ(use_cache, cache_size == cache.size() * 4);
		EXPECT_EQ(mesh->surface_get_array_len(0), 6);
	}
	// One call for the first mesh and one for the shortened cache; the complete cache needed none.
	EXPECT_EQ(unwrap_calls, 2);
	// The shortened cache comes last on purpose: entry then points to newly allocated memory and
	// no longer into the vector, which must not be freed this way.
	Memory::free_static(entry);
	ArrayMesh::array_mesh_lightmap_unwrap_callback = nullptr;
}
