// A compiled function and the calls of it that are suspended (coroutines).
//
// The compiler fills the record, the interpreter reads it. Code is a row of 32-bit words: an opcode, then its operands. An
// operand that names a value is an address word: what it selects from in the high 8 bits, an index in the low 24.
#pragma once

#include "core/containers/local_vector.h"
#include "core/containers/self_list.h"
#include "core/object/reference.h"
#include "core/script/script.h"

class QNRScript;
class ZBScriptCode;
class ZBScriptInstance;

// Type of a variable, argument or result at run time; untyped takes everything.
struct ZBScriptDataType {
	enum Kind : int {
		UNINITIALIZED,
		BUILTIN,
		NATIVE,
		SCRIPT,
		QNRSCRIPT,
	};

	bool has_type = false;
	Kind kind = UNINITIALIZED;
	Variant::Type builtin_type = Variant::NIL;
	StringName native_type;
	// Compared by identity; `script_type_ref` keeps it alive where it must.
	Script *script_type = nullptr;
	Ref<Script> script_type_ref;

	bool accepts(const Variant &p_value, bool p_allow_strict_conversion = false) const;
	operator PropertyInfo() const;
};

class ZBScriptFunction {
public:
	enum Opcode : int {
		OPCODE_EVALUATE,
		OPCODE_IS_INSTANCE,
		OPCODE_IS_BUILTIN_TYPE,
		OPCODE_SET_KEYED,
		OPCODE_GET_KEYED,
		OPCODE_SET_NAMED,
		OPCODE_GET_NAMED,
		OPCODE_SET_OWNER_PROPERTY,
		OPCODE_GET_OWNER_PROPERTY,
		OPCODE_ASSIGN,
		OPCODE_ASSIGN_TRUE,
		OPCODE_ASSIGN_FALSE,
		OPCODE_TYPED_ASSIGN_BUILTIN,
		OPCODE_TYPED_ASSIGN_NATIVE,
		OPCODE_TYPED_ASSIGN_SCRIPT,
		OPCODE_CAST_BUILTIN,
		OPCODE_CAST_NATIVE,
		OPCODE_CAST_SCRIPT,
		OPCODE_CONSTRUCT,
		OPCODE_CONSTRUCT_ARRAY,
		OPCODE_CONSTRUCT_DICTIONARY,
		OPCODE_CALL,
		OPCODE_CALL_RETURN,
		OPCODE_CALL_BUILTIN,
		OPCODE_CALL_SUPER = 25,
		OPCODE_YIELD,
		OPCODE_YIELD_SIGNAL,
		OPCODE_YIELD_RESUME,
		OPCODE_JUMP,
		OPCODE_JUMP_IF,
		OPCODE_JUMP_IF_NOT,
		OPCODE_JUMP_TO_DEFAULT_ARGUMENT,
		OPCODE_RETURN,
		OPCODE_ITERATE_BEGIN,
		OPCODE_ITERATE,
		OPCODE_ASSERT,
		OPCODE_BREAKPOINT,
		OPCODE_LINE,
		OPCODE_END,
		// Loops over integers that never make an array.
		OPCODE_ITERATE_RANGE_BEGIN,
		OPCODE_ITERATE_RANGE,
		OPCODE_MAX,
	};

	enum Address : int {
		ADDRESS_BITS = 24,
		ADDRESS_MASK = (1 << ADDRESS_BITS) - 1,
		ADDRESS_SELF = 0,
		ADDRESS_CLASS = 1,
		ADDRESS_MEMBER = 2,
		ADDRESS_CLASS_CONSTANT = 3,
		ADDRESS_LOCAL_CONSTANT = 4,
		ADDRESS_STACK = 5,
		ADDRESS_STACK_VARIABLE = 6,
		ADDRESS_GLOBAL = 7,
		ADDRESS_NAMED_GLOBAL = 8,
		ADDRESS_NIL = 9,
	};

	// A named local coming into scope or leaving it.
	struct StackDebug {
		int line = 0;
		int stack_slot = 0;
		bool declared = false;
		StringName identifier;
		// The place in the code from which on a variable has its value.
		int value_word = 0;
	};

	// What a yield keeps of its call.
	struct SuspendedCall {
		QNRScript *script = nullptr;
		ZBScriptInstance *instance = nullptr;
		bool is_on_instance = false;
		StringName function_name;
		String script_path;
		// The frame; its first `stack_size` slots are constructed values, which a call that goes on takes back.
		Vector<uint8_t> stack;
		int stack_size = 0;
		Variant self;
		// Where the call goes on, in its decoded code.
		int ip = 0;
		int line = 0;
		int defarg = 0;
		// What `resume` was given.
		Variant result;
	};

private:
	friend class QNRScript;
	friend class ZBScriptCode;
	friend class ZBScriptCompiler;
	friend class ZBScriptDecoder;
	friend class ZBScriptInterpreter;
	friend class ZBScriptLanguage;

