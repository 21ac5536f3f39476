/*
 * Turns a triangle mesh into a grid of marked cells and finds the directions along which a body
 * stretches. The constructor turns the points into the grid's axes, marks the cells that triangles
 * touch, lets FillOutsideSurface flood the rest from the sides, and counts what the flood left as
 * inside. That order matters, since the flood is stopped only by marks already set.
 * ComputeAlignmentRotation then reads the filled cells and leaves the axes to Diagonalize.
 */
#include "libraries/vhacd/volume.h"

#include <algorithm>

namespace VHACD {

// Looks for an axis along which the two lie apart; those that only touch overlap.
bool TriBoxOverlap(const Vec3 &p_center, const Vec3 &p_a, const Vec3 &p_b, const Vec3 &p_c) {
	const Vec3 corners[3] = { p_a - p_center, p_b - p_center, p_c - p_center };
	const auto is_apart = [&corners](const Vec3 &p_axis) {
		const double places[3] = { Dot(p_axis, corners[0]), Dot(p_axis, corners[1]), Dot(p_axis, corners[2]) };
		// Half the cube's length along the axis: 0.5 for (1, 0, 0), 1 for (1, 1, 0). An axis of
		// length 0, from an edge parallel to a side of the cube, compares 0 with 0 and parts
		// nothing.
		const double radius = (std::abs(p_axis.x) + std::abs(p_axis.y) + std::abs(p_axis.z)) / 2;
		return std::min({ places[0], places[1], places[2] }) > radius || std::max({ places[0], places[1], places[2] }) < -radius;
	};
	static constexpr Vec3 AXES[3] = { { 1, 0, 0 }, { 0, 1, 0 }, { 0, 0, 1 } };
	for (const Vec3 &axis : AXES) {
		if (is_apart(axis)) {
			return false;
		}
	}
	const Vec3 edges[3] = { p_b - p_a, p_c - p_b, p_a - p_c };
	for (const Vec3 &edge : edges) {
		for (const Vec3 &axis : AXES) {
			if (is_apart(Cross(axis, edge))) {
				return false;
			}
		}
	}
	return !is_apart(Cross(edges[0], edges[1]));
}

// Jacobi's rotations, gathered in a quaternion whose last part is the scalar.
Matrix3 Diagonalize(const Matrix3 &p_s, Matrix3 &r_d) {
	// Each exit comes after `axes` and `r_d` were made from the same `q`, so the two match even
	// when the steps run out.
	constexpr int MAX_STEPS = 24;
	double q[4] = { 0, 0, 0, 1 };
	Matrix3 axes = IDENTITY;
	for (int step = 0; step < MAX_STEPS; ++step) {
		const double xx = q[0] * q[0], yy = q[1] * q[1], zz = q[2] * q[2], ww = q[3] * q[3];
		axes = { { { xx - yy - zz + ww, 2 * (q[0] * q[1] - q[2] * q[3]), 2 * (q[0] * q[2] + q[1] * q[3]) },
				{ 2 * (q[0] * q[1] + q[2] * q[3]), -xx + yy - zz + ww, 2 * (q[1] * q[2] - q[0] * q[3]) },
				{ 2 * (q[0] * q[2] - q[1] * q[3]), 2 * (q[1] * q[2] + q[0] * q[3]), -xx - yy + zz + ww } } };
		Vec3 columns[3];
		for (int i = 0; i < 3; ++i) {
			// Together the columns are the transposed axes times the matrix times the axes, which
			// is diagonal once the axes are right.
			columns[i] = MultiplyTransposed(axes, Multiply(p_s, { axes[0][i], axes[1][i], axes[2][i] }));
		}
		for (int i = 0; i < 3; ++i) {
			r_d[i] = { columns[0][i], columns[1][i], columns[2][i] };
		}
		// The largest of what should be 0 is turned away.
		const double off[3] = { r_d[1][2], r_d[0][2], r_d[0][1] };
		const double size[3] = { std::abs(off[0]), std::abs(off[1]), std::abs(off[2]) };
		// `off[k0]` couples the other two axes, `k1` and `k2`, so a turn about `k0` removes it.
		const int k0 = size[0] > size[1] && size[0] > size[2] ? 0 : size[1] > size[2] ? 1 : 2;
		const int k1 = (k0 + 1) % 3, k2 = (k0 + 2) % 3;
		if (off[k0] == 0) {
			break;
		}
		const double theta = (r_d[k2][k2] - r_d[k1][k1]) / (2 * off[k0]);
		const double sign = theta > 0 ? 1 : -1;
		// The smaller of two possible turns, at most 45 degrees. With 2 and 2 on the diagonal and
		// 1 beside them, theta is 0, t is -1 and c is 0.707; the values become 3 and 1. For a
		// large theta the 1 under the root no longer counts.
		const double t = sign / (std::abs(theta) + (std::abs(theta) < 1e6 ? std::sqrt(theta * theta + 1) : std::abs(theta)));
		const double c = 1 / std::sqrt(t * t + 1);
		double turn[4] = {};
		turn[k0] = -sign * std::sqrt((1 - c) / 2);
		turn[3] = std::sqrt(1 - turn[k0] * turn[k0]);
		// The turn is too small to change anything, so further steps would repeat this one.
		if (c == 1 || turn[3] == 1) {
			break;
		}
		const double product[4] = { q[3] * turn[0] + q[0] * turn[3] + q[1] * turn[2] - q[2] * turn[1],
			q[3] * turn[1] - q[0] * turn[2] + q[1] * turn[3] + q[2] * turn[0],
			q[3] * turn[2] + q[0] * turn[1] - q[1] * turn[0] + q[2] * turn[3],
			q[3] * turn[3] - q[0] * turn[0] - q[1] * turn[1] - q[2] * turn[2] };
		// Rounding would let the length drift from 1, and the axes would then stretch.
		const double length =
				std::sqrt(product[0] * product[0] + product[1] * product[1] + product[2] * product[2] + product[3] * product[3]);
		for (int i = 0; i < 4; ++i) {
			q[i] = product[i] / length;
		}
	}
	return axes;
}

// Needs at least one point and a `p_dim` of 2 or more, as it divides by `p_dim - 1`.
Volume::Volume(const std::vector<Vec3> &p_points, const std::vector<Triangle> &p_triangles, size_t p_dim, const Matrix3 &p_rot) {
	std::vector<Vec3> points(p_points.size());
	std::transform(p_points.begin(), p_points.end(), points.begin(), [&](const Vec3 &p) { return MultiplyTransposed(p_rot, p); });
	Bounds bounds(points[0]);
	for (const Vec3 &point : points) {
		bounds.Add(point);
	}
	m_minBB = bounds.min;
	const Vec3 size = bounds.max - bounds.min;
	const int major = size.x >= size.y && size.x >= size.z ? 0 : size.y >= size.x && size.y >= size.z ? 1 : 2;
	for (int axis = 0; axis < 3; ++axis) {
		// A mesh 4 by 2 by 0 with `p_dim` 64 gets 64 by 34 by 2 cells. The 2 keeps a flat mesh
		// from having no cells and leaves room for rounding up.
		m_dim[axis] = axis == major ? p_dim : 2 + size_t(double(p_dim) * size[axis] / size[major]);
	}
	m_scale = size[major] / double(p_dim - 1);
	m_data.assign(m_dim[0] * m_dim[1] * m_dim[2], VOXEL_UNDEFINED);

	for (Vec3 &point : points) {
		// Whole numbers are now the middles of cells, from 0 to `p_dim - 1` along the longest
		// side.
		point = (point - m_minBB) * (double(p_dim - 1) / size[major]);
	}
	for (const Triangle &triangle : p_triangles) {
		const Vec3 corners[3] = { points[triangle[0]], points[triangle[1]], points[triangle[2]] };
		size_t first[3], last[3];
		for (int axis = 0; axis < 3; ++axis) {
			const auto [low, high] = std::minmax({ corners[0][axis], corners[1][axis], corners[2][axis] });
			// Rounds to the nearest cell and takes one before it, as a point halfway touches both.
			// From 2.5 to 4.2 the cells are 2 to 4, with `last` at 5.
			first[axis] = size_t(low + 0.5);
			first[axis] -= first[axis] > 0;
			last[axis] = std::min(size_t(high + 0.5) + 1, m_dim[axis]);
		}
		for (size_t i = first[0]; i < last[0]; ++i) {
			for (size_t j = first[1]; j < last[1]; ++j) {
				for (size_t k = first[2]; k < last[2]; ++k) {
					VoxelValue &value = GetVoxel(i, j, k);
					// A cell that is already marked is passed over, so it is counted once however
					// many triangles touch it.
					if (value == VOXEL_UNDEFINED &&
							TriBoxOverlap({ double(i), double(j), double(k) }, corners[0], corners[1], corners[2])) {
						value = VOXEL_ON_SURFACE;
						++m_numVoxelsOnSurface;
					}
				}
			}
		}
	}
	FillOutsideSurface();
	for (VoxelValue &value : m_data) {
		if (value == VOXEL_UNDEFINED) {
			value = VOXEL_INSIDE_SURFACE;
			++m_numVoxelsInsideSurface;
		}
	}
}

// All that can be reached from the sides of the grid.
void Volume::FillOutsideSurface() {
	std::vector<std::array<uint16_t, 3>> reached;
	const auto reach = [&](size_t i, size_t j, size_t k) {
		// A step below 0 is a very large number.
		if (i < m_dim[0] && j < m_dim[1] && k < m_dim[2] && GetVoxel(i, j, k) == VOXEL_UNDEFINED) {
			// Marked before it is stored, so no cell is stored twice and the loop below must end.
			GetVoxel(i, j, k) = VOXEL_OUTSIDE_SURFACE;
			reached.push_back({ uint16_t(i), uint16_t(j), uint16_t(k) });
		}
	};
	for (int axis = 0; axis < 3; ++axis) {
		const int across = (axis + 1) % 3, up = (axis + 2) % 3;
		for (const size_t side : { size_t(0), m_dim[axis] - 1 }) {
			for (size_t a = 0; a < m_dim[across]; ++a) {
				for (size_t b = 0; b < m_dim[up]; ++b) {
					size_t place[3];
					place[axis] = side;
					place[across] = a;
					place[up] = b;
					reach(place[0], place[1], place[2]);
				}
			}
		}
	}
	while (!reached.empty()) {
		// Copied first, because `reach` may move the stored cells in memory.
		const size_t i = reached.back()[0], j = reached.back()[1], k = reached.back()[2];
		reached.pop_back();
		reach(i + 1, j, k);
		reach(i, j + 1, k);
		reach(i, j, k + 1);
		reach(i - 1, j, k);
		reach(i, j - 1, k);
		reach(i, j, k - 1);
	}
}

Matrix3 Volume::ComputeAlignmentRotation() const {
	Vec3 middle;
	ForEachFilled([&](int i, int j, int k, VoxelValue) { middle += { double(i), double(j), double(k) }; });
	middle = middle / double(GetFilledCount());
	Covariance covariance;
	ForEachFilled([&](int i, int j, int k, VoxelValue) { covariance.Add(Vec3{ double(i), double(j), double(k) } - middle); });
	Matrix3 values;
	// Dividing by 1 leaves plain sums, as scale does not change the axes. With no filled cells the
	// sums are 0 and the result is the identity.
	return Diagonalize(covariance.Get(1), values);
}

} // namespace VHACD
