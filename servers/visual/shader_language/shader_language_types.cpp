/*
 * Gives texts for data types, operators and precisions, finds the shader type a source names
 * without parsing it, and turns constants into Variants. What concerns data types is looked up in
 * SHADER_DATA_TYPES by enum value, so it holds only while that table follows the enum.
 * get_shader_type() works on the raw text and needs no parser state.
 */
#include "servers/visual/shader_language/shader_language_types.h"

#include "core/math/basis.h"
#include "core/math/color.h"
#include "core/math/plane.h"
#include "core/math/transform.h"
#include "core/math/transform_2d.h"

// Indexed by Operator, so the order must follow the enum. '-', '++' and '--' stand twice because
// different operators share them.
static constexpr const char *OPERATOR_TEXTS[ShaderLanguage::OP_MAX] = { "==", "!=", "<", "<=", ">", ">=", "&&", "||", "!", "-", "+", "-",
	"*", "/", "%", "<<", ">>", "=", "+=", "-=", "*=", "/=", "%=", "<<=", ">>=", "&=", "|=", "^=", "&", "|", "^", "~", "++", "--", "?", ":",
	"++", "--", "()", "construct", "index" };

String ShaderLanguage::get_datatype_name(DataType p_type) { return p_type >= 0 && p_type < TYPE_MAX ? SHADER_DATA_TYPES[p_type].name : ""; }

String ShaderLanguage::get_operator_text(Operator p_op) {
	FAIL_INDEX_V(p_op, OP_MAX, String());
	return OPERATOR_TEXTS[p_op];
}

String ShaderLanguage::get_precision_name(DataPrecision p_precision) {
	switch (p_precision) {
		case PRECISION_LOWP: return "lowp";
		case PRECISION_MEDIUMP: return "mediump";
		case PRECISION_HIGHP: return "highp";
		default: return "";
	}
}

// Where the first word lies: behind blanks and comments, or at the start when a comment has no end.
static int skip_head(const CharType *p_code) {
	for (const CharType *at = p_code;; ++at) {
		if (at[0] == '/' && at[1] == '/') {
			while (*at != '\n') {
				if (*at++ == 0) {
					return 0;
				}
			}
		} else if (at[0] == '/' && at[1] == '*') {
			for (at += 2; at[0] != '*' || at[1] != '/'; ++at) {
				if (*at == 0) {
					return 0;
				}
			}
			// Steps onto the closing '/', which the outer loop then passes.
			++at;
		} else if (*at != '\t' && *at != '\n' && *at != '\r' && *at != ' ') {
			return int(at - p_code);
		}
	}
}

String ShaderLanguage::get_shader_type(const String &p_code) {
	const CharType *code = p_code.c_str();
	bool is_type = false;
	int word_begin = skip_head(code);
	// In 'shader_type spatial;' the blank at 11 ends the first word and the ';' at 19 ends
	// 'spatial', which is returned. Running up to length() lets the end of the text close a word
	// too.
	for (int i = word_begin; i <= p_code.length(); ++i) {
		const bool is_end = i == p_code.length() || code[i] == ';';
		if (!is_end && code[i] > ' ') {
			continue;
		}
		const String word = String::CharRange{ code + word_begin, i - word_begin };
		if (is_end || (is_type && !word.empty())) {
			return is_type ? word : String();
		}
		if (!word.empty()) {
			if (word != "shader_type") {
				return String();
			}
			is_type = true;
		}
		word_begin = i + 1;
	}
	return String();
}

Variant ShaderLanguage::constant_value_to_variant(
		const Vector<ConstantNode::Value> &p_value, DataType p_type, ShaderNode::Uniform::Hint p_hint) {
	if (p_value.empty() || p_type <= TYPE_VOID || p_type > TYPE_MAT4) {
		return Variant();
	}
	const ShaderDataType &type = SHADER_DATA_TYPES[p_type];
	// The loop below reads component_count values, so a shorter vector is refused.
	FAIL_IF_V(p_value.size() < type.component_count, Variant());

	float v[16] = {};
	for (int i = 0; i < type.component_count; ++i) {
		const ConstantNode::Value value = p_value[i];
		v[i] = type.scalar == TYPE_FLOAT ? value.real : type.scalar == TYPE_UINT ? float(value.uint) : float(value.sint);
	}
	switch (p_type) {
		case TYPE_BOOL: return p_value[0].boolean;
		case TYPE_BVEC2:
		case TYPE_BVEC3:
		case TYPE_BVEC4:
		case TYPE_INT: return p_value[0].sint;
		case TYPE_UINT: return p_value[0].uint;
		case TYPE_FLOAT: return v[0];
		case TYPE_IVEC2:
		case TYPE_UVEC2:
		case TYPE_VEC2: return Vector2(v[0], v[1]);
		case TYPE_IVEC3:
		case TYPE_UVEC3:
		case TYPE_VEC3: return Vector3(v[0], v[1], v[2]);
		case TYPE_VEC4:
			if (p_hint == ShaderNode::Uniform::HINT_COLOR) {
				return Color(v[0], v[1], v[2], v[3]);
			}
			[[fallthrough]];
		case TYPE_IVEC4:
		case TYPE_UVEC4: return Plane(v[0], v[1], v[2], v[3]);
		// The middle two change places: 1, 2, 3, 4 becomes Transform2D(1, 3, 2, 4, 0, 0).
		case TYPE_MAT2: return Transform2D(v[0], v[2], v[1], v[3], 0, 0);
		case TYPE_MAT3: return Basis(v[0], v[1], v[2], v[3], v[4], v[5], v[6], v[7], v[8]);
		// Just mat4 gets here, given the range check at the top. v[12] to v[15] have no place in a
		// Transform and are dropped.
		default: return Transform(Basis(v[0], v[1], v[2], v[4], v[5], v[6], v[8], v[9], v[10]), Vector3(v[3], v[7], v[11]));
	}
}
