#include "modules/visual_script/task_flow/register_nodes.h"

#include "core/object/class_db.h"

void register_visual_script_task_nodes() {}

// What nodes share process-wide goes here.
void unregister_visual_script_task_nodes() {}
