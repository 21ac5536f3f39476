/*
 * Checks shader materials and spatial materials on a visual server with a headless rasterizer: the
 * properties they list, what their files keep and the shader code they generate. A change to a
 * SpatialMaterial only queues it, and flush_pending() makes the shader; the fixture's get_shader()
 * flushes before it asks the server. Several tests compare RIDs to see whether materials share a
 * shader, others compare the code itself.
 */
#include "core/resources/resource_loader.h"
#include "core/resources/resource_saver.h"
#include "scene/materials/shader_material.h"
#include "scene/materials/spatial_material.h"
#include "servers/visual/rasterizer/rasterizer_headless.h"
#include "servers/visual/shader_language/shader_types.h"
#include "servers/visual/visual_server_raster.h"
#include "tests/reports.h"
#include "tests/scene/scene_types.h"
#include "tests/temporary_dir.h"

#include <thread>

class Materials : public testing::Test {
	// Exists for its side effect. Members are initialized in the order of their declaration, so
	// the rasterizer is current before the server is constructed; this has to stay above it.
	const bool made_current = (RasterizerHeadless::make_current(), true);

protected:
	const ShaderTypes types;
	VisualServerRaster server;

	static Ref<Shader> make_shader(const String &p_code) {
		Ref<Shader> shader(memnew(Shader));
		shader->set_code(p_code);
		return shader;
	}
	// Gives ~0u for a property that the material doesn't list at all, so that it can't be mistaken
	// for one listed with few flags.
	static uint32_t get_usage(const Ref<Material> &p_material, const char *p_property) {
		List<PropertyInfo> properties;
		p_material->get_property_list(&properties);
		for (const PropertyInfo &property : properties) {
			if (property.name == p_property) {
				return property.usage;
			}
		}
		return ~0u;
	}
	RID get_shader(const Ref<Material> &p_material) {
		// Without the flush, a new material would have no shader yet and a changed one still its
		// old one.
		SpatialMaterial::flush_pending();
		return server.material_get_shader(p_material->get_rid());
	}
};

TEST_F(Materials, HaveUniformsAsProperties) {
	static constexpr struct {
		const char *code;
		Shader::Mode mode;
	} modes[] = {
		{ "/* a */ shader_type canvas_item;", Shader::MODE_CANVAS_ITEM },
		{ "// b\nshader_type particles;", Shader::MODE_PARTICLES },
		{ "shader_type paper;", Shader::MODE_SPATIAL },
		{ "", Shader::MODE_SPATIAL },
	};
	// Comments before the type are skipped, and an unknown or missing type counts as spatial.
	for (const auto &[code, mode] : modes) {
		EXPECT_EQ(make_shader(code)->get_mode(), mode) << code;
	}

	Ref<ShaderMaterial> material(memnew(ShaderMaterial));
	bool valid = true;
	material->set("shader_param/energy", 2.0, &valid);
	EXPECT_FALSE(valid);
	// Without a shader the next pass is saved but not shown.
	EXPECT_EQ(get_usage(material, "next_pass"), uint32_t(PROPERTY_USAGE_STORAGE));

	const Ref<Shader> shader =
			make_shader("shader_type spatial; uniform float energy = 1.0; uniform sampler2D picture; uniform int count;");
	// The answer turns to true only after the material has taken the shader and listed its
	// properties.
	EXPECT_FALSE(shader->has_param("energy"));
	material->set_shader(shader);
	// What the shader gives isn't saved with the material.
	EXPECT_EQ(get_usage(material, "shader_param/energy"), uint32_t(PROPERTY_USAGE_DEFAULT & ~PROPERTY_USAGE_STORAGE));
	EXPECT_NE(get_usage(material, "next_pass"), uint32_t(PROPERTY_USAGE_STORAGE));
	EXPECT_TRUE(shader->has_param("energy"));

	// The material has no value of its own yet, so there is nothing to go back from.
	EXPECT_FALSE(material->property_can_revert("shader_param/energy"));
	// The short prefix leads to the same parameter as shader_param/.
	material->set("param/energy", 2.0);
	// With a value of its own, the material has something to save, so the storage flag is back.
	EXPECT_EQ(get_usage(material, "shader_param/energy"), uint32_t(PROPERTY_USAGE_DEFAULT));
	EXPECT_EQ(material->get("shader_param/energy"), Variant(2.0));
	EXPECT_TRUE(material->property_can_revert("shader_param/energy"));
	EXPECT_EQ(material->property_get_revert("shader_param/energy"), Variant(1.0));
	EXPECT_FALSE(material->property_can_revert("shader_param/count"));
	// Even one that the shader may only get later.
	material->set("shader_param/missing", 3, &valid);
	EXPECT_TRUE(valid);
	EXPECT_EQ(material->get_shader_param("missing"), Variant(3));

	// A picture that the shader brings is no business of materials.
	const Ref<ImageTexture> texture(memnew(ImageTexture));
	shader->set_default_texture_param("picture", texture);
	EXPECT_EQ(get_usage(material, "shader_param/picture"), ~0u);
	// Unless one has its own.
	material->set_shader_param("picture", texture);
	// The copy must have the picture too, although the shader brings one for the same name.
	EXPECT_EQ(Ref<ShaderMaterial>(material->duplicate())->get_shader_param("picture"), Variant(texture));
	material->set_shader_param("picture", Variant());
	EXPECT_EQ(server.shader_get_default_texture_param(shader->get_rid(), "picture"), texture->get_rid());
	// An empty reference takes the shader's picture away, and the property is listed again.
	shader->set_default_texture_param("picture", Ref<Texture>());
	EXPECT_NE(get_usage(material, "shader_param/picture"), ~0u);
}

