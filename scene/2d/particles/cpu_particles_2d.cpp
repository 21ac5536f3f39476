/*
 * Gives a particle system simulated on the CPU its plane form: the quad that each particle shows,
 * random starting directions and places, orientation and drawing. While internal processing is on,
 * each frame goes to `_update_frame`; a draw then adds one multimesh that shows the quad once per
 * visible particle. The quad depends on the texture alone and is rebuilt when that is replaced or
 * changes. Particles in world coordinates also need their buffer updated when the node moves.
 */
#include "scene/2d/particles/cpu_particles_2d.h"

#include "core/object/property_table.h"
#include "scene/2d/particles/particles_2d.h"
#include "scene/materials/canvas_item_material.h"
#include "scene/materials/particles_material.h"
#include "scene/particles/cpu_particles_simulation.h"
#include "scene/textures/atlas_texture.h"

// The class registry makes nodes, too, to look at their defaults.
CPUParticles2D::CPUParticles2D() {
	direction = Vector2(1, 0);
	emission_extents = Vector2(1, 1);
	gravity = Vector2(0, 98);
	param_values[PARAM_SCALE] = 1;
	// Without a server both handles stay empty, and `_rebuild_quad_mesh` returns early for the
	// same reason.
	if (VisualServer *server = VisualServer::get_singleton()) {
		quad_mesh = server->mesh_create();
		multimesh = server->multimesh_create();
		server->multimesh_set_mesh(multimesh, quad_mesh);
		// Nothing may show before the simulation has filled in instances.
		server->multimesh_set_visible_instances(multimesh, 0);
	}
	// The setters do more than store: the first turns internal processing on, the second makes
	// room for the particles.
	set_emitting(true);
	set_amount(8);
	_rebuild_quad_mesh();
}

CPUParticles2D::~CPUParticles2D() {
	// The server can be gone before the last node is. The multimesh goes first, since it uses the
	// quad.
	if (VisualServer *server = VisualServer::get_singleton()) {
		server->free(multimesh);
		server->free(quad_mesh);
	}
}

void CPUParticles2D::set_emitting(bool p_emitting) {
	if (emitting != p_emitting) {
		emitting = p_emitting;
		if (emitting) {
			if (one_shot) {
				// Not the rest of the last cycle, whose particles may still be there.
				_reset_clock();
			}
			// Switched on here but not off when emission stops, so frames still arrive for
			// particles that are already out.
			set_process_internal(true);
		}
	}
}

// A refused value leaves the old lifetime in force.
void CPUParticles2D::set_lifetime(float p_lifetime) {
	FAIL_IF(p_lifetime <= 0, "Particles lifetime must be greater than 0.");
	lifetime = p_lifetime;
}

void CPUParticles2D::set_amount(int p_amount) {
	FAIL_IF(p_amount < 1, "Amount of particles must be greater than 0.");
	// Both bounds are checked before the resize, so a refused amount leaves the present particles
	// alone.
	FAIL_IF(p_amount > MAX_PARTICLES, "Amount of particles cannot be greater than " + itos(MAX_PARTICLES) + ".");
	_resize_particles(p_amount);
}

void CPUParticles2D::set_param(Parameter p_param, float p_value) {
	// The parameter is used directly as an array index, and scripts can pass any integer, so the
	// check has to come first. The other accessors by index do the same, and their getters fall
	// back to 0, null or false.
	FAIL_INDEX(p_param, PARAM_MAX);
	param_values[p_param] = p_value;
}

float CPUParticles2D::get_param(Parameter p_param) const {
	FAIL_INDEX_V(p_param, PARAM_MAX, 0);
	return param_values[p_param];
}

void CPUParticles2D::set_param_randomness(Parameter p_param, float p_randomness) {
	FAIL_INDEX(p_param, PARAM_MAX);
	param_randomness[p_param] = p_randomness;
}

float CPUParticles2D::get_param_randomness(Parameter p_param) const {
	FAIL_INDEX_V(p_param, PARAM_MAX, 0);
	return param_randomness[p_param];
}

void CPUParticles2D::set_param_curve(Parameter p_param, const Ref<Curve> &p_curve) {
	FAIL_INDEX(p_param, PARAM_MAX);
	_set_param_curve(p_param, p_curve);
}

