// Scenes of the rendering server as both OpenGL renderers draw them, in a viewport of 64 by 64 pixels on a black ground. Each is drawn
// with and without batching, and must look the same. Each message of OpenGL fails the test.
#pragma once

#include "core/engine/engine.h"
#include "core/engine/project_settings.h"
#include "drivers/gles2/rasterizer_gles2.h"
#include "drivers/gles3/rasterizer_gles3.h"
#include "drivers/png/resource_saver_png.h"
#include "servers/visual/shader_language/shader_types.h"
#include "servers/visual/visual_server_raster.h"
#include "tests/gl_context.h"
#include "tests/reports.h"

#include <gtest/gtest.h>
#include <memory>

// The tests' own, which only counts frames.
class Main {
public:
	static void set_frame(uint64_t p_frame) { Engine::get_singleton()->frames_drawn = p_frame; }
};

class CanvasPicture : public testing::TestWithParam<gl::Version> {
	struct Shared {
		GLContext context;
		const ShaderTypes types;
		VisualServerRaster server;

		explicit Shared(gl::Version p_version) : context(64, 64, p_version) {
			if (p_version == gl::Version::OPENGL_2_1) {
				// What hardly any driver needs any more is tried here.
				gl::emulate_vertex_arrays();
			}
			// Frames with even numbers are drawn in batches.
			const Silence silence;
			ProjectSettings::get_singleton()->set("rendering/batching/debug/flash_batching", true);
			// Batches leave out whatever their lights don't reach.
			ProjectSettings::get_singleton()->set("rendering/batching/lights/scissor_area_threshold", 0.1);
			server.init();
		}
		~Shared() { server.finish(); }
	};
	// A context takes its time: the tests of a suite share one.
	static inline std::unique_ptr<Shared> shared;

	std::vector<RID> _made;

protected:
	static constexpr int SIZE = 64;

	VisualServer &server = shared->server;
	const RID viewport = keep(server.viewport_create());
	const RID canvas = keep(server.canvas_create());

	static void SetUpTestSuite() {
		// The suite bears the name of its renderer in front.
		if (strncmp(testing::UnitTest::GetInstance()->current_test_suite()->name(), "GLES2", 5) == 0) {
			RasterizerGLES2::make_current();
			shared = std::make_unique<Shared>(gl::Version::OPENGL_2_1);
		} else {
			RasterizerGLES3::make_current();
			shared = std::make_unique<Shared>(gl::Version::OPENGL_3_3);
		}
	}
	static void TearDownTestSuite() { shared.reset(); }

	CanvasPicture() {
		server.set_default_clear_color(Color());
		server.viewport_set_size(viewport, SIZE, SIZE);
		server.viewport_set_active(viewport, true);
		server.viewport_set_update_mode(viewport, VisualServer::VIEWPORT_UPDATE_ALWAYS);
		server.viewport_set_usage(viewport, VisualServer::VIEWPORT_USAGE_2D);
		server.viewport_attach_canvas(viewport, canvas);
	}
	~CanvasPicture() override {
		while (!_made.empty()) {
			server.free(_made.back());
			_made.pop_back();
		}
		EXPECT_EQ(shared->context.take_messages(), "");
	}

	// Frees it after the test.
	RID keep(const RID &p_rid) {
		_made.push_back(p_rid);
		return p_rid;
	}

	RID make_item(const RID &p_parent = RID()) {
		const RID item = keep(server.canvas_item_create());
		server.canvas_item_set_parent(item, p_parent.is_valid() ? p_parent : canvas);
		return item;
	}
	RID make_rect(const Rect2 &p_rect, const Color &p_color, const RID &p_parent = RID()) {
		const RID item = make_item(p_parent);
		server.canvas_item_add_rect(item, p_rect, p_color);
		return item;
	}
	RID make_material(const char *p_code) {
		const RID shader = keep(server.shader_create());
		server.shader_set_code(shader, String("shader_type canvas_item;\n") + p_code);
		const RID material = keep(server.material_create());
		server.material_set_shader(material, shader);
		return material;
	}
	// Pixels are 0xRRGGBBAA, row after row. Nothing is filtered.
	RID make_texture(int p_width, const std::vector<uint32_t> &p_pixels, uint32_t p_flags = 0) {
		const int height = int(p_pixels.size()) / p_width;
		const Ref<Image> image(memnew(Image(p_width, height, false, Image::FORMAT_RGBA8)));
		image->lock();
		for (int i = 0; i < int(p_pixels.size()); ++i) {
			image->set_pixel(i % p_width, i / p_width, Color::hex(p_pixels[i]));
		}
		image->unlock();
		const RID texture = keep(server.texture_create());
		server.texture_allocate(texture, p_width, height, 0, Image::FORMAT_RGBA8, VisualServer::TEXTURE_TYPE_2D, p_flags);
		server.texture_set_data(texture, image);
		return texture;
	}

