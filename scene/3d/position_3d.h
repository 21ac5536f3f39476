// A place and an orientation with a name, for scripts and scenes to refer to. It shows nothing.
#pragma once

#include "scene/3d/spatial.h"

class Position3D : public Spatial {
	OBJECT_CLASS(Position3D, Spatial);
};
