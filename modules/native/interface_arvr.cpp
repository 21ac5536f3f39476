// Headsets, controllers, and what follows parts of the body.
#include "core/input/device_input.h"
#include "core/input/input.h"
#include "modules/native/adapters.h"
#include "modules/native/bridges/arvr_interface_native.h"
#include "modules/native/interface.h"
#include "servers/arvr/arvr_positional_tracker.h"
#include "servers/visual/rasterizer/rasterizer.h"
#include "servers/visual/visual_server_globals.h"

// Made for libraries, and theirs to remove. What is left over goes with the modules, when nobody looks for it any more.
static BinaryMutex trackers_lock;
// Holds each tracker from `add` until `take` claims it. A tracker that someone else gave to the
// server is never in here, which is how the remove functions tell the two apart.
static Set<ARVRPositionalTracker *> trackers;

// Takes the first entry anew on each turn, so no iterator is held across the erase. The pointer
// leaves the set before the tracker is deleted, and the set never holds one that is gone. The
// server is not told.
void free_native_trackers() {
	while (!trackers.empty()) {
		ARVRPositionalTracker *const tracker = trackers.front()->get();
		trackers.erase(tracker);
		memdelete(tracker);
	}
}

// Puts the twin's prefix and "arvr_" before the name, so callers pass the bare one:
// "add_controller" is reported as the prefix followed by "arvr_add_controller".
template <NativeTwin TWIN>
static void report(const char *p_function, const char *p_error, const char *p_message = "") {
	report_native(String(get_native_names(TWIN).symbol_prefix) + "arvr_" + p_function, p_error, p_message);
}

// `get_server` and `get_input` give null after a report.
template <NativeTwin TWIN>
static ARVRServer *get_server(const char *p_function) {
	ARVRServer *const arvr_server = ARVRServer::get_singleton();
	if (!arvr_server) {
		report<TWIN>(p_function, "Parameter \"arvr_server\" is null.");
	}
	return arvr_server;
}
template <NativeTwin TWIN>
static DeviceInput *get_input(const char *p_function) {
	DeviceInput *const input = DeviceInput::get_singleton();
	if (!input) {
		report<TWIN>(p_function, "Parameter \"input\" is null.");
	}
	return input;
}

// Null has two causes: there is no server, which `get_server` has reported by then, or the server
// gave no such tracker, about which nothing is said. Callers treat both alike and do nothing.
template <NativeTwin TWIN>
static ARVRPositionalTracker *find(const char *p_function, ARVRServer::TrackerType p_type, int p_id) {
	const ARVRServer *const arvr_server = get_server<TWIN>(p_function);
	return arvr_server ? arvr_server->find_by_type_and_id(p_type, p_id) : nullptr;
}

// Interfaces.

template <NativeTwin TWIN>
static bool is_version_supported(const quenra_arvr_interface *p_interface, const char *p_function, const char *p_condition) {
	// Records of an old layout begin with a function.
	if (p_interface && p_interface->version.major != 0 && p_interface->version.major <= 10) {
		// Majors 1 to 10 pass. A null record, a major of 0 and one of 11 all go on to the report.
		return true;
	}
	// The condition comes from the caller because its text names the caller's own parameter; only
	// the message is made here.
	const String message = vformat("%s ARVR interfaces build for Quenra 3.0 are not supported.", get_native_names(TWIN).native_class);
	report<TWIN>(p_function, p_condition, message.utf8().get_data());
	return false;
}

// Makes a new interface object of the twin's class, gives it the library's functions and hands it
// to the server. The version is checked first, since nothing else in the record can be relied on
// before its layout is known.
template <NativeTwin TWIN>
static void register_interface(const quenra_arvr_interface *p_interface) {
	if (!is_version_supported<TWIN>(p_interface, "register_interface",
				"Condition \"(p_interface->version.major == 0) || (p_interface->version.major > 10)\" is true.")) {
		return;
	}
	ARVRServer *const arvr_server = get_server<TWIN>("register_interface");
	// The class is looked up by name, "ARVRInterface" followed by the twin's own word. The
	// reference keeps the new object alive during this function; if the server is missing, it is
	// let go again at the end.
	const Ref<Reference> reference(
			Object::cast_to<Reference>(ClassDB::instance(String("ARVRInterface") + get_native_names(TWIN).native_class)));
	ARVRInterfaceNative *const interface = ARVRInterfaceNative::of(reference.ptr(), TWIN);
	if (arvr_server && interface) {
		// The functions go in before the server gets the object, so that whoever hears of the new
		// interface finds it ready for calls.
		interface->set_interface(p_interface);
		arvr_server->add_interface(interface);
	}
}

