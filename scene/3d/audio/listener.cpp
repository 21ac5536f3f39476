/*
 * Lets a node take the place of the camera as the ear of its viewport. In the tree the viewport
 * decides which listener is current; outside it, `current` only remembers the wish, which is
 * carried out on entering a world. The property "current" goes through the same two methods as
 * scripts do.
 */
#include "scene/3d/audio/listener.h"

#include "core/object/class_db.h"
#include "scene/viewport/viewport.h"

void Listener::_notification(int p_what) {
	if (!is_inside_tree()) {
		return;
	}
	switch (p_what) {
		case NOTIFICATION_ENTER_WORLD:
			// Registering comes first in the condition, so it happens even when `current` is
			// already set.
			if (get_viewport()->register_listener(this) || current) {
				make_current();
			}
			break;
		case NOTIFICATION_EXIT_WORLD: {
			const bool was_current = is_current();
			if (was_current) {
				clear_current();
			}
			// `clear_current` has just unset the flag. Restoring it makes the listener current
			// again when it next enters a world.
			current = was_current;
			get_viewport()->unregister_listener(this);
		} break;
	}
}

void Listener::make_current() {
	current = true;
	if (is_inside_tree()) {
		get_viewport()->set_current_listener(this);
	}
}

void Listener::clear_current() {
	current = false;
	// A listener that isn't the current one only drops its wish and leaves the viewport alone.
	if (is_inside_tree() && get_viewport()->get_listener() == this) {
		get_viewport()->set_current_listener(nullptr);
		get_viewport()->make_next_listener_current(this);
	}
}

bool Listener::is_current() const { return is_inside_tree() ? get_viewport()->get_listener() == this : current; }

Transform Listener::get_listener_transform() const {
	const Transform transform = get_global_transform();
	// Mirroring and scale are removed, so only the rotation and the place remain.
	return Transform(transform.basis.unmirrored().orthonormalized(), transform.origin);
}

bool Listener::_set(const StringName &p_name, const Variant &p_value) {
	if (p_name != "current") {
		return false;
	}
	if (p_value) {
		make_current();
	} else {
		clear_current();
	}
	return true;
}

bool Listener::_get(const StringName &p_name, Variant &r_value) const {
	if (p_name != "current") {
		return false;
	}
	r_value = is_current();
	return true;
}

void Listener::_get_property_list(List<PropertyInfo> *p_list) const { p_list->push_back(PropertyInfo(Variant::BOOL, "current")); }

void Listener::_bind_methods() {
	ClassDB::bind_method({ "make_current" }, &Listener::make_current);
	ClassDB::bind_method({ "clear_current" }, &Listener::clear_current);
	ClassDB::bind_method({ "is_current" }, &Listener::is_current);
	ClassDB::bind_method({ "get_listener_transform" }, &Listener::get_listener_transform);
}
