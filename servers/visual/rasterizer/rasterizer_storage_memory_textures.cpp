/*
 * Keeps textures as images in memory, so that what was uploaded can be read back, and gives render
 * targets a texture of their own. texture_allocate sets format, type and number of layers and
 * makes the texture active; before that, uploads and downloads are refused. A whole upload
 * replaces the image of a layer, while a partial one is cut out of its source and then pasted into
 * the layer, block by block. The size is held twice: width and height are what callers are told,
 * alloc_width and alloc_height follow the images.
 */
#include "servers/visual/rasterizer/rasterizer_storage_memory.h"
#include "servers/visual/rasterizer/storage_accessors.h"

#include <cstring>

static constexpr int MAX_TEXTURE_SIZE = 16384;

RID RasterizerStorageMemory::texture_create() { return texture_owner.make_rid(memnew(Texture)); }

void RasterizerStorageMemory::texture_allocate(const RID &p_texture, int p_width, int p_height, int p_depth_3d, Image::Format p_format,
		VisualServer::TextureType p_type, uint32_t p_flags) {
	Texture *texture = texture_owner.getornull(p_texture);
	FAIL_IF(!texture);
	// The texture of a render target gets its size and format from render_target_set_size alone.
	FAIL_IF(texture->render_target);
	FAIL_INDEX(p_format, Image::FORMAT_MAX);
	FAIL_INDEX(p_type, VisualServer::TEXTURE_TYPE_3D + 1);
	FAIL_IF(p_width < 0 || p_width > MAX_TEXTURE_SIZE || p_height < 0 || p_height > MAX_TEXTURE_SIZE);
	int layers = 1;
	switch (p_type) {
		case VisualServer::TEXTURE_TYPE_2D: break;
		// No images at all, so any layer index is out of range for texture_get_data.
		case VisualServer::TEXTURE_TYPE_EXTERNAL: layers = 0; break;
		case VisualServer::TEXTURE_TYPE_CUBEMAP: layers = 6; break;
		default: {
			// Here the depth is the number of layers, so it has to be in range. This is checked
			// before the first field changes: a refused call leaves the texture as it was.
			FAIL_IF(p_depth_3d < 1 || p_depth_3d > MAX_TEXTURE_SIZE);
			layers = p_depth_3d;
			break;
		}
	}
	texture->type = p_type;
	texture->format = p_format;
	// Streaming rules out mipmaps: with both flags given, the one for mipmaps is dropped and the
	// others stay.
	texture->flags = p_flags & VisualServer::TEXTURE_FLAG_USED_FOR_STREAMING ? p_flags & ~VisualServer::TEXTURE_FLAG_MIPMAPS : p_flags;
	texture->width = texture->alloc_width = p_width;
	texture->height = texture->alloc_height = p_height;
	texture->depth = texture->alloc_depth = p_depth_3d;
	texture->mipmaps = 1;
	texture->active = true;
	texture->images.clear();
	// Cleared first, so that no image of an earlier allocation lives on. The new entries are null
	// until something is uploaded.
	texture->images.resize(layers);
	_allocate_texture(texture);
}

void RasterizerStorageMemory::texture_set_data(const RID &p_texture, const Ref<Image> &p_image, int p_layer) {
	Texture *texture = texture_owner.getornull(p_texture);
	FAIL_IF(!texture);
	FAIL_IF(!texture->active);
	FAIL_IF(texture->render_target);
	FAIL_IF(p_image.is_null());
	// Nothing is converted: an image of another format is refused. Its size, however, may differ
	// from the allocated one.
	FAIL_IF(texture->format != p_image->get_format());
	FAIL_IF(texture->type == VisualServer::TEXTURE_TYPE_EXTERNAL);
	FAIL_INDEX(p_layer, texture->images.size());
	FAIL_IF(p_image->is_empty());
	_upload_image(texture, p_image, p_layer);
}

