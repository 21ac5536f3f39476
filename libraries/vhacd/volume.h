// A grid of cells over a mesh, each of them outside, on the surface or inside.
#pragma once

#include "libraries/vhacd/hull_mesh.h"

namespace VHACD {

enum VoxelValue : uint8_t {
	VOXEL_UNDEFINED,
	VOXEL_OUTSIDE_SURFACE,
	VOXEL_INSIDE_SURFACE,
	VOXEL_ON_SURFACE,
};

// Whether the triangle touches the cube of side 1 around a point.
bool TriBoxOverlap(const Vec3 &p_center, const Vec3 &p_a, const Vec3 &p_b, const Vec3 &p_c);

// The axes of a symmetric matrix are the columns of the result; `r_d` has their values on its diagonal.
Matrix3 Diagonalize(const Matrix3 &p_s, Matrix3 &r_d);

// Adds up how points lie around a middle.
class Covariance {
	double _xx = 0, _yy = 0, _zz = 0, _xy = 0, _xz = 0, _yz = 0;

public:
	void Add(const Vec3 &p_v) {
		_xx += p_v.x * p_v.x;
		_yy += p_v.y * p_v.y;
		_zz += p_v.z * p_v.z;
		_xy += p_v.x * p_v.y;
		_xz += p_v.x * p_v.z;
		_yz += p_v.y * p_v.z;
	}
	Matrix3 Get(double p_count) const {
		return { { { _xx / p_count, _xy / p_count, _xz / p_count }, { _xy / p_count, _yy / p_count, _yz / p_count },
				{ _xz / p_count, _yz / p_count, _zz / p_count } } };
	}
};

class Volume {
	std::vector<VoxelValue> m_data;

	void FillOutsideSurface();

public:
	// Cells are counted in 16 bits.
	static constexpr size_t MAX_DIM = 32767;
	// A thin thing that lies across needs few of very many cells.
	static constexpr size_t MAX_CELLS = size_t(1) << 26;

	Vec3 m_minBB;
	double m_scale = 1;
	size_t m_dim[3] = {};
	size_t m_numVoxelsOnSurface = 0;
	size_t m_numVoxelsInsideSurface = 0;

	// `p_dim` cells along the longest side of the mesh, which must not be in one place. `p_rot` leads from the grid to the mesh.
	Volume(const std::vector<Vec3> &p_points, const std::vector<Triangle> &p_triangles, size_t p_dim, const Matrix3 &p_rot);

	VoxelValue &GetVoxel(size_t i, size_t j, size_t k) { return m_data[i + (j + k * m_dim[1]) * m_dim[0]]; }
	VoxelValue GetVoxel(size_t i, size_t j, size_t k) const { return m_data[i + (j + k * m_dim[1]) * m_dim[0]]; }
	size_t GetFilledCount() const { return m_numVoxelsOnSurface + m_numVoxelsInsideSurface; }
	// The last axis runs fastest.
	template <typename F>
	void ForEachFilled(const F &p_visit) const {
		for (size_t i = 0; i < m_dim[0]; ++i) {
			for (size_t j = 0; j < m_dim[1]; ++j) {
				for (size_t k = 0; k < m_dim[2]; ++k) {
					if (const VoxelValue value = GetVoxel(i, j, k); value >= VOXEL_INSIDE_SURFACE) {
						p_visit(int(i), int(j), int(k), value);
					}
				}
			}
		}
	}
	Matrix3 ComputeAlignmentRotation() const;
};

} // namespace VHACD
