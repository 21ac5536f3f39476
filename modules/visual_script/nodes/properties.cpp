/*
 * Implements the visual script nodes that set and get one property, or just one member of its
 * value. While a script is edited, the node classes describe ports, captions and editor choices.
 * create_node_instance copies their settings into a small runtime object, whose step picks the
 * target by call mode: the script's owner, a node found by path, or the first input. The material
 * of the node at from_node_path serves as a second target, but is tried first in node path mode. A
 * failed access to a legacy name gives a warning instead of an error.
 */
#include "modules/visual_script/nodes/properties.h"

#include "core/translation/translation.h"
#include "modules/visual_script/visual_script_language.h"
#include "scene/3d/drawing/mesh_instance.h"

// Searches for the name inside the list, so "switch" matches as well as "function_switch". Both
// _fail methods ask only after an access has failed, so a target that still has such a property is
// used without a warning.
bool hvk_is_legacy_properties(const StringName &p_property) {
	// Parts of the list count, too.
	static const String legacy_properties = "function_switch,";
	if (legacy_properties.find(p_property) < 0) {
		return false;
	}
	PRINT_WARNING(vformat("This property('%s')has been removed since V6.7 .", p_property));
	return true;
}

// Constructs the type without arguments, such as a zero Vector2, to have a value whose members can
// be listed or read when no real one is at hand. The error is dropped, so callers see only the
// returned value.
static Variant make_default(Variant::Type p_type) {
	Variant::CallError error;
	return Variant::construct(p_type, nullptr, 0, error);
}

// What runs

class VisualScriptPropertyInstance : public VisualScriptNodeInstance {
protected:
	// Of the node at `from_node_path`. Empty when that shows none.
	Ref<Material> _find_material() const {
		// Casting a null owner gives null, so a missing owner, an owner that is no Node and an
		// empty path all end in no material.
		const Node *owner = from_node_path.is_empty() ? nullptr : Object::cast_to<Node>(script_instance->get_owner());
		Node *node = owner ? owner->get_node_or_null(from_node_path) : nullptr;
		if (!node) {
			return Ref<Material>();
		}
		const MeshInstance *mesh_instance = Object::cast_to<MeshInstance>(node);
		// Only surface 0 is looked at, and its material may itself be null. A mesh instance
		// without surfaces falls through to the class check below.
		if (mesh_instance && mesh_instance->get_surface_material_count() > 0) {
			return mesh_instance->get_surface_material(0);
		}
		// Class and getter are both used by name, so no CSG header is needed here. is_parent_class
		// also accepts classes derived from the listed ones.
		for (const char *solid : { "CSGBox", "CSGCylinder", "CSGMesh", "CSGPolygon", "CSGSphere", "CSGTorus" }) {
			if (ClassDB::is_parent_class(node->get_class_name(), solid)) {
				return Ref<Material>(node->call("get_material"));
			}
		}
		return Ref<Material>();
	}

public:
	// The pointer and the mode have no initial value, so create_node_instance must set them before
	// the first step.
	VisualScriptInstance *script_instance;
	int call_mode;
	NodePath node_path;
	StringName property;
	StringName index;
	NodePath from_node_path;
};

class VisualScriptNodeInstancePropertySet : public VisualScriptPropertyInstance {
	// These overloads hide the difference between an object, reached with get and set, and a
	// Variant, reached with get_named and set_named, so that apply_property_set is written once. A
	// Material picks the Object versions through its base class.
	Variant _read(const Object &p_target, bool *r_valid) const { return p_target.get(property, r_valid); }
	Variant _read(const Variant &p_target, bool *r_valid) const { return p_target.get_named(property, r_valid); }
	void _write(Object &r_target, const Variant &p_value, bool *r_valid) const { r_target.set(property, p_value, r_valid); }
	void _write(Variant &r_target, const Variant &p_value, bool *r_valid) const { r_target.set_named(property, p_value, r_valid); }

