/*
 * Holds the wheel's side of the vehicle: it joins the parent body's list on entering the tree,
 * notes where it is mounted, and leaves the list on exit. In between, the body's physics moves the
 * node, so a wheel has two transforms: the mounted one, which the suspension starts from, and the
 * posed one that was written last. _is_posed tells whether the node shows the latter; saving and
 * leaving the tree then go by the mounted one.
 */
#include "scene/3d/physics/vehicle_wheel.h"

#include "core/object/class_db.h"
#include "scene/3d/physics/vehicle_body.h"

void VehicleWheel::_notification(int p_what) {
	VehicleBody *body = cast_to<VehicleBody>(get_parent());
	if (!body) {
		return;
	}
	if (p_what == NOTIFICATION_ENTER_TREE) {
		body->wheels.push_back(this);
		mounted_transform = get_transform();
		// Equal transforms mean that the body has not posed the wheel yet.
		posed_transform = mounted_transform;
		// The mount is in the body's space, as the wheel is its direct child. The suspension
		// points along the wheel's own -Y, the axle along its +X.
		connection_point = mounted_transform.origin;
		local_direction = -mounted_transform.basis.get_axis(1).normalized();
		local_axle = mounted_transform.basis.get_axis(0).normalized();
	} else if (p_what == NOTIFICATION_EXIT_TREE) {
		if (_is_posed()) {
			// Without this a wheel that comes back would take its sprung and spun pose for the
			// mount. A transform that others have set since the last step is not the posed one,
			// and stays.
			set_transform(mounted_transform);
		}
		// The body keeps plain pointers, so a wheel that has left must not stay in the list.
		body->wheels.erase(this);
	}
}

bool VehicleWheel::_is_posed() const {
	const VehicleBody *body = cast_to<VehicleBody>(get_parent());
	// An exact comparison will do, since the body hands set_transform the same value that it keeps
	// in posed_transform.
	return body && is_inside_tree() && get_transform() == posed_transform && posed_transform != mounted_transform;
}

bool VehicleWheel::_set(const StringName &p_name, const Variant &p_value) {
	if (p_name != "mounted_transform") {
		return false;
	}
	// For a wheel that is still outside the tree this becomes the mount when it enters.
	set_transform(p_value);
	return true;
}

bool VehicleWheel::_get(const StringName &p_name, Variant &r_value) const {
	// An unposed wheel doesn't offer the property: its ordinary transform serves as the mount.
	if (p_name != "mounted_transform" || !_is_posed()) {
		return false;
	}
	r_value = mounted_transform;
	return true;
}

void VehicleWheel::_get_property_list(List<PropertyInfo> *p_list) const {
	if (_is_posed()) {
		// Stored in scenes but kept out of the inspector, so that a scene saved in mid-drive can
		// bring the wheel back at its mount and not in its pose.
		p_list->push_back(PropertyInfo(Variant::TRANSFORM, "mounted_transform", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_NOEDITOR));
	}
}

void VehicleWheel::_drive(float &r_member, float p_value) {
	VehicleBody *body = cast_to<VehicleBody>(get_parent());
	// Compared before r_member is overwritten. A real change wakes the body, which may have gone
	// to sleep; setting the same value again and again lets it sleep on. Without a body the value
	// is still stored.
	if (r_member != p_value && body && is_inside_tree()) {
		body->set_sleeping(false);
	}
	r_member = p_value;
}

String VehicleWheel::get_configuration_warning() const {
	const String warning = Spatial::get_configuration_warning();
	return !cast_to<VehicleBody>(get_parent()) && !warning.empty() ? warning + "\n\n" : warning;
}

