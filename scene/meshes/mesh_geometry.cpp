/*
 * Turns the triangle surfaces of a mesh into a triangle mesh, collision shapes or an outline. For
 * all but the outline, _get_corner_count first gives the size and _get_corners then fills a buffer
 * of exactly that size. generate_triangle_mesh keeps its result in the member triangle_mesh until
 * drop_triangle_mesh_cache is called; get_faces reads from it, and both shape makers start from
 * get_faces. create_outline goes to the surface arrays itself, because it also carries over
 * colours, texture coordinates and bones. Surfaces of other primitive types are skipped
 * throughout.
 */
#include "core/algorithms/triangle_mesh.h"
#include "core/containers/map.h"
#include "core/containers/set.h"
#include "core/geometry/quick_hull.h"
#include "scene/meshes/array_mesh.h"
#include "scene/shapes/concave_polygon_shape.h"
#include "scene/shapes/convex_polygon_shape.h"

#include <numeric>

// While this is null, create_convex_shape takes the whole mesh as one piece.
Mesh::ConvexDecompositionFunction Mesh::convex_decomposition_function = nullptr;

void Mesh::drop_triangle_mesh_cache() const { triangle_mesh.drop(); }

// 0 unless they make whole triangles.
int Mesh::_get_corner_count() const {
	// Wider than int, so that the sum of several big surfaces can be compared with INT32_MAX below
	// instead of overflowing.
	int64_t count = 0;
	for (int i = 0; i < get_surface_count(); ++i) {
		if (surface_get_primitive_type(i) == PRIMITIVE_TRIANGLES) {
			// With indices the corners are counted, not the vertices: a quad of 4 vertices and 6
			// indices adds 6.
			count += surface_get_format(i) & ARRAY_FORMAT_INDEX ? surface_get_array_index_len(i) : surface_get_array_len(i);
		}
	}
	// Zero also stands for a total that does not fit an int. The callers treat it as a mesh
	// without triangles.
	return count % 3 == 0 && count <= INT32_MAX ? int(count) : 0;
}

// Three for each triangle. False after a report.
bool Mesh::_get_corners(int p_count, PoolVector<Vector3> &r_corners) const {
	FAIL_IF_V(r_corners.resize(p_count) != OK, false);
	const PoolVector<Vector3>::Write w = r_corners.write();
	int written = 0;
	for (int i = 0; i < get_surface_count(); ++i) {
		if (surface_get_primitive_type(i) != PRIMITIVE_TRIANGLES) {
			continue;
		}
		const Array a = surface_get_arrays(i);
		// Going on without the arrays would leave a gap in the corners.
		FAIL_IF_V(a.empty(), false);
		const PoolVector<Vector3> vertices = a[ARRAY_VERTEX];
		const PoolVector<Vector3>::Read vr = vertices.read();
		if (surface_get_format(i) & ARRAY_FORMAT_INDEX) {
			const PoolVector<int> indices = a[ARRAY_INDEX];
			// The count came from the lengths the surfaces state, the data from their arrays. With
			// p_count 9 and 6 written there is room for 3 more, so 6 indices fail here before
			// anything lands behind the buffer.
			FAIL_IF_V(indices.size() > p_count - written, false);
			for (int index : indices.read()) {
				FAIL_INDEX_V(index, vertices.size(), false);
				w[written++] = vr[index];
			}
		} else {
			FAIL_IF_V(vertices.size() > p_count - written, false);
			std::copy(vr.begin(), vr.end(), w.ptr() + written);
			written += vertices.size();
		}
	}
	// Too few corners are a failure as well, since the end of the buffer would hold places that no
	// surface gave.
	FAIL_IF_V(written != p_count, false);
	return true;
}

Ref<TriangleMesh> Mesh::generate_triangle_mesh() const {
	// Surfaces that are made at their first use tell others, which must not happen below.
	get_surface_count();
	// The lambda gives nullopt both for a mesh without triangles and for corners that could not be
	// read.
	return triangle_mesh.get([this]() -> std::optional<Ref<TriangleMesh>> {
		const int count = _get_corner_count();
		PoolVector<Vector3> corners;
		if (count == 0 || !_get_corners(count, corners)) {
			return std::nullopt;
		}
		const Ref<TriangleMesh> triangles(memnew(TriangleMesh));
		triangles->create(corners);
		return triangles;
	});
}

// Goes round the cache, because the result depends on the transform. No triangles give an empty
// triangle mesh here, while a failed read gives a null reference.
Ref<TriangleMesh> Mesh::hvk_generate_triangle_mesh(const Transform &p_transform) const {
	const Ref<TriangleMesh> triangles(memnew(TriangleMesh));
	const int count = _get_corner_count();
	if (count == 0) {
		return triangles;
	}
	PoolVector<Vector3> corners;
	if (!_get_corners(count, corners)) {
		return Ref<TriangleMesh>();
	}
	// The corners are this call's own buffer, so the surfaces stay where they are.
	for (Vector3 &corner : corners.write()) {
		corner = p_transform.xform(corner);
	}
	triangles->create(corners);
	return triangles;
}

