// Static types: found by name, made from values and descriptions, compared, and asked for their members.
#include "core/object/class_db.h"
#include "core/resources/resource_loader.h"
#include "modules/zbscript/analyzer/zbscript_analyzer.h"
#include "modules/zbscript/zbscript.h"

// Only the ZBSCRIPT kind is asked whether it is valid; scripts of other kinds pass. Call it after
// `set_script` has succeeded, since the script is used without a check for null.
static bool is_broken(const ZBScriptTree::DataType &p_type) {
	return p_type.kind == ZBScriptTree::DataType::ZBSCRIPT && !p_type.script_type->is_valid();
}

// The names that a declaration gives its type. An untyped result after an error.
ZBScriptTree::DataType ZBScriptAnalyzer::_resolve_type(const DataType &p_source, int p_line) {
	// A type that was found before, or none at all, comes back as it is, so resolving twice does
	// no harm.
	if (!p_source.has_type || p_source.kind != DataType::UNRESOLVED) {
		return p_source;
	}
	// `A.B` becomes two names, and each is looked up inside the type that the names before it
	// gave. Empty parts are left out.
	const Vector<String> names = String(p_source.native_type).split(".", false);
	DataType result;
	result.has_type = true;
	for (int i = 0; i < names.size(); ++i) {
		const StringName name = names[i];
		const DataType outer = result;
		if (i == 0 && ScriptServer::is_global_class(name)) {
			const String path = ScriptServer::get_global_class_path(name);
			// The class of this very file is taken from the tree that is being read. Loading its
			// path would need the result of the work that is going on now.
			if (path == tree.self_path) {
				result.kind = DataType::CLASS;
				result.class_type = static_cast<ClassNode *>(tree.head);
				continue;
			}
			if (!result.set_script(ResourceLoader::load(path))) {
				tree._set_error("The class \"" + name + "\" was found in global scope, but its script couldn't be loaded.", p_line);
				return DataType();
			}
			if (is_broken(result)) {
				tree._set_error("The class \"" + name + "\" couldn't be fully loaded (script error or cyclic dependency).", p_line);
				return DataType();
			}
			continue;
		}
		// Global classes and autoloads can only be the first name. An empty path means that there
		// is no autoload of this name.
		const String autoload_path = i == 0 ? _get_autoload_path(name) : String();
		if (!autoload_path.empty()) {
			if (!result.set_script(ResourceLoader::load(autoload_path))) {
				tree._set_error("Couldn't fully load singleton script '" + name + "' (possible cyclic reference or parse error).", p_line);
				return DataType();
			}
			if (is_broken(result)) {
				tree._set_error("Class '" + name + "' could not be fully loaded (script error or cyclic inheritance).", p_line);
				return DataType();
			}
			continue;
		}

		// The first name is looked up from the current class outward, a later one inside the class
		// found before. When that was a script there is no scope, and `_find_type` goes straight
		// to the script in `outer`.
		const ClassNode *scope = i == 0 ? current_class : (outer.kind == DataType::CLASS ? outer.class_type : nullptr);
		// While completing, an unknown name is no error; the loop goes on with what it has.
		if (_find_type(scope, outer, name, result) || tree.for_completion) {
			continue;
		}
		tree._set_error("The identifier \"" + name + "\" isn't a valid type (not a script or class), or couldn't be found on base \"" +
						(i == 0 ? "self" : outer.to_string()) + "\".",
				p_line);
		return DataType();
	}
	return result;
}

