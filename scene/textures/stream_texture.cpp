/*
 * Reads ".stex" files and hands their pixels to the rendering server. `load` has `_load_data`
 * parse and check the file; that picks `_read_packed_levels` or `_read_raw_pixels` by the flag
 * bits and returns one image with its smaller levels. Only when this has worked does `load`
 * allocate and fill the server's texture and set the object's fields. The object keeps no pixels
 * of its own, so `get_data` asks the server. The format loader wraps `load` for the resource
 * system.
 */
#include "scene/textures/stream_texture.h"

#include "core/files/file_access.h"
#include "core/object/class_db.h"
#include "scene/textures/bit_map.h"

// The class registry makes textures, too, to look at their defaults, and may do so without servers.
StreamTexture::StreamTexture() {
	if (VisualServer *server = VisualServer::get_singleton()) {
		texture = server->texture_create();
	}
}

StreamTexture::~StreamTexture() {
	// The server is asked for anew, as it may be gone by the time the last texture dies.
	if (VisualServer *server = VisualServer::get_singleton(); server && texture.is_valid()) {
		server->free(texture);
	}
}

// The next bytes of the file, if it has as many.
static bool read_bytes(FileAccess *p_file, int64_t p_size, PoolVector<uint8_t> &r_bytes) {
	// The size is compared with the rest of the file before the buffer grows, so a false length
	// takes no memory.
	return p_size <= int64_t(p_file->get_len()) - int64_t(p_file->get_position()) && r_bytes.resize(int(p_size)) == OK &&
			p_file->get_buffer(r_bytes.write().ptr(), int(p_size)) == p_size;
}

// Each level is unpacked and its bytes are appended to one buffer, which becomes a single image
// with mipmaps. Null or an empty image means failure.
Ref<Image> StreamTexture::_read_packed_levels(FileAccess *p_file, const Header &p_header) {
	const auto unpack = p_header.data_format & IS_LOSSLESS ? Image::lossless_unpacker : Image::lossy_unpacker;
	const uint32_t count = p_file->get_32();
	// Several levels must be the full chain: 8 by 4 needs four, 8x4, 4x2, 2x1 and 1x1. The limit
	// also keeps the shifts by `i` below in range.
	if (count > 1 && count != uint32_t(Image::get_image_full_mipmap_count(p_header.width, p_header.height, Image::FORMAT_L8)) + 1) {
		return Ref<Image>();
	}
	Ref<Image> first;
	PoolVector<uint8_t> levels;
	for (uint32_t i = 0; i < count; ++i) {
		PoolVector<uint8_t> packed;
		const uint32_t size = p_file->get_32();
		// The unpacker may be unset; the level is then null, like one that can't be read.
		const Ref<Image> level = unpack && read_bytes(p_file, size, packed) ? unpack(packed) : Ref<Image>();
		// A single image goes back as it is, even if its size differs from the header's; `load`
		// takes the size from the image.
		if (level.is_null() || level->is_empty() || count == 1) {
			return level;
		}
		if (i == 0) {
			first = level;
		}
		// The joined buffer has no marks between levels, so each must have just the size and
		// format expected at its place. For a height of 4 at level 3, 4 >> 3 is 0 and `MAX` makes
		// it 1.
		if (level->get_format() != first->get_format() || level->get_width() != MAX(1, p_header.width >> i) ||
				level->get_height() != MAX(1, p_header.height >> i)) {
			return Ref<Image>();
		}
		levels.append_array(level->get_data());
	}
	// With a count of 0 the loop never ran and `first` is null.
	return count == 0 ? Ref<Image>() : Ref<Image>(memnew(Image(p_header.width, p_header.height, true, first->get_format(), levels)));
}

Ref<Image> StreamTexture::_read_raw_pixels(FileAccess *p_file, const Header &p_header) {
	const Image::Format format = Image::Format(p_header.data_format & FORMAT_MASK);
	const bool mipmaps = p_header.data_format & HAS_MIPMAPS;
	PoolVector<uint8_t> pixels;
	// The largest level must be there in full. The format is checked first, as the size is worked
	// out from it.
	if (format >= Image::FORMAT_MAX || !read_bytes(p_file, Image::get_image_data_size(p_header.width, p_header.height, format), pixels)) {
		return Ref<Image>();
	}
	if (mipmaps) {
		// Smaller levels that the file lacks are black.
		const int read_size = pixels.size();
		if (pixels.resize(Image::get_image_data_size(p_header.width, p_header.height, format, true)) != OK) {
			return Ref<Image>();
		}
		const PoolVector<uint8_t>::Write w = pixels.write();
		// Cleared before reading, since the read may fill only a part. At 4 by 4 in `FORMAT_L8`
		// the levels take 16 + 4 + 1 bytes; a file with 18 leaves the last three at 0.
		memset(w.ptr() + read_size, 0, w.size() - read_size);
		p_file->get_buffer(w.ptr() + read_size, w.size() - read_size);
	}
	return memnew(Image(p_header.width, p_header.height, mipmaps, format, pixels));
}

