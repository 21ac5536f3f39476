// Named animations, each a list of textures with a speed. Animated sprites play them.
//
// The animation "walk" finds its normal maps in "walk_normal": frame by frame, if there is one. Animations from a file find none.
#pragma once

#include "scene/textures/texture.h"

class SpriteFrames : public Resource {
	OBJECT_CLASS(SpriteFrames, Resource);

	struct Anim {
		// In frames per second.
		float speed = 5;
		bool loop = true;
		// Some may be null.
		Vector<Ref<Texture>> frames;
		StringName normal_animation;
	};
	Map<StringName, Anim> animations;

	void _set_frames(const Array &p_frames);
	Array _get_frames() const { return Array(); }
	void _set_animations(const Array &p_animations);
	Array _get_animations() const;

protected:
	static void _bind_methods();

public:
	// With an empty animation "default".
	SpriteFrames();

	void add_animation(const StringName &p_anim);
	bool has_animation(const StringName &p_anim) const { return animations.has(p_anim); }
	void remove_animation(const StringName &p_anim) { animations.erase(p_anim); }
	void rename_animation(const StringName &p_prev, const StringName &p_next);
	// Sorted.
	Vector<String> get_animation_names() const;
	void collect_animation_names(List<StringName> *r_names) const;

	void set_animation_speed(const StringName &p_anim, float p_fps);
	float get_animation_speed(const StringName &p_anim) const;
	void set_animation_loop(const StringName &p_anim, bool p_loop);
	bool get_animation_loop(const StringName &p_anim) const;

	// At the end, unless there is a frame at the position.
	void add_frame(const StringName &p_anim, const Ref<Texture> &p_frame, int p_at_position = -1);
	int get_frame_count(const StringName &p_anim) const;
	// Null past the end.
	Ref<Texture> get_frame(const StringName &p_anim, int p_idx) const;
	Ref<Texture> get_normal_frame(const StringName &p_anim, int p_idx) const;
	void set_frame(const StringName &p_anim, int p_idx, const Ref<Texture> &p_frame);
	void remove_frame(const StringName &p_anim, int p_idx);
	void clear(const StringName &p_anim);
	void clear_all();
};
