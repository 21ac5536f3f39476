// Streams, packets and multiplayer connections of native libraries, which bind a table of functions to the object. Without one
// everything fails with a report. Modules register classes that derive from these.
#pragma once

#include "core/network/networked_multiplayer_peer.h"
#include "modules/native/bridges/library_table.h"

class StreamPeerNative : public StreamPeer {
	LibraryTable<quenra_net_stream_peer_interface> interface;

public:
	// Null for an object of another class.
	static StreamPeerNative *of(Object *p_object) { return cast_to_bridge<StreamPeerNative>(p_object, "StreamPeer"); }
	void set_native_interface(const quenra_net_stream_peer_interface *p_interface) { interface.set(p_interface); }

	Error put_data(const uint8_t *p_data, int p_bytes) override;
	Error put_partial_data(const uint8_t *p_data, int p_bytes, int &r_sent) override;
	Error get_data(uint8_t *p_buffer, int p_bytes) override;
	Error get_partial_data(uint8_t *p_buffer, int p_bytes, int &r_received) override;
	int get_available_bytes() const override;
};

// What the tables for packets have in common, for a class that derives from `PacketPeer`.
template <typename Base, typename Table>
class PacketPeerBridge : public Base {
protected:
	LibraryTable<Table> interface;

public:
	int get_available_packet_count() const override {
		USE_FUNCTION(get_available_packet_count, 0);
		return library->get_available_packet_count(library->data);
	}
	Error get_packet(const uint8_t **r_buffer, int &r_buffer_size) override {
		USE_FUNCTION(get_packet, ERR_UNCONFIGURED);
		return Error(library->get_packet(library->data, r_buffer, &r_buffer_size));
	}
	Error put_packet(const uint8_t *p_buffer, int p_buffer_size) override {
		USE_FUNCTION(put_packet, ERR_UNCONFIGURED);
		return Error(library->put_packet(library->data, p_buffer, p_buffer_size));
	}
	int get_max_packet_size() const override {
		USE_FUNCTION(get_max_packet_size, 0);
		return library->get_max_packet_size(library->data);
	}
};

class PacketPeerNative : public PacketPeerBridge<PacketPeer, quenra_net_packet_peer_interface> {
public:
	static PacketPeerNative *of(Object *p_object) { return cast_to_bridge<PacketPeerNative>(p_object, "PacketPeer"); }
	void set_native_interface(const quenra_net_packet_peer_interface *p_interface) { interface.set(p_interface); }
};

class MultiplayerPeerNative : public PacketPeerBridge<NetworkedMultiplayerPeer, quenra_net_multiplayer_peer_interface> {
protected:
	// Asking an object without a library would report an error.
	template <typename T>
	static void bind_defaults_of() {
		ClassDB::set_property_default_value(T::get_class_static(), "transfer_mode", TRANSFER_MODE_UNRELIABLE);
		ClassDB::set_property_default_value(T::get_class_static(), "refuse_new_connections", true);
	}

public:
	static MultiplayerPeerNative *of(Object *p_object) { return cast_to_bridge<MultiplayerPeerNative>(p_object, "MultiplayerPeer"); }
	void set_native_interface(const quenra_net_multiplayer_peer_interface *p_interface) { interface.set(p_interface); }

	void set_transfer_mode(TransferMode p_mode) override;
	TransferMode get_transfer_mode() const override;
	void set_target_peer(int p_peer_id) override;
	int get_packet_peer() const override;
	bool is_server() const override;
	void poll() override;
	int get_unique_id() const override;
	void set_refuse_new_connections(bool p_enable) override;
	bool is_refusing_new_connections() const override;
	ConnectionStatus get_connection_status() const override;
};
