// What 2D bodies and areas tell of each other, in which order, and that their handlers may free anything.
#include "scene/2d/physics/area_2d.h"
#include "scene/2d/physics/collision_polygon_2d.h"
#include "scene/2d/physics/collision_shape_2d.h"
#include "scene/2d/physics/joints_2d.h"
#include "scene/2d/physics/kinematic_body_2d.h"
#include "scene/2d/physics/rigid_body_2d.h"
#include "scene/2d/physics/static_body_2d.h"
#include "scene/2d/remote_transform_2d.h"
#include "scene/shapes/primitive_shapes_2d.h"
#include "scene/viewport/viewport.h"
#include "scene/worlds/world_2d.h"
#include "tests/reports.h"
#include "tests/scene/scene_stage.h"

#include <gtest/gtest.h>

namespace {

// Writes down what it hears, and frees a node at the first of it when it has one to free.
class PhysicsGossip : public Node {
	OBJECT_CLASS(PhysicsGossip, Node);

	void _hear(const Variant &p_other, const Variant &p_signal) { _note(p_other, p_signal, ""); }
	// The first argument isn't used. The last one isn't sent by the signal but bound in listen(),
	// which is how one handler can tell the signals apart.
	void _hear_shape(int64_t, const Variant &p_other, int p_other_shape, int p_own_shape, const Variant &p_signal) {
		_note(p_other, p_signal, " " + itos(p_other_shape) + itos(p_own_shape));
	}
	void _note(const Variant &p_other, const String &p_signal, const String &p_shapes) {
		// A freed node gives null here and is written down as such, which one of the tests below
		// counts on.
		const Node *other = cast_to<Node>(p_other.operator Object *());
		heard += (p_signal + " " + (other ? String(other->get_name()) : "null") + p_shapes + "\n").utf8().get_data();
		if (victim) {
			// The victim is cleared before it is freed, because freeing it can send more signals
			// to this very handler, which would then free it again.
			memdelete(std::exchange(victim, nullptr));
		}
	}

protected:
	static void _bind_methods() {
		ClassDB::bind_method({ "_hear" }, &PhysicsGossip::_hear);
		ClassDB::bind_method({ "_hear_shape" }, &PhysicsGossip::_hear_shape);
	}

public:
	std::string heard;
	Node *victim = nullptr;

	// Hands over all that was heard and starts afresh, so each check sees just what came since the
	// last one.
	std::string take() { return std::exchange(heard, std::string()); }

	void listen(Object *p_to, const char *p_signal) {
		// Shape signals carry four arguments and others one, so the name decides which handler
		// fits.
		p_to->connect(p_signal, this, strstr(p_signal, "shape") ? "_hear_shape" : "_hear", { String(p_signal) });
	}
	void listen_to_all(Object *p_to, const char *p_other) {
		for (const char *event : { "_entered", "_exited", "_shape_entered", "_shape_exited" }) {
			listen(p_to, (String(p_other) + event).utf8().get_data());
		}
	}
};

// The stage comes before the listener, whose initialiser already adds to it. Each test gets a
// fresh pair of them.
struct PhysicsNodes2D : testing::Test {
	SceneStage stage;
	PhysicsGossip *listener = stage.add<PhysicsGossip>();

	// One frame in the order of the main loop. Queries are flushed before the scene moves and the
	// server steps last, so what a step finds out is told in the next round. That is why the tests
	// take several steps before they listen.
	void step(int p_count = 1) {
		for (int i = 0; i < p_count; ++i) {
			stage.physics->sync();
			stage.physics->flush_queries();
			stage.step();
			stage.physics->end_sync();
			stage.physics->step(1 / 60.0f);
		}
	}

