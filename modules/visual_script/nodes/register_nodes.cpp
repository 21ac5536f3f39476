#include "modules/visual_script/nodes/register_nodes.h"

#include "core/object/class_db.h"
#include "modules/visual_script/visual_script_function.h"
#include "modules/visual_script/visual_script_language.h"

// A family of nodes adds a line for each class, and one for its kinds by name when it has any.
void register_visual_script_nodes() { ClassDB::register_class<QNRVisualScriptFunction>(); }

void unregister_visual_script_nodes() {}
