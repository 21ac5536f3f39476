// What runs decoded code. Only the sources of calls, suspended calls, decoding and the debugger's view include this.
#pragma once

#include "core/base/native_stack.h"
#include "core/variant/variant_internal.h"
#include "modules/zbscript/compiler/zbscript_code.h"
#include "modules/zbscript/zbscript_instance.h"

class MethodBind;

// One running call. It lies on its thread's stack of calls, and right behind it lie its values: the slots, then what `self` and the
// class stand for, then room for pointers to arguments.
//
// A function of a script that calls another only adds a frame. Native code that calls a script starts a loop of its own, whose
// first frame is marked.
struct alignas(Variant) ZBScriptFrame {
	enum Flag : uint32_t {
		// Called by native code.
		IS_FIRST = 1,
		// Counted in the instance, whose object can't be freed by name meanwhile.
		IS_ENTRY = 2,
		// Goes on behind a yield, with what `state` has kept.
		IS_RESUMED = 4,
		// Has no values: they were never made, or have moved into a suspended call.
		IS_EMPTY = 8,
		// Followed by the debugger or the profiler.
		IS_OBSERVED = 16,
		HAS_SPECIALS = 32,
		// Keeps alive what its method was called on.
		HAS_HELD = 64,
		// Initializes the object that it holds, which is the call's result.
		IS_NEW = 128,
		// `Thread::recursion` may point at it, which `_leave` puts right.
		IS_RECURSION = 256,
		// Has lost its instance; `owner` tells the object, which may live on.
		HAS_FORMER_OWNER = 512,
		// Never ran, and gives its caller nothing.
		WAS_REFUSED = 1024,
	};

	// By `ZBScriptCode::Base`, each less its own number.
	uintptr_t bases[ZBScriptCode::BASE_MAX];
	const ZBScriptCode *code;
	// Null in a call without one, and once the instance has died under the call or has lost the class that the function belongs to.
	ZBScriptInstance *instance;
	// The script that the call runs on; what names of class constants are looked up in.
	QNRScript *script;
	// Also when that is a loop of its own; null for the thread's first.
	ZBScriptFrame *caller;
	// The caller's instruction that this call comes from. In a first frame, where it begins.
	const ZBScriptInstruction *call;
	// The last instruction that may have called native code.
	const ZBScriptInstruction *step;
	uint32_t flags;
	int omitted_arguments;

	// Only there when the flags say so.
	ZBScriptFunction::SuspendedCall *state;
	union {
		RefPtr held;
	};
	ObjectID owner;
	struct Observation {
		int ip = 0;
		int line = 0;
		// In microseconds; `call_time` was spent in calls.
		uint64_t start_time = 0;
		uint64_t call_time = 0;
	} observation;

	// Leaves everything to the interpreter.
	ZBScriptFrame() {}
	~ZBScriptFrame() {}

	Variant *get_slots() { return reinterpret_cast<Variant *>(this + 1); }
	const Variant *get_slots_end() const {
		return reinterpret_cast<const Variant *>(reinterpret_cast<const char *>(this + 1) + code->slot_bytes);
	}
	Variant *get_specials() { return get_slots() + code->slot_count; }
	const Variant **get_call_args() {
		return reinterpret_cast<const Variant **>(get_specials() + (code->uses_specials ? int(ZBScriptCode::SPECIAL_MAX) : 0));
	}
	ZBScriptFrame *get_next() { return code->get_frame_end(this); }

	void begin(ZBScriptFrame *p_caller, const ZBScriptInstruction *p_call, const ZBScriptCode &p_code, ZBScriptInstance *p_instance);
	// Those from this one on, which nobody has filled yet.
	ALWAYS_INLINE void make_slots(Variant *p_first) {
		for (const Variant *end = get_slots_end(); p_first != end; ++p_first) {
			VariantOp::make_nil(*p_first);
		}
	}
	ALWAYS_INLINE void destroy_slots() {
		const Variant *end = get_slots_end();
		for (Variant *slot = get_slots(); slot != end; ++slot) {
			slot->~Variant();
		}
	}

	Variant &at(int p_operand) const { return *reinterpret_cast<Variant *>(bases[p_operand & ZBScriptCode::BASE_MASK] + p_operand); }
	const StringName &get_name(int p_index) const { return code->names[p_index]; }
	// The object that the method runs on. Null without one, and once it has gone.
	Object *get_owner() const { return likely(instance) ? instance->owner : _find_former_owner(); }
	// Ends the call, once the operation returns the result.
	NEVER_INLINE bool fail(const String &p_error);

private:
	NEVER_INLINE Object *_find_former_owner() const;
};

class ZBScriptInterpreter {
	friend struct ZBScriptFrame;

public:
	// Objects also die because a recursion ends. While this exists their scripts run, to hear of it; not any more once one of them has
	// filled the stack again.
	class LastWords {
		ZBScriptFrame *const recursion;

	public:
		enum State : uint8_t {
			NONE,
			SPOKEN,
			INTERRUPTED,
			REFUSED,
		};

		LastWords();
		~LastWords();
		LastWords(const LastWords &) = delete;
		LastWords &operator=(const LastWords &) = delete;
	};

