/*
 * Plays small films made on the spot and checks that pictures, sound and the end come when they
 * should. A stage with a faked clock holds one player: a film is written to a temporary folder,
 * loaded through the resource loader and driven step by step, with clock, scene and mixer moved on
 * together. A picture's brightness tells its number and the loudness of the last block whether the
 * film is heard, so both can be compared with the time since the start. Other tests feed in random
 * color samples, a hand-made native decoder and damaged files.
 */
#include "core/resources/resource_loader.h"
#include "libraries/yuv/yuv.h"
#include "modules/ffmpeg/register_types.h"
#include "modules/ffmpeg/video_stream_ffmpeg.h"
#include "modules/native/bridges/video_stream_native.h"
#include "modules/webm/register_types.h"
#include "modules/zbnative/register_types.h"
#include "scene/video/video_player.h"
#include "tests/headless_os.h"
#include "tests/modules/film_maker.h"
#include "tests/reports.h"
#include "tests/scene/scene_stage.h"
#include "tests/temporary_dir.h"

#include <random>
#include <thread>

// A player whose clock moves on by one block of sound with every step.
struct Cinema : SceneStage {
	// Seconds that one block lasts; the faked clock and the picture that is due are both reckoned
	// from it.
	static constexpr double STEP = double(BLOCK) / 44100;

	TemporaryDir dir;
	VideoPlayer *player = nullptr;
	SignalCounter *finished = nullptr;
	// Since the film began, in seconds.
	double time = 0;
	// What came out last.
	std::vector<AudioFrame> sound;

	Cinema() {
		// In microseconds, so the faked clock begins at one second. The destructor sets it back to
		// 0 for the tests that follow.
		HeadlessOS::get()->fake_ticks = 1000000;
		register_ffmpeg_types();
		register_webm_types();
		player = add<VideoPlayer>();
		finished = add<SignalCounter>();
		player->connect("finished", finished, "count");
	}
	~Cinema() {
		// The stream goes first, while the modules that it came from are still registered.
		player->set_stream(Ref<VideoStream>());
		unregister_webm_types();
		unregister_ffmpeg_types();
		HeadlessOS::get()->fake_ticks = 0;
	}

	void load(const Film &p_film, const char *p_name) {
		FilmMaker(p_film).write(dir.native(p_name));
		player->set_stream(ResourceLoader::load(dir.path(p_name)));
	}
	// Until the thread that reads a film has no room left or nothing more to read.
	static void let_threads_rest() {
		// Linux gives a thread's state as the letter behind its name in parentheses. A name may
		// hold parentheses itself, so the last one is sought: in "7 (a) b) S 1" the letter is S,
		// for sleeping. A thread that has ended meanwhile gives an empty line and counts as
		// resting. The calling thread is left out, as it runs while it looks.
		const auto is_busy = [](const std::filesystem::path &p_thread) {
			std::string state;
			std::getline(std::ifstream(p_thread / "stat"), state);
			const size_t name_end = state.rfind(") ");
			return p_thread.filename() != std::to_string(gettid()) && name_end != std::string::npos && state[name_end + 2] != 'S';
		};
		using Threads = std::filesystem::directory_iterator;
		// Begins again until one pass finds no busy thread. The faked clock doesn't wait for the
		// reading thread, so without this the results would hang on how fast that happens to be.
		while (std::any_of(Threads("/proc/self/task"), Threads(), is_busy)) {
			std::this_thread::yield();
		}
	}
	void play() {
		player->play();
		// One step before the beginning, so that the first step lands on 0.
		time = -STEP;
	}
	// As many blocks of sound as the speakers take meanwhile; none when they stand still.
	void step(int p_blocks = 1) {
		let_threads_rest();
		// With 5 blocks the clock moves on by 4 before the scene's step and by 1 after it, so that
		// the player finds the same moment that `time` tells. With 0 blocks time still moves on by
		// one, but nothing is mixed and `sound` keeps its old content.
		const int others = MAX(p_blocks - 1, 0);
		time += STEP * (1 + others);
		HeadlessOS::get()->fake_ticks += uint64_t(STEP * others * 1000000);
		SceneStage::step();
		for (int i = 0; i < p_blocks; ++i) {
			sound = mix();
		}
		HeadlessOS::get()->fake_ticks += uint64_t(STEP * 1000000);
	}
	// The number of the picture that is shown; -1 before the first one.
	double get_picture() const {
		const Ref<Image> image = player->get_video_texture()->get_data();
		if (image.is_null()) {
			return -1;
		}
		image->lock();
		// The last pixel shows whether odd sizes are filled up to the corner.
		const Color color = image->get_pixel(image->get_width() - 1, image->get_height() - 1);
		image->unlock();
		EXPECT_NEAR(color.r, color.b, 0.02);
		// Undoes the conversion to RGB, then the scale of 8 steps of luma a picture from 40 on: a
		// green of 121 comes from a luma of about 120, and (120 - 40) / 8 is picture 10.
		return (color.g * 255 / 1.164 + 16 - 40) / 8;
	}
	bool is_loud() const {
		float peak = 0;
		for (const AudioFrame &frame : sound) {
			peak = MAX(peak, std::abs(frame.l));
		}
		return peak > 0.2f;
	}
};