void VehicleWheel::_bind_methods() {
	ClassDB::bind_method({ "set_radius", "length" }, &VehicleWheel::set_radius);
	ClassDB::bind_method({ "get_radius" }, &VehicleWheel::get_radius);
	ClassDB::bind_method({ "set_suspension_rest_length", "length" }, &VehicleWheel::set_suspension_rest_length);
	ClassDB::bind_method({ "get_suspension_rest_length" }, &VehicleWheel::get_suspension_rest_length);
	ClassDB::bind_method({ "set_suspension_travel", "length" }, &VehicleWheel::set_suspension_travel);
	ClassDB::bind_method({ "get_suspension_travel" }, &VehicleWheel::get_suspension_travel);
	ClassDB::bind_method({ "set_suspension_stiffness", "length" }, &VehicleWheel::set_suspension_stiffness);
	ClassDB::bind_method({ "get_suspension_stiffness" }, &VehicleWheel::get_suspension_stiffness);
	ClassDB::bind_method({ "set_suspension_max_force", "length" }, &VehicleWheel::set_suspension_max_force);
	ClassDB::bind_method({ "get_suspension_max_force" }, &VehicleWheel::get_suspension_max_force);
	ClassDB::bind_method({ "set_damping_compression", "length" }, &VehicleWheel::set_damping_compression);
	ClassDB::bind_method({ "get_damping_compression" }, &VehicleWheel::get_damping_compression);
	ClassDB::bind_method({ "set_damping_relaxation", "length" }, &VehicleWheel::set_damping_relaxation);
	ClassDB::bind_method({ "get_damping_relaxation" }, &VehicleWheel::get_damping_relaxation);
	ClassDB::bind_method({ "set_use_as_traction", "enable" }, &VehicleWheel::set_use_as_traction);
	ClassDB::bind_method({ "is_used_as_traction" }, &VehicleWheel::is_used_as_traction);
	ClassDB::bind_method({ "set_use_as_steering", "enable" }, &VehicleWheel::set_use_as_steering);
	ClassDB::bind_method({ "is_used_as_steering" }, &VehicleWheel::is_used_as_steering);
	ClassDB::bind_method({ "set_friction_slip", "length" }, &VehicleWheel::set_friction_slip);
	ClassDB::bind_method({ "get_friction_slip" }, &VehicleWheel::get_friction_slip);
	ClassDB::bind_method({ "is_in_contact" }, &VehicleWheel::is_in_contact);
	ClassDB::bind_method({ "set_roll_influence", "roll_influence" }, &VehicleWheel::set_roll_influence);
	ClassDB::bind_method({ "get_roll_influence" }, &VehicleWheel::get_roll_influence);
	ClassDB::bind_method({ "get_skidinfo" }, &VehicleWheel::get_skidinfo);
	ClassDB::bind_method({ "get_rpm" }, &VehicleWheel::get_rpm);
	ClassDB::bind_method({ "set_engine_force", "engine_force" }, &VehicleWheel::set_engine_force);
	ClassDB::bind_method({ "get_engine_force" }, &VehicleWheel::get_engine_force);
	ClassDB::bind_method({ "set_brake", "brake" }, &VehicleWheel::set_brake);
	ClassDB::bind_method({ "get_brake" }, &VehicleWheel::get_brake);
	ClassDB::bind_method({ "set_steering", "steering" }, &VehicleWheel::set_steering);
	ClassDB::bind_method({ "get_steering" }, &VehicleWheel::get_steering);

	// The setters of VehicleBody reach these values too, so a wheel's own setting lasts until the
	// body's next call that applies to it.
	BIND_GROUP("Per-Wheel Motion", "");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "engine_force", PROPERTY_HINT_RANGE, "0.00,1024.0,0.01,or_greater"), "set_engine_force",
			"get_engine_force");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "brake", PROPERTY_HINT_RANGE, "0.0,1.0,0.01"), "set_brake", "get_brake");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "steering", PROPERTY_HINT_RANGE, "-180,180.0,0.01"), "set_steering", "get_steering");
	BIND_GROUP("VehicleBody Motion", "");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "use_as_traction"), "set_use_as_traction", "is_used_as_traction");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "use_as_steering"), "set_use_as_steering", "is_used_as_steering");
	// The inspector cuts the prefix from the names; scenes store them whole, such as wheel_radius.
	BIND_GROUP("Wheel", "wheel_");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "wheel_roll_influence"), "set_roll_influence", "get_roll_influence");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "wheel_radius"), "set_radius", "get_radius");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "wheel_rest_length"), "set_suspension_rest_length", "get_suspension_rest_length");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "wheel_friction_slip"), "set_friction_slip", "get_friction_slip");
	BIND_GROUP("Suspension", "suspension_");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "suspension_travel"), "set_suspension_travel", "get_suspension_travel");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "suspension_stiffness"), "set_suspension_stiffness", "get_suspension_stiffness");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "suspension_max_force"), "set_suspension_max_force", "get_suspension_max_force");
	BIND_GROUP("Damping", "damping_");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "damping_compression"), "set_damping_compression", "get_damping_compression");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "damping_relaxation"), "set_damping_relaxation", "get_damping_relaxation");
}
