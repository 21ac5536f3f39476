// What the parser makes of right texts: trees, with constants folded and match statements turned into tests.
#include "tests/modules/zbscript_parse.h"
#include "tests/reports.h"

#include <gtest/gtest.h>

using Parser = ZBScriptParser;
using TreeNode = Parser::Node;

// Indexed by OperatorNode's op, so the names must stand in the order of the parser's operator
// enum. An operator added in the middle of that enum needs its name at the same place here, or the
// later ones print wrongly.
static const char *const OPERATORS[] = { "CALL", "PARENT_CALL", "YIELD", "IS", "IS_BUILTIN", "INDEX", "INDEX_NAMED", "NEG", "POS", "NOT",
	"BIT_INVERT", "IN", "EQUAL", "NOT_EQUAL", "LESS", "LESS_EQUAL", "GREATER", "GREATER_EQUAL", "AND", "OR", "ADD", "SUB", "MUL", "DIV",
	"MOD", "SHIFT_LEFT", "SHIFT_RIGHT", "INIT_ASSIGN", "ASSIGN", "ASSIGN_ADD", "ASSIGN_SUB", "ASSIGN_MUL", "ASSIGN_DIV", "ASSIGN_MOD",
	"ASSIGN_SHIFT_LEFT", "ASSIGN_SHIFT_RIGHT", "ASSIGN_BIT_AND", "ASSIGN_BIT_OR", "ASSIGN_BIT_XOR", "BIT_AND", "BIT_OR", "BIT_XOR",
	"TERNARY_IF" };

// Declared early because describe() and the list helpers below call each other to walk down the
// tree.
static std::string describe(const TreeNode *p_node);

// Takes any container of node pointers. Newline nodes are left out, so the expected texts don't
// depend on how the source was broken into lines.
template <typename T>
static std::string describe_list(const T &p_nodes) {
	std::string text;
	for (const TreeNode *node : p_nodes) {
		if (node->type != TreeNode::TYPE_NEWLINE) {
			text += (text.empty() ? "" : ", ") + describe(node);
		}
	}
	return text;
}

static std::string describe_block(const Parser::BlockNode *p_block) { return "{" + describe_list(p_block->statements) + "}"; }

// KINDS is indexed by cf_type and must keep the enum's order. A match prints its compiled
// branches, one after another, as a test followed by a block; its arguments are empty in the
// expected trees, hence the bare "match()" there. The other kinds print their arguments, then the
// body and the else body if they have one.
static std::string describe_control_flow(const Parser::ControlFlowNode *p_statement) {
	static const char *const KINDS[] = { "if", "for", "while", "break", "continue", "return", "match" };
	std::string text = KINDS[p_statement->cf_type] + std::string("(") + describe_list(p_statement->arguments) + ")";
	if (p_statement->match) {
		for (const Parser::MatchNode::CompiledPatternBranch &branch : p_statement->match->compiled_pattern_branches) {
			text += " " + describe(branch.compiled_pattern) + describe_block(branch.body);
		}
		return text;
	}
	return text + (p_statement->body ? describe_block(p_statement->body) : "") +
			(p_statement->body_else ? "else" + describe_block(p_statement->body_else) : "");
}

