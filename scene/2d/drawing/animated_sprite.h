// Plays an animation of a `SpriteFrames`, one texture after the other.
#pragma once

#include "scene/2d/node_2d.h"
#include "scene/textures/sprite_frames.h"

class AnimatedSprite : public Node2D {
	OBJECT_CLASS(AnimatedSprite, Node2D);

	Ref<SpriteFrames> frames;
	// Stays so at the end of an animation that doesn't loop.
	bool playing = false;
	bool backwards = false;
	// The frames need not have it.
	StringName animation;
	// -1 once an animation without frames has come to its end.
	int frame = 0;
	// 0 or more.
	float speed_scale = 1;
	bool centered = true;
	Vector2 offset;
	// The end was told and nothing has begun anew since.
	bool end_reported = false;
	// Seconds; only while playing.
	float frame_time_left = 0;
	bool flip_h = false;
	bool flip_v = false;

	bool _has_animation() const { return frames.is_valid() && frames->has_animation(animation); }
	// Seconds that a frame lasts; 0 when nothing moves.
	float _get_frame_time() const;
	void _restart_frame_time();
	void _advance();
	// Returns whether the end of the animation is to be told.
	bool _go_to_next_frame();
	void _draw_frame();
	void _set_playing(bool p_playing);
	bool _is_playing() const { return playing; }
	void _res_changed();

protected:
	static void _bind_methods();
	void _notification(int p_what);
	void validate_property_info(PropertyInfo &r_property) const override;

public:
	AnimatedSprite();

	void set_sprite_frames(const Ref<SpriteFrames> &p_frames);
	Ref<SpriteFrames> get_sprite_frames() const { return frames; }
	void set_animation(const StringName &p_animation);
	StringName get_animation() const { return animation; }
	void set_frame(int p_frame);
	int get_frame() const { return frame; }

	// Without a name, goes on with the current animation.
	void play(const StringName &p_animation = StringName(), bool p_backwards = false);
	void stop() { _set_playing(false); }
	bool is_playing() const { return playing; }
	void set_speed_scale(float p_speed_scale);
	float get_speed_scale() const { return speed_scale; }

	void set_centered(bool p_centered);
	bool is_centered() const { return centered; }
	void set_offset(const Vector2 &p_offset);
	Vector2 get_offset() const { return offset; }
	void set_flip_h(bool p_flip);
	bool is_flipped_h() const { return flip_h; }
	void set_flip_v(bool p_flip);
	bool is_flipped_v() const { return flip_v; }
	Rect2 get_anchoring_rect() const override;
};
