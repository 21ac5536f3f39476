/*
 * Tests a ray against each triangle in turn by the Möller–Trumbore method and keeps the hit that
 * is nearest to a given point.
 */
#include "libraries/vhacd/raycast_mesh.h"

namespace VHACD {

std::optional<Vec3> RaycastMesh::Raycast(const Vec3 &p_from, const Vec3 &p_to, const Vec3 &p_closest_to) const {
	double nearest = Length(p_to - p_from);
	if (nearest < 1e-10) {
		return std::nullopt;
	}
	const Vec3 direction = (p_to - p_from) / nearest;
	std::optional<Vec3> result;
	for (const Triangle &triangle : m_indices) {
		const Vec3 &corner = m_vertices[triangle[0]];
		const Vec3 e1 = m_vertices[triangle[1]] - corner;
		const Vec3 e2 = m_vertices[triangle[2]] - corner;
		const Vec3 h = Cross(direction, e2);
		const double a = Dot(e1, h);
		// The ray runs nearly along the triangle's plane, and dividing by `a` would blow up.
		if (std::abs(a) < 0.00001) {
			continue;
		}
		const Vec3 s = p_from - corner;
		const double u = Dot(s, h) / a;
		if (u < 0 || u > 1) {
			continue;
		}
		const Vec3 q = Cross(s, e1);
		const double v = Dot(direction, q) / a;
		const double t = Dot(e2, q) / a;
		// `t` is the distance from the start. A hit beyond `p_to` still counts if it is near
		// enough to `p_closest_to`.
		if (v < 0 || u + v > 1 || !(t > 0)) {
			continue;
		}
		const Vec3 hit = p_from + direction * t;
		if (const double distance = Length(hit - p_closest_to); distance < nearest) {
			nearest = distance;
			result = hit;
		}
	}
	return result;
}

} // namespace VHACD
