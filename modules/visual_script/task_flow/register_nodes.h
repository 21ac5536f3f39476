/*
 * Start and end of the task nodes' registration, called in pairs.
 */
#pragma once

void register_visual_script_task_nodes();
void unregister_visual_script_task_nodes();
