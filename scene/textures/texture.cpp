/*
 * Draws textures by adding commands to canvas items, tests single pixels for opacity, and
 * implements the texture made from an image. The base class draws through the virtual `get_rid`,
 * `get_size` and `_has_picture`, so derived classes need only supply those. `ImageTexture`
 * allocates room in the rendering server, uploads the pixels and reads them back on demand; it
 * keeps the size, format and flags itself. Its opacity mask is built from the pixels read back and
 * is dropped when `create`, `create_from_image` or `set_data` replaces them.
 */
#include "scene/textures/texture.h"

#include "core/math/truncation.h"
#include "core/object/class_db.h"
#include "core/resources/image_loader.h"
#include "scene/textures/bit_map.h"

// Uses the size that the texture claims, which a size override may have set apart from its pixels.
// A null normal map becomes an empty handle.
void Texture::draw(const RID &p_canvas_item, const Point2 &p_position, const Color &p_modulate, bool p_transpose,
		const Ref<Texture> &p_normal_map) const {
	if (_has_picture()) {
		VisualServer::get_singleton()->canvas_item_add_texture_rect(
				p_canvas_item, Rect2(p_position, get_size()), get_rid(), false, p_modulate, p_transpose, _get_rid_or_none(p_normal_map));
	}
}

void Texture::draw_rect(const RID &p_canvas_item, const Rect2 &p_rect, bool p_tile, const Color &p_modulate, bool p_transpose,
		const Ref<Texture> &p_normal_map) const {
	if (_has_picture()) {
		VisualServer::get_singleton()->canvas_item_add_texture_rect(
				p_canvas_item, p_rect, get_rid(), p_tile, p_modulate, p_transpose, _get_rid_or_none(p_normal_map));
	}
}

void Texture::draw_rect_region(const RID &p_canvas_item, const Rect2 &p_rect, const Rect2 &p_src_rect, const Color &p_modulate,
		bool p_transpose, const Ref<Texture> &p_normal_map, bool p_clip_uv) const {
	if (_has_picture()) {
		VisualServer::get_singleton()->canvas_item_add_texture_rect_region(
				p_canvas_item, p_rect, get_rid(), p_src_rect, p_modulate, p_transpose, _get_rid_or_none(p_normal_map), p_clip_uv);
	}
}

// A texture that owns its handle needs no mapping, so both rectangles pass through unchanged.
bool Texture::map_rect_region(const Rect2 &p_rect, const Rect2 &p_src_rect, Rect2 &r_rect, Rect2 &r_src_rect) const {
	r_rect = p_rect;
	r_src_rect = p_src_rect;
	return true;
}

// Looks the pixel up in a mask with one bit per image pixel, which is far cheaper than reading the
// image back from the server at each call.
bool Texture::_is_opaque_in_mask(FirstUse<Ref<BitMap>> &r_mask, int p_x, int p_y) const {
	const Ref<BitMap> mask = r_mask.get([this]() -> std::optional<Ref<BitMap>> {
		const Ref<Image> image = get_data();
		if (image.is_null()) {
			return std::nullopt;
		}
		// Single alpha values can't be read from compressed blocks.
		if (image->is_compressed()) {
			image->decompress();
		}
		const Ref<BitMap> made(memnew(BitMap));
		made->create_from_image_alpha(image, 0.1f);
		return made;
	});
	// Without pixels to look at, the whole texture counts as opaque.
	if (mask.is_null()) {
		return true;
	}
	const int mask_width = int(mask->get_size().x), mask_height = int(mask->get_size().y);
	const int width = get_width(), height = get_height();
	// Keeps the divisions below from dividing by zero and the clamps from an empty range.
	if (mask_width == 0 || mask_height == 0 || width == 0 || height == 0) {
		return true;
	}
	// Scales from the drawn size to the mask's. With a mask 64 wide and a texture drawn 128 wide,
	// x = 100 reads column 50; x = 130 gives 65 and is clamped to 63. The product is taken in 64
	// bits, as it may not fit an int.
	const int64_t x = int64_t(p_x) * mask_width / width, y = int64_t(p_y) * mask_height / height;
	return mask->get_bit(Point2(CLAMP<int64_t>(x, 0, mask_width - 1), CLAMP<int64_t>(y, 0, mask_height - 1)));
}

