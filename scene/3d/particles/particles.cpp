/*
 * Hands its settings to a particle system on the visual server, which does the simulation, and
 * keeps the meshes and materials of the draw passes on its own side. Changes of a pass go into the
 * local arrays first and then to the server by way of particles_rid. The node registers with each
 * mesh it draws, so that change_callback can follow a new surface material. One material is spread
 * over the passes: _set_draw_pass_material stores it for a pass and sets it on the first surface
 * of every mesh that has one.
 */
#include "scene/3d/particles/particles.h"

#include "core/engine/os.h"
#include "core/object/property_table.h"
#include "scene/particles/particle_look.h"

// The class registry makes nodes, too, to look at their defaults, and may do so without servers.
Particles::Particles() {
	// Done even without a server, since "material_draw" and the first pass use index 0 without
	// asking for the size.
	draw_passes.resize(1);
	draw_pass_materials.resize(1);
	if (VisualServer *server = VisualServer::get_singleton()) {
		particles_rid = server->particles_create();
		set_base(particles_rid);
		_send_defaults(50, 5);
		// The box starts at -4 and is 8 long, so it reaches from -4 to 4 on each axis. The setter
		// sends it to the server and therefore needs particles_rid.
		set_visibility_aabb(AABB(Vector3(-4, -4, -4), Vector3(8, 8, 8)));
		server->particles_set_draw_passes(particles_rid, 1);
	}
}

Particles::~Particles() {
	// A mesh may be held elsewhere and live on, and must not call a node that is gone.
	for (const Ref<Mesh> &mesh : draw_passes) {
		if (mesh.is_valid()) {
			mesh->remove_change_receptor(this);
		}
	}
	// A node made without a server has no system to free.
	if (VisualServer *server = VisualServer::get_singleton(); server && particles_rid.is_valid()) {
		server->free(particles_rid);
	}
}

void Particles::hvk_set_max_amount(int p_max_amount) {
	FAIL_IF(p_max_amount < 1, "Max Amount of particles cannot be smaller than 1.");
	FAIL_IF(p_max_amount > MAX_PARTICLES, "Max Amount of particles cannot be greater than " + itos(MAX_PARTICLES) + ".");
	_set_max_amount(p_max_amount);
}

// Checks only the lower limit; the upper one comes from the room made by hvk_set_max_amount.
void Particles::set_amount(int p_amount) {
	FAIL_IF(p_amount < 1, "Amount of particles cannot be smaller than 1.");
	_set_amount(p_amount);
}

void Particles::set_lifetime(float p_lifetime) {
	FAIL_IF(p_lifetime <= 0, "Particles lifetime must be greater than 0.");
	_set_and_send(lifetime, p_lifetime, &VisualServer::particles_set_lifetime);
}

// Has to be called after draw_passes has changed, because it searches the present passes. If mesh
// A is in passes 0 and 1 and pass 0 gets B, A is still found in pass 1 and the node stays
// registered with it. Called earlier, it would always find the mesh and never let go.
void Particles::_leave_mesh(const Ref<Mesh> &p_mesh) {
	if (p_mesh.is_valid() && draw_passes.find(p_mesh) < 0) {
		p_mesh->remove_change_receptor(this);
	}
}

void Particles::set_draw_passes(int p_count) {
	// Only the first few have properties.
	constexpr int MAX_COUNT = 1024;
	FAIL_IF(p_count < 1);
	FAIL_IF(p_count > MAX_COUNT);
	// Keeps the meshes that the resize cuts off, which still have to be left afterwards. Going
	// from 4 passes to 2 leaves those at index 2 and 3, and going up leaves none.
	const Vector<Ref<Mesh>> former = draw_passes;
	draw_passes.resize(p_count);
	// Must keep the size of draw_passes, as both are used with the same index.
	draw_pass_materials.resize(p_count);
	for (int i = p_count; i < former.size(); ++i) {
		_leave_mesh(former[i]);
	}
	VisualServer::get_singleton()->particles_set_draw_passes(particles_rid, p_count);
}

