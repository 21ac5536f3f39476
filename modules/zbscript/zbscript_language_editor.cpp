/*
 * Answers editors and other tools: which words and functions the language has, what a new script
 * or function looks like, and what an existing text contains. The answers about existing text come
 * from the text passed in and not from loaded scripts: find_function() only reads tokens,
 * auto_indent_code() only measures leading blanks, and validate() runs the full parser. Generated
 * code takes its indentation from _get_indentation().
 */
#include "core/object/class_db.h"
#include "modules/zbscript/zbscript_language.h"

// What tools ask of the language.

void ZBScriptLanguage::get_recognized_extensions(List<String> *p_extensions) const { p_extensions->push_back("qs"); }
void ZBScriptLanguage::get_comment_delimiters(List<String> *p_delimiters) const { p_delimiters->push_back("#"); }
// Each entry is an opening and a closing delimiter with a space between them. The triple quote is
// listed before the single one that it starts with.
void ZBScriptLanguage::get_string_delimiters(List<String> *p_delimiters) const {
	for (const char *delimiter : { "\"\"\" \"\"\"", "\" \"", "' '" }) {
		p_delimiters->push_back(delimiter);
	}
}

void ZBScriptLanguage::get_reserved_words(List<String> *p_words) const {
	static constexpr const char *KEYWORDS[] = { "and", "in", "not", "or", "false", "float", "int", "bool", "null", "PI", "TAU", "INF",
		"NAN", "self", "true", "void", "as", "assert", "breakpoint", "class", "class_name", "extends", "is", "func", "preload", "setget",
		"signal", "tool", "yield", "const", "enum", "export", "onready", "static", "var", "break", "continue", "if", "elif", "else", "for",
		"pass", "return", "match", "while", "remote", "sync", "master", "puppet", "slave", "remotesync", "mastersync", "puppetsync" };
	for (const char *keyword : KEYWORDS) {
		p_words->push_back(keyword);
	}
	// Built-in functions count as reserved too, so their names follow the keywords.
	for (int i = 0; i < ZBScriptFunctions::FUNC_MAX; ++i) {
		p_words->push_back(ZBScriptFunctions::get_func_name(ZBScriptFunctions::Function(i)));
	}
}

void ZBScriptLanguage::get_public_functions(List<MethodInfo> *p_functions) const {
	for (int i = 0; i < ZBScriptFunctions::FUNC_MAX; ++i) {
		p_functions->push_back(ZBScriptFunctions::get_info(ZBScriptFunctions::Function(i)));
	}
	// preload, yield and assert are described by hand, next to what the ZBScriptFunctions table
	// supplies. Default arguments belong to the last parameters: yield can be called with none,
	// while assert needs its condition and may omit the message.
	MethodInfo preload("preload", PropertyInfo(Variant::STRING, "path"));
	preload.return_value = PropertyInfo(Variant::OBJECT, "", PROPERTY_HINT_RESOURCE_TYPE, "Resource");
	p_functions->push_back(preload);
	MethodInfo yield("yield", PropertyInfo(Variant::OBJECT, "object"), PropertyInfo(Variant::STRING, "signal"));
	yield.default_args = make_variant_vector(Variant(), String());
	yield.return_value = PropertyInfo(Variant::OBJECT, "", PROPERTY_HINT_RESOURCE_TYPE, "ZBScriptFunctionState");
	p_functions->push_back(yield);
	MethodInfo assertion("assert", PropertyInfo(Variant::BOOL, "condition"), PropertyInfo(Variant::STRING, "message"));
	assertion.default_args = make_variant_vector(String());
	p_functions->push_back(assertion);
}

// New scripts.

Script *ZBScriptLanguage::create_script() const { return memnew(QNRScript); }

// The type markers are replaced by nothing, which gives untyped code: "var a%INT_TYPE% = 2"
// becomes "var a = 2". A text without markers comes back unchanged.
String ZBScriptLanguage::_get_processed_template(const String &p_template, const String &p_base_class_name) const {
	String text = p_template;
	for (const char *type : { "%INT_TYPE%", "%STRING_TYPE%", "%FLOAT_TYPE%", "%VOID_RETURN%" }) {
		text = text.replace(type, "");
	}
	return text.replace("%BASE%", p_base_class_name).replace("%TS%", _get_indentation());
}

Ref<Script> ZBScriptLanguage::get_template(const String &p_class_name, const String &p_base_class_name) const {
	static constexpr const char *TEMPLATE = R"(extends %BASE%


# Declare member variables here. Examples:
# var a%INT_TYPE% = 2
# var b%STRING_TYPE% = "text"


# Called when the node enters the scene tree for the first time.
func _ready()%VOID_RETURN%:
%TS%pass # Replace with function body.


# Called every frame. 'delta' is the elapsed time since the previous frame.
#func _process(delta%FLOAT_TYPE%)%VOID_RETURN%:
#%TS%pass
)";
	Ref<QNRScript> script;
	script.instance();
	script->set_source_code(_get_processed_template(TEMPLATE, p_base_class_name));
	return script;
}

// The script's present source serves as the template and is overwritten with the filled-in text.
void ZBScriptLanguage::make_template(const String &p_class_name, const String &p_base_class_name, Ref<Script> &p_script) {
	p_script->set_source_code(_get_processed_template(p_script->get_source_code(), p_base_class_name));
}

