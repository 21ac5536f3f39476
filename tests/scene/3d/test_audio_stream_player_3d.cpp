/*
 * Checks what a 3D player sends to the speakers and buses, from its place, its settings and the
 * areas around it. SpaceStage brings up a physics server, a listening viewport, a camera and a
 * player with a steady tone. A test changes the scene, steps the stage so that the player takes
 * note, and mixes blocks to read the sound. Volumes move in ramps, so most of the checks go
 * through hear(), which waits until they are over. The last test mixes on a second thread while
 * players come and go.
 */
#include "scene/3d/audio/audio_stream_player_3d.h"
#include "scene/3d/audio/listener.h"
#include "scene/3d/camera.h"
#include "scene/3d/physics/area.h"
#include "servers/physics_3d/physics_server_sw.h"
#include "tests/reports.h"
#include "tests/scene/scene_stage.h"
#include "tests/thread_costs.h"

#include <gtest/gtest.h>
#include <thread>

constexpr float LEVEL = 0.25;
constexpr float NEAR = 0.001;

// As the first base of SpaceStage it is built before the scene stage and destroyed after it, so
// the nodes have a physics server for as long as they exist.
struct SpaceServer {
	PhysicsServer *space_server = memnew(PhysicsServerSW);

	SpaceServer() { space_server->init(); }
	~SpaceServer() {
		space_server->finish();
		memdelete(space_server);
	}
};

// A camera at the origin that looks along -Z.
struct SpaceStage : SpaceServer, SceneStage {
	SignalCounter *finished = add<SignalCounter>();
	Camera *camera = add<Camera>();
	AudioStreamPlayer3D *player = add<AudioStreamPlayer3D>();

	explicit SpaceStage(AudioServer::SpeakerMode p_mode = AudioServer::SPEAKER_MODE_STEREO) : SceneStage(p_mode) {
		tree->get_root()->set_as_audio_listener(true);
		player->connect("finished", finished, "count");
		player->set_stream(make_tone(LEVEL, 1000000));
	}
	// After the ramp.
	AudioFrame hear() {
		// A step hands the new state to the mixer, and the ramp to it fills the next block. Two
		// rounds let it run out, so the frame from the third block has the final volume.
		step();
		mix();
		step();
		mix();
		return mix()[500];
	}
};

