// Who is in a scene that several users share: each user's `Player` by its id, and the models that the project brings along.
//
// Players add themselves when they load. There is one such list for the whole program; scripts get it from `MultiPlayerLoader`. It is
// made together with the cache of models and the settings when somebody first asks. Main thread only.
#pragma once

#include "core/containers/map.h"
#include "modules/multi_player/builtin_player.h"
#include "modules/multi_player/player.h"

class MultiPlayerCfg;
class PlayerNodeCache;

class MultiPlayer : public Reference {
	OBJECT_CLASS(MultiPlayer, Reference);

	// By user.
	Map<String, Ref<Player>> players;
	// By address.
	Map<String, Ref<BuiltinPlayer>> builtin_players;

	void load_builtin_players(const String &p_folder_path, const String &p_list_path);
	Array _get_builtin_players(const String &p_folder_path, const String &p_list);

protected:
	static void _bind_methods();

public:
	static void init_singletons();
	static void release_singletons();
	// Null before the first use, like the next two.
	static Ref<MultiPlayer> get_singleton();
	static Ref<MultiPlayerCfg> get_config();
	static Ref<PlayerNodeCache> get_node_cache();

	// Takes the place of another one of the same user. The first of all is the current player for good.
	void add_player(const Ref<Player> &p_player);
	Ref<Player> get_current_player() const;
	Ref<Player> get_player(const String &p_id) const;
	Array get_players() const;
	// The current player stays, but forgets its model.
	void remove_player(const String &p_user_id);

	// Reads the list of the players folder, or of another one, when there are none yet.
	Array get_builtin_players(const String &p_folder_path) { return _get_builtin_players(p_folder_path, "orvane_player.json"); }
	Array get_builtin_players_pck(const String &p_folder_path) { return _get_builtin_players(p_folder_path, "orvane_player_pck.json"); }
	Ref<BuiltinPlayer> get_builtin_player(const String &p_url) const;
	bool url_is_builtin(const String &p_url) const { return builtin_players.has(p_url); }
	// What was fetched from there.
	bool delete_file(const String &p_url) const;

	void config_save() const;
	String config_get_value(const String &p_key) const;
	void config_set_value(const String &p_key, const String &p_value) const;
};
