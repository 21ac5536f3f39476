/*
 * Plays, seeks, loops and saves small handmade samples and compares the results with numbers
 * worked out beforehand. The tests make a TestAudio first, then a stream, and take a playback from
 * it. A block is pulled from the playback and turned into integers, and the next block goes on
 * where it stopped. Some tests also change the stream while its playback is in use.
 */
#include "servers/audio/streams/audio_stream_sample.h"
#include "tests/reports.h"
#include "tests/temporary_dir.h"
#include "tests/test_audio.h"
#include "tests/thread_costs.h"

#include <gtest/gtest.h>

using Format = AudioStreamSample::Format;
using LoopMode = AudioStreamSample::LoopMode;

// Packs the values as raw data: two bytes each for 16 bits, low byte first, so 16384 becomes 0x00
// 0x40, and one byte for other formats. For ADPCM a value is therefore a byte with two codes, not
// a sample.
static Ref<AudioStreamSample> make_sample(Format p_format, const std::vector<int> &p_samples) {
	const Ref<AudioStreamSample> stream(memnew(AudioStreamSample));
	PoolVector<uint8_t> data;
	for (int sample : p_samples) {
		data.push_back(uint8_t(sample));
		if (p_format == AudioStreamSample::FORMAT_16_BITS) {
			data.push_back(uint8_t(sample >> 8));
		}
	}
	stream->set_format(p_format);
	stream->set_data(data);
	return stream;
}

// The left samples of one block, in units of 1 / 32767.
static std::vector<int> mix(const Ref<AudioStreamPlayback> &p_playback, int p_count, float p_rate_scale = 1) {
	// Filled with 9, far outside the range of sound, so that a frame left unwritten shows up as
	// 294903.
	std::vector<AudioFrame> frames(p_count, AudioFrame(9, 9));
	p_playback->mix(frames.data(), p_rate_scale, p_count);
	std::vector<int> samples;
	for (const AudioFrame &frame : frames) {
		samples.push_back(int(std::lround(frame.l * 32767)));
	}
	return samples;
}

TEST(AudioStreamSample, InterpolatesAndEnds) {
	TestAudio audio;
	const Ref<AudioStreamSample> stream = make_sample(AudioStreamSample::FORMAT_16_BITS, { 0, 16384, -32768, 300 });
	const Ref<AudioStreamPlayback> playback = stream->instance_playback();
	EXPECT_EQ(mix(playback, 3), (std::vector{ 0, 0, 0 }));
	EXPECT_FALSE(playback->is_playing());

	playback->start();
	// Half speed reads positions 0, 0.5, 1 and 1.5; the last lies between 16384 and -32768, which
	// gives -8192. The next block begins at frame 2.
	EXPECT_EQ(mix(playback, 4, 0.5), (std::vector{ 0, 8192, 16384, -8192 }));
	EXPECT_FLOAT_EQ(playback->get_playback_position(), 2 / 44100.0f);
	EXPECT_EQ(mix(playback, 4), (std::vector{ -32768, 300, 0, 0 }));
	EXPECT_FALSE(playback->is_playing());
	// The end is only found when there is more to fill.
	playback->start();
	mix(playback, 4);
	EXPECT_TRUE(playback->is_playing());
	EXPECT_EQ(mix(playback, 2), (std::vector{ 0, 0 }));

	// The slowest rate goes on, too; the fastest ends.
	for (float rate_scale : { 0.0f, -1.0f, NAN }) {
		playback->start();
		// The next value, 8192, is halfway from 0 to 16384, so these 4096 frames move on by half a
		// source frame. The smallest step is thus 1/8192, and zero, negative and NaN rates all
		// fall back to it.
		mix(playback, 4096, rate_scale);
		EXPECT_EQ(mix(playback, 1), (std::vector{ 8192 }));
	}
	playback->start();
	EXPECT_EQ(mix(playback, 3, INFINITY), (std::vector{ 0, 0, 0 }));
	EXPECT_FALSE(playback->is_playing());

	// Every sample is exact, in both channels.
	const Ref<AudioStreamSample> stereo = make_sample(AudioStreamSample::FORMAT_16_BITS, { -32768, 32767, 1, -12345, 3, 21845 });
	stereo->set_stereo(true);
	const Ref<AudioStreamPlayback> both = stereo->instance_playback();
	both->start();
	AudioFrame frames[3];
	both->mix(frames, 1, 3);
	EXPECT_EQ(frames[0], AudioFrame(float(-32768 / 32767.0), 1));
	EXPECT_EQ(frames[1], AudioFrame(float(1 / 32767.0), float(-12345 / 32767.0)));
	EXPECT_EQ(frames[2], AudioFrame(float(3 / 32767.0), float(21845 / 32767.0)));
	EXPECT_EQ(make_sample(AudioStreamSample::FORMAT_8_BITS, { -128 })->get_length(), 1 / 44100.0f);
}

