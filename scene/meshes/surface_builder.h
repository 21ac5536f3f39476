// Collects the vertices of generated meshes.
#pragma once

#include "core/containers/local_vector.h"
#include "scene/meshes/mesh.h"

// Entry i of vertices, normals and uvs and numbers 4i to 4i + 3 of tangents belong to the same
// vertex. Only add() extends these lists, which keeps them in step.
class SurfaceBuilder {
	LocalVector<Vector3> vertices;
	LocalVector<Vector3> normals;
	LocalVector<real_t> tangents;
	LocalVector<Vector2> uvs;
	LocalVector<int> indices;

	template <typename T>
	static Variant _pack(const LocalVector<T> &p_elements) {
		PoolVector<T> packed;
		packed.load(p_elements.ptr(), p_elements.size());
		return packed;
	}

public:
	explicit SurfaceBuilder(int p_vertex_count) {
		vertices.reserve(p_vertex_count);
		normals.reserve(p_vertex_count);
		tangents.reserve(p_vertex_count * 4);
		uvs.reserve(p_vertex_count);
	}

	int get_vertex_count() const { return int(vertices.size()); }

	void add(const Vector3 &p_vertex, const Vector3 &p_normal, const Vector3 &p_tangent, const Vector2 &p_uv) {
		vertices.push_back(p_vertex);
		normals.push_back(p_normal);
		// A tangent is stored as four numbers, the last being the binormal's sign. Here it is 1
		// throughout, so no texture is mirrored.
		for (const real_t number : { p_tangent.x, p_tangent.y, p_tangent.z, real_t(1) }) {
			tangents.push_back(number);
		}
		uvs.push_back(p_uv);
	}
	void add_triangle(int p_a, int p_b, int p_c) {
		indices.push_back(p_a);
		indices.push_back(p_b);
		indices.push_back(p_c);
	}
	// The square between two columns of two rows, which begin at these vertices. Clockwise when rows go down and columns to the right.
	void add_square(int p_row, int p_next_row, int p_step = 1) {
		// With rows beginning at 0 and 5 and a step of 1, the triangles are 0, 1, 5 and 1, 6, 5.
		// They share the edge from 1 to 5.
		add_triangle(p_row, p_row + p_step, p_next_row);
		add_triangle(p_row + p_step, p_next_row + p_step, p_next_row);
	}

	void store(Array &r_arrays) const {
		r_arrays[Mesh::ARRAY_VERTEX] = _pack(vertices);
		r_arrays[Mesh::ARRAY_NORMAL] = _pack(normals);
		r_arrays[Mesh::ARRAY_TANGENT] = _pack(tangents);
		r_arrays[Mesh::ARRAY_TEX_UV] = _pack(uvs);
		// Without indices the slot stays as the caller left it.
		if (!indices.empty()) {
			r_arrays[Mesh::ARRAY_INDEX] = _pack(indices);
		}
	}
};
