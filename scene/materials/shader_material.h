// A material with a shader of its own: each uniform of the shader is a property, named "shader_param/" and the uniform's name. Their
// values live in the rendering server alone.
#pragma once

#include "scene/materials/material.h"
#include "scene/materials/shader.h"

class ShaderMaterial : public Material {
	OBJECT_CLASS(ShaderMaterial, Material);

	Ref<Shader> shader;

	// The uniform behind a property, whether the shader has it or not; empty for other properties.
	StringName _get_uniform(const StringName &p_property) const;

protected:
	static void _bind_methods();
	bool _set(const StringName &p_name, const Variant &p_value);
	bool _get(const StringName &p_name, Variant &r_value) const;
	void _get_property_list(List<PropertyInfo> *p_list) const;

	bool _allows_next_pass() const override { return shader.is_valid() && shader->get_mode() == Shader::MODE_SPATIAL; }

public:
	VisualServer::ShaderMode get_shading_mode() const override;
	void reload_from_path() override;

	void set_shader(const Ref<Shader> &p_shader);
	Ref<Shader> get_shader() const { return shader; }
	void set_shader_param(const StringName &p_param, const Variant &p_value);
	Variant get_shader_param(const StringName &p_param) const;
	// Connected to by scenes of old; the server itself tells materials of a new code.
	void _shader_changed() {}

	// Whether the shader declares a value for it and it has another one.
	bool property_can_revert(const String &p_name) const;
	Variant property_get_revert(const String &p_name) const;
};
