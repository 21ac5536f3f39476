// Which viewports are drawn, when, and what lies above what in them.
#include "servers/visual/companion_memory.h"
#include "tests/companion_block.h"
#include "tests/headless_os.h"
#include "tests/servers/arvr/headset.h"
#include "tests/servers/visual/recording_renderer.h"

namespace {

// A world with one camera, one scenario and one environment, which all are the same handle.
struct World : VisualServerScene {
	// The test has to set this to the handle it attaches, since has_camera and has_scenario say
	// yes only to an equal one.
	RID rid;
	Size2 size;

	bool has_camera(const RID &p_camera) const override { return p_camera == rid; }
	bool has_scenario(const RID &p_scenario) const override { return p_scenario == rid; }
	RID scenario_get_environment(const RID &p_scenario) const override { return rid; }
	// Keeps the size for the test to compare, as the log says no more than "3d".
	void render_camera(const RID &, const RID &, const Size2 &p_size, const RID &) override {
		size = p_size;
		RecordingRenderer::write("3d");
	}
	// Puts the eye and the size into the log, cut to whole numbers: 480.6 would be written as 480.
	void render_camera(ARVRInterface *, int p_eye, const RID &, const RID &, const Size2 &p_size, const RID &) override {
		RecordingRenderer::write("eye" + std::to_string(p_eye) + " " + std::to_string(int(p_size.x)) + "x" + std::to_string(int(p_size.y)));
	}
	void render_empty_scene(const RID &, const RID &) override { RecordingRenderer::write("sky"); }
};

struct Environment : RasterizerScene {
	RID rid;

	bool is_environment(const RID &p_env) override { return p_env == rid; }
	VisualServer::EnvironmentBG environment_get_background(const RID &p_env) override { return VisualServer::ENV_BG_CANVAS; }
	// Canvases up to layer 2 lie behind the world and those above it in front, so "second" is
	// drawn before "3d" and "third" after it.
	int environment_get_canvas_max_layer(const RID &p_env) override { return 2; }
};

struct ViewportDrawing : RecordedDrawing {
	// Layer and sublayer are given for a canvas within one viewport, so the canvas is attached
	// before it is stacked.
	RID add_canvas(const RID &p_viewport, const char *p_item, int p_layer = 0, int p_sublayer = 0) {
		const RID canvas = server.canvas_create();
		add_item(p_item, canvas);
		server.viewport_attach_canvas(p_viewport, canvas);
		server.viewport_set_canvas_stacking(p_viewport, canvas, p_layer, p_sublayer);
		return canvas;
	}
};

} // namespace

TEST_F(ViewportDrawing, DrawsThoseThatAreSeen) {
	const RID viewport = add_viewport(RID());
	const RID canvas = add_canvas(viewport, "a");
	EXPECT_EQ(draw(), "( clear 0:a ) end");
	server.viewport_set_update_mode(viewport, VisualServer::VIEWPORT_UPDATE_ONCE);
	// Both settings are good for one picture: the next draw clears and draws, the one after it
	// logs only the end.
	server.viewport_set_clear_mode(viewport, VisualServer::VIEWPORT_CLEAR_ONLY_NEXT_FRAME);
	EXPECT_EQ(draw(), "( clear 0:a ) end");
	EXPECT_EQ(draw(), "end");
	// Nobody used its texture.
	server.viewport_set_update_mode(viewport, VisualServer::VIEWPORT_UPDATE_WHEN_VISIBLE);
	EXPECT_EQ(draw(), "end");
	server.viewport_attach_to_screen(viewport, Rect2(0, 0, 50, 50));
	// Being on the screen makes it visible. There is no "clear", because the single clearing was
	// used up by the picture above.
	EXPECT_EQ(draw(), "( 0:a ) show end");
	server.viewport_set_hide_canvas(viewport, true);
	EXPECT_EQ(draw(), "( ) show end") << "What isn't drawn into is cleared when it is left.";
	// A width of 1 is too small, whatever the height: the viewport is neither drawn nor shown.
	server.viewport_set_size(viewport, 1, 100);
	EXPECT_EQ(draw(), "end");

	Reports reports;
	const Silence silence;
	// It is in the list of active viewports already, and a second entry is refused.
	server.viewport_set_active(viewport, true);
	EXPECT_TRUE(reports.has("active_viewports.find(viewport) != -1"));
	server.viewport_attach_canvas(viewport, canvas);
	EXPECT_TRUE(reports.has("viewport->canvas_map.has(p_canvas)"));
	// Once removed, the canvas has no entry in the viewport that could take a transform.
	server.viewport_remove_canvas(viewport, canvas);
	server.viewport_set_canvas_transform(viewport, canvas, Transform2D());
	EXPECT_TRUE(reports.has("!viewport->canvas_map.has(p_canvas)"));
	// This value lies one past the last kind of information, so the answer is -1 and not a count.
	EXPECT_EQ(server.viewport_get_render_info(RID(), VisualServer::VIEWPORT_RENDER_INFO_MAX), -1);
	EXPECT_TRUE(reports.has("VisualServer::VIEWPORT_RENDER_INFO_MAX"));
	server.viewport_set_size(RID(), -1, -1);
	EXPECT_TRUE(reports.has("p_width < 0 && p_height < 0"));
}

