// Nodes that something else moves: a curve, another node, the camera.
#include "scene/2d/camera_2d.h"
#include "scene/2d/parallax_background.h"
#include "scene/2d/parallax_layer.h"
#include "scene/2d/path_2d.h"
#include "scene/2d/path_follow_2d.h"
#include "scene/2d/remote_transform_2d.h"
#include "scene/viewport/viewport.h"
#include "tests/reports.h"
#include "tests/scene/scene_stage.h"

#include <gtest/gtest.h>

// Sets offsets in various ways and compares where the follower ends up. The path is first empty,
// then a straight way of 200, then a closed triangle, and in the end the follower has no path at
// all.
TEST(PathFollow2D, GoesAlongItsPath) {
	SceneStage stage;
	Path2D *path = stage.add<Path2D>();
	PathFollow2D *follower = stage.add<PathFollow2D>(path);
	// Without a length there is no way round.
	follower->set_offset(30);
	// The offset must be kept as it is, since wrapping would divide by a length of 0.
	EXPECT_EQ(follower->get_offset(), 30);
	path->get_curve()->add_point(Vector2(0, 0));
	path->get_curve()->add_point(Vector2(200, 0));
	// A whole number of rounds ends at the end.
	const float length = path->get_curve()->get_baked_length();
	follower->set_offset(length * 2);
	// A plain remainder would give 0 here and throw the follower back to the start.
	EXPECT_EQ(follower->get_offset(), length);
	// With a loop the offset is wrapped into the length, -50 + 200 = 150 and 450 - 2 * 200 = 50.
	// Without one it is held between 0 and 200.
	const struct {
		bool loop;
		float offset;
		float expected;
	} cases[] = {
		{ true, -50, 150 },
		{ true, 0, 0 },
		{ true, 450, 50 },
		{ false, 250, 200 },
		{ false, -5, 0 },
	};
	for (const auto &[loop, offset, expected] : cases) {
		follower->set_loop(loop);
		follower->set_offset(offset);
		// The length is that of the baked curve.
		EXPECT_NEAR(follower->get_offset(), expected, 0.2f) << offset;
		EXPECT_LT(follower->get_position().distance_to(Vector2(expected, 0)), 0.2f) << offset;
		EXPECT_EQ(follower->get_rotation(), 0) << offset;
	}
	follower->set_unit_offset(0.5f);
	follower->set_h_offset(2);
	follower->set_v_offset(5);
	// Half of 200 is 100. The way leads to the right, so the h offset adds 2 along it and the v
	// offset 5 across it.
	EXPECT_LT(follower->get_position().distance_to(Vector2(102, 5)), 0.2f);

	// Over the seam of a closed way the direction is that of its beginning.
	path->get_curve()->add_point(Vector2(200, 200));
	path->get_curve()->add_point(Vector2(0, 0));
	follower->set_loop(true);
	follower->set_v_offset(0);
	follower->set_h_offset(0);
	follower->set_cubic_interpolation(false);
	// Looking 100 ahead from the end leads over the seam to (100, 0) on the first side, and the
	// direction there is 0.
	follower->set_lookahead(100);
	follower->set_unit_offset(1);
	EXPECT_NEAR(follower->get_rotation(), 0, 1e-3);

	path->remove_child(follower);
	follower->set_offset(5000);
	EXPECT_EQ(follower->get_offset(), 5000);
	// Without a path there is no length that 5000 could be a part of.
	EXPECT_EQ(follower->get_unit_offset(), 0);
	// No longer in the tree, so the stage won't free it.
	memdelete(follower);
}

TEST(RemoteTransform2D, MovesItsRemoteNode) {
	SceneStage stage;
	Node2D *far_parent = stage.add<Node2D>();
	far_parent->set_position(Vector2(1000, 0));
	Node2D *remote = stage.add<Node2D>(far_parent);
	remote->set_scale(Vector2(3, 3));
	Node2D *parent = stage.add<Node2D>();
	RemoteTransform2D *source = stage.add<RemoteTransform2D>(parent);
	source->set_update_scale(false);
	source->set_update_rotation(false);
	source->set_remote_node(source->get_path_to(remote));
	// The parent moves and not the source, so changes further up have to be passed on as well.
	parent->set_rotation(1);
	parent->set_position(Vector2(100, 50));
	stage.step();
	// The remote's parent is at x = 1000, so the global place (100, 50) is (-900, 50) in its own
	// coordinates.
	EXPECT_TRUE(remote->get_position().is_equal_approx(Vector2(-900, 50)));
	EXPECT_EQ(remote->get_scale(), Vector2(3, 3));
	EXPECT_NEAR(remote->get_rotation(), 0, 1e-6);
	source->set_update_rotation(true);
	source->set_update_scale(true);
	// Switching a part on passes it on at once, without a step. The same goes for the coordinates
	// below.
	EXPECT_NEAR(remote->get_rotation(), 1, 1e-6);
	EXPECT_TRUE(remote->get_scale().is_equal_approx(Vector2(1, 1)));
	source->set_use_global_coordinates(false);
	// Now the source's own transform counts, which was never set, and not that of its parent.
	EXPECT_EQ(remote->get_transform(), Transform2D());

	// Not what moves with it anyway.
	source->set_remote_node(NodePath(".."));
	// Were the parent moved to the source's place, the source would move along with it and have to
	// pass that on again.
	source->set_position(Vector2(7, 7));
	stage.step();
	EXPECT_EQ(parent->get_position(), Vector2(100, 50));
	source->set_remote_node(source->get_path_to(remote));
	memdelete(remote);
	// The path still names the freed node, so this move must find nothing and stay quiet about it.
	source->set_position(Vector2(8, 8));
	const Reports reports;
	stage.step();
	EXPECT_TRUE(reports.empty());

	// Another one takes its place.
	remote = stage.add<Node2D>(far_parent);
	source->set_remote_node(source->get_path_to(remote));
	far_parent->remove_child(remote);
	// Moved while the remote is out of the tree. The source must find it again by its path once it
	// is back.
	source->set_position(Vector2(9, 9));
	stage.step();
	far_parent->add_child(remote);
	source->set_position(Vector2(10, 10));
	stage.step();
	// Still in local coordinates, so the 1000 of the parent doesn't come in.
	EXPECT_EQ(remote->get_position(), Vector2(10, 10));
}