	// In a node of its own, which may be freed with it.
	template <typename T>
	T *add(const char *p_name, const Vector2 &p_position, int p_shape_count = 1) {
		// Shapes are added before the object enters the tree. Each is a box of 20 by 20, since
		// extents are half sizes.
		T *object = memnew(T);
		object->set_name(p_name);
		object->set_position(p_position);
		for (int i = 0; i < p_shape_count; ++i) {
			CollisionShape2D *node = memnew(CollisionShape2D);
			const Ref<RectangleShape2D> shape(memnew(RectangleShape2D));
			shape->set_extents(Vector2(10, 10));
			node->set_shape(shape);
			object->add_child(node);
		}
		stage.add<Node2D>()->add_child(object);
		return object;
	}
	RigidBody2D *add_resting_box() {
		// Two boxes with half heights of 10 touch at a distance of 20, so this one starts 0.05
		// above a floor at the origin.
		RigidBody2D *box = add<RigidBody2D>("Box", Vector2(0, -20.05f));
		box->set_contact_monitor(true);
		// A rigid body tells of contacts only if it also has room to report them.
		box->set_max_contacts_reported(4);
		return box;
	}
};

}

// Adds and removes shapes in mixed order and compares the numbers that the body keeps with the
// places of the shapes in the server after each change.
TEST_F(PhysicsNodes2D, NumberTheirShapesAsTheServerDoes) {
	StaticBody2D *body = add<StaticBody2D>("Body", Vector2(), 0);
	const Ref<CircleShape2D> shapes[] = { Ref<CircleShape2D>(memnew(CircleShape2D)), Ref<CircleShape2D>(memnew(CircleShape2D)) };
	const uint32_t owners[] = { body->create_shape_owner(body), body->create_shape_owner(nullptr), body->create_shape_owner(listener) };
	// Owners 0 and 1 in turns, then owner 2.
	for (int i = 0; i < 6; ++i) {
		body->shape_owner_add_shape(owners[i % 2], shapes[i % 2]);
	}
	body->shape_owner_add_shape(owners[2], shapes[0]);
	// Looks up each shape of each owner in the server by its index, and the owner by the index in
	// turn. The count at the end makes sure that the server has no shape left over.
	const auto expect_in_step = [&]() {
		int count = 0;
		for (const uint32_t owner : owners) {
			for (int i = 0; i < body->shape_owner_get_shape_count(owner); ++i, ++count) {
				const int index = body->shape_owner_get_shape_index(owner, i);
				EXPECT_EQ(stage.physics->body_get_shape(body->get_rid(), index), body->shape_owner_get_shape(owner, i)->get_rid());
				EXPECT_EQ(body->shape_find_owner(index), owner);
			}
		}
		EXPECT_EQ(stage.physics->body_get_shape_count(body->get_rid()), count);
	};
	expect_in_step();
	// This takes a shape out of the middle, so all later indices must go down by one, those of the
	// other owners too.
	body->shape_owner_remove_shape(owners[0], 1);
	expect_in_step();
	body->shape_owner_clear_shapes(owners[1]);
	expect_in_step();
	// Seven shapes less one of owner 0 and three of owner 1 are three, and the one added last has
	// index 2.
	EXPECT_EQ(body->shape_owner_get_shape_index(owners[2], 0), 2);
	body->shape_owner_add_shape(owners[1], shapes[1]);
	expect_in_step();

	EXPECT_EQ(body->shape_owner_get_owner(owners[2]), listener);
	// The owner's entry stays when its node is freed, but must not hand out the dead node.
	memdelete(listener);
	EXPECT_FALSE(body->shape_owner_get_owner(owners[2]));
	// The last id comes back, others don't.
	body->remove_shape_owner(1);
	// Owner 2 still exists, so the next id is 3 although 1 is free.
	EXPECT_EQ(body->create_shape_owner(nullptr), 3u);
	body->remove_shape_owner(3);
	body->remove_shape_owner(2);
	// With 3 and 2 gone just owner 0 is left, and counting goes on from there.
	EXPECT_EQ(body->create_shape_owner(nullptr), 1u);

	const Silence silence;
	Reports reports;
	body->remove_shape_owner(7);
	EXPECT_TRUE(reports.has("Condition \"!shapes.has(owner)\" is true."));
	// 0 is also the id of a real owner, so the report is what tells a failure from a find.
	EXPECT_EQ(body->shape_find_owner(-1), 0u);
	EXPECT_TRUE(reports.has("p_shape_index"));
}

