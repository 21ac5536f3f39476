// What draws the outline around a node that somebody marks.
#pragma once

#include "scene/materials/spatial_material.h"

Ref<SpatialMaterial> make_outline_material(const Color &p_color);
