/*
 * Compares the calls that environments, worlds and skies make to the visual server with the
 * expected text. `TellingServer` logs a line for each call it overrides, in order, and `take`
 * hands the log out and empties it, so tests throw away what setting up has caused before they
 * measure. Panoramas reach the server at once, or through a film's timer in the scene tree, while
 * procedural skies are painted later and need the message queue flushed.
 */
#include "core/object/message_queue.h"
#include "scene/worlds/environment.h"
#include "scene/worlds/panorama_sky.h"
#include "scene/worlds/procedural_sky.h"
#include "scene/worlds/world.h"
#include "servers/visual/rasterizer/rasterizer_headless.h"
#include "servers/visual/visual_server_raster.h"
#include "tests/headless_os.h"
#include "tests/reports.h"
#include "tests/scene/scene_stage.h"

#include <sstream>

// A server that tells what it is asked to do with skies and environments.
class TellingServer : public VisualServerRaster {
	// Flags and handles are logged as 1 or 0, since the handles' numbers could differ from run to
	// run.
	std::ostringstream told;

public:
	std::string take() { return std::exchange(told, std::ostringstream()).str(); }

	void sky_set_texture(const RID &p_sky, const RID &p_panorama, int p_radiance_size) override {
		told << "sky " << p_panorama.is_valid() << " " << p_radiance_size << "\n";
		// Skies are real in the base class, so the call goes on; the environment setters below are
		// logged and end here.
		VisualServerRaster::sky_set_texture(p_sky, p_panorama, p_radiance_size);
	}
	// Without a renderer there are none: anything that can be told from nothing and freed will do.
	RID environment_create() override { return texture_create(); }
	void environment_set_background(const RID &, EnvironmentBG p_bg) override { told << "background " << p_bg << "\n"; }
	void environment_set_ambient_light(const RID &, const Color &, float p_energy, float p_sky_contribution) override {
		told << "ambient_light " << p_energy << " " << p_sky_contribution << "\n";
	}
	void environment_set_tonemap(const RID &, EnvironmentToneMapper p_mapper, float p_exposure, float p_white, bool p_auto_exposure,
			float p_min, float p_max, float p_speed, float p_grey) override {
		told << "tonemap " << p_mapper << " " << p_exposure << " " << p_white << " " << p_auto_exposure << " " << p_min << " " << p_max
			 << " " << p_speed << " " << p_grey << "\n";
	}
	void environment_set_adjustment(
			const RID &, bool p_enable, float p_brightness, float p_contrast, float p_saturation, const RID &p_ramp) override {
		told << "adjustment " << p_enable << " " << p_brightness << " " << p_contrast << " " << p_saturation << " " << p_ramp.is_valid()
			 << "\n";
	}
	void environment_set_glow(const RID &, bool p_enable, int p_levels, float p_intensity, float p_strength, float p_bloom,
			EnvironmentGlowBlendMode p_mode, float p_threshold, float p_scale, float p_cap, bool p_bicubic) override {
		told << "glow " << p_enable << " " << p_levels << " " << p_intensity << " " << p_strength << " " << p_bloom << " " << p_mode << " "
			 << p_threshold << " " << p_scale << " " << p_cap << " " << p_bicubic << "\n";
	}
	void environment_set_fog_depth(
			const RID &, bool p_enable, float p_begin, float p_end, float p_curve, bool p_transmit, float p_transmit_curve) override {
		told << "fog_depth " << p_enable << " " << p_begin << " " << p_end << " " << p_curve << " " << p_transmit << " " << p_transmit_curve
			 << "\n";
	}
	void environment_set_ssr(
			const RID &, bool p_enable, int p_steps, float p_fade_in, float p_fade_out, float p_tolerance, bool p_rough) override {
		told << "ssr " << p_enable << " " << p_steps << " " << p_fade_in << " " << p_fade_out << " " << p_tolerance << " " << p_rough
			 << "\n";
	}
	void scenario_set_reflection_atlas_size(const RID &, int p_size, int p_subdiv) override {
		told << "reflections " << p_size << " " << p_subdiv << "\n";
	}
	void scenario_set_environment(const RID &, const RID &p_environment) override {
		told << "environment " << p_environment.is_valid() << "\n";
	}
};

