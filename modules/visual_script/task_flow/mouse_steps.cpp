/*
 * Turns the state of the mouse into one sequence output per step, and finds, marks and drags the
 * target on the way. `mouse_handle_func` first ends a drag whose button is up, then settles the
 * target and its pick area, casts a ray from the camera, and uses the result for the outline, the
 * drag and the event. Clicks are followed across steps by a small state machine in
 * `_detect_event`. The drag flags are shared by all mouse nodes, so whoever sets them has to clear
 * them.
 */
#include "modules/visual_script/task_flow/mouse_steps.h"

#include "core/engine/engine.h"
#include "core/engine/os.h"
#include "core/input/input.h"
#include "core/input/input_codes.h"
#include "modules/visual_script/task_flow/pick_area.h"
#include "modules/visual_script/task_flow/surface_search.h"
#include "scene/3d/camera.h"
#include "scene/3d/physics/rigid_body.h"
#include "scene/tree/scene_tree.h"
#include "scene/worlds/world.h"
#include "servers/physics_3d/physics_server.h"

using MouseInstance = HVKVisualScriptNodeInstanceCustomMouse;

static constexpr uint64_t DOUBLE_CLICK_MSEC = 500;
static constexpr float PICK_DISTANCE = 10000;
static const Color HOVER_COLOR(0.1f, 0.85f, 1, 1), DRAG_COLOR(1, 1, 0, 1);

// A node that goes away in the middle of a drag would otherwise leave the shared flags set, and no
// other node could begin one.
MouseInstance::~HVKVisualScriptNodeInstanceCustomMouse() {
	if (dragging) {
		_end_drag();
	}
}

int MouseInstance::mouse_handle_func(const Variant **p_inputs, Variant **p_outputs, Variant::CallError &r_error, String &r_error_text) {
	// The button is read from the input once. After a valid value, later changes of that input
	// have no effect.
	if (key_name.empty()) {
		key_name = *p_inputs[0];
		if (key_name != "0" && key_name != "1" && key_name != "2") {
			return fail_step(r_error, r_error_text, "[HVK]mouse, key name error");
		}
		button_index = key_name.to_int();
	}

	const Input *input = Input::get_singleton();
	const bool is_left_down = input->is_mouse_button_pressed(BUTTON_LEFT);
	// The button codes follow each other in the order left, right, middle, so an index of 2 gives
	// the middle one.
	const bool is_down = input->is_mouse_button_pressed(BUTTON_LEFT + button_index);
	const int wheel = get_wheel_turn();
	const Vector2 position = input->get_mouse_position();
	// The left button alone decides this, since a drag can begin only on a node set to that
	// button.
	if (dragging && !is_left_down) {
		RigidBody *body = _get_thrown_body();
		const Spatial *dragged = target.get();
		_end_drag();
		if (body && dragged) {
			// An eighth of the speed of the last move.
			const Vector3 moved = dragged->get_global_transform().origin - previous_origin;
			// A last move of 0.1 units at 60 frames per second was 6 units per second, and the
			// body leaves with 0.75.
			body->set_linear_velocity(moved * Engine::get_singleton()->get_frames_per_second() * 0.125f);
		}
	}
	*p_outputs[0] = is_down;
	*p_outputs[1] = wheel;
	*p_outputs[2] = position;
	*p_outputs[3] = Variant();

	// The input is looked at only while there is no target, so a target stays until its link is
	// empty.
	if (!target) {
		target = Object::cast_to<Spatial>(*p_inputs[1]);
	}
	const bool can_drag = *p_inputs[2];
	if (!target && can_drag) {
		static constexpr const char *TEXT = "[HVK]mouse, invalid pick up node type";
		PRINT_ERROR(TEXT);
		return fail_step(r_error, r_error_text, TEXT);
	}
	const Node *scene = _update_pick_area();
	// One success by any mouse node ends this check for all of them. `_pick` and `_move_target`
	// therefore test the camera again.
	if (!was_camera_found && !_find_camera(scene)) {
		return fail_step(r_error, r_error_text, "[HVK]mouse drag viewer, can not find camera");
	}
	was_camera_found = true;
	const bool has_path = !node->get_mouse_pick_area_path().is_empty();
	if (!has_path && target && pickable_target.get() != target.get()) {
		_make_target_pickable();
	}

	const Viewport *root = scene ? scene->get_tree()->get_root() : nullptr;
	CollisionObject *picked = root ? _pick(root) : nullptr;
	*p_outputs[3] = picked;
	// With no path, target or area to look for, every place counts, even empty space.
	const bool is_over_target = picked || !(has_path || target || pick_area || manual_pick_area);
	_mark_target(is_over_target, can_drag);
	// A turn of the wheel ends the step here, so neither a drag nor the click detection moves on
	// in it.
	if (wheel) {
		return is_over_target ? EVENT_WHEEL : EVENT_NONE;
	}
	// A drag that is under way goes on even if the pointer slips off the target. A new one needs
	// the pointer on the target and no other node dragging.
	if (button_index == 0 && root && (dragging || (can_drag && is_left_down && is_over_target && !is_any_dragging))) {
		_drag(root);
	}
	// Called also when the pointer is elsewhere, to keep the click state in step with the button;
	// the event is then dropped.
	const Event event = _detect_event(is_down, position);
	return is_over_target ? event : EVENT_NONE;
}

