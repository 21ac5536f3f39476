/*
 * Tests an audio player on a stage that mixes only when told to. Requests such as play(), seek()
 * and stop() are made between blocks, then stage.mix() returns a block of 1024 frames. The tone
 * has a constant level, so a change within the frames comes from the player's ramps, fades and
 * ends. A tone that runs out is reported only by stage.step(), which runs the tree and lets the
 * finished signal be counted. Positions are reckoned in frames, 44100 to the second.
 */
#include "scene/audio/audio_stream_player.h"
#include "tests/reports.h"
#include "tests/scene/scene_stage.h"
#include "tests/thread_costs.h"

#include <gtest/gtest.h>

constexpr float LEVEL = 0.5;
constexpr float NEAR = 0.001;

// The member initializers can call add() because the base stage is built before them. The stream
// is left to prepare(), so that a test can try a player without one.
struct PlayerStage : SceneStage {
	SignalCounter *finished = add<SignalCounter>();
	AudioStreamPlayer *player = add<AudioStreamPlayer>();

	using SceneStage::SceneStage;
	void prepare(int p_frames) {
		player->set_stream(make_tone(LEVEL, p_frames));
		player->connect("finished", finished, "count");
	}
};

TEST(AudioStreamPlayer, PlaysToTheEnd) {
	PlayerStage stage;
	stage.player->play();
	EXPECT_FALSE(stage.player->is_playing());
	stage.prepare(1500);
	stage.player->play();
	stage.step();
	EXPECT_TRUE(stage.player->is_playing());
	std::vector<AudioFrame> frames = stage.mix();
	EXPECT_NEAR(frames[0].l, LEVEL, NEAR);
	EXPECT_NEAR(frames[1023].r, LEVEL, NEAR);
	EXPECT_FLOAT_EQ(stage.player->get_playback_position(), 1024 / 44100.0f);
	frames = stage.mix();
	// The second block gets the remaining 1500 - 1024 = 476 frames, so 475 is the last that
	// sounds.
	EXPECT_NEAR(frames[475].l, LEVEL, NEAR);
	EXPECT_EQ(frames[476].l, 0);
	EXPECT_EQ(stage.finished->take(), 0);
	// It ends for all at once.
	EXPECT_TRUE(stage.player->is_playing());
	stage.step();
	stage.step();
	EXPECT_EQ(stage.finished->take(), 1);
	EXPECT_FALSE(stage.player->is_playing());

	// Again and again, while nobody stops it.
	stage.player->set_loop(true);
	// With 500 frames left the tone ends within the block, and step() starts it over. It must
	// restart from the beginning, not from 1000, or frame 1023 of the next block would be silent.
	stage.player->play(1000 / 44100.0f);
	stage.mix();
	stage.step();
	EXPECT_EQ(stage.finished->take(), 1);
	EXPECT_TRUE(stage.player->is_playing());
	EXPECT_NEAR(stage.mix()[1023].l, LEVEL, NEAR);

	// What a handler starts isn't started over.
	stage.player->connect("finished", stage.player, "play", { 700 / 44100.0 });
	stage.mix();
	stage.step();
	EXPECT_FLOAT_EQ(stage.player->get_playback_position(), 700 / 44100.0f);
	stage.player->disconnect("finished", stage.player, "play");
	stage.finished->take();
	// This ends even a looping player, and is reported like a tone that ran out.
	stage.player->stop();
	stage.mix();
	stage.step();
	EXPECT_EQ(stage.finished->take(), 1);
	EXPECT_FALSE(stage.player->is_playing());
}

TEST(AudioStreamPlayer, EndsThePauseOfTheTree) {
	PlayerStage stage;
	stage.prepare(1000000);
	AudioStreamPlayer *player = stage.player;
	// Tells whether a scene would save the pause. One that comes from the tree alone mustn't be
	// saved, or it would return as the game's own.
	const auto is_stored = [&] {
		List<PropertyInfo> properties;
		player->get_property_list(&properties);
		return std::any_of(properties.begin(), properties.end(),
				[](const PropertyInfo &p_property) { return p_property.name == "paused" && p_property.usage & PROPERTY_USAGE_STORAGE; });
	};
	for (const bool by_game : { false, true }) {
		SCOPED_TRACE(by_game);
		player->play();
		player->set_stream_paused(by_game);
		stage.tree->set_pause(true);
		EXPECT_TRUE(player->get_stream_paused());
		EXPECT_EQ(is_stored(), by_game);
		// Who may go on only now does so.
		stage.tree->get_root()->set_pause_mode(Node::PAUSE_MODE_PROCESS);
		EXPECT_EQ(player->get_stream_paused(), by_game);
		stage.tree->get_root()->set_pause_mode(Node::PAUSE_MODE_INHERIT);
		EXPECT_TRUE(player->get_stream_paused());
		// Elsewhere it doesn't hear of the end.
		stage.tree->get_root()->remove_child(player);
		stage.tree->get_root()->add_child(player);
		EXPECT_TRUE(player->get_stream_paused());
		// The tree goes on while the player is outside, so it has to find that out on entering. A
		// pause set by the game remains.
		stage.tree->get_root()->remove_child(player);
		stage.tree->set_pause(false);
		stage.tree->get_root()->add_child(player);
		EXPECT_EQ(player->get_stream_paused(), by_game);
		EXPECT_TRUE(is_stored());
	}
}

