/*
 * Registers node kinds with VisualScriptLanguage under path-like names, so that tools can create a
 * node from its name. Kinds with a class of their own are registered by that class. Operators,
 * waits, deconstructors and constructors share a class per group, and there a creation function
 * receives the name and works out from it how to set up the new node. Tables used both for
 * registering and for creating keep the two sides in agreement. VisualScriptLanguage::singleton
 * has to exist before either register function runs.
 */
#include "modules/visual_script/nodes/node_kinds.h"

#include "modules/visual_script/nodes/comment.h"
#include "modules/visual_script/nodes/composition.h"
#include "modules/visual_script/nodes/constants.h"
#include "modules/visual_script/nodes/input_action.h"
#include "modules/visual_script/nodes/lists.h"
#include "modules/visual_script/nodes/operators.h"
#include "modules/visual_script/nodes/scene_access.h"
#include "modules/visual_script/nodes/scripted_nodes.h"
#include "modules/visual_script/nodes/variables.h"
#include "modules/visual_script/nodes/yields.h"
#include "modules/visual_script/visual_script_language.h"

#include <iterator>

// By `Variant::Operator`.
static constexpr const char *OPERATOR_KINDS[] = {
	"operators/compare/equal",
	"operators/compare/not_equal",
	"operators/compare/less",
	"operators/compare/less_equal",
	"operators/compare/greater",
	"operators/compare/greater_equal",
	"operators/math/add",
	"operators/math/subtract",
	"operators/math/multiply",
	"operators/math/divide",
	"operators/math/negate",
	"operators/math/positive",
	"operators/math/remainder",
	"operators/math/string_concat",
	"operators/bitwise/shift_left",
	"operators/bitwise/shift_right",
	"operators/bitwise/bit_and",
	"operators/bitwise/bit_or",
	"operators/bitwise/bit_xor",
	"operators/bitwise/bit_negate",
	"operators/logic/and",
	"operators/logic/or",
	"operators/logic/xor",
	"operators/logic/not",
	"operators/logic/in",
};
// Catches a missing or surplus name, but not a wrong order. The position is the operator's number,
// so names have to be moved together with the enum.
static_assert(std::size(OPERATOR_KINDS) == Variant::OP_MAX);

// Read twice: register_yield_node_types registers each name, and create_yield_node looks up the
// mode for it. A new wait kind needs only a line here.
static constexpr struct {
	const char *name;
	QNRVisualScriptYield::YieldMode mode;
} YIELD_KINDS[] = {
	{ "functions/wait/wait_frame", QNRVisualScriptYield::YIELD_FRAME },
	{ "functions/wait/wait_physics_frame", QNRVisualScriptYield::YIELD_PHYSICS_FRAME },
	{ "functions/wait/wait_time", QNRVisualScriptYield::YIELD_WAIT },
	{ "functions/yield", QNRVisualScriptYield::YIELD_RETURN },
};

// Each type yields a kind named after it, such as "functions/deconstruct/Vector2". A type added
// here is registered and recognised without further changes.
static constexpr Variant::Type DECONSTRUCTED_TYPES[] = { Variant::VECTOR2, Variant::VECTOR3, Variant::COLOR, Variant::RECT2,
	Variant::TRANSFORM2D, Variant::PLANE, Variant::QUAT, Variant::AABB, Variant::BASIS, Variant::TRANSFORM };

static Ref<QNRVisualScriptNode> create_operator_node(const String &p_name) {
	Ref<QNRVisualScriptOperator> node;
	node.instance();
	// Compares the full name, as registered, with each entry and uses the index as operator:
	// "operators/math/add" is found at 6. A name that matches none leaves the node with its
	// default operator, OP_ADD.
	for (int i = 0; i < Variant::OP_MAX; ++i) {
		if (p_name == OPERATOR_KINDS[i]) {
			node->set_operator(Variant::Operator(i));
		}
	}
	return node;
}

static Ref<QNRVisualScriptNode> create_yield_node(const String &p_name) {
	Ref<QNRVisualScriptYield> node;
	node.instance();
	for (const auto &kind : YIELD_KINDS) {
		if (p_name == kind.name) {
			// Several kinds share this one class and differ just in the mode set here.
			node->set_yield_mode(kind.mode);
		}
	}
	return node;
}

static Ref<QNRVisualScriptNode> create_deconstruct_node(const String &p_name) {
	Ref<QNRVisualScriptDeconstruct> node;
	node.instance();
	for (const Variant::Type type : DECONSTRUCTED_TYPES) {
		// Slices count from 0, so slice 2 of "functions/deconstruct/Vector2" is "Vector2". This
		// relies on the prefix having exactly two parts, as in register_node_types.
		if (p_name.get_slice("/", 2) == Variant::get_type_name(type)) {
			node->set_deconstruct_type(type);
		}
	}
	return node;
}

