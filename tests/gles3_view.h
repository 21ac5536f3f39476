// Views of a 3D scene on a real OpenGL context, through the whole rendering server. Each message of OpenGL fails the test.
//
//	add_cube(make_material("void fragment() { ALBEDO = vec3(1.0, 0.0, 0.0); }"));
//	draw();
//	expect_color(32, 32, Color(1, 0, 0));
//
// With PICTURES set to a folder, every picture that is drawn is also saved there, to be looked at.
#pragma once

#include "core/engine/project_settings.h"
#include "drivers/gles3/rasterizer_gles3.h"
#include "drivers/png/resource_saver_png.h"
#include "servers/visual/shader_language/shader_types.h"
#include "servers/visual/visual_server_raster.h"
#include "tests/gl_context.h"
#include "tests/headless_os.h"
#include "tests/reports.h"

#include <gtest/gtest.h>
#include <memory>

class GLES3View : public testing::Test {
	struct Shared {
		const ShaderTypes types;
		GLContext context{ 128, 64 };
		VisualServerRaster server;
	};
	// Programs take their time: the tests of a suite share them.
	static inline std::unique_ptr<Shared> shared;
	static inline decltype(gl::LinkProgram) real_link_program = nullptr;
	// What was made for the test.
	std::vector<RID> rids;
	int picture_count = 0;

protected:
	static constexpr int SIZE = 64;
	VisualServer &server = shared->server;
	GLContext &context = shared->context;
	const RID viewport = keep(server.viewport_create());
	const RID scenario = keep(server.scenario_create());
	const RID camera = keep(server.camera_create());
	const RID environment = keep(server.environment_create());
	Ref<Image> picture;
	// Programs that were built so far.
	static inline int program_count = 0;

	static void SetUpTestSuite() {
		const Silence silence;
		Ref<ResourceSaverPNG>(memnew(ResourceSaverPNG));
		RasterizerGLES3::make_current();
		shared = std::make_unique<Shared>();
		ProjectSettings *settings = ProjectSettings::get_singleton();
		settings->set_setting("rendering/quality/directional_shadow/size", 1024);
		settings->set_setting("rendering/quality/shadow_atlas/cubemap_size", 64);
		settings->set_setting("rendering/quality/shadows/filter_mode", 0);
		real_link_program = std::exchange(gl::LinkProgram, [](GLuint p_program) {
			++program_count;
			real_link_program(p_program);
		});
		shared->server.init();
	}
	static void TearDownTestSuite() { shared.reset(); }

	// A camera at (0, 0, 5) that looks at the origin, and only the light that a test adds.
	GLES3View() {
		server.viewport_set_size(viewport, SIZE, SIZE);
		server.viewport_set_active(viewport, true);
		server.viewport_set_update_mode(viewport, VisualServer::VIEWPORT_UPDATE_ALWAYS);
		server.viewport_set_scenario(viewport, scenario);
		server.viewport_attach_camera(viewport, camera);
		server.camera_set_perspective(camera, 60, 0.1, 100);
		server.camera_set_transform(camera, Transform(Basis(), Vector3(0, 0, 5)));
		server.scenario_set_environment(scenario, environment);
		server.environment_set_background(environment, VisualServer::ENV_BG_COLOR);
		server.environment_set_bg_energy(environment, 0);
		server.environment_set_ambient_light(environment, Color(0, 0, 0), 1, 0);
	}
	~GLES3View() override {
		while (!rids.empty()) {
			server.free(rids.back());
			rids.pop_back();
		}
		EXPECT_EQ(context.take_messages(), "");
	}

	RID keep(const RID &p_rid) {
		rids.push_back(p_rid);
		return p_rid;
	}
	RID make_material(const String &p_code) {
		const RID shader = keep(server.shader_create());
		server.shader_set_code(shader, "shader_type spatial;\n" + p_code);
		const RID material = keep(server.material_create());
		server.material_set_shader(material, shader);
		return material;
	}
	RID add(const RID &p_base, const Transform &p_transform = Transform(), const RID &p_material = RID()) {
		const RID instance = keep(server.instance_create2(p_base, scenario));
		server.instance_set_transform(instance, p_transform);
		if (p_material.is_valid()) {
			server.instance_geometry_set_material_override(instance, p_material);
		}
		return instance;
	}
	// Two units wide.
	RID add_cube(const RID &p_material, const Vector3 &p_origin = Vector3()) {
		return add(server.get_test_cube(), Transform(Basis(), p_origin), p_material);
	}

	const Ref<Image> &draw() {
		const Silence silence;
		server.draw(false, 0.01);
		picture = server.texture_get_data(server.viewport_get_texture(viewport), 0);
		picture->flip_y();
		if (const char *folder = getenv("PICTURES")) {
			const std::string name = testing::UnitTest::GetInstance()->current_test_info()->name();
			picture->save_png(String((std::string(folder) + "/" + name + "_" + std::to_string(picture_count++) + ".png").c_str()));
		}
		picture->lock();
		return picture;
	}
	// Counts from the upper left corner.
	Color get_color(int p_x, int p_y) const { return picture->get_pixel(p_x, p_y); }
	void expect_color(int p_x, int p_y, const Color &p_color, float p_tolerance = 0.02) const {
		const Color color = get_color(p_x, p_y);
		EXPECT_NEAR(color.r, p_color.r, p_tolerance) << p_x << ", " << p_y;
		EXPECT_NEAR(color.g, p_color.g, p_tolerance) << p_x << ", " << p_y;
		EXPECT_NEAR(color.b, p_color.b, p_tolerance) << p_x << ", " << p_y;
	}
};
