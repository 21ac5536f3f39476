/*
 * Checks what polygons and skeletons hand to the servers. The polygon tests share one node: they
 * set its properties, let draw() run a step of the stage, and look at the points, indices, colours
 * and bone weights of the single command that results. The skeleton test builds its bones before
 * they enter the tree, then moves, frees and adds them again, reading transforms from the visual
 * server and counting the setup signal in between.
 */
#include "scene/2d/drawing/bone_2d.h"
#include "scene/2d/drawing/polygon_2d.h"
#include "scene/2d/drawing/skeleton_2d.h"
#include "tests/reports.h"
#include "tests/scene/drawn_item.h"
#include "tests/scene/scene_stage.h"

#include <gtest/gtest.h>

using CommandPolygon = RasterizerCanvas::Item::CommandPolygon;

namespace {

struct Polygons : testing::Test {
	SceneStage stage;
	Polygon2D *polygon = stage.add<Polygon2D>();

	// The redraw is asked for here, so a test gets a new command even when it changed nothing. The
	// reference points into the canvas item, so read it before the next draw().
	const CommandPolygon &draw() {
		polygon->update();
		stage.step();
		return get_only_command<CommandPolygon>(polygon->get_canvas_item());
	}
	// Sums half the cross product of two edges for each three indices. The absolute value makes
	// the winding irrelevant, and triangles that overlap show as too large a sum.
	static float get_area(const CommandPolygon &p_polygon) {
		float area = 0;
		for (int i = 0; i + 2 < p_polygon.indices.size(); i += 3) {
			const Vector2 a = p_polygon.points[p_polygon.indices[i]];
			area += std::abs((p_polygon.points[p_polygon.indices[i + 1]] - a).cross(p_polygon.points[p_polygon.indices[i + 2]] - a) / 2);
		}
		return area;
	}
};

}

TEST_F(Polygons, CutTheirOutlineOut) {
	// In both directions.
	for (const PoolVector2Array &triangle : { PoolVector2Array{ Vector2(0, 0), Vector2(40, 0), Vector2(20, 30) },
				 PoolVector2Array{ Vector2(20, 30), Vector2(40, 0), Vector2(0, 0) } }) {
		polygon->set_polygon(triangle);
		polygon->set_invert(false);
		EXPECT_EQ(get_area(draw()), 600);
		polygon->set_invert(true);
		polygon->set_invert_border(10);
		const CommandPolygon &command = draw();
		EXPECT_EQ(command.points.size(), 10);
		// The triangle's bounds of 40 by 30 grow by 10 on each side to 60 by 50, which leaves 3000
		// - 600 = 2400 around the hole.
		EXPECT_NEAR(get_area(command), 60 * 50 - 600, 0.1f);
	}
	// There is no greatest y here.
	polygon->set_polygon({ Vector2(0, -2e20f), Vector2(1, -2e20f), Vector2(1, -3e20f) });
	polygon->update();
	stage.step();
}

TEST_F(Polygons, AreFilledInParts) {
	polygon->set_polygon({ Vector2(0, 0), Vector2(10, 0), Vector2(10, 10), Vector2(0, 10), Vector2(5, 5) });
	polygon->set_internal_vertex_count(1);
	polygon->set_offset(Vector2(1, 1));
	// The fifth point is internal. As part of the outline it would cut a notch of 25 into the left
	// side and leave only 75.
	EXPECT_EQ(get_area(draw()), 100);
	Array parts;
	parts.push_back(PoolIntArray{ 0, 1, 4 });
	parts.push_back(PoolIntArray{ 0, 1 });
	polygon->set_polygons(parts);
	EXPECT_EQ(draw().points[4], Vector2(6, 6));
	// Points 0, 1 and 4 make a triangle of base 10 and height 5. The part with two points adds
	// nothing.
	EXPECT_EQ(get_area(draw()), 25);

	// Triangles with points that don't exist are left out.
	const Silence silence;
	Reports reports;
	parts.push_back(PoolIntArray{ 1, 2, -1 });
	parts.push_back(PoolIntArray{ 1, 2, 5 });
	EXPECT_EQ(get_area(draw()), 25);
	EXPECT_TRUE(reports.has("Condition \"idx < 0 || idx >= points.size()\" is true. Continuing."));
}

TEST_F(Polygons, AreTextured) {
	const Ref<ImageTexture> texture(memnew(ImageTexture));
	texture->create(10, 20, Image::FORMAT_RGBA8);
	polygon->set_texture(texture);
	polygon->set_texture_offset(Vector2(5, 0));
	polygon->set_texture_scale(Vector2(2, 1));
	polygon->set_polygon({ Vector2(0, 0), Vector2(10, 0), Vector2(10, 10) });
	// Without UVs of its own the polygon uses its points. The offset is added before the scale:
	// (10 + 5) * 2 / 10 = 3 across, and 10 * 1 / 20 = 0.5 down.
	EXPECT_EQ(draw().uvs, (Vector<Vector2>{ Vector2(1, 0), Vector2(3, 0), Vector2(3, 0.5f) }));
	polygon->set_uv({ Vector2(0, 0), Vector2(0, 0), Vector2(0, 20) });
	polygon->set_vertex_colors({ Color(1, 0, 0), Color(0, 1, 0), Color(0, 0, 1) });
	EXPECT_EQ(draw().uvs, (Vector<Vector2>{ Vector2(1, 0), Vector2(1, 0), Vector2(1, 1) }));
	EXPECT_EQ(draw().colors.size(), 3);
	polygon->set_vertex_colors({ Color(1, 0, 0) });
	// One colour for three points doesn't fit, so a single white takes its place.
	EXPECT_EQ(draw().colors, (Vector<Color>{ Color(1, 1, 1) }));
}

