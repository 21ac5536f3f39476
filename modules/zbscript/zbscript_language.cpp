#include "modules/zbscript/zbscript_language.h"

#include "core/engine/engine.h"
#include "core/engine/project_settings.h"
#include "core/files/file_access.h"
#include "core/object/class_db.h"
#include "core/object/global_constants.h"
#include "core/script/script_debugger.h"
#include "core/script/script_place.h"
#include "core/text/print_string.h"
#include "core/variant/variant_call.h"
#include "modules/zbscript/runtime/zbscript_interpreter.h"
#include "modules/zbscript/zbscript_binding.h"
#include "modules/zbscript/zbscript_instance.h"

#include <cmath>

ZBScriptLanguage *ZBScriptLanguage::singleton = nullptr;

// Life.

ZBScriptLanguage::ZBScriptLanguage() {
	FAIL_IF(singleton);
	singleton = this;
	strings = { "_init", "_notification", "_set", "_get", "_get_property_list", "script/source", "new", "Reference", "append", "push_back",
		"has", "size", { "_input", "_unhandled_input", "_unhandled_key_input", "_process", "_physics_process" } };
	// Globals are made as they come: most of the memory is never touched.
	global_array = static_cast<Variant *>(Memory::alloc_static(sizeof(Variant) * MAX_GLOBALS));

	const int max_call_stack = global_def("debug/settings/qnrscript/max_call_stack", 1024);
	ProjectSettings::get_singleton()->set_custom_property_info("debug/settings/qnrscript/max_call_stack",
			PropertyInfo(Variant::INT, "debug/settings/qnrscript/max_call_stack", PROPERTY_HINT_RANGE, "1024,4096,1,or_greater"));
	if (ScriptDebugger::get_singleton()) {
		_debug_max_call_stack = max_call_stack;
		call_stack = memnew_arr(CallLevel, _debug_max_call_stack + 1);
	}
	global_def("debug/qnrscript/warnings/enable", true);
	global_def("debug/qnrscript/warnings/treat_warnings_as_errors", false);
	global_def("debug/qnrscript/warnings/exclude_addons", true);
	global_def("debug/qnrscript/completion/autocomplete_setters_and_getters", false);
	for (int i = 0; i < ZBScriptWarning::WARNING_MAX; ++i) {
		const ZBScriptWarning::Code code = ZBScriptWarning::Code(i);
		const String name = ZBScriptWarning::get_name_from_code(code).to_lower();
		const bool is_quiet = name.begins_with("unsafe_") || code == ZBScriptWarning::UNUSED_CLASS_VARIABLE;
		global_def("debug/qnrscript/warnings/" + name, !is_quiet);
	}
	get_encryption_key();
	find_script_place = ZBScriptInterpreter::find_place;
}

ZBScriptLanguage::~ZBScriptLanguage() {
	if (singleton != this) {
		return;
	}
	find_script_place = nullptr;
	memdelete_arr(call_stack);
	held_files.clear();
	// Scripts that name each other, or the classes around them, would keep each other for ever.
	List<Ref<QNRScript>> scripts;
	for (SelfList<QNRScript> *entry = script_list.first(); entry; entry = entry->next()) {
		scripts.push_back(Ref<QNRScript>(entry->self()));
	}
	for (const Ref<QNRScript> &script : scripts) {
		script->_release_classes();
	}
	scripts.clear();
	std::destroy_n(global_array, global_count);
	Memory::free_static(global_array);
	global_array = nullptr;
	named_globals.clear();
	_free_retired();
	ZBScriptInterpreter::forget_bindings();
	for (const auto &[name, binding] : retired_bindings) {
		memdelete(binding);
	}
	for (const auto &[name, first] : free_bindings) {
		for (ZBScriptBinding *binding = first; binding;) {
			memdelete(std::exchange(binding, binding->next_free));
		}
	}
	for (const auto &bindings : builtin_bindings) {
		for (const auto &[name, binding] : bindings) {
			memdelete(binding);
		}
	}
	for (const auto &[class_name, bindings] : engine_bindings) {
		for (const auto &[name, binding] : bindings) {
			memdelete(binding);
		}
	}
	// Scripts and functions that somebody still holds live on without the lists.
	const MutexLock guard(lock);
	script_list.clear();
	function_list.clear();
	singleton = nullptr;
}