Ref<Curve> CPUParticles2D::get_param_curve(Parameter p_param) const {
	FAIL_INDEX_V(p_param, PARAM_MAX, Ref<Curve>());
	return param_curves[p_param];
}

void CPUParticles2D::set_particle_flag(Flags p_flag, bool p_enable) {
	FAIL_INDEX(p_flag, FLAG_MAX);
	particle_flags[p_flag] = p_enable;
}

bool CPUParticles2D::get_particle_flag(Flags p_flag) const {
	FAIL_INDEX_V(p_flag, FLAG_MAX, false);
	return particle_flags[p_flag];
}

void CPUParticles2D::set_emission_shape(EmissionShape p_shape) {
	FAIL_INDEX(p_shape, EMISSION_SHAPE_MAX);
	emission_shape = p_shape;
}

void CPUParticles2D::set_use_local_coordinates(bool p_enable) {
	local_coords = p_enable;
	// Local particles follow the node by themselves. Those in world coordinates must stay where
	// they are when it moves, which takes a notification to recompute the buffer.
	set_notify_transform(!p_enable);
}

void CPUParticles2D::set_texture(const Ref<Texture> &p_texture) {
	// Setting the same texture again must not connect the signal a second time.
	if (texture == p_texture) {
		return;
	}
	if (texture.is_valid()) {
		// Has to happen while the field still holds the old texture, or its later changes would go
		// on rebuilding the quad.
		texture->disconnect("changed", this, "_texture_changed");
	}
	texture = p_texture;
	if (texture.is_valid()) {
		texture->connect("changed", this, "_texture_changed");
	}
	update();
	_rebuild_quad_mesh();
}

// Called by name through the signal, which is why it is bound. A new size moves the vertices, and
// a new region of an atlas moves the texture coordinates.
void CPUParticles2D::_texture_changed() {
	if (texture.is_valid()) {
		update();
		_rebuild_quad_mesh();
	}
}

void CPUParticles2D::set_normalmap(const Ref<Texture> &p_normalmap) {
	normalmap = p_normalmap;
	// A redraw is enough, because the quad takes its size and texture coordinates from `texture`
	// only.
	update();
}

void CPUParticles2D::_rebuild_quad_mesh() {
	VisualServer *server = VisualServer::get_singleton();
	if (!server) {
		return;
	}
	// One unit of the quad is one pixel of the texture; without a texture, a particle is a square
	// of 1 by 1 before scaling.
	const Size2 size = texture.is_valid() ? texture->get_size() : Size2(1, 1);
	Rect2 picture(0, 0, 1, 1);
	// The mesh addresses the whole atlas, so the region is turned into fractions of it. A region
	// at (32, 0) of size (32, 32) in an atlas of (128, 64) begins at (0.25, 0) and has the size
	// (0.25, 0.5).
	if (const Ref<AtlasTexture> part = texture; part.is_valid() && part->get_atlas().is_valid()) {
		const Size2 atlas_size = part->get_atlas()->get_size();
		picture = Rect2(part->get_region().position / atlas_size, part->get_region().size / atlas_size);
	}
	PoolVector<Vector2> vertices, uvs;
	// Goes round from the upper left corner, an order that the indices below rely on. The quad is
	// centred on the origin, so that particles turn and grow about their middle: a texture of 64
	// by 32 reaches from (-32, -16) to (32, 16).
	for (const Vector2 &corner : { Vector2(0, 0), Vector2(1, 0), Vector2(1, 1), Vector2(0, 1) }) {
		vertices.push_back(size * (corner - Vector2(0.5, 0.5)));
		uvs.push_back(picture.position + picture.size * corner);
	}
	const Color white(1, 1, 1, 1);
	Array arrays;
	arrays.resize(VisualServer::ARRAY_MAX);
	arrays[VisualServer::ARRAY_VERTEX] = vertices;
	arrays[VisualServer::ARRAY_TEX_UV] = uvs;
	// White is neutral when colours are multiplied, so it doesn't tint the particles.
	arrays[VisualServer::ARRAY_COLOR] = PoolVector<Color>{ white, white, white, white };
	// Two triangles that share the diagonal from corner 0 to corner 2.
	arrays[VisualServer::ARRAY_INDEX] = PoolVector<int>{ 0, 1, 2, 2, 3, 0 };
	// Adding a surface doesn't replace the one before, so the old quad is cleared first. The mesh
	// keeps its handle, and the multimesh needs no new link.
	server->mesh_clear(quad_mesh);
	server->mesh_add_surface_from_arrays(quad_mesh, VisualServer::PRIMITIVE_TRIANGLES, arrays);
}

