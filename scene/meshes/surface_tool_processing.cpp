/*
 * Rewrites the vertices of a SurfaceTool in place: merges equal ones under an index list, spreads
 * them out again, and works out normals and tangents. Merging and smoothing both find equal
 * vertices through VertexMap. Normals are written to separate corners, so an indexed surface is
 * spread out before and merged again after. Tangents need normals and texture coordinates first;
 * ToolTriangles hands the triangles to the generator and writes its answers back into the
 * vertices.
 */
#include "libraries/misc/tangent_space/tangent_space.h"
#include "scene/meshes/surface_tool.h"

#include <bit>
#include <cstring>

// Finds the first vertex that is the same as another.
class VertexMap {
	static_assert(sizeof(SurfaceTool::Vertex) % sizeof(uint64_t) == 0);
	static constexpr int WORDS = sizeof(SurfaceTool::Vertex) / sizeof(uint64_t);

	const SurfaceTool::Vertex *vertices;
	// Numbers of vertices; -1 for none. Half of them stay free.
	LocalVector<int> slots;
	uint32_t mask;

	static uint32_t _hash(const SurfaceTool::Vertex &p_vertex) {
		uint64_t hash = 0;
		for (int i = 0; i < WORDS; ++i) {
			uint64_t word;
			memcpy(&word, reinterpret_cast<const char *>(&p_vertex) + i * sizeof(word), sizeof(word));
			hash = (hash ^ word) * 0x9E3779B97F4A7C15u;
			hash ^= hash >> 29;
		}
		return uint32_t(hash >> 32);
	}
	// What isn't a number equals nothing.
	static bool _has_numbers_only(const SurfaceTool::Vertex &p_vertex) {
		// Whatever lies before `bones` is read as floats, so a field of another type has to come
		// after it.
		constexpr int COUNT = offsetof(SurfaceTool::Vertex, bones) / sizeof(float);
		float numbers[COUNT];
		memcpy(numbers, &p_vertex, sizeof(numbers));
		return std::none_of(numbers, numbers + COUNT, [](float p_number) { return std::isnan(p_number); });
	}

public:
	VertexMap(const SurfaceTool::Vertex *p_vertices, int p_count) : vertices(p_vertices) {
		// More than twice the vertices, as a power of two for the mask: 3 vertices give
		// bit_ceil(7) = 8 slots, 4 give 16. So a free slot is left to end the search below.
		mask = std::bit_ceil(uint32_t(p_count) * 2 + 1) - 1;
		slots.resize(mask + 1);
		std::fill(slots.begin(), slots.end(), -1);
	}

	// Ask in rising order to get the lowest number: a vertex that finds no equal is kept and
	// answers for those that come later. Bytes are compared as they are now, so the vertices
	// mustn't change meanwhile, and 0.0 differs from -0.0.
	int find_first(int p_vertex) {
		const SurfaceTool::Vertex &vertex = vertices[p_vertex];
		if (!_has_numbers_only(vertex)) {
			return p_vertex;
		}
		for (uint32_t slot = _hash(vertex);; ++slot) {
			int &other = slots[slot & mask];
			if (other == -1) {
				other = p_vertex;
			}
			if (other == p_vertex || memcmp(&vertices[other], &vertex, sizeof(vertex)) == 0) {
				return other;
			}
		}
	}
};

void SurfaceTool::index() {
	if (!index_array.empty()) {
		return;
	}
	const int count = int(vertex_array.size());
	VertexMap map(vertex_array.ptr(), count);
	LocalVector<Vertex> new_vertices;
	index_array.resize(count);
	for (int i = 0; i < count; ++i) {
		const int same = map.find_first(i);
		if (same == i) {
			index_array[i] = int(new_vertices.size());
			new_vertices.push_back(vertex_array[i]);
		} else {
			// The equal vertex came earlier, so its index is final by now. The vertices A B A C
			// get the indices 0 1 0 2, and A B C remain.
			index_array[i] = index_array[same];
		}
	}
	vertex_array = std::move(new_vertices);
	format |= Mesh::ARRAY_FORMAT_INDEX;
}

void SurfaceTool::deindex() {
	if (index_array.empty()) {
		return;
	}
	LocalVector<Vertex> new_vertices;
	new_vertices.reserve(index_array.size());
	for (int index : index_array) {
		// Nothing has been replaced yet when this leaves. The index list stays filled, by which
		// generate_normals sees the failure.
		FAIL_INDEX(index, int(vertex_array.size()));
		new_vertices.push_back(vertex_array[index]);
	}
	vertex_array = std::move(new_vertices);
	format &= ~Mesh::ARRAY_FORMAT_INDEX;
	index_array.clear();
}

// The corners (0,0,0), (1,0,0), (0,1,0) give (0,0,-1), or (0,0,1) when flipped. The length is
// taken out here, so that a large face weighs no more than a small one in a mean.
static Vector3 get_face_normal(const SurfaceTool::Vertex *p_corners, bool p_flip) {
	const Vector3 &a = p_corners[0].vertex, &b = p_corners[1].vertex, &c = p_corners[2].vertex;
	return (p_flip ? (c - a).cross(c - b) : (a - c).cross(a - b)).normalized();
}

