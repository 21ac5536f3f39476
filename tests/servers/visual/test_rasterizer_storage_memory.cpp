// What scripts read back without a window, and what instances hear of it.
#include "servers/visual/rasterizer/rasterizer_storage_memory.h"
#include "servers/visual/shader_language/shader_types.h"
#include "tests/reports.h"

#include <gtest/gtest.h>

namespace {

// The fixture is the storage itself, so the tests call its methods without an object and can reach
// members such as skeleton_owner. GoogleTest builds a new one for each test.
struct Storage : testing::Test, RasterizerStorageMemory {};

// Stands in for an instance and writes down what the storage tells it. It registers itself with
// its base when it is built and leaves the list when the base is removed. No destructor does that,
// so the base should be freed while the listener still lives.
struct Listener : RasterizerScene::InstanceBase {
	RasterizerStorage *storage;
	std::string heard;

	Listener(RasterizerStorage *p_storage, const RID &p_base) : storage(p_storage) {
		base = p_base;
		base_type = storage->resource_get_base_type(p_base);
		storage->instance_add_dependency(base, this);
	}
	void base_removed() override {
		heard += "gone";
		storage->instance_remove_dependency(base, this);
	}
	// Writes b for new bounds, m for new materials, and a space in any case. Two calls therefore
	// read "b b " while one call about both reads "bm ".
	void base_changed(bool p_aabb, bool p_materials) override { heard += std::string(p_aabb ? "b" : "") + (p_materials ? "m" : "") + " "; }
	// Returns what was heard and empties it in one step, so the next check sees later calls alone.
	std::string take() { return std::exchange(heard, ""); }
};

} // namespace

TEST_F(Storage, ListsTheParametersOfShaders) {
	const ShaderTypes types;
	const RID shader = shader_create();
	shader_set_code(shader,
			"shader_type canvas_item; uniform sampler2D t; uniform float f : hint_range(0, 2, 0.5) = 1.5;"
			"uniform vec4 c : hint_color = vec4(1, 0, 0, 1); uniform bvec3 b; uniform samplerCube s; uniform mat3 m;");
	List<PropertyInfo> params;
	shader_get_param_list(shader, &params);
	std::string list;
	for (const PropertyInfo &info : params) {
		list += (info.name + ":" + itos(info.type) + ":" + info.hint_string + " ").utf8().get_data();
	}
	// Plain values come first and textures after them, each group in the order of the source. That
	// is why t, declared first, stands behind m. A bvec3 is shown as an integer with the flags x,
	// y and z, and a sampler as an object with the resource type it takes.
	EXPECT_EQ(list, "f:3:0,2,0.5 c:14: b:2:x,y,z m:12: t:17:Texture s:17:CubeMap ");

	const RID material = material_create();
	material_set_shader(material, shader);
	// The material has no value of its own yet, so the default of the shader answers. Setting an
	// empty Variant later takes the own value away again and brings the default back.
	EXPECT_EQ(material_get_param(material, "f"), Variant(1.5));
	EXPECT_EQ(material_get_param(material, "c"), Variant(Color(1, 0, 0, 1)));
	material_set_param(material, "f", 7);
	EXPECT_EQ(material_get_param(material, "f"), Variant(7));
	material_set_param(material, "f", Variant());
	EXPECT_EQ(material_get_param(material, "f"), Variant(1.5));
	EXPECT_EQ(material_get_param(material, "nothing"), Variant());

	Reports reports;
	const Silence silence;
	const RID next = material_create();
	material_set_next_pass(material, next);
	// This would close a ring of two passes, which whoever follows the chain could never leave, so
	// it is refused.
	material_set_next_pass(next, material);
	EXPECT_TRUE(reports.has("pass == p_material"));
	// The range is checked before the material is looked up, so even with an empty RID the report
	// is about the priority.
	material_set_render_priority(RID(), 128);
	EXPECT_TRUE(reports.has("priority > VisualServer::MATERIAL_RENDER_PRIORITY_MAX"));
	shader_set_code(shader, "shader_type spatial; nonsense");
	params.clear();
	shader_get_param_list(shader, &params);
	EXPECT_TRUE(params.empty());
	free(shader);
	// Without its shader the material has neither an own value nor a default to offer.
	EXPECT_EQ(material_get_param(material, "f"), Variant());
}

