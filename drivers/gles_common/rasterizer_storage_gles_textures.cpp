// Textures, and the way of images into them and back.
#include "drivers/gles_common/rasterizer_storage_gles.h"

// Null, with a report, when the image can't be decompressed.
Ref<Image> RasterizerStorageGLES::_convert(const Ref<Image> &p_image, const PixelFormat &p_format) {
	// An image that already fits is handed on without a copy, so callers must not change the
	// result.
	if (p_image->get_format() == p_format.real_format) {
		return p_image;
	}
	// Works on a copy, because decompressing and converting change an image in place.
	Ref<Image> image(memnew(Image));
	image->copy_internals_from(p_image);
	// This format with a shared exponent has a conversion of its own, whose result is returned
	// without going through `real_format`.
	if (image->get_format() == Image::FORMAT_RGBE9995) {
		return image->rgbe_to_srgb();
	}
	image->decompress();
	FAIL_IF_V(image->is_compressed(), Ref<Image>());
	image->convert(p_format.real_format);
	return image;
}

// Makes a name on first need. The texture of a render target gets none here: its `tex_id` is
// returned as it stands, even if it is 0.
GLuint RasterizerStorageGLES::_make_texture_name(Texture *p_texture) {
	if (p_texture->tex_id == 0 && !p_texture->render_target) {
		gl::GenTextures(1, &p_texture->tex_id);
	}
	return p_texture->tex_id;
}

// Uses unit 0 whatever was active before, replaces what was bound there and leaves that unit
// active.
void RasterizerStorageGLES::_bind(const Texture *p_texture) {
	gl::ActiveTexture(GL_TEXTURE0);
	gl::BindTexture(p_texture->target, p_texture->tex_id);
}

// Of the texture that is bound.
void RasterizerStorageGLES::_set_sampler(Texture *p_texture) {
	const GLenum target = p_texture->target;
	const uint32_t flags = p_texture->flags;
	const bool is_filtered = flags & VisualServer::TEXTURE_FLAG_FILTER;
	GLenum minify = is_filtered ? GL_LINEAR : GL_NEAREST;
	// With a mipmap filter, a texture that lacks its mipmaps is incomplete in OpenGL and can't be
	// read properly. `ignore_mipmaps` therefore brings back the plain filter for compressed images
	// that came without them.
	if (flags & VisualServer::TEXTURE_FLAG_MIPMAPS && !p_texture->ignore_mipmaps) {
		// The fast way reads only the nearest mipmap, the other one blends between two.
		if (config.use_fast_texture_filter) {
			minify = is_filtered ? GL_LINEAR_MIPMAP_NEAREST : GL_NEAREST_MIPMAP_NEAREST;
		} else {
			minify = is_filtered ? GL_LINEAR_MIPMAP_LINEAR : GL_NEAREST_MIPMAP_LINEAR;
		}
	}
	gl::TexParameteri(target, GL_TEXTURE_MIN_FILTER, minify);
	gl::TexParameteri(target, GL_TEXTURE_MAG_FILTER, is_filtered ? GL_LINEAR : GL_NEAREST);

	if (config.srgb_decode_supported && p_texture->srgb) {
		// Remembers what OpenGL was last told, so that `set_srgb_decoding` can skip needless
		// calls. The field and the parameter must change together.
		p_texture->using_srgb = flags & VisualServer::TEXTURE_FLAG_CONVERT_TO_LINEAR;
		gl::TexParameteri(target, GL_TEXTURE_SRGB_DECODE_EXT, p_texture->using_srgb ? GL_DECODE_EXT : GL_SKIP_DECODE_EXT);
	}
	GLenum wrap = GL_CLAMP_TO_EDGE;
	// Flags for repeating are ignored for cubes, whose sides are clamped at their edges.
	if (target != GL_TEXTURE_CUBE_MAP) {
		if (flags & VisualServer::TEXTURE_FLAG_MIRRORED_REPEAT) {
			wrap = GL_MIRRORED_REPEAT;
		} else if (flags & VisualServer::TEXTURE_FLAG_REPEAT) {
			wrap = GL_REPEAT;
		}
	}
	// In depth a texture always repeats, which is how OpenGL has it at first.
	gl::TexParameteri(target, GL_TEXTURE_WRAP_S, wrap);
	gl::TexParameteri(target, GL_TEXTURE_WRAP_T, wrap);
	// Sending 1 turns the filter off again after the flag has been taken away.
	if (config.use_anisotropic_filter) {
		gl::TexParameterf(target, GL_TEXTURE_MAX_ANISOTROPY_EXT,
				flags & VisualServer::TEXTURE_FLAG_ANISOTROPIC_FILTER ? config.anisotropic_level : 1);
	}
}

