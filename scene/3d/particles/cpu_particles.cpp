/*
 * Simulates particles on the CPU and draws them through one multimesh, which the constructor
 * creates on the visual server and the destructor frees. The functions for direction, place, turn
 * and axes are the 3D part of a simulation whose frame step, _update_frame, runs on each internal
 * process notification. A cycle can begin before the node has its final place, so
 * _begin_cycle_here remembers the transform and the next process or transform notification moves
 * the young particles along. The mesh and material_draw are kept in step in both directions:
 * set_mesh and _set write to the mesh, and change_callback reads from it.
 */
#include "scene/3d/particles/cpu_particles.h"

#include "core/object/property_table.h"
#include "scene/3d/camera.h"
#include "scene/3d/particles/particles.h"
#include "scene/particles/cpu_particles_simulation.h"
#include "scene/particles/particle_look.h"
#include "scene/viewport/viewport.h"

// The class registry makes nodes, too, to look at their defaults.
CPUParticles::CPUParticles() {
	lifetime = 5;
	direction = Vector3(0, 1, 0);
	emission_extents = Vector3(1, 1, 1);
	param_values[PARAM_INITIAL_LINEAR_VELOCITY] = 1;
	param_values[PARAM_SCALE] = 1;
	// Makes NOTIFICATION_TRANSFORM_CHANGED arrive, on which _notification carries the first
	// particles and refreshes the transforms in the buffer.
	set_notify_transform(true);
	if (VisualServer *server = VisualServer::get_singleton()) {
		multimesh = server->multimesh_create();
		// A new multimesh shows no instances until a count is set for it.
		server->multimesh_set_visible_instances(multimesh, 0);
		set_base(multimesh);
	}
	set_emitting(true);
	set_amount(50);
}

CPUParticles::~CPUParticles() {
	// The mesh is shared and may outlive the node; it must not go on calling a receptor that is
	// gone.
	if (mesh.is_valid()) {
		mesh->remove_change_receptor(this);
	}
	// A node made without a server never got a multimesh, and the server may be gone by now, so
	// both are checked.
	if (VisualServer *server = VisualServer::get_singleton(); server && multimesh.is_valid()) {
		server->free(multimesh);
	}
}

// Acts only on a change, so setting true twice does not begin a second time. Switching off just
// clears the flag: processing is not stopped here, which leaves the particles already in flight to
// finish.
void CPUParticles::set_emitting(bool p_emitting) {
	if (emitting != p_emitting) {
		emitting = p_emitting;
		if (emitting) {
			if (one_shot) {
				// Not the rest of the last cycle, whose particles may still be there.
				_reset_clock();
			}
			set_process_internal(true);
			_begin_cycle_here();
		}
	}
}

void CPUParticles::set_lifetime(float p_lifetime) {
	// A refused value leaves the former lifetime in place. Zero is refused as well as negative
	// numbers.
	FAIL_IF(p_lifetime <= 0, "Particles lifetime must be greater than 0.");
	lifetime = p_lifetime;
}

void CPUParticles::set_amount(int p_amount) {
	// Both limits are checked before _resize_particles, so a refused amount does not disturb the
	// particles there are.
	FAIL_IF(p_amount < 1, "Amount of particles must be greater than 0.");
	FAIL_IF(p_amount > MAX_PARTICLES, "Amount of particles cannot be greater than " + itos(MAX_PARTICLES) + ".");
	_resize_particles(p_amount);
}

void CPUParticles::set_param(Parameter p_param, float p_value) {
	// Scripts can pass any integer as the enum, so the index is checked before it reaches the
	// array. The other accessors with an index do the same, and the getters then return 0, false
	// or a null curve.
	FAIL_INDEX(p_param, PARAM_MAX);
	param_values[p_param] = p_value;
}

float CPUParticles::get_param(Parameter p_param) const {
	FAIL_INDEX_V(p_param, PARAM_MAX, 0);
	return param_values[p_param];
}

void CPUParticles::set_param_randomness(Parameter p_param, float p_randomness) {
	FAIL_INDEX(p_param, PARAM_MAX);
	param_randomness[p_param] = p_randomness;
}

float CPUParticles::get_param_randomness(Parameter p_param) const {
	FAIL_INDEX_V(p_param, PARAM_MAX, 0);
	return param_randomness[p_param];
}

void CPUParticles::set_param_curve(Parameter p_param, const Ref<Curve> &p_curve) {
	FAIL_INDEX(p_param, PARAM_MAX);
	_set_param_curve(p_param, p_curve);
}

