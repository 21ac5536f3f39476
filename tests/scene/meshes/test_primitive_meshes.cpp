/*
 * Tests the meshes that compute their own vertices: their counts, bounds, winding, normals and
 * tangents, and the moment at which they are made. Setters only store values until somebody asks
 * for the surface; the first question builds it, sends it to the server and emits "changed" once.
 * Two tests put this under several threads, one of them from inside the signal. The last one
 * checks that divided boxes and prisms are closed.
 */
#include "scene/meshes/flat_meshes.h"
#include "scene/meshes/round_meshes.h"
#include "servers/visual/rasterizer/rasterizer_headless.h"
#include "servers/visual/visual_server_raster.h"
#include "tests/reports.h"
#include "tests/scene/scene_types.h"
#include "tests/scene/signal_counter.h"

class PrimitiveMeshes : public testing::Test {
	const bool made_current = (RasterizerHeadless::make_current(), true);

protected:
	VisualServerRaster server;

	// Instances are made by class name, so the tables below can hold plain text.
	static Ref<PrimitiveMesh> make(const char *p_class) { return Object::cast_to<PrimitiveMesh>(ClassDB::instance(p_class)); }
};

TEST_F(PrimitiveMeshes, HaveTheirVertices) {
	// The counts follow from the grids. A cube has 6 faces of 4 vertices and 2 triangles, so 24
	// and 36. The sphere has 65 columns by 34 rows, 2210 vertices, because the seam column is
	// there twice for its two u values; its 64 x 33 cells give 12672 indices.
	const struct {
		const char *name;
		int vertices;
		int indices;
		Vector3 size;
		Vector3 first;
		Vector2 first_uv;
	} cases[] = {
		{ "CapsuleMesh", 1950, 10368, Vector3(1, 1, 2), Vector3(0, 0, 1), Vector2(0, 0) },
		{ "CylinderMesh", 522, 2304, Vector3(1, 1, 1), Vector3(0, 0.5, 0.5), Vector2(0, 0) },
		{ "SphereMesh", 2210, 12672, Vector3(1, 1, 1), Vector3(0, 0.5, 0), Vector2(0, 0) },
		{ "CubeMesh", 24, 36, Vector3(1, 1, 1), Vector3(-0.5, 0.5, 0.5), Vector2(0, 0) },
		{ "PlaneMesh", 4, 6, Vector3(10, 0, 10), Vector3(5, 0, 5), Vector2(1, 1) },
		{ "PrismMesh", 20, 24, Vector3(1, 1, 1), Vector3(0, 0.5, 0.5), Vector2(1 / 6.0, 0) },
		{ "QuadMesh", 6, 0, Vector3(1, 1, 0), Vector3(-0.5, -0.5, 0), Vector2(0, 1) },
		{ "PointMesh", 1, 0, Vector3(), Vector3(), Vector2() },
	};
	for (const auto &c : cases) {
		SCOPED_TRACE(c.name);
		const Ref<PrimitiveMesh> mesh = make(c.name);
		EXPECT_EQ(mesh->surface_get_array_len(0), c.vertices);
		EXPECT_EQ(mesh->surface_get_array_index_len(0), c.indices);
		EXPECT_LT(mesh->get_aabb().size.distance_to(c.size), 0.002);
		const Array arrays = mesh->get_mesh_arrays();
		const PoolVector<Vector3> vertices = arrays[Mesh::ARRAY_VERTEX], normals = arrays[Mesh::ARRAY_NORMAL];
		const PoolVector<Vector2> uvs = arrays[Mesh::ARRAY_TEX_UV];
		const PoolVector<real_t> tangents = arrays[Mesh::ARRAY_TANGENT];
		EXPECT_TRUE(vertices[0].is_equal_approx(c.first));
		// Points have no texture coordinates, and no triangles to check either.
		if (uvs.empty()) {
			continue;
		}
		EXPECT_NEAR(uvs[0].x, c.first_uv.x, 0.001);
		EXPECT_NEAR(uvs[0].y, c.first_uv.y, 0.001);

		// All triangles are clockwise seen from outside, and tangents lead to where u grows.
		PoolVector<int> indices = arrays[Mesh::ARRAY_INDEX];
		// Meshes without indices get the numbers 0, 1, 2 and so on, so that the loop below handles
		// both kinds alike.
		for (int i = 0; i < c.vertices && c.indices == 0; ++i) {
			indices.push_back(i);
		}
		for (int i = 0; i < indices.size(); i += 3) {
			const int t[3] = { indices[i], indices[i + 1], indices[i + 2] };
			const Plane face(vertices[t[0]], vertices[t[1]], vertices[t[2]]);
			// At a pole two corners coincide, and such a triangle has no direction to compare.
			if (face.normal == Vector3()) {
				continue;
			}
			// The three normals are added up, so the product reaches 3 where they all match the
			// face. The bound of 0.9 leaves room for the bend of round meshes.
			ASSERT_GT(face.normal.dot(normals[t[0]] + normals[t[1]] + normals[t[2]]), 0.9) << i;
			for (int j = 0; j < 3; ++j) {
				const Vector3 edge = vertices[t[(j + 1) % 3]] - vertices[t[j]];
				const Vector3 tangent(tangents[t[j] * 4], tangents[t[j] * 4 + 1], tangents[t[j] * 4 + 2]);
				const real_t along = tangent.dot(edge), growth = uvs[t[(j + 1) % 3]].x - uvs[t[j]].x;
				// Walking along an edge, the tangent and u must agree on the direction. Edges
				// almost square to the tangent, or with almost no change in u, tell nothing and
				// pass.
				ASSERT_TRUE(std::abs(along) < 0.02 || std::abs(growth) < 0.001 || along * growth > 0) << i << " " << j;
			}
		}
	}
}

