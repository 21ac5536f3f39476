/*
 * Keeps a set of triangles and answers segment and box queries on it through a tree whose nodes
 * have four children. Setting the data computes a normal for each triangle and builds the tree by
 * halving the triangles twice per node, while the vertices stay as they came, three to a triangle,
 * and are handed back that way. Both queries walk the tree from node 0 with a stack of fixed size:
 * the segment query takes the nearest box first, the box query passes one triangle after another
 * to a callback. Support and range go through all vertices without the tree.
 */
#include "core/geometry/geometry.h"
#include "core/variant/variant.h"
#include "servers/physics_3d/collision/shape_sw.h"

namespace {

// One triangle while the tree is built.
struct Element {
	AABB aabb;
	Vector3 center;
	int face_index;
};

// Asks four boxes at once whether a segment goes through them. Distances are shares of the segment.
struct SegmentBoxTest {
	Vector3 from;
	Vector3 inverse;

	SegmentBoxTest(const Vector3 &p_begin, const Vector3 &p_end) : from(p_begin) {
		for (int i = 0; i < 3; ++i) {
			const real_t extent = p_end[i] - p_begin[i];
			// Large enough to leave the box at once, and no infinity, which would make 0 * inverse undefined.
			inverse[i] = std::abs(extent) < real_t(1e-30) ? real_t(1e30) : 1 / extent;
		}
	}

	// Where the segment enters; infinite for a box that it misses, and for one that is no number.
	Real4 get_entries(const ConcavePolygonShapeSW::BVH &p_node) const {
		// With a begin of 2, an extent of 4 and a box from 3 to 5, the two planes are crossed at
		// 0.25 and 0.75. A segment that runs the other way meets the max plane first, so the pairs
		// are sorted below.
		const Vector3x4 a = { (p_node.min.x - from.x) * inverse.x, (p_node.min.y - from.y) * inverse.y,
			(p_node.min.z - from.z) * inverse.z };
		const Vector3x4 b = { (p_node.max.x - from.x) * inverse.x, (p_node.max.y - from.y) * inverse.y,
			(p_node.max.z - from.z) * inverse.z };
		// The segment is inside only between the last entry and the first exit of the three axes.
		// The floor of 0 serves a segment that begins in the box; a box behind the begin has a
		// negative exit and is missed.
		const Real4 enters = greater(greater(greater(lesser(a.x, b.x), lesser(a.y, b.y)), lesser(a.z, b.z)), Real4{});
		const Real4 leaves = lesser(lesser(greater(a.x, b.x), greater(a.y, b.y)), greater(a.z, b.z));
		// Rounding must not lose the flat box of an upright triangle.
		return select(enters <= leaves * real_t(1.000001) + real_t(1e-7), enters, real4(INFINITY));
	}
};

AABB _get_box(const Element *p_elements, int p_element_count) {
	AABB box = p_elements[0].aabb;
	for (int i = 1; i < p_element_count; ++i) {
		box.merge_with(p_elements[i].aabb);
	}
	return box;
}

} // namespace

// What waits for a visit in the deepest tree of 2^31 triangles: three branches of each level, and the next one.
static constexpr int MAX_VISITS = 3 * 16 + 1;

// Puts the lower half of the elements, along the longest side of their box, before the others, and returns how many they are.
static int _halve(Element *p_elements, int p_element_count) {
	// Rounded down: 7 elements split into 3 and 4, and a lone one counts to the upper half.
	const int half = p_element_count / 2;
	if (half == 0) {
		return 0;
	}
	const Vector3 size = _get_box(p_elements, p_element_count).size;
	const int axis = size.z > size.x && size.z > size.y ? 2 : (size.y > size.x ? 1 : 0);
	std::nth_element(p_elements, p_elements + half, p_elements + p_element_count, [axis](const Element &p_a, const Element &p_b) {
		const real_t a = p_a.center[axis], b = p_b.center[axis];
		// The face index settles equal centers, so which elements land in which half depends on
		// the data alone.
		return a != b ? a < b : p_a.face_index < p_b.face_index;
	});
	return half;
}

