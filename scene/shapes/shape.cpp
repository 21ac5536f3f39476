/*
 * Ties a 3D shape to its counterpart in the physics server and builds the wireframe that shows it.
 * A subclass sends its numbers with _send_data and then runs _update_shape here, which throws the
 * old wireframe away before it signals. The next get_debug_mesh builds a new one from
 * get_debug_mesh_lines; add_vertices_to_array asks for the same lines but keeps nothing.
 */
#include "scene/shapes/shape.h"

#include "core/engine/os.h"
#include "core/object/class_db.h"
#include "scene/materials/material.h"
#include "scene/meshes/array_mesh.h"
#include "scene/tree/scene_tree.h"

// The class registry makes shapes, too, to look at their defaults, and may do so without servers.
Shape::Shape(PhysicsServer::ShapeType p_type) :
		shape(PhysicsServer::get_singleton() ? PhysicsServer::get_singleton()->shape_create(p_type) : RID()) {}

Shape::~Shape() {
	// The server may be gone before the last shape is.
	if (PhysicsServer *server = PhysicsServer::get_singleton(); server && shape.is_valid()) {
		server->free(shape);
	}
}

void Shape::_send_data(const Variant &p_data) {
	if (shape.is_valid()) {
		PhysicsServer::get_singleton()->shape_set_data(shape, p_data);
	}
}

Variant Shape::_get_sent_data() const { return shape.is_valid() ? PhysicsServer::get_singleton()->shape_get_data(shape) : Variant(); }

// Whoever hears of the change may ask for the new mesh.
void Shape::_update_shape() {
	_drop_debug_mesh();
	emit_changed();
}

// Goes past _change: the debug mesh stays and no signal goes out.
void Shape::set_margin(real_t p_margin) {
	margin = p_margin;
	if (shape.is_valid()) {
		PhysicsServer::get_singleton()->shape_set_margin(shape, margin);
	}
}

void Shape::_drop_debug_mesh() { debug_mesh.drop(); }

Ref<ArrayMesh> Shape::get_debug_mesh() {
	return debug_mesh.get([this] { return _make_debug_mesh(); });
}

Ref<ArrayMesh> Shape::_make_debug_mesh() const {
	const Vector<Vector3> lines = get_debug_mesh_lines();
	const Ref<ArrayMesh> mesh(memnew(ArrayMesh));
	// No outline gives a mesh without surfaces, not null. There would be no surface 0 to take the
	// material below.
	if (lines.empty()) {
		return mesh;
	}
	PoolVector<Vector3> vertices;
	FAIL_IF_V(vertices.load(lines.ptr(), lines.size()) != OK, mesh);
	Array arrays;
	arrays.resize(Mesh::ARRAY_MAX);
	arrays[Mesh::ARRAY_VERTEX] = vertices;
	mesh->add_surface_from_arrays(Mesh::PRIMITIVE_LINES, arrays);
	if (SceneTree *tree = Object::cast_to<SceneTree>(OS::get_singleton()->get_main_loop())) {
		mesh->surface_set_material(0, tree->get_collision_debug_material());
	}
	return mesh;
}

void Shape::add_vertices_to_array(PoolVector<Vector3> &r_array, const Transform &p_transform) const {
	const Vector<Vector3> lines = get_debug_mesh_lines();
	// Taken before the array grows: with 8 points in it and 24 new ones, lines[0] lands at 8 and
	// the last at 31. If it can't grow, nothing is added.
	const int size = r_array.size();
	if (lines.empty() || r_array.resize(size + lines.size()) != OK) {
		return;
	}
	const PoolVector<Vector3>::Write w = r_array.write();
	for (int i = 0; i < lines.size(); ++i) {
		w[size + i] = p_transform.xform(lines[i]);
	}
}

void Shape::_bind_methods() {
	ClassDB::bind_method({ "set_margin", "margin" }, &Shape::set_margin);
	ClassDB::bind_method({ "get_margin" }, &Shape::get_margin);
	ClassDB::bind_method({ "get_debug_mesh" }, &Shape::get_debug_mesh);

	BIND_PROPERTY(PropertyInfo(Variant::REAL, "margin", PROPERTY_HINT_RANGE, "0.001,10,0.001"), "set_margin", "get_margin");
}
