/*
 * Plays a film by feeding elapsed time to its playback on the main thread and mixing the resulting
 * sound on the audio server's. `_process` calls the playback's `update`, which hands samples to
 * `_audio_mix_callback`; that fills the resampler's ring, and `_mix_audios`, registered while the
 * node is in the tree, drains it. What both threads touch is swapped, flushed or skipped under the
 * audio server's lock. A stream has to be set before `play` has an effect, and starting, stopping
 * or seeking empties the ring.
 */
#include "scene/video/video_player.h"

#include "core/engine/os.h"
#include "core/object/object_guard.h"
#include "scene/audio/bus_output.h"
#include "scene/tree/scene_string_names.h"
#include "servers/audio/audio_server.h"

#include <mutex>

VideoPlayer::~VideoPlayer() {
	// Somebody else may still hold the playback.
	if (playback.is_valid()) {
		// The callback carries a bare pointer to this player, which would dangle in a playback
		// that lives on.
		playback->set_mix_callback(nullptr, nullptr);
	}
}

void VideoPlayer::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_ENTER_TREE:
			if (!is_inside_tree()) {
				break;
			}
			AudioServer::get_singleton()->add_callback(_mix_audios, this);
			if (stream.is_valid() && autoplay) {
				play();
			}
			break;
		case NOTIFICATION_EXIT_TREE:
			AudioServer::get_singleton()->remove_callback(_mix_audios, this);
			// Forgets the clock, so that the time spent outside the tree isn't played through in
			// one step on return.
			last_process_time = 0;
			break;
		case NOTIFICATION_PAUSED:
			// A node that goes on processing during the pause keeps its clock, and its film runs
			// on.
			if (!can_process()) {
				last_process_time = 0;
			}
			break;
		case NOTIFICATION_INTERNAL_PROCESS: _process(); break;
		case NOTIFICATION_DRAW: _draw(); break;
	}
}

void VideoPlayer::_process() {
	// The mixer goes by this index, not by the name. Looking it up again here lets it follow when
	// buses are moved or renamed.
	bus_index = AudioServer::get_singleton()->find_bus_index(bus);
	if (paused || !is_playing()) {
		return;
	}
	const double now = double(OS::get_singleton()->get_ticks_usec()) / 1000000;
	// The first step after a reset only notes the time: delta is 0 and nothing moves. If the next
	// one comes 16 ms later, the film advances by 0.016 s.
	const double delta = last_process_time == 0 ? 0 : now - last_process_time;
	last_process_time = now;
	if (delta == 0) {
		return;
	}
	// Who listens to the texture may free this player or give it another film.
	const Ref<VideoStreamPlayback> driven = playback;
	const ObjectGuard guard(this);
	driven->update(float(delta));
	// `driven` keeps the playback alive through its own update, even if a listener replaced it. In
	// that case neither its delay nor its end concerns the new film.
	if (!guard || playback != driven) {
		return;
	}
	_leave_out_late_sound(delta);
	// `_process` returns early for a playback that has stopped, so the end isn't reported again in
	// the next frame. The signal comes last, because its listeners may free the player as well.
	if (!driven->is_playing()) {
		emit_signal(SceneStringNames::get_singleton()->finished);
	}
}

void VideoPlayer::_draw() {
	if (texture.is_valid() && texture->get_width() != 0) {
		draw_texture_rect(texture, Rect2(Point2(), expand ? get_size() : texture->get_size()), false);
	}
}

Size2 VideoPlayer::get_minimum_size() const { return !expand && texture.is_valid() ? texture->get_size() : Size2(); }