	// The target is an object, or a value that changes in place.
	template <typename T>
	bool apply_property_set(T &r_target, const Variant &p_value) const {
		// False means that the target did not take the property, and callers then try the material
		// or report the failure. With an index or operator the value is read, changed and written
		// back: adding 2 to member x of a property holding (1, 5) computes 1 + 2, puts 3 into the
		// value read and writes (3, 5).
		bool is_valid = false;
		// A plain assignment never reads the property, so it also suits one that can't be read.
		if (!needs_get) {
			_write(r_target, p_value, &is_valid);
			return is_valid;
		}
		Variant whole = _read(r_target, &is_valid);
		Variant part = p_value;
		if (assign_op != QNRVisualScriptPropertySet::ASSIGN_OP_NONE) {
			// Indexed by AssignOp, so both orders must match: ASSIGN_OP_SUB is 2 and picks
			// OP_SUBTRACT. OP_MAX merely fills the place of ASSIGN_OP_NONE, which the condition
			// above keeps out. The assertion checks the length, not the order.
			static constexpr Variant::Operator OPERATORS[] = { Variant::OP_MAX, Variant::OP_ADD, Variant::OP_SUBTRACT, Variant::OP_MULTIPLY,
				Variant::OP_DIVIDE, Variant::OP_MODULE, Variant::OP_SHIFT_LEFT, Variant::OP_SHIFT_RIGHT, Variant::OP_BIT_AND,
				Variant::OP_BIT_OR, Variant::OP_BIT_XOR };
			static_assert(std::size(OPERATORS) == QNRVisualScriptPropertySet::ASSIGN_OP_MAX);
			const Variant::Operator op = OPERATORS[assign_op];
			// With an index, is_valid now tells whether the member was found; without one it still
			// tells whether the read above worked.
			const Variant old = index != StringName() ? whole.get_named(index, &is_valid) : whole;
			if (!is_valid) {
				return false;
			}
			bool fits = true;
			part = Variant();
			Variant::evaluate(op, old, p_value, part, fits);
			if (!fits) {
				// Nothing is written, yet the answer is true: the error is already printed, and
				// false would make callers try the material or report a second failure.
				PRINT_ERROR(vformat("Invalid operands '%s' and '%s' in operator '%s' on property '%s' in '%s'.",
						Variant::get_type_name(old.get_type()), Variant::get_type_name(p_value.get_type()), Variant::get_operator_name(op),
						property, script_instance->get_script()->get_path()));
				return true;
			}
		}
		if (index != StringName()) {
			whole.set_named(index, part, &is_valid);
		} else {
			whole = part;
		}
		// A vector or similar value in `whole` is a copy, so without this write the target would
		// keep its old member.
		_write(r_target, whole, &is_valid);
		return is_valid;
	}

	bool set_on_from_node_material(const Variant &p_value) const {
		// The Ref holds the material through the whole read and write, even if a setter makes the
		// node drop it.
		const Ref<Material> material = _find_material();
		return material.is_valid() && apply_property_set(const_cast<Material &>(*material.ptr()), p_value);
	}

	int _fail(const Variant &p_value, const String &p_note, const String &p_type, Variant::CallError &r_error, String &r_error_text) const {
		// For a legacy name r_error stays untouched, so the step ends like a successful one apart
		// from the warning.
		if (hvk_is_legacy_properties(property)) {
			return 0;
		}
		return fail_step(r_error, r_error_text,
				"Invalid set value '" + String(p_value) + "'" + p_note + " on property '" + String(property) + "' of type " + p_type);
	}

public:
	QNRVisualScriptPropertySet::AssignOp assign_op;
	bool needs_get;

	void get_negation_source(StringName &r_property, Object *&r_object, NodePath &r_path) const override {
		// The index is not reported, and r_object may be null because the owner is handed on
		// unchecked.
		r_property = property;
		r_object = script_instance->get_owner();
		r_path = node_path;
	}