// Gives the functions to an interface object that exists already, where `register_interface` makes
// one. An object of another class or a record of an unsupported version leaves everything as it
// was.
template <NativeTwin TWIN>
static void set_interface(Object *p_object, const quenra_arvr_interface *p_interface) {
	// The twins differ here just in the parameter name that their reports quote; the work is the
	// same.
	constexpr bool is_zbnative = TWIN == NativeTwin::ZBNATIVE;
	ARVRInterfaceNative *const interface = ARVRInterfaceNative::of(p_object, TWIN);
	if (!interface) {
		report<TWIN>("set_interface", is_zbnative ? "Condition \"!p_zbn_interface\" is true." : "Condition \"!p_qnr_interface\" is true.",
				"The object is of another class. Nothing was changed.");
		return;
	}
	if (is_version_supported<TWIN>(p_interface, "set_interface",
				is_zbnative ? "Condition \"(p_zbn_interface->version.major == 0) || (p_zbn_interface->version.major > 10)\" is true."
							: "Condition \"(p_qnr_interface->version.major == 0) || (p_qnr_interface->version.major > 10)\" is true.")) {
		interface->set_interface(p_interface);
	}
}

// To be called while the device is given its pictures, on the thread that draws.
template <NativeTwin TWIN>
static void blit(int p_eye, const RID &p_render_target, const Rect2 &p_screen_rect) {
	FAIL_NULL(VSG::rasterizer);
	// The window shows what the left eye sees already.
	if (TWIN == NativeTwin::ZBNATIVE && VSG::scene_render->get_current_eye() != ARVRInterface::EYE_MONO) {
		// With two eyes drawn, this twin's copy is left out. The other twin goes on whatever the
		// current eye is.
		return;
	}
	Rect2 rect = p_screen_rect;
	// Each of the two eyes gets half of the rectangle, side by side. From x 0 and a width of 1920,
	// the left eye gets 0 to 960 and the right eye 960 to 1920. Any other value of the eye fills
	// the whole rectangle.
	if (p_eye == ARVRInterface::EYE_LEFT || p_eye == ARVRInterface::EYE_RIGHT) {
		rect.size.x /= 2;
		// The width is halved by now, so adding it moves the right eye by exactly one half.
		// Swapping these two lines would push it out of the rectangle.
		rect.position.x += p_eye == ARVRInterface::EYE_RIGHT ? rect.size.x : 0;
	}
	// The empty RID lets go of the current render target before its picture is copied to the
	// screen.
	VSG::rasterizer->set_current_render_target(RID());
	VSG::rasterizer->blit_render_target_to_screen(p_render_target, rect, 0);
}

// Goes in two steps: the storage gives the texture of the render target, and the visual server
// gives the number of that texture. The result is 0 without a storage.
static uint32_t get_texture_id(const RID &p_render_target) {
	FAIL_NULL_V(VSG::storage, 0);
	return VisualServer::get_singleton()->texture_get_texid(VSG::storage->render_target_get_texture(p_render_target));
}

// Here the storage gives the number directly, without a texture RID in between. As above, 0 stands
// for a missing storage.
static uint32_t get_depth_texture_id(const RID &p_render_target) {
	FAIL_NULL_V(VSG::storage, 0);
	return VSG::storage->render_target_get_depth_texture_id(p_render_target);
}

// Controllers and other trackers.

static ARVRPositionalTracker *make_tracker(
		const char *p_device_name, ARVRServer::TrackerType p_type, bool p_tracks_orientation, bool p_tracks_position) {
	// The caller owns the tracker until `add` puts it into the set; nothing else knows of it
	// before that.
	ARVRPositionalTracker *const tracker = memnew(ARVRPositionalTracker);
	tracker->_set_name(p_device_name);
	tracker->set_type(p_type);
	// A start value is written just for the parts that the device tracks. The other parts keep
	// what the constructor gave them.
	if (p_tracks_orientation) {
		tracker->_set_orientation(Basis());
	}
	if (p_tracks_position) {
		tracker->set_position(Vector3());
	}
	return tracker;
}

