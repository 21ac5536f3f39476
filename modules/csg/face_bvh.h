// A tree of boxes that finds those which a ray or another box meets. Built once, for boxes that stay where they are.
#pragma once

#include "core/containers/local_vector.h"
#include "core/math/aabb.h"

class FaceBVH {
	static constexpr int MAX_LEAF_SIZE = 8;
	// Each level halves the boxes, and a walk keeps one node of each.
	static constexpr int MAX_DEPTH = 40;

	struct Node {
		AABB bounds;
		// -1 in leaves.
		int left = -1;
		int right = -1;
		// The boxes of a leaf, by their places in `order`.
		int from = 0;
		int count = 0;
	};

	LocalVector<AABB> boxes;
	LocalVector<int> order;
	LocalVector<Node> nodes;

	int _build(int p_from, int p_count);

public:
	explicit FaceBVH(LocalVector<AABB> p_boxes);

	// True even when they share no more than a side.
	static bool do_boxes_touch(const AABB &p_a, const AABB &p_b) {
		const Vector3 end_a = p_a.get_end(), end_b = p_b.get_end();
		return p_a.position.x <= end_b.x && p_b.position.x <= end_a.x && p_a.position.y <= end_b.y && p_b.position.y <= end_a.y &&
				p_a.position.z <= end_b.z && p_b.position.z <= end_a.z;
	}

	// `p_visit` gets the index of each box that meets what `p_meets` tells.
	template <typename Meets, typename Visit>
	void walk(const Meets &p_meets, const Visit &p_visit) const {
		int stack[MAX_DEPTH];
		int height = 0;
		if (!nodes.empty()) {
			stack[height++] = 0;
		}
		while (height > 0) {
			const Node &node = nodes[stack[--height]];
			if (!p_meets(node.bounds)) {
				continue;
			}
			if (node.left >= 0) {
				stack[height++] = node.right;
				stack[height++] = node.left;
				continue;
			}
			for (int i = node.from; i < node.from + node.count; ++i) {
				if (p_meets(boxes[order[i]])) {
					p_visit(order[i]);
				}
			}
		}
	}
};
