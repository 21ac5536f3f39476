// Answers JSON-RPC 2.0 messages by calling methods of objects, and builds such messages. Brings no connection: the project hands over
// the text that came and sends back the text that it gets.
//
//	rpc->set_scope("tools", tools);
//	rpc->process_string(R"({"method": "tools/ping", "params": [7], "id": 1})");    calls tools->ping(7)
//
// What has no scope goes to this object, which means to its script. Whoever may send messages may call every method of the objects'
// scripts and classes, but not those that all objects have, like "set" and "free".
#pragma once

#include "core/containers/map.h"
#include "core/object/object.h"

class JSONRPC : public Object {
	OBJECT_CLASS(JSONRPC, Object);

	// Targets may go at any time; 0 is none.
	Map<String, ObjectID> scope_targets;

	Variant _process_message(const Dictionary &p_message);

protected:
	static void _bind_methods();

public:
	enum ErrorCode : int {
		PARSE_ERROR = -32700,
		INVALID_REQUEST = -32600,
		METHOD_NOT_FOUND = -32601,
		INVALID_PARAMS = -32602,
		INTERNAL_ERROR = -32603,
	};

	// For methods named "scope/method".
	void set_scope(const String &p_scope, Object *p_target);

	// Null when there is nothing to answer. An array is a batch, answered by an array, only when `p_recurse` says so.
	Variant process_action(const Variant &p_action, bool p_recurse = false);
	// Empty when there is nothing to answer.
	String process_string(const String &p_action);

	Dictionary make_request(const String &p_method, const Variant &p_params, const Variant &p_id);
	Dictionary make_response(const Variant &p_result, const Variant &p_id);
	Dictionary make_notification(const String &p_method, const Variant &p_params);
	Dictionary make_response_error(int p_code, const String &p_message, const Variant &p_id = Variant()) const;
};
