// Shaders of all kinds; the source says which. Whoever generates code from a tree walks it by recursion and relies on its types.
#include "servers/visual/shader_language/shader_types.h"
#include "tests/fuzz/fuzz.h"

using Language = ShaderLanguage;

// Making the types once is enough, as every input only looks things up in them.
static void start_language() {
	if (!ShaderTypes::get_singleton()) {
		memnew(ShaderTypes);
		std::atexit([] { memdelete(ShaderTypes::get_singleton()); });
	}
}

// Letters rarely mutate into sound shaders, whole words more often: behind a zero every byte stands for one.
static constexpr const char *WORDS[] = { ";", "(", ")", "{", "}", "[", "]", ",", ":", ".", "?", "=", "+=", "*=", "<<=", "&=", "+", "-", "*",
	"/", "%", "<<", "&", "|", "^", "~", "!", "++", "--", "==", "<", "&&", "||", "0", "1", "2", "-1", "0xFFFFFFFF", "1.5", "true", "const",
	"lowp", "highp", "if", "else", "for", "while", "do", "switch", "case", "default", "break", "continue", "return", "discard", "int",
	"uint", "float", "bool", "vec2", "vec3", "vec4", "ivec2", "uvec3", "bvec2", "mat2", "mat3", "mat4", "sampler2D", "void", "in", "out",
	"uniform", "varying", ": hint_color", ": hint_range(0, 1)", "xy", "x", "w", "length", "length()", "abs", "min", "texture", "modf", "i",
	"u", "f", "b", "v2", "v3", "v4", "m2", "m3", "arr", "tex", "K", "vary", "own", "give", "fragment", "vertex", "new_1", "new_2", "ALBEDO",
	"UV", "(i + 1)", "(f)", "= f ;", "= 1 ;", "; }", "( i ) {" };

// Puts the words behind a fixed opening that declares a variable of most types, so that the names
// in WORDS mean something. The body of fragment is left open: the input has to bring the closing
// brace itself, or the shader is an error.
static String spell_out(const uint8_t *p_data, int p_size) {
	String code = "shader_type spatial; uniform sampler2D tex; varying vec3 vary[2]; const int K = 3; float own(float a) { return a; }"
				  "void give(out vec2 a, inout int b) { a.x = float(b); }"
				  "void fragment() { int i; uint u; float f; bool b; vec2 v2; vec3 v3; vec4 v4; mat2 m2; mat3 m3; int arr[3]; ";
	for (int i = 0; i < p_size; ++i) {
		// The remainder makes every byte valid, so 4 is always "}". The space keeps neighbours
		// apart: two "+" stay two tokens, while "++" is a word of its own.
		code += String(WORDS[p_data[i] % std::size(WORDS)]) + " ";
	}
	return code;
}

void make_seeds() {
	// The length is given because the leading zero would end the literal at once: one byte to
	// choose spell_out and 16 words.
	add_seed(std::string_view("\0\127\13\127\20\46\0\53\1\130\2\3\125\33\0\4\4", 17));
	// The three seeds written as text have one shader type each, so every mode in read_input has
	// somewhere to start.
	add_seed("shader_type spatial;\nrender_mode unshaded, cull_back;\nuniform vec4 a : hint_color = vec4(1.0, 0.5, 0, 1);\n"
			 "uniform sampler2D b : hint_albedo;\nuniform float c : hint_range(-1, 1.5, 0.1) = 0x1F;\nvarying flat highp vec3 d[2];\n"
			 "const mat3 e = mat3(2.0), f = mat3(1);\nvoid vertex() { d[0] = VERTEX * e; }\n"
			 "float g(in float x, out vec2 y, inout int z) { y.xy = vec2(x, -1); z += 2; return x * c; }\n"
			 "void fragment() { int i; vec2 v; ALBEDO = texture(b, UV).rgb * g(1, v, i) + a.xyz[1]; if (i > 3 && !FRONT_FACING) discard; "
			 "}\n");
	add_seed("shader_type canvas_item;\nvoid light() {\n\tfloat a[] = {1.0, 2.0}, b = a[1];\n\tconst int c[2] = int[2](1, a.length());\n"
			 "\tfor (int i = 0; i < 3; i++) { if (i % 2 == 0) continue; else b /= float(i); }\n\twhile (b < 1e2) { b--; }\n"
			 "\tdo { LIGHT.a = b > 1. ? .5 : b; } while (false);\n"
			 "\tswitch (c[0]) { case 1: b = 2f; break; case -2: { b = 1.0; } default: modf(b, b); }\n}\n");
	add_seed("shader_type particles;\n/* all */ uint f(uint a) { return ~a << uint(3) ^ a | uint(4); } // operators\n"
			 "void vertex() { TRANSFORM[3].xyz += VELOCITY; bvec2 b = not(bvec2(true, RESTART)); ACTIVE = any(b) || b.x == b.y; }\n");
}

