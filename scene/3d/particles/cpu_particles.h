// Particles that the CPU simulates, each drawn with the same mesh.
//
// They move and are drawn while the node is visible in the tree. After emission has ended the last ones have 1.2 lifetimes to end
// theirs.
#pragma once

#include "scene/3d/drawing/geometry_instance.h"
#include "scene/meshes/mesh.h"
#include "scene/particles/cpu_particles_node.h"

#include <optional>

class CPUParticles : public CPUParticlesNode<CPUParticles, GeometryInstance, Vector3> {
	OBJECT_CLASS(CPUParticles, GeometryInstance);

public:
	enum DrawOrder : int {
		DRAW_ORDER_INDEX,
		// The oldest first.
		DRAW_ORDER_LIFETIME,
		// The farthest from the viewport's camera first.
		DRAW_ORDER_VIEW_DEPTH,
	};
	enum Parameter : int { PARTICLE_PARAMETERS(PARTICLE_ENUMERATOR) };
	enum Flags : int { PARTICLE_FLAGS(PARTICLE_ENUMERATOR) };
	enum EmissionShape : int {
		EMISSION_SHAPE_POINT,
		EMISSION_SHAPE_SPHERE,
		EMISSION_SHAPE_BOX,
		EMISSION_SHAPE_POINTS,
		// The normals say where the particles of a point go.
		EMISSION_SHAPE_DIRECTED_POINTS,
		EMISSION_SHAPE_MAX,
	};

private:
	friend class CPUParticlesNode;

	float flatness = 0;
	Ref<Mesh> mesh;
	// The material of the mesh's first surface, which the next mesh gets unless it has one.
	Ref<Material> material_draw;
	// Where the node was when a cycle began between two frames, until the tree tells of its place.
	std::optional<Transform> begin_transform;

	bool _has_surface() const { return mesh.is_valid() && mesh->get_surface_count() > 0; }

	Vector3 _draw_direction() const;
	Vector3 _draw_place() const;
	Vector3 _turn_to(const Vector3 &p_velocity, const Vector3 &p_normal) const;
	bool _is_flat() const { return particle_flags[FLAG_DISABLE_Z]; }
	Vector3 _get_tangent(const Vector3 &p_offset) const;
	void _orient(Particle &r_particle) const;
	bool _sort_by_view(int *r_order) const;
	void _show_particles(bool p_shown);
	void _begin_cycle_here();
	void _carry_first_particles();

protected:
	static void _bind_methods();
	void _notification(int p_what);
	bool _set(const StringName &p_name, const Variant &p_value);
	bool _get(const StringName &p_name, Variant &r_value) const;
	void _get_property_list(List<PropertyInfo> *p_list) const;

public:
	CPUParticles();
	~CPUParticles() override;

	void set_emitting(bool p_emitting);
	void set_lifetime(float p_lifetime);
	// All begin anew.
	void set_amount(int p_amount);
	void set_param(Parameter p_param, float p_value);
	float get_param(Parameter p_param) const;
	void set_param_randomness(Parameter p_param, float p_randomness);
	float get_param_randomness(Parameter p_param) const;
	// Over the particle's life. An untouched curve gets the parameter's range.
	void set_param_curve(Parameter p_param, const Ref<Curve> &p_curve);
	Ref<Curve> get_param_curve(Parameter p_param) const;
	void set_particle_flag(Flags p_flag, bool p_enable);
	bool get_particle_flag(Flags p_flag) const;
	void set_emission_shape(EmissionShape p_shape);
	EmissionShape get_emission_shape() const { return EmissionShape(emission_shape); }
	DrawOrder get_draw_order() const { return DrawOrder(draw_order); }
	void set_draw_order(DrawOrder p_order);
	// Without local coordinates particles stay in the world where the node moves on.
	void set_use_local_coordinates(bool p_enable) { local_coords = p_enable; }
	void set_emission_box_extents(const Vector3 &p_extents) { emission_extents = p_extents; }
	Vector3 get_emission_box_extents() const { return emission_extents; }
	// At 1 the spread is a fan instead of a cone.
	void set_flatness(float p_amount) { flatness = p_amount; }
	float get_flatness() const { return flatness; }
	void set_mesh(const Ref<Mesh> &p_mesh);
	Ref<Mesh> get_mesh() const { return mesh; }

	// Takes the settings of a node whose particles the GPU simulates.
	void convert_from_particles(Node *p_particles);

	AABB get_aabb() const override { return AABB(); }
	PoolVector<Face3> get_faces(uint32_t p_usage_flags) const override { return PoolVector<Face3>(); }
	void change_callback(Object *p_changed, const char *p_property) override;
	String get_configuration_warning() const override;
};
