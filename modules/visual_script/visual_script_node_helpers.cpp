/*
 * Small shared helpers for node classes: they build hint texts, take numbered property names
 * apart, and give steps one way to fail.
 */
#include "modules/visual_script/visual_script_node_helpers.h"

#include "scene/tree/node.h"

// The position in the list equals the type's number, since the text for nil stands at 0 and the
// names follow in enum order.
String get_type_choices(const char *p_nil) {
	String choices = p_nil;
	for (int i = Variant::NIL + 1; i < Variant::VARIANT_MAX; ++i) {
		choices += "," + Variant::get_type_name(Variant::Type(i));
	}
	return choices;
}

String get_script_file_choices(const char *p_prefix) {
	List<String> extensions;
	for (int i = 0; i < ScriptServer::get_language_count(); ++i) {
		ScriptServer::get_language(i)->get_recognized_extensions(&extensions);
	}
	String choices;
	for (const String &extension : extensions) {
		choices += (choices.empty() ? "" : ",") + String(p_prefix) + extension;
	}
	return choices;
}

bool parse_indexed_property(const String &p_name, const char *p_prefix, int &r_index, String &r_field) {
	const String prefix = p_prefix;
	if (!p_name.begins_with(prefix)) {
		return false;
	}
	const String rest = p_name.substr(prefix.length(), p_name.length());
	const int slash = rest.find("/");
	const String number = slash >= 0 ? rest.substr(0, slash) : rest;
	// Names count from 1 and indices from 0; 0, negative numbers and missing digits all end at -1.
	r_index = MAX(number.to_int() - 1, -1);
	r_field = slash >= 0 ? rest.get_slice("/", 1) : String();
	return true;
}

int VisualScriptNodeInstanceConstant::step(
		const Variant **, Variant **p_outputs, StartMode, Variant *, Variant::CallError &r_error, String &r_error_text) {
	*p_outputs[0] = constant;
	return failure ? fail_step(r_error, r_error_text, failure) : 0;
}

int fail_step(Variant::CallError &r_error, String &r_error_text, const String &p_text) {
	r_error.error = Variant::CallError::CALL_ERROR_INVALID_METHOD;
	r_error_text = p_text;
	// The same number as sequence output 0; only r_error tells a failure apart.
	return 0;
}

Node *find_node(VisualScriptInstance *p_instance, const NodePath &p_path, Variant::CallError &r_error, String &r_error_text) {
	Node *base = Object::cast_to<Node>(p_instance->get_owner());
	if (!base) {
		fail_step(r_error, r_error_text, "Base object is not a Node!");
		return nullptr;
	}
	Node *node = base->get_node(p_path);
	if (!node) {
		fail_step(r_error, r_error_text, "Path does not lead Node!");
	}
	return node;
}
