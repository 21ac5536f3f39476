// A class's own record in the registry, for native libraries: they keep the function that makes objects of a class and the marker
// that tells them.
#pragma once

#include "core/object/class_db.h"

// Null for a class that isn't registered. Records stay where they are until `ClassDB::cleanup`.
const ClassDB::ClassInfo *get_class_record(const StringName &p_class);
