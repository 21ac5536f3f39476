// How images of each format lie in textures, and surfaces for cards that can't read half floats.
#include "core/math/half_float.h"
#include "drivers/gles2/rasterizer_storage_gles2.h"

using Config = RasterizerStorageGLES::Config;

// One way to store an image: the three values OpenGL is given, and the format that the image must
// be converted to first.
struct FormatRow {
	GLenum internal_format;
	GLenum format;
	GLenum type;
	// What images become on the way.
	Image::Format real_format;
	// What scripts are told then; null when nothing is lost.
	const char *report = nullptr;
	// Set for compressed formats: what the context needs.
	bool Config::*support = nullptr;
};

// Also what everything falls back to that has no row or that the card can't read.
static constexpr FormatRow RGBA8 = { GL_RGBA, GL_RGBA, GL_UNSIGNED_BYTE, Image::FORMAT_RGBA8 };

// By `Image::Format`; all later ones are decompressed.
static constexpr FormatRow FORMATS[] = {
	{ GL_LUMINANCE, GL_LUMINANCE, GL_UNSIGNED_BYTE, Image::FORMAT_L8 },
	{ GL_LUMINANCE_ALPHA, GL_LUMINANCE_ALPHA, GL_UNSIGNED_BYTE, Image::FORMAT_LA8 },
	// A single number is red to some shaders, such as that of camera pictures, and opacity to others.
	{ GL_INTENSITY8, GL_RED, GL_UNSIGNED_BYTE, Image::FORMAT_R8 },
	{ GL_RGB, GL_RGB, GL_UNSIGNED_BYTE, Image::FORMAT_RGB8, "RG texture not supported, converting to RGB8." },
	{ GL_RGB, GL_RGB, GL_UNSIGNED_BYTE, Image::FORMAT_RGB8 },
	RGBA8,
	{ GL_RGBA, GL_RGBA, GL_UNSIGNED_SHORT_4_4_4_4, Image::FORMAT_RGBA4444 },
	{ GL_RGB5_A1, GL_RGBA, GL_UNSIGNED_SHORT_5_5_5_1, Image::FORMAT_RGBA5551 },
	{ GL_INTENSITY32F_ARB, GL_RED, GL_FLOAT, Image::FORMAT_RF },
	{ GL_RGB, GL_RGB, GL_UNSIGNED_BYTE, Image::FORMAT_RGB8, "RG float texture not supported, converting to RGB8." },
	{ GL_RGB32F_ARB, GL_RGB, GL_FLOAT, Image::FORMAT_RGBF },
	{ GL_RGBA32F_ARB, GL_RGBA, GL_FLOAT, Image::FORMAT_RGBAF },
	RGBA8,
	RGBA8,
	RGBA8,
	RGBA8,
	{ GL_RGB, GL_RGB, GL_UNSIGNED_BYTE, Image::FORMAT_RGB8 },
	{ GL_COMPRESSED_RGBA_S3TC_DXT1_EXT, GL_RGBA, GL_UNSIGNED_BYTE, Image::FORMAT_DXT1, nullptr, &Config::s3tc_supported },
	{ GL_COMPRESSED_RGBA_S3TC_DXT3_EXT, GL_RGBA, GL_UNSIGNED_BYTE, Image::FORMAT_DXT3, nullptr, &Config::s3tc_supported },
	{ GL_COMPRESSED_RGBA_S3TC_DXT5_EXT, GL_RGBA, GL_UNSIGNED_BYTE, Image::FORMAT_DXT5, nullptr, &Config::s3tc_supported },
	{ GL_COMPRESSED_RED_RGTC1, GL_RGBA, GL_UNSIGNED_BYTE, Image::FORMAT_RGTC_R, nullptr, &Config::rgtc_supported },
	{ GL_COMPRESSED_RG_RGTC2, GL_RGBA, GL_UNSIGNED_BYTE, Image::FORMAT_RGTC_RG, nullptr, &Config::rgtc_supported },
	{ GL_COMPRESSED_RGBA_BPTC_UNORM, GL_RGBA, GL_UNSIGNED_BYTE, Image::FORMAT_BPTC_RGBA, nullptr, &Config::bptc_supported },
	{ GL_COMPRESSED_RGB_BPTC_SIGNED_FLOAT, GL_RGB, GL_FLOAT, Image::FORMAT_BPTC_RGBF, nullptr, &Config::bptc_supported },
	{ GL_COMPRESSED_RGB_BPTC_UNSIGNED_FLOAT, GL_RGB, GL_FLOAT, Image::FORMAT_BPTC_RGBFU, nullptr, &Config::bptc_supported },
};

