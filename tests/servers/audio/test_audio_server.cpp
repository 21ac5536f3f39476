/*
 * Mixes sound through the server without a device and compares the integers meant for the driver
 * with worked-out levels. Tone puts sound on a bus from a mixer callback, and the instances of
 * ProbeEffect note in it what they were given. The server mixes in blocks of 1024 frames and keeps
 * the rest of a block for the next call, so the tests often mix whole blocks to have a change
 * start at a known frame. A Tone has to go before its TestAudio, so it is declared after it.
 */
#include "core/engine/os.h"
#include "core/engine/project_settings.h"
#include "core/script/script_debugger.h"
#include "servers/audio/audio_bus_layout.h"
#include "servers/audio/audio_driver_dummy.h"
#include "servers/audio/effects/audio_effect_amplify.h"
#include "tests/headless_os.h"
#include "tests/reports.h"
#include "tests/test_audio.h"
#include "tests/thread_costs.h"

#include <gtest/gtest.h>
#include <thread>

// Adds the same level to every frame of a bus while it lives.
class Tone {
	AudioServer *server = AudioServer::get_singleton();

	static void _mix(void *p_tone) {
		const Tone *tone = static_cast<Tone *>(p_tone);
		// Looked up by name for each block, as buses move and are removed while a tone lives. A
		// name that isn't found gives bus 0, so the level then lands on the first bus.
		AudioFrame *frames = tone->server->thread_get_channel_mix_buffer(tone->server->find_bus_index(tone->bus), tone->channel);
		for (int i = 0; i < tone->server->thread_get_mix_buffer_size(); ++i) {
			frames[i] += tone->level;
		}
	}

public:
	StringName bus;
	AudioFrame level;
	int channel;

	Tone(const StringName &p_bus, const AudioFrame &p_level, int p_channel = 0) : bus(p_bus), level(p_level), channel(p_channel) {
		// The mixer keeps this pointer, so a Tone may not be copied or moved. The same function
		// with the same pointer is kept once, which is why a single removal in the destructor is
		// enough.
		server->add_callback(_mix, this);
		// Once is enough.
		server->add_callback(_mix, this);
	}
	~Tone() { server->remove_callback(_mix, this); }
};

// Keeps what it was given, and adds a level of its own.
class ProbeEffect : public AudioEffect {
	OBJECT_CLASS(ProbeEffect, AudioEffect);

public:
	float added = 0;
	// What the instances answer in process_silence(): whether they run when nothing comes in.
	bool is_on_silence = false;
	bool is_missing = false;
	// Of the last instance that ran.
	AudioFrame heard;
	int blocks = 0;

	Ref<AudioEffectInstance> instance() override;
};

class ProbeInstance : public AudioEffectInstance {
	OBJECT_CLASS(ProbeInstance, AudioEffectInstance);

public:
	// Keeps the effect alive as long as an instance is; the instances of all channel pairs write
	// their results there.
	Ref<ProbeEffect> base;

	void process(const AudioFrame *p_src_frames, AudioFrame *p_dst_frames, int p_frame_count) override {
		for (int i = 0; i < p_frame_count; ++i) {
			p_dst_frames[i] = p_src_frames[i] + base->added;
		}
		// What came in, before the own level is added. Needs at least one frame.
		base->heard = p_src_frames[p_frame_count - 1];
		++base->blocks;
	}
	bool process_silence() const override { return base->is_on_silence; }
};

Ref<AudioEffectInstance> ProbeEffect::instance() {
	if (is_missing) {
		return Ref<AudioEffectInstance>();
	}
	const Ref<ProbeInstance> made(memnew(ProbeInstance));
	made->base = Ref<ProbeEffect>(this);
	return made;
}

static std::string list_buses(const AudioServer *p_server) {
	std::string names;
	for (int i = 0; i < p_server->get_bus_count(); ++i) {
		names += (i ? "," : "") + std::string(p_server->get_bus_name(i).utf8().get_data());
	}
	return names;
}

// Full scale is 1048575 units of 2048.
static int32_t sample(float p_level) { return int32_t(p_level * 1048575.0f) * 2048; }

