// What runs decoded code. Only the sources of calls, suspended calls and decoding include this.
#pragma once

#include "core/base/native_stack.h"
#include "core/variant/variant_internal.h"
#include "modules/zbscript/zbscript.h"
#include "modules/zbscript/zbscript_code.h"

// One running call. It lies on the native stack, and so do its values.
struct ZBScriptFrame {
	// By `ZBScriptCode::Base`, each less its own number.
	uintptr_t bases[ZBScriptCode::BASE_MAX];
	const ZBScriptFunction *function;
	const ZBScriptCode *code;
	// Null in a call without one, and once the instance has died under the call.
	ZBScriptInstance *instance;
	// The script that the call runs on; what names of class constants are looked up in.
	QNRScript *script;
	const Variant **call_args;
	ZBScriptFrame *caller;
	ZBScriptFunction::SuspendedCall *state;
	// Of the slots that have been moved into a suspended call nothing is left here.
	int live_slots;
	int omitted_arguments;
	// What the debugger and the profiler follow; null without them.
	struct Observation {
		int ip = 0;
		int line = 0;
		// In microseconds; `call_time` was spent in calls.
		uint64_t start_time = 0;
		uint64_t call_time = 0;
	} * observation;
	String error;
	Variant result;

	Variant &at(int p_operand) { return *reinterpret_cast<Variant *>(bases[p_operand & ZBScriptCode::BASE_MASK] + p_operand); }
	const StringName &get_name(int p_index) const { return code->names[p_index]; }
	bool fail(const String &p_error) {
		error = p_error;
		return false;
	}
};

class ZBScriptInterpreter {
public:
	// What every native thread keeps for the scripts that run on it.
	struct Entry;
	struct Thread {
		ZBScriptFrame *top = nullptr;
		Entry *last_entry = nullptr;
		// Calls end with an error where the native stack is that low.
		NativeStack stack;
		// Why the last call was refused; OK again as soon as the caller has seen it.
		Variant::CallError call_error;
		// For places in code where objects of several classes come by.
		struct {
			const void *name = nullptr;
			const ZBScriptBinding *binding = nullptr;
		} recent_bindings[64];
	};

	// A call from outside that runs on an instance: the object can't be freed by name meanwhile.
	struct Entry {
		Thread &thread;
		// Null once it has died.
		ZBScriptInstance *instance;
		Entry *outer;

		Entry(Thread &p_thread, ZBScriptInstance *p_instance);
		~Entry();
		Entry(const Entry &) = delete;
		Entry &operator=(const Entry &) = delete;
	};

private:
	static constinit thread_local Thread thread;
	// Threads that run scripts now.
	static std::atomic<int> running_threads;

	// Without a function it only gives the places of its operations.
	static void run(Thread &p_thread, const ZBScriptFunction *p_function, ZBScriptInstance *p_instance, const Variant **p_args,
			int p_argcount, Variant &r_ret, ZBScriptFunction::SuspendedCall *p_state = nullptr);
	// How many slots are filled, or -1 when the call can't take these arguments.
	static int _set_up_arguments(
			Thread &p_thread, const ZBScriptFunction &p_function, const Variant **p_args, int p_argcount, Variant *r_slots);
	static void _report_stack_overflow(Thread &p_thread, const ZBScriptFunction &p_function, ZBScriptInstance *p_instance);
	static void _report_error(const ZBScriptFunction &p_function, ZBScriptInstance *p_instance, int p_line, const String &p_error);
	static void _raise_fault(ZBScriptFrame &p_frame, const ZBScriptCode::Fault &p_fault);
	static void _make_specials(ZBScriptFrame &p_frame);
	static void _destroy_specials(ZBScriptFrame &p_frame);
	static void _enter_observed(ZBScriptFrame &p_frame);
	static void _leave_observed(ZBScriptFrame &p_frame);
	static bool _suspend(ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction, bool p_on_signal);
	static const ZBScriptBinding *_bind(const ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction, QNRScript *p_script);
	static void _collect_arguments(ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction);
	static bool _call_other(Thread &p_thread, ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction,
			const ZBScriptFunction &p_function, ZBScriptInstance *p_instance);
	// What errors need is kept out of `run`, whose frame lies on the stack once for every call of a script.
	static _NO_INLINE_ void _fail_class_constant(ZBScriptFrame &p_frame);
	static _NO_INLINE_ void _fail_instance(ZBScriptFrame &p_frame);
	static _NO_INLINE_ void _fail_self(ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction);
	static bool _call_class(Thread &p_thread, ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction, QNRScript *p_script);
	static bool _call_super(ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction);
	static bool _fail_super(ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction);
	static bool _call_self_by_name(ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction);
	static bool _call_builtin(ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction);
	static bool _call_by_name(ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction, Variant &p_base);
	static bool _fail_call(
			ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction, const Variant &p_base, Variant::CallError p_error);

	static bool _evaluate(ZBScriptFrame &p_frame, Variant::Operator p_operator, const Variant &p_a, const Variant &p_b, Variant &r_ret);
	static bool _compare(ZBScriptFrame &p_frame, Variant::Operator p_operator, const Variant &p_a, const Variant &p_b, bool &r_result);
	// The same with the instruction's own integer on the right.
	static bool _evaluate_integer(ZBScriptFrame &p_frame, Variant::Operator p_operator, const ZBScriptInstruction &p_instruction);
	static bool _compare_integer(
			ZBScriptFrame &p_frame, Variant::Operator p_operator, const ZBScriptInstruction &p_instruction, bool &r_result);
	static bool _get_keyed(ZBScriptFrame &p_frame, const Variant &p_base, const Variant &p_key, Variant &r_ret);
	static bool _set_keyed(ZBScriptFrame &p_frame, Variant &p_base, const Variant &p_key, const Variant &p_value);
	static bool _get_named(ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction);
	static bool _set_named(ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction);
	static bool _typed_assign(ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction);
	static bool _iterate(ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction, bool p_begin, bool &r_has_element);
	static bool _begin_range(ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction, bool &r_has_element);

public:
	// The places where operations run, by their number.
	static const void *const *get_handlers();

	static Variant call(const ZBScriptFunction &p_function, ZBScriptInstance *p_instance, const Variant **p_args, int p_argcount,
			Variant::CallError &r_error, ZBScriptFunction::SuspendedCall *p_state);
	// Called when an instance dies, which may be under its own running methods.
	static void forget_instance(ZBScriptInstance *p_instance);
	// When the language goes, and its bindings with it.
	static void forget_bindings();
	static bool is_any_running() { return running_threads.load(std::memory_order_acquire) != 0; }

	// Operations of `ZBScriptInstruction::function`.
	static bool is_instance(ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction);
	static bool is_builtin_type(ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction);
	static bool get_owner_property(ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction);
	static bool set_owner_property(ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction);
	static bool typed_assign_native(ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction);
	static bool typed_assign_script(ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction);
	static bool cast_builtin(ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction);
	static bool cast_native(ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction);
	static bool cast_script(ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction);
	static bool construct(ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction);
	static bool construct_array(ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction);
	static bool construct_dictionary(ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction);
	static bool resume_value(ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction);
	static bool assert_condition(ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction);
	static bool break_statement(ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction);
	static bool enter_line(ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction);
};