	int step(const Variant **p_inputs, Variant **p_outputs, StartMode, Variant *, Variant::CallError &r_error,
			String &r_error_text) override {
		switch (call_mode) {
			case QNRVisualScriptPropertySet::CALL_MODE_SELF: {
				// The owner comes first, and the material only when the owner refuses. Operands
				// that don't fit count as handled, so the material is left alone then.
				Object *owner = script_instance->get_owner();
				if (!owner) {
					r_error.error = Variant::CallError::CALL_ERROR_INSTANCE_IS_NULL;
				} else if (!apply_property_set(*owner, *p_inputs[0]) && !set_on_from_node_material(*p_inputs[0])) {
					return _fail(*p_inputs[0], "", owner->get_class(), r_error, r_error_text);
				}
				return 0;
			}
			case QNRVisualScriptPropertySet::CALL_MODE_NODE_PATH: {
				// Here the material goes first: if it takes the property, the node at node_path is
				// not even looked up.
				if (Object::cast_to<Node>(script_instance->get_owner()) && set_on_from_node_material(*p_inputs[0])) {
					return 0;
				}
				Node *node = find_node(script_instance, node_path, r_error, r_error_text);
				if (!node) {
					return 0;
				}
				// Kept for the error text, as the node may be gone by the time _fail runs.
				const StringName type = node->get_class_name();
				// A value, since reading a property may free the node.
				Variant target = node;
				return apply_property_set(target, *p_inputs[0]) ? 0 : _fail(*p_inputs[0], "", type, r_error, r_error_text);
			}
			case QNRVisualScriptPropertySet::CALL_MODE_INSTANCE:
			case QNRVisualScriptPropertySet::CALL_MODE_BASIC_TYPE: {
				// The inputs are const, so a copy of the Variant is changed and passed on as the
				// output: setting x to 5 on (1, 2) outputs (5, 2) and leaves the input alone. The
				// output is filled after a failure, too.
				Variant target = *p_inputs[0];
				if (!apply_property_set(target, *p_inputs[1]) && !set_on_from_node_material(*p_inputs[1])) {
					_fail(*p_inputs[1], " (" + Variant::get_type_name(p_inputs[1]->get_type()) + ")",
							Variant::get_type_name(target.get_type()), r_error, r_error_text);
				}
				*p_outputs[0] = std::move(target);
				return 0;
			}
		}
		return 0;
	}
};

class VisualScriptNodeInstancePropertyGet : public VisualScriptPropertyInstance {
	bool get_from_node_material(Variant &r_value) const {
		// Stays false without a material, so one flag covers both a missing material and a missing
		// property.
		bool is_valid = false;
		const Ref<Material> material = _find_material();
		if (material.is_valid()) {
			r_value = material->get(property, &is_valid);
		}
		return is_valid;
	}

	void _take(Variant &&p_value, Variant &r_output) const {
		// With an index just that member goes out, such as 3 for "y" of (1, 3). Otherwise the
		// whole value is moved, which saves a copy.
		r_output = index != StringName() ? p_value.get_named(index) : std::move(p_value);
	}

	int _fail(const String &p_text, Variant::CallError &r_error, String &r_error_text) const {
		return hvk_is_legacy_properties(property) ? 0 : fail_step(r_error, r_error_text, p_text);
	}

public:
	int step(const Variant **p_inputs, Variant **p_outputs, StartMode, Variant *, Variant::CallError &r_error,
			String &r_error_text) override {
		Variant &output = *p_outputs[0];
		bool is_valid = false;
		if (call_mode == QNRVisualScriptPropertyGet::CALL_MODE_NODE_PATH) {
			// As when setting by path, the material is asked before the node.
			if (Object::cast_to<Node>(script_instance->get_owner()) && get_from_node_material(output)) {
				return 0;
			}
			const Node *node = find_node(script_instance, node_path, r_error, r_error_text);
			if (!node) {
				return 0;
			}
			// Taken before the read, since that may free the node and the error text needs its
			// name.
			const StringName name = node->get_name();
			_take(node->get(property, &is_valid), output);
			return is_valid ? 0 : _fail(vformat(tr("Invalid index property name '%s' in node %s."), property, name), r_error, r_error_text);
		}
		if (call_mode == QNRVisualScriptPropertyGet::CALL_MODE_SELF) {
			const Object *owner = script_instance->get_owner();
			if (!owner) {
				r_error.error = Variant::CallError::CALL_ERROR_INSTANCE_IS_NULL;
				return 0;
			}
			_take(owner->get(property, &is_valid), output);
		} else if (get_input_port_count() > 0) {
			// The instance and basic type modes read from the first input. Without an input port
			// is_valid stays false, and just the material is left to ask.
			const Variant target = *p_inputs[0];
			_take(target.get_named(property, &is_valid), output);
		}
		// Groups as (is_valid || material) ? 0 : failure. The material is read only when the
		// target lacks the property, and its value then replaces the output.
		return is_valid || get_from_node_material(output) ? 0 : _fail(tr("Invalid index property name."), r_error, r_error_text);
	}
};