// The key as 64 hexadecimal digits.
Vector<uint8_t> ZBScriptLanguage::get_encryption_key() {
	static constexpr int KEY_SIZE = 32;
	const String digits = global_def_hidden("script/encryption_key", 2, String("00").repeat(KEY_SIZE));
	Vector<uint8_t> key;
	key.resize(KEY_SIZE);
	for (int i = 0; i < KEY_SIZE; ++i) {
		key.write[i] = uint8_t(digits.substr(i * 2, 2).hex_to_int(false));
	}
	return key;
}

// Frees functions, bindings and what is left of instances of reloaded and dead scripts, unless code may still be running in them.
void ZBScriptLanguage::_free_retired() {
	LocalVector<ZBScriptFunction *> functions;
	LocalVector<ZBScriptRemains> unused_remains;
	LocalVector<ZBScriptInstance *> instances;
	{
		const MutexLock guard(lock);
		if (ZBScriptInterpreter::is_any_running()) {
			return;
		}
		functions = std::move(retired_functions);
		unused_remains = std::move(remains);
		instances = std::move(released_instances);
		for (const auto &[name, binding] : retired_bindings) {
			ZBScriptBinding *&first = free_bindings[name];
			binding->next_free = std::exchange(first, binding);
		}
		retired_bindings.clear();
	}
	for (ZBScriptInstance *instance : instances) {
		instance->release();
	}
	for (ZBScriptFunction *function : functions) {
		memdelete(function);
	}
}

ZBScriptBinding *ZBScriptLanguage::_take_binding(const StringName &p_name) {
	ZBScriptBinding **first = free_bindings.getptr(p_name);
	if (!first || !*first) {
		return memnew(ZBScriptBinding);
	}
	ZBScriptBinding *binding = std::exchange(*first, (*first)->next_free);
	binding->function = nullptr;
	binding->code = nullptr;
	binding->constant = nullptr;
	binding->constant_class = nullptr;
	binding->readable_member = binding->writable_member = -1;
	return binding;
}

const ZBScriptBinding *ZBScriptLanguage::get_builtin_binding(Variant::Type p_type, const StringName &p_method) {
	const MutexLock guard(lock);
	ZBScriptBinding *&binding = builtin_bindings[p_type][p_method];
	if (!binding) {
		binding = memnew(ZBScriptBinding);
		binding->builtin_type = p_type;
		binding->builtin_method = _VariantCall::method_tables[p_type].getptr(p_method);
	}
	return binding;
}

const ZBScriptBinding *ZBScriptLanguage::get_engine_binding(const StringName &p_class, const StringName &p_method) {
	const MutexLock guard(lock);
	ZBScriptBinding *&binding = engine_bindings[p_class][p_method];
	if (!binding) {
		binding = memnew(ZBScriptBinding);
		binding->engine_class = p_class.data_unique_pointer();
		binding->engine_method = ClassDB::get_method(p_class, p_method);
	}
	return binding;
}

// Global names.

void ZBScriptLanguage::_add_global(const StringName &p_name, const Variant &p_value) {
	if (const auto *found = globals.find(p_name)) {
		global_array[found->value()] = p_value;
		return;
	}
	FAIL_IF(global_count >= MAX_GLOBALS, "Too many global names.");
	globals[p_name] = global_count;
	new (&global_array[global_count++]) Variant(p_value);
}

void ZBScriptLanguage::add_named_global_constant(const StringName &p_name, const Variant &p_value) { named_globals[p_name] = p_value; }

void ZBScriptLanguage::remove_named_global_constant(const StringName &p_name) {
	FAIL_IF(!named_globals.has(p_name));
	named_globals.erase(p_name);
}

void ZBScriptLanguage::init() {
	for (int i = 0; i < GlobalConstants::get_global_constant_count(); ++i) {
		_add_global(StringName::create_static(GlobalConstants::get_global_constant_name(i)), GlobalConstants::get_global_constant_value(i));
	}
	List<Pair<String, Variant>> constants;
	get_public_constants(&constants);
	for (const Pair<String, Variant> &constant : constants) {
		_add_global(constant.first, constant.second);
	}
	List<StringName> classes;
	ClassDB::get_class_list(&classes);
	for (const StringName &class_name : classes) {
		// Classes registered with a leading underscore are known to scripts without it.
		const String text = class_name;
		const StringName name = text.begins_with("_") ? StringName(text.substr(1, text.length() - 1)) : class_name;
		if (!globals.has(name)) {
			_add_global(name, Ref<ZBScriptNativeClass>(memnew(ZBScriptNativeClass(class_name))));
		}
	}
	List<Engine::Singleton> singletons;
	Engine::get_singleton()->get_singletons(&singletons);
	for (const Engine::Singleton &entry : singletons) {
		_add_global(entry.name, entry.ptr);
	}
}

