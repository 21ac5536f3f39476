// The rendering server called from several threads, with a thread of its own and without.
#include "core/base/main_thread.h"
#include "core/object/class_db.h"
#include "servers/visual/rasterizer/rasterizer_headless.h"
#include "servers/visual/visual_server_raster.h"
#include "servers/visual/visual_server_wrap_mt.h"
#include "tests/reports.h"

#include <functional>
#include <gtest/gtest.h>

// Runs the same calls on the wrapped server twice, the parameter deciding whether it gets a thread
// of its own, and expects the same outcome. Textures serve as probes: their size, path or pixels
// tell whether an answer belongs to its question and whether calls took effect in order. Other
// threads run either while the main thread waits for them or beside it while it draws. SetUp has
// to choose the rasterizer before it builds the server, and TearDown finishes the server before
// deleting it.
struct VisualServerWrapMTTest : testing::TestWithParam<bool> {
	VisualServer *server = nullptr;

	void SetUp() override {
		ClassDB::register_virtual_class<VisualServer>();
		RasterizerHeadless::make_current();
		server = memnew(VisualServerWrapMT(memnew(VisualServerRaster), GetParam()));
		server->init();
	}
	void TearDown() override {
		server->finish();
		memdelete(server);
	}
	// While the main thread waits for it.
	static void run_on_thread(std::function<void()> p_job) {
		Thread thread;
		// The thread gets only the address of p_job, which stays valid because this function
		// doesn't return before the thread has ended.
		thread.start([](void *p_function) { (*static_cast<std::function<void()> *>(p_function))(); }, &p_job);
		thread.wait_to_finish();
	}
	RID make_texture(int p_size) {
		const Ref<Image> image = memnew(Image(p_size, p_size, false, Image::FORMAT_L8));
		const RID texture = server->texture_create();
		server->texture_allocate(texture, p_size, p_size, 0, Image::FORMAT_L8, VisualServer::TEXTURE_TYPE_2D, 0);
		server->texture_set_data(texture, image);
		return texture;
	}
};

// Bool() gives false and true, so each TEST_P below runs once for each.
INSTANTIATE_TEST_SUITE_P(OwnThread, VisualServerWrapMTTest, testing::Bool());

TEST_P(VisualServerWrapMTTest, AnswersAThreadThatTheMainThreadWaitsFor) {
	EXPECT_EQ(VisualServer::get_singleton(), server);
	RID textures[200];
	run_on_thread([&] {
		for (int i = 0; i < 200; ++i) {
			textures[i] = make_texture(i + 1);
			// Each texture has another width, so an answer meant for another call would be
			// noticed. If the answer needed the main thread, which is waiting, this would hang.
			EXPECT_EQ(server->texture_get_width(textures[i]), uint32_t(i + 1));
		}
		// Returns nothing, so the thread can end while the call is still queued.
		server->texture_set_path(textures[7], "seven");
	});
	// What the other thread did last is seen here first.
	EXPECT_EQ(server->texture_get_path(textures[7]), "seven");
	run_on_thread([&] {
		for (const RID &texture : textures) {
			server->free(texture);
		}
	});
	Reports reports;
	const Silence silence;
	EXPECT_EQ(server->texture_get_width(textures[0]), 0u);
}

