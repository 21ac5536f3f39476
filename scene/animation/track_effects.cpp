/*
 * Turns the keys that a step in time has passed into effects on other objects. A TrackStep finds
 * the keys. Those of method tracks become a list of TrackMethodCall for the caller to call or
 * push, while StartedByTracks plays sounds and other players. It notes in starts, by instance ID,
 * what it has set going, so that it can later stop just that. Entries are written or erased before
 * calling out, since such a call may change them or free the owner.
 */
#include "scene/animation/track_effects.h"

#include "core/object/call_up_to_null.h"
#include "core/object/message_queue.h"
#include "core/object/object_guard.h"
#include "scene/animation/animation_player.h"
#include "servers/audio/streams/audio_stream.h"

List<int> TrackStep::list_passed_keys() const {
	List<int> indices;
	animation.track_get_passed_keys(track, from, time, delta, &indices);
	return indices;
}

int TrackStep::find_last_passed_key() const {
	const List<int> indices = list_passed_keys();
	return indices.empty() ? -1 : indices.back()->get();
}

void TrackMethodCall::call(Object *p_target) const {
	const Variant *pointers[] = { &arguments[0], &arguments[1], &arguments[2], &arguments[3], &arguments[4] };
	Variant::CallError error;
	call_up_to_null(p_target, method, pointers, argument_count, error);
}

void TrackMethodCall::push(Object *p_target) const {
	const Variant *pointers[] = { &arguments[0], &arguments[1], &arguments[2], &arguments[3], &arguments[4] };
	// The queue gets the ID, not the pointer, so the target may be gone by the time of the flush.
	// It must exist now, though.
	MessageQueue::get_singleton()->push_call_up_to_null(p_target->get_instance_id(), method, pointers, argument_count);
}

LocalVector<TrackMethodCall> TrackMethodCall::list_passed(const TrackStep &p_step) {
	LocalVector<TrackMethodCall> calls;
	for (int index : p_step.list_passed_keys()) {
		const Vector<Variant> params = p_step.animation.method_track_get_params(p_step.track, index);
		const int s = params.size();
		// A call has room for five arguments; a key with more is left out, not cut short.
		CONTINUE_IF(s > 5);
		TrackMethodCall call;
		call.method = p_step.animation.method_track_get_name(p_step.track, index);
		call.argument_count = s;
		for (int i = 0; i < s; ++i) {
			call.arguments[i] = params[i];
		}
		calls.push_back(call);
	}
	return calls;
}

// Sounds.

bool StartedByTracks::_has_sound_run_out(ObjectID p_target, const TrackStep &p_step) const {
	const Map<ObjectID, Start>::Element *start = starts.find(p_target);
	if (!start || !start->value().is_sound) {
		return false;
	}
	const Animation &animation = p_step.animation;
	const float begin = start->value().sound_time;
	const float length = start->value().sound_length;
	// A time before the begin is taken to mean that the animation has started over. With a length
	// of 4, a sound begun at 3.5 has played 4 - 3.5 + 0.5 = 1 second at time 0.5. Without a loop
	// it counts as run out at once.
	const bool is_past_end = p_step.time < begin;
	const float elapsed = is_past_end ? animation.get_length() - begin + p_step.time : p_step.time - begin;
	return (is_past_end && !animation.has_loop()) || (length > 0 && elapsed > length);
}

void StartedByTracks::_stop_sound(ObjectID p_target) {
	// Erased first: the call may free the owner, and starts with it.
	starts.erase(p_target);
	if (Object *target = ObjectDB::get_instance(p_target)) {
		target->call("stop");
	}
}

void StartedByTracks::_start_sound(ObjectID p_target, const Ref<Resource> &p_stream, float p_from) {
	const ObjectGuard guard(owner);
	ObjectDB::get_instance(p_target)->call("set_stream", p_stream);
	// That may have freed the node, or stopped all of this.
	Object *target = guard && starts.has(p_target) ? ObjectDB::get_instance(p_target) : nullptr;
	if (target) {
		target->call("play", p_from);
	}
}

