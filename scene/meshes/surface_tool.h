// Makes a surface vertex by vertex, from other surfaces, or both. What is set for a vertex holds for the next ones too, until it is set
// again:
//
//	tool->begin(Mesh::PRIMITIVE_TRIANGLES);
//	tool->add_uv(Vector2(0, 0));
//	tool->add_vertex(Vector3(0, 0, 0));     the first vertex settles what the others can have
//	…
//	tool->generate_normals();
//	Ref<ArrayMesh> mesh = tool->commit();
//
// Sources: surface_tool.cpp, surface_tool_processing.cpp (indices, normals, tangents).
#pragma once

#include "core/containers/local_vector.h"
#include "core/containers/map.h"
#include "scene/materials/material.h"
#include "scene/meshes/array_mesh.h"

class SurfaceTool : public Reference {
	OBJECT_CLASS(SurfaceTool, Reference);

public:
	// Plain numbers without gaps: two are the same vertex when all their bytes are.
	struct Vertex {
		Vector3 vertex;
		Color color;
		Vector3 normal;
		Vector3 binormal;
		Vector3 tangent;
		Vector2 uv;
		Vector2 uv2;
		int bones[ArrayMesh::ARRAY_WEIGHTS_SIZE] = {};
		float weights[ArrayMesh::ARRAY_WEIGHTS_SIZE] = {};

		// -1 where the texture is mirrored.
		float get_binormal_sign() const { return binormal.dot(normal.cross(tangent)) < 0 ? -1 : 1; }
	};

private:
	bool begun = false;
	bool first = false;
	Mesh::PrimitiveType primitive = Mesh::PRIMITIVE_LINES;
	// As `Mesh::ArrayFormat`, but nothing about packing.
	uint32_t format = 0;
	Ref<Material> material;
	LocalVector<Vertex> vertex_array;
	LocalVector<int> index_array;
	// Whether what comes from that index, or vertex when there are no indices, is smooth.
	Map<int, bool> smooth_groups;

	Color last_color;
	Vector3 last_normal;
	Vector2 last_uv;
	Vector2 last_uv2;
	Vector<int> last_bones;
	Vector<float> last_weights;
	// The plane's distance is the binormal's sign.
	Plane last_tangent;

	static bool _fill_lists_from_arrays(
			const Array &p_arrays, LocalVector<Vertex> &r_vertices, LocalVector<int> &r_indices, uint32_t &r_format);
	void _create_list(const Ref<Mesh> &p_existing, int p_surface, LocalVector<Vertex> &r_vertices, LocalVector<int> &r_indices,
			uint32_t &r_format) const;
	void _add_missing_indices();
	void _smooth_run(int p_from, int p_to, bool p_flip);

protected:
	static void _bind_methods();

public:
	void begin(Mesh::PrimitiveType p_primitive);
	void clear();

	void add_color(const Color &p_color);
	void add_normal(const Vector3 &p_normal);
	void add_tangent(const Plane &p_tangent);
	void add_uv(const Vector2 &p_uv);
	void add_uv2(const Vector2 &p_uv2);
	// As many as there are weights. Of more than four, the strongest count.
	void add_bones(const Vector<int> &p_bones);
	void add_weights(const Vector<float> &p_weights);
	void add_vertex(const Vector3 &p_vertex);
	void add_triangle_fan(const Vector<Vector3> &p_vertices, const Vector<Vector2> &p_uvs = Vector<Vector2>(),
			const Vector<Color> &p_colors = Vector<Color>(), const Vector<Vector2> &p_uv2s = Vector<Vector2>(),
			const Vector<Vector3> &p_normals = Vector<Vector3>(), const Vector<Plane> &p_tangents = Vector<Plane>());
	void add_index(int p_index);
	// For the normals of what comes next.
	void add_smooth_group(bool p_smooth);
	void set_material(const Ref<Material> &p_material) { material = p_material; }

	// Replaces what the tool has. Afterwards it must begin anew to take more vertices.
	void create_from(const Ref<Mesh> &p_existing, int p_surface);
	void create_from_blend_shape(const Ref<Mesh> &p_existing, int p_surface, const String &p_blend_shape);
	void create_from_arrays(const Array &p_arrays);
	void append_from(const Ref<Mesh> &p_existing, int p_surface, const Transform &p_transform);
	static LocalVector<Vertex> vertices_from_arrays(const Array &p_arrays);

	// Makes one vertex of those that are the same.
	void index();
	void deindex();
	// Triangles only. Without smooth groups they are flat.
	void generate_normals(bool p_flip = false);
	// Needs normals and texture coordinates.
	void generate_tangents();

	// Adds the surface to the mesh, or to a new one. The tool keeps everything.
	Ref<ArrayMesh> commit(const Ref<ArrayMesh> &p_existing = Ref<ArrayMesh>(), uint32_t p_flags = Mesh::ARRAY_COMPRESS_DEFAULT);
	Array commit_to_arrays() const;
};
