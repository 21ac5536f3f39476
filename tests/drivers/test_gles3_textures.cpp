/*
 * Uploads images to textures of many kinds and formats and checks what comes back, either through
 * the storage or straight from OpenGL. The images hold a predictable pattern of bytes, so a
 * mixed-up layer, row or level shows as a difference. Work such as making mipmaps may wait until
 * update_dirty_resources, so tests that look at small levels call it first. Refused calls are
 * recognized by their reports, and the memory count has to return to where it was.
 */
#include "tests/gles_storage.h"

using Texture = RasterizerStorageGLES3::Texture;

// Byte i is 16 + (7i + seed) % 40, so bytes lie between 16 and 55: the first are 16, 23, 30. As 7
// and 40 share no factor, the pattern repeats only after 40 bytes, and seeds 0 to 39 give 40
// different images. A seed of 40 would be the same as 0.
static Ref<Image> _make_image(int p_width, int p_height, Image::Format p_format, bool p_mipmaps = false, int p_seed = 0) {
	PoolVector<uint8_t> data;
	data.resize(Image::get_image_data_size(p_width, p_height, p_format, p_mipmaps));
	for (int i = 0; i < data.size(); ++i) {
		// Numbers of every size that are neither infinite nor too small.
		data.set(i, 16 + (i * 7 + p_seed) % 40);
	}
	return Ref<Image>(memnew(Image(p_width, p_height, p_mipmaps, p_format, data)));
}

static std::string _get_bytes(const Ref<Image> &p_image) {
	if (p_image.is_null()) {
		// A word instead of a crash, so that an image that isn't there can be compared like the
		// others.
		return "none";
	}
	const PoolVector<uint8_t> data = p_image->get_data();
	// The size is passed along because pixels may hold zero bytes, which would end a plain C
	// string early.
	return std::string(reinterpret_cast<const char *>(data.read().ptr()), data.size());
}

class GLES3Textures : public GLES3Storage {
protected:
	RID make(int p_width, int p_height, int p_depth, Image::Format p_format, VisualServer::TextureType p_type, uint32_t p_flags) {
		const RID texture = storage.texture_create();
		storage.texture_allocate(texture, p_width, p_height, p_depth, p_format, p_type, p_flags);
		return texture;
	}
};

TEST_F(GLES3Textures, come_back_as_they_were_given) {
	// Every texture is freed within the loop, so the count must end where it began. One that
	// leaks, or is counted differently when it goes, shows in the last line.
	const uint64_t used_before = storage.info.texture_mem;
	for (int i = 0; i < Image::FORMAT_PVRTC2; ++i) {
		const Image::Format format = Image::Format(i);
		// The last time, OpenGL makes the mipmaps itself, and keeps them.
		for (const auto &[flags, has_mipmaps] : { std::pair(0, false), std::pair(7, true), std::pair(7, false) }) {
			SCOPED_TRACE(testing::Message() << "format " << i << ", flags " << flags << ", mipmaps " << has_mipmaps);
			// 12 by 8 consists of whole blocks of 4 by 4, but its mipmaps of 6 by 4, 3 by 2 and 1
			// by 1 don't. Compressed formats have to round those up to whole blocks.
			const Ref<Image> image = _make_image(12, 8, format, has_mipmaps);
			const RID texture = make(12, 8, 0, format, VisualServer::TEXTURE_TYPE_2D, flags);
			storage.texture_set_data(texture, image);
			const Ref<Image> read = storage.texture_get_data(texture);
			EXPECT_EQ(read->get_format(), format);
			// Mipmaps come back only if the image brought them. Those that OpenGL made stay out of
			// it, or the bytes below would be more than were given.
			EXPECT_EQ(read->has_mipmaps(), has_mipmaps);
			// Compared as a truth value, since a failing EXPECT_EQ would print both heaps of raw
			// bytes.
			EXPECT_TRUE(_get_bytes(read) == _get_bytes(image));
			storage.free(texture);
			EXPECT_EQ(context.take_messages(), "");
		}
	}
	EXPECT_EQ(storage.info.texture_mem, used_before);
}

