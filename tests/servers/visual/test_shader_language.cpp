/*
 * Feeds shader sources to the parser and compares what comes out as text: either the syntax tree
 * or the first error. The helper compile() runs the parser with the tables of a shader mode,
 * declare() adds the header and drops the line number, and parse() wraps statements in a function
 * with ready variables and prints their trees. One parser serves a whole test, so each compile
 * also checks that nothing of the last source is left, and a tree must be looked at before the
 * next source is compiled.
 */
#include "core/math/transform.h"
#include "core/math/transform_2d.h"
#include "servers/visual/rasterizer/rasterizer_headless.h"
#include "servers/visual/shader_language/shader_types.h"
#include "servers/visual/visual_server_raster.h"
#include "tests/reports.h"

#include <gtest/gtest.h>

using Language = ShaderLanguage;

static std::string to_std(const String &p_text) { return p_text.utf8().get_data(); }

// A tree as text: operators before their operands in parentheses, statements in braces.
static std::string describe(const Language::Node *p_node);

// Takes any container whose items turn into node pointers, such as the lists of statements and
// arguments. The separator goes in front of an item once there is text, so none is left at either
// end.
template <typename T>
static std::string describe_all(const T &p_nodes, const char *p_separator) {
	std::string text;
	for (const Language::Node *node : p_nodes) {
		text += (text.empty() ? "" : p_separator) + describe(node);
	}
	return text;
}

// Prints the type and then the components, as in "vec2:1:2". The values are unions, so the type
// decides which member is read. This relies on the order of the types: from TYPE_FLOAT on they are
// real, from TYPE_UINT on unsigned, and before that signed. Booleans fall into the last group and
// print as 0 or 1.
static std::string describe_constant(const Language::ConstantNode *p_constant) {
	std::string text = to_std(Language::get_datatype_name(p_constant->datatype));
	for (const Language::ConstantNode::Value value : p_constant->values) {
		const bool is_real = p_constant->datatype >= Language::TYPE_FLOAT;
		text += ":" +
				to_std(is_real												  ? rtos(value.real)
								: p_constant->datatype >= Language::TYPE_UINT ? uitos(value.uint)
																			  : itos(value.sint));
	}
	return text;
}

static std::string describe(const Language::Node *p_node) {
	switch (p_node->type) {
		case Language::Node::TYPE_CONSTANT: return describe_constant(static_cast<const Language::ConstantNode *>(p_node));
		case Language::Node::TYPE_VARIABLE: return to_std(static_cast<const Language::VariableNode *>(p_node)->name);
		case Language::Node::TYPE_BLOCK:
			return "{" + describe_all(static_cast<const Language::BlockNode *>(p_node)->statements, "; ") + "}";
		case Language::Node::TYPE_OPERATOR: {
			const Language::OperatorNode *op = static_cast<const Language::OperatorNode *>(p_node);
			// In calls and constructors the name is already the first argument, so no operator is
			// put in front: half(2) prints as "(half float:2)" but a + b as "(+ a b)".
			const bool is_call = op->op == Language::OP_CALL || op->op == Language::OP_CONSTRUCT;
			return "(" + (is_call ? "" : to_std(Language::get_operator_text(op->op)) + " ") + describe_all(op->arguments, " ") + ")";
		}
		case Language::Node::TYPE_MEMBER: {
			const Language::MemberNode *member = static_cast<const Language::MemberNode *>(p_node);
			return describe(member->owner) + "." + to_std(member->name);
		}
		case Language::Node::TYPE_ARRAY: {
			const Language::ArrayNode *array = static_cast<const Language::ArrayNode *>(p_node);
			// An array node holds either an index or a call behind a dot. When there is no index,
			// the call must be there.
			return to_std(array->name) +
					(array->index_expression ? "[" + describe(array->index_expression) + "]" : "." + describe(array->call_expression));
		}
		case Language::Node::TYPE_VARIABLE_DECLARATION: {
			const Language::VariableDeclarationNode *node = static_cast<const Language::VariableDeclarationNode *>(p_node);
			// A line that declares several variables has to arrive as one node for each of them.
			// The count in parse() depends on that.
			EXPECT_EQ(node->declarations.size(), 1);
			const Language::Node *value = node->declarations[0].initializer;
			return (node->is_const ? "const " : "") + to_std(Language::get_datatype_name(node->datatype)) + " " +
					to_std(node->declarations[0].name) + (value ? " = " + describe(value) : "");
		}
		case Language::Node::TYPE_ARRAY_DECLARATION: {
			const Language::ArrayDeclarationNode *node = static_cast<const Language::ArrayDeclarationNode *>(p_node);
			const Language::ArrayDeclarationNode::Declaration &array = node->declarations[0];
			return to_std(Language::get_datatype_name(node->datatype)) + " " + to_std(array.name) + "[" + std::to_string(array.size) + "]" +
					(array.initializer.empty() ? "" : " = " + describe_all(array.initializer, ", "));
		}
		case Language::Node::TYPE_CONTROL_FLOW: {
			// Indexed with the operation of the node, so the names must stay in the order of that
			// enum.
			static constexpr const char *NAMES[] = { "if", "return", "for", "while", "do", "break", "switch", "case", "default", "continue",
				"discard" };
			const Language::ControlFlowNode *flow = static_cast<const Language::ControlFlowNode *>(p_node);
			std::string text = NAMES[flow->operation];
			// Expressions come before blocks, whatever the order in the source. A for loop
			// therefore prints its condition and its step, then a block with the declaration of
			// the counter, then its body.
			text += flow->expressions.empty() ? "" : " " + describe_all(flow->expressions, "; ");
			return text + (flow->blocks.empty() ? "" : " " + describe_all(flow->blocks, " "));
		}
		default: return "?";
	}
}

// Holds the tables and one parser for a test, with helpers that go from a whole source down to
// single statements. The cases compare exact texts, so a change of a message or of the printed
// form shows up here.
class ShaderLanguageTest : public testing::Test {
protected:
	ShaderTypes types;
	ShaderLanguage parser;

