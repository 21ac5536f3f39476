/*
 * Checks the generated shader classes inside a GL context: which variants get built, when a bind
 * counts as a change, how broken custom code behaves, and what the programs compute. Picture
 * shaders draw a square into a small float target and read the pixels back, while blend shapes and
 * particles run through transform feedback and read the vertices back. Conditionals choose a
 * variant, bind makes it current, and uniforms go to the bound program, so the tests that compute
 * something keep to that order. Each test creates its context first and ends by asking it for
 * messages, of which there must be none.
 */
#include "drivers/gles3/shaders/blend_shape.glsl.h"
#include "drivers/gles3/shaders/copy.glsl.h"
#include "drivers/gles3/shaders/cubemap_filter.glsl.h"
#include "drivers/gles3/shaders/particles.glsl.h"
#include "tests/gl_context.h"
#include "tests/reports.h"

#include <cmath>
#include <functional>

// A target of floats, and the square that covers it.
class Canvas {
	GLuint _framebuffer = 0;
	GLuint _texture = 0;
	GLuint _array = 0;
	GLuint _buffer = 0;
	const int _width;
	const int _height;

public:
	// Leaves its framebuffer, vertex array and buffer bound, and draw() relies on that because it
	// binds none of them itself.
	Canvas(int p_width, int p_height) : _width(p_width), _height(p_height) {
		gl::GenTextures(1, &_texture);
		gl::BindTexture(GL_TEXTURE_2D, _texture);
		// Float storage keeps results above one, such as the 2 of the multiplier case, and is
		// precise enough for a tolerance of 1e-4.
		gl::TexImage2D(GL_TEXTURE_2D, 0, GL_RGBA32F, p_width, p_height, 0, GL_RGBA, GL_FLOAT, nullptr);
		gl::GenFramebuffers(1, &_framebuffer);
		gl::BindFramebuffer(GL_FRAMEBUFFER, _framebuffer);
		gl::FramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, _texture, 0);
		gl::Viewport(0, 0, p_width, p_height);
		// Positions, coordinates, and directions that look along -z.
		const float vertices[] = {
			-1, -1, 0, 0, -1, -1, -1, //
			-1, 1, 0, 1, -1, 1, -1,	  //
			1, 1, 1, 1, 1, 1, -1,	  //
			1, -1, 1, 0, 1, -1, -1,	  //
		};
		gl::GenVertexArrays(1, &_array);
		gl::BindVertexArray(_array);
		gl::GenBuffers(1, &_buffer);
		gl::BindBuffer(GL_ARRAY_BUFFER, _buffer);
		gl::BufferData(GL_ARRAY_BUFFER, sizeof(vertices), vertices, GL_STATIC_DRAW);
		// A vertex is 2 + 2 + 3 floats, hence a stride of 28 bytes, with the coordinates at byte 8
		// and the directions at byte 16.
		gl::VertexAttribPointer(0, 2, GL_FLOAT, GL_FALSE, 28, nullptr);
		gl::EnableVertexAttribArray(0);
		// The pointer for location 4 is set in draw(), which chooses between coordinates and
		// directions.
		gl::EnableVertexAttribArray(4);
	}
	// Deleting needs a live context, so tests declare the context before the canvas and it is
	// destroyed after it.
	~Canvas() {
		gl::DeleteFramebuffers(1, &_framebuffer);
		gl::DeleteTextures(1, &_texture);
		gl::DeleteVertexArrays(1, &_array);
		gl::DeleteBuffers(1, &_buffer);
	}

	// Colours from the lower left on.
	std::vector<Color> draw(bool p_directions = false) const {
		// The pointer refers to whatever buffer is bound to GL_ARRAY_BUFFER at this moment, which
		// has to be the one from the constructor.
		gl::VertexAttribPointer(4, p_directions ? 3 : 2, GL_FLOAT, GL_FALSE, 28, reinterpret_cast<void *>(p_directions ? 16 : 8));
		gl::ClearColor(0, 0, 0, 0);
		gl::Clear(GL_COLOR_BUFFER_BIT);
		gl::DrawArrays(GL_TRIANGLE_FAN, 0, 4);
		std::vector<Color> pixels(_width * _height);
		// Rows arrive from the bottom up: on a 4 by 4 canvas index 0 is the lower left pixel, 3
		// the lower right and 15 the upper right.
		gl::ReadPixels(0, 0, _width, _height, GL_RGBA, GL_FLOAT, pixels.data());
		return pixels;
	}
};