// The place of a row in the table must equal the number of its format. The table has 25 rows, so
// format 24 has the last one and format 25 is stored as RGBA8.
RasterizerStorageGLES::PixelFormat RasterizerStorageGLES2::_get_pixel_format(
		Image::Format p_format, VisualServer::TextureType, uint32_t) const {
	const FormatRow *row = p_format < int(std::size(FORMATS)) ? &FORMATS[p_format] : &RGBA8;
	// A DXT1 image without `s3tc_supported` changes to the RGBA8 row. As that one has no
	// `support`, `compressed` below becomes false and `real_format` asks for decompressed pixels.
	if (row->support && !(config.*row->support)) {
		row = &RGBA8;
	}
	PixelFormat format;
	format.real_format = row->real_format;
	format.format = row->format;
	format.internal_format = row->internal_format;
	format.type = row->type;
	format.compressed = row->support != nullptr;
	return format;
}

static bool _is_layered(const RasterizerStorageMemory::Texture *p_texture) {
	return p_texture->type == VisualServer::TEXTURE_TYPE_2D_ARRAY || p_texture->type == VisualServer::TEXTURE_TYPE_3D;
}

void RasterizerStorageGLES2::_allocate_texture(RasterizerStorageMemory::Texture *p_texture) {
	if (_is_layered(p_texture)) {
		// Marks the texture as unusable: `require_sky`, for one, passes over textures that aren't
		// active.
		p_texture->active = false;
		PRINT_ERROR("3D textures and Texture Arrays are not supported in GLES2. Please switch to the GLES3 backend.");
		return;
	}
	const int max_size = config.max_texture_size;
	if (p_texture->width > max_size || p_texture->height > max_size) {
		PRINT_WARNING(
				"Cannot create texture larger than maximum hardware supported size of " + itos(max_size) + ". Setting size to maximum.");
		// Both pairs must agree, or images would be uploaded with a size other than the allocated
		// one. Each side is cut by itself: with a limit of 4096, 5000 x 100 becomes 4096 x 100.
		p_texture->width = p_texture->alloc_width = MIN(p_texture->width, max_size);
		p_texture->height = p_texture->alloc_height = MIN(p_texture->height, max_size);
	}
	// Not for each image: a camera brings many.
	const char *report = p_texture->format < int(std::size(FORMATS)) ? FORMATS[p_texture->format].report : nullptr;
	if (report) {
		PRINT_ERROR(report);
	}
	RasterizerStorageGLES::_allocate_texture(p_texture);
}

// What was reported once needs no report for each layer.
void RasterizerStorageGLES2::texture_set_data(const RID &p_texture, const Ref<Image> &p_image, int p_layer) {
	// Ownership is tested first, so that `get_texture` is only asked for a texture that exists. An
	// unknown one goes on to the base class, which deals with it as for any other.
	if (!texture_owner.owns(p_texture) || !_is_layered(get_texture(p_texture))) {
		RasterizerStorageGLES::texture_set_data(p_texture, p_image, p_layer);
	}
}

// What vertices can hold as half floats.
static constexpr uint32_t HALF_FLOATS =
		VisualServer::ARRAY_COMPRESS_VERTEX | VisualServer::ARRAY_COMPRESS_TEX_UV | VisualServer::ARRAY_COMPRESS_TEX_UV2;

