// Follows a controller that is held in a hand, and tells when its buttons are pressed. The `ARVRServer` has the tracker with that number;
// the first two are those of the left and the right hand.
#pragma once

#include "scene/3d/spatial.h"
#include "servers/arvr/arvr_positional_tracker.h"

class Mesh;

class ARVRController : public Spatial {
	OBJECT_CLASS(ARVRController, Spatial);

	static constexpr int BUTTON_COUNT = 16;

	int controller_id = 1;
	// Whether the last frame found it.
	bool active = true;
	// A bit for each one that is held.
	uint32_t button_states = 0;
	Ref<Mesh> mesh;

	ARVRPositionalTracker *_find_tracker() const;
	void _follow();
	// False when a receiver has freed the node.
	bool _update_buttons(int p_joy_id);

protected:
	static void _bind_methods();
	void _notification(int p_what);

public:
	void set_controller_id(int p_controller_id) { controller_id = p_controller_id; }
	int get_controller_id() const { return controller_id; }
	String get_controller_name() const;
	bool get_is_active() const { return active; }
	ARVRPositionalTracker::TrackerHand get_hand() const;
	Ref<Mesh> get_mesh() const;

	// The joypad that has its buttons and axes; -1 for none.
	int get_joystick_id() const;
	int is_button_pressed(int p_button) const;
	float get_joystick_axis(int p_axis) const;

	void set_rumble(float p_rumble);
	float get_rumble() const;
};