TEST_F(PrimitiveMeshes, AreMadeWhenSomebodyAsks) {
	const Ref<SphereMesh> sphere(memnew(SphereMesh));
	SignalCounter *const changes = memnew(SignalCounter);
	sphere->connect("changed", changes, "count");
	sphere->set_radial_segments(2);
	sphere->set_rings(0);
	sphere->set_is_hemisphere(true);
	EXPECT_EQ(sphere->get_radial_segments(), 4);
	EXPECT_EQ(sphere->get_rings(), 1);
	// The values are already clamped to their lowest, 4 and 1, yet nothing was announced, because
	// no vertices have been made.
	EXPECT_EQ(changes->take(), 0);
	EXPECT_EQ(sphere->get_aabb().position.y, 0);
	EXPECT_EQ(sphere->get_aabb().size.y, 1);
	// The two questions above give one signal: the first builds the mesh and the second finds it
	// ready.
	EXPECT_EQ(changes->take(), 1);
	sphere->set_height(2);
	// Once the mesh has been made, a setter announces its change without waiting for a question.
	EXPECT_EQ(changes->take(), 1);
	// Four segments and one ring give (4 + 1) columns by (1 + 2) rows.
	EXPECT_EQ(server.mesh_surface_get_array_len(sphere->get_rid(), 0), 15);

	const PoolVector<int> indices = sphere->get_mesh_arrays()[Mesh::ARRAY_INDEX];
	const Vector3 normal = PoolVector<Vector3>(sphere->get_mesh_arrays()[Mesh::ARRAY_NORMAL])[0];
	sphere->set_flip_faces(true);
	// Flipping swaps the first two corners of a triangle, so the old second index comes first, and
	// the normals are negated with it.
	EXPECT_EQ(PoolVector<int>(sphere->get_mesh_arrays()[Mesh::ARRAY_INDEX])[0], indices[1]);
	EXPECT_EQ(PoolVector<Vector3>(sphere->get_mesh_arrays()[Mesh::ARRAY_NORMAL])[0], -normal);

	const Silence silence;
	Reports reports;
	// The vertex count would not fit, so the value is refused and the old ring count stays.
	sphere->set_rings(INT32_MAX);
	EXPECT_TRUE(reports.has("too many vertices"));
	EXPECT_EQ(sphere->get_rings(), 1);
	EXPECT_EQ(sphere->surface_get_array_len(1), -1);
	memdelete(changes);
}

