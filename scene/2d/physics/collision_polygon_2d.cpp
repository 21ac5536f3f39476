/*
 * Turns a list of points into collision shapes and hands them to the parent through the link.
 * Shapes are added when the link reports that it is time, and replaced as a whole whenever the
 * points or the build mode change. Both ways go through the same building step and then sync the
 * link. The debug drawing works from the points themselves, not from the shapes made of them.
 */
#include "scene/2d/physics/collision_polygon_2d.h"

#include "core/geometry/geometry.h"
#include "scene/shapes/polygon_shapes_2d.h"
#include "scene/tree/scene_tree.h"

void CollisionPolygon2D::_notification(int p_what) {
	if (link.notify(p_what)) {
		_add_shapes();
		link.sync();
	}
	if (p_what == NOTIFICATION_DRAW && is_inside_tree() && get_tree()->is_debugging_collisions_hint()) {
		_draw_debug();
	}
}

// Too few points add nothing: a solid needs three, an outline two. The caller clears old shapes
// beforehand and syncs afterwards.
void CollisionPolygon2D::_add_shapes() {
	const int count = polygon.size();
	if (build_mode == BUILD_SOLIDS && count >= 3) {
		// A convex shape can't have a dent, so an L-shaped polygon is cut into pieces, each of
		// which becomes a shape of its own.
		for (const Vector<Vector2> &piece : Geometry::decompose_polygon_in_convex(polygon)) {
			const Ref<ConvexPolygonShape2D> shape(memnew(ConvexPolygonShape2D));
			shape->set_points(piece);
			link.add_shape(shape);
		}
	} else if (build_mode == BUILD_SEGMENTS && count >= 2) {
		// Every two entries are the ends of one segment. Four points give eight entries, for the
		// edges 0-1, 1-2, 2-3 and 3-0; the modulo closes the outline.
		PoolVector<Vector2> segments;
		for (int i = 0; i < count; ++i) {
			segments.push_back(polygon[i]);
			segments.push_back(polygon[(i + 1) % count]);
		}
		const Ref<ConcavePolygonShape2D> shape(memnew(ConcavePolygonShape2D));
		shape->set_segments(segments);
		link.add_shape(shape);
	}
}

// While the link isn't attached only the drawing is renewed; the stored points and mode are used
// when _notification() adds the shapes.
void CollisionPolygon2D::_rebuild() {
	if (link.is_attached()) {
		link.clear_shapes();
		_add_shapes();
		link.sync();
	}
	update();
}

void CollisionPolygon2D::_draw_debug() {
	const int count = polygon.size();
	for (int i = 0; i < count; ++i) {
		draw_line(polygon[i], polygon[(i + 1) % count], Color(0.9f, 0.2f, 0, 0.8f));
	}
	Color color = get_tree()->get_collision_debug_color();
	if (count > 2) {
		draw_colored_polygon(polygon, color);
	}
	if (is_one_way_collision_enabled()) {
		color.a = 1;
		link.draw_arrow(color, 3, false);
	}
}

void CollisionPolygon2D::set_polygon(const Vector<Vector2> &p_polygon) {
	polygon = p_polygon;
	_rebuild();
}

void CollisionPolygon2D::set_build_mode(BuildMode p_mode) {
	// Scripts can pass any number here. The limit is the count of build modes and has to grow with
	// the enum.
	FAIL_INDEX((int)p_mode, 2);
	build_mode = p_mode;
	_rebuild();
}

String CollisionPolygon2D::get_configuration_warning() const {
	String warning = Node2D::get_configuration_warning();
	const bool has_faults[] = { !cast_to<CollisionObject2D>(get_parent()), polygon.size() < (build_mode == BUILD_SOLIDS ? 3 : 2) };
	for (const bool has_fault : has_faults) {
		if (has_fault && !warning.empty()) {
			warning += "\n\n";
		}
	}
	return warning;
}

void CollisionPolygon2D::_bind_methods() {
	ClassDB::bind_method({ "set_polygon", "polygon" }, &CollisionPolygon2D::set_polygon);
	ClassDB::bind_method({ "get_polygon" }, &CollisionPolygon2D::get_polygon);
	ClassDB::bind_method({ "set_build_mode", "build_mode" }, &CollisionPolygon2D::set_build_mode);
	ClassDB::bind_method({ "get_build_mode" }, &CollisionPolygon2D::get_build_mode);
	ShapeOwnerLink::bind_methods<CollisionPolygon2D>();

	// The names in the hint stand in the order of the enum's values: Solids is 0, Segments is 1.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "build_mode", PROPERTY_HINT_ENUM, "Solids,Segments"), "set_build_mode", "get_build_mode");
	BIND_PROPERTY(PropertyInfo(Variant::POOL_VECTOR2_ARRAY, "polygon"), "set_polygon", "get_polygon");
	ShapeOwnerLink::bind_properties<CollisionPolygon2D>();

	BIND_ENUM_CONSTANT(BUILD_SOLIDS);
	BIND_ENUM_CONSTANT(BUILD_SEGMENTS);
}
