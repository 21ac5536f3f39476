/*
 * Gives a visual script node its ports and settings according to the task it stands for, and keeps
 * what some tasks have to remember. The task's name selects a row of TASKS, from which the port
 * counts come, while switches on the task give port types and the extra property. Files that hold
 * only a number are led to a name through OLD_MODES. Separately, the area callbacks keep a list of
 * bodies that is_in_area searches, and take_snapshot stores global transforms that init_partial
 * puts back by index.
 */
#include "modules/visual_script/task_flow/task_node.h"

#include "core/engine/engine.h"

using Custom = QNRHVKVisualScriptCustomNode;

// By `Task`. A count of -1 is a setting of the node.
static constexpr struct {
	// The place of a row is the value of its `Task`: set_logic_type casts the index, and the port
	// getters index by task. A new row therefore needs its enum value at the same place.
	const char *name;
	// For -1 the number comes from task_split_num.
	int sequence_outputs;
	// For -1 the number comes from use_default_args.
	int inputs;
	int outputs;
} TASKS[] = {
	{ "", 0, 0, 0 },
	{ "Initialize", 1, 0, 0 },
	{ "MainTask", 1, 0, 0 },
	{ "SplitTask", -1, 0, 1 },
	{ "CombineTask", 2, -1, 1 },
	{ "FlowControl", 1, 2, 0 },
	{ "Keyboard", 4, 1, 1 },
	{ "AreaTrigger", 4, 2, 1 },
	{ "Timer", 2, 2, 1 },
	{ "ResetScene", 0, 0, 0 },
	{ "InitPartial", 0, 2, 0 },
	{ "ChangeScene", 2, 1, 0 },
	{ "PrintString", 1, 1, 0 },
	{ "AnimPlayer", 2, 3, 2 },
};

// The numbers of files without names are other ones than those of `CustomMode`.
static constexpr struct {
	// The number as it stands in the file; task and mode are what it turns into.
	int stored;
	Custom::Task task;
	Custom::CustomMode mode;
} OLD_MODES[] = {
	{ 0, Custom::TASK_INITIALIZE, Custom::ACTIVE },
	{ 1, Custom::TASK_MAIN, Custom::LOOP },
	{ 2, Custom::TASK_SPLIT_FLOW, Custom::TASK_SPLIT },
	{ 3, Custom::TASK_FLOW_CONTROL, Custom::TASK_CONTROL },
	{ 4, Custom::TASK_KEYBOARD, Custom::KEYBOARD },
	{ 6, Custom::TASK_AREA_TRIGGER, Custom::AREA_TIGGER },
	{ 7, Custom::TASK_TIMER, Custom::TIMER },
	{ 8, Custom::TASK_COMBINE, Custom::COMBINATION },
	{ 9, Custom::TASK_RESET_SCENE, Custom::INIT },
	{ 13, Custom::TASK_CHANGE_SCENE, Custom::CHANGE_SCENE },
	{ 14, Custom::TASK_INIT_PARTIAL, Custom::INIT_PARTIAL },
	{ 15, Custom::TASK_PRINT_STRING, Custom::PRINT_STRING },
};

// Hint of a property whose text names keys.
static constexpr int HINT_KEY_TEXT = 37;

// Settings

void Custom::set_logic_type(const String &p_type) {
	if (logic_type == p_type) {
		return;
	}
	logic_type = p_type;
	// A name that isn't in the table is kept as text but leaves the node without a task, and so
	// without ports. The empty name ends here, too, as the loop begins after row 0.
	task = TASK_NONE;
	for (int i = TASK_INITIALIZE; i <= TASK_ANIM_PLAYER; ++i) {
		if (p_type == TASKS[i].name) {
			task = Task(i);
		}
	}
	ports_changed_notify();
}