void Texture::_bind_methods() {
	ClassDB::bind_method({ "get_width" }, &Texture::get_width);
	ClassDB::bind_method({ "get_height" }, &Texture::get_height);
	ClassDB::bind_method({ "get_size" }, &Texture::get_size);
	ClassDB::bind_method({ "has_alpha" }, &Texture::has_alpha);
	ClassDB::bind_method({ "set_flags", "flags" }, &Texture::set_flags);
	ClassDB::bind_method({ "get_flags" }, &Texture::get_flags);
	// The values after the method are defaults for its last parameters, here modulate, transpose
	// and normal map. They repeat those in the class declaration, so change both together.
	ClassDB::bind_method(
			{ "draw", "canvas_item", "position", "modulate", "transpose", "normal_map" }, &Texture::draw, Color(1, 1, 1), false, Variant());
	ClassDB::bind_method({ "draw_rect", "canvas_item", "rect", "tile", "modulate", "transpose", "normal_map" }, &Texture::draw_rect,
			Color(1, 1, 1), false, Variant());
	ClassDB::bind_method({ "draw_rect_region", "canvas_item", "rect", "src_rect", "modulate", "transpose", "normal_map", "clip_uv" },
			&Texture::draw_rect_region, Color(1, 1, 1), false, Variant(), true);
	ClassDB::bind_method({ "get_data" }, &Texture::get_data);

	BIND_GROUP("Flags", "");
	// The names stand for bits from the lowest up. Moving one in the list would make it switch
	// another flag.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "flags", PROPERTY_HINT_FLAGS,
						  "Mipmaps,Repeat,Filter,Anisotropic Linear,Convert to Linear,Mirrored Repeat,Video Surface"),
			"set_flags", "get_flags");
	BIND_GROUP("", "");

	BIND_ENUM_CONSTANT(FLAGS_DEFAULT);
	BIND_ENUM_CONSTANT(FLAG_MIPMAPS);
	BIND_ENUM_CONSTANT(FLAG_REPEAT);
	BIND_ENUM_CONSTANT(FLAG_FILTER);
	BIND_ENUM_CONSTANT(FLAG_ANISOTROPIC_FILTER);
	BIND_ENUM_CONSTANT(FLAG_CONVERT_TO_LINEAR);
	BIND_ENUM_CONSTANT(FLAG_MIRRORED_REPEAT);
	BIND_ENUM_CONSTANT(FLAG_VIDEO_SURFACE);
}

// The class registry makes textures, too, to look at their defaults, and may do so without servers.
ImageTexture::ImageTexture() {
	if (VisualServer *server = VisualServer::get_singleton()) {
		texture = server->texture_create();
	}
}

ImageTexture::~ImageTexture() {
	// Without a server there is nothing left to free the handle from.
	if (VisualServer *server = VisualServer::get_singleton(); server && texture.is_valid()) {
		server->free(texture);
	}
}

// On a new texture `get_data` stays null after this, until pixels are set. Listeners are told
// last, so that they see the new size and format.
void ImageTexture::create(int p_width, int p_height, Image::Format p_format, uint32_t p_flags) {
	flags = p_flags;
	VisualServer::get_singleton()->texture_allocate(texture, p_width, p_height, 0, p_format, VisualServer::TEXTURE_TYPE_2D, p_flags);
	format = p_format;
	width = p_width;
	height = p_height;
	alpha_cache.drop();
	emit_changed();
}

void ImageTexture::create_from_image(const Ref<Image> &p_image, uint32_t p_flags) {
	// Checked before anything changes, so a bad image leaves the old picture in place.
	FAIL_IF(p_image.is_null() || p_image->is_empty(), "Invalid image");
	flags = p_flags;
	// Replaces the size too, so an earlier size override is lost; set one after this call.
	width = p_image->get_width();
	height = p_image->get_height();
	format = p_image->get_format();
	VisualServer *server = VisualServer::get_singleton();
	// Room of the right size and format must exist before the pixels go in.
	server->texture_allocate(texture, width, height, 0, format, VisualServer::TEXTURE_TYPE_2D, flags);
	server->texture_set_data(texture, p_image);
	alpha_cache.drop();
	image_stored = true;
	emit_changed();
}

