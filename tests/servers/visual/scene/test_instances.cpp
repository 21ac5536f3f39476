// Where instances are, what finds them, and what they are near.
#include "core/engine/project_settings.h"
#include "tests/servers/visual/scene/recorded_scene.h"

#include <random>
#include <set>

using PairList = VisualServerScene::PairList;

static void list_pairs(
		const PairList &p_pairs, std::set<std::pair<const VisualServerScene::Instance *, const VisualServerScene::Instance *>> &r_pairs) {
	for (const SelfList<VisualServerScene::Pair> *item = p_pairs.first(); item; item = item->next()) {
		EXPECT_TRUE(r_pairs.insert({ item->self()->first, item->self()->second }).second);
	}
}

static std::set<ObjectID> to_set(const Vector<ObjectID> &p_ids) { return std::set<ObjectID>(p_ids.begin(), p_ids.end()); }

// Lets everything happen to many instances in two worlds, and compares with a plain walk over all of them.
TEST_F(RecordedScene, FindsAndPairsWhatAPlainWalkFinds) {
	ProjectSettings *settings = ProjectSettings::get_singleton();
	std::mt19937 random(17);
	const auto get_number = [&](float p_from, float p_to) { return std::uniform_real_distribution<float>(p_from, p_to)(random); };
	const auto get_point = [&](float p_size) {
		return Vector3(get_number(-p_size, p_size), get_number(-p_size, p_size), get_number(-p_size, p_size));
	};
	for (const bool use_bvh : { true, false }) {
		// The server exists already, so the setting has to stand before the worlds of this round
		// are made.
		settings->set_setting("rendering/quality/spatial_partitioning/use_bvh", use_bvh);
		const RID worlds[] = { server.scenario_create(), server.scenario_create() };
		const RID bases[] = { make_mesh(), make_mesh(AABB(Vector3(), Vector3(5, 1, 9))), make_omni_light(8), make_omni_light(3),
			server.reflection_probe_create(), server.gi_probe_create(), server.directional_light_create(), RID() };
		std::vector<RID> instances(400);
		for (int step = 0; step < 6000; ++step) {
			const int i = random() % instances.size();
			RID &rid = instances[i];
			if (rid.is_null()) {
				rid = server.instance_create();
				// Ids start beyond 32 bits and above zero, so one that is cut to 32 bits would
				// come out as 0 and be noticed.
				server.instance_attach_object_instance_id(rid, ObjectID(i + 1) << 33);
				server.instance_set_base(rid, bases[random() % 8]);
			}
			switch (random() % 8) {
				case 0: server.instance_set_base(rid, bases[random() % 8]); break;
				case 1:
				case 2: server.instance_set_scenario(rid, worlds[random() % 2]); break;
				case 3: server.instance_set_visible(rid, random() % 2); break;
				// Leaves a null RID in the slot, so the next step that picks it creates a fresh
				// instance.
				case 4: server.free(std::exchange(rid, RID())); break;
				default: server.instance_set_transform(rid, Transform(Basis(get_point(3)), get_point(30))); break;
			}
			// Checks come 60 times for each kind of partitioning, with a hundred steps from one to
			// the next, and take the two worlds in turn.
			if (step % 100 != 0) {
				continue;
			}
			const RID &world = worlds[step / 100 % 2];
			const Vector3 corner = get_point(30);
			const AABB box(corner, get_point(10).abs());
			const Vector3 direction = get_point(1);
			// The default matrix gives a cube from -1 to 1, which becomes a turned box with a half
			// side of 9 around corner.
			const Vector<Plane> planes =
					CameraMatrix().get_projection_planes(Transform(Basis(get_point(3)).scaled(Vector3(9, 9, 9)), corner));
			std::set<ObjectID> in_box, on_ray, in_convex, out_of_convex;
			// Brings transformed_aabb up to date, which the walk below reads directly.
			scene->update_dirty_instances();
			for (const RID &other : instances) {
				const Instance *instance = other.is_valid() ? find(other) : nullptr;
				// Instances without a world or with empty bounds are not to be found. Hidden ones
				// drop out of the BVH, while the octree still finds them.
				if (!instance || !instance->scenario || instance->scenario->self != world || instance->aabb.has_no_surface() ||
						(use_bvh && !instance->visible)) {
					continue;
				}
				const AABB &aabb = instance->transformed_aabb;
				if (aabb.intersects(box)) {
					in_box.insert(instance->object_id);
				}
				if (aabb.intersects_segment(corner, corner + direction * 10000)) {
					on_ray.insert(instance->object_id);
				}
				// A single plane with the box wholly over it is enough to put the box outside.
				const auto is_outside = [&aabb](const Plane &p_plane) { return p_plane.is_point_over(aabb.get_support(p_plane.normal)); };
				const auto is_centre_outside = [&aabb](const Plane &p_plane) {
					return p_plane.is_point_over(aabb.position + aabb.size * 0.5);
				};
				// Boxes that cross the border with their centre outside go into neither set, as
				// the checks below let a cull keep or drop them.
				if (std::any_of(planes.begin(), planes.end(), is_outside)) {
					out_of_convex.insert(instance->object_id);
				} else if (std::none_of(planes.begin(), planes.end(), is_centre_outside)) {
					in_convex.insert(instance->object_id);
				}
			}
			EXPECT_EQ(to_set(server.instances_cull_aabb(box, world)), in_box);
			EXPECT_EQ(to_set(server.instances_cull_ray(corner, direction, world)), on_ray);
			const std::set<ObjectID> convex = to_set(server.instances_cull_convex(planes, world));
			EXPECT_TRUE(std::includes(convex.begin(), convex.end(), in_convex.begin(), in_convex.end()));
			EXPECT_TRUE(std::none_of(convex.begin(), convex.end(), [&](ObjectID p_id) { return out_of_convex.count(p_id); }));

			std::set<std::pair<const Instance *, const Instance *>> lit, lighting;
			std::vector<const Instance *> lights, things;
			for (const RID &rid : instances) {
				const Instance *instance = rid.is_valid() ? find(rid) : nullptr;
				if (instance && instance->geometry) {
					things.push_back(instance);
					// Taken from the geometry's side here and from the light's side below; the two
					// have to agree, since a pair hangs in the lists of both.
					list_pairs(instance->geometry->lighting, lit);
				} else if (instance && instance->base_type == VisualServer::INSTANCE_LIGHT) {
					lights.push_back(instance);
					list_pairs(instance->base_data->geometries, lighting);
				}
			}
			EXPECT_EQ(lit, lighting);
			for (const Instance *a : things) {
				for (const Instance *b : lights) {
					// Pairs need both partners in a partition and in the same world. A hidden
					// light pairs with nothing, a hidden geometry only in the octree.
					const bool can_meet = a->spatial_partition_id && b->spatial_partition_id && a->scenario == b->scenario && b->visible &&
							(a->visible || !use_bvh);
					// Pairs are made and broken within a margin.
					if (can_meet && a->transformed_aabb.intersects(b->transformed_aabb)) {
						EXPECT_TRUE(lit.count({ a, b }));
					} else if (!can_meet || !a->transformed_aabb.grow(0.7).intersects(b->transformed_aabb)) {
						// Gaps up to 0.7 are left open: at 0.5 a pair may be there or not, at 1 it
						// must be gone.
						EXPECT_FALSE(lit.count({ a, b }));
					}
				}
			}
		}
	}
	// The setting is shared by the process, so later tests would otherwise run with the octree.
	settings->set_setting("rendering/quality/spatial_partitioning/use_bvh", true);
	EXPECT_GT(renderer.get_count(), 50);
}

