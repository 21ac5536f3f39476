/*
 * Sets up the visual script language when the module starts and takes it down in the opposite
 * order. The language goes to the script server first, then come the classes and at last both
 * groups of nodes.
 */
#include "modules/visual_script/register_types.h"

#include "core/object/class_db.h"
#include "modules/visual_script/nodes/register_nodes.h"
#include "modules/visual_script/task_flow/register_nodes.h"
#include "modules/visual_script/visual_script.h"
#include "modules/visual_script/visual_script_function_state.h"
#include "modules/visual_script/visual_script_language.h"

static VisualScriptLanguage *language = nullptr;

void register_visual_script_types() {
	language = memnew(VisualScriptLanguage);
	ScriptServer::register_language(language);
	ClassDB::register_class<QNRVisualScript>();
	// As a virtual class it can't be instantiated by name.
	ClassDB::register_virtual_class<QNRVisualScriptNode>();
	ClassDB::register_class<VisualScriptFunctionState>();
	register_visual_script_nodes();
	register_visual_script_task_nodes();
}

void unregister_visual_script_types() {
	unregister_visual_script_task_nodes();
	unregister_visual_script_nodes();
	// The server has to let go of the language before it is freed.
	ScriptServer::unregister_language(language);
	memdelete(language);
	language = nullptr;
}