void VideoPlayer::set_stream(const Ref<VideoStream> &p_stream) {
	stop();
	AudioServer *server = AudioServer::get_singleton();
	// Opening and closing files takes time, during which the mixer goes on.
	Ref<VideoStream> old_stream = p_stream;
	// Until the swap below, these two hold the new stream and playback, despite their names;
	// afterwards the old ones.
	Ref<VideoStreamPlayback> old_playback;
	if (p_stream.is_valid()) {
		// Before the playback is made, because a stream applies the track to later playbacks only.
		p_stream->set_audio_track(audio_track);
		old_playback = p_stream->instance_playback();
	}
	{
		// The lock covers just the swap, so the mixer sees either the old film or the new one with
		// an empty resampler. The old references are dropped when the locals go, after the lock is
		// released.
		const std::lock_guard lock(*server);
		mix_buffer.resize(server->thread_get_mix_buffer_size());
		SWAP(stream, old_stream);
		SWAP(playback, old_playback);
		resampler.clear();
	}
	if (old_playback.is_valid()) {
		// Someone else may hold the old playback and update it; its sound would then end up in the
		// new film's ring.
		old_playback->set_mix_callback(nullptr, nullptr);
	}

	texture = Ref<ImageTexture>();
	if (playback.is_valid()) {
		// A looping film would not come to the end that `finished` reports.
		playback->set_loop(false);
		playback->set_paused(paused);
		texture = Ref<ImageTexture>(cast_to<ImageTexture>(playback->get_texture().ptr()));
		const int channels = playback->get_channels();
		bool has_sound = false;
		if (channels > 0) {
			const std::lock_guard lock(*server);
			// With less the mixer would always be short of sound.
			const int fewest_frames = 4 * mix_buffer.size(), rate = int(server->get_mix_rate());
			has_sound = resampler.setup(channels, playback->get_mix_rate(), rate, buffering_msec, fewest_frames) == OK;
		}
		if (has_sound) {
			// Set only once the resampler is set up, since the callback writes straight into its
			// buffer. A film without usable sound still shows its pictures.
			playback->set_mix_callback(_audio_mix_callback, this);
		}
	}
	update();
	if (!expand) {
		minimum_size_changed();
	}
}

String VideoPlayer::get_stream_name() const { return stream.is_valid() ? stream->get_name() : String("<No Stream>"); }

Ref<Texture> VideoPlayer::get_video_texture() const { return playback.is_valid() ? playback->get_texture() : Ref<Texture>(); }

void VideoPlayer::play() {
	FAIL_IF(!is_inside_tree());
	if (playback.is_valid()) {
		// Stopping rewinds, so a film that is already running starts over.
		playback->stop();
		// The end of the last showing.
		_empty_ring();
		playback->play();
		set_process_internal(true);
		last_process_time = 0;
	}
}

void VideoPlayer::stop() {
	if (is_inside_tree() && playback.is_valid()) {
		playback->stop();
		_empty_ring();
		set_process_internal(false);
		last_process_time = 0;
	}
}

// After the game or the speakers stood still, more sound waits than should. It would stay late for the rest of the film.
void VideoPlayer::_leave_out_late_sound(double p_frame_time) {
	// Some of it bridges the next short standstill. In seconds.
	constexpr double LONGEST_DELAY = 0.2, GOOD_DELAY = 0.1;
	// The sound of a whole frame comes at once. Where long frames keep coming, it has to wait for them; one that is longer still is no
	// measure.
	constexpr double LONGEST_FRAME = 0.25;
	// A long frame counts at once and fades by 2% a frame: after one of 0.25 s the value is still
	// about half of that 35 frames later.
	long_frame_time = MAX(MIN(p_frame_time, LONGEST_FRAME), long_frame_time * 0.98);
	const double rate = playback->get_mix_rate();
	// With 24000 frames waiting at 48000 Hz, a lead of 0.1 s and long frames of 0.05 s, the delay
	// is 0.5 - 0.1 - 0.05 = 0.35 s. That is over the limit, so (0.35 - 0.1) * 48000 = 12000 frames
	// are skipped. An infinite lead makes the delay minus infinity, and nothing is skipped.
	const double delay = resampler.get_reader_space() / rate - playback->get_sound_lead() - long_frame_time;
	if (delay > LONGEST_DELAY) {
		const std::lock_guard lock(*AudioServer::get_singleton());
		// The bound keeps the conversion to int in range.
		resampler.skip(int(MIN((delay - GOOD_DELAY) * rate, double(INT32_MAX))));
	}
}

