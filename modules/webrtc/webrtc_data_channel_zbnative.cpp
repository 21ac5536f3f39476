/*
 * Passes the channel's own calls on to the function table that a native library has bound to the
 * object. `USE_FUNCTION` stands first in each of these methods: it provides `library`, or leaves
 * with the value given to it if there is no function to call. Reading and writing packets isn't
 * handled here but left to the base class.
 */
#include "modules/webrtc/webrtc_data_channel_zbnative.h"

#include "core/object/class_db.h"

void WebRTCDataChannelZBNative::set_write_mode(WriteMode p_mode) {
	USE_FUNCTION(set_write_mode);
	library->set_write_mode(library->data, p_mode);
}

WebRTCDataChannel::WriteMode WebRTCDataChannelZBNative::get_write_mode() const {
	// The fallback is the same mode that `_bind_methods` names as the property's default.
	USE_FUNCTION(get_write_mode, WRITE_MODE_BINARY);
	return WriteMode(library->get_write_mode(library->data));
}

bool WebRTCDataChannelZBNative::was_string_packet() const {
	USE_FUNCTION(was_string_packet, false);
	return library->was_string_packet(library->data);
}

WebRTCDataChannel::ChannelState WebRTCDataChannelZBNative::get_ready_state() const {
	USE_FUNCTION(get_ready_state, STATE_CLOSED);
	// The library's number is taken as it is, so it has to count like the enum: 0 connecting, 1
	// open, 2 closing, 3 closed.
	return ChannelState(library->get_ready_state(library->data));
}

String WebRTCDataChannelZBNative::get_label() const {
	USE_FUNCTION(get_label, "");
	return library->get_label(library->data);
}

bool WebRTCDataChannelZBNative::is_ordered() const {
	USE_FUNCTION(is_ordered, false);
	return library->is_ordered(library->data);
}

int WebRTCDataChannelZBNative::get_id() const {
	// Real ids start at 0, so -1 says that there is none.
	USE_FUNCTION(get_id, -1);
	return library->get_id(library->data);
}

int WebRTCDataChannelZBNative::get_max_packet_life_time() const {
	USE_FUNCTION(get_max_packet_life_time, -1);
	return library->get_max_packet_life_time(library->data);
}

int WebRTCDataChannelZBNative::get_max_retransmits() const {
	USE_FUNCTION(get_max_retransmits, -1);
	return library->get_max_retransmits(library->data);
}

String WebRTCDataChannelZBNative::get_protocol() const {
	USE_FUNCTION(get_protocol, "");
	return library->get_protocol(library->data);
}

bool WebRTCDataChannelZBNative::is_negotiated() const {
	USE_FUNCTION(is_negotiated, false);
	return library->is_negotiated(library->data);
}

Error WebRTCDataChannelZBNative::poll() {
	USE_FUNCTION(poll, ERR_UNCONFIGURED);
	return Error(library->poll(library->data));
}

void WebRTCDataChannelZBNative::close() {
	USE_FUNCTION(close);
	library->close(library->data);
}

void WebRTCDataChannelZBNative::_bind_methods() {
	// Asking an object without a library would report an error.
	ClassDB::set_property_default_value(get_class_static(), "write_mode", WRITE_MODE_BINARY);
}
