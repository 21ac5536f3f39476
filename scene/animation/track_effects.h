// What tracks do at once when a step in time passes their keys: they call methods, play sounds and start other players. For all who play
// animations. Values and transforms aren't here: these come together over a whole pass.
#pragma once

#include "core/containers/local_vector.h"
#include "core/containers/map.h"
#include "scene/animation/animation.h"

class AnimationPlayer;

// One track of an animation that has moved on, or was moved. Times are in seconds.
struct TrackStep {
	const Animation &animation;
	int track = 0;
	// Where the last step ended, or where the animation jumped to, and where it is now. A loop may have ended in between.
	float from = 0;
	float time = 0;
	// How far it has come; negative when it went backwards.
	float delta = 0;
	// It jumped there.
	bool seeked = false;

	List<int> list_passed_keys() const;
	// -1 when no key was passed.
	int find_last_passed_key() const;
};

// What a key of a method track calls.
struct TrackMethodCall {
	StringName method;
	// Passed as `call_up_to_null` does it.
	Variant arguments[5];
	int argument_count = 0;

	void call(Object *p_target) const;
	// For the next flush of the message queue.
	void push(Object *p_target) const;

	static LocalVector<TrackMethodCall> list_passed(const TrackStep &p_step);
};

// The sounds and players that the tracks of one node have started and may have to stop. Whatever is called there may free anything, the
// owner included.
class StartedByTracks {
	struct Start {
		bool is_sound = false;
		bool is_player = false;
		// When the sound began, in the time of the animation, and how long it may last; 0 is to its end.
		float sound_time = 0;
		float sound_length = 0;
	};

	Object *const owner;
	Map<ObjectID, Start> starts;

	bool _has_sound_run_out(ObjectID p_target, const TrackStep &p_step) const;
	void _start_sound(ObjectID p_target, const Ref<Resource> &p_stream, float p_from);
	void _stop_sound(ObjectID p_target);
	void _show_animation(AnimationPlayer *p_player, const TrackStep &p_step);

public:
	// The owner is the node that this is a part of.
	explicit StartedByTracks(Object *p_owner) : owner(p_owner) {}

	// For a sound track; the target is any node that can play. Returns false after a jump to where the track has no sound.
	bool update_sound(ObjectID p_target, const TrackStep &p_step);
	// For a track of animations; the target is another `AnimationPlayer`. After a jump it shows what the key's animation looks like by
	// then.
	void update_player(ObjectID p_target, const TrackStep &p_step);

	void stop_all();
	// These play on.
	void forget(ObjectID p_target) { starts.erase(p_target); }
	void forget_all() { starts.clear(); }
};