void RasterizerStorageMemory::_upload_image(Texture *p_texture, const Ref<Image> &p_image, int p_layer) {
	// A copy: the caller may go on painting in its image. The pixels are shared until one of them changes.
	Ref<Image> copy(memnew(Image));
	copy->copy_internals_from(p_image);
	p_texture->images.set(p_layer, copy);
	// The stored size follows the image, the told one doesn't: a texture allocated with 64x64 and
	// given a 32x32 image has an alloc_width of 32, but texture_get_width still says 64.
	p_texture->alloc_width = p_image->get_width();
	p_texture->alloc_height = p_image->get_height();
	// The image doesn't count its base level as a mipmap, the texture does: 3 smaller levels make
	// 4.
	p_texture->mipmaps = p_image->get_mipmap_count() + 1;
	// Reckoned as if all layers were like this one: the first side of 4096 bytes already makes a
	// cube map count 6 * 4096 = 24576.
	p_texture->total_data_size.set(&info.texture_mem, uint64_t(p_image->get_data().size()) * p_texture->images.size());
}

// Compressed formats go block by block.
struct Blocks {
	// The order of the fields matters, since they are initialized in it: size is taken from info,
	// and bytes from both.
	const Image::FormatInfo &info;
	int size;
	int bytes;

	// Multiplied before the shift, so that pixels of less than a byte come out right: with blocks
	// of 4, a pixel size of 1 and a shift of 1, a block has 16 >> 1 = 8 bytes. A block size of 1
	// makes each pixel a block of its own.
	explicit Blocks(Image::Format p_format) :
			info(Image::get_format_info(p_format)), size(info.block_size), bytes(size * size * info.pixel_size >> info.pixel_shift) {}
	// Rounds up, as a block that is cut off still takes its full room: 10 pixels in blocks of 4
	// are (10 + 3) / 4 = 3 blocks.
	int count(int p_pixels) const { return (p_pixels + size - 1) / size; }
};

static void _copy_rows(
		const Blocks &p_blocks, const uint8_t *p_from, int p_from_width, uint8_t *r_to, int p_to_width, int p_width, int p_height) {
	// One pass for each row of blocks, not of pixels: 8x8 pixels in blocks of 4 take two copies of
	// two blocks each. The widths of source and target only tell how far apart their rows are.
	// Both pointers must stand on the first block already, and the callers have checked that the
	// part fits.
	for (int row = 0; row < p_blocks.count(p_height); ++row) {
		memcpy(r_to + row * p_blocks.count(p_to_width) * p_blocks.bytes, p_from + row * p_blocks.count(p_from_width) * p_blocks.bytes,
				p_blocks.count(p_width) * p_blocks.bytes);
	}
}

void RasterizerStorageMemory::texture_set_data_partial(const RID &p_texture, const Ref<Image> &p_image, int src_x, int src_y, int src_w,
		int src_h, int dst_x, int dst_y, int p_dst_mip, int p_layer) {
	Texture *texture = texture_owner.getornull(p_texture);
	FAIL_IF(!texture);
	FAIL_IF(!texture->active);
	FAIL_IF(texture->render_target);
	FAIL_IF(p_image.is_null());
	FAIL_IF(texture->format != p_image->get_format());
	// Has to come before the next check, which subtracts the size from the image's. Subtracting
	// there, rather than adding to src_x, keeps large positions from overflowing.
	FAIL_IF(src_w <= 0 || src_h <= 0);
	FAIL_IF(src_x < 0 || src_y < 0 || src_x > p_image->get_width() - src_w || src_y > p_image->get_height() - src_h);
	// The mipmap count and the stored size come from the last whole upload, maybe to another
	// layer. That is why _upload_part checks again against the layer's own image.
	FAIL_IF(p_dst_mip < 0 || p_dst_mip >= texture->mipmaps);
	// Sides halve with each level but never vanish: 16x4 at mipmap 3 is 2x1.
	const int width = MAX(texture->alloc_width >> p_dst_mip, 1);
	const int height = MAX(texture->alloc_height >> p_dst_mip, 1);
	FAIL_IF(dst_x < 0 || dst_y < 0 || dst_x > width - src_w || dst_y > height - src_h);
	FAIL_IF(texture->type == VisualServer::TEXTURE_TYPE_EXTERNAL);
	FAIL_INDEX(p_layer, texture->images.size());
	const Blocks blocks(texture->format);
	// Blocks are copied whole and never taken apart, so both corners have to lie on a block's
	// border.
	FAIL_IF(src_x % blocks.size || src_y % blocks.size || dst_x % blocks.size || dst_y % blocks.size);
	// A size that ends within a block is allowed only where the level ends, too. With blocks of 4
	// and a level 10 wide, a width of 6 fits at 4, since 4 + 6 = 10, but not at 0, where it would
	// overwrite half of a block that goes on.
	FAIL_IF((src_w % blocks.size && dst_x + src_w != width) || (src_h % blocks.size && dst_y + src_h != height));

	PoolVector<uint8_t> pixels;
	FAIL_IF(pixels.resize(Image::get_image_data_size(src_w, src_h, texture->format)) != OK);
	{
		const PoolVector<uint8_t> source = p_image->get_data();
		const PoolVector<uint8_t>::Read read = source.read();
		// The number of the first block, counted row by row: (8, 4) in an image 16 wide with
		// blocks of 4 is 1 * 4 + 2 = 6. No mipmap offset is added, so the pixels come from the
		// base level.
		const int first = src_y / blocks.size * blocks.count(p_image->get_width()) + src_x / blocks.size;
		_copy_rows(blocks, read.ptr() + first * blocks.bytes, p_image->get_width(), pixels.write().ptr(), src_w, src_w, src_h);
	}
	const Ref<Image> part(memnew(Image(src_w, src_h, false, texture->format, pixels)));
	_upload_part(texture, part, dst_x, dst_y, p_dst_mip, p_layer);
}

