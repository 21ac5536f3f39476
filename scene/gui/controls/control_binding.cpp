/*
 * Registers the script-facing side of Control with ClassDB: callable methods first, then inspector
 * properties, then constants and signals. The stages are tied together by strings. A bind gives a
 * C++ method a name, and a property further down names its setter and getter by those same
 * strings, so reading or writing a property ends in one of the methods bound above it. Renaming a
 * bind therefore means changing each property that names it, and the compiler won't notice a
 * mismatch. No control instance is touched: what is set up here describes the class as a whole.
 */
#include "core/input/input_event.h"
#include "core/object/class_db.h"
#include "scene/gui/controls/control.h"
#include "scene/gui/theme.h"
#include "scene/materials/shader.h"

// With an editor's mark; the engine only carries it.

void Control::_bind_methods() {
	// Shared default for node_type in the ten get_ and has_ theme lookups below. It makes that
	// argument optional for scripts, and using one constant keeps the ten binds alike.
	const String any_type;

	// A bind makes a method callable by its string name, which signal connections and deferred
	// calls rely on. That is why methods with a leading underscore are listed too. Dropping one
	// still compiles; only a lookup by name fails, at run time.
	ClassDB::bind_method({ "_size_changed" }, &Control::_size_changed);
	ClassDB::bind_method({ "_update_minimum_size" }, &Control::_update_minimum_size);
	ClassDB::bind_method({ "accept_event" }, &Control::accept_event);
	ClassDB::bind_method({ "get_minimum_size" }, &Control::get_minimum_size);
	ClassDB::bind_method({ "get_combined_minimum_size" }, &Control::get_combined_minimum_size);
	// Values after the method pointer are defaults for the last parameters, matched from the
	// right. Here that is keep_margins, so a script's set_anchors_preset(preset) runs as (preset,
	// false).
	ClassDB::bind_method({ "set_anchors_preset", "preset", "keep_margins" }, &Control::set_anchors_preset, false);
	// Two defaults cover the last two of three parameters: set_margins_preset(preset) arrives as
	// (preset, PRESET_MODE_MINSIZE, 0), while preset itself must be given. These defaults serve
	// calls made through ClassDB. A direct C++ call uses those of the method's declaration, so a
	// change to one has to be weighed against the other.
	ClassDB::bind_method({ "set_margins_preset", "preset", "resize_mode", "margin" }, &Control::set_margins_preset, PRESET_MODE_MINSIZE, 0);
	ClassDB::bind_method({ "set_anchors_and_margins_preset", "preset", "resize_mode", "margin" }, &Control::set_anchors_and_margins_preset,
			PRESET_MODE_MINSIZE, 0);
	// Takes just a side and a value, which is what an indexed property hands to its setter. The
	// four anchor properties therefore name this method and not set_anchor, which has two more
	// flags.
	ClassDB::bind_method({ "_set_anchor", "margin", "anchor" }, &Control::_set_anchor);
	// With both flags left out, set_anchor(margin, anchor) runs as (margin, anchor, false, true):
	// the margin isn't kept and the opposite anchor may be pushed.
	ClassDB::bind_method({ "set_anchor", "margin", "anchor", "keep_margin", "push_opposite_anchor" }, &Control::set_anchor, false, true);
	ClassDB::bind_method({ "get_anchor", "margin" }, &Control::get_anchor);
	ClassDB::bind_method({ "set_margin", "margin", "offset" }, &Control::set_margin);
	// push_opposite_anchor defaults to false here but to true in set_anchor, so a script that
	// moves from one call to the other and leaves the flag out gets a different setting.
	ClassDB::bind_method(
			{ "set_anchor_and_margin", "margin", "anchor", "offset", "push_opposite_anchor" }, &Control::set_anchor_and_margin, false);
	ClassDB::bind_method({ "set_begin", "position" }, &Control::set_begin);
	ClassDB::bind_method({ "set_end", "position" }, &Control::set_end);
	ClassDB::bind_method({ "set_position", "position", "keep_margins" }, &Control::set_position, false);
	// One-argument partner of set_position, for rect_position to name as its setter.
	// _set_global_position and _set_size play the same part for their properties. A script that
	// wants to choose keep_margins calls the forms without the underscore.
	ClassDB::bind_method({ "_set_position", "margin" }, &Control::_set_position);
	ClassDB::bind_method({ "set_size", "size", "keep_margins" }, &Control::set_size, false);
	ClassDB::bind_method({ "_set_size", "size" }, &Control::_set_size);
	ClassDB::bind_method({ "set_custom_minimum_size", "size" }, &Control::set_custom_minimum_size);
	ClassDB::bind_method({ "set_global_position", "position", "keep_margins" }, &Control::set_global_position, false);
	ClassDB::bind_method({ "_set_global_position", "position" }, &Control::_set_global_position);
	// Rotation is bound in two units. A quarter turn is about 1.5708 here and 90 in
	// set_rotation_degrees; the rect_rotation property uses the degrees pair.
	ClassDB::bind_method({ "set_rotation", "radians" }, &Control::set_rotation);
	ClassDB::bind_method({ "set_rotation_degrees", "degrees" }, &Control::set_rotation_degrees);
	ClassDB::bind_method({ "set_scale", "scale" }, &Control::set_scale);
	ClassDB::bind_method({ "set_pivot_offset", "pivot_offset" }, &Control::set_pivot_offset);
	ClassDB::bind_method({ "get_margin", "margin" }, &Control::get_margin);
	ClassDB::bind_method({ "get_begin" }, &Control::get_begin);
	ClassDB::bind_method({ "get_end" }, &Control::get_end);
	ClassDB::bind_method({ "get_position" }, &Control::get_position);
	ClassDB::bind_method({ "get_size" }, &Control::get_size);
	ClassDB::bind_method({ "get_rotation" }, &Control::get_rotation);
	ClassDB::bind_method({ "get_rotation_degrees" }, &Control::get_rotation_degrees);
	ClassDB::bind_method({ "get_scale" }, &Control::get_scale);
	ClassDB::bind_method({ "get_pivot_offset" }, &Control::get_pivot_offset);
	ClassDB::bind_method({ "get_custom_minimum_size" }, &Control::get_custom_minimum_size);
	ClassDB::bind_method({ "get_parent_area_size" }, &Control::get_parent_area_size);
	ClassDB::bind_method({ "get_global_position" }, &Control::get_global_position);
	ClassDB::bind_method({ "get_rect" }, &Control::get_rect);
	ClassDB::bind_method({ "get_global_rect" }, &Control::get_global_rect);
	ClassDB::bind_method({ "show_modal", "exclusive" }, &Control::show_modal, false);
	ClassDB::bind_method({ "set_focus_mode", "mode" }, &Control::set_focus_mode);
	ClassDB::bind_method({ "get_focus_mode" }, &Control::get_focus_mode);
	ClassDB::bind_method({ "has_focus" }, &Control::has_focus);
	ClassDB::bind_method({ "grab_focus" }, &Control::grab_focus);
	ClassDB::bind_method({ "release_focus" }, &Control::release_focus);
	ClassDB::bind_method({ "find_prev_valid_focus" }, &Control::find_prev_valid_focus);
	ClassDB::bind_method({ "find_next_valid_focus" }, &Control::find_next_valid_focus);
	ClassDB::bind_method({ "get_focus_owner" }, &Control::get_focus_owner);
	ClassDB::bind_method({ "set_h_size_flags", "flags" }, &Control::set_h_size_flags);
	ClassDB::bind_method({ "get_h_size_flags" }, &Control::get_h_size_flags);
	ClassDB::bind_method({ "set_stretch_ratio", "ratio" }, &Control::set_stretch_ratio);
	ClassDB::bind_method({ "get_stretch_ratio" }, &Control::get_stretch_ratio);
	ClassDB::bind_method({ "set_v_size_flags", "flags" }, &Control::set_v_size_flags);
	ClassDB::bind_method({ "get_v_size_flags" }, &Control::get_v_size_flags);

	ClassDB::bind_method({ "set_theme", "theme" }, &Control::set_theme);
	ClassDB::bind_method({ "get_theme" }, &Control::get_theme);
	ClassDB::bind_method({ "add_icon_override", "name", "texture" }, &Control::add_icon_override);
	// Shaders are bound only as overrides, with this call and has_shader_override. Unlike icons,
	// styleboxes, fonts, colors and constants, they have no get_ or has_ lookup by node_type in
	// this list.
	ClassDB::bind_method({ "add_shader_override", "name", "shader" }, &Control::add_shader_override);
	ClassDB::bind_method({ "add_stylebox_override", "name", "stylebox" }, &Control::add_stylebox_override);
	ClassDB::bind_method({ "add_font_override", "name", "font" }, &Control::add_font_override);
	ClassDB::bind_method({ "add_color_override", "name", "color" }, &Control::add_color_override);
	ClassDB::bind_method({ "add_constant_override", "name", "constant" }, &Control::add_constant_override);
	ClassDB::bind_method({ "get_icon", "name", "node_type" }, &Control::get_icon, any_type);
	ClassDB::bind_method({ "get_stylebox", "name", "node_type" }, &Control::get_stylebox, any_type);
	ClassDB::bind_method({ "get_font", "name", "node_type" }, &Control::get_font, any_type);
	ClassDB::bind_method({ "get_color", "name", "node_type" }, &Control::get_color, any_type);
	// The only bind whose script name differs from its C++ name: a script's get_constant lands in
	// _get_whole_constant. Look there when tracing what scripts receive.
	ClassDB::bind_method({ "get_constant", "name", "node_type" }, &Control::_get_whole_constant, any_type);
	ClassDB::bind_method({ "get_owned_font" }, &Control::get_owned_font);
	ClassDB::bind_method({ "has_icon_override", "name" }, &Control::has_icon_override);
	ClassDB::bind_method({ "has_shader_override", "name" }, &Control::has_shader_override);
	ClassDB::bind_method({ "has_stylebox_override", "name" }, &Control::has_stylebox_override);
	ClassDB::bind_method({ "has_font_override", "name" }, &Control::has_font_override);
	ClassDB::bind_method({ "has_color_override", "name" }, &Control::has_color_override);
	ClassDB::bind_method({ "has_constant_override", "name" }, &Control::has_constant_override);
	ClassDB::bind_method({ "has_icon", "name", "node_type" }, &Control::has_icon, any_type);
	ClassDB::bind_method({ "has_stylebox", "name", "node_type" }, &Control::has_stylebox, any_type);
	ClassDB::bind_method({ "has_font", "name", "node_type" }, &Control::has_font, any_type);
	ClassDB::bind_method({ "has_color", "name", "node_type" }, &Control::has_color, any_type);
	ClassDB::bind_method({ "has_constant", "name", "node_type" }, &Control::has_constant, any_type);

	ClassDB::bind_method({ "get_parent_control" }, &Control::get_parent_control);
	ClassDB::bind_method({ "set_h_grow_direction", "direction" }, &Control::set_h_grow_direction);
	ClassDB::bind_method({ "get_h_grow_direction" }, &Control::get_h_grow_direction);
	ClassDB::bind_method({ "set_v_grow_direction", "direction" }, &Control::set_v_grow_direction);
	ClassDB::bind_method({ "get_v_grow_direction" }, &Control::get_v_grow_direction);
	ClassDB::bind_method({ "set_tooltip", "tooltip" }, &Control::set_tooltip);
	// at_position is optional and falls back to the origin, (0, 0). Since this getter takes an
	// argument, the hint_tooltip property names the argument-free _get_tooltip instead.
	ClassDB::bind_method({ "get_tooltip", "at_position" }, &Control::get_tooltip, Point2());
	ClassDB::bind_method({ "_get_tooltip" }, &Control::_get_tooltip);
	ClassDB::bind_method({ "set_default_cursor_shape", "shape" }, &Control::set_default_cursor_shape);
	ClassDB::bind_method({ "get_default_cursor_shape" }, &Control::get_default_cursor_shape);
	ClassDB::bind_method({ "get_cursor_shape", "position" }, &Control::get_cursor_shape, Point2());
	ClassDB::bind_method({ "set_focus_neighbour", "margin", "neighbour" }, &Control::set_focus_neighbour);
	ClassDB::bind_method({ "get_focus_neighbour", "margin" }, &Control::get_focus_neighbour);
	ClassDB::bind_method({ "set_focus_next", "next" }, &Control::set_focus_next);
	ClassDB::bind_method({ "get_focus_next" }, &Control::get_focus_next);
	ClassDB::bind_method({ "set_focus_previous", "previous" }, &Control::set_focus_previous);
	ClassDB::bind_method({ "get_focus_previous" }, &Control::get_focus_previous);
	ClassDB::bind_method({ "force_drag", "data", "preview" }, &Control::force_drag);
	ClassDB::bind_method({ "set_mouse_filter", "filter" }, &Control::set_mouse_filter);
	ClassDB::bind_method({ "get_mouse_filter" }, &Control::get_mouse_filter);
	ClassDB::bind_method({ "set_pass_on_modal_close_click", "enabled" }, &Control::set_pass_on_modal_close_click);
	ClassDB::bind_method({ "get_pass_on_modal_close_click" }, &Control::get_pass_on_modal_close_click);
	ClassDB::bind_method({ "set_clip_contents", "enable" }, &Control::set_clip_contents);
	ClassDB::bind_method({ "is_clipping_contents" }, &Control::is_clipping_contents);
	ClassDB::bind_method({ "grab_click_focus" }, &Control::grab_click_focus);
	ClassDB::bind_method({ "set_drag_forwarding", "target" }, &Control::set_drag_forwarding);
	ClassDB::bind_method({ "set_drag_preview", "control" }, &Control::set_drag_preview);
	ClassDB::bind_method({ "warp_mouse", "to_position" }, &Control::warp_mouse);
	// The same name is registered again below as a signal. Calling the method and connecting to
	// the signal are separate lookups, so neither registration replaces the other.
	ClassDB::bind_method({ "minimum_size_changed" }, &Control::minimum_size_changed);
	ClassDB::bind_method({ "_theme_changed" }, &Control::_theme_changed);
	ClassDB::bind_method({ "_override_changed" }, &Control::_override_changed);

	// Builds a PropertyInfo whose usage is PROPERTY_USAGE_MARKED unless the caller says otherwise.
	// Defaults can be left out only from the end, so a property that needs another usage must also
	// spell out its hint and hint string, even when they are PROPERTY_HINT_NONE and "".
	const auto info = [](Variant::Type p_type, const char *p_name, PropertyHint p_hint = PROPERTY_HINT_NONE, const char *p_hint_string = "",
							  uint32_t p_usage = PROPERTY_USAGE_MARKED) {
		return PropertyInfo(p_type, p_name, p_hint, p_hint_string, p_usage);
	};

	// Properties that follow fall under this group as long as their names start with the prefix,
	// which the inspector drops from the label: anchor_left is shown as Left under Anchor.
	BIND_GROUP("Anchor", "anchor_");
	// The order is part of the contract: the position in this array is the side number given to
	// the accessors. Swapping two names would make each property edit the other's side.
	const char *anchors[] = { "anchor_left", "anchor_top", "anchor_right", "anchor_bottom" };
	for (int i = 0; i < 4; ++i) {
		// The trailing i fills the accessors' margin parameter. For i = 2, writing anchor_right
		// calls _set_anchor(2, value) and reading it calls get_anchor(2). The hint gives a range
		// of 0 to 1 in steps of 0.001, and or_lesser and or_greater let the inspector accept
		// values outside it, such as 1.25.
		BIND_PROPERTY(
				info(Variant::REAL, anchors[i], PROPERTY_HINT_RANGE, "0,1,0.001,or_lesser,or_greater"), "_set_anchor", "get_anchor", i);
	}
	BIND_GROUP("Margin", "margin_");
	const char *margins[] = { "margin_left", "margin_top", "margin_right", "margin_bottom" };
	for (int i = 0; i < 4; ++i) {
		// Without or_lesser and or_greater the inspector stops at -4096 and 4096. The hint guides
		// the editor only; it doesn't clamp what a script passes to set_margin.
		BIND_PROPERTY(info(Variant::INT, margins[i], PROPERTY_HINT_RANGE, "-4096,4096"), "set_margin", "get_margin", i);
	}
	BIND_GROUP("Grow Direction", "grow_");
	// Enum hint entries are numbered from 0 in the order written, so picking End stores 1. The
	// list must stay in step with the GROW_DIRECTION_ values, for this property and the next.
	BIND_PROPERTY(
			info(Variant::INT, "grow_horizontal", PROPERTY_HINT_ENUM, "Begin,End,Both"), "set_h_grow_direction", "get_h_grow_direction");
	BIND_PROPERTY(
			info(Variant::INT, "grow_vertical", PROPERTY_HINT_ENUM, "Begin,End,Both"), "set_v_grow_direction", "get_v_grow_direction");
	// The rectangle itself isn't saved: it follows from anchors and margins.
	BIND_GROUP("Rect", "rect_");
	BIND_PROPERTY(info(Variant::VECTOR2, "rect_position", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_EDITOR), "_set_position", "get_position");
	// A usage of 0 leaves the property out of both the inspector and saved scenes, while scripts
	// can still read and write it by name.
	BIND_PROPERTY(info(Variant::VECTOR2, "rect_global_position", PROPERTY_HINT_NONE, "", 0), "_set_global_position", "get_global_position");
	BIND_PROPERTY(info(Variant::VECTOR2, "rect_size", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_EDITOR), "_set_size", "get_size");
	BIND_PROPERTY(info(Variant::VECTOR2, "rect_min_size"), "set_custom_minimum_size", "get_custom_minimum_size");
	// States PROPERTY_USAGE_DEFAULT outright, so unlike its neighbours that rely on the helper's
	// default it is not given PROPERTY_USAGE_MARKED. Values are degrees, and turns beyond 360
	// either way may be entered.
	BIND_PROPERTY(info(Variant::REAL, "rect_rotation", PROPERTY_HINT_RANGE, "-360,360,0.1,or_lesser,or_greater", PROPERTY_USAGE_DEFAULT),
			"set_rotation_degrees", "get_rotation_degrees");
	BIND_PROPERTY(info(Variant::VECTOR2, "rect_scale"), "set_scale", "get_scale");
	BIND_PROPERTY(info(Variant::VECTOR2, "rect_pivot_offset"), "set_pivot_offset", "get_pivot_offset");
	BIND_PROPERTY(info(Variant::BOOL, "rect_clip_content"), "set_clip_contents", "is_clipping_contents");
	BIND_GROUP("Hint", "hint_");
	BIND_PROPERTY(info(Variant::STRING, "hint_tooltip", PROPERTY_HINT_MULTILINE_TEXT), "set_tooltip", "_get_tooltip");
	BIND_GROUP("Focus", "focus_");
	const char *neighbours[] = { "focus_neighbour_left", "focus_neighbour_top", "focus_neighbour_right", "focus_neighbour_bottom" };
	for (int i = 0; i < 4; ++i) {
		// Indexed like the anchors: i = 3 ties focus_neighbour_bottom to side 3. The hint makes
		// the editor's node picker offer nodes of type Control.
		BIND_PROPERTY(info(Variant::NODE_PATH, neighbours[i], PROPERTY_HINT_NODE_PATH_VALID_TYPES, "Control"), "set_focus_neighbour",
				"get_focus_neighbour", i);
	}
	BIND_PROPERTY(
			info(Variant::NODE_PATH, "focus_next", PROPERTY_HINT_NODE_PATH_VALID_TYPES, "Control"), "set_focus_next", "get_focus_next");
	BIND_PROPERTY(info(Variant::NODE_PATH, "focus_previous", PROPERTY_HINT_NODE_PATH_VALID_TYPES, "Control"), "set_focus_previous",
			"get_focus_previous");
	BIND_PROPERTY(info(Variant::INT, "focus_mode", PROPERTY_HINT_ENUM, "None,Click,All"), "set_focus_mode", "get_focus_mode");
	BIND_GROUP("Mouse", "mouse_");
	BIND_PROPERTY(info(Variant::INT, "mouse_filter", PROPERTY_HINT_ENUM, "Stop,Pass,Ignore"), "set_mouse_filter", "get_mouse_filter");
	// The 17 entries run in the same order as the CURSOR_ constants bound below, so a new shape
	// needs its entry at the matching place. The adjacent literals join into one string, and the
	// space ending the first piece is what makes "Secondary diagonal resize" a single, properly
	// spaced entry.
	BIND_PROPERTY(info(Variant::INT, "mouse_default_cursor_shape", PROPERTY_HINT_ENUM,
						  "Arrow,Ibeam,Pointing hand,Cross,Wait,Busy,Drag,Can drop,Forbidden,Vertical resize,Horizontal resize,Secondary "
						  "diagonal resize,Main diagonal resize,Move,Vertical split,Horizontal split,Help cursor"),
			"set_default_cursor_shape", "get_default_cursor_shape");
	BIND_GROUP("Input", "input_");
	// Builds its PropertyInfo directly, as theme does below, so it gets that type's own default
	// usage and not the one set by the info helper.
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "input_pass_on_modal_close_click"), "set_pass_on_modal_close_click",
			"get_pass_on_modal_close_click");
	BIND_GROUP("Size Flags", "size_flags_");
	// A flags hint gives each entry one bit, in order: Fill 1, Expand 2, Shrink Center 4, Shrink
	// End 8. Ticking Fill and Expand stores 3, which is why SIZE_EXPAND_FILL has a constant but no
	// entry of its own.
	BIND_PROPERTY(info(Variant::INT, "size_flags_horizontal", PROPERTY_HINT_FLAGS, "Fill,Expand,Shrink Center,Shrink End"),
			"set_h_size_flags", "get_h_size_flags");
	BIND_PROPERTY(info(Variant::INT, "size_flags_vertical", PROPERTY_HINT_FLAGS, "Fill,Expand,Shrink Center,Shrink End"),
			"set_v_size_flags", "get_v_size_flags");
	BIND_PROPERTY(
			info(Variant::REAL, "size_flags_stretch_ratio", PROPERTY_HINT_RANGE, "0,128,0.01"), "set_stretch_ratio", "get_stretch_ratio");
	// The prefix is empty because the property is called plain "theme" and has nothing to strip.
	BIND_GROUP("Theme", "");
	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "theme", PROPERTY_HINT_RESOURCE_TYPE, "Theme"), "set_theme", "get_theme");
	// An empty name closes the Theme group, so a property added after this point stands outside
	// it.
	BIND_GROUP("", "");

	BIND_ENUM_CONSTANT(FOCUS_NONE);
	BIND_ENUM_CONSTANT(FOCUS_CLICK);
	BIND_ENUM_CONSTANT(FOCUS_ALL);

	// Notifications are bound as plain integer constants, since they don't belong to an enum as
	// the surrounding values do.
	BIND_CONSTANT(NOTIFICATION_RESIZED);
	BIND_CONSTANT(NOTIFICATION_MOUSE_ENTER);
	BIND_CONSTANT(NOTIFICATION_MOUSE_EXIT);
	BIND_CONSTANT(NOTIFICATION_FOCUS_ENTER);
	BIND_CONSTANT(NOTIFICATION_FOCUS_EXIT);
	BIND_CONSTANT(NOTIFICATION_THEME_CHANGED);
	BIND_CONSTANT(NOTIFICATION_MODAL_CLOSE);
	BIND_CONSTANT(NOTIFICATION_SCROLL_BEGIN);
	BIND_CONSTANT(NOTIFICATION_SCROLL_END);

	BIND_ENUM_CONSTANT(CURSOR_ARROW);
	BIND_ENUM_CONSTANT(CURSOR_IBEAM);
	BIND_ENUM_CONSTANT(CURSOR_POINTING_HAND);
	BIND_ENUM_CONSTANT(CURSOR_CROSS);
	BIND_ENUM_CONSTANT(CURSOR_WAIT);
	BIND_ENUM_CONSTANT(CURSOR_BUSY);
	BIND_ENUM_CONSTANT(CURSOR_DRAG);
	BIND_ENUM_CONSTANT(CURSOR_CAN_DROP);
	BIND_ENUM_CONSTANT(CURSOR_FORBIDDEN);
	BIND_ENUM_CONSTANT(CURSOR_VSIZE);
	BIND_ENUM_CONSTANT(CURSOR_HSIZE);
	BIND_ENUM_CONSTANT(CURSOR_BDIAGSIZE);
	BIND_ENUM_CONSTANT(CURSOR_FDIAGSIZE);
	BIND_ENUM_CONSTANT(CURSOR_MOVE);
	BIND_ENUM_CONSTANT(CURSOR_VSPLIT);
	BIND_ENUM_CONSTANT(CURSOR_HSPLIT);
	BIND_ENUM_CONSTANT(CURSOR_HELP);

	BIND_ENUM_CONSTANT(PRESET_TOP_LEFT);
	BIND_ENUM_CONSTANT(PRESET_TOP_RIGHT);
	BIND_ENUM_CONSTANT(PRESET_BOTTOM_LEFT);
	BIND_ENUM_CONSTANT(PRESET_BOTTOM_RIGHT);
	BIND_ENUM_CONSTANT(PRESET_CENTER_LEFT);
	BIND_ENUM_CONSTANT(PRESET_CENTER_TOP);
	BIND_ENUM_CONSTANT(PRESET_CENTER_RIGHT);
	BIND_ENUM_CONSTANT(PRESET_CENTER_BOTTOM);
	BIND_ENUM_CONSTANT(PRESET_CENTER);
	BIND_ENUM_CONSTANT(PRESET_LEFT_WIDE);
	BIND_ENUM_CONSTANT(PRESET_TOP_WIDE);
	BIND_ENUM_CONSTANT(PRESET_RIGHT_WIDE);
	BIND_ENUM_CONSTANT(PRESET_BOTTOM_WIDE);
	BIND_ENUM_CONSTANT(PRESET_VCENTER_WIDE);
	BIND_ENUM_CONSTANT(PRESET_HCENTER_WIDE);
	BIND_ENUM_CONSTANT(PRESET_WIDE);

	// Values for the resize_mode parameter of the preset methods; this first one is the default
	// bound there.
	BIND_ENUM_CONSTANT(PRESET_MODE_MINSIZE);
	BIND_ENUM_CONSTANT(PRESET_MODE_KEEP_WIDTH);
	BIND_ENUM_CONSTANT(PRESET_MODE_KEEP_HEIGHT);
	BIND_ENUM_CONSTANT(PRESET_MODE_KEEP_SIZE);

	BIND_ENUM_CONSTANT(SIZE_FILL);
	BIND_ENUM_CONSTANT(SIZE_EXPAND);
	BIND_ENUM_CONSTANT(SIZE_EXPAND_FILL);
	BIND_ENUM_CONSTANT(SIZE_SHRINK_CENTER);
	BIND_ENUM_CONSTANT(SIZE_SHRINK_END);

	BIND_ENUM_CONSTANT(MOUSE_FILTER_STOP);
	BIND_ENUM_CONSTANT(MOUSE_FILTER_PASS);
	BIND_ENUM_CONSTANT(MOUSE_FILTER_IGNORE);

	BIND_ENUM_CONSTANT(GROW_DIRECTION_BEGIN);
	BIND_ENUM_CONSTANT(GROW_DIRECTION_END);
	BIND_ENUM_CONSTANT(GROW_DIRECTION_BOTH);

	BIND_ENUM_CONSTANT(ANCHOR_BEGIN);
	BIND_ENUM_CONSTANT(ANCHOR_END);

	// These lines only declare the signals and their arguments, so that scripts and the editor can
	// connect to them; emitting them is up to other code.
	BIND_SIGNAL(MethodInfo("resized"));
	// The only signal here that carries an argument: handlers must accept one InputEvent object.
	BIND_SIGNAL(MethodInfo("gui_input", PropertyInfo(Variant::OBJECT, "event", PROPERTY_HINT_RESOURCE_TYPE, "InputEvent")));
	BIND_SIGNAL(MethodInfo("mouse_entered"));
	BIND_SIGNAL(MethodInfo("mouse_exited"));
	BIND_SIGNAL(MethodInfo("focus_entered"));
	BIND_SIGNAL(MethodInfo("focus_exited"));
	BIND_SIGNAL(MethodInfo("size_flags_changed"));
	BIND_SIGNAL(MethodInfo("minimum_size_changed"));
	BIND_SIGNAL(MethodInfo("modal_closed"));
}
