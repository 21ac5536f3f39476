// Cloth and jelly: a Bullet soft body made of a mesh's first surface.
//
// Vertices at the same place become one node, and each node's place goes back to all of them. The numbers and pins are kept here, so
// they outlive the Bullet body, which every mesh makes anew. Node indices of earlier meshes may lead nowhere.
#pragma once

#include "modules/bullet/collision_object_bullet.h"
#include "scene/meshes/mesh.h"

#include <BulletSoftBody/btSoftBody.h>
#include <vector>

class SoftBodyVisualServerHandler;

class SoftBodyBullet : public CollisionObjectBullet {
	struct Parameters {
		int simulation_precision = 5;
		real_t linear_stiffness = 0.5;
		real_t areaAngular_stiffness = 0.5;
		real_t volume_stiffness = 0.5;
		real_t pressure_coefficient = 0;
		real_t pose_matching_coefficient = 0;
		real_t damping_coefficient = 0.01;
		real_t drag_coefficient = 0;
	};

	// The Bullet object, null without a mesh.
	btSoftBody *bt_soft_body = nullptr;
	// The mesh's vertices at each node.
	std::vector<std::vector<int>> indices_table;
	// As they were when the mesh was set. Those of the mesh itself move with the body.
	PoolVector<Vector3> rest_vertices;
	btSoftBody::Material *mat0 = nullptr;
	Parameters parameters;
	// A sheet holds nothing that could press. Bullet would divide by its volume.
	bool is_flat = false;
	real_t total_mass = 1;
	// Nodes without mass.
	LocalVector<int> pinned_nodes;

	bool _has_node(int p_index) const { return bt_soft_body && p_index >= 0 && p_index < bt_soft_body->m_nodes.size(); }
	void _generate_bending_constraints();
	void release_soft_body();
	void build_soft_mesh_body(const PoolVector<int> &p_indices);
	void configure_soft_body();
	void restore_rest_positions();
	void _apply_parameters();
	// Calls the function, which changes masses of the Bullet body.
	template <typename F>
	void _change_masses(const F &p_change) {
		const bool has_moved = !bt_soft_body->m_bUpdateRtCst;
		p_change();
		if (has_moved) {
			// Before its next step, Bullet would also take the lengths that the links have by now for those at rest.
			bt_soft_body->updateLinkConstants();
			bt_soft_body->m_bUpdateRtCst = false;
		}
	}
	template <typename T>
	void _set_parameter(T &r_parameter, T p_value) {
		FAIL_IF(!std::isfinite(p_value));
		r_parameter = p_value;
		_apply_parameters();
	}

public:
	SoftBodyBullet() : CollisionObjectBullet(TYPE_SOFT_BODY) {}

	btSoftBody *get_bt_soft_body() const { return bt_soft_body; }

	void set_soft_mesh(const Ref<Mesh> &p_mesh);
	// Places the mesh as it was, whatever has become of it.
	void set_soft_transform(const Transform &p_transform);
	void update_visual_server(SoftBodyVisualServerHandler *p_handler) const;
	void set_activation_state(bool p_active);
	// Before every ray: makes the tree of faces, which Bullet drops whenever masses change. Bullet's own way to make it grows the tree
	// along neighbouring faces, and never ends when the mesh has several pieces.
	void prepare_for_ray();

	// Places in the world. 0 for a node that isn't there.
	Vector3 get_node_position(int p_node_index) const;
	void set_node_position(int p_node_index, const Vector3 &p_global_position);
	// Of a vertex, in the mesh.
	Vector3 get_node_offset(int p_vertex_index) const;
	// 0 pins the node.
	void set_node_mass(int p_node_index, real_t p_mass);
	real_t get_node_mass(int p_node_index) const;
	void restore_node_masses();

	void set_simulation_precision(int p_precision) { _set_parameter(parameters.simulation_precision, p_precision); }
	int get_simulation_precision() const { return parameters.simulation_precision; }
	void set_linear_stiffness(real_t p_stiffness) { _set_parameter(parameters.linear_stiffness, p_stiffness); }
	real_t get_linear_stiffness() const { return parameters.linear_stiffness; }
	void set_areaAngular_stiffness(real_t p_stiffness) { _set_parameter(parameters.areaAngular_stiffness, p_stiffness); }
	real_t get_areaAngular_stiffness() const { return parameters.areaAngular_stiffness; }
	void set_volume_stiffness(real_t p_stiffness) { _set_parameter(parameters.volume_stiffness, p_stiffness); }
	real_t get_volume_stiffness() const { return parameters.volume_stiffness; }
	void set_pressure_coefficient(real_t p_coefficient) { _set_parameter(parameters.pressure_coefficient, p_coefficient); }
	real_t get_pressure_coefficient() const { return parameters.pressure_coefficient; }
	void set_pose_matching_coefficient(real_t p_coefficient) { _set_parameter(parameters.pose_matching_coefficient, p_coefficient); }
	real_t get_pose_matching_coefficient() const { return parameters.pose_matching_coefficient; }
	void set_damping_coefficient(real_t p_coefficient) { _set_parameter(parameters.damping_coefficient, p_coefficient); }
	real_t get_damping_coefficient() const { return parameters.damping_coefficient; }
	void set_drag_coefficient(real_t p_coefficient) { _set_parameter(parameters.drag_coefficient, p_coefficient); }
	real_t get_drag_coefficient() const { return parameters.drag_coefficient; }
	void set_total_mass(real_t p_mass);
	real_t get_total_mass() const { return total_mass; }

	void set_space(SpaceBullet *p_space) override;
	void apply_collision_filters() override;
	bool takes_part_in_steps() const override { return false; }
	void deliver_step_events() override {}
	void begin_step_checks() override {}
	void end_step_checks() override {}
	void on_enter_area(AreaBullet *) override {}
	void on_exit_area(AreaBullet *) override {}
};