bool StartedByTracks::update_sound(ObjectID p_target, const TrackStep &p_step) {
	if (!ObjectDB::get_instance(p_target)) {
		return false;
	}
	const Animation &animation = p_step.animation;
	// After a jump the key for the new time is looked up, however long ago it was. Otherwise only
	// a key passed just now starts a sound.
	const int key = p_step.seeked ? animation.track_find_key(p_step.track, p_step.time) : p_step.find_last_passed_key();
	if (key < 0) {
		if (!p_step.seeked && _has_sound_run_out(p_target, p_step)) {
			_stop_sound(p_target);
		}
		return !p_step.seeked;
	}
	const Ref<AudioStream> stream = animation.audio_track_get_key_stream(p_step.track, key);
	if (stream.is_null()) {
		_stop_sound(p_target);
		return true;
	}
	// A jump to 2.5 with a key at 2 and a start offset of 0.3 starts the sound at 0.8; when the
	// key is merely passed, it starts at 0.3.
	const float elapsed = p_step.seeked ? p_step.time - animation.track_get_key_time(p_step.track, key) : 0;
	const float from = animation.audio_track_get_key_start_offset(p_step.track, key) + elapsed;
	const float end = animation.audio_track_get_key_end_offset(p_step.track, key);
	const float length = stream->get_length();
	if (p_step.seeked && from > length - end) {
		_stop_sound(p_target);
		return false;
	}
	// Noted before the sound starts, because _start_sound takes a missing entry to mean that it
	// was stopped meanwhile.
	Start &start = starts[p_target];
	start.is_sound = true;
	start.sound_time = p_step.time;
	// A stream of 3 seconds, played from 0.8 and with 0.5 cut off its end, may last 1.7.
	start.sound_length = length != 0 && end > 0 ? length - from - end : 0;
	_start_sound(p_target, stream, from);
	return true;
}

// Other players.

void StartedByTracks::_show_animation(AnimationPlayer *p_player, const TrackStep &p_step) {
	const Animation &animation = p_step.animation;
	const int key = animation.track_find_key(p_step.track, p_step.time);
	const StringName name = key < 0 ? StringName("[stop]") : animation.animation_track_get_key_animation(p_step.track, key);
	if (name == "[stop]" || !p_player->has_animation(name)) {
		return;
	}
	const Ref<Animation> shown = p_player->get_animation(name);
	const float length = shown->get_length();
	float position = p_step.time - animation.track_get_key_time(p_step.track, key);
	// Two seconds after its key, an animation of 1.5 seconds stands at 0.5 if it loops and at its
	// end, 1.5, if not.
	position = shown->has_loop() ? float(Math::fposmod(position, length)) : MIN(position, length);
	// A step that doesn't move leaves an idle player idle: it only shows the pose, and nothing is
	// noted to be stopped later.
	if (!p_player->is_playing() && !p_step.seeked) {
		p_player->show(name, position);
		return;
	}
	starts[p_player->get_instance_id()].is_player = true;
	const ObjectGuard player_guard(p_player);
	p_player->play(name);
	if (player_guard) {
		p_player->seek(position);
	}
}

void StartedByTracks::update_player(ObjectID p_target, const TrackStep &p_step) {
	AnimationPlayer *player = Object::cast_to<AnimationPlayer>(ObjectDB::get_instance(p_target));
	if (!player) {
		return;
	}
	if (p_step.delta == 0 || p_step.seeked) {
		_show_animation(player, p_step);
		return;
	}
	const int key = p_step.find_last_passed_key();
	if (key < 0) {
		return;
	}
	const StringName name = p_step.animation.animation_track_get_key_animation(p_step.track, key);
	// A missing animation counts as a stop. That stops the player only if it is noted in starts,
	// so one that was started by others plays on.
	if (name != "[stop]" && player->has_animation(name)) {
		starts[p_target].is_player = true;
		player->play(name);
	} else if (starts.erase(p_target)) {
		player->stop();
	}
}

void StartedByTracks::stop_all() {
	// The calls may start others, or free the owner.
	const Map<ObjectID, Start> stopped = starts;
	starts.clear();
	for (const auto &[id, start] : stopped) {
		if (Object *target = start.is_sound ? ObjectDB::get_instance(id) : nullptr) {
			target->call("stop");
		}
		// Looked up anew, as the call above may have freed it.
		AnimationPlayer *player = start.is_player ? Object::cast_to<AnimationPlayer>(ObjectDB::get_instance(id)) : nullptr;
		if (player) {
			player->stop();
		}
	}
}
