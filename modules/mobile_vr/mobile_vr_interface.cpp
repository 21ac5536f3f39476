/*
 * Turns the phone's sensor readings into a head orientation, and gives each eye its camera,
 * projection and lens-bent half of the window. `process()` blends the sensors into `head_basis`,
 * which `get_transform_for_eye()` then puts between the camera and the eye; `commit_for_eye()`
 * draws the finished picture. These methods share the state under `interface_mutex`.
 * `initialize()` has to come first: until then no sensor is read and the camera's transform is
 * passed through unchanged.
 */
#include "modules/mobile_vr/mobile_vr_interface.h"

#include "core/engine/os.h"
#include "core/input/input.h"
#include "core/object/class_db.h"
#include "servers/arvr/arvr_server.h"
#include "servers/visual/rasterizer/rasterizer.h"
#include "servers/visual/visual_server_globals.h"

MobileVRInterface::~MobileVRInterface() { uninitialize(); }

bool MobileVRInterface::initialize() {
	ARVRServer *arvr_server = ARVRServer::get_singleton();
	FAIL_NULL_V(arvr_server, false);
	// A second call succeeds without resetting the head.
	if (initialized) {
		return true;
	}
	{
		// The block ends the lock before the server is called.
		const MutexLock lock(interface_mutex);
		head_basis = Basis();
		gyro_seen = false;
		// Makes the next step take the sensors' values as they are, not blended with those of an
		// earlier session.
		first_sample = true;
		// The first step measures its time from here, not from zero or an earlier session.
		last_step_usec = OS::get_singleton()->get_ticks_usec();
	}
	initialized = true;
	arvr_server->set_primary_interface(this);
	return true;
}

void MobileVRInterface::uninitialize() {
	// The destructor calls this too, so a call after an explicit one has to do nothing.
	if (!initialized) {
		return;
	}
	if (ARVRServer *arvr_server = ARVRServer::get_singleton()) {
		arvr_server->clear_primary_interface_if(this);
	}
	initialized = false;
}

Size2 MobileVRInterface::get_render_targetsize() {
	const MutexLock lock(interface_mutex);
	// Each eye has half the width and the full height: a window of 1920 x 1080 with an oversample
	// of 1.5 gives 1440 x 1620.
	return OS::get_singleton()->get_window_size() * Size2(0.5, 1) * oversample;
}

Transform MobileVRInterface::get_transform_for_eye(Eyes p_eye, const Transform &p_cam_transform) {
	const MutexLock lock(interface_mutex);
	const ARVRServer *arvr_server = ARVRServer::get_singleton();
	FAIL_NULL_V(arvr_server, Transform());
	if (!initialized) {
		return p_cam_transform;
	}
	const real_t world_scale = arvr_server->get_world_scale();
	const int side = p_eye == EYE_LEFT ? -1 : p_eye == EYE_RIGHT ? 1 : 0;
	// Half the distance between the eyes, from centimetres to metres: an `iod` of 6 moves each eye
	// 0.03 to its side at a world scale of 1. Mono stays in the middle.
	const Transform eye(Basis(), Vector3(side * iod * 0.01 * 0.5 * world_scale, 0, 0));
	const Transform head(head_basis, Vector3(0, eye_height * world_scale, 0));
	// Works from right to left: the eye's offset turns with the head, is raised to eye height, and
	// only then goes through the reference frame and the camera.
	return p_cam_transform * arvr_server->get_reference_frame() * head * eye;
}

CameraMatrix MobileVRInterface::get_projection_for_eye(Eyes p_eye, real_t p_aspect, real_t p_z_near, real_t p_z_far) {
	const MutexLock lock(interface_mutex);
	CameraMatrix projection;
	if (p_eye == EYE_MONO) {
		projection.set_perspective(60, p_aspect, p_z_near, p_z_far);
	} else {
		// Uses the same `iod`, `display_width` and `oversample` as `commit_for_eye()`; the two
		// have to agree, or the picture's middle misses the lens.
		projection.set_for_hmd(p_eye == EYE_LEFT ? 1 : 2, p_aspect, iod, display_width, display_to_lens, oversample, p_z_near, p_z_far);
	}
	return projection;
}

