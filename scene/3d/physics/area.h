// A region of space. It tells what comes and goes, changes the forces on the bodies inside, and can send the sounds that are made
// there to a bus of its own, and to one that gives them reverb.
#pragma once

#include "scene/3d/physics/collision_object.h"
#include "scene/physics/overlap_monitor.h"

class Area : public CollisionObject {
	OBJECT_CLASS(Area, CollisionObject);

public:
	// How its forces combine with those of the space and of other areas.
	enum SpaceOverride : int {
		SPACE_OVERRIDE_DISABLED,
		SPACE_OVERRIDE_COMBINE,
		SPACE_OVERRIDE_COMBINE_REPLACE,
		SPACE_OVERRIDE_REPLACE,
		SPACE_OVERRIDE_REPLACE_COMBINE,
	};

private:
	SpaceOverride space_override = SPACE_OVERRIDE_DISABLED;
	Vector3 gravity_vec = Vector3(0, -1, 0);
	float gravity = 9.8f;
	bool gravity_is_point = false;
	float gravity_distance_scale = 0;
	float linear_damp = 0.1f;
	float angular_damp = 0.1f;
	int priority = 0;
	uint32_t collision_mask = 1;
	uint32_t collision_layer = 1;
	bool monitoring = true;
	bool monitorable = true;
	bool audio_bus_override = false;
	StringName audio_bus = "Master";
	bool use_reverb_bus = false;
	StringName reverb_bus = "Master";
	float reverb_amount = 0;
	float reverb_uniformity = 0;
	OverlapMonitor overlaps{ this, { false, false }, { false, true } };

	void _update_monitor_callbacks();
	// The server's reports.
	void _body_inout(int p_status, const RID &p_body, ObjectID p_instance, int p_body_shape, int p_area_shape);
	void _area_inout(int p_status, const RID &p_area, ObjectID p_instance, int p_area_shape, int p_self_shape);
	void _body_enter_tree(ObjectID p_id) { overlaps.follow_body(p_id, true); }
	void _body_exit_tree(ObjectID p_id) { overlaps.follow_body(p_id, false); }
	void _area_enter_tree(ObjectID p_id) { overlaps.follow_area(p_id, true); }
	void _area_exit_tree(ObjectID p_id) { overlaps.follow_area(p_id, false); }

protected:
	static void _bind_methods();
	void _notification(int p_what);
	void validate_property_info(PropertyInfo &r_property) const override;

public:
	Area();

	void set_space_override_mode(SpaceOverride p_mode);
	SpaceOverride get_space_override_mode() const { return space_override; }
	// The vector is then where things are drawn to, in the area's own space.
	void set_gravity_is_point(bool p_enabled);
	bool is_gravity_a_point() const { return gravity_is_point; }
	void set_gravity_distance_scale(float p_scale);
	float get_gravity_distance_scale() const { return gravity_distance_scale; }
	void set_gravity_vector(const Vector3 &p_vec);
	Vector3 get_gravity_vector() const { return gravity_vec; }
	void set_gravity(float p_gravity);
	float get_gravity() const { return gravity; }
	void set_linear_damp(float p_linear_damp);
	float get_linear_damp() const { return linear_damp; }
	void set_angular_damp(float p_angular_damp);
	float get_angular_damp() const { return angular_damp; }
	// The node keeps whole numbers.
	void set_priority(float p_priority);
	float get_priority() const { return priority; }

	void set_collision_mask(uint32_t p_mask);
	uint32_t get_collision_mask() const { return collision_mask; }
	void set_collision_layer(uint32_t p_layer);
	uint32_t get_collision_layer() const { return collision_layer; }
	void set_collision_mask_bit(int p_bit, bool p_value);
	bool get_collision_mask_bit(int p_bit) const;
	void set_collision_layer_bit(int p_bit, bool p_value);
	bool get_collision_layer_bit(int p_bit) const;

	// Whether it tells what comes and goes. Neither of these two can be switched by a handler of that.
	void set_monitoring(bool p_enable);
	bool is_monitoring() const { return monitoring; }
	// Whether other areas tell of this one.
	void set_monitorable(bool p_enable);
	bool is_monitorable() const { return monitorable; }
	Array get_overlapping_bodies() const;
	Array get_overlapping_areas() const;
	bool overlaps_body(Node *p_body) const;
	bool overlaps_area(Node *p_area) const;

	void set_audio_bus_override(bool p_enable) { audio_bus_override = p_enable; }
	bool is_overriding_audio_bus() const { return audio_bus_override; }
	// An unknown bus is the first one.
	void set_audio_bus(const StringName &p_audio_bus) { audio_bus = p_audio_bus; }
	StringName get_audio_bus() const;
	void set_use_reverb_bus(bool p_enable) { use_reverb_bus = p_enable; }
	bool is_using_reverb_bus() const { return use_reverb_bus; }
	void set_reverb_bus(const StringName &p_audio_bus) { reverb_bus = p_audio_bus; }
	StringName get_reverb_bus() const;
	// Both from 0 to 1.
	void set_reverb_amount(float p_amount) { reverb_amount = p_amount; }
	float get_reverb_amount() const { return reverb_amount; }
	void set_reverb_uniformity(float p_reverb_uniformity) { reverb_uniformity = p_reverb_uniformity; }
	float get_reverb_uniformity() const { return reverb_uniformity; }
};
