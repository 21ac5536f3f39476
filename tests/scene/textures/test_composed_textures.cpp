// Textures made of others, and those of several layers.
#include "core/files/file_access.h"
#include "core/object/class_db.h"
#include "scene/textures/atlas_texture.h"
#include "scene/textures/cube_map.h"
#include "scene/textures/external_texture.h"
#include "scene/textures/large_texture.h"
#include "scene/textures/mesh_texture.h"
#include "scene/textures/proxy_texture.h"
#include "scene/textures/texture_layered.h"
#include "tests/reports.h"
#include "tests/scene/drawn_item.h"
#include "tests/temporary_dir.h"

// Fixture whose tests draw into item.rid and read the recorded rectangles back with
// item.take<Rect>(), which also empties the record, so indexes count from the previous take. The
// blank 256x128 sheet is the source picture; only its size matters here.
class ComposedTextures : public testing::Test {
protected:
	using Rect = RasterizerCanvas::Item::CommandRect;

	DrawnItem item;
	const Ref<ImageTexture> sheet = make_texture(256, 128);

	static Ref<ImageTexture> make_texture(int p_width, int p_height) {
		const Ref<ImageTexture> texture(memnew(ImageTexture));
		texture->create_from_image(Ref<Image>(memnew(Image(p_width, p_height, false, Image::FORMAT_RGBA8))));
		return texture;
	}
};

TEST_F(ComposedTextures, AtlasShowsItsRegion) {
	const Ref<AtlasTexture> atlas(memnew(AtlasTexture));
	// Without an atlas the size falls back to 1x1 and drawing records no command.
	EXPECT_EQ(atlas->get_size(), Size2(1, 1));
	atlas->draw(item.rid, Point2());
	EXPECT_TRUE(item.take<Rect>().empty());

	// An empty region stands for the whole sheet, so the atlas reports 256x128 and can be
	// stretched like a plain texture.
	atlas->set_atlas(sheet);
	EXPECT_EQ(atlas->get_size(), Size2(256, 128));
	atlas->draw_rect(item.rid, Rect2(0, 0, 512, 128), false);
	EXPECT_EQ(item.take<Rect>()[0].rect, Rect2(0, 0, 512, 128));

	atlas->set_region(Rect2(16, 16, 32, 32));
	atlas->set_margin(Rect2(2, 3, 4, 6));
	// The size is the region plus the size part of the margin: 32 + 4 = 36 and 32 + 6 = 38. The
	// margin's position only shifts the picture inside that area.
	EXPECT_EQ(atlas->get_size(), Size2(36, 38));
	atlas->draw(item.rid, Point2());
	// Twice 36x38, so the margin offset scales along with the picture: (2, 3) becomes (4, 6) and
	// 32 becomes 64.
	atlas->draw_rect(item.rid, Rect2(0, 0, 72, 76), false);
	// The left half of the region, and what lies beyond it.
	atlas->draw_rect_region(item.rid, Rect2(0, 0, 18, 38), Rect2(0, 0, 18, 38));
	// This source starts at 50, past the 36x38 area, so nothing is recorded and the four calls
	// leave three rectangles.
	atlas->draw_rect_region(item.rid, Rect2(0, 0, 9, 9), Rect2(50, 50, 9, 9));
	const std::vector<Rect> drawn = item.take<Rect>();
	ASSERT_EQ(drawn.size(), 3u);
	EXPECT_EQ(drawn[0].rect, Rect2(2, 3, 32, 32));
	EXPECT_EQ(drawn[0].source, Rect2(16, 16, 32, 32));
	EXPECT_EQ(drawn[1].rect, Rect2(4, 6, 64, 64));
	// Of the 18 source columns the first 2 are margin, which leaves 16 of the region. In height,
	// 38 covers the margin of 3 and all 32 rows.
	EXPECT_EQ(drawn[2].rect, Rect2(2, 3, 16, 32));
	EXPECT_EQ(drawn[2].source, Rect2(16, 16, 16, 32));
}

