// Pixels on their way between files, servers and scripts: a width, a height, a format, and the bytes of all levels back to back.
//
//	Ref<Image> image(memnew(Image(64, 64, false, Image::FORMAT_RGBA8)));
//	image->lock();
//	image->set_pixel(3, 5, Color(1, 0, 0));
//	image->unlock();
//
// Level 0 is the image itself; with mipmaps every smaller level down to 1 x 1 follows it. Rows run from top to bottom. Copies share
// the bytes until one of them writes. The byte array always has the size that width, height, format and mipmaps ask for.
//
// `lock` opens the pixels for `get_pixel` and `set_pixel`; locks do not nest. What would change the size of the bytes refuses a locked
// image; whatever else writes to it does so through `_write_data`, so that the lock stays on the image's own bytes.
// An image is used by one thread at a time.
//
// Files and texture compression are the business of codecs, which put their functions into the hooks at start-up.
#pragma once

#include "core/containers/pool_vector.h"
#include "core/math/color.h"
#include "core/math/rect2.h"
#include "core/object/resource.h"

class Image : public Resource {
	OBJECT_CLASS(Image, Resource);

public:
	static constexpr int MAX_WIDTH = 16384;
	static constexpr int MAX_HEIGHT = 16384;

	// The numbers and names are those of stored images. See `get_format_info` for what each one is like.
	enum Format : int32_t {
		FORMAT_L8,
		FORMAT_LA8,
		FORMAT_R8,
		FORMAT_RG8,
		FORMAT_RGB8,
		FORMAT_RGBA8,
		// 16-bit words with red in the highest bits.
		FORMAT_RGBA4444,
		FORMAT_RGBA5551,
		// Floats.
		FORMAT_RF,
		FORMAT_RGF,
		FORMAT_RGBF,
		FORMAT_RGBAF,
		// Floats of 16 bits.
		FORMAT_RH,
		FORMAT_RGH,
		FORMAT_RGBH,
		FORMAT_RGBAH,
		// 32-bit words: mantissas of 9 bits, red in the lowest, and an exponent that they share.
		FORMAT_RGBE9995,
		// Blocks for graphics cards; every format from here on is compressed.
		FORMAT_DXT1,
		FORMAT_DXT3,
		FORMAT_DXT5,
		FORMAT_RGTC_R,
		FORMAT_RGTC_RG,
		FORMAT_BPTC_RGBA,
		FORMAT_BPTC_RGBF,
		FORMAT_BPTC_RGBFU,
		FORMAT_PVRTC2,
		FORMAT_PVRTC2A,
		FORMAT_PVRTC4,
		FORMAT_PVRTC4A,
		FORMAT_ETC,
		FORMAT_ETC2_R11,
		FORMAT_ETC2_R11S,
		FORMAT_ETC2_RG11,
		FORMAT_ETC2_RG11S,
		FORMAT_ETC2_RGB8,
		FORMAT_ETC2_RGBA8,
		FORMAT_ETC2_RGB8A1,
		FORMAT_MAX,
	};

	enum Interpolation : int32_t {
		INTERPOLATE_NEAREST,
		INTERPOLATE_BILINEAR,
		INTERPOLATE_CUBIC,
		// Between the two mipmaps nearest in size.
		INTERPOLATE_TRILINEAR,
		INTERPOLATE_LANCZOS,
	};

	enum AlphaMode : int32_t {
		ALPHA_NONE,
		// Each pixel is opaque or invisible.
		ALPHA_BIT,
		ALPHA_BLEND,
	};

	enum CompressMode : int32_t {
		COMPRESS_S3TC,
		COMPRESS_PVRTC2,
		COMPRESS_PVRTC4,
		COMPRESS_ETC,
		COMPRESS_ETC2,
		COMPRESS_BPTC,
	};

