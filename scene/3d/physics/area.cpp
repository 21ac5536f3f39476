#include "scene/3d/physics/area.h"

#include "scene/audio/audio_player_members.h"
#include "scene/physics/collision_bits.h"

static PhysicsServer *server() { return PhysicsServer::get_singleton(); }

// The class registry makes areas without servers, too.
static RID create_area() { return server() ? server()->area_create() : RID(); }

Area::Area() : CollisionObject(create_area(), true) {
	if (server()) {
		set_gravity(gravity);
		set_gravity_vector(gravity_vec);
		_update_monitor_callbacks();
		server()->area_set_monitorable(get_rid(), true);
	}
}

void Area::_notification(int p_what) {
	if (p_what == NOTIFICATION_EXIT_TREE) {
		overlaps.clear();
	}
}

void Area::set_space_override_mode(SpaceOverride p_mode) {
	space_override = p_mode;
	server()->area_set_space_override_mode(get_rid(), PhysicsServer::AreaSpaceOverrideMode(p_mode));
}

void Area::set_gravity_is_point(bool p_enabled) {
	gravity_is_point = p_enabled;
	server()->area_set_param(get_rid(), PhysicsServer::AREA_PARAM_GRAVITY_IS_POINT, p_enabled);
}

void Area::set_gravity_distance_scale(float p_scale) {
	gravity_distance_scale = p_scale;
	server()->area_set_param(get_rid(), PhysicsServer::AREA_PARAM_GRAVITY_DISTANCE_SCALE, p_scale);
}

void Area::set_gravity_vector(const Vector3 &p_vec) {
	gravity_vec = p_vec;
	server()->area_set_param(get_rid(), PhysicsServer::AREA_PARAM_GRAVITY_VECTOR, p_vec);
}

void Area::set_gravity(float p_gravity) {
	gravity = p_gravity;
	server()->area_set_param(get_rid(), PhysicsServer::AREA_PARAM_GRAVITY, p_gravity);
}

void Area::set_linear_damp(float p_linear_damp) {
	linear_damp = p_linear_damp;
	server()->area_set_param(get_rid(), PhysicsServer::AREA_PARAM_LINEAR_DAMP, p_linear_damp);
}

void Area::set_angular_damp(float p_angular_damp) {
	angular_damp = p_angular_damp;
	server()->area_set_param(get_rid(), PhysicsServer::AREA_PARAM_ANGULAR_DAMP, p_angular_damp);
}

void Area::set_priority(float p_priority) {
	priority = int(p_priority);
	server()->area_set_param(get_rid(), PhysicsServer::AREA_PARAM_PRIORITY, p_priority);
}

void Area::set_collision_mask(uint32_t p_mask) {
	collision_mask = p_mask;
	server()->area_set_collision_mask(get_rid(), p_mask);
}

void Area::set_collision_layer(uint32_t p_layer) {
	collision_layer = p_layer;
	server()->area_set_collision_layer(get_rid(), p_layer);
}

void Area::set_collision_mask_bit(int p_bit, bool p_value) { set_collision_mask(with_bit(collision_mask, p_bit, p_value)); }
bool Area::get_collision_mask_bit(int p_bit) const { return has_bit(collision_mask, p_bit); }
void Area::set_collision_layer_bit(int p_bit, bool p_value) { set_collision_layer(with_bit(collision_layer, p_bit, p_value)); }
bool Area::get_collision_layer_bit(int p_bit) const { return has_bit(collision_layer, p_bit); }

void Area::_update_monitor_callbacks() {
	const SceneStringNames &names = *SceneStringNames::get_singleton();
	server()->area_set_monitor_callback(get_rid(), monitoring ? this : nullptr, monitoring ? names._body_inout : StringName());
	server()->area_set_area_monitor_callback(get_rid(), monitoring ? this : nullptr, monitoring ? names._area_inout : StringName());
}

void Area::set_monitoring(bool p_enable) {
	const bool locked = overlaps.is_locked();
	FAIL_IF(locked, "Function blocked during in/out signal. Use set_deferred(\"monitoring\", true/false).");
	if (monitoring == p_enable) {
		return;
	}
	monitoring = p_enable;
	_update_monitor_callbacks();
	if (!monitoring) {
		overlaps.clear();
	}
}

void Area::set_monitorable(bool p_enable) {
	const bool locked = overlaps.is_locked();
	FAIL_IF(locked || (is_inside_tree() && PhysicsServer::get_singleton()->is_flushing_queries()),
			"Function blocked during in/out signal. Use set_deferred(\"monitorable\", true/false).");
	if (monitorable != p_enable) {
		monitorable = p_enable;
		server()->area_set_monitorable(get_rid(), monitorable);
	}
}

