#pragma once

// After the core's types and the project's settings.
void register_scene_types();
void unregister_scene_types();
