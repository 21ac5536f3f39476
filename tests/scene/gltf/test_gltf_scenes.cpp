/*
 * Imports documents from memory and from files and checks the nodes, cameras, lights and materials
 * they become, then how importers report progress, run on threads and hand files to each other.
 * GltfStage does the importing, and GltfPictures adds what is needed for textures. Tests of broken
 * input look for a part of the expected report as well as a null result, since null alone wouldn't
 * tell which check refused the file. Scenes taken straight from an importer belong to the test,
 * which deletes them.
 */
#include "core/image/image.h"
#include "drivers/register_driver_types.h"
#include "scene/3d/camera.h"
#include "scene/3d/drawing/mesh_instance.h"
#include "scene/3d/lights/light.h"
#include "scene/gltf/gltf_uri.h"
#include "scene/gui/controls/range.h"
#include "scene/materials/spatial_material.h"
#include "tests/scene/gltf/gltf_stage.h"

#include <thread>

TEST(GltfScenes, HaveANodeForEach) {
	GltfStage stage;
	GltfDocument document;
	document.add_triangle();
	document.add("cameras", R"({"type": "perspective"})");
	// Node 3 is nobody's child and so lands below the root, whose name Scene it can't share. Node
	// 2 has a mesh and a camera, of which the mesh wins, and its name loses the dot and slash that
	// have a meaning in node paths. Node 4 has a matrix, which overrules its translation.
	for (const char *node : { R"({"children": [1, 2, 4], "translation": [1, 2, 3], "scale": [2, 2, 2]})", R"({"mesh": 0})",
				 R"({"mesh": 0, "camera": 0, "name": "a.b/c"})", R"({"camera": 0, "name": "Scene"})",
				 R"({"matrix": [0, 1, 0, 0, -1, 0, 0, 0, 0, 0, 1, 0, 5, 6, 7, 1], "translation": [9, 9, 9]})" }) {
		document.add("nodes", node);
	}
	const Spatial *root = stage.import(document);
	ASSERT_NE(root, nullptr);
	// All nodes without a parent are there, whatever the scene lists.
	EXPECT_EQ(describe(root), "Spatial Scene [Spatial Node [MeshInstance Mesh, MeshInstance abc, Spatial Node 2], Camera Scene 2]");
	const Spatial *parent = Object::cast_to<Spatial>(root->get_child(0));
	EXPECT_EQ(parent->get_transform(), Transform(2, 0, 0, 0, 2, 0, 0, 0, 2, 1, 2, 3));
	const Spatial *turned = Object::cast_to<Spatial>(parent->get_child(2));
	// The document stores the matrix by columns and Transform takes rows, so 0, 1, 0 and -1, 0, 0
	// appear here as 0, -1, 0 and 1, 0, 0: a quarter turn about z.
	EXPECT_EQ(turned->get_transform(), Transform(0, -1, 0, 1, 0, 0, 0, 0, 1, 5, 6, 7));
	// Only nodes owned by the root are saved with the scene.
	EXPECT_EQ(turned->get_owner(), root);
}

TEST(GltfScenes, RefuseTreesThatAreNone) {
	GltfStage stage;
	const auto make = [](const std::vector<std::string> &p_children) {
		GltfDocument document;
		for (const std::string &children : p_children) {
			document.add("nodes", R"({"children": [)" + children + "]}");
		}
		return document;
	};
	// Nodes 1 and 2 list each other, so neither is a root and a walk from node 0 alone would never
	// meet the circle.
	stage.expect_refused(make({ "", "2", "1" }), "own ancestors");
	stage.expect_refused(make({ "0" }), "own ancestors");
	stage.expect_refused(make({ "1" }), "child_i");
	stage.expect_refused(make({ "-1" }), "child_i");
	std::vector<std::string> chain;
	for (int i = 1; i < 5000; ++i) {
		chain.push_back(std::to_string(i));
	}
	chain.push_back("");
	stage.expect_refused(make(chain), "too deep");

	// Each lists the next one twice: followed to the letter these are more nodes than there are atoms.
	std::vector<std::string> doubled;
	// Makes 300 nodes. With every listing followed, the last would appear 2^299 times, so a child
	// listed twice must be made only once.
	for (int i = 1; i < 300; ++i) {
		doubled.push_back(std::to_string(i) + ", " + std::to_string(i));
	}
	doubled.push_back("");
	const Silence silence;
	const Node *node = stage.import(make(doubled));
	int depth = 0;
	// A child made twice would end this loop early, with a count below 300.
	for (; node->get_child_count() == 1; node = node->get_child(0)) {
		++depth;
	}
	EXPECT_EQ(depth, 300);
}

