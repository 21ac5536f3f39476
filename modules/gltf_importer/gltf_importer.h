// What a script loads a glTF model with, from a file or a web address:
//
//	importer.connect("load_model_completed", self, "_on_model")
//	importer.import_model("https://example.org/chair.glb")
//
// A file is read within the call; what must be fetched comes later, and keeps the importer alive until then. Whoever hears of the
// model owns it.
#pragma once

#include "modules/gltf_importer/gltf_dynamic_importer.h"

class GltfImporter : public Reference {
	OBJECT_CLASS(GltfImporter, Reference);

	const Ref<GltfDynamicImporter> importer;
	ObjectID model = 0;

protected:
	static void _bind_methods();

public:
	GltfImporter();

	void import_model(const String &p_path) { importer->load(p_path); }
	// The root of the latest one; null when it failed or is gone.
	Node *get_model() const;
	// Null for a model that failed.
	void complete(const Node *p_model);
};
