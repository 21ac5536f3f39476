/*
 * Keeps a mesh made of surfaces, whose vertex data lives in the visual server while this side
 * holds each surface's bounds, name and material. A surface has the same index in `surfaces` as in
 * the server, so adding and removing touch both together. Changes to the geometry also refresh the
 * joint bounds or drop the cached triangle mesh. Blend shapes have to be settled while there are
 * no surfaces, since each surface brings arrays for every one of them.
 */
#include "scene/meshes/array_mesh.h"

#include "core/algorithms/triangle_mesh.h"
#include "core/object/class_db.h"
#include "core/resources/resource_loader.h"
#include "scene/materials/material.h"
#include "scene/meshes/surface_tool.h"
#include "scene/shapes/shape.h"

// The class registry makes meshes, too, to look at their defaults, and may do so without servers.
ArrayMesh::ArrayMesh() {
	if (VisualServer *server = VisualServer::get_singleton()) {
		mesh = server->mesh_create();
	}
}

ArrayMesh::~ArrayMesh() {
	// The server may be gone by now, or may have been missing when the mesh was constructed, which
	// leaves no handle to free.
	if (VisualServer *server = VisualServer::get_singleton(); server && mesh.is_valid()) {
		server->free(mesh);
	}
}

void ArrayMesh::reload_from_path() {
	// A file that can't be read takes nothing away.
	if (!get_path().is_resource_file() || ResourceLoader::load(get_path(), get_class(), true).is_null()) {
		return;
	}
	// The order counts: `clear_blend_shapes` refuses to work while surfaces exist, so the list is
	// emptied first. Bounds and triangle cache are then brought in line with the empty mesh before
	// the base class takes over.
	VisualServer::get_singleton()->mesh_clear(mesh);
	surfaces.clear();
	clear_blend_shapes();
	rebuild_aabb();
	drop_triangle_mesh_cache();
	Mesh::reload_from_path();
}

void ArrayMesh::rebuild_aabb() {
	// Starts from the first surface and not from an empty box, which sits at the origin and would
	// stretch the bounds to it. A mesh at x 5 to 6 keeps those bounds instead of getting 0 to 6.
	// Without surfaces the box is empty.
	aabb = surfaces.empty() ? AABB() : surfaces[0].aabb;
	for (int i = 1; i < surfaces.size(); ++i) {
		aabb.merge_with(surfaces[i].aabb);
	}
}

// Appends to the end, so it must be called once for each surface that the server has accepted, and
// in the same order.
void ArrayMesh::_record_surface(const AABB &p_aabb, bool p_is_2d) {
	Surface surface;
	surface.aabb = p_aabb;
	surface.is_2d = p_is_2d;
	surfaces.push_back(surface);
	rebuild_aabb();
	drop_triangle_mesh_cache();
}

void ArrayMesh::add_surface_from_arrays(
		PrimitiveType p_primitive, const Array &p_arrays, const Array &p_blend_shapes, uint32_t p_compress_flags) {
	// The array has a slot for each kind of data, including kinds that the surface doesn't use.
	FAIL_IF(p_arrays.size() != ARRAY_MAX);
	FAIL_IF(p_blend_shapes.size() != blend_shapes.size(), "A surface has arrays for each blend shape of its mesh.");
	bool is_added = false;
	VisualServer::get_singleton()->mesh_add_surface_from_arrays(
			mesh, VisualServer::PrimitiveType(p_primitive), p_arrays, p_blend_shapes, p_compress_flags, &is_added);
	// The server may refuse the arrays. Nothing is recorded then, or the indices on the two sides
	// would drift apart, and no change is announced.
	if (!is_added) {
		return;
	}

	const PoolVector<Vector3> vertices = p_arrays[ARRAY_VERTEX];
	const PoolVector<Vector3>::Read r = vertices.read();
	// Begins with a box of no size at the first vertex, so that the origin is taken in only if the
	// vertices reach it.
	AABB bounds(r[0], Vector3());
	for (const Vector3 &vertex : r) {
		bounds.expand_to(vertex);
	}
	// Asks the array as it was given, because `vertices` holds three-dimensional points whatever
	// came in.
	_record_surface(bounds, p_arrays[ARRAY_VERTEX].get_type() == Variant::POOL_VECTOR2_ARRAY);
	emit_changed();
}

