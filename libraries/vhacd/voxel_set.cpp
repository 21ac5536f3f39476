/*
 * Keeps the filled cells of a Volume as a plain list and cuts, samples and measures it by the
 * middles of the cells. Clip and SelectSurface empty their targets with Restart and refill them
 * through Add, which also keeps the surface count. The order of the cells survives this, and
 * ComputeConvexHull relies on it. ComputePrincipalAxes measures from the barycenter that ComputeBB
 * stores, so ComputeBB has to run first.
 */
#include "libraries/vhacd/voxel_set.h"

#include <algorithm>

namespace VHACD {

VoxelSet::VoxelSet(const Volume &p_volume) : m_minBB(p_volume.m_minBB), m_scale(p_volume.m_scale) {
	m_voxels.reserve(p_volume.GetFilledCount());
	p_volume.ForEachFilled([this](int i, int j, int k, VoxelValue p_value) {
		Add({ { int16_t(i), int16_t(j), int16_t(k) }, p_value }, p_value == VOXEL_ON_SURFACE);
	});
}

Vec3 VoxelSet::GetCenter(const Voxel &p_voxel) const {
	return m_minBB + Vec3{ double(p_voxel.m_coord[0]), double(p_voxel.m_coord[1]), double(p_voxel.m_coord[2]) } * m_scale;
}

template <typename F>
void VoxelSet::ForEachCorner(const Voxel &p_voxel, const F &p_visit) const {
	static constexpr Vec3 CORNERS[8] = { { -0.5, -0.5, -0.5 }, { 0.5, -0.5, -0.5 }, { 0.5, 0.5, -0.5 }, { -0.5, 0.5, -0.5 },
		{ -0.5, -0.5, 0.5 }, { 0.5, -0.5, 0.5 }, { 0.5, 0.5, 0.5 }, { -0.5, 0.5, 0.5 } };
	const Vec3 center = GetCenter(p_voxel);
	for (const Vec3 &corner : CORNERS) {
		p_visit(center + corner * m_scale);
	}
}

// The flag can turn an inside cell into a surface one but not the reverse. A cell already on the
// surface must come with true, or it is missing from the count.
void VoxelSet::Add(const Voxel &p_voxel, bool p_is_on_surface) {
	m_voxels.push_back(p_voxel);
	if (p_is_on_surface) {
		m_voxels.back().m_value = VOXEL_ON_SURFACE;
		++m_numVoxelsOnSurface;
	}
}

// Bounds, barycenter and axes keep their old values until they are computed again.
void VoxelSet::Restart(const VoxelSet &p_source) {
	m_minBB = p_source.m_minBB;
	m_scale = p_source.m_scale;
	m_voxels.clear();
	m_numVoxelsOnSurface = 0;
}

// What lies along the plane is on the surface of its side.
void VoxelSet::Clip(const CutPlane &p_plane, PrimitiveSet &r_positive, PrimitiveSet &r_negative) const {
	// Both targets must be VoxelSets, as Create makes them, and neither may be this set, whose
	// cells would be cleared before they are read.
	VoxelSet &positive = static_cast<VoxelSet &>(r_positive);
	VoxelSet &negative = static_cast<VoxelSet &>(r_negative);
	positive.Restart(*this);
	negative.Restart(*this);
	for (const Voxel &voxel : m_voxels) {
		// With a scale of 0.5, a cell at 0.4 goes to the positive side as surface, while one at
		// -0.7 goes to the negative side with the mark it had.
		const double distance = p_plane.GetDistance(GetCenter(voxel));
		(distance >= 0 ? positive : negative).Add(voxel, voxel.m_value == VOXEL_ON_SURFACE || std::abs(distance) <= m_scale);
	}
}

void VoxelSet::SelectSurface(PrimitiveSet &r_target) const {
	VoxelSet &target = static_cast<VoxelSet &>(r_target);
	target.Restart(*this);
	for (const Voxel &voxel : m_voxels) {
		if (voxel.m_value == VOXEL_ON_SURFACE) {
			target.Add(voxel, true);
		}
	}
}

void VoxelSet::CollectSidePoints(
		const CutPlane &p_plane, std::vector<Vec3> &r_positive, std::vector<Vec3> &r_negative, size_t p_sampling) const {
	size_t skipped[2] = {};
	for (const Voxel &voxel : m_voxels) {
		const double distance = p_plane.GetDistance(GetCenter(voxel));
		const bool is_positive = distance >= 0;
		if (std::abs(distance) > m_scale) {
			// Cells near the plane all count; farther ones are thinned out for each side apart.
			// With `p_sampling` 3 the third, sixth and ninth are taken.
			if (++skipped[is_positive] != p_sampling) {
				continue;
			}
			skipped[is_positive] = 0;
		}
		ForEachCorner(voxel, [&points = is_positive ? r_positive : r_negative](const Vec3 &p_corner) { points.push_back(p_corner); });
	}
}

void VoxelSet::ComputeClippedVolumes(const CutPlane &p_plane, double &r_positive, double &r_negative) const {
	const auto count = std::count_if(
			m_voxels.begin(), m_voxels.end(), [&](const Voxel &p_voxel) { return p_plane.GetDistance(GetCenter(p_voxel)) >= 0; });
	r_positive = double(count) * GetUnitVolume();
	// Taken as the rest, so that the two sides add up to the whole.
	r_negative = ComputeVolume() - r_positive;
}

void VoxelSet::ComputeConvexHull(HullMesh &r_mesh, size_t p_sampling) const {
	ComputeHullInClusters(
			[&](const auto &p_visit) {
				size_t skipped = 0;
				// Cells come column by column. What lies between the ends of one is no corner of the hull.
				const Voxel *first = nullptr, *last = nullptr;
				const auto visit_column = [&] {
					if (first) {
						ForEachCorner(*first, p_visit);
					}
					if (last != first) {
						ForEachCorner(*last, p_visit);
					}
				};
				for (const Voxel &voxel : m_voxels) {
					// Inside cells are passed over before the counter moves, so sampling counts
					// surface cells only.
					if (voxel.m_value != VOXEL_ON_SURFACE || ++skipped != p_sampling) {
						continue;
					}
					skipped = 0;
					// A column shares its first two coordinates. In another order `first` and
					// `last` might not be its ends, and the hull would lose corners.
					if (!first || voxel.m_coord[0] != first->m_coord[0] || voxel.m_coord[1] != first->m_coord[1]) {
						visit_column();
						first = &voxel;
					}
					last = &voxel;
				}
				// No further cell follows to close the last column.
				visit_column();
			},
			r_mesh);
}

void VoxelSet::ComputeBB() {
	if (m_voxels.empty()) {
		return;
	}
	for (int axis = 0; axis < 3; ++axis) {
		const auto [first, last] = std::minmax_element(m_voxels.begin(), m_voxels.end(),
				[axis](const Voxel &p_a, const Voxel &p_b) { return p_a.m_coord[axis] < p_b.m_coord[axis]; });
		m_minBBVoxels[axis] = first->m_coord[axis];
		m_maxBBVoxels[axis] = last->m_coord[axis];
		double sum = 0;
		for (const Voxel &voxel : m_voxels) {
			sum += voxel.m_coord[axis];
		}
		// Coordinates are not negative, so adding 0.5 rounds to the nearest: 2, 3 and 3 give 2.67
		// and then 3.
		m_barycenter[axis] = int(sum / double(m_voxels.size()) + 0.5);
	}
}

void VoxelSet::ComputePrincipalAxes() {
	if (m_voxels.empty()) {
		return;
	}
	Covariance covariance;
	for (const Voxel &voxel : m_voxels) {
		covariance.Add({ double(voxel.m_coord[0] - m_barycenter[0]), double(voxel.m_coord[1] - m_barycenter[1]),
				double(voxel.m_coord[2] - m_barycenter[2]) });
	}
	m_Q = Diagonalize(covariance.Get(double(m_voxels.size())), m_D);
}

} // namespace VHACD
