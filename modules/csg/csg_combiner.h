// Has no geometry of its own: puts its children together.
#pragma once

#include "modules/csg/csg_shape.h"

class CSGCombiner : public CSGShape {
	OBJECT_CLASS(CSGCombiner, CSGShape);

protected:
	std::unique_ptr<CSGBrush> _build_brush() override { return std::make_unique<CSGBrush>(); }
};
