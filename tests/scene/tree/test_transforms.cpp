/*
 * Checks how 2D and 3D nodes turn position, angles, scale and parents into transforms, when they
 * tell of changes, and which listener a viewport hears through. Notices about transforms wait in
 * the tree until `stage.step()` or a forced update, so the tests change something, step, and then
 * take the count. Many expected values rest on state from earlier lines of the same test, so the
 * order of the lines counts.
 */
#include "scene/2d/node_2d.h"
#include "scene/3d/audio/listener.h"
#include "scene/3d/camera.h"
#include "scene/3d/remote_transform.h"
#include "scene/scenes/packed_scene.h"
#include "tests/reports.h"
#include "tests/scene/scene_stage.h"

#include <gtest/gtest.h>

// Counts what its node is told.
template <typename Base>
class Told : public Base {
protected:
	// The call to the base has to stay: nodes do their own work in these notifications, and
	// without it the counted node would behave unlike a plain one.
	void notification_by_class(int p_what, bool p_reversed) override {
		++counts[p_what];
		Base::notification_by_class(p_what, p_reversed);
	}

public:
	std::map<int, int> counts;

	// Reading also resets, so the next call tells of later notifications alone. One that never
	// came counts as 0.
	int take(int p_what) { return std::exchange(counts[p_what], 0); }
};

TEST(Node2D, ComposesItsTransform) {
	SceneStage stage;
	Node2D *node = stage.add<Node2D>();
	// A scale of zero would leave a matrix that can't be inverted, so a tiny one takes its place.
	node->set_scale(Vector2(0, 2));
	EXPECT_EQ(node->get_scale(), Vector2(0.00001f, 2));
	node->set_scale(Vector2(2, 2));
	// 7 is more than a full turn of about 6.28. It must come back as it was set, not as the 0.717
	// that the matrix would give.
	node->set_rotation(7);
	EXPECT_EQ(node->get_rotation(), 7);
	node->set_rotation_degrees(90);
	EXPECT_FLOAT_EQ(node->get_rotation_degrees(), 90);
	// Turned by 90 degrees, the local x axis points along (0, 1). The first move adds 10, the
	// second is scaled by 2 and adds 20, hence 30.
	node->move_local_x(10);
	node->move_local_x(10, true);
	EXPECT_TRUE(node->get_position().is_equal_approx(Vector2(0, 30)));

	// The y axis (1, -1) is slanted and the determinant is -1. The scale takes the length of each
	// axis, and the negative sign goes to y: -sqrt(2).
	const Transform2D skewed(Vector2(1, 0), Vector2(1, -1), Vector2(5, 5));
	node->set_transform(skewed);
	EXPECT_EQ(node->get_transform(), skewed);
	EXPECT_EQ(node->get_scale(), Vector2(1, -std::sqrt(2.0f)));
	// Setting one part builds the matrix again from angle, scale and position. The slant is in
	// none of them, so it is lost and the y axis becomes (0, -sqrt(2)).
	node->set_position(Vector2(1, 2));
	EXPECT_TRUE(node->get_transform().is_equal_approx(Transform2D(1, 0, 0, -std::sqrt(2.0f), 1, 2)));

	node->set_transform(Transform2D(0, Vector2(100, 0)));
	Node2D *child = stage.add<Node2D>(node);
	child->set_global_position(Vector2(110, 5));
	EXPECT_EQ(child->get_position(), Vector2(10, 5));
	// From (110, 5) to (110, 50) the way leads straight along y, which is 90 degrees.
	child->look_at(Vector2(110, 50));
	EXPECT_FLOAT_EQ(child->get_rotation_degrees(), 90);
	EXPECT_EQ(child->get_relative_transform_to_parent(node), child->get_transform());
	// The local position stays (10, 5) and now counts as the global one, so the child jumps away
	// from (110, 5).
	child->set_as_toplevel(true);
	EXPECT_EQ(child->get_global_position(), Vector2(10, 5));
}

