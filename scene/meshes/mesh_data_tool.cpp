/*
 * Takes a list of triangles apart into vertices, edges and faces that refer to each other by
 * number, and puts it together again as a new surface. create_from_surface fills the three lists
 * and is the only place where the connections are made; the setters change what the vertices
 * carry, never which of them belong together. The format is shared by all: it starts with the bits
 * of the source, each setter of an array adds its own, and commit_to_surface builds the arrays
 * whose bits are set. Numbers handed out by the getters hold until the next clear or successful
 * create_from_surface.
 */
#include "scene/meshes/mesh_data_tool.h"

#include "core/containers/hash_map.h"
#include "core/containers/local_vector.h"
#include "core/object/class_db.h"

// Bone numbers, and likewise weights, that each vertex takes up in the flat arrays.
static constexpr int BONES = ArrayMesh::ARRAY_WEIGHTS_SIZE;

// The format goes too: a commit after this writes no array of vertices until they exist again. All
// meta values are lost with their elements.
void MeshDataTool::clear() {
	vertices.clear();
	edges.clear();
	faces.clear();
	material = Ref<Material>();
	format = 0;
}

// Collects the corners of all triangles first, checks them, and only then replaces the contents:
// vertices are copied one to one, edges are found while going through the triangles. Vertices are
// told apart by number, not by position. On a mesh whose sides have vertices of their own,
// triangles of two sides therefore share no edge, even where they touch.
Error MeshDataTool::create_from_surface(const Ref<ArrayMesh> &p_mesh, int p_surface) {
	FAIL_IF_V(p_mesh.is_null(), ERR_INVALID_PARAMETER);
	// Strips and fans are refused, since below every three corners are a triangle of their own.
	FAIL_IF_V(p_mesh->surface_get_primitive_type(p_surface) != Mesh::PRIMITIVE_TRIANGLES, ERR_INVALID_PARAMETER);
	const Array arrays = p_mesh->surface_get_arrays(p_surface);
	FAIL_IF_V(arrays.empty(), ERR_INVALID_PARAMETER);
	const PoolVector<Vector3> positions = arrays[Mesh::ARRAY_VERTEX];
	const int vcount = positions.size();
	FAIL_IF_V(vcount == 0, ERR_INVALID_PARAMETER);

	// The vertex number of each corner. Without indices the vertices are taken in order, 0, 1, 2
	// and so on, so that the rest needs to know only one case.
	LocalVector<int> r;
	if (arrays[Mesh::ARRAY_INDEX].get_type() != Variant::NIL) {
		const PoolVector<int> indices = arrays[Mesh::ARRAY_INDEX];
		for (int index : indices.read()) {
			r.push_back(index);
		}
	} else {
		for (int i = 0; i < vcount; ++i) {
			r.push_back(i);
		}
	}
	const int icount = int(r.size());
	FAIL_IF_V(icount == 0, ERR_INVALID_PARAMETER);
	// Seven corners would leave one over after two triangles, and the loop over the triangles
	// would read past the end.
	FAIL_IF_V(icount % 3, ERR_INVALID_PARAMETER);
	// The numbers are later used on a bare pointer and packed into keys, both without a check, so
	// each must lie between 0 and vcount - 1.
	for (int i = 0; i < icount; ++i) {
		FAIL_INDEX_V(r[i], vcount, ERR_INVALID_PARAMETER);
	}

	// Up to here only local data was touched, so a surface refused by the checks above leaves the
	// old contents alone. The lists must be empty now, because edges and faces are appended and
	// numbered by their size.
	clear();
	format = p_mesh->surface_get_format(p_surface);
	material = p_mesh->surface_get_material(p_surface);

	// Arrays that the surface lacks count as empty; the size tests in the loop then leave the
	// fields at their defaults.
	const PoolVector<Vector3> normals = arrays[Mesh::ARRAY_NORMAL];
	const PoolVector<real_t> tangents = arrays[Mesh::ARRAY_TANGENT], weights = arrays[Mesh::ARRAY_WEIGHTS];
	const PoolVector<Vector2> uvs = arrays[Mesh::ARRAY_TEX_UV], uv2s = arrays[Mesh::ARRAY_TEX_UV2];
	const PoolVector<Color> colors = arrays[Mesh::ARRAY_COLOR];
	const PoolVector<int> bones = arrays[Mesh::ARRAY_BONES];
	const auto position = positions.read(), normal = normals.read();
	const auto tangent = tangents.read(), weight = weights.read();
	const auto uv = uvs.read(), uv2 = uv2s.read();
	const auto color = colors.read();
	const auto bone = bones.read();
	FAIL_IF_V(vertices.resize(vcount) != OK, ERR_OUT_OF_MEMORY);
	// Used until the end of the method, which works only because the vertices are not resized
	// again.
	Vertex *w = vertices.ptrw();
	for (int i = 0; i < vcount; ++i) {
		Vertex &v = w[i];
		v.vertex = position[i];
		if (i < normals.size()) {
			v.normal = normal[i];
		}
		// Four numbers each: vertex 2 reads 8 to 11. With only 11 numbers there are 11 / 4 = 2
		// whole tangents, and vertex 2 is left out.
		if (i < tangents.size() / 4) {
			v.tangent = Plane(tangent[i * 4], tangent[i * 4 + 1], tangent[i * 4 + 2], tangent[i * 4 + 3]);
		}
		if (i < uvs.size()) {
			v.uv = uv[i];
		}
		if (i < uv2s.size()) {
			v.uv2 = uv2[i];
		}
		if (i < colors.size()) {
			v.color = color[i];
		}
		// Vertex 1 reads from BONES up to 2 * BONES - 1. The second condition doesn't depend on j,
		// so a vertex gets a full set or an empty list.
		for (int j = i * BONES; j < (i + 1) * BONES && i < weights.size() / BONES; ++j) {
			v.weights.push_back(weight[j]);
		}
		for (int j = i * BONES; j < (i + 1) * BONES && i < bones.size() / BONES; ++j) {
			v.bones.push_back(bone[j]);
		}
	}

	// By both vertices, the lower one in the upper half.
	HashMap<int64_t, int> edge_indices;
	// With the triangles 0 1 2 and 2 1 3, the first makes the edges 0 (0-1), 1 (1-2) and 2 (0-2).
	// The second finds edge 1 again and adds 3 (1-3) and 4 (2-3). Edge 1 then lists the faces 0
	// and 1, and so do the vertices 1 and 2.
	for (int i = 0; i < icount; i += 3) {
		Face face;
		// The number the face will have once it is appended below; edges and vertices note it
		// beforehand.
		const int fidx = faces.size();
		for (int j = 0; j < 3; ++j) {
			// The remainder closes the triangle: after corner 2 comes corner 0.
			const int from = r[i + j], to = r[i + (j + 1) % 3];
			// Neighbours often run along their common edge in opposite directions; sorting gives
			// 5-2 and 2-5 the same key, 2 in the upper half and 5 in the lower. A negative number
			// would spill into the upper half, but the check above has ruled that out.
			const int64_t key = int64_t(MIN(from, to)) << 32 | MAX(from, to);
			face.vertex[j] = from;
			if (const int *known = edge_indices.getptr(key)) {
				face.edges[j] = *known;
			} else {
				Edge edge;
				edge.vertex[0] = MIN(from, to);
				edge.vertex[1] = MAX(from, to);
				// The size before appending is the number of the new edge, so this has to come
				// before the push_back.
				face.edges[j] = edge_indices[key] = edges.size();
				edges.push_back(edge);
				// Only for a new edge, so that triangles sharing it don't enter it again in the
				// lists of its ends.
				w[from].edges.push_back(face.edges[j]);
				w[to].edges.push_back(face.edges[j]);
			}
			// For known edges too: this is how an edge learns of all the triangles along it, one
			// at an open border and two between neighbours.
			edges.write[face.edges[j]].faces.push_back(fidx);
			w[from].faces.push_back(fidx);
		}
		faces.push_back(face);
	}
	return OK;
}

