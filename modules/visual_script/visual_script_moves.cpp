// What tools do with nodes beyond single edits: whole chains go from one function to another, and node paths are set by node alone.

#include "modules/visual_script/visual_script.h"
#include "modules/visual_script/visual_script_function.h"
#include "scene/tree/scene_tree.h"

void QNRVisualScript::hvk_add_visual_fun(const StringName &p_name, int p_id) {
	FAIL_IF(instances.size());
	FAIL_IF(!String(p_name).is_valid_identifier());
	FAIL_IF(functions.has(p_name));
	add_function(p_name);
	if (has_node(HOLDING_FUNCTION, p_id)) {
		_hvk_move_nodes_with_rescan(HOLDING_FUNCTION, p_name, p_id);
	}
}

void QNRVisualScript::hvk_remove_visual_fun(const StringName &p_name) {
	FAIL_IF(instances.size());
	if (!functions.has(p_name)) {
		return;
	}
	// Names that editors in two languages give to entries.
	static constexpr const char *ENTRY_NAMES[] = { "每帧循环调用", "LoopInvoke", "初始化执行一次", "InitExecuteOnce" };
	const auto is_entry = [&](const Ref<QNRVisualScriptNode> &p_node) {
		if (!Object::cast_to<QNRVisualScriptFunction>(p_node.ptr())) {
			return false;
		}
		const String &name = p_node->get_name();
		return name == String(p_name) || std::any_of(std::begin(ENTRY_NAMES), std::end(ENTRY_NAMES), [&](const char *p_entry) {
			return name == String::utf8(p_entry);
		});
	};
	const Function parked = functions[p_name];
	remove_function(p_name);
	if (!functions.has(HOLDING_FUNCTION)) {
		return;
	}
	int entry_id = -1;
	for (const auto &[id, data] : parked.nodes) {
		if (is_entry(data.node)) {
			entry_id = id;
		} else {
			add_node(HOLDING_FUNCTION, id, data.node, data.position);
		}
	}
	for (const SequenceConnection &sc : parked.sequence_connections) {
		if (sc.get_from_node() != entry_id) {
			sequence_connect(HOLDING_FUNCTION, sc.get_from_node(), sc.get_from_output(), sc.get_to_node());
		}
	}
	for (const DataConnection &dc : parked.data_connections) {
		if (dc.get_from_node() != entry_id) {
			data_connect(HOLDING_FUNCTION, dc.get_from_node(), dc.get_from_port(), dc.get_to_node(), dc.get_to_port());
		}
	}
}

// What follows the node goes with it, and the data nodes that all these read. Of several connections at one port the last counts.
void QNRVisualScript::_hvk_move_nodes_with_rescan(const StringName &p_from, const StringName &p_to, int p_start) {
	FAIL_IF(instances.size());
	if (!functions.has(p_from) || !functions.has(p_to)) {
		return;
	}
	const Function source = functions[p_from];
	Set<int> sequenced;
	// By node and output, and by node and input.
	Map<int, Map<int, SequenceConnection>> outputs;
	Map<int, Map<int, DataConnection>> inputs;
	for (const SequenceConnection &sc : source.sequence_connections) {
		sequenced.insert(sc.get_from_node());
		sequenced.insert(sc.get_to_node());
		outputs[sc.get_from_node()][sc.get_from_output()] = sc;
	}
	for (const DataConnection &dc : source.data_connections) {
		inputs[dc.get_to_node()][dc.get_to_port()] = dc;
	}

	Set<int> chain, moved;
	List<SequenceConnection> kept_sequences;
	List<DataConnection> kept_data;
	LocalVector<int> pending;
	const auto visit = [&pending](Set<int> &r_visited, int p_node) {
		if (!r_visited.has(p_node)) {
			r_visited.insert(p_node);
			pending.push_back(p_node);
		}
	};
	const auto take = [&pending] {
		const int node = pending[pending.size() - 1];
		pending.resize(pending.size() - 1);
		return node;
	};
	visit(chain, p_start);
	while (!pending.empty()) {
		if (const auto *found = outputs.find(take())) {
			for (const auto &[output, sc] : found->value()) {
				kept_sequences.push_back(sc);
				visit(chain, sc.get_to_node());
			}
		}
	}
	for (const int id : chain) {
		visit(moved, id);
	}
	while (!pending.empty()) {
		if (const auto *found = inputs.find(take())) {
			for (const auto &[input, dc] : found->value()) {
				// What belongs to another chain stays there.
				if (!sequenced.has(dc.get_from_node()) || chain.has(dc.get_from_node())) {
					kept_data.push_back(dc);
					visit(moved, dc.get_from_node());
				}
			}
		}
	}

	for (const int id : moved) {
		if (const auto *found = source.nodes.find(id)) {
			remove_node(p_from, id);
			add_node(p_to, id, found->value().node, found->value().position);
		}
	}
	for (const SequenceConnection &sc : kept_sequences) {
		sequence_connect(p_to, sc.get_from_node(), sc.get_from_output(), sc.get_to_node());
	}
	for (const DataConnection &dc : kept_data) {
		data_connect(p_to, dc.get_from_node(), dc.get_from_port(), dc.get_to_node(), dc.get_to_port());
	}
}

SceneTree *QNRVisualScript::hvk_get_tree() const {
	for (const auto &[owner, instance] : instances) {
		const Node *node = Object::cast_to<Node>(owner);
		if (SceneTree *tree = node ? node->get_tree() : nullptr) {
			return tree;
		}
	}
	return nullptr;
}

static Ref<QNRVisualScriptNode> find_by_id(const QNRVisualScript::ByName<QNRVisualScript::Function> &p_functions, int p_id) {
	for (const auto &[name, function] : p_functions) {
		if (const auto *found = function.nodes.find(p_id)) {
			return found->value().node;
		}
	}
	return Ref<QNRVisualScriptNode>();
}

void QNRVisualScript::hvk_set_vsn_nodepath_of_specified_port(int p_id, int p_port, const NodePath &p_path) {
	if (const Ref<QNRVisualScriptNode> node = find_by_id(functions, p_id); node.is_valid()) {
		node->set_default_input_value(p_port, p_path);
		emit_signal("hvk_vsn_default_nodepath_changed", p_id);
	}
}

void QNRVisualScript::hvk_set_vsn_nodepath_property(int p_id, const String &p_property, const NodePath &p_path) {
	if (const Ref<QNRVisualScriptNode> node = find_by_id(functions, p_id); node.is_valid()) {
		node->set(p_property, p_path);
	}
}
