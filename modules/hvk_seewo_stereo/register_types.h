/*
 * Declares the calls that set up the SeeWo display's module.
 */
#pragma once

void register_hvk_seewo_stereo_types();
void unregister_hvk_seewo_stereo_types();
