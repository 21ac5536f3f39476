// Exchanges whole packets. A transport supplies four operations; arrays and values travel on top of them.
#pragma once

#include "core/containers/ring_buffer.h"
#include "core/network/stream_peer.h"

class PacketPeer : public Reference {
	OBJECT_CLASS(PacketPeer, Reference);

	// Of the last packet that a script took.
	Error packet_error = OK;
	bool allow_object_decoding = false;
	// Bytes of one value; a power of two.
	int encode_buffer_max_size = 8 * 1024 * 1024;

	Variant _bnd_get_var(bool p_allow_objects);
	PoolByteArray _get_packet();

protected:
	static void _bind_methods();

public:
	virtual int get_available_packet_count() const = 0;
	// The bytes stay the peer's own, until the next call on it.
	virtual Error get_packet(const uint8_t **r_buffer, int &r_buffer_size) = 0;
	virtual Error put_packet(const uint8_t *p_buffer, int p_buffer_size) = 0;
	virtual int get_max_packet_size() const = 0;

	virtual Error get_packet_bytes(PoolByteArray &r_buffer);
	// An empty array sends nothing.
	virtual Error put_packet_bytes(const PoolByteArray &p_buffer);
	// A packet that holds no value is taken all the same.
	virtual Error get_var(Variant &r_variant, bool p_allow_objects = false);
	virtual Error put_var(const Variant &p_packet, bool p_full_objects = false);

	Error get_packet_error() const { return packet_error; }
	// Whole objects pass both ways. Whoever sends them creates instances of any class here.
	void set_allow_object_decoding(bool p_enable) { allow_object_decoding = p_enable; }
	bool is_object_decoding_allowed() const { return allow_object_decoding; }
	// The most bytes that one sent value may take: from 1 KiB to 256 MiB, rounded up to a power of two.
	void set_encode_buffer_max_size(int p_max_size);
	int get_encode_buffer_max_size() const { return encode_buffer_max_size; }
};

// Packets over a stream: each is a 32-bit little-endian length, then its bytes. A packet that is longer than the other side's
// input buffer is reported and blocks the stream for good.
class PacketPeerStream : public PacketPeer {
	OBJECT_CLASS(PacketPeerStream, PacketPeer);

	static constexpr int LENGTH_SIZE = 4;
	static constexpr int MAX_BUFFER_POWER = 30;

	Ref<StreamPeer> peer;
	// What came and was not taken yet. Asking for the count reads from the stream.
	mutable RingBuffer<uint8_t> ring_buffer;
	// Half as large as the ring: it limits the packets, which have to fit there with their length.
	mutable Vector<uint8_t> input_buffer;
	mutable bool is_blocked = false;
	// The one that was taken last; sending leaves it alone.
	Vector<uint8_t> packet;
	Vector<uint8_t> output_buffer;

	void _resize_input(int p_power);
	Error _poll_buffer() const;
	uint32_t _get_length(int p_offset) const;

protected:
	static void _bind_methods();

public:
	PacketPeerStream();

	int get_available_packet_count() const override;
	Error get_packet(const uint8_t **r_buffer, int &r_buffer_size) override;
	Error put_packet(const uint8_t *p_buffer, int p_buffer_size) override;
	int get_max_packet_size() const override { return output_buffer.size(); }

	// Another stream drops what was read from the one before.
	void set_stream_peer(const Ref<StreamPeer> &p_peer);
	Ref<StreamPeer> get_stream_peer() const { return peer; }
	void set_input_buffer_max_size(int p_max_size);
	int get_input_buffer_max_size() const { return input_buffer.size() - LENGTH_SIZE; }
	void set_output_buffer_max_size(int p_max_size);
	int get_output_buffer_max_size() const { return output_buffer.size() - LENGTH_SIZE; }
};