TEST(Video, Colors) {
	using Convert = void (*)(uint8_t *, const YuvPicture &, ptrdiff_t);
	// How many pixels share one color sample, across and down.
	struct Layout {
		Convert convert;
		int columns, rows;
	};
	constexpr int STRIDE = 8;
	std::mt19937 random(7);
	for (const Layout &layout : { Layout{ yuv420_to_rgba, 2, 2 }, { yuv422_to_rgba, 2, 1 }, { yuv444_to_rgba, 1, 1 } }) {
		for (int round = 0; round < 3000; ++round) {
			const int width = 1 + int(random() % 5), height = 1 + int(random() % 5);
			uint8_t planes[3][STRIDE * 5];
			for (auto &plane : planes) {
				for (uint8_t &sample : plane) {
					constexpr uint8_t EDGES[] = { 0, 16, 128, 235, 255 };
					// About half the samples come from the edges of the ranges, where clamping
					// sets in.
					sample = random() % 2 ? EDGES[random() % 5] : uint8_t(random());
				}
			}
			uint8_t pixels[5][6][4] = {};
			layout.convert(pixels[0][0], { planes[0], planes[1], planes[2], width, height, STRIDE, STRIDE }, sizeof(pixels[0]));
			for (int y = 0; y < 5; ++y) {
				for (int x = 0; x < 6; ++x) {
					const uint8_t *pixel = pixels[y][x];
					// The buffer is one column wider than the widest picture and starts zeroed, so
					// an alpha other than 0 out here means that the converter wrote past its
					// picture.
					if (x >= width || y >= height) {
						ASSERT_EQ(pixel[3], 0);
						continue;
					}
					// In 4:2:0 the pixel at x = 4, y = 3 takes its color from column 2 of row 1,
					// which is index 10.
					const int color = y / layout.rows * STRIDE + x / layout.columns;
					const double luma = CLAMP(1.164 * (planes[0][y * STRIDE + x] - 16), 0.0, 260.0);
					const double u = planes[1][color] - 128, v = planes[2][color] - 128;
					const double expected[] = { luma + 1.596 * v, luma - 0.813 * v - 0.383 * u, luma + 1.976 * u, 255 };
					for (int i = 0; i < 4; ++i) {
						// Blue goes on below black.
						const double tolerance = i == 2 && luma == 0 ? 20 : 1.6;
						ASSERT_NEAR(pixel[i], CLAMP(expected[i], 0.0, 255.0), tolerance)
								<< planes[0][y * STRIDE + x] << " " << u << " " << v;
					}
				}
			}
		}
	}
	const uint8_t black = 16, white = 235, none = 128;
	uint8_t pixel[4];
	// The smallest picture, with strides of 1. Here the ends of the video range must give black
	// and white exactly, without tolerance.
	yuv420_to_rgba(pixel, { &black, &none, &none, 1, 1, 1, 1 }, 4);
	EXPECT_EQ(Color::hex(uint32_t(pixel[0]) << 24 | pixel[1] << 16 | pixel[2] << 8 | pixel[3]), Color(0, 0, 0));
	yuv444_to_rgba(pixel, { &white, &none, &none, 1, 1, 1, 1 }, 4);
	EXPECT_EQ(Color::hex(uint32_t(pixel[0]) << 24 | pixel[1] << 16 | pixel[2] << 8 | pixel[3]), Color(1, 1, 1));
}