TEST(AudioStreamPlayer3D, SoundsFromItsPlace) {
	SpaceStage stage;
	AudioStreamPlayer3D *player = stage.player;
	player->play();
	using Player = AudioStreamPlayer3D;
	const struct {
		Vector3 position;
		// At a distance of 2 the inverse model gives 1/2 and the inverse square 1/4. The
		// logarithmic one gives -20 * ln(2) = -13.86 dB, which is 0.2027.
		Player::AttenuationModel model;
		// With 0 there is no limit. Otherwise the sound fades in a line towards it: at 5 of 10
		// half is left, at 10 nothing.
		float max_distance;
		// Of the level.
		float left;
		// Straight ahead or behind, both sides get 1 / sqrt(2) = 0.7071, so that the power stays
		// the same. At the listener itself the limit of 3 dB is a factor of 1.4125, and 1.4125 *
		// 0.7071 = 0.9988.
		float right;
	} cases[] = {
		{ Vector3(0, 0, -1), Player::ATTENUATION_INVERSE_DISTANCE, 0, 0.7071, 0.7071 },
		{ Vector3(0, 0, 1), Player::ATTENUATION_INVERSE_DISTANCE, 0, 0.7071, 0.7071 },
		{ Vector3(2, 0, 0), Player::ATTENUATION_INVERSE_DISTANCE, 0, 0.0004, 0.5 },
		{ Vector3(-4, 0, 0), Player::ATTENUATION_INVERSE_DISTANCE, 0, 0.25, 0.0002 },
		{ Vector3(-2, 0, 0), Player::ATTENUATION_INVERSE_SQUARE_DISTANCE, 0, 0.25, 0.0002 },
		{ Vector3(-2, 0, 0), Player::ATTENUATION_LOGARITHMIC, 0, 0.2027, 0.0002 },
		{ Vector3(-5, 0, 0), Player::ATTENUATION_DISABLED, 10, 0.5, 0.0005 },
		{ Vector3(-10, 0, 0), Player::ATTENUATION_DISABLED, 10, 0, 0 },
		// No louder than 3 dB.
		{ Vector3(0, 0, 0), Player::ATTENUATION_INVERSE_DISTANCE, 0, 0.9988, 0.9988 },
		{ Vector3(NAN, 0, 0), Player::ATTENUATION_INVERSE_DISTANCE, 0, 0, 0 },
		{ Vector3(1, 0, 0), Player::ATTENUATION_INVERSE_DISTANCE, 0, 0.0009, 1 },
	};
	for (const auto &test : cases) {
		player->set_translation(test.position);
		player->set_attenuation_model(test.model);
		player->set_max_distance(test.max_distance);
		const AudioFrame heard = stage.hear();
		EXPECT_NEAR(heard.l, LEVEL * test.left, NEAR) << test.position.x << ", " << test.position.z;
		EXPECT_NEAR(heard.r, LEVEL * test.right, NEAR) << test.position.x << ", " << test.position.z;
	}
	player->set_translation(Vector3());
	player->set_unit_size(0);
	EXPECT_EQ(stage.hear().l, 0);
	player->set_unit_size(1);

	// Whoever listens turns around.
	player->set_translation(Vector3(1, 0, 0));
	// The player at +X is now on the left of the camera. The listener added below isn't turned, so
	// once it is current the sound is on the right again.
	stage.camera->set_rotation_degrees(Vector3(0, 180, 0));
	EXPECT_NEAR(stage.hear().l, LEVEL, NEAR);
	Listener *listener = stage.add<Listener>();
	listener->make_current();
	EXPECT_NEAR(stage.hear().r, LEVEL, NEAR);
	stage.tree->get_root()->set_as_audio_listener(false);
	EXPECT_EQ(stage.hear().r, 0);
}

TEST(AudioStreamPlayer3D, DampsHighFrequencies) {
	SpaceStage stage;
	AudioStreamPlayer3D *player = stage.player;
	// As high as it gets.
	PoolVector<uint8_t> data;
	for (int i = 0; i < 1000000; ++i) {
		// As signed bytes these are 32 and -32, so the sign flips with each sample.
		data.push_back(i % 2 ? 32 : 224);
	}
	const Ref<AudioStreamSample> hiss(memnew(AudioStreamSample));
	hiss->set_data(data);
	player->set_stream(hiss);
	player->set_attenuation_model(AudioStreamPlayer3D::ATTENUATION_DISABLED);
	player->set_translation(Vector3(0, 0, -1));
	player->play();
	const auto get_loudness = [&] { return std::abs(stage.hear().l); };
	const float full = get_loudness();
	EXPECT_GT(full, 0.1);
	// The listener is behind the node, which points to +Z: the cone follows the way of the sound from the listener.
	player->set_emission_angle_enabled(true);
	EXPECT_LT(get_loudness(), full / 2);
	player->set_rotation_degrees(Vector3(0, 180, 0));
	EXPECT_NEAR(get_loudness(), full, 0.01);
	// -20 dB is a tenth, yet less than a twentieth is left, because the filter damps high
	// frequencies more as the sound gets quieter. With the filter at 0 dB the plain tenth remains.
	player->set_unit_db(-20);
	EXPECT_LT(get_loudness(), full / 20);
	player->set_attenuation_filter_db(0);
	EXPECT_NEAR(get_loudness(), full / 10, 0.01);
}

