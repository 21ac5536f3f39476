#include "core/engine/os.h"
#include "core/object/class_db.h"
#include "core/object/message_queue.h"
#include "modules/opensimplex/noise_texture.h"
#include "modules/opensimplex/register_types.h"
#include "servers/visual/rasterizer/rasterizer_headless.h"
#include "servers/visual/visual_server_raster.h"
#include "tests/modules/heard_signals.h"
#include "tests/reports.h"

#include <gtest/gtest.h>
#include <thread>

class NoiseTextures : public testing::Test {
	const bool made_current = (RasterizerHeadless::make_current(), true);
	MessageQueue queue;

protected:
	static void SetUpTestSuite() { register_opensimplex_types(); }

	VisualServerRaster server;
	Ref<NoiseTexture> texture{ memnew(NoiseTexture) };
	const Ref<OpenSimplexNoise> noise{ memnew(OpenSimplexNoise) };

	// Reads the queue until a new picture is there.
	void wait_for_change(const Ref<Image> &p_old) {
		while (texture->get_data() == p_old) {
			MessageQueue::get_singleton()->flush();
			OS::get_singleton()->delay_usec(1000);
		}
	}
};

TEST_F(NoiseTextures, DrawThemselvesAgain) {
	EXPECT_TRUE(texture->get_data().is_null());
	texture->set_width(16);
	texture->set_height(8);
	texture->set_noise(noise);
	// The first time at once.
	MessageQueue::get_singleton()->flush();
	const Ref<Image> first = texture->get_data();
	ASSERT_TRUE(first.is_valid());
	EXPECT_EQ(first->get_size(), Size2(16, 8));
	EXPECT_EQ(server.texture_get_data(texture->get_rid(), 0)->get_size(), Size2(16, 8));

	noise->set_seed(7);
	wait_for_change(first);
	const Ref<Image> second = texture->get_data();
	EXPECT_NE(Variant(second->get_data()), Variant(first->get_data()));

	// A setting without effect changes nothing.
	texture->set_bump_strength(3);
	MessageQueue::get_singleton()->flush();
	EXPECT_EQ(texture->get_data(), second);

	// As high as it is wide, whatever it says.
	texture->set_seamless(true);
	texture->set_as_normalmap(true);
	wait_for_change(second);
	EXPECT_EQ(texture->get_data()->get_format(), Image::FORMAT_RGBA8);
	EXPECT_EQ(server.texture_get_data(texture->get_rid(), 0)->get_size(), Size2(16, 16));
	EXPECT_EQ(texture->get_height(), 8);
}

TEST_F(NoiseTextures, AreDrawnByTheThreadThatMakesThem) {
	std::thread([this]() {
		texture.instance();
		texture->set_width(16);
		texture->set_height(8);
		texture->set_noise(noise);
	}).join();
	ASSERT_TRUE(texture->get_data().is_valid());
	EXPECT_EQ(texture->get_data()->get_size(), Size2(16, 8));
}

TEST_F(NoiseTextures, CatchUpWithChangesMadeMeanwhile) {
	texture->set_width(256);
	texture->set_height(256);
	texture->set_noise(noise);
	MessageQueue::get_singleton()->flush();
	for (int i = 1; i < 20; ++i) {
		noise->set_seed(i);
		texture->set_width(256 + i);
		MessageQueue::get_singleton()->flush();
	}
	while (texture->get_data()->get_width() != 275) {
		wait_for_change(texture->get_data());
	}
	EXPECT_EQ(Variant(texture->get_data()->get_data()), Variant(noise->get_image(275, 256)->get_data()));

	// Whoever hears of a new picture may drop the texture.
	HeardSignals listener;
	listener.listen(texture.ptr(), "changed");
	listener.then = [this]() { texture.unref(); };
	noise->set_seed(40);
	while (texture.is_valid()) {
		MessageQueue::get_singleton()->flush();
	}

	texture.instance();
	texture->set_noise(noise);
	MessageQueue::get_singleton()->flush();
	// While a thread draws for it.
	noise->set_seed(50);
	MessageQueue::get_singleton()->flush();
	texture.unref();
	MessageQueue::get_singleton()->flush();
}