TEST_F(ViewportDrawing, DrawsWhatOthersShowFirst) {
	const RID window = add_viewport(RID());
	const RID outer = add_viewport(RID());
	const RID middle = add_viewport(RID());
	const RID inner = add_viewport(RID());
	add_canvas(window, "window");
	add_canvas(outer, "outer");
	add_canvas(middle, "middle");
	add_canvas(inner, "inner");
	server.viewport_attach_to_screen(window, Rect2(0, 0, 50, 50));
	server.viewport_set_parent_viewport(outer, window);
	server.viewport_set_parent_viewport(middle, outer);
	server.viewport_set_parent_viewport(inner, middle);
	// The window was created first, but a picture has to be ready before the parent shows it, so
	// the deepest viewport is drawn first.
	EXPECT_EQ(draw(), "( clear 0:inner ) ( clear 0:middle ) ( clear 0:outer ) ( clear 0:window ) show end");
	// Breaks the chain: inner is left with a parent that is gone, and has to be drawn
	// nevertheless.
	server.free(middle);
	// In a circle they are drawn all the same.
	server.viewport_set_parent_viewport(outer, inner);
	// Closes the circle. Going from parent to parent never reaches a top here, so the search for
	// the depth has to stop by itself.
	server.viewport_set_parent_viewport(inner, outer);
	EXPECT_EQ(draw(), "( clear 0:inner ) ( clear 0:outer ) ( clear 0:window ) show end");
}

TEST_F(ViewportDrawing, DrawsWhatWasSeenInOthersFirst) {
	const RID parent = add_viewport(RID());
	const RID child = add_viewport(RID());
	const RID later = add_viewport(RID());
	add_canvas(parent, "parent");
	add_canvas(child, "child");
	add_canvas(later, "later");
	server.viewport_set_parent_viewport(child, parent);
	// Says which item uses a render target as its texture. The cast holds only while the recording
	// renderer's storage is the current one.
	auto &viewers = static_cast<RecordingRenderer::Storage *>(VSG::storage)->viewers;
	// The map is keyed by render target and not by the viewport's handle, hence the lookup through
	// the owner.
	const auto get_target = [](const RID &p_viewport) { return VSG::viewport->viewport_owner.getornull(p_viewport)->render_target; };
	viewers[get_target(later)] = "child";
	// That a texture is used is noticed only while drawing, so it changes the order one frame
	// late: "later" comes last in this draw and first in the next.
	EXPECT_EQ(draw(), "( clear 0:child ) ( clear 0:parent ) ( clear 0:later ) end");
	EXPECT_EQ(draw(), "( clear 0:later ) ( clear 0:child ) ( clear 0:parent ) end");
	viewers[get_target(child)] = "later";
	// Lets the server notice that "later" shows the child; the order of this draw itself isn't
	// checked.
	draw();
	EXPECT_EQ(draw(), "( clear 0:child ) ( clear 0:later ) ( clear 0:parent ) end") << "They show each other, so the depth decides.";
}

