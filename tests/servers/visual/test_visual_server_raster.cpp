// What happens around a frame.
#include "core/object/class_db.h"
#include "tests/servers/visual/recording_renderer.h"

#include <functional>

namespace {

// Writes the name of the called method and its first argument into the renderer's log, so that
// calls and drawing can be compared in one sequence: "first" with 1 becomes "first1". The call
// named "broken" reports an invalid method, and on_call runs inside the call, while the server is
// still working through its callbacks.
class FrameListener : public Object {
	OBJECT_CLASS(FrameListener, Object)

public:
	std::function<void()> on_call;

	Variant call(const StringName &p_method, const Variant **p_args, int p_count, Variant::CallError &r_error) override {
		RecordingRenderer::write((String(p_method) + (p_count ? String(*p_args[0]) : String())).utf8().get_data());
		if (p_method == "broken") {
			r_error.error = Variant::CallError::CALL_ERROR_INVALID_METHOD;
		}
		if (on_call) {
			on_call();
		}
		return Variant();
	}
};

struct Frames : RecordedDrawing {
	// With its signals.
	void SetUp() override { ClassDB::register_virtual_class<VisualServer>(); }
};

} // namespace

TEST_F(Frames, TellThoseWhoAsked) {
	FrameListener *listener = memnew(FrameListener);
	FrameListener *gone = memnew(FrameListener);
	server.connect("frame_pre_draw", listener, "before");
	server.connect("frame_post_draw", listener, "after");
	server.request_frame_drawn_callback(listener, "first", 1);
	server.request_frame_drawn_callback(gone, "gone", 0);
	server.request_frame_drawn_callback(listener, "broken", 2);
	server.request_frame_drawn_callback(listener, "first", 3);
	memdelete(gone);
	Reports reports;
	{
		const Silence silence;
		server.request_frame_drawn_callback(nullptr, "first", 0);
		// Callbacks run in the order they were requested, between the end of drawing and the
		// signal after the frame. The deleted listener is passed over, and the failing one doesn't
		// stop those behind it.
		EXPECT_EQ(draw(), "before end first1 broken2 first3 after");
	}
	EXPECT_TRUE(reports.has("Parameter \"p_where\" is null."));
	EXPECT_TRUE(reports.has("FrameDrawnCallbacks::call_all: Error calling frame drawn function: "));

	// One that asks for itself again is called once a frame, and another one that it asks for at once.
	listener->on_call = [&] {
		listener->on_call = nullptr;
		server.request_frame_drawn_callback(listener, "again", 2);
		server.request_frame_drawn_callback(listener, "other", 3);
	};
	server.disconnect("frame_pre_draw", listener, "before");
	server.request_frame_drawn_callback(listener, "again", 1);
	EXPECT_EQ(draw(), "end again1 other3 after");
	EXPECT_EQ(draw(), "end again2 after");
	EXPECT_EQ(draw(), "end after");

	// One that draws itself isn't called in that frame.
	listener->on_call = [&] {
		listener->on_call = nullptr;
		server.draw(true, 0);
	};
	server.request_frame_drawn_callback(listener, "draw", 1);
	// The inner frame is complete with its own "end" and "after" before the outer one goes on to
	// its "after". The callback that is still running appears once, so it was taken off the list
	// first.
	EXPECT_EQ(draw(), "end draw1 end after after");
	memdelete(listener);
}

TEST_F(Frames, ComeWhenSomethingChanged) {
	EXPECT_FALSE(server.has_changed());
	const RID canvas = server.canvas_create();
	server.black_bars_set_margins(1, 2, 3, 4);
	server.free(canvas);
	server.free(RID());
	server.set_default_clear_color(Color());
	// Canvases, black bars and the clear color don't ask for a new frame, and neither does freeing
	// a canvas without items.
	EXPECT_FALSE(server.has_changed());
	const RID item = add_item("item", server.canvas_create());
	EXPECT_TRUE(server.has_changed());
	draw();
	EXPECT_FALSE(server.has_changed());

	// It moves while it is looked at.
	const RID other_canvas = server.canvas_create();
	// No viewport shows this canvas, so the item can't ask for updates yet. Once one does, every
	// draw marks a change again right after the mark was cleared.
	server.canvas_item_set_parent(item, other_canvas);
	server.canvas_item_set_update_when_visible(item, true);
	draw();
	EXPECT_FALSE(server.has_changed());
	add_viewport(other_canvas);
	draw();
	EXPECT_TRUE(server.has_changed());
}
