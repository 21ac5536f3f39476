#include "modules/webrtc/webrtc_data_channel_zbnative.h"

#include "core/object/class_db.h"

void WebRTCDataChannelZBNative::set_write_mode(WriteMode p_mode) {
	FAIL_IF(interface == 0);
	interface->set_write_mode(interface->data, p_mode);
}

WebRTCDataChannel::WriteMode WebRTCDataChannelZBNative::get_write_mode() const {
	FAIL_IF_V(interface == 0, WRITE_MODE_BINARY);
	return WriteMode(interface->get_write_mode(interface->data));
}

bool WebRTCDataChannelZBNative::was_string_packet() const {
	FAIL_IF_V(interface == 0, false);
	return interface->was_string_packet(interface->data);
}

WebRTCDataChannel::ChannelState WebRTCDataChannelZBNative::get_ready_state() const {
	FAIL_IF_V(interface == 0, STATE_CLOSED);
	return ChannelState(interface->get_ready_state(interface->data));
}

String WebRTCDataChannelZBNative::get_label() const {
	FAIL_IF_V(interface == 0, "");
	return interface->get_label(interface->data);
}

bool WebRTCDataChannelZBNative::is_ordered() const {
	FAIL_IF_V(interface == 0, false);
	return interface->is_ordered(interface->data);
}

int WebRTCDataChannelZBNative::get_id() const {
	FAIL_IF_V(interface == 0, -1);
	return interface->get_id(interface->data);
}

int WebRTCDataChannelZBNative::get_max_packet_life_time() const {
	FAIL_IF_V(interface == 0, -1);
	return interface->get_max_packet_life_time(interface->data);
}

int WebRTCDataChannelZBNative::get_max_retransmits() const {
	FAIL_IF_V(interface == 0, -1);
	return interface->get_max_retransmits(interface->data);
}

String WebRTCDataChannelZBNative::get_protocol() const {
	FAIL_IF_V(interface == 0, "");
	return interface->get_protocol(interface->data);
}

bool WebRTCDataChannelZBNative::is_negotiated() const {
	FAIL_IF_V(interface == 0, false);
	return interface->is_negotiated(interface->data);
}

Error WebRTCDataChannelZBNative::poll() {
	FAIL_IF_V(interface == 0, ERR_UNCONFIGURED);
	return Error(interface->poll(interface->data));
}

void WebRTCDataChannelZBNative::close() {
	FAIL_IF(interface == 0);
	interface->close(interface->data);
}

int WebRTCDataChannelZBNative::get_available_packet_count() const {
	FAIL_IF_V(interface == 0, 0);
	return interface->get_available_packet_count(interface->data);
}

Error WebRTCDataChannelZBNative::get_packet(const uint8_t **r_buffer, int &r_buffer_size) {
	FAIL_IF_V(interface == 0, ERR_UNCONFIGURED);
	return Error(interface->get_packet(interface->data, r_buffer, &r_buffer_size));
}

Error WebRTCDataChannelZBNative::put_packet(const uint8_t *p_buffer, int p_buffer_size) {
	FAIL_IF_V(interface == 0, ERR_UNCONFIGURED);
	return Error(interface->put_packet(interface->data, p_buffer, p_buffer_size));
}

int WebRTCDataChannelZBNative::get_max_packet_size() const {
	FAIL_IF_V(interface == 0, 0);
	return interface->get_max_packet_size(interface->data);
}

void WebRTCDataChannelZBNative::_bind_methods() {
	// Asking an object without a library would report an error.
	ClassDB::set_property_default_value(get_class_static(), "write_mode", WRITE_MODE_BINARY);
}