void Custom::set_custom_mode(CustomMode p_mode) {
	custom_mode = p_mode;
	// With a name present, the number is only stored and doesn't affect the task.
	if (!logic_type.empty()) {
		return;
	}
	// A stored 6 becomes AREA_TIGGER with the name "AreaTrigger". A number without a row, such as
	// 5, stays as it is and gives no task. Once set_logic_type has filled in the name, later calls
	// end at the check above, so a number that was translated isn't translated again.
	for (const auto &old : OLD_MODES) {
		if (old.stored == p_mode) {
			custom_mode = old.mode;
			set_logic_type(TASKS[old.task].name);
			return;
		}
	}
}

void Custom::set_task_split_num(uint32_t p_num) {
	task_split_num = p_num;
	ports_changed_notify();
}

void Custom::set_use_default_args(int p_amount) {
	// Only the upper end is checked here; a negative amount passes and counts as no ports in
	// get_input_value_port_count.
	FAIL_IF(p_amount > MAX_PORTS, "A node has at most " + itos(MAX_PORTS) + " ports.");
	change_setting(this, use_default_args, p_amount);
}

void Custom::set_singleton(const StringName &p_singleton) {
	if (singleton == p_singleton) {
		return;
	}
	singleton = p_singleton;
	// If no such singleton is registered, base_type keeps what it had.
	if (const Object *object = Engine::get_singleton()->get_singleton_object(singleton)) {
		base_type = object->get_class_name();
	}
	ports_changed_notify();
}

// The name isn't compared: a task has at most one property of this kind, so the task alone tells
// which one is meant. It must therefore be known before the value arrives. _get and
// _get_property_list have to cover the same tasks.
bool Custom::_set(const StringName &, const Variant &p_value) {
	switch (task) {
		case TASK_SPLIT_FLOW: set_task_split_num(int(p_value)); return true;
		case TASK_COMBINE: set_use_default_args(p_value); return true;
		case TASK_AREA_TRIGGER: triggered_area_path = p_value; return true;
		default: return false;
	}
}

bool Custom::_get(const StringName &, Variant &r_value) const {
	switch (task) {
		// Given as a signed int, the type under which _get_property_list announces it.
		case TASK_SPLIT_FLOW: r_value = int(task_split_num); return true;
		case TASK_COMBINE: r_value = use_default_args; return true;
		case TASK_AREA_TRIGGER: r_value = triggered_area_path; return true;
		default: return false;
	}
}

void Custom::_get_property_list(List<PropertyInfo> *p_list) const {
	switch (task) {
		case TASK_SPLIT_FLOW: p_list->push_back(PropertyInfo(Variant::INT, "(TaskSplit)Num")); break;
		case TASK_COMBINE: p_list->push_back(PropertyInfo(Variant::INT, "(Combine)TaskNum")); break;
		case TASK_AREA_TRIGGER:
			p_list->push_back(PropertyInfo(Variant::NODE_PATH, "TriggeredArea", PROPERTY_HINT_NODE_PATH_VALID_TYPES, "Area"));
			break;
		default: break;
	}
}

// Ports

int Custom::get_output_sequence_port_count() const {
	const int count = TASKS[task].sequence_outputs;
	// The field is unsigned, so a -1 set through the property is held as 4294967295. The cast
	// turns it back into -1, and MAX makes that 0 ports.
	return count >= 0 ? count : MAX(int(task_split_num), 0);
}

void Custom::grow_sequence_outputs(int p_count) {
	// p_count is the new total, not what is added. The other tasks have a fixed number in TASKS
	// and ignore the call.
	if (task == TASK_SPLIT_FLOW) {
		set_task_split_num(p_count);
	}
}

String Custom::get_output_sequence_port_text(int p_port) const {
	// Relies on Initialize, MainTask and SplitTask being neighbours in `Task`. Their ports read
	// "-0", "-1" and so on; those of other tasks have no text.
	return task >= TASK_INITIALIZE && task <= TASK_SPLIT_FLOW ? "-" + itos(p_port) : String();
}

int Custom::get_input_value_port_count() const {
	const int count = TASKS[task].inputs;
	return count >= 0 ? count : MAX(use_default_args, 0);
}

int Custom::get_output_value_port_count() const { return TASKS[task].outputs; }

