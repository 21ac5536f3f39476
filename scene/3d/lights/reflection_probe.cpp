/*
 * Keeps a probe in the rendering server in step with the node's fields. A setter stores its value
 * and sends the stored one, so the getters answer from the node without asking the server. Extents
 * and origin offset depend on each other: both setters go through `_keep_origin_inside`, which
 * corrects the offset and sends the pair. Construction and destruction do without a server, but
 * the setters need one.
 */
#include "scene/3d/lights/reflection_probe.h"

#include "core/object/class_db.h"

// The fields' initial values aren't sent: until a setter is called, the server's probe has what it
// was created with. A default changed in the header has to agree with that.
ReflectionProbe::ReflectionProbe() {
	set_disable_scale(true);
	if (VisualServer *server = VisualServer::get_singleton()) {
		probe = server->reflection_probe_create();
		server->instance_set_base(get_instance(), probe);
	}
}

ReflectionProbe::~ReflectionProbe() {
	// At the end the server may be gone before the node is; without one at the start, there is no
	// probe to free.
	if (VisualServer *server = VisualServer::get_singleton(); server && probe.is_valid()) {
		// Taken off the instance first, so that this doesn't refer to a freed probe.
		server->instance_set_base(get_instance(), RID());
		server->free(probe);
	}
}

// As in the other setters of plain numbers, nothing is limited here: the ranges in `_bind_methods`
// are hints for the editor, and a script's value goes out as it is.
void ReflectionProbe::set_intensity(float p_intensity) {
	intensity = p_intensity;
	VisualServer::get_singleton()->reflection_probe_set_intensity(probe, intensity);
}

void ReflectionProbe::set_interior_ambient(const Color &p_ambient) {
	interior_ambient = p_ambient;
	VisualServer::get_singleton()->reflection_probe_set_interior_ambient(probe, interior_ambient);
}

void ReflectionProbe::set_interior_ambient_energy(float p_energy) {
	interior_ambient_energy = p_energy;
	VisualServer::get_singleton()->reflection_probe_set_interior_ambient_energy(probe, interior_ambient_energy);
}

void ReflectionProbe::set_interior_ambient_probe_contribution(float p_contribution) {
	interior_ambient_probe_contribution = p_contribution;
	VisualServer::get_singleton()->reflection_probe_set_interior_ambient_probe_contribution(probe, interior_ambient_probe_contribution);
}

void ReflectionProbe::set_max_distance(float p_distance) {
	max_distance = p_distance;
	VisualServer::get_singleton()->reflection_probe_set_max_distance(probe, max_distance);
}

// Pulls the origin back on each axis where it is beyond a side or nearer to it than 0.01. With
// extents of 1 the limit is 0.99: an offset of 3 becomes 0.99, -3 becomes -0.99, and 0.5 stays.
// The new value must be stored before the call.
void ReflectionProbe::_keep_origin_inside() {
	for (int i = 0; i < 3; ++i) {
		const double limit = double(extents[i]) - 0.01;
		if (std::fabs(double(origin_offset[i])) > limit) {
			origin_offset[i] = float(origin_offset[i] < 0 ? -limit : limit);
		}
	}
	// Both are sent even if one was set, since new extents may have moved the origin.
	VisualServer *server = VisualServer::get_singleton();
	server->reflection_probe_set_extents(probe, extents);
	server->reflection_probe_set_origin_offset(probe, origin_offset);
}

// An origin pushed in by a smaller box doesn't come back when the box grows. So set the extents
// before the offset: while they are 1, an offset of 3 is cut to 0.99, even if extents of 5 follow.
void ReflectionProbe::set_extents(const Vector3 &p_extents) {
	extents = p_extents;
	for (int i = 0; i < 3; ++i) {
		// Zero and negative extents end as a tiny box. Otherwise extents of -1 would make the
		// limit -1.01, and an offset of 0.5 would become -1.01.
		if (double(extents[i]) < 0.01) {
			extents[i] = 0.01f;
		}
	}
	_keep_origin_inside();
}

void ReflectionProbe::set_origin_offset(const Vector3 &p_offset) {
	origin_offset = p_offset;
	_keep_origin_inside();
}

void ReflectionProbe::set_as_interior(bool p_enable) {
	interior = p_enable;
	VisualServer::get_singleton()->reflection_probe_set_as_interior(probe, interior);
}

void ReflectionProbe::set_enable_box_projection(bool p_enable) {
	box_projection = p_enable;
	VisualServer::get_singleton()->reflection_probe_set_enable_box_projection(probe, box_projection);
}

void ReflectionProbe::set_enable_shadows(bool p_enable) {
	enable_shadows = p_enable;
	VisualServer::get_singleton()->reflection_probe_set_enable_shadows(probe, enable_shadows);
}

void ReflectionProbe::set_cull_mask(uint32_t p_layers) {
	cull_mask = p_layers;
	VisualServer::get_singleton()->reflection_probe_set_cull_mask(probe, cull_mask);
}

void ReflectionProbe::set_update_mode(UpdateMode p_mode) {
	update_mode = p_mode;
	// The cast holds because `UpdateMode` takes its values from the server's enum; a new mode has
	// to do so too.
	VisualServer::get_singleton()->reflection_probe_set_update_mode(probe, VisualServer::ReflectionProbeUpdateMode(update_mode));
}

