/*
 * Drives the GLES2 storage through textures, surfaces, render targets and skies, and compares what
 * can be read back with what went in. Each test makes its resources by RID, changes them, reads
 * them through the storage or straight from GL, and frees them. Surfaces take a longer way: the
 * server packs arrays into bytes first, and the storage is given those bytes. Records are fetched
 * once as pointers and looked at again after later calls.
 */
#include "tests/gles_storage.h"

// Makes a picture one row high with a pixel for each colour. Pixels can be set only between lock
// and unlock; the image is handed over unlocked, so whoever reads pixels locks it again.
static Ref<Image> _make_image(Image::Format p_format, const std::vector<Color> &p_colors) {
	const Ref<Image> image(memnew(Image(int(p_colors.size()), 1, false, p_format)));
	image->lock();
	for (size_t i = 0; i < p_colors.size(); ++i) {
		image->set_pixel(int(i), 0, p_colors[i]);
	}
	image->unlock();
	return image;
}

TEST_F(GLES2Storage, gives_textures_back_in_formats_that_it_has) {
	// Two rows come back in another format than they went in: RG8 as RGB8 and RGBAH as RGBA8.
	// Their colours keep to what both sides can hold, such as a blue of 0 for RG8.
	const struct {
		Image::Format given;
		Image::Format read;
		Color color;
	} CASES[] = {
		{ Image::FORMAT_L8, Image::FORMAT_L8, Color(0.2, 0.2, 0.2) },
		{ Image::FORMAT_LA8, Image::FORMAT_LA8, Color(0.2, 0.2, 0.2, 0.6) },
		{ Image::FORMAT_R8, Image::FORMAT_R8, Color(0.2, 0, 0) },
		{ Image::FORMAT_RG8, Image::FORMAT_RGB8, Color(0.2, 0.4, 0) },
		{ Image::FORMAT_RGB8, Image::FORMAT_RGB8, Color(0.2, 0.4, 0.6) },
		{ Image::FORMAT_RGBA8, Image::FORMAT_RGBA8, Color(0.2, 0.4, 0.6, 0.8) },
		// More than bytes could hold.
		{ Image::FORMAT_RF, Image::FORMAT_RF, Color(-20.5, 0, 0) },
		{ Image::FORMAT_RGBAF, Image::FORMAT_RGBAF, Color(3, -4, 0.001, 8) },
		{ Image::FORMAT_RGBAH, Image::FORMAT_RGBA8, Color(0.2, 0.4, 0.6, 0.8) },
	};
	const Silence silence;
	for (const auto &[given, read, color] : CASES) {
		const Ref<Image> image = _make_image(given, { Color(), color });
		const RID texture = storage.texture_create();
		storage.texture_allocate(texture, 2, 1, 0, given, VisualServer::TEXTURE_TYPE_2D, 0);
		storage.texture_set_data(texture, image, 0);
		EXPECT_EQ(image->get_format(), given);
		const Ref<Image> back = storage.texture_get_data(texture, 0);
		EXPECT_EQ(back->get_format(), read) << given;
		back->lock();
		// A byte has steps of 1/255, about 0.0039, so 0.005 allows one step of rounding. Alpha has
		// its own line because get_v looks at red, green and blue only.
		EXPECT_LT((back->get_pixel(1, 0) - color).get_v(), 0.005) << given;
		EXPECT_NEAR(back->get_pixel(1, 0).a, color.a, 0.005) << given;
		back->unlock();
		// Fonts add letter after letter.
		storage.texture_set_data_partial(texture, image, 1, 0, 1, 1, 0, 0, 0, 0);
		storage.free(texture);
		EXPECT_EQ(context.take_messages(), "") << given;
	}

	Reports reports;
	const RID layers = storage.texture_create();
	storage.texture_allocate(layers, 2, 1, 3, Image::FORMAT_RGB8, VisualServer::TEXTURE_TYPE_2D_ARRAY, 0);
	EXPECT_TRUE(reports.has("3D textures and Texture Arrays are not supported in GLES2."));
	// Empties the reports, so that the comparison below is about texture_set_data alone.
	reports.take();
	storage.texture_set_data(layers, _make_image(Image::FORMAT_RGB8, { Color(), Color() }), 0);
	EXPECT_EQ(reports.take(), "");
	storage.free(layers);
}

