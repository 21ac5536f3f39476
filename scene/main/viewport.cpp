/*
 * Gives a part of the tree its size and passes input on to its nodes. The own size and the
 * override meet in get_visible_rect, and set_size and set_size_override send size_changed. Input
 * goes out through tree groups whose names carry the viewport's instance id, which keeps it apart
 * from that of other viewports. Whether an event is handled is kept by the tree, so its viewports
 * share the answer. Outside a tree, input is ignored.
 */
#include "scene/main/viewport.h"

#include "core/os/input_event.h"
#include "core/os/os.h"
#include "scene/main/scene_string_names.h"
#include "scene/main/scene_tree.h"

void Viewport::_bind_methods() {
	ClassDB::bind_method({ "set_size", "size" }, &Viewport::set_size);
	ClassDB::bind_method({ "get_size" }, &Viewport::get_size);
	// The defaults fill the last two parameters, so a script may call this with enable alone.
	ClassDB::bind_method({ "set_size_override", "enable", "size", "margin" }, &Viewport::set_size_override, Vector2(-1, -1), Vector2());
	ClassDB::bind_method({ "is_size_override_enabled" }, &Viewport::is_size_override_enabled);
	ClassDB::bind_method({ "get_size_override" }, &Viewport::get_size_override);
	ClassDB::bind_method({ "set_size_override_stretch", "enabled" }, &Viewport::set_size_override_stretch);
	ClassDB::bind_method({ "is_size_override_stretch_enabled" }, &Viewport::is_size_override_stretch_enabled);
	ClassDB::bind_method({ "get_visible_rect" }, &Viewport::get_visible_rect);
	ClassDB::bind_method({ "set_input_as_handled" }, &Viewport::set_input_as_handled);
	ClassDB::bind_method({ "is_input_handled" }, &Viewport::is_input_handled);
	ClassDB::bind_method({ "_vp_input", "event" }, &Viewport::_vp_input);
	ClassDB::bind_method({ "_vp_unhandled_input", "event" }, &Viewport::_vp_unhandled_input);
	ClassDB::bind_method({ "_vp_input_text", "text" }, &Viewport::_vp_input_text);

	BIND_PROPERTY(PropertyInfo(Variant::VECTOR2, "size"), "set_size", "get_size");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "size_override_stretch"), "set_size_override_stretch", "is_size_override_stretch_enabled");
	BIND_SIGNAL(MethodInfo("size_changed"));
}

void Viewport::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_ENTER_TREE: add_to_group("_viewports"); break;
		case NOTIFICATION_EXIT_TREE: remove_from_group("_viewports"); break;
	}
}

void Viewport::set_size(const Vector2 &p_size) {
	// Compared after rounding down: going from (100, 50) to (100.7, 50.2) changes nothing and
	// sends no signal.
	if (size != p_size.floor()) {
		size = p_size.floor();
		emit_signal("size_changed");
	}
}

void Viewport::set_size_override(bool p_enable, const Vector2 &p_size, const Vector2 &p_margin) {
	if (size_override == p_enable && size_override_size == p_size) {
		return;
	}
	size_override = p_enable;
	// The default (-1, -1) keeps the stored size, so an override of (320, 240) can be switched off
	// and on again without naming it anew.
	if (p_size.x >= 0 || p_size.y >= 0) {
		size_override_size = p_size;
	}
	size_override_margin = p_margin;
	emit_signal("size_changed");
}

Rect2 Viewport::get_visible_rect() const {
	const Vector2 seen = size_override ? size_override_size : size;
	// A size of exactly (0, 0) falls back to the window's, also for an override; (0, 50) is taken
	// as it is.
	return Rect2(Vector2(), seen == Vector2() ? OS::get_singleton()->get_window_size() : seen);
}

void Viewport::_vp_input(const Ref<InputEvent> &p_event) {
	if (is_inside_tree()) {
		get_tree()->_call_input_pause("_vp_input" + uitos(get_instance_id()), SceneStringNames::get_singleton()->_input, p_event);
	}
}

void Viewport::_vp_unhandled_input(const Ref<InputEvent> &p_event) {
	if (!is_inside_tree()) {
		return;
	}
	const SceneStringNames &names = *SceneStringNames::get_singleton();
	const String id = uitos(get_instance_id());
	get_tree()->_call_input_pause("_vp_unhandled_input" + id, names._unhandled_input, p_event);
	// Keys get a second round if the first left them unhandled; for id 42 that is the group
	// _vp_unhandled_key_input42.
	if (!get_tree()->is_input_handled() && cast_to<InputEventKey>(p_event.ptr())) {
		get_tree()->_call_input_pause("_vp_unhandled_key_input" + id, names._unhandled_key_input, p_event);
	}
}

void Viewport::set_input_as_handled() {
	if (is_inside_tree()) {
		get_tree()->set_input_as_handled();
	}
}

bool Viewport::is_input_handled() const { return is_inside_tree() && get_tree()->is_input_handled(); }
