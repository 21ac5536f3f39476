/*
 * Declares the MP3 module's start and end functions, without parameters.
 */
#pragma once

void register_audio_generic_types();
void unregister_audio_generic_types();
