/*
 * Times our 3D physics server against Bullet on piles of boxes and of convex hulls, and on spheres
 * that drop onto a wavy ground of triangles. Both worlds get the same shapes and origins in the
 * same metres and axes, so only the vector type is converted. Steps are timed after both sides
 * have run for a while. On the ground, rays and spheres are then cast, and they meet the dropped
 * spheres wherever the timed steps have left them.
 */
#include "benchmarks/benchmark.h"
#include "benchmarks/servers/physics_3d_worlds.h"
#include "core/algorithms/random_pcg.h"
#include "core/engine/engine.h"
#include "core/engine/project_settings.h"
#include "core/register_core_types.h"
#include "servers/physics_3d/physics_server_sw.h"
#include "tests/headless_os.h"

static void _compare_steps(const char *p_name, OurWorld3D &p_ours, YardstickWorld3D &p_yardstick) {
	// A second of simulated time, in which the bodies close the gaps they start with and begin to
	// touch.
	for (int i = 0; i < 60; ++i) {
		p_ours.step();
		p_yardstick.step();
	}
	compare(
			p_name, 1, [&] { p_ours.step(); }, [&] { p_yardstick.step(); });
}

// Layers of so many bodies squared, each a little to the side of the one below.
static void _measure_pile(
		const char *p_name, int p_count, int p_side, PhysicsServer::ShapeType p_type, const Variant &p_data, btCollisionShape *p_shape) {
	OurWorld3D ours(memnew(PhysicsServerSW));
	YardstickWorld3D yardstick;
	// A floor of 200 m by 200 m with its top at y = 0.
	btBoxShape floor(btVector3(100, 1, 100));
	ours.add_body(PhysicsServer::BODY_MODE_STATIC, ours.add_shape(PhysicsServer::SHAPE_BOX, Vector3(100, 1, 100)), Vector3(0, -1, 0));
	yardstick.add_body(0, &floor, Vector3(0, -1, 0));
	const RID shape = ours.add_shape(p_type, p_data);
	for (int i = 0; i < p_count; ++i) {
		// Fills one layer after the other. With a side of 10, body 234 is in layer 2 at x = 4 and
		// z = 3, which gives the origin (4.4, 2.7, 3.7).
		const int layer = i / (p_side * p_side), x = i % p_side, z = i / p_side % p_side;
		// Bodies 1 m high start 10 cm above the floor and 5 cm above the layer below. The shift
		// repeats every two layers along x and every three along z, so bodies don't stand in
		// straight columns.
		const Vector3 origin(x * 1.1 + layer % 2 * 0.3, 0.6 + layer * 1.05, z * 1.1 + layer % 3 * 0.2);
		ours.add_body(PhysicsServer::BODY_MODE_RIGID, shape, origin);
		yardstick.add_body(1, p_shape, origin);
	}
	_compare_steps(p_name, ours, yardstick);
}

static void _measure_piles() {
	btBoxShape box(btVector3(0.5, 0.5, 0.5));
	_measure_pile("step a pile of 1,000 boxes", 1000, 10, PhysicsServer::SHAPE_BOX, Vector3(0.5, 0.5, 0.5), &box);
	// A layer holds 17 * 17 = 289 boxes, so 5,000 make 17 full layers and one of 87.
	_measure_pile("step a pile of 5,000 boxes", 5000, 17, PhysicsServer::SHAPE_BOX, Vector3(0.5, 0.5, 0.5), &box);
	PoolVector<Vector3> corners;
	btConvexHullShape hull;
	// Twelve points, 30 degrees apart on a circle of radius 0.5, in turn at the bottom and at the
	// top. The hull has a hexagon at either end, one turned against the other, and is 1 m high
	// like the boxes, so the spacing of the pile fits it too.
	for (int i = 0; i < 12; ++i) {
		corners.push_back(Vector3(std::cos(i * Math_PI / 6) * 0.5, i % 2 ? 0.5 : -0.5, std::sin(i * Math_PI / 6) * 0.5));
		hull.addPoint(_to_bullet(corners[i]));
	}
	_measure_pile("step a pile of 1,000 convex hulls", 1000, 10, PhysicsServer::SHAPE_CONVEX_POLYGON, corners, &hull);
}

