/*
 * Registers with ClassDB what scripts and the editor can reach of Spatial: its methods, four
 * notification constants, its properties with their groups, and one signal. Each method is bound
 * under a string, and the properties then name their setter and getter by those strings, not by
 * C++ pointers. A rename therefore has to be made in both places, and the compiler won't notice if
 * one is forgotten. Some strings lead to the same C++ method, so a change to that method shows
 * under each of its names.
 */
#include "core/object/class_db.h"
#include "scene/3d/spatial.h"
#include "scene/worlds/world.h"

void Spatial::_bind_methods() {
	// The first string is the name that callers use. The others name the arguments in the order of
	// the C++ parameters, as `look_at` below does with `target` and `up` for its two vectors.
	ClassDB::bind_method({ "set_transform", "local" }, &Spatial::set_transform);
	ClassDB::bind_method({ "get_transform" }, &Spatial::get_transform);
	ClassDB::bind_method({ "set_translation", "translation" }, &Spatial::set_translation);
	ClassDB::bind_method({ "get_translation" }, &Spatial::get_translation);
	ClassDB::bind_method({ "set_rotation", "euler" }, &Spatial::set_rotation);
	ClassDB::bind_method({ "get_rotation" }, &Spatial::get_rotation);
	ClassDB::bind_method({ "set_rotation_degrees", "euler_degrees" }, &Spatial::set_rotation_degrees);
	ClassDB::bind_method({ "get_rotation_degrees" }, &Spatial::get_rotation_degrees);
	ClassDB::bind_method({ "set_scale", "scale" }, &Spatial::set_scale);
	ClassDB::bind_method({ "get_scale" }, &Spatial::get_scale);
	ClassDB::bind_method({ "set_global_transform", "global" }, &Spatial::set_global_transform);
	// The same C++ setter under a second name. The `global_transform` property below refers to
	// this name and to `get_global_transform1`, so the pair is more than a duplicate: without it
	// the property would name methods that aren't bound.
	ClassDB::bind_method({ "set_global_transform1", "global" }, &Spatial::set_global_transform);
	ClassDB::bind_method({ "get_global_transform" }, &Spatial::get_global_transform);
	ClassDB::bind_method({ "get_global_transform1" }, &Spatial::get_global_transform);
	ClassDB::bind_method({ "get_parent_spatial" }, &Spatial::get_parent_spatial);
	ClassDB::bind_method({ "set_ignore_transform_notification", "enabled" }, &Spatial::set_ignore_transform_notification);
	ClassDB::bind_method({ "set_as_toplevel", "enable" }, &Spatial::set_as_toplevel);
	ClassDB::bind_method({ "is_set_as_toplevel" }, &Spatial::is_set_as_toplevel);
	ClassDB::bind_method({ "set_disable_scale", "disable" }, &Spatial::set_disable_scale);
	ClassDB::bind_method({ "is_scale_disabled" }, &Spatial::is_scale_disabled);
	ClassDB::bind_method({ "get_world" }, &Spatial::get_world);
	ClassDB::bind_method({ "set_global_translation", "global" }, &Spatial::set_global_translation);
	ClassDB::bind_method({ "get_global_translation" }, &Spatial::get_global_translation);
	ClassDB::bind_method({ "set_global_rotation_degree", "euler_degrees" }, &Spatial::set_global_rotation_degree);
	ClassDB::bind_method({ "get_global_rotation_degree" }, &Spatial::get_global_rotation_degree);
	ClassDB::bind_method({ "force_update_transform" }, &Spatial::force_update_transform);
	// Two names for one method; a caller of either gets the same update.
	ClassDB::bind_method({ "_update_gizmo" }, &Spatial::update_gizmo);
	ClassDB::bind_method({ "update_gizmo" }, &Spatial::update_gizmo);
	ClassDB::bind_method({ "set_gizmo", "gizmo" }, &Spatial::set_gizmo);
	ClassDB::bind_method({ "get_gizmo" }, &Spatial::get_gizmo);
	ClassDB::bind_method({ "set_visible", "visible" }, &Spatial::set_visible);
	ClassDB::bind_method({ "is_visible" }, &Spatial::is_visible);
	ClassDB::bind_method({ "is_visible_in_tree" }, &Spatial::is_visible_in_tree);
	ClassDB::bind_method({ "show" }, &Spatial::show);
	ClassDB::bind_method({ "hide" }, &Spatial::hide);
	ClassDB::bind_method({ "set_notify_local_transform", "enable" }, &Spatial::set_notify_local_transform);
	ClassDB::bind_method({ "is_local_transform_notification_enabled" }, &Spatial::is_local_transform_notification_enabled);
	ClassDB::bind_method({ "set_notify_transform", "enable" }, &Spatial::set_notify_transform);
	ClassDB::bind_method({ "is_transform_notification_enabled" }, &Spatial::is_transform_notification_enabled);
	ClassDB::bind_method({ "rotate", "axis", "angle" }, &Spatial::rotate);
	ClassDB::bind_method({ "global_rotate", "axis", "angle" }, &Spatial::global_rotate);
	ClassDB::bind_method({ "global_scale", "scale" }, &Spatial::global_scale);
	ClassDB::bind_method({ "global_translate", "offset" }, &Spatial::global_translate);
	ClassDB::bind_method({ "rotate_object_local", "axis", "angle" }, &Spatial::rotate_object_local);
	ClassDB::bind_method({ "scale_object_local", "scale" }, &Spatial::scale_object_local);
	// Shares its C++ method with `translate` below, so the two names can't differ in the space
	// they move in.
	ClassDB::bind_method({ "translate_object_local", "offset" }, &Spatial::translate);
	ClassDB::bind_method({ "rotate_x", "angle" }, &Spatial::rotate_x);
	ClassDB::bind_method({ "rotate_y", "angle" }, &Spatial::rotate_y);
	ClassDB::bind_method({ "rotate_z", "angle" }, &Spatial::rotate_z);
	ClassDB::bind_method({ "translate", "offset" }, &Spatial::translate);
	ClassDB::bind_method({ "orthonormalize" }, &Spatial::orthonormalize);
	ClassDB::bind_method({ "set_identity" }, &Spatial::set_identity);
	ClassDB::bind_method({ "look_at", "target", "up" }, &Spatial::look_at);
	ClassDB::bind_method({ "look_at_from_position", "position", "target", "up" }, &Spatial::look_at_from_position);
	ClassDB::bind_method({ "to_local", "global_point" }, &Spatial::to_local);
	ClassDB::bind_method({ "to_global", "local_point" }, &Spatial::to_global);
	ClassDB::bind_method({ "enable_outline", "enable" }, &Spatial::enable_outline);
	ClassDB::bind_method({ "set_outline_color", "color" }, &Spatial::set_outline_color);

	BIND_CONSTANT(NOTIFICATION_TRANSFORM_CHANGED);
	BIND_CONSTANT(NOTIFICATION_ENTER_WORLD);
	BIND_CONSTANT(NOTIFICATION_EXIT_WORLD);
	BIND_CONSTANT(NOTIFICATION_VISIBILITY_CHANGED);

	// Just these two flags, for the parts of the transform that are edited one by one:
	// translation, rotation in degrees and scale.
	constexpr uint32_t EDITOR_26 = PROPERTY_USAGE_EDITOR | PROPERTY_USAGE_BIT_26;
	// Called directly because this group passes usage flags of its own, while `BIND_GROUP`, used
	// for the later groups, is given just a name and a prefix.
	ClassDB::add_property_group(get_class_static(), "Transform", "", PROPERTY_USAGE_GROUP | PROPERTY_USAGE_BIT_26);
	// A usage of 0 sets no flag, so the property isn't marked for the editor, yet code can still
	// get and set it by name.
	BIND_PROPERTY(PropertyInfo(Variant::TRANSFORM, "global_transform", PROPERTY_HINT_NONE, "", 0), "set_global_transform1",
			"get_global_transform1");
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR3, "translation", PROPERTY_HINT_NONE, "", EDITOR_26), "set_translation", "get_translation");
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR3, "rotation_degrees", PROPERTY_HINT_NONE, "", EDITOR_26), "set_rotation_degrees",
			"get_rotation_degrees");
	// The rotation is registered in two units. The one in degrees carries the editor flags; this
	// one has none, so that the editor doesn't offer the same value twice.
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR3, "rotation", PROPERTY_HINT_NONE, "", 0), "set_rotation", "get_rotation");
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR3, "scale", PROPERTY_HINT_SCALE, "", EDITOR_26), "set_scale", "get_scale");
	// A group takes in the properties registered after it, up to the next group. The order of
	// these lines therefore decides under which heading a property is listed.
	BIND_GROUP("Matrix", "");
	BIND_PROPERTY(
			PropertyInfo(Variant::TRANSFORM, "transform", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_MARKED), "set_transform", "get_transform");
	BIND_GROUP("Visibility", "");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "visible"), "set_visible", "is_visible");
	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "gizmo", PROPERTY_HINT_RESOURCE_TYPE, "SpatialGizmo", 0), "set_gizmo", "get_gizmo");

	// Carries no arguments, so a listener has to ask the node whether it is visible now.
	BIND_SIGNAL(MethodInfo("visibility_changed"));
}
