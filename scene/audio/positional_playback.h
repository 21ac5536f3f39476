// The playback of a node that sounds from a place: what its main thread and the mixing thread hand each other.
//
// The node tells with each physics step what every listener hears, as a table of its own `Output`s. The mixer always finds a whole
// table, and alone starts and reads the stream.
//
//	if (playback.wants_outputs()) {                     // the physics step
//		write(playback.get_written_table());
//		playback.publish_outputs();
//	}
//	const bool has_ended = !playback.advance();
//
//	PositionalPlayback<Output>::Block block;            // on the mixing thread
//	if (playback.begin_block(block)) {
//		playback.fill_block(block, 1);
//		...                                             // add block.frames to the buses for each output of the table
//		playback.end_block();
//	}
#pragma once

#include "scene/audio/audio_player_members.h"

#include <atomic>
#include <mutex>

template <typename Output>
class PositionalPlayback {
public:
	struct OutputTable {
		static constexpr int MAX_OUTPUTS = 8;

		Output outputs[MAX_OUTPUTS];
		int count = 0;
	};
	struct Block {
		const OutputTable *table = nullptr;
		const AudioFrame *frames = nullptr;
		int count = 0;
		bool is_fading_in = false;
		bool is_fading_out = false;
		// From a new position.
		bool is_starting = false;
		// Nothing has sounded before.
		bool forgets_ramps = false;
	};

private:
	// What the mixer has to do. One word, so that both sides always see the whole of it.
	struct alignas(8) Request {
		uint32_t active = false;
		// Where to start, in seconds; negative for nowhere.
		float start_position = -1;
	};
	static_assert(std::atomic<Request>::is_always_lock_free);

	// One table is written, one waits, one is read; whoever is done with its own swaps it for the one that waits.
	static constexpr uint32_t IS_FRESH = 4;
	OutputTable tables[3];
	uint32_t written_table = 0;
	std::atomic<uint32_t> waiting_table = 1;
	uint32_t read_table = 2;
	// What waits is from before `play`.
	bool outputs_outdated = true;

	// These change under the server's lock only.
	Ref<AudioStreamPlayback> stream_playback;
	Ref<AudioStream> stream;
	Vector<AudioFrame> mix_frames;

	std::atomic<bool> forget_ramps = false;
	std::atomic<Request> request;
	// A `play` that the next physics step hands over; negative for none.
	float pending_play = -1;
	std::atomic<float> pitch_scale = 1;
	std::atomic<bool> paused = false;
	std::atomic<bool> pause_fade_in = false;
	std::atomic<bool> pause_fade_out = false;

	template <typename Change>
	void _change_request(Change p_change) {
		Request old = request;
		Request changed;
		do {
			changed = old;
			p_change(changed);
		} while (!request.compare_exchange_weak(old, changed));
	}

public:
	// What sounds is cut off; nothing starts.
	void set_stream(const Ref<AudioStream> &p_stream) {
		AudioServer *server = AudioServer::get_singleton();
		Ref<AudioStreamPlayback> new_playback;
		if (p_stream.is_valid()) {
			new_playback = p_stream->instance_playback();
		}
		// What is replaced is freed when the mixer goes on already.
		Ref<AudioStreamPlayback> old_playback = new_playback;
		Ref<AudioStream> old_stream = new_playback.is_valid() ? p_stream : Ref<AudioStream>();

		const std::lock_guard guard(*server);
		mix_frames.resize(server->thread_get_mix_buffer_size());
		if (stream_playback.is_valid()) {
			request = Request();
		}
		SWAP(stream_playback, old_playback);
		SWAP(stream, old_stream);
	}
	const Ref<AudioStream> &get_stream() const { return stream; }
	const Ref<AudioStreamPlayback> &get_stream_playback() const { return stream_playback; }
	void set_pitch_scale(float p_pitch_scale) { pitch_scale = p_pitch_scale; }
	float get_pitch_scale() const { return pitch_scale; }

	// Returns whether there is something to play; then the node needs its physics steps.
	bool play(float p_from_position) {
		if (!is_playing()) {
			forget_ramps = true;
		}
		if (stream_playback.is_null()) {
			return false;
		}
		pending_play = p_from_position;
		outputs_outdated = true;
		return true;
	}
	void seek(float p_to_position) {
		if (stream_playback.is_valid()) {
			_change_request([&](Request &r_request) { r_request.start_position = p_to_position >= 0 ? p_to_position : -1; });
		}
	}
	// Returns whether there was something to stop.
	bool stop() {
		if (stream_playback.is_null()) {
			return false;
		}
		_change_request([](Request &r_request) { r_request.active = false; });
		pending_play = -1;
		return true;
	}
	bool is_active() const { return request.load().active; }
	bool is_playing() const { return stream_playback.is_valid() && (is_active() || pending_play >= 0); }
	float get_playback_position() const {
		if (stream_playback.is_null()) {
			return 0;
		}
		const float start_position = request.load().start_position;
		return start_position >= 0 ? start_position : stream_playback->get_playback_position();
	}
	void set_paused(bool p_pause) {
		if (p_pause != paused) {
			// Before the mixer sees the pause.
			pause_fade_out = p_pause;
			pause_fade_in = !p_pause;
			paused = p_pause;
		}
	}
	bool is_paused() const { return paused; }

	// Whether the mixer has taken the last table.
	bool wants_outputs() const { return outputs_outdated || !(waiting_table & IS_FRESH); }
	OutputTable &get_written_table() { return tables[written_table]; }
	void publish_outputs() {
		written_table = waiting_table.exchange(written_table | IS_FRESH) & ~IS_FRESH;
		outputs_outdated = false;
	}
	// Hands over what `play` asked for. Returns whether the sound goes on.
	bool advance() {
		if (pending_play >= 0) {
			request = { true, pending_play };
			pending_play = -1;
		}
		return is_active();
	}

	// The mixing thread's. Returns whether anything sounds.
	bool begin_block(Block &r_block) {
		Request taken = request;
		if (stream_playback.is_null() || !taken.active || (paused && !pause_fade_out)) {
			return false;
		}
		r_block.is_fading_out = pause_fade_out.exchange(false);
		r_block.is_fading_in = pause_fade_in.exchange(false);
		r_block.is_starting = taken.start_position >= 0;
		r_block.forgets_ramps = forget_ramps.exchange(false);
		if (r_block.is_starting) {
			stream_playback->start(taken.start_position);
			// What the main thread has asked for meanwhile is done with the next block.
			request.compare_exchange_strong(taken, Request{ true, -1 });
		}
		r_block.count = r_block.is_fading_out ? MIN(mix_frames.size(), AUDIO_PLAYER_FADE_FRAMES) : mix_frames.size();
		if (waiting_table & IS_FRESH) {
			read_table = waiting_table.exchange(read_table) & ~IS_FRESH;
		}
		r_block.table = &tables[read_table];
		return true;
	}
	void fill_block(Block &r_block, float p_pitch) {
		AudioFrame *frames = mix_frames.ptrw();
		stream_playback->mix(frames, pitch_scale * p_pitch, r_block.count);
		r_block.frames = frames;
	}
	void end_block() {
		if (!stream_playback->is_playing()) {
			Request ended{ true, -1 };
			request.compare_exchange_strong(ended, Request());
		}
	}
};
