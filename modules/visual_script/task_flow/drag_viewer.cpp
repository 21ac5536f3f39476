/*
 * Lets the user double-click an object to view it through a separate camera, orbit it with the
 * middle button, zoom with the wheel and leave with the right button. All of it runs from `step`,
 * which finds the cameras and the object, handles a lost or ended view, measures the object, and
 * then selects, approaches or moves. One static `DragView` is shared by all viewers and holds the
 * viewed object along with the camera script and layer bits to put back. A view ends in
 * `_end_view`, by another viewer's takeover or in the destructor.
 */
#include "modules/visual_script/task_flow/drag_viewer.h"

#include "core/engine/os.h"
#include "core/input/input.h"
#include "core/input/input_codes.h"
#include "modules/visual_script/task_flow/surface_search.h"
#include "scene/3d/camera.h"
#include "scene/3d/visual_instance.h"
#include "scene/viewport/viewport.h"
#include "scene/worlds/world.h"

static const Color OUTLINE_COLOR(0.1f, 0.85f, 1, 1);
static constexpr uint64_t DOUBLE_CLICK_MSEC = 300;
// The render layer on which an object is alone.
static constexpr int LAYER = 9;
static constexpr uint32_t ALL_LAYERS = 0xFFFFFFFF;
// A drag of 100 pixels turns the camera by 0.25 radians, about 14 degrees.
static constexpr float RADIANS_PER_PIXEL = 0.0025f;
// The camera doesn't go over the object's poles.
static constexpr float MIN_UPRIGHTNESS = 0.07f;
// In world units, for each step in which the wheel turned.
static constexpr float WHEEL_STEP = 0.92f;
static constexpr int APPROACH_STEPS = 30;

// What all viewers share: the object that is viewed, and what has to be put back after it.
struct DragView {
	NodeLink<Spatial> object;
	// Took the view from another viewer, which doesn't know yet.
	NodeLink<Spatial> takeover_object;
	// Of the scene's camera, when the object was chosen.
	float distance = 0;
	// The camera has been on its way to the object; nobody takes the view over.
	bool is_locked = false;
	// Whether a visual had the layer before it was raised. Keyed by ID, so that freed ones can be
	// skipped.
	Map<ObjectID, bool> layer_bits;
	// The scene's camera stands still without its script.
	NodeLink<Camera> scripted_camera;
	RefPtr camera_script;
	List<Pair<StringName, Variant>> camera_variables;
};

class HVKVisualScriptNodeInstanceCustomMouseDragViewer : public CustomNodeInstance {
	static inline DragView view;

	const float min_distance_rate_of_view;
	const bool view_obj_alone;

	// Kept from the first step on, as long as they are there.
	NodeLink<Spatial> view_object;
	// A child of the current scene and freed with it; the link is then empty, and a later step
	// makes a new camera.
	NodeLink<Camera> viewer_camera;
	NodeLink<Camera> scene_camera;
	// After a takeover it stays true until this viewer's next step notices the loss.
	bool viewing = false;

	// Worked out in each step.
	float object_size = 0;
	float min_view_distance = 0;
	float max_view_distance = 0;

	bool approaching = false;
	float approach_step = 1;
	Vector3 approach_direction;

	bool is_orbiting = false;
	Vector2 last_mouse_position;

	// Double clicks; milliseconds.
	bool click_window_open = false;
	bool released_since_first_press = true;
	bool second_press_seen = false;
	uint64_t first_press_time = 0;

	bool _detect_double_click(bool p_is_down);
	bool _select(const Camera *p_camera, const AABB &p_bounds);
	void _detach_camera_script();
	void _give_camera_script_back();
	void _end_view();
	void _approach(const Spatial *p_object);
	void _continue_approach(const Spatial *p_object);
	void _isolate(Node *p_object);
	void _raise(Node *p_node, bool p_with_children);
	void _restore_layers();
	void _orbit(const Spatial *p_object);
	void _zoom(const Spatial *p_object, int p_direction);

public:
	HVKVisualScriptNodeInstanceCustomMouseDragViewer(
			const QNRVisualScriptCustomNodeMouseDragViewer *p_node, VisualScriptInstance *p_instance) :
			CustomNodeInstance(p_instance),
			min_distance_rate_of_view(p_node->get_min_distance_rate_of_view()), view_obj_alone(p_node->get_view_obj_alone_flag()) {}
	~HVKVisualScriptNodeInstanceCustomMouseDragViewer() override;
	int step(const Variant **p_inputs, Variant **p_outputs, StartMode p_start_mode, Variant *p_working_memory, Variant::CallError &r_error,
			String &r_error_text) override;
};

