/*
 * Registers the UPnP classes with `ClassDB`; shutdown has nothing to undo.
 */
#include "modules/upnp/register_types.h"

#include "core/object/class_db.h"
#include "modules/upnp/upnp.h"

void register_upnp_types() {
	ClassDB::register_class<UPNP>();
	ClassDB::register_class<UPNPDevice>();
}

void unregister_upnp_types() {}