TEST_F(RecordedScene, LeavesNothingBehind) {
	const int count = renderer.get_count();
	const RID light = make_omni_light(9), mesh = make_mesh(), probe = server.gi_probe_create();
	const RID lamp = add(light), house = add(mesh), volume = add(probe);
	scene->update_dirty_instances();
	ASSERT_TRUE(find(house)->geometry->lighting.first() && find(volume)->get_gi_probe()->lights.first());
	// The light is second in a pair with geometry, but first in one with a GI probe.
	EXPECT_EQ(find(house)->geometry->lighting.first()->self()->second, find(lamp));
	EXPECT_EQ(find(volume)->get_gi_probe()->lights.first()->self()->first, find(lamp));
	server.instance_set_visible(lamp, false);
	// Hiding and showing take effect at once, with no call of update_dirty_instances.
	EXPECT_FALSE(find(house)->geometry->lighting.first());
	EXPECT_FALSE(find(volume)->get_gi_probe()->lights.first());
	server.instance_set_visible(lamp, true);
	EXPECT_TRUE(find(house)->geometry->lighting.first());
	// What an instance shows may go first, and so may its world.
	server.free(light);
	// The instance outlives its base, but loses its type and its pairs.
	EXPECT_EQ(find(lamp)->base_type, VisualServer::INSTANCE_NONE);
	EXPECT_FALSE(find(house)->geometry->lighting.first());
	server.free(scenario);
	EXPECT_EQ(find(house)->scenario, nullptr);
	server.free(volume);
	server.free(lamp);
	server.free(lamp);
	// One fewer than at the start, as the scenario was freed too.
	EXPECT_EQ(renderer.get_count(), count - 1);
}

