/*
 * Sets the factory that makes the Windows camera server, and clears it again.
 */
#include "modules/camera/register_types.h"

#include "modules/camera/camera_windows.h"

void register_camera_types() { CameraServer::server_creator = CameraWindows::create; }

void unregister_camera_types() { CameraServer::server_creator = nullptr; }
