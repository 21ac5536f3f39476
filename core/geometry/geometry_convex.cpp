/*
 * Describes convex bodies by planes that face outwards, and turns such planes back into meshes or
 * corner points. The builders place their bodies around the origin, and a point belongs to a body
 * when it lies behind all its planes. The mesh comes from cutting a square on each plane by the
 * others, which also gives faces and edges. The corner points come from meeting planes in threes,
 * which gives no connections but sets no limit on size.
 */
#include "core/geometry/geometry.h"

// Half the side of the square that is cut into each face. Bodies may not reach further.
static constexpr real_t SUBPLANE_SIZE = 1024;

// Points nearer than this become one vertex.
static constexpr double VERTEX_SNAP = 0.001;

// The extents are half sizes: (1,2,3) gives a box of 2 by 4 by 6.
PoolVector<Plane> Geometry::build_box_planes(const Vector3 &p_extents) {
	return {
		Plane(Vector3(1, 0, 0), p_extents.x),
		Plane(Vector3(-1, 0, 0), p_extents.x),
		Plane(Vector3(0, 1, 0), p_extents.y),
		Plane(Vector3(0, -1, 0), p_extents.y),
		Plane(Vector3(0, 0, 1), p_extents.z),
		Plane(Vector3(0, 0, -1), p_extents.z),
	};
}

static Vector3 side_normal(int p_side, int p_sides, int p_axis) {
	// Side 1 of 4 around axis 1 is a quarter turn, which gives (1,0,0). The count must not be
	// zero; callers only get here from loops that have at least one side.
	const double angle = p_side * Math_TAU / p_sides;
	Vector3 normal;
	normal[(p_axis + 1) % 3] = std::cos(angle);
	normal[(p_axis + 2) % 3] = std::sin(angle);
	return normal;
}

// Takes 64 bits so that the callers' sums can't overflow before they are checked. An empty list
// tells them that there is nothing to fill in.
static PoolVector<Plane> make_planes(int64_t p_count) {
	PoolVector<Plane> planes;
	FAIL_IF_V(p_count > INT32_MAX, planes, "The body has too many sides.");
	planes.resize(int(p_count));
	return planes;
}

// The sides touch the round cylinder from outside, so the corners reach further than the radius:
// with four sides and radius 1, to about 1.41. Without sides only the two ends are left.
PoolVector<Plane> Geometry::build_cylinder_planes(real_t p_radius, real_t p_height, int p_sides, int p_axis) {
	FAIL_INDEX_V(p_axis, 3, PoolVector<Plane>());
	const int sides = MAX(p_sides, 0);
	PoolVector<Plane> planes = make_planes(int64_t(sides) + 2);
	const PoolVector<Plane>::Write w = planes.write();
	if (planes.empty()) {
		return planes;
	}
	for (int i = 0; i < sides; ++i) {
		w[i] = Plane(side_normal(i, sides, p_axis), p_radius);
	}
	Vector3 axis;
	axis[p_axis] = 1;
	w[sides] = Plane(axis, p_height * 0.5);
	w[sides + 1] = Plane(-axis, p_height * 0.5);
	return planes;
}

// The height is that of the straight part, without the caps. Each side has one upright plane and a
// pair for each latitude: 8 sides and 4 latitudes make 72.
PoolVector<Plane> Geometry::build_capsule_planes(real_t p_radius, real_t p_height, int p_sides, int p_lats, int p_axis) {
	FAIL_INDEX_V(p_axis, 3, PoolVector<Plane>());
	const int sides = MAX(p_sides, 0), lats = MAX(p_lats, 0);
	PoolVector<Plane> planes = make_planes(sides * (1 + 2 * int64_t(lats)));
	const PoolVector<Plane>::Write w = planes.write();
	if (planes.empty()) {
		return planes;
	}
	Vector3 axis, mirror(1, 1, 1);
	axis[p_axis] = 1;
	mirror[p_axis] = -1;
	Plane *plane = w.ptr();
	for (int i = 0; i < sides; ++i) {
		const Vector3 side = side_normal(i, sides, p_axis);
		*plane++ = Plane(side, p_radius);
		for (int j = 1; j <= lats; ++j) {
			// Leans from the side towards the axis. The last step is the axis itself, so the
			// planes at the two tips occur once for each side.
			const Vector3 normal = side.linear_interpolate(axis, j / real_t(lats)).normalized();
			const Vector3 point = normal * p_radius + axis * p_height * 0.5;
			*plane++ = Plane(point, normal);
			*plane++ = Plane(point * mirror, normal * mirror);
		}
	}
	return planes;
}

