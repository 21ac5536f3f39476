// Viewports that are shown through a headset, or on a screen with glasses: each eye gets a picture of its own.
#include "core/engine/os.h"
#include "core/math/truncation.h"
#include "servers/arvr/arvr_server.h"
#include "servers/visual/companion_memory.h"
#include "servers/visual/rasterizer/rasterizer.h"
#include "servers/visual/scene/visual_server_scene.h"
#include "servers/visual/visual_server_globals.h"
#include "servers/visual/visual_server_viewport.h"

// Both paths can return early when the eye size is unusable. The two calls at the end still run
// then, so the viewport's target doesn't stay current.
void VisualServerViewport::_draw_stereo(Viewport *p_viewport) {
	if (StereoOutput::singleton && StereoOutput::singleton->is_active()) {
		_draw_for_stereo_screen(p_viewport, StereoOutput::singleton);
	} else {
		_draw_for_headset(p_viewport);
	}
	VSG::rasterizer->set_current_render_target(RID());
	ARVRServer::get_singleton()->mark_commit_time();
}

// A null p_output means the headset path; otherwise the extra steps for the stereo screen are
// taken. What the eye is drawn into must be attached before _draw_viewport, and the commit comes
// after it because it hands over the finished picture. Both eyes use the same render target, so
// one eye has to be committed before the next begins.
void VisualServerViewport::_draw_eye(Viewport *p_viewport, ARVRInterface::Eyes p_eye, StereoOutput *p_output) {
	RasterizerStorage *storage = VSG::storage;
	const RID render_target = p_viewport->render_target;
	storage->set_stereo_rendering(p_output);
	if (p_output) {
		storage->hvk_render_target_set_external_fbo(render_target, arvr_interface->hvk_get_external_fbo_for_eye(p_eye));
	}
	storage->render_target_set_external_texture(
			render_target, arvr_interface->get_external_texture_for_eye(p_eye), arvr_interface->get_external_depth_for_eye(p_eye));
	VSG::rasterizer->set_current_render_target(render_target);
	if (p_output) {
		p_output->bind_eye_target(p_eye);
	}
	// The screen's driver has its first row on top.
	VSG::scene_render->set_flip_screen(p_output);
	_draw_viewport(p_viewport, p_eye);
	arvr_interface->commit_for_eye(p_eye, render_target, p_viewport->screen_rect);
}

// Truncation comes before the test, so a width of 1.9 becomes 1 and is refused. On false the
// viewport and its render target keep their former size, and the callers draw nothing.
bool VisualServerViewport::_take_eye_size(Viewport *p_viewport, const Size2 &p_size) {
	const Size2i size = truncate_to_int(p_size);
	if (size.width <= 1 || size.height <= 1) {
		return false;
	}
	p_viewport->size = size;
	VSG::storage->render_target_set_size(p_viewport->render_target, size.width, size.height);
	return true;
}

void VisualServerViewport::_draw_for_stereo_screen(Viewport *p_viewport, StereoOutput *p_output) {
	VSG::storage->hvk_set_3dvision_state(p_viewport->render_target, true);
	if (!_take_eye_size(p_viewport, arvr_interface->get_render_targetsize())) {
		return;
	}
	if (arvr_interface->is_stereo()) {
		_draw_eye(p_viewport, ARVRInterface::EYE_LEFT, p_output);
		_draw_eye(p_viewport, ARVRInterface::EYE_RIGHT, p_output);
	} else {
		_draw_eye(p_viewport, ARVRInterface::EYE_MONO, p_output);
	}
	// The frame is presented once for both eyes, so this has to wait until the last eye is drawn.
	p_output->unbind_eye_targets();
	p_output->present_stereo_frame();
}

// Covers the rectangle with a picture of that shape, whose middle is in the middle of the window.
static Rect2 _get_mirror_rect(const Rect2 &p_screen_rect, const Size2 &p_picture) {
	const Size2 screen = p_screen_rect.size;
	// Fits the width first. A 1000x1000 picture on a 1920x1080 screen gets a height of 1920, which
	// is more than 1080, so it starts at y = -420 and loses the same amount above and below.
	const real_t height = p_picture.height / p_picture.width * screen.width;
	if (height > screen.height) {
		return Rect2(p_screen_rect.position.x, (screen.height - height) / 2, screen.width, height);
	}
	// Here the fitted width would leave bars, so the height decides. A 2000x1000 picture on
	// 1920x1080 would be only 960 high; it becomes 2160 wide and starts at x = -120.
	const real_t width = p_picture.width / p_picture.height * screen.height;
	return Rect2((screen.width - width) / 2, p_screen_rect.position.y, width, screen.height);
}

