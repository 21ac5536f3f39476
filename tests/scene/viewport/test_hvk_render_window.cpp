/*
 * Takes a window node through opening, resizing, centring and closing, and compares what it asks
 * of the operating system. `WindowOS` answers those calls from a map of records, keyed by the ID
 * of the window's handle, so a test can look at a window or change it behind the node's back. The
 * node notices such changes, and joins the tree, in `stage.step()`.
 */
#include "scene/viewport/hvk_render_window.h"
#include "servers/visual/hvk_cave_info.h"
#include "tests/headless_os.h"
#include "tests/reports.h"
#include "tests/scene/scene_stage.h"

#include <map>

// With windows that are only written down.
class WindowOS : public HeadlessOS {
	// Holds nothing: it is there to get a handle from the owner, and what is known of a window
	// lies in its record.
	struct Window : public RID_Data {};
	RID_Owner<Window> owner;

public:
	struct Record {
		Vector2 size;
		Vector2 position;
		String title;
		ObjectID node = 0;
		bool is_shown = false;
	};
	std::map<uint32_t, Record> windows;
	// Makes a record when there is none. Asking about a closed window would bring it back, so
	// check `windows.empty()` first.
	Record &get(const RID &p_window) { return windows[p_window.get_id()]; }
	int refused = 0;

	~WindowOS() override {
		// Closing erases just the record, so the handles are still owned here. Each object is
		// looked up before its handle is freed, as the handle leads nowhere afterwards.
		List<RID> left;
		owner.get_owned_list(&left);
		for (const RID &window : left) {
			Window *record = owner.getornull(window);
			owner.free(window);
			memdelete(record);
		}
	}
	RID create_window(const VideoMode &p_mode) override {
		// Counts down with each call: with 1, the first call fails and the second, at 0, makes a
		// window.
		if (refused-- > 0) {
			return RID();
		}
		const RID window = owner.make_rid(memnew(Window));
		get(window).size = Vector2(p_mode.width, p_mode.height);
		return window;
	}
	Vector2 get_real_window_size() const override { return Vector2(1000, 700); }
	Vector2 get_window_position() const override { return Vector2(50, 60); }
	Vector2 window_get_size(const RID &p_window) const override { return const_cast<WindowOS *>(this)->get(p_window).size; }
	void window_attach_node(const RID &p_window, Object *p_node) override { get(p_window).node = p_node ? p_node->get_instance_id() : 0; }
	void window_close(const RID &p_window) override { windows.erase(p_window.get_id()); }
	void window_set_title(const RID &p_window, const String &p_title) override {
		// An empty handle would otherwise get a record, and a title set before opening would look
		// like a window.
		if (p_window.is_valid()) {
			get(p_window).title = p_title;
		}
	}
	void window_set_size(const RID &p_window, const Vector2 &p_size) override { get(p_window).size = p_size; }
	void window_set_position(const RID &p_window, const Vector2 &p_position) override { get(p_window).position = p_position; }
	void window_show_and_focus(const RID &p_window) override { get(p_window).is_shown = true; }
};

TEST(HVKRenderWindow, OpensAndCloses) {
	WindowOS *os = memnew(WindowOS);
	{
		SceneStage stage;
		HVKRenderWindow *node = memnew(HVKRenderWindow);
		node->set_title("Left wall");
		node->centre_window();
		// Without a window neither centring nor sizing reaches the system, and the size is not
		// remembered: it opens with 880 by 500.
		node->set_win_size(Vector2(10, 10));
		EXPECT_TRUE(os->windows.empty());
		os->refused = 1;
		{
			const Silence silence;
			node->open();
		}
		EXPECT_FALSE(node->is_open() || node->get_win_rid().is_valid());

		node->open();
		const RID window = node->get_win_rid();
		EXPECT_EQ(os->get(window).size, Vector2(880, 500));
		EXPECT_EQ(os->get(window).title, "Left wall");
		EXPECT_EQ(os->get(window).node, node->get_instance_id());
		EXPECT_FALSE(os->get(window).is_shown);
		EXPECT_EQ(node->get_size(), Vector2(880, 500));
		stage.step();
		EXPECT_EQ(node->get_parent(), stage.tree->get_root());
		// Opening again shows the window that is there instead of making a second one.
		node->open();
		EXPECT_EQ(os->windows.size(), 1u);
		EXPECT_TRUE(os->get(window).is_shown);
		node->centre_window();
		// Centred on the main window: 50 + (1000 - 880) / 2 = 110 and 60 + (700 - 500) / 2 = 160.
		EXPECT_EQ(os->get(window).position, Vector2(110, 160));
		// The user pulls at its border.
		os->get(window).size = Vector2(600, 400);
		stage.step();
		EXPECT_EQ(node->get_attach_to_screen_rect(), Rect2(0, 0, 600, 400));

		node->close(false);
		EXPECT_TRUE(os->windows.empty());
		EXPECT_EQ(node->get_attach_to_screen_rect(), Rect2());
		// Closing twice is allowed, and the node can be opened again afterwards.
		node->close(false);
		node->open();
		stage.step();
		EXPECT_EQ(os->windows.size(), 1u);
		memdelete(node);
		EXPECT_TRUE(os->windows.empty());

		node = stage.add<HVKRenderWindow>();
		node->call("set_display_size", 7, Vector2(4, 3));
		const Hvk_Cave_Info *info = VisualServer::get_singleton()->hvk_get_cave_info(7);
		EXPECT_EQ(info->display_size, Vector2(4, 3));
		EXPECT_EQ(info->cave_id, 1);
		// `info` points at the server's own entry, so the change shows without asking again.
		node->set_cave_viewport_id(7);
		EXPECT_EQ(info->cave_id, 7);
	}
	// The stage ended with the inner block, so no node is left that could still call the system.
	memdelete(os);
	// The other tests have theirs again.
	static HeadlessOS headless;
}
