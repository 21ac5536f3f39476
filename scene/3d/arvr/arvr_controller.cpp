/*
 * Moves the node each frame to the pose of a tracked controller and turns changes of its
 * joystick's buttons into signals. `_follow` does this with `button_states`, which remembers one
 * bit for each button from the frame before. The getters don't use that memory: they look for the
 * tracker again and ask it or `Input`, so they answer for the moment of the call.
 */
#include "scene/3d/arvr/arvr_controller.h"

#include "core/input/input.h"
#include "core/object/class_db.h"
#include "core/object/object_guard.h"
#include "scene/3d/arvr/arvr_origin.h"
#include "scene/meshes/mesh.h"

void ARVRController::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_ENTER_TREE: set_process_internal(true); break;
		case NOTIFICATION_EXIT_TREE: set_process_internal(false); break;
		case NOTIFICATION_INTERNAL_PROCESS: _follow(); break;
	}
}

// The pointer is looked up for each use and not kept, as trackers may be removed. Callers must
// expect null.
ARVRPositionalTracker *ARVRController::_find_tracker() const {
	const ARVRServer *arvr_server = ARVRServer::get_singleton();
	FAIL_NULL_V(arvr_server, nullptr);
	return arvr_server->find_by_type_and_id(ARVRServer::TRACKER_CONTROLLER, controller_id);
}

void ARVRController::_follow() {
	const ARVRPositionalTracker *tracker = _find_tracker();
	active = tracker;
	if (!tracker) {
		// The bits are cleared without signals. A button that is still down when the tracker
		// returns is therefore announced as pressed again.
		button_states = 0;
		return;
	}
	// All at once: a receiver may remove the tracker.
	const Transform transform = tracker->get_transform(true);
	const int joy_id = tracker->get_joy_id();
	const Ref<Mesh> tracker_mesh = tracker->get_mesh();
	set_transform(transform);
	// A `false` means that a receiver has freed the node, so the mesh must not be touched; the
	// order of the two conditions matters.
	if (_update_buttons(joy_id) && !(mesh == tracker_mesh)) {
		mesh = tracker_mesh;
		emit_signal("mesh_updated", mesh);
	}
}

bool ARVRController::_update_buttons(int p_joy_id) {
	if (p_joy_id < 0) {
		button_states = 0;
		return true;
	}
	const ObjectGuard guard(this);
	for (int i = 0; i < BUTTON_COUNT; ++i) {
		// Button 3 has the mask 8. If only button 0 was down, the states go from 1 to 9 when it is
		// pressed, and back to 1 when it is let go.
		const uint32_t mask = 1 << i;
		const bool was_pressed = button_states & mask;
		if (Input::get_singleton()->is_joy_button_pressed(p_joy_id, i) != was_pressed) {
			// Flipped before the signal, since the node may be gone after it.
			button_states ^= mask;
			emit_signal(was_pressed ? "button_release" : "button_pressed", i);
			if (!guard) {
				return false;
			}
		}
	}
	return true;
}

Ref<Mesh> ARVRController::get_mesh() const { return mesh; }

String ARVRController::get_controller_name() const {
	const ARVRPositionalTracker *tracker = _find_tracker();
	return tracker ? String(tracker->get_name()) : String("Not connected");
}

ARVRPositionalTracker::TrackerHand ARVRController::get_hand() const {
	const ARVRPositionalTracker *tracker = _find_tracker();
	return tracker ? tracker->get_hand() : ARVRPositionalTracker::TRACKER_HAND_UNKNOWN;
}

// -1 stands for no joystick, and the two methods below check for it before they ask `Input`.
int ARVRController::get_joystick_id() const {
	const ARVRPositionalTracker *tracker = _find_tracker();
	return tracker ? tracker->get_joy_id() : -1;
}

int ARVRController::is_button_pressed(int p_button) const {
	const int joy_id = get_joystick_id();
	return joy_id != -1 && Input::get_singleton()->is_joy_button_pressed(joy_id, p_button);
}

float ARVRController::get_joystick_axis(int p_axis) const {
	const int joy_id = get_joystick_id();
	return joy_id == -1 ? 0 : Input::get_singleton()->get_joy_axis(joy_id, p_axis);
}

// The strength is kept by the tracker, not by the node: without one, setting it does nothing and
// `get_rumble` returns 0.
void ARVRController::set_rumble(float p_rumble) {
	if (ARVRPositionalTracker *tracker = _find_tracker()) {
		tracker->set_rumble(p_rumble);
	}
}

float ARVRController::get_rumble() const {
	const ARVRPositionalTracker *tracker = _find_tracker();
	return tracker ? tracker->get_rumble() : 0;
}

void ARVRController::_bind_methods() {
	ClassDB::bind_method({ "set_controller_id", "controller_id" }, &ARVRController::set_controller_id);
	ClassDB::bind_method({ "get_controller_id" }, &ARVRController::get_controller_id);
	ClassDB::bind_method({ "get_controller_name" }, &ARVRController::get_controller_name);
	ClassDB::bind_method({ "get_joystick_id" }, &ARVRController::get_joystick_id);
	ClassDB::bind_method({ "is_button_pressed", "button" }, &ARVRController::is_button_pressed);
	ClassDB::bind_method({ "get_joystick_axis", "axis" }, &ARVRController::get_joystick_axis);
	ClassDB::bind_method({ "get_is_active" }, &ARVRController::get_is_active);
	ClassDB::bind_method({ "get_hand" }, &ARVRController::get_hand);
	ClassDB::bind_method({ "get_rumble" }, &ARVRController::get_rumble);
	ClassDB::bind_method({ "set_rumble", "rumble" }, &ARVRController::set_rumble);
	ClassDB::bind_method({ "get_mesh" }, &ARVRController::get_mesh);

	BIND_PROPERTY(PropertyInfo(Variant::INT, "controller_id", PROPERTY_HINT_RANGE, "0,32,1"), "set_controller_id", "get_controller_id");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "rumble", PROPERTY_HINT_RANGE, "0.0,1.0,0.01"), "set_rumble", "get_rumble");

	// These names must match the strings that `_update_buttons` emits, `button_release` included.
	BIND_SIGNAL(MethodInfo("button_pressed", PropertyInfo(Variant::INT, "button")));
	BIND_SIGNAL(MethodInfo("button_release", PropertyInfo(Variant::INT, "button")));
	BIND_SIGNAL(MethodInfo("mesh_updated", PropertyInfo(Variant::OBJECT, "mesh", PROPERTY_HINT_RESOURCE_TYPE, "Mesh")));
}