void ArrayMesh::surface_remove(int p_idx) {
	FAIL_INDEX(p_idx, surfaces.size());
	// Removed from both sides at the same index. Later surfaces move down by one, so indices that
	// a caller kept beyond this one are no longer right.
	VisualServer::get_singleton()->mesh_remove_surface(mesh, p_idx);
	surfaces.remove(p_idx);
	rebuild_aabb();
	drop_triangle_mesh_cache();
	emit_changed();
}

void ArrayMesh::surface_update_region(int p_surface, int p_offset, const PoolVector<uint8_t> &p_data) {
	FAIL_INDEX(p_surface, surfaces.size());
	VisualServer::get_singleton()->mesh_surface_update_region(mesh, p_surface, p_offset, p_data);
	// The bytes may hold vertex positions, so triangles gathered earlier can't be kept.
	drop_triangle_mesh_cache();
	emit_changed();
}

// Names aren't checked for duplicates when they are set, so this finds the first of several, and
// gives -1 if there is none.
int ArrayMesh::surface_find_by_name(const String &p_name) const {
	for (int i = 0; i < surfaces.size(); ++i) {
		if (surfaces[i].name == p_name) {
			return i;
		}
	}
	return -1;
}

void ArrayMesh::surface_set_name(int p_idx, const String &p_name) {
	FAIL_INDEX(p_idx, surfaces.size());
	surfaces.write[p_idx].name = p_name;
	emit_changed();
}

String ArrayMesh::surface_get_name(int p_idx) const {
	FAIL_INDEX_V(p_idx, surfaces.size(), String());
	return surfaces[p_idx].name;
}

void ArrayMesh::surface_set_material(int p_idx, const Ref<Material> &p_material) {
	FAIL_INDEX(p_idx, surfaces.size());
	// Setting the same material again does nothing, which spares listeners a needless signal. A
	// null material is passed on as an empty `RID`.
	if (surfaces[p_idx].material != p_material) {
		surfaces.write[p_idx].material = p_material;
		VisualServer::get_singleton()->mesh_surface_set_material(mesh, p_idx, p_material.is_valid() ? p_material->get_rid() : RID());
		emit_changed();
	}
}

Ref<Material> ArrayMesh::surface_get_material(int p_idx) const {
	FAIL_INDEX_V(p_idx, surfaces.size(), Ref<Material>());
	return surfaces[p_idx].material;
}

// Gives -1 for a bad index, which can't be mistaken for a length.
int ArrayMesh::surface_get_array_len(int p_idx) const {
	FAIL_INDEX_V(p_idx, surfaces.size(), -1);
	return VisualServer::get_singleton()->mesh_surface_get_array_len(mesh, p_idx);
}

int ArrayMesh::surface_get_array_index_len(int p_idx) const {
	FAIL_INDEX_V(p_idx, surfaces.size(), -1);
	return VisualServer::get_singleton()->mesh_surface_get_array_index_len(mesh, p_idx);
}

Array ArrayMesh::surface_get_arrays(int p_surface) const {
	FAIL_INDEX_V(p_surface, surfaces.size(), Array());
	return VisualServer::get_singleton()->mesh_surface_get_arrays(mesh, p_surface);
}

Array ArrayMesh::hvk_surface_get_arrays(int p_surface) const {
	return VisualServer::get_singleton()->hvk_mesh_surface_get_arrays(mesh, p_surface);
}

Array ArrayMesh::surface_get_blend_shape_arrays(int p_surface) const {
	FAIL_INDEX_V(p_surface, surfaces.size(), Array());
	return VisualServer::get_singleton()->mesh_surface_get_blend_shape_arrays(mesh, p_surface);
}

uint32_t ArrayMesh::surface_get_format(int p_idx) const {
	FAIL_INDEX_V(p_idx, surfaces.size(), 0);
	return VisualServer::get_singleton()->mesh_surface_get_format(mesh, p_idx);
}

Mesh::PrimitiveType ArrayMesh::surface_get_primitive_type(int p_idx) const {
	// The fallback is a real primitive type as well, so the result alone doesn't tell a caller
	// that the index was wrong.
	FAIL_INDEX_V(p_idx, surfaces.size(), PRIMITIVE_LINES);
	return PrimitiveType(VisualServer::get_singleton()->mesh_surface_get_primitive_type(mesh, p_idx));
}

