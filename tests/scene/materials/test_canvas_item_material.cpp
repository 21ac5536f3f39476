/*
 * Checks that canvas item materials with equal settings share one generated shader and that
 * changed settings lead to another. Setters only mark a material as waiting; its shader is made in
 * stage.step(), so the server is asked after a step.
 */
#include "scene/materials/canvas_item_material.h"
#include "tests/scene/scene_stage.h"

#include <gtest/gtest.h>

TEST(CanvasItemMaterial, SharesShadersBetweenEqualSettings) {
	SceneStage stage;
	VisualServer *server = VisualServer::get_singleton();
	const auto shader_of = [&](const Ref<CanvasItemMaterial> &p_material) { return server->material_get_shader(p_material->get_rid()); };
	const auto code_of = [&](const Ref<CanvasItemMaterial> &p_material) { return server->shader_get_code(shader_of(p_material)); };
	Ref<CanvasItemMaterial> a(memnew(CanvasItemMaterial)), b(memnew(CanvasItemMaterial));
	EXPECT_FALSE(shader_of(a).is_valid());
	stage.step();
	EXPECT_EQ(code_of(a), "shader_type canvas_item;\nrender_mode blend_mix;\n");
	EXPECT_EQ(shader_of(a), shader_of(b));

	const RID shared = shader_of(a);
	a->set_blend_mode(CanvasItemMaterial::BLEND_MODE_ADD);
	a->set_light_mode(CanvasItemMaterial::LIGHT_MODE_LIGHT_ONLY);
	b->set_blend_mode(CanvasItemMaterial::BLEND_MODE_SUB);
	// Back at its first mode before the step, b must end up with the shader it had.
	b->set_blend_mode(CanvasItemMaterial::BLEND_MODE_MIX);
	stage.step();
	EXPECT_EQ(code_of(a), "shader_type canvas_item;\nrender_mode blend_add,light_only;\n");
	EXPECT_EQ(shader_of(b), shared);

	a->set_particles_animation(true);
	a->set_particles_anim_h_frames(4);
	stage.step();
	EXPECT_TRUE(code_of(a).ends_with("\t}\tUV /= vec2(h_frames, v_frames);\n\tUV += vec2(mod(particle_frame, h_frames) / h_frames, "
									 "floor(particle_frame / h_frames) / v_frames);\n}\n"));
	// The number goes to the server as a parameter, while the code above just names h_frames.
	EXPECT_EQ(server->material_get_param(a->get_rid(), "particles_anim_h_frames"), Variant(4));

	// One that goes while it waits.
	b->set_blend_mode(CanvasItemMaterial::BLEND_MODE_MUL);
	// The last reference goes before the step, which must then do without the material.
	b = Ref<CanvasItemMaterial>();
	stage.step();
}
