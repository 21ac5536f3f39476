/*
 * Keeps a stack of equally large images in one server texture, either as a volume or as an array,
 * as fixed at construction. `create` allocates the room and `set_layer_data` fills it layer by
 * layer; both the file loader and the stored dictionary go through these two, in this order.
 * `load` checks the header, then reads each layer raw or packed. The pixels live in the server and
 * are read back for saving. The format loader picks the class by the file's extension.
 */
#include "scene/textures/texture_layered.h"

#include "core/files/file_access.h"
#include "core/object/class_db.h"

// What a layered texture file begins with, behind its magic: all 32 bits.
struct TextureLayered::Header {
	int width = 0;
	int height = 0;
	int depth = 0;
	uint32_t flags = 0;
	Image::Format format = Image::FORMAT_L8;
	// Else each layer is a list of packed images, one for each level.
	bool is_raw = false;

	// Bytes of one layer, with its smaller levels if asked for.
	int get_layer_size(bool p_mipmaps) const { return Image::get_image_data_size(width, height, format, p_mipmaps); }
};

// The kind never changes afterwards. It decides the type that `create` allocates and the file
// magic that `load` accepts.
TextureLayered::TextureLayered(bool p_is_volume) : is_volume(p_is_volume) {
	if (VisualServer *server = VisualServer::get_singleton()) {
		texture = server->texture_create();
	}
}

TextureLayered::~TextureLayered() {
	// The server may have gone before this object, or never have been there.
	if (VisualServer *server = VisualServer::get_singleton(); server && texture.is_valid()) {
		server->free(texture);
	}
}

// Gives room only; the pixels follow through `set_layer_data`.
void TextureLayered::create(uint32_t p_width, uint32_t p_height, uint32_t p_depth, Image::Format p_format, uint32_t p_flags) {
	const VisualServer::TextureType type = is_volume ? VisualServer::TEXTURE_TYPE_3D : VisualServer::TEXTURE_TYPE_2D_ARRAY;
	VisualServer::get_singleton()->texture_allocate(texture, p_width, p_height, p_depth, p_format, type, p_flags);
	width = p_width;
	height = p_height;
	depth = p_depth;
	format = p_format;
	flags = p_flags;
}

void TextureLayered::set_flags(uint32_t p_flags) {
	// Remembered even when there is no handle to pass them to.
	flags = p_flags;
	if (texture.is_valid()) {
		VisualServer::get_singleton()->texture_set_flags(texture, flags);
	}
}

// The image must have the size and format given to `create`, and the layer must lie from 0 to
// depth - 1. `load` and `_set_data` make sure of this before they call.
void TextureLayered::set_layer_data(const Ref<Image> &p_image, int p_layer) {
	FAIL_IF(!texture.is_valid());
	FAIL_IF(!p_image.is_valid());
	VisualServer::get_singleton()->texture_set_data(texture, p_image, p_layer);
}

Ref<Image> TextureLayered::get_layer_data(int p_layer) const {
	FAIL_IF_V(!texture.is_valid(), Ref<Image>());
	return VisualServer::get_singleton()->texture_get_data(texture, p_layer);
}

void TextureLayered::set_data_partial(const Ref<Image> &p_image, int p_x_offset, int p_y_offset, int p_layer, int p_mipmap) {
	FAIL_IF(!texture.is_valid());
	FAIL_IF(!p_image.is_valid());
	// Copies the whole image to the given offset: one 16 wide at x offset 32 covers columns 32 to
	// 47. Mind that the server takes the mipmap before the layer, the reverse of this method.
	VisualServer::get_singleton()->texture_set_data_partial(
			texture, p_image, 0, 0, p_image->get_width(), p_image->get_height(), p_x_offset, p_y_offset, p_mipmap, p_layer);
}

// Stored form.

