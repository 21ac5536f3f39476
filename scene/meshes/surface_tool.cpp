/*
 * Gathers vertices in a list of complete records and turns that list into the separate arrays a
 * mesh takes, or such arrays back into records. The add methods keep the current attributes and
 * mark them in the format; add_vertex() then copies them all into a new record. The create methods
 * and append_from() fill the same lists from surfaces that exist already. The format decides which
 * arrays commit_to_arrays() writes, and commit() hands these to a mesh. The add methods for vertex
 * data work only after begin(), which empties the tool first.
 */
#include "scene/meshes/surface_tool.h"

#include "core/object/class_db.h"

// How many bones a vertex has room for. The bone and weight arrays of a mesh hold this many
// entries for each vertex, used or not.
static constexpr int BONES = ArrayMesh::ARRAY_WEIGHTS_SIZE;

void SurfaceTool::begin(Mesh::PrimitiveType p_primitive) {
	// Must come first, because it also resets the two fields set next.
	clear();
	primitive = p_primitive;
	begun = true;
	first = true;
}

void SurfaceTool::clear() {
	begun = false;
	primitive = Mesh::PRIMITIVE_LINES;
	format = 0;
	// Emptied so that old weights cannot pair up with new bones in the size check of add_vertex().
	// The last color, normal, tangent and texture coordinates stay, but commit_to_arrays() leaves
	// them out while their flags are missing from the format.
	last_bones.clear();
	last_weights.clear();
	index_array.clear();
	vertex_array.clear();
	smooth_groups.clear();
	material = Ref<Material>();
}

void SurfaceTool::add_color(const Color &p_color) {
	FAIL_IF(!begun);
	// After the first vertex an attribute can change but not appear, since the vertices before it
	// would have no value of their own. Color, vertex, color works; vertex, color fails. The other
	// attributes follow the same rule.
	FAIL_IF(!first && !(format & Mesh::ARRAY_FORMAT_COLOR));
	format |= Mesh::ARRAY_FORMAT_COLOR;
	last_color = p_color;
}

void SurfaceTool::add_normal(const Vector3 &p_normal) {
	FAIL_IF(!begun);
	FAIL_IF(!first && !(format & Mesh::ARRAY_FORMAT_NORMAL));
	format |= Mesh::ARRAY_FORMAT_NORMAL;
	last_normal = p_normal;
}

void SurfaceTool::add_tangent(const Plane &p_tangent) {
	FAIL_IF(!begun);
	FAIL_IF(!first && !(format & Mesh::ARRAY_FORMAT_TANGENT));
	format |= Mesh::ARRAY_FORMAT_TANGENT;
	last_tangent = p_tangent;
}

void SurfaceTool::add_uv(const Vector2 &p_uv) {
	FAIL_IF(!begun);
	FAIL_IF(!first && !(format & Mesh::ARRAY_FORMAT_TEX_UV));
	format |= Mesh::ARRAY_FORMAT_TEX_UV;
	last_uv = p_uv;
}

void SurfaceTool::add_uv2(const Vector2 &p_uv2) {
	FAIL_IF(!begun);
	FAIL_IF(!first && !(format & Mesh::ARRAY_FORMAT_TEX_UV2));
	format |= Mesh::ARRAY_FORMAT_TEX_UV2;
	last_uv2 = p_uv2;
}

void SurfaceTool::add_bones(const Vector<int> &p_bones) {
	FAIL_IF(!begun);
	FAIL_IF(!first && !(format & Mesh::ARRAY_FORMAT_BONES));
	format |= Mesh::ARRAY_FORMAT_BONES;
	last_bones = p_bones;
}

void SurfaceTool::add_weights(const Vector<float> &p_weights) {
	FAIL_IF(!begun);
	FAIL_IF(!first && !(format & Mesh::ARRAY_FORMAT_WEIGHTS));
	format |= Mesh::ARRAY_FORMAT_WEIGHTS;
	last_weights = p_weights;
}

