/*
 * Hands scripts' geometry calls on to the functions of `Geometry`, and to `Delaunay2D` for one of
 * them, and turns what comes back into types that a script can hold. Functions that write through
 * pointers or references get local variables here, which then become a point or nil, or a pair of
 * vectors. Lists of paths become an Array, while enum values and atlas sizes are converted on the
 * way in as well. `_bind_methods` gives each method the name, argument names and default values
 * that scripts use, so a changed signature has to be changed there too.
 */
#include "core/bind/geometry_bind.h"

#include "core/geometry/delaunay.h"
#include "core/math/truncation.h"
#include "core/object/class_db.h"

// Callers tell the two entries apart by index alone, so the order of the arguments is part of what
// scripts rely on: the point at 0 and the normal at 1 for a hit, or the point on the first segment
// before that on the second.
template <typename T>
static Vector<T> pair_of(const T &p_first, const T &p_second) {
	Vector<T> pair;
	pair.push_back(p_first);
	pair.push_back(p_second);
	return pair;
}

// Each path becomes one element, in the same order, and is not flattened: a path of 4 points and
// one of 3 give an Array of size 2. No paths give an empty Array, not nil.
static Array to_array(const Vector<Vector<Vector2>> &p_paths) {
	Array paths;
	for (int i = 0; i < p_paths.size(); ++i) {
		paths.push_back(p_paths[i]);
	}
	return paths;
}

// Planes of bodies.

Array _Geometry::build_box_planes(const Vector3 &p_extents) { return Variant(Geometry::build_box_planes(p_extents)); }

Array _Geometry::build_cylinder_planes(real_t p_radius, real_t p_height, int p_sides, Vector3::Axis p_axis) {
	// The list of planes becomes an Array by way of a Variant, as in the other two builders.
	// `to_array` does not fit here, since it takes lists of paths.
	return Variant(Geometry::build_cylinder_planes(p_radius, p_height, p_sides, p_axis));
}

Array _Geometry::build_capsule_planes(real_t p_radius, real_t p_height, int p_sides, int p_lats, Vector3::Axis p_axis) {
	return Variant(Geometry::build_capsule_planes(p_radius, p_height, p_sides, p_lats, p_axis));
}

// Circles, segments and lines.

bool _Geometry::is_point_in_circle(const Vector2 &p_point, const Vector2 &p_circle_position, real_t p_circle_radius) {
	return Geometry::is_point_in_circle(p_point, p_circle_position, p_circle_radius);
}

// Gives a number where the tests below give a point or nil, so a script has to tell a miss from
// the number itself.
real_t _Geometry::segment_intersects_circle(
		const Vector2 &p_from, const Vector2 &p_to, const Vector2 &p_circle_position, real_t p_circle_radius) {
	return Geometry::segment_intersects_circle(p_from, p_to, p_circle_position, p_circle_radius);
}

Variant _Geometry::segment_intersects_segment_2d(
		const Vector2 &p_from_a, const Vector2 &p_to_a, const Vector2 &p_from_b, const Vector2 &p_to_b) {
	Vector2 point;
	// The point is read only after a hit. Nil keeps a miss apart from a hit at (0, 0), which is
	// also a valid answer.
	return Geometry::segment_intersects_segment_2d(p_from_a, p_to_a, p_from_b, p_to_b, &point) ? Variant(point) : Variant();
}

// Each line is a point and a direction, not two points as for the segments above. From (0, 0)
// along (1, 0) and from (2, -1) along (0, 1), the lines meet at (2, 0).
Variant _Geometry::line_intersects_line_2d(
		const Vector2 &p_from_a, const Vector2 &p_dir_a, const Vector2 &p_from_b, const Vector2 &p_dir_b) {
	Vector2 point;
	return Geometry::line_intersects_line_2d(p_from_a, p_dir_a, p_from_b, p_dir_b, &point) ? Variant(point) : Variant();
}

// The arguments go segment by segment: p1 to q1 is the first and p2 to q2 the second. The 3D
// method below pairs the same letters differently.
Vector<Vector2> _Geometry::get_closest_points_between_segments_2d(
		const Vector2 &p_p1, const Vector2 &p_q1, const Vector2 &p_p2, const Vector2 &p_q2) {
	Vector2 on_first, on_second;
	Geometry::get_closest_points_between_segments_2d(p_p1, p_q1, p_p2, p_q2, on_first, on_second);
	return pair_of(on_first, on_second);
}

