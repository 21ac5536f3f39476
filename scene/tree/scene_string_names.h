// Names that scene code compares with, emits or calls many times a frame, interned once. Made before the first scene class
// registers and freed after the last one is gone; read-only in between, from any thread.
#pragma once

#include "core/text/node_path.h"

// Each member with its text.
#define SCENE_STRING_NAMES(X)                                                                                                              \
	X(_estimate_cost, "_estimate_cost")                                                                                                    \
	X(_compute_cost, "_compute_cost")                                                                                                      \
	X(resized, "resized")                                                                                                                  \
	X(dot, ".")                                                                                                                            \
	X(doubledot, "..")                                                                                                                     \
	X(draw, "draw")                                                                                                                        \
	X(hide, "hide")                                                                                                                        \
	X(visibility_changed, "visibility_changed")                                                                                            \
	X(input_event, "input_event")                                                                                                          \
	X(_input_event, "_input_event")                                                                                                        \
	X(gui_input, "gui_input")                                                                                                              \
	X(_gui_input, "_gui_input")                                                                                                            \
	X(_update_callback, "_update_callback")                                                                                                \
	X(_toplevel_raise_self, "_toplevel_raise_self")                                                                                        \
	X(item_rect_changed, "item_rect_changed")                                                                                              \
	X(shader, "shader")                                                                                                                    \
	X(shader_unshaded, "shader/unshaded")                                                                                                  \
	X(shader_shading_mode, "shader/shading_mode")                                                                                          \
	X(tree_entered, "tree_entered")                                                                                                        \
	X(tree_exiting, "tree_exiting")                                                                                                        \
	X(tree_exited, "tree_exited")                                                                                                          \
	X(ready, "ready")                                                                                                                      \
	X(size_flags_changed, "size_flags_changed")                                                                                            \
	X(minimum_size_changed, "minimum_size_changed")                                                                                        \
	X(sleeping_state_changed, "sleeping_state_changed")                                                                                    \
	X(idle, "idle")                                                                                                                        \
	X(iteration, "iteration")                                                                                                              \
	X(update, "update")                                                                                                                    \
	X(updated, "updated")                                                                                                                  \
	X(line_separation, "line_separation")                                                                                                  \
	X(mouse_entered, "mouse_entered")                                                                                                      \
	X(mouse_exited, "mouse_exited")                                                                                                        \
	X(focus_entered, "focus_entered")                                                                                                      \
	X(focus_exited, "focus_exited")                                                                                                        \
	X(sort_children, "sort_children")                                                                                                      \
	X(finished, "finished")                                                                                                                \
	X(emission_finished, "emission_finished")                                                                                              \
	X(animation_finished, "animation_finished")                                                                                            \
	X(animation_changed, "animation_changed")                                                                                              \
	X(animation_started, "animation_started")                                                                                              \
	X(body_shape_entered, "body_shape_entered")                                                                                            \
	X(body_entered, "body_entered")                                                                                                        \
	X(body_shape_exited, "body_shape_exited")                                                                                              \
	X(body_exited, "body_exited")                                                                                                          \
	X(area_shape_entered, "area_shape_entered")                                                                                            \
	X(area_shape_exited, "area_shape_exited")                                                                                              \
	X(_body_inout, "_body_inout")                                                                                                          \
	X(_area_inout, "_area_inout")                                                                                                          \
	X(_get_gizmo_geometry, "_get_gizmo_geometry")                                                                                          \
	X(_can_gizmo_scale, "_can_gizmo_scale")                                                                                                \
	X(_physics_process, "_physics_process")                                                                                                \
	X(_process, "_process")                                                                                                                \
	X(_enter_world, "_enter_world")                                                                                                        \
	X(_exit_world, "_exit_world")                                                                                                          \
	X(_enter_tree, "_enter_tree")                                                                                                          \
	X(_exit_tree, "_exit_tree")                                                                                                            \
	X(_draw, "_draw")                                                                                                                      \
	X(_input, "_input")                                                                                                                    \
	X(_ready, "_ready")                                                                                                                    \
	X(_unhandled_input, "_unhandled_input")                                                                                                \
	X(_unhandled_key_input, "_unhandled_key_input")                                                                                        \
	X(_pressed, "_pressed")                                                                                                                \
	X(_toggled, "_toggled")                                                                                                                \
	X(_update_scroll, "_update_scroll")                                                                                                    \
	X(_update_xform, "_update_xform")                                                                                                      \
	X(_clips_input, "_clips_input")                                                                                                        \
	X(_proxgroup_add, "_proxgroup_add")                                                                                                    \
	X(_proxgroup_remove, "_proxgroup_remove")                                                                                              \
	X(grouped, "grouped")                                                                                                                  \
	X(ungrouped, "ungrouped")                                                                                                              \
	X(has_point, "has_point")                                                                                                              \
	X(get_drag_data, "get_drag_data")                                                                                                      \
	X(can_drop_data, "can_drop_data")                                                                                                      \
	X(drop_data, "drop_data")                                                                                                              \
	X(screen_entered, "screen_entered")                                                                                                    \
	X(screen_exited, "screen_exited")                                                                                                      \
	X(viewport_entered, "viewport_entered")                                                                                                \
	X(viewport_exited, "viewport_exited")                                                                                                  \
	X(camera_entered, "camera_entered")                                                                                                    \
	X(camera_exited, "camera_exited")                                                                                                      \
	X(_body_enter_tree, "_body_enter_tree")                                                                                                \
	X(_body_exit_tree, "_body_exit_tree")                                                                                                  \
	X(_area_enter_tree, "_area_enter_tree")                                                                                                \
	X(_area_exit_tree, "_area_exit_tree")                                                                                                  \
	X(changed, "changed")                                                                                                                  \
	X(_shader_changed, "_shader_changed")                                                                                                  \
	X(_spatial_editor_group, "_spatial_editor_group")                                                                                      \
	X(_request_gizmo, "_request_gizmo")                                                                                                    \
	X(offset, "offset")                                                                                                                    \
	X(unit_offset, "unit_offset")                                                                                                          \
	X(rotation_mode, "rotation_mode")                                                                                                      \
	X(rotate, "rotate")                                                                                                                    \
	X(v_offset, "v_offset")                                                                                                                \
	X(h_offset, "h_offset")                                                                                                                \
	X(position, "position")                                                                                                                \
	X(rotation_degrees, "rotation_degrees")                                                                                                \
	X(scale, "scale")                                                                                                                      \
	X(_update_remote, "_update_remote")                                                                                                    \
	X(_update_pairs, "_update_pairs")                                                                                                      \
	X(area_entered, "area_entered")                                                                                                        \
	X(area_exited, "area_exited")                                                                                                          \
	X(_get_minimum_size, "_get_minimum_size")                                                                                              \
	X(_im_update, "_im_update")                                                                                                            \
	X(_queue_update, "_queue_update")                                                                                                      \
	X(baked_light_changed, "baked_light_changed")                                                                                          \
	X(_baked_light_changed, "_baked_light_changed")                                                                                        \
	X(_mouse_enter, "_mouse_enter")                                                                                                        \
	X(_mouse_exit, "_mouse_exit")                                                                                                          \
	X(frame_changed, "frame_changed")                                                                                                      \
	X(playback_speed, "playback/speed")                                                                                                    \
	X(playback_active, "playback/active")                                                                                                  \
	X(autoplay, "autoplay")                                                                                                                \
	X(blend_times, "blend_times")                                                                                                          \
	X(speed, "speed")                                                                                                                      \
	X(_default, "default")                                                                                                                 \
	X(node_configuration_warning_changed, "node_configuration_warning_changed")                                                            \
	X(output, "output")                                                                                                                    \
	X(parameters_base_path, "parameters/")                                                                                                 \
	X(tracks_changed, "tracks_changed")                                                                                                    \
	X(_mesh_changed, "_mesh_changed")                                                                                                      \
	X(idle_process, "idle_process")                                                                                                        \
	X(physics_process, "physics_process")                                                                                                  \
	X(idle_process_internal, "idle_process_internal")                                                                                      \
	X(physics_process_internal, "physics_process_internal")                                                                                \
	X(_viewports, "_viewports")                                                                                                            \
	X(tree_changed, "tree_changed")                                                                                                        \
	X(node_added, "node_added")                                                                                                            \
	X(node_removed, "node_removed")

class SceneStringNames {
	static SceneStringNames *singleton;

	SceneStringNames();

public:
	static constexpr int MAX_MATERIALS = 32;

#define X(m_name, m_text) const StringName m_name = StringName::create_static(m_text);
	SCENE_STRING_NAMES(X)
#undef X
	// The parent.
	const NodePath path_pp = NodePath("..");
	// "material/0" and on.
	StringName mesh_materials[MAX_MATERIALS];

	static void create();
	static void release();
	static SceneStringNames *get_singleton() { return singleton; }
};