// Both kinds of nodes

void VisualScriptPropertyNode::update_base_type() {
	// The path of a node with the type 1 stands for that node's material.
	if (call_mode == TARGET_NODE_PATH && !hvk_get_from_node_path().is_empty() && hvk_get_from_node_property_type() == 1) {
		// For other paths, and for the instance and basic type modes, neither branch applies and
		// base_type keeps its value.
		base_type = "SpatialMaterial";
	} else if (call_mode == TARGET_SELF) {
		base_type = resolve_base_type();
	}
}

void VisualScriptPropertyNode::_base_path_changed() {
	if (!hvk_get_from_node_path().is_empty() && hvk_get_from_node_property_type() == 1) {
		// Must happen before update_base_type, which checks whether the from path is empty.
		hvk_set_from_node_path(base_path);
	}
	update_base_type();
}

void VisualScriptPropertyNode::_offer_indices(PropertyInfo &r_property, Variant::Type p_type) const {
	List<PropertyInfo> members;
	make_default(p_type).get_property_list(&members);
	// Each name gets a comma in front, so a Vector2 gives ",x,y". The leading comma makes an empty
	// first choice, which stands for the whole value.
	String names;
	for (const PropertyInfo &member : members) {
		names += "," + member.name;
	}
	r_property.type = Variant::STRING;
	r_property.hint = PROPERTY_HINT_ENUM;
	r_property.hint_string = names;
	// With no members to offer, an empty index is neither shown nor stored. One that is set stays
	// stored but hidden, so saving the script doesn't lose it.
	if (names.empty()) {
		// The type may just not be known.
		r_property.usage = index == StringName() ? 0 : PROPERTY_USAGE_NOEDITOR;
	}
}

String VisualScriptPropertyNode::get_text() const {
	// Indexed by call mode. Basic type is answered before the table is used, as in "On Vector2",
	// and a mode out of range gives an empty name instead of a read past the end.
	static constexpr const char *NAMES[] = { "Self", "Scene Node", "Instance" };
	const String name = call_mode == TARGET_BASIC_TYPE			  ? Variant::get_type_name(basic_type)
			: call_mode >= 0 && call_mode < int(std::size(NAMES)) ? String(NAMES[call_mode])
																  : String();
	return "On " + name;
}

void VisualScriptPropertyNode::validate_property_info(PropertyInfo &r_property) const {
	VisualScriptTargetNode::validate_property_info(r_property);
	if (r_property.name == "property") {
		_offer_members(r_property, VISUAL_SCRIPT_HINT_PROPERTY_OF_TYPE);
	}
}

// Both classes call this after binding their methods, since setters and getters are given by name.
// "property" stands before "index" because set_property of the set node empties the index: values
// applied in this order keep both.
void VisualScriptPropertyNode::_bind_properties(const StringName &p_class, const char *p_script_prefix, PropertyHint p_index_hint) {
	const struct {
		PropertyInfo info;
		const char *setter;
		const char *getter;
	} properties[] = {
		{ PropertyInfo(Variant::INT, "set_mode", PROPERTY_HINT_ENUM, "Self,Node Path,Instance,Basic Type"), "set_call_mode",
				"get_call_mode" },
		{ PropertyInfo(Variant::STRING, "base_type", PropertyHint(VISUAL_SCRIPT_HINT_CLASS), "Object"), "set_base_type", "get_base_type" },
		{ PropertyInfo(Variant::STRING, "base_script", PROPERTY_HINT_FILE, get_script_file_choices(p_script_prefix)), "set_base_script",
				"get_base_script" },
		{ PropertyInfo(Variant::INT, "type_cache", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_NOEDITOR | PROPERTY_USAGE_ENGINE_INTERNAL),
				"_set_type_cache", "_get_type_cache" },
		{ PropertyInfo(Variant::INT, "basic_type", PROPERTY_HINT_ENUM, get_type_choices("Nil")), "set_basic_type", "get_basic_type" },
		{ PropertyInfo(Variant::NODE_PATH, "node_path", PropertyHint(VISUAL_SCRIPT_HINT_NODE_PATH)), "set_base_path", "get_base_path" },
		{ PropertyInfo(Variant::STRING, "property"), "set_property", "get_property" },
		{ PropertyInfo(Variant::STRING, "index", p_index_hint), "set_index", "get_index" },
	};
	for (const auto &property : properties) {
		ClassDB::add_property(p_class, property.info, property.setter, property.getter);
	}
}