	// A square from -4 to 4, whose corners have colours, texture coordinates, or nothing else.
	RID make_square() {
		PoolVector<Vector2> points;
		for (const Vector2 &point : { Vector2(-4, -4), Vector2(4, -4), Vector2(-4, 4), Vector2(4, 4) }) {
			points.push_back(point);
		}
		Array arrays;
		arrays.resize(VisualServer::ARRAY_MAX);
		arrays[VisualServer::ARRAY_VERTEX] = points;
		const RID mesh = keep(server.mesh_create());
		server.mesh_add_surface_from_arrays(
				mesh, VisualServer::PRIMITIVE_TRIANGLE_STRIP, arrays, Array(), VisualServer::ARRAY_FLAG_USE_2D_VERTICES);
		return mesh;
	}
	// White where the light shines, which is a square around the place.
	RID make_light(const Vector2 &p_place, int p_size, VisualServer::CanvasLightMode p_mode = VisualServer::CANVAS_LIGHT_MODE_ADD) {
		const RID light = keep(server.canvas_light_create());
		server.canvas_light_attach_to_canvas(light, canvas);
		server.canvas_light_set_texture(light, make_texture(p_size, std::vector<uint32_t>(p_size * p_size, 0xFFFFFFFF)));
		server.canvas_light_set_transform(light, Transform2D(0, p_place));
		server.canvas_light_set_mode(light, p_mode);
		return light;
	}

	Ref<Image> draw(bool p_in_batches = true) {
		Main::set_frame(p_in_batches ? 0 : 1);
		server.draw(false, 0.1);
		// OpenGL begins with the last row.
		const Ref<Image> picture = server.texture_get_data(server.viewport_get_texture(viewport));
		picture->flip_y();
		return picture;
	}

	struct Pixel {
		int x;
		int y;
		// 0xRRGGBB.
		uint32_t color;
	};
	void expect_pixels(const std::vector<Pixel> &p_pixels) {
		const Ref<Image> batched = draw(true);
		const Ref<Image> single = draw(false);
		// For looking at them.
		if (const char *folder = getenv("PICTURES")) {
			const String name = String(folder) + "/" + testing::UnitTest::GetInstance()->current_test_info()->name();
			const ResourceSaverPNG png;
			batched->save_png(name + ".png");
			single->save_png(name + "_alone.png");
		}
		batched->lock();
		single->lock();
		int difference_count = 0;
		for (int i = 0; i < SIZE * SIZE && difference_count < 3; ++i) {
			const int x = i % SIZE;
			const int y = i / SIZE;
			if (batched->get_pixel(x, y) != single->get_pixel(x, y)) {
				++difference_count;
				ADD_FAILURE() << "at " << x << ", " << y << ": " << std::hex << batched->get_pixel(x, y).to_rgba32() << " in batches, "
							  << single->get_pixel(x, y).to_rgba32() << " alone";
			}
		}
		for (const Pixel &pixel : p_pixels) {
			// The targets of both ways round differently.
			const Color difference = batched->get_pixel(pixel.x, pixel.y) - Color::hex(pixel.color << 8 | 0xFF);
			EXPECT_LT(MAX(std::abs(difference.r), MAX(std::abs(difference.g), std::abs(difference.b))), 1.5 / 255)
					<< "at " << pixel.x << ", " << pixel.y << ": " << std::hex << batched->get_pixel(pixel.x, pixel.y).to_rgba32()
					<< " for " << pixel.color;
		}
		batched->unlock();
		single->unlock();
	}

	void expect_turned_textures() {
		const RID texture = make_texture(2, { 0xFF0000FF, 0x00FF00FF, 0x0000FFFF, 0xFFFFFFFF });
		const RID item = make_item();
		server.canvas_item_add_texture_rect(item, Rect2(0, 0, -16, 16), texture);
		server.canvas_item_add_texture_rect(item, Rect2(16, 0, 16, -16), texture);
		server.canvas_item_add_texture_rect(item, Rect2(32, 0, 16, 16), texture, false, Color(1, 1, 1), true);
		// Mirrored after its axes have changed places.
		server.canvas_item_add_texture_rect(item, Rect2(48, 0, -16, 16), texture, false, Color(1, 1, 1), true);
		server.canvas_item_add_texture_rect_region(item, Rect2(0, 16, 16, 16), texture, Rect2(1, 0, 1, 2));
		server.canvas_item_add_texture_rect_region(item, Rect2(16, 16, 16, 16), texture, Rect2(0, 1, -2, 1));
		server.canvas_item_add_texture_rect(item, Rect2(32, 16, 16, 16), texture, true);
		server.canvas_item_add_texture_rect(item, Rect2(48, 16, 16, 16), texture, false, Color(1, 0.4, 0, 1));
		constexpr uint32_t R = 0xFF0000, G = 0x00FF00, B = 0x0000FF, W = 0xFFFFFF;
		expect_pixels({ { 4, 4, G }, { 12, 4, R }, { 4, 12, W }, { 12, 12, B }, { 20, 4, B }, { 28, 4, W }, { 20, 12, R }, { 28, 12, G },
				{ 36, 4, R }, { 44, 4, B }, { 36, 12, G }, { 44, 12, W }, { 4, 20, G }, { 12, 20, G }, { 4, 28, W }, { 20, 24, W },
				{ 28, 24, B }, { 32, 16, R }, { 33, 16, G }, { 34, 16, R }, { 34, 17, B }, { 52, 20, R }, { 60, 20, 0x006600 },
				{ 60, 28, 0xFF6600 } });
	}
};