// Swaps the mesh of one pass, and null empties it. A mesh that brings a material for its first
// surface imposes it on the other passes too; one without gets the material stored for this pass.
void Particles::set_draw_pass_mesh(int p_pass, const Ref<Mesh> &p_mesh) {
	FAIL_INDEX(p_pass, draw_passes.size());
	// A copy of the reference, as the next line overwrites the entry that _leave_mesh needs.
	const Ref<Mesh> former = draw_passes[p_pass];
	draw_passes.write[p_pass] = p_mesh;
	_leave_mesh(former);
	VisualServer::get_singleton()->particles_set_draw_pass_mesh(particles_rid, p_pass, p_mesh.is_valid() ? p_mesh->get_rid() : RID());
	if (p_mesh.is_null()) {
		return;
	}
	p_mesh->add_change_receptor(this);
	if (p_mesh->get_surface_count() > 0) {
		if (const Ref<Material> material = p_mesh->surface_get_material(0); material.is_valid()) {
			// For example, a mesh with material M put into pass 1 stores M at index 1 and also
			// sets it on the first surface of the mesh in pass 0.
			_set_draw_pass_material(p_pass, material);
		} else {
			p_mesh->surface_set_material(0, draw_pass_materials[p_pass]);
		}
	}
}

Ref<Mesh> Particles::get_draw_pass_mesh(int p_pass) const {
	// An index out of range is answered with null and without an error, so callers can ask for
	// passes that may not exist.
	return p_pass >= 0 && p_pass < draw_passes.size() ? draw_passes[p_pass] : Ref<Mesh>();
}

void Particles::_set_draw_pass_material(int p_pass, const Ref<Material> &p_material) {
	draw_pass_materials.write[p_pass] = p_material;
	// The loop walks a copy, so what it visits stays the same even if setting a material leads to
	// a change of draw_passes.
	const Vector<Ref<Mesh>> meshes = draw_passes;
	for (const Ref<Mesh> &mesh : meshes) {
		if (mesh.is_valid() && mesh->get_surface_count() > 0) {
			mesh->surface_set_material(0, p_material);
		}
	}
}

// Updates the material of the first pass that draws the changed mesh and then stops. Other
// properties than "material" end the loop before its first step.
void Particles::change_callback(Object *p_changed, const char *p_property) {
	for (int i = 0; i < draw_passes.size() && String(p_property) == "material"; ++i) {
		if (draw_passes[i].ptr() == p_changed) {
			draw_pass_materials.write[i] = draw_passes[i]->surface_get_material(0);
			return;
		}
	}
}

bool Particles::_set(const StringName &p_name, const Variant &p_value) {
	if (p_name != "material_draw") {
		return false;
	}
	// Works without a mesh as well: the material is stored for pass 0, and set_draw_pass_mesh
	// later gives it to a mesh that has none.
	_set_draw_pass_material(0, p_value);
	return true;
}

bool Particles::_get(const StringName &p_name, Variant &r_value) const {
	if (p_name != "material_draw") {
		return false;
	}
	// Index 0 is always there, because the constructor makes one entry and set_draw_passes refuses
	// fewer than 1.
	r_value = draw_pass_materials[0];
	return true;
}

void Particles::_get_property_list(List<PropertyInfo> *p_list) const {
	for (int i = 0; i < draw_pass_materials.size(); ++i) {
		p_list->push_back(PropertyInfo(Variant::OBJECT, "material_draw", PROPERTY_HINT_RESOURCE_TYPE, "ShaderMaterial,SpatialMaterial"));
	}
}

void Particles::validate_property_info(PropertyInfo &r_property) const {
	// Hides the properties of passes that do not exist. The third part of "draw_pass_3" is 3, so
	// with 2 passes it gets no usage, while "draw_pass_2" stays. "draw_passes" itself lacks the
	// last underscore and is not touched.
	if (r_property.name.begins_with("draw_pass_") && r_property.name.get_slicec('_', 2).to_int() > draw_passes.size()) {
		r_property.usage = 0;
	}
}

