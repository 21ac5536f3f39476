// How a library describes its script classes, and what it keeps for objects.
#include "modules/native/adapters.h"
#include "modules/native/interface.h"
#include "modules/native/scripts/native_script_instance.h"

// Every report names the function that the library called.
template <NativeTwin TWIN>
static void report(const char *p_function, const char *p_condition, const char *p_message) {
	// For "register_method" and "!method" the report names the prefix with
	// "nativescript_register_method" and says: Condition "!method" is true.
	const String function = String(get_native_names(TWIN).symbol_prefix) + "nativescript_" + p_function;
	report_native(function, vformat("Condition \"%s\" is true.", p_condition).utf8().get_data(), p_message);
}

// The class that the library means, or null after a report.
template <NativeTwin TWIN>
static NativeScriptDesc *find_class(void *p_handle, const char *p_name, const char *p_function, const char *p_message) {
	// If the language has gone, there is no class to find either, so both cases end in the same
	// report.
	NativeScriptLanguage *language = NativeScriptLanguage::get(TWIN);
	// The handle is the address of a `String` that tells the language which library is calling. It
	// is cast without a check, so libraries must pass on just the handle that they were given.
	NativeScriptDesc *E = language ? language->get_library_class(*static_cast<const String *>(p_handle), p_name) : nullptr;
	if (!E) {
		report<TWIN>(p_function, "!E", p_message);
	}
	return E;
}

// Both kinds of class come here and differ only in the flag. The functions are checked before the
// language is asked, so a class that lacks one is never registered.
template <NativeTwin TWIN>
static void register_class(void *p_handle, const char *p_name, const char *p_base, const quenra_instance_create_func &p_create,
		const quenra_instance_destroy_func &p_destroy, bool p_is_tool) {
	// The library called one of two functions, and the report has to name the right one.
	const char *function = p_is_tool ? "register_tool_class" : "register_class";
	// If both are missing, the one that creates is reported.
	if (!p_create.create_func || !p_destroy.destroy_func) {
		report<TWIN>(function, p_create.create_func ? "!destroy_func" : "!create_func", "A class needs both functions.");
		return;
	}
	// With the language gone, this does nothing and says nothing.
	if (NativeScriptLanguage *language = NativeScriptLanguage::get(TWIN)) {
		language->register_class(*static_cast<const String *>(p_handle), p_name, p_base, p_create, p_destroy, p_is_tool);
	}
}

// Shared by the functions that register methods, properties and signals, so all three report a
// missing class in these words.
static constexpr char NO_CLASS[] = "Attempted to register method on non-existent class.";

template <NativeTwin TWIN>
static void register_method(
		void *p_handle, const char *p_class, const char *p_name, quenra_method_attributes p_attributes, quenra_instance_method p_method) {
	// The class has to be registered before its members. This is checked first, so a call with a
	// wrong class and no function reports the class.
	NativeScriptDesc *desc = find_class<TWIN>(p_handle, p_class, "register_method", NO_CLASS);
	if (!desc) {
		return;
	}
	if (!p_method.method) {
		report<TWIN>("register_method", "!method", "A method needs a function.");
		return;
	}
	// Just the name is known of the method at this point. Its arguments and its documentation
	// start empty and come with later calls, which find it by this name.
	desc->add_method(p_name, { p_method, MethodInfo(p_name), p_attributes.rpc_mode, String() });
}

