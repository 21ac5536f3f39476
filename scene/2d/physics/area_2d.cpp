/*
 * Joins an area on the physics server to the record of what overlaps it. The server's reports
 * arrive in `_body_inout` and `_area_inout`, which pass them to `overlaps`; the queries for bodies
 * and areas read from that same record. Settings such as the space override go the other way, from
 * the node to the server. While the record is locked, during its in and out signals, `monitoring`
 * cannot change and `monitorable` cannot be set, so callers have to defer such calls.
 */
#include "scene/2d/physics/area_2d.h"

#include "scene/audio/bus_output.h"

// Fetched anew at each call, so no pointer to the server is kept.
static Physics2DServer *server() { return Physics2DServer::get_singleton(); }

void Area2D::_notification(int p_what) {
	if (p_what == NOTIFICATION_EXIT_TREE) {
		// Overlaps do not outlast the node's stay in the tree.
		overlaps.clear();
	} else if (p_what == NOTIFICATION_INTERNAL_PHYSICS_PROCESS) {
		overlaps.settle();
	}
}

void Area2D::set_space_override_mode(SpaceOverride p_mode) {
	space_override = p_mode;
	// The cast below counts on both enums having the same numbers. This checks the last one, so
	// keep the others in the server's order too.
	static_assert(int(SPACE_OVERRIDE_REPLACE_COMBINE) == int(Physics2DServer::AREA_SPACE_OVERRIDE_REPLACE_COMBINE));
	server()->area_set_space_override_mode(get_rid(), Physics2DServer::AreaSpaceOverrideMode(p_mode));
}

void Area2D::set_monitoring(bool p_enable) {
	// Comes before the lock is tested, so setting the value it already has is no error even during
	// a signal.
	if (monitoring == p_enable) {
		return;
	}
	const bool locked = overlaps.is_locked();
	FAIL_IF(locked, "Function blocked during in/out signal. Use set_deferred(\"monitoring\", true/false).");
	// Stored first, since the update takes no argument and has to find the new value in the node.
	monitoring = p_enable;
	_update_monitor_callbacks();
	// The record is emptied after the callbacks have been updated, and only when monitoring ends.
	// Turning it on starts from the empty record.
	if (!monitoring) {
		overlaps.clear();
	}
}

void Area2D::set_monitorable(bool p_enable) {
	const bool locked = overlaps.is_locked();
	// Refuses in two cases: during an in or out signal, and inside the tree while the server is
	// flushing its queries. Unlike in `set_monitoring`, this comes before the comparison, so even
	// an unchanged value is refused then.
	FAIL_IF(locked || (is_inside_tree() && Physics2DServer::get_singleton()->is_flushing_queries()),
			"Function blocked during in/out signal. Use set_deferred(\"monitorable\", true/false).");
	// The server is told of real changes only.
	if (monitorable != p_enable) {
		monitorable = p_enable;
		server()->area_set_monitorable(get_rid(), monitorable);
	}
}

void Area2D::_body_inout(int p_status, const RID &p_body, ObjectID p_instance, int p_body_shape, int p_area_shape) {
	// Any status other than added counts as removed. The body is known by its object ID, and its
	// `RID` is not needed. The shape of the other side comes first and the area's own second.
	overlaps.report_body(p_status == Physics2DServer::AREA_BODY_ADDED, p_instance, p_body_shape, p_area_shape);
}

void Area2D::_area_inout(int p_status, const RID &p_area, ObjectID p_instance, int p_area_shape, int p_self_shape) {
	// The server's constant for an added body serves for areas as well.
	overlaps.report_area(p_status == Physics2DServer::AREA_BODY_ADDED, p_instance, p_area_shape, p_self_shape);
}

Array Area2D::get_overlapping_bodies() const {
	// Gives an empty array and an error, so that monitoring being off is not mistaken for an area
	// with nothing in it.
	FAIL_IF_V(!monitoring, Array(), "Can't find overlapping bodies when monitoring is off.");
	return overlaps.get_bodies();
}

Array Area2D::get_overlapping_areas() const {
	FAIL_IF_V(!monitoring, Array(), "Can't find overlapping bodies when monitoring is off.");
	return overlaps.get_areas();
}

