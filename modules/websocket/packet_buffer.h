// A bounded queue of packets, each with a small value of type T that goes along. Lengths lie in one ring and bytes in another, so a
// connection allocates its room once.
#pragma once

#include "core/containers/ring_buffer.h"

template <typename T>
class PacketBuffer {
	struct _Packet {
		uint32_t size;
		T tag;
	};

	// The sizes of the packets add up to what `payload` holds.
	RingBuffer<_Packet> _packets;
	RingBuffer<uint8_t> payload;

public:
	// Powers of two; either ring holds one element less.
	void set_capacity(int p_packets_power, int p_payload_power) {
		_packets.resize(p_packets_power);
		payload.resize(p_payload_power);
	}
	// Drops everything, and the room for it.
	void reset() { set_capacity(0, 0); }
	int packet_count() const { return _packets.data_left(); }
	int get_bytes_left() const { return payload.space_left(); }

	// All of the packet or nothing.
	Error write_packet(const uint8_t *p_payload, uint32_t p_size, const T &p_info) {
		FAIL_IF_V(uint32_t(payload.space_left()) < p_size, ERR_OUT_OF_MEMORY);
		FAIL_IF_V(_packets.space_left() < 1, ERR_OUT_OF_MEMORY);
		_packets.write({ p_size, p_info });
		payload.write(p_payload, int(p_size));
		return OK;
	}

	// The oldest one, which must fit.
	Error read_packet(uint8_t *r_payload, int p_bytes, T &r_info, int &r_read) {
		FAIL_IF_V(_packets.data_left() < 1, ERR_UNAVAILABLE);
		_Packet packet;
		_packets.read(&packet, 1, false);
		FAIL_IF_V(p_bytes < int(packet.size), ERR_OUT_OF_MEMORY);
		_packets.advance_read(1);
		r_read = payload.read(r_payload, int(packet.size));
		r_info = packet.tag;
		return OK;
	}
};