// Hands a finished tracker to the set and the server and gives back its id. Callers must have
// checked that there is a server, because it is used here without a test; `add_controller` and
// `add_tracker` do so before they make anything.
static int add(ARVRPositionalTracker *p_tracker) {
	{
		// The tracker must be in the set before the server announces it, or a listener that
		// removes it at once would find nothing to take. The lock ends with this block, because
		// that listener would come to `take`, which needs the same lock.
		const MutexLock lock(trackers_lock);
		trackers.insert(p_tracker);
	}
	// Who hears of it may remove it.
	const int id = p_tracker->get_tracker_id();
	ARVRServer::get_singleton()->add_tracker(p_tracker);
	return id;
}

// Null for one that isn't a library's.
template <NativeTwin TWIN>
static ARVRPositionalTracker *take(const char *p_function, ARVRServer::TrackerType p_type, int p_id) {
	// Found before the lock is held, so a report or the server's search never runs under it.
	ARVRPositionalTracker *const tracker = find<TWIN>(p_function, p_type, p_id);
	const MutexLock lock(trackers_lock);
	// The erase is the claim. Once a tracker is out of the set, a second call for it gets null,
	// and so it is deleted just once. The pointer is only compared here, not followed.
	return tracker && trackers.erase(tracker) ? tracker : nullptr;
}

// To be called only with what `take` gave, as it deletes the tracker. The server has to forget it
// first, or it would keep a pointer to freed memory.
static void remove(ARVRPositionalTracker *p_tracker) {
	ARVRServer::get_singleton()->remove_tracker(p_tracker);
	memdelete(p_tracker);
}

// Gives the id of the new tracker, or 0 when the server or the input is missing. Both are checked
// before anything is made, so an early return leaves nothing to clean up.
template <NativeTwin TWIN>
static int add_controller(const char *p_device_name, int p_hand, bool p_tracks_orientation, bool p_tracks_position) {
	// The input is asked for only when there is a server, so a call makes one report at most.
	const DeviceInput *const input = get_server<TWIN>("add_controller") ? get_input<TWIN>("add_controller") : nullptr;
	if (!input) {
		return 0;
	}
	ARVRPositionalTracker *const tracker =
			make_tracker(p_device_name, ARVRServer::TRACKER_CONTROLLER, p_tracks_orientation, p_tracks_position);
	// A number that is neither the left nor the right hand is passed over without a report, and
	// the cast never sees it.
	if (p_hand == ARVRPositionalTracker::TRACKER_LEFT_HAND || p_hand == ARVRPositionalTracker::TRACKER_RIGHT_HAND) {
		tracker->set_hand(ARVRPositionalTracker::TrackerHand(p_hand));
	}
	// -1 means that no joypad number is free. The controller is added all the same and can be
	// moved, but its buttons and axes do nothing.
	const int joy_id = input->get_unused_joy_id();
	if (joy_id != -1) {
		// Set before the connection is announced and before the server gets the tracker, so
		// listeners of either find the number in place.
		tracker->_set_joy_id(joy_id);
		Input::get_singleton()->joy_connection_changed(joy_id, true, p_device_name, "");
	}
	return add(tracker);
}

// Undoes `add_controller` in turn: claims the tracker, disconnects its joypad, then deletes it. An
// id that no library's controller has is passed over.
template <NativeTwin TWIN>
static void remove_controller(int p_id) {
	ARVRPositionalTracker *const tracker = take<TWIN>("remove_controller", ARVRServer::TRACKER_CONTROLLER, p_id);
	if (!tracker) {
		return;
	}
	// Read before it is cleared in the next step, since the number is still needed to disconnect
	// the joypad.
	const int joy_id = tracker->get_joy_id();
	tracker->_set_joy_id(-1);
	// A missing input only leaves out the disconnection. The tracker is claimed by now and must be
	// deleted in any case, or nobody would own it.
	if (joy_id != -1 && get_input<TWIN>("remove_controller")) {
		Input::get_singleton()->joy_connection_changed(joy_id, false, "", "");
	}
	remove(tracker);
}

