// What the parser refuses or doubts, and where it says so.
#include "core/engine/project_settings.h"
#include "tests/modules/zbscript_parse.h"
#include "tests/reports.h"

// One source text and the error expected of it, as describe_error writes it. An empty error means
// that the text must parse without one: {1: 1, 1.0: 2} is such a row, since an int key and a float
// key aren't duplicates of each other. The position is compared along with the wording, so a
// change in where the parser reports breaks a row just as a changed message does.
struct ErrorCase {
	const char *code;
	// "line:column message".
	const char *error;
};

class ZBScriptErrors : public ScriptLanguageSuite {
protected:
	// Used again for each row of a test, so the rows also check that parse() starts afresh. An
	// error left over from the row before would show up in the rows that expect none.
	ZBScriptParser parser;

	void expect(const ErrorCase &p_case) {
		parser.parse(p_case.code, "res://dir", false, "res://dir/self.qs");
		// The rows of a table share this one assertion, so the source is added to the failure to
		// tell which of them went wrong.
		EXPECT_EQ(describe_error(parser), p_case.error) << p_case.code;
	}

	// "line NAME symbols", in order.
	std::string parse_warnings(const char *p_code) {
		// A parser of its own, so that the warnings come from this text alone, and so that
		// settings changed between two calls meet a parser that has seen nothing before.
		ZBScriptParser fresh;
		fresh.parse(p_code);
		// The text begins with the error, if there is one. A source that doesn't parse therefore
		// can't pass for one that merely has no warnings.
		std::string text = describe_error(fresh);
		for (const ZBScriptWarning &warning : fresh.get_warnings()) {
			// The separator goes in only when something stands before it, be it the error or
			// another warning. Two unused variables give "3 UNUSED_VARIABLE a; 4 UNUSED_VARIABLE
			// b".
			text += (text.empty() ? "" : "; ") + std::to_string(warning.line) + " " + to_std(warning.get_name());
			for (const String &symbol : warning.symbols) {
				text += " " + to_std(symbol);
			}
		}
		return text;
	}
};

TEST_F(ZBScriptErrors, InExpressions) {
	const ErrorCase cases[] = {
		{ "const A = 1 == not 2", "1:21 Unexpected two consecutive operators." },
		{ "const A = -not 1", "1:12 Misplaced 'not'." },
		{ "const A = 1 if 2", "1:17 Expected else after ternary if." },
		{ "const A = 1 else 2", "1:19 Unexpected operator" },
		{ "const A = 1 + )", "1:15 Error parsing expression, misplaced: ')'" },
		{ "const A = 1 +\n", "1:13 Error parsing expression, misplaced: '\\n'" },
		{ "const A = 1 if 2\n\n", "1:17 Expected else after ternary if." },
		{ "const A = (1", "1:13 Expected ')' in expression" },
		{ "const A = [,1]", "1:12 expression or ']' expected" },
		{ "const A = [1 2]", "1:15 ',' or ']' expected" },
		{ "const A = [1", "1:13 Unterminated array" },
		{ "const A = {1}", "1:13 ':' expected" },
		{ "const A = {a = 1, 'a': 2}", "1:25 Duplicate key found in Dictionary literal" },
		{ "const A = {1: 1, 1.0: 2}", "" },
		{ "const A = {Color.red: 1, Color.blue: 2, @'a': 3, @'b': 4}", "" },
		{ "const A = {Color.red: 1, Color.red: 2}", "1:38 Duplicate key found in Dictionary literal" },
		{ "const A = Vector2.nothing", "1:26 Static constant  'nothing' not present in built-in type Vector2." },
		{ "const A = self", "1:11 \"self\" isn't allowed in a static function or constant expression." },
		{ "const A = 'abc'[5]", "1:19 invalid index in constant expression" },
		{ "const A = Vector2(1, 2).z", "1:26 invalid index 'z' in constant expression" },
		{ "const A = 1 + 'a'", "1:18 Invalid operands for operator" },
		{ "const A = -'a'", "1:15 Invalid operand for unary operator" },
		{ "const A = sqrt('a')", "1:20 Invalid argument (#1) for 'sqrt' intrinsic function." },
		{ "const A = sqrt()", "1:17 Too few arguments for 'sqrt' intrinsic function." },
		{ "const A = Vector2(1, 2, 3)", "1:27 Invalid arguments for 'Vector2' constructor." },
		{ "func f():\n\tPI = 3", "2:8 Can't assign to constant" },
		{ "func f():\n\tself = 3", "2:10 Can't assign to self." },
		{ "func f(a):\n\tf(a) = 1", "2:10 Can't assign to an expression" },
		{ "func f(a):\n\ta = a = a", "2:8 Unexpected assign." },
		{ "func f(a):\n\ta as int as int", "2:11 Unexpected 'as'." },
		{ "func f(a):\n\tf(a,)", "2:6 Expression expected" },
		{ "func f(a):\n\tf(a a)", "2:6 Expected ',' or ')'" },
		{ "func f(a):\n\ta.5", "2:5 Expected end of statement after expression, got Constant instead." },
		{ "func f(a):\n\ta[1", "2:5 Expected ']'" },
		{ "func f():\n\t$1", "2:4 Expected string constant or identifier after '$' or '/'." },
		{ "func f():\n\treturn $", "2:10 Path expected after $." },
		{ "func f():\n\tvar x\n\tx += 1", "3:4 Using assignment with operation on a variable that was never assigned." },
		{ "func f(): pass\nvar a = yield()", "2:9 \"yield()\" can only be used inside function blocks." },
		{ "func f(a):\n\tyield(a)", "2:9 Expected \",\" after the first argument of \"yield\"." },
		{ "var a = preload(1)", "1:18 expected string constant as 'preload' argument." },
		{ "var a = preload('self.qs')", "1:26 Can't preload itself (use 'get_script()')." },
		{ "var a = 'x\n", "1:9 Parse error: Unexpected EOL at String." },
	};
	// A failed row doesn't end the loop, as expect() uses EXPECT_EQ, so one run shows each row
	// that differs.
	for (const ErrorCase &error_case : cases) {
		expect(error_case);
	}
}