	// Empty when the source is sound, else the line and the message.
	std::string compile(const String &p_source, VisualServer::ShaderMode p_mode = VisualServer::SHADER_SPATIAL) {
		const Error err = parser.compile_source(p_source, types.get_functions(p_mode), types.get_modes(p_mode), types.get_types());
		// Checked for every source that passes through: a message and a line exist exactly when
		// there is an error. A parser that kept its last error would be caught here.
		EXPECT_EQ(err == OK, parser.get_error_text().empty());
		EXPECT_EQ(err == OK, parser.get_error_line() == 0);
		return err == OK ? "" : std::to_string(parser.get_error_line()) + ": " + to_std(parser.get_error_text());
	}

	// The same for what stands at the top level, without the line.
	std::string declare(const std::string &p_source) {
		const std::string result = compile(("shader_type spatial;" + p_source).c_str());
		// Cuts behind the first blank, so "1: Expected ';'" becomes "Expected ';'". For an empty
		// result find() gives npos, adding one wraps it to 0, and the empty text is returned.
		return result.substr(std::min(result.size(), result.find(' ') + 1));
	}

	// The statements of a function that has a few variables and neighbours, or the message.
	std::string parse(const std::string &p_statements) {
		// What the statements may use. The function fragment() must come last, because its body is
		// fetched as that of the last function, and it is left open here for the statements to
		// follow. As everything stands in one line, a case that ends in a // comment needs its own
		// line break, or the closing brace would be swallowed.
		static constexpr const char *DECLARATIONS =
				"const int FIVE = 5; uniform float uni; uniform sampler2D tex; varying vec3 vary; varying float many[4];"
				"float half(float x) { return x * 0.5; }"
				"void give(out vec2 a, inout float b, float c) { a = vec2(b); b = c; }"
				"void nothing() {}"
				"void fragment() {"
				"float a, b, f; int i, j; uint u; bool c, d; vec2 v2; vec3 v3; vec4 v4; ivec2 iv; mat2 m2; mat3 m3; mat4 m4; bvec2 bv; int "
				"arr[4];";
		// One statement for each variable declared in fragment(): a, b and f make 3, i and j 5, u
		// 6, c and d 8, the three vectors 11, iv 12, the matrices 15, bv 16 and arr 17. A variable
		// added above has to be counted here, or it shows up in front of every result.
		static constexpr int VARIABLE_COUNT = 17;
		const std::string message = declare(DECLARATIONS + p_statements + "}");
		if (!message.empty()) {
			return message;
		}
		const Language::FunctionNode *function = parser.get_shader()->functions[parser.get_shader()->functions.size() - 1].function;
		// A copy of the list, so taking the declarations off the front leaves the tree of the
		// parser whole.
		List<Language::Node *> statements = function->body->statements;
		for (int i = 0; i < VARIABLE_COUNT; ++i) {
			statements.pop_front();
		}
		return describe_all(statements, "; ");
	}

	// A source with either its printed tree or the message it must be refused with. The two can't
	// be mixed up, as messages are plain sentences.
	struct Case {
		const char *source;
		const char *result;
	};
	void expect_parsed(std::initializer_list<Case> p_cases) {
		for (const Case &test : p_cases) {
			EXPECT_EQ(parse(test.source), test.result) << test.source;
		}
	}
	void expect_declared(std::initializer_list<Case> p_cases) {
		for (const Case &test : p_cases) {
			EXPECT_EQ(declare(test.source), test.result) << test.source;
		}
	}
};

// Where a number ends and what it is worth. Hexadecimals are read as 32 bits, so 0xFFFFFFFF is -1
// and one digit more is refused. The sign in 1e-2+f belongs to the exponent, while the plus ends
// the number. There is no suffix for unsigned numbers: in 1u the number ends before the letter,
// which then stands where a semicolon should be.
TEST_F(ShaderLanguageTest, ReadsNumbers) {
	expect_parsed({
			{ "i = 0x1F; i = 007; i = 0xFFFFFFFF;", "(= i int:31); (= i int:7); (= i int:-1)" },
			{ "f = 1.5; f = .5; f = 5.; f = 1e2; f = 2f; f = 1.0f;",
					"(= f float:1.5); (= f float:0.5); (= f float:5); (= f float:100); (= f float:2); (= f float:1)" },
			{ "i = 99999999999999999999999999;", "(= i int:0)" },
			{ "i = 0x100000000;", "Invalid (hexadecimal) numeric constant" },
			{ "i = 0x;", "Invalid (hexadecimal) numeric constant" },
			{ "i = 00x1;", "Invalid numeric constant" },
			{ "f = 1e5f;", "Invalid numeric constant" },
			{ "f = 1.0.0;", "Invalid numeric constant" },
			{ "f = 1.5e;", "Invalid (float) numeric constant" },
			{ "f = 1e-2+f;", "(= f (+ float:0.01 f))" },
			{ "f = 1.0ff;", "Invalid (float) numeric constant" },
			{ "i = 1u;", "Expected ';' after statement" },
	});
}

// Comments of both kinds vanish, also across lines. Operators must be written in one piece: the
// first two shifts pass, while "< =" are two tokens and the second is no expression. In names
// "dus_" is read as "_", so findus_x and fin_x are the same variable.
TEST_F(ShaderLanguageTest, ReadsTokens) {
	expect_parsed({
			{ "i = /* a\n comment */ j - -1; // to the end\n", "(= i (- j (- int:1)))" },
			{ "iv.x<<=1; i<<=1; c = i< =2;", "Expected expression, found: OP_ASSIGN" },
			// The compilers write "_dus_" for double underscores.
			{ "int findus_x = 1; fin_x = 2;", "int fin_x = int:1; (= fin_x int:2)" },
			{ "i = 1 # 2;", "Tokenizer: Unknown character #35: '#'" },
			{ "i = \f 2;", "Tokenizer: Unknown character #12" },
			{ "f = 1.5 foo;", "Expected ';' after statement" },
	});
	// The line is that of the token read last, whatever looked ahead before.
	EXPECT_EQ(compile("/*\n\n*/shader_type\nspatial;\n\nvoid fragment() {\n\tfloat a = 1.0\n\n\tfloat b;\n}\n"),
			"9: Expected ',' or ';' after variable");
	// The unknown name stands in the third line and the semicolon in the fourth, so a line taken
	// from a token that was merely peeked at would be one too high. In the source after it, the
	// wrong operand itself stands in the fourth line.
	EXPECT_EQ(compile("shader_type spatial;\nvoid fragment() {\n\tALBEDO = wrong\n;}\n"), "3: Unknown identifier in expression: wrong");
	EXPECT_EQ(compile("shader_type spatial;\nvoid fragment() {\n\tALBEDO = vec3(1.0) +\n 1;\n}\n"),
			"4: Invalid arguments to operator '+' :vec3 and int");

	String split = "shader_type spatial; wrong";
	// Puts a zero in place of the blank before "wrong". The source ends there for the parser,
	// although the string is longer, so the word is never read.
	split.set(20, 0);
	EXPECT_EQ(compile(split), "");
	// An editor's cursor is no fault within a name.
	EXPECT_EQ(compile(String("shader_type spatial; void fragment() { ALB") + String::chr(0xFFFF) + "EDO = vec3(" + String::chr(0xFFFF) +
					  "1.0); }"),
			"");
}

