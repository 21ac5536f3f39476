// What the two nodes have in common that simulate particles on the CPU and draw them as the instances of one multimesh: their
// settings, the clock that emits, the particles and the buffer that the rendering server gets.
//
// `Self` is the node's class, `Base` its parent, `V` the vector of its space. The simulation is in cpu_particles_simulation.h, which
// only the nodes' source files include. What takes an enumeration of the class, and what reports, is in the class itself. The
// simulation calls these of its functions:
//
//	V _draw_direction() const;                       a unit vector within the spread
//	V _draw_place() const;                           where in the emission shape, other than its points, a particle begins
//	static V _turn_to(V p_velocity, V p_normal);     for directed points
//	bool _is_flat() const;                           everything happens in the x-y plane
//	V _get_tangent(V p_offset) const;                a unit vector, or zero where there is none
//	void _orient(Particle &r_particle) const;        sets unit axes
//	bool _sort_by_view(int *r_order) const;          for other draw orders than by index and lifetime; false leaves the buffer as it is
//	void _show_particles(bool p_shown);
#pragma once

#include "core/base/mutex.h"
#include "core/math/transform.h"
#include "core/math/transform_2d.h"
#include "scene/curves/curve.h"
#include "scene/curves/gradient.h"
#include "scene/particles/particle_parameters.h"

template <typename Self, typename Base, typename V>
class CPUParticlesNode : public Base {
protected:
	static constexpr bool IS_PLANE = std::is_same_v<V, Vector2>;
	using Placement = std::conditional_t<IS_PLANE, Transform2D, Transform>;
	// The transform, then the colour in four bytes and four numbers for the material.
	static constexpr int TRANSFORM_FLOATS = IS_PLANE ? 8 : 12;
	static constexpr int INSTANCE_FLOATS = TRANSFORM_FLOATS + 5;

	// The shape that has extents: the rectangle or the box.
	static constexpr int EMISSION_SHAPE_WITH_EXTENTS = 2;

	struct Particle {
		// In the node's space with `local_coords`, otherwise in the world's.
		Placement transform;
		V velocity;
		Color color{ 0, 0, 0, 1 };
		// White, or that of the emission point.
		Color base_color{ 0, 0, 0, 1 };
		// The rotation (in space only), the age as a part of the node's lifetime, the place in the animation, and nothing.
		float custom[4] = {};
		float rotation = 0;
		// Drawn at emission, from 0 to 1.
		float angle_random = 0;
		float scale_random = 0;
		float hue_random = 0;
		float anim_offset_random = 0;
		// Seconds.
		float age = 0;
		float lifetime = 0;
		// Each step draws the same numbers from it.
		uint32_t seed = 0;
		bool active = false;
	};

	// What a step works out once for all particles.
	struct Step;

	bool emitting = false;
	bool one_shot = false;
	bool local_coords = true;
	bool fractional_delta = true;
	float lifetime = 1;
	float pre_process_time = 0;
	float explosiveness_ratio = 0;
	float randomness_ratio = 0;
	float lifetime_randomness = 0;
	float speed_scale = 1;
	int fixed_fps = 0;
	int draw_order = 0;

	V direction;
	float spread = 45;
	float param_values[12] = {};
	float param_randomness[12] = {};
	Ref<Curve> param_curves[12];
	Color color{ 1, 1, 1, 1 };
	Ref<Gradient> color_ramp;
	bool particle_flags[3] = {};
	int emission_shape = 0;
	float emission_sphere_radius = 1;
	V emission_extents;
	PoolVector<V> emission_points;
	PoolVector<V> emission_normals;
	PoolVector<Color> emission_colors;
	V gravity;

	// Seconds into the emission cycle, and since emission ended.
	float cycle_time = 0;
	float idle_time = 0;
	float fixed_step_remainder = 0;
	int cycle_count = 0;
	PoolVector<Particle> particles;

	// Lives as long as the node; empty only without a rendering server.
	RID multimesh;
	// The node listens to "frame_pre_draw", and its particles are shown.
	bool redraw_enabled = false;

	// Guards the others: the rendering server may ask for the buffer from its own thread.
	Mutex update_lock;
	PoolVector<float> instance_buffer;
	// The particle in each place of the buffer, when `is_buffer_sorted`.
	PoolVector<int> sort_indices;
	bool is_buffer_sorted = false;
	bool upload_pending = false;

	Self &_self() { return *static_cast<Self *>(this); }
	const Self &_self() const { return *static_cast<const Self *>(this); }

