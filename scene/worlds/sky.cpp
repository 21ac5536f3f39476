/*
 * Checks and stores the size of the reflections, has the concrete sky apply it at once, and makes
 * the setting known to scripts.
 */
#include "scene/worlds/sky.h"

#include "core/object/class_db.h"

void Sky::set_radiance_size(RadianceSize p_size) {
	FAIL_INDEX(p_size, RADIANCE_SIZE_MAX);
	radiance_size = p_size;
	_apply_radiance();
}

void Sky::_bind_methods() {
	ClassDB::bind_method({ "set_radiance_size", "size" }, &Sky::set_radiance_size);
	ClassDB::bind_method({ "get_radiance_size" }, &Sky::get_radiance_size);

	// The names follow the order of the enum, whose value is the index: 2 is 128, just as 32 << 2
	// is.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "radiance_size", PROPERTY_HINT_ENUM, "32,64,128,256,512,1024,2048"), "set_radiance_size",
			"get_radiance_size");

	BIND_ENUM_CONSTANT(RADIANCE_SIZE_32);
	BIND_ENUM_CONSTANT(RADIANCE_SIZE_64);
	BIND_ENUM_CONSTANT(RADIANCE_SIZE_128);
	BIND_ENUM_CONSTANT(RADIANCE_SIZE_256);
	BIND_ENUM_CONSTANT(RADIANCE_SIZE_512);
	BIND_ENUM_CONSTANT(RADIANCE_SIZE_1024);
	BIND_ENUM_CONSTANT(RADIANCE_SIZE_2048);
	BIND_ENUM_CONSTANT(RADIANCE_SIZE_MAX);
}
