// Meshes: decoded into arrays first, which needs no server, and made of these later.
#include "core/text/print_string.h"
#include "scene/gltf/custom_editor_scene_importer_gltf.h"
#include "scene/materials/spatial_material.h"
#include "scene/meshes/surface_tool.h"

#include <numeric>

// Only this array changes: the vertices stay as many as they are.
static void generate_tangents(Array &r_arrays) {
	const Ref<SurfaceTool> tool(memnew(SurfaceTool));
	tool->create_from_arrays(r_arrays);
	tool->generate_tangents();
	// The tool needs positions, normals and texture coordinates, which _parse_meshes checks before
	// it asks for tangents. The other arrays that the tool returns are dropped.
	r_arrays[Mesh::ARRAY_TANGENT] = tool->commit_to_arrays()[Mesh::ARRAY_TANGENT];
}

// Relies on the order of the enum, where triangles, strips and fans come after all points and
// lines.
static bool has_faces(Mesh::PrimitiveType p_primitive) { return p_primitive >= Mesh::PRIMITIVE_TRIANGLES; }

// Faces towards the viewer run counter-clockwise in the file, and clockwise here.
static PoolVector<int> turn_faces(PoolVector<int> p_indices, Mesh::PrimitiveType p_primitive) {
	if (p_primitive == Mesh::PRIMITIVE_TRIANGLE_STRIP && p_indices.size() > 0) {
		// An empty triangle at the beginning swaps the sides of all others.
		p_indices.insert(0, p_indices[0]);
		return p_indices;
	}
	if (p_primitive == Mesh::PRIMITIVE_TRIANGLES) {
		// Without the corners of a triangle that isn't complete.
		p_indices.resize(p_indices.size() - p_indices.size() % 3);
	}
	const PoolVector<int>::Write w = p_indices.write();
	if (p_primitive == Mesh::PRIMITIVE_TRIANGLE_FAN && p_indices.size() > 0) {
		// The first index is the centre of the fan and has to stay in front. 0 1 2 3 becomes 0 3 2
		// 1, so the triangles 0 1 2 and 0 2 3 turn into 0 3 2 and 0 2 1.
		std::reverse(w.begin() + 1, w.end());
	}
	// 0 1 2 becomes 0 2 1. The resize above guarantees that k + 2 is inside. Points and lines come
	// out of this function unchanged.
	for (int k = 0; p_primitive == Mesh::PRIMITIVE_TRIANGLES && k < p_indices.size(); k += 3) {
		SWAP(w[k + 1], w[k + 2]);
	}
	return p_indices;
}

// Gives faces without indices the list 0, 1, 2 and so on, so that turn_faces has something to
// reorder.
static PoolVector<int> count_vertices(int p_vertex_count) {
	PoolVector<int> indices;
	indices.resize(p_vertex_count);
	const PoolVector<int>::Write w = indices.write();
	std::iota(w.begin(), w.end(), 0);
	return indices;
}

// Makes the four weights of each vertex add up to 1: 1, 1, 2, 0 becomes 0.25, 0.25, 0.5, 0. A
// group whose sum isn't positive stays as it is, which also avoids a division by zero.
static void normalize_weights(PoolVector<float> &r_weights) {
	const PoolVector<float>::Write w = r_weights.write();
	for (int k = 0; k + 3 < r_weights.size(); k += 4) {
		float total = 0;
		for (int i = k; i < k + 4; ++i) {
			total += w[i];
		}
		for (int i = k; total > 0 && i < k + 4; ++i) {
			w[i] /= total;
		}
	}
}

