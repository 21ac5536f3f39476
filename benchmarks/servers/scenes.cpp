/*
 * Times how the visual server finds what a camera sees in a large field, and how it takes in
 * movement, against loops over plain arrays. A Field holds both sides, the instances in the server
 * and the transforms and boxes beside them. move() changes the transforms that transform_boxes()
 * reads, so the latter works on the places the last move left. The headless rasterizer is made
 * current before a Field is built, and each Field ends with its block, before the core types go.
 */
#include "benchmarks/benchmark.h"
#include "core/register_core_types.h"
#include "servers/visual/rasterizer/rasterizer_headless.h"
#include "servers/visual/visual_server_raster.h"

// A field of things, a few metres apart, and a camera at its edge. Each is measured against a plain walk over all boxes.
struct Field {
	VisualServerRaster server;
	const RID scenario = server.scenario_create();
	const RID camera = server.camera_create();
	const RID mesh = server.mesh_create();
	std::vector<RID> instances;
	std::vector<Transform> transforms;
	std::vector<AABB> boxes;
	const AABB box{ Vector3(-1, -1, -1), Vector3(2, 2, 2) };

	// Things stand 5 m apart along +x and -z, the way an unturned camera looks. With a side of
	// 100, thing 234 is at x = 170 and z = -10.
	explicit Field(int p_side) {
		server.mesh_set_custom_aabb(mesh, box);
		for (int i = 0; i < p_side * p_side; ++i) {
			// Each is turned by i radians about y, so the upright boxes around them differ in
			// size.
			transforms.push_back(Transform(Basis(Vector3(0, i, 0)), Vector3(i % p_side * 5, 0, i / p_side * -5)));
			boxes.push_back(transforms[i].xform(box));
			instances.push_back(server.instance_create2(mesh, scenario));
			server.instance_set_transform(instances[i], transforms[i]);
		}
		// Halfway along the front edge, 2 m up.
		server.camera_set_transform(camera, Transform(Basis(), Vector3(p_side * 2.5, 2, 0)));
		for (int frame = 0; frame < 10; ++frame) {
			VSG::scene->update_dirty_instances();
		}
	}

	void look(float p_distance) {
		// Set at each call, since the comparisons share one camera and look to different
		// distances.
		server.camera_set_perspective(camera, 60, 0.1, p_distance);
		VSG::scene->render_camera(camera, scenario, Size2(1600, 900), RID());
	}
	void walk() const {
		CameraMatrix projection;
		projection.set_perspective(60, 16.0 / 9, 0.1, 200);
		Plane planes[CameraMatrix::PLANE_COUNT];
		projection.get_projection_planes(Transform(Basis(), Vector3(0, 2, 0)), planes);
		int count = 0;
		for (const AABB &it : boxes) {
			// A box is dropped if its support point is over at least one plane. One that is
			// outside but over no single plane still counts as seen.
			count += std::none_of(
					planes, planes + 6, [&it](const Plane &p_plane) { return p_plane.is_point_over(it.get_support(p_plane.normal)); });
		}
		keep(count);
	}
	// Back and forth.
	void move() {
		for (size_t i = 0; i < instances.size(); ++i) {
			// The height tells which way to go: at 0 a thing moves to x + 1 and up to 1, at 1 it
			// goes back to x - 1 and down to 0. Two calls restore the field, so it doesn't wander
			// off, however many rounds are timed.
			transforms[i].origin.x += 1 - transforms[i].origin.y * 2;
			transforms[i].origin.y = 1 - transforms[i].origin.y;
			server.instance_set_transform(instances[i], transforms[i]);
		}
		// Part of what is timed, as setting a transform only marks an instance for this update.
		VSG::scene->update_dirty_instances();
	}
	void transform_boxes() {
		for (size_t i = 0; i < instances.size(); ++i) {
			boxes[i] = transforms[i].xform(box);
		}
		keep(boxes[0]);
	}
};

BENCHMARK(scenes) {
	register_core_types();
	RasterizerHeadless::make_current();
	{
		Field small(100);
		compare(
				"look 100 m far over 10,000 things / walk over their boxes", 0.5, [&] { small.look(100); }, [&] { small.walk(); });
		compare(
				"look over 10,000 things / walk over their boxes", 3, [&] { small.look(2000); }, [&] { small.walk(); });
		compare(
				"move 10,000 things / transform their boxes", 8, [&] { small.move(); }, [&] { small.transform_boxes(); });
	}
	{
		// 316 * 316 = 99,856, the nearest square to 100,000.
		Field large(316);
		compare(
				"look 100 m far over 100,000 things / walk over their boxes", 0.05, [&] { large.look(100); }, [&] { large.walk(); });
		compare(
				"look over 100,000 things / walk over their boxes", 8, [&] { large.look(4000); }, [&] { large.walk(); });
	}
	unregister_core_types();
}