TEST(GltfScenes, HaveCamerasAndLights) {
	GltfStage stage;
	GltfDocument document;
	// This text is put in front of other members of the document, hence the comma at its end.
	document.more = R"("extensions": {"KHR_lights_punctual": {"lights": [
		{"type": "point", "intensity": 50, "range": 10, "color": [1, 0.5, 0]},
		{"type": "spot", "spot": {"innerConeAngle": 0.39269908, "outerConeAngle": 0.78539816}},
		{"type": "directional", "intensity": 200}]}}, )";
	document.add("cameras", R"({"type": "perspective", "perspective": {"yfov": 0.78539816, "znear": 0.05}})");
	document.add("cameras", R"({"type": "orthographic", "orthographic": {"ymag": 2, "xmag": 9, "zfar": 100, "znear": 0.5}})");
	for (const char *node : { R"("camera": 0)", R"("camera": 1)", R"("extensions": {"KHR_lights_punctual": {"light": 0}})",
				 R"("extensions": {"KHR_lights_punctual": {"light": 1}})", R"("extensions": {"KHR_lights_punctual": {"light": 2}})" }) {
		document.add("nodes", std::string("{") + node + "}");
	}
	const Spatial *root = stage.import(document);
	ASSERT_NE(root, nullptr);
	EXPECT_EQ(describe(root), "Spatial Scene [Camera Camera, Camera Camera 2, OmniLight Node, SpotLight Node 2, DirectionalLight Node 3]");
	const Camera *perspective = Object::cast_to<Camera>(root->get_child(0));
	EXPECT_FLOAT_EQ(perspective->get_fov(), 45);
	EXPECT_FLOAT_EQ(perspective->get_znear(), 0.05f);
	// The document gives no far plane, so this is the importer's default, as is the spot light's
	// range of 4096 below.
	EXPECT_FLOAT_EQ(perspective->get_zfar(), 500);
	const Camera *orthogonal = Object::cast_to<Camera>(root->get_child(1));
	EXPECT_EQ(orthogonal->get_projection(), Camera::PROJECTION_ORTHOGONAL);
	// The size comes from ymag; the xmag of 9 has no effect.
	EXPECT_FLOAT_EQ(orthogonal->get_size(), 2);
	const Light *omni = Object::cast_to<Light>(root->get_child(2));
	EXPECT_FLOAT_EQ(omni->get_param(Light::PARAM_ATTENUATION), 20);
	EXPECT_FLOAT_EQ(omni->get_param(Light::PARAM_RANGE), 10);
	// glTF colours are linear and the engine's are sRGB: 1.055 * 0.5^(1/2.4) - 0.055 is 0.7354.
	EXPECT_NEAR(omni->get_color().g, 0.7354f, 0.0001f);
	const Light *spot = Object::cast_to<Light>(root->get_child(3));
	EXPECT_FLOAT_EQ(spot->get_param(Light::PARAM_SPOT_ANGLE), 45);
	EXPECT_NEAR(spot->get_param(Light::PARAM_SPOT_ATTENUATION), 0.3f, 1e-5f);
	EXPECT_FLOAT_EQ(spot->get_param(Light::PARAM_RANGE), 4096);
	EXPECT_FLOAT_EQ(Object::cast_to<Light>(root->get_child(4))->get_param(Light::PARAM_ENERGY), 2);

	// The copy is taken before the unknown camera is added below, so that camera can't be the
	// reason for this refusal.
	GltfDocument equal_angles = document;
	equal_angles.more =
			R"("extensions": {"KHR_lights_punctual": {"lights": [{"type": "spot", "spot": {"innerConeAngle": 1, "outerConeAngle": 1}}]}}, )";
	stage.expect_refused(equal_angles, "The inner angle must be smaller");
	// No node uses this camera, yet its type alone refuses the document.
	document.add("cameras", R"({"type": "fisheye"})");
	stage.expect_refused(document, "Camera should be in");
}

