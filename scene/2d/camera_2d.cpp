/*
 * Moves a viewport's canvas so that it shows the surroundings of this node. `_update_scroll` asks
 * `get_camera_transform` for the view, gives it to the viewport and tells the viewport's group.
 * Two positions live on between calls: camera_position follows the node within the drag margins,
 * and smoothed_position trails after it and is where the view is taken from.
 * `get_camera_transform` advances both, so each extra call is an extra step of smoothing. The
 * cameras of one viewport share a group, through which the current one is chosen.
 */
#include "scene/2d/camera_2d.h"

#include "core/object/class_db.h"
#include "core/object/object_guard.h"
#include "scene/tree/scene_string_names.h"
#include "scene/tree/scene_tree.h"
#include "scene/viewport/viewport.h"

// Without this the node wouldn't get NOTIFICATION_TRANSFORM_CHANGED, and a camera without
// smoothing wouldn't follow.
Camera2D::Camera2D() { set_notify_transform(true); }

void Camera2D::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_ENTER_TREE: {
			if (!is_inside_tree()) {
				break;
			}
			_attach_viewport();
			_apply_process_mode();
			// The update calls out to the group, where a script may free this camera; after that
			// no field may be touched.
			const ObjectGuard guard(this);
			_update_scroll();
			if (guard) {
				// A current camera has just used up the flag. Set again, it makes the next update
				// jump to the node, too.
				first_update = true;
			}
			break;
		}
		case NOTIFICATION_EXIT_TREE: {
			// Fetched before `_leave_viewport` clears the id. The camera leaves its group before
			// the handover, or it would find itself there, since its own `current` stays true.
			Viewport *viewport = _get_current_viewport();
			_leave_viewport();
			if (viewport && current) {
				_hand_over(viewport);
			}
			break;
		}
		case NOTIFICATION_INTERNAL_PROCESS:
		case NOTIFICATION_INTERNAL_PHYSICS_PROCESS: _update_scroll(); break;
		case NOTIFICATION_TRANSFORM_CHANGED:
			// With smoothing the process notifications do the following, and an update here would
			// add a step.
			if (!smoothing_enabled) {
				_update_scroll();
			}
			break;
	}
}

// Looked up by id each time, so a viewport that was freed gives null and not a dangling pointer.
Viewport *Camera2D::_get_current_viewport() const { return cast_to<Viewport>(ObjectDB::get_instance(viewport_id)); }
Node *Camera2D::get_custom_viewport() const { return cast_to<Viewport>(ObjectDB::get_instance(custom_viewport_id)); }

// Takes the custom viewport if it is alive, else the one the node is in; the node has to be in the
// tree. The id and the group names are kept so that `_leave_viewport` can undo exactly this.
void Camera2D::_attach_viewport() {
	Viewport *viewport = cast_to<Viewport>(get_custom_viewport());
	if (!viewport) {
		viewport = get_viewport();
	}
	viewport_id = viewport->get_instance_id();
	viewport_group = "__cameras_" + itos(viewport->get_viewport_rid().get_id());
	canvas_group = "__cameras_c" + itos(get_canvas().get_id());
	add_to_group(viewport_group);
	add_to_group(canvas_group);
	viewport->connect("size_changed", this, SceneStringNames::get_singleton()->_update_scroll);
}

void Camera2D::_leave_viewport() {
	if (Viewport *viewport = _get_current_viewport()) {
		viewport->disconnect("size_changed", this, SceneStringNames::get_singleton()->_update_scroll);
	}
	viewport_id = 0;
	remove_from_group(viewport_group);
	remove_from_group(canvas_group);
}

// The last camera in the group that is marked as current takes over the viewport. With none, the
// canvas goes back to its unmoved place.
void Camera2D::_hand_over(Viewport *p_viewport) {
	List<Node *> others;
	get_tree()->get_nodes_in_group(viewport_group, &others);
	for (auto *other = others.back(); other; other = other->prev()) {
		if (Camera2D *camera = cast_to<Camera2D>(other->get()); camera && camera->current) {
			camera->_update_scroll_only();
			return;
		}
	}
	p_viewport->set_canvas_transform(Transform2D());
}

// A node that isn't a Viewport counts as none, and the camera falls back to the viewport it is in.
void Camera2D::set_custom_viewport(Node *p_viewport) {
	FAIL_NULL(p_viewport);
	if (is_inside_tree()) {
		// Has to come before `_attach_viewport` overwrites the id and the group names, or the
		// camera would stay bound to the old viewport.
		_leave_viewport();
	}
	custom_viewport = cast_to<Viewport>(p_viewport);
	custom_viewport_id = custom_viewport ? custom_viewport->get_instance_id() : 0;
	if (is_inside_tree()) {
		_attach_viewport();
	}
}

