#include "modules/opensimplex/open_simplex_noise.h"
#include "tests/reports.h"

#include <gtest/gtest.h>
#include <set>

TEST(OpenSimplex, SeedsShuffleEverything) {
	for (const int64_t seed : { int64_t(0), int64_t(-5), INT64_MAX }) {
		simplex_context context;
		simplex_context_init(seed, &context);
		std::set<int> values(std::begin(context.permutation), std::end(context.permutation));
		EXPECT_EQ(values.size(), 256u);
		EXPECT_EQ(*values.begin(), 0);
		EXPECT_EQ(*values.rbegin(), 255);
	}
}

// A vertex that is left out somewhere shows as a jump where it sets in.
TEST(OpenSimplex, IsSmoothEverywhere) {
	simplex_context context;
	simplex_context_init(7, &context);
	const double step = 5e-4;
	double last[3] = {}, lowest[3] = {}, highest[3] = {}, steepest[3] = {};
	for (int i = 0; i < 80000; ++i) {
		const double t = i * step - 20;
		const double values[] = {
			simplex_noise_2d(&context, t, 0.37 * t),
			simplex_noise_3d(&context, t, 0.37 * t, -0.71 * t),
			simplex_noise_4d(&context, t, 0.37 * t, -0.71 * t, 0.53 * t),
		};
		for (int d = 0; d < 3; ++d) {
			steepest[d] = i ? MAX(steepest[d], std::abs(values[d] - last[d]) / step) : 0;
			lowest[d] = MIN(lowest[d], values[d]);
			highest[d] = MAX(highest[d], values[d]);
			last[d] = values[d];
		}
	}
	for (int d = 0; d < 3; ++d) {
		EXPECT_LT(steepest[d], 5) << d + 2;
		EXPECT_LT(lowest[d], -0.4) << d + 2;
		EXPECT_GT(lowest[d], -1.01) << d + 2;
		EXPECT_GT(highest[d], 0.4) << d + 2;
		EXPECT_LT(highest[d], 1.01) << d + 2;
	}
	EXPECT_EQ(simplex_noise_2d(&context, INFINITY, 0), 0);
	EXPECT_EQ(simplex_noise_4d(&context, 0, 1e300, 0, NAN), 0);
}

// Every vertex counts, however little: these are sums over all in reach.
TEST(OpenSimplex, MissesNoVertex) {
	simplex_context context;
	simplex_context_init(7, &context);
	double sums[2] = {};
	for (int i = 0; i < 20000; ++i) {
		const double t = i * 0.37 - 3000;
		sums[0] += simplex_noise_3d(&context, t, 0.37 * t, -0.71 * t) * (i % 7);
		sums[1] += simplex_noise_4d(&context, t, 0.37 * t, -0.71 * t, 0.53 * t) * (i % 7);
	}
	EXPECT_NEAR(sums[0], 193.9980256400, 1e-8);
	EXPECT_NEAR(sums[1], 98.1177516662, 1e-8);
}

TEST(OpenSimplex, OctavesAndPictures) {
	const Ref<OpenSimplexNoise> noise(memnew(OpenSimplexNoise));
	noise->set_seed(-3);
	noise->set_period(8);
	noise->set_octaves(0);
	EXPECT_EQ(noise->get_octaves(), 1);
	simplex_context context;
	simplex_context_init(-3, &context);
	EXPECT_EQ(noise->get_noise_2d(12, 20), float(simplex_noise_2d(&context, 1.5, 2.5)));

	noise->set_octaves(2);
	simplex_context second;
	simplex_context_init(-1, &second);
	const float expected = (float(simplex_noise_2d(&context, 1.5, 2.5)) + float(simplex_noise_2d(&second, 3, 5)) * 0.5f) / 1.5f;
	EXPECT_EQ(noise->get_noise_2d(12, 20), expected);

	const Ref<Image> image = noise->get_image(30, 20);
	ASSERT_EQ(image->get_data().size(), 600);
	EXPECT_EQ(image->get_data()[12 * 30 + 20], uint8_t((expected * 0.5 + 0.5) * 255));

	// Opposite edges are neighbours.
	const PoolVector<uint8_t> tile = noise->get_seamless_image(64)->get_data();
	ASSERT_EQ(tile.size(), 64 * 64);
	for (int i = 0; i < 64; ++i) {
		EXPECT_NEAR(tile[i * 64], tile[i * 64 + 63], 40);
		EXPECT_NEAR(tile[i], tile[63 * 64 + i], 40);
	}

	Silence silence;
	Reports reports;
	noise->set_octaves(10);
	EXPECT_TRUE(reports.has("limited to 9; ignoring"));
	EXPECT_EQ(noise->get_octaves(), 2);
	EXPECT_TRUE(noise->get_image(0, 5)->is_empty());
	EXPECT_TRUE(noise->get_image(100000, 100000)->is_empty());
}