static Ref<Image> make_picture(int p_size, const Color &p_color) {
	const Ref<Image> image(memnew(Image(p_size, p_size, false, Image::FORMAT_RGBA8)));
	image->fill(p_color);
	return image;
}

// Pictures within the document, and beside it.
struct GltfPictures : GltfStage {
	// The tests write and read PNG files, which needs the image types registered here. They stay
	// for the lifetime of the stage.
	GltfPictures() { register_core_driver_types(); }
	~GltfPictures() { unregister_core_driver_types(); }

	// Appends the picture to the document's one buffer and returns the number of a texture that
	// shows it. The offset is the buffer's size before the append, so the view has to be made
	// first.
	std::string add(GltfDocument &r_document, const Ref<Image> &p_image) {
		const PoolVector<uint8_t> png = p_image->save_png_to_buffer();
		const std::string view = r_document.add("bufferViews",
				R"({"buffer": 0, "byteOffset": )" + std::to_string(r_document.bytes.size()) + R"(, "byteLength": )" +
						std::to_string(png.size()) + "}");
		r_document.bytes.append(reinterpret_cast<const char *>(png.read().ptr()), png.size());
		const std::string image = r_document.add("images", R"({"mimeType": "image/png", "bufferView": )" + view + "}");
		return r_document.add("textures", R"({"source": )" + image + "}");
	}
	// The document is taken by value, so one document can be used for several materials and each
	// of them is number 0, the one the triangle names. A refused import gives a null material.
	Ref<SpatialMaterial> import_material(GltfDocument p_document, const std::string &p_material) {
		p_document.add("materials", p_material);
		p_document.add("nodes", R"({"mesh": )" + p_document.add_triangle("", R"(, "material": 0)") + "}");
		const Spatial *root = import(p_document);
		return root ? Ref<SpatialMaterial>(Object::cast_to<MeshInstance>(root->get_child(0))->get_surface_material(0)) : nullptr;
	}
};