template <NativeTwin TWIN>
static void register_property(void *p_handle, const char *p_class, const char *p_path, quenra_property_attributes *p_attributes,
		quenra_property_set_func p_setter, quenra_property_get_func p_getter) {
	NativeScriptDesc *desc = find_class<TWIN>(p_handle, p_class, "register_property", NO_CLASS);
	if (!desc) {
		return;
	}
	// A property that can only be read still needs a setter, and the other way round. Nothing is
	// stored if one is missing.
	if (!p_setter.set_func || !p_getter.get_func) {
		report<TWIN>("register_property", p_setter.set_func ? "!get_func" : "!set_func", "A property needs both functions.");
		return;
	}
	// Type and hint come as plain numbers and are cast without a check of their range.
	const PropertyInfo info(Variant::Type(p_attributes->type), p_path, PropertyHint(p_attributes->hint),
			copy_block<String>(p_attributes->hint_string), p_attributes->usage);
	// Registering the same path again replaces the whole entry. Its documentation is empty again
	// then, so that has to be set afterwards.
	desc->properties[p_path] = { p_setter, p_getter, info, copy_block<Variant>(p_attributes->default_value), p_attributes->rset_mode,
		String() };
}

template <NativeTwin TWIN>
static void register_signal(void *p_handle, const char *p_class, const quenra_signal *p_signal) {
	NativeScriptDesc *desc = find_class<TWIN>(p_handle, p_class, "register_signal", NO_CLASS);
	if (!desc) {
		return;
	}
	// The name comes from the library's record and also becomes the key below.
	MethodInfo info(copy_block<String>(p_signal->name));
	for (int i = 0; i < p_signal->num_args; ++i) {
		const quenra_signal_argument &argument = p_signal->args[i];
		// A new one for each argument, so nothing of the one before is carried over.
		PropertyInfo property;
		property.type = Variant::Type(argument.type);
		property.name = copy_block<String>(argument.name);
		property.hint = PropertyHint(argument.hint);
		property.hint_string = copy_block<String>(argument.hint_string);
		property.usage = argument.usage;
		info.args.push_back(property);
		if (i < p_signal->num_default_args) {
			info.default_args.push_back(copy_block<Variant>(argument.default_value));
		}
	}
	// As with properties, a signal of the same name is replaced together with its documentation.
	desc->signals[info.name] = { info, String() };
}

// Gives what the library keeps for this object, or null for an object without a script or with one
// of another language. Null is a usual answer here, so there is no report.
template <NativeTwin TWIN>
static void *get_userdata(quenra_object *p_object) {
	ScriptInstance *instance = p_object ? reinterpret_cast<Object *>(p_object)->get_script_instance() : nullptr;
	NativeScriptLanguage *language = NativeScriptLanguage::get(TWIN);
	// The language must be compared before the cast. An instance of another language is of another
	// class, and reading it as a native one would read the wrong memory.
	return instance && language && instance->get_language() == language ? static_cast<NativeScriptInstance *>(instance)->get_userdata()
																		: nullptr;
}

// Adds to a method what `register_method` couldn't know, so it has to come after it.
template <NativeTwin TWIN>
static void set_method_argument_information(
		void *p_handle, const char *p_class, const char *p_name, quenra_int p_count, const quenra_method_arg *p_args) {
	const char *function = "set_method_argument_information";
	NativeScriptDesc *desc =
			find_class<TWIN>(p_handle, p_class, function, "Attempted to add argument information for a method on a non-existent class.");
	if (!desc) {
		return;
	}
	// `getptr` gives null for a missing name, where indexing would add an empty method.
	NativeScriptDesc::Method *method = desc->methods.getptr(p_name);
	if (!method) {
		report<TWIN>(function, "!method", "Attempted to add argument information to non-existent method.");
		return;
	}
	// Cleared first, so a second call replaces the arguments and doesn't add to them. A count of 0
	// leaves the method without any, and `p_args` isn't read then.
	method->info.args.clear();
	for (int i = 0; i < p_count; ++i) {
		method->info.args.push_back(PropertyInfo(Variant::Type(p_args[i].type), copy_block<String>(p_args[i].name),
				PropertyHint(p_args[i].hint), copy_block<String>(p_args[i].hint_string)));
	}
}

