// Canvases, the server as a whole and its one property for scripts.
#include "core/object/class_db.h"
#include "servers/visual/visual_server.h"

// Registers the server's 2D side with ClassDB so that scripts can call it by name, together with
// calls that concern the server as a whole. Each bind pairs a script name and its argument labels
// with a member function, and the values after the function pointer are defaults for the last
// arguments. Scripts hold canvases, items, lights and occluders as RIDs: a create call hands one
// out, the calls that work on the object take it first, and free_rid gives it up. The property at
// the end names two methods bound before it, so it has to stay below them.
void VisualServer::_bind_canvas_methods() {
	// The braces hold the script name, then one label per C++ parameter. Labels are matched by
	// position and do not steer values: if "item" and "mirroring" were swapped in the next bind,
	// the second value a script passes would still reach the second parameter. When a signature
	// changes, its list here must change too.
	ClassDB::bind_method({ "canvas_create" }, &VisualServer::canvas_create);
	ClassDB::bind_method({ "canvas_set_item_mirroring", "canvas", "item", "mirroring" }, &VisualServer::canvas_set_item_mirroring);
	ClassDB::bind_method({ "canvas_set_modulate", "canvas", "color" }, &VisualServer::canvas_set_modulate);
	ClassDB::bind_method({ "canvas_item_create" }, &VisualServer::canvas_item_create);
	// The parent may be another item or a canvas, so this is also the call that places a root item
	// on a canvas.
	ClassDB::bind_method({ "canvas_item_set_parent", "item", "parent" }, &VisualServer::canvas_item_set_parent);
	ClassDB::bind_method({ "canvas_item_set_visible", "item", "visible" }, &VisualServer::canvas_item_set_visible);
	ClassDB::bind_method({ "canvas_item_set_light_mask", "item", "mask" }, &VisualServer::canvas_item_set_light_mask);
	ClassDB::bind_method({ "canvas_item_set_transform", "item", "transform" }, &VisualServer::canvas_item_set_transform);
	ClassDB::bind_method({ "canvas_item_set_clip", "item", "clip" }, &VisualServer::canvas_item_set_clip);
	ClassDB::bind_method({ "canvas_item_set_distance_field_mode", "item", "enabled" }, &VisualServer::canvas_item_set_distance_field_mode);
	// The default for rect lets a script switch the custom rectangle off with two arguments, the
	// item and false.
	ClassDB::bind_method(
			{ "canvas_item_set_custom_rect", "item", "use_custom_rect", "rect" }, &VisualServer::canvas_item_set_custom_rect, Rect2());
	// Modulate carries down to child items, while self_modulate below tints the item alone.
	ClassDB::bind_method({ "canvas_item_set_modulate", "item", "color" }, &VisualServer::canvas_item_set_modulate);
	ClassDB::bind_method({ "canvas_item_set_self_modulate", "item", "color" }, &VisualServer::canvas_item_set_self_modulate);
	ClassDB::bind_method({ "canvas_item_set_draw_behind_parent", "item", "enabled" }, &VisualServer::canvas_item_set_draw_behind_parent);
	// Defaults fill from the right, so 1.0 belongs to width and false to antialiased. A call with
	// item, from, to and color draws at width 1.0 without antialiasing; adding 2.0 as a fifth
	// argument changes the width and leaves antialiased false.
	ClassDB::bind_method({ "canvas_item_add_line", "item", "from", "to", "color", "width", "antialiased" },
			&VisualServer::canvas_item_add_line, 1.0, false);
	ClassDB::bind_method({ "canvas_item_add_polyline", "item", "points", "colors", "width", "antialiased" },
			&VisualServer::canvas_item_add_polyline, 1.0, false);
	ClassDB::bind_method({ "canvas_item_add_rect", "item", "rect", "color" }, &VisualServer::canvas_item_add_rect);
	ClassDB::bind_method({ "canvas_item_add_circle", "item", "pos", "radius", "color" }, &VisualServer::canvas_item_add_circle);
	// Four defaults cover tile, modulate, transpose and normal_map. White multiplies each channel
	// by 1, so a texel of 0.5 stays 0.5, and the empty RID means no normal map. To pass a normal
	// map, a script must also spell out the three arguments before it.
	ClassDB::bind_method({ "canvas_item_add_texture_rect", "item", "rect", "texture", "tile", "modulate", "transpose", "normal_map" },
			&VisualServer::canvas_item_add_texture_rect, false, Color(1, 1, 1, 1), false, RID());
	// The fourth argument is a source rectangle here but the tile flag in the bind above, so the
	// two calls are not interchangeable. Because src_rect has no default, four arguments are the
	// minimum, and clip_uv is on unless a script turns it off.
	ClassDB::bind_method({ "canvas_item_add_texture_rect_region", "item", "rect", "texture", "src_rect", "modulate", "transpose",
								 "normal_map", "clip_uv" },
			&VisualServer::canvas_item_add_texture_rect_region, Color(1, 1, 1, 1), false, RID(), true);
	// The five defaults start at x_axis_mode, so a script must give the six arguments up to
	// bottomright and gets stretched edges with a drawn center. The two equal mode values are
	// separate defaults, one per axis; dropping one would shift the remaining four onto the wrong
	// parameters.
	ClassDB::bind_method({ "canvas_item_add_nine_patch", "item", "rect", "source", "texture", "topleft", "bottomright", "x_axis_mode",
								 "y_axis_mode", "draw_center", "modulate", "normal_map" },
			&VisualServer::canvas_item_add_nine_patch, NINE_PATCH_STRETCH, NINE_PATCH_STRETCH, true, Color(1, 1, 1, 1), RID());
	// The texture comes before the first default and so must be passed, even as an empty RID. The
	// polygon bind below differs: there uvs and texture can both be left out.
	ClassDB::bind_method({ "canvas_item_add_primitive", "item", "points", "colors", "uvs", "texture", "width", "normal_map" },
			&VisualServer::canvas_item_add_primitive, 1.0, RID());
	ClassDB::bind_method({ "canvas_item_add_polygon", "item", "points", "colors", "uvs", "texture", "normal_map", "antialiased" },
			&VisualServer::canvas_item_add_polygon, PoolVector2Array(), RID(), RID(), false);
	// Eight defaults run from uvs to antialiasing_use_indices, in parameter order: an empty array
	// each for uvs, bones and weights, then texture, count, normal_map and the two flags. Since
	// script arguments are positional, turning on antialiased, the eleventh, means writing out the
	// ten before it. A parameter added in the middle needs its own default in the same place.
	ClassDB::bind_method({ "canvas_item_add_triangle_array", "item", "indices", "points", "colors", "uvs", "bones", "weights", "texture",
								 "count", "normal_map", "antialiased", "antialiasing_use_indices" },
			&VisualServer::canvas_item_add_triangle_array, PoolVector2Array(), PoolIntArray(), PoolRealArray(), RID(), -1, RID(), false,
			false);
	// Transform2D() is the identity and white leaves colors as they are, so a call with item and
	// mesh alone adds the mesh unmoved and untinted.
	ClassDB::bind_method({ "canvas_item_add_mesh", "item", "mesh", "transform", "modulate", "texture", "normal_map" },
			&VisualServer::canvas_item_add_mesh, Transform2D(), Color(1, 1, 1, 1), RID(), RID());
	// The single default belongs to normal_map, so the texture is required. The particles bind
	// below has no default, and its callers must pass both.
	ClassDB::bind_method(
			{ "canvas_item_add_multimesh", "item", "mesh", "texture", "normal_map" }, &VisualServer::canvas_item_add_multimesh, RID());
	ClassDB::bind_method(
			{ "canvas_item_add_particles", "item", "particles", "texture", "normal_map" }, &VisualServer::canvas_item_add_particles);
	// Unlike canvas_item_set_transform, this adds a command to the item's draw list and affects
	// the commands added after it, so its place among the add calls matters.
	ClassDB::bind_method({ "canvas_item_add_set_transform", "item", "transform" }, &VisualServer::canvas_item_add_set_transform);
	ClassDB::bind_method({ "canvas_item_add_clip_ignore", "item", "ignore" }, &VisualServer::canvas_item_add_clip_ignore);
	ClassDB::bind_method({ "canvas_item_set_sort_children_by_y", "item", "enabled" }, &VisualServer::canvas_item_set_sort_children_by_y);
	ClassDB::bind_method({ "canvas_item_set_z_index", "item", "z_index" }, &VisualServer::canvas_item_set_z_index);
	ClassDB::bind_method(
			{ "canvas_item_set_z_as_relative_to_parent", "item", "enabled" }, &VisualServer::canvas_item_set_z_as_relative_to_parent);
	// No default for rect here, in contrast to canvas_item_set_custom_rect: a script must pass a
	// rectangle even when it disables the copy.
	ClassDB::bind_method(
			{ "canvas_item_set_copy_to_backbuffer", "item", "enabled", "rect" }, &VisualServer::canvas_item_set_copy_to_backbuffer);
	// Add calls pile up on the item until it is cleared, so a script that redraws an item clears
	// it first or the old drawing remains.
	ClassDB::bind_method({ "canvas_item_clear", "item" }, &VisualServer::canvas_item_clear);
	ClassDB::bind_method({ "canvas_item_set_draw_index", "item", "index" }, &VisualServer::canvas_item_set_draw_index);
	ClassDB::bind_method({ "canvas_item_set_material", "item", "material" }, &VisualServer::canvas_item_set_material);
	ClassDB::bind_method({ "canvas_item_set_use_parent_material", "item", "enabled" }, &VisualServer::canvas_item_set_use_parent_material);

	ClassDB::bind_method({ "canvas_light_create" }, &VisualServer::canvas_light_create);
	ClassDB::bind_method({ "canvas_light_attach_to_canvas", "light", "canvas" }, &VisualServer::canvas_light_attach_to_canvas);
	ClassDB::bind_method({ "canvas_light_set_enabled", "light", "enabled" }, &VisualServer::canvas_light_set_enabled);
	ClassDB::bind_method({ "canvas_light_set_scale", "light", "scale" }, &VisualServer::canvas_light_set_scale);
	ClassDB::bind_method({ "canvas_light_set_transform", "light", "transform" }, &VisualServer::canvas_light_set_transform);
	ClassDB::bind_method({ "canvas_light_set_texture", "light", "texture" }, &VisualServer::canvas_light_set_texture);
	ClassDB::bind_method({ "canvas_light_set_texture_offset", "light", "offset" }, &VisualServer::canvas_light_set_texture_offset);
	ClassDB::bind_method({ "canvas_light_set_color", "light", "color" }, &VisualServer::canvas_light_set_color);
	ClassDB::bind_method({ "canvas_light_set_height", "light", "height" }, &VisualServer::canvas_light_set_height);
	ClassDB::bind_method({ "canvas_light_set_energy", "light", "energy" }, &VisualServer::canvas_light_set_energy);
	// Both ends of the range go in one call, as with the layer range below, so a script that moves
	// one end must repeat the other.
	ClassDB::bind_method({ "canvas_light_set_z_range", "light", "min_z", "max_z" }, &VisualServer::canvas_light_set_z_range);
	ClassDB::bind_method(
			{ "canvas_light_set_layer_range", "light", "min_layer", "max_layer" }, &VisualServer::canvas_light_set_layer_range);
	ClassDB::bind_method({ "canvas_light_set_item_cull_mask", "light", "mask" }, &VisualServer::canvas_light_set_item_cull_mask);
	ClassDB::bind_method(
			{ "canvas_light_set_item_shadow_cull_mask", "light", "mask" }, &VisualServer::canvas_light_set_item_shadow_cull_mask);
	ClassDB::bind_method({ "canvas_light_set_mode", "light", "mode" }, &VisualServer::canvas_light_set_mode);
	ClassDB::bind_method({ "canvas_light_set_shadow_enabled", "light", "enabled" }, &VisualServer::canvas_light_set_shadow_enabled);
	ClassDB::bind_method({ "canvas_light_set_shadow_buffer_size", "light", "size" }, &VisualServer::canvas_light_set_shadow_buffer_size);
	ClassDB::bind_method(
			{ "canvas_light_set_shadow_gradient_length", "light", "length" }, &VisualServer::canvas_light_set_shadow_gradient_length);
	ClassDB::bind_method({ "canvas_light_set_shadow_filter", "light", "filter" }, &VisualServer::canvas_light_set_shadow_filter);
	ClassDB::bind_method({ "canvas_light_set_shadow_color", "light", "color" }, &VisualServer::canvas_light_set_shadow_color);
	ClassDB::bind_method({ "canvas_light_set_shadow_smooth", "light", "smooth" }, &VisualServer::canvas_light_set_shadow_smooth);
	ClassDB::bind_method({ "canvas_light_occluder_create" }, &VisualServer::canvas_light_occluder_create);
	ClassDB::bind_method(
			{ "canvas_light_occluder_attach_to_canvas", "occluder", "canvas" }, &VisualServer::canvas_light_occluder_attach_to_canvas);
	ClassDB::bind_method({ "canvas_light_occluder_set_enabled", "occluder", "enabled" }, &VisualServer::canvas_light_occluder_set_enabled);
	// An occluder and its polygon are separate objects. The occluder holds canvas, transform and
	// mask, the polygon holds the outline, and this call joins them, so one polygon can serve
	// several occluders.
	ClassDB::bind_method({ "canvas_light_occluder_set_polygon", "occluder", "polygon" }, &VisualServer::canvas_light_occluder_set_polygon);
	ClassDB::bind_method(
			{ "canvas_light_occluder_set_transform", "occluder", "transform" }, &VisualServer::canvas_light_occluder_set_transform);
	ClassDB::bind_method(
			{ "canvas_light_occluder_set_light_mask", "occluder", "mask" }, &VisualServer::canvas_light_occluder_set_light_mask);
	ClassDB::bind_method({ "canvas_occluder_polygon_create" }, &VisualServer::canvas_occluder_polygon_create);
	ClassDB::bind_method({ "canvas_occluder_polygon_set_shape", "occluder_polygon", "shape", "closed" },
			&VisualServer::canvas_occluder_polygon_set_shape);
	ClassDB::bind_method({ "canvas_occluder_polygon_set_shape_as_lines", "occluder_polygon", "shape" },
			&VisualServer::canvas_occluder_polygon_set_shape_as_lines);
	ClassDB::bind_method(
			{ "canvas_occluder_polygon_set_cull_mode", "occluder_polygon", "mode" }, &VisualServer::canvas_occluder_polygon_set_cull_mode);

	// Margins and images both use the order left, top, right, bottom, and neither has defaults, so
	// all four sides are set at once.
	ClassDB::bind_method({ "black_bars_set_margins", "left", "top", "right", "bottom" }, &VisualServer::black_bars_set_margins);
	ClassDB::bind_method({ "black_bars_set_images", "left", "top", "right", "bottom" }, &VisualServer::black_bars_set_images);
	// The script name differs from the C++ name because scripts already use free to delete an
	// Object. This one takes the RID of a server resource instead.
	ClassDB::bind_method({ "free_rid", "rid" }, &VisualServer::free);
	// With no default on userdata, a script must pass a value, such as null, even if its callback
	// has no use for one.
	ClassDB::bind_method({ "request_frame_drawn_callback", "where", "method", "userdata" }, &VisualServer::request_frame_drawn_callback);
	ClassDB::bind_method({ "has_changed" }, &VisualServer::has_changed);
	ClassDB::bind_method({ "init" }, &VisualServer::init);
	ClassDB::bind_method({ "finish" }, &VisualServer::finish);
	ClassDB::bind_method({ "get_render_info", "info" }, &VisualServer::get_render_info);
	ClassDB::bind_method({ "get_video_adapter_name" }, &VisualServer::get_video_adapter_name);
	ClassDB::bind_method({ "get_video_adapter_vendor" }, &VisualServer::get_video_adapter_vendor);
	ClassDB::bind_method({ "make_sphere_mesh", "latitudes", "longitudes", "radius" }, &VisualServer::make_sphere_mesh);
	ClassDB::bind_method({ "get_test_cube" }, &VisualServer::get_test_cube);
	ClassDB::bind_method({ "get_test_texture" }, &VisualServer::get_test_texture);
	ClassDB::bind_method({ "get_white_texture" }, &VisualServer::get_white_texture);
	// The lone default, true, goes to use_filter; image, color and scale must be given.
	ClassDB::bind_method({ "set_boot_image", "image", "color", "scale", "use_filter" }, &VisualServer::set_boot_image, true);
	ClassDB::bind_method({ "set_default_clear_color", "color" }, &VisualServer::set_default_clear_color);
	ClassDB::bind_method({ "set_shader_time_scale", "scale" }, &VisualServer::set_shader_time_scale);
	ClassDB::bind_method({ "has_feature", "feature" }, &VisualServer::has_feature);
	ClassDB::bind_method({ "has_os_feature", "feature" }, &VisualServer::has_os_feature);
	ClassDB::bind_method({ "set_debug_generate_wireframes", "generate" }, &VisualServer::set_debug_generate_wireframes);
	ClassDB::bind_method({ "is_render_loop_enabled" }, &VisualServer::is_render_loop_enabled);
	ClassDB::bind_method({ "set_render_loop_enabled", "enabled" }, &VisualServer::set_render_loop_enabled);

	// The setter and getter are given as strings that ClassDB looks up among the methods already
	// bound. Renaming either bind above without changing the string here still compiles, but
	// breaks the property.
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "render_loop_enabled"), "set_render_loop_enabled", "is_render_loop_enabled");
}