// The rows keep some rules that are easy to lose. Arguments and outer blocks share their names
// with inner ones, so a second "var b" is refused even in a nested block, and the message names
// the line of the first. In a match outside a loop, continue is accepted but break isn't. After a
// pattern on the same line only one statement may follow: in "1: f(1); f(2)" the second call is
// read as the next pattern, and the error stands behind it at column 16.
TEST_F(ZBScriptErrors, InStatements) {
	const ErrorCase cases[] = {
		{ "func f()\n\tpass", "1:8 ':' expected at end of line." },
		{ "func f():\npass", "2:1 Indented block expected after declaration of \"f\" function." },
		{ "func f():\n\t\tpass\n\tpass", "3:1 Unindent does not match any outer indentation level." },
		{ "func f():\n\tpass\n\t\tpass", "3:1 Unexpected indentation." },
		{ "func f():\n\tif f():\n    \tpass", "3:1 Parse error: Spaces used before tabs on a line" },
		{ "func f():\n\tif f():\n   pass", "3:1 Mixed tabs and spaces in indentation." },
		{ "func f(a):\n\tif a:\n\tpass", "3:1 Expected an indented block after \"if\"." },
		{ "func f(a):\n\tif a: pass\n\telse\n", "3:2 ':' expected at end of line." },
		{ "func f():\n\tpass pass", "2:2 Expected \";\" or a line break." },
		{ "func f():\n\tbreak", "2:2 Unexpected keyword \"break\" outside a loop." },
		{ "func f(a):\n\tmatch a:\n\t\t1: break", "3:6 Unexpected keyword \"break\" outside a loop." },
		{ "func f(a):\n\tmatch a:\n\t\t1: continue", "" },
		{ "func f(a):\n\tvar a", "2:6 Variable \"a\" already defined in the scope (at line 1)." },
		{ "func f():\n\tvar b\n\tif b:\n\t\tvar b", "4:7 Variable \"b\" already defined in the scope (at line 2)." },
		{ "func f():\n\tvar b: 3", "2:10 Expected a type for the variable." },
		{ "func f():\n\tassert()", "2:10 Wrong number of arguments, expected 1 or 2" },
		{ "func f(a):\n\ta := 1", "2:4 Unexpected ':=', use '=' instead. Expected end of statement after expression." },
		{ "func f(a):\n\treturn a a", "2:11 Expected end of statement (\"return\"), got Identifier (\"a\") instead." },
		{ "func f(a):\n\tmatch a:\n\t\t[.., 1]: pass", "3:6 '..' pattern only allowed at the end of an array pattern" },
		{ "func f(a):\n\tmatch a:\n\t\t1, var b: pass", "3:11 Cannot use bindings with multipattern." },
		{ "func f(a):\n\tmatch a:\n\t\t[1], [var b]: pass", "3:21 Multipatterns can't contain bindings" },
		{ "func f(a):\n\tmatch a:\n\t\ta + 1: pass", "3:8 Invalid operator in pattern. Only index (`A.B`) is allowed" },
		{ "func f(a):\n\tmatch a:\n\t\t1: f(1); f(2)",
				"3:16 Invalid operator in pattern. Only index (`A.B`) is allowed (One statement only can follow a pattern on its line.)" },
		{ "func f(a: int):\n\tmatch a:\n\t\t'b': pass",
				"3:12 The pattern type (String) isn't compatible with the type of the value to match (int)." },
	};
	for (const ErrorCase &error_case : cases) {
		expect(error_case);
	}
}