PoolVector<Face3> Mesh::get_faces() const {
	const Ref<TriangleMesh> triangles = generate_triangle_mesh();
	return triangles.is_valid() ? triangles->get_faces() : PoolVector<Face3>();
}

Ref<Shape> Mesh::create_trimesh_shape() const {
	const PoolVector<Face3> faces = get_faces();
	PoolVector<Vector3> corners;
	if (faces.empty() || corners.resize(faces.size() * 3) != OK) {
		return Ref<Shape>();
	}
	Vector3 *corner = corners.write().ptr();
	for (const Face3 &face : faces.read()) {
		// copy_n returns the place behind the last corner written, which moves the pointer on by
		// three for the next face.
		corner = std::copy_n(face.vertex, 3, corner);
	}
	const Ref<ConcavePolygonShape> shape(memnew(ConcavePolygonShape));
	shape->set_faces(corners);
	return shape;
}

// All pieces of a decomposition end in one shape. For few corners that only makes it rougher than the mesh, and thicker.
static bool _is_simple_solid(const Vector<Face3> &p_faces) {
	// Different places are counted, not corners of faces: a cube of 12 triangles has 36 corners
	// but 8 places. The 65th place ends the search.
	constexpr int MAX_CORNERS = 64;
	Set<Vector3> corners;
	for (const Face3 &face : p_faces) {
		corners.insert(face.vertex[0]);
		corners.insert(face.vertex[1]);
		corners.insert(face.vertex[2]);
		if (corners.size() > MAX_CORNERS) {
			return false;
		}
	}
	Vector<Vector3> points;
	for (const Vector3 &corner : corners) {
		points.push_back(corner);
	}
	// A flat mesh needs the thickness.
	ConvexMesh hull;
	// The hull itself is thrown away; what counts is whether it could be built.
	return QuickHull::build(points, hull) == OK;
}

// Puts the points of all pieces into a single convex shape. Unlike create_trimesh_shape it has no
// early way out for a mesh without faces.
Ref<Shape> Mesh::create_convex_shape() const {
	const PoolVector<Face3> mesh_faces = get_faces();
	Vector<Face3> faces;
	FAIL_IF_V(faces.resize(mesh_faces.size()) != OK, Ref<Shape>());
	std::copy_n(mesh_faces.read().ptr(), faces.size(), faces.ptrw());

	PoolVector<Vector3> points;
	// The function is tested first, which saves building a trial hull when there is nothing to
	// decompose with.
	const bool is_decomposed = convex_decomposition_function && !_is_simple_solid(faces);
	for (const Vector<Face3> &piece : is_decomposed ? convex_decomposition_function(faces) : Vector<Vector<Face3>>{ faces }) {
		// Corners that faces share go in once for each piece. A place on the border of two pieces
		// still enters points twice.
		Set<Vector3> piece_points;
		for (const Face3 &face : piece) {
			for (const Vector3 &corner : face.vertex) {
				piece_points.insert(corner);
			}
		}
		// Continues behind the earlier pieces: after 8 points, a piece of 6 resizes to 14 and
		// fills 8 to 13.
		int written = points.size();
		FAIL_IF_V(points.resize(written + piece_points.size()) != OK, Ref<Shape>());
		const PoolVector<Vector3>::Write w = points.write();
		for (const Vector3 &point : piece_points) {
			w[written++] = point;
		}
	}
	const Ref<ConvexPolygonShape> shape(memnew(ConvexPolygonShape));
	shape->set_points(points);
	return shape;
}

// One of the arrays of all surfaces. It is left out when one of them has none.
template <typename T>
static Variant join(const Vector<Array> &p_surfaces, int p_array) {
	PoolVector<T> joined;
	int offset = 0;
	for (const Array &surface : p_surfaces) {
		PoolVector<T> array = surface[p_array];
		// An array that covers only some surfaces would be shorter than the joined vertices, and
		// its values would slip to the wrong ones.
		if (array.empty()) {
			return Variant();
		}
		// Indices count from the start of their own surface. After a surface of 4 vertices, the
		// next one's 0, 1, 2 become 4, 5, 6.
		if constexpr (std::is_same_v<T, int>) {
			for (int &index : array.write()) {
				index += offset;
			}
			offset += PoolVector<Vector3>(surface[Mesh::ARRAY_VERTEX]).size();
		}
		joined.append_array(array);
	}
	return joined;
}

// Spells out the order that vertices without indices have anyway: 0, 1, 2 and so on.
static Variant make_indices(int p_count) {
	PoolVector<int> indices;
	FAIL_IF_V(indices.resize(p_count) != OK, Variant());
	const PoolVector<int>::Write w = indices.write();
	std::iota(w.begin(), w.end(), 0);
	return indices;
}

