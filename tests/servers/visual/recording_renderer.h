// A rendering server whose renderer writes down what it is asked to draw.
#pragma once

#include "servers/visual/rasterizer/rasterizer_storage_memory.h"
#include "servers/visual/visual_server_raster.h"
#include "tests/reports.h"

#include <gtest/gtest.h>
#include <map>

// Turns the calls that draw a frame into words of one shared log, so that a test can compare a
// frame with a short string. Tests give names to RIDs, and the canvas looks these up when it lists
// items, lights and occluders. The log and the names are static, since the server itself creates
// the renderer through create_func and a test has no pointer to it beforehand. RecordedDrawing
// sets that function before its server is constructed, and its draw() empties the log, draws one
// frame and returns what was written.
class RecordingRenderer : public Rasterizer {
public:
	// Words with blanks between them. Whatever has no name is left out of it.
	static inline std::string log;
	static inline std::map<RID, std::string> names;

	static void write(const std::string &p_word) { log += (log.empty() ? "" : " ") + p_word; }
	// The map is ordered by RID, but a record is known here by its id alone, so this walks over
	// the names until one fits.
	static std::string name_of(const RID_Data *p_record) {
		for (const auto &[rid, name] : names) {
			if (rid.get_id() == p_record->get_id()) {
				return name;
			}
		}
		return "?";
	}

	struct Canvas : RasterizerCanvas {
		std::map<std::string, Item *> items;

		// As in "0:ground tree* 1:sun"; a star marks items that a mask reaches.
		void canvas_render_items(Item *p_items, int p_z, const Color &, Light *p_lights, const Transform2D &) override {
			std::string list;
			for (Item *item = p_items; item; item = item->next) {
				// Unnamed items share the key "?", where the last one drawn replaces those before.
				// The map owns nothing, so an entry is of use only while its item lives.
				items[name_of(item)] = item;
				list += (list.empty() ? "" : " ") + name_of(item) + (item->light_masked ? "*" : "");
			}
			for (Light *light = p_lights; light; light = light->next_ptr) {
				list += " +" + name_of(light);
			}
			write(std::to_string(p_z) + ":" + list);
		}
		void canvas_light_shadow_buffer_update(
				const RID &, const Transform2D &, int, float, float p_far, LightOccluderInstance *p_occluders, CameraMatrix *) override {
			std::string list = "shadow";
			for (LightOccluderInstance *occluder = p_occluders; occluder; occluder = occluder->next) {
				list += " " + name_of(occluder);
			}
			write(list);
		}
	};

	struct Storage : RasterizerStorageMemory {
		// By the render target: the item that shows it, alone in its viewport.
		std::map<RID, std::string> viewers;

		bool render_target_take_use(const RID &p_render_target) override {
			// With the viewer "screen", a log ending in "0:screen )" counts as a use, while
			// "0:tree screen )" or "0:screen* )" does not: the colon has to stand right before the
			// name and the bracket right after.
			const auto viewer = viewers.find(p_render_target);
			return viewer != viewers.end() && log.ends_with(":" + viewer->second + " )");
		}
	};

	Storage storage;
	Canvas canvas;
	RasterizerScene scene;

	static void make_current() {
		create_func = []() -> Rasterizer * { return new RecordingRenderer; };
	}
	RasterizerStorage *get_storage() override { return &storage; }
	RasterizerCanvas *get_canvas() override { return &canvas; }
	RasterizerScene *get_scene() override { return &scene; }

	void set_current_render_target(const RID &p_target) override { write(p_target.is_valid() ? "(" : ")"); }
	void clear_render_target(const Color &p_color) override { write("clear"); }
	void hvk_blit_render_target_to_screen(const RID &, const Rect2 &, const Size2 &, int) override { write("show"); }
	void hvk_quad_buffered_stereo(const RID &, bool p_left_eye) override { write(p_left_eye ? "left" : "right"); }
	void end_frame(bool) override { write("end"); }
};

class RecordedDrawing : public testing::Test {
	// Members are initialised from top to bottom: the factory has to be set before server, and
	// server has to exist before renderer reads VSG::canvas_render.
	[[maybe_unused]] const bool _is_current = (RecordingRenderer::make_current(), true);

protected:
	VisualServerRaster server;
	RecordingRenderer::Canvas *renderer = static_cast<RecordingRenderer::Canvas *>(VSG::canvas_render);

	// The names are static and would otherwise still be there for the tests that follow.
	~RecordedDrawing() override { RecordingRenderer::names.clear(); }

	RID name(const char *p_name, const RID &p_rid) {
		RecordingRenderer::names[p_rid] = p_name;
		return p_rid;
	}
	// A square of 10 at its origin.
	RID add_item(const char *p_name, const RID &p_parent, const Vector2 &p_position = Vector2()) {
		const RID item = name(p_name, server.canvas_item_create());
		server.canvas_item_set_parent(item, p_parent);
		server.canvas_item_set_transform(item, Transform2D(0, p_position));
		server.canvas_item_add_rect(item, Rect2(0, 0, 10, 10), Color(1, 1, 1));
		return item;
	}
	RID add_viewport(const RID &p_canvas, int p_size = 100) {
		const RID viewport = server.viewport_create();
		server.viewport_set_size(viewport, p_size, p_size);
		server.viewport_set_active(viewport, true);
		server.viewport_set_update_mode(viewport, VisualServer::VIEWPORT_UPDATE_ALWAYS);
		if (p_canvas.is_valid()) {
			server.viewport_attach_canvas(viewport, p_canvas);
		}
		return viewport;
	}
	std::string draw() {
		RecordingRenderer::log.clear();
		server.draw(true, 0.1);
		return RecordingRenderer::log;
	}
	RasterizerCanvas::Item *find(const RID &p_item) { return VSG::canvas->canvas_item_owner.getornull(p_item); }
};