TEST(GltfMaterials, ShowPicturesAndNumbers) {
	GltfPictures stage;
	GltfDocument document;
	// The brace is left open, so that each use below can add members of its own, such as the scale
	// of the normal texture, before closing it.
	const std::string texture = R"({"index": )" + stage.add(document, make_picture(4, Color(1, 0, 0)));
	Ref<SpatialMaterial> material = stage.import_material(document,
			R"({"pbrMetallicRoughness": {"baseColorTexture": )" + texture +
					R"(, "extensions": {"KHR_texture_transform": {"offset": [0.5, 0], "scale": [2, 3]}}}, "metallicRoughnessTexture": )" +
					texture + R"(}}, "normalTexture": )" + texture + R"(, "scale": 0.25}, "occlusionTexture": )" + texture +
					R"(}, "emissiveFactor": [1, 1, 1], "emissiveTexture": )" + texture + R"(}, "doubleSided": true, "alphaMode": "MASK"})");
	ASSERT_TRUE(material.is_valid());
	EXPECT_EQ(material->get_name(), "materials_0");
	for (const auto param : { SpatialMaterial::TEXTURE_ALBEDO, SpatialMaterial::TEXTURE_METALLIC, SpatialMaterial::TEXTURE_ROUGHNESS,
				 SpatialMaterial::TEXTURE_NORMAL, SpatialMaterial::TEXTURE_AMBIENT_OCCLUSION, SpatialMaterial::TEXTURE_EMISSION }) {
		ASSERT_TRUE(material->get_texture(param).is_valid()) << param;
		EXPECT_EQ(material->get_texture(param)->get_width(), 4);
	}
	EXPECT_EQ(material->get_metallic(), 1);
	// glTF packs both into one texture, roughness in green and metalness in blue, so the same
	// picture fills two slots.
	EXPECT_EQ(material->get_metallic_texture_channel(), SpatialMaterial::TEXTURE_CHANNEL_BLUE);
	EXPECT_EQ(material->get_roughness_texture_channel(), SpatialMaterial::TEXTURE_CHANNEL_GREEN);
	EXPECT_EQ(material->get_uv1_offset(), Vector3(0.5f, 0, 0));
	EXPECT_EQ(material->get_uv1_scale(), Vector3(2, 3, 1));
	EXPECT_EQ(material->get_normal_scale(), 0.25f);
	// With a texture the colour is black, although the document's factor is white; the feature
	// itself still has to be on.
	EXPECT_EQ(material->get_emission(), Color(0, 0, 0));
	EXPECT_TRUE(material->get_feature(SpatialMaterial::FEATURE_EMISSION));
	EXPECT_EQ(material->get_cull_mode(), SpatialMaterial::CULL_DISABLED);
	EXPECT_TRUE(material->get_flag(SpatialMaterial::FLAG_USE_ALPHA_SCISSOR));
	EXPECT_EQ(material->get_alpha_scissor_threshold(), 0.5f);

	material = stage.import_material(
			GltfDocument(), R"({"name": "glass", "pbrMetallicRoughness": {"baseColorFactor": [0.5, 0, 1, 0.25]}, "alphaMode": "BLEND"})");
	EXPECT_EQ(material->get_name(), "glass");
	// The colour is converted from linear 0.5 to sRGB, while alpha is no colour and stays as it
	// is.
	EXPECT_NEAR(material->get_albedo().r, 0.7354f, 0.0001f);
	EXPECT_EQ(material->get_albedo().a, 0.25f);
	EXPECT_TRUE(material->get_feature(SpatialMaterial::FEATURE_TRANSPARENT));
	EXPECT_EQ(stage.import_material(GltfDocument(), "{}")->get_metallic(), 0);

	const Silence silence;
	EXPECT_TRUE(stage.import_material(GltfDocument(), R"({"pbrMetallicRoughness": {"baseColorFactor": [1, 1, 1]}})").is_null());
}

TEST(GltfMaterials, ConvertGlossToRoughness) {
	GltfPictures stage;
	GltfDocument document;
	const Silence silence;
	Ref<SpatialMaterial> material =
			stage.import_material(document, R"({"extensions": {"KHR_materials_pbrSpecularGlossiness": {"glossinessFactor": 0.25}}})");
	EXPECT_EQ(material->get_roughness(), 0.75f);

	// A diffuse colour whose light is 0.48, and no shine.
	const std::string diffuse = stage.add(document, make_picture(8, Color(0.7218f, 0.7218f, 0.7218f)));
	// Colour is the specular part, here black, and alpha the glossiness, so 0.5 gives a roughness
	// of 1 - 0.5. The picture is half as wide as the diffuse one, and the result takes this
	// smaller size.
	const std::string spec_gloss = stage.add(document, make_picture(4, Color(0, 0, 0, 0.5f)));
	material = stage.import_material(document,
			R"({"extensions": {"KHR_materials_pbrSpecularGlossiness": {"diffuseTexture": {"index": )" + diffuse +
					R"(}, "specularGlossinessTexture": {"index": )" + spec_gloss + "}}}}");
	const Ref<Image> albedo = material->get_texture(SpatialMaterial::TEXTURE_ALBEDO)->get_data();
	EXPECT_EQ(albedo->get_width(), 4);
	// Pixels can only be read while the image is locked.
	albedo->lock();
	// A plain non-metal reflects 0.04 and leaves 0.96 for its diffuse colour, so 0.48 / 0.96 = 0.5
	// is the linear base colour, which is 0.7354 in sRGB.
	EXPECT_NEAR(albedo->get_pixel(1, 2).g, 0.7354f, 0.01f);
	albedo->unlock();
	const Ref<Image> roughness = material->get_texture(SpatialMaterial::TEXTURE_ROUGHNESS)->get_data();
	roughness->lock();
	EXPECT_NEAR(roughness->get_pixel(1, 2).g, 0.5f, 0.01f);
	roughness->unlock();
	// Where no pixel is metal there is no texture for it, just a factor of 0.
	EXPECT_TRUE(material->get_texture(SpatialMaterial::TEXTURE_METALLIC).is_null());
	EXPECT_EQ(material->get_metallic(), 0);

	// Nothing but shine is metal.
	GltfDocument mirror;
	const std::string black = stage.add(mirror, make_picture(4, Color(0, 0, 0)));
	const std::string white = stage.add(mirror, make_picture(4, Color(1, 1, 1)));
	material = stage.import_material(mirror,
			R"({"extensions": {"KHR_materials_pbrSpecularGlossiness": {"diffuseTexture": {"index": )" + black +
					R"(}, "specularGlossinessTexture": {"index": )" + white + "}}}}");
	const Ref<Image> metallic = material->get_texture(SpatialMaterial::TEXTURE_METALLIC)->get_data();
	metallic->lock();
	EXPECT_NEAR(metallic->get_pixel(1, 2).b, 1, 0.01f);
	metallic->unlock();
}

