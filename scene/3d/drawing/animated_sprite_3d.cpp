/*
 * Shows the current frame of an animation as a flat quad in space. Each internal process
 * notification calls the inherited `_advance`; the overrides here tell the base class how long a
 * frame lasts and which one follows. `_get_texture` turns the animation and frame into a texture,
 * which both drawing and the item rectangle use.
 */
#include "scene/3d/drawing/animated_sprite_3d.h"

void AnimatedSprite3D::_notification(int p_what) {
	if (p_what == NOTIFICATION_INTERNAL_PROCESS) {
		_advance();
	}
}

Ref<Texture> AnimatedSprite3D::_get_texture() const {
	// The frame is checked against the current animation, so an index outside it gives a null
	// texture, which both callers handle.
	const bool has_frame = _has_animation() && frame >= 0 && frame < frames->get_frame_count(animation);
	return has_frame ? frames->get_frame(animation, frame) : Ref<Texture>();
}

// The inverse of the speed: 5 gives 0.2. Without an animation, or with a speed of zero or less, it
// is 0.
float AnimatedSprite3D::_get_frame_time() const {
	const float speed = _has_animation() ? frames->get_animation_speed(animation) : 0;
	return speed > 0 ? float(1.0 / speed) : 0;
}

// Returns true when the animation has reached its end, whether it wraps or stays. With three
// frames, 0 goes to 1 and 1 to 2 with false; from 2 it returns true, at 0 if it loops and still at
// 2 if not.
bool AnimatedSprite3D::_go_to_next_frame() {
	const int last = frames->get_frame_count(animation) - 1;
	if (frame < last) {
		++frame;
		return false;
	}
	// Without frames `last` is -1, and MAX keeps the index at 0.
	frame = frames->get_animation_loop(animation) ? 0 : MAX(last, 0);
	return true;
}

void AnimatedSprite3D::_draw_quad() {
	// Emptied first, so that the early return leaves no quad of an earlier frame.
	set_base(RID());
	const Ref<Texture> texture = _get_texture();
	if (texture.is_null() || texture->get_size().x == 0 || texture->get_size().y == 0) {
		return;
	}
	const Vector2i size(texture->get_size());
	// The half is taken in whole numbers: a width of 5 moves the quad left by 2, not 2.5.
	_write_quad(texture, Rect2(is_centered() ? get_offset() - Vector2(size / 2) : get_offset(), Vector2(size)),
			Rect2(Vector2(), Vector2(size)), -1);
}

Rect2 AnimatedSprite3D::get_item_rect() const {
	const Ref<Texture> texture = _get_texture();
	if (texture.is_null() || animation == StringName()) {
		return Rect2(0, 0, 1, 1);
	}
	const Vector2i size(texture->get_size());
	return Rect2(is_centered() ? get_offset() - Vector2(size / 2) : get_offset(), size == Vector2i() ? Vector2(1, 1) : Vector2(size));
}

void AnimatedSprite3D::set_animation(const StringName &p_animation) {
	if (p_animation != animation) {
		animation = p_animation;
		// The new name is already stored here, so what follows works on the new animation.
		_restart_frame_time();
		_queue_update();
		set_frame(0);
	}
}

void AnimatedSprite3D::play(const StringName &p_animation) {
	const ObjectGuard guard(this);
	if (p_animation != StringName()) {
		set_animation(p_animation);
	}
	// Changing the animation may end this object's life; the guard then keeps `_set_playing` from
	// touching it.
	if (guard) {
		_set_playing(true);
	}
}

// The player has no text for missing frames, only its place in the list.
String AnimatedSprite3D::get_configuration_warning() const {
	const String warning = SpriteBase3D::get_configuration_warning();
	return frames.is_null() && !warning.empty() ? warning + "\n\n" : warning;
}

void AnimatedSprite3D::validate_property_info(PropertyInfo &r_property) const {
	if (frames.is_null()) {
		return;
	}
	if (r_property.name == "animation") {
		Vector<String> names = frames->get_animation_names();
		names.sort();
		if (!names.has(animation)) {
			// Put in after sorting, so a name that the resource lacks comes first: "swim" before
			// "run,walk".
			names.insert(0, animation);
		}
		r_property.hint = PROPERTY_HINT_ENUM;
		r_property.hint_string = String(",").join(names);
	} else if (r_property.name == "frame") {
		_describe_frames(r_property);
	}
}

void AnimatedSprite3D::_bind_methods() {
	constexpr InheritedMethodBinder<AnimatedSprite3D> bind_inherited;
	bind_inherited({ "set_sprite_frames", "sprite_frames" }, &AnimatedSprite3D::set_sprite_frames);
	bind_inherited({ "get_sprite_frames" }, &AnimatedSprite3D::get_sprite_frames);
	ClassDB::bind_method({ "set_animation", "animation" }, &AnimatedSprite3D::set_animation);
	bind_inherited({ "get_animation" }, &AnimatedSprite3D::get_animation);
	bind_inherited({ "_set_playing", "playing" }, &AnimatedSprite3D::_set_playing);
	bind_inherited({ "_is_playing" }, &AnimatedSprite3D::_is_playing);
	ClassDB::bind_method({ "play", "anim" }, &AnimatedSprite3D::play, StringName());
	bind_inherited({ "stop" }, &AnimatedSprite3D::stop);
	bind_inherited({ "is_playing" }, &AnimatedSprite3D::is_playing);
	bind_inherited({ "set_frame", "frame" }, &AnimatedSprite3D::set_frame);
	bind_inherited({ "get_frame" }, &AnimatedSprite3D::get_frame);
	bind_inherited({ "_res_changed" }, &AnimatedSprite3D::_res_changed);

	BIND_SIGNAL(MethodInfo("frame_changed"));
	BIND_SIGNAL(MethodInfo("animation_finished"));

	BIND_PROPERTY(
			PropertyInfo(Variant::OBJECT, "frames", PROPERTY_HINT_RESOURCE_TYPE, "SpriteFrames"), "set_sprite_frames", "get_sprite_frames");
	BIND_PROPERTY(PropertyInfo(Variant::STRING, "animation"), "set_animation", "get_animation");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "frame"), "set_frame", "get_frame");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "playing"), "_set_playing", "_is_playing");
}
