/*
 * Registers the camera with ClassDB, so that scripts, scenes and the editor reach it by name. The
 * methods come first, because the properties after them refer to their setters and getters by
 * name; the enum constants close the list. Setting a property thus runs the same checks and server
 * calls as C++ code does. get_near_plane_points(), get_doppler_velocity() and view_changed()
 * aren't bound and stay for C++ callers.
 */
#include "core/object/class_db.h"
#include "scene/3d/camera.h"
#include "scene/worlds/environment.h"

void Camera::_bind_methods() {
	// A pointer to a virtual method calls the override of the object at hand, so a derived camera
	// needs no binding of its own for the virtual ones among these.
	ClassDB::bind_method({ "project_ray_normal", "screen_point" }, &Camera::project_ray_normal);
	ClassDB::bind_method({ "project_local_ray_normal", "screen_point" }, &Camera::project_local_ray_normal);
	ClassDB::bind_method({ "project_ray_origin", "screen_point" }, &Camera::project_ray_origin);
	ClassDB::bind_method({ "unproject_position", "world_point" }, &Camera::unproject_position);
	ClassDB::bind_method({ "is_position_behind", "world_point" }, &Camera::is_position_behind);
	ClassDB::bind_method({ "project_position", "screen_point", "z_depth" }, &Camera::project_position);
	ClassDB::bind_method({ "set_perspective", "fov", "z_near", "z_far" }, &Camera::set_perspective);
	ClassDB::bind_method({ "set_orthogonal", "size", "z_near", "z_far" }, &Camera::set_orthogonal);
	ClassDB::bind_method({ "set_frustum", "size", "offset", "z_near", "z_far" }, &Camera::set_frustum);
	ClassDB::bind_method({ "make_current" }, &Camera::make_current);
	// The true stands in for an enable_next that is left out and repeats the default of the C++
	// declaration. The two must stay equal, or scripts and C++ would hand on the view differently.
	ClassDB::bind_method({ "clear_current", "enable_next" }, &Camera::clear_current, true);
	ClassDB::bind_method({ "set_current" }, &Camera::set_current);
	ClassDB::bind_method({ "is_current" }, &Camera::is_current);
	ClassDB::bind_method({ "get_camera_transform" }, &Camera::get_camera_transform);
	ClassDB::bind_method({ "get_fov" }, &Camera::get_fov);
	ClassDB::bind_method({ "get_frustum_offset" }, &Camera::get_frustum_offset);
	ClassDB::bind_method({ "get_size" }, &Camera::get_size);
	ClassDB::bind_method({ "get_zfar" }, &Camera::get_zfar);
	ClassDB::bind_method({ "get_znear" }, &Camera::get_znear);
	ClassDB::bind_method({ "set_fov" }, &Camera::set_fov);
	ClassDB::bind_method({ "set_frustum_offset" }, &Camera::set_frustum_offset);
	ClassDB::bind_method({ "set_size" }, &Camera::set_size);
	ClassDB::bind_method({ "set_zfar" }, &Camera::set_zfar);
	ClassDB::bind_method({ "set_znear" }, &Camera::set_znear);
	ClassDB::bind_method({ "get_projection" }, &Camera::get_projection);
	ClassDB::bind_method({ "set_projection" }, &Camera::set_projection);
	ClassDB::bind_method({ "set_h_offset", "ofs" }, &Camera::set_h_offset);
	ClassDB::bind_method({ "get_h_offset" }, &Camera::get_h_offset);
	ClassDB::bind_method({ "set_v_offset", "ofs" }, &Camera::set_v_offset);
	ClassDB::bind_method({ "get_v_offset" }, &Camera::get_v_offset);
	ClassDB::bind_method({ "set_cull_mask", "mask" }, &Camera::set_cull_mask);
	ClassDB::bind_method({ "get_cull_mask" }, &Camera::get_cull_mask);
	ClassDB::bind_method({ "set_environment", "env" }, &Camera::set_environment);
	ClassDB::bind_method({ "get_environment" }, &Camera::get_environment);
	ClassDB::bind_method({ "set_keep_aspect_mode", "mode" }, &Camera::set_keep_aspect_mode);
	ClassDB::bind_method({ "get_keep_aspect_mode" }, &Camera::get_keep_aspect_mode);
	ClassDB::bind_method({ "set_doppler_tracking", "mode" }, &Camera::set_doppler_tracking);
	ClassDB::bind_method({ "get_doppler_tracking" }, &Camera::get_doppler_tracking);
	ClassDB::bind_method({ "get_frustum" }, &Camera::get_frustum);
	ClassDB::bind_method({ "get_camera_rid" }, &Camera::get_camera_rid);
	ClassDB::bind_method({ "set_cull_mask_bit", "layer", "enable" }, &Camera::set_cull_mask_bit);
	ClassDB::bind_method({ "get_cull_mask_bit", "layer" }, &Camera::get_cull_mask_bit);
	ClassDB::bind_method({ "hvk_set_is_xr_main_camera", "is_xr_camera" }, &Camera::hvk_set_is_xr_main_camera);
	ClassDB::bind_method({ "hvk_get_is_xr_main_camera" }, &Camera::hvk_get_is_xr_main_camera);
	ClassDB::bind_method({ "hvk_set_is_xr_sub_camera", "is_xr_camera" }, &Camera::hvk_set_is_xr_sub_camera);
	ClassDB::bind_method({ "hvk_get_is_xr_sub_camera" }, &Camera::hvk_get_is_xr_sub_camera);

	// The hint's words stand for 0 and 1 in the order of KeepAspect, so a new mode must go to the
	// same place in both.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "keep_aspect", PROPERTY_HINT_ENUM, "Keep Width,Keep Height", PROPERTY_USAGE_MARKED),
			"set_keep_aspect_mode", "get_keep_aspect_mode");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "cull_mask", PROPERTY_HINT_LAYERS_3D_RENDER), "set_cull_mask", "get_cull_mask");
	BIND_PROPERTY(
			PropertyInfo(Variant::OBJECT, "environment", PROPERTY_HINT_RESOURCE_TYPE, "Environment"), "set_environment", "get_environment");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "h_offset"), "set_h_offset", "get_h_offset");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "v_offset"), "set_v_offset", "get_v_offset");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "doppler_tracking", PROPERTY_HINT_ENUM, "Disabled,Idle,Physics"), "set_doppler_tracking",
			"get_doppler_tracking");
	// Reading it inside the tree tells who has the view, not what was wished; writing true outside
	// of it stores the wish until the camera enters a world.
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "current"), "set_current", "is_current");
	// The range repeats the limits of set_fov(), which refuses the rest; the hint itself only
	// guides the editor. The same goes for the size below.
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "fov", PROPERTY_HINT_RANGE, "1,179,0.1"), "set_fov", "get_fov");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "size", PROPERTY_HINT_RANGE, "0.1,16384,0.01"), "set_size", "get_size");
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR2, "frustum_offset"), "set_frustum_offset", "get_frustum_offset");
	// The names near and far differ from the znear and zfar of the methods, and it is the property
	// names that scenes store. The or_greater lets the editor go beyond 8192.
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "near", PROPERTY_HINT_EXP_RANGE, "0.01,8192,0.01,or_greater"), "set_znear", "get_znear");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "far", PROPERTY_HINT_EXP_RANGE, "0.1,8192,0.1,or_greater"), "set_zfar", "get_zfar");
	// It may be set before or after the values above: their setters store what they get in
	// whichever mode is active and send it again, so the final view is the same.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "projection", PROPERTY_HINT_ENUM, "Perspective,Orthogonal,Frustum"), "set_projection",
			"get_projection");

	// Scripts can use these values by name; the two notification numbers of the class aren't among
	// them.
	BIND_ENUM_CONSTANT(PROJECTION_PERSPECTIVE);
	BIND_ENUM_CONSTANT(PROJECTION_ORTHOGONAL);
	BIND_ENUM_CONSTANT(PROJECTION_FRUSTUM);
	BIND_ENUM_CONSTANT(KEEP_WIDTH);
	BIND_ENUM_CONSTANT(KEEP_HEIGHT);
	BIND_ENUM_CONSTANT(DOPPLER_TRACKING_DISABLED);
	BIND_ENUM_CONSTANT(DOPPLER_TRACKING_IDLE_STEP);
	BIND_ENUM_CONSTANT(DOPPLER_TRACKING_PHYSICS_STEP);
}
