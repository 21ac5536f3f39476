// How images of each format lie in textures.
#include "drivers/gles3/rasterizer_storage_gles3.h"

using Config = RasterizerStorageGLES::Config;

// OpenGL ES names them; the system's headers don't.
static constexpr GLenum ETC1_RGB8 = 0x8D64;
static constexpr GLenum PVRTC_RGB_4BPP = 0x8C00;
static constexpr GLenum PVRTC_RGB_2BPP = 0x8C01;
static constexpr GLenum PVRTC_RGBA_4BPP = 0x8C02;
static constexpr GLenum PVRTC_RGBA_2BPP = 0x8C03;
// In this group the 2 bit formats come before the 4 bit ones, while the linear group above has
// them the other way round. No fixed offset leads from one to the other, so each pair is spelled
// out in the table.
static constexpr GLenum PVRTC_SRGB_2BPP = 0x8A54;
static constexpr GLenum PVRTC_SRGB_4BPP = 0x8A55;
static constexpr GLenum PVRTC_SRGB_ALPHA_2BPP = 0x8A56;
static constexpr GLenum PVRTC_SRGB_ALPHA_4BPP = 0x8A57;

// A row pairs what OpenGL stores with how the texels lie in client memory. `support` has two uses:
// it names the flag to test, and by being set at all it marks the format as compressed.
struct FormatRow {
	GLenum internal_format;
	// The same when the colours are sRGB; 0 for none.
	GLenum srgb_format;
	// Together with `type` this describes the source texels. GL_RGBA with
	// GL_UNSIGNED_SHORT_4_4_4_4, for one, means four channels packed into a single 16-bit number.
	GLenum format;
	GLenum type;
	// Set for compressed formats: what the context needs.
	bool Config::*support = nullptr;
};

// By `Image::Format`.
static constexpr FormatRow FORMATS[] = {
	{ GL_R8, 0, GL_RED, GL_UNSIGNED_BYTE },
	{ GL_RG8, 0, GL_RG, GL_UNSIGNED_BYTE },
	{ GL_R8, 0, GL_RED, GL_UNSIGNED_BYTE },
	{ GL_RG8, 0, GL_RG, GL_UNSIGNED_BYTE },
	{ GL_RGB8, GL_SRGB8, GL_RGB, GL_UNSIGNED_BYTE },
	{ GL_RGBA8, GL_SRGB8_ALPHA8, GL_RGBA, GL_UNSIGNED_BYTE },
	{ GL_RGBA4, 0, GL_RGBA, GL_UNSIGNED_SHORT_4_4_4_4 },
	{ GL_RGB5_A1, 0, GL_RGBA, GL_UNSIGNED_SHORT_5_5_5_1 },
	{ GL_R32F, 0, GL_RED, GL_FLOAT },
	{ GL_RG32F, 0, GL_RG, GL_FLOAT },
	{ GL_RGB32F, 0, GL_RGB, GL_FLOAT },
	{ GL_RGBA32F, 0, GL_RGBA, GL_FLOAT },
	{ GL_R16F, 0, GL_RED, GL_HALF_FLOAT },
	{ GL_RG16F, 0, GL_RG, GL_HALF_FLOAT },
	{ GL_RGB16F, 0, GL_RGB, GL_HALF_FLOAT },
	{ GL_RGBA16F, 0, GL_RGBA, GL_HALF_FLOAT },
	{ GL_RGB9_E5, 0, GL_RGB, GL_UNSIGNED_INT_5_9_9_9_REV },
	{ GL_COMPRESSED_RGBA_S3TC_DXT1_EXT, GL_COMPRESSED_SRGB_ALPHA_S3TC_DXT1_EXT, GL_RGBA, GL_UNSIGNED_BYTE, &Config::s3tc_supported },
	{ GL_COMPRESSED_RGBA_S3TC_DXT3_EXT, GL_COMPRESSED_SRGB_ALPHA_S3TC_DXT3_EXT, GL_RGBA, GL_UNSIGNED_BYTE, &Config::s3tc_supported },
	{ GL_COMPRESSED_RGBA_S3TC_DXT5_EXT, GL_COMPRESSED_SRGB_ALPHA_S3TC_DXT5_EXT, GL_RGBA, GL_UNSIGNED_BYTE, &Config::s3tc_supported },
	{ GL_COMPRESSED_RED_RGTC1, 0, GL_RGBA, GL_UNSIGNED_BYTE, &Config::rgtc_supported },
	{ GL_COMPRESSED_RG_RGTC2, 0, GL_RGBA, GL_UNSIGNED_BYTE, &Config::rgtc_supported },
	{ GL_COMPRESSED_RGBA_BPTC_UNORM, GL_COMPRESSED_SRGB_ALPHA_BPTC_UNORM, GL_RGBA, GL_UNSIGNED_BYTE, &Config::bptc_supported },
	{ GL_COMPRESSED_RGB_BPTC_SIGNED_FLOAT, 0, GL_RGB, GL_FLOAT, &Config::bptc_supported },
	{ GL_COMPRESSED_RGB_BPTC_UNSIGNED_FLOAT, 0, GL_RGB, GL_FLOAT, &Config::bptc_supported },
	{ PVRTC_RGB_2BPP, PVRTC_SRGB_2BPP, GL_RGBA, GL_UNSIGNED_BYTE, &Config::pvrtc_supported },
	{ PVRTC_RGBA_2BPP, PVRTC_SRGB_ALPHA_2BPP, GL_RGBA, GL_UNSIGNED_BYTE, &Config::pvrtc_supported },
	{ PVRTC_RGB_4BPP, PVRTC_SRGB_4BPP, GL_RGBA, GL_UNSIGNED_BYTE, &Config::pvrtc_supported },
	{ PVRTC_RGBA_4BPP, PVRTC_SRGB_ALPHA_4BPP, GL_RGBA, GL_UNSIGNED_BYTE, &Config::pvrtc_supported },
	{ ETC1_RGB8, 0, GL_RGBA, GL_UNSIGNED_BYTE, &Config::etc_supported },
	{ GL_COMPRESSED_R11_EAC, 0, GL_RED, GL_UNSIGNED_BYTE, &Config::etc2_supported },
	{ GL_COMPRESSED_SIGNED_R11_EAC, 0, GL_RED, GL_UNSIGNED_BYTE, &Config::etc2_supported },
	{ GL_COMPRESSED_RG11_EAC, 0, GL_RG, GL_UNSIGNED_BYTE, &Config::etc2_supported },
	{ GL_COMPRESSED_SIGNED_RG11_EAC, 0, GL_RG, GL_UNSIGNED_BYTE, &Config::etc2_supported },
	{ GL_COMPRESSED_RGB8_ETC2, GL_COMPRESSED_SRGB8_ETC2, GL_RGB, GL_UNSIGNED_BYTE, &Config::etc2_supported },
	{ GL_COMPRESSED_RGBA8_ETC2_EAC, GL_COMPRESSED_SRGB8_ALPHA8_ETC2_EAC, GL_RGBA, GL_UNSIGNED_BYTE, &Config::etc2_supported },
	{ GL_COMPRESSED_RGB8_PUNCHTHROUGH_ALPHA1_ETC2, GL_COMPRESSED_SRGB8_PUNCHTHROUGH_ALPHA1_ETC2, GL_RGBA, GL_UNSIGNED_BYTE,
			&Config::etc2_supported },
};
// This catches a missing or surplus row but not two that are swapped, so a new format needs its
// row at the same place as in the enum.
static_assert(std::size(FORMATS) == Image::FORMAT_MAX);

