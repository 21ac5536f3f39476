// A region of space. It tells what comes and goes, changes the forces on the bodies inside, and can send the sounds that are made
// there to a bus of its own, and to one that gives them reverb.
#pragma once

#include "scene/3d/physics/collision_object.h"
#include "scene/physics/area_node.h"
#include "scene/physics/overlap_monitor.h"

class Area : public AreaNode<CollisionObject, PhysicsServer, Vector3> {
	OBJECT_CLASS(Area, CollisionObject);

public:
	// How the area's forces combine with those of the space and of other areas.
	enum SpaceOverride : int {
		SPACE_OVERRIDE_DISABLED,
		SPACE_OVERRIDE_COMBINE,
		SPACE_OVERRIDE_COMBINE_REPLACE,
		SPACE_OVERRIDE_REPLACE,
		SPACE_OVERRIDE_REPLACE_COMBINE,
	};

private:
	SpaceOverride space_override = SPACE_OVERRIDE_DISABLED;
	bool audio_bus_override = false;
	StringName audio_bus = "Master";
	bool use_reverb_bus = false;
	StringName reverb_bus = "Master";
	float reverb_amount = 0;
	float reverb_uniformity = 0;
	OverlapMonitor overlaps{ this, { false, false }, { false, true } };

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
	Area() : AreaNode(Vector3(0, -1, 0), 9.8f, 0.1f) {}

	void set_space_override_mode(SpaceOverride p_mode);
	SpaceOverride get_space_override_mode() const { return space_override; }

	void set_monitoring(bool p_enable);
	void set_monitorable(bool p_enable);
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
