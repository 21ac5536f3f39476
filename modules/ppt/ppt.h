// A slide deck: the pictures of all its pages, kept as PNG files and decoded one at a time when they are shown.
//
// On disk (".ippt", little endian): the number of pages, the size of each page in bytes, both with 32 bits, then the pages back to
// back.
#pragma once

#include "core/resources/resource_loader.h"
#include "core/resources/resource_saver.h"
#include "scene/textures/texture.h"

class PPT : public Resource {
	OBJECT_CLASS(PPT, Resource);

	friend class ResourceFormatLoaderPPT;
	friend class ResourceFormatSaverPPT;

	uint32_t page_count = 0;
	Vector<uint32_t> page_sizes;
	Vector<uint8_t> data;

protected:
	static void _bind_methods();

public:
	// To fill a deck.
	virtual void set_page_count(uint32_t p_count) { page_count = p_count; }
	virtual uint32_t get_page_count() const { return page_count; }
	// The first `p_count` of them.
	virtual void add_page_sizes(const Vector<uint32_t> &p_sizes, uint32_t p_count);
	virtual void set_data(const Vector<uint8_t> &p_data) { data = p_data; }

	// Pages count from 1; page 0 is an empty texture. Null for a page that isn't there or can't be read.
	Ref<ImageTexture> get_page(uint32_t p_page) const;
};

class ResourceFormatLoaderPPT : public ResourceFormatLoader {
	OBJECT_CLASS(ResourceFormatLoaderPPT, ResourceFormatLoader);

public:
	Ref<Resource> load(const String &p_path, const String &p_original_path = "", Error *r_error = nullptr) override;
	void get_recognized_extensions(List<String> *p_extensions) const override;
	bool handles_type(const String &p_type) const override { return p_type == "PPT"; }
	String get_resource_type(const String &p_path) const override;
};

class ResourceFormatSaverPPT : public ResourceFormatSaver {
	OBJECT_CLASS(ResourceFormatSaverPPT, ResourceFormatSaver);

public:
	Error save(const String &p_path, const Ref<Resource> &p_resource, uint32_t p_flags = 0) override;
	bool recognize(const Ref<Resource> &p_resource) const override { return Object::cast_to<PPT>(p_resource.ptr()); }
	void get_recognized_extensions(const Ref<Resource> &p_resource, List<String> *p_extensions) const override;
};
