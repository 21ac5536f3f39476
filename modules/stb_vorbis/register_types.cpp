/*
 * Registers the Ogg Vorbis stream class with ClassDB, and nothing else.
 */
#include "modules/stb_vorbis/register_types.h"

#include "modules/stb_vorbis/audio_stream_ogg_vorbis.h"

void register_stb_vorbis_types() { ClassDB::register_class<AudioStreamOGGVorbis>(); }

void unregister_stb_vorbis_types() {}
