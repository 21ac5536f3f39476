#include "scene/register_scene_types.h"

#include "core/class_db.h"
#include "scene/main/scene_string_names.h"
#include "scene/main/scene_tree.h"
#include "scene/main/viewport.h"

void register_scene_types() {
	SceneStringNames::create();
	ClassDB::register_class<Node>();
	ClassDB::register_class<Viewport>();
	ClassDB::register_class<SceneTree>();
	ClassDB::register_virtual_class<SceneTreeTimer>();
}

void unregister_scene_types() { SceneStringNames::release(); }
