/*
 * Steps a sprite through the frames of an animation and draws the current one. The internal
 * process notification leads to _advance() of the base class, which relies on the overrides here
 * for the duration of a frame and for the choice of the next one. `frame`, `animation`, `playing`
 * and `frame_time_left` are shared with that base. A change of animation starts again at frame 0,
 * so the animation has to be set before the frame.
 */
#include "scene/2d/drawing/animated_sprite.h"

#include "core/engine/engine.h"
#include "core/math/truncation.h"

void AnimatedSprite::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_INTERNAL_PROCESS: _advance(); break;
		case NOTIFICATION_DRAW: _draw_frame(); break;
	}
}

// Seconds per frame: 5 frames per second at a speed scale of 2 give 1 / 10 = 0.1. Without an
// animation or with a rate of 0 the result is 0, which also avoids the division.
float AnimatedSprite::_get_frame_time() const {
	const float rate = _has_animation() ? frames->get_animation_speed(animation) * speed_scale : 0;
	return rate > 0 ? float(1.0 / rate) : 0;
}

void AnimatedSprite::_restart_frame_time() {
	SpriteFramesNode::_restart_frame_time();
	// While playing, a restart lets the end be told again. While stopped, the flag stays as it
	// was.
	end_reported = end_reported && !playing;
}

// Moves one frame on and returns whether an end is to be told. With 4 frames, going forwards from
// 3 leads to 0 and true in a loop; without a loop it stays at 3 and gives true the first time,
// then false.
bool AnimatedSprite::_go_to_next_frame() {
	const int last = frames->get_frame_count(animation) - 1;
	if (backwards ? frame > 0 : frame < last) {
		frame += backwards ? -1 : 1;
		return false;
	}
	if (frames->get_animation_loop(animation)) {
		frame = backwards ? last : 0;
		return true;
	}
	frame = backwards ? 0 : last;
	// exchange() sets the flag and gives back its old value, so only the first arrival at the end
	// returns true.
	return !std::exchange(end_reported, true);
}

void AnimatedSprite::_draw_frame() {
	const Ref<Texture> texture = _has_animation() && frame >= 0 ? frames->get_frame(animation, frame) : Ref<Texture>();
	if (texture.is_null()) {
		return;
	}
	// Whole numbers keep a centered sprite on the pixel grid: a width of 5 is halved to 2, not
	// 2.5.
	const Vector2i size = truncate_to_int(texture->get_size());
	Vector2 position = centered ? offset - Vector2(size / 2) : offset;
	// An offset may still have a fraction, which is rounded down here when snapping is on.
	if (Engine::get_singleton()->get_use_gpu_pixel_snap()) {
		position = position.floor();
	}
	// A negative size mirrors the texture in place, so the position is the same for flipped
	// sprites.
	texture->draw_rect_region(get_canvas_item(), Rect2(position, Vector2(flip_h ? -size.x : size.x, flip_v ? -size.y : size.y)),
			Rect2(Vector2(), texture->get_size()), Color(1, 1, 1), false, frames->get_normal_frame(animation, frame));
}

Rect2 AnimatedSprite::get_anchoring_rect() const {
	const Ref<Texture> texture = _has_animation() && frame >= 0 ? frames->get_frame(animation, frame) : Ref<Texture>();
	if (texture.is_null()) {
		return Rect2();
	}
	const Vector2 size = texture->get_size();
	// An empty texture still gets a 1 x 1 rectangle, so that there is an area to work with.
	return Rect2(centered ? offset - size / 2 : offset, size == Vector2() ? Vector2(1, 1) : size);
}

void AnimatedSprite::set_animation(const StringName &p_animation) {
	FAIL_IF(frames == 0, "There is no animation with name '" + String(p_animation) + "'.");
	FAIL_IF(frames->get_animation_names().find(p_animation) == -1, "There is no animation with name '" + String(p_animation) + "'.");
	// Setting the current animation again must not throw a running one back to its start.
	if (p_animation == animation) {
		return;
	}
	animation = p_animation;
	// Comes after the new name is stored, since the frame time depends on the animation's speed.
	// set_frame() goes last, as it may run foreign code; play() guards against the sprite being
	// freed in there.
	_restart_frame_time();
	update();
	set_frame(0);
}

void AnimatedSprite::play(const StringName &p_animation, bool p_backwards) {
	backwards = p_backwards;
	if (p_animation != StringName()) {
		const ObjectGuard guard(this);
		set_animation(p_animation);
		// Backwards from frame 0 would be at the end at once, so a named animation starts at its
		// last frame: 5 of 6. One that is already at another frame goes on from there. The guard
		// is tested before any member is read.
		if (guard && frames.is_valid() && backwards && frame == 0) {
			set_frame(frames->get_frame_count(p_animation) - 1);
		}
		// Tested again, as set_frame() may have freed the sprite too.
		if (!guard) {
			return;
		}
	}
	_set_playing(true);
}

