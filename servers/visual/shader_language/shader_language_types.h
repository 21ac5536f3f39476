// What the parser's phases know of each data type.
#pragma once

#include "servers/visual/shader_language/shader_language.h"

struct ShaderDataType {
	// As sources write it.
	const char *name;
	// What its components are; void for what has none.
	ShaderLanguage::DataType scalar = ShaderLanguage::TYPE_VOID;
	int component_count = 0;
};

constexpr ShaderDataType SHADER_DATA_TYPES[ShaderLanguage::TYPE_MAX] = {
	{ "void" },
	{ "bool", ShaderLanguage::TYPE_BOOL, 1 },
	{ "bvec2", ShaderLanguage::TYPE_BOOL, 2 },
	{ "bvec3", ShaderLanguage::TYPE_BOOL, 3 },
	{ "bvec4", ShaderLanguage::TYPE_BOOL, 4 },
	{ "int", ShaderLanguage::TYPE_INT, 1 },
	{ "ivec2", ShaderLanguage::TYPE_INT, 2 },
	{ "ivec3", ShaderLanguage::TYPE_INT, 3 },
	{ "ivec4", ShaderLanguage::TYPE_INT, 4 },
	{ "uint", ShaderLanguage::TYPE_UINT, 1 },
	{ "uvec2", ShaderLanguage::TYPE_UINT, 2 },
	{ "uvec3", ShaderLanguage::TYPE_UINT, 3 },
	{ "uvec4", ShaderLanguage::TYPE_UINT, 4 },
	{ "float", ShaderLanguage::TYPE_FLOAT, 1 },
	{ "vec2", ShaderLanguage::TYPE_FLOAT, 2 },
	{ "vec3", ShaderLanguage::TYPE_FLOAT, 3 },
	{ "vec4", ShaderLanguage::TYPE_FLOAT, 4 },
	{ "mat2", ShaderLanguage::TYPE_FLOAT, 4 },
	{ "mat3", ShaderLanguage::TYPE_FLOAT, 9 },
	{ "mat4", ShaderLanguage::TYPE_FLOAT, 16 },
	{ "sampler2D" },
	{ "isampler2D" },
	{ "usampler2D" },
	{ "sampler2DArray" },
	{ "isampler2DArray" },
	{ "usampler2DArray" },
	{ "sampler3D" },
	{ "isampler3D" },
	{ "usampler3D" },
	{ "samplerCube" },
	{ "samplerExternalOES" },
};

constexpr bool is_matrix_type(ShaderLanguage::DataType p_type) {
	return p_type >= ShaderLanguage::TYPE_MAT2 && p_type <= ShaderLanguage::TYPE_MAT4;
}

// 2 to 4 for vectors and matrices, which are indexed by column; 1 for scalars, 0 for the rest.
constexpr int get_index_count(ShaderLanguage::DataType p_type) {
	return is_matrix_type(p_type) ? p_type - ShaderLanguage::TYPE_MAT2 + 2 : SHADER_DATA_TYPES[p_type].component_count;
}

// The vector of this kind of scalar and size; 1 gives the scalar.
constexpr ShaderLanguage::DataType get_vector_type(ShaderLanguage::DataType p_scalar, int p_size) {
	return ShaderLanguage::DataType(p_scalar + p_size - 1);
}