void VideoPlayer::_empty_ring() {
	const std::lock_guard lock(*AudioServer::get_singleton());
	resampler.flush();
}

// Without a playback the flag is still kept, and `set_stream` passes it to the next one. Resetting
// the clock keeps the pause itself out of the next delta.
void VideoPlayer::set_paused(bool p_paused) {
	paused = p_paused;
	if (playback.is_valid()) {
		playback->set_paused(p_paused);
		set_process_internal(!p_paused);
	}
	last_process_time = 0;
}

void VideoPlayer::set_stream_position(float p_position) {
	if (playback.is_valid()) {
		playback->seek(p_position);
		// Else the sound from before would go on for a while, and what follows would come later by as much.
		_empty_ring();
	}
}

float VideoPlayer::get_stream_position() const { return playback.is_valid() ? playback->get_playback_position() : 0; }

int64_t VideoPlayer::hvk_get_video_total_time() const { return playback.is_valid() ? playback->get_video_total_time() : 0; }

// 0 dB gives 1 and -20 dB gives 0.1. Below -79 it is full silence, which `get_volume_db` reports
// as -80, since the logarithm of 0 would be minus infinity.
void VideoPlayer::set_volume_db(float p_db) { volume = p_db < -79 ? 0 : float(exp(p_db * 0.11512925464970228)); }

float VideoPlayer::get_volume_db() const { return volume == 0 ? -80 : float(logf(volume) * 8.685889638065037); }

void VideoPlayer::set_bus(const StringName &p_bus) {
	const std::lock_guard lock(*AudioServer::get_singleton());
	bus = p_bus;
}

StringName VideoPlayer::get_bus() const { return get_heard_bus(bus); }

void VideoPlayer::set_expand(bool p_enable) {
	expand = p_enable;
	update();
	minimum_size_changed();
}

int VideoPlayer::_audio_mix_callback(void *p_udata, const float *p_data, int p_frames) {
	FAIL_NULL_V(p_udata, 0);
	FAIL_NULL_V(p_data, 0);
	AudioRBResampler &resampler = static_cast<VideoPlayer *>(p_udata)->resampler;
	// Takes what fits and tells the playback how much that was: of 512 frames with room for 300,
	// 300 are accepted. In stereo that copies 600 floats, as a frame has one sample per channel.
	const int accepted = CLAMP(p_frames, 0, resampler.get_writer_space());
	if (accepted > 0) {
		std::copy_n(p_data, accepted * resampler.get_channel_count(), resampler.get_write_buffer());
		// Only after the copy, so that the frames are filled before they count as written.
		resampler.write(accepted);
	}
	return accepted;
}

void VideoPlayer::_mix_audios(void *p_self) {
	FAIL_NULL(p_self);
	static_cast<VideoPlayer *>(p_self)->_mix_audio();
}

void VideoPlayer::_mix_audio() {
	if (stream.is_null() || playback.is_null() || !playback->is_playing() || playback->is_paused()) {
		return;
	}
	const int frames = mix_buffer.size();
	// While less than a block is ready, up to two calls in a row leave the block out. The third
	// mixes whatever there is, and the count starts again.
	if (resampler.get_num_of_ready_frames() < frames && skipped_blocks < MAX_SKIPPED_BLOCKS) {
		++skipped_blocks;
		return;
	}
	skipped_blocks = 0;
	AudioFrame *mixed = mix_buffer.ptrw();
	if (!resampler.mix(mixed, frames)) {
		return;
	}

	AudioServer *server = AudioServer::get_singleton();
	// Read once, so that a change from the main thread can't split a block. A volume that is
	// infinite or not a number would spoil the whole bus, so it counts as silence.
	const float read_volume = volume;
	const float gain = std::isfinite(read_volume) ? read_volume : 0;
	const int channel_count = server->get_channel_count();
	for (int i = 0; i < channel_count; ++i) {
		AudioFrame *target = server->thread_get_channel_mix_buffer(bus_index, i);
		FAIL_IF(!target);
		// Adds to what others have put on the bus. Start and end gain are equal, so the volume
		// stays level within a block.
		add_ramped_frames(target, mixed, frames, AudioFrame(gain, gain), AudioFrame(gain, gain));
	}
}

