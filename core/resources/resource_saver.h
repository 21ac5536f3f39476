// How resources go into files: `ResourceSaver` knows the formats and gives a resource to the first one that recognises it.
#pragma once

#include "core/object/resource.h"

class ResourceFormatSaver : public Reference {
	OBJECT_CLASS(ResourceFormatSaver, Reference);

protected:
	static void _bind_methods();

public:
	virtual Error save(const String &p_path, const Ref<Resource> &p_resource, uint32_t p_flags = 0);
	virtual bool recognize(const Ref<Resource> &p_resource) const;
	virtual void get_recognized_extensions(const Ref<Resource> &p_resource, List<String> *p_extensions) const;
};

class ResourceSaver {
public:
	using ResourceSavedCallback = void (*)(const Ref<Resource> &p_resource, const String &p_path);

	enum SaverFlags : int {
		FLAG_RELATIVE_PATHS = 1,
		FLAG_BUNDLE_RESOURCES = 2,
		FLAG_CHANGE_PATH = 4,
		FLAG_OMIT_EDITOR_PROPERTIES = 8,
		FLAG_SAVE_BIG_ENDIAN = 16,
		FLAG_COMPRESS = 32,
		FLAG_REPLACE_SUBRESOURCE_PATHS = 64,
	};

private:
	static constexpr int MAX_SAVERS = 64;

	// Asked in this order.
	static Ref<ResourceFormatSaver> saver[MAX_SAVERS];
	static int saver_count;
	static ResourceSavedCallback save_callback;

public:
	static Error save(const String &p_path, const Ref<Resource> &p_resource, uint32_t p_flags = 0);
	static void get_recognized_extensions(const Ref<Resource> &p_resource, List<String> *p_extensions);
	static void add_resource_format_saver(const Ref<ResourceFormatSaver> &p_format_saver, bool p_at_front = false);
	static void remove_resource_format_saver(const Ref<ResourceFormatSaver> &p_format_saver);
	// Told of every saved resource of the project.
	static void set_save_callback(ResourceSavedCallback p_callback) { save_callback = p_callback; }

	// Savers that the project wrote as scripts.
	static bool add_custom_resource_format_saver(const String &p_script_path);
	static void add_custom_savers();
	static void remove_custom_savers();
};
