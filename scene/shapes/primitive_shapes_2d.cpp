/*
 * Keeps the few numbers of each 2D shape and sends them to the physics server at construction and
 * again from each setter, even when the value stays the same. Drawing works from the kept numbers
 * and never asks the server. The capsule and the line each have one helper that gives their points
 * to both drawing and hit test, so what is seen is also what can be clicked.
 */
#include "scene/shapes/primitive_shapes_2d.h"

#include "core/geometry/geometry.h"
#include "core/object/class_db.h"
#include "servers/visual/visual_server.h"

// Must stay a multiple of 4: the capsule splits its circle at a quarter and at three quarters,
// here steps 6 and 18.
static constexpr int CIRCLE_POINTS = 24;

// Measures to the nearest point of the segment, ends included, so the reach is round at both ends.
// A distance equal to the tolerance is no hit.
static bool is_near_segment(const Point2 &p_point, const Vector2 &p_a, const Vector2 &p_b, double p_tolerance) {
	return p_point.distance_to(Geometry::get_closest_point_to_segment_2d(p_point, p_a, p_b)) < p_tolerance;
}

// Sends the starting value, so that the server has data before the first set_extents().
RectangleShape2D::RectangleShape2D() : Shape2D(&Physics2DServer::rectangle_shape_create) { _send_data(extents); }

void RectangleShape2D::set_extents(const Vector2 &p_extents) {
	extents = p_extents;
	_send_data(extents);
}

void RectangleShape2D::draw(const RID &p_canvas_item, const Color &p_color) {
	VisualServer *server = VisualServer::get_singleton();
	server->canvas_item_add_rect(p_canvas_item, get_rect(), p_color);
	if (is_outline_drawing_enabled()) {
		// With extents (10,5) this is (10,-5), and the outline runs (-10,-5), (10,-5), (10,5),
		// (-10,5) and back to the start. The first point comes twice to close it, which is why
		// there are five colors.
		const Vector2 corner(extents.x, -extents.y);
		server->canvas_item_add_polyline(
				p_canvas_item, { -extents, corner, extents, -corner, -extents }, { p_color, p_color, p_color, p_color, p_color }, 1, true);
	}
}

void RectangleShape2D::_bind_methods() {
	ClassDB::bind_method({ "set_extents", "extents" }, &RectangleShape2D::set_extents);
	ClassDB::bind_method({ "get_extents" }, &RectangleShape2D::get_extents);

	BIND_PROPERTY(PropertyInfo(Variant::VECTOR2, "extents"), "set_extents", "get_extents");
}

CircleShape2D::CircleShape2D() : Shape2D(&Physics2DServer::circle_shape_create) { _send_data(radius); }

void CircleShape2D::set_radius(float p_radius) {
	radius = p_radius;
	_send_data(radius);
}

void CircleShape2D::draw(const RID &p_canvas_item, const Color &p_color) {
	Vector<Vector2> points;
	for (int i = 0; i < CIRCLE_POINTS; ++i) {
		// Steps of 15 degrees, from (radius, 0) on. The last one is 345, so the first point isn't
		// repeated.
		const double angle = i * Math_TAU / CIRCLE_POINTS;
		points.push_back(Vector2(std::cos(angle), std::sin(angle)) * radius);
	}
	_draw_polygon(p_canvas_item, points, p_color);
}

void CircleShape2D::_bind_methods() {
	ClassDB::bind_method({ "set_radius", "radius" }, &CircleShape2D::set_radius);
	ClassDB::bind_method({ "get_radius" }, &CircleShape2D::get_radius);

	// The range is only a hint for the editor; set_radius() stores what it gets.
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "radius", PROPERTY_HINT_RANGE, "0.01,16384,0.5"), "set_radius", "get_radius");
}

CapsuleShape2D::CapsuleShape2D() : Shape2D(&Physics2DServer::capsule_shape_create) { _update_shape(); }

void CapsuleShape2D::set_radius(float p_radius) {
	radius = p_radius;
	_update_shape();
}

void CapsuleShape2D::set_height(float p_height) {
	// Below 0 the two half circles would slide into each other. At 0 the capsule is a plain
	// circle.
	height = MAX(p_height, 0.0f);
	_update_shape();
}