// Text with files beside it, and the same in one file.
TEST(GltfFiles, AreTextOrBinary) {
	GltfPictures stage;
	GltfDocument document;
	document.add("nodes", R"({"mesh": )" + document.add_triangle() + "}");
	stage.dir.write("models/one.GLB", document.get_binary());
	stage.dir.write("models/data/one.bin", document.bytes);
	// The two backslashes are JSON's way to write one, so this also checks that a backslash
	// separates folders. The file for models/two.gltf has a space and a percent sign in its name,
	// which its URI has to encode.
	stage.dir.write("models/one.gltf", document.get_text(R"(, "uri": "data\\one.bin")"));
	stage.dir.write("models/a b%.bin", document.bytes);
	stage.dir.write("models/two.gltf", document.get_text(R"(, "uri": "a%20b%25.bin")"));
	for (const char *name : { "models/one.GLB", "models/one.gltf", "models/two.gltf" }) {
		const Spatial *root = stage.import_file(name);
		ASSERT_NE(root, nullptr) << name;
		EXPECT_EQ(Object::cast_to<MeshInstance>(root->get_child(0))->get_mesh()->get_aabb().size.x, 1);
	}

	// Nothing outside of the folder is read, and one picture less is no harm.
	const Silence silence;
	make_picture(2, Color())->save_png(stage.dir.path("secret.png"));
	make_picture(2, Color())->save_png(stage.dir.path("models/a.png"));
	// The file really exists one folder up, and with the right content, so that only the check of
	// the path can refuse it. The same goes for secret.png.
	stage.dir.write("one.bin", document.bytes);
	// Four spellings of the same step up: plain, by way of a folder inside, with a backslash, and
	// percent-encoded.
	for (const char *uri : { "../one.bin", "data/../../one.bin", "..\\\\one.bin", "%2e%2e%2fone.bin" }) {
		stage.dir.write("models/one.gltf", document.get_text(std::string(R"(, "uri": ")") + uri + "\""));
		Reports reports;
		EXPECT_EQ(stage.import_file("models/one.gltf"), nullptr);
		EXPECT_TRUE(reports.has("outside of its folder")) << uri;
	}
	GltfDocument pictures;
	for (const char *image : { "../secret.png", "missing.png", "data:image/png;base64,R0lGODlh", "a.png" }) {
		// Each round adds one image, one texture and one material, so this one number fits all
		// three.
		const std::string index = pictures.add("images", std::string(R"({"uri": ")") + image + "\"}");
		pictures.add("materials",
				R"({"pbrMetallicRoughness": {"baseColorTexture": {"index": )" + pictures.add("textures", R"({"source": )" + index + "}") +
						"}}}");
		pictures.add("nodes", R"({"mesh": )" + pictures.add_triangle("", R"(, "material": )" + index) + "}");
	}
	stage.dir.write("models/one.gltf", pictures.get_text());
	const Spatial *root = stage.import_file("models/one.gltf");
	ASSERT_NE(root, nullptr);
	for (int i = 0; i < 4; ++i) {
		const Ref<SpatialMaterial> material = Object::cast_to<MeshInstance>(root->get_child(i))->get_surface_material(0);
		// The first three pictures can't be had, but their meshes and materials are still there,
		// just without a texture.
		EXPECT_EQ(material->get_texture(SpatialMaterial::TEXTURE_ALBEDO).is_valid(), i == 3) << i;
	}

	// Those of a project stay in the project.
	static const struct {
		const char *uri, *path;
	} CASES[] = {
		{ "a.png", "res://models/a.png" },
		{ "..\\skins/a.png", "res://skins/a.png" },
		{ "%2e%2e/skins/a.png", "res://skins/a.png" },
		{ "../../a.png", "" },
		{ "..\\x\\..\\..\\a.png", "" },
		{ "%2e%2e/%2e%2e/a.png", "" },
	};
	for (const auto &test : CASES) {
		EXPECT_EQ(get_path_of_gltf_uri("res://models", test.uri), test.path) << test.uri;
	}
}

