// The functions and constructors that every shader can call. Their order decides which one a call gets whose constants fit several.
#pragma once

#include "servers/visual/shader_language/shader_language_types.h"

#include <array>

// Builds one flat table of call signatures at compile time from a few compact lists. The
// constructor of TABLE first spells out the type constructors from VECTOR_PARTS, MATRIX_PARTS and
// MATRIX_CONVERSIONS, then unfolds each row of FAMILIES into one signature per size it stands for,
// and last adds the length() of arrays. The order of the finished rows follows directly from the
// order of those lists and loops, so moving an entry can change what a call resolves to. Two
// expected totals are compared with the result, and a mismatch stops the build. builtin_signatures
// then hands out the rows, closed by one with a null name.
struct BuiltinSignature {
	// Null ends the table.
	const char *name = nullptr;
	ShaderLanguage::DataType return_type = ShaderLanguage::TYPE_VOID;
	// Void ends them.
	ShaderLanguage::DataType argument_types[5] = {};
	// Global in all rows but the last, the length() of arrays, which shares its name with the
	// length of vectors.
	ShaderLanguage::CallScope scope = ShaderLanguage::CALL_SCOPE_GLOBAL;
	// Kept per signature and not per name: min has it on its unsigned rows alone.
	bool gles3_only = false;
};

// An argument, counted from 0, that the function writes.
struct BuiltinOutArgument {
	const char *name;
	// An entry holds for the whole name, so all sizes of a function must write the same argument.
	int argument;
};

// The signature of modf lists both arguments as plain GEN_F, so this entry alone tells that the
// second one is written. No null entry closes the list; its own size bounds a walk.
constexpr BuiltinOutArgument builtin_out_arguments[] = {
	{ "modf", 1 },
};

