/*
 * Makes the one display server when first asked for it.
 */
#include "core/engine/display_server.h"

HVKDisplayServer *HVKDisplayServer::get_singleton() {
	static HVKDisplayServerWindows display_server;
	return &display_server;
}
