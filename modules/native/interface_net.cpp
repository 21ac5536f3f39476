// Connections of all kinds. The functions are the same for both modules, but for WebRTC, which one of them has.
#include "modules/native/adapters.h"
#include "modules/native/bridges/native_webrtc.h"
#include "modules/native/bridges/network_peers.h"
#include "modules/native/interface.h"

// Used for two kinds of failure. The condition text is fixed and names the variable in
// set_interface, though the WebRTC setters, which have no such variable, report with it too.
static void report_wrong_object(const char *p_function) {
	report_native(p_function, "Condition \"!peer\" is true.", "The object is of another class. Nothing was changed.");
}

// A null from T::of is taken to mean an object of another class. The slots return nothing, so this
// report is the only sign that the interface wasn't set.
template <typename T, typename Interface>
static void set_interface(Object *p_object, const Interface *p_interface, const char *p_function) {
	if (T *const peer = T::of(p_object)) {
		peer->set_native_interface(p_interface);
	} else {
		report_wrong_object(p_function);
	}
}

static void fill_peers(quenra_ext_net_api_3_1 &r_net) {
	r_net.quenra_net_set_stream_peer_interface = from([](Object *p_object, const quenra_net_stream_peer_interface *p_interface) {
		set_interface<StreamPeerNative>(p_object, p_interface, "quenra_net_set_stream_peer_interface");
	});
	r_net.quenra_net_set_packet_peer_interface = from([](Object *p_object, const quenra_net_packet_peer_interface *p_interface) {
		set_interface<PacketPeerNative>(p_object, p_interface, "quenra_net_set_packet_peer_interface");
	});
	r_net.quenra_net_set_multiplayer_peer_interface = from([](Object *p_object, const quenra_net_multiplayer_peer_interface *p_interface) {
		set_interface<MultiplayerPeerNative>(p_object, p_interface, "quenra_net_set_multiplayer_peer_interface");
	});
}

static void fill_webrtc(quenra_ext_net_api_3_2 &r_net) {
	// No from() here: the types are already those of the slot, and a lambda without captures turns
	// into a function pointer by itself.
	r_net.quenra_net_set_webrtc_library = [](const quenra_net_webrtc_library *p_library) -> quenra_error {
		NativeWebRTC::set_library(p_library);
		return OK;
	};
	r_net.quenra_net_set_webrtc_peer_connection = from([](Object *p_object, const quenra_net_webrtc_peer_connection *p_connection) {
		// The hook itself can be empty, so it is tested before it is called. An empty hook and a
		// refused object end in the same report.
		if (!NativeWebRTC::set_peer_connection || !NativeWebRTC::set_peer_connection(p_object, p_connection)) {
			report_wrong_object("quenra_net_set_webrtc_peer_connection");
		}
	});
	r_net.quenra_net_set_webrtc_data_channel = from([](Object *p_object, const quenra_net_webrtc_data_channel *p_channel) {
		if (!NativeWebRTC::set_data_channel || !NativeWebRTC::set_data_channel(p_object, p_channel)) {
			report_wrong_object("quenra_net_set_webrtc_data_channel");
		}
	});
}

void fill_net(NativeInterface &r_interface, NativeTwin p_twin) {
	fill_peers(r_interface.net);
	if (p_twin == NativeTwin::ZBNATIVE) {
		fill_webrtc(r_interface.net_3_2);
		return;
	}
	// The error is how a library learns that there is no WebRTC here. The two setters below ignore
	// their arguments and report nothing.
	r_interface.net_3_2.quenra_net_set_webrtc_library = [](const quenra_net_webrtc_library *) -> quenra_error { return ERR_UNAVAILABLE; };
	r_interface.net_3_2.quenra_net_set_webrtc_peer_connection = [](quenra_object *, const quenra_net_webrtc_peer_connection *) {};
	r_interface.net_3_2.quenra_net_set_webrtc_data_channel = [](quenra_object *, const quenra_net_webrtc_data_channel *) {};
}
