// The texture that a project's imported pictures become: it comes from a file of its own, with the size, flags and pixels as the
// renderer wants them. Loading "picture.png" of a project gives one of these.
//
// A ".stex" file begins with "ZBST"; width, display width, height and display height of 16 bits, where a display size of 0 is the
// picture's own; the texture's flags, and a word whose lowest 20 bits are the image's format and the others `DataFlags`. The pixels
// follow: as they are, or a count of levels and then each as its length and a packed image.
#pragma once

#include "core/resources/resource_loader.h"
#include "scene/textures/texture.h"

class FileAccess;

class StreamTexture : public Texture {
	OBJECT_CLASS(StreamTexture, Texture);

	enum DataFlags : uint32_t {
		FORMAT_MASK = 0xfffff,
		IS_LOSSLESS = 0x100000,
		IS_LOSSY = 0x200000,
		HAS_MIPMAPS = 0x800000,
	};

	// What the file says beside the pixels.
	struct Header {
		int width = 0;
		int display_width = 0;
		int height = 0;
		int display_height = 0;
		uint32_t flags = 0;
		uint32_t data_format = 0;
	};

	String path_to_file;
	// As long as this object lives; empty only without a rendering server.
	RID texture;
	uint32_t flags = 0;
	int width = 0;
	int height = 0;
	mutable FirstUse<Ref<BitMap>> alpha_cache;

	static Ref<Image> _read_packed_levels(FileAccess *p_file, const Header &p_header);
	static Ref<Image> _read_raw_pixels(FileAccess *p_file, const Header &p_header);
	static Error _load_data(const String &p_path, Header &r_header, Ref<Image> &r_image);

protected:
	static void _bind_methods();
	void validate_property_info(PropertyInfo &r_property) const override;
	bool _has_picture() const override { return width != 0 || height != 0; }

public:
	StreamTexture();
	~StreamTexture() override;

	// Keeps what it showed when the file can't be read.
	Error load(const String &p_path);
	String get_load_path() const { return path_to_file; }

	bool try_set_path(const String &p_path, bool p_take_over = false) override;
	void reload_from_path() override;

	RID get_rid() const override { return texture; }
	int get_width() const override { return width; }
	int get_height() const override { return height; }
	bool is_pixel_opaque(int p_x, int p_y) const override { return _is_opaque_in_mask(alpha_cache, p_x, p_y); }
	bool has_alpha() const override { return false; }
	void set_flags(uint32_t p_flags) override;
	uint32_t get_flags() const override { return flags; }
	Ref<Image> get_data() const override;
};

class ResourceFormatLoaderStreamTexture : public ResourceFormatLoader {
	OBJECT_CLASS(ResourceFormatLoaderStreamTexture, ResourceFormatLoader);

public:
	Ref<Resource> load(const String &p_path, const String &p_original_path = "", Error *r_error = nullptr) override;
	void get_recognized_extensions(List<String> *p_extensions) const override { p_extensions->push_back("stex"); }
	bool handles_type(const String &p_type) const override { return p_type == "StreamTexture"; }
	String get_resource_type(const String &p_path) const override;
};
