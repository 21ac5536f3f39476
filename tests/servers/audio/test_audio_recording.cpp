/*
 * Pushes frames block by block through the audio effects and the generator stream and compares
 * what they captured, recorded, analysed or played with worked-out numbers. Each test makes a
 * TestAudio first; those for effects then take an instance and feed it through process(), which
 * also checks that the sound passes unchanged and without allocations or locks in the calling
 * thread. The recorder collects its frames in another thread, so get_recording() waits for them.
 * Within a test the steps build on each other: rings stay filled and settings stay set.
 */
#include "core/engine/os.h"
#include "servers/audio/effects/audio_effect_capture.h"
#include "servers/audio/effects/audio_effect_record.h"
#include "servers/audio/effects/audio_effect_spectrum_analyzer.h"
#include "servers/audio/effects/audio_stream_generator.h"
#include "tests/headless_os.h"
#include "tests/reports.h"
#include "tests/test_audio.h"
#include "tests/thread_costs.h"

#include <cmath>
#include <gtest/gtest.h>

// As the mixer does it; what comes out is what went in.
static void process(const Ref<AudioEffectInstance> &p_instance, const std::vector<AudioFrame> &p_frames) {
	// Filled with a level that no test feeds in, so that a frame left unwritten is noticed. The
	// vector is made before the costs are taken, as its allocation would count.
	std::vector<AudioFrame> output(p_frames.size(), AudioFrame(9, 9));
	const ThreadCosts before = ThreadCosts::now();
	p_instance->process(p_frames.data(), output.data(), int(p_frames.size()));
	EXPECT_EQ(ThreadCosts::now(), before);
	for (size_t i = 0; i < p_frames.size(); ++i) {
		// Compared by bytes, since a NAN, which one of the tests feeds in, is unequal to itself. A
		// failed ASSERT leaves this function but not the test that called it.
		ASSERT_EQ(memcmp(&output[i], &p_frames[i], sizeof(AudioFrame)), 0) << i;
	}
}

TEST(AudioEffectCapture, GivesWholeBlocksInOrder) {
	TestAudio audio;
	const Ref<AudioEffectCapture> capture(memnew(AudioEffectCapture));
	Reports reports;
	const Silence silence;
	EXPECT_EQ(capture->get_frames_available(), 0);
	EXPECT_EQ(capture->get_buffer(1).size(), 0);
	EXPECT_EQ(reports.take(),
			"AudioEffectCapture::get_frames_available: Condition \"!buffer_initialized\" is true. Returned: 0\n"
			"AudioEffectCapture::get_buffer: Condition \"!buffer_initialized\" is true. Returned: PoolVector2Array()");
	// None of these lengths gives an instance: zero, negative and NAN end in the same report as
	// one that is far too long.
	for (float seconds : { 0.0f, -1.0f, 1e9f, NAN }) {
		capture->set_buffer_length(seconds);
		EXPECT_TRUE(capture->instance().is_null());
		EXPECT_TRUE(reports.has("target_buffer_size >= (1 << 27)")) << seconds;
	}
	reports.take();
	capture->set_buffer_length(0.1);

	// Silence is captured, too.
	audio.server->add_bus_effect(0, capture);
	audio.mix(1024);
	// 0.1 s at 44100 Hz are 4410 frames, and the ring takes the next power of two.
	EXPECT_EQ(capture->get_buffer_length_frames(), 8192);
	EXPECT_EQ(capture->get_frames_available(), 1024);

	// A new instance empties the ring, but the 1024 silent frames stay in the count of pushed
	// ones.
	const Ref<AudioEffectInstance> instance = capture->instance();
	EXPECT_EQ(capture->get_frames_available(), 0);
	std::vector<AudioFrame> block(1000);
	for (int i = 0; i < 10; ++i) {
		for (int j = 0; j < 1000; ++j) {
			block[j] = AudioFrame(float(i * 1000 + j), -float(j));
		}
		process(instance, block);
	}
	// Eight blocks of 1000 leave fewer than 200 places in the ring, so the ninth and tenth are
	// dropped whole: 2000 discarded, and 1024 + 8000 = 9024 pushed.
	EXPECT_EQ(capture->get_frames_available(), 8000);
	EXPECT_EQ(capture->get_pushed_frames(), 9024);
	EXPECT_EQ(capture->get_discarded_frames(), 2000);
	EXPECT_EQ(capture->get_buffer(0).size(), 0);
	EXPECT_EQ(capture->get_buffer(8001).size(), 0);
	EXPECT_TRUE(reports.empty());
	for (int count : { -1, 8192 }) {
		EXPECT_EQ(capture->get_buffer(count).size(), 0);
		EXPECT_TRUE(reports.has("Index p_frames")) << reports.take();
	}
	// Reading takes frames out. The first 1001 end with frame 1000, which opens the second block;
	// the other 6999 end with frame 7999, the last of the eighth, and leave nothing.
	EXPECT_EQ(capture->get_buffer(1001)[1000], Vector2(1000, 0));
	EXPECT_EQ(capture->get_buffer(6999)[6998], Vector2(7999, -999));
	EXPECT_FALSE(capture->can_get_buffer(1));
}