TEST(AudioServer, HandsBlocksToTheDriverInAnySlices) {
	TestAudio audio;
	EXPECT_EQ(audio.mix(100), std::vector<int32_t>(200));
	EXPECT_EQ(audio.server->get_bus_peak_volume_left_db(0, 0), -200);
	// Uses up the block begun above, so that the tone starts with a fresh one.
	audio.mix(924);

	Tone tone("Master", AudioFrame(0.5, -2));
	// The rest of a block is kept.
	EXPECT_EQ(audio.mix(1000)[1999], -2147481600);
	// 24 frames of the old block are left, so the change is heard from frame 24 on. There NAN
	// becomes silence on the left, while the right keeps its 0.25, a peak of 20 * log10(0.25) =
	// -12.04 dB. The -2 before it was clamped to full scale.
	tone.level = AudioFrame(NAN, 0.25);
	const std::vector<int32_t> samples = audio.mix(1500);
	EXPECT_EQ(samples[23 * 2], sample(0.5));
	EXPECT_EQ(samples[24 * 2], 0);
	EXPECT_EQ(samples[24 * 2 + 1], sample(0.25));
	EXPECT_NEAR(audio.server->get_bus_peak_volume_right_db(0, 0), -12.0412, 0.001);
}

TEST(AudioServer, SendsBusesToThoseBeforeThem) {
	TestAudio audio;
	AudioServer *server = audio.server;
	server->set_bus_count(4);
	for (int i = 1; i < 4; ++i) {
		server->set_bus_name(i, String::chr('A' + i - 1));
	}
	const Tone a("A", { 0.1, 0 }), b("B", { 0.2, 0 }), c("C", { 0.4, 0 });
	const auto mix = [&] { return audio.mix(1024)[2046] / 2147481600.0; };
	constexpr double CLOSE = 1e-5;

	// -20 dB leave a tenth of what goes through B. With C sent to the first bus the sum is 0.1 +
	// 0.02 + 0.4 = 0.52; with C sent to B it is 0.1 + (0.2 + 0.4) / 10 = 0.16. A name that is
	// empty, unknown or the bus's own leads to the first bus.
	server->set_bus_volume_db(2, -20);
	struct {
		const char *send_of_c;
		double result;
	} const cases[] = { { "Master", 0.52 }, { "B", 0.16 }, { "", 0.52 }, { "nobody", 0.52 }, { "C", 0.52 }, { "A", 0.52 } };
	for (const auto &test : cases) {
		server->set_bus_send(3, test.send_of_c);
		EXPECT_NEAR(mix(), test.result, CLOSE) << test.send_of_c;
	}
	// A bus behind: to the first one.
	server->set_bus_send(1, "B");
	EXPECT_NEAR(mix(), 0.52, CLOSE);

	// C still sends to A after the last case, so muting A silences both, and B's 0.02 remains.
	server->set_bus_mute(1, true);
	EXPECT_NEAR(mix(), 0.02, CLOSE);
	// "C" is heard through "A", with what is in it, although that is mute; "B" is not.
	server->set_bus_solo(3, true);
	EXPECT_NEAR(mix(), 0.5, CLOSE);
	server->set_bus_solo(3, false);

	// A bus that loses its last channel's worth of sound and one that moves are found at once.
	server->move_bus(3, 1);
	EXPECT_EQ(server->find_bus_index("C"), 1);
	EXPECT_EQ(server->find_bus_index("B"), 3);
	server->remove_bus(1);
	EXPECT_EQ(server->find_bus_index("B"), 2);
	// For a name that is gone, find_bus_index() falls back to the first bus, while get_bus_index()
	// tells that there is none.
	EXPECT_EQ(server->find_bus_index("C"), 0);
	EXPECT_EQ(server->get_bus_index("C"), -1);
}

