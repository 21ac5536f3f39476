// What the tasks of `QNRHVKVisualScriptCustomNode` do.

#include "core/engine/os.h"
#include "core/input/input.h"
#include "core/input/keyboard.h"
#include "core/text/print_string.h"
#include "modules/visual_script/task_flow/pick_area.h"
#include "modules/visual_script/task_flow/task_node.h"
#include "scene/3d/physics/area.h"
#include "scene/tree/scene_tree.h"

using Custom = QNRHVKVisualScriptCustomNode;

// The first task of all waits for a scene.
static bool was_scene_seen = false;

// Carries out one node for one running script instance. The node itself is shared, so what must
// last between steps for this instance alone (branch, gate, key, timer, last area state) is kept
// here, while snapshots and the list of bodies in areas stay on the node. `step` picks the method
// for the task; the number it returns is the output to go on with, or a STEP bit that changes how
// the flow goes on.
class HVKVisualScriptNodeInstanceCustom : public CustomNodeInstance {
	// The wiring holds it.
	Custom *const node;
	const Custom::Task task;
	const bool validate;

	// Split
	const int branch_count;
	// The branch that the next step of a split starts. It goes back to 0 after the last one.
	int next_branch = 0;
	int snapshot_count = 0;

	// Set only by a pass made while the "only once" input is true; `restart` leaves it alone.
	bool was_gate_passed = false;

	// Keys
	String key_text;
	// -1 until a single key has been looked up. Combinations with a plus don't use it.
	int key_code = -1;
	bool key_was_pressed = false;

	// The timer. Milliseconds of `OS::get_ticks_msec`, which nobody sets back.
	bool is_timer_running = false;
	uint64_t timer_start = 0;

	// Areas
	const NodePath area_path;
	NodeLink<Area> connected_area;
	NodeLink<Spatial> noticeable_target;
	bool was_inside = false;

	int _split(StartMode p_start_mode, Variant &r_node, Variant::CallError &r_error, String &r_error_text);
	int _pass_gate(bool p_is_open, bool p_only_once, Variant &r_memory);
	int _combine(const Variant **p_conditions, Variant &r_result) const;
	int _watch_key(const Variant &p_text, Variant &r_is_pressed);
	bool _is_key_pressed();
	int _watch_area(const Variant **p_inputs, Variant &r_is_inside, Variant::CallError &r_error, String &r_error_text);
	void _make_noticeable(Spatial *p_target);
	void _connect_area(Area *p_area, Variant::CallError &r_error, String &r_error_text);
	int _wait(const Variant **p_inputs, Variant &r_has_fired, StartMode p_start_mode, Variant &r_memory);
	int _change_scene(const String &p_path) const;

public:
	HVKVisualScriptNodeInstanceCustom(Custom *p_node, VisualScriptInstance *p_instance) :
			CustomNodeInstance(p_instance), node(p_node), task(p_node->get_task()), validate(p_node->get_validate()),
			branch_count(p_node->get_output_sequence_port_count()), area_path(p_node->get_triggered_area_path()) {}

	bool is_task_flow_instance() const override { return true; }
	TaskKind get_task_kind() const override;
	// Only the split starts over. A running timer, a used gate and the last key and area states
	// live through a restart.
	void restart() override { next_branch = 0; }
	int step(const Variant **p_inputs, Variant **p_outputs, StartMode p_start_mode, Variant *p_working_memory, Variant::CallError &r_error,
			String &r_error_text) override;
};

VisualScriptNodeInstance *Custom::create_node_instance(VisualScriptInstance *p_instance) {
	return memnew(HVKVisualScriptNodeInstanceCustom(this, p_instance));
}

VisualScriptNodeInstance::TaskKind HVKVisualScriptNodeInstanceCustom::get_task_kind() const {
	switch (task) {
		case Custom::TASK_TIMER: return TASK_KIND_TIMER;
		case Custom::TASK_SPLIT_FLOW: return TASK_KIND_SPLIT;
		case Custom::TASK_KEYBOARD:
		case Custom::TASK_AREA_TRIGGER: return TASK_KIND_TRIGGER;
		default: return TASK_KIND_NONE;
	}
}

