#include "modules/native/bridges/native_webrtc.h"

static LibraryTable<quenra_net_webrtc_library> &get_table() {
	// Never freed: a library that nobody closes is still there when the process ends.
	static LibraryTable<quenra_net_webrtc_library> &table = *new LibraryTable<quenra_net_webrtc_library>;
	return table;
}

void NativeWebRTC::set_library(const quenra_net_webrtc_library *p_library) {
	{
		const auto former = get_table().use();
		get_table().set(nullptr);
		if (former && former->unregistered) {
			former->unregistered();
		}
	}
	get_table().set(p_library);
}

const LibraryTable<quenra_net_webrtc_library> &NativeWebRTC::get_library() { return get_table(); }