Dictionary TextureLayered::_get_data() const {
	// `_set_data` requires each of these keys, so the two must change together.
	Dictionary data;
	data["width"] = width;
	data["height"] = height;
	data["depth"] = depth;
	data["flags"] = flags;
	data["format"] = int(format);
	Array layers;
	// The position in the list is the layer's number. Each layer is fetched from the server, so
	// saving costs one read for each.
	for (uint32_t i = 0; i < depth; ++i) {
		layers.push_back(get_layer_data(i));
	}
	data["layers"] = layers;
	return data;
}

void TextureLayered::_set_data(const Dictionary &p_data) {
	// All keys are checked before anything changes, and the pointers from `getptr` below are
	// followed without a further test.
	FAIL_IF(!p_data.has("width"));
	FAIL_IF(!p_data.has("height"));
	FAIL_IF(!p_data.has("depth"));
	FAIL_IF(!p_data.has("format"));
	FAIL_IF(!p_data.has("flags"));
	FAIL_IF(!p_data.has("layers"));
	const int w = *p_data.getptr("width");
	const int h = *p_data.getptr("height");
	const int d = *p_data.getptr("depth");
	const Image::Format image_format = Image::Format(int(*p_data.getptr("format")));
	const Array layers = *p_data.getptr("layers");
	// Compared before `create`, so a mismatch leaves the old texture as it was.
	FAIL_IF(layers.size() != d);
	create(w, h, d, image_format, *p_data.getptr("flags"));
	for (int i = 0; i < layers.size(); ++i) {
		const Ref<Image> img = layers[i];
		// A layer that doesn't fit is skipped and the rest still go in, each at its own number.
		CONTINUE_IF(!img.is_valid());
		// `create` has just set `format` to the one from the dictionary.
		CONTINUE_IF(img->get_format() != format);
		CONTINUE_IF(img->get_width() != w);
		CONTINUE_IF(img->get_height() != h);
		set_layer_data(img, i);
	}
}

// Files.

Ref<Image> TextureLayered::_read_raw_layer(FileAccess *p_file, const Header &p_header) {
	// Whether smaller levels follow is told by the texture flags. At 4 by 4 in `FORMAT_L8` a layer
	// takes 21 bytes with them and 16 without.
	const bool has_mipmaps = p_header.flags & FLAG_MIPMAPS;
	PoolByteArray pixels;
	const int size = p_header.get_layer_size(has_mipmaps);
	// All or nothing: a layer cut short by the end of the file gives null.
	if (pixels.resize(size) != OK || int(p_file->get_buffer(pixels.write().ptr(), size)) != size) {
		return Ref<Image>();
	}
	return memnew(Image(p_header.width, p_header.height, has_mipmaps, p_header.format, pixels));
}

// Reads a count, then for each level its length and a packed image. The unpacked bytes are joined
// into one buffer, largest level first. A count of 0 gives a layer of zero bytes.
Ref<Image> TextureLayered::_read_packed_layer(FileAccess *p_file, const Header &p_header) {
	const int count = p_file->get_32();
	const int whole_size = p_header.get_layer_size(true);
	PoolByteArray levels;
	for (int i = 0; i < count; ++i) {
		const uint32_t size = p_file->get_32();
		PoolByteArray packed;
		// The length is held against the rest of the file first, so a false one takes no memory.
		const bool is_there = size <= p_file->get_len() - p_file->get_position() && packed.resize(size) == OK &&
				p_file->get_buffer(packed.write().ptr(), size) == int(size);
		// The unpacker may be unset, and then no packed layer can be read.
		const Ref<Image> level = is_there && Image::lossless_unpacker ? Image::lossless_unpacker(packed) : Ref<Image>();
		if (level.is_null() || level->is_empty() || level->get_format() != p_header.format) {
			return Ref<Image>();
		}
		// A lone image is used without joining, so its size has to match the header exactly.
		if (count == 1) {
			return level->get_width() == p_header.width && level->get_height() == p_header.height ? level : Ref<Image>();
		}
		levels.append_array(level->get_data());
		// Without this limit the count of bytes to clear below could become negative.
		if (levels.size() > whole_size) {
			return Ref<Image>();
		}
	}
	// Levels that the file lacks are black.
	const int read_size = levels.size();
	// At 4 by 4 in `FORMAT_L8` the whole is 21 bytes. A file with only the first two levels brings
	// 16 + 4, and the last byte is set to 0.
	if (levels.resize(whole_size) != OK) {
		return Ref<Image>();
	}
	memset(levels.write().ptr() + read_size, 0, whole_size - read_size);
	return memnew(Image(p_header.width, p_header.height, true, p_header.format, levels));
}