// Waits for the thread that collects the frames.
static Ref<AudioStreamSample> get_recording(const Ref<AudioEffectRecord> &p_record, int p_bytes) {
	const Silence silence;
	// p_bytes has to be what the recorded frames come to in the format set, such as 4 bytes for a
	// stereo frame of 16 bits. The wait has no limit, so a larger number would hang the test.
	while (true) {
		const Ref<AudioStreamSample> recording = p_record->get_recording();
		if (recording.is_valid() && recording->get_data().size() >= p_bytes) {
			return recording;
		}
		std::this_thread::yield();
	}
}

static std::vector<int> get_bytes(const Ref<AudioStreamSample> &p_sample) {
	std::vector<int> bytes;
	const PoolVector<uint8_t> data = p_sample->get_data();
	for (uint8_t byte : data.read()) {
		bytes.push_back(byte);
	}
	return bytes;
}

// With 5.1 speakers a bus has three channel pairs, and the effect has an instance for each. The
// tone is on pair 0 alone, so a recording of another pair would be silent.
TEST(AudioEffectRecord, HearsTheFrontSpeakers) {
	TestAudio audio(AudioServer::SPEAKER_SURROUND_51);
	const Ref<AudioEffectRecord> record(memnew(AudioEffectRecord));
	audio.server->add_bus_effect(0, record);
	const auto play = [](void *) {
		std::fill_n(AudioServer::get_singleton()->thread_get_channel_mix_buffer(0, 0), 1024, AudioFrame(0.5, 0.5));
	};
	audio.server->add_callback(play, nullptr);
	record->set_recording_active(true);
	audio.mix(1024);
	// 1024 frames of 4 bytes. Byte 1 is the high one of the first left sample: 0.5 * 32768 =
	// 0x4000.
	EXPECT_EQ(get_bytes(get_recording(record, 4096))[1], 0x40);
}

TEST(AudioEffectRecord, Records) {
	TestAudio audio;
	const Ref<AudioEffectRecord> record(memnew(AudioEffectRecord));
	Reports reports;
	{
		const Silence silence;
		record->set_recording_active(true);
		EXPECT_TRUE(record->get_recording().is_null());
		EXPECT_EQ(reports.take(),
				"AudioEffectRecord::set_recording_active: Recording should not be set as active before Quenra has initialized.\n"
				"AudioEffectRecord::get_recording: Condition \"current_instance.is_null()\" is true. Returned: 0");
		EXPECT_FALSE(record->is_recording_active());
	}
	const Ref<AudioEffectInstance> instance = record->instance();
	// Comes before the start, so its 0.25 must not turn up in the bytes below.
	process(instance, { AudioFrame(0.25, 0.25) });
	record->set_recording_active(true);
	EXPECT_TRUE(record->is_recording_active());
	process(instance, { AudioFrame(0.5, -0.5), AudioFrame(1, -1) });
	process(instance, { AudioFrame(0.004, NAN) });

	const Ref<AudioStreamSample> recording = get_recording(record, 12);
	// Left and right alternate, low byte first, scaled by 32768 and clamped: -0.5 gives 0xc000, 1
	// gives 0x7fff, 0.004 gives 131, and NAN becomes 0.
	EXPECT_EQ(get_bytes(recording), (std::vector{ 0, 0x40, 0, 0xc0, 0xff, 0x7f, 0, 0x80, 131, 0, 0, 0 }));
	EXPECT_TRUE(recording->is_stereo());
	EXPECT_EQ(recording->get_mix_rate(), 44100);
	// The same three frames can be had again in another format. With 8 bits the signed high byte
	// stays, so 131 turns into 0.
	record->set_format(AudioStreamSample::FORMAT_8_BITS);
	EXPECT_EQ(get_bytes(record->get_recording()), (std::vector{ 0x40, 0xc0, 0x7f, 0x80, 0, 0 }));
	record->set_format(AudioStreamSample::FORMAT_IMA_ADPCM);
	std::vector<int> bytes = get_bytes(record->get_recording());
	// A head of 4 bytes for each channel, zero here, and then half a byte per sample. Three frames
	// are rounded up to four, so 8 + 4 = 12.
	EXPECT_EQ(bytes.size(), 12);
	bytes.resize(8);
	EXPECT_EQ(bytes, std::vector(8, 0));
	record->set_format(AudioStreamSample::Format(7));
	reports.take();
	{
		const Silence silence;
		EXPECT_EQ(record->get_recording()->get_data().size(), 0);
	}
	EXPECT_EQ(reports.take(), "AudioEffectRecord::get_recording: Format not implemented.");

	// A new start forgets what was there, and another instance ends the recording.
	record->set_format(AudioStreamSample::FORMAT_8_BITS);
	record->set_recording_active(true);
	process(instance, { AudioFrame(0.25, 0.5) });
	// The earlier recording has 6 bytes in this format; if it were kept, the wait would end at
	// once with the wrong ones. 0.25 * 128 = 32.
	EXPECT_EQ(get_bytes(get_recording(record, 2)), (std::vector{ 32, 64 }));
	const Ref<AudioEffectInstance> other = record->instance();
	EXPECT_FALSE(record->is_recording_active());
	process(instance, { AudioFrame(0.25, 0.5) });
	// Still running when its effect goes.
	record->set_recording_active(true);
}