// Hides the ambient values in the editor while the probe isn't an interior. They are still saved,
// so a scene doesn't lose them. The names compared are those of the properties, not of the
// methods, and have to change together with the bindings.
void ReflectionProbe::validate_property_info(PropertyInfo &r_property) const {
	if (!interior &&
			(r_property.name == "interior_ambient_color" || r_property.name == "interior_ambient_energy" ||
					r_property.name == "interior_ambient_contrib")) {
		r_property.usage = PROPERTY_USAGE_NOEDITOR | PROPERTY_USAGE_ENGINE_INTERNAL;
	}
}

void ReflectionProbe::_bind_methods() {
	ClassDB::bind_method({ "set_intensity", "intensity" }, &ReflectionProbe::set_intensity);
	ClassDB::bind_method({ "get_intensity" }, &ReflectionProbe::get_intensity);
	ClassDB::bind_method({ "set_interior_ambient", "ambient" }, &ReflectionProbe::set_interior_ambient);
	ClassDB::bind_method({ "get_interior_ambient" }, &ReflectionProbe::get_interior_ambient);
	ClassDB::bind_method({ "set_interior_ambient_energy", "ambient_energy" }, &ReflectionProbe::set_interior_ambient_energy);
	ClassDB::bind_method({ "get_interior_ambient_energy" }, &ReflectionProbe::get_interior_ambient_energy);
	ClassDB::bind_method({ "set_interior_ambient_probe_contribution", "ambient_probe_contribution" },
			&ReflectionProbe::set_interior_ambient_probe_contribution);
	ClassDB::bind_method({ "get_interior_ambient_probe_contribution" }, &ReflectionProbe::get_interior_ambient_probe_contribution);
	ClassDB::bind_method({ "set_max_distance", "max_distance" }, &ReflectionProbe::set_max_distance);
	ClassDB::bind_method({ "get_max_distance" }, &ReflectionProbe::get_max_distance);
	ClassDB::bind_method({ "set_extents", "extents" }, &ReflectionProbe::set_extents);
	ClassDB::bind_method({ "get_extents" }, &ReflectionProbe::get_extents);
	ClassDB::bind_method({ "set_origin_offset", "origin_offset" }, &ReflectionProbe::set_origin_offset);
	ClassDB::bind_method({ "get_origin_offset" }, &ReflectionProbe::get_origin_offset);
	ClassDB::bind_method({ "set_as_interior", "enable" }, &ReflectionProbe::set_as_interior);
	ClassDB::bind_method({ "is_set_as_interior" }, &ReflectionProbe::is_set_as_interior);
	ClassDB::bind_method({ "set_enable_box_projection", "enable" }, &ReflectionProbe::set_enable_box_projection);
	ClassDB::bind_method({ "is_box_projection_enabled" }, &ReflectionProbe::is_box_projection_enabled);
	ClassDB::bind_method({ "set_enable_shadows", "enable" }, &ReflectionProbe::set_enable_shadows);
	ClassDB::bind_method({ "are_shadows_enabled" }, &ReflectionProbe::are_shadows_enabled);
	ClassDB::bind_method({ "set_cull_mask", "layers" }, &ReflectionProbe::set_cull_mask);
	ClassDB::bind_method({ "get_cull_mask" }, &ReflectionProbe::get_cull_mask);
	ClassDB::bind_method({ "set_update_mode", "mode" }, &ReflectionProbe::set_update_mode);
	ClassDB::bind_method({ "get_update_mode" }, &ReflectionProbe::get_update_mode);

	// Setters and getters are given by the names bound above, and saved scenes refer to the
	// property names, so a renamed property loses its saved value. The editor numbers the words of
	// the hint from 0, in the order of the enum.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "update_mode", PROPERTY_HINT_ENUM, "Once,Always"), "set_update_mode", "get_update_mode");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "intensity", PROPERTY_HINT_RANGE, "0,10,0.01"), "set_intensity", "get_intensity");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "max_distance", PROPERTY_HINT_EXP_RANGE, "0,16384,0.1,or_greater"), "set_max_distance",
			"get_max_distance");
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR3, "extents"), "set_extents", "get_extents");
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR3, "origin_offset"), "set_origin_offset", "get_origin_offset");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "box_projection"), "set_enable_box_projection", "is_box_projection_enabled");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "enable_shadows"), "set_enable_shadows", "are_shadows_enabled");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "cull_mask", PROPERTY_HINT_LAYERS_3D_RENDER), "set_cull_mask", "get_cull_mask");
	BIND_GROUP("Interior", "interior_");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "interior_enable"), "set_as_interior", "is_set_as_interior");
	BIND_PROPERTY(PropertyInfo(Variant::COLOR, "interior_ambient_color", PROPERTY_HINT_COLOR_NO_ALPHA), "set_interior_ambient",
			"get_interior_ambient");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "interior_ambient_energy", PROPERTY_HINT_RANGE, "0,100,0.01"), "set_interior_ambient_energy",
			"get_interior_ambient_energy");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "interior_ambient_contrib", PROPERTY_HINT_RANGE, "0,1,0.01"),
			"set_interior_ambient_probe_contribution", "get_interior_ambient_probe_contribution");

	BIND_ENUM_CONSTANT(UPDATE_ONCE);
	BIND_ENUM_CONSTANT(UPDATE_ALWAYS);
}
