/*
 * Shows the abstract data channel to scripts and works out, when a channel is made, how large its
 * input buffer should be; the bound methods are pure virtual, so a call from a script lands in the
 * implementation.
 */
#include "modules/webrtc/webrtc_data_channel.h"

#include "core/engine/project_settings.h"
#include "core/object/class_db.h"

#include <bit>

WebRTCDataChannel::WebRTCDataChannel() {
	const int kilobytes = global_def("network/limits/webrtc/max_channel_in_buffer_kb", 64);
	// Rounds up to a power of two, with 10 for the 1024 bytes of a kilobyte: 64 gives
	// bit_width(63) = 6 and a shift of 16, or 65536 bytes; 65 gives 7 and 17, or 131072. Less than
	// 1 counts as 1, since 0 - 1 would turn into a huge unsigned number.
	in_buffer_shift = 10 + std::bit_width(uint32_t(MAX(kilobytes, 1) - 1));
}

void WebRTCDataChannel::_bind_methods() {
	ClassDB::bind_method({ "poll" }, &WebRTCDataChannel::poll);
	ClassDB::bind_method({ "close" }, &WebRTCDataChannel::close);
	ClassDB::bind_method({ "was_string_packet" }, &WebRTCDataChannel::was_string_packet);
	ClassDB::bind_method({ "set_write_mode", "write_mode" }, &WebRTCDataChannel::set_write_mode);
	ClassDB::bind_method({ "get_write_mode" }, &WebRTCDataChannel::get_write_mode);
	ClassDB::bind_method({ "get_ready_state" }, &WebRTCDataChannel::get_ready_state);
	ClassDB::bind_method({ "get_label" }, &WebRTCDataChannel::get_label);
	ClassDB::bind_method({ "is_ordered" }, &WebRTCDataChannel::is_ordered);
	ClassDB::bind_method({ "get_id" }, &WebRTCDataChannel::get_id);
	ClassDB::bind_method({ "get_max_packet_life_time" }, &WebRTCDataChannel::get_max_packet_life_time);
	ClassDB::bind_method({ "get_max_retransmits" }, &WebRTCDataChannel::get_max_retransmits);
	ClassDB::bind_method({ "get_protocol" }, &WebRTCDataChannel::get_protocol);
	ClassDB::bind_method({ "is_negotiated" }, &WebRTCDataChannel::is_negotiated);

	BIND_PROPERTY(PropertyInfo(Variant::INT, "write_mode", PROPERTY_HINT_ENUM), "set_write_mode", "get_write_mode");

	BIND_ENUM_CONSTANT(WRITE_MODE_TEXT);
	BIND_ENUM_CONSTANT(WRITE_MODE_BINARY);
	BIND_ENUM_CONSTANT(STATE_CONNECTING);
	BIND_ENUM_CONSTANT(STATE_OPEN);
	BIND_ENUM_CONSTANT(STATE_CLOSING);
	BIND_ENUM_CONSTANT(STATE_CLOSED);
}