	// What the pixels are, which decides what may be lost.
	enum CompressSource : int32_t {
		COMPRESS_SOURCE_GENERIC,
		COMPRESS_SOURCE_SRGB,
		COMPRESS_SOURCE_NORMAL,
		// One of several images that must come out in the same format.
		COMPRESS_SOURCE_LAYERED,
	};

	enum DetectedChannels : int {
		DETECTED_L,
		DETECTED_LA,
		DETECTED_R,
		DETECTED_RG,
		DETECTED_RGB,
		DETECTED_RGBA,
	};

	struct FormatInfo {
		const char *name;
		// A level takes its pixels, in whole blocks, times `pixel_size` bytes, shifted right by `pixel_shift`.
		uint8_t pixel_size;
		uint8_t pixel_shift;
		// Pixels on each side of a block.
		uint8_t block_size;
		// What cards make of smaller levels.
		uint8_t min_width;
		uint8_t min_height;
	};

	// The codecs' functions; null where there is no such codec. Set by codecs at start-up and never taken back.
	//
	// A loader makes an image of an encoded file's bytes, which it does not keep, or reports and gives null.
	using MemLoaderFunc = Ref<Image> (*)(const uint8_t *p_bytes, int p_size);
	static MemLoaderFunc _png_mem_loader_func;
	static MemLoaderFunc _jpg_mem_loader_func;
	static MemLoaderFunc _webp_mem_loader_func;
	static MemLoaderFunc _tga_mem_loader_func;
	static MemLoaderFunc _bmp_mem_loader_func;
	static Error (*save_png_func)(const String &p_path, const Ref<Image> &p_image);
	static PoolVector<uint8_t> (*save_png_to_buffer_func)(const Ref<Image> &p_image);
	static Error (*save_exr_func)(const String &p_path, const Ref<Image> &p_image, bool p_grayscale);
	// Compressors and their opposites change the image in place.
	static void (*_image_compress_bc_func)(Image *p_image, float p_lossy_quality, CompressSource p_source);
	static void (*_image_compress_bptc_func)(Image *p_image, float p_lossy_quality, CompressSource p_source);
	static void (*_image_compress_pvrtc2_func)(Image *p_image);
	static void (*_image_compress_pvrtc4_func)(Image *p_image);
	static void (*_image_compress_etc1_func)(Image *p_image, float p_lossy_quality);
	static void (*_image_compress_etc2_func)(Image *p_image, float p_lossy_quality, CompressSource p_source);
	static void (*_image_decompress_bc_func)(Image *p_image);
	static void (*_image_decompress_bptc_func)(Image *p_image);
	static void (*_image_decompress_pvrtc_func)(Image *p_image);
	static void (*_image_decompress_etc1_func)(Image *p_image);
	static void (*_image_decompress_etc2_func)(Image *p_image);
	// How textures and resources hold images: packed bytes with a tag of four letters. An unpacker gives null for other bytes.
	static PoolVector<uint8_t> (*lossy_packer)(const Ref<Image> &p_image, float p_quality);
	static Ref<Image> (*lossy_unpacker)(const PoolVector<uint8_t> &p_buffer);
	static PoolVector<uint8_t> (*lossless_packer)(const Ref<Image> &p_image);
	static Ref<Image> (*lossless_unpacker)(const PoolVector<uint8_t> &p_buffer);

	static void set_image_compress_bc_func(void (*p_func)(Image *p_image, float p_lossy_quality, CompressSource p_source)) {
		_image_compress_bc_func = p_func;
	}

private:
	Format format = FORMAT_L8;
	PoolVector<uint8_t> data;
	int width = 0;
	int height = 0;
	bool mipmaps = false;
	// After the data, which must outlive it.
	PoolVector<uint8_t>::Write write_lock;