	StringName source;
	mutable Variant nil;
	// These mirror the vectors below, so that the interpreter reads plain arrays.
	mutable Variant *_constants_ptr = nullptr;
	int _constant_count = 0;
	const StringName *_global_names_ptr = nullptr;
	int _global_names_count = 0;
	const int *_default_arg_ptr = nullptr;
	int _default_arg_count = 0;
	const int *_code_ptr = nullptr;
	int _code_size = 0;
	int argument_count = 0;
	// Slots of a frame: arguments, locals and temporaries, then pointers to the arguments of a call.
	int _stack_size = 0;
	int _call_size = 0;
	int _initial_line = 0;
	bool _static = false;
	RPCMode rpc_mode = RPC_MODE_DISABLED;
	QNRScript *_script = nullptr;
	StringName name;
	Vector<Variant> constants;
	Vector<StringName> global_names;
	// Where a call goes on that left out k arguments.
	Vector<int> default_arguments;
	Vector<int> code;
	Vector<ZBScriptDataType> argument_types;
	ZBScriptDataType return_type;
	List<StackDebug> stack_debug;
	SelfList<ZBScriptFunction> function_list;
	CharString func_cname;
	const char *_func_cname = nullptr;
	// What runs: for calls on an instance, and for calls without one when the code would need it. Decoded at the first call.
	mutable std::atomic<ZBScriptCode *> _decoded[2] = {};

	// Microseconds.
	struct Profile {
		StringName signature;
		uint64_t call_count = 0;
		uint64_t self_time = 0;
		uint64_t total_time = 0;
		uint64_t frame_call_count = 0;
		uint64_t frame_self_time = 0;
		uint64_t frame_total_time = 0;
		uint64_t last_frame_call_count = 0;
		uint64_t last_frame_self_time = 0;
		uint64_t last_frame_total_time = 0;
	} profile;

public:
	ZBScriptFunction();
	~ZBScriptFunction();
	ZBScriptFunction(const ZBScriptFunction &) = delete;
	ZBScriptFunction &operator=(const ZBScriptFunction &) = delete;

	// `p_instance` is null for a static function; `p_state` continues a suspended call.
	Variant call(ZBScriptInstance *p_instance, const Variant **p_args, int p_argcount, Variant::CallError &r_err,
			SuspendedCall *p_state = nullptr);

	bool is_static() const { return _static; }
	const int *get_code() const { return _code_ptr; }
	StringName get_source() const { return source; }
	QNRScript *get_script() const { return _script; }
	StringName get_function_name() const { return name; }
	RPCMode get_rpc_mode() const { return rpc_mode; }
	int get_argument_count() const { return argument_count; }
	int get_optional_argument_count() const { return _default_arg_count; }
	ZBScriptDataType get_argument_type(int p_idx) const;
	ZBScriptDataType get_result_type() const { return return_type; }
	// A value's type as messages name it: the class of an object, with its script.
	static String describe_value_type(const Variant &p_value);
	static String get_call_error_text(const Variant::CallError &p_error, const String &p_where, const Variant **p_args, int p_argcount);
	// Declarations of the locals that are visible at a line.
	void debug_get_stack_member_state(int p_line, List<StackDebug> *r_locals) const;
};

// What a call gives back when it yields.
class ZBScriptFunctionState : public Reference {
	OBJECT_CLASS(ZBScriptFunctionState, Reference);

	friend class QNRScript;
	friend class ZBScriptInstance;
	friend class ZBScriptInterpreter;

	ZBScriptFunction *function = nullptr;
	ZBScriptFunction::SuspendedCall suspended_call;
	// The state that the first caller received.
	Ref<ZBScriptFunctionState> origin_state;
	// Membership in the lists of the script and the instance, under the language's lock. Outside them those may be gone.
	SelfList<ZBScriptFunctionState> script_link;
	SelfList<ZBScriptFunctionState> instance_link;

	Variant _signal_callback(const Variant **p_args, int p_argcount, Variant::CallError &r_error);
	void _release_saved_stack();

	// Calls that never go on, because their script or instance goes or changes. They are taken under the language's lock and end with this,
	// outside the lock: what they hold may wait for threads that want it.
	class EndedCalls {
		LocalVector<Ref<ZBScriptFunctionState>> states;

	public:
		void take(SelfList<ZBScriptFunctionState>::List &r_suspended);
		void take(ZBScriptFunctionState *p_state);
		~EndedCalls();
	};

protected:
	static void _bind_methods();

public:
	bool is_valid(bool p_extended_check = false) const;
	Variant resume(const Variant &p_arg = Variant());

	ZBScriptFunctionState();
	~ZBScriptFunctionState();
};
