// A region of the plane. It can send the sounds that are made inside it to a bus of its own.
#pragma once

#include "scene/2d/physics/collision_object_2d.h"

class Area2D : public CollisionObject2D {
	OBJECT_CLASS(Area2D, CollisionObject2D);

	uint32_t collision_layer = 1;
	uint32_t collision_mask = 1;
	bool audio_bus_override = false;
	StringName audio_bus;

protected:
	static void _bind_methods();
	void validate_property_info(PropertyInfo &r_property) const override;

public:
	Area2D();

	void set_collision_layer(uint32_t p_layer);
	uint32_t get_collision_layer() const { return collision_layer; }
	void set_collision_mask(uint32_t p_mask);
	uint32_t get_collision_mask() const { return collision_mask; }

	void set_audio_bus_override(bool p_enable) { audio_bus_override = p_enable; }
	bool is_overriding_audio_bus() const { return audio_bus_override; }
	// An unknown bus is the first one.
	void set_audio_bus_name(const StringName &p_name) { audio_bus = p_name; }
	StringName get_audio_bus_name() const;
};
