/*
 * Tells scripts which methods, property and constants a mesh has, and judges by the format bits of
 * a surface whether it can be deformed. The surface methods bound here are pure virtual in the
 * base, so a call from a script ends in the class that holds the surfaces. The lightmap hint is
 * the exception, kept in the base itself.
 */
#include "scene/meshes/mesh.h"

#include "core/algorithms/triangle_mesh.h"
#include "core/object/class_db.h"
#include "scene/materials/material.h"

// The header only declares TriangleMesh, while the class holds a Ref to one; here the type is
// complete.
Mesh::Mesh() = default;
Mesh::~Mesh() = default;

// True only when the dynamic bit is set and neither positions nor normals are packed. Dynamic with
// ARRAY_COMPRESS_NORMAL gives false; packed colors or UVs play no part, as they are masked out.
bool Mesh::surface_is_deformable(int p_surf_idx) const {
	constexpr uint32_t relevant = ARRAY_FLAG_USE_DYNAMIC_BUFFERS | ARRAY_COMPRESS_VERTEX | ARRAY_COMPRESS_NORMAL;
	return (surface_get_format(p_surf_idx) & relevant) == ARRAY_FLAG_USE_DYNAMIC_BUFFERS;
}

void Mesh::_bind_methods() {
	ClassDB::bind_method({ "set_lightmap_size_hint", "size" }, &Mesh::set_lightmap_size_hint);
	ClassDB::bind_method({ "get_lightmap_size_hint" }, &Mesh::get_lightmap_size_hint);
	ClassDB::bind_method({ "get_aabb" }, &Mesh::get_aabb);
	ClassDB::bind_method({ "get_surface_count" }, &Mesh::get_surface_count);
	ClassDB::bind_method({ "surface_get_arrays", "surf_idx" }, &Mesh::surface_get_arrays);
	ClassDB::bind_method({ "surface_get_blend_shape_arrays", "surf_idx" }, &Mesh::surface_get_blend_shape_arrays);
	ClassDB::bind_method({ "surface_set_material", "surf_idx", "material" }, &Mesh::surface_set_material);
	ClassDB::bind_method({ "surface_get_material", "surf_idx" }, &Mesh::surface_get_material);

	// Setter and getter are given by name, so both strings have to match the names bound above.
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR2, "lightmap_size_hint", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_MARKED),
			"set_lightmap_size_hint", "get_lightmap_size_hint");

	BIND_ENUM_CONSTANT(PRIMITIVE_POINTS);
	BIND_ENUM_CONSTANT(PRIMITIVE_LINES);
	BIND_ENUM_CONSTANT(PRIMITIVE_LINE_STRIP);
	BIND_ENUM_CONSTANT(PRIMITIVE_LINE_LOOP);
	BIND_ENUM_CONSTANT(PRIMITIVE_TRIANGLES);
	BIND_ENUM_CONSTANT(PRIMITIVE_TRIANGLE_STRIP);
	BIND_ENUM_CONSTANT(PRIMITIVE_TRIANGLE_FAN);

	BIND_ENUM_CONSTANT(BLEND_SHAPE_MODE_NORMALIZED);
	BIND_ENUM_CONSTANT(BLEND_SHAPE_MODE_RELATIVE);

	BIND_ENUM_CONSTANT(ARRAY_FORMAT_VERTEX);
	BIND_ENUM_CONSTANT(ARRAY_FORMAT_NORMAL);
	BIND_ENUM_CONSTANT(ARRAY_FORMAT_TANGENT);
	BIND_ENUM_CONSTANT(ARRAY_FORMAT_COLOR);
	BIND_ENUM_CONSTANT(ARRAY_FORMAT_TEX_UV);
	BIND_ENUM_CONSTANT(ARRAY_FORMAT_TEX_UV2);
	BIND_ENUM_CONSTANT(ARRAY_FORMAT_BONES);
	BIND_ENUM_CONSTANT(ARRAY_FORMAT_WEIGHTS);
	BIND_ENUM_CONSTANT(ARRAY_FORMAT_INDEX);
	BIND_ENUM_CONSTANT(ARRAY_COMPRESS_BASE);
	BIND_ENUM_CONSTANT(ARRAY_COMPRESS_VERTEX);
	BIND_ENUM_CONSTANT(ARRAY_COMPRESS_NORMAL);
	BIND_ENUM_CONSTANT(ARRAY_COMPRESS_TANGENT);
	BIND_ENUM_CONSTANT(ARRAY_COMPRESS_COLOR);
	BIND_ENUM_CONSTANT(ARRAY_COMPRESS_TEX_UV);
	BIND_ENUM_CONSTANT(ARRAY_COMPRESS_TEX_UV2);
	BIND_ENUM_CONSTANT(ARRAY_COMPRESS_BONES);
	BIND_ENUM_CONSTANT(ARRAY_COMPRESS_WEIGHTS);
	BIND_ENUM_CONSTANT(ARRAY_COMPRESS_INDEX);
	BIND_ENUM_CONSTANT(ARRAY_FLAG_USE_2D_VERTICES);
	BIND_ENUM_CONSTANT(ARRAY_FLAG_USE_16_BIT_BONES);
	BIND_ENUM_CONSTANT(ARRAY_COMPRESS_DEFAULT);

	// Places in the array of arrays, whereas the ARRAY_FORMAT values are bits. MeshDataTool gets
	// from one to the other with 1 << place.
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
}
