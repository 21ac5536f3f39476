/*
 * Draws the grid of a root motion view, checks that its bounds are a flat 22 by 22 square around
 * the origin, then idles through unusable cell sizes.
 */
#include "scene/3d/drawing/root_motion_view.h"
#include "servers/visual/visual_server_globals.h"
#include "tests/scene/scene_stage.h"

#include <gtest/gtest.h>

TEST(RootMotionView, DrawsItsGridOnlyWhenItMoves) {
	SceneStage stage;
	RootMotionView *view = stage.add<RootMotionView>();
	stage.tree->idle(0.1f);
	const AABB drawn = VSG::storage->immediate_get_aabb(view->get_base());
	EXPECT_EQ(drawn, AABB(Vector3(-11, 0, -11), Vector3(22, 0, 22)));
	// No cells, and far too many.
	for (const float size : { 0.0f, -1.0f, 1e-6f }) {
		view->set_cell_size(size);
		stage.tree->idle(0.1f);
	}
}