// A type by its name: among the constants and classes around a class of this file and its bases, then in the scripts those extend.
bool ZBScriptAnalyzer::_find_type(const ClassNode *p_scope, const DataType &p_base, const StringName &p_name, DataType &r_type) const {
	// Used as it is when `p_scope` is null. Otherwise the loop replaces it, and at the end it is
	// the script that the last class of this file extends.
	Ref<Script> script = p_base.script_type;
	for (const ClassNode *scope = p_scope; scope;) {
		if (const auto *constant = scope->constant_expressions.find(p_name)) {
			const Node *value = constant->value().expression;
			// The nearest constant of this name decides, even if it holds no script: `const A = 3`
			// hides a class A further out, and the search ends with false.
			return value->type == Node::TYPE_CONSTANT && r_type.set_script(Ref<Script>(static_cast<const ConstantNode *>(value)->value));
		}
		for (const ClassNode *outer = scope; outer; outer = outer->owner) {
			// Starts with the class itself, so a class can be named from inside, as can its
			// subclasses and those of each class around it.
			const ClassNode *found = outer->name == p_name ? outer : _find_subclass(outer, p_name);
			if (found) {
				r_type.kind = DataType::CLASS;
				r_type.class_type = const_cast<ClassNode *>(found);
				// The names before this one may have left a script here, which has nothing to do
				// with the class just found.
				r_type.script_type.unref();
				return true;
			}
		}
		script = scope->base_type.script_type;
		scope = scope->base_type.kind == DataType::CLASS ? scope->base_type.class_type : nullptr;
	}
	// Unlike in the classes above, a constant that is no script doesn't end the search; the base
	// scripts are still asked.
	for (; script.is_valid(); script = script->get_base_script()) {
		HashMap<StringName, Variant> constants;
		script->get_constants(&constants);
		const auto *constant = constants.find(p_name);
		if (constant && r_type.set_script(Ref<Script>(constant->value()))) {
			return true;
		}
	}
	return false;
}

// Translates the type that a compiled function or member carries. The builtin, native and script
// parts are copied whatever the kind is; `kind` tells which of them counts.
ZBScriptTree::DataType ZBScriptAnalyzer::_type_from_zbtype(const ZBScriptDataType &p_type) const {
	DataType result;
	if (!p_type.has_type) {
		return result;
	}
	result.has_type = true;
	result.builtin_type = p_type.builtin_type;
	result.native_type = p_type.native_type;
	result.script_type = Ref<Script>(p_type.script_type);
	switch (p_type.kind) {
		// Reported, but the result is still returned, with the kind that a new DataType has.
		case ZBScriptDataType::UNINITIALIZED: PRINT_ERROR("Uninitialized datatype. Please report a bug."); break;
		case ZBScriptDataType::BUILTIN: result.kind = DataType::BUILTIN; break;
		case ZBScriptDataType::NATIVE: result.kind = DataType::NATIVE; break;
		case ZBScriptDataType::SCRIPT: result.kind = DataType::SCRIPT; break;
		case ZBScriptDataType::QNRSCRIPT: result.kind = DataType::ZBSCRIPT; break;
	}
	return result;
}

// A property of type nil holds anything, unless it is the result of a method that returns nothing.
ZBScriptTree::DataType ZBScriptAnalyzer::_type_from_property(const PropertyInfo &p_property, bool p_nil_is_variant) const {
	if (p_property.type == Variant::NIL && (p_nil_is_variant || (p_property.usage & PROPERTY_USAGE_ANY_TYPE))) {
		return DataType();
	}
	DataType result = DataType::make_builtin(p_property.type);
	if (p_property.type == Variant::OBJECT) {
		result.kind = DataType::NATIVE;
		// An object without a stated class can be any, so it becomes the root class.
		result.native_type = p_property.class_name ? p_property.class_name : StringName("Object");
	}
	return result;
}