TEST(CanvasItem, TellsOfMovesAndVisibility) {
	SceneStage stage;
	Node2D *parent = stage.add<Node2D>();
	auto *child = stage.add<Told<Node2D>>(parent);
	stage.step();
	EXPECT_EQ(child->take(Node::NOTIFICATION_TRANSFORM_CHANGED), 1);
	child->set_notify_transform(true);
	// Two moves before one step are a single notice.
	parent->set_position(Vector2(1, 0));
	parent->set_position(Vector2(2, 0));
	stage.step();
	EXPECT_EQ(child->take(Node::NOTIFICATION_TRANSFORM_CHANGED), 1);
	// Nobody has looked since.
	parent->set_position(Vector2(3, 0));
	stage.step();
	EXPECT_EQ(child->take(Node::NOTIFICATION_TRANSFORM_CHANGED), 0);
	// Reading the global transform brings it up to date, and that is what lets the next move be
	// told again.
	EXPECT_EQ(child->get_global_position(), Vector2(3, 0));
	parent->set_position(Vector2(4, 0));
	// Tells at once and takes the child off the waiting list, so the step that follows adds
	// nothing.
	child->force_update_transform();
	EXPECT_EQ(child->take(Node::NOTIFICATION_TRANSFORM_CHANGED), 1);
	stage.step();
	EXPECT_EQ(child->take(Node::NOTIFICATION_TRANSFORM_CHANGED), 0);

	// Being drawn for the first time counts as a change.
	EXPECT_EQ(child->take(CanvasItem::NOTIFICATION_VISIBILITY_CHANGED), 1);
	parent->hide();
	EXPECT_EQ(child->take(CanvasItem::NOTIFICATION_VISIBILITY_CHANGED), 1);
	// `is_visible` is the node's own flag; hiding the parent changes just what
	// `is_visible_in_tree` says.
	EXPECT_TRUE(child->is_visible());
	EXPECT_FALSE(child->is_visible_in_tree());
	child->set_as_toplevel(true);
	EXPECT_TRUE(child->is_visible_in_tree());

	const Silence silence;
	// While the function is switched off, `set_visible` is refused and the parent stays hidden as
	// before.
	parent->hvk_set_function_property_enable(false);
	parent->set_visible(true);
	EXPECT_FALSE(parent->is_visible());
	// Switched off twice, with the parent and by itself.
	child->hvk_set_function_property_enable(false);
	// Switching the parent on once must undo both and bring back the flag that the child had
	// before either.
	parent->hvk_set_function_property_enable(true);
	EXPECT_TRUE(child->is_visible());
}

TEST(Spatial, KeepsTransformAndAnglesInStep) {
	SceneStage stage;
	auto *parent = stage.add<Told<Spatial>>();
	auto *child = stage.add<Told<Spatial>>(parent);
	EXPECT_EQ(child->take(Spatial::NOTIFICATION_ENTER_WORLD), 1);
	parent->set_notify_transform(true);
	child->set_notify_transform(true);
	parent->set_rotation_degrees(Vector3(0, 90, 0));
	parent->set_scale(Vector3(2, 2, 2));
	parent->set_translation(Vector3(10, 0, 0));
	child->set_translation(Vector3(1, 0, 0));
	// The child's (1, 0, 0) is doubled to (2, 0, 0), turned by 90 degrees about y to (0, 0, -2)
	// and then moved by the parent's 10.
	EXPECT_TRUE(child->get_global_transform().origin.is_equal_approx(Vector3(10, 0, -2)));
	stage.step();
	EXPECT_EQ(child->take(Node::NOTIFICATION_TRANSFORM_CHANGED), 1);
	child->set_disable_scale(true);
	// Angles and scale have to be worked out from the matrix here, the reverse of the setters
	// above.
	parent->set_transform(Transform(Basis(Vector3(0, 1, 0), 0.5).scaled(Vector3(3, 3, 3)), Vector3(0, 1, 0)));
	EXPECT_TRUE(parent->get_rotation().is_equal_approx(Vector3(0, 0.5, 0)));
	EXPECT_TRUE(parent->get_scale().is_equal_approx(Vector3(3, 3, 3)));
	// With scale disabled the child drops the parent's factor of 3 and keeps its turn and place.
	EXPECT_TRUE(child->get_global_transform().basis.get_scale().is_equal_approx(Vector3(1, 1, 1)));

	const Transform before = child->get_global_transform();
	child->set_disable_scale(false);
	// Unlike a canvas item, a spatial takes its global transform over as its local one, so it
	// stays where it is.
	child->set_as_toplevel(true);
	parent->set_translation(Vector3(7, 7, 7));
	EXPECT_TRUE(child->get_global_transform().is_equal_approx(before));

	parent->set_visible(false);
	EXPECT_EQ(child->take(Spatial::NOTIFICATION_VISIBILITY_CHANGED), 1);
	EXPECT_FALSE(child->is_visible_in_tree());
}

