/*
 * Steps through a list of textures by pointing one server texture, the proxy, at the current
 * frame's. The server's signal before drawing runs _update_proxy, which adds the time passed,
 * moves current_frame on and redirects the proxy. Setters only change the shared state under the
 * write lock; the proxy follows at the next update. Questions about size, pixels or flags go
 * through _ask_current to the current frame's texture under the read lock.
 */
#include "scene/textures/animated_texture.h"

#include "core/engine/os.h"
#include "core/object/class_db.h"

// The class registry makes instances, too, to look at their defaults, and may do so without servers.
AnimatedTexture::AnimatedTexture() {
	if (VisualServer *server = VisualServer::get_singleton()) {
		proxy = server->texture_create();
		// Frames go on where nothing else changes, too.
		server->texture_set_force_redraw_if_visible(proxy, true);
		// The signal calls by name, so _update_proxy has to stay bound under this one. Without a
		// server there is no signal, and the frames don't advance.
		server->connect("frame_pre_draw", this, "_update_proxy");
	}
}

AnimatedTexture::~AnimatedTexture() {
	if (VisualServer *server = VisualServer::get_singleton(); server && proxy.is_valid()) {
		server->free(proxy);
	}
}

void AnimatedTexture::_update_proxy() {
	const RWLockWrite lock(rw_lock);
	const uint64_t now = OS::get_singleton()->get_ticks_usec();
	// The first update has nothing to measure from and adds no time. Time also adds up during a
	// pause, which is why there is something to catch up.
	time += prev_ticks == 0 ? 0 : float((now - prev_ticks) / 1000000.0);
	prev_ticks = now;

	const float frame_period = fps == 0 ? 0 : float(1.0 / fps);
	// After a pause it catches up over several drawn frames.
	for (int i = 0; i < frame_count && !pause; ++i) {
		// For example, 3 frames at 4 fps without delays last 0.25 s each. If 0.6 s have come
		// together on frame 0, two steps leave 0.1 s on frame 2. One update makes at most
		// frame_count steps; time left over waits for the next.
		const float limit = frame_period + frames[current_frame].delay_sec;
		if (!(time > limit)) {
			break;
		}
		++current_frame;
		// Not just equal, as a lowered count can leave current_frame well behind it: at 7 with the
		// count now 3, the step to 8 ends on 0, or on 2 with oneshot.
		if (current_frame >= frame_count) {
			current_frame = oneshot ? frame_count - 1 : 0;
		}
		time -= limit;
	}
	// A frame without a texture leaves the proxy on what it showed before.
	if (const Ref<Texture> &texture = frames[current_frame].texture; texture.is_valid()) {
		VisualServer::get_singleton()->texture_set_proxy(proxy, texture->get_rid());
	}
}

void AnimatedTexture::set_frames(int p_frames) {
	FAIL_IF(p_frames < 1 || p_frames > MAX_FRAMES);
	const RWLockWrite lock(rw_lock);
	frame_count = p_frames;
}

int AnimatedTexture::get_frames() const {
	const RWLockRead lock(rw_lock);
	return frame_count;
}

void AnimatedTexture::set_current_frame(int p_frame) {
	const RWLockWrite lock(rw_lock);
	// Checked under the lock, since another thread could change the count between the check and
	// the assignment.
	FAIL_IF(p_frame < 0 || p_frame >= frame_count);
	current_frame = p_frame;
}

int AnimatedTexture::get_current_frame() const {
	const RWLockRead lock(rw_lock);
	return current_frame;
}

void AnimatedTexture::set_pause(bool p_pause) {
	const RWLockWrite lock(rw_lock);
	pause = p_pause;
}

bool AnimatedTexture::get_pause() const {
	const RWLockRead lock(rw_lock);
	return pause;
}

void AnimatedTexture::set_oneshot(bool p_oneshot) {
	const RWLockWrite lock(rw_lock);
	oneshot = p_oneshot;
}

bool AnimatedTexture::get_oneshot() const {
	const RWLockRead lock(rw_lock);
	return oneshot;
}

void AnimatedTexture::set_fps(float p_fps) {
	FAIL_IF(p_fps < 0 || p_fps >= 1000);
	const RWLockWrite lock(rw_lock);
	fps = p_fps;
}

float AnimatedTexture::get_fps() const {
	const RWLockRead lock(rw_lock);
	return fps;
}

bool AnimatedTexture::stands_on(const Texture *p_texture) const {
	if (p_texture == this) {
		return true;
	}
	const RWLockRead lock(rw_lock);
	// Goes through all MAX_FRAMES slots, also those not in use now, as a higher count brings them
	// back without another check.
	for (const Frame &frame : frames) {
		if (frame.texture.is_valid() && frame.texture->stands_on(p_texture)) {
			return true;
		}
	}
	return false;
}

void AnimatedTexture::set_frame_texture(int p_frame, const Ref<Texture> &p_texture) {
	FAIL_IF(p_texture == this);
	FAIL_INDEX(p_frame, MAX_FRAMES);
	// Without this test, two textures that hold each other could pass a question such as stands_on
	// back and forth without end.
	FAIL_IF(p_texture.is_valid() && p_texture->stands_on(this), "The texture shows this one.");
	// Lives until the lock is free again.
	Ref<Texture> previous = p_texture;
	const RWLockWrite lock(rw_lock);
	// Now previous holds the old texture. If that was the last reference, the texture ends after
	// the lock, as locals go in reverse order.
	SWAP(frames[p_frame].texture, previous);
}

Ref<Texture> AnimatedTexture::get_frame_texture(int p_frame) const {
	FAIL_INDEX_V(p_frame, MAX_FRAMES, Ref<Texture>());
	const RWLockRead lock(rw_lock);
	return frames[p_frame].texture;
}

