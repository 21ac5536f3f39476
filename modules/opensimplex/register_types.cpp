/*
 * Makes the noise and its texture known to the class registry by name.
 */
#include "modules/opensimplex/register_types.h"

#include "core/object/class_db.h"
#include "modules/opensimplex/noise_texture.h"

void register_opensimplex_types() {
	ClassDB::register_class<OpenSimplexNoise>();
	ClassDB::register_class<NoiseTexture>();
}

void unregister_opensimplex_types() {}
