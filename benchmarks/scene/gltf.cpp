/*
 * Writes a sheet of triangles as a binary glTF file and times its import against merely reading
 * the bytes of the file. make_sheet() builds the lists of vertices and indices and lets
 * GltfDocument pack them; the benchmark imports the result once with tangents in the file and once
 * without. The message queue and the visual server are made before the scene types are registered,
 * and outlive them.
 */
#include "benchmarks/benchmark.h"
#include "core/engine/engine.h"
#include "core/engine/project_settings.h"
#include "core/files/file_access.h"
#include "core/object/message_queue.h"
#include "core/register_core_types.h"
#include "drivers/windows/file_access_windows.h"
#include "scene/gltf/custom_editor_scene_importer_gltf.h"
#include "scene/register_scene_types.h"
#include "scene/tree/node.h"
#include "servers/visual/rasterizer/rasterizer_headless.h"
#include "servers/visual/visual_server_raster.h"
#include "tests/headless_os.h"
#include "tests/scene/gltf/gltf_document.h"
#include "tests/temporary_dir.h"

// A wavy sheet of 100,000 triangles.
static std::string make_sheet(bool p_with_tangents) {
	constexpr int SIZE = 224;
	std::vector<float> positions, normals, uvs, tangents;
	std::vector<uint32_t> indices;
	for (int y = 0; y < SIZE; ++y) {
		for (int x = 0; x < SIZE; ++x) {
			positions.insert(positions.end(), { float(x), std::sin(x * 0.1f), float(y) });
			normals.insert(normals.end(), { 0, 1, 0 });
			uvs.insert(uvs.end(), { x / float(SIZE), y / float(SIZE) });
			tangents.insert(tangents.end(), { 1, 0, 0, 1 });
			// The first row and column have no neighbours to close a square with, so there are 223
			// * 223 squares and thus 99,458 triangles.
			if (x > 0 && y > 0) {
				const uint32_t corner = y * SIZE + x;
				// The square lies between this corner and its neighbours at x - 1 and y - 1:
				// corner 225, at x = 1 and y = 1, gives 225, 224, 1 and 224, 0, 1.
				indices.insert(indices.end(), { corner, corner - 1, corner - SIZE, corner - 1, corner - SIZE - 1, corner - SIZE });
			}
		}
	}
	constexpr int COUNT = SIZE * SIZE;
	GltfDocument document;
	std::string attributes = R"("POSITION": )" + document.add_floats("VEC3", COUNT, positions) + R"(, "NORMAL": )" +
			document.add_floats("VEC3", COUNT, normals) + R"(, "TEXCOORD_0": )" + document.add_floats("VEC2", COUNT, uvs);
	if (p_with_tangents) {
		attributes += R"(, "TANGENT": )" + document.add_floats("VEC4", COUNT, tangents);
	}
	document.add("meshes",
			R"({"primitives": [{"attributes": {)" + attributes + R"(}, "indices": )" +
					document.add_accessor("SCALAR", 5125, int(indices.size()), indices) + "}]}");
	document.add("nodes", R"({"mesh": 0})");
	return document.get_binary();
}

BENCHMARK(gltf) {
	register_core_types();
	memnew(HeadlessOS);
	FileAccess::make_default<FileAccessWindows>();
	memnew(Engine);
	memnew(ProjectSettings);
	{
		MessageQueue message_queue;
		RasterizerHeadless::make_current();
		VisualServerRaster server;
		register_scene_types();
		const TemporaryDir dir;
		for (const bool with_tangents : { true, false }) {
			dir.write("sheet.glb", make_sheet(with_tangents));
			const String path = dir.path("sheet.glb");
			const Ref<CustomEditorSceneImporterGLTF> importer(memnew(CustomEditorSceneImporterGLTF));
			// The imported nodes belong to the caller, so they are deleted in each run, and that
			// is part of the time.
			compare(
					with_tangents ? "100000 triangles, against reading the file" : "the same without tangents", with_tangents ? 20 : 0,
					[&] { memdelete(importer->import_scene(path, 1, 15)); }, [&] { keep(FileAccess::get_file_as_array(path).size()); });
		}
		unregister_scene_types();
	}
	memdelete(ProjectSettings::get_singleton());
	memdelete(Engine::get_singleton());
	unregister_core_types();
	memdelete(OS::get_singleton());
}
