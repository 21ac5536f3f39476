// Geometry that is drawn: surfaces, each with its arrays of vertices, a primitive type and a material. This much is what everybody
// knows of a mesh; where its surfaces come from is the business of the classes derived from it.
//
// Sources: mesh.cpp, mesh_geometry.cpp (what is made of the triangles).
#pragma once

#include "core/base/first_use.h"
#include "core/math/face3.h"
#include "core/object/resource.h"
#include "servers/visual/visual_server.h"

class Material;
class Shape;
class TriangleMesh;

class Mesh : public Resource {
	OBJECT_CLASS(Mesh, Resource);

public:
	enum PrimitiveType : int {
		PRIMITIVE_POINTS = VisualServer::PRIMITIVE_POINTS,
		PRIMITIVE_LINES = VisualServer::PRIMITIVE_LINES,
		PRIMITIVE_LINE_STRIP = VisualServer::PRIMITIVE_LINE_STRIP,
		PRIMITIVE_LINE_LOOP = VisualServer::PRIMITIVE_LINE_LOOP,
		PRIMITIVE_TRIANGLES = VisualServer::PRIMITIVE_TRIANGLES,
		PRIMITIVE_TRIANGLE_STRIP = VisualServer::PRIMITIVE_TRIANGLE_STRIP,
		PRIMITIVE_TRIANGLE_FAN = VisualServer::PRIMITIVE_TRIANGLE_FAN,
	};

	enum BlendShapeMode : int {
		BLEND_SHAPE_MODE_NORMALIZED = VisualServer::BLEND_SHAPE_MODE_NORMALIZED,
		BLEND_SHAPE_MODE_RELATIVE = VisualServer::BLEND_SHAPE_MODE_RELATIVE,
	};

	// The arrays of a surface, which has `ARRAY_MAX` of them; those that it lacks are nil.
	enum ArrayType : int {
		ARRAY_VERTEX = VisualServer::ARRAY_VERTEX,
		ARRAY_NORMAL = VisualServer::ARRAY_NORMAL,
		ARRAY_TANGENT = VisualServer::ARRAY_TANGENT,
		ARRAY_COLOR = VisualServer::ARRAY_COLOR,
		ARRAY_TEX_UV = VisualServer::ARRAY_TEX_UV,
		ARRAY_TEX_UV2 = VisualServer::ARRAY_TEX_UV2,
		ARRAY_BONES = VisualServer::ARRAY_BONES,
		ARRAY_WEIGHTS = VisualServer::ARRAY_WEIGHTS,
		ARRAY_INDEX = VisualServer::ARRAY_INDEX,
		ARRAY_MAX = VisualServer::ARRAY_MAX,
	};

	// Which arrays a surface has, and which of them are packed: those of the rendering server.
	enum ArrayFormat : int {
		ARRAY_FORMAT_VERTEX = VisualServer::ARRAY_FORMAT_VERTEX,
		ARRAY_FORMAT_NORMAL = VisualServer::ARRAY_FORMAT_NORMAL,
		ARRAY_FORMAT_TANGENT = VisualServer::ARRAY_FORMAT_TANGENT,
		ARRAY_FORMAT_COLOR = VisualServer::ARRAY_FORMAT_COLOR,
		ARRAY_FORMAT_TEX_UV = VisualServer::ARRAY_FORMAT_TEX_UV,
		ARRAY_FORMAT_TEX_UV2 = VisualServer::ARRAY_FORMAT_TEX_UV2,
		ARRAY_FORMAT_BONES = VisualServer::ARRAY_FORMAT_BONES,
		ARRAY_FORMAT_WEIGHTS = VisualServer::ARRAY_FORMAT_WEIGHTS,
		ARRAY_FORMAT_INDEX = VisualServer::ARRAY_FORMAT_INDEX,
		// Not a flag, but where the flags for packing begin.
		ARRAY_COMPRESS_BASE = ARRAY_INDEX + 1,
		ARRAY_COMPRESS_VERTEX = VisualServer::ARRAY_COMPRESS_VERTEX,
		ARRAY_COMPRESS_NORMAL = VisualServer::ARRAY_COMPRESS_NORMAL,
		ARRAY_COMPRESS_TANGENT = VisualServer::ARRAY_COMPRESS_TANGENT,
		ARRAY_COMPRESS_COLOR = VisualServer::ARRAY_COMPRESS_COLOR,
		ARRAY_COMPRESS_TEX_UV = VisualServer::ARRAY_COMPRESS_TEX_UV,
		ARRAY_COMPRESS_TEX_UV2 = VisualServer::ARRAY_COMPRESS_TEX_UV2,
		ARRAY_COMPRESS_BONES = VisualServer::ARRAY_COMPRESS_BONES,
		ARRAY_COMPRESS_WEIGHTS = VisualServer::ARRAY_COMPRESS_WEIGHTS,
		ARRAY_COMPRESS_INDEX = VisualServer::ARRAY_COMPRESS_INDEX,
		ARRAY_FLAG_USE_2D_VERTICES = VisualServer::ARRAY_FLAG_USE_2D_VERTICES,
		ARRAY_FLAG_USE_16_BIT_BONES = VisualServer::ARRAY_FLAG_USE_16_BIT_BONES,
		// The vertices are rewritten often. Scripts have no name for it.
		ARRAY_FLAG_USE_DYNAMIC_BUFFERS = 1 << 20,
		ARRAY_COMPRESS_DEFAULT = VisualServer::ARRAY_COMPRESS_DEFAULT,
	};

