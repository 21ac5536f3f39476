#include "modules/multi_player/multi_player_loader.h"

#include "core/object/class_db.h"
#include "modules/multi_player/multi_player_cfg.h"

Ref<MultiPlayer> MultiPlayerLoader::get_multi_player() const {
	MultiPlayer::init_singletons();
	return MultiPlayer::get_singleton();
}

String MultiPlayerLoader::get_device_id() const {
	MultiPlayer::init_singletons();
	return MultiPlayer::get_config()->get_device_id();
}

void MultiPlayerLoader::_bind_methods() {
	ClassDB::bind_method({ "get_multi_player" }, &MultiPlayerLoader::get_multi_player);
	ClassDB::bind_method({ "get_device_id" }, &MultiPlayerLoader::get_device_id);
}
