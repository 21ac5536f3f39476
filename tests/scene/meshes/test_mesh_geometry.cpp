/*
 * Tests what a mesh derives from its triangles: triangle meshes, trimesh and convex collision
 * shapes, and outlines. The fixture starts a visual server for the surfaces and a physics server
 * for the shapes, and add() turns vertices and optional indices into a surface. The triangle test
 * builds up one mesh step by step, so its surface numbers and counts depend on everything added
 * before.
 */
#include "core/algorithms/triangle_mesh.h"
#include "scene/meshes/array_mesh.h"
#include "scene/shapes/concave_polygon_shape.h"
#include "scene/shapes/convex_polygon_shape.h"
#include "servers/physics_3d/physics_server_sw.h"
#include "servers/visual/rasterizer/rasterizer_headless.h"
#include "servers/visual/visual_server_raster.h"
#include "tests/reports.h"
#include "tests/scene/scene_types.h"

class MeshGeometry : public testing::Test {
	const bool made_current = (RasterizerHeadless::make_current(), true);

protected:
	VisualServerRaster server;
	PhysicsServer *const physics = memnew(PhysicsServerSW);
	const Ref<ArrayMesh> mesh{ memnew(ArrayMesh) };

	void SetUp() override { physics->init(); }
	// Shapes made in a test are locals of its body, so they are gone by now, before the physics
	// server finishes.
	void TearDown() override {
		physics->finish();
		memdelete(physics);
	}

	void add(const PoolVector<Vector3> &p_vertices, const PoolVector<int> &p_indices = PoolVector<int>(),
			Mesh::PrimitiveType p_primitive = Mesh::PRIMITIVE_TRIANGLES) {
		Array arrays;
		arrays.resize(Mesh::ARRAY_MAX);
		arrays[Mesh::ARRAY_VERTEX] = p_vertices;
		// Without indices the slot stays nil, which gives a surface whose vertices are taken in
		// threes as they come.
		if (!p_indices.empty()) {
			arrays[Mesh::ARRAY_INDEX] = p_indices;
		}
		mesh->add_surface_from_arrays(p_primitive, arrays);
	}
	void add_triangle() { add({ Vector3(), Vector3(1, 0, 0), Vector3(0, 1, 0) }); }
	void add_square() { add({ Vector3(), Vector3(1, 0, 0), Vector3(1, 1, 0), Vector3(0, 1, 0) }, { 0, 1, 2, 0, 2, 3 }); }
};

TEST_F(MeshGeometry, Triangles) {
	EXPECT_TRUE(mesh->generate_triangle_mesh().is_null());
	EXPECT_TRUE(mesh->create_trimesh_shape().is_null());
	{
		Reports reports;
		// Unlike generate_triangle_mesh(), this one gives an object even when there are no faces,
		// and without a report.
		EXPECT_TRUE(mesh->hvk_generate_triangle_mesh(Transform()).is_valid());
		EXPECT_EQ(reports.take(), "");
	}
	// Lines add no faces, but they take surface 0, so the square becomes surface 1.
	add({ Vector3(), Vector3(1, 0, 0) }, {}, Mesh::PRIMITIVE_LINES);
	add_square();
	const Ref<TriangleMesh> triangles = mesh->generate_triangle_mesh();
	EXPECT_EQ(triangles->get_faces().size(), 2);
	// The result is kept and handed out again until a surface is added.
	EXPECT_EQ(mesh->generate_triangle_mesh(), triangles);
	add_triangle();
	EXPECT_NE(mesh->generate_triangle_mesh(), triangles);
	// The square's first corner, five units up.
	const Vector3 corner(0, 0, 5);
	PoolVector<uint8_t> packed;
	packed.load(reinterpret_cast<const uint8_t *>(&corner), sizeof(corner));
	// The bytes overwrite the start of the square's vertex data, where the first corner lies as
	// three floats. The twelve zero bytes further down put it back to (0, 0, 0).
	mesh->surface_update_region(1, 0, packed);
	EXPECT_EQ(mesh->get_faces()[0].vertex[0], corner);
	mesh->surface_update_region(1, 0, PoolVector<uint8_t>{ 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0 });

	const Ref<TriangleMesh> moved = mesh->hvk_generate_triangle_mesh(Transform(Basis(), Vector3(0, 5, 0)));
	// Face 2 is the single triangle, after the two of the square. Its last corner (0, 1, 0) moves
	// up by 5, and the calls that follow show that neither the mesh nor this result is touched by
	// another transform.
	EXPECT_EQ(moved->get_faces()[2].vertex[2], Vector3(0, 6, 0));
	EXPECT_EQ(mesh->hvk_generate_triangle_mesh(Transform())->get_faces()[2].vertex[2], Vector3(0, 1, 0));
	EXPECT_EQ(moved->get_faces()[2].vertex[2], Vector3(0, 6, 0));

	const Ref<ConcavePolygonShape> trimesh = mesh->create_trimesh_shape();
	// Three faces with three corners each, nothing merged.
	EXPECT_EQ(trimesh->get_faces().size(), 9);
	const Ref<ConvexPolygonShape> convex = mesh->create_convex_shape();
	// The triangle's corners coincide with three of the square's, so four distinct points are
	// left.
	EXPECT_EQ(convex->get_points().size(), 4);
	// Returns the same faces as two solids, which doubles the four points to 8.
	Mesh::convex_decomposition_function = [](const Vector<Face3> &p_faces) { return Vector<Vector<Face3>>{ p_faces, p_faces }; };
	EXPECT_EQ(Ref<ConvexPolygonShape>(mesh->create_convex_shape())->get_points().size(), 8);
	add({ Vector3(0, 0, 1), Vector3(1, 0, 0), Vector3(0, 1, 0) });
	EXPECT_EQ(Ref<ConvexPolygonShape>(mesh->create_convex_shape())->get_points().size(), 5) << "A solid with few corners keeps them.";
	// The pointer is static and would otherwise reach into later tests.
	Mesh::convex_decomposition_function = nullptr;
}

TEST_F(MeshGeometry, Outline) {
	const auto get = [](const Ref<Mesh> &p_mesh, int p_array) { return String(p_mesh->surface_get_arrays(0)[p_array]); };
	{
		const Silence silence;
		EXPECT_TRUE(mesh->create_outline(1).is_null());
	}
	add_triangle();
	Ref<Mesh> outline = mesh->create_outline(0.5);
	// Clockwise is the front, so this triangle faces -z: half a unit along its normal gives z =
	// -0.5. The indices run the other way round, which turns the faces inward.
	EXPECT_EQ(get(outline, Mesh::ARRAY_VERTEX), "[(0, 0, -0.5), (1, 0, -0.5), (0, 1, -0.5)]");
	EXPECT_EQ(get(outline, Mesh::ARRAY_INDEX), "[0, 2, 1]");
	EXPECT_EQ(PoolVector<Vector3>(mesh->surface_get_arrays(0)[Mesh::ARRAY_VERTEX])[0], Vector3());

	// Surfaces with and without indices are joined.
	add_square();
	outline = mesh->create_outline(0);
	// The first surface has no indices and gets 0 to 2. The square's are shifted by those three
	// vertices, from 0, 1, 2, 0, 2, 3 to 3, 4, 5, 3, 5, 6, and then each triangle is turned round.
	EXPECT_EQ(get(outline, Mesh::ARRAY_INDEX), "[0, 2, 1, 3, 5, 4, 3, 6, 5]");
}