// Only smoothing needs time to pass, so at most one of the two notifications is on, and neither
// without smoothing.
void Camera2D::_apply_process_mode() {
	set_process_internal(smoothing_enabled && process_mode == CAMERA2D_PROCESS_IDLE);
	set_physics_process_internal(smoothing_enabled && process_mode != CAMERA2D_PROCESS_IDLE);
}

void Camera2D::_update_scroll() {
	Viewport *viewport = _get_current_viewport();
	if (!is_inside_tree() || !current) {
		return;
	}
	// The raw pointer only tells that a custom viewport was set. It may dangle, so the id is asked
	// whether it still lives.
	FAIL_IF(custom_viewport && !ObjectDB::get_instance(custom_viewport_id));
	if (!viewport) {
		return;
	}
	const Transform2D transform = get_camera_transform();
	viewport->set_canvas_transform(transform);
	const Vector2 screen_offset = anchor_mode == ANCHOR_MODE_DRAG_CENTER ? viewport->get_visible_rect().size * 0.5f : Vector2();
	// Calls at once, so that listeners move together with the canvas. They may free this camera:
	// nothing follows here, and callers that go on to use fields hold an ObjectGuard.
	get_tree()->call_group_flags(SceneTree::GROUP_CALL_REALTIME, viewport_group, "_camera_moved", transform, screen_offset);
}

// For changes of the view that aren't a movement: shows the new view, then takes back the step of
// smoothing. Otherwise three setters called in one frame would bring the camera three steps nearer
// to its target.
void Camera2D::_update_scroll_only() {
	const Vector2 kept_position = smoothed_position;
	const bool was_first_update = first_update;
	const ObjectGuard guard(this);
	_update_scroll();
	if (!guard) {
		return;
	}
	if (was_first_update) {
		// The node may still be put to its place before the frame ends.
		first_update |= smoothing_enabled;
	} else {
		smoothed_position = kept_position;
	}
}

// Moves the camera on one axis just enough to keep the node within the margins. With a screen of
// 1000, zoom 1 and margins of 0.2, they may be 500 * 0.2 = 100 apart: a camera at 0 goes to 200
// for a node at 300, and stays for a node at 50.
void Camera2D::_follow_node_along(int p_axis, float p_position, float p_screen) {
	const float first_margin = drag_margin[p_axis == 0 ? MARGIN_LEFT : MARGIN_TOP];
	const float last_margin = drag_margin[p_axis == 0 ? MARGIN_RIGHT : MARGIN_BOTTOM];
	float &position = camera_position[p_axis];
	if (drag_margin_enabled[p_axis] && !is_drag_offset_new[p_axis]) {
		const double half_view = p_screen * 0.5 * zoom[p_axis];
		position = MIN(position, float(p_position + half_view * first_margin));
		position = MAX(position, float(p_position - half_view * last_margin));
	} else {
		// Without drag margins, or once after the offset was set, the offset gives the place as a
		// share of the margin. On the same screen, 0.5 puts the camera 500 * 0.2 * 0.5 = 50 beyond
		// the node.
		const float place = drag_offset[p_axis];
		position = float(p_position + p_screen * 0.5 * (place < 0 ? last_margin : first_margin) * place);
		is_drag_offset_new[p_axis] = false;
	}
}

void Camera2D::_follow_node(const Vector2 &p_position, const Vector2 &p_screen) {
	if (anchor_mode == ANCHOR_MODE_DRAG_CENTER) {
		_follow_node_along(0, p_position.x, p_screen.x);
		_follow_node_along(1, p_position.y, p_screen.y);
	} else if (anchor_mode == ANCHOR_MODE_FIXED_TOP_LEFT) {
		camera_position = p_position;
	}
}

