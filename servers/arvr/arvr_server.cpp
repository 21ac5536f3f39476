/*
 * Keeps the interfaces, the primary one among them, the trackers, and the transforms and scales
 * that several threads use. The mutex is held only to copy a list, swap a reference or change a
 * value. Calls into interfaces, signals and the release of a replaced primary interface come after
 * it is free, so the code they reach can use the server again. Interfaces are held by reference,
 * trackers as bare pointers that their owners delete. `process_interfaces` and `mark_commit_time`
 * enclose the measured part of a frame.
 */
#include "servers/arvr/arvr_server.h"

#include "core/engine/os.h"
#include "core/object/class_db.h"
#include "core/text/print_string.h"
#include "servers/arvr/arvr_positional_tracker.h"

ARVRServer *ARVRServer::singleton = nullptr;

ARVRServer::ARVRServer() {
	// The first server stays the singleton. A later one neither replaces it here nor clears it in
	// the destructor.
	if (!singleton) {
		singleton = this;
	}
}

ARVRServer::~ARVRServer() {
	// Interfaces may ask for the server while they go.
	clear_primary_interface_if(get_primary_interface());
	while (get_interface_count() > 0) {
		// The local reference outlives the removal, so an interface that dies here does so after
		// the list has finished changing. The singleton is cleared only after this loop.
		const Ref<ARVRInterface> first = interfaces[0];
		interfaces.remove(0);
	}
	if (singleton == this) {
		singleton = nullptr;
	}
}

void ARVRServer::set_world_scale(float p_world_scale) {
	const MutexLock lock(mutex);
	// Zero and negative values become 0.01, and 5000 becomes 1000. Trackers divide by the scale
	// and rely on its never being zero.
	world_scale = p_world_scale < 0.01 ? 0.01f : MIN(p_world_scale, 1000.0f);
}

float ARVRServer::get_world_scale() const {
	const MutexLock lock(mutex);
	return world_scale;
}

void ARVRServer::set_world_origin_transform(const Transform &p_world_origin) {
	const MutexLock lock(mutex);
	world_origin = p_world_origin;
}

Transform ARVRServer::get_world_origin_transform() const {
	const MutexLock lock(mutex);
	return world_origin;
}

Transform ARVRServer::get_reference_frame() const {
	const MutexLock lock(mutex);
	return reference_frame;
}

// Makes the present place of the head the new centre. The pose of the head is reduced to what
// shall be undone, and its inverse becomes the reference frame. Without a primary interface the
// old frame stays.
void ARVRServer::center_on_hmd(RotationMode p_rotation_mode, bool p_keep_height) {
	const Ref<ARVRInterface> interface = get_primary_interface();
	if (interface.is_null()) {
		return;
	}
	const auto set_reference_frame = [this](const Transform &p_frame) {
		// Locks for the assignment alone, so the interface below can ask the server for its frame
		// and scale without the lock being held.
		const MutexLock lock(mutex);
		reference_frame = p_frame;
	};
	// The pose of an eye includes the reference frame. Without this reset, the old correction
	// would be measured as part of the new one.
	set_reference_frame(Transform());
	Transform head = interface->get_transform_for_eye(ARVRInterface::EYE_MONO, Transform());
	// `RESET_FULL_ROTATION` enters neither branch: the whole rotation is undone, tilt included.
	if (p_rotation_mode == RESET_BUT_KEEP_TILT) {
		// The third column of the basis is the axis that points behind the viewer. Without its
		// height only the turn about the vertical is left, so the frame does not tilt the floor.
		const Vector3 backward = Vector3(head.basis.elements[0][2], 0, head.basis.elements[2][2]).normalized();
		const Vector3 up(0, 1, 0);
		// For a viewer who looks along -x, backward is (1, 0, 0), and up × backward gives (0, 0,
		// -1) as the right side. The order of the product matters; the other way round the axes
		// would be mirrored.
		head.basis.set_axis(0, up.cross(backward).normalized());
		head.basis.set_axis(1, up);
		head.basis.set_axis(2, backward);
	} else if (p_rotation_mode == DONT_RESET_ROTATION) {
		// Only the place is then corrected, and the viewer keeps looking the same way.
		head.basis = Basis();
	}
	if (p_keep_height) {
		// An unturned head at (1, 1.7, 2) gives a frame that moves by (-1, 0, -2), so the head
		// ends at (0, 1.7, 0). With its height included it would end on the floor, at 0.
		head.origin.y = 0;
	}
	set_reference_frame(head.inverse());
}