// The result of bind() says whether the current program changed, not whether the shader is usable.
// A second bind in a row gives false, while coming back from another shader or switching a
// conditional gives true.
TEST(ShaderGLES3, builds_a_variant_once_for_each_combination) {
	GLContext context;
	CopyShaderGLES3 copy;
	CopyShaderGLES3 other;
	copy.init();
	other.init();

	EXPECT_TRUE(copy.bind());
	EXPECT_FALSE(copy.bind());
	EXPECT_TRUE(other.bind());
	EXPECT_TRUE(copy.bind());
	copy.set_conditional(CopyShaderGLES3::USE_LOD, true);
	EXPECT_TRUE(copy.bind());
	copy.set_conditional(CopyShaderGLES3::USE_LOD, false);
	EXPECT_TRUE(copy.bind());
	// Three different requests for copy needed two programs, without and with USE_LOD; going back
	// to the first one reused it.
	EXPECT_EQ(copy.get_version_count(), 2);

	const Silence silence;
	Reports reports;
	// The 21 conditionals have the numbers 0 to 20, so 21 is the first that must be refused. The
	// bind that follows gives false because the refused call left the chosen variant alone.
	copy.set_conditional(CopyShaderGLES3::Conditional(21), true);
	EXPECT_TRUE(reports.has("Index p_which = 21 is out of bounds (conditional_count = 21)")) << reports.take();
	EXPECT_FALSE(copy.bind());
	copy.set_uniform(CopyShaderGLES3::MIP_LEVEL, 1.0f);
	// Empties the collected reports, so that the next check sees just what comes after.
	reports.take();
	other.bind();
	copy.set_conditional(CopyShaderGLES3::USE_LOD, true);
	copy.bind();
	other.bind();
	// The other shader was bound last, so this uniform would land in the wrong program; the call
	// has to report that instead.
	copy.set_uniform(CopyShaderGLES3::MIP_LEVEL, 1.0f);
	EXPECT_TRUE(reports.has("Condition \"get_active()!=this\" is true.")) << reports.take();
	EXPECT_EQ(context.take_messages(), "");
}

TEST(ShaderGLES3, survives_code_that_does_not_compile) {
	GLContext context;
	ParticlesShaderGLES3 particles;
	CopyShaderGLES3 copy;
	particles.init();
	copy.init();
	const uint32_t code = particles.create_custom_shader();
	// Fills in the vertex and fragment code alone and leaves the other pieces empty, under the one
	// code number that the whole test uses.
	const auto set_code = [&](const char *p_vertex, const char *p_fragment) {
		particles.set_custom_shader_code(code, p_vertex, "", p_fragment, "", "", "", Vector<StringName>(), Vector<CharString>());
	};
	const Silence silence;
	Reports reports;

	set_code("{ mass = 2.0; }", "{ no such thing; }");
	// Something valid has to be active before the failing bind, or the later check for no active
	// shader would prove nothing.
	copy.bind();
	particles.set_custom_shader(code);
	EXPECT_FALSE(particles.bind());
	const std::string text = reports.take();
	EXPECT_NE(text.find("ParticlesShaderGLES3: Fragment Program Compilation Failed:\n"), std::string::npos) << text;
	EXPECT_NE(text.find("Method failed. Returning: 0"), std::string::npos) << text;
	// The failure is remembered: binding again fails quietly, without another compilation or
	// another report.
	EXPECT_FALSE(particles.bind());
	EXPECT_EQ(reports.take(), "");
	// Nothing draws in its place, and what drew before is bound anew.
	EXPECT_EQ(ShaderGLES3::get_active(), nullptr);
	EXPECT_TRUE(copy.bind());

	// The failed compilation leaves messages in the context. They are taken here so that the check
	// at the end covers the working programs alone.
	EXPECT_NE(context.take_messages(), "");
	set_code("{ mass = 2.0; }", "");
	EXPECT_TRUE(particles.bind());
	// New code counts from the next time on, also without another program in between.
	set_code("{ mass = 3.0; }", "");
	EXPECT_TRUE(particles.bind());

	// Freeing the code that is in use also ends its program: no shader stays active and the count
	// of variants falls to zero.
	particles.free_custom_shader(code);
	EXPECT_EQ(ShaderGLES3::get_active(), nullptr);
	EXPECT_EQ(particles.get_version_count(), 0);
	// The shader still points to the freed code, so binding fails with a report until another code
	// is chosen.
	EXPECT_FALSE(particles.bind());
	EXPECT_TRUE(reports.has("custom_code_map.has(conditional_version.code_version)"));
	// Freeing the same code twice must leave the shader usable. With code 0 it runs without custom
	// code again.
	particles.free_custom_shader(code);
	particles.set_custom_shader(0);
	EXPECT_TRUE(particles.bind());
	EXPECT_EQ(context.take_messages(), "");
}

