// One stream that a node plays, and what the main thread and the mixer tell each other about it.
//
// The main thread asks. The mixer does what it was asked for with its next block, and alone starts, stops and reads the playback.
//
//	voice.play(2);                                         // the main thread
//	...
//	if (!voice.is_active()) {                              // stopped, or run off its end
//
//	voice.mix(1, [&](const StreamVoice::Block &p_block) {  // the mixing thread, once for each block of the server
//		...                                                // add the frames to buses, as loud as the node is
//	});
//
// All that is asked for is one word, the request, so that the mixer always sees the whole of it and the last call counts. The mixer
// takes a request back only when it is carried out: whoever looks finds a sound asked for, or playing, but never neither.
#pragma once

#include "servers/audio/audio_server.h"
#include "servers/audio/streams/audio_stream.h"

#include <atomic>

class StreamVoice {
public:
	// How a sound ends that is cut off by a stop, a jump or another stream. A pause always fades.
	enum CutMode : uint8_t {
		CUT_AT_ONCE,
		CUT_FADES_OUT,
	};

	struct Block {
		const AudioFrame *frames = nullptr;
		int count = 0;
		// These are the first frames from a new position.
		bool is_start = false;
		// Nothing was heard before, so there is no loudness to go on from.
		bool is_fresh = false;
		// From silence, after a pause.
		bool fades_in = false;
		// To silence.
		bool fades_out = false;
	};

private:
	static constexpr int FADE_FRAMES = 128;
	static constexpr int REPLACED_FADE_FRAMES = 512;

	enum Order : uint32_t {
		BE_SILENT,
		PLAY,
		// The same, after silence or a stop.
		PLAY_ANEW,
		// Fade out, then be silent.
		STOP,
	};
	struct alignas(8) Request {
		Order order = BE_SILENT;
		// Where to start first, in seconds; negative for nowhere. Waits for `play` while nothing plays.
		float start_position = -1;
	};
	static_assert(std::atomic<Request>::is_always_lock_free);
	std::atomic<Request> request;
	std::atomic<float> pitch_scale = 1;
	std::atomic<bool> paused = false;

	// These belong to the mixer, and to whoever holds the server's lock.
	enum Heard : uint8_t {
		HEARD_NOTHING,
		HEARD_SOUND,
		// It has faded out for a pause.
		HEARD_PAUSE,
	};
	Heard heard = HEARD_NOTHING;
	const CutMode cut_mode;
	Ref<AudioStreamPlayback> playback;
	Ref<AudioStream> stream;
	Vector<AudioFrame> mix_frames;
	// The end of a stream that was replaced while it played; empty where such ends are cut.
	Vector<AudioFrame> replaced_frames;
	bool has_replaced_frames = false;

	template <typename Change>
	void _change_request(const Change &p_change);
	// For the mixer. What the main thread has asked for meanwhile stays, to be done with the next block.
	void _take_back(Request p_done, const Request &p_rest) { request.compare_exchange_strong(p_done, p_rest); }

	template <typename Add>
	void _fade_out(float p_rate, const Add &p_add) {
		const int count = MIN(mix_frames.size(), FADE_FRAMES);
		AudioFrame *frames = mix_frames.ptrw();
		playback->mix(frames, p_rate, count);
		p_add(Block{ .frames = frames, .count = count, .fades_out = true });
	}

public:
	explicit StreamVoice(CutMode p_cut_mode);

	// Nothing starts. A stream that can't be played is none.
	void set_stream(const Ref<AudioStream> &p_stream);
	const Ref<AudioStream> &get_stream() const { return stream; }
	const Ref<AudioStreamPlayback> &get_playback() const { return playback; }
	void set_pitch_scale(float p_pitch_scale) { pitch_scale = p_pitch_scale; }
	float get_pitch_scale() const { return pitch_scale; }
	void set_paused(bool p_paused) { paused = p_paused; }
	bool is_paused() const { return paused; }

	// Only with a playback. Positions are in seconds; negative ones are none.
	void play(float p_position);
	void seek(float p_position);
	void stop();
	// Until it has ended or its stop was carried out.
	bool is_active() const { return request.load().order != BE_SILENT; }
	float get_playback_position() const;

	// For the mixing thread: whether this block has nothing to do.
	bool is_idle() const {
		if (has_replaced_frames) {
			return false;
		}
		return is_active() ? paused && heard != HEARD_SOUND : heard == HEARD_NOTHING;
	}
	// Calls the function with up to three blocks, the last of them a whole one, which are heard at the same time.
	template <typename Add>
	void mix(float p_pitch, const Add &p_add);
};

template <typename Add>
void StreamVoice::mix(float p_pitch, const Add &p_add) {
	if (std::exchange(has_replaced_frames, false)) {
		p_add(Block{ .frames = replaced_frames.ptr(), .count = replaced_frames.size(), .fades_out = true });
	}
	const Request asked = request;
	if (asked.order == BE_SILENT) {
		heard = HEARD_NOTHING;
		return;
	}
	const float rate = pitch_scale * p_pitch;
	if (paused) {
		// What else was asked for waits.
		if (heard == HEARD_SOUND) {
			_fade_out(rate, p_add);
			heard = HEARD_PAUSE;
		}
		return;
	}
	const bool starts = asked.order != STOP && asked.start_position >= 0;
	if (heard == HEARD_SOUND && cut_mode == CUT_FADES_OUT && (starts || asked.order == STOP)) {
		_fade_out(rate, p_add);
	}
	if (asked.order == STOP) {
		playback->stop();
		heard = HEARD_NOTHING;
		_take_back(asked, { BE_SILENT, asked.start_position });
		return;
	}

	if (starts) {
		playback->start(asked.start_position);
	}
	_take_back(asked, { PLAY });
	AudioFrame *frames = mix_frames.ptrw();
	playback->mix(frames, rate, mix_frames.size());
	p_add(Block{
			.frames = frames,
			.count = mix_frames.size(),
			.is_start = starts,
			.is_fresh = heard == HEARD_NOTHING || asked.order == PLAY_ANEW,
			.fades_in = heard == HEARD_PAUSE && asked.order != PLAY_ANEW,
	});
	heard = HEARD_SOUND;
	if (!playback->is_playing()) {
		heard = HEARD_NOTHING;
		_take_back({ PLAY }, {});
	}
}