Error TextureLayered::load(const String &p_path) {
	Error error;
	const FileAccessRef f(FileAccess::open(p_path, FileAccess::READ, &error));
	FAIL_IF_V(error, error);
	// One byte more than is read, and it stays 0, so that the message below can print the magic as
	// a string.
	uint8_t magic[5] = {};
	f->get_buffer(magic, 4);
	const bool is_volume_file = memcmp(magic, "ZB3T", 4) == 0;
	if (!is_volume_file && memcmp(magic, "ZBAT", 4) != 0) {
		FAIL_NOW_V(ERR_INVALID_DATA, "Unrecognized layered texture file format: " + String((const char *)magic));
	}
	// A known file of the other kind is refused too: a volume doesn't take "ZBAT".
	if (is_volume_file != is_volume) {
		FAIL_NOW_V(ERR_INVALID_DATA);
	}

	Header header;
	header.width = f->get_32();
	header.height = f->get_32();
	header.depth = f->get_32();
	header.flags = f->get_32();
	// Stays unsigned until it has been compared with `FORMAT_MAX`, so the cast to the enum gets
	// only known values.
	const uint32_t file_format = f->get_32();
	header.is_raw = f->get_32() != 0;
	// The fields are signed, so a file value of 0xffffffff arrives as -1 and fails here.
	FAIL_IF_V(header.width < 1 || header.width > Image::MAX_WIDTH, ERR_FILE_CORRUPT);
	FAIL_IF_V(header.height < 1 || header.height > Image::MAX_HEIGHT, ERR_FILE_CORRUPT);
	FAIL_IF_V(file_format >= Image::FORMAT_MAX, ERR_FILE_CORRUPT);
	header.format = Image::Format(file_format);
	// What the file can't fill takes no memory: a packed layer has at least its count.
	const int64_t smallest_layer = header.is_raw ? header.get_layer_size(header.flags & FLAG_MIPMAPS) : 4;
	// The next line divides by it.
	FAIL_IF_V(smallest_layer <= 0, ERR_FILE_CORRUPT);
	// Dividing avoids a product that could overflow. With 100 bytes left, raw layers of 16 bytes
	// allow a depth of 6, packed ones 25.
	FAIL_IF_V(header.depth < 0 || header.depth > int64_t(f->get_len() - f->get_position()) / smallest_layer, ERR_FILE_CORRUPT);

	// Replaces what the texture held. When a later layer can't be read, the layers before it have
	// already been set.
	create(header.width, header.height, header.depth, header.format, header.flags);
	for (int layer = 0; layer < header.depth; ++layer) {
		const Ref<Image> image = header.is_raw ? _read_raw_layer(f.ptr(), header) : _read_packed_layer(f.ptr(), header);
		if (image.is_null() || image->is_empty()) {
			FAIL_NOW_V(ERR_FILE_CORRUPT);
		}
		set_layer_data(image, layer);
	}
	return OK;
}

bool TextureLayered::try_set_path(const String &p_path, bool p_take_over) {
	if (texture.is_valid()) {
		VisualServer::get_singleton()->texture_set_path(texture, p_path);
	}
	return Resource::try_set_path(p_path, p_take_over);
}