// Builds each listed variant with one shader object and expects every bind to change the program.
// Two equal variants in a row would fail here even if they link, since the second bind would
// change nothing.
template <typename Shader>
static void expect_links(const std::vector<std::vector<typename Shader::Conditional>> &p_variants) {
	Shader shader;
	shader.init();
	for (const auto &variant : p_variants) {
		for (size_t i = 0; i < Shader::PROGRAM.conditionals.size(); ++i) {
			// Every conditional is set, on or off, so nothing carries over from the variant
			// before.
			shader.set_conditional(typename Shader::Conditional(i), std::find(variant.begin(), variant.end(), i) != variant.end());
		}
		EXPECT_TRUE(shader.bind());
	}
}

TEST(ShaderGLES3, links_the_variants_that_the_storage_uses) {
	GLContext context;
	using Copy = CopyShaderGLES3;
	expect_links<Copy>({
			{ Copy::USE_DISPLAY_TRANSFORM, Copy::DISABLE_ALPHA },
			{ Copy::DRAW_XR_CAMERA, Copy::USE_ASYM_PANO, Copy::USE_MULTIPLIER },
			{ Copy::V_FLIP, Copy::LINEAR_TO_SRGB },
			{ Copy::USE_TEXTURE3D },
			{ Copy::USE_TEXTURE2DARRAY, Copy::SRGB_TO_LINEAR },
			{ Copy::USE_CUBEMAP, Copy::USE_COPY_SECTION, Copy::DEBUG_GRADIENT },
			{ Copy::SEP_CBCR_TEXTURE, Copy::YCBCR_TO_SRGB },
			{ Copy::USE_LOD, Copy::USE_BCS, Copy::USE_COLOR_CORRECTION },
			{ Copy::GAUSSIAN_HORIZONTAL, Copy::USE_COPY_SECTION },
			{ Copy::GAUSSIAN_VERTICAL },
	});
	using Filter = CubemapFilterShaderGLES3;
	expect_links<Filter>({
			{ Filter::LOW_QUALITY },
			{ Filter::USE_DUAL_PARABOLOID, Filter::USE_SOURCE_PANORAMA },
			{ Filter::USE_DUAL_PARABOLOID, Filter::USE_SOURCE_PANORAMA, Filter::COMPUTE_IRRADIANCE },
			{ Filter::USE_DUAL_PARABOLOID, Filter::USE_SOURCE_PANORAMA, Filter::COMPUTE_IRRADIANCE, Filter::LOW_QUALITY },
			{ Filter::USE_DUAL_PARABOLOID, Filter::USE_SOURCE_DUAL_PARABOLOID_ARRAY, Filter::LOW_QUALITY },
			{ Filter::USE_DUAL_PARABOLOID, Filter::USE_SOURCE_DUAL_PARABOLOID },
			{ Filter::USE_DIRECT_WRITE },
	});
	using Blend = BlendShapeShaderGLES3;
	expect_links<Blend>({
			{ Blend::USE_2D_VERTEX, Blend::ENABLE_COLOR, Blend::ENABLE_UV, Blend::ENABLE_BLEND },
			{ Blend::ENABLE_NORMAL, Blend::ENABLE_TANGENT, Blend::ENABLE_UV2, Blend::ENABLE_SKELETON },
			{ Blend::ENABLE_NORMAL, Blend::ENABLE_SKELETON, Blend::ENABLE_BLEND },
	});
	// The empty list is the plain program, with each conditional switched off.
	expect_links<ParticlesShaderGLES3>({ { ParticlesShaderGLES3::PARTICLES_COPY }, {} });
	EXPECT_EQ(context.take_messages(), "");
}

