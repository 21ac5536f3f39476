/*
 * Declares the pair that sets and clears the camera server factory.
 */
#pragma once

void register_camera_types();
void unregister_camera_types();
