/*
 * Tests how a MultiMesh keeps the transforms, colors and custom data of its instances. Formats are
 * chosen first and the instance count after them, since the formats are fixed while there are
 * instances; only then can single instances be set. The second test sends the same data through
 * the array properties by duplicating the object, and tries arrays whose length doesn't fit the
 * count.
 */
#include "scene/meshes/multimesh.h"
#include "servers/visual/rasterizer/rasterizer_headless.h"
#include "servers/visual/visual_server_raster.h"
#include "tests/reports.h"
#include "tests/scene/scene_types.h"

class MultiMeshes : public testing::Test {
	const bool made_current = (RasterizerHeadless::make_current(), true);

protected:
	VisualServerRaster server;
	const Ref<MultiMesh> multimesh{ memnew(MultiMesh) };
};

TEST_F(MultiMeshes, KeepFormatsWhileThereAreInstances) {
	multimesh->set_transform_format(MultiMesh::TRANSFORM_3D);
	multimesh->set_color_format(MultiMesh::COLOR_8BIT);
	multimesh->set_instance_count(2);
	const Transform place(Basis(Vector3(0, 1, 0), 1), Vector3(1, 2, 3));
	multimesh->set_instance_transform(1, place);
	multimesh->set_instance_color(1, Color(0.5, 1, 0, 2));
	// Setting the count it already has must not clear the instances, as a different count does
	// further down.
	multimesh->set_instance_count(2);
	EXPECT_EQ(multimesh->get_instance_transform(1), place);
	// Eight bits per channel cut off and clamp: 0.5 * 255 = 127.5 becomes 127, and 2 becomes 1.
	EXPECT_EQ(multimesh->get_instance_color(1), Color(127 / 255.0f, 1, 0, 1));

	const Silence silence;
	Reports reports;
	multimesh->set_color_format(MultiMesh::COLOR_FLOAT);
	EXPECT_TRUE(reports.has("instance_count > 0"));
	multimesh->set_instance_count(-1);
	multimesh->set_visible_instance_count(-2);
	EXPECT_EQ(multimesh->get_color_format(), MultiMesh::COLOR_8BIT);
	EXPECT_EQ(multimesh->get_instance_count(), 2);
	// -1 is what was there before, so the refused -2 left no trace.
	EXPECT_EQ(multimesh->get_visible_instance_count(), -1);

	multimesh->set_instance_count(3);
	// A new count starts over, so the transform set above is back to identity.
	EXPECT_EQ(multimesh->get_instance_transform(1), Transform());
	// 1 << 22 is 4194304, the largest count allowed. One more is refused before anything is given
	// up, so three instances remain.
	multimesh->set_instance_count((1 << 22) + 1);
	EXPECT_TRUE(reports.has("more than 4194304 instances"));
	EXPECT_EQ(multimesh->get_instance_count(), 3);
}

TEST_F(MultiMeshes, AreStoredAsArrays) {
	multimesh->set_transform_format(MultiMesh::TRANSFORM_3D);
	multimesh->set_color_format(MultiMesh::COLOR_FLOAT);
	multimesh->set_custom_data_format(MultiMesh::CUSTOM_DATA_8BIT);
	multimesh->set_instance_count(2);
	for (int i = 0; i < 2; ++i) {
		multimesh->set_instance_transform(i, Transform(Basis(Vector3(1, 0, 0), i), Vector3(i, 2, 3)));
		multimesh->set_instance_color(i, Color(i, 0.3, 0.4, 0.5));
		// Custom data is stored in 8 bits here, and 0 and 1 are values that survive this exactly.
		// The color above is stored as floats and may hold fractions.
		multimesh->set_instance_custom_data(i, Color(1, i, 0, 0));
	}
	const Ref<MultiMesh> copy = multimesh->duplicate();
	EXPECT_EQ(copy->get_instance_transform(1), multimesh->get_instance_transform(1));
	EXPECT_EQ(copy->get_instance_color(1), Color(1, 0.3, 0.4, 0.5));
	EXPECT_EQ(copy->get_instance_custom_data(1), Color(1, 1, 0, 0));

	const Silence silence;
	static constexpr struct {
		const char *property;
		int size;
		bool is_refused;
	} cases[] = { { "transform_array", 0, true }, { "transform_array", 11, false }, { "transform_array", 12, true },
		{ "transform_2d_array", 5, false } };
	for (const auto &[property, size, is_refused] : cases) {
		Reports reports;
		PoolVector<Vector3> array;
		array.resize(size);
		multimesh->set(property, array);
		EXPECT_EQ(!reports.empty(), is_refused) << property << " " << size;
	}
	Reports reports;
	// An empty color array passes silently, but one color for two instances doesn't.
	multimesh->set("color_array", PoolVector<Color>());
	EXPECT_TRUE(reports.empty());
	multimesh->set("color_array", PoolVector<Color>{ Color() });
	EXPECT_TRUE(reports.has("len != instance_count"));

	const Ref<MultiMesh> flat(memnew(MultiMesh));
	// No format is set, so this relies on 2D transforms being the default.
	flat->set_instance_count(1);
	flat->set_instance_transform_2d(0, Transform2D(1, Vector2(3, 4)));
	EXPECT_EQ(Ref<MultiMesh>(flat->duplicate())->get_instance_transform_2d(0), flat->get_instance_transform_2d(0));
}
