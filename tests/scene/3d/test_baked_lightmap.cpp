// Lightmaps from the bake to the nodes that they light. The lightmapper here only writes down what it is told.
#include "core/formats/config_file.h"
#include "core/resources/resource_loader.h"
#include "core/resources/resource_saver.h"
#include "scene/3d/drawing/mesh_instance.h"
#include "scene/3d/lights/baked_lightmap.h"
#include "scene/3d/lights/light.h"
#include "scene/meshes/array_mesh.h"
#include "tests/reports.h"
#include "tests/scene/scene_stage.h"
#include "tests/temporary_dir.h"

namespace {

// Gives each mesh a picture of its own colour, as files or as layers.
class RecordingLightmapper : public Lightmapper {
	OBJECT_CLASS(RecordingLightmapper, Lightmapper);

public:
	// Static, as a bake makes its own lightmapper through the creator, out of reach of the test.
	// The result is what bake() returns unless the step function cancels it. It outlasts a test,
	// so Level sets it to success at the start.
	static inline int result;
	static inline std::string told;
	static inline Vector<MeshData> meshes;
	static inline Ref<Image> environment;

	static Lightmapper *create_it() {
		meshes.clear();
		told.clear();
		return memnew(RecordingLightmapper);
	}

	void add_albedo_texture(const Ref<Texture> &) override { told += "albedo "; }
	void add_emission_texture(const Ref<Texture> &) override { told += "emission "; }
	void add_mesh(const MeshData &p_mesh, const Vector2i &p_size) override {
		meshes.push_back(p_mesh);
		told += "mesh" + std::to_string(p_size.x) + "x" + std::to_string(p_size.y) + " ";
	}
	void add_directional_light(bool p_direct, const Vector3 &, const Color &, float, float) override { told += p_direct ? "SUN " : "sun "; }
	// Capitals stand for a light whose direct part is baked too, and the number is its height cut
	// to an int: a lamp at y = 3 gives "OMNI3 " or "omni3 ".
	void add_omni_light(bool p_direct, const Vector3 &p_position, const Color &, float, float, float, float) override {
		told += (p_direct ? "OMNI" : "omni") + std::to_string(int(p_position.y)) + " ";
	}
	void add_spot_light(bool, const Vector3 &, const Vector3 &, const Color &, float, float, float, float, float, float) override {
		told += "spot ";
	}
	int bake(int, bool, int, float, bool, int, const Ref<Image> &p_environment, const Basis &, BakeStepFunc p_step, void *p_userdata,
			BakeStepFunc) override {
		environment = p_environment;
		// Reports a single step, half way through. When the callback returns true the bake ends as
		// cancelled, whatever result is set.
		return p_step(0.5f, "half", p_userdata, true) ? RESULT_CANCELLED : result;
	}
	int get_texture_count() const override { return meshes.size(); }
	Ref<Image> get_texture(int p_index) const override {
		const Ref<Image> image(memnew(Image));
		image->create(4, 4, false, Image::FORMAT_RGBF);
		// Red holds the index plus one, so a pixel tells which mesh a picture belongs to. The
		// float format keeps values above 1. The name set below turns up as the file name in a
		// bake without an atlas.
		image->fill(Color(float(p_index + 1), 0, 0));
		image->set_name("light" + itos(p_index));
		return image;
	}
	int get_mesh_count() const override { return meshes.size(); }
	Variant get_mesh_userdata(int p_index) const override { return meshes[p_index].userdata; }
	Rect2 get_mesh_uv_rect(int) const override { return Rect2(0, 0, 0.5f, 1); }
	int get_mesh_texture_slice(int p_index) const override { return p_index; }
};

// Draws two meshes with instances of its own.
class Rows : public Spatial {
	OBJECT_CLASS(Rows, Spatial);

public:
	Ref<Mesh> mesh;