// Layers are compared first, then sublayers within a layer: -1 with -1 comes before -1 with 1, and
// both before layer 1, whatever the order of adding.
TEST_F(ViewportDrawing, StacksCanvasesAndTheWorldBetweenThem) {
	const RID viewport = add_viewport(RID());
	add_canvas(viewport, "second", 2);
	add_canvas(viewport, "third", 3);
	add_canvas(viewport, "below", -1, -1);
	add_canvas(viewport, "first", 1);
	add_canvas(viewport, "above", -1, 1);
	EXPECT_EQ(draw(), "( clear 0:below 0:above 0:first 0:second 0:third ) end");

	World world;
	Environment environment;
	// One handle can play camera, scenario and environment, because both structs only compare it.
	world.rid = environment.rid = viewport;
	// Both structs live on the stack, so the old pointers are kept and put back at the end.
	// Otherwise the server would go on using objects that are gone.
	const auto previous = std::pair(std::exchange(VSG::scene, &world), std::exchange(VSG::scene_render, &environment));
	// Without a scenario no environment asks for canvases behind the world, so the world is drawn
	// before all of them.
	server.viewport_attach_camera(viewport, world.rid);
	EXPECT_EQ(draw(), "( clear 3d 0:below 0:above 0:first 0:second 0:third ) end");
	server.viewport_set_scenario(viewport, world.rid);
	EXPECT_EQ(draw(), "( clear 0:below 0:above 0:first 0:second 3d 0:third ) end");
	// The camera's picture is left out for 2D, but the empty scene is still drawn in its place,
	// right after layer 2.
	server.viewport_set_usage(viewport, VisualServer::VIEWPORT_USAGE_2D);
	EXPECT_EQ(draw(), "( clear 0:below 0:above 0:first 0:second sky 0:third ) end");
	const RID other = add_viewport(RID());
	server.viewport_attach_camera(other, world.rid);
	server.viewport_set_scenario(other, world.rid);
	// Keeps the first viewport out of the log, which from here on is about the other one.
	server.viewport_set_active(viewport, false);
	EXPECT_EQ(draw(), "( clear 3d ) end") << "Behind no canvas at all.";
	// Layer 5 is above the limit of 2, so the world is drawn before it; layer 1, added next, goes
	// behind the world.
	add_canvas(other, "high", 5);
	EXPECT_EQ(draw(), "( clear 3d 0:high ) end");
	add_canvas(other, "low", 1);
	EXPECT_EQ(draw(), "( clear 0:low 3d 0:high ) end");
	std::tie(VSG::scene, VSG::scene_render) = previous;
}

TEST_F(ViewportDrawing, MovesCanvasesWithOthers) {
	const RID viewport = add_viewport(RID());
	const RID parent = add_canvas(viewport, "parent");
	const RID child = add_canvas(viewport, "child");
	server.viewport_set_global_canvas_transform(viewport, Transform2D(0, Vector2(1, 0)));
	server.viewport_set_canvas_transform(viewport, parent, Transform2D(0, Vector2(10, 0)));
	server.viewport_set_canvas_transform(viewport, child, Transform2D(0, Vector2(30, 30)));
	// The offsets add up to 1 + 10 + 30 = 41 and 0 + 0 + 30 = 30. Doubled around the middle of the
	// 100 x 100 viewport, x becomes 50 + 2 * (41 - 50) = 32 and y becomes 50 + 2 * (30 - 50) = 10.
	server.canvas_set_parent(child, parent, 2);
	// Draws first, since the item gets its final transform only while it is drawn.
	const auto get_transform = [&] {
		draw();
		return renderer->items["child"]->final_transform;
	};
	EXPECT_EQ(get_transform(), Transform2D(2, 0, 0, 2, 32, 10)) << "Twice as large around the middle.";
	server.canvas_set_ignore_scale(true);
	EXPECT_EQ(get_transform(), Transform2D(1, 0, 0, 1, 41, 30));
	server.canvas_set_ignore_scale(false);
	// The child's link to its parent stays, but a parent that isn't in this viewport adds neither
	// offset nor scale: 1 + 30 = 31.
	server.viewport_remove_canvas(viewport, parent);
	EXPECT_EQ(get_transform(), Transform2D(1, 0, 0, 1, 31, 30));
}

