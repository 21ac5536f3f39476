/*
 * Loads an asset by way of the `.import` file beside it: the converted file named there is loaded
 * in place of the asset, with the asset's path passed along as the original one. Queries about a
 * file go through _get_path_and_type, which opens and parses the `.import` file anew on each call,
 * so a change on disk is seen at once. The registered importers serve to list extensions and to
 * tell the import order.
 */
#include "core/resources/resource_importer.h"

#include "core/engine/os.h"
#include "core/files/file_access.h"
#include "core/formats/variant_parser.h"
#include "core/object/class_db.h"

ResourceFormatImporter *ResourceFormatImporter::singleton = nullptr;

ResourceFormatImporter::~ResourceFormatImporter() {
	// A later instance may have put itself in `singleton`, and must stay there.
	if (singleton == this) {
		singleton = nullptr;
	}
}

// Fills r_path_and_type from the [remap] section. r_valid first tells whether the file could be
// opened, and a `valid` line then overrides it; it is set even when the result is an error.
Error ResourceFormatImporter::_get_path_and_type(const String &p_path, PathAndType &r_path_and_type, bool *r_valid) {
	Error err;
	const FileAccessRef file = FileAccess::open(p_path + ".import", FileAccess::READ, &err);
	if (r_valid) {
		*r_valid = bool(file);
	}
	if (!file) {
		return err;
	}

	VariantParser::StreamFile stream;
	stream.origin = VariantParser::FROM_PROJECT;
	stream.file = file.ptr();
	VariantParser::Tag tag;
	String key, error_text;
	Variant value;
	int line = 1;
	bool path_found = false;
	while (true) {
		err = VariantParser::parse_tag_assign_eof(&stream, line, error_text, tag, key, value, nullptr, true);
		if (err == ERR_FILE_EOF) {
			return OK;
		}
		if (err != OK) {
			PRINT_ERROR("ResourceFormatImporter::load - " + p_path + ".import:" + itos(line) + " error: " + error_text);
			return err;
		}
		if (key.empty()) {
			if (tag.name != "remap") {
				// Any other section ends the reading; the lines that are wanted stand in [remap].
				break;
			}
		} else if (!path_found && (key == "path" || (key.begins_with("path.") && OS::get_singleton()->has_feature(key.right(5))))) {
			// The first line that fits wins. With "path.s3tc" before "path", right(5) leaves
			// "s3tc"; a system with that feature takes this line and passes over "path".
			r_path_and_type.path = value;
			path_found = true;
		} else if (key == "type") {
			r_path_and_type.type = value;
		} else if (key == "importer") {
			r_path_and_type.importer = value;
		} else if (key == "group_file") {
			r_path_and_type.group_file = value;
		} else if (key == "metadata") {
			r_path_and_type.metadata = value;
		} else if (key == "valid" && r_valid) {
			*r_valid = value;
		}
	}
	return r_path_and_type.path.empty() || r_path_and_type.type.empty() ? ERR_FILE_CORRUPT : OK;
}

// If a leads to b and b back to a, then a and b are noted, a is met again, and the result is true.
// A chain that ends at a file without `.import` gives false.
bool ResourceFormatImporter::_leads_to_itself(const String &p_path) const {
	Vector<String> passed;
	for (String path = p_path; recognize_path(path); path = get_internal_resource_path(path)) {
		if (passed.has(path)) {
			return true;
		}
		passed.push_back(path);
	}
	return false;
}

Ref<Resource> ResourceFormatImporter::load(const String &p_path, const String &p_original_path, Error *r_error) {
	PathAndType pat;
	const Error err = _get_path_and_type(p_path, pat);
	if (err != OK) {
		if (r_error) {
			*r_error = err;
		}
		return nullptr;
	}
	// _get_path_and_type returns OK at the end of the file without a look at the path, so an empty
	// one is caught here. A circle would make ResourceLoader::_load come back to this method
	// without end.
	FAIL_IF_V(pat.path.empty() || _leads_to_itself(pat.path), nullptr, "No imported file is named for '" + p_path + "'.");
	return ResourceLoader::_load(pat.path, p_path, pat.type, r_error);
}