TEST_F(GLES2Storage, gives_surfaces_back_with_their_shapes) {
	PoolVector<Vector3> points;
	PoolVector<Vector2> uvs;
	for (int i = 0; i < 3; ++i) {
		points.push_back(Vector3(i, i * 0.5, -i));
		uvs.push_back(Vector2(i, 0.25));
	}
	Array arrays, shape;
	arrays.resize(VisualServer::ARRAY_MAX);
	shape.resize(VisualServer::ARRAY_MAX);
	// Base and blend shape get the same values, so one expectation serves for both.
	arrays[VisualServer::ARRAY_VERTEX] = shape[VisualServer::ARRAY_VERTEX] = points;
	arrays[VisualServer::ARRAY_TEX_UV] = shape[VisualServer::ARRAY_TEX_UV] = uvs;
	Array shapes;
	shapes.push_back(shape);
	constexpr uint32_t HALVES = VisualServer::ARRAY_COMPRESS_VERTEX | VisualServer::ARRAY_COMPRESS_TEX_UV;
	const RID packed = server.mesh_create();
	server.mesh_set_blend_shape_count(packed, 1);
	server.mesh_add_surface_from_arrays(packed, VisualServer::PRIMITIVE_TRIANGLES, arrays, shapes, HALVES);

	for (const bool has_halves : { true, false }) {
		storage.config.support_half_float_vertices = has_halves;
		const RID mesh = storage.mesh_create();
		storage.mesh_set_blend_shape_count(mesh, 1);
		storage.mesh_add_surface(mesh, server.mesh_surface_get_format(packed, 0), VisualServer::PRIMITIVE_TRIANGLES, Array(),
				server.mesh_surface_get_array(packed, 0), 3, PoolVector<uint8_t>(), 0, AABB(),
				server.mesh_surface_get_blend_shapes(packed, 0), Vector<AABB>());
		EXPECT_EQ(storage.mesh_surface_get_format(mesh, 0) & HALVES, has_halves ? HALVES : 0);
		const Vector<PoolVector<uint8_t>> read = storage.mesh_surface_get_blend_shapes(mesh, 0);
		ASSERT_EQ(read.size(), 1);
		for (const PoolVector<uint8_t> &array : { storage.mesh_surface_get_array(mesh, 0), read[0] }) {
			// With halves a vertex takes 4 * 2 bytes for its place and 2 * 2 for its coordinates,
			// which is 12; with floats it takes 3 * 4 + 2 * 4 = 20.
			ASSERT_EQ(array.size(), has_halves ? 3 * 12 : 3 * 20);
			if (!has_halves) {
				float last[5];
				// Byte 40 is where the third vertex starts, 2 * 20. For i = 2 the loop above made
				// the point (2, 1, -2) and the coordinates (2, 0.25).
				memcpy(last, array.read().ptr() + 40, sizeof(last));
				EXPECT_EQ(std::vector<float>(last, last + 5), std::vector<float>({ 2, 1, -2, 2, 0.25 }));
			}
		}
		storage.free(mesh);
	}
	storage.config.support_half_float_vertices = true;
	server.free(packed);
}

