/*
 * Checks that a mesh instance puts its ground into the nearest navigation above it and keeps it up
 * to date when it is moved, switched off or given another mesh. The tests ask the navigation for
 * closest points, owners and paths, and take a step of the stage after a move. The debug view is
 * looked up as the first child of the instance.
 */
#include "scene/3d/drawing/mesh_instance.h"
#include "scene/3d/navigation.h"
#include "scene/navigation/navigation_mesh_instance.h"
#include "tests/scene/scene_stage.h"

static Ref<NavigationMesh> make_ground() {
	const Ref<NavigationMesh> ground(memnew(NavigationMesh));
	ground->set_vertices({ Vector3(0, 0, 0), Vector3(2, 0, 0), Vector3(2, 0, 2), Vector3(0, 0, 2) });
	ground->add_polygon({ 0, 1, 2, 3 });
	return ground;
}

TEST(NavigationMeshInstance, PlacesItsMeshInTheNearestNavigation) {
	SceneStage stage;
	Navigation *navigation = stage.add<Navigation>();
	Spatial *group = stage.add<Spatial>(navigation);
	// Group and instance together put the square at x from 10 to 12, y = 5 and z from 0 to 2, so
	// the point asked for lies right over its middle.
	group->set_translation(Vector3(10, 0, 0));
	NavigationMeshInstance *ground = memnew(NavigationMeshInstance);
	ground->set_navigation_mesh(make_ground());
	ground->set_translation(Vector3(0, 5, 0));
	group->add_child(ground);
	const Vector3 above(11, 9, 1);
	const auto get_owner = [&] { return navigation->get_closest_point_owner(above); };
	EXPECT_EQ(get_owner(), ground);
	EXPECT_LT(navigation->get_closest_point(above).distance_to(Vector3(11, 5, 1)), 0.02f);
	group->set_translation(Vector3(10, 1, 0));
	stage.step();
	EXPECT_LT(navigation->get_closest_point(above).distance_to(Vector3(11, 6, 1)), 0.02f);
	// Ends with true, so that the ground is enabled for the checks that follow.
	for (const bool enabled : { false, true }) {
		ground->set_enabled(enabled);
		EXPECT_EQ(get_owner(), enabled ? ground : nullptr);
	}
	ground->set_navigation_mesh(Ref<NavigationMesh>());
	EXPECT_EQ(get_owner(), nullptr);
	ground->set_navigation_mesh(make_ground());
	EXPECT_EQ(get_owner(), ground);
	group->remove_child(ground);
	EXPECT_EQ(get_owner(), nullptr);
	stage.add<Node>(navigation)->add_child(ground);
	EXPECT_EQ(get_owner(), nullptr);
}

// Also when it begins or ends on edges and corners.
TEST(NavigationMeshInstance, LetsAStraightWayPass) {
	SceneStage stage;
	Navigation *navigation = stage.add<Navigation>();
	for (int i = 0; i < 3; ++i) {
		navigation->navmesh_add(make_ground(), Transform(Basis(), Vector3(i * 2, 0, 0)));
	}
	for (int i = 0; i < 21 * 21; ++i) {
		// Each end is one of 7 by 3 places on the row of three tiles. For i = 200 the way goes
		// from x = 4 to x = 2, both on common edges, with z = 1.
		const Vector3 from(i % 7, 0, i / 7 % 3), to(i / 21 % 7, 0, i / 147);
		const PoolVector3Array path = navigation->get_simple_path(from, to);
		float length = 0;
		for (int j = 1; j < path.size(); ++j) {
			length += path[j - 1].distance_to(path[j]);
		}
		EXPECT_NEAR(length, from.distance_to(to), 0.02) << String(Variant(path)).utf8().get_data();
	}
}

TEST(NavigationMeshInstance, ShowsItsMeshForDebugging) {
	SceneStage stage;
	stage.tree->set_debug_navigation_hint(true);
	NavigationMeshInstance *ground = memnew(NavigationMeshInstance);
	ground->set_navigation_mesh(make_ground());
	stage.tree->get_root()->add_child(ground);
	ASSERT_EQ(ground->get_child_count(), 1);
	// Looks the child up on each call, because the view is freed during the test and a kept
	// pointer would dangle.
	const auto get_view = [&] { return Object::cast_to<MeshInstance>(ground->get_child(0)); };
	EXPECT_EQ(get_view()->get_mesh(), ground->get_navigation_mesh()->get_debug_edge_mesh());
	EXPECT_EQ(get_view()->get_material_override(), stage.tree->get_navigation_debug_material());
	ground->set_enabled(false);
	EXPECT_EQ(get_view()->get_material_override(), stage.tree->get_navigation_disabled_debug_material());
	ground->set_navigation_mesh(make_ground());
	EXPECT_EQ(get_view()->get_mesh(), ground->get_navigation_mesh()->get_debug_edge_mesh());
	stage.tree->get_root()->remove_child(ground);
	// Leaves time for a deletion that is put off to the end of the frame.
	stage.step();
	EXPECT_EQ(ground->get_child_count(), 0);

	// Somebody may free the view.
	stage.tree->get_root()->add_child(ground);
	memdelete(get_view());
	// Nothing is compared here: both calls merely have to get by without the view.
	ground->set_enabled(true);
	ground->set_navigation_mesh(make_ground());
}