TEST(ShaderGLES3, copies_and_converts_pictures) {
	GLContext context;
	using Copy = CopyShaderGLES3;
	Copy copy;
	copy.init();
	// Made before the source texture, because its constructor binds its own texture to the same
	// target and the shader would otherwise sample the picture it draws into.
	const Canvas canvas(4, 4);
	// Four texels, each its own colour; the last one is the grey that the conversions are checked with.
	const float texels[] = { 1, 0, 0, 1, 0, 1, 0, 1, 0, 0, 1, 0.25f, 0.5f, 0.5f, 0.5f, 1 };
	GLuint texture = 0;
	gl::GenTextures(1, &texture);
	gl::BindTexture(GL_TEXTURE_2D, texture);
	gl::TexImage2D(GL_TEXTURE_2D, 0, GL_RGBA32F, 2, 2, 0, GL_RGBA, GL_FLOAT, texels);
	// Without mipmaps the default minifying filter would leave the texture incomplete. Nearest
	// sampling also gives exact texels, with no blending between neighbours.
	gl::TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
	gl::TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_NEAREST);

	// The texels start at the bottom row, so red is lower left, green lower right, blue upper left
	// and grey upper right. Flipping thus puts blue first and green last. For the conversions,
	// grey 0.5 becomes ((0.5 + 0.055) / 1.055) ^ 2.4 = 0.21404 in one direction and 1.055 * 0.5 ^
	// (1 / 2.4) - 0.055 = 0.73536 in the other.
	const struct {
		std::vector<Copy::Conditional> conditionals;
		// Pixels at the lower left and at the upper right.
		Color first;
		Color last;
	} CASES[] = {
		{ {}, Color(1, 0, 0, 1), Color(0.5, 0.5, 0.5, 1) },
		{ { Copy::V_FLIP }, Color(0, 0, 1, 0.25), Color(0, 1, 0, 1) },
		// Only the upper right quarter, from the upper right quarter.
		{ { Copy::USE_COPY_SECTION, Copy::USE_DISPLAY_TRANSFORM }, Color(0, 0, 0, 0), Color(0.5, 0.5, 0.5, 1) },
		{ { Copy::SRGB_TO_LINEAR }, Color(1, 0, 0, 1), Color(0.21404, 0.21404, 0.21404, 1) },
		{ { Copy::LINEAR_TO_SRGB }, Color(1, 0, 0, 1), Color(0.73536, 0.73536, 0.73536, 1) },
		{ { Copy::USE_MULTIPLIER }, Color(2, 0, 0, 1), Color(1, 1, 1, 1) },
		{ { Copy::USE_BCS }, Color(1.16667, 0.16667, 0.16667, 1), Color(0.75, 0.75, 0.75, 1) },
		// What lies ahead, along -z, is the middle of the panorama, and its top comes first.
		{ { Copy::USE_PANORAMA }, Color(0.5, 0.5, 0.5, 1), Color(1, 0, 0, 1) },
	};
	for (const auto &test : CASES) {
		for (const Copy::Conditional conditional : test.conditionals) {
			copy.set_conditional(conditional, true);
		}
		// Has to follow the conditionals and precede the uniforms, which are set for the bound
		// variant. All cases get the same values, whether their variant uses them or not.
		copy.bind();
		copy.set_uniform(Copy::COPY_SECTION, Color(0.5, 0.5, 0.5, 0.5));
		copy.set_uniform(Copy::MULTIPLIER, 2.0f);
		// Brightness 1.5 turns red into (1.5, 0, 0), whose average is 0.5. Saturation keeps two
		// thirds of the distance from it: 0.5 + 1 * 2/3 = 1.16667 and 0.5 - 0.5 * 2/3 = 0.16667.
		// Grey has no such distance and just becomes 0.75.
		copy.set_uniform(Copy::BCS, Vector3(1.5, 1, 0.66667));
		copy.set_uniform(Copy::SKY_TRANSFORM, Transform());
		// The panorama is looked up by direction, the other cases by coordinates. The check for an
		// empty list must come first, as the plain case has no first conditional.
		const std::vector<Color> pixels = canvas.draw(!test.conditionals.empty() && test.conditionals[0] == Copy::USE_PANORAMA);
		const std::string name = test.conditionals.empty() ? "" : std::to_string(test.conditionals[0]);
		for (int i = 0; i < 4; ++i) {
			EXPECT_NEAR(pixels[0][i], test.first[i], 1e-4) << name;
			EXPECT_NEAR(pixels[15][i], test.last[i], 1e-4) << name;
		}
		// The shader is shared by all cases, so each one puts its conditionals back.
		for (const Copy::Conditional conditional : test.conditionals) {
			copy.set_conditional(conditional, false);
		}
	}
	gl::DeleteTextures(1, &texture);
	EXPECT_EQ(context.take_messages(), "");
}