// The brackets in the results show what was joined first. Shifts bind closer than comparisons, <
// closer than ==, & closer than ^, that closer than |, and && closer than ||. Operators of equal
// rank join from the left, and so do assignments here: a = b = f is read as (a = b) = f. Signs in
// front belong to their operand, so -v2.x negates the member.
TEST_F(ShaderLanguageTest, JoinsOperatorsByPriority) {
	expect_parsed({
			{ "f = a + b * f - a;", "(= f (- (+ a (* b f)) a))" },
			{ "c = a < b == c && d || i << 1 > j;", "(= c (|| (&& (== (< a b) c) d) (> (<< i int:1) j)))" },
			{ "i = i & j ^ i | j;", "(= i (| (^ (& i j) i) j))" },
			{ "f = -v2.x + - -a * +b;", "(= f (+ (- v2.x) (* (- (- a)) b)))" },
			{ "c = !!d; i = ~-++j; j++; --i;", "(= c (! (! d))); (= i (~ (- (++ j)))); (++ j); (-- i)" },
			{ "f = c ? a : b; f = c ? a : (d ? a : b);", "(= f (? c a b)); (= f (? c a (? d a b)))" },
			{ "a = b = f;", "(= (= a b) f)" },
			{ "v3.xy = v4.ra; v4.wzyx.x = m3[1].z; m2[0] *= m2;",
					"(= v3.xy v4.ra); (= v4.wzyx.x (index m3 int:1).z); (*= (index m2 int:0) m2)" },
			{ "arr[i + 1] = arr.length() + 1;", "(= arr[(+ i int:1)] arr.(+ (length) int:1))" },
	});
}

// One mistake in each source, and the message that is found first. Conditions join from the left
// as well: c ? a : d ? a : b starts with c ? a : d, whose two sides are a float and a bool, and
// fails. This is why the sound case in the test above has brackets. "v3.1" is no member but the
// name v3 followed by the number .1.
TEST_F(ShaderLanguageTest, RefusesExpressions) {
	expect_parsed({
			{ "f = c ? a : d ? a : b;", "Invalid argument to ternary ?: operator: bool and float and bool" },
			{ "f = c ? d ? a : b : a;", "Missing matching ':' for select operator" },
			{ "c ? a = 1.0 : b;", "Missing matching ':' for select operator" },
			{ "f = a : b;", "Missing matching ':' for select operator" },
			{ "f = void;", "Void value not allowed in Expression" },
			{ "f = ;", "Expected expression, found: SEMICOLON" },
			{ "f = 1.5 + return;", "Expected expression, found: CF_RETURN" },
			{ "f = (a + b;", "Expected ')' in expression" },
			{ "f = a ! b;", "Invalid token for operator: OP_NOT" },
			{ "f = what;", "Unknown identifier in expression: what" },
			{ "f = half;", "Can't use function as identifier: half" },
			{ "f = vec2 * a;", "Expected '(' after type name" },
			{ "f = half(a b);", "Expected ',' or ')' after argument" },
			{ "f = v3.w;", "Invalid member for vec3 expression: .w" },
			{ "f = v3.xyzxy;", "Invalid member for vec3 expression: .xyzxy" },
			{ "f = m3.x;", "Invalid member for mat3 expression: .x" },
			{ "v3.1;", "Expected ';' after statement" },
			{ "f = v3.(a);", "Expected identifier as member" },
			{ "f = m2[2];", "Index out of range (0-1)" },
			{ "f = v4[-1];", "Index out of range (0-3)" },
			{ "f = v4[i];", "Only integer constants are allowed as index at the moment" },
			{ "f = v4[1.0];", "Only integer datatypes are allowed for indexing" },
			{ "f = a[0];", "Object of type 'float' can't be indexed" },
			{ "f = v4[0;", "Expected ']' after indexing expression" },
			{ "i = arr[4];", "Index [4] out of range [0..3]" },
			{ "i = arr[a];", "Only integer expressions are allowed for indexing" },
			{ "i = arr[1;", "Expected ']'" },
			{ "i = arr;", "Expected '[' or '.'" },
			{ "i = arr.length() + j;", "Unknown identifier in expression: j" },
			{ "i = arr.length;", "Unknown identifier in expression: length" },
			{ "c++;", "Invalid base type for increment/decrement operator" },
			{ "a++ ++;", "Invalid use of increment/decrement operator in constant expression." },
			{ "++1;", "Can't use increment/decrement operator in constant expression." },
			{ "c = !a;", "Invalid arguments to unary operator '!' :float" },
			{ "c = v2 + v3;", "Invalid arguments to operator '+' :vec2 and vec3" },
			// The stronger operator is looked at first.
			{ "f = c + i * a;", "Invalid arguments to operator '*' :int and float" },
			{ "uni = 1.0;", "Assignment to uniform." },
			{ "vary = v3;", "Varyings can only be assigned in vertex function." },
			{ "many[1] = a;", "Varyings can only be assigned in vertex function." },
			{ "FIVE = 1;", "Constants cannot be modified." },
			{ "const float k = 1.0; k += a;", "Constants cannot be modified." },
			{ "const int k[1] = {1}; k[0] = 2;", "Constants cannot be modified." },
			{ "TIME = 1.0;", "Constants cannot be modified." },
			{ "v3.xyx = v3;", "A component can't be assigned twice." },
			{ "v3.rr += v2;", "A component can't be assigned twice." },
			{ "half(a) = 1.0;", "Assignment to function." },
			{ "a + b = 1.0;", "Assignment to constant expression." },
			{ "1.0 = a;", "Assignment to constant expression." },
	});
	// Refused above within fragment(), allowed here: varyings are written in the vertex function
	// and merely read afterwards.
	EXPECT_EQ(declare("varying float many[2]; void vertex() { many[1] = 2.0; }"), "");
}

