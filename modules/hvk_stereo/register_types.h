/*
 * Declares the calls that set up the quad-buffered stereo module.
 */
#pragma once

void register_hvk_stereo_types();
void unregister_hvk_stereo_types();
