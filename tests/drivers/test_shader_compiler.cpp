/*
 * Compiles shaders of the engine's language and checks the GLSL that comes out, for the newer and
 * the older renderer. Most tests compare text, offsets, flags or errors from the fixture's
 * compile. Two others feed random shaders through the compiler and let a real GL context build the
 * result, so they need the context before any program. Hooks and project settings carry state
 * between calls: hooks last for one test, and the fixture sets and clears the settings around it.
 */
#include "core/engine/project_settings.h"
#include "drivers/gles2/rasterizer_gles2.h"
#include "drivers/gles3/shader_compiler_gles3.h"
#include "drivers/gles3/shaders/particles.glsl.h"
#include "servers/visual/visual_server_raster.h"
#include "tests/gl_context.h"
#include "tests/random_shader.h"
#include "tests/reports.h"

class ShaderCompilerTest : public testing::Test {
protected:
	static constexpr const char *FORCE_LAMBERT = "rendering/quality/shading/force_lambert_over_burley";
	static constexpr const char *FORCE_BLINN = "rendering/quality/shading/force_blinn_over_ggx";

	// What one call of compile yields: the generated code, the uniforms found and the error, so
	// that a test can look at them together.
	struct Compiled : ShaderCompiler::GeneratedShader {
		Map<StringName, ShaderLanguage::ShaderNode::Uniform> uniforms;
		Error error;

		// Joins the lines in the order the compiler added them, so comparisons with it also fix
		// that order.
		std::string get_defines() const {
			std::string text;
			for (const CharString &line : define_lines) {
				text += line.get_data();
			}
			return text;
		}
	};

	const ShaderTypes types;
	ShaderCompiler::CompileHooks hooks;

	ShaderCompilerTest() {
		// Both settings replace the lighting models a shader asks for, so they are off unless a
		// test turns them on.
		ProjectSettings::get_singleton()->set(FORCE_LAMBERT, false);
		ProjectSettings::get_singleton()->set(FORCE_BLINN, false);
	}
	~ShaderCompilerTest() override {
		// A nil value removes a setting, so nothing is left of it for other tests.
		ProjectSettings::get_singleton()->set(FORCE_LAMBERT, Variant());
		ProjectSettings::get_singleton()->set(FORCE_BLINN, Variant());
	}

	Compiled compile(ShaderCompiler &p_compiler, VisualServer::ShaderMode p_mode, const std::string &p_code) {
		Compiled compiled;
		// Points into this call's result and is set anew each time; after the return it must not
		// be used. The other hooks stay as the test has set them, so a second compile writes to
		// the same targets again.
		hooks.uniforms_out = &compiled.uniforms;
		// Reports still receives the message of a failed compile, as the parse error further down
		// shows.
		const Silence silence;
		compiled.error = p_compiler.compile_shader(p_mode, p_code.c_str(), hooks, "res://a.shader", compiled);
		return compiled;
	}
};