class Environments : public testing::Test {
	// Stands before `server` because members are made in order, and the server needs a current
	// rasterizer in its constructor. The comma turns the call into a value for the member.
	const bool made_current = (RasterizerHeadless::make_current(), true);

protected:
	MessageQueue queue;
	TellingServer server;

	static uint32_t get_usage(const Ref<Environment> &p_environment, const char *p_property) {
		List<PropertyInfo> properties;
		p_environment->get_property_list(&properties);
		for (const PropertyInfo &property : properties) {
			if (property.name == p_property) {
				return property.usage;
			}
		}
		// No case expects this value, so a misspelt or missing property fails the test.
		return ~0u;
	}
	void flush() { queue.flush(); }
};

TEST_F(Environments, SendWholeGroups) {
	Ref<Environment> environment(memnew(Environment));
	// The constructor sends its groups of settings whole. Reflections in screen space are not
	// among them until one of their properties is set.
	EXPECT_EQ(server.take(), R"(ambient_light 1 0.2
background 2
tonemap 3 0.8 1 0 0.05 8 0.5 0.4
adjustment 1 1 1 1.4 0
glow 1 20 1 1 0.2 2 1 2 12 0
fog_depth 1 10 100 1 0 1
)");
	// One changed property sends its whole group again, so the server never has to merge values.
	environment->set("ss_reflections_max_steps", 32);
	// Levels are bits: 20 is 4 + 16, levels 3 and 5. Level 1 was off already, so 20 is sent once
	// more, and level 7 adds 64 to make 84.
	environment->set("glow_levels/1", false);
	environment->set("glow_levels/7", true);
	environment->set("glow_hdr_scale", 3);
	environment->set("adjustment_contrast", 2);
	environment->set("auto_exposure_max_luma", 16);
	EXPECT_EQ(server.take(), R"(ssr 0 32 0.15 2 0.2 1
glow 1 20 1 1 0.2 2 1 2 12 0
glow 1 84 1 1 0.2 2 1 2 12 0
glow 1 84 1 1 0.2 2 1 3 12 0
adjustment 1 1 2 1.4 0
tonemap 3 0.8 1 0 0.05 16 0.5 0.4
)");
	// The angles are kept in radians or as a matrix at some point, so they come back close, not
	// equal.
	environment->set_sky_rotation_degrees(Vector3(30, -120, 15));
	EXPECT_LT(environment->get_sky_rotation_degrees().distance_to(Vector3(30, -120, 15)), 0.001);

	const Silence silence;
	Reports reports;
	// The property names count from 1 but the methods from 0, so "glow_levels/7" is index 6 and
	// index 7 is past the end.
	environment->set_glow_level(7, true);
	EXPECT_TRUE(reports.has("p_level = 7"));
	EXPECT_FALSE(environment->is_glow_level_enabled(-1));
}

TEST_F(Environments, HideWhatChangesNothing) {
	static constexpr uint32_t HIDDEN = PROPERTY_USAGE_NOEDITOR | PROPERTY_USAGE_ENGINE_INTERNAL;
	// The rows share one environment and run in order, so a later mode also proves that what an
	// earlier one hid comes back, such as the sky. In a hidden group the switch stays:
	// `fog_enabled` is shown while `fog_color` is not.
	static constexpr struct {
		Environment::BGMode mode;
		const char *property;
		uint32_t usage;
	} cases[] = {
		{ Environment::BG_CLEAR_COLOR, "background_sky", HIDDEN },
		{ Environment::BG_CLEAR_COLOR, "background_color", HIDDEN },
		{ Environment::BG_CLEAR_COLOR, "ambient_light_sky_contribution", HIDDEN },
		{ Environment::BG_CLEAR_COLOR, "background_camera_feed_id", PROPERTY_USAGE_NOEDITOR },
		{ Environment::BG_COLOR_SKY, "background_sky", PROPERTY_USAGE_DEFAULT },
		{ Environment::BG_COLOR_SKY, "background_sky_rotation", 0 },
		{ Environment::BG_COLOR_SKY, "background_color", PROPERTY_USAGE_DEFAULT },
		{ Environment::BG_SKY, "fog_color", HIDDEN },
		{ Environment::BG_SKY, "fog_enabled", PROPERTY_USAGE_DEFAULT },
		{ Environment::BG_SKY, "glow_levels/3", PROPERTY_USAGE_MARKED },
	};
	const Ref<Environment> environment(memnew(Environment));
	for (const auto &[mode, property, usage] : cases) {
		environment->set_background(mode);
		EXPECT_EQ(get_usage(environment, property), usage) << property;
	}
}