using Viewer = HVKVisualScriptNodeInstanceCustomMouseDragViewer;

VisualScriptNodeInstance *QNRVisualScriptCustomNodeMouseDragViewer::create_node_instance(VisualScriptInstance *p_instance) {
	return memnew(Viewer(this, p_instance));
}

static Vector3 get_origin(const Spatial *p_spatial) { return p_spatial->get_global_transform().origin; }

static void move(Spatial *p_spatial, const Vector3 &p_origin) {
	p_spatial->set_global_transform(Transform(p_spatial->get_global_transform().basis, p_origin));
}

int Viewer::step(
		const Variant **p_inputs, Variant **, StartMode, Variant *p_working_memory, Variant::CallError &r_error, String &r_error_text) {
	const auto fail = [&](const char *p_text) { return end_call(p_inputs, p_working_memory, r_error, r_error_text, p_text); };
	const Node *owner = get_owner_node();
	if (!owner) {
		return fail("[HVK]mouse drag viewer, can not convert inst owner to node");
	}
	Node *scene = find_current_scene(owner);
	if (!scene) {
		return fail("[HVK]mouse drag viewer, can not get scene root node");
	}
	if (!viewer_camera) {
		Camera *camera = memnew(Camera);
		scene->add_child(camera);
		if (!camera->get_parent()) {
			// The scene is just becoming ready.
			memdelete(camera);
			return 0;
		}
		viewer_camera = camera;
	}
	Spatial *input_object = Object::cast_to<Spatial>(*p_inputs[0]);
	if (!input_object) {
		return fail("[HVK]mouse drag viewer, can not convert input obj to Spatial type");
	}
	const Viewport *viewport = scene->get_viewport();
	// Looked up only when missing or outside the tree: during a view the viewport's current camera
	// is the viewer's own, not the one to return to.
	if (viewport && (!scene_camera || !scene_camera.get()->is_inside_tree())) {
		scene_camera = viewport->get_camera();
	}
	if (!viewport || !scene_camera || viewport->find_world().is_null()) {
		return fail("[HVK]mouse drag viewer, can not find camera");
	}
	// Taken from the input once and kept while it exists; a different input later doesn't replace
	// it.
	if (!view_object) {
		if (viewing) {
			_end_view();
		}
		view_object = input_object;
	}
	Spatial *object = view_object.get();
	if (!object->is_inside_tree() || !input_object->is_inside_tree()) {
		return 0;
	}

	// The new viewer has already restored the layers and made its own camera current, so only the
	// outline is left to remove. Clearing the mark lets the view be taken over again.
	if (viewing && view.takeover_object && view.takeover_object != view_object) {
		viewing = click_window_open = false;
		view.takeover_object = nullptr;
		set_subtree_outline(object, false, OUTLINE_COLOR);
		return 0;
	}
	const Input *input = Input::get_singleton();
	const bool is_middle_down = input->is_mouse_button_pressed(BUTTON_MIDDLE);
	const int wheel = get_wheel_turn();
	is_orbiting = is_orbiting && is_middle_down;
	if (viewing && input->is_mouse_button_pressed(BUTTON_RIGHT)) {
		_end_view();
		return 0;
	}

	const VisibleBounds bounds(object);
	// With a box of 2 x 1 x 0.5 and a rate of 1.5, the size is 2 and the view distances go from 3
	// to 20.
	object_size = MAX(bounds.oriented.size.x, MAX(bounds.oriented.size.y, bounds.oriented.size.z));
	min_view_distance = object_size * min_distance_rate_of_view;
	max_view_distance = object_size * 10;
	const Camera *camera = viewport->get_camera();
	// Beyond the far limit nothing below runs, not even the detection of clicks.
	if (!camera || get_origin(camera).distance_to(get_origin(object)) > max_view_distance || !bounds.found) {
		return 0;
	}
	// The detector is asked first because its state has to advance during a view, too.
	if (_detect_double_click(input->is_mouse_button_pressed(BUTTON_LEFT)) && !viewing) {
		// Starts from the camera that is current, which may be another viewer's, so the picture
		// doesn't jump at the switch.
		viewer_camera.get()->set_global_transform(camera->get_global_transform());
		viewer_camera.get()->set_fov(scene_camera.get()->get_fov());
		if (_select(camera, bounds.global)) {
			viewer_camera.get()->make_current();
			_approach(object);
			_isolate(input_object);
			return 0;
		}
	}
	if (approaching) {
		_continue_approach(object);
	}
	// Asked again, since the approach may have ended just now.
	if (viewing && !approaching) {
		if (is_middle_down) {
			_orbit(input_object);
		} else if (wheel) {
			_zoom(input_object, wheel);
		}
	}
	return 0;
}

