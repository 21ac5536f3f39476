// What every `WebSocketServer` really is. A connection is a `PendingPeer` until its handshake is through, and a `WSLPeer` from then on.
// Clients have a second for the handshake, of which long frames take little.
#pragma once

#include "core/network/tcp_server.h"
#include "modules/websocket/websocket_handshake.h"
#include "modules/websocket/websocket_server.h"
#include "modules/websocket/wsl_peer.h"

class WSLServer : public WebSocketServer {
public:
	class PendingPeer : public Reference {
		char request_bytes[WebSocketHandshake::MAX_SIZE];
		int req_pos = 0;
		String key;
		bool has_request = false;
		CharString response;
		int response_sent = 0;

		bool _parse_request(const Vector<String> &p_protocols);

	public:
		Ref<StreamPeerTCP> tcp;
		// The TCP stream, or the encrypted one on it.
		Ref<StreamPeer> connection;
		bool use_tls = false;
		// When it was looked at last, in ticks of milliseconds, and how long it has kept the server waiting.
		uint64_t looked_msec = 0;
		uint64_t waited_msec = 0;
		// Known when the handshake is through.
		String protocol;

		// Goes on with it. ERR_BUSY while more is to come.
		Error do_handshake(const Vector<String> &p_protocols);
		// To be asked after each try that has left it busy.
		bool has_time_left();
	};

private:
	WSLBufferSizes buffer_sizes = WSLBufferSizes::of_project("websocket_server");
	// The oldest first.
	List<Ref<PendingPeer>> _pending;
	Ref<TCP_Server> _server{ memnew(TCP_Server) };
	Vector<String> protocols;
	bool is_polling = false;
	// What the clients haven't read, or more: only counted anew when it seems too much.
	int64_t waiting_bytes = 0;

	Ref<WSLPeer> _find_peer(int p_peer_id) const;
	void _poll_peers();
	void _poll_pending();
	void _open_connection(const Ref<PendingPeer> &p_pending);
	void _take_connections();

public:
	~WSLServer() override;

	Error listen(int p_port, const Vector<String> &p_protocols, bool zb_mp_api) override;
	void stop() override;
	bool is_listening() const override { return _server->is_listening(); }
	bool has_peer(int p_peer_id) const override { return peers.has(p_peer_id); }
	IP_Address get_peer_address(int p_peer_id) const override;
	int get_peer_port(int p_peer_id) const override;
	void disconnect_peer(int p_peer_id, int p_code, const String &p_reason) override;

	int get_max_packet_size() const override { return (1 << buffer_sizes.out_buffer_power) - PROTO_SIZE; }
	void poll() override;
	Error set_buffers(int p_in_buffer_kb, int p_in_packets, int p_out_buffer_kb, int p_out_packets) override;
	Ref<WebSocketPeer> get_peer(int p_id) const override;

	// For its peers: a message has to wait. That may end connections, also the one that it is for.
	void _on_message_waiting(int64_t p_bytes);
};
