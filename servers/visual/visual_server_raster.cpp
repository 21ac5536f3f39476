/*
 * Makes the parts of the rendering server around one renderer, publishes them in `VSG`, and takes
 * a frame through them. Calls that count as changes raise `VSG::change_count`; `has_changed`
 * reports it, and `draw` sets it back before it renders. Within a frame, control goes from the
 * scene's instances to the viewports, the probes and at last the black bars, all between the
 * renderer's `begin_frame` and `end_frame`. The renderer must outlive the other parts, which is
 * why construction and destruction run in opposite orders.
 */
#include "servers/visual/visual_server_raster.h"

#include "core/base/thread.h"
#include "core/engine/os.h"

Rasterizer *(*Rasterizer::create_func)() = nullptr;

VisualServerRaster::VisualServerRaster() {
	// The renderer exists already, made by the initializer of its member. Its pointers come first,
	// so that the parts made below find them set.
	VSG::rasterizer = rasterizer.get();
	VSG::storage = rasterizer->get_storage();
	VSG::canvas_render = rasterizer->get_canvas();
	VSG::scene_render = rasterizer->get_scene();
	VSG::change_count = 0;
	// Each may use those before it.
	scene = std::make_unique<VisualServerScene>();
	VSG::scene = scene.get();
	canvas = std::make_unique<VisualServerCanvas>();
	VSG::canvas = canvas.get();
	viewport = std::make_unique<VisualServerViewport>();
	VSG::viewport = viewport.get();
}

VisualServerRaster::~VisualServerRaster() {
	// In the opposite order of making. The pointers in `VSG` are cleared after all of this, so
	// that a destructor can still reach the parts made before its own.
	viewport.reset();
	canvas.reset();
	scene.reset();
	rasterizer.reset();
	VSG::viewport = nullptr;
	VSG::canvas = nullptr;
	VSG::scene = nullptr;
	VSG::scene_render = nullptr;
	VSG::canvas_render = nullptr;
	VSG::storage = nullptr;
	VSG::rasterizer = nullptr;
}

RID VisualServerRaster::directional_light_create() { return VSG::storage->light_create(LIGHT_DIRECTIONAL); }

RID VisualServerRaster::omni_light_create() { return VSG::storage->light_create(LIGHT_OMNI); }

RID VisualServerRaster::spot_light_create() { return VSG::storage->light_create(LIGHT_SPOT); }

void VisualServerRaster::canvas_set_ignore_scale(bool p_ignore) {
	++VSG::change_count;
	canvas->disable_scale = p_ignore;
}

void VisualServerRaster::black_bars_set_margins(int p_left, int p_top, int p_right, int p_bottom) {
	black_bar_margins[0] = p_left;
	black_bar_margins[1] = p_top;
	black_bar_margins[2] = p_right;
	black_bar_margins[3] = p_bottom;
}

void VisualServerRaster::black_bars_set_images(const RID &p_left, const RID &p_top, const RID &p_right, const RID &p_bottom) {
	black_bar_images[0] = p_left;
	black_bar_images[1] = p_top;
	black_bar_images[2] = p_right;
	black_bar_images[3] = p_bottom;
}

// What nobody knows is passed over in silence.
void VisualServerRaster::free(const RID &p_rid) {
	// `||` stops at the first part that answers true, so those behind it aren't asked.
	VSG::storage->free(p_rid) || canvas->free(p_rid) || viewport->free(p_rid) || scene->free(p_rid) || VSG::scene_render->free(p_rid);
}

void VisualServerRaster::request_frame_drawn_callback(Object *p_where, const StringName &p_method, const Variant &p_userdata) {
	FAIL_NULL(p_where);
	// The callback is stored with the object's id, not with its pointer.
	frame_drawn_callbacks.add(p_where->get_instance_id(), p_method, p_userdata);
}

void VisualServerRaster::draw(bool p_swap_buffers, double p_frame_step) {
	// A listener may ask for the frame that it is part of.
	if (is_drawing) {
		return;
	}
	// Set before the first signal, whereas `VSG::is_drawing` covers the rendering alone.
	is_drawing = true;
	// On a thread of its own the server leaves the listeners to whoever stands in front.
	const bool has_listeners = Thread::is_main_thread();
	if (has_listeners) {
		get_singleton()->emit_signal("frame_pre_draw");
	}
	// Behind the signal: what its listeners change is part of this frame and needs no other. A
	// `request_redraw` during the rendering counts from here and asks for the next one.
	VSG::change_count = 0;
	VSG::is_drawing = true;
	rasterizer->begin_frame(p_frame_step);
	scene->update_dirty_instances();
	viewport->draw_viewports();
	scene->render_probes();
	VSG::canvas_render->draw_black_bars(black_bar_margins, black_bar_images);
	rasterizer->end_frame(p_swap_buffers);
	VSG::is_drawing = false;
	is_drawing = false;
	// Both flags are down again, so a listener that calls `draw` here does get a new frame.
	if (has_listeners) {
		frame_drawn_callbacks.call_all();
		get_singleton()->emit_signal("frame_post_draw");
	}
}

void VisualServerRaster::sync() {}

bool VisualServerRaster::has_changed() const { return VSG::change_count > 0; }

void VisualServerRaster::init() { rasterizer->initialize(); }

void VisualServerRaster::finish() {
	// While the renderer still works, since freeing goes through its storage.
	if (test_cube.is_valid()) {
		free(test_cube);
	}
	rasterizer->finalize();
}

RID VisualServerRaster::get_test_cube() {
	if (test_cube.is_null()) {
		test_cube = make_test_cube_mesh();
	}
	return test_cube;
}

void VisualServerRaster::set_boot_image(const Ref<Image> &p_image, const Color &p_color, bool p_scale, bool p_use_filter) {
	++VSG::change_count;
	rasterizer->set_boot_image(p_image, p_color, p_scale, p_use_filter);
}

void VisualServerRaster::set_default_clear_color(const Color &p_color) { viewport->set_default_clear_color(p_color); }

void VisualServerRaster::set_shader_time_scale(float p_scale) { rasterizer->set_shader_time_scale(p_scale); }

bool VisualServerRaster::has_feature(Features p_feature) const { return false; }

void VisualServerRaster::set_debug_generate_wireframes(bool p_generate) { VSG::storage->set_debug_generate_wireframes(p_generate); }

void VisualServerRaster::apply_use_vsync(bool p_enable) { OS::get_singleton()->set_context_vsync(p_enable); }

bool VisualServerRaster::is_low_feature_renderer() const { return rasterizer->is_low_end(); }