// Drops a box on a floor and follows what is told as contacts begin, end through the tree or by a
// move, and end because the floor is freed.
TEST_F(PhysicsNodes2D, TellOfContactsInOrder) {
	StaticBody2D *floor = add<StaticBody2D>("Floor", Vector2());
	RigidBody2D *box = add_resting_box();
	listener->listen_to_all(box, "body");
	step(10);
	const std::string begin = listener->take();
	// The first line ends at 18, so the search from 20 finds the end of the second. What follows
	// isn't compared, because a box that settles may touch the floor more than once.
	EXPECT_EQ(begin.substr(0, begin.find('\n', 20) + 1), "body_entered Floor\nbody_shape_entered Floor 00\n");
	EXPECT_EQ(box->get_colliding_bodies().size(), 1);

	// What leaves the tree is told at once, and again when it comes back.
	Node *place = floor->get_parent();
	place->remove_child(floor);
	// No step in between, so the body itself must tell this when the floor leaves, and not wait
	// for the server.
	EXPECT_EQ(listener->take(), "body_exited Floor\nbody_shape_exited Floor 00\n");
	place->add_child(floor);
	EXPECT_EQ(listener->take(), "body_entered Floor\nbody_shape_entered Floor 00\n");

	// A place set by hand reaches the server though the body was moved by it until now.
	box->set_position(Vector2(0, -200));
	// Lets the scene pass on the new place before the server runs again.
	stage.step();
	step(2);
	EXPECT_EQ(listener->take(), "body_exited Floor\nbody_shape_exited Floor 00\n");
	EXPECT_NEAR(box->get_position().y, -200, 1);
	EXPECT_EQ(box->get_colliding_bodies().size(), 0);

	// What is gone is forgotten.
	box->set_position(Vector2(0, -20.05f));
	stage.step();
	step(10);
	memdelete(floor);
	// Throws away what was told while the floor was freed, so that the check below hears only what
	// comes later.
	listener->take();
	step(3);
	EXPECT_EQ(listener->take(), "");
	EXPECT_EQ(box->get_colliding_bodies().size(), 0);
}

// Both the body and the other area overlap the area from the start. The body has two shapes, which
// shows what is told once for a node and what for each shape.
TEST_F(PhysicsNodes2D, TellOfOverlapsInOrder) {
	Area2D *area = add<Area2D>("Area", Vector2());
	listener->listen_to_all(area, "body");
	listener->listen_to_all(area, "area");
	KinematicBody2D *body = add<KinematicBody2D>("Body", Vector2(5, 0), 2);
	Area2D *other = add<Area2D>("Other", Vector2(-5, 0));
	step(4);
	// The node comes before its shapes, and only once although two shapes enter. The numbers are
	// the other's shape and then the area's own.
	EXPECT_EQ(listener->take(),
			"body_entered Body\nbody_shape_entered Body 00\nbody_shape_entered Body 10\narea_entered Other\n"
			"area_shape_entered Other 00\n");
	EXPECT_TRUE(area->overlaps_body(body));
	EXPECT_TRUE(other->overlaps_area(area));

	body->set_position(Vector2(500, 0));
	step(4);
	// On the way out the node comes between its shapes, so code that listens can't count on
	// hearing of all shapes first.
	EXPECT_EQ(listener->take(), "body_shape_exited Body 00\nbody_exited Body\nbody_shape_exited Body 10\n");
	body->set_position(Vector2(5, 0));
	step(4);
	listener->take();

	// Switched off, the shapes come first.
	area->set_monitoring(false);
	// Told within the setter, without a step.
	EXPECT_EQ(listener->take(),
			"body_shape_exited Body 00\nbody_shape_exited Body 10\nbody_exited Body\narea_shape_exited Other 00\n"
			"area_exited Other\n");
	area->set_monitoring(true);
	step(4);
	// One body, though it overlaps with two shapes. The list was emptied above and needs steps to
	// fill again.
	EXPECT_EQ(area->get_overlapping_bodies().size(), 1);
	listener->take();

	// Gone bodies are told once more by their shapes.
	memdelete(body);
	listener->take();
	step(4);
	// The server reports the end of these overlaps later, when there is no node to name any more.
	EXPECT_EQ(listener->take(), "body_shape_exited null 00\nbody_shape_exited null 10\n");
}