// Of the texture that is bound, when all of it is there.
void RasterizerStorageGLES::_generate_mipmaps(Texture *p_texture) {
	// One bit for each of the six sides: 1 + 2 + 4 + 8 + 16 + 32 = 63.
	constexpr uint16_t ALL_SIDES = 63;
	// Returns quietly without data, or while a cube lacks a side. OpenGL can make mipmaps of a
	// cube only when all six sides are there, so the upload of the last one makes them for the
	// whole cube.
	if (p_texture->data_size == 0 || (p_texture->target == GL_TEXTURE_CUBE_MAP && p_texture->stored_cube_sides != ALL_SIDES)) {
		return;
	}
	// An upload limits the highest level to what the image had, which is 0 without mipmaps. OpenGL
	// makes no levels beyond the limit, so it is first set back to its initial value.
	gl::TexParameteri(p_texture->target, GL_TEXTURE_MAX_LEVEL, 1000);
	gl::GenerateMipmap(p_texture->target);
	p_texture->has_made_mipmaps = true;
}

// Only queues the texture, and once at most; `update_dirty_resources` does the work. Many changed
// parts between two updates thus cost a single generation.
void RasterizerStorageGLES::_make_mipmaps_anew(Texture *p_texture) {
	if (!p_texture->dirty_item.in_list()) {
		_texture_dirty_list.add_last(&p_texture->dirty_item);
	}
}

// Sides come in the order of `VisualServer::CubeMapSide`, which begins with the left one.
static GLenum _get_image_target(const RasterizerStorageGLES::Texture *p_texture, int p_layer) {
	constexpr GLenum SIDES[] = { GL_TEXTURE_CUBE_MAP_NEGATIVE_X, GL_TEXTURE_CUBE_MAP_POSITIVE_X, GL_TEXTURE_CUBE_MAP_NEGATIVE_Y,
		GL_TEXTURE_CUBE_MAP_POSITIVE_Y, GL_TEXTURE_CUBE_MAP_NEGATIVE_Z, GL_TEXTURE_CUBE_MAP_POSITIVE_Z };
	return p_texture->target == GL_TEXTURE_CUBE_MAP ? SIDES[p_layer] : p_texture->target;
}

static bool _is_layered(const RasterizerStorageMemory::Texture *p_texture) {
	return p_texture->type == VisualServer::TEXTURE_TYPE_2D_ARRAY || p_texture->type == VisualServer::TEXTURE_TYPE_3D;
}

