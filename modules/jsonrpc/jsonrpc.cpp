/*
 * Text goes through `process_string`, which parses it, `process_action`, which tells a single
 * message from a batch, and `_process_message`, which finds the target by its scope, asks
 * `is_offered` and makes the call. Null on the way back means that there is nothing to answer. A
 * called method may free this object, so code after a call uses locals or asks a guard first.
 */
#include "modules/jsonrpc/jsonrpc.h"

#include "core/formats/json.h"
#include "core/object/class_db.h"
#include "core/object/core_string_names.h"
#include "core/object/object_guard.h"
#include "core/script/script_language.h"

static Dictionary make_message() {
	Dictionary message;
	message["jsonrpc"] = "2.0";
	return message;
}

// Needs no object, as it also runs after a method may have freed the `JSONRPC`.
static Dictionary make_reply(const Variant &p_result, const Variant &p_id) {
	Dictionary response = make_message();
	response["id"] = p_id;
	response["result"] = p_result;
	return response;
}

// Whoever sends messages may call what the script and the class of an object offer. What every object has, and what hands such calls on
// to the nodes below, would reach all others; how long this one lives, and who answers, is not for them to say.
static bool is_offered(const Object &p_target, const StringName &p_method) {
	if (p_method == CoreNames::get_singleton()->free) {
		return false;
	}
	const ScriptInstance *script = p_target.get_script_instance();
	// Comes before the list, so a script that defines one of the refused names itself does offer
	// it.
	if (script && script->has_method(p_method)) {
		return true;
	}
	// Classes below `Object` bind these, so the comparison at the end wouldn't catch them.
	for (const char *refused :
			{ "reference", "unreference", "init_ref", "queue_free", "propagate_call", "propagate_notification", "set_scope" }) {
		if (p_method == refused) {
			return false;
		}
	}
	const MethodBind *method = ClassDB::get_method(p_target.get_class_name(), p_method);
	// An inherited method of `Object` gives the same bind for both classes and is refused; one
	// that the class binds itself differs.
	return method && method != ClassDB::get_method(Object::get_class_static(), p_method);
}

// A null target keeps its scope: calls to it get "Method not found" instead of going to this
// object.
void JSONRPC::set_scope(const String &p_scope, Object *p_target) { scope_targets[p_scope] = p_target ? p_target->get_instance_id() : 0; }

Variant JSONRPC::_process_message(const Dictionary &p_message) {
	String method = p_message.get("method", "");
	// Such messages are ignored, even with an id.
	if (method.begins_with("$/")) {
		return Variant();
	}
	Array arguments;
	if (const Variant *params = p_message.getptr("params")) {
		if (params->get_type() == Variant::ARRAY) {
			arguments = *params;
		} else {
			// Anything but an array is a single argument: `{"a": 1}` calls the method with one
			// dictionary.
			arguments.push_back(*params);
		}
	}
	const Variant id = p_message.get("id", Variant());

	ObjectID target_id = get_instance_id();
	// "tools/ping" has the scope "tools" and the method "ping". With an unknown scope the name
	// stays whole and is looked for in this object.
	if (const auto *scope = scope_targets.find(method.get_base_dir())) {
		target_id = scope->value();
		method = method.get_file();
	}
	const ObjectHolder target(target_id);
	if (!target || !is_offered(*target.get(), method)) {
		return make_response_error(METHOD_NOT_FOUND, "Method not found: " + method, id);
	}
	// The method may free this object.
	const Variant result = target->callv(method, arguments);
	// Without an id the sender wants no result. Only locals are used from here on.
	return id.get_type() == Variant::NIL ? Variant() : Variant(make_reply(result, id));
}

Variant JSONRPC::process_action(const Variant &p_action, bool p_recurse) {
	if (p_action.get_type() == Variant::DICTIONARY) {
		return _process_message(p_action);
	}
	// Methods may change the array meanwhile.
	const Array batch = p_recurse && p_action.get_type() == Variant::ARRAY ? Array(p_action).duplicate() : Array();
	// An empty array, an array without `p_recurse` and any other type all end up empty here, and
	// so as an invalid request.
	if (batch.empty()) {
		return make_response_error(INVALID_REQUEST, "Invalid Request");
	}
	const ObjectGuard guard(this);
	Array replies;
	// The guard turns false when a method frees this object; the replies so far are still
	// returned.
	for (int i = 0; i < batch.size() && guard; ++i) {
		// Without `p_recurse`, so an array inside a batch is an error and nesting ends here.
		replies.push_back(process_action(batch[i]));
	}
	return replies;
}

String JSONRPC::process_string(const String &p_action) {
	if (p_action.empty()) {
		return String();
	}
	Variant action;
	String error_text;
	int error_line;
	// Stays the answer unless parsing succeeds.
	Variant reply = make_response_error(PARSE_ERROR, "Parse error");
	if (JSON::parse(p_action, action, error_text, error_line) == OK) {
		reply = process_action(action, true);
	}
	return reply.get_type() == Variant::NIL ? String() : JSON::print(reply, "", true);
}

Dictionary JSONRPC::make_request(const String &p_method, const Variant &p_params, const Variant &p_id) {
	// A request is a notification with an id.
	Dictionary request = make_notification(p_method, p_params);
	request["id"] = p_id;
	return request;
}

Dictionary JSONRPC::make_response(const Variant &p_result, const Variant &p_id) { return make_reply(p_result, p_id); }

Dictionary JSONRPC::make_notification(const String &p_method, const Variant &p_params) {
	Dictionary notification = make_message();
	notification["method"] = p_method;
	notification["params"] = p_params;
	return notification;
}

Dictionary JSONRPC::make_response_error(int p_code, const String &p_message, const Variant &p_id) const {
	Dictionary error;
	error["code"] = p_code;
	error["message"] = p_message;
	Dictionary response = make_message();
	response["error"] = error;
	response["id"] = p_id;
	return response;
}

void JSONRPC::_bind_methods() {
	ClassDB::bind_method({ "set_scope", "scope", "target" }, &JSONRPC::set_scope);
	// The last value is the default of `recurse`, as in the header.
	ClassDB::bind_method({ "process_action", "action", "recurse" }, &JSONRPC::process_action, false);
	ClassDB::bind_method({ "process_string", "action" }, &JSONRPC::process_string);
	ClassDB::bind_method({ "make_request", "method", "params", "id" }, &JSONRPC::make_request);
	ClassDB::bind_method({ "make_response", "result", "id" }, &JSONRPC::make_response);
	ClassDB::bind_method({ "make_notification", "method", "params" }, &JSONRPC::make_notification);
	ClassDB::bind_method({ "make_response_error", "code", "message", "id" }, &JSONRPC::make_response_error, Variant());

	BIND_ENUM_CONSTANT(PARSE_ERROR);
	BIND_ENUM_CONSTANT(INVALID_REQUEST);
	BIND_ENUM_CONSTANT(METHOD_NOT_FOUND);
	BIND_ENUM_CONSTANT(INVALID_PARAMS);
	BIND_ENUM_CONSTANT(INTERNAL_ERROR);
}
