// Script files as resources: text, and the compiled forms of delivered projects.
#pragma once

#include "core/resources/resource_loader.h"
#include "core/resources/resource_saver.h"

// Accepts source text and compiled files alike and gives a QNRScript for both. A null result means
// that the file could not be read or its byte code not loaded.
class ResourceFormatLoaderZBScript : public ResourceFormatLoader {
	OBJECT_CLASS(ResourceFormatLoaderZBScript, ResourceFormatLoader);

public:
	Ref<Resource> load(const String &p_path, const String &p_original_path = "", Error *r_error = nullptr) override;
	void get_recognized_extensions(List<String> *p_extensions) const override;
	bool handles_type(const String &p_type) const override;
	String get_resource_type(const String &p_path) const override;
	// Works from the text of the file without creating a script.
	void get_dependencies(const String &p_path, List<String> *p_dependencies, bool p_add_types = false) override;
};

// Writes source text only, which is why "qs" is the one extension it offers.
class ResourceFormatSaverZBScript : public ResourceFormatSaver {
	OBJECT_CLASS(ResourceFormatSaverZBScript, ResourceFormatSaver);

public:
	Error save(const String &p_path, const Ref<Resource> &p_resource, uint32_t p_flags = 0) override;
	void get_recognized_extensions(const Ref<Resource> &p_resource, List<String> *p_extensions) const override;
	bool recognize(const Ref<Resource> &p_resource) const override;
};