// Turns a tree into one line of text, so that a test can compare a whole tree with a string. Node
// types without a case print as "?", which makes an unexpected node visible in the failure
// message.
static std::string describe(const TreeNode *p_node) {
	switch (p_node->type) {
		case TreeNode::TYPE_CONSTANT: {
			// Quotes set the string "b" apart from an identifier b. They are added just for a
			// constant that is itself a string: inside a constant dictionary, the string x prints
			// bare, as in {2:x}.
			const Variant &value = static_cast<const Parser::ConstantNode *>(p_node)->value;
			return to_std(value.get_type() == Variant::STRING ? String(value).quote() : String(value));
		}
		case TreeNode::TYPE_IDENTIFIER: return to_std(static_cast<const Parser::IdentifierNode *>(p_node)->name);
		case TreeNode::TYPE_SELF: return "self";
		case TreeNode::TYPE_TYPE: return to_std(Variant::get_type_name(static_cast<const Parser::TypeNode *>(p_node)->vtype));
		// A built-in function is the first argument of its CALL, which is why print(b) reads as
		// CALL(print, b). For a method the object comes first and the name second, as in
		// CALL(self, get_node, N).
		case TreeNode::TYPE_BUILT_IN_FUNCTION:
			return ZBScriptFunctions::get_func_name(static_cast<const Parser::BuiltInFunctionNode *>(p_node)->function);
		// An array node prints in the same form as a constant array, so "[1, 2]" doesn't tell
		// which of the two the parser made.
		case TreeNode::TYPE_ARRAY: return "[" + describe_list(static_cast<const Parser::ArrayNode *>(p_node)->elements) + "]";
		case TreeNode::TYPE_DICTIONARY: {
			std::string text;
			for (const Parser::DictionaryNode::Pair &pair : static_cast<const Parser::DictionaryNode *>(p_node)->elements) {
				text += (text.empty() ? "" : ", ") + describe(pair.key) + ":" + describe(pair.value);
			}
			return "{" + text + "}";
		}
		case TreeNode::TYPE_OPERATOR: {
			const Parser::OperatorNode *node = static_cast<const Parser::OperatorNode *>(p_node);
			return OPERATORS[node->op] + std::string("(") + describe_list(node->arguments) + ")";
		}
		case TreeNode::TYPE_CAST: {
			const Parser::CastNode *cast = static_cast<const Parser::CastNode *>(p_node);
			return "CAST(" + describe(cast->source_node) + ", " + to_std(cast->cast_type.to_string()) + ")";
		}
		case TreeNode::TYPE_CONTROL_FLOW: return describe_control_flow(static_cast<const Parser::ControlFlowNode *>(p_node));
		// Prints just the name and type. The first value is a statement of its own, so "var x = a"
		// reads as "var x:var, ASSIGN(x, a)", where the second var means that no type is known.
		case TreeNode::TYPE_LOCAL_VAR: {
			const Parser::LocalVarNode *local = static_cast<const Parser::LocalVarNode *>(p_node);
			return "var " + to_std(local->name) + ":" + to_std(local->datatype.to_string());
		}
		case TreeNode::TYPE_ASSERT: {
			// The message is described without a null check, so the parser must supply a node even
			// when the script gives none: assert(x) prints an empty string as its second part.
			const Parser::AssertNode *assertion = static_cast<const Parser::AssertNode *>(p_node);
			return "assert(" + describe(assertion->condition) + ", " + describe(assertion->message) + ")";
		}
		case TreeNode::TYPE_BREAKPOINT: return "breakpoint";
		default: return "?";
	}
}

class ZBScriptParserTest : public ScriptLanguageSuite {
protected:
	// Shared by all parses within a test, so its error state and parse tree are those of the
	// latest parse. Describe a tree before parsing the next text if it is needed for comparison.
	Parser parser;

	// Drops the parser's return code. Callers look at describe_error() or has_error() before they
	// rely on the tree.
	const Parser::ClassNode *parse(const String &p_code) {
		parser.parse(p_code);
		return static_cast<const Parser::ClassNode *>(parser.get_parse_tree());
	}

	// The statements of a function's body, which may use some untyped arguments.
	std::string parse_body(const std::string &p_body) {
		// The prelude gives the bodies something to refer to: a base class, the constant ONE, a
		// member, and arguments a to e, whose values are unknown while parsing and so can't be
		// folded.
		std::string code = "extends ParsedLamp\nenum {ONE = 1}\nvar member\nfunc f(a, b, c, d, e):\n";
		for (size_t start = 0; start < p_body.size();) {
			// Each line gets one more tab to put it inside f, so "if a:\n\tprint(b)" keeps its
			// inner line one level deeper. If no newline is left, find() gives npos and min() cuts
			// it to the end of the text.
			const size_t end = std::min(p_body.find('\n', start), p_body.size());
			code += "\t" + p_body.substr(start, end - start) + "\n";
			start = end + 1;
		}
		const Parser::ClassNode *tree = parse(code.c_str());
		// A text that fails to parse yields the error's description instead of a tree, so the
		// failed comparison shows the reason.
		return parser.has_error() ? describe_error(parser) : describe_list(tree->functions[0]->body->statements);
	}
};