void RasterizerStorageGLES::_allocate_texture(RasterizerStorageMemory::Texture *p_texture) {
	Texture *texture = static_cast<Texture *>(p_texture);
	const int max_size = texture->type == VisualServer::TEXTURE_TYPE_CUBEMAP ? config.max_cubemap_texture_size : config.max_texture_size;
	// Stays false after a failed check, which tells `texture_set_flags` to leave OpenGL alone.
	texture->active = texture->width <= max_size && texture->height <= max_size;
	FAIL_IF(!texture->active, "The graphics card can't use textures of that size.");
	texture->active = texture->type != VisualServer::TEXTURE_TYPE_CUBEMAP || texture->width == texture->height;
	FAIL_IF(!texture->active, "The sides of a cube are squares.");

	// Indexed by the texture's type, so the order here must follow that enum.
	constexpr GLenum TARGETS[] = { GL_TEXTURE_2D, GL_TEXTURE_2D, GL_TEXTURE_CUBE_MAP, GL_TEXTURE_2D_ARRAY, GL_TEXTURE_3D };
	const GLenum target = TARGETS[texture->type];
	if (texture->target != target && texture->tex_id) {
		// A name stays with the first target that it was used for.
		gl::DeleteTextures(1, &texture->tex_id);
		texture->tex_id = 0;
	}
	texture->target = target;
	const PixelFormat format = _get_pixel_format(texture->format, texture->type, texture->flags);
	texture->gl_format = format.format;
	texture->gl_internal_format = format.internal_format;
	texture->gl_type = format.type;
	texture->compressed = format.compressed;
	texture->srgb = format.srgb;
	// What was known of earlier content is forgotten, since a texture may be allocated again. With
	// a `data_size` of 0 it counts as having no image.
	texture->ignore_mipmaps = false;
	texture->has_made_mipmaps = false;
	texture->data_size = 0;
	texture->stored_cube_sides = 0;
	_make_texture_name(texture);
	_bind(texture);

	// No storage is made for this type, only filtering and clamping are set.
	if (texture->type == VisualServer::TEXTURE_TYPE_EXTERNAL) {
		gl::TexParameteri(target, GL_TEXTURE_MIN_FILTER, GL_LINEAR);
		gl::TexParameteri(target, GL_TEXTURE_MAG_FILTER, GL_LINEAR);
		gl::TexParameteri(target, GL_TEXTURE_WRAP_S, GL_CLAMP_TO_EDGE);
		gl::TexParameteri(target, GL_TEXTURE_WRAP_T, GL_CLAMP_TO_EDGE);
	} else if (_is_layered(texture)) {
		const bool is_3d = texture->type == VisualServer::TEXTURE_TYPE_3D;
		GLint max_depth = 0;
		gl::GetIntegerv(is_3d ? GL_MAX_3D_TEXTURE_SIZE : GL_MAX_ARRAY_TEXTURE_LAYERS, &max_depth);
		// The limit for 3D textures holds for all three dimensions, the one for arrays just for
		// the number of layers.
		texture->active = texture->depth <= max_depth && (!is_3d || (texture->width <= max_depth && texture->height <= max_depth));
		FAIL_IF(!texture->active, "The graphics card can't use textures of that size.");
		int width = texture->width;
		int height = texture->height;
		int depth = texture->depth;
		int level = 0;
		// Reserves storage for each level, as uploads only fill it in. A 3D texture of 8×4×2 with
		// mipmaps gets 8×4×2, 4×2×1, 2×1×1 and 1×1×1, so `level` ends at 4 and the highest level
		// is 3. The depth of an array is left out of the condition because it never shrinks and
		// the loop would not end.
		while (width > 0 || height > 0 || (is_3d && depth > 0)) {
			width = MAX(width, 1);
			height = MAX(height, 1);
			depth = MAX(depth, 1);
			gl::TexImage3D(target, level, format.internal_format, width, height, depth, 0, format.format, format.type, nullptr);
			++level;
			if (!(texture->flags & VisualServer::TEXTURE_FLAG_MIPMAPS)) {
				break;
			}
			width >>= 1;
			height >>= 1;
			// Shifts by one for 3D and by nothing for an array, whose levels all have the same
			// number of layers.
			depth >>= is_3d;
		}
		gl::TexParameteri(target, GL_TEXTURE_BASE_LEVEL, 0);
		gl::TexParameteri(target, GL_TEXTURE_MAX_LEVEL, MAX(level - 1, 0));
	} else if (texture->flags & VisualServer::TEXTURE_FLAG_USED_FOR_STREAMING && texture->width > 0 && texture->height > 0) {
		for (int i = 0; i < texture->images.size(); ++i) {
			gl::TexImage2D(_get_image_target(texture, i), 0, format.internal_format, texture->width, texture->height, 0, format.format,
					format.type, nullptr);
		}
		// Only level 0 has storage; without the limit OpenGL would expect more levels under a
		// mipmap filter.
		gl::TexParameteri(target, GL_TEXTURE_MAX_LEVEL, 0);
	}
}

// Without a change to the caller's image.
static Ref<Image> _halve(const Ref<Image> &p_image) {
	Ref<Image> image(memnew(Image));
	image->copy_internals_from(p_image);
	// An image with mipmaps just loses its largest level. Without them, formats up to
	// `FORMAT_RGBA8` are resized, with sides of at least 1, so 1×8 becomes 1×4. Images in later
	// formats keep their size.
	if (image->has_mipmaps()) {
		image->shrink_x2();
	} else if (image->get_format() <= Image::FORMAT_RGBA8) {
		image->resize(MAX(image->get_width() / 2, 1), MAX(image->get_height() / 2, 1), Image::INTERPOLATE_BILINEAR);
	}
	return image;
}