TEST(Video, PicturesAndSoundComeInTime) {
	struct Case {
		const char *name;
		Film film;
		int audio_track;
		// What is heard, in Hz; 0 for silence.
		double pitch;
	};
	// The track that is asked for need not exist: "full.webm" asks for track 9 and is still heard
	// at 440 Hz. Odd sizes such as 33 by 17 leave color samples at the edge that serve fewer
	// pixels than the others.
	const Case cases[] = {
		{ "vp8.webm", { .video = "libvpx", .audio = "libvorbis", .width = 33, .height = 17, .audio_tracks = 2 }, 1, 880 },
		{ "vp9.webm", { .video = "libvpx-vp9", .audio = "libopus", .width = 17, .height = 31, .channels = 1 }, 0, 440 },
		{ "full.webm", { .video = "libvpx-vp9", .audio = "libvorbis", .channels = 1, .pixel_format = AV_PIX_FMT_YUV444P }, 9, 440 },
		{ "silent.webm", { .video = "libvpx" }, 0, 0 },
		{ "vp8.mkv", { .video = "libvpx", .audio = "libvorbis", .width = 33, .height = 17, .audio_tracks = 2 }, 0, 880 },
		// Pictures are stored in another order than shown.
		{ "h264.mp4", { .video = "libx264", .audio = "aac", .width = 34, .height = 18 }, 0, 440 },
		{ "mpeg4.avi", { .video = "mpeg4", .audio = "pcm_s16le", .width = 33, .height = 17 }, 0, 440 },
		{ "mpeg1.mpg", { .video = "mpeg1video", .audio = "mp2", .channels = 1 }, 0, 440 },
		{ "flash.flv", { .video = "flv" }, 0, 0 },
		{ "pictures.mov", { .video = "mjpeg", .audio = "pcm_s32le", .pixel_format = AV_PIX_FMT_YUVJ420P }, 0, 440 },
	};
	Cinema cinema;
	for (const Case &test : cases) {
		SCOPED_TRACE(test.name);
		VideoPlayer *player = cinema.player;
		player->set_audio_track(test.audio_track);
		cinema.load(test.film, test.name);
		ASSERT_TRUE(player->get_video_texture().is_valid());
		EXPECT_EQ(player->get_video_texture()->get_size(), Size2(test.film.width, test.film.height));
		EXPECT_EQ(player->hvk_get_video_total_time(), 0);

		// Twice, as a film is opened again for that.
		for (int round = 0; round < 2; ++round) {
			SCOPED_TRACE(round);
			cinema.play();
			std::vector<AudioFrame> heard;
			// The mixer waits for more when it is short of sound.
			int gaps = 0;
			while (player->is_playing()) {
				cinema.step();
				// Films run at 25 pictures a second. The assertion also ends the loop if the
				// player doesn't stop by itself.
				const double due = cinema.time * 25;
				ASSERT_LT(due, test.film.frames + 3);
				if (cinema.time > 0) {
					EXPECT_NEAR(cinema.get_picture(), MIN(due, test.film.frames - 1.0), 1.2) << cinema.time;
				}
				// Sound sets in after 0.2 s. Up to 0.34 s nothing is checked, which leaves room
				// for the delay on its way to the mixer.
				if (cinema.time < 0.2) {
					EXPECT_FALSE(cinema.is_loud()) << cinema.time;
				} else if (cinema.time > 0.34 && player->is_playing()) {
					if (cinema.is_loud()) {
						heard.insert(heard.end(), cinema.sound.begin(), cinema.sound.end());
					} else {
						++gaps;
					}
				}
			}
			EXPECT_EQ(cinema.finished->take(), 1);
			EXPECT_NEAR(cinema.get_picture(), test.film.frames - 1, 0.7);
			int periods = 0;
			// Counts the rises through zero, one a period: 440 of them in 44100 frames make 440
			// Hz.
			for (size_t i = 1; i < heard.size(); ++i) {
				periods += heard[i - 1].l < 0 && heard[i].l >= 0;
			}
			if (test.pitch > 0) {
				EXPECT_LE(gaps, 1);
				EXPECT_NEAR(periods * 44100.0 / double(heard.size()), test.pitch, 12);
			} else {
				EXPECT_TRUE(heard.empty());
			}
			// The end is told once, not again with the next step.
			cinema.step();
			EXPECT_EQ(cinema.finished->take(), 0);
		}
	}
}