// The operands are arguments, so nothing folds and the nesting shows which operator binds tighter.
// Unlike in C, & binds tighter than ==: "a & b == c" compares the result of a & b with c.
// Subtraction groups from the left, the ternary from the right.
TEST_F(ZBScriptParserTest, JoinsOperatorsByPrecedence) {
	const struct {
		const char *expression;
		const char *tree;
	} cases[] = {
		{ "a + b * c", "ADD(a, MUL(b, c))" },
		{ "a - b - c", "SUB(SUB(a, b), c)" },
		{ "a or b and c", "OR(a, AND(b, c))" },
		{ "a & b == c", "EQUAL(BIT_AND(a, b), c)" },
		{ "a | b ^ c & d << e", "BIT_OR(a, BIT_XOR(b, BIT_AND(c, SHIFT_LEFT(d, e))))" },
		{ "not a == b in c", "NOT(IN(EQUAL(a, b), c))" },
		{ "a * -b", "MUL(a, NEG(b))" },
		{ "- - a", "NEG(NEG(a))" },
		{ "~-a", "BIT_INVERT(NEG(a))" },
		{ "b == a is ParsedLamp", "EQUAL(b, IS(a, ParsedLamp))" },
		{ "a is int and b", "AND(IS_BUILTIN(a, int), b)" },
		{ "a if b else c if d else e", "TERNARY_IF(b, a, TERNARY_IF(d, c, e))" },
		{ "a.b.c[0].d(e)", "CALL(INDEX(INDEX_NAMED(INDEX_NAMED(a, b), c), 0), d, e)" },
		{ "(a\n+ b) as int", "CAST(ADD(a, b), int)" },
		{ "$A/'b c'/D", "CALL(self, get_node, A/b c/D)" },
		{ ".get_energy()", "PARENT_CALL(get_energy)" },
		{ "yield(a, 'b')", "YIELD(a, \"b\")" },
		{ "yield()", "YIELD()" },
		{ "{a = 1, b: 2, 'c': [d,],}", "{\"a\":1, b:2, \"c\":[d]}" },
		{ "Array()", "[]" },
		{ "Vector2.ZERO", "(0, 0)" },
		{ "a + member.if", "ADD(a, INDEX_NAMED(member, if))" },
	};
	for (const auto &[expression, tree] : cases) {
		EXPECT_EQ(parse_body("return " + std::string(expression)), "return(" + std::string(tree) + ")") << expression;
	}
}

// Folding needs constant operands and an operation that may run early. randf() stays a call
// because its value differs from run to run. A cast stops it too: "(1 + 2) as int" keeps even its
// inner sum. In Vector2().normalized() the constructor becomes a value, but the method call stays.
TEST_F(ZBScriptParserTest, FoldsWhatIsConstant) {
	const struct {
		const char *expression;
		const char *tree;
	} cases[] = {
		{ "1 + 2 * 3", "7" },
		{ "a + 2 * 3", "ADD(a, 6)" },
		{ "[1, 1 + 1]", "[1, 2]" },
		{ "Vector2(1, 2).x", "1" },
		{ "sqrt(4)", "2" },
		{ "randf()", "CALL(randf)" },
		{ "1 if true else 2", "1" },
		{ "1 if a else 2", "TERNARY_IF(a, 1, 2)" },
		{ "(1 + 2) as int", "CAST(ADD(1, 2), int)" },
		{ "'abc'[1]", "\"b\"" },
		{ "Vector2().normalized()", "CALL((0, 0), normalized)" },
	};
	for (const auto &[expression, tree] : cases) {
		EXPECT_EQ(parse_body("return " + std::string(expression)), "return(" + std::string(tree) + ")") << expression;
	}
	// C is worked out through two enums. In E, P is 0, Q is set to 5 and R follows with 6. In the
	// unnamed enum, S takes A's value 2 and T follows with 3. E.R + T is therefore 6 + 3 = 9.
	const Parser::ClassNode *tree =
			parse("const A = 2\nconst B = [A, {A: 'x'}]\nenum E {P, Q = 5, R}\nenum {\n\tS = A,\n\tT,\n}\nconst C = E.R + T");
	ASSERT_EQ(describe_error(parser), "");
	EXPECT_EQ(describe(tree->constant_expressions["B"].expression), "[2, {2:x}]");
	EXPECT_EQ(describe(tree->constant_expressions["E"].expression), "{P:0, Q:5, R:6}");
	EXPECT_EQ(describe(tree->constant_expressions["C"].expression), "9");
}

