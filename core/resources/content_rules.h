// What `ResourceLoader` does for the content that our own tools put into projects, and for the people who play them. Loading in general
// needs none of this; whoever changes it changes which files delivered projects find.
//
// - Assets ("data/assets/") are fetched while a project runs and then lie in the player's data folder, outside of the project. Paths to
//   them were written where the project was made, so only what follows "/assets/" counts.
// - Common resources ("data/resource/") lie beside the project while it is made; delivering it packs them under "res://data".
// - Textures among both were converted to ".stex". Whoever refers to one names it a "Texture", to which the format for converted ones
//   doesn't answer.
// - Converted textures that tools exported to "res://HVK_Export" are for that format alone, whoever else knows their extension.
// - People who play have no log before their eyes: a box tells them what is missing.
#pragma once

#include "core/resources/resource_loader.h"

namespace ContentRules {

// Where the file behind a path lies; other paths than those of content, and those to parts of files, stay as they are.
String find(const String &p_path);
// The hint to choose a format by, for the path that was asked for.
String get_type_hint(const String &p_original_path, const String &p_type_hint);
// Whether a format that knows a path's extension may read the file.
bool may_read(const Ref<ResourceFormatLoader> &p_format, const String &p_path, const String &p_original_path);
// Once for each path, as a game may try again in every frame. Waits until the box is closed.
void tell_player_of_failure(const String &p_path);

}
