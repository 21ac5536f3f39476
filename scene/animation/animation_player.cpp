// Starting, stopping and stepping.
#include "scene/animation/animation_player.h"

#include "core/object/class_db.h"
#include "scene/animation/animation_player_guard.h"
#include "scene/tree/scene_string_names.h"

// For tools, which want one to begin with.
constexpr int NOTIFICATION_ADD_EMPTY_ANIMATION = 28;

void AnimationPlayer::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_ENTER_TREE:
			if (!processing) {
				set_physics_process_internal(false);
				set_process_internal(false);
			}
			clear_caches();
			break;
		case NOTIFICATION_EXIT_TREE: clear_caches(); break;
		case NOTIFICATION_READY:
			if (animation_set.has(autoplay)) {
				// A handler of `animation_started` may free the player within `play`. The step of
				// 0 then shows the first frame at once.
				const ObjectGuard guard(this);
				play(autoplay);
				if (guard) {
					_process_step(0);
				}
			}
			break;
		case NOTIFICATION_INTERNAL_PROCESS:
			// Manual mode passes this test too. What keeps it still is that `_set_processing`
			// requests no callback in that mode.
			if (animation_process_mode != ANIMATION_PROCESS_PHYSICS && processing) {
				_process_step(get_process_delta_time());
			}
			break;
		case NOTIFICATION_INTERNAL_PHYSICS_PROCESS:
			if (animation_process_mode != ANIMATION_PROCESS_IDLE && processing) {
				_process_step(get_physics_process_delta_time());
			}
			break;
		case NOTIFICATION_ADD_EMPTY_ANIMATION: add_animation(StringName(), Ref<Animation>(memnew(Animation))); break;
	}
}

// None while the game's time stands still.
float AnimationPlayer::_get_frame_time() const {
	return animation_process_mode == ANIMATION_PROCESS_PHYSICS ? get_physics_process_delta_time() : get_process_delta_time();
}

// Makes one pass, by a frame's time or by 0 to show the current position. The pending flags are
// taken into locals before any track runs, since handlers may call `play`, `seek` or this method
// and set them anew.
void AnimationPlayer::_process_step(float p_delta) {
	if (!playback.current.from) {
		_set_processing(false);
		return;
	}
	const PassGuard guard(this);
	reached_end = false;
	notify_end = false;
	const bool started = playback.start_pending;
	playback.start_pending = false;
	// A step of 0 leaves the seek pending: after `seek(2, true)` the pass made at once doesn't use
	// it up, and the next one, of 0.016 s say, counts as seeked.
	const bool seeked = playback.seek_pending && p_delta != 0;
	if (p_delta != 0) {
		playback.seek_pending = false;
	}
	const bool is_settling = _is_settling();
	// Taken before fades are erased. While settling, the step that drops the last fade thus leaves
	// processing on, and one more pass shows the last frame alone.
	const bool is_fading = !playback.blends.empty();
	if (!is_settling) {
		released_targets.clear();
	}
	++accum_pass;
	const Pass this_pass = { playback.current.from, pass };
	pass = &this_pass;

	if (is_settling) {
		const PlayState &current = playback.current;
		_animation_process_animation(
				*current.from, { *current.from->animation.ptr(), 0, current.position, current.position }, 1, false, false);
	} else {
		_advance_state(playback.current, p_delta, 1, seeked, started);
	}
	for (List<Blend>::Element *E = guard.is_playback_kept() ? playback.blends.back() : nullptr; E;) {
		List<Blend>::Element *older = E->prev();
		Blend &blend = E->get();
		const uint64_t last_pass = accum_pass;
		// The weight is the share of the fade that is left. With a fade of 0.5 s, steps of 0.1 s
		// and a speed scale of 2, the weights are 1, 0.6 and 0.2; then the rest falls below 0 and
		// the fade is erased.
		_advance_state(blend.state, p_delta, blend.blend_left / blend.blend_length, false, false);
		// A handler that moves the player on may end any of the fades.
		if (!guard.is_playback_kept() || accum_pass != last_pass) {
			break;
		}
		blend.blend_left -= std::abs(p_delta * speed_scale);
		if (blend.blend_left < 0) {
			playback.blends.erase(E);
		}
		E = older;
	}
	if (is_settling && guard.is_player_alive()) {
		// Has to come before the write below, which would otherwise cover what others have set.
		_release_changed_targets();
	}
	if (guard.is_player_alive()) {
		_animation_update_transforms(is_fading && (is_settling || reached_end));
	}
	if (!guard.is_player_alive()) {
		return;
	}
	// `pass` points at a local of this call, so it must be put back before returning. A freed
	// player has no such member left, hence the check first.
	pass = this_pass.outer;
	// A handler may have started another animation meanwhile, which isn't at its end.
	if (guard.is_playback_kept()) {
		if (is_settling) {
			_set_processing(is_fading);
		} else if (reached_end) {
			_finish_current(guard, is_fading);
		}
	}
	if (guard.is_player_alive()) {
		// `play` keeps the queue while this is set, so it must not outlast the step.
		reached_end = false;
	}
}

