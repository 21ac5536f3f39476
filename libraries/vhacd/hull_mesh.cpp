/*
 * Measures a triangle mesh, builds one as the convex hull of loose points with Bullet, and sorts
 * its points by a plane. The triangles are indices into the points, so the two lists must change
 * together. ComputeConvexHull replaces both, and the other methods only read them.
 */
#include "libraries/vhacd/hull_mesh.h"

#include <LinearMath/btConvexHullComputer.h>

namespace VHACD {

double HullMesh::ComputeVolume() const {
	if (m_points.empty() || m_triangles.empty()) {
		return 0;
	}
	// On a closed mesh any reference point gives the same sum. The mean of the points lies within
	// a convex hull, so there the terms share one sign.
	Vec3 middle;
	for (const Vec3 &point : m_points) {
		middle += point;
	}
	middle = middle / double(m_points.size());
	double total = 0;
	for (const Triangle &t : m_triangles) {
		total += ComputeVolume4(m_points[t[0]], m_points[t[1]], m_points[t[2]], middle);
	}
	return total / 6;
}

Vec3 HullMesh::ComputeCenter() const {
	Vec3 sum;
	double total = 0;
	for (const Triangle &t : m_triangles) {
		const Vec3 &a = m_points[t[0]], &b = m_points[t[1]], &c = m_points[t[2]];
		const double area = Length(Cross(b - a, c - a)) / 2;
		// The middle of the triangle, weighted by its area. Without any area the result is the
		// origin.
		sum += (a + b + c) * (area / 3);
		total += area;
	}
	return total > 0 ? sum / total : Vec3();
}

void HullMesh::ComputeConvexHull(const std::vector<Vec3> &p_points) {
	// `p_points` must not be this mesh's own `m_points`, which are emptied before they could be
	// read.
	Clear();
	btConvexHullComputer computer;
	// Negative numbers: it isn't shrunk.
	computer.compute(&p_points.data()->x, sizeof(Vec3), int(p_points.size()), -1, -1);
	m_points.reserve(computer.vertices.size());
	for (int i = 0; i < computer.vertices.size(); ++i) {
		const btVector3 &vertex = computer.vertices[i];
		m_points.push_back({ vertex.x(), vertex.y(), vertex.z() });
	}
	// A face is a fan around its first corner.
	for (int i = 0; i < computer.faces.size(); ++i) {
		const btConvexHullComputer::Edge *edge = &computer.edges[computer.faces[i]];
		const uint32_t a = uint32_t(edge->getSourceVertex());
		uint32_t b = uint32_t(edge->getTargetVertex());
		// A face with the corners 0, 1, 2, 3 gives (0, 1, 2) and (0, 2, 3); the walk ends at the
		// edge that leads back to 0.
		for (edge = edge->getNextEdgeOfFace(); uint32_t(edge->getTargetVertex()) != a; edge = edge->getNextEdgeOfFace()) {
			const uint32_t c = uint32_t(edge->getTargetVertex());
			m_triangles.push_back({ a, b, c });
			b = c;
		}
	}
}

void HullMesh::ClipPoints(const CutPlane &p_plane, std::vector<Vec3> &r_positive, std::vector<Vec3> &r_negative) const {
	for (const Vec3 &point : m_points) {
		const double distance = p_plane.GetDistance(point);
		if (!(distance < 0)) {
			r_positive.push_back(point);
		}
		if (!(distance > 0)) {
			r_negative.push_back(point);
		}
	}
}

} // namespace VHACD