// Goes through eight signals with three victims each. The listener frees the victim from within
// the signal, while the teller is still at work on its contacts.
TEST_F(PhysicsNodes2D, OutliveHandlersThatFreeAnything) {
	const Silence silence;
	const char *const signals[] = { "body_entered", "body_shape_entered", "body_exited", "body_shape_exited", "area_entered",
		"area_shape_entered", "area_exited", "area_shape_exited" };
	for (const char *signal : signals) {
		// The teller with its parent, the other one, the parent of both.
		for (int kind = 0; kind < 3; ++kind) {
			Node2D *level = stage.add<Node2D>();
			StaticBody2D *floor = add<StaticBody2D>("Floor", Vector2());
			RigidBody2D *box = add_resting_box();
			Area2D *area = add<Area2D>("Area", Vector2(0, -10));
			Area2D *other_area = add<Area2D>("Other", Vector2(0, -10));
			// add() puts each object in a node of its own at the top. Those nodes are moved under
			// one level here, so that freeing the level takes all four.
			for (Node *node : std::initializer_list<Node *>{ floor, box, area, other_area }) {
				Node *place = node->get_parent();
				place->get_parent()->remove_child(place);
				level->add_child(place);
			}
			const bool is_area_told = strstr(signal, "area");
			Node *tellers[] = { box, area };
			for (Node *teller : tellers) {
				// Not all tellers have all signals. Where both have it, the first one to speak
				// frees the victim.
				if (teller->has_signal(signal)) {
					listener->listen(teller, signal);
				}
			}
			// The nodes that add() made are freed and not the objects themselves, so an object
			// goes as a child of its victim.
			Node *const victims[] = { (is_area_told ? static_cast<Node *>(area) : box)->get_parent(),
				(is_area_told ? static_cast<Node *>(other_area) : floor)->get_parent(), level };
			listener->victim = victims[kind];
			step(5);
			// Still set, so nothing was freed and the pointers are good. After an entered signal
			// some of them would point to freed nodes; for an exited one the bodies have yet to be
			// parted.
			if (listener->victim) {
				box->set_position(Vector2(0, -300));
				other_area->set_position(Vector2(0, -300));
				// The other way than the box, so that they part for certain.
				floor->set_position(Vector2(0, 300));
				stage.step();
				step(5);
			}
			// The victim is cleared when it is freed, so this fails if the signal never came.
			EXPECT_FALSE(listener->victim) << signal << " " << kind;
			// The third victim is the level itself, which is gone already.
			if (kind != 2) {
				memdelete(level);
			}
			// The server has to get through a step with what is left before the next round.
			step();
		}
	}
}

