/*
 * Binds the setter and getter by name, then the `object_id` property that goes through those two
 * names.
 */
#include "core/object/encoded_object_as_id.h"

#include "core/object/class_db.h"

void EncodedObjectAsID::_bind_methods() {
	ClassDB::bind_method({ "set_object_id", "id" }, &EncodedObjectAsID::set_object_id);
	ClassDB::bind_method({ "get_object_id" }, &EncodedObjectAsID::get_object_id);
	BIND_PROPERTY(PropertyInfo(Variant::INT, "object_id"), "set_object_id", "get_object_id");
}