TEST_F(GLES3Textures, keep_sides_and_layers_apart) {
	const struct {
		VisualServer::TextureType type;
		int layer_count;
		Image::Format format;
	} CASES[] = {
		{ VisualServer::TEXTURE_TYPE_CUBEMAP, 6, Image::FORMAT_RGB8 },
		{ VisualServer::TEXTURE_TYPE_CUBEMAP, 6, Image::FORMAT_DXT5 },
		{ VisualServer::TEXTURE_TYPE_2D_ARRAY, 40, Image::FORMAT_RGB8 },
		{ VisualServer::TEXTURE_TYPE_2D_ARRAY, 3, Image::FORMAT_DXT1 },
		{ VisualServer::TEXTURE_TYPE_3D, 5, Image::FORMAT_RGBAF },
	};
	for (const auto &[type, layer_count, format] : CASES) {
		for (const bool has_mipmaps : { false, true }) {
			SCOPED_TRACE(testing::Message() << "type " << type << ", format " << format << ", mipmaps " << has_mipmaps);
			const RID texture = make(8, 8, layer_count, format, type, VisualServer::TEXTURE_FLAGS_DEFAULT);
			for (int i = 0; i < layer_count; ++i) {
				// The layer is the seed, so a layer that lands in the wrong place is noticed. The
				// longest case has 40 layers, just as many as there are different seeds.
				storage.texture_set_data(texture, _make_image(8, 8, format, has_mipmaps, i), i);
			}
			// Late work is done before reading, so that it would show if it replaced mipmaps that
			// were given.
			storage.update_dirty_resources();
			for (int i = 0; i < layer_count; ++i) {
				// Those of a volume are made of all slices together.
				const bool reads_mipmaps = has_mipmaps && type != VisualServer::TEXTURE_TYPE_3D;
				const std::string expected = _get_bytes(_make_image(8, 8, format, has_mipmaps, i));
				const std::string read = _get_bytes(storage.texture_get_data(texture, i));
				// The largest level comes first in the data of an image. Where mipmaps aren't
				// compared, cutting the expected bytes to the length read leaves just that level.
				EXPECT_TRUE(read == (reads_mipmaps ? expected : expected.substr(0, read.size()))) << i;
			}
			storage.free(texture);
			EXPECT_EQ(context.take_messages(), "");
		}
	}
}

// Whatever is asked of it, in any order, it answers as the storage does that keeps all in plain memory.
TEST_F(GLES3Textures, take_parts_like_the_storage_in_memory) {
	RasterizerStorageMemory memory;
	const Silence silence;
	for (const Image::Format format : { Image::FORMAT_LA8, Image::FORMAT_RGB8, Image::FORMAT_RGBAH, Image::FORMAT_DXT1 }) {
		for (const uint32_t flags : { 0, 7, int(VisualServer::TEXTURE_FLAG_USED_FOR_STREAMING) }) {
			// Runs the same calls on either storage and returns the pixels and reports as one
			// string. Both have to agree on which calls they refuse, and in what words, not only
			// on the picture.
			const auto run = [format, flags](RasterizerStorage &r_storage) {
				Reports reports;
				const RID texture = r_storage.texture_create();
				r_storage.texture_allocate(texture, 16, 12, 0, format, VisualServer::TEXTURE_TYPE_2D, flags);
				r_storage.texture_set_data(texture, _make_image(16, 12, format, flags == 7));
				const Ref<Image> part = _make_image(12, 8, format, false, 3);
				// Source rectangle, then target position, level and layer. Here 4 + 12 = 16 and 4
				// + 8 = 12 just reach the far corner of the texture. Offsets and sizes are
				// multiples of 4 where a call is meant to fit, as DXT1 can only be replaced in
				// blocks of 4 by 4.
				r_storage.texture_set_data_partial(texture, part, 0, 0, 12, 8, 4, 4, 0);
				// The same for the source: 4 + 8 = 12 and 4 + 4 = 8 end at the far corner of the
				// part.
				r_storage.texture_set_data_partial(texture, part, 4, 4, 8, 4, 0, 0, 0);
				// Level 1 is 8 by 6, so 8 by 4 fits, but only some of the flags give the texture
				// such a level.
				r_storage.texture_set_data_partial(texture, part, 0, 0, 8, 4, 0, 0, 1);
				// From here on each call breaks one bound: 8 + 12 = 20 is beyond the width of 16,
				// 1 + 12 = 13 beyond the part's 12, then a width of zero and a second layer in a
				// flat texture. An image of another format and none at all follow.
				r_storage.texture_set_data_partial(texture, part, 0, 0, 12, 8, 8, 4, 0);
				r_storage.texture_set_data_partial(texture, part, 1, 0, 12, 8, 0, 0, 0);
				r_storage.texture_set_data_partial(texture, part, 0, 0, 0, 8, 0, 0, 0);
				r_storage.texture_set_data_partial(texture, part, 0, 0, 4, 4, 0, 0, 0, 1);
				r_storage.texture_set_data(texture, _make_image(16, 12, Image::FORMAT_L8));
				r_storage.texture_set_data(texture, Ref<Image>());
				const std::string result = _get_bytes(r_storage.texture_get_data(texture)) + reports.take();
				r_storage.free(texture);
				return result;
			};
			EXPECT_TRUE(run(storage) == run(memory)) << format << " " << flags;
		}
	}
}

