/*
 * Mixes 256 looping players through four buses, with and without effects, and sets the time
 * against the length of the sound produced. The engine's types are registered once for both
 * measurements. Each measurement builds its own queue, audio server, visual server and tree, and
 * frees its tree while the servers still exist.
 */
#include "benchmarks/benchmark.h"
#include "core/engine/engine.h"
#include "core/engine/project_settings.h"
#include "core/object/message_queue.h"
#include "core/register_core_types.h"
#include "scene/audio/audio_stream_player.h"
#include "scene/register_scene_types.h"
#include "scene/tree/scene_tree.h"
#include "servers/audio/audio_effect.h"
#include "servers/audio/streams/audio_stream_sample.h"
#include "servers/register_server_types.h"
#include "servers/visual/rasterizer/rasterizer_headless.h"
#include "servers/visual/visual_server_raster.h"
#include "tests/headless_os.h"
#include "tests/test_audio.h"

// Two seconds of noise, played for ever.
static Ref<AudioStreamSample> _make_noise(int p_mix_rate, bool p_stereo) {
	PoolVector<uint8_t> data;
	// Two seconds of 16-bit samples: 2 * 2 bytes for one channel, twice that for two. At 44,100 in
	// stereo that is 352,800 bytes.
	data.resize(p_mix_rate * (p_stereo ? 8 : 4));
	uint32_t state = 1;
	for (uint8_t &byte : data.write()) {
		state = state * 1664525 + 1013904223;
		// The state wraps at 32 bits, and the top byte is used because the low bits of such a
		// generator repeat soon. The fixed start gives the same noise in every run.
		byte = uint8_t(state >> 24);
	}
	const Ref<AudioStreamSample> stream(memnew(AudioStreamSample));
	stream->set_format(AudioStreamSample::FORMAT_16_BITS);
	stream->set_mix_rate(p_mix_rate);
	stream->set_stereo(p_stereo);
	stream->set_loop_mode(AudioStreamSample::LOOP_FORWARD);
	// Counted in frames, not bytes, so it is the same for mono and stereo.
	stream->set_loop_end(p_mix_rate * 2);
	stream->set_data(data);
	return stream;
}

static void _measure_players(const char *p_name, const std::vector<const char *> &p_effects) {
	constexpr int PLAYERS = 256, BUSES = 4, BLOCK = 1024, BLOCKS = 100;
	MessageQueue message_queue;
	TestAudio audio;
	// Bus 0 is the master; effects and players go on 1 to 4.
	audio.server->set_bus_count(1 + BUSES);
	for (const char *effect : p_effects) {
		for (int i = 1; i <= BUSES; ++i) {
			// Made anew for each bus, so no two buses share an effect.
			audio.server->add_bus_effect(i, Ref<AudioEffect>(Object::cast_to<AudioEffect>(ClassDB::instance(effect))));
		}
	}
	RasterizerHeadless::make_current();
	VisualServerRaster visual_server;
	SceneTree *tree = memnew(SceneTree);
	tree->init();
	const Ref<AudioStreamSample> streams[] = { _make_noise(44100, true), _make_noise(22050, false) };
	for (int i = 0; i < PLAYERS; ++i) {
		AudioStreamPlayer *player = memnew(AudioStreamPlayer);
		player->set_stream(streams[i % 2]);
		// A factor of about 0.0032, so even 256 players at full swing add up to no more than 0.81.
		player->set_volume_db(-50);
		// From 0.8 to 1.2 in steps of 0.1. Halving `i` first gives each pitch to both streams: 0
		// and 1 get 0.8, 8 and 9 get 1.2.
		player->set_pitch_scale(0.8f + 0.1f * (i / 2 % 5));
		player->set_bus(audio.server->get_bus_name(1 + i % BUSES));
		tree->get_root()->add_child(player);
		player->play();
	}
	// A first block outside the timing, so the start of the players is not counted.
	audio.mix(BLOCK);

	double best = 1e9;
	for (int round = 0; round < 5; ++round) {
		const auto start = std::chrono::steady_clock::now();
		for (int i = 0; i < BLOCKS; ++i) {
			keep(audio.mix(BLOCK)[0]);
		}
		best = std::min(best, std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count());
	}
	// 100 blocks of 1,024 frames are about 2.32 seconds at 44,100 frames a second.
	print_ratio(p_name, best, BLOCKS * BLOCK / 44100.0, 0);
	tree->finish();
	memdelete(tree);
}

BENCHMARK(sound) {
	register_core_types();
	HeadlessOS *os = memnew(HeadlessOS);
	Engine *engine = memnew(Engine);
	memnew(ProjectSettings);
	register_server_types();
	register_scene_types();
	_measure_players("256 players on 4 buses, to real time", {});
	_measure_players("the same with a reverb and a filter each", { "AudioEffectReverb", "AudioEffectLowPassFilter" });
	unregister_scene_types();
	unregister_server_types();
	memdelete(ProjectSettings::get_singleton());
	memdelete(engine);
	unregister_core_types();
	memdelete(os);
}