	// What every native thread keeps for the scripts that run on it.
	struct Thread {
		ZBScriptFrame *top = nullptr;
		// The stack of calls, as large as the native one.
		char *frames = nullptr;
		char *frames_end = nullptr;
		// Calls end with an error where the native stack is that low.
		NativeStack stack;
		// Why the call that runs now ends; of the innermost loop.
		String *error = nullptr;
		// The first call of a function that has called itself until the stack was full. Until it has ended, so do all calls that come
		// from it, without further reports: none of them gets what it waits for.
		ZBScriptFrame *recursion = nullptr;
		LastWords::State last_words = LastWords::NONE;
		// Why the last call was refused; OK again as soon as the caller has seen it.
		Variant::CallError call_error;
		// Of instances that have died under their own methods. They go with the outermost call.
		LocalVector<ZBScriptRemains> *remains = nullptr;
		// For places in code where objects of several classes come by.
		struct {
			const void *name = nullptr;
			const ZBScriptBinding *binding = nullptr;
		} recent_bindings[64];
	};

private:
	static constinit thread_local Thread thread;
	// Threads that run scripts now.
	static std::atomic<int> running_threads;

	static NEVER_INLINE void _prepare_thread(Thread &p_thread);
	static NEVER_INLINE void _free_remains();
	// Without a function it only gives the places of its operations.
	static void run(Thread &p_thread, const ZBScriptFunction *p_function, ZBScriptInstance *p_instance, const Variant **p_args,
			int p_argcount, Variant &r_ret, ZBScriptFunction::SuspendedCall *p_state = nullptr);
	// Null when the call is refused or there is no room for it.
	static ZBScriptFrame *_begin(Thread &p_thread, const ZBScriptFunction &p_function, ZBScriptInstance *p_instance, const Variant **p_args,
			int p_argcount, ZBScriptFunction::SuspendedCall *p_state);
	// How many slots are filled, or -1 when the call can't take these arguments.
	static int _set_up_arguments(
			Thread &p_thread, const ZBScriptFunction &p_function, const Variant **p_args, int p_argcount, Variant *r_slots);
	static void _report_stack_overflow(Thread &p_thread, const ZBScriptFunction &p_function, ZBScriptInstance *p_instance);
	static void _end_recursion(Thread &p_thread, const ZBScriptFunction &p_function);
	static void _report_error(const ZBScriptFunction &p_function, ZBScriptInstance *p_instance, int p_line, const String &p_error);
	static void _raise_fault(ZBScriptFrame &p_frame, const ZBScriptCode::Fault &p_fault);
	static void _make_specials(ZBScriptFrame &p_frame);
	static void _enter_observed(ZBScriptFrame &p_frame);
	static void _leave_observed(ZBScriptFrame &p_frame);
	static void _enter_instance(ZBScriptFrame &p_frame);
	static void _leave_instance(ZBScriptFrame &p_frame);
	static void _forget_instance(ZBScriptFrame &p_frame);
	// What calls on objects need, by the flags that their frames will have.
	static void _enter_object(ZBScriptFrame &p_frame, const ZBScriptFrame &p_caller, uint32_t p_flags);
	// Makes the frame of a call that takes more than copies of its arguments. False when the call is refused.
	static __attribute__((noinline)) bool _enter_unusual(Thread &p_thread, ZBScriptFrame &p_caller, const ZBScriptInstruction &p_call,
			const ZBScriptCode &p_code, ZBScriptInstance *p_instance, uint32_t p_flags);
	static __attribute__((noinline)) void _release_held(ZBScriptFrame &p_frame);
	// Takes the frame off the stack, after all that it holds, and hands the result to a caller in the same loop.
	static __attribute__((noinline)) void _leave(Thread &p_thread, ZBScriptFrame &p_frame, Variant &r_result);
	static bool _suspend(ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction, bool p_on_signal, Variant &r_state);
	// What the instruction's name stands for in the script.
	static const ZBScriptBinding *_find_binding(
			Thread &p_thread, const ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction, QNRScript *p_script);
	static const ZBScriptBinding *_bind(
			Thread &p_thread, const ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction, QNRScript *p_script);
	static void _collect_arguments(ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction);
	// A script's function could not be called.
	static NEVER_INLINE void _fail_script_call(ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction);
	// What errors need is kept out of `run`.
	static NEVER_INLINE void _fail_class_constant(ZBScriptFrame &p_frame);
	// The commonest kind of `Thing.new()`: makes the object, which the frame behind this one holds, and leaves its initialization to
	// the caller. Null, and nothing done, for other kinds.
	static ZBScriptInstance *_begin_new(ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction, QNRScript *p_script);
	static bool _call_class(
			ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction, const ZBScriptBinding &p_binding, QNRScript *p_script);
	static bool _call_super(ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction);
	static bool _fail_super(ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction);
	// The method that the engine's class has, for an object without a script. Null for none, and for scripts as objects.
	static const MethodBind *_find_engine_method(
			const ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction, const Object *p_object);
	// Straight to that method. `p_base` is what the script called it on.
	static bool _call_engine_method(ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction, Object *p_object, Variant &p_base,
			const MethodBind *p_method);
	static bool _call_own_engine_method(ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction);
	// A method of the object that the call has run on, whatever that has now.
	static NEVER_INLINE bool _call_former_owner(ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction);
	static bool _call_builtin(ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction);
	static bool _call_builtin_method(ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction, Variant &p_base);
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
	// Sets an element of a pool array where that is held, which spares a copy of all elements. False when that isn't possible.
	static bool _set_held_element(ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction);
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
	// Called when its class has changed. Whether methods run that don't belong to it any more.
	static bool forget_former_methods(ZBScriptInstance *p_instance);
	// Frees them when no script runs on this thread any more.
	static void retire(ZBScriptRemains &&p_remains);
	// When the language goes, and its bindings with it.
	static void forget_bindings();
	// Calls on this thread give nothing, because a recursion ends.
	static bool is_ending() { return thread.recursion != nullptr; }
	// Of the innermost call on this thread. False when none runs.
	static bool find_place(ScriptLanguage::StackInfo &r_place);
	// For the debugger: the word of its function's code that the call with these values has come to.
	static int find_word(const Variant *p_slots);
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
