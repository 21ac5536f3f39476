/*
 * Checks streams frame by frame: conversion to the server's rate, random pitch and microphone
 * input. CountingPlayback numbers the source's frames, so a mixed level tells which of them was
 * reached, and it counts how often the resampler asked for more. The tests call start() and mix()
 * on the playbacks themselves instead of going through a bus.
 */
#include "core/engine/project_settings.h"
#include "servers/audio/streams/audio_stream_microphone.h"
#include "servers/audio/streams/audio_stream_random_pitch.h"
#include "tests/reports.h"
#include "tests/test_audio.h"
#include "tests/thread_costs.h"

#include <gtest/gtest.h>

// Left counts the source's frames from 1, right is a single pulse.
class CountingPlayback : public AudioStreamPlaybackResampled {
protected:
	// Called by the resampler for more source frames; it goes on where the last call ended.
	void _mix_internal(AudioFrame *p_buffer, int p_frames) override {
		for (int i = 0; i < p_frames; ++i, ++position) {
			p_buffer[i] = AudioFrame(position + 1, position == 10);
		}
		++refills;
	}
	float get_stream_sampling_rate() const override { return sampling_rate; }

public:
	float sampling_rate = 44100;
	int position = 0;
	int refills = 0;
	bool playing = false;

	void start(float p_from_pos) override {
		// Set before the resampling begins, so that frames drawn from then on start at p_from_pos.
		position = int(p_from_pos * sampling_rate);
		playing = true;
		_begin_resample();
	}
	void stop() override { playing = false; }
	bool is_playing() const override { return playing; }
	int get_loop_count() const override { return 0; }
	float get_playback_position() const override { return position / sampling_rate; }
	void seek(float p_time) override { start(p_time); }
};

class CountingStream : public AudioStream {
	OBJECT_CLASS(CountingStream, AudioStream);

public:
	Ref<AudioStreamPlayback> instance_playback() override { return memnew(CountingPlayback); }
	String get_stream_name() const override { return "Counting"; }
	float get_length() const override { return 3; }
};

TEST(AudioStream, IsConvertedToTheServersRate) {
	TestAudio audio;
	struct {
		float sampling_rate;
		float rate_scale;
		float global_scale;
		// After 1024 frames.
		int refills;
		// Left level of output frame 1023. The output is 2 frames late and the count starts at 1,
		// so at normal speed it is 1023 - 2 + 1 = 1022, and at half of it 511.5 - 2 + 1 = 510.5.
		// The source is read in blocks of 256, which makes 1024 / 256 + 1 = 5 refills. The global
		// scale divides the speed; with 0 or NAN it stands still.
		float last;
	} const cases[] = {
		{ 44100, 1, 1, 5, 1022 },
		{ 22050, 1, 1, 3, 510.5 },
		{ 44100, 2, 1, 9, 2045 },
		{ 44100, 2, 2, 5, 1022 },
		{ 0, 1, 1, 1, 0 },
		{ 44100, NAN, 1, 1, 0 },
		{ 44100, 300, 1, 1201, 306898 },
	};
	for (const auto &test : cases) {
		CountingPlayback playback;
		playback.sampling_rate = test.sampling_rate;
		audio.server->set_global_rate_scale(test.global_scale);
		playback.start(0);
		AudioFrame frames[1024];
		// Split in two, so the place in the source has to last from one call to the next.
		playback.mix(frames, test.rate_scale, 1000);
		playback.mix(frames + 1000, test.rate_scale, 24);
		EXPECT_EQ(playback.refills, test.refills) << test.sampling_rate << " x " << test.rate_scale;
		EXPECT_NEAR(frames[1023].l, test.last, 1e-4 * test.last + 0.01);
	}

	audio.server->set_global_rate_scale(1);
	CountingPlayback playback;
	playback.start(0);
	AudioFrame frames[1024];
	const ThreadCosts before = ThreadCosts::now();
	playback.mix(frames, 1, 1024);
	EXPECT_EQ(ThreadCosts::now(), before);
	// The interpolation is smooth, and 2 frames late.
	EXPECT_NEAR(frames[11].r, 0.188, 0.001);
	EXPECT_NEAR(frames[12].r, 0.623, 0.001);
	EXPECT_NEAR(frames[13].r, 0.188, 0.001);
	EXPECT_NEAR(frames[14].r, 0, 0.001);
	playback.stop();
	// Five refills gave 1280 frames and 1024 were played. The other 256 and the 2 of the delay
	// still come out, then silence, as a stopped playback isn't asked for more.
	playback.mix(frames, 1, 1024);
	EXPECT_NE(frames[257].l, 0);
	EXPECT_EQ(frames[259], AudioFrame());
	// Bounded, however fast.
	playback.start(0);
	playback.mix(frames, 1e30, 1024);
	EXPECT_LT(playback.refills, 10000);
}