	// Of a chain that ends with level `p_last`, or at 1 x 1 when that is negative.
	static int64_t _get_chain_size(int p_width, int p_height, Format p_format, int &r_levels, int p_last = -1);
	// Gives the array the size that such an image needs. Reports what is too large for any array.
	static Error _resize_data(PoolVector<uint8_t> &r_data, int p_width, int p_height, Format p_format, bool p_mipmaps = false);
	// Gives the bytes the size of an image with or without mipmaps.
	Error _make_room_for_mipmaps(bool p_mipmaps);
	// Opens the bytes for writing, and moves the lock along when they were shared and had to be copied.
	PoolVector<uint8_t>::Write _write_data();
	// Whether the pixels may be edited in place.
	static bool _can_modify(Format p_format) { return p_format < FORMAT_RGBE9995; }

	// Takes over level 0 of a new size or format, and makes its mipmaps if there were any.
	void _replace_level(int p_width, int p_height, Format p_format, const PoolVector<uint8_t> &p_data);
	void _get_level(int p_mipmap, int &r_offset, int &r_size, int &r_width, int &r_height) const;

	// The pixels that a copy of a region takes from the source to this image.
	struct Region {
		Point2i source;
		Point2i target;
		Size2i size;
	};
	Region _clip_region(const Ref<Image> &p_src, const Rect2 &p_src_rect, const Point2 &p_dest) const;
	// Both are locked.
	void _blend_pixel(const Point2i &p_to, const Image &p_src, const Point2i &p_from);

	Error _load_from_buffer(const PoolVector<uint8_t> &p_array, MemLoaderFunc p_loader);

	void _create_empty(int p_width, int p_height, bool p_use_mipmaps, Format p_format) {
		create(p_width, p_height, p_use_mipmaps, p_format);
	}
	void _create_from_data(int p_width, int p_height, bool p_use_mipmaps, Format p_format, const PoolVector<uint8_t> &p_data) {
		create(p_width, p_height, p_use_mipmaps, p_format, p_data);
	}
	void _set_data(const Dictionary &p_data);
	Dictionary _get_data() const;

protected:
	static void _bind_methods();

public:
	Image() = default;
	Image(int p_width, int p_height, bool p_use_mipmaps, Format p_format);
	Image(int p_width, int p_height, bool p_use_mipmaps, Format p_format, const PoolVector<uint8_t> &p_data);
	// From the bytes of a PNG or JPEG file. -1 for a whole PNG file whose length nobody knows.
	explicit Image(const uint8_t *p_mem_png_jpg, int p_len = -1);

	// Black and invisible.
	void create(int p_width, int p_height, bool p_use_mipmaps, Format p_format);
	// Shares the bytes. Refused when they are not as many as the image needs.
	void create(int p_width, int p_height, bool p_use_mipmaps, Format p_format, const PoolVector<uint8_t> &p_data);
	void copy_internals_from(const Ref<Image> &p_image);
	Ref<Resource> duplicate(bool p_subresources = false) const override;

	int get_width() const { return width; }
	int get_height() const { return height; }
	Vector2 get_size() const { return Vector2(width, height); }
	Format get_format() const { return format; }
	bool has_mipmaps() const { return mipmaps; }
	PoolVector<uint8_t> get_data() const { return data; }
	bool is_empty() const { return data.empty(); }
	bool is_compressed() const { return format > FORMAT_RGBE9995; }
	bool is_size_power_of_two() const;

	// Levels below level 0, and where each lies in the data.
	int get_mipmap_count() const;
	int get_mipmap_offset(int p_mipmap) const;
	void get_mipmap_offset_and_size(int p_mipmap, int &r_offset, int &r_size) const;
	void get_mipmap_offset_size_and_dimensions(int p_mipmap, int &r_offset, int &r_size, int &r_width, int &r_height) const;

