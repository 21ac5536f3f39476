/*
 * Writes script values to the output, the error output and the error handlers, and describes the
 * script call stack. The printing functions join their arguments into one text and differ in
 * separator and destination; those about the stack ask the language for its levels, counted from
 * 0, the innermost. Functions without an answer set the result to nil.
 */
#include "core/engine/os.h"
#include "core/text/print_string.h"
#include "modules/zbscript/runtime/zbscript_functions_internal.h"
#include "modules/zbscript/zbscript_language.h"

namespace ScriptFunctions {

// The separator goes between values, not after the last: 1 and 2 with a tab give "1", tab, "2". No
// arguments give an empty text.
static String join(const Call &p_call, const char *p_separator = "") {
	String text;
	for (int i = 0; i < p_call.count; ++i) {
		if (i > 0) {
			text += p_separator;
		}
		text += String(p_call[i]);
	}
	return text;
}

void print(const Call &p_call) {
	print_line(join(p_call));
	p_call.ret = Variant();
}

void printt(const Call &p_call) {
	print_line(join(p_call, "\t"));
	p_call.ret = Variant();
}

void prints(const Call &p_call) {
	print_line(join(p_call, " "));
	p_call.ret = Variant();
}

void printerr(const Call &p_call) {
	print_error(join(p_call));
	p_call.ret = Variant();
}

void printraw(const Call &p_call) {
	// The text is passed as an argument, not as the format, so a percent sign in it is printed as
	// it stands.
	OS::get_singleton()->print("%s", join(p_call).utf8().get_data());
	p_call.ret = Variant();
}

void print_debug(const Call &p_call) {
	String text = join(p_call);
	const ZBScriptLanguage *language = ZBScriptLanguage::get_singleton();
	// Without any recorded level there is no place to name, and the text is printed alone.
	if (language->debug_get_stack_level_count() > 0) {
		text += "\n   At: " + language->debug_get_stack_level_source(0) + ":" + itos(language->debug_get_stack_level_line(0)) + ":" +
				language->debug_get_stack_level_function(0) + "()";
	}
	print_line(text);
	p_call.ret = Variant();
}

static void report(const Call &p_call, ErrorType p_type) {
	// Unlike the printing functions, this one does not convert: anything but a string fails the
	// call.
	if (p_call.check(0, Variant::STRING)) {
		err_print_error_with_string_error(
				"ZBScriptFunctions::call", "modules/zbscript/zbscript_functions", __LINE__, String(p_call[0]), p_type);
		p_call.ret = Variant();
	}
}

void push_error(const Call &p_call) { report(p_call, ERROR_TYPE_ERROR); }
void push_warning(const Call &p_call) { report(p_call, ERROR_TYPE_WARNING); }

void print_stack(const Call &p_call) {
	const ZBScriptLanguage *language = ZBScriptLanguage::get_singleton();
	for (int i = 0; i < language->debug_get_stack_level_count(); ++i) {
		print_line("Frame " + itos(i) + " - " + language->debug_get_stack_level_source(i) + ":" +
				itos(language->debug_get_stack_level_line(i)) + " in function '" + language->debug_get_stack_level_function(i) + "'");
	}
	p_call.ret = Variant();
}

void get_stack(const Call &p_call) {
	const ZBScriptLanguage *language = ZBScriptLanguage::get_singleton();
	Array levels;
	// With no recorded levels the loop does not run and the script gets an empty array.
	for (int i = 0; i < language->debug_get_stack_level_count(); ++i) {
		Dictionary level;
		level["source"] = language->debug_get_stack_level_source(i);
		level["function"] = language->debug_get_stack_level_function(i);
		level["line"] = language->debug_get_stack_level_line(i);
		levels.push_back(level);
	}
	p_call.ret = levels;
}

} // namespace ScriptFunctions
