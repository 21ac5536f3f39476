/*
 * Writes resources through the registered format savers, which are asked in array order until one
 * succeeds. A saver has to recognize both the resource and the extension of the target path; a
 * failed attempt passes the turn to the next. The array is kept without gaps, its first
 * `saver_count` slots being in use, and adding or removing shifts the others. Savers written as
 * scripts are wrapped in an ordinary saver object and go into the same array.
 */
#include "core/io/resource_saver.h"

#include "core/class_db.h"
#include "core/io/resource_loader.h"
#include "core/project_settings.h"
#include "core/script.h"

Ref<ResourceFormatSaver> ResourceSaver::saver[MAX_SAVERS];
int ResourceSaver::saver_count = 0;
ResourceSaver::ResourceSavedCallback ResourceSaver::save_callback = nullptr;

// Formats. What a class does not do itself may be done by its script.

Error ResourceFormatSaver::save(const String &p_path, const Ref<Resource> &p_resource, uint32_t p_flags) {
	ScriptInstance *script = get_script_instance();
	if (!script || !script->has_method("save")) {
		return ERR_METHOD_NOT_FOUND;
	}
	return Error(int(script->call("save", p_path, p_resource, p_flags)));
}

bool ResourceFormatSaver::recognize(const Ref<Resource> &p_resource) const {
	ScriptInstance *script = get_script_instance();
	return script && script->has_method("recognize") && script->call("recognize", p_resource);
}

void ResourceFormatSaver::get_recognized_extensions(const Ref<Resource> &p_resource, List<String> *p_extensions) const {
	ScriptInstance *script = get_script_instance();
	if (script && script->has_method("get_recognized_extensions")) {
		const PoolStringArray extensions = script->call("get_recognized_extensions", p_resource);
		for (const String &extension : extensions.read()) {
			p_extensions->push_back(extension);
		}
	}
}

void ResourceFormatSaver::_bind_methods() {
	const PropertyInfo resource(Variant::OBJECT, "resource", PROPERTY_HINT_RESOURCE_TYPE, "Resource");
	BIND_VIRTUAL(MethodInfo(Variant::INT, "save", PropertyInfo(Variant::STRING, "path"), resource, PropertyInfo(Variant::INT, "flags")));
	BIND_VIRTUAL(MethodInfo(Variant::POOL_STRING_ARRAY, "get_recognized_extensions", resource));
	BIND_VIRTUAL(MethodInfo(Variant::BOOL, "recognize", resource));
}

// Saving.

Error ResourceSaver::save(const String &p_path, const Ref<Resource> &p_resource, uint32_t p_flags) {
	const String extension = p_path.get_extension();
	// Copied now, because the path may be changed for the duration of each attempt.
	const String original_path = p_resource->get_path();
	Error err = ERR_FILE_UNRECOGNIZED;
	for (int i = 0; i < saver_count; ++i) {
		if (!saver[i]->recognize(p_resource)) {
			continue;
		}
		List<String> extensions;
		saver[i]->get_recognized_extensions(p_resource, &extensions);
		bool is_recognized = false;
		for (const String &recognized : extensions) {
			is_recognized |= recognized.nocasecmp_to(extension) == 0;
		}
		if (!is_recognized) {
			continue;
		}
		// References that the saver writes are relative to the new place.
		if (p_flags & FLAG_CHANGE_PATH) {
			p_resource->set_path(ProjectSettings::get_singleton()->localize_path(p_path));
		}
		err = saver[i]->save(p_path, p_resource, p_flags);
		// The old path comes back after success and failure alike, so the change lasts only while
		// the saver writes.
		if (p_flags & FLAG_CHANGE_PATH) {
			p_resource->set_path(original_path);
		}
		if (err == OK) {
			// The callback sees the resource with its old path again and gets the new one
			// separately. The prefix is tested on the path as given, not on its localized form.
			if (save_callback && p_path.begins_with("res://")) {
				save_callback(p_resource, p_path);
			}
			return OK;
		}
	}
	return err;
}

