// The mesh that is decomposed, for rays that look for its surface.
#pragma once

#include "libraries/vhacd/hull_mesh.h"

#include <optional>

namespace VHACD {

class RaycastMesh {
	const std::vector<Vec3> &m_vertices;
	const std::vector<Triangle> &m_indices;

public:
	// Vertices and indices must live as long as this does.
	RaycastMesh(const std::vector<Vec3> &p_vertices, const std::vector<Triangle> &p_indices) :
			m_vertices(p_vertices), m_indices(p_indices) {}

	// Of all places where the ray meets the surface the one that is nearest to a point, and nearer than the ray is long.
	std::optional<Vec3> Raycast(const Vec3 &p_from, const Vec3 &p_to, const Vec3 &p_closest_to) const;
};

} // namespace VHACD