TEST_F(Materials, ComeBackFromTheirFile) {
	const String path = "res://test_materials.material";
	const Ref<ShaderMaterial> material(memnew(ShaderMaterial));
	material->set_shader(make_shader("shader_type spatial; uniform float energy = 1.0; uniform float size = 1.0;"));
	material->set_shader_param("size", 3);
	ASSERT_EQ(ResourceSaver::save(path, material), OK);
	material->set_path(path);
	material->set_shader_param("energy", 2);
	material->set_shader_param("size", 2);
	// The file holds only size = 3, as energy was still at its default when it was saved.
	// Reloading must therefore do more than apply the file: energy has to go from 2 back to 1.0.
	material->reload_from_path();
	EXPECT_EQ(material->get_shader_param("energy"), Variant(1.0));
	EXPECT_EQ(material->get_shader_param("size"), Variant(3));
	std::filesystem::remove("test_materials.material");
}

TEST_F(Materials, KeepShadersInFiles) {
	const TemporaryDir dir;
	// The extension is in capitals and must be recognized all the same.
	const String path = dir.path("glass.SHADER");
	// The umlauts show that the file is written and read as UTF-8.
	const String code = u"shader_type canvas_item; // Glas für Fenster\n";
	EXPECT_EQ(ResourceSaver::save(path, make_shader(code)), OK);
	EXPECT_EQ(dir.read("glass.SHADER"), code.utf8().get_data());
	const Ref<Shader> loaded = ResourceLoader::load(path, "", true);
	ASSERT_TRUE(loaded.is_valid());
	EXPECT_EQ(loaded->get_code(), code);
	EXPECT_EQ(loaded->get_mode(), Shader::MODE_CANVAS_ITEM);

	const Silence silence;
	// The byte 0xff never occurs in UTF-8, so loading has to fail instead of giving a shader with
	// damaged text.
	dir.write("glass.SHADER", "\xff void");
	Error error = OK;
	EXPECT_TRUE(ResourceLoader::load(path, "", true, &error).is_null());
	EXPECT_EQ(error, ERR_FILE_CORRUPT);
}