	static const FormatInfo &get_format_info(Format p_format);
	static String get_format_name(Format p_format);
	static int get_format_pixel_size(Format p_format) { return get_format_info(p_format).pixel_size; }
	static int get_format_pixel_shift(Format p_format) { return get_format_info(p_format).pixel_shift; }
	static int get_format_block_size(Format p_format) { return get_format_info(p_format).block_size; }
	static void get_format_min_level_size(Format p_format, int &r_width, int &r_height);
	// The largest int stands for all that is larger.
	static int get_image_data_size(int p_width, int p_height, Format p_format, bool p_mipmaps = false);
	static int get_image_mipmap_offset(int p_width, int p_height, Format p_format, int p_mipmap);
	static int get_image_full_mipmap_count(int p_width, int p_height, Format p_format);

	// Pixels of level 0, between `lock` and `unlock`.
	void lock();
	void unlock() { write_lock.release(); }
	Color get_pixel(int p_x, int p_y) const;
	Color get_pixelv(const Point2 &p_src) const;
	void set_pixel(int p_x, int p_y, const Color &p_color);
	void set_pixelv(const Point2 &p_dst, const Color &p_color);

	// Colours.
	void convert(Format p_new_format);
	AlphaMode detect_alpha() const;
	bool is_invisible() const;
	DetectedChannels get_detected_channels();
	// Gives invisible pixels the colour of the nearest visible one, so that filtering does not darken edges.
	void fix_alpha_edges();
	void premultiply_alpha();
	void srgb_to_linear();
	Ref<Image> rgbe_to_srgb();
	// Keeps the two components that matter, in the channels that compression keeps apart.
	void normalmap_to_xy();
	void bumpmap_to_normalmap(float p_bump_scale = 1);

	// Sizes.
	void resize(int p_width, int p_height, Interpolation p_interpolation = INTERPOLATE_BILINEAR);
	void resize_to_po2(bool p_square = false, Interpolation p_interpolation = INTERPOLATE_BILINEAR);
	void shrink_x2();
	// Doubles the size the way that suits pixel art.
	void expand_x2_hq2x();
	// Normals become vectors of length 1 again with `p_renormalize`.
	Error generate_mipmaps(bool p_renormalize = false);
	void clear_mipmaps();

	// Regions. Copies and blends write level 0 only and leave the mipmaps as they were.
	void crop(int p_width, int p_height) { crop_from_point(0, 0, p_width, p_height); }
	void crop_from_point(int64_t p_x, int64_t p_y, int64_t p_width, int64_t p_height);
	void flip_x();
	void flip_y();
	void fill(const Color &p_color);
	void blit_rect(const Ref<Image> &p_src, const Rect2 &p_src_rect, const Point2 &p_dest);
	// Takes the pixels where the mask is not quite invisible.
	void blit_rect_mask(const Ref<Image> &p_src, const Ref<Image> &p_mask, const Rect2 &p_src_rect, const Point2 &p_dest);
	void blend_rect(const Ref<Image> &p_src, const Rect2 &p_src_rect, const Point2 &p_dest);
	void blend_rect_mask(const Ref<Image> &p_src, const Ref<Image> &p_mask, const Rect2 &p_src_rect, const Point2 &p_dest);
	Ref<Image> get_rect(const Rect2 &p_area) const;
	// Around all pixels that are not invisible.
	Rect2 get_used_rect() const;

	// Files and compression, as far as there are codecs; ERR_UNAVAILABLE where there is none.
	Error load(const String &p_path);
	Error load_png_from_buffer(const PoolVector<uint8_t> &p_array);
	Error load_jpg_from_buffer(const PoolVector<uint8_t> &p_array);
	Error load_webp_from_buffer(const PoolVector<uint8_t> &p_array);
	Error load_tga_from_buffer(const PoolVector<uint8_t> &p_array);
	Error load_bmp_from_buffer(const PoolVector<uint8_t> &p_array);
	Error save_png(const String &p_path) const;
	PoolVector<uint8_t> save_png_to_buffer() const;
	Error save_exr(const String &p_path, bool p_grayscale) const;
	Error compress(CompressMode p_mode, CompressSource p_source, float p_lossy_quality);
	Error decompress();
};
