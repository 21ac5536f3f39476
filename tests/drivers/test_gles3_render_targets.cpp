/*
 * Checks what the GLES3 storage builds for render targets: their pictures, effect buffers and mip
 * maps, and what becomes of them when settings, sizes or textures from outside change. The fixture
 * holds one target and its record, which tests resize again and again instead of making new ones.
 * Shadow buffers and occluders for 2D light are tested at the end.
 */
#include "tests/gles_storage.h"

using RenderTarget = RasterizerStorageGLES3::RenderTarget;

class GLES3RenderTargets : public GLES3Storage {
protected:
	const RID rid = storage.render_target_create();
	RenderTarget *const rt = storage.get_render_target(rid);

	// Gives the bytes of the first pixel as stored: four for RGBA8, eight for RGBAH.
	std::vector<int> read_pixel() {
		const Ref<Image> image = storage.texture_get_data(storage.render_target_get_texture(rid));
		const PoolVector<uint8_t> data = image->get_data();
		std::vector<int> pixel;
		for (int i = 0; i < Image::get_format_pixel_size(image->get_format()); ++i) {
			pixel.push_back(data.get(i));
		}
		return pixel;
	}
};

// Every combination of what viewports can ask for.
TEST_F(GLES3RenderTargets, are_whole_with_all_settings) {
	for (int flags = 0; flags < 32; ++flags) {
		for (const int msaa : { 0, 2 }) {
			const RasterizerStorage::RenderTargetFlags FLAGS[] = { RasterizerStorage::RENDER_TARGET_TRANSPARENT,
				RasterizerStorage::RENDER_TARGET_NO_3D_EFFECTS, RasterizerStorage::RENDER_TARGET_NO_3D,
				RasterizerStorage::RENDER_TARGET_NO_SAMPLING, RasterizerStorage::RENDER_TARGET_HDR };
			// Without a size the target can take four of the flags and the msaa first.
			// Transparency follows after the size, so it alone changes on a target that has a
			// picture.
			storage.render_target_set_size(rid, 0, 0);
			for (int i = 1; i < 5; ++i) {
				storage.render_target_set_flag(rid, FLAGS[i], flags >> i & 1);
			}
			storage.render_target_set_msaa(rid, VisualServer::ViewportMSAA(msaa));
			storage.render_target_set_size(rid, 8, 4);
			// Windows become transparent while they are open.
			storage.render_target_set_flag(rid, FLAGS[0], flags & 1);
			SCOPED_TRACE(testing::Message() << "flags " << flags << ", msaa " << msaa);

			// Bit i of flags stands for FLAGS[i]: 6 is no effects or no 3D, 8 is no sampling, 16
			// is HDR. HDR counts only with 3D, so flags of 20 (16 + 4) still give RGBA8.
			const bool has_effects = !(flags & 6);
			EXPECT_EQ(storage.require_effect_buffers(rt), has_effects);
			EXPECT_EQ(storage.require_ssao(rt), has_effects);
			EXPECT_TRUE(storage.require_exposure(rt));
			EXPECT_EQ(storage.require_mip_maps(rt), !(flags & 8));
			const bool is_hdr = flags & 16 && !(flags & 4);
			EXPECT_EQ(storage.texture_get_format(rt->texture), is_hdr ? Image::FORMAT_RGBAH : Image::FORMAT_RGBA8);
			// The last byte belongs to alpha. As a half, 1.0 is 0x3C00 with the low byte first, so
			// an opaque HDR pixel ends in 0x3C where bytes have 255.
			EXPECT_EQ(read_pixel().back(), flags & 1 ? 0 : is_hdr ? 0x3C : 255) << "Nobody may ever clear it.";

			gl::BindFramebuffer(GL_FRAMEBUFFER, rt->fbo);
			gl::ClearColor(1, 0, 0, 1);
			gl::Clear(GL_COLOR_BUFFER_BIT);
			EXPECT_EQ(read_pixel(), is_hdr ? std::vector<int>({ 0, 0x3C, 0, 0, 0, 0, 0, 0x3C }) : std::vector<int>({ 255, 0, 0, 255 }));
			EXPECT_EQ(context.take_messages(), "");
		}
	}
}

TEST_F(GLES3RenderTargets, look_for_shade_in_a_half_sphere) {
	storage.render_target_set_size(rid, 4, 4);
	ASSERT_TRUE(storage.require_ssao(rt));
	const Vector<Vector3> &kernel = storage.ssao_kernel;
	ASSERT_EQ(kernel.size(), 128);
	Vector3 sum;
	for (int i = 0; i < kernel.size(); ++i) {
		// The lengths grow with the square of i / 128, and 16384 is 128 * 128. For i = 64 this
		// gives 0.1 + 0.9 * 0.25 = 0.325, so samples are denser near the centre.
		EXPECT_NEAR(kernel[i].length(), 0.1 + 0.9 * i * i / 16384, 1e-5);
		EXPECT_GE(kernel[i].z, 0);
		sum += kernel[i].normalized() / kernel.size();
	}
	// Directions should cancel out sideways. z is left out, as in a half sphere it can't.
	EXPECT_LT(std::abs(sum.x) + std::abs(sum.y), 0.25);
}