// Callers have to go by `real_format`, not by the format they asked for: the image must be in that
// format before its texels fit the other fields.
RasterizerStorageGLES3::PixelFormat RasterizerStorageGLES3::_get_pixel_format(
		Image::Format p_format, VisualServer::TextureType p_type, uint32_t p_flags) const {
	const FormatRow *row = &FORMATS[p_format];
	// Blocks are flat: slices of a 3D texture can't be replaced one by one.
	if (row->support && (!(config.*row->support) || p_type == VisualServer::TEXTURE_TYPE_3D)) {
		// The parameter changes along with the row, because `real_format` and the swizzle below
		// are derived from it. A DXT5 image without S3TC support thus comes out as RGBA8,
		// uncompressed, with the plain colour swizzle.
		p_format = Image::FORMAT_RGBA8;
		row = &FORMATS[p_format];
	}
	PixelFormat format;
	format.real_format = p_format;
	format.format = row->format;
	format.type = row->type;
	format.compressed = row->support != nullptr;
	// This says that the format has an sRGB variant, not that the variant was picked; `is_srgb`
	// decides that.
	format.srgb = row->srgb_format != 0;
	// With decode control a sampler can still read the raw values, so the sRGB variant does no
	// harm. Without it the variant is taken only when conversion is asked for: RGB8 gives GL_SRGB8
	// with the flag and GL_RGB8 otherwise, and L8 stays GL_R8 in either case.
	const bool is_srgb = format.srgb && (config.srgb_decode_supported || p_flags & VisualServer::TEXTURE_FLAG_CONVERT_TO_LINEAR);
	format.internal_format = is_srgb ? row->srgb_format : row->internal_format;
	// These arrays are static because the result only points to one of them and outlives this
	// call.
	static constexpr GLint GREY[] = { GL_RED, GL_RED, GL_RED, GL_ONE };
	static constexpr GLint GREY_ALPHA[] = { GL_RED, GL_RED, GL_RED, GL_GREEN };
	static constexpr GLint COLOR[] = { GL_RED, GL_GREEN, GL_BLUE, GL_ALPHA };
	format.swizzle = COLOR;
	// Grey images are stored in the red channel, and the swizzle spreads it. An L8 texel of 128 is
	// read as 128, 128, 128 with full alpha; an LA8 texel of 200, 50 as 200, 200, 200 with alpha
	// 50.
	if (p_format == Image::FORMAT_L8) {
		format.swizzle = GREY;
	} else if (p_format == Image::FORMAT_LA8) {
		format.swizzle = GREY_ALPHA;
	}
	return format;
}
