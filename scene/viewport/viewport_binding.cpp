/*
 * Makes the viewport known to the class registry: methods first, then the properties built on
 * them, the signals, and the enum constants. Methods, properties and signals are tied together by
 * strings alone, so a name that is changed in one place has to be changed in the others as well.
 * The enum properties also depend on the order of the values in the header, because their labels
 * are matched by position. One hook adjusts a property's description to the renderer that is
 * running. The classes included here are only forward-declared in the header, yet they appear in
 * the signatures that are bound.
 */
#include "core/input/input_event.h"
#include "core/object/class_db.h"
#include "scene/3d/camera.h"
#include "scene/gui/controls/control.h"
#include "scene/textures/viewport_texture.h"
#include "scene/viewport/viewport.h"
#include "scene/worlds/world.h"
#include "scene/worlds/world_2d.h"
#include "servers/visual/visual_server.h"

// Alters only the description that is handed in, one property at a time. The member `hdr` and its
// bound setter are untouched, so a script can still call `set_hdr` while the editor leaves the
// property out.
void Viewport::validate_property_info(PropertyInfo &r_property) const {
	// A tool may run without a rendering server. The pointer is therefore tested before it is
	// asked anything, and without a server the description stays as it was registered.
	const VisualServer *server = VisualServer::get_singleton();
	if (r_property.name == "hdr" && server && server->is_low_feature_renderer()) {
		// Assigned, not added with `|=`: the flags that the property was registered with have to
		// go, or the editor would go on showing it.
		r_property.usage = PROPERTY_USAGE_NOEDITOR | PROPERTY_USAGE_ENGINE_INTERNAL;
	}
}

