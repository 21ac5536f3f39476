#include "modules/opensimplex/register_types.h"

#include "core/class_db.h"
#include "modules/opensimplex/open_simplex_noise.h"

void register_opensimplex_types() { ClassDB::register_class<OpenSimplexNoise>(); }

void unregister_opensimplex_types() {}
