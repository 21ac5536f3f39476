// A renderer's storage that keeps pictures in memory, for those who only want them back.
#pragma once

#include "core/vector.h"
#include "servers/visual/rasterizer/rasterizer_storage.h"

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
		// Shows a render target: it goes with that, and is black.
		bool is_render_target = false;
	};
	RID_Owner<Texture> texture_owner;

	struct Skeleton : RID_Data {
		bool use_2d = false;
		int size = 0;
		// Rows of 256 texels with four numbers each, as shaders read them. A bone takes a texel of each of two rows in 2D and of three in
		// 3D, which are the rows of its matrix; the next 256 bones come behind them.
		Vector<float> texture_data;
		// Where it is in its canvas.
		Transform2D base_transform_2d;

		int get_row_count() const { return use_2d ? 2 : 3; }
		int get_offset(int p_bone) const { return ((p_bone / 256) * 256 * get_row_count() + p_bone % 256) * 4; }
	};
	RID_Owner<Skeleton> skeleton_owner;

	struct RenderTarget : RID_Data {
		RID texture;
	};
	RID_Owner<RenderTarget> render_target_owner;

	// What nothing is ever read from: it only has to exist.
	RID_Owner<RID_Data> handle_owner;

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
	Size2 texture_size_with_proxy(const RID &p_texture) const override;
	void texture_debug_usage(List<VisualServer::TextureInfo> *r_info) override;

	RID skeleton_create() override { return skeleton_owner.make_rid(memnew(Skeleton)); }
	void skeleton_allocate(const RID &p_skeleton, int p_bones, bool p_is_2d_skeleton) override;
	int skeleton_get_bone_count(const RID &p_skeleton) const override;
	void skeleton_bone_set_transform(const RID &p_skeleton, int p_bone, const Transform &p_transform) override;
	Transform skeleton_bone_get_transform(const RID &p_skeleton, int p_bone) const override;
	void skeleton_bone_set_transform_2d(const RID &p_skeleton, int p_bone, const Transform2D &p_transform) override;
	Transform2D skeleton_bone_get_transform_2d(const RID &p_skeleton, int p_bone) const override;
	void skeleton_set_base_transform_2d(const RID &p_skeleton, const Transform2D &p_base_transform) override;
	Transform2D skeleton_get_base_transform_2d(const RID &p_skeleton) const override;

	RID render_target_create() override;
	void render_target_set_size(const RID &p_render_target, int p_width, int p_height) override;
	RID render_target_get_texture(const RID &p_render_target) const override;
	RID canvas_light_shadow_buffer_create(int p_size) override { return handle_owner.make_rid(memnew(RID_Data)); }
	RID canvas_light_occluder_create() override { return handle_owner.make_rid(memnew(RID_Data)); }

	bool free(const RID &p_rid) override;
	~RasterizerStorageMemory() override;
};
