/*
 * Plays another stream through an inner playback of it, whose rate is scaled by a factor drawn at
 * each start. The stream lists its living playbacks, so that setting another stream can give each
 * a fresh inner one. start() takes that over from `playback` into `playing`, which mix(), seek()
 * and stop() work on. The server's lock guards the list and the swap.
 */
#include "servers/audio/streams/audio_stream_random_pitch.h"

#include "core/math/math_funcs.h"
#include "core/object/class_db.h"
#include "servers/audio/audio_server.h"

#include <mutex>

void AudioStreamRandomPitch::set_audio_stream(const Ref<AudioStream> &p_audio_stream) {
	// Follows random pitch streams that play each other. If A plays B, giving A to B finds B
	// behind A and is refused; such a ring would make instance_playback() call itself without end.
	for (Ref<AudioStreamRandomPitch> inner = p_audio_stream; inner.is_valid(); inner = inner->audio_stream) {
		FAIL_IF(inner == this, "A stream can't play itself.");
	}
	audio_stream = p_audio_stream;
	if (audio_stream.is_null()) {
		return;
	}
	// Made before the mixer has to wait, and what they replace is freed after that.
	Vector<Ref<AudioStreamPlayback>> fresh;
	// One for each living playback, as the loop under the lock walks both in step.
	for (int i = 0; i < playbacks.size(); ++i) {
		fresh.push_back(audio_stream->instance_playback());
	}
	Vector<Ref<AudioStreamPlayback>> retired;
	retired.resize(playbacks.size());
	// Declared last, so it is released before `retired` and `fresh` let go of the old playbacks.
	const std::lock_guard guard(*AudioServer::get_singleton());
	Ref<AudioStreamPlayback> *next = fresh.ptrw();
	Ref<AudioStreamPlayback> *next_retired = retired.ptrw();
	for (AudioStreamPlaybackRandomPitch *playback : playbacks) {
		SWAP(playback->playback, *next++);
		SWAP(playback->retired, *next_retired++);
	}
}

Ref<AudioStreamPlayback> AudioStreamRandomPitch::instance_playback() {
	const Ref<AudioStreamPlaybackRandomPitch> playback(memnew(AudioStreamPlaybackRandomPitch));
	playback->random_pitch_stream = Ref<AudioStreamRandomPitch>(this);
	playback->random.seed(Math::rand());
	if (audio_stream.is_valid()) {
		playback->playback = audio_stream->instance_playback();
	}
	const std::lock_guard guard(*AudioServer::get_singleton());
	// A bare pointer, so the list keeps no playback alive; the destructor takes it out again.
	playbacks.insert(playback.ptr());
	return playback;
}

String AudioStreamRandomPitch::get_stream_name() const {
	return audio_stream.is_valid() ? "Random: " + audio_stream->get_name() : "RandomPitch";
}

void AudioStreamRandomPitch::_bind_methods() {
	ClassDB::bind_method({ "set_audio_stream", "stream" }, &AudioStreamRandomPitch::set_audio_stream);
	ClassDB::bind_method({ "get_audio_stream" }, &AudioStreamRandomPitch::get_audio_stream);
	ClassDB::bind_method({ "set_random_pitch", "scale" }, &AudioStreamRandomPitch::set_random_pitch);
	ClassDB::bind_method({ "get_random_pitch" }, &AudioStreamRandomPitch::get_random_pitch);

	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "audio_stream", PROPERTY_HINT_RESOURCE_TYPE, "AudioStream"), "set_audio_stream",
			"get_audio_stream");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "random_pitch", PROPERTY_HINT_RANGE, "1,16,0.01"), "set_random_pitch", "get_random_pitch");
}

AudioStreamPlaybackRandomPitch::~AudioStreamPlaybackRandomPitch() {
	// The project's settings, for one, may hold it for longer than there is a mixer.
	AudioServer *server = AudioServer::get_singleton();
	// Without a server this lock is empty and holds nothing.
	const auto guard = server ? std::unique_lock(*server) : std::unique_lock<AudioServer>();
	random_pitch_stream->playbacks.erase(this);
}

void AudioStreamPlaybackRandomPitch::start(float p_from_pos) {
	// Setting the stream that is taken over here has emptied `retired`, so the assignment frees
	// nothing.
	if (playing != playback) {
		retired = playing;
		playing = playback;
	}
	const float highest = random_pitch_stream->random_pitch;
	const float lowest = float(1.0 / highest);
	// With a highest factor of 2 the range is 0.5 to 2, and a draw from the middle gives 1.25.
	// With 1 the pitch stays as it is.
	pitch_scale = random.rand() * 0x1p-32f * (highest - lowest) + lowest;
	if (playing.is_valid()) {
		playing->start(p_from_pos);
		position = playing->get_playback_position();
	}
}

void AudioStreamPlaybackRandomPitch::stop() {
	if (playing.is_valid()) {
		playing->stop();
	}
}

// The reported position follows with the next mix().
void AudioStreamPlaybackRandomPitch::seek(float p_time) {
	if (playing.is_valid()) {
		playing->seek(p_time);
	}
}

void AudioStreamPlaybackRandomPitch::mix(AudioFrame *p_buffer, float p_rate_scale, int p_frames) {
	if (playing.is_valid()) {
		playing->mix(p_buffer, p_rate_scale * pitch_scale, p_frames);
		position = playing->get_playback_position();
	} else {
		std::fill_n(p_buffer, p_frames, AudioFrame());
	}
}