TEST(AudioEffectRecord, GivesBackALongSound) {
	TestAudio audio;
	const Ref<AudioEffectRecord> record(memnew(AudioEffectRecord));
	record->set_format(AudioStreamSample::FORMAT_IMA_ADPCM);
	const Ref<AudioEffectInstance> instance = record->instance();
	record->set_recording_active(true);
	std::vector<AudioFrame> frames;
	// An odd number, so the data are padded: 8 bytes of heads and 40002 for the frames make the
	// 40010 waited for below.
	for (int i = 0; i < 40001; ++i) {
		frames.push_back(AudioFrame(0.5f * std::sin(i * 0.02f), 0.25f * std::sin(i * 0.03f)));
	}
	process(instance, frames);
	const Ref<AudioStreamSample> recording = get_recording(record, 40010);
	record->set_recording_active(false);

	const Ref<AudioStreamPlayback> playback = recording->instance_playback();
	playback->start();
	// Each byte is decoded into one frame, those of the heads included, so input frame i comes out
	// at i + 8 and 8 + 40001 frames are mixed.
	std::vector<AudioFrame> played(40009);
	playback->mix(played.data(), 1, int(played.size()));
	// The heads are played, too.
	for (size_t i = 100; i < frames.size(); ++i) {
		// The first 100 are left out, as the coder starts from its smallest step and needs some
		// frames to catch up with the wave.
		ASSERT_NEAR(played[i + 8].l, frames[i].l, 0.01) << i;
		ASSERT_NEAR(played[i + 8].r, frames[i].r, 0.01) << i;
	}
}

static Ref<AudioStreamGeneratorPlayback> make_generator(float p_mix_rate, float p_buffer_length) {
	const Ref<AudioStreamGenerator> generator(memnew(AudioStreamGenerator));
	generator->set_mix_rate(p_mix_rate);
	generator->set_buffer_length(p_buffer_length);
	return generator->instance_playback();
}

