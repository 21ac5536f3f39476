/*
 * A material whose parameters are the uniforms of its shader. The values live on the rendering
 * server, not here: `_set` and `_get` translate a property name into a uniform and pass the value
 * through. The property list joins what the shader declares with what the server says this
 * material has set itself, and only the latter is stored.
 */
#include "scene/materials/shader_material.h"

#include "core/object/class_db.h"
#include "core/resources/resource_loader.h"

VisualServer::ShaderMode ShaderMaterial::get_shading_mode() const {
	// The cast needs both enums to agree. This compares only their sizes; the order has to be kept
	// the same by hand.
	static_assert(int(Shader::MODE_MAX) == int(VisualServer::SHADER_MAX));
	return shader.is_valid() ? VisualServer::ShaderMode(shader->get_mode()) : VisualServer::SHADER_SPATIAL;
}

void ShaderMaterial::set_shader(const Ref<Shader> &p_shader) {
	shader = p_shader;
	VisualServer::get_singleton()->material_set_shader(get_rid(), shader.is_valid() ? shader->get_rid() : RID());
	emit_changed();
}

void ShaderMaterial::set_shader_param(const StringName &p_param, const Variant &p_value) {
	VisualServer::get_singleton()->material_set_param(get_rid(), p_param, p_value);
}

Variant ShaderMaterial::get_shader_param(const StringName &p_param) const {
	return VisualServer::get_singleton()->material_get_param(get_rid(), p_param);
}

// Needs a shader; callers check that first. The shader's map comes first, then the bare prefixes:
// "param/tint" gives `tint`. The second way also reaches uniforms with a default texture, which
// the map leaves out.
StringName ShaderMaterial::_get_uniform(const StringName &p_property) const {
	if (const StringName uniform = shader->map_param_property(p_property)) {
		return uniform;
	}
	const String name = p_property;
	for (const char *prefix : { "param/", "shader_param/" }) {
		if (name.begins_with(prefix)) {
			return name.substr(int(strlen(prefix)));
		}
	}
	return StringName();
}

bool ShaderMaterial::_set(const StringName &p_name, const Variant &p_value) {
	const StringName uniform = shader.is_valid() ? _get_uniform(p_name) : StringName();
	if (!uniform) {
		return false;
	}
	set_shader_param(uniform, p_value);
	return true;
}

bool ShaderMaterial::_get(const StringName &p_name, Variant &r_value) const {
	const StringName uniform = shader.is_valid() ? _get_uniform(p_name) : StringName();
	if (!uniform) {
		return false;
	}
	r_value = get_shader_param(uniform);
	return true;
}

void ShaderMaterial::_get_property_list(List<PropertyInfo> *p_list) const {
	if (shader.is_null()) {
		return;
	}
	List<PropertyInfo> params;
	List<PropertyInfo> defaulted;
	shader->get_param_list(&params, &defaulted);
	// One question for all of them: threads wait for each answer.
	const Vector<StringName> own_params = VisualServer::get_singleton()->material_get_own_params(get_rid());
	// Compares bare uniform names, as the listed properties carry the prefix.
	const auto has_own = [&](const PropertyInfo &p_param) { return own_params.has(_get_uniform(p_param.name)); };
	for (PropertyInfo &property : params) {
		// What the shader gives is not kept with the material: read from there, a colour would be drawn otherwise.
		if (!has_own(property)) {
			property.usage &= ~PROPERTY_USAGE_STORAGE;
		}
		p_list->push_back(property);
	}
	for (const PropertyInfo &property : defaulted) {
		// A uniform with a default texture shows up only where this material overrides it.
		if (has_own(property)) {
			p_list->push_back(property);
		}
	}
}

void ShaderMaterial::reload_from_path() {
	// A file that can't be read takes nothing away.
	if (!get_path().is_resource_file() || ResourceLoader::load(get_path(), get_class(), true).is_null()) {
		return;
	}
	List<PropertyInfo> params;
	_get_property_list(&params);
	for (const PropertyInfo &param : params) {
		// Only a material's own values are stored, so the file says nothing of those it no longer
		// has. They are set to null before loading, or they would outlive it.
		_set(param.name, Variant());
	}
	Material::reload_from_path();
}

bool ShaderMaterial::property_can_revert(const String &p_name) const {
	const Variant default_value = property_get_revert(p_name);
	Variant value;
	// Without a default there is nothing to go back to. `_get` also fails when the property leads
	// to no uniform.
	return default_value.get_type() != Variant::NIL && _get(p_name, value) && default_value != value;
}

Variant ShaderMaterial::property_get_revert(const String &p_name) const {
	// Uses the shader's map alone, without the prefixes, so uniforms with a default texture have
	// no value to revert to.
	const StringName uniform = shader.is_valid() ? shader->map_param_property(p_name) : StringName();
	return uniform ? VisualServer::get_singleton()->material_get_param_default(get_rid(), uniform) : Variant();
}

void ShaderMaterial::_bind_methods() {
	ClassDB::bind_method({ "set_shader", "shader" }, &ShaderMaterial::set_shader);
	ClassDB::bind_method({ "get_shader" }, &ShaderMaterial::get_shader);
	ClassDB::bind_method({ "set_shader_param", "param", "value" }, &ShaderMaterial::set_shader_param);
	ClassDB::bind_method({ "get_shader_param", "param" }, &ShaderMaterial::get_shader_param);
	ClassDB::bind_method({ "_shader_changed" }, &ShaderMaterial::_shader_changed);
	ClassDB::bind_method({ "property_can_revert", "name" }, &ShaderMaterial::property_can_revert);
	ClassDB::bind_method({ "property_get_revert", "name" }, &ShaderMaterial::property_get_revert);

	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "shader", PROPERTY_HINT_RESOURCE_TYPE, "Shader"), "set_shader", "get_shader");
}