void Area::_body_inout(int p_status, const RID &p_body, ObjectID p_instance, int p_body_shape, int p_area_shape) {
	overlaps.report_body(p_status == PhysicsServer::AREA_BODY_ADDED, p_instance, p_body_shape, p_area_shape);
}

void Area::_area_inout(int p_status, const RID &p_area, ObjectID p_instance, int p_area_shape, int p_self_shape) {
	overlaps.report_area(p_status == PhysicsServer::AREA_BODY_ADDED, p_instance, p_area_shape, p_self_shape);
}

Array Area::get_overlapping_bodies() const {
	FAIL_IF_V(!monitoring, Array());
	return overlaps.get_bodies();
}

Array Area::get_overlapping_areas() const {
	FAIL_IF_V(!monitoring, Array());
	return overlaps.get_areas();
}

bool Area::overlaps_body(Node *p_body) const {
	FAIL_NULL_V(p_body, false);
	return overlaps.has_body(p_body);
}

bool Area::overlaps_area(Node *p_area) const {
	FAIL_NULL_V(p_area, false);
	return overlaps.has_area(p_area);
}

StringName Area::get_audio_bus() const { return get_heard_bus(audio_bus); }
StringName Area::get_reverb_bus() const { return get_heard_bus(reverb_bus); }

void Area::validate_property_info(PropertyInfo &r_property) const {
	CollisionObject::validate_property_info(r_property);
	list_buses(r_property, "audio_bus_name");
	list_buses(r_property, "reverb_bus_name");
}