// Here the segments are p1 to p2 and q1 to q2. Code moved over from the 2D method has to swap the
// two middle arguments; all four have the same type, so the compiler will not notice.
Vector<Vector3> _Geometry::get_closest_points_between_segments(
		const Vector3 &p_p1, const Vector3 &p_p2, const Vector3 &p_q1, const Vector3 &p_q2) {
	Vector3 on_p, on_q;
	Geometry::get_closest_points_between_segments(p_p1, p_p2, p_q1, p_q2, on_p, on_q);
	// There is no miss to report, so the result has two entries whether the segments touch or not.
	return pair_of(on_p, on_q);
}

Vector2 _Geometry::get_closest_point_to_segment_2d(const Vector2 &p_point, const Vector2 &p_s1, const Vector2 &p_s2) {
	return Geometry::get_closest_point_to_segment_2d(p_point, p_s1, p_s2);
}

Vector3 _Geometry::get_closest_point_to_segment(const Vector3 &p_point, const Vector3 &p_s1, const Vector3 &p_s2) {
	return Geometry::get_closest_point_to_segment(p_point, p_s1, p_s2);
}

// The segment only sets the direction of a line without ends. For the point (5, 1) and the segment
// from (0, 0) to (2, 0) this gives (5, 0), where the capped method stops at (2, 0).
Vector2 _Geometry::get_closest_point_to_segment_uncapped_2d(const Vector2 &p_point, const Vector2 &p_s1, const Vector2 &p_s2) {
	return Geometry::get_closest_point_to_segment_uncapped_2d(p_point, p_s1, p_s2);
}

Vector3 _Geometry::get_closest_point_to_segment_uncapped(const Vector3 &p_point, const Vector3 &p_s1, const Vector3 &p_s2) {
	return Geometry::get_closest_point_to_segment_uncapped(p_point, p_s1, p_s2);
}

int _Geometry::get_uv84_normal_bit(const Vector3 &p_normal) { return Geometry::get_uv84_normal_bit(p_normal); }

// Rays and segments against bodies.

Variant _Geometry::ray_intersects_triangle(
		const Vector3 &p_from, const Vector3 &p_dir, const Vector3 &p_a, const Vector3 &p_b, const Vector3 &p_c) {
	// The second argument was a direction; for the segment test below it is the end point. Both
	// are a Vector3, so mixing them up compiles and tests a different stretch.
	Vector3 point;
	return Geometry::ray_intersects_triangle(p_from, p_dir, p_a, p_b, p_c, &point) ? Variant(point) : Variant();
}

Variant _Geometry::segment_intersects_triangle(
		const Vector3 &p_from, const Vector3 &p_to, const Vector3 &p_a, const Vector3 &p_b, const Vector3 &p_c) {
	Vector3 point;
	return Geometry::segment_intersects_triangle(p_from, p_to, p_a, p_b, p_c, &point) ? Variant(point) : Variant();
}

Vector<Vector3> _Geometry::segment_intersects_sphere(
		const Vector3 &p_from, const Vector3 &p_to, const Vector3 &p_sphere_position, real_t p_sphere_radius) {
	Vector3 point, normal;
	const bool is_hit = Geometry::segment_intersects_sphere(p_from, p_to, p_sphere_position, p_sphere_radius, &point, &normal);
	// Both branches need the same type, hence the empty vector written out in full. Scripts see a
	// size of 0 or 2, never a point without its normal, and should check the size before they read
	// an entry.
	return is_hit ? pair_of(point, normal) : Vector<Vector3>();
}

// There is no argument for a position or an axis, so the caller has to bring both ends of the
// segment into the cylinder's own space first, and take the point and the normal back out of it
// afterwards.
Vector<Vector3> _Geometry::segment_intersects_cylinder(const Vector3 &p_from, const Vector3 &p_to, real_t p_height, real_t p_radius) {
	Vector3 point, normal;
	const bool is_hit = Geometry::segment_intersects_cylinder(p_from, p_to, p_height, p_radius, &point, &normal);
	return is_hit ? pair_of(point, normal) : Vector<Vector3>();
}