TEST_F(RecordedScene, KeepsBoundsThatMakeSense) {
	const RID mesh = make_mesh();
	const RID instance = add(mesh, Vector3(10, 0, 0));
	const RID other = add(make_mesh(), Vector3(12, 0, 0));
	server.instance_attach_object_instance_id(instance, 1);
	server.instance_attach_object_instance_id(other, 2);
	// A box without size asks about a single point. The first mesh covers x from 9 to 11, the
	// second from 11 to 13.
	const auto find_at = [&](float p_x) { return to_set(server.instances_cull_aabb(AABB(Vector3(p_x, 0, 0), Vector3()), scenario)); };
	EXPECT_EQ(find_at(10), std::set<ObjectID>{ 1 });
	// Moved by the origin at 10, these bounds cover x from 5 to 6.
	server.instance_set_custom_aabb(instance, AABB(Vector3(-5, 0, 0), Vector3(1, 1, 1)));
	EXPECT_EQ(find_at(5.5), std::set<ObjectID>{ 1 });
	// The margin widens this to 3 to 8, which takes in 3.5.
	server.instance_set_extra_visibility_margin(instance, 2);
	EXPECT_EQ(find_at(3.5), std::set<ObjectID>{ 1 });
	// Empty bounds bring back those of the mesh, and with the margin they reach from 7 to 13,
	// which is why the point at 12 finds both instances further down.
	server.instance_set_custom_aabb(instance, AABB());
	EXPECT_EQ(find_at(3.5), std::set<ObjectID>{});

	Reports reports;
	const Silence silence;
	server.mesh_set_custom_aabb(mesh, AABB(Vector3(), Vector3(NAN, 1, 1)));
	EXPECT_EQ(find_at(12), (std::set<ObjectID>{ 1, 2 })) << "It stays where it was, and hides nobody.";
	EXPECT_TRUE(reports.has("!is_finite(aabb)"));
	server.instance_set_transform(instance, Transform(Basis(), Vector3(0, NAN, 0)));
	EXPECT_TRUE(reports.has("Math::is_inf(v.y)"));
	EXPECT_EQ(find(instance)->transform.origin, Vector3(10, 0, 0));
}

TEST_F(RecordedScene, RefusesWhatDoesNotFit) {
	Reports reports;
	const Silence silence;
	const RID mesh = server.mesh_create();
	// Shapes 0 to 3 exist, so 4 is the first one past the end; the mesh has no surface, so even
	// surface 0 is refused.
	server.mesh_set_blend_shape_count(mesh, 4);
	const RID instance = add(mesh), light = add(make_omni_light(1));
	server.instance_set_blend_shape_weight(instance, 3, 0.5);
	EXPECT_EQ(find(instance)->blend_values[3], 0.5);
	server.instance_set_blend_shape_weight(instance, 4, 1);
	// Reports are told apart by the text of the condition that failed, so renaming what it reads
	// in the server breaks these checks.
	EXPECT_TRUE(reports.has("p_shape"));
	server.instance_set_surface_material(instance, 0, RID());
	EXPECT_TRUE(reports.has("p_surface"));
	server.instance_set_custom_aabb(light, AABB(Vector3(), Vector3(1, 1, 1)));
	EXPECT_TRUE(reports.has("!is_geometry_instance(instance->base_type)"));
	server.instance_set_use_lightmap(instance, light, RID());
	EXPECT_TRUE(reports.has("lightmap_instance->base_type != VisualServer::INSTANCE_LIGHTMAP_CAPTURE"));
	server.instance_set_base(instance, server.texture_create());
	EXPECT_TRUE(reports.has("instance->base_type == VisualServer::INSTANCE_NONE"));
	server.instance_set_scenario(instance, instance);
	EXPECT_TRUE(reports.has("!scenario"));
	// An RID that is no scenario still takes the instance out of the world it was in.
	EXPECT_EQ(find(instance)->scenario, nullptr);
	EXPECT_TRUE(server.instances_cull_aabb(AABB(), instance).empty());
	EXPECT_FALSE(server.hvk_if_xr_main_camera(RID()));
}