// The flag is stored with the node but not shown in the editor. Its two accessors must be bound
// first, so callers run bind_unknown_flag before this.
static void bind_unknown_property(const StringName &p_class) {
	ClassDB::add_property(p_class, PropertyInfo(Variant::BOOL, "hvk_unknown", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_NOEDITOR),
			"hvk_set_unknown", "hvk_get_unknown");
}

// p_node is the general node class, while property and index are declared further down in
// VisualScriptPropertyNode, so each create_node_instance copies those itself.
template <typename T>
static void fill_instance(T *r_instance, VisualScriptInstance *p_script_instance, const QNRVisualScriptNode &p_node) {
	r_instance->script_instance = p_script_instance;
	r_instance->from_node_path = p_node.hvk_get_from_node_path();
}

// Set

VisualScriptNodeInstance *QNRVisualScriptPropertySet::create_node_instance(VisualScriptInstance *p_instance) {
	// The instance gets copies of the settings, so later edits of this node don't reach an
	// instance that already exists.
	VisualScriptNodeInstancePropertySet *instance = memnew(VisualScriptNodeInstancePropertySet);
	fill_instance(instance, p_instance, *this);
	instance->call_mode = call_mode;
	instance->node_path = base_path;
	instance->property = property;
	instance->index = index;
	instance->assign_op = assign_op;
	// An index needs the old value as much as an operator does: to set only x, the other members
	// must be read first so they can be written back.
	instance->needs_get = index != StringName() || assign_op != ASSIGN_OP_NONE;
	return instance;
}

void QNRVisualScriptPropertySet::adjust_input_index(PropertyInfo &r_info) const {
	if (index != StringName()) {
		// The type is read off a default value: a Vector3 property with index "x" gets a float
		// port.
		r_info.type = make_default(r_info.type).get(String(index)).get_type();
	}
}

PropertyInfo QNRVisualScriptPropertySet::get_input_value_port_info(int p_idx) const {
	PropertyInfo info;
	if (_has_target_input() && p_idx == 0) {
		info = _get_target_port_info();
	} else if (ClassDB::get_property_info(resolve_base_type(), property, &info)) {
		const String name = index != StringName() ? String(property) + "." + String(index) : String(property);
		info = PropertyInfo(info.type, name, info.hint, info.hint_string);
	} else {
		// The class doesn't know the property, as with one declared in a script, so the stored
		// description has to do.
		info = type_cache;
	}
	adjust_input_index(info);
	return info;
}

// Only the modes with a target input have an output, because step changes a copy of that input and
// the result has to be handed on.
PropertyInfo QNRVisualScriptPropertySet::get_output_value_port_info(int p_idx) const {
	switch (call_mode) {
		case CALL_MODE_INSTANCE: return _get_pass_port_info();
		case CALL_MODE_BASIC_TYPE: return PropertyInfo(basic_type, "out");
		default: return PropertyInfo();
	}
}

// Builds captions such as "Add position.x". NAMES has to follow the order of AssignOp; the
// assertion guards only its length.
String QNRVisualScriptPropertySet::get_caption() const {
	static constexpr const char *NAMES[] = { "Set", "Add", "Subtract", "Multiply", "Divide", "Mod", "ShiftLeft", "ShiftRight", "BitAnd",
		"BitOr", "BitXor" };
	static_assert(std::size(NAMES) == ASSIGN_OP_MAX);
	const String caption = String(NAMES[assign_op]) + " " + String(property);
	return index != StringName() ? caption + "." + String(index) : caption;
}

void QNRVisualScriptPropertySet::set_property(const StringName &p_property) {
	if (p_property != property) {
		property = p_property;
		// The index named a member of the old property's value, so it goes with it. Setting the
		// same name again keeps it.
		index = StringName();
		ports_changed_notify();
	}
}

