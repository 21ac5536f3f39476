/*
 * Makes the visual script nodes available in two passes. The first registers the classes with
 * ClassDB, so that nodes can be created by class name and their bound methods and properties
 * become known. The second lets the families add their kinds by name, as register_property_nodes
 * does for the set and get nodes.
 */
#include "modules/visual_script/nodes/register_nodes.h"

#include "core/object/class_db.h"
#include "modules/visual_script/nodes/built_in_functions.h"
#include "modules/visual_script/nodes/comment.h"
#include "modules/visual_script/nodes/composition.h"
#include "modules/visual_script/nodes/constants.h"
#include "modules/visual_script/nodes/emit_signal.h"
#include "modules/visual_script/nodes/expression.h"
#include "modules/visual_script/nodes/flow_control.h"
#include "modules/visual_script/nodes/function_call.h"
#include "modules/visual_script/nodes/input_action.h"
#include "modules/visual_script/nodes/lists.h"
#include "modules/visual_script/nodes/node_kinds.h"
#include "modules/visual_script/nodes/operators.h"
#include "modules/visual_script/nodes/properties.h"
#include "modules/visual_script/nodes/scene_access.h"
#include "modules/visual_script/nodes/scripted_nodes.h"
#include "modules/visual_script/nodes/variables.h"
#include "modules/visual_script/nodes/yields.h"
#include "modules/visual_script/visual_script_function.h"
#include "modules/visual_script/visual_script_language.h"

// A family of nodes adds a line for each class, and one for its kinds by name when it has any.
void register_visual_script_nodes() {
	// Scripts that store a node refer to it by class name, so a class without a line here can't be
	// restored from them.
	ClassDB::register_class<QNRVisualScriptFunction>();
	// A virtual registration makes the class known by name but doesn't allow instances of it,
	// unlike the other lines.
	ClassDB::register_virtual_class<VisualScriptLists>();
	ClassDB::register_class<VisualScriptComposeArray>();
	ClassDB::register_class<QNRVisualScriptOperator>();
	ClassDB::register_class<QNRVisualScriptVariableSet>();
	ClassDB::register_class<QNRVisualScriptVariableGet>();
	ClassDB::register_class<QNRVisualScriptConstant>();
	ClassDB::register_class<QNRVisualScriptIndexGet>();
	ClassDB::register_class<QNRVisualScriptIndexSet>();
	ClassDB::register_class<QNRVisualScriptGlobalConstant>();
	ClassDB::register_class<QNRVisualScriptClassConstant>();
	ClassDB::register_class<QNRVisualScriptMathConstant>();
	ClassDB::register_class<QNRVisualScriptBasicTypeConstant>();
	ClassDB::register_class<QNRVisualScriptEngineSingleton>();
	ClassDB::register_class<QNRVisualScriptSceneNode>();
	ClassDB::register_class<QNRVisualScriptSceneTree>();
	ClassDB::register_class<QNRVisualScriptResourcePath>();
	ClassDB::register_class<QNRVisualScriptSelf>();
	ClassDB::register_class<QNRVisualScriptCustomNode>();
	ClassDB::register_class<QNRVisualScriptSubCall>();
	ClassDB::register_class<QNRVisualScriptComment>();
	ClassDB::register_class<QNRVisualScriptConstructor>();
	ClassDB::register_class<QNRVisualScriptLocalVar>();
	ClassDB::register_class<QNRVisualScriptLocalVarSet>();
	ClassDB::register_class<QNRVisualScriptInputAction>();
	ClassDB::register_class<QNRVisualScriptDeconstruct>();
	ClassDB::register_class<QNRVisualScriptPreload>();
	ClassDB::register_class<QNRVisualScriptTypeCast>();
	ClassDB::register_class<QNRVisualScriptFunctionCall>();
	// The common base of these two, VisualScriptPropertyNode, gets no line. Both name
	// QNRVisualScriptNode as their parent in OBJECT_CLASS, so ClassDB sees them directly below
	// that class.
	ClassDB::register_class<QNRVisualScriptPropertySet>();
	ClassDB::register_class<QNRVisualScriptPropertyGet>();
	ClassDB::register_class<QNRVisualScriptEmitSignal>();
	ClassDB::register_class<QNRVisualScriptReturn>();
	ClassDB::register_class<QNRVisualScriptCondition>();
	ClassDB::register_class<QNRVisualScriptWhile>();
	ClassDB::register_class<QNRVisualScriptIterator>();
	ClassDB::register_class<QNRVisualScriptSequence>();
	ClassDB::register_class<QNRVisualScriptSwitch>();
	ClassDB::register_class<QNRVisualScriptSelect>();
	ClassDB::register_class<QNRVisualScriptYield>();
	ClassDB::register_class<QNRVisualScriptYieldSignal>();
	ClassDB::register_class<QNRVisualScriptBuiltinFunc>();
	ClassDB::register_class<QNRVisualScriptExpression>();

	// These calls follow the class list, so that a name added by a family leads to a class that
	// ClassDB already knows.
	register_node_types();
	register_function_call_nodes();
	// Adds "functions/set" and "functions/get" to the language, so the language singleton has to
	// be created before this function is called.
	register_property_nodes();
	register_emit_signal_node();
	register_builtin_func_nodes();
	register_visual_script_flow_control_nodes();
	register_yield_node_types();
	register_expression_node();
}

// Undoes nothing: what was registered above stays registered.
void unregister_visual_script_nodes() {}