Transform ARVRServer::get_hmd_transform() {
	const Ref<ARVRInterface> interface = get_primary_interface();
	return interface.is_valid() ? interface->get_transform_for_eye(ARVRInterface::EYE_MONO, Transform()) : Transform();
}

Vector<Ref<ARVRInterface>> ARVRServer::_get_interface_list() const {
	// The copy can be walked through without the lock, and its references keep the interfaces
	// alive meanwhile.
	const MutexLock lock(mutex);
	return interfaces;
}

void ARVRServer::add_interface(const Ref<ARVRInterface> &p_interface) {
	FAIL_IF(p_interface.is_null());
	bool is_known = false;
	{
		// Search and insertion share one lock, so two threads can't both find the interface
		// missing and add it twice.
		const MutexLock lock(mutex);
		is_known = interfaces.find(p_interface) != -1;
		if (!is_known) {
			interfaces.push_back(p_interface);
		}
	}
	if (is_known) {
		PRINT_ERROR("Interface was already added");
		return;
	}
	emit_signal("interface_added", String(p_interface->get_name()));
}

void ARVRServer::remove_interface(const Ref<ARVRInterface> &p_interface) {
	// Comes first, so that an interface that leaves the list is no longer drawn through. It also
	// happens for one that is not in the list.
	clear_primary_interface_if(p_interface);
	{
		const MutexLock lock(mutex);
		const int idx = interfaces.find(p_interface);
		if (idx == -1) {
			return;
		}
		interfaces.remove(idx);
	}
	emit_signal("interface_removed", String(p_interface->get_name()));
}

int ARVRServer::get_interface_count() const { return _get_interface_list().size(); }

Ref<ARVRInterface> ARVRServer::get_interface(int p_index) const {
	// Hides the member on purpose: the index is checked against the same copy that is read, and
	// another thread can't shorten the list in between.
	const Vector<Ref<ARVRInterface>> interfaces = _get_interface_list();
	FAIL_INDEX_V(p_index, interfaces.size(), Ref<ARVRInterface>());
	return interfaces[p_index];
}

Array ARVRServer::get_interfaces() const {
	Array descriptions;
	for (const Ref<ARVRInterface> &interface : _get_interface_list()) {
		Dictionary description;
		// The size before the insertion is the place in the list, 0 for the first. It works as an
		// index for `get_interface` until the list changes.
		description["id"] = descriptions.size();
		description["name"] = String(interface->get_name());
		descriptions.push_back(description);
	}
	return descriptions;
}

Ref<ARVRInterface> ARVRServer::find_interface(const String &p_name) const {
	int idx = -1;
	const Vector<Ref<ARVRInterface>> interfaces = _get_interface_list();
	for (int i = 0; i < interfaces.size() && idx == -1; ++i) {
		// The first match ends the loop, so of several interfaces with one name the earliest is
		// found.
		idx = String(interfaces[i]->get_name()) == p_name ? i : -1;
	}
	FAIL_IF_V(idx == -1, nullptr);
	return interfaces[idx];
}

void ARVRServer::set_primary_interface(const Ref<ARVRInterface> &p_primary_interface) {
	// An empty reference is refused; `clear_primary_interface_if` is the way to have none. Whether
	// the interface is initialized is not asked here, but `ARVRInterface::set_is_primary` tests it
	// before it calls.
	FAIL_IF(p_primary_interface.is_null());
	// Goes when the lock is free.
	Ref<ARVRInterface> previous = p_primary_interface;
	{
		const MutexLock lock(mutex);
		SWAP(primary_interface, previous);
	}
	print_verbose("ARVR: Primary interface set to: " + String(p_primary_interface->get_name()));
}

void ARVRServer::clear_primary_interface_if(const Ref<ARVRInterface> &p_primary_interface) {
	Ref<ARVRInterface> previous;
	{
		const MutexLock lock(mutex);
		// Comparison and removal happen under one lock. An interface that withdraws can't take
		// away another that has just replaced it.
		if (primary_interface.is_null() || !(primary_interface == p_primary_interface)) {
			return;
		}
		SWAP(primary_interface, previous);
	}
	print_verbose("ARVR: Clearing primary interface");
}

Ref<ARVRInterface> ARVRServer::get_primary_interface() const {
	const MutexLock lock(mutex);
	return primary_interface;
}

