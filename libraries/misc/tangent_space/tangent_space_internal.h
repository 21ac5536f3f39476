// What both steps of the work know.
#pragma once

#include "libraries/misc/tangent_space/tangent_space.h"

#include <cfloat>
#include <cmath>
#include <vector>

struct TangentVector {
	float x = 0;
	float y = 0;
	float z = 0;

	float operator[](int p_axis) const { return p_axis == 0 ? x : p_axis == 1 ? y : z; }
	TangentVector operator+(const TangentVector &p_v) const { return { x + p_v.x, y + p_v.y, z + p_v.z }; }
	TangentVector operator-(const TangentVector &p_v) const { return { x - p_v.x, y - p_v.y, z - p_v.z }; }
	TangentVector operator*(float p_scale) const { return { x * p_scale, y * p_scale, z * p_scale }; }
	bool operator==(const TangentVector &p_v) const { return x == p_v.x && y == p_v.y && z == p_v.z; }

	float dot(const TangentVector &p_v) const { return x * p_v.x + y * p_v.y + z * p_v.z; }
	float length() const { return std::sqrt(dot(*this)); }
	static bool is_nonzero(float p_number) { return std::fabs(p_number) > FLT_MIN; }
	bool is_nonzero() const { return is_nonzero(x) || is_nonzero(y) || is_nonzero(z); }
	TangentVector normalized() const { return is_nonzero() ? *this * (1 / length()) : *this; }
	// On the plane with that normal, as a unit vector.
	TangentVector on_plane(const TangentVector &p_normal) const { return (*this - p_normal * p_normal.dot(*this)).normalized(); }
};

struct TangentCorner {
	TangentVector position;
	TangentVector normal;
	float u = 0;
	float v = 0;

	bool operator==(const TangentCorner &p_corner) const {
		return position == p_corner.position && normal == p_corner.normal && u == p_corner.u && v == p_corner.v;
	}
};

struct TriInfo {
	enum Flags {
		// Two corners are in the same place.
		DEGENERATE = 1,
		// Of a quad's two triangles, one is.
		QUAD_ONE_DEGENERATE = 2,
		// The texture gives it no direction.
		JOIN_ANY_GROUP = 4,
		ORIENT_PRESERVING = 8,
	};

	// Across each edge, which runs from the corner of that number to the next one; -1 for none.
	int neighbour[3] = { -1, -1, -1 };
	// Whether the triangle has joined others around that corner.
	bool has_group[3] = {};
	TangentVector tangent;
	TangentVector bitangent;
	float tangent_mag = 0;
	float bitangent_mag = 0;
	int org_face = 0;
	int flag = 0;
	// Where the results of its face begin.
	int first_space = 0;
	unsigned char corner[3] = {};
};

// Three for each triangle. A corner is named by its face times four plus its number there.
using CornerList = std::vector<int>;

// Gives all equal corners the same name.
void weld_corners(const std::vector<TangentCorner> &p_corners, const TangentVector &p_first_position, CornerList &r_list);
// Finds what lies across the edges of the first triangles.
void build_neighbours(std::vector<TriInfo> &r_triangles, const CornerList &p_list, int p_triangle_count);
