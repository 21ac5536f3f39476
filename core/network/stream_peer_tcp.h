// A TCP connection as a stream of bytes. It is a state machine that moves on only when its owner asks: call `get_status` until it leaves
// STATUS_CONNECTING.
//
// When the other side closes the connection the status becomes STATUS_NONE; when it breaks, STATUS_ERROR. `put_data` and `get_data`
// wait until all is done, the partial forms never wait; before the connection stands, all of them move nothing and say OK.
#pragma once

#include "core/network/net_socket.h"
#include "core/network/stream_peer.h"

class StreamPeerTCP : public StreamPeer {
	OBJECT_CLASS(StreamPeerTCP, StreamPeer);

public:
	enum Status : int {
		STATUS_NONE,
		STATUS_CONNECTING,
		STATUS_CONNECTED,
		STATUS_ERROR,
	};

private:
	// Null on a platform without sockets.
	Ref<NetSocket> _sock;
	// When connecting is given up, in ticks of milliseconds.
	uint64_t timeout = 0;
	Status status = STATUS_NONE;
	IP_Address peer_host;
	uint16_t peer_port = 0;

	void _start_timeout();
	Error _poll_connection();
	Error _prepare_transfer(bool &r_connected);
	Error _wait_to_transfer(NetSocket::PollType p_type);
	Error _write(const uint8_t *p_data, int p_bytes, int &r_sent, bool p_block);
	Error _read(uint8_t *p_buffer, int p_bytes, int &r_received, bool p_block);

	Error _connect_bind(const String &p_address, int p_port);
	String _get_connected_host_bind() const { return peer_host; }

protected:
	static void _bind_methods();

public:
	StreamPeerTCP();
	~StreamPeerTCP() override;

	Error connect_to_host(const IP_Address &p_host, uint16_t p_port);
	// Takes over a connection that a server's socket accepted.
	void accept_socket(const Ref<NetSocket> &p_sock, const IP_Address &p_host, uint16_t p_port);
	void disconnect_from_host();

	// True while connecting, too.
	bool is_connected_to_host() const;
	Status get_status();
	IP_Address get_connected_host() const { return peer_host; }
	uint16_t get_connected_port() const { return peer_port; }
	// Small writes go out at once.
	void set_no_delay(bool p_enabled);
	// Sleeps until there is something to read, or room to write, or a change of the connection that `get_status` then tells.
	// ERR_BUSY after so many seconds; -1 waits without limit.
	Error wait(NetSocket::PollType p_type, int p_timeout = -1) const;

	Error put_data(const uint8_t *p_data, int p_bytes) override;
	Error put_partial_data(const uint8_t *p_data, int p_bytes, int &r_sent) override;
	Error get_data(uint8_t *p_buffer, int p_bytes) override;
	Error get_partial_data(uint8_t *p_buffer, int p_bytes, int &r_received) override;
	int get_available_bytes() const override;
};
