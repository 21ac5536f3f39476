#pragma once

void register_websocket_types();
void unregister_websocket_types();
