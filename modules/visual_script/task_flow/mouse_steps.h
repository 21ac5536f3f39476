// What the mouse node does in each step.
//
// One node in the whole process drags at a time. While it does, `SpringArm::mouse_drag_active` keeps the arms of cameras still.
//
// Sources: mouse_steps.cpp, mouse_drag.cpp.
#pragma once

#include "modules/visual_script/task_flow/mouse_node.h"
#include "scene/3d/physics/area.h"

class Camera;
class RigidBody;
class Viewport;

class HVKVisualScriptNodeInstanceCustomMouse : public CustomNodeInstance {
	// The sequence outputs.
	enum Event : int {
		EVENT_RELEASE,
		EVENT_DOUBLE_CLICK,
		EVENT_MOVE_WHILE_PRESSED,
		EVENT_WHEEL,
		EVENT_NONE,
	};

	// The wiring holds it.
	const QNRVisualScriptCustomNodeMouse *const node;
	static inline bool was_camera_found = false;
	static inline bool is_any_dragging = false;

	// The text of the first input as it was first read, and the button that it names.
	String key_name;
	int button_index = 0;

	// A click that may become a double click. The time is in milliseconds.
	bool pressed_once = false;
	bool released_once = false;
	bool pressed_twice = false;
	uint64_t press_time = 0;
	Vector2 press_position;
	// The button's release wasn't told yet.
	bool held = false;

	NodeLink<Spatial> target;
	NodeLink<CollisionObject> pick_area;
	NodeLink<Area> manual_pick_area;
	// The target that needs no other area than it has by now.
	NodeLink<Spatial> pickable_target;
	// How the target was marked last.
	int outline = -1;

	bool dragging = false;
	// From the camera, as the drag began; -1 before that is known.
	float drag_distance = -1;
	Vector3 previous_origin;

	Node *_update_pick_area();
	bool _find_camera(const Node *p_scene) const;
	void _make_target_pickable();
	CollisionObject *_pick(const Viewport *p_root) const;
	void _mark_target(bool p_enable, bool p_can_drag);
	Event _detect_event(bool p_is_down, const Vector2 &p_position);

	RigidBody *_get_thrown_body() const;
	void _drag(const Viewport *p_root);
	void _move_target(const Viewport *p_root);
	void _end_drag();

public:
	HVKVisualScriptNodeInstanceCustomMouse(const QNRVisualScriptCustomNodeMouse *p_node, VisualScriptInstance *p_instance) :
			CustomNodeInstance(p_instance), node(p_node) {}
	~HVKVisualScriptNodeInstanceCustomMouse() override;

	TaskKind get_task_kind() const override { return TASK_KIND_MOUSE; }
	int step(const Variant **p_inputs, Variant **p_outputs, StartMode p_start_mode, Variant *p_working_memory, Variant::CallError &r_error,
			String &r_error_text) override {
		return mouse_handle_func(p_inputs, p_outputs, r_error, r_error_text);
	}
	int mouse_handle_func(const Variant **p_inputs, Variant **p_outputs, Variant::CallError &r_error, String &r_error_text);
};