// Converts the image, checks its size, sends its levels to OpenGL and sees to missing mipmaps. The
// checks come before the first OpenGL call, so a refused image leaves the texture's pixels as they
// were.
void RasterizerStorageGLES::_upload_image(RasterizerStorageMemory::Texture *p_texture, const Ref<Image> &p_image, int p_layer) {
	Texture *texture = static_cast<Texture *>(p_texture);
	const PixelFormat format = _get_pixel_format(texture->format, texture->type, texture->flags);
	Ref<Image> image = _convert(p_image, format);
	if (image.is_null()) {
		return;
	}
	const bool is_streamed = texture->flags & VisualServer::TEXTURE_FLAG_USED_FOR_STREAMING;
	const bool is_layered = _is_layered(texture);
	// Layered and streamed textures have storage of a fixed size, which a halved image would no
	// longer fill.
	if (config.shrink_textures_x2 && !is_streamed && !is_layered) {
		image = _halve(image);
	}
	int width = image->get_width();
	int height = image->get_height();
	if (is_layered || is_streamed) {
		FAIL_IF(width > texture->alloc_width || height > texture->alloc_height, "The image is larger than the texture.");
	} else {
		const int max_size = texture->target == GL_TEXTURE_CUBE_MAP ? config.max_cubemap_texture_size : config.max_texture_size;
		FAIL_IF(width > max_size || height > max_size, "The graphics card can't use textures of that size.");
		FAIL_IF(texture->target == GL_TEXTURE_CUBE_MAP && width != height, "The sides of a cube are squares.");
		// The first side of a cube sets the size and later ones must match it: after a side of
		// 256×256, one of 128×128 is refused.
		const bool is_first = texture->target != GL_TEXTURE_CUBE_MAP || texture->stored_cube_sides == 0;
		FAIL_IF(!is_first && (width != texture->alloc_width || height != texture->alloc_height), "All sides must have the same size.");
		texture->alloc_width = width;
		texture->alloc_height = height;
	}
	// The base class gets the image as the caller gave it, but `alloc_width` and `alloc_height`
	// must describe what OpenGL gets, which may be halved. They are written again after the call
	// for that reason.
	if (config.keep_original_textures && !is_streamed) {
		RasterizerStorageMemory::_upload_image(texture, p_image, p_layer);
		texture->alloc_width = is_layered ? texture->alloc_width : width;
		texture->alloc_height = is_layered ? texture->alloc_height : height;
	}

	_bind(texture);
	// No mipmaps are generated for compressed images, so their absence is noted here. It has to be
	// known before `_set_sampler` chooses the filter.
	texture->ignore_mipmaps = format.compressed && !image->has_mipmaps();
	// Those of all layers are made together, as soon as one comes without.
	texture->has_made_mipmaps &= is_layered;
	_set_sampler(texture);
	if (format.swizzle) {
		gl::TexParameteriv(texture->target, GL_TEXTURE_SWIZZLE_RGBA, format.swizzle);
	}

	const GLenum target = _get_image_target(texture, p_layer);
	const PoolVector<uint8_t> data = image->get_data();
	const PoolVector<uint8_t>::Read read = data.read();
	const bool is_3d = texture->type == VisualServer::TEXTURE_TYPE_3D;
	// In 3D each level halves the depth too, so the mipmaps of a single slice don't fit. Only
	// level 0 is uploaded then.
	const bool has_mipmaps = texture->flags & VisualServer::TEXTURE_FLAG_MIPMAPS && image->has_mipmaps() && !is_3d;
	const int level_count = has_mipmaps ? image->get_mipmap_count() + 1 : 1;
	uint64_t total_size = 0;
	// Rows follow each other without gaps. With OpenGL's initial alignment of 4, a row of three
	// pixels of three bytes would be read as 12 bytes instead of 9.
	gl::PixelStorei(GL_UNPACK_ALIGNMENT, 1);
	for (int i = 0; i < level_count; ++i) {
		int offset = 0, size = 0;
		image->get_mipmap_offset_and_size(i, offset, size);
		const uint8_t *pixels = read.ptr() + offset;
		// Layered textures, and streamed ones in plain formats, have storage already and are only
		// filled in; the others get new storage with each upload.
		if (is_layered && format.compressed) {
			gl::CompressedTexSubImage3D(target, i, 0, 0, p_layer, width, height, 1, format.internal_format, size, pixels);
		} else if (is_layered) {
			gl::TexSubImage3D(target, i, 0, 0, p_layer, width, height, 1, format.format, format.type, pixels);
		} else if (format.compressed) {
			gl::CompressedTexImage2D(target, i, format.internal_format, width, height, 0, size, pixels);
		} else if (is_streamed) {
			gl::TexSubImage2D(target, i, 0, 0, width, height, format.format, format.type, pixels);
		} else {
			gl::TexImage2D(target, i, format.internal_format, width, height, 0, format.format, format.type, pixels);
		}
		total_size += size;
		// Rounds down as OpenGL does, but not below 1: 5×2 is followed by 2×1 and then 1×1.
		width = MAX(width / 2, 1);
		height = MAX(height / 2, 1);
	}
	// Any size but 0 marks the texture as having content, which `_upload_part` and
	// `_download_image` ask for.
	texture->data_size = data.size();
	// The layers of a layered texture were allocated together, so the bytes of one are multiplied
	// by the depth: four layers of 64×64 with four bytes a pixel count as 16384 × 4 = 65536.
	texture->total_data_size.set(&info.texture_mem, total_size * MAX(texture->alloc_depth, 1));
	texture->mipmaps = level_count;
	if (texture->target == GL_TEXTURE_CUBE_MAP) {
		texture->stored_cube_sides |= 1 << p_layer;
	}
	gl::TexParameteri(texture->target, GL_TEXTURE_BASE_LEVEL, 0);
	// Keeps OpenGL from expecting levels that were never sent; `_generate_mipmaps` lifts the limit
	// when it makes the rest.
	gl::TexParameteri(texture->target, GL_TEXTURE_MAX_LEVEL, level_count - 1);
	if (texture->flags & VisualServer::TEXTURE_FLAG_MIPMAPS && level_count == 1 && !texture->ignore_mipmaps) {
		if (is_layered) {
			// Others may follow before the next frame.
			texture->has_made_mipmaps = true;
			_make_mipmaps_anew(texture);
		} else {
			_generate_mipmaps(texture);
		}
	}
}