// Leaves the tool as it is, so it can be called again, for other meshes too. Existing surfaces of
// the mesh are not replaced; the result is added behind them.
Error MeshDataTool::commit_to_surface(const Ref<ArrayMesh> &p_mesh) {
	FAIL_IF_V(p_mesh.is_null(), ERR_INVALID_PARAMETER);
	const int count = vertices.size();
	Array arrays;
	arrays.resize(Mesh::ARRAY_MAX);
	// An array of what each vertex has, when the surface has it.
	const auto add = [&]<typename T>(int p_array, int p_per_vertex, T, auto p_get) {
		// T comes from the type of the third argument, whose value is not used.
		PoolVector<T> array;
		// The bit of an array is 1 shifted by its place. Positions are written whatever the format
		// says. An array that is skipped stays nil.
		if (!((format | Mesh::ARRAY_FORMAT_VERTEX) & 1 << p_array) || count == 0 || array.resize(count * p_per_vertex) != OK) {
			return;
		}
		// Filled vertex by vertex: with four numbers each, those of vertex 2 land at 8 to 11, just
		// where create_from_surface reads them.
		T *element = array.write().ptr();
		for (const Vertex &vertex : vertices) {
			for (int i = 0; i < p_per_vertex; ++i) {
				*element++ = p_get(vertex, i);
			}
		}
		arrays[p_array] = array;
	};
	add(Mesh::ARRAY_VERTEX, 1, Vector3(), [](const Vertex &p_vertex, int) { return p_vertex.vertex; });
	add(Mesh::ARRAY_NORMAL, 1, Vector3(), [](const Vertex &p_vertex, int) { return p_vertex.normal; });
	// The reverse of reading: x, y and z from the normal of the plane, then d as the fourth
	// number.
	add(Mesh::ARRAY_TANGENT, 4, real_t(),
			[](const Vertex &p_vertex, int i) { return i == 3 ? p_vertex.tangent.d : p_vertex.tangent.normal[i]; });
	add(Mesh::ARRAY_COLOR, 1, Color(), [](const Vertex &p_vertex, int) { return p_vertex.color; });
	add(Mesh::ARRAY_TEX_UV, 1, Vector2(), [](const Vertex &p_vertex, int) { return p_vertex.uv; });
	add(Mesh::ARRAY_TEX_UV2, 1, Vector2(), [](const Vertex &p_vertex, int) { return p_vertex.uv2; });
	// The setters take lists of any length. Short ones are filled up with 0 here, and what goes
	// beyond BONES is dropped, so every vertex takes up the same room.
	add(Mesh::ARRAY_BONES, BONES, int(), [](const Vertex &p_vertex, int i) { return i < p_vertex.bones.size() ? p_vertex.bones[i] : 0; });
	add(Mesh::ARRAY_WEIGHTS, BONES, real_t(),
			[](const Vertex &p_vertex, int i) { return i < p_vertex.weights.size() ? p_vertex.weights[i] : 0; });

	// Written whatever the format says, so a surface that came without indices goes back with
	// them: 0, 1, 2 and so on.
	PoolVector<int> indices;
	FAIL_IF_V(indices.resize(faces.size() * 3) != OK, ERR_OUT_OF_MEMORY);
	int *index = indices.write().ptr();
	for (const Face &face : faces) {
		// copy_n returns the place behind the last number written, which moves on by three with
		// each face.
		index = std::copy_n(face.vertex, 3, index);
	}
	arrays[Mesh::ARRAY_INDEX] = indices;

	// The count before adding is the number the new surface will get.
	const int surface = p_mesh->get_surface_count();
	// The format has only chosen the arrays; its flags for packing are not passed on.
	p_mesh->add_surface_from_arrays(Mesh::PRIMITIVE_TRIANGLES, arrays);
	// If no surface was added, there is none of that number to take the material.
	if (p_mesh->get_surface_count() > surface) {
		p_mesh->surface_set_material(surface, material);
	}
	return OK;
}

