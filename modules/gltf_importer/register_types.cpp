/*
 * Makes `GltfImporter` known to scripts; nothing is kept, so nothing needs undoing.
 */
#include "modules/gltf_importer/register_types.h"

#include "core/object/class_db.h"
#include "modules/gltf_importer/gltf_importer.h"

void register_gltf_importer_types() { ClassDB::register_class<GltfImporter>(); }
void unregister_gltf_importer_types() {}
