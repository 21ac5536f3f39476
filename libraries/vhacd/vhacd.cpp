/*
 * Turns a mesh into convex hulls in six steps, which Run takes in a fixed order. Each step works
 * on members that earlier ones left: the rotation and size of the grid, the grid itself, one set
 * of primitives that is cut level by level into parts, and at last the hulls. Costs of cutting and
 * merging are shares of the first part's hull volume. Only the rating of planes and the
 * simplifying of hulls use more threads; progress and log calls stay on the caller's. Loops poll
 * the cancel flag, and Run then discards all results.
 */
#include "libraries/vhacd/vhacd.h"

#include "libraries/vhacd/incremental_hull.h"
#include "libraries/vhacd/tetrahedron_set.h"
#include "libraries/vhacd/voxel_set.h"

#include <algorithm>
#include <limits>
#include <sstream>
#include <system_error>
#include <thread>

namespace VHACD {

template <typename... T>
static void Log(const Parameters &p_parameters, const T &...p_pieces) {
	// Without a logger no text is put together, though the caller has worked out the arguments by
	// then.
	if (p_parameters.m_logger) {
		std::ostringstream text;
		(text << ... << p_pieces) << '\n';
		p_parameters.m_logger->Log(text.str().c_str());
	}
}

// Keeps a reference to the parameters, which must outlive the stage. As the end is logged by the
// destructor, a step that returns early on a cancel logs its time too.
VHACD::Stage::Stage(VHACD &p_owner, const char *p_name, const Parameters &p_parameters) : _parameters(p_parameters) {
	p_owner.m_stage = p_name;
	Log(_parameters, "+ ", p_name);
}

VHACD::Stage::~Stage() {
	Log(_parameters, "\t time ", std::chrono::duration<double>(std::chrono::steady_clock::now() - _start).count(), "s");
}

// The values are stored so that a later call can pass m_stageProgress on unchanged while only the
// operation moves. The overall progress isn't a parameter: set m_overallProgress before the call.
void VHACD::UpdateProgress(double p_stage, double p_operation, const Parameters &p_parameters) {
	m_stageProgress = p_stage;
	m_operationProgress = p_operation;
	if (p_parameters.m_callback) {
		p_parameters.m_callback->Update(m_overallProgress, p_stage, p_operation, m_stage.c_str(), m_operation.c_str());
	}
}

// Leaves m_points and m_triangles alone, because Decompose fills them just before Run calls this.
// Run calls it again after a cancel, so that no half-made hulls can be read.
void VHACD::Reset() {
	m_raycastMesh.reset();
	m_hulls.clear();
	m_volume.reset();
	m_primitiveSet.reset();
	m_rot = IDENTITY;
	m_dim = 64;
	m_initialHullVolume = 0;
	m_overallProgress = m_stageProgress = m_operationProgress = 0;
	m_cancel = false;
}

// Whether there is anything to put into a grid.
bool VHACD::HasExtent() const {
	const auto is_finite = [](const Vec3 &p_point) {
		return std::isfinite(p_point.x) && std::isfinite(p_point.y) && std::isfinite(p_point.z);
	};
	// The test for finite numbers comes first, as a NaN differs even from itself and would pass
	// for extent. Without points any_of is false and never looks at m_points[0].
	return !m_triangles.empty() && std::all_of(m_points.begin(), m_points.end(), is_finite) &&
			std::any_of(m_points.begin(), m_points.end(), [this](const Vec3 &p_point) { return p_point != m_points[0]; });
}

bool VHACD::Run(const Parameters &p_parameters) {
	Reset();
	if (!HasExtent()) {
		return true;
	}
	if (p_parameters.m_projectVertices) {
		m_raycastMesh.emplace(m_points, m_triangles);
	}
	using Step = void (VHACD::*)(const Parameters &);
	// The order matters: the grid needs the rotation, the set needs the grid, and merging and
	// simplifying need the hulls and m_initialHullVolume from the decomposition. The flag stays
	// set until Reset, so a step that broke off early is never followed by one that needs its
	// result.
	for (const Step step : { &VHACD::AlignMesh, &VHACD::VoxelizeMesh, &VHACD::BuildPrimitiveSet, &VHACD::ComputeDecomposition,
				 &VHACD::MergeHulls, &VHACD::SimplifyHulls }) {
		(this->*step)(p_parameters);
		if (m_cancel) {
			Reset();
			return false;
		}
	}
	return true;
}

bool VHACD::ComputeMassCenter(Vec3 &r_center) const {
	r_center = Vec3();
	double total = 0;
	for (const HullMesh &hull : m_hulls) {
		const double volume = hull.ComputeVolume();
		// A mean weighted by volume: hulls of volume 1 at x = 0 and volume 3 at x = 4 give 12 / 4
		// = 3. Where hulls overlap, the shared space counts once for each.
		r_center += hull.ComputeCenter() * volume;
		total += volume;
	}
	if (m_hulls.empty()) {
		return false;
	}
	r_center = r_center * (1 / total);
	return true;
}

// Turns the grid so that its axes are those of the mesh.
void VHACD::AlignMesh(const Parameters &p_parameters) {
	if (!p_parameters.m_alignPrincipalAxes) {
		return;
	}
	const Stage stage(*this, "Align mesh", p_parameters);
	m_operation = "Voxelization";
	UpdateProgress(0, 0, p_parameters);
	// The cube root of the wanted cell count, rounded: 100000 gives 46.4 and so 46. VoxelizeMesh
	// starts from this value, or from the 64 of Reset when this step is skipped.
	m_dim = std::max<size_t>(2, size_t(std::cbrt(double(p_parameters.m_resolution)) + 0.5));
	const Volume volume(m_points, m_triangles, m_dim, m_rot);
	UpdateProgress(50, 100, p_parameters);
	Log(p_parameters, "\t dim = ", m_dim, "\t-> ", volume.GetFilledCount(), " voxels");
	m_operation = "PCA";
	UpdateProgress(50, 0, p_parameters);
	// The trial grid above was made with the identity that Reset put here. Only the grids of
	// VoxelizeMesh are turned, and GenerateHulls uses the same rotation to get back.
	m_rot = volume.ComputeAlignmentRotation();
	m_overallProgress = 1;
	UpdateProgress(100, 100, p_parameters);
}

// Refines the grid until it has about as many filled cells as are wanted.
void VHACD::VoxelizeMesh(const Parameters &p_parameters) {
	constexpr int MAX_ITERATIONS = 5;
	const Stage stage(*this, "Voxelization", p_parameters);
	for (int iteration = 1; !m_cancel; ++iteration) {
		m_operation = "Iteration " + std::to_string(iteration);
		const double progress = iteration * 100.0 / MAX_ITERATIONS;
		UpdateProgress(progress, 0, p_parameters);
		m_volume.emplace(m_points, m_triangles, m_dim, m_rot);
		UpdateProgress(progress, 100, p_parameters);
		const size_t count = m_volume->GetFilledCount();
		Log(p_parameters, "\t dim = ", m_dim, "\t-> ", count, " voxels");
		// Cells grow with about the cube of the dimension, so the exponent is close to a third.
		// With 12500 cells of 100000 wanted the factor is 8 to the power of 0.33, about 1.99, and
		// a dimension of 64 becomes 127.
		const double factor = std::pow(p_parameters.m_resolution / double(count), 0.33);
		const size_t next = size_t(double(m_dim) * factor + 0.5);
		// An estimate of the next grid's whole size, filled or not. It is worked out in double,
		// where the product can't wrap round.
		const double next_cells =
				double(m_volume->m_dim[0]) * double(m_volume->m_dim[1]) * double(m_volume->m_dim[2]) * factor * factor * factor;
		// Stops with enough cells, after the fifth try, when rounding leaves the dimension as it
		// was, when the next grid would be too large, or when the surface alone has an eighth of
		// the wanted cells, 12500 of 100000. The grid just made is then the one that is kept.
		if (count >= p_parameters.m_resolution || iteration == MAX_ITERATIONS || next == m_dim || next > Volume::MAX_DIM ||
				next_cells > double(Volume::MAX_CELLS) || m_volume->m_numVoxelsOnSurface >= p_parameters.m_resolution / 8) {
			break;
		}
		m_dim = next;
	}
	m_overallProgress = 10;
	UpdateProgress(100, 100, p_parameters);
}

void VHACD::BuildPrimitiveSet(const Parameters &p_parameters) {
	const Stage stage(*this, "Compute primitive set", p_parameters);
	m_operation = "Convert volume to pset";
	UpdateProgress(0, 0, p_parameters);
	if (p_parameters.m_useTetrahedra) {
		m_primitiveSet = std::make_unique<TetrahedronSet>(*m_volume);
	} else {
		m_primitiveSet = std::make_unique<VoxelSet>(*m_volume);
	}
	// No later step reads the grid, so its memory is given back before the cutting starts.
	m_volume.reset();
	Log(p_parameters, "\t # primitives               ", m_primitiveSet->GetPrimitiveCount());
	Log(p_parameters, "\t # inside surface           ", m_primitiveSet->GetInsidePrimitiveCount());
	Log(p_parameters, "\t # on surface               ", m_primitiveSet->GetSurfacePrimitiveCount());
	m_overallProgress = 15;
	UpdateProgress(100, 100, p_parameters);
}

// Cutting.

double VHACD::GetConcavity(double p_volume, double p_hull_volume) const { return std::abs(p_hull_volume - p_volume) / m_initialHullVolume; }

// Across the axis around which the part is most alike.
VHACD::Preference VHACD::GetPreference(const PrimitiveSet &p_part) {
	const double values[3] = { p_part.GetEigenValue(0), p_part.GetEigenValue(1), p_part.GetEigenValue(2) };
	double differences[3];
	for (int axis = 0; axis < 3; ++axis) {
		// Compares the two other eigenvalues: the closer they are, the more alike the part is
		// around this axis. Values of 2, 4 and 5 give squared differences of 1, 9 and 4, so axis 0
		// is chosen. On a tie for the least, axis 2 is taken.
		const double difference = values[(axis + 1) % 3] - values[(axis + 2) % 3];
		differences[axis] = difference * difference;
	}
	const int axis = differences[0] < differences[1] && differences[0] < differences[2] ? 0
			: differences[1] < differences[0] && differences[1] < differences[2]		? 1
																						: 2;
	const double a = values[(axis + 1) % 3], b = values[(axis + 2) % 3];
	Preference preference;
	preference.direction[axis] = 1;
	// Near 1 when the two other values are alike, less when they differ: 4 and 5 give 1 - 1 / 41,
	// about 0.98. Two zeros would divide by zero, so they give no preference.
	preference.weight = a * a + b * b == 0 ? 0 : 1 - differences[axis] / (a * a + b * b);
	return preference;
}

static void CollectClippingPlanes(
		const PrimitiveSet &p_set, int p_axis, int p_first, int p_last, int p_step, std::vector<CutPlane> &r_planes) {
	// Both ends are meant to be included, but a step above 1 can pass over the last: 0 to 10 by 4
	// gives 0, 4 and 8. Each plane keeps its index so that Split can search around it later.
	for (int i = p_first; i <= p_last; i += p_step) {
		CutPlane plane;
		plane.normal[p_axis] = 1;
		plane.m_d = -p_set.GetPlanePosition(p_axis, i);
		plane.m_axis = p_axis;
		plane.m_index = i;
		r_planes.push_back(plane);
	}
}

// Calls it with each number below the count, in any order. The caller's thread is one of the workers.
template <typename F>
static void ForEach(size_t p_count, uint32_t p_worker_count, const F &p_function) {
	// Taking a number and moving on is one atomic act, so no index is handed out twice. The
	// counter may end above the count, once for each worker that finds nothing left.
	std::atomic<size_t> next = 0;
	const auto work = [&] {
		for (size_t i = next++; i < p_count; i = next++) {
			p_function(i);
		}
	};
	std::vector<std::thread> threads;
	try {
		// The caller counts as one: 128 calls and 4 workers start 3 threads, 2 calls and 8 workers
		// just 1. A worker count of 0 or 1 starts none.
		while (threads.size() + 1 < std::min<size_t>(p_count, p_worker_count)) {
			threads.emplace_back(work);
		}
	} catch (const std::system_error &) {
		// The system has no more of them. Those that there are do it all.
	}
	work();
	// The threads use locals of this function and of its caller by reference, so all of them must
	// end before it returns.
	for (std::thread &thread : threads) {
		thread.join();
	}
}

// The first of equals wins.
VHACD::Cut VHACD::FindBestClippingPlane(const PrimitiveSet &p_part, const std::vector<CutPlane> &p_planes, const Preference &p_preference,
		double p_concavity, uint32_t p_sampling, double p_from, double p_to, const Parameters &p_parameters) {
	constexpr size_t PLANES_PER_REPORT = 128;
	// Hulls are rated from the surface primitives alone, which are fewer, while the volumes come
	// from the whole part.
	const std::unique_ptr<PrimitiveSet> surface = p_part.Create();
	p_part.SelectSurface(*surface);
	std::vector<double> costs(p_planes.size(), std::numeric_limits<double>::max());
	std::vector<Cut> cuts(p_planes.size());
	std::atomic<double> least_cost = std::numeric_limits<double>::max();
	// Runs on several threads at once. Each call writes only its own entries of costs and cuts;
	// least_cost is the one thing they all change, and it is atomic.
	const auto rate = [&](size_t p_index) {
		const CutPlane &plane = p_planes[p_index];
		double volumes[2];
		p_part.ComputeClippedVolumes(plane, volumes[0], volumes[1]);
		// Grows with the difference between the halves. For volumes of 0.3 and 0.5, an initial
		// hull of 1, a concavity of 0.2 and an alpha of 0.05 it is 0.05 * 0.2 * 0.2 = 0.002.
		const double balance = p_parameters.m_alpha * p_concavity * GetConcavity(volumes[0], volumes[1]);
		// The planes' normals are unit axes, so this adds cost only to planes square to the
		// preferred axis. Planes that contain the axis come out cheaper.
		const double symmetry = p_parameters.m_beta * p_concavity * p_preference.weight * Dot(p_preference.direction, plane.normal);
		std::vector<Vec3> points[2];
		std::unique_ptr<PrimitiveSet> halves[2];
		if (p_parameters.m_approximateHulls) {
			surface->CollectSidePoints(plane, points[0], points[1], size_t(p_sampling) * 32);
			// Needs the part's own hull, which ComputeDecomposition stores in m_convexHull before
			// it calls Split.
			p_part.m_convexHull.ClipPoints(plane, points[0], points[1]);
		} else {
			halves[0] = p_part.Create();
			halves[1] = p_part.Create();
			surface->Clip(plane, *halves[0], *halves[1]);
		}
		// The larger half is often too hollow by itself.
		double concavity = 0;
		const int larger = volumes[0] < volumes[1];
		for (const int side : { larger, 1 - larger }) {
			// The concavity can only grow, so a plane already above the least cost can't win, and
			// its hulls needn't be built. The comparison must stay strict: planes that tie with
			// the least are then rated in full whatever the timing of the threads, and the first
			// of them is chosen below.
			if (concavity + balance + symmetry > least_cost || m_cancel) {
				return;
			}
			HullMesh hull;
			if (p_parameters.m_approximateHulls) {
				hull.ComputeConvexHull(points[side]);
			} else {
				halves[side]->ComputeConvexHull(hull, p_sampling);
			}
			concavity += GetConcavity(volumes[side], hull.ComputeVolume());
		}
		if (const double cost = concavity + balance + symmetry; cost < costs[p_index]) {
			costs[p_index] = cost;
			cuts[p_index] = { plane, concavity };
			double least = least_cost;
			// A failed exchange loads the current value into least, so the loop ends as soon as
			// another thread has stored a cost that is as low or lower.
			while (cost < least && !least_cost.compare_exchange_weak(least, cost)) {
			}
		}
	};
	for (size_t first = 0; first < p_planes.size() && !m_cancel; first += PLANES_PER_REPORT) {
		const size_t count = std::min(PLANES_PER_REPORT, p_planes.size() - first);
		ForEach(count, p_parameters.m_workerCount, [&](size_t p_index) { rate(first + p_index); });
		// Only full batches report: 300 planes are rated as 128, 128 and 44, with a report after
		// each of the first two.
		if (count == PLANES_PER_REPORT) {
			UpdateProgress(m_stageProgress, (p_to - p_from) * double(first + count) / double(p_planes.size()) + p_from, p_parameters);
		}
	}
	const Cut best = cuts.empty() ? Cut() : cuts[std::min_element(costs.begin(), costs.end()) - costs.begin()];
	Log(p_parameters, "\t\t\t Best  ", best.plane.m_index, " across axis ", best.plane.m_axis, " T=", least_cost, " C=", best.concavity);
	return best;
}

bool VHACD::Split(const PrimitiveSet &p_part, double p_concavity, double p_from, double p_to, const Parameters &p_parameters,
		Parts &r_parts, double &r_max_concavity) {
	const Preference preference = GetPreference(p_part);
	const int step = std::max(1, int(p_parameters.m_planeDownsampling));
	std::vector<CutPlane> planes;
	for (int axis = 0; axis < 3; ++axis) {
		CollectClippingPlanes(p_part, axis, p_part.GetFirstPlane(axis), p_part.GetLastPlane(axis), step, planes);
	}
	Log(p_parameters, "\t\t [Regular sampling] Number of clipping planes ", planes.size());
	const double middle = p_from + (p_to - p_from) * 0.75;
	Cut best =
			FindBestClippingPlane(p_part, planes, preference, p_concavity, p_parameters.m_hullDownsampling, p_from, middle, p_parameters);
	// The second pass looks at each plane within one step of the winner and uses a sampling of 1.
	// With a step of 4 and a winner of 8 that is 4 to 12, cut off at the ends of the part. It also
	// runs when only the points were thinned out, since the first costs were rough then too.
	if (!m_cancel && (step > 1 || p_parameters.m_hullDownsampling > 1)) {
		const int axis = best.plane.m_axis;
		planes.clear();
		CollectClippingPlanes(p_part, axis, std::max(p_part.GetFirstPlane(axis), best.plane.m_index - step),
				std::min(p_part.GetLastPlane(axis), best.plane.m_index + step), 1, planes);
		Log(p_parameters, "\t\t [Refining] Number of clipping planes ", planes.size());
		best = FindBestClippingPlane(p_part, planes, preference, p_concavity, 1, middle, p_to, p_parameters);
	}
	// After a cancel the best cut may rest on planes that were never rated, so nothing is cut by
	// it.
	if (m_cancel) {
		return false;
	}
	r_max_concavity = std::max(r_max_concavity, best.concavity);
	std::unique_ptr<PrimitiveSet> negative = p_part.Create(), positive = p_part.Create();
	p_part.Clip(best.plane, *positive, *negative);
	// The halves lie in the part's aligned frame and must be turned back before they are stored,
	// as the next level aligns each afresh. The negative half always goes first, which keeps the
	// order of the hulls the same from run to run.
	for (std::unique_ptr<PrimitiveSet> *half : { &negative, &positive }) {
		if (p_parameters.m_alignPrincipalAxes) {
			(*half)->UndoAlignToPrincipalAxes();
		}
		r_parts.push_back(std::move(*half));
	}
	return true;
}

void VHACD::ComputeDecomposition(const Parameters &p_parameters) {
	const Stage stage(*this, "Approximate Convex Decomposition", p_parameters);
	m_stageProgress = 0;
	Parts parts, finished;
	parts.push_back(std::move(m_primitiveSet));
	// One level more than it takes to make as many parts as are wanted.
	int depth = 2;
	// For 1024 hulls the count passes 2 to 512, nine rounds, and the depth becomes 11. It has 64
	// bits because doubling in 32 would wrap round for very large limits and never end.
	for (uint64_t count = 2; count < p_parameters.m_maxHulls; count *= 2) {
		++depth;
	}
	for (int level = 1; level <= depth && !parts.empty() && !m_cancel; ++level) {
		m_operation = "Subdivision level " + std::to_string(level);
		Log(p_parameters, "\t ", m_operation);
		UpdateProgress(m_stageProgress, 0, p_parameters);
		Parts halves;
		double max_concavity = 0;
		for (size_t i = 0; i < parts.size() && !m_cancel; ++i) {
			const double from = double(i) * 100 / double(parts.size());
			const double to = double(i + 1) * 100 / double(parts.size());
			UpdateProgress(m_stageProgress, from, p_parameters);
			std::unique_ptr<PrimitiveSet> part = std::move(parts[i]);
			const double volume = part->ComputeVolume();
			part->ComputeBB();
			part->ComputePrincipalAxes();
			if (p_parameters.m_alignPrincipalAxes) {
				part->AlignToPrincipalAxes();
			}
			part->ComputeConvexHull(part->m_convexHull, 1);
			const double hull_volume = std::abs(part->m_convexHull.ComputeVolume());
			// The first level has a single part, the whole solid. Its hull volume is the unit for
			// each later concavity, error and merge cost, so it must be set before GetConcavity
			// divides by it.
			if (level == 1) {
				m_initialHullVolume = hull_volume;
			}
			const double concavity = GetConcavity(volume, hull_volume);
			const double error = 1.01 * part->ComputeMaxVolumeError() / m_initialHullVolume;
			Log(p_parameters, "\t -> Part[", i, "] C  = ", concavity, ", E  = ", error, ", VS = ", part->GetSurfacePrimitiveCount(),
					", VI = ", part->GetInsidePrimitiveCount());
			// A part is cut only if its hollowness is above the limit and also above what the
			// primitives' own coarseness can explain. With 0.02, a limit of 0.001 and an error of
			// 0.03 it is finished.
			if (concavity > p_parameters.m_concavity && concavity > error) {
				if (!Split(*part, concavity, from, to, p_parameters, halves, max_concavity)) {
					return;
				}
			} else {
				if (p_parameters.m_alignPrincipalAxes) {
					part->UndoAlignToPrincipalAxes();
				}
				finished.push_back(std::move(part));
			}
		}
		// Rises as the worst cut of the level gets better: a concavity of 0.3 with a limit of
		// 0.001 gives 95 * 0.7 / 0.999, about 67.
		UpdateProgress(95 * (1 - max_concavity) / (1 - p_parameters.m_concavity), 100, p_parameters);
		parts = std::move(halves);
	}
	if (m_cancel) {
		return;
	}
	// What is still here when the levels run out becomes hulls uncut, however hollow it is.
	std::move(parts.begin(), parts.end(), std::back_inserter(finished));
	GenerateHulls(finished, p_parameters);
}

void VHACD::GenerateHulls(Parts &p_parts, const Parameters &p_parameters) {
	m_overallProgress = 90;
	UpdateProgress(m_stageProgress, 100, p_parameters);
	m_operation = "Generate convex-hulls";
	Log(p_parameters, "+ Generate ", p_parts.size(), " convex-hulls ");
	for (size_t i = 0; i < p_parts.size() && !m_cancel; ++i) {
		UpdateProgress(m_stageProgress, double(i) * 100 / double(p_parts.size()), p_parameters);
		HullMesh &hull = m_hulls.emplace_back();
		p_parts[i]->ComputeConvexHull(hull, 1);
		for (Vec3 &point : hull.m_points) {
			// The parts have undone their own alignment by now, so only the grid's rotation is
			// left to take back.
			point = Multiply(m_rot, point);
		}
	}
	m_overallProgress = 95;
	UpdateProgress(100, 100, p_parameters);
}

// Merging: of all pairs, the one whose common hull is least hollow.

static HullMesh ComputeCombinedHull(const HullMesh &p_first, const HullMesh &p_second) {
	std::vector<Vec3> points = p_first.m_points;
	points.insert(points.end(), p_second.m_points.begin(), p_second.m_points.end());
	HullMesh hull;
	hull.ComputeConvexHull(points);
	return hull;
}

float VHACD::GetMergeCost(const HullMesh &p_first, const HullMesh &p_second) const {
	// Two hulls of volume 1 whose common hull has 2.5 cost 0.5 / 5 = 0.1 when the initial hull has
	// 5.
	return float(GetConcavity(p_first.ComputeVolume() + p_second.ComputeVolume(), ComputeCombinedHull(p_first, p_second).ComputeVolume()));
}

void VHACD::MergeHulls(const Parameters &p_parameters) {
	const Stage stage(*this, "Merge Convex Hulls", p_parameters);
	// The cost of each hull with those before it.
	std::vector<std::vector<float>> costs;
	if (m_hulls.size() > p_parameters.m_maxHulls) {
		// Row i holds i costs, so four hulls have 6 and row 0 is empty. A pair is found only as
		// [larger][smaller], which is why the code below sorts its indices with max and min.
		costs.resize(m_hulls.size());
		for (size_t i = 1; i < m_hulls.size() && !m_cancel; ++i) {
			for (size_t j = 0; j < i; ++j) {
				costs[i].push_back(GetMergeCost(m_hulls[i], m_hulls[j]));
			}
		}
	}
	// One hull is the least that can be left, even for a limit of 0, as merging takes a pair.
	for (int iteration = 0; m_hulls.size() > std::max(1u, p_parameters.m_maxHulls) && !m_cancel; ++iteration) {
		m_operation = "Iteration " + std::to_string(iteration);
		size_t first = 1, second = 0;
		for (size_t i = 1; i < costs.size(); ++i) {
			for (size_t j = 0; j < i; ++j) {
				if (costs[i][j] < costs[first][second]) {
					first = i;
					second = j;
				}
			}
		}
		Log(p_parameters, "\t\t Merging (", first, ", ", second, ") ", costs[first][second]);
		// The merged hull takes the second's place, the last one the first's.
		m_hulls[second] = ComputeCombinedHull(m_hulls[first], m_hulls[second]);
		const size_t last = m_hulls.size() - 1;
		// With five hulls and a merge of 2 and 0, hull 4 moves to place 2, and its costs with 0, 1
		// and 3 go to [2][0], [2][1] and [3][2]. This must happen before the last row is dropped.
		if (first != last) {
			m_hulls[first] = std::move(m_hulls[last]);
			for (size_t i = 0; i < last; ++i) {
				if (i != first) {
					costs[std::max(i, first)][std::min(i, first)] = costs[last][i];
				}
			}
		}
		m_hulls.pop_back();
		costs.pop_back();
		// Only pairs with the merged hull have a new cost. The hulls must be in their final places
		// by now, since they are looked up by index.
		for (size_t i = 0; i < last; ++i) {
			if (i != second) {
				costs[std::max(i, second)][std::min(i, second)] = GetMergeCost(m_hulls[second], m_hulls[i]);
			}
		}
	}
	m_overallProgress = 99;
	UpdateProgress(100, 100, p_parameters);
}

void VHACD::SimplifyHulls(const Parameters &p_parameters) {
	// Below 4 the whole step is left out, so the points aren't put back onto the mesh either.
	if (p_parameters.m_maxHullVertices < 4) {
		return;
	}
	const Stage stage(*this, "Simplify convex-hulls", p_parameters);
	m_operation = m_stage;
	UpdateProgress(0, 0, p_parameters);
	for (size_t i = 0; i < m_hulls.size(); ++i) {
		Log(p_parameters, "\t\t Simplify CH[", i, "] ", m_hulls[i].m_points.size(), " V, ", m_hulls[i].m_triangles.size(), " T");
	}
	// Each call changes only its own hull, and the list doesn't grow meanwhile. The mesh for the
	// raycasts is shared but only read.
	ForEach(m_hulls.size(), p_parameters.m_workerCount, [&](size_t p_index) {
		if (!m_cancel) {
			SimplifyHull(m_hulls[p_index], p_parameters.m_maxHullVertices, m_initialHullVolume * p_parameters.m_minHullVolume);
		}
	});
	m_overallProgress = 100;
	UpdateProgress(100, 100, p_parameters);
}

void VHACD::SimplifyHull(HullMesh &r_hull, uint32_t p_limit, double p_min_volume) const {
	std::vector<Vec3> points;
	if (!m_raycastMesh) {
		points = r_hull.m_points;
	} else if (!r_hull.m_points.empty()) {
		// The cells stand out from the surface a little: back onto it, where it is near.
		Bounds bounds(r_hull.m_points[0]);
		for (const Vec3 &point : r_hull.m_points) {
			bounds.Add(point);
		}
		const Vec3 center = (bounds.min + bounds.max) / 2;
		const Vec3 size = bounds.max - bounds.min;
		// The measure for both limits below. A hull of 10 by 10 by 0.2 has a diagonal of about
		// 14.1, so points may move by up to 0.7, but the thin side brings the crowding distance
		// down from 0.14 to 0.05.
		const double diagonal = Length(size);
		// What is thin must keep both of its sides.
		const double crowd = std::min(diagonal * 0.01, std::min({ size.x, size.y, size.z }) / 4);
		for (const Vec3 &point : r_hull.m_points) {
			// A point of the hull is at most half a diagonal from the box's center, so the ray
			// always reaches past it and can also meet a surface that lies a little outside.
			const Vec3 far = center + Normalized(point - center) * diagonal;
			std::optional<Vec3> place = m_raycastMesh->Raycast(center, far, point);
			// A miss or a far hit means that the mesh has no surface close to this point, as over
			// a hollow that the hull spans. The point then stays where it was.
			if (!place || Length(*place - point) > diagonal * 0.05) {
				place = point;
			}
			const auto is_near = [&](const Vec3 &p_other) { return Length(p_other - *place) < crowd; };
			// The first of a crowd is kept and later ones are dropped. In a flat hull the distance
			// is 0, nothing is nearer than that, and every point stays.
			if (std::none_of(points.begin(), points.end(), is_near)) {
				points.push_back(*place);
			}
		}
	}
	IncrementalHull hull;
	hull.AddPoints(points);
	hull.Process(p_limit, p_min_volume);
	hull.Export(r_hull);
}

} // namespace VHACD
