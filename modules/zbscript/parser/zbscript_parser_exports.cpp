// `export(...)` describes the property that the next variable becomes.
//
// The description collects in `current_export`. Line breaks are free between all parts of a hint.
#include "core/object/class_db.h"
#include "modules/zbscript/parser/zbscript_parser.h"
#include "modules/zbscript/zbscript_native_class.h"

#include <atomic>

using Token = ZBScriptTokenizer::Token;

// Starts at `export` and, on success, stops at the keyword that continues the declaration without
// consuming it. The class loop reads that keyword next, so `current_export` has to stay filled
// beyond this call. Without parentheses nothing is written to it here.
bool ZBScriptParser::_parse_export(ClassNode *p_class) {
	tokenizer->advance();
	if (tokenizer->get_token() == Token::TK_PARENTHESIS_OPEN) {
		// Lives for the hint only, so line breaks count again when the keyword behind it is
		// checked.
		const OpenParenthesis open(this);
		_advance_in_hint();
		// A description that is only half filled must not reach a later variable. If a completion
		// request and not an error cut the hint short, the class goes on.
		if (!_parse_export_hint(p_class)) {
			current_export = PropertyInfo();
			return !error_set;
		}
	}
	switch (tokenizer->get_token()) {
		case Token::TK_PR_VAR:
		case Token::TK_PR_ONREADY:
		case Token::TK_PR_REMOTE:
		case Token::TK_PR_MASTER:
		case Token::TK_PR_SLAVE:
		case Token::TK_PR_PUPPET:
		case Token::TK_PR_SYNC:
		case Token::TK_PR_REMOTESYNC:
		case Token::TK_PR_MASTERSYNC:
		case Token::TK_PR_PUPPETSYNC: return true;
		default: break;
	}
	current_export = PropertyInfo();
	_set_error(
			"Expected \"var\", \"onready\", \"remote\", \"master\", \"puppet\", \"sync\", \"remotesync\", \"mastersync\", \"puppetsync\".");
	return false;
}

void ZBScriptParser::_advance_in_hint() {
	tokenizer->advance();
	_skip_newlines();
}

bool ZBScriptParser::_is_at_hint_word(const char *p_word) const {
	return tokenizer->get_token() == Token::TK_IDENTIFIER && tokenizer->get_token_identifier() == p_word;
}

bool ZBScriptParser::_is_at_text() const {
	return tokenizer->get_token() == Token::TK_CONSTANT && tokenizer->get_token_constant().get_type() == Variant::STRING;
}

// The functions for hints leave the closing parenthesis to this one. They return false on an error.
bool ZBScriptParser::_parse_export_hint(ClassNode *p_class) {
	// "Array, " in front says what the arrays hold.
	bool is_array = false;
	String array_prefix;
	// `Array` with a comma behind it wraps whatever follows; without one it is the element type
	// itself. The first wrapper is the type of the property and adds nothing to the prefix, and
	// each further one adds its number.
	while (tokenizer->get_token() == Token::TK_BUILT_IN_TYPE && tokenizer->get_token_type() == Variant::ARRAY &&
			tokenizer->get_token(1) == Token::TK_COMMA) {
		if (is_array) {
			array_prefix += itos(Variant::ARRAY) + ":";
		}
		is_array = true;
		tokenizer->advance(2);
	}

	const bool is_type = tokenizer->get_token() == Token::TK_BUILT_IN_TYPE;
	if (!(is_type ? _parse_type_export(p_class) : _parse_constant_export(p_class))) {
		return false;
	}
	if (!_expect(Token::TK_PARENTHESIS_CLOSE, "Expected \")\" or \",\" after the export hint.")) {
		return false;
	}
	PropertyInfo &info = current_export;
	// The description of the element has to be complete by now, because it is folded into the hint
	// string and then overwritten. `export(Array, int, 1, 10)` turns `1,10` into `INT/RANGE:1,10`,
	// and `export(Array, Array, int)` gives `ARRAY:INT:`, with the numbers of the enumerators in
	// place of these words.
	if (is_array) {
		array_prefix += itos(info.type);
		if (info.hint != PROPERTY_HINT_NONE) {
			array_prefix += "/" + itos(info.hint);
		}
		info.hint_string = array_prefix + ":" + info.hint_string;
		info.hint = PROPERTY_HINT_ARRAY_ELEMENT_TYPE;
		info.type = Variant::ARRAY;
	}
	return true;
}

