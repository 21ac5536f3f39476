// Meshes cut into convex pieces.
#include "libraries/vhacd/incremental_hull.h"
#include "libraries/vhacd/tetrahedron_set.h"
#include "libraries/vhacd/vhacd.h"
#include "modules/vhacd/register_types.h"
#include "scene/meshes/mesh.h"

#include <gtest/gtest.h>

using VHACD::HullMesh;
using VHACD::Vec3;

namespace {

struct Solid {
	std::vector<float> points;
	std::vector<uint32_t> triangles;

	// Bits 0, 1 and 2 of a corner's number choose the far side in x, y and z, so corner 5 is far
	// in x and z. The triangles are wound so that their normals point outwards. Returns the solid
	// itself so that calls can be chained; boxes that touch keep their own points and inner faces.
	Solid &add_box(Vec3 p_position, Vec3 p_size) {
		static constexpr uint32_t CORNERS[36] = { 0, 2, 1, 1, 2, 3, 4, 5, 6, 5, 7, 6, 0, 1, 4, 1, 5, 4, 2, 6, 3, 3, 6, 7, 0, 4, 2, 2, 4, 6,
			1, 3, 5, 3, 7, 5 };
		// Has to be read before points are added, as it moves the corner numbers past those of
		// earlier boxes.
		const uint32_t first = uint32_t(points.size() / 3);
		for (int i = 0; i < 8; ++i) {
			for (int axis = 0; axis < 3; ++axis) {
				points.push_back(float(p_position[axis] + (i >> axis & 1) * p_size[axis]));
			}
		}
		for (const uint32_t corner : CORNERS) {
			triangles.push_back(first + corner);
		}
		return *this;
	}
	// Expects success even for input that yields no hulls, so an empty result is not the same as a
	// failure.
	std::vector<HullMesh> decompose(const VHACD::Parameters &p_parameters = VHACD::Parameters()) const {
		VHACD::VHACD decomposer;
		EXPECT_TRUE(decomposer.Decompose(
				points.data(), uint32_t(points.size() / 3), triangles.data(), uint32_t(triangles.size() / 3), p_parameters));
		return decomposer.GetHulls();
	}
};

// Hulls that overlap are counted in full, so the sum can exceed the volume of the solid.
double get_volume(const std::vector<HullMesh> &p_hulls) {
	double volume = 0;
	for (const HullMesh &hull : p_hulls) {
		volume += hull.ComputeVolume();
	}
	return volume;
}

// No corner lies outside of a face.
bool is_convex(const HullMesh &p_hull) {
	for (const VHACD::Triangle &t : p_hull.m_triangles) {
		for (const Vec3 &point : p_hull.m_points) {
			// The signed volume of the tetrahedron from the face to the point is negative when the
			// point lies outside. The small tolerance lets points in the plane of a face pass
			// despite rounding.
			if (VHACD::ComputeVolume4(p_hull.m_points[t[0]], p_hull.m_points[t[1]], p_hull.m_points[t[2]], point) < -1e-3) {
				return false;
			}
		}
	}
	// A hull without triangles would pass the loops unseen, so it is refused here.
	return !p_hull.m_triangles.empty();
}

// An L of volume 3 + 2 = 5, which takes at least two convex pieces.
const Solid ANGLE = Solid().add_box({ 0, 0, 0 }, { 3, 1, 1 }).add_box({ 0, 1, 0 }, { 1, 2, 1 });

} // namespace