// Vertices that are the same get the mean of their faces.
void SurfaceTool::_smooth_run(int p_from, int p_to, bool p_flip) {
	const int count = p_to - p_from;
	Vertex *vertices = vertex_array.ptr() + p_from;
	// The map knows just this run, so equal vertices of two groups keep separate normals.
	VertexMap map(vertices, count);
	LocalVector<int> same;
	LocalVector<Vector3> sums;
	same.resize(count);
	sums.resize(count);
	std::fill(sums.begin(), sums.end(), Vector3());
	for (int i = 0; i < count; i += 3) {
		const Vector3 normal = get_face_normal(vertices + i, p_flip);
		for (int j = i; j < i + 3; ++j) {
			same[j] = map.find_first(j);
			sums[same[j]] += normal;
		}
	}
	// A pass of its own, because the normal is among the bytes that the map compares: written
	// earlier, it would make equal vertices differ. Faces with (1,0,0) and (0,1,0) sum up to
	// (1,1,0), which becomes about (0.71,0.71,0).
	for (int i = 0; i < count; ++i) {
		vertices[i].normal = sums[same[i]].normalized();
	}
}

void SurfaceTool::generate_normals(bool p_flip) {
	FAIL_IF(primitive != Mesh::PRIMITIVE_TRIANGLES);
	const int count = int(index_array.empty() ? vertex_array.size() : index_array.size());
	// Whether the last triangle has its corners.
	const bool v[3] = { true, count % 3 != 1, count % 3 != 2 };
	FAIL_IF(!v[1]);
	FAIL_IF(!v[2]);
	const bool was_indexed = !index_array.empty();
	deindex();
	if (!index_array.empty()) {
		return;
	}

	// The groups go by the numbers of spread-out vertices. With 12 vertices and the groups 0: true
	// and 6: false, vertices 0 to 5 are smoothed together, then the faces at 6 and 9 become flat
	// one by one.
	for (int from = 0; from < count;) {
		const Map<int, bool>::Element *group = smooth_groups.find(from);
		const bool smooth = group && group->get();
		int to = from + 3;
		if (smooth) {
			while (to < count && !smooth_groups.has(to)) {
				to += 3;
			}
			_smooth_run(from, to, p_flip);
		} else {
			// Until a group begins.
			for (int i = from; i < to; i += 3) {
				const Vector3 normal = get_face_normal(&vertex_array[i], p_flip);
				for (int j = i; j < i + 3; ++j) {
					vertex_array[j].normal = normal;
				}
			}
		}
		from = to;
	}
	format |= Mesh::ARRAY_FORMAT_NORMAL;
	if (was_indexed) {
		index();
		smooth_groups.clear();
	}
}

// The tool's triangles, as the generator sees them. Corners without a vertex lie at the origin and keep nothing.
class ToolTriangles : public TangentSpaceInterface {
	LocalVector<SurfaceTool::Vertex> &vertices;
	const LocalVector<int> &indices;

	// Corner 1 of face 2 is number 7 in the list. Null for an index outside the vertices, which
	// callers have to handle.
	SurfaceTool::Vertex *_get_vertex(int p_face, int p_corner) const {
		const int corner = p_face * 3 + p_corner;
		const int vertex = indices.empty() ? corner : indices[corner];
		return vertex >= 0 && vertex < int(vertices.size()) ? &vertices[vertex] : nullptr;
	}
	void _get(float r_numbers[3], const Vector3 &p_vector) const {
		r_numbers[0] = p_vector.x;
		r_numbers[1] = p_vector.y;
		r_numbers[2] = p_vector.z;
	}

public:
	ToolTriangles(LocalVector<SurfaceTool::Vertex> &r_vertices, const LocalVector<int> &p_indices) :
			vertices(r_vertices), indices(p_indices) {}

	int get_num_faces() const override { return int(indices.empty() ? vertices.size() : indices.size()) / 3; }
	int get_num_vertices_of_face(int p_face) const override { return 3; }
	void get_position(float r_position[3], int p_face, int p_corner) const override {
		const SurfaceTool::Vertex *vertex = _get_vertex(p_face, p_corner);
		_get(r_position, vertex ? vertex->vertex : Vector3());
	}
	void get_normal(float r_normal[3], int p_face, int p_corner) const override {
		const SurfaceTool::Vertex *vertex = _get_vertex(p_face, p_corner);
		_get(r_normal, vertex ? vertex->normal : Vector3());
	}
	void get_tex_coord(float r_tex_coord[2], int p_face, int p_corner) const override {
		const SurfaceTool::Vertex *vertex = _get_vertex(p_face, p_corner);
		r_tex_coord[0] = vertex ? vertex->uv.x : 0;
		r_tex_coord[1] = vertex ? vertex->uv.y : 0;
	}
	// Pictures have their origin at the top, so that the bitangent points the other way.
	void set_tangent(const float p_tangent[3], const float p_bitangent[3], float, float, bool, int p_face, int p_corner) override {
		// Where corners share a vertex through the index, the one reported last stays.
		if (SurfaceTool::Vertex *vertex = _get_vertex(p_face, p_corner)) {
			vertex->tangent = Vector3(p_tangent[0], p_tangent[1], p_tangent[2]);
			vertex->binormal = Vector3(-p_bitangent[0], -p_bitangent[1], -p_bitangent[2]);
		}
	}
};

void SurfaceTool::generate_tangents() {
	FAIL_IF(!(format & Mesh::ARRAY_FORMAT_TEX_UV));
	FAIL_IF(!(format & Mesh::ARRAY_FORMAT_NORMAL));
	for (Vertex &vertex : vertex_array) {
		vertex.binormal = vertex.tangent = Vector3();
	}
	ToolTriangles triangles(vertex_array, index_array);
	// Without a whole triangle the generator isn't started. The format gains its flag just after a
	// success, but the old tangents are gone either way.
	const bool res = triangles.get_num_faces() > 0 && generate_tangent_space(triangles);
	FAIL_IF(!res);
	format |= Mesh::ARRAY_FORMAT_TANGENT;
}
