// Pictures that the rendering server shows. Whoever uses a texture knows `Texture`; where its pixels come from is the business of
// the classes derived from it.
#pragma once

#include "core/base/first_use.h"
#include "core/image/image.h"
#include "servers/visual/visual_server.h"

class BitMap;

class Texture : public Resource {
	OBJECT_CLASS(Texture, Resource);

public:
	// Numbered as in the rendering server.
	enum Flags : int {
		FLAG_MIPMAPS = VisualServer::TEXTURE_FLAG_MIPMAPS,
		FLAG_REPEAT = VisualServer::TEXTURE_FLAG_REPEAT,
		FLAG_FILTER = VisualServer::TEXTURE_FLAG_FILTER,
		FLAG_ANISOTROPIC_FILTER = VisualServer::TEXTURE_FLAG_ANISOTROPIC_FILTER,
		FLAG_CONVERT_TO_LINEAR = VisualServer::TEXTURE_FLAG_CONVERT_TO_LINEAR,
		FLAG_MIRRORED_REPEAT = VisualServer::TEXTURE_FLAG_MIRRORED_REPEAT,
		// The pixels are replaced all the time, as those of a video.
		FLAG_VIDEO_SURFACE = VisualServer::TEXTURE_FLAG_USED_FOR_STREAMING,
		FLAGS_DEFAULT = VisualServer::TEXTURE_FLAGS_DEFAULT,
	};

protected:
	static void _bind_methods();

	// Without one nothing is drawn.
	virtual bool _has_picture() const { return true; }
	static RID _get_rid_or_none(const Ref<Texture> &p_texture) { return p_texture.is_valid() ? p_texture->get_rid() : RID(); }
	// For `is_pixel_opaque` of textures that know their pixels. The mask is made at the first call; drop it when the pixels change.
	bool _is_opaque_in_mask(FirstUse<Ref<BitMap>> &r_mask, int p_x, int p_y) const;

public:
	// A property that takes any texture is saved as such, whatever is found in the file later.
	String get_class_for_save() const override { return "Texture"; }

	// In pixels, as the texture is drawn.
	virtual int get_width() const = 0;
	virtual int get_height() const = 0;
	virtual Size2 get_size() const { return Size2(get_width(), get_height()); }
	virtual bool is_pixel_opaque(int p_x, int p_y) const { return true; }
	virtual bool has_alpha() const = 0;
	virtual void set_flags(uint32_t p_flags) = 0;
	virtual uint32_t get_flags() const = 0;

	// Appends to what a canvas item shows, at the texture's own size or stretched or repeated over the rectangle. `p_transpose` swaps
	// the axes.
	virtual void draw(const RID &p_canvas_item, const Point2 &p_position, const Color &p_modulate = Color(1, 1, 1),
			bool p_transpose = false, const Ref<Texture> &p_normal_map = Ref<Texture>()) const;
	virtual void draw_rect(const RID &p_canvas_item, const Rect2 &p_rect, bool p_tile, const Color &p_modulate = Color(1, 1, 1),
			bool p_transpose = false, const Ref<Texture> &p_normal_map = Ref<Texture>()) const;
	// Stretches a part of the texture, in its pixels. With `p_clip_uv` nothing outside that part shines through.
	virtual void draw_rect_region(const RID &p_canvas_item, const Rect2 &p_rect, const Rect2 &p_src_rect,
			const Color &p_modulate = Color(1, 1, 1), bool p_transpose = false, const Ref<Texture> &p_normal_map = Ref<Texture>(),
			bool p_clip_uv = true) const;
	// What to draw of the texture that owns the handle, and where, for a part of this one. False when that is nothing.
	virtual bool map_rect_region(const Rect2 &p_rect, const Rect2 &p_src_rect, Rect2 &r_rect, Rect2 &r_src_rect) const;
	// Null for a texture that can't give its pixels back.
	virtual Ref<Image> get_data() const { return Ref<Image>(); }
	// Whether drawing this one leads to the other. Textures made of others refuse what stands on them, or nothing would ever end.
	virtual bool stands_on(const Texture *p_texture) const { return p_texture == this; }
};

// Made of an image at run time. The pixels live in the rendering server and are read back from there.
//
//	texture->create_from_image(image);
class ImageTexture : public Texture {
	OBJECT_CLASS(ImageTexture, Texture);
	RESOURCE_EXTENSION("tex");

public:
	enum Storage : int {
		STORAGE_RAW,
		STORAGE_COMPRESS_LOSSY,
		STORAGE_COMPRESS_LOSSLESS,
	};

private:
	// As long as this object lives; empty only without a rendering server.
	RID texture;
	Image::Format format = Image::FORMAT_L8;
	uint32_t flags = FLAGS_DEFAULT;
	// What it says, which may differ from its pixels.
	int width = 0;
	int height = 0;
	// These two are kept and saved, and change nothing.
	Storage storage = STORAGE_RAW;
	float lossy_storage_quality = 0.7f;
	mutable FirstUse<Ref<BitMap>> alpha_cache;
	bool image_stored = false;

	void _set_data(const Dictionary &p_data);
	void _reload_hook(const RID &p_hook);

protected:
	static void _bind_methods();
	bool _has_picture() const override { return width != 0 || height != 0; }
	bool _set(const StringName &p_name, const Variant &p_value);
	bool _get(const StringName &p_name, Variant &r_value) const;
	void _get_property_list(List<PropertyInfo> *p_list) const;

public:
	ImageTexture();
	~ImageTexture() override;

	// Room for pixels that `set_data` will bring.
	void create(int p_width, int p_height, Image::Format p_format, uint32_t p_flags = FLAGS_DEFAULT);
	void create_from_image(const Ref<Image> &p_image, uint32_t p_flags = FLAGS_DEFAULT);
	// Of the size and format that the texture has.
	void set_data(const Ref<Image> &p_image);
	// Deprecated: warns at its first call.
	Error load(const String &p_path);
	Image::Format get_format() const { return format; }

	void set_storage(Storage p_storage) { storage = p_storage; }
	Storage get_storage() const { return storage; }
	void set_lossy_storage_quality(float p_quality) { lossy_storage_quality = p_quality; }
	float get_lossy_storage_quality() const { return lossy_storage_quality; }
	// Lets it be drawn at another size; 0 keeps what there is.
	void set_size_override(const Size2 &p_size);

	bool try_set_path(const String &p_path, bool p_take_over = false) override;
	// Takes the image file at the resource's path.
	void reload_from_path() override;

	RID get_rid() const override { return texture; }
	int get_width() const override { return width; }
	int get_height() const override { return height; }
	bool is_pixel_opaque(int p_x, int p_y) const override { return _is_opaque_in_mask(alpha_cache, p_x, p_y); }
	bool has_alpha() const override { return format == Image::FORMAT_LA8 || format == Image::FORMAT_RGBA8; }
	void set_flags(uint32_t p_flags) override;
	uint32_t get_flags() const override { return flags; }
	Ref<Image> get_data() const override;
};