// Tasks that return from inside the switch choose their own output. Those that leave it with
// `break` go on to the end and take output 0.
int HVKVisualScriptNodeInstanceCustom::step(const Variant **p_inputs, Variant **p_outputs, StartMode p_start_mode,
		Variant *p_working_memory, Variant::CallError &r_error, String &r_error_text) {
	Node *owner = get_owner_node();
	// The flag is shared by all instances: once one step has found a scene, no later step of any
	// node makes this check, so tasks that need the owner or the scene must test for them again.
	if (!was_scene_seen) {
		if (!owner) {
			return fail_step(r_error, r_error_text, "[HVK]collect init info failed, can't get node");
		}
		if (!find_current_scene(owner)) {
			return fail_step(r_error, r_error_text, "[HVK]collect init info failed, can't get root");
		}
		was_scene_seen = true;
	}
	switch (task) {
		case Custom::TASK_SPLIT_FLOW: return _split(p_start_mode, *p_outputs[0], r_error, r_error_text);
		case Custom::TASK_FLOW_CONTROL: return _pass_gate(*p_inputs[0], *p_inputs[1], *p_working_memory);
		case Custom::TASK_KEYBOARD: return _watch_key(*p_inputs[0], *p_outputs[0]);
		case Custom::TASK_AREA_TRIGGER: return _watch_area(p_inputs, *p_outputs[0], r_error, r_error_text);
		case Custom::TASK_TIMER: return _wait(p_inputs, *p_outputs[0], p_start_mode, *p_working_memory);
		case Custom::TASK_COMBINE: return _combine(p_inputs, *p_outputs[0]);
		case Custom::TASK_CHANGE_SCENE: return _change_scene(*p_inputs[0]);
		case Custom::TASK_RESET_SCENE:
			if (owner && owner->is_inside_tree()) {
				owner->get_tree()->reload_current_scene();
			}
			break;
		// The first input is meant to be what a split puts into its value output, which is the
		// split's node. The second is the index of one of the snapshots kept there.
		case Custom::TASK_INIT_PARTIAL: {
			Custom *split = Object::cast_to<Custom>(*p_inputs[0]);
			if (!split) {
				return fail_step(r_error, r_error_text, "[HVK]init partial failed, can't convert node to custom node");
			}
			split->init_partial(*p_inputs[1]);
			break;
		}
		case Custom::TASK_PRINT_STRING: print_line(*p_inputs[0]); break;
		default: break;
	}
	if (!validate) {
		r_error.error = Variant::CallError::CALL_OK;
		r_error_text = String();
	}
	return 0;
}

// Flow

int HVKVisualScriptNodeInstanceCustom::_split(StartMode p_start_mode, Variant &r_node, Variant::CallError &r_error, String &r_error_text) {
	// The graph was wired for that many.
	const int count = MIN(node->get_output_sequence_port_count(), branch_count);
	// True when there are no branches, or when the node has lost outputs since the last step. With
	// `next_branch` at 2 and only 2 outputs left, a continued sequence ends here, while a fresh
	// start goes on with branch 0.
	if (next_branch >= count) {
		next_branch = 0;
		if (count == 0 || p_start_mode == START_MODE_CONTINUE_SEQUENCE) {
			return STEP_NO_ADVANCE_BIT;
		}
	}
	// One snapshot is taken per step until there are as many as branches. With 3 branches the
	// first three steps take one each, before their branch runs, and later rounds take no more.
	if (snapshot_count < count) {
		const Node *owner = get_owner_node();
		if (!owner) {
			return fail_step(r_error, r_error_text, "[HVK]multi task, can't get node");
		}
		Node *scene = find_current_scene(owner);
		if (!scene) {
			return fail_step(r_error, r_error_text, "[HVK]multi task, can't get root");
		}
		node->take_snapshot(scene);
		++snapshot_count;
	}
	r_node = node;
	const int branch = next_branch;
	const bool is_last = branch == count - 1;
	next_branch = is_last ? 0 : branch + 1;
	// The bit makes the flow come back to this node when the branch has ended, so that the next
	// one can start. Three branches give 0 with the bit, 1 with the bit, then a plain 2, after
	// which nothing comes back.
	return is_last ? branch : branch | STEP_PUSH_STACK_BIT;
}