// Shifts the target itself, so that a smoothed view slows down before the limit and isn't cut off
// there. A view 400 wide with its left side at 700 ends at 1100; with a right limit of 1000 the
// camera goes back by 100.
void Camera2D::_stop_at_limits(const Vector2 &p_half_view, const Vector2 &p_view) {
	const Vector2 corner = camera_position - p_half_view;
	const Vector2 end = corner + p_view;
	if (corner.x < limit[MARGIN_LEFT]) {
		camera_position.x -= corner.x - limit[MARGIN_LEFT];
	}
	if (end.x > limit[MARGIN_RIGHT]) {
		camera_position.x -= end.x - limit[MARGIN_RIGHT];
	}
	if (end.y > limit[MARGIN_BOTTOM]) {
		camera_position.y -= end.y - limit[MARGIN_BOTTOM];
	}
	if (corner.y < limit[MARGIN_TOP]) {
		camera_position.y -= corner.y - limit[MARGIN_TOP];
	}
}

// Gives the transform from the canvas to the screen and advances following and smoothing by one
// step. Identity outside the tree or without a viewport.
Transform2D Camera2D::get_camera_transform() {
	if (!get_tree()) {
		return Transform2D();
	}
	FAIL_IF_V(custom_viewport && !ObjectDB::get_instance(custom_viewport_id), Transform2D());
	const Viewport *viewport = _get_current_viewport();
	if (!viewport) {
		return Transform2D();
	}
	const Vector2 screen = viewport->get_visible_rect().size;
	const Transform2D global_transform = get_global_transform();
	const Vector2 view = screen * zoom;
	Vector2 half_view = anchor_mode == ANCHOR_MODE_DRAG_CENTER ? view * 0.5f : Vector2();

	// The first time, the camera jumps to the node without drag margins or smoothing. The hard
	// limits further down still hold.
	if (first_update) {
		first_update = false;
		camera_position = global_transform.get_origin();
		smoothed_position = camera_position;
		view_rotation = 0;
	} else {
		_follow_node(global_transform.get_origin(), screen);
		if (limit_smoothed) {
			_stop_at_limits(half_view, view);
		}
		// One long frame is enough to throw the view past its target, without the limit.
		const float delta = process_mode == CAMERA2D_PROCESS_PHYSICS ? get_physics_process_delta_time() : get_process_delta_time();
		// Covers a share of the way that is left: at speed 5 and a frame of 0.02 seconds, a tenth
		// of it.
		smoothed_position = smoothing_enabled ? smoothed_position.linear_interpolate(camera_position, MIN(smoothing_speed * delta, 1.0f))
											  : camera_position;
	}

	const float angle = global_transform.get_rotation();
	// A mirrored node may as well be turned by half a turn more and mirrored the other way.
	const bool is_upside_down = global_transform.basis_determinant() < 0 && std::cos(angle - view_rotation) < 0;
	// A node mirrored left to right has an angle of half a turn. If the view was at 0, the cosine
	// is -1, another half turn is added, and the view stays upright.
	view_rotation = is_upside_down ? angle + float(Math_PI) : angle;
	if (rotating) {
		// Turned along, so that the view rotates about its centre and not about its corner.
		half_view = half_view.rotated(view_rotation);
	}
	// The limits take no notice of the rotation. Where a view is wider than they are, the right and the top one hold.
	Vector2 position = smoothed_position - half_view;
	// With limits 0 and 300 and a view 500 wide, a view at 50 first stays there, then goes to 300
	// - 500 = -200. The vertical pair runs in the other order, so there the top has the last word.
	position.x = MAX(position.x, float(limit[MARGIN_LEFT]));
	position.x = MIN(position.x, limit[MARGIN_RIGHT] - view.x);
	position.y = MIN(position.y, limit[MARGIN_BOTTOM] - view.y);
	position.y = MAX(position.y, float(limit[MARGIN_TOP]));
	// Added after the limits, so an offset can show what lies beyond them.
	position += offset;
	camera_screen_center = position + view * 0.5f;

	Transform2D transform;
	// Describes where the view lies in the world; the inverse is what the canvas needs. Unrotated,
	// with zoom 2 and the view at x = 100, the world's 300 lands at (300 - 100) / 2 = 100 on the
	// screen, so a greater zoom shows more.
	transform.scale_basis(zoom);
	if (rotating) {
		transform.set_rotation(view_rotation);
	}
	transform.set_origin(position);
	return transform.affine_inverse();
}

void Camera2D::make_current() {
	if (!is_inside_tree()) {
		// There is no group to tell yet; the update on entering the tree applies the mark.
		current = true;
		return;
	}
	get_tree()->call_group_flags(SceneTree::GROUP_CALL_REALTIME, viewport_group, "_make_current", this);
	_update_scroll();
}