Ref<Curve> CPUParticles::get_param_curve(Parameter p_param) const {
	FAIL_INDEX_V(p_param, PARAM_MAX, Ref<Curve>());
	return param_curves[p_param];
}

void CPUParticles::set_particle_flag(Flags p_flag, bool p_enable) {
	FAIL_INDEX(p_flag, FLAG_MAX);
	particle_flags[p_flag] = p_enable;
}

bool CPUParticles::get_particle_flag(Flags p_flag) const {
	FAIL_INDEX_V(p_flag, FLAG_MAX, false);
	return particle_flags[p_flag];
}

void CPUParticles::set_emission_shape(EmissionShape p_shape) {
	FAIL_INDEX(p_shape, EMISSION_SHAPE_MAX);
	emission_shape = p_shape;
}

void CPUParticles::set_draw_order(DrawOrder p_order) {
	// The enum has no end value of its own, so the bound comes from its last entry: 2 + 1 = 3 lets
	// 0, 1 and 2 through. An order added after DRAW_ORDER_VIEW_DEPTH has to be taken over here.
	constexpr int DRAW_ORDER_MAX = DRAW_ORDER_VIEW_DEPTH + 1;
	FAIL_INDEX(p_order, DRAW_ORDER_MAX);
	draw_order = p_order;
}

// Passes the material on from mesh to mesh. If the first mesh brings material M and the next has
// none on its first surface, the next one gets M; if it has its own, that replaces M in
// material_draw. Since the material is set on the mesh resource itself, other users of that mesh
// see it too.
void CPUParticles::set_mesh(const Ref<Mesh> &p_mesh) {
	if (mesh != p_mesh) {
		// Has to happen before the member is overwritten, as afterwards the former mesh can no
		// longer be reached from here.
		if (mesh.is_valid()) {
			mesh->remove_change_receptor(this);
		}
		mesh = p_mesh;
	}
	// An empty RID takes the former mesh off the multimesh when p_mesh is null.
	VisualServer::get_singleton()->multimesh_set_mesh(multimesh, mesh.is_valid() ? mesh->get_rid() : RID());
	if (mesh.is_valid()) {
		mesh->add_change_receptor(this);
	}
	if (_has_surface()) {
		if (const Ref<Material> material = mesh->surface_get_material(0); material.is_valid()) {
			material_draw = material;
		} else {
			mesh->surface_set_material(0, material_draw);
		}
	}
}

// The node is registered with one mesh at a time, so p_changed needs no check. The name is
// compared in lower case, so "Material" counts as well.
void CPUParticles::change_callback(Object *p_changed, const char *p_property) {
	if (_has_surface() && String(p_property).to_lower() == "material") {
		material_draw = mesh->surface_get_material(0);
	}
}

bool CPUParticles::_set(const StringName &p_name, const Variant &p_value) {
	// Without a surface the value is not kept, so whoever restores a node must set the mesh before
	// material_draw. _get and _get_property_list use the same condition, and the property comes
	// and goes with the surface.
	if (p_name != "material_draw" || !_has_surface()) {
		return false;
	}
	material_draw = p_value;
	mesh->surface_set_material(0, material_draw);
	return true;
}

bool CPUParticles::_get(const StringName &p_name, Variant &r_value) const {
	if (p_name != "material_draw" || !_has_surface()) {
		return false;
	}
	r_value = material_draw;
	return true;
}

void CPUParticles::_get_property_list(List<PropertyInfo> *p_list) const {
	if (_has_surface()) {
		p_list->push_back(PropertyInfo(Variant::OBJECT, "material_draw", PROPERTY_HINT_RESOURCE_TYPE, "ShaderMaterial,SpatialMaterial"));
	}
}

void CPUParticles::_show_particles(bool p_shown) {
	VisualServer::get_singleton()->instance_geometry_set_flag(
			get_instance(), VisualServer::INSTANCE_FLAG_DRAW_NEXT_FRAME_IF_VISIBLE, p_shown);
}

// Scripts let a node emit first and place it afterwards, too.
void CPUParticles::_begin_cycle_here() {
	// Read before _begin_cycle, which may move the clock on.
	const bool is_beginning = cycle_time == 0;
	_begin_cycle();
	// Only a clock that has left 0 means that particles were already simulated from the present
	// place. With local coordinates they follow the node anyway, and there is nothing to remember.
	if (is_beginning && cycle_time > 0 && !local_coords) {
		begin_transform = get_global_transform();
		_queue_transform_change();
	}
}