TEST_F(Materials, ShareGeneratedShaders) {
	Ref<SpatialMaterial> a(memnew(SpatialMaterial));
	Ref<SpatialMaterial> b(memnew(SpatialMaterial));
	// A new material has no shader before the first flush.
	EXPECT_FALSE(server.material_get_shader(a->get_rid()).is_valid());
	const RID shader = get_shader(a);
	EXPECT_TRUE(shader.is_valid());
	EXPECT_EQ(get_shader(b), shader);
	EXPECT_EQ(server.material_get_param(a->get_rid(), "roughness"), Variant(1.0));

	// There and back between two flushes, and settings that the shader doesn't depend on.
	a->set_flag(SpatialMaterial::FLAG_UNSHADED, true);
	a->set_flag(SpatialMaterial::FLAG_UNSHADED, false);
	a->set_metallic(0.5);
	a->set_metallic_texture_channel(SpatialMaterial::TEXTURE_CHANNEL_GREEN);
	const Ref<ImageTexture> texture(memnew(ImageTexture));
	a->set_texture(SpatialMaterial::TEXTURE_ALBEDO, texture);
	EXPECT_EQ(get_shader(a), shader);
	EXPECT_EQ(server.material_get_param(a->get_rid(), "texture_albedo"), Variant(texture->get_rid()));
	// The channel is handed over as a mask, (0, 1, 0, 0) for green, so another channel changes a
	// parameter and not the code.
	EXPECT_EQ(server.material_get_param(a->get_rid(), "metallic_texture_channel"), Variant(Plane(0, 1, 0, 0)));

	// The default code samples the albedo texture anyway, but a metallic one adds code, so a needs
	// a different shader.
	a->set_texture(SpatialMaterial::TEXTURE_METALLIC, texture);
	const RID other = get_shader(a);
	EXPECT_NE(other, shader);
	EXPECT_NE(server.shader_get_code(other).find("texture_metallic"), -1);

	// A wrong mode neither fails nor spoils the shader of others.
	b->set_blend_mode(SpatialMaterial::BlendMode(7));
	// The value stays as it was set, while the generated code uses blend_mul.
	EXPECT_EQ(b->get_blend_mode(), 7);
	EXPECT_NE(server.shader_get_code(get_shader(b)).find("blend_mul"), -1);

	// The last one takes the shader along, also when it has changed since.
	const Silence silence;
	// Both materials have moved on to other shaders, so the first one is gone and has no code any
	// more.
	EXPECT_EQ(server.shader_get_code(shader), "");
	// This queues the material with new settings that no flush has seen. When it goes, it must
	// give up the shader it really has, not the one that the new settings would lead to, and the
	// flush must no longer find it.
	a->set_cull_mode(SpatialMaterial::CULL_FRONT);
	a.unref();
	EXPECT_EQ(server.shader_get_code(other), "");
	SpatialMaterial::flush_pending();

	Reports reports;
	b->set_flag(SpatialMaterial::FLAG_MAX, true);
	// FLAG_MAX is the number of flags, so it is the first index out of range.
	EXPECT_TRUE(reports.has("Index p_flag = 22 is out of bounds (FLAG_MAX = 22)"));
	b->set_ao_texture_channel(SpatialMaterial::TextureChannel(5));
	EXPECT_TRUE(reports.has("p_channel = 5"));
	// The refused value must leave the old one in place.
	EXPECT_EQ(b->get_ao_texture_channel(), SpatialMaterial::TEXTURE_CHANNEL_RED);
}

