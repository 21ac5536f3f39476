/*
 * Turns input events over a viewport into calls on the 3D collision objects below them. `_pick_3d`
 * serves an object that has captured the input first; otherwise it casts a ray from the camera,
 * keeps the hit in the caller's `PickedPlace`, sends the event and then updates hovering. Objects
 * are remembered by id and looked up again when needed, because the handlers called here may free
 * them or the viewport.
 */
#include "core/input/input_codes.h"
#include "core/input/input_event.h"
#include "core/object/object_guard.h"
#include "scene/3d/camera.h"
#include "scene/3d/physics/collision_object.h"
#include "scene/viewport/viewport.h"
#include "scene/worlds/world.h"

// How far from the camera an object can be and still be picked, in units of the world.
static constexpr float RAY_LENGTH = 10000;

// Callers must test the result for null: an id may outlive its object, and the cast fails for
// objects of another class.
static CollisionObject *find_object(ObjectID p_id) { return Object::cast_to<CollisionObject>(ObjectDB::get_instance(p_id)); }

static const InputEventMouseButton *as_left_button(const Ref<InputEvent> &p_event) {
	const InputEventMouseButton *button = Object::cast_to<InputEventMouseButton>(p_event.ptr());
	return button && button->get_button_index() == BUTTON_LEFT ? button : nullptr;
}

void Viewport::_send_pick_event_3d(CollisionObject *p_object, const Ref<InputEvent> &p_event, const PickedPlace &p_place) {
	const Transform object_transform = p_object->get_global_transform(), camera_transform = camera->get_global_transform();
	const ObjectID id = p_object->get_instance_id();
	// A pointer at rest is reported again only if the object, its transform or the camera's
	// transform differs from the last send.
	if (last_pick_object_id == id && last_pick_object_transform == object_transform && last_pick_camera_transform == camera_transform &&
			_is_motion_at_rest(p_event)) {
		return;
	}
	// Stored before the call, since the handler may free the viewport.
	last_pick_object_id = id;
	last_pick_object_transform = object_transform;
	last_pick_camera_transform = camera_transform;
	p_object->_input_event(camera, p_event, p_place.position, p_place.normal, p_place.shape);
}

void Viewport::_hover_3d(ObjectID p_id) {
	if (hovered_3d_id == p_id) {
		return;
	}
	const ObjectGuard guard(this);
	// The new id is in place before the exit handler runs. Going from 5 to 8, object 5 hears of
	// its exit while 8 is stored; if its handler resets that to 0, object 8 isn't entered.
	if (CollisionObject *left = find_object(std::exchange(hovered_3d_id, p_id))) {
		left->_mouse_exit();
	}
	// Who heard of it may have ended all hovering.
	if (CollisionObject *entered = guard && hovered_3d_id == p_id ? find_object(p_id) : nullptr) {
		entered->_mouse_enter();
	}
}

void Viewport::_pick_3d(
		const Ref<InputEvent> &p_event, const Vector2 &p_position, bool p_hovers, bool p_ignore_paused, PickedPlace &r_last) {
	const InputEventMouseButton *left_button = as_left_button(p_event);
	if (captured_3d_id) {
		CollisionObject *captor = find_object(captured_3d_id);
		// Releasing the left button ends the capture, but the captor still gets that release
		// below. If the captor is gone, the event goes on to normal picking.
		if (!captor || !camera || (left_button && !left_button->is_pressed())) {
			captured_3d_id = 0;
		}
		if (captor && camera) {
			_send_pick_event_3d(captor, p_event, PickedPlace());
			return;
		}
	}
	if (!camera) {
		return;
	}
	// What came to this place before needn't be looked for again.
	const bool is_new_place = r_last.on_screen != p_position;
	if (is_new_place) {
		// Cleared before the search, so a miss leaves no earlier object behind.
		r_last = PickedPlace();
		r_last.on_screen = p_position;
		const Ref<World> world = find_world();
		PhysicsDirectSpaceState *space = world.is_valid() ? world->get_direct_space_state() : nullptr;
		if (!space) {
			return;
		}
		PhysicsDirectSpaceState::RayResult hit;
		const auto cast_ray = [&] {
			const Vector3 from = camera->project_ray_origin(p_position);
			const Vector3 to = from + camera->project_ray_normal(p_position) * RAY_LENGTH;
			return space->intersect_ray(from, to, hit, Set<RID>(), 0xffffffff, true, true, true);
		};
		// A viewport may be folded to nothing.
		if (size.x > 0 && size.y > 0 && cast_ray()) {
			const CollisionObject *object = find_object(hit.collider_id);
			// An object passed over because of the pause counts as a miss; nothing behind it is
			// looked for.
			if (object && (!p_ignore_paused || object->can_process())) {
				r_last.object = hit.collider_id;
				r_last.position = hit.position;
				r_last.normal = hit.normal;
				r_last.shape = hit.shape;
			}
		}
	}
	const ObjectGuard guard(this);
	if (CollisionObject *object = find_object(r_last.object)) {
		if (left_button && left_button->is_pressed() && object->get_capture_input_on_drag()) {
			captured_3d_id = r_last.object;
		}
		_send_pick_event_3d(object, p_event, r_last);
	}
	if (guard && is_new_place && p_hovers) {
		_hover_3d(r_last.object);
	}
}

void Viewport::_release_hover_3d(bool p_paused_only) {
	CollisionObject *object = find_object(hovered_3d_id);
	if (object && (!p_paused_only || !object->can_process())) {
		// Both ids are cleared before the handler runs, which `_hover_3d` relies on to notice it.
		captured_3d_id = 0;
		hovered_3d_id = 0;
		object->_mouse_exit();
	}
}
