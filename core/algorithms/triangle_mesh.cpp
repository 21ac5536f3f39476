/*
 * Builds a tree of boxes over triangles and searches it with rays. `create` rounds and welds the
 * corners, makes one leaf for each triangle and lets `_create_bvh` join the leaves in halves up to
 * a root. `intersect_ray` walks down from that root and skips each branch whose box the ray
 * misses. Both queries depend on `valid`, which is set only once the whole tree stands.
 */
#include "core/algorithms/triangle_mesh.h"

#include "core/containers/local_vector.h"
#include "core/containers/map.h"

// Each level halves the triangles, and their corners fit into an array.
static constexpr int MAX_DEPTH = 32;

// The step of the grid to which corners are rounded: 0.00012 and 0.00009 both become 0.0001 and so
// share a vertex.
static constexpr real_t SNAP = 0.0001;

// Orders nodes by the centers of their boxes along one axis, which `_create_bvh` chooses anew for
// each group.
struct TriangleMesh::SplitAxis {
	int axis;
	real_t get_center(const BVH *p_node) const { return p_node->aabb.position[axis] + p_node->aabb.size[axis] * 0.5; }
	bool operator()(const BVH *p_a, const BVH *p_b) const { return get_center(p_a) < get_center(p_b); }
};

// Puts the smallest p_middle - p_first elements in front, in any order. Centers that are not numbers leave some order, nothing worse.
template <typename T, typename C>
static void split(const SortArray<T, C> &p_sort, T *p_first, T *p_middle, T *p_last) {
	// Twice the binary logarithm of the count, so 6 for 8 elements. Bad pivots could otherwise
	// make the time grow with the square of the count; after that many rounds a partial sort
	// finishes the work.
	int rounds = 2 * (63 - __builtin_clzll(uint64_t(p_last - p_first)));
	while (p_last - p_first > 3) {
		if (rounds-- == 0) {
			p_sort.partial_sort(p_first, p_last, p_middle + 1);
			return;
		}
		// Only the part that contains `p_middle` is still undecided, so the other one is dropped.
		// This keeps `p_middle` at or after `p_first` and before `p_last`.
		T *cut = p_sort.partitioner(p_first, p_last, p_first[(p_last - p_first) / 2]);
		(cut <= p_middle ? p_first : p_last) = cut;
	}
	p_sort.insertion_sort(p_first, p_last);
}

// Returns the index of the node above all those given.
int TriangleMesh::_create_bvh(BVH *p_bvh, BVH **p_nodes, int p_count, int &r_next) {
	// Leaves lie in the same array as the inner nodes, so the distance from its start is the
	// index.
	if (p_count == 1) {
		return int(p_nodes[0] - p_bvh);
	}
	BVH node;
	node.aabb = p_nodes[0]->aabb;
	for (int i = 1; i < p_count; ++i) {
		node.aabb.merge_with(p_nodes[i]->aabb);
	}

	// Halving by count, not by space, bounds the depth even if all centers coincide. `split` only
	// reorders the pointers; the leaves stay in triangle order.
	const int half = p_count / 2;
	split(SortArray<BVH *, SplitAxis>{ { node.aabb.get_longest_axis_index() } }, p_nodes, p_nodes + half, p_nodes + p_count);
	node.left = _create_bvh(p_bvh, p_nodes, half, r_next);
	node.right = _create_bvh(p_bvh, p_nodes + half, p_count - half, r_next);
	// Stored after both children, which puts the root last. With 3 triangles the leaves are 0 to
	// 2, the lower inner node is 3 and the root 4.
	p_bvh[r_next] = node;
	return r_next++;
}