// Cuts a large square on each plane down by all the others.
ConvexMesh Geometry::convex_mesh_from_planes(const PoolVector<Plane> &p_planes) {
	ConvexMesh mesh;
	const PoolVector<Plane>::Read planes = p_planes.read();
	LocalVector<Vector3> polygon, clipped;
	for (const Plane &plane : planes) {
		// Any direction that isn't nearly parallel to the normal will do; otherwise the cross
		// product would vanish.
		const Vector3 reference = std::abs(plane.normal.y) > 0.95 ? Vector3(0, 0, 1) : Vector3(0, 1, 0);
		const Vector3 right = plane.normal.cross(reference).normalized();
		const Vector3 up = plane.normal.cross(right).normalized();
		const Vector3 center = plane.center();
		polygon.clear();
		polygon.push_back(center - up * SUBPLANE_SIZE + right * SUBPLANE_SIZE);
		polygon.push_back(center - up * SUBPLANE_SIZE - right * SUBPLANE_SIZE);
		polygon.push_back(center + up * SUBPLANE_SIZE - right * SUBPLANE_SIZE);
		polygon.push_back(center + up * SUBPLANE_SIZE + right * SUBPLANE_SIZE);

		for (const Plane &cutter : planes) {
			// Planes that are nearly parallel leave each other alone.
			if (&cutter == &plane || cutter.normal.dot(plane.normal) > 0.95) {
				continue;
			}
			if (polygon.size() < 3) {
				break;
			}
			clipped.clear();
			for (uint32_t i = 0; i < polygon.size(); ++i) {
				const Vector3 from = polygon[i], edge = polygon[(i + 1) % polygon.size()] - from;
				const real_t from_distance = cutter.distance_to(from);
				if (from_distance <= 0) {
					clipped.push_back(from);
				}
				// Negative only with the ends strictly on opposite sides, so a corner on the
				// plane, already kept above, isn't added twice. Distances of -1 and 3 put the new
				// point at a quarter of the edge.
				if (from_distance * cutter.distance_to(polygon[(i + 1) % polygon.size()]) < 0) {
					const real_t denominator = cutter.normal.dot(edge);
					if (std::abs(denominator) >= CMP_EPSILON2) {
						clipped.push_back(from + edge * (-from_distance / denominator));
					}
				}
			}
			SWAP(polygon, clipped);
		}
		// Nothing is left of a plane that the others cut off entirely, so it gets no face.
		if (polygon.size() < 3) {
			continue;
		}

		ConvexMesh::Face face;
		face.plane = plane;
		for (const Vector3 &point : polygon) {
			// Faces are cut separately, and the corners they share differ by rounding. The first
			// vertex that is near enough is used again, which ties the faces together.
			int index = 0;
			while (index < mesh.vertices.size() && !(mesh.vertices[index].distance_to(point) < VERTEX_SNAP)) {
				++index;
			}
			if (index == mesh.vertices.size()) {
				mesh.vertices.push_back(point);
			}
			face.indices.push_back(index);
		}
		for (int i = 0; i < face.indices.size(); ++i) {
			const ConvexMesh::Edge edge = { face.indices[i], face.indices[(i + 1) % face.indices.size()] };
			// Neighbouring faces both list the edge between them, perhaps in opposite directions;
			// it is kept once.
			if (std::none_of(mesh.edges.begin(), mesh.edges.end(), [&](const ConvexMesh::Edge &p_other) {
					return (p_other.a == edge.a && p_other.b == edge.b) || (p_other.a == edge.b && p_other.b == edge.a);
				})) {
				mesh.edges.push_back(edge);
			}
		}
		mesh.faces.push_back(face);
	}
	return mesh;
}

// Tries each set of three planes once and keeps their common point unless another plane has it
// outside. Of the 20 sets in a box, 8 meet, in its corners. A corner where four planes meet, like
// the tip of a pyramid, is found four times. The work grows with the fourth power of the count.
void Geometry::convex_points_from_planes(const Plane *p_planes, int p_plane_count, LocalVector<Vector3> &r_points) {
	r_points.clear();
	for (int i = p_plane_count - 1; i >= 0; --i) {
		for (int j = i - 1; j >= 0; --j) {
			for (int k = j - 1; k >= 0; --k) {
				Vector3 point;
				if (!p_planes[i].intersect_3(p_planes[j], p_planes[k], &point)) {
					continue;
				}
				int other = 0;
				while (other < p_plane_count &&
						(other == i || other == j || other == k || !(p_planes[other].distance_to(point) > CMP_EPSILON))) {
					++other;
				}
				if (other == p_plane_count) {
					r_points.push_back(point);
				}
			}
		}
	}
}

Vector<Vector3> Geometry::convex_points_from_planes(const Plane *p_planes, int p_plane_count) {
	LocalVector<Vector3> found;
	convex_points_from_planes(p_planes, p_plane_count, found);
	Vector<Vector3> points;
	points.resize(int(found.size()));
	std::copy(found.begin(), found.end(), points.ptrw());
	return points;
}