Vector<Vector3> _Geometry::segment_intersects_convex(const Vector3 &p_from, const Vector3 &p_to, const Vector<Plane> &p_planes) {
	Vector3 point, normal;
	// The body is nothing but its planes, in the form that the `build_..._planes` methods give.
	// They go over as a pointer and a count, which have to come from the same vector.
	const bool is_hit = Geometry::segment_intersects_convex(p_from, p_to, p_planes.ptr(), p_planes.size(), &point, &normal);
	return is_hit ? pair_of(point, normal) : Vector<Vector3>();
}

// Polygons.

bool _Geometry::point_is_inside_triangle(const Vector2 &p_point, const Vector2 &p_a, const Vector2 &p_b, const Vector2 &p_c) const {
	return Geometry::point_is_inside_triangle(p_point, p_a, p_b, p_c);
}

bool _Geometry::is_polygon_clockwise(const Vector<Vector2> &p_polygon) { return Geometry::is_polygon_clockwise(p_polygon); }

bool _Geometry::is_point_in_polygon(const Vector2 &p_point, const Vector<Vector2> &p_polygon) {
	return Geometry::is_point_in_polygon(p_point, p_polygon);
}

// Gives indices into `p_polygon` instead of points, so they are only of use with the same polygon
// in the same order.
Vector<int> _Geometry::triangulate_polygon(const Vector<Vector2> &p_polygon) { return Geometry::triangulate_polygon(p_polygon); }

// Flattens the triangles into one list of indices into `p_points`, three for each triangle.
// Triangles (0, 1, 2) and (2, 1, 3) become 0, 1, 2, 2, 1, 3, so triangle i starts at 3 * i.
Vector<int> _Geometry::triangulate_delaunay_2d(const Vector<Vector2> &p_points) {
	const Vector<Delaunay2D::Triangle> triangles = Delaunay2D::triangulate(p_points);
	Vector<int> indices;
	for (int i = 0; i < triangles.size(); ++i) {
		for (const int point : triangles[i].points) {
			indices.push_back(point);
		}
	}
	return indices;
}

Vector<Vector2> _Geometry::convex_hull_2d(const Vector<Vector2> &p_points) { return Geometry::convex_hull_2d(p_points); }

// Cutting with a single plane leaves one polygon, so its points are returned directly and not as
// an Array of paths.
Vector<Vector3> _Geometry::clip_polygon(const Vector<Vector3> &p_points, const Plane &p_plane) {
	return Geometry::clip_polygon(p_points, p_plane);
}

// The result is a list even when one polygon is expected: two squares that lie apart cannot be
// joined into one and stay two entries.
Array _Geometry::merge_polygons_2d(const Vector<Vector2> &p_polygon_a, const Vector<Vector2> &p_polygon_b) {
	return to_array(Geometry::merge_polygons_2d(p_polygon_a, p_polygon_b));
}

// The order counts: the second polygon is taken out of the first. If a spans x from 0 to 4 and b
// spans x from 1 to 2 over the full height of a, two pieces are left, from 0 to 1 and from 2 to 4.
Array _Geometry::clip_polygons_2d(const Vector<Vector2> &p_polygon_a, const Vector<Vector2> &p_polygon_b) {
	return to_array(Geometry::clip_polygons_2d(p_polygon_a, p_polygon_b));
}

// With the polygons of the example above this leaves the one piece from 1 to 2. Polygons that do
// not overlap give an empty Array.
Array _Geometry::intersect_polygons_2d(const Vector<Vector2> &p_polygon_a, const Vector<Vector2> &p_polygon_b) {
	return to_array(Geometry::intersect_polygons_2d(p_polygon_a, p_polygon_b));
}

// Keeps what lies in exactly one of the two, so the order of the arguments makes no difference to
// the area.
Array _Geometry::exclude_polygons_2d(const Vector<Vector2> &p_polygon_a, const Vector<Vector2> &p_polygon_b) {
	return to_array(Geometry::exclude_polygons_2d(p_polygon_a, p_polygon_b));
}

// Keeps the parts of the line outside the polygon, as open lines. A line from x = 0 to 10 through
// a polygon that spans 4 to 6 gives two, from 0 to 4 and from 6 to 10.
Array _Geometry::clip_polyline_with_polygon_2d(const Vector<Vector2> &p_polyline, const Vector<Vector2> &p_polygon) {
	return to_array(Geometry::clip_polyline_with_polygon_2d(p_polyline, p_polygon));
}