void VisualServerViewport::_draw_for_headset(Viewport *p_viewport) {
	static constexpr real_t SCALES[] = { 1.0, 0.8, 0.6 };
	const int resolution = OS::get_singleton()->get_hmd_resolution();
	// Settings other than 1 and 2 fall back to full size, which also keeps the index inside the
	// array. With setting 1, a 2000x2000 target is drawn at 1600x1600.
	const real_t scale = SCALES[resolution == 1 || resolution == 2 ? resolution : 0];
	VSG::storage->hvk_set_3dvision_state(p_viewport->render_target, false);
	if (!_take_eye_size(p_viewport, arvr_interface->get_render_targetsize() * scale)) {
		return;
	}

	if (p_viewport->cave_id == NO_CAVE_ID && p_viewport->main_viewport) {
		// The id is stored in the viewport, so later frames keep it. Other viewports without an id
		// pass NO_CAVE_ID on.
		p_viewport->cave_id = arvr_interface->get_own_cave_id();
	}
	arvr_interface->set_current_cave_id(p_viewport->cave_id);

	if (!arvr_interface->is_stereo()) {
		_draw_eye(p_viewport, ARVRInterface::EYE_MONO, nullptr);
		return;
	}
	VSG::scene_render->set_current_eye(ARVRInterface::EYE_LEFT);
	_draw_eye(p_viewport, ARVRInterface::EYE_LEFT, nullptr);
	// The window's copy is taken between the eyes, because the right eye is about to overwrite the
	// left one's picture in the shared render target.
	if (!p_viewport->screen_rect.has_no_area() && !arvr_interface->is_shown_in_window()) {
		VSG::scene_render->draw_linear_to_srgb();
		// Only the ratio of this size matters to _get_mirror_rect, so 500x500 just means a square.
		const Size2 picture = arvr_interface->is_initialized() ? Size2(p_viewport->size) : Size2(500, 500);
		VSG::rasterizer->set_current_render_target(RID());
		VSG::rasterizer->blit_render_target_to_screen(p_viewport->render_target, _get_mirror_rect(p_viewport->screen_rect, picture), 0);
	}
	_draw_eye(p_viewport, ARVRInterface::EYE_RIGHT, nullptr);
}

void VisualServerViewport::_draw_xr_main_camera(Viewport *p_viewport, ARVRInterface::Eyes p_eye) {
	// The order of the tests matters: the shared memory is asked for a new header only for the
	// right eye of a viewport that has such a camera.
	if (p_eye != ARVRInterface::EYE_RIGHT || p_viewport->xr_main_camera.is_null() ||
			!TanoruSharedMemory::get_singleton()->update_header()) {
		return;
	}
	const TanoruHeader &header = TanoruSharedMemory::get_singleton()->get_header();
	const Size2 picture(header.picture_size[0], header.picture_size[1]);
	// Another program says so: NaN isn't within them either.
	if (!(picture.width >= 1 && picture.width <= MAX_PICTURE_SIZE && picture.height >= 1 && picture.height <= MAX_PICTURE_SIZE)) {
		return;
	}
	Basis rotation;
	// The nine numbers are stored row by row, so row 1 takes numbers 3, 4 and 5. The half turn
	// below is multiplied on the right, so it turns the camera about its own x axis and not the
	// world's.
	for (int i = 0; i < 3; ++i) {
		rotation.elements[i] = Vector3(header.rotation[i * 3], header.rotation[i * 3 + 1], header.rotation[i * 3 + 2]);
	}
	// The camera of the other program looks the other way, upside down.
	rotation = rotation * Basis(Vector3(1, 0, 0), Math_PI);

	// The target, the preparation and the closing step must all get the same picture size; the
	// camera itself is rendered between the last two.
	VSG::storage->hvk_create_xr_fbo(p_viewport->render_target, picture);
	VSG::scene_render->before_draw_xr_camera(p_viewport->render_target, picture);
	VSG::scene->hvk_camera_set_extend_data(
			p_viewport->xr_main_camera, header.fov, rotation, Vector3(header.position[0], header.position[1], header.position[2]));
	VSG::scene->render_camera(arvr_interface.ptr(), p_eye, p_viewport->xr_main_camera, p_viewport->scenario, p_viewport->size,
			p_viewport->get_shadow_atlas());
	VSG::scene_render->after_draw_xr_camera(p_viewport->render_target, picture);
}