// Whether a value of one type may be kept where the other is declared.
bool ZBScriptAnalyzer::_is_type_compatible(
		const DataType &p_container, const DataType &p_expression, bool p_allow_implicit_conversion) const {
	// What isn't known can't be judged, so an untyped side fits everything. The same goes when
	// type checks are off or code is being completed.
	if (!check_types || tree.for_completion || !p_container.has_type || !p_expression.has_type) {
		return true;
	}
	// Both types must have gone through `_resolve_type` before. A name that is still unresolved is
	// reported and doesn't fit.
	FAIL_IF_V(p_container.kind == DataType::UNRESOLVED, false);
	FAIL_IF_V(p_expression.kind == DataType::UNRESOLVED, false);
	if (p_container.kind == DataType::BUILTIN && p_expression.kind == DataType::BUILTIN) {
		return p_container.builtin_type == p_expression.builtin_type ||
				(p_allow_implicit_conversion && Variant::can_convert_strict(p_expression.builtin_type, p_container.builtin_type));
	}
	// Of the builtin types only Object can take a value whose type is a class or script.
	if (p_container.kind == DataType::BUILTIN) {
		return p_container.builtin_type == Variant::OBJECT;
	}
	if (p_expression.kind == DataType::BUILTIN) {
		// Null is an object of any class.
		return p_expression.builtin_type == Variant::NIL;
	}

	// The value's type is boiled down to three things: its engine class, its script, and its class
	// in this file. The container is then compared with the one that suits its kind.
	StringName native;
	Ref<Script> script;
	const ClassNode *own_class = nullptr;
	switch (p_expression.kind) {
		case DataType::NATIVE:
			// Of a plain engine object nothing tells that it has a script, so it fits no script
			// and no class of this file.
			if (p_container.kind != DataType::NATIVE) {
				return false;
			}
			// The name of an engine class used as a value is an object of its own, whose class is
			// ZBScriptNativeClass. The same substitution is made for the container below.
			native = p_expression.is_meta_type ? StringName("ZBScriptNativeClass") : p_expression.native_type;
			break;
		case DataType::SCRIPT:
		case DataType::ZBSCRIPT:
			if (p_container.kind == DataType::CLASS) {
				return false;
			}
			if (p_expression.is_meta_type) {
				// The script itself is the value here, not an instance, so what counts is the
				// class of the script object.
				native = p_expression.script_type->get_class_name();
			} else {
				script = p_expression.script_type;
				native = script->get_instance_base_type();
			}
			break;
		default:
			if (p_expression.is_meta_type) {
				native = "QNRScript";
			} else {
				own_class = p_expression.class_type;
				// Goes up to the last class of this file. Its base lies outside and gives the
				// engine class and, if there is one, the script.
				const DataType *base = &own_class->base_type;
				while (base->kind == DataType::CLASS) {
					base = &base->class_type->base_type;
				}
				native = base->native_type;
				script = base->script_type;
			}
	}
	native = get_registered_name(native);
	const auto is_native = [&](const StringName &p_class) {
		const StringName registered = get_registered_name(p_class);
		// True for the same class and for one derived from it. An empty name on either side, from
		// a class that isn't registered, never fits.
		return native && registered && ClassDB::is_parent_class(native, registered);
	};

	if (p_container.kind == DataType::NATIVE) {
		return is_native(p_container.is_meta_type ? StringName("ZBScriptNativeClass") : p_container.native_type);
	}
	if (p_container.is_meta_type) {
		return is_native("QNRScript");
	}
	if (p_container.kind == DataType::CLASS) {
		// Script types were refused above for such a container, so `script` is what the value's
		// last class in this file extends. If that was loaded from this same file, it stands for
		// the head class under another identity.
		if (p_container.class_type == tree.head && script.is_valid() && script->get_path() == tree.self_path) {
			return true;
		}
		// Goes from the value's class up through its bases in this file. It is null from the start
		// for a class used as a value, which therefore fits no instance type.
		while (own_class && own_class != p_container.class_type) {
			own_class = own_class->base_type.kind == DataType::CLASS ? own_class->base_type.class_type : nullptr;
		}
		return own_class != nullptr;
	}
	// The file that is being read, and the script that was made of it before.
	if (own_class && own_class == tree.head && p_container.script_type->get_path() == tree.self_path) {
		return true;
	}
	// Walks up the base scripts until one is the container's. It ends with null, and so false,
	// when none is.
	while (script.is_valid() && !(script == p_container.script_type)) {
		script = script->get_base_script();
	}
	return script.is_valid();
}

