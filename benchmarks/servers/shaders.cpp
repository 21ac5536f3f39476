/*
 * Times the shader compiler on one long generated shader, against splitting the same text into
 * words and counting them. The compiler gets the functions, modes and types that ShaderTypes lists
 * for spatial shaders. The text, the types and the parser live in a block of their own, so that
 * they are gone before the core types are unregistered.
 */
#include "benchmarks/benchmark.h"
#include "core/register_core_types.h"
#include "servers/visual/shader_language/shader_types.h"

#include <string>
#include <unordered_map>

// As a graph of nodes writes it: uniforms, a few functions, and a long body of small steps.
static std::string make_material() {
	std::string text = "shader_type spatial;\nrender_mode blend_mix, depth_draw_opaque, cull_back, diffuse_burley;\n\n";
	// Three uniforms a round, 90 in all. Their numbers are what fragment() below refers to.
	for (int i = 0; i < 30; ++i) {
		const std::string n = std::to_string(i);
		text += "uniform vec4 color_" + n + " : hint_color = vec4(0.5, 0.25, 1.0, 1.0);\n";
		text += "uniform sampler2D texture_" + n + " : hint_albedo;\n";
		text += "uniform float amount_" + n + " : hint_range(0, 1) = 0.5;\n";
	}
	text += "varying vec3 world_normal;\n\nvoid vertex() {\n\tworld_normal = (WORLD_MATRIX * vec4(NORMAL, 0.0)).xyz;\n}\n\n";
	text += "float fresnel(vec3 normal, vec3 view, float power) {\n\treturn pow(1.0 - clamp(dot(normal, view), 0.0, 1.0), power);\n}\n\n";
	text += "void fragment() {\n\tvec3 sum = vec3(0.0);\n";
	// Sixty layers go twice through the thirty sets of uniforms: layer 45 uses texture_15,
	// color_15 and amount_15. The locals carry the number of the layer itself, since they all
	// share the scope of fragment() and need different names.
	for (int i = 0; i < 60; ++i) {
		const std::string n = std::to_string(i), u = std::to_string(i % 30);
		text += "\t// Layer " + n + "\n\tvec4 sample_" + n + " = texture(texture_" + u + ", UV * 2.0 + vec2(0.5, float(" + n + ")));\n";
		text += "\tfloat edge_" + n + " = fresnel(NORMAL, VIEW, amount_" + u + " * 4.0);\n";
		text += "\tvec3 layer_" + n + " = mix(sample_" + n + ".rgb, color_" + u + ".rgb, edge_" + n + ");\n";
		text += "\tif (edge_" + n + " > 0.5 && sample_" + n + ".a < 1.0) {\n\t\tsum += layer_" + n + " * (1.0 - amount_" + u + ");\n\t}\n";
	}
	return text + "\tALBEDO = sum;\n\tROUGHNESS = max(0.1, sum.x);\n}\n";
}

BENCHMARK(shaders) {
	register_core_types();
	{
		const std::string material = make_material();
		const String code = material.c_str();
		ShaderTypes types;
		ShaderLanguage parser;
		const auto compile = [&] {
			// One parser serves all rounds, and each round starts from the source text.
			const Error err = parser.compile_source(code, types.get_functions(VisualServer::SHADER_SPATIAL),
					types.get_modes(VisualServer::SHADER_SPATIAL), types.get_types());
			// Stops the run on an error, so that the time of a parse that gave up early is never
			// taken for a result.
			CRASH_IF(err != OK, parser.get_error_text());
		};
		const auto count_words = [&] {
			std::unordered_map<std::string, int> words;
			// Separators next to each other enclose an empty word, which is counted too: "a, b"
			// gives "a", "" and "b". At the last word end is npos; substr() then takes what is
			// left, and begin becomes npos, which ends the loop.
			for (size_t begin = 0; begin != std::string::npos;) {
				const size_t end = material.find_first_of(" \n\t(),;.", begin);
				++words[material.substr(begin, end - begin)];
				begin = end == std::string::npos ? end : end + 1;
			}
			keep(words);
		};
		printf("  %d lines, %d characters\n", int(std::count(material.begin(), material.end(), '\n')), code.length());
		compare("compile a material / count its words", 5, compile, count_words);
	}
	unregister_core_types();
}
