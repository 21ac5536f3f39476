/*
 * Holds what is known of one tracked device and converts between units of the world and metres.
 * `set_type` takes a free number from the `ARVRServer`; `set_hand` or `set_gen_tracker` may then
 * exchange it for the one that belongs to a hand or a part of the body, so the type comes first.
 * Positions are kept in metres, so what is read follows later changes of the world scale. Pose,
 * speeds and mesh are used under the tracker's mutex, while type, name and numbers are not.
 */
#include "servers/arvr/arvr_positional_tracker.h"

#include "core/object/class_db.h"

// The server keeps bare pointers, so one left in its list would dangle. Forgetting sends no
// signal, and does nothing for a tracker that was never added.
ARVRPositionalTracker::~ARVRPositionalTracker() {
	if (ARVRServer *server = ARVRServer::get_singleton()) {
		server->forget_tracker(this);
	}
}

void ARVRPositionalTracker::set_type(ARVRServer::TrackerType p_type) {
	if (type == p_type) {
		return;
	}
	type = p_type;
	// A hand belongs to controllers only, and a new type may be another.
	hand = TRACKER_HAND_UNKNOWN;
	const ARVRServer *arvr_server = ARVRServer::get_singleton();
	FAIL_NULL(arvr_server);
	// Only trackers in the server's list count as taken. Add one before the next gets its type, or
	// both receive the same number.
	tracker_id = arvr_server->next_free_tracker_id(type);
}

void ARVRPositionalTracker::set_hand(TrackerHand p_hand) {
	const ARVRServer *arvr_server = ARVRServer::get_singleton();
	FAIL_NULL(arvr_server);
	if (hand == p_hand) {
		return;
	}
	// Taking the hand away is allowed for every type, giving one only for controllers.
	FAIL_IF((type != ARVRServer::TRACKER_CONTROLLER) && (p_hand != ARVRPositionalTracker::TRACKER_HAND_UNKNOWN));
	hand = p_hand;
	// The values of the two hands, 1 and 2, serve as numbers, and `next_free_tracker_id` leaves
	// them out for controllers. A controller that got 3 from `set_type` becomes 1 as the left
	// hand. If another one has 1 already, it keeps 3 but still counts as left.
	if ((hand == TRACKER_LEFT_HAND || hand == TRACKER_RIGHT_HAND) && !arvr_server->tracker_id_in_use(type, hand)) {
		tracker_id = hand;
	}
}

void ARVRPositionalTracker::set_gen_tracker(TrackerGeneric p_tracker) {
	const ARVRServer *arvr_server = ARVRServer::get_singleton();
	FAIL_NULL(arvr_server);
	if (gen_tracker == p_tracker) {
		return;
	}
	FAIL_IF((type != ARVRServer::TRACKER_GENERIC) && (p_tracker != InputTrackerMotion::GEN_TRACKER_UNKNOWN));
	gen_tracker = p_tracker;
	// A kind with the value 3 asks for number 5. When that is taken, the tracker keeps the number
	// it has.
	const int own_id = gen_tracker + 2;
	if (gen_tracker >= InputTrackerMotion::GEN_TRACKER_HEAD && gen_tracker <= InputTrackerMotion::GEN_TRACKER_OTHER_TWO &&
			!arvr_server->tracker_id_in_use(type, own_id)) {
		tracker_id = own_id;
	}
}

void ARVRPositionalTracker::set_gen_tracker_by_name(const char *p_name) {
	// From the first kind on.
	static constexpr const char *NAMES[] = { "antilatency_HMD", "LHAND", "RHAND", "antilatency_leg_Left", "antilatency_leg_Right",
		"antilatency_waist", "antilatency_extension_ONE", "antilatency_extension_TWO" };
	int kind = InputTrackerMotion::GEN_TRACKER_HEAD;
	// The place in the list gives the kind: "RHAND", at index 2, is two after the head. So the
	// names must stay in the order of the enumerators.
	for (const char *name : NAMES) {
		// The view makes this a comparison of characters, not of addresses. `p_name` must not be
		// null.
		if (std::string_view(p_name) == name) {
			set_gen_tracker(TrackerGeneric(kind));
		}
		++kind;
	}
}

void ARVRPositionalTracker::_set_orientation(const Basis &p_orientation) {
	const MutexLock lock(mutex);
	// Tells a measured orientation from the initial one. Losing track later does not reset it
	// here.
	tracks_orientation = true;
	orientation = p_orientation;
}

void ARVRPositionalTracker::_set_rw_position(const Vector3 &p_rw_position) {
	const MutexLock lock(mutex);
	tracks_position = true;
	rw_position = p_rw_position;
}

void ARVRPositionalTracker::set_position(const Vector3 &p_position) {
	const ARVRServer *arvr_server = ARVRServer::get_singleton();
	FAIL_NULL(arvr_server);
	// With a world scale of 2, a position of 4 units is stored as 2 metres. The server keeps the
	// scale at 0.01 or more, so the division is never by zero.
	_set_rw_position(p_position / arvr_server->get_world_scale());
}

Vector3 ARVRPositionalTracker::get_position() const {
	const Vector3 position = _read(rw_position);
	const ARVRServer *arvr_server = ARVRServer::get_singleton();
	// Without a server the position comes back in metres, unscaled.
	FAIL_NULL_V(arvr_server, position);
	return position * arvr_server->get_world_scale();
}

