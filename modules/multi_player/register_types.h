/*
 * Declares the pairs of functions that register the module's classes and end what it shares.
 */
#pragma once

void register_dynamic_gltf_loader_types();
void unregister_dynamic_gltf_loader_types();
void register_dynamic_loader_types();
void unregister_dynamic_loader_types();
void register_dynamic_pck_loader_types();
void unregister_dynamic_pck_loader_types();
void register_multi_player_types();
void unregister_multi_player_types();