// Writes interleaved vertices anew with full floats in place of halves. A texture coordinate grows
// from 4 to 8 bytes, which moves all that follows it, so both layouts are computed and each
// attribute is carried from its old offset to its new one.
static PoolVector<uint8_t> _unpack_half_floats(const PoolVector<uint8_t> &p_array, uint32_t p_format, int p_vertex_count) {
	VisualServer *server = VisualServer::get_singleton();
	uint32_t offsets[VisualServer::ARRAY_MAX], new_offsets[VisualServer::ARRAY_MAX];
	// Indices lie in an array of their own and have no share in a vertex.
	const uint32_t format = p_format & ~VisualServer::ARRAY_FORMAT_INDEX;
	const int stride = server->mesh_surface_make_offsets_from_format(format, p_vertex_count, 0, offsets);
	const int new_stride = server->mesh_surface_make_offsets_from_format(format & ~HALF_FLOATS, p_vertex_count, 0, new_offsets);
	PoolVector<uint8_t> unpacked;
	FAIL_IF_V(unpacked.resize(new_stride * p_vertex_count) != OK, unpacked);
	const PoolVector<uint8_t>::Read read = p_array.read();
	const PoolVector<uint8_t>::Write write = unpacked.write();
	for (int kind = 0; kind < VisualServer::ARRAY_INDEX; ++kind) {
		// An attribute that the format lacks has no bytes to move.
		if (!(p_format & 1 << kind)) {
			continue;
		}
		// The flag for compressing a kind lies `ARRAY_MAX` bits above the flag for the kind
		// itself. Compressed kinds outside `HALF_FLOATS` don't count as halves and keep their
		// bytes.
		const bool is_half = p_format & HALF_FLOATS & 1 << (VisualServer::ARRAY_MAX + kind);
		const bool is_3d = kind == VisualServer::ARRAY_VERTEX && !(p_format & VisualServer::ARRAY_FLAG_USE_2D_VERTICES);
		int end = new_stride;
		// An attribute ends where the next present one begins, or with the vertex. Going
		// downwards, the nearest one is assigned last: with offsets 0, 12 and 16, the first
		// attribute gets 16 and then 12.
		for (int next = VisualServer::ARRAY_INDEX - 1; next > kind; --next) {
			end = p_format & 1 << next ? int(new_offsets[next]) : end;
		}
		for (int i = 0; i < p_vertex_count; ++i) {
			const uint8_t *from = read.ptr() + i * stride + offsets[kind];
			uint8_t *to = write.ptr() + i * new_stride + new_offsets[kind];
			if (!is_half) {
				// The layout of this attribute is the same on both sides, so its length in the new
				// one fits the old one, too.
				memcpy(to, from, end - new_offsets[kind]);
				continue;
			}
			// Positions have three components unless they are flat; those and texture coordinates
			// have two.
			for (int component = 0; component < (is_3d ? 3 : 2); ++component) {
				uint16_t half;
				// Copied by bytes, as nothing promises that the address suits a `uint16_t` or,
				// below, a `float`.
				memcpy(&half, from + component * sizeof(half), sizeof(half));
				const float value = half_to_float(half);
				memcpy(to + component * sizeof(value), &value, sizeof(value));
			}
		}
	}
	return unpacked;
}

void RasterizerStorageGLES2::_upload_surface(RasterizerStorageMemory::Surface *p_surface) {
	if (!config.support_half_float_vertices && p_surface->format & HALF_FLOATS) {
		p_surface->array = _unpack_half_floats(p_surface->array, p_surface->format, p_surface->array_len);
		// Blend shapes are laid out like the surface itself, with as many vertices, so they have
		// to change with it.
		for (int i = 0; i < p_surface->blend_shape_arrays.size(); ++i) {
			p_surface->blend_shape_arrays.set(
					i, _unpack_half_floats(p_surface->blend_shape_arrays[i], p_surface->format, p_surface->array_len));
		}
		p_surface->array_byte_size = p_surface->array.size();
		// Only now: the calls above need the old flags to find the halves. Afterwards the format
		// describes the new arrays, which the base class relies on, and a second upload wouldn't
		// unpack them again.
		p_surface->format &= ~HALF_FLOATS;
	}
	RasterizerStorageGLES::_upload_surface(p_surface);
}
