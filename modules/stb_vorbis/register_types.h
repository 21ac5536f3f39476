/*
 * Declares the calls that set this module up and down.
 */
#pragma once

void register_stb_vorbis_types();
void unregister_stb_vorbis_types();