// Neither allocates nor changes the size or format, so `create` or `create_from_image` has to come
// first.
void ImageTexture::set_data(const Ref<Image> &p_image) {
	FAIL_IF(p_image.is_null(), "Invalid image");
	VisualServer::get_singleton()->texture_set_data(texture, p_image);
	alpha_cache.drop();
	image_stored = true;
	emit_changed();
}

// The server is asked only when pixels have been handed over.
Ref<Image> ImageTexture::get_data() const { return image_stored ? VisualServer::get_singleton()->texture_get_data(texture) : Ref<Image>(); }

Error ImageTexture::load(const String &p_path) {
	// Shared by all objects, so the warning comes once in a run of the program.
	static bool is_warned = false;
	if (!is_warned) {
		is_warned = true;
		WARN_DEPRECATED;
	}
	const Ref<Image> image(memnew(Image));
	const Error err = image->load(p_path);
	if (err == OK) {
		// Passes no flags, so the texture gets `FLAGS_DEFAULT` whatever it had before.
		create_from_image(image);
	}
	return err;
}

// A texture of 64 by 32 given (100, 0) is drawn at 100 by 32, and 99.9 becomes 99. The pixels stay
// as they are, and so can the opacity mask: its lookup scales from the drawn size.
void ImageTexture::set_size_override(const Size2 &p_size) {
	if (p_size.x != 0) {
		width = truncate_to_int(p_size.x);
	}
	if (p_size.y != 0) {
		height = truncate_to_int(p_size.y);
	}
	VisualServer::get_singleton()->texture_set_size_override(texture, width, height, 0);
}

void ImageTexture::set_flags(uint32_t p_flags) {
	if (flags == p_flags) {
		return;
	}
	flags = p_flags;
	// Before there is a picture the flags are only remembered. Setting "image" or reloading from
	// the path uses them later.
	if (width != 0 && height != 0) {
		VisualServer::get_singleton()->texture_set_flags(texture, p_flags);
		emit_changed();
	}
}

bool ImageTexture::try_set_path(const String &p_path, bool p_take_over) {
	if (texture.is_valid()) {
		VisualServer::get_singleton()->texture_set_path(texture, p_path);
	}
	return Resource::try_set_path(p_path, p_take_over);
}

void ImageTexture::reload_from_path() {
	const String path = ResourceLoader::path_remap(get_path());
	if (!path.is_resource_file()) {
		return;
	}
	const Ref<Image> image(memnew(Image));
	// Allocates anew with the present flags, and the size becomes that of the file's image.
	if (ImageLoader::load_image(path, image) == OK) {
		create_from_image(image, flags);
	} else {
		// What can't be read as an image is left to the general way of reloading a resource.
		Resource::reload_from_path();
		emit_changed();
	}
}

// Puts the file's pixels into the room already allocated, where `reload_from_path` allocates anew.
// Size, format and flags stay, and the handle passed in isn't used.
void ImageTexture::_reload_hook(const RID &p_hook) {
	const String path = get_path();
	if (!path.is_resource_file()) {
		return;
	}
	const Ref<Image> image(memnew(Image));
	const Error err = ImageLoader::load_image(path, image);
	FAIL_IF(err != OK, "Cannot load image from path '" + path + "'.");
	VisualServer::get_singleton()->texture_set_data(texture, image);
	emit_changed();
}

// Sets the whole state from one dictionary. The size has to come last, because `create_from_image`
// sets it to the image's; a 0 in it keeps the image's own.
void ImageTexture::_set_data(const Dictionary &p_data) {
	const Ref<Image> image = p_data.get_valid("image");
	FAIL_IF(!image.is_valid());
	create_from_image(image, p_data.get_valid("flags"));
	storage = Storage(int(p_data.get_valid("storage")));
	lossy_storage_quality = p_data.get_valid("lossy_quality");
	set_size_override(p_data.get_valid("size"));
}

