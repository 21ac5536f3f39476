#include "scene/tree/scene_string_names.h"

SceneStringNames *SceneStringNames::singleton = nullptr;

SceneStringNames::SceneStringNames() {
	for (int i = 0; i < MAX_MATERIALS; ++i) {
		mesh_materials[i] = "material/" + itos(i);
	}
}

void SceneStringNames::create() { singleton = memnew(SceneStringNames); }

void SceneStringNames::release() {
	memdelete(singleton);
	singleton = nullptr;
}
