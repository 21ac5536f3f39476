/*
 * Plays short test tones through the Ogg Vorbis and MP3 streams and measures what comes out. A
 * test loads a file into a stream, takes a playback from it, starts that and pulls frames with
 * mix(); three of the tests give TestAudio the file's own rate, so that a mixed frame stands for a
 * frame of the file. Decode keeps one complete run as the reference for later starts, and Loop
 * compares a repeat with the pass before it. SurviveDamage feeds both kinds of streams wrong,
 * empty, cut and overwritten data and reads the reported errors.
 */
#include "core/files/file_access.h"
#include "modules/audio_generic/audio_stream_generic.h"
#include "modules/stb_vorbis/audio_stream_ogg_vorbis.h"
#include "servers/audio/audio_server.h"
#include "tests/reports.h"
#include "tests/test_audio.h"
#include "tests/thread_costs.h"

#include <cmath>
#include <gtest/gtest.h>

// The length that a stream must tell is frames / rate, as 6615 / 22050 = 0.3 seconds or 1600 /
// 8000 = 0.2 seconds. What is not stereo must come out the same on both sides.
struct SoundFile {
	const char *path;
	int rate;
	int frames;
	bool is_stereo;
};

// Stereo: 441 Hz at 0.5 on the left, 882 Hz at 0.25 on the right. Mono: 400 Hz at 0.5. The second MP3 file doesn't say where its
// sound begins and ends, so that the padding is played as well.
static const SoundFile files[] = {
	{ "tests/sounds/tones.ogg", 22050, 6615, true },
	{ "tests/sounds/mono.ogg", 8000, 1600, false },
	{ "tests/sounds/tones.mp3", 22050, 6615, true },
	{ "tests/sounds/mono.mp3", 8000, 2880, false },
};

static PoolVector<uint8_t> read_file(const char *p_path) {
	PoolVector<uint8_t> bytes;
	for (uint8_t byte : FileAccess::get_file_as_array(p_path)) {
		bytes.push_back(byte);
	}
	return bytes;
}

// The ending of the path alone decides on the decoder, and the stream is still empty. So damaged
// bytes can be given to the decoder that the whole file would get.
static Ref<AudioStreamCompressed> make_stream(const char *p_path) {
	Ref<AudioStreamCompressed> stream;
	if (String(p_path).ends_with(".ogg")) {
		stream = Ref<AudioStreamCompressed>(memnew(AudioStreamOGGVorbis));
	} else {
		stream = Ref<AudioStreamCompressed>(memnew(AudioStreamGeneric));
	}
	return stream;
}

static Ref<AudioStreamCompressed> load(const char *p_path) {
	const Ref<AudioStreamCompressed> stream = make_stream(p_path);
	stream->set_data(read_file(p_path));
	return stream;
}

// The 9s lie far outside of any tone here, so a frame that the playback leaves unwritten can't
// pass for sound or silence.
static std::vector<AudioFrame> mix(const Ref<AudioStreamPlayback> &p_playback, int p_count) {
	std::vector<AudioFrame> frames(p_count, AudioFrame(9, 9));
	p_playback->mix(frames.data(), 1, p_count);
	return frames;
}

// Multiplies the sound with a cosine and a sine of the wanted pitch. The hypotenuse of both sums
// doesn't depend on where in its period the tone begins, and 2 / count turns it into the
// amplitude. With whole periods other multiples of the pitch cancel out: 5615 frames at 22050 hold
// 112.3 periods of 441 Hz, so 112 are used, which is 5600 frames and also 224 periods of 882 Hz.
static double get_amplitude(const std::vector<AudioFrame> &p_frames, float AudioFrame::*p_channel, double p_hz, int p_rate) {
	// A whole number of periods.
	const int count = int(int(p_frames.size() * p_hz / p_rate) * p_rate / p_hz);
	double real = 0, imaginary = 0;
	for (int i = 0; i < count; ++i) {
		const double angle = i * p_hz / p_rate * 2 * 3.14159265358979;
		real += p_frames[i].*p_channel * std::cos(angle);
		imaginary += p_frames[i].*p_channel * std::sin(angle);
	}
	return std::hypot(real, imaginary) * 2 / count;
}

