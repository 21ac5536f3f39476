// One input occurrence on its way from the platform to the main loop.
#pragma once

#include "core/resource.h"

class InputEvent : public Resource {
	OBJECT_CLASS(InputEvent, Resource);
};
