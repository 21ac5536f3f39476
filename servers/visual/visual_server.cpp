#include "servers/visual/visual_server.h"

VisualServer *VisualServer::singleton = nullptr;

// Settings ask for the features that the server has, which it can't tell before it is whole.
VisualServer::VisualServer() {
	_define_settings();
	singleton = this;
}
