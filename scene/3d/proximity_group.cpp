/*
 * Keeps a node in tree groups for the grid cells around it and sends messages through them. A move
 * leads to _update_groups, which raises update_stamp, joins or re-stamps the group of each cell in
 * reach, and then drops the groups with another stamp. The stamp has to rise first, or cells left
 * behind would still look current. Broadcasts go through the message queue and come in at
 * _proximity_group_broadcast on the receivers.
 */
#include "scene/3d/proximity_group.h"

#include "core/object/call_up_to_null.h"
#include "core/object/class_db.h"
#include "core/object/message_queue.h"
#include "scene/tree/scene_tree.h"

// Towards zero. Places beyond all cells are in the last one.
static int to_cell(double p_value) {
	// Far enough below the largest int that a loop which includes this cell can still count one
	// past it.
	constexpr double LIMIT = 1 << 30;
	return p_value > -LIMIT ? int(MIN(p_value, LIMIT)) : int(-LIMIT);
}

// One group for each: more would stand still for seconds at every step.
static constexpr double MAX_CELLS = 1 << 20;

void ProximityGroup::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_TRANSFORM_CHANGED: _update_groups(); break;
		case NOTIFICATION_EXIT_TREE:
			// No group carries the new stamp yet, so all of them are dropped.
			++update_stamp;
			_drop_stale_groups();
			break;
	}
}

void ProximityGroup::_update_groups() {
	if (grid_radius == Vector3()) {
		return;
	}
	double cell_count = 1;
	for (int axis = 0; axis < 3; ++axis) {
		cell_count *= 1 + 2 * MAX(0.0, double(grid_radius[axis]));
	}
	// Comes before the stamp is raised, so a refused radius leaves the groups as they are. A
	// radius of 50 on all axes gives 101 * 101 * 101 = 1030301 cells and passes; 51 gives 1092727
	// and fails.
	FAIL_IF(!(cell_count <= MAX_CELLS), "The grid radius of a proximity group reaches too many cells.");
	++update_stamp;
	const Vector3 place = get_global_transform().origin / cell_size;
	int cell[3];
	for (int axis = 0; axis < 3; ++axis) {
		// Rounds to the nearest cell, since to_cell cuts off the fraction: 2.6 becomes 3.1 and
		// then 3, -2.6 becomes -3.
		cell[axis] = to_cell(place[axis] + (place[axis] > 0 ? 0.5 : -0.5));
	}
	_add_cell_groups(cell, group_name, 0);
	_drop_stale_groups();
}

void ProximityGroup::_add_cell_groups(const int (&p_cell)[3], const String &p_base, int p_depth) {
	const auto add = [&](const String &p_name) {
		if (p_depth == 2) {
			_join_group(p_name);
		} else {
			_add_cell_groups(p_cell, p_name, p_depth + 1);
		}
	};
	const String base = p_base + "|";
	const float radius = grid_radius[p_depth];
	if (radius == 0) {
		// Shared by all that don't care about this axis.
		add(base);
	}
	const int end = to_cell(radius + p_cell[p_depth]);
	// Runs once for a radius of 0 as well: in cell (3, 0, -1) without a radius on y, the node
	// joins near|3||-1 and also near|3|0|-1.
	for (int i = to_cell(p_cell[p_depth] - radius); i <= end; ++i) {
		add(base + itos(i));
	}
}

void ProximityGroup::_join_group(const StringName &p_name) {
	if (!joined_groups.has(p_name)) {
		add_to_group(p_name);
	}
	joined_groups[p_name] = update_stamp;
}

void ProximityGroup::_drop_stale_groups() {
	for (Map<StringName, uint32_t>::Element *group = joined_groups.front(); group;) {
		Map<StringName, uint32_t>::Element *next = group->next();
		if (group->value() != update_stamp) {
			// Other code may have taken the node out of the group already.
			if (is_in_group(group->key())) {
				remove_from_group(group->key());
			}
			joined_groups.erase(group);
		}
		group = next;
	}
}

void ProximityGroup::broadcast(const String &p_method, const Variant &p_parameters) {
	const Variant method = p_method;
	const Variant *args[] = { &method, &p_parameters };
	// The sender is in its own groups, so it gets the broadcast, too.
	for (const auto &[name, stamp] : joined_groups) {
		List<Node *> members;
		get_tree()->get_nodes_in_group(name, &members);
		for (const Node *member : members) {
			MessageQueue::get_singleton()->push_call(member->get_instance_id(), "_proximity_group_broadcast", args, 2);
		}
	}
}

void ProximityGroup::_proximity_group_broadcast(const String &p_method, const Variant &p_parameters) {
	const Variant method = p_method;
	const Variant *args[] = { &method, &p_parameters };
	if (dispatch_mode != MODE_PROXY) {
		emit_signal("broadcast", args, 2);
	} else if (Node *parent = get_parent()) {
		// Asked for only now, as the node may have left its parent since.
		Variant::CallError error;
		// Leaves out the method name: broadcast("hit", 5) calls hit(5) on the parent, while the
		// signal carries both values.
		call_up_to_null(parent, p_method, args + 1, 1, error);
	}
}

void ProximityGroup::_bind_methods() {
	ClassDB::bind_method({ "set_group_name", "name" }, &ProximityGroup::set_group_name);
	ClassDB::bind_method({ "get_group_name" }, &ProximityGroup::get_group_name);
	ClassDB::bind_method({ "set_dispatch_mode", "mode" }, &ProximityGroup::set_dispatch_mode);
	ClassDB::bind_method({ "get_dispatch_mode" }, &ProximityGroup::get_dispatch_mode);
	ClassDB::bind_method({ "set_grid_radius", "radius" }, &ProximityGroup::set_grid_radius);
	ClassDB::bind_method({ "get_grid_radius" }, &ProximityGroup::get_grid_radius);
	ClassDB::bind_method({ "broadcast", "method", "parameters" }, &ProximityGroup::broadcast);
	// Bound because the message queue calls it by name.
	ClassDB::bind_method({ "_proximity_group_broadcast", "method", "parameters" }, &ProximityGroup::_proximity_group_broadcast);

	BIND_PROPERTY(PropertyInfo(Variant::STRING, "group_name"), "set_group_name", "get_group_name");
	BIND_PROPERTY(
			PropertyInfo(Variant::INT, "dispatch_mode", PROPERTY_HINT_ENUM, "Proxy,Signal"), "set_dispatch_mode", "get_dispatch_mode");
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR3, "grid_radius"), "set_grid_radius", "get_grid_radius");

	BIND_SIGNAL(MethodInfo("broadcast", PropertyInfo(Variant::STRING, "method"), PropertyInfo(Variant::ARRAY, "parameters")));

	BIND_ENUM_CONSTANT(MODE_PROXY);
	BIND_ENUM_CONSTANT(MODE_SIGNAL);
}