PropertyInfo Custom::get_input_value_port_info(int p_port) const {
	switch (task) {
		case TASK_COMBINE: return PropertyInfo(Variant::BOOL, "");
		// A port outside the two of the table gets an empty description instead of a type.
		case TASK_FLOW_CONTROL: return p_port >= 0 && p_port < 2 ? PropertyInfo(Variant::BOOL, "") : PropertyInfo();
		case TASK_KEYBOARD: return PropertyInfo(Variant::STRING, "", PropertyHint(HINT_KEY_TEXT));
		case TASK_AREA_TRIGGER:
			switch (p_port) {
				case 0: return PropertyInfo(Variant::NODE_PATH, "", PROPERTY_HINT_NODE_PATH_VALID_TYPES, "Area");
				case 1: return PropertyInfo(Variant::NODE_PATH, "");
				default: return PropertyInfo();
			}
		case TASK_TIMER:
			switch (p_port) {
				case 0: return PropertyInfo(Variant::REAL, "");
				case 1: return PropertyInfo(Variant::BOOL, "");
				default: return PropertyInfo();
			}
		case TASK_INIT_PARTIAL:
			switch (p_port) {
				case 0: return PropertyInfo(Variant::OBJECT, u"任务拆分实例");
				case 1: return PropertyInfo(Variant::INT, u"分支任务索引");
				default: return PropertyInfo(Variant::NIL, u"未处理类型");
			}
		case TASK_CHANGE_SCENE: return PropertyInfo(Variant::STRING, "");
		case TASK_PRINT_STRING: return PropertyInfo(Variant::STRING, "str");
		default: return PropertyInfo();
	}
}

// The port isn't looked at, as no task with a type here has more than one output. AnimPlayer has
// two and falls to the default, which names no type.
PropertyInfo Custom::get_output_value_port_info(int) const {
	switch (task) {
		case TASK_SPLIT_FLOW: return PropertyInfo(Variant::OBJECT, "");
		case TASK_INITIALIZE:
		case TASK_MAIN:
		case TASK_COMBINE:
		case TASK_KEYBOARD:
		case TASK_AREA_TRIGGER:
		case TASK_TIMER: return PropertyInfo(Variant::BOOL, "");
		default: return PropertyInfo();
	}
}

// Areas

void Custom::area_trigger_entered_signal_callback(Node *p_node, Node *p_area) {
	const Presence presence{ p_area, p_node };
	// A body is listed once for each area, so a repeated signal adds nothing and one exit is
	// enough to remove it.
	if (p_node && bodies_in_areas.find(presence) < 0) {
		bodies_in_areas.push_back(presence);
	}
}

void Custom::area_trigger_exited_signal_callback(Node *p_node, Node *p_area) {
	// What was freed on the way goes with the one that left.
	uint32_t kept = 0;
	// Entries are moved forward within the same array. `kept` never passes the one being read, so
	// none is overwritten before its turn, and the order stays. From A, B, C with B leaving, A and
	// C remain and the size becomes 2.
	for (const Presence &presence : bodies_in_areas) {
		const Node *body = presence.body.get();
		const bool has_left = body == p_node && presence.is_of(p_area);
		// An entry that was made without an area stays until its body leaves or is freed; one
		// whose area has been freed goes now.
		if (body && !has_left && (!presence.area.is_set() || presence.area)) {
			bodies_in_areas[kept++] = presence;
		}
	}
	bodies_in_areas.resize(kept);
}

bool Custom::is_in_area(const Node *p_target, const Node *p_area) const {
	// Signals name the body and not its shape, so a CollisionShape as the target stands for its
	// parent. Any other target counts when the body is the target itself or lies below it: a body
	// under a "Player" node brings "Player" into the area. The target must not be null.
	const Node *shape_owner = p_target->is_class("CollisionShape") ? p_target->get_parent() : nullptr;
	for (const Presence &presence : bodies_in_areas) {
		const Node *body = presence.is_of(p_area) ? presence.body.get() : nullptr;
		if (body && (body == shape_owner || is_in_subtree(body, p_target))) {
			return true;
		}
	}
	return false;
}

