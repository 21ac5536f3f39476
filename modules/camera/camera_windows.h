// The camera server on Windows. It looks for no cameras: feeds come from scripts. To them it is a `CameraServer` like any other.
#pragma once

#include "servers/camera/camera_server.h"

class CameraWindows : public CameraServer {
public:
	static CameraServer *create() { return memnew(CameraWindows); }
};