// Walks the tree as a code generator would and returns its height: a leaf is 1, so `a + b` is 2
// and `(a + b) * c` is 3. On the way it traps on anything whose type has no name or doesn't fit.
// It recurses itself, so a tree that is too deep can exhaust the stack right here.
static int get_depth(const Language::Node *p_node) {
	int deepest = 0;
	const auto visit = [&deepest](const Language::Node *p_child) { deepest = MAX(deepest, get_depth(p_child)); };
	expect(!Language::get_datatype_name(p_node->get_datatype()).empty());
	switch (p_node->type) {
		case Language::Node::TYPE_OPERATOR: {
			const Language::OperatorNode *op = static_cast<const Language::OperatorNode *>(p_node);
			for (const Language::Node *argument : op->arguments) {
				visit(argument);
			}
			break;
		}
		case Language::Node::TYPE_MEMBER: visit(static_cast<const Language::MemberNode *>(p_node)->owner); break;
		case Language::Node::TYPE_ARRAY: {
			const Language::ArrayNode *array = static_cast<const Language::ArrayNode *>(p_node);
			// An array is either indexed or has a method called on it, as in `a[1]` and
			// `a.length()`. One of the two must be set, as get_depth reads the node it is given
			// without a test for null.
			visit(array->index_expression ? array->index_expression : array->call_expression);
			break;
		}
		case Language::Node::TYPE_CONSTANT: {
			const Language::ConstantNode *constant = static_cast<const Language::ConstantNode *>(p_node);
			// Each constant that the parser lets through must have a type that can be turned into
			// a Variant.
			expect(Language::constant_value_to_variant(constant->values, constant->datatype).get_type() != Variant::NIL);
			break;
		}
		case Language::Node::TYPE_VARIABLE_DECLARATION:
			for (const auto &declaration : static_cast<const Language::VariableDeclarationNode *>(p_node)->declarations) {
				if (declaration.initializer) {
					// The parser has to refuse a mismatch or convert it: an int left as the
					// initializer of a float would trap here.
					expect(declaration.initializer->get_datatype() == p_node->get_datatype());
					visit(declaration.initializer);
				}
			}
			break;
		case Language::Node::TYPE_ARRAY_DECLARATION:
			for (const auto &declaration : static_cast<const Language::ArrayDeclarationNode *>(p_node)->declarations) {
				// Holds for `float a[] = {1.0, 2.0}` too, so the parser must have counted the
				// elements by now.
				expect(declaration.size > 0);
				for (const Language::Node *element : declaration.initializer) {
					visit(element);
				}
			}
			break;
		case Language::Node::TYPE_BLOCK:
			for (const Language::Node *statement : static_cast<const Language::BlockNode *>(p_node)->statements) {
				visit(statement);
			}
			break;
		case Language::Node::TYPE_CONTROL_FLOW: {
			const Language::ControlFlowNode *flow = static_cast<const Language::ControlFlowNode *>(p_node);
			// Conditions and the like are kept apart from the blocks they govern, and both count
			// towards the depth.
			for (const Language::Node *expression : flow->expressions) {
				visit(expression);
			}
			for (const Language::Node *block : flow->blocks) {
				visit(block);
			}
			break;
		}
		// Other kinds are taken as leaves; their type has been checked above.
		default: break;
	}
	return deepest + 1;
}

void read_input(const uint8_t *p_data, int p_size) {
	start_language();
	ShaderTypes *types = ShaderTypes::get_singleton();
	// A leading zero byte selects words, and is itself not spelled out. Anything else, empty input
	// included, is taken as the source text.
	const String code = p_size > 0 && p_data[0] == 0 ? spell_out(p_data + 1, p_size - 1) : widen_input(p_data, p_size);
	const String type = Language::get_shader_type(code);
	// The type is needed before parsing, since it decides which built-in functions and render
	// modes the parser is given. An unknown or absent type counts as spatial, and the parser then
	// judges the text.
	const VisualServer::ShaderMode mode = type == "particles" ? VisualServer::SHADER_PARTICLES
			: type == "canvas_item"							  ? VisualServer::SHADER_CANVAS_ITEM
															  : VisualServer::SHADER_SPATIAL;
	ShaderLanguage parser;
	const Error err = parser.compile_source(code, types->get_functions(mode), types->get_modes(mode), types->get_types());
	// Works both ways: no failure without a message, and no message left over after success.
	expect((err == OK) == parser.get_error_text().empty());
	if (err != OK) {
		return;
	}
	for (const Language::ShaderNode::Function &function : parser.get_shader()->functions) {
		// Accepted shaders must stay shallow enough for recursive code generators, so the parser
		// itself has to refuse deep nesting, such as thousands of brackets.
		expect(get_depth(function.function->body) < 2000);
	}
	for (const Language::ShaderNode::Constant &constant : parser.get_shader()->ordered_constants) {
		expect(constant.initializer->get_datatype() == constant.type);
		// Called for its checks alone; the depth is not used.
		get_depth(constant.initializer);
	}
	for (const auto &[name, uniform] : parser.get_shader()->uniforms) {
		const Variant value = Language::constant_value_to_variant(uniform.default_value, uniform.type, uniform.hint);
		// A uniform without a default must give nil, and one with a default must give a value
		// whatever its type and hint. The sampler `b` and the float `c` in the first text seed are
		// one of each.
		expect((value.get_type() == Variant::NIL) == uniform.default_value.empty());
	}
}