void CPUParticles2D::_show_particles(bool p_shown) {
	// While particles show, the server has to redraw even if the item itself doesn't change. The
	// `update` after it makes the draw notification run again, which adds the multimesh or leaves
	// it out.
	VisualServer::get_singleton()->canvas_item_set_update_when_visible(get_canvas_item(), p_shown);
	update();
}

void CPUParticles2D::_notification(int p_what) {
	switch (p_what) {
		// Processing follows `emitting` on entry, so a node that was switched off before costs no
		// frames.
		case NOTIFICATION_ENTER_TREE: set_process_internal(emitting); break;
		case NOTIFICATION_EXIT_TREE: _set_redraw_enabled(false); break;
		case NOTIFICATION_INTERNAL_PROCESS: _update_frame(); break;
		case NOTIFICATION_DRAW:
			_begin_cycle();
			if (redraw_enabled) {
				// One command draws all the visible particles. A missing texture or normal map is
				// passed as an empty handle.
				VisualServer::get_singleton()->canvas_item_add_multimesh(get_canvas_item(), multimesh,
						texture.is_valid() ? texture->get_rid() : RID(), normalmap.is_valid() ? normalmap->get_rid() : RID());
			}
			break;
		// Arrives only while `set_use_local_coordinates` has asked for it.
		case NOTIFICATION_TRANSFORM_CHANGED: _update_buffer_transforms(); break;
	}
}

// Turns the direction by up to `spread` degrees to either side, so 180 covers the full circle.
// With a spread of 45, a random value of 0.75 gives 0.5 * 45 = 22.5 degrees. The result has length
// 1 whatever the length of `direction`; a zero direction counts as pointing right.
Vector2 CPUParticles2D::_draw_direction() const {
	const float angle = std::atan2(direction.y, direction.x) + (particle_math::randf() * 2.0 - 1.0) * Math_PI * spread / 180.0;
	return Vector2(std::cos(angle), std::sin(angle));
}

Vector2 CPUParticles2D::_draw_place() const {
	using particle_math::randf;
	if (emission_shape == EMISSION_SHAPE_SPHERE) {
		// A random height on a ball, seen from above: at s = 0.6 the place is 0.8 of the radius
		// from the centre. Places therefore lie denser towards the rim than in an evenly filled
		// disc.
		const float s = randf(), t = 2.0 * Math_PI * randf();
		return Vector2(std::cos(t), std::sin(t)) * (emission_sphere_radius * std::sqrt(1 - s * s));
	}
	if (emission_shape == EMISSION_SHAPE_RECTANGLE) {
		// The extents are half sizes: (10, 5) fills a rectangle of 20 by 10 around the origin.
		const float y = randf() * 2.0 - 1.0, x = randf() * 2.0 - 1.0;
		return Vector2(x, y) * emission_extents;
	}
	// The remaining shapes start at the origin as far as this method goes.
	return Vector2();
}

// Takes the velocity as given relative to an x axis and lays that axis along the normal; the y
// axis goes to (normal.y, -normal.x). For a normal of (0, 1), (3, 0) becomes (0, 3) and (0, 2)
// becomes (2, 0). The speed is kept only if the normal has length 1.
Vector2 CPUParticles2D::_turn_to(const Vector2 &p_velocity, const Vector2 &p_normal) {
	return Vector2(p_normal.dot(p_velocity), p_normal.y * p_velocity.x - p_normal.x * p_velocity.y);
}

