/*
 * Turns the settings of particles into uniforms and into the key of a generated shader. Setters
 * store a value for the getters; numbers, colours and pictures also go to the server at once
 * through `_send_param`. Setters whose value can change the shader code queue `shader_user`, and
 * the next flush asks `_get_shader_key` for the new key. If it differs from the old one, the
 * material moves to the shader shared under that key, which `_make_shader_code` writes for its
 * first user. The bindings at the end tie the same setters and getters to scripts and properties.
 */
#include "scene/materials/particles_material.h"

#include "core/object/property_table.h"
#include "scene/materials/particles_shader.h"

// The uniforms of each parameter. The picture of the initial velocity has none that is set.
struct ParameterUniforms {
	const char *value;
	const char *randomness;
	// May be null, which `set_param_texture` checks before it sends. The other two names are sent
	// unchecked, so a row must have them.
	const char *texture;
};
// Looked up by `Parameter`, so the rows must stand in the order of that enum. A row left out at
// the end would still compile, but with null names.
static constexpr ParameterUniforms PARAMETER_UNIFORMS[ParticlesMaterial::PARAM_MAX] = {
	{ "initial_linear_velocity", "initial_linear_velocity_random", nullptr },
	{ "angular_velocity", "angular_velocity_random", "angular_velocity_texture" },
	{ "orbit_velocity", "orbit_velocity_random", "orbit_velocity_texture" },
	{ "linear_accel", "linear_accel_random", "linear_accel_texture" },
	{ "radial_accel", "radial_accel_random", "radial_accel_texture" },
	{ "tangent_accel", "tangent_accel_random", "tangent_accel_texture" },
	{ "damping", "damping_random", "damping_texture" },
	{ "initial_angle", "initial_angle_random", "angle_texture" },
	{ "scale", "scale_random", "scale_texture" },
	{ "hue_variation", "hue_variation_random", "hue_variation_texture" },
	{ "anim_speed", "anim_speed_random", "anim_speed_texture" },
	{ "anim_offset", "anim_offset_random", "anim_offset_texture" },
};

// The shader declares no values: without these everything would be 0.
ParticlesMaterial::ParticlesMaterial() {
	// The setters are given the members' own initial values, so the defaults are written down
	// once, in the header. Flags, emission shape and textures are not sent: they start out off or
	// empty and act through the shader key, and `shader_user` has already queued itself by the
	// time this body runs.
	set_direction(direction);
	set_spread(spread);
	set_flatness(flatness);
	for (int i = 0; i < PARAM_MAX; ++i) {
		// The member array starts at 0 throughout, which would leave the scale at 0 too; this
		// gives it 1.
		set_param(Parameter(i), i == PARAM_SCALE ? 1 : 0);
		set_param_randomness(Parameter(i), 0);
	}
	set_emission_sphere_radius(emission_sphere_radius);
	set_emission_box_extents(emission_box_extents);
	set_emission_point_count(emission_point_count);
	set_trail_divisor(trail_divisor);
	set_gravity(gravity);
	set_lifetime_randomness(lifetime_randomness);
	set_color(color);
}

// The class registry makes materials, too, to look at their defaults, and may do so without servers.
void ParticlesMaterial::_send_param(const char *p_name, const Variant &p_value) {
	if (VisualServer *server = VisualServer::get_singleton()) {
		server->material_set_param(get_rid(), p_name, p_value);
	}
}

