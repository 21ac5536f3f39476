/*
 * Registers the methods, properties, signals and constants of the class under the names by which
 * scripts, scenes, the editor and deferred calls reach them. Properties name their setters and
 * getters as text, so the methods are bound first and a new name has to be changed in both places.
 * Default arguments are given here a second time and have to agree with the header.
 */
#include "core/input/input_event.h"
#include "core/object/class_db.h"
#include "scene/2d/canvas_item.h"
#include "scene/fonts/font.h"
#include "scene/gui/styles/style_box.h"
#include "scene/materials/material.h"
#include "scene/meshes/mesh.h"
#include "scene/meshes/multimesh.h"
#include "scene/worlds/world_2d.h"

void CanvasItem::_bind_methods() {
	const Color white(1, 1, 1);
	// An empty Variant, which becomes a null reference where a texture or normal map is left out.
	const Variant none;

	// These two are bound for the engine itself: the tree calls the first by name for a whole
	// group, the message queue the second. Without them the draw order and redraws would stop
	// working.
	ClassDB::bind_method({ "_toplevel_raise_self" }, &CanvasItem::_toplevel_raise_self);
	ClassDB::bind_method({ "_update_callback" }, &CanvasItem::_update_callback);
	ClassDB::bind_method({ "get_canvas_item" }, &CanvasItem::get_canvas_item);
	ClassDB::bind_method({ "set_visible", "visible" }, &CanvasItem::set_visible);
	ClassDB::bind_method({ "is_visible" }, &CanvasItem::is_visible);
	ClassDB::bind_method({ "is_visible_in_tree" }, &CanvasItem::is_visible_in_tree);
	// Unlike `set_visible`, this doesn't ask the function switch, from scripts either.
	ClassDB::bind_method({ "show" }, &CanvasItem::show);
	ClassDB::bind_method({ "hide" }, &CanvasItem::hide);
	ClassDB::bind_method({ "update" }, &CanvasItem::update);
	ClassDB::bind_method({ "set_as_toplevel", "enable" }, &CanvasItem::set_as_toplevel);
	ClassDB::bind_method({ "is_set_as_toplevel" }, &CanvasItem::is_set_as_toplevel);
	ClassDB::bind_method({ "set_light_mask", "light_mask" }, &CanvasItem::set_light_mask);
	ClassDB::bind_method({ "get_light_mask" }, &CanvasItem::get_light_mask);
	ClassDB::bind_method({ "set_modulate", "modulate" }, &CanvasItem::set_modulate);
	ClassDB::bind_method({ "get_modulate" }, &CanvasItem::get_modulate);
	ClassDB::bind_method({ "set_self_modulate", "self_modulate" }, &CanvasItem::set_self_modulate);
	ClassDB::bind_method({ "get_self_modulate" }, &CanvasItem::get_self_modulate);
	ClassDB::bind_method({ "set_draw_behind_parent", "enable" }, &CanvasItem::set_draw_behind_parent);
	ClassDB::bind_method({ "is_draw_behind_parent_enabled" }, &CanvasItem::is_draw_behind_parent_enabled);
	ClassDB::bind_method({ "_set_on_top", "on_top" }, &CanvasItem::_set_on_top);
	ClassDB::bind_method({ "_is_on_top" }, &CanvasItem::_is_on_top);

	// A method pointer carries no C++ defaults, so they follow it. They belong to the last
	// parameters, in order: here 1.0 is the width and false is `antialiased`.
	ClassDB::bind_method({ "draw_line", "from", "to", "color", "width", "antialiased" }, &CanvasItem::draw_line, 1.0, false);
	ClassDB::bind_method({ "draw_polyline", "points", "color", "width", "antialiased" }, &CanvasItem::draw_polyline, 1.0, false);
	ClassDB::bind_method(
			{ "draw_polyline_colors", "points", "colors", "width", "antialiased" }, &CanvasItem::draw_polyline_colors, 1.0, false);
	// The first six arguments are required, the number of points among them; only the width and
	// smoothing can be left out.
	ClassDB::bind_method({ "draw_arc", "center", "radius", "start_angle", "end_angle", "point_count", "color", "width", "antialiased" },
			&CanvasItem::draw_arc, 1.0, false);
	ClassDB::bind_method({ "draw_multiline", "points", "color", "width", "antialiased" }, &CanvasItem::draw_multiline, 1.0, false);
	ClassDB::bind_method(
			{ "draw_multiline_colors", "points", "colors", "width", "antialiased" }, &CanvasItem::draw_multiline_colors, 1.0, false);
	// Three defaults, so a call with only a rectangle and a colour fills it. The width matters
	// once `filled` is false.
	ClassDB::bind_method({ "draw_rect", "rect", "color", "filled", "width", "antialiased" }, &CanvasItem::draw_rect, true, 1.0, false);
	ClassDB::bind_method({ "draw_circle", "position", "radius", "color" }, &CanvasItem::draw_circle);
	ClassDB::bind_method({ "draw_texture", "texture", "position", "modulate", "normal_map" }, &CanvasItem::draw_texture, white, none);
	// `tile` has no default; the three values are for `modulate`, `transpose` and `normal_map`.
	ClassDB::bind_method({ "draw_texture_rect", "texture", "rect", "tile", "modulate", "transpose", "normal_map" },
			&CanvasItem::draw_texture_rect, white, false, none);
	ClassDB::bind_method({ "draw_texture_rect_region", "texture", "rect", "src_rect", "modulate", "transpose", "normal_map", "clip_uv" },
			&CanvasItem::draw_texture_rect_region, white, false, none, true);
	ClassDB::bind_method({ "draw_style_box", "style_box", "rect" }, &CanvasItem::draw_style_box);
	// The texture coordinates must be given here, if only as an empty array, while the two polygon
	// methods below can do without.
	ClassDB::bind_method({ "draw_primitive", "points", "colors", "uvs", "texture", "width", "normal_map" }, &CanvasItem::draw_primitive,
			none, 1.0, none);
	// The empty array has the type that scripts use for a list of points; it stands for no texture
	// coordinates.
	ClassDB::bind_method({ "draw_polygon", "points", "colors", "uvs", "texture", "normal_map", "antialiased" }, &CanvasItem::draw_polygon,
			PoolVector2Array(), none, none, false);
	ClassDB::bind_method({ "draw_colored_polygon", "points", "color", "uvs", "texture", "normal_map", "antialiased" },
			&CanvasItem::draw_colored_polygon, PoolVector2Array(), none, none, false);
	// The -1 means that the text isn't clipped. A width of 0 is a real limit, so it can't serve as
	// the default.
	ClassDB::bind_method({ "draw_string", "font", "position", "text", "modulate", "clip_w" }, &CanvasItem::draw_string, white, -1);
	// The result lets a script set text by itself: if a character at x = 10 returns 8, the next
	// one belongs at x = 18.
	ClassDB::bind_method({ "draw_char", "font", "position", "char", "next", "modulate" }, &CanvasItem::draw_char, white);
	// The texture has to be passed, even if it is null; the default transform is the identity,
	// which leaves the mesh where the item is.
	ClassDB::bind_method(
			{ "draw_mesh", "mesh", "texture", "normal_map", "transform", "modulate" }, &CanvasItem::draw_mesh, none, Transform2D(), white);
	ClassDB::bind_method({ "draw_multimesh", "multimesh", "texture", "normal_map" }, &CanvasItem::draw_multimesh, none);
	// All three are required. To move only, a script passes a rotation of 0 and a scale of (1, 1),
	// since a scale of 0 would make everything vanish.
	ClassDB::bind_method({ "draw_set_transform", "position", "rotation", "scale" }, &CanvasItem::draw_set_transform);
	ClassDB::bind_method({ "draw_set_transform_matrix", "xform" }, &CanvasItem::draw_set_transform_matrix);

	// Pure virtual in this class. The call through the pointer still reaches the override of the
	// item's own class, so subclasses needn't bind it again.
	ClassDB::bind_method({ "get_transform" }, &CanvasItem::get_transform);
	ClassDB::bind_method({ "get_global_transform" }, &CanvasItem::get_global_transform);
	ClassDB::bind_method({ "get_global_transform_with_canvas" }, &CanvasItem::get_global_transform_with_canvas);
	ClassDB::bind_method({ "get_viewport_transform" }, &CanvasItem::get_viewport_transform);
	ClassDB::bind_method({ "get_viewport_rect" }, &CanvasItem::get_viewport_rect);
	ClassDB::bind_method({ "get_canvas_transform" }, &CanvasItem::get_canvas_transform);
	ClassDB::bind_method({ "get_local_mouse_position" }, &CanvasItem::get_local_mouse_position);
	ClassDB::bind_method({ "get_global_mouse_position" }, &CanvasItem::get_global_mouse_position);
	ClassDB::bind_method({ "get_canvas" }, &CanvasItem::get_canvas);
	ClassDB::bind_method({ "get_world_2d" }, &CanvasItem::get_world_2d);
	ClassDB::bind_method({ "set_material", "material" }, &CanvasItem::set_material);
	ClassDB::bind_method({ "get_material" }, &CanvasItem::get_material);
	ClassDB::bind_method({ "set_use_parent_material", "enable" }, &CanvasItem::set_use_parent_material);
	ClassDB::bind_method({ "get_use_parent_material" }, &CanvasItem::get_use_parent_material);
	ClassDB::bind_method({ "set_notify_local_transform", "enable" }, &CanvasItem::set_notify_local_transform);
	ClassDB::bind_method({ "is_local_transform_notification_enabled" }, &CanvasItem::is_local_transform_notification_enabled);
	ClassDB::bind_method({ "set_notify_transform", "enable" }, &CanvasItem::set_notify_transform);
	ClassDB::bind_method({ "is_transform_notification_enabled" }, &CanvasItem::is_transform_notification_enabled);
	ClassDB::bind_method({ "force_update_transform" }, &CanvasItem::force_update_transform);
	// The point is in viewport coordinates, not in those of the canvas.
	ClassDB::bind_method({ "make_canvas_position_local", "screen_point" }, &CanvasItem::make_canvas_position_local);
	ClassDB::bind_method({ "make_input_local", "event" }, &CanvasItem::make_input_local);

	// Heads the properties that follow in the editor, up to the next group. The empty prefix
	// leaves their names as they are.
	BIND_GROUP("Visibility", "");
	// The setter is `set_visible`, not `show`, so that setting the property to true obeys the
	// function switch.
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "visible"), "set_visible", "is_visible");
	BIND_PROPERTY(PropertyInfo(Variant::COLOR, "modulate"), "set_modulate", "get_modulate");
	BIND_PROPERTY(PropertyInfo(Variant::COLOR, "self_modulate"), "set_self_modulate", "get_self_modulate");
	// Scenes store the property's name, which differs from that of its methods; another name here
	// would lose the stored values.
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "show_behind_parent"), "set_draw_behind_parent", "is_draw_behind_parent_enabled");
	// The same flag seen from the other side: false here makes `show_behind_parent` true. With a
	// usage of 0 it is neither stored nor shown in the editor, so that scenes don't hold the flag
	// twice.
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "show_on_top", PROPERTY_HINT_NONE, "", 0), "_set_on_top", "_is_on_top");
	// One bit for each layer, which the hint lets the editor show one by one: 1 is the first layer
	// alone, 5 the first and third.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "light_mask", PROPERTY_HINT_LAYERS_2D_RENDER), "set_light_mask", "get_light_mask");
	BIND_GROUP("Material", "");
	// The hint narrows only what the editor offers; the setter takes any Material.
	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "material", PROPERTY_HINT_RESOURCE_TYPE, "ShaderMaterial,CanvasItemMaterial"),
			"set_material", "get_material");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "use_parent_material"), "set_use_parent_material", "get_use_parent_material");

	// Signal names must match those in SceneStringNames, by which canvas_item.cpp emits them. None
	// of the four has arguments, so a handler has to ask the item for its state.
	BIND_SIGNAL(MethodInfo("draw"));
	BIND_SIGNAL(MethodInfo("visibility_changed"));
	// Also emitted by the visible descendants of an item that is hidden, each for itself. Showing
	// has no such signal; "visibility_changed" tells of both.
	BIND_SIGNAL(MethodInfo("hide"));
	BIND_SIGNAL(MethodInfo("item_rect_changed"));

	// The numbers follow the order in the header, from 0 for MIX to 5 for DISABLED. Scripts may
	// hold them as plain numbers, so a new mode belongs at the end.
	BIND_ENUM_CONSTANT(BLEND_MODE_MIX);
	BIND_ENUM_CONSTANT(BLEND_MODE_ADD);
	BIND_ENUM_CONSTANT(BLEND_MODE_SUB);
	BIND_ENUM_CONSTANT(BLEND_MODE_MUL);
	BIND_ENUM_CONSTANT(BLEND_MODE_PREMULT_ALPHA);
	BIND_ENUM_CONSTANT(BLEND_MODE_DISABLED);

	// Declared by a base class and bound here because items are what sends it on to scripts, once
	// `set_notify_transform` has asked for it.
	BIND_CONSTANT(NOTIFICATION_TRANSFORM_CHANGED);
	BIND_CONSTANT(NOTIFICATION_DRAW);
	BIND_CONSTANT(NOTIFICATION_VISIBILITY_CHANGED);
	BIND_CONSTANT(NOTIFICATION_ENTER_CANVAS);
	BIND_CONSTANT(NOTIFICATION_EXIT_CANVAS);
}
