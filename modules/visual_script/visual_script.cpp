/*
 * Keeps the graphs of a visual script, one per function, each with its nodes, their positions and
 * the sequence and data connections between them. Edits of the graph's structure first call
 * `_forget_wiring`, since the wiring made from the old graph no longer fits, and adding, removing
 * or connecting is refused while the script has instances. A node that is added reports changes of
 * its ports through a signal. `_node_ports_changed` answers it by dropping or moving the
 * connections of that node, so that they match its ports again.
 */
#include "modules/visual_script/visual_script.h"

#include "modules/visual_script/visual_script_function.h"
#include "modules/visual_script/visual_script_language.h"
#include "modules/visual_script/visual_script_wiring.h"

const char *const QNRVisualScript::HOLDING_FUNCTION = "f_312843592";

static constexpr float NEW_FUNCTION_SCROLL[] = { -50, -100 };

// A negative id means that the function has no function node. Null comes back then, and also when
// the id isn't among the nodes or belongs to a node of another class.
const QNRVisualScriptFunction *QNRVisualScript::Function::get_entry() const {
	const auto *found = function_id >= 0 ? nodes.find(function_id) : nullptr;
	return found ? Object::cast_to<QNRVisualScriptFunction>(found->value().node.ptr()) : nullptr;
}

// Goes through `remove_function` so that nodes that others still hold lose their link to this
// script. There must be no instances by now, as `remove_function` would refuse and the loop runs
// until no function is left.
QNRVisualScript::~QNRVisualScript() {
	while (!functions.empty()) {
		// A copy, because the key itself is destroyed with the entry while `remove_function` still
		// has a reference to the name.
		const StringName name = functions.front()->key();
		remove_function(name);
	}
	// Needed for a script without functions, where the loop above never ran.
	_forget_wiring();
}

// Takes the pointer away under the lock, so that whoever reads it under the same lock finds either
// the old wiring or null. The release comes after the lock has been given up, so nothing it sets
// off runs with the lock held. Calling it without wiring does nothing.
void QNRVisualScript::_forget_wiring() {
	VisualScriptWiring *old;
	{
		const MutexLock lock(VisualScriptLanguage::instances_lock);
		old = std::exchange(wiring, nullptr);
	}
	if (old) {
		old->release();
	}
}

// Functions.

void QNRVisualScript::add_function(const StringName &p_name) {
	// All checks come before `_forget_wiring`, so a refused call changes neither the graph nor the
	// wiring.
	FAIL_IF(instances.size());
	FAIL_IF(!String(p_name).is_valid_identifier());
	FAIL_IF(functions.has(p_name));
	_forget_wiring();
	functions[p_name].scroll = Vector2(NEW_FUNCTION_SCROLL[0], NEW_FUNCTION_SCROLL[1]);
}

void QNRVisualScript::remove_function(const StringName &p_name) {
	FAIL_IF(instances.size());
	auto *found = functions.find(p_name);
	if (!found) {
		return;
	}
	_forget_wiring();
	// The nodes are counted references and may outlive the function, so each must be cut off from
	// the script before its entry goes.
	for (const auto &[id, data] : found->value().nodes) {
		_detach_node(data.node);
	}
	functions.erase(found);
}

void QNRVisualScript::rename_function(const StringName &p_name, const StringName &p_new_name) {
	FAIL_IF(instances.size());
	auto *found = functions.find(p_name);
	// An unknown function and an unchanged name are no errors. The second must leave here, or the
	// check for a taken name would refuse it.
	if (!found || p_new_name == p_name) {
		return;
	}
	FAIL_IF(!String(p_new_name).is_valid_identifier());
	FAIL_IF(functions.has(p_new_name));
	FAIL_IF(variables.has(p_new_name));
	FAIL_IF(custom_signals.has(p_new_name));
	_forget_wiring();
	// The new entry shares the same node references and ids, so the nodes stay attached. Their
	// signal carries only the id, not the function's name. Inserting into the map doesn't move the
	// entry that `found` points to.
	functions[p_new_name] = found->value();
	functions.erase(p_name);
}