TEST(GltfFiles, AreRefusedWhenBroken) {
	GltfStage stage;
	GltfDocument document;
	document.add("nodes", R"({"mesh": )" + document.add_triangle() + "}");
	const std::string good = document.get_binary();
	// Returns a copy of the good file with bytes overwritten from p_offset on. The size stays the
	// same, so each case breaks just what it names.
	const auto with = [&good](size_t p_offset, const std::string &p_bytes) {
		return std::string(good).replace(p_offset, p_bytes.size(), p_bytes);
	};
	// Start of the binary chunk, counted from the end: its data comes last, after 4 bytes of
	// length and 4 of type. The first chunk has its length at 12 and its type at 16, behind the 12
	// bytes of the file's header.
	const size_t second = good.size() - document.bytes.size() - 8;
	const struct {
		const char *name;
		std::string content;
		const char *report;
	} CASES[] = {
		{ "a.glb", with(0, "glTG"), "magic != 0x46546C67" },
		{ "a.glb", with(16, "json"), "chunk_type != 0x4E4F534A" },
		{ "a.glb", with(12, "\xff\xff\xff\x7f"), "len != chunk_length" },
		{ "a.glb", with(second, "\xff\xff\xff\xff"), "len != chunk_length" },
		{ "a.glb", with(second + 4, "JSON"), "chunk_type != 0x004E4942" },
		{ "a.glb", good.substr(0, good.size() - 1), "len != chunk_length" },
		{ "a.gltf", good, "" },
		{ "a.gltf", "[]", "state.json.has(\"asset\")" },
		{ "a.gltf", R"({"asset": {}})", "asset.has(\"version\")" },
		{ "a.gltf", R"({"asset": {"version": "2.0"}})", "state.json.has(\"scenes\")" },
		{ "a.gltf", R"({"asset": {"version": "2.0"}, "extensionsRequired": ["KHR_draco_mesh_compression"]})",
				"Export the model without it" },
		{ "a.gltf", R"({"asset": {"version": "2.0"}, "scenes": [{}]})", "s.has(\"nodes\")" },
		{ "a.gltf", R"({"asset": {"version": "2.0"}, "scene": -1, "scenes": [{"nodes": []}], "nodes": []})", "loaded_scene < 0" },
		{ "a.gltf", R"({"asset": {"version": "2.0"}, "scene": 1, "scenes": [{"nodes": []}], "nodes": []})",
				"loaded_scene >= scenes.size()" },
		{ "a.gltf", document.get_text(R"(, "uri": "no.bin")"), "Couldn't load binary file" },
		{ "a.gltf", document.get_text(R"(, "uri": "data:,AAAA", "byteLength": -2)"), "byteLength < 0" },
	};
	const Silence silence;
	for (const auto &test : CASES) {
		stage.dir.write(test.name, test.content);
		// Made anew for each case, so that a report from an earlier one can't satisfy the check.
		Reports reports;
		EXPECT_EQ(stage.import_file(test.name), nullptr) << test.report;
		EXPECT_TRUE(reports.has(test.report)) << test.report << " isn't in: " << reports.take();
	}
	EXPECT_EQ(stage.import_file("missing.gltf"), nullptr);
}