// -1 for a controller that isn't there or has none.
template <NativeTwin TWIN>
static int find_joypad(const char *p_function, int p_id) {
	const ARVRPositionalTracker *const tracker = find<TWIN>(p_function, ARVRServer::TRACKER_CONTROLLER, p_id);
	return tracker ? tracker->get_joy_id() : -1;
}

// Works like `add_controller`, with a number from the input's own trackers in place of a joypad.
// It also gives the tracker's id, or 0 when the server or the input is missing.
template <NativeTwin TWIN>
static int add_tracker(const char *p_device_name, const char *p_device_kind, bool p_tracks_orientation, bool p_tracks_position) {
	DeviceInput *const input = get_server<TWIN>("add_tracker") ? get_input<TWIN>("add_tracker") : nullptr;
	if (!input) {
		return 0;
	}
	ARVRPositionalTracker *const tracker =
			make_tracker(p_device_name, ARVRServer::TRACKER_GENERIC, p_tracks_orientation, p_tracks_position);
	// The kind may be null here and then counts as an empty name.
	tracker->set_gen_tracker_by_name(p_device_kind ? p_device_kind : "");
	const int input_id = input->get_unused_tracker_id();
	// Without a free number the tracker is still added. Its poses are then stored but not passed
	// on to the input.
	if (input_id != -1) {
		tracker->set_gen_input_id(input_id);
		input->tracker_connection_changed(input_id, true, p_device_kind);
	}
	return add(tracker);
}

// The same steps as in `remove_controller`: claim, clear the number, disconnect, delete.
template <NativeTwin TWIN>
static void remove_tracker(int p_id) {
	ARVRPositionalTracker *const tracker = take<TWIN>("remove_tracker", ARVRServer::TRACKER_GENERIC, p_id);
	if (!tracker) {
		return;
	}
	const int input_id = tracker->get_gen_input_id();
	tracker->set_gen_input_id(-1);
	// The input is asked for only when there is a number to give back, so a tracker without one
	// makes no report about it.
	DeviceInput *const input = input_id != -1 ? get_input<TWIN>("remove_tracker") : nullptr;
	if (input) {
		input->tracker_connection_changed(input_id, false, "");
	}
	remove(tracker);
}

// What a library tells of a tracker; parts that it leaves out stay as they are.
struct Pose {
	// Callers fill this by position in braces, so the order of the fields matters. Three values
	// make a plain pose, six add the velocity, eight the press and ten the tracking type.
	Transform transform;
	// These two decide which half of the transform is used, and with it which of the two
	// velocities.
	bool tracks_orientation;
	bool tracks_position;
	bool has_velocity = false;
	Vector3 angular_velocity;
	Vector3 linear_velocity;
	bool has_press = false;
	// -1 goes on to the input when the library gives no press, although it is not stored in the
	// tracker then. The tracking type below works the same way.
	float press = -1;
	bool has_tracking_type = false;
	int tracking_type = -1;
};

// Writes into the tracker just what the pose carries. A velocity counts only along with its part:
// if the position isn't tracked, the linear velocity is dropped even when it was given.
static void store_pose(ARVRPositionalTracker *p_tracker, const Pose &p_pose) {
	if (p_pose.tracks_orientation) {
		p_tracker->_set_orientation(p_pose.transform.basis);
		if (p_pose.has_velocity) {
			p_tracker->_set_angular_velocity(p_pose.angular_velocity);
		}
	}
	if (p_pose.tracks_position) {
		p_tracker->_set_rw_position(p_pose.transform.origin);
		if (p_pose.has_velocity) {
			p_tracker->set_linear_velocity(p_pose.linear_velocity);
		}
	}
	// Neither the press nor the tracking type depends on what is tracked, so they are stored even
	// when both parts are left out.
	if (p_pose.has_press) {
		p_tracker->set_bracelet_press_val(p_pose.press);
	}
	if (p_pose.has_tracking_type) {
		p_tracker->set_tracking_type(p_pose.tracking_type);
	}
}

