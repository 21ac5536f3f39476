#include "servers/visual/rasterizer/rasterizer_storage_memory.h"
#include "servers/visual/rasterizer/storage_accessors.h"

#include <cstring>

static constexpr int MAX_TEXTURE_SIZE = 16384;

RID RasterizerStorageMemory::texture_create() { return texture_owner.make_rid(memnew(Texture)); }

void RasterizerStorageMemory::texture_allocate(const RID &p_texture, int p_width, int p_height, int p_depth_3d, Image::Format p_format,
		VisualServer::TextureType p_type, uint32_t p_flags) {
	Texture *texture = texture_owner.getornull(p_texture);
	FAIL_IF(!texture);
	int layers = 1;
	if (p_type == VisualServer::TEXTURE_TYPE_CUBEMAP) {
		layers = 6;
	} else if (p_type != VisualServer::TEXTURE_TYPE_2D) {
		FAIL_IF(p_depth_3d < 1 || p_depth_3d > MAX_TEXTURE_SIZE);
		layers = p_depth_3d;
	}
	texture->type = p_type;
	texture->format = p_format;
	texture->flags = p_flags & VisualServer::TEXTURE_FLAG_USED_FOR_STREAMING ? p_flags & ~VisualServer::TEXTURE_FLAG_MIPMAPS : p_flags;
	texture->width = texture->alloc_width = p_width;
	texture->height = texture->alloc_height = p_height;
	texture->depth = p_depth_3d;
	texture->images.clear();
	texture->images.resize(layers);
}

RasterizerStorageMemory::Texture *RasterizerStorageMemory::_find_allocated(const RID &p_texture) const {
	Texture *texture = texture_owner.getornull(p_texture);
	FAIL_IF_V(!texture, nullptr);
	FAIL_IF_V(texture->images.empty(), nullptr);
	return texture;
}

void RasterizerStorageMemory::texture_set_data(const RID &p_texture, const Ref<Image> &p_image, int p_layer) {
	Texture *texture = _find_allocated(p_texture);
	if (!texture) {
		return;
	}
	FAIL_IF(p_image.is_null());
	FAIL_IF(texture->format != p_image->get_format());
	FAIL_INDEX(p_layer, texture->images.size());
	// A copy: the caller may go on painting in its image. The pixels are shared until one of them changes.
	Ref<Image> copy(memnew(Image));
	copy->copy_internals_from(p_image);
	texture->images.set(p_layer, copy);
}

void RasterizerStorageMemory::texture_set_data_partial(const RID &p_texture, const Ref<Image> &p_image, int src_x, int src_y, int src_w,
		int src_h, int dst_x, int dst_y, int p_dst_mip, int p_layer) {
	Texture *texture = _find_allocated(p_texture);
	if (!texture) {
		return;
	}
	FAIL_IF(texture->is_render_target);
	FAIL_IF(p_image.is_null());
	FAIL_IF(texture->format != p_image->get_format());
	FAIL_INDEX(p_layer, texture->images.size());
	FAIL_IF(src_w <= 0 || src_h <= 0);
	FAIL_IF(src_x < 0 || src_y < 0 || src_x > p_image->get_width() - src_w || src_y > p_image->get_height() - src_h);

	Ref<Image> image = texture->images[p_layer];
	if (image.is_null()) {
		image = Ref<Image>(memnew(Image(texture->alloc_width, texture->alloc_height, false, texture->format)));
	}
	FAIL_INDEX(p_dst_mip, image->get_mipmap_count() + 1);
	int offset = 0, size = 0, width = 0, height = 0;
	image->get_mipmap_offset_size_and_dimensions(p_dst_mip, offset, size, width, height);
	FAIL_IF(dst_x < 0 || dst_y < 0 || dst_x > width - src_w || dst_y > height - src_h);

	// Compressed formats go block by block.
	const Image::FormatInfo &info = Image::get_format_info(texture->format);
	const int block = info.block_size;
	FAIL_IF(src_x % block || src_y % block || dst_x % block || dst_y % block);
	const int block_bytes = block * block * info.pixel_size >> info.pixel_shift;
	const auto count_blocks = [block](int p_pixels) { return (p_pixels + block - 1) / block; };
	PoolVector<uint8_t> data = image->get_data();
	{
		const PoolVector<uint8_t> source = p_image->get_data();
		const PoolVector<uint8_t>::Read read = source.read();
		const PoolVector<uint8_t>::Write write = data.write();
		for (int row = 0; row < count_blocks(src_h); ++row) {
			const int from = (src_y / block + row) * count_blocks(p_image->get_width()) + src_x / block;
			const int to = (dst_y / block + row) * count_blocks(width) + dst_x / block;
			memcpy(write.ptr() + offset + to * block_bytes, read.ptr() + from * block_bytes, count_blocks(src_w) * block_bytes);
		}
	}
	texture->images.set(
			p_layer, Ref<Image>(memnew(Image(image->get_width(), image->get_height(), image->has_mipmaps(), texture->format, data))));
}

Ref<Image> RasterizerStorageMemory::texture_get_data(const RID &p_texture, int p_layer) const {
	const Texture *texture = _find_allocated(p_texture);
	if (!texture) {
		return Ref<Image>();
	}
	FAIL_INDEX_V(p_layer, texture->images.size(), Ref<Image>());
	const Ref<Image> &image = texture->images[p_layer];
	if (texture->is_render_target) {
		return Ref<Image>(memnew(Image(texture->alloc_width, texture->alloc_height, false, texture->format)));
	}
	FAIL_IF_V(image.is_null(), Ref<Image>());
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
	FAIL_IF(p_width <= 0 || p_width > MAX_TEXTURE_SIZE);
	FAIL_IF(p_height <= 0 || p_height > MAX_TEXTURE_SIZE);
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
		const Texture *texture = texture_owner.getornull(rid);
		VisualServer::TextureInfo info;
		info.texture = rid;
		info.width = texture->width;
		info.height = texture->height;
		info.depth = texture->depth;
		info.format = texture->format;
		info.path = texture->path;
		for (const Ref<Image> &image : texture->images) {
			info.bytes += image.is_valid() ? image->get_data().size() : 0;
		}
		r_info->push_back(info);
	}
}

Size2 RasterizerStorageMemory::texture_size_with_proxy(const RID &p_texture) const {
	const Texture *texture = texture_owner.getornull(p_texture);
	FAIL_IF_V(!texture, Size2());
	if (texture->proxy.is_valid() && texture_owner.owns(texture->proxy)) {
		texture = texture_owner.getornull(texture->proxy);
	}
	return Size2(texture->width, texture->height);
}

RID RasterizerStorageMemory::render_target_create() {
	RenderTarget *render_target = memnew(RenderTarget);
	render_target->texture = texture_create();
	texture_owner.getornull(render_target->texture)->is_render_target = true;
	return render_target_owner.make_rid(render_target);
}

void RasterizerStorageMemory::render_target_set_size(const RID &p_render_target, int p_width, int p_height) {
	const RenderTarget *rt = render_target_owner.getornull(p_render_target);
	FAIL_IF(!rt);
	texture_allocate(rt->texture, MAX(p_width, 0), MAX(p_height, 0), 0, Image::FORMAT_RGBA8, VisualServer::TEXTURE_TYPE_2D, 0);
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
STORAGE_SETTER(texture_set_force_redraw_if_visible, bool, texture, redraw_if_visible, )
