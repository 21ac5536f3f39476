// What every `WebSocketClient` really is: it connects by TCP, encrypts when asked, sends the request and checks the answer. From then on
// its `WSLPeer` has the stream.
#pragma once

#include "core/network/stream_peer_ssl.h"
#include "modules/websocket/websocket_client.h"
#include "modules/websocket/websocket_handshake.h"
#include "modules/websocket/wsl_peer.h"

class WSLClient : public WebSocketClient {
	WSLBufferSizes buffer_sizes = WSLBufferSizes::of_project("websocket_client");
	// Of the current connection, or the last one.
	Ref<WSLPeer> _peer{ memnew(WSLPeer) };
	Ref<StreamPeerTCP> _tcp_stream{ memnew(StreamPeerTCP) };
	// The TCP stream, or the encrypted one on it; null while idle.
	Ref<StreamPeer> _connection;
	CharString request_bytes;
	int _request_sent = 0;
	char _response_bytes[WebSocketHandshake::MAX_SIZE];
	int _response_pos = 0;
	String _key;
	String _host_name;
	Vector<String> protocols;
	bool use_tls = false;
	// From the server's answer until `poll` has told that the connection has ended.
	bool is_open = false;

	void _fail();
	void _poll_tls();
	void _do_handshake();
	bool _verify_headers(String &r_protocol) const;

public:
	~WSLClient() override;

	Error connect_to_host(const String &p_host, const String &p_path, uint16_t p_port, bool p_use_tls, const Vector<String> &p_protocols,
			const Vector<String> &p_custom_headers) override;
	void disconnect_from_host(int p_code, const String &p_reason) override;
	IP_Address get_connected_host() const override;
	uint16_t get_connected_port() const override;

	int get_max_packet_size() const override { return (1 << buffer_sizes.out_buffer_power) - PROTO_SIZE; }
	void poll() override;
	ConnectionStatus get_connection_status() const override;
	Error set_buffers(int p_in_buffer_kb, int p_in_packets, int p_out_buffer_kb, int p_out_packets) override;
	Ref<WebSocketPeer> get_peer(int p_peer_id) const override;
};
