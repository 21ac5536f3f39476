/*
 * Passes models on to scripts and remembers the latest by its instance ID, so that one freed
 * meanwhile reads as null.
 */
#include "modules/gltf_importer/gltf_importer.h"

#include "core/object/class_db.h"
#include "scene/tree/node.h"

GltfImporter::GltfImporter() : importer(memnew(GltfDynamicImporter(this))) {}

Node *GltfImporter::get_model() const { return Object::cast_to<Node>(ObjectDB::get_instance(model)); }

void GltfImporter::complete(const Node *p_model) {
	// Set before the signal, so that listeners can call `get_model` at once.
	model = p_model ? p_model->get_instance_id() : 0;
	emit_signal("load_model_completed");
}

void GltfImporter::_bind_methods() {
	ClassDB::bind_method({ "import_model", "path" }, &GltfImporter::import_model);
	ClassDB::bind_method({ "get_model" }, &GltfImporter::get_model);
	BIND_SIGNAL(MethodInfo("load_model_completed"));
}
