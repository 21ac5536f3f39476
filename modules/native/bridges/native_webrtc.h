// Where the C functions for WebRTC lead. The classes are those of `modules/webrtc/`, which puts its functions here when it is
// registered; libraries that start with the player offer themselves before that.
#pragma once

#include "modules/native/bridges/library_table.h"

struct NativeWebRTC {
	// Makes the connections that a project asks for. Null leaves none; the one before is told that it was replaced.
	static void set_library(const quenra_net_webrtc_library *p_library);
	static const LibraryTable<quenra_net_webrtc_library> &get_library();

	// False for an object of another class. A null table takes the present one back.
	static inline bool (*set_peer_connection)(Object *p_object, const quenra_net_webrtc_peer_connection *p_connection) = nullptr;
	static inline bool (*set_data_channel)(Object *p_object, const quenra_net_webrtc_data_channel *p_channel) = nullptr;
};