TEST_F(ShaderCompilerTest, keeps_the_meaning_of_expressions) {
	ShaderCompilerGLES3 compiler;
	// Names get m_ in front, and brackets keep the order of evaluation. The spaces in "- -"
	// matter, since "--" would be a decrement. 1e39 does not fit a float and becomes 1.0/0.0, and
	// bgx turns into zyx because GLSL does not mix the two sets of letters in one swizzle.
	static constexpr const char *CASES[][2] = {
		{ "a = b + c", "m_a=(m_b+m_c)" },
		{ "a = b - -c", "m_a=(m_b- -m_c)" },
		{ "a = b - (-0.5)", "m_a=(m_b- -0.5)" },
		{ "a = - -b", "m_a= - -m_b" },
		{ "a = b + ++c", "m_a=(m_b+ ++m_c)" },
		{ "a = (b = c) * 2.0", "m_a=((m_b=m_c)*2.0)" },
		{ "a = 1234567.0 + 0.1", "m_a=(1234567.0+0.1)" },
		{ "a = b > c ? 1.0 : 1e39", "m_a=((m_b>m_c)?1.0:(1.0/0.0))" },
		{ "a = (-v).x", "m_a=( -m_v).x" },
		{ "v = v.bgx", "m_v=m_v.zyx" },
		{ "v[2] = mat3(1.0)[1][0]", "m_v.z=mat3(1.0,0.0,0.0,0.0,1.0,0.0,0.0,0.0,1.0)[1].x" },
		{ "a = float(2 * l.length() + 1)", "m_a=float((2*m_l.length()+1))" },
		{ "VERTEX.x = a_b(a)", "outvec.xy.x=m_a_b(m_a)" },
	};
	for (const auto &[source, glsl] : CASES) {
		// The declarations end with a line break, so the statement under test gets a line of its
		// own.
		const Compiled compiled = compile(compiler, VisualServer::SHADER_CANVAS_ITEM,
				"shader_type canvas_item; float a_b(float x) { return x; } void vertex() { float a, b, c, l[2]; vec3 v;\n" +
						std::string(source) + "; }");
		const Vector<String> lines = compiled.vertex_body.split("\n");
		ASSERT_GE(lines.size(), 3) << source;
		// The statement is the last one of the function and stands third from the end of the split
		// text.
		EXPECT_EQ(lines[lines.size() - 3], "\t" + String(glsl) + ";") << source;
	}
}

TEST_F(ShaderCompilerTest, lays_uniforms_out_as_opengl_does) {
	ShaderCompilerGLES3 compiler;
	// Offsets follow std140. In the second case b is aligned to 16 and takes 12 bytes, so c fits
	// in at 28, and the sampler takes no room. In the last one mat3 fills three columns of 16,
	// which puts the vec2 at 48, and mat2 fills 64 to 96. The sizes fit the end rounded up to 16
	// plus 16 more: 4 gives 32, 32 gives 48, 100 gives 128.
	const struct {
		const char *uniforms;
		std::vector<uint32_t> offsets;
		uint32_t size;
	} CASES[] = {
		{ "sampler2D t", {}, 0 },
		{ "float a; uniform vec3 b; uniform sampler2D t; uniform float c", { 0, 16, 28 }, 48 },
		{ "bool a", { 0 }, 32 },
		{ "mat3 a; uniform vec2 b; uniform bvec2 c; uniform mat2 d; uniform int e", { 0, 48, 56, 64, 96 }, 128 },
	};
	for (const auto &test : CASES) {
		const Compiled compiled =
				compile(compiler, VisualServer::SHADER_SPATIAL, "shader_type spatial; uniform " + std::string(test.uniforms) + ";");
		EXPECT_EQ(std::vector<uint32_t>(compiled.material_offsets.begin(), compiled.material_offsets.end()), test.offsets);
		EXPECT_EQ(compiled.material_block_size, test.size) << test.uniforms;
		// A shader with nothing but a sampler has no block, so it must not ask for one.
		EXPECT_EQ(compiled.get_defines(), test.size > 0 ? "#define USE_MATERIAL\n" : "");
	}
}