// Snapshots

void Custom::_collect_restore_info(Node *p_node, LocalVector<RestoreInfo> &r_nodes) {
	if (const Spatial *spatial = Object::cast_to<Spatial>(p_node)) {
		// Parents are listed before their children. init_partial keeps that order, so a parent
		// that moves its children along is followed by their own transforms, which put them right.
		r_nodes.push_back({ spatial, spatial->get_global_transform() });
	}
	for (int i = 0; i < p_node->get_child_count(); ++i) {
		_collect_restore_info(p_node->get_child(i), r_nodes);
	}
}

void Custom::take_snapshot(Node *p_scene) {
	// Else the first one would forever be that of a scene that was loaded anew since.
	uint32_t kept = 0;
	// Removal shifts the indices that init_partial takes: if the scene of snapshot 0 is gone and
	// that of 1 is alive, the latter becomes 0 and the new one 1.
	for (uint32_t i = 0; i < split_snapshots.size(); ++i) {
		if (split_snapshots[i].scene) {
			// Moving an element onto itself could empty its list of nodes.
			if (kept != i) {
				split_snapshots[kept] = std::move(split_snapshots[i]);
			}
			++kept;
		}
	}
	split_snapshots.resize(kept);
	Snapshot snapshot{ p_scene, {} };
	// Reads global transforms, so the scene should be in the tree by now.
	_collect_restore_info(p_scene, snapshot.nodes);
	split_snapshots.push_back(std::move(snapshot));
}

void Custom::init_partial(int p_snapshot) {
	// With two snapshots, 0 and 1 are valid; for any other index nothing moves.
	if (p_snapshot < 0 || p_snapshot >= int(split_snapshots.size())) {
		return;
	}
	// A copy: whoever hears of the moves may take a new one.
	const LocalVector<RestoreInfo> nodes = split_snapshots[p_snapshot].nodes;
	for (const RestoreInfo &info : nodes) {
		Spatial *spatial = info.node.get();
		// Nodes that were freed or taken out of the tree since are passed over. Those added since
		// aren't in the list and stay where they are.
		if (spatial && spatial->is_inside_tree()) {
			spatial->set_global_transform(info.global_transform);
		}
	}
}

