// How the mouse node drags its target.

#include "modules/visual_script/task_flow/mouse_steps.h"
#include "modules/visual_script/task_flow/surface_search.h"
#include "scene/3d/camera.h"
#include "scene/3d/physics/rigid_body.h"
#include "scene/3d/spring_arm.h"
#include "scene/viewport/viewport.h"
#include "scene/worlds/world.h"

using MouseInstance = HVKVisualScriptNodeInstanceCustomMouse;

// From the camera, with nothing under the pointer.
static constexpr float FREE_DRAG_DISTANCE = 10;

// The pick area comes first if it is a rigid body, as it is also what `_move_target` moves. Null
// when neither is one.
RigidBody *MouseInstance::_get_thrown_body() const {
	RigidBody *body = Object::cast_to<RigidBody>(pick_area.get());
	return body ? body : Object::cast_to<RigidBody>(target.get());
}

void MouseInstance::_drag(const Viewport *p_root) {
	dragging = is_any_dragging = SpringArm::mouse_drag_active = true;
	const NodeLink<RigidBody> body = Object::cast_to<RigidBody>(pick_area.get());
	if (!body) {
		_move_target(p_root);
		return;
	}
	// Else it falls while it is held.
	const RigidBody::Mode mode = body.get()->get_mode();
	// The body is static only for the move itself; its own mode is put back in the same step.
	body.get()->set_mode(RigidBody::MODE_STATIC);
	_move_target(p_root);
	if (body) {
		body.get()->set_mode(mode);
	}
}

// This clears flags that all mouse nodes share, so call it only while this node's `dragging` is
// set, as both callers check.
void MouseInstance::_end_drag() {
	dragging = is_any_dragging = SpringArm::mouse_drag_active = false;
	drag_distance = -1;
}

void MouseInstance::_move_target(const Viewport *p_root) {
	Spatial *spatial = target.get();
	const Camera *camera = p_root->get_camera();
	const Ref<World> world = p_root->find_world();
	if (!spatial || !camera || world.is_null()) {
		return;
	}
	// Kept from before the move, so that on release the difference to the current place is the
	// last step's movement.
	const Vector3 origin = previous_origin = spatial->get_global_transform().origin;
	const Vector3 eye = camera->get_global_transform().origin;
	// The first step of a drag only measures, so the target doesn't jump. If it is 5 units from
	// the camera then, later steps hold it 5 units along the pointer's ray.
	if (drag_distance == -1) {
		drag_distance = eye.distance_to(origin);
		return;
	}
	const Vector2 position = p_root->get_mouse_position();
	const Vector3 from = camera->project_ray_origin(position), direction = camera->project_ray_normal(position);
	SurfaceHit hit;
	hit.search_meshes(*world, from, direction, spatial);
	hit.search_bodies(*world, from, direction, spatial);
	const bool is_adsorbed = node->get_mouse_adsorbent_mode();
	// Without adsorption only nearer surfaces stop the target: at a drag distance of 5, a wall at
	// 8 is ignored and one at 3 is used.
	if (!is_adsorbed && hit.found && eye.distance_to(hit.point) > drag_distance) {
		hit.found = false;
	}
	Vector3 destination = from + direction * (is_adsorbed ? FREE_DRAG_DISTANCE : drag_distance);
	if (hit.found) {
		// The node lies on the surface, with the side that is turned to it.
		const VisibleBounds bounds(spatial);
		// The box is measured along the main axis of the normal. On a floor with normal (0, 1, 0),
		// a target 2 high has the center of its box put 1 above the hit point.
		const int axis = hit.normal.abs().max_axis();
		destination = hit.point + hit.normal * bounds.global.size[axis] * 0.5f - bounds.get_center_offset();
	}
	// A rigid pick area is moved in place of the target, by the offset that was worked out for the
	// target.
	Spatial *body = Object::cast_to<RigidBody>(pick_area.get());
	(body ? body : spatial)->global_translate(destination - origin);
}
