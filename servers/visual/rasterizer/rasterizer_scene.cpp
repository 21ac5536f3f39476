/*
 * Turns a number of vertices or indices into the number of primitives they make.
 */
#include "servers/visual/rasterizer/rasterizer_scene.h"

int RasterizerScene::get_primitive_count(VisualServer::PrimitiveType p_primitive, int p_count) {
	switch (p_primitive) {
		case VisualServer::PRIMITIVE_LINES: return p_count / 2;
		case VisualServer::PRIMITIVE_LINE_STRIP: return p_count - 1;
		case VisualServer::PRIMITIVE_TRIANGLES: return p_count / 3;
		// Each vertex after the first two adds a triangle: 6 make 4.
		case VisualServer::PRIMITIVE_TRIANGLE_STRIP:
		case VisualServer::PRIMITIVE_TRIANGLE_FAN: return p_count - 2;
		default: return p_count;
	}
}