// In "if a: print(b); print(c)" the semicolon ends the one-line body, so print(c) runs whatever a
// is. An elif becomes an if nested in the else block. A variable with a type but no value gets an
// assignment of that type's default, such as 0 or [].
TEST_F(ZBScriptParserTest, GroupsStatementsByIndentation) {
	const struct {
		const char *body;
		const char *tree;
	} cases[] = {
		{ "if a: print(b); print(c)", "if(a){CALL(print, b)}, CALL(print, c)" },
		{ "if a:\n\n\tprint(b)\n\nelif c:\n\tprint(d)\nelse:\n\tprint(e)\nprint(1)",
				"if(a){CALL(print, b)}else{if(c){CALL(print, d)}else{CALL(print, e)}}, CALL(print, 1)" },
		{ "while a:\n\tif b:\n\t\tbreak\n\tcontinue", "while(a){if(b){break()}, continue()}" },
		{ "pass; var x = a\nx += 1\nbreakpoint\nassert(x)", "var x:var, ASSIGN(x, a), ASSIGN_ADD(x, 1), breakpoint, assert(x, \"\")" },
		{ "var x: int\nvar y: Array\nvar z := 2", "var x:int, ASSIGN(x, 0), var y:Array, ASSIGN(y, []), var z:int, ASSIGN(z, 2)" },
		{ "for i in a: print(i)", "for(i, a){CALL(print, i)}" },
		// Counted, never made into an array.
		{ "for i in range(2.9): print(i)", "for(i, 2){CALL(print, i)}" },
		{ "for i in range(16777217): print(i)", "for(i, 16777217){CALL(print, i)}" },
		{ "for i in range(a): print(i)", "for(i, CALL(int, a)){CALL(print, i)}" },
		{ "for i in range(1, a): print(i)", "for(i, CALL(range, 1, a)){CALL(print, i)}" },
		{ "a.b = c", "ASSIGN(INDEX_NAMED(a, b), c)" },
	};
	// In the range() rows, one argument becomes a plain count: 2.9 is cut to 2, and a non-constant
	// goes through int(). 16777217 is 2^24 + 1, which a 32-bit float can't hold, so the row fails
	// if the count loses precision. With two arguments the range call stays.
	for (const auto &[body, tree] : cases) {
		EXPECT_EQ(parse_body(body), tree) << body;
	}
}

