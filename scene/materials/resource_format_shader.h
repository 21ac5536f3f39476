// Shaders in files of their own: ".shader" files hold the code as UTF-8 and nothing else.
#pragma once

#include "core/resources/resource_loader.h"
#include "core/resources/resource_saver.h"

class ResourceFormatLoaderShader : public ResourceFormatLoader {
	OBJECT_CLASS(ResourceFormatLoaderShader, ResourceFormatLoader);

public:
	Ref<Resource> load(const String &p_path, const String &p_original_path = "", Error *r_error = nullptr) override;
	void get_recognized_extensions(List<String> *p_extensions) const override { p_extensions->push_back("shader"); }
	bool handles_type(const String &p_type) const override { return p_type == "Shader"; }
	String get_resource_type(const String &p_path) const override;
};

class ResourceFormatSaverShader : public ResourceFormatSaver {
	OBJECT_CLASS(ResourceFormatSaverShader, ResourceFormatSaver);

public:
	// The old file stays as it is when this fails.
	Error save(const String &p_path, const Ref<Resource> &p_resource, uint32_t p_flags = 0) override;
	// Shaders that generate their code have more to save than that.
	bool recognize(const Ref<Resource> &p_resource) const override;
	void get_recognized_extensions(const Ref<Resource> &p_resource, List<String> *p_extensions) const override;
};
