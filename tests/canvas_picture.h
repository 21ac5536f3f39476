// Scenes of the rendering server as the OpenGL 3.3 renderer draws them, in a viewport of 64 by 64 pixels on a black ground. Each is
// drawn with and without batching, and must look the same. Each message of OpenGL fails the test.
#pragma once

#include "core/engine/engine.h"
#include "core/engine/project_settings.h"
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

class CanvasPicture : public testing::Test {
	struct Shared {
		GLContext context;
		const ShaderTypes types;
		VisualServerRaster server;

		Shared() {
			// Frames with even numbers are drawn in batches.
			const Silence silence;
			ProjectSettings::get_singleton()->set("rendering/batching/debug/flash_batching", true);
			// They leave out whatever their lights don't reach.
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
		RasterizerGLES3::make_current();
		shared = std::make_unique<Shared>();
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
			EXPECT_EQ(batched->get_pixel(pixel.x, pixel.y).to_rgba32() >> 8, pixel.color)
					<< "at " << pixel.x << ", " << pixel.y << ": " << std::hex << batched->get_pixel(pixel.x, pixel.y).to_rgba32()
					<< " for " << pixel.color;
		}
		batched->unlock();
		single->unlock();
	}
};
