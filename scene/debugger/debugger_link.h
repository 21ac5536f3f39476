// The connection to the editor that watches the running project. `ScriptDebuggerRemote` owns it.
//
// Both sides send values in their binary form, each behind its length. A command is one array; a message is a name, a count and as many
// values. Nothing here waits for the other side: what it doesn't take at once is kept, and goes out with the next `poll` or `send`.
// Only the main thread calls, except for `is_connected`.
#pragma once

#include "core/network/stream_peer_tcp.h"

#include <atomic>

class DebuggerLink {
public:
	// Of one value, encoded.
	static constexpr int MAX_VALUE_SIZE = 8388604;

private:
	static constexpr int LENGTH_SIZE = 4;
	// With more than that on its way the other side doesn't keep up.
	static constexpr int MAX_WAITING_SIZE = 16 * 1024 * 1024;

	const Ref<StreamPeerTCP> tcp_client{ memnew(StreamPeerTCP) };
	std::atomic<bool> connected = false;
	// As large as the longest command. What came and was not taken yet lies between the two places.
	Vector<uint8_t> input;
	int input_begin = 0;
	int input_end = 0;
	// What was sent of it is dropped once all is sent.
	Vector<uint8_t> output;
	int output_sent = 0;

	void _put(const Variant &p_value);
	void _write();
	void _disconnect();

public:
	DebuggerLink();
	// Gives the other side a moment to take what is left.
	~DebuggerLink();

	// Waits for up to three seconds.
	Error connect_to_host(const String &p_host, uint16_t p_port);
	bool is_connected() const { return connected.load(std::memory_order_relaxed); }
	const Ref<StreamPeerTCP> &get_peer() const { return tcp_client; }

	// While the other side is behind, send only what it has asked for, and take no more commands.
	bool is_behind() const { return output.size() - output_sent > MAX_WAITING_SIZE; }
	// Objects travel as their ids. A value that is too large becomes nil.
	void send(const String &p_message, const Array &p_values = Array());

	// Reads and writes what can be done now.
	void poll();
	bool has_packet() const;
	Error take_packet(Variant &r_value);
};