	// Answers by name without a bound method, with a flat array of mesh and transform in turns.
	// The second instance is moved by 1 along Z. Other calls go on to the base class.
	Variant call(const StringName &p_method, const Variant **p_args, int p_argcount, Variant::CallError &r_error) override {
		if (p_method == StringName("get_bake_meshes")) {
			Array meshes;
			for (int i = 0; i < 2; ++i) {
				meshes.push_back(mesh);
				meshes.push_back(Transform(Basis(), Vector3(0, 0, real_t(i))));
			}
			return meshes;
		}
		return Spatial::call(p_method, p_args, p_argcount, r_error);
	}
};

Ref<ArrayMesh> make_square() {
	Array arrays;
	arrays.resize(Mesh::ARRAY_MAX);
	arrays[Mesh::ARRAY_VERTEX] = PoolVector3Array({ Vector3(0, 0, 0), Vector3(1, 0, 0), Vector3(1, 0, 1), Vector3(0, 0, 1) });
	arrays[Mesh::ARRAY_NORMAL] = PoolVector3Array({ Vector3(0, 1, 0), Vector3(0, 1, 0), Vector3(0, 1, 0), Vector3(0, 1, 0) });
	arrays[Mesh::ARRAY_TEX_UV2] = PoolVector2Array({ Vector2(0, 0), Vector2(0.5, 0), Vector2(0.5, 0.5), Vector2(0, 0.5) });
	// Two triangles over four points, so a bake that resolves the indices sees six points.
	arrays[Mesh::ARRAY_INDEX] = PoolIntArray({ 0, 1, 2, 0, 2, 3 });
	const Ref<ArrayMesh> mesh(memnew(ArrayMesh));
	mesh->add_surface_from_arrays(Mesh::PRIMITIVE_TRIANGLES, arrays, Array(), 0);
	return mesh;
}

struct Level {
	SceneStage stage;
	TemporaryDir folder;
	// Has to exist before the nodes below, since add() takes it as parent and owner. The order of
	// these nodes is also the order in which the lightmapper gets the meshes and the data lists
	// its users.
	Spatial *level = stage.add<Spatial>();
	MeshInstance *before = add<MeshInstance>(level, "before");
	BakedLightmap *lightmap = add<BakedLightmap>(level, "lightmap");
	MeshInstance *after = add<MeshInstance>(level, "after");
	Rows *rows = add<Rows>(level, "rows");

	Level() {
		RecordingLightmapper::result = Lightmapper::RESULT_SUCCESS;
		Lightmapper::creators[0] = &RecordingLightmapper::create_it;
		for (MeshInstance *node : { before, after }) {
			node->set_mesh(make_square());
			node->set_flag(GeometryInstance::FLAG_USE_BAKED_LIGHT, true);
		}
		rows->mesh = make_square();
		lightmap->set_capture_cell_size(2);
	}
	// The statics outlive the test, so what they refer to is let go here. This body runs before
	// the members are destroyed, while the stage still stands.
	~Level() {
		Lightmapper::creators[0] = nullptr;
		RecordingLightmapper::environment.unref();
		RecordingLightmapper::meshes.clear();
	}

	// The owner is set last, because a node takes just an ancestor as its owner and has none
	// before it is added to its parent.
	template <typename T>
	T *add(Node *p_parent, const char *p_name) {
		T *node = memnew(T);
		node->set_name(p_name);
		p_parent->add_child(node);
		node->set_owner(level);
		return node;
	}
	std::string get_paths() const {
		std::string paths;
		for (int i = 0; i < lightmap->get_light_data()->get_user_count(); ++i) {
			paths += std::string(String(lightmap->get_light_data()->get_user_path(i)).utf8().get_data()) + " ";
		}
		return paths;
	}
};

} // namespace

