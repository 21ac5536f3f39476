/*
 * Sends the few numbers of each 3D shape to the physics server and turns them into debug lines.
 * Every constructor sends the defaults, so the server has data before the first setter runs. The
 * line lists are flat arrays in which each two points make one line. Most of them are sized up
 * front and then filled through a bare pointer, so the size and the loops must change together.
 */
#include "scene/shapes/primitive_shapes.h"

#include "core/object/class_db.h"

// One degree of a circle around the origin: where it begins and ends.
struct Arc {
	// Already multiplied by the radius, so these are coordinates, not plain sines and cosines.
	real_t from_sin, from_cos, to_sin, to_cos;

	// Degree 90 with radius 2 goes from sin 2, cos 0 to about sin 1.9997, cos -0.0349. The end is
	// computed just as the next degree computes its beginning, so neighboring arcs meet without a
	// gap.
	Arc(int p_degree, real_t p_radius) {
		const real_t from = real_t(p_degree * Math_PI / 180), to = real_t((p_degree + 1) * Math_PI / 180);
		from_sin = std::sin(from) * p_radius;
		from_cos = std::cos(from) * p_radius;
		to_sin = std::sin(to) * p_radius;
		to_cos = std::cos(to) * p_radius;
	}
};

// Returns the place after the two points, for the next call to go on from. It checks no bounds:
// the caller must have made enough room.
static Vector3 *add_line(Vector3 *r_points, const Vector3 &p_from, const Vector3 &p_to) {
	r_points[0] = p_from;
	r_points[1] = p_to;
	return r_points + 2;
}

// Capsule and cylinder share these keys, but for the capsule the height leaves out the round ends.
static Dictionary make_round_data(float p_radius, float p_height) {
	Dictionary data;
	data["radius"] = p_radius;
	data["height"] = p_height;
	return data;
}

// Names its own class because a virtual call in a constructor doesn't reach derived classes
// anyway. The extents already have their default by now.
BoxShape::BoxShape() : Shape(PhysicsServer::SHAPE_BOX) { BoxShape::_update_shape(); }

void BoxShape::_update_shape() {
	_send_data(extents);
	Shape::_update_shape();
}

Vector<Vector3> BoxShape::get_debug_mesh_lines() const {
	// From the lowest corner with the full size: extents of 0.5 give a box from -0.5 that is 1
	// wide.
	const AABB box(-extents, extents * 2);
	Vector<Vector3> lines;
	// 12 edges with two ends each.
	lines.resize(24);
	Vector3 *points = lines.ptrw();
	for (int i = 0; i < 12; ++i) {
		box.get_edge(i, points[i * 2], points[i * 2 + 1]);
	}
	return lines;
}

void BoxShape::_bind_methods() {
	ClassDB::bind_method({ "set_extents", "extents" }, &BoxShape::set_extents);
	ClassDB::bind_method({ "get_extents" }, &BoxShape::get_extents);

	BIND_PROPERTY(PropertyInfo(Variant::VECTOR3, "extents"), "set_extents", "get_extents");
}

SphereShape::SphereShape() : Shape(PhysicsServer::SHAPE_SPHERE) { SphereShape::_update_shape(); }

void SphereShape::_update_shape() {
	_send_data(radius);
	Shape::_update_shape();
}

Vector<Vector3> SphereShape::get_debug_mesh_lines() const {
	Vector<Vector3> lines;
	// 361 steps of three lines, 2166 points in all. The loop includes 360, which goes over the
	// first degree again, and the size counts on that.
	lines.resize(361 * 6);
	Vector3 *points = lines.ptrw();
	for (int i = 0; i <= 360; ++i) {
		const Arc arc(i, radius);
		// One circle around each axis: first y, then x, then z.
		points = add_line(points, Vector3(arc.from_sin, 0, arc.from_cos), Vector3(arc.to_sin, 0, arc.to_cos));
		points = add_line(points, Vector3(0, arc.from_sin, arc.from_cos), Vector3(0, arc.to_sin, arc.to_cos));
		points = add_line(points, Vector3(arc.from_sin, arc.from_cos, 0), Vector3(arc.to_sin, arc.to_cos, 0));
	}
	return lines;
}