TEST(AudioStreamGenerator, PlaysWhatIsPushed) {
	TestAudio audio;
	const struct {
		float mix_rate, buffer_length;
		// Frames that fit in at first. The ring is the power of two above rate * length, and one
		// place stays free: 22050 gives 32768 - 1, and so does 16384, though it is a power of two
		// itself. Products below 1 and NAN leave no room.
		int room;
	} sizes[] = { { 44100, 0.5, 32767 }, { 16384, 1, 32767 }, { 192000, 10, 2097151 }, { 20, 0.01, 0 }, { -100, 1, 0 }, { NAN, 1, 0 } };
	for (const auto &size : sizes) {
		EXPECT_EQ(make_generator(size.mix_rate, size.buffer_length)->get_frames_available(), size.room) << size.mix_rate;
	}
	Reports reports;
	const Silence silence;
	EXPECT_TRUE(make_generator(1e9, 1).is_null());
	EXPECT_TRUE(reports.has("target_buffer_size"));
	reports.take();

	const Ref<AudioStreamGeneratorPlayback> playback = make_generator(44100, 0.02);
	PoolVector<Vector2> frames;
	for (int i = 0; i < 1024; ++i) {
		frames.push_back(Vector2(1, 0.5));
	}
	// A buffer goes in whole or not at all: one frame too many leaves the room as it was. An empty
	// one succeeds even when the ring is full.
	EXPECT_FALSE(playback->push_buffer(frames));
	EXPECT_EQ(playback->get_frames_available(), 1023);
	frames.resize(1023);
	EXPECT_TRUE(playback->push_buffer(frames));
	EXPECT_FALSE(playback->push_frame(Vector2()));
	EXPECT_TRUE(playback->push_buffer(PoolVector<Vector2>()));

	std::vector<AudioFrame> mixed(1100);
	const ThreadCosts before = ThreadCosts::now();
	playback->start();
	EXPECT_EQ(playback->get_playback_position(), 0);
	playback->mix(mixed.data(), 1, 1024);
	EXPECT_EQ(ThreadCosts::now(), before);
	EXPECT_NEAR(mixed[1000].l, 1, 1e-5);
	EXPECT_NEAR(mixed[1000].r, 0.5, 1e-5);
	EXPECT_NEAR(playback->get_playback_position(), 4 * 256 / 44100.0, 1e-6);
	// The last block of the sound lacked a frame; the next is empty.
	EXPECT_EQ(playback->get_skips(), 2);
	EXPECT_EQ(playback->get_frames_available(), 1023);

	playback->push_frame(Vector2(1, 1));
	// Refused while it plays, so the frame just pushed stays in; after the stop it works.
	playback->clear_buffer();
	EXPECT_EQ(reports.take(), "AudioStreamGeneratorPlayback::clear_buffer: Condition \"active\" is true.");
	EXPECT_EQ(playback->get_frames_available(), 1022);
	playback->stop();
	playback->mix(mixed.data(), 1, 1100);
	EXPECT_EQ(mixed.back(), AudioFrame());
	playback->clear_buffer();
	EXPECT_EQ(playback->get_frames_available(), 1023);
	EXPECT_EQ(playback->get_playback_position(), 0);
	EXPECT_EQ(playback->get_skips(), 2);
}

using Analyzer = AudioEffectSpectrumAnalyzerInstance;

TEST(AudioEffectSpectrumAnalyzer, TellsFrequenciesApart) {
	TestAudio audio;
	const Ref<AudioEffectSpectrumAnalyzer> effect(memnew(AudioEffectSpectrumAnalyzer));
	// Always the latest.
	effect->set_tap_back_pos(-100);
	const Ref<Analyzer> analyzer = effect->instance();
	EXPECT_EQ(analyzer->get_magnitude_for_frequency_range(0, 44100), Vector2());

	// Whole waves in 2048 frames, so the tone falls on a single band, number 100, at about 2153
	// Hz.
	constexpr int TONE = 100;
	std::vector<AudioFrame> frames;
	for (int i = 0; i < 2048; ++i) {
		const float sample = float(std::sin(i * 2 * 3.14159265358979 * TONE / 2048));
		frames.push_back(AudioFrame(sample, sample / 2));
	}
	// At the default size of 1024 a spectrum takes 2048 frames; with one less there is none yet.
	process(analyzer, { frames.begin(), frames.end() - 1 });
	EXPECT_EQ(analyzer->get_magnitude_for_frequency_range(0, 44100), Vector2());
	process(analyzer, { frames.back() });

	const auto get = [&](int p_from, int p_to, Analyzer::MagnitudeMode p_mode) {
		// The half keeps the frequency away from the edge of its band, which is 21.5 Hz wide.
		const auto to_hz = [](int p_index) { return (float(p_index) + 0.5f) * 44100 / 2048; };
		return analyzer->get_magnitude_for_frequency_range(to_hz(p_from), to_hz(p_to), p_mode);
	};
	const struct {
		int from, to;
		Analyzer::MagnitudeMode mode;
		// Right is half of it, like the tone. The average over bands 98 to 102 is (0.25 + 0 + 0.5
		// + 0 + 0.25) / 5 = 0.2, also with the ends swapped. Ends outside the spectrum are
		// clamped, and an unknown mode counts as the maximum.
		float left;
	} cases[] = {
		{ TONE, TONE, Analyzer::MAGNITUDE_MAX, 0.5 },
		{ TONE, TONE, Analyzer::MAGNITUDE_AVERAGE, 0.5 },
		{ TONE + 1, TONE + 1, Analyzer::MAGNITUDE_MAX, 0 },
		// What the window makes of a tone.
		{ TONE + 2, TONE + 2, Analyzer::MAGNITUDE_MAX, 0.25 },
		{ TONE + 3, 5000, Analyzer::MAGNITUDE_MAX, 0 },
		{ TONE - 2, TONE + 2, Analyzer::MAGNITUDE_AVERAGE, 0.2 },
		{ TONE + 2, TONE - 2, Analyzer::MAGNITUDE_AVERAGE, 0.2 },
		{ -5000, 5000, Analyzer::MagnitudeMode(9), 0.5 },
		{ 3000, 5000, Analyzer::MAGNITUDE_MAX, 0 },
	};
	for (const auto &test : cases) {
		const Vector2 got = get(test.from, test.to, test.mode);
		EXPECT_NEAR(got.x, test.left, 1e-4) << test.from << " to " << test.to;
		EXPECT_NEAR(got.y, test.left / 2, 1e-4) << test.from << " to " << test.to;
	}

	Reports reports;
	const Silence silence;
	for (int size : { -1, 5 }) {
		effect->set_fft_size(AudioEffectSpectrumAnalyzer::FFT_Size(size));
		EXPECT_TRUE(reports.has("p_fft_size")) << reports.take();
		EXPECT_EQ(effect->get_fft_size(), AudioEffectSpectrumAnalyzer::FFT_SIZE_1024);
	}
	for (float seconds : { -5.0f, float(NAN) }) {
		effect->set_buffer_length(seconds);
		const Ref<Analyzer> shortest = effect->instance();
		process(shortest, frames);
		EXPECT_NEAR(shortest->get_magnitude_for_frequency_range(0, 44100).x, 0.5, 1e-4);
	}
	// The mixer waits while it is made.
	effect->set_buffer_length(1e30f);
	const uint64_t usage = Memory::get_mem_usage();
	const Ref<Analyzer> longest = effect->instance();
	EXPECT_LT(Memory::get_mem_usage() - usage, 1u << 26);
}