void AnimatedTexture::set_frame_delay(int p_frame, float p_delay) {
	FAIL_INDEX(p_frame, MAX_FRAMES);
	const RWLockWrite lock(rw_lock);
	frames[p_frame].delay_sec = p_delay;
}

float AnimatedTexture::get_frame_delay(int p_frame) const {
	FAIL_INDEX_V(p_frame, MAX_FRAMES, 0);
	const RWLockRead lock(rw_lock);
	return frames[p_frame].delay_sec;
}

// Holds the read lock while the question runs, so that no setter can swap the texture out
// meanwhile. The answer is returned by value, and its type comes from the default, hence 0u for
// the flags.
template <typename T, typename F>
T AnimatedTexture::_ask_current(T p_default, F p_question) const {
	const RWLockRead lock(rw_lock);
	const Ref<Texture> &texture = frames[current_frame].texture;
	return texture.is_valid() ? p_question(*texture.ptr()) : p_default;
}

int AnimatedTexture::get_width() const {
	return _ask_current(1, [](const Texture &p_texture) { return p_texture.get_width(); });
}

int AnimatedTexture::get_height() const {
	return _ask_current(1, [](const Texture &p_texture) { return p_texture.get_height(); });
}

bool AnimatedTexture::is_pixel_opaque(int p_x, int p_y) const {
	return _ask_current(true, [=](const Texture &p_texture) { return p_texture.is_pixel_opaque(p_x, p_y); });
}

bool AnimatedTexture::has_alpha() const {
	return _ask_current(false, [](const Texture &p_texture) { return p_texture.has_alpha(); });
}

uint32_t AnimatedTexture::get_flags() const {
	return _ask_current(0u, [](const Texture &p_texture) { return p_texture.get_flags(); });
}

Ref<Image> AnimatedTexture::get_data() const {
	return _ask_current(Ref<Image>(), [](const Texture &p_texture) { return p_texture.get_data(); });
}

// Frames that aren't in use are neither saved nor shown.
void AnimatedTexture::validate_property_info(PropertyInfo &r_property) const {
	Texture::validate_property_info(r_property);
	// The name "frame_12/texture" is cut at the slash, then at the underscore, and gives 12; with
	// 12 frames in use it is hidden, while frame_11 stays. The property "frames" has no underscore
	// and passes.
	if (r_property.name.begins_with("frame_") && r_property.name.get_slicec('/', 0).get_slicec('_', 1).to_int() >= get_frames()) {
		r_property.usage = 0;
	}
}

void AnimatedTexture::_bind_methods() {
	ClassDB::bind_method({ "set_frames", "frames" }, &AnimatedTexture::set_frames);
	ClassDB::bind_method({ "get_frames" }, &AnimatedTexture::get_frames);
	ClassDB::bind_method({ "set_current_frame", "frame" }, &AnimatedTexture::set_current_frame);
	ClassDB::bind_method({ "get_current_frame" }, &AnimatedTexture::get_current_frame);
	ClassDB::bind_method({ "set_pause", "pause" }, &AnimatedTexture::set_pause);
	ClassDB::bind_method({ "get_pause" }, &AnimatedTexture::get_pause);
	ClassDB::bind_method({ "set_oneshot", "oneshot" }, &AnimatedTexture::set_oneshot);
	ClassDB::bind_method({ "get_oneshot" }, &AnimatedTexture::get_oneshot);
	ClassDB::bind_method({ "set_fps", "fps" }, &AnimatedTexture::set_fps);
	ClassDB::bind_method({ "get_fps" }, &AnimatedTexture::get_fps);
	ClassDB::bind_method({ "set_frame_texture", "frame", "texture" }, &AnimatedTexture::set_frame_texture);
	ClassDB::bind_method({ "get_frame_texture", "frame" }, &AnimatedTexture::get_frame_texture);
	ClassDB::bind_method({ "set_frame_delay", "frame", "delay" }, &AnimatedTexture::set_frame_delay);
	ClassDB::bind_method({ "get_frame_delay", "frame" }, &AnimatedTexture::get_frame_delay);
	ClassDB::bind_method({ "_update_proxy" }, &AnimatedTexture::_update_proxy);

	BIND_PROPERTY(PropertyInfo(Variant::INT, "frames", PROPERTY_HINT_RANGE, "1," + itos(MAX_FRAMES), PROPERTY_USAGE_DEFAULT | 1 << 16),
			"set_frames", "get_frames");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "current_frame", PROPERTY_HINT_NONE, "", 0), "set_current_frame", "get_current_frame");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "pause"), "set_pause", "get_pause");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "oneshot"), "set_oneshot", "get_oneshot");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "fps", PROPERTY_HINT_RANGE, "0,1024,0.1"), "set_fps", "get_fps");
	static constexpr uint32_t FRAME_USAGE = PROPERTY_USAGE_DEFAULT | PROPERTY_USAGE_ENGINE_INTERNAL;
	// The index goes along with each property, so one setter and getter serve every slot. All
	// slots are bound, and validate_property_info hides those past the count.
	for (int i = 0; i < MAX_FRAMES; ++i) {
		const String prefix = "frame_" + itos(i);
		BIND_PROPERTY(PropertyInfo(Variant::OBJECT, prefix + "/texture", PROPERTY_HINT_RESOURCE_TYPE, "Texture", FRAME_USAGE),
				"set_frame_texture", "get_frame_texture", i);
		BIND_PROPERTY(PropertyInfo(Variant::REAL, prefix + "/delay_sec", PROPERTY_HINT_RANGE, "0.0,16.0,0.01", FRAME_USAGE),
				"set_frame_delay", "get_frame_delay", i);
	}
	BIND_CONSTANT(MAX_FRAMES);
}