namespace builtin_table {

using enum ShaderLanguage::DataType;

// Places in a signature that take several types in turn, all of them together: a scalar and its vectors, the vectors alone, or the
// matrices. What they start from is added.
constexpr int SCALAR_AND_VECTORS = 100;
// Both markers are multiples of 100 because get_type() takes the starting type back out with %
// 100, so the types must stay below 100. This marker has to be the larger one, as get_turns()
// tests for it first.
constexpr int THREE_SIZES = 200;
// Turn 0 gives float and turns 1 to 3 give vec2, vec3 and vec4. That works because DataType lists
// a scalar and its vectors one after the other.
constexpr int GEN_F = SCALAR_AND_VECTORS + TYPE_FLOAT;
constexpr int GEN_I = SCALAR_AND_VECTORS + TYPE_INT;
constexpr int GEN_U = SCALAR_AND_VECTORS + TYPE_UINT;
constexpr int GEN_B = SCALAR_AND_VECTORS + TYPE_BOOL;
// Starts at the vector of two, so three turns end at vec4. A function that takes the scalar as
// well needs a separate row for it, as mod and min have.
constexpr int VEC_F = THREE_SIZES + TYPE_VEC2;
constexpr int VEC_I = THREE_SIZES + TYPE_IVEC2;
constexpr int VEC_U = THREE_SIZES + TYPE_UVEC2;
constexpr int VEC_B = THREE_SIZES + TYPE_BVEC2;
// Counts through mat2, mat3 and mat4. Beside VEC_F the sizes go together: the second turn of
// outerProduct makes a mat3 from two vec3.
constexpr int MAT = THREE_SIZES + TYPE_MAT2;

// Bits, so that a row can carry both, as the last unsigned row of min does.
enum Flags {
	GLES3 = 1,
	// Takes turns with the row above, size by size.
	WITH_ABOVE = 2,
};

// A row of FAMILIES before it is unfolded. The types are plain int because a marker plus a type is
// no value of DataType.
struct Family {
	const char *name;
	int return_type;
	// Places left out are 0, which is void. get_type() passes it through unchanged on every turn,
	// so it ends the argument list of the finished signature.
	int argument_types[4];
	int flags = 0;
};

// Each row yields one, three or four signatures, and SIGNATURE_COUNT has to follow any change: a
// new GEN_F row adds 4, a VEC_F or MAT row 3, a row of plain types 1. With GLES3 set,
// GLES3_SIGNATURE_COUNT grows by the same number. A row flagged WITH_ABOVE must stand directly
// below its partner and have as many turns, since the first row of such a group sets the turns for
// all of it.
constexpr Family FAMILIES[] = {
	{ "radians", GEN_F, { GEN_F } },
	{ "degrees", GEN_F, { GEN_F } },
	{ "sin", GEN_F, { GEN_F } },
	{ "cos", GEN_F, { GEN_F } },
	{ "tan", GEN_F, { GEN_F } },
	{ "asin", GEN_F, { GEN_F } },
	{ "acos", GEN_F, { GEN_F } },
	{ "atan", GEN_F, { GEN_F } },
	{ "atan", GEN_F, { GEN_F, GEN_F } },
	{ "sinh", GEN_F, { GEN_F } },
	{ "cosh", GEN_F, { GEN_F } },
	{ "tanh", GEN_F, { GEN_F } },
	{ "asinh", GEN_F, { GEN_F } },
	{ "acosh", GEN_F, { GEN_F } },
	{ "atanh", GEN_F, { GEN_F } },
	{ "pow", GEN_F, { GEN_F, GEN_F } },
	{ "exp", GEN_F, { GEN_F } },
	{ "log", GEN_F, { GEN_F } },
	{ "exp2", GEN_F, { GEN_F } },
	{ "log2", GEN_F, { GEN_F } },
	{ "sqrt", GEN_F, { GEN_F } },
	{ "inversesqrt", GEN_F, { GEN_F } },
	{ "abs", GEN_F, { GEN_F } },
	{ "abs", GEN_I, { GEN_I } },
	{ "sign", GEN_F, { GEN_F } },
	{ "sign", GEN_I, { GEN_I } },
	{ "floor", GEN_F, { GEN_F } },
	{ "trunc", GEN_F, { GEN_F } },
	{ "round", GEN_F, { GEN_F } },
	{ "roundEven", GEN_F, { GEN_F } },
	{ "ceil", GEN_F, { GEN_F } },
	{ "fract", GEN_F, { GEN_F } },
	{ "mod", TYPE_FLOAT, { TYPE_FLOAT, TYPE_FLOAT } },
	{ "mod", VEC_F, { VEC_F, VEC_F } },
	{ "mod", VEC_F, { VEC_F, TYPE_FLOAT }, WITH_ABOVE },
	{ "modf", GEN_F, { GEN_F, GEN_F }, GLES3 },
	{ "min", TYPE_FLOAT, { TYPE_FLOAT, TYPE_FLOAT } },
	{ "min", VEC_F, { VEC_F, VEC_F } },
	{ "min", VEC_F, { VEC_F, TYPE_FLOAT }, WITH_ABOVE },
	{ "min", TYPE_INT, { TYPE_INT, TYPE_INT } },
	{ "min", VEC_I, { VEC_I, VEC_I } },
	{ "min", VEC_I, { VEC_I, TYPE_INT }, WITH_ABOVE },
	{ "min", TYPE_UINT, { TYPE_UINT, TYPE_UINT }, GLES3 },
	{ "min", VEC_U, { VEC_U, VEC_U }, GLES3 },
	{ "min", VEC_U, { VEC_U, TYPE_UINT }, GLES3 | WITH_ABOVE },
	{ "max", TYPE_FLOAT, { TYPE_FLOAT, TYPE_FLOAT } },
	{ "max", VEC_F, { VEC_F, VEC_F } },
	{ "max", VEC_F, { VEC_F, TYPE_FLOAT }, WITH_ABOVE },
	{ "max", TYPE_INT, { TYPE_INT, TYPE_INT } },
	{ "max", VEC_I, { VEC_I, VEC_I } },
	{ "max", VEC_I, { VEC_I, TYPE_INT }, WITH_ABOVE },
	{ "max", TYPE_UINT, { TYPE_UINT, TYPE_UINT }, GLES3 },
	{ "max", VEC_U, { VEC_U, VEC_U }, GLES3 },
	{ "max", VEC_U, { VEC_U, TYPE_UINT }, GLES3 | WITH_ABOVE },
	{ "clamp", GEN_F, { GEN_F, GEN_F, GEN_F } },
	{ "clamp", VEC_F, { VEC_F, TYPE_FLOAT, TYPE_FLOAT } },
	{ "clamp", GEN_I, { GEN_I, GEN_I, GEN_I } },
	{ "clamp", VEC_I, { VEC_I, TYPE_INT, TYPE_INT } },
	{ "clamp", GEN_U, { GEN_U, GEN_U, GEN_U }, GLES3 },
	{ "clamp", VEC_U, { VEC_U, TYPE_UINT, TYPE_UINT }, GLES3 },
	{ "mix", TYPE_FLOAT, { TYPE_FLOAT, TYPE_FLOAT, TYPE_FLOAT } },
	{ "mix", VEC_F, { VEC_F, VEC_F, TYPE_FLOAT } },
	{ "mix", VEC_F, { VEC_F, VEC_F, VEC_B }, WITH_ABOVE },
	{ "mix", VEC_F, { VEC_F, VEC_F, VEC_F }, WITH_ABOVE },
	{ "step", GEN_F, { GEN_F, GEN_F } },
	{ "step", VEC_F, { TYPE_FLOAT, VEC_F } },
	{ "smoothstep", GEN_F, { GEN_F, GEN_F, GEN_F } },
	{ "smoothstep", VEC_F, { TYPE_FLOAT, TYPE_FLOAT, VEC_F } },
	{ "isnan", GEN_B, { GEN_F } },
	{ "isinf", GEN_B, { GEN_F } },
	{ "floatBitsToInt", GEN_I, { GEN_F }, GLES3 },
	{ "floatBitsToUint", GEN_U, { GEN_F }, GLES3 },
	{ "intBitsToFloat", GEN_F, { GEN_I }, GLES3 },
	{ "uintBitsToFloat", GEN_F, { GEN_U }, GLES3 },
	{ "length", TYPE_FLOAT, { VEC_F } },
	{ "distance", TYPE_FLOAT, { VEC_F, VEC_F } },
	{ "dot", TYPE_FLOAT, { VEC_F, VEC_F } },
	{ "cross", TYPE_VEC3, { TYPE_VEC3, TYPE_VEC3 } },
	{ "normalize", VEC_F, { VEC_F } },
	{ "reflect", TYPE_VEC3, { TYPE_VEC3, TYPE_VEC3 } },
	{ "refract", TYPE_VEC3, { TYPE_VEC3, TYPE_VEC3, TYPE_FLOAT } },
	{ "faceforward", VEC_F, { VEC_F, VEC_F, VEC_F } },
	{ "matrixCompMult", MAT, { MAT, MAT } },
	{ "outerProduct", MAT, { VEC_F, VEC_F } },
	{ "transpose", MAT, { MAT } },
	{ "determinant", TYPE_FLOAT, { MAT } },
	{ "inverse", MAT, { MAT } },
	{ "lessThan", VEC_B, { VEC_F, VEC_F } },
	{ "lessThan", VEC_B, { VEC_I, VEC_I } },
	{ "lessThan", VEC_B, { VEC_U, VEC_U }, GLES3 },
	{ "greaterThan", VEC_B, { VEC_F, VEC_F } },
	{ "greaterThan", VEC_B, { VEC_I, VEC_I } },
	{ "greaterThan", VEC_B, { VEC_U, VEC_U }, GLES3 },
	{ "lessThanEqual", VEC_B, { VEC_F, VEC_F } },
	{ "lessThanEqual", VEC_B, { VEC_I, VEC_I } },
	{ "lessThanEqual", VEC_B, { VEC_U, VEC_U }, GLES3 },
	{ "greaterThanEqual", VEC_B, { VEC_F, VEC_F } },
	{ "greaterThanEqual", VEC_B, { VEC_I, VEC_I } },
	{ "greaterThanEqual", VEC_B, { VEC_U, VEC_U }, GLES3 },
	{ "equal", VEC_B, { VEC_F, VEC_F } },
	{ "equal", VEC_B, { VEC_I, VEC_I } },
	{ "equal", VEC_B, { VEC_U, VEC_U }, GLES3 },
	{ "equal", VEC_B, { VEC_B, VEC_B } },
	{ "notEqual", VEC_B, { VEC_F, VEC_F } },
	{ "notEqual", VEC_B, { VEC_I, VEC_I } },
	{ "notEqual", VEC_B, { VEC_U, VEC_U }, GLES3 },
	{ "notEqual", VEC_B, { VEC_B, VEC_B } },
	{ "any", TYPE_BOOL, { VEC_B } },
	{ "all", TYPE_BOOL, { VEC_B } },
	{ "not", VEC_B, { VEC_B } },
	{ "textureSize", TYPE_IVEC2, { TYPE_SAMPLER2D, TYPE_INT }, GLES3 },
	{ "textureSize", TYPE_IVEC2, { TYPE_ISAMPLER2D, TYPE_INT }, GLES3 },
	{ "textureSize", TYPE_IVEC2, { TYPE_USAMPLER2D, TYPE_INT }, GLES3 },
	{ "textureSize", TYPE_IVEC3, { TYPE_SAMPLER2DARRAY, TYPE_INT }, GLES3 },
	{ "textureSize", TYPE_IVEC3, { TYPE_ISAMPLER2DARRAY, TYPE_INT }, GLES3 },
	{ "textureSize", TYPE_IVEC3, { TYPE_USAMPLER2DARRAY, TYPE_INT }, GLES3 },
	{ "textureSize", TYPE_IVEC3, { TYPE_SAMPLER3D, TYPE_INT }, GLES3 },
	{ "textureSize", TYPE_IVEC3, { TYPE_ISAMPLER3D, TYPE_INT }, GLES3 },
	{ "textureSize", TYPE_IVEC3, { TYPE_USAMPLER3D, TYPE_INT }, GLES3 },
	{ "textureSize", TYPE_IVEC2, { TYPE_SAMPLERCUBE, TYPE_INT }, GLES3 },
	{ "texture", TYPE_VEC4, { TYPE_SAMPLER2D, TYPE_VEC2 } },
	{ "texture", TYPE_VEC4, { TYPE_SAMPLER2D, TYPE_VEC2, TYPE_FLOAT } },
	{ "texture", TYPE_UVEC4, { TYPE_USAMPLER2D, TYPE_VEC2 }, GLES3 },
	{ "texture", TYPE_UVEC4, { TYPE_USAMPLER2D, TYPE_VEC2, TYPE_FLOAT }, GLES3 },
	{ "texture", TYPE_IVEC4, { TYPE_ISAMPLER2D, TYPE_VEC2 }, GLES3 },
	{ "texture", TYPE_IVEC4, { TYPE_ISAMPLER2D, TYPE_VEC2, TYPE_FLOAT }, GLES3 },
	{ "texture", TYPE_VEC4, { TYPE_SAMPLER2DARRAY, TYPE_VEC3 }, GLES3 },
	{ "texture", TYPE_VEC4, { TYPE_SAMPLER2DARRAY, TYPE_VEC3, TYPE_FLOAT }, GLES3 },
	{ "texture", TYPE_UVEC4, { TYPE_USAMPLER2DARRAY, TYPE_VEC3 }, GLES3 },
	{ "texture", TYPE_UVEC4, { TYPE_USAMPLER2DARRAY, TYPE_VEC3, TYPE_FLOAT }, GLES3 },
	{ "texture", TYPE_IVEC4, { TYPE_ISAMPLER2DARRAY, TYPE_VEC3 }, GLES3 },
	{ "texture", TYPE_IVEC4, { TYPE_ISAMPLER2DARRAY, TYPE_VEC3, TYPE_FLOAT }, GLES3 },
	{ "texture", TYPE_VEC4, { TYPE_SAMPLER3D, TYPE_VEC3 }, GLES3 },
	{ "texture", TYPE_VEC4, { TYPE_SAMPLER3D, TYPE_VEC3, TYPE_FLOAT }, GLES3 },
	{ "texture", TYPE_UVEC4, { TYPE_USAMPLER3D, TYPE_VEC3 }, GLES3 },
	{ "texture", TYPE_UVEC4, { TYPE_USAMPLER3D, TYPE_VEC3, TYPE_FLOAT }, GLES3 },
	{ "texture", TYPE_IVEC4, { TYPE_ISAMPLER3D, TYPE_VEC3 }, GLES3 },
	{ "texture", TYPE_IVEC4, { TYPE_ISAMPLER3D, TYPE_VEC3, TYPE_FLOAT }, GLES3 },
	{ "texture", TYPE_VEC4, { TYPE_SAMPLERCUBE, TYPE_VEC3 } },
	{ "texture", TYPE_VEC4, { TYPE_SAMPLERCUBE, TYPE_VEC3, TYPE_FLOAT } },
	{ "texture", TYPE_VEC4, { TYPE_SAMPLEREXT, TYPE_VEC2 } },
	{ "texture", TYPE_VEC4, { TYPE_SAMPLEREXT, TYPE_VEC2, TYPE_FLOAT } },
	{ "textureProj", TYPE_VEC4, { TYPE_SAMPLER2D, TYPE_VEC3 }, GLES3 },
	{ "textureProj", TYPE_VEC4, { TYPE_SAMPLER2D, TYPE_VEC4 }, GLES3 },
	{ "textureProj", TYPE_VEC4, { TYPE_SAMPLER2D, TYPE_VEC3, TYPE_FLOAT }, GLES3 },
	{ "textureProj", TYPE_VEC4, { TYPE_SAMPLER2D, TYPE_VEC4, TYPE_FLOAT }, GLES3 },
	{ "textureProj", TYPE_IVEC4, { TYPE_ISAMPLER2D, TYPE_VEC3 }, GLES3 },
	{ "textureProj", TYPE_IVEC4, { TYPE_ISAMPLER2D, TYPE_VEC4 }, GLES3 },
	{ "textureProj", TYPE_IVEC4, { TYPE_ISAMPLER2D, TYPE_VEC3, TYPE_FLOAT }, GLES3 },
	{ "textureProj", TYPE_IVEC4, { TYPE_ISAMPLER2D, TYPE_VEC4, TYPE_FLOAT }, GLES3 },
	{ "textureProj", TYPE_UVEC4, { TYPE_USAMPLER2D, TYPE_VEC3 }, GLES3 },
	{ "textureProj", TYPE_UVEC4, { TYPE_USAMPLER2D, TYPE_VEC4 }, GLES3 },
	{ "textureProj", TYPE_UVEC4, { TYPE_USAMPLER2D, TYPE_VEC3, TYPE_FLOAT }, GLES3 },
	{ "textureProj", TYPE_UVEC4, { TYPE_USAMPLER2D, TYPE_VEC4, TYPE_FLOAT }, GLES3 },
	{ "textureProj", TYPE_VEC4, { TYPE_SAMPLER3D, TYPE_VEC4 }, GLES3 },
	{ "textureProj", TYPE_VEC4, { TYPE_SAMPLER3D, TYPE_VEC4, TYPE_FLOAT }, GLES3 },
	{ "textureProj", TYPE_IVEC4, { TYPE_ISAMPLER3D, TYPE_VEC4 }, GLES3 },
	{ "textureProj", TYPE_IVEC4, { TYPE_ISAMPLER3D, TYPE_VEC4, TYPE_FLOAT }, GLES3 },
	{ "textureProj", TYPE_UVEC4, { TYPE_USAMPLER3D, TYPE_VEC4 }, GLES3 },
	{ "textureProj", TYPE_UVEC4, { TYPE_USAMPLER3D, TYPE_VEC4, TYPE_FLOAT }, GLES3 },
	{ "textureProj", TYPE_VEC4, { TYPE_SAMPLEREXT, TYPE_VEC3 }, GLES3 },
	{ "textureProj", TYPE_VEC4, { TYPE_SAMPLEREXT, TYPE_VEC4 }, GLES3 },
	{ "textureProj", TYPE_VEC4, { TYPE_SAMPLEREXT, TYPE_VEC3, TYPE_FLOAT }, GLES3 },
	{ "textureProj", TYPE_VEC4, { TYPE_SAMPLEREXT, TYPE_VEC4, TYPE_FLOAT }, GLES3 },
	{ "textureLod", TYPE_VEC4, { TYPE_SAMPLER2D, TYPE_VEC2, TYPE_FLOAT } },
	{ "textureLod", TYPE_IVEC4, { TYPE_ISAMPLER2D, TYPE_VEC2, TYPE_FLOAT }, GLES3 },
	{ "textureLod", TYPE_UVEC4, { TYPE_USAMPLER2D, TYPE_VEC2, TYPE_FLOAT }, GLES3 },
	{ "textureLod", TYPE_VEC4, { TYPE_SAMPLER2DARRAY, TYPE_VEC3, TYPE_FLOAT }, GLES3 },
	{ "textureLod", TYPE_IVEC4, { TYPE_ISAMPLER2DARRAY, TYPE_VEC3, TYPE_FLOAT }, GLES3 },
	{ "textureLod", TYPE_UVEC4, { TYPE_USAMPLER2DARRAY, TYPE_VEC3, TYPE_FLOAT }, GLES3 },
	{ "textureLod", TYPE_VEC4, { TYPE_SAMPLER3D, TYPE_VEC3, TYPE_FLOAT }, GLES3 },
	{ "textureLod", TYPE_IVEC4, { TYPE_ISAMPLER3D, TYPE_VEC3, TYPE_FLOAT }, GLES3 },
	{ "textureLod", TYPE_UVEC4, { TYPE_USAMPLER3D, TYPE_VEC3, TYPE_FLOAT }, GLES3 },
	{ "textureLod", TYPE_VEC4, { TYPE_SAMPLERCUBE, TYPE_VEC3, TYPE_FLOAT } },
	{ "texelFetch", TYPE_VEC4, { TYPE_SAMPLER2D, TYPE_IVEC2, TYPE_INT }, GLES3 },
	{ "texelFetch", TYPE_IVEC4, { TYPE_ISAMPLER2D, TYPE_IVEC2, TYPE_INT }, GLES3 },
	{ "texelFetch", TYPE_UVEC4, { TYPE_USAMPLER2D, TYPE_IVEC2, TYPE_INT }, GLES3 },
	{ "texelFetch", TYPE_VEC4, { TYPE_SAMPLER2DARRAY, TYPE_IVEC3, TYPE_INT }, GLES3 },
	{ "texelFetch", TYPE_IVEC4, { TYPE_ISAMPLER2DARRAY, TYPE_IVEC3, TYPE_INT }, GLES3 },
	{ "texelFetch", TYPE_UVEC4, { TYPE_USAMPLER2DARRAY, TYPE_IVEC3, TYPE_INT }, GLES3 },
	{ "texelFetch", TYPE_VEC4, { TYPE_SAMPLER3D, TYPE_IVEC3, TYPE_INT }, GLES3 },
	{ "texelFetch", TYPE_IVEC4, { TYPE_ISAMPLER3D, TYPE_IVEC3, TYPE_INT }, GLES3 },
	{ "texelFetch", TYPE_UVEC4, { TYPE_USAMPLER3D, TYPE_IVEC3, TYPE_INT }, GLES3 },
	{ "textureProjLod", TYPE_VEC4, { TYPE_SAMPLER2D, TYPE_VEC3, TYPE_FLOAT }, GLES3 },
	{ "textureProjLod", TYPE_VEC4, { TYPE_SAMPLER2D, TYPE_VEC4, TYPE_FLOAT }, GLES3 },
	{ "textureProjLod", TYPE_IVEC4, { TYPE_ISAMPLER2D, TYPE_VEC3, TYPE_FLOAT }, GLES3 },
	{ "textureProjLod", TYPE_IVEC4, { TYPE_ISAMPLER2D, TYPE_VEC4, TYPE_FLOAT }, GLES3 },
	{ "textureProjLod", TYPE_UVEC4, { TYPE_USAMPLER2D, TYPE_VEC3, TYPE_FLOAT }, GLES3 },
	{ "textureProjLod", TYPE_UVEC4, { TYPE_USAMPLER2D, TYPE_VEC4, TYPE_FLOAT }, GLES3 },
	{ "textureProjLod", TYPE_VEC4, { TYPE_SAMPLER3D, TYPE_VEC4, TYPE_FLOAT }, GLES3 },
	{ "textureProjLod", TYPE_IVEC4, { TYPE_ISAMPLER3D, TYPE_VEC4, TYPE_FLOAT }, GLES3 },
	{ "textureProjLod", TYPE_UVEC4, { TYPE_USAMPLER3D, TYPE_VEC4, TYPE_FLOAT }, GLES3 },
	{ "textureGrad", TYPE_VEC4, { TYPE_SAMPLER2D, TYPE_VEC2, TYPE_VEC2, TYPE_VEC2 }, GLES3 },
	{ "textureGrad", TYPE_IVEC4, { TYPE_ISAMPLER2D, TYPE_VEC2, TYPE_VEC2, TYPE_VEC2 }, GLES3 },
	{ "textureGrad", TYPE_UVEC4, { TYPE_USAMPLER2D, TYPE_VEC2, TYPE_VEC2, TYPE_VEC2 }, GLES3 },
	{ "textureGrad", TYPE_VEC4, { TYPE_SAMPLER2DARRAY, TYPE_VEC3, TYPE_VEC2, TYPE_VEC2 }, GLES3 },
	{ "textureGrad", TYPE_IVEC4, { TYPE_ISAMPLER2DARRAY, TYPE_VEC3, TYPE_VEC2, TYPE_VEC2 }, GLES3 },
	{ "textureGrad", TYPE_UVEC4, { TYPE_USAMPLER2DARRAY, TYPE_VEC3, TYPE_VEC2, TYPE_VEC2 }, GLES3 },
	{ "textureGrad", TYPE_VEC4, { TYPE_SAMPLER3D, TYPE_VEC3, TYPE_VEC3, TYPE_VEC3 }, GLES3 },
	{ "textureGrad", TYPE_IVEC4, { TYPE_ISAMPLER3D, TYPE_VEC3, TYPE_VEC3, TYPE_VEC3 }, GLES3 },
	{ "textureGrad", TYPE_UVEC4, { TYPE_USAMPLER3D, TYPE_VEC3, TYPE_VEC3, TYPE_VEC3 }, GLES3 },
	{ "textureGrad", TYPE_VEC4, { TYPE_SAMPLERCUBE, TYPE_VEC3, TYPE_VEC3, TYPE_VEC3 }, GLES3 },
	{ "dFdx", GEN_F, { GEN_F }, GLES3 },
	{ "dFdy", GEN_F, { GEN_F }, GLES3 },
	{ "fwidth", GEN_F, { GEN_F }, GLES3 },
};

// Sizes of a vector and of the parts that it is made of.
constexpr int VECTOR_PARTS[][5] = {
	{ 1, 1 },
	{ 2, 1 },
	{ 2, 1, 1 },
	{ 3, 1 },
	{ 3, 1, 1, 1 },
	{ 3, 2, 1 },
	{ 3, 1, 2 },
	{ 4, 1 },
	{ 4, 1, 1, 1, 1 },
	{ 4, 1, 2, 1 },
	{ 4, 2, 1, 1 },
	{ 4, 1, 1, 2 },
	{ 4, 1, 3 },
	{ 4, 3, 1 },
	{ 4, 2, 2 },
};

// The type that is made comes first, then its arguments: either all columns or a single float.
// Short rows are filled up with void, while mat4 from four columns needs all five places.
constexpr ShaderLanguage::DataType MATRIX_PARTS[][5] = {
	{ TYPE_MAT2, TYPE_VEC2, TYPE_VEC2 },
	{ TYPE_MAT3, TYPE_VEC3, TYPE_VEC3, TYPE_VEC3 },
	{ TYPE_MAT4, TYPE_VEC4, TYPE_VEC4, TYPE_VEC4, TYPE_VEC4 },
	{ TYPE_MAT2, TYPE_FLOAT },
	{ TYPE_MAT3, TYPE_FLOAT },
	{ TYPE_MAT4, TYPE_FLOAT },
};

// Covers each size from each other size. A matrix from one of its own size is not among them,
// unlike vectors, which add_constructors() also pairs with themselves.
constexpr ShaderLanguage::DataType MATRIX_CONVERSIONS[][5] = {
	{ TYPE_MAT2, TYPE_MAT3 },
	{ TYPE_MAT2, TYPE_MAT4 },
	{ TYPE_MAT3, TYPE_MAT2 },
	{ TYPE_MAT3, TYPE_MAT4 },
	{ TYPE_MAT4, TYPE_MAT2 },
	{ TYPE_MAT4, TYPE_MAT3 },
};

// Made up of 60 constructors from VECTOR_PARTS (15 rows for 4 scalars), 6 from MATRIX_PARTS, 64
// conversions of scalars and vectors, 6 between matrices, 456 signatures from FAMILIES and 1 for
// the length of arrays.
constexpr int SIGNATURE_COUNT = 593;
// Made up of 15 unsigned constructors from VECTOR_PARTS, 27 conversions to or from unsigned, 155
// signatures from FAMILIES and the length of arrays.
constexpr int GLES3_SIGNATURE_COUNT = 198;

struct Table {
	// One row more than there are signatures. Nothing may be written to it, as its null name is
	// what ends the table.
	std::array<BuiltinSignature, SIGNATURE_COUNT + 1> rows{};
	// The next free row while the table is being filled, the number of signatures afterwards.
	int count = 0;

