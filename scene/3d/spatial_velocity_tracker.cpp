/*
 * Estimates a velocity from a short history of stamped positions, newest first. Updates and
 * queries read the same clock, either physics steps or microsecond ticks, and stamps become
 * seconds only when a velocity is asked for.
 */
#include "scene/3d/spatial_velocity_tracker.h"

#include "core/engine/engine.h"
#include "core/object/class_db.h"

uint64_t SpatialVelocityTracker::_get_now() const {
	const Engine *engine = Engine::get_singleton();
	return physics_step ? engine->get_physics_frames() : engine->get_frame_ticks();
}

float SpatialVelocityTracker::_get_seconds(uint64_t p_stamps) const {
	// At 60 steps a second, 3 steps give 0.05 s; so do 50000 microseconds.
	return physics_step ? float(p_stamps) / float(Engine::get_singleton()->get_iterations_per_second()) : float(double(p_stamps) / 1000000);
}

void SpatialVelocityTracker::update_position(const Vector3 &p_position) {
	const uint64_t now = _get_now();
	// A second report with the same stamp only replaces the newest position. A new sample would
	// add a step that takes no time.
	if (sample_count == 0 || samples[0].stamp != now) {
		sample_count = MIN(sample_count + 1, MAX_SAMPLES);
		// Shifts from the old end, so that no sample is overwritten before it is copied. With four
		// held, the oldest drops out.
		for (int i = sample_count - 1; i > 0; --i) {
			samples[i] = samples[i - 1];
		}
	}
	samples[0] = { now, p_position };
}

void SpatialVelocityTracker::reset(const Vector3 &p_position) {
	samples[0] = { _get_now(), p_position };
	sample_count = 1;
}

Vector3 SpatialVelocityTracker::get_tracked_linear_velocity() const {
	constexpr float MAX_AGE = 0.2f;
	// Time since the last report counts too, so the velocity falls to zero once reports stop.
	const float age = sample_count ? _get_seconds(_get_now() - samples[0].stamp) : 0;
	Vector3 distance;
	float time = 0;
	for (int i = 0; i < sample_count - 1; ++i) {
		const float step = _get_seconds(samples[i].stamp - samples[i + 1].stamp);
		// With reports 0.05 s apart and an age of 0.12, the first step reaches 0.17 and counts;
		// the second would reach 0.22 and ends the loop.
		if (age + time + step > MAX_AGE) {
			break;
		}
		distance += samples[i].position - samples[i + 1].position;
		time += step;
	}
	// No usable step leaves the time at 0, which mustn't be divided by.
	return time != 0 ? distance / time : Vector3();
}

void SpatialVelocityTracker::_bind_methods() {
	ClassDB::bind_method({ "set_track_physics_step", "enable" }, &SpatialVelocityTracker::set_track_physics_step);
	ClassDB::bind_method({ "is_tracking_physics_step" }, &SpatialVelocityTracker::is_tracking_physics_step);
	ClassDB::bind_method({ "update_position", "position" }, &SpatialVelocityTracker::update_position);
	ClassDB::bind_method({ "get_tracked_linear_velocity" }, &SpatialVelocityTracker::get_tracked_linear_velocity);
	ClassDB::bind_method({ "reset", "position" }, &SpatialVelocityTracker::reset);

	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "track_physics_step"), "set_track_physics_step", "is_tracking_physics_step");
}