// Samples of which types go with which operator. The rules aren't symmetric: a single integer may
// follow an integer vector in % and &, but not stand before it, and a matrix may be multiplied in
// place but not added to in place. Booleans have no arithmetic, yet their vectors do.
TEST_F(ShaderLanguageTest, ChecksOperandTypes) {
	// What stands before the colon is sound, what stands behind it is refused.
	static constexpr const char *SOUND[] = { "bv + bv", "-bv", "v3 * a", "a * v3", "m3 * v3", "v3 * m3", "m2 + m2", "m2 / a", "iv + i",
		"iv % i", "iv << iv", "iv & iv", "~iv", "u % u", "v2 == v2", "tex == tex", "m2 *= m2", "m2 *= a", "v3 *= m3", "v3 += a", "iv &= i",
		"iv %= iv", "c && d", "c ? m2 : m2" };
	static constexpr const char *REFUSED[] = { "c + d", "-c", "-m4", "m4 * v3", "i * a", "i % iv", "a % a", "iv & i", "i & iv", "v2 < v2",
		"c < d", "m2 += m2", "a += v3", "m3 *= v3", "bv * c", "a && c", "i ? a : b", "c ? a : i", "c |= d", "~a", "iv + u" };
	for (const char *expression : SOUND) {
		// A tree begins with the bracket of its operator, a message with a letter, so one
		// character is enough.
		EXPECT_EQ(parse(std::string(expression) + ";")[0], '(') << expression;
	}
	for (const char *expression : REFUSED) {
		// These 16 characters are common to the messages about operators, "Invalid arguments to
		// ...", and about conditions, "Invalid argument to ternary ...", so the table can hold
		// both kinds.
		EXPECT_EQ(parse(std::string(expression) + ";").substr(0, 16), "Invalid argument") << expression;
	}
}

// Constructors whose arguments are constant become a single constant, with the components counted
// out: one number fills a vector, but only the diagonal of a matrix. A minus is folded when it
// stands alone in brackets or as an argument; in j - -1 it stays an operator. The sign of an
// unsigned number wraps, so -uint(1) is 4294967295. With a variable among the arguments the call
// stays, and its integer constants turn into floats.
TEST_F(ShaderLanguageTest, FoldsConstants) {
	expect_parsed({
			{ "v4 = vec4(1.0); v2 = vec2(1, 2); v3 = vec3(vec2(1.0, 2.0), -3.0);",
					"(= v4 vec4:1:1:1:1); (= v2 vec2:1:2); (= v3 vec3:1:2:-3)" },
			{ "m3 = mat3(2.0); m2 = mat2(vec2(1.0, 2.0), vec2(3.0, 4.0));", "(= m3 mat3:2:0:0:0:2:0:0:0:2); (= m2 mat2:1:2:3:4)" },
			{ "u = uint(1); u = uint(-1); u = (-uint(1));", "(= u uint:1); (= u (uint int:-1)); (= u uint:4294967295)" },
			{ "f = (-(0.0)); bv = (-bvec2(true, false)); c = bool(1);", "(= f float:-0); (= bv bvec2:0:1); (= c (bool int:1))" },
			{ "v3 = vec3(a); v3 = vec3(a, 1, 2);", "(= v3 (vec3 a)); (= v3 (vec3 a float:1 float:2))" },
	});
	Reports reports;
	Silence silence;
	// The inner matrix folds into four values while the outer one needs nine. Folding is given up
	// with a report, the call stays in the tree and the source still compiles.
	EXPECT_EQ(parse("m3 = mat3(mat2(1.0));"), "(= m3 (mat3 mat2:1:0:0:1))");
	EXPECT_EQ(reports.take(),
			"ShaderLanguage::_reduce_expression: Condition \"values.size() != count\" is true. Returned: op: Failed to reduce expression, "
			"values "
			"and cardinality mismatch.");
}

TEST_F(ShaderLanguageTest, ResolvesCalls) {
	expect_parsed({
			// Of several that constants fit, the first one counts.
			{ "abs(1); abs(i); min(1, 2); max(v2, 1);", "(abs float:1); (abs i); (min float:1 float:2); (max v2 float:1)" },
			{ "v3 = mix(v3, v3, bvec3(c)); v3 = mix(v3, v3, a);", "(= v3 (mix v3 v3 (bvec3 c))); (= v3 (mix v3 v3 a))" },
			{ "modf(a, b); half(2); give(v2, a, 1);", "(modf a b); (half float:2); (give v2 a float:1)" },
			{ "i = min(1, 2);", "Invalid arguments to operator '=' :int and float" },
			{ "f = abs(c);", "Invalid arguments for built-in function: abs(bool)" },
			{ "f = dot(v3, -1);", "Invalid arguments for built-in function: dot(vec3,-int)" },
			{ "f = length();", "Invalid arguments for built-in function: length()" },
			{ "f = mod(a, b, nothing());", "Invalid arguments for built-in function: mod(float,float,void)" },
			{ "f = half(i);", "No matching function found for: 'half'" },
			{ "f = half(a, b, a, b, a);", "No matching function found for: 'half'" },
			{ "f = later(a);", "No matching function found for: 'later'" },
			{ "v2 = vec2(a, a, a);", "Invalid arguments for built-in function: vec2(float,float,float)" },
			{ "v2 = vec2(a, a, a, a, a);", "No matching constructor found for: 'vec2'" },
			{ "a(1.0);", "Expected function name" },
			{ "fragment();", "Recursion is not allowed" },
			{ "modf(a, 1.0);", "Argument 2 of function 'modf' is not a variable" },
			{ "modf(a, uni);", "Argument 2 of function 'modf' can only take a local variable" },
			{ "give(v2, 1.0, a);", "Constant value cannot be passed for 'inout' parameter!" },
			{ "give(v2, v2[0], a);", "Constant value cannot be passed for 'inout' parameter!" },
			{ "give(v3.xy, v2.x, a);", "(give v3.xy v2.x a)" },
			{ "give(UV, a, a);", "Constant value cannot be passed for 'out' parameter!" },
	});
	// The entry points of a stage are off limits for calls, also from helpers. A parameter is a
	// local variable to its function, so modf may write into it.
	expect_declared({
			{ "void vertex() {} void f() { vertex(); }", "Function 'vertex can't be called from source code." },
			{ "float f(float p) { return modf(p, p); }", "" },
	});
	ASSERT_EQ(declare("void a() {} void b() { a(); } void vertex() { b(); a(); }"), "");
	const Vector<Language::ShaderNode::Function> functions = parser.get_shader()->functions;
	// Functions are numbered in the order of the source, so vertex is 2 and b is 1. Each records
	// which others it calls, and an entry point is marked as not callable.
	EXPECT_EQ(functions[2].called_functions.size(), 2);
	EXPECT_TRUE(functions[1].called_functions.has("a") && functions[0].called_functions.empty());
	EXPECT_TRUE(functions[1].source_callable && !functions[2].source_callable);
}

