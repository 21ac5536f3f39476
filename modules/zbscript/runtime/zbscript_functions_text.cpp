/*
 * Converts between values, types, text and colours, and measures lengths. Each function checks its
 * arguments, converts through the engine's own classes and stores the result last. Wrong arguments
 * end the call with the general type error or with a text of the function's own.
 */
#include "core/formats/variant_parser.h"
#include "core/object/class_db.h"
#include "modules/zbscript/runtime/zbscript_functions_internal.h"

namespace ScriptFunctions {

void convert(const Call &p_call) {
	if (!p_call.check_numbers(1, 2)) {
		return;
	}
	const int type = p_call[1];
	// Tested before the cast, since a number outside the enumeration must not reach `construct`,
	// which reports other failures through the call's own error.
	if (type < 0 || type >= Variant::VARIANT_MAX) {
		p_call.fail(0, Variant::INT, translated("Invalid type argument to convert(), use TYPE_* constants."));
		return;
	}
	p_call.ret = Variant::construct(Variant::Type(type), p_call.args, 1, p_call.error);
}

void type_of(const Call &p_call) { p_call.give(int64_t(p_call[0].get_type())); }

void type_exists(const Call &p_call) { p_call.give(ClassDB::class_exists(p_call[0])); }

void character(const Call &p_call) {
	if (p_call.check_numbers(0, 1)) {
		p_call.ret = String::chr(p_call[0]);
	}
}

void ord(const Call &p_call) {
	if (!p_call.check(0, Variant::STRING)) {
		return;
	}
	const String &text = VariantOp::get<String>(p_call[0]);
	if (text.length() != 1) {
		p_call.fail(0, Variant::STRING, translated("Expected a string of length 1 (a character)."));
		return;
	}
	p_call.give(int64_t(text[0]));
}

void str(const Call &p_call) {
	String text = p_call[0];
	for (int i = 1; i < p_call.count; ++i) {
		text += String(p_call[i]);
	}
	p_call.ret = text;
}

void var2str(const Call &p_call) {
	String text;
	VariantWriter::write_to_string(p_call[0], text);
	p_call.ret = text;
}

void str2var(const Call &p_call) {
	if (!p_call.check(0, Variant::STRING)) {
		return;
	}
	VariantParser::StreamString stream;
	stream.text = p_call[0];
	// The value starts out as the text itself, which is what the script gets back if the parser
	// stores nothing. The parser's outcome is not passed on.
	Variant value = p_call[0];
	String error_text;
	int line = 1;
	VariantParser::parse(&stream, value, error_text, line);
	p_call.ret = value;
}

void hash(const Call &p_call) { p_call.give(int64_t(p_call[0].hash())); }

void color8(const Call &p_call) {
	if (p_call.check_numbers(0, p_call.count)) {
		// 255 becomes 1.0. Nothing is clamped, so 510 gives 2.0.
		const auto channel = [&](int p_index) { return real_t(p_call[p_index]) / 255.0f; };
		p_call.ret = Color(channel(0), channel(1), channel(2), p_call.count > 3 ? channel(3) : 1.0f);
	}
}

void color_named(const Call &p_call) {
	if (!p_call.check(0, Variant::STRING) || !p_call.check_numbers(1, p_call.count)) {
		return;
	}
	Color color = Color::named(p_call[0]);
	if (p_call.count > 1) {
		color.a = p_call[1];
	}
	p_call.ret = color;
}

void len(const Call &p_call) {
	const Variant &value = p_call[0];
	// Stays -1 for nil and for types without a length, which sets them apart from an empty
	// container's 0. Nil is kept away from the dispatch.
	int64_t length = -1;
	if (value.get_type() != Variant::NIL) {
		length = VariantOp::dispatch(value.get_type(), [&]<typename T>() -> int64_t {
			if constexpr (std::is_same_v<T, String>) {
				return VariantOp::get<T>(value).length();
			} else if constexpr (std::is_same_v<T, Array> || std::is_same_v<T, Dictionary> || VariantOp::IS_POOL_ARRAY<T>) {
				return VariantOp::get<T>(value).size();
			}
			return -1;
		});
	}
	if (length < 0) {
		p_call.fail(0, Variant::OBJECT, translated("Object can't provide a length."));
		return;
	}
	p_call.give(length);
}

} // namespace ScriptFunctions