	// The first type is what it makes.
	constexpr void add_constructor(const ShaderLanguage::DataType (&p_types)[5], bool p_gles3_only) {
		BuiltinSignature &row = rows[count++];
		// A constructor goes by the name of the type it makes. _parse_constructor() takes the name
		// for its call from the same SHADER_DATA_TYPES, so the two agree.
		row.name = SHADER_DATA_TYPES[p_types[0]].name;
		row.return_type = p_types[0];
		// Copies four arguments, so the fifth place keeps its void and even mat4 from four columns
		// has an end mark.
		std::copy(p_types + 1, p_types + 5, row.argument_types);
		row.gles3_only = p_gles3_only;
	}

	// The order matters among constructors of the same type. For float, float(float) from
	// VECTOR_PARTS comes first, and the conversions from bool, int, uint and once more float
	// follow later. Such repeated signatures count towards SIGNATURE_COUNT like the rest.
	constexpr void add_constructors() {
		for (const ShaderLanguage::DataType scalar : { TYPE_BOOL, TYPE_FLOAT, TYPE_INT, TYPE_UINT }) {
			for (const auto &sizes : VECTOR_PARTS) {
				ShaderLanguage::DataType types[5] = {};
				// The size 1 stands for the scalar itself and 0 ends a short row. With float, { 4,
				// 2, 1, 1 } becomes a vec4 from vec2, float and float, and the last place stays
				// void.
				for (int i = 0; i < 5 && sizes[i] > 0; ++i) {
					types[i] = get_vector_type(scalar, sizes[i]);
				}
				add_constructor(types, scalar == TYPE_UINT);
			}
		}
		for (const auto &types : MATRIX_PARTS) {
			add_constructor(types, false);
		}
		// Conversions change the scalar but keep the size, so ivec3 takes a vec3 here and no vec4.
		// Four sizes, four targets and four sources make 64 rows.
		for (int size = 1; size <= 4; ++size) {
			for (const ShaderLanguage::DataType to : { TYPE_INT, TYPE_FLOAT, TYPE_UINT, TYPE_BOOL }) {
				for (const ShaderLanguage::DataType from : { TYPE_BOOL, TYPE_INT, TYPE_UINT, TYPE_FLOAT }) {
					// The one conversion of unsigned numbers that stays open; shaders rely on it.
					const bool is_exempt = size == 2 && to == TYPE_INT;
					// Unsigned on either side reserves the row for GLES3. The exemption is for
					// ivec2 from uvec2 only: int from uint and ivec3 from uvec3 stay reserved.
					add_constructor({ get_vector_type(to, size), get_vector_type(from, size) },
							to == TYPE_UINT || (from == TYPE_UINT && !is_exempt));
				}
			}
		}
		for (const auto &types : MATRIX_CONVERSIONS) {
			add_constructor(types, false);
		}
	}