TEST_F(RecordedScene, TakesUpTheLightOfCaptures) {
	using Cell = RasterizerStorage::LightmapCaptureOctree;
	// Solid in the upper half, where light comes from above; below there is nothing.
	Cell cells[2] = {};
	std::fill_n(cells[0].children, 8, Cell::CHILD_EMPTY);
	std::fill_n(cells[1].children, 8, Cell::CHILD_EMPTY);
	// These four have bit 1 set in their number, which makes them the upper half along y. All lead
	// to cell 1, the one solid cell.
	cells[0].children[2] = cells[0].children[3] = cells[0].children[6] = cells[0].children[7] = 1;
	cells[1].alpha = 1;
	cells[1].light[3][0] = 2048;
	PoolVector<uint8_t> octree;
	octree.resize(sizeof(cells));
	memcpy(octree.write().ptr(), cells, sizeof(cells));
	const RID capture = server.lightmap_capture_create();
	server.lightmap_capture_set_bounds(capture, AABB(Vector3(-10, -10, -10), Vector3(20, 20, 20)));
	server.lightmap_capture_set_octree(capture, octree);
	server.lightmap_capture_set_octree_cell_subdiv(capture, 2);
	server.lightmap_capture_set_interior(capture, true);
	const RID volume = add(capture);
	// With y at 1 the instance sits in the upper half of the volume, which spans -10 to 10.
	const RID instance = add(make_mesh(), Vector3(0, 1, 0));

	scene->update_dirty_instances();
	ASSERT_EQ(find(instance)->lightmap_capture_data.size(), 12);
	// Read before the next update, which may replace the array.
	const Color *light = find(instance)->lightmap_capture_data.ptr();
	EXPECT_EQ(light[0].a, 0) << "Inside of buildings.";
	// The 2048 comes back as 2, times a weight for this direction; with half the energy below,
	// just the weight remains.
	EXPECT_NEAR(light[2].r, 2 * 0.823639, 0.001);
	EXPECT_EQ(light[2].g, 0);
	EXPECT_EQ(light[4].r, 0) << "The light goes the other way.";
	server.lightmap_capture_set_energy(capture, 0.5);
	server.lightmap_capture_set_interior(capture, false);
	scene->update_dirty_instances();
	EXPECT_NEAR(find(instance)->lightmap_capture_data[2].r, 0.823639, 0.001);
	EXPECT_EQ(find(instance)->lightmap_capture_data[0].a, 1);

	// Cells that lead out of the list, or in a circle.
	octree.write()[offsetof(Cell, children) + 4 * 2] = 9;
	// Child 2 now leads to cell 9 though there are two, and this one back to the root, where a
	// descent without a limit would never end.
	octree.write()[offsetof(Cell, children) + 4 * 3] = 0;
	server.lightmap_capture_set_octree(capture, octree);
	server.lightmap_capture_set_octree_cell_subdiv(capture, 20);
	// Moving the volume makes the instance take up its light again, now through the broken octree.
	server.instance_set_transform(volume, Transform(Basis(), Vector3(1, 0, 0)));
	scene->update_dirty_instances();
	EXPECT_EQ(find(instance)->lightmap_capture_data.size(), 12);

	// A lightmap of its own, until what was baked together goes.
	server.instance_set_use_lightmap(instance, volume, capture, 3);
	// The move would make it take up captured light again, had it no lightmap.
	server.instance_set_transform(instance, Transform(Basis(), Vector3(2, 1, 0)));
	scene->update_dirty_instances();
	EXPECT_TRUE(find(instance)->lightmap_capture_data.empty());
	EXPECT_TRUE(find(instance)->baked_light);
	server.free(volume);
	EXPECT_FALSE(find(instance)->lightmap_capture);
	EXPECT_FALSE(find(instance)->baked_light);
	EXPECT_EQ(find(instance)->lightmap_slice, -1);
}