// A name such as "functions/constructors/Vector2(x, y)", or with one argument "functions/constructors/float(int)".
static String get_constructor_kind(Variant::Type p_type, const MethodInfo &p_constructor) {
	String arguments;
	for (const PropertyInfo &argument : p_constructor.args) {
		// A lone argument is shown by its type, so that conversions to one type stay distinct even
		// if their arguments have the same name. The comma is added only once there is text, which
		// avoids a leading one.
		arguments +=
				(arguments.empty() ? "" : ", ") + (p_constructor.args.size() == 1 ? Variant::get_type_name(argument.type) : argument.name);
	}
	return "functions/constructors/" + Variant::get_type_name(p_type) + "(" + arguments + ")";
}

// Finds the constructor by building the name of each candidate and comparing, instead of parsing
// the name. Whatever lists these kinds therefore has to build the names just as
// get_constructor_kind does.
static Ref<QNRVisualScriptNode> create_constructor_node(const String &p_name) {
	// Starts after Nil, which has nothing to construct.
	for (int i = Variant::NIL + 1; i < Variant::VARIANT_MAX; ++i) {
		const Variant::Type type = Variant::Type(i);
		List<MethodInfo> constructors;
		Variant::get_constructor_list(type, &constructors);
		// The last of those that share a name.
		for (auto *constructor = constructors.back(); constructor; constructor = constructor->prev()) {
			// Constructors without arguments are passed over, so a name like
			// "functions/constructors/Vector2()" finds nothing.
			if (!constructor->get().args.empty() && p_name == get_constructor_kind(type, constructor->get())) {
				Ref<QNRVisualScriptConstructor> node;
				node.instance();
				// The node needs both: the type to build and the signature that was matched.
				node->set_constructor_type(type);
				node->set_constructor(constructor->get());
				return node;
			}
		}
	}
	// Reached when no candidate matched. The caller gets an empty Ref, which it has to check
	// before use.
	FAIL_NOW_V(Ref<QNRVisualScriptNode>(), "No built-in type has the constructor '" + p_name + "'.");
}

void register_node_types() {
	VisualScriptLanguage *language = VisualScriptLanguage::singleton;
	language->add_node_class<QNRVisualScriptVariableSet>("data/set_variable");
	language->add_node_class<QNRVisualScriptVariableGet>("data/get_variable");
	language->add_node_class<QNRVisualScriptEngineSingleton>("data/engine_singleton");
	language->add_node_class<QNRVisualScriptSceneNode>("data/scene_node");
	language->add_node_class<QNRVisualScriptSceneTree>("data/scene_tree");
	language->add_node_class<QNRVisualScriptResourcePath>("data/resource_path");
	language->add_node_class<QNRVisualScriptSelf>("data/self");
	language->add_node_class<QNRVisualScriptComment>("data/comment");
	language->add_node_class<QNRVisualScriptLocalVar>("data/get_local_variable");
	language->add_node_class<QNRVisualScriptLocalVarSet>("data/set_local_variable");
	language->add_node_class<QNRVisualScriptPreload>("data/preload");
	language->add_node_class<QNRVisualScriptInputAction>("data/action");
	language->add_node_class<QNRVisualScriptConstant>("constants/constant");
	language->add_node_class<QNRVisualScriptMathConstant>("constants/math_constant");
	language->add_node_class<QNRVisualScriptClassConstant>("constants/class_constant");
	language->add_node_class<QNRVisualScriptGlobalConstant>("constants/global_constant");
	language->add_node_class<QNRVisualScriptBasicTypeConstant>("constants/basic_type_constant");
	language->add_node_class<QNRVisualScriptCustomNode>("custom/custom_node");
	language->add_node_class<QNRVisualScriptSubCall>("custom/sub_call");
	language->add_node_class<QNRVisualScriptIndexGet>("index/get_index");
	language->add_node_class<QNRVisualScriptIndexSet>("index/set_index");
	// One function serves all the operators, since it is given the name and can find the operator
	// again.
	for (const char *name : OPERATOR_KINDS) {
		language->add_register_func(name, create_operator_node);
	}
	// Sits among the logic operators by name but has a class of its own, as it is not a
	// Variant::Operator.
	language->add_node_class<QNRVisualScriptSelect>("operators/logic/select");
	for (const Variant::Type type : DECONSTRUCTED_TYPES) {
		// The type name has to be the last part, where create_deconstruct_node looks for it.
		language->add_register_func("functions/deconstruct/" + Variant::get_type_name(type), create_deconstruct_node);
	}
	language->add_node_class<VisualScriptComposeArray>("functions/compose_array");
	// One for each constructor of each type.
	language->add_register_func("functions/constructors/", create_constructor_node);
}

void register_yield_node_types() {
	for (const auto &kind : YIELD_KINDS) {
		VisualScriptLanguage::singleton->add_register_func(kind.name, create_yield_node);
	}
	// Has its own class and no mode to look up, so it is not in YIELD_KINDS.
	VisualScriptLanguage::singleton->add_node_class<QNRVisualScriptYieldSignal>("functions/yield_signal");
}