TEST_F(GLES3RenderTargets, have_smaller_and_smaller_pictures) {
	// The first chain starts at the full size, the second at half of it, and halves are rounded
	// down: 7 x 5 is followed by 3 x 2. A chain ends before a side would fall below 2, though its
	// first picture may be smaller, as 2 x 2 shows with 1 in the second chain. A target one pixel
	// wide gets none.
	const struct {
		int width;
		int height;
		std::vector<int> widths[2];
	} CASES[] = {
		{ 8, 8, { { 8, 4, 2 }, { 4, 2 } } },
		{ 7, 5, { { 7, 3 }, { 3 } } },
		{ 2, 2, { { 2 }, { 1 } } },
		{ 1, 9, { {}, {} } },
	};
	for (const auto &[width, height, widths] : CASES) {
		storage.render_target_set_size(rid, width, height);
		storage.require_mip_maps(rt);
		for (int i = 0; i < 2; ++i) {
			std::vector<int> made;
			for (const auto &size : rt->effects.mip_maps[i].sizes) {
				made.push_back(size.width);
			}
			EXPECT_EQ(made, widths[i]) << width;
		}
	}
}

TEST_F(GLES3RenderTargets, lower_what_the_card_can_not_do) {
	const Silence silence;
	Reports reports;
	storage.render_target_set_size(rid, 4, 4);
	storage.render_target_set_msaa(rid, VisualServer::VIEWPORT_MSAA_16X);
	EXPECT_TRUE(reports.has("falling-back to GL_MAX_SAMPLES") || storage.config.max_texture_size == 0);
	EXPECT_TRUE(rt->scene_buffers.active);
	// A value that is refused, unlike one that is too high for the card, is reported by its
	// parameter's name.
	storage.render_target_set_msaa(rid, VisualServer::ViewportMSAA(7));
	EXPECT_TRUE(reports.has("p_msaa"));
	storage.render_target_set_size(rid, 1 << 20, 4);
	EXPECT_TRUE(reports.has("p_width > config.max_texture_size"));
	EXPECT_EQ(rt->width, 4);
}

TEST_F(GLES3RenderTargets, show_what_others_bring) {
	storage.render_target_set_size(rid, 4, 4);
	const RID own = storage.render_target_get_texture(rid);
	TextureName color;
	gl::BindTexture(GL_TEXTURE_2D, color.make());
	gl::TexImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, 4, 4, 0, GL_RGBA, GL_UNSIGNED_BYTE, nullptr);
	storage.render_target_set_external_texture(rid, color, 0);
	EXPECT_NE(storage.render_target_get_texture(rid), own);
	EXPECT_EQ(storage.texture_get_texid(storage.render_target_get_texture(rid)), color);
	storage.render_target_set_external_texture(rid, 0, 0);
	EXPECT_EQ(storage.render_target_get_texture(rid), own);
	// The texture belongs to whoever brought it, so letting go of it must not delete it.
	EXPECT_TRUE(gl::IsTexture(color));

	// A headset's camera has another size, and gives the old one back.
	storage.hvk_create_xr_fbo(rid, Vector2(16, 8));
	storage.hvk_before_draw_xr_camera(rid, Vector2(16, 8));
	EXPECT_EQ(storage.texture_get_width(own), 16u);
	storage.after_draw_xr_camera(rid, Vector2(16, 8));
	EXPECT_EQ(storage.texture_get_width(own), 4u);

	// Makes the target the current one, so that freeing it has to clear this pointer. Its texture
	// can't be freed alone: the call is accepted but the texture stays, and goes with the target.
	storage.frame.current_rt = rt;
	const Silence silence;
	EXPECT_TRUE(storage.free(own));
	EXPECT_EQ(storage.texture_get_width(own), 4u);
	EXPECT_TRUE(storage.free(rid));
	EXPECT_FALSE(storage.free(own));
	EXPECT_EQ(storage.frame.current_rt, nullptr);
}

TEST_F(GLES3RenderTargets, keep_walls_for_2d_shadows) {
	const RID shadow = storage.canvas_light_shadow_buffer_create(1 << 20);
	EXPECT_EQ(storage.get_canvas_light_shadow(shadow)->size, storage.config.max_texture_size);
	const RID occluder = storage.canvas_light_occluder_create();
	const auto *record = storage.get_canvas_occluder(occluder);
	PoolVector<Vector2> lines;
	for (const Vector2 &point : { Vector2(1, 2), Vector2(3, 4), Vector2(5, 6) }) {
		lines.push_back(point);
	}
	storage.canvas_light_occluder_set_polylines(occluder, lines);
	// The odd point has no other end.
	EXPECT_EQ(record->index_count, 6);
	// One line becomes a wall of four corners, both ends at 16384 and then both at -16384 in
	// reverse order. The six indices make two triangles of it that share the corners 0 and 2.
	EXPECT_EQ(read_buffer<float>(record->vertex_id, 12), (std::vector<float>{ 1, 2, 16384, 3, 4, 16384, 3, 4, -16384, 1, 2, -16384 }));
	EXPECT_EQ(read_buffer<uint16_t>(record->index_id, 6), (std::vector<uint16_t>{ 0, 1, 2, 2, 3, 0 }));
	storage.canvas_light_occluder_set_polylines(occluder, PoolVector<Vector2>());
	EXPECT_EQ(record->index_count, 0);
	EXPECT_TRUE(storage.free(occluder) && storage.free(shadow));
}