TEST(BakedLightmap, BakesWithALightmapper) {
	Level level;
	OmniLight *lamp = level.add<OmniLight>(level.level, "lamp");
	lamp->set_translation(Vector3(0, 3, 0));
	lamp->set_bake_mode(Light::BAKE_ALL);
	level.add<DirectionalLight>(level.level, "sun");
	level.add<SpotLight>(level.level, "off")->set_bake_mode(Light::BAKE_DISABLED);
	level.add<MeshInstance>(level.level, "dynamic")->set_mesh(make_square());
	level.after->set_lightmap_scale(GeometryInstance::LIGHTMAP_SCALE_4X);
	// It is still handed to the lightmapper, as the first mesh, but gets no lightmap and so no
	// user in the data.
	level.before->set_generate_lightmap(false);
	level.lightmap->set_environment_mode(BakedLightmap::ENVIRONMENT_MODE_CUSTOM_COLOR);
	level.lightmap->set_environment_custom_energy(2);
	level.lightmap->set_bias(0.00001f);
	EXPECT_EQ(level.lightmap->get_bias(), 0.00001f);
	// Somebody shows the same data.
	const Ref<BakedLightmapData> data(memnew(BakedLightmapData));
	data->set_energy(3);
	BakedLightmap *other = level.add<BakedLightmap>(level.level, "other");
	level.lightmap->set_light_data(data);
	other->set_light_data(data);

	for (const bool is_atlas : { true, false }) {
		level.lightmap->set_generate_atlas(is_atlas);
		const String path = level.folder.path(is_atlas ? "atlas.lmbake" : "level.lmbake");
		ASSERT_EQ(level.lightmap->bake(nullptr, path), BakedLightmap::BAKE_ERROR_OK);
		// The scale of 4 turns 8x8 into 32x32 for the second mesh. The lamp bakes its direct light
		// too, while the sun, left at its default, does not. The light that is off and the mesh
		// without the baked light flag are missing.
		EXPECT_EQ(RecordingLightmapper::told, "mesh8x8 mesh32x32 mesh8x8 mesh8x8 OMNI3 sun ");
		const Lightmapper::MeshData &mesh = RecordingLightmapper::meshes[3];
		EXPECT_EQ(mesh.points.size(), 6);
		// This is the second instance of the rows. Its vertex (1, 0, 0) arrives moved by 1 along
		// Z, so the lightmapper gets points with the transform applied.
		EXPECT_EQ(mesh.points[1], Vector3(1, 0, 1));
		EXPECT_EQ(mesh.albedo.size(), 1);
		EXPECT_EQ(RecordingLightmapper::environment->get_width(), 128);

		// A bake fills the data that is already set instead of replacing it. So the other lightmap
		// shows the result as well, and the energy of 3 survives.
		EXPECT_EQ(level.lightmap->get_light_data(), data);
		EXPECT_EQ(other->get_base(), data->get_rid());
		EXPECT_EQ(VisualServer::get_singleton()->lightmap_capture_get_energy(data->get_rid()), 3);
		EXPECT_EQ(level.get_paths(), "../after ../rows ../rows ");
		// What another project finds there.
		const Ref<BakedLightmapData> loaded = ResourceLoader::load(path, "", true);
		ASSERT_TRUE(loaded.is_valid());
		EXPECT_EQ(loaded->get_octree().size(), data->get_octree().size());
		EXPECT_GT(loaded->get_octree().size(), 72);
		EXPECT_EQ(loaded->get_cell_subdiv(), 6);
		EXPECT_EQ(loaded->get_cell_space_transform().xform(Vector3(-10, -10, -10)), Vector3());
		ASSERT_EQ(loaded->get_user_count(), 3);
		for (int i = 0; i < 3; ++i) {
			// -1 stands for a node that is itself the mesh, then 0 and 1 for the two instances of
			// the rows.
			EXPECT_EQ(loaded->get_user_instance(i), i - 1);
			// Mesh 0 has no user, so user i belongs to mesh i + 1. That is its layer in the atlas,
			// and its red is i + 2. Pictures in files of their own have no layers, hence -1.
			EXPECT_EQ(loaded->get_user_lightmap_slice(i), is_atlas ? i + 1 : -1);
			const Ref<Resource> picture = loaded->get_user_lightmap(i);
			const Ref<Image> image = is_atlas ? Ref<TextureLayered>(picture)->get_layer_data(i + 1) : Ref<Texture>(picture)->get_data();
			ASSERT_TRUE(image.is_valid());
			image->lock();
			EXPECT_EQ(image->get_pixel(1, 1).r, float(i + 2));
			image->unlock();
		}
	}
	EXPECT_EQ(level.folder.list(), "atlas.lmbake level.lmbake level_Bake");
	EXPECT_EQ(level.folder.list("level_Bake"), "light1.tex light2.tex light3.tex");
}