TEST_F(GLES2Storage, makes_what_targets_need_when_they_need_it) {
	const RID target = storage.render_target_create();
	storage.render_target_set_size(target, 40, 12);
	auto *rt = storage.get_render_target(target);
	const RID texture = storage.render_target_get_texture(target);
	EXPECT_EQ(storage.texture_get_data(texture, 0)->get_format(), Image::FORMAT_RGB8);
	storage.render_target_set_flag(target, RasterizerStorage::RENDER_TARGET_TRANSPARENT, true);
	EXPECT_EQ(storage.texture_get_data(texture, 0)->get_format(), Image::FORMAT_RGBA8);
	EXPECT_FALSE(rt->copy_screen_effect.fbo);

	storage.select_target(rt);
	gl::ClearColor(0, 1, 0, 1);
	gl::Clear(GL_COLOR_BUFFER_BIT);
	ASSERT_TRUE(storage.copy_screen(rt, Rect2()));
	uint8_t pixel[4] = {};
	// The last pixel of 40 x 12. The buffer starts at zero, so a read that fails can't pass as
	// green.
	gl::ReadPixels(39, 11, 1, 1, GL_RGBA, GL_UNSIGNED_BYTE, pixel);
	EXPECT_EQ(pixel[1], 255);
	ASSERT_TRUE(storage.require_mip_maps(rt));
	// Index 1 of the second chain is a quarter of the target on each side: 40 / 4 = 10 and 12 / 4
	// = 3.
	EXPECT_EQ(rt->mip_maps[0].levels, 2);
	EXPECT_EQ(rt->mip_maps[1].sizes[1].width, 10);
	EXPECT_EQ(rt->mip_maps[1].sizes[1].height, 3);

	storage.render_target_set_msaa(target, VisualServer::VIEWPORT_MSAA_4X);
	EXPECT_TRUE(rt->multisample_active);
	// Drawing straight to the screen leaves the target without a framebuffer of its own, so both
	// calls below must refuse.
	storage.render_target_set_flag(target, RasterizerStorage::RENDER_TARGET_DIRECT_TO_SCREEN, true);
	EXPECT_FALSE(rt->fbo);
	const Silence silence;
	EXPECT_FALSE(storage.copy_screen(rt, Rect2()));
	EXPECT_FALSE(storage.require_mip_maps(rt));
	gl::BindFramebuffer(GL_FRAMEBUFFER, 0);
	storage.free(target);
}

// What is the same everywhere stays so, however blurred.
TEST_F(GLES2Storage, reflects_an_even_sky_evenly) {
	storage.shaders.cubemap_filter.set_conditional(CubemapFilterShaderGLES2::LOW_QUALITY, true);
	const RID panorama = storage.texture_create();
	storage.texture_allocate(panorama, 16, 8, 0, Image::FORMAT_RGB8, VisualServer::TEXTURE_TYPE_2D, 0);
	const Ref<Image> image(memnew(Image(16, 8, false, Image::FORMAT_RGB8)));
	image->fill(Color(0.2, 0.4, 0.8));
	storage.texture_set_data(panorama, image, 0);
	const RID sky = storage.sky_create();
	storage.sky_set_texture(sky, panorama, 32);
	const auto *record = storage.require_sky(sky);
	// The levels have sides of 16, 8, 4, 2 and 1. The level also picks the face, so five of the
	// six faces are looked at, each at another size.
	for (int level = 0; level < 5; ++level) {
		std::vector<uint8_t> pixels((16 >> level) * (16 >> level) * 4);
		gl::BindTexture(GL_TEXTURE_CUBE_MAP, record->radiance);
		gl::GetTexImage(GL_TEXTURE_CUBE_MAP_POSITIVE_X + level, level, GL_RGBA, GL_UNSIGNED_BYTE, pixels.data());
		for (size_t i = 0; i < pixels.size(); i += 4) {
			// 0.2, 0.4 and 0.8 of 255 are 51, 102 and 204.
			ASSERT_NEAR(pixels[i], 51, 2) << level;
			ASSERT_NEAR(pixels[i + 1], 102, 2) << level;
			ASSERT_NEAR(pixels[i + 2], 204, 2) << level;
		}
	}
	storage.sky_set_texture(sky, RID(), 0);
	EXPECT_EQ(record->radiance, 0u);
	storage.free(sky);
	storage.free(panorama);
}