void ZBScriptLanguage::get_public_constants(List<Pair<String, Variant>> *p_constants) const {
	p_constants->push_back({ "PI", Math_PI });
	p_constants->push_back({ "TAU", Math_TAU });
	p_constants->push_back({ "INF", HUGE_VAL });
	p_constants->push_back({ "NAN", double(NAN) });
}

void ZBScriptLanguage::hold_file(const Ref<QNRScript> &p_script) {
	const MutexLock guard(lock);
	p_script->_count_own_holders();
	if (!held_files.has(p_script)) {
		held_files.push_back(p_script);
	}
}

Ref<QNRScript> ZBScriptLanguage::_take_unused_file(uint32_t p_index) {
	Ref<QNRScript> file = held_files[p_index];
	// This handle is the second.
	if (file->get_reference_count() > 2 || file->_has_used_subclass()) {
		return Ref<QNRScript>();
	}
	held_files.remove_unordered(p_index);
	return file;
}

void ZBScriptLanguage::let_go_of_file(const String &p_path) {
	Ref<QNRScript> unused;
	const MutexLock guard(lock);
	for (uint32_t i = 0; i < held_files.size() && unused.is_null(); ++i) {
		if (held_files[i]->get_script_path() == p_path) {
			unused = _take_unused_file(i);
		}
	}
}

Ref<QNRScript> ZBScriptLanguage::get_orphan_subclass(const String &p_qualified_name) {
	ObjectID id;
	{
		const MutexLock guard(lock);
		auto *found = orphaned_subclasses.find(p_qualified_name);
		if (!found) {
			return Ref<QNRScript>();
		}
		id = found->value();
		orphaned_subclasses.erase(found);
	}
	const ObjectHolder script(id);
	return Ref<QNRScript>(Object::cast_to<QNRScript>(script.get()));
}

// What a file says about the class that it declares for the whole project.

namespace {

// The files that extend each other, so that a circle ends.
struct FileChain {
	const String &path;
	const FileChain *previous;

	bool has(const String &p_path) const { return path == p_path || (previous && previous->has(p_path)); }
};

const ZBScriptParser::ClassNode *parse_class(ZBScriptParser &p_parser, const String &p_path) {
	Error error;
	const FileAccessRef file = FileAccess::open(p_path, FileAccess::READ, &error);
	const String source = file ? file->get_as_utf8_string() : String();
	if (source.empty() || p_parser.parse(source, p_path.get_base_dir(), true, p_path, false, nullptr, true) != OK) {
		return nullptr;
	}
	const ZBScriptParser::Node *root = p_parser.get_parse_tree();
	return root && root->type == ZBScriptParser::Node::TYPE_CLASS ? static_cast<const ZBScriptParser::ClassNode *>(root) : nullptr;
}

String find_base_type(const ZBScriptParser::ClassNode *p_class, const String &p_path, const FileChain *p_previous) {
	const FileChain chain{ p_path, p_previous };
	if (!p_class->extends_used) {
		return "Reference";
	}
	const String extends_file = p_class->extends_file;
	if (extends_file.empty()) {
		return p_class->extends_class.size() == 1 ? String(p_class->extends_class[0]) : String();
	}
	const String path = extends_file.is_rel_path() ? p_path.get_base_dir().plus_file(extends_file).simplify_path() : extends_file;
	if (chain.has(path)) {
		return String();
	}
	ZBScriptParser parser;
	const ZBScriptParser::ClassNode *base = parse_class(parser, path);
	for (const StringName &name : p_class->extends_class) {
		const ZBScriptParser::ClassNode *found = nullptr;
		for (const ZBScriptParser::ClassNode *inner : base ? base->subclasses : Vector<ZBScriptParser::ClassNode *>()) {
			if (inner->name == name) {
				found = inner;
				break;
			}
		}
		base = found;
	}
	return base ? find_base_type(base, path, &chain) : String();
}

} // namespace