// The strongest, in falling order; together they weigh as much as all did.
static void take_strongest_bones(const Vector<int> &p_bones, const Vector<float> &p_weights, SurfaceTool::Vertex &r_vertex) {
	int count = 0;
	for (int i = 0; i < p_bones.size(); ++i) {
		int place = count;
		// Looks for the place from the weak end. Equal weights keep the order in which they came,
		// as only a greater one moves ahead.
		while (place > 0 && p_weights[i] > r_vertex.weights[place - 1]) {
			--place;
		}
		// All places are taken by weights at least as great.
		if (place == BONES) {
			continue;
		}
		count = MIN(count + 1, BONES);
		// Moves the weaker ones back by one, from the end so that none is overwritten before it is
		// copied. When all places were full, the weakest drops out.
		for (int j = count - 1; j > place; --j) {
			r_vertex.bones[j] = r_vertex.bones[j - 1];
			r_vertex.weights[j] = r_vertex.weights[j - 1];
		}
		r_vertex.bones[place] = p_bones[i];
		r_vertex.weights[place] = p_weights[i];
	}
	float total = 0;
	for (float weight : r_vertex.weights) {
		total += weight;
	}
	// The kept weights add up to 1 afterwards. Of 0.1, 0.4, 0.2, 0.3 and 0.5, with four places,
	// 0.1 is dropped; the rest total 1.4, so 0.5 becomes about 0.357. A total of 0 makes them all
	// 0 instead of dividing by it.
	for (float &weight : r_vertex.weights) {
		weight = total > 0 ? weight / total : 0;
	}
}

void SurfaceTool::add_vertex(const Vector3 &p_vertex) {
	FAIL_IF(!begun);
	Vertex vtx;
	vtx.vertex = p_vertex;
	vtx.color = last_color;
	vtx.normal = last_normal;
	vtx.uv = last_uv;
	vtx.uv2 = last_uv2;
	vtx.tangent = last_tangent.normal;
	// A normal of (0, 0, 1) and a tangent of (1, 0, 0) give (0, 1, 0), or (0, -1, 0) when d is -1.
	// The sign is not kept by itself: get_binormal_sign() finds it again from the three
	// directions.
	vtx.binormal = last_normal.cross(last_tangent.normal).normalized() * last_tangent.d;
	if (format & (Mesh::ARRAY_FORMAT_BONES | Mesh::ARRAY_FORMAT_WEIGHTS)) {
		// Bones without weights, or the reverse, end here too. The vertex is then not added, and
		// the format stays open if it would have been the first.
		FAIL_IF(last_weights.size() != last_bones.size());
		if (last_bones.size() > BONES) {
			take_strongest_bones(last_bones, last_weights, vtx);
		} else {
			// Places beyond the given bones keep the zeros of a new Vertex. These weights are not
			// scaled.
			std::copy(last_bones.begin(), last_bones.end(), vtx.bones);
			std::copy(last_weights.begin(), last_weights.end(), vtx.weights);
		}
	}
	vertex_array.push_back(vtx);
	first = false;
	format |= Mesh::ARRAY_FORMAT_VERTEX;
}

void SurfaceTool::add_triangle_fan(const Vector<Vector3> &p_vertices, const Vector<Vector2> &p_uvs, const Vector<Color> &p_colors,
		const Vector<Vector2> &p_uv2s, const Vector<Vector3> &p_normals, const Vector<Plane> &p_tangents) {
	FAIL_IF(!begun);
	FAIL_IF(primitive != Mesh::PRIMITIVE_TRIANGLES);
	FAIL_IF(p_vertices.size() < 3);
	// A point beyond the end of an optional array takes whatever was set last. With two colors for
	// four points, point 2 has color 1 in the first triangle, but color 0 in the second, where
	// point 0 comes just before it.
	const auto add_point = [&](int p_point) {
		if (p_colors.size() > p_point) {
			add_color(p_colors[p_point]);
		}
		if (p_uvs.size() > p_point) {
			add_uv(p_uvs[p_point]);
		}
		if (p_uv2s.size() > p_point) {
			add_uv2(p_uv2s[p_point]);
		}
		if (p_normals.size() > p_point) {
			add_normal(p_normals[p_point]);
		}
		if (p_tangents.size() > p_point) {
			add_tangent(p_tangents[p_point]);
		}
		add_vertex(p_vertices[p_point]);
	};
	// Five points make the triangles 0, 1, 2, then 0, 2, 3 and 0, 3, 4. Shared corners are added
	// again each time, nine vertices in all, and no indices are made.
	for (int i = 0; i < p_vertices.size() - 2; ++i) {
		add_point(0);
		add_point(i + 1);
		add_point(i + 2);
	}
}

