// Whoever hears of a change may free the parent of the node that tells it.
#include "scene/2d/camera_2d.h"
#include "scene/2d/drawing/bone_2d.h"
#include "scene/2d/drawing/polygon_2d.h"
#include "scene/2d/drawing/skeleton_2d.h"
#include "scene/gui/pickers/color_picker_button.h"
#include "scene/textures/texture.h"
#include "scene/viewport/viewport.h"
#include "tests/reports.h"
#include "tests/scene/scene_stage.h"

#include <gtest/gtest.h>

namespace {

class ParentKiller : public Node {
	OBJECT_CLASS(ParentKiller, Node);

	// Has the parameters of the call that a camera makes to the nodes of its group, and only
	// passes it on.
	void _camera_moved(const Transform2D &, const Vector2 &) { kill(); }

protected:
	static void _bind_methods() {
		ClassDB::bind_method({ "kill" }, &ParentKiller::kill);
		ClassDB::bind_method({ "_camera_moved" }, &ParentKiller::_camera_moved);
	}

public:
	Node *victim = nullptr;

	void kill() {
		// A signal may come again after the victim has gone, also from a node that is dying. The
		// pointer is emptied first, so the victim is freed once.
		if (victim) {
			memdelete(std::exchange(victim, nullptr));
		}
	}
};

struct FreeingHandlers : testing::Test {
	SceneStage stage;
	Silence silence;
	// Beside the parent and not below it, so it outlives each victim.
	ParentKiller *killer = stage.add<ParentKiller>();
	Node2D *parent = stage.add<Node2D>();
};

}

TEST_F(FreeingHandlers, AreOutlivedByAllNodes) {
	const Ref<ImageTexture> texture(memnew(ImageTexture));
	const struct {
		const char *class_name;
		const char *signal;
		const char *property;
		Variant value;
	} cases[] = {
		{ "Sprite", "texture_changed", "texture", texture },
		{ "Sprite", "item_rect_changed", "frame", 1 },
		{ "Light2D", "item_rect_changed", "offset", Vector2(1, 1) },
		{ "LightOccluder2D", "visibility_changed", "visible", false },
		{ "CanvasModulate", "visibility_changed", "visible", false },
		{ "TouchScreenButton", "visibility_changed", "visible", false },
		{ "MultiMeshInstance2D", "texture_changed", "texture", texture },
		{ "Line2D", "draw", "width", 3 },
		{ "Spatial", "visibility_changed", "visible", false },
	};
	for (const auto &[class_name, signal, property, value] : cases) {
		Object *node = ClassDB::instance(class_name);
		parent->add_child(Object::cast_to<Node>(node));
		// The sprite needs two frames before its frame can be 1.
		node->set("hframes", 2);
		// The signals of entering the tree must be over before the handler is connected, so that
		// only the change below frees the parent.
		stage.step();
		node->connect(signal, killer, "kill");
		killer->victim = parent;
		node->set(property, value);
		// Some signals, such as draw, come only in a step. The node may be gone since set(), so
		// from here on only the victim is looked at.
		stage.step();
		EXPECT_FALSE(killer->victim) << class_name;
		parent = stage.add<Node2D>();
	}
}

TEST_F(FreeingHandlers, MayTakeWhatIsSwitchedOff) {
	for (const char *class_name : { "Sprite", "Spatial", "CollisionShape" }) {
		Node *node = Object::cast_to<Node>(ClassDB::instance(class_name));
		parent->add_child(node);
		node->connect("visibility_changed", killer, "kill");
		killer->victim = parent;
		node->hvk_set_function_property_enable(false);
		EXPECT_FALSE(killer->victim) << class_name;
		parent = stage.add<Node2D>();
	}
}

TEST_F(FreeingHandlers, MayTakeWhoeverIsAskedForAPart) {
	ColorPickerButton *button = stage.add<ColorPickerButton>(parent);
	button->connect("picker_created", killer, "kill");
	killer->victim = parent;
	// Asking for the picker makes it and emits the signal, which frees the button in the middle of
	// the call, so null has to come back.
	EXPECT_FALSE(button->get_picker());
	EXPECT_FALSE(killer->victim);
}

TEST_F(FreeingHandlers, MayTakeASoundThatEnds) {
	for (const char *class_name : { "AudioStreamPlayer", "AudioStreamPlayer2D" }) {
		Node *player = Object::cast_to<Node>(ClassDB::instance(class_name));
		parent->add_child(player);
		player->connect("finished", killer, "kill");
		killer->victim = parent;
		// Where the sound is looked after, which finds that there is none.
		player->set_process_internal(true);
		player->set_physics_process_internal(true);
		stage.step();
		EXPECT_FALSE(killer->victim) << class_name;
		parent = stage.add<Node2D>();
	}
}

TEST_F(FreeingHandlers, MayTakeWhatReplacesANode) {
	for (const char *signal : { "tree_exiting", "tree_exited" }) {
		Node2D *old_node = stage.add<Node2D>(parent);
		Node2D *child = stage.add<Node2D>(old_node);
		Node2D *replacement = memnew(Node2D);
		child->connect(signal, killer, "kill");
		// Here it is not the parent that goes but the new node, while replace_by() is still at
		// work with it.
		killer->victim = replacement;
		old_node->replace_by(replacement);
		EXPECT_FALSE(killer->victim);
		memdelete(old_node);
	}
}

TEST_F(FreeingHandlers, MayTakeTheSkeletonOfWhatIsDrawn) {
	Polygon2D *polygon = stage.add<Polygon2D>(parent);
	Skeleton2D *skeleton = stage.add<Skeleton2D>(parent);
	Bone2D *bone = stage.add<Bone2D>(skeleton);
	polygon->set_polygon({ Vector2(0, 0), Vector2(9, 0), Vector2(0, 9) });
	polygon->set_skeleton(polygon->get_path_to(skeleton));
	stage.step();
	skeleton->connect("bone_setup_changed", killer, "kill");
	killer->victim = parent;
	// The drawing and the changed bone are both due in the next step, where the signal then frees
	// skeleton and polygon together.
	polygon->update();
	bone->set_rest(Transform2D(0, Vector2(1, 1)));
	stage.step();
	EXPECT_FALSE(killer->victim);
}

TEST_F(FreeingHandlers, MayEndTheView) {
	Camera2D *camera = stage.add<Camera2D>(parent);
	camera->make_current();
	// The camera finds its listeners by the name of this group, so the killer has to build the
	// same one from the id of the viewport.
	killer->add_to_group("__cameras_" + itos(camera->get_viewport()->get_viewport_rid().get_id()));
	killer->victim = parent;
	// Moves the view at once, without a step, so the camera is freed within its own call.
	camera->set_offset(Vector2(1, 1));
	EXPECT_FALSE(killer->victim);
}