void AnimationPlayer::_finish_current(const PassGuard &p_guard, bool p_is_fading) {
	// Copied because `play` below runs handlers, and a step made by one of them resets
	// `notify_end`.
	const bool is_crossed = notify_end;
	if (queue_list.empty()) {
		playing = false;
		// With fades left, processing stays on while `playing` is false, which is the state that
		// `_is_settling` tests for. The signal comes last, as its handlers may start something
		// else or free the player.
		_set_processing(p_is_fading);
		if (is_crossed) {
			emit_signal(SceneStringNames::get_singleton()->animation_finished, String(playback.assigned));
		}
		return;
	}
	const StringName next = queue_list.front()->get();
	const StringName old = playback.assigned;
	play(next);
	if (!p_guard.is_player_alive()) {
		return;
	}
	const StringName now = playback.assigned;
	// Handlers may have emptied or refilled the queue.
	if (!queue_list.empty() && queue_list.front()->get() == next) {
		queue_list.pop_front();
	}
	if (is_crossed) {
		emit_signal(SceneStringNames::get_singleton()->animation_changed, String(old), String(now));
	}
}

// While the player stands still, nothing fades: whoever starts an animation in each frame would add another blend each time.
void AnimationPlayer::_fade_out_current(float p_time) {
	const PlayState &current = playback.current;
	for (List<Blend>::Element *E = playback.blends.front(); E; E = E->next()) {
		Blend &blend = E->get();
		// Equal times mean that no step has shortened this fade yet. Comparing exactly works
		// because both were set from the same `p_time`.
		if (blend.blend_left == blend.blend_length && blend.state.from == current.from && blend.state.position == current.position) {
			blend = { current, p_time, p_time };
			playback.blends.move_to_back(E);
			return;
		}
	}
	playback.blends.push_back({ current, p_time, p_time });
}

void AnimationPlayer::play(const StringName &p_name, float p_custom_blend, float p_custom_speed, bool p_from_end) {
	const StringName name = p_name.empty() ? playback.assigned : p_name;
	FAIL_IF(!animation_set.has(name), "Animation not found: " + name + ".");
	AnimationData *data = &animation_set.find(name)->value();

	if (playback.current.from) {
		float blend_time = MAX(p_custom_blend, 0.0f);
		if (p_custom_blend < 0) {
			const StringName any = "*";
			const StringName current = playback.current.from->name;
			// The first entry found wins, from the exact pair to the wildcards. If that entry is
			// 0, later ones aren't tried and the default time applies. Passing 0 as
			// `p_custom_blend` skips all this and cuts hard.
			for (const BlendKey &key : { BlendKey{ current, name }, BlendKey{ any, name }, BlendKey{ current, any } }) {
				if (const auto *found = blend_times.find(key)) {
					blend_time = found->value();
					break;
				}
			}
			if (blend_time == 0) {
				blend_time = default_blend_time;
			}
		}
		if (blend_time > 0) {
			_fade_out_current(blend_time);
		}
	}
	if (get_current_animation() != String(p_name)) {
		const ObjectGuard guard(this);
		playing_tracks.stop_all();
		if (!guard) {
			return;
		}
		FAIL_IF(!animation_set.has(name), "Animation not found: " + name + ".");
		// Stopping the tracks may have run code that changed the library, so the earlier pointer
		// can't be relied on.
		data = &animation_set.find(name)->value();
	}

	++playback_generation;
	PlayState &current = playback.current;
	current.from = data;
	const float length = data->animation->get_length();
	// Another animation starts at its near end; the same one goes on unless it has nothing left to
	// play. With a length of 2, forwards from 1.5 stays at 1.5, while forwards from 2 begins at 0.
	if (playback.assigned != name) {
		current.position = p_from_end ? length : 0;
	} else if (p_from_end && current.position == 0) {
		current.position = length;
	} else if (!p_from_end && current.position == length) {
		current.position = 0;
	}
	current.custom_speed = p_custom_speed;
	playback.assigned = name;
	playback.seek_pending = false;
	playback.start_pending = true;
	// At the end of an animation `_finish_current` calls this for the next queued one, and the
	// rest of the queue must survive. Any other start empties it.
	if (!reached_end) {
		queue_list.clear();
	}
	_set_processing(true);
	playing = true;

	const ObjectGuard guard(this);
	emit_signal(SceneStringNames::get_singleton()->animation_started, String(playback.assigned));
	if (!guard) {
		return;
	}
	const StringName next = animation_get_next(p_name);
	if (!next.empty() && animation_set.has(next)) {
		queue(next);
	}
}

// Keeps the current animation, so that `play` can go on from there.
void AnimationPlayer::_pause() {
	const ObjectGuard guard(this);
	playing_tracks.stop_all();
	if (!guard) {
		return;
	}
	++playback_generation;
	playback.blends.clear();
	_set_processing(false);
	queue_list.clear();
	playing = false;
}

void AnimationPlayer::stop(bool p_reset) {
	const ObjectGuard guard(this);
	_pause();
	if (guard && p_reset) {
		// Drops `from` but not `assigned`, through which `seek` and a nameless `play` find the
		// animation again.
		playback.current = PlayState();
	}
}