TEST_F(Polygons, KeepTheFourStrongestBones) {
	Skeleton2D *skeleton = stage.add<Skeleton2D>();
	skeleton->set_name("Skeleton");
	polygon->set_polygon({ Vector2(0, 0), Vector2(10, 0), Vector2(10, 10) });
	polygon->set_skeleton(NodePath("../Skeleton"));
	const float weights[] = { 1, 5, 3, 4, 4 };
	for (int i = 0; i < 5; ++i) {
		stage.add<Bone2D>(skeleton)->set_name(itos(i));
		// Each bone has a weight for each of the three points. Here the second point gets none,
		// and the third only that of bone 2.
		polygon->add_bone(NodePath(itos(i)), { weights[i], 0, float(i == 2) });
	}
	// One that isn't there, and one of another skeleton.
	polygon->add_bone(NodePath("9"), { 9, 9, 9 });
	Skeleton2D *other = stage.add<Skeleton2D>();
	other->set_name("Other");
	stage.add<Bone2D>(other)->set_name("Bone");
	polygon->add_bone(NodePath("../Other/Bone"), { 9, 9, 9 });
	const CommandPolygon &command = draw();
	EXPECT_EQ(command.bones, (Vector<int>{ 1, 3, 4, 2, 0, 0, 0, 0, 2, 0, 0, 0 }));
	// There are four slots for each point. The first point drops bone 0, the weakest, and divides
	// by the sum of the rest, 5 + 4 + 4 + 3 = 16.
	EXPECT_EQ(command.weights, (Vector<float>{ 5 / 16.0f, 4 / 16.0f, 4 / 16.0f, 3 / 16.0f, 0, 0, 0, 0, 1, 0, 0, 0 }));

	// Another order of the bones shows by itself.
	skeleton->move_child(skeleton->get_child(2), 0);
	stage.step();
	stage.step();
	// Slot 8 is the first one of the third point. Its bone was number 2 and is now number 0,
	// without a call of update().
	EXPECT_EQ(get_only_command<CommandPolygon>(polygon->get_canvas_item()).bones[8], 0);
	memdelete(skeleton);
	EXPECT_TRUE(draw().bones.empty());
}

TEST(Skeleton2D, TellsHowFarBonesAreFromTheirRest) {
	SceneStage stage;
	VisualServer *server = VisualServer::get_singleton();
	SignalCounter *changes = stage.add<SignalCounter>();
	Skeleton2D *skeleton = memnew(Skeleton2D);
	skeleton->connect("bone_setup_changed", changes, "count");
	Bone2D *arm = memnew(Bone2D), *hand = memnew(Bone2D), *lost = memnew(Bone2D);
	Node2D *gap = memnew(Node2D);
	skeleton->add_child(arm);
	arm->add_child(gap);
	gap->add_child(lost);
	arm->add_child(hand);
	for (Bone2D *bone : { arm, hand }) {
		bone->set_rest(Transform2D(0, Vector2(10, 0)));
		bone->apply_rest();
	}
	stage.tree->get_root()->add_child(skeleton);
	// Two bones came in, but the signal is sent once for the whole setup.
	EXPECT_EQ(changes->take(), 1);
	EXPECT_EQ(skeleton->get_bone_count(), 2);
	EXPECT_EQ(hand->get_index_in_skeleton(), 1);
	EXPECT_EQ(server->skeleton_bone_get_transform_2d(skeleton->get_skeleton(), 1), Transform2D());
	stage.step();

	arm->set_position(Vector2(10, 5));
	hand->set_position(Vector2(12, 0));
	stage.step();
	EXPECT_EQ(changes->take(), 0);
	EXPECT_EQ(server->skeleton_bone_get_transform_2d(skeleton->get_skeleton(), 0).get_origin(), Vector2(0, 5));
	// The offsets add up along the chain: the hand is 2 from its own rest, and the arm carries it
	// 5 down.
	EXPECT_EQ(server->skeleton_bone_get_transform_2d(skeleton->get_skeleton(), 1).get_origin(), Vector2(2, 5));

	{
		const Silence silence;
		Reports reports;
		EXPECT_EQ(lost->get_index_in_skeleton(), -1);
		// A plain Node2D lies between this bone and the arm, which breaks the chain to the
		// skeleton.
		EXPECT_EQ(reports.take(), "Bone2D::get_index_in_skeleton: Condition \"!skeleton\" is true. Returned: -1");
	}
	memdelete(hand);
	stage.step();
	EXPECT_EQ(changes->take(), 1);
	EXPECT_EQ(skeleton->get_bone_count(), 1);
	// With its bones, the skeleton is set up anew.
	stage.tree->get_root()->remove_child(skeleton);
	stage.tree->get_root()->add_child(skeleton);
	EXPECT_EQ(changes->take(), 1);
}
