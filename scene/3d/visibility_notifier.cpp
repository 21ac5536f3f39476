/*
 * Keeps a box registered with the spatial index of its world and turns the index's reports about
 * single cameras into signals. Entering a world adds the box, moving or resizing updates it, and
 * leaving removes it. The set of cameras decides when the screen signals go out: on the first
 * camera in and the last one out.
 */
#include "scene/3d/visibility_notifier.h"

#include "core/object/class_db.h"
#include "core/object/object_guard.h"
#include "scene/3d/camera.h"
#include "scene/tree/scene_string_names.h"

void VisibilityNotifier::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_ENTER_WORLD:
			// Remembered so that the box is later removed from the same index it was added to.
			indexed_world = get_world();
			FAIL_IF(indexed_world.is_null());
			indexed_world->get_indexer()._notifier_add(this, _get_world_aabb());
			break;
		case NOTIFICATION_EXIT_WORLD: {
			const Ref<World> world = indexed_world;
			// Cleared before the removal, so that an update arriving during it finds no world and
			// leaves the index alone.
			indexed_world = Ref<World>();
			if (world.is_valid()) {
				world->get_indexer()._notifier_remove(this);
			}
		} break;
		case NOTIFICATION_TRANSFORM_CHANGED: _update_index(); break;
	}
}

void VisibilityNotifier::_update_index() {
	// Outside a world a new box is merely stored; entering one registers it as it is then.
	if (indexed_world.is_valid()) {
		indexed_world->get_indexer()._notifier_update(this, _get_world_aabb());
	}
}

void VisibilityNotifier::set_aabb(const AABB &p_aabb) {
	aabb = p_aabb;
	_update_index();
}

void VisibilityNotifier::_enter_camera(Camera *p_camera) {
	FAIL_IF(cameras.has(p_camera));
	cameras.insert(p_camera);
	// A listener may free this node or the camera. Each step after a signal therefore checks the
	// guards first, and a freed camera isn't passed on.
	const ObjectGuard guard(this), camera_guard(p_camera);
	if (cameras.size() == 1) {
		emit_signal(SceneStringNames::get_singleton()->screen_entered);
		if (guard) {
			_screen_enter();
		}
	}
	if (guard && camera_guard) {
		emit_signal(SceneStringNames::get_singleton()->camera_entered, p_camera);
	}
}

void VisibilityNotifier::_exit_camera(Camera *p_camera) {
	FAIL_IF(!cameras.has(p_camera));
	// Taken out before the signal, so that listeners who ask `is_on_screen` get the new answer.
	cameras.erase(p_camera);
	const ObjectGuard guard(this);
	emit_signal(SceneStringNames::get_singleton()->camera_exited, p_camera);
	// Checked after the signal, as a listener may have changed the set meanwhile.
	if (guard && cameras.empty()) {
		emit_signal(SceneStringNames::get_singleton()->screen_exited);
		if (guard) {
			_screen_exit();
		}
	}
}

void VisibilityNotifier::_bind_methods() {
	ClassDB::bind_method({ "set_aabb", "rect" }, &VisibilityNotifier::set_aabb);
	ClassDB::bind_method({ "get_aabb" }, &VisibilityNotifier::get_aabb);
	ClassDB::bind_method({ "is_on_screen" }, &VisibilityNotifier::is_on_screen);

	BIND_PROPERTY(PropertyInfo(Variant::AABB, "aabb"), "set_aabb", "get_aabb");

	BIND_SIGNAL(MethodInfo("camera_entered", PropertyInfo(Variant::OBJECT, "camera", PROPERTY_HINT_RESOURCE_TYPE, "Camera")));
	BIND_SIGNAL(MethodInfo("camera_exited", PropertyInfo(Variant::OBJECT, "camera", PROPERTY_HINT_RESOURCE_TYPE, "Camera")));
	BIND_SIGNAL(MethodInfo("screen_entered"));
	BIND_SIGNAL(MethodInfo("screen_exited"));
}
