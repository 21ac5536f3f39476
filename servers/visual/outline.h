// Which lines smooth the border of a flat mesh, and none of what lies inside.
#pragma once

#include "core/containers/vector.h"
#include "core/math/vector2.h"

// Pairs of points: the edges that belong to a single one of the triangles that the first p_count indices make. Parts of a mesh may touch
// without having points in common: points in the same place count as one, and an edge with a point in its middle as two.
Vector<int> find_outline(const Vector<Vector2> &p_points, const Vector<int> &p_indices, int p_count);
