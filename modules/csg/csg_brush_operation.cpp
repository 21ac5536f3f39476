/*
 * Combines two solids into one by union, intersection or subtraction. Faces whose boxes touch are
 * tested in pairs, and those that meet cut each other, with the pieces kept by face number in a
 * `FaceSplitCollection`. Pieces and untouched faces of both brushes then go into one `MeshMerge`,
 * which must have them all before it can tell which lie inside the other solid. The operation
 * picks from these, and the result is written last.
 */
#include "modules/csg/csg_brush_operation.h"

#include "modules/csg/build_2d_faces.h"
#include "modules/csg/face_bvh.h"
#include "modules/csg/mesh_merge.h"

// Numbers that aren't finite count as 0: such faces are left out later.
static LocalVector<AABB> get_boxes(const CSGBrush &p_brush) {
	LocalVector<AABB> boxes;
	for (const CSGBrush::Face &face : p_brush.faces) {
		const Vector3 end = face.bounds.get_end();
		const bool is_finite = std::isfinite(end.x) && std::isfinite(end.y) && std::isfinite(end.z);
		boxes.push_back(is_finite ? face.bounds : AABB());
	}
	return boxes;
}

static float get_largest_coordinate(const LocalVector<AABB> &p_boxes) {
	float largest = 0;
	for (const AABB &box : p_boxes) {
		for (const Vector3 &corner : { box.position.abs(), box.get_end().abs() }) {
			largest = MAX(largest, corner[corner.max_axis()]);
		}
	}
	return largest;
}

static void feed_merge(const CSGBrush &p_brush, const Map<int, CSGBrushOperation::Build2DFaces> &p_split_faces, bool p_from_b,
		CSGBrushOperation::MeshMerge &r_merge) {
	for (int i = 0; i < p_brush.faces.size(); ++i) {
		const CSGBrush::Face &face = p_brush.faces[i];
		const Ref<Material> material = face.material < 0 ? Ref<Material>() : p_brush.materials[face.material];
		// Pieces stand in for the whole face. An entry without triangles adds nothing, so the face
		// is dropped.
		if (const auto *entry = p_split_faces.find(i)) {
			entry->value().emit_faces(r_merge, face.smooth, face.invert, material, p_from_b);
		} else {
			r_merge.insert_face(face.vertices, face.uvs, face.smooth, face.invert, material, p_from_b);
		}
	}
}