// Keeps the time already spent on the frame. If 0.05 of 0.2 seconds have passed and the speed
// doubles, the new frame time is 0.1 and 0.05 is left. Negative scales become 0.
void AnimatedSprite::set_speed_scale(float p_speed_scale) {
	const float elapsed = _get_frame_time() - frame_time_left;
	speed_scale = p_speed_scale > 0 ? p_speed_scale : 0;
	_restart_frame_time();
	frame_time_left -= elapsed;
}

void AnimatedSprite::set_centered(bool p_centered) {
	centered = p_centered;
	// Centering and offset move the rectangle of get_anchoring_rect(), so the change has to be
	// announced. Flipping leaves it alone and just needs a redraw.
	item_rect_changed();
}

void AnimatedSprite::set_offset(const Vector2 &p_offset) {
	offset = p_offset;
	item_rect_changed();
}

void AnimatedSprite::set_flip_h(bool p_flip) {
	flip_h = p_flip;
	update();
}

void AnimatedSprite::set_flip_v(bool p_flip) {
	flip_v = p_flip;
	update();
}

void AnimatedSprite::validate_property_info(PropertyInfo &r_property) const {
	if (frames.is_null()) {
		return;
	}
	if (r_property.name == "animation") {
		Vector<String> names = frames->get_animation_names();
		// The current name is offered even if the frames lack it, otherwise the list could not
		// show the value that is set.
		if (!names.has(animation)) {
			names.insert(0, animation);
		}
		r_property.hint = PROPERTY_HINT_ENUM;
		r_property.hint_string += String(",").join(names);
	} else if (r_property.name == "frame") {
		_describe_frames(r_property);
	}
}

void AnimatedSprite::_bind_methods() {
	// A pointer to an inherited method has the type of the base class, so those methods are bound
	// to this class by a helper.
	constexpr InheritedMethodBinder<AnimatedSprite> bind_inherited;
	bind_inherited({ "set_sprite_frames", "sprite_frames" }, &AnimatedSprite::set_sprite_frames);
	bind_inherited({ "get_sprite_frames" }, &AnimatedSprite::get_sprite_frames);
	ClassDB::bind_method({ "set_animation", "animation" }, &AnimatedSprite::set_animation);
	bind_inherited({ "get_animation" }, &AnimatedSprite::get_animation);
	bind_inherited({ "_set_playing", "playing" }, &AnimatedSprite::_set_playing);
	bind_inherited({ "_is_playing" }, &AnimatedSprite::_is_playing);
	ClassDB::bind_method({ "play", "anim", "backwards" }, &AnimatedSprite::play, StringName(), false);
	bind_inherited({ "stop" }, &AnimatedSprite::stop);
	bind_inherited({ "is_playing" }, &AnimatedSprite::is_playing);
	ClassDB::bind_method({ "set_centered", "centered" }, &AnimatedSprite::set_centered);
	ClassDB::bind_method({ "is_centered" }, &AnimatedSprite::is_centered);
	ClassDB::bind_method({ "set_offset", "offset" }, &AnimatedSprite::set_offset);
	ClassDB::bind_method({ "get_offset" }, &AnimatedSprite::get_offset);
	ClassDB::bind_method({ "set_flip_h", "flip_h" }, &AnimatedSprite::set_flip_h);
	ClassDB::bind_method({ "is_flipped_h" }, &AnimatedSprite::is_flipped_h);
	ClassDB::bind_method({ "set_flip_v", "flip_v" }, &AnimatedSprite::set_flip_v);
	ClassDB::bind_method({ "is_flipped_v" }, &AnimatedSprite::is_flipped_v);
	bind_inherited({ "set_frame", "frame" }, &AnimatedSprite::set_frame);
	bind_inherited({ "get_frame" }, &AnimatedSprite::get_frame);
	ClassDB::bind_method({ "set_speed_scale", "speed_scale" }, &AnimatedSprite::set_speed_scale);
	ClassDB::bind_method({ "get_speed_scale" }, &AnimatedSprite::get_speed_scale);
	bind_inherited({ "_res_changed" }, &AnimatedSprite::_res_changed);

	BIND_SIGNAL(MethodInfo("frame_changed"));
	BIND_SIGNAL(MethodInfo("animation_finished"));

	// The order matters when properties are restored one by one: set_animation() needs the frames,
	// and it resets the frame, which therefore comes after it.
	BIND_PROPERTY(
			PropertyInfo(Variant::OBJECT, "frames", PROPERTY_HINT_RESOURCE_TYPE, "SpriteFrames"), "set_sprite_frames", "get_sprite_frames");
	BIND_PROPERTY(PropertyInfo(Variant::STRING, "animation"), "set_animation", "get_animation");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "frame"), "set_frame", "get_frame");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "speed_scale"), "set_speed_scale", "get_speed_scale");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "playing"), "_set_playing", "_is_playing");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "centered"), "set_centered", "is_centered");
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR2, "offset"), "set_offset", "get_offset");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "flip_h"), "set_flip_h", "is_flipped_h");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "flip_v"), "set_flip_v", "is_flipped_v");
}
