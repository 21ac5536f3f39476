/*
 * Checks how loud a 2D sound player is on each side, on which bus it sounds, and how it starts,
 * pauses, ramps and ends. The tests change a player in a small window, let a physics step hand a
 * new sound to the mixer, and compare frames of the mixed blocks with fractions of a steady tone.
 * So the order of steps and mixes matters in them. The last test mixes on a second thread while
 * the first one keeps changing the players.
 */
#include "scene/2d/audio/audio_stream_player_2d.h"
#include "scene/2d/physics/area_2d.h"
#include "scene/audio/audio_stream_player.h"
#include "scene/tree/canvas_layer.h"
#include "scene/worlds/world_2d.h"
#include "tests/reports.h"
#include "tests/scene/scene_stage.h"
#include "tests/thread_costs.h"

#include <gtest/gtest.h>
#include <thread>

constexpr float LEVEL = 0.5;
constexpr float NEAR = 0.001;

// A window of 400 x 300 pixels, heard from its centre.
struct PlaneStage : SceneStage {
	SignalCounter *finished = add<SignalCounter>();
	AudioStreamPlayer2D *player = add<AudioStreamPlayer2D>();

	PlaneStage() {
		tree->get_root()->set_size(Vector2(400, 300));
		player->connect("finished", finished, "count");
		player->set_stream(make_tone(LEVEL, 1000000));
		player->set_max_distance(100);
		player->set_position(Vector2(200, 150));
	}
	// The main viewport listens by itself.
	static void make_listening(Viewport *p_viewport) {
		p_viewport->set_size(Vector2(400, 300));
		p_viewport->set_as_audio_listener_2d(true);
	}
	// After the ramp.
	AudioFrame hear() {
		// A change takes a step to reach the mixer and one block to ramp to its new volume, so
		// only the last block is measured.
		step();
		mix();
		step();
		mix();
		return mix()[500];
	}
};

TEST(AudioStreamPlayer2D, SoundsFromItsPlace) {
	PlaneStage stage;
	AudioStreamPlayer2D *player = stage.player;
	player->play();
	// The distance to the centre (200, 150) counts as (1 - distance / 100) ^ attenuation: 50 away
	// gives 0.5, or 0.25 with attenuation 2, and each side gets half of it. With attenuation 0 the
	// sound keeps its full level up to 100 and is silent at 101. The side comes from x / 400: at
	// 140 the right gets 0.35 and the left 0.65.
	const struct {
		Vector2 position;
		float attenuation;
		// Of the level.
		float left;
		float right;
	} cases[] = {
		{ Vector2(200, 150), 1, 0.5, 0.5 },
		{ Vector2(200, 200), 1, 0.25, 0.25 },
		{ Vector2(200, 200), 2, 0.125, 0.125 },
		{ Vector2(200, 250), 1, 0, 0 },
		{ Vector2(200, 250), 0, 0.5, 0.5 },
		{ Vector2(200, 251), 0, 0, 0 },
		{ Vector2(140, 150), 0, 0.65, 0.35 },
		{ Vector2(NAN, 0), 1, 0, 0 },
	};
	for (const auto &test : cases) {
		player->set_position(test.position);
		player->set_attenuation(test.attenuation);
		const AudioFrame heard = stage.hear();
		EXPECT_NEAR(heard.l, LEVEL * test.left, NEAR) << test.position.x << ", " << test.position.y;
		EXPECT_NEAR(heard.r, LEVEL * test.right, NEAR) << test.position.x << ", " << test.position.y;
	}

	// Where the viewport looks; far out all of it comes from one side.
	player->set_max_distance(10000);
	player->set_attenuation(0);
	player->set_position(Vector2(-300, 0));
	EXPECT_NEAR(stage.hear().l, LEVEL, NEAR);
	EXPECT_EQ(stage.hear().r, 0);
	// The view moves the player from x = -300 to 200, the middle of the window, so both sides
	// share it again.
	stage.tree->get_root()->set_canvas_transform(Transform2D(0, Vector2(500, 0)));
	EXPECT_NEAR(stage.hear().l, LEVEL / 2, NEAR);

	// Every viewport of the same world adds what it hears, up to the eighth.
	Viewport *root = stage.tree->get_root();
	Viewport *window = stage.add<Viewport>();
	PlaneStage::make_listening(window);
	// -40 dB is a hundredth, so one viewport gives LEVEL / 200 on each side, and even eight
	// together stay far below full scale.
	player->set_volume_db(-40);
	EXPECT_NEAR(stage.hear().l, LEVEL / 200, NEAR / 100);
	for (int count = 2; count < 11; ++count) {
		// They hang in the window because a viewport can't take the world of its parent, as the
		// end of this test shows. The root counts as the first.
		Viewport *viewport = stage.add<Viewport>(window);
		PlaneStage::make_listening(viewport);
		viewport->set_canvas_transform(root->get_canvas_transform());
		viewport->set_world_2d(root->get_world_2d());
		EXPECT_NEAR(stage.hear().l, MIN(count, 8) * LEVEL / 200, NEAR / 100) << count;
	}
	Reports reports;
	const Silence silence;
	window->set_world_2d(root->get_world_2d());
	EXPECT_TRUE(reports.has("Unable to use parent world as world_2d"));
	EXPECT_NE(window->get_world_2d(), root->get_world_2d());
}