// Told when the time for a second press is over and the button is up.
bool Viewer::_detect_double_click(bool p_is_down) {
	const uint64_t now = OS::get_singleton()->get_ticks_msec();
	// Take presses at 0 and 150 ms, and a step at 310 ms with the button up: that step closes the
	// window, and the next one returns true. A second press held beyond the window opens a new
	// one, and the answer waits for its end as well.
	if (p_is_down) {
		if (!click_window_open) {
			click_window_open = true;
			released_since_first_press = false;
			first_press_time = now;
		} else if (released_since_first_press) {
			second_press_seen = true;
		}
	} else if (click_window_open) {
		released_since_first_press = true;
	} else if (second_press_seen) {
		second_press_seen = false;
		return true;
	}
	click_window_open = click_window_open && now - first_press_time <= DOUBLE_CLICK_MSEC;
	return false;
}

// Begins to view the object if the pointer is on it and no other object has more right to it.
bool Viewer::_select(const Camera *p_camera, const AABB &p_bounds) {
	const Vector2 position = p_camera->get_viewport()->get_mouse_position();
	if (!p_bounds.intersects_ray(p_camera->project_ray_origin(position), p_camera->project_ray_normal(position))) {
		return false;
	}
	Spatial *object = view_object.get();
	const float distance = get_origin(object).distance_to(get_origin(p_camera));
	if (view.object) {
		// Only a nearer object takes a view over, and only while no approach has locked it and no
		// other takeover is pending. If the held view has a distance of 5, an object at 5 is
		// refused and one at 4 accepted.
		if (view.takeover_object || view.object == view_object || view.is_locked || view.distance <= distance) {
			return false;
		}
		// Comes before the new object is raised, or the old one would stay on the layer and be
		// seen beside it.
		_restore_layers();
		view.takeover_object = object;
	} else {
		view.takeover_object = nullptr;
		view.distance = distance;
	}
	view.object = object;
	viewing = true;
	_detach_camera_script();
	set_subtree_outline(object, true, OUTLINE_COLOR);
	return true;
}

// Ends

void Viewer::_end_view() {
	// Also called when the object is gone; then only the outline is skipped. Layers and script are
	// back before the scene's camera becomes current.
	viewing = click_window_open = false;
	view.is_locked = false;
	view.object = nullptr;
	if (Spatial *object = view_object.get()) {
		set_subtree_outline(object, false, OUTLINE_COLOR);
	}
	_restore_layers();
	_give_camera_script_back();
	if (Camera *camera = scene_camera.get()) {
		camera->make_current();
	}
}

Viewer::~HVKVisualScriptNodeInstanceCustomMouseDragViewer() {
	// After a takeover the shared state belongs to the other viewer, which puts things back
	// itself.
	if (!viewing || (view.takeover_object && view.takeover_object != view_object)) {
		return;
	}
	// Nobody is left who would end the view. The scene may be on its way out, too, so its camera hears of it later or never.
	view.is_locked = false;
	view.object = nullptr;
	_restore_layers();
	const RefPtr script = std::exchange(view.camera_script, RefPtr());
	if (Camera *camera = view.scripted_camera.get(); camera && !script.is_null()) {
		// Deferred calls run in the order in which they are made, so the script is there before
		// its variables are set.
		camera->call_deferred("set_script", script);
		for (const auto &variable : view.camera_variables) {
			camera->call_deferred("set", variable.first, variable.second);
		}
	}
	view.camera_variables.clear();
	if (Camera *camera = scene_camera.get()) {
		camera->call_deferred("make_current");
	}
}

