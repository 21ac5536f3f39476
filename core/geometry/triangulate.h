// Cuts a polygon into triangles by clipping one ear after the other. Any threads at once.
#pragma once

#include "core/containers/vector.h"
#include "core/math/vector2.h"

// Above 0 when the corners run counter-clockwise, seen with y pointing up.
real_t polygon_signed_area(const Vector<Vector2> &p_contour);

// Appends three indices into the contour for each triangle. False when the polygon has fewer than three points or crosses itself;
// triangles found before that stay in the result.
bool triangulate_by_ear_clipping(const Vector<Vector2> &p_contour, Vector<int> &r_triangles);