void QNRVisualScriptPropertySet::set_assign_op(AssignOp p_op) {
	// Refuses ASSIGN_OP_MAX and anything beyond, since get_caption and apply_property_set use the
	// value as an array index without a further check.
	FAIL_INDEX(p_op, ASSIGN_OP_MAX);
	_change(assign_op, p_op);
}

void QNRVisualScriptPropertySet::validate_property_info(PropertyInfo &r_property) const {
	VisualScriptPropertyNode::validate_property_info(r_property);
	if (r_property.name == "index") {
		_offer_indices(r_property, type_cache.type);
	}
}

void QNRVisualScriptPropertySet::_bind_methods() {
	using Set = QNRVisualScriptPropertySet;
	_bind_bases<Set>();
	ClassDB::bind_method({ "_set_type_cache", "type_cache" }, &Set::_set_type_cache);
	ClassDB::bind_method({ "_get_type_cache" }, &Set::_get_type_cache);
	ClassDB::bind_method({ "set_property", "property" }, &Set::set_property);
	// The getter is inherited, so the type of &Set::get_property names VisualScriptPropertyNode,
	// which is not a registered class. That is why it goes through bind_base_method, unlike the
	// setter.
	bind_base_method<Set>({ "get_property" }, &Set::get_property);
	_bind_mode_and_path<Set>();
	ClassDB::bind_method({ "set_index", "index" }, &Set::set_index);
	bind_base_method<Set>({ "get_index" }, &Set::get_index);
	ClassDB::bind_method({ "set_assign_op", "assign_op" }, &Set::set_assign_op);
	ClassDB::bind_method({ "get_assign_op" }, &Set::get_assign_op);
	bind_unknown_flag<Set>();

	_bind_properties(get_class_static(), "*.", PROPERTY_HINT_NONE);
	// Choices are numbered by their place, so they must follow AssignOp: "Mul" is the fourth and
	// stands for 3, ASSIGN_OP_MUL.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "assign_op", PROPERTY_HINT_ENUM,
						  "Assign,Add,Sub,Mul,Div,Mod,ShiftLeft,ShiftRight,BitAnd,BitOr,Bitxor"),
			"set_assign_op", "get_assign_op");
	bind_unknown_property(get_class_static());

	BIND_ENUM_CONSTANT(CALL_MODE_SELF);
	BIND_ENUM_CONSTANT(CALL_MODE_NODE_PATH);
	BIND_ENUM_CONSTANT(CALL_MODE_INSTANCE);
	BIND_ENUM_CONSTANT(CALL_MODE_BASIC_TYPE);
	BIND_ENUM_CONSTANT(ASSIGN_OP_NONE);
	BIND_ENUM_CONSTANT(ASSIGN_OP_ADD);
	BIND_ENUM_CONSTANT(ASSIGN_OP_SUB);
	BIND_ENUM_CONSTANT(ASSIGN_OP_MUL);
	BIND_ENUM_CONSTANT(ASSIGN_OP_DIV);
	BIND_ENUM_CONSTANT(ASSIGN_OP_MOD);
	BIND_ENUM_CONSTANT(ASSIGN_OP_SHIFT_LEFT);
	BIND_ENUM_CONSTANT(ASSIGN_OP_SHIFT_RIGHT);
	BIND_ENUM_CONSTANT(ASSIGN_OP_BIT_AND);
	BIND_ENUM_CONSTANT(ASSIGN_OP_BIT_OR);
	BIND_ENUM_CONSTANT(ASSIGN_OP_BIT_XOR);
}

// Get

VisualScriptNodeInstance *QNRVisualScriptPropertyGet::create_node_instance(VisualScriptInstance *p_instance) {
	VisualScriptNodeInstancePropertyGet *instance = memnew(VisualScriptNodeInstancePropertyGet);
	fill_instance(instance, p_instance, *this);
	instance->call_mode = call_mode;
	instance->node_path = base_path;
	instance->property = property;
	instance->index = index;
	return instance;
}

PropertyInfo QNRVisualScriptPropertyGet::get_input_value_port_info(int p_idx) const {
	return _has_target_input() && p_idx == 0 ? _get_target_port_info() : PropertyInfo();
}