// A host that imports files gets the pictures as such, with what its importer has to know.
TEST(BakedLightmap, HandsPicturesToAnImporter) {
	Level level;
	level.lightmap->set_use_hdr(false);
	level.lightmap->set_environment_min_light(Color(0, 0.5f, 0));
	// Static, because the lambdas below become plain function pointers, which they can do only
	// without captures.
	static std::string imported;
	static Ref<Image> saved;
	imported.clear();
	const auto save_png = std::exchange(Image::save_png_func, [](const String &, const Ref<Image> &p_image) {
		saved = p_image;
		return OK;
	});
	// Plays the importer. It stores the picture just saved as a texture array under another name,
	// notes the number of slices that the bake left in the .import file, and then rewrites that
	// file so that loading the picture leads to the stored resource.
	ResourceLoader::import_hook = [](const String &p_path) {
		imported += std::string(p_path.get_file().utf8().get_data()) + " ";
		const String result = p_path + ".resource";
		const Ref<TextureArray> layers(memnew(TextureArray));
		layers->create(4, 16, 1, saved->get_format());
		layers->set_layer_data(saved, 0);
		ResourceSaver::save(result, layers);
		const Ref<ConfigFile> config(memnew(ConfigFile));
		config->load(p_path + ".import");
		imported += std::to_string(int(config->get_value("params", "slices/vertical", 0)));
		config->clear();
		config->set_value("remap", "path", result);
		config->set_value("remap", "type", "TextureArray");
		config->save(p_path + ".import");
	};
	EXPECT_EQ(level.lightmap->bake(nullptr, level.folder.path("level.lmbake")), BakedLightmap::BAKE_ERROR_OK);
	ResourceLoader::import_hook = nullptr;
	Image::save_png_func = save_png;
	EXPECT_EQ(imported, "level.png 4");
	EXPECT_EQ(level.lightmap->get_light_data()->get_user_count(), 4);
	// Four pictures of 4x4 are stacked in one column. Row 5 lies in the second, whose red was 2.
	// The green of 0.5 from the minimum light is stored as sRGB: 1.055 * 0.5^(1 / 2.4) - 0.055 =
	// 0.735.
	EXPECT_EQ(saved->get_size(), Vector2(4, 16));
	saved->lock();
	EXPECT_NEAR(saved->get_pixel(0, 5).g, 0.735f, 0.001f);
	EXPECT_GT(saved->get_pixel(0, 5).r, 1);
	saved->unlock();
	saved.unref();
}