static const ZBScriptTree::FunctionNode *find_function(const Vector<ZBScriptTree::FunctionNode *> &p_functions, const StringName &p_name) {
	for (const ZBScriptTree::FunctionNode *function : p_functions) {
		if (function->name == p_name) {
			return function;
		}
	}
	return nullptr;
}

bool ZBScriptAnalyzer::_get_native_signature(const StringName &p_class, const StringName &p_function, Signature &r_signature) const {
	// Bound methods come first. Virtual ones, which scripts implement, are only known by their
	// description and are searched one by one after that.
	if (const MethodBind *method = ClassDB::get_method(p_class, p_function)) {
		r_signature.default_count = method->get_default_argument_count();
		// `get_script` counts as untyped whatever its binding declares.
		r_signature.return_type = p_function == "get_script" ? DataType() : _type_from_property(method->get_return_info(), false);
		r_signature.is_vararg = method->is_vararg();
		for (int i = 0; i < method->get_argument_count(); ++i) {
			r_signature.arguments.push_back(_type_from_property(method->get_argument_info(i)));
		}
		return true;
	}
	List<MethodInfo> virtual_methods;
	ClassDB::get_virtual_methods(p_class, &virtual_methods);
	for (const MethodInfo &method : virtual_methods) {
		if (p_function == method.name) {
			_set_signature(method, r_signature);
			return true;
		}
	}
	return false;
}

// Appends the arguments and doesn't clear the list, so the signature must be empty before.
// `_get_function_signature` sees to that.
void ZBScriptAnalyzer::_set_signature(const MethodInfo &p_method, Signature &r_signature) const {
	r_signature.default_count = p_method.default_args.size();
	r_signature.return_type = _type_from_property(p_method.return_value, false);
	r_signature.is_vararg = p_method.flags & METHOD_FLAG_VARIADIC;
	for (const PropertyInfo &argument : p_method.args) {
		r_signature.arguments.push_back(_type_from_property(argument));
	}
}

