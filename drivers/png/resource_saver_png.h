// Saves images as PNG files: textures as resources, and plain images through the hooks of `Image`, which its constructor fills.
#pragma once

#include "core/image/image.h"
#include "core/resources/resource_saver.h"

class ResourceSaverPNG : public ResourceFormatSaver {
	OBJECT_CLASS(ResourceSaverPNG, ResourceFormatSaver);

	static Error save_image(const String &p_path, const Ref<Image> &p_image);
	static PoolVector<uint8_t> save_image_to_buffer(const Ref<Image> &p_image);

public:
	ResourceSaverPNG();

	Error save(const String &p_path, const Ref<Resource> &p_resource, uint32_t p_flags = 0) override;
	bool recognize(const Ref<Resource> &p_resource) const override;
	void get_recognized_extensions(const Ref<Resource> &p_resource, List<String> *p_extensions) const override;
};
