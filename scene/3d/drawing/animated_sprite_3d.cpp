#include "scene/3d/drawing/animated_sprite_3d.h"

#include "core/object/class_db.h"
#include "core/object/object_guard.h"
#include "scene/tree/scene_string_names.h"

// A mark for outside tools; the engine only carries it.
static constexpr uint32_t PROPERTY_USAGE_BIT_25 = 1 << 25;
// However fast an animation is, it shows no more in one step of the tree.
static constexpr int MAX_FRAMES_PER_STEP = 4096;

AnimatedSprite3D::AnimatedSprite3D() : animation(SceneStringNames::get_singleton()->_default) {}

void AnimatedSprite3D::_notification(int p_what) {
	if (p_what == NOTIFICATION_INTERNAL_PROCESS) {
		_advance();
	}
}

Ref<Texture> AnimatedSprite3D::_get_texture() const {
	const bool has_frame = _has_animation() && frame >= 0 && frame < frames->get_frame_count(animation);
	return has_frame ? frames->get_frame(animation, frame) : Ref<Texture>();
}

float AnimatedSprite3D::_get_frame_time() const {
	const float speed = _has_animation() ? frames->get_animation_speed(animation) : 0;
	return speed > 0 ? float(1.0 / speed) : 0;
}

void AnimatedSprite3D::_reset_frame_timer() {
	if (playing) {
		frame_time_left = _get_frame_time();
	}
}

void AnimatedSprite3D::_advance() {
	const ObjectGuard guard(this);
	float remaining = get_process_delta_time();
	// Handlers may change anything, so each pass looks at everything anew.
	for (int i = 0; i < MAX_FRAMES_PER_STEP && remaining > 0 && frame >= 0; ++i) {
		const float frame_time = _get_frame_time();
		if (frame_time == 0) {
			return;
		}
		if (frame_time_left <= 0) {
			frame_time_left = frame_time;
			const int last = frames->get_frame_count(animation) - 1;
			if (frame < last) {
				++frame;
			} else {
				frame = frames->get_animation_loop(animation) ? 0 : MAX(last, 0);
				emit_signal(SceneStringNames::get_singleton()->animation_finished);
			}
			if (guard) {
				_queue_update();
				emit_signal(SceneStringNames::get_singleton()->frame_changed);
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

void AnimatedSprite3D::_draw_quad() {
	set_base(RID());
	const Ref<Texture> texture = _get_texture();
	if (texture.is_null() || texture->get_size().x == 0 || texture->get_size().y == 0) {
		return;
	}
	const Vector2i size(texture->get_size());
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

void AnimatedSprite3D::set_sprite_frames(const Ref<SpriteFrames> &p_frames) {
	const StringName &changed = SceneStringNames::get_singleton()->changed;
	if (frames.is_valid()) {
		frames->disconnect(changed, this, "_res_changed");
	}
	frames = p_frames;
	_queue_update();
	if (frames.is_null()) {
		frame = 0;
		_reset_frame_timer();
		return;
	}
	frames->connect(changed, this, "_res_changed");
	_reset_frame_timer();
	set_frame(frame);
}

void AnimatedSprite3D::set_animation(const StringName &p_animation) {
	if (p_animation != animation) {
		animation = p_animation;
		_reset_frame_timer();
		_queue_update();
		set_frame(0);
	}
}

void AnimatedSprite3D::set_frame(int p_frame) {
	if (frames.is_null()) {
		return;
	}
	if (frames->has_animation(animation)) {
		p_frame = MIN(p_frame, frames->get_frame_count(animation) - 1);
	}
	p_frame = MAX(p_frame, 0);
	if (p_frame != frame) {
		frame = p_frame;
		_reset_frame_timer();
		_queue_update();
		emit_signal(SceneStringNames::get_singleton()->frame_changed);
	}
}

void AnimatedSprite3D::_res_changed() {
	_queue_update();
	set_frame(frame);
}

void AnimatedSprite3D::_set_playing(bool p_playing) {
	if (p_playing != playing) {
		playing = p_playing;
		_reset_frame_timer();
		set_process_internal(playing);
	}
}

void AnimatedSprite3D::play(const StringName &p_animation) {
	const ObjectGuard guard(this);
	if (p_animation != StringName()) {
		set_animation(p_animation);
	}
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
			names.insert(0, animation);
		}
		r_property.hint = PROPERTY_HINT_ENUM;
		r_property.hint_string = String(",").join(names);
	} else if (r_property.name == "frame") {
		r_property.hint = PROPERTY_HINT_RANGE;
		if (const int count = _has_animation() ? frames->get_frame_count(animation) : 0; count > 1) {
			r_property.hint_string = "0," + itos(count - 1) + ",1";
		}
		r_property.usage |= PROPERTY_USAGE_BIT_25;
	}
}

void AnimatedSprite3D::_bind_methods() {
	ClassDB::bind_method({ "set_sprite_frames", "sprite_frames" }, &AnimatedSprite3D::set_sprite_frames);
	ClassDB::bind_method({ "get_sprite_frames" }, &AnimatedSprite3D::get_sprite_frames);
	ClassDB::bind_method({ "set_animation", "animation" }, &AnimatedSprite3D::set_animation);
	ClassDB::bind_method({ "get_animation" }, &AnimatedSprite3D::get_animation);
	ClassDB::bind_method({ "_set_playing", "playing" }, &AnimatedSprite3D::_set_playing);
	ClassDB::bind_method({ "_is_playing" }, &AnimatedSprite3D::_is_playing);
	ClassDB::bind_method({ "play", "anim" }, &AnimatedSprite3D::play, StringName());
	ClassDB::bind_method({ "stop" }, &AnimatedSprite3D::stop);
	ClassDB::bind_method({ "is_playing" }, &AnimatedSprite3D::is_playing);
	ClassDB::bind_method({ "set_frame", "frame" }, &AnimatedSprite3D::set_frame);
	ClassDB::bind_method({ "get_frame" }, &AnimatedSprite3D::get_frame);
	ClassDB::bind_method({ "_res_changed" }, &AnimatedSprite3D::_res_changed);

	BIND_SIGNAL(MethodInfo("frame_changed"));
	BIND_SIGNAL(MethodInfo("animation_finished"));

	BIND_PROPERTY(
			PropertyInfo(Variant::OBJECT, "frames", PROPERTY_HINT_RESOURCE_TYPE, "SpriteFrames"), "set_sprite_frames", "get_sprite_frames");
	BIND_PROPERTY(PropertyInfo(Variant::STRING, "animation"), "set_animation", "get_animation");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "frame"), "set_frame", "get_frame");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "playing"), "_set_playing", "_is_playing");
}