// Moves the script and its values to the shared state, so that whichever viewer ends the view can
// put them back. If the camera has no script, as after a takeover with the same camera, what was
// kept before stays.
void Viewer::_detach_camera_script() {
	Camera *camera = scene_camera.get();
	ScriptInstance *instance = camera->get_script_instance();
	// A viewer may live on the camera itself.
	if (!instance || camera == script_instance->get_owner()) {
		return;
	}
	view.scripted_camera = camera;
	view.camera_script = camera->get_script();
	view.camera_variables.clear();
	// Includes the variables that no file would keep.
	List<PropertyInfo> properties;
	instance->get_property_list(&properties);
	for (const PropertyInfo &property : properties) {
		Variant value;
		if (instance->get(property.name, value)) {
			view.camera_variables.push_back({ property.name, value });
		}
	}
	// Comes last, because the instance that is read above goes with the script.
	camera->set_script(RefPtr());
}

void Viewer::_give_camera_script_back() {
	// The exchange empties the shared state, so nothing is put back twice.
	const RefPtr script = std::exchange(view.camera_script, RefPtr());
	const List<Pair<StringName, Variant>> variables = std::exchange(view.camera_variables, List<Pair<StringName, Variant>>());
	Camera *camera = view.scripted_camera.get();
	if (!camera || script.is_null()) {
		return;
	}
	// The script gets a new instance with default values, so the kept ones have to follow.
	camera->set_script(script);
	for (const auto &variable : variables) {
		camera->set(variable.first, variable.second);
	}
}

// Layers

void Viewer::_raise(Node *p_node, bool p_with_children) {
	if (VisualInstance *visual = Object::cast_to<VisualInstance>(p_node)) {
		// Only the first visit records the bit; a later one would read the raised bit and lose the
		// original.
		if (!view.layer_bits.has(visual->get_instance_id())) {
			view.layer_bits[visual->get_instance_id()] = visual->get_layer_mask_bit(LAYER);
		}
		visual->set_layer_mask_bit(LAYER, true);
	}
	for (int i = 0; p_with_children && i < p_node->get_child_count(); ++i) {
		_raise(p_node->get_child(i), true);
	}
}

void Viewer::_isolate(Node *p_object) {
	if (!view_obj_alone) {
		return;
	}
	// Bits count from 0, so the mask is 512. If the input is no longer the kept object, the camera
	// goes on seeing all layers.
	if (p_object == view_object.get()) {
		viewer_camera.get()->set_cull_mask(1 << LAYER);
	}
	_raise(p_object, true);
	// Ancestors are raised without their other children, so siblings aren't pulled onto the layer.
	for (Node *ancestor = p_object->get_parent(); ancestor; ancestor = ancestor->get_parent()) {
		_raise(ancestor, false);
	}
}

void Viewer::_restore_layers() {
	if (Camera *camera = viewer_camera.get()) {
		camera->set_cull_mask(ALL_LAYERS);
	}
	for (const auto &[id, was_set] : view.layer_bits) {
		if (VisualInstance *visual = Object::cast_to<VisualInstance>(ObjectDB::get_instance(id))) {
			visual->set_layer_mask_bit(LAYER, was_set);
		}
	}
	view.layer_bits.clear();
}

// The camera's ways

void Viewer::_approach(const Spatial *p_object) {
	Camera *camera = viewer_camera.get();
	const Vector3 way = get_origin(p_object) - get_origin(camera);
	// From a distance of 10 with a size of 2, the excess is 6 and each step covers 0.2. Within two
	// sizes the camera neither moves nor turns, and the view isn't locked.
	const float excess = way.length() - 2 * object_size;
	if (excess <= 0) {
		return;
	}
	approaching = view.is_locked = true;
	approach_direction = way.normalized();
	approach_step = excess / APPROACH_STEPS;
	const Vector3 side = Vector3(0, 1, 0).cross(approach_direction).normalized();
	// Straight from above there is no side; the camera stays as it is turned.
	const Vector3 up = side == Vector3() ? camera->get_global_transform().basis.get_axis(1) : approach_direction.cross(side).normalized();
	camera->look_at(get_origin(p_object), up);
}