// Moves the particles of a cycle that began at one place to where the node is now, as if it had
// begun there. Does nothing unless _begin_cycle_here left a transform.
void CPUParticles::_carry_first_particles() {
	if (!begin_transform) {
		return;
	}
	// The exchange empties begin_transform before any early return, so one beginning is carried at
	// most once, whichever notification comes first.
	const Transform from = *std::exchange(begin_transform, std::nullopt), to = get_global_transform();
	// A basis with determinant 0, such as one with a scale of 0, has no inverse to go back
	// through.
	if (from == to || from.basis.determinant() == 0) {
		return;
	}
	// Leads out of the old place and into the new one. With the node moved from x = 2 to x = 5, a
	// particle at x = 4 is 2 from the node and ends at x = 7. Velocities take only the basis, as a
	// shift must not change them.
	const Transform way = to * from.affine_inverse();
	// The time since the clock began. After 2 cycles of 5 seconds and 1 second of the third it is
	// 2 * 5 + 1 = 11, so particles with an age below 11 are moved.
	const float cycle_age = cycle_count * lifetime + cycle_time;
	for (Particle &particle : particles.write()) {
		// Older ones are left from the last cycle.
		if (particle.age < cycle_age) {
			particle.transform = way * particle.transform;
			particle.velocity = way.basis.xform(particle.velocity);
		}
	}
}

void CPUParticles::_notification(int p_what) {
	switch (p_what) {
		// Entering the tree also has to begin the cycle, hence the fall through to the next case.
		case NOTIFICATION_ENTER_TREE: set_process_internal(emitting); [[fallthrough]];
		case NOTIFICATION_VISIBILITY_CHANGED: _begin_cycle_here(); break;
		case NOTIFICATION_EXIT_TREE: _set_redraw_enabled(false); break;
		case NOTIFICATION_INTERNAL_PROCESS:
			// Comes before the frame step, so that the particles go on from the place they were
			// carried to.
			_carry_first_particles();
			_update_frame();
			break;
		case NOTIFICATION_TRANSFORM_CHANGED:
			// Comes before the buffer is updated, or it would get the transforms from before the
			// move.
			_carry_first_particles();
			_update_buffer_transforms();
			break;
		case NOTIFICATION_BUILD_DEFAULT_LOOK: set_mesh(make_particle_quad()); break;
	}
}

Vector3 CPUParticles::_draw_direction() const {
	const auto draw_angle = [&] { return (particle_math::randf() * 2.0 - 1.0) * Math_PI * spread / 180.0; };
	if (_is_flat()) {
		const float angle = std::atan2(direction.y, direction.x) + draw_angle();
		return Vector3(std::cos(angle), std::sin(angle), 0);
	}
	const float around = std::atan2(direction.x, direction.z) + draw_angle();
	// The elevation is measured against x when z is 0: direction (1, 1, 0) gives atan2(1, 1),
	// which is 45 degrees, where a 0 in its place would give 90. A flatness of 1 multiplies the
	// second angle by 0, so only the turn around the y axis varies.
	const float up = std::atan2(direction.y, std::abs(direction.z != 0 ? direction.z : direction.x)) + (1.0 - flatness) * draw_angle();
	// Spreads them more evenly.
	const float level = std::cos(up) / MAX(0.0001, std::sqrt(std::abs(double(std::cos(up)))));
	return Vector3(std::sin(around) * level, std::sin(up), std::cos(around) * level).normalized();
}

// Finds the start relative to the emitter. Shapes other than sphere and box get the zero vector
// here.
Vector3 CPUParticles::_draw_place() const {
	using particle_math::randf;
	if (emission_shape == EMISSION_SHAPE_SPHERE) {
		// Picks a height and an angle, which puts the point on the surface and not inside. With
		// radius 10 and s = 0.6 the circle at height 6 has the radius 10 * sqrt(1 - 0.36) = 8, and
		// 8 and 6 give the length 10 again.
		const float s = 2.0 * randf() - 1.0, t = 2.0 * Math_PI * randf();
		const float radius = emission_sphere_radius * std::sqrt(1 - s * s);
		return Vector3(radius * std::cos(t), radius * std::sin(t), emission_sphere_radius * s);
	}
	if (emission_shape == EMISSION_SHAPE_BOX) {
		// The numbers are drawn in separate declarations because C++ does not fix the order in
		// which constructor arguments are evaluated.
		const float z = randf() * 2.0 - 1.0, y = randf() * 2.0 - 1.0, x = randf() * 2.0 - 1.0;
		return Vector3(x, y, z) * emission_extents;
	}
	return Vector3();
}