void MobileVRInterface::commit_for_eye(Eyes p_eye, const RID &p_render_target, const Rect2 &p_screen_rect) {
	const MutexLock lock(interface_mutex);
	FAIL_IF(!p_render_target.is_valid());
	FAIL_IF(p_screen_rect == Rect2());
	Rect2 half = p_screen_rect;
	half.size.width *= 0.5;
	// Between the lens and the middle of its half, which reaches from -1 to 1.
	Vector2 eye_center;
	if (p_eye != EYE_MONO) {
		// With a display of 14.5 and an `iod` of 6, the middle of the half is 3.625 from the
		// display's middle and the lens 3, so this gives 0.625 / 7.25, about 0.086. The right eye
		// gets the negative.
		eye_center.x = (display_width * 0.25 - iod * 0.5) / (display_width * 0.5);
	}
	if (p_eye == EYE_RIGHT) {
		half.position.x = half.size.width;
		eye_center.x = -eye_center.x;
	}
	VSG::rasterizer->set_current_render_target(RID());
	VSG::rasterizer->output_lens_distorted_to_screen(p_render_target, half, k1, k2, eye_center, oversample);
}

void MobileVRInterface::process() {
	const MutexLock lock(interface_mutex);
	if (initialized) {
		_fuse_sensors();
	}
}

// Drops what is finer than the step, then goes most of the way from the last sample.
static Vector3 smooth(const Vector3 &p_last, const Vector3 &p_sample, real_t p_steps, real_t p_inertia) {
	// Rounds towards minus infinity, also below zero: with 100 steps 9.567 becomes 9.56, and
	// -0.001 becomes -0.01.
	const Vector3 sample = (p_sample * p_steps).floor() / p_steps;
	// With an inertia of 0.2, a last value of 9.8 and a sample of 9.56 give 9.608.
	return sample + (p_last - sample) * p_inertia;
}

// Turns the phone so that its down is down, and its north north.
static Basis get_compass_basis(const Vector3 &p_down, const Vector3 &p_magnetometer) {
	const Vector3 up = -p_down.normalized();
	// The cross product drops the vertical part of the magnetic field, so its dip doesn't tilt the
	// result. Parallel vectors would give zero; the caller rules them out.
	const Vector3 east = up.cross(p_magnetometer.normalized()).normalized();
	const Vector3 north = up.cross(east).normalized();
	Basis basis;
	// These are rows, so each gives one room coordinate of a phone vector. For an up of (0, 1, 0)
	// and a magnetometer of (0, 0, -1), `east` is (-1, 0, 0) and `north` (0, 0, 1), which makes
	// the identity.
	basis.elements[0] = -east;
	basis.elements[1] = up;
	basis.elements[2] = north;
	return basis;
}

