/*
 * Connects rich text to effects written as scripts: it finds the name of an effect, runs its
 * script on one character and opens that character's state to the script. The script gets the
 * caller's own `CharFXTransform`, not a copy, so what it sets through the properties is there for
 * the caller when `run_custom_fx` returns. The returned bool only says whether the effect was
 * applied.
 */
#include "scene/gui/text/rich_text_effect.h"

#include "core/object/class_db.h"
#include "core/script/script.h"
#include "core/script/script_language.h"
#include "scene/gui/controls/look.h"

Variant RichTextEffect::get_identifier() const {
	const ScriptInstance *instance = get_script_instance();
	Variant identifier;
	// A script without a "bbcode" property goes by its file: "effects/ghost.gd" gives "ghost". If
	// the property exists, its value is returned as it is, whatever its type.
	if (instance && !instance->get("bbcode"_name, identifier)) {
		return instance->get_script()->get_path().get_file().get_basename();
	}
	return identifier;
}

bool RichTextEffect::run_custom_fx(const Ref<CharFXTransform> &p_char) {
	ScriptInstance *instance = get_script_instance();
	if (!instance) {
		return false;
	}
	const Variant transform = p_char;
	const Variant *arguments[] = { &transform };
	Variant::CallError error;
	const Variant result = instance->call("_process_custom_fx"_name, arguments, 1, error);
	// The script has to return true explicitly. Any other type, such as the nil of a function that
	// returns nothing, counts as false.
	return result.get_type() == Variant::BOOL && bool(result);
}

void CharFXTransform::_bind_methods() {
	ClassDB::bind_method({ "get_relative_index" }, &CharFXTransform::get_relative_index);
	ClassDB::bind_method({ "set_relative_index", "index" }, &CharFXTransform::set_relative_index);
	ClassDB::bind_method({ "get_absolute_index" }, &CharFXTransform::get_absolute_index);
	ClassDB::bind_method({ "set_absolute_index", "index" }, &CharFXTransform::set_absolute_index);
	ClassDB::bind_method({ "get_elapsed_time" }, &CharFXTransform::get_elapsed_time);
	ClassDB::bind_method({ "set_elapsed_time", "time" }, &CharFXTransform::set_elapsed_time);
	ClassDB::bind_method({ "is_visible" }, &CharFXTransform::is_visible);
	ClassDB::bind_method({ "set_visibility", "visibility" }, &CharFXTransform::set_visibility);
	ClassDB::bind_method({ "get_offset" }, &CharFXTransform::get_offset);
	ClassDB::bind_method({ "set_offset", "offset" }, &CharFXTransform::set_offset);
	ClassDB::bind_method({ "get_color" }, &CharFXTransform::get_color);
	ClassDB::bind_method({ "set_color", "color" }, &CharFXTransform::set_color);
	ClassDB::bind_method({ "get_environment" }, &CharFXTransform::get_environment);
	ClassDB::bind_method({ "set_environment", "environment" }, &CharFXTransform::set_environment);
	ClassDB::bind_method({ "get_character" }, &CharFXTransform::get_character);
	ClassDB::bind_method({ "set_character", "character" }, &CharFXTransform::set_character);

	// Properties find their accessors by these strings, so renaming a method means changing it in
	// both lists. Scripts see `visibility` as "visible" and `environment` as "env".
	BIND_PROPERTY(PropertyInfo(Variant::INT, "relative_index"), "set_relative_index", "get_relative_index");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "absolute_index"), "set_absolute_index", "get_absolute_index");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "elapsed_time"), "set_elapsed_time", "get_elapsed_time");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "visible"), "set_visibility", "is_visible");
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR2, "offset"), "set_offset", "get_offset");
	BIND_PROPERTY(PropertyInfo(Variant::COLOR, "color"), "set_color", "get_color");
	BIND_PROPERTY(PropertyInfo(Variant::DICTIONARY, "env"), "set_environment", "get_environment");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "character"), "set_character", "get_character");
}