TEST_F(Storage, KeepsTheInstancesOfMultimeshes) {
	const RID multimesh = multimesh_create();
	multimesh_allocate(multimesh, 3, VisualServer::MULTIMESH_TRANSFORM_3D, VisualServer::MULTIMESH_COLOR_8BIT,
			VisualServer::MULTIMESH_CUSTOM_DATA_FLOAT);
	EXPECT_EQ(multimesh_instance_get_color(multimesh, 2), Color(1, 1, 1, 1));
	EXPECT_EQ(multimesh_instance_get_transform(multimesh, 2), Transform());
	const Transform place(Basis(1, 2, 3, 4, 5, 6, 7, 8, 9), Vector3(10, 20, 30));
	multimesh_instance_set_transform(multimesh, 1, place);
	multimesh_instance_set_color(multimesh, 1, Color(0.5, 1.2, -0.1, 1));
	multimesh_instance_set_custom_data(multimesh, 1, Color(5, 6, 7, 8));
	EXPECT_EQ(multimesh_instance_get_transform(multimesh, 1), place);
	// With 8 bits to a channel the values are clamped to 0 and 1 and then cut, not rounded: 0.5 *
	// 255 is 127.5 and becomes 127, 1.2 becomes 1 and -0.1 becomes 0.
	EXPECT_EQ(multimesh_instance_get_color(multimesh, 1), Color(127 / 255.f, 1, 0, 1));
	EXPECT_EQ(multimesh_instance_get_custom_data(multimesh, 1), Color(5, 6, 7, 8));
	EXPECT_EQ(multimesh_instance_get_custom_data(multimesh, 2), Color(0, 0, 0, 0));
	// No mesh is set, so the origins of the instances are what there is to enclose. They lie at
	// zero and at (10, 20, 30), and the box tested fits between these two corners.
	EXPECT_TRUE(multimesh_get_aabb(multimesh).encloses(AABB(Vector3(0.1, 0.1, 0.1), Vector3(9, 19, 29))));

	Reports reports;
	const Silence silence;
	PoolVector<float> bulk;
	// An instance takes 12 floats for the transform, one for the four colour bytes and four for
	// the custom data, 17 in all. One float more than three instances need must be refused.
	bulk.resize(3 * 17 + 1);
	multimesh_set_as_bulk_array(multimesh, bulk);
	EXPECT_TRUE(reports.has("dsize != p_array.size()"));
	multimesh_instance_set_transform_2d(multimesh, 1, Transform2D());
	EXPECT_TRUE(reports.has("multimesh->transform_format == VisualServer::MULTIMESH_TRANSFORM_3D"));
	multimesh_instance_set_color(multimesh, 3, Color());
	EXPECT_TRUE(reports.has("p_index"));
	multimesh_allocate(multimesh, INT32_MAX, VisualServer::MULTIMESH_TRANSFORM_2D, VisualServer::MULTIMESH_COLOR_NONE,
			VisualServer::MULTIMESH_CUSTOM_DATA_NONE);
	// A count whose size can't be held is turned down before anything is thrown away, so the three
	// instances are still there.
	EXPECT_EQ(multimesh_get_instance_count(multimesh), 3);
}

TEST_F(Storage, KeepsBones) {
	const RID skeleton = skeleton_create();
	skeleton_allocate(skeleton, 301, false);
	const Transform place(Basis(1, 2, 3, 4, 5, 6, 7, 8, 9), Vector3(10, 20, 30));
	skeleton_bone_set_transform(skeleton, 300, place);
	EXPECT_EQ(skeleton_bone_get_transform(skeleton, 300), place);
	// Bone 44 stands in the same column as bone 300, because 300 = 256 + 44. It must keep its
	// identity when the other is written.
	EXPECT_EQ(skeleton_bone_get_transform(skeleton, 44), Transform());
	// Rows are 256 texels wide and a 3D bone fills three texels, one below another. Bone 300
	// begins in row 3, column 44, at float (768 + 44) * 4 = 3248. The fourth float there is the x
	// of the origin, which is 10.
	EXPECT_EQ(skeleton_owner.getornull(skeleton)->texture_data[(3 * 256 + 44) * 4 + 3], 10) << "Where shaders look for it.";
	Reports reports;
	const Silence silence;
	skeleton_bone_set_transform_2d(skeleton, 0, Transform2D());
	EXPECT_TRUE(reports.has("!skeleton->use_2d"));
	// The number of bones is the same as before but the layout is not, so this has to count as a
	// real change.
	skeleton_allocate(skeleton, 301, true);
	const Transform2D flat(1, 2, 3, 4, 5, 6);
	skeleton_bone_set_transform_2d(skeleton, 300, flat);
	EXPECT_EQ(skeleton_bone_get_transform_2d(skeleton, 300), flat);
	skeleton_allocate(skeleton, INT32_MAX, true);
	EXPECT_EQ(skeleton_get_bone_count(skeleton), 301);
	particles_set_draw_passes(particles_create(), INT32_MAX);
	EXPECT_TRUE(reports.has("p_count > MAX_PASSES"));
}