TEST(AudioStreamPlayer, CarriesOutRequestsInOneBlock) {
	PlayerStage stage;
	stage.prepare(100000);
	AudioStreamPlayer *player = stage.player;
	const auto play = [&] { player->play(); };
	// A second is 44100 frames, so after one more block the position is 45124.
	const auto play_late = [&] { player->play(1); };
	const auto seek = [&] { player->seek(1); };
	const auto stop = [&] { player->stop(); };
	const auto mix = [&] { stage.mix(); };
	const struct {
		bool was_playing;
		// Made without a block between them, unless one of them is mix. Order counts: a seek on a
		// stopped player is lost, so seek and play end at 1024, but play and seek at 45124.
		std::vector<std::function<void()>> requests;
		bool plays;
		// In frames, after the block.
		int position;
	} cases[] = {
		{ false, { play, stop }, false, 0 },
		{ false, { play, stop, play_late }, true, 45124 },
		{ false, { seek }, false, 0 },
		{ false, { seek, play }, true, 1024 },
		{ false, { play, seek }, true, 45124 },
		{ true, { stop }, false, 0 },
		{ true, { stop, play_late }, true, 45124 },
		{ true, { stop, seek }, false, 0 },
		{ true, { stop, mix, seek }, false, 0 },
		{ true, { seek }, true, 45124 },
		{ true, { play_late, stop }, false, 0 },
		{ true, { stop, play, stop }, false, 0 },
	};
	for (const auto &test : cases) {
		SCOPED_TRACE(testing::Message() << "case " << &test - cases);
		if (test.was_playing) {
			player->play();
			stage.mix();
		}
		for (const auto &request : test.requests) {
			request();
		}
		EXPECT_EQ(player->is_playing(), test.plays);
		stage.step();
		std::vector<AudioFrame> frames = stage.mix();
		EXPECT_EQ(player->is_playing(), test.plays);
		// The last frame lies well past a stop's fade, so it shows the final state alone.
		EXPECT_NEAR(frames[1023].l, test.plays ? LEVEL : 0, NEAR);
		if (test.plays) {
			EXPECT_NEAR(player->get_playback_position() * 44100, test.position, 1);
		}
		EXPECT_NEAR(stage.mix()[1023].l, test.plays ? LEVEL : 0, NEAR);
		stage.step();
		// One end is reported if something had been playing. A lone seek on a silent player adds
		// up to 1 and reports nothing; stop, play, stop on a sounding one adds up to 4 and still
		// reports a single end.
		EXPECT_EQ(stage.finished->take(), !test.plays && test.requests.size() + test.was_playing > 1);
		// Setting a stream, even the same one, ends playback, so the next case starts silent. The
		// block lets the fade run out, step() sends the signal and take() drops the count.
		player->set_stream(player->get_stream());
		stage.mix();
		stage.step();
		stage.finished->take();
	}
}

TEST(AudioStreamPlayer, FadesAndRamps) {
	PlayerStage stage;
	stage.prepare(1000000);
	AudioStreamPlayer *player = stage.player;
	player->play();
	stage.mix();

	// A volume is reached over the next block.
	player->set_volume_db(-6.0206);
	std::vector<AudioFrame> frames = stage.mix();
	EXPECT_NEAR(frames[0].l, LEVEL, NEAR);
	EXPECT_NEAR(frames[512].l, LEVEL * 0.75, NEAR);
	EXPECT_NEAR(stage.mix()[0].l, LEVEL / 2, NEAR);
	// NaN has to end in silence. The first block may still ramp, so the second is checked.
	player->set_volume_db(NAN);
	stage.mix();
	EXPECT_EQ(stage.mix()[5].l, 0);
	player->set_volume_db(0);
	stage.mix();

	// Expects a straight fade over p_frames, then silence. The player must be at full level
	// before. The last frame of a fade over 128 may still hold about 0.5 / 128 = 0.004, hence the
	// wider tolerance.
	const auto expect_fade = [&](int p_frames) {
		frames = stage.mix();
		EXPECT_NEAR(frames[0].l, LEVEL, NEAR);
		EXPECT_NEAR(frames[p_frames / 2].l, LEVEL / 2, NEAR);
		EXPECT_NEAR(frames[p_frames - 1].l, 0, 0.01);
		EXPECT_EQ(frames[p_frames].l, 0);
		EXPECT_EQ(stage.mix()[0].l, 0);
	};
	stage.tree->set_pause(true);
	expect_fade(128);
	stage.tree->set_pause(false);
	// Going on rises over the whole block, unlike the short fade into the pause.
	frames = stage.mix();
	EXPECT_NEAR(frames[512].l, LEVEL / 2, NEAR);

	player->stop();
	expect_fade(128);
	player->play();
	stage.mix();
	player->set_stream(nullptr);
	expect_fade(512);
	EXPECT_FALSE(player->is_playing());
	stage.step();
	// Two playbacks have ended since the last step(), by stop() and by the loss of the stream, yet
	// one signal comes.
	EXPECT_EQ(stage.finished->take(), 1);

	// What sounded fades while the new place sounds already.
	player->set_stream(SceneStage::make_tone(LEVEL, 100000));
	player->play();
	stage.mix();
	player->seek(1);
	frames = stage.mix();
	// Both places sound at full level in the first frame, 0.5 + 0.5. After 128 frames the old one
	// is gone.
	EXPECT_NEAR(frames[0].l, 2 * LEVEL, 0.001);
	EXPECT_NEAR(frames[128].l, LEVEL, NEAR);

	// Switched off it is silent and stays so.
	player->hvk_set_function_property_enable(false);
	EXPECT_FALSE(player->is_playing());
	player->play();
	stage.mix();
	EXPECT_EQ(stage.mix()[0].l, 0);
	player->hvk_set_function_property_enable(true);
	EXPECT_TRUE(player->is_playing());
}

