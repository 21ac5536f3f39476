// What is visible: how much room a node takes up with all below it, and which surface a ray meets.
#pragma once

#include "core/math/aabb.h"
#include "core/math/color.h"

class Node;
class World;

struct VisibleBounds {
	// Each mesh's box turned and scaled as in the world, but around the mesh's own origin.
	AABB oriented;
	AABB global;
	bool found = false;

	explicit VisibleBounds(const Node *p_node) { _add(p_node); }
	Vector3 get_center_offset() const { return oriented.position + oriented.size * 0.5f; }

private:
	void _add(const Node *p_node);
};

// Looks for the nearest surface. Directions have length 1; what is the ignored node or below it is no obstacle.
struct SurfaceHit {
	bool found = false;
	Vector3 point;
	Vector3 normal;

	void search_meshes(const World &p_world, const Vector3 &p_from, const Vector3 &p_direction, const Node *p_ignored);
	// Bodies up to 100 units away.
	void search_bodies(const World &p_world, const Vector3 &p_from, const Vector3 &p_direction, const Node *p_ignored);

private:
	void _keep_nearest(const Vector3 &p_from, const Vector3 &p_point, const Vector3 &p_normal);
};

// Marks a node and all below it.
void set_subtree_outline(Node *p_node, bool p_enable, const Color &p_color);
