/*
 * Checks how the camera server numbers its feeds and how a feed passes pictures on to the
 * renderer. The fixture sets up a headless rasterizer with a visual server, so that textures can
 * be read back and compared with the images given to the feed. A stand-alone device class decides
 * whether activation succeeds, and pictures only count once it has.
 */
#include "servers/camera/camera_feed.h"
#include "servers/visual/rasterizer/rasterizer_headless.h"
#include "servers/visual/visual_server_raster.h"
#include "tests/reports.h"

#include <gtest/gtest.h>

namespace {

// set_active(true) leaves the feed inactive while works is false, like a device that fails to
// open.
struct Device : CameraFeed {
	bool works = false;
	bool on_activate() override { return works; }
};

struct CameraFeeds : testing::Test {
	const Silence silence;
	std::unique_ptr<VisualServerRaster> visual_server;
	// Declared after visual_server and so destroyed before it.
	CameraServer server;

	CameraFeeds() {
		// The rasterizer has to be chosen before the visual server is made on top of it.
		RasterizerHeadless::make_current();
		visual_server = std::make_unique<VisualServerRaster>();
	}
	static Ref<Image> make_image(int p_width, int p_height, Image::Format p_format) {
		const Ref<Image> image(memnew(Image));
		image->create(p_width, p_height, false, p_format);
		return image;
	}
	// What the renderer has.
	Ref<Image> get_picture(const Ref<CameraFeed> &p_feed, int p_texture) const {
		return visual_server->texture_get_data(p_feed->get_texture(CameraServer::FeedImage(p_texture)));
	}
};

} // namespace

TEST_F(CameraFeeds, AreFoundByNumber) {
	const auto add = [&] {
		const Ref<CameraFeed> feed(memnew(CameraFeed));
		server.add_feed(feed);
		return feed;
	};
	const Ref<CameraFeed> first = add(), second = add(), third = add();
	EXPECT_EQ(third->get_id(), 3);
	EXPECT_EQ(server.get_feed_by_id(2), second);
	server.remove_feed(second);
	// Removing a feed that is no longer listed must change nothing.
	server.remove_feed(second);
	EXPECT_EQ(server.get_feed_count(), 2);
	EXPECT_TRUE(server.get_feed_by_id(2).is_null());
	// The lowest free number is given, 2 here, although 3 is still taken.
	EXPECT_EQ(add()->get_id(), 2);
	server.add_feed(first);
	EXPECT_EQ(server.feeds().size(), 4);
	// Takes away one of the two entries, so the feed can still be found.
	server.remove_feed(first);
	EXPECT_EQ(server.get_feed_by_id(1), first) << "It was listed twice.";

	Reports reports;
	server.add_feed(Ref<CameraFeed>());
	EXPECT_TRUE(reports.has("p_feed.is_null()"));
	EXPECT_TRUE(server.get_feed(-1).is_null());
	EXPECT_TRUE(reports.has("feeds.size()"));
}

TEST_F(CameraFeeds, TakePicturesWhileTheDeviceRuns) {
	const Ref<Device> feed(memnew(Device));
	const Ref<Image> image = make_image(4, 2, Image::FORMAT_RGBA8);
	image->fill(Color(1, 0, 0));
	feed->set_active(true);
	feed->set_RGB_img(image);
	EXPECT_FALSE(feed->is_active());
	EXPECT_EQ(feed->get_image_width(), 0);
	feed->works = true;
	feed->set_active(true);
	feed->set_RGB_img(image);
	EXPECT_EQ(feed->get_image_width(), 4);
	// The RGBA image arrives without its alpha channel.
	EXPECT_EQ(get_picture(feed, 0)->get_format(), Image::FORMAT_RGB8);
	EXPECT_EQ(get_picture(feed, 0)->get_data()[0], 255);

	// Another layout of the same size, and then only the colours of another size.
	Reports reports;
	// The first round changes from one RGB texture to two; the second changes only the size of the
	// colour texture, from 2 to 1. The brightness stays 4 x 2 throughout, so its size alone cannot
	// tell whether textures must be made anew.
	for (const int size : { 2, 1 }) {
		feed->set_YCbCr_imgs(make_image(4, 2, Image::FORMAT_R8), make_image(size, 1, Image::FORMAT_RG8));
		EXPECT_EQ(get_picture(feed, 0)->get_format(), Image::FORMAT_R8);
		EXPECT_EQ(get_picture(feed, 1)->get_width(), size);
	}
	EXPECT_EQ(feed->get_data_type(), CameraFeed::FEED_YCBCR_SEP);
	feed->set_YCbCr_img(image);
	EXPECT_EQ(get_picture(feed, 0)->get_format(), Image::FORMAT_RGB8);
	EXPECT_TRUE(reports.empty());
	feed->set_YCbCr_imgs(Ref<Image>(), Ref<Image>());
	EXPECT_TRUE(reports.has("p_y_img.is_null()"));
	// The feed has pictures 0 and 1 only; any other number gives an empty RID.
	EXPECT_EQ(feed->get_texture(CameraServer::FeedImage(2)), RID());
}