void ArrayMesh::add_blend_shape(const StringName &p_name) {
	// Surfaces hold arrays for the shapes that existed when they were added, so the number can't
	// change under them.
	FAIL_IF(surfaces.size(), "Can't add a shape key count if surfaces are already created.");
	StringName name = p_name;
	// Makes the name unique by counting up from 2: adding "Smile" three times gives "Smile",
	// "Smile 2" and "Smile 3". The number is appended to the name as given, not to the last
	// attempt.
	for (int count = 2; blend_shapes.has(name); ++count) {
		name = String(p_name) + " " + itos(count);
	}
	blend_shapes.push_back(name);
	VisualServer::get_singleton()->mesh_set_blend_shape_count(mesh, blend_shapes.size());
}

void ArrayMesh::clear_blend_shapes() {
	FAIL_IF(surfaces.size(), "Can't set shape key count if surfaces are already created.");
	blend_shapes.clear();
	VisualServer::get_singleton()->mesh_set_blend_shape_count(mesh, 0);
}

StringName ArrayMesh::get_blend_shape_name(int p_index) const {
	FAIL_INDEX_V(p_index, blend_shapes.size(), StringName());
	return blend_shapes[p_index];
}

void ArrayMesh::set_blend_shape_mode(BlendShapeMode p_mode) {
	blend_shape_mode = p_mode;
	VisualServer::get_singleton()->mesh_set_blend_shape_mode(mesh, VisualServer::BlendShapeMode(p_mode));
}

// Kept apart from `aabb`, so `rebuild_aabb` doesn't overwrite it when surfaces come and go.
void ArrayMesh::set_custom_aabb(const AABB &p_aabb) {
	custom_aabb = p_aabb;
	VisualServer::get_singleton()->mesh_set_custom_aabb(mesh, custom_aabb);
	emit_changed();
}

void ArrayMesh::regen_normalmaps() {
	// The surfaces are added back without blend shape arrays, which `add_surface_from_arrays`
	// would reject for a mesh that has blend shapes.
	FAIL_IF(blend_shapes.size() != 0, "Can't make a mesh with blend shapes anew.");
	LocalVector<Ref<SurfaceTool>> surfs;
	// Reads every surface into a tool of its own before the first is removed, since removing drops
	// the data on the server and shifts the indices.
	for (int i = 0; i < surfaces.size(); ++i) {
		surfs.push_back(Ref<SurfaceTool>(memnew(SurfaceTool)));
		surfs[i]->create_from(Ref<ArrayMesh>(this), i);
	}
	// Removes from the front until none is left, because each removal moves the rest down.
	while (!surfaces.empty()) {
		surface_remove(0);
	}
	// Commits into this same mesh in the order of reading, so the surfaces keep their order.
	for (const Ref<SurfaceTool> &surface : surfs) {
		surface->generate_tangents();
		surface->commit(Ref<ArrayMesh>(this));
	}
}