void RasterizerStorageGLES::_upload_part(
		RasterizerStorageMemory::Texture *p_texture, const Ref<Image> &p_part, int p_x, int p_y, int p_mipmap, int p_layer) {
	Texture *texture = static_cast<Texture *>(p_texture);
	const bool is_layered = _is_layered(texture);
	// A part needs storage to go into. Layered and streamed textures have it before their first
	// image, others only after one.
	FAIL_IF(texture->data_size == 0 && !is_layered && !(texture->flags & VisualServer::TEXTURE_FLAG_USED_FOR_STREAMING),
			"The texture has no image yet.");
	const PixelFormat format = _get_pixel_format(texture->format, texture->type, texture->flags);
	const Ref<Image> image = _convert(p_part, format);
	if (image.is_null()) {
		return;
	}
	// The copy of the whole image is out of date now.
	texture->images.set(p_layer, Ref<Image>());
	const GLenum target = _get_image_target(texture, p_layer);
	const int width = image->get_width();
	const int height = image->get_height();
	const PoolVector<uint8_t> data = image->get_data();
	const PoolVector<uint8_t>::Read pixels = data.read();
	_bind(texture);
	gl::PixelStorei(GL_UNPACK_ALIGNMENT, 1);
	if (is_layered && format.compressed) {
		gl::CompressedTexSubImage3D(
				target, p_mipmap, p_x, p_y, p_layer, width, height, 1, format.internal_format, data.size(), pixels.ptr());
	} else if (is_layered) {
		gl::TexSubImage3D(target, p_mipmap, p_x, p_y, p_layer, width, height, 1, format.format, format.type, pixels.ptr());
	} else if (format.compressed) {
		gl::CompressedTexSubImage2D(target, p_mipmap, p_x, p_y, width, height, format.internal_format, data.size(), pixels.ptr());
	} else {
		gl::TexSubImage2D(target, p_mipmap, p_x, p_y, width, height, format.format, format.type, pixels.ptr());
	}
	// Lets a texture that was only ever filled in parts count as having content, while a small
	// part doesn't lower the size of a whole image.
	texture->data_size = MAX(texture->data_size, data.size());
	// Generated mipmaps still show the old pixels after a change to level 0. Those that came with
	// an image are left to the caller, who can replace them level by level.
	if (texture->has_made_mipmaps && p_mipmap == 0) {
		_make_mipmaps_anew(texture);
	}
}

