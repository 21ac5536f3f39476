/*
 * Checks that what lights, occluders and canvas colours are told arrives in the visual server.
 * Each test builds a small scene on a SceneStage, looks up the server's record of the canvas
 * through VSG::canvas and compares it with what the nodes were given. A moved light is compared
 * after stage.step(), while hiding, showing and changed ranges are expected to arrive at once.
 */
#include "scene/2d/lights/canvas_modulate.h"
#include "scene/2d/lights/light_2d.h"
#include "scene/2d/lights/light_occluder_2d.h"
#include "scene/tree/canvas_layer.h"
#include "scene/viewport/viewport.h"
#include "scene/worlds/world_2d.h"
#include "tests/reports.h"
#include "tests/scene/drawn_item.h"
#include "tests/scene/scene_stage.h"

#include <gtest/gtest.h>

TEST(Light2D, ShinesWhereItIsSeen) {
	SceneStage stage;
	const RID canvas = stage.tree->get_root()->find_world_2d()->get_canvas();
	// A reference to the server's own set, so the sizes checked below are those of the moment.
	const auto &lights = VSG::canvas->canvas_owner.getornull(canvas)->lights;
	Node2D *parent = stage.add<Node2D>();
	Light2D *light = stage.add<Light2D>(parent);
	ASSERT_EQ(lights.size(), 1);
	const RasterizerCanvas::Light *drawn = *lights.begin();
	parent->set_position(Vector2(30, 0));
	stage.step();
	EXPECT_EQ(drawn->xform.get_origin(), Vector2(30, 0));
	EXPECT_TRUE(drawn->enabled);
	parent->hide();
	EXPECT_FALSE(drawn->enabled);
	parent->show();
	light->set_editor_only(true);
	EXPECT_FALSE(drawn->enabled);
	light->set_editor_only(false);
	EXPECT_TRUE(drawn->enabled);

	// What a new light is to the server is what the node says.
	EXPECT_EQ(drawn->z_max, light->get_z_range_max());
	EXPECT_EQ(drawn->shadow_buffer_size, light->get_shadow_buffer_size());
	light->set_texture_scale(0);
	// Compared with the getter and not with 0, so that node and server have to agree on whatever
	// the setter keeps.
	EXPECT_EQ(drawn->scale, light->get_texture_scale());
	light->set_z_range_min(5);
	EXPECT_EQ(drawn->z_min, 5);
	EXPECT_EQ(drawn->z_max, 1024);
	parent->remove_child(light);
	EXPECT_EQ(lights.size(), 0);
	// A CanvasLayer has a canvas of its own, so the light must not turn up again among those of
	// the root's canvas.
	stage.add<CanvasLayer>()->add_child(light);
	EXPECT_EQ(lights.size(), 0);
}

TEST(LightOccluder2D, CastsTheShadowOfItsPolygon) {
	SceneStage stage;
	const Ref<OccluderPolygon2D> polygon(memnew(OccluderPolygon2D));
	LightOccluder2D *occluders[] = { stage.add<LightOccluder2D>(), stage.add<LightOccluder2D>() };
	const RID canvas = occluders[0]->get_canvas();
	for (LightOccluder2D *occluder : occluders) {
		occluder->set_occluder_polygon(polygon);
		// Given the same polygon twice, the occluder must still follow it when its points change
		// below.
		occluder->set_occluder_polygon(polygon);
		occluder->set("light_mask", 4);
		// The property set above is the occluder's own mask, while this getter is that of
		// CanvasItem, which stays at 1.
		EXPECT_EQ(occluder->get_light_mask(), 1);
	}
	polygon->set_polygon({ Vector2(0, 0), Vector2(10, 0), Vector2(10, 20) });
	for (const RasterizerCanvas::LightOccluderInstance *drawn : VSG::canvas->canvas_owner.getornull(canvas)->occluders) {
		EXPECT_EQ(drawn->aabb_cache, Rect2(0, 0, 10, 20));
		EXPECT_EQ(drawn->light_mask, 4);
		EXPECT_TRUE(drawn->enabled);
	}
	occluders[1]->hide();
	occluders[0]->set_as_toplevel(true);
	int enabled = 0;
	for (const RasterizerCanvas::LightOccluderInstance *drawn : VSG::canvas->canvas_owner.getornull(canvas)->occluders) {
		enabled += drawn->enabled;
	}
	// The hidden one is off and the toplevel one still casts its shadow, 0 + 1.
	EXPECT_EQ(enabled, 1);
	memdelete(occluders[1]);
	EXPECT_EQ(VSG::canvas->canvas_owner.getornull(canvas)->occluders.size(), 1);
}

TEST(CanvasModulate, ColoursItsCanvas) {
	SceneStage stage;
	CanvasLayer *layer = stage.add<CanvasLayer>();
	const auto get_color = [&] { return VSG::canvas->canvas_owner.getornull(layer->get_canvas())->modulate; };
	Node2D *parent = stage.add<Node2D>(layer);
	parent->hide();
	const Reports reports;
	CanvasModulate *modulate = stage.add<CanvasModulate>(parent);
	modulate->set_color(Color(1, 0, 0));
	stage.step();
	EXPECT_EQ(get_color(), Color(1, 1, 1));
	parent->show();
	EXPECT_EQ(get_color(), Color(1, 0, 0));
	modulate->set_color(Color(0, 1, 0));
	EXPECT_EQ(get_color(), Color(0, 1, 0));
	parent->hide();
	modulate->hide();
	EXPECT_EQ(get_color(), Color(1, 1, 1));
	// Both were hidden, so both have to be shown before the colour counts again.
	parent->show();
	modulate->show();
	EXPECT_EQ(get_color(), Color(0, 1, 0));

	// Of the next level, which comes before this one goes.
	CanvasModulate *next = stage.add<CanvasModulate>(layer);
	next->set_color(Color(0, 0, 1));
	// The older node gives up its colour here and must not take that of the newer one with it.
	modulate->hide();
	EXPECT_EQ(get_color(), Color(0, 0, 1));
	modulate->show();
	memdelete(parent);
	EXPECT_EQ(get_color(), Color(0, 0, 1));
	memdelete(next);
	EXPECT_EQ(get_color(), Color(1, 1, 1));
	EXPECT_TRUE(reports.empty());
}