// Packs what the shader code depends on into 32 bits. Widening to 64 bits leaves the upper half 0,
// so the result can't equal `NO_KEY`, which has all 64 bits set. A flush calls this with the lock
// of the generated shaders held. A setting that changes the code must be added here, or materials
// that differ in it would share one shader.
uint64_t ParticlesMaterial::_get_shader_key() const {
	uint32_t key = uint32_t(emission_shape) << PARTICLES_SHADER_SHAPE_SHIFT;
	for (int i = 0; i < PARAM_MAX; ++i) {
		// Whether there is a picture counts, not which one: parameter 8 with any picture sets bit
		// 8, which is 256. Swapping one picture for another thus keeps the shader. The lowest
		// `PARAM_MAX` bits belong to this loop, and the shape and the features must stay clear of
		// them.
		key |= uint32_t(param_textures[i].is_valid()) << i;
	}
	// The features are masks that go into the key as they are, not bit numbers to shift by.
	const auto add = [&](ParticlesShaderFeature p_feature, bool p_has) { key |= p_has ? p_feature : 0; };
	add(PARTICLES_SHADER_COLOR_RAMP, color_ramp.is_valid());
	add(PARTICLES_SHADER_ALIGN_Y, flags[FLAG_ALIGN_Y_TO_VELOCITY]);
	add(PARTICLES_SHADER_ROTATE_Y, flags[FLAG_ROTATE_Y]);
	add(PARTICLES_SHADER_DISABLE_Z, flags[FLAG_DISABLE_Z]);
	add(PARTICLES_SHADER_TRAIL_SIZE, trail_size_modifier.is_valid());
	add(PARTICLES_SHADER_TRAIL_COLOR, trail_color_modifier.is_valid());
	// Relies on the order of the enum, in which the shapes with points (3 and 4) come last. A
	// colour picture left over from such a shape doesn't count under a sphere (1), so that
	// material shares the shader of spheres without one.
	add(PARTICLES_SHADER_EMISSION_COLORS, emission_shape >= EMISSION_SHAPE_POINTS && emission_color_texture.is_valid());
	return key;
}

// Works from the key alone, since the code serves every material with that key. Narrowing loses
// nothing, as the key was built in 32 bits.
String ParticlesMaterial::_make_shader_code(uint64_t p_key) { return make_particles_shader(uint32_t(p_key)); }

void ParticlesMaterial::set_param(Parameter p_param, float p_value) {
	// Refuses a bad index before it reaches the member array or the table of uniforms. Nothing is
	// queued afterwards, because the value is a uniform and not part of the key.
	FAIL_INDEX(p_param, PARAM_MAX);
	param_values[p_param] = p_value;
	_send_param(PARAMETER_UNIFORMS[p_param].value, p_value);
}

float ParticlesMaterial::get_param(Parameter p_param) const {
	FAIL_INDEX_V(p_param, PARAM_MAX, 0);
	return param_values[p_param];
}

void ParticlesMaterial::set_param_randomness(Parameter p_param, float p_randomness) {
	FAIL_INDEX(p_param, PARAM_MAX);
	param_randomness[p_param] = p_randomness;
	_send_param(PARAMETER_UNIFORMS[p_param].randomness, p_randomness);
}

float ParticlesMaterial::get_param_randomness(Parameter p_param) const {
	FAIL_INDEX_V(p_param, PARAM_MAX, 0);
	return param_randomness[p_param];
}

void ParticlesMaterial::set_param_texture(Parameter p_param, const Ref<Texture> &p_texture) {
	FAIL_INDEX(p_param, PARAM_MAX);
	param_textures[p_param] = p_texture;
	// A parameter without such a uniform still stores its picture, and the picture still counts in
	// the key.
	if (const char *uniform = PARAMETER_UNIFORMS[p_param].texture) {
		_send_param(uniform, p_texture);
		// The scale gets 0 to 1 in place of what `get_particle_curve_range` would say for it.
		const ParticleCurveRange range = p_param == PARAM_SCALE ? ParticleCurveRange{ 0, 1 } : get_particle_curve_range(p_param);
		// A texture of another kind gives an empty reference here and is left as it is. So is a
		// curve texture whose range has equal ends, since that leaves no span for a curve.
		if (const Ref<CurveTexture> curve_texture = p_texture; curve_texture.is_valid() && range.min != range.max) {
			curve_texture->make_default_curve(range.min, range.max);
		}
	}
	// Needed when a picture comes or goes. If one merely replaces another, the flush finds the
	// same key and leaves the shader alone.
	shader_user.queue();
}

Ref<Texture> ParticlesMaterial::get_param_texture(Parameter p_param) const {
	FAIL_INDEX_V(p_param, PARAM_MAX, Ref<Texture>());
	return param_textures[p_param];
}

