#include "modules/visual_script/nodes/register_nodes.h"

#include "core/object/class_db.h"
#include "modules/visual_script/nodes/built_in_functions.h"
#include "modules/visual_script/nodes/emit_signal.h"
#include "modules/visual_script/nodes/expression.h"
#include "modules/visual_script/nodes/flow_control.h"
#include "modules/visual_script/nodes/function_call.h"
#include "modules/visual_script/nodes/properties.h"
#include "modules/visual_script/visual_script_function.h"
#include "modules/visual_script/visual_script_language.h"

// A family of nodes adds a line for each class, and one for its kinds by name when it has any.
void register_visual_script_nodes() {
	ClassDB::register_class<QNRVisualScriptFunction>();
	ClassDB::register_class<QNRVisualScriptTypeCast>();
	ClassDB::register_class<QNRVisualScriptFunctionCall>();
	ClassDB::register_class<QNRVisualScriptPropertySet>();
	ClassDB::register_class<QNRVisualScriptPropertyGet>();
	ClassDB::register_class<QNRVisualScriptEmitSignal>();
	ClassDB::register_class<QNRVisualScriptReturn>();
	ClassDB::register_class<QNRVisualScriptCondition>();
	ClassDB::register_class<QNRVisualScriptWhile>();
	ClassDB::register_class<QNRVisualScriptIterator>();
	ClassDB::register_class<QNRVisualScriptSequence>();
	ClassDB::register_class<QNRVisualScriptSwitch>();
	ClassDB::register_class<QNRVisualScriptBuiltinFunc>();
	ClassDB::register_class<QNRVisualScriptExpression>();

	register_function_call_nodes();
	register_property_nodes();
	register_emit_signal_node();
	register_builtin_func_nodes();
	register_visual_script_flow_control_nodes();
	register_expression_node();
}

void unregister_visual_script_nodes() {}
