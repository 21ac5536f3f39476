/*
 * Gives `Mesh` its convex decomposition through a static function pointer, which is null again
 * after unregistering. The function flattens the faces into plain arrays, lets V-HACD split them,
 * and turns each hull into a list of faces.
 */
#include "modules/vhacd/register_types.h"

#include "core/base/thread.h"
#include "libraries/vhacd/vhacd.h"
#include "scene/meshes/mesh.h"

#include <numeric>

static Vector<Vector<Face3>> convex_decompose_faces(const Vector<Face3> &p_faces) {
	std::vector<float> points;
	points.reserve(size_t(p_faces.size()) * 9);
	for (int i = 0; i < p_faces.size(); ++i) {
		for (const Vector3 &corner : p_faces[i].vertex) {
			points.insert(points.end(), { corner.x, corner.y, corner.z });
		}
	}
	// Faces share no corners.
	std::vector<uint32_t> triangles(points.size() / 3);
	// So the indices simply count up: two faces make 18 floats, 6 corners and the indices 0 to 5.
	std::iota(triangles.begin(), triangles.end(), 0);

	VHACD::Parameters parameters;
	// The game stands still while the main thread waits. Beside other threads it needs the processors itself.
	if (Thread::is_main_thread()) {
		parameters.m_workerCount = std::thread::hardware_concurrency();
	}
	VHACD::VHACD decomposer;
	decomposer.Decompose(points.data(), uint32_t(triangles.size()), triangles.data(), uint32_t(p_faces.size()), parameters);
	Vector<Vector<Face3>> pieces;
	for (const VHACD::HullMesh &hull : decomposer.GetHulls()) {
		Vector<Face3> piece;
		// The triangles index the points of their own hull, not those that were passed in, so each
		// hull is unpacked by itself.
		for (const VHACD::Triangle &triangle : hull.m_triangles) {
			Face3 face;
			for (int i = 0; i < 3; ++i) {
				const VHACD::Vec3 &point = hull.m_points[triangle[i]];
				face.vertex[i] = Vector3(real_t(point.x), real_t(point.y), real_t(point.z));
			}
			piece.push_back(face);
		}
		pieces.push_back(piece);
	}
	return pieces;
}

void register_vhacd_types() { Mesh::convex_decomposition_function = convex_decompose_faces; }

void unregister_vhacd_types() { Mesh::convex_decomposition_function = nullptr; }
