/*
 * Decides which file is really read for a path that was asked for. A lookup passes three stages,
 * each working on the result of the one before: the variant for the current locale, the project's
 * own table of replaced paths, and a ".remap" file on disk. The first two use tables filled from
 * the project settings, which have no lock, so filling or clearing them must not overlap with
 * lookups.
 */
#include "core/engine/project_settings.h"
#include "core/files/file_access.h"
#include "core/formats/variant_parser.h"
#include "core/resources/resource_loader.h"
#include "core/translation/translation.h"

static HashMap<String, String> path_remaps;
// For each path its variants, "path:locale".
static HashMap<String, Vector<String>> translation_remaps;

// The variant for the locale, else the first one for its language, else the path itself.
static String find_variant(const String &p_path, const Vector<String> &p_variants) {
	// An exact match ends the search at once, while a match on language alone is only remembered,
	// since a later entry may still fit exactly. With locale "pt_PT" and variants for "pt_BR" and
	// then "pt_PT", the second is chosen.
	const String locale = TranslationServer::get_singleton()->get_locale();
	FAIL_IF_V(locale.length() < 2, p_path,
			"Could not remap path '" + p_path + "' for translation as configured locale '" + locale + "' is invalid.");
	const String language = TranslationServer::get_language_code(locale);
	String nearest;
	for (const String &variant : p_variants) {
		const int colon = variant.rfind(":");
		if (colon < 0) {
			continue;
		}
		const String variant_locale = variant.right(colon + 1).strip_edges();
		if (variant_locale == locale) {
			return variant.left(colon);
		}
		if (nearest.empty() && TranslationServer::get_language_code(variant_locale) == language) {
			nearest = variant.left(colon);
		}
	}
	return nearest.empty() ? p_path : nearest;
}

// What the file beside the path names; the path itself when there is none.
static String read_remap_file(const String &p_path) {
	const FileAccessRef file = FileAccess::open(p_path + ".remap", FileAccess::READ);
	if (!file) {
		return p_path;
	}
	VariantParser::StreamFile stream;
	stream.origin = VariantParser::FROM_PROJECT;
	stream.file = file.ptr();
	VariantParser::Tag tag;
	String key, error_text;
	Variant value;
	int line = 1;
	while (true) {
		const Error err = VariantParser::parse_tag_assign_eof(&stream, line, error_text, tag, key, value, nullptr, true);
		// Reaching the end without a "path" key is no error and keeps the path. Other parse errors
		// are printed, with the same result.
		if (err != OK) {
			if (err != ERR_FILE_EOF) {
				PRINT_ERROR("Parse error: " + p_path + ".remap:" + itos(line) + " error: " + error_text + ".");
			}
			return p_path;
		}
		if (key == "path") {
			return value;
		}
		// An empty key means a tag was read instead of an assignment. Any tag but "remap" ends the
		// search.
		if (key.empty() && tag.name != "remap") {
			return p_path;
		}
	}
}

String ResourceLoader::_path_remap(const String &p_path, bool *r_translation_remapped) {
	String path = p_path;
	if (const Vector<String> *variants = translation_remaps.getptr(p_path)) {
		path = find_variant(p_path, *variants);
		// Set even when no variant fits and the path stays the same, because another locale might
		// change it. It is never set to false here, so the caller must initialise it.
		if (r_translation_remapped) {
			*r_translation_remapped = true;
		}
	}
	if (const String *remapped = path_remaps.getptr(path)) {
		path = *remapped;
	}
	return read_remap_file(path);
}

void ResourceLoader::load_path_remaps() {
	if (!ProjectSettings::get_singleton()->has_setting("path_remap/remapped_paths")) {
		return;
	}
	const PoolStringArray remaps = ProjectSettings::get_singleton()->get_setting("path_remap/remapped_paths");
	const int rc = remaps.size();
	// The array is flat, old path and new path in turn, so four entries make two remaps. An odd
	// count rejects the whole list.
	FAIL_IF(rc & 1);
	const PoolStringArray::Read r = remaps.read();
	for (int i = 0; i < rc; i += 2) {
		path_remaps[r[i]] = r[i + 1];
	}
}

void ResourceLoader::clear_path_remaps() { path_remaps.clear(); }

void ResourceLoader::load_translation_remaps() {
	if (!ProjectSettings::get_singleton()->has_setting("locale/translation_remaps")) {
		return;
	}
	const Dictionary remaps = ProjectSettings::get_singleton()->get_setting("locale/translation_remaps");
	for (const Variant *key = remaps.next(); key; key = remaps.next(key)) {
		Vector<String> variants;
		const Array listed = remaps.get_valid(*key);
		for (const Variant &variant : listed) {
			variants.push_back(variant);
		}
		translation_remaps[*key] = variants;
	}
}

void ResourceLoader::clear_translation_remaps() {
	translation_remaps.clear();
	// The list holds a reference to each resource, so none can be freed during the loop.
	List<Ref<Resource>> resources;
	ResourceCache::get_translation_remapped(&resources);
	for (const Ref<Resource> &resource : resources) {
		resource->set_translation_remapped(false);
	}
}

void ResourceLoader::reload_translation_remaps() {
	List<Ref<Resource>> resources;
	ResourceCache::get_translation_remapped(&resources);
	for (const Ref<Resource> &resource : resources) {
		resource->reload_from_path();
	}
}