void ParticlesMaterial::set_flag(Flags p_flag, bool p_enable) {
	FAIL_INDEX(p_flag, FLAG_MAX);
	flags[p_flag] = p_enable;
	// The flags have no uniform; they reach the shader through the key alone, so nothing changes
	// on screen before the next flush.
	shader_user.queue();
}

bool ParticlesMaterial::get_flag(Flags p_flag) const {
	FAIL_INDEX_V(p_flag, FLAG_MAX, false);
	return flags[p_flag];
}

void ParticlesMaterial::set_emission_shape(EmissionShape p_shape) {
	FAIL_INDEX(p_shape, EMISSION_SHAPE_MAX);
	emission_shape = p_shape;
	// Like the flags, the shape is part of the code and not a uniform. Radius, extents and point
	// textures are sent whatever the shape is, so they are already in place when the shape that
	// uses them is chosen.
	shader_user.queue();
}

void ParticlesMaterial::set_trail_size_modifier(const Ref<CurveTexture> &p_modifier) {
	trail_size_modifier = p_modifier;
	// Null takes the modifier away, and its bit drops out of the key at the next flush.
	if (trail_size_modifier.is_valid()) {
		trail_size_modifier->make_default_curve(0, 1);
	}
	_send_param("trail_size_modifier", p_modifier);
	shader_user.queue();
}

void ParticlesMaterial::set_gravity(const Vector3 &p_gravity) {
	// The member keeps the value as given, so `get_gravity` returns zero after zero was set,
	// though the uniform then holds -0.000001 in y.
	gravity = p_gravity;
	// The shader takes its direction, which nothing has not.
	_send_param("gravity", gravity == Vector3() ? Vector3(0, -0.000001f, 0) : gravity);
}

void ParticlesMaterial::set_direction(const Vector3 &p_direction) {
	direction = p_direction;
	_send_param("direction", p_direction);
}

void ParticlesMaterial::set_spread(float p_spread) {
	spread = p_spread;
	_send_param("spread", p_spread);
}

void ParticlesMaterial::set_flatness(float p_flatness) {
	flatness = p_flatness;
	_send_param("flatness", p_flatness);
}

void ParticlesMaterial::set_color(const Color &p_color) {
	// Stored and sent even while a colour ramp is set, so the colour is up to date when the ramp
	// is taken away.
	color = p_color;
	_send_param("color_value", p_color);
}

void ParticlesMaterial::set_color_ramp(const Ref<Texture> &p_texture) {
	color_ramp = p_texture;
	_send_param("color_ramp", p_texture);
	// The code differs with and without a ramp, so the key has a bit for it.
	shader_user.queue();
}

void ParticlesMaterial::set_emission_sphere_radius(float p_radius) {
	emission_sphere_radius = p_radius;
	_send_param("emission_sphere_radius", p_radius);
}

void ParticlesMaterial::set_emission_box_extents(const Vector3 &p_extents) {
	emission_box_extents = p_extents;
	_send_param("emission_box_extents", p_extents);
}

void ParticlesMaterial::set_emission_point_texture(const Ref<Texture> &p_points) {
	// Not queued, unlike the colours below: the emission shape alone decides whether the code
	// reads points and normals, and these textures have no bit in the key.
	emission_point_texture = p_points;
	_send_param("emission_texture_points", p_points);
}

void ParticlesMaterial::set_emission_normal_texture(const Ref<Texture> &p_normals) {
	emission_normal_texture = p_normals;
	_send_param("emission_texture_normal", p_normals);
}

void ParticlesMaterial::set_emission_color_texture(const Ref<Texture> &p_colors) {
	emission_color_texture = p_colors;
	_send_param("emission_texture_color", p_colors);
	// Under a shape without points the key stays the same, and the flush changes nothing.
	shader_user.queue();
}

void ParticlesMaterial::set_emission_point_count(int p_count) {
	// Not worked out from the point texture, so whoever sets a texture with another number of
	// points must set this as well.
	emission_point_count = p_count;
	_send_param("emission_texture_point_count", p_count);
}