TEST_F(PrimitiveMeshes, AreMadeOnceForAllThreads) {
	// A race shows only now and then, so it is run on 20 fresh cubes.
	for (int i = 0; i < 20; ++i) {
		Ref<CubeMesh> cube;
		cube.instance();
		std::atomic<int> surfaces = 0;
		std::thread threads[4];
		for (std::thread &thread : threads) {
			// Nobody has asked this cube for anything yet, so these threads and the call after the
			// loop compete to build it. Each must see exactly one surface, 5 in all; a second
			// build or an early look would change the sum.
			thread = std::thread([&] { surfaces += cube->get_surface_count(); });
		}
		surfaces += cube->get_surface_count();
		for (std::thread &thread : threads) {
			thread.join();
		}
		EXPECT_EQ(surfaces, 5);
	}
}

TEST_F(PrimitiveMeshes, WhoeverHearsOfTheVerticesMayWaitForAThreadThatAsksForThem) {
	class Asker : public SignalCounter {
	public:
		Ref<CubeMesh> cube;
		Variant call(const StringName &p_method, const Variant **p_args, int p_argcount, Variant::CallError &r_error) override {
			// This runs while "changed" is being emitted. If the mesh still held a lock then, the
			// new thread would wait for the lock and join() for the thread, and neither would end.
			std::thread([&] { count += cube->get_surface_count(); }).join();
			return Variant();
		}
	};
	Asker *asker = memnew(Asker);
	asker->cube.instance();
	asker->cube->connect("changed", asker, "count");
	EXPECT_EQ(asker->cube->get_surface_count(), 1);
	// 1 means that the signal came once and that the other thread saw the finished surface.
	EXPECT_EQ(asker->count, 1);
	memdelete(asker);
}

// Neighbouring faces meet exactly, whatever their size and however finely they are divided.
TEST_F(PrimitiveMeshes, HaveNoGaps) {
	for (const char *name : { "CubeMesh", "PrismMesh" }) {
		const Ref<PrimitiveMesh> mesh = make(name);
		// These sizes have no exact binary form, so positions computed differently on two faces
		// would drift apart.
		mesh->set("size", Vector3(0.7, 1.3, 2.9));
		for (const char *divisions : { "subdivide_width", "subdivide_height", "subdivide_depth" }) {
			mesh->set(divisions, 4);
		}
		// Each edge of a triangle belongs to another one, too, that runs the other way.
		const Array arrays = mesh->get_mesh_arrays();
		const PoolVector<Vector3> vertices = arrays[Mesh::ARRAY_VERTEX];
		const PoolVector<int> indices = arrays[Mesh::ARRAY_INDEX];
		std::vector<Vector3> middles;
		for (int i = 0; i < indices.size(); i += 3) {
			for (int j = 0; j < 3; ++j) {
				// The sum of both ends is twice the middle and doesn't depend on the direction.
				// Places are compared and not indices, since faces have vertices of their own
				// along a shared edge.
				middles.push_back(vertices[indices[i + j]] + vertices[indices[i + (j + 1) % 3]]);
			}
		}
		int alone = 0;
		for (const Vector3 &middle : middles) {
			// Each entry also finds itself, so 2 means itself and exactly one neighbour: 1 would
			// be a gap, 3 or more an overlap.
			alone += std::count_if(middles.begin(), middles.end(),
							 [&](const Vector3 &p_other) { return p_other.distance_to(middle) < 1e-5; }) != 2;
		}
		EXPECT_EQ(alone, 0) << name;
	}
}
