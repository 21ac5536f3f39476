/*
 * Connects a part of the tree with the rendering server, a 2D world, its sound listeners and its
 * input. On entering the tree a viewport registers with its world and attaches the world's canvas,
 * and on leaving it undoes both; changing the world in between does the same two steps around the
 * swap. The attached canvas is set only while there is something on the server to update, so it
 * decides whether later changes are sent or just remembered. Input is passed on through groups
 * named after the viewport's instance id.
 */
#include "scene/tree/viewport.h"

#include "core/engine/os.h"
#include "core/input/input_event.h"
#include "scene/3d/audio/listener.h"
#include "scene/tree/scene_string_names.h"
#include "scene/tree/scene_tree.h"
#include "scene/worlds/world_2d.h"
#include "servers/visual/visual_server.h"

Viewport::Viewport() : world_2d(memnew(World2D)) {
	if (VisualServer *server = VisualServer::get_singleton()) {
		// Without a server the id stays invalid, and _enter_world_2d then attaches nothing.
		viewport = server->viewport_create();
	}
}

Viewport::~Viewport() {
	if (VisualServer *server = VisualServer::get_singleton()) {
		server->free(viewport);
	}
}

void Viewport::_bind_methods() {
	ClassDB::bind_method({ "set_size", "size" }, &Viewport::set_size);
	ClassDB::bind_method({ "get_size" }, &Viewport::get_size);
	ClassDB::bind_method({ "set_size_override", "enable", "size", "margin" }, &Viewport::set_size_override, Vector2(-1, -1), Vector2());
	ClassDB::bind_method({ "is_size_override_enabled" }, &Viewport::is_size_override_enabled);
	ClassDB::bind_method({ "get_size_override" }, &Viewport::get_size_override);
	ClassDB::bind_method({ "set_size_override_stretch", "enabled" }, &Viewport::set_size_override_stretch);
	ClassDB::bind_method({ "is_size_override_stretch_enabled" }, &Viewport::is_size_override_stretch_enabled);
	ClassDB::bind_method({ "set_world_2d", "world_2d" }, &Viewport::set_world_2d);
	ClassDB::bind_method({ "get_world_2d" }, &Viewport::get_world_2d);
	ClassDB::bind_method({ "find_world_2d" }, &Viewport::find_world_2d);
	ClassDB::bind_method({ "set_canvas_transform", "xform" }, &Viewport::set_canvas_transform);
	ClassDB::bind_method({ "get_canvas_transform" }, &Viewport::get_canvas_transform);
	ClassDB::bind_method({ "set_global_canvas_transform", "xform" }, &Viewport::set_global_canvas_transform);
	ClassDB::bind_method({ "get_global_canvas_transform" }, &Viewport::get_global_canvas_transform);
	ClassDB::bind_method({ "get_final_transform" }, &Viewport::get_final_transform);
	ClassDB::bind_method({ "get_viewport_rid" }, &Viewport::get_viewport_rid);
	ClassDB::bind_method({ "get_visible_rect" }, &Viewport::get_visible_rect);
	ClassDB::bind_method({ "set_as_audio_listener", "enable" }, &Viewport::set_as_audio_listener);
	ClassDB::bind_method({ "is_audio_listener" }, &Viewport::is_audio_listener);
	ClassDB::bind_method({ "set_as_audio_listener_2d", "enable" }, &Viewport::set_as_audio_listener_2d);
	ClassDB::bind_method({ "is_audio_listener_2d" }, &Viewport::is_audio_listener_2d);
	ClassDB::bind_method({ "set_input_as_handled" }, &Viewport::set_input_as_handled);
	ClassDB::bind_method({ "is_input_handled" }, &Viewport::is_input_handled);
	// These handlers are private, and binding them makes them callable by name.
	ClassDB::bind_method({ "_vp_input", "event" }, &Viewport::_vp_input);
	ClassDB::bind_method({ "_vp_unhandled_input", "event" }, &Viewport::_vp_unhandled_input);
	ClassDB::bind_method({ "_vp_input_text", "text" }, &Viewport::_vp_input_text);

	BIND_PROPERTY(PropertyInfo(Variant::VECTOR2, "size"), "set_size", "get_size");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "size_override_stretch"), "set_size_override_stretch", "is_size_override_stretch_enabled");
	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "world_2d", PROPERTY_HINT_RESOURCE_TYPE, "World2D", 0), "set_world_2d", "get_world_2d");
	BIND_GROUP("Audio Listener", "audio_listener_");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "audio_listener_enable_2d"), "set_as_audio_listener_2d", "is_audio_listener_2d");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "audio_listener_enable_3d"), "set_as_audio_listener", "is_audio_listener");
	BIND_PROPERTY(PropertyInfo(Variant::TRANSFORM2D, "canvas_transform", PROPERTY_HINT_NONE, "", 0), "set_canvas_transform",
			"get_canvas_transform");
	BIND_PROPERTY(PropertyInfo(Variant::TRANSFORM2D, "global_canvas_transform", PROPERTY_HINT_NONE, "", 0), "set_global_canvas_transform",
			"get_global_canvas_transform");
	BIND_SIGNAL(MethodInfo("size_changed"));
}