TEST(AudioStreamSample, Loops) {
	TestAudio audio;
	// Each case plays six frames, 0 to 50, from the start. Forward from 1 to 4 plays frame 4 and
	// goes on at 5 - 3 = 2. Backward from 2 to 6 at 2.5 begins at 0 + 4 = 4; then 1.5 + 4 = 5.5
	// lies between the last frame and the loop's first: (50 + 20) / 2 = 35. An empty or reversed
	// loop ends the playback, and an unknown mode acts as forward.
	const struct {
		LoopMode mode;
		int begin;
		int end;
		float rate_scale;
		std::vector<int> samples;
		bool goes_on;
	} cases[] = {
		{ AudioStreamSample::LOOP_FORWARD, 1, 4, 1, { 0, 10, 20, 30, 40, 20, 30, 40, 20 }, true },
		{ AudioStreamSample::LOOP_FORWARD, 1, 4, 1.5, { 0, 15, 30, 15, 30, 15 }, true },
		{ AudioStreamSample::LOOP_PING_PONG, 1, 4, 1, { 0, 10, 20, 30, 40, 30, 20, 10, 20, 30, 40, 30 }, true },
		{ AudioStreamSample::LOOP_BACKWARD, 0, 4, 1, { 0, 30, 20, 10, 0, 30 }, true },
		// Up to the last frame.
		{ AudioStreamSample::LOOP_FORWARD, 1, 6, 1, { 0, 10, 20, 30, 40, 50, 10, 20 }, true },
		{ AudioStreamSample::LOOP_FORWARD, 2, 6, 1.5, { 0, 15, 30, 45, 20, 35, 50, 25 }, true },
		{ AudioStreamSample::LOOP_PING_PONG, 0, 6, 1, { 0, 10, 20, 30, 40, 50, 50, 50, 40 }, true },
		{ AudioStreamSample::LOOP_BACKWARD, 2, 6, 2.5, { 40, 35, 30, 45, 20 }, true },
		// Longer steps than the loop.
		{ AudioStreamSample::LOOP_FORWARD, 2, 4, 7, { 0, 30, 20, 30, 20 }, true },
		{ AudioStreamSample::LOOP_PING_PONG, 2, 4, 7, { 0, 20, 40, 20, 40 }, true },
		{ AudioStreamSample::LOOP_BACKWARD, 2, 4, 7, { 40, 30, 40 }, true },
		// Beyond the data, reversed, empty.
		{ AudioStreamSample::LOOP_FORWARD, -100, 1 << 30, 1, { 0, 10, 20, 30, 40, 50, 0, 10, 20 }, true },
		{ AudioStreamSample::LOOP_FORWARD, 1 << 30, 1 << 30, 1, { 0, 10, 20, 30, 40, 50, 0, 0 }, false },
		{ AudioStreamSample::LOOP_FORWARD, 4, 2, 1, { 0, 10, 20, 0 }, false },
		{ AudioStreamSample::LOOP_PING_PONG, 0, 0, 1, { 0, 0, 0 }, false },
		{ AudioStreamSample::LOOP_BACKWARD, 0, -5, 1, { 0, 0, 0 }, false },
		{ LoopMode(77), 0, 3, 1, { 0, 10, 20, 30, 10 }, true },
	};
	for (const auto &test : cases) {
		SCOPED_TRACE(testing::Message() << test.mode << " from " << test.begin << " to " << test.end << " x " << test.rate_scale);
		const Ref<AudioStreamSample> stream = make_sample(AudioStreamSample::FORMAT_16_BITS, { 0, 10, 20, 30, 40, 50 });
		stream->set_loop_mode(test.mode);
		stream->set_loop_begin(test.begin);
		stream->set_loop_end(test.end);
		const Ref<AudioStreamPlayback> playback = stream->instance_playback();
		playback->start();
		EXPECT_EQ(mix(playback, int(test.samples.size()), test.rate_scale), test.samples);
		EXPECT_EQ(playback->is_playing(), test.goes_on);
		// In many small blocks, at changing speeds, with data that comes and goes: nothing else is read.
		playback->start();
		// Blocks of 0 to 6 frames at rates from 0 to 11. No values are compared; the point is that
		// a position kept from one block may no longer lie in the data of the next.
		for (int i = 0; i < 1000; ++i) {
			mix(playback, i % 7, (i * 37 % 100) / 9.0f);
			stream->set_format(Format(i / 50 % 4));
			stream->set_stereo(i / 30 % 2);
			// The data has 0 bytes from i = 50, 1 from 150 and at most 9 from 950, so at times not
			// even one 16-bit sample fits.
			if (i % 100 == 50) {
				stream->set_loop_mode(LoopMode(i / 100 % 4));
				PoolVector<uint8_t> shorter = stream->get_data();
				shorter.resize(i / 100);
				stream->set_data(shorter);
			}
		}
	}
}