// Pixels with ten bits for each colour and two for what shines through, to eight bits each.
static void _cut_to_8_bits(PoolVector<uint8_t> &r_pixels) {
	const PoolVector<uint8_t>::Write write = r_pixels.write();
	for (uint8_t *pixel = write.ptr(), *end = pixel + r_pixels.size(); pixel < end; pixel += 4) {
		uint32_t bits;
		memcpy(&bits, pixel, sizeof(bits));
		// Red has the lowest ten bits, followed by green, blue and the two bits on top. Shifting
		// by two more than a colour's start keeps its upper eight bits, so 1023 becomes 255 and
		// 512 becomes 128; the byte cuts off what lies above.
		pixel[0] = bits >> 2;
		pixel[1] = bits >> 12;
		pixel[2] = bits >> 22;
		// Spreads the four possible values over the whole range: 0, 85, 170 and 255.
		pixel[3] = (bits >> 30) * 85;
	}
}

// Reads the pixels back from OpenGL, level by level, unless a side of a cube still has its kept
// image. Null when there is nothing to read or no memory for it.
Ref<Image> RasterizerStorageGLES::_download_image(RasterizerStorageMemory::Texture *p_texture, int p_layer) {
	Texture *texture = static_cast<Texture *>(p_texture);
	FAIL_IF_V(texture->data_size == 0 && !texture->render_target, Ref<Image>());
	if (texture->target == GL_TEXTURE_CUBE_MAP) {
		if (texture->images[p_layer].is_valid()) {
			return RasterizerStorageMemory::_download_image(texture, p_layer);
		}
		FAIL_IF_V(!(texture->stored_cube_sides & 1 << p_layer), Ref<Image>());
	}
	// A render target's format is used as it stands. Other images may have been converted on
	// upload, so the buffer must be laid out for `real_format`, not for the format that was asked
	// for.
	const Image::Format format =
			texture->render_target ? texture->format : _get_pixel_format(texture->format, texture->type, texture->flags).real_format;
	const int width = texture->alloc_width;
	const int height = texture->alloc_height;
	const bool has_mipmaps = texture->mipmaps > 1;
	PoolVector<uint8_t> data;
	FAIL_IF_V(data.resize(Image::get_image_data_size(width, height, format, has_mipmaps)) != OK, Ref<Image>());

	// OpenGL gives all layers at once.
	const int layer_count = _is_layered(texture) ? texture->alloc_depth : 1;
	LocalVector<uint8_t> layers;
	_bind(texture);
	// With a buffer bound here, OpenGL would take `pixels` as an offset into it and not as an
	// address.
	gl::BindBuffer(GL_PIXEL_PACK_BUFFER, 0);
	gl::PixelStorei(GL_PACK_ALIGNMENT, 1);
	{
		// Write access ends with this block, before `data` is written to again and given to the
		// image.
		const PoolVector<uint8_t>::Write write = data.write();
		const GLenum target = _get_image_target(texture, p_layer);
		for (int i = 0; i < texture->mipmaps; ++i) {
			const int offset = Image::get_image_mipmap_offset(width, height, format, i);
			// A level ends where the next one begins, and the last at the end of the data.
			const int end = i + 1 < texture->mipmaps ? Image::get_image_mipmap_offset(width, height, format, i + 1) : data.size();
			uint8_t *pixels = write.ptr() + offset;
			if (layer_count > 1) {
				// Four layers of 16×16 with four bytes a pixel need 4 × 1024 = 4096 bytes for
				// level 0; layer 2 is then copied from byte 2048.
				layers.resize(uint32_t(end - offset) * layer_count);
				pixels = layers.ptr();
			}
			if (texture->compressed) {
				gl::GetCompressedTexImage(target, i, pixels);
			} else {
				gl::GetTexImage(target, i, texture->gl_format, texture->gl_type, pixels);
			}
			if (layer_count > 1) {
				memcpy(write.ptr() + offset, layers.ptr() + size_t(end - offset) * p_layer, end - offset);
			}
		}
	}
	// Pixels take four bytes before and after, so they can be cut in place.
	if (texture->gl_internal_format == GL_RGB10_A2) {
		_cut_to_8_bits(data);
	}
	return Ref<Image>(memnew(Image(width, height, has_mipmaps, format, data)));
}

