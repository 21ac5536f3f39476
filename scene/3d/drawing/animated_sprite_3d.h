// Plays an animation of a `SpriteFrames` in space.
#pragma once

#include "scene/3d/drawing/sprite_base_3d.h"
#include "scene/textures/sprite_frames.h"

class AnimatedSprite3D : public SpriteBase3D {
	OBJECT_CLASS(AnimatedSprite3D, SpriteBase3D);

	Ref<SpriteFrames> frames;
	// Stays so at the end of an animation that doesn't loop.
	bool playing = false;
	// The frames need not have it.
	StringName animation;
	int frame = 0;
	// Seconds; only while playing.
	float frame_time_left = 0;

	bool _has_animation() const { return frames.is_valid() && frames->has_animation(animation); }
	Ref<Texture> _get_texture() const;
	// Seconds that a frame lasts; 0 when nothing moves.
	float _get_frame_time() const;
	void _reset_frame_timer();
	void _advance();
	void _set_playing(bool p_playing);
	bool _is_playing() const { return playing; }
	void _res_changed();

protected:
	static void _bind_methods();
	void _notification(int p_what);
	void validate_property_info(PropertyInfo &r_property) const override;
	void _draw_quad() override;

public:
	AnimatedSprite3D();

	void set_sprite_frames(const Ref<SpriteFrames> &p_frames);
	Ref<SpriteFrames> get_sprite_frames() const { return frames; }
	void set_animation(const StringName &p_animation);
	StringName get_animation() const { return animation; }
	void set_frame(int p_frame);
	int get_frame() const { return frame; }

	// Without a name, goes on with the current animation.
	void play(const StringName &p_animation = StringName());
	void stop() { _set_playing(false); }
	bool is_playing() const { return playing; }
	Rect2 get_item_rect() const override;
	String get_configuration_warning() const override;
};