// The branches compare against #match_value, which stands for the value being matched. The type
// test comes first in each AND, so values of different types are never compared. An array or
// dictionary pattern then checks the size: "equal" for a closed pattern, "at least" for one ending
// in "..". A key is looked up with has() before its value is read.
TEST_F(ZBScriptParserTest, TurnsMatchesIntoTests) {
	const struct {
		const char *branches;
		const char *tests;
	} cases[] = {
		{ "\t1, 'b': pass",
				" OR(AND(EQUAL(CALL(typeof, #match_value), CALL(typeof, 1)), EQUAL(1, #match_value)), "
				"AND(EQUAL(CALL(typeof, #match_value), CALL(typeof, \"b\")), EQUAL(\"b\", #match_value))){}" },
		{ "\tvar x: print(x)", " True{var x:var, ASSIGN(x, #match_value), CALL(print, x)}" },
		{ "\t[_, var x, ..]:\n\t\tprint(x)",
				" AND(AND(AND(EQUAL(CALL(typeof, #match_value), TYPE_ARRAY), GREATER_EQUAL(CALL(#match_value, size), 2)), True), True)"
				"{var x:var, ASSIGN(x, INDEX(#match_value, 1)), CALL(print, x)}" },
		{ "\t{'k', ..}: pass",
				" AND(AND(EQUAL(CALL(typeof, #match_value), TYPE_DICTIONARY), GREATER_EQUAL(CALL(#match_value, size), 1)), "
				"CALL(#match_value, has, \"k\")){}" },
		{ "\t{'k': 2}: pass",
				" AND(AND(EQUAL(CALL(typeof, #match_value), TYPE_DICTIONARY), EQUAL(CALL(#match_value, size), 1)), "
				"AND(CALL(#match_value, has, \"k\"), AND(EQUAL(CALL(typeof, INDEX(#match_value, \"k\")), CALL(typeof, 2)), "
				"EQUAL(2, INDEX(#match_value, \"k\"))))){}" },
	};
	// In the array row, "_" and "var x" accept anything and add just True. The variable is
	// declared at the start of the branch's block and filled from index 1, its place in the
	// pattern.
	for (const auto &[branches, tests] : cases) {
		EXPECT_EQ(parse_body("match a:\n" + std::string(branches)), "match()" + std::string(tests)) << branches;
	}
	// Of a known type, no test of the type is left.
	EXPECT_EQ(parse_body("var n := 2\nmatch n:\n\tONE: pass"), "var n:int, ASSIGN(n, 2), match() EQUAL(ONE, #match_value){}");
}

TEST_F(ZBScriptParserTest, ReadsClasses) {
	// The ninth line holds "master static", and the error points at its eighth column, where
	// "static" begins after "master ".
	const Parser::ClassNode *tree = parse("tool\nextends ParsedLamp\nclass_name Torch, 'icon.png'\n"
										  "signal lit(by: String, at)\n"
										  "remote var fuel := 5 setget set_fuel, get_fuel\n"
										  "onready var n = $N\n"
										  "func _init(a, b := 2.5).():\n\tprint(a, b)\n"
										  "master static func help(x: Inner.Deep = null) -> int: return 1\n"
										  "func set_fuel(v): fuel = v\n"
										  "func get_fuel(): return fuel\n"
										  "class Inner extends Resource:\n\tclass Deep:\n\t\tvar x = 1\n\tvar y\n"
										  "class Other extends Inner.Deep: pass");
	// A static function can't follow a network keyword.
	EXPECT_EQ(describe_error(parser), "9:8 Expected \"var\" or \"func\".");

	// Here help() is static without a network keyword, and the whole text must parse. The last
	// signal follows the inner classes and has no newline after it.
	tree = parse("tool\nextends ParsedLamp\nclass_name Torch, 'icon.png'\n"
				 "signal lit(by: String, at)\n"
				 "remote var fuel := 5 setget set_fuel, get_fuel\n"
				 "onready var n = $N\n"
				 "func _init(a, b := 2.5).():\n\tprint(a, b)\n"
				 "static func help(_x: Inner.Deep = null) -> int: return 1\n"
				 "puppetsync func set_fuel(v): fuel = v\n"
				 "func get_fuel(): return fuel\n"
				 "class Inner extends Resource:\n\tclass Deep: var x = 1; func f():\n\t\t\tpass\n\tvar y\n"
				 "class Other extends Inner.Deep: pass\n"
				 "signal last");
	ASSERT_EQ(describe_error(parser), "");
	EXPECT_TRUE(parser.is_tool_script());
	EXPECT_TRUE(tree->name == "Torch");
	EXPECT_EQ(to_std(tree->base_type.to_string()), "ParsedLamp");
	EXPECT_EQ(tree->signals[0].arguments.size(), 2);
	EXPECT_EQ(to_std(tree->signals[0].arguments[0].second.to_string()), "String");

	EXPECT_EQ(tree->variables[0].rpc_mode, RPC_MODE_REMOTE);
	EXPECT_EQ(to_std(tree->variables[0].data_type.to_string()), "int");
	// Initial values of members go into one of two blocks: the plain ones into initializer, the
	// onready ones into ready. The get_node call for n must therefore not turn up in the first.
	EXPECT_EQ(describe_block(tree->initializer), "{INIT_ASSIGN(fuel, 5)}");
	EXPECT_EQ(describe_block(tree->ready), "{INIT_ASSIGN(n, CALL(self, get_node, N))}");

	// Static functions are kept in a list of their own, so help() takes no index here: functions
	// holds _init, set_fuel and get_fuel in that order.
	const Parser::FunctionNode *init = tree->functions[0];
	// The ".()" in the header of _init becomes a call of the parent's _init, placed before the
	// body's own statements.
	EXPECT_EQ(describe_block(init->body), "{PARENT_CALL(_init), CALL(print, a, b)}");
	// Has an entry just for b, the one argument with a default, while argument_types below is
	// indexed by the argument's position, so b is 1 there.
	EXPECT_EQ(describe_list(init->default_values), "ASSIGN(b, 2.5)");
	EXPECT_EQ(to_std(init->argument_types[1].to_string()), "float");
	EXPECT_EQ(tree->functions[1]->rpc_mode, RPC_MODE_PUPPETSYNC);
	EXPECT_EQ(tree->functions[2]->rpc_mode, RPC_MODE_DISABLED);
	EXPECT_EQ(to_std(tree->static_functions[0]->argument_types[0].to_string()), "Deep");

	EXPECT_EQ(to_std(tree->subclasses[0]->base_type.to_string()), "Resource");
	// Compares node pointers: the base of Other must be the very node parsed for Deep, not a copy
	// or a name still to be looked up.
	EXPECT_EQ(tree->subclasses[1]->base_type.class_type, tree->subclasses[0]->subclasses[0]);
	// A class that begins on its header's line ends with it.
	EXPECT_EQ(tree->subclasses[0]->variables.size(), 1);
	// Two signals show that "signal last", after both inner classes, went to the outer class.
	EXPECT_EQ(tree->signals.size(), 2);
}