void QNRVisualScript::set_function_scroll(const StringName &p_name, const Vector2 &p_scroll) {
	// The scroll has no part in how the graph runs, so it may change while there are instances,
	// and the wiring is kept.
	if (auto *found = functions.find(p_name)) {
		found->value().scroll = p_scroll;
	}
}

Vector2 QNRVisualScript::get_function_scroll(const StringName &p_name) const {
	FAIL_IF_V(!functions.has(p_name), Vector2());
	return functions[p_name].scroll;
}

int QNRVisualScript::get_function_node_id(const StringName &p_name) const {
	FAIL_IF_V(!functions.has(p_name), -1);
	// -1 for a function without a function node, the same as for an unknown function.
	return functions[p_name].function_id;
}

// Nodes.

void QNRVisualScript::_attach_node(int p_id, const Ref<QNRVisualScriptNode> &p_node) {
	// The id is bound to the signal, because the handler gets nothing else that tells which node
	// has changed.
	p_node->connect("ports_changed", this, "_node_ports_changed", { p_id });
	p_node->owner_scripts.insert(this);
	p_node->conform_input_defaults();
}

// Undoes the signal and the owner entry of `_attach_node`. The input defaults stay as they were
// fitted.
void QNRVisualScript::_detach_node(const Ref<QNRVisualScriptNode> &p_node) {
	p_node->disconnect("ports_changed", this, "_node_ports_changed");
	p_node->owner_scripts.erase(this);
}

void QNRVisualScript::add_node(const StringName &p_func, int p_id, const Ref<QNRVisualScriptNode> &p_node, const Vector2 &p_position) {
	FAIL_IF(instances.size());
	auto *found = functions.find(p_func);
	if (!found || p_node.is_null()) {
		return;
	}
	// Ids must be unique in the whole script, not just in one function, as `_node_ports_changed`
	// finds the function by the id alone.
	for (const auto *E = functions.front(); E; E = E->next()) {
		FAIL_IF(E->get().nodes.has(p_id));
	}
	Function &func = found->value();
	// A function has at most one function node, and `function_id` points to it for `get_entry`.
	// `remove_node` sets it back to -1.
	if (Object::cast_to<QNRVisualScriptFunction>(p_node.ptr())) {
		FAIL_IF(func.function_id >= 0, "A function node has already been set here.");
		func.function_id = p_id;
	}
	_forget_wiring();
	_attach_node(p_id, p_node);
	func.nodes.insert(p_id, { p_position, p_node });
}

void QNRVisualScript::remove_node(const StringName &p_func, int p_id) {
	FAIL_IF(instances.size());
	auto *found = functions.find(p_func);
	if (!found) {
		return;
	}
	Function &func = found->value();
	FAIL_IF(!func.nodes.has(p_id));
	_forget_wiring();
	// Works for both kinds of connection, and drops those that start at the node as well as those
	// that end there.
	const auto remove_from = [p_id](auto &r_connections) {
		for (auto *entry = r_connections.front(); entry;) {
			// Taken before the erase, which destroys the entry and its link to the next one.
			auto *next = entry->next();
			if (entry->get().get_from_node() == p_id || entry->get().get_to_node() == p_id) {
				r_connections.erase(entry);
			}
			entry = next;
		}
	};
	remove_from(func.sequence_connections);
	remove_from(func.data_connections);
	// The node lives until it has left.
	const Ref<QNRVisualScriptNode> node = func.nodes[p_id].node;
	if (Object::cast_to<QNRVisualScriptFunction>(node.ptr())) {
		func.function_id = -1;
	}
	_detach_node(node);
	func.nodes.erase(p_id);
}

Ref<QNRVisualScriptNode> QNRVisualScript::get_node(const StringName &p_func, int p_id) const {
	FAIL_IF_V(!functions.has(p_func), Ref<QNRVisualScriptNode>());
	const Function &func = functions[p_func];
	FAIL_IF_V(!func.nodes.has(p_id), Ref<QNRVisualScriptNode>());
	return func.nodes[p_id].node;
}

bool QNRVisualScript::has_node(const StringName &p_func, int p_id) const {
	FAIL_IF_V(!functions.has(p_func), false);
	return functions[p_func].nodes.has(p_id);
}

