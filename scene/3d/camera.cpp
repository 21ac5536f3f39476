/*
 * Keeps a camera of the rendering server in step with a node and settles when it takes the
 * viewport's view. Many setters store a value and push it on through _send_projection() or
 * _sync_camera_transform(), which end in view_changed(). That reaches the world's index only
 * between NOTIFICATION_BECAME_CURRENT and NOTIFICATION_LOST_CURRENT, while indexed_world is set.
 * The field `current` holds the wish and the viewport knows who has the view, so the two can
 * differ inside the tree.
 */
#include "scene/3d/camera.h"

#include "core/object/object_guard.h"
#include "scene/viewport/viewport.h"
#include "scene/worlds/environment.h"
#include "scene/worlds/world.h"
#include "servers/visual/visual_server.h"

// Sent by whoever places new nodes in a scene.
static constexpr int NOTIFICATION_RESET_VIEW = 28;

Camera::Camera() {
	if (VisualServer *server = VisualServer::get_singleton()) {
		camera_rid = server->camera_create();
		_send_projection();
		server->camera_set_cull_mask(camera_rid, cull_mask);
	}
	set_notify_transform(true);
	set_disable_scale(true);
}

Camera::~Camera() {
	if (VisualServer *server = VisualServer::get_singleton(); server && camera_rid.is_valid()) {
		server->free(camera_rid);
	}
}

void Camera::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_ENTER_WORLD: {
			Viewport *viewport = entered_viewport = get_viewport();
			FAIL_IF(!viewport);
			const bool is_first = viewport->register_camera(this);
			if (current || is_first) {
				viewport->set_current_camera(this);
			}
		} break;
		case NOTIFICATION_EXIT_WORLD: {
			// Handlers that run during clear_current() may delete this camera, so the guard is
			// asked before a member is touched again.
			const ObjectGuard guard(this);
			const bool was_current = is_current();
			if (was_current) {
				clear_current();
				if (!guard) {
					return;
				}
			}
			// clear_current() has just dropped the wish. Putting back the answer from before lets
			// a camera that had the view claim it again in NOTIFICATION_ENTER_WORLD.
			current = was_current;
			if (entered_viewport) {
				// The field is emptied before the call, so nothing that runs during it finds the
				// old viewport here.
				std::exchange(entered_viewport, nullptr)->unregister_camera(this);
			}
		} break;
		case NOTIFICATION_VISIBILITY_CHANGED:
			if (entered_viewport && is_visible_in_tree() && !entered_viewport->has_camera(this)) {
				_enter_view();
			}
			break;
		case NOTIFICATION_BECAME_CURRENT:
			indexed_world = entered_viewport ? entered_viewport->find_world() : Ref<World>();
			if (indexed_world.is_valid()) {
				indexed_world->get_indexer()._add_camera(this);
			}
			break;
		case NOTIFICATION_LOST_CURRENT: {
			is_stand_in = false;
			// The remembered world is the one that got the camera, even if the viewport has
			// changed its world since. The local reference keeps it alive while the field is
			// emptied, and view_changed() is already silent during the removal.
			const Ref<World> world = indexed_world;
			indexed_world = Ref<World>();
			if (world.is_valid()) {
				world->get_indexer()._remove_camera(this);
			}
		} break;
		case NOTIFICATION_TRANSFORM_CHANGED:
			_sync_camera_transform();
			if (doppler_tracking != DOPPLER_TRACKING_DISABLED) {
				velocity_tracker->update_position(get_global_transform().origin);
			}
			break;
		case NOTIFICATION_RESET_VIEW: set_zfar(1000); break;
	}
}

// Was hidden when it came into the world. It leaves the view to whoever has it; only among those that are shown together, the one that
// wishes to be current comes first.
void Camera::_enter_view() {
	entered_viewport->register_camera(this);
	const Camera *present = entered_viewport->get_camera();
	if (!present || (present->is_stand_in && current)) {
		is_stand_in = !current;
		entered_viewport->set_current_camera(this);
	}
}

void Camera::make_current() {
	// For the main XR camera the call works the other way round: it takes back a wish made earlier
	// and doesn't ask for the view.
	if (is_xr_main_camera) {
		if (current) {
			clear_current();
		}
		return;
	}
	current = true;
	is_stand_in = false;
	if (is_inside_tree()) {
		get_viewport()->set_current_camera(this);
	}
}