// A number out of range gives a default value, which looks no different from a vertex that holds
// one.
#define VERTEX_GETTER(m_type, m_getter, m_field)                                                                                           \
	m_type MeshDataTool::m_getter(int p_idx) const {                                                                                       \
		FAIL_INDEX_V(p_idx, vertices.size(), m_type());                                                                                    \
		return vertices[p_idx].m_field;                                                                                                    \
	}
// The format belongs to the whole surface: setting the UV of a single vertex makes the commit
// write UVs for all, with the default for those never set.
#define VERTEX_ACCESSORS(m_type, m_argument, m_setter, m_getter, m_field, m_format)                                                        \
	void MeshDataTool::m_setter(int p_idx, m_argument p_value) {                                                                           \
		FAIL_INDEX(p_idx, vertices.size());                                                                                                \
		vertices.write[p_idx].m_field = p_value;                                                                                           \
		format |= m_format;                                                                                                                \
	}                                                                                                                                      \
	VERTEX_GETTER(m_type, m_getter, m_field)

// The 0 stands for no bit: positions are written anyway, and meta is never written. Edges and
// faces of a vertex get only a getter, as changing one list alone would contradict the others.
VERTEX_ACCESSORS(Vector3, const Vector3 &, set_vertex, get_vertex, vertex, 0)
VERTEX_ACCESSORS(Vector3, const Vector3 &, set_vertex_normal, get_vertex_normal, normal, Mesh::ARRAY_FORMAT_NORMAL)
VERTEX_ACCESSORS(Plane, const Plane &, set_vertex_tangent, get_vertex_tangent, tangent, Mesh::ARRAY_FORMAT_TANGENT)
VERTEX_ACCESSORS(Vector2, const Vector2 &, set_vertex_uv, get_vertex_uv, uv, Mesh::ARRAY_FORMAT_TEX_UV)
VERTEX_ACCESSORS(Vector2, const Vector2 &, set_vertex_uv2, get_vertex_uv2, uv2, Mesh::ARRAY_FORMAT_TEX_UV2)
VERTEX_ACCESSORS(Color, const Color &, set_vertex_color, get_vertex_color, color, Mesh::ARRAY_FORMAT_COLOR)
VERTEX_ACCESSORS(Vector<int>, const Vector<int> &, set_vertex_bones, get_vertex_bones, bones, Mesh::ARRAY_FORMAT_BONES)
VERTEX_ACCESSORS(Vector<float>, const Vector<float> &, set_vertex_weights, get_vertex_weights, weights, Mesh::ARRAY_FORMAT_WEIGHTS)
VERTEX_ACCESSORS(Variant, const Variant &, set_vertex_meta, get_vertex_meta, meta, 0)
VERTEX_GETTER(Vector<int>, get_vertex_edges, edges)
VERTEX_GETTER(Vector<int>, get_vertex_faces, faces)

