#include "scene/debugger/debugger_link.h"

#include "core/engine/os.h"
#include "core/engine/project_settings.h"
#include "core/formats/marshalls.h"
#include "core/network/ip.h"
#include "core/text/print_string.h"
#include "core/variant/value_depth.h"

DebuggerLink::DebuggerLink() {
	const int power = global_def("network/limits/packet_peer_stream/max_buffer_po2", 16, true);
	input.resize(1 << CLAMP(power, 10, 30));
}

DebuggerLink::~DebuggerLink() {
	constexpr int PATIENCE_MSEC = 1000;
	for (int i = 0; i < PATIENCE_MSEC && is_connected() && !output.empty(); ++i) {
		OS::get_singleton()->delay_usec(1000);
		_write();
	}
}

Error DebuggerLink::connect_to_host(const String &p_host, uint16_t p_port) {
	const IP_Address address = p_host.is_valid_ip_address() ? IP_Address(p_host) : IP::get_singleton()->resolve_hostname(p_host);
	tcp_client->connect_to_host(address, p_port);
	for (const int msec : { 1, 10, 100, 1000, 1000, 1000 }) {
		const int status = tcp_client->get_status();
		if (status == StreamPeerTCP::STATUS_CONNECTED) {
			print_verbose("Remote Debugger: Connected!");
			break;
		}
		OS::get_singleton()->delay_usec(msec * 1000);
		print_verbose("Remote Debugger: Connection failed with status: '" + itos(status) + "', retrying in " + itos(msec) + " msec.");
	}
	const int status = tcp_client->get_status();
	if (status != StreamPeerTCP::STATUS_CONNECTED) {
		PRINT_ERROR("Remote Debugger: Unable to connect. Status: " + itos(status) + ".");
		return FAILED;
	}
	// An answer must not wait until the other side has acknowledged the one before.
	tcp_client->set_no_delay(true);
	connected = true;
	return OK;
}

void DebuggerLink::_disconnect() {
	connected = false;
	tcp_client->disconnect_from_host();
	output.clear();
	output_sent = 0;
}

void DebuggerLink::_put(const Variant &p_value) {
	const int start = output.size();
	output.resize(start + LENGTH_SIZE);
	if (encode_variant(p_value, output) != OK || output.size() - start - LENGTH_SIZE > MAX_VALUE_SIZE) {
		output.resize(start + LENGTH_SIZE);
		encode_variant(Variant(), output);
	}
	encode_uint32(output.size() - start - LENGTH_SIZE, output.ptrw() + start);
}

void DebuggerLink::_write() {
	while (output_sent < output.size()) {
		int sent = 0;
		if (tcp_client->put_partial_data(output.ptr() + output_sent, output.size() - output_sent, sent) != OK) {
			_disconnect();
			return;
		}
		if (sent == 0) {
			return;
		}
		output_sent += sent;
	}
	output.clear();
	output_sent = 0;
}

void DebuggerLink::send(const String &p_message, const Array &p_values) {
	if (!is_connected()) {
		return;
	}
	if (output_sent > MAX_WAITING_SIZE) {
		std::copy(output.ptr() + output_sent, output.ptr() + output.size(), output.ptrw());
		output.resize(output.size() - output_sent);
		output_sent = 0;
	}
	// Lists that hold themselves are the project's own affair.
	const ValueDepth::Silence silence;
	_put(p_message);
	_put(p_values.size());
	for (const Variant &value : p_values) {
		_put(value);
	}
	_write();
}

void DebuggerLink::poll() {
	if (!is_connected()) {
		return;
	}
	_write();
	std::copy(input.ptr() + input_begin, input.ptr() + input_end, input.ptrw());
	input_end -= std::exchange(input_begin, 0);
	int received = 0;
	if (input_end < input.size() && tcp_client->get_partial_data(input.ptrw() + input_end, input.size() - input_end, received) != OK) {
		_disconnect();
	}
	input_end += received;
	if (input_end >= LENGTH_SIZE && decode_uint32(input.ptr()) > uint32_t(input.size() - LENGTH_SIZE)) {
		PRINT_ERROR("Remote Debugger: A command of " + uitos(decode_uint32(input.ptr())) + " bytes is too long. Disconnected.");
		input_end = 0;
		_disconnect();
	}
}

bool DebuggerLink::has_packet() const {
	const int size = input_end - input_begin - LENGTH_SIZE;
	return size >= 0 && decode_uint32(input.ptr() + input_begin) <= uint32_t(size);
}

Error DebuggerLink::take_packet(Variant &r_value) {
	FAIL_IF_V(!has_packet(), ERR_UNAVAILABLE);
	const uint8_t *packet = input.ptr() + input_begin + LENGTH_SIZE;
	const int size = int(decode_uint32(input.ptr() + input_begin));
	input_begin += LENGTH_SIZE + size;
	return decode_variant(r_value, packet, size);
}
