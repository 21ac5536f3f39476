// A region of the plane. It tells what comes and goes, changes the forces on the bodies inside, and can send the sounds that are made
// there to a bus of its own.
#pragma once

#include "scene/2d/physics/collision_object_2d.h"
#include "scene/physics/area_node.h"
#include "scene/physics/overlap_monitor.h"

class Area2D : public AreaNode<CollisionObject2D, Physics2DServer, Vector2> {
	OBJECT_CLASS(Area2D, CollisionObject2D);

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
	StringName audio_bus;
	OverlapMonitor overlaps{ this, { true, true }, { true, true } };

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
	Area2D() : AreaNode(Vector2(0, 1), 98, 1) {}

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
	void set_audio_bus_name(const StringName &p_name) { audio_bus = p_name; }
	StringName get_audio_bus_name() const;
};