void ParticlesMaterial::set_trail_divisor(int p_divisor) {
	trail_divisor = p_divisor;
	_send_param("trail_divisor", p_divisor);
}

void ParticlesMaterial::set_trail_color_modifier(const Ref<GradientTexture> &p_modifier) {
	// Unlike the size modifier, a gradient texture is given no default content here.
	trail_color_modifier = p_modifier;
	_send_param("trail_color_modifier", p_modifier);
	shader_user.queue();
}

void ParticlesMaterial::set_lifetime_randomness(float p_randomness) {
	lifetime_randomness = p_randomness;
	_send_param("lifetime_randomness", p_randomness);
}

void ParticlesMaterial::validate_property_info(PropertyInfo &r_property) const {
	const String &name = r_property.name;
	// The same test as for the colour picture in `_get_shader_key`; the two must agree, or a
	// property would be offered that the shader leaves out.
	const bool has_points = emission_shape >= EMISSION_SHAPE_POINTS;
	// Picks the properties that have no effect under the present settings. With the box shape, for
	// example, the extents keep their usage, while the sphere radius and the point, normal and
	// colour textures lose theirs. The prefix "orbit_" covers whatever properties of the orbit
	// parameter are bound, which need `FLAG_DISABLE_Z`.
	if ((name == "color" && color_ramp.is_valid()) || (name == "emission_sphere_radius" && emission_shape != EMISSION_SHAPE_SPHERE) ||
			(name == "emission_box_extents" && emission_shape != EMISSION_SHAPE_BOX) ||
			((name == "emission_point_texture" || name == "emission_color_texture" || name == "emission_point_count") && !has_points) ||
			(name == "emission_normal_texture" && emission_shape != EMISSION_SHAPE_DIRECTED_POINTS) ||
			(name.begins_with("orbit_") && !flags[FLAG_DISABLE_Z])) {
		// Storage stays, so a value is still saved while it is out of use and is there again when
		// the settings change back.
		r_property.usage = PROPERTY_USAGE_STORAGE;
	}
}