// Three corners for each triangle.
static PoolVector<int> list_triangles(const PoolVector<int> &p_indices, Mesh::PrimitiveType p_primitive) {
	if (p_primitive == Mesh::PRIMITIVE_TRIANGLES) {
		return p_indices;
	}
	PoolVector<int> corners;
	// A strip or fan of n indices has n - 2 triangles, and none if there are fewer than three
	// indices.
	const int count = MAX(p_indices.size() - 2, 0);
	corners.resize(count * 3);
	const PoolVector<int>::Write w = corners.write();
	const PoolVector<int>::Read indices = p_indices.read();
	for (int i = 0; i < count; ++i) {
		// Every second triangle of a strip runs backwards, so its first two corners change places
		// to give all the same direction. For the strip 0 0 1 2 3 the result is 0 0 1, then 1 0 2,
		// then 1 2 3. In a fan each triangle starts at the first index.
		const bool is_fan = p_primitive == Mesh::PRIMITIVE_TRIANGLE_FAN, is_turned = !is_fan && i % 2;
		w[i * 3] = indices[is_fan ? 0 : i + is_turned];
		w[i * 3 + 1] = indices[i + !is_turned];
		w[i * 3 + 2] = indices[i + 2];
	}
	return corners;
}

template <typename T>
static void copy_vertices(Array &r_arrays, int p_array, int p_size, int p_vertex_count, const LocalVector<int> &p_vertices) {
	PoolVector<T> values = r_arrays[p_array];
	// Without one for each vertex the surface is refused later.
	if (values.size() == 0 || values.size() != int64_t(p_vertex_count) * p_size) {
		return;
	}
	// The copies go behind the vertices that exist, in the order of p_vertices. With 10 vertices,
	// 2 copies and 4 weights each, 40 numbers grow to 48.
	values.resize((p_vertex_count + int(p_vertices.size())) * p_size);
	const typename PoolVector<T>::Write w = values.write();
	T *to = w.ptr() + p_vertex_count * p_size;
	for (const int vertex : p_vertices) {
		to = std::copy_n(w.ptr() + vertex * p_size, p_size, to);
	}
	r_arrays[p_array] = values;
}

// Each triangle gets a normal of its own. Where those at a vertex face different ways, it is there more than once afterwards.
static bool make_flat_normals(GLTFState &state, GLTFMesh::Surface &r_surface) {
	Array &arrays = r_surface.arrays;
	const PoolVector<Vector3> vertices = arrays[Mesh::ARRAY_VERTEX];
	const PoolVector<Vector3>::Read points = vertices.read();
	const int vertex_count = vertices.size();
	// The indices have been through turn_faces already; the direction of the normals below depends
	// on that.
	PoolVector<int> corners = list_triangles(arrays[Mesh::ARRAY_INDEX], r_surface.primitive);
	const PoolVector<int>::Write w = corners.write();
	// The corners are used as positions in points, found and latest, so they have to be checked
	// before the loop.
	if (std::any_of(w.begin(), w.end(), [&](int p_corner) { return p_corner < 0 || p_corner >= vertex_count; })) {
		return true; // refused later
	}
	// found holds a normal for each vertex, then one for each copy, and a zero vector means that
	// there is none yet. Its size is the vertex count plus copied.size() throughout, which makes
	// an entry's position the index of its vertex.
	LocalVector<Vector3> found;
	found.resize(vertex_count);
	// Neighbours mostly follow each other: it is enough to look at a vertex and its latest copy.
	LocalVector<int> latest;
	latest.resize(vertex_count);
	std::iota(latest.begin(), latest.end(), 0);
	LocalVector<int> &copied = r_surface.copied_vertices;
	for (int i = 0; i < corners.size(); i += 3) {
		const Vector3 from = points[w[i]];
		// The third corner comes first in the product because the corners run clockwise by now.
		// For (0, 0, 0), (0, 1, 0), (1, 0, 0) this gives (0, 0, 1), towards the viewer.
		const Vector3 normal = (points[w[i + 2]] - from).cross(points[w[i + 1]] - from).normalized();
		// A triangle without area has a zero normal and is passed over, such as the one that
		// turn_faces puts before a strip.
		for (int j = i; j < i + 3 && normal != Vector3(); ++j) {
			const int vertex = w[j];
			if (found[vertex] == Vector3()) {
				found[vertex] = normal;
			} else if (!found[vertex].is_equal_approx(normal)) {
				// A new copy is needed if the vertex has none yet, or if its latest one faces
				// another way. In a surface of 4 vertices, the first copy, say of vertex 2, gets
				// number 4, and this corner refers to 4 from then on.
				if (latest[vertex] == vertex || !found[latest[vertex]].is_equal_approx(normal)) {
					latest[vertex] = int(found.size());
					found.push_back(normal);
					copied.push_back(vertex);
				}
				w[j] = latest[vertex];
			}
		}
	}
	// Counted before the larger arrays are made. False makes _parse_primitive fail.
	const bool is_too_large =
			!state.take_bytes(int64_t(found.size()) * sizeof(Vector3) + int64_t(copied.size()) * sizeof(SurfaceTool::Vertex));
	FAIL_IF_V(is_too_large, false, "The file asks for too much.");
	PoolVector<Vector3> normals;
	normals.resize(int(found.size()));
	std::copy(found.begin(), found.end(), normals.write().ptr());
	arrays[Mesh::ARRAY_NORMAL] = normals;
	if (!copied.empty()) {
		arrays[Mesh::ARRAY_INDEX] = corners;
		// Corners that were split can't be written as a strip or fan any more, so the plain
		// triangle list replaces the old index. Without copies the index and the primitive stay as
		// they were.
		r_surface.primitive = Mesh::PRIMITIVE_TRIANGLES;
		copy_vertices<Vector3>(arrays, Mesh::ARRAY_VERTEX, 1, vertex_count, copied);
		copy_vertices<float>(arrays, Mesh::ARRAY_TANGENT, 4, vertex_count, copied);
		copy_vertices<Color>(arrays, Mesh::ARRAY_COLOR, 1, vertex_count, copied);
		copy_vertices<Vector2>(arrays, Mesh::ARRAY_TEX_UV, 1, vertex_count, copied);
		copy_vertices<Vector2>(arrays, Mesh::ARRAY_TEX_UV2, 1, vertex_count, copied);
		copy_vertices<int>(arrays, Mesh::ARRAY_BONES, 4, vertex_count, copied);
		copy_vertices<float>(arrays, Mesh::ARRAY_WEIGHTS, 4, vertex_count, copied);
	}
	return true;
}