// Reports of a missing input name the step that needs it, which has no "arvr_" in its name.
static DeviceInput *get_input_for(const Pose &p_pose, NativeTwin p_twin) {
	DeviceInput *const input = DeviceInput::get_singleton();
	if (!input) {
		// Asked from the fullest pose down, because a pose with a press has a velocity as well.
		// The other way round, it would be reported as the velocity step.
		const char *step = p_pose.has_tracking_type ? "tracker_pose_with_velocity_with_press_with_type_update"
				: p_pose.has_press					? "tracker_pose_with_velocity_with_press_update"
				: p_pose.has_velocity				? "tracker_pose_with_velocity_update"
													: "tracker_pose_update";
		// Goes past `report`, which would add "arvr_". A plain pose is reported as
		// "tracker_pose_update" for one twin and as "qnr_tracker_pose_update" for the other.
		report_native(String(p_twin == NativeTwin::ZBNATIVE ? "" : "qnr_") + step, "Parameter \"input\" is null.", "");
	}
	return input;
}

// All four forms of the tracker's transform end here. The pose is stored in the tracker first and
// then sent on to the input, so it is kept even when the input is missing.
template <NativeTwin TWIN>
static void set_tracker_pose(const char *p_function, int p_id, const Pose &p_pose) {
	ARVRPositionalTracker *const tracker = find<TWIN>(p_function, ARVRServer::TRACKER_GENERIC, p_id);
	if (!tracker) {
		return;
	}
	store_pose(tracker, p_pose);
	DeviceInput *const input = get_input_for(p_pose, TWIN);
	if (input && tracker->get_gen_input_id() != -1) {
		// Orientation and position are read back from the tracker, so a part that was left out is
		// sent with its last value. A velocity that wasn't given is sent as zero, even if the
		// tracker still holds an older one. Press and type come straight from the pose.
		input->set_tracker_transform_with_velocity_with_press_with_tracktype(tracker->get_gen_input_id(), tracker->get_gen_tracker(),
				tracker->get_orientation(), tracker->get_position(), p_pose.has_velocity ? tracker->get_angular_velocity() : Vector3(),
				p_pose.has_velocity ? tracker->get_linear_velocity() : Vector3(), p_pose.press, p_pose.tracking_type);
	}
}

// The tables.

template <NativeTwin TWIN>
static void fill_interfaces(quenra_ext_arvr_api_1_1 &r_arvr, quenra_ext_arvr_api_1_2 &r_arvr_1_2) {
	r_arvr.quenra_arvr_register_interface = register_interface<TWIN>;
	// Without a server the scale is 1, which changes no size that is multiplied by it.
	r_arvr.quenra_arvr_get_worldscale = from([]() -> float {
		const ARVRServer *const arvr_server = get_server<TWIN>("get_worldscale");
		return arvr_server ? arvr_server->get_world_scale() : 1;
	});
	r_arvr.quenra_arvr_get_reference_frame = from([] {
		// Asks for the server directly, not through `get_server`, so a missing one gives the
		// identity without a report.
		const ARVRServer *const arvr_server = ARVRServer::get_singleton();
		return arvr_server ? arvr_server->get_reference_frame() : Transform();
	});
	r_arvr.quenra_arvr_blit = from(
			[](int p_eye, const RID &p_render_target, const Rect2 &p_screen_rect) { blit<TWIN>(p_eye, p_render_target, p_screen_rect); });
	r_arvr.quenra_arvr_get_texture_id = from([](const RID &p_render_target) { return get_texture_id(p_render_target); });
	// This entry and the one for the depth texture belong to the 1.2 table, the others to 1.1.
	r_arvr_1_2.quenra_arvr_set_interface =
			from([](Object *p_object, const quenra_arvr_interface *p_interface) { set_interface<TWIN>(p_object, p_interface); });
	r_arvr_1_2.quenra_arvr_get_depth_texture_id = from([](const RID &p_render_target) { return get_depth_texture_id(p_render_target); });
}