void SurfaceTool::add_index(int p_index) {
	FAIL_IF(!begun);
	FAIL_IF(p_index < 0);
	format |= Mesh::ARRAY_FORMAT_INDEX;
	index_array.push_back(p_index);
}

void SurfaceTool::add_smooth_group(bool p_smooth) {
	FAIL_IF(!begun);
	// The key is the place where the next index or vertex will go: after six vertices without
	// indices it is 6. A second call at the same place replaces the first.
	smooth_groups[index_array.empty() ? int(vertex_array.size()) : int(index_array.size())] = p_smooth;
}

// Makes one array out of one attribute. The writer must fill exactly p_count elements for each
// vertex: three vertices with four tangent numbers each make 12. If there is no memory for them,
// the result is an empty Variant.
template <typename T, typename F>
static Variant collect(const LocalVector<SurfaceTool::Vertex> &p_vertices, int p_count, F p_write) {
	PoolVector<T> array;
	FAIL_IF_V(array.resize(int(p_vertices.size()) * p_count) != OK, Variant());
	T *elements = array.write().ptr();
	for (const SurfaceTool::Vertex &vertex : p_vertices) {
		p_write(vertex, elements);
		elements += p_count;
	}
	return array;
}

Array SurfaceTool::commit_to_arrays() const {
	Array a;
	// Slots whose flag is missing stay null. This is the layout that _fill_lists_from_arrays()
	// reads.
	a.resize(Mesh::ARRAY_MAX);
	if (format & Mesh::ARRAY_FORMAT_VERTEX) {
		a[Mesh::ARRAY_VERTEX] = collect<Vector3>(vertex_array, 1, [](const Vertex &p_from, Vector3 *r_to) { *r_to = p_from.vertex; });
	}
	if (format & Mesh::ARRAY_FORMAT_NORMAL) {
		a[Mesh::ARRAY_NORMAL] = collect<Vector3>(vertex_array, 1, [](const Vertex &p_from, Vector3 *r_to) { *r_to = p_from.normal; });
	}
	if (format & Mesh::ARRAY_FORMAT_TANGENT) {
		a[Mesh::ARRAY_TANGENT] = collect<real_t>(vertex_array, 4, [](const Vertex &p_from, real_t *r_to) {
			r_to[0] = p_from.tangent.x;
			r_to[1] = p_from.tangent.y;
			r_to[2] = p_from.tangent.z;
			r_to[3] = p_from.get_binormal_sign();
		});
	}
	if (format & Mesh::ARRAY_FORMAT_COLOR) {
		a[Mesh::ARRAY_COLOR] = collect<Color>(vertex_array, 1, [](const Vertex &p_from, Color *r_to) { *r_to = p_from.color; });
	}
	if (format & Mesh::ARRAY_FORMAT_TEX_UV) {
		a[Mesh::ARRAY_TEX_UV] = collect<Vector2>(vertex_array, 1, [](const Vertex &p_from, Vector2 *r_to) { *r_to = p_from.uv; });
	}
	if (format & Mesh::ARRAY_FORMAT_TEX_UV2) {
		a[Mesh::ARRAY_TEX_UV2] = collect<Vector2>(vertex_array, 1, [](const Vertex &p_from, Vector2 *r_to) { *r_to = p_from.uv2; });
	}
	if (format & Mesh::ARRAY_FORMAT_BONES) {
		a[Mesh::ARRAY_BONES] =
				collect<int>(vertex_array, BONES, [](const Vertex &p_from, int *r_to) { std::copy_n(p_from.bones, BONES, r_to); });
	}
	if (format & Mesh::ARRAY_FORMAT_WEIGHTS) {
		a[Mesh::ARRAY_WEIGHTS] =
				collect<real_t>(vertex_array, BONES, [](const Vertex &p_from, real_t *r_to) { std::copy_n(p_from.weights, BONES, r_to); });
	}
	if (format & Mesh::ARRAY_FORMAT_INDEX) {
		// The flag can be set while the list is empty. The other arrays are still returned then,
		// after a report.
		FAIL_IF_V(index_array.size() == 0, a);
		PoolVector<int> indices;
		indices.load(index_array.ptr(), int(index_array.size()));
		a[Mesh::ARRAY_INDEX] = indices;
	}
	return a;
}

