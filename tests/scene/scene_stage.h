// A scene tree with sound and 2D physics, for tests of nodes. Time only passes when the test says so: `step` runs a physics step and
// a frame, `mix` what the mixer does for one block.
#pragma once

#include "core/object/message_queue.h"
#include "scene/tree/scene_tree.h"
#include "servers/audio/streams/audio_stream_sample.h"
#include "servers/physics_2d/physics_2d_server_sw.h"
#include "servers/visual/rasterizer/rasterizer_headless.h"
#include "servers/visual/visual_server_raster.h"
#include "tests/scene/fonts/fresh_letters.h"
#include "tests/scene/scene_types.h"
#include "tests/scene/signal_counter.h"
#include "tests/test_audio.h"

struct SceneStage {
	static constexpr int BLOCK = 1024;

	MessageQueue message_queue{ 1 << 20 };
	// Unless the test has one of its own.
	std::unique_ptr<VisualServer> visual_server;
	TestAudio audio;
	Physics2DServer *physics = memnew(Physics2DServerSW);
	SceneTree *tree = nullptr;

	explicit SceneStage(AudioServer::SpeakerMode p_speaker_mode = AudioServer::SPEAKER_MODE_STEREO) : audio(p_speaker_mode) {
		if (!VisualServer::get_singleton()) {
			RasterizerHeadless::make_current();
			visual_server = std::make_unique<VisualServerRaster>();
		}
		physics->init();
		tree = memnew(SceneTree);
		tree->init();
	}
	~SceneStage() {
		tree->finish();
		memdelete(tree);
		forget_letters();
		physics->finish();
		memdelete(physics);
	}

	template <typename T>
	T *add(Node *p_parent = nullptr) {
		T *node = memnew(T);
		(p_parent ? p_parent : tree->get_root())->add_child(node);
		return node;
	}
	void step() {
		tree->iteration(1 / 60.0f);
		tree->idle(1 / 60.0f);
	}
	// What comes out left and right, full scale being 1.
	std::vector<AudioFrame> mix() {
		const std::vector<int32_t> samples = audio.mix(BLOCK);
		const size_t stride = samples.size() / BLOCK;
		std::vector<AudioFrame> frames;
		for (size_t i = 0; i < samples.size(); i += stride) {
			frames.emplace_back(samples[i] * 0x1p-31f, samples[i + 1] * 0x1p-31f);
		}
		return frames;
	}

	// One level all the time.
	static Ref<AudioStreamSample> make_tone(float p_level, int p_frames) {
		const int sample = int(p_level * 32767);
		PoolVector<uint8_t> data;
		data.resize(p_frames * 2);
		PoolVector<uint8_t>::Write bytes = data.write();
		for (int i = 0; i < p_frames; ++i) {
			bytes[i * 2] = uint8_t(sample);
			bytes[i * 2 + 1] = uint8_t(sample >> 8);
		}
		bytes.release();
		const Ref<AudioStreamSample> stream(memnew(AudioStreamSample));
		stream->set_format(AudioStreamSample::FORMAT_16_BITS);
		stream->set_data(data);
		return stream;
	}
};
