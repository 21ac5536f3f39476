/*
 * Turns the physics server's reports of what touches the area into records that scripts can query
 * and signals they can connect to. The server's reports arrive in _body_inout() and _area_inout(),
 * which hand them to overlaps, and the queries read from there. While overlaps is locked, the
 * setters for monitoring and monitorable refuse to run, so that a signal handler cannot change
 * them in the middle of a report. The space override and monitorable are sent on to the server
 * under the area's RID, while the audio settings are only kept here to be read.
 */
#include "scene/3d/physics/area.h"

#include "scene/audio/bus_output.h"

static PhysicsServer *server() { return PhysicsServer::get_singleton(); }

void Area::_notification(int p_what) {
	if (p_what == NOTIFICATION_EXIT_TREE) {
		// Outside the tree the area overlaps nothing, so the records must not outlast its stay
		// there.
		overlaps.clear();
	} else if (p_what == NOTIFICATION_INTERNAL_PHYSICS_PROCESS) {
		overlaps.settle();
	}
}

void Area::set_space_override_mode(SpaceOverride p_mode) {
	space_override = p_mode;
	// The cast below relies on both enums having the same values. Only the last ones are compared,
	// so a new or moved value must be put at the same place in both.
	static_assert(int(SPACE_OVERRIDE_REPLACE_COMBINE) == int(PhysicsServer::AREA_SPACE_OVERRIDE_REPLACE_COMBINE));
	server()->area_set_space_override_mode(get_rid(), PhysicsServer::AreaSpaceOverrideMode(p_mode));
}

void Area::set_monitoring(bool p_enable) {
	const bool locked = overlaps.is_locked();
	// This comes before the comparison, so even setting the present value is refused while locked.
	// A deferred call runs after the handlers have returned.
	FAIL_IF(locked, "Function blocked during in/out signal. Use set_deferred(\"monitoring\", true/false).");
	if (monitoring == p_enable) {
		return;
	}
	monitoring = p_enable;
	// The flag is stored first, since this call is given no value to go by. Clearing comes last,
	// when the callbacks have been updated, and the queries below refuse to answer from then on.
	_update_monitor_callbacks();
	if (!monitoring) {
		overlaps.clear();
	}
}

void Area::set_monitorable(bool p_enable) {
	const bool locked = overlaps.is_locked();
	// Inside the tree the call is also refused while the server is flushing its queries, even if
	// this area's own records are not locked. Outside the tree only the lock counts.
	FAIL_IF(locked || (is_inside_tree() && PhysicsServer::get_singleton()->is_flushing_queries()),
			"Function blocked during in/out signal. Use set_deferred(\"monitorable\", true/false).");
	if (monitorable != p_enable) {
		monitorable = p_enable;
		server()->area_set_monitorable(get_rid(), monitorable);
	}
}

void Area::_body_inout(int p_status, const RID &p_body, ObjectID p_instance, int p_body_shape, int p_area_shape) {
	// Any status other than AREA_BODY_ADDED counts as leaving. The object is known by its instance
	// id and not by its RID, and the other side's shape comes before the area's own.
	overlaps.report_body(p_status == PhysicsServer::AREA_BODY_ADDED, p_instance, p_body_shape, p_area_shape);
}

void Area::_area_inout(int p_status, const RID &p_area, ObjectID p_instance, int p_area_shape, int p_self_shape) {
	// Areas are reported with the same status values as bodies. Here p_area_shape belongs to the
	// other area and p_self_shape to this one, whereas in _body_inout() p_area_shape is this
	// area's.
	overlaps.report_area(p_status == PhysicsServer::AREA_BODY_ADDED, p_instance, p_area_shape, p_self_shape);
}

Array Area::get_overlapping_bodies() const {
	// Without monitoring this is an error and gives an empty array, so check is_monitoring() to
	// tell that from an area with nothing in it.
	FAIL_IF_V(!monitoring, Array());
	return overlaps.get_bodies();
}

Array Area::get_overlapping_areas() const {
	FAIL_IF_V(!monitoring, Array());
	return overlaps.get_areas();
}

bool Area::overlaps_body(Node *p_body) const {
	FAIL_NULL_V(p_body, false);
	// Unlike the lists above, this asks the records without requiring monitoring. A null node is
	// an error and counts as not overlapping.
	return overlaps.has_body(p_body);
}

bool Area::overlaps_area(Node *p_area) const {
	FAIL_NULL_V(p_area, false);
	return overlaps.has_area(p_area);
}

// The name is looked up at each call and the stored one is left as it was, so a name that is
// unknown now counts again once there is such a bus.
StringName Area::get_audio_bus() const { return get_heard_bus(audio_bus); }
StringName Area::get_reverb_bus() const { return get_heard_bus(reverb_bus); }