// Tells the group that no camera is chosen. The viewport keeps the transform it has.
void Camera2D::clear_current() {
	current = false;
	if (is_inside_tree()) {
		get_tree()->call_group_flags(
				SceneTree::GROUP_CALL_REALTIME, viewport_group, "_make_current", Variant(static_cast<Object *>(nullptr)));
	}
}

// Sets the `current` property. False clears only this camera's own mark; unlike `clear_current`,
// it doesn't tell the group.
void Camera2D::_set_current(bool p_current) {
	const ObjectGuard guard(this);
	if (p_current) {
		make_current();
	}
	if (guard) {
		current = p_current;
		update();
	}
}

// Puts the target where the drag offset wants it, wherever the camera was. The smoothed position
// isn't reset, so a smoothed view still glides there.
void Camera2D::align() {
	const Viewport *viewport = _get_current_viewport();
	FAIL_IF(custom_viewport && !ObjectDB::get_instance(custom_viewport_id));
	FAIL_IF(!is_inside_tree() || !viewport);
	const Vector2 screen = viewport->get_visible_rect().size;
	const Vector2 position = get_global_transform().get_origin();
	if (anchor_mode == ANCHOR_MODE_DRAG_CENTER) {
		const auto [x, y] = drag_offset;
		camera_position.x = float(position.x + screen.x * 0.5 * drag_margin[x < 0 ? MARGIN_RIGHT : MARGIN_LEFT] * x);
		// The other way round than when the camera follows; projects have got used to it.
		camera_position.y = float(position.y + screen.y * 0.5 * drag_margin[y < 0 ? MARGIN_TOP : MARGIN_BOTTOM] * y);
	} else if (anchor_mode == ANCHOR_MODE_FIXED_TOP_LEFT) {
		camera_position = position;
	}
	_update_scroll();
}

// Drops the way that smoothing has left to go. A camera that isn't current doesn't follow the node
// first, but settles on its last target.
void Camera2D::reset_smoothing() {
	if (is_inside_tree() && current) {
		// Follows the node to where it is now.
		get_camera_transform();
	}
	smoothed_position = camera_position;
	_update_scroll();
}

void Camera2D::set_offset(const Vector2 &p_offset) {
	offset = p_offset;
	_update_scroll_only();
}

void Camera2D::set_anchor_mode(AnchorMode p_anchor_mode) {
	anchor_mode = p_anchor_mode;
	_update_scroll();
}

void Camera2D::set_rotating(bool p_rotating) {
	rotating = p_rotating;
	_update_scroll_only();
}

void Camera2D::set_process_mode(Camera2DProcessMode p_mode) {
	if (p_mode != process_mode) {
		process_mode = p_mode;
		_apply_process_mode();
	}
}

void Camera2D::set_limit(Margin p_margin, int p_limit) {
	FAIL_INDEX((int)p_margin, 4);
	// The view obeys the new limit only from the next scroll update on; the same goes for a new
	// drag margin.
	limit[p_margin] = p_limit;
	update();
}

int Camera2D::get_limit(Margin p_margin) const {
	FAIL_INDEX_V((int)p_margin, 4, 0);
	return limit[p_margin];
}

void Camera2D::set_limit_smoothing_enabled(bool p_enabled) {
	limit_smoothed = p_enabled;
	_update_scroll();
}

void Camera2D::_set_drag_offset(int p_axis, float p_offset) {
	drag_offset[p_axis] = p_offset;
	// Makes the offset count once even where drag margins are on; after that the margins rule
	// again. The mark waits until the camera next follows its node.
	is_drag_offset_new[p_axis] = true;
	_update_scroll_only();
}

void Camera2D::set_drag_margin(Margin p_margin, float p_drag_margin) {
	FAIL_INDEX((int)p_margin, 4);
	drag_margin[p_margin] = p_drag_margin;
	update();
}

float Camera2D::get_drag_margin(Margin p_margin) const {
	FAIL_INDEX_V((int)p_margin, 4, 0);
	return drag_margin[p_margin];
}

void Camera2D::set_zoom(const Vector2 &p_zoom) {
	const auto is_zero = [](float p_value) { return std::abs(p_value) < CMP_EPSILON2; };
	// `get_camera_transform` couldn't invert a view with zoom 0.
	FAIL_IF(is_zero(p_zoom.x) || is_zero(p_zoom.y), "Zoom level must be different from 0 (can be negative).");
	zoom = p_zoom;
	_update_scroll_only();
}

