/*
 * Holds the result of a GI probe bake as a resource, with the numbers themselves kept in the
 * rendering server. The constructor asks the server for a probe and keeps its handle, the setters
 * and getters pass straight through with that handle, and the destructor gives the probe back.
 * Nothing is cached here, so a getter answers with what the server holds at that moment.
 * `_bind_methods` publishes the pairs as properties, and through these a bake can be saved and
 * loaded. Only construction and destruction cope with a missing server; the calls in between need
 * one.
 */
#include "scene/3d/lights/gi_probe_data.h"

#include "core/object/class_db.h"

// Without a server the handle stays empty, and the object can still be made and destroyed.
GIProbeData::GIProbeData() {
	if (VisualServer *server = VisualServer::get_singleton()) {
		probe = server->gi_probe_create();
	}
}

GIProbeData::~GIProbeData() {
	// The server can be gone before the last resource is, so it is asked for again here instead of
	// being kept from the constructor. An empty handle is never passed to `free`.
	if (VisualServer *server = VisualServer::get_singleton(); server && probe.is_valid()) {
		server->free(probe);
	}
}

// This setter and the accessors after it use the server without testing for it, so they may only
// be called while one exists.
void GIProbeData::set_bounds(const AABB &p_bounds) { VisualServer::get_singleton()->gi_probe_set_bounds(probe, p_bounds); }
AABB GIProbeData::get_bounds() const { return VisualServer::get_singleton()->gi_probe_get_bounds(probe); }

void GIProbeData::set_cell_size(float p_size) { VisualServer::get_singleton()->gi_probe_set_cell_size(probe, p_size); }
float GIProbeData::get_cell_size() const { return VisualServer::get_singleton()->gi_probe_get_cell_size(probe); }

void GIProbeData::set_to_cell_xform(const Transform &p_xform) { VisualServer::get_singleton()->gi_probe_set_to_cell_xform(probe, p_xform); }
Transform GIProbeData::get_to_cell_xform() const { return VisualServer::get_singleton()->gi_probe_get_to_cell_xform(probe); }

// Hands over the whole array in one call; there is no way here to change a single cell.
void GIProbeData::set_dynamic_data(const PoolVector<int> &p_data) {
	VisualServer::get_singleton()->gi_probe_set_dynamic_data(probe, p_data);
}
PoolVector<int> GIProbeData::get_dynamic_data() const { return VisualServer::get_singleton()->gi_probe_get_dynamic_data(probe); }

// Reaches the server at once, whereas the setter of the same name on `GIProbe` only stores its
// number for the next bake.
void GIProbeData::set_dynamic_range(int p_range) { VisualServer::get_singleton()->gi_probe_set_dynamic_range(probe, p_range); }
int GIProbeData::get_dynamic_range() const { return VisualServer::get_singleton()->gi_probe_get_dynamic_range(probe); }

void GIProbeData::set_energy(float p_energy) { VisualServer::get_singleton()->gi_probe_set_energy(probe, p_energy); }
float GIProbeData::get_energy() const { return VisualServer::get_singleton()->gi_probe_get_energy(probe); }

void GIProbeData::set_bias(float p_bias) { VisualServer::get_singleton()->gi_probe_set_bias(probe, p_bias); }
float GIProbeData::get_bias() const { return VisualServer::get_singleton()->gi_probe_get_bias(probe); }

void GIProbeData::set_normal_bias(float p_bias) { VisualServer::get_singleton()->gi_probe_set_normal_bias(probe, p_bias); }
float GIProbeData::get_normal_bias() const { return VisualServer::get_singleton()->gi_probe_get_normal_bias(probe); }

void GIProbeData::set_propagation(float p_propagation) { VisualServer::get_singleton()->gi_probe_set_propagation(probe, p_propagation); }
float GIProbeData::get_propagation() const { return VisualServer::get_singleton()->gi_probe_get_propagation(probe); }

void GIProbeData::set_interior(bool p_enable) { VisualServer::get_singleton()->gi_probe_set_interior(probe, p_enable); }
bool GIProbeData::is_interior() const { return VisualServer::get_singleton()->gi_probe_is_interior(probe); }