TEST(AudioEffectSpectrumAnalyzer, LooksBack) {
	// A spectrum counts for 2.048 s, so that the time this test takes is nothing.
	TestAudio audio(AudioServer::SPEAKER_MODE_STEREO, 125);
	const Ref<AudioEffectSpectrumAnalyzer> effect(memnew(AudioEffectSpectrumAnalyzer));
	effect->set_fft_size(AudioEffectSpectrumAnalyzer::FFT_SIZE_256);
	effect->set_buffer_length(7);
	const Ref<Analyzer> analyzer = effect->instance();
	for (int i = 1; i <= 6; ++i) {
		// 512 frames make one spectrum of this size. Seven seconds hold four of them, so levels 3
		// to 6 are kept.
		process(analyzer, std::vector(512, AudioFrame(float(i), 0)));
	}
	const float latency = float(audio.server->get_output_latency());
	// The latency is added because the analyzer takes it off. The 0.1 leaves 0.2 s for the test
	// itself before a newer spectrum would be picked. Positions wrap around the four: 4.1 back is
	// the newest again, and 40001.1 is the same as 1.1.
	for (const auto &[spectra_back, level] :
			std::vector<std::pair<double, float>>{ { -3, 6 }, { 0.1, 6 }, { 1.1, 5 }, { 3.1, 3 }, { 4.1, 6 }, { 4e4 + 1.1, 5 } }) {
		effect->set_tap_back_pos(float(spectra_back * 2.048) + latency);
		EXPECT_NEAR(analyzer->get_magnitude_for_frequency_range(0, 0).x, level, 1e-4) << spectra_back;
	}
	// What was heard later is shown later.
	effect->set_tap_back_pos(float(3.1 * 2.048) + latency);
	// One spectrum later, in microseconds: the same position now points 2.1 back, to level 4
	// instead of 3.
	HeadlessOS::get()->fake_ticks = OS::get_singleton()->get_ticks_usec() + 2048000;
	EXPECT_NEAR(analyzer->get_magnitude_for_frequency_range(0, 0).x, 4, 1e-4);
	HeadlessOS::get()->fake_ticks = 0;
	for (float seconds : { float(INFINITY), float(NAN) }) {
		effect->set_tap_back_pos(seconds);
		EXPECT_GT(analyzer->get_magnitude_for_frequency_range(0, 0).x, 2);
	}
}