// Writes only to its results, so a failure here leaves the texture alone.
Error StreamTexture::_load_data(const String &p_path, Header &r_header, Ref<Image> &r_image) {
	const FileAccessRef f(FileAccess::open(p_path, FileAccess::READ));
	FAIL_IF_V(!f, ERR_CANT_OPEN);
	uint8_t header[4] = {};
	f->get_buffer(header, sizeof(header));
	FAIL_IF_V(memcmp(header, "ZBST", sizeof(header)) != 0, ERR_FILE_CORRUPT);
	r_header.width = f->get_16();
	r_header.display_width = f->get_16();
	r_header.height = f->get_16();
	r_header.display_height = f->get_16();
	r_header.flags = f->get_32();
	r_header.data_format = f->get_32();
	FAIL_IF_V(r_header.width == 0 || r_header.width > Image::MAX_WIDTH, ERR_FILE_CORRUPT);
	FAIL_IF_V(r_header.height == 0 || r_header.height > Image::MAX_HEIGHT, ERR_FILE_CORRUPT);
	r_image =
			r_header.data_format & (IS_LOSSLESS | IS_LOSSY) ? _read_packed_levels(f.ptr(), r_header) : _read_raw_pixels(f.ptr(), r_header);
	FAIL_IF_V(r_image.is_null() || r_image->is_empty(), ERR_FILE_CORRUPT);
	return OK;
}

// Needs a rendering server, though the constructor does not.
Error StreamTexture::load(const String &p_path) {
	alpha_cache.drop();
	Header header;
	Ref<Image> image;
	const Error err = _load_data(p_path, header, image);
	if (err != OK) {
		return err;
	}

	VisualServer *server = VisualServer::get_singleton();
	// A resource with a path has given it to the server in `try_set_path`.
	if (get_path().empty()) {
		server->texture_set_path(texture, p_path);
	}
	server->texture_allocate(
			texture, image->get_width(), image->get_height(), 0, image->get_format(), VisualServer::TEXTURE_TYPE_2D, header.flags);
	server->texture_set_data(texture, image);
	// A stored width of 128 with a display width of 100, and a height of 64 with a display height
	// of 0, show as 100 by 64. The override then gets both numbers.
	width = header.display_width ? header.display_width : header.width;
	height = header.display_height ? header.display_height : header.height;
	if (header.display_width || header.display_height) {
		server->texture_set_size_override(texture, width, height, 0);
	}
	flags = header.flags;
	path_to_file = p_path;
	emit_changed();
	return OK;
}

bool StreamTexture::try_set_path(const String &p_path, bool p_take_over) {
	if (texture.is_valid()) {
		VisualServer::get_singleton()->texture_set_path(texture, p_path);
	}
	return Resource::try_set_path(p_path, p_take_over);
}

void StreamTexture::reload_from_path() {
	if (!get_path().is_resource_file()) {
		return;
	}
	// The result is the path of the file to read, while the resource keeps its own path.
	const String path = ResourceLoader::import_remap(ResourceLoader::path_remap(get_path()));
	if (path.is_resource_file()) {
		load(path);
	}
}

void StreamTexture::set_flags(uint32_t p_flags) {
	flags = p_flags;
	VisualServer::get_singleton()->texture_set_flags(texture, p_flags);
	emit_changed();
}

Ref<Image> StreamTexture::get_data() const { return VisualServer::get_singleton()->texture_get_data(texture); }

void StreamTexture::validate_property_info(PropertyInfo &r_property) const {
	Texture::validate_property_info(r_property);
	// The flags come with each loaded file, so the editor doesn't offer them.
	if (r_property.name == "flags") {
		r_property.usage = PROPERTY_USAGE_NOEDITOR;
	}
}

void StreamTexture::_bind_methods() {
	ClassDB::bind_method({ "load", "path" }, &StreamTexture::load);
	ClassDB::bind_method({ "get_load_path" }, &StreamTexture::get_load_path);

	// The setter is `load`: setting the property reads the file at once.
	BIND_PROPERTY(PropertyInfo(Variant::STRING, "load_path", PROPERTY_HINT_FILE, "*.stex"), "load", "get_load_path");
}

Ref<Resource> ResourceFormatLoaderStreamTexture::load(const String &p_path, const String &p_original_path, Error *r_error) {
	const Ref<StreamTexture> texture(memnew(StreamTexture));
	const Error err = texture->load(p_path);
	if (r_error) {
		*r_error = err;
	}
	// On failure the `Ref` frees the new texture.
	return err == OK ? Ref<Resource>(texture) : Ref<Resource>();
}

String ResourceFormatLoaderStreamTexture::get_resource_type(const String &p_path) const {
	return p_path.get_extension().to_lower() == "stex" ? "StreamTexture" : "";
}