void ARVRServer::_emit_tracker_signal(const char *p_signal, const ARVRPositionalTracker *p_tracker) {
	emit_signal(p_signal, String(p_tracker->get_name()), p_tracker->get_type(), p_tracker->get_tracker_id());
}

void ARVRServer::add_tracker(ARVRPositionalTracker *p_tracker) {
	FAIL_NULL(p_tracker);
	{
		const MutexLock lock(mutex);
		trackers.push_back(p_tracker);
	}
	_emit_tracker_signal("tracker_added", p_tracker);
}

void ARVRServer::remove_tracker(ARVRPositionalTracker *p_tracker) {
	FAIL_NULL(p_tracker);
	const int idx = _get_tracker_list().find(p_tracker);
	FAIL_IF(idx == -1);
	// Sent while the tracker is still in the list, so that receivers can look it up by type and
	// number. The lock is not held, so they may call the server.
	_emit_tracker_signal("tracker_removed", p_tracker);
	// A receiver may have changed the list.
	const MutexLock lock(mutex);
	trackers.erase(p_tracker);
}

void ARVRServer::forget_tracker(const ARVRPositionalTracker *p_tracker) {
	const MutexLock lock(mutex);
	// Goes through the whole list, because `add_tracker` accepts the same tracker twice. Running
	// backwards, a removal moves only entries already seen: from [A, B, A] it takes index 2, then
	// index 0.
	for (int i = trackers.size(); i-- > 0;) {
		if (trackers[i] == p_tracker) {
			trackers.remove(i);
		}
	}
}

Vector<ARVRPositionalTracker *> ARVRServer::_get_tracker_list() const {
	const MutexLock lock(mutex);
	return trackers;
}

int ARVRServer::get_tracker_count() const { return _get_tracker_list().size(); }

ARVRPositionalTracker *ARVRServer::get_tracker(int p_index) const {
	const Vector<ARVRPositionalTracker *> trackers = _get_tracker_list();
	FAIL_INDEX_V(p_index, trackers.size(), nullptr);
	return trackers[p_index];
}

ARVRPositionalTracker *ARVRServer::_find_tracker(TrackerType p_type, int p_tracker_id) const {
	const MutexLock lock(mutex);
	for (ARVRPositionalTracker *tracker : trackers) {
		// Both getters work without the tracker's mutex. One that locks could deadlock here with
		// `ARVRPositionalTracker::get_transform`, which takes the two mutexes in the opposite
		// order.
		if (tracker->get_type() == p_type && tracker->get_tracker_id() == p_tracker_id) {
			return tracker;
		}
	}
	return nullptr;
}

ARVRPositionalTracker *ARVRServer::find_by_type_and_id(TrackerType p_type, int p_tracker_id) const {
	// A tracker has the number 0 until a type gives it another, so 0 identifies none.
	FAIL_IF_V(p_tracker_id == 0, nullptr);
	return _find_tracker(p_type, p_tracker_id);
}

bool ARVRServer::tracker_id_in_use(TrackerType p_type, int p_tracker_id) const { return _find_tracker(p_type, p_tracker_id); }

int ARVRServer::next_free_tracker_id(TrackerType p_type) const {
	// Controllers start at 3, as 1 and 2 belong to the left and the right hand. Gaps are filled:
	// with 3 and 5 taken, the next is 4. The number is not reserved until a tracker that has it is
	// added.
	int id = p_type == TRACKER_CONTROLLER ? 3 : 1;
	while (_find_tracker(p_type, id)) {
		++id;
	}
	return id;
}

void ARVRServer::process_interfaces() {
	// Taken before the interfaces run, so their work counts as part of the frame time.
	last_process_usec = OS::get_singleton()->get_ticks_usec();
	for (const Ref<ARVRInterface> &interface : _get_interface_list()) {
		if (interface->is_initialized()) {
			interface->process();
		}
	}
}

void ARVRServer::mark_commit_time() {
	last_commit_usec = OS::get_singleton()->get_ticks_usec();
	// Processing at 1000 and a commit at 9000 give 8000 microseconds. Of several commits after one
	// processing the last counts, measured from the same start.
	last_frame_usec = last_commit_usec - last_process_usec;
}

void ARVRServer::hvk_remove_an_arvr_camera() {
	// Keeps the count from falling below zero when a removal has no camera to match it.
	FAIL_IF(hvk_arvr_camera_count == 0, "hvk_arvr_camera_count == 0 should never happen here.");
	--hvk_arvr_camera_count;
}