TEST(VHACD, CutsSolidsIntoConvexPieces) {
	VHACD::Parameters coarse;
	coarse.m_resolution = 4000;
	VHACD::Parameters exact_hulls = coarse, tetrahedra = coarse, one = coarse;
	exact_hulls.m_approximateHulls = false;
	tetrahedra.m_useTetrahedra = tetrahedra.m_alignPrincipalAxes = true;
	one.m_maxHulls = 1;
	const struct {
		const char *name;
		Solid solid;
		VHACD::Parameters parameters;
		size_t min_count, max_count;
		// The angle has a volume of 5, and its single convex hull one of 7: a 3 by 3 square less a
		// corner triangle of 2, one unit deep. The floor has 40, but its range is wide because the
		// cells may be thicker than 0.1.
		double min_volume, max_volume;
	} CASES[] = {
		{ "a box", Solid().add_box({ 2, 3, 4 }, { 1, 1, 1 }), coarse, 1, 1, 0.95, 1.05 },
		{ "an angle", ANGLE, coarse, 2, 2, 4.6, 5.3 },
		{ "an angle, by all points", ANGLE, exact_hulls, 2, 2, 4.6, 5.3 },
		{ "an angle of tetrahedra", ANGLE, tetrahedra, 1, 30, 4.5, 10 },
		{ "merged again", ANGLE, one, 1, 1, 6.5, 7.2 },
		{ "a thin floor", Solid().add_box({ 0, 0, 0 }, { 20, 0.1, 20 }), coarse, 1, 1, 30, 150 },
	};
	for (const auto &test : CASES) {
		SCOPED_TRACE(test.name);
		const std::vector<HullMesh> hulls = test.solid.decompose(test.parameters);
		EXPECT_GE(hulls.size(), test.min_count);
		EXPECT_LE(hulls.size(), test.max_count);
		EXPECT_GE(get_volume(hulls), test.min_volume);
		EXPECT_LE(get_volume(hulls), test.max_volume);
		for (const HullMesh &hull : hulls) {
			EXPECT_TRUE(is_convex(hull));
			EXPECT_LE(hull.m_points.size(), 64u);
		}
		// Four workers must give the same hulls in the same order, with points equal to the last
		// bit.
		VHACD::Parameters shared = test.parameters;
		shared.m_workerCount = 4;
		const std::vector<HullMesh> same = test.solid.decompose(shared);
		ASSERT_EQ(same.size(), hulls.size());
		for (size_t i = 0; i < hulls.size(); ++i) {
			EXPECT_EQ(same[i].m_points, hulls[i].m_points);
		}
	}
}

TEST(VHACD, LosesNothingOfACutTetrahedron) {
	VHACD::TetrahedronSet set;
	set.TetrahedralizeClippedPiece({ { 0, 0, 0 }, { 1, 0, 0 }, { 0, 1, 0 }, { 0, 0, 1 }, { 0.5, 0, 1 }, { 0, 0.5, 1 } });
	EXPECT_EQ(set.GetPrimitiveCount(), 3u);
	// The six points are a tetrahedron of height 2 cut at half its height. The triangles of area
	// 1/2 and 1/8 lie 1 apart, so the volume is (1/2 + 1/8 + 1/4) / 3 = 1.75 / 6.
	EXPECT_NEAR(set.ComputeVolume(), 1.75 / 6, 1e-9);
}

TEST(VHACD, MakesNothingOfNothing) {
	const float nan = std::numeric_limits<float>::quiet_NaN();
	// No input at all, a triangle shrunk to one point, a coordinate that is not a number, and
	// points without triangles.
	for (const Solid &solid : { Solid(), Solid{ { 1, 1, 1, 1, 1, 1, 1, 1, 1 }, { 0, 1, 2 } },
				 Solid{ { 0, 0, 0, 1, 0, 0, 0, nan, 0 }, { 0, 1, 2 } }, Solid{ { 0, 0, 0, 1, 0, 0, 0, 1, 0 }, {} } }) {
		EXPECT_TRUE(solid.decompose().empty());
	}
	// Very many cells for a few that are filled.
	EXPECT_FALSE(Solid({ { 0, 0, 0, 10, 10, 10, 10.01f, 10, 10 }, { 0, 1, 2 } }).decompose().empty());
}

TEST(VHACD, CanBeCancelled) {
	struct : VHACD::ProgressCallback {
		VHACD::VHACD decomposer;
		double stop_at = 0, last = 0;
		void Update(double p_overall, double, double, const char *, const char *) override {
			last = p_overall;
			if (p_overall >= stop_at) {
				decomposer.RequestCancel();
			}
		}
	} callback;
	VHACD::Parameters parameters;
	parameters.m_callback = &callback;
	parameters.m_resolution = 4000;
	const auto run = [&] {
		return callback.decomposer.Decompose(ANGLE.points.data(), uint32_t(ANGLE.points.size() / 3), ANGLE.triangles.data(),
				uint32_t(ANGLE.triangles.size() / 3), parameters);
	};
	// Cancels at the first update, on the way and near the end. All runs share one decomposer, so
	// a request to cancel must not outlast its run.
	for (const double stop_at : { 0, 15, 99 }) {
		callback.stop_at = stop_at;
		EXPECT_FALSE(run());
		EXPECT_TRUE(callback.decomposer.GetHulls().empty());
	}
	// Progress ends at 100, so this limit is not reached and the run completes.
	callback.stop_at = 101;
	EXPECT_TRUE(run());
	EXPECT_EQ(callback.last, 100);
	EXPECT_EQ(callback.decomposer.GetHulls().size(), 2u);
	Vec3 center;
	EXPECT_TRUE(callback.decomposer.ComputeMassCenter(center));
	// The boxes have their centres at x 1.5 and 0.5 and volumes of 3 and 2: (3 * 1.5 + 2 * 0.5) /
	// 5 = 1.1.
	EXPECT_NEAR(center.x, 1.1, 0.1);
}