// Also far out, where a step is hardly more than rounding.
TEST_F(PhysicsNodes2D, SyncedPlatformsDoAllThatTheyAreToldInAFrame) {
	KinematicBody2D *lift = add<KinematicBody2D>("Lift", Vector2());
	lift->set_sync_to_physics(true);
	Node2D *room = Object::cast_to<Node2D>(lift->get_parent());
	room->set_position(Vector2(0, 500));
	stage.step();
	// The server hasn't moved it yet, so the place must come from the scene.
	EXPECT_EQ(lift->get_global_position(), Vector2(0, 500)) << "before its first step";
	lift->set_position(Vector2(20000, 0));
	step(2);
	// Each round moves the room and then changes the lift in several calls. Each call must build
	// on the one before, although the server has taken up none of them yet.
	for (int i = 1; i <= 60; ++i) {
		room->set_position(Vector2(0, 500 + i));
		lift->set_position(Vector2(20000 + i * 0.125f, lift->get_position().y));
		// Reads back the x that was set just above. Were it the server's x, this line would undo
		// the step.
		lift->set_position(Vector2(lift->get_position().x, 2 * i));
		lift->set_rotation(i * 0.01f);
		lift->set_scale(Vector2(1 + i, 1));
		step();
	}
	// Two more frames for the last move to arrive, in the node as well as in the server.
	step(2);
	const Transform2D solid = stage.physics->body_get_state(lift->get_rid(), Physics2DServer::BODY_STATE_TRANSFORM);
	for (const Transform2D &place : { lift->get_global_transform(), solid }) {
		// 20000 + 60 * 0.125 = 20007.5 for x. For y the room adds its own way, 560 + 120 = 680,
		// and the scale is 1 + 60.
		EXPECT_NEAR(place.get_origin().x, 20007.5f, 0.01f);
		EXPECT_NEAR(place.get_origin().y, 680, 0.01f);
		EXPECT_NEAR(place.get_rotation(), 0.6f, 0.001f);
		EXPECT_NEAR(place.get_scale().x, 61, 0.01f);
	}

	// Only its place.
	RemoteTransform2D *carrier = stage.add<RemoteTransform2D>();
	carrier->set_update_rotation(false);
	carrier->set_update_scale(false);
	// A scale that must not reach the lift, which keeps its 61 below.
	carrier->set_scale(Vector2(3, 3));
	carrier->set_remote_node(carrier->get_path_to(lift));
	carrier->set_position(Vector2(70, 80));
	step(3);
	const Transform2D carried = lift->get_global_transform();
	// The carrier works in global coordinates, so the room's 560 doesn't show.
	EXPECT_LT(carried.get_origin().distance_to(Vector2(70, 80)), 0.01f);
	EXPECT_NEAR(carried.get_rotation(), 0.6f, 0.001f);
	EXPECT_NEAR(carried.get_scale().x, 61, 0.01f);

	// A room that is left for a moment finds it where it was on its way to.
	lift->set_position(Vector2(90, 80));
	room->remove_child(lift);
	// No step came after the move, so the place that was asked for has to be kept when the lift
	// leaves the tree.
	EXPECT_EQ(lift->get_position(), Vector2(90, 80));
	room->add_child(lift);
}

// Crabs, saws and fans, on the ceiling, too.
TEST_F(PhysicsNodes2D, SyncedBodiesTurnRoundAsTheyAreTold) {
	for (const float upright : { 1.0f, -1.0f }) {
		KinematicBody2D *crab = add<KinematicBody2D>("Crab", Vector2());
		crab->set_sync_to_physics(true);
		crab->set_scale(Vector2(1, upright));
		// The first round checks the crab as it was made, and each later one a flip. Four flips
		// bring it back to where it began.
		for (const float side : { 1, -1, 1, -1 }) {
			step(3);
			// Looks at the x axis and not at the scale, because a flip in x is the same transform
			// as a flip in y with half a turn, and the scale read back may be either.
			EXPECT_NEAR(crab->get_transform()[0].x, side, 0.001f) << upright;
			crab->set_scale(crab->get_scale() * Vector2(-1, 1));
		}
		step(3);
		// Minus in both axes is half a turn, and 0.5 comes on top. The angle 0.5 + pi is read back
		// as 0.5 - pi.
		crab->set_scale(-crab->get_scale());
		crab->set_rotation(crab->get_rotation() + 0.5f);
		step(3);
		EXPECT_NEAR(crab->get_transform()[0].angle(), 0.5f - float(Math_PI), 0.001f) << upright;
		crab->set_rotation(0);
		step(3);

		// Its level puts it up again.
		Node *level = crab->get_parent();
		level->remove_child(crab);
		// Changed while out of the tree. What the server last knew of the crab must not win when
		// it comes back.
		crab->set_scale(Vector2(1, 1));
		level->add_child(crab);
		step(3);
		EXPECT_NEAR(crab->get_transform()[0].x, 1, 0.001f) << upright;
		EXPECT_NEAR(crab->get_transform()[1].y, 1, 0.001f) << upright;
		memdelete(crab);
	}
}