void ArrayMesh::_bind_methods() {
	// The first name in the braces is the method as scripts see it, and the others are its
	// arguments.
	ClassDB::bind_method({ "add_blend_shape", "name" }, &ArrayMesh::add_blend_shape);
	ClassDB::bind_method({ "get_blend_shape_count" }, &ArrayMesh::get_blend_shape_count);
	ClassDB::bind_method({ "get_blend_shape_name", "index" }, &ArrayMesh::get_blend_shape_name);
	ClassDB::bind_method({ "clear_blend_shapes" }, &ArrayMesh::clear_blend_shapes);
	ClassDB::bind_method({ "set_blend_shape_mode", "mode" }, &ArrayMesh::set_blend_shape_mode);
	ClassDB::bind_method({ "get_blend_shape_mode" }, &ArrayMesh::get_blend_shape_mode);
	// The defaults belong to the last arguments, so scripts may leave out `blend_shapes` and
	// `compress_flags`.
	ClassDB::bind_method({ "add_surface_from_arrays", "primitive", "arrays", "blend_shapes", "compress_flags" },
			&ArrayMesh::add_surface_from_arrays, Array(), ARRAY_COMPRESS_DEFAULT);
	ClassDB::bind_method({ "surface_remove", "surf_idx" }, &ArrayMesh::surface_remove);
	ClassDB::bind_method({ "surface_update_region", "surf_idx", "offset", "data" }, &ArrayMesh::surface_update_region);
	ClassDB::bind_method({ "surface_get_array_len", "surf_idx" }, &ArrayMesh::surface_get_array_len);
	ClassDB::bind_method({ "surface_get_array_index_len", "surf_idx" }, &ArrayMesh::surface_get_array_index_len);
	ClassDB::bind_method({ "surface_get_format", "surf_idx" }, &ArrayMesh::surface_get_format);
	ClassDB::bind_method({ "surface_get_primitive_type", "surf_idx" }, &ArrayMesh::surface_get_primitive_type);
	ClassDB::bind_method({ "surface_find_by_name", "name" }, &ArrayMesh::surface_find_by_name);
	ClassDB::bind_method({ "surface_set_name", "surf_idx", "name" }, &ArrayMesh::surface_set_name);
	ClassDB::bind_method({ "surface_get_name", "surf_idx" }, &ArrayMesh::surface_get_name);
	ClassDB::bind_method({ "create_trimesh_shape" }, &ArrayMesh::create_trimesh_shape);
	ClassDB::bind_method({ "create_convex_shape" }, &ArrayMesh::create_convex_shape);
	ClassDB::bind_method({ "create_outline", "margin" }, &ArrayMesh::create_outline);
	ClassDB::bind_methodfi(METHOD_FLAGS_DEFAULT | METHOD_FLAG_EDITOR, create_method_bind(&ArrayMesh::regen_normalmaps),
			{ "regen_normalmaps" }, nullptr, 0);
	ClassDB::bind_methodfi(METHOD_FLAGS_DEFAULT | METHOD_FLAG_EDITOR, create_method_bind(&ArrayMesh::lightmap_unwrap),
			{ "lightmap_unwrap", "transform", "texel_size" }, nullptr, 0);
	ClassDB::bind_method({ "get_faces" }, &ArrayMesh::get_faces);
	ClassDB::bind_method({ "generate_triangle_mesh" }, &ArrayMesh::generate_triangle_mesh);
	ClassDB::bind_method({ "set_custom_aabb", "aabb" }, &ArrayMesh::set_custom_aabb);
	ClassDB::bind_method({ "get_custom_aabb" }, &ArrayMesh::get_custom_aabb);

	// The words of the hint are numbered from 0 and have to follow the order of `BlendShapeMode`.
	// The property is stored but not shown in the inspector.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "blend_shape_mode", PROPERTY_HINT_ENUM, "Normalized,Relative", PROPERTY_USAGE_NOEDITOR),
			"set_blend_shape_mode", "get_blend_shape_mode");
	BIND_PROPERTY(PropertyInfo(Variant::AABB, "custom_aabb"), "set_custom_aabb", "get_custom_aabb");

	// The constants of `Mesh`, for scripts that look here.
	BIND_CONSTANT(NO_INDEX_ARRAY);
	BIND_CONSTANT(ARRAY_WEIGHTS_SIZE);

	BIND_ENUM_CONSTANT(ARRAY_VERTEX);
	BIND_ENUM_CONSTANT(ARRAY_NORMAL);
	BIND_ENUM_CONSTANT(ARRAY_TANGENT);
	BIND_ENUM_CONSTANT(ARRAY_COLOR);
	BIND_ENUM_CONSTANT(ARRAY_TEX_UV);
	BIND_ENUM_CONSTANT(ARRAY_TEX_UV2);
	BIND_ENUM_CONSTANT(ARRAY_BONES);
	BIND_ENUM_CONSTANT(ARRAY_WEIGHTS);
	BIND_ENUM_CONSTANT(ARRAY_INDEX);
	BIND_ENUM_CONSTANT(ARRAY_MAX);

	BIND_ENUM_CONSTANT(ARRAY_FORMAT_VERTEX);
	BIND_ENUM_CONSTANT(ARRAY_FORMAT_NORMAL);
	BIND_ENUM_CONSTANT(ARRAY_FORMAT_TANGENT);
	BIND_ENUM_CONSTANT(ARRAY_FORMAT_COLOR);
	BIND_ENUM_CONSTANT(ARRAY_FORMAT_TEX_UV);
	BIND_ENUM_CONSTANT(ARRAY_FORMAT_TEX_UV2);
	BIND_ENUM_CONSTANT(ARRAY_FORMAT_BONES);
	BIND_ENUM_CONSTANT(ARRAY_FORMAT_WEIGHTS);
	BIND_ENUM_CONSTANT(ARRAY_FORMAT_INDEX);
}