// `p_kind` is what the report calls the member.
template <NativeTwin TWIN, typename T>
static void set_documentation(const char *p_kind, HashMap<StringName, T> NativeScriptDesc::*p_members, void *p_handle, const char *p_class,
		const char *p_name, const quenra_string &p_documentation) {
	// Kept in a variable because its characters are needed twice below; those of a temporary would
	// be gone after this statement. For "method" the text is "set_method_documentation".
	const CharString function = vformat("set_%s_documentation", p_kind).utf8();
	// The message is a temporary and lives until `find_class` returns, which is long enough as it
	// is only reported.
	NativeScriptDesc *desc = find_class<TWIN>(p_handle, p_class, function.get_data(),
			vformat("Attempted to add documentation to a %s on a non-existent class.", p_kind).utf8().get_data());
	if (!desc) {
		return;
	}
	// The pointer to a member picks the map to search: methods, properties or signals. All three
	// kinds of entry have a `documentation`, so one function serves them.
	if (T *member = (desc->*p_members).getptr(p_name)) {
		member->documentation = copy_block<String>(p_documentation);
		return;
	}
	// The condition is made from the kind as well: "signal" gives "!signal".
	report<TWIN>(function.get_data(), ("!" + String(p_kind)).utf8().get_data(),
			vformat("Attempted to add documentation to non-existent %s.", p_kind).utf8().get_data());
}

// Follows the object to its instance, script and description, and gives the tag found there. Any
// missing link gives null without a report, and so does a script of the other twin.
template <NativeTwin TWIN>
static const void *get_type_tag(const quenra_object *p_object) {
	ScriptInstance *instance = p_object ? reinterpret_cast<const Object *>(p_object)->get_script_instance() : nullptr;
	// Holding a reference keeps the script alive until the tag is read.
	const Ref<Script> script = instance ? instance->get_script() : Ref<Script>();
	const NativeScriptResource *native_script = NativeScriptResource::of(script.ptr(), TWIN);
	const NativeScriptDesc *desc = native_script ? native_script->get_script_desc() : nullptr;
	return desc ? desc->type_tag : nullptr;
}

// Functions that go straight to the language do nothing once it has gone.
#define LANGUAGE_OR(m_default)                                                                                                             \
	NativeScriptLanguage *language = NativeScriptLanguage::get(TWIN);                                                                      \
	if (!language) {                                                                                                                       \
		return m_default;                                                                                                                  \
	}

