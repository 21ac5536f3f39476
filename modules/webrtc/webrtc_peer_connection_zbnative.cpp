/*
 * Passes the calls of a peer connection to the function table that a native library has bound to
 * the object. `_create` makes the object first and then asks the default library to equip it, for
 * which there is the `NativeWebRTC::set_peer_connection` hook. In the other methods `USE_FUNCTION`
 * provides `library` or leaves with the given fallback. Numbers that come back are cast to the
 * engine's enums unchecked, so both sides must number them alike.
 */
#include "modules/webrtc/webrtc_peer_connection_zbnative.h"

// A library sees the engine's objects and values through these.
static quenra_object *to_native(Object *p_object) { return reinterpret_cast<quenra_object *>(p_object); }
static const quenra_dictionary *to_native(const Dictionary &p_dictionary) {
	// The library reads the engine's dictionary in place, so both types need the same layout; only
	// the size is checked here.
	static_assert(sizeof(Dictionary) == sizeof(quenra_dictionary));
	return reinterpret_cast<const quenra_dictionary *>(&p_dictionary);
}

WebRTCPeerConnection *WebRTCPeerConnectionZBNative::_create() {
	WebRTCPeerConnectionZBNative *obj = memnew(WebRTCPeerConnectionZBNative);
	const auto default_library = NativeWebRTC::get_library().use();
	// Every failure still returns the object, not null. Without a table it answers
	// STATE_DISCONNECTED, so `WebRTCMultiplayer::add_peer`, which wants STATE_NEW, turns it away.
	FAIL_IF_V(!default_library, obj, "Default ZBNative WebRTC implementation not defined.");
	FAIL_IF_V(!default_library->create_peer_connection, obj, "ZBNative default library has no constructor.");
	const Error err = Error(default_library->create_peer_connection(to_native(obj)));
	FAIL_IF_V(err != OK, obj, "ZBNative default library constructor returned an error.");
	return obj;
}

WebRTCPeerConnection::ConnectionState WebRTCPeerConnectionZBNative::get_connection_state() const {
	USE_FUNCTION(get_connection_state, STATE_DISCONNECTED);
	return ConnectionState(library->get_connection_state(library->data));
}

Error WebRTCPeerConnectionZBNative::initialize(const Dictionary &p_configuration) {
	USE_FUNCTION(initialize, ERR_UNCONFIGURED);
	return Error(library->initialize(library->data, to_native(p_configuration)));
}

Ref<WebRTCDataChannel> WebRTCPeerConnectionZBNative::create_data_channel(const String &p_label, const Dictionary &p_options) {
	USE_FUNCTION(create_data_channel, nullptr);
	// The text of `utf8()` lives only until the call returns, so a library that needs the label
	// longer must copy it.
	quenra_object *const channel = library->create_data_channel(library->data, p_label.utf8().get_data(), to_native(p_options));
	// An object that isn't a data channel becomes null here.
	return Object::cast_to<WebRTCDataChannel>(reinterpret_cast<Object *>(channel));
}

Error WebRTCPeerConnectionZBNative::create_offer() {
	USE_FUNCTION(create_offer, ERR_UNCONFIGURED);
	return Error(library->create_offer(library->data));
}

Error WebRTCPeerConnectionZBNative::set_remote_description(const String &p_type, const String &p_sdp) {
	USE_FUNCTION(set_remote_description, ERR_UNCONFIGURED);
	return Error(library->set_remote_description(library->data, p_type.utf8().get_data(), p_sdp.utf8().get_data()));
}

Error WebRTCPeerConnectionZBNative::set_local_description(const String &p_type, const String &p_sdp) {
	USE_FUNCTION(set_local_description, ERR_UNCONFIGURED);
	return Error(library->set_local_description(library->data, p_type.utf8().get_data(), p_sdp.utf8().get_data()));
}

Error WebRTCPeerConnectionZBNative::add_ice_candidate(const String &p_media, int p_index, const String &p_name) {
	USE_FUNCTION(add_ice_candidate, ERR_UNCONFIGURED);
	return Error(library->add_ice_candidate(library->data, p_media.utf8().get_data(), p_index, p_name.utf8().get_data()));
}

Error WebRTCPeerConnectionZBNative::poll() {
	USE_FUNCTION(poll, ERR_UNCONFIGURED);
	return Error(library->poll(library->data));
}

void WebRTCPeerConnectionZBNative::close() {
	USE_FUNCTION(close);
	library->close(library->data);
}