TEST(AudioDecoders, Decode) {
	for (const SoundFile &file : files) {
		SCOPED_TRACE(file.path);
		TestAudio audio(AudioServer::SPEAKER_MODE_STEREO, file.rate);
		const Ref<AudioStreamCompressed> stream = load(file.path);
		EXPECT_FLOAT_EQ(stream->get_length(), float(file.frames) / file.rate);
		EXPECT_EQ(stream->get_data().size(), read_file(file.path).size());

		const Ref<AudioStreamPlayback> playback = stream->instance_playback();
		EXPECT_FALSE(playback->is_playing());
		playback->start();
		// The position runs ahead of what was mixed: a start alone already moves it by 256 frames.
		EXPECT_FLOAT_EQ(playback->get_playback_position(), 256.0f / file.rate);
		// 512 frames more than the sound has, so that the playback comes to its end and has to
		// write silence after it.
		const std::vector<AudioFrame> all = mix(playback, file.frames + 512);
		EXPECT_FALSE(playback->is_playing());
		EXPECT_FLOAT_EQ(playback->get_playback_position(), float(file.frames) / file.rate);
		EXPECT_EQ(all.back(), AudioFrame());
		// Leaves out what is near the beginning and the end. Of 6615 frames, 800 to 6414 remain.
		const std::vector<AudioFrame> middle(all.begin() + 800, all.begin() + file.frames - 200);
		if (file.is_stereo) {
			EXPECT_NEAR(get_amplitude(middle, &AudioFrame::l, 441, file.rate), 0.5, 0.03);
			EXPECT_NEAR(get_amplitude(middle, &AudioFrame::l, 882, file.rate), 0, 0.03);
			EXPECT_NEAR(get_amplitude(middle, &AudioFrame::r, 441, file.rate), 0, 0.03);
			EXPECT_NEAR(get_amplitude(middle, &AudioFrame::r, 882, file.rate), 0.25, 0.03);
		} else {
			for (const AudioFrame &frame : all) {
				ASSERT_EQ(frame.l, frame.r);
			}
			// 800 frames, or 40 periods of 400 Hz, that lie in the tone whether or not padding is
			// played around it. With 2880 frames and 512 more these are 1892 to 2691.
			const std::vector<AudioFrame> sure(all.end() - 1500, all.end() - 700);
			EXPECT_NEAR(get_amplitude(sure, &AudioFrame::l, 400, file.rate), 0.5, 0.06);
		}

		// Every frame is where it was, wherever it starts, while the stream has moved on to other data.
		const auto expect_from = [&](int p_begin, const std::vector<AudioFrame> &p_frames) {
			// The first 8 frames after a jump are not compared, and neither is what would lie
			// behind the end of the reference.
			for (size_t i = 8; i < p_frames.size() && p_begin + i < all.size(); ++i) {
				ASSERT_NEAR(p_frames[i].l, all[p_begin + i].l, 2e-3) << p_begin << " + " << i;
			}
		};
		for (int begin : { 0, 1, 700, 1300 }) {
			playback->start((float(begin) + 0.5f) / file.rate);
			expect_from(begin, mix(playback, 900));
			// After the first start the stream gets another file's data and later its own again.
			// The playback must go on with what it was made from, so the start at frame 1 happens
			// while the stream holds other sound.
			stream->set_data(read_file(begin == 0 ? "tests/sounds/mono.ogg" : file.path));
		}
		// Positions before the beginning, at or behind the end, and NaN lead to the beginning.
		for (float position : { -1.0f, stream->get_length(), 1e30f, float(NAN) }) {
			playback->start(position);
			expect_from(0, mix(playback, 600));
		}
		// The end is heard to the last frame, however slowly.
		playback->start(float(file.frames - 100) / file.rate);
		// The last 100 frames have been given out here, but the playback ends only with the whole
		// block of 256, which the next 156 frames complete.
		mix(playback, 100);
		EXPECT_TRUE(playback->is_playing());
		mix(playback, 156);
		EXPECT_FALSE(playback->is_playing());
		playback->start();
		playback->stop();
		// Seeking does nothing once it is stopped.
		playback->seek(0.1);
		EXPECT_NE(playback->get_playback_position(), 0.1f);
	}
}