void Viewport::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_ENTER_TREE:
			// The topmost viewport has none above it and keeps null here.
			parent = get_parent() ? get_parent()->get_viewport() : nullptr;
			_enter_world_2d();
			add_to_group("_viewports");
			break;
		case NOTIFICATION_EXIT_TREE:
			_exit_world_2d();
			remove_from_group("_viewports");
			break;
		case NOTIFICATION_READY:
			// A listener that has become current before this point stays so.
			if (!listener) {
				_choose_listener();
			}
			break;
	}
}

void Viewport::set_size(const Vector2 &p_size) {
	// Sizes are whole pixels: after 100, a request for 100.7 changes nothing and emits no signal.
	if (size != p_size.floor()) {
		size = p_size.floor();
		// Before the signal, so that receivers already read the new transform.
		_update_stretch_transform();
		emit_signal("size_changed");
	}
}

void Viewport::set_size_override(bool p_enable, const Vector2 &p_size, const Vector2 &p_margin) {
	if (size_override == p_enable && size_override_size == p_size) {
		return;
	}
	size_override = p_enable;
	// The default of (-1, -1) keeps the earlier size, so the override can be switched off and on
	// without giving it again.
	if (p_size.x >= 0 || p_size.y >= 0) {
		size_override_size = p_size;
	}
	size_override_margin = p_margin;
	_update_stretch_transform();
	emit_signal("size_changed");
}

void Viewport::set_size_override_stretch(bool p_enable) {
	if (size_override_stretch != p_enable) {
		size_override_stretch = p_enable;
		_update_stretch_transform();
	}
}

void Viewport::_update_stretch_transform() {
	// Stays the identity unless both the override and its stretching are on.
	stretch_transform = Transform2D();
	if (size_override_stretch && size_override) {
		// The margin lies on both sides of the content. A size of 1000x600 with an override of
		// 400x200 and a margin of 50x50 gives 1000/500 and 600/300, a scale of 2. The content then
		// starts at (100, 100) and ends at (900, 500).
		const Vector2 scale = size / (size_override_size + size_override_margin * 2);
		stretch_transform.scale(scale);
		stretch_transform.set_origin(scale * size_override_margin);
	}
}

Rect2 Viewport::get_visible_rect() const {
	const Vector2 seen = size_override ? size_override_size : size;
	// A size of zero counts as not set, and the window's size stands in for it.
	return Rect2(Vector2(), seen == Vector2() ? OS::get_singleton()->get_window_size() : seen);
}

