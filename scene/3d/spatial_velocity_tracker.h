// How fast something moves, by the last few positions that its owner reports: what the pitch of passing sounds depends on.
//
// The owner reports once a frame, or once a physics step when the tracker follows these. Positions older than a fifth of a second don't
// count.
#pragma once

#include "core/math/vector3.h"
#include "core/object/reference.h"

class SpatialVelocityTracker : public Reference {
	OBJECT_CLASS(SpatialVelocityTracker, Reference);

	struct Sample {
		// The number of a physics step, or microseconds.
		uint64_t stamp = 0;
		Vector3 position;
	};
	static constexpr int MAX_SAMPLES = 4;

	bool physics_step = false;
	// The newest first.
	Sample samples[MAX_SAMPLES];
	int sample_count = 0;

	uint64_t _get_now() const;
	float _get_seconds(uint64_t p_stamps) const;

protected:
	static void _bind_methods();

public:
	// Samples taken by the other clock stay until the next `reset`.
	void set_track_physics_step(bool p_enable) { physics_step = p_enable; }
	bool is_tracking_physics_step() const { return physics_step; }

	void update_position(const Vector3 &p_position);
	void reset(const Vector3 &p_position);
	// Units a second.
	Vector3 get_tracked_linear_velocity() const;
};