// Looks in the classes of this file, then in the scripts that they extend, then in the engine's class. `r_base_type` is left at
// the base of the last class of this file.
bool ZBScriptAnalyzer::_get_function_signature(DataType &r_base_type, const StringName &p_function, Signature &r_signature) const {
	r_signature = Signature();
	// `r_base_type` moves up during the search, while the last step must still know whether a
	// script itself was asked.
	const DataType asked_type = r_base_type;
	while (r_base_type.kind == DataType::CLASS && r_base_type.class_type) {
		const ClassNode *own_class = r_base_type.class_type;
		const FunctionNode *function = find_function(own_class->static_functions, p_function);
		if (function) {
			r_signature.is_static = true;
		} else if (!r_base_type.is_meta_type) {
			function = find_function(own_class->functions, p_function);
		}
		// Moved on even when the function was found, so the caller gets the base of the class that
		// has it.
		r_base_type = own_class->base_type;
		if (function) {
			r_signature.return_type = function->return_type;
			r_signature.arguments = function->argument_types;
			r_signature.default_count = function->default_values.size();
			return true;
		}
	}

	// Keeps the engine class of the last script that was looked at, where the search goes on if no
	// script has the function.
	StringName native;
	if (r_base_type.kind == DataType::ZBSCRIPT) {
		Ref<QNRScript> script = r_base_type.script_type;
		// A script that failed to compile can't be asked, and its engine class isn't tried either.
		if (script.is_null() || !script->is_valid()) {
			return false;
		}
		for (; script.is_valid(); script = Ref<QNRScript>(script->get_base_script())) {
			native = script->get_instance_base_type();
			if (const auto *E = script->get_member_functions().find(p_function)) {
				const ZBScriptFunction *function = E->value();
				r_signature.is_static = function->is_static();
				r_signature.default_count = function->get_optional_argument_count();
				r_signature.return_type = _type_from_zbtype(function->get_result_type());
				for (int i = 0; i < function->get_argument_count(); ++i) {
					r_signature.arguments.push_back(_type_from_zbtype(function->get_argument_type(i)));
				}
				return true;
			}
		}
	} else if (r_base_type.kind == DataType::SCRIPT) {
		for (Ref<Script> script = r_base_type.script_type; script.is_valid(); script = script->get_base_script()) {
			native = script->get_instance_base_type();
			const MethodInfo method = script->get_method_info(p_function);
			// The id 0 marks an empty description: this script doesn't have the method.
			if (method.id != 0) {
				_set_signature(method, r_signature);
				r_signature.is_vararg = false;
				return true;
			}
		}
	} else if (r_base_type.kind == DataType::NATIVE) {
		native = r_base_type.native_type;
	}
	// Reached with a builtin type, for instance, which has no engine class to ask.
	if (!native) {
		return false;
	}
	const StringName registered = get_registered_name(native);
	// An unregistered class is reported only when types are checked; otherwise the function just
	// isn't found.
	if (!registered) {
		FAIL_IF_V(check_types, false, "Parser bug: Class '_" + native + "' not found.");
		return false;
	}
	if (_get_native_signature(registered, p_function, r_signature)) {
		return true;
	}

	// A script used as a value has the methods of its own class.
	if (asked_type.is_meta_type && (asked_type.kind == DataType::SCRIPT || asked_type.kind == DataType::ZBSCRIPT) &&
			!(p_function == "new") && _get_native_signature(asked_type.script_type->get_class_name(), p_function, r_signature)) {
		// Called on the script object and not on an instance. `new` is kept out by the condition,
		// and so stays unfound here.
		r_signature.is_static = true;
		return true;
	}
	return false;
}

// Asks for integer constants first, then for properties. With `p_only_constants` the properties
// are left out, as a class used as a value has none of them.
bool ZBScriptAnalyzer::_get_native_member_type(
		const StringName &p_class, const StringName &p_member, bool p_only_constants, DataType &r_member_type) const {
	bool is_constant = false;
	// The flag is needed because the value alone can't tell a constant of 0 from one that doesn't
	// exist.
	ClassDB::get_integer_constant(p_class, p_member, &is_constant);
	if (is_constant) {
		r_member_type = DataType::make_builtin(Variant::INT);
		r_member_type.is_constant = true;
		return true;
	}
	if (p_only_constants || !ClassDB::has_property(p_class, p_member)) {
		return false;
	}
	// The getter's result is more exact than a guess from the name. A getter that isn't a bound
	// method leaves the property untyped, but it still counts as found.
	if (const StringName getter = ClassDB::get_property_getter(p_class, p_member)) {
		const MethodBind *method = ClassDB::get_method(p_class, getter);
		r_member_type = method ? _type_from_property(method->get_return_info()) : DataType();
		return true;
	}
	// A property without a getter is described only in the list of the class.
	List<PropertyInfo> properties;
	ClassDB::get_property_list(p_class, &properties);
	for (const PropertyInfo &property : properties) {
		if (p_member == property.name) {
			r_member_type = _type_from_property(property);
			return true;
		}
	}
	return false;
}