void ParticlesMaterial::_bind_methods() {
	// The property rows further down name these methods by string, so a method renamed here must
	// be renamed there too. The compiler doesn't notice a mismatch.
	ClassDB::bind_method({ "set_direction", "degrees" }, &ParticlesMaterial::set_direction);
	ClassDB::bind_method({ "get_direction" }, &ParticlesMaterial::get_direction);
	ClassDB::bind_method({ "set_spread", "degrees" }, &ParticlesMaterial::set_spread);
	ClassDB::bind_method({ "get_spread" }, &ParticlesMaterial::get_spread);
	ClassDB::bind_method({ "set_flatness", "amount" }, &ParticlesMaterial::set_flatness);
	ClassDB::bind_method({ "get_flatness" }, &ParticlesMaterial::get_flatness);
	ClassDB::bind_method({ "set_param", "param", "value" }, &ParticlesMaterial::set_param);
	ClassDB::bind_method({ "get_param", "param" }, &ParticlesMaterial::get_param);
	ClassDB::bind_method({ "set_param_randomness", "param", "randomness" }, &ParticlesMaterial::set_param_randomness);
	ClassDB::bind_method({ "get_param_randomness", "param" }, &ParticlesMaterial::get_param_randomness);
	ClassDB::bind_method({ "set_param_texture", "param", "texture" }, &ParticlesMaterial::set_param_texture);
	ClassDB::bind_method({ "get_param_texture", "param" }, &ParticlesMaterial::get_param_texture);
	ClassDB::bind_method({ "set_color", "color" }, &ParticlesMaterial::set_color);
	ClassDB::bind_method({ "get_color" }, &ParticlesMaterial::get_color);
	ClassDB::bind_method({ "set_color_ramp", "ramp" }, &ParticlesMaterial::set_color_ramp);
	ClassDB::bind_method({ "get_color_ramp" }, &ParticlesMaterial::get_color_ramp);
	ClassDB::bind_method({ "set_flag", "flag", "enable" }, &ParticlesMaterial::set_flag);
	ClassDB::bind_method({ "get_flag", "flag" }, &ParticlesMaterial::get_flag);
	ClassDB::bind_method({ "set_emission_shape", "shape" }, &ParticlesMaterial::set_emission_shape);
	ClassDB::bind_method({ "get_emission_shape" }, &ParticlesMaterial::get_emission_shape);
	ClassDB::bind_method({ "set_emission_sphere_radius", "radius" }, &ParticlesMaterial::set_emission_sphere_radius);
	ClassDB::bind_method({ "get_emission_sphere_radius" }, &ParticlesMaterial::get_emission_sphere_radius);
	ClassDB::bind_method({ "set_emission_box_extents", "extents" }, &ParticlesMaterial::set_emission_box_extents);
	ClassDB::bind_method({ "get_emission_box_extents" }, &ParticlesMaterial::get_emission_box_extents);
	ClassDB::bind_method({ "set_emission_point_texture", "texture" }, &ParticlesMaterial::set_emission_point_texture);
	ClassDB::bind_method({ "get_emission_point_texture" }, &ParticlesMaterial::get_emission_point_texture);
	ClassDB::bind_method({ "set_emission_normal_texture", "texture" }, &ParticlesMaterial::set_emission_normal_texture);
	ClassDB::bind_method({ "get_emission_normal_texture" }, &ParticlesMaterial::get_emission_normal_texture);
	ClassDB::bind_method({ "set_emission_color_texture", "texture" }, &ParticlesMaterial::set_emission_color_texture);
	ClassDB::bind_method({ "get_emission_color_texture" }, &ParticlesMaterial::get_emission_color_texture);
	ClassDB::bind_method({ "set_emission_point_count", "point_count" }, &ParticlesMaterial::set_emission_point_count);
	ClassDB::bind_method({ "get_emission_point_count" }, &ParticlesMaterial::get_emission_point_count);
	ClassDB::bind_method({ "set_trail_divisor", "divisor" }, &ParticlesMaterial::set_trail_divisor);
	ClassDB::bind_method({ "get_trail_divisor" }, &ParticlesMaterial::get_trail_divisor);
	ClassDB::bind_method({ "set_trail_size_modifier", "texture" }, &ParticlesMaterial::set_trail_size_modifier);
	ClassDB::bind_method({ "get_trail_size_modifier" }, &ParticlesMaterial::get_trail_size_modifier);
	ClassDB::bind_method({ "set_trail_color_modifier", "texture" }, &ParticlesMaterial::set_trail_color_modifier);
	ClassDB::bind_method({ "get_trail_color_modifier" }, &ParticlesMaterial::get_trail_color_modifier);
	ClassDB::bind_method({ "get_gravity" }, &ParticlesMaterial::get_gravity);
	ClassDB::bind_method({ "set_gravity", "accel_vec" }, &ParticlesMaterial::set_gravity);
	ClassDB::bind_method({ "set_lifetime_randomness", "randomness" }, &ParticlesMaterial::set_lifetime_randomness);
	ClassDB::bind_method({ "get_lifetime_randomness" }, &ParticlesMaterial::get_lifetime_randomness);

	constexpr uint32_t USAGE = PROPERTY_USAGE_DEFAULT;
	constexpr PropertyHint RANGE = PROPERTY_HINT_RANGE, TYPE = PROPERTY_HINT_RESOURCE_TYPE;
	// Each row gives type, name, setter and getter, then usage, hint and hint text where the
	// defaults of `PropertyRow` won't do. The three flags share one setter and getter, and their
	// last field says which flag is meant. The names listed for "emission_shape" must follow the
	// order of `EmissionShape`: "Box" is third and stands for 2.
	static constexpr PropertyRow PROPERTIES[] = {
		property_group("Time", ""),
		{ Variant::REAL, "lifetime_randomness", "set_lifetime_randomness", "get_lifetime_randomness", USAGE, RANGE, "0,1,0.01" },
		property_group("Trail", "trail_"),
		{ Variant::INT, "trail_divisor", "set_trail_divisor", "get_trail_divisor", PROPERTY_USAGE_MARKED, RANGE, "1,1000000,1" },
		{ Variant::OBJECT, "trail_size_modifier", "set_trail_size_modifier", "get_trail_size_modifier", PROPERTY_USAGE_MARKED, TYPE,
				"CurveTexture" },
		{ Variant::OBJECT, "trail_color_modifier", "set_trail_color_modifier", "get_trail_color_modifier", PROPERTY_USAGE_MARKED, TYPE,
				"GradientTexture" },
		property_group("Emission Shape", "emission_"),
		{ Variant::INT, "emission_shape", "set_emission_shape", "get_emission_shape", USAGE, PROPERTY_HINT_ENUM,
				"Point,Sphere,Box,Points,Directed Points" },
		{ Variant::REAL, "emission_sphere_radius", "set_emission_sphere_radius", "get_emission_sphere_radius", USAGE, RANGE,
				"0.01,128,0.01,or_greater" },
		{ Variant::VECTOR3, "emission_box_extents", "set_emission_box_extents", "get_emission_box_extents" },
		{ Variant::OBJECT, "emission_point_texture", "set_emission_point_texture", "get_emission_point_texture", USAGE, TYPE, "Texture" },
		{ Variant::OBJECT, "emission_normal_texture", "set_emission_normal_texture", "get_emission_normal_texture", USAGE, TYPE,
				"Texture" },
		{ Variant::OBJECT, "emission_color_texture", "set_emission_color_texture", "get_emission_color_texture", USAGE, TYPE, "Texture" },
		{ Variant::INT, "emission_point_count", "set_emission_point_count", "get_emission_point_count", USAGE, RANGE, "0,1000000,1" },
		property_group("Flags", "flag_"),
		{ Variant::BOOL, "flag_align_y", "set_flag", "get_flag", PROPERTY_USAGE_MARKED, PROPERTY_HINT_NONE, "", FLAG_ALIGN_Y_TO_VELOCITY },
		{ Variant::BOOL, "flag_rotate_y", "set_flag", "get_flag", PROPERTY_USAGE_MARKED, PROPERTY_HINT_NONE, "", FLAG_ROTATE_Y },
		{ Variant::BOOL, "flag_disable_z", "set_flag", "get_flag", PROPERTY_USAGE_MARKED, PROPERTY_HINT_NONE, "", FLAG_DISABLE_Z },
		property_group("Direction", ""),
		{ Variant::VECTOR3, "direction", "set_direction", "get_direction" },
		{ Variant::REAL, "spread", "set_spread", "get_spread", USAGE, RANGE, "0,180,0.01" },
		{ Variant::REAL, "flatness", "set_flatness", "get_flatness", USAGE, RANGE, "0,1,0.01" },
		property_group("Gravity", ""),
		{ Variant::VECTOR3, "gravity", "set_gravity", "get_gravity" },
	};
	bind_properties(get_class_static(), PROPERTIES);
	// The table has no rows for what `set_param`, `set_param_randomness` and `set_param_texture`
	// handle; those are left to this call.
	bind_particle_parameters(get_class_static(), PARTICLE_OWNER_MATERIAL);

	// The same lists make the enums in the header, so a new parameter or flag gets its constant
	// without a change here. A new parameter still needs its row in `PARAMETER_UNIFORMS`.
	PARTICLE_PARAMETERS(BIND_PARTICLE_CONSTANT)
	PARTICLE_FLAGS(BIND_PARTICLE_CONSTANT)
	BIND_ENUM_CONSTANT(EMISSION_SHAPE_POINT);
	// The emission shapes come from no such list: a new one has to be added here, in the enum and
	// in the hint text of "emission_shape".
	BIND_ENUM_CONSTANT(EMISSION_SHAPE_SPHERE);
	BIND_ENUM_CONSTANT(EMISSION_SHAPE_BOX);
	BIND_ENUM_CONSTANT(EMISSION_SHAPE_POINTS);
	BIND_ENUM_CONSTANT(EMISSION_SHAPE_DIRECTED_POINTS);
	BIND_ENUM_CONSTANT(EMISSION_SHAPE_MAX);
}
