/*
 * Keeps one object in the rendering server for as long as the material lives, and mirrors the next
 * pass and the render priority into it. Both setters check the new value first, then store it for
 * the getters and send it on under the RID made in the constructor.
 */
#include "scene/materials/material.h"

#include "core/object/class_db.h"

// The class registry makes materials, too, to look at their defaults, and may do so without servers.
Material::Material() {
	if (VisualServer *server = VisualServer::get_singleton()) {
		material_rid = server->material_create();
	}
}

Material::~Material() {
	// The RID is empty if there was no server when the material was made, and the server may be
	// gone before the material is.
	if (VisualServer *server = VisualServer::get_singleton(); server && material_rid.is_valid()) {
		server->free(material_rid);
	}
}

void Material::set_next_pass(const Ref<Material> &p_next_pass) {
	// Walks down the chain that starts at the new pass. If A is already followed by B, giving B
	// the next pass A visits A, then B, meets this material and is refused. Null skips the loop
	// and takes the pass away.
	for (const Material *pass_child = p_next_pass.ptr(); pass_child; pass_child = pass_child->next_pass.ptr()) {
		FAIL_IF(pass_child == this, "Can't set as next_pass one of its parents to prevent crashes due to recursive loop.");
	}
	if (next_pass != p_next_pass) {
		next_pass = p_next_pass;
		VisualServer::get_singleton()->material_set_next_pass(material_rid, next_pass.is_valid() ? next_pass->get_rid() : RID());
	}
}

void Material::set_render_priority(int p_priority) {
	FAIL_IF(p_priority < RENDER_PRIORITY_MIN);
	FAIL_IF(p_priority > RENDER_PRIORITY_MAX);
	render_priority = p_priority;
	VisualServer::get_singleton()->material_set_render_priority(material_rid, p_priority);
}

void Material::validate_property_info(PropertyInfo &r_property) const {
	if (r_property.name == "next_pass" && !_allows_next_pass()) {
		// Replaces the usage instead of adding to it, so storage is the one use left.
		r_property.usage = PROPERTY_USAGE_STORAGE;
	}
}

void Material::_bind_methods() {
	ClassDB::bind_method({ "set_next_pass", "next_pass" }, &Material::set_next_pass);
	ClassDB::bind_method({ "get_next_pass" }, &Material::get_next_pass);
	ClassDB::bind_method({ "set_render_priority", "priority" }, &Material::set_render_priority);
	ClassDB::bind_method({ "get_render_priority" }, &Material::get_render_priority);

	BIND_PROPERTY(PropertyInfo(Variant::INT, "render_priority", PROPERTY_HINT_RANGE,
						  itos(RENDER_PRIORITY_MIN) + "," + itos(RENDER_PRIORITY_MAX) + ",1", PROPERTY_USAGE_MARKED),
			"set_render_priority", "get_render_priority");
	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "next_pass", PROPERTY_HINT_RESOURCE_TYPE, "Material", PROPERTY_USAGE_MARKED),
			"set_next_pass", "get_next_pass");

	BIND_CONSTANT(RENDER_PRIORITY_MAX);
	BIND_CONSTANT(RENDER_PRIORITY_MIN);
}
