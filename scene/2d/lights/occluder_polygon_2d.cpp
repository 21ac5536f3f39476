/*
 * Holds an outline and mirrors it in a polygon on the rendering server, which occluders refer to
 * by RID. Points and closed flag form one shape there and are sent together; the cull mode goes
 * separately. Changes of the shape are also announced with the changed signal.
 */
#include "scene/2d/lights/occluder_polygon_2d.h"

#include "core/object/class_db.h"

OccluderPolygon2D::OccluderPolygon2D() {
	if (VisualServer *server = VisualServer::get_singleton()) {
		polygon_rid = server->canvas_occluder_polygon_create();
	}
}

OccluderPolygon2D::~OccluderPolygon2D() {
	if (VisualServer *server = VisualServer::get_singleton(); server && polygon_rid.is_valid()) {
		server->free(polygon_rid);
	}
}

// Sends and announces even an outline equal to the old one. An empty array is sent too, which
// clears the shape.
void OccluderPolygon2D::set_polygon(const PoolVector2Array &p_polygon) {
	polygon = p_polygon;
	VisualServer::get_singleton()->canvas_occluder_polygon_set_shape(polygon_rid, polygon, closed);
	emit_changed();
}

void OccluderPolygon2D::set_closed(bool p_closed) {
	if (p_closed == closed) {
		return;
	}
	closed = p_closed;
	// Without points there is no shape to send yet. The flag is not lost, since set_polygon sends
	// it with the points.
	if (!polygon.empty()) {
		VisualServer::get_singleton()->canvas_occluder_polygon_set_shape(polygon_rid, polygon, closed);
	}
	emit_changed();
}

// Needs no points, so it can be set before or after the outline.
void OccluderPolygon2D::set_cull_mode(CullMode p_mode) {
	cull_mode = p_mode;
	VisualServer::get_singleton()->canvas_occluder_polygon_set_cull_mode(
			polygon_rid, VisualServer::CanvasOccluderPolygonCullMode(cull_mode));
}

void OccluderPolygon2D::_bind_methods() {
	ClassDB::bind_method({ "set_closed", "closed" }, &OccluderPolygon2D::set_closed);
	ClassDB::bind_method({ "is_closed" }, &OccluderPolygon2D::is_closed);
	ClassDB::bind_method({ "set_cull_mode", "cull_mode" }, &OccluderPolygon2D::set_cull_mode);
	ClassDB::bind_method({ "get_cull_mode" }, &OccluderPolygon2D::get_cull_mode);
	ClassDB::bind_method({ "set_polygon", "polygon" }, &OccluderPolygon2D::set_polygon);
	ClassDB::bind_method({ "get_polygon" }, &OccluderPolygon2D::get_polygon);

	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "closed"), "set_closed", "is_closed");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "cull_mode", PROPERTY_HINT_ENUM, "Disabled,ClockWise,CounterClockWise"), "set_cull_mode",
			"get_cull_mode");
	BIND_PROPERTY(PropertyInfo(Variant::POOL_VECTOR2_ARRAY, "polygon"), "set_polygon", "get_polygon");

	BIND_ENUM_CONSTANT(CULL_DISABLED);
	BIND_ENUM_CONSTANT(CULL_CLOCKWISE);
	BIND_ENUM_CONSTANT(CULL_COUNTER_CLOCKWISE);
}
