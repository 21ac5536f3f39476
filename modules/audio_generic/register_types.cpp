/*
 * Makes `AudioStreamGeneric` known to `ClassDB`; the unregister function does nothing.
 */
#include "modules/audio_generic/register_types.h"

#include "modules/audio_generic/audio_stream_generic.h"

void register_audio_generic_types() { ClassDB::register_class<AudioStreamGeneric>(); }

void unregister_audio_generic_types() {}