// Pushes the vertices out by p_margin and turns the triangles round. The other arrays, normals
// among them, go into the outline as they were.
Ref<Mesh> Mesh::create_outline(float p_margin) const {
	Vector<Array> surfaces;
	bool has_indices = false;
	for (int i = 0; i < get_surface_count(); ++i) {
		if (surface_get_primitive_type(i) == PRIMITIVE_TRIANGLES) {
			const Array a = surface_get_arrays(i);
			FAIL_IF_V(a.empty(), Ref<ArrayMesh>());
			surfaces.push_back(a);
			has_indices |= a[ARRAY_INDEX].get_type() != Variant::NIL;
		}
	}
	Array arrays;
	if (!surfaces.empty()) {
		arrays = surfaces[0];
	}
	// Also ends the call for a mesh without triangle surfaces, as arrays is still empty then.
	FAIL_IF_V(arrays.size() != ARRAY_MAX, Ref<ArrayMesh>());
	for (Array surface : surfaces) {
		// If some surfaces have indices and others don't, the others get them here. Otherwise join
		// would leave out the indices of all.
		if (has_indices && surface[ARRAY_INDEX].get_type() == Variant::NIL) {
			surface[ARRAY_INDEX] = make_indices(PoolVector<Vector3>(surface[ARRAY_VERTEX]).size());
		}
	}
	if (surfaces.size() > 1) {
		// Starts with a new array, so that the results don't land in the first surface, which join
		// still has to read.
		arrays = Array();
		arrays.resize(ARRAY_MAX);
		arrays[ARRAY_VERTEX] = join<Vector3>(surfaces, ARRAY_VERTEX);
		arrays[ARRAY_NORMAL] = join<Vector3>(surfaces, ARRAY_NORMAL);
		arrays[ARRAY_TANGENT] = join<real_t>(surfaces, ARRAY_TANGENT);
		arrays[ARRAY_COLOR] = join<Color>(surfaces, ARRAY_COLOR);
		arrays[ARRAY_TEX_UV] = join<Vector2>(surfaces, ARRAY_TEX_UV);
		arrays[ARRAY_TEX_UV2] = join<Vector2>(surfaces, ARRAY_TEX_UV2);
		arrays[ARRAY_BONES] = join<real_t>(surfaces, ARRAY_BONES);
		arrays[ARRAY_WEIGHTS] = join<real_t>(surfaces, ARRAY_WEIGHTS);
		arrays[ARRAY_INDEX] = join<int>(surfaces, ARRAY_INDEX);
	}

	PoolVector<Vector3> vertices = arrays[ARRAY_VERTEX];
	const int vc = vertices.size();
	FAIL_IF_V(!vc, Ref<ArrayMesh>());
	PoolVector<int> indices = has_indices ? arrays[ARRAY_INDEX] : make_indices(vc);
	FAIL_IF_V(indices.size() % 3 != 0, Ref<ArrayMesh>());
	const PoolVector<Vector3>::Write v = vertices.write();
	const PoolVector<int>::Write ir = indices.write();
	// All indices are checked before the first use, because the loop below reads vertices through
	// them without asking.
	for (int index : ir) {
		FAIL_INDEX_V(index, vc, Ref<ArrayMesh>());
	}

	// The faces around a place give it their directions; one that is there already adds nothing.
	Map<Vector3, Vector3> normals;
	for (int i = 0; i < indices.size(); i += 3) {
		const Vector3 corners[3] = { v[ir[i]], v[ir[i + 1]], v[ir[i + 2]] };
		// For (0,0,0), (1,0,0), (0,1,0) this gives (0,0,-1): the normal points to the side from
		// which the corners run clockwise.
		const Vector3 n = (corners[0] - corners[2]).cross(corners[0] - corners[1]).normalized();
		for (const Vector3 &corner : corners) {
			// The key is the place, not the vertex. Vertices doubled for hard edges or texture
			// seams thus share one direction and move together, so the outline doesn't tear open
			// there.
			if (Map<Vector3, Vector3>::Element *E = normals.find(corner)) {
				// With (1,0,0) stored, a normal (0,1,0) has d 0 and is added whole, giving
				// (1,1,0). The second triangle of the same flat side then has d 1 and adds
				// nothing, so the way a side is cut up doesn't pull the direction. The sum can
				// grow longer than 1; without the test a d above 1 would take something away.
				const real_t d = n.dot(E->get());
				E->get() += d < 1 ? n * real_t(1.0 - d) : Vector3();
			} else {
				normals.insert(corner, n);
			}
		}
		// Turns the triangle round.
		SWAP(ir[i + 1], ir[i + 2]);
	}
	for (int i = 0; i < vc; ++i) {
		// Looks up the place before the vertex moves, as the map holds the old places. A vertex
		// that no index uses is not in it and stays.
		const Map<Vector3, Vector3>::Element *E = normals.find(v[i]);
		CONTINUE_IF(!E);
		// The sum is brought to length 1 first: (1,1,0) with a margin of 0.1 moves the vertex by
		// about 0.07 along both axes.
		v[i] += E->get().normalized() * p_margin;
	}
	arrays[ARRAY_VERTEX] = vertices;
	// The outline gets indices even when no surface had them.
	arrays[ARRAY_INDEX] = indices;

	const Ref<ArrayMesh> outline(memnew(ArrayMesh));
	outline->add_surface_from_arrays(PRIMITIVE_TRIANGLES, arrays);
	return outline;
}