// The counterpart of the method above: the same line gives the one part from 4 to 6.
Array _Geometry::intersect_polyline_with_polygon_2d(const Vector<Vector2> &p_polyline, const Vector<Vector2> &p_polygon) {
	return to_array(Geometry::intersect_polyline_with_polygon_2d(p_polyline, p_polygon));
}

Array _Geometry::offset_polygon_2d(const Vector<Vector2> &p_polygon, real_t p_delta, PolyJoinType p_join_type) {
	// The two enums are separate types, so the cast has to be written out. It keeps the meaning
	// because the values in the header are taken from `Geometry`.
	return to_array(Geometry::offset_polygon_2d(p_polygon, p_delta, Geometry::PolyJoinType(p_join_type)));
}

// An open line has ends, so it needs an end type besides the join type.
Array _Geometry::offset_polyline_2d(const Vector<Vector2> &p_polyline, real_t p_delta, PolyJoinType p_join_type, PolyEndType p_end_type) {
	return to_array(
			Geometry::offset_polyline_2d(p_polyline, p_delta, Geometry::PolyJoinType(p_join_type), Geometry::PolyEndType(p_end_type)));
}

Dictionary _Geometry::make_atlas(const Vector<Vector2> &p_sizes) {
	Vector<Vector2i> sizes, positions;
	for (int i = 0; i < p_sizes.size(); ++i) {
		// The packing works in whole units and fractions are cut off: 10.7 by 5.2 is packed as 10
		// by 5. A caller that needs room for the fraction has to round up before the call.
		sizes.push_back(truncate_to_int(p_sizes[i]));
	}
	Vector2i size;
	Geometry::make_atlas(sizes, positions, size);

	// The sizes came in as Vector2, so the whole-numbered positions go back as Vector2 too, and
	// scripts can calculate with both without converting.
	Vector<Vector2> points;
	for (int i = 0; i < positions.size(); ++i) {
		points.push_back(Vector2(positions[i]));
	}
	Dictionary atlas;
	// Scripts look the entries up by these two keys, so renaming one breaks them without an error
	// here.
	atlas["points"] = points;
	atlas["size"] = Vector2(size);
	return atlas;
}

