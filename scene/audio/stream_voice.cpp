/*
 * Keeps the main thread's side of a voice: `play`, `seek` and `stop` only edit one atomic request,
 * without taking the server's lock. `set_stream` does take it, because it replaces the playback
 * itself.
 */
#include "scene/audio/stream_voice.h"

#include <mutex>

StreamVoice::StreamVoice(CutMode p_cut_mode) : cut_mode(p_cut_mode) {
	if (cut_mode == CUT_FADES_OUT) {
		replaced_frames.resize(REPLACED_FADE_FRAMES);
	}
}

template <typename Change>
void StreamVoice::_change_request(const Change &p_change) {
	Request old = request;
	Request changed;
	do {
		changed = old;
		p_change(changed);
	} while (!request.compare_exchange_weak(old, changed));
}

void StreamVoice::set_stream(const Ref<AudioStream> &p_stream) {
	AudioServer *server = AudioServer::get_singleton();
	Ref<AudioStreamPlayback> new_playback = p_stream.is_valid() ? p_stream->instance_playback() : Ref<AudioStreamPlayback>();
	Ref<AudioStream> new_stream = new_playback.is_valid() ? p_stream : Ref<AudioStream>();

	// What is replaced is freed behind this, when the mixer goes on already.
	const std::lock_guard guard(*server);
	// The old playback is about to go, so its next frames are kept for the fade.
	if (heard == HEARD_SOUND && cut_mode == CUT_FADES_OUT) {
		playback->mix(replaced_frames.ptrw(), pitch_scale, replaced_frames.size());
		has_replaced_frames = true;
	}
	heard = HEARD_NOTHING;
	request = Request();
	mix_frames.resize(server->thread_get_mix_buffer_size());
	SWAP(playback, new_playback);
	SWAP(stream, new_stream);
}

void StreamVoice::play(float p_position) {
	if (playback.is_valid()) {
		_change_request([&](Request &r_request) {
			// A voice that plays already only gets a new position; after STOP or BE_SILENT it
			// starts anew.
			r_request.order = r_request.order == PLAY ? PLAY : PLAY_ANEW;
			r_request.start_position = p_position;
		});
	}
}

void StreamVoice::seek(float p_position) {
	if (playback.is_valid()) {
		_change_request([&](Request &r_request) { r_request.start_position = p_position; });
	}
}

void StreamVoice::stop() {
	_change_request([&](Request &r_request) {
		// What is silent has nothing to fade out.
		if (r_request.order != BE_SILENT) {
			r_request.order = cut_mode == CUT_FADES_OUT ? STOP : BE_SILENT;
		}
	});
}

float StreamVoice::get_playback_position() const {
	if (playback.is_null()) {
		return 0;
	}
	const float asked = request.load().start_position;
	// After `seek(12.5)` this tells 12.5 even before the playback has moved.
	return asked >= 0 ? asked : playback->get_playback_position();
}
