// The eye of its viewport in the 3D world. One camera of a viewport counts: the first to come, until another one is made current; what
// is invisible never does.
//
// It owns a camera of the rendering server and keeps it where the node is.
//
// Sources: camera.cpp, camera_projection.cpp (between points of the screen and of the world), camera_binding.cpp.
#pragma once

#include "core/math/camera_matrix.h"
#include "scene/3d/spatial.h"
#include "scene/3d/spatial_velocity_tracker.h"

class Environment;

class Camera : public Spatial {
	OBJECT_CLASS(Camera, Spatial);

public:
	enum Projection : int {
		PROJECTION_PERSPECTIVE,
		PROJECTION_ORTHOGONAL,
		PROJECTION_FRUSTUM,
	};

	// Which extent of the view stays when the viewport gets another shape.
	enum KeepAspect : int {
		KEEP_WIDTH,
		KEEP_HEIGHT,
	};

	// For the pitch of what is heard from here.
	enum DopplerTracking : int {
		DOPPLER_TRACKING_DISABLED,
		DOPPLER_TRACKING_IDLE_STEP,
		DOPPLER_TRACKING_PHYSICS_STEP,
	};

	enum {
		NOTIFICATION_BECAME_CURRENT = 50,
		NOTIFICATION_LOST_CURRENT = 51,
	};

private:
	// As long as this object lives; empty only without a rendering server.
	RID camera_rid;
	// The wish to be current, which outlasts leaving the world.
	bool current = false;
	// It has the view without that wish, because nobody had it when the camera was shown.
	bool is_stand_in = false;
	// While the camera is inside a world.
	Viewport *entered_viewport = nullptr;
	// The world whose index has the camera, which is while it is current.
	Ref<World> indexed_world;

	Projection projection = PROJECTION_PERSPECTIVE;
	KeepAspect keep_aspect = KEEP_HEIGHT;
	// Degrees.
	float fov = 70;
	float size = 1;
	Vector2 frustum_offset;
	float z_near = 0.05f;
	float z_far = 1000;
	float v_offset = 0;
	float h_offset = 0;
	uint32_t cull_mask = 0xfffff;
	Ref<Environment> environment;
	DopplerTracking doppler_tracking = DOPPLER_TRACKING_DISABLED;
	const Ref<SpatialVelocityTracker> velocity_tracker{ memnew(SpatialVelocityTracker) };
	// Rendered by a headset's own views, in full or beside them. The first never becomes its viewport's camera by a call.
	bool is_xr_main_camera = false;
	bool is_xr_sub_camera = false;

	void _enter_view();
	void _send_projection();
	// As the renderer makes it.
	CameraMatrix _get_projection_matrix() const;

protected:
	// From -1 to 1, to the right and up.
	static Vector2 get_place_on_screen(const Vector2 &p_point, const Vector2 &p_size);
	// What lies under such a place, in the camera's own space.
	static Vector3 get_point_in_view(const CameraMatrix &p_projection, const Vector2 &p_place, float p_z_depth);

	static void _bind_methods();
	void _sync_camera_transform();
	void _notification(int p_what);
	void validate_property_info(PropertyInfo &r_property) const override;

public:
	Camera();
	~Camera() override;

	RID get_camera_rid() const { return camera_rid; }

	void make_current();
	void clear_current(bool p_enable_next = true);
	void set_current(bool p_current);
	bool is_current() const;
	// Notifiers hear of it in the next frame.
	void view_changed();

	void set_perspective(float p_fov, float p_z_near, float p_z_far);
	void set_orthogonal(float p_size, float p_z_near, float p_z_far);
	void set_frustum(float p_size, const Vector2 &p_offset, float p_z_near, float p_z_far);
	void set_projection(Projection p_projection);
	Projection get_projection() const { return projection; }
	void set_fov(float p_fov);
	float get_fov() const { return fov; }
	void set_size(float p_size);
	float get_size() const { return size; }
	void set_frustum_offset(const Vector2 &p_offset);
	Vector2 get_frustum_offset() const { return frustum_offset; }
	void set_znear(float p_z_near);
	float get_znear() const { return z_near; }
	void set_zfar(float p_z_far);
	float get_zfar() const { return z_far; }
	void set_keep_aspect_mode(KeepAspect p_mode);
	KeepAspect get_keep_aspect_mode() const { return keep_aspect; }
	// Shifts the view along the camera's own axes.
	void set_h_offset(float p_ofs);
	float get_h_offset() const { return h_offset; }
	void set_v_offset(float p_ofs);
	float get_v_offset() const { return v_offset; }
	// The layers that it sees.
	void set_cull_mask(uint32_t p_mask);
	uint32_t get_cull_mask() const { return cull_mask; }
	void set_cull_mask_bit(int p_layer, bool p_enable);
	bool get_cull_mask_bit(int p_layer) const;

	// In place of the world's.
	void set_environment(const Ref<Environment> &p_env);
	Ref<Environment> get_environment() const;
	void set_doppler_tracking(DopplerTracking p_mode);
	DopplerTracking get_doppler_tracking() const { return doppler_tracking; }
	// Units a second; nothing while it isn't tracked.
	Vector3 get_doppler_velocity() const;

	void hvk_set_is_xr_main_camera(bool p_is_xr_camera);
	bool hvk_get_is_xr_main_camera() const { return is_xr_main_camera; }
	void hvk_set_is_xr_sub_camera(bool p_is_xr_camera);
	bool hvk_get_is_xr_sub_camera() const { return is_xr_sub_camera; }

	// The global transform without its scale and mirroring, shifted by the offsets.
	virtual Transform get_camera_transform() const;

	// What lies under a point of the viewport: a ray in the world, its direction in the camera's own space, or a point at some depth.
	virtual Vector3 project_ray_normal(const Vector2 &p_screen_point) const;
	virtual Vector3 project_ray_origin(const Vector2 &p_screen_point) const;
	virtual Vector3 project_local_ray_normal(const Vector2 &p_screen_point) const;
	virtual Vector3 project_position(const Vector2 &p_screen_point, float p_z_depth) const;
	// Where a point of the world appears. What is behind the camera gets a place, too: ask `is_position_behind` first.
	virtual Vector2 unproject_position(const Vector3 &p_world_point) const;
	bool is_position_behind(const Vector3 &p_world_point) const;
	// The planes around all that it sees, facing outwards; none outside of a world.
	virtual Vector<Plane> get_frustum() const;
	// The camera and the corners of its near plane, in its own space.
	Vector<Vector3> get_near_plane_points() const;
};