// A lone number is the upper limit of a range that starts at 0: "export(int, 10)" gives "0,10". An
// enum's names are split into words and carry their values, "Small One:0", but as FLAGS the values
// are left out. A "<" in a choice is escaped as "&lt;".
TEST_F(ZBScriptParserTest, DescribesExportedProperties) {
	const struct {
		const char *declaration;
		Variant::Type type;
		int hint;
		const char *hint_string;
	} cases[] = {
		{ "export var a: int", Variant::INT, PROPERTY_HINT_NONE, "" },
		{ "export var a = 'x'", Variant::STRING, PROPERTY_HINT_NONE, "" },
		{ "export var a: ParsedLamp", Variant::OBJECT, PROPERTY_HINT_RESOURCE_TYPE, "ParsedLamp" },
		{ "export(ParsedLamp) var a", Variant::OBJECT, PROPERTY_HINT_RESOURCE_TYPE, "ParsedLamp" },
		{ "export(int) var a", Variant::INT, PROPERTY_HINT_NONE, "" },
		{ "export(int, 10) var a", Variant::INT, PROPERTY_HINT_RANGE, "0,10" },
		{ "export(float,\n-1, 1, 0.5) var a", Variant::REAL, PROPERTY_HINT_RANGE, "-1,1,0.5" },
		{ "export(float, EXP, 1, 100) var a", Variant::REAL, PROPERTY_HINT_EXP_RANGE, "1,100" },
		{ "export(int, EASE) var a", Variant::INT, PROPERTY_HINT_EXP_EASING, "" },
		{ "export(int, FLAGS, 'A', 'B') var a", Variant::INT, PROPERTY_HINT_FLAGS, "A,B" },
		{ "export(int, LAYERS_3D_PHYSICS) var a", Variant::INT, PROPERTY_HINT_LAYERS_3D_PHYSICS, "" },
		{ "export(String, 'a', '<') var a", Variant::STRING, PROPERTY_HINT_ENUM, "a,&lt;" },
		{ "export(String, FILE, '*.txt') var a", Variant::STRING, PROPERTY_HINT_FILE, "*.txt" },
		{ "export(Color, RGB) var a", Variant::COLOR, PROPERTY_HINT_COLOR_NO_ALPHA, "" },
		{ "export(Kind) var a", Variant::INT, PROPERTY_HINT_ENUM, "Small One:0,Big:1" },
		{ "export(Kind, FLAGS) var a", Variant::INT, PROPERTY_HINT_FLAGS, "Small One,Big" },
		{ "export(Array, int, 0, 10) var a", Variant::ARRAY, 24, "2/1:0,10" },
		{ "export(Array, Array, String) var a", Variant::ARRAY, 24, "19:4:" },
		{ "export(Array, ParsedLamp) var a", Variant::ARRAY, 24, "17/17:ParsedLamp" },
	};
	for (const auto &[declaration, type, hint, hint_string] : cases) {
		const Parser::ClassNode *tree = parse("enum Kind {SmallOne, Big}\n" + String(declaration));
		// An assertion, not an expectation, because the lines below read variables[0], which a
		// failed parse may not have filled.
		ASSERT_EQ(describe_error(parser), "") << declaration;
		const PropertyInfo &info = tree->variables[0].export_info;
		EXPECT_TRUE(info.name == "a");
		EXPECT_EQ(info.type, type) << declaration;
		EXPECT_EQ(int(info.hint), hint) << declaration;
		EXPECT_EQ(to_std(info.hint_string), hint_string) << declaration;
	}
}

