/*
 * Checks how the server keeps interfaces and trackers, centres the view on the head and limits its
 * scales. Each test puts its own server on the stack, and headsets and trackers reach it through
 * the singleton. Refused calls are recognized by the text that Reports collects.
 */
#include "core/object/class_db.h"
#include "servers/arvr/arvr_positional_tracker.h"
#include "tests/reports.h"
#include "tests/servers/arvr/headset.h"

#include <gtest/gtest.h>

using Tracker = ARVRPositionalTracker;

TEST(ARVRServer, StaysTheOneThatEverybodyAsks) {
	ARVRServer server;
	// A second server comes and goes, and neither its creation nor its end may take the singleton
	// from the first.
	memdelete(memnew(ARVRServer));
	EXPECT_EQ(ARVRServer::get_singleton(), &server);
}

TEST(ARVRServer, KeepsInterfacesAndOneThatIsPrimary) {
	Reports reports;
	const Silence silence;
	const Ref<Headset> headset(memnew(Headset)), idle(memnew(Headset));
	idle->initialized = false;
	{
		// The inner scope ends the server before the headset. Only then can the checks below show
		// that it let go of its reference and that is_primary() copes without a server.
		ARVRServer server;
		server.add_interface(headset);
		// The repeated add is reported and not counted: with the idle headset there are two.
		server.add_interface(headset);
		EXPECT_TRUE(reports.has("Interface was already added"));
		server.add_interface(idle);
		EXPECT_EQ(server.get_interface_count(), 2);
		EXPECT_EQ(Dictionary(server.get_interfaces()[1])["id"], Variant(1));
		EXPECT_EQ(server.find_interface("Test headset"), headset);
		EXPECT_TRUE(server.find_interface("Other").is_null());
		EXPECT_TRUE(server.get_interface(2).is_null());
		EXPECT_TRUE(reports.has("interfaces.size()"));

		// An interface must be initialized before it can be primary.
		idle->set("interface_is_primary", true);
		EXPECT_TRUE(reports.has("!is_initialized()"));
		headset->set("interface_is_primary", true);
		// Giving up a rank that idle doesn't have leaves the headset primary.
		idle->set("interface_is_primary", false);
		EXPECT_EQ(server.get_primary_interface(), headset);
		// A null reference is ignored rather than clearing the primary interface.
		server.set_primary_interface(Ref<ARVRInterface>());
		EXPECT_TRUE(headset->get("interface_is_primary"));
		server.process_interfaces();
		EXPECT_EQ(headset->process_count, 1);
		EXPECT_EQ(idle->process_count, 0);
	}
	EXPECT_EQ(headset->get_reference_count(), 1);
	EXPECT_FALSE(headset->is_primary());
	EXPECT_TRUE(reports.has("Parameter \"arvr_server\" is null."));
}

TEST(ARVRServer, PutsTheHeadInTheMiddle) {
	ARVRServer server;
	// With no primary interface there is no head to centre on, so the frame stays the identity.
	server.center_on_hmd(ARVRServer::RESET_FULL_ROTATION, false);
	EXPECT_EQ(server.get_reference_frame(), Transform());
	const Ref<Headset> headset(memnew(Headset));
	server.set_primary_interface(headset);
	// The head is turned by 90 degrees around the vertical axis and tilted by 30 degrees.
	const Basis heading(Vector3(0, 1, 0), Math_PI / 2), tilt(Vector3(1, 0, 0), Math_PI / 6);
	headset->head = Transform(heading * tilt, Vector3(1, 1.7, 2));
	// A full reset undoes turn and tilt, keeping the tilt undoes only the turn, and the last mode
	// undoes neither. The position goes to 0 on x and z in each case, while the height of 1.7
	// stays only if asked for.
	const struct {
		ARVRServer::RotationMode mode;
		bool keep_height;
		Transform expected;
	} CASES[] = {
		{ ARVRServer::RESET_FULL_ROTATION, false, Transform() },
		{ ARVRServer::RESET_BUT_KEEP_TILT, false, Transform(tilt) },
		{ ARVRServer::DONT_RESET_ROTATION, true, Transform(heading * tilt, Vector3(0, 1.7, 0)) },
	};
	for (const auto &c : CASES) {
		// Each call starts from the head's own pose, not from the frame that the previous case
		// left.
		server.center_on_hmd(c.mode, c.keep_height);
		const Transform seen = server.get_hmd_transform();
		EXPECT_TRUE(seen.is_equal_approx(c.expected)) << c.mode << ": " << String(seen).utf8().get_data();
	}
}

TEST(ARVRServer, KeepsScalesWithinBounds) {
	ARVRServer server;
	// Scales are clamped to the range from 0.01 to 1000.
	const std::pair<float, float> WORLD_SCALES[] = { { 0, 0.01f }, { 5000, 1000 }, { 0.01f, 0.01f }, { 2, 2 } };
	for (const auto &[scale, expected] : WORLD_SCALES) {
		server.set_world_scale(scale);
		EXPECT_EQ(server.get_world_scale(), expected);
	}
	// In the first and third case each result is 2.5 divided by what was given: 2.5 / 2 = 1.25 and
	// 2.5 / 5 = 0.5. In the second the largest component is 2.4, and the result is all ones.
	const std::pair<Vector3, Vector3> ORIGIN_SCALES[] = {
		{ Vector3(1, 2, 5), Vector3(2.5, 1.25, 0.5) },
		{ Vector3(1, 1, 2.4), Vector3(1, 1, 1) },
		{ Vector3(2.5, 1, 1), Vector3(1, 2.5, 2.5) },
	};
	for (const auto &[scale, expected] : ORIGIN_SCALES) {
		server.hvk_set_origin_world_scale(scale);
		EXPECT_EQ(server.hvk_get_origin_world_scale(), expected);
	}
}

