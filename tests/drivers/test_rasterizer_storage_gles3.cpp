/*
 * Checks what the storage makes of shaders and materials: the bytes of their parameter blocks, the
 * facts it learns from the code, and whom it tells about changes. Setting code or parameters
 * mostly just marks things as outdated; update_dirty_resources then compiles, fills the blocks and
 * informs instances. Tests therefore change something, update, and look at records, buffers or a
 * counter. Records are fetched once and read again after later changes.
 */
#include "core/engine/project_settings.h"
#include "drivers/gles3/rasterizer_storage_gles3.h"
#include "servers/visual/shader_language/shader_types.h"
#include "tests/gl_context.h"
#include "tests/reports.h"

static const char *const SETTINGS[] = {
	"rendering/quality/shading/force_lambert_over_burley",
	"rendering/quality/shading/force_blinn_over_ggx",
};

// Members are made in the order they are written and destroyed in reverse. The settings must come
// before the storage, which reads them, and the context must outlive it. The destructor's body
// runs while all of them still exist.
class StorageGLES3 : public testing::Test {
	// The compiler reads them when the storage is made.
	struct Settings {
		Settings() {
			for (const char *name : SETTINGS) {
				ProjectSettings::get_singleton()->set(name, false);
			}
		}
		~Settings() {
			for (const char *name : SETTINGS) {
				ProjectSettings::get_singleton()->set(name, Variant());
			}
		}
	} settings;

protected:
	const ShaderTypes types;
	GLContext context;
	RasterizerStorageGLES3 storage;

	StorageGLES3() { storage.initialize(); }
	~StorageGLES3() override { EXPECT_EQ(context.take_messages(), ""); }

	// The code isn't compiled yet when this returns. That waits for an update or a question that
	// needs the result.
	RID make_shader(const char *p_code) {
		const RID shader = storage.shader_create();
		storage.shader_set_code(shader, p_code);
		return shader;
	}
	RID make_material(const char *p_code) {
		const RID material = storage.material_create();
		storage.material_set_shader(material, make_shader(p_code));
		return material;
	}
	// The block as numbers; truth values and integers read as such.
	template <typename T = float>
	std::vector<T> read_block(const RID &p_material) {
		// Blocks are written during this update, so without it the buffer would show old values or
		// none.
		storage.update_dirty_resources();
		const auto *material = storage.get_material(p_material);
		std::vector<T> block(material->uniform_buffer_size / sizeof(T));
		// A material without parameters has a size of zero, and there is nothing to ask OpenGL
		// for.
		if (!block.empty()) {
			gl::BindBuffer(GL_UNIFORM_BUFFER, material->uniform_buffer);
			gl::GetBufferSubData(GL_UNIFORM_BUFFER, 0, material->uniform_buffer_size, block.data());
		}
		return block;
	}
};

// Under the std140 layout a vec4 starts at a multiple of four numbers, so a is followed by three
// of padding. Columns of matrices take four numbers each: e is 1, 2, 0, 0, 3, 4, 0, 0. A Basis is
// written by rows but sent by columns, so f begins with 1, 4, 7. A color without a default is
// black with an alpha of 1.
TEST_F(StorageGLES3, packs_parameters_as_opengl_reads_them) {
	const RID material =
			make_material("shader_type spatial; uniform float a = 0.5; uniform vec4 b : hint_color; uniform vec4 c : hint_color;"
						  "uniform vec3 d = vec3(1.0, 2.0, 3.0); uniform mat2 e = mat2(vec2(1.0, 2.0), vec2(3.0, 4.0));"
						  "uniform mat3 f; uniform vec4 g;");
	storage.material_set_param(material, "c", Color(0.5, 1, 0, 0.5));
	storage.material_set_param(material, "f", Basis(1, 2, 3, 4, 5, 6, 7, 8, 9));
	storage.material_set_param(material, "g", Rect2(1, 2, 3, 4));
	std::vector<float> block = read_block(material);
	ASSERT_EQ(block.size(), 44u);
	// The parameters end after 40 numbers; the block is a little longer, and what follows isn't
	// compared.
	block.resize(40);
	// In spatial shaders colors become linear: ((0.5 + 0.055) / 1.055) ^ 2.4 is about 0.21404. It
	// is compared on its own and then zeroed, so that the rest can be compared exactly. The alpha
	// of 0.5 isn't converted.
	EXPECT_NEAR(block[8], 0.21404, 1e-5);
	block[8] = 0;
	EXPECT_EQ(block,
			(std::vector<float>{ 0.5, 0, 0, 0, 0, 0, 0, 1, 0, 1, 0, 0.5, 1, 2, 3, 0, 1, 2, 0, 0, 3, 4, 0, 0, 1, 4, 7, 0, 2, 5, 8, 0, 3, 6,
					9, 0, 1, 2, 3, 4 }));
}

