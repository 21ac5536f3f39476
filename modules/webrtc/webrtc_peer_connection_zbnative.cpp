#include "modules/webrtc/webrtc_peer_connection_zbnative.h"

// A library sees the engine's objects and values through these.
static quenra_object *to_native(Object *p_object) { return reinterpret_cast<quenra_object *>(p_object); }
static const quenra_dictionary *to_native(const Dictionary &p_dictionary) {
	static_assert(sizeof(Dictionary) == sizeof(quenra_dictionary));
	return reinterpret_cast<const quenra_dictionary *>(&p_dictionary);
}

WebRTCPeerConnection *WebRTCPeerConnectionZBNative::_create() {
	WebRTCPeerConnectionZBNative *obj = memnew(WebRTCPeerConnectionZBNative);
	FAIL_IF_V(!default_library, obj, "Default ZBNative WebRTC implementation not defined.");
	const Error err = Error(default_library->create_peer_connection(to_native(obj)));
	FAIL_IF_V(err != OK, obj, "ZBNative default library constructor returned an error.");
	return obj;
}

Error WebRTCPeerConnectionZBNative::set_default_library(const quenra_net_webrtc_library *p_library) {
	if (const quenra_net_webrtc_library *former = std::exchange(default_library, nullptr)) {
		former->unregistered();
	}
	default_library = p_library;
	return OK;
}

WebRTCPeerConnection::ConnectionState WebRTCPeerConnectionZBNative::get_connection_state() const {
	FAIL_IF_V(interface == 0, STATE_DISCONNECTED);
	return ConnectionState(interface->get_connection_state(interface->data));
}

Error WebRTCPeerConnectionZBNative::initialize(const Dictionary &p_configuration) {
	FAIL_IF_V(interface == 0, ERR_UNCONFIGURED);
	return Error(interface->initialize(interface->data, to_native(p_configuration)));
}

Ref<WebRTCDataChannel> WebRTCPeerConnectionZBNative::create_data_channel(const String &p_label, const Dictionary &p_options) {
	FAIL_IF_V(interface == 0, nullptr);
	quenra_object *const channel = interface->create_data_channel(interface->data, p_label.utf8().get_data(), to_native(p_options));
	return Object::cast_to<WebRTCDataChannel>(reinterpret_cast<Object *>(channel));
}

Error WebRTCPeerConnectionZBNative::create_offer() {
	FAIL_IF_V(interface == 0, ERR_UNCONFIGURED);
	return Error(interface->create_offer(interface->data));
}

Error WebRTCPeerConnectionZBNative::set_remote_description(const String &p_type, const String &p_sdp) {
	FAIL_IF_V(interface == 0, ERR_UNCONFIGURED);
	return Error(interface->set_remote_description(interface->data, p_type.utf8().get_data(), p_sdp.utf8().get_data()));
}

Error WebRTCPeerConnectionZBNative::set_local_description(const String &p_type, const String &p_sdp) {
	FAIL_IF_V(interface == 0, ERR_UNCONFIGURED);
	return Error(interface->set_local_description(interface->data, p_type.utf8().get_data(), p_sdp.utf8().get_data()));
}

Error WebRTCPeerConnectionZBNative::add_ice_candidate(const String &p_media, int p_index, const String &p_name) {
	FAIL_IF_V(interface == 0, ERR_UNCONFIGURED);
	return Error(interface->add_ice_candidate(interface->data, p_media.utf8().get_data(), p_index, p_name.utf8().get_data()));
}

Error WebRTCPeerConnectionZBNative::poll() {
	FAIL_IF_V(interface == 0, ERR_UNCONFIGURED);
	return Error(interface->poll(interface->data));
}

void WebRTCPeerConnectionZBNative::close() {
	FAIL_IF(interface == 0);
	interface->close(interface->data);
}