// Whenever it is cancelled, and when it fails, the old data stays as it was.
TEST(BakedLightmap, KeepsTheOldDataUntilTheEnd) {
	Level level;
	ASSERT_EQ(level.lightmap->bake(nullptr, level.folder.path("old.lmbake")), BakedLightmap::BAKE_ERROR_OK);
	const Ref<BakedLightmapData> data = level.lightmap->get_light_data();
	const int octree_size = data->get_octree().size();
	// Without this mesh a new bake would have fewer users, so data that was overwritten would show
	// in the paths.
	level.rows->mesh.unref();
	static int steps_left;
	// With n steps left, n calls pass and the next one cancels. After that the counter is below
	// zero and cancels nothing more.
	BakedLightmap::bake_step_hook = [](float, const String &, void *, bool) { return steps_left-- == 0; };
	const auto expect_old = [&] {
		EXPECT_EQ(level.lightmap->get_light_data(), data);
		EXPECT_EQ(level.lightmap->get_base(), data->get_rid());
		EXPECT_EQ(data->get_octree().size(), octree_size);
		EXPECT_EQ(level.get_paths(), "../before ../after ../rows ../rows ");
		EXPECT_EQ(level.folder.list(), "old.lmbake");
	};
	int step_count = 0;
	BakedLightmap::BakeError error = BakedLightmap::BAKE_ERROR_USER_ABORTED;
	const Silence silence;
	while (error == BakedLightmap::BAKE_ERROR_USER_ABORTED) {
		// Cancels at the first step, then at the second and so on, until a run gets past them all
		// and fails on the unknown extension instead. Seven runs are cancelled and the eighth is
		// not, so this bake has seven steps.
		steps_left = step_count++;
		error = level.lightmap->bake(nullptr, level.folder.path("new.unknown"));
		expect_old();
	}
	EXPECT_EQ(error, BakedLightmap::BAKE_ERROR_CANT_CREATE_IMAGE);
	EXPECT_EQ(step_count, 8);
	BakedLightmap::bake_step_hook = nullptr;

	Reports reports;
	const struct {
		int result;
		BakedLightmap::BakeError error;
	} results[] = { { 0, BakedLightmap::BAKE_ERROR_LIGHTMAP_SIZE }, { 1, BakedLightmap::BAKE_ERROR_NO_LIGHTMAPPER },
		{ 2, BakedLightmap::BAKE_ERROR_NO_MESHES }, { 3, BakedLightmap::BAKE_ERROR_USER_ABORTED } };
	for (const auto &[result, expected] : results) {
		RecordingLightmapper::result = result;
		EXPECT_EQ(level.lightmap->bake(nullptr, level.folder.path("new.lmbake")), expected);
	}
	EXPECT_EQ(reports.take(), "");
	Lightmapper::creators[0] = nullptr;
	EXPECT_EQ(level.lightmap->bake(nullptr, level.folder.path("new.lmbake")), BakedLightmap::BAKE_ERROR_NO_LIGHTMAPPER);
	EXPECT_EQ(reports.take(), "BakedLightmap::bake: Condition \"lightmapper.is_null()\" is true. Returned: BAKE_ERROR_NO_LIGHTMAPPER");
	EXPECT_EQ(level.lightmap->bake(nullptr, "/no/such/x.lmbake"), BakedLightmap::BAKE_ERROR_NO_SAVE_PATH);
	EXPECT_TRUE(reports.has("Invalid save path '/no/such/x.lmbake'."));
	// Drops the report about the path above, so that the next check can show that a bake without a
	// path fails in silence.
	reports.take();
	EXPECT_EQ(level.lightmap->bake(), BakedLightmap::BAKE_ERROR_NO_SAVE_PATH);
	EXPECT_EQ(reports.take(), "");
	expect_old();
}

TEST(BakedLightmap, FollowsTheNodesThatItLights) {
	// In the end it has lost some.
	const Silence silence;
	Level level;
	ASSERT_EQ(level.lightmap->bake(nullptr, level.folder.path("level.lmbake")), BakedLightmap::BAKE_ERROR_OK);
	// Compares the text and also follows each of the four paths from the lightmap, as a path may
	// look right and lead nowhere.
	const auto expect_found = [&](const char *p_paths) {
		EXPECT_EQ(level.get_paths(), p_paths);
		for (int i = 0; i < 4; ++i) {
			EXPECT_TRUE(level.lightmap->get_node_or_null(level.lightmap->get_light_data()->get_user_path(i)));
		}
	};
	const char *at_first = "../before ../after ../rows ../rows ";
	expect_found(at_first);
	level.level->set_name("renamed");
	expect_found(at_first);
	level.lightmap->set_name("light");
	expect_found(at_first);
	level.before->set_name("first");
	expect_found("../first ../after ../rows ../rows ");
	level.before->set_name("before");

	// With all that it lights to another place and back.
	Node *root = level.stage.tree->get_root();
	Spatial *group = level.stage.add<Spatial>();
	group->set_name("group");
	// First under the group, then back under the root. The step in between lets a frame pass while
	// the level is outside the tree, which must not cost the data its paths.
	for (Node *parent : { static_cast<Node *>(group), root }) {
		level.level->get_parent()->remove_child(level.level);
		level.stage.step();
		parent->add_child(level.level);
		expect_found(at_first);
	}
	// Alone.
	level.level->remove_child(level.lightmap);
	group->add_child(level.lightmap);
	expect_found("../../renamed/before ../../renamed/after ../../renamed/rows ../../renamed/rows ");
	// The mesh instances are followed to the new name, while the paths to the rows keep the old
	// one. So the text alone is compared here and no path is looked up.
	level.level->set_name("level");
	EXPECT_EQ(level.get_paths(), "../../level/before ../../level/after ../../renamed/rows ../../renamed/rows ");
}