TEST(ShaderGLES3, filters_surroundings) {
	GLContext context;
	using Filter = CubemapFilterShaderGLES3;
	Filter filter;
	filter.init();
	filter.set_conditional(Filter::USE_SOURCE_PANORAMA, true);
	filter.set_conditional(Filter::USE_DUAL_PARABOLOID, true);
	filter.set_conditional(Filter::LOW_QUALITY, true);
	const Canvas canvas(4, 4);
	// A bright sky over dark ground.
	float texels[8 * 4][4];
	// A row has 8 texels, so the first 16 are the two rows at the top of the panorama.
	for (int i = 0; i < 32; ++i) {
		std::fill_n(texels[i], 4, i < 16 ? 2.0f : 0.0f);
	}
	GLuint texture = 0;
	gl::GenTextures(1, &texture);
	gl::BindTexture(GL_TEXTURE_2D, texture);
	gl::TexImage2D(GL_TEXTURE_2D, 0, GL_RGBA32F, 8, 4, 0, GL_RGBA, GL_FLOAT, texels);
	// The default minifying filter needs the whole chain of mipmaps, or the texture would be
	// incomplete.
	gl::GenerateMipmap(GL_TEXTURE_2D);

	// Draws one variant and switches its conditional off afterwards, even if it was on before.
	// Callers that pass a conditional they still need must switch it on again.
	const auto draw = [&](Filter::Conditional p_conditional, float p_roughness, bool p_z_flip) {
		filter.set_conditional(p_conditional, true);
		filter.bind();
		filter.set_uniform(Filter::ROUGHNESS, p_roughness);
		filter.set_uniform(Filter::SOURCE_RESOLUTION, 2.0f);
		filter.set_uniform(Filter::Z_FLIP, p_z_flip);
		filter.set_uniform(Filter::SHARED_STEPS, 1);
		const std::vector<Color> pixels = canvas.draw();
		filter.set_conditional(p_conditional, false);
		// Both pixels lie in the second column, 1 in the bottom row and 13 = 3 * 4 + 1 in the top
		// row.
		return std::vector<float>{ pixels[1].r, pixels[13].r };
	};
	// The upper half looks up, and that behind us down. What is rough or diffuse sees a bit of both.
	EXPECT_EQ(draw(Filter::USE_DIRECT_WRITE, 0, false), (std::vector<float>{ 0, 2 }));
	EXPECT_EQ(draw(Filter::USE_DIRECT_WRITE, 0, true), (std::vector<float>{ 2, 0 }));
	EXPECT_EQ(draw(Filter::LOW_QUALITY, 0, false), (std::vector<float>{ 0, 2 }));
	// The draw just before has switched it off.
	filter.set_conditional(Filter::LOW_QUALITY, true);
	// The panorama conditional is on anyway, so the first round tests the plain rough filter and
	// the second the irradiance.
	for (const Filter::Conditional conditional : { Filter::USE_SOURCE_PANORAMA, Filter::COMPUTE_IRRADIANCE }) {
		const std::vector<float> pixels = draw(conditional, 0.8f, false);
		// Restores what the first round has switched off, since the second needs the panorama too.
		filter.set_conditional(Filter::USE_SOURCE_PANORAMA, true);
		// A sharp lookup would give exactly 0 and 2; these bounds demand that some light crosses
		// the horizon.
		EXPECT_GT(pixels[0], 0.05f) << conditional;
		EXPECT_LT(pixels[1], 1.95f) << conditional;
		// Nothing is lost.
		EXPECT_NEAR(pixels[0] + pixels[1], 2, 0.1) << conditional;
	}
	gl::DeleteTextures(1, &texture);
	EXPECT_EQ(context.take_messages(), "");
}

