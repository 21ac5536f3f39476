/*
 * Publishes the run state of the engine to scripts, first as methods and then as properties built
 * on them. Most entries name an `Engine` method as a template argument of `forward` or
 * `forward_const`, so they need no wrapper here. Two go through methods of `_Engine` instead: the
 * count of drawn frames, which is narrowed to `int`, and the main loop, which comes from `OS`.
 */
#include "core/bind/engine_bind.h"

#include "core/engine/main_loop.h"
#include "core/engine/os.h"

MainLoop *_Engine::get_main_loop() const { return OS::get_singleton()->get_main_loop(); }

void _Engine::_bind_methods() {
	forward<&Engine::set_iterations_per_second>({ "set_iterations_per_second", "iterations_per_second" });
	forward_const<&Engine::get_iterations_per_second>({ "get_iterations_per_second" });
	forward<&Engine::set_physics_jitter_fix>({ "set_physics_jitter_fix", "physics_jitter_fix" });
	forward_const<&Engine::get_physics_jitter_fix>({ "get_physics_jitter_fix" });
	forward_const<&Engine::get_physics_interpolation_fraction>({ "get_physics_interpolation_fraction" });
	forward<&Engine::set_target_fps>({ "set_target_fps", "target_fps" });
	forward_const<&Engine::get_target_fps>({ "get_target_fps" });
	forward<&Engine::set_time_scale>({ "set_time_scale", "time_scale" });
	forward<&Engine::get_time_scale>({ "get_time_scale" });
	// Bound to the wrapper, because forwarding the `Engine` method directly would skip the
	// conversion to `int`.
	ClassDB::bind_method({ "get_frames_drawn" }, &_Engine::get_frames_drawn);
	forward_const<&Engine::get_frames_per_second>({ "get_frames_per_second" });
	forward_const<&Engine::get_physics_frames>({ "get_physics_frames" });
	forward_const<&Engine::get_idle_frames>({ "get_idle_frames" });
	ClassDB::bind_method({ "get_main_loop" }, &_Engine::get_main_loop);
	forward_const<&Engine::get_version_info>({ "get_version_info" });
	forward_const<&Engine::get_author_info>({ "get_author_info" });
	forward_const<&Engine::get_copyright_info>({ "get_copyright_info" });
	forward_const<&Engine::get_donor_info>({ "get_donor_info" });
	forward_const<&Engine::get_license_info>({ "get_license_info" });
	forward_const<&Engine::get_license_text>({ "get_license_text" });
	forward_const<&Engine::is_in_physics_frame>({ "is_in_physics_frame" });
	forward_const<&Engine::has_singleton>({ "has_singleton", "name" });
	// The script name differs from the C++ one: in C++, `Engine::get_singleton` returns the engine
	// itself, while scripts use that name to look up an object by name.
	forward_const<&Engine::get_singleton_object>({ "get_singleton", "name" });
	forward<&Engine::set_editor_hint>({ "set_editor_hint", "enabled" });
	forward_const<&Engine::is_editor_hint>({ "is_editor_hint" });

	// Properties find their setter and getter by the strings bound above, so a method renamed
	// there must be renamed here too.
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "editor_hint"), "set_editor_hint", "is_editor_hint");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "iterations_per_second"), "set_iterations_per_second", "get_iterations_per_second");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "target_fps"), "set_target_fps", "get_target_fps");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "time_scale"), "set_time_scale", "get_time_scale");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "physics_jitter_fix"), "set_physics_jitter_fix", "get_physics_jitter_fix");
}
