#include "servers/visual/visual_server.h"

VisualServer *VisualServer::singleton = nullptr;

VisualServer::VisualServer() {
	singleton = this;
	_define_settings();
}