// Replaces both axes with ones of length 1 and leaves the origin alone. Any scale in the axes is
// lost, so it has to be applied afterwards.
void CPUParticles2D::_orient(Particle &r_particle) const {
	Transform2D &transform = r_particle.transform;
	if (particle_flags[FLAG_ALIGN_Y_TO_VELOCITY]) {
		// What stands still looks where it did.
		transform[1] = (r_particle.velocity.length() > 0 ? r_particle.velocity : transform[1]).normalized();
		// At a right angle to the y axis without mirroring: a velocity of (0, 5) gives y = (0, 1)
		// and x = (1, 0), which is no rotation.
		transform[0] = Vector2(transform[1].y, -transform[1].x);
	} else {
		const float c = std::cos(r_particle.rotation), s = std::sin(r_particle.rotation);
		// The sign of the sine makes positive angles turn counterclockwise on the screen, where y
		// points down: a quarter turn points the x axis at (0, -1), which is up.
		transform[0] = Vector2(c, -s);
		transform[1] = Vector2(s, c);
	}
}

void CPUParticles2D::convert_from_particles(Node *p_particles) {
	const Particles2D *particles = cast_to<Particles2D>(p_particles);
	// Null fails the cast as well, and nothing has been changed by then.
	FAIL_IF(!particles, "Only Particles2D nodes can be converted to CPUParticles2D.");
	set_texture(particles->get_texture());
	// A source without a material doesn't take away the one that this node has.
	if (const Ref<Material> own = particles->get_material(); own.is_valid()) {
		set_material(own);
	}
	// Null if the source is processed by another kind of material or by none; `_convert` gets that
	// null. The reference keeps the material alive during the call.
	const Ref<ParticlesMaterial> process = particles->get_process_material();
	_convert(particles, process.ptr());
}

String CPUParticles2D::get_configuration_warning() const {
	String warning = Node2D::get_configuration_warning();
	const Ref<Material> material = get_material();
	const Ref<CanvasItemMaterial> canvas_material = material;
	// Animation needs a material that splits the texture into frames. None at all or a
	// `CanvasItemMaterial` with the option off can't do it; another kind, such as a shader, may do
	// it itself and isn't reported.
	if (_is_animated() && (material.is_null() || (canvas_material.is_valid() && !canvas_material->get_particles_animation()))) {
		warning += warning.empty() ? "- " : "\n\n- ";
	}
	return warning;
}