TEST_F(ComposedTextures, NeverShowThemselves) {
	const Ref<AtlasTexture> atlas(memnew(AtlasTexture));
	const Ref<ProxyTexture> proxy(memnew(ProxyTexture));
	const Ref<LargeTexture> large(memnew(LargeTexture));
	const Ref<MeshTexture> mesh(memnew(MeshTexture));
	// Builds the chain mesh, large, atlas, proxy while the proxy is still empty, so none of these
	// steps closes a ring.
	atlas->set_atlas(proxy);
	EXPECT_EQ(large->add_piece(Vector2(), atlas), 0);
	mesh->set_base_texture(large);
	const Reports reports;
	// The mesh reaches the proxy through the large texture and the atlas, so accepting it would
	// make size and drawing calls recurse without end. Setting the proxy as its own base is caught
	// by a separate check with its own message.
	proxy->set_base(mesh);
	proxy->set_base(proxy);
	EXPECT_TRUE(proxy->get_base().is_null());
	EXPECT_TRUE(reports.has("The texture shows this one."));
	EXPECT_TRUE(reports.has("Condition \"p_texture == this\" is true."));
	// A refusal leaves the proxy usable: the sheet's size now travels through the proxy and the
	// atlas to the piece of the large texture.
	proxy->set_base(sheet);
	EXPECT_EQ(large->get_piece_texture(0)->get_size(), Size2(256, 128));
}

TEST_F(ComposedTextures, TakeSizesThatNoPictureHas) {
	const Ref<AtlasTexture> atlas(memnew(AtlasTexture));
	const Ref<LargeTexture> large(memnew(LargeTexture));
	const Ref<MeshTexture> mesh(memnew(MeshTexture));
	const Ref<ExternalTexture> external(memnew(ExternalTexture));
	atlas->set_atlas(sheet);
	// Sizes are held as real numbers but get_width() returns an int, and converting NAN or 1e30
	// directly is undefined in C++. NAN has to give 0, and a size that is too large has to stop at
	// INT32_MAX.
	for (const auto &[size, pixels] : { std::pair(real_t(NAN), 0), std::pair(real_t(1e30), INT32_MAX) }) {
		atlas->set_region(Rect2(size, size, size, size));
		EXPECT_EQ(atlas->get_width(), pixels);
		EXPECT_FALSE(atlas->is_pixel_opaque(1, 1));
		large->set_size(Size2(size, size));
		EXPECT_EQ(large->get_height(), pixels);
		mesh->set_image_size(Size2(size, size));
		EXPECT_EQ(mesh->get_width(), pixels);
	}
	const Silence silence;
	external->set_size(Size2(1e30, 1e30));
	EXPECT_EQ(external->get_width(), INT32_MAX);
}

TEST_F(ComposedTextures, LargeOnesDrawTheirPieces) {
	const Ref<LargeTexture> large(memnew(LargeTexture));
	const Ref<ImageTexture> half = make_texture(100, 100);
	large->add_piece(Vector2(), half);
	large->add_piece(Vector2(100, 0), half);
	// The fraction is dropped, so the width is 200. The first draw therefore scales by exactly 400
	// / 200 = 2, which puts the second piece at 10 + 100 * 2 = 210.
	large->set_size(Size2(200.9f, 100));
	large->draw_rect(item.rid, Rect2(10, 10, 400, 200), false);
	// Source columns 50 to 150 straddle both pieces: the right half of the first fills the left
	// half of the target, and the left half of the second fills the rest.
	large->draw_rect_region(item.rid, Rect2(0, 0, 100, 100), Rect2(50, 0, 100, 100));
	const std::vector<Rect> drawn = item.take<Rect>();
	ASSERT_EQ(drawn.size(), 4u);
	EXPECT_EQ(drawn[1].rect, Rect2(210, 10, 200, 200));
	EXPECT_EQ(drawn[2].rect, Rect2(0, 0, 50, 100));
	EXPECT_EQ(drawn[2].source, Rect2(50, 0, 50, 100));
	EXPECT_EQ(drawn[3].rect, Rect2(50, 0, 50, 100));

	const Ref<LargeTexture> copy(memnew(LargeTexture));
	// The "_data" property has to carry the offsets, the textures and the size, since the copy
	// gets nothing else.
	copy->set("_data", large->get("_data"));
	EXPECT_EQ(copy->get_piece_offset(1), Vector2(100, 0));
	EXPECT_EQ(copy->get_size(), Size2(200, 100));
}