TEST_F(ZBScriptErrors, InClasses) {
	const ErrorCase cases[] = {
		{ "1", "1:2 Unexpected constant of type: int" },
		{ "'text'", "" },
		{ "a = 1", "1:1 Unexpected token: Identifier:a" },
		{ "tool\ntool", "2:1 The \"tool\" keyword can only be present once per script." },
		{ "var a\nextends Resource", "2:1 \"extends\" must be used before anything else." },
		{ "static func a(): pass\nextends Resource", "" },
		{ "extends int", "1:9 Invalid \"extends\" syntax, expected string constant (path) and/or identifier (parent class)." },
		{ "extends Nothing",
				"1:16 Unknown class: \"Nothing\". Classes that scripts name are those of the project setting "
				"\"_global_script_classes\"." },
		{ "extends Resource.A", "1:19 Invalid inheritance (unknown class + subclasses)." },
		{ "class A extends B:\n\tpass\nclass B extends A:\n\tpass", "3:6 Cyclic inheritance." },
		{ "class Resource:\n\tpass", "1:15 The class \"Resource\" shadows a native class." },
		{ "class A:\n\tclass_name B", "2:2 \"class_name\" is only valid for the main class namespace." },
		{ "class_name A 'icon'", "1:19 The class icon must be separated by a comma." },
		{ "const A = 1\nconst A = 2", "2:7 Constant \"A\" already exists in this class (at line 1)." },
		{ "var a\nenum {a}", "2:8 A variable named \"a\" already exists in this class (at line 1)." },
		{ "var a\nvar a", "2:5 Variable \"a\" already exists in this class (at line: 1)." },
		{ "const A = 1\nconst B = A\nvar A", "3:5 A constant named \"A\" already exists in this class (at line: 1)." },
		{ "const A", "1:8 Constants must be assigned immediately." },
		{ "var x\nconst A = x", "2:12 Expected a constant expression." },
		{ "enum {A B}", "1:9 Unexpected identifier." },
		{ "enum {A = 1.5}", "1:14 Expected an integer value for \"enum\"." },
		{ "func f(): pass\nfunc f(): pass", "2:7 The function \"f\" already exists in this class (at line 1)." },
		{ "func f(a, a): pass", "1:11 The argument name \"a\" is defined multiple times." },
		{ "func f(a = 1, b): pass", "1:16 Default parameter expected." },
		{ "static func _init(): pass", "1:20 The constructor cannot be static." },
		{ "func _init().(): pass", "1:13 Parent constructor call found for a class without inheritance." },
		{ "signal s(a: 3)", "1:14 Signal (s)'s parameter (a)'s type () is not a built-in type, currently only support built-in types." },
		{ "var a = $B", "1:11 Use \"onready var a = get_node(...)\" instead." },
		{ "remote const A = 1", "1:8 Expected \"var\" or \"func\"." },
		{ "export var a", "1:13 Type-less export needs a constant expression assigned to infer type." },
		{ "export(Reference) var a", "1:17 The export hint isn't a resource type." },
		{ "export(int, 1, 'a') var a", "1:18 Expected a number as upper bound in the numeric range hint." },
		{ "export(String, FILE, GLOBAL, '*') var a", "1:22 Global filesystem hints may only be used in tool scripts." },
		{ "export(int) func f(): pass",
				"1:13 Expected \"var\", \"onready\", \"remote\", \"master\", \"puppet\", \"sync\", \"remotesync\", \"mastersync\", "
				"\"puppetsync\"." },
	};
	for (const ErrorCase &error_case : cases) {
		expect(error_case);
	}
}

