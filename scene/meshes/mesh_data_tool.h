// A surface of triangles taken apart: vertices, edges and faces that know each other. Scripts change the vertices and add the result to a
// mesh as a new surface. Whatever is stored as "meta" stays here.
#pragma once

#include "scene/materials/material.h"
#include "scene/meshes/array_mesh.h"

class MeshDataTool : public Reference {
	OBJECT_CLASS(MeshDataTool, Reference);

	struct Vertex {
		Vector3 vertex;
		Color color;
		Vector3 normal;
		Plane tangent;
		Vector2 uv;
		Vector2 uv2;
		Vector<int> bones;
		Vector<float> weights;
		Vector<int> edges;
		// Once for each corner that it is.
		Vector<int> faces;
		Variant meta;
	};
	struct Edge {
		// The lower number first.
		int vertex[2] = {};
		Vector<int> faces;
		Variant meta;
	};
	struct Face {
		int vertex[3] = {};
		// Each from the corner of its number to the next one.
		int edges[3] = {};
		Variant meta;
	};

	// What the surface said, and which arrays were set since.
	int format = 0;
	Vector<Vertex> vertices;
	Vector<Edge> edges;
	Vector<Face> faces;
	Ref<Material> material;

protected:
	static void _bind_methods();

public:
	void clear();
	// After an error everything is as before.
	Error create_from_surface(const Ref<ArrayMesh> &p_mesh, int p_surface);
	Error commit_to_surface(const Ref<ArrayMesh> &p_mesh);

	int get_format() const { return format; }
	int get_vertex_count() const { return vertices.size(); }
	int get_edge_count() const { return edges.size(); }
	int get_face_count() const { return faces.size(); }

	void set_vertex(int p_idx, const Vector3 &p_vertex);
	Vector3 get_vertex(int p_idx) const;
	void set_vertex_normal(int p_idx, const Vector3 &p_normal);
	Vector3 get_vertex_normal(int p_idx) const;
	void set_vertex_tangent(int p_idx, const Plane &p_tangent);
	Plane get_vertex_tangent(int p_idx) const;
	void set_vertex_uv(int p_idx, const Vector2 &p_uv);
	Vector2 get_vertex_uv(int p_idx) const;
	void set_vertex_uv2(int p_idx, const Vector2 &p_uv2);
	Vector2 get_vertex_uv2(int p_idx) const;
	void set_vertex_color(int p_idx, const Color &p_color);
	Color get_vertex_color(int p_idx) const;
	void set_vertex_bones(int p_idx, const Vector<int> &p_bones);
	Vector<int> get_vertex_bones(int p_idx) const;
	void set_vertex_weights(int p_idx, const Vector<float> &p_weights);
	Vector<float> get_vertex_weights(int p_idx) const;
	void set_vertex_meta(int p_idx, const Variant &p_meta);
	Variant get_vertex_meta(int p_idx) const;
	Vector<int> get_vertex_edges(int p_idx) const;
	Vector<int> get_vertex_faces(int p_idx) const;

	int get_edge_vertex(int p_edge, int p_vertex) const;
	Vector<int> get_edge_faces(int p_edge) const;
	void set_edge_meta(int p_idx, const Variant &p_meta);
	Variant get_edge_meta(int p_idx) const;

	int get_face_vertex(int p_face, int p_vertex) const;
	int get_face_edge(int p_face, int p_vertex) const;
	void set_face_meta(int p_face, const Variant &p_meta);
	Variant get_face_meta(int p_face) const;
	Vector3 get_face_normal(int p_face) const;

	void set_material(const Ref<Material> &p_material) { material = p_material; }
	Ref<Material> get_material() const { return material; }
};
