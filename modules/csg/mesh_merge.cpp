#include "modules/csg/mesh_merge.h"

#include "modules/csg/face_bvh.h"

using MeshMerge = CSGBrushOperation::MeshMerge;

// False for numbers that aren't finite.
bool MeshMerge::_get_point(const Vector3 &p_position, int32_t &r_index) {
	// Places the borders of the cells where few corners lie.
	constexpr double OFFSET = 0.31234;
	int32_t cell[3];
	for (int i = 0; i < 3; ++i) {
		const double number = (double(p_position[i]) + OFFSET * snap_distance) / snap_distance;
		if (!(std::abs(number) < INT32_MAX)) {
			return false;
		}
		cell[i] = int32_t(number);
	}
	const SnapKey key{ cell[0], cell[1], cell[2] };
	if (const int *index = snap_lookup.lookup_ptr(key)) {
		r_index = *index;
		return true;
	}
	r_index = int32_t(points.size());
	points.push_back(p_position);
	snap_lookup.insert(key, r_index);
	return true;
}

void MeshMerge::insert_face(const Vector3 p_points[3], const Vector2 p_uvs[3], bool p_smooth, bool p_invert,
		const Ref<Material> &p_material, bool p_from_brush_b) {
	Face face;
	for (int i = 0; i < 3; ++i) {
		if (!_get_point(p_points[i], face.corners[i])) {
			return;
		}
		face.uvs[i] = p_uvs[i];
	}
	if (face.corners[0] == face.corners[1] || face.corners[1] == face.corners[2] || face.corners[2] == face.corners[0]) {
		return;
	}
	face.from_brush_b = p_from_brush_b;
	face.smooth = p_smooth;
	face.invert = p_invert;
	face.material = materials.get_number(p_material);
	faces.push_back(face);
}

void MeshMerge::classify_faces() {
	LocalVector<AABB> boxes;
	boxes.resize(faces.size());
	normals.resize(faces.size());
	AABB brush_boxes[2];
	bool has_faces[2] = {};
	for (uint32_t i = 0; i < faces.size(); ++i) {
		const Face &face = faces[i];
		const Vector3 a = points[face.corners[0]], b = points[face.corners[1]], c = points[face.corners[2]];
		normals[i] = (a - c).cross(a - b).normalized();
		boxes[i] = AABB(a, Vector3()).expand(b).expand(c).grow(snap_distance);
		AABB &box = brush_boxes[face.from_brush_b];
		box = std::exchange(has_faces[face.from_brush_b], true) ? box.merge(boxes[i]) : boxes[i];
	}
	const AABB common = brush_boxes[0].intersection(brush_boxes[1]);
	if (common.size == Vector3()) {
		return;
	}
	const FaceBVH bvh(std::move(boxes));
	bvh.walk([&](const AABB &p_box) { return FaceBVH::do_boxes_touch(p_box, common); },
			[&](int p_face) { faces[p_face].inside = _is_face_inside(bvh, p_face); });
}

// Where a line meets the plane of a triangle.
struct Crossing {
	// Along the line; below 0 when that is behind its start.
	real_t distance = 0;
	// From the nearest edge inwards, as a part of the triangle's size. Below 0 outside.
	real_t depth = -1;
};

static Crossing get_crossing(const Vector3 &p_from, const Vector3 &p_direction, const Vector3 p_corners[3]) {
	const Vector3 e1 = p_corners[1] - p_corners[0], e2 = p_corners[2] - p_corners[0], h = p_direction.cross(e2);
	const real_t det = e1.dot(h);
	if (std::abs(det) < CMP_EPSILON2) {
		return Crossing();
	}
	const real_t inverse = 1.0 / det;
	const Vector3 offset = p_from - p_corners[0], w = offset.cross(e1);
	const real_t u = inverse * offset.dot(h), v = inverse * p_direction.dot(w);
	return { real_t(inverse * e2.dot(w)), MIN(MIN(u, v), 1 - u - v) };
}

// Goes along a ray from the face outwards, which leaves a solid as often as it enters it, unless it begins inside. False when the answer is
// doubtful: at an edge nobody can tell from one face whether the ray goes through, and when it doesn't leave the face's own solid as often
// as it enters, it has slipped through a gap between faces that don't quite meet.
bool MeshMerge::_cast_ray(const FaceBVH &p_bvh, int p_face, const Vector3 &p_from, bool &r_is_inside) {
	const Vector3 normal = normals[p_face];
	const bool from_brush_b = faces[p_face].from_brush_b;
	bool is_edge = false;
	// Through the surface of each solid.
	int crossing_counts[2] = {};
	p_bvh.walk([&](const AABB &p_box) { return p_box.intersects_ray(p_from, normal); },
			[&](int p_other) {
				if (p_other == p_face) {
					return;
				}
				const Face &other = faces[p_other];
				const Vector3 corners[3] = { points[other.corners[0]], points[other.corners[1]], points[other.corners[2]] };
				const Crossing crossing = get_crossing(p_from, normal, corners);
				const bool is_touching = std::abs(crossing.distance) < CMP_EPSILON;
				// Edges are a little wider than they are, so that nothing slips through between two faces. What lies beside this face, and
				// has an edge in common with it, is no obstacle.
				if (crossing.depth < (is_touching ? 0 : -CMP_EPSILON) || (crossing.distance < 0 && !is_touching)) {
					return;
				}
				// Of two faces that lie on each other and look the same way, that of the first solid is inside the second one, and not the
				// other way round. So one of them remains, whatever the operation.
				if (is_touching && (from_brush_b || normals[p_other].dot(normal) <= 0)) {
					return;
				}
				is_edge |= crossing.depth < CMP_EPSILON;
				++crossing_counts[other.from_brush_b];
			});
	r_is_inside = (crossing_counts[0] + crossing_counts[1]) % 2 != 0;
	return !is_edge && crossing_counts[from_brush_b] % 2 == 0;
}

bool MeshMerge::_is_face_inside(const FaceBVH &p_bvh, int p_face) {
	// How much the corners count. After the middle of the face come places that are unlikely to be in line with edges, wherever those are.
	static constexpr real_t WEIGHTS[][3] = { { 1, 1, 1 }, { 131, 97, 71 }, { 53, 149, 83 }, { 61, 79, 157 }, { 113, 47, 89 },
		{ 37, 109, 103 } };
	const Face &face = faces[p_face];
	if (normals[p_face] == Vector3()) {
		return false;
	}
	bool is_inside = false;
	for (const real_t *weights : WEIGHTS) {
		const Vector3 sum =
				points[face.corners[0]] * weights[0] + points[face.corners[1]] * weights[1] + points[face.corners[2]] * weights[2];
		if (_cast_ray(p_bvh, p_face, sum / (weights[0] + weights[1] + weights[2]), is_inside)) {
			break;
		}
	}
	return is_inside;
}
