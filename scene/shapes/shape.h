// What 3D bodies and areas are made of. Each shape owns one of the physics server's and hands its numbers on whenever they change,
// then tells whoever uses it. Main thread only.
#pragma once

#include "core/base/first_use.h"
#include "core/object/resource.h"
#include "servers/physics_3d/physics_server.h"

class ArrayMesh;

class Shape : public Resource {
	OBJECT_CLASS(Shape, Resource);
	RESOURCE_EXTENSION("shape");

	// As long as this object lives; empty only without a physics server.
	const RID shape;
	// The server has one of its own until this is set.
	real_t margin = 0.001f;
	FirstUse<Ref<ArrayMesh>> debug_mesh;

protected:
	static void _bind_methods();

	explicit Shape(PhysicsServer::ShapeType p_type);

	// Each shape sends its numbers first.
	virtual void _update_shape();
	void _send_data(const Variant &p_data);
	Variant _get_sent_data() const;
	void _drop_debug_mesh();
	Ref<ArrayMesh> _make_debug_mesh() const;
	// What all setters do.
	template <typename T>
	void _change(T &r_parameter, const T &p_value) {
		r_parameter = p_value;
		_update_shape();
		notify_change_to_owners();
	}

public:
	~Shape() override;

	// A property that takes any shape is saved as such, whatever is found in the file later.
	String get_class_for_save() const override { return "Shape"; }
	RID get_rid() const override { return shape; }

	void set_margin(real_t p_margin);
	real_t get_margin() const { return margin; }

	// The outline: every two points are a line.
	virtual Vector<Vector3> get_debug_mesh_lines() const = 0;
	// The same mesh until the shape changes.
	Ref<ArrayMesh> get_debug_mesh();
	// Appends the outline, moved by the transform.
	void add_vertices_to_array(PoolVector<Vector3> &r_array, const Transform &p_transform) const;
};