// The caller holds `interface_mutex`. The gyroscope gives the quick turns, gravity and compass
// pull the slow error back.
void MobileVRInterface::_fuse_sensors() {
	static constexpr real_t NOISE = 0.1;
	const Input *input = Input::get_singleton();
	const uint64_t now = OS::get_singleton()->get_ticks_usec();
	// In seconds; the exchange also starts the next interval.
	const real_t delta = (now - std::exchange(last_step_usec, now)) / 1000000.0;

	const bool is_first = std::exchange(first_sample, false);
	const Vector3 accelerometer = input->get_accelerometer();
	const Vector3 magnetometer = input->get_magnetometer();
	smoothed_accel = is_first ? accelerometer : smooth(smoothed_accel, accelerometer, 100, 0.2);
	smoothed_mag = is_first ? magnetometer : smooth(smoothed_mag, magnetometer, 1000, 0.3);

	// Without a sensor for gravity of its own, most of the acceleration is gravity.
	const Vector3 gravity = input->get_gravity();
	const Vector3 down = gravity.length() >= NOISE ? gravity : smoothed_accel;
	const bool has_gravity = down.length() >= NOISE;

	const Vector3 gyroscope = input->get_gyroscope();
	// Stays set once the phone has turned, so a phone at rest doesn't fall back to the compass.
	gyro_seen |= gyroscope.length() > NOISE;
	if (gyro_seen) {
		Basis turn;
		for (int axis = 0; axis < 3; ++axis) {
			// The head's axes are given in room coordinates, hence `turn` is multiplied from the
			// left below. A rate of 0.5 over 0.02 s turns by 0.01 radians.
			turn.rotate(head_basis.get_axis(axis), gyroscope[axis] * delta);
		}
		head_basis = turn * head_basis;
		tracking_status = ARVR_NORMAL_TRACKING;
	}

	// A compass that points up or down says nothing.
	const bool has_compass = smoothed_mag.length() > NOISE && down.cross(smoothed_mag).length() > CMP_EPSILON;
	if (has_gravity && has_compass && !gyro_seen) {
		// Goes a tenth of the remaining angle per call, whatever `delta` is: 50 degrees off become
		// 45, then 40.5.
		head_basis = Basis(head_basis.get_quat().slerp(get_compass_basis(down, smoothed_mag).get_quat(), 0.1));
		tracking_status = ARVR_NORMAL_TRACKING;
	} else if (has_gravity) {
		const Vector3 real_down(0, -1, 0);
		const Vector3 felt_down = head_basis.xform(down.normalized());
		const real_t cosine = felt_down.dot(real_down);
		// Always horizontal, as `real_down` is vertical, so this corrects the tilt and leaves the
		// heading alone.
		const Vector3 axis = felt_down.cross(real_down);
		// Rounding can push the cosine out of the range of `acos`, and with parallel vectors there
		// is no axis to turn about. Otherwise a step of 0.02 s corrects a fifth of the angle, and
		// one of 0.1 s or more all of it.
		if (cosine > -1 && cosine < 1 && axis != Vector3()) {
			// However long the pause was, the head turns no further than until both agree.
			head_basis = Basis(axis.normalized(), Math::acos(cosine) * MIN(delta * 10, real_t(1))) * head_basis;
		}
	}
	// Repeated products gather rounding errors, and `get_quat()` needs a pure rotation.
	head_basis.orthonormalize();
}

void MobileVRInterface::_bind_methods() {
	ClassDB::bind_method({ "set_eye_height", "eye_height" }, &MobileVRInterface::set_eye_height);
	ClassDB::bind_method({ "get_eye_height" }, &MobileVRInterface::get_eye_height);
	ClassDB::bind_method({ "set_iod", "iod" }, &MobileVRInterface::set_iod);
	ClassDB::bind_method({ "get_iod" }, &MobileVRInterface::get_iod);
	ClassDB::bind_method({ "set_display_width", "display_width" }, &MobileVRInterface::set_display_width);
	ClassDB::bind_method({ "get_display_width" }, &MobileVRInterface::get_display_width);
	ClassDB::bind_method({ "set_display_to_lens", "display_to_lens" }, &MobileVRInterface::set_display_to_lens);
	ClassDB::bind_method({ "get_display_to_lens" }, &MobileVRInterface::get_display_to_lens);
	ClassDB::bind_method({ "set_oversample", "oversample" }, &MobileVRInterface::set_oversample);
	ClassDB::bind_method({ "get_oversample" }, &MobileVRInterface::get_oversample);
	ClassDB::bind_method({ "set_k1", "k" }, &MobileVRInterface::set_k1);
	ClassDB::bind_method({ "get_k1" }, &MobileVRInterface::get_k1);
	ClassDB::bind_method({ "set_k2", "k" }, &MobileVRInterface::set_k2);
	ClassDB::bind_method({ "get_k2" }, &MobileVRInterface::get_k2);

	static constexpr std::pair<const char *, const char *> PROPERTIES[] = {
		{ "eye_height", "0.0,3.0,0.1" },
		{ "iod", "4.0,10.0,0.1" },
		{ "display_width", "5.0,25.0,0.1" },
		{ "display_to_lens", "5.0,25.0,0.1" },
		{ "oversample", "1.0,2.0,0.1" },
		{ "k1", "0.1,10.0,0.0001" },
		{ "k2", "0.1,10.0,0.0001" },
	};
	for (const auto &[name, range] : PROPERTIES) {
		// The accessors are found by name, so "iod" needs `set_iod` and `get_iod` bound above.
		BIND_PROPERTY(PropertyInfo(Variant::REAL, name, PROPERTY_HINT_RANGE, range), String("set_") + name, String("get_") + name);
	}
}