String ZBScriptLanguage::get_global_class_name(const String &p_path, String *r_base_type, String *r_icon_path) const {
	ZBScriptParser parser;
	const ZBScriptParser::ClassNode *root = parse_class(parser, p_path);
	if (!root) {
		return String();
	}
	if (r_icon_path) {
		const String &icon = root->icon_path;
		*r_icon_path = icon.empty() || icon.is_abs_path() ? icon : p_path.get_base_dir().plus_file(icon).simplify_path();
	}
	if (r_base_type) {
		const String base_type = find_base_type(root, p_path, nullptr);
		if (!base_type.empty()) {
			*r_base_type = base_type;
		}
	}
	return root->name;
}

// Reloading.

List<Ref<QNRScript>> ZBScriptLanguage::_get_file_scripts(bool p_verbose) {
	List<Ref<QNRScript>> scripts;
	{
		const MutexLock guard(lock);
		for (SelfList<QNRScript> *entry = script_list.first(); entry; entry = entry->next()) {
			// A handle would take over one that another thread is just making.
			if (entry->self()->is_referenced() && entry->self()->get_path().is_resource_file()) {
				if (p_verbose) {
					print_verbose("ZBScript: Found: " + entry->self()->get_path());
				}
				scripts.push_back(Ref<QNRScript>(entry->self()));
			}
		}
	}
	// Bases before what derives from them: by the number of bases that a script has.
	struct ByDepth {
		static int get_depth(const Ref<QNRScript> &p_script) {
			int depth = 0;
			for (Ref<Script> base = p_script->get_base_script(); base.is_valid(); base = base->get_base_script()) {
				++depth;
			}
			return depth;
		}
		bool operator()(const Ref<QNRScript> &p_a, const Ref<QNRScript> &p_b) const { return get_depth(p_a) < get_depth(p_b); }
	};
	scripts.sort_custom<ByDepth>();
	return scripts;
}

void ZBScriptLanguage::reload_all_scripts() {
	print_verbose("ZBScript: Reloading all scripts");
	const List<Ref<QNRScript>> scripts = _get_file_scripts(true);
	for (const Ref<QNRScript> &script : scripts) {
		print_verbose("ZBScript: Reloading: " + script->get_path());
		script->load_source_code(script->get_path());
		script->reload(true, false);
	}
	for (const Ref<QNRScript> &script : scripts) {
		script->_follow_new_members(true);
	}
}

void ZBScriptLanguage::reload_tool_script(const Ref<Script> &p_script, bool p_soft_reload) {
	struct Reload {
		Ref<QNRScript> script;
		Map<ObjectID, List<Pair<StringName, Variant>>> states;
	};
	List<Reload> reloads;
	Set<const Script *> reloaded;
	for (const Ref<QNRScript> &script : _get_file_scripts(false)) {
		if (script.ptr() != p_script.ptr() && !reloaded.has(script->base_ptr)) {
			continue;
		}
		reloaded.insert(script.ptr());
		Reload reload;
		reload.script = script;
		if (!p_soft_reload) {
			while (SelfList<ZBScriptInstance> *entry = script->instances.first()) {
				Object *object = entry->self()->get_owner();
				List<Pair<StringName, Variant>> state;
				object->get_script_instance()->get_property_state(state);
				reload.states[object->get_instance_id()] = state;
				object->set_script(RefPtr());
			}
			for (const auto &[id, state] : script->saved_reload_state) {
				reload.states[id] = state;
			}
		}
		reloads.push_back(reload);
	}
	for (const Reload &reload : reloads) {
		reload.script->reload(p_soft_reload, false);
		for (const auto &[id, state] : reload.states) {
			const ObjectHolder object(id);
			if (!object) {
				continue;
			}
			object->set_script(RefPtr());
			object->set_script(reload.script);
			ScriptInstance *instance = object->get_script_instance();
			if (instance) {
				for (const Pair<StringName, Variant> &property : state) {
					instance->set(property.first, property.second);
				}
				reload.script->saved_reload_state.erase(id);
			} else if (!reload.script->saved_reload_state.has(id)) {
				reload.script->saved_reload_state[id] = state;
			}
		}
	}
	for (const Reload &reload : reloads) {
		reload.script->_follow_new_members(true);
	}
}
