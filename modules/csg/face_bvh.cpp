/*
 * Sorts boxes into a binary tree whose leaves are ranges of order, so that only numbers are moved
 * and not the boxes.
 */
#include "modules/csg/face_bvh.h"

FaceBVH::FaceBVH(LocalVector<AABB> p_boxes) : boxes(std::move(p_boxes)) {
	order.resize(boxes.size());
	for (uint32_t i = 0; i < order.size(); ++i) {
		order[i] = int(i);
	}
	if (!boxes.empty()) {
		_build(0, int(boxes.size()));
	}
}

int FaceBVH::_build(int p_from, int p_count) {
	Node node;
	node.bounds = boxes[order[p_from]];
	for (int i = p_from + 1; i < p_from + p_count; ++i) {
		node.bounds.merge_with(boxes[order[i]]);
	}
	const int index = int(nodes.size());
	// The recursion adds more nodes and may move the array, hence nodes[index] below and no
	// reference.
	nodes.push_back(node);
	if (p_count <= MAX_LEAF_SIZE) {
		nodes[index].from = p_from;
		nodes[index].count = p_count;
		return index;
	}
	const int axis = node.bounds.get_longest_axis_index(), half = p_count / 2;
	const auto get_center = [&](int p_box) { return boxes[p_box].position[axis] + boxes[p_box].size[axis] * 0.5f; };
	int *first = order.ptr() + p_from;
	// Splitting by count keeps the halves within one box of each other, even if all centers are
	// equal.
	std::nth_element(first, first + half, first + p_count, [&](int p_a, int p_b) { return get_center(p_a) < get_center(p_b); });
	const int left = _build(p_from, half);
	const int right = _build(p_from + half, p_count - half);
	nodes[index].left = left;
	nodes[index].right = right;
	return index;
}
