// Scripts as text and as stored tokens, from the first character to the compiled functions. Nothing is run.
#include "modules/zbscript/compiler/zbscript_compiler.h"
#include "modules/zbscript/register_types.h"
#include "modules/zbscript/zbscript_language.h"
#include "tests/fuzz/fuzz.h"

// Both entry points call this, as either may come first. The exit handler is registered within the
// check, so it is set up together with the types and not again for each input.
static void start_language() {
	if (!ZBScriptLanguage::get_singleton()) {
		register_zbscript_types();
		ZBScriptLanguage::get_singleton()->init();
		std::atexit(unregister_zbscript_types);
	}
}

static constexpr const char *SEEDS[] = {
	"extends Resource\nclass_name A, 'b'\ntool\nenum E {A, B = 2}\nconst C = [1, {a = PI}]\nexport(int, 0, 9) var v := 1 setget s, g\n"
	"func s(x): v = x\nfunc g(): return v\nsignal t(a: int)\nclass I extends Reference:\n\tfunc f(a = 1) -> int: return a\n",
	"func f(a, b: float, c := 'x'):\n\tfor i in range(1, a, 2):\n\t\tif i % 2 == 0 and not b in [a]: continue\n\t\telif b is int: break\n"
	"\t\telse:\n\t\t\ta.x[i] += b as int\n\twhile a: a = a - 1 if c else b\n\treturn yield(self, 'y')\n",
	"static func f(a):\n\tmatch a:\n\t\t1, 'b': pass\n\t\t[var x, ..]: return x\n\t\t{'k': _}:\n\t\t\tassert(a, \"\"\"m\"\"\")\n\t\t_: "
	"print(a, ~1 << 2)\n",
};

void make_seeds() {
	start_language();
	for (const char *seed : SEEDS) {
		add_seed(seed);
		// The same script as tokens, so that mutation starts from both kinds of input that
		// read_input tells apart.
		add_seed(ZBScriptTokenizerBuffer::parse_code_string(seed));
	}
}

// What the compiler returns is ignored: a script that parses may still be refused, and that is no
// failure here.
static void compile(const ZBScriptParser &p_parser) {
	Ref<QNRScript> script;
	script.instance();
	ZBScriptCompiler().compile(&p_parser, script.ptr());
}

void read_input(const uint8_t *p_data, int p_size) {
	start_language();
	ZBScriptParser parser;
	// The size is checked first, since memcmp reads four bytes. Tokens that do not parse are
	// simply dropped; only text that did parse has to parse again as tokens.
	if (p_size >= 4 && memcmp(p_data, "ZBSC", 4) == 0) {
		Vector<uint8_t> tokens;
		tokens.resize(p_size);
		std::copy_n(p_data, p_size, tokens.ptrw());
		if (parser.parse_tokens(tokens) == OK) {
			compile(parser);
		}
		return;
	}
	const String code = widen_input(p_data, p_size);
	if (parser.parse(code) == OK) {
		compile(parser);
		// The stored form says the same.
		expect(ZBScriptParser().parse_tokens(ZBScriptTokenizerBuffer::parse_code_string(code)) == OK);
	}
}