TEST_P(VisualServerWrapMTTest, KeepsTheOrderOfSeveralThreads) {
	constexpr int THREADS = 4;
	Thread threads[THREADS];
	const RID texture = make_texture(4);
	struct Job {
		VisualServerWrapMTTest *test;
		RID texture;
		// Atomic, since all four threads add to it.
		std::atomic<int> wrong = 0;
	} job{ this, texture };
	for (Thread &thread : threads) {
		thread.start(
				[](void *p_job) {
					Job *job = static_cast<Job *>(p_job);
					for (int i = 0; i < 300; ++i) {
						// Sizes go from 1 to 9 and start again, so that threads mostly hold
						// textures of different sizes: i = 10 gives 2.
						const RID own = job->test->make_texture(i % 9 + 1);
						job->wrong += job->test->server->texture_get_data(own)->get_width() != i % 9 + 1;
						// All threads change the one shared texture, between calls about textures
						// of their own.
						job->test->server->texture_set_flags(job->texture, i % 2);
						job->test->server->free(own);
					}
				},
				&job);
	}
	// The main thread syncs and draws meanwhile, so the calls of the others arrive in the midst of
	// frames.
	for (int i = 0; i < 20; ++i) {
		server->sync();
		server->draw(false, 0.01);
	}
	// The threads use job and the shared texture, so neither may go before the last of them has
	// ended.
	for (Thread &thread : threads) {
		thread.wait_to_finish();
	}
	EXPECT_EQ(job.wrong, 0);
	server->free(texture);
}

namespace {

class Listener : public Object {
	OBJECT_CLASS(Listener, Object)

public:
	String calls;
	std::function<void()> job;

	// Takes the place of the usual method lookup: any name it is called with is written down, so
	// no such methods need to exist.
	Variant call(const StringName &p_method, const Variant **p_args, int p_count, Variant::CallError &r_error) override {
		EXPECT_TRUE(Thread::is_main_thread());
		calls += String(p_method) + " ";
		if (job) {
			job();
		}
		return Variant();
	}
};

} // namespace

TEST_P(VisualServerWrapMTTest, TellsOfFramesOnTheMainThread) {
	Listener *listener = memnew(Listener);
	server->connect("frame_pre_draw", listener, "before");
	server->connect("frame_post_draw", listener, "after");
	// Asked for once, and called after the frame is drawn but before "frame_post_draw" is told.
	server->request_frame_drawn_callback(listener, "drawn", Variant());
	server->sync();
	server->draw(false, 0.01);
	EXPECT_EQ(listener->calls, "before drawn after ");

	// A listener sees what other threads have done, and is part of one frame only.
	server->disconnect("frame_post_draw", listener, "after");
	listener->calls = "";
	RID texture;
	listener->job = [&] {
		// The main thread is inside a callback here and waits for a thread that calls the server,
		// which must not block the two.
		run_on_thread([&] { texture = make_texture(7); });
		EXPECT_TRUE(server->texture_get_data(texture).is_valid());
		server->free(texture);
		// A draw in here must not tell the listener again. Should it do so, the length ends the
		// recursion: "before " has 7 characters, so the eighth call reaches 56.
		if (listener->calls.length() < 50) {
			server->draw(false, 0.01);
		}
	};
	server->draw(false, 0.01);
	// Who listens only now waits for the next one.
	server->connect("frame_post_draw", listener, "after");
	// Finishes the frame, so that a late "after" would have come by the check below.
	server->sync();
	EXPECT_EQ(listener->calls, "before ");
	memdelete(listener);
}

TEST_P(VisualServerWrapMTTest, TakesImagesAsTheyAre) {
	const auto work = [&] {
		const Ref<Image> image = memnew(Image(4, 4, false, Image::FORMAT_L8));
		RID textures[2];
		for (int i = 0; i < 2; ++i) {
			// The same image is black for the first texture and white for the second. Each has to
			// keep the pixels from the time of its call, even if the call is carried out later.
			image->fill(Color(i, i, i));
			textures[i] = server->texture_create();
			server->texture_allocate(textures[i], 4, 4, 0, Image::FORMAT_L8, VisualServer::TEXTURE_TYPE_2D, 0);
			server->texture_set_data(textures[i], image);
		}
		// Changes size and pixels once more before anything is read back.
		image->create(1, 1, false, Image::FORMAT_L8);
		for (int i = 0; i < 2; ++i) {
			// FORMAT_L8 has one byte for each pixel, so the first byte is 0 or 255.
			EXPECT_EQ(server->texture_get_data(textures[i])->get_data()[0], i * 255);
			server->free(textures[i]);
		}
	};
	work();
	run_on_thread(work);
}