void VideoPlayer::validate_property_info(PropertyInfo &r_property) const {
	Control::validate_property_info(r_property);
	list_buses(r_property);
}

void VideoPlayer::_bind_methods() {
	ClassDB::bind_method({ "set_stream", "stream" }, &VideoPlayer::set_stream);
	ClassDB::bind_method({ "get_stream" }, &VideoPlayer::get_stream);
	ClassDB::bind_method({ "play" }, &VideoPlayer::play);
	ClassDB::bind_method({ "stop" }, &VideoPlayer::stop);
	ClassDB::bind_method({ "is_playing" }, &VideoPlayer::is_playing);
	ClassDB::bind_method({ "set_paused", "paused" }, &VideoPlayer::set_paused);
	ClassDB::bind_method({ "is_paused" }, &VideoPlayer::is_paused);
	ClassDB::bind_method({ "set_volume", "volume" }, &VideoPlayer::set_volume);
	ClassDB::bind_method({ "get_volume" }, &VideoPlayer::get_volume);
	ClassDB::bind_method({ "set_volume_db", "db" }, &VideoPlayer::set_volume_db);
	ClassDB::bind_method({ "get_volume_db" }, &VideoPlayer::get_volume_db);
	ClassDB::bind_method({ "set_audio_track", "track" }, &VideoPlayer::set_audio_track);
	ClassDB::bind_method({ "get_audio_track" }, &VideoPlayer::get_audio_track);
	ClassDB::bind_method({ "get_stream_name" }, &VideoPlayer::get_stream_name);
	ClassDB::bind_method({ "set_stream_position", "position" }, &VideoPlayer::set_stream_position);
	ClassDB::bind_method({ "get_stream_position" }, &VideoPlayer::get_stream_position);
	ClassDB::bind_method({ "hvk_get_video_total_time" }, &VideoPlayer::hvk_get_video_total_time);
	ClassDB::bind_method({ "set_autoplay", "enabled" }, &VideoPlayer::set_autoplay);
	ClassDB::bind_method({ "has_autoplay" }, &VideoPlayer::has_autoplay);
	ClassDB::bind_method({ "set_expand", "enable" }, &VideoPlayer::set_expand);
	ClassDB::bind_method({ "has_expand" }, &VideoPlayer::has_expand);
	ClassDB::bind_method({ "set_buffering_msec", "msec" }, &VideoPlayer::set_buffering_msec);
	ClassDB::bind_method({ "get_buffering_msec" }, &VideoPlayer::get_buffering_msec);
	ClassDB::bind_method({ "set_bus", "bus" }, &VideoPlayer::set_bus);
	ClassDB::bind_method({ "get_bus" }, &VideoPlayer::get_bus);
	ClassDB::bind_method({ "get_video_texture" }, &VideoPlayer::get_video_texture);

	BIND_PROPERTY(PropertyInfo(Variant::INT, "audio_track", PROPERTY_HINT_RANGE, "0,128,1"), "set_audio_track", "get_audio_track");
	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "stream", PROPERTY_HINT_RESOURCE_TYPE, "VideoStream"), "set_stream", "get_stream");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "volume_db", PROPERTY_HINT_RANGE, "-80,24,0.01"), "set_volume_db", "get_volume_db");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "volume", PROPERTY_HINT_EXP_RANGE, "0,15,0.01", 0), "set_volume", "get_volume");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "autoplay"), "set_autoplay", "has_autoplay");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "paused"), "set_paused", "is_paused");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "expand"), "set_expand", "has_expand");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "buffering_msec", PROPERTY_HINT_RANGE, "10,1000"), "set_buffering_msec", "get_buffering_msec");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "stream_position", PROPERTY_HINT_RANGE, "0,1280000,0.1", 0), "set_stream_position",
			"get_stream_position");
	bind_bus_property<VideoPlayer>();

	BIND_SIGNAL(MethodInfo("finished"));
}
