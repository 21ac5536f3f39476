// What the engine on the Bullet library costs beyond the library.
#include "benchmarks/benchmark.h"
#include "benchmarks/servers/physics_3d_worlds.h"
#include "core/engine/engine.h"
#include "core/engine/project_settings.h"
#include "core/register_core_types.h"
#include "modules/bullet/register_types.h"
#include "tests/headless_os.h"

// Many boxes, of which a part lies still, in the air or on a floor.
static void _measure(const char *p_name, int p_moving, int p_still, bool p_is_falling, bool p_is_continuous) {
	// Both worlds receive the same bodies in the same order, so that the difference lies in the
	// engine around Bullet.
	OurWorld3D ours(PhysicsServerManager::new_named_server("Bullet"));
	YardstickWorld3D yardstick;
	// As the engine has it, or towers fall.
	yardstick.world.getSolverInfo().m_solverMode |= SOLVER_USE_2_FRICTION_DIRECTIONS;
	btBoxShape box(btVector3(0.5, 0.5, 0.5));
	const RID shape = ours.add_shape(PhysicsServer::SHAPE_BOX, Vector3(0.5, 0.5, 0.5));
	// These are half extents: with its center at y = -1 the floor has its top at 0.
	btBoxShape floor(btVector3(300, 1, 300));
	ours.add_body(PhysicsServer::BODY_MODE_STATIC, ours.add_shape(PhysicsServer::SHAPE_BOX, Vector3(300, 1, 300)), Vector3(0, -1, 0));
	yardstick.add_body(0, &floor, Vector3(0, -1, 0));
	for (int i = 0; i < p_moving + p_still; ++i) {
		const bool is_moving = i < p_moving;
		// A hundred moving boxes fill a layer: box 234 has layer 2 and place 34, hence x = 4 * 1.1
		// = 4.4, y = 0.6 + 2 * 1.05 = 2.7 and z = 3 * 1.1 + 2 * 0.2 = 3.7. The shifts between
		// layers let a box rest on several others. Still boxes form a single layer from x = 20 on,
		// beside the pile, and falling ones start 10,000 units up, far from the floor.
		const int layer = is_moving ? i / 100 : 0, place = is_moving ? i % 100 : i;
		const Vector3 origin(place % 10 * 1.1 + layer % 2 * 0.3 + (is_moving ? 0 : 20),
				0.6 + layer * 1.05 + (p_is_falling && is_moving ? 10000 : 0), place / 10 * 1.1 + layer % 3 * 0.2);
		ours.add_body(is_moving ? PhysicsServer::BODY_MODE_RIGID : PhysicsServer::BODY_MODE_STATIC, shape, origin);
		ours.server->body_set_enable_continuous_collision_detection(ours.made.back(), p_is_continuous);
		yardstick.add_body(is_moving ? 1 : 0, &box, origin);
		if (p_is_continuous) {
			// Bullet takes a threshold of 0 as off, so a tiny one makes it check nearly every
			// motion.
			yardstick.bodies.back()->setCcdMotionThreshold(1e-7f);
			yardstick.bodies.back()->setCcdSweptSphereRadius(0.17f);
		}
	}
	// The lowest boxes of a pile start 0.1 above the floor; these steps let them land and form
	// contacts before the clock runs.
	for (int i = 0; i < 60; ++i) {
		ours.step();
		yardstick.step();
	}
	compare(
			p_name, 1.3, [&] { ours.step(); }, [&] { yardstick.step(); });
}

// Boxes one unit wide stand 1.5 apart in rows of 45. The rays fall at a slant from y = 6 to y =
// -6, and the boxes fill only y = 0 to 1, so a ray can also pass through a gap.
static void _measure_rays() {
	OurWorld3D ours(PhysicsServerManager::new_named_server("Bullet"));
	YardstickWorld3D yardstick;
	btBoxShape box(btVector3(0.5, 0.5, 0.5));
	const RID shape = ours.add_shape(PhysicsServer::SHAPE_BOX, Vector3(0.5, 0.5, 0.5));
	for (int i = 0; i < 2000; ++i) {
		const Vector3 origin(i % 45 * 1.5, 0.5, i / 45 * 1.5);
		ours.add_body(PhysicsServer::BODY_MODE_STATIC, shape, origin);
		yardstick.add_body(0, &box, origin);
	}
	// Comes before the first ray, so that work for newly added bodies is not counted with the
	// rays.
	ours.step();
	yardstick.step();
	PhysicsDirectSpaceState *state = ours.server->space_get_direct_state(ours.space);
	const auto get_start = [](int p_ray) { return Vector3(p_ray % 40 * 1.6, 6, p_ray / 40 * 2.4); };
	const Vector3 way(3, -12, 2);
	compare(
			"cast 1,000 rays at 2,000 boxes", 0.5,
			[&] {
				for (int i = 0; i < 1000; ++i) {
					PhysicsDirectSpaceState::RayResult result;
					keep(state->intersect_ray(get_start(i), get_start(i) + way, result));
				}
			},
			[&] {
				for (int i = 0; i < 1000; ++i) {
					const btVector3 from = _to_bullet(get_start(i)), to = from + _to_bullet(way);
					btCollisionWorld::ClosestRayResultCallback result(from, to);
					yardstick.world.rayTest(from, to, result);
					keep(result.hasHit());
				}
			});
}

BENCHMARK(bullet) {
	register_core_types();
	HeadlessOS *os = memnew(HeadlessOS);
	Engine *engine = memnew(Engine);
	memnew(ProjectSettings);
	global_def(PhysicsServerManager::engine_setting_name, "DEFAULT");
	// Has to come before the first world, which asks the server manager for "Bullet" by name.
	register_bullet_types();

	_measure("step 1,000 falling boxes", 1000, 0, true, false);
	_measure("step 1,000 falling boxes that may not tunnel", 1000, 0, true, true);
	_measure("step a pile of 1,000 boxes", 1000, 0, false, false);
	_measure("step 100 boxes among 10,000 walls", 100, 10000, false, false);
	_measure_rays();

	memdelete(ProjectSettings::get_singleton());
	memdelete(engine);
	unregister_core_types();
	memdelete(os);
}
