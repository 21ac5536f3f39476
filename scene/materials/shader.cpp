/*
 * Passes shader code, default textures and defines on to the rendering server and turns the
 * uniforms it reports into properties for materials. Code goes through `_send_code`, which also
 * works out the mode and drops the map of property names. That map is made again when the
 * parameters are listed or a property is looked up. Readers call `_update_shader` first, so that a
 * subclass that generates its code can send it before the server is asked.
 */
#include "scene/materials/shader.h"

#include "core/object/class_db.h"
#include "scene/textures/texture.h"
#include "servers/visual/shader_language/shader_language.h"

// The class registry makes shaders, too, to look at their defaults, and may do so without servers.
Shader::Shader() {
	if (VisualServer *server = VisualServer::get_singleton()) {
		shader_rid = server->shader_create();
	}
}

Shader::~Shader() {
	// The server may be gone already, or may not have been there when the shader was made.
	if (VisualServer *server = VisualServer::get_singleton(); server && shader_rid.is_valid()) {
		server->free(shader_rid);
	}
}

RID Shader::get_rid() const {
	_update_shader();
	return shader_rid;
}

void Shader::_send_code(const String &p_code) {
	const String type = ShaderLanguage::get_shader_type(p_code);
	// Any other type, including one that isn't recognized, counts as spatial.
	mode = type == "canvas_item" ? MODE_CANVAS_ITEM : type == "particles" ? MODE_PARTICLES : MODE_SPATIAL;
	VisualServer::get_singleton()->shader_set_code(shader_rid, p_code);
	// Comes after the new code is sent: a list made before that would still show the old uniforms.
	param_names.expire();
}

void Shader::set_code(const String &p_code) {
	_send_code(p_code);
	emit_changed();
}

String Shader::get_code() const {
	_update_shader();
	return shader_rid.is_valid() ? VisualServer::get_singleton()->shader_get_code(shader_rid) : String();
}

// Builds the name map and, on the way, fills the lists that aren't null. A uniform `tint` is
// listed as "shader_param/tint" and mapped back to `tint`. Uniforms with a default texture stay
// out of the map.
std::shared_ptr<const Shader::ParamNames> Shader::_list_params(List<PropertyInfo> *r_params, List<PropertyInfo> *r_defaulted) const {
	const auto names = std::make_shared<ParamNames>();
	List<PropertyInfo> uniforms;
	VisualServer::get_singleton()->shader_get_param_list(shader_rid, &uniforms);
	for (PropertyInfo &uniform : uniforms) {
		// Taken before the prefix is added, as the default textures are stored under the bare
		// name.
		const StringName name = uniform.name;
		const bool is_defaulted = default_texture_params.has(name);
		uniform.name = "shader_param/" + uniform.name;
		if (!is_defaulted) {
			(*names)[uniform.name] = name;
		}
		if (List<PropertyInfo> *listed = is_defaulted ? r_defaulted : r_params) {
			// Materials are given a texture as a resource, not as a server handle.
			if (uniform.type == Variant::_RID) {
				uniform.type = Variant::OBJECT;
			}
			listed->push_back(uniform);
		}
	}
	return names;
}

void Shader::get_param_list(List<PropertyInfo> *r_params, List<PropertyInfo> *r_defaulted) const {
	_update_shader();
	// The lists are filled by the function itself, so a map that is already there would not do.
	param_names.renew([&] { return _list_params(r_params, r_defaulted); });
}

StringName Shader::map_param_property(const StringName &p_property) const {
	// Once there is a map, lookups skip the update.
	if (!param_names.is_made()) {
		_update_shader();
	}
	const auto names = param_names.get([this] { return _list_params(nullptr, nullptr); });
	const auto *param = names->find(p_property);
	return param ? param->value() : StringName();
}

bool Shader::has_param(const StringName &p_name) const {
	// Doesn't make a list; without an earlier one the answer is false.
	const auto names = param_names.get_last();
	return names && names->has("shader_param/" + String(p_name));
}

void Shader::set_default_texture_param(const StringName &p_param, const Ref<Texture> &p_texture) {
	_send_default_texture(p_param, p_texture);
	emit_changed();
}

void Shader::_send_default_texture(const StringName &p_param, const Ref<Resource> &p_texture) {
	// Null removes the default, here and, with an empty RID, on the server.
	if (p_texture.is_valid()) {
		default_texture_params[p_param] = p_texture;
	} else {
		default_texture_params.erase(p_param);
	}
	VisualServer::get_singleton()->shader_set_default_texture_param(
			shader_rid, p_param, p_texture.is_valid() ? p_texture->get_rid() : RID());
}

Ref<Texture> Shader::get_default_texture_param(const StringName &p_param) const {
	const auto *texture = default_texture_params.find(p_param);
	return texture ? Ref<Texture>(texture->value()) : Ref<Texture>();
}

void Shader::set_custom_defines(const String &p_custom_defines) {
	if (custom_defines == p_custom_defines) {
		return;
	}
	VisualServer *server = VisualServer::get_singleton();
	// The server is told the old text to remove, so this has to come before the member is
	// overwritten.
	if (!custom_defines.empty()) {
		server->shader_remove_custom_define(shader_rid, custom_defines);
	}
	custom_defines = p_custom_defines;
	server->shader_add_custom_define(shader_rid, custom_defines);
}

void Shader::_bind_methods() {
	ClassDB::bind_method({ "get_mode" }, &Shader::get_mode);
	ClassDB::bind_method({ "set_code", "code" }, &Shader::set_code);
	ClassDB::bind_method({ "get_code" }, &Shader::get_code);
	ClassDB::bind_method({ "set_default_texture_param", "param", "texture" }, &Shader::set_default_texture_param);
	ClassDB::bind_method({ "get_default_texture_param", "param" }, &Shader::get_default_texture_param);
	ClassDB::bind_method({ "set_custom_defines", "custom_defines" }, &Shader::set_custom_defines);
	ClassDB::bind_method({ "get_custom_defines" }, &Shader::get_custom_defines);
	ClassDB::bind_method({ "has_param", "name" }, &Shader::has_param);

	BIND_PROPERTY(PropertyInfo(Variant::STRING, "code", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_NOEDITOR), "set_code", "get_code");
	BIND_PROPERTY(PropertyInfo(Variant::STRING, "custom_defines", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_NOEDITOR), "set_custom_defines",
			"get_custom_defines");

	BIND_ENUM_CONSTANT(MODE_SPATIAL);
	BIND_ENUM_CONSTANT(MODE_CANVAS_ITEM);
	BIND_ENUM_CONSTANT(MODE_PARTICLES);
}