TEST_F(ShaderCompilerTest, tells_what_a_shader_uses) {
	ShaderCompilerGLES3 compiler;
	int cull_mode = 1;
	bool flags[5] = {};
	// The compiler writes through these pointers, so the targets have to live as long as compile
	// is called with the hooks.
	hooks.mode_value_targets["cull_disabled"] = { &cull_mode, 2 };
	hooks.mode_flag_targets["unshaded"] = &flags[0];
	hooks.usage_flag_targets["DISCARD"] = &flags[1];
	hooks.write_flag_targets["VERTEX"] = &flags[2];
	hooks.write_flag_targets["UV"] = &flags[3];
	hooks.write_flag_targets["NORMAL"] = &flags[4];
	const Compiled compiled = compile(compiler, VisualServer::SHADER_SPATIAL,
			"shader_type spatial; render_mode unshaded, cull_disabled, diffuse_burley, specular_schlick_ggx;"
			"void grow(inout vec3 what) { what *= 2.0; }"
			"void vertex() { grow(VERTEX); NORMAL.y = UV.x; }"
			"void light() { if (TIME > 1.0) { discard; } }");
	EXPECT_EQ(compiled.error, OK);
	EXPECT_EQ(cull_mode, 2);
	// VERTEX counts as written although it is only handed to an inout parameter, and NORMAL
	// although one component is set. UV is just read, so flags[3] stays false.
	EXPECT_TRUE(flags[0] && flags[1] && flags[2] && !flags[3] && flags[4]);
	// TIME appears in light() alone, which belongs to the fragment stage.
	EXPECT_TRUE(compiled.fragment_uses_time && !compiled.vertex_uses_time);
	EXPECT_EQ(compiled.get_defines(),
			"#define DO_SIDE_CHECK\n#define DIFFUSE_BURLEY\n#define SPECULAR_SCHLICK_GGX\n#define ENABLE_UV_INTERP\n");

	ProjectSettings::get_singleton()->set(FORCE_LAMBERT, true);
	ProjectSettings::get_singleton()->set(FORCE_BLINN, true);
	// Built after the settings have changed, so that they apply to it. Burley then leaves no
	// define at all, and GGX is replaced by Blinn.
	ShaderCompilerGLES3 plain;
	EXPECT_EQ(compile(plain, VisualServer::SHADER_SPATIAL, "shader_type spatial; render_mode diffuse_burley, specular_schlick_ggx;")
					  .get_defines(),
			"#define SPECULAR_BLINN\n");

	Reports reports;
	EXPECT_EQ(compile(compiler, VisualServer::SHADER_SPATIAL, "shader_type spatial;\nuniform what;").error, ERR_PARSE_ERROR);
	EXPECT_EQ(reports.take(), ": Expected datatype. ");
}

// Has what the code of canvas items can name.
struct StageProgram {
	static const ShaderProgram PROGRAM;
	enum Conditional : int {};
	enum Uniform : int {};
};

// The lines in capitals are the places where generated code goes in. UniformData stands behind
// USE_MATERIAL because GLSL allows no empty block. Both main functions add the variables a shader
// may write into their output, so what it writes has an effect.
constexpr ShaderProgram StageProgram::PROGRAM = { "StageShaderGLES3", {}, {}, {}, {}, {}, {},
	R"(
uniform float time;
uniform mat4 modelview_matrix, projection_matrix, extra_matrix;
uniform vec2 color_texpixel_size;
uniform bool at_light_pass;
vec4 outvec = vec4(0.0), color = vec4(0.0), final_modulate_alias = vec4(0.0), instance_custom = vec4(0.0);
vec2 uv = vec2(0.0);
float point_size = 0.0;
#ifdef USE_MATERIAL
layout(std140) uniform UniformData {
MATERIAL_UNIFORMS
};
#endif
VERTEX_SHADER_GLOBALS
void run() {
VERTEX_SHADER_CODE
}
void main() {
	run();
	gl_Position = outvec + color + final_modulate_alias + vec4(uv, point_size, 0.0);
}
)",
	R"(
out vec4 frag_color;
uniform float time;
uniform vec2 color_texpixel_size, screen_pixel_size;
uniform bool at_light_pass;
uniform sampler2D color_texture, normal_texture, screen_texture;
vec4 color = vec4(0.0), final_modulate_alias = vec4(0.0), light = vec4(0.0), light_color = vec4(0.0), shadow_color = vec4(0.0);
vec3 normal = vec3(0.0), normal_map = vec3(0.0);
vec2 uv = vec2(0.0), screen_uv = vec2(0.0), light_vec = vec2(0.0), light_uv = vec2(0.0), shadow_vec = vec2(0.0);
float normal_depth = 0.0, light_height = 0.0;
#ifdef USE_MATERIAL
layout(std140) uniform UniformData {
MATERIAL_UNIFORMS
};
#endif
FRAGMENT_SHADER_GLOBALS
void run_light() {
LIGHT_SHADER_CODE
}
void run() {
FRAGMENT_SHADER_CODE
}
void main() {
	run();
	run_light();
	frag_color = color + light + light_color + shadow_color + vec4(normal + normal_map, light_height) + vec4(light_vec, shadow_vec);
}
)" };