static void _measure_ground() {
	constexpr int CELLS = 224;
	// Points every half metre, centred on the origin, for a ground 112 m wide. The height is a
	// sine plus a cosine and so stays between -2 and 2.
	const auto get_point = [](int p_x, int p_z) {
		return Vector3((p_x - CELLS / 2) * 0.5, std::sin(p_x * 0.2) + std::cos(p_z * 0.3), (p_z - CELLS / 2) * 0.5);
	};
	PoolVector<Vector3> faces;
	btTriangleMesh mesh;
	// Gives one triangle to both sides: our shape takes three corners in a row as a face, Bullet
	// takes them in one call.
	const auto add_face = [&](const Vector3 &p_a, const Vector3 &p_b, const Vector3 &p_c) {
		for (const Vector3 &corner : { p_a, p_b, p_c }) {
			faces.push_back(corner);
		}
		mesh.addTriangle(_to_bullet(p_a), _to_bullet(p_b), _to_bullet(p_c));
	};
	// Two triangles to a cell, which share the diagonal: 224 * 224 * 2 = 100,352.
	for (int x = 0; x < CELLS; ++x) {
		for (int z = 0; z < CELLS; ++z) {
			add_face(get_point(x, z), get_point(x + 1, z), get_point(x, z + 1));
			add_face(get_point(x + 1, z), get_point(x + 1, z + 1), get_point(x, z + 1));
		}
	}
	OurWorld3D ours(memnew(PhysicsServerSW));
	YardstickWorld3D yardstick;
	// Builds its search tree from the triangles the mesh holds now and keeps pointing to the mesh,
	// so the mesh has to be full by this line.
	btBvhTriangleMeshShape ground(&mesh, true);
	btSphereShape sphere(0.4);
	ours.add_body(PhysicsServer::BODY_MODE_STATIC, ours.add_shape(PhysicsServer::SHAPE_CONCAVE_POLYGON, faces), Vector3());
	yardstick.add_body(0, &ground, Vector3());
	const RID shape = ours.add_shape(PhysicsServer::SHAPE_SPHERE, 0.4);
	// Rows of 45, 1.5 m apart: 44 full ones and 20 more spheres. At a height of 3 with a radius of
	// 0.4, they clear the highest possible ground by 0.6 m.
	for (int i = 0; i < 2000; ++i) {
		const Vector3 origin((i % 45 - 22) * 1.5, 3, (i / 45 - 22) * 1.5);
		ours.add_body(PhysicsServer::BODY_MODE_RIGID, shape, origin);
		yardstick.add_body(1, &sphere, origin);
	}
	_compare_steps("step 2,000 spheres on 100,000 triangles", ours, yardstick);

	PhysicsDirectSpaceState *state = ours.server->space_get_direct_state(ours.space);
	PcgGenerator random(1);
	std::vector<std::pair<Vector3, Vector3>> motions;
	for (int i = 0; i < 1000; ++i) {
		// Starts above the highest ground, over the part where the spheres were dropped. Going
		// down by 10 takes even a start at 8 to -2, the lowest the ground can be, so each way
		// leads through it.
		const Vector3 from(random.random(-30.f, 30.f), random.random(2.5f, 8.f), random.random(-30.f, 30.f));
		motions.push_back({ from, from + Vector3(random.random(-10.f, 10.f), -10, random.random(-10.f, 10.f)) });
	}
	compare(
			"cast 1,000 rays at them", 1,
			[&] {
				for (const auto &[from, to] : motions) {
					PhysicsDirectSpaceState::RayResult result;
					keep(state->intersect_ray(from, to, result));
				}
			},
			[&] {
				for (const auto &[from, to] : motions) {
					btCollisionWorld::ClosestRayResultCallback result(_to_bullet(from), _to_bullet(to));
					yardstick.world.rayTest(_to_bullet(from), _to_bullet(to), result);
					keep(result.hasHit());
				}
			});
	compare(
			"cast 1,000 spheres at them", 1,
			[&] {
				for (const auto &[from, to] : motions) {
					real_t safe, unsafe;
					// Our cast takes a place and a way, Bullet's sweep a start and an end.
					state->cast_motion(shape, Transform(Basis(), from), to - from, 0, safe, unsafe);
					keep(safe);
				}
			},
			[&] {
				for (const auto &[from, to] : motions) {
					btCollisionWorld::ClosestConvexResultCallback result(_to_bullet(from), _to_bullet(to));
					const btQuaternion rotation = btQuaternion::getIdentity();
					yardstick.world.convexSweepTest(
							&sphere, btTransform(rotation, _to_bullet(from)), btTransform(rotation, _to_bullet(to)), result);
					keep(result.hasHit());
				}
			});
}

BENCHMARK(physics_3d) {
	register_core_types();
	HeadlessOS *os = memnew(HeadlessOS);
	Engine *engine = memnew(Engine);
	memnew(ProjectSettings);

	// The worlds live inside these two calls, so their servers are gone before the settings and
	// the engine are deleted.
	_measure_piles();
	_measure_ground();

	memdelete(ProjectSettings::get_singleton());
	memdelete(engine);
	unregister_core_types();
	memdelete(os);
}
