#include "core/image/image.h"
#include "modules/squish/register_types.h"
#include "tests/reports.h"

#include <gtest/gtest.h>

TEST(Squish, ChoosesTheFormatThatHoldsTheImage) {
	register_squish_types();
	Reports reports;
	const struct {
		Image::Format format;
		Color color;
		Image::CompressSource source;
		Image::Format result;
		// After compression and back.
		Color read;
	} cases[] = {
		{ Image::FORMAT_RGB8, Color(1, 1, 0), Image::COMPRESS_SOURCE_GENERIC, Image::FORMAT_RGTC_RG, Color(1, 1, 0) },
		{ Image::FORMAT_RGB8, Color(1, 0, 1), Image::COMPRESS_SOURCE_GENERIC, Image::FORMAT_DXT5, Color(1, 0, 1) },
		{ Image::FORMAT_RGB8, Color(1, 1, 1), Image::COMPRESS_SOURCE_GENERIC, Image::FORMAT_DXT1, Color(1, 1, 1) },
		{ Image::FORMAT_RGBA8, Color(1, 1, 1, 0), Image::COMPRESS_SOURCE_GENERIC, Image::FORMAT_DXT5, Color(1, 1, 1, 0) },
		{ Image::FORMAT_R8, Color(1, 0, 0), Image::COMPRESS_SOURCE_GENERIC, Image::FORMAT_RGTC_R, Color(1, 0, 0) },
		{ Image::FORMAT_R8, Color(1, 0, 0), Image::COMPRESS_SOURCE_SRGB, Image::FORMAT_DXT1, Color(1, 0, 0) },
		{ Image::FORMAT_RGBA8, Color(1, 1, 1, 0), Image::COMPRESS_SOURCE_NORMAL, Image::FORMAT_RGTC_RG, Color(1, 1, 0) },
		{ Image::FORMAT_RG8, Color(0, 0, 0), Image::COMPRESS_SOURCE_LAYERED, Image::FORMAT_RGTC_RG, Color(0, 0, 0) },
		{ Image::FORMAT_RGBAF, Color(1, 0, 1), Image::COMPRESS_SOURCE_GENERIC, Image::FORMAT_RGBAF, Color(1, 0, 1) },
	};
	for (const auto &test : cases) {
		// The levels end in blocks that are not full.
		const Ref<Image> image(memnew(Image(16, 6, false, test.format)));
		image->fill(test.color);
		image->generate_mipmaps();
		EXPECT_EQ(image->compress(Image::COMPRESS_S3TC, test.source, 0.8), OK);
		EXPECT_EQ(image->get_format(), test.result) << (&test - cases);
		EXPECT_EQ(image->get_data().size(), Image::get_image_data_size(16, 6, test.result, true));

		if (image->is_compressed()) {
			EXPECT_EQ(image->decompress(), OK);
			EXPECT_EQ(image->get_format(), Image::FORMAT_RGBA8);
		}
		for (int level = 0; level <= 4; ++level) {
			EXPECT_EQ(image->get_mipmap_count(), 4 - level);
			image->lock();
			EXPECT_TRUE(image->get_pixel(image->get_width() - 1, image->get_height() - 1).is_equal_approx(test.read))
					<< (&test - cases) << " " << level << " "
					<< String(image->get_pixel(image->get_width() - 1, image->get_height() - 1)).utf8().get_data();
			image->unlock();
			if (level < 4) {
				image->shrink_x2();
			}
		}
	}
	EXPECT_EQ(reports.take(), "");
}