TEST_F(ViewportDrawing, KeepsToAFrameRate) {
	const RID viewport = add_viewport(RID());
	HeadlessOS *os = HeadlessOS::get();
	// The clock counts microseconds. 60 steps of 16667 make 1000020, just over a second, so the
	// number of pictures can be compared with the rate.
	os->fake_ticks = 1000000;
	const auto count_pictures = [&](int p_fps) {
		server.hvk_viewport_set_frame_rate(viewport, true, p_fps);
		int count = 0;
		for (int frame = 0; frame < 60; ++frame) {
			os->fake_ticks += 16667;
			// The viewport isn't on the screen yet, so a skipped frame logs nothing but the end.
			count += draw() != "end";
		}
		return count;
	};
	EXPECT_EQ(count_pictures(20), 20);
	// 25 pictures mean one every 40000 microseconds, or 2.4 frames. Waiting that long anew after
	// each picture would take 3 frames and give only 20, so the time left over has to count for
	// the next one.
	EXPECT_EQ(count_pictures(25), 25);
	// A draw gives one picture at most, so 60 is the limit here, and a rate of 0 stops the
	// drawing.
	EXPECT_EQ(count_pictures(1000), 60);
	EXPECT_EQ(count_pictures(0), 0);
	// The window goes on showing the old one.
	server.viewport_attach_to_screen(viewport, Rect2(0, 0, 5, 5));
	EXPECT_EQ(draw(), "show end");
	// The clock outlives this test, so the made-up time is taken back.
	os->fake_ticks = 0;
}

TEST_F(ViewportDrawing, ForgetsWhatItsWallWasLike) {
	const RID viewport = server.viewport_create();
	EXPECT_EQ(server.viewport_get_cave_id(viewport), -9999);
	server.viewport_set_cave_id(viewport, 7);
	Hvk_Cave_Info *info = server.hvk_get_cave_info(7);
	info->display_size = Vector2(5, 5);
	EXPECT_EQ(server.hvk_get_cave_info(7), info);
	server.free(viewport);
	// The id is put back by hand so that the lookup can meet this same entry. Its size of (2, 1)
	// instead of (5, 5) then shows that it was reset when the viewport was freed.
	info->cave_id = 7;
	EXPECT_EQ(server.hvk_get_cave_info(7)->display_size, Vector2(2, 1));
}

namespace {

struct RecordedHeadset : Headset {
	// A test can change it, for instance to nothing, to play a headset that isn't ready.
	Size2 size{ 1000, 801 };

	Size2 get_render_targetsize() override { return size; }
	void commit_for_eye(Eyes p_eye, const RID &, const Rect2 &) override { RecordingRenderer::write("commit" + std::to_string(p_eye)); }
	void process() override { RecordingRenderer::write("process"); }
	int get_own_cave_id() const override { return 3; }
};

} // namespace

