// Particles of the plane that the CPU simulates, each drawn as a quad with the same texture.
//
// They move and are drawn while the node is visible in the tree. After emission has ended the last ones have 1.2 lifetimes to end
// theirs.
#pragma once

#include "scene/2d/node_2d.h"
#include "scene/particles/cpu_particles_node.h"

class CPUParticles2D : public CPUParticlesNode<CPUParticles2D, Node2D, Vector2> {
	OBJECT_CLASS(CPUParticles2D, Node2D);

public:
	enum DrawOrder : int {
		DRAW_ORDER_INDEX,
		// The oldest first.
		DRAW_ORDER_LIFETIME,
	};
	enum Parameter : int { PARTICLE_PARAMETERS(PARTICLE_ENUMERATOR) };
	// Only the first does anything here.
	enum Flags : int { PARTICLE_FLAGS(PARTICLE_ENUMERATOR) };
	enum EmissionShape : int {
		EMISSION_SHAPE_POINT,
		EMISSION_SHAPE_SPHERE,
		EMISSION_SHAPE_RECTANGLE,
		EMISSION_SHAPE_POINTS,
		// The normals say where the particles of a point go.
		EMISSION_SHAPE_DIRECTED_POINTS,
		EMISSION_SHAPE_MAX,
	};

private:
	friend class CPUParticlesNode;

	// As long as this object lives.
	RID quad_mesh;
	Ref<Texture> texture;
	Ref<Texture> normalmap;

	void _rebuild_quad_mesh();
	void _texture_changed();

	Vector2 _draw_direction() const;
	Vector2 _draw_place() const;
	static Vector2 _turn_to(const Vector2 &p_velocity, const Vector2 &p_normal);
	bool _is_flat() const { return true; }
	Vector2 _get_tangent(const Vector2 &p_offset) const { return Vector2(-p_offset.y, p_offset.x).normalized(); }
	void _orient(Particle &r_particle) const;
	bool _sort_by_view(int *r_order) const { return true; }
	void _show_particles(bool p_shown);

protected:
	static void _bind_methods();
	void _notification(int p_what);

public:
	CPUParticles2D();
	~CPUParticles2D() override;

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
	void set_draw_order(DrawOrder p_order) { draw_order = p_order; }
	// Without local coordinates particles stay in the world where the node moves on.
	void set_use_local_coordinates(bool p_enable);
	void set_emission_rect_extents(const Vector2 &p_extents) { emission_extents = p_extents; }
	Vector2 get_emission_rect_extents() const { return emission_extents; }
	// The quads have its size.
	void set_texture(const Ref<Texture> &p_texture);
	Ref<Texture> get_texture() const { return texture; }
	void set_normalmap(const Ref<Texture> &p_normalmap);
	Ref<Texture> get_normalmap() const { return normalmap; }

	// Takes the settings of a node whose particles the GPU simulates.
	void convert_from_particles(Node *p_particles);

	String get_configuration_warning() const override;
};
