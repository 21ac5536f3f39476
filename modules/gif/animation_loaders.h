// Loads prepared animations: a list of textures with their delays, an animated image behind a header that names its format, and
// frames of raw pixels.
#pragma once

#include "core/resources/resource_loader.h"

// One file lists the paths of textures that are stored elsewhere, so loading it also loads those
// through `ResourceLoader`.
class ResourceFormatLoaderAnimatedTexture : public ResourceFormatLoader {
	OBJECT_CLASS(ResourceFormatLoaderAnimatedTexture, ResourceFormatLoader);

public:
	// Without `r_error`, a failure shows only in the null reference that is returned.
	Ref<Resource> load(const String &p_path, const String &p_original_path = "", Error *r_error = nullptr) override;
	void get_recognized_extensions(List<String> *p_extensions) const override { p_extensions->push_back("atex"); }
	bool handles_type(const String &p_type) const override { return p_type == "AnimatedTexture"; }
	// Goes by the extension alone and doesn't open the file; another extension gives an empty
	// string.
	String get_resource_type(const String &p_path) const override;
};

// The class knows no image format itself. It looks up an `ImageFramesFormatLoader` by the name in
// the header, so a format added there can be used here without a change.
class ResourceFormatLoaderImageFrames : public ResourceFormatLoader {
	OBJECT_CLASS(ResourceFormatLoaderImageFrames, ResourceFormatLoader);

public:
	Ref<Resource> load(const String &p_path, const String &p_original_path = "", Error *r_error = nullptr) override;
	void get_recognized_extensions(List<String> *p_extensions) const override { p_extensions->push_back("imageframes"); }
	bool handles_type(const String &p_type) const override { return p_type == "ImageFrames"; }
	String get_resource_type(const String &p_path) const override;
};

// All pictures share one size and one set of texture flags, and go into the default animation.
class ResourceFormatLoaderSpriteFrames : public ResourceFormatLoader {
	OBJECT_CLASS(ResourceFormatLoaderSpriteFrames, ResourceFormatLoader);

public:
	Ref<Resource> load(const String &p_path, const String &p_original_path = "", Error *r_error = nullptr) override;
	void get_recognized_extensions(List<String> *p_extensions) const override { p_extensions->push_back("sframes"); }
	bool handles_type(const String &p_type) const override { return p_type == "SpriteFrames"; }
	String get_resource_type(const String &p_path) const override;
};
