// Reads one text resource, for the classes of resource_format_text.h.
#pragma once

#include "core/containers/hash_map.h"
#include "core/files/file_access.h"
#include "core/formats/variant_parser.h"
#include "core/resources/resource_loader.h"

class PackedScene;
class SceneState;

// Stands for what a file refers to when that must not be loaded.
class ResourcePlaceholders {
public:
	virtual Ref<Resource> get_external(const String &p_path, const String &p_type) = 0;
	// Of the same file, whether it has come yet or not.
	virtual Ref<Resource> get_local(int p_id) = 0;

protected:
	~ResourcePlaceholders() = default;
};

// Loads the other files one by one, then makes the resources one by one; the nodes of a scene are one step.
class ResourceInteractiveLoaderText : public ResourceInteractiveLoader {
	OBJECT_CLASS(ResourceInteractiveLoaderText, ResourceInteractiveLoader);

public:
	// Of the file. Names the resources that belong to it, and relative paths count from its folder.
	const String path;
	bool is_scene = false;
	// Of the main resource of other files.
	String res_type;
	int resources_total = 0;
	// For who only looks at the file: references are null.
	bool ignore_resource_parsing = false;
	// Read, and waiting for the next step.
	VariantParser::Tag next_tag;
	Error error = OK;

	explicit ResourceInteractiveLoaderText(const String &p_path) : path(p_path) {}

	// Takes the file over, and reads its header.
	void open(FileAccess *p_file);
	// `next_tag` becomes the next one; false at the end of the file and after an error.
	bool read_tag();
	const Variant *get_field(const char *p_name) const;
	String resolve(const String &p_path) const;
	FileAccess *get_file() const { return file.ptr(); }
	// In the file, behind the tag.
	uint64_t get_position() const { return stream.get_position(); }

	void set_local_path(const String &p_local_path) override {}
	Ref<Resource> get_resource() override { return resource; }
	Error _poll() override;
	int get_stage() const override { return stage; }
	int get_stage_count() const override { return resources_total; }
	void set_translation_remapped(bool p_remapped) override { translation_remapped = p_remapped; }

private:
	friend class TextToBinaryConverter;

	enum Item {
		ITEM_TAG,
		ITEM_ASSIGNMENT,
		ITEM_END,
		ITEM_BAD,
	};

	FileAccessRef file;
	VariantParser::StreamFile stream;
	VariantParser::ResourceCallbacks callbacks;
	int lines = 1;
	String error_text;
	int stage = 0;
	bool translation_remapped = false;
	// What values may refer to, by number; held until the load is over.
	HashMap<int, Ref<Resource>> ext_resources;
	HashMap<int, Ref<Resource>> sub_resources;
	HashMap<int, String> ext_paths;
	Ref<Resource> resource;
	// The one whose properties are being read.
	const Resource *unfinished = nullptr;
	// Null to load things.
	ResourcePlaceholders *placeholders = nullptr;

	Error _fail(Error p_error, const String &p_text);
	// Some resources have a setting without a name.
	Item _read_item(String &r_key, Variant &r_value, bool p_is_of_resource = false);
	Ref<Resource> _create(const String &p_type);
	Error _read_ext_resource();
	Error _read_sub_resource();
	Error _read_main_resource();
	Error _finish(const Ref<Resource> &p_resource);

	Error _read_scene();
	// Null after a report.
	Ref<PackedScene> _read_nodes();
	bool _read_node(SceneState &r_state);
	bool _read_connection(SceneState &r_state);
	bool _read_editable(SceneState &r_state);
	bool _read_next_tag();

	static Error _read_reference_id(VariantParser::Stream *p_stream, int &r_id, int &r_line, String &r_error_text);
	static Error _find_ext_resource(
			void *p_loader, VariantParser::Stream *p_stream, Ref<Resource> &r_resource, int &r_line, String &r_error_text);
	static Error _find_sub_resource(
			void *p_loader, VariantParser::Stream *p_stream, Ref<Resource> &r_resource, int &r_line, String &r_error_text);
	static Error _load_named_resource(
			void *p_loader, VariantParser::Stream *p_stream, Ref<Resource> &r_resource, int &r_line, String &r_error_text);
};
