// A mesh whose points the physics server moves: cloth, jelly. Points can be pinned in place or to other nodes.
//
// Only some physics servers have soft bodies. Under the others the mesh is shown as it is, and nothing is sent.
#pragma once

#include "scene/3d/drawing/mesh_instance.h"
#include "scene/physics/layered_node.h"
#include "servers/physics_3d/physics_server.h"

// Where the server writes the points to in each frame: the vertex buffer of the body's own mesh.
class SoftBodyVisualServerHandler {
	friend class SoftBody;

	RID mesh_rid;
	int surface_index = 0;
	uint32_t stride = 0;
	uint32_t vertex_offset = 0;
	uint32_t normal_offset = 0;
	PoolVector<uint8_t> vertex_buffer;
	// Only while the server writes.
	uint8_t *out = nullptr;

	bool is_ready() const { return mesh_rid.is_valid(); }
	void prepare(const Ref<Mesh> &p_mesh, int p_surface);
	void _write(int p_vertex, uint32_t p_offset, const Vector3 &p_value);

public:
	// What the mesh has no room for is left out.
	void write_vertex(int p_vertex, const Vector3 &p_position) { _write(p_vertex, vertex_offset, p_position); }
	void write_normal(int p_vertex, const Vector3 &p_normal) { _write(p_vertex, normal_offset, p_normal); }
	void write_aabb(const AABB &p_aabb);
};

class SoftBody : public LayeredNode<MeshInstance> {
	OBJECT_CLASS(SoftBody, MeshInstance);

	struct PinnedPoint {
		// -1 for none.
		int point_index = -1;
		// Empty for a point that is pinned in place.
		NodePath spatial_attachment_path;
		ObjectID attachment = 0;
		// In the attachment's space.
		Vector3 offset;
	};

	const RID body_rid;
	SoftBodyVisualServerHandler visual_server_handler;
	NodePath parent_collision_ignore;
	LocalVector<PinnedPoint> pinned_points;
	// What scenes and copies get in place of the mesh whose points have moved, and of the world's origin, where the node went with them.
	Ref<Mesh> rest_mesh;
	Transform rest_transform;
	bool owns_soft_mesh = false;
	bool are_points_placed = false;
	bool first_draw_done = false;
	bool pin_cache_stale = true;
	bool ray_pickable = true;

	void _send_collision_layer(uint32_t p_layer) override { _send(&PhysicsServer::soft_body_set_collision_layer, p_layer); }
	void _send_collision_mask(uint32_t p_mask) override { _send(&PhysicsServer::soft_body_set_collision_mask, p_mask); }

	template <typename T>
	void _send(void (PhysicsServer::*p_method)(RID, T), T p_value) {
		if (body_rid.is_valid()) {
			(PhysicsServer::get_singleton()->*p_method)(body_rid, p_value);
		}
	}
	template <typename T>
	T _ask(T (PhysicsServer::*p_method)(RID) const) const {
		return body_rid.is_valid() ? (PhysicsServer::get_singleton()->*p_method)(body_rid) : T();
	}

	void _sync_physics_mesh();
	void _become_mesh_owner();
	void _sync_ray_pickable();
	void _place_points();
	void _draw_soft_mesh();
	void _move_pinned_points();
	void _attach(PinnedPoint &r_point, const NodePath &p_path);
	void _set_pinned_point_indices(const Array &p_indices);
	// The one that "attachments/N/..." names; null when there is none.
	const PinnedPoint *_find_pinned_point(const String &p_name, String &r_field) const;

protected:
	static void _bind_methods();
	void _notification(int p_what);
	bool _set(const StringName &p_name, const Variant &p_value);
	bool _get(const StringName &p_name, Variant &r_value) const;
	void _get_property_list(List<PropertyInfo> *p_list) const;

public:
	SoftBody();
	~SoftBody() override;

	void set_mesh(const Ref<Mesh> &p_mesh) override;
	Variant get_stored_value(const StringName &p_property, Receiver p_receiver) const override;

	// What is there when the node gets ready is passed through.
	void set_parent_collision_ignore(const NodePath &p_path) { parent_collision_ignore = p_path; }
	NodePath get_parent_collision_ignore() const { return parent_collision_ignore; }
	Array get_collision_exceptions();
	void add_collision_exception_with(Node *p_node);
	void remove_collision_exception_with(Node *p_node);
	void set_ray_pickable(bool p_ray_pickable);
	bool is_ray_pickable() const { return ray_pickable; }

	// The server has these; 0 without a soft body there.
	void set_simulation_precision(int p_value) { _send(&PhysicsServer::soft_body_set_simulation_precision, p_value); }
	int get_simulation_precision() { return _ask(&PhysicsServer::soft_body_get_simulation_precision); }
	void set_total_mass(float p_value) { _send(&PhysicsServer::soft_body_set_total_mass, p_value); }
	float get_total_mass() { return _ask(&PhysicsServer::soft_body_get_total_mass); }
	void set_linear_stiffness(float p_value) { _send(&PhysicsServer::soft_body_set_linear_stiffness, p_value); }
	float get_linear_stiffness() { return _ask(&PhysicsServer::soft_body_get_linear_stiffness); }
	void set_areaAngular_stiffness(float p_value) { _send(&PhysicsServer::soft_body_set_areaAngular_stiffness, p_value); }
	float get_areaAngular_stiffness() { return _ask(&PhysicsServer::soft_body_get_areaAngular_stiffness); }
	void set_volume_stiffness(float p_value) { _send(&PhysicsServer::soft_body_set_volume_stiffness, p_value); }
	float get_volume_stiffness() { return _ask(&PhysicsServer::soft_body_get_volume_stiffness); }
	void set_pressure_coefficient(float p_value) { _send(&PhysicsServer::soft_body_set_pressure_coefficient, p_value); }
	float get_pressure_coefficient() { return _ask(&PhysicsServer::soft_body_get_pressure_coefficient); }
	void set_pose_matching_coefficient(float p_value) { _send(&PhysicsServer::soft_body_set_pose_matching_coefficient, p_value); }
	float get_pose_matching_coefficient() { return _ask(&PhysicsServer::soft_body_get_pose_matching_coefficient); }
	void set_damping_coefficient(float p_value) { _send(&PhysicsServer::soft_body_set_damping_coefficient, p_value); }
	float get_damping_coefficient() { return _ask(&PhysicsServer::soft_body_get_damping_coefficient); }
	void set_drag_coefficient(float p_value) { _send(&PhysicsServer::soft_body_set_drag_coefficient, p_value); }
	float get_drag_coefficient() { return _ask(&PhysicsServer::soft_body_get_drag_coefficient); }

	String get_configuration_warning() const override;
};