// Turns a velocity from the frame of the emitter into that of a normal, which must have length 1
// or the speed changes. In the plane the x part goes along the normal: (2, 0) with normal (0, 1)
// becomes (0, 2). In space the z part does: (0, 0, 2) with normal (1, 0, 0) becomes (2, 0, 0).
Vector3 CPUParticles::_turn_to(const Vector3 &p_velocity, const Vector3 &p_normal) const {
	if (_is_flat()) {
		return Vector3(
				p_normal.x * p_velocity.x + p_normal.y * p_velocity.y, p_normal.y * p_velocity.x - p_normal.x * p_velocity.y, p_velocity.z);
	}
	// The cross product with z vanishes for a normal along z, so y steps in when the normal is
	// nearly there.
	const Vector3 up = std::abs(p_normal.z) < 0.999f ? Vector3(0, 0, 1) : Vector3(0, 1, 0);
	const Vector3 tangent = up.cross(p_normal).normalized(), bitangent = tangent.cross(p_normal).normalized();
	return tangent * p_velocity.x + bitangent * p_velocity.y + p_normal * p_velocity.z;
}

// Gives the unit direction around the centre, at right angles to the offset: in the plane (3, 0)
// yields (0, 1). In space it circles the axis of gravity, or the y axis if there is no gravity. An
// offset along that axis has no such direction, as the cross product is zero.
Vector3 CPUParticles::_get_tangent(const Vector3 &p_offset) const {
	if (_is_flat()) {
		return Vector3(-p_offset.y, p_offset.x, 0).normalized();
	}
	const Vector3 down = gravity == Vector3() ? Vector3(0, -1, 0) : gravity.normalized();
	return p_offset.normalized().cross(down).normalized();
}

void CPUParticles::_orient(Particle &r_particle) const {
	Basis &basis = r_particle.transform.basis;
	const Vector3 &velocity = r_particle.velocity;
	const bool is_aligned = particle_flags[FLAG_ALIGN_Y_TO_VELOCITY];
	// What stands still looks where it did.
	const Vector3 y = is_aligned ? (velocity.length() > 0 ? velocity : basis.get_axis(1)).normalized() : Vector3();
	if (_is_flat()) {
		if (is_aligned) {
			basis = Basis::from_columns(y.cross(basis.get_axis(2)).normalized(), y, Vector3(0, 0, 1));
		} else {
			const float c = std::cos(r_particle.rotation), s = std::sin(r_particle.rotation);
			basis = Basis::from_columns(Vector3(c, -s, 0), Vector3(s, c, 0), Vector3(0, 0, 1));
		}
		// Clearing z in both velocity and origin keeps the particle in the plane; otherwise it
		// would drift out again in later steps.
		r_particle.velocity.z = 0;
		r_particle.transform.origin.z = 0;
		return;
	}
	if (is_aligned) {
		Vector3 x = basis.get_axis(0), z = basis.get_axis(2);
		// If the old x axis already points along y, their cross product is zero, so the new axes
		// are built from z instead. Otherwise z is made first, from x and y.
		if (y == x.normalized()) {
			x = y.cross(z).normalized();
			z = x.cross(y).normalized();
		} else {
			z = x.cross(y).normalized();
			x = y.cross(z).normalized();
		}
		basis = Basis::from_columns(x, y, z);
	} else {
		basis.orthonormalize();
	}
	if (particle_flags[FLAG_ROTATE_Y]) {
		// Multiplied from the right, so the particle turns around its own y axis, which may
		// already follow the velocity.
		basis *= Basis(Vector3(0, 1, 0), r_particle.rotation);
	}
}