// Bodies that stand on something must go along with it. The first part tries five speeds with four
// ways to move, the second a rising floor and a jump, the third a floor that is freed in the
// server.
TEST_F(PhysicsNodes2D, RideOnWhatTheyStandOn) {
	for (const Vector2 &speed : { Vector2(0.25, 0), Vector2(1, 0), Vector2(4, 0), Vector2(1, 1.1), Vector2(1, -1.1) }) {
		for (const auto &[snap, stops_on_slope] : { std::pair(8, false), std::pair(8, true), std::pair(0, false), std::pair(0, true) }) {
			KinematicBody2D *lift = add<KinematicBody2D>("Lift", Vector2());
			lift->set_sync_to_physics(true);
			KinematicBody2D *rider = add<KinematicBody2D>("Rider", Vector2(0, -20.05f));
			int steps_on_floor = 0;
			for (int i = 0; i < 63; ++i) {
				// The lift stops after 60 steps and the rider gets a few more to catch up.
				lift->set_position(speed * MIN(i, 60));
				step();
				rider->move_and_slide_with_snap(Vector2(0, 8), Vector2(0, snap), Vector2(0, -1), stops_on_slope);
				steps_on_floor += rider->is_on_floor() && rider->get_slide_count() > 0;
			}
			// For a speed of 4 that is 240, give or take two steps of 4.
			EXPECT_NEAR(rider->get_position().x, 60 * speed.x, speed.x * 2) << speed.x << " " << speed.y << snap << stops_on_slope;
			// One step of the 63 may miss the floor.
			EXPECT_GE(steps_on_floor, 62) << speed.x << " " << speed.y << snap << stops_on_slope;
			// The next pair starts at the same place, so this one has to make room.
			memdelete(rider);
			memdelete(lift);
		}
	}

	// Round bodies are pushed out of a rising floor more slowly than boxes.
	KinematicBody2D *lift = add<KinematicBody2D>("Lift", Vector2());
	KinematicBody2D *jumper = add<KinematicBody2D>("Jumper", Vector2(0, -20.05f));
	Object::cast_to<CollisionShape2D>(jumper->get_child(0))->set_shape(memnew(CircleShape2D));
	for (int i = 0; i < 20; ++i) {
		lift->set_position(Vector2(0, -2 * i));
		step();
		// The floor rises by 2 each step, 120 a second. The jump at 200 is faster and must leave
		// it, while in the steps before the floor lifts the jumper from below.
		const bool jumps = i == 19;
		jumper->move_and_slide(Vector2(0, jumps ? -200 : 8), Vector2(0, -1));
		EXPECT_EQ(jumper->is_on_floor(), !jumps) << i;
	}
	memdelete(jumper);
	memdelete(lift);

	// The parts of a map have bodies of their own, which go when somebody digs.
	KinematicBody2D *digger = add<KinematicBody2D>("Digger", Vector2(0, -20.05f));
	const Ref<RectangleShape2D> shape = memnew(RectangleShape2D);
	// A body of the server alone, without a node, so nothing in the scene tells the digger when it
	// goes.
	const RID part = stage.physics->body_create();
	stage.physics->body_set_mode(part, Physics2DServer::BODY_MODE_STATIC);
	stage.physics->body_add_shape(part, shape->get_rid());
	stage.physics->body_set_space(part, digger->get_world_2d()->get_space());
	digger->move_and_slide(Vector2(0, 60), Vector2(0, -1));
	EXPECT_TRUE(digger->is_on_floor());
	stage.physics->free(part);
	const Reports reports;
	// The digger last stood on a body that no longer exists. Asking the server how fast it moves
	// would be reported as an error.
	digger->move_and_slide(Vector2(0, 60), Vector2(0, -1));
	EXPECT_TRUE(reports.empty());
	EXPECT_FALSE(digger->is_on_floor());
}

TEST_F(PhysicsNodes2D, StandOnTheFloorBesideWalls) {
	add<StaticBody2D>("Floor", Vector2());
	add<StaticBody2D>("Wall", Vector2(20, -20));
	for (const float margin : { 0.001f, 0.08f, 2.0f }) {
		// Falls 4 onto the floor, whose top is at -10, and has 3 to go to the wall on the right.
		KinematicBody2D *body = add<KinematicBody2D>("Body", Vector2(-3, -24));
		body->set_safe_margin(margin);
		int steps_on_floor = 0;
		for (int i = 0; i < 60; ++i) {
			step();
			body->move_and_slide(Vector2(60, 60), Vector2(0, -1));
			steps_on_floor += body->is_on_floor();
		}
		// A fall of 4 at 60 a second takes about four steps, which leaves room for 55 of 60.
		EXPECT_GE(steps_on_floor, 55) << margin;
		// Who jumps up a wall is in the air at once.
		body->move_and_slide(Vector2(60, -1), Vector2(0, -1));
		EXPECT_FALSE(body->is_on_floor()) << margin;
		// The body for the next margin starts at the same place.
		memdelete(body);
	}
}