// Extensions that several savers share appear once for each of them.
void ResourceSaver::get_recognized_extensions(const Ref<Resource> &p_resource, List<String> *p_extensions) {
	for (int i = 0; i < saver_count; ++i) {
		saver[i]->get_recognized_extensions(p_resource, p_extensions);
	}
}

void ResourceSaver::add_resource_format_saver(const Ref<ResourceFormatSaver> &p_format_saver, bool p_at_front) {
	FAIL_IF(p_format_saver.is_null(), "It's not a reference to a valid ResourceFormatSaver object.");
	FAIL_IF(saver_count >= MAX_SAVERS);
	const int place = p_at_front ? 0 : saver_count;
	// Opens a gap at `place` from the back, so that no slot is overwritten before it has moved: A,
	// B becomes _, A, B for the front. At the end the range is empty and nothing moves.
	std::move_backward(saver + place, saver + saver_count, saver + saver_count + 1);
	saver[place] = p_format_saver;
	++saver_count;
}

void ResourceSaver::remove_resource_format_saver(const Ref<ResourceFormatSaver> &p_format_saver) {
	FAIL_IF(p_format_saver.is_null(), "It's not a reference to a valid ResourceFormatSaver object.");
	const int i = int(std::find(saver, saver + saver_count, p_format_saver) - saver);
	FAIL_IF(i >= saver_count);
	// Closes the gap and keeps the order: A, B, C without A becomes B, C. The slot left over at
	// the end is then released.
	std::move(saver + i + 1, saver + saver_count, saver + i);
	saver[--saver_count].unref();
}

// Savers that are scripts.

bool ResourceSaver::add_custom_resource_format_saver(const String &p_script_path) {
	for (int i = 0; i < saver_count; ++i) {
		// Recognized by the script's path, so repeated calls for one script don't register it
		// twice.
		const Ref<Script> script = saver[i]->get_script();
		if (script.is_valid() && script->get_path() == p_script_path) {
			return false;
		}
	}
	const Ref<Resource> res = ResourceLoader::load(p_script_path);
	FAIL_IF_V(res.is_null(), false);
	FAIL_IF_V(!res->is_class("Script"), false);
	const StringName base_type = Ref<Script>(res)->get_instance_base_type();
	// Must hold before the cast further down, which does no check of its own.
	const bool valid_type = ClassDB::is_parent_class(base_type, "ResourceFormatSaver");
	FAIL_IF_V(!valid_type, false, "Script does not inherit a CustomResourceSaver: " + p_script_path + ".");
	Object *obj = ClassDB::instance(base_type);
	FAIL_IF_V(obj == nullptr, false,
			"Cannot instance script as custom resource saver, expected 'ResourceFormatSaver' inheritance, got: " + base_type + ".");
	// The reference takes hold of the new object here, so it is released if nothing else keeps it.
	const Ref<ResourceFormatSaver> custom(static_cast<ResourceFormatSaver *>(obj));
	custom->set_script(res.get_ref_ptr());
	add_resource_format_saver(custom);
	return true;
}

void ResourceSaver::add_custom_savers() {
	List<StringName> classes;
	ScriptServer::get_global_class_list(&classes);
	for (const StringName &name : classes) {
		// Compares the name exactly, so a script whose native base is a class derived from this
		// one is passed over.
		if (ScriptServer::get_global_class_native_base(name) == "ResourceFormatSaver") {
			add_custom_resource_format_saver(ScriptServer::get_global_class_path(name));
		}
	}
}

void ResourceSaver::remove_custom_savers() {
	// Goes backwards because a removal shifts the later entries, which have been visited already;
	// going forwards would skip the one that moves into slot i.
	for (int i = saver_count - 1; i >= 0; --i) {
		if (saver[i]->get_script_instance()) {
			// A separate reference is passed, since one to the array slot itself would change as
			// the entries shift.
			remove_resource_format_saver(Ref<ResourceFormatSaver>(saver[i]));
		}
	}
}
