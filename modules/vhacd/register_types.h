// Lets meshes make convex shapes of their pieces.
#pragma once

void register_vhacd_types();
void unregister_vhacd_types();
