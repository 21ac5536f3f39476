// Values over a TCP connection, each with its length in front, as `StreamPeer::put_var` writes them. It never waits: what can't go out
// yet is kept, also while the connection is being made, and a value is taken when all of it has come.
#pragma once

#include "core/network/stream_peer_tcp.h"

class MessageLink {
	// Of one value that comes, and of all that wait to go out. Beyond that the other side is lost.
	static constexpr int MAX_BYTES = 16 << 20;

	Ref<StreamPeerTCP> stream;
	Vector<uint8_t> incoming;
	Vector<uint8_t> outgoing;
	// How much of `incoming` was taken.
	int taken = 0;

	void _flush();
	void _receive();
	int _get_next_length() const;

public:
	MessageLink() = default;
	explicit MessageLink(const Ref<StreamPeerTCP> &p_stream) : stream(p_stream) {}

	// To be called once a frame, before anything else. False when the connection is gone.
	bool poll();
	void send(const Array &p_message);
	// False when there is no other. What isn't an array comes as an empty one.
	bool take(Array &r_message);
	void close();
};