TEST(AudioDecoders, Loop) {
	for (const SoundFile &file : files) {
		SCOPED_TRACE(file.path);
		TestAudio audio(AudioServer::SPEAKER_MODE_STEREO, file.rate);
		const Ref<AudioStreamCompressed> stream = load(file.path);
		stream->set_loop(true);
		// Half a frame more, to be safe from rounding.
		const int begin = file.frames / 2;
		stream->set_loop_offset((float(begin) + 0.5f) / file.rate);
		const Ref<AudioStreamPlayback> playback = stream->instance_playback();
		const Ref<AudioStreamPlayback> other = stream->instance_playback();
		playback->start();
		// 300 frames less than twice the length keep the third return out of reach, even with
		// reading ahead. Of 6615 frames the loop repeats 3308, so it returns at 6615, 9923 and
		// 13231, while 12930 are mixed.
		const std::vector<AudioFrame> frames = mix(playback, file.frames * 2 - 300);
		EXPECT_EQ(playback->get_loop_count(), 2);
		EXPECT_FALSE(other->is_playing());
		// One loop earlier the same sound was heard: frame 6623 has to equal frame 6623 - 3308 =
		// 3315.
		for (int i = file.frames + 8; i < int(frames.size()); ++i) {
			ASSERT_NEAR(frames[i].l, frames[i - (file.frames - begin)].l, 2e-3) << i;
		}
		// Beyond the end it is the beginning.
		stream->set_loop_offset(file.frames);
		playback->start();
		// A new start counts from zero. With the whole file repeated, three lengths then give
		// three returns.
		EXPECT_EQ(playback->get_loop_count(), 0);
		mix(playback, file.frames * 3);
		EXPECT_EQ(playback->get_loop_count(), 3);
		// The mixer can't go back every few frames.
		stream->set_loop_offset((float(file.frames) - 9.5f) / file.rate);
		playback->start();
		// A loop of less than 10 frames isn't repeated; the sound ends as if there were none.
		EXPECT_EQ(mix(playback, file.frames * 2).back(), AudioFrame());
		EXPECT_FALSE(playback->is_playing());
	}
}

TEST(AudioDecoders, MixWithoutWaiting) {
	for (const SoundFile &file : files) {
		SCOPED_TRACE(file.path);
		TestAudio audio(AudioServer::SPEAKER_MODE_STEREO, file.rate);
		const Ref<AudioStreamCompressed> stream = load(file.path);
		stream->set_loop(true);
		const Ref<AudioStreamPlayback> playback = stream->instance_playback();
		std::vector<AudioFrame> frames(file.frames);
		const ThreadCosts before = ThreadCosts::now();
		for (int i = 0; i < 10; ++i) {
			// From 0.05 seconds on, a whole length crosses the end, so the return to the beginning
			// is measured as well. The frames are allocated before the measuring, and mix() of
			// this file isn't used because it makes a vector.
			playback->start(0.05);
			playback->mix(frames.data(), 1, file.frames);
		}
		EXPECT_EQ(ThreadCosts::now(), before);
	}
}

