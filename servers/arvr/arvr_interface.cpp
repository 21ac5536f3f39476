/*
 * Turns the two boolean properties of an interface, initialized and primary, into actions. The
 * first leads to `initialize` or `uninitialize` of the derived class. The second is not stored
 * here: it is asked of and changed in the `ARVRServer`, which holds one primary interface at a
 * time. The rest makes methods, properties and constants known to scripts.
 */
#include "servers/arvr/arvr_interface.h"

#include "core/object/class_db.h"
#include "servers/arvr/arvr_server.h"

// A value that already holds does nothing, so setting the property twice does not initialize the
// device twice. The result of `initialize` is not passed on; `is_initialized` tells afterwards
// whether it worked.
void ARVRInterface::set_is_initialized(bool p_initialized) {
	if (p_initialized == is_initialized()) {
		return;
	}
	if (p_initialized) {
		initialize();
	} else {
		uninitialize();
	}
}

bool ARVRInterface::is_primary() {
	ARVRServer *arvr_server = ARVRServer::get_singleton();
	FAIL_NULL_V(arvr_server, false);
	return arvr_server->get_primary_interface() == this;
}

void ARVRInterface::set_is_primary(bool p_enable) {
	ARVRServer *arvr_server = ARVRServer::get_singleton();
	FAIL_NULL(arvr_server);
	if (p_enable) {
		// Viewports are drawn through the primary interface, so one that is not initialized is
		// refused and the present one stays.
		FAIL_IF(!is_initialized());
		arvr_server->set_primary_interface(this);
	} else {
		// Clears only if this interface is the primary one; another keeps its place.
		arvr_server->clear_primary_interface_if(this);
	}
}

void ARVRInterface::_bind_methods() {
	ClassDB::bind_method({ "get_name" }, &ARVRInterface::get_name);
	ClassDB::bind_method({ "get_capabilities" }, &ARVRInterface::get_capabilities);
	ClassDB::bind_method({ "is_primary" }, &ARVRInterface::is_primary);
	ClassDB::bind_method({ "set_is_primary", "enable" }, &ARVRInterface::set_is_primary);
	ClassDB::bind_method({ "is_initialized" }, &ARVRInterface::is_initialized);
	ClassDB::bind_method({ "set_is_initialized", "initialized" }, &ARVRInterface::set_is_initialized);
	ClassDB::bind_method({ "initialize" }, &ARVRInterface::initialize);
	ClassDB::bind_method({ "uninitialize" }, &ARVRInterface::uninitialize);
	ClassDB::bind_method({ "get_tracking_status" }, &ARVRInterface::get_tracking_status);
	ClassDB::bind_method({ "get_render_targetsize" }, &ARVRInterface::get_render_targetsize);
	ClassDB::bind_method({ "is_stereo" }, &ARVRInterface::is_stereo);
	ClassDB::bind_method({ "get_anchor_detection_is_enabled" }, &ARVRInterface::get_anchor_detection_is_enabled);
	ClassDB::bind_method({ "set_anchor_detection_is_enabled", "enable" }, &ARVRInterface::set_anchor_detection_is_enabled);
	ClassDB::bind_method({ "get_camera_feed_id" }, &ARVRInterface::get_camera_feed_id);

	// The prefix collects the properties that follow and is left out of the names that the
	// inspector shows.
	BIND_GROUP("Interface", "interface_");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "interface_is_primary"), "set_is_primary", "is_primary");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "interface_is_initialized"), "set_is_initialized", "is_initialized");
	BIND_GROUP("AR", "ar_");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "ar_is_anchor_detection_enabled"), "set_anchor_detection_is_enabled",
			"get_anchor_detection_is_enabled");

	// Capabilities are bits that can be combined: stereo with an external picture is 2 + 8 = 10.
	// The eyes and tracking states further down are plain numbers, of which one holds at a time.
	BIND_ENUM_CONSTANT(ARVR_NONE);
	BIND_ENUM_CONSTANT(ARVR_MONO);
	BIND_ENUM_CONSTANT(ARVR_STEREO);
	BIND_ENUM_CONSTANT(ARVR_AR);
	BIND_ENUM_CONSTANT(ARVR_EXTERNAL);
	BIND_ENUM_CONSTANT(EYE_MONO);
	BIND_ENUM_CONSTANT(EYE_LEFT);
	BIND_ENUM_CONSTANT(EYE_RIGHT);
	BIND_ENUM_CONSTANT(ARVR_NORMAL_TRACKING);
	BIND_ENUM_CONSTANT(ARVR_EXCESSIVE_MOTION);
	BIND_ENUM_CONSTANT(ARVR_INSUFFICIENT_FEATURES);
	BIND_ENUM_CONSTANT(ARVR_UNKNOWN_TRACKING);
	BIND_ENUM_CONSTANT(ARVR_NOT_TRACKING);
}
