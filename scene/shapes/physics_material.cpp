/*
 * Exposes the friction and bounce of a surface, each with its flag, to scripts and the editor. The
 * setters bound here emit "changed" at every call, even when the value stays the same.
 */
#include "scene/shapes/physics_material.h"

#include "core/object/class_db.h"

void PhysicsMaterial::_bind_methods() {
	ClassDB::bind_method({ "set_friction", "friction" }, &PhysicsMaterial::set_friction);
	ClassDB::bind_method({ "get_friction" }, &PhysicsMaterial::get_friction);
	ClassDB::bind_method({ "set_rough", "rough" }, &PhysicsMaterial::set_rough);
	ClassDB::bind_method({ "is_rough" }, &PhysicsMaterial::is_rough);
	ClassDB::bind_method({ "set_bounce", "bounce" }, &PhysicsMaterial::set_bounce);
	ClassDB::bind_method({ "get_bounce" }, &PhysicsMaterial::get_bounce);
	ClassDB::bind_method({ "set_absorbent", "absorbent" }, &PhysicsMaterial::set_absorbent);
	ClassDB::bind_method({ "is_absorbent" }, &PhysicsMaterial::is_absorbent);

	// The properties find their methods by the names bound above, so both must be renamed
	// together. The range is a hint: set_friction() itself stores any number.
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "friction", PROPERTY_HINT_RANGE, "0,1,0.01"), "set_friction", "get_friction");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "rough"), "set_rough", "is_rough");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "bounce", PROPERTY_HINT_RANGE, "0,1,0.01"), "set_bounce", "get_bounce");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "absorbent"), "set_absorbent", "is_absorbent");
}