TEST(AudioStreamPlayer3D, TakesTheBusesOfAnArea) {
	SpaceStage stage;
	AudioServer *server = stage.audio.server;
	server->set_bus_count(4);
	server->set_bus_name(1, "Cave");
	server->set_bus_name(2, "Voices");
	server->set_bus_name(3, "Echo");
	const RID shape = stage.space_server->shape_create(PhysicsServer::SHAPE_SPHERE);
	// A radius of 2 holds both the player at a distance of 1 and the listener at the origin.
	stage.space_server->shape_set_data(shape, 2);
	Area *area = stage.add<Area>();
	stage.space_server->area_add_shape(area->get_rid(), shape);
	stage.player->set_translation(Vector3(0, 0, -1));
	stage.player->set_bus("Voices");
	stage.player->play();
	const auto get_buses = [&] {
		stage.hear();
		std::string names;
		// Bus 0 is left out, as the others run into it and it would be heard each time.
		for (int i = 1; i < 4; ++i) {
			if (server->get_bus_peak_volume_left_db(i, 0) > -60) {
				names += server->get_bus_name(i).utf8().get_data()[0];
			}
		}
		return names;
	};
	EXPECT_EQ(get_buses(), "V");
	area->set_audio_bus("Cave");
	area->set_audio_bus_override(true);
	EXPECT_EQ(get_buses(), "C");
	area->set_use_reverb_bus(true);
	area->set_reverb_bus("Echo");
	area->set_reverb_amount(0.5);
	EXPECT_EQ(get_buses(), "CE");
	EXPECT_NEAR(server->get_bus_peak_volume_left_db(3, 0), server->get_bus_peak_volume_left_db(1, 0) - 6.02, 0.05);
	// From everywhere, as the listener is inside.
	area->set_reverb_uniformity(1);
	stage.player->set_max_db(0);
	EXPECT_EQ(get_buses(), "CE");
	// The tone of 0.25 is -12.04 dB. The second -12.04 dB is another factor of a quarter, half of
	// which comes from the reverb amount of 0.5.
	EXPECT_NEAR(server->get_bus_peak_volume_left_db(3, 0), -12.04 - 12.04, 0.1);
	area->set_audio_bus_override(false);
	EXPECT_EQ(get_buses(), "VE");
	stage.player->set_area_mask(2);
	EXPECT_EQ(get_buses(), "V");
	stage.player->set_area_mask(1);
	stage.hear();
	// The buses may go at any time, and so may the area.
	server->set_bus_count(1);
	// Mixes without a step first, while the player still holds the buses that are gone. After the
	// next steps it has to be heard on the one that is left.
	stage.mix();
	EXPECT_GT(stage.hear().l, 0);
	memdelete(area);
	EXPECT_GT(stage.hear().l, 0);
	stage.space_server->free(shape);
}

TEST(AudioStreamPlayer3D, UsesAllSpeakers) {
	SpaceStage stage(AudioServer::SPEAKER_SURROUND_71);
	stage.player->set_attenuation_model(AudioStreamPlayer3D::ATTENUATION_DISABLED);
	stage.player->play();
	const auto get_loudest = [&](const Vector3 &p_position) {
		stage.player->set_translation(p_position);
		stage.hear();
		const std::vector<int32_t> samples = stage.audio.mix(SceneStage::BLOCK);
		// Low frequencies come from everywhere.
		EXPECT_NEAR(samples[3] * 0x1p-31f, LEVEL, NEAR);
		int loudest = 0;
		for (int i = 0; i < 8; ++i) {
			// Channel 3 carries the full level wherever the player is and would win each time.
			loudest = i != 3 && samples[i] > samples[loudest] ? i : loudest;
		}
		return loudest;
	};
	EXPECT_EQ(get_loudest(Vector3(-3, 0, -3)), 0);
	EXPECT_EQ(get_loudest(Vector3(3, 0, -3)), 1);
	EXPECT_EQ(get_loudest(Vector3(0, 0, -3)), 2);
	EXPECT_EQ(get_loudest(Vector3(-3, 0, 3)), 4);
	EXPECT_EQ(get_loudest(Vector3(3, 0, 3)), 5);
	EXPECT_EQ(get_loudest(Vector3(-3, 0, 0)), 6);
	EXPECT_EQ(get_loudest(Vector3(3, 0, 0)), 7);
}

