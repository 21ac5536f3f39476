#include "scene/2d/camera_2d.h"
#include "scene/viewport/viewport.h"
#include "tests/reports.h"
#include "tests/scene/scene_stage.h"

#include <gtest/gtest.h>

namespace {

// A view of 100 by 80.
struct Cameras : testing::Test {
	SceneStage stage;
	Viewport *viewport = stage.add<Viewport>();
	Camera2D *camera = nullptr;

	Cameras() {
		viewport->set_size(Vector2(100, 80));
		camera = stage.add<Camera2D>(viewport);
		camera->make_current();
	}
	// What of the world is in the upper left corner.
	Vector2 get_corner() const { return viewport->get_canvas_transform().affine_inverse().get_origin(); }
	Vector2 move_to(const Vector2 &p_position) {
		camera->set_position(p_position);
		stage.step();
		return get_corner();
	}
};

}

TEST_F(Cameras, KeepTheViewInTheWorld) {
	EXPECT_EQ(move_to(Vector2(200, 100)), Vector2(150, 60));
	camera->set_limit(MARGIN_RIGHT, 230);
	EXPECT_EQ(get_corner(), Vector2(150, 60));
	camera->force_update_scroll();
	EXPECT_EQ(get_corner(), Vector2(130, 60));
	EXPECT_EQ(camera->get_camera_position(), Vector2(200, 100));
	EXPECT_EQ(camera->get_camera_screen_center(), Vector2(180, 100));
	// The offset goes beyond the limits.
	camera->set_offset(Vector2(10, 0));
	EXPECT_EQ(get_corner(), Vector2(140, 60));
	// A view that is too big stays at the right and at the top.
	camera->set_offset(Vector2());
	camera->set_limit(MARGIN_LEFT, 200);
	camera->set_limit(MARGIN_TOP, 0);
	camera->set_limit(MARGIN_BOTTOM, 50);
	camera->set_zoom(Vector2(2, 1));
	EXPECT_EQ(get_corner(), Vector2(30, 0));

	const Silence silence;
	Reports reports;
	camera->set_zoom(Vector2(1, 0));
	EXPECT_TRUE(reports.has("Zoom level must be different from 0 (can be negative)."));
	EXPECT_EQ(camera->get_zoom(), Vector2(2, 1));
}

TEST_F(Cameras, AreDraggedByTheirNode) {
	camera->set_h_drag_enabled(true);
	// Half the view is 50 wide, the margins are 10.
	move_to(Vector2());
	EXPECT_EQ(move_to(Vector2(9, 9)), Vector2(-50, -31));
	EXPECT_EQ(move_to(Vector2(30, 0)), Vector2(-30, -40));
	EXPECT_EQ(move_to(Vector2(15, 0)), Vector2(-30, -40));
	camera->set_h_offset(-1);
	EXPECT_EQ(get_corner(), Vector2(-45, -40));
	// Vertically, the sign chooses one margin when the camera follows and the other one when it is aligned.
	camera->set_drag_margin(MARGIN_TOP, 0.5f);
	camera->set_v_offset(-1);
	EXPECT_EQ(camera->get_camera_position().y, -8);
	camera->align();
	EXPECT_EQ(camera->get_camera_position().y, -8);
	camera->clear_current();
	camera->align();
	EXPECT_EQ(camera->get_camera_position().y, -20);
}

TEST_F(Cameras, FollowSoftly) {
	move_to(Vector2());
	camera->set_enable_follow_smoothing(true);
	camera->set_follow_smoothing(30);
	EXPECT_EQ(move_to(Vector2(100, 0)), Vector2(0, -40));
	EXPECT_EQ(move_to(Vector2(100, 0)), Vector2(25, -40));
	// Changes of the view don't hurry it.
	camera->set_offset(Vector2(1, 0));
	stage.step();
	EXPECT_EQ(get_corner(), Vector2(38.5f, -40));
	camera->set_offset(Vector2());
	// One long frame brings it to its target, not beyond.
	stage.tree->idle(10);
	EXPECT_EQ(get_corner(), Vector2(50, -40));

	camera->set_position(Vector2(900, 0));
	camera->reset_smoothing();
	EXPECT_EQ(get_corner(), Vector2(850, -40));

	move_to(Vector2(800, 0));
	camera->set_enable_follow_smoothing(false);
	stage.step();
	EXPECT_EQ(get_corner(), Vector2(750, -40));
	EXPECT_EQ(move_to(Vector2(900, 0)), Vector2(850, -40));
	camera->set_enable_follow_smoothing(true);

	// One that has just come begins at its node, which may still be moved before and after a change of the view.
	viewport->remove_child(camera);
	viewport->add_child(camera);
	camera->set_position(Vector2(500, 0));
	camera->set_offset(Vector2(1, 0));
	EXPECT_EQ(get_corner(), Vector2(451, -40));
	EXPECT_EQ(move_to(Vector2(100, 0)), Vector2(51, -40));
}

TEST_F(Cameras, StayTheSameWayUpWhenTheirNodeIsFlipped) {
	camera->set_rotating(true);
	for (int degrees = 0; degrees < 360; degrees += 40) {
		camera->set_rotation_degrees(degrees);
		for (const Vector2 scale : { Vector2(-1, 1), Vector2(1, 1), Vector2(3, -0.5) }) {
			camera->set_scale(scale);
			stage.step();
			EXPECT_NEAR(std::cos(viewport->get_canvas_transform().get_rotation() + camera->get_rotation()), 1, 1e-5) << degrees;
		}
	}
}

TEST_F(Cameras, LeaveTheViewToTheOneThatCameBeforeTheyWent) {
	Camera2D *next = memnew(Camera2D);
	next->set("current", true);
	next->set_position(Vector2(500, 0));
	viewport->add_child(next);
	memdelete(camera);
	EXPECT_EQ(get_corner(), Vector2(450, -40));
	memdelete(next);
	EXPECT_EQ(get_corner(), Vector2());
}

TEST_F(Cameras, AreCurrentOneAtATime) {
	Viewport *other_viewport = stage.add<Viewport>();
	Camera2D *elsewhere = stage.add<Camera2D>(other_viewport);
	elsewhere->make_current();
	Camera2D *second = stage.add<Camera2D>(viewport);
	second->set("current", true);
	EXPECT_FALSE(camera->is_current());
	EXPECT_TRUE(elsewhere->is_current());
	second->set_position(Vector2(500, 0));
	stage.step();
	EXPECT_EQ(get_corner(), Vector2(450, -40));
	viewport->remove_child(second);
	EXPECT_EQ(get_corner(), Vector2());
	EXPECT_TRUE(second->is_current());

	// It may look at another viewport, which may go.
	second->set_custom_viewport(other_viewport);
	viewport->add_child(second);
	EXPECT_EQ(get_corner(), Vector2());
	memdelete(other_viewport);
	const Silence silence;
	Reports reports;
	second->force_update_scroll();
	EXPECT_TRUE(reports.has("custom_viewport && !ObjectDB::get_instance(custom_viewport_id)"));
	EXPECT_EQ(second->get_custom_viewport(), nullptr);
	second->set_custom_viewport(second);
	second->force_update_scroll();
	EXPECT_EQ(get_corner(), Vector2(450, -40));
}
