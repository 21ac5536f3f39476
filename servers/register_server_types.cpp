#include "servers/register_server_types.h"

#include "core/class_db.h"
#include "core/engine.h"
#include "servers/audio/audio_stream_microphone.h"
#include "servers/audio/audio_stream_random_pitch.h"
#include "servers/audio/effects/audio_effect_amplify.h"
#include "servers/audio/effects/audio_effect_panner.h"
#include "servers/audio_bus_layout.h"
#include "servers/audio_server.h"
#include "servers/visual_server.h"

void register_server_types() {
	ClassDB::register_virtual_class<VisualServer>();
	ClassDB::register_class<AudioServer>();

	ClassDB::register_virtual_class<AudioStream>();
	ClassDB::register_virtual_class<AudioStreamPlayback>();
	ClassDB::register_virtual_class<AudioStreamPlaybackResampled>();
	ClassDB::register_class<AudioStreamMicrophone>();
	ClassDB::register_class<AudioStreamRandomPitch>();

	ClassDB::register_virtual_class<AudioEffect>();
	ClassDB::register_virtual_class<AudioEffectInstance>();
	ClassDB::register_class<AudioBusLayout>();
	ClassDB::register_class<AudioEffectAmplify>();
	ClassDB::register_class<AudioEffectPanner>();
}

void unregister_server_types() {}

void register_server_singletons() {
	Engine::get_singleton()->add_singleton({ "VisualServer", VisualServer::get_singleton() });
	Engine::get_singleton()->add_singleton({ "AudioServer", AudioServer::get_singleton() });
}