TEST(AudioStreamPlayer3D, PlaysRampsAndEnds) {
	SpaceStage stage;
	AudioStreamPlayer3D *player = stage.player;
	player->set_attenuation_model(AudioStreamPlayer3D::ATTENUATION_DISABLED);
	player->set_translation(Vector3(1, 0, 0));
	player->play(2);
	EXPECT_TRUE(player->is_playing());
	stage.step();
	EXPECT_FLOAT_EQ(player->get_playback_position(), 2);
	EXPECT_NEAR(stage.mix()[0].r, LEVEL, NEAR);
	player->set_attenuation_filter_db(0);
	player->set_unit_db(-6.0206);
	stage.step();
	const std::vector<AudioFrame> frames = stage.mix();
	// Half of the block is half of the ramp from 1 to 0.5, hence 0.75. The next block starts at
	// the target.
	EXPECT_NEAR(frames[512].r, LEVEL * 0.75, NEAR);
	EXPECT_NEAR(stage.mix()[0].r, LEVEL / 2, NEAR);
	stage.tree->set_pause(true);
	// A pause fades out within 128 frames, not over a block: at frame 64 half of LEVEL / 2 is
	// left. Coming back takes the whole block again.
	EXPECT_NEAR(stage.mix()[64].r, LEVEL / 4, NEAR);
	EXPECT_EQ(stage.mix()[0].r, 0);
	stage.tree->set_pause(false);
	EXPECT_NEAR(stage.mix()[512].r, LEVEL / 4, NEAR);

	std::vector<int32_t> samples(2 * SceneStage::BLOCK);
	stage.step();
	const ThreadCosts before = ThreadCosts::now();
	// Goes to the driver with a buffer made beforehand, because stage.mix() returns a vector and
	// would itself allocate.
	stage.audio.driver->mix(SceneStage::BLOCK, samples.data());
	EXPECT_EQ(ThreadCosts::now().allocations, before.allocations);

	// It ends where nobody listens, too.
	memdelete(stage.camera);
	player->set_stream(SceneStage::make_tone(LEVEL, 500));
	player->play();
	for (int i = 0; i < 4; ++i) {
		stage.step();
		stage.mix();
	}
	EXPECT_EQ(stage.finished->take(), 1);
	EXPECT_FALSE(player->is_playing());

	Reports reports;
	const Silence silence;
	// Each of these values is out of range and has to leave the old one in place.
	player->set_attenuation_model(AudioStreamPlayer3D::AttenuationModel(4));
	player->set_emission_angle(90.5);
	player->set_max_distance(-1);
	player->set_pitch_scale(0);
	EXPECT_EQ(player->get_attenuation_model(), AudioStreamPlayer3D::ATTENUATION_DISABLED);
	EXPECT_EQ(player->get_emission_angle(), 45);
	EXPECT_EQ(player->get_max_distance(), 0);
	EXPECT_EQ(player->get_pitch_scale(), 1);
	EXPECT_TRUE(reports.has("Condition \"p_angle < 0 || p_angle > 90\" is true."));
}

// While a device asks for sound on a thread of its own.
TEST(AudioStreamPlayer3D, MayMoveAndGoWhileItIsMixed) {
	SpaceStage stage;
	const Ref<AudioStreamSample> stream = SceneStage::make_tone(LEVEL, 3000);
	std::atomic<bool> is_done = false;
	std::thread device([&] {
		while (!is_done) {
			stage.mix();
		}
	});
	for (int i = 0; i < 200; ++i) {
		AudioStreamPlayer3D *player = stage.add<AudioStreamPlayer3D>();
		player->set_stream(stream);
		player->set_loop(true);
		player->play();
		for (int j = 0; j < 4; ++j) {
			player->set_translation(Vector3(i % 7 - 3, j, 1));
			stage.step();
		}
		// The player is freed in the middle of its looping sound, without a stop, while the other
		// thread may be mixing it.
		memdelete(player);
	}
	// The flag has to be set before the join, or the device never ends. The join has to come
	// before the stage goes, which the thread uses by reference.
	is_done = true;
	device.join();
}