TEST_F(Storage, EndsShotsThatNothingMoves) {
	const RID shot = particles_create();
	const RID stream = particles_create();
	particles_set_one_shot(shot, true);
	for (const RID &particles : { shot, stream }) {
		particles_set_emitting(particles, true);
		EXPECT_TRUE(particles_get_emitting(particles)) << "Whoever saves it now wants it to begin.";
	}
	update_dirty_resources();
	EXPECT_TRUE(particles_get_emitting(stream));
	// Nothing simulates particles here, so no one would ever notice the end of a shot. The update
	// ends it instead, while a stream goes on.
	EXPECT_FALSE(particles_get_emitting(shot));
	EXPECT_TRUE(particles_is_inactive(shot));
	particles_set_one_shot(shot, false);
	EXPECT_FALSE(particles_get_emitting(shot));
}

TEST_F(Storage, TellsInstancesWhatChanged) {
	const RID light = light_create(VisualServer::LIGHT_OMNI);
	Listener lamp(this, light);
	light_set_color(light, Color());
	light_set_param(light, VisualServer::LIGHT_PARAM_ENERGY, 5);
	// Colour and energy change neither the reach of the light nor its shadows, so the version
	// stays and the listener hears nothing. The range changes both: 2 units to every side make a
	// box of size 4.
	EXPECT_EQ(light_get_version(light), 0u);
	light_set_param(light, VisualServer::LIGHT_PARAM_RANGE, 2);
	EXPECT_EQ(light_get_version(light), 1u);
	EXPECT_EQ(light_get_aabb(light), AABB(Vector3(-2, -2, -2), Vector3(4, 4, 4)));
	EXPECT_EQ(lamp.take(), "b ");

	const RID mesh = mesh_create();
	const RID multimesh = multimesh_create();
	multimesh_set_mesh(multimesh, mesh);
	Listener single(this, mesh);
	Listener crowd(this, multimesh);
	update_dirty_resources();
	// The bounds of a multimesh depend on its mesh and are worked out in the update, so the news
	// arrives there and not at the call that set the mesh.
	EXPECT_EQ(crowd.take(), "b ");
	mesh_set_custom_aabb(mesh, AABB(Vector3(1, 1, 1), Vector3()));
	EXPECT_EQ(single.take() + crowd.take(), "b b ");
	EXPECT_EQ(mesh_get_aabb(mesh, RID()), AABB(Vector3(1, 1, 1), Vector3()));

	const RID capture = lightmap_capture_create();
	Listener user(this, capture);
	lightmap_capture_set_energy(capture, 1);
	lightmap_capture_set_interior(capture, true);
	// Changes of a capture are gathered until the update. Two of them end in one message.
	EXPECT_EQ(user.take(), "");
	update_dirty_resources();
	EXPECT_EQ(user.take(), "m ");

	const RID skeleton = skeleton_create();
	const RID material = material_create();
	single.skeleton = skeleton;
	// The light in this list is no material. Freeing the material must empty its own slot and
	// leave the other one as it is, although the light is gone by then too.
	single.materials = { material, light };
	instance_add_skeleton(skeleton, &single);
	material_add_instance_owner(material, &single);
	for (const RID &rid : { light, mesh, multimesh, capture, skeleton, material }) {
		EXPECT_TRUE(free(rid));
		// Freeing twice must be harmless and answer false, as the RID no longer belongs to any
		// owner.
		EXPECT_FALSE(free(rid));
	}
	EXPECT_EQ(lamp.take() + single.take() + user.take(), "gonegonegone");
	EXPECT_EQ(single.skeleton, RID());
	EXPECT_EQ(single.materials, Vector<RID>({ RID(), light }));
}