// Stores the type first and then lets a reader for that type add the hint, if a comma announces
// one.
bool ZBScriptParser::_parse_type_export(ClassNode *p_class) {
	PropertyInfo &info = current_export;
	const Variant::Type type = tokenizer->get_token_type();
	// Classes of resources aren't built-in types; they are read by `_parse_constant_export`.
	if (type == Variant::OBJECT) {
		_set_error("Can't export raw object type.");
		return false;
	}
	info.type = type;
	info.usage |= PROPERTY_USAGE_SCRIPT_VARIABLE;
	_advance_in_hint();
	// `export(int)` ends here. The closing parenthesis is left for `_parse_export_hint`, which
	// reports anything else.
	if (tokenizer->get_token() != Token::TK_COMMA) {
		return true;
	}
	_advance_in_hint();
	switch (type) {
		case Variant::INT: return _parse_int_hint();
		case Variant::REAL: return _parse_number_hint();
		case Variant::STRING: return _parse_string_hint(p_class);
		case Variant::COLOR:
			if (!_is_at_hint_word("RGB") && !_is_at_hint_word("RGBA")) {
				_set_error("Color type hint expects RGB or RGBA as hints.");
				return false;
			}
			// `RGBA` amounts to having no hint, while `RGB` leaves out the alpha channel.
			info.hint = _is_at_hint_word("RGB") ? PROPERTY_HINT_COLOR_NO_ALPHA : PROPERTY_HINT_NONE;
			_advance_in_hint();
			return true;
		default: _set_error("Type \"" + Variant::get_type_name(type) + "\" can't take hints."); return false;
	}
}

// For hints that nothing may follow.
bool ZBScriptParser::_require_hint_end(const char *p_error) {
	if (tokenizer->get_token() != Token::TK_PARENTHESIS_CLOSE) {
		_set_error(p_error);
		return false;
	}
	return true;
}

// One or more texts, joined by commas.
bool ZBScriptParser::_parse_hint_texts(PropertyHint p_hint, const char *p_text_error, const char *p_end_error) {
	current_export.hint = p_hint;
	// The first separator is empty, so `"Low", "High"` gives `Low,High`. After a comma another
	// text has to follow, so a comma at the end is an error.
	for (const char *separator = "";; separator = ",") {
		if (!_is_at_text()) {
			_set_error(p_text_error);
			return false;
		}
		current_export.hint_string += separator + String(tokenizer->get_token_constant()).xml_escape();
		_advance_in_hint();
		if (tokenizer->get_token() == Token::TK_PARENTHESIS_CLOSE) {
			return true;
		}
		if (!_expect(Token::TK_COMMA, p_end_error)) {
			return false;
		}
		_skip_newlines();
	}
}

bool ZBScriptParser::_parse_enumeration_hint() {
	return _parse_hint_texts(
			PROPERTY_HINT_ENUM, "Expected a string constant in the enumeration hint.", "Expected \")\" or \",\" in the enumeration hint.");
}

bool ZBScriptParser::_parse_int_hint() {
	struct Layers {
		const char *word;
		PropertyHint hint;
		const char *error;
	};
	static constexpr Layers LAYERS[] = {
		{ "LAYERS_2D_RENDER", PROPERTY_HINT_LAYERS_2D_RENDER, "Expected \")\" in the layers 2D render hint." },
		{ "LAYERS_2D_PHYSICS", PROPERTY_HINT_LAYERS_2D_PHYSICS, "Expected \")\" in the layers 2D physics hint." },
		{ "LAYERS_3D_RENDER", PROPERTY_HINT_LAYERS_3D_RENDER, "Expected \")\" in the layers 3D render hint." },
		{ "LAYERS_3D_PHYSICS", PROPERTY_HINT_LAYERS_3D_PHYSICS, "Expected \")\" in the layers 3D physics hint." },
	};

	// A text right after the type makes the integer a choice from named entries.
	if (_is_at_text()) {
		return _parse_enumeration_hint();
	}
	if (_is_at_hint_word("FLAGS")) {
		_advance_in_hint();
		if (tokenizer->get_token() == Token::TK_PARENTHESIS_CLOSE) {
			// `exchange` sets the flag and gives its old value in one step, so the warning is
			// printed once per run even when several threads parse scripts.
			static std::atomic<bool> is_reported = false;
			if (!is_reported.exchange(true)) {
				err_print_error("ZBScriptParser::_parse_class", __FILE__, __LINE__,
						"This method has been deprecated and will be removed in the future.",
						"Exporting bit flags hint requires string constants.", ERROR_TYPE_WARNING);
			}
			// `FLAGS` alone is still accepted, and the property stays an integer without a hint.
			return true;
		}
		if (!_expect(Token::TK_COMMA, "Expected \",\" in the bit flags hint.")) {
			return false;
		}
		_skip_newlines();
		return _parse_hint_texts(PROPERTY_HINT_FLAGS, "Expected a string constant in the named bit flags hint.",
				"Expected \")\" or \",\" in the named bit flags hint.");
	}
	for (const Layers &layers : LAYERS) {
		if (_is_at_hint_word(layers.word)) {
			current_export.hint = layers.hint;
			_advance_in_hint();
			return _require_hint_end(layers.error);
		}
	}
	// What remains must be a number, `EXP` or `EASE`. An unknown word fails there with the message
	// about a missing range.
	return _parse_number_hint();
}