TEST(ARVRServer, NumbersTrackersByWhatTheyAre) {
	Reports reports;
	const Silence silence;
	ARVRServer server;
	std::vector<std::unique_ptr<Tracker>> trackers;
	const auto add = [&](ARVRServer::TrackerType p_type, int p_hand_or_part) {
		// The server is handed a plain pointer. Through unique_ptr the tracker stays where it is
		// when the vector grows.
		Tracker *tracker = trackers.emplace_back(std::make_unique<Tracker>()).get();
		// The type must come first, because set_hand refuses a known hand for anything but a
		// controller.
		tracker->set_type(p_type);
		if (p_type == ARVRServer::TRACKER_GENERIC) {
			tracker->set_gen_tracker(Tracker::TrackerGeneric(p_hand_or_part));
		} else {
			tracker->set_hand(Tracker::TrackerHand(p_hand_or_part));
		}
		server.add_tracker(tracker);
		return tracker->get_tracker_id();
	};
	// Left and right hands get 1 and 2, and a second left one the next free number. Anchors are
	// counted separately, from 1 again.
	EXPECT_EQ(add(ARVRServer::TRACKER_CONTROLLER, 1), 1);
	EXPECT_EQ(add(ARVRServer::TRACKER_CONTROLLER, 2), 2);
	EXPECT_EQ(add(ARVRServer::TRACKER_CONTROLLER, 1), 3) << "A second left hand.";
	EXPECT_EQ(add(ARVRServer::TRACKER_ANCHOR, 0), 1);
	EXPECT_EQ(add(ARVRServer::TRACKER_ANCHOR, 0), 2);
	EXPECT_EQ(add(ARVRServer::TRACKER_ANCHOR, 1), 3);
	EXPECT_TRUE(reports.has("(type != ARVRServer::TRACKER_CONTROLLER) && (p_hand != ARVRPositionalTracker::TRACKER_HAND_UNKNOWN)"));
	// The waist has its own number, 8. A second one finds it taken and gets the lowest that is
	// free.
	EXPECT_EQ(add(ARVRServer::TRACKER_GENERIC, InputTrackerMotion::GEN_TRACKER_WAIST), 8);
	EXPECT_EQ(add(ARVRServer::TRACKER_GENERIC, InputTrackerMotion::GEN_TRACKER_WAIST), 1);
	trackers.back()->set_gen_tracker_by_name("lhand");
	EXPECT_EQ(trackers.back()->get_tracker_id(), 1);
	// The number follows the name even after the tracker was added.
	trackers.back()->set_gen_tracker_by_name("RHAND");
	EXPECT_EQ(trackers.back()->get_tracker_id(), 5);

	EXPECT_EQ(server.find_by_type_and_id(ARVRServer::TRACKER_ANCHOR, 2), trackers[4].get());
	// A controller and an anchor both have number 2, yet TRACKER_ANY finds neither: it is no
	// wildcard here.
	EXPECT_FALSE(server.find_by_type_and_id(ARVRServer::TRACKER_ANY, 2));
	EXPECT_FALSE(server.find_by_type_and_id(ARVRServer::TRACKER_ANCHOR, 0));
	EXPECT_TRUE(reports.has("p_tracker_id == 0"));
	// This was anchor 1, so its number is free again, although anchors 2 and 3 remain.
	server.remove_tracker(trackers[3].get());
	EXPECT_EQ(server.next_free_tracker_id(ARVRServer::TRACKER_ANCHOR), 1);
	server.remove_tracker(trackers[3].get());
	EXPECT_TRUE(reports.has("idx == -1"));
	trackers.clear();
	EXPECT_EQ(server.get_tracker_count(), 0) << "Freed without a word.";
}

TEST(ARVRPositionalTracker, MeasuresInMetres) {
	ARVRServer server;
	server.set_world_scale(2);
	Tracker tracker;
	EXPECT_FALSE(tracker.get_tracks_position());
	// At a scale of 2 this is stored as (1, 2, 3) metres, which a scale of 10 turns into (10, 20,
	// 30). The velocity is divided by the scale when set, but not multiplied when read.
	tracker.set_position(Vector3(2, 4, 6));
	tracker.set_linear_velocity(Vector3(2, 0, 0));
	server.set_world_scale(10);
	EXPECT_EQ(tracker.get_position(), Vector3(10, 20, 30));
	EXPECT_EQ(tracker.get_linear_velocity(), Vector3(1, 0, 0));
	// Negative strengths are read back as 0.
	tracker.set_rumble(-0.5);
	EXPECT_EQ(tracker.get_rumble(), 0);

	Tracker::initialize_class();
	// Scripts hear of a class that servers don't know.
	EXPECT_EQ(ClassDB::get_method("ARVRPositionalTracker", "get_mesh")->get_return_info().hint_string, "Mesh");
	Reports reports;
	const Silence silence;
	// A resource that isn't a mesh is refused by the name of its class.
	tracker.call("_set_mesh", Ref<Resource>(memnew(Resource)));
	EXPECT_TRUE(reports.has("is_class(\"Mesh\")"));
}