void Camera::clear_current(bool p_enable_next) {
	current = false;
	Viewport *viewport = is_inside_tree() ? get_viewport() : nullptr;
	if (!viewport || viewport->get_camera() != this) {
		return;
	}
	// Notifiers hear that nobody looks at them any more, and may do what they like.
	const ObjectGuard guard(viewport);
	viewport->set_current_camera(nullptr);
	if (p_enable_next && guard) {
		viewport->make_next_camera_current(this);
	}
}

void Camera::set_current(bool p_current) {
	if (p_current) {
		make_current();
	} else {
		clear_current();
	}
}

// Inside the tree the viewport decides, so a camera with the wish still answers false while
// another one has the view.
bool Camera::is_current() const { return is_inside_tree() ? get_viewport()->get_camera() == this : current; }

void Camera::_send_projection() {
	VisualServer *server = VisualServer::get_singleton();
	switch (projection) {
		case PROJECTION_PERSPECTIVE: server->camera_set_perspective(camera_rid, fov, z_near, z_far); break;
		case PROJECTION_ORTHOGONAL: server->camera_set_orthogonal(camera_rid, size, z_near, z_far); break;
		case PROJECTION_FRUSTUM: server->camera_set_frustum(camera_rid, size, frustum_offset, z_near, z_far); break;
	}
	view_changed();
}

void Camera::set_perspective(float p_fov, float p_z_near, float p_z_far) {
	// The projection is compared too: after an orthogonal phase the same 70 degrees must still be
	// sent.
	if (fov != p_fov || z_near != p_z_near || z_far != p_z_far || projection != PROJECTION_PERSPECTIVE) {
		fov = p_fov;
		z_near = p_z_near;
		z_far = p_z_far;
		projection = PROJECTION_PERSPECTIVE;
		_send_projection();
	}
}

void Camera::set_orthogonal(float p_size, float p_z_near, float p_z_far) {
	if (size != p_size || z_near != p_z_near || z_far != p_z_far || projection != PROJECTION_ORTHOGONAL) {
		size = p_size;
		z_near = p_z_near;
		z_far = p_z_far;
		projection = PROJECTION_ORTHOGONAL;
		_send_projection();
	}
}

void Camera::set_frustum(float p_size, const Vector2 &p_offset, float p_z_near, float p_z_far) {
	if (size != p_size || frustum_offset != p_offset || z_near != p_z_near || z_far != p_z_far || projection != PROJECTION_FRUSTUM) {
		size = p_size;
		frustum_offset = p_offset;
		z_near = p_z_near;
		z_far = p_z_far;
		projection = PROJECTION_FRUSTUM;
		_send_projection();
	}
}

void Camera::set_projection(Projection p_projection) {
	// Values outside the enum are dropped, since the switch in _send_projection() would send
	// nothing for them.
	if (p_projection >= PROJECTION_PERSPECTIVE && p_projection <= PROJECTION_FRUSTUM) {
		projection = p_projection;
		_send_projection();
	}
}

void Camera::set_fov(float p_fov) {
	// 1 and 179 pass. At 180 the half angle would be 90 degrees, whose tangent has no finite
	// value.
	FAIL_IF(p_fov < 1 || p_fov > 179);
	fov = p_fov;
	_send_projection();
}

void Camera::set_size(float p_size) {
	FAIL_IF(p_size < 0.1 || p_size > 16384);
	size = p_size;
	_send_projection();
}

void Camera::set_frustum_offset(const Vector2 &p_offset) {
	frustum_offset = p_offset;
	_send_projection();
}

void Camera::set_znear(float p_z_near) {
	z_near = p_z_near;
	_send_projection();
}

void Camera::set_zfar(float p_z_far) {
	z_far = p_z_far;
	_send_projection();
}

void Camera::set_keep_aspect_mode(KeepAspect p_mode) {
	keep_aspect = p_mode;
	VisualServer::get_singleton()->camera_set_use_vertical_aspect(camera_rid, keep_aspect == KEEP_WIDTH);
	_send_projection();
}