// A closed gate stops the flow without using up the single pass, so it can still be passed once
// when it opens later.
int HVKVisualScriptNodeInstanceCustom::_pass_gate(bool p_is_open, bool p_only_once, Variant &r_memory) {
	if (!p_is_open || (p_only_once && was_gate_passed)) {
		r_memory = STEP_NO_ADVANCE_BIT;
		return STEP_NO_ADVANCE_BIT;
	}
	// Passes made while `p_only_once` is false don't count. If it becomes true afterwards, one
	// more pass is let through.
	was_gate_passed = was_gate_passed || p_only_once;
	return 0;
}

int HVKVisualScriptNodeInstanceCustom::_combine(const Variant **p_conditions, Variant &r_result) const {
	// The smaller number keeps the loop within the inputs that were really handed over, even if
	// the node's setting has changed since.
	const int count = MIN(node->get_use_default_args(), get_input_port_count());
	int true_count = 0;
	while (true_count < count && bool(*p_conditions[true_count])) {
		++true_count;
	}
	// The loop stops at the first false condition: true, false, true leaves `true_count` at 1 of
	// 3, so the result is false and output 1 is taken. Without conditions, 0 >= 0 makes it true.
	const bool is_true = true_count >= count;
	r_result = is_true;
	return is_true ? 0 : 1;
}

// The first step only starts the clock and doesn't advance, even for a wait of 0 seconds. Later
// steps take output 1 while waiting and output 0 when the time is up.
int HVKVisualScriptNodeInstanceCustom::_wait(const Variant **p_inputs, Variant &r_has_fired, StartMode p_start_mode, Variant &r_memory) {
	const uint64_t now = OS::get_singleton()->get_ticks_msec();
	if (!is_timer_running) {
		// A sweep only looks after timers that already run; it must not start one.
		if (p_start_mode != START_MODE_SWEEP_TIMER) {
			is_timer_running = true;
			timer_start = now;
		}
		r_memory = *p_inputs[0];
		return STEP_NO_ADVANCE_BIT;
	}
	// The input is in seconds, the clock in milliseconds. Started at 2000 with 1.5, a step at 3400
	// has 1400 of 1500 and waits, and one at 3500 fires. The subtraction is done on integers,
	// because a float would lose milliseconds of a large tick count.
	const bool has_fired = float(now - timer_start) >= float(*p_inputs[0]) * 1000.0;
	r_has_fired = has_fired;
	if (!has_fired) {
		return 1;
	}
	// The next round counts from the step that noticed the end, so lateness isn't made up for. If
	// the second input is false the timer stops, and the next ordinary step starts it anew.
	timer_start = now;
	is_timer_running = *p_inputs[1];
	return 0;
}

int HVKVisualScriptNodeInstanceCustom::_change_scene(const String &p_path) const {
	const Node *owner = get_owner_node();
	// An owner that is missing or outside the tree has no scene to change, and ends in the general
	// message below.
	const Error error = owner && owner->is_inside_tree() ? owner->get_tree()->change_scene(p_path) : ERR_UNCONFIGURED;
	switch (error) {
		case OK: return 0;
		case ERR_CANT_OPEN: PRINT_ERROR("change scene failed, \"" + p_path + "\" can't be loaded into a PackedScene"); break;
		case ERR_CANT_CREATE: PRINT_ERROR("change scene failed, \"" + p_path + "\" can't be instantiated"); break;
		default: PRINT_ERROR("change scene failed"); break;
	}
	return 1;
}

// Keys

bool HVKVisualScriptNodeInstanceCustom::_is_key_pressed() {
	const Input *input = Input::get_singleton();
	// A plus in front is the key of that name.
	const int plus = key_text.find("+", 1);
	// "Ctrl+A" is cut at 4 into "Ctrl" and "A", and both must be down. As only the first plus
	// found cuts, "Ctrl++" gives "Ctrl" and "+".
	if (plus >= 0) {
		return input->is_key_pressed(find_scancode(key_text.substr(0, plus))) &&
				input->is_key_pressed(find_scancode(key_text.substr(plus + 1, key_text.length())));
	}
	if (key_code == -1) {
		key_code = find_scancode(key_text);
	}
	return input->is_key_pressed(key_code);
}