void RasterizerStorageMemory::_upload_part(Texture *p_texture, const Ref<Image> &p_part, int p_x, int p_y, int p_mipmap, int p_layer) {
	Ref<Image> image = p_texture->images[p_layer];
	// A layer without an upload gets an image of the stored size first, so that the part has
	// something to lie in.
	if (image.is_null()) {
		image = Ref<Image>(memnew(Image(p_texture->alloc_width, p_texture->alloc_height, p_texture->mipmaps > 1, p_texture->format)));
	}
	// The layers need not be of one size.
	FAIL_INDEX(p_mipmap, image->get_mipmap_count() + 1);
	int offset = 0, size = 0, width = 0, height = 0;
	image->get_mipmap_offset_size_and_dimensions(p_mipmap, offset, size, width, height);
	FAIL_IF(p_x + p_part->get_width() > width || p_y + p_part->get_height() > height);
	// Noted now, because the image is let go before the new one is built.
	const int image_width = image->get_width();
	const int image_height = image->get_height();
	const bool has_mipmaps = image->has_mipmaps();
	PoolVector<uint8_t> data = image->get_data();
	// The pixels are copied only if somebody else has them, too.
	image.unref();
	// From here on the layer is null until the new image is set at the end, so no return may come
	// in between.
	p_texture->images.set(p_layer, Ref<Image>());
	{
		const Blocks blocks(p_texture->format);
		const PoolVector<uint8_t> source = p_part->get_data();
		const PoolVector<uint8_t>::Read read = source.read();
		const PoolVector<uint8_t>::Write write = data.write();
		// Counted within the mipmap, whose own width sets the length of a row; the offset in bytes
		// then leads to where that mipmap begins.
		const int first = p_y / blocks.size * blocks.count(width) + p_x / blocks.size;
		_copy_rows(blocks, read.ptr(), p_part->get_width(), write.ptr() + offset + first * blocks.bytes, width, p_part->get_width(),
				p_part->get_height());
	}
	// Built around the changed bytes with the old size and mipmaps. The other levels keep their
	// pixels: they aren't made anew from the changed one.
	p_texture->images.set(p_layer, Ref<Image>(memnew(Image(image_width, image_height, has_mipmaps, p_texture->format, data))));
}