void RasterizerStorageGLES::texture_set_flags(const RID &p_texture, uint32_t p_flags) {
	Texture *texture = get_texture(p_texture);
	FAIL_IF(!texture);
	const bool had_mipmaps = texture->flags & VisualServer::TEXTURE_FLAG_MIPMAPS;
	// A render target keeps just the choice of filtering; mipmaps, repeating and the other flags
	// are dropped.
	texture->flags = texture->render_target ? p_flags & VisualServer::TEXTURE_FLAG_FILTER : p_flags;
	// The flags are stored all the same, though nothing is sent to OpenGL.
	if (!texture->active) {
		return;
	}
	_bind(texture);
	_set_sampler(texture);
	// Needed only when the flag is new and the image came with a single level. Taking the flag
	// away deletes nothing; `_set_sampler` just stops using the mipmaps.
	if (texture->flags & VisualServer::TEXTURE_FLAG_MIPMAPS && !had_mipmaps && !texture->ignore_mipmaps && texture->mipmaps == 1) {
		_generate_mipmaps(texture);
	}
}

uint32_t RasterizerStorageGLES::texture_get_texid(const RID &p_texture) const {
	Texture *texture = get_texture(p_texture);
	FAIL_IF_V(!texture, 0);
	// Making a name changes the record, hence the cast in a const method.
	return const_cast<RasterizerStorageGLES *>(this)->_make_texture_name(texture);
}

void RasterizerStorageGLES::texture_bind(const RID &p_texture, uint32_t p_number) {
	Texture *texture = get_texture(p_texture);
	FAIL_IF(!texture);
	FAIL_INDEX(p_number, uint32_t(config.max_texture_image_units));
	// This unit stays active afterwards, so later calls that don't choose one act on it.
	gl::ActiveTexture(GL_TEXTURE0 + p_number);
	gl::BindTexture(texture->target, _make_texture_name(texture));
}

void RasterizerStorageGLES::texture_set_detect_3d_callback(
		const RID &p_texture, VisualServer::TextureDetectCallback p_callback, void *p_userdata) {
	Texture *texture = get_texture(p_texture);
	FAIL_IF(!texture);
	texture->detect_3d = { p_callback, p_userdata };
}

void RasterizerStorageGLES::texture_set_detect_srgb_callback(
		const RID &p_texture, VisualServer::TextureDetectCallback p_callback, void *p_userdata) {
	Texture *texture = get_texture(p_texture);
	FAIL_IF(!texture);
	texture->detect_srgb = { p_callback, p_userdata };
}

void RasterizerStorageGLES::texture_set_detect_normal_callback(
		const RID &p_texture, VisualServer::TextureDetectCallback p_callback, void *p_userdata) {
	Texture *texture = get_texture(p_texture);
	FAIL_IF(!texture);
	texture->detect_normal = { p_callback, p_userdata };
}

// Follows a single step: if the proxy has a proxy itself, that one is ignored. A proxy that is no
// longer a texture is ignored too, and the texture itself is shown.
RasterizerStorageGLES::Texture *RasterizerStorageGLES::get_shown_texture(const RID &p_texture) const {
	Texture *texture = get_texture(p_texture);
	return texture && texture_owner.owns(texture->proxy) ? get_texture(texture->proxy) : texture;
}

RasterizerStorageGLES::Texture::~Texture() {
	// `_make_texture_name` makes no name for a render target's texture, so none is deleted here
	// either.
	if (tex_id != 0 && !render_target) {
		gl::DeleteTextures(1, &tex_id);
	}
}