// Hears of a bar's values, and has enough at some time.
class BarBreaker : public Node {
	OBJECT_CLASS(BarBreaker, Node);

protected:
	static void _bind_methods() { ClassDB::bind_method({ "hear", "value" }, &BarBreaker::hear); }

public:
	Range *bar = nullptr;
	std::vector<float> heard;

	void hear(float p_value) {
		heard.push_back(p_value);
		// Deletes the bar while it is still emitting its signal, in the middle of an import. Only
		// the 24th value does this, so it happens once.
		if (heard.size() == 24) {
			memdelete(bar);
		}
	}
};

TEST(GltfFiles, ShowTheirProgress) {
	GltfStage stage;
	GltfDocument document;
	document.add("nodes", "{}");
	stage.dir.write("a.gltf", document.get_text());
	const Ref<CustomEditorSceneImporterGLTF> importer(memnew(CustomEditorSceneImporterGLTF));
	BarBreaker *breaker = stage.add<BarBreaker>();
	breaker->bar = stage.add<Range>();
	// Set before the signal is connected, so this value isn't heard.
	breaker->bar->set_value(20);
	breaker->bar->connect("value_changed", breaker, "hear");
	importer->set_progress(breaker->bar);
	memdelete(importer->import_scene(stage.dir.path("a.gltf"), 1, 1));
	// The import goes on from the 20 the bar had, in 19 steps of 4: 24, 28 and so on up to 96.
	ASSERT_EQ(breaker->heard.size(), 19u);
	EXPECT_EQ(breaker->heard[0], 24);
	EXPECT_EQ(breaker->heard[18], 96);
	// The bar doesn't live to see the end this time.
	const Silence silence;
	// This is the 20th value heard, so the bar is deleted at the fourth step of the import below.
	// The count has to stay at 24, as the importer mustn't touch the bar after that.
	breaker->bar->set_value(0);
	memdelete(importer->import_scene(stage.dir.path("a.gltf"), 1, 1));
	EXPECT_EQ(breaker->heard.size(), 24u);
}

// Files are read on any thread, nodes made on the tree's.
TEST(GltfFiles, CanBeReadOnAThread) {
	GltfStage stage;
	GltfDocument document;
	document.add("nodes", R"({"mesh": )" + document.add_triangle() + "}");
	stage.dir.write("a.gltf", document.get_text());
	const Ref<CustomEditorSceneImporterGLTF> importer(memnew(CustomEditorSceneImporterGLTF));
	GLTFState state;
	// Starts as a failure, so that OK can only come from the thread.
	Error err = FAILED;
	// Joined at once, so state and err are never used by two threads at a time and need no lock.
	std::thread([&] { err = importer->read_document(stage.dir.path("a.gltf"), 1, state); }).join();
	ASSERT_EQ(err, OK);
	Node *root = importer->create_scene(state, 1);
	EXPECT_EQ(describe(root), "Spatial Scene [MeshInstance Mesh]");
	memdelete(root);
}