void Area::validate_property_info(PropertyInfo &r_property) const {
	// The base goes first, so that the bus lists are added to what it leaves. Both names must
	// match the properties bound below, which have an enum hint but no choices of their own.
	CollisionObject::validate_property_info(r_property);
	list_buses(r_property, "audio_bus_name");
	list_buses(r_property, "reverb_bus_name");
}

void Area::_bind_methods() {
	// AreaNode lies between this class and CollisionObject, but OBJECT_CLASS names CollisionObject
	// as the parent. The methods that come from AreaNode, such as set_gravity(), are therefore
	// registered here as the area's own.
	constexpr InheritedMethodBinder<Area> bind;
	// These four are bound so that they can be called by name, with the id of the node that enters
	// or leaves the tree.
	bind({ "_body_enter_tree", "id" }, &Area::_body_enter_tree);
	bind({ "_body_exit_tree", "id" }, &Area::_body_exit_tree);
	bind({ "_area_enter_tree", "id" }, &Area::_area_enter_tree);
	bind({ "_area_exit_tree", "id" }, &Area::_area_exit_tree);
	bind({ "set_space_override_mode", "enable" }, &Area::set_space_override_mode);
	bind({ "get_space_override_mode" }, &Area::get_space_override_mode);
	bind({ "set_gravity_is_point", "enable" }, &Area::set_gravity_is_point);
	bind({ "is_gravity_a_point" }, &Area::is_gravity_a_point);
	bind({ "set_gravity_distance_scale", "distance_scale" }, &Area::set_gravity_distance_scale);
	bind({ "get_gravity_distance_scale" }, &Area::get_gravity_distance_scale);
	bind({ "set_gravity_vector", "vector" }, &Area::set_gravity_vector);
	bind({ "get_gravity_vector" }, &Area::get_gravity_vector);
	bind({ "set_gravity", "gravity" }, &Area::set_gravity);
	bind({ "get_gravity" }, &Area::get_gravity);
	bind({ "set_angular_damp", "angular_damp" }, &Area::set_angular_damp);
	bind({ "get_angular_damp" }, &Area::get_angular_damp);
	bind({ "set_linear_damp", "linear_damp" }, &Area::set_linear_damp);
	bind({ "get_linear_damp" }, &Area::get_linear_damp);
	bind({ "set_priority", "priority" }, &Area::set_priority);
	bind({ "get_priority" }, &Area::get_priority);
	bind({ "set_collision_mask", "collision_mask" }, &Area::set_collision_mask);
	bind({ "get_collision_mask" }, &Area::get_collision_mask);
	bind({ "set_collision_layer", "collision_layer" }, &Area::set_collision_layer);
	bind({ "get_collision_layer" }, &Area::get_collision_layer);
	bind({ "set_collision_mask_bit", "bit", "value" }, &Area::set_collision_mask_bit);
	bind({ "get_collision_mask_bit", "bit" }, &Area::get_collision_mask_bit);
	bind({ "set_collision_layer_bit", "bit", "value" }, &Area::set_collision_layer_bit);
	bind({ "get_collision_layer_bit", "bit" }, &Area::get_collision_layer_bit);
	bind({ "set_monitorable", "enable" }, &Area::set_monitorable);
	bind({ "is_monitorable" }, &Area::is_monitorable);
	bind({ "set_monitoring", "enable" }, &Area::set_monitoring);
	bind({ "is_monitoring" }, &Area::is_monitoring);
	bind({ "get_overlapping_bodies" }, &Area::get_overlapping_bodies);
	bind({ "get_overlapping_areas" }, &Area::get_overlapping_areas);
	bind({ "overlaps_body", "body" }, &Area::overlaps_body);
	bind({ "overlaps_area", "area" }, &Area::overlaps_area);
	bind({ "_body_inout" }, &Area::_body_inout);
	bind({ "_area_inout" }, &Area::_area_inout);
	bind({ "set_audio_bus_override", "enable" }, &Area::set_audio_bus_override);
	bind({ "is_overriding_audio_bus" }, &Area::is_overriding_audio_bus);
	bind({ "set_audio_bus", "name" }, &Area::set_audio_bus);
	bind({ "get_audio_bus" }, &Area::get_audio_bus);
	bind({ "set_use_reverb_bus", "enable" }, &Area::set_use_reverb_bus);
	bind({ "is_using_reverb_bus" }, &Area::is_using_reverb_bus);
	bind({ "set_reverb_bus", "name" }, &Area::set_reverb_bus);
	bind({ "get_reverb_bus" }, &Area::get_reverb_bus);
	bind({ "set_reverb_amount", "amount" }, &Area::set_reverb_amount);
	bind({ "get_reverb_amount" }, &Area::get_reverb_amount);
	bind({ "set_reverb_uniformity", "amount" }, &Area::set_reverb_uniformity);
	bind({ "get_reverb_uniformity" }, &Area::get_reverb_uniformity);

	// The choices stand in the order of SpaceOverride: Disabled is 0 and Replace-Combine is 4.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "space_override", PROPERTY_HINT_ENUM,
						  "Disabled,Combine,Combine-Replace,Replace,Replace-Combine", PROPERTY_USAGE_MARKED),
			"set_space_override_mode", "get_space_override_mode");
	// Some properties are named differently from their methods, as here and with gravity_vec.
	// Scenes are saved under the property names, so renaming one would lose the saved values.
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "gravity_point"), "set_gravity_is_point", "is_gravity_a_point");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "gravity_distance_scale", PROPERTY_HINT_EXP_RANGE, "0,1024,0.001,or_greater",
						  PROPERTY_USAGE_MARKED),
			"set_gravity_distance_scale", "get_gravity_distance_scale");
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR3, "gravity_vec"), "set_gravity_vector", "get_gravity_vector");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "gravity", PROPERTY_HINT_RANGE, "-1024,1024,0.01"), "set_gravity", "get_gravity");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "linear_damp", PROPERTY_HINT_RANGE, "0,100,0.001,or_greater"), "set_linear_damp",
			"get_linear_damp");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "angular_damp", PROPERTY_HINT_RANGE, "0,100,0.001,or_greater"), "set_angular_damp",
			"get_angular_damp");
	BIND_PROPERTY(
			PropertyInfo(Variant::INT, "priority", PROPERTY_HINT_RANGE, "0,128,1", PROPERTY_USAGE_MARKED), "set_priority", "get_priority");
	BIND_PROPERTY(
			PropertyInfo(Variant::BOOL, "monitoring", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_MARKED), "set_monitoring", "is_monitoring");
	BIND_PROPERTY(
			PropertyInfo(Variant::BOOL, "monitorable", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_MARKED), "set_monitorable", "is_monitorable");
	// The editor gathers the properties that follow and begin with this prefix, and shows them
	// without it.
	BIND_GROUP("Collision", "collision_");
	BIND_PROPERTY(
			PropertyInfo(Variant::INT, "collision_layer", PROPERTY_HINT_LAYERS_3D_PHYSICS), "set_collision_layer", "get_collision_layer");
	BIND_PROPERTY(
			PropertyInfo(Variant::INT, "collision_mask", PROPERTY_HINT_LAYERS_3D_PHYSICS), "set_collision_mask", "get_collision_mask");
	BIND_GROUP("Audio Bus", "audio_bus_");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "audio_bus_override"), "set_audio_bus_override", "is_overriding_audio_bus");
	BIND_PROPERTY(PropertyInfo(Variant::STRING, "audio_bus_name", PROPERTY_HINT_ENUM), "set_audio_bus", "get_audio_bus");
	BIND_GROUP("Reverb Bus", "reverb_bus_");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "reverb_bus_enable"), "set_use_reverb_bus", "is_using_reverb_bus");
	BIND_PROPERTY(PropertyInfo(Variant::STRING, "reverb_bus_name", PROPERTY_HINT_ENUM), "set_reverb_bus", "get_reverb_bus");
	// The range holds for the editor only; the setter stores whatever number a script gives it.
	BIND_PROPERTY(
			PropertyInfo(Variant::REAL, "reverb_bus_amount", PROPERTY_HINT_RANGE, "0,1,0.01"), "set_reverb_amount", "get_reverb_amount");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "reverb_bus_uniformity", PROPERTY_HINT_RANGE, "0,1,0.01"), "set_reverb_uniformity",
			"get_reverb_uniformity");

	// Bodies are announced as plain Node, the same type that overlaps_body() takes.
	TouchRecords::bind_signals(get_class_static(), "body", "Node");
	TouchRecords::bind_signals(get_class_static(), "area", "Area");

	BIND_ENUM_CONSTANT(SPACE_OVERRIDE_DISABLED);
	BIND_ENUM_CONSTANT(SPACE_OVERRIDE_COMBINE);
	BIND_ENUM_CONSTANT(SPACE_OVERRIDE_COMBINE_REPLACE);
	BIND_ENUM_CONSTANT(SPACE_OVERRIDE_REPLACE);
	BIND_ENUM_CONSTANT(SPACE_OVERRIDE_REPLACE_COMBINE);
}
