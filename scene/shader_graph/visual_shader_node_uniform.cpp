/*
 * Stores the name of a uniform in the node that declares it and in the node that refers to it, and
 * announces each change. The referring node turns the name straight into an assignment.
 */
#include "scene/shader_graph/visual_shader_node_uniform.h"

#include "core/object/class_db.h"
#include "core/object/object_guard.h"

void VisualShaderNodeUniform::set_uniform_name(const String &p_name) {
	uniform_name = p_name;
	// A listener of "name_changed" may free this node, so the guard is asked before the general
	// signal follows.
	const ObjectGuard guard(this);
	emit_signal("name_changed");
	if (guard) {
		emit_changed();
	}
}

void VisualShaderNodeUniform::_bind_methods() {
	ClassDB::bind_method({ "set_uniform_name", "name" }, &VisualShaderNodeUniform::set_uniform_name);
	ClassDB::bind_method({ "get_uniform_name" }, &VisualShaderNodeUniform::get_uniform_name);

	BIND_PROPERTY(PropertyInfo(Variant::STRING, "uniform_name"), "set_uniform_name", "get_uniform_name");
}

void VisualShaderNodeUniformRef::set_uniform_name(const String &p_name) {
	uniform_name = p_name;
	emit_changed();
}

String VisualShaderNodeUniformRef::generate_code(
		Shader::Mode, VisualShader::Type, int, const String *, const String *p_output_vars, bool) const {
	// The name is written as it stands, so it has to match a declared uniform exactly.
	return "\t" + p_output_vars[0] + " = " + uniform_name + ";\n";
}

void VisualShaderNodeUniformRef::_bind_methods() {
	ClassDB::bind_method({ "set_uniform_name", "name" }, &VisualShaderNodeUniformRef::set_uniform_name);
	ClassDB::bind_method({ "get_uniform_name" }, &VisualShaderNodeUniformRef::get_uniform_name);

	BIND_PROPERTY(PropertyInfo(Variant::STRING, "uniform_name", PROPERTY_HINT_ENUM), "set_uniform_name", "get_uniform_name");
}