TEST(AudioStreamPlayer2D, StaysOnItsLayer) {
	PlaneStage stage;
	CanvasLayer *layer = stage.add<CanvasLayer>();
	stage.player->get_parent()->remove_child(stage.player);
	layer->add_child(stage.player);
	stage.player->play();
	stage.tree->get_root()->set_canvas_transform(Transform2D(0, Vector2(500, 0)));
	EXPECT_NEAR(stage.hear().l, LEVEL / 2, NEAR);
	// Now the layer moves along with the view: the player is at x = 700, 500 from the centre and
	// so beyond its 100.
	layer->set_follow_viewport(true);
	EXPECT_EQ(stage.hear().l, 0);
}

TEST(AudioStreamPlayer2D, TakesTheBusOfAnArea) {
	PlaneStage stage;
	AudioServer *server = stage.audio.server;
	server->set_bus_count(3);
	server->set_bus_name(1, "Cave");
	server->set_bus_name(2, "Voices");
	const RID shape = stage.physics->circle_shape_create();
	stage.physics->shape_set_data(shape, 20);
	Area2D *area = stage.add<Area2D>();
	stage.physics->area_add_shape(area->get_rid(), shape);
	area->set_audio_bus_name("Cave");
	area->set_audio_bus_override(true);
	// 30 from the player with a radius of 20, so it doesn't reach it yet; at 160 below it does.
	area->set_position(Vector2(200, 180));
	stage.player->set_bus("Voices");
	stage.player->play();
	const auto loudest = [&] {
		stage.hear();
		// Bus 0 is left out, since the others may end there. The tone in the centre peaks at 0.25,
		// about -12 dB, well above the limit.
		for (int i = 1; i < 3; ++i) {
			if (server->get_bus_peak_volume_left_db(i, 0) > -30) {
				return server->get_bus_name(i);
			}
		}
		return String("none");
	};
	EXPECT_EQ(loudest(), "Voices");
	area->set_position(Vector2(200, 160));
	EXPECT_EQ(loudest(), "Cave");
	// The area is still on its first layer, which this mask doesn't have. Layer 6 below is binary
	// 110 and shares the bit of 2.
	stage.player->set_area_mask(2);
	EXPECT_EQ(loudest(), "Voices");
	area->set_collision_layer(6);
	EXPECT_EQ(loudest(), "Cave");
	area->set_audio_bus_override(false);
	EXPECT_EQ(loudest(), "Voices");
	// The buses may go at any time.
	server->set_bus_count(1);
	stage.mix();
	EXPECT_GT(stage.hear().l, 0);
	stage.physics->free(shape);
}

TEST(AudioStreamPlayer2D, TakesPausesAndJumpsBetweenBlocks) {
	PlaneStage stage;
	AudioStreamPlayer2D *player = stage.player;
	player->play(2);
	player->seek(3);
	stage.step();
	EXPECT_FLOAT_EQ(player->get_playback_position(), 3);
	// It waits for its first block.
	stage.tree->set_pause(true);
	EXPECT_EQ(stage.mix()[0].l, 0);
	EXPECT_FLOAT_EQ(player->get_playback_position(), 3);
	stage.tree->set_pause(false);
	EXPECT_NEAR(stage.mix()[0].l, LEVEL / 2, NEAR);
	// Too short to be heard.
	stage.tree->set_pause(true);
	stage.tree->set_pause(false);
	EXPECT_NEAR(stage.mix()[0].l, LEVEL / 2, NEAR);
	// A new sound doesn't come from where the last one was.
	player->stop();
	player->set_position(Vector2(200, 200));
	player->play();
	stage.step();
	EXPECT_NEAR(stage.mix()[0].l, LEVEL / 4, NEAR);
}

