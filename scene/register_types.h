// The classes of each area, for `register_scene_types`, which calls these functions in their order here.
//
// The order of the classes stays, within each function too: `ClassDB` lists classes and numbers their methods as they come, and
// projects and tools see both. So some stand away from their like, and some areas come twice.
#pragma once

void register_basic_node_types();
void register_gui_types();
void register_skeleton_types();
void register_animation_types();
void register_3d_types();
void register_shader_types();
void register_2d_types();
void register_resource_types();
void register_way_2d_types();
void register_scene_tree_types();