Ref<ArrayMesh> SurfaceTool::commit(const Ref<ArrayMesh> &p_existing, uint32_t p_flags) {
	const Ref<ArrayMesh> mesh = p_existing.is_valid() ? p_existing : Ref<ArrayMesh>(memnew(ArrayMesh));
	if (vertex_array.empty()) {
		return mesh;
	}
	// The number of surfaces so far is the index the new one will get. If the count has not grown
	// afterwards, adding failed and there is nothing to give the material to.
	const int surface = mesh->get_surface_count();
	mesh->add_surface_from_arrays(primitive, commit_to_arrays(), Array(), p_flags);
	if (material.is_valid() && mesh->get_surface_count() > surface) {
		mesh->surface_set_material(surface, material);
	}
	return mesh;
}

// Appends to the lists. False, after a report, when an array is too short: nothing has changed then.
bool SurfaceTool::_fill_lists_from_arrays(
		const Array &p_arrays, LocalVector<Vertex> &r_vertices, LocalVector<int> &r_indices, uint32_t &r_format) {
	FAIL_IF_V(p_arrays.size() != Mesh::ARRAY_MAX, false);
	const PoolVector<Vector3> vertices = p_arrays[Mesh::ARRAY_VERTEX], normals = p_arrays[Mesh::ARRAY_NORMAL];
	const PoolVector<real_t> tangents = p_arrays[Mesh::ARRAY_TANGENT], weights = p_arrays[Mesh::ARRAY_WEIGHTS];
	const PoolVector<Color> colors = p_arrays[Mesh::ARRAY_COLOR];
	const PoolVector<Vector2> uvs = p_arrays[Mesh::ARRAY_TEX_UV], uv2s = p_arrays[Mesh::ARRAY_TEX_UV2];
	const PoolVector<int> bones = p_arrays[Mesh::ARRAY_BONES], indices = p_arrays[Mesh::ARRAY_INDEX];
	const int64_t count = vertices.size();
	// The format is not written here, so a caller that reads it must have set it beforehand.
	if (count == 0) {
		return true;
	}
	uint32_t format = Mesh::ARRAY_FORMAT_VERTEX;
	const struct {
		int size;
		int64_t needed;
		uint32_t flag;
	} others[] = {
		{ normals.size(), count, Mesh::ARRAY_FORMAT_NORMAL },
		{ tangents.size(), count * 4, Mesh::ARRAY_FORMAT_TANGENT },
		{ colors.size(), count, Mesh::ARRAY_FORMAT_COLOR },
		{ uvs.size(), count, Mesh::ARRAY_FORMAT_TEX_UV },
		{ uv2s.size(), count, Mesh::ARRAY_FORMAT_TEX_UV2 },
		{ bones.size(), count * BONES, Mesh::ARRAY_FORMAT_BONES },
		{ weights.size(), count * BONES, Mesh::ARRAY_FORMAT_WEIGHTS },
	};
	// An empty array means that the attribute is absent, and a longer one than needed is accepted.
	// Ten vertices need 40 tangent numbers: 0 or 40 will do, 39 will not. All sizes are checked
	// before anything is appended, so a failure leaves the lists alone.
	for (const auto &other : others) {
		FAIL_IF_V(other.size > 0 && other.size < other.needed, false, "There is not something of everything for each vertex.");
		format |= other.size > 0 ? other.flag : 0;
	}

	const auto vertex = vertices.read(), normal = normals.read();
	const auto tangent = tangents.read(), weight = weights.read();
	const auto color = colors.read();
	const auto uv = uvs.read(), uv2 = uv2s.read();
	const auto bone = bones.read();
	r_vertices.reserve(r_vertices.size() + count);
	for (int i = 0; i < count; ++i) {
		Vertex v;
		v.vertex = vertex[i];
		if (format & Mesh::ARRAY_FORMAT_NORMAL) {
			v.normal = normal[i];
		}
		if (format & Mesh::ARRAY_FORMAT_TANGENT) {
			const real_t *t = tangent.ptr() + size_t(i) * 4;
			v.tangent = Vector3(t[0], t[1], t[2]);
			// Needs the normal, which is why that is read first.
			v.binormal = v.normal.cross(v.tangent).normalized() * t[3];
		}
		if (format & Mesh::ARRAY_FORMAT_COLOR) {
			v.color = color[i];
		}
		if (format & Mesh::ARRAY_FORMAT_TEX_UV) {
			v.uv = uv[i];
		}
		if (format & Mesh::ARRAY_FORMAT_TEX_UV2) {
			v.uv2 = uv2[i];
		}
		if (format & Mesh::ARRAY_FORMAT_BONES) {
			std::copy_n(bone.ptr() + size_t(i) * BONES, BONES, v.bones);
		}
		if (format & Mesh::ARRAY_FORMAT_WEIGHTS) {
			std::copy_n(weight.ptr() + size_t(i) * BONES, BONES, v.weights);
		}
		r_vertices.push_back(v);
	}
	if (!indices.empty()) {
		format |= Mesh::ARRAY_FORMAT_INDEX;
		// Copied as they are, counting from the first vertex of these arrays. A caller that
		// already has vertices must shift them, as append_from() does.
		for (int index : indices.read()) {
			r_indices.push_back(index);
		}
	}
	r_format = format;
	return true;
}