bool Area2D::overlaps_body(Node *p_body) const {
	// Null gives false along with an error. Monitoring is not tested here, in contrast to the two
	// lists: the answer comes straight from the record, which is cleared when monitoring is turned
	// off.
	FAIL_NULL_V(p_body, false);
	return overlaps.has_body(p_body);
}

bool Area2D::overlaps_area(Node *p_area) const {
	FAIL_NULL_V(p_area, false);
	return overlaps.has_area(p_area);
}

// Resolves the name at each call and leaves the stored one as it is. A bus that is missing now can
// therefore be found again under its name later.
StringName Area2D::get_audio_bus_name() const { return get_heard_bus(audio_bus); }

void Area2D::validate_property_info(PropertyInfo &r_property) const {
	// The base class goes first, and then the names of the buses are filled in for the one
	// property that lists them.
	CollisionObject2D::validate_property_info(r_property);
	list_buses(r_property, "audio_bus_name");
}

void Area2D::_bind_methods() {
	// Many of these methods come from the `AreaNode` template, and a pointer to such a method has
	// the template's type even when written with `Area2D::`. The binder is told the class they are
	// to be bound for.
	constexpr InheritedMethodBinder<Area2D> bind;
	// These four take only an object ID, so they work without a pointer to a node that may be on
	// its way out.
	bind({ "_body_enter_tree", "id" }, &Area2D::_body_enter_tree);
	bind({ "_body_exit_tree", "id" }, &Area2D::_body_exit_tree);
	bind({ "_area_enter_tree", "id" }, &Area2D::_area_enter_tree);
	bind({ "_area_exit_tree", "id" }, &Area2D::_area_exit_tree);
	bind({ "set_space_override_mode", "space_override_mode" }, &Area2D::set_space_override_mode);
	bind({ "get_space_override_mode" }, &Area2D::get_space_override_mode);
	bind({ "set_gravity_is_point", "enable" }, &Area2D::set_gravity_is_point);
	bind({ "is_gravity_a_point" }, &Area2D::is_gravity_a_point);
	bind({ "set_gravity_distance_scale", "distance_scale" }, &Area2D::set_gravity_distance_scale);
	bind({ "get_gravity_distance_scale" }, &Area2D::get_gravity_distance_scale);
	bind({ "set_gravity_vector", "vector" }, &Area2D::set_gravity_vector);
	bind({ "get_gravity_vector" }, &Area2D::get_gravity_vector);
	bind({ "set_gravity", "gravity" }, &Area2D::set_gravity);
	bind({ "get_gravity" }, &Area2D::get_gravity);
	bind({ "set_linear_damp", "linear_damp" }, &Area2D::set_linear_damp);
	bind({ "get_linear_damp" }, &Area2D::get_linear_damp);
	bind({ "set_angular_damp", "angular_damp" }, &Area2D::set_angular_damp);
	bind({ "get_angular_damp" }, &Area2D::get_angular_damp);
	bind({ "set_priority", "priority" }, &Area2D::set_priority);
	bind({ "get_priority" }, &Area2D::get_priority);
	bind({ "set_collision_mask", "collision_mask" }, &Area2D::set_collision_mask);
	bind({ "get_collision_mask" }, &Area2D::get_collision_mask);
	bind({ "set_collision_layer", "collision_layer" }, &Area2D::set_collision_layer);
	bind({ "get_collision_layer" }, &Area2D::get_collision_layer);
	bind({ "set_collision_mask_bit", "bit", "value" }, &Area2D::set_collision_mask_bit);
	bind({ "get_collision_mask_bit", "bit" }, &Area2D::get_collision_mask_bit);
	bind({ "set_collision_layer_bit", "bit", "value" }, &Area2D::set_collision_layer_bit);
	bind({ "get_collision_layer_bit", "bit" }, &Area2D::get_collision_layer_bit);
	bind({ "set_monitoring", "enable" }, &Area2D::set_monitoring);
	bind({ "is_monitoring" }, &Area2D::is_monitoring);
	bind({ "set_monitorable", "enable" }, &Area2D::set_monitorable);
	bind({ "is_monitorable" }, &Area2D::is_monitorable);
	bind({ "get_overlapping_bodies" }, &Area2D::get_overlapping_bodies);
	bind({ "get_overlapping_areas" }, &Area2D::get_overlapping_areas);
	bind({ "overlaps_body", "body" }, &Area2D::overlaps_body);
	bind({ "overlaps_area", "area" }, &Area2D::overlaps_area);
	bind({ "set_audio_bus_override", "enable" }, &Area2D::set_audio_bus_override);
	bind({ "is_overriding_audio_bus" }, &Area2D::is_overriding_audio_bus);
	bind({ "set_audio_bus_name", "name" }, &Area2D::set_audio_bus_name);
	bind({ "get_audio_bus_name" }, &Area2D::get_audio_bus_name);
	// The server's reports are bound as well, though they are private, so that they can be called
	// by name.
	bind({ "_body_inout" }, &Area2D::_body_inout);
	bind({ "_area_inout" }, &Area2D::_area_inout);

	// The position in this list is the value that is set, so it has to follow the enum:
	// Combine-Replace is 2 and Replace is 3.
	BIND_PROPERTY(
			PropertyInfo(Variant::INT, "space_override", PROPERTY_HINT_ENUM, "Disabled,Combine,Combine-Replace,Replace,Replace-Combine"),
			"set_space_override_mode", "get_space_override_mode");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "gravity_point"), "set_gravity_is_point", "is_gravity_a_point");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "gravity_distance_scale", PROPERTY_HINT_EXP_RANGE, "0,1024,0.001,or_greater"),
			"set_gravity_distance_scale", "get_gravity_distance_scale");
	// Some properties have shorter names than their methods. Scenes store the property names, so
	// renaming one would lose the values saved under it.
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR2, "gravity_vec"), "set_gravity_vector", "get_gravity_vector");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "gravity", PROPERTY_HINT_RANGE, "-1024,1024,0.001"), "set_gravity", "get_gravity");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "linear_damp", PROPERTY_HINT_RANGE, "0,100,0.001,or_greater"), "set_linear_damp",
			"get_linear_damp");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "angular_damp", PROPERTY_HINT_RANGE, "0,100,0.001,or_greater"), "set_angular_damp",
			"get_angular_damp");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "priority", PROPERTY_HINT_RANGE, "0,128,1"), "set_priority", "get_priority");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "monitoring"), "set_monitoring", "is_monitoring");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "monitorable"), "set_monitorable", "is_monitorable");
	// The prefix is what the editor leaves out of the names shown within the group.
	BIND_GROUP("Collision", "collision_");
	BIND_PROPERTY(
			PropertyInfo(Variant::INT, "collision_layer", PROPERTY_HINT_LAYERS_2D_PHYSICS), "set_collision_layer", "get_collision_layer");
	BIND_PROPERTY(
			PropertyInfo(Variant::INT, "collision_mask", PROPERTY_HINT_LAYERS_2D_PHYSICS), "set_collision_mask", "get_collision_mask");
	BIND_GROUP("Audio Bus", "audio_bus_");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "audio_bus_override"), "set_audio_bus_override", "is_overriding_audio_bus");
	// The list of choices is left empty here because `validate_property_info` supplies it from the
	// buses there are.
	BIND_PROPERTY(PropertyInfo(Variant::STRING, "audio_bus_name", PROPERTY_HINT_ENUM), "set_audio_bus_name", "get_audio_bus_name");

	// Bodies are declared as plain nodes, areas as `Area2D`.
	TouchRecords::bind_signals(get_class_static(), "body", "Node");
	TouchRecords::bind_signals(get_class_static(), "area", "Area2D");

	// Makes the modes known to scripts under these names, with the same numbers that the property
	// holds.
	BIND_ENUM_CONSTANT(SPACE_OVERRIDE_DISABLED);
	BIND_ENUM_CONSTANT(SPACE_OVERRIDE_COMBINE);
	BIND_ENUM_CONSTANT(SPACE_OVERRIDE_COMBINE_REPLACE);
	BIND_ENUM_CONSTANT(SPACE_OVERRIDE_REPLACE);
	BIND_ENUM_CONSTANT(SPACE_OVERRIDE_REPLACE_COMBINE);
}