	// Plain types ignore the turn. VEC_F on turn 2 is 200 plus vec2; % 100 leaves vec2, and two
	// steps further lies vec4.
	static constexpr ShaderLanguage::DataType get_type(int p_place, int p_turn) {
		return ShaderLanguage::DataType(p_place < SCALAR_AND_VECTORS ? p_place : p_place % 100 + p_turn);
	}

	// The highest place decides for the whole row, the return type included. determinant returns a
	// plain float, yet its MAT argument gives it three turns, while cross has plain types
	// throughout and gets one.
	static constexpr int get_turns(const Family &p_family) {
		int highest = p_family.return_type;
		for (const int type : p_family.argument_types) {
			highest = MAX(highest, type);
		}
		return highest >= THREE_SIZES ? 3 : highest >= SCALAR_AND_VECTORS ? 4 : 1;
	}

	// Puts all places of the row on the same turn, which keeps their sizes equal: the VEC_F row of
	// clamp on turn 1 is vec3 from vec3, float and float.
	constexpr void add(const Family &p_family, int p_turn) {
		BuiltinSignature &row = rows[count++];
		row.name = p_family.name;
		row.return_type = get_type(p_family.return_type, p_turn);
		for (int i = 0; i < 4; ++i) {
			row.argument_types[i] = get_type(p_family.argument_types[i], p_turn);
		}
		// Masked, since WITH_ABOVE affects the order alone and must not turn into a GLES3 mark.
		row.gles3_only = p_family.flags & GLES3;
	}