LocalVector<SurfaceTool::Vertex> SurfaceTool::vertices_from_arrays(const Array &p_arrays) {
	LocalVector<Vertex> vertices;
	LocalVector<int> indices;
	uint32_t unused_format;
	// The indices are dropped, so the result has each stored vertex once, not one for each
	// triangle corner. If the arrays are refused, it is empty.
	_fill_lists_from_arrays(p_arrays, vertices, indices, unused_format);
	return vertices;
}

void SurfaceTool::_create_list(const Ref<Mesh> &p_existing, int p_surface, LocalVector<Vertex> &r_vertices, LocalVector<int> &r_indices,
		uint32_t &r_format) const {
	const Array arr = p_existing->surface_get_arrays(p_surface);
	FAIL_IF(arr.size() != VisualServer::ARRAY_MAX);
	_fill_lists_from_arrays(arr, r_vertices, r_indices, r_format);
}

void SurfaceTool::create_from(const Ref<Mesh> &p_existing, int p_surface) {
	FAIL_IF(p_existing.is_null());
	// Also ends any begun surface. Calling begin() now would throw away what is loaded here,
	// whereas append_from() can add to it without that.
	clear();
	primitive = p_existing->surface_get_primitive_type(p_surface);
	_create_list(p_existing, p_surface, vertex_array, index_array, format);
	material = p_existing->surface_get_material(p_surface);
}

