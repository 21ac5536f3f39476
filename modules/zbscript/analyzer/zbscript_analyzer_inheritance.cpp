// What a class extends: an engine class, another script, or a class of the same file. Runs when the whole file was read, so that
// bases may be declared behind the classes that extend them.
#include "core/engine/project_settings.h"
#include "core/object/class_db.h"
#include "core/resources/resource_loader.h"
#include "modules/zbscript/analyzer/zbscript_analyzer.h"
#include "modules/zbscript/zbscript_language.h"

// Engine classes may be registered with a leading underscore, so the plain name is tried first and
// the prefixed one second: "File" gives "_File" when only the latter exists. An empty name means
// neither is registered.
StringName ZBScriptAnalyzer::get_registered_name(const StringName &p_class) {
	if (ClassDB::class_exists(p_class)) {
		return p_class;
	}
	const StringName hidden = "_" + p_class;
	return ClassDB::class_exists(hidden) ? hidden : StringName();
}

String ZBScriptAnalyzer::get_autoload(const StringName &p_name) {
	const ProjectSettings *settings = ProjectSettings::get_singleton();
	const String setting = "autoload/" + p_name;
	return settings->has_setting(setting) ? String(settings->get_setting(setting)) : String();
}

String ZBScriptAnalyzer::_get_autoload_path(const StringName &p_name) {
	const String path = get_autoload(p_name).trim_prefix("*");
	return path.empty() || path.begins_with("res://") ? path : "res://" + path;
}

ZBScriptTree::ClassNode *ZBScriptAnalyzer::_find_subclass(const ClassNode *p_class, const StringName &p_name) {
	for (ClassNode *subclass : p_class->subclasses) {
		if (subclass->name == p_name) {
			return subclass;
		}
	}
	return nullptr;
}

// Outer classes are resolved before their inner ones. A class whose base is already set isn't
// resolved again, though its subclasses are still visited; a class that fails ends the descent
// into its own subclasses, but not into its siblings.
void ZBScriptAnalyzer::_determine_inheritance(ClassNode *p_class, bool p_recursive) {
	if (!p_class->base_type.has_type && !_resolve_base(p_class)) {
		return;
	}
	if (p_recursive) {
		for (ClassNode *subclass : p_class->subclasses) {
			_determine_inheritance(subclass, true);
		}
	}
}

static void set_script_base(ZBScriptTree::ClassNode *p_class, const Ref<QNRScript> &p_script) {
	ZBScriptTree::DataType &base = p_class->base_type;
	base.has_type = true;
	base.kind = ZBScriptTree::DataType::ZBSCRIPT;
	base.script_type = p_script;
	base.native_type = p_script->get_instance_base_type();
}

// On success base_type is filled and true returned. On failure the error is recorded at the
// class's line and base_type is left untouched, so has_type stays a reliable sign of a finished
// resolution.
bool ZBScriptAnalyzer::_resolve_base(ClassNode *p_class) {
	if (!p_class->extends_used) {
		p_class->base_type.has_type = true;
		p_class->base_type.kind = DataType::NATIVE;
		p_class->base_type.native_type = "Reference";
		return true;
	}
	return p_class->extends_file ? _resolve_base_file(p_class) : _resolve_base_name(p_class);
}

// extends "path.qs".Inner
bool ZBScriptAnalyzer::_resolve_base_file(ClassNode *p_class) {
	const auto fail = [&](const String &p_error) {
		tree._set_error(p_error, p_class->line);
		return false;
	};
	String path = p_class->extends_file;
	if (path.is_rel_path()) {
		if (tree.base_path.empty() || tree.base_path.is_rel_path()) {
			return fail("Couldn't resolve relative path for the parent class: " + path);
		}
		path = tree.base_path.plus_file(path).simplify_path();
	}
	Ref<QNRScript> script = ResourceLoader::load(path);
	if (script.is_null()) {
		return fail("Couldn't load the base class: " + path);
	}
	if (!script->is_valid()) {
		return fail("Script isn't fully loaded (cyclic preload?): " + path);
	}
	// Each name steps one level deeper into the loaded script. With no names, the script itself is
	// the base.
	for (const StringName &name : p_class->extends_class) {
		const auto *inner = script->get_subclasses().find(name);
		if (!inner) {
			return fail("Couldn't find the subclass: " + name);
		}
		script = Ref<QNRScript>(inner->value());
	}
	set_script_base(p_class, script);
	return true;
}