void CSGBrushOperation::combine_brushes(
		int p_operation, const CSGBrush &p_brush_a, const CSGBrush &p_brush_b, CSGBrush &r_result, float p_snap_distance) {
	constexpr float LEAST_RELATIVE_SNAP = 1e-5, LARGEST_COORDINATE = 32;
	const LocalVector<AABB> boxes_a = get_boxes(p_brush_a);
	LocalVector<AABB> boxes_b = get_boxes(p_brush_b);
	const float largest = MAX(get_largest_coordinate(boxes_a), get_largest_coordinate(boxes_b));
	if (largest > LARGEST_COORDINATE) {
		// Tolerances are absolute, so that what is larger is worked on at a smaller scale. Powers of two take no digit away.
		const float scale = std::exp2(std::ceil(std::log2(largest / LARGEST_COORDINATE)));
		CSGBrush a, b;
		a.copy_transformed(p_brush_a, Transform().scaled(Vector3(1, 1, 1) / scale));
		b.copy_transformed(p_brush_b, Transform().scaled(Vector3(1, 1, 1) / scale));
		// The result may go over `a`, as it is stored only after both brushes have been read. The
		// scaled coordinates are within the limit, so the inner call doesn't scale again.
		combine_brushes(p_operation, a, b, a, p_snap_distance / scale);
		r_result.copy_transformed(a, Transform().scaled(Vector3(1, 1, 1) * scale));
		return;
	}
	// Grows with the coordinates, as their rounding does: at 20 it is at least 0.0002.
	const float snap_distance = MAX(MAX(p_snap_distance, largest * LEAST_RELATIVE_SNAP), 1e-30f);

	// In the order of their faces, for later cuts go through what earlier ones have left.
	FaceSplitCollection collection;
	// Takes the boxes of B over, so `boxes_b` can't be used after this.
	const FaceBVH bvh(std::move(boxes_b));
	LocalVector<int> touched;
	for (int i = 0; i < p_brush_a.faces.size(); ++i) {
		touched.clear();
		// Faces that lie on each other may have boxes a digit apart.
		const AABB box = boxes_a[i].grow(CMP_EPSILON);
		bvh.walk([&](const AABB &p_box) { return FaceBVH::do_boxes_touch(p_box, box); }, [&](int p_face) { touched.push_back(p_face); });
		// The walk follows the tree and not the face numbers.
		touched.sort();
		for (const int face : touched) {
			update_faces(p_brush_a, i, p_brush_b, face, collection, snap_distance);
		}
	}

	MeshMerge merge(snap_distance);
	feed_merge(p_brush_a, collection.split_faces_a, false, merge);
	feed_merge(p_brush_b, collection.split_faces_b, true, merge);
	merge.classify_faces();

	LocalVector<CSGBrush::Face> kept;
	for (const MeshMerge::Face &face : merge.faces) {
		bool is_kept = false;
		switch (p_operation) {
			case OPERATION_UNION: is_kept = !face.inside; break;
			case OPERATION_INTERSECTION: is_kept = face.inside; break;
			// Keeps faces of A outside B, and faces of B inside A: both flags are false or both
			// are true.
			case OPERATION_SUBTRACTION: is_kept = face.from_brush_b == face.inside; break;
		}
		if (!is_kept) {
			continue;
		}
		CSGBrush::Face result;
		for (int i = 0; i < 3; ++i) {
			result.vertices[i] = merge.points[face.corners[i]];
			result.uvs[i] = face.uvs[i];
		}
		if (p_operation == OPERATION_SUBTRACTION && face.from_brush_b) {
			// A face of the solid that was taken away is the wall of a hole now.
			SWAP(result.vertices[1], result.vertices[2]);
			SWAP(result.uvs[1], result.uvs[2]);
		}
		result.smooth = face.smooth;
		result.invert = face.invert;
		result.material = face.material;
		result.update_bounds();
		// What has no area left would only be in the way of the next operation.
		if (result.get_normal() != Vector3()) {
			kept.push_back(result);
		}
	}
	r_result.faces.clear();
	FAIL_IF(r_result.faces.resize(int(kept.size())) != OK);
	std::copy(kept.begin(), kept.end(), r_result.faces.ptrw());
	// The faces carry the numbers that the merge gave out, so its list has to go with them and not
	// that of either brush.
	r_result.materials = merge.materials.get_materials();
}

// Two corners that are one.
static bool is_degenerate(const CSGBrush::Face &p_face, float p_snap_distance) {
	for (int i = 0; i < 3; ++i) {
		// Negated instead of using <, because a comparison with NaN is false: a face with such a
		// corner is degenerate too.
		if (!(p_face.vertices[i].distance_squared_to(p_face.vertices[(i + 1) % 3]) >= p_snap_distance * p_snap_distance)) {
			return true;
		}
	}
	return false;
}

// Corners within the tolerance count for neither side. A face with two corners over the plane and
// one on it is therefore not apart, and goes on to be cut.
static bool is_on_one_side(const Plane &p_plane, const Vector3 p_corners[3], float p_tolerance) {
	int over = 0, under = 0;
	for (int i = 0; i < 3; ++i) {
		if (!p_plane.has_point(p_corners[i], p_tolerance)) {
			++(p_plane.is_point_over(p_corners[i]) ? over : under);
		}
	}
	return over == 3 || under == 3;
}

