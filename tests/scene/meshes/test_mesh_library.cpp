/*
 * Tests the items of a MeshLibrary and the polygons of a NavigationMesh. Library items are made by
 * number or by setting an "item/N/..." property, given meshes and shapes, and compared with those
 * of a duplicate. The navigation test takes its polygons from a plane and checks the lines drawn
 * around them. Both end with input that has to be refused without changing what was there.
 */
#include "scene/meshes/flat_meshes.h"
#include "scene/meshes/mesh_library.h"
#include "scene/shapes/primitive_shapes.h"
#include "servers/visual/rasterizer/rasterizer_headless.h"
#include "servers/visual/visual_server_raster.h"
#include "tests/reports.h"
#include "tests/scene/scene_types.h"

class MeshLibraries : public testing::Test {
	const bool made_current = (RasterizerHeadless::make_current(), true);

protected:
	VisualServerRaster server;
	const Ref<MeshLibrary> library{ memnew(MeshLibrary) };
};

TEST_F(MeshLibraries, KeepItemsAsProperties) {
	EXPECT_EQ(library->get_last_unused_item_id(), 0);
	library->create_item(5);
	// Setting a property of an item that doesn't exist creates it.
	library->set("item/2/name", "wall");
	// The number after the highest one is given, not the first gap: with 2 and 5 in use that is 6.
	// After INT32_MAX there is none, hence -1 below.
	EXPECT_EQ(library->get_last_unused_item_id(), 6);
	library->create_item(INT32_MAX);
	EXPECT_EQ(library->get_last_unused_item_id(), -1);
	library->remove_item(INT32_MAX);
	EXPECT_TRUE(library->get_item_list() == Vector<int>({ 2, 5 }));
	EXPECT_EQ(library->find_item_by_name("wall"), 2);
	EXPECT_EQ(library->find_item_by_name(""), 5);
	EXPECT_EQ(library->find_item_by_name("Wall"), -1);

	const Ref<QuadMesh> mesh(memnew(QuadMesh));
	const Ref<BoxShape> shape(memnew(BoxShape));
	library->set_item_mesh(5, mesh);
	Array shapes;
	// Shapes come as a flat list of pairs, a shape and then its transform. The second pair has no
	// shape and is dropped, so four elements make one entry.
	for (const Variant &value : { Variant(shape), Variant(Transform(Basis(), Vector3(1, 2, 3))), Variant(), Variant() }) {
		shapes.push_back(value);
	}
	library->call("set_item_shapes", 5, shapes);
	EXPECT_EQ(library->get_item_shapes(5).size(), 1);
	const Ref<MeshLibrary> copy = library->duplicate();
	// The copy refers to the same mesh and shape objects; they aren't duplicated along with the
	// library.
	EXPECT_EQ(copy->get_item_mesh(5), mesh);
	ASSERT_EQ(copy->get_item_shapes(5).size(), 1);
	EXPECT_EQ(copy->get_item_shapes(5)[0].shape, shape);
	EXPECT_EQ(copy->get_item_shapes(5)[0].local_transform.origin, Vector3(1, 2, 3));

	const Silence silence;
	// Three elements leave a shape without its transform. The whole list is refused, and the last
	// line finds the earlier entry still in place.
	shapes.resize(3);
	library->call("set_item_shapes", 5, shapes);
	library->create_item(-1);
	// The number is taken already, so the item must keep its name.
	library->create_item(2);
	EXPECT_EQ(library->get_item_name(2), "wall");
	Reports reports;
	EXPECT_EQ(library->get_item_name(7), "");
	EXPECT_TRUE(reports.has("Requested for nonexistent MeshLibrary item '7'."));
	EXPECT_EQ(library->get_item_shapes(5).size(), 1);
}

TEST_F(MeshLibraries, NavigationMeshes) {
	const Ref<NavigationMesh> ground(memnew(NavigationMesh));
	const Ref<PlaneMesh> plane(memnew(PlaneMesh));
	plane->set_subdivide_width(1);
	ground->create_from_mesh(plane);
	EXPECT_EQ(ground->get_polygon_count(), 4);
	// One subdivision makes two cells side by side: 3 x 2 vertices and two triangles per cell.
	EXPECT_EQ(ground->get_vertices().size(), 6);
	// Six lines around it, and nothing of what is given by a corner that isn't there.
	ground->add_polygon({ 0, 1, 6 });
	// Two ends for each of the six outer edges. Edges shared by two polygons are left out.
	EXPECT_EQ(ground->get_debug_edge_mesh()->surface_get_array_len(0), 12);
	const Ref<NavigationMesh> copy = ground->duplicate();
	EXPECT_TRUE(copy->get_polygon(4) == Vector<int>({ 0, 1, 6 }));

	// The bit number wraps at 32, so 33 means bit 1, and clearing it takes 2 away from 0xFFFFFFFF.
	ground->set_collision_mask_bit(33, false);
	EXPECT_EQ(ground->get_collision_mask(), 0xFFFFFFFDu);
	const Silence silence;
	ground->set_source_geometry_mode(-1);
	ground->set_sample_partition_type(3);
	EXPECT_EQ(ground->get_source_geometry_mode(), 0);
	EXPECT_EQ(ground->get_sample_partition_type(), 0);
}
