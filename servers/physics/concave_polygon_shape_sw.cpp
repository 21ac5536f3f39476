#include "core/variant.h"
#include "servers/physics/shape_sw.h"

namespace {

// One triangle while the tree is built.
struct Element {
	AABB aabb;
	Vector3 center;
	int face_index;
};

// Asks many boxes whether a segment goes through them. Distances are shares of the segment.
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

	// Where the segment enters; above p_max when it misses the box.
	real_t get_entry(const AABB &p_box, real_t p_max) const {
		const Vector3 a = (p_box.position - from) * inverse, b = (p_box.get_end() - from) * inverse;
		const real_t enters = MAX(MAX(MAX(MIN(a.x, b.x), MIN(a.y, b.y)), MIN(a.z, b.z)), real_t(0));
		const real_t leaves = MIN(MIN(MAX(a.x, b.x), MAX(a.y, b.y)), MAX(a.z, b.z));
		// Rounding must not lose the flat box of an upright triangle.
		return enters <= leaves * real_t(1.000001) + real_t(1e-7) ? enters : p_max + 1;
	}
};

} // namespace

// The deepest tree of 2^31 triangles.
static constexpr int MAX_DEPTH = 32;

// Writes the branch over the elements from r_count on: each node before its left branch, that before the right one.
static void _volume_sw_build_bvh(Element *p_elements, int p_element_count, ConcavePolygonShapeSW::BVH *r_nodes, int &r_count) {
	ConcavePolygonShapeSW::BVH &node = r_nodes[r_count++];
	node = { p_elements[0].aabb, -1, -1, p_element_count == 1 ? p_elements[0].face_index : -1 };
	if (p_element_count == 1) {
		return;
	}
	for (int i = 1; i < p_element_count; ++i) {
		node.aabb.merge_with(p_elements[i].aabb);
	}
	const Vector3 &size = node.aabb.size;
	const int axis = size.z > size.x && size.z > size.y ? 2 : (size.y > size.x ? 1 : 0);
	const int half = p_element_count / 2;
	std::nth_element(p_elements, p_elements + half, p_elements + p_element_count, [axis](const Element &p_a, const Element &p_b) {
		const real_t a = p_a.center[axis], b = p_b.center[axis];
		return a != b ? a < b : p_a.face_index < p_b.face_index;
	});
	node.left = r_count;
	_volume_sw_build_bvh(p_elements, half, r_nodes, r_count);
	node.right = r_count;
	_volume_sw_build_bvh(p_elements + half, p_element_count - half, r_nodes, r_count);
}

void ConcavePolygonShapeSW::_setup(const PoolVector<Vector3> &p_points) {
	const int src_face_count = p_points.size();
	FAIL_IF(src_face_count % 3);
	const int face_count = src_face_count / 3;
	if (face_count == 0) {
		faces = {};
		vertices = {};
		bvh = {};
		configure(AABB());
		return;
	}

	PoolVector<Face> new_faces;
	PoolVector<BVH> new_bvh;
	FAIL_IF(new_faces.resize(face_count) != OK);
	FAIL_IF(new_bvh.resize(2 * face_count - 1) != OK);
	LocalVector<Element> elements;
	elements.resize(face_count);
	const PoolVector<Vector3>::Read points = p_points.read();
	{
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
	int node_count = 0;
	_volume_sw_build_bvh(&elements[0], face_count, new_bvh.write().ptr(), node_count);

	faces = new_faces;
	vertices = p_points;
	bvh = new_bvh;
	configure(bvh.read()[0].aabb);
}

void ConcavePolygonShapeSW::project_range(const Vector3 &p_normal, const Transform &p_transform, real_t &r_min, real_t &r_max) const {
	r_min = r_max = 0;
	bool is_first = true;
	for (const Vector3 &vertex : vertices.read()) {
		const real_t d = p_normal.dot(p_transform.xform(vertex));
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
	const PoolVector<BVH>::Read nodes = bvh.read();

	const SegmentBoxTest box_test(p_begin, p_end);
	const Vector3 line = p_end - p_begin;
	const real_t length_squared = line.length_squared();
	real_t best = 1;
	bool is_hit = false;

	struct Visit {
		int node;
		real_t entry;
	};
	Visit stack[MAX_DEPTH + 1];
	int depth = 0;
	stack[depth++] = { 0, box_test.get_entry(nodes[0].aabb, best) };
	while (depth) {
		const Visit visit = stack[--depth];
		// Found nearer in the meantime, or never in the way.
		if (!(visit.entry <= best)) {
			continue;
		}
		const BVH &node = nodes[visit.node];
		if (node.face_index < 0) {
			const Visit left = { node.left, box_test.get_entry(nodes[node.left].aabb, best) };
			const Visit right = { node.right, box_test.get_entry(nodes[node.right].aabb, best) };
			const bool is_left_first = left.entry <= right.entry;
			stack[depth++] = is_left_first ? right : left;
			stack[depth++] = is_left_first ? left : right;
			continue;
		}
		const Face &face = face_data[node.face_index];
		Vector3 point;
		if (!Geometry::segment_intersects_triangle(
					p_begin, p_end, points[face.indices[0]], points[face.indices[1]], points[face.indices[2]], &point)) {
			continue;
		}
		const real_t share = line.dot(point - p_begin) / length_squared;
		if (share > 0 && (share < best || !is_hit)) {
			best = MIN(share, real_t(1));
			r_point = point;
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
	const PoolVector<BVH>::Read nodes = bvh.read();
	FaceShapeSW face_shape;

	int stack[MAX_DEPTH + 1];
	int depth = 0;
	stack[depth++] = 0;
	while (depth) {
		const BVH &node = nodes[stack[--depth]];
		if (!p_local_aabb.intersects(node.aabb)) {
			continue;
		}
		if (node.face_index < 0) {
			stack[depth++] = node.right;
			stack[depth++] = node.left;
			continue;
		}
		const Face &face = face_data[node.face_index];
		face_shape.normal = face.normal;
		for (int i = 0; i < 3; ++i) {
			face_shape.vertex[i] = points[face.indices[i]];
		}
		p_callback(p_userdata, &face_shape);
	}
}

PoolVector<Vector3> ConcavePolygonShapeSW::get_faces() const { return vertices; }

void ConcavePolygonShapeSW::set_data(const Variant &p_data) { _setup(p_data); }

Variant ConcavePolygonShapeSW::get_data() const { return get_faces(); }
