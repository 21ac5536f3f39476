// Each cell as five tetrahedra, which a plane cuts exactly.
#pragma once

#include "libraries/vhacd/primitive_set.h"

namespace VHACD {

// Keeps a solid as a flat list of tetrahedra, each with its own VoxelValue. Clip is const: it
// leaves this set as it is and takes two other sets for the sides of the plane. The planes on
// offer lie m_scale apart and start at the lower corner of m_bounds, so the bounds must be up to
// date before anyone asks for planes.
class TetrahedronSet final : public PrimitiveSet {
public:
	struct Tetrahedron {
		std::array<Vec3, 4> m_pts;
		VoxelValue m_value;
	};

private:
	size_t m_numTetrahedraOnSurface = 0;
	double m_scale = 1;
	Bounds m_bounds{ Vec3() };
	Vec3 m_barycenter;
	std::vector<Tetrahedron> m_tetrahedra;

	void Restart(const TetrahedronSet &p_source);
	// Turns its corners the right way round. False for one without volume.
	bool AddTetrahedron(Tetrahedron &r_tetrahedron);
	bool AddCutTetrahedron(std::array<Vec3, 4> &r_points);
	template <typename F>
	void MoveCorners(const F &p_move);

public:
	TetrahedronSet() = default;
	explicit TetrahedronSet(const Volume &p_volume);

	// A piece of a cut tetrahedron: 4 points, or 6.
	void TetrahedralizeClippedPiece(const std::vector<Vec3> &p_points);

	std::unique_ptr<PrimitiveSet> Create() const override { return std::make_unique<TetrahedronSet>(); }
	size_t GetPrimitiveCount() const override { return m_tetrahedra.size(); }
	size_t GetSurfacePrimitiveCount() const override { return m_numTetrahedraOnSurface; }
	double ComputeVolume() const override;
	double ComputeMaxVolumeError() const override;
	void Clip(const CutPlane &p_plane, PrimitiveSet &r_positive, PrimitiveSet &r_negative) const override;
	void SelectSurface(PrimitiveSet &r_target) const override;
	void ComputeConvexHull(HullMesh &r_mesh, size_t p_sampling) const override;
	void ComputeBB() override;
	void ComputePrincipalAxes() override;
	void AlignToPrincipalAxes() override;
	void UndoAlignToPrincipalAxes() override;
	int GetFirstPlane(int p_axis) const override { return 0; }
	// The last index counts too: an extent of 2 with a scale of 0.25 gives 8, so planes 0 to 8 run
	// from the lower bound to the upper one. Adding 0.5 rounds to the nearest plane.
	int GetLastPlane(int p_axis) const override { return int((m_bounds.max - m_bounds.min)[p_axis] / m_scale + 0.5); }
	double GetPlanePosition(int p_axis, int p_index) const override { return p_index * m_scale + m_bounds.min[p_axis]; }
};

} // namespace VHACD
