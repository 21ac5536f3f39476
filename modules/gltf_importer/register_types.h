/*
 * Start-up and shutdown of the glTF importer module.
 */
#pragma once

void register_gltf_importer_types();
void unregister_gltf_importer_types();
