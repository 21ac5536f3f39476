// The 3D shapes that a few numbers describe.
#pragma once

#include "scene/shapes/shape.h"

class BoxShape : public Shape {
	OBJECT_CLASS(BoxShape, Shape);

	// Half of the size.
	Vector3 extents{ 0.5f, 0.5f, 0.5f };

protected:
	static void _bind_methods();
	void _update_shape() override;

public:
	BoxShape();

	void set_extents(const Vector3 &p_extents) { _change(extents, p_extents); }
	Vector3 get_extents() const { return extents; }
	Vector<Vector3> get_debug_mesh_lines() const override;
};

class SphereShape : public Shape {
	OBJECT_CLASS(SphereShape, Shape);

	float radius = 0.5f;

protected:
	static void _bind_methods();
	void _update_shape() override;

public:
	SphereShape();

	void set_radius(float p_radius) { _change(radius, p_radius); }
	float get_radius() const { return radius; }
	Vector<Vector3> get_debug_mesh_lines() const override;
};

// All that lies under a plane.
class PlaneShape : public Shape {
	OBJECT_CLASS(PlaneShape, Shape);

	Plane plane{ 0, 1, 0, 0 };

protected:
	static void _bind_methods();
	void _update_shape() override;

public:
	PlaneShape();

	void set_plane(const Plane &p_plane) { _change(plane, p_plane); }
	Plane get_plane() const { return plane; }
	Vector<Vector3> get_debug_mesh_lines() const override;
};

// From the origin along +z. It keeps its body off what its tip touches.
class RayShape : public Shape {
	OBJECT_CLASS(RayShape, Shape);

	float length = 1;
	bool slips_on_slope = false;

protected:
	static void _bind_methods();
	void _update_shape() override;

public:
	RayShape();

	void set_length(float p_length) { _change(length, p_length); }
	float get_length() const { return length; }
	void set_slips_on_slope(bool p_active) { _change(slips_on_slope, p_active); }
	bool get_slips_on_slope() const { return slips_on_slope; }
	Vector<Vector3> get_debug_mesh_lines() const override;
};

// Lies along the z axis. The height is that of its middle part, without the round ends.
class CapsuleShape : public Shape {
	OBJECT_CLASS(CapsuleShape, Shape);

	float radius = 0.5f;
	float height = 1;

protected:
	static void _bind_methods();
	void _update_shape() override;

public:
	CapsuleShape();

	void set_radius(float p_radius) { _change(radius, p_radius); }
	float get_radius() const { return radius; }
	void set_height(float p_height) { _change(height, p_height); }
	float get_height() const { return height; }
	Vector<Vector3> get_debug_mesh_lines() const override;
};

// Stands along the y axis.
class CylinderShape : public Shape {
	OBJECT_CLASS(CylinderShape, Shape);

	float radius = 0.5f;
	float height = 1;

protected:
	static void _bind_methods();
	void _update_shape() override;

public:
	CylinderShape();

	void set_radius(float p_radius) { _change(radius, p_radius); }
	float get_radius() const { return radius; }
	void set_height(float p_height) { _change(height, p_height); }
	float get_height() const { return height; }
	Vector<Vector3> get_debug_mesh_lines() const override;
};