// How statements are nested in the tree. A body is a block even without braces, and braces around
// it add another one, hence the double pairs. An else holds its if in a block of its own. In a
// switch each case has its block; one that falls through, like case 1 here, has an empty one. A
// local variable may take the name of a function, as half does at the end.
TEST_F(ShaderLanguageTest, ReadsStatements) {
	expect_parsed({
			{ "const highp float x = 1.0, y = x; lowp int z;", "const float x = float:1; const float y = x; int z" },
			{ "float x[] = {a, b}; float y[2] = float[2](a, b); float z[2] = float[](a, b), w[3] = float[3];",
					"float x[2] = a, b; float y[2] = a, b; float z[2] = a, b; float w[3]" },
			{ "if (c) a = b; else if (d) { discard; }", "if c {(= a b)} {if d {{discard}}}" },
			{ "for (int k = 0; k < 3; k++) { if (c) continue; break; }",
					"for (< k int:3); (++ k) {int k = int:0} {{if c {continue}; break}}" },
			{ "while (i) i--; do { i++; } while (c);", "while i {(-- i)}; do c {{(++ i)}}" },
			{ "if (c) { return; }", "if c {{return}}" },
			// A `break` ends its own body only, and the brace belongs to the switch.
			{ "switch (i) { case 1: case -2: { a = b; break; } a = f; break; case 3: if (c) { break; } b = a; default: a = b; } b = f;",
					"switch i {case int:1 {}; case int:-2 {{(= a b); break}; (= a f); break}; case int:3 {if c {{break}}; (= b a)}; "
					"default "
					"{(= a b)}}; (= b f)" },
			{ "switch (i) { case 1: break; } b = f;", "switch i {case int:1 {break}}; (= b f)" },
			{ "float half = 1.0;", "float half = float:1" },
	});
}

// A variable is known after its initializer, not within it, and the counter of a loop is gone
// behind the loop. Inner blocks may not reuse the names of outer variables, uniforms or built-ins.
// Numbers too large for 32 bits are refused rather than cut: 4294967297 would otherwise become an
// array size of 1. A switch inside a loop accepts no continue.
TEST_F(ShaderLanguageTest, RefusesStatements) {
	expect_parsed({
			{ "a = b a;", "Expected ';' after statement" },
			{ "highp a = 1.0;", "Expected datatype after precision" },
			{ "sampler2D s;", "Invalid data type for variable (samplers not allowed)" },
			{ "float 1;", "Expected identifier after type" },
			{ "float x = x;", "Unknown identifier in expression: x" },
			{ "{ float a; }", "Redefinition of 'a'" },
			{ "float TIME;", "Redefinition of 'TIME'" },
			{ "float uni;", "Redefinition of 'uni'" },
			{ "const float x;", "Expected initialization of constant" },
			{ "const float x = half(a);", "Expected constant expression after '='" },
			{ "float x = 1;", "Invalid assignment of 'int' to 'float'" },
			{ "float x y;", "Expected ',' or ';' after variable" },
			{ "float x[0];", "Expected integer constant > 0 or ']'" },
			{ "float x[4294967297];", "Expected integer constant > 0 or ']'" },
			{ "float x[];", "Expected array initialization" },
			{ "float x[] = float[1](a);", "Expected '{'" },
			{ "float x[3] = {a, b};", "Array size mismatch" },
			{ "float x[1] = {1};", "Invalid assignment of 'int' to 'float'" },
			{ "float x[1] = {a;", "Expected '}' or ','" },
			{ "float x[1] = float[1]{a};", "Expected '('" },
			{ "float x[1] = float[a](a);", "Expected single integer constant > 0" },
			{ "float x[1] = highp float[2](a);", "Cannot convert from 'highp float[2]' to 'float[1]'" },
			{ "const float x[2];", "Expected initialization of constant" },
			{ "const float x[1] = {half(a)};", "Expected constant expression" },
			{ "if c", "Expected '(' after if" },
			{ "if (i) {}", "Expected boolean expression" },
			{ "if (c {}", "Expected ')' after expression" },
			{ "if (c) }", "Unexpected '}'" },
			{ "for (;;) {}", "Expected expression, found: SEMICOLON" },
			{ "for (int k = 0; k; k++) {}", "Middle expression is expected to be boolean." },
			{ "for (int k = 0; c; k++) {} k = 1;", "Unknown identifier in expression: k" },
			{ "do {} i;", "Expected while after do" },
			{ "break;", "'break' is not allowed outside of a loop or 'switch' statement" },
			{ "continue;", "'continue' is not allowed outside of a loop" },
			{ "while (c) { switch (i) { case 1: continue; } }", "'continue' is not allowed outside of a loop" },
			{ "return;", "Using 'return' in 'fragment' processor function results in undefined behavior!" },
			{ "if (c) return 1.0;", "Expected return expression of type 'void'" },
			{ "switch (a) {}", "Expected integer expression" },
			{ "switch (i) {}", "Unexpected '}'" },
			{ "switch (i) { a = b; }", "Switch may contains only case and default blocks" },
			{ "switch (i) { case 1: break; a = b; }", "Switch may contains only case and default blocks" },
			{ "switch (i) { case 1: break; case 1: break; }", "Duplicated case label: '1'" },
			{ "switch (i) { case 1.0: }", "Expected integer constant" },
			{ "switch (i) { case 2147483648: }", "Expected integer constant" },
			{ "switch (i) { case 1 a; }", "Expected ':'" },
			{ "switch (i) { default: break; case 1: }", "Cases must be defined before default case." },
			{ "switch (i) { default: break; default: }", "Default case must be defined only once." },
			{ "switch (i) { default: a = b; case 1: }", "case must be placed within switch block" },
			{ "default: a = b;", "default must be placed within switch block" },
	});
	// Needs other functions than fragment(), which may discard and returns nothing.
	expect_declared({
			{ "float f() { return; }", "Expected return with expression of type 'float'" },
			{ "void f() { discard; }", "Use of 'discard' is not allowed here." },
			{ "void vertex() { discard; }", "Use of 'discard' is not allowed here." },
	});
}

