/*
 * Registers the generator's methods and properties with `ClassDB`, so that scripts reach them by
 * name. Each one passes straight on to the `PcgGenerator` that the object holds.
 */
#include "core/algorithms/random_number_generator.h"

#include "core/object/class_db.h"

void RandomNumberGenerator::_bind_methods() {
	ClassDB::bind_method({ "set_seed", "seed" }, &RandomNumberGenerator::set_seed);
	ClassDB::bind_method({ "get_seed" }, &RandomNumberGenerator::get_seed);
	ClassDB::bind_method({ "set_state", "state" }, &RandomNumberGenerator::set_state);
	ClassDB::bind_method({ "get_state" }, &RandomNumberGenerator::get_state);
	ClassDB::bind_method({ "randi" }, &RandomNumberGenerator::randi);
	ClassDB::bind_method({ "randf" }, &RandomNumberGenerator::randf);
	ClassDB::bind_method({ "randfn", "mean", "deviation" }, &RandomNumberGenerator::randfn, 0.0, 1.0);
	ClassDB::bind_method({ "randf_range", "from", "to" }, &RandomNumberGenerator::randf_range);
	ClassDB::bind_method({ "randi_range", "from", "to" }, &RandomNumberGenerator::randi_range);
	ClassDB::bind_method({ "randomize" }, &RandomNumberGenerator::randomize);

	// Setting the seed also starts the state anew, so whoever restores both has to set the state
	// last. After a draw, `seed` reads as the state before that draw.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "seed"), "set_seed", "get_seed");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "state"), "set_state", "get_state");
	// The real ones differ by object; a fixed one keeps editors from taking a seed for the default.
	ClassDB::set_property_default_value(get_class_static(), "seed", 0);
	ClassDB::set_property_default_value(get_class_static(), "state", 0);
}
