/*
 * Lets scripts reach the picture, address, name and file path of a character model. They are bound
 * as plain methods and not as properties, so a script has to call the `set_` and `get_` pairs.
 */
#include "modules/multi_player/builtin_player.h"

#include "core/object/class_db.h"

void BuiltinPlayer::_bind_methods() {
	ClassDB::bind_method({ "set_img_tex" }, &BuiltinPlayer::set_img_tex);
	ClassDB::bind_method({ "get_img_tex" }, &BuiltinPlayer::get_img_tex);
	ClassDB::bind_method({ "set_model_url" }, &BuiltinPlayer::set_model_url);
	ClassDB::bind_method({ "get_model_url" }, &BuiltinPlayer::get_model_url);
	ClassDB::bind_method({ "set_role_name" }, &BuiltinPlayer::set_role_name);
	ClassDB::bind_method({ "get_role_name" }, &BuiltinPlayer::get_role_name);
	ClassDB::bind_method({ "set_full_file_path" }, &BuiltinPlayer::set_full_file_path);
	ClassDB::bind_method({ "get_full_file_path" }, &BuiltinPlayer::get_full_file_path);
}
