// What the parser thinks of code that is right but suspicious.
#pragma once

#include "core/containers/vector.h"
#include "core/text/ustring.h"

struct ZBScriptWarning {
	// The lower-case names are project settings and stand in comments that silence a warning.
	enum Code : int {
		UNASSIGNED_VARIABLE,
		UNASSIGNED_VARIABLE_OP_ASSIGN,
		UNUSED_VARIABLE,
		SHADOWED_VARIABLE,
		UNUSED_CLASS_VARIABLE,
		UNUSED_ARGUMENT,
		UNREACHABLE_CODE,
		STANDALONE_EXPRESSION,
		VOID_ASSIGNMENT,
		NARROWING_CONVERSION,
		FUNCTION_MAY_YIELD,
		VARIABLE_CONFLICTS_FUNCTION,
		FUNCTION_CONFLICTS_VARIABLE,
		FUNCTION_CONFLICTS_CONSTANT,
		INCOMPATIBLE_TERNARY,
		UNUSED_SIGNAL,
		RETURN_VALUE_DISCARDED,
		PROPERTY_USED_AS_FUNCTION,
		CONSTANT_USED_AS_FUNCTION,
		FUNCTION_USED_AS_PROPERTY,
		INTEGER_DIVISION,
		UNSAFE_PROPERTY_ACCESS,
		UNSAFE_METHOD_ACCESS,
		UNSAFE_CAST,
		UNSAFE_CALL_ARGUMENT,
		DEPRECATED_KEYWORD,
		STANDALONE_TERNARY,
		WARNING_MAX,
	};

	Code code = WARNING_MAX;
	// The names that the message is built from.
	Vector<String> symbols;
	int line = -1;

	String get_name() const { return get_name_from_code(code); }
	String get_message() const;
	static String get_name_from_code(Code p_code);
};
