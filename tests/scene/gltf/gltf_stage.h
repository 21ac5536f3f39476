// A scene tree that imports documents.
#pragma once

#include "scene/3d/spatial.h"
#include "scene/gltf/custom_editor_scene_importer_gltf.h"
#include "tests/reports.h"
#include "tests/scene/gltf/gltf_document.h"
#include "tests/scene/scene_stage.h"
#include "tests/temporary_dir.h"

// The tree frees them.
struct GltfStage : SceneStage {
	TemporaryDir dir;

	template <typename T = Spatial>
	T *import_file(const std::string &p_name, int p_fps = 1, uint32_t p_flags = 1) {
		const Ref<CustomEditorSceneImporterGLTF> importer(memnew(CustomEditorSceneImporterGLTF));
		Node *root = importer->import_scene(dir.path(p_name), p_flags, p_fps);
		if (root) {
			tree->get_root()->add_child(root);
		}
		return Object::cast_to<T>(root);
	}
	Spatial *import(const GltfDocument &p_document, int p_fps = 1, uint32_t p_flags = 1) {
		dir.write("model.gltf", p_document.get_text());
		return import_file("model.gltf", p_fps, p_flags);
	}
	// Null with one report at least that has the text.
	void expect_refused(const GltfDocument &p_document, const char *p_report) {
		const Silence silence;
		Reports reports;
		EXPECT_EQ(import(p_document), nullptr) << p_report;
		EXPECT_TRUE(reports.has(p_report)) << p_report << " isn't in: " << reports.take();
	}
};

// Each node's class and name, those below it in brackets.
inline std::string describe(const Node *p_node) {
	std::string text = (p_node->get_class() + " " + String(p_node->get_name())).utf8().get_data();
	for (int i = 0; i < p_node->get_child_count(); ++i) {
		text += (i == 0 ? " [" : ", ") + describe(p_node->get_child(i));
	}
	return text + (p_node->get_child_count() ? "]" : "");
}