void CPUParticles2D::_bind_methods() {
	_bind_common_methods();
	ClassDB::bind_method({ "set_texture", "texture" }, &CPUParticles2D::set_texture);
	ClassDB::bind_method({ "get_texture" }, &CPUParticles2D::get_texture);
	ClassDB::bind_method({ "set_normalmap", "normalmap" }, &CPUParticles2D::set_normalmap);
	ClassDB::bind_method({ "get_normalmap" }, &CPUParticles2D::get_normalmap);
	ClassDB::bind_method({ "set_emission_rect_extents", "extents" }, &CPUParticles2D::set_emission_rect_extents);
	ClassDB::bind_method({ "get_emission_rect_extents" }, &CPUParticles2D::get_emission_rect_extents);
	ClassDB::bind_method({ "_texture_changed" }, &CPUParticles2D::_texture_changed);

	constexpr uint32_t USAGE = PROPERTY_USAGE_DEFAULT;
	// The rows name their methods by string, so a renamed binding needs its row changed too.
	// Ranges here are hints for the editor; `set_amount` and `set_lifetime` check for themselves.
	// The flag's row passes its index to the shared `set_particle_flag`.
	static constexpr PropertyRow PROPERTIES[] = {
		{ Variant::BOOL, "emitting", "set_emitting", "is_emitting" },
		{ Variant::INT, "amount", "set_amount", "get_amount", USAGE, PROPERTY_HINT_EXP_RANGE, "1,1000000,1" },
		property_group("Time", ""),
		{ Variant::REAL, "lifetime", "set_lifetime", "get_lifetime", USAGE, PROPERTY_HINT_RANGE, "0.01,600.0,0.01,or_greater" },
		{ Variant::BOOL, "one_shot", "set_one_shot", "get_one_shot" },
		{ Variant::REAL, "preprocess", "set_pre_process_time", "get_pre_process_time", USAGE, PROPERTY_HINT_RANGE, "0.00,600.0,0.01" },
		{ Variant::REAL, "speed_scale", "set_speed_scale", "get_speed_scale", USAGE, PROPERTY_HINT_RANGE, "0,64,0.01" },
		{ Variant::REAL, "explosiveness", "set_explosiveness_ratio", "get_explosiveness_ratio", USAGE, PROPERTY_HINT_RANGE, "0,1,0.01" },
		{ Variant::REAL, "randomness", "set_randomness_ratio", "get_randomness_ratio", USAGE, PROPERTY_HINT_RANGE, "0,1,0.01" },
		{ Variant::REAL, "lifetime_randomness", "set_lifetime_randomness", "get_lifetime_randomness", USAGE, PROPERTY_HINT_RANGE,
				"0,1,0.01" },
		{ Variant::INT, "fixed_fps", "set_fixed_fps", "get_fixed_fps", USAGE, PROPERTY_HINT_RANGE, "0,1000,1" },
		{ Variant::BOOL, "fract_delta", "set_fractional_delta", "get_fractional_delta" },
		property_group("Drawing", ""),
		{ Variant::BOOL, "local_coords", "set_use_local_coordinates", "get_use_local_coordinates" },
		{ Variant::INT, "draw_order", "set_draw_order", "get_draw_order", USAGE, PROPERTY_HINT_ENUM, "Index,Lifetime" },
		{ Variant::OBJECT, "texture", "set_texture", "get_texture", USAGE, PROPERTY_HINT_RESOURCE_TYPE, "Texture" },
		{ Variant::OBJECT, "normalmap", "set_normalmap", "get_normalmap", USAGE, PROPERTY_HINT_RESOURCE_TYPE, "Texture" },
		property_group("Emission Shape", "emission_"),
		{ Variant::INT, "emission_shape", "set_emission_shape", "get_emission_shape", PARTICLE_SHAPE_USAGE, PROPERTY_HINT_ENUM,
				"Point,Sphere,Box,Points,Directed Points" },
		{ Variant::REAL, "emission_sphere_radius", "set_emission_sphere_radius", "get_emission_sphere_radius", USAGE, PROPERTY_HINT_RANGE,
				"0.01,128,0.01" },
		{ Variant::VECTOR2, "emission_rect_extents", "set_emission_rect_extents", "get_emission_rect_extents" },
		{ Variant::POOL_VECTOR2_ARRAY, "emission_points", "set_emission_points", "get_emission_points" },
		{ Variant::POOL_VECTOR2_ARRAY, "emission_normals", "set_emission_normals", "get_emission_normals" },
		{ Variant::POOL_COLOR_ARRAY, "emission_colors", "set_emission_colors", "get_emission_colors" },
		property_group("Flags", "flag_"),
		{ Variant::BOOL, "flag_align_y", "set_particle_flag", "get_particle_flag", USAGE, PROPERTY_HINT_NONE, "",
				FLAG_ALIGN_Y_TO_VELOCITY },
		property_group("Direction", ""),
		{ Variant::VECTOR2, "direction", "set_direction", "get_direction" },
		{ Variant::REAL, "spread", "set_spread", "get_spread", USAGE, PROPERTY_HINT_RANGE, "0,180,0.01" },
		property_group("Gravity", ""),
		{ Variant::VECTOR2, "gravity", "set_gravity", "get_gravity" },
	};
	bind_properties(get_class_static(), PROPERTIES);
	bind_particle_parameters(get_class_static(), PARTICLE_OWNER_NODE_2D);

	BIND_ENUM_CONSTANT(DRAW_ORDER_INDEX);
	BIND_ENUM_CONSTANT(DRAW_ORDER_LIFETIME);
	// The lists expand to one binding per entry, so a parameter or flag added to them needs no
	// line here.
	PARTICLE_PARAMETERS(BIND_PARTICLE_CONSTANT)
	PARTICLE_FLAGS(BIND_PARTICLE_CONSTANT)
	BIND_ENUM_CONSTANT(EMISSION_SHAPE_POINT);
	BIND_ENUM_CONSTANT(EMISSION_SHAPE_SPHERE);
	BIND_ENUM_CONSTANT(EMISSION_SHAPE_RECTANGLE);
	BIND_ENUM_CONSTANT(EMISSION_SHAPE_POINTS);
	BIND_ENUM_CONSTANT(EMISSION_SHAPE_DIRECTED_POINTS);
	// The number of shapes, not a shape: `set_emission_shape` refuses it.
	BIND_ENUM_CONSTANT(EMISSION_SHAPE_MAX);
}