// Sorts the indices in r_order, which must hold one for each particle; the particles themselves
// stay where they are. Without a viewport it returns false, without a camera true with the order
// untouched.
bool CPUParticles::_sort_by_view(int *r_order) const {
	FAIL_NULL_V(get_viewport(), false);
	const Camera *camera = get_viewport()->get_camera();
	if (!camera) {
		return true;
	}
	Vector3 axis = camera->get_global_transform().basis.get_axis(2);
	if (local_coords) {
		// Particle origins are relative to the node in this mode, so the axis has to be as well
		// before they are compared.
		axis = get_global_transform().basis.xform_inv(axis);
	}
	struct SortAxis {
		const Particle *particles;
		Vector3 axis;
		bool operator()(int p_a, int p_b) const {
			return particles[p_a].transform.origin.dot(axis) < particles[p_b].transform.origin.dot(axis);
		}
	};
	// Must live until the sort ends, as SortAxis only holds a pointer into it. The camera looks
	// along its negative z axis, so smaller products are farther away: with axis (0, 0, 1), a
	// particle at z = -5 comes before one at z = 3.
	const PoolVector<Particle>::Read records = particles.read();
	SortArray<int, SortAxis>{ SortAxis{ records.ptr(), axis.normalized() } }.sort(r_order, records.size());
	return true;
}

// Takes only the mesh of the first pass. A process material that is not a ParticlesMaterial leaves
// the flatness as it is and reaches _convert as null. A node of another class is refused before
// anything changes.
void CPUParticles::convert_from_particles(Node *p_particles) {
	const Particles *particles = cast_to<Particles>(p_particles);
	FAIL_IF(!particles, "Only Particles nodes can be converted to CPUParticles.");
	const Ref<ParticlesMaterial> process = particles->get_process_material();
	set_mesh(particles->get_draw_pass_mesh(0));
	if (process.is_valid()) {
		flatness = process->get_flatness();
	}
	_convert(particles, process.ptr());
}

String CPUParticles::get_configuration_warning() const {
	String warning = GeometryInstance::get_configuration_warning();
	bool is_shown_animated = false;
	for (int i = 0; mesh.is_valid() && i < mesh->get_surface_count(); ++i) {
		is_shown_animated = animates_particles(mesh->surface_get_material(i));
	}
	is_shown_animated = is_shown_animated || animates_particles(get_material_override());
	// Each warning is a point of a list; there are no texts to go with them.
	for (const bool is_wrong : { mesh.is_null(), !is_shown_animated && _is_animated() }) {
		// Only the first point goes without a line break, and only if the base class had no
		// warning.
		if (is_wrong) {
			warning += warning.empty() ? "- " : "\n- ";
		}
	}
	return warning;
}

