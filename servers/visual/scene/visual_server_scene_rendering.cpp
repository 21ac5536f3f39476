// The views that viewports ask for: of cameras, of the eyes of a headset, and of nothing but the environment.
#include "servers/arvr/arvr_server.h"
#include "servers/visual/companion_memory.h"
#include "servers/visual/scene/visual_server_scene.h"
#include "servers/visual/visual_server_globals.h"
#include "servers/visual/visual_server_viewport.h"

// Where the room that the viewer moves in is placed.
static Transform get_world_origin() {
	// Falls back to the identity without an AR/VR server, so that callers may multiply by the
	// result without checking.
	const ARVRServer *server = ARVRServer::get_singleton();
	return server ? server->get_world_origin_transform() : Transform();
}

// Draws whatever the cull result lists hold at this moment. They are members shared by all views,
// so _prepare_scene has to fill them first, or render_empty_scene has to empty them. Drawing twice
// in a row without preparing shows the same instances from two places, which is what the right eye
// relies on.
void VisualServerScene::_render_scene(const View &p_view) {
	const Scenario *scenario = p_view.scenario;
	RID environment = p_view.environment;
	// The view's own environment wins, then the one of the scenario. The fallback is taken
	// unchecked, so the renderer may get a null RID when none of the three is set.
	if (environment.is_null()) {
		environment = scenario->environment.is_valid() ? scenario->environment : scenario->fallback_environment;
	}
	VSG::scene_render->render_scene(p_view.transform, p_view.projection, p_view.is_orthogonal, instance_cull_result.ptr(),
			instance_cull_result.size(), light_instance_cull_result.ptr(), light_instance_cull_result.size(),
			reflection_probe_instance_cull_result.ptr(), reflection_probe_instance_cull_result.size(), environment, p_view.shadow_atlas,
			scenario->reflection_atlas, p_view.reflection_probe, p_view.reflection_probe_pass);
}

void VisualServerScene::render_empty_scene(const RID &p_scenario, const RID &p_shadow_atlas) {
	Scenario *scenario = scenario_owner.getornull(p_scenario);
	FAIL_IF(!scenario);
	// The lists still hold what the last view found. Left alone, those instances would be drawn
	// here, as _prepare_scene isn't called.
	instance_cull_result.clear();
	light_cull_result.clear();
	light_instance_cull_result.clear();
	reflection_probe_instance_cull_result.clear();
	View view{ scenario };
	view.is_orthogonal = true;
	view.shadow_atlas = p_shadow_atlas;
	view.reflection_probe_pass = 0;
	_render_scene(view);
}

void VisualServerScene::render_camera(const RID &p_camera, const RID &p_scenario, const Size2 &p_viewport_size, const RID &p_shadow_atlas) {
	const Camera *camera = camera_owner.getornull(p_camera);
	FAIL_IF(!camera);
	Scenario *scenario = scenario_owner.getornull(p_scenario);
	FAIL_IF(!scenario);

	View view{ scenario, camera->transform };
	// Divides by the height, which must not be zero. 1920 by 1080 gives about 1.78.
	const real_t aspect = p_viewport_size.width / p_viewport_size.height;
	switch (camera->type) {
		case Camera::PERSPECTIVE: view.projection.set_perspective(camera->fov, aspect, camera->znear, camera->zfar, camera->vaspect); break;
		case Camera::ORTHOGONAL:
			view.projection.set_orthogonal(camera->size, aspect, camera->znear, camera->zfar, camera->vaspect);
			// Besides going to the renderer, this makes _get_shadow_slices ignore the shadow
			// distance that is set on the light.
			view.is_orthogonal = true;
			break;
		case Camera::FRUSTUM:
			view.projection.set_frustum(camera->size, aspect, camera->offset, camera->znear, camera->zfar, camera->vaspect);
			break;
	}
	view.visible_layers = camera->visible_layers;
	view.environment = camera->env;
	view.shadow_atlas = p_shadow_atlas;
	VSG::scene_render->update_shadow_filter_mode();
	_prepare_scene(view);
	_render_scene(view);
}

void VisualServerScene::render_camera(ARVRInterface *p_interface, int p_eye, const RID &p_camera, const RID &p_scenario,
		const Size2 &p_viewport_size, const RID &p_shadow_atlas) {
	const Camera *camera = camera_owner.getornull(p_camera);
	FAIL_IF(!camera);
	Scenario *scenario = scenario_owner.getornull(p_scenario);
	FAIL_IF(!scenario);
	VSG::scene_render->update_shadow_filter_mode();

	// Not checked against the enum: whatever is neither mono nor left is handled as the right eye
	// below.
	const auto eye = ARVRInterface::Eyes(p_eye);
	const real_t aspect = p_viewport_size.width / p_viewport_size.height;
	const Transform origin = get_world_origin();
	View view{ scenario, p_interface->get_transform_for_eye(eye, origin) };
	// The interface decides the shape of the view. Of the camera's own lens only the near and far
	// distances count here; its field of view matters again in _place_companion_view.
	view.projection = p_interface->get_projection_for_eye(eye, aspect, camera->znear, camera->zfar);
	view.visible_layers = camera->visible_layers;
	view.environment = camera->env;
	view.shadow_atlas = p_shadow_atlas;
	if (eye == ARVRInterface::EYE_MONO) {
		_prepare_scene(view);
	} else if (eye == ARVRInterface::EYE_LEFT) {
		// Has to run before the right eye of the same frame, with no other view prepared in
		// between, as the right eye draws from the lists that are left behind here.
		_prepare_both_eyes(view, p_interface, camera, aspect);
	} else if (camera->is_xr_main_camera || camera->is_xr_sub_camera) {
		// Without a wall of its own the display sits at the world origin, and the offset is zero.
		const int wall = p_interface->get_own_cave_id();
		const Vector3 display_center =
				wall == ARVRInterface::NO_CAVE_ID ? Vector3() : VSG::viewport->hvk_get_cave_info(wall)->display_center;
		// The main camera wins if both flags are set. It gives up the eye's transform and
		// projection for those of the companion, so what it sees has to be found anew. A sub
		// camera keeps the eye's view and the lists as they are, and only hands its state to the
		// renderer.
		if (camera->is_xr_main_camera) {
			_place_companion_view(view, camera, origin, display_center);
			_prepare_scene(view);
		} else {
			VSG::scene_render->set_camera_state(view.projection, view.transform, origin * Transform(Basis(), display_center), Vector3());
		}
	}
	// The right eye of a headset shows what was prepared for both.
	_render_scene(view);
}

