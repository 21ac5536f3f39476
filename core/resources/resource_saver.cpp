/*
 * Writes resources to files through a table of formats, asked from the front until one succeeds. A
 * format takes part when it accepts the resource and lists the path's extension. The base format
 * class passes its questions on to an attached script, so a project can supply formats of its own.
 * Slots below `saver_count` are filled without gaps, and adding and removing both keep the order
 * of the others.
 */
#include "core/resources/resource_saver.h"

#include "core/engine/project_settings.h"
#include "core/object/class_db.h"
#include "core/resources/resource_loader.h"
#include "core/script/script.h"

// Null both without a script and when the script lacks the method, so that callers have one case
// to fall back on.
static ScriptInstance *script_with(const Object *p_object, const StringName &p_method) {
	ScriptInstance *instance = p_object->get_script_instance();
	return instance && instance->has_method(p_method) ? instance : nullptr;
}

Error ResourceFormatSaver::save(const String &p_path, const Ref<Resource> &p_resource, uint32_t p_flags) {
	ScriptInstance *script = script_with(this, "save");
	// Without a script method the error makes `ResourceSaver::save` go on to the next format.
	return script ? Error(int(script->call("save", p_path, p_resource, p_flags))) : ERR_METHOD_NOT_FOUND;
}

bool ResourceFormatSaver::recognize(const Ref<Resource> &p_resource) const {
	ScriptInstance *script = script_with(this, "recognize");
	return script && bool(script->call("recognize", p_resource));
}

void ResourceFormatSaver::get_recognized_extensions(const Ref<Resource> &p_resource, List<String> *p_extensions) const {
	if (ScriptInstance *script = script_with(this, "get_recognized_extensions")) {
		const PoolStringArray extensions = script->call("get_recognized_extensions", p_resource);
		for (const String &extension : extensions.read()) {
			p_extensions->push_back(extension);
		}
	}
}

void ResourceFormatSaver::_bind_methods() {
	// Names and arguments must match those in the `call` lines above, since scripts are reached by
	// name.
	const PropertyInfo resource(Variant::OBJECT, "resource", PROPERTY_HINT_RESOURCE_TYPE, "Resource");
	BIND_VIRTUAL(MethodInfo(Variant::INT, "save", PropertyInfo(Variant::STRING, "path"), resource, PropertyInfo(Variant::INT, "flags")));
	BIND_VIRTUAL(MethodInfo(Variant::POOL_STRING_ARRAY, "get_recognized_extensions", resource));
	BIND_VIRTUAL(MethodInfo(Variant::BOOL, "recognize", resource));
}

Ref<ResourceFormatSaver> ResourceSaver::saver[MAX_SAVERS];
int ResourceSaver::saver_count = 0;
ResourceSaver::ResourceSavedCallback ResourceSaver::save_callback = nullptr;

static bool recognizes(const Ref<ResourceFormatSaver> &p_format, const Ref<Resource> &p_resource, const String &p_extension) {
	if (!p_format->recognize(p_resource)) {
		return false;
	}
	List<String> extensions;
	p_format->get_recognized_extensions(p_resource, &extensions);
	for (const String &recognized : extensions) {
		// Case is ignored, so "TRES" in a path fits a format that lists "tres".
		if (recognized.nocasecmp_to(p_extension) == 0) {
			return true;
		}
	}
	return false;
}

Error ResourceSaver::save(const String &p_path, const Ref<Resource> &p_resource, uint32_t p_flags) {
	FAIL_IF_V(p_resource.is_null(), ERR_INVALID_PARAMETER);
	const String extension = p_path.get_extension();
	// Returned as it is when no format fits. Otherwise the caller gets the error of the last
	// format that tried, unless one succeeds.
	Error err = ERR_FILE_UNRECOGNIZED;
	for (int i = 0; i < saver_count; ++i) {
		const Ref<ResourceFormatSaver> format = saver[i];
		if (!recognizes(format, p_resource, extension)) {
			continue;
		}
		// The new path is set first, so that other files are named relative to it.
		const String old_path = p_resource->get_path();
		if (p_flags & FLAG_CHANGE_PATH) {
			p_resource->set_path(ProjectSettings::get_singleton()->localize_path(p_path));
		}
		err = format->save(p_path, p_resource, p_flags);
		// The new path lasts only for the write. It is taken back after a failure too, so the next
		// format starts from the old path.
		if (p_flags & FLAG_CHANGE_PATH) {
			p_resource->set_path(old_path);
		}
		if (err == OK) {
			if (save_callback && p_path.begins_with("res://")) {
				save_callback(p_resource, p_path);
			}
			return OK;
		}
	}
	return err;
}

void ResourceSaver::get_recognized_extensions(const Ref<Resource> &p_resource, List<String> *p_extensions) {
	// Every format is asked, whether or not it accepts the resource, and the same extension may be
	// added more than once.
	for (int i = 0; i < saver_count; ++i) {
		saver[i]->get_recognized_extensions(p_resource, p_extensions);
	}
}

void ResourceSaver::add_resource_format_saver(const Ref<ResourceFormatSaver> &p_format_saver, bool p_at_front) {
	FAIL_IF(p_format_saver.is_null(), "It's not a reference to a valid ResourceFormatSaver object.");
	FAIL_IF(saver_count >= MAX_SAVERS);
	saver[saver_count++] = p_format_saver;
	if (p_at_front) {
		// Moves the new last entry to the front and the others up by one: A, B, C becomes C, A, B.
		std::rotate(saver, saver + saver_count - 1, saver + saver_count);
	}
}

void ResourceSaver::remove_resource_format_saver(const Ref<ResourceFormatSaver> &p_format_saver) {
	FAIL_IF(p_format_saver.is_null(), "It's not a reference to a valid ResourceFormatSaver object.");
	Ref<ResourceFormatSaver> *end = saver + saver_count;
	Ref<ResourceFormatSaver> *found = std::find(saver, end, p_format_saver);
	FAIL_IF(found == end);
	// Moves the entry to the end and closes the gap, so removing A from A, B, C gives B, C, A
	// before the last slot is dropped. Clearing that slot releases the table's reference.
	std::rotate(found, found + 1, end);
	saver[--saver_count].unref();
}

// A script is known by its path and is added once. False means either that it is already there or
// that no object could be made from it.
bool ResourceSaver::add_custom_resource_format_saver(const String &p_script_path) {
	for (int i = 0; i < saver_count; ++i) {
		const ScriptInstance *instance = saver[i]->get_script_instance();
		if (instance && instance->get_script()->get_path() == p_script_path) {
			return false;
		}
	}
	const Ref<ResourceFormatSaver> format = ResourceLoader::instance_custom_format(p_script_path, "ResourceFormatSaver", "saver");
	if (format.is_null()) {
		return false;
	}
	add_resource_format_saver(format);
	return true;
}

void ResourceSaver::add_custom_savers() {
	List<StringName> classes;
	ScriptServer::get_global_class_list(&classes);
	for (const StringName &name : classes) {
		if (ScriptServer::get_global_class_native_base(name) == "ResourceFormatSaver") {
			add_custom_resource_format_saver(ScriptServer::get_global_class_path(name));
		}
	}
}

void ResourceSaver::remove_custom_savers() {
	// Goes backwards because a removal shifts later entries down, and a forward loop would skip
	// the one that moves into the freed slot.
	for (int i = saver_count - 1; i >= 0; --i) {
		if (saver[i]->get_script_instance()) {
			// Passes a copy, since the parameter is a reference and the slot itself changes during
			// the removal.
			remove_resource_format_saver(Ref<ResourceFormatSaver>(saver[i]));
		}
	}
}
