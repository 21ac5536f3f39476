#include "servers/register_server_types.h"

#include "core/engine/engine.h"
#include "core/engine/os.h"
#include "core/engine/project_settings.h"
#include "core/object/class_db.h"
#include "servers/arvr/arvr_positional_tracker.h"
#include "servers/audio/audio_bus_layout.h"
#include "servers/audio/audio_server.h"
#include "servers/audio/effects/audio_effect_amplify.h"
#include "servers/audio/effects/audio_effect_capture.h"
#include "servers/audio/effects/audio_effect_chorus.h"
#include "servers/audio/effects/audio_effect_compressor.h"
#include "servers/audio/effects/audio_effect_delay.h"
#include "servers/audio/effects/audio_effect_distortion.h"
#include "servers/audio/effects/audio_effect_eq.h"
#include "servers/audio/effects/audio_effect_filter.h"
#include "servers/audio/effects/audio_effect_limiter.h"
#include "servers/audio/effects/audio_effect_panner.h"
#include "servers/audio/effects/audio_effect_phaser.h"
#include "servers/audio/effects/audio_effect_pitch_shift.h"
#include "servers/audio/effects/audio_effect_record.h"
#include "servers/audio/effects/audio_effect_reverb.h"
#include "servers/audio/effects/audio_effect_spectrum_analyzer.h"
#include "servers/audio/effects/audio_effect_stereo_enhance.h"
#include "servers/audio/effects/audio_stream_generator.h"
#include "servers/audio/streams/audio_stream_microphone.h"
#include "servers/audio/streams/audio_stream_random_pitch.h"
#include "servers/audio/streams/audio_stream_sample.h"
#include "servers/camera/camera_feed.h"
#include "servers/physics_2d/physics_2d_server.h"
#include "servers/physics_2d/physics_2d_server_sw.h"
#include "servers/physics_2d/physics_2d_server_wrap_mt.h"
#include "servers/physics_3d/physics_server.h"
#include "servers/physics_3d/physics_server_sw.h"
#include "servers/visual/shader_language/shader_types.h"

static PhysicsServer *create_builtin_physics_server() { return memnew(PhysicsServerSW); }

static Physics2DServer *create_builtin_physics_2d_server() {
	const int thread_model = global_def_hidden("physics/2d/thread_model", 2, 1);
	Physics2DServer *server = memnew(Physics2DServerSW);
	return thread_model == 0 ? server : memnew(Physics2DServerWrapMT(server, thread_model != 1));
}

// Each engine that registers becomes one more choice.
static void define_physics_engine_setting(const String &p_name) {
	global_def(p_name, "DEFAULT");
	ProjectSettings::get_singleton()->set_custom_property_info(
			p_name, PropertyInfo(Variant::STRING, p_name, PROPERTY_HINT_ENUM, "DEFAULT"));
}

static bool has_server_feature_callback(const String &p_feature) {
	const VisualServer *server = VisualServer::get_singleton();
	return server && server->has_os_feature(p_feature);
}

