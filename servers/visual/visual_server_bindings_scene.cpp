// Particles, cameras, viewports, environments, scenarios and instances for scripts.
#include "core/object/class_db.h"
#include "servers/visual/visual_server.h"

// Registers the server's 3D side with ClassDB for scripts: particle systems, cameras, viewports,
// environments, scenarios and instances, all handled as RIDs. The calls combine into one chain. An
// instance places a base, such as a particle system, in a scenario; a viewport is given a scenario
// and a camera and renders what that camera sees; an environment attached to the camera or the
// scenario sets the background and effects. Few binds here have defaults, so for most calls a
// script must pass the full argument list.
void VisualServer::_bind_scene_methods() {
	// A new particle system shows nothing by itself. Its RID has to become the base of an
	// instance, through instance_set_base or instance_create2 further down, and that instance
	// needs a scenario.
	ClassDB::bind_method({ "particles_create" }, &VisualServer::particles_create);
	ClassDB::bind_method({ "particles_set_emitting", "particles", "emitting" }, &VisualServer::particles_set_emitting);
	ClassDB::bind_method({ "particles_get_emitting", "particles" }, &VisualServer::particles_get_emitting);
	ClassDB::bind_method({ "particles_set_amount", "particles", "amount" }, &VisualServer::particles_set_amount);
	ClassDB::bind_method({ "particles_set_lifetime", "particles", "lifetime" }, &VisualServer::particles_set_lifetime);
	ClassDB::bind_method({ "particles_set_one_shot", "particles", "one_shot" }, &VisualServer::particles_set_one_shot);
	ClassDB::bind_method({ "particles_set_pre_process_time", "particles", "time" }, &VisualServer::particles_set_pre_process_time);
	ClassDB::bind_method({ "particles_set_explosiveness_ratio", "particles", "ratio" }, &VisualServer::particles_set_explosiveness_ratio);
	ClassDB::bind_method({ "particles_set_randomness_ratio", "particles", "ratio" }, &VisualServer::particles_set_randomness_ratio);
	// This box is supplied by the script, while particles_get_current_aabb below works one out
	// from the particles as they are at the time of the call.
	ClassDB::bind_method({ "particles_set_custom_aabb", "particles", "aabb" }, &VisualServer::particles_set_custom_aabb);
	ClassDB::bind_method({ "particles_set_speed_scale", "particles", "scale" }, &VisualServer::particles_set_speed_scale);
	ClassDB::bind_method(
			{ "particles_set_use_local_coordinates", "particles", "enable" }, &VisualServer::particles_set_use_local_coordinates);
	ClassDB::bind_method({ "particles_set_process_material", "particles", "material" }, &VisualServer::particles_set_process_material);
	ClassDB::bind_method({ "particles_set_fixed_fps", "particles", "fps" }, &VisualServer::particles_set_fixed_fps);
	ClassDB::bind_method({ "particles_set_fractional_delta", "particles", "enable" }, &VisualServer::particles_set_fractional_delta);
	ClassDB::bind_method({ "particles_is_inactive", "particles" }, &VisualServer::particles_is_inactive);
	ClassDB::bind_method({ "particles_request_process", "particles" }, &VisualServer::particles_request_process);
	ClassDB::bind_method({ "particles_restart", "particles" }, &VisualServer::particles_restart);
	ClassDB::bind_method({ "particles_set_draw_order", "particles", "order" }, &VisualServer::particles_set_draw_order);
	// Set the number of passes before giving them meshes, because the pass index in the next bind
	// counts from 0 and must stay below this number. With a count of 2, passes 0 and 1 can take a
	// mesh and pass 2 cannot.
	ClassDB::bind_method({ "particles_set_draw_passes", "particles", "count" }, &VisualServer::particles_set_draw_passes);
	ClassDB::bind_method({ "particles_set_draw_pass_mesh", "particles", "pass", "mesh" }, &VisualServer::particles_set_draw_pass_mesh);
	ClassDB::bind_method({ "particles_get_current_aabb", "particles" }, &VisualServer::particles_get_current_aabb);
	ClassDB::bind_method({ "particles_set_emission_transform", "particles", "transform" }, &VisualServer::particles_set_emission_transform);
	ClassDB::bind_method({ "camera_create" }, &VisualServer::camera_create);
	// Perspective, orthogonal and frustum are alternatives: each call replaces the camera's
	// projection, so the last one made counts. All three end in z_near and z_far, but the
	// arguments before them differ, with an angle in degrees here, a size in the orthogonal call,
	// and a size plus an offset in the frustum call.
	ClassDB::bind_method({ "camera_set_perspective", "camera", "fovy_degrees", "z_near", "z_far" }, &VisualServer::camera_set_perspective);
	ClassDB::bind_method({ "camera_set_orthogonal", "camera", "size", "z_near", "z_far" }, &VisualServer::camera_set_orthogonal);
	ClassDB::bind_method({ "camera_set_frustum", "camera", "size", "offset", "z_near", "z_far" }, &VisualServer::camera_set_frustum);
	ClassDB::bind_method({ "camera_set_transform", "camera", "transform" }, &VisualServer::camera_set_transform);
	ClassDB::bind_method({ "camera_set_cull_mask", "camera", "layers" }, &VisualServer::camera_set_cull_mask);
	// An environment set on the camera takes precedence over that of the scenario being drawn.
	ClassDB::bind_method({ "camera_set_environment", "camera", "env" }, &VisualServer::camera_set_environment);
	ClassDB::bind_method({ "camera_set_use_vertical_aspect", "camera", "enable" }, &VisualServer::camera_set_use_vertical_aspect);
	// The main and sub roles have separate setters, each with its own flag, and
	// hvk_if_xr_main_camera takes just the camera to ask about the main role. The label
	// "p_is_xr_camera" is the text scripts are shown, so its prefix is part of the exposed name.
	ClassDB::bind_method(
			{ "hvk_camera_set_is_xr_main_camera", "camera", "p_is_xr_camera" }, &VisualServer::hvk_camera_set_is_xr_main_camera);
	ClassDB::bind_method({ "hvk_camera_set_is_xr_sub_camera", "camera", "p_is_xr_camera" }, &VisualServer::hvk_camera_set_is_xr_sub_camera);
	ClassDB::bind_method({ "hvk_if_xr_main_camera", "camera" }, &VisualServer::hvk_if_xr_main_camera);
	ClassDB::bind_method({ "hvk_camera_set_extend_data", "camera", "fov", "basic", "origin" }, &VisualServer::hvk_camera_set_extend_data);

	ClassDB::bind_method({ "viewport_create" }, &VisualServer::viewport_create);
	// A viewport is set up piece by piece: it needs a size, must be made active, and must be given
	// a scenario and camera for 3D or a canvas for 2D before it has something to draw.
	ClassDB::bind_method({ "viewport_set_use_arvr", "viewport", "use_arvr" }, &VisualServer::viewport_set_use_arvr);
	ClassDB::bind_method({ "viewport_set_size", "viewport", "width", "height" }, &VisualServer::viewport_set_size);
	ClassDB::bind_method({ "viewport_set_active", "viewport", "active" }, &VisualServer::viewport_set_active);
	ClassDB::bind_method({ "viewport_set_parent_viewport", "viewport", "parent_viewport" }, &VisualServer::viewport_set_parent_viewport);
	// The defaults give rect an empty rectangle and screen the index 0, so passing the viewport
	// alone is enough. Rect2() has zero size and is not the screen's own rectangle; what an
	// omitted rect leads to is decided inside viewport_attach_to_screen. To choose another screen,
	// a script must also pass a rect.
	ClassDB::bind_method(
			{ "viewport_attach_to_screen", "viewport", "rect", "screen" }, &VisualServer::viewport_attach_to_screen, Rect2(), 0);
	ClassDB::bind_method(
			{ "viewport_set_render_direct_to_screen", "viewport", "enabled" }, &VisualServer::viewport_set_render_direct_to_screen);
	ClassDB::bind_method({ "viewport_detach", "viewport" }, &VisualServer::viewport_detach);
	ClassDB::bind_method({ "viewport_set_update_mode", "viewport", "update_mode" }, &VisualServer::viewport_set_update_mode);
	ClassDB::bind_method({ "viewport_set_vflip", "viewport", "enabled" }, &VisualServer::viewport_set_vflip);
	ClassDB::bind_method({ "viewport_set_clear_mode", "viewport", "clear_mode" }, &VisualServer::viewport_set_clear_mode);
	ClassDB::bind_method({ "viewport_get_texture", "viewport" }, &VisualServer::viewport_get_texture);
	ClassDB::bind_method({ "viewport_set_hide_scenario", "viewport", "hidden" }, &VisualServer::viewport_set_hide_scenario);
	ClassDB::bind_method({ "viewport_set_hide_canvas", "viewport", "hidden" }, &VisualServer::viewport_set_hide_canvas);
	ClassDB::bind_method({ "viewport_set_disable_environment", "viewport", "disabled" }, &VisualServer::viewport_set_disable_environment);
	ClassDB::bind_method({ "viewport_set_disable_3d", "viewport", "disabled" }, &VisualServer::viewport_set_disable_3d);
	ClassDB::bind_method({ "viewport_attach_camera", "viewport", "camera" }, &VisualServer::viewport_attach_camera);
	// The two XR attachments have their own calls beside viewport_attach_camera, all with the same
	// argument order, viewport first and camera second. Both arguments are RIDs, so swapping them
	// raises no type error.
	ClassDB::bind_method({ "hvk_viewport_attach_xr_main_camera", "viewport", "camera" }, &VisualServer::hvk_viewport_attach_xr_main_camera);
	ClassDB::bind_method({ "hvk_viewport_attach_xr_sub_camera", "viewport", "camera" }, &VisualServer::hvk_viewport_attach_xr_sub_camera);
	ClassDB::bind_method({ "viewport_set_scenario", "viewport", "scenario" }, &VisualServer::viewport_set_scenario);
	// Attaching links a canvas to one viewport, and the same canvas can be attached to several.
	// The transform and stacking calls below therefore take both RIDs: they set values for that
	// pair, and the canvas has to be attached to the viewport before they are used.
	ClassDB::bind_method({ "viewport_attach_canvas", "viewport", "canvas" }, &VisualServer::viewport_attach_canvas);
	ClassDB::bind_method({ "viewport_remove_canvas", "viewport", "canvas" }, &VisualServer::viewport_remove_canvas);
	ClassDB::bind_method({ "viewport_set_canvas_transform", "viewport", "canvas", "offset" }, &VisualServer::viewport_set_canvas_transform);
	ClassDB::bind_method(
			{ "viewport_set_transparent_background", "viewport", "enabled" }, &VisualServer::viewport_set_transparent_background);
	// This one takes no canvas, since it applies to the viewport as a whole, on top of the
	// transform set for each attached canvas.
	ClassDB::bind_method(
			{ "viewport_set_global_canvas_transform", "viewport", "transform" }, &VisualServer::viewport_set_global_canvas_transform);
	// Layer is the main sorting key and sublayer orders canvases that share a layer, so a canvas
	// at layer 1, sublayer 5 is still drawn below one at layer 2, sublayer 0.
	ClassDB::bind_method(
			{ "viewport_set_canvas_stacking", "viewport", "canvas", "layer", "sublayer" }, &VisualServer::viewport_set_canvas_stacking);
	ClassDB::bind_method({ "viewport_set_shadow_atlas_size", "viewport", "size" }, &VisualServer::viewport_set_shadow_atlas_size);
	// The shadow atlas is split into four quadrants, each with its own subdivision, so a full
	// setup takes one call for the size and one per quadrant, with indices 0 to 3.
	ClassDB::bind_method({ "viewport_set_shadow_atlas_quadrant_subdivision", "viewport", "quadrant", "subdivision" },
			&VisualServer::viewport_set_shadow_atlas_quadrant_subdivision);
	ClassDB::bind_method({ "viewport_set_msaa", "viewport", "msaa" }, &VisualServer::viewport_set_msaa);
	ClassDB::bind_method({ "viewport_set_use_fxaa", "viewport", "fxaa" }, &VisualServer::viewport_set_use_fxaa);
	ClassDB::bind_method({ "viewport_set_use_debanding", "viewport", "debanding" }, &VisualServer::viewport_set_use_debanding);
	ClassDB::bind_method({ "viewport_set_hdr", "viewport", "enabled" }, &VisualServer::viewport_set_hdr);
	ClassDB::bind_method({ "viewport_set_usage", "viewport", "usage" }, &VisualServer::viewport_set_usage);
	ClassDB::bind_method({ "viewport_get_render_info", "viewport", "info" }, &VisualServer::viewport_get_render_info);
	ClassDB::bind_method({ "viewport_set_debug_draw", "viewport", "draw" }, &VisualServer::viewport_set_debug_draw);

	ClassDB::bind_method({ "environment_create" }, &VisualServer::environment_create);
	ClassDB::bind_method({ "environment_set_background", "env", "bg" }, &VisualServer::environment_set_background);
	ClassDB::bind_method({ "environment_set_sky", "env", "sky" }, &VisualServer::environment_set_sky);
	ClassDB::bind_method({ "environment_set_sky_custom_fov", "env", "scale" }, &VisualServer::environment_set_sky_custom_fov);
	ClassDB::bind_method({ "environment_set_sky_orientation", "env", "orientation" }, &VisualServer::environment_set_sky_orientation);
	ClassDB::bind_method({ "environment_set_bg_color", "env", "color" }, &VisualServer::environment_set_bg_color);
	ClassDB::bind_method({ "environment_set_bg_energy", "env", "energy" }, &VisualServer::environment_set_bg_energy);
	ClassDB::bind_method({ "environment_set_canvas_max_layer", "env", "max_layer" }, &VisualServer::environment_set_canvas_max_layer);
	// The defaults 1.0 and 0.0 go to the last two arguments, energy and the sky share. A call with
	// env and color alone gives that color at energy 1.0 with nothing taken from the sky.
	ClassDB::bind_method({ "environment_set_ambient_light", "env", "color", "energy", "sky_contibution" },
			&VisualServer::environment_set_ambient_light, 1.0, 0.0);
	// Near and far blur are set separately but take the same six arguments in the same order, so a
	// script can reuse its argument layout for both.
	ClassDB::bind_method({ "environment_set_dof_blur_near", "env", "enable", "distance", "transition", "far_amount", "quality" },
			&VisualServer::environment_set_dof_blur_near);
	ClassDB::bind_method({ "environment_set_dof_blur_far", "env", "enable", "distance", "transition", "far_amount", "quality" },
			&VisualServer::environment_set_dof_blur_far);
	// All eleven arguments are required. The whole glow setup is sent in one call, so a script
	// that changes one value must keep the others and pass them again. The same holds for tonemap,
	// adjustment, ssr and ssao below.
	ClassDB::bind_method({ "environment_set_glow", "env", "enable", "level_flags", "intensity", "strength", "bloom_threshold", "blend_mode",
								 "hdr_bleed_threshold", "hdr_bleed_scale", "hdr_luminance_cap", "bicubic_upscale" },
			&VisualServer::environment_set_glow);
	ClassDB::bind_method({ "environment_set_tonemap", "env", "tone_mapper", "exposure", "white", "auto_exposure", "min_luminance",
								 "max_luminance", "auto_exp_speed", "auto_exp_grey" },
			&VisualServer::environment_set_tonemap);
	ClassDB::bind_method({ "environment_set_adjustment", "env", "enable", "brightness", "contrast", "saturation", "ramp" },
			&VisualServer::environment_set_adjustment);
	ClassDB::bind_method({ "environment_set_ssr", "env", "enable", "max_steps", "fade_in", "fade_out", "depth_tolerance", "roughness" },
			&VisualServer::environment_set_ssr);
	// Thirteen positional arguments, several of them plain numbers next to each other, such as
	// radius, intensity, radius2 and intensity2. Swapping two of those in a script raises no
	// error, so the label order here must match the C++ signature exactly.
	ClassDB::bind_method({ "environment_set_ssao", "env", "enable", "radius", "intensity", "radius2", "intensity2", "bias", "light_affect",
								 "ao_channel_affect", "color", "quality", "blur", "bilateral_sharpness" },
			&VisualServer::environment_set_ssao);
	// Fog is spread over three calls: this one has the general switch and the colors, while depth
	// and height fog each have an enable flag of their own in the next two binds.
	ClassDB::bind_method(
			{ "environment_set_fog", "env", "enable", "color", "sun_color", "sun_amount" }, &VisualServer::environment_set_fog);
	ClassDB::bind_method(
			{ "environment_set_fog_depth", "env", "enable", "depth_begin", "depth_end", "depth_curve", "transmit", "transmit_curve" },
			&VisualServer::environment_set_fog_depth);
	ClassDB::bind_method({ "environment_set_fog_height", "env", "enable", "min_height", "max_height", "height_curve" },
			&VisualServer::environment_set_fog_height);
	ClassDB::bind_method({ "scenario_create" }, &VisualServer::scenario_create);
	ClassDB::bind_method({ "scenario_set_debug", "scenario", "debug_mode" }, &VisualServer::scenario_set_debug);
	ClassDB::bind_method({ "scenario_set_environment", "scenario", "environment" }, &VisualServer::scenario_set_environment);
	ClassDB::bind_method(
			{ "scenario_set_reflection_atlas_size", "scenario", "size", "subdiv" }, &VisualServer::scenario_set_reflection_atlas_size);
	// The fallback is used when no environment has been set, so it does not override one given to
	// the scenario or the camera.
	ClassDB::bind_method(
			{ "scenario_set_fallback_environment", "scenario", "environment" }, &VisualServer::scenario_set_fallback_environment);

	// Creates an instance and sets its base and scenario in one step. With instance_create, the
	// same result takes instance_set_base and instance_set_scenario afterwards, and until both are
	// set the instance is not drawn.
	ClassDB::bind_method({ "instance_create2", "base", "scenario" }, &VisualServer::instance_create2);
	ClassDB::bind_method({ "instance_create" }, &VisualServer::instance_create);
	ClassDB::bind_method({ "instance_set_base", "instance", "base" }, &VisualServer::instance_set_base);
	ClassDB::bind_method({ "instance_set_scenario", "instance", "scenario" }, &VisualServer::instance_set_scenario);
	ClassDB::bind_method({ "instance_set_layer_mask", "instance", "mask" }, &VisualServer::instance_set_layer_mask);
	ClassDB::bind_method({ "instance_set_transform", "instance", "transform" }, &VisualServer::instance_set_transform);
	// Ties the instance to a script-side object by its id. The cull queries at the end report
	// these ids, so an instance meant to be found by them needs one attached first.
	ClassDB::bind_method({ "instance_attach_object_instance_id", "instance", "id" }, &VisualServer::instance_attach_object_instance_id);
	ClassDB::bind_method(
			{ "instance_set_blend_shape_weight", "instance", "shape", "weight" }, &VisualServer::instance_set_blend_shape_weight);
	ClassDB::bind_method(
			{ "instance_set_surface_material", "instance", "surface", "material" }, &VisualServer::instance_set_surface_material);
	ClassDB::bind_method({ "instance_set_visible", "instance", "visible" }, &VisualServer::instance_set_visible);
	// Two defaults cover lightmap_slice and lightmap_uv_rect. A slice of -1 lies outside the valid
	// layer indices, which start at 0, and so stands for no slice. The rectangle starts at (0, 0)
	// with size (1, 1), which is the whole lightmap in UV space; a lightmap packed in the top left
	// quarter would use Rect2(0, 0, 0.5, 0.5).
	ClassDB::bind_method({ "instance_set_use_lightmap", "instance", "lightmap_instance", "lightmap", "lightmap_slice", "lightmap_uv_rect" },
			&VisualServer::instance_set_use_lightmap, -1, Rect2(0, 0, 1, 1));
	ClassDB::bind_method({ "instance_set_custom_aabb", "instance", "aabb" }, &VisualServer::instance_set_custom_aabb);
	ClassDB::bind_method({ "instance_attach_skeleton", "instance", "skeleton" }, &VisualServer::instance_attach_skeleton);
	ClassDB::bind_method({ "instance_set_exterior", "instance", "enabled" }, &VisualServer::instance_set_exterior);
	// The margin enlarges the box used for culling, which helps when a material moves vertices
	// outside the mesh's own bounds.
	ClassDB::bind_method(
			{ "instance_set_extra_visibility_margin", "instance", "margin" }, &VisualServer::instance_set_extra_visibility_margin);
	ClassDB::bind_method({ "instance_geometry_set_flag", "instance", "flag", "enabled" }, &VisualServer::instance_geometry_set_flag);
	ClassDB::bind_method({ "instance_geometry_set_cast_shadows_setting", "instance", "shadow_casting_setting" },
			&VisualServer::instance_geometry_set_cast_shadows_setting);
	ClassDB::bind_method(
			{ "instance_geometry_set_material_override", "instance", "material" }, &VisualServer::instance_geometry_set_material_override);
	ClassDB::bind_method({ "instance_geometry_set_draw_range", "instance", "min", "max", "min_margin", "max_margin" },
			&VisualServer::instance_geometry_set_draw_range);
	ClassDB::bind_method({ "instance_geometry_set_as_instance_lod", "instance", "as_lod_of_instance" },
			&VisualServer::instance_geometry_set_as_instance_lod);
	// The three cull queries bind private wrapper methods rather than functions of the same name,
	// so a signature change has to be made in the wrapper as well. Scenario defaults to an empty
	// RID, which names no scenario, so a script looking for instances in a particular world should
	// pass that world's scenario.
	ClassDB::bind_method({ "instances_cull_aabb", "aabb", "scenario" }, &VisualServer::_instances_cull_aabb_bind, RID());
	ClassDB::bind_method({ "instances_cull_ray", "from", "to", "scenario" }, &VisualServer::_instances_cull_ray_bind, RID());
	ClassDB::bind_method({ "instances_cull_convex", "convex", "scenario" }, &VisualServer::_instances_cull_convex_bind, RID());
}
