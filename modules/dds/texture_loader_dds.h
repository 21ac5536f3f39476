// Loads DDS files as textures: the block formats from BC1 to BC5 as they are, plain pixels in the nearest format that images have.
#pragma once

#include "core/resources/resource_loader.h"

class ResourceFormatDDS : public ResourceFormatLoader {
	OBJECT_CLASS(ResourceFormatDDS, ResourceFormatLoader);

public:
	Ref<Resource> load(const String &p_path, const String &p_original_path = "", Error *r_error = nullptr) override;
	void get_recognized_extensions(List<String> *p_extensions) const override { p_extensions->push_back("dds"); }
	bool handles_type(const String &p_type) const override;
	String get_resource_type(const String &p_path) const override;
};
