// The filled cells of a grid, or a part of them, that are cut by planes until each part is nearly convex.
#pragma once

#include "libraries/vhacd/volume.h"

#include <memory>

namespace VHACD {

class PrimitiveSet {
protected:
	// Of the last `ComputePrincipalAxes`.
	Matrix3 m_Q = {};
	Matrix3 m_D = {};

	// The hull of the points of every `p_sampling`th primitive on the surface. `p_for_each` calls back with each of these points.
	template <typename F>
	static void ComputeHullInClusters(const F &p_for_each, HullMesh &r_mesh) {
		constexpr size_t CLUSTER_SIZE = 65536;
		std::vector<Vec3> cluster, corners;
		HullMesh hull;
		const auto close_cluster = [&] {
			hull.ComputeConvexHull(cluster);
			corners.insert(corners.end(), hull.m_points.begin(), hull.m_points.end());
			cluster.clear();
		};
		p_for_each([&](const Vec3 &p_point) {
			cluster.push_back(p_point);
			if (cluster.size() == CLUSTER_SIZE) {
				close_cluster();
			}
		});
		if (!cluster.empty()) {
			close_cluster();
		}
		r_mesh.ComputeConvexHull(corners);
	}

public:
	// Filled by whoever cuts the set.
	HullMesh m_convexHull;

	virtual ~PrimitiveSet() = default;
	// An empty set of the same kind; the others below take only such.
	virtual std::unique_ptr<PrimitiveSet> Create() const = 0;

	virtual size_t GetPrimitiveCount() const = 0;
	virtual size_t GetSurfacePrimitiveCount() const = 0;
	size_t GetInsidePrimitiveCount() const { return GetPrimitiveCount() - GetSurfacePrimitiveCount(); }
	double GetEigenValue(int p_axis) const { return m_D[p_axis][p_axis]; }
	virtual double ComputeVolume() const = 0;
	// By how much the volume may be wrong.
	virtual double ComputeMaxVolumeError() const = 0;

	virtual void Clip(const CutPlane &p_plane, PrimitiveSet &r_positive, PrimitiveSet &r_negative) const = 0;
	virtual void SelectSurface(PrimitiveSet &r_target) const = 0;
	// Collects the points along the plane, and every `p_sampling`th of the others.
	virtual void CollectSidePoints(
			const CutPlane &p_plane, std::vector<Vec3> &r_positive, std::vector<Vec3> &r_negative, size_t p_sampling) const {}
	virtual void ComputeClippedVolumes(const CutPlane &p_plane, double &r_positive, double &r_negative) const {
		r_positive = r_negative = 0;
	}
	virtual void ComputeConvexHull(HullMesh &r_mesh, size_t p_sampling) const = 0;

	// What the axes and the planes below go by.
	virtual void ComputeBB() = 0;
	virtual void ComputePrincipalAxes() = 0;
	virtual void AlignToPrincipalAxes() {}
	virtual void UndoAlignToPrincipalAxes() {}

	// Where to cut across an axis: its places are numbered.
	virtual int GetFirstPlane(int p_axis) const = 0;
	virtual int GetLastPlane(int p_axis) const = 0;
	virtual double GetPlanePosition(int p_axis, int p_index) const = 0;
};

} // namespace VHACD
