/*
 * Holds a part of the volume as tetrahedra, which a plane can cut at any angle. The constructor
 * splits each filled cell into five; Clip hands whole tetrahedra to one of two sets and builds new
 * ones from the pieces of those that the plane crosses. To work along the principal axes, call
 * ComputeBB, ComputePrincipalAxes and AlignToPrincipalAxes in this order, and
 * UndoAlignToPrincipalAxes at the end: each relies on the barycenter or the axes stored before.
 * The count of surface tetrahedra must follow every change of the list.
 */
#include "libraries/vhacd/tetrahedron_set.h"

namespace VHACD {

// The corners are ordered so that a point outside of a side, put before its three corners, gives a
// positive GetVolume4, provided that the tetrahedron's own is positive. Side 1 is the one without
// corner 0.
static constexpr int FACES[4][3] = { { 0, 1, 2 }, { 2, 1, 3 }, { 3, 1, 0 }, { 3, 0, 2 } };
static constexpr int OPPOSITE_OF_FIRST_CORNER = 1;

static double GetVolume4(const std::array<Vec3, 4> &p_points) { return ComputeVolume4(p_points[0], p_points[1], p_points[2], p_points[3]); }

TetrahedronSet::TetrahedronSet(const Volume &p_volume) : m_scale(p_volume.m_scale) {
	// By the corners of a cell: four at the bottom, then the four above them.
	static constexpr int PIECES[5][4] = { { 1, 3, 6, 4 }, { 5, 1, 6, 4 }, { 2, 3, 6, 1 }, { 0, 3, 1, 4 }, { 7, 4, 6, 3 } };
	static constexpr double SIDES[8][3] = { { -0.5, -0.5, -0.5 }, { 0.5, -0.5, -0.5 }, { 0.5, 0.5, -0.5 }, { -0.5, 0.5, -0.5 },
		{ -0.5, -0.5, 0.5 }, { 0.5, -0.5, 0.5 }, { 0.5, 0.5, 0.5 }, { -0.5, 0.5, 0.5 } };
	m_tetrahedra.reserve(5 * p_volume.GetFilledCount());
	p_volume.ForEachFilled([&](int i, int j, int k, VoxelValue p_value) {
		// Four pieces each cut off a corner of the cell and have 1/6 of its volume; the one left
		// between them has 1/3.
		for (const int(&piece)[4] : PIECES) {
			Tetrahedron tetrahedron;
			tetrahedron.m_value = p_value;
			for (int corner = 0; corner < 4; ++corner) {
				const double(&side)[3] = SIDES[piece[corner]];
				// Whole numbers are the middles of cells: with i = 2 and a scale of 0.1 the cell
				// reaches from 0.15 to 0.25 beyond `m_minBB.x`.
				tetrahedron.m_pts[corner] = p_volume.m_minBB + Vec3{ i + side[0], j + side[1], k + side[2] } * m_scale;
			}
			m_tetrahedra.push_back(tetrahedron);
			m_numTetrahedraOnSurface += p_value == VOXEL_ON_SURFACE;
		}
	});
}

// Empties the set but takes over the axes and the barycenter of the source, so that a part cut
// from an aligned set can be turned back about the same point. The source must be another set, or
// its tetrahedra would be lost.
void TetrahedronSet::Restart(const TetrahedronSet &p_source) {
	m_scale = p_source.m_scale;
	m_bounds = p_source.m_bounds;
	m_barycenter = p_source.m_barycenter;
	m_Q = p_source.m_Q;
	m_D = p_source.m_D;
	m_tetrahedra.clear();
	m_numTetrahedraOnSurface = 0;
}

bool TetrahedronSet::AddTetrahedron(Tetrahedron &r_tetrahedron) {
	const double volume = GetVolume4(r_tetrahedron.m_pts);
	if (std::abs(volume) < 1e-10) {
		return false;
	}
	// Swapping two corners flips the sign, so what is added here has a positive volume.
	if (volume < 0) {
		std::swap(r_tetrahedron.m_pts[0], r_tetrahedron.m_pts[1]);
	}
	m_tetrahedra.push_back(r_tetrahedron);
	m_numTetrahedraOnSurface += r_tetrahedron.m_value == VOXEL_ON_SURFACE;
	return true;
}

bool TetrahedronSet::AddCutTetrahedron(std::array<Vec3, 4> &r_points) {
	// A cut lays the inside open, so its pieces are on the surface even if the whole tetrahedron
	// was not.
	Tetrahedron tetrahedron{ r_points, VOXEL_ON_SURFACE };
	const bool is_added = AddTetrahedron(tetrahedron);
	// The caller gets the corners in their stored order, because the search for free sides depends
	// on it.
	r_points = tetrahedron.m_pts;
	return is_added;
}

void TetrahedronSet::Clip(const CutPlane &p_plane, PrimitiveSet &r_positive, PrimitiveSet &r_negative) const {
	TetrahedronSet &positive = static_cast<TetrahedronSet &>(r_positive);
	TetrahedronSet &negative = static_cast<TetrahedronSet &>(r_negative);
	positive.Restart(*this);
	negative.Restart(*this);
	std::vector<Vec3> above, below;
	// A copy, as AddTetrahedron may swap its corners.
	for (Tetrahedron tetrahedron : m_tetrahedra) {
		above.clear();
		below.clear();
		double distances[4];
		for (int i = 0; i < 4; ++i) {
			distances[i] = p_plane.GetDistance(tetrahedron.m_pts[i]);
			(distances[i] > 0 ? above : below).push_back(tetrahedron.m_pts[i]);
		}
		if (above.empty() || below.empty()) {
			(below.empty() ? positive : negative).AddTetrahedron(tetrahedron);
			continue;
		}
		for (int i = 0; i < 4; ++i) {
			for (int j = i + 1; j < 4; ++j) {
				if ((distances[i] > 0) != (distances[j] > 0)) {
					// Distances of 3 and -1 give a share of 0.25, and 0.25 * 3 + 0.75 * -1 = 0 is
					// on the plane. The divisor can't be 0, since just one of the two distances is
					// above 0.
					const double share = distances[j] / (distances[j] - distances[i]);
					const Vec3 cut = tetrahedron.m_pts[i] * share + tetrahedron.m_pts[j] * (1 - share);
					above.push_back(cut);
					below.push_back(cut);
				}
			}
		}
		// One corner against three makes three cuts, thus 4 and 6 points; two against two makes
		// four cuts, thus 6 and 6.
		negative.TetrahedralizeClippedPiece(below);
		positive.TetrahedralizeClippedPiece(above);
	}
}

// The largest tetrahedron of six points, and one on its sides for each of the two points that it leaves out.
void TetrahedronSet::TetrahedralizeClippedPiece(const std::vector<Vec3> &p_points) {
	if (p_points.size() == 4) {
		std::array<Vec3, 4> all{ p_points[0], p_points[1], p_points[2], p_points[3] };
		AddCutTetrahedron(all);
		return;
	}
	if (p_points.size() != 6) {
		return;
	}
	std::array<Vec3, 4> first;
	double largest = 0;
	int left_out[2] = {};
	for (int a = 0; a < 6; ++a) {
		for (int b = a + 1; b < 6; ++b) {
			std::array<Vec3, 4> others;
			for (int i = 0, count = 0; i < 6; ++i) {
				if (i != a && i != b) {
					others[count++] = p_points[i];
				}
			}
			// Tries all 15 ways to leave out two of the six points.
			if (const double volume = std::abs(GetVolume4(others)); volume > largest) {
				largest = volume;
				first = others;
				left_out[0] = a;
				left_out[1] = b;
			}
		}
	}
	if (largest == 0 || !AddCutTetrahedron(first)) {
		return;
	}

	// Outside of the side that is told, not on the one that another lies on already.
	const auto find_side = [&p_points](int p_point, const std::array<Vec3, 4> &p_base, int p_taken, double &r_largest,
								   std::array<Vec3, 4> &r_found) {
		int found = -1;
		for (int i = 0; i < 4; ++i) {
			const std::array<Vec3, 4> candidate{ p_points[p_point], p_base[FACES[i][0]], p_base[FACES[i][1]], p_base[FACES[i][2]] };
			// A positive volume means that the point is outside of this side, so the candidate
			// doesn't overlap the base.
			if (const double volume = GetVolume4(candidate); i != p_taken && volume > r_largest) {
				r_largest = volume;
				r_found = candidate;
				found = i;
			}
		}
		return found;
	};
	std::array<Vec3, 4> second, third;
	largest = 0;
	// The volume found is positive, so adding `second` swaps nothing and the left-out point stays
	// its first corner.
	int side = find_side(left_out[0], first, -1, largest, second);
	if (side != -1 && !AddCutTetrahedron(second)) {
		side = -1;
	}
	largest = 0;
	// Both searches share `largest` and `third`, so the larger candidate of the two bases is kept.
	bool is_found = find_side(left_out[1], first, side, largest, third) != -1;
	if (side != -1) {
		// The second begins with the point that was left out, so it stands on this side.
		is_found |= find_side(left_out[1], second, OPPOSITE_OF_FIRST_CORNER, largest, third) != -1;
	}
	if (is_found) {
		AddCutTetrahedron(third);
	}
}

double TetrahedronSet::ComputeVolume() const {
	double total = 0;
	for (const Tetrahedron &tetrahedron : m_tetrahedra) {
		// The constructor's pieces don't pass through AddTetrahedron, so the sum doesn't rely on
		// their sign.
		total += std::abs(GetVolume4(tetrahedron.m_pts));
	}
	return total / 6;
}

double TetrahedronSet::ComputeMaxVolumeError() const {
	double total = 0;
	for (const Tetrahedron &tetrahedron : m_tetrahedra) {
		if (tetrahedron.m_value == VOXEL_ON_SURFACE) {
			total += std::abs(GetVolume4(tetrahedron.m_pts));
		}
	}
	return total / 6;
}

void TetrahedronSet::SelectSurface(PrimitiveSet &r_target) const {
	TetrahedronSet &target = static_cast<TetrahedronSet &>(r_target);
	target.Restart(*this);
	for (const Tetrahedron &tetrahedron : m_tetrahedra) {
		if (tetrahedron.m_value == VOXEL_ON_SURFACE) {
			target.m_tetrahedra.push_back(tetrahedron);
		}
	}
	target.m_numTetrahedraOnSurface = target.m_tetrahedra.size();
}

void TetrahedronSet::ComputeConvexHull(HullMesh &r_mesh, size_t p_sampling) const {
	ComputeHullInClusters(
			[&](const auto &p_visit) {
				size_t skipped = 0;
				for (const Tetrahedron &tetrahedron : m_tetrahedra) {
					// With a `p_sampling` of 4 the fourth, eighth and twelfth surface tetrahedron
					// are taken, each with all its corners.
					if (tetrahedron.m_value == VOXEL_ON_SURFACE && ++skipped == p_sampling) {
						skipped = 0;
						for (const Vec3 &point : tetrahedron.m_pts) {
							p_visit(point);
						}
					}
				}
			},
			r_mesh);
}

void TetrahedronSet::ComputeBB() {
	if (m_tetrahedra.empty()) {
		return;
	}
	m_bounds = Bounds(m_tetrahedra[0].m_pts[0]);
	m_barycenter = Vec3();
	for (const Tetrahedron &tetrahedron : m_tetrahedra) {
		for (const Vec3 &point : tetrahedron.m_pts) {
			m_bounds.Add(point);
			m_barycenter += point;
		}
	}
	// The mean of all corners: one that several tetrahedra share counts once for each, and volume
	// plays no part.
	m_barycenter = m_barycenter / (4 * double(m_tetrahedra.size()));
}

void TetrahedronSet::ComputePrincipalAxes() {
	if (m_tetrahedra.empty()) {
		return;
	}
	Covariance covariance;
	for (const Tetrahedron &tetrahedron : m_tetrahedra) {
		for (const Vec3 &point : tetrahedron.m_pts) {
			covariance.Add(point - m_barycenter);
		}
	}
	// Offsets are taken from the stored barycenter, so ComputeBB must have run on the present
	// corners.
	m_Q = Diagonalize(covariance.Get(4 * double(m_tetrahedra.size())), m_D);
}

template <typename F>
void TetrahedronSet::MoveCorners(const F &p_move) {
	for (Tetrahedron &tetrahedron : m_tetrahedra) {
		for (Vec3 &point : tetrahedron.m_pts) {
			point = p_move(point - m_barycenter) + m_barycenter;
		}
	}
	// Only after the loop, since all corners must turn about the same barycenter.
	ComputeBB();
}

void TetrahedronSet::AlignToPrincipalAxes() {
	MoveCorners([this](const Vec3 &p_point) { return MultiplyTransposed(m_Q, p_point); });
}

// Reverses the alignment as long as `m_Q` is a rotation and hasn't been computed anew in between.
void TetrahedronSet::UndoAlignToPrincipalAxes() {
	MoveCorners([this](const Vec3 &p_point) { return Multiply(m_Q, p_point); });
}

} // namespace VHACD