// More for a long night: QUENRA_SHADERS=5000 build/checked/bin/test_drivers --gtest_filter=*takes
TEST_F(ShaderCompilerTest, refuses_more_varyings_than_there_is_room_for) {
	ShaderCompilerGLES3 compiler;
	// Counted in floats. vec4 a[16] is exactly 64 and passes. vec4 a[15] and mat2 are 60 + 4, so c
	// makes 65, but it only counts in the case where the fragment code reads it. The huge array
	// needs 8000000000, more than 32 bits hold, and must not wrap around into a small number.
	compiler.max_varying_components = 64;
	static constexpr struct {
		const char *varyings;
		const char *pixels;
		Error error;
	} CASES[] = {
		{ "varying vec4 a[16];", "ALBEDO = a[3].rgb;", OK },
		{ "varying vec4 a[15]; varying mat2 b; varying float c;", "ALBEDO = a[3].rgb * b[0].x;", OK },
		{ "varying vec4 a[15]; varying mat2 b; varying float c;", "ALBEDO = a[3].rgb * b[0].x * c;", ERR_UNAVAILABLE },
		{ "varying vec4 a[2000000000];", "", ERR_UNAVAILABLE },
	};
	for (const auto &[varyings, pixels, error] : CASES) {
		const Compiled compiled = compile(compiler, VisualServer::SHADER_SPATIAL,
				std::string("shader_type spatial; uniform float u; ") + varyings + "void fragment() { " + pixels + " }");
		EXPECT_EQ(compiled.error, error) << varyings << pixels;
		// A refused shader must not leave uniforms behind.
		EXPECT_EQ(compiled.uniforms.empty(), error != OK);
	}
}

TEST_F(ShaderCompilerTest, makes_glsl_of_all_that_the_language_takes) {
	const GLContext context;
	ShaderCompilerGLES3 compiler;
	const char *wanted = getenv("QUENRA_SHADERS");
	// Takes programs of different types. ASSERT_EQ returns from this lambda only, so the particles
	// still have their turn after a failure among the canvas shaders.
	const auto run = [&](auto &&p_program, VisualServer::ShaderMode p_mode, int p_count) {
		p_program.init();
		for (int seed = 0; seed < (wanted ? atoi(wanted) : p_count); ++seed) {
			// The seed decides the text, so the number in a failure message is enough to get the
			// same shader again.
			const std::string text = RandomShader(seed).write(p_mode);
			const Compiled shader = compile(compiler, p_mode, text);
			ASSERT_EQ(shader.error, OK) << seed << text;
			const uint32_t code = p_program.create_custom_shader();
			p_program.set_custom_shader_code(code, shader.vertex_body, shader.vertex_globals, shader.fragment_body, shader.light_body,
					shader.fragment_globals, shader.material_members, shader.sampler_names, shader.define_lines);
			p_program.set_custom_shader(code);
			// Binding builds the selected custom code, so GLSL that the driver refuses shows up
			// here. The code is freed afterwards, before the next seed makes its own.
			EXPECT_TRUE(p_program.bind()) << seed;
			p_program.free_custom_shader(code);
		}
	};
	run(ProgramGLES3<StageProgram>(), VisualServer::SHADER_CANVAS_ITEM, 15);
	run(ParticlesShaderGLES3(), VisualServer::SHADER_PARTICLES, 10);
}