Ref<Image> RasterizerStorageMemory::texture_get_data(const RID &p_texture, int p_layer) const {
	Texture *texture = texture_owner.getornull(p_texture);
	FAIL_IF_V(!texture, Ref<Image>());
	FAIL_IF_V(!texture->active, Ref<Image>());
	// A render target has no images, so there is no layer to check.
	if (!texture->render_target) {
		FAIL_INDEX_V(p_layer, texture->images.size(), Ref<Image>());
	}
	return const_cast<RasterizerStorageMemory *>(this)->_download_image(texture, p_layer);
}

Ref<Image> RasterizerStorageMemory::_download_image(Texture *p_texture, int p_layer) {
	if (p_texture->render_target) {
		// Made afresh for each call, with the size last set and without mipmaps.
		return Ref<Image>(memnew(Image(p_texture->alloc_width, p_texture->alloc_height, false, p_texture->format)));
	}
	const Ref<Image> &image = p_texture->images[p_layer];
	// The layer exists, but nothing was uploaded to it yet.
	FAIL_IF_V(image.is_null(), Ref<Image>());
	// A copy again, so that what the caller does to it doesn't reach the texture.
	Ref<Image> copy(memnew(Image));
	copy->copy_internals_from(image);
	return copy;
}

void RasterizerStorageMemory::texture_set_flags(const RID &p_texture, uint32_t p_flags) {
	Texture *texture = texture_owner.getornull(p_texture);
	FAIL_IF(!texture);
	texture->flags = p_flags;
}

uint32_t RasterizerStorageMemory::texture_get_flags(const RID &p_texture) const {
	const Texture *texture = texture_owner.getornull(p_texture);
	FAIL_IF_V(!texture, 0);
	return texture->flags;
}

Image::Format RasterizerStorageMemory::texture_get_format(const RID &p_texture) const {
	const Texture *texture = texture_owner.getornull(p_texture);
	// Also a real format, so the value alone doesn't tell that the texture is unknown.
	FAIL_IF_V(!texture, Image::FORMAT_L8);
	return texture->format;
}

VisualServer::TextureType RasterizerStorageMemory::texture_get_type(const RID &p_texture) const {
	const Texture *texture = texture_owner.getornull(p_texture);
	FAIL_IF_V(!texture, VisualServer::TEXTURE_TYPE_2D);
	return texture->type;
}

uint32_t RasterizerStorageMemory::texture_get_width(const RID &p_texture) const {
	const Texture *texture = texture_owner.getornull(p_texture);
	FAIL_IF_V(!texture, 0);
	return texture->width;
}

uint32_t RasterizerStorageMemory::texture_get_height(const RID &p_texture) const {
	const Texture *texture = texture_owner.getornull(p_texture);
	FAIL_IF_V(!texture, 0);
	return texture->height;
}

uint32_t RasterizerStorageMemory::texture_get_depth(const RID &p_texture) const {
	const Texture *texture = texture_owner.getornull(p_texture);
	FAIL_IF_V(!texture, 0);
	return texture->depth;
}

void RasterizerStorageMemory::texture_set_size_override(const RID &p_texture, int p_width, int p_height, int p_depth) {
	Texture *texture = texture_owner.getornull(p_texture);
	FAIL_IF(!texture);
	FAIL_IF(texture->render_target);
	FAIL_IF(p_width <= 0 || p_width > MAX_TEXTURE_SIZE);
	FAIL_IF(p_height <= 0 || p_height > MAX_TEXTURE_SIZE);
	// Changes what is told and nothing else: images and stored size stay, and partial uploads
	// still go by the stored size.
	texture->width = p_width;
	texture->height = p_height;
}

void RasterizerStorageMemory::texture_set_path(const RID &p_texture, const String &p_path) {
	Texture *texture = texture_owner.getornull(p_texture);
	FAIL_IF(!texture);
	texture->path = p_path;
}

String RasterizerStorageMemory::texture_get_path(const RID &p_texture) const {
	const Texture *texture = texture_owner.getornull(p_texture);
	FAIL_IF_V(!texture, String());
	return texture->path;
}

