// Loads PVR files with the old header of 52 bytes as textures. Its constructor lets images be taken out of PVRTC.
#pragma once

#include "core/image/image.h"
#include "core/resources/resource_loader.h"

class ResourceFormatPVR : public ResourceFormatLoader {
	OBJECT_CLASS(ResourceFormatPVR, ResourceFormatLoader);

public:
	ResourceFormatPVR();

	Ref<Resource> load(const String &p_path, const String &p_original_path = "", Error *r_error = nullptr) override;
	void get_recognized_extensions(List<String> *p_extensions) const override { p_extensions->push_back("pvr"); }
	bool handles_type(const String &p_type) const override;
	String get_resource_type(const String &p_path) const override;
};

// Both change the image in place. Compressing makes it square, with sides of a power of two.
void _pvrtc4_compress(Image *p_image);
void _pvrtc_decompress(Image *p_image);
