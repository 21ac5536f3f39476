// Cells that a cut gives whole to one side.
#pragma once

#include "libraries/vhacd/primitive_set.h"

namespace VHACD {

// Cells keep their grid coordinates through each cut, so `m_minBB` and `m_scale` are enough to
// place them in any part. The bounds and the barycenter are not kept up to date by Add; they hold
// what the last ComputeBB found.
class VoxelSet final : public PrimitiveSet {
	struct Voxel {
		int16_t m_coord[3];
		VoxelValue m_value;
	};

	// Equals the number of cells marked VOXEL_ON_SURFACE, as long as cells enter through Add.
	size_t m_numVoxelsOnSurface = 0;
	// The middle of the cell at 0, 0, 0.
	Vec3 m_minBB;
	double m_scale = 1;
	std::vector<Voxel> m_voxels;
	// Both bounds are inclusive cell coordinates.
	int m_minBBVoxels[3] = {};
	int m_maxBBVoxels[3] = { 1, 1, 1 };
	int m_barycenter[3] = {};

	double GetUnitVolume() const { return m_scale * m_scale * m_scale; }
	Vec3 GetCenter(const Voxel &p_voxel) const;
	template <typename F>
	void ForEachCorner(const Voxel &p_voxel, const F &p_visit) const;
	void Add(const Voxel &p_voxel, bool p_is_on_surface);
	void Restart(const VoxelSet &p_source);

public:
	VoxelSet() = default;
	explicit VoxelSet(const Volume &p_volume);

	std::unique_ptr<PrimitiveSet> Create() const override { return std::make_unique<VoxelSet>(); }
	size_t GetPrimitiveCount() const override { return m_voxels.size(); }
	size_t GetSurfacePrimitiveCount() const override { return m_numVoxelsOnSurface; }
	double ComputeVolume() const override { return double(m_voxels.size()) * GetUnitVolume(); }
	// As if each surface cell were counted in full though the body barely touches it.
	double ComputeMaxVolumeError() const override { return double(m_numVoxelsOnSurface) * GetUnitVolume(); }
	void Clip(const CutPlane &p_plane, PrimitiveSet &r_positive, PrimitiveSet &r_negative) const override;
	void SelectSurface(PrimitiveSet &r_target) const override;
	void CollectSidePoints(
			const CutPlane &p_plane, std::vector<Vec3> &r_positive, std::vector<Vec3> &r_negative, size_t p_sampling) const override;
	void ComputeClippedVolumes(const CutPlane &p_plane, double &r_positive, double &r_negative) const override;
	void ComputeConvexHull(HullMesh &r_mesh, size_t p_sampling) const override;
	void ComputeBB() override;
	void ComputePrincipalAxes() override;
	int GetFirstPlane(int p_axis) const override { return m_minBBVoxels[p_axis]; }
	int GetLastPlane(int p_axis) const override { return m_maxBBVoxels[p_axis]; }
	// Halfway between cell `p_index` and the next, so no middle lies on the plane. With scale 2
	// and a minimum of 10, index 3 gives 17, between the middles 16 and 18.
	double GetPlanePosition(int p_axis, int p_index) const override { return (p_index + 0.5) * m_scale + m_minBB[p_axis]; }
};

} // namespace VHACD