// Deep nesting must end in a message before it can use up the stack. Brackets, braces, operators
// and chains of conditions are tried one by one, because they run into different limits.
TEST_F(ShaderLanguageTest, RefusesEndlessNesting) {
	// With a minus in place of the tilde, each pair would be read as the operator -- and the
	// source would test something else.
	const std::string open(20000, '('), braces(20000, '{'), minuses(40000, '~');
	std::string sum = "f = a", branches;
	// Neither text looks nested. The sum has no brackets but gathers 20000 operators in one
	// expression, and each else opens a block that contains the next condition.
	for (int i = 0; i < 20000; ++i) {
		sum += "+a";
		branches += "if (c) {} else ";
	}
	EXPECT_EQ(parse("f = " + open), "Too many nested expressions");
	EXPECT_EQ(parse(braces), "Too many nested blocks");
	EXPECT_EQ(parse(branches), "Too many nested blocks");
	EXPECT_EQ(parse("i = " + minuses + "i;"), "Too many operators in one expression");
	EXPECT_EQ(parse(sum + ";"), "Too many operators in one expression");
	// Nor does it remember old ones.
	for (int i = 0; i < 300; ++i) {
		// The depth has to return to zero after each source, also after those that were broken off
		// above. If a little were left each time, one of these harmless sources would reach the
		// limit.
		ASSERT_EQ(parse("{ f = ((a)); }"), "{(= f a)}");
	}
}

// One source with every kind of declaration, after which the tables of the shader are looked at:
// modes in the order they were written, uniforms, varyings, constants, and the precision and
// direction of arguments.
TEST_F(ShaderLanguageTest, ReadsTheTopLevel) {
	ASSERT_EQ(declare("render_mode unshaded, cull_back; render_mode blend_add;"
					  "uniform float a : hint_range(-1, 2.5) = 1; uniform sampler2D b : hint_albedo; uniform int c : hint_range(0, 9);"
					  "uniform flat highp vec4 d : hint_color = vec4(1.0, 0, 0, 1); uniform samplerCube e; uniform uint f = 3;"
					  "varying flat mediump vec3 g; varying mat2 h[3]; const float i = 1.0, j = -2.0;"
					  "highp float half(in lowp float x, inout sampler2D y) { if (x > i) { return 0.5 * x; } }"),
			"");
	const Language::ShaderNode *shader = parser.get_shader();
	EXPECT_EQ(shader->render_modes, Vector<StringName>({ "unshaded", "cull_back", "blend_add" }));

	// Prints the place among the values, the place among the textures, the hint, the range with
	// its step, and the default.
	const auto describe_uniform = [shader](const char *p_name) {
		const Language::ShaderNode::Uniform uniform = shader->uniforms.find(p_name)->value();
		const String value = Language::constant_value_to_variant(uniform.default_value, uniform.type, uniform.hint);
		return to_std(itos(uniform.value_index) + " " + itos(uniform.texture_index) + " " + itos(uniform.hint) + " " +
				rtos(uniform.hint_range[0]) + " " + rtos(uniform.hint_range[1]) + " " + rtos(uniform.hint_range[2]) + " " + value);
	};
	// Values and textures are numbered separately, and the place that doesn't apply is -1: a, c, d
	// and f are the values 0 to 3, b and e the textures 0 and 1. Without a step in the source, a
	// float gets 0.001 and an integer 1. An integer default is accepted for a float and for an
	// unsigned uniform.
	EXPECT_EQ(describe_uniform("a"), "0 -1 2 -1 2.5 0.001 1");
	EXPECT_EQ(describe_uniform("b"), "-1 0 3 0 1 0.001 Null");
	EXPECT_EQ(describe_uniform("c"), "1 -1 2 0 9 1 Null");
	EXPECT_EQ(describe_uniform("d"), "2 -1 1 0 1 0.001 1,0,0,1");
	EXPECT_EQ(describe_uniform("e"), "-1 1 0 0 1 0.001 Null");
	EXPECT_EQ(describe_uniform("f"), "3 -1 0 0 1 0.001 3");
	EXPECT_EQ(shader->uniforms.find("d")->value().precision, Language::PRECISION_HIGHP);

	const Language::ShaderNode::Varying flat = shader->varyings.find("g")->value(), array = shader->varyings.find("h")->value();
	EXPECT_TRUE(flat.type == Language::TYPE_VEC3 && flat.interpolation == Language::INTERPOLATION_FLAT && flat.array_size == 0);
	EXPECT_TRUE(array.type == Language::TYPE_MAT2 && array.interpolation == Language::INTERPOLATION_SMOOTH && array.array_size == 3);
	EXPECT_EQ(flat.precision, Language::PRECISION_MEDIUMP);
	EXPECT_EQ(shader->constants.size(), 2);
	// The sign has been folded into the number. The constants are read by their order in the
	// source, where j follows i.
	EXPECT_EQ(describe(shader->ordered_constants[1].initializer), "float:-2");

	const Language::FunctionNode *function = shader->functions[0].function;
	EXPECT_EQ(function->return_precision, Language::PRECISION_HIGHP);
	EXPECT_EQ(function->arguments[0].precision, Language::PRECISION_LOWP);
	EXPECT_EQ(function->arguments[1].qualifier, Language::QUALIFIER_INOUT);

	EXPECT_EQ(declare(""), "");
	// The same parser had a function a moment ago. A new source must start with an empty shader.
	EXPECT_TRUE(parser.get_shader()->functions.empty());
}