TEST(AudioStreamPlayer, ChoosesSpeakersAndBus) {
	PlayerStage stage(AudioServer::SPEAKER_SURROUND_51);
	stage.prepare(1000000);
	AudioStreamPlayer *player = stage.player;
	player->play();
	const std::pair<AudioStreamPlayer::MixTarget, std::vector<bool>> cases[] = {
		{ AudioStreamPlayer::MIX_TARGET_STEREO, { true, false, false } },
		{ AudioStreamPlayer::MIX_TARGET_SURROUND, { true, true, true } },
		{ AudioStreamPlayer::MIX_TARGET_CENTER, { false, true, false } },
		{ AudioStreamPlayer::MixTarget(9), { false, false, false } },
	};
	for (const auto &[target, speakers] : cases) {
		player->set_mix_target(target);
		// The raw samples are needed here: six to a frame, in three pairs that begin at 0, 2 and
		// 4.
		const std::vector<int32_t> samples = stage.audio.mix(SceneStage::BLOCK);
		for (int i = 0; i < 3; ++i) {
			EXPECT_EQ(samples[i * 2] != 0, speakers[i]) << target << " " << i;
		}
	}

	stage.audio.server->add_bus();
	stage.audio.server->set_bus_name(1, "Music");
	player->set_bus("Music");
	player->set_mix_target(AudioStreamPlayer::MIX_TARGET_STEREO);
	EXPECT_EQ(player->get_bus(), "Music");
	stage.mix();
	// A level of 0.5 is about -6 dB, so a peak above -10 shows that the tone passes through this
	// bus.
	EXPECT_GT(stage.audio.server->get_bus_peak_volume_left_db(1, 0), -10);
	List<PropertyInfo> properties;
	player->get_property_list(&properties);
	for (const PropertyInfo &property : properties) {
		if (property.name == "bus") {
			EXPECT_EQ(property.hint_string, "Master,Music");
		}
	}
	stage.audio.server->remove_bus(1);
	EXPECT_EQ(player->get_bus(), "Master");
	EXPECT_NEAR(stage.mix()[0].l, LEVEL, NEAR);

	Reports reports;
	const Silence silence;
	player->set_pitch_scale(0);
	EXPECT_EQ(reports.take(), "AudioStreamPlayer::set_pitch_scale: Condition \"p_pitch_scale <= 0.0\" is true.");
	EXPECT_EQ(player->get_pitch_scale(), 1);
}

TEST(AudioStreamPlayer, MixesWithoutAllocationOrLock) {
	PlayerStage stage;
	std::vector<int32_t> samples(2 * SceneStage::BLOCK);
	// Takes what one block costs this thread. The buffer is allocated beforehand and the driver
	// called directly, so that the test adds no cost of its own.
	const auto measure = [&] {
		const ThreadCosts before = ThreadCosts::now();
		stage.audio.driver->mix(SceneStage::BLOCK, samples.data());
		const ThreadCosts after = ThreadCosts::now();
		return ThreadCosts{ after.allocations - before.allocations, after.locks - before.locks };
	};
	// The cost with nothing to play is the yardstick: starting, seeking, changing the stream, and
	// a start stopped within the same block must not add to it.
	const ThreadCosts idle = measure();
	stage.prepare(1000000);
	stage.player->play();
	EXPECT_EQ(measure(), idle);
	stage.player->seek(2);
	EXPECT_EQ(measure(), idle);
	stage.player->set_stream(stage.player->get_stream());
	EXPECT_EQ(measure(), idle);
	stage.player->play();
	stage.player->stop();
	EXPECT_EQ(measure(), idle);
}
