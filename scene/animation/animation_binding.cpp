/*
 * Makes `Animation` usable from scripts: its methods with argument names and default values, then
 * three properties, one signal and the enum constants. Each method entry pairs the name that
 * scripts use with a member function, and the further strings in braces label the arguments in
 * order. Values after the function pointer are defaults and belong to the last arguments. Calls on
 * a track take its index first, and many of those on a key take the key's index next. The
 * properties reach their accessors through names that are bound before them.
 */
#include "core/object/class_db.h"
#include "scene/animation/animation.h"

// Scripts find these methods by string at run time. Renaming an entry breaks the scripts that call
// it although the C++ code still compiles, and a changed argument order must be matched in the
// labels by hand.
void Animation::_bind_methods() {
	// One default for two arguments covers `at_position` alone: a script has to give `type`, and
	// -1 is passed when it names no position.
	ClassDB::bind_method({ "add_track", "type", "at_position" }, &Animation::add_track, -1);
	ClassDB::bind_method({ "remove_track", "track_idx" }, &Animation::remove_track);
	ClassDB::bind_method({ "get_track_count" }, &Animation::get_track_count);
	ClassDB::bind_method({ "track_get_type", "track_idx" }, &Animation::track_get_type);
	ClassDB::bind_method({ "track_get_path", "track_idx" }, &Animation::track_get_path);
	ClassDB::bind_method({ "track_set_path", "track_idx", "path" }, &Animation::track_set_path);
	ClassDB::bind_method({ "find_track", "path" }, &Animation::find_track);
	ClassDB::bind_method({ "track_move_up", "track_idx" }, &Animation::track_move_up);
	ClassDB::bind_method({ "track_move_down", "track_idx" }, &Animation::track_move_down);
	ClassDB::bind_method({ "track_move_to", "track_idx", "to_idx" }, &Animation::track_move_to);
	ClassDB::bind_method({ "track_swap", "track_idx", "with_idx" }, &Animation::track_swap);
	ClassDB::bind_method({ "track_set_imported", "track_idx", "imported" }, &Animation::track_set_imported);
	ClassDB::bind_method({ "track_is_imported", "track_idx" }, &Animation::track_is_imported);
	ClassDB::bind_method({ "track_set_enabled", "track_idx", "enabled" }, &Animation::track_set_enabled);
	ClassDB::bind_method({ "track_is_enabled", "track_idx" }, &Animation::track_is_enabled);
	ClassDB::bind_method(
			{ "transform_track_insert_key", "track_idx", "time", "location", "rotation", "scale" }, &Animation::transform_track_insert_key);
	// The default of 1 is for `transition`, so a script can insert a key with just track, time and
	// key.
	ClassDB::bind_method({ "track_insert_key", "track_idx", "time", "key", "transition" }, &Animation::track_insert_key, 1);
	ClassDB::bind_method({ "track_remove_key", "track_idx", "key_idx" }, &Animation::track_remove_key);
	// Picks its key by `position`, where `track_remove_key` wants an index. A script that only
	// knows the time needs no search beforehand.
	ClassDB::bind_method({ "track_remove_key_at_position", "track_idx", "position" }, &Animation::track_remove_key_at_position);
	ClassDB::bind_method({ "track_set_key_value", "track_idx", "key", "value" }, &Animation::track_set_key_value);
	ClassDB::bind_method({ "track_set_key_transition", "track_idx", "key_idx", "transition" }, &Animation::track_set_key_transition);
	ClassDB::bind_method({ "track_set_key_time", "track_idx", "key_idx", "time" }, &Animation::track_set_key_time);
	ClassDB::bind_method({ "track_get_key_transition", "track_idx", "key_idx" }, &Animation::track_get_key_transition);
	ClassDB::bind_method({ "track_get_key_count", "track_idx" }, &Animation::track_get_key_count);
	ClassDB::bind_method({ "track_get_key_value", "track_idx", "key_idx" }, &Animation::track_get_key_value);
	ClassDB::bind_method({ "track_get_key_time", "track_idx", "key_idx" }, &Animation::track_get_key_time);
	// The default belongs to `exact`: `track_find_key(0, 1.5)` passes false. A caller who needs a
	// key at that very time has to pass true.
	ClassDB::bind_method({ "track_find_key", "track_idx", "time", "exact" }, &Animation::track_find_key, false);
	ClassDB::bind_method({ "track_set_interpolation_type", "track_idx", "interpolation" }, &Animation::track_set_interpolation_type);
	ClassDB::bind_method({ "track_get_interpolation_type", "track_idx" }, &Animation::track_get_interpolation_type);
	ClassDB::bind_method(
			{ "track_set_interpolation_loop_wrap", "track_idx", "interpolation" }, &Animation::track_set_interpolation_loop_wrap);
	ClassDB::bind_method({ "track_get_interpolation_loop_wrap", "track_idx" }, &Animation::track_get_interpolation_loop_wrap);
	// The script name has no underscore, but the function behind it has one. What scripts get back
	// is therefore decided in `_transform_track_interpolate`. The two `_get_key_indices` entries
	// below are bound in the same way.
	ClassDB::bind_method({ "transform_track_interpolate", "track_idx", "time_sec" }, &Animation::_transform_track_interpolate);
	ClassDB::bind_method({ "value_track_set_update_mode", "track_idx", "mode" }, &Animation::value_track_set_update_mode);
	ClassDB::bind_method({ "value_track_get_update_mode", "track_idx" }, &Animation::value_track_get_update_mode);
	ClassDB::bind_method({ "value_track_get_key_indices", "track_idx", "time_sec", "delta" }, &Animation::_value_track_get_key_indices);
	ClassDB::bind_method({ "value_track_interpolate", "track_idx", "time_sec" }, &Animation::value_track_interpolate);
	ClassDB::bind_method({ "method_track_get_key_indices", "track_idx", "time_sec", "delta" }, &Animation::_method_track_get_key_indices);
	ClassDB::bind_method({ "method_track_get_name", "track_idx", "key_idx" }, &Animation::method_track_get_name);
	ClassDB::bind_method({ "method_track_get_params", "track_idx", "key_idx" }, &Animation::method_track_get_params);
	// Two defaults for five arguments fill `in_handle` and `out_handle`. A call with only track,
	// time and value passes (0, 0) for both.
	ClassDB::bind_method({ "bezier_track_insert_key", "track_idx", "time", "value", "in_handle", "out_handle" },
			&Animation::bezier_track_insert_key, Vector2(), Vector2());
	ClassDB::bind_method({ "bezier_track_set_key_value", "track_idx", "key_idx", "value" }, &Animation::bezier_track_set_key_value);
	ClassDB::bind_method(
			{ "bezier_track_set_key_in_handle", "track_idx", "key_idx", "in_handle" }, &Animation::bezier_track_set_key_in_handle);
	ClassDB::bind_method(
			{ "bezier_track_set_key_out_handle", "track_idx", "key_idx", "out_handle" }, &Animation::bezier_track_set_key_out_handle);
	ClassDB::bind_method({ "bezier_track_get_key_value", "track_idx", "key_idx" }, &Animation::bezier_track_get_key_value);
	ClassDB::bind_method({ "bezier_track_get_key_in_handle", "track_idx", "key_idx" }, &Animation::bezier_track_get_key_in_handle);
	ClassDB::bind_method({ "bezier_track_get_key_out_handle", "track_idx", "key_idx" }, &Animation::bezier_track_get_key_out_handle);
	ClassDB::bind_method({ "bezier_track_interpolate", "track_idx", "time" }, &Animation::bezier_track_interpolate);
	// Here the two defaults are the offsets: with only track, time and stream given, both are 0.
	ClassDB::bind_method({ "audio_track_insert_key", "track_idx", "time", "stream", "start_offset", "end_offset" },
			&Animation::audio_track_insert_key, 0, 0);
	ClassDB::bind_method({ "audio_track_set_key_stream", "track_idx", "key_idx", "stream" }, &Animation::audio_track_set_key_stream);
	ClassDB::bind_method(
			{ "audio_track_set_key_start_offset", "track_idx", "key_idx", "offset" }, &Animation::audio_track_set_key_start_offset);
	ClassDB::bind_method(
			{ "audio_track_set_key_end_offset", "track_idx", "key_idx", "offset" }, &Animation::audio_track_set_key_end_offset);
	ClassDB::bind_method({ "audio_track_get_key_stream", "track_idx", "key_idx" }, &Animation::audio_track_get_key_stream);
	ClassDB::bind_method({ "audio_track_get_key_start_offset", "track_idx", "key_idx" }, &Animation::audio_track_get_key_start_offset);
	ClassDB::bind_method({ "audio_track_get_key_end_offset", "track_idx", "key_idx" }, &Animation::audio_track_get_key_end_offset);
	ClassDB::bind_method({ "animation_track_insert_key", "track_idx", "time", "animation" }, &Animation::animation_track_insert_key);
	ClassDB::bind_method(
			{ "animation_track_set_key_animation", "track_idx", "key_idx", "animation" }, &Animation::animation_track_set_key_animation);
	ClassDB::bind_method({ "animation_track_get_key_animation", "track_idx", "key_idx" }, &Animation::animation_track_get_key_animation);
	ClassDB::bind_method({ "set_length", "time_sec" }, &Animation::set_length);
	ClassDB::bind_method({ "get_length" }, &Animation::get_length);
	ClassDB::bind_method({ "set_loop", "enabled" }, &Animation::set_loop);
	ClassDB::bind_method({ "has_loop" }, &Animation::has_loop);
	ClassDB::bind_method({ "set_step", "size_sec" }, &Animation::set_step);
	ClassDB::bind_method({ "get_step" }, &Animation::get_step);
	ClassDB::bind_method({ "clear" }, &Animation::clear);
	ClassDB::bind_method({ "copy_track", "track_idx", "to_animation" }, &Animation::copy_track);

	// The hint gives the lowest value, the highest value and the step for the editor's field. It
	// guides the editor only, so a value set by a script reaches `set_length` as it is.
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "length", PROPERTY_HINT_RANGE, "0.001,99999,0.001"), "set_length", "get_length");
	// Accessors are given by their bound names, so `has_loop` must match its entry above. Renaming
	// one of the two means renaming the other.
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "loop"), "set_loop", "has_loop");
	// Unlike the length, which starts at 0.001, the step can be set to 0 in the editor.
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "step", PROPERTY_HINT_RANGE, "0,4096,0.001"), "set_step", "get_step");

	// The signal carries no arguments: a listener isn't told which track changed and has to read
	// again whatever it keeps about the tracks.
	BIND_SIGNAL(MethodInfo("tracks_changed"));

	// Scripts know an enum value by name only if it has a line here, so a new track type needs one
	// too. These six go with `add_track` and `track_get_type`.
	BIND_ENUM_CONSTANT(TYPE_VALUE);
	BIND_ENUM_CONSTANT(TYPE_TRANSFORM);
	BIND_ENUM_CONSTANT(TYPE_METHOD);
	BIND_ENUM_CONSTANT(TYPE_BEZIER);
	BIND_ENUM_CONSTANT(TYPE_AUDIO);
	BIND_ENUM_CONSTANT(TYPE_ANIMATION);
	// The values for `track_set_interpolation_type`, which is bound for tracks in general.
	BIND_ENUM_CONSTANT(INTERPOLATION_NEAREST);
	BIND_ENUM_CONSTANT(INTERPOLATION_LINEAR);
	BIND_ENUM_CONSTANT(INTERPOLATION_CUBIC);
	// The values for `value_track_set_update_mode`, which concern value tracks alone.
	BIND_ENUM_CONSTANT(UPDATE_CONTINUOUS);
	BIND_ENUM_CONSTANT(UPDATE_DISCRETE);
	BIND_ENUM_CONSTANT(UPDATE_TRIGGER);
	BIND_ENUM_CONSTANT(UPDATE_CAPTURE);
}