// Whether a plane along an edge of each has all of one face before it and all of the other one behind it.
static bool are_separated_by_edges(const Vector3 p_a[3], const Vector3 p_b[3]) {
	for (int i = 0; i < 3; ++i) {
		const Vector3 edge_a = (p_a[i] - p_a[(i + 1) % 3]).normalized();
		for (int j = 0; j < 3; ++j) {
			const Vector3 cross = edge_a.cross((p_b[j] - p_b[(j + 1) % 3]).normalized());
			// Parallel edges span no plane, so this pair can't tell.
			if (cross == Vector3()) {
				continue;
			}
			const Vector3 axis = cross.normalized();
			// Both faces are projected onto the axis. They are apart if the two ranges leave a gap
			// wider than the epsilon; ranges that only touch are not.
			const real_t a[3] = { axis.dot(p_a[0]), axis.dot(p_a[1]), axis.dot(p_a[2]) };
			const real_t b[3] = { axis.dot(p_b[0]), axis.dot(p_b[1]), axis.dot(p_b[2]) };
			const auto [min_a, max_a] = std::minmax({ a[0], a[1], a[2] });
			const auto [min_b, max_b] = std::minmax({ b[0], b[1], b[2] });
			if (min_b - max_a > CMP_EPSILON || max_b - min_a < -CMP_EPSILON) {
				return true;
			}
		}
	}
	return false;
}

// Cuts the two faces by each other if they meet. The plane tests come first, as they are cheap and
// settle many pairs before the nine pairs of edges are tried.
void CSGBrushOperation::update_faces(const CSGBrush &p_brush_a, int p_face_a, const CSGBrush &p_brush_b, int p_face_b,
		FaceSplitCollection &r_collection, float p_snap_distance) {
	const CSGBrush::Face &face_a = p_brush_a.faces[p_face_a], &face_b = p_brush_b.faces[p_face_b];
	const bool is_a_degenerate = is_degenerate(face_a, p_snap_distance), is_b_degenerate = is_degenerate(face_b, p_snap_distance);
	if (is_a_degenerate) {
		// An entry without triangles: the face is left out of the result.
		r_collection.split_faces_a.insert(p_face_a, Build2DFaces());
	}
	if (is_b_degenerate) {
		r_collection.split_faces_b.insert(p_face_b, Build2DFaces());
	}
	if (is_a_degenerate || is_b_degenerate) {
		return;
	}
	// The same tolerance that `Build2DFaces` works with, so that both agree on which corners lie
	// in a plane.
	const float plane_tolerance = get_plane_tolerance(p_snap_distance);
	const Plane plane_a(face_a.vertices[0], face_a.vertices[1], face_a.vertices[2]);
	FAIL_IF(plane_a.normal == Vector3(), "Couldn't form plane from Brush A face.");
	if (is_on_one_side(plane_a, face_b.vertices, plane_tolerance)) {
		return;
	}
	const Plane plane_b(face_b.vertices[0], face_b.vertices[1], face_b.vertices[2]);
	FAIL_IF(plane_b.normal == Vector3(), "Couldn't form plane from Brush B face.");
	if (is_on_one_side(plane_b, face_a.vertices, plane_tolerance) || are_separated_by_edges(face_a.vertices, face_b.vertices)) {
		return;
	}
	const auto cut = [&](Map<int, Build2DFaces> &r_split_faces, int p_index, const CSGBrush::Face &p_face, const CSGBrush::Face &p_by) {
		auto *entry = r_split_faces.find(p_index);
		// The first cut makes the entry from the whole face; later ones go on with its pieces.
		if (!entry) {
			entry = r_split_faces.insert(p_index, Build2DFaces(p_face, p_snap_distance));
		}
		entry->value().cut_by_face(p_by);
	};
	// Each is cut by the whole other face and not by its pieces, so neither cut affects the other.
	cut(r_collection.split_faces_a, p_face_a, face_a, face_b);
	cut(r_collection.split_faces_b, p_face_b, face_b, face_a);
}
