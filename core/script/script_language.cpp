/*
 * Holds the defaults that a script instance falls back on, and the process-wide registry of
 * languages and named script classes. `init_languages` reads the class table from the project
 * settings and then starts the languages registered so far; `finish_languages` ends them and
 * empties the table. The table links a class to its base, so questions about ancestry walk it link
 * by link, which relies on `add_global_class` refusing cycles.
 */
#include "core/script/script_language.h"

#include "core/engine/project_settings.h"
#include "core/variant/argument_pointers.h"
#include "core/variant/property_info.h"

void ScriptInstance::get_property_state(List<Pair<StringName, Variant>> &r_state) {
	List<PropertyInfo> properties;
	get_property_list(&properties);
	for (const PropertyInfo &property : properties) {
		Variant value;
		// Only properties marked for storage count, and one that `get` can't deliver is left out
		// instead of being stored as null.
		if (property.usage & PROPERTY_USAGE_STORAGE && get(property.name, value)) {
			r_state.push_back({ property.name, value });
		}
	}
}

Variant ScriptInstance::call(
		const StringName &p_method, const Variant &p1, const Variant &p2, const Variant &p3, const Variant &p4, const Variant &p5) {
	const Variant *args[] = { &p1, &p2, &p3, &p4, &p5 };
	Variant::CallError error;
	return call(p_method, args, count_arguments(args, 5), error);
}

// Makes one plain call here and drops both the result and the error, so the caller doesn't learn
// of a failed call.
void ScriptInstance::call_multilevel(const StringName &p_method, const Variant **p_args, int p_argcount) {
	Variant::CallError error;
	call(p_method, p_args, p_argcount, error);
}

void ScriptInstance::call_multilevel(
		const StringName &p_method, const Variant &p1, const Variant &p2, const Variant &p3, const Variant &p4, const Variant &p5) {
	const Variant *args[] = { &p1, &p2, &p3, &p4, &p5 };
	call_multilevel(p_method, args, count_arguments(args, 5));
}

void ScriptInstance::call_multilevel_reversed(const StringName &p_method, const Variant **p_args, int p_argcount) {
	Variant::CallError error;
	call(p_method, p_args, p_argcount, error);
}

// The instance frees itself, so the caller must not use it afterwards.
void ScriptInstance::release() { memdelete(this); }

String ScriptInstance::to_string(bool *r_valid) {
	if (r_valid) {
		*r_valid = false;
	}
	return String();
}

void ScriptInstance::property_set_fallback(const StringName &p_name, const Variant &p_value, bool *r_valid) {
	if (r_valid) {
		*r_valid = false;
	}
}

Variant ScriptInstance::property_get_fallback(const StringName &p_name, bool *r_valid) {
	if (r_valid) {
		*r_valid = false;
	}
	return Variant();
}

ScriptLanguage *ScriptServer::_languages[MAX_LANGUAGES];
std::atomic<int> ScriptServer::_language_count = 0;
bool ScriptServer::languages_finished = false;
HashMap<StringName, ScriptServer::GlobalScriptClass> ScriptServer::global_classes;

void ScriptServer::register_language(ScriptLanguage *p_language) {
	FAIL_IF(_language_count >= MAX_LANGUAGES);
	// The slot is filled before the count grows, so a thread that sees the new count finds the
	// entry in place. Registrations themselves must not overlap.
	_languages[_language_count] = p_language;
	++_language_count;
}

void ScriptServer::unregister_language(const ScriptLanguage *p_language) {
	for (int i = 0; i < _language_count; ++i) {
		if (_languages[i] == p_language) {
			// The last language fills the gap, so indices can change: A, B, C without A becomes C,
			// B.
			_languages[i] = _languages[--_language_count];
			return;
		}
	}
}

ScriptLanguage *ScriptServer::get_language(int p_idx) {
	FAIL_INDEX_V(p_idx, _language_count, nullptr);
	return _languages[p_idx];
}

void ScriptServer::init_languages() {
	global_classes.clear();
	const ProjectSettings *settings = ProjectSettings::get_singleton();
	if (settings->has_setting("_global_script_classes")) {
		for (const Variant &entry : Array(settings->get_setting("_global_script_classes"))) {
			const Dictionary script_class = entry;
			// An entry lacking one of the four keys is skipped.
			if (script_class.has("class") && script_class.has("language") && script_class.has("path") && script_class.has("base")) {
				add_global_class(script_class.get_valid("class"), script_class.get_valid("base"), script_class.get_valid("language"),
						script_class.get_valid("path"));
			}
		}
	}
	// The class table is filled by now, so a language can look classes up while it starts.
	for (int i = 0; i < _language_count; ++i) {
		_languages[i]->init();
	}
}

void ScriptServer::finish_languages() {
	for (int i = 0; i < _language_count; ++i) {
		_languages[i]->finish();
	}
	global_classes.clear();
	languages_finished = true;
}

void ScriptServer::thread_enter() {
	for (int i = 0; i < _language_count; ++i) {
		_languages[i]->thread_enter();
	}
}

void ScriptServer::thread_exit() {
	for (int i = 0; i < _language_count; ++i) {
		_languages[i]->thread_exit();
	}
}

void ScriptServer::add_global_class(
		const StringName &p_class, const StringName &p_base, const StringName &p_language, const String &p_path) {
	// Classes already in the table never form a cycle, so the walk ends.
	bool is_cyclic = p_class == p_base;
	// If B extends A, adding A with base B starts at B, finds its base A and refuses. A base that
	// isn't in the table ends the walk at once, and adding a known class again replaces its entry.
	for (const GlobalScriptClass *base = global_classes.getptr(p_base); base && !is_cyclic; base = global_classes.getptr(base->base)) {
		is_cyclic = base->base == p_class;
	}
	FAIL_IF(is_cyclic, "Cyclic inheritance in script class.");
	global_classes.set(p_class, GlobalScriptClass{ p_language, p_path, p_base });
}

bool ScriptServer::is_global_class(const StringName &p_class) { return global_classes.has(p_class); }

String ScriptServer::get_global_class_path(const String &p_class) {
	FAIL_IF_V(!global_classes.has(p_class), String());
	return global_classes.getptr(p_class)->path;
}

StringName ScriptServer::get_global_class_native_base(const String &p_class) {
	FAIL_IF_V(!global_classes.has(p_class), String());
	StringName base = global_classes.getptr(p_class)->base;
	// A name that isn't in the table counts as native: with C extending B and B extending Node, C
	// gives Node.
	while (const GlobalScriptClass *script_class = global_classes.getptr(base)) {
		base = script_class->base;
	}
	return base;
}

void ScriptServer::get_global_class_list(List<StringName> *r_global_classes) {
	// Sorting a separate list leaves entries already in `r_global_classes` where they are; the
	// sorted names go behind them.
	List<StringName> classes;
	global_classes.get_key_list(&classes);
	classes.sort_custom<StringName::AlphCompare>();
	for (const StringName &name : classes) {
		r_global_classes->push_back(name);
	}
}
