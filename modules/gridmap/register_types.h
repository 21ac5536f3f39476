// `GridMap`, which builds levels of the items of a mesh library.
#pragma once

void register_gridmap_types();
void unregister_gridmap_types();