TEST_F(Materials, ComeAndGoOnAnyThread) {
	std::atomic<int> running = 3;
	std::vector<std::thread> threads;
	for (int t = 0; t < 3; ++t) {
		threads.emplace_back([&running, t] {
			for (int i = 0; i < 200; ++i) {
				Ref<SpatialMaterial> material(memnew(SpatialMaterial));
				// The threads are one feature apart, so they ask for the same shaders at different
				// times. Each material goes at the end of its pass, perhaps before a flush has
				// reached it.
				material->set_feature(SpatialMaterial::Feature((i + t) % SpatialMaterial::FEATURE_MAX), true);
			}
			--running;
		});
	}
	// Flushing goes on as long as the threads run, so that it meets materials being made, changed
	// and freed.
	while (running) {
		SpatialMaterial::flush_pending();
	}
	// The counter reaches zero shortly before the threads end, and destroying a std::thread that
	// hasn't been joined would terminate the program.
	for (std::thread &thread : threads) {
		thread.join();
	}
}

TEST_F(Materials, MakeOneForEachKindOfPicture) {
	const RID plain = SpatialMaterial::get_shared_2d_material(false, true, true, false, false, false, false);
	// Asked without a flush: such a material must have its shader as soon as it is handed out.
	const String code = server.shader_get_code(server.material_get_shader(plain));
	EXPECT_NE(code.find("cull_disabled,diffuse_burley,specular_schlick_ggx,unshaded;"), -1);
	EXPECT_EQ(SpatialMaterial::get_shared_2d_material(false, true, true, false, false, false, false), plain);
	// Only the last argument differs, and it brings in code that turns the picture by the camera
	// matrix.
	const RID turned = SpatialMaterial::get_shared_2d_material(false, true, true, false, false, false, true);
	EXPECT_NE(server.shader_get_code(server.material_get_shader(turned)).find("normalize(cross(CAMERA_MATRIX[0]"), -1);
	// The shared materials were made on this fixture's server and have to go before it does. The
	// cache is then set up again for later tests.
	SpatialMaterial::release_shader_cache();
	SpatialMaterial::setup_shader_cache();
}

TEST_F(Materials, HideWhatIsSwitchedOff) {
	static constexpr uint32_t FULL_RENDERER = 1 << 22;
	Ref<SpatialMaterial> material(memnew(SpatialMaterial));
	EXPECT_EQ(get_usage(material, "next_pass"), PROPERTY_USAGE_MARKED);
	// Storage alone means saved but not shown, so a value isn't lost while its feature is off.
	EXPECT_EQ(get_usage(material, "emission_energy"), uint32_t(PROPERTY_USAGE_STORAGE));
	// The extra flag stays on depth properties whether they are shown or not.
	EXPECT_EQ(get_usage(material, "depth_scale"), PROPERTY_USAGE_STORAGE | FULL_RENDERER);
	EXPECT_EQ(get_usage(material, "depth_enabled"), PROPERTY_USAGE_DEFAULT | FULL_RENDERER);
	EXPECT_EQ(get_usage(material, "depth_min_layers"), uint32_t(PROPERTY_USAGE_STORAGE));
	EXPECT_EQ(get_usage(material, "particles_anim_loop"), uint32_t(PROPERTY_USAGE_STORAGE));
	material->set("emission_enabled", true);
	material->set("params_billboard_mode", SpatialMaterial::BILLBOARD_PARTICLES);
	EXPECT_EQ(get_usage(material, "emission_energy"), uint32_t(PROPERTY_USAGE_DEFAULT));
	EXPECT_EQ(get_usage(material, "particles_anim_loop"), PROPERTY_USAGE_MARKED);
	// Unshaded outranks the switch: emission was turned on above, and now even emission_enabled is
	// hidden.
	material->set("flags_unshaded", true);
	EXPECT_EQ(get_usage(material, "emission_enabled"), uint32_t(PROPERTY_USAGE_STORAGE));
	EXPECT_EQ(get_usage(material, "albedo_color"), uint32_t(PROPERTY_USAGE_DEFAULT));
}