// Whichever was there first.
TEST_F(PhysicsNodes2D, StayOnPlatformsThatLean) {
	for (const bool is_first : { false, true }) {
		KinematicBody2D *bodies[] = { add<KinematicBody2D>("One", Vector2()), add<KinematicBody2D>("Other", Vector2()) };
		// The flag tells whether the chest is the first of the two, as the indices are the flag
		// and its opposite.
		KinematicBody2D *platform = bodies[is_first], *chest = bodies[!is_first];
		const Ref<RectangleShape2D> shape = memnew(RectangleShape2D);
		shape->set_extents(Vector2(400, 10));
		Object::cast_to<CollisionShape2D>(platform->get_child(0))->set_shape(shape);
		// About 20 degrees, enough for a body to slide down if nothing held it.
		platform->set_rotation(-0.35f);
		chest->set_position(Vector2(0, -40));
		Vector2 velocity;
		for (int i = 0; i < 180; ++i) {
			step();
			// The velocity is carried over and gains 15 each step, so a small slip would add up
			// over three seconds. The last argument asks to stop on slopes.
			velocity = chest->move_and_slide(velocity + Vector2(0, 15), Vector2(0, -1), true);
		}
		EXPECT_NEAR(chest->get_position().x, 0, 5) << is_first;
		memdelete(bodies[0]);
		memdelete(bodies[1]);
	}
}

TEST_F(PhysicsNodes2D, StandOnTheFloorInSlowMotion) {
	add<StaticBody2D>("Floor", Vector2());
	KinematicBody2D *body = add<KinematicBody2D>("Body", Vector2(-3, -24));
	int steps_on_floor = 0;
	for (int i = 0; i < 120; ++i) {
		step();
		// A fall of less than what counts as a contact.
		body->move_and_slide(i < 60 ? Vector2(0, 60) : Vector2(10, 0.15f), Vector2(0, -1));
		// The first 60 steps are for falling and settling and don't count.
		steps_on_floor += i >= 60 && body->is_on_floor();
	}
	// Not one step may miss. At 10 a second the body moves from -3 to 7 meanwhile and stays over
	// the floor.
	EXPECT_EQ(steps_on_floor, 60);
}

TEST_F(PhysicsNodes2D, WalkFarFromTheOriginAsBesideIt) {
	// At 100000 neighbouring floats are about 0.008 apart, so small gaps and margins are lost in
	// rounding there.
	for (const Vector2 &origin : { Vector2(), Vector2(100000, 0), Vector2(-100000, 100000) }) {
		StaticBody2D *slope = add<StaticBody2D>("Slope", origin);
		slope->set_rotation(0.2f);
		const Ref<RectangleShape2D> shape = memnew(RectangleShape2D);
		shape->set_extents(Vector2(200, 10));
		Object::cast_to<CollisionShape2D>(slope->get_child(0))->set_shape(shape);
		KinematicBody2D *walker = add<KinematicBody2D>("Walker", origin + Vector2(-50, -35));
		Vector2 velocity;
		int steps_on_floor = 0;
		for (int i = 0; i < 120; ++i) {
			step();
			// Only the fall is carried over, and x is set anew to 60. In two seconds that is 120
			// from -50, well within the half length of 200.
			velocity = walker->move_and_slide(Vector2(60, velocity.y + 10), Vector2(0, -1));
			steps_on_floor += i >= 60 && walker->is_on_floor();
		}
		EXPECT_EQ(steps_on_floor, 60) << origin.x;
		memdelete(walker);
		memdelete(slope);
	}
}

