/*
 * Enters the rectangle in the index of its 2D world and passes on what the index reports. Each
 * report adds a viewport to `viewports` or removes one; the first and the last of them also cause
 * the screen signals and the hooks for derived classes. Moving the node or setting the rectangle
 * updates the index.
 */
#include "scene/2d/visibility_notifier_2d.h"

#include "core/object/class_db.h"
#include "core/object/object_guard.h"
#include "scene/tree/scene_string_names.h"
#include "scene/viewport/viewport.h"

void VisibilityNotifier2D::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_ENTER_TREE:
			if (!is_inside_tree()) {
				break;
			}
			indexed_world = get_world_2d();
			indexed_world->get_indexer()._notifier_add(this, _get_world_rect());
			break;
		// The rectangle is the same, but its place in the world must be computed anew.
		case NOTIFICATION_TRANSFORM_CHANGED: set_rect(rect); break;
		case NOTIFICATION_EXIT_TREE: _leave_world(); break;
	}
}

// The member is cleared before the notifier is removed, so a receiver that calls `set_rect`
// meanwhile can't update an entry that is going. The local reference keeps the world alive until
// then.
void VisibilityNotifier2D::_leave_world() {
	const Ref<World2D> world = indexed_world;
	indexed_world = Ref<World2D>();
	if (world.is_valid()) {
		world->get_indexer()._notifier_remove(this);
	}
}

void VisibilityNotifier2D::set_rect(const Rect2 &p_rect) {
	rect = p_rect;
	if (indexed_world.is_valid()) {
		indexed_world->get_indexer()._notifier_update(this, _get_world_rect());
	}
}

void VisibilityNotifier2D::_enter_viewport(Viewport *p_viewport) {
	FAIL_IF(viewports.has(p_viewport));
	viewports.insert(p_viewport);
	const ObjectGuard guard(this), viewport_guard(p_viewport);
	// With two viewports the size goes to 1 and then 2, so the screen is entered once. Receivers
	// may free the node or the viewport, hence the two guards.
	if (viewports.size() == 1) {
		emit_signal(SceneStringNames::get_singleton()->screen_entered);
		if (guard) {
			_enter_screen();
		}
	}
	if (guard && viewport_guard) {
		emit_signal(SceneStringNames::get_singleton()->viewport_entered, p_viewport);
	}
}

void VisibilityNotifier2D::_exit_viewport(Viewport *p_viewport) {
	FAIL_IF(!viewports.has(p_viewport));
	viewports.erase(p_viewport);
	const ObjectGuard guard(this);
	emit_signal(SceneStringNames::get_singleton()->viewport_exited, p_viewport);
	// Asked after the signal, so what its receivers changed counts.
	if (guard && viewports.empty()) {
		emit_signal(SceneStringNames::get_singleton()->screen_exited);
		if (guard) {
			_exit_screen();
		}
	}
}

void VisibilityNotifier2D::_bind_methods() {
	ClassDB::bind_method({ "set_rect", "rect" }, &VisibilityNotifier2D::set_rect);
	ClassDB::bind_method({ "get_rect" }, &VisibilityNotifier2D::get_rect);
	ClassDB::bind_method({ "is_on_screen" }, &VisibilityNotifier2D::is_on_screen);

	BIND_PROPERTY(PropertyInfo(Variant::RECT2, "rect"), "set_rect", "get_rect");

	BIND_SIGNAL(MethodInfo("viewport_entered", PropertyInfo(Variant::OBJECT, "viewport", PROPERTY_HINT_RESOURCE_TYPE, "Viewport")));
	BIND_SIGNAL(MethodInfo("viewport_exited", PropertyInfo(Variant::OBJECT, "viewport", PROPERTY_HINT_RESOURCE_TYPE, "Viewport")));
	BIND_SIGNAL(MethodInfo("screen_entered"));
	BIND_SIGNAL(MethodInfo("screen_exited"));
}