void Particles::_notification(int p_what) {
	if (p_what == NOTIFICATION_VISIBILITY_CHANGED) {
		VisualServer *server = VisualServer::get_singleton();
		// A system that is still active is asked to process as soon as it can be seen again; an
		// inactive one has nothing to catch up on.
		if (is_visible_in_tree() && !server->particles_is_inactive(particles_rid)) {
			server->particles_request_process(particles_rid);
		}
	} else if (p_what == NOTIFICATION_BUILD_DEFAULT_LOOK) {
		// The default look sends particles straight up at speed 1 without gravity, the same
		// direction and speed that CPUParticles starts with.
		const Ref<ParticlesMaterial> material(memnew(ParticlesMaterial));
		material->set_direction(Vector3(0, 1, 0));
		material->set_gravity(Vector3());
		material->set_param(ParticlesMaterial::PARAM_INITIAL_LINEAR_VELOCITY, 1);
		set_process_material(material);
		set_draw_pass_mesh(0, make_particle_quad());
	} else {
		// Gets only what is not handled above, so a change of visibility or the default look does
		// not reach it.
		_notify_common(p_what);
	}
}

// Each warning is a point of a list; there are no texts to go with them.
String Particles::get_configuration_warning() const {
	if (OS::get_singleton()->get_current_video_driver() == OS::VIDEO_DRIVER_GLES2) {
		// Returns before the base class is asked, so its warnings are left out with this driver
		// too.
		return String();
	}
	String warning = GeometryInstance::get_configuration_warning();
	bool has_mesh = false, is_shown_animated = false;
	// Stopping early does not spoil has_mesh: an animating material can only be found on a valid
	// mesh, and has_mesh is set before its surfaces are looked at.
	for (int i = 0; i < draw_passes.size() && !is_shown_animated; ++i) {
		const Ref<Mesh> &mesh = draw_passes[i];
		has_mesh = has_mesh || mesh.is_valid();
		for (int j = 0; mesh.is_valid() && j < mesh->get_surface_count(); ++j) {
			is_shown_animated = animates_particles(mesh->surface_get_material(j));
		}
	}
	is_shown_animated = is_shown_animated || animates_particles(get_material_override());
	if (!has_mesh) {
		warning += warning.empty() ? "- " : "\n\n- ";
	}
	// One point stands for two cases: there is no process material, or _is_animated() holds while
	// no material is found that shows it.
	if (process_material.is_null() || (!is_shown_animated && _is_animated())) {
		warning += warning.empty() ? "- " : "\n- ";
	}
	return warning;
}