int MeshDataTool::get_edge_vertex(int p_edge, int p_vertex) const {
	// -1 and not 0, because 0 is a valid vertex.
	FAIL_INDEX_V(p_edge, edges.size(), -1);
	FAIL_INDEX_V(p_vertex, 2, -1);
	return edges[p_edge].vertex[p_vertex];
}

// Follows from the vertex numbers at creation; moving vertices doesn't change it.
Vector<int> MeshDataTool::get_edge_faces(int p_edge) const {
	FAIL_INDEX_V(p_edge, edges.size(), Vector<int>());
	return edges[p_edge].faces;
}

void MeshDataTool::set_edge_meta(int p_idx, const Variant &p_meta) {
	FAIL_INDEX(p_idx, edges.size());
	edges.write[p_idx].meta = p_meta;
}

Variant MeshDataTool::get_edge_meta(int p_idx) const {
	FAIL_INDEX_V(p_idx, edges.size(), Variant());
	return edges[p_idx].meta;
}

// In the order in which the commit writes the corners.
int MeshDataTool::get_face_vertex(int p_face, int p_vertex) const {
	FAIL_INDEX_V(p_face, faces.size(), -1);
	FAIL_INDEX_V(p_vertex, 3, -1);
	return faces[p_face].vertex[p_vertex];
}

// Edges keep their ends sorted, so the direction has to come from get_face_vertex. Face 2 1 3 goes
// from 2 to 1 along its edge 0, but get_edge_vertex names 1 first.
int MeshDataTool::get_face_edge(int p_face, int p_vertex) const {
	FAIL_INDEX_V(p_face, faces.size(), -1);
	FAIL_INDEX_V(p_vertex, 3, -1);
	return faces[p_face].edges[p_vertex];
}

void MeshDataTool::set_face_meta(int p_face, const Variant &p_meta) {
	FAIL_INDEX(p_face, faces.size());
	faces.write[p_face].meta = p_meta;
}

Variant MeshDataTool::get_face_meta(int p_face) const {
	FAIL_INDEX_V(p_face, faces.size(), Variant());
	return faces[p_face].meta;
}

// Worked out from the present positions with each call, so it follows set_vertex at once and
// ignores the normals stored in the vertices. The order of the corners decides which way it
// points.
Vector3 MeshDataTool::get_face_normal(int p_face) const {
	FAIL_INDEX_V(p_face, faces.size(), Vector3());
	const int *corners = faces[p_face].vertex;
	return Plane(vertices[corners[0]].vertex, vertices[corners[1]].vertex, vertices[corners[2]].vertex).normal;
}