// Another program says where its viewer looks from, in memory that both share.
TEST_F(ViewportDrawing, DrawsWhatTheCompanionSees) {
	const CompanionBlock companion(sizeof(TanoruSharedBlock));
	const int file = companion.get_file();
	TanoruHeader header = {};
	header.fov = 60;
	// The diagonal of a 3 x 3 matrix: the viewer's head isn't turned.
	header.rotation[0] = header.rotation[4] = header.rotation[8] = 1;
	// Writes the whole header from the start of the block, so what the engine has put there before
	// is overwritten too.
	const auto set_picture_size = [&](float p_width) {
		header.picture_size[0] = p_width;
		header.picture_size[1] = 10;
		EXPECT_EQ(pwrite(file, &header, sizeof(header), 0), ssize_t(sizeof(header)));
	};
	ARVRServer arvr_server;
	const Ref<Headset> headset(memnew(RecordedHeadset));
	// It becomes the primary interface without being added to the server's list, so the logs here
	// have no "process".
	arvr_server.set_primary_interface(headset);
	World world;
	VisualServerScene *previous = std::exchange(VSG::scene, &world);
	const RID viewport = add_viewport(RID());
	world.rid = viewport;
	server.viewport_attach_camera(viewport, world.rid);
	server.hvk_viewport_attach_xr_main_camera(viewport, world.camera_create());
	server.viewport_set_use_arvr(viewport, true);
	set_picture_size(20);
	// Eye 2 is rendered twice, once more for the companion. Each eye begins with its own "(
	// clear", but the target is left only once, after the second commit.
	EXPECT_EQ(draw(), "( clear eye1 1000x801 commit1 ( clear eye2 1000x801 eye2 1000x801 commit2 ) end");
	int32_t state = 0;
	EXPECT_EQ(pread(file, &state, sizeof(state), 0), ssize_t(sizeof(state)));
	EXPECT_EQ(state, 1) << "It knows that the engine is here.";
	// None of these is a usable width, and the extra picture is dropped while both eyes are still
	// drawn. NAN needs care, because each ordered comparison with it is false: a test for "too
	// small" alone lets it pass.
	for (const float width : { 0.f, NAN, 1e9f }) {
		set_picture_size(width);
		EXPECT_EQ(draw(), "( clear eye1 1000x801 commit1 ( clear eye2 1000x801 commit2 ) end");
	}
	VSG::scene = previous;
}

TEST_F(ViewportDrawing, ShowsEachEyeAPicture) {
	ARVRServer arvr_server;
	const Ref<RecordedHeadset> headset(memnew(RecordedHeadset));
	// Unlike a mere primary interface, an added one is processed at each draw, before the
	// viewports.
	arvr_server.add_interface(headset);
	arvr_server.set_primary_interface(headset);
	World world;
	VisualServerScene *previous = std::exchange(VSG::scene, &world);
	const RID viewport = add_viewport(RID());
	world.rid = viewport;
	server.viewport_attach_camera(viewport, world.rid);
	server.viewport_set_main_viewport(viewport, true);
	EXPECT_EQ(draw(), "process ( clear 3d ) end");
	EXPECT_EQ(arvr_server.get_last_commit_usec(), 0u);
	server.viewport_set_use_arvr(viewport, true);
	// Without a size nothing is rendered or committed; the old size is kept to be put back.
	const Size2 picture = std::exchange(headset->size, Size2());
	EXPECT_EQ(draw(), "process ) end") << "It isn't ready yet.";
	headset->size = picture;
	// The eyes become 600x480 although the headset asks for 1000 x 801, which fits a factor of
	// 0.6: 801 * 0.6 = 480.6, with the fraction cut off.
	OS::get_singleton()->set_hmd_resolution(2);
	EXPECT_EQ(draw(), "process ( clear eye1 600x480 commit1 ( clear eye2 600x480 commit2 ) end");
	EXPECT_EQ(server.viewport_get_cave_id(viewport), 3);
	OS::get_singleton()->set_hmd_resolution(0);
	// Without stereo there is one picture, as eye 0. The viewport is on the screen now, yet "show"
	// is missing until it no longer uses the headset.
	headset->stereo = false;
	server.viewport_attach_to_screen(viewport, Rect2(0, 0, 50, 50));
	EXPECT_EQ(draw(), "process ( clear eye0 1000x801 commit0 ) end");
	EXPECT_GT(arvr_server.get_last_commit_usec(), 0u);
	EXPECT_EQ(arvr_server.get_last_frame_usec(), arvr_server.get_last_commit_usec() - arvr_server.get_last_process_usec());
	server.viewport_set_use_arvr(viewport, false);
	EXPECT_EQ(draw(), "process ( clear 3d ) show end");
	// The world is drawn in the viewport's own size again and not in the headset's.
	EXPECT_EQ(world.size, Size2(100, 100));
	VSG::scene = previous;
}
