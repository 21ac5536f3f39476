/*
 * Checks the lighting textures that the storage derives from a panorama and a cube map, and the
 * cells of light probes. The source pictures hold one color throughout, so however they are
 * filtered, the numbers read back from OpenGL must be that color again. A source needs its data
 * before anything can be derived from it, so the tests ask both before and after.
 */
#include "tests/gles_storage.h"

class GLES3Sky : public GLES3Storage {
protected:
	static Ref<Image> make_image(int p_width, int p_height) {
		Ref<Image> image(memnew(Image(p_width, p_height, false, Image::FORMAT_RGBF)));
		// Red is a quarter of green, 0.5 to 2, which read_range relies on. Green above 1 also
		// shows whether brightness gets cut off at white.
		image->fill(Color(0.5, 2, 0));
		return image;
	}
	// The brightest and the darkest green, and the largest difference of red to a quarter of that.
	static std::vector<float> read_range(GLenum p_target, GLuint p_texture, int p_level, int p_count) {
		// Four floats for each texel, as GL_RGBA is read. p_count must cover the whole level with
		// its layers, or OpenGL writes past the end.
		std::vector<float> pixels(p_count * 4);
		gl::BindTexture(p_target, p_texture);
		// OpenGL reads a cube map side by side and takes no GL_TEXTURE_CUBE_MAP here, so one side
		// stands for the cube.
		gl::GetTexImage(
				p_target == GL_TEXTURE_CUBE_MAP ? GL_TEXTURE_CUBE_MAP_POSITIVE_Z : p_target, p_level, GL_RGBA, GL_FLOAT, pixels.data());
		std::vector<float> range = { 1000, 0, 0 };
		for (int i = 0; i < p_count; ++i) {
			range[0] = MIN(range[0], pixels[i * 4 + 1]);
			range[1] = MAX(range[1], pixels[i * 4 + 1]);
			range[2] = MAX(range[2], std::abs(pixels[i * 4] - pixels[i * 4 + 1] / 4));
		}
		return range;
	}
	static void expect_even(const std::vector<float> &p_range) {
		EXPECT_NEAR(p_range[0], 2, 0.1);
		EXPECT_NEAR(p_range[1], 2, 0.1);
		EXPECT_NEAR(p_range[2], 0, 0.01);
	}

	GLES3Sky() { storage.shaders.cubemap_filter.set_conditional(CubemapFilterShaderGLES3::LOW_QUALITY, true); }
};

// What is the same everywhere stays so, however blurred.
TEST_F(GLES3Sky, lights_evenly_when_it_is_even) {
	const RID panorama = storage.texture_create();
	const RID sky = storage.sky_create();
	storage.texture_allocate(panorama, 16, 8, 0, Image::FORMAT_RGBF, VisualServer::TEXTURE_TYPE_2D, 0);
	storage.sky_set_texture(sky, panorama, 32);
	const auto *record = storage.get_sky(sky);
	EXPECT_EQ(storage.require_sky(sky), nullptr);
	storage.texture_set_data(panorama, make_image(16, 8));
	for (const bool is_array : { true, false }) {
		storage.config.use_texture_array_environment = is_array;
		storage.sky_set_texture(sky, panorama, 32);
		// Setting the texture again drops what was derived; require_sky then derives it in the
		// layout now configured.
		EXPECT_EQ(record->radiance, 0u);
		ASSERT_EQ(storage.require_sky(sky), record);
		expect_even(read_range(GL_TEXTURE_2D, record->irradiance, 0, 32 * 64));
		if (is_array) {
			expect_even(read_range(GL_TEXTURE_2D_ARRAY, record->radiance, 0, 32 * 64 * 6));
		} else {
			expect_even(read_range(GL_TEXTURE_2D, record->radiance, 0, 32 * 64));
			// 32 by 64 halved five times leaves 1 by 2, so two texels.
			expect_even(read_range(GL_TEXTURE_2D, record->radiance, 5, 2));
		}
	}
	storage.config.use_texture_array_environment = true;
	storage.sky_set_texture(sky, RID(), 256);
	EXPECT_EQ(record->irradiance + record->radiance, 0u);
}

TEST_F(GLES3Sky, reflects_cubes_too) {
	const RID cube = storage.texture_create();
	storage.texture_allocate(cube, 8, 8, 0, Image::FORMAT_RGBF, VisualServer::TEXTURE_TYPE_CUBEMAP, 0);
	{
		const Silence silence;
		EXPECT_EQ(storage.texture_create_radiance_cubemap(cube, -1), RID());
	}
	for (int i = 0; i < 6; ++i) {
		storage.texture_set_data(cube, make_image(8, 8), i);
	}
	const RID radiance = storage.texture_create_radiance_cubemap(cube, 32);
	EXPECT_EQ(storage.texture_get_width(radiance), 32u);
	expect_even(read_range(GL_TEXTURE_CUBE_MAP, storage.texture_get_texid(radiance), 2, 8 * 8));
}

TEST_F(GLES3Sky, keeps_light_in_cells) {
	const RID data = storage.gi_probe_dynamic_data_create(16, 8, 8, RasterizerStorage::GI_PROBE_UNCOMPRESSED);
	EXPECT_EQ(storage.get_gi_probe_data(data)->level_count, 4);
	const std::vector<uint8_t> texels(8 * 4 * 2 * 4, 9);
	storage.gi_probe_dynamic_data_update(data, 2, 2, 1, texels.data());
	const Silence silence;
	Reports reports;
	// Level 1 of 16 by 8 by 8 cells has four slices. Slices 2 and 3 fit above, but 3 + 2 = 5 is
	// too many here, and level 7 is beyond the four there are.
	storage.gi_probe_dynamic_data_update(data, 3, 2, 1, texels.data());
	storage.gi_probe_dynamic_data_update(data, 0, 1, 7, texels.data());
	EXPECT_TRUE(reports.has("p_slice_count") && reports.has("p_mipmap"));
	EXPECT_TRUE(storage.free(data));
}