// extends Name.Inner
bool ZBScriptAnalyzer::_resolve_base_name(ClassNode *p_class) {
	const auto fail = [&](const String &p_error) {
		tree._set_error(p_error, p_class->line);
		return false;
	};
	const Vector<StringName> &names = p_class->extends_class;
	if (names.empty()) {
		return fail("Parser bug: undecidable inheritance.");
	}
	StringName base = names[0];
	int next = 1;
	Ref<QNRScript> script;
	const String autoload_path = _get_autoload_path(base);
	if (ScriptServer::is_global_class(base)) {
		script = ResourceLoader::load(ScriptServer::get_global_class_path(base));
		if (script.is_null()) {
			return fail("The class \"" + base + "\" couldn't be fully loaded (script error or cyclic dependency).");
		}
	} else if (!autoload_path.empty()) {
		script = ResourceLoader::load(autoload_path);
		if (script.is_null()) {
			return fail("Class '" + base + "' could not be fully loaded (script error or cyclic inheritance).");
		}
	}

	// The name is looked for outwards, through the classes around this one.
	for (ClassNode *scope = script.is_null() ? p_class->owner : nullptr; scope;) {
		if (ClassNode *found = _find_subclass(scope, base)) {
			// Follows bases resolved so far. If A extends B and B extends A, A resolves first;
			// when B's turn comes, the chain from A leads back to B and is refused.
			for (const ClassNode *c = found; c; c = c->base_type.kind == DataType::CLASS ? c->base_type.class_type : nullptr) {
				if (c == p_class) {
					return fail("Cyclic inheritance.");
				}
			}
			// next counts the names consumed. For "A.B", finding A leaves next at 1 of 2, so B is
			// sought from A; finding B then ends the search.
			if (next == names.size()) {
				p_class->base_type.has_type = true;
				p_class->base_type.kind = DataType::CLASS;
				p_class->base_type.class_type = found;
				return true;
			}
			base = names[next++];
			scope = found;
			continue;
		}
		if (const auto *constant = scope->constant_expressions.find(base)) {
			const Node *expression = constant->value().expression;
			// The type must be checked before the cast below, which does no checking itself.
			if (expression->type != Node::TYPE_CONSTANT) {
				return fail("Couldn't resolve the constant \"" + base + "\".");
			}
			script = Ref<QNRScript>(static_cast<const ConstantNode *>(expression)->value);
			if (script.is_null()) {
				return fail("Constant isn't a class: " + base);
			}
			// next still points at the first unused name, so the script loop below carries on from
			// there.
			break;
		}
		scope = scope->owner;
	}

	if (script.is_valid()) {
		String path = base;
		for (; next < names.size(); ++next) {
			const StringName &name = names[next];
			path += "." + name;
			const auto *inner = script->get_subclasses().find(name);
			const auto *constant = script->get_constant_map().find(name);
			if (!inner && !constant) {
				return fail("Couldn't find the subclass: " + path);
			}
			// A subclass wins over a constant of the same name; a constant counts only if it holds
			// a script.
			script = inner ? inner->value() : Ref<QNRScript>(constant->value());
			if (script.is_null()) {
				return fail("Constant isn't a class: " + path);
			}
		}
		set_script_base(p_class, script);
		return true;
	}
	// Only a single name can still be a native class, since those are looked up without inner
	// names.
	if (names.size() > 1) {
		return fail("Invalid inheritance (unknown class + subclasses).");
	}
	if (!ZBScriptLanguage::get_singleton()->get_global_map().has(base)) {
		return fail(
				"Unknown class: \"" + base + "\". Classes that scripts name are those of the project setting \"_global_script_classes\".");
	}
	p_class->base_type.has_type = true;
	p_class->base_type.kind = DataType::NATIVE;
	p_class->base_type.native_type = base;
	return true;
}