TEST_F(ComposedTextures, CubesTakeTheirFormatFromTheFirstSide) {
	const Ref<CubeMap> cube(memnew(CubeMap));
	const Ref<Image> side(memnew(Image(8, 8, false, Image::FORMAT_RGB8)));
	// The first side fixes size and format for the whole cube: 8x8 in RGB8 takes 3 bytes a pixel,
	// 192 in all. Sides not yet given stay null.
	cube->set("side/top", side);
	EXPECT_EQ(cube->get_width(), 8);
	EXPECT_EQ(cube->get_side(CubeMap::SIDE_TOP)->get_data().size(), 8 * 8 * 3);
	EXPECT_TRUE(cube->get_side(CubeMap::SIDE_LEFT).is_null());
	const Reports reports;
	// Sides are numbered from 0 to 5, so 6 is the first index out of range.
	cube->set_side(CubeMap::Side(6), side);
	EXPECT_TRUE(reports.has("Index p_side = 6 is out of bounds (6 = 6)."));
}

// Layered texture files, whole and damaged.
TEST_F(ComposedTextures, LayersComeFromFiles) {
	const TemporaryDir dir;
	const String path = dir.path("layers.tex3d");
	// Writes four bytes of magic, six 32-bit numbers (width, a height of 2, depth, 0, format, 1)
	// and then p_bytes bytes counting up from 0. The file is closed when the lambda returns, so
	// the loader finds it complete.
	const auto write = [&](const char *p_magic, int p_width, int p_depth, int p_format, int p_bytes) {
		const FileAccessRef f(FileAccess::open(path, FileAccess::WRITE));
		f->store_buffer((const uint8_t *)p_magic, 4);
		for (int value : { p_width, 2, p_depth, 0, p_format, 1 }) {
			f->store_32(value);
		}
		for (int i = 0; i < p_bytes; ++i) {
			f->store_8(i);
		}
	};
	ResourceFormatLoaderTextureLayered loader;
	Error error;
	// Three layers of 2x2 pixels at one byte each need exactly 12 bytes.
	write("ZB3T", 2, 3, Image::FORMAT_L8, 12);
	const Ref<Texture3D> volume = loader.load(path, "", &error);
	ASSERT_EQ(error, OK);
	EXPECT_EQ(volume->get_depth(), 3u);
	// Layer 2 starts at byte 2 * 4 = 8, so its last byte is number 11.
	EXPECT_EQ(volume->get_layer_data(2)->get_data()[3], 11);
	const Ref<Texture3D> copy(memnew(Texture3D));
	copy->set("data", volume->get("data"));
	EXPECT_EQ(copy->get_layer_data(2)->get_data()[3], 11);

	// Each row spoils one thing in the good file above. A foreign magic gives ERR_INVALID_DATA;
	// whatever goes wrong after it gives ERR_FILE_CORRUPT. The depth of 1 << 30 asks for 2 * 2 *
	// 2^30 = 2^32 bytes, which wraps to 0 in 32 bits, so the size has to be checked without
	// overflow.
	const struct {
		const char *magic;
		int width, depth, format, bytes;
		Error error;
	} damaged[] = {
		{ "ZBAT", 2, 3, Image::FORMAT_L8, 12, ERR_INVALID_DATA },
		{ "ZBST", 2, 3, Image::FORMAT_L8, 12, ERR_INVALID_DATA },
		{ "ZB3T", 2, 3, Image::FORMAT_L8, 11, ERR_FILE_CORRUPT },
		{ "ZB3T", 0, 3, Image::FORMAT_L8, 12, ERR_FILE_CORRUPT },
		{ "ZB3T", 2, 1 << 30, Image::FORMAT_L8, 12, ERR_FILE_CORRUPT },
		{ "ZB3T", 2, -1, Image::FORMAT_L8, 12, ERR_FILE_CORRUPT },
		{ "ZB3T", 2, 3, 99, 12, ERR_FILE_CORRUPT },
	};
	const Reports reports;
	for (const auto &file : damaged) {
		write(file.magic, file.width, file.depth, file.format, file.bytes);
		EXPECT_TRUE(loader.load(path, "", &error).is_null());
		EXPECT_EQ(error, file.error) << file.magic << " " << file.width << " " << file.depth << " " << file.format;
	}
}
