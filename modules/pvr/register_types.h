/*
 * Entry points that set up and take down the PVR module.
 */
#pragma once

void register_pvr_types();
void unregister_pvr_types();