void SphereShape::_bind_methods() {
	ClassDB::bind_method({ "set_radius", "radius" }, &SphereShape::set_radius);
	ClassDB::bind_method({ "get_radius" }, &SphereShape::get_radius);

	BIND_PROPERTY(PropertyInfo(Variant::REAL, "radius", PROPERTY_HINT_RANGE, "0,4096,0.01"), "set_radius", "get_radius");
}

PlaneShape::PlaneShape() : Shape(PhysicsServer::SHAPE_PLANE) { PlaneShape::_update_shape(); }

void PlaneShape::_update_shape() {
	_send_data(plane);
	Shape::_update_shape();
}

// A square with a stroke along the normal.
Vector<Vector3> PlaneShape::get_debug_mesh_lines() const {
	const Vector3 u = plane.get_perpendicular_normal() * 10;
	// The cross product carries the length of u, so it is normalized before it gets its own. The
	// square is thus 20 wide, whatever the plane.
	const Vector3 w = plane.normal.cross(u).normalized() * 10;
	const Vector3 center = plane.center();
	// In order around the square: neighbors differ in the sign of either u or w, never both, so
	// the lines below are sides and not diagonals.
	const Vector3 corners[4] = { center + u + w, center + u - w, center - u - w, center - u + w };
	// Four sides, the last one back to the first corner, then a stroke of 3 that shows which way
	// the normal points.
	return { corners[0], corners[1], corners[1], corners[2], corners[2], corners[3], corners[3], corners[0], center,
		center + plane.normal * 3 };
}

void PlaneShape::_bind_methods() {
	ClassDB::bind_method({ "set_plane", "plane" }, &PlaneShape::set_plane);
	ClassDB::bind_method({ "get_plane" }, &PlaneShape::get_plane);

	BIND_PROPERTY(PropertyInfo(Variant::PLANE, "plane"), "set_plane", "get_plane");
}

RayShape::RayShape() : Shape(PhysicsServer::SHAPE_RAY) { RayShape::_update_shape(); }

void RayShape::_update_shape() {
	// Both values travel together, so a change of either one sends the other again.
	Dictionary data;
	data["length"] = length;
	data["slips_on_slope"] = slips_on_slope;
	_send_data(data);
	Shape::_update_shape();
}

Vector<Vector3> RayShape::get_debug_mesh_lines() const { return { Vector3(), Vector3(0, 0, length) }; }

void RayShape::_bind_methods() {
	ClassDB::bind_method({ "set_length", "length" }, &RayShape::set_length);
	ClassDB::bind_method({ "get_length" }, &RayShape::get_length);
	ClassDB::bind_method({ "set_slips_on_slope", "active" }, &RayShape::set_slips_on_slope);
	ClassDB::bind_method({ "get_slips_on_slope" }, &RayShape::get_slips_on_slope);

	BIND_PROPERTY(PropertyInfo(Variant::REAL, "length", PROPERTY_HINT_RANGE, "0,4096,0.01"), "set_length", "get_length");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "slips_on_slope"), "set_slips_on_slope", "get_slips_on_slope");
}

CapsuleShape::CapsuleShape() : Shape(PhysicsServer::SHAPE_CAPSULE) { CapsuleShape::_update_shape(); }

void CapsuleShape::_update_shape() {
	_send_data(make_round_data(radius, height));
	Shape::_update_shape();
}