// Finds what either eye sees. For lights and shadows there is one camera: behind the eyes and between them, it sees all that they do.
void VisualServerScene::_prepare_both_eyes(const View &p_left, ARVRInterface *p_interface, const Camera *p_camera, real_t p_aspect) {
	const Transform right = p_interface->get_transform_for_eye(ARVRInterface::EYE_RIGHT, get_world_origin());
	const CameraMatrix right_projection =
			p_interface->get_projection_for_eye(ARVRInterface::EYE_RIGHT, p_aspect, p_camera->znear, p_camera->zfar);
	// The point between the eyes, so the distance below is half of their spacing: eyes 0.06 apart
	// give 0.03.
	const Vector3 middle = (p_left.transform.origin + right.origin) * real_t(0.5);
	const double eye_distance = p_left.transform.origin.distance_to(middle);

	// Reads the borders back out of the matrix: width is right minus left at the near plane,
	// x_shift is right plus left. Half of width minus x_shift is therefore how far the left border
	// lies from the axis.
	const auto &m = p_left.projection.matrix;
	const double z_near = p_left.projection.get_z_near();
	const double z_far = p_left.projection.get_z_far();
	const double width = 2 * z_near / m[0][0];
	const double x_shift = width * m[2][0];
	const double height = 2 * z_near / m[1][1];
	const double y_shift = height * m[2][1];
	// The left border, at the near and at the far end.
	const double left_near = -eye_distance - (width - x_shift) * 0.5;
	// The second term takes the right eye for a mirror image of the left one, so its left border
	// is the left eye's right border turned over. Whichever reaches further out at the far end
	// counts.
	const double left_far =
			MIN(-eye_distance - z_far * (width - x_shift) * 0.5 / z_near, eye_distance - z_far * (width + x_shift) * 0.5 / z_near);
	// How far back the two borders meet.
	const double z_shift = left_near * (z_far - z_near) / (left_far - left_near) - z_near;
	// Heights grow as the near distance does: 0.13 instead of 0.1 makes 1.3.
	const double scale = 1 + z_shift / z_near;
	const double top_near = (height - y_shift) * 0.5 * scale;
	const double bottom_near = -(height + y_shift) * 0.5 * scale;

	View both = p_left;
	// Near and far both grow by the shift, so that the two planes stay where they were in the
	// world although the camera stands further back.
	both.projection.set_frustum(left_near, -left_near, bottom_near, top_near, z_near + z_shift, z_far + z_shift);
	// Cameras look along their negative Z axis, so adding the positive one moves it backwards.
	both.transform.origin = middle + p_left.transform.basis.get_axis(2) * real_t(z_shift);

	// Five planes of the left eye and the right one of the right eye. Together they enclose what
	// either sees, with less to spare than the frustum of the camera behind them.
	Vector<Plane> planes = p_left.projection.get_projection_planes(p_left.transform);
	planes.set(CameraMatrix::PLANE_RIGHT, right_projection.get_projection_planes(right)[CameraMatrix::PLANE_RIGHT]);
	_prepare_scene(both, &planes);
}

// The companion looks through a door on our screen: its view is moved until the door is where the screen shows it.
void VisualServerScene::_place_companion_view(
		View &r_view, const Camera *p_camera, const Transform &p_origin, const Vector3 &p_display_center) {
	const TanoruHeader &header = TanoruSharedMemory::get_singleton()->get_header();
	r_view.projection = CameraMatrix();
	// The shape comes from the companion's picture, not from the viewport that is drawn.
	r_view.projection.set_perspective(
			p_camera->fov, header.picture_size[0] / header.picture_size[1], p_camera->znear, p_camera->zfar, p_camera->vaspect);
	r_view.transform = p_origin * Transform(p_camera->transform.basis, p_camera->transform.origin + p_display_center);
	const Vector3 door = p_origin.xform(p_display_center);

	// A Plane serves as a vector of four, with d as w. Dividing by it turns clip space into
	// normalized coordinates, and with the inverse matrix it leads back to the world.
	const auto project = [](const CameraMatrix &p_matrix, const Vector3 &p_point) {
		const Plane result = p_matrix.xform4(Plane(p_point, 1));
		return result.normal / result.d;
	};
	// The depth of the door before anything is moved. Using it for the anchor too gives a point
	// just as far from the camera, so the view is only moved sideways and up or down.
	const real_t depth = project(r_view.projection * CameraMatrix(r_view.transform.affine_inverse()), door).z;
	const Vector3 shown =
			project(CameraMatrix(r_view.transform) * r_view.projection.inverse(), Vector3(header.anchor_ndc_x, header.anchor_ndc_y, depth));
	// What appears at the anchor moves along with the camera. If that point lies 0.2 to the right
	// of the door, the camera goes 0.2 to the left and the door takes its place.
	r_view.transform.origin -= shown - door;
}