PropertyInfo QNRVisualScriptPropertyGet::get_output_value_port_info(int p_idx) const {
	PropertyInfo info;
	// What the class doesn't know takes the type that update_cache found or that was stored with
	// the node.
	return ClassDB::get_property_info(resolve_base_type(), property, &info) ? PropertyInfo(info.type, String(property) + String(index))
																			: PropertyInfo(type_cache, "value");
}

QNRVisualScriptNode::OutputTypeEstimate QNRVisualScriptPropertyGet::estimate_output_type(
		const OutputTypeEstimate *p_inputs, int p_output) const {
	return QNRVisualScriptNode::estimate_output_type(p_inputs, p_output);
}

// Asks the class first, then the script's declarations. When neither knows the property, the
// earlier type stays, which may have come from stored data through _set_type_cache. In node path
// mode no script is consulted, only base_type.
void QNRVisualScriptPropertyGet::update_cache() {
	if (call_mode == CALL_MODE_BASIC_TYPE) {
		List<PropertyInfo> members;
		// For basic type Vector2 and property "x" the loop finds a float. A name that isn't among
		// the members leaves type_cache as it was.
		make_default(basic_type).get_property_list(&members);
		for (const PropertyInfo &member : members) {
			if (member.name == property) {
				type_cache = member.type;
				return;
			}
		}
		return;
	}
	Ref<Script> script;
	if (call_mode == CALL_MODE_SELF) {
		script = get_visual_script();
		base_type = resolve_base_type();
	} else if (call_mode == CALL_MODE_INSTANCE && !base_script.empty()) {
		// Only a script already in the resource cache is used, so choosing a property never loads
		// one. Until then even the class is not asked, and type_cache keeps its value.
		if (!ResourceCache::has(base_script)) {
			return;
		}
		script = _get_loaded_base_script();
	}
	bool is_known = false;
	Variant::Type type = ClassDB::get_property_type(base_type, property, &is_known);
	if (!is_known && script.is_valid()) {
		type = script->get_declared_property_type(property, &is_known);
	}
	if (is_known) {
		type_cache = type;
	}
}

void QNRVisualScriptPropertyGet::set_property(const StringName &p_property) {
	if (p_property != property) {
		property = p_property;
		// Comes before the notification, so that ports read in response already show the new type.
		update_cache();
		ports_changed_notify();
	}
}

void QNRVisualScriptPropertyGet::set_index(const StringName &p_index) {
	if (p_index != index) {
		index = p_index;
		update_cache();
		ports_changed_notify();
	}
}

void QNRVisualScriptPropertyGet::validate_property_info(PropertyInfo &r_property) const {
	VisualScriptPropertyNode::validate_property_info(r_property);
	if (r_property.name == "index") {
		_offer_indices(r_property, type_cache);
	}
}

void QNRVisualScriptPropertyGet::_bind_methods() {
	using Get = QNRVisualScriptPropertyGet;
	_bind_bases<Get>();
	ClassDB::bind_method({ "_set_type_cache", "type_cache" }, &Get::_set_type_cache);
	ClassDB::bind_method({ "_get_type_cache" }, &Get::_get_type_cache);
	ClassDB::bind_method({ "set_property", "property" }, &Get::set_property);
	bind_base_method<Get>({ "get_property" }, &Get::get_property);
	_bind_mode_and_path<Get>();
	ClassDB::bind_method({ "set_index", "index" }, &Get::set_index);
	bind_base_method<Get>({ "get_index" }, &Get::get_index);
	bind_unknown_flag<Get>();

	_bind_properties(get_class_static(), ".", PROPERTY_HINT_ENUM);
	bind_unknown_property(get_class_static());

	BIND_ENUM_CONSTANT(CALL_MODE_SELF);
	BIND_ENUM_CONSTANT(CALL_MODE_NODE_PATH);
	BIND_ENUM_CONSTANT(CALL_MODE_INSTANCE);
	BIND_ENUM_CONSTANT(CALL_MODE_BASIC_TYPE);
}

void register_property_nodes() {
	// Goes through the language singleton, which must exist by now.
	VisualScriptLanguage::singleton->add_node_class<QNRVisualScriptPropertySet>("functions/set");
	VisualScriptLanguage::singleton->add_node_class<QNRVisualScriptPropertyGet>("functions/get");
}