void Camera::set_h_offset(float p_ofs) {
	h_offset = p_ofs;
	_sync_camera_transform();
}

void Camera::set_v_offset(float p_ofs) {
	v_offset = p_ofs;
	_sync_camera_transform();
}

void Camera::set_cull_mask(uint32_t p_mask) {
	cull_mask = p_mask;
	VisualServer::get_singleton()->camera_set_cull_mask(camera_rid, cull_mask);
}

void Camera::set_cull_mask_bit(int p_layer, bool p_enable) {
	FAIL_INDEX(p_layer, 32);
	// The unsigned 1u keeps the shift for layer 31 defined. The default mask 0xfffff has layers 0
	// to 19, so enabling layer 20 gives 0x1fffff.
	set_cull_mask(p_enable ? cull_mask | 1u << p_layer : cull_mask & ~(1u << p_layer));
}

bool Camera::get_cull_mask_bit(int p_layer) const {
	FAIL_INDEX_V(p_layer, 32, false);
	return cull_mask & 1u << p_layer;
}

void Camera::set_environment(const Ref<Environment> &p_env) {
	environment = p_env;
	VisualServer::get_singleton()->camera_set_environment(camera_rid, environment.is_valid() ? environment->get_rid() : RID());
}

Ref<Environment> Camera::get_environment() const { return environment; }

void Camera::set_doppler_tracking(DopplerTracking p_mode) {
	if (doppler_tracking == p_mode) {
		return;
	}
	doppler_tracking = p_mode;
	if (doppler_tracking != DOPPLER_TRACKING_DISABLED) {
		velocity_tracker->set_track_physics_step(doppler_tracking == DOPPLER_TRACKING_PHYSICS_STEP);
		if (is_inside_tree()) {
			// Starts from where the camera is now, so that the way it went while untracked doesn't
			// count as speed.
			velocity_tracker->reset(get_global_transform().origin);
		}
	}
}

Vector3 Camera::get_doppler_velocity() const {
	return doppler_tracking == DOPPLER_TRACKING_DISABLED ? Vector3() : velocity_tracker->get_tracked_linear_velocity();
}

void Camera::hvk_set_is_xr_main_camera(bool p_is_xr_camera) {
	is_xr_main_camera = p_is_xr_camera;
	VisualServer::get_singleton()->hvk_camera_set_is_xr_main_camera(camera_rid, is_xr_main_camera);
	if (is_xr_main_camera && entered_viewport) {
		entered_viewport->attach_xr_main_camera(this);
	}
}

void Camera::hvk_set_is_xr_sub_camera(bool p_is_xr_camera) {
	is_xr_sub_camera = p_is_xr_camera;
	VisualServer::get_singleton()->hvk_camera_set_is_xr_sub_camera(camera_rid, is_xr_sub_camera);
	if (is_xr_sub_camera && entered_viewport) {
		entered_viewport->attach_xr_sub_camera(this);
	}
}

Transform Camera::get_camera_transform() const {
	Transform transform = get_global_transform();
	// The axes get the length 1, so the offsets below are in units of the world: under a parent
	// scaled by 3, a v_offset of 2 still moves the eye by 2.
	transform.basis = transform.basis.unmirrored().orthonormalized();
	transform.origin += transform.basis.get_axis(1) * v_offset + transform.basis.get_axis(0) * h_offset;
	return transform;
}

void Camera::_sync_camera_transform() {
	if (is_inside_tree()) {
		VisualServer::get_singleton()->camera_set_transform(camera_rid, get_camera_transform());
		view_changed();
	}
}

void Camera::view_changed() {
	if (indexed_world.is_valid()) {
		indexed_world->get_indexer()._update_camera(this);
	}
}

void Camera::validate_property_info(PropertyInfo &r_property) const {
	// Size serves both the orthogonal and the frustum view, so only perspective hides it. The
	// names must match those bound in _bind_methods().
	if ((r_property.name == "fov" && projection != PROJECTION_PERSPECTIVE) ||
			(r_property.name == "size" && projection == PROJECTION_PERSPECTIVE) ||
			(r_property.name == "frustum_offset" && projection != PROJECTION_FRUSTUM)) {
		r_property.usage = PROPERTY_USAGE_NOEDITOR;
	}
}