void RasterizerStorageMemory::texture_set_proxy(const RID &p_texture, const RID &p_proxy) {
	Texture *texture = texture_owner.getornull(p_texture);
	FAIL_IF(!texture);
	// Taken away first: an invalid RID thus removes the proxy, and a refused one leaves the
	// texture without any.
	texture->proxy = RID();
	if (p_proxy.is_valid()) {
		const Texture *proxy = texture_owner.getornull(p_proxy);
		FAIL_IF(!proxy);
		FAIL_IF(proxy == texture);
		texture->proxy = p_proxy;
	}
}

void RasterizerStorageMemory::texture_debug_usage(List<VisualServer::TextureInfo> *r_info) {
	List<RID> textures;
	texture_owner.get_owned_list(&textures);
	for (const RID &rid : textures) {
		// Needs no check for null, as the RID has just come from the owner's own list.
		const Texture *texture = texture_owner.getornull(rid);
		VisualServer::TextureInfo usage;
		usage.texture = rid;
		// The stored size, not the told one, since this is about memory.
		usage.width = texture->alloc_width;
		usage.height = texture->alloc_height;
		usage.depth = texture->alloc_depth;
		usage.format = texture->format;
		usage.bytes = texture->total_data_size;
		usage.path = texture->path;
		r_info->push_back(usage);
	}
}

Size2 RasterizerStorageMemory::texture_size_with_proxy(const RID &p_texture) const {
	const Texture *texture = texture_owner.getornull(p_texture);
	FAIL_IF_V(!texture, Size2());
	// The proxy may have been freed since it was set; then the texture's own size counts. Only one
	// step is taken: a proxy of the proxy isn't asked.
	if (texture->proxy.is_valid() && texture_owner.owns(texture->proxy)) {
		texture = texture_owner.getornull(texture->proxy);
	}
	return Size2(texture->width, texture->height);
}

RID RasterizerStorageMemory::render_target_create() {
	RenderTarget *render_target = memnew(RenderTarget);
	render_target->texture = texture_create();
	// The two know each other: the target holds the texture's RID, and the texture points back.
	// That pointer is what makes allocation, uploads and size overrides refuse it.
	texture_owner.getornull(render_target->texture)->render_target = render_target;
	return render_target_owner.make_rid(render_target);
}

// Nothing draws here, so the picture is black.
void RasterizerStorageMemory::render_target_set_size(const RID &p_render_target, int p_width, int p_height) {
	const RenderTarget *rt = render_target_owner.getornull(p_render_target);
	FAIL_IF(!rt);
	Texture *texture = texture_owner.getornull(rt->texture);
	// Told and stored size are set together here. Negative sizes become 0, and a side of 0 makes
	// the texture inactive: after 640 by -1, texture_get_data returns null.
	texture->width = texture->alloc_width = MAX(p_width, 0);
	texture->height = texture->alloc_height = MAX(p_height, 0);
	texture->format = Image::FORMAT_RGBA8;
	texture->active = texture->width > 0 && texture->height > 0;
}

RID RasterizerStorageMemory::render_target_get_texture(const RID &p_render_target) const {
	const RenderTarget *rt = render_target_owner.getornull(p_render_target);
	FAIL_IF_V(!rt, RID());
	return rt->texture;
}

// Nothing is drawn with them here.
uint32_t RasterizerStorageMemory::texture_get_texid(const RID &p_texture) const { return 0; }
void RasterizerStorageMemory::texture_bind(const RID &p_texture, uint32_t p_number) {}
void RasterizerStorageMemory::texture_set_shrink_all_x2_on_set_data(bool p_shrink) {}
void RasterizerStorageMemory::textures_keep_original(bool p_enable) {}
void RasterizerStorageMemory::texture_set_detect_3d_callback(
		const RID &p_texture, VisualServer::TextureDetectCallback p_callback, void *p_userdata) {}
void RasterizerStorageMemory::texture_set_detect_srgb_callback(
		const RID &p_texture, VisualServer::TextureDetectCallback p_callback, void *p_userdata) {}
void RasterizerStorageMemory::texture_set_detect_normal_callback(
		const RID &p_texture, VisualServer::TextureDetectCallback p_callback, void *p_userdata) {}
// The last argument is empty because nothing has to follow the change.
STORAGE_SETTER(texture_set_force_redraw_if_visible, bool, texture, redraw_if_visible, )
