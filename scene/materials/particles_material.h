// Says how the rendering server moves particles: which way they start, what forces and colours they meet, each with its randomness and
// a curve over the particle's life. In the plane, "flag_disable_z" is on.
//
// Numbers, colours and pictures take effect at once. What decides about the generated shader (textures that come or go, flags, the
// emission shape) does when the tree next calls its idle callbacks; until then a new material has no shader.
#pragma once

#include "scene/materials/generated_shaders.h"
#include "scene/materials/material.h"
#include "scene/particles/particle_parameters.h"
#include "scene/textures/curve_texture.h"
#include "scene/textures/gradient_texture.h"

class ParticlesMaterial : public Material {
	OBJECT_CLASS(ParticlesMaterial, Material);

public:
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
	friend class GeneratedShaders<ParticlesMaterial>;

	Vector3 direction{ 1, 0, 0 };
	float spread = 45;
	float flatness = 0;
	float param_values[PARAM_MAX] = {};
	float param_randomness[PARAM_MAX] = {};
	Ref<Texture> param_textures[PARAM_MAX];
	Color color{ 1, 1, 1, 1 };
	Ref<Texture> color_ramp;
	bool flags[FLAG_MAX] = {};
	EmissionShape emission_shape = EMISSION_SHAPE_POINT;
	float emission_sphere_radius = 1;
	Vector3 emission_box_extents{ 1, 1, 1 };
	Ref<Texture> emission_point_texture;
	Ref<Texture> emission_normal_texture;
	Ref<Texture> emission_color_texture;
	int emission_point_count = 1;
	int trail_divisor = 1;
	Ref<CurveTexture> trail_size_modifier;
	Ref<GradientTexture> trail_color_modifier;
	Vector3 gravity{ 0, -9.8f, 0 };
	float lifetime_randomness = 0;
	// The last member, so that it leaves first.
	GeneratedShaders<ParticlesMaterial>::User shader_user{ this };

	void _send_param(const char *p_name, const Variant &p_value);
	uint64_t _get_shader_key() const;
	static String _make_shader_code(uint64_t p_key);

protected:
	static void _bind_methods();
	void validate_property_info(PropertyInfo &r_property) const override;

public:
	ParticlesMaterial();

	VisualServer::ShaderMode get_shading_mode() const override { return VisualServer::SHADER_PARTICLES; }

	// Particles start within this many degrees around the direction, in a cone or, at a flatness of 1, a fan.
	void set_direction(const Vector3 &p_direction);
	Vector3 get_direction() const { return direction; }
	void set_spread(float p_spread);
	float get_spread() const { return spread; }
	void set_flatness(float p_flatness);
	float get_flatness() const { return flatness; }

	void set_param(Parameter p_param, float p_value);
	float get_param(Parameter p_param) const;
	void set_param_randomness(Parameter p_param, float p_randomness);
	float get_param_randomness(Parameter p_param) const;
	// A curve texture without a curve gets one in the parameter's range.
	void set_param_texture(Parameter p_param, const Ref<Texture> &p_texture);
	Ref<Texture> get_param_texture(Parameter p_param) const;

	void set_color(const Color &p_color);
	Color get_color() const { return color; }
	// Takes the colour's place.
	void set_color_ramp(const Ref<Texture> &p_texture);
	Ref<Texture> get_color_ramp() const { return color_ramp; }
	void set_flag(Flags p_flag, bool p_enable);
	bool get_flag(Flags p_flag) const;

	void set_emission_shape(EmissionShape p_shape);
	EmissionShape get_emission_shape() const { return emission_shape; }
	void set_emission_sphere_radius(float p_radius);
	float get_emission_sphere_radius() const { return emission_sphere_radius; }
	void set_emission_box_extents(const Vector3 &p_extents);
	Vector3 get_emission_box_extents() const { return emission_box_extents; }
	// One texel a point.
	void set_emission_point_texture(const Ref<Texture> &p_points);
	Ref<Texture> get_emission_point_texture() const { return emission_point_texture; }
	void set_emission_normal_texture(const Ref<Texture> &p_normals);
	Ref<Texture> get_emission_normal_texture() const { return emission_normal_texture; }
	void set_emission_color_texture(const Ref<Texture> &p_colors);
	Ref<Texture> get_emission_color_texture() const { return emission_color_texture; }
	void set_emission_point_count(int p_count);
	int get_emission_point_count() const { return emission_point_count; }

	// Number of particles in a row that make a trail.
	void set_trail_divisor(int p_divisor);
	int get_trail_divisor() const { return trail_divisor; }
	void set_trail_size_modifier(const Ref<CurveTexture> &p_modifier);
	Ref<CurveTexture> get_trail_size_modifier() const { return trail_size_modifier; }
	void set_trail_color_modifier(const Ref<GradientTexture> &p_modifier);
	Ref<GradientTexture> get_trail_color_modifier() const { return trail_color_modifier; }

	void set_gravity(const Vector3 &p_gravity);
	Vector3 get_gravity() const { return gravity; }
	void set_lifetime_randomness(float p_randomness);
	float get_lifetime_randomness() const { return lifetime_randomness; }

	// Before the first material is made, in every idle step, and after the last material is gone.
	static void create_shader_tables() { GeneratedShaders<ParticlesMaterial>::open(); }
	static void apply_pending_shaders() { GeneratedShaders<ParticlesMaterial>::flush(); }
	static void release_shader_tables() { GeneratedShaders<ParticlesMaterial>::close(); }
};
