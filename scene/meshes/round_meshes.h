// Capsules, cylinders and spheres: rings of vertices around an axis, joined by bands. The last vertex of a ring lies on the first, with
// the other end of the texture.
#pragma once

#include "scene/meshes/primitive_mesh.h"

// Lies along the z axis. The height is that of its middle part, without the round ends.
class CapsuleMesh : public PrimitiveMesh {
	OBJECT_CLASS(CapsuleMesh, PrimitiveMesh);

	float radius = 0.5f;
	float mid_height = 1;
	int radial_segments = 64;
	int rings = 8;

protected:
	static void _bind_methods();
	void _generate_mesh_arrays(Array &r_arrays) const override;
	int64_t _get_vertex_count() const override { return 3 * (int64_t(rings) + 2) * (int64_t(radial_segments) + 1); }

public:
	void set_radius(float p_radius) { _change(radius, p_radius); }
	float get_radius() const { return radius; }
	void set_mid_height(float p_mid_height) { _change(mid_height, p_mid_height); }
	float get_mid_height() const { return mid_height; }
	void set_radial_segments(int p_segments) { _change_divisions(radial_segments, MAX(p_segments, 4)); }
	int get_radial_segments() const { return radial_segments; }
	void set_rings(int p_rings) { _change_divisions(rings, MAX(p_rings, 1)); }
	int get_rings() const { return rings; }
};

// Stands along the y axis. A radius of 0 makes a cone.
class CylinderMesh : public PrimitiveMesh {
	OBJECT_CLASS(CylinderMesh, PrimitiveMesh);

	float top_radius = 0.5f;
	float bottom_radius = 0.5f;
	float height = 1;
	int radial_segments = 64;
	int rings = 4;

protected:
	static void _bind_methods();
	void _generate_mesh_arrays(Array &r_arrays) const override;
	int64_t _get_vertex_count() const override { return (int64_t(rings) + 4) * (int64_t(radial_segments) + 1) + 2; }

public:
	void set_top_radius(float p_radius) { _change(top_radius, p_radius); }
	float get_top_radius() const { return top_radius; }
	void set_bottom_radius(float p_radius) { _change(bottom_radius, p_radius); }
	float get_bottom_radius() const { return bottom_radius; }
	void set_height(float p_height) { _change(height, p_height); }
	float get_height() const { return height; }
	void set_radial_segments(int p_segments) { _change_divisions(radial_segments, MAX(p_segments, 4)); }
	int get_radial_segments() const { return radial_segments; }
	void set_rings(int p_rings) { _change_divisions(rings, MAX(p_rings, 0)); }
	int get_rings() const { return rings; }
};

class SphereMesh : public PrimitiveMesh {
	OBJECT_CLASS(SphereMesh, PrimitiveMesh);

	float radius = 0.5f;
	float height = 1;
	int radial_segments = 64;
	int rings = 32;
	// The upper half, as high as the whole sphere, on a flat base.
	bool is_hemisphere = false;

protected:
	static void _bind_methods();
	void _generate_mesh_arrays(Array &r_arrays) const override;
	int64_t _get_vertex_count() const override { return (int64_t(rings) + 2) * (int64_t(radial_segments) + 1); }

public:
	void set_radius(float p_radius) { _change(radius, p_radius); }
	float get_radius() const { return radius; }
	void set_height(float p_height) { _change(height, p_height); }
	float get_height() const { return height; }
	void set_radial_segments(int p_segments) { _change_divisions(radial_segments, MAX(p_segments, 4)); }
	int get_radial_segments() const { return radial_segments; }
	void set_rings(int p_rings) { _change_divisions(rings, MAX(p_rings, 1)); }
	int get_rings() const { return rings; }
	void set_is_hemisphere(bool p_is_hemisphere) { _change(is_hemisphere, p_is_hemisphere); }
	bool get_is_hemisphere() const { return is_hemisphere; }
};
