// A renderer's storage that keeps pictures in memory, for those who only want them back.
#pragma once

#include "core/vector.h"
#include "servers/visual/rasterizer.h"

class RasterizerStorageMemory : public RasterizerStorage {
	struct Texture : RID_Data {
		VisualServer::TextureType type = VisualServer::TEXTURE_TYPE_2D;
		Image::Format format = Image::FORMAT_L8;
		uint32_t flags = 0;
		// What it says, which may differ from its images.
		int width = 0;
		int height = 0;
		int depth = 0;
		// One for each side or layer; empty until the texture is allocated.
		Vector<Ref<Image>> images;
		RID proxy;
		String path;
	};
	RID_Owner<Texture> texture_owner;

	// Null with a report for a texture that can't be given an image.
	Texture *_find_allocated(const RID &p_texture) const;

public:
	RID texture_create() override { return texture_owner.make_rid(memnew(Texture)); }
	void texture_allocate(const RID &p_texture, int p_width, int p_height, int p_depth_3d, Image::Format p_format,
			VisualServer::TextureType p_type, uint32_t p_flags) override;
	void texture_set_data(const RID &p_texture, const Ref<Image> &p_image, int p_layer) override;
	Ref<Image> texture_get_data(const RID &p_texture, int p_layer) const override;
	void texture_set_flags(const RID &p_texture, uint32_t p_flags) override;
	uint32_t texture_get_flags(const RID &p_texture) const override;
	Image::Format texture_get_format(const RID &p_texture) const override;
	VisualServer::TextureType texture_get_type(const RID &p_texture) const override;
	uint32_t texture_get_width(const RID &p_texture) const override;
	uint32_t texture_get_height(const RID &p_texture) const override;
	uint32_t texture_get_depth(const RID &p_texture) const override;
	void texture_set_size_override(const RID &p_texture, int p_width, int p_height, int p_depth) override;
	void texture_set_path(const RID &p_texture, const String &p_path) override;
	String texture_get_path(const RID &p_texture) const override;
	void texture_set_proxy(const RID &p_texture, const RID &p_proxy) override;
	void texture_debug_usage(List<VisualServer::TextureInfo> *r_info) override;
	bool free(const RID &p_rid) override;
	~RasterizerStorageMemory() override;
};
