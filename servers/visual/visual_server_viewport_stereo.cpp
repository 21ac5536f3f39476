// Viewports that are shown through a headset, or on a screen with glasses: each eye gets a picture of its own.
#include "core/engine/os.h"
#include "servers/visual/companion_memory.h"
#include "servers/visual/rasterizer/rasterizer.h"
#include "servers/visual/visual_server_globals.h"
#include "servers/visual/scene/visual_server_scene.h"
#include "servers/visual/visual_server_viewport.h"

void VisualServerViewport::_draw_stereo(Viewport *p_viewport) {
	if (StereoScreen::singleton && StereoScreen::singleton->is_active()) {
		_draw_for_stereo_screen(p_viewport, StereoScreen::singleton);
	} else {
		_draw_for_headset(p_viewport);
	}
	VSG::rasterizer->set_current_render_target(RID());
	StereoSystem::singleton->mark_commit_time();
}

void VisualServerViewport::_draw_eye(Viewport *p_viewport, StereoView::Eyes p_eye, StereoScreen *p_screen) {
	RasterizerStorage *storage = VSG::storage;
	const RID render_target = p_viewport->render_target;
	storage->set_stereo_rendering(p_screen);
	if (p_screen) {
		storage->hvk_render_target_set_external_fbo(render_target, stereo_view->hvk_get_external_fbo_for_eye(p_eye));
	}
	storage->render_target_set_external_texture(
			render_target, stereo_view->get_external_texture_for_eye(p_eye), stereo_view->get_external_depth_for_eye(p_eye));
	VSG::rasterizer->set_current_render_target(render_target);
	if (p_screen) {
		p_screen->bind_eye_target(p_eye);
	}
	// The screen's driver has its first row on top.
	VSG::scene_render->set_flip_screen(p_screen);
	_draw_viewport(p_viewport, p_eye);
	stereo_view->commit_for_eye(p_eye, render_target, p_viewport->screen_rect);
}

void VisualServerViewport::_draw_for_stereo_screen(Viewport *p_viewport, StereoScreen *p_screen) {
	VSG::storage->hvk_set_3dvision_state(p_viewport->render_target, true);
	viewport_set_size(p_viewport->self, int(stereo_view->get_render_targetsize().x), int(stereo_view->get_render_targetsize().y));
	if (stereo_view->is_stereo()) {
		_draw_eye(p_viewport, StereoView::EYE_LEFT, p_screen);
		_draw_eye(p_viewport, StereoView::EYE_RIGHT, p_screen);
	} else {
		_draw_eye(p_viewport, StereoView::EYE_MONO, p_screen);
	}
	p_screen->unbind_eye_targets();
	p_screen->present_stereo_frame();
}

// Covers the rectangle with a picture of that shape, whose middle is in the middle of the window.
static Rect2 _get_mirror_rect(const Rect2 &p_screen_rect, const Size2 &p_picture) {
	const Size2 screen = p_screen_rect.size;
	const real_t height = p_picture.height / p_picture.width * screen.width;
	if (height > screen.height) {
		return Rect2(p_screen_rect.position.x, (screen.height - height) / 2, screen.width, height);
	}
	const real_t width = p_picture.width / p_picture.height * screen.height;
	return Rect2((screen.width - width) / 2, p_screen_rect.position.y, width, screen.height);
}

void VisualServerViewport::_draw_for_headset(Viewport *p_viewport) {
	static constexpr real_t SCALES[] = { 1.0, 0.8, 0.6 };
	const int resolution = OS::get_singleton()->get_hmd_resolution();
	const Size2 size = stereo_view->get_render_targetsize() * SCALES[resolution == 1 || resolution == 2 ? resolution : 0];
	VSG::storage->hvk_set_3dvision_state(p_viewport->render_target, false);
	viewport_set_size(p_viewport->self, int(size.width), int(size.height));

	if (p_viewport->cave_id == NO_CAVE_ID && p_viewport->main_viewport) {
		p_viewport->cave_id = stereo_view->get_own_cave_id();
	}
	stereo_view->set_current_cave_id(p_viewport->cave_id);

	if (!stereo_view->is_stereo()) {
		_draw_eye(p_viewport, StereoView::EYE_MONO, nullptr);
		return;
	}
	VSG::scene_render->set_current_eye(StereoView::EYE_LEFT);
	_draw_eye(p_viewport, StereoView::EYE_LEFT, nullptr);
	// The window shows what the left eye sees.
	if (!p_viewport->screen_rect.has_no_area()) {
		VSG::scene_render->draw_linear_to_srgb();
		const Size2 picture = stereo_view->is_initialized() ? Size2(p_viewport->size) : Size2(500, 500);
		VSG::rasterizer->set_current_render_target(RID());
		VSG::rasterizer->blit_render_target_to_screen(p_viewport->render_target, _get_mirror_rect(p_viewport->screen_rect, picture), 0);
	}
	_draw_eye(p_viewport, StereoView::EYE_RIGHT, nullptr);
}

void VisualServerViewport::_draw_xr_main_camera(Viewport *p_viewport, StereoView::Eyes p_eye) {
	if (p_eye != StereoView::EYE_RIGHT || p_viewport->xr_main_camera.is_null() || !TanoruSharedMemory::get_singleton()->update_header()) {
		return;
	}
	const TanoruHeader &header = TanoruSharedMemory::get_singleton()->get_header();
	const Size2 picture(header.picture_size[0], header.picture_size[1]);
	// Another program says so: NaN isn't within them either.
	if (!(picture.width >= 1 && picture.width <= MAX_PICTURE_SIZE && picture.height >= 1 && picture.height <= MAX_PICTURE_SIZE)) {
		return;
	}
	Basis rotation;
	for (int i = 0; i < 3; ++i) {
		rotation.elements[i] = Vector3(header.rotation[i * 3], header.rotation[i * 3 + 1], header.rotation[i * 3 + 2]);
	}
	// It looks the other way, upside down.
	rotation = rotation * Basis(Vector3(1, 0, 0), Math_PI);

	VSG::storage->hvk_create_xr_fbo(p_viewport->render_target, picture);
	VSG::scene_render->before_draw_xr_camera(p_viewport->render_target, picture);
	VSG::scene->hvk_camera_set_extend_data(
			p_viewport->xr_main_camera, header.fov, rotation, Vector3(header.position[0], header.position[1], header.position[2]));
	VSG::scene->render_camera(
			stereo_view, p_eye, p_viewport->xr_main_camera, p_viewport->scenario, p_viewport->size, p_viewport->shadow_atlas);
	VSG::scene_render->after_draw_xr_camera(p_viewport->render_target, picture);
}