TEST_F(Environments, BelongToWorlds) {
	const Ref<World> world(memnew(World));
	EXPECT_EQ(server.take(), "reflections 2048 8\n");
	const Ref<Environment> environment(memnew(Environment));
	server.take();
	// Setting what is already there sends nothing, be it none or the same environment, so four
	// calls leave two lines.
	world->set_environment(Ref<Environment>());
	world->set_environment(environment);
	world->set_environment(environment);
	world->set_environment(Ref<Environment>());
	EXPECT_EQ(server.take(), "environment 1\nenvironment 0\n");
}

TEST_F(Environments, ShowPanoramas) {
	const Ref<PanoramaSky> sky(memnew(PanoramaSky));
	// Without a picture there is nothing to reflect; the size is just remembered and goes out with
	// the panorama.
	sky->set_radiance_size(Sky::RADIANCE_SIZE_512);
	EXPECT_EQ(server.take(), "");
	const Ref<ImageTexture> panorama(memnew(ImageTexture));
	sky->set_panorama(panorama);
	sky->set_radiance_size(Sky::RADIANCE_SIZE_32);
	// New pixels are reflected, too.
	panorama->create(8, 4, Image::FORMAT_RGB8);
	// Taking the panorama away sends an empty texture with size 0. The old picture must not be
	// listened to any more, so its new pixels below add no line.
	sky->set_panorama(Ref<Texture>());
	panorama->create(8, 4, Image::FORMAT_RGB8);
	EXPECT_EQ(server.take(), "sky 1 512\nsky 1 32\nsky 1 32\nsky 0 0\n");
	const Silence silence;
	// A size out of range is refused and the last good one stays.
	sky->set_radiance_size(Sky::RadianceSize(-1));
	EXPECT_EQ(sky->get_radiance_size(), Sky::RADIANCE_SIZE_32);
}

// Stands apart from the fixture because it needs a scene tree, whose steps let time pass for the
// sky.
TEST(PanoramaSky, ReflectsAFilmNowAndThen) {
	RasterizerHeadless::make_current();
	TellingServer server;
	SceneStage stage;
	const Ref<ImageTexture> film(memnew(ImageTexture));
	const Ref<PanoramaSky> sky(memnew(PanoramaSky));
	server.take();
	uint64_t &ticks = HeadlessOS::get()->fake_ticks;
	ticks = 1000000;
	sky->set_panorama(film);
	// A new picture comes with each of the first 40 steps. 12 steps are 192000 ticks, too early
	// for another reflection, and 13 are 208000. The 40 quiet steps give the last picture time to
	// follow.
	for (int i = 0; i < 80; ++i) {
		if (i < 40) {
			film->create(8, 4, Image::FORMAT_RGB8);
		}
		ticks += 16000;
		stage.step();
	}
	// The clock belongs to the shared system object, so it is set back for the tests that follow.
	ticks = 0;
	// The first picture, every 13th, and the last.
	EXPECT_EQ(server.take(), "sky 1 128\nsky 1 128\nsky 1 128\nsky 1 128\nsky 1 128\n");
}