// First the header, which must come before anything else, then the declarations. The list of types
// in these messages comes from the table handed to the parser, so a new type changes the text.
TEST_F(ShaderLanguageTest, RefusesDeclarations) {
	const std::string types_text = "Valid types are: 'canvas_item', 'particles', 'spatial'";
	EXPECT_EQ(compile(""), "1: Expected 'shader_type' at the beginning of shader. " + types_text);
	EXPECT_EQ(compile("shader_type ;"), "1: Expected identifier after 'shader_type', indicating type of shader. " + types_text);
	EXPECT_EQ(compile("shader_type sky;"), "1: Invalid shader type. " + types_text);
	EXPECT_EQ(compile("shader_type spatial\nvoid"), "2: Expected ';' after 'shader_type <type>'.");
	// The header is already in front of these, so a second shader_type counts as an unknown
	// declaration. Names must be unique across uniforms, functions and built-ins, and among the
	// arguments of a function, but an argument may share its name with another function. There are
	// no declarations without a body, and global variables have to be constants.
	expect_declared({
			{ "render_mode;", "Expected identifier for render mode" },
			{ "render_mode light_only;", "Invalid render mode: 'light_only'" },
			{ "render_mode unshaded; render_mode unshaded;", "Duplicate render mode: 'unshaded'" },
			{ "render_mode unshaded cull_back;", "Unexpected token: IDENTIFIER(cull_back)" },
			{ "render_mode unshaded 3;", "Unexpected token: INT_CONSTANT(3)" },
			{ "uniform name;", "Expected datatype. " },
			{ "uniform void name;", "void datatype not allowed here" },
			{ "uniform float;", "Expected identifier!" },
			{ "uniform float ALBEDO;", "Redefinition of 'ALBEDO'" },
			{ "uniform float a; void a() {}", "Redefinition of 'a'" },
			{ "uniform vec3 a : hint_color;", "Color hint is for vec4 only" },
			{ "uniform vec2 a : hint_range(0, 1);", "Range hint is for float and int only" },
			{ "uniform float a : hint_white;", "This hint is only for sampler types" },
			{ "uniform float a : what;", "Expected valid type hint after ':'." },
			{ "uniform float a : hint_range;", "Expected '(' after hint_range" },
			{ "uniform float a : hint_range(x);", "Expected integer constant" },
			{ "uniform float a : hint_range(0);", "Expected ',' after integer constant" },
			{ "uniform float a : hint_range(0, x);", "Expected integer constant after ','" },
			{ "uniform float a : hint_range(0, 1, -1);", "Expected integer constant after ','" },
			{ "uniform float a : hint_range(0, 1;", "Expected ','" },
			{ "uniform float a; uniform float b = a;", "Expected constant expression after '='" },
			{ "uniform int a = 1.0;", "Can't convert constant to int" },
			{ "uniform int a b;", "Expected ';'" },
			{ "varying int a;", "Invalid type for varying, only float,vec2,vec3,vec4,mat2,mat3,mat4 or array of these types allowed." },
			{ "varying float a[0];", "Expected single integer constant > 0" },
			{ "varying float a[2;", "Expected ']'" },
			{ "varying float a[2] = 1;", "Expected ';'" },
			{ "varying float a = 1;", "Expected ';' or '['" },
			{ "what", "Expected constant, function, uniform or varying " },
			{ "shader_type spatial;", "Expected constant, function, uniform or varying " },
			{ "sampler2D f() {}", "Invalid data type for constants or function return (samplers not allowed)" },
			{ "float[2] f() {}", "Cannot use arrays as return types" },
			{ "float ();", "Expected function name after datatype" },
			{ "void a;", "Expected '(' after function identifier" },
			{ "float a;", "Expected initialization of constant" },
			{ "float a = 1.0;", "Expected 'const' keyword before constant definition" },
			{ "const float a = 1;", "Invalid assignment of 'int' to 'float'" },
			{ "const float a = sin(1.0);", "Expected constant expression after '='" },
			{ "const float a = 1.0 b;", "Expected ',' or ';' after constant" },
			{ "const float a = 1.0, 2;", "Expected identifier after type" },
			{ "const float a = 1.0, a = 2.0;", "Redefinition of 'a'" },
			{ "varying float a[2]; const int b = a.length() + c;", "Unknown identifier in expression: c" },
			{ "void f(a) {}", "Expected a valid datatype for argument" },
			{ "void f(void) {}", "void not allowed in argument" },
			{ "void f(float) {}", "Expected identifier for argument name" },
			{ "void f(float[2] a) {}", "Arrays as parameters are not implemented yet" },
			{ "void f(float a[2]) {}", "Arrays as parameters are not implemented yet" },
			{ "void f(float a, int a) {}", "Redefinition of 'a'" },
			{ "void f() {} void g(float f) {}", "" },
			{ "void f(float a b) {}", "Expected ',' or ')' after identifier" },
			{ "void f();", "Expected '{' to begin function" },
			{ "float f() { 1.0; }", "Expected at least one return statement in a non-void function." },
			{ "void fragment(float a) {}", "Function 'fragment' expects no arguments." },
			{ "float fragment() {}", "Function 'fragment' must be of void return type." },
	});
	// Where the renderer calls no such function, it is one like any other.
	EXPECT_EQ(compile("shader_type particles; float fragment(float a) { return a; } void vertex() { MASS = fragment(1.0); }",
					  VisualServer::SHADER_PARTICLES),
			"");
}

// A renderer with fewer features refuses part of the language, and the message says so. Each
// source is compiled twice, once for a weak renderer and once for a full one, to show that nothing
// else in it is at fault.
TEST_F(ShaderLanguageTest, KnowsWhatTheWeakerRendererLacks) {
	struct Server : VisualServerRaster {
		bool is_weak = true;
		bool is_low_feature_renderer() const override { return is_weak; }
	};
	// The server draws through the current rasterizer, so one has to be chosen before the server
	// is made.
	RasterizerHeadless::make_current();
	Server *server = memnew(Server);
	const std::string end = " only supported on the GLES3 backend, but your project is using GLES2.";
	const std::pair<const char *, std::string> cases[] = {
		{ "uvec3 a;", "\"uvec3\" type is" + end },
		{ "float a[] = {1.0};", "Array initialization is" + end },
		{ "const float a[1] = {1.0};", "Local const arrays are" + end },
		{ "switch (1) {}", "\"switch\" operator is" + end },
		{ "float a; modf(a, a);", "Built-in function \"modf(float, float)\" is" + end },
		{ "float a[2]; a.length();", "Built-in function \"length()\" is" + end },
		{ "(uint(-1));", "Built-in function \"uint(float)\" is" + end },
		{ "texture(tex, vec2(1.0));", "" },
	};
	for (const auto &[statements, message] : cases) {
		// The unsigned uniform in front is no mistake: it passes on the weak renderer too, where a
		// local variable or an argument of such a type is refused.
		const std::string source =
				"uniform samplerCube cube; uniform uint a_value; uniform sampler2D tex; void f() {" + std::string(statements) + "}";
		server->is_weak = true;
		EXPECT_EQ(declare(source), message) << statements;
		// The parser was never given the server; it asks the running one at each compile. Changing
		// the flag is therefore enough, without a new parser.
		server->is_weak = false;
		// The case that begins with s is the empty switch. The full renderer knows the statement
		// but still wants something inside, so that source fails with another message.
		EXPECT_EQ(declare(source), statements[0] == 's' ? "Unexpected '}'" : "") << statements;
	}
	server->is_weak = true;
	EXPECT_EQ(declare("uniform sampler3D a;"), "\"sampler3D\" type is" + end);
	EXPECT_EQ(declare("void f(uint a) {}"), "\"uint\" type is" + end);
	// The server is global as long as it lives, so it must go before other tests compile their
	// sources.
	memdelete(server);
}