// The names in braces are the method and then its arguments in order. Values after the method
// pointer are defaults for the last arguments. Scripts get these and C++ callers get those in the
// header, so the two must be kept the same.
void _Geometry::_bind_methods() {
	ClassDB::bind_method({ "build_box_planes", "extents" }, &_Geometry::build_box_planes);
	ClassDB::bind_method(
			{ "build_cylinder_planes", "radius", "height", "sides", "axis" }, &_Geometry::build_cylinder_planes, Vector3::AXIS_Z);
	ClassDB::bind_method(
			{ "build_capsule_planes", "radius", "height", "sides", "lats", "axis" }, &_Geometry::build_capsule_planes, Vector3::AXIS_Z);

	ClassDB::bind_method({ "is_point_in_circle", "point", "circle_position", "circle_radius" }, &_Geometry::is_point_in_circle);
	ClassDB::bind_method({ "segment_intersects_circle", "segment_from", "segment_to", "circle_position", "circle_radius" },
			&_Geometry::segment_intersects_circle);
	ClassDB::bind_method(
			{ "segment_intersects_segment_2d", "from_a", "to_a", "from_b", "to_b" }, &_Geometry::segment_intersects_segment_2d);
	ClassDB::bind_method({ "line_intersects_line_2d", "from_a", "dir_a", "from_b", "dir_b" }, &_Geometry::line_intersects_line_2d);
	ClassDB::bind_method(
			{ "get_closest_points_between_segments_2d", "p1", "q1", "p2", "q2" }, &_Geometry::get_closest_points_between_segments_2d);
	ClassDB::bind_method(
			{ "get_closest_points_between_segments", "p1", "p2", "q1", "q2" }, &_Geometry::get_closest_points_between_segments);
	ClassDB::bind_method({ "get_closest_point_to_segment_2d", "point", "s1", "s2" }, &_Geometry::get_closest_point_to_segment_2d);
	ClassDB::bind_method({ "get_closest_point_to_segment", "point", "s1", "s2" }, &_Geometry::get_closest_point_to_segment);
	ClassDB::bind_method(
			{ "get_closest_point_to_segment_uncapped_2d", "point", "s1", "s2" }, &_Geometry::get_closest_point_to_segment_uncapped_2d);
	ClassDB::bind_method(
			{ "get_closest_point_to_segment_uncapped", "point", "s1", "s2" }, &_Geometry::get_closest_point_to_segment_uncapped);
	ClassDB::bind_method({ "get_uv84_normal_bit", "normal" }, &_Geometry::get_uv84_normal_bit);

	ClassDB::bind_method({ "ray_intersects_triangle", "from", "dir", "a", "b", "c" }, &_Geometry::ray_intersects_triangle);
	ClassDB::bind_method({ "segment_intersects_triangle", "from", "to", "a", "b", "c" }, &_Geometry::segment_intersects_triangle);
	ClassDB::bind_method(
			{ "segment_intersects_sphere", "from", "to", "sphere_position", "sphere_radius" }, &_Geometry::segment_intersects_sphere);
	ClassDB::bind_method({ "segment_intersects_cylinder", "from", "to", "height", "radius" }, &_Geometry::segment_intersects_cylinder);
	ClassDB::bind_method({ "segment_intersects_convex", "from", "to", "planes" }, &_Geometry::segment_intersects_convex);

	ClassDB::bind_method({ "point_is_inside_triangle", "point", "a", "b", "c" }, &_Geometry::point_is_inside_triangle);
	ClassDB::bind_method({ "is_polygon_clockwise", "polygon" }, &_Geometry::is_polygon_clockwise);
	ClassDB::bind_method({ "is_point_in_polygon", "point", "polygon" }, &_Geometry::is_point_in_polygon);
	ClassDB::bind_method({ "triangulate_polygon", "polygon" }, &_Geometry::triangulate_polygon);
	ClassDB::bind_method({ "triangulate_delaunay_2d", "points" }, &_Geometry::triangulate_delaunay_2d);
	ClassDB::bind_method({ "convex_hull_2d", "points" }, &_Geometry::convex_hull_2d);
	ClassDB::bind_method({ "clip_polygon", "points", "plane" }, &_Geometry::clip_polygon);

	ClassDB::bind_method({ "merge_polygons_2d", "polygon_a", "polygon_b" }, &_Geometry::merge_polygons_2d);
	ClassDB::bind_method({ "clip_polygons_2d", "polygon_a", "polygon_b" }, &_Geometry::clip_polygons_2d);
	ClassDB::bind_method({ "intersect_polygons_2d", "polygon_a", "polygon_b" }, &_Geometry::intersect_polygons_2d);
	ClassDB::bind_method({ "exclude_polygons_2d", "polygon_a", "polygon_b" }, &_Geometry::exclude_polygons_2d);
	ClassDB::bind_method({ "clip_polyline_with_polygon_2d", "polyline", "polygon" }, &_Geometry::clip_polyline_with_polygon_2d);
	ClassDB::bind_method({ "intersect_polyline_with_polygon_2d", "polyline", "polygon" }, &_Geometry::intersect_polyline_with_polygon_2d);
	ClassDB::bind_method({ "offset_polygon_2d", "polygon", "delta", "join_type" }, &_Geometry::offset_polygon_2d, JOIN_SQUARE);
	// Two defaults for four arguments: `JOIN_SQUARE` goes to "join_type" and `END_SQUARE` to
	// "end_type", while "polyline" and "delta" must be given.
	ClassDB::bind_method({ "offset_polyline_2d", "polyline", "delta", "join_type", "end_type" }, &_Geometry::offset_polyline_2d,
			JOIN_SQUARE, END_SQUARE);
	ClassDB::bind_method({ "make_atlas", "sizes" }, &_Geometry::make_atlas);

	// Scripts can name only the constants that are listed here, so a value added to an enum in the
	// header needs its own line.
	BIND_ENUM_CONSTANT(OPERATION_UNION);
	BIND_ENUM_CONSTANT(OPERATION_DIFFERENCE);
	BIND_ENUM_CONSTANT(OPERATION_INTERSECTION);
	BIND_ENUM_CONSTANT(OPERATION_XOR);
	BIND_ENUM_CONSTANT(JOIN_SQUARE);
	BIND_ENUM_CONSTANT(JOIN_ROUND);
	BIND_ENUM_CONSTANT(JOIN_MITER);
	BIND_ENUM_CONSTANT(END_POLYGON);
	BIND_ENUM_CONSTANT(END_JOINED);
	BIND_ENUM_CONSTANT(END_BUTT);
	BIND_ENUM_CONSTANT(END_SQUARE);
	BIND_ENUM_CONSTANT(END_ROUND);
}