// These errors need the types of expressions or the members of a parent, so the text has to be
// sound in its grammar to get this far. The rows with ParsedLamp need that class to be known, with
// a member energy, a signal burnt_out and a method get_energy that returns int. An if without else
// doesn't count as returning on all paths; once the else is there, the types of the returned
// values are compared instead. Static functions may read a constant of the parent class, but not a
// member variable.
TEST_F(ZBScriptErrors, OfTypes) {
	const ErrorCase cases[] = {
		{ "const A: float = 1", "1:19 The constant value type (int) isn't compatible with declared type (float)." },
		{ "var a: Nothing",
				"1:15 The identifier \"Nothing\" isn't a valid type (not a script or class), or couldn't be found on base \"self\"." },
		{ "var a := null", "1:14 The variable type cannot be inferred because its value is \"null\"." },
		{ "var a: int = 'x'", "1:17 The assigned expression's type (String) doesn't match the variable's type (int)." },
		{ "var script", "1:11 The member \"script\" already exists in a parent class." },
		{ "extends ParsedLamp\nvar energy", "2:11 The member \"energy\" already exists in a parent class." },
		{ "extends ParsedLamp\nsignal burnt_out", "2:17 The signal \"burnt_out\" already exists in a parent class." },
		{ "extends ParsedLamp\nfunc get_energy() -> String:\n\treturn 'a'",
				"2:12 The function signature doesn't match the parent. Parent signature is: \"int get_energy()\"." },
		{ "class A:\n\tfunc f(a: int, b = 1, c = 2) -> void: pass\nclass B extends A:\n\tfunc f(): pass",
				"4:16 The function signature doesn't match the parent. Parent signature is: \"void f(int, Variant=default, Variant)\"." },
		{ "func f() -> int:\n\tif f(): return 1", "1:18 A non-void function must return a value in all possible paths." },
		{ "func f() -> int:\n\tif f(): return 1\n\telse: return 'a'",
				"3:17 The returned value type (String) doesn't match the function return type (int)." },
		{ "func f() -> void:\n\treturn 1", "2:10 A void function cannot return a value." },
		{ "var a setget s\nfunc s(): pass",
				"1:15 The setter function needs to receive exactly 1 argument. See \"s()\" definition at line 2." },
		{ "var a setget s, s\nfunc s(b): pass", "1:16 The getter function isn't defined." },
		{ "static func f():\n\treturn g()\nfunc g(): pass", "2:15 Can't call non-static function from a static function." },
		{ "var a\nstatic func f():\n\treturn a", "3:10 Can't access member variable (\"a\") from a static function." },
		{ "extends Node\nstatic func f():\n\treturn PAUSE_MODE_STOP", "" },
		{ "func f():\n\tnothing = 1", "2:13 The identifier \"nothing\" isn't declared in the current scope." },
		{ "func f(a: String):\n\tf(1)",
				"2:6 At \"f()\" call, argument 1. The passed argument's type (int) doesn't match the function's expected argument type "
				"(String)." },
		{ "func f():\n\tf(1)", "2:6 Too many arguments for \"f()\" call. Expected at most 0." },
		{ "func f(a: int, b: String):\n\treturn a - b", "2:14 Invalid operand types (\"int\" and \"String\") to operator \"-\"." },
		{ "func f(a: int):\n\treturn a is String", "2:20 A value of type \"int\" will never be of type \"String\"." },
		{ "func f(a: Vector2):\n\treturn a[2]", "2:13 Can't get index \"2\" on base \"Vector2\"." },
		{ "func f(a: int):\n\treturn a as ParsedLamp", "2:24 Invalid cast. Cannot convert from \"int\" to \"ParsedLamp\"." },
		{ "const A = 1\nfunc f():\n\tself.A = 2", "3:12 Can't assign a new value to a constant." },
	};
	for (const ErrorCase &error_case : cases) {
		expect(error_case);
	}
}