// Runs vertices through a program that writes them back.
static std::vector<float> transform(const std::vector<float> &p_in, int p_vertex_count, int p_floats_out, GLuint p_array) {
	// Expects a bound program whose captured outputs add up to p_floats_out floats for each
	// vertex, since the buffer is sized by that.
	GLuint out = 0;
	gl::GenBuffers(1, &out);
	gl::BindBuffer(GL_TRANSFORM_FEEDBACK_BUFFER, out);
	std::vector<float> result(p_vertex_count * p_floats_out);
	gl::BufferData(GL_TRANSFORM_FEEDBACK_BUFFER, result.size() * sizeof(float), nullptr, GL_STREAM_DRAW);
	// The feedback writes to the indexed binding, while allocating and reading back go through the
	// general one.
	gl::BindBufferBase(GL_TRANSFORM_FEEDBACK_BUFFER, 0, out);
	// Nothing is to be painted; the captured vertices are the whole result.
	gl::Enable(GL_RASTERIZER_DISCARD);
	gl::BindVertexArray(p_array);
	// Points give one output for each input vertex, in the same order, so results can be found by
	// index.
	gl::BeginTransformFeedback(GL_POINTS);
	gl::DrawArrays(GL_POINTS, 0, p_vertex_count);
	gl::EndTransformFeedback();
	gl::Disable(GL_RASTERIZER_DISCARD);
	gl::GetBufferSubData(GL_TRANSFORM_FEEDBACK_BUFFER, 0, result.size() * sizeof(float), result.data());
	gl::DeleteBuffers(1, &out);
	return result;
}

// Takes interleaved floats and, in the order of the data, each attribute's location and number of
// floats. For sizes 3, 4, 3 and 4 the first loop gives a stride of 56 bytes and the second the
// offsets 0, 12, 28 and 40.
static GLuint make_array(const std::vector<float> &p_data, std::initializer_list<std::pair<int, int>> p_locations_and_sizes) {
	GLuint array = 0;
	GLuint buffer = 0;
	gl::GenVertexArrays(1, &array);
	gl::BindVertexArray(array);
	gl::GenBuffers(1, &buffer);
	gl::BindBuffer(GL_ARRAY_BUFFER, buffer);
	gl::BufferData(GL_ARRAY_BUFFER, p_data.size() * sizeof(float), p_data.data(), GL_STATIC_DRAW);
	int stride = 0;
	for (const auto &[location, size] : p_locations_and_sizes) {
		stride += size * sizeof(float);
	}
	size_t offset = 0;
	for (const auto &[location, size] : p_locations_and_sizes) {
		gl::VertexAttribPointer(location, size, GL_FLOAT, GL_FALSE, stride, reinterpret_cast<void *>(offset));
		gl::EnableVertexAttribArray(location);
		offset += size * sizeof(float);
	}
	return array;
}

TEST(ShaderGLES3, adds_blend_shapes) {
	GLContext context;
	using Blend = BlendShapeShaderGLES3;
	Blend shader;
	shader.init();
	shader.set_conditional(Blend::ENABLE_TANGENT, true);
	shader.set_conditional(Blend::ENABLE_BLEND, true);
	shader.bind();
	// The amount scales the vertex at locations 0 and 2, and the one at 8 and 10 is added whole: 2
	// * 0.5 + 10 = 11 for x, and 1 * 0.5 + 0 = 0.5 for the tangent. The side is taken over as -1
	// rather than summed.
	shader.set_uniform(Blend::BLEND_AMOUNT, 0.5f);
	// The side of the tangent, its last number, is no quantity.
	const std::vector<float> vertex = { 2, 4, 6, 1, 0, 0, 1, 10, 20, 30, 0, 1, 0, -1 };
	const GLuint array = make_array(vertex, { { 0, 3 }, { 2, 4 }, { 8, 3 }, { 10, 4 } });
	EXPECT_EQ(transform(vertex, 1, 7, array), (std::vector<float>{ 11, 22, 33, 0.5, 1, 0, -1 }));
	EXPECT_EQ(context.take_messages(), "");
}