Vector<Vector3> CapsuleShape::get_debug_mesh_lines() const {
	// The round ends begin at this distance from the middle. With the defaults the tips are at 0.5
	// + 0.5 = 1, so the whole capsule is 2 long.
	const real_t half = height * real_t(0.5);
	Vector<Vector3> lines;
	// Each degree adds two ring lines and two arch lines, 8 points; the four straight sides add 8
	// more, which makes 2888.
	lines.resize(360 * 8 + 4 * 2);
	Vector3 *points = lines.ptrw();
	for (int i = 0; i < 360; ++i) {
		const Arc arc(i, radius);
		points = add_line(points, Vector3(arc.from_sin, arc.from_cos, half), Vector3(arc.to_sin, arc.to_cos, half));
		points = add_line(points, Vector3(arc.from_sin, arc.from_cos, -half), Vector3(arc.to_sin, arc.to_cos, -half));
		// True at 0, 90, 180 and 270, which are the four sides counted above.
		if (i % 90 == 0) {
			points = add_line(points, Vector3(arc.from_sin, arc.from_cos, half), Vector3(arc.from_sin, arc.from_cos, -half));
		}
		// Two arches at each end.
		const real_t end = i < 180 ? half : -half;
		// The sine is positive in the first half turn and so bulges out past +half, and negative
		// in the second, past -half. At degree 90 it reaches the tip, half + radius. This arch
		// stands in the yz plane, the next one in the xz plane.
		points = add_line(points, Vector3(0, arc.from_cos, arc.from_sin + end), Vector3(0, arc.to_cos, arc.to_sin + end));
		points = add_line(points, Vector3(arc.from_cos, 0, arc.from_sin + end), Vector3(arc.to_cos, 0, arc.to_sin + end));
	}
	return lines;
}

void CapsuleShape::_bind_methods() {
	ClassDB::bind_method({ "set_radius", "radius" }, &CapsuleShape::set_radius);
	ClassDB::bind_method({ "get_radius" }, &CapsuleShape::get_radius);
	ClassDB::bind_method({ "set_height", "height" }, &CapsuleShape::set_height);
	ClassDB::bind_method({ "get_height" }, &CapsuleShape::get_height);

	BIND_PROPERTY(PropertyInfo(Variant::REAL, "radius", PROPERTY_HINT_RANGE, "0.01,4096,0.01"), "set_radius", "get_radius");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "height", PROPERTY_HINT_RANGE, "0.01,4096,0.01"), "set_height", "get_height");
}

CylinderShape::CylinderShape() : Shape(PhysicsServer::SHAPE_CYLINDER) { CylinderShape::_update_shape(); }

void CylinderShape::_update_shape() {
	_send_data(make_round_data(radius, height));
	Shape::_update_shape();
}

Vector<Vector3> CylinderShape::get_debug_mesh_lines() const {
	const real_t half = height * real_t(0.5);
	Vector<Vector3> lines;
	// Two ring lines for each degree and four sides: 1448 points.
	lines.resize(360 * 4 + 4 * 2);
	Vector3 *points = lines.ptrw();
	for (int i = 0; i < 360; ++i) {
		const Arc arc(i, radius);
		// Here y takes the half height and the ring lies in the xz plane, while the capsule has
		// its rings in the xy plane.
		points = add_line(points, Vector3(arc.from_sin, half, arc.from_cos), Vector3(arc.to_sin, half, arc.to_cos));
		points = add_line(points, Vector3(arc.from_sin, -half, arc.from_cos), Vector3(arc.to_sin, -half, arc.to_cos));
		if (i % 90 == 0) {
			points = add_line(points, Vector3(arc.from_sin, half, arc.from_cos), Vector3(arc.from_sin, -half, arc.from_cos));
		}
	}
	return lines;
}

void CylinderShape::_bind_methods() {
	ClassDB::bind_method({ "set_radius", "radius" }, &CylinderShape::set_radius);
	ClassDB::bind_method({ "get_radius" }, &CylinderShape::get_radius);
	ClassDB::bind_method({ "set_height", "height" }, &CylinderShape::set_height);
	ClassDB::bind_method({ "get_height" }, &CylinderShape::get_height);

	BIND_PROPERTY(PropertyInfo(Variant::REAL, "radius", PROPERTY_HINT_RANGE, "0.01,4096,0.01"), "set_radius", "get_radius");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "height", PROPERTY_HINT_RANGE, "0.01,4096,0.01"), "set_height", "get_height");
}