TEST(AudioStreamSample, Seeks) {
	TestAudio audio;
	const Ref<AudioStreamSample> stream = make_sample(AudioStreamSample::FORMAT_8_BITS, std::vector(2000, 1));
	stream->set_mix_rate(1000);
	const Ref<AudioStreamPlayback> playback = stream->instance_playback();
	// 2000 frames at 1000 a second end with frame 1999, so later times stop at 1.999, while
	// negative and NaN times go to 0. The tolerance is little more than one frame.
	for (const auto &[time, position] :
			std::vector<std::pair<float, float>>{ { 0.5, 0.5 }, { -3, 0 }, { 2, 1.999 }, { 1e30, 1.999 }, { NAN, 0 }, { 1.2345, 1.234 } }) {
		playback->seek(time);
		EXPECT_NEAR(playback->get_playback_position(), position, 0.0011) << time;
	}
	Reports reports;
	const Silence silence;
	stream->set_mix_rate(0);
	EXPECT_EQ(reports.take(), "AudioStreamSample::set_mix_rate: Condition \"p_hz == 0\" is true.");
	EXPECT_EQ(stream->get_mix_rate(), 1000);
	// No values are expected for a negative rate. The data then vanishes under the playback, which
	// must give silence from there on.
	stream->set_mix_rate(-1000);
	playback->start(1);
	mix(playback, 100);
	stream->set_data(PoolVector<uint8_t>());
	EXPECT_EQ(stream->get_length(), 0);
	playback->start(1);
	EXPECT_EQ(mix(playback, 2), (std::vector{ 0, 0 }));
}

TEST(AudioStreamSample, DecodesAdpcm) {
	TestAudio audio;
	// As large as steps get, then down; the low half of a byte comes first.
	const Ref<AudioStreamSample> stream =
			make_sample(AudioStreamSample::FORMAT_IMA_ADPCM, { 0x77, 0x77, 0x77, 0x77, 0x77, 0x77, 0xf7, 0x08 });
	EXPECT_EQ(stream->get_length(), 16 / 44100.0f);
	Ref<AudioStreamPlayback> playback = stream->instance_playback();
	// The first value below is that of the first code, so the start time has no effect here: each
	// sample builds on those before it.
	playback->start(2.5);
	const std::vector<int> once = mix(playback, 16);
	// Code 7 at the first step, 7, adds 0 + 1 + 3 + 7 = 11; at the next, 16, it adds 30 and gives
	// 41. At the largest step it adds 61436, so the sum is held at 32767, and code 15 takes as
	// much off: 32767 - 61436 = -28669.
	EXPECT_EQ(once, (std::vector{ 11, 41, 104, 240, 533, 1164, 2521, 5431, 11667, 25039, 32767, 32767, 32767, -28669, -32764, -29040 }));
	// A loop sounds the same each time.
	stream->set_loop_mode(AudioStreamSample::LOOP_PING_PONG);
	stream->set_loop_begin(3);
	stream->set_loop_end(8);
	playback->start();
	const std::vector<int> looped = mix(playback, 20);
	EXPECT_EQ(std::vector(looped.begin(), looped.begin() + 9), std::vector(once.begin(), once.begin() + 9));
	// In spite of the ping-pong mode the loop runs forward, with both end frames: 3 to 8 is a
	// period of 6. The values match only if the decoder returns to its state at frame 3.
	for (int i = 9; i < 20; ++i) {
		EXPECT_EQ(looped[i], once[3 + (i - 9) % 6]) << i;
	}
	// The channels take bytes in turn.
	const Ref<AudioStreamSample> stereo = make_sample(AudioStreamSample::FORMAT_IMA_ADPCM, { 0x77, 0xff });
	stereo->set_stereo(true);
	playback = stereo->instance_playback();
	playback->start();
	AudioFrame frames[2];
	playback->mix(frames, 1, 2);
	// 0xff holds the codes of 0x77 with the sign bit set, so the right channel mirrors the left.
	EXPECT_EQ(frames[1].l, -frames[1].r);
	EXPECT_EQ(std::lround(frames[1].l * 32767), 41);
}

