// What the shading language offers to each kind of shader: the functions that the renderer calls, the variables that they see, and the
// render modes. Filled once when the servers are registered, and only read from then on.
#pragma once

#include "servers/visual/shader_language/shader_language.h"
#include "servers/visual/visual_server.h"

class ShaderTypes {
	struct Type {
		Map<StringName, ShaderLanguage::FunctionInfo> functions;
		Vector<StringName> modes;
	};

	Map<VisualServer::ShaderMode, Type> shader_modes;
	Set<String> shader_types = { "spatial", "canvas_item", "particles" };

	static ShaderTypes *singleton;

public:
	static ShaderTypes *get_singleton() { return singleton; }

	const Map<StringName, ShaderLanguage::FunctionInfo> &get_functions(VisualServer::ShaderMode p_mode) {
		return shader_modes[p_mode].functions;
	}
	// In the order in which they are offered to people.
	const Vector<StringName> &get_modes(VisualServer::ShaderMode p_mode) { return shader_modes[p_mode].modes; }
	// What may stand behind `shader_type`.
	const Set<String> &get_types() const { return shader_types; }

	ShaderTypes();
	ShaderTypes(const ShaderTypes &) = delete;
	ShaderTypes &operator=(const ShaderTypes &) = delete;
	~ShaderTypes() { singleton = nullptr; }
};