TEST_F(StorageGLES3, packs_whole_numbers_and_truth_values) {
	const RID material = make_material("shader_type canvas_item; uniform bvec3 a; uniform bool b = true; uniform ivec3 c; uniform uint d;"
									   "uniform vec4 e : hint_color;");
	// One bit for each truth value: 5 is 101 in binary, so the first and the third are true.
	storage.material_set_param(material, "a", 5);
	PoolVector<int> two;
	// Two numbers for a vector of three; the last becomes 0.
	two.push_back(-7);
	two.push_back(8);
	storage.material_set_param(material, "c", two);
	storage.material_set_param(material, "d", 4000000000);
	storage.material_set_param(material, "e", Color(0.5, 0.5, 0.5));
	const std::vector<int32_t> block = read_block<int32_t>(material);
	ASSERT_GE(block.size(), 12u);
	// A single value fits into the fourth place after a vector of three. So b follows a at index
	// 3, and d follows c at index 7. As a signed number d reads negative, hence the cast on the
	// expected side.
	EXPECT_EQ(std::vector<int32_t>(block.begin(), block.begin() + 8), (std::vector<int32_t>{ 1, 0, 1, 1, -7, 8, 0, int32_t(4000000000) }));
	// On a canvas colors stay as given; 0.5 isn't made linear as it was in the spatial shader.
	EXPECT_EQ(std::bit_cast<float>(block[8]), 0.5f);

	// Nothing else takes its place.
	storage.material_set_param(material, "a", Variant());
	// The parameter has no default in the code, so taking its value away leaves 0.
	EXPECT_EQ(read_block<int32_t>(material)[0], 0);
	storage.material_set_shader(material, RID());
	EXPECT_TRUE(read_block(material).empty());
}

TEST_F(StorageGLES3, knows_how_shaders_are_drawn) {
	const RID shader = make_shader("shader_type canvas_item; render_mode blend_add, blend_mul, light_only;"
								   "void fragment() { COLOR.rg = SCREEN_PIXEL_SIZE; }");
	storage.update_dirty_resources();
	const auto *record = storage.get_shader(shader);
	EXPECT_TRUE(record->valid);
	// Two blend modes are written, and the later one wins.
	EXPECT_EQ(record->canvas_item.blend_mode, 3);
	EXPECT_EQ(record->canvas_item.light_mode, 2);
	// The code never mentions the screen's coordinates, but using SCREEN_PIXEL_SIZE counts as
	// well.
	EXPECT_TRUE(record->canvas_item.uses_screen_uv);
	EXPECT_EQ(record->canvas_item.batch_flags, 1u);

	storage.shader_set_code(shader, "shader_type spatial; void vertex() { NORMAL = VERTEX; } void fragment() { NORMALMAP = vec3(1.0); }");
	storage.update_dirty_resources();
	EXPECT_EQ(record->spatial.cull_mode, 1);
	EXPECT_TRUE(record->spatial.uses_tangent);
	// VERTEX is only read here, as a source for NORMAL. Only an assignment to it would count.
	EXPECT_FALSE(record->spatial.writes_vertex);
	EXPECT_EQ(record->version, 3u);
}

// Stands in for an object in a scene and counts how often it hears that its materials changed
// while its bounds didn't. Calls with other arguments aren't counted.
struct Instance : RasterizerScene::InstanceBase {
	int change_count = 0;
	void base_removed() override {}
	void base_changed(bool p_aabb, bool p_materials) override { change_count += !p_aabb && p_materials; }
};

