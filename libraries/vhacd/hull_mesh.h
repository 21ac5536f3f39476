// Points, cut planes and the mesh that holds a convex hull. Corners that run counter-clockwise, seen from outside, give a positive volume.
#pragma once

#include <array>
#include <cmath>
#include <cstddef>
#include <cstdint>
#include <vector>

namespace VHACD {

struct Vec3 {
	double x = 0, y = 0, z = 0;

	double operator[](int p_axis) const { return p_axis == 0 ? x : p_axis == 1 ? y : z; }
	double &operator[](int p_axis) { return p_axis == 0 ? x : p_axis == 1 ? y : z; }
	Vec3 operator+(const Vec3 &p_v) const { return { x + p_v.x, y + p_v.y, z + p_v.z }; }
	Vec3 operator-(const Vec3 &p_v) const { return { x - p_v.x, y - p_v.y, z - p_v.z }; }
	Vec3 operator*(double p_factor) const { return { x * p_factor, y * p_factor, z * p_factor }; }
	Vec3 operator/(double p_divisor) const { return { x / p_divisor, y / p_divisor, z / p_divisor }; }
	Vec3 &operator+=(const Vec3 &p_v) { return *this = *this + p_v; }
	bool operator==(const Vec3 &p_v) const = default;
};

inline double Dot(const Vec3 &p_a, const Vec3 &p_b) { return p_a.x * p_b.x + p_a.y * p_b.y + p_a.z * p_b.z; }
inline Vec3 Cross(const Vec3 &p_a, const Vec3 &p_b) {
	return { p_a.y * p_b.z - p_a.z * p_b.y, p_a.z * p_b.x - p_a.x * p_b.z, p_a.x * p_b.y - p_a.y * p_b.x };
}
inline double Length(const Vec3 &p_v) { return std::sqrt(Dot(p_v, p_v)); }
// Nothing becomes of a vector without length.
inline Vec3 Normalized(const Vec3 &p_v) {
	const double length = Length(p_v);
	return length == 0 ? p_v : p_v / length;
}
// Six times that of the tetrahedron.
inline double ComputeVolume4(const Vec3 &p_a, const Vec3 &p_b, const Vec3 &p_c, const Vec3 &p_d) {
	return Dot(p_a - p_d, Cross(p_b - p_d, p_c - p_d));
}

struct Bounds {
	Vec3 min, max;

	explicit Bounds(const Vec3 &p_point) : min(p_point), max(p_point) {}
	void Add(const Vec3 &p_point) {
		for (int axis = 0; axis < 3; ++axis) {
			min[axis] = std::min(min[axis], p_point[axis]);
			max[axis] = std::max(max[axis], p_point[axis]);
		}
	}
};

// Rows of columns.
using Matrix3 = std::array<std::array<double, 3>, 3>;
inline constexpr Matrix3 IDENTITY = { { { 1, 0, 0 }, { 0, 1, 0 }, { 0, 0, 1 } } };
inline Vec3 Multiply(const Matrix3 &p_m, const Vec3 &p_v) {
	return { Dot({ p_m[0][0], p_m[0][1], p_m[0][2] }, p_v), Dot({ p_m[1][0], p_m[1][1], p_m[1][2] }, p_v),
		Dot({ p_m[2][0], p_m[2][1], p_m[2][2] }, p_v) };
}
inline Vec3 MultiplyTransposed(const Matrix3 &p_m, const Vec3 &p_v) {
	return { Dot({ p_m[0][0], p_m[1][0], p_m[2][0] }, p_v), Dot({ p_m[0][1], p_m[1][1], p_m[2][1] }, p_v),
		Dot({ p_m[0][2], p_m[1][2], p_m[2][2] }, p_v) };
}

using Triangle = std::array<uint32_t, 3>;

// Across one axis, at a place of the grid.
struct CutPlane {
	Vec3 normal;
	double m_d = 0;
	int m_axis = 0;
	int m_index = 0;

	// Above 0 on the positive side.
	double GetDistance(const Vec3 &p_point) const { return Dot(normal, p_point) + m_d; }
};

class HullMesh {
public:
	std::vector<Vec3> m_points;
	std::vector<Triangle> m_triangles;

	void Clear() {
		m_points.clear();
		m_triangles.clear();
	}
	double ComputeVolume() const;
	// The surface's; not a number without one.
	Vec3 ComputeCenter() const;
	void ComputeConvexHull(const std::vector<Vec3> &p_points);
	// Adds each point to the points of its side, those on the plane to both.
	void ClipPoints(const CutPlane &p_plane, std::vector<Vec3> &r_positive, std::vector<Vec3> &r_negative) const;
};

} // namespace VHACD