void QNRVisualScript::set_node_position(const StringName &p_func, int p_id, const Vector2 &p_position) {
	// Refused while there are instances like other edits, but the wiring is kept, as a position
	// doesn't change what is connected.
	FAIL_IF(instances.size());
	auto *found = functions.find(p_func);
	if (!found) {
		return;
	}
	Function &func = found->value();
	FAIL_IF(!func.nodes.has(p_id));
	func.nodes[p_id].position = p_position;
}

Vector2 QNRVisualScript::get_node_position(const StringName &p_func, int p_id) const {
	FAIL_IF_V(!functions.has(p_func), Point2());
	const Function &func = functions[p_func];
	FAIL_IF_V(!func.nodes.has(p_id), Point2());
	return func.nodes[p_id].position;
}

// Connections.

void QNRVisualScript::sequence_connect(const StringName &p_func, int p_from_node, int p_from_output, int p_to_node) {
	FAIL_IF(instances.size());
	auto *found = functions.find(p_func);
	if (!found) {
		return;
	}
	Function &func = found->value();
	const SequenceConnection sc(p_from_node, p_from_output, p_to_node);
	// The same connection can't be made twice. The check comes first, so a refused call keeps the
	// wiring.
	FAIL_IF(func.sequence_connections.has(sc));
	_forget_wiring();
	func.sequence_connections.insert(sc);
}

void QNRVisualScript::sequence_disconnect(const StringName &p_func, int p_from_node, int p_from_output, int p_to_node) {
	// A missing function or connection is passed over in silence, whereas `data_disconnect`
	// reports a connection that isn't there.
	if (auto *found = functions.find(p_func)) {
		_forget_wiring();
		found->value().sequence_connections.erase(SequenceConnection(p_from_node, p_from_output, p_to_node));
	}
}

bool QNRVisualScript::has_sequence_connection(const StringName &p_func, int p_from_node, int p_from_output, int p_to_node) const {
	FAIL_IF_V(!functions.has(p_func), false);
	return functions[p_func].sequence_connections.has(SequenceConnection(p_from_node, p_from_output, p_to_node));
}

void QNRVisualScript::collect_sequence_connections(const StringName &p_func, List<SequenceConnection> *r_connections) const {
	if (const auto *found = functions.find(p_func)) {
		// Adds to what the list already holds; it isn't cleared first.
		for (const SequenceConnection &connection : found->value().sequence_connections) {
			r_connections->push_back(connection);
		}
	}
}

void QNRVisualScript::data_connect(const StringName &p_func, int p_from_node, int p_from_port, int p_to_node, int p_to_port) {
	FAIL_IF(instances.size());
	auto *found = functions.find(p_func);
	if (!found) {
		return;
	}
	Function &func = found->value();
	const DataConnection dc(p_from_node, p_from_port, p_to_node, p_to_port);
	FAIL_IF(func.data_connections.has(dc));
	_forget_wiring();
	func.data_connections.insert(dc);
}

void QNRVisualScript::data_disconnect(const StringName &p_func, int p_from_node, int p_from_port, int p_to_node, int p_to_port) {
	auto *found = functions.find(p_func);
	if (!found) {
		return;
	}
	Function &func = found->value();
	const DataConnection dc(p_from_node, p_from_port, p_to_node, p_to_port);
	// Checked before the wiring is dropped, so a wrong call costs nothing.
	FAIL_IF(!func.data_connections.has(dc));
	_forget_wiring();
	func.data_connections.erase(dc);
}

bool QNRVisualScript::has_data_connection(const StringName &p_func, int p_from_node, int p_from_port, int p_to_node, int p_to_port) const {
	FAIL_IF_V(!functions.has(p_func), false);
	return functions[p_func].data_connections.has(DataConnection(p_from_node, p_from_port, p_to_node, p_to_port));
}

void QNRVisualScript::collect_data_connections(const StringName &p_func, List<DataConnection> *r_connections) const {
	if (const auto *found = functions.find(p_func)) {
		for (const DataConnection &connection : found->value().data_connections) {
			r_connections->push_back(connection);
		}
	}
}