// A leading underscore exempts variables and arguments, so the rows use names like _b where a
// second warning would get in the way. Of several unreachable lines only the first is reported.
// The symbols of a shadowed variable are its name and the line of the one it hides, hence "a 1".
// Naming a signal in emit_signal with a constant string counts as using it, which leaves only b
// unused.
TEST_F(ZBScriptErrors, WarnsOfSuspiciousCode) {
	const struct {
		const char *code;
		const char *warnings;
	} cases[] = {
		{ "func f():\n\tvar a\n\tvar _b", "2 UNUSED_VARIABLE a" },
		{ "func f():\n\tvar a\n\treturn a", "2 UNASSIGNED_VARIABLE a" },
		{ "var a\nfunc f(a):\n\tprint(a)", "2 SHADOWED_VARIABLE a 1" },
		{ "func f(a, _b):\n\tpass", "1 UNUSED_ARGUMENT f a" },
		{ "func f():\n\treturn\n\tprint(1)\n\tprint(2)", "3 UNREACHABLE_CODE f" },
		{ "func f(a: int):\n\ta\n\t1 if a else 2\n\t'text'", "2 STANDALONE_EXPRESSION; 3 STANDALONE_TERNARY" },
		{ "func f(a: int) -> int:\n\treturn a / 2", "2 INTEGER_DIVISION" },
		{ "func f() -> int:\n\tf()\n\tvar _a: int = 2.5\n\treturn 1", "2 RETURN_VALUE_DISCARDED f; 3 NARROWING_CONVERSION" },
		{ "func f() -> void:\n\tvar _a = f()", "2 VOID_ASSIGNMENT f" },
		{ "signal a\nsignal b\nfunc f():\n\tself.emit_signal('a')", "2 UNUSED_SIGNAL b" },
		{ "slave var a\nfunc a(): pass", "1 DEPRECATED_KEYWORD slave puppet; 2 FUNCTION_CONFLICTS_VARIABLE a" },
		{ "func f(a: int):\n\treturn a if a else 'b'", "2 INCOMPATIBLE_TERNARY" },
		// Nested calls are typed once each.
		{ "func f(a: int):\n\treturn f(f(f(f(f(a / 2)))))", "2 INTEGER_DIVISION" },
	};
	// The last row has a division inside five nested calls. If each call worked out the type of
	// its argument twice, the division would be visited 32 times and could warn as often, while
	// the row allows one warning.
	for (const auto &[code, warnings] : cases) {
		EXPECT_EQ(parse_warnings(code), warnings) << code;
	}
}

TEST_F(ZBScriptErrors, CommentsAndSettingsSilenceWarnings) {
	// One comment is used up by the first warning on a later line, whatever that is.
	EXPECT_EQ(parse_warnings("func f():\n\t# warning-ignore:unused_variable\n\tvar a\n\tvar b"), "4 UNUSED_VARIABLE b");
	// The comment names another warning than the one that comes first. It silences neither of the
	// two, and both are listed.
	EXPECT_EQ(
			parse_warnings("func f():\n\t# warning-ignore:integer_division\n\tvar a\n\tvar b"), "3 UNUSED_VARIABLE a; 4 UNUSED_VARIABLE b");
	// A comment on the line of the variable itself comes too late, as it applies to later lines
	// only.
	EXPECT_EQ(parse_warnings("func f():\n\tvar a # warning-ignore:unused_variable\n"), "2 UNUSED_VARIABLE a");
	// This form holds for the whole text, but for the named warning only; the next one turns off
	// warnings altogether.
	EXPECT_EQ(parse_warnings("# warning-ignore-all:unused_variable\nfunc f():\n\tvar a"), "");
	EXPECT_EQ(parse_warnings("# warnings-disable\nfunc f():\n\tvar a"), "");

	// The settings belong to the whole process. Each change below has to be undone before the test
	// ends, or the tests that run after it would parse under other rules.
	ProjectSettings *settings = ProjectSettings::get_singleton();
	settings->set_setting("debug/qnrscript/warnings/treat_warnings_as_errors", true);
	// The result is kept in a variable so that the setting can be put back before anything is
	// compared.
	const std::string error = parse_warnings("func f():\n\tvar a\n\tvar b");
	settings->set_setting("debug/qnrscript/warnings/treat_warnings_as_errors", false);
	// The warnings that parse_warnings adds after the error are cut off at the first semicolon.
	// The message itself has none, so it stays whole. Of the two unused variables, the first one
	// makes the error.
	EXPECT_EQ(error.substr(0, error.find(';')),
			"2:7 The local variable 'a' is declared but never used in the block. If this is intended, prefix it with an underscore: '_a' "
			"(warning treated as error)");
	settings->set_setting("debug/qnrscript/warnings/unused_variable", false);
	EXPECT_EQ(parse_warnings("func f():\n\tvar a"), "");
	settings->set_setting("debug/qnrscript/warnings/unused_variable", true);
}

