/*
 * Holds the name and message of each warning and builds the final text from them. A warning
 * carries just its code and symbols; the code picks a row of the table, and the symbols are put in
 * where the message has placeholders. The names also matter outside of messages: the tree builder
 * lowers their case to look up settings and to match ignore markers.
 */
#include "modules/zbscript/parser/zbscript_warning.h"

struct WarningText {
	const char *name;
	// How many symbols the message needs.
	int symbol_count;
	// "{0}" stands for the first symbol.
	const char *message;
};

// Rows are found by index, so their order has to be that of the codes, and a new code needs its
// row at the same position. A row left out would shift those after it and leave null pointers at
// the end. Renaming a row also changes the setting and the marker that belong to it.
static constexpr WarningText WARNINGS[ZBScriptWarning::WARNING_MAX] = {
	{ "UNASSIGNED_VARIABLE", 1, "The variable '{0}' was used but never assigned a value." },
	{ "UNASSIGNED_VARIABLE_OP_ASSIGN", 1, "Using assignment with operation but the variable '{0}' was not previously assigned a value." },
	{ "UNUSED_VARIABLE", 1,
			"The local variable '{0}' is declared but never used in the block. If this is intended, prefix it with an underscore: '_{0}'" },
	{ "SHADOWED_VARIABLE", 2, "The local variable '{0}' is shadowing an already-defined variable at line {1}." },
	{ "UNUSED_CLASS_VARIABLE", 1, "The class variable '{0}' is declared but never used in the script." },
	{ "UNUSED_ARGUMENT", 2,
			"The argument '{1}' is never used in the function '{0}'. If this is intended, prefix it with an underscore: '_{1}'" },
	{ "UNREACHABLE_CODE", 1, "Unreachable code (statement after return) in function '{0}()'." },
	{ "STANDALONE_EXPRESSION", 0, "Standalone expression (the line has no effect)." },
	{ "VOID_ASSIGNMENT", 1, "Assignment operation, but the function '{0}()' returns void." },
	{ "NARROWING_CONVERSION", 0, "Narrowing conversion (float is converted to int and loses precision)." },
	{ "FUNCTION_MAY_YIELD", 1,
			"Assigned variable is typed but the function '{0}()' may yield and return a ZBScriptFunctionState instead." },
	{ "VARIABLE_CONFLICTS_FUNCTION", 1, "Variable declaration of '{0}' conflicts with a function of the same name." },
	{ "FUNCTION_CONFLICTS_VARIABLE", 1, "Function declaration of '{0}()' conflicts with a variable of the same name." },
	{ "FUNCTION_CONFLICTS_CONSTANT", 1, "Function declaration of '{0}()' conflicts with a constant of the same name." },
	{ "INCOMPATIBLE_TERNARY", 0, "Values of the ternary conditional are not mutually compatible." },
	{ "UNUSED_SIGNAL", 1, "The signal '{0}' is declared but never emitted." },
	{ "RETURN_VALUE_DISCARDED", 1, "The function '{0}()' returns a value, but this value is never used." },
	{ "PROPERTY_USED_AS_FUNCTION", 2,
			"The method '{0}()' was not found in base '{1}' but there's a property with the same name. Did you mean to access it?" },
	{ "CONSTANT_USED_AS_FUNCTION", 2,
			"The method '{0}()' was not found in base '{1}' but there's a constant with the same name. Did you mean to access it?" },
	{ "FUNCTION_USED_AS_PROPERTY", 2,
			"The property '{0}' was not found in base '{1}' but there's a method with the same name. Did you mean to call it?" },
	{ "INTEGER_DIVISION", 0, "Integer division, decimal part will be discarded." },
	{ "UNSAFE_PROPERTY_ACCESS", 2, "The property '{0}' is not present on the inferred type '{1}' (but may be present on a subtype)." },
	{ "UNSAFE_METHOD_ACCESS", 2, "The method '{0}' is not present on the inferred type '{1}' (but may be present on a subtype)." },
	{ "UNSAFE_CAST", 1, "The value is cast to '{0}' but has an unknown type." },
	{ "UNSAFE_CALL_ARGUMENT", 4,
			"The argument '{0}' of the function '{1}' requires a the subtype '{2}' but the supertype '{3}' was provided" },
	{ "DEPRECATED_KEYWORD", 2,
			"The '{0}' keyword is deprecated and will be removed in a future release, please replace its uses by '{1}'." },
	{ "STANDALONE_TERNARY", 0, "Standalone ternary conditional operator: the return value is being discarded." },
};

String ZBScriptWarning::get_message() const {
	if (code < 0 || code >= WARNING_MAX) {
		const String name = get_name_from_code(code);
		FAIL_NOW_V(String(), "Invalid ZBScript warning code: " + name + ".");
	}
	const WarningText &text = WARNINGS[code];
	// Checks that there are enough symbols before the loop below indexes them with digits from the
	// message. Surplus symbols do no harm.
	switch (text.symbol_count) {
		case 0: break;
		case 1: FAIL_IF_V(symbols.size() < 1, String()); break;
		case 2: FAIL_IF_V(symbols.size() < 2, String()); break;
		// The table uses the counts 0, 1, 2 and 4, so what arrives here needs four.
		default: FAIL_IF_V(symbols.size() < 4, String());
	}

	String message;
	const char *piece = text.message;
	// Copies the text up to a brace, adds the symbol whose digit follows, and goes on 3 characters
	// later, behind "{0}". Placeholders may repeat or come in another order: UNUSED_ARGUMENT names
	// '{1}', then '{0}', then '{1}' again. Each must be one digit below the row's symbol count,
	// and a message can't hold any other opening brace. Braces inside a symbol stay as they are,
	// since only the message is searched.
	while (const char *placeholder = strchr(piece, '{')) {
		message += String::utf8(piece, int(placeholder - piece)) + symbols[placeholder[1] - '0'];
		piece = placeholder + 3;
	}
	// Adds what follows the last placeholder, or the whole message when it has none.
	return message + piece;
}

String ZBScriptWarning::get_name_from_code(Code p_code) {
	// A code outside the table gives an empty name.
	FAIL_IF_V(p_code < 0 || p_code >= WARNING_MAX, String());
	return WARNINGS[p_code].name;
}
