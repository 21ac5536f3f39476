/*
 * Checks when a notifier tells that it came into view or left it, and what an enabler puts to rest
 * meanwhile. Two viewports share one world, so a node counts as seen as long as either shows it.
 * The tests move the views with look_at(), which also steps the stage, and then read counters or
 * node states. They also take nodes out of the tree or free them in the middle of a signal.
 */
#include "scene/2d/drawing/animated_sprite.h"
#include "scene/2d/visibility_enabler_2d.h"
#include "scene/viewport/viewport.h"
#include "tests/reports.h"
#include "tests/scene/scene_stage.h"

#include <gtest/gtest.h>

namespace {

// Two viewports look at one world.
struct Visibility : testing::Test {
	SceneStage stage;
	Viewport *viewports[2] = { stage.add<Viewport>(), stage.add<Viewport>() };

	Visibility() {
		for (Viewport *viewport : viewports) {
			viewport->set_size(Vector2(100, 100));
		}
		viewports[1]->set_world_2d(viewports[0]->get_world_2d());
	}
	// Shifts the canvas the other way, so that p_x lands on the left edge: 5000 shows 5000 to
	// 5100. The step is needed for the notifiers to learn of it.
	void look_at(int p_viewport, float p_x) {
		viewports[p_viewport]->set_canvas_transform(Transform2D(0, Vector2(-p_x, 0)));
		stage.step();
	}
};

// Frees a node at the first call.
class Remover : public Node {
	OBJECT_CLASS(Remover, Node);

protected:
	static void _bind_methods() { ClassDB::bind_method({ "remove" }, &Remover::remove); }

public:
	Node *victim = nullptr;

	// The victim is forgotten before it is freed, since its end may send the signal again and call
	// this a second time.
	void remove() {
		if (Node *node = std::exchange(victim, nullptr)) {
			memdelete(node);
		}
	}
};

}

TEST_F(Visibility, IsToldOnceForTheScreen) {
	VisibilityNotifier2D *notifier = stage.add<VisibilityNotifier2D>(viewports[0]);
	SignalCounter *entries = stage.add<SignalCounter>(), *exits = stage.add<SignalCounter>();
	notifier->connect("screen_entered", entries, "count");
	notifier->connect("screen_exited", exits, "count");
	const auto take = [&] { return itos(entries->take()) + itos(exits->take()) + (notifier->is_on_screen() ? " seen" : ""); };
	EXPECT_FALSE(notifier->is_on_screen());
	stage.step();
	EXPECT_EQ(take(), "10 seen");
	// The second viewport still looks at 0, so nothing is told until that one turns away too.
	look_at(0, 5000);
	EXPECT_EQ(take(), "00 seen");
	look_at(1, 5000);
	EXPECT_EQ(take(), "01");
	notifier->set_position(Vector2(5050, 0));
	stage.step();
	EXPECT_EQ(take(), "10 seen");

	// Its viewport may turn to another world.
	viewports[0]->set_world_2d(Ref<World2D>(memnew(World2D)));
	const Reports reports;
	viewports[0]->remove_child(notifier);
	EXPECT_TRUE(reports.empty());
	EXPECT_EQ(take(), "01");
	memdelete(notifier);
}

TEST_F(Visibility, MayEndEverything) {
	const Silence silence;
	for (const char *signal : { "screen_entered", "screen_exited" }) {
		Remover *remover = stage.add<Remover>();
		Node *parent = stage.add<Node>(viewports[0]);
		VisibilityEnabler2D *notifier = stage.add<VisibilityEnabler2D>(parent);
		notifier->connect(signal, remover, "remove");
		// The parent takes the notifier with it, so the sender is freed while its own signal is
		// still being sent.
		remover->victim = parent;
		look_at(0, 0);
		look_at(0, 5000);
		look_at(1, 5000);
		EXPECT_FALSE(remover->victim);
		look_at(1, 0);
	}
}

TEST_F(Visibility, LetsASceneRest) {
	Node *scene = memnew(Node);
	// A file name marks the root of a scene. The enabler rests the sprite of its own scene but not
	// the one below the other root.
	scene->set_filename("res://level.tscn");
	Node *other_scene = memnew(Node);
	other_scene->set_filename("res://other.tscn");
	AnimatedSprite *sprite = memnew(AnimatedSprite), *foreign = memnew(AnimatedSprite);
	Node *parent = memnew(Node);
	VisibilityEnabler2D *enabler = memnew(VisibilityEnabler2D);
	scene->add_child(sprite);
	scene->add_child(other_scene);
	other_scene->add_child(foreign);
	scene->add_child(parent);
	parent->add_child(enabler);
	enabler->set("process_parent", true);
	enabler->set_position(Vector2(5000, 0));
	parent->set_process(true);
	sprite->play();
	foreign->play();
	const auto list_awake = [&] {
		return String(sprite->is_playing() ? "sprite " : "") + (foreign->is_playing() ? "foreign " : "") +
				(parent->is_processing() ? "parent" : "");
	};
	viewports[0]->add_child(scene);
	EXPECT_EQ(list_awake(), "foreign ");
	look_at(0, 5000);
	EXPECT_EQ(list_awake(), "sprite foreign parent");
	look_at(0, 0);
	EXPECT_EQ(list_awake(), "foreign ");
	// Who leaves goes awake, and coming back makes no trouble.
	const Reports reports;
	// Leaving the tree wakes the sprite, but the parent's processing stays off.
	viewports[0]->remove_child(scene);
	EXPECT_EQ(list_awake(), "sprite foreign ");
	viewports[0]->add_child(scene);
	EXPECT_EQ(list_awake(), "foreign ");
	scene->remove_child(sprite);
	EXPECT_EQ(list_awake(), "sprite foreign ");
	memdelete(sprite);
	EXPECT_TRUE(reports.empty());
}