void Particles::_bind_methods() {
	_bind_common_methods("enable");
	ClassDB::bind_method({ "set_visibility_aabb", "aabb" }, &Particles::set_visibility_aabb);
	ClassDB::bind_method({ "get_visibility_aabb" }, &Particles::get_visibility_aabb);
	ClassDB::bind_method({ "set_draw_passes", "passes" }, &Particles::set_draw_passes);
	ClassDB::bind_method({ "set_draw_pass_mesh", "pass", "mesh" }, &Particles::set_draw_pass_mesh);
	ClassDB::bind_method({ "get_draw_passes" }, &Particles::get_draw_passes);
	ClassDB::bind_method({ "get_draw_pass_mesh", "pass" }, &Particles::get_draw_pass_mesh);
	ClassDB::bind_method({ "capture_aabb" }, &Particles::capture_aabb);

	constexpr uint32_t USAGE = PROPERTY_USAGE_DEFAULT;
	constexpr PropertyHint RANGE = PROPERTY_HINT_RANGE, EXP_RANGE = PROPERTY_HINT_EXP_RANGE, TYPE = PROPERTY_HINT_RESOURCE_TYPE;
	// The last field of the four pass rows is the index for the shared setter and getter. It is
	// one less than the number in the name, so "draw_pass_1" is index 0; validate_property_info
	// relies on these names. A further row needs MAX_DRAW_PASSES raised with it.
	static constexpr PropertyRow PROPERTIES[] = {
		{ Variant::BOOL, "emitting", "set_emitting", "is_emitting" },
		// Before the amount, which it cuts.
		{ Variant::INT, "max_amount", "set_max_amount", "get_max_amount", PROPERTY_USAGE_MARKED, EXP_RANGE, "1,1000000,1" },
		{ Variant::INT, "amount", "set_amount", "get_amount", USAGE, EXP_RANGE, "1,1000000,1" },
		property_group("Time", ""),
		{ Variant::REAL, "lifetime", "set_lifetime", "get_lifetime", USAGE, EXP_RANGE, "0.01,600.0,0.01,or_greater" },
		{ Variant::BOOL, "one_shot", "set_one_shot", "get_one_shot" },
		{ Variant::REAL, "preprocess", "set_pre_process_time", "get_pre_process_time", PROPERTY_USAGE_MARKED, EXP_RANGE,
				"0.00,600.0,0.01" },
		{ Variant::REAL, "speed_scale", "set_speed_scale", "get_speed_scale", USAGE, RANGE, "0,64,0.01" },
		{ Variant::REAL, "explosiveness", "set_explosiveness_ratio", "get_explosiveness_ratio", PROPERTY_USAGE_MARKED, RANGE, "0,1,0.01" },
		{ Variant::REAL, "randomness", "set_randomness_ratio", "get_randomness_ratio", USAGE, RANGE, "0,1,0.01" },
		{ Variant::INT, "fixed_fps", "set_fixed_fps", "get_fixed_fps", PROPERTY_USAGE_MARKED, RANGE, "0,1000,1" },
		{ Variant::BOOL, "fract_delta", "set_fractional_delta", "get_fractional_delta", PROPERTY_USAGE_MARKED },
		property_group("Drawing", ""),
		{ Variant::AABB, "visibility_aabb", "set_visibility_aabb", "get_visibility_aabb" },
		{ Variant::BOOL, "local_coords", "set_use_local_coordinates", "get_use_local_coordinates" },
		{ Variant::INT, "draw_order", "set_draw_order", "get_draw_order", PROPERTY_USAGE_MARKED, PROPERTY_HINT_ENUM,
				"Index,Lifetime,View Depth" },
		property_group("Process Material", ""),
		{ Variant::OBJECT, "process_material", "set_process_material", "get_process_material", USAGE, TYPE,
				"ShaderMaterial,ParticlesMaterial" },
		property_group("Draw Passes", "draw_"),
		{ Variant::INT, "draw_passes", "set_draw_passes", "get_draw_passes", PROPERTY_USAGE_MARKED, RANGE, "0,4,1" },
		{ Variant::OBJECT, "draw_pass_1", "set_draw_pass_mesh", "get_draw_pass_mesh", USAGE, TYPE, "Mesh", 0 },
		{ Variant::OBJECT, "draw_pass_2", "set_draw_pass_mesh", "get_draw_pass_mesh", USAGE, TYPE, "Mesh", 1 },
		{ Variant::OBJECT, "draw_pass_3", "set_draw_pass_mesh", "get_draw_pass_mesh", USAGE, TYPE, "Mesh", 2 },
		{ Variant::OBJECT, "draw_pass_4", "set_draw_pass_mesh", "get_draw_pass_mesh", USAGE, TYPE, "Mesh", 3 },
	};
	bind_properties(get_class_static(), PROPERTIES);

	BIND_ENUM_CONSTANT(DRAW_ORDER_INDEX);
	BIND_ENUM_CONSTANT(DRAW_ORDER_LIFETIME);
	BIND_ENUM_CONSTANT(DRAW_ORDER_VIEW_DEPTH);
	BIND_CONSTANT(MAX_DRAW_PASSES);
}