TEST(Video, SeekPauseAndStop) {
	Cinema cinema;
	VideoPlayer *player = cinema.player;
	for (const char *name : { "film.webm", "film.mkv" }) {
		SCOPED_TRACE(name);
		// There is one key frame, at the beginning.
		cinema.load({ .video = "libvpx", .audio = "libvorbis", .frames = 26, .key_interval = 100 }, name);
		// 26 pictures last 1.04 s, which is given as 1.
		EXPECT_EQ(player->hvk_get_video_total_time(), 1);
		cinema.play();
		const auto run = [&](int p_steps) {
			for (int i = 0; i < p_steps; ++i) {
				cinema.step();
			}
		};
		run(10);
		// Everything is read by now, so that a thread has to go back to work.
		for (double place : { 0.81, 0.21, 0.61 }) {
			// From 0.81 to 0.21 the way leads backwards, and with a single key frame the pictures
			// before the goal have to be decoded again from the start.
			player->set_stream_position(float(place));
			EXPECT_NEAR(player->get_stream_position(), place, 0.001);
			run(4);
			EXPECT_NEAR(cinema.get_picture(), (place + 4 * Cinema::STEP) * 25, 1.2);
			EXPECT_NEAR(player->get_stream_position() * 25, cinema.get_picture(), 0.5);
			EXPECT_TRUE(player->is_playing());
		}

		// The clock runs on through the pause. If the player counted that time, it would jump
		// twenty steps ahead afterwards instead of going on by about one picture.
		for (const bool is_tree_paused : { false, true }) {
			const auto set_paused = [&](bool p_paused) {
				is_tree_paused ? cinema.tree->set_pause(p_paused) : player->set_paused(p_paused);
			};
			set_paused(true);
			const double picture = cinema.get_picture();
			run(20);
			EXPECT_EQ(cinema.get_picture(), picture);
			EXPECT_FALSE(cinema.is_loud());
			set_paused(false);
			run(3);
			EXPECT_NEAR(cinema.get_picture(), picture + 1, 1.1);
		}

		// The picture stays; the film begins anew, wherever it was.
		player->stop();
		EXPECT_FALSE(player->is_playing());
		EXPECT_GT(cinema.get_picture(), 10);
		// A position set while stopped doesn't last: 0.6 s would be picture 15, yet after four
		// steps the film is near picture 2.
		player->set_stream_position(0.6f);
		cinema.play();
		run(4);
		EXPECT_NEAR(cinema.get_picture(), 2, 1.2);
		// Neither a place before the start nor one that is no number may end the film; one far
		// behind the end finishes it, once.
		for (float place : { -1.0f, float(NAN) }) {
			player->set_stream_position(place);
		}
		EXPECT_EQ(cinema.finished->take(), 0);
		player->set_stream_position(1e30f);
		run(60);
		EXPECT_EQ(cinema.finished->take(), 1);
	}
}

TEST(Video, GoesOnInTimeAfterTheGameStoodStill) {
	Cinema cinema;
	cinema.load({ .video = "libvpx", .audio = "libvorbis", .frames = 26 }, "film.webm");
	cinema.play();
	for (const double wait : { 0.0, 0.35, 0.35 }) {
		// The clock jumps without a step and without sound being taken. 0.35 s are 8.75 pictures,
		// which must be made up for within the next four steps.
		HeadlessOS::get()->fake_ticks += uint64_t(wait * 1000000);
		cinema.time += wait;
		for (int i = 0; i < 4; ++i) {
			cinema.step();
		}
		EXPECT_NEAR(cinema.get_picture(), cinema.time * 25, 1.2);
	}
	EXPECT_TRUE(cinema.is_loud());
}