TEST(AudioDecoders, SurviveDamage) {
	TestAudio audio;
	Reports reports;
	const Silence silence;
	const Ref<AudioStreamGeneric> mp3(memnew(AudioStreamGeneric));
	EXPECT_TRUE(mp3->instance_playback().is_null());
	EXPECT_EQ(reports.take(), "AudioStreamGeneric::instance_playback: Condition \"data == nullptr\" is true. Returned: mp3s");
	// The stream keeps bytes that it can't decode and hands them back, but has no length and gives
	// no playback.
	mp3->set_data(read_file("tests/sounds/mono.ogg"));
	EXPECT_EQ(mp3->get_length(), 0);
	EXPECT_EQ(mp3->get_data().size(), read_file("tests/sounds/mono.ogg").size());
	EXPECT_TRUE(mp3->instance_playback().is_null());
	EXPECT_EQ(reports.take(),
			"AudioStreamGeneric::instance_playback: Condition \"errorcode\" is true. Returned: Ref<AudioStreamPlaybackGeneric>()");
	mp3->set_data(PoolVector<uint8_t>());
	EXPECT_EQ(mp3->get_data().size(), 0);

	const Ref<AudioStreamOGGVorbis> ogg(memnew(AudioStreamOGGVorbis));
	EXPECT_TRUE(ogg->instance_playback().is_null());
	EXPECT_TRUE(reports.has("Condition \"data == 0\" is true. Returned: ovs: This AudioStreamOGGVorbis does not have")) << reports.take();
	ogg->set_data(read_file("tests/sounds/mono.ogg"));
	reports.take();
	// Data that Ogg Vorbis refuses doesn't replace what was there: the length stays 1600 / 8000 =
	// 0.2.
	for (const PoolVector<uint8_t> &bad : { PoolVector<uint8_t>(), read_file("tests/sounds/mono.mp3") }) {
		ogg->set_data(bad);
		EXPECT_EQ(reports.take(), "AudioStreamOGGVorbis::set_data: Condition \"ogg_stream == 0\" is true.");
		EXPECT_FLOAT_EQ(ogg->get_length(), 0.2);
	}

	// At 5.6 MHz it would take longer to decode than to play.
	PoolVector<uint8_t> hasty = read_file("tests/sounds/mono.ogg");
	{
		const PoolVector<uint8_t>::Write w = hasty.write();
		// The rate is stored from byte 40 on with its lowest byte first, so 0x56 in the third byte
		// adds 86 * 65536 to 8000, which makes 5644096 Hz. The checksum has to be made anew, or
		// the page would be refused for that and not for its rate. The block ends the write access
		// before the stream reads the data.
		w[42] = 0x56;
		ogg_page first_page = { w.ptr(), 28, w.ptr() + 28, 30 };
		ogg_page_checksum_set(&first_page);
	}
	ogg->set_data(hasty);
	EXPECT_TRUE(reports.has("ogg_stream == 0"));
	EXPECT_FLOAT_EQ(ogg->get_length(), 0.2);

	// Whatever is missing or wrong, it ends or goes on, also when it is to be repeated.
	for (const SoundFile &file : files) {
		const PoolVector<uint8_t> bytes = read_file(file.path);
		for (int i = 0; i < 200; ++i) {
			PoolVector<uint8_t> damaged = bytes;
			// Even rounds cut the file off, from nothing at all up to 99 percent of it. Odd rounds
			// keep the length and overwrite up to i bytes, starting at i / 200 of the file.
			if (i % 2 == 0) {
				damaged.resize(bytes.size() * i / 200);
			} else {
				for (int at = bytes.size() * i / 200; at < MIN(bytes.size(), bytes.size() * i / 200 + i); ++at) {
					damaged.write()[at] = uint8_t(at * i);
				}
			}
			const Ref<AudioStreamCompressed> stream = make_stream(file.path);
			stream->set_data(damaged);
			stream->set_loop(i % 3 == 0);
			stream->set_loop_offset(float(i % 5) * 0.1f);
			const Ref<AudioStreamPlayback> playback = stream->instance_playback();
			// Damage may leave nothing that can be played, which is fine. What does give a
			// playback must return from mixing.
			if (playback.is_valid()) {
				playback->start(float(i % 7) * 0.05f);
				mix(playback, 15000);
			}
		}
	}
}