	void _resize_particles(int p_amount);
	void _reset_clock() {
		cycle_time = idle_time = fixed_step_remainder = 0;
		cycle_count = 0;
	}
	void _update_frame();
	// For the first picture of a cycle, which is not to be empty.
	void _begin_cycle();
	void _simulate_step(float p_delta);
	bool _is_restarted(const Particle &p_particle, int p_index, const Step &p_step, float &r_delta) const;
	void _emit(Particle &r_particle, const Step &p_step) const;
	void _place(Particle &r_particle) const;
	void _move(Particle &r_particle, const Step &p_step, float p_delta) const;
	void _finish(Particle &r_particle, const Step &p_step, float p_life, float p_delta) const;
	float _interpolate_curve(int p_param, float p_offset, float p_default = 0) const {
		return param_curves[p_param].is_valid() ? param_curves[p_param]->interpolate(p_offset) : p_default;
	}
	Color _get_color_at(float p_offset) const { return color_ramp.is_valid() ? color_ramp->get_color_at_offset(p_offset) * color : color; }

	Placement _get_inverse_global_transform() const;
	void _update_particle_data_buffer();
	void _update_buffer_transforms();
	void _set_redraw_enabled(bool p_enabled);
	void _set_param_curve(int p_param, const Ref<Curve> &p_curve) {
		param_curves[p_param] = p_curve;
		const ParticleCurveRange range = get_particle_curve_range(p_param);
		if (p_curve.is_valid() && range.min != range.max) {
			p_curve->apply_default_shape(range.min, range.max);
		}
	}
	bool _is_animated() const {
		return param_values[Self::PARAM_ANIM_SPEED] != 0 || param_values[Self::PARAM_ANIM_OFFSET] != 0 ||
				param_curves[Self::PARAM_ANIM_SPEED].is_valid() || param_curves[Self::PARAM_ANIM_OFFSET].is_valid();
	}
	template <typename Source, typename Material>
	void _convert(const Source *p_source, const Material *p_material);

	void validate_property_info(PropertyInfo &r_property) const override;
	static void _bind_common_methods();

public:
	// For the signal "frame_pre_draw".
	void _update_render_thread();
	// Emits from the beginning of a cycle, whatever went before.
	void restart();

	bool is_emitting() const { return emitting; }
	int get_amount() const { return particles.size(); }
	// Seconds, of a particle and of a cycle in which each is emitted once.
	float get_lifetime() const { return lifetime; }
	void set_one_shot(bool p_enable) { one_shot = p_enable; }
	bool get_one_shot() const { return one_shot; }
	// Seconds that have gone by when the first particles are seen.
	void set_pre_process_time(float p_secs) { pre_process_time = p_secs; }
	float get_pre_process_time() const { return pre_process_time; }
	// At 1 all are emitted at once.
	void set_explosiveness_ratio(float p_ratio) { explosiveness_ratio = p_ratio; }
	float get_explosiveness_ratio() const { return explosiveness_ratio; }
	void set_randomness_ratio(float p_ratio) { randomness_ratio = p_ratio; }
	float get_randomness_ratio() const { return randomness_ratio; }
	void set_lifetime_randomness(float p_random) { lifetime_randomness = p_random; }
	float get_lifetime_randomness() const { return lifetime_randomness; }
	bool get_use_local_coordinates() const { return local_coords; }
	// Steps a second; 0 makes one each frame.
	void set_fixed_fps(int p_fps) { fixed_fps = p_fps; }
	int get_fixed_fps() const { return fixed_fps; }
	// A particle emitted within a step moves for the rest of it only.
	void set_fractional_delta(bool p_enable) { fractional_delta = p_enable; }
	bool get_fractional_delta() const { return fractional_delta; }
	void set_speed_scale(float p_scale) { speed_scale = p_scale; }
	float get_speed_scale() const { return speed_scale; }

	void set_direction(const V &p_direction) { direction = p_direction; }
	V get_direction() const { return direction; }
	void set_spread(float p_degrees) { spread = p_degrees; }
	float get_spread() const { return spread; }
	void set_color(const Color &p_color) { color = p_color; }
	Color get_color() const { return color; }
	void set_color_ramp(const Ref<Gradient> &p_ramp) { color_ramp = p_ramp; }
	Ref<Gradient> get_color_ramp() const { return color_ramp; }
	void set_emission_sphere_radius(float p_radius) { emission_sphere_radius = p_radius; }
	float get_emission_sphere_radius() const { return emission_sphere_radius; }
	void set_emission_points(const PoolVector<V> &p_array) { emission_points = p_array; }
	PoolVector<V> get_emission_points() const { return emission_points; }
	// These two count only when there are as many as points.
	void set_emission_normals(const PoolVector<V> &p_array) { emission_normals = p_array; }
	PoolVector<V> get_emission_normals() const { return emission_normals; }
	void set_emission_colors(const PoolVector<Color> &p_array) { emission_colors = p_array; }
	PoolVector<Color> get_emission_colors() const { return emission_colors; }
	void set_gravity(const V &p_accel_vec) { gravity = p_accel_vec; }
	V get_gravity() const { return gravity; }
};
