// One thing in the real world whose place is known: a controller, an anchor, a part of the body.
//
//	ARVRPositionalTracker *tracker = memnew(ARVRPositionalTracker);
//	tracker->_set_name("Wand");
//	tracker->set_type(ARVRServer::TRACKER_CONTROLLER);           // takes a free number
//	tracker->set_hand(ARVRPositionalTracker::TRACKER_LEFT_HAND); // takes that of the hand
//	ARVRServer::get_singleton()->add_tracker(tracker);
//
// Whoever talks to the device makes it, removes it from the server and deletes it. Its pose may be written by any thread; what it is
// belongs to the one that made it.
#pragma once

#include "core/base/mutex.h"
#include "core/input/input_event.h"
#include "core/object/resource.h"
#include "servers/arvr/arvr_server.h"

// Tells scripts that what they get or give is a `Mesh`.
struct ARVRTrackerMesh;

class ARVRPositionalTracker : public Object {
	OBJECT_CLASS(ARVRPositionalTracker, Object);

public:
	enum TrackerHand : int {
		TRACKER_HAND_UNKNOWN,
		TRACKER_LEFT_HAND,
		TRACKER_RIGHT_HAND,
	};

	using TrackerGeneric = InputTrackerMotion::TrackerGeneric;

private:
	// Of the pose, the speeds and the mesh.
	Mutex mutex;

	ARVRServer::TrackerType type = ARVRServer::TRACKER_UNKNOWN;
	StringName name = "Unknown";
	// No other tracker of the type has it.
	int tracker_id = 0;
	TrackerHand hand = TRACKER_HAND_UNKNOWN;
	TrackerGeneric gen_tracker = InputTrackerMotion::GEN_TRACKER_UNKNOWN;
	// Of the `Input` singleton: the joypad that has the device's buttons, and the place of a generic tracker; -1 for none.
	int joy_id = -1;
	int gen_input_id = -1;

	bool tracks_orientation = false;
	Basis orientation;
	bool tracks_position = false;
	// Metres.
	Vector3 rw_position;
	Vector3 linear_velocity;
	Vector3 angular_velocity;
	float bracelet_press_val = 0;
	int tracking_type = 0;
	// A `Mesh`, which servers don't know.
	Ref<Resource> mesh;
	std::atomic<float> rumble = 0;

	template <typename T>
	T _read(const T &p_field) const {
		const MutexLock lock(mutex);
		return p_field;
	}
	template <typename T>
	void _write(T &r_field, const T &p_value) {
		const MutexLock lock(mutex);
		r_field = p_value;
	}

	ARVRTrackerMesh _get_mesh_bind() const;
	void _set_mesh_bind(const ARVRTrackerMesh &p_mesh);

protected:
	static void _bind_methods();

public:
	~ARVRPositionalTracker() override;

	// Another type means another number, and no hand.
	void set_type(ARVRServer::TrackerType p_type);
	ARVRServer::TrackerType get_type() const { return type; }
	int get_tracker_id() const { return tracker_id; }
	void _set_name(const String &p_name) { name = p_name; }
	StringName get_name() const { return name; }
	// For controllers.
	void set_hand(TrackerHand p_hand);
	TrackerHand get_hand() const { return hand; }
	// For parts of the body. The names are those that devices tell; others change nothing.
	void set_gen_tracker(TrackerGeneric p_tracker);
	void set_gen_tracker_by_name(const char *p_name);
	TrackerGeneric get_gen_tracker() const { return gen_tracker; }

	void _set_joy_id(int p_joy_id) { joy_id = p_joy_id; }
	int get_joy_id() const { return joy_id; }
	void set_gen_input_id(int p_gen_input_id) { gen_input_id = p_gen_input_id; }
	int get_gen_input_id() const { return gen_input_id; }

	bool get_tracks_orientation() const { return _read(tracks_orientation); }
	void _set_orientation(const Basis &p_orientation);
	Basis get_orientation() const { return _read(orientation); }
	bool get_tracks_position() const { return _read(tracks_position); }
	// In units of the world, and in metres.
	void set_position(const Vector3 &p_position);
	void _set_rw_position(const Vector3 &p_rw_position);
	Vector3 get_position() const;
	Transform get_transform(bool p_adjust_by_reference_frame) const;

	// Given in units of the world, read in metres a second.
	void set_linear_velocity(const Vector3 &p_linear_velocity);
	Vector3 get_linear_velocity() const { return _read(linear_velocity); }
	void _set_angular_velocity(const Vector3 &p_angular_velocity) { _write(angular_velocity, p_angular_velocity); }
	Vector3 get_angular_velocity() const { return _read(angular_velocity); }

	// How hard a bracelet is pressed, and what the device says of its tracking.
	void set_bracelet_press_val(float p_value) { _write(bracelet_press_val, p_value); }
	float get_breacelet_press_val() const { return _read(bracelet_press_val); }
	void set_tracking_type(int p_type) { _write(tracking_type, p_type); }
	int get_tracking_type() const { return _read(tracking_type); }

	// What the device looks like.
	void _set_mesh(const Ref<Resource> &p_mesh);
	Ref<Resource> get_mesh() const { return _read(mesh); }

	// How strongly the device should vibrate; never below 0.
	void set_rumble(float p_rumble) { rumble = p_rumble > 0 ? p_rumble : 0; }
	float get_rumble() const { return rumble; }
};