void register_server_types() {
	OS::get_singleton()->set_has_server_feature_callback(has_server_feature_callback);

	ClassDB::register_virtual_class<VisualServer>();
	ClassDB::register_class<AudioServer>();
	ClassDB::register_virtual_class<PhysicsServer>();
	ClassDB::register_virtual_class<Physics2DServer>();
	ClassDB::register_class<ARVRServer>();
	ClassDB::register_class<CameraServer>();
	memnew(ShaderTypes);
	ClassDB::register_virtual_class<ARVRInterface>();
	ClassDB::register_class<ARVRPositionalTracker>();

	ClassDB::register_virtual_class<AudioStream>();
	ClassDB::register_virtual_class<AudioStreamPlayback>();
	ClassDB::register_virtual_class<AudioStreamPlaybackResampled>();
	ClassDB::register_class<AudioStreamMicrophone>();
	ClassDB::register_class<AudioStreamRandomPitch>();
	ClassDB::register_class<AudioStreamSample>();
	ClassDB::register_virtual_class<AudioStreamPlaybackSample>();

	ClassDB::register_virtual_class<AudioEffect>();
	ClassDB::register_virtual_class<AudioEffectInstance>();
	ClassDB::register_class<AudioEffectEQ>();
	ClassDB::register_class<AudioEffectFilter>();
	ClassDB::register_class<AudioBusLayout>();
	ClassDB::register_class<AudioStreamGenerator>();
	ClassDB::register_virtual_class<AudioStreamGeneratorPlayback>();
	ClassDB::register_class<AudioEffectAmplify>();
	ClassDB::register_class<AudioEffectReverb>();
	ClassDB::register_class<AudioEffectLowPassFilter>();
	ClassDB::register_class<AudioEffectHighPassFilter>();
	ClassDB::register_class<AudioEffectBandPassFilter>();
	ClassDB::register_class<AudioEffectNotchFilter>();
	ClassDB::register_class<AudioEffectBandLimitFilter>();
	ClassDB::register_class<AudioEffectLowShelfFilter>();
	ClassDB::register_class<AudioEffectHighShelfFilter>();
	ClassDB::register_class<AudioEffectEQ6>();
	ClassDB::register_class<AudioEffectEQ10>();
	ClassDB::register_class<AudioEffectEQ21>();
	ClassDB::register_class<AudioEffectDistortion>();
	ClassDB::register_class<AudioEffectStereoEnhance>();
	ClassDB::register_class<AudioEffectPanner>();
	ClassDB::register_class<AudioEffectChorus>();
	ClassDB::register_class<AudioEffectDelay>();
	ClassDB::register_class<AudioEffectCompressor>();
	ClassDB::register_class<AudioEffectLimiter>();
	ClassDB::register_class<AudioEffectPitchShift>();
	ClassDB::register_class<AudioEffectPhaser>();
	ClassDB::register_class<AudioEffectRecord>();
	ClassDB::register_class<AudioEffectSpectrumAnalyzer>();
	ClassDB::register_virtual_class<AudioEffectSpectrumAnalyzerInstance>();
	ClassDB::register_class<AudioEffectCapture>();
	ClassDB::register_class<CameraFeed>();

	ClassDB::register_virtual_class<Physics2DDirectBodyState>();
	ClassDB::register_virtual_class<Physics2DDirectSpaceState>();
	ClassDB::register_virtual_class<Physics2DShapeQueryResult>();
	ClassDB::register_class<Physics2DTestMotionResult>();
	ClassDB::register_class<Physics2DShapeQueryParameters>();
	ClassDB::register_class<PhysicsShapeQueryParameters>();
	ClassDB::register_virtual_class<PhysicsDirectBodyState>();
	ClassDB::register_virtual_class<PhysicsDirectSpaceState>();
	ClassDB::register_virtual_class<PhysicsShapeQueryResult>();

	define_physics_engine_setting(Physics2DServerManager::engine_setting_name);
	define_physics_engine_setting(PhysicsServerManager::engine_setting_name);
	Physics2DServerManager::register_server("QuenraPhysics", create_builtin_physics_2d_server);
	Physics2DServerManager::set_default_server("QuenraPhysics");
	PhysicsServerManager::register_server("QuenraPhysics", create_builtin_physics_server);
	PhysicsServerManager::set_default_server("QuenraPhysics");
}

void unregister_server_types() { memdelete(ShaderTypes::get_singleton()); }

void register_server_singletons() {
	Engine::get_singleton()->add_singleton({ "VisualServer", VisualServer::get_singleton() });
	Engine::get_singleton()->add_singleton({ "AudioServer", AudioServer::get_singleton() });
	Engine::get_singleton()->add_singleton({ "PhysicsServer", PhysicsServer::get_singleton() });
	Engine::get_singleton()->add_singleton({ "Physics2DServer", Physics2DServer::get_singleton() });
	Engine::get_singleton()->add_singleton({ "ARVRServer", ARVRServer::get_singleton() });
	Engine::get_singleton()->add_singleton({ "CameraServer", CameraServer::get_singleton() });
}
