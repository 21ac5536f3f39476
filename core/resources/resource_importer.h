// Assets that the engine can't use as they are. Beside such a file, "hero.png", lies "hero.png.import", a text file that names the
// converted one to load instead, its type, and the importer that made it:
//
//	[remap]
//	importer="texture"
//	type="StreamTexture"
//	path="res://.import/hero.stex"
//
// A line "path.FEATURE" in front of "path" holds where the system has that feature.
#pragma once

#include "core/resources/resource_loader.h"

// What converts one kind of assets.
class ResourceImporter : public Reference {
	OBJECT_CLASS(ResourceImporter, Reference);

public:
	virtual String get_importer_name() const = 0;
	// In lower case.
	virtual void get_recognized_extensions(List<String> *p_extensions) const = 0;
	// The class of what it makes; may be empty.
	virtual String get_resource_type() const = 0;
	// Of several importers for an extension the one with the highest priority above 0 is taken.
	virtual float get_priority() const { return 1; }
	virtual int get_import_order() const { return 0; }
};

class ResourceFormatImporter : public ResourceFormatLoader {
	OBJECT_CLASS(ResourceFormatImporter, ResourceFormatLoader);

	struct PathAndType {
		String path;
		String type;
		String importer;
		String group_file;
		Variant metadata;
	};

	static ResourceFormatImporter *singleton;

	Vector<Ref<ResourceImporter>> importers;
	Vector<String> listed_paths;

	static Error _get_path_and_type(const String &p_path, PathAndType &r_path_and_type, bool *r_valid = nullptr);
	// Whether the imported file was itself imported, and so on in a circle, which would be followed for ever.
	bool _leads_to_itself(const String &p_path) const;

public:
	static ResourceFormatImporter *get_singleton() { return singleton; }
	ResourceFormatImporter() { singleton = this; }
	~ResourceFormatImporter() override;

	Ref<Resource> load(const String &p_path, const String &p_original_path = "", Error *r_error = nullptr) override;
	bool exists(const String &p_path) const override { return recognize_path(p_path); }
	void get_recognized_extensions(List<String> *p_extensions) const override { get_recognized_extensions_for_type("", p_extensions); }
	void get_recognized_extensions_for_type(const String &p_type, List<String> *p_extensions) const override;
	// Whether the file was imported, whatever its extension.
	bool recognize_path(const String &p_path, const String &p_for_type = "") const override;
	bool handles_type(const String &p_type) const override { return true; }
	String get_resource_type(const String &p_path) const override;
	void get_dependencies(const String &p_path, List<String> *p_dependencies, bool p_add_types = false) override;
	bool is_import_valid(const String &p_path) const override;
	bool is_imported(const String &p_path) const override { return recognize_path(p_path); }
	int get_import_order(const String &p_path) const override;
	String get_import_group_file(const String &p_path) const override;

	virtual Variant get_resource_metadata(const String &p_path) const;
	// Whether an importer is there for the extension.
	virtual bool can_be_imported(const String &p_path) const { return ResourceFormatLoader::recognize_path(p_path); }
	virtual void add_listed_path(const String &p_path);
	virtual bool has_listed_path(const String &p_path) const { return listed_paths.has(p_path); }

	// The file to load instead; empty when there is none.
	String get_internal_resource_path(const String &p_path) const;

	void add_importer(const Ref<ResourceImporter> &p_importer) { importers.push_back(p_importer); }
	void remove_importer(const Ref<ResourceImporter> &p_importer) { importers.erase(p_importer); }
	Ref<ResourceImporter> get_importer_by_name(const String &p_name) const;
	Ref<ResourceImporter> get_importer_by_extension(const String &p_extension) const;
};
