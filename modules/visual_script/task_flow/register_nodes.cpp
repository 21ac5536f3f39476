/*
 * Makes the task nodes known to `ClassDB`, so that they can be created by name, and frees the
 * shared multiplayer object at the end.
 */
#include "modules/visual_script/task_flow/register_nodes.h"

#include "core/object/class_db.h"
#include "modules/visual_script/task_flow/animation_node.h"
#include "modules/visual_script/task_flow/drag_viewer.h"
#include "modules/visual_script/task_flow/mouse_node.h"
#include "modules/visual_script/task_flow/shared_scene.h"
#include "modules/visual_script/task_flow/task_node.h"

void register_visual_script_task_nodes() {
	ClassDB::register_class<QNRHVKVisualScriptCustomNode>();
	ClassDB::register_class<QNRVisualScriptCustomNodeMouse>();
	ClassDB::register_class<QNRVisualScriptCustomNodeMultiPlayer>();
	ClassDB::register_class<QNRVisualScriptCustomNodeAnimPlayer>();
	ClassDB::register_class<QNRVisualScriptCustomNodeMouseDragViewer>();
	// Registered as virtual, because its one instance comes from `get_shared` and not from
	// `ClassDB`.
	ClassDB::register_virtual_class<HVKVisualScriptNodeInstanceCustomMultiPlayer>();
}

// Nothing happens here if no step ever asked for the shared object.
void unregister_visual_script_task_nodes() { HVKVisualScriptNodeInstanceCustomMultiPlayer::free_shared(); }
