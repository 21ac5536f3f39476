/*
 * Checks what a viewport does for its content: stretching, textures, worlds, input, cameras and
 * the display of contacts. Each test hangs its nodes below a fresh stage and changes the tree step
 * by step, often looking at the same node before and after. The last test also puts its own
 * physics and visual servers in place, which have to exist before the stage and outlive it.
 */
#include "core/engine/project_settings.h"
#include "core/input/input_event.h"
#include "scene/2d/node_2d.h"
#include "scene/3d/camera.h"
#include "scene/textures/viewport_texture.h"
#include "scene/worlds/world.h"
#include "scene/worlds/world_2d.h"
#include "servers/physics_3d/physics_server_sw.h"
#include "tests/reports.h"
#include "tests/scene/scene_stage.h"

#include <gtest/gtest.h>

TEST(Viewport, StretchesItsContent) {
	SceneStage stage;
	Viewport *viewport = stage.add<Viewport>();
	SignalCounter *changes = stage.add<SignalCounter>();
	viewport->connect("size_changed", changes, "count");
	// Sizes are cut to whole pixels. Both calls mean 800 by 600, so the second changes nothing and
	// one signal is sent.
	viewport->set_size(Vector2(800.7, 600.2));
	viewport->set_size(Vector2(800.2, 600.9));
	EXPECT_EQ(changes->take(), 1);
	viewport->set_size_override(true);
	// The override sends its signal even when nothing is different, hence two.
	viewport->set_size_override(true);
	EXPECT_EQ(changes->take(), 2);
	EXPECT_EQ(viewport->get_size_override(), Vector2(1, 1));
	viewport->set_size_override_stretch(true);
	// The size is divided by the override plus the margin on both sides: 800 / (380 + 2 * 10) = 2.
	// The content then starts at the margin times that scale, 10 * 2 = 20.
	const struct {
		Vector2 size;
		Vector2 margin;
		Transform2D expected;
	} cases[] = {
		{ Vector2(400, 300), Vector2(), Transform2D(2, 0, 0, 2, 0, 0) },
		{ Vector2(380, 280), Vector2(10, 10), Transform2D(2, 0, 0, 2, 20, 20) },
		// Not by nothing.
		{ Vector2(0, 300), Vector2(), Transform2D() },
	};
	for (const auto &[size, margin, expected] : cases) {
		viewport->set_size_override(true, size, margin);
		EXPECT_EQ(viewport->get_final_transform(), expected);
		EXPECT_EQ(viewport->get_visible_rect(), Rect2(Vector2(), size));
	}
}

TEST(Viewport, BelongsToItsTextures) {
	SceneStage stage;
	Node *scene = stage.add<Node>();
	Viewport *viewport = stage.add<Viewport>(scene);
	viewport->set_name("View");
	viewport->set_size(Vector2(4, 3));
	const Ref<ViewportTexture> original(memnew(ViewportTexture));
	original->set_viewport_path_in_scene(NodePath("View"));
	Map<Ref<Resource>, Ref<Resource>> copies;
	// The copy looks for "View" below the scene it is given, and finds it in
	// `setup_local_to_scene`, not here.
	const Ref<ViewportTexture> copy = original->duplicate_for_local_scene(scene, copies);
	const Silence silence;
	Reports reports;
	copy->setup_local_to_scene();
	EXPECT_EQ(copy->get_size(), Vector2(4, 3));
	// The copy has a texture handle of its own that shows the viewport's picture.
	EXPECT_NE(copy->get_rid(), viewport->get_texture()->get_rid());
	EXPECT_EQ(reports.take(), "");
	// A deleted viewport must let go of its textures. The copy then has no size and reports an
	// error instead of reading freed memory.
	memdelete(viewport);
	EXPECT_EQ(copy->get_width(), 0);
	EXPECT_TRUE(reports.has("Viewport Texture must be set to use it."));
}

