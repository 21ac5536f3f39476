// Nodes that follow what is tracked, with the buttons of joypads.
#include "core/input/input_default.h"
#include "core/input/input_map.h"
#include "scene/3d/arvr/arvr_anchor.h"
#include "scene/3d/arvr/arvr_camera.h"
#include "scene/3d/arvr/arvr_controller.h"
#include "scene/3d/arvr/arvr_origin.h"
#include "scene/meshes/flat_meshes.h"
#include "scene/meshes/mesh.h"
#include "scene/viewport/viewport.h"
#include "tests/reports.h"
#include "tests/scene/scene_stage.h"
#include "tests/servers/arvr/headset.h"

namespace {

using Tracker = ARVRPositionalTracker;

// Writes down what a controller says, and does what the test wants then.
class Witness : public Node {
	OBJECT_CLASS(Witness, Node);

protected:
	static void _bind_methods() {
		// Signals are connected by method name, so the handlers have to be registered under these
		// names.
		ClassDB::bind_method({ "press" }, &Witness::press);
		ClassDB::bind_method({ "release" }, &Witness::release);
		ClassDB::bind_method({ "show" }, &Witness::show);
	}

public:
	std::string heard;
	// Runs inside the handler, while the controller is still emitting its signal, and after the
	// press was noted.
	std::function<void()> on_press;

	void press(int p_button) {
		heard += "+" + std::to_string(p_button);
		if (on_press) {
			on_press();
		}
	}
	void release(int p_button) { heard += "-" + std::to_string(p_button); }
	void show(const Ref<Mesh> &p_mesh) { heard += p_mesh.is_valid() ? "mesh" : "nothing"; }
	std::string take() { return std::exchange(heard, std::string()); }
};

struct Servers {
	InputMap input_map;
	InputDefault input;
	ARVRServer server;
};

// Bases are built in this order and destroyed in reverse: the servers exist before the stage and
// outlive it. The members come last, so the origin is added to a finished stage.
struct ARVRNodes : testing::Test, Servers, SceneStage {
	const Ref<Headset> headset{ memnew(Headset) };
	ARVROrigin *origin = add<ARVROrigin>();

	// The test keeps ownership, as the server is given a bare pointer. The tracker has to live for
	// as long as it is registered.
	static std::unique_ptr<Tracker> make_tracker(ARVRServer::TrackerType p_type, const char *p_name) {
		auto tracker = std::make_unique<Tracker>();
		tracker->_set_name(p_name);
		tracker->set_type(p_type);
		return tracker;
	}
};

} // namespace

TEST_F(ARVRNodes, MoveWithTheHead) {
	server.add_interface(headset);
	origin->set_translation(Vector3(0, 0, 10));
	ARVRCamera *first = add<ARVRCamera>(origin), *camera = add<ARVRCamera>(origin);
	tree->get_root()->set_size(Size2(80, 60));
	const Vector2 point(40, 30);
	step();
	EXPECT_EQ(server.get_world_origin_transform().origin, Vector3(0, 0, 10));
	EXPECT_EQ(camera->get_translation(), Vector3());
	// The qualified call goes around the override: without a primary interface, both have to give
	// the same point.
	EXPECT_EQ(camera->project_position(point, 5), camera->Camera::project_position(point, 5));
	EXPECT_TRUE(std::count(headset->notifications.begin(), headset->notifications.end(), Node::NOTIFICATION_INTERNAL_PROCESS));

	server.set_primary_interface(headset);
	headset->head.origin = Vector3(1, 2, 3);
	step();
	// The head's position counts from the origin node, which stands at z = 10, so 3 becomes 13. Of
	// the two cameras, the one added last follows the head and the first stays put.
	EXPECT_EQ(camera->get_global_transform().origin, Vector3(1, 2, 13));
	EXPECT_EQ(first->get_translation(), Vector3());
	// It sees 90 degrees from top to bottom, whatever the camera says.
	const Vector2 size = camera->get_viewport()->get_visible_rect().size;
	// The upper edge lies 45 degrees above the line of sight, so up and forward have equal shares,
	// each the square root of one half.
	const Vector3 upper_edge = camera->project_ray_normal(Vector2(size.x / 2, 0));
	EXPECT_TRUE(upper_edge.is_equal_approx(Vector3(0, Math_SQRT12, -Math_SQRT12)));
	// At a depth of 4, the upper edge is also 4 above the camera. Seen from (1, 2, 13), that is
	// the point (1, 6, 9), which has to work in both directions and lie on the upper plane.
	EXPECT_TRUE(camera->unproject_position(Vector3(1, 2 + 4, 13 - 4)).is_equal_approx(Vector2(size.x / 2, 0)));
	EXPECT_TRUE(camera->project_position(Vector2(size.x / 2, 0), 4).is_equal_approx(Vector3(1, 2 + 4, 13 - 4)));
	EXPECT_TRUE(camera->get_frustum()[CameraMatrix::PLANE_TOP].has_point(Vector3(1, 2 + 4, 13 - 4), 0.001));

	// The first camera does not take over once the followed one is gone. Deletion is deferred, so
	// a second step makes sure that one runs without it.
	camera->queue_free();
	step();
	step();
	EXPECT_EQ(first->get_translation(), Vector3());
}

