// Generated meshes with flat sides. Each side is a grid with vertices of its own. Cubes and prisms have a texture of three by two parts.
#pragma once

#include "scene/meshes/primitive_mesh.h"

class CubeMesh : public PrimitiveMesh {
	OBJECT_CLASS(CubeMesh, PrimitiveMesh);

	Vector3 size{ 1, 1, 1 };
	// Lines between the edges.
	int subdivide_width = 0;
	int subdivide_height = 0;
	int subdivide_depth = 0;

protected:
	static void _bind_methods();
	void _generate_mesh_arrays(Array &r_arrays) const override;
	int64_t _get_vertex_count() const override;

public:
	void set_size(const Vector3 &p_size) { _change(size, p_size); }
	Vector3 get_size() const { return size; }
	void set_subdivide_width(int p_divisions) { _change_divisions(subdivide_width, MAX(p_divisions, 0)); }
	int get_subdivide_width() const { return subdivide_width; }
	void set_subdivide_height(int p_divisions) { _change_divisions(subdivide_height, MAX(p_divisions, 0)); }
	int get_subdivide_height() const { return subdivide_height; }
	void set_subdivide_depth(int p_divisions) { _change_divisions(subdivide_depth, MAX(p_divisions, 0)); }
	int get_subdivide_depth() const { return subdivide_depth; }
};

// Lies flat and is seen from above.
class PlaneMesh : public PrimitiveMesh {
	OBJECT_CLASS(PlaneMesh, PrimitiveMesh);

	Size2 size{ 10, 10 };
	int subdivide_width = 0;
	int subdivide_depth = 0;

protected:
	static void _bind_methods();
	void _generate_mesh_arrays(Array &r_arrays) const override;
	int64_t _get_vertex_count() const override { return (int64_t(subdivide_width) + 2) * (int64_t(subdivide_depth) + 2); }

public:
	void set_size(const Size2 &p_size) { _change(size, p_size); }
	Size2 get_size() const { return size; }
	void set_subdivide_width(int p_divisions) { _change_divisions(subdivide_width, MAX(p_divisions, 0)); }
	int get_subdivide_width() const { return subdivide_width; }
	void set_subdivide_depth(int p_divisions) { _change_divisions(subdivide_depth, MAX(p_divisions, 0)); }
	int get_subdivide_depth() const { return subdivide_depth; }
};

// A roof: its ridge runs along the z axis.
class PrismMesh : public PrimitiveMesh {
	OBJECT_CLASS(PrismMesh, PrimitiveMesh);

	// Where the ridge is: 0 over the left edge, 1 over the right one.
	float left_to_right = 0.5f;
	Vector3 size{ 1, 1, 1 };
	int subdivide_width = 0;
	int subdivide_height = 0;
	int subdivide_depth = 0;

protected:
	static void _bind_methods();
	void _generate_mesh_arrays(Array &r_arrays) const override;
	int64_t _get_vertex_count() const override;

public:
	void set_left_to_right(float p_left_to_right) { _change(left_to_right, p_left_to_right); }
	float get_left_to_right() const { return left_to_right; }
	void set_size(const Vector3 &p_size) { _change(size, p_size); }
	Vector3 get_size() const { return size; }
	void set_subdivide_width(int p_divisions) { _change_divisions(subdivide_width, MAX(p_divisions, 0)); }
	int get_subdivide_width() const { return subdivide_width; }
	void set_subdivide_height(int p_divisions) { _change_divisions(subdivide_height, MAX(p_divisions, 0)); }
	int get_subdivide_height() const { return subdivide_height; }
	void set_subdivide_depth(int p_divisions) { _change_divisions(subdivide_depth, MAX(p_divisions, 0)); }
	int get_subdivide_depth() const { return subdivide_depth; }
};

// Stands upright and is seen from the front. Without indices, so that it can't be flipped.
class QuadMesh : public PrimitiveMesh {
	OBJECT_CLASS(QuadMesh, PrimitiveMesh);

	Size2 size{ 1, 1 };

protected:
	static void _bind_methods();
	void _generate_mesh_arrays(Array &r_arrays) const override;
	int64_t _get_vertex_count() const override { return 6; }

public:
	void set_size(const Size2 &p_size) { _change(size, p_size); }
	Size2 get_size() const { return size; }
};

// A single point.
class PointMesh : public PrimitiveMesh {
	OBJECT_CLASS(PointMesh, PrimitiveMesh);

protected:
	void _generate_mesh_arrays(Array &r_arrays) const override { r_arrays[ARRAY_VERTEX] = PoolVector<Vector3>{ Vector3() }; }
	int64_t _get_vertex_count() const override { return 1; }

public:
	PointMesh() : PrimitiveMesh(PRIMITIVE_POINTS) {}
};