// Looks for a member in the same places as `_get_function_signature`. Counts a use of a variable of this file.
bool ZBScriptAnalyzer::_get_member_type(
		const DataType &p_base_type, const StringName &p_member, DataType &r_member_type, bool *r_is_const) const {
	// Returns true so that it can end the search in one statement. The flag behind `r_is_const` is
	// never set to false here, so the caller has to do that before.
	const auto take_constant = [&](const DataType &p_type) {
		if (r_is_const) {
			*r_is_const = true;
		}
		r_member_type = p_type;
		return true;
	};
	DataType base_type = p_base_type;
	while (base_type.kind == DataType::CLASS && base_type.class_type) {
		ClassNode *own_class = base_type.class_type;
		if (const auto *constant = own_class->constant_expressions.find(p_member)) {
			return take_constant(constant->value().expression->get_datatype());
		}
		// A class used as a value offers its subclasses, an instance its variables. Constants are
		// open to both and come first.
		if (base_type.is_meta_type) {
			if (ClassNode *subclass = _find_subclass(own_class, p_member)) {
				r_member_type = _make_class_type(subclass);
				return true;
			}
		} else {
			for (int i = 0; i < own_class->variables.size(); ++i) {
				if (own_class->variables[i].identifier == p_member) {
					// The vector hands out changeable elements only through `write`. The count
					// goes up although the method is const, because the class node is reached
					// through a pointer.
					++own_class->variables.write[i].usages;
					r_member_type = own_class->variables[i].data_type;
					return true;
				}
			}
		}
		base_type = own_class->base_type;
	}

	StringName native;
	if (base_type.kind == DataType::ZBSCRIPT) {
		Ref<QNRScript> script = base_type.script_type;
		if (script.is_null() || !script->is_valid()) {
			return false;
		}
		for (; script.is_valid(); script = Ref<QNRScript>(script->get_base_script())) {
			if (const auto *constant = script->get_constant_map().find(p_member)) {
				return take_constant(tree._type_from_variant(constant->value()));
			}
			// A script used as a value has constants but no instance to hold members.
			if (!base_type.is_meta_type && script->get_member_names().has(p_member)) {
				r_member_type = _type_from_zbtype(script->get_member_type(p_member));
				return true;
			}
			// Overwritten at each step, so the last script in the chain decides which engine class
			// is asked.
			native = script->get_instance_base_type();
		}
	} else if (base_type.kind == DataType::SCRIPT) {
		for (Ref<Script> script = base_type.script_type; script.is_valid(); script = script->get_base_script()) {
			HashMap<StringName, Variant> constants;
			script->get_constants(&constants);
			if (const auto *constant = constants.find(p_member)) {
				return take_constant(tree._type_from_variant(constant->value()));
			}
			List<PropertyInfo> properties;
			script->get_script_property_list(&properties);
			for (const PropertyInfo &property : properties) {
				if (p_member == property.name) {
					r_member_type = _type_from_property(property);
					return true;
				}
			}
			base_type.is_meta_type = true;
			native = script->get_instance_base_type();
		}
	} else if (base_type.kind == DataType::NATIVE) {
		native = base_type.native_type;
	}
	if (!native) {
		return false;
	}
	const StringName registered = get_registered_name(native);
	if (!registered) {
		FAIL_IF_V(check_types, false, "Parser bug: Class \"_" + native + "\" not found.");
		return false;
	}
	if (_get_native_member_type(registered, p_member, base_type.is_meta_type, r_member_type)) {
		// An engine constant must go through `take_constant` too, or the caller would take it for
		// a property.
		return r_member_type.is_constant ? take_constant(r_member_type) : true;
	}
	// A script used as a value is also an object, so at last the members of its own class are
	// tried.
	return p_base_type.is_meta_type && (p_base_type.kind == DataType::SCRIPT || p_base_type.kind == DataType::ZBSCRIPT) &&
			_get_native_member_type(p_base_type.script_type->get_class_name(), p_member, false, r_member_type);
}

// The type of a class of this file that is used as a value.
ZBScriptTree::DataType ZBScriptAnalyzer::_make_class_type(ClassNode *p_class) {
	// Constant and meta together: the name can't be assigned to, and members are looked up on the
	// class and not on an instance.
	DataType type;
	type.kind = DataType::CLASS;
	type.class_type = p_class;
	type.has_type = true;
	type.is_constant = true;
	type.is_meta_type = true;
	return type;
}