// Fills the surface in a fixed order: attributes, then indices in the engine's direction, then
// normals if the file has none. The last step may add vertices and change the primitive, so
// callers have to look at r_surface afterwards and not at the file's mode.
Error CustomEditorSceneImporterGLTF::_parse_primitive(GLTFState &state, const Dictionary &p, GLTFMesh::Surface &r_surface) {
	FAIL_IF_V(!p.has("attributes"), ERR_PARSE_ERROR);
	const Dictionary a = p.get_valid("attributes");
	// The position in this list is the mode number in the file, so the order matters: mode 5 gives
	// a triangle strip. A primitive without a mode is 4, triangles.
	static constexpr Mesh::PrimitiveType PRIMITIVES[] = { Mesh::PRIMITIVE_POINTS, Mesh::PRIMITIVE_LINES, Mesh::PRIMITIVE_LINE_LOOP,
		Mesh::PRIMITIVE_LINE_STRIP, Mesh::PRIMITIVE_TRIANGLES, Mesh::PRIMITIVE_TRIANGLE_STRIP, Mesh::PRIMITIVE_TRIANGLE_FAN };
	const int mode = GLTFState::get<int>(p, "mode", 4);
	FAIL_INDEX_V(mode, 7, ERR_FILE_CORRUPT);
	r_surface.primitive = PRIMITIVES[mode];

	FAIL_IF_V(!a.has("POSITION"), ERR_PARSE_ERROR);
	Array &array = r_surface.arrays;
	array.resize(Mesh::ARRAY_MAX);
	array[Mesh::ARRAY_VERTEX] = _decode_accessor_as_vec3(state, a.get_valid("POSITION"), true);
	if (a.has("NORMAL")) {
		array[Mesh::ARRAY_NORMAL] = _decode_accessor_as_vec3(state, a.get_valid("NORMAL"), true);
	}
	if (a.has("TANGENT")) {
		array[Mesh::ARRAY_TANGENT] = _decode_accessor_as_float(state, a.get_valid("TANGENT"), true);
	}
	if (a.has("TEXCOORD_0")) {
		array[Mesh::ARRAY_TEX_UV] = _decode_accessor_as_vec2(state, a.get_valid("TEXCOORD_0"), true);
	}
	if (a.has("TEXCOORD_1")) {
		array[Mesh::ARRAY_TEX_UV2] = _decode_accessor_as_vec2(state, a.get_valid("TEXCOORD_1"), true);
	}
	if (a.has("COLOR_0")) {
		array[Mesh::ARRAY_COLOR] = _decode_accessor_as_color(state, a.get_valid("COLOR_0"), true);
	}
	if (a.has("JOINTS_0")) {
		array[Mesh::ARRAY_BONES] = _decode_accessor_as_int(state, a.get_valid("JOINTS_0"), true);
	}
	if (a.has("WEIGHTS_0")) {
		PoolVector<float> weights = _decode_accessor_as_float(state, a.get_valid("WEIGHTS_0"), true);
		normalize_weights(weights);
		array[Mesh::ARRAY_WEIGHTS] = weights;
	}

	const int vertex_count = PoolVector<Vector3>(array[Mesh::ARRAY_VERTEX]).size();
	if (p.has("indices")) {
		array[Mesh::ARRAY_INDEX] = turn_faces(_decode_accessor_as_int(state, p.get_valid("indices"), false), r_surface.primitive);
	} else if (has_faces(r_surface.primitive)) {
		if (vertex_count == 0) {
			print_verbose("primitive has not vertices");
		}
		// Even without indices the faces have to be turned, so an index is made for them.
		array[Mesh::ARRAY_INDEX] = turn_faces(count_vertices(vertex_count), r_surface.primitive);
	}
	// Comes last because make_flat_normals reads the turned index and copies every attribute that
	// is set by then.
	const bool needs_normals = has_faces(r_surface.primitive) && !a.has("NORMAL");
	return needs_normals && !make_flat_normals(state, r_surface) ? ERR_PARSE_ERROR : OK;
}