TEST_F(StorageGLES3, tells_instances_when_a_material_throws_other_shadows) {
	const char *const OPAQUE = "shader_type spatial; void fragment() { ALBEDO = vec3(1.0); }";
	const RID material = make_material(OPAQUE);
	Instance instance;
	storage.material_add_instance_owner(material, &instance);
	// There is no update before this. By the time the question is answered the shader has been
	// compiled and the instance told once.
	EXPECT_TRUE(storage.material_casts_shadows(material));
	EXPECT_EQ(instance.change_count, 1);
	// The shader has no such parameter, so the shadow can't change and the count stays.
	storage.material_set_param(material, "a", 1);
	storage.update_dirty_resources();
	EXPECT_EQ(instance.change_count, 1);
	const RID shader = storage.material_get_shader(material);
	storage.shader_set_code(shader, "shader_type spatial; void fragment() { ALPHA = 0.5; }");
	storage.update_dirty_resources();
	EXPECT_EQ(instance.change_count, 2);
	EXPECT_FALSE(storage.material_casts_shadows(material));

	// Another shader always may: this one shows the faces on the other side.
	storage.shader_set_code(shader, OPAQUE);
	storage.update_dirty_resources();
	// Reset so that only the next change is counted, not the return to the opaque code.
	instance.change_count = 0;
	storage.shader_set_code(shader, "shader_type spatial; render_mode cull_front; void fragment() { ALBEDO = vec3(1.0); }");
	storage.update_dirty_resources();
	EXPECT_EQ(instance.change_count, 1);

	// Of parameters, only those that vertices read, unless pixels are left out.
	const std::string moved = "shader_type spatial; uniform float height; uniform float tint; void vertex() { VERTEX.y += height; }";
	for (const bool has_holes : { false, true }) {
		const std::string pixels = has_holes ? "if (tint > 0.5) discard;" : "ALBEDO.r = tint;";
		storage.shader_set_code(shader, (moved + "void fragment() { " + pixels + " }").c_str());
		storage.update_dirty_resources();
		for (const char *name : { "height", "tint" }) {
			instance.change_count = 0;
			storage.material_set_param(material, name, 0.25);
			storage.update_dirty_resources();
			// A truth value compared with a count: exactly one notice or none. Height moves
			// vertices and always counts. Tint only colors pixels at first, but once it decides
			// which are discarded, it changes the outline of the shadow.
			EXPECT_EQ(instance.change_count, has_holes || name == std::string("height")) << name;
		}
	}
	// The material by itself casts no shadow from here on, so a later yes can only come from the
	// next pass.
	storage.shader_set_code(shader, "shader_type spatial; void fragment() { ALPHA = 0.5; }");
	storage.update_dirty_resources();
	EXPECT_FALSE(storage.material_casts_shadows(material));

	// A next pass counts in.
	const RID pass = make_material("shader_type spatial; void vertex() { VERTEX.y += TIME; }");
	EXPECT_FALSE(storage.material_is_animated(material));
	instance.change_count = 0;
	storage.material_set_next_pass(material, pass);
	// Told at once, without an update in between.
	EXPECT_EQ(instance.change_count, 1);
	EXPECT_TRUE(storage.material_is_animated(material));
	EXPECT_TRUE(storage.material_casts_shadows(material));
	// No longer an owner, so that the notices below can only arrive by way of the geometry.
	storage.material_remove_instance_owner(material, &instance);

	// So do those whose geometry uses it.
	const RID immediate = storage.immediate_create();
	storage.immediate_set_material(immediate, material);
	// Set before the dependency is added, since the storage tells by it what kind of base it deals
	// with.
	instance.base_type = VisualServer::INSTANCE_IMMEDIATE;
	storage.instance_add_dependency(immediate, &instance);
	instance.change_count = 0;
	storage.shader_set_code(shader, OPAQUE);
	storage.update_dirty_resources();
	EXPECT_EQ(instance.change_count, 1);
	storage.free(material);
	EXPECT_EQ(storage.immediate_get_material(immediate), RID());
	// The instance is a local and dies before the storage does, which must not keep a pointer to
	// it.
	storage.instance_remove_dependency(immediate, &instance);
}

TEST_F(StorageGLES3, keeps_materials_while_their_shader_is_broken) {
	const RID texture = storage.texture_create();
	const RID other = storage.texture_create();
	const RID material = make_material("shader_type particles; uniform sampler2D t; uniform sampler2D u; uniform float a = 2.0;"
									   "void vertex() { MASS = a * texture(t, vec2(0.0)).x; }");
	const RID shader = storage.material_get_shader(material);
	storage.shader_set_default_texture_param(shader, "u", other);
	storage.material_set_param(material, "t", texture);
	EXPECT_EQ(read_block(material)[0], 2);
	const auto *record = storage.get_material(material);
	// In the order of declaration. The material sets only t; u is filled from the default of the
	// shader, even though the code never reads it.
	EXPECT_EQ(record->textures, (Vector<RID>{ texture, other }));

	// The program of particles is there, so its code runs.
	ParticlesShaderGLES3 &program = storage.shaders.particles;
	program.set_custom_shader(storage.get_shader(shader)->custom_code_id);
	EXPECT_TRUE(program.bind());
	{
		const Silence silence;
		storage.shader_set_code(shader, "shader_type particles; void vertex() { MASS = ; }");
		storage.update_dirty_resources();
	}
	EXPECT_FALSE(storage.get_shader(shader)->valid);
	// Code that doesn't compile leaves the last good block and textures in place, so a typing
	// error while editing loses nothing.
	EXPECT_EQ(read_block(material)[0], 2);
	EXPECT_EQ(record->textures.size(), 2);
	// The same version is still selected in the program, but its code is gone, so it can't be
	// bound.
	EXPECT_FALSE(program.bind());

	storage.free(shader);
	EXPECT_EQ(storage.material_get_shader(material), RID());
	// Freeing the shader is different from breaking it: without one there are no parameters, hence
	// no block.
	EXPECT_TRUE(read_block(material).empty());
	EXPECT_EQ(program.get_version_count(), 0);
	// The selection belongs to the program and not to the shader, so it would still name the freed
	// version.
	program.set_custom_shader(0);
}