TEST(BakedLightmapData, TakesOnlyWhatLights) {
	SceneStage stage;
	const Ref<BakedLightmapData> data(memnew(BakedLightmapData));
	const Ref<ImageTexture> picture(memnew(ImageTexture));
	const Ref<TextureArray> layers(memnew(TextureArray));
	const Rect2 rect(0, 0, 0.5f, 0.5f);
	const NodePath path("../a");
	const auto make = [](std::initializer_list<Variant> p_values) {
		Array array;
		for (const Variant &value : p_values) {
			array.push_back(value);
		}
		return array;
	};
	const struct {
		// A flat list with five values for each user: path, texture, slice, rectangle and
		// instance. Three values each are the older form, which is taken with a report. Fifteen
		// values divide both ways and have to count as three users of five.
		Array user_data;
		int user_count;
		const char *report;
	} cases[] = {
		{ make({ path, picture, -1, rect, 2, path, layers, 1, rect, -1 }), 2, "" },
		{ make({ path, picture, 3 }), 1,
				"BakedLightmapData::_set_user_data: Geometry at path ../a is using old lightmapper data. Please re-bake." },
		{ make({ path, picture, -1, rect, 0, path, picture, -1, rect, 1, path, picture, -1, rect, 2 }), 3, "" },
		{ make({}), 0, "BakedLightmapData::_set_user_data: Condition \"p_data.size() <= 0\" is true." },
		{ make({ path, 1, 2, path, 1, 2 }), 0, "BakedLightmapData::_set_user_data: Condition \"(p_data.size() % 5) != 0\" is true." },
		{ make({ path, Variant(), -1, rect, 0, path, picture, -1, rect, 0 }), 1,
				"BakedLightmapData::add_user: Condition \"p_lightmap.is_null()\" is true.: It's not a reference to a valid Texture "
				"object." },
		{ make({ path, picture, 0, rect, 0 }), 0,
				"BakedLightmapData::add_user: Condition \"p_lightmap_slice != -1 && !Object::cast_to<TextureLayered>(p_lightmap.ptr())\" "
				"is "
				"true." },
	};
	const Silence silence;
	Reports reports;
	for (const auto &[user_data, user_count, report] : cases) {
		data->clear_users();
		data->set("user_data", user_data);
		EXPECT_EQ(data->get_user_count(), user_count);
		EXPECT_EQ(reports.take(), report);
	}
	data->clear_users();
	data->set("user_data", cases[0].user_data);
	EXPECT_TRUE(Variant(data->get("user_data")).hash_compare(cases[0].user_data));
	// Three bytes don't make a whole octree cell, so they are refused and the octree stays empty.
	data->set_octree(PoolByteArray({ 1, 2, 3 }));
	EXPECT_EQ(data->get_octree().size(), 0);
	EXPECT_EQ(data->get_user_lightmap_uv_rect(2), Rect2(0, 0, 1, 1));
	EXPECT_TRUE(reports.has("BakedLightmapData::get_user_lightmap_uv_rect: Index p_user = 2 is out of bounds (users.size() = 2)."));
}