void Area::_bind_methods() {
	ClassDB::bind_method({ "_body_enter_tree", "id" }, &Area::_body_enter_tree);
	ClassDB::bind_method({ "_body_exit_tree", "id" }, &Area::_body_exit_tree);
	ClassDB::bind_method({ "_area_enter_tree", "id" }, &Area::_area_enter_tree);
	ClassDB::bind_method({ "_area_exit_tree", "id" }, &Area::_area_exit_tree);
	ClassDB::bind_method({ "set_space_override_mode", "enable" }, &Area::set_space_override_mode);
	ClassDB::bind_method({ "get_space_override_mode" }, &Area::get_space_override_mode);
	ClassDB::bind_method({ "set_gravity_is_point", "enable" }, &Area::set_gravity_is_point);
	ClassDB::bind_method({ "is_gravity_a_point" }, &Area::is_gravity_a_point);
	ClassDB::bind_method({ "set_gravity_distance_scale", "distance_scale" }, &Area::set_gravity_distance_scale);
	ClassDB::bind_method({ "get_gravity_distance_scale" }, &Area::get_gravity_distance_scale);
	ClassDB::bind_method({ "set_gravity_vector", "vector" }, &Area::set_gravity_vector);
	ClassDB::bind_method({ "get_gravity_vector" }, &Area::get_gravity_vector);
	ClassDB::bind_method({ "set_gravity", "gravity" }, &Area::set_gravity);
	ClassDB::bind_method({ "get_gravity" }, &Area::get_gravity);
	ClassDB::bind_method({ "set_angular_damp", "angular_damp" }, &Area::set_angular_damp);
	ClassDB::bind_method({ "get_angular_damp" }, &Area::get_angular_damp);
	ClassDB::bind_method({ "set_linear_damp", "linear_damp" }, &Area::set_linear_damp);
	ClassDB::bind_method({ "get_linear_damp" }, &Area::get_linear_damp);
	ClassDB::bind_method({ "set_priority", "priority" }, &Area::set_priority);
	ClassDB::bind_method({ "get_priority" }, &Area::get_priority);
	ClassDB::bind_method({ "set_collision_mask", "collision_mask" }, &Area::set_collision_mask);
	ClassDB::bind_method({ "get_collision_mask" }, &Area::get_collision_mask);
	ClassDB::bind_method({ "set_collision_layer", "collision_layer" }, &Area::set_collision_layer);
	ClassDB::bind_method({ "get_collision_layer" }, &Area::get_collision_layer);
	ClassDB::bind_method({ "set_collision_mask_bit", "bit", "value" }, &Area::set_collision_mask_bit);
	ClassDB::bind_method({ "get_collision_mask_bit", "bit" }, &Area::get_collision_mask_bit);
	ClassDB::bind_method({ "set_collision_layer_bit", "bit", "value" }, &Area::set_collision_layer_bit);
	ClassDB::bind_method({ "get_collision_layer_bit", "bit" }, &Area::get_collision_layer_bit);
	ClassDB::bind_method({ "set_monitorable", "enable" }, &Area::set_monitorable);
	ClassDB::bind_method({ "is_monitorable" }, &Area::is_monitorable);
	ClassDB::bind_method({ "set_monitoring", "enable" }, &Area::set_monitoring);
	ClassDB::bind_method({ "is_monitoring" }, &Area::is_monitoring);
	ClassDB::bind_method({ "get_overlapping_bodies" }, &Area::get_overlapping_bodies);
	ClassDB::bind_method({ "get_overlapping_areas" }, &Area::get_overlapping_areas);
	ClassDB::bind_method({ "overlaps_body", "body" }, &Area::overlaps_body);
	ClassDB::bind_method({ "overlaps_area", "area" }, &Area::overlaps_area);
	ClassDB::bind_method({ "_body_inout" }, &Area::_body_inout);
	ClassDB::bind_method({ "_area_inout" }, &Area::_area_inout);
	ClassDB::bind_method({ "set_audio_bus_override", "enable" }, &Area::set_audio_bus_override);
	ClassDB::bind_method({ "is_overriding_audio_bus" }, &Area::is_overriding_audio_bus);
	ClassDB::bind_method({ "set_audio_bus", "name" }, &Area::set_audio_bus);
	ClassDB::bind_method({ "get_audio_bus" }, &Area::get_audio_bus);
	ClassDB::bind_method({ "set_use_reverb_bus", "enable" }, &Area::set_use_reverb_bus);
	ClassDB::bind_method({ "is_using_reverb_bus" }, &Area::is_using_reverb_bus);
	ClassDB::bind_method({ "set_reverb_bus", "name" }, &Area::set_reverb_bus);
	ClassDB::bind_method({ "get_reverb_bus" }, &Area::get_reverb_bus);
	ClassDB::bind_method({ "set_reverb_amount", "amount" }, &Area::set_reverb_amount);
	ClassDB::bind_method({ "get_reverb_amount" }, &Area::get_reverb_amount);
	ClassDB::bind_method({ "set_reverb_uniformity", "amount" }, &Area::set_reverb_uniformity);
	ClassDB::bind_method({ "get_reverb_uniformity" }, &Area::get_reverb_uniformity);

	constexpr uint32_t usage = PROPERTY_USAGE_DEFAULT | PROPERTY_USAGE_BIT_27;
	BIND_PROPERTY(PropertyInfo(Variant::INT, "space_override", PROPERTY_HINT_ENUM,
						  "Disabled,Combine,Combine-Replace,Replace,Replace-Combine", usage),
			"set_space_override_mode", "get_space_override_mode");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "gravity_point"), "set_gravity_is_point", "is_gravity_a_point");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "gravity_distance_scale", PROPERTY_HINT_EXP_RANGE, "0,1024,0.001,or_greater", usage),
			"set_gravity_distance_scale", "get_gravity_distance_scale");
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR3, "gravity_vec"), "set_gravity_vector", "get_gravity_vector");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "gravity", PROPERTY_HINT_RANGE, "-1024,1024,0.01"), "set_gravity", "get_gravity");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "linear_damp", PROPERTY_HINT_RANGE, "0,100,0.001,or_greater"), "set_linear_damp",
			"get_linear_damp");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "angular_damp", PROPERTY_HINT_RANGE, "0,100,0.001,or_greater"), "set_angular_damp",
			"get_angular_damp");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "priority", PROPERTY_HINT_RANGE, "0,128,1", usage), "set_priority", "get_priority");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "monitoring", PROPERTY_HINT_NONE, "", usage), "set_monitoring", "is_monitoring");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "monitorable", PROPERTY_HINT_NONE, "", usage), "set_monitorable", "is_monitorable");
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
	BIND_PROPERTY(
			PropertyInfo(Variant::REAL, "reverb_bus_amount", PROPERTY_HINT_RANGE, "0,1,0.01"), "set_reverb_amount", "get_reverb_amount");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "reverb_bus_uniformity", PROPERTY_HINT_RANGE, "0,1,0.01"), "set_reverb_uniformity",
			"get_reverb_uniformity");

	TouchRecords::bind_signals(get_class_static(), "body", "Node");
	TouchRecords::bind_signals(get_class_static(), "area", "Area");

	BIND_ENUM_CONSTANT(SPACE_OVERRIDE_DISABLED);
	BIND_ENUM_CONSTANT(SPACE_OVERRIDE_COMBINE);
	BIND_ENUM_CONSTANT(SPACE_OVERRIDE_COMBINE_REPLACE);
	BIND_ENUM_CONSTANT(SPACE_OVERRIDE_REPLACE);
	BIND_ENUM_CONSTANT(SPACE_OVERRIDE_REPLACE_COMBINE);
}