void Viewer::_continue_approach(const Spatial *p_object) {
	Camera *camera = viewer_camera.get();
	// The step length is worked out for two sizes, but the way ends at 1.5 sizes, or at the rate
	// if that is larger. In the example with a rate of 1, that is a distance of 3 after about 35
	// steps. The direction stays the one from the start, even if the object moves.
	approaching = get_origin(p_object).distance_to(get_origin(camera)) > MAX(1.5f, min_distance_rate_of_view) * object_size;
	if (approaching) {
		move(camera, get_origin(camera) + approach_direction * approach_step);
	}
}

void Viewer::_orbit(const Spatial *p_object) {
	const Vector2 position = Input::get_singleton()->get_mouse_position();
	// The first step of a drag has no movement, or the view would jump by the way the pointer went
	// since the last drag.
	const Vector2 delta = is_orbiting ? position - last_mouse_position : Vector2();
	last_mouse_position = position;
	Camera *camera = viewer_camera.get();
	const Vector3 center = get_origin(p_object);
	const Vector3 offset = get_origin(camera) - center;
	if (offset.length() >= max_view_distance) {
		return;
	}
	Input *input = Input::get_singleton();
	if (input->get_mouse_mode() != Input::MOUSE_MODE_VISIBLE) {
		input->set_mouse_mode(Input::MOUSE_MODE_VISIBLE);
	}
	is_orbiting = true;
	const Vector3 outwards = offset.normalized();
	Vector3 side = Vector3(0, 1, 0).cross(outwards).normalized();
	// Straight above or below the object the cross product is zero, and the camera's own x axis
	// takes its place.
	if (side == Vector3()) {
		side = camera->get_global_transform().basis.get_axis(0).normalized();
	}
	const Vector3 up = outwards.cross(side).normalized();
	if (up == Vector3()) {
		return;
	}
	// Has no origin and is applied to the offset, so the camera circles the object at an unchanged
	// distance.
	Transform turn;
	turn.rotate(up, delta.x * RADIANS_PER_PIXEL);
	// `up.y` is the cosine of the camera's elevation, so from about 86 degrees on only the
	// sideways turn is applied.
	if (up.y > MIN_UPRIGHTNESS) {
		turn.rotate(side, delta.y * RADIANS_PER_PIXEL);
	}
	move(camera, center + turn.xform(offset));
	camera->look_at(center, up);
}

void Viewer::_zoom(const Spatial *p_object, int p_direction) {
	Camera *camera = viewer_camera.get();
	const Vector3 way = get_origin(p_object) - get_origin(camera);
	const float distance = way.length();
	// The margin of 1 is larger than a wheel step: with a limit of 20, the camera goes from 18.9
	// to 19.82 and stays where it can still orbit.
	if (p_direction > 0 ? distance > min_view_distance : distance < max_view_distance - 1) {
		move(camera, get_origin(camera) + way.normalized() * (p_direction * WHEEL_STEP));
	}
}

void QNRVisualScriptCustomNodeMouseDragViewer::_bind_methods() {
	using Node = QNRVisualScriptCustomNodeMouseDragViewer;
	ClassDB::bind_method({ "set_min_distance_rate_of_view", "rate" }, &Node::set_min_distance_rate_of_view);
	ClassDB::bind_method({ "get_min_distance_rate_of_view" }, &Node::get_min_distance_rate_of_view);
	ClassDB::bind_method({ "set_view_obj_alone_flag", "alone" }, &Node::set_view_obj_alone_flag);
	ClassDB::bind_method({ "get_view_obj_alone_flag" }, &Node::get_view_obj_alone_flag);
	// A factor of the object's size, not a distance. Instances copy both settings when they are
	// created, so later changes don't reach them.
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "min_distance_of_view", PROPERTY_HINT_RANGE, "0.1,10,0.1"), "set_min_distance_rate_of_view",
			"get_min_distance_rate_of_view");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "view_obj_alone"), "set_view_obj_alone_flag", "get_view_obj_alone_flag");
}