// Projects copy the code into shaders of their own.
TEST_F(Materials, WriteReadableShaders) {
	const Ref<SpatialMaterial> material(memnew(SpatialMaterial));
	// The text is compared as a whole, blank lines included, so a change to the default output has
	// to be made here, too.
	EXPECT_EQ(server.shader_get_code(get_shader(material)), R"(shader_type spatial;
render_mode blend_mix,depth_draw_opaque,cull_back,diffuse_burley,specular_schlick_ggx;
uniform vec4 albedo : hint_color;
uniform sampler2D texture_albedo : hint_albedo;
uniform float specular;
uniform float metallic;
uniform float roughness : hint_range(0,1);
uniform float point_size : hint_range(0,128);
uniform vec3 uv1_scale;
uniform vec3 uv1_offset;
uniform vec3 uv2_scale;
uniform vec3 uv2_offset;


void vertex() {
	UV=UV*uv1_scale.xy+uv1_offset.xy;
}




void fragment() {
	vec2 base_uv = UV;
	vec4 albedo_tex = texture(texture_albedo,base_uv);
	ALBEDO = albedo.rgb * albedo_tex.rgb;
	METALLIC = metallic;
	ROUGHNESS = roughness;
	SPECULAR = specular;
}
)");

	material->set_feature(SpatialMaterial::FEATURE_REFRACTION, true);
	material->set_feature(SpatialMaterial::FEATURE_RIM, true);
	material->set_feature(SpatialMaterial::FEATURE_DETAIL, true);
	// The detail textures use the second UV set and are sampled plainly, while those on the first
	// go through triplanar_texture(). That is why the code below declares base_uv2 but no base_uv.
	material->set_detail_uv(SpatialMaterial::DETAIL_UV_2);
	material->set_flag(SpatialMaterial::FLAG_UV1_USE_TRIPLANAR, true);
	material->set_grow_enabled(true);
	const String code = server.shader_get_code(get_shader(material));
	// No call here sets the depth draw mode, yet it has changed from opaque to always with these
	// settings.
	EXPECT_NE(code.find("blend_mix,depth_draw_always,"), -1);
	// The order of the blocks matters: refraction dims ALBEDO before the detail is mixed over it.
	// With an alpha of 0.25 in all, ref_amount is 0.75, so three quarters of the screen colour go
	// into EMISSION and a quarter of ALBEDO stays.
	EXPECT_EQ(code.substr(code.find("void fragment")), R"(void fragment() {
	vec2 base_uv2 = UV2;
	vec4 albedo_tex = triplanar_texture(texture_albedo,uv1_power_normal,uv1_triplanar_pos);
	ALBEDO = albedo.rgb * albedo_tex.rgb;
	METALLIC = metallic;
	ROUGHNESS = roughness;
	SPECULAR = specular;
	vec3 ref_normal = NORMAL;
	vec2 ref_ofs = SCREEN_UV - ref_normal.xy * dot(triplanar_texture(texture_refraction,uv1_power_normal,uv1_triplanar_pos),refraction_texture_channel) * refraction;
	float ref_amount = 1.0 - albedo.a * albedo_tex.a;
	EMISSION += textureLod(SCREEN_TEXTURE,ref_ofs,ROUGHNESS * 8.0).rgb * ref_amount;
	ALBEDO *= 1.0 - ref_amount;
	ALPHA = 1.0;
	vec2 rim_tex = triplanar_texture(texture_rim,uv1_power_normal,uv1_triplanar_pos).xy;
	RIM = rim*rim_tex.x;	RIM_TINT = rim_tint*rim_tex.y;
	vec4 detail_tex = texture(texture_detail_albedo,base_uv2);
	vec4 detail_norm_tex = texture(texture_detail_normal,base_uv2);
	vec4 detail_mask_tex = triplanar_texture(texture_detail_mask,uv1_power_normal,uv1_triplanar_pos);
	vec3 detail = mix(ALBEDO.rgb,detail_tex.rgb,detail_tex.a);
	vec3 detail_norm = mix(NORMALMAP,detail_norm_tex.rgb,detail_tex.a);
	NORMALMAP = mix(NORMALMAP,detail_norm,detail_mask_tex.r);
	ALBEDO.rgb = mix(ALBEDO.rgb,detail,detail_mask_tex.r);
}
)");
}