template <NativeTwin TWIN>
static void fill_controllers(quenra_ext_arvr_api_1_1 &r_arvr) {
	r_arvr.quenra_arvr_add_controller = add_controller<TWIN>;
	r_arvr.quenra_arvr_remove_controller = remove_controller<TWIN>;
	// Only stores the pose. Unlike that of other trackers, a controller's transform is not sent on
	// to the input from here.
	r_arvr.quenra_arvr_set_controller_transform =
			from([](int p_id, const Transform &p_transform, bool p_tracks_orientation, bool p_tracks_position) {
				if (auto *const tracker = find<TWIN>("set_controller_transform", ARVRServer::TRACKER_CONTROLLER, p_id)) {
					store_pose(tracker, { p_transform, p_tracks_orientation, p_tracks_position });
				}
			});
	r_arvr.quenra_arvr_set_controller_button = [](quenra_int p_id, quenra_int p_button, quenra_bool p_is_pressed) {
		const int joypad = find_joypad<TWIN>("set_controller_button", p_id);
		// The input is asked for only when there is a joypad, so a controller without one stays
		// silent.
		DeviceInput *const input = joypad != -1 ? get_input<TWIN>("set_controller_button") : nullptr;
		if (input) {
			input->joy_button(joypad, p_button, p_is_pressed);
		}
	};
	r_arvr.quenra_arvr_set_controller_axis = [](quenra_int p_id, quenra_int p_axis, quenra_real p_value, quenra_bool p_can_be_negative) {
		const int joypad = find_joypad<TWIN>("set_controller_axis", p_id);
		DeviceInput *const input = joypad != -1 ? get_input<TWIN>("set_controller_axis") : nullptr;
		if (input) {
			// The first number is the lowest value that the axis can have: -1 for a stick that
			// goes both ways, 0 for a trigger that is only pressed.
			input->joy_axis(joypad, p_axis, { p_can_be_negative ? -1 : 0, p_value });
		}
	};
	r_arvr.quenra_arvr_get_controller_rumble = [](quenra_int p_id) -> quenra_real {
		const ARVRPositionalTracker *const tracker = find<TWIN>("get_controller_rumble", ARVRServer::TRACKER_CONTROLLER, p_id);
		return tracker ? tracker->get_rumble() : 0;
	};
}

template <NativeTwin TWIN>
static void fill_trackers(quenra_ext_arvr_api_1_1 &r_arvr) {
	r_arvr.quenra_arvr_add_tracker = add_tracker<TWIN>;
	r_arvr.quenra_arvr_remove_tracker = remove_tracker<TWIN>;
	r_arvr.quenra_arvr_set_tracker_transform =
			from([](int p_id, const Transform &p_transform, bool p_tracks_orientation, bool p_tracks_position) {
				set_tracker_pose<TWIN>("set_tracker_transform", p_id, { p_transform, p_tracks_orientation, p_tracks_position });
			});
	r_arvr.quenra_arvr_set_tracker_transform_with_velocity = from([](int p_id, const Transform &p_transform, const Vector3 &p_angular,
																		  const Vector3 &p_linear, bool p_orientation, bool p_position) {
		// The angular velocity comes before the linear one, both in the table and in `Pose`. The
		// two have the same type, so a swap would compile without a word.
		set_tracker_pose<TWIN>(
				"set_tracker_transform_with_velocity", p_id, { p_transform, p_orientation, p_position, true, p_angular, p_linear });
	});
	r_arvr.quenra_arvr_set_tracker_transform_with_velocity_with_press =
			from([](int p_id, const Transform &p_transform, const Vector3 &p_angular, const Vector3 &p_linear, bool p_orientation,
						 bool p_position, float p_press) {
				set_tracker_pose<TWIN>("set_tracker_transform_with_velocity_with_press", p_id,
						{ p_transform, p_orientation, p_position, true, p_angular, p_linear, true, p_press });
			});
	r_arvr.quenra_arvr_set_tracker_transform_with_velocity_with_press_with_tracktype =
			from([](int p_id, const Transform &p_transform, const Vector3 &p_angular, const Vector3 &p_linear, bool p_orientation,
						 bool p_position, float p_press, int p_tracking_type) {
				set_tracker_pose<TWIN>("set_tracker_transform_with_velocity_with_press_with_tracktype", p_id,
						{ p_transform, p_orientation, p_position, true, p_angular, p_linear, true, p_press, true, p_tracking_type });
			});
}

template <NativeTwin TWIN>
static void fill(NativeInterface &r_interface) {
	fill_interfaces<TWIN>(r_interface.arvr, r_interface.arvr_1_2);
	fill_controllers<TWIN>(r_interface.arvr);
	fill_trackers<TWIN>(r_interface.arvr);
}

// The twin is known only when this runs, while the functions above need it as a template argument.
// The macro goes from one to the other, so each twin gets a table of its own functions.
void fill_arvr(NativeInterface &r_interface, NativeTwin p_twin) { FILL_FOR_TWIN(fill, r_interface, p_twin); }
