/*
 * Holds two 2D shapes that differ in where their points live. The convex one keeps its points and
 * sends a copy, turned round if needed; drawing, hit tests and bounds use the kept ones. The
 * concave one fetches its segments from the server each time it needs them.
 */
#include "scene/shapes/polygon_shapes_2d.h"

#include "core/geometry/geometry.h"
#include "core/object/class_db.h"
#include "servers/visual/visual_server.h"

// Starts from the first point, as starting from the origin would stretch the box to it: (5,5) and
// (7,6) give position (5,5) and size (2,1). Without points it is an empty box at the origin.
static Rect2 get_bounds(const Vector2 *p_points, int p_count) {
	Rect2 bounds(p_count > 0 ? p_points[0] : Vector2(), Vector2());
	for (int i = 1; i < p_count; ++i) {
		bounds.expand_to(p_points[i]);
	}
	return bounds;
}

// The server wants them so that its normals point outwards.
void ConvexPolygonShape2D::_update_shape() {
	// Only this copy is turned round, so get_points() returns the order that the caller gave.
	Vector<Vector2> sent = points;
	if (Geometry::is_polygon_clockwise(sent)) {
		sent.invert();
	}
	_send_data(sent);
}

void ConvexPolygonShape2D::set_point_cloud(const Vector<Vector2> &p_point_cloud) {
	const Vector<Vector2> hull = Geometry::convex_hull_2d(p_point_cloud);
	// A hull this small is refused, and the earlier points stay both here and in the server.
	FAIL_IF(hull.size() < 3);
	set_points(hull);
}

void ConvexPolygonShape2D::set_points(const Vector<Vector2> &p_points) {
	points = p_points;
	_update_shape();
}

bool ConvexPolygonShape2D::_edit_hit_test(const Point2 &p_point, double p_tolerance) const {
	// All of the inside counts as a hit, so the tolerance plays no part.
	return Geometry::is_point_in_polygon(p_point, points);
}

void ConvexPolygonShape2D::draw(const RID &p_canvas_item, const Color &p_color) {
	if (points.size() >= 3) {
		_draw_polygon(p_canvas_item, points, p_color);
	}
}

Rect2 ConvexPolygonShape2D::get_rect() const { return get_bounds(points.ptr(), points.size()); }

void ConvexPolygonShape2D::_bind_methods() {
	ClassDB::bind_method({ "set_point_cloud", "point_cloud" }, &ConvexPolygonShape2D::set_point_cloud);
	ClassDB::bind_method({ "set_points", "points" }, &ConvexPolygonShape2D::set_points);
	ClassDB::bind_method({ "get_points" }, &ConvexPolygonShape2D::get_points);

	BIND_PROPERTY(PropertyInfo(Variant::POOL_VECTOR2_ARRAY, "points"), "set_points", "get_points");
}

ConcavePolygonShape2D::ConcavePolygonShape2D() : Shape2D(&Physics2DServer::concave_polygon_shape_create) {
	// Gives the server an empty list at once, so that get_segments() has something to read back
	// before any are set.
	set_segments(PoolVector<Vector2>());
}

bool ConcavePolygonShape2D::_edit_hit_test(const Point2 &p_point, double p_tolerance) const {
	const PoolVector<Vector2> segments = get_segments();
	const PoolVector<Vector2>::Read r = segments.read();
	// An odd count skips the whole loop: with 5 points the last round would read r[5], past the
	// end.
	for (int i = 0; i < segments.size() && segments.size() % 2 == 0; i += 2) {
		if (p_point.distance_to(Geometry::get_closest_point_to_segment_2d(p_point, r[i], r[i + 1])) < p_tolerance) {
			return true;
		}
	}
	return false;
}

void ConcavePolygonShape2D::draw(const RID &p_canvas_item, const Color &p_color) {
	const PoolVector<Vector2> segments = get_segments();
	const PoolVector<Vector2>::Read r = segments.read();
	for (int i = 0; i < segments.size() && segments.size() % 2 == 0; i += 2) {
		VisualServer::get_singleton()->canvas_item_add_line(p_canvas_item, r[i], r[i + 1], p_color, 2);
	}
}

Rect2 ConcavePolygonShape2D::get_rect() const {
	const PoolVector<Vector2> segments = get_segments();
	// The temporary read access lasts until the end of this statement, so the pointer stays valid
	// during the call.
	return get_bounds(segments.read().ptr(), segments.size());
}

void ConcavePolygonShape2D::_bind_methods() {
	ClassDB::bind_method({ "set_segments", "segments" }, &ConcavePolygonShape2D::set_segments);
	ClassDB::bind_method({ "get_segments" }, &ConcavePolygonShape2D::get_segments);

	BIND_PROPERTY(PropertyInfo(Variant::POOL_VECTOR2_ARRAY, "segments"), "set_segments", "get_segments");
}