// Hangs a weight on a hook and takes the joint through a new name, a lost body, a new path, and a
// move of all parts to another place.
TEST_F(PhysicsNodes2D, HoldBodiesTogether) {
	StaticBody2D *hook = add<StaticBody2D>("Hook", Vector2());
	RigidBody2D *weight = add<RigidBody2D>("Weight", Vector2(0, 50));
	PinJoint2D *joint = memnew(PinJoint2D);
	joint->set_node_a(NodePath("../Hook"));
	// One path is relative to the joint and the other is absolute, and both have to work.
	joint->set_node_b(weight->get_path());
	hook->get_parent()->add_child(joint);
	step(60);
	// Without the joint the weight would fall by more than 20 in this time, as the next part
	// shows.
	EXPECT_NEAR(weight->get_position().y, 50, 3);

	// A body with a new name is still the same; once it leaves, the joint is gone for good.
	hook->set_name("Nail");
	Node *place = hook->get_parent();
	Reports reports;
	place->remove_child(hook);
	place->add_child(hook);
	// Node a's path still has the old name and finds nothing when the hook returns, which is no
	// reason to report anything.
	EXPECT_EQ(reports.take(), "");
	step(60);
	EXPECT_GT(weight->get_position().y, 70);
	joint->set_node_a(NodePath("../Nail"));
	const float y = weight->get_position().y;
	step(60);
	// The joint takes hold where the weight is now and doesn't pull it back to 50.
	EXPECT_NEAR(weight->get_position().y, y, 10);

	// When all of them leave and come back, it hangs on the same points, though the joint's node is elsewhere now.
	const Vector2 way = weight->get_position() - hook->get_position();
	Node *const level[] = { hook, weight, joint };
	for (Node *node : level) {
		place->remove_child(node);
	}
	for (Node2D *body : { static_cast<Node2D *>(hook), static_cast<Node2D *>(weight) }) {
		// The joint isn't moved along and ends up 300 away from the hook, so its own place can't
		// be used for the points.
		body->translate(Vector2(300, 0));
	}
	// The array keeps the order, and the joint comes last, when both bodies are there to be found.
	for (Node *node : level) {
		place->add_child(node);
	}
	PinJoint2D *second = memnew(PinJoint2D);
	second->set_position(hook->get_position());
	second->set_node_a(NodePath("../Nail"));
	second->set_node_b(weight->get_path());
	place->add_child(second);
	memdelete(second);
	// Both joints keep the pair from colliding. Freeing the second must not take away the
	// exception that the first still needs.
	EXPECT_EQ(weight->get_collision_exceptions().size(), 1);
	step(60);
	EXPECT_LT((weight->get_position() - hook->get_position()).distance_to(way), 10);
}

TEST_F(PhysicsNodes2D, MakeShapesOfPolygons) {
	StaticBody2D *body = add<StaticBody2D>("Body", Vector2(), 0);
	CollisionPolygon2D *polygon = memnew(CollisionPolygon2D);
	body->add_child(polygon);
	const Vector<Vector2> corner = { Vector2(0, 0), Vector2(20, 0), Vector2(20, 10), Vector2(10, 10), Vector2(10, 20), Vector2(0, 20) };
	// Solids need three points, and the corner of six isn't convex, so it takes two shapes.
	// Segments are one shape however many there are, and need two points.
	const struct {
		CollisionPolygon2D::BuildMode mode;
		int point_count;
		int shape_count;
	} cases[] = { { CollisionPolygon2D::BUILD_SOLIDS, 2, 0 }, { CollisionPolygon2D::BUILD_SOLIDS, 3, 1 },
		{ CollisionPolygon2D::BUILD_SOLIDS, 6, 2 }, { CollisionPolygon2D::BUILD_SEGMENTS, 6, 1 },
		{ CollisionPolygon2D::BUILD_SEGMENTS, 2, 1 }, { CollisionPolygon2D::BUILD_SEGMENTS, 1, 0 } };
	for (const auto &[mode, point_count, shape_count] : cases) {
		Vector<Vector2> points = corner;
		points.resize(point_count);
		polygon->set_build_mode(mode);
		polygon->set_polygon(points);
		// The body was made without shapes, so the polygon is owner 0. Each change must replace
		// the shapes of the last round and not add to them.
		EXPECT_EQ(body->shape_owner_get_shape_count(0), shape_count) << mode << " " << point_count;
	}
	body->remove_child(polygon);
	// When the polygon leaves, its owner must go too and not just the shapes.
	EXPECT_EQ(body->get_shape_owners().size(), 0);
	// Out of the tree since it was removed from the body, so it is freed by hand.
	memdelete(polygon);
}