void SurfaceTool::create_from_blend_shape(const Ref<Mesh> &p_existing, int p_surface, const String &p_blend_shape) {
	FAIL_IF(p_existing.is_null());
	clear();
	primitive = p_existing->surface_get_primitive_type(p_surface);
	const Array arr = p_existing->surface_get_blend_shape_arrays(p_surface);
	int shape_idx = -1;
	for (int i = 0; i < p_existing->get_blend_shape_count() && shape_idx == -1; ++i) {
		if (String(p_existing->get_blend_shape_name(i)) == p_blend_shape) {
			shape_idx = i;
		}
	}
	// The tool has been cleared by now, so an unknown name leaves it without vertices. Of several
	// shapes with the same name, the first is taken.
	FAIL_IF(shape_idx == -1);
	FAIL_IF(shape_idx >= arr.size());
	const Array mesh = arr[shape_idx];
	FAIL_IF(mesh.size() != VisualServer::ARRAY_MAX);
	_fill_lists_from_arrays(mesh, vertex_array, index_array, format);
}

void SurfaceTool::create_from_arrays(const Array &p_arrays) {
	clear();
	// The arrays do not say what they are made of, so they are taken as triangles.
	primitive = Mesh::PRIMITIVE_TRIANGLES;
	_fill_lists_from_arrays(p_arrays, vertex_array, index_array, format);
}

// Where some vertices are reached by indices, the others must be too.
void SurfaceTool::_add_missing_indices() {
	format |= Mesh::ARRAY_FORMAT_INDEX;
	// Numbers every vertex, so the index list must be empty before and the vertices to be appended
	// must not be there yet.
	for (int i = 0; i < int(vertex_array.size()); ++i) {
		index_array.push_back(i);
	}
}

// Turned, but as long as it was.
static Vector3 turn(const Basis &p_basis, const Vector3 &p_direction) {
	const Vector3 turned = p_basis.xform(p_direction);
	const real_t length = turned.length();
	// A basis that scales by 3 turns (0, 0, 1) into (0, 0, 3), which is brought back to (0, 0, 1).
	// A direction that the basis flattens to nothing stays zero.
	return length > 0 ? turned * (p_direction.length() / length) : turned;
}

void SurfaceTool::append_from(const Ref<Mesh> &p_existing, int p_surface, const Transform &p_transform) {
	FAIL_IF(p_existing.is_null());
	// An empty tool takes over the primitive of the source. Otherwise it keeps its own.
	if (vertex_array.empty()) {
		primitive = p_existing->surface_get_primitive_type(p_surface);
		format = 0;
	}
	LocalVector<Vertex> nvertices;
	LocalVector<int> nindices;
	uint32_t nformat = 0;
	_create_list(p_existing, p_surface, nvertices, nindices, nformat);
	if (nvertices.empty()) {
		return;
	}
	// A negative determinant mirrors the surface, which reverses the order of the corners as seen
	// from the front. Swapping the last two restores it: 0, 1, 2 becomes 0, 2, 1.
	if (p_transform.basis.determinant() < 0 && p_existing->surface_get_primitive_type(p_surface) == Mesh::PRIMITIVE_TRIANGLES) {
		// Or their front would be behind.
		const auto turn_triangles_round = [](auto &r_corners) {
			for (uint32_t i = 2; i < r_corners.size(); i += 3) {
				std::swap(r_corners[i - 1], r_corners[i]);
			}
		};
		// With indices only these are swapped, because moving the vertices would change what the
		// indices point to.
		if (nindices.empty()) {
			turn_triangles_round(nvertices);
		} else {
			turn_triangles_round(nindices);
		}
	}
	// Has to happen before the new vertices come in. If three vertices without indices meet a
	// source with indices 0, 1, 2, 0, 2, 3, the list becomes 0, 1, 2, 3, 4, 5, 3, 5, 6.
	if (index_array.empty() && !nindices.empty()) {
		_add_missing_indices();
	}
	// Attributes of either side are written for all vertices. Those that came without one give the
	// value their Vertex holds.
	format |= nformat;
	const int vfrom = int(vertex_array.size());
	vertex_array.reserve(vertex_array.size() + nvertices.size());
	for (Vertex &vertex : nvertices) {
		vertex.vertex = p_transform.xform(vertex.vertex);
		if (nformat & Mesh::ARRAY_FORMAT_NORMAL) {
			vertex.normal = turn(p_transform.basis, vertex.normal);
		}
		if (nformat & Mesh::ARRAY_FORMAT_TANGENT) {
			vertex.tangent = turn(p_transform.basis, vertex.tangent);
			// Turned by itself rather than computed anew, so that mirroring shows in the sign:
			// scaling x by -1 turns a tangent of (1, 0, 0) round but not a binormal of (0, 1, 0),
			// and the sign goes from 1 to -1.
			vertex.binormal = turn(p_transform.basis, vertex.binormal);
		}
		vertex_array.push_back(vertex);
	}
	// The opposite case: the tool has indices and the source has none, so the source's vertices
	// are numbered in order before the shift.
	if (nindices.empty() && !index_array.empty()) {
		for (int i = 0; i < int(nvertices.size()); ++i) {
			nindices.push_back(i);
		}
	}
	for (int index : nindices) {
		index_array.push_back(index + vfrom);
	}
	// Only a warning, as the indices are already in the list.
	if (index_array.size() % 3) {
		PRINT_WARNING("SurfaceTool: Index array not a multiple of 3.");
	}
}