// A number with an optional minus, and the line breaks after it.
bool ZBScriptParser::_parse_hint_number(String &r_number, const char *p_error) {
	double sign = 1;
	// The minus is a token of its own, so `-5` is read as a sign and the number 5, which are
	// multiplied.
	if (tokenizer->get_token() == Token::TK_OP_SUB) {
		sign = -1;
		_advance_in_hint();
	}
	if (tokenizer->get_token() != Token::TK_CONSTANT || !tokenizer->get_token_constant().is_num()) {
		_set_error(p_error);
		return false;
	}
	r_number = rtos(sign * double(tokenizer->get_token_constant()));
	_advance_in_hint();
	return true;
}

// [EXP, ] minimum, maximum, step; one number alone is the maximum.
bool ZBScriptParser::_parse_number_hint() {
	PropertyInfo &info = current_export;
	if (_is_at_hint_word("EASE")) {
		info.hint = PROPERTY_HINT_EXP_EASING;
		_advance_in_hint();
		return _require_hint_end("Expected \")\" in the hint.");
	}
	info.hint = PROPERTY_HINT_RANGE;
	if (_is_at_hint_word("EXP")) {
		info.hint = PROPERTY_HINT_EXP_RANGE;
		_advance_in_hint();
		// `EXP` on its own is allowed and leaves the hint string as it is, without bounds.
		if (tokenizer->get_token() == Token::TK_PARENTHESIS_CLOSE) {
			return true;
		}
		if (!_expect(Token::TK_COMMA, "Expected \")\" or \",\" in the exponential range hint.")) {
			return false;
		}
		_skip_newlines();
	}

	static constexpr const char *MISSING[] = { "Expected a range in the numeric hint.",
		"Expected a number as upper bound in the numeric range hint.", "Expected a number as step in the numeric range hint." };
	constexpr int STEP = 2;
	// Each round appends one number, so `1, 100, 5` gives `1,100,5`. The index also picks the
	// error text, and it can't pass `STEP`, the last entry of `MISSING`, because that round always
	// returns.
	for (int i = 0;; ++i) {
		String number;
		if (!_parse_hint_number(number, MISSING[i])) {
			return false;
		}
		info.hint_string += (i ? "," : "") + number;
		// Nothing may follow the step. A further comma is reported by `_parse_export_hint`, which
		// expects the closing parenthesis.
		if (i == STEP) {
			return true;
		}
		if (tokenizer->get_token() == Token::TK_PARENTHESIS_CLOSE) {
			// A single number gets 0 as its lower bound: `export(int, 10)` gives `0,10`.
			if (i == 0) {
				info.hint_string = "0," + number;
			}
			return true;
		}
		if (!_expect(Token::TK_COMMA, "Expected \",\" or \")\" in the numeric range hint.")) {
			return false;
		}
		_skip_newlines();
	}
}

// Paths outside the project are of use to tools only.
bool ZBScriptParser::_parse_global_hint(const ClassNode *p_class, PropertyHint p_hint) {
	// The flag is set when the class loop meets `tool`, so that keyword has to stand above the
	// export. It is the flag of the class that is being read, not that of the main class.
	if (!p_class->tool) {
		_set_error("Global filesystem hints may only be used in tool scripts.");
		return false;
	}
	current_export.hint = p_hint;
	_advance_in_hint();
	return true;
}