// Drops the connections of ports that a node has lost, and takes along those of a port that has moved. The accessors give and set the
// port of a connection on this node's side, or -1 when the connection isn't there.
template <typename C, typename GetPort, typename WithPort>
static void follow_ports(
		Set<C> &r_connections, int p_count, const QNRVisualScriptNode::MovedPort &p_moved, GetPort p_get_port, WithPort p_with_port) {
	// Changes are gathered first, since the set must not change while it is walked.
	List<C> removed, added;
	for (const C &connection : r_connections) {
		const int port = p_get_port(connection);
		if (port < 0) {
			continue;
		}
		// Where the port was, or what was there before it, is another port now.
		if (port >= p_count || (p_moved.from != p_moved.to && port == MIN(p_moved.from, p_moved.to))) {
			// With a move from 1 to 3 and 4 ports, a connection at 1 goes and one at 2 stays. With
			// a move from 3 to 1 and 3 ports left, the one at 3 is past the end and the old one at
			// 1 is replaced, so both go.
			removed.push_back(connection);
		}
		if (port == p_moved.from && p_moved.from != p_moved.to) {
			// The copy has the new port. In the first example, what was at 1 comes back at 3.
			added.push_back(p_with_port(connection, p_moved.to));
		}
	}
	// Removing has to come first. If ports 1 and 3 led to the same place and 3 moves to 1, the old
	// and the new connection are equal, and removing last would lose the new one.
	for (const C &connection : removed) {
		r_connections.erase(connection);
	}
	for (const C &connection : added) {
		r_connections.insert(connection);
	}
}

void QNRVisualScript::_node_ports_changed(int p_id) {
	StringName function;
	for (const auto &[name, candidate] : functions) {
		if (candidate.nodes.has(p_id)) {
			function = name;
			break;
		}
	}
	// An empty name means that no function has a node with this id.
	FAIL_IF(function == StringName());
	_forget_wiring();
	Function &func = functions[function];
	const Ref<QNRVisualScriptNode> node = func.nodes[p_id].node;
	node->conform_input_defaults();
	const QNRVisualScriptNode::MovedPort moved = node->get_moved_port();
	// For the calls in which ports can only be lost. Their last accessor gives the connection back
	// unchanged, so it must not be paired with a real move.
	const QNRVisualScriptNode::MovedPort none;

	follow_ports(
			func.sequence_connections, node->get_output_sequence_port_count(), moved,
			[p_id](const SequenceConnection &p_sc) { return p_sc.get_from_node() == p_id ? p_sc.get_from_output() : -1; },
			[](const SequenceConnection &p_sc, int p_output) {
				return SequenceConnection(p_sc.get_from_node(), p_output, p_sc.get_to_node());
			});
	// Each connection that leads into the node counts as port 0, and with a count of 0 the test 0
	// >= 0 drops them all.
	if (!node->has_input_sequence_port()) {
		follow_ports(
				func.sequence_connections, 0, none, [p_id](const SequenceConnection &p_sc) { return p_sc.get_to_node() == p_id ? 0 : -1; },
				[](const SequenceConnection &p_sc, int p_port) { return p_sc; });
	}
	// A move concerns sequence outputs and value inputs only. Value outputs just lose the
	// connections past their new count: with 2 left, port 2 and above go.
	follow_ports(
			func.data_connections, node->get_output_value_port_count(), none,
			[p_id](const DataConnection &p_dc) { return p_dc.get_from_node() == p_id ? p_dc.get_from_port() : -1; },
			[](const DataConnection &p_dc, int p_port) { return p_dc; });
	follow_ports(
			func.data_connections, node->get_input_value_port_count(), moved,
			[p_id](const DataConnection &p_dc) { return p_dc.get_to_node() == p_id ? p_dc.get_to_port() : -1; },
			[](const DataConnection &p_dc, int p_port) {
				return DataConnection(p_dc.get_from_node(), p_dc.get_from_port(), p_dc.get_to_node(), p_port);
			});
}

void QNRVisualScript::set_instance_base_type(const StringName &p_type) {
	// The type can't change under running instances. The graph isn't touched, so the wiring stays.
	FAIL_IF(instances.size());
	instance_base_type = p_type;
}
