/*
 * Registers the module's classes with the class database, through four pairs of functions. Three
 * of the unregistering ones are empty: all of the ending happens in the glTF one, so whatever the
 * module still holds at exit has to be let go there.
 */
#include "modules/multi_player/register_types.h"

#include "core/object/class_db.h"
#include "modules/multi_player/dynamic_gltf_loader.h"
#include "modules/multi_player/dynamic_pck_loader.h"
#include "modules/multi_player/multi_player.h"
#include "modules/multi_player/multi_player_cfg.h"
#include "modules/multi_player/multi_player_loader.h"
#include "modules/multi_player/player_node_cache.h"

void register_dynamic_gltf_loader_types() { ClassDB::register_class<DynamicGLTFLoader>(); }
// The first of them to go: later on, what reads files is gone, and the languages of scripts that models have.
void unregister_dynamic_gltf_loader_types() {
	// Loaders are finished before the singletons are released, so this step can still count on the
	// singletons being there.
	DynamicLoader::finish_all();
	MultiPlayer::release_singletons();
}

void register_dynamic_loader_types() { ClassDB::register_class<DynamicLoader>(); }
void unregister_dynamic_loader_types() {}

void register_dynamic_pck_loader_types() { ClassDB::register_class<DynamicPckLoader>(); }
void unregister_dynamic_pck_loader_types() {}

void register_multi_player_types() {
	ClassDB::register_class<Player>();
	ClassDB::register_class<BuiltinPlayer>();
	ClassDB::register_class<PlayerNodeCache>();
	ClassDB::register_class<MultiPlayerCfg>();
	ClassDB::register_class<MultiPlayer>();
	ClassDB::register_class<MultiPlayerLoader>();
}
void unregister_multi_player_types() {}
