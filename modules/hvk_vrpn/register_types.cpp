/*
 * Makes the four VRPN classes known to the class registry. No instance is made here: scripts
 * create their own clients and connect them.
 */
#include "modules/hvk_vrpn/register_types.h"

#include "core/object/class_db.h"
#include "modules/hvk_vrpn/hvk_vrpn_analog.h"
#include "modules/hvk_vrpn/hvk_vrpn_button.h"
#include "modules/hvk_vrpn/hvk_vrpn_text.h"
#include "modules/hvk_vrpn/hvk_vrpn_tracker.h"

void register_hvk_vrpn_types() {
	ClassDB::register_class<hvk::VrpnTrackerRemote>();
	ClassDB::register_class<hvk::VrpnButtonRemote>();
	ClassDB::register_class<hvk::VrpnAnalogRemote>();
	ClassDB::register_class<hvk::VrpnTextSender>();
}

void unregister_hvk_vrpn_types() {}