// The types are dropped: the name "f" with the arguments "a:int" and "b" gives "func f(a, b):" and
// an indented body.
String ZBScriptLanguage::make_function(const String &p_class, const String &p_name, const Vector<String> &p_args) const {
	String text = "func " + p_name + "(";
	for (int i = 0; i < p_args.size(); ++i) {
		// An argument comes as "name:type".
		text += (i > 0 ? ", " : "") + p_args[i].get_slice(":", 0);
	}
	return text + "):\n" + _get_indentation() + "pass # Replace with function body.\n";
}

// Existing scripts.

int ZBScriptLanguage::find_function(const String &p_function, const String &p_code) const {
	using Tokenizer = ZBScriptTokenizer;
	ZBScriptTokenizerText tokenizer;
	tokenizer.set_code(p_code);
	int indent = 0;
	// Scanning ends at the first token that can't be read, so a function behind it is not found
	// and the result is -1.
	while (tokenizer.get_token() != Tokenizer::TK_EOF && tokenizer.get_token() != Tokenizer::TK_ERROR) {
		// The indentation is only known at a line break and holds until the next one. Functions in
		// indented blocks, such as methods of inner classes, are skipped this way.
		if (tokenizer.get_token() == Tokenizer::TK_NEWLINE) {
			indent = tokenizer.get_token_line_indent();
		}
		if (indent == 0 && tokenizer.get_token() == Tokenizer::TK_PR_FUNCTION && tokenizer.get_token(1) == Tokenizer::TK_IDENTIFIER &&
				tokenizer.get_token_identifier(1) == p_function) {
			return tokenizer.get_token_line();
		}
		tokenizer.advance();
	}
	return -1;
}

// Rewrites the leading blanks of the lines from p_from_line to p_to_line, both included and
// counted from 0. The lines before them are measured as well, since the depth of the first
// rewritten line depends on the blocks still open there.
void ZBScriptLanguage::auto_indent_code(String &p_code, int p_from_line, int p_to_line) const {
	Vector<String> lines = p_code.split("\n");
	// Widths of the blocks that are open.
	LocalVector<int> widths;
	for (int i = 0; i < lines.size(); ++i) {
		const String &line = lines[i];
		int width = 0;
		while (width < line.length() && (line[width] == ' ' || line[width] == '\t')) {
			++width;
		}
		const String text = line.substr(width, line.length() - width).strip_edges();
		// Empty lines and comments stay as they are and neither open nor close a block.
		if (text.empty() || text.begins_with("#")) {
			continue;
		}
		// Closes the blocks that are wider than this line, then opens one if the width is new.
		// Widths 0, 2, 4, 2 leave 0, 1, 2 and 1 open blocks, and that number is the new
		// indentation. A tab counts as one character, like a space.
		while (!widths.empty() && widths[widths.size() - 1] > width) {
			widths.resize(widths.size() - 1);
		}
		if (width > 0 && (widths.empty() || widths[widths.size() - 1] != width)) {
			widths.push_back(width);
		}
		if (i > p_to_line) {
			break;
		}
		if (i >= p_from_line) {
			lines.write[i] = _get_indentation().repeat(int(widths.size())) + text;
		}
	}
	p_code = String("\n").join(lines);
}

bool ZBScriptLanguage::validate(const String &p_script, int &r_line_error, int &r_col_error, String &r_test_error, const String &p_path,
		List<String> *r_functions, List<Warning> *r_warnings, Set<int> *r_safe_lines) const {
	ZBScriptParser parser;
	const Error error = parser.parse(p_script, p_path.get_base_dir(), true, p_path, false, r_safe_lines);
	// Warnings are handed over before the error is looked at, so the caller gets them for a broken
	// script too.
	if (r_warnings) {
		for (const ZBScriptWarning &warning : parser.get_warnings()) {
			r_warnings->push_back({ warning.line, warning.code, warning.get_name(), warning.get_message() });
		}
	}
	if (error != OK) {
		r_line_error = parser.get_error_line();
		r_col_error = parser.get_error_column();
		r_test_error = parser.get_error();
		return false;
	}
	const ZBScriptParser::Node *root = parser.get_parse_tree();
	FAIL_IF_V(root->type != ZBScriptParser::Node::TYPE_CLASS, false);
	if (!r_functions) {
		return true;
	}
	// Keyed by line, so the list comes out in the order of the source although static functions
	// are kept apart in the tree.
	Map<int, String> functions;
	const auto collect = [&](const ZBScriptParser::ClassNode *p_class, const String &p_prefix) {
		for (const auto *list : { &p_class->functions, &p_class->static_functions }) {
			for (const ZBScriptParser::FunctionNode *function : *list) {
				functions[function->line] = p_prefix + String(function->name);
			}
		}
	};
	const ZBScriptParser::ClassNode *main_class = static_cast<const ZBScriptParser::ClassNode *>(root);
	collect(main_class, "");
	for (const ZBScriptParser::ClassNode *inner : main_class->subclasses) {
		collect(inner, String(inner->name) + ".");
	}
	for (const auto &[line, name] : functions) {
		r_functions->push_back(name + ":" + itos(line));
	}
	return true;
}