// Adds the node over the elements, with all that is under it, and returns its place.
static int _volume_sw_build_bvh(Element *p_elements, int p_element_count, LocalVector<ConcavePolygonShapeSW::BVH> &r_nodes) {
	const int place = int(r_nodes.size());
	// The place is taken before the children are built. That puts the root at 0, where both
	// queries start.
	r_nodes.resize(place + 1);
	const int half = _halve(p_elements, p_element_count);
	const int first_quarter = _halve(p_elements, half), last_quarter = _halve(p_elements + half, p_element_count - half);
	// 7 elements give 0, 1, 3, 5, 7; a single one gives 0, 0, 0, 0, 1 and leaves three children
	// empty.
	const int bounds[] = { 0, first_quarter, half, half + last_quarter, p_element_count };
	ConcavePolygonShapeSW::BVH node;
	for (int i = 0; i < 4; ++i) {
		Element *elements = p_elements + bounds[i];
		const int count = bounds[i + 1] - bounds[i];
		if (count == 0) {
			// Comparisons with NaN are false, so no query enters an empty child. Its 0 would lead
			// back to the root.
			node.min.set(i, Vector3(NAN, NAN, NAN));
			node.max.set(i, Vector3(NAN, NAN, NAN));
			node.children[i] = 0;
			continue;
		}
		const AABB box = _get_box(elements, count);
		node.min.set(i, box.position);
		node.max.set(i, box.get_end());
		// A leaf holds the complement of its face index, 0 as -1 and 5 as -6, so the sign tells
		// leaves from nodes.
		node.children[i] = count == 1 ? ~elements[0].face_index : _volume_sw_build_bvh(elements, count, r_nodes);
	}
	// Stored by index and only now: the recursion resizes the vector, which may move the nodes, so
	// a reference taken before it could dangle.
	r_nodes[place] = node;
	return place;
}

void ConcavePolygonShapeSW::_setup(const PoolVector<Vector3> &p_points) {
	const int src_face_count = p_points.size();
	FAIL_IF(src_face_count % 3);
	const int face_count = src_face_count / 3;
	// Handled apart because the box of the elements is begun from the first one.
	if (face_count == 0) {
		faces = {};
		vertices = {};
		bvh.reset();
		configure(AABB());
		return;
	}

	PoolVector<Face> new_faces;
	FAIL_IF(new_faces.resize(face_count) != OK);
	LocalVector<Element> elements;
	elements.resize(face_count);
	const PoolVector<Vector3>::Read points = p_points.read();
	{
		// The write access ends with this block, before the array is shared with the member.
		const PoolVector<Face>::Write face = new_faces.write();
		for (int i = 0; i < face_count; ++i) {
			const Vector3 &a = points[i * 3], &b = points[i * 3 + 1], &c = points[i * 3 + 2];
			Element &element = elements[i];
			element.aabb = AABB(a, Vector3());
			element.aabb.expand_to(b);
			element.aabb.expand_to(c);
			element.center = element.aabb.position + element.aabb.size * real_t(0.5);
			element.face_index = i;
			for (int axis = 0; axis < 3; ++axis) {
				// What is no number has no place in an order.
				element.center[axis] = std::isnan(element.center[axis]) ? 0 : element.center[axis];
			}
			face[i] = { Plane(a, b, c).normal, { i * 3, i * 3 + 1, i * 3 + 2 } };
		}
	}
	const AABB box = _get_box(elements.ptr(), face_count);
	// The builder appends, so old nodes must go first or the new root would not be node 0.
	bvh.clear();
	_volume_sw_build_bvh(elements.ptr(), face_count, bvh);

	faces = new_faces;
	vertices = p_points;
	configure(box);
}

void ConcavePolygonShapeSW::project_range(const Vector3 &p_normal, const Transform &p_transform, real_t &r_min, real_t &r_max) const {
	r_min = r_max = 0;
	bool is_first = true;
	for (const Vector3 &vertex : vertices.read()) {
		const real_t d = p_normal.dot(p_transform.xform(vertex));
		// The first vertex sets both ends; otherwise every range would reach to 0. Without
		// vertices it stays 0 to 0.
		r_min = is_first ? d : MIN(d, r_min);
		r_max = is_first ? d : MAX(d, r_max);
		is_first = false;
	}
}

Vector3 ConcavePolygonShapeSW::get_support(const Vector3 &p_direction) const {
	Vector3 support;
	real_t farthest = 0;
	bool is_first = true;
	for (const Vector3 &vertex : vertices.read()) {
		const real_t d = vertex.dot(p_direction);
		// The first vertex counts even at a negative distance, since all may lie behind the
		// origin. Of equal ones the first wins.
		if (is_first || d > farthest) {
			farthest = d;
			support = vertex;
			is_first = false;
		}
	}
	return support;
}