// A script with the four methods of an importer.
class ImporterScript : public ScriptInstance {
	bool set(const StringName &p_name, const Variant &p_value) override { return false; }
	bool get(const StringName &p_name, Variant &r_ret) const override { return false; }
	void get_property_list(List<PropertyInfo> *p_properties) const override {}
	Variant::Type get_property_type(const StringName &p_name, bool *r_is_valid) const override { return Variant::NIL; }
	void get_method_list(List<MethodInfo> *p_list) const override {}
	bool has_method(const StringName &p_method) const override { return true; }
	// Answers by the method's name, and partly with what the importer must cope with: a path other
	// than "a.three" gives an animation where a node is expected, and the flags are a fraction.
	Variant call(const StringName &p_method, const Variant **p_args, int p_argcount, Variant::CallError &r_error) override {
		if (p_method == "_get_extensions") {
			return Array{ "three", "drei" };
		}
		if (p_method == "_import_scene") {
			return *p_args[0] == Variant("a.three") ? Variant(memnew(Node)) : Variant(Ref<Animation>(memnew(Animation)));
		}
		return p_method == "_get_import_flags" ? Variant(3.5) : Variant(Ref<Animation>(memnew(Animation)));
	}
	void notification(int p_notification) override {}
	Ref<Script> get_script() const override { return Ref<Script>(); }
	RPCMode get_rpc_mode(const StringName &p_method) const override { return RPC_MODE_DISABLED; }
	RPCMode get_rset_mode(const StringName &p_variable) const override { return RPC_MODE_DISABLED; }
	ScriptLanguage *get_language() override { return nullptr; }
};

TEST(CustomEditorSceneImporter, MayBeAScript) {
	const Ref<CustomEditorSceneImporter> importer(memnew(CustomEditorSceneImporter));
	{
		const Silence silence;
		Reports reports;
		// Without a script each method reports a failure and returns nothing, rather than
		// crashing.
		EXPECT_EQ(importer->get_import_flags(), 0u);
		EXPECT_EQ(importer->import_scene("a.three", 1, 1), nullptr);
		EXPECT_TRUE(importer->import_animation("a.three", 1, 1).is_null());
		EXPECT_TRUE(reports.has("Method failed. Returning: 0"));
	}
	importer->set_script_instance(memnew(ImporterScript));
	// The script's 3.5 is cut to a whole number.
	EXPECT_EQ(importer->get_import_flags(), 3u);
	List<String> extensions;
	importer->get_extensions(&extensions);
	EXPECT_EQ(extensions.size(), 2);
	Node *node = importer->import_scene("a.three", 1, 1);
	ASSERT_NE(node, nullptr);
	memdelete(node);
	EXPECT_EQ(importer->import_scene("no node", 1, 1), nullptr);
	EXPECT_TRUE(importer->import_animation("a.three", 1, 1).is_valid());
}

class NamedImporter : public CustomEditorSceneImporter {
	OBJECT_CLASS(NamedImporter, CustomEditorSceneImporter);

protected:
	static void _bind_methods() {}

public:
	String extension;
	uint32_t flags = 0;

	explicit NamedImporter(const String &p_extension) : extension(p_extension) {}
	void get_extensions(List<String> *r_extensions) const override { r_extensions->push_back(extension); }
	// Keeps the flags, so that the test can see whether they were passed on, and accepts any path.
	Node *import_scene(const String &p_path, uint32_t p_flags, int p_bake_fps, List<String> *, Error *) override {
		flags = p_flags;
		return memnew(Node);
	}
};

TEST(CustomResourceImporterScene, AsksWhoKnowsTheFile) {
	// The capital in "Two" and the files "a.two" and "a.TWO" check that case doesn't matter.
	const Ref<NamedImporter> one(memnew(NamedImporter("one"))), two(memnew(NamedImporter("Two")));
	const Silence silence;
	Reports reports;
	EXPECT_EQ(one->import_scene_from_other_importer("a.two", 3, 15), nullptr);
	EXPECT_TRUE(reports.has("import_scene_from_other_importer: Condition \"!importer.is_valid()\" is true. Returned: 0"));
	// The importers are never handed this object, yet find it once it exists. Before that the same
	// request had to fail with a report.
	CustomResourceImporterScene front_end;
	front_end.add_importer(one);
	front_end.add_importer(two);
	Node *node = one->import_scene_from_other_importer("a.TWO", 3, 15);
	ASSERT_NE(node, nullptr);
	memdelete(node);
	EXPECT_EQ(two->flags, 3u);
	// The only importer for this file is the one that asks, and it must not be given its own
	// request back.
	EXPECT_EQ(one->import_scene_from_other_importer("a.one", 3, 15), nullptr);
	EXPECT_EQ(one->import_scene_from_other_importer("a", 3, 15), nullptr);
}