	// Cuts a body into convex ones; each is given by the triangles around it.
	using ConvexDecompositionFunction = Vector<Vector<Face3>> (*)(const Vector<Face3> &p_faces);

private:
	// Until the surfaces change.
	mutable FirstUse<Ref<TriangleMesh>> triangle_mesh;
	Vector2 lightmap_size_hint;

	int _get_corner_count() const;
	bool _get_corners(int p_count, PoolVector<Vector3> &r_corners) const;

protected:
	static void _bind_methods();

	// Whenever the surfaces change.
	void drop_triangle_mesh_cache() const;

public:
	// Null without the module that brings it.
	static ConvexDecompositionFunction convex_decomposition_function;

	Mesh();
	~Mesh() override;

	virtual int get_surface_count() const = 0;
	virtual int surface_get_array_len(int p_surf_idx) const = 0;
	virtual int surface_get_array_index_len(int p_surf_idx) const = 0;
	// Whether the surface can take new positions and normals with each frame.
	virtual bool surface_is_deformable(int p_surf_idx) const;
	virtual Array surface_get_arrays(int p_surf_idx) const = 0;
	// As the renderer has them.
	virtual Array hvk_surface_get_arrays(int p_surf_idx) const = 0;
	virtual Array surface_get_blend_shape_arrays(int p_surf_idx) const = 0;
	virtual uint32_t surface_get_format(int p_surf_idx) const = 0;
	virtual PrimitiveType surface_get_primitive_type(int p_surf_idx) const = 0;
	virtual void surface_set_material(int p_surf_idx, const Ref<Material> &p_material) = 0;
	virtual Ref<Material> surface_get_material(int p_surf_idx) const = 0;
	virtual int get_blend_shape_count() const = 0;
	virtual StringName get_blend_shape_name(int p_index) const = 0;
	virtual AABB get_aabb() const = 0;

	// What follows knows the surfaces that are lists of triangles, and no others.

	// To find what a ray hits. Null when there are no triangles; the same object until the surfaces change.
	Ref<TriangleMesh> generate_triangle_mesh() const;
	// The same in another place, made with each call. Empty when there are no triangles.
	Ref<TriangleMesh> hvk_generate_triangle_mesh(const Transform &p_transform) const;
	PoolVector<Face3> get_faces() const;
	// Null when there are no triangles.
	Ref<Shape> create_trimesh_shape() const;
	Ref<Shape> create_convex_shape() const;
	// All triangles moved outwards, with their backs to the front: what is drawn around the mesh to mark it.
	Ref<Mesh> create_outline(float p_margin) const;

	// For whoever bakes light.
	void set_lightmap_size_hint(const Vector2 &p_size) { lightmap_size_hint = p_size; }
	Vector2 get_lightmap_size_hint() const { return lightmap_size_hint; }
};