void TextureLayered::reload_from_path() {
	if (!get_path().is_resource_file()) {
		return;
	}
	// Only the file to read is looked up here; the resource's own path stays. An error from `load`
	// is not passed on.
	const String path = ResourceLoader::import_remap(ResourceLoader::path_remap(get_path()));
	if (path.is_resource_file()) {
		load(path);
	}
}

void TextureLayered::_bind_methods() {
	ClassDB::bind_method({ "set_flags", "flags" }, &TextureLayered::set_flags);
	ClassDB::bind_method({ "get_flags" }, &TextureLayered::get_flags);
	ClassDB::bind_method({ "get_format" }, &TextureLayered::get_format);
	ClassDB::bind_method({ "get_width" }, &TextureLayered::get_width);
	ClassDB::bind_method({ "get_height" }, &TextureLayered::get_height);
	ClassDB::bind_method({ "get_depth" }, &TextureLayered::get_depth);
	// The default has to match the one that C++ callers get.
	ClassDB::bind_method({ "create", "width", "height", "depth", "format", "flags" }, &TextureLayered::create, int(FLAGS_DEFAULT));
	ClassDB::bind_method({ "set_layer_data", "image", "layer" }, &TextureLayered::set_layer_data);
	ClassDB::bind_method({ "get_layer_data", "layer" }, &TextureLayered::get_layer_data);
	// The 0 is the default for the mipmap: the largest level.
	ClassDB::bind_method({ "set_data_partial", "image", "x_offset", "y_offset", "layer", "mipmap" }, &TextureLayered::set_data_partial, 0);
	ClassDB::bind_method({ "_set_data" }, &TextureLayered::_set_data);
	ClassDB::bind_method({ "_get_data" }, &TextureLayered::_get_data);

	BIND_PROPERTY(PropertyInfo(Variant::INT, "flags", PROPERTY_HINT_FLAGS, "Mipmaps,Repeat,Filter"), "set_flags", "get_flags");
	// Saved with the resource but not shown in the editor. Storing and loading go through the two
	// methods bound above.
	BIND_PROPERTY(PropertyInfo(Variant::DICTIONARY, "data", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_NOEDITOR), "_set_data", "_get_data");

	BIND_ENUM_CONSTANT(FLAG_MIPMAPS);
	BIND_ENUM_CONSTANT(FLAG_REPEAT);
	BIND_ENUM_CONSTANT(FLAG_FILTER);
	BIND_ENUM_CONSTANT(FLAGS_DEFAULT);
}

Ref<Resource> ResourceFormatLoaderTextureLayered::load(const String &p_path, const String &p_original_path, Error *r_error) {
	// Set at the start, so that the return for an unknown extension reports an error as well.
	if (r_error) {
		*r_error = ERR_CANT_OPEN;
	}
	Ref<TextureLayered> layered;
	// The class has to suit the file's magic, or `load` refuses it.
	if (p_path.ends_with("tex3d")) {
		layered = Ref<TextureLayered>(memnew(Texture3D));
	} else if (p_path.ends_with("texarr")) {
		layered = Ref<TextureLayered>(memnew(TextureArray));
	} else {
		FAIL_NOW_V(Ref<Resource>(), "Unrecognized layered texture extension.");
	}
	const Error error = layered->load(p_path);
	if (r_error) {
		*r_error = error;
	}
	// After a failure, a partly filled texture is freed with its last `Ref` and never reaches the
	// caller.
	return error == OK ? Ref<Resource>(layered) : Ref<Resource>();
}

void ResourceFormatLoaderTextureLayered::get_recognized_extensions(List<String> *p_extensions) const {
	p_extensions->push_back("tex3d");
	p_extensions->push_back("texarr");
}

String ResourceFormatLoaderTextureLayered::get_resource_type(const String &p_path) const {
	const String extension = p_path.get_extension().to_lower();
	return extension == "tex3d" ? "Texture3D" : extension == "texarr" ? "TextureArray" : "";
}