TEST_F(GLES3Textures, show_new_parts_in_small_too) {
	const RID texture = make(8, 8, 0, Image::FORMAT_RGBA8, VisualServer::TEXTURE_TYPE_2D, VisualServer::TEXTURE_FLAGS_DEFAULT);
	const Ref<Image> image(memnew(Image(8, 8, false, Image::FORMAT_RGBA8)));
	storage.texture_set_data(texture, image);
	image->fill(Color(1, 1, 1));
	storage.texture_set_data_partial(texture, image, 0, 0, 8, 4, 0, 0, 0);
	// Replacing a part leaves the smaller levels as they were until this call.
	storage.update_dirty_resources();
	uint8_t pixel[4] = {};
	storage.texture_bind(texture, 0);
	// Level 3 of 8 by 8 is a single pixel, the mean of all. Half white and half black gives 127.5,
	// hence the tolerance of 1.
	gl::GetTexImage(GL_TEXTURE_2D, 3, GL_RGBA, GL_UNSIGNED_BYTE, pixel);
	EXPECT_NEAR(pixel[0], 128, 1);

	// It may go before that, and the storage, too.
	storage.texture_set_data_partial(texture, image, 0, 0, 8, 4, 0, 4, 0);
	storage.free(texture);
}

TEST_F(GLES3Textures, show_all_layers_in_small) {
	// Layers of an array shrink each on its own, so the first becomes 255 and the second stays 0.
	// A volume shrinks in depth too: its two slices melt into one of 128, and the second pixel
	// isn't written at all.
	for (const auto &[type, target, expected] : { std::tuple(VisualServer::TEXTURE_TYPE_2D_ARRAY, GL_TEXTURE_2D_ARRAY, 255),
				 std::tuple(VisualServer::TEXTURE_TYPE_3D, GL_TEXTURE_3D, 128) }) {
		const RID texture = make(8, 8, 2, Image::FORMAT_RGBA8, type, VisualServer::TEXTURE_FLAGS_DEFAULT);
		const Ref<Image> image(memnew(Image(8, 8, false, Image::FORMAT_RGBA8)));
		storage.texture_set_data(texture, image, 0);
		storage.texture_set_data(texture, image, 1);
		// Mipmaps of the black picture are made first. The second update must notice that one
		// layer has changed since.
		storage.update_dirty_resources();
		image->fill(Color(1, 1, 1));
		storage.texture_set_data(texture, image, 0);
		storage.update_dirty_resources();
		uint8_t pixels[2][4] = {};
		storage.texture_bind(texture, 0);
		gl::GetTexImage(target, 3, GL_RGBA, GL_UNSIGNED_BYTE, pixels);
		EXPECT_NEAR(pixels[0][0], expected, 1);
		EXPECT_EQ(pixels[1][0], 0);
		storage.free(texture);
	}
}

TEST_F(GLES3Textures, repeat_in_depth) {
	// Only filtering is asked for, not repeating, and yet the third axis has to wrap.
	const RID texture = make(4, 4, 4, Image::FORMAT_RGBA8, VisualServer::TEXTURE_TYPE_3D, VisualServer::TEXTURE_FLAG_FILTER);
	storage.texture_set_data(texture, _make_image(4, 4, Image::FORMAT_RGBA8));
	storage.texture_bind(texture, 0);
	GLint wrap = 0;
	gl::GetTexParameteriv(GL_TEXTURE_3D, GL_TEXTURE_WRAP_R, &wrap);
	EXPECT_EQ(wrap, GL_REPEAT);
}

TEST_F(GLES3Textures, refuse_what_does_not_fit) {
	const Silence silence;
	Reports reports;
	const auto expect = [&reports](const char *p_report) {
		EXPECT_TRUE(reports.has(p_report)) << p_report << " in " << reports.take();
		// Emptied after each check, or a report from an earlier call could pass for the one
		// expected next.
		reports.take();
	};
	const RID texture = make(8, 8, 2, Image::FORMAT_L8, VisualServer::TEXTURE_TYPE_2D_ARRAY, 0);
	storage.texture_set_data(texture, _make_image(16, 8, Image::FORMAT_L8), 0);
	expect("larger than the texture");
	// Layers count from 0, so two of them end at 1.
	storage.texture_set_data(texture, _make_image(8, 8, Image::FORMAT_L8), 2);
	expect("p_layer");
	const RID cube = make(8, 8, 0, Image::FORMAT_L8, VisualServer::TEXTURE_TYPE_CUBEMAP, 0);
	// The first side settles the size that the others must have.
	storage.texture_set_data(cube, _make_image(8, 8, Image::FORMAT_L8), 0);
	storage.texture_set_data(cube, _make_image(4, 4, Image::FORMAT_L8), 1);
	expect("the same size");
	storage.texture_allocate(cube, -1, 8, 0, Image::FORMAT_L8, VisualServer::TEXTURE_TYPE_2D, 0);
	expect("p_width < 0");
	storage.texture_allocate(cube, 8, 8, 9000, Image::FORMAT_L8, VisualServer::TEXTURE_TYPE_3D, 0);
	expect("textures of that size");
	// Created but never allocated, so there is nothing to read.
	storage.texture_get_data(storage.texture_create());
	expect("!texture->active");
	// Nobody can decompress it here.
	const RID compressed = make(8, 8, 0, Image::FORMAT_ETC2_RGB8, VisualServer::TEXTURE_TYPE_2D, 0);
	storage.texture_set_data(compressed, _make_image(8, 8, Image::FORMAT_ETC2_RGB8));
	expect("image->is_compressed()");

	// Images bring their own size to plain textures.
	const RID image = make(8, 8, 0, Image::FORMAT_L8, VisualServer::TEXTURE_TYPE_2D, 0);
	storage.texture_set_data(image, _make_image(40, 30, Image::FORMAT_L8));
	EXPECT_EQ(storage.texture_get_data(image)->get_width(), 40);
	EXPECT_EQ(reports.take(), "");
}