// The entries that need nothing more are the functions themselves. Lambdas stand where an argument
// has to be fixed or where the call goes straight to the language.
template <NativeTwin TWIN>
static void fill(NativeInterface &r_interface) {
	quenra_ext_nativescript_api_1_0 &first = r_interface.native_scripts;
	// The two ways to register a class differ by the last argument alone. The library's functions
	// come by value here and are passed on by reference.
	first.quenra_nativescript_register_class = [](void *p_handle, const char *p_name, const char *p_base,
													   quenra_instance_create_func p_create, quenra_instance_destroy_func p_destroy) {
		register_class<TWIN>(p_handle, p_name, p_base, p_create, p_destroy, false);
	};
	first.quenra_nativescript_register_tool_class = [](void *p_handle, const char *p_name, const char *p_base,
															quenra_instance_create_func p_create, quenra_instance_destroy_func p_destroy) {
		register_class<TWIN>(p_handle, p_name, p_base, p_create, p_destroy, true);
	};
	first.quenra_nativescript_register_method = register_method<TWIN>;
	first.quenra_nativescript_register_property = register_property<TWIN>;
	first.quenra_nativescript_register_signal = register_signal<TWIN>;
	first.quenra_nativescript_get_userdata = get_userdata<TWIN>;

	quenra_ext_nativescript_api_1_1 &second = r_interface.native_scripts_1_1;
	second.quenra_nativescript_set_method_argument_information = set_method_argument_information<TWIN>;
	second.quenra_nativescript_set_class_documentation = [](void *p_handle, const char *p_class, quenra_string p_documentation) {
		const char *message = "Attempted to add documentation to a non-existent class.";
		// The documentation of a class lies in the description itself, so no member is searched
		// for and `set_documentation` isn't needed.
		if (NativeScriptDesc *desc = find_class<TWIN>(p_handle, p_class, "set_class_documentation", message)) {
			desc->documentation = copy_block<String>(p_documentation);
		}
	};
	second.quenra_nativescript_set_method_documentation = [](void *p_handle, const char *p_class, const char *p_name,
																  quenra_string p_documentation) {
		// The first argument is only for the reports; the second picks the map. They have to name
		// the same kind, or the report would speak of the wrong one.
		set_documentation<TWIN>("method", &NativeScriptDesc::methods, p_handle, p_class, p_name, p_documentation);
	};
	second.quenra_nativescript_set_property_documentation = [](void *p_handle, const char *p_class, const char *p_name,
																	quenra_string p_documentation) {
		set_documentation<TWIN>("property", &NativeScriptDesc::properties, p_handle, p_class, p_name, p_documentation);
	};
	second.quenra_nativescript_set_signal_documentation = [](void *p_handle, const char *p_class, const char *p_name,
																  quenra_string p_documentation) {
		set_documentation<TWIN>("signal", &NativeScriptDesc::signals, p_handle, p_class, p_name, p_documentation);
	};
	second.quenra_nativescript_set_type_tag = [](void *p_handle, const char *p_class, const void *p_type_tag) {
		const char *message = "Attempted to set type tag on a non-existent class.";
		if (NativeScriptDesc *desc = find_class<TWIN>(p_handle, p_class, "set_type_tag", message)) {
			// The tag is stored as it comes and never followed here. `get_type_tag` gives the same
			// pointer back, so it means only what the library wants it to.
			desc->type_tag = p_type_tag;
		}
	};
	second.quenra_nativescript_get_type_tag = get_type_tag<TWIN>;
	second.quenra_nativescript_set_global_type_tag = [](quenra_int p_idx, const char *p_class, const void *p_type_tag) {
		// An empty argument leaves a bare return, as a function without a result needs. The macro
		// also declares `language`, which the next line uses.
		LANGUAGE_OR();
		language->bindings.set_global_type_tag(p_idx, p_class, p_type_tag);
	};
	second.quenra_nativescript_get_global_type_tag = [](quenra_int p_idx, const char *p_class) -> const void * {
		LANGUAGE_OR(nullptr);
		return language->bindings.get_global_type_tag(p_idx, p_class);
	};
	second.quenra_nativescript_register_instance_binding_data_functions = [](quenra_instance_binding_functions p_functions) -> quenra_int {
		// -1 tells the library that nothing was registered. Otherwise it gets the number that the
		// other binding functions ask for.
		LANGUAGE_OR(-1);
		return language->bindings.register_binding_functions(p_functions);
	};
	second.quenra_nativescript_unregister_instance_binding_data_functions = [](quenra_int p_idx) {
		LANGUAGE_OR();
		language->bindings.unregister_binding_functions(p_idx);
	};
	second.quenra_nativescript_get_instance_binding_data = [](quenra_int p_idx, quenra_object *p_object) -> void * {
		// Null here can mean that the language has gone, so the library must be ready for it.
		LANGUAGE_OR(nullptr);
		return language->bindings.get_instance_binding_data(p_idx, reinterpret_cast<Object *>(p_object));
	};
	second.quenra_nativescript_profiling_add_data = [](const char *p_signature, uint64_t p_time) {
		// A measurement that comes after the language has gone is dropped.
		LANGUAGE_OR();
		language->profiling_add_data(p_signature, p_time);
	};
}

// Makes the runtime twin a template argument, so each table leads to the language and the report
// names of its own twin.
void fill_native_scripts(NativeInterface &r_interface, NativeTwin p_twin) { FILL_FOR_TWIN(fill, r_interface, p_twin); }