// Files say how far each vertex moves, surfaces where it goes.
static PoolVector<Vector3> displace(const PoolVector<Vector3> &p_base, const PoolVector<Vector3> &p_by) {
	PoolVector<Vector3> displaced = p_base;
	const PoolVector<Vector3>::Write w = displaced.write();
	const PoolVector<Vector3>::Read by = p_by.read();
	// Stops at the shorter list, and vertices without a displacement keep their place. A base of
	// (1, 0, 0) moved by (0, 2, 0) gives (1, 2, 0).
	for (int l = 0; l < MIN(displaced.size(), p_by.size()); ++l) {
		w[l] += by[l];
	}
	return displaced;
}

// Copied vertices move as those that they come from.
static PoolVector<Vector3> add_copies(PoolVector<Vector3> p_by, const GLTFMesh::Surface &p_surface) {
	const LocalVector<int> &copied = p_surface.copied_vertices;
	if (!copied.empty()) {
		// The surface's vertices include the copies by now, so subtracting these gives the number
		// in the file. If vertex 2 of 4 was copied, entry 4 receives the displacement of entry 2.
		const int vertex_count = PoolVector<Vector3>(p_surface.arrays[Mesh::ARRAY_VERTEX]).size() - int(copied.size());
		p_by.resize(vertex_count + int(copied.size()));
		const PoolVector<Vector3>::Write w = p_by.write();
		std::transform(copied.begin(), copied.end(), w.ptr() + vertex_count, [&](int p_vertex) { return w[p_vertex]; });
	}
	return p_by;
}

