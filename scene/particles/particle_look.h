// The look that both 3D nodes give themselves when a tool makes a new one and asks for it.
#pragma once

#include "scene/materials/spatial_material.h"
#include "scene/meshes/mesh.h"

// Notifies a new node that it is to have a look.
constexpr int NOTIFICATION_BUILD_DEFAULT_LOOK = 28;

// A quad that turns to the viewer, in the particle's colour, with the project's own picture if there is one.
Ref<Mesh> make_particle_quad();

// Whether the material shows the frames of a picture one after the other.
bool animates_particles(const Ref<Material> &p_material);