void AnimationPlayer::_end_settling() {
	if (_is_settling()) {
		++playback_generation;
		playback.blends.clear();
		_set_processing(false);
	}
}

void AnimationPlayer::seek(float p_time, bool p_update) {
	if (!playback.current.from) {
		if (!playback.assigned.empty()) {
			FAIL_IF(!animation_set.has(playback.assigned));
			playback.current.from = &animation_set.find(playback.assigned)->value();
		}
		FAIL_IF(!playback.current.from);
	}
	// Comes before the new position is set, so that leftover fades don't mix into it.
	_end_settling();
	playback.current.position = p_time;
	playback.seek_pending = true;
	if (p_update) {
		_process_step(0);
	}
}

void AnimationPlayer::show(const StringName &p_name, float p_time) {
	const auto *data = animation_set.find(p_name);
	// Without this walk, two players whose tracks show each other's animations would recurse
	// endlessly.
	for (const Pass *shown = pass; shown; shown = shown->outer) {
		if (data && shown->animation == &data->value()) {
			return;
		}
	}
	set_assigned_animation(p_name);
	seek(p_time, true);
}

void AnimationPlayer::queue(const StringName &p_name) {
	if (playing) {
		queue_list.push_back(p_name);
	} else {
		play(p_name);
	}
}

PoolStringArray AnimationPlayer::get_queue() const {
	PoolStringArray names;
	for (const StringName &name : queue_list) {
		names.push_back(name);
	}
	return names;
}

void AnimationPlayer::set_current_animation(const String &p_anim) {
	if (p_anim == "[stop]" || p_anim.empty()) {
		stop();
	} else if (!playing || String(playback.assigned) != p_anim) {
		const ObjectGuard guard(this);
		// The signal carries the place among the sorted names; an unknown name, found at -1, is
		// told as 0.
		emit_signal("hvk_current_assign_changed", MAX(_get_sorted_names().find(p_anim), 0));
		if (guard) {
			play(p_anim);
		}
	}
}

void AnimationPlayer::set_assigned_animation(const String &p_anim) {
	if (playing) {
		play(p_anim);
		return;
	}
	FAIL_IF(!animation_set.has(p_anim));
	// Only the records change here. Nothing is written to the targets until a step is made, as
	// `show` does through `seek`.
	_end_settling();
	playback.current.position = 0;
	playback.current.from = &animation_set.find(p_anim)->value();
	playback.assigned = p_anim;
}

void AnimationPlayer::set_autoplay(const String &p_name) {
	if (is_inside_tree()) {
		PRINT_WARNING("Setting autoplay after the node has been added to the scene has no effect.");
	}
	autoplay = p_name;
}

float AnimationPlayer::get_current_animation_length() const {
	FAIL_IF_V(!playback.current.from, 0, "AnimationPlayer has no current animation");
	return playback.current.from->animation->get_length();
}

float AnimationPlayer::get_current_animation_position() const {
	FAIL_IF_V(!playback.current.from, 0, "AnimationPlayer has no current animation");
	return playback.current.position;
}

// `processing` says that steps are wanted; the callback also needs `active`. An inactive player
// thus remembers to go on, and `set_active` forces the update because `processing` itself hasn't
// changed.
void AnimationPlayer::_set_processing(bool p_on, bool p_force) {
	if (processing == p_on && !p_force) {
		return;
	}
	switch (animation_process_mode) {
		case ANIMATION_PROCESS_PHYSICS: set_physics_process_internal(p_on && active); break;
		case ANIMATION_PROCESS_IDLE: set_process_internal(p_on && active); break;
		case ANIMATION_PROCESS_MANUAL: break;
	}
	processing = p_on;
}

void AnimationPlayer::set_active(bool p_active) {
	if (active != p_active) {
		active = p_active;
		_set_processing(processing, true);
	}
}

void AnimationPlayer::set_animation_process_mode(AnimationProcessMode p_mode) {
	if (animation_process_mode == p_mode) {
		return;
	}
	const bool was_processing = processing;
	// Switched off under the old mode first, or its callback would stay requested beside the new
	// one.
	_set_processing(false);
	animation_process_mode = p_mode;
	_set_processing(was_processing);
}

void AnimationPlayer::hvk_set_anim_pause_flag(bool p_flag) {
	anim_pause_flag = p_flag;
	// A copy of a player gets the flag before it has anything to go on with.
	if (!p_flag && !playing && !playback.assigned.empty()) {
		play();
	} else if (p_flag && playing) {
		_pause();
	}
}

void AnimationPlayer::set_flow_state(int p_owner, bool p_flag_a, bool p_flag_b) {
	flow_owner = p_owner;
	flow_flag_a = p_flag_a;
	flow_flag_b = p_flag_b;
}

// Until `set_flow_state` is first called, this gives -1 and two times false.
void AnimationPlayer::get_flow_state(int &r_owner, bool &r_flag_a, bool &r_flag_b) const {
	r_owner = flow_owner;
	r_flag_a = flow_flag_a;
	r_flag_b = flow_flag_b;
}