TEST(VHACD, GrowsHullsPointByPoint) {
	const auto grow = [](const std::vector<Vec3> &p_points, uint32_t p_limit, HullMesh &r_mesh) {
		VHACD::IncrementalHull hull;
		hull.AddPoints(p_points);
		const auto result = hull.Process(p_limit, 0);
		hull.Export(r_mesh);
		return result;
	};
	HullMesh mesh;
	EXPECT_EQ(grow({ { 0, 0, 0 }, { 1, 1, 1 }, { 2, 2, 2 }, { 3, 3, 3 } }, 64, mesh), VHACD::IncrementalHull::ALL_ON_ONE_LINE);
	EXPECT_TRUE(mesh.m_triangles.empty());
	EXPECT_EQ(grow({ { 0, 0, 0 }, { 1, 0, 0 } }, 64, mesh), VHACD::IncrementalHull::TOO_FEW_POINTS);
	// A flat hull has triangles on both sides.
	EXPECT_EQ(grow({ { 0, 0, 0 }, { 1, 0, 0 }, { 0, 1, 0 } }, 64, mesh), VHACD::IncrementalHull::SUCCESS);
	EXPECT_EQ(mesh.m_triangles.size(), 2u);
	EXPECT_EQ(grow({ { 0, 0, 0 }, { 1, 0, 0 }, { 1, 1, 0 }, { 0, 1, 0 }, { 0.5, 0.5, 0 } }, 64, mesh), VHACD::IncrementalHull::SUCCESS);
	EXPECT_EQ(mesh.m_triangles.size() % 2, 0u);
	// Four corners need at least two triangles on each of the two sides; whether the point in the
	// middle is used as well is left open.
	EXPECT_GE(mesh.m_triangles.size(), 4u);
	for (const Vec3 &point : mesh.m_points) {
		EXPECT_EQ(point.z, 0);
	}
	std::vector<Vec3> ball;
	for (int i = 0; i < 100; ++i) {
		// These points lie on the unit sphere, so none is inside the hull of the others and only
		// the limit of 8 stops the growth.
		ball.push_back({ std::sin(i * 0.7) * std::cos(i * 2.3), std::sin(i * 2.3), std::cos(i * 0.7) * std::cos(i * 2.3) });
	}
	EXPECT_EQ(grow(ball, 8, mesh), VHACD::IncrementalHull::SUCCESS);
	EXPECT_EQ(mesh.m_points.size(), 8u);
	// A closed hull of triangles with n corners has 2n - 4 of them, here 12.
	EXPECT_EQ(mesh.m_triangles.size(), 12u);
	EXPECT_TRUE(is_convex(mesh));
}

TEST(VHACD, ServesMeshes) {
	register_vhacd_types();
	Vector<Face3> faces;
	for (size_t i = 0; i < ANGLE.triangles.size(); i += 3) {
		Face3 face;
		for (int corner = 0; corner < 3; ++corner) {
			const float *point = &ANGLE.points[3 * ANGLE.triangles[i + corner]];
			face.vertex[corner] = Vector3(point[0], point[1], point[2]);
		}
		faces.push_back(face);
	}
	const Vector<Vector<Face3>> pieces = Mesh::convex_decomposition_function(faces);
	ASSERT_EQ(pieces.size(), 2);
	EXPECT_EQ(pieces[0].size(), 12);
	unregister_vhacd_types();
	// The function is set only between registering and unregistering, so callers have to check it
	// before use.
	EXPECT_FALSE(Mesh::convex_decomposition_function);
}