void Camera2D::set_enable_follow_smoothing(bool p_enabled) {
	if (p_enabled != smoothing_enabled) {
		smoothing_enabled = p_enabled;
		_apply_process_mode();
		if (!smoothing_enabled && is_inside_tree()) {
			// The view catches up as after a movement. What a soft camera was told was never read, so it would hear of no other.
			_queue_transform_change();
		}
	}
}

void Camera2D::_bind_methods() {
	ClassDB::bind_method({ "set_offset", "offset" }, &Camera2D::set_offset);
	ClassDB::bind_method({ "get_offset" }, &Camera2D::get_offset);
	ClassDB::bind_method({ "set_anchor_mode", "anchor_mode" }, &Camera2D::set_anchor_mode);
	ClassDB::bind_method({ "get_anchor_mode" }, &Camera2D::get_anchor_mode);
	ClassDB::bind_method({ "set_rotating", "rotating" }, &Camera2D::set_rotating);
	ClassDB::bind_method({ "is_rotating" }, &Camera2D::is_rotating);
	ClassDB::bind_method({ "make_current" }, &Camera2D::make_current);
	ClassDB::bind_method({ "clear_current" }, &Camera2D::clear_current);
	// This and `_update_scroll` are called by name, from the viewport's group and its size_changed
	// signal, so they have to be bound.
	ClassDB::bind_method({ "_make_current" }, &Camera2D::_make_current);
	ClassDB::bind_method({ "_update_scroll" }, &Camera2D::_update_scroll);
	ClassDB::bind_method({ "set_process_mode", "mode" }, &Camera2D::set_process_mode);
	ClassDB::bind_method({ "get_process_mode" }, &Camera2D::get_process_mode);
	ClassDB::bind_method({ "_set_current", "current" }, &Camera2D::_set_current);
	ClassDB::bind_method({ "is_current" }, &Camera2D::is_current);
	ClassDB::bind_method({ "set_limit", "margin", "limit" }, &Camera2D::set_limit);
	ClassDB::bind_method({ "get_limit", "margin" }, &Camera2D::get_limit);
	ClassDB::bind_method({ "set_limit_smoothing_enabled", "limit_smoothing_enabled" }, &Camera2D::set_limit_smoothing_enabled);
	ClassDB::bind_method({ "is_limit_smoothing_enabled" }, &Camera2D::is_limit_smoothing_enabled);
	ClassDB::bind_method({ "set_v_drag_enabled", "enabled" }, &Camera2D::set_v_drag_enabled);
	ClassDB::bind_method({ "is_v_drag_enabled" }, &Camera2D::is_v_drag_enabled);
	ClassDB::bind_method({ "set_h_drag_enabled", "enabled" }, &Camera2D::set_h_drag_enabled);
	ClassDB::bind_method({ "is_h_drag_enabled" }, &Camera2D::is_h_drag_enabled);
	ClassDB::bind_method({ "set_v_offset", "ofs" }, &Camera2D::set_v_offset);
	ClassDB::bind_method({ "get_v_offset" }, &Camera2D::get_v_offset);
	ClassDB::bind_method({ "set_h_offset", "ofs" }, &Camera2D::set_h_offset);
	ClassDB::bind_method({ "get_h_offset" }, &Camera2D::get_h_offset);
	ClassDB::bind_method({ "set_drag_margin", "margin", "drag_margin" }, &Camera2D::set_drag_margin);
	ClassDB::bind_method({ "get_drag_margin", "margin" }, &Camera2D::get_drag_margin);
	ClassDB::bind_method({ "get_camera_position" }, &Camera2D::get_camera_position);
	ClassDB::bind_method({ "get_camera_screen_center" }, &Camera2D::get_camera_screen_center);
	ClassDB::bind_method({ "set_zoom", "zoom" }, &Camera2D::set_zoom);
	ClassDB::bind_method({ "get_zoom" }, &Camera2D::get_zoom);
	ClassDB::bind_method({ "set_custom_viewport", "viewport" }, &Camera2D::set_custom_viewport);
	ClassDB::bind_method({ "get_custom_viewport" }, &Camera2D::get_custom_viewport);
	ClassDB::bind_method({ "set_follow_smoothing", "follow_smoothing" }, &Camera2D::set_follow_smoothing);
	ClassDB::bind_method({ "get_follow_smoothing" }, &Camera2D::get_follow_smoothing);
	ClassDB::bind_method({ "set_enable_follow_smoothing", "follow_smoothing" }, &Camera2D::set_enable_follow_smoothing);
	ClassDB::bind_method({ "is_follow_smoothing_enabled" }, &Camera2D::is_follow_smoothing_enabled);
	ClassDB::bind_method({ "force_update_scroll" }, &Camera2D::force_update_scroll);
	ClassDB::bind_method({ "reset_smoothing" }, &Camera2D::reset_smoothing);
	ClassDB::bind_method({ "align" }, &Camera2D::align);
	ClassDB::bind_method({ "set_screen_drawing_enabled", "screen_drawing_enabled" }, &Camera2D::set_screen_drawing_enabled);
	ClassDB::bind_method({ "is_screen_drawing_enabled" }, &Camera2D::is_screen_drawing_enabled);
	ClassDB::bind_method({ "set_limit_drawing_enabled", "limit_drawing_enabled" }, &Camera2D::set_limit_drawing_enabled);
	ClassDB::bind_method({ "is_limit_drawing_enabled" }, &Camera2D::is_limit_drawing_enabled);
	ClassDB::bind_method({ "set_margin_drawing_enabled", "margin_drawing_enabled" }, &Camera2D::set_margin_drawing_enabled);
	ClassDB::bind_method({ "is_margin_drawing_enabled" }, &Camera2D::is_margin_drawing_enabled);

	// In the order of Margin, because the index goes to the setter and getter as the margin.
	static constexpr const char *MARGINS[4] = { "left", "top", "right", "bottom" };
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR2, "offset"), "set_offset", "get_offset");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "anchor_mode", PROPERTY_HINT_ENUM, "Fixed TopLeft,Drag Center"), "set_anchor_mode",
			"get_anchor_mode");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "rotating"), "set_rotating", "is_rotating");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "current"), "_set_current", "is_current");
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR2, "zoom"), "set_zoom", "get_zoom");
	// Usage 0 keeps the viewport out of saved scenes and the inspector.
	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "custom_viewport", PROPERTY_HINT_RESOURCE_TYPE, "Viewport", 0), "set_custom_viewport",
			"get_custom_viewport");
	// The words stand for the enumeration's values from 0 on, so both have to keep the same order.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "process_mode", PROPERTY_HINT_ENUM, "Physics,Idle"), "set_process_mode", "get_process_mode");
	BIND_GROUP("Limit", "limit_");
	for (int i = 0; i < 4; ++i) {
		BIND_PROPERTY(PropertyInfo(Variant::INT, String("limit_") + MARGINS[i]), "set_limit", "get_limit", i);
	}
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "limit_smoothed"), "set_limit_smoothing_enabled", "is_limit_smoothing_enabled");
	BIND_GROUP("Draw Margin", "draw_margin_");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "drag_margin_h_enabled"), "set_h_drag_enabled", "is_h_drag_enabled");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "drag_margin_v_enabled"), "set_v_drag_enabled", "is_v_drag_enabled");
	BIND_GROUP("Smoothing", "smoothing_");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "smoothing_enabled"), "set_enable_follow_smoothing", "is_follow_smoothing_enabled");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "smoothing_speed"), "set_follow_smoothing", "get_follow_smoothing");
	BIND_GROUP("Offset", "offset_");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "offset_h", PROPERTY_HINT_RANGE, "-1,1,0.01"), "set_h_offset", "get_h_offset");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "offset_v", PROPERTY_HINT_RANGE, "-1,1,0.01"), "set_v_offset", "get_v_offset");
	BIND_GROUP("Drag Margin", "drag_margin_");
	for (int i = 0; i < 4; ++i) {
		// The range is a hint for the editor; `set_drag_margin` checks the index, not the value.
		BIND_PROPERTY(PropertyInfo(Variant::REAL, String("drag_margin_") + MARGINS[i], PROPERTY_HINT_RANGE, "0,1,0.01"), "set_drag_margin",
				"get_drag_margin", i);
	}
	BIND_GROUP("Editor", "editor_");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "editor_draw_screen"), "set_screen_drawing_enabled", "is_screen_drawing_enabled");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "editor_draw_limits"), "set_limit_drawing_enabled", "is_limit_drawing_enabled");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "editor_draw_drag_margin"), "set_margin_drawing_enabled", "is_margin_drawing_enabled");

	BIND_ENUM_CONSTANT(ANCHOR_MODE_FIXED_TOP_LEFT);
	BIND_ENUM_CONSTANT(ANCHOR_MODE_DRAG_CENTER);
	BIND_ENUM_CONSTANT(CAMERA2D_PROCESS_PHYSICS);
	BIND_ENUM_CONSTANT(CAMERA2D_PROCESS_IDLE);
}
