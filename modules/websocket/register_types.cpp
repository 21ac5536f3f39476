#include "modules/websocket/register_types.h"

#include "core/engine/project_settings.h"
#include "core/object/class_db.h"
#include "modules/websocket/wsl_client.h"
#include "modules/websocket/wsl_server.h"

static void _define_limits(const String &p_side) {
	const struct {
		const char *name;
		int value;
		const char *range;
	} limits[] = {
		{ "max_in_buffer_kb", 64, "2,4096,1,or_greater" },
		{ "max_in_packets", 1024, "2,16384,1,or_greater" },
		{ "max_out_buffer_kb", 64, "2,4096,1,or_greater" },
		{ "max_out_packets", 1024, "2,16384,1,or_greater" },
	};
	for (const auto &limit : limits) {
		const String name = "network/limits/" + p_side + "/" + limit.name;
		global_def(name, limit.value);
		ProjectSettings::get_singleton()->set_custom_property_info(
				name, PropertyInfo(Variant::INT, name, PROPERTY_HINT_RANGE, limit.range));
	}
}

void register_websocket_types() {
	_define_limits("websocket_client");
	_define_limits("websocket_server");
	WebSocketPeer::_create = []() -> WebSocketPeer * { return memnew(WSLPeer); };
	WebSocketClient::_create = []() -> WebSocketClient * { return memnew(WSLClient); };
	WebSocketServer::_create = []() -> WebSocketServer * { return memnew(WSLServer); };
	ClassDB::register_virtual_class<WebSocketMultiplayerPeer>();
	ClassDB::register_custom_instance_class<WebSocketServer>();
	ClassDB::register_custom_instance_class<WebSocketClient>();
	ClassDB::register_custom_instance_class<WebSocketPeer>();
}

void unregister_websocket_types() {}