	constexpr Table() {
		add_constructors();
		const int family_count = std::size(FAMILIES);
		// Walks FAMILIES in groups, a group being a row and the WITH_ABOVE rows right below it.
		// The turn is the outer loop, so the two vector rows of mod give (vec2, vec2), (vec2,
		// float), (vec3, vec3), (vec3, float) and so on. As separate groups they would give all
		// three pairs of equal vectors before the first (vec2, float).
		for (int first = 0, end = 0; first < family_count; first = end) {
			end = first + 1;
			// The bound is tested first, so the last group doesn't read past the list.
			while (end < family_count && FAMILIES[end].flags & WITH_ABOVE) {
				++end;
			}
			for (int turn = 0; turn < get_turns(FAMILIES[first]); ++turn) {
				for (int i = first; i < end; ++i) {
					add(FAMILIES[i], turn);
				}
			}
		}
		// Has no arguments, as the array stands before the period and isn't passed. With this row
		// count reaches SIGNATURE_COUNT, and the row behind it stays empty.
		rows[count++] = { "length", TYPE_INT, {}, ShaderLanguage::CALL_SCOPE_ARRAY, true };
	}

	// Goes over the closing row too, whose flag is false and adds nothing.
	constexpr int count_gles3() const {
		int gles3_count = 0;
		for (const BuiltinSignature &row : rows) {
			gles3_count += row.gles3_only;
		}
		return gles3_count;
	}
};

constexpr Table TABLE;
// The second total catches what the first can't: a GLES3 flag that is set or lost leaves the
// number of rows as it was.
static_assert(TABLE.count == SIGNATURE_COUNT && TABLE.count_gles3() == GLES3_SIGNATURE_COUNT);

} // namespace builtin_table

// The array is one longer than the number of signatures, so a walk over all of it has to stop at
// the null name.
inline constexpr const auto &builtin_signatures = builtin_table::TABLE.rows;