// Scripts reach the tool through these names. Indices from them arrive unchecked, and the methods
// themselves test the range.
void MeshDataTool::_bind_methods() {
	ClassDB::bind_method({ "clear" }, &MeshDataTool::clear);
	ClassDB::bind_method({ "create_from_surface", "mesh", "surface" }, &MeshDataTool::create_from_surface);
	ClassDB::bind_method({ "commit_to_surface", "mesh" }, &MeshDataTool::commit_to_surface);
	// Includes the bits added by setters, so it can differ from the format of the source.
	ClassDB::bind_method({ "get_format" }, &MeshDataTool::get_format);
	ClassDB::bind_method({ "get_vertex_count" }, &MeshDataTool::get_vertex_count);
	ClassDB::bind_method({ "get_edge_count" }, &MeshDataTool::get_edge_count);
	ClassDB::bind_method({ "get_face_count" }, &MeshDataTool::get_face_count);
	ClassDB::bind_method({ "set_vertex", "idx", "vertex" }, &MeshDataTool::set_vertex);
	ClassDB::bind_method({ "get_vertex", "idx" }, &MeshDataTool::get_vertex);
	ClassDB::bind_method({ "set_vertex_normal", "idx", "normal" }, &MeshDataTool::set_vertex_normal);
	ClassDB::bind_method({ "get_vertex_normal", "idx" }, &MeshDataTool::get_vertex_normal);
	ClassDB::bind_method({ "set_vertex_tangent", "idx", "tangent" }, &MeshDataTool::set_vertex_tangent);
	ClassDB::bind_method({ "get_vertex_tangent", "idx" }, &MeshDataTool::get_vertex_tangent);
	ClassDB::bind_method({ "set_vertex_uv", "idx", "uv" }, &MeshDataTool::set_vertex_uv);
	ClassDB::bind_method({ "get_vertex_uv", "idx" }, &MeshDataTool::get_vertex_uv);
	ClassDB::bind_method({ "set_vertex_uv2", "idx", "uv2" }, &MeshDataTool::set_vertex_uv2);
	ClassDB::bind_method({ "get_vertex_uv2", "idx" }, &MeshDataTool::get_vertex_uv2);
	ClassDB::bind_method({ "set_vertex_color", "idx", "color" }, &MeshDataTool::set_vertex_color);
	ClassDB::bind_method({ "get_vertex_color", "idx" }, &MeshDataTool::get_vertex_color);
	ClassDB::bind_method({ "set_vertex_bones", "idx", "bones" }, &MeshDataTool::set_vertex_bones);
	ClassDB::bind_method({ "get_vertex_bones", "idx" }, &MeshDataTool::get_vertex_bones);
	ClassDB::bind_method({ "set_vertex_weights", "idx", "weights" }, &MeshDataTool::set_vertex_weights);
	ClassDB::bind_method({ "get_vertex_weights", "idx" }, &MeshDataTool::get_vertex_weights);
	ClassDB::bind_method({ "set_vertex_meta", "idx", "meta" }, &MeshDataTool::set_vertex_meta);
	ClassDB::bind_method({ "get_vertex_meta", "idx" }, &MeshDataTool::get_vertex_meta);
	ClassDB::bind_method({ "get_vertex_edges", "idx" }, &MeshDataTool::get_vertex_edges);
	ClassDB::bind_method({ "get_vertex_faces", "idx" }, &MeshDataTool::get_vertex_faces);
	ClassDB::bind_method({ "get_edge_vertex", "idx", "vertex" }, &MeshDataTool::get_edge_vertex);
	ClassDB::bind_method({ "get_edge_faces", "idx" }, &MeshDataTool::get_edge_faces);
	ClassDB::bind_method({ "set_edge_meta", "idx", "meta" }, &MeshDataTool::set_edge_meta);
	ClassDB::bind_method({ "get_edge_meta", "idx" }, &MeshDataTool::get_edge_meta);
	ClassDB::bind_method({ "get_face_vertex", "idx", "vertex" }, &MeshDataTool::get_face_vertex);
	// The second argument counts within the face, 0 to 2; the result is a number for the edge
	// methods above.
	ClassDB::bind_method({ "get_face_edge", "idx", "edge" }, &MeshDataTool::get_face_edge);
	ClassDB::bind_method({ "set_face_meta", "idx", "meta" }, &MeshDataTool::set_face_meta);
	ClassDB::bind_method({ "get_face_meta", "idx" }, &MeshDataTool::get_face_meta);
	ClassDB::bind_method({ "get_face_normal", "idx" }, &MeshDataTool::get_face_normal);
	// Replaces the material read from the surface, and reaches a mesh only with the next commit.
	ClassDB::bind_method({ "set_material", "material" }, &MeshDataTool::set_material);
	ClassDB::bind_method({ "get_material" }, &MeshDataTool::get_material);
}
