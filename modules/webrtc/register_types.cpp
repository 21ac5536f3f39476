/*
 * Registers the WebRTC classes and wires up native libraries: `_create` makes
 * `WebRTCPeerConnection` produce the class backed by a library, and the two `NativeWebRTC` hooks
 * let a library hand its function table to an object.
 */
#include "modules/webrtc/register_types.h"

#include "core/engine/project_settings.h"
#include "core/object/class_db.h"
#include "modules/webrtc/webrtc_data_channel_zbnative.h"
#include "modules/webrtc/webrtc_multiplayer.h"
#include "modules/webrtc/webrtc_peer_connection_zbnative.h"

// A library passes a plain object, so its class is checked first: one of another class is left
// alone and gives false. True means that the setter ran, also with a null table, which unbinds.
template <typename T, auto SETTER, typename Table>
static bool bind_table(Object *p_object, const Table *p_table) {
	T *const object = Object::cast_to<T>(p_object);
	if (object) {
		(object->*SETTER)(p_table);
	}
	return object;
}

void register_webrtc_types() {
	const String limit = "network/limits/webrtc/max_channel_in_buffer_kb";
	global_def(limit, 64);
	ProjectSettings::get_singleton()->set_custom_property_info(
			limit, PropertyInfo(Variant::INT, limit, PROPERTY_HINT_RANGE, "2,4096,1,or_greater"));
	WebRTCPeerConnection::_create = WebRTCPeerConnectionZBNative::_create;
	ClassDB::register_custom_instance_class<WebRTCPeerConnection>();
	ClassDB::register_class<WebRTCPeerConnectionZBNative>();
	ClassDB::register_class<WebRTCDataChannelZBNative>();
	ClassDB::register_virtual_class<WebRTCDataChannel>();
	ClassDB::register_class<WebRTCMultiplayer>();
	NativeWebRTC::set_peer_connection =
			bind_table<WebRTCPeerConnectionZBNative, &WebRTCPeerConnectionZBNative::set_native_webrtc_peer_connection>;
	NativeWebRTC::set_data_channel = bind_table<WebRTCDataChannelZBNative, &WebRTCDataChannelZBNative::set_native_webrtc_data_channel>;
}

void unregister_webrtc_types() {}