// Below whatever parent, and however it is scaled itself.
TEST(Spatial, LooksWhereItIsTold) {
	SceneStage stage;
	const Vector3 target(5, 1, -5), up(0, 1, 0);
	// Plain, mirrored, uneven and upside down: a mirrored or uneven parent is where a simple
	// inverse of the rotation goes wrong.
	for (const Vector3 &size : { Vector3(1, 1, 1), Vector3(-1, 1, 1), Vector3(3, 1, 0.5), Vector3(1, -2, 1) }) {
		Spatial *parent = stage.add<Spatial>();
		parent->set_rotation(Vector3(0.3, 1, 0.2));
		parent->set_scale(size);
		Spatial *eye = stage.add<Spatial>(parent), *mirrored = stage.add<Spatial>(parent), *hand = stage.add<Spatial>(parent);
		eye->set_scale(Vector3(2, 3, 4));
		mirrored->set_transform(Transform(Basis().scaled(Vector3(-1, 1, 1))));
		Camera *camera = stage.add<Camera>(parent);
		for (Spatial *node : { eye, mirrored, hand, static_cast<Spatial *>(camera) }) {
			node->look_at(target, up);
			const Basis basis = node->get_global_transform().basis;
			// Nodes look along their negative z axis, whose length is the scale, so it is
			// normalized first. They all sit at the origin, which makes the target itself the
			// direction to compare with.
			const Vector3 ahead = -basis.get_axis(2).normalized();
			EXPECT_TRUE(ahead.is_equal_approx(target.normalized())) << size.x << ", " << size.y;
			// Uneven parents can slant the y axis. What is left of it across the view must still
			// point up, or the node would be upside down.
			EXPECT_GT((basis.get_axis(1) - ahead * ahead.dot(basis.get_axis(1))).y, 0);
		}
		EXPECT_EQ(eye->get_scale(), Vector3(2, 3, 4));
		// A negative determinant would mirror the picture, so the camera's own transform must be
		// free of the parent's flip.
		EXPECT_GT(camera->get_camera_transform().basis.determinant(), 0);
		EXPECT_TRUE((-camera->get_camera_transform().basis.get_axis(2)).is_equal_approx(target.normalized()));

		// So does what follows it from elsewhere, with its own size.
		Spatial *gun = stage.add<Spatial>(stage.add<Spatial>());
		gun->get_parent_spatial()->set_transform(Transform(Basis(up, 1).scaled(Vector3(1, 1, -1)), Vector3(1, 2, 3)));
		gun->set_scale(Vector3(1, 2, 1));
		RemoteTransform *remote = stage.add<RemoteTransform>(eye);
		// The gun gets direction and place from the eye's child but has to keep its own scale,
		// below a parent that is mirrored, too.
		remote->set_update_scale(false);
		remote->set_remote_node(remote->get_path_to(gun));
		EXPECT_TRUE((-gun->get_global_transform().basis.get_axis(2)).is_equal_approx(target.normalized()));
		EXPECT_EQ(gun->get_scale(), Vector3(1, 2, 1));
	}
}

TEST(Spatial, ComesBackToItsPlaceInTheWorld) {
	SceneStage stage;
	Node *root = stage.tree->get_root();
	Spatial *level = stage.add<Spatial>();
	level->set_translation(Vector3(10, 0, 0));
	Spatial *bullet = stage.add<Spatial>(level);
	bullet->set_as_toplevel(true);
	bullet->set_translation(Vector3(1, 2, 3));
	// Outside of the tree the place is kept relative to the level. Coming back must give (1, 2, 3)
	// again, not (11, 2, 3) with the level's 10 added.
	root->remove_child(level);
	root->add_child(level);
	EXPECT_EQ(bullet->get_global_translation(), Vector3(1, 2, 3));
	// So it does with copies of the level and saved ones, and by itself.
	bullet->set_owner(level);
	for (Spatial *saved : { level, bullet }) {
		const Ref<PackedScene> scene(memnew(PackedScene));
		scene->pack(saved);
		for (Node *made : { saved->duplicate(), scene->instance() }) {
			root->add_child(made);
			// The bullet is the level's first child, or the root when it was saved by itself.
			const Node *twin = saved == level ? made->get_child(0) : made;
			EXPECT_EQ(Object::cast_to<Spatial>(twin)->get_global_translation(), Vector3(1, 2, 3));
		}
	}
	// What is set outside of the tree is a place in the level.
	root->remove_child(level);
	// This time the value was set while there was no world, so the level's 10 is added to the 1.
	bullet->set_translation(Vector3(1, 0, 0));
	root->add_child(level);
	EXPECT_EQ(bullet->get_global_translation(), Vector3(11, 0, 0));
}

TEST(Listener, TakesTurns) {
	SceneStage stage;
	Viewport *root = stage.tree->get_root();
	Spatial *parent = stage.add<Spatial>();
	parent->set_scale(Vector3(-3, 1, 1));
	Listener *a = stage.add<Listener>(parent), *b = stage.add<Listener>();
	EXPECT_EQ(root->get_listener(), a);
	// The parent's mirroring and its factor of 3 are both taken out, which leaves no turn at all.
	EXPECT_TRUE(a->get_listener_transform().basis.is_equal_approx(Basis()));
	b->set("current", true);
	EXPECT_EQ(root->get_listener(), b);
	EXPECT_FALSE(a->get("current"));

	// The current listener hands over when it leaves but still wishes to be current, so it takes
	// the place back on its return.
	root->remove_child(b);
	EXPECT_TRUE(a->is_current());
	EXPECT_TRUE(b->is_current());
	root->add_child(b);
	EXPECT_EQ(root->get_listener(), b);
	b->clear_current();
	EXPECT_EQ(root->get_listener(), a);
	// With b gone nobody can take over from a, and the viewport is left without a listener.
	root->remove_child(b);
	memdelete(b);
	a->set("current", false);
	EXPECT_EQ(root->get_listener(), nullptr);
}