// Worlds reach down to the next viewport that has one.
TEST(Viewport, TellsWhatIsInItsWorld) {
	struct Place : Spatial {
		std::string told;

	protected:
		void notification_by_class(int p_what, bool p_reversed) override {
			Spatial::notification_by_class(p_what, p_reversed);
			// Leaves a trace like "-+": out of the old world, then into the new one.
			told += p_what == NOTIFICATION_ENTER_WORLD ? "+" : p_what == NOTIFICATION_EXIT_WORLD ? "-" : "";
		}
	};
	SceneStage stage;
	Viewport *outer = stage.add<Viewport>(), *inner = stage.add<Viewport>(outer);
	Place *near = stage.add<Place>(outer), *far = stage.add<Place>(inner);
	// Entering the tree has already been told, so it is wiped before the changes.
	near->told = far->told = "";
	EXPECT_EQ(inner->find_world(), stage.tree->get_root()->get_world());
	// The inner viewport has no world yet and uses the outer one's, so nodes in both have to leave
	// and enter again.
	outer->set_use_own_world(true);
	EXPECT_EQ(inner->find_world(), outer->find_world());
	EXPECT_NE(inner->find_world(), stage.tree->get_root()->get_world());
	EXPECT_EQ(near->told + far->told, "-+-+");
	// From here on the inner viewport shields its nodes: what the outer one changes no longer
	// reaches `far`.
	inner->set_world(Ref<World>(memnew(World)));
	near->told = far->told = "";
	outer->set_use_own_world(false);
	EXPECT_EQ(near->told, "-+");
	EXPECT_EQ(far->told, "");
}

// What belongs to no window goes to the main viewport; a key without one has none for a reason.
TEST(Viewport, TakesTheInputOfItsWindow) {
	SceneStage stage;
	Viewport *root = stage.tree->get_root();
	root->set_attach_to_screen_rect(Rect2(100, 50, 400, 300));
	root->set_size(Vector2(800, 600));
	root->set_physics_object_picking(false);
	// Any two handles.
	const RID window = root->find_world_2d()->get_canvas(), other = root->get_viewport_rid();
	root->set_win_rid(window);
	// Whether `input` was reached shows in the flag that it clears.
	root->set_handle_input_locally(true);
	// The flag is set first, so finding it cleared afterwards proves that the event got through.
	// The reference takes over the new event and frees it.
	const auto is_taken = [&](InputEvent *p_event, const RID &p_window) {
		const Ref<InputEvent> event(p_event);
		event->hvk_set_win_rid(p_window);
		root->set_input_as_handled();
		root->call("_vp_input", event);
		return !root->is_input_handled();
	};
	EXPECT_TRUE(is_taken(memnew(InputEventKey), window));
	EXPECT_FALSE(is_taken(memnew(InputEventKey), other));
	EXPECT_FALSE(is_taken(memnew(InputEventKey), RID()));
	// Mouse motion without a window is dropped as well, whereas touches and joypad buttons still
	// arrive.
	EXPECT_FALSE(is_taken(memnew(InputEventMouseMotion), RID()));
	EXPECT_TRUE(is_taken(memnew(InputEventScreenTouch), RID()));
	EXPECT_TRUE(is_taken(memnew(InputEventJoypadButton), RID()));
	// With a width of 0 there is nothing to map positions onto, so even the right window's key is
	// refused.
	root->set_attach_to_screen_rect(Rect2(100, 50, 0, 300));
	EXPECT_FALSE(is_taken(memnew(InputEventKey), window));
}