// A parser that calls itself for each level would run out of native stack on such texts and take
// the test process with it, so it has to give up at a limit and say so. The second half makes sure
// that this limit counts levels, not length.
TEST_F(ZBScriptErrors, RefusesWhatIsNestedTooDeeply) {
	const auto repeat = [](const char *p_text) { return String(p_text).repeat(100000); };
	String classes;
	// The classes are nested on a single line, C1 inside C0 and so on. Each has a name of its own,
	// so that no complaint about repeated names can come before the one about depth.
	for (int i = 0; i < 1000; ++i) {
		classes += "class C" + itos(i) + ": ";
	}
	// Most of these texts never close what they open. The refusal has to come while reading,
	// before the missing end could cause a different error.
	const String texts[] = {
		"var a = " + repeat("("),
		"var a = " + repeat("["),
		"var a = " + repeat("{1:"),
		"var a = " + repeat("1 if 2 else ") + "1",
		"var a = a" + repeat("[a"),
		"var a = " + repeat("f("),
		"func f(a):\n\t" + repeat("if a: "),
		"func f(a):\n\tmatch a:\n\t\t" + repeat("["),
		classes,
	};
	for (const String &text : texts) {
		parser.parse(text);
		EXPECT_TRUE(parser.has_error()) << to_std(text.left(40));
		// The compared sentence is exactly 30 characters long, and whatever follows it is ignored.
		// Only the first 40 characters of the source go into the failure, since the ternary text
		// alone has over a million.
		EXPECT_EQ(to_std(parser.get_error()).substr(0, 30), "The code is nested too deeply.") << to_std(text.left(40));
	}
	// What is merely long is fine.
	const auto row = [](const char *p_text) { return String(p_text).repeat(5000); };
	// Signs before a number, sums, chains of ".a" and elif branches all could be built by nesting
	// one in the next. 5000 of them must pass nevertheless, so a change that makes one of them
	// recurse under the depth limit fails here.
	for (const String &text : { "var a = [" + row("1,") + "]", "var a = " + row("- ") + "1", "var a = 1" + row(" + 1"),
				 "var a\nvar b = a" + row(".a"), "func f(_a):\n\tif _a: pass\n" + row("\telif _a: pass\n") }) {
		parser.parse(text);
		EXPECT_EQ(describe_error(parser), "") << to_std(text.left(40));
	}
}

TEST(ZBScriptWarning, PutsSymbolsInTheirPlaces) {
	const Silence silence;
	Reports reports;
	ZBScriptWarning warning;
	warning.code = ZBScriptWarning::UNUSED_ARGUMENT;
	// The order is that of the symbols, not of the message: the function comes first and the
	// argument second, though the message names the argument first. Swapped symbols would still
	// give a text, but a wrong one.
	warning.symbols = { "f", "x" };
	EXPECT_EQ(to_std(warning.get_message()),
			"The argument 'x' is never used in the function 'f'. If this is intended, prefix it with an underscore: '_x'");
	// With one symbol too few the message is empty and the failed check is reported, instead of an
	// element being read past the end.
	warning.symbols = { "f" };
	EXPECT_TRUE(warning.get_message().empty());
	EXPECT_EQ(reports.take(), "ZBScriptWarning::get_message: Condition \"symbols.size() < 2\" is true. Returned: String()");
	// WARNING_MAX is the bound of the codes and no warning, so it has no name. The line after it
	// checks that the names are still in step with the codes.
	EXPECT_TRUE(ZBScriptWarning::get_name_from_code(ZBScriptWarning::WARNING_MAX).empty());
	EXPECT_TRUE(ZBScriptWarning::get_name_from_code(ZBScriptWarning::STANDALONE_TERNARY) == "STANDALONE_TERNARY");
}
