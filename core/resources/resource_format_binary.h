// Resources in files of the engine's own binary format: scenes and resources of a delivered project. One file holds a main resource
// with the resources that belong to it, and names those that live in other files.
//
// A file is either plain, "RSRC", or compressed, "RSCC" and the container of `FileAccessCompressed`. Its content:
//
//	u32 big-endian, u32 (0)     all numbers from here on have that byte order
//	u32 major, minor, format    3, 3, 3
//	string                      class of the main resource
//	u64 (0), 14 u32 (0)
//	u32 n, n strings            names, which the rest refers to by their index
//	u32 n, n x (string, string) other files: class and path
//	u32 n, n x (string, u64)    the resources: path and where they begin; the main one is the last
//	resources                   string class, u32 n, n x (u32 name, value)
//	"RSRC"
//
// A string is its length in bytes and a zero byte, then these bytes. Values are tagged: see core/resources/resource_binary_streams.h.
#pragma once

#include "core/resources/resource_loader.h"
#include "core/resources/resource_saver.h"

class ResourceFormatLoaderBinary : public ResourceFormatLoader {
	OBJECT_CLASS(ResourceFormatLoaderBinary, ResourceFormatLoader);

public:
	// Set by whoever needs to prepare resources of some class before their stored properties are set.
	static void (*resource_created_func)(Resource *p_resource);

	Ref<ResourceInteractiveLoader> load_interactive(
			const String &p_path, const String &p_original_path = "", Error *r_error = nullptr) override;
	void get_recognized_extensions(List<String> *p_extensions) const override { get_recognized_extensions_for_type("", p_extensions); }
	void get_recognized_extensions_for_type(const String &p_type, List<String> *p_extensions) const override;
	bool handles_type(const String &p_type) const override { return true; }
	String get_resource_type(const String &p_path) const override;
	void get_dependencies(const String &p_path, List<String> *p_dependencies, bool p_add_types = false) override;
	// The file is replaced by one with the new paths, or stays as it is.
	Error rename_dependencies(const String &p_path, const Map<String, String> &p_map) override;
};

class ResourceFormatSaverBinary : public ResourceFormatSaver {
	OBJECT_CLASS(ResourceFormatSaverBinary, ResourceFormatSaver);

public:
	// The old file stays as it is when this fails.
	Error save(const String &p_path, const Ref<Resource> &p_resource, uint32_t p_flags = 0) override;
	bool recognize(const Ref<Resource> &p_resource) const override { return true; }
	void get_recognized_extensions(const Ref<Resource> &p_resource, List<String> *p_extensions) const override;
};
