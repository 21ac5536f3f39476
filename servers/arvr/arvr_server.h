// Where devices for mixed reality are found: the interfaces that show pictures, and the trackers that say where something is. It also
// places the room that the viewer moves in.
//
//	device's pose in metres * world scale           in the room
//	reference frame * that                          in the room as it was centred last
//	world origin * that                             in the world
//
// Any thread may call it. Trackers belong to whoever adds them, and whoever deletes them must not do so while the main thread uses them.
#pragma once

#include "core/base/mutex.h"
#include "servers/arvr/arvr_interface.h"

class ARVRPositionalTracker;

class ARVRServer : public Object {
	OBJECT_CLASS(ARVRServer, Object);

public:
	enum TrackerType : int {
		TRACKER_CONTROLLER = 1,
		TRACKER_BASESTATION = 2,
		TRACKER_ANCHOR = 4,
		// A part of the body.
		TRACKER_GENERIC = 16,
		TRACKER_ANY_KNOWN = 127,
		TRACKER_UNKNOWN = 128,
		TRACKER_ANY = 255,
	};

	// What centring does with the direction in which the viewer looks.
	enum RotationMode : int {
		RESET_FULL_ROTATION,
		RESET_BUT_KEEP_TILT,
		DONT_RESET_ROTATION,
	};

private:
	static ARVRServer *singleton;

	// Of everything here. Never held while something else is called.
	Mutex mutex;
	Vector<Ref<ARVRInterface>> interfaces;
	Vector<ARVRPositionalTracker *> trackers;
	// Through which viewports are drawn.
	Ref<ARVRInterface> primary_interface;
	// Units of the world to a metre.
	float world_scale = 1;
	Transform world_origin;
	Transform reference_frame;
	Vector3 origin_world_scale = Vector3(1, 1, 1);

	// Only the main thread uses it.
	int hvk_arvr_camera_count = 0;

	std::atomic<uint64_t> last_process_usec = 0;
	std::atomic<uint64_t> last_commit_usec = 0;
	std::atomic<uint64_t> last_frame_usec = 0;

	Vector<Ref<ARVRInterface>> _get_interface_list() const;
	Vector<ARVRPositionalTracker *> _get_tracker_list() const;
	ARVRPositionalTracker *_find_tracker(TrackerType p_type, int p_tracker_id) const;
	void _emit_tracker_signal(const char *p_signal, const ARVRPositionalTracker *p_tracker);

protected:
	static void _bind_methods();

public:
	// The first one, for as long as it lives.
	static ARVRServer *get_singleton() { return singleton; }

	ARVRServer();
	~ARVRServer() override;

	// From 0.01 to 1000.
	void set_world_scale(float p_world_scale);
	float get_world_scale() const;
	// Where the `ARVROrigin` is.
	void set_world_origin_transform(const Transform &p_world_origin);
	Transform get_world_origin_transform() const;
	Transform get_reference_frame() const;
	// From now on the viewer's head is in the middle of the room.
	void center_on_hmd(RotationMode p_rotation_mode, bool p_keep_height);
	Transform get_hmd_transform();

	void add_interface(const Ref<ARVRInterface> &p_interface);
	// For interfaces that can't stay until the server goes. What is removed is no longer the primary one, either.
	void remove_interface(const Ref<ARVRInterface> &p_interface);
	int get_interface_count() const;
	Ref<ARVRInterface> get_interface(int p_index) const;
	Array get_interfaces() const;
	Ref<ARVRInterface> find_interface(const String &p_name) const;

	void set_primary_interface(const Ref<ARVRInterface> &p_primary_interface);
	void clear_primary_interface_if(const Ref<ARVRInterface> &p_primary_interface);
	Ref<ARVRInterface> get_primary_interface() const;

	void add_tracker(ARVRPositionalTracker *p_tracker);
	// Whoever added it deletes it then.
	void remove_tracker(ARVRPositionalTracker *p_tracker);
	// The tracker dies without having been removed.
	void forget_tracker(const ARVRPositionalTracker *p_tracker);
	int get_tracker_count() const;
	ARVRPositionalTracker *get_tracker(int p_index) const;
	// Types must be equal; 0 is nobody's number.
	ARVRPositionalTracker *find_by_type_and_id(TrackerType p_type, int p_tracker_id) const;
	bool tracker_id_in_use(TrackerType p_type, int p_tracker_id) const;
	// The first two controllers are those of the hands.
	int next_free_tracker_id(TrackerType p_type) const;

	// Called with each drawn frame: before it, and when all eyes of a viewport were handed over.
	void process_interfaces();
	void mark_commit_time();
	// By the clock of `OS::get_ticks_usec`; the last is what lies between the two.
	uint64_t get_last_process_usec() const { return last_process_usec; }
	uint64_t get_last_commit_usec() const { return last_commit_usec; }
	uint64_t get_last_frame_usec() const { return last_frame_usec; }

	// Counts the cameras in the scene tree.
	void hvk_add_an_arvr_camera() { ++hvk_arvr_camera_count; }
	void hvk_remove_an_arvr_camera();
	// How much the origin is scaled for a second camera beside the viewer's; the argument is a size that is reduced to 2.5.
	void hvk_set_origin_world_scale(const Vector3 &p_scale);
	Vector3 hvk_get_origin_world_scale() const;
};
