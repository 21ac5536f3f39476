/*
 * Declares the calls that set up the VoxelSense display's module.
 */
#pragma once

void register_hvk_voxelsense_stereo_types();
void unregister_hvk_voxelsense_stereo_types();