void SurfaceTool::_bind_methods() {
	ClassDB::bind_method({ "begin", "primitive" }, &SurfaceTool::begin);
	ClassDB::bind_method({ "add_vertex", "vertex" }, &SurfaceTool::add_vertex);
	ClassDB::bind_method({ "add_color", "color" }, &SurfaceTool::add_color);
	ClassDB::bind_method({ "add_normal", "normal" }, &SurfaceTool::add_normal);
	ClassDB::bind_method({ "add_tangent", "tangent" }, &SurfaceTool::add_tangent);
	ClassDB::bind_method({ "add_uv", "uv" }, &SurfaceTool::add_uv);
	ClassDB::bind_method({ "add_uv2", "uv2" }, &SurfaceTool::add_uv2);
	ClassDB::bind_method({ "add_bones", "bones" }, &SurfaceTool::add_bones);
	ClassDB::bind_method({ "add_weights", "weights" }, &SurfaceTool::add_weights);
	ClassDB::bind_method({ "add_smooth_group", "smooth" }, &SurfaceTool::add_smooth_group);
	// The values after the method are the defaults of the last parameters, here all but the
	// vertices. They repeat those in the class declaration and have to change together with them.
	ClassDB::bind_method({ "add_triangle_fan", "vertices", "uvs", "colors", "uv2s", "normals", "tangents" }, &SurfaceTool::add_triangle_fan,
			Vector<Vector2>(), Vector<Color>(), Vector<Vector2>(), Vector<Vector3>(), Vector<Plane>());
	ClassDB::bind_method({ "add_index", "index" }, &SurfaceTool::add_index);
	ClassDB::bind_method({ "index" }, &SurfaceTool::index);
	ClassDB::bind_method({ "deindex" }, &SurfaceTool::deindex);
	ClassDB::bind_method({ "generate_normals", "flip" }, &SurfaceTool::generate_normals, false);
	ClassDB::bind_method({ "generate_tangents" }, &SurfaceTool::generate_tangents);
	ClassDB::bind_method({ "set_material", "material" }, &SurfaceTool::set_material);
	ClassDB::bind_method({ "clear" }, &SurfaceTool::clear);
	ClassDB::bind_method({ "create_from", "existing", "surface" }, &SurfaceTool::create_from);
	ClassDB::bind_method({ "create_from_blend_shape", "existing", "surface", "blend_shape" }, &SurfaceTool::create_from_blend_shape);
	ClassDB::bind_method({ "append_from", "existing", "surface", "transform" }, &SurfaceTool::append_from);
	// The empty Variant stands for no mesh, for which commit() makes a new one.
	ClassDB::bind_method({ "commit", "existing", "flags" }, &SurfaceTool::commit, Variant(), Mesh::ARRAY_COMPRESS_DEFAULT);
	ClassDB::bind_method({ "commit_to_arrays" }, &SurfaceTool::commit_to_arrays);
}