// Adds one blend shape, a full set of the surface's arrays with the target's changes applied. What
// a target doesn't mention stays as in the surface. It can only displace an array that the surface
// has, otherwise the call fails.
Error CustomEditorSceneImporterGLTF::_parse_target(
		GLTFState &state, const Dictionary &t, bool p_makes_tangents, GLTFMesh::Surface &r_surface) {
	const PoolVector<Vector3> src_varr = r_surface.arrays[Mesh::ARRAY_VERTEX];
	const bool is_too_large = !state.take_bytes(int64_t(src_varr.size()) * sizeof(SurfaceTool::Vertex));
	FAIL_IF_V(is_too_large, ERR_PARSE_ERROR, "The file asks for too much.");

	// An Array is shared when it is assigned, so without duplicate the changes below would end up
	// in the surface itself.
	Array array_copy = r_surface.arrays.duplicate();
	if (t.has("POSITION")) {
		const int size = src_varr.size();
		FAIL_IF_V(size == 0, ERR_PARSE_ERROR);
		array_copy[Mesh::ARRAY_VERTEX] =
				displace(src_varr, add_copies(_decode_accessor_as_vec3(state, t.get_valid("POSITION"), true), r_surface));
	}
	if (t.has("NORMAL")) {
		const PoolVector<Vector3> src_narr = r_surface.arrays[Mesh::ARRAY_NORMAL];
		const int size = src_narr.size();
		FAIL_IF_V(size == 0, ERR_PARSE_ERROR);
		array_copy[Mesh::ARRAY_NORMAL] =
				displace(src_narr, add_copies(_decode_accessor_as_vec3(state, t.get_valid("NORMAL"), true), r_surface));
	}
	if (t.has("TANGENT")) {
		PoolVector<float> src_tangents = r_surface.arrays[Mesh::ARRAY_TANGENT];
		FAIL_IF_V(src_tangents.size() == 0, ERR_PARSE_ERROR);
		const PoolVector<Vector3> tangents_v3 = add_copies(_decode_accessor_as_vec3(state, t.get_valid("TANGENT"), true), r_surface);
		const PoolVector<Vector3>::Read by = tangents_v3.read();
		const PoolVector<float>::Write w = src_tangents.write();
		// Tangents are four floats for each vertex, but the file moves only three of them, hence
		// the step of 4 on one side and 1 on the other.
		for (int l = 0; l < MIN(src_tangents.size() / 4, tangents_v3.size()); ++l) {
			// The fourth number says on which side the texture is seen.
			for (int axis = 0; axis < 3; ++axis) {
				w[l * 4 + axis] += by[l][axis];
			}
		}
		array_copy[Mesh::ARRAY_TANGENT] = src_tangents;
	}
	// If the surface's tangents were computed, those of the shape are too, from its displaced
	// positions. This replaces any that the target has set.
	if (p_makes_tangents) {
		generate_tangents(array_copy);
	}
	// The shape is drawn with the surface's index. It goes only now because generate_tangents may
	// need it.
	array_copy[Mesh::ARRAY_INDEX] = Variant();
	r_surface.blend_shapes.push_back(array_copy);
	return OK;
}

