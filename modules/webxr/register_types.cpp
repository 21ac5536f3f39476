/*
 * Makes the WebXR interface known to the class database as a virtual class.
 */
#include "modules/webxr/register_types.h"

#include "core/object/class_db.h"
#include "modules/webxr/webxr_interface.h"

void register_webxr_types() { ClassDB::register_virtual_class<WebXRInterface>(); }

void unregister_webxr_types() {}