void ARVRServer::hvk_set_origin_world_scale(const Vector3 &p_scale) {
	static constexpr real_t LARGE = 2.5;
	const bool is_small = p_scale.x < LARGE && p_scale.y < LARGE && p_scale.z < LARGE;
	const MutexLock lock(mutex);
	// Scales below 2.5 on all axes need no correction and give 1. A scale of 5 on each axis gives
	// 0.5, which brings the product back to 2.5. One axis that reaches 2.5 is enough for all three
	// to be divided.
	origin_world_scale = is_small ? Vector3(1, 1, 1) : Vector3(LARGE / p_scale.x, LARGE / p_scale.y, LARGE / p_scale.z);
}

Vector3 ARVRServer::hvk_get_origin_world_scale() const {
	const MutexLock lock(mutex);
	return origin_world_scale;
}

void ARVRServer::_bind_methods() {
	ClassDB::bind_method({ "get_world_scale" }, &ARVRServer::get_world_scale);
	ClassDB::bind_method({ "set_world_scale" }, &ARVRServer::set_world_scale);
	ClassDB::bind_method({ "get_reference_frame" }, &ARVRServer::get_reference_frame);
	ClassDB::bind_method({ "center_on_hmd", "rotation_mode", "keep_height" }, &ARVRServer::center_on_hmd);
	ClassDB::bind_method({ "get_hmd_transform" }, &ARVRServer::get_hmd_transform);
	ClassDB::bind_method({ "get_interface_count" }, &ARVRServer::get_interface_count);
	ClassDB::bind_method({ "get_interface", "idx" }, &ARVRServer::get_interface);
	ClassDB::bind_method({ "get_interfaces" }, &ARVRServer::get_interfaces);
	ClassDB::bind_method({ "find_interface", "name" }, &ARVRServer::find_interface);
	ClassDB::bind_method({ "get_tracker_count" }, &ARVRServer::get_tracker_count);
	ClassDB::bind_method({ "get_tracker", "idx" }, &ARVRServer::get_tracker);
	ClassDB::bind_method({ "get_primary_interface" }, &ARVRServer::get_primary_interface);
	ClassDB::bind_method({ "set_primary_interface", "interface" }, &ARVRServer::set_primary_interface);
	ClassDB::bind_method({ "get_last_process_usec" }, &ARVRServer::get_last_process_usec);
	ClassDB::bind_method({ "get_last_commit_usec" }, &ARVRServer::get_last_commit_usec);
	ClassDB::bind_method({ "get_last_frame_usec" }, &ARVRServer::get_last_frame_usec);
	ClassDB::bind_method({ "hvk_set_origin_world_scale" }, &ARVRServer::hvk_set_origin_world_scale);

	BIND_PROPERTY(PropertyInfo(Variant::REAL, "world_scale"), "set_world_scale", "get_world_scale");
	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "primary_interface"), "set_primary_interface", "get_primary_interface");

	BIND_SIGNAL(MethodInfo("interface_added", PropertyInfo(Variant::STRING, "interface_name")));
	BIND_SIGNAL(MethodInfo("interface_removed", PropertyInfo(Variant::STRING, "interface_name")));
	// Both signals have the same arguments, in the order in which `_emit_tracker_signal` passes
	// them. A change there has to be made here too.
	for (const char *signal : { "tracker_added", "tracker_removed" }) {
		BIND_SIGNAL(MethodInfo(signal, PropertyInfo(Variant::STRING, "tracker_name"), PropertyInfo(Variant::INT, "type"),
				PropertyInfo(Variant::INT, "id")));
	}

	BIND_ENUM_CONSTANT(TRACKER_CONTROLLER);
	BIND_ENUM_CONSTANT(TRACKER_BASESTATION);
	BIND_ENUM_CONSTANT(TRACKER_ANCHOR);
	BIND_ENUM_CONSTANT(TRACKER_ANY_KNOWN);
	BIND_ENUM_CONSTANT(TRACKER_UNKNOWN);
	BIND_ENUM_CONSTANT(TRACKER_ANY);
	BIND_ENUM_CONSTANT(RESET_FULL_ROTATION);
	BIND_ENUM_CONSTANT(RESET_BUT_KEEP_TILT);
	BIND_ENUM_CONSTANT(DONT_RESET_ROTATION);
}