// The static helpers, which editors and loaders can use without compiling. The type is picked from
// the beginning of the text: comments in front are skipped, a missing semicolon is forgiven, and
// an unfinished comment or a name run together with the keyword gives nothing.
TEST_F(ShaderLanguageTest, AnswersWithoutAParser) {
	static constexpr Case TYPES[] = {
		{ "", "" },
		{ "void f();", "" },
		{ "shader_type;", "" },
		{ "shader_typespatial;", "" },
		{ "// first\n/* second */\n shader_type \t canvas_item ;", "canvas_item" },
		{ "shader_type particles", "particles" },
		{ "shader_type // why\nspatial;", "//" },
		{ "/* shader_type spatial;", "" },
	};
	for (const Case &test : TYPES) {
		EXPECT_EQ(to_std(Language::get_shader_type(test.source)), test.result) << test.source;
	}

	List<String> names;
	Language::get_builtin_funcs(&names);
	// A function with several overloads is listed once: abs is followed by acos at once, although
	// it takes several types.
	EXPECT_EQ(names.size(), 94);
	EXPECT_EQ(to_std(names[0] + names[1] + names[2]), "absacosacosh");

	// Types outside the enum, on either side, give an empty name instead of a read beyond the
	// table.
	EXPECT_EQ(Language::get_datatype_name(Language::DataType(31)), "");
	EXPECT_EQ(Language::get_datatype_name(Language::DataType(-1)), "");
	EXPECT_FALSE(Language::is_sampler_type(Language::TYPE_MAT4) || Language::is_sampler_type(Language::TYPE_MAX));

	Vector<Language::ConstantNode::Value> values;
	values.resize(16);
	for (int i = 0; i < 16; ++i) {
		// The values 0 to 15 equal their places, so the results below show directly which
		// component went where.
		values.write[i].real = float(i);
	}
	const auto convert = [&](Language::DataType p_type) { return Language::constant_value_to_variant(values, p_type); };
	// Without a colour hint a vec4 becomes a Plane. A mat4 is read in rows of four: the first
	// three of a row go into the basis, the fourth into the origin, which gives 3, 7 and 11. The
	// last row has no place in a Transform and is dropped.
	EXPECT_EQ(convert(Language::TYPE_VEC4), Variant(Plane(0, 1, 2, 3)));
	EXPECT_EQ(convert(Language::TYPE_MAT2), Variant(Transform2D(0, 2, 1, 3, 0, 0)));
	EXPECT_EQ(convert(Language::TYPE_MAT4), Variant(Transform(Basis(0, 1, 2, 4, 5, 6, 8, 9, 10), Vector3(3, 7, 11))));
	EXPECT_EQ(convert(Language::TYPE_SAMPLER2D), Variant());
	// Clears the whole union first, as writing the boolean touches a single byte. The result has
	// one bit for each component, and with x alone set it is 1.
	values.write[0].uint = 0;
	values.write[0].boolean = true;
	EXPECT_EQ(convert(Language::TYPE_BVEC3), Variant(1));
	values.write[0].uint = 0xFFFFFFFF;
	// Must come out as a large positive number. Read through the signed member the same bits would
	// be -1.
	EXPECT_EQ(convert(Language::TYPE_UINT), Variant(4294967295));
}

// Counts of what each stage offers, so a built-in that is added or lost by accident is noticed.
// Whoever adds one on purpose raises the number here.
TEST_F(ShaderLanguageTest, ListsWhatShadersSee) {
	static constexpr struct {
		VisualServer::ShaderMode mode;
		const char *stage;
		int count;
		bool can_discard;
	} STAGES[] = {
		{ VisualServer::SHADER_SPATIAL, "vertex", 21, false },
		{ VisualServer::SHADER_SPATIAL, "fragment", 42, true },
		{ VisualServer::SHADER_SPATIAL, "light", 23, true },
		{ VisualServer::SHADER_CANVAS_ITEM, "vertex", 12, false },
		{ VisualServer::SHADER_CANVAS_ITEM, "fragment", 16, true },
		{ VisualServer::SHADER_CANVAS_ITEM, "light", 17, true },
		{ VisualServer::SHADER_PARTICLES, "vertex", 14, false },
	};
	for (const auto &test : STAGES) {
		const Language::FunctionInfo &stage = types.get_functions(test.mode)[test.stage];
		EXPECT_EQ(stage.built_ins.size(), test.count);
		EXPECT_EQ(stage.can_discard, test.can_discard);
	}
	// Particles have the vertex stage alone, which is why a function called fragment is an
	// ordinary one in their shaders.
	EXPECT_EQ(types.get_functions(VisualServer::SHADER_PARTICLES).size(), 1);
	EXPECT_EQ(types.get_modes(VisualServer::SHADER_SPATIAL).size(), 32);
	// The place in the list is checked as well as the name, so a mode has to be added without
	// moving this one.
	EXPECT_EQ(types.get_modes(VisualServer::SHADER_CANVAS_ITEM)[8], "light_only");
	EXPECT_EQ(types.get_modes(VisualServer::SHADER_PARTICLES).size(), 3);
	// SHADER_MAX is the count of the modes and no mode itself. It gets an empty table rather than
	// a read past the end.
	EXPECT_TRUE(types.get_functions(VisualServer::SHADER_MAX).empty());
}
