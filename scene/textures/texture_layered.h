// Pictures of one size and format as the layers of one texture: slices of a volume or an array to choose from, for shaders. The
// pixels live in the rendering server.
#pragma once

#include "core/resources/resource_loader.h"
#include "servers/visual/visual_server.h"

class FileAccess;

class TextureLayered : public Resource {
	OBJECT_CLASS(TextureLayered, Resource);

public:
	// Numbered as in the rendering server.
	enum Flags : int {
		FLAG_MIPMAPS = VisualServer::TEXTURE_FLAG_MIPMAPS,
		FLAG_REPEAT = VisualServer::TEXTURE_FLAG_REPEAT,
		FLAG_FILTER = VisualServer::TEXTURE_FLAG_FILTER,
		FLAGS_DEFAULT = FLAG_FILTER,
	};

private:
	const bool is_volume;
	// Empty only without a rendering server.
	RID texture;
	// FORMAT_MAX: none yet.
	Image::Format format = Image::FORMAT_MAX;
	uint32_t flags = FLAGS_DEFAULT;
	uint32_t width = 0;
	uint32_t height = 0;
	uint32_t depth = 0;

	struct Header;
	static Ref<Image> _read_raw_layer(FileAccess *p_file, const Header &p_header);
	static Ref<Image> _read_packed_layer(FileAccess *p_file, const Header &p_header);
	void _set_data(const Dictionary &p_data);
	Dictionary _get_data() const;

protected:
	static void _bind_methods();

public:
	// An array of layers unless it is a volume.
	explicit TextureLayered(bool p_is_volume = false);
	~TextureLayered() override;

	// Forgets the layers that there were.
	void create(uint32_t p_width, uint32_t p_height, uint32_t p_depth, Image::Format p_format, uint32_t p_flags = FLAGS_DEFAULT);
	void set_layer_data(const Ref<Image> &p_image, int p_layer);
	Ref<Image> get_layer_data(int p_layer) const;
	void set_data_partial(const Ref<Image> &p_image, int p_x_offset, int p_y_offset, int p_layer, int p_mipmap = 0);
	void set_flags(uint32_t p_flags);
	uint32_t get_flags() const { return flags; }
	Image::Format get_format() const { return format; }
	uint32_t get_width() const { return width; }
	uint32_t get_height() const { return height; }
	uint32_t get_depth() const { return depth; }

	// Takes a "tex3d" or "texarr" file. Nothing changes when its header isn't one.
	Error load(const String &p_path);
	void reload_from_path() override;
	bool try_set_path(const String &p_path, bool p_take_over = false) override;
	RID get_rid() const override { return texture; }
};

class Texture3D : public TextureLayered {
	OBJECT_CLASS(Texture3D, TextureLayered);

public:
	Texture3D() : TextureLayered(true) {}
};

class TextureArray : public TextureLayered {
	OBJECT_CLASS(TextureArray, TextureLayered);
};

class ResourceFormatLoaderTextureLayered : public ResourceFormatLoader {
	OBJECT_CLASS(ResourceFormatLoaderTextureLayered, ResourceFormatLoader);

public:
	Ref<Resource> load(const String &p_path, const String &p_original_path = "", Error *r_error = nullptr) override;
	void get_recognized_extensions(List<String> *p_extensions) const override;
	bool handles_type(const String &p_type) const override { return p_type == "Texture3D" || p_type == "TextureArray"; }
	String get_resource_type(const String &p_path) const override;
};
