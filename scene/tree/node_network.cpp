#include "core/object/class_db.h"
#include "scene/network/multiplayer_api.h"
#include "scene/tree/node.h"
#include "scene/tree/scene_tree.h"

void Node::set_network_master(int p_peer_id, bool p_recursive) {
	data.network_master = p_peer_id;
	if (p_recursive) {
		for (Node *child : data.children) {
			child->set_network_master(p_peer_id, true);
		}
	}
}

bool Node::is_network_master() const {
	FAIL_IF_V(!is_inside_tree(), false);
	return get_multiplayer()->get_network_unique_id() == data.network_master;
}

Ref<MultiplayerAPI> Node::get_multiplayer() const {
	if (data.custom_multiplayer.is_valid()) {
		return data.custom_multiplayer;
	}
	return is_inside_tree() ? data.tree->get_multiplayer() : Ref<MultiplayerAPI>();
}

Ref<MultiplayerAPI> Node::get_custom_multiplayer() const { return data.custom_multiplayer; }

void Node::set_custom_multiplayer(const Ref<MultiplayerAPI> &p_multiplayer) { data.custom_multiplayer = p_multiplayer; }

static void _set_rpc_mode(Map<StringName, RPCMode> &r_modes, const StringName &p_name, RPCMode p_mode) {
	if (p_mode == RPC_MODE_DISABLED) {
		r_modes.erase(p_name);
	} else {
		r_modes[p_name] = p_mode;
	}
}

void Node::rpc_config(const StringName &p_method, RPCMode p_mode) { _set_rpc_mode(data.rpc_modes, p_method, p_mode); }

void Node::rset_config(const StringName &p_property, RPCMode p_mode) { _set_rpc_mode(data.rset_modes, p_property, p_mode); }

RPCMode Node::get_rpc_mode_entry(const StringName &p_method) const {
	const auto *entry = data.rpc_modes.find(p_method);
	return entry ? entry->value() : RPC_MODE_DISABLED;
}

RPCMode Node::get_rset_mode_entry(const StringName &p_property) const {
	const auto *entry = data.rset_modes.find(p_property);
	return entry ? entry->value() : RPC_MODE_DISABLED;
}

void Node::rpcp(int p_peer_id, bool p_unreliable, const StringName &p_method, const Variant **p_arg, int p_argcount) {
	FAIL_IF(!is_inside_tree());
	get_multiplayer()->rpcp(this, p_peer_id, p_unreliable, p_method, p_arg, p_argcount);
}

void Node::rsetp(int p_peer_id, bool p_unreliable, const StringName &p_property, const Variant &p_value) {
	FAIL_IF(!is_inside_tree());
	get_multiplayer()->rsetp(this, p_peer_id, p_unreliable, p_property, p_value);
}

// The peer's id, where there is one, and the method's name stand before the arguments.
Variant Node::_rpc_call(const Variant **p_args, int p_argcount, Variant::CallError &r_error, bool p_has_peer_id, bool p_unreliable) {
	const int name_index = p_has_peer_id ? 1 : 0;
	if (p_argcount <= name_index) {
		r_error = { Variant::CallError::CALL_ERROR_TOO_FEW_ARGUMENTS, name_index + 1 };
		return Variant();
	}
	if (p_has_peer_id && p_args[0]->get_type() != Variant::INT) {
		r_error = { Variant::CallError::CALL_ERROR_INVALID_ARGUMENT, 0, Variant::INT };
		return Variant();
	}
	if (p_args[name_index]->get_type() != Variant::STRING) {
		r_error = { Variant::CallError::CALL_ERROR_INVALID_ARGUMENT, name_index, Variant::STRING };
		return Variant();
	}
	rpcp(p_has_peer_id ? int(*p_args[0]) : 0, p_unreliable, *p_args[name_index], p_args + name_index + 1, p_argcount - name_index - 1);
	r_error.error = Variant::CallError::CALL_OK;
	return Variant();
}

void Node::_bind_network_methods() {
	ClassDB::bind_method({ "set_network_master", "id", "recursive" }, &Node::set_network_master, true);
	ClassDB::bind_method({ "get_network_master" }, &Node::get_network_master);
	ClassDB::bind_method({ "is_network_master" }, &Node::is_network_master);
	ClassDB::bind_method({ "get_multiplayer" }, &Node::get_multiplayer);
	ClassDB::bind_method({ "get_custom_multiplayer" }, &Node::get_custom_multiplayer);
	ClassDB::bind_method({ "set_custom_multiplayer", "api" }, &Node::set_custom_multiplayer);
	ClassDB::bind_method({ "rpc_config", "method", "mode" }, &Node::rpc_config);
	ClassDB::bind_method({ "rset_config", "property", "mode" }, &Node::rset_config);
}

void Node::_bind_remote_calls() {
	const PropertyInfo peer_id(Variant::INT, "peer_id"), method(Variant::STRING, "method");
	ClassDB::bind_vararg_method(METHOD_FLAGS_DEFAULT, "rpc", &Node::_rpc_bind<false, false>, MethodInfo("rpc", method));
	ClassDB::bind_vararg_method(
			METHOD_FLAGS_DEFAULT, "rpc_unreliable", &Node::_rpc_bind<false, true>, MethodInfo("rpc_unreliable", method));
	ClassDB::bind_vararg_method(METHOD_FLAGS_DEFAULT, "rpc_id", &Node::_rpc_bind<true, false>, MethodInfo("rpc_id", peer_id, method));
	ClassDB::bind_vararg_method(
			METHOD_FLAGS_DEFAULT, "rpc_unreliable_id", &Node::_rpc_bind<true, true>, MethodInfo("rpc_unreliable_id", peer_id, method));
	ClassDB::bind_method({ "rset", "property", "value" }, &Node::rset);
	ClassDB::bind_method({ "rset_id", "peer_id", "property", "value" }, &Node::rset_id);
	ClassDB::bind_method({ "rset_unreliable", "property", "value" }, &Node::rset_unreliable);
	ClassDB::bind_method({ "rset_unreliable_id", "peer_id", "property", "value" }, &Node::rset_unreliable_id);
}
