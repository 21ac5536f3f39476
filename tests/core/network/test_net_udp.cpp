/*
 * Tests datagrams over loopback, first between single peers and then through a server that gives
 * each sender a peer of its own. Helpers turn texts into packets and back, with an error shown as
 * text, so one comparison covers both. Peers of a server get their packets when the server is
 * polled, while a peer with its own socket can wait for them. The tests rely on loopback keeping
 * datagrams and their order.
 */
#include "core/network/udp_server.h"
#include "tests/loopback.h"
#include "tests/reports.h"

#include <gtest/gtest.h>

static void send(const Ref<PacketPeerUDP> &p_peer, const char *p_text) {
	EXPECT_EQ(p_peer->put_packet(reinterpret_cast<const uint8_t *>(p_text), int(strlen(p_text))), OK);
}

// Doesn't wait: an empty queue gives the error as text. The bytes are copied into the string, so
// the result doesn't depend on the peer's memory.
static std::string receive(const Ref<PacketPeerUDP> &p_peer) {
	const uint8_t *bytes;
	int size;
	const Error err = p_peer->get_packet(&bytes, size);
	return err == OK ? std::string(reinterpret_cast<const char *>(bytes), size) : "error " + std::to_string(err);
}

// Looks before it waits, so that a packet that is already there isn't waited for.
static std::string wait_and_receive(const Ref<PacketPeerUDP> &p_peer) {
	if (p_peer->get_available_packet_count() == 0) {
		p_peer->wait();
	}
	return receive(p_peer);
}

static Ref<PacketPeerUDP> make_peer(int p_dest_port) {
	Ref<PacketPeerUDP> peer{ memnew(PacketPeerUDP) };
	peer->set_dest_address(IP_Address("127.0.0.1"), p_dest_port);
	return peer;
}

TEST(NetUdp, PeersExchangeDatagrams) {
	Reports reports;
	const Silence silence;
	Ref<PacketPeerUDP> listener{ memnew(PacketPeerUDP) };
	EXPECT_EQ(listener->get_available_packet_count(), -1);
	EXPECT_EQ(listener->put_packet(nullptr, 0), ERR_UNCONFIGURED);
	const int port = listen_anywhere(*listener.ptr());
	Ref<PacketPeerUDP> second{ memnew(PacketPeerUDP) };
	EXPECT_EQ(second->listen(port, IP_Address("127.0.0.1")), ERR_UNAVAILABLE);

	const Ref<PacketPeerUDP> sender = make_peer(port);
	send(sender, "one");
	send(sender, "two");
	EXPECT_EQ(wait_and_receive(listener), "one");
	EXPECT_EQ(wait_and_receive(listener), "two");
	EXPECT_EQ(receive(listener), "error " + std::to_string(ERR_UNAVAILABLE));
	EXPECT_EQ(String(listener->get_packet_address()), "127.0.0.1");
	// The failed read above has not erased the address of the last packet, so the answer can go to
	// whoever sent it.
	listener->set_dest_address(listener->get_packet_address(), listener->get_packet_port());
	send(listener, "back");
	EXPECT_EQ(wait_and_receive(sender), "back");
}

// For a datagram to a closed port the system may send back a refusal, which a connected socket
// meets at its next call. Neither sending nor counting may fail because of it, and the same socket
// must work once somebody listens.
TEST(NetUdp, AnAbsentListenerIsNoFailure) {
	Ref<PacketPeerUDP> listener{ memnew(PacketPeerUDP) };
	const int port = listen_anywhere(*listener.ptr());
	listener->close();
	Ref<PacketPeerUDP> sender{ memnew(PacketPeerUDP) };
	EXPECT_EQ(sender->connect_to_host(IP_Address("127.0.0.1"), port), OK);
	send(sender, "lost");
	EXPECT_EQ(sender->get_available_packet_count(), 0);
	send(sender, "lost");
	send(sender, "lost");
	EXPECT_EQ(listener->listen(port, IP_Address("127.0.0.1")), OK);
	send(sender, "found");
	EXPECT_EQ(wait_and_receive(listener), "found");
}

TEST(NetUdp, AServerSortsBySender) {
	Ref<UDPServer> server{ memnew(UDPServer) };
	EXPECT_EQ(server->poll(), ERR_UNCONFIGURED);
	const int port = listen_anywhere(*server.ptr());
	const Ref<PacketPeerUDP> clients[] = { make_peer(port), make_peer(port) };
	Ref<PacketPeerUDP> peers[2];
	// One client speaks at a time, so peers[i] is the counterpart of clients[i]. The packet that
	// announced a client stays in its peer's queue.
	for (int i = 0; i < 2; ++i) {
		send(clients[i], "hello");
		while (!server->is_connection_available()) {
			ASSERT_EQ(server->poll(), OK);
		}
		peers[i] = server->take_connection();
		EXPECT_EQ(peers[i]->get_packet_port() == peers[0]->get_packet_port(), i == 0);
		EXPECT_EQ(receive(peers[i]), "hello");
	}
	// The packets of these peers arrive through the server's socket, so it is the server that has
	// to be polled.
	const auto wait_for = [&](int p_peer) {
		while (peers[p_peer]->get_available_packet_count() == 0) {
			server->poll();
		}
	};
	send(clients[0], "again");
	wait_for(0);
	EXPECT_EQ(receive(peers[0]), "again");
	EXPECT_EQ(peers[1]->get_available_packet_count(), 0);
	send(peers[0], "reply");
	EXPECT_EQ(wait_and_receive(clients[0]), "reply");
	EXPECT_EQ(clients[0]->get_packet_port(), port);

	// A peer that its owner dropped begins anew, and waits again until it is taken.
	peers[0].unref();
	send(clients[0], "new");
	while (!server->is_connection_available()) {
		server->poll();
	}
	// With no room for waiting peers, the one that was about to be taken is dropped too.
	server->set_max_pending_connections(0);
	EXPECT_FALSE(server->is_connection_available());
	send(clients[0], "refused");
	send(clients[1], "known");
	// The refused datagram was sent first, so once the known one is here the server has dealt with
	// both.
	wait_for(1);
	EXPECT_FALSE(server->is_connection_available());
	// Stopping cuts off peers that somebody still holds, and reading from them gives FAILED
	// instead of ERR_UNAVAILABLE.
	server->stop();
	EXPECT_FALSE(peers[1]->is_connected_to_host());
	EXPECT_EQ(receive(peers[1]), "error " + std::to_string(FAILED));
}
