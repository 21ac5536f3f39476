// Where drivers report that read joypads, or follow heads and hands. The object behind `Input` takes it all in, from any thread.
#pragma once

#include "core/math/basis.h"

class DeviceInput {
	static inline DeviceInput *singleton = nullptr;

public:
	struct JoyAxisReading {
		// 0 for an axis that only goes one way, like a trigger; its value is from 0 to 1, that of others from -1.
		int min = -1;
		float value = 0;
	};

	static DeviceInput *get_singleton() { return singleton; }

	DeviceInput() { singleton = this; }
	virtual ~DeviceInput() {
		if (singleton == this) {
			singleton = nullptr;
		}
	}
	DeviceInput(const DeviceInput &) = delete;
	DeviceInput &operator=(const DeviceInput &) = delete;

	// Joypads: everything in the pad's own numbers, as often as one likes. They are made known with `Input::joy_connection_changed`.
	// -1 when all are taken.
	virtual int get_unused_joy_id() const = 0;
	virtual void joy_button(int p_device, int p_button, bool p_pressed) = 0;
	virtual void joy_axis(int p_device, int p_axis, const JoyAxisReading &p_reading) = 0;

	// Trackers. Their ids have nothing to do with those of joypads. A new pose is an event.
	virtual int get_unused_tracker_id() const = 0;
	virtual void tracker_connection_changed(int p_id, bool p_connected, const String &p_name) = 0;
	// -1 for a pressure or a kind of tracking that the device doesn't tell.
	virtual void set_tracker_transform_with_velocity_with_press_with_tracktype(int p_id, int p_kind, const Basis &p_basis,
			const Vector3 &p_origin, const Vector3 &p_angular_velocity, const Vector3 &p_linear_velocity, float p_press_value,
			int p_tracking_type) = 0;
};