void Custom::_bind_methods() {
	ClassDB::bind_method({ "set_triggered_area_path", "path" }, &Custom::set_triggered_area_path);
	ClassDB::bind_method({ "get_triggered_area_path" }, &Custom::get_triggered_area_path);
	ClassDB::bind_method({ "set_custom_mode", "custom_mode" }, &Custom::set_custom_mode);
	ClassDB::bind_method({ "get_custom_mode" }, &Custom::get_custom_mode);
	ClassDB::bind_method({ "set_logic_type", "logic_type" }, &Custom::set_logic_type);
	ClassDB::bind_method({ "get_logic_type" }, &Custom::get_logic_type);
	// The default for the second argument lets a signal that brings only the body call this; the
	// area is then null.
	ClassDB::bind_method(
			{ "area_trigger_entered_signal_callback", "area", "trigger" }, &Custom::area_trigger_entered_signal_callback, Variant());
	ClassDB::bind_method(
			{ "area_trigger_exited_signal_callback", "area", "trigger" }, &Custom::area_trigger_exited_signal_callback, Variant());
	ClassDB::bind_method({ "set_task_split_num", "num" }, &Custom::set_task_split_num);
	ClassDB::bind_method({ "get_task_split_num" }, &Custom::get_task_split_num);
	ClassDB::bind_method({ "set_call_mode", "mode" }, &Custom::set_call_mode);
	ClassDB::bind_method({ "get_call_mode" }, &Custom::get_call_mode);
	ClassDB::bind_method({ "set_rpc_call_mode", "mode" }, &Custom::set_rpc_call_mode);
	ClassDB::bind_method({ "get_rpc_call_mode" }, &Custom::get_rpc_call_mode);
	ClassDB::bind_method({ "set_base_type", "base_type" }, &Custom::set_base_type);
	ClassDB::bind_method({ "get_base_type" }, &Custom::get_base_type);
	ClassDB::bind_method({ "set_base_script", "base_script" }, &Custom::set_base_script);
	ClassDB::bind_method({ "get_base_script" }, &Custom::get_base_script);
	ClassDB::bind_method({ "set_basic_type", "basic_type" }, &Custom::set_basic_type);
	ClassDB::bind_method({ "get_basic_type" }, &Custom::get_basic_type);
	ClassDB::bind_method({ "set_singleton", "singleton" }, &Custom::set_singleton);
	ClassDB::bind_method({ "get_singleton" }, &Custom::get_singleton);
	ClassDB::bind_method({ "set_function", "function" }, &Custom::set_function);
	ClassDB::bind_method({ "get_function" }, &Custom::get_function);
	ClassDB::bind_method({ "set_base_path", "base_path" }, &Custom::set_base_path);
	ClassDB::bind_method({ "get_base_path" }, &Custom::get_base_path);
	ClassDB::bind_method({ "set_use_default_args", "amount" }, &Custom::set_use_default_args);
	ClassDB::bind_method({ "get_use_default_args" }, &Custom::get_use_default_args);
	ClassDB::bind_method({ "_set_argument_cache", "argument_cache" }, &Custom::_set_argument_cache);
	ClassDB::bind_method({ "_get_argument_cache" }, &Custom::_get_argument_cache);
	ClassDB::bind_method({ "set_validate", "enable" }, &Custom::set_validate);
	ClassDB::bind_method({ "get_validate" }, &Custom::get_validate);

	// In this order: with its name known, a task keeps its number.
	BIND_PROPERTY(PropertyInfo(Variant::STRING, "logic_type", PROPERTY_HINT_NONE, "active,key,mouse", PROPERTY_USAGE_NOEDITOR),
			"set_logic_type", "get_logic_type");
	// A file without a name gets here with logic_type still empty, which is what makes
	// set_custom_mode translate the number. Both properties are stored but not shown in the
	// inspector.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "custom_mode", PROPERTY_HINT_NONE, "active,key,mouse", PROPERTY_USAGE_NOEDITOR),
			"set_custom_mode", "get_custom_mode");

	BIND_ENUM_CONSTANT(CALL_MODE_SELF);
	BIND_ENUM_CONSTANT(CALL_MODE_NODE_PATH);
	BIND_ENUM_CONSTANT(CALL_MODE_INSTANCE);
	BIND_ENUM_CONSTANT(CALL_MODE_BASIC_TYPE);
	BIND_ENUM_CONSTANT(CALL_MODE_SINGLETON);
	BIND_ENUM_CONSTANT(RPC_DISABLED);
	BIND_ENUM_CONSTANT(RPC_RELIABLE);
	BIND_ENUM_CONSTANT(RPC_UNRELIABLE);
	BIND_ENUM_CONSTANT(RPC_RELIABLE_TO_ID);
	BIND_ENUM_CONSTANT(RPC_UNRELIABLE_TO_ID);
	BIND_ENUM_CONSTANT(ACTIVE);
	BIND_ENUM_CONSTANT(LOOP);
	BIND_ENUM_CONSTANT(TASK_SPLIT);
	BIND_ENUM_CONSTANT(COMBINATION);
	BIND_ENUM_CONSTANT(TASK_CONTROL);
	BIND_ENUM_CONSTANT(KEYBOARD);
	BIND_ENUM_CONSTANT(MOUSE);
	BIND_ENUM_CONSTANT(AREA_TIGGER);
	BIND_ENUM_CONSTANT(TIMER);
	BIND_ENUM_CONSTANT(PRINT_STRING);
	BIND_ENUM_CONSTANT(INIT);
	BIND_ENUM_CONSTANT(MULTI_PLAYER);
	BIND_ENUM_CONSTANT(ANIM_PLAYER);
	BIND_ENUM_CONSTANT(INIT_PARTIAL);
	BIND_ENUM_CONSTANT(CHANGE_SCENE);
}