TEST(AudioStreamPlayer2D, PlaysRampsAndEnds) {
	PlaneStage stage;
	AudioStreamPlayer2D *player = stage.player;
	player->play(2);
	EXPECT_TRUE(player->is_playing());
	// The next physics step hands it over.
	EXPECT_EQ(stage.mix()[0].l, 0);
	stage.step();
	EXPECT_FLOAT_EQ(player->get_playback_position(), 2);
	EXPECT_NEAR(stage.mix()[0].l, LEVEL / 2, NEAR);

	player->set_volume_db(-6.0206);
	stage.step();
	std::vector<AudioFrame> frames = stage.mix();
	EXPECT_NEAR(frames[0].l, LEVEL / 2, NEAR);
	// The volume is halved over a whole block, of which this is the middle: 0.375 lies between 0.5
	// and 0.25.
	EXPECT_NEAR(frames[512].l, LEVEL * 0.375, NEAR);
	EXPECT_NEAR(stage.mix()[0].l, LEVEL / 4, NEAR);

	stage.tree->set_pause(true);
	frames = stage.mix();
	EXPECT_NEAR(frames[64].l, LEVEL / 8, NEAR);
	EXPECT_EQ(frames[128].l, 0);
	EXPECT_EQ(stage.mix()[0].l, 0);
	stage.tree->set_pause(false);
	EXPECT_NEAR(stage.mix()[512].l, LEVEL / 8, NEAR);

	player->stop();
	EXPECT_FALSE(player->is_playing());
	EXPECT_EQ(stage.mix()[0].l, 0);
	stage.step();
	// Only a sound that runs out tells of its end, not one that is stopped.
	EXPECT_EQ(stage.finished->take(), 0);

	player->set_stream(SceneStage::make_tone(LEVEL, 500));
	player->play();
	stage.step();
	stage.mix();
	stage.step();
	stage.step();
	EXPECT_EQ(stage.finished->take(), 1);
	EXPECT_FALSE(player->is_playing());
	player->set_loop(true);
	player->play();
	for (int i = 0; i < 10; ++i) {
		stage.step();
		stage.mix();
	}
	EXPECT_GE(stage.finished->take(), 4);
	player->seek(-3);
	player->set_loop(false);
	for (int i = 0; i < 3; ++i) {
		stage.step();
		stage.mix();
	}
	EXPECT_FALSE(player->is_playing());

	std::vector<int32_t> samples(2 * SceneStage::BLOCK);
	ThreadCosts before = ThreadCosts::now();
	// The driver is called directly, as the vector that stage.mix() returns would be allocated and
	// counted too.
	stage.audio.driver->mix(SceneStage::BLOCK, samples.data());
	const uint64_t idle_locks = ThreadCosts::now().locks - before.locks;
	player->play();
	stage.step();
	before = ThreadCosts::now();
	stage.audio.driver->mix(SceneStage::BLOCK, samples.data());
	EXPECT_EQ(ThreadCosts::now().allocations, before.allocations);
	EXPECT_EQ(ThreadCosts::now().locks - before.locks, idle_locks);
}

// Both kinds of player, while a device asks for sound on a thread of its own.
TEST(AudioStreamPlayer2D, MayChangeWhileItIsMixed) {
	PlaneStage stage;
	AudioStreamPlayer *plain = stage.add<AudioStreamPlayer>();
	const Ref<AudioStreamSample> streams[] = { SceneStage::make_tone(LEVEL, 5000), SceneStage::make_tone(LEVEL, 100) };
	std::atomic<bool> is_done = false;
	std::thread device([&] {
		while (!is_done) {
			stage.mix();
		}
	});
	uint32_t state = 1;
	const auto change = [&](auto *p_player) {
		state = state * 1664525 + 1013904223;
		// The upper three bits choose, and four of their eight values play. The next bit picks the
		// stream or the pause.
		switch (state >> 29) {
			case 0: p_player->set_stream(streams[state >> 28 & 1]); break;
			case 1: p_player->stop(); break;
			case 2: p_player->seek(0.01); break;
			case 3: p_player->set_stream_paused(state >> 28 & 1); break;
			default: p_player->play();
		}
	};
	for (int i = 0; i < 500; ++i) {
		change(stage.player);
		change(plain);
		stage.step();
	}
	// The last word counts, whatever the mixer was at.
	for (int i = 0; i < 50; ++i) {
		const auto play = [&](auto *p_player) {
			// The changes above may have left it paused, and the loop below would then never end.
			p_player->set_stream_paused(false);
			p_player->set_stream(streams[1]);
			p_player->stop();
			p_player->play();
		};
		stage.finished->take();
		play(stage.player);
		play(plain);
		while (stage.player->is_playing() || plain->is_playing()) {
			stage.step();
		}
		stage.step();
		// Only the 2D player is connected to the counter.
		EXPECT_EQ(stage.finished->take(), 1);
	}
	// The thread has to end before the stage it uses goes, and before its own object does.
	is_done = true;
	device.join();
}