TEST_F(Environments, PaintSkies) {
	const Ref<ProceduralSky> sky(memnew(ProceduralSky));
	EXPECT_TRUE(sky->get_sky_image().is_null());
	// Nothing is painted before the queue is flushed, so there is no picture and nothing to send
	// yet.
	sky->set_radiance_size(Sky::RADIANCE_SIZE_256);
	EXPECT_EQ(server.take(), "");
	flush();
	EXPECT_EQ(server.take(), "sky 1 256\n");

	const Ref<Image> image = sky->get_sky_image();
	// Three mantissas of 9 bits share an exponent of 5 bits. With exponent 16 and mantissa 256, a
	// channel is 256 * 2^(16 - 15 - 9) = 1, the white expected below.
	EXPECT_EQ(image->get_format(), Image::FORMAT_RGBE9995);
	EXPECT_EQ(image->get_size(), Vector2(1024, 512));
	EXPECT_FALSE(image->has_mipmaps());
	// Rows are 1024 pixels of 4 bytes: (341, 114) lies at (114 * 1024 + 341) * 4 = 468308. Copying
	// the bytes avoids reading them through a pointer of another type.
	const auto read = [&image](int p_x, int p_y) {
		uint32_t pixel;
		memcpy(&pixel, image->get_data().read().ptr() + (p_y * 1024 + p_x) * 4, 4);
		return pixel;
	};
	// The sun's centre is white.
	EXPECT_EQ(read(341, 114), 16u << 27 | 256 << 18 | 256 << 9 | 256);
	// The left and right edges meet behind the viewer, so a difference would be a visible seam,
	// here in the sun's own row.
	EXPECT_EQ(read(0, 114), read(1023, 114));
	// Column 5 is far from the sun at 341, which leaves the plain colors of the top row and the
	// bottom row. The packed format rounds, hence the tolerance.
	const auto expect_color = [&read](int p_y, const Color &p_color) {
		const Color color = Color::from_rgbe9995(read(5, p_y));
		EXPECT_NEAR(color.r, p_color.r, 0.002);
		EXPECT_NEAR(color.g, p_color.g, 0.002);
		EXPECT_NEAR(color.b, p_color.b, 0.002);
	};
	expect_color(0, Color(0.0213, 0.1621, 0.5333));
	expect_color(511, Color(0.1046, 0.1620, 0.1845));
}

TEST_F(Environments, PaintChangesTogether) {
	const Ref<ProceduralSky> sky(memnew(ProceduralSky));
	flush();
	server.take();
	// Ten changes before one flush ask for a single painting.
	for (int i = 0; i < 10; ++i) {
		sky->set_sun_latitude(i);
	}
	sky->set_texture_size(ProceduralSky::TEXTURE_SIZE_4096);
	flush();
	// The last picture alone reaches the reflections.
	sky->set_texture_size(ProceduralSky::TEXTURE_SIZE_256);
	std::string told;
	// Painting may finish after a flush has returned, so the queue is flushed until something
	// arrives. The one line then shows that the large picture was skipped.
	while (told.empty()) {
		flush();
		told = server.take();
	}
	EXPECT_EQ(told, "sky 1 128\n");
	EXPECT_EQ(sky->get_sky_image()->get_width(), 256);
	const Silence silence;
	// Neither a missing picture nor a size past the last one may replace what the sky has.
	sky->_thread_done(Ref<Image>());
	sky->set_texture_size(ProceduralSky::TEXTURE_SIZE_MAX);
	EXPECT_EQ(sky->get_texture_size(), ProceduralSky::TEXTURE_SIZE_256);

	// The reflections of a sky that never stops changing follow ten times a second.
	uint64_t &ticks = HeadlessOS::get()->fake_ticks;
	ticks = 1000000;
	sky->set_radiance_size(Sky::RADIANCE_SIZE_64);
	// The queue is not flushed in the loop, so this change stays unpainted and the sky counts as
	// still changing.
	sky->set_sky_energy(2);
	server.take();
	// 25 rounds of 10000 ticks make 250000. With 100000 between two reflections, two of them fit.
	for (int i = 0; i < 25; ++i) {
		ticks += 10000;
		sky->_thread_done(sky->get_sky_image());
	}
	ticks = 0;
	EXPECT_EQ(server.take(), "sky 1 64\nsky 1 64\n");

	// Gone while it is painted.
	Ref<ProceduralSky> gone(memnew(ProceduralSky));
	// The first painting is done here, so that the next flush starts one for the changed energy.
	flush();
	gone->set_sky_energy(2);
	flush();
	gone.unref();
	// The result may arrive when the sky no longer exists, and handling it must not reach into
	// freed memory.
	flush();
}
