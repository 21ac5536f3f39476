// glTF documents, all the way to nodes.
#include "core/object/message_queue.h"
#include "drivers/register_driver_types.h"
#include "scene/gltf/custom_editor_scene_importer_gltf.h"
#include "scene/register_scene_types.h"
#include "scene/tree/node.h"
#include "servers/visual/rasterizer/rasterizer_headless.h"
#include "servers/visual/visual_server_raster.h"
#include "tests/fuzz/input_file.h"
#include "tests/scene/gltf/gltf_document.h"

// Both make_seeds and read_input call this, because seeds are made only when the fuzzer is given a
// folder. The singleton tells whether it has run. Exit handlers run in reverse order, so this one,
// registered after tear_down in main.cpp, still finds the core types registered.
static void start_engine() {
	if (!VisualServer::get_singleton()) {
		memnew(MessageQueue);
		RasterizerHeadless::make_current();
		memnew(VisualServerRaster);
		register_core_driver_types();
		register_scene_types();
		std::atexit([] {
			unregister_scene_types();
			unregister_core_driver_types();
			memdelete(VisualServer::get_singleton());
			memdelete(MessageQueue::get_singleton());
		});
	}
}

void make_seeds() {
	start_engine();
	// Two bones with a skinned and a plain mesh, one with blend shapes, and everything that can move moves.
	GltfDocument document;
	const std::string joints = document.add_accessor("VEC4", 5121, 3, std::vector<uint8_t>{ 0, 1, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0 });
	const std::string weights = document.add_floats("VEC4", 3, { 1, 0, 0, 0, 1, 1, 0, 0, 1, 0, 0, 0 });
	// Used three times: as normals, as the offsets of the blend shape, and as the keys of two
	// animation tracks. This works because three vertices and the three times 0, 1, 2 both need
	// three vectors.
	const std::string normals = document.add_floats("VEC3", 3, { 0, 0, 1, 0, 0, 1, 0, 0, 1 });
	const std::string uvs = document.add_floats("VEC2", 3, { 0, 1, 1, 1, 0, 0 });
	document.add_triangle(R"(, "JOINTS_0": )" + joints + R"(, "WEIGHTS_0": )" + weights);
	document.add_triangle(R"(, "NORMAL": )" + normals + R"(, "TEXCOORD_0": )" + uvs,
			R"(, "material": 0, "indices": )" + document.add_indices({ 0, 1, 2 }) + R"(, "targets": [{"POSITION": )" + normals + "}]",
			R"(, "weights": [0.5])");
	// Nodes name each other by the order in which they are added: this is 0, and holds 1, 4 and 5;
	// 1 holds 2, which holds 3. Inserting one in between shifts the numbers in the skin and in the
	// animation as well.
	document.add("nodes", R"({"name": "a", "children": [1, 4, 5]})");
	document.add("nodes", R"({"translation": [0, 1, 0], "children": [2]})");
	document.add("nodes", R"({"mesh": 1, "children": [3]})");
	document.add("nodes", R"({"scale": [2, 2, 2]})");
	document.add("nodes", R"({"mesh": 0, "skin": 0})");
	document.add("nodes", R"({"camera": 0})");
	document.add("cameras", R"({"type": "perspective"})");
	document.add("materials", R"({"pbrMetallicRoughness": {"baseColorFactor": [1, 0, 0, 1]}, "normalTexture": {"index": 0}})");
	document.add("textures", R"({"source": 0})");
	document.add("textures", R"({"source": 1})");
	document.add("images", R"({"uri": "a.png"})");
	const PoolVector<uint8_t> png = Ref<Image>(memnew(Image(2, 2, false, Image::FORMAT_RGBA8)))->save_png_to_buffer();
	const std::vector<uint8_t> picture(png.read().begin(), png.read().end());
	// The accessor is added for the buffer view that comes with it. The image below names the last
	// view, count - 1, so nothing that adds a view may come between the two.
	document.add_accessor("SCALAR", 5121, png.size(), picture);
	document.add("images", R"({"mimeType": "image/png", "bufferView": )" + std::to_string(document.count("bufferViews") - 1) + "}");
	document.add("materials", R"({"extensions": {"KHR_materials_pbrSpecularGlossiness": {"diffuseTexture": {"index": 1},
			"specularGlossinessTexture": {"index": 1}, "specularFactor": [1, 1, 1]}}})");
	document.more = R"("extensions": {"KHR_lights_punctual": {"lights": [{"type": "spot", "range": 9}]}}, )";
	// No node lists this one as a child, so the document has a second root beside "a".
	document.add("nodes", R"({"extensions": {"KHR_lights_punctual": {"light": 0}}})");
	document.add("skins", R"({"joints": [1, 3]})");
	// The weights track has one time and one value because mesh 1 has one blend shape. The tracks
	// for translation and scale share sampler 0.
	document.add("animations",
			R"({"name": "loop", "samplers": [{"input": )" + document.add_floats("SCALAR", 3, { 0, 1, 2 }) + R"(, "output": )" + normals +
					R"(}, {"input": )" + document.add_floats("SCALAR", 1, { 0 }) + R"(, "output": )" +
					document.add_floats("SCALAR", 1, { 1 }) +
					R"(}], "channels": [{"sampler": 0, "target": {"node": 3, "path": "translation"}},
					{"sampler": 0, "target": {"node": 2, "path": "scale"}}, {"sampler": 1, "target": {"node": 2, "path": "weights"}}]})");
	add_seed(document.get_text());
	add_seed(document.get_binary());
}

void read_input(const uint8_t *p_data, int p_size) {
	start_engine();
	InputFile::set(p_data, p_size);
	// The size is tested first so that memcmp stays inside the input. The name then tells the
	// importer which form to expect; InputFile serves the same bytes for both.
	const bool is_binary = p_size > 4 && memcmp(p_data, "glTF", 4) == 0;
	const Ref<CustomEditorSceneImporterGLTF> importer(memnew(CustomEditorSceneImporterGLTF));
	GLTFState state;
	// 1 << 26 is 67108864. The state is local, so each input starts with the full amount.
	state.bytes_left = 1 << 26;
	if (importer->read_document(is_binary ? "res://input.glb" : "res://input.gltf", 0, state) == OK) {
		// The tree belongs to the caller and is in no scene, so it has to be deleted here or each
		// input would leak one.
		if (Node *root = importer->create_scene(state, 5)) {
			memdelete(root);
		}
	}
	// Done after failed imports too, so that calls queued by one input don't run during the next.
	MessageQueue::get_singleton()->flush();
}