void Viewport::set_world_2d(const Ref<World2D> &p_world_2d) {
	if (world_2d == p_world_2d) {
		return;
	}
	// Refused with a warning, and the present world stays: a viewport doesn't share the world of
	// the one above it.
	if (parent && parent->find_world_2d() == p_world_2d) {
		PRINT_WARNING("Unable to use parent world as world_2d");
		return;
	}
	if (is_inside_tree()) {
		// Must happen while world_2d is still the old world, as that is where the viewport is
		// registered.
		_exit_world_2d();
	}
	if (p_world_2d.is_valid()) {
		world_2d = p_world_2d;
	} else {
		PRINT_WARNING("Invalid world");
		// A null argument gives a fresh world, so other methods can use world_2d without a check.
		world_2d = Ref<World2D>(memnew(World2D));
	}
	if (is_inside_tree()) {
		// Outside the tree the new world is only held, and gets attached when the viewport enters.
		_enter_world_2d();
	}
}

void Viewport::_enter_world_2d() {
	world_2d->register_viewport(this);
	// Empty without a server-side viewport, which keeps the server calls here and in the other
	// methods from being reached.
	attached_canvas = viewport.is_valid() ? world_2d->get_canvas() : RID();
	if (attached_canvas.is_valid()) {
		VisualServer::get_singleton()->viewport_attach_canvas(viewport, attached_canvas);
		// The transform may have been set while no canvas was attached, so it is sent with each
		// new one.
		VisualServer::get_singleton()->viewport_set_canvas_transform(viewport, attached_canvas, canvas_transform);
	}
}

void Viewport::_exit_world_2d() {
	if (attached_canvas.is_valid()) {
		// Cleared along with the removal, so that a later set_canvas_transform doesn't address a
		// canvas no longer shown.
		VisualServer::get_singleton()->viewport_remove_canvas(viewport, std::exchange(attached_canvas, RID()));
	}
	world_2d->remove_viewport(this);
}

void Viewport::set_canvas_transform(const Transform2D &p_transform) {
	canvas_transform = p_transform;
	if (attached_canvas.is_valid()) {
		VisualServer::get_singleton()->viewport_set_canvas_transform(viewport, attached_canvas, canvas_transform);
	}
}

Ref<World2D> Viewport::get_world_2d() const { return world_2d; }
// The same as get_world_2d, since a viewport has its own world and needn't search above.
Ref<World2D> Viewport::find_world_2d() const { return world_2d; }

bool Viewport::register_listener(Listener *p_listener) {
	listeners.insert(p_listener);
	// Registering the same listener twice counts once, so a lone one gets true again.
	return listeners.size() == 1;
}

void Viewport::unregister_listener(Listener *p_listener) {
	listeners.erase(p_listener);
	if (listener == p_listener) {
		// No successor is chosen here; make_next_listener_current does that.
		listener = nullptr;
	}
}

void Viewport::make_next_listener_current(const Listener *p_excluded) {
	for (Listener *other : listeners) {
		// Checked every round, so the search ends once a candidate has become current. It also
		// means that nothing happens while there is still a current listener.
		if (listener) {
			return;
		}
		if (other != p_excluded && other->is_inside_tree()) {
			other->make_current();
		}
	}
}

void Viewport::_choose_listener() {
	Listener *first = nullptr;
	for (Listener *other : listeners) {
		// The set isn't in tree order, so the listeners are compared to find the one that comes
		// first in the tree.
		if (!first || first->is_greater_than(other)) {
			first = other;
		}
	}
	if (first) {
		first->make_current();
	}
}

void Viewport::_vp_input(const Ref<InputEvent> &p_event) {
	if (is_inside_tree()) {
		// The id in the group's name limits the event to this viewport: with id 57 it goes to
		// "_vp_input57".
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
	// Key handlers come second and get only key events that no unhandled-input handler has marked
	// as handled.
	if (!get_tree()->is_input_handled() && cast_to<InputEventKey>(p_event.ptr())) {
		get_tree()->_call_input_pause("_vp_unhandled_key_input" + id, names._unhandled_key_input, p_event);
	}
}

void Viewport::set_input_as_handled() {
	if (is_inside_tree()) {
		// The mark belongs to the tree, so all its viewports share it. Outside a tree there is
		// nothing to mark, and is_input_handled gives false.
		get_tree()->set_input_as_handled();
	}
}

bool Viewport::is_input_handled() const { return is_inside_tree() && get_tree()->is_input_handled(); }
