// Plays an animation of a `SpriteFrames`, one texture after the other.
#pragma once

#include "scene/2d/node_2d.h"
#include "scene/animation/sprite_frames_node.h"

class AnimatedSprite : public SpriteFramesNode<Node2D> {
	OBJECT_CLASS(AnimatedSprite, Node2D);

	bool backwards = false;
	// 0 or more.
	float speed_scale = 1;
	bool centered = true;
	Vector2 offset;
	// The end was told and nothing has begun anew since.
	bool end_reported = false;
	bool flip_h = false;
	bool flip_v = false;

	float _get_frame_time() const override;
	void _restart_frame_time() override;
	bool _go_to_next_frame() override;
	void _queue_frame() override { update(); }
	void _draw_frame();

protected:
	static void _bind_methods();
	void _notification(int p_what);
	void validate_property_info(PropertyInfo &r_property) const override;

public:
	void set_animation(const StringName &p_animation);

	// Without a name, goes on with the current animation.
	void play(const StringName &p_animation = StringName(), bool p_backwards = false);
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