Error CustomEditorSceneImporterGLTF::_parse_meshes(GLTFState &state) {
	if (!state.json.has("meshes")) {
		return OK;
	}
	const Array meshes = state.json.get_valid("meshes");
	for (int i = 0; i < meshes.size(); ++i) {
		print_verbose("glTF: Parsing mesh: " + itos(i));
		const Dictionary d = meshes[i];
		GLTFMesh mesh;
		FAIL_IF_V(!d.has("primitives"), ERR_PARSE_ERROR);
		const Array primitives = d.get_valid("primitives");
		const Array target_names = GLTFState::get<Array>(GLTFState::get<Dictionary>(d, "extras"), "targetNames");
		for (int j = 0; j < primitives.size(); ++j) {
			const Dictionary p = primitives[j];
			GLTFMesh::Surface surface;
			Error err = _parse_primitive(state, p, surface);
			if (err != OK) {
				return err;
			}
			const Dictionary attributes = p.get_valid("attributes");
			// Looks at the surface as _parse_primitive left it: a strip that was split is a
			// triangle list by now, and normals may have been made.
			const bool makes_tangents = surface.primitive == Mesh::PRIMITIVE_TRIANGLES && !attributes.has("TANGENT") &&
					attributes.has("TEXCOORD_0") && surface.arrays[Mesh::ARRAY_NORMAL].get_type() != Variant::NIL;
			// Has to come before the targets, which start from a copy of these arrays.
			if (makes_tangents) {
				generate_tangents(surface.arrays);
			}

			if (p.has("targets")) {
				print_verbose("glTF: Mesh has targets");
				mesh.has_targets = true;
				const Array targets = p.get_valid("targets");
				// Only the first primitive adds names, or each would be listed again for every
				// further primitive. Targets beyond the given names are called morph_0, morph_1
				// and so on, by their index.
				for (int k = 0; j == 0 && k < targets.size(); ++k) {
					mesh.blend_shape_names.push_back(k < target_names.size() ? String(target_names[k]) : "morph_" + itos(k));
				}
				for (const Variant &target : targets) {
					err = _parse_target(state, target, makes_tangents, surface);
					if (err != OK) {
						return err;
					}
				}
			}
			if (p.has("material")) {
				surface.material = p.get_valid("material");
				// A negative number means "no material" in _create_meshes, so the file must not
				// supply one. The upper limit is checked there, too.
				FAIL_IF_V(surface.material < 0, ERR_FILE_CORRUPT);
			}
			mesh.surfaces.push_back(std::move(surface));
		}

		// There is one weight for each named shape, 0 unless the mesh gives its own. A list of
		// another length is an error.
		mesh.blend_weights.resize(mesh.blend_shape_names.size());
		mesh.blend_weights.fill(0);
		if (d.has("weights")) {
			const Array weights = d.get_valid("weights");
			FAIL_IF_V(mesh.blend_weights.size() != weights.size(), ERR_PARSE_ERROR);
			std::copy(weights.begin(), weights.end(), mesh.blend_weights.ptrw());
		}
		state.meshes.push_back(std::move(mesh));
	}
	print_verbose("glTF: Total meshes: " + itos(state.meshes.size()));
	return OK;
}

// Needs state.materials, so it has to run after _parse_materials. It empties the surfaces as it
// goes and can't be repeated for the same state.
Error CustomEditorSceneImporterGLTF::_create_meshes(GLTFState &state) {
	const uint32_t flags = state.import_flags & IMPORT_USE_COMPRESSION ? Mesh::ARRAY_COMPRESS_DEFAULT : 0;
	for (GLTFMesh &mesh : state.meshes) {
		mesh.mesh.instance();
		if (mesh.has_targets) {
			// The shapes hold final positions and not differences, as displace made them, and this
			// mode expects that.
			mesh.mesh->set_blend_shape_mode(Mesh::BLEND_SHAPE_MODE_NORMALIZED);
		}
		// The mesh accepts new blend shapes only as long as it has no surfaces.
		for (const String &name : mesh.blend_shape_names) {
			mesh.mesh->add_blend_shape(name);
		}
		for (const GLTFMesh::Surface &surface : mesh.surfaces) {
			Ref<Material> mat;
			if (surface.material >= 0) {
				const int material = surface.material;
				FAIL_INDEX_V(material, state.materials.size(), ERR_FILE_CORRUPT);
				mat = state.materials[material];
			} else {
				const Ref<SpatialMaterial> plain(memnew(SpatialMaterial));
				plain->set_flag(SpatialMaterial::FLAG_ALBEDO_FROM_VERTEX_COLOR, true);
				mat = plain;
			}
			// Refused when its arrays don't fit together.
			const int surface_count = mesh.mesh->get_surface_count();
			mesh.mesh->add_surface_from_arrays(surface.primitive, surface.arrays, surface.blend_shapes, flags);
			// If the surface was refused, the count hasn't grown and there is nothing at this
			// index to give a material to.
			if (mesh.mesh->get_surface_count() > surface_count) {
				mesh.mesh->surface_set_material(surface_count, mat);
			}
		}
		mesh.surfaces.reset();
	}
	return OK;
}