Transform ARVRPositionalTracker::get_transform(bool p_adjust_by_reference_frame) const {
	Transform transform;
	{
		// Orientation and position must be of the same moment.
		const MutexLock lock(mutex);
		// `get_position` locks the same mutex again, so the mutex has to be recursive. It also
		// takes the server's mutex inside this one. The server must therefore not call a locking
		// method of a tracker while it holds its own.
		transform = Transform(orientation, get_position());
	}
	if (!p_adjust_by_reference_frame) {
		return transform;
	}
	const ARVRServer *arvr_server = ARVRServer::get_singleton();
	FAIL_NULL_V(arvr_server, transform);
	// The tracker's own pose applies first, then the recentring of the room.
	return arvr_server->get_reference_frame() * transform;
}

void ARVRPositionalTracker::set_linear_velocity(const Vector3 &p_linear_velocity) {
	const ARVRServer *arvr_server = ARVRServer::get_singleton();
	FAIL_NULL(arvr_server);
	_write(linear_velocity, p_linear_velocity / arvr_server->get_world_scale());
}

void ARVRPositionalTracker::_set_mesh(const Ref<Resource> &p_mesh) {
	// An empty reference is allowed and removes the mesh. The class is compared by name, as its
	// type is not known here.
	FAIL_IF(p_mesh.is_valid() && !p_mesh->is_class("Mesh"));
	// The old one goes when the lock is free.
	Ref<Resource> previous = p_mesh;
	const MutexLock lock(mutex);
	// `previous` now has the old mesh. It was declared before `lock`, so it is destroyed after it,
	// and the mesh is released without the mutex.
	SWAP(mesh, previous);
}

namespace {

// Lends the name "Mesh" to the binding without the header of the real class.
struct MeshClass : Resource {
	static const char *get_class_static() { return "Mesh"; }
};

} // namespace

// A type of its own, so that the trait below applies to this reference and not to every
// `Ref<Resource>`.
struct ARVRTrackerMesh : Ref<Resource> {
	using Ref<Resource>::Ref;
	ARVRTrackerMesh(const Ref<Resource> &p_mesh) : Ref<Resource>(p_mesh) {}
};

// Has to stand before the bindings that use the type, because a template can't be specialized
// after its first implicit use.
template <>
struct is_ref<ARVRTrackerMesh> : std::true_type {
	using object_type = MeshClass;
};

ARVRTrackerMesh ARVRPositionalTracker::_get_mesh_bind() const { return get_mesh(); }
void ARVRPositionalTracker::_set_mesh_bind(const ARVRTrackerMesh &p_mesh) { _set_mesh(p_mesh); }

void ARVRPositionalTracker::_bind_methods() {
	ClassDB::bind_method({ "get_type" }, &ARVRPositionalTracker::get_type);
	ClassDB::bind_method({ "get_tracker_id" }, &ARVRPositionalTracker::get_tracker_id);
	ClassDB::bind_method({ "get_name" }, &ARVRPositionalTracker::get_name);
	ClassDB::bind_method({ "get_joy_id" }, &ARVRPositionalTracker::get_joy_id);
	ClassDB::bind_method({ "get_tracks_orientation" }, &ARVRPositionalTracker::get_tracks_orientation);
	ClassDB::bind_method({ "get_orientation" }, &ARVRPositionalTracker::get_orientation);
	ClassDB::bind_method({ "get_tracks_position" }, &ARVRPositionalTracker::get_tracks_position);
	ClassDB::bind_method({ "get_breacelet_press_val" }, &ARVRPositionalTracker::get_breacelet_press_val);
	ClassDB::bind_method({ "get_position" }, &ARVRPositionalTracker::get_position);
	ClassDB::bind_method({ "get_angular_velocity" }, &ARVRPositionalTracker::get_angular_velocity);
	ClassDB::bind_method({ "get_linear_velocity" }, &ARVRPositionalTracker::get_linear_velocity);
	ClassDB::bind_method({ "get_hand" }, &ARVRPositionalTracker::get_hand);
	ClassDB::bind_method({ "get_gen_tracker" }, &ARVRPositionalTracker::get_gen_tracker);
	ClassDB::bind_method({ "get_transform", "adjust_by_reference_frame" }, &ARVRPositionalTracker::get_transform);
	ClassDB::bind_method({ "get_mesh" }, &ARVRPositionalTracker::_get_mesh_bind);
	ClassDB::bind_method({ "_set_type", "type" }, &ARVRPositionalTracker::set_type);
	ClassDB::bind_method({ "_set_name", "name" }, &ARVRPositionalTracker::_set_name);
	ClassDB::bind_method({ "_set_joy_id", "joy_id" }, &ARVRPositionalTracker::_set_joy_id);
	ClassDB::bind_method({ "_set_orientation", "orientation" }, &ARVRPositionalTracker::_set_orientation);
	// Scripts that write the pose give the position in metres, as `set_position` is not bound. The
	// linear velocity below is still taken in units of the world.
	ClassDB::bind_method({ "_set_rw_position", "rw_position" }, &ARVRPositionalTracker::_set_rw_position);
	ClassDB::bind_method({ "_set_linear_velocity", "linear_velocity" }, &ARVRPositionalTracker::set_linear_velocity);
	ClassDB::bind_method({ "_set_angular_velocity", "angular_velocity" }, &ARVRPositionalTracker::_set_angular_velocity);
	ClassDB::bind_method({ "_set_mesh", "mesh" }, &ARVRPositionalTracker::_set_mesh_bind);
	ClassDB::bind_method({ "get_rumble" }, &ARVRPositionalTracker::get_rumble);
	ClassDB::bind_method({ "set_rumble", "rumble" }, &ARVRPositionalTracker::set_rumble);

	BIND_PROPERTY(PropertyInfo(Variant::REAL, "rumble"), "set_rumble", "get_rumble");

	BIND_ENUM_CONSTANT(TRACKER_HAND_UNKNOWN);
	BIND_ENUM_CONSTANT(TRACKER_LEFT_HAND);
	BIND_ENUM_CONSTANT(TRACKER_RIGHT_HAND);
}
