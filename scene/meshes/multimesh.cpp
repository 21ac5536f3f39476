#include "scene/meshes/multimesh.h"

#include "servers/visual/visual_server.h"

MultiMesh::MultiMesh() {
	if (VisualServer *server = VisualServer::get_singleton()) {
		multimesh = server->multimesh_create();
	}
}

MultiMesh::~MultiMesh() {
	if (VisualServer *server = VisualServer::get_singleton(); server && multimesh.is_valid()) {
		server->free(multimesh);
	}
}