TEST(AudioServer, RunsEffectsUntilTheirTailsEnd) {
	TestAudio audio;
	AudioServer *server = audio.server;
	const Ref<ProbeEffect> tail(memnew(ProbeEffect)), missing(memnew(ProbeEffect)), recorder(memnew(ProbeEffect));
	// An effect without an instance keeps its place in the list and must not stop those behind it;
	// so the tail has index 1 below.
	missing->is_missing = true;
	recorder->is_on_silence = true;
	server->add_bus();
	server->add_bus_effect(1, missing);
	server->add_bus_effect(1, tail);
	server->add_bus_effect(1, recorder);

	audio.mix(1024);
	EXPECT_EQ(tail->blocks, 0);
	EXPECT_EQ(recorder->blocks, 1);
	{
		const Tone tone("New Bus", { 0.5, 0.5 });
		server->set_bus_effect_enabled(1, 1, false);
		audio.mix(1024);
		EXPECT_EQ(tail->blocks, 0);
		server->set_bus_effect_enabled(1, 1, true);
		server->set_bus_bypass_effects(1, true);
		audio.mix(1024);
		// Still 2, from the block with the tail switched off: a bypass skips the recorder as well.
		EXPECT_EQ(recorder->blocks, 2);
		server->set_bus_bypass_effects(1, false);
		tail->added = 0.25;
		EXPECT_EQ(audio.mix(1024)[0], sample(0.75));
		EXPECT_EQ(recorder->heard, AudioFrame(0.75, 0.75));
	}
	// Only the tail is left. It keeps the bus alive while it is louder than -60 dB, and for 2 seconds more.
	EXPECT_EQ(audio.mix(1024)[0], sample(0.25));
	EXPECT_EQ(tail->heard, AudioFrame());
	// About -60.9 dB, just too quiet to keep the bus going.
	tail->added = 0.0009;
	const int first = tail->blocks;
	for (int i = 0; i < 200; ++i) {
		audio.mix(1024);
	}
	// 2 seconds are 88200 frames or 86.1 blocks, and a block is mixed whole, which makes 87. The
	// recorder goes on after that and hears zeros, without the tail's 0.0009.
	EXPECT_EQ(tail->blocks - first, 88200 / 1024 + 1);
	EXPECT_EQ(recorder->heard, AudioFrame());
	EXPECT_EQ(server->get_bus_peak_volume_left_db(1, 0), -200);
}

TEST(AudioServer, FollowsTheDriversSpeakers) {
	TestAudio audio(AudioServer::SPEAKER_SURROUND_31);
	const Ref<ProbeEffect> effect(memnew(ProbeEffect));
	audio.server->add_bus_effect(0, effect);
	const Ref<AudioEffectInstance> kept = audio.server->get_bus_effect_instance(0, 0, 1);
	audio.mix(1024);

	audio.driver->speaker_mode = AudioServer::SPEAKER_SURROUND_71;
	// Starts a new block, which is when the server takes up the four channel pairs. The instance
	// of a pair that was there before stays, and a new pair gets its own.
	audio.mix(1);
	EXPECT_EQ(audio.server->get_bus_channels(0), 4);
	EXPECT_TRUE(audio.server->get_bus_effect_instance(0, 0, 1) == kept);
	EXPECT_TRUE(audio.server->get_bus_effect_instance(0, 0, 3).is_valid());
	audio.mix(1023);
	const Tone tone("Master", { 0.5, 0.25 }, 3);
	const std::vector<int32_t> samples = audio.mix(1024);
	EXPECT_EQ(std::vector<int32_t>(samples.begin() + 8, samples.begin() + 16),
			std::vector<int32_t>({ 0, 0, 0, 0, 0, 0, sample(0.5), sample(0.25) }));
	// Pairs without sound are passed over: of the four instances one ran.
	EXPECT_EQ(effect->blocks, 1);
	EXPECT_TRUE(audio.server->thread_has_channel_mix_buffer(0, 3));
	EXPECT_FALSE(audio.server->thread_has_channel_mix_buffer(0, 4));
}

TEST(AudioServer, MixesWithoutAllocationsAndLocks) {
	TestAudio audio(AudioServer::SPEAKER_SURROUND_51);
	AudioServer *server = audio.server;
	server->set_bus_count(8);
	for (int i = 1; i < 8; ++i) {
		server->set_bus_name(i, "Bus");
		// Bus 7 goes to 3, then to 1, then to 0, so its solo has to let the whole chain through.
		// The server makes the equal names distinct, up to "Bus 7".
		server->set_bus_send(i, server->get_bus_name(i / 2));
		server->add_bus_effect(i, memnew(AudioEffectAmplify));
		server->add_bus_effect(i, memnew(AudioEffectAmplify));
	}
	server->set_bus_solo(7, true);
	const Tone tone("Bus 7", { 0.5, 0.5 }), other("Bus", { 0.5, 0.5 }, 2);
	std::vector<int32_t> samples(1000 * 6);
	// driver_process() is called directly, because mix() makes a vector, which would count. Slices
	// of 1000 frames end inside blocks, so both the kept rest and new blocks are covered.
	const ThreadCosts before = ThreadCosts::now();
	for (int i = 0; i < 10; ++i) {
		server->driver_process(1000, samples.data());
	}
	EXPECT_EQ(ThreadCosts::now(), before);
	EXPECT_EQ(samples[0], sample(0.5));
	// Both are noticed.
	audio.mix(1);
	EXPECT_NE(ThreadCosts::now(), before);
}