TEST(ShaderGLES3, steps_particles) {
	GLContext context;
	using Particles = ParticlesShaderGLES3;
	Particles shader;
	shader.init();
	const uint32_t code = shader.create_custom_shader();
	// Leaving early is no reason to lose the particle.
	shader.set_custom_shader_code(code, "{ if (restart) { out_velocity_active.xyz = vec3(8.0, 0.0, 0.0); return; } out_custom.x += m_a; }",
			"", "", "", "", "float m_a;\n", Vector<StringName>(), Vector<CharString>({ "#define USE_MATERIAL\n" }));
	shader.set_custom_shader(code);
	shader.set_conditional(Particles::USE_FRACTIONAL_DELTA, true);
	// Without a program the rest would measure nothing, so the test stops here.
	ASSERT_TRUE(shader.bind());
	GLuint block = 0;
	// The first number is what the custom code reads as m_a, which is why custom x ends at 3.
	const float values[4] = { 3 };
	gl::GenBuffers(1, &block);
	// Also binds the buffer to the general target, which the next call fills.
	gl::BindBufferBase(GL_UNIFORM_BUFFER, 0, block);
	gl::BufferData(GL_UNIFORM_BUFFER, sizeof(values), values, GL_STATIC_DRAW);

	// Eight particles; the first three are under way, with an identity for a transform.
	std::vector<float> particles(8 * 24);
	// A particle is six groups of four floats. Index 4 is the x of the velocity, 7 the mark of
	// being alive, and 12, 17 and 22 the diagonal of the transform's three rows, whose fourth
	// numbers hold the position.
	for (int i = 0; i < 3; ++i) {
		float *particle = &particles[i * 24];
		particle[4] = 1;
		particle[7] = 1;
		particle[12] = particle[17] = particle[22] = 1;
	}
	shader.set_uniform(Particles::EMITTING, true);
	// The phase moves from 0.3 to 0.5, and particle i of 8 starts at i / 8. Number 3 starts at
	// 0.375, so it has moved for (0.5 - 0.375) * 2 = 0.25 seconds, and 8 * 0.25 = 2. Number 4
	// would start at 0.5, which is not passed yet, so it stays zero. Number 0 moves for the full
	// 0.4 seconds.
	shader.set_uniform(Particles::PREV_SYSTEM_PHASE, 0.3f);
	shader.set_uniform(Particles::SYSTEM_PHASE, 0.5f);
	shader.set_uniform(Particles::TOTAL_PARTICLES, 8);
	shader.set_uniform(Particles::LIFETIME, 2.0f);
	shader.set_uniform(Particles::DELTA, 0.4f);
	shader.set_uniform(Particles::CYCLE, uint32_t(5));
	const GLuint array = make_array(particles, { { 0, 4 }, { 1, 4 }, { 2, 4 }, { 3, 4 }, { 4, 4 }, { 5, 4 } });
	const std::vector<float> stepped = transform(particles, 8, 24, array);
	// The x of velocity, position and custom data, and whether it lives.
	const auto particle = [&](int p_index) {
		const float *data = &stepped[p_index * 24];
		// Rounded to thousandths because the vectors are compared exactly.
		return std::vector<float>{ data[4], std::round(data[15] * 1000) / 1000, data[8], data[7] };
	};
	EXPECT_EQ(particle(0), (std::vector<float>{ 1, 0.4f, 3, 1 }));
	// The fourth began at 0.375 of the cycle, a quarter of a second ago.
	EXPECT_EQ(particle(3), (std::vector<float>{ 8, 2, 0, 1 }));
	EXPECT_EQ(particle(4), (std::vector<float>{ 0, 0, 0, 0 }));
	EXPECT_EQ(context.take_messages(), "");
}