TEST(AudioStreamSample, MixesWithoutAllocationOrLock) {
	TestAudio audio;
	AudioFrame frames[1024];
	for (int format = 0; format < 4; ++format) {
		const Ref<AudioStreamSample> stream = make_sample(Format(format), std::vector(500, 3));
		stream->set_loop_mode(AudioStreamSample::LOOP_FORWARD);
		stream->set_loop_end(200);
		const Ref<AudioStreamPlayback> playback = stream->instance_playback();
		// Making the playback may allocate, so it comes before the first count; start() and mix()
		// may not.
		const ThreadCosts before = ThreadCosts::now();
		playback->start();
		// This uses about 1331 source frames, more than the 1000 that 500 bytes of ADPCM hold, so
		// the loop wraps inside the measured block.
		playback->mix(frames, 1.3, 1024);
		EXPECT_EQ(ThreadCosts::now(), before);
	}
}

TEST(AudioStreamSample, SavesWavFiles) {
	TestAudio audio;
	TemporaryDir dir;
	const auto save = [&](const Ref<AudioStreamSample> &p_stream, const char *p_name) {
		EXPECT_EQ(p_stream->save_to_wav(dir.path(p_name)), OK);
		// Only a lower-case ending is kept as it is: "bytes.WAV" is read back as "bytes.WAV.wav".
		return dir.read(p_name + std::string(String(p_name).ends_with(".wav") ? "" : ".wav"));
	};

	const Ref<AudioStreamSample> bytes = make_sample(AudioStreamSample::FORMAT_8_BITS, { 0, 127, -128, -1 });
	// Offset 40 holds the size of the data, and the samples follow. WAV files store 8-bit samples
	// unsigned, so 128 is added: 0 becomes 0x80 and -128 becomes 0.
	EXPECT_EQ(save(bytes, "bytes.WAV").substr(40), std::string("\4\0\0\0\x80\xff\0\x7f", 8));
	EXPECT_EQ(bytes->get_data()[0], 0);

	const Ref<AudioStreamSample> words = make_sample(AudioStreamSample::FORMAT_16_BITS, { 1000, -1000, 3, 4 });
	words->set_stereo(true);
	words->set_mix_rate(22050);
	// Half a sample at the end is no sound.
	PoolVector<uint8_t> odd = words->get_data();
	// Nine bytes hold two whole frames of 4 bytes, so the file must have 8 bytes of sound and 36 +
	// 8 = 0x2c as its RIFF size.
	odd.push_back(5);
	words->set_data(odd);
	// 22050 frames and 88200 bytes a second, 4 bytes a frame, 16 bits a sample.
	EXPECT_EQ(save(words, "words.wav"),
			std::string("RIFF\x2c\0\0\0WAVEfmt \x10\0\0\0\1\0\2\0\x22\x56\0\0\x88\x58\1\0\4\0\x10\0data\x08\0\0\0\xe8\x03\x18\xfc\3\0\4\0",
					52));
	EXPECT_EQ(save(memnew(AudioStreamSample), "empty").size(), 44);

	Reports reports;
	const Silence silence;
	EXPECT_EQ(words->save_to_wav(dir.path("no/folder")), ERR_FILE_CANT_WRITE);
	EXPECT_TRUE(reports.has("Condition \"!file\" is true. Returned: ERR_FILE_CANT_WRITE"));
	EXPECT_EQ(make_sample(AudioStreamSample::FORMAT_IMA_ADPCM, { 1 })->save_to_wav(dir.path("adpcm")), ERR_UNAVAILABLE);
}