// The lower half of a circle, then the upper one; both have the points at the sides.
Vector<Vector2> CapsuleShape2D::_get_outline_points() const {
	// The steps at which the circle is at its far right and far left, because x comes from the
	// sine below: 90 degrees gives (radius, 0), 270 gives (-radius, 0).
	constexpr int RIGHT = CIRCLE_POINTS / 4, LEFT = CIRCLE_POINTS * 3 / 4;
	Vector<Vector2> points;
	for (int i = 0; i < CIRCLE_POINTS; ++i) {
		const double angle = i * Math_TAU / CIRCLE_POINTS;
		// Sine for x and cosine for y make step 0 the lowest point, as y grows downwards in 2D.
		const Vector2 point = Vector2(std::sin(angle), std::cos(angle)) * radius;
		// Steps 7 to 18 move up by half the height, the others down.
		const Vector2 offset(0, i > RIGHT && i <= LEFT ? height * -0.5f : height * 0.5f);
		points.push_back(point + offset);
		// A side point is needed in both halves, and the two make the straight side. At step 6 the
		// lower one comes first, then the upper; at step 18 it is the other way round, so the
		// outline never crosses itself. That makes 26 points in all.
		if (i == RIGHT || i == LEFT) {
			points.push_back(point - offset);
		}
	}
	return points;
}

bool CapsuleShape2D::_edit_hit_test(const Point2 &p_point, double p_tolerance) const {
	// Tests the same outline that draw() fills. The inside counts as a whole, so the tolerance
	// isn't used.
	return Geometry::is_point_in_polygon(p_point, _get_outline_points());
}

void CapsuleShape2D::draw(const RID &p_canvas_item, const Color &p_color) { _draw_polygon(p_canvas_item, _get_outline_points(), p_color); }

Rect2 CapsuleShape2D::get_rect() const {
	// The height leaves out the round ends, so the radius is added: radius 10 and height 20 give a
	// box 20 wide and 40 high around the origin.
	const Vector2 half(radius, radius + height * 0.5f);
	return Rect2(-half, half * 2);
}

void CapsuleShape2D::_bind_methods() {
	ClassDB::bind_method({ "set_radius", "radius" }, &CapsuleShape2D::set_radius);
	ClassDB::bind_method({ "get_radius" }, &CapsuleShape2D::get_radius);
	ClassDB::bind_method({ "set_height", "height" }, &CapsuleShape2D::set_height);
	ClassDB::bind_method({ "get_height" }, &CapsuleShape2D::get_height);

	BIND_PROPERTY(PropertyInfo(Variant::REAL, "radius"), "set_radius", "get_radius");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "height"), "set_height", "get_height");
}

LineShape2D::LineShape2D() : Shape2D(&Physics2DServer::line_shape_create) { _update_shape(); }

void LineShape2D::_update_shape() {
	// The values have no keys here, so their order matters: the normal, then the distance.
	Array data;
	data.push_back(normal);
	data.push_back(d);
	_send_data(data);
}

void LineShape2D::set_normal(const Vector2 &p_normal) {
	normal = p_normal;
	_update_shape();
}

void LineShape2D::set_d(float p_d) {
	d = p_d;
	_update_shape();
}

// Stands in for an endless line: a stroke of 100 to each side, and one of 30 along the normal.
// Normal (0,-1) with d = 5 gives (100,-5) to (-100,-5) and (0,-5) to (0,-35). The lengths hold for
// a normal of length 1, and set_normal() stores its value without normalizing it.
void LineShape2D::_get_strokes(Vector2 r_points[4]) const {
	const Vector2 point = normal * d;
	const Vector2 along = Vector2(normal.y, -normal.x) * 100;
	r_points[0] = point - along;
	r_points[1] = point + along;
	r_points[2] = point;
	r_points[3] = point + normal * 30;
}

bool LineShape2D::_edit_hit_test(const Point2 &p_point, double p_tolerance) const {
	Vector2 points[4];
	_get_strokes(points);
	// Either stroke counts, the one along the normal too.
	return is_near_segment(p_point, points[0], points[1], p_tolerance) || is_near_segment(p_point, points[2], points[3], p_tolerance);
}

void LineShape2D::draw(const RID &p_canvas_item, const Color &p_color) {
	Vector2 points[4];
	_get_strokes(points);
	VisualServer::get_singleton()->canvas_item_add_line(p_canvas_item, points[0], points[1], p_color, 3);
	VisualServer::get_singleton()->canvas_item_add_line(p_canvas_item, points[2], points[3], p_color, 3);
}

Rect2 LineShape2D::get_rect() const {
	Vector2 points[4];
	_get_strokes(points);
	// Begins at a stroke's end and not at the origin, which would otherwise always be in the box,
	// however far away the line is.
	return Rect2(points[0], Vector2()).expand(points[1]).expand(points[2]).expand(points[3]);
}