TEST_F(GLES3Textures, shrink_once_and_leave_the_image_alone) {
	const uint64_t used_before = storage.info.texture_mem;
	storage.texture_set_shrink_all_x2_on_set_data(true);
	const RID texture = make(8, 8, 0, Image::FORMAT_RGB8, VisualServer::TEXTURE_TYPE_2D, 0);
	const Ref<Image> image = _make_image(8, 8, Image::FORMAT_RGB8);
	// More than once, because the size must be halved from the image each time: 8 to 4, not on to
	// 2 and 1.
	for (int i = 0; i < 3; ++i) {
		storage.texture_set_data(texture, image);
		EXPECT_EQ(storage.texture_get_data(texture)->get_width(), 4);
	}
	EXPECT_EQ(image->get_width(), 8);
	// Callers still see the size they asked for, while only the smaller picture is stored.
	EXPECT_EQ(storage.texture_get_width(texture), 8u);
	// 4 by 4 pixels of three bytes are 48, and uploading three times must not add up.
	EXPECT_EQ(storage.info.texture_mem - used_before, 4u * 4 * 3);
	storage.texture_set_shrink_all_x2_on_set_data(false);
}

// Grey pictures are one or two numbers there; shaders see four.
TEST_F(GLES3Textures, look_like_their_images) {
	const RID rt = storage.render_target_create();
	storage.render_target_set_flag(rt, RasterizerStorage::RENDER_TARGET_NO_3D, true);
	storage.render_target_set_size(rt, 4, 4);
	const struct {
		Image::Format format;
		uint8_t pixel[4];
		uint8_t expected[4];
	} CASES[] = {
		{ Image::FORMAT_L8, { 100 }, { 100, 100, 100, 255 } },
		{ Image::FORMAT_LA8, { 100, 50 }, { 100, 100, 100, 50 } },
		{ Image::FORMAT_R8, { 100 }, { 100, 0, 0, 255 } },
		{ Image::FORMAT_RGB8, { 100, 50, 25 }, { 100, 50, 25, 255 } },
	};
	for (const auto &[format, pixel, expected] : CASES) {
		PoolVector<uint8_t> data;
		const int size = Image::get_format_pixel_size(format);
		// Rows of two pixels take 2, 4 or 6 bytes here. By default OpenGL expects rows to start at
		// multiples of 4, so an upload that leaves this setting alone reads the second row from
		// the wrong place.
		data.resize(4 * size);
		for (int i = 0; i < 4 * size; ++i) {
			// Only the first bytes of a case are used, as many as its format has; the rest are
			// zeros that fill the array.
			data.set(i, pixel[i % size]);
		}
		const RID texture = make(2, 2, 0, format, VisualServer::TEXTURE_TYPE_2D, VisualServer::TEXTURE_FLAGS_DEFAULT);
		storage.texture_set_data(texture, Ref<Image>(memnew(Image(2, 2, false, format, data))));
		// Drawing needs the target bound and the viewport set to its 4 by 4 pixels before the
		// quad, which then covers it with the texture in unit 0.
		gl::BindFramebuffer(GL_FRAMEBUFFER, storage.get_render_target(rt)->fbo);
		gl::Viewport(0, 0, 4, 4);
		storage.texture_bind(texture, 0);
		storage.shaders.copy.bind();
		storage.draw_quad();
		const std::string seen = _get_bytes(storage.texture_get_data(storage.render_target_get_texture(rt)));
		// The picture is a single color, so its first pixel, four bytes, is enough.
		EXPECT_EQ(seen.substr(0, 4), std::string(reinterpret_cast<const char *>(expected), 4)) << format;
	}
}
