// What a GLSL file says of its program. The build makes one of every file in the renderers' folders `shaders`.
#pragma once

#include <span>
#include <string_view>

struct ShaderProgram {
	struct Binding {
		const char *name;
		int index;
	};

	// The class of the program.
	const char *name;
	// A variant of the program defines some of these; at most 32.
	std::span<const char *const> conditionals;
	std::span<const char *const> uniforms;
	// Locations that the text doesn't fix itself.
	std::span<const Binding> attributes;
	// Texture units; negative ones count down from the last, -1.
	std::span<const Binding> samplers;
	std::span<const Binding> blocks;
	// What vertices write back, in order, and the conditional that it takes or -1.
	std::span<const Binding> feedback;
	// The texts of both stages name the places of a shader's code on lines of their own: MATERIAL_UNIFORMS, VERTEX_SHADER_GLOBALS,
	// VERTEX_SHADER_CODE, FRAGMENT_SHADER_GLOBALS, LIGHT_SHADER_CODE and FRAGMENT_SHADER_CODE, in this order. Code may return early: it
	// belongs into functions of its own, and what it reads and writes outside of them.
	std::string_view vertex;
	std::string_view fragment;
};