TEST_F(ShaderCompilerTest, says_in_older_glsl_what_it_can) {
	// The renderer and the server are set up before the compiler is created.
	RasterizerGLES2::make_current();
	VisualServerRaster server;
	ShaderCompilerGLES2 compiler;
	// Old GLSL names texture functions by sampler type and has no integer %, so helper functions
	// stand in. The operand i++ is passed once and so takes effect once. In a vertex shader the
	// third argument of texture becomes an explicit level.
	static constexpr const char *CASES[][2] = {
		{ "a = texture(s, v).x", "m_a=texture2D(m_s, m_v).x" },
		{ "a = texture(s, v, 2.0).x", "m_a=texture2DLod(m_s, m_v, 2.0).x" },
		{ "a = textureLod(c, vec3(1.0), a).x", "m_a=textureCubeLod(m_c, vec3(1.0,1.0,1.0), m_a).x" },
		{ "v = mix(v, v, bvec2(true))", "m_v=select2(m_v, m_v, bvec2(true,true))" },
		{ "i = i++ % 3 + 1", "m_i=(remainder(m_i++, 3)+1)" },
		{ "i %= 2 + i", "set_remainder(m_i, (2+m_i))" },
	};
	for (const auto &[source, glsl] : CASES) {
		const Compiled compiled = compile(compiler, VisualServer::SHADER_CANVAS_ITEM,
				"shader_type canvas_item; uniform sampler2D s; uniform samplerCube c; void vertex() { float a; vec2 v; int i;\n" +
						std::string(source) + "; }");
		const Vector<String> lines = compiled.vertex_body.split("\n");
		ASSERT_GE(lines.size(), 3) << source;
		EXPECT_EQ(lines[lines.size() - 3], "\t" + String(glsl) + ";") << source << lines[lines.size() - 3].utf8().get_data();
	}
	const Compiled compiled = compile(compiler, VisualServer::SHADER_CANVAS_ITEM,
			"shader_type canvas_item; uniform vec3 a__b; uniform mat2 m; varying flat lowp float f; void fragment() { COLOR.a = sinh(f); "
			"}");
	EXPECT_EQ(compiled.get_defines(), "#define COLOR_USED\n#define SINH_USED\n");
	EXPECT_EQ(compiled.material_members, "");
	// GLSL reserves names with two underscores in a row, so the second one is written as _dus_.
	EXPECT_EQ(compiled.value_names, Vector<StringName>({ "m_a_dus_b", "m_m" }));
	// Offsets are still given although no block is declared: the vec3 ends at 12 and the matrix
	// starts at the next multiple of 16. The uniforms are declared one by one instead, which
	// leaves material_members empty.
	EXPECT_EQ(compiled.material_offsets, Vector<uint32_t>({ 0, 16 }));
	EXPECT_NE(compiled.fragment_globals.find("uniform vec3 m_a_dus_b;\n"), -1);
	EXPECT_NE(compiled.fragment_globals.find("flat_varying lowp float m_f;\n"), -1);
}

TEST_F(ShaderCompilerTest, makes_older_glsl_of_all_that_the_language_takes) {
	RasterizerGLES2::make_current();
	const VisualServerRaster server;
	// A context of OpenGL 2.1, so the driver itself judges the older GLSL.
	const GLContext context(64, 64, gl::Version::OPENGL_2_1);
	ShaderCompilerGLES2 compiler;
	const char *wanted = getenv("QUENRA_SHADERS");
	CanvasShaderGLES program(ShaderGLES2::DIALECT);
	program.init();
	Reports reports;
	for (int seed = 0; seed < (wanted ? atoi(wanted) : 12); ++seed) {
		const std::string text = RandomShader(seed, true).write(VisualServer::SHADER_CANVAS_ITEM);
		const Compiled shader = compile(compiler, VisualServer::SHADER_CANVAS_ITEM, text);
		ASSERT_EQ(shader.error, OK) << seed << text << reports.take();
		const uint32_t code = program.create_custom_shader();
		program.set_custom_shader_code(code, shader.vertex_body, shader.vertex_globals, shader.fragment_body, shader.light_body,
				shader.fragment_globals, shader.material_members, shader.sampler_names, shader.define_lines);
		program.set_custom_shader(code);
		// Odd seeds are built with lighting and even ones without, so both variants meet random
		// code.
		program.set_conditional(CanvasShaderGLES::USE_LIGHTING, seed % 2);
		EXPECT_TRUE(program.bind()) << seed;
		program.free_custom_shader(code);
	}
}
