/*
 * Makes HVKZSpace known to ClassDB; taking it down needs no work.
 */
#include "modules/zspace/register_types.h"

#include "core/object/class_db.h"
#include "modules/zspace/zspace.h"

void register_zspace_types() { ClassDB::register_class<HVKZSpace>(); }

void unregister_zspace_types() {}