// The state that each step leaves is what the next one goes on from.
MouseInstance::Event MouseInstance::_detect_event(bool p_is_down, const Vector2 &p_position) {
	// Down at 0 ms, up at 100, down at 200 and up at 300 in the same place: the first release
	// gives `EVENT_RELEASE`, the last one `EVENT_DOUBLE_CLICK`. That return leaves `held` set, so
	// with the button still up the next step gives one more `EVENT_RELEASE`.
	const uint64_t now = OS::get_singleton()->get_ticks_msec();
	const bool is_at_press = p_position == press_position;
	bool has_moved = false;
	if (!pressed_once) {
		if (p_is_down) {
			pressed_once = true;
			press_time = now;
			press_position = p_position;
		}
	} else if (p_is_down) {
		has_moved = !is_at_press;
		pressed_twice = pressed_twice || (is_at_press && released_once);
	} else if (!released_once) {
		released_once = true;
	} else if (pressed_twice) {
		pressed_once = released_once = pressed_twice = false;
		if (now - press_time < DOUBLE_CLICK_MSEC && is_at_press) {
			return EVENT_DOUBLE_CLICK;
		}
	}

	// Measured from where the button went down and not from the last step, so a pointer that rests
	// elsewhere keeps giving this event.
	if (pressed_once && !released_once && p_position != press_position) {
		return EVENT_MOVE_WHILE_PRESSED;
	}
	if (std::exchange(held, p_is_down) && !p_is_down) {
		return EVENT_RELEASE;
	}
	// A button held still for this long counts as a new first press in the next step. Its release
	// is still told, because `held` isn't touched here.
	if (now - press_time >= DOUBLE_CLICK_MSEC) {
		pressed_twice = false;
		if (!has_moved) {
			pressed_once = released_once = false;
		}
	}
	return EVENT_NONE;
}

// The target

// Gives the current scene.
Node *MouseInstance::_update_pick_area() {
	const Node *owner = get_owner_node();
	Node *scene = owner ? find_current_scene(owner) : nullptr;
	const NodePath path = node->get_mouse_pick_area_path();
	if (scene && !path.is_empty()) {
		// A path that leads to no collision object leaves the area found earlier in place.
		if (const CollisionObject *found = Object::cast_to<CollisionObject>(scene->get_node_or_null(path))) {
			pick_area = found;
		}
	}
	return scene;
}

bool MouseInstance::_find_camera(const Node *p_scene) const {
	const Viewport *viewport = p_scene ? p_scene->get_viewport() : nullptr;
	return viewport && viewport->get_camera() && viewport->find_world().is_valid();
}

// Gives a target that is only drawn an area of its own.
void MouseInstance::_make_target_pickable() {
	Spatial *spatial = target.get();
	PickAreaMeasure measure;
	measure.measure_node_visual_box(spatial);
	if (measure.has_collision) {
		// A node that has a shape gets an area only when it loses that one.
		return;
	}
	// What is below the target matters only if the target itself draws nothing that can be
	// measured.
	if (!measure.found) {
		measure.measure_subtree_visual_box(spatial);
	}
	if (!measure.has_collision) {
		manual_pick_area = measure.build_manual_pick_area(spatial);
	}
	// Without an area the target isn't noted as done, and the next step tries again.
	if (measure.has_collision || manual_pick_area) {
		pickable_target = spatial;
	}
}

// Name and transform are compared, not pointers, so another object with the same name in exactly
// the same place counts too.
static bool is_same_place(const CollisionObject *p_area, const CollisionObject *p_hit) {
	return p_area && p_area->get_name() == p_hit->get_name() && p_area->get_global_transform() == p_hit->get_global_transform();
}

// What is under the pointer, if it counts.
CollisionObject *MouseInstance::_pick(const Viewport *p_root) const {
	const Camera *camera = p_root->get_camera();
	const Ref<World> world = p_root->find_world();
	PhysicsDirectSpaceState *space = world.is_valid() ? world->get_direct_space_state() : nullptr;
	if (!camera || !space) {
		return nullptr;
	}
	const Vector2 position = p_root->get_mouse_position();
	const Vector3 from = camera->project_ray_origin(position);
	const Vector3 to = from + camera->project_ray_normal(position) * PICK_DISTANCE;
	PhysicsDirectSpaceState::RayResult result;
	// Bodies and areas are both searched, but only those that are ray pickable. The ray gives the
	// nearest one, so something in front of the target hides it.
	if (!space->intersect_ray(from, to, result, Set<RID>(), 0xFFFFFFFF, true, true, true)) {
		return nullptr;
	}
	CollisionObject *hit = Object::cast_to<CollisionObject>(ObjectDB::get_instance(result.collider_id));
	const Spatial *wanted = target.get();
	const bool counts = hit &&
			(is_same_place(pick_area.get(), hit) || is_same_place(manual_pick_area.get(), hit) || !wanted || is_in_subtree(hit, wanted));
	return counts ? hit : nullptr;
}

// Only when something has changed: there may be much below the target.
void MouseInstance::_mark_target(bool p_enable, bool p_can_drag) {
	// Two bits make up the state: over the target is 1, draggable is 2, both are 3. The initial -1
	// equals none of them, so the first call marks in any case.
	const int wanted = (p_enable ? 1 : 0) + (p_can_drag ? 2 : 0);
	Spatial *spatial = target.get();
	if (spatial && wanted != outline) {
		outline = wanted;
		set_subtree_outline(spatial, p_enable, p_can_drag ? DRAG_COLOR : HOVER_COLOR);
	}
}