bool ImageTexture::_set(const StringName &p_name, const Variant &p_value) {
	if (p_name == "image") {
		// Takes the present flags, so "flags" has to be set before "image".
		create_from_image(Ref<Image>(p_value), flags);
	} else if (p_name == "size") {
		const Size2 size = p_value;
		// Unlike `set_size_override`, this takes a 0 as it is.
		width = truncate_to_int(size.x);
		height = truncate_to_int(size.y);
		VisualServer::get_singleton()->texture_set_size_override(texture, width, height, 0);
	} else if (p_name == "_data") {
		_set_data(p_value);
	} else {
		// Tells the caller that the name isn't one of these.
		return false;
	}
	return true;
}

bool ImageTexture::_get(const StringName &p_name, Variant &r_value) const {
	if (p_name == "image") {
		r_value = get_data();
	} else if (p_name == "size") {
		// The size as drawn. It is stored beside the image because an override can make the two
		// differ.
		r_value = get_size();
	} else if (p_name != "image_data") {
		return false;
	}
	return true;
}

// In the order in which they are stored and set again: the image takes the flags, and the size comes after it.
void ImageTexture::_get_property_list(List<PropertyInfo> *p_list) const {
	p_list->push_back(PropertyInfo(Variant::INT, "flags", PROPERTY_HINT_FLAGS, "Mipmaps,Repeat,Filter,Anisotropic,sRGB,Mirrored Repeat"));
	p_list->push_back(PropertyInfo(Variant::OBJECT, "image", PROPERTY_HINT_RESOURCE_TYPE, "Image",
			PROPERTY_USAGE_DEFAULT | PROPERTY_USAGE_RESOURCE_NOT_PERSISTENT));
	p_list->push_back(PropertyInfo(Variant::VECTOR2, "size"));
}

void ImageTexture::_bind_methods() {
	ClassDB::bind_method({ "create", "width", "height", "format", "flags" }, &ImageTexture::create, FLAGS_DEFAULT);
	ClassDB::bind_method({ "create_from_image", "image", "flags" }, &ImageTexture::create_from_image, FLAGS_DEFAULT);
	ClassDB::bind_method({ "get_format" }, &ImageTexture::get_format);
	ClassDB::bind_method({ "load", "path" }, &ImageTexture::load);
	ClassDB::bind_method({ "set_data", "image" }, &ImageTexture::set_data);
	ClassDB::bind_method({ "set_storage", "mode" }, &ImageTexture::set_storage);
	ClassDB::bind_method({ "get_storage" }, &ImageTexture::get_storage);
	ClassDB::bind_method({ "set_lossy_storage_quality", "quality" }, &ImageTexture::set_lossy_storage_quality);
	ClassDB::bind_method({ "get_lossy_storage_quality" }, &ImageTexture::get_lossy_storage_quality);
	ClassDB::bind_method({ "set_size_override", "size" }, &ImageTexture::set_size_override);
	ClassDB::bind_method({ "_reload_hook", "rid" }, &ImageTexture::_reload_hook);

	// The names go by position: 0 is `STORAGE_RAW`, 1 `STORAGE_COMPRESS_LOSSY`, 2
	// `STORAGE_COMPRESS_LOSSLESS`. Keep them in the order of the enum.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "storage", PROPERTY_HINT_ENUM, "Uncompressed,Compress Lossy,Compress Lossless"), "set_storage",
			"get_storage");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "lossy_quality", PROPERTY_HINT_RANGE, "0.0,1.0,0.01"), "set_lossy_storage_quality",
			"get_lossy_storage_quality");

	BIND_ENUM_CONSTANT(STORAGE_RAW);
	BIND_ENUM_CONSTANT(STORAGE_COMPRESS_LOSSY);
	BIND_ENUM_CONSTANT(STORAGE_COMPRESS_LOSSLESS);
}