int HVKVisualScriptNodeInstanceCustom::_watch_key(const Variant &p_text, Variant &r_is_pressed) {
	// The first text that isn't empty is kept, so `key_code`, once looked up, always belongs to
	// `key_text`.
	if (key_text.empty()) {
		key_text = p_text;
	}
	const bool is_pressed = !key_text.empty() && _is_key_pressed();
	r_is_pressed = is_pressed;
	const bool has_changed = std::exchange(key_was_pressed, is_pressed) != is_pressed;
	// Output 0 is for just pressed, 1 for held, 2 for just released and 3 for not pressed. A key
	// that is up, down, down, up, up gives 3, 0, 1, 2, 3.
	return is_pressed ? (has_changed ? 0 : 1) : (has_changed ? 2 : 3);
}

// Areas

// Gives a target that is only drawn an area of its own.
void HVKVisualScriptNodeInstanceCustom::_make_noticeable(Spatial *p_target) {
	PickAreaMeasure measure;
	measure.measure_node_visual_box(p_target);
	// The boxes of the children are measured only when the node itself has neither a collision nor
	// something drawn.
	if (!measure.has_collision && !measure.found) {
		measure.measure_subtree_visual_box(p_target);
	}
	// The target is remembered only on success, so a target that got no area is tried again at the
	// next step.
	if (measure.has_collision || measure.build_manual_pick_area(p_target)) {
		noticeable_target = p_target;
	}
}

void HVKVisualScriptNodeInstanceCustom::_connect_area(Area *p_area, Variant::CallError &r_error, String &r_error_text) {
	static constexpr struct {
		const char *signal;
		const char *method;
	} CONNECTIONS[] = {
		{ "area_entered", "area_trigger_entered_signal_callback" },
		{ "area_exited", "area_trigger_exited_signal_callback" },
		{ "body_entered", "area_trigger_entered_signal_callback" },
		{ "body_exited", "area_trigger_exited_signal_callback" },
	};
	for (const auto &connection : CONNECTIONS) {
		// Another instance may have connected the same area already, as the receiver is the shared
		// node. The area is bound as an extra argument and reaches the callback after the one that
		// the signal sends.
		if (!p_area->is_connected(connection.signal, node, connection.method) &&
				p_area->connect(connection.signal, node, connection.method, { p_area }) != OK) {
			fail_step(r_error, r_error_text, "[HVK]area trigger, connect signal(" + String(connection.signal) + ") failed");
		}
	}
	connected_area = p_area;
	// Nobody tells again of those that came before.
	if (p_area->is_monitoring()) {
		for (const Array &present : { p_area->get_overlapping_areas(), p_area->get_overlapping_bodies() }) {
			for (int i = 0; i < present.size(); ++i) {
				node->area_trigger_entered_signal_callback(present[i], p_area);
			}
		}
	}
}

int HVKVisualScriptNodeInstanceCustom::_watch_area(
		const Variant **p_inputs, Variant &r_is_inside, Variant::CallError &r_error, String &r_error_text) {
	const auto fail = [&](const char *p_text) {
		fail_step(r_error, r_error_text, p_text);
		return 1;
	};
	const Node *owner = get_owner_node();
	if (!owner) {
		return fail("[HVK]area trigger, can not convert obj to node");
	}
	const Node *scene = find_current_scene(owner);
	if (!scene) {
		return fail("[HVK]area trigger, can't find edit root node");
	}
	// The path set on the node starts from the current scene, the one from the input from the
	// owner. The target's path below starts from the owner as well.
	Area *area = Object::cast_to<Area>(area_path.is_empty() ? owner->get_node_or_null(*p_inputs[0]) : scene->get_node_or_null(area_path));
	if (!area) {
		return fail("[HVK]area trigger, can't find specific area, please check your node(or property) setting");
	}
	Spatial *target = Object::cast_to<Spatial>(owner->get_node_or_null(*p_inputs[1]));
	if (!target) {
		return fail("[HVK]area trigger, can't find target(spatial)");
	}
	// Measuring is done again only when the target has changed or hasn't been made noticeable yet.
	if (noticeable_target.get() != target) {
		_make_noticeable(target);
	}
	if (!connected_area) {
		_connect_area(area, r_error, r_error_text);
	}
	const bool is_inside = node->is_in_area(target, connected_area.get());
	r_is_inside = is_inside;
	const bool has_changed = std::exchange(was_inside, is_inside) != is_inside;
	// The order differs from that of the keys: 0 is just entered, 1 just left, 2 still inside, 3
	// still outside. Outside, inside, inside, outside gives 3, 0, 2, 1.
	return has_changed ? (is_inside ? 0 : 1) : (is_inside ? 2 : 3);
}