bool ConcavePolygonShapeSW::intersect_segment(const Vector3 &p_begin, const Vector3 &p_end, Vector3 &r_point, Vector3 &r_normal) const {
	if (faces.empty()) {
		return false;
	}
	const PoolVector<Face>::Read face_data = faces.read();
	const PoolVector<Vector3>::Read points = vertices.read();

	const SegmentBoxTest box_test(p_begin, p_end);
	const Vector3 line = p_end - p_begin;
	const real_t length_squared = line.length_squared();
	// The share of the segment up to the nearest hit. Starting at 1, it also rules out boxes
	// beyond the end.
	real_t best = 1;
	bool is_hit = false;

	struct Visit {
		int child;
		real_t entry;
	};
	Visit stack[MAX_VISITS];
	int depth = 0;
	stack[depth++] = { 0, 0 };
	while (depth) {
		const Visit visit = stack[--depth];
		// Found nearer in the meantime.
		if (visit.entry > best) {
			continue;
		}
		if (visit.child >= 0) {
			const BVH &node = bvh[visit.child];
			const Real4 entries = box_test.get_entries(node);
			// The nearest comes last, to be visited first.
			const int base = depth;
			for (int i = 3; i >= 0; --i) {
				if (entries[i] <= best) {
					int place = depth++;
					// Keeps this node's children sorted with the farthest at the bottom. Entries
					// of 0.2, 0.7, a miss and 0.4 are stacked as 0.7, 0.4, 0.2, and 0.2 is popped
					// next.
					for (; place > base && stack[place - 1].entry < entries[i]; --place) {
						stack[place] = stack[place - 1];
					}
					stack[place] = { node.children[i], entries[i] };
				}
			}
			continue;
		}
		const Face &face = face_data[~visit.child];
		Vector3 point;
		if (!Geometry::segment_intersects_triangle(
					p_begin, p_end, points[face.indices[0]], points[face.indices[1]], points[face.indices[2]], &point)) {
			continue;
		}
		const real_t share = line.dot(point - p_begin) / length_squared;
		// A hit right at the begin doesn't count. The first hit is taken even at a share of 1, or
		// slightly more by rounding. A segment without length gives 0 / 0, which fails the
		// comparison.
		if (share > 0 && (share < best || !is_hit)) {
			best = MIN(share, real_t(1));
			r_point = point;
			// As stored, from the order of the vertices; it isn't turned towards the begin of the
			// segment.
			r_normal = face.normal;
			is_hit = true;
		}
	}
	return is_hit;
}

void ConcavePolygonShapeSW::cull(const AABB &p_local_aabb, Callback p_callback, void *p_userdata) const {
	if (faces.empty()) {
		return;
	}
	const PoolVector<Face>::Read face_data = faces.read();
	const PoolVector<Vector3>::Read points = vertices.read();
	FaceShapeSW face_shape;
	const Vector3 begin = p_local_aabb.position, end = p_local_aabb.get_end();

	int stack[MAX_VISITS];
	int depth = 0;
	stack[depth++] = 0;
	while (depth) {
		const int child = stack[--depth];
		if (child >= 0) {
			const BVH &node = bvh[child];
			// Strict, so boxes that merely touch don't overlap. Only the triangle's box is tested
			// here; the triangle itself may still miss the given one.
			const Mask4 overlaps = (node.min.x < end.x) & (node.max.x > begin.x) & (node.min.y < end.y) & (node.max.y > begin.y) &
					(node.min.z < end.z) & (node.max.z > begin.z);
			for (int i = 3; i >= 0; --i) {
				if (overlaps[i]) {
					stack[depth++] = node.children[i];
				}
			}
			continue;
		}
		const Face &face = face_data[~child];
		face_shape.normal = face.normal;
		for (int i = 0; i < 3; ++i) {
			face_shape.vertex[i] = points[face.indices[i]];
		}
		// The same local shape is refilled for each triangle and ends with this call, so a
		// callback must copy what it wants to keep.
		p_callback(p_userdata, &face_shape);
	}
}

PoolVector<Vector3> ConcavePolygonShapeSW::get_faces() const { return vertices; }

void ConcavePolygonShapeSW::set_data(const Variant &p_data) { _setup(p_data); }

// Normals and tree are left out, as setting the data builds them again.
Variant ConcavePolygonShapeSW::get_data() const { return get_faces(); }