TEST(AudioStream, PlaysAtARandomPitch) {
	// Held for longer than there is a mixer.
	Ref<AudioStreamPlayback> playback;
	TestAudio audio;
	Reports reports;
	const Silence silence;
	const Ref<AudioStreamRandomPitch> stream(memnew(AudioStreamRandomPitch)), outer(memnew(AudioStreamRandomPitch));
	EXPECT_EQ(stream->get_stream_name(), "RandomPitch");
	stream->set_random_pitch(0.5);
	EXPECT_EQ(stream->get_random_pitch(), 1);
	stream->set_random_pitch(2);

	playback = stream->instance_playback();
	AudioFrame frames[1024];
	// Has to be overwritten: without a stream inside, mixing writes silence.
	frames[5] = AudioFrame(1, 1);
	playback->start(0);
	playback->mix(frames, 1, 1024);
	EXPECT_EQ(frames[5], AudioFrame());
	EXPECT_FALSE(playback->is_playing());

	const Ref<CountingStream> counting(memnew(CountingStream));
	counting->set_name("Steps");
	stream->set_audio_stream(counting);
	EXPECT_EQ(stream->get_stream_name(), "Random: Steps");
	EXPECT_EQ(stream->get_length(), 3);
	EXPECT_FALSE(playback->is_playing());
	float lowest = 10, highest = 0;
	for (int i = 0; i < 200; ++i) {
		playback->start(0);
		playback->mix(frames, 1, 1024);
		// At pitch 1 this frame has 1022. Pitch 0.5 gives 510.5 / 1022 = 0.4995 and pitch 2 gives
		// 2045 / 1022 = 2.00098, hence the slack in the limits below.
		const float pitch = frames[1023].l / 1022;
		lowest = MIN(pitch, lowest);
		highest = MAX(pitch, highest);
	}
	EXPECT_GE(lowest, 0.499);
	EXPECT_LE(highest, 2.001);
	EXPECT_LT(lowest, 0.6);
	EXPECT_GT(highest, 1.9);

	// The mixer frees nothing of what it played before.
	stream->set_audio_stream(counting);
	const int object_count = ObjectDB::get_object_count();
	playback->start(0);
	EXPECT_EQ(ObjectDB::get_object_count(), object_count);

	outer->set_audio_stream(stream);
	// The outer stream already plays this one, so it would close a circle and is refused.
	stream->set_audio_stream(outer);
	EXPECT_EQ(
			reports.take(), "AudioStreamRandomPitch::set_audio_stream: Condition \"inner == this\" is true.: A stream can't play itself.");
	stream->set_audio_stream(nullptr);
	// What plays goes on.
	EXPECT_TRUE(playback->is_playing());
}

TEST(AudioStream, HearsTheMicrophone) {
	TestAudio audio;
	ProjectSettings *settings = ProjectSettings::get_singleton();
	Reports reports;
	const Silence silence;
	const Ref<AudioStreamMicrophone> stream(memnew(AudioStreamMicrophone));
	Ref<AudioStreamPlayback> playback = stream->instance_playback();
	playback->start(0);
	EXPECT_TRUE(reports.has("Need to enable Project settings > Audio > Enable Audio Input option to use capturing."));
	EXPECT_FALSE(playback->is_playing());

	settings->set("audio/enable_audio_input", true);
	audio.driver->input_buffer_init(1024);
	playback->start(0);
	// A second start must not begin another capture.
	playback->start(0);
	EXPECT_EQ(audio.driver->capture_count, 1);
	AudioFrame frames[1024];
	const auto capture = [&](int p_frames, float p_level) {
		for (int i = 0; i < p_frames; ++i) {
			// p_level has to stay below 1, which would be 2^31 and not fit an int32_t.
			audio.driver->input_buffer_write(int32_t(p_level * 0x1p31f));
			audio.driver->input_buffer_write(int32_t(-p_level * 0x1p31f));
		}
		playback->mix(frames, 1, 1024);
	};
	// Too little so far: half the ring of 4096 frames is less than 50 ms.
	capture(2000, 0.5);
	EXPECT_EQ(frames[1023], AudioFrame());
	// Now 3000 frames have come, more than the 2048 of half the ring.
	capture(1000, 0.5);
	EXPECT_NEAR(frames[1023].l, 0.5, 0.001);
	EXPECT_NEAR(frames[1023].r, -0.5, 0.001);

	// After a pause it goes on with what is new, and where nothing comes it is silent instead of playing what is old.
	audio.driver->input_buffer_init(44100);
	playback->stop();
	playback->start(0);
	capture(4000, 0.25);
	EXPECT_NEAR(frames[1023].l, 0.25, 0.001);
	capture(44100, 0.125);
	EXPECT_NEAR(frames[1023].l, 0.125, 0.001);
	// With the mix before, these take about 5120 of the 44100 frames written last, so silence here
	// means that the rest was skipped.
	for (int i = 0; i < 4; ++i) {
		capture(0, 0);
	}
	EXPECT_EQ(frames[1023], AudioFrame());
	capture(2300, 0.5);
	EXPECT_NEAR(frames[1023].l, 0.5, 0.001);
	// Capturing ends with the playback, although the stream is still there.
	playback = Ref<AudioStreamPlayback>();
	EXPECT_EQ(audio.driver->capture_count, 0);
	// The settings outlast this test.
	settings->set("audio/enable_audio_input", false);
}