TEST(Viewport, LooksThroughOneCamera) {
	SceneStage stage;
	Viewport *root = stage.tree->get_root();
	Camera *hidden = memnew(Camera);
	// Wishing to be current is not enough: a hidden camera is passed over and the viewport has
	// none.
	hidden->set_visible(false);
	hidden->set_current(true);
	root->add_child(hidden);
	EXPECT_EQ(root->get_camera(), nullptr);
	Camera *first = stage.add<Camera>(), *second = stage.add<Camera>();
	// The first visible camera is taken without asking for it.
	EXPECT_EQ(root->get_camera(), first);
	second->make_current();
	EXPECT_FALSE(first->is_current());
	// A camera that leaves while current gives way but keeps its wish, and takes the view again
	// when it comes back.
	root->remove_child(second);
	EXPECT_EQ(root->get_camera(), first);
	root->add_child(second);
	EXPECT_EQ(root->get_camera(), second);
	// The next one is the first in the tree, wherever they lie in memory.
	Camera *third = stage.add<Camera>();
	// Each of the two is moved to the front once, so a choice by address would fail in one of the
	// rounds.
	for (Camera *next : { third, first }) {
		root->move_child(next, 0);
		root->remove_child(second);
		EXPECT_EQ(root->get_camera(), next);
		root->add_child(second);
	}
	memdelete(second);
	memdelete(first);
	memdelete(third);
	EXPECT_EQ(root->get_camera(), nullptr);
	// What is shown takes a view that nobody has, whoever wishes for it first.
	Spatial *world = stage.add<Spatial>();
	world->set_visible(false);
	stage.add<Camera>(world);
	Camera *wished = stage.add<Camera>(world);
	// The other camera comes first in the tree but never asked. When both appear together, the
	// wish has to win.
	wished->set_current(true);
	world->set_visible(true);
	EXPECT_EQ(root->get_camera(), wished);
	// This one has wished for the view since the start, but it is taken by now, and appearing
	// alone doesn't push anyone out.
	hidden->set_visible(true);
	EXPECT_EQ(root->get_camera(), wished);
}

TEST(Viewport, ShowsWhatCollidesWhileThatIsDebugged) {
	struct Touched : PhysicsServerSW {
		int space_get_contact_count(RID) const override { return 2; }
		// There is one more point than the count says, and it must not be shown.
		Vector<Vector3> space_get_contacts(RID) const override { return { Vector3(1, 2, 3), Vector3(4, 5, 6), Vector3() }; }
	};
	struct Watched : VisualServerRaster {
		RID contacts;
		// Remembers the multimesh made last, which is how the test gets at the one that the
		// viewport keeps to itself.
		RID multimesh_create() override { return contacts = VisualServerRaster::multimesh_create(); }
	};
	// The server asks for the current rasterizer when it is made, so this comes first.
	RasterizerHeadless::make_current();
	Watched server;
	Touched *physics = memnew(Touched);
	physics->init();
	{
		SceneStage stage;
		Viewport *viewport = memnew(Viewport);
		viewport->set_world(Ref<World>(memnew(World)));
		// Set before the viewport is added, since it prepares its display of contacts on entering
		// the tree.
		stage.tree->set_debug_collisions_hint(true);
		stage.tree->get_root()->add_child(viewport);
		EXPECT_EQ(server.multimesh_get_visible_instances(server.contacts), 0);
		stage.step();
		EXPECT_EQ(server.multimesh_get_visible_instances(server.contacts), 2);
		// Contacts become plain moves without turn or scale; index 1 is the second contact.
		EXPECT_EQ(server.multimesh_instance_get_transform(server.contacts, 1), Transform(Basis(), Vector3(4, 5, 6)));
		// Worlds may come and go, or have no room for contacts.
		viewport->set_world(Ref<World>());
		stage.step();
		ProjectSettings::get_singleton()->set("debug/shapes/collision/max_contacts_displayed", 1);
		viewport->set_world(Ref<World>(memnew(World)));
		stage.step();
		// The new limit counts once the viewport enters the tree again: of two contacts, one is
		// shown.
		stage.tree->get_root()->remove_child(viewport);
		stage.tree->get_root()->add_child(viewport);
		stage.step();
		EXPECT_EQ(server.multimesh_get_visible_instances(server.contacts), 1);
	}
	// The stage and its worlds are gone by now, so nothing uses the physics server any more.
	physics->finish();
	memdelete(physics);
}