TEST(AudioServer, BusesChangeWhileItMixes) {
	TestAudio audio;
	AudioServer *server = audio.server;
	const Tone tone("Music", { 0.5, 0.5 });
	std::atomic<bool> is_over = false;
	// No level is checked here: both threads have to get to the end. The mixer uses audio and
	// is_over by reference, so it is joined before they go.
	std::thread mixer([&] {
		while (!is_over) {
			audio.mix(700);
			// As devices do: whoever takes a lock again at once never lets others have it.
			std::this_thread::sleep_for(std::chrono::microseconds(20));
		}
	});
	for (int i = 0; i < 300; ++i) {
		server->set_bus_count(2 + i % 5);
		const int last = server->get_bus_count() - 1;
		server->set_bus_name(last, "Music");
		server->set_bus_send(last, String("New Bus ") + itos(i % 4));
		server->add_bus_effect(last, memnew(AudioEffectAmplify));
		server->set_bus_effect_enabled(last, 0, i % 3);
		server->set_bus_solo(last, i % 2);
		server->move_bus(last, 1);
		server->set_bus_layout(server->generate_bus_layout());
		server->remove_bus(1);
	}
	is_over = true;
	mixer.join();
}

TEST(AudioServer, KeepsItsListOfBuses) {
	TestAudio audio;
	AudioServer *server = audio.server;
	Reports reports;
	const Silence silence;
	// Each step starts from the buses that the one before left, so their order matters. A null
	// list isn't compared. The target of a move is counted before the bus is taken out: from 1 to
	// 3 puts it in front of the one that was at 3, and -1 or the size puts it last.
	struct {
		void (*change)(AudioServer *p_server);
		const char *buses;
		const char *report;
	} const steps[] = {
		{ [](AudioServer *p) { p->add_bus(0); }, "Master,New Bus", "" },
		{ [](AudioServer *p) { p->add_bus(-5); }, "Master,New Bus,New Bus 2", "" },
		{ [](AudioServer *p) { p->add_bus(0); }, "Master,New Bus 3,New Bus,New Bus 2", "" },
		{ [](AudioServer *p) { p->remove_bus(2); }, "Master,New Bus 3,New Bus 2", "" },
		{ [](AudioServer *p) { p->add_bus(7); }, "Master,New Bus 3,New Bus 2,New Bus", "" },
		{ [](AudioServer *p) { p->move_bus(1, 3); }, "Master,New Bus 2,New Bus 3,New Bus", "" },
		{ [](AudioServer *p) { p->move_bus(3, 1); }, "Master,New Bus,New Bus 2,New Bus 3", "" },
		{ [](AudioServer *p) { p->move_bus(1, 4); }, "Master,New Bus 2,New Bus 3,New Bus", "" },
		{ [](AudioServer *p) { p->move_bus(1, -1); }, "Master,New Bus 3,New Bus,New Bus 2", "" },
		{ [](AudioServer *p) { p->set_bus_name(0, "Slave"); }, "Master,New Bus 3,New Bus,New Bus 2", "" },
		{ [](AudioServer *p) { p->set_bus_name(1, "Master"); }, "Master,Master 2,New Bus,New Bus 2", "" },
		// Its own name counts as taken.
		{ [](AudioServer *p) { p->set_bus_name(1, "Master"); }, "Master,Master 3,New Bus,New Bus 2", "" },
		{ [](AudioServer *p) { p->set_bus_count(2); }, "Master,Master 3", "" },
		{ [](AudioServer *p) { p->remove_bus(0); }, "Master,Master 3", "AudioServer::remove_bus: Condition \"p_index == 0\" is true." },
		{ [](AudioServer *p) { p->move_bus(0, 1); }, "Master,Master 3",
				"AudioServer::move_bus: Condition \"p_bus < 1 || p_bus >= buses.size()\" is true." },
		{ [](AudioServer *p) { p->move_bus(1, 0); }, "Master,Master 3",
				"AudioServer::move_bus: Condition \"p_to_pos != -1 && (p_to_pos < 1 || p_to_pos > buses.size())\" is true." },
		{ [](AudioServer *p) { p->set_bus_count(0); }, "Master,Master 3",
				"AudioServer::set_bus_count: Condition \"p_count < 1\" is true." },
		{ [](AudioServer *p) { p->set_bus_count(256); }, "Master,Master 3",
				"AudioServer::set_bus_count: Index p_count = 256 is out of bounds (256 = 256)." },
		{ [](AudioServer *p) { p->get_bus_name(2); }, "Master,Master 3",
				"AudioServer::get_bus_name: Index p_bus = 2 is out of bounds (buses.size() = 2)." },
		{ [](AudioServer *p) { p->add_bus_effect(9, nullptr); }, "Master,Master 3",
				"AudioServer::add_bus_effect: Condition \"p_effect.is_null()\" is true." },
		{ [](AudioServer *p) { p->set_global_rate_scale(0); }, "Master,Master 3",
				"AudioServer::set_global_rate_scale: Condition \"p_scale <= 0\" is true." },
		{ [](AudioServer *p) { p->set_bus_count(255); }, nullptr, "" },
	};
	for (const auto &step : steps) {
		step.change(server);
		if (step.buses) {
			EXPECT_EQ(list_buses(server), step.buses);
		}
		EXPECT_EQ(reports.take(), step.report);
		// Looking up a bus's name has to give that very bus, which fails if a name occurs twice or
		// the lookup is out of date.
		for (int i = 0; i < server->get_bus_count(); ++i) {
			EXPECT_EQ(server->find_bus_index(server->get_bus_name(i)), i);
		}
	}
	EXPECT_EQ(server->get_bus_send(2), "Master");
}