TEST_F(Storage, BuildsImmediateGeometry) {
	const RID immediate = immediate_create();
	immediate_begin(immediate, VisualServer::PRIMITIVE_LINES, RID());
	immediate_vertex(immediate, Vector3(1, 1, 1));
	immediate_color(immediate, Color(1, 0, 0));
	immediate_vertex(immediate, Vector3(2, 1, 1));
	immediate_end(immediate);
	const Immediate::Chunk &chunk = immediate_owner.getornull(immediate)->chunks.front()->get();
	EXPECT_EQ(chunk.vertices.size(), 2);
	// One colour was given for two vertices, so the two lists of a chunk may differ in length and
	// must not be walked with one count.
	EXPECT_EQ(chunk.colors.size(), 1);
	EXPECT_EQ(immediate_get_aabb(immediate), AABB(Vector3(1, 1, 1), Vector3(1, 0, 0)));
	Reports reports;
	const Silence silence;
	immediate_vertex(immediate, Vector3());
	EXPECT_TRUE(reports.has("!im->building"));
	immediate_begin(RID(), VisualServer::PRIMITIVE_MAX, RID());
	EXPECT_TRUE(reports.has("VisualServer::PRIMITIVE_MAX"));
}

TEST_F(Storage, ReplacesPartsOfTextures) {
	for (const Image::Format format : { Image::FORMAT_RGB8, Image::FORMAT_DXT1 }) {
		const RID texture = texture_create();
		texture_allocate(texture, 16, 8, 0, format, VisualServer::TEXTURE_TYPE_2D, 0);
		Ref<Image> image(memnew(Image(16, 8, false, format)));
		texture_set_data(texture, image, 0);
		PoolVector<uint8_t> marked = image->get_data();
		for (int i = 0; i < marked.size(); ++i) {
			marked.set(i, 255);
		}
		texture_set_data_partial(texture, Ref<Image>(memnew(Image(16, 8, false, format, marked))), 4, 4, 8, 4, 8, 0, 0, 0);
		const PoolVector<uint8_t> data = texture_get_data(texture, 0)->get_data();
		int count = 0;
		for (int i = 0; i < data.size(); ++i) {
			count += data.get(i) == 255;
		}
		// The piece is 8 by 4 of 16 by 8 pixels, a quarter. In DXT1 that is two of eight blocks of
		// 4 by 4 pixels, so the share of bytes is the same. Source and target start at multiples
		// of 4 because blocks can't be divided.
		EXPECT_EQ(count, data.size() / 4);
		EXPECT_EQ(data.get(0), 0);
		Reports reports;
		const Silence silence;
		// A piece 8 wide fits up to x = 16 - 8 = 8, so 9 is the first place that is refused. The
		// same sum guards the source below: 16 > 16 - 1.
		texture_set_data_partial(texture, image, 0, 0, 8, 8, 9, 0, 0, 0);
		EXPECT_TRUE(reports.has("dst_x > width - src_w"));
		texture_set_data_partial(texture, image, 16, 0, 1, 1, 0, 0, 0, 0);
		EXPECT_TRUE(reports.has("src_x > p_image->get_width() - src_w"));
	}
	// The layers need not be of one size.
	const RID layers = texture_create();
	texture_allocate(layers, 64, 64, 2, Image::FORMAT_RGBA8, VisualServer::TEXTURE_TYPE_2D_ARRAY, 0);
	const Ref<Image> small(memnew(Image(4, 4, false, Image::FORMAT_RGBA8))), large(memnew(Image(64, 64, true, Image::FORMAT_RGBA8)));
	texture_set_data(layers, small, 0);
	texture_set_data(layers, large, 1);
	Reports reports;
	const Silence silence;
	// The piece would fit into the 64 by 64 that was allocated, but the image in layer 0 is 4 by
	// 4. The check has to use the layer's own size, and its own mipmaps in the next call.
	texture_set_data_partial(layers, large, 0, 0, 32, 32, 32, 32, 0, 0);
	EXPECT_TRUE(reports.has("p_part->get_width() > width"));
	texture_set_data_partial(layers, large, 0, 0, 1, 1, 0, 0, 3, 0);
	EXPECT_TRUE(reports.has("p_mipmap"));
}