TEST(Video, StaysTogetherInSlowGames) {
	Cinema cinema;
	for (const char *name : { "film.webm", "film.mkv" }) {
		SCOPED_TRACE(name);
		cinema.load({ .video = "libvpx", .audio = "libvorbis", .frames = 26 }, name);
		// The speakers stand still, and are in time again afterwards: the first 0.2 s are silent.
		cinema.play();
		while (cinema.time < 0.45) {
			cinema.step(0);
		}
		// The first block taken after 0.45 s must be loud at once. Sound kept back from the
		// beginning would give silence here.
		cinema.step();
		EXPECT_TRUE(cinema.is_loud());

		// Eight pictures a second.
		cinema.play();
		cinema.step();
		while (cinema.time < 0.8) {
			cinema.step(5);
		}
		EXPECT_NEAR(cinema.get_picture(), cinema.time * 25, 1.2);

		// Little room for sound.
		cinema.player->set_buffering_msec(10);
		// Set once more after the buffering has changed, so that the film is opened under the new
		// size.
		cinema.player->set_stream(cinema.player->get_stream());
		cinema.play();
		while (cinema.time < 0.6) {
			cinema.step();
		}
		EXPECT_NEAR(cinema.get_picture(), cinema.time * 25, 1.2);
		EXPECT_TRUE(cinema.is_loud());
		// The player serves the next round as well, which would otherwise start with 10 ms.
		cinema.player->set_buffering_msec(500);
	}
}

// A library's film without pictures that hums from its second half second on.
struct Hum {
	// Set by seek and moved on by update; it alone decides when the hum starts.
	double time;
	static const char **get_extensions(quenra_int *r_count) {
		static const char *extensions[] = { "hum" };
		*r_count = 1;
		return extensions;
	}
	static quenra_int get_sound(void *p_data, quenra_real *r_frames, quenra_int p_max_frames) {
		// No frames at all before half a second, then as many as are asked for. The constant 0.5
		// lies above the 0.2 that is_loud() wants.
		if (static_cast<Hum *>(p_data)->time < 0.5) {
			return 0;
		}
		std::fill_n(r_frames, p_max_frames, 0.5f);
		return p_max_frames;
	}
};

TEST(Video, FilmsOfLibrariesAreHeardInSlowGames) {
	Cinema cinema;
	register_zbnative_types();
	Hum hum;
	// The interface takes plain function pointers, so the constructor's lambda can't capture `hum`
	// and reaches it through this static pointer.
	static Hum *data = nullptr;
	data = &hum;
	quenra_videodecoder_interface decoder = {};
	decoder.constructor = [](quenra_object *) -> void * { return data; };
	decoder.get_supported_extensions = Hum::get_extensions;
	decoder.open_file = [](void *, void *) { return true; };
	decoder.get_playback_position = [](const void *) { return quenra_real(1000); };
	decoder.get_video_frame = [](void *) {
		// Static, since its address is handed out beyond the call. Being empty, it brings no
		// picture.
		static PoolByteArray nothing;
		return reinterpret_cast<quenra_pool_byte_array *>(&nothing);
	};
	decoder.seek = [](void *p_data, quenra_real p_time) { static_cast<Hum *>(p_data)->time = p_time; };
	decoder.set_audio_track = [](void *, quenra_int) {};
	decoder.update = [](void *p_data, quenra_real p_delta) { static_cast<Hum *>(p_data)->time += p_delta; };
	decoder.get_audio_frame = Hum::get_sound;
	decoder.get_channels = [](const void *) { return quenra_int(1); };
	decoder.get_mix_rate = [](const void *) { return quenra_int(44100); };
	NativeModule::get(NativeTwin::ZBNATIVE)->get_video_decoders()->register_decoder(&decoder);
	std::ofstream(cinema.dir.native("film.hum")) << "hum";
	cinema.player->set_stream(ResourceLoader::load(cinema.dir.path("film.hum")));
	for (const int blocks : { 1, 5 }) {
		SCOPED_TRACE(blocks);
		cinema.play();
		while (cinema.time < 2) {
			cinema.step(blocks);
			EXPECT_TRUE(cinema.time < 0.8 || cinema.is_loud()) << cinema.time;
		}
	}
	// The film must go while `decoder` and `hum` still live: as locals made after `cinema`, they
	// are destroyed before it.
	cinema.player->set_stream(Ref<VideoStream>());
	unregister_zbnative_types();
}