void LineShape2D::_bind_methods() {
	ClassDB::bind_method({ "set_normal", "normal" }, &LineShape2D::set_normal);
	ClassDB::bind_method({ "get_normal" }, &LineShape2D::get_normal);
	ClassDB::bind_method({ "set_d", "d" }, &LineShape2D::set_d);
	ClassDB::bind_method({ "get_d" }, &LineShape2D::get_d);

	BIND_PROPERTY(PropertyInfo(Variant::VECTOR2, "normal"), "set_normal", "get_normal");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "d"), "set_d", "get_d");
}

// Half the width of the arrow's head.
static constexpr float TIP_WIDTH = 2.8284271f;

RayShape2D::RayShape2D() : Shape2D(&Physics2DServer::ray_shape_create) { _update_shape(); }

void RayShape2D::_update_shape() {
	// Has the same keys as the 3D ray. A change of either value sends both.
	Dictionary data;
	data["length"] = length;
	data["slips_on_slope"] = slips_on_slope;
	_send_data(data);
}

void RayShape2D::set_length(float p_length) {
	length = p_length;
	_update_shape();
}

void RayShape2D::set_slips_on_slope(bool p_active) {
	slips_on_slope = p_active;
	_update_shape();
}

void RayShape2D::draw(const RID &p_canvas_item, const Color &p_color) {
	// The ray runs from the origin along +y, which is down on the canvas.
	const Vector2 tip(0, length);
	VisualServer *server = VisualServer::get_singleton();
	server->canvas_item_add_line(p_canvas_item, Vector2(), tip, p_color, 3);
	// Three points make a filled triangle: with a length of 20 its point is at (0,24) and its base
	// at y = 20, about 2.83 to each side. It has one color for each point and no texture.
	server->canvas_item_add_primitive(p_canvas_item, { tip + Vector2(0, 4), tip + Vector2(TIP_WIDTH, 0), tip - Vector2(TIP_WIDTH, 0) },
			{ p_color, p_color, p_color }, Vector<Vector2>(), RID());
}

Rect2 RayShape2D::get_rect() const { return Rect2().expand(Vector2(0, length)).grow(TIP_WIDTH); }

void RayShape2D::_bind_methods() {
	ClassDB::bind_method({ "set_length", "length" }, &RayShape2D::set_length);
	ClassDB::bind_method({ "get_length" }, &RayShape2D::get_length);
	ClassDB::bind_method({ "set_slips_on_slope", "active" }, &RayShape2D::set_slips_on_slope);
	ClassDB::bind_method({ "get_slips_on_slope" }, &RayShape2D::get_slips_on_slope);

	BIND_PROPERTY(PropertyInfo(Variant::REAL, "length"), "set_length", "get_length");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "slips_on_slope"), "set_slips_on_slope", "get_slips_on_slope");
}

SegmentShape2D::SegmentShape2D() : Shape2D(&Physics2DServer::segment_shape_create) { _update_shape(); }

// Moving both ends takes two calls, with an update after each, so in between the shape has one new
// end and one old.
void SegmentShape2D::set_a(const Vector2 &p_a) {
	a = p_a;
	_update_shape();
}

void SegmentShape2D::set_b(const Vector2 &p_b) {
	b = p_b;
	_update_shape();
}

// For a segment from (0,0) to (10,0) and a tolerance of 3, the point (12,0) is a hit at distance
// 2, while (13,0) just misses.
bool SegmentShape2D::_edit_hit_test(const Point2 &p_point, double p_tolerance) const { return is_near_segment(p_point, a, b, p_tolerance); }

void SegmentShape2D::draw(const RID &p_canvas_item, const Color &p_color) {
	VisualServer::get_singleton()->canvas_item_add_line(p_canvas_item, a, b, p_color, 3);
}

void SegmentShape2D::_bind_methods() {
	ClassDB::bind_method({ "set_a", "a" }, &SegmentShape2D::set_a);
	ClassDB::bind_method({ "get_a" }, &SegmentShape2D::get_a);
	ClassDB::bind_method({ "set_b", "b" }, &SegmentShape2D::set_b);
	ClassDB::bind_method({ "get_b" }, &SegmentShape2D::get_b);

	BIND_PROPERTY(PropertyInfo(Variant::VECTOR2, "a"), "set_a", "get_a");
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR2, "b"), "set_b", "get_b");
}
