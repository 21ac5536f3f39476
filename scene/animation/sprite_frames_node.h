// What the sprites of both dimensions have in common that play an animation of a `SpriteFrames`: its place and the time until it moves on.
//
// `Base` is the parent of the node's class, which tells how long a frame lasts, what comes after it and how to draw it. What refuses
// values is in the classes themselves, under whose names it reports.
#pragma once

#include "core/object/object_guard.h"
#include "scene/textures/sprite_frames.h"
#include "scene/tree/inherited_method_binder.h"
#include "scene/tree/scene_string_names.h"

template <typename Base>
class SpriteFramesNode : public Base {
	// However fast an animation is, it shows no more in one step of the tree.
	static constexpr int MAX_FRAMES_PER_STEP = 4096;
	// A mark for outside tools; the engine only carries it.
	static constexpr uint32_t PROPERTY_USAGE_BIT_25 = 1 << 25;

protected:
	Ref<SpriteFrames> frames;
	// Stays so at the end of an animation that doesn't loop.
	bool playing = false;
	// The frames need not have it.
	StringName animation = SceneStringNames::get_singleton()->_default;
	// -1 once an animation without frames has come to its end.
	int frame = 0;
	// Seconds; only while playing.
	float frame_time_left = 0;

	// Seconds that a frame lasts; 0 when nothing moves.
	virtual float _get_frame_time() const = 0;
	// Returns whether the end of the animation is to be told.
	virtual bool _go_to_next_frame() = 0;
	virtual void _queue_frame() = 0;
	virtual void _restart_frame_time() {
		if (playing) {
			frame_time_left = _get_frame_time();
		}
	}

	bool _has_animation() const { return frames.is_valid() && frames->has_animation(animation); }

	void _advance() {
		const ObjectGuard guard(this);
		float remaining = this->get_process_delta_time();
		// Handlers may change anything, so each pass looks at everything anew.
		for (int i = 0; i < MAX_FRAMES_PER_STEP && remaining > 0 && frame >= 0; ++i) {
			const float frame_time = _get_frame_time();
			if (frame_time == 0) {
				return;
			}
			if (frame_time_left <= 0) {
				frame_time_left = frame_time;
				if (_go_to_next_frame()) {
					this->emit_signal(SceneStringNames::get_singleton()->animation_finished);
				}
				if (guard) {
					_queue_frame();
					this->emit_signal(SceneStringNames::get_singleton()->frame_changed);
				}
				if (!guard) {
					return;
				}
			}
			const float step = MIN(frame_time_left, remaining);
			frame_time_left -= step;
			remaining -= step;
		}
	}

	void _set_playing(bool p_playing) {
		if (p_playing != playing) {
			playing = p_playing;
			_restart_frame_time();
			this->set_process_internal(playing);
		}
	}
	bool _is_playing() const { return playing; }

	void _res_changed() {
		_queue_frame();
		set_frame(frame);
	}

	// What an editor offers for "frame".
	void _describe_frames(PropertyInfo &r_property) const {
		r_property.hint = PROPERTY_HINT_RANGE;
		if (const int count = _has_animation() ? frames->get_frame_count(animation) : 0; count > 1) {
			r_property.hint_string = "0," + itos(count - 1) + ",1";
		}
		r_property.usage |= PROPERTY_USAGE_BIT_25;
	}

public:
	void set_sprite_frames(const Ref<SpriteFrames> &p_frames) {
		const StringName &changed = SceneStringNames::get_singleton()->changed;
		if (frames.is_valid()) {
			frames->disconnect(changed, this, "_res_changed");
		}
		frames = p_frames;
		_queue_frame();
		if (frames.is_null()) {
			frame = 0;
			_restart_frame_time();
			return;
		}
		frames->connect(changed, this, "_res_changed");
		_restart_frame_time();
		set_frame(frame);
	}
	Ref<SpriteFrames> get_sprite_frames() const { return frames; }
	StringName get_animation() const { return animation; }

	void set_frame(int p_frame) {
		if (frames.is_null()) {
			return;
		}
		if (frames->has_animation(animation)) {
			p_frame = MIN(p_frame, frames->get_frame_count(animation) - 1);
		}
		p_frame = MAX(p_frame, 0);
		if (p_frame != frame) {
			frame = p_frame;
			_restart_frame_time();
			_queue_frame();
			this->emit_signal(SceneStringNames::get_singleton()->frame_changed);
		}
	}
	int get_frame() const { return frame; }

	void stop() { _set_playing(false); }
	bool is_playing() const { return playing; }
};