TEST(Video, EndFreesThePlayer) {
	Cinema cinema;
	for (const char *name : { "film.webm", "film.mkv" }) {
		Node *screen = cinema.add<Node>();
		VideoPlayer *player = cinema.add<VideoPlayer>(screen);
		FilmMaker({ .video = "libvpx", .audio = "libvorbis", .frames = 3 }).write(cinema.dir.native(name));
		player->set_stream(ResourceLoader::load(cinema.dir.path(name)));
		// Frees the player's parent, and the player with it, out of the player's own signal.
		player->connect("finished", screen, "free");
		player->play();
		const Silence silence;
		// The count is taken once, before the first step; it falls when the end of the film has
		// freed the two nodes.
		for (const int count = cinema.tree->get_node_count(); cinema.tree->get_node_count() == count;) {
			cinema.step();
		}
	}
}

TEST(Video, DamagedFiles) {
	Cinema cinema;
	// A fixed seed damages the same bytes in each run, so that a failure can be repeated.
	std::mt19937 random(5);
	const auto try_file = [&](const char *p_name, const std::string &p_bytes) {
		cinema.dir.write(p_name, p_bytes);
		const Reports reports;
		const Silence silence;
		// The same names are written again and again, so the loader's cache is passed over.
		cinema.player->set_stream(ResourceLoader::load(cinema.dir.path(p_name), "", true));
		cinema.play();
		for (int i = 0; i < 40 && cinema.player->is_playing(); ++i) {
			cinema.step();
			// Seeks once on the way, to somewhere between 0 and 0.7 s.
			if (i == 20) {
				cinema.player->set_stream_position(float(random() % 8) / 10);
			}
		}
		return reports.has("FFmpeg Cant not open video file!");
	};
	const Film films[] = { { .video = "libvpx", .audio = "libvorbis" }, { .video = "libvpx-vp9", .audio = "libopus" },
		{ .video = "mpeg4", .audio = "aac" }, { .video = "mpeg1video", .audio = "mp2", .width = 64, .height = 48 } };
	const char *names[] = { "vp8.webm", "vp9.webm", "film.mp4", "film.mpg" };
	for (int i = 0; i < 4; ++i) {
		SCOPED_TRACE(names[i]);
		FilmMaker(films[i]).write(cinema.dir.native(names[i]));
		const std::string whole = cinema.dir.read(names[i]);
		for (int round = 0; round < 12; ++round) {
			std::string damaged = whole;
			// Rounds 0, 3, 6 and 9 also cut the file short, perhaps to nothing, which is why the
			// loop below asks for empty().
			if (round % 3 == 0) {
				damaged.resize(random() % damaged.size());
			}
			// From 1 to 32 bytes are hit.
			for (int count = 1 << random() % 6; count > 0 && !damaged.empty(); --count) {
				// Headers matter most.
				const size_t range = random() % 2 ? MIN<size_t>(damaged.size(), 600) : damaged.size();
				damaged[random() % range] = char(random());
			}
			try_file(names[i], damaged);
		}
	}

	// Pictures change their size in the middle.
	Film small = films[3];
	// Narrower but higher than the 64 by 48 of the other film, so that a buffer made for one size
	// doesn't fit the other in both directions.
	small.width = 16;
	small.height = 80;
	FilmMaker(small).write(cinema.dir.native("small.mpg"));
	EXPECT_FALSE(try_file("both.mpg", cinema.dir.read("film.mpg") + cinema.dir.read("small.mpg") + cinema.dir.read("film.mpg")));
	// What names other files doesn't open them.
	EXPECT_TRUE(try_file("list.mp4", "ffconcat version 1.0\nfile small.mpg\n"));
	// Nor does what names a broadcast open ports.
	EXPECT_TRUE(try_file("broadcast.mp4", "v=0\no=- 0 0 IN IP4 127.0.0.1\ns=x\nc=IN IP4 127.0.0.1\nt=0 0\nm=audio 25010 RTP/AVP 0\n"));
	EXPECT_TRUE(try_file("empty.mp4", ""));
	EXPECT_FALSE(cinema.player->is_playing());
	// The return value tells of FFmpeg's message alone, so here the missing texture is what
	// counts.
	try_file("empty.webm", "");
	EXPECT_TRUE(cinema.player->get_video_texture().is_null());
}