void TriangleMesh::create(const PoolVector<Vector3> &p_faces) {
	valid = false;
	int fc = p_faces.size();
	FAIL_IF(!fc || ((fc % 3) != 0));
	fc /= 3;
	// A tree with `fc` leaves and two children at each inner node has `fc` - 1 inner nodes.
	if (triangles.resize(fc) != OK || bvh.resize(2 * fc - 1) != OK) {
		return;
	}

	const PoolVector<Vector3>::Read corners = p_faces.read();
	const PoolVector<Triangle>::Write new_triangles = triangles.write();
	const PoolVector<BVH>::Write nodes = bvh.write();
	LocalVector<BVH *> leaves;
	Map<Vector3, int> welded;
	for (int i = 0; i < fc; ++i) {
		const Vector3 *corner = corners.ptr() + i * 3;
		Triangle &triangle = new_triangles[i];
		BVH &leaf = nodes[i];
		// Clears what an earlier `create` may have left. The box must also start without size,
		// since `expand_to` only enlarges it.
		leaf = BVH();
		for (int j = 0; j < 3; ++j) {
			const Vector3 snapped = corner[j].snapped(Vector3(SNAP, SNAP, SNAP));
			const Map<Vector3, int>::Element *vertex = welded.find(snapped);
			// A new corner gets the next free index. Two triangles that share an edge give 6
			// corners but 4 vertices.
			triangle.indices[j] = vertex ? vertex->value() : welded.insert(snapped, welded.size())->value();
			if (j == 0) {
				leaf.aabb.position = snapped;
			} else {
				leaf.aabb.expand_to(snapped);
			}
		}
		leaf.face_index = i;
		leaves.push_back(&leaf);
	}

	if (vertices.resize(welded.size()) != OK) {
		return;
	}
	const PoolVector<Vector3>::Write new_vertices = vertices.write();
	// The map runs in order of position, not of index, so each vertex is put where its index says.
	for (const auto &[position, index] : welded) {
		new_vertices[index] = position;
	}
	int next = fc;
	_create_bvh(nodes.ptr(), leaves.ptr(), fc, next);
	valid = true;
}

PoolVector<Face3> TriangleMesh::get_faces() const {
	PoolVector<Face3> faces;
	if (!valid || faces.resize(triangles.size()) != OK) {
		return faces;
	}
	const PoolVector<Vector3>::Read positions = vertices.read();
	Face3 *face = faces.write().ptr();
	for (const Triangle &triangle : triangles.read()) {
		*face++ = Face3(positions[triangle.indices[0]], positions[triangle.indices[1]], positions[triangle.indices[2]]);
	}
	return faces;
}

bool TriangleMesh::intersect_ray(const Vector3 &p_begin, const Vector3 &p_dir, Vector3 &r_point, Vector3 &r_normal) const {
	if (!valid) {
		return false;
	}
	const PoolVector<Triangle>::Read all_triangles = triangles.read();
	const PoolVector<Vector3>::Read positions = vertices.read();
	const PoolVector<BVH>::Read nodes = bvh.read();
	real_t nearest = 1e20;
	bool is_hit = false;

	// Begins with the root. Only one sibling for each level waits while the other is searched, so
	// the depth bounds the array.
	int waiting[MAX_DEPTH] = { nodes.size() - 1 };
	int waiting_count = 1;
	while (waiting_count > 0) {
		const BVH &node = nodes[waiting[--waiting_count]];
		if (!node.aabb.intersects_ray(p_begin, p_dir)) {
			continue;
		}
		if (node.face_index < 0) {
			waiting[waiting_count++] = node.right;
			waiting[waiting_count++] = node.left;
			continue;
		}
		const int *indices = all_triangles[node.face_index].indices;
		const Face3 face(positions[indices[0]], positions[indices[1]], positions[indices[2]]);
		Vector3 point;
		// The dot product grows along the ray, so it ranks hits without a square root or a
		// direction of length 1. For the direction (0, 0, 2), hits at z = 3 and z = 5 give 6 and
		// 10.
		if (face.intersects_ray(p_begin, p_dir, &point) && p_dir.dot(point) < nearest) {
			nearest = p_dir.dot(point);
			r_point = point;
			r_normal = face.get_plane().normal;
			is_hit = true;
		}
	}
	if (is_hit && p_dir.dot(r_normal) > 0) {
		r_normal = -r_normal;
	}
	return is_hit;
}