// Being a static member, it can take the addresses of private methods such as `_vp_input`. Methods
// come before properties here because a property names its setter and getter by the strings given
// to `bind_method`: "arvr" is served by "set_use_arvr" and "use_arvr".
void Viewport::_bind_methods() {
	// The first string in the braces is the name of the method, the others are the names of its
	// arguments. `set_shadow_atlas_quadrant_subdiv`, for one, takes "quadrant" and then "subdiv".
	ClassDB::bind_method({ "set_use_arvr", "use" }, &Viewport::set_use_arvr);
	ClassDB::bind_method({ "use_arvr" }, &Viewport::use_arvr);
	ClassDB::bind_method({ "set_size", "size" }, &Viewport::set_size);
	ClassDB::bind_method({ "get_size" }, &Viewport::get_size);
	ClassDB::bind_method({ "set_size_override_stretch", "enabled" }, &Viewport::set_size_override_stretch);
	ClassDB::bind_method({ "is_size_override_stretch_enabled" }, &Viewport::is_size_override_stretch_enabled);
	ClassDB::bind_method({ "set_use_own_world", "enable" }, &Viewport::set_use_own_world);
	ClassDB::bind_method({ "is_using_own_world" }, &Viewport::is_using_own_world);
	ClassDB::bind_method({ "set_world", "world" }, &Viewport::set_world);
	ClassDB::bind_method({ "get_world" }, &Viewport::get_world);
	ClassDB::bind_method({ "set_world_2d", "world_2d" }, &Viewport::set_world_2d);
	ClassDB::bind_method({ "get_world_2d" }, &Viewport::get_world_2d);
	ClassDB::bind_method({ "set_transparent_background", "enable" }, &Viewport::set_transparent_background);
	ClassDB::bind_method({ "has_transparent_background" }, &Viewport::has_transparent_background);
	ClassDB::bind_method({ "set_handle_input_locally", "enable" }, &Viewport::set_handle_input_locally);
	ClassDB::bind_method({ "is_handling_input_locally" }, &Viewport::is_handling_input_locally);
	ClassDB::bind_method({ "set_msaa", "msaa" }, &Viewport::set_msaa);
	ClassDB::bind_method({ "get_msaa" }, &Viewport::get_msaa);
	ClassDB::bind_method({ "set_use_fxaa", "enable" }, &Viewport::set_use_fxaa);
	ClassDB::bind_method({ "get_use_fxaa" }, &Viewport::get_use_fxaa);
	ClassDB::bind_method({ "set_use_debanding", "enable" }, &Viewport::set_use_debanding);
	ClassDB::bind_method({ "get_use_debanding" }, &Viewport::get_use_debanding);
	ClassDB::bind_method({ "set_hdr", "enable" }, &Viewport::set_hdr);
	ClassDB::bind_method({ "get_hdr" }, &Viewport::get_hdr);
	ClassDB::bind_method({ "set_disable_3d", "disable" }, &Viewport::set_disable_3d);
	ClassDB::bind_method({ "is_3d_disabled" }, &Viewport::is_3d_disabled);
	ClassDB::bind_method({ "set_keep_3d_linear", "keep_3d_linear" }, &Viewport::set_keep_3d_linear);
	ClassDB::bind_method({ "get_keep_3d_linear" }, &Viewport::get_keep_3d_linear);
	ClassDB::bind_method({ "set_usage", "usage" }, &Viewport::set_usage);
	ClassDB::bind_method({ "get_usage" }, &Viewport::get_usage);
	ClassDB::bind_method({ "set_use_render_direct_to_screen", "enable" }, &Viewport::set_use_render_direct_to_screen);
	ClassDB::bind_method({ "is_using_render_direct_to_screen" }, &Viewport::is_using_render_direct_to_screen);
	ClassDB::bind_method({ "set_debug_draw", "debug_draw" }, &Viewport::set_debug_draw);
	ClassDB::bind_method({ "get_debug_draw" }, &Viewport::get_debug_draw);
	ClassDB::bind_method({ "set_vflip", "enable" }, &Viewport::set_vflip);
	ClassDB::bind_method({ "get_vflip" }, &Viewport::get_vflip);
	ClassDB::bind_method({ "set_clear_mode", "mode" }, &Viewport::set_clear_mode);
	ClassDB::bind_method({ "get_clear_mode" }, &Viewport::get_clear_mode);
	ClassDB::bind_method({ "set_update_mode", "mode" }, &Viewport::set_update_mode);
	ClassDB::bind_method({ "get_update_mode" }, &Viewport::get_update_mode);
	ClassDB::bind_method({ "set_as_audio_listener_2d", "enable" }, &Viewport::set_as_audio_listener_2d);
	ClassDB::bind_method({ "is_audio_listener_2d" }, &Viewport::is_audio_listener_2d);
	ClassDB::bind_method({ "set_as_audio_listener", "enable" }, &Viewport::set_as_audio_listener);
	ClassDB::bind_method({ "is_audio_listener" }, &Viewport::is_audio_listener);
	ClassDB::bind_method({ "set_physics_object_picking", "enable" }, &Viewport::set_physics_object_picking);
	ClassDB::bind_method({ "get_physics_object_picking" }, &Viewport::get_physics_object_picking);
	ClassDB::bind_method({ "set_disable_input", "disable" }, &Viewport::set_disable_input);
	ClassDB::bind_method({ "is_input_disabled" }, &Viewport::is_input_disabled);
	ClassDB::bind_method({ "set_snap_controls_to_pixels", "enabled" }, &Viewport::set_snap_controls_to_pixels);
	ClassDB::bind_method({ "is_snap_controls_to_pixels_enabled" }, &Viewport::is_snap_controls_to_pixels_enabled);
	ClassDB::bind_method({ "set_shadow_atlas_size", "size" }, &Viewport::set_shadow_atlas_size);
	ClassDB::bind_method({ "get_shadow_atlas_size" }, &Viewport::get_shadow_atlas_size);
	ClassDB::bind_method({ "set_shadow_atlas_quadrant_subdiv", "quadrant", "subdiv" }, &Viewport::set_shadow_atlas_quadrant_subdiv);
	ClassDB::bind_method({ "get_shadow_atlas_quadrant_subdiv", "quadrant" }, &Viewport::get_shadow_atlas_quadrant_subdiv);
	ClassDB::bind_method({ "set_canvas_transform", "xform" }, &Viewport::set_canvas_transform);
	ClassDB::bind_method({ "get_canvas_transform" }, &Viewport::get_canvas_transform);
	ClassDB::bind_method({ "set_global_canvas_transform", "xform" }, &Viewport::set_global_canvas_transform);
	ClassDB::bind_method({ "get_global_canvas_transform" }, &Viewport::get_global_canvas_transform);

	// From here on come methods that no property uses: results that are worked out, actions, and
	// entry points that are called by name. `find_world` and `find_world_2d` are separate from
	// `get_world` and `get_world_2d`, which are the ones the properties read.
	ClassDB::bind_method({ "get_final_transform" }, &Viewport::get_final_transform);
	ClassDB::bind_method({ "find_world_2d" }, &Viewport::find_world_2d);
	ClassDB::bind_method({ "find_world" }, &Viewport::find_world);
	ClassDB::bind_method({ "get_visible_rect" }, &Viewport::get_visible_rect);
	// The tree's entry points for events. They aren't interchangeable with `input` and
	// `unhandled_input` further down, which expect events that are already in the viewport's own
	// coordinates.
	ClassDB::bind_method({ "_vp_input" }, &Viewport::_vp_input);
	ClassDB::bind_method({ "_vp_input_text", "text" }, &Viewport::_vp_input_text);
	ClassDB::bind_method({ "_vp_unhandled_input" }, &Viewport::_vp_unhandled_input);
	// A method pointer doesn't carry C++ default arguments, so they are repeated here and must be
	// kept equal to those in the header. They fill the last parameters: a call with `true` alone
	// arrives as (true, (-1, -1), (0, 0)). As one call sets three things, there is no property for
	// the override, only for its stretching.
	ClassDB::bind_method({ "set_size_override", "enable", "size", "margin" }, &Viewport::set_size_override, Vector2(-1, -1), Vector2());
	ClassDB::bind_method({ "get_size_override" }, &Viewport::get_size_override);
	ClassDB::bind_method({ "is_size_override_enabled" }, &Viewport::is_size_override_enabled);
	ClassDB::bind_method({ "get_render_info", "info" }, &Viewport::get_render_info);
	ClassDB::bind_method({ "get_texture" }, &Viewport::get_texture);
	ClassDB::bind_method({ "get_viewport_rid" }, &Viewport::get_viewport_rid);
	ClassDB::bind_method({ "input", "local_event" }, &Viewport::input);
	ClassDB::bind_method({ "unhandled_input", "local_event" }, &Viewport::unhandled_input);
	ClassDB::bind_method({ "update_worlds" }, &Viewport::update_worlds);
	ClassDB::bind_method({ "get_camera" }, &Viewport::get_camera);
	// Its getter isn't bound, so a script can set the rectangle but can't read it back.
	ClassDB::bind_method({ "set_attach_to_screen_rect", "rect" }, &Viewport::set_attach_to_screen_rect);
	ClassDB::bind_method({ "get_mouse_position" }, &Viewport::get_mouse_position);
	ClassDB::bind_method({ "warp_mouse", "to_position" }, &Viewport::warp_mouse);
	ClassDB::bind_method({ "gui_has_modal_stack" }, &Viewport::gui_has_modal_stack);
	ClassDB::bind_method({ "gui_get_drag_data" }, &Viewport::gui_get_drag_data);
	ClassDB::bind_method({ "gui_is_dragging" }, &Viewport::gui_is_dragging);
	ClassDB::bind_method({ "get_modal_stack_top" }, &Viewport::get_modal_stack_top);
	// This and the next three are private, but the message queue and signals find them by these
	// strings. The compiler doesn't compare the strings with those used by the callers, so a
	// mismatch would show only when the call is made.
	ClassDB::bind_method({ "_gui_show_tooltip" }, &Viewport::_gui_show_tooltip);
	ClassDB::bind_method({ "_gui_remove_focus" }, &Viewport::_gui_remove_focus);
	ClassDB::bind_method({ "_post_gui_grab_click_focus" }, &Viewport::_post_gui_grab_click_focus);
	ClassDB::bind_method({ "_subwindow_visibility_changed" }, &Viewport::_subwindow_visibility_changed);
	ClassDB::bind_method({ "set_input_as_handled" }, &Viewport::set_input_as_handled);
	ClassDB::bind_method({ "is_input_handled" }, &Viewport::is_input_handled);
	ClassDB::bind_method({ "_own_world_changed" }, &Viewport::_own_world_changed);
	// No default is given for "ignore_paused", so a call by name has to pass it.
	ClassDB::bind_method({ "_process_picking", "ignore_paused" }, &Viewport::_process_picking);

	// The properties up to the first group stand at the top of the list, under no heading.
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "arvr"), "set_use_arvr", "use_arvr");
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR2, "size"), "set_size", "get_size");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "size_override_stretch"), "set_size_override_stretch", "is_size_override_stretch_enabled");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "own_world"), "set_use_own_world", "is_using_own_world");
	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "world", PROPERTY_HINT_RESOURCE_TYPE, "World"), "set_world", "get_world");
	// The last argument is the usage. With 0 no flag is set, so the property is neither shown in
	// the editor nor stored with a scene, but scripts can still use it by name.
	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "world_2d", PROPERTY_HINT_RESOURCE_TYPE, "World2D", 0), "set_world_2d", "get_world_2d");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "transparent_bg"), "set_transparent_background", "has_transparent_background");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "handle_input_locally"), "set_handle_input_locally", "is_handling_input_locally");
	// An empty prefix takes in every property up to the next group and leaves the names as they
	// are.
	BIND_GROUP("Rendering", "");
	// A label's position is the value that is set: "4x" is the third, so it gives 2, which is
	// `MSAA_4X`. The last two labels stand for 5 and 6, `MSAA_EXT_2X` and `MSAA_EXT_4X`. Inserting
	// a value in the enum without a label at the same place would shift all that follow.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "msaa", PROPERTY_HINT_ENUM, "Disabled,2x,4x,8x,16x,AndroidVR 2x,AndroidVR 4x"), "set_msaa",
			"get_msaa");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "fxaa"), "set_use_fxaa", "get_use_fxaa");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "debanding"), "set_use_debanding", "get_use_debanding");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "hdr"), "set_hdr", "get_hdr");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "disable_3d"), "set_disable_3d", "is_3d_disabled");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "keep_3d_linear"), "set_keep_3d_linear", "get_keep_3d_linear");
	// The default, `USAGE_3D`, is 2 and so shows as the third label, "3D".
	BIND_PROPERTY(PropertyInfo(Variant::INT, "usage", PROPERTY_HINT_ENUM, "2D,2D No-Sampling,3D,3D No-Effects"), "set_usage", "get_usage");
	BIND_PROPERTY(
			PropertyInfo(Variant::BOOL, "render_direct_to_screen"), "set_use_render_direct_to_screen", "is_using_render_direct_to_screen");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "debug_draw", PROPERTY_HINT_ENUM, "Disabled,Unshaded,Overdraw,Wireframe"), "set_debug_draw",
			"get_debug_draw");
	// The prefix is cut from the names on display and decides what belongs to the group, so a
	// property added here has to begin with it.
	BIND_GROUP("Render Target", "render_target_");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "render_target_v_flip"), "set_vflip", "get_vflip");
	// "Next Frame" is `CLEAR_MODE_ONLY_NEXT_FRAME`, 2.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "render_target_clear_mode", PROPERTY_HINT_ENUM, "Always,Never,Next Frame"), "set_clear_mode",
			"get_clear_mode");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "render_target_update_mode", PROPERTY_HINT_ENUM, "Disabled,Once,When Visible,Always"),
			"set_update_mode", "get_update_mode");
	BIND_GROUP("Audio Listener", "audio_listener_");
	// The 2D property goes with the methods ending in `_2d`; the 3D one below goes with those that
	// have no suffix.
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "audio_listener_enable_2d"), "set_as_audio_listener_2d", "is_audio_listener_2d");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "audio_listener_enable_3d"), "set_as_audio_listener", "is_audio_listener");
	BIND_GROUP("Physics", "physics_");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "physics_object_picking"), "set_physics_object_picking", "get_physics_object_picking");
	BIND_GROUP("GUI", "gui_");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "gui_disable_input"), "set_disable_input", "is_input_disabled");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "gui_snap_controls_to_pixels"), "set_snap_controls_to_pixels",
			"is_snap_controls_to_pixels_enabled");
	BIND_GROUP("Shadow Atlas", "shadow_atlas_");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "shadow_atlas_size"), "set_shadow_atlas_size", "get_shadow_atlas_size");
	// Four properties share one setter and getter, which get `i` as their first argument. Choosing
	// "16 Shadows" for `shadow_atlas_quad_2` calls the setter with 2 and 3, and 3 is
	// `SHADOW_ATLAS_QUADRANT_SUBDIV_16`. The bound must match the length of the array
	// `shadow_atlas_quadrant_subdiv`.
	for (int i = 0; i < 4; ++i) {
		BIND_PROPERTY(PropertyInfo(Variant::INT, "shadow_atlas_quad_" + itos(i), PROPERTY_HINT_ENUM,
							  "Disabled,1 Shadow,4 Shadows,16 Shadows,64 Shadows,256 Shadows,1024 Shadows"),
				"set_shadow_atlas_quadrant_subdiv", "get_shadow_atlas_quadrant_subdiv", i);
	}
	// The empty hint is written out only to reach the usage, which is 0 as for `world_2d`. The
	// names lack the prefix of the group above, so these two don't belong to the shadow atlas.
	BIND_PROPERTY(PropertyInfo(Variant::TRANSFORM2D, "canvas_transform", PROPERTY_HINT_NONE, "", 0), "set_canvas_transform",
			"get_canvas_transform");
	BIND_PROPERTY(PropertyInfo(Variant::TRANSFORM2D, "global_canvas_transform", PROPERTY_HINT_NONE, "", 0), "set_global_canvas_transform",
			"get_global_canvas_transform");

	// Carries no size; a receiver has to ask the viewport for it.
	BIND_SIGNAL(MethodInfo("size_changed"));
	// Passes on a control, under the argument name "node".
	BIND_SIGNAL(MethodInfo("gui_focus_changed", PropertyInfo(Variant::OBJECT, "node", PROPERTY_HINT_RESOURCE_TYPE, "Control")));

	// Each constant takes its value from the enum itself, so the order of these lines doesn't
	// matter, unlike that of the labels above.
	BIND_ENUM_CONSTANT(UPDATE_DISABLED);
	BIND_ENUM_CONSTANT(UPDATE_ONCE);
	BIND_ENUM_CONSTANT(UPDATE_WHEN_VISIBLE);
	BIND_ENUM_CONSTANT(UPDATE_ALWAYS);

	BIND_ENUM_CONSTANT(SHADOW_ATLAS_QUADRANT_SUBDIV_DISABLED);
	BIND_ENUM_CONSTANT(SHADOW_ATLAS_QUADRANT_SUBDIV_1);
	BIND_ENUM_CONSTANT(SHADOW_ATLAS_QUADRANT_SUBDIV_4);
	BIND_ENUM_CONSTANT(SHADOW_ATLAS_QUADRANT_SUBDIV_16);
	BIND_ENUM_CONSTANT(SHADOW_ATLAS_QUADRANT_SUBDIV_64);
	BIND_ENUM_CONSTANT(SHADOW_ATLAS_QUADRANT_SUBDIV_256);
	BIND_ENUM_CONSTANT(SHADOW_ATLAS_QUADRANT_SUBDIV_1024);
	// The number of settings, 7, and not a setting: the labels of the quadrants end at 6.
	BIND_ENUM_CONSTANT(SHADOW_ATLAS_QUADRANT_SUBDIV_MAX);

	BIND_ENUM_CONSTANT(RENDER_INFO_OBJECTS_IN_FRAME);
	BIND_ENUM_CONSTANT(RENDER_INFO_VERTICES_IN_FRAME);
	// This is 3, since the enum leaves out 2. A script that counts from 0 up to `RENDER_INFO_MAX`,
	// which is 9, therefore meets one number without a name.
	BIND_ENUM_CONSTANT(RENDER_INFO_MATERIAL_CHANGES_IN_FRAME);
	BIND_ENUM_CONSTANT(RENDER_INFO_SHADER_CHANGES_IN_FRAME);
	BIND_ENUM_CONSTANT(RENDER_INFO_SURFACE_CHANGES_IN_FRAME);
	BIND_ENUM_CONSTANT(RENDER_INFO_DRAW_CALLS_IN_FRAME);
	BIND_ENUM_CONSTANT(RENDER_INFO_2D_ITEMS_IN_FRAME);
	BIND_ENUM_CONSTANT(RENDER_INFO_2D_DRAW_CALLS_IN_FRAME);
	BIND_ENUM_CONSTANT(RENDER_INFO_MAX);

	BIND_ENUM_CONSTANT(DEBUG_DRAW_DISABLED);
	BIND_ENUM_CONSTANT(DEBUG_DRAW_UNSHADED);
	BIND_ENUM_CONSTANT(DEBUG_DRAW_OVERDRAW);
	BIND_ENUM_CONSTANT(DEBUG_DRAW_WIREFRAME);

	// The property offers two more values than are bound here. When one of them is chosen, a
	// script reads a plain 5 or 6 from `get_msaa`.
	BIND_ENUM_CONSTANT(MSAA_DISABLED);
	BIND_ENUM_CONSTANT(MSAA_2X);
	BIND_ENUM_CONSTANT(MSAA_4X);
	BIND_ENUM_CONSTANT(MSAA_8X);
	BIND_ENUM_CONSTANT(MSAA_16X);

	BIND_ENUM_CONSTANT(USAGE_2D);
	BIND_ENUM_CONSTANT(USAGE_2D_NO_SAMPLING);
	BIND_ENUM_CONSTANT(USAGE_3D);
	BIND_ENUM_CONSTANT(USAGE_3D_NO_EFFECTS);

	BIND_ENUM_CONSTANT(CLEAR_MODE_ALWAYS);
	BIND_ENUM_CONSTANT(CLEAR_MODE_NEVER);
	BIND_ENUM_CONSTANT(CLEAR_MODE_ONLY_NEXT_FRAME);
}
