// Views of a 3D scene on a real OpenGL context, through the whole rendering server, as both OpenGL renderers draw them. Each message of
// OpenGL fails the test. What only the newer one can do is a test without a parameter.
//
//	add_cube(make_material("void fragment() { ALBEDO = vec3(1.0, 0.0, 0.0); }"));
//	draw();
//	expect_color(32, 32, Color(1, 0, 0));
//
// With PICTURES set to a folder, every picture that is drawn is also saved there, to be looked at.
#pragma once

#include "core/engine/project_settings.h"
#include "drivers/gles2/rasterizer_gles2.h"
#include "drivers/gles3/rasterizer_gles3.h"
#include "drivers/png/resource_saver_png.h"
#include "servers/visual/shader_language/shader_types.h"
#include "servers/visual/visual_server_raster.h"
#include "tests/gl_context.h"
#include "tests/headless_os.h"
#include "tests/reports.h"

#include <gtest/gtest.h>
#include <memory>

class SceneView : public testing::TestWithParam<gl::Version> {
	struct Shared {
		const ShaderTypes types;
		GLContext context;
		VisualServerRaster server;

		explicit Shared(gl::Version p_version) : context(128, 64, p_version) {}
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
	static inline bool is_old = false;

	static void SetUpTestSuite() {
		const Silence silence;
		Ref<ResourceSaverPNG>(memnew(ResourceSaverPNG));
		// The suite bears the name of its renderer in front.
		is_old = strncmp(testing::UnitTest::GetInstance()->current_test_suite()->name(), "GLES2", 5) == 0;
		if (is_old) {
			RasterizerGLES2::make_current();
			shared = std::make_unique<Shared>(gl::Version::OPENGL_2_1);
			// What hardly any driver needs any more is tried here.
			gl::emulate_vertex_arrays();
		} else {
			RasterizerGLES3::make_current();
			shared = std::make_unique<Shared>(gl::Version::OPENGL_3_3);
		}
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
	SceneView() {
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
	~SceneView() override {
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

	// What the screen shows of so much light: only one of the renderers adds it up as what it is.
	static Color shown(const Color &p_light) {
		const auto convert = [](float p_linear) {
			const float c = CLAMP(p_linear, 0.0f, 1.0f);
			return is_old ? c : c < 0.0031308f ? 12.92f * c : 1.055f * std::pow(c, 1 / 2.4f) - 0.055f;
		};
		return Color(convert(p_light.r), convert(p_light.g), convert(p_light.b));
	}

	const Ref<Image> &draw() {
		const Silence silence;
		server.draw(false, 0.01);
		picture = server.texture_get_data(server.viewport_get_texture(viewport), 0);
		picture->flip_y();
		if (const char *folder = getenv("PICTURES")) {
			const std::string full_name = testing::UnitTest::GetInstance()->current_test_info()->name();
			const std::string name = (is_old ? "gles2_" : "") + full_name.substr(0, full_name.find('/'));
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

#define SCENE_VIEW_TESTS(m_suite)                                                                                                          \
	INSTANTIATE_TEST_SUITE_P(GLES2, m_suite, testing::Values(gl::Version::OPENGL_2_1));                                                    \
	INSTANTIATE_TEST_SUITE_P(GLES3, m_suite, testing::Values(gl::Version::OPENGL_3_3))