TEST(AudioServer, KeepsEffectsGoingWhenOthersComeAndGo) {
	TestAudio audio;
	AudioServer *server = audio.server;
	const Ref<AudioEffectAmplify> first(memnew(AudioEffectAmplify)), second(memnew(AudioEffectAmplify)), third(memnew(AudioEffectAmplify));
	server->add_bus_effect(0, second);
	Ref<AudioEffectInstance> instance = server->get_bus_effect_instance(0, 0);
	server->set_bus_effect_enabled(0, 0, false);
	EXPECT_TRUE(server->get_bus_effect_instance(0, 0) == instance);
	server->add_bus_effect(0, first, 0);
	server->add_bus_effect(0, third, -7);
	EXPECT_TRUE(server->get_bus_effect_instance(0, 1) == instance);
	EXPECT_TRUE(server->get_bus_effect(0, 0) == first && server->get_bus_effect(0, 1) == second && server->get_bus_effect(0, 2) == third);
	server->swap_bus_effects(0, 0, 1);
	EXPECT_TRUE(server->get_bus_effect(0, 0) == second);
	// A swap carries the effect and its disabled state along but makes a new instance, unlike
	// adding or removing others around it.
	EXPECT_FALSE(server->get_bus_effect_instance(0, 0) == instance);
	EXPECT_FALSE(server->is_bus_effect_enabled(0, 0));

	instance = server->get_bus_effect_instance(0, 2);
	Reports reports;
	const Silence silence;
	server->remove_bus_effect(0, 3);
	EXPECT_TRUE(reports.has("Index p_index = 3 is out of bounds (size() = 3)."));
	EXPECT_EQ(server->get_bus_effect_count(0), 3);
	server->remove_bus_effect(0, 0);
	EXPECT_TRUE(server->get_bus_effect_instance(0, 1) == instance);
}

TEST(AudioServer, LocksOnlyWhatItUnlocks) {
	TestAudio audio;
	// An unlock without a lock changes nothing. Locks are counted: after two of them and one
	// unlock it is still held.
	audio.server->unlock();
	audio.server->lock();
	audio.server->lock();
	audio.server->unlock();
	const auto is_free = [&] {
		bool result = false;
		// Asked from another thread, since the one that holds the lock could take it again.
		std::thread([&] { result = audio.driver->is_lock_free(); }).join();
		return result;
	};
	EXPECT_FALSE(is_free());
	audio.server->unlock();
	audio.server->unlock();
	EXPECT_TRUE(is_free());
}