void CPUParticles::_bind_methods() {
	_bind_common_methods();
	ClassDB::bind_method({ "set_mesh", "mesh" }, &CPUParticles::set_mesh);
	ClassDB::bind_method({ "get_mesh" }, &CPUParticles::get_mesh);
	ClassDB::bind_method({ "set_flatness", "amount" }, &CPUParticles::set_flatness);
	ClassDB::bind_method({ "get_flatness" }, &CPUParticles::get_flatness);
	ClassDB::bind_method({ "set_emission_box_extents", "extents" }, &CPUParticles::set_emission_box_extents);
	ClassDB::bind_method({ "get_emission_box_extents" }, &CPUParticles::get_emission_box_extents);

	constexpr uint32_t USAGE = PROPERTY_USAGE_DEFAULT;
	constexpr PropertyHint RANGE = PROPERTY_HINT_RANGE, EXP_RANGE = PROPERTY_HINT_EXP_RANGE;
	// Rows name their accessors as text, so these must match the bound names. The three flag rows
	// share one setter and getter, with the flag as their last field. Limits in the rows are hints
	// for editing: set_amount and set_lifetime check for themselves, set_flatness takes any value.
	static constexpr PropertyRow PROPERTIES[] = {
		{ Variant::BOOL, "emitting", "set_emitting", "is_emitting" },
		{ Variant::INT, "amount", "set_amount", "get_amount", USAGE, EXP_RANGE, "1,1000000,1" },
		property_group("Time", ""),
		{ Variant::REAL, "lifetime", "set_lifetime", "get_lifetime", USAGE, EXP_RANGE, "0.01,600.0,0.01,or_greater" },
		{ Variant::BOOL, "one_shot", "set_one_shot", "get_one_shot" },
		{ Variant::REAL, "preprocess", "set_pre_process_time", "get_pre_process_time", PROPERTY_USAGE_MARKED, EXP_RANGE,
				"0.00,600.0,0.01" },
		{ Variant::REAL, "speed_scale", "set_speed_scale", "get_speed_scale", USAGE, RANGE, "0,64,0.01" },
		{ Variant::REAL, "explosiveness", "set_explosiveness_ratio", "get_explosiveness_ratio", USAGE, RANGE, "0,1,0.01" },
		{ Variant::REAL, "randomness", "set_randomness_ratio", "get_randomness_ratio", USAGE, RANGE, "0,1,0.01" },
		{ Variant::REAL, "lifetime_randomness", "set_lifetime_randomness", "get_lifetime_randomness", PROPERTY_USAGE_MARKED, RANGE,
				"0,1,0.01" },
		{ Variant::INT, "fixed_fps", "set_fixed_fps", "get_fixed_fps", PROPERTY_USAGE_MARKED, RANGE, "0,1000,1" },
		{ Variant::BOOL, "fract_delta", "set_fractional_delta", "get_fractional_delta", PROPERTY_USAGE_MARKED },
		property_group("Drawing", ""),
		{ Variant::BOOL, "local_coords", "set_use_local_coordinates", "get_use_local_coordinates" },
		{ Variant::INT, "draw_order", "set_draw_order", "get_draw_order", PROPERTY_USAGE_MARKED, PROPERTY_HINT_ENUM,
				"Index,Lifetime,View Depth" },
		{ Variant::OBJECT, "mesh", "set_mesh", "get_mesh", USAGE, PROPERTY_HINT_RESOURCE_TYPE, "Mesh" },
		property_group("Emission Shape", "emission_"),
		{ Variant::INT, "emission_shape", "set_emission_shape", "get_emission_shape", PARTICLE_SHAPE_USAGE, PROPERTY_HINT_ENUM,
				"Point,Sphere,Box,Points,Directed Points" },
		{ Variant::REAL, "emission_sphere_radius", "set_emission_sphere_radius", "get_emission_sphere_radius", USAGE, RANGE,
				"0.01,128,0.01" },
		{ Variant::VECTOR3, "emission_box_extents", "set_emission_box_extents", "get_emission_box_extents" },
		{ Variant::POOL_VECTOR3_ARRAY, "emission_points", "set_emission_points", "get_emission_points", PROPERTY_USAGE_MARKED },
		{ Variant::POOL_VECTOR3_ARRAY, "emission_normals", "set_emission_normals", "get_emission_normals" },
		{ Variant::POOL_COLOR_ARRAY, "emission_colors", "set_emission_colors", "get_emission_colors", PROPERTY_USAGE_MARKED },
		property_group("Flags", "flag_"),
		{ Variant::BOOL, "flag_align_y", "set_particle_flag", "get_particle_flag", PROPERTY_USAGE_MARKED, PROPERTY_HINT_NONE, "",
				FLAG_ALIGN_Y_TO_VELOCITY },
		{ Variant::BOOL, "flag_rotate_y", "set_particle_flag", "get_particle_flag", PROPERTY_USAGE_MARKED, PROPERTY_HINT_NONE, "",
				FLAG_ROTATE_Y },
		{ Variant::BOOL, "flag_disable_z", "set_particle_flag", "get_particle_flag", PROPERTY_USAGE_MARKED, PROPERTY_HINT_NONE, "",
				FLAG_DISABLE_Z },
		property_group("Direction", ""),
		{ Variant::VECTOR3, "direction", "set_direction", "get_direction" },
		{ Variant::REAL, "spread", "set_spread", "get_spread", USAGE, RANGE, "0,180,0.01" },
		{ Variant::REAL, "flatness", "set_flatness", "get_flatness", USAGE, RANGE, "0,1,0.01" },
		property_group("Gravity", ""),
		{ Variant::VECTOR3, "gravity", "set_gravity", "get_gravity" },
	};
	bind_properties(get_class_static(), PROPERTIES);
	bind_particle_parameters(get_class_static(), PARTICLE_OWNER_NODE_3D);

	BIND_ENUM_CONSTANT(DRAW_ORDER_INDEX);
	BIND_ENUM_CONSTANT(DRAW_ORDER_LIFETIME);
	BIND_ENUM_CONSTANT(DRAW_ORDER_VIEW_DEPTH);
	PARTICLE_PARAMETERS(BIND_PARTICLE_CONSTANT)
	PARTICLE_FLAGS(BIND_PARTICLE_CONSTANT)
	BIND_ENUM_CONSTANT(EMISSION_SHAPE_POINT);
	BIND_ENUM_CONSTANT(EMISSION_SHAPE_SPHERE);
	BIND_ENUM_CONSTANT(EMISSION_SHAPE_BOX);
	BIND_ENUM_CONSTANT(EMISSION_SHAPE_POINTS);
	BIND_ENUM_CONSTANT(EMISSION_SHAPE_DIRECTED_POINTS);
	BIND_ENUM_CONSTANT(EMISSION_SHAPE_MAX);
}
