// Lets nodes that are near each other talk without knowing each other. Space is a grid of cells; each of these nodes joins a group of the
// tree for every cell around it, so that near ones share some:
//
//	near|3|0|-1       the name of the group of cell (3, 0, -1)
//
// A broadcast goes to all of the sender's groups, and arrives once for each group that sender and receiver share.
#pragma once

#include "core/containers/map.h"
#include "scene/3d/spatial.h"

class ProximityGroup : public Spatial {
	OBJECT_CLASS(ProximityGroup, Spatial);

public:
	// What a broadcast does where it arrives: call the parent, or emit a signal.
	enum DispatchMode : int {
		MODE_PROXY,
		MODE_SIGNAL,
	};

private:
	// With the update that last found the node near the cell.
	Map<StringName, uint32_t> joined_groups;
	String group_name;
	DispatchMode dispatch_mode = MODE_PROXY;
	// In cells.
	Vector3 grid_radius{ 1, 1, 1 };
	float cell_size = 1;
	uint32_t update_stamp = 0;

	void _update_groups();
	// Goes on with the axis `p_depth`.
	void _add_cell_groups(const int (&p_cell)[3], const String &p_base, int p_depth);
	void _join_group(const StringName &p_name);
	void _drop_stale_groups();
	void _proximity_group_broadcast(const String &p_method, const Variant &p_parameters);

protected:
	static void _bind_methods();
	void _notification(int p_what);

public:
	ProximityGroup() { set_notify_transform(true); }

	// Settings count from the node's next move on.
	void set_group_name(const String &p_name) { group_name = p_name; }
	String get_group_name() const { return group_name; }
	void set_grid_radius(const Vector3 &p_radius) { grid_radius = p_radius; }
	Vector3 get_grid_radius() const { return grid_radius; }

	void set_dispatch_mode(DispatchMode p_mode) { dispatch_mode = p_mode; }
	DispatchMode get_dispatch_mode() const { return dispatch_mode; }
	// Whether it has joined the group for a cell around it.
	bool is_near(const StringName &p_group) const { return joined_groups.has(p_group); }
	// Arrives when the message queue is flushed.
	void broadcast(const String &p_method, const Variant &p_parameters);
};
