// A WebSocket connection by means of the wslay library, which makes frames of messages and answers pings.
//
// The client or server that owns it makes the handshake, binds the connection with `make_context`, polls the peer and hears from it
// inside that. Its handlers may close, drop or poll the peer.
#pragma once

#include "core/network/stream_peer_tcp.h"
#include "modules/websocket/packet_buffer.h"
#include "modules/websocket/websocket_peer.h"

#include <wslay/wslay.h>

class WebSocketMultiplayerPeer;
class WSLPeer;

// The room that a connection gets, in powers of two.
struct WSLBufferSizes {
	int in_buffer_power;
	int in_packets_power;
	int out_buffer_power;
	int out_packets_power;

	// Kibibytes and numbers of messages, which are rounded up.
	WSLBufferSizes(int p_in_buffer_kb, int p_in_packets, int p_out_buffer_kb, int p_out_packets);
	// As the project has set them for "websocket_client" or "websocket_server".
	static WSLBufferSizes of_project(const String &p_side);
};

// What the library's callbacks know of a connection. It may outlive its peer, until the pass that runs ends.
struct WSLConnectionData {
	bool in_poll = false;
	bool release_pending = false;
	// Whether anybody is to hear of what comes.
	bool owner_alive = false;
	bool server_side = false;
	// By this side: messages are ignored from then on.
	bool close_started = false;
	// A `WebSocketServer` or a `WebSocketClient`.
	WebSocketMultiplayerPeer *owner = nullptr;
	WSLPeer *peer = nullptr;
	// Frames travel on the one, which may be encrypted; the other tells addresses.
	Ref<StreamPeer> stream;
	Ref<StreamPeerTCP> tcp;
	int peer_id = 1;
	wslay_event_context_ptr context = nullptr;

	// What one pass may still take, so that a fast sender doesn't hold up the frame.
	int bytes_left = 0;
	int messages_left = 0;
	// In ticks of microseconds.
	uint64_t end_usec = 0;
	// When bytes went out last, in ticks of milliseconds.
	uint64_t sent_msec = 0;
	// Since when there has been no room for messages, likewise; 0 while there is.
	uint64_t full_msec = 0;
	// Messages that nobody had read at the last look, once the connection is over; -1 before.
	int unread_at_end = -1;
};

class WSLPeer : public WebSocketPeer {
	static const wslay_event_callbacks conn_callbacks;

	// Null while not connected.
	WSLConnectionData *_data = nullptr;
	// 1 for text; the same goes with each packet.
	uint8_t _last_was_text = 0;
	PacketBuffer<uint8_t> incoming;
	// Where the packet lies that was taken last.
	Vector<uint8_t> last_packet;
	// Messages that may wait, and bytes of one.
	int max_incoming = 0;
	int largest_incoming = 0;
	WriteMode write_mode = WRITE_MODE_BINARY;
	// What may wait for the other side to read it.
	size_t max_waiting_bytes = 0;
	size_t max_waiting_messages = 0;

	static ssize_t conn_recv_callback(wslay_event_context_ptr p_context, uint8_t *r_buffer, size_t p_length, int, void *p_data);
	static ssize_t conn_send_callback(wslay_event_context_ptr p_context, const uint8_t *p_bytes, size_t p_length, int, void *p_data);
	static int conn_genmask_callback(wslay_event_context_ptr, uint8_t *r_buffer, size_t p_length, void *);
	static void conn_msg_recv_callback(wslay_event_context_ptr p_context, const wslay_event_on_msg_recv_arg *p_message, void *p_data);
	static void release_data(WSLConnectionData **p_data);

	bool _is_too_slow() const;
	bool _has_room() const;
	bool _is_over() const;
	void _end();

public:
	~WSLPeer() override;

	// Of the other side's close frame; -1 until that comes.
	int received_close_code = -1;
	String received_close_reason;

	// Takes the record over.
	void make_context(WSLConnectionData *p_data, const WSLBufferSizes &p_sizes);
	void poll();
	// Without waiting for the other side's answer.
	virtual void close_immediately();
	// The other side reads too slowly. Packets that were taken stay valid.
	void give_up();
	// For an owner that goes: nobody hears of what still comes.
	void detach();

	// What the other side hasn't read, as it lies in memory, and when it last took something, in ticks of milliseconds.
	int64_t get_waiting_bytes() const;
	uint64_t get_sent_msec() const { return _data ? _data->sent_msec : 0; }

	int get_available_packet_count() const override { return _data ? incoming.packet_count() : 0; }
	Error get_packet(const uint8_t **r_buffer, int &r_buffer_size) override;
	Error put_packet(const uint8_t *p_buffer, int p_buffer_size) override;
	int get_max_packet_size() const override { return last_packet.size(); }

	WriteMode get_write_mode() const override { return write_mode; }
	void set_write_mode(WriteMode p_mode) override { write_mode = p_mode; }
	void close(int p_code = 1000, const String &p_reason = "") override;
	bool is_connected_to_host() const override { return _data; }
	IP_Address get_connected_host() const override;
	uint16_t get_connected_port() const override;
	bool was_string_packet() const override { return _last_was_text; }
	void set_no_delay(bool p_enabled) override;
};
