// Plays an animation of a `SpriteFrames` in space.
#pragma once

#include "scene/3d/drawing/sprite_base_3d.h"
#include "scene/animation/sprite_frames_node.h"

class AnimatedSprite3D : public SpriteFramesNode<SpriteBase3D> {
	OBJECT_CLASS(AnimatedSprite3D, SpriteBase3D);

	Ref<Texture> _get_texture() const;
	float _get_frame_time() const override;
	bool _go_to_next_frame() override;
	void _queue_frame() override { _queue_update(); }

protected:
	static void _bind_methods();
	void _notification(int p_what);
	void validate_property_info(PropertyInfo &r_property) const override;
	void _draw_quad() override;

public:
	void set_animation(const StringName &p_animation);

	// Without a name, goes on with the current animation.
	void play(const StringName &p_animation = StringName());
	Rect2 get_item_rect() const override;
	String get_configuration_warning() const override;
};
