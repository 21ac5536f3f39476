#include "modules/multi_player/multi_player.h"

#include "core/engine/os.h"
#include "core/files/file_access.h"
#include "core/formats/json.h"
#include "core/object/class_db.h"
#include "modules/multi_player/dynamic_loader.h"
#include "modules/multi_player/multi_player_cfg.h"
#include "modules/multi_player/player_node_cache.h"

static Ref<MultiPlayer> multi_player;
static Ref<PlayerNodeCache> node_cache;
static Ref<MultiPlayerCfg> player_config;

void MultiPlayer::init_singletons() {
	if (multi_player.is_valid()) {
		return;
	}
	multi_player.instance();
	node_cache.instance();
	player_config.instance();
	player_config->parse_json();
}

void MultiPlayer::release_singletons() {
	multi_player.unref();
	node_cache.unref();
	player_config.unref();
}

Ref<MultiPlayer> MultiPlayer::get_singleton() { return multi_player; }
Ref<MultiPlayerCfg> MultiPlayer::get_config() { return player_config; }
Ref<PlayerNodeCache> MultiPlayer::get_node_cache() { return node_cache; }

void MultiPlayer::add_player(const Ref<Player> &p_player) {
	const Ref<Player> former = get_player(p_player->get_id());
	if (players.empty() || (former.is_valid() && former->is_current)) {
		p_player->is_current = true;
	}
	players.insert(p_player->get_id(), p_player);
}

Ref<Player> MultiPlayer::get_current_player() const {
	for (const auto &[id, player] : players) {
		if (player->is_current) {
			return player;
		}
	}
	return Ref<Player>();
}

Ref<Player> MultiPlayer::get_player(const String &p_id) const {
	const auto *entry = players.find(p_id);
	return entry ? entry->value() : Ref<Player>();
}

Array MultiPlayer::get_players() const {
	Array all;
	for (const auto &[id, player] : players) {
		all.push_back(player);
	}
	return all;
}

void MultiPlayer::remove_player(const String &p_user_id) {
	const Ref<Player> player = get_player(p_user_id);
	if (player.is_null()) {
		PRINT_WARNING("根据用户id在缓存角色列表中未找到该角色!");
	} else if (!player->is_current) {
		players.erase(p_user_id);
	} else if (player->get_model()) {
		player->set_model(nullptr);
		player->set_md5_code("");
	}
}

Array MultiPlayer::_get_builtin_players(const String &p_folder_path, const String &p_list) {
	if (builtin_players.empty()) {
		const String folder = p_folder_path.empty() ? OS::get_singleton()->get_multiplay_dir() : p_folder_path;
		load_builtin_players(p_folder_path, folder.plus_file(p_list));
	}
	Array all;
	for (const auto &[url, player] : builtin_players) {
		all.push_back(player);
	}
	return all;
}

void MultiPlayer::load_builtin_players(const String &p_folder_path, const String &p_list_path) {
	Error err = OK;
	const Vector<uint8_t> bytes = FileAccess::get_file_as_array(p_list_path, &err);
	if (err != OK) {
		PRINT_ERROR("failed open file @path: " + p_list_path);
		return;
	}
	String text;
	text.parse_utf8(reinterpret_cast<const char *>(bytes.ptr()), bytes.size());
	Variant value;
	String error_text;
	int error_line = 0;
	if (JSON::parse(text, value, error_text, error_line) != OK) {
		PRINT_ERROR("failed json failed file @path: " + p_list_path);
		return;
	}
	const Dictionary list = value;
	if (list.empty()) {
		return;
	}
	if (!list.has("datas")) {
		PRINT_WARNING("player custom parse error");
		return;
	}
	const Array entries = list.get_valid("datas");
	for (int i = 0; i < entries.size(); ++i) {
		const Dictionary entry = entries[i];
		if (!entry.has("model_url") || !entry.has("png_url") || !entry.has("role_name")) {
			PRINT_WARNING("player custom parse error");
			continue;
		}
		const String model_url = entry.get_valid("model_url");
		const Vector<String> png_path = String(entry.get_valid("png_url")).split("/");
		String folder;
		const String model_path = DynamicLoader::get_local_path(model_url, folder, err, true, p_folder_path);
		if (err != OK || builtin_players.has(model_url)) {
			continue;
		}
		const Ref<BuiltinPlayer> player(memnew(BuiltinPlayer));
		player->set_role_name(entry.get_valid("role_name"));
		player->set_model_url(model_url);
		player->set_img_tex(DynamicLoader::load_image_texture(folder.plus_file(png_path[png_path.size() - 1])));
		player->set_full_file_path(model_path);
		builtin_players.insert(model_url, player);
	}
}

Ref<BuiltinPlayer> MultiPlayer::get_builtin_player(const String &p_url) const {
	const auto *entry = builtin_players.find(p_url);
	return entry ? entry->value() : Ref<BuiltinPlayer>();
}

bool MultiPlayer::delete_file(const String &p_url) const { return DynamicLoader::delete_local_file(p_url); }

void MultiPlayer::config_save() const {
	if (player_config.is_valid()) {
		player_config->save();
	}
}

String MultiPlayer::config_get_value(const String &p_key) const {
	return player_config.is_valid() ? player_config->get_value(p_key) : String();
}

void MultiPlayer::config_set_value(const String &p_key, const String &p_value) const {
	if (player_config.is_valid()) {
		player_config->set_value(p_key, p_value);
	}
}

void MultiPlayer::_bind_methods() {
	ClassDB::bind_method({ "get_current_player" }, &MultiPlayer::get_current_player);
	ClassDB::bind_method({ "get_player", "id" }, &MultiPlayer::get_player);
	ClassDB::bind_method({ "remove_player", "user_id" }, &MultiPlayer::remove_player);
	ClassDB::bind_method({ "get_players" }, &MultiPlayer::get_players);
	ClassDB::bind_method({ "get_builtin_players", "folder_path" }, &MultiPlayer::get_builtin_players, "");
	ClassDB::bind_method({ "get_builtin_players_pck", "folder_path" }, &MultiPlayer::get_builtin_players_pck, "");
	ClassDB::bind_method({ "url_is_builtin", "url" }, &MultiPlayer::url_is_builtin);
	ClassDB::bind_method({ "delete_file", "url" }, &MultiPlayer::delete_file);
	ClassDB::bind_method({ "config_save" }, &MultiPlayer::config_save);
	ClassDB::bind_method({ "config_get_value", "key" }, &MultiPlayer::config_get_value);
	ClassDB::bind_method({ "config_set_value", "key", "value" }, &MultiPlayer::config_set_value);
}