bool ResourceFormatImporter::recognize_path(const String &p_path, const String &p_for_type) const {
	return FileAccess::exists(p_path + ".import");
}

void ResourceFormatImporter::get_recognized_extensions_for_type(const String &p_type, List<String> *p_extensions) const {
	List<String> found;
	for (const Ref<ResourceImporter> &importer : importers) {
		const String type = importer->get_resource_type();
		// An importer without a type is left out when a type is asked for, since nothing tells
		// that it fits.
		if (!p_type.empty() && (type.empty() || !ClassDB::is_parent_class(type, p_type))) {
			continue;
		}
		List<String> extensions;
		importer->get_recognized_extensions(&extensions);
		for (const String &extension : extensions) {
			if (!found.find(extension)) {
				found.push_back(extension);
				p_extensions->push_back(extension);
			}
		}
	}
}

String ResourceFormatImporter::get_resource_type(const String &p_path) const {
	PathAndType pat;
	return _get_path_and_type(p_path, pat) == OK ? pat.type : String();
}

String ResourceFormatImporter::get_internal_resource_path(const String &p_path) const {
	PathAndType pat;
	return _get_path_and_type(p_path, pat) == OK ? pat.path : String();
}

Variant ResourceFormatImporter::get_resource_metadata(const String &p_path) const {
	PathAndType pat;
	return _get_path_and_type(p_path, pat) == OK ? pat.metadata : Variant();
}

void ResourceFormatImporter::get_dependencies(const String &p_path, List<String> *p_dependencies, bool p_add_types) {
	const String path = get_internal_resource_path(p_path);
	if (!path.empty() && !_leads_to_itself(path)) {
		ResourceLoader::get_dependencies(path, p_dependencies, p_add_types);
	}
}

// The error is not looked at: a file that opens counts as valid unless a `valid` line says
// otherwise before the reading stops.
bool ResourceFormatImporter::is_import_valid(const String &p_path) const {
	PathAndType pat;
	bool valid = true;
	_get_path_and_type(p_path, pat, &valid);
	return valid;
}

String ResourceFormatImporter::get_import_group_file(const String &p_path) const {
	PathAndType pat;
	bool valid = true;
	_get_path_and_type(p_path, pat, &valid);
	return valid ? pat.group_file : String();
}

int ResourceFormatImporter::get_import_order(const String &p_path) const {
	PathAndType pat;
	// An imported file names its importer; for one that is not imported or can't be read, the
	// extension decides.
	const bool is_read = recognize_path(p_path) && _get_path_and_type(p_path, pat) == OK;
	const Ref<ResourceImporter> importer = is_read ? get_importer_by_name(pat.importer) : get_importer_by_extension(p_path.get_extension());
	return importer.is_valid() ? importer->get_import_order() : 0;
}

void ResourceFormatImporter::add_listed_path(const String &p_path) {
	if (!listed_paths.has(p_path)) {
		listed_paths.push_back(p_path);
	}
}

Ref<ResourceImporter> ResourceFormatImporter::get_importer_by_name(const String &p_name) const {
	for (const Ref<ResourceImporter> &importer : importers) {
		if (importer->get_importer_name() == p_name) {
			return importer;
		}
	}
	return nullptr;
}

Ref<ResourceImporter> ResourceFormatImporter::get_importer_by_extension(const String &p_extension) const {
	const String sought = p_extension.to_lower();
	Ref<ResourceImporter> best;
	float priority = 0;
	for (const Ref<ResourceImporter> &importer : importers) {
		List<String> extensions;
		importer->get_recognized_extensions(&extensions);
		// Strictly greater, so among equals the one added first stays: with priorities 1, 2 and 2
		// the second importer is taken.
		if (extensions.find(sought) && importer->get_priority() > priority) {
			best = importer;
			priority = importer->get_priority();
		}
	}
	return best;
}