TEST(ParallaxBackground, ScrollsItsLayers) {
	SceneStage stage;
	Viewport *viewport = stage.add<Viewport>();
	viewport->set_size(Vector2(100, 80));
	ParallaxBackground *background = stage.add<ParallaxBackground>(viewport);
	ParallaxLayer *near_layer = memnew(ParallaxLayer), *far_layer = memnew(ParallaxLayer);
	// Set before the layers get their background, so these are the values at rest that scrolling
	// starts from and that come back at the end.
	near_layer->set_position(Vector2(5, 0));
	far_layer->set_scale(Vector2(2, 1));
	far_layer->set_motion_scale(Vector2(0.5f, 0));
	background->add_child(near_layer);
	background->add_child(far_layer);
	Camera2D *camera = stage.add<Camera2D>(viewport);
	// The camera's position is then the upper left corner of the view, and the numbers below need
	// no half sizes.
	camera->set_anchor_mode(Camera2D::ANCHOR_MODE_FIXED_TOP_LEFT);
	camera->make_current();
	const auto move_to = [&](const Vector2 &p_position) {
		camera->set_position(p_position);
		stage.step();
		return near_layer->get_position();
	};
	// The place at rest less the scroll, 5 - 100 = -95. The far layer goes half as far in x and
	// not at all in y.
	EXPECT_EQ(move_to(Vector2(100, 20)), Vector2(-95, -20));
	EXPECT_EQ(far_layer->get_position(), Vector2(-50, 0));
	background->set_limit_end(Vector2(150, 0));
	// The view is 100 wide, so a limit of 150 stops the scroll at 50 and 5 - 50 = -45. In y there
	// is no range between the limits, and so no limit.
	EXPECT_EQ(near_layer->get_position(), Vector2(-45, -20));
	background->set_limit_end(Vector2());

	// It repeats to the left of the view.
	near_layer->set_mirroring(Vector2(30, -3));
	EXPECT_EQ(near_layer->get_mirroring(), Vector2(30, 0));
	// 5 - 100 = -95 and three repeats of 30 lead to -5. Below, 5 + 25 = 30 must become 0, because
	// at 30 there would be a gap on the left.
	EXPECT_EQ(move_to(Vector2(100, 0)), Vector2(-5, 0));
	EXPECT_EQ(move_to(Vector2(-25, 0)), Vector2(0, 0));
	// One that is drawn larger repeats later.
	far_layer->set_mirroring(Vector2(30, 0));
	move_to(Vector2(90, 0));
	// At twice the size it repeats after 60, so 90 * 0.5 gives -45. With a repeat of 30 it would
	// be -15.
	EXPECT_EQ(far_layer->get_position(), Vector2(-45, 0));

	camera->set_zoom(Vector2(0.5f, 0.5f));
	EXPECT_EQ(near_layer->get_scale(), Vector2(2, 2));
	background->set_ignore_camera_zoom(true);
	camera->force_update_scroll();
	EXPECT_EQ(near_layer->get_scale(), Vector2(1, 1));
	const Vector2 unzoomed = near_layer->get_position();
	near_layer->set_motion_offset(Vector2(0, 10));
	// A change of the layer alone places it anew and must use the same zoom as the background did.
	EXPECT_EQ(near_layer->get_scale(), Vector2(1, 1));
	EXPECT_EQ(near_layer->get_position(), unzoomed + Vector2(0, 10));
	// There is no zoom in between, so the layers stay.
	const Vector2 position = near_layer->get_position();
	camera->set_zoom(Vector2(1, -1));
	EXPECT_EQ(near_layer->get_position(), position);

	// Copies and scenes take the place of rest.
	Node *copy = background->duplicate();
	// The layer is scrolled at this time, but the copy has to start from the place at rest or it
	// would be scrolled twice.
	EXPECT_EQ(copy->get_child(0)->get("position"), Variant(Vector2(5, 0)));
	EXPECT_EQ(copy->get_child(1)->get("scale"), Variant(Vector2(2, 1)));
	memdelete(copy);
	background->remove_child(near_layer);
	EXPECT_EQ(near_layer->get_position(), Vector2(5, 0));
	// What would be stored is the place at rest too.
	EXPECT_EQ(near_layer->get_stored_value("position", Node::Receiver::CHILD), Variant(Vector2(5, 0)));
	memdelete(near_layer);
}