TEST_F(ARVRNodes, FollowAControllerThatComesAndGoes) {
	ARVRController *controller = add<ARVRController>(origin);
	Witness *listener = add<Witness>();
	controller->connect("button_pressed", listener, "press");
	controller->connect("button_release", listener, "release");
	controller->connect("mesh_updated", listener, "show");
	// A new controller counts as active until its first step finds no tracker for it.
	EXPECT_TRUE(controller->get_is_active());
	step();
	EXPECT_FALSE(controller->get_is_active());
	EXPECT_EQ(controller->get_controller_name(), "Not connected");

	auto wand = make_tracker(ARVRServer::TRACKER_CONTROLLER, "Wand");
	wand->set_hand(Tracker::TRACKER_LEFT_HAND);
	wand->_set_joy_id(3);
	wand->set_position(Vector3(1, 2, 3));
	wand->_set_mesh(Ref<CubeMesh>(memnew(CubeMesh)));
	server.add_tracker(wand.get());
	// Pressed as 5, then 2, but reported in order of number, with the mesh last. Both were down
	// before the controller first met its tracker, and still count as fresh presses.
	input.joy_button(3, 5, true);
	input.joy_button(3, 2, true);
	step();
	EXPECT_TRUE(controller->get_is_active());
	EXPECT_EQ(controller->get_translation(), Vector3(1, 2, 3));
	EXPECT_EQ(controller->get_controller_name(), "Wand");
	EXPECT_TRUE(controller->is_button_pressed(5));
	EXPECT_EQ(listener->take(), "+2+5mesh");
	input.joy_button(3, 2, false);
	// Losing the mesh is reported too, while button 5, still held, is not reported again.
	wand->_set_mesh(Ref<Mesh>());
	step();
	EXPECT_EQ(listener->take(), "-2nothing");
	controller->set_rumble(0.5);
	EXPECT_EQ(wand->get_rumble(), 0.5);

	// Button 5 is held all the time.
	server.remove_tracker(wand.get());
	step();
	EXPECT_EQ(listener->take(), "");
	server.add_tracker(wand.get());
	const Silence silence;
	// It breaks when it is pressed, and takes the node with it.
	listener->on_press = [&] {
		// Tracker and controller both vanish in the middle of the signal, so the controller's step
		// must touch neither of them afterwards. Destroying the tracker also takes it off the
		// server's list, as the count at the end shows.
		wand.reset();
		controller->get_parent()->remove_child(controller);
		memdelete(controller);
	};
	step();
	EXPECT_EQ(listener->take(), "+5");
	EXPECT_EQ(server.get_tracker_count(), 0);
}

TEST_F(ARVRNodes, FollowAnchorsBeforePartsOfTheBody) {
	ARVRAnchor *node = add<ARVRAnchor>(origin);
	node->set_anchor_id(3);
	const auto head = make_tracker(ARVRServer::TRACKER_GENERIC, "Head");
	head->set_gen_tracker_by_name("antilatency_HMD");
	head->_set_rw_position(Vector3(0, 2, 0));
	server.add_tracker(head.get());
	step();
	// With no anchor to follow, the node takes its place from the tracker of a body part, but
	// still calls itself not connected.
	EXPECT_EQ(node->get_translation(), Vector3(0, 2, 0));
	EXPECT_EQ(node->get_anchor_name(), "Not connected");

	std::vector<std::unique_ptr<Tracker>> tables;
	for (int i = 0; i < 3; ++i) {
		tables.push_back(make_tracker(ARVRServer::TRACKER_ANCHOR, "Table"));
		server.add_tracker(tables.back().get());
	}
	server.set_world_scale(1.5);
	// Ids count from 1, so id 3 means the last table. The other two keep their defaults, which
	// would show if the node followed the wrong one.
	tables[2]->_set_orientation(Basis(Vector3(0, 0, 1), Math_PI / 2).scaled(Vector3(2, 2, 2)));
	tables[2]->_set_rw_position(Vector3(4, 0, 0));
	step();
	EXPECT_EQ(node->get_anchor_name(), "Table");
	// World scale applies to size and position: 2 * 1.5 = 3 and 4 * 1.5 = 6. The node's own
	// transform keeps the rotation but not the scale of 2.
	EXPECT_TRUE(node->get_size().is_equal_approx(Vector3(3, 3, 3)));
	EXPECT_TRUE(node->get_transform().is_equal_approx(Transform(Basis(Vector3(0, 0, 1), Math_PI / 2), Vector3(6, 0, 0))));
	// The quarter turn around z takes the upward normal to (-1, 0, 0). Its product with the
	// position (6, 0, 0) gives the distance of -6.
	EXPECT_TRUE(node->get_plane().is_equal_approx(Plane(Vector3(-1, 0, 0), -6)));
}
