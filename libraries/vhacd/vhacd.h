// Approximates a mesh by convex hulls:
//
//	VHACD::VHACD decomposer;
//	decomposer.Decompose(points, point_count, triangles, triangle_count, VHACD::Parameters());
//	for (const VHACD::HullMesh &hull : decomposer.GetHulls()) ...
//
// The mesh becomes a grid of cells (volume.h). The set of filled cells is cut in two wherever that makes its halves' hulls fit best, and
// each half again, until what is left is nearly convex. Too many hulls are merged, and each is simplified and put back onto the mesh.
// The same input gives the same hulls in the same order. One thread uses a decomposer; any may call `RequestCancel`.
#pragma once

#include "libraries/vhacd/hull_mesh.h"
#include "libraries/vhacd/primitive_set.h"
#include "libraries/vhacd/raycast_mesh.h"
#include "libraries/vhacd/volume.h"

#include <atomic>
#include <chrono>
#include <memory>
#include <optional>
#include <string>

namespace VHACD {

// In percent.
class ProgressCallback {
public:
	virtual ~ProgressCallback() = default;
	virtual void Update(double p_overall, double p_stage, double p_operation, const char *p_stage_name, const char *p_operation_name) = 0;
};

class Logger {
public:
	virtual ~Logger() = default;
	virtual void Log(const char *p_text) = 0;
};

struct Parameters {
	// What is at most as hollow as that, as a part of the whole mesh's hull, isn't cut any more.
	double m_concavity = 0.001;
	// How much halves of equal size, and cuts along an axis of symmetry, are worth.
	double m_alpha = 0.05;
	double m_beta = 0.05;
	// What a point must add to a hull, as a part of the whole mesh's hull.
	double m_minHullVolume = 0.0001;
	ProgressCallback *m_callback = nullptr;
	Logger *m_logger = nullptr;
	// How many cells to aim at.
	uint32_t m_resolution = 100000;
	// Hulls keep all of their points when it is 4 or less.
	uint32_t m_maxHullVertices = 64;
	// Only every so-manieth plane, and point of the surface, is tried at first.
	uint32_t m_planeDownsampling = 4;
	uint32_t m_hullDownsampling = 4;
	bool m_alignPrincipalAxes = false;
	// Cuts cells exactly, in place of giving each to one side.
	bool m_useTetrahedra = false;
	// Rates cuts by the hulls of some points in place of those of all.
	bool m_approximateHulls = true;
	uint32_t m_maxHulls = 1024;
	bool m_projectVertices = true;
	// How many threads share the work, the caller's among them. The result is the same.
	uint32_t m_workerCount = 1;
};

class VHACD {
	using Parts = std::vector<std::unique_ptr<PrimitiveSet>>;

	struct Cut {
		CutPlane plane;
		double concavity;
	};
	// How a part is best cut in two, as its shape tells.
	struct Preference {
		Vec3 direction;
		double weight = 0;
	};

	// Logs a stage with the time it took.
	class Stage {
		const Parameters &_parameters;
		const std::chrono::steady_clock::time_point _start = std::chrono::steady_clock::now();

	public:
		Stage(VHACD &p_owner, const char *p_name, const Parameters &p_parameters);
		~Stage();
	};

	std::vector<Vec3> m_points;
	std::vector<Triangle> m_triangles;
	std::optional<RaycastMesh> m_raycastMesh;
	std::vector<HullMesh> m_hulls;
	std::string m_stage, m_operation;
	double m_overallProgress = 0, m_stageProgress = 0, m_operationProgress = 0;
	// From the frame that the grid lies in to that of the mesh.
	Matrix3 m_rot = IDENTITY;
	double m_initialHullVolume = 0;
	size_t m_dim = 64;
	std::optional<Volume> m_volume;
	std::unique_ptr<PrimitiveSet> m_primitiveSet;
	std::atomic<bool> m_cancel = false;

	void Reset();
	bool HasExtent() const;
	void UpdateProgress(double p_stage, double p_operation, const Parameters &p_parameters);
	void AlignMesh(const Parameters &p_parameters);
	void VoxelizeMesh(const Parameters &p_parameters);
	void BuildPrimitiveSet(const Parameters &p_parameters);

	void ComputeDecomposition(const Parameters &p_parameters);
	double GetConcavity(double p_volume, double p_hull_volume) const;
	static Preference GetPreference(const PrimitiveSet &p_part);
	Cut FindBestClippingPlane(const PrimitiveSet &p_part, const std::vector<CutPlane> &p_planes, const Preference &p_preference,
			double p_concavity, uint32_t p_sampling, double p_from, double p_to, const Parameters &p_parameters);
	// False when that was cancelled.
	bool Split(const PrimitiveSet &p_part, double p_concavity, double p_from, double p_to, const Parameters &p_parameters, Parts &r_parts,
			double &r_max_concavity);
	void GenerateHulls(Parts &p_parts, const Parameters &p_parameters);

	float GetMergeCost(const HullMesh &p_first, const HullMesh &p_second) const;
	void MergeHulls(const Parameters &p_parameters);
	void SimplifyHulls(const Parameters &p_parameters);
	void SimplifyHull(HullMesh &r_hull, uint32_t p_limit, double p_min_volume) const;

	bool Run(const Parameters &p_parameters);

public:
	// Three numbers a point, three points a triangle. False when it was cancelled.
	template <typename T>
	bool Decompose(const T *p_points, uint32_t p_point_count, const uint32_t *p_triangles, uint32_t p_triangle_count,
			const Parameters &p_parameters) {
		m_points.resize(p_point_count);
		for (uint32_t i = 0; i < p_point_count; ++i) {
			m_points[i] = { double(p_points[3 * i]), double(p_points[3 * i + 1]), double(p_points[3 * i + 2]) };
		}
		m_triangles.resize(p_triangle_count);
		for (uint32_t i = 0; i < p_triangle_count; ++i) {
			m_triangles[i] = { p_triangles[3 * i], p_triangles[3 * i + 1], p_triangles[3 * i + 2] };
		}
		return Run(p_parameters);
	}
	void RequestCancel() { m_cancel = true; }
	const std::vector<HullMesh> &GetHulls() const { return m_hulls; }
	// False without hulls.
	bool ComputeMassCenter(Vec3 &r_center) const;
};

} // namespace VHACD