void GIProbeData::set_compress(bool p_enable) { VisualServer::get_singleton()->gi_probe_set_compress(probe, p_enable); }
bool GIProbeData::is_compressed() const { return VisualServer::get_singleton()->gi_probe_is_compressed(probe); }

// The properties further down name their setters and getters as strings, so a renamed method has
// to be changed in both places.
void GIProbeData::_bind_methods() {
	ClassDB::bind_method({ "set_bounds", "bounds" }, &GIProbeData::set_bounds);
	ClassDB::bind_method({ "get_bounds" }, &GIProbeData::get_bounds);
	ClassDB::bind_method({ "set_cell_size", "cell_size" }, &GIProbeData::set_cell_size);
	ClassDB::bind_method({ "get_cell_size" }, &GIProbeData::get_cell_size);
	ClassDB::bind_method({ "set_to_cell_xform", "to_cell_xform" }, &GIProbeData::set_to_cell_xform);
	ClassDB::bind_method({ "get_to_cell_xform" }, &GIProbeData::get_to_cell_xform);
	ClassDB::bind_method({ "set_dynamic_data", "dynamic_data" }, &GIProbeData::set_dynamic_data);
	ClassDB::bind_method({ "get_dynamic_data" }, &GIProbeData::get_dynamic_data);
	ClassDB::bind_method({ "set_dynamic_range", "dynamic_range" }, &GIProbeData::set_dynamic_range);
	ClassDB::bind_method({ "get_dynamic_range" }, &GIProbeData::get_dynamic_range);
	ClassDB::bind_method({ "set_energy", "energy" }, &GIProbeData::set_energy);
	ClassDB::bind_method({ "get_energy" }, &GIProbeData::get_energy);
	ClassDB::bind_method({ "set_bias", "bias" }, &GIProbeData::set_bias);
	ClassDB::bind_method({ "get_bias" }, &GIProbeData::get_bias);
	ClassDB::bind_method({ "set_normal_bias", "bias" }, &GIProbeData::set_normal_bias);
	ClassDB::bind_method({ "get_normal_bias" }, &GIProbeData::get_normal_bias);
	ClassDB::bind_method({ "set_propagation", "propagation" }, &GIProbeData::set_propagation);
	ClassDB::bind_method({ "get_propagation" }, &GIProbeData::get_propagation);
	ClassDB::bind_method({ "set_interior", "interior" }, &GIProbeData::set_interior);
	ClassDB::bind_method({ "is_interior" }, &GIProbeData::is_interior);
	ClassDB::bind_method({ "set_compress", "compress" }, &GIProbeData::set_compress);
	ClassDB::bind_method({ "is_compressed" }, &GIProbeData::is_compressed);

	// Gives all the properties the same usage: stored with the resource but not shown in the
	// editor, since these values come from a bake or from the probe node and are not meant to be
	// typed in here.
	const auto add_property = [](Variant::Type p_type, const char *p_name, const char *p_setter, const char *p_getter) {
		BIND_PROPERTY(PropertyInfo(p_type, p_name, PROPERTY_HINT_NONE, "", PROPERTY_USAGE_NOEDITOR), p_setter, p_getter);
	};
	// Saving reads through these getters and loading calls these setters, which fill the new probe
	// that the constructor made. A value without a property here would be lost between the two, as
	// this class has no other copy of it.
	add_property(Variant::AABB, "bounds", "set_bounds", "get_bounds");
	add_property(Variant::REAL, "cell_size", "set_cell_size", "get_cell_size");
	add_property(Variant::TRANSFORM, "to_cell_xform", "set_to_cell_xform", "get_to_cell_xform");
	add_property(Variant::POOL_INT_ARRAY, "dynamic_data", "set_dynamic_data", "get_dynamic_data");
	add_property(Variant::INT, "dynamic_range", "set_dynamic_range", "get_dynamic_range");
	add_property(Variant::REAL, "energy", "set_energy", "get_energy");
	add_property(Variant::REAL, "bias", "set_bias", "get_bias");
	add_property(Variant::REAL, "normal_bias", "set_normal_bias", "get_normal_bias");
	add_property(Variant::REAL, "propagation", "set_propagation", "get_propagation");
	add_property(Variant::BOOL, "interior", "set_interior", "is_interior");
	add_property(Variant::BOOL, "compress", "set_compress", "is_compressed");
}
