// What a mesh instance makes of its mesh and puts below itself. Later changes of the mesh don't reach it.
#include "scene/3d/drawing/mesh_instance.h"
#include "scene/3d/physics/collision_shape.h"
#include "scene/3d/physics/static_body.h"
#include "scene/meshes/array_mesh.h"

// Puts a static body with one collision shape below this node. A mesh instance named "Wall" gets a
// body named "Wall_col". An empty shape adds nothing, whether there was no mesh or the mesh gave
// no shape.
void MeshInstance::_add_collision(const Ref<Shape> &p_shape) {
	FAIL_IF(p_shape.is_null(), "The mesh has no triangles to collide with.");
	StaticBody *body = memnew(StaticBody);
	CollisionShape *collision_shape = memnew(CollisionShape);
	collision_shape->set_shape(p_shape);
	body->add_child(collision_shape);
	body->set_name(String(get_name()) + "_col");
	add_child(body);
	// An owner has to be an ancestor, so this waits until both nodes hang in the tree. Nodes
	// without an owner aren't saved with the scene.
	if (Node *owner = get_owner()) {
		body->set_owner(owner);
		collision_shape->set_owner(owner);
	}
}

void MeshInstance::create_trimesh_collision() { _add_collision(mesh.is_valid() ? mesh->create_trimesh_shape() : Ref<Shape>()); }
void MeshInstance::create_convex_collision() { _add_collision(mesh.is_valid() ? mesh->create_convex_shape() : Ref<Shape>()); }

void MeshInstance::create_debug_tangents() {
	constexpr float LENGTH = 0.04f;
	PoolVector3Array lines;
	PoolColorArray colors;
	for (int i = 0; mesh.is_valid() && i < mesh->get_surface_count(); ++i) {
		const Array arrays = mesh->surface_get_arrays(i);
		const PoolVector3Array vertices = arrays[Mesh::ARRAY_VERTEX], normals = arrays[Mesh::ARRAY_NORMAL];
		const PoolRealArray tangents = arrays[Mesh::ARRAY_TANGENT];
		// Each tangent takes four floats: 24 vertices with 24 normals and 96 tangent floats give
		// 24. A surface that lacks normals or tangents gives 0 and adds no lines.
		const int count = MIN(vertices.size(), MIN(normals.size(), tangents.size() / 4));
		for (int j = 0; j < count; ++j) {
			const Vector3 tangent(tangents[j * 4], tangents[j * 4 + 1], tangents[j * 4 + 2]);
			// The fourth float is the sign that tells which way the binormal points, as it flips
			// where the texture is mirrored.
			const Vector3 binormal = normals[j].cross(tangent).normalized() * tangents[j * 4 + 3];
			// Adds two points and two colors at once, so that both arrays stay equally long, as
			// the surface needs them.
			const auto add_line = [&](const Vector3 &p_direction, const Color &p_color) {
				lines.push_back(vertices[j]);
				lines.push_back(vertices[j] + p_direction * LENGTH);
				colors.push_back(p_color);
				colors.push_back(p_color);
			};
			add_line(normals[j], Color(0, 0, 1));
			add_line(tangent, Color(1, 0, 0));
			add_line(binormal, Color(0, 1, 0));
		}
	}
	if (lines.empty()) {
		return;
	}
	const Ref<SpatialMaterial> material(memnew(SpatialMaterial));
	material->set_flag(SpatialMaterial::FLAG_UNSHADED, true);
	material->set_flag(SpatialMaterial::FLAG_SRGB_VERTEX_COLOR, true);
	material->set_flag(SpatialMaterial::FLAG_ALBEDO_FROM_VERTEX_COLOR, true);
	Array arrays;
	arrays.resize(Mesh::ARRAY_MAX);
	arrays[Mesh::ARRAY_VERTEX] = lines;
	arrays[Mesh::ARRAY_COLOR] = colors;
	const Ref<ArrayMesh> line_mesh(memnew(ArrayMesh));
	line_mesh->add_surface_from_arrays(Mesh::PRIMITIVE_LINES, arrays);
	line_mesh->surface_set_material(0, material);
	// Unlike the collision body, the child gets no owner here.
	MeshInstance *child = memnew(MeshInstance);
	child->set_mesh(line_mesh);
	child->set_name("DebugTangents");
	add_child(child);
}
