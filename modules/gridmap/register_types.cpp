/*
 * Makes `GridMap` known to the class registry; unregistering does nothing.
 */
#include "modules/gridmap/register_types.h"

#include "core/object/class_db.h"
#include "modules/gridmap/grid_map.h"

void register_gridmap_types() { ClassDB::register_class<GridMap>(); }

void unregister_gridmap_types() {}