// The parser wraps a value in convert() where an int meets a declared float; the 3 is the type
// number for float. No call is added where the types already agree, as for b: int = 3 and m = l.
// The call stays in the tree even when the value is constant, as in convert(1, 3).
TEST_F(ZBScriptParserTest, ConvertsValuesToDeclaredTypes) {
	const Parser::ClassNode *tree =
			parse("var m: float = 1\nfunc f(a: float = 2, b: int = 3):\n\tvar l: float = a as int\n\tl = b\n\tm = l\n");
	ASSERT_EQ(describe_error(parser), "");
	EXPECT_EQ(describe_block(tree->initializer), "{INIT_ASSIGN(m, CALL(convert, 1, 3))}");
	EXPECT_EQ(describe_list(tree->functions[0]->default_values), "ASSIGN(a, CALL(convert, 2, 3)), ASSIGN(b, 3)");
	EXPECT_EQ(describe_block(tree->functions[0]->body),
			"{var l:float, ASSIGN(l, CALL(convert, CAST(a, int), 3)), ASSIGN(l, CALL(convert, b, 3)), ASSIGN(m, l)}");
}

TEST_F(ZBScriptParserTest, ParsesStoredTokensToTheSameTree) {
	const String code = "extends ParsedLamp\nconst C = [1, 'x']\nfunc f(a):\n\tif a > C[0]:\n\t\treturn $B\n\treturn {a: C}\n";
	// Kept as text because the same parser is used again on the next line, for the stored tokens.
	const std::string tree = describe_block(parse(code)->functions[0]->body);
	ASSERT_EQ(parser.parse_tokens(ZBScriptTokenizerBuffer::parse_code_string(code)), OK);
	EXPECT_EQ(describe_block(static_cast<const Parser::ClassNode *>(parser.get_parse_tree())->functions[0]->body), tree);

	const Silence silence;
	// Three bytes that don't form a token buffer must be refused through the return value and also
	// leave the parser in its error state.
	EXPECT_EQ(parser.parse_tokens(Vector<uint8_t>{ 1, 2, 3 }), ERR_INVALID_DATA);
	EXPECT_TRUE(parser.has_error());
}

TEST_F(ZBScriptParserTest, ListsDependenciesWithoutLoadingThem) {
	const char *code = "extends 'base.qs'\nvar a = preload('../x/a.png')\nvar b: Nothing\n";
	ASSERT_EQ(parser.parse(code, "res://dir/sub", true, "", false, nullptr, true), OK);
	std::string paths;
	for (const String &path : parser.get_dependencies()) {
		paths += to_std(path) + " ";
	}
	EXPECT_EQ(paths, "res://dir/sub/base.qs res://dir/x/a.png ");
}