bool ZBScriptParser::_parse_string_hint(const ClassNode *p_class) {
	PropertyInfo &info = current_export;
	if (_is_at_text()) {
		return _parse_enumeration_hint();
	}
	if (_is_at_hint_word("MULTILINE")) {
		info.hint = PROPERTY_HINT_MULTILINE_TEXT;
		_advance_in_hint();
		return _require_hint_end("Expected \")\" in the hint.");
	}
	// Takes `DIR` or `DIR, GLOBAL`. The longer form replaces the hint that is set here first.
	if (_is_at_hint_word("DIR")) {
		info.hint = PROPERTY_HINT_DIR;
		_advance_in_hint();
		if (tokenizer->get_token() == Token::TK_PARENTHESIS_CLOSE) {
			return true;
		}
		if (!_expect(Token::TK_COMMA, "Expected \")\" or \",\" in the hint.")) {
			return false;
		}
		_skip_newlines();
		if (!_is_at_hint_word("GLOBAL")) {
			_set_error("Expected \"GLOBAL\" after comma in the directory hint.");
			return false;
		}
		return _parse_global_hint(p_class, PROPERTY_HINT_GLOBAL_DIR) && _require_hint_end("Expected \")\" in the hint.");
	}
	// Takes `FILE` or `FILE, GLOBAL`, each with an optional filter behind it. `FILE, GLOBAL,
	// "*.png"` ends with the hint for global files and the hint string `*.png`, which is stored
	// without escaping.
	if (_is_at_hint_word("FILE")) {
		info.hint = PROPERTY_HINT_FILE;
		_advance_in_hint();
		if (tokenizer->get_token() == Token::TK_PARENTHESIS_CLOSE) {
			return true;
		}
		if (!_expect(Token::TK_COMMA, "Expected \")\" in the hint.")) {
			return false;
		}
		_skip_newlines();
		const bool is_global = _is_at_hint_word("GLOBAL");
		if (is_global) {
			if (!_parse_global_hint(p_class, PROPERTY_HINT_GLOBAL_FILE)) {
				return false;
			}
			if (tokenizer->get_token() == Token::TK_PARENTHESIS_CLOSE) {
				return true;
			}
			if (!_expect(Token::TK_COMMA, "Expected \")\" or \",\" in the hint.")) {
				return false;
			}
			_skip_newlines();
		}
		if (!_is_at_text()) {
			_set_error(is_global ? "Expected string constant with filter." : "Expected \"GLOBAL\" or string constant with filter.");
			return false;
		}
		info.hint_string = tokenizer->get_token_constant();
		_advance_in_hint();
		return _require_hint_end("Expected \")\" in the hint.");
	}
	// An unknown word isn't consumed, so `_parse_export_hint` finds it in place of the closing
	// parenthesis and reports it.
	return true;
}

// A resource class, or a named enumeration. False without an error when a completion request took the statement.
bool ZBScriptParser::_parse_constant_export(ClassNode *p_class) {
	// The hint is read as a constant expression, so the name of an enum, another constant or a
	// dictionary written in place all work alike.
	Node *hint;
	{
		const OpenParenthesis open(this);
		hint = _parse_and_fold_expression(p_class, true, true);
	}
	if (!hint) {
		_resume_after_completion();
		return false;
	}
	if (hint->type != Node::TYPE_CONSTANT) {
		_set_error("Expected a constant expression.");
		return false;
	}
	PropertyInfo &info = current_export;
	const Variant &value = static_cast<const ConstantNode *>(hint)->value;
	if (value.get_type() == Variant::OBJECT) {
		const ZBScriptNativeClass *native = Object::cast_to<ZBScriptNativeClass>(static_cast<Object *>(value));
		// The cast gives null for an object of another kind, which is then refused with the same
		// message as a native class that isn't a resource.
		if (!native || !ClassDB::is_parent_class(native->get_name(), "Resource")) {
			_set_error("The export hint isn't a resource type.");
			return false;
		}
		info.type = Variant::OBJECT;
		info.hint = PROPERTY_HINT_RESOURCE_TYPE;
		// `export(Texture)` gives a property of type object with `Texture` as both hint string and
		// class name.
		info.hint_string = native->get_name();
		info.class_name = native->get_name();
	} else if (value.get_type() == Variant::DICTIONARY) {
		info.type = Variant::INT;
		info.hint = PROPERTY_HINT_ENUM;
		// The default is a choice of one entry; `FLAGS` turns the same dictionary into a set of
		// bits.
		if (tokenizer->get_token() == Token::TK_COMMA) {
			_advance_in_hint();
			if (!_is_at_hint_word("FLAGS")) {
				_set_error("Expected \"FLAGS\" after comma.");
				return false;
			}
			info.hint = PROPERTY_HINT_FLAGS;
			_advance_in_hint();
		}
		// The keys are made readable: `{ FAST_RUN, SLOW = 4 }` gives `Fast Run:0,Slow:4`, and with
		// `FLAGS` just `Fast Run,Slow`, as the numbers are added for a choice only.
		const Dictionary values = value;
		for (const Variant *key = values.next(); key; key = values.next(key)) {
			const Variant &number = *values.getptr(*key);
			// `_parse_enum` stores nothing but integers, but any constant dictionary can get here,
			// so entries of other types are left out.
			if (number.get_type() != Variant::INT) {
				continue;
			}
			// Since entries may be skipped, the text so far decides about the comma, not the
			// position in the dictionary.
			if (!info.hint_string.empty()) {
				info.hint_string += ",";
			}
			info.hint_string += String(*key).camelcase_to_underscore(true).capitalize().xml_escape();
			if (info.hint == PROPERTY_HINT_ENUM) {
				info.hint_string += ":" + String(number).xml_escape();
			}
		}
	} else {
		_set_error("Expected type for export.");
		return false;
	}
	info.usage |= PROPERTY_USAGE_SCRIPT_VARIABLE;
	return true;
}
