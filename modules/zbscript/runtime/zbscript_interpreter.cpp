/*
 * Executes decoded script functions. `call` prepares the thread and enters `run`, whose loop jumps
 * from instruction to instruction; calls from script to script stay in the same loop and merely
 * add a frame to the thread's own frame stack, while calls through native code start another
 * `run`. The thread's state links the frames from `top` through `caller`, and holds the pending
 * error and the recursion that is being ended. Quick cases are done inline, the rest in helpers
 * that return false to fail. Whatever way a frame is left, its slots, references and instance
 * counts have to be settled before the caller goes on.
 */
#include "modules/zbscript/runtime/zbscript_interpreter.h"

#include "core/base/error_category.h"
#include "core/engine/os.h"
#include "core/object/class_db.h"
#include "core/object/object_guard.h"
#include "modules/zbscript/zbscript_binding.h"
#include "modules/zbscript/zbscript_instance.h"
#include "modules/zbscript/zbscript_language.h"

// One per thread, so none of its fields needs a lock. Being initialized at compile time, it is
// reached without a check for whether it has been constructed yet.
constinit thread_local ZBScriptInterpreter::Thread ZBScriptInterpreter::thread;
// Counts threads, not calls: `call` changes it only for the outermost call of a thread.
std::atomic<int> ZBScriptInterpreter::running_threads = 0;

// Returns false so that a helper can fail in one statement; the loop then goes to `failed`, where
// the text is reported. The pointer leads to a local of the current `run`, so this is for use
// while one is active.
bool ZBScriptFrame::fail(const String &p_error) {
	*ZBScriptInterpreter::thread.error = p_error;
	return false;
}

// Looked up by identifier, because the object may be gone by now; a stored pointer could not tell.
// Without the flag the field holds no identifier.
Object *ZBScriptFrame::_find_former_owner() const { return flags & HAS_FORMER_OWNER ? ObjectDB::get_instance(owner) : nullptr; }

// Of both stacks, for `LastWords`.
static constexpr uint64_t LAST_WORDS_BYTES = NativeStack::RESERVE / 4;

// Lets scripts run for a while although a recursion is being ended. It acts only if one is and no
// other last words are under way or refused; otherwise `recursion` stays null and the destructor
// does nothing. Clearing the thread's recursion lets calls begin again, and both stacks get a
// little more room: the native one grows downwards, so its limit sinks, while the end of the
// frames rises.
ZBScriptInterpreter::LastWords::LastWords() : recursion(thread.last_words == NONE ? thread.recursion : nullptr) {
	if (unlikely(recursion)) {
		thread.recursion = nullptr;
		thread.last_words = SPOKEN;
		thread.stack.limit -= LAST_WORDS_BYTES;
		thread.frames_end += LAST_WORDS_BYTES;
	}
}

// Takes the room back and resumes ending the recursion. If the last words overflowed the stack
// themselves, the state becomes `REFUSED`, which keeps the constructor from granting more until
// `_leave` reaches the frame where the recursion ends.
ZBScriptInterpreter::LastWords::~LastWords() {
	if (unlikely(recursion)) {
		thread.recursion = recursion;
		thread.last_words = thread.last_words == INTERRUPTED ? REFUSED : NONE;
		thread.stack.limit += LAST_WORDS_BYTES;
		thread.frames_end -= LAST_WORDS_BYTES;
	}
}

// Entering and leaving.

inline void ZBScriptFrame::begin(
		ZBScriptFrame *p_caller, const ZBScriptInstruction *p_call, const ZBScriptCode &p_code, ZBScriptInstance *p_instance) {
	// The low bits of an operand name its base, the rest is an offset in bytes. The tag is taken
	// off the base beforehand, so that adding the whole operand cancels it: (base - tag) + (offset
	// + tag) = base + offset. Operands in the frame have the tag 0, which is why `SLOT` can do
	// without the table.
	bases[ZBScriptCode::BASE_FRAME] = uintptr_t(this + 1);
	bases[ZBScriptCode::BASE_MEMBERS] = (p_instance ? uintptr_t(p_instance->members.ptr()) : 0) - ZBScriptCode::BASE_MEMBERS;
	bases[ZBScriptCode::BASE_CONSTANTS] = p_code.fixed_bases[0];
	bases[ZBScriptCode::BASE_GLOBALS] = p_code.fixed_bases[1];
	code = &p_code;
	instance = p_instance;
	// For an instance this is its own script, which may extend the one the function was written
	// in. Lookups through the frame thus begin at the most derived class.
	script = p_instance ? p_instance->script.ptr() : p_code.function->get_script();
	caller = p_caller;
	call = p_call;
	// Points at a real instruction from the start, so `find_place` can give a line before the
	// first step is recorded.
	step = p_code.instructions.ptr();
	flags = 0;
	omitted_arguments = 0;
}

inline void ZBScriptInterpreter::_enter_instance(ZBScriptFrame &p_frame) {
	ZBScriptInstance *instance = p_frame.instance;
	// The flag obliges whoever leaves the frame to undo both counts. Calls within the same
	// instance do not set it: the frame that entered the instance covers them.
	p_frame.flags |= ZBScriptFrame::IS_ENTRY;
	instance->count_entry(1);
	if (!instance->owner_is_reference) {
		instance->owner->begin_call();
	}
}

inline void ZBScriptInterpreter::_leave_instance(ZBScriptFrame &p_frame) {
	// The instance may have been forgotten during the call. `_forget_instance` undid the counts
	// then, and nothing may be undone twice.
	if (ZBScriptInstance *instance = p_frame.instance) {
		instance->count_entry(-1);
		if (!instance->owner_is_reference) {
			instance->owner->end_call();
		}
	}
}

// The object may live on.
void ZBScriptInterpreter::_forget_instance(ZBScriptFrame &p_frame) {
	// Has to come before the pointer is cleared, because leaving works through it. The flag may
	// stay: a later leave finds no instance and does nothing.
	if (p_frame.flags & ZBScriptFrame::IS_ENTRY) {
		_leave_instance(p_frame);
	}
	p_frame.owner = p_frame.instance->owner->get_instance_id();
	p_frame.flags |= ZBScriptFrame::HAS_FORMER_OWNER;
	p_frame.instance = nullptr;
}

void ZBScriptInterpreter::forget_instance(ZBScriptInstance *p_instance) {
	// Goes through the whole chain, as the instance can be in several frames at once, with native
	// calls in between. Only the frames of this thread are reached.
	for (ZBScriptFrame *frame = thread.top; frame; frame = frame->caller) {
		if (frame->instance == p_instance) {
			_forget_instance(*frame);
		}
	}
}

bool ZBScriptInterpreter::forget_former_methods(ZBScriptInstance *p_instance) {
	bool has_any = false;
	for (ZBScriptFrame *frame = thread.top; frame; frame = frame->caller) {
		// Strikes frames whose function belongs to a script that the instance neither has nor
		// extends any more. Such a call runs on, but without an instance whose members no longer
		// fit its offsets.
		if (frame->instance == p_instance && !p_instance->script->is_or_extends(frame->code->function->get_script())) {
			_forget_instance(*frame);
			has_any = true;
		}
	}
	return has_any;
}

void ZBScriptInterpreter::retire(ZBScriptRemains &&p_remains) {
	// The list exists only while there is something in it; `call` frees it after the outermost
	// call, when no frame of this thread can still be using what was retired.
	if (!thread.remains) {
		thread.remains = memnew(LocalVector<ZBScriptRemains>);
	}
	thread.remains->push_back(std::move(p_remains));
}

void ZBScriptInterpreter::_free_remains() {
	// With them may go objects whose scripts run then, and retire others.
	memdelete(std::exchange(thread.remains, nullptr));
}

void ZBScriptInterpreter::_prepare_thread(Thread &p_thread) {
	// When the thread ends.
	static thread_local struct Owner {
		bool is_watching = false;

		~Owner() {
			// A null limit is what `call` takes as the sign of an unprepared thread.
			thread.stack.limit = nullptr;
			if (char *frames = std::exchange(thread.frames, nullptr)) {
				// The extra room for last words lies behind `frames_end`, so adding it gives back
				// exactly the size that was reserved.
				NativeStack::release(frames, thread.frames_end + LAST_WORDS_BYTES - frames);
			}
		}
	} owner;
	owner.is_watching = true;
	p_thread.stack.measure();
	// Both stacks are as large: calls from script to script and those through native code go about as deep.
	constexpr uint64_t MAX_BYTES = 64 * 1024 * 1024;
	// A native stack of 8 MB gets 8 MB of frames, one of 256 MB gets 64 MB.
	const uint64_t bytes = MIN(p_thread.stack.size, MAX_BYTES);
	p_thread.frames = NativeStack::reserve(bytes + LAST_WORDS_BYTES);
	p_thread.frames_end = p_thread.frames + bytes;
}

Variant ZBScriptInterpreter::call(const ZBScriptFunction &p_function, ZBScriptInstance *p_instance, const Variant **p_args, int p_argcount,
		Variant::CallError &r_error, ZBScriptFunction::SuspendedCall *p_state) {
	Variant result;
	// A function without code gives nil and leaves the caller's error untouched.
	if (!p_function._code_ptr) {
		return result;
	}
	if (unlikely(!thread.stack.limit)) {
		_prepare_thread(thread);
	}
	// Decided before `run`, which changes `top`. Only the outermost call may count the thread and
	// free the remains; an inner one would pull them from under the frames below it.
	const bool is_outermost = !thread.top;
	if (is_outermost) {
		running_threads.fetch_add(1, std::memory_order_acq_rel);
	}
	// A resumed call belongs to the instance kept in its state, not to the one passed in.
	run(thread, &p_function, p_state ? p_state->instance : p_instance, p_args, p_argcount, result, p_state);
	if (is_outermost) {
		running_threads.fetch_sub(1, std::memory_order_acq_rel);
	}
	// Taken out and reset in one go. `_set_up_arguments` writes the error only when it fails, so a
	// leftover would be blamed on the next call.
	r_error = std::exchange(thread.call_error, Variant::CallError());
	if (unlikely(is_outermost && thread.remains)) {
		_free_remains();
	}
	return result;
}

ZBScriptFrame *ZBScriptInterpreter::_begin(Thread &p_thread, const ZBScriptFunction &p_function, ZBScriptInstance *p_instance,
		const Variant **p_args, int p_argcount, ZBScriptFunction::SuspendedCall *p_state) {
	// While a recursion is being ended no call may begin, or the unwinding would be fed with new
	// frames.
	if (unlikely(p_thread.recursion)) {
		return nullptr;
	}
	const ZBScriptCode &code = ZBScriptCode::get(p_function, p_instance != nullptr);
	ZBScriptFrame *frame = p_thread.top ? p_thread.top->get_next() : reinterpret_cast<ZBScriptFrame *>(p_thread.frames);
	// Both stacks are tested, since recursion through native code uses up the native one as well.
	// The whole frame must fit at its largest, because the loop does not test again while the
	// function runs.
	if (unlikely(static_cast<char *>(__builtin_frame_address(0)) < p_thread.stack.limit ||
				reinterpret_cast<char *>(frame) + code.frame_bytes > p_thread.frames_end)) {
		_report_stack_overflow(p_thread, p_function, p_instance);
		_end_recursion(p_thread, p_function);
		return nullptr;
	}
	// A first frame has no calling instruction, so `call` holds the one to begin with; `run` reads
	// it from there.
	frame->begin(std::exchange(p_thread.top, frame), code.instructions.ptr(), code, p_instance);
	frame->flags = ZBScriptFrame::IS_FIRST;
	Variant *slots = frame->get_slots();
	if (p_instance) {
		_enter_instance(*frame);
	}
	if (p_state) {
		// The values change owner by their bytes alone. Setting the size to 0 first means that the
		// state no longer counts them as its own and will not destroy them too.
		const int count = std::exchange(p_state->stack_size, 0);
		if (count > 0) {
			memcpy(static_cast<void *>(slots), p_state->stack.ptr(), count * sizeof(Variant));
		}
		frame->flags |= ZBScriptFrame::IS_RESUMED;
		frame->state = p_state;
		frame->script = p_state->script;
		frame->omitted_arguments = p_state->defarg;
		// The saved index is that of the instruction after the yield, counted from the start of
		// the code.
		frame->call += p_state->ip;
	} else {
		const int filled = _set_up_arguments(p_thread, p_function, p_args, p_argcount, slots);
		if (unlikely(filled < 0)) {
			// Nothing was left constructed in the slots, so `_leave` must not destroy them. The
			// reason already stands in the thread's call error, which `call` hands out.
			frame->flags |= ZBScriptFrame::IS_EMPTY;
			Variant none;
			_leave(p_thread, *frame, none);
			return nullptr;
		}
		// With three parameters and one argument this is 2, and `JUMP_TO_DEFAULT_ARGUMENT` uses it
		// as an index to find where the defaults begin.
		frame->omitted_arguments = p_function.argument_count - p_argcount;
		frame->make_slots(slots + filled);
	}
	// Comes after the flags and the state are set, because a resumed frame takes its self from the
	// state.
	if (code.uses_specials) {
		_make_specials(*frame);
	}
	if (unlikely(ScriptDebugger::get_singleton() || ZBScriptLanguage::profiling)) {
		_enter_observed(*frame);
	}
	return frame;
}

inline void ZBScriptInterpreter::_enter_object(ZBScriptFrame &p_frame, const ZBScriptFrame &p_caller, uint32_t p_flags) {
	// The flags are assigned, not added, so this has to happen before `_enter_instance` adds its
	// own. For a new object `held` is not filled here: it must already be in place, as `_leave`
	// takes the result out of it.
	if (p_flags & ZBScriptFrame::IS_NEW) {
		p_frame.flags = ZBScriptFrame::IS_NEW | ZBScriptFrame::HAS_HELD;
	} else if (p_flags & ZBScriptFrame::HAS_HELD) {
		// A reference of the frame's own keeps the object alive if its method clears the variable
		// it was called through.
		new (&p_frame.held) RefPtr(VariantOp::get<VariantOp::ObjectSlot>(p_caller.at(p_frame.call->a)).get_reference());
		p_frame.flags = ZBScriptFrame::HAS_HELD;
	}
	if (p_flags & ZBScriptFrame::IS_ENTRY) {
		_enter_instance(p_frame);
	}
}

bool ZBScriptInterpreter::_enter_unusual(Thread &p_thread, ZBScriptFrame &p_caller, const ZBScriptInstruction &p_call,
		const ZBScriptCode &p_code, ZBScriptInstance *p_instance, uint32_t p_flags) {
	ZBScriptFrame &frame = *p_caller.get_next();
	// Takes the calls that the quick way leaves out: another number of arguments, arguments to be
	// checked, an observed caller or no instance.
	frame.begin(&p_caller, &p_call, p_code, p_instance);
	p_thread.top = &frame;
	_enter_object(frame, p_caller, p_flags);
	_collect_arguments(p_caller, p_call);
	// At a call's operand index lies the number of arguments, followed by the arguments
	// themselves.
	const int count = p_caller.code->operands[p_call.b];
	const int filled = _set_up_arguments(p_thread, *p_code.function, p_caller.get_call_args(), count, frame.get_slots());
	if (unlikely(filled < 0)) {
		// `WAS_REFUSED` keeps `_leave` from writing into the caller's target. The caller's frame
		// is on top again afterwards, and the error is reported at its calling line.
		frame.flags |= ZBScriptFrame::IS_EMPTY | ZBScriptFrame::WAS_REFUSED;
		Variant none;
		_leave(p_thread, frame, none);
		return false;
	}
	frame.make_slots(frame.get_slots() + filled);
	frame.omitted_arguments = p_code.function->argument_count - count;
	if (p_code.uses_specials) {
		_make_specials(frame);
	}
	// Being observed is passed down from caller to callee, so that entries and exits reported to
	// the language stay paired.
	if (p_caller.flags & ZBScriptFrame::IS_OBSERVED) {
		_enter_observed(frame);
	}
	return true;
}

void ZBScriptInterpreter::_release_held(ZBScriptFrame &p_frame) {
	// Scripts that run because of it put their frames in this one's place.
	const RefPtr released = std::move(p_frame.held);
}

void ZBScriptInterpreter::_leave(Thread &p_thread, ZBScriptFrame &p_frame, Variant &r_result) {
	// First of all, while the slots and the instance that the debugger was given addresses of are
	// still there.
	if (unlikely(p_frame.flags & ZBScriptFrame::IS_OBSERVED)) {
		_leave_observed(p_frame);
	}
	if (!(p_frame.flags & ZBScriptFrame::IS_EMPTY)) {
		p_frame.destroy_slots();
	}
	if (p_frame.flags & ZBScriptFrame::HAS_SPECIALS) {
		for (Variant *special = p_frame.get_specials(), *end = special + ZBScriptCode::SPECIAL_MAX; special < end; ++special) {
			special->~Variant();
		}
	}
	ZBScriptFrame *caller = p_frame.caller;
	// Only after the slots and specials are gone. Destroying them can run scripts, whose frames
	// are put behind the top one; with this frame no longer on top they would overwrite the values
	// being destroyed.
	p_thread.top = caller;
	// The unwinding stops at the marked frame: its caller goes on normally, and last words may be
	// granted again.
	if (unlikely(p_thread.recursion == &p_frame)) {
		p_thread.recursion = nullptr;
		if (p_thread.last_words == LastWords::REFUSED) {
			p_thread.last_words = LastWords::NONE;
		}
	}
	if (p_frame.flags & ZBScriptFrame::IS_ENTRY) {
		_leave_instance(p_frame);
	}
	// The result of a first frame goes back through `run`, as there is no instruction in the
	// caller waiting for it.
	if (p_frame.flags & ZBScriptFrame::IS_FIRST) {
		return;
	}
	RefPtr held;
	if (p_frame.flags & ZBScriptFrame::HAS_HELD) {
		held = std::move(p_frame.held);
		if (p_frame.flags & ZBScriptFrame::IS_NEW) {
			// What a constructor returns is replaced by the object it was called for. For other
			// calls `held` just lets go at the end of this function.
			r_result = VariantOp::take(held);
		}
	}
	if (unlikely(p_frame.flags & ZBScriptFrame::WAS_REFUSED)) {
		return;
	}
	// Not before everything else has gone: the value that makes room may have kept the instance alive.
	caller->at(p_frame.call->d) = std::move(r_result);
	// The loop uses one result variable for all of its frames, so nothing may be left in it for
	// the next.
	r_result.clear();
}

int ZBScriptInterpreter::_set_up_arguments(
		Thread &p_thread, const ZBScriptFunction &p_function, const Variant **p_args, int p_argcount, Variant *r_slots) {
	Variant::CallError &error = p_thread.call_error;
	// With three parameters, one of them with a default, two or three arguments are accepted.
	// Returned is the number of slots constructed, or -1 with none left.
	const int required = p_function.argument_count - p_function._default_arg_count;
	if (p_argcount > p_function.argument_count) {
		error = { Variant::CallError::CALL_ERROR_TOO_MANY_ARGUMENTS, p_function.argument_count };
		return -1;
	}
	if (p_argcount < required) {
		error = { Variant::CallError::CALL_ERROR_TOO_FEW_ARGUMENTS, required };
		return -1;
	}
	const ZBScriptDataType *types = p_function.argument_types.ptr();
	for (int i = 0; i < p_argcount; ++i) {
		const Variant &argument = *p_args[i];
		const ZBScriptDataType &type = types[i];
		// The common cases need neither a conversion nor the full test: a parameter without a
		// type, or a value that already has exactly the built-in type.
		if (!type.has_type || (type.kind == ZBScriptDataType::BUILTIN && type.builtin_type == argument.get_type())) {
			new (&r_slots[i]) Variant(argument);
		} else if (!type.accepts(argument, true)) {
			// An unfit value fails the call only if the type does not accept nil either; otherwise
			// the function receives nil in its place.
			if (!type.accepts(Variant(), true)) {
				error = { Variant::CallError::CALL_ERROR_INVALID_ARGUMENT, i,
					type.kind == ZBScriptDataType::BUILTIN ? type.builtin_type : Variant::OBJECT };
				// The slots filled so far are raw memory with values in it that nobody else would
				// destroy.
				while (i > 0) {
					r_slots[--i].~Variant();
				}
				return -1;
			}
			new (&r_slots[i]) Variant();
		} else if (type.kind == ZBScriptDataType::BUILTIN) {
			Variant::CallError unused;
			// The type accepts the value but is a different built-in one, so the slot gets a
			// converted copy. The conversion's own error is of no use, as acceptance was tested
			// before.
			new (&r_slots[i]) Variant(Variant::construct(type.builtin_type, &p_args[i], 1, unused));
		} else {
			new (&r_slots[i]) Variant(argument);
		}
	}
	return p_argcount;
}

void ZBScriptInterpreter::_make_specials(ZBScriptFrame &p_frame) {
	Variant *specials = p_frame.get_specials();
	// The tag is taken off here as it is in `begin`, so that operands of specials resolve like the
	// others.
	p_frame.bases[ZBScriptCode::BASE_SPECIAL] = uintptr_t(specials) - ZBScriptCode::BASE_SPECIAL;
	if (p_frame.flags & ZBScriptFrame::IS_RESUMED) {
		// The state's self is used because the frame of a resumed call need not have an instance.
		new (&specials[ZBScriptCode::SPECIAL_SELF]) Variant(p_frame.state->self);
	} else {
		new (&specials[ZBScriptCode::SPECIAL_SELF]) Variant(p_frame.instance ? p_frame.instance->owner : nullptr);
	}
	new (&specials[ZBScriptCode::SPECIAL_CLASS]) Variant(p_frame.script);
	p_frame.flags |= ZBScriptFrame::HAS_SPECIALS;
}

// The debugger and the profiler.

void ZBScriptInterpreter::_enter_observed(ZBScriptFrame &p_frame) {
	ZBScriptFunction *function = const_cast<ZBScriptFunction *>(p_frame.code->function);
	ZBScriptFrame::Observation &observation = p_frame.observation;
	observation = ZBScriptFrame::Observation();
	observation.line = p_frame.flags & ZBScriptFrame::IS_RESUMED ? p_frame.state->line : function->_initial_line;
	p_frame.flags |= ZBScriptFrame::IS_OBSERVED;
	// The language gets addresses, not values: it can follow the instance, the instruction and the
	// line as they change. They lie in the frame, so `exit_function` must come before its place is
	// used again.
	ZBScriptLanguage::get_singleton()->enter_function(&p_frame.instance, function, p_frame.get_slots(), &observation.ip, &observation.line);
	if (ZBScriptLanguage::profiling) {
		observation.start_time = OS::get_singleton()->get_ticks_usec();
		++function->profile.call_count;
		++function->profile.frame_call_count;
	}
}

void ZBScriptInterpreter::_leave_observed(ZBScriptFrame &p_frame) {
	const ZBScriptFrame::Observation &observation = p_frame.observation;
	// A start time of 0 means that profiling was off when the call began; such a call has no span
	// to measure.
	if (observation.start_time && ZBScriptLanguage::profiling) {
		ZBScriptFunction::Profile &profile = const_cast<ZBScriptFunction *>(p_frame.code->function)->profile;
		const uint64_t taken = OS::get_singleton()->get_ticks_usec() - observation.start_time;
		profile.total_time += taken;
		// A call that took 100 microseconds, 30 of them in calls of its own, counts 100 in total
		// and 30 less for itself.
		profile.self_time += taken - observation.call_time;
		profile.frame_total_time += taken;
		profile.frame_self_time += taken - observation.call_time;
		// Calls through native code are measured around them.
		if (!(p_frame.flags & ZBScriptFrame::IS_FIRST)) {
			p_frame.caller->observation.call_time += taken;
		}
	}
	ZBScriptLanguage::get_singleton()->exit_function();
}

// Errors.

void ZBScriptInterpreter::_report_error(
		const ZBScriptFunction &p_function, ZBScriptInstance *p_instance, int p_line, const String &p_error) {
	// An inherited function's line lies in the base's file.
	String file = p_function._script->get_script_path(), function = p_function.name;
	if (p_instance && p_instance->script.is_valid() && p_instance->script->is_valid()) {
		const String &class_name = p_instance->script->get_script_class_name();
		if (!class_name.empty()) {
			function = class_name + "." + function;
		}
	}
	if (file.empty()) {
		file = "<built-in>";
	}
	// If the debugger takes the error, it is not printed as well.
	if (!ZBScriptLanguage::get_singleton()->debug_break(p_error, false)) {
		const ErrorCategory category(ErrorCategory::SCRIPT);
		err_print_error(function.utf8().get_data(), file.utf8().get_data(), p_line, p_error.utf8().get_data(), "");
	}
}

void ZBScriptInterpreter::_raise_fault(ZBScriptFrame &p_frame, const ZBScriptCode::Fault &p_fault) {
	// A fault can carry two texts: this one is printed directly, the other becomes the error that
	// the loop reports with the script's line.
	if (!p_fault.report.empty()) {
		err_print_error_with_string_error("ZBScriptFunction::call", "modules/zbscript/zbscript_function", 0, p_fault.report);
	}
	p_frame.fail(p_fault.text);
}

void ZBScriptInterpreter::_report_stack_overflow(Thread &p_thread, const ZBScriptFunction &p_function, ZBScriptInstance *p_instance) {
	// Tells the destructor of `LastWords` that these have overflowed too and that no further ones
	// are to be granted.
	if (p_thread.last_words == LastWords::SPOKEN) {
		p_thread.last_words = LastWords::INTERRUPTED;
	}
	// Reporting needs some of what is left.
	char *limit = std::exchange(p_thread.stack.limit, p_thread.stack.limit - NativeStack::RESERVE / 2);
	// The function has not begun, so its first line stands for the place.
	_report_error(p_function, p_instance, p_function._initial_line, "Stack Overflow (Stack Size: " + uitos(p_thread.stack.size) + ")");
	p_thread.stack.limit = limit;
}

void ZBScriptInterpreter::_end_recursion(Thread &p_thread, const ZBScriptFunction &p_function) {
	// Objects are made all the same.
	if (p_function.name == ZBScriptLanguage::singleton->strings._init) {
		return;
	}
	// The walk goes on to the outermost call, and the last match wins. If f and g call each other
	// and f overflows, the first f on the stack is marked, so the whole recursion ends and not
	// just its tip. Without a match the recursion stays null, and only the call that did not fit
	// is skipped.
	for (ZBScriptFrame *frame = p_thread.top; frame; frame = frame->caller) {
		if (frame->code->function == &p_function) {
			p_thread.recursion = frame;
		}
	}
	if (p_thread.recursion) {
		p_thread.recursion->flags |= ZBScriptFrame::IS_RECURSION;
	}
}

bool ZBScriptInterpreter::find_place(ScriptLanguage::StackInfo &r_place) {
	const ZBScriptFrame *frame = thread.top;
	if (!frame) {
		return false;
	}
	const ZBScriptFunction *function = frame->code->function;
	const String &path = function->_script->get_script_path();
	r_place = { path.empty() ? String("<built-in>") : path, function->name, frame->code->get_line(frame->step) };
	return true;
}

int ZBScriptInterpreter::find_word(const Variant *p_slots) {
	ZBScriptFrame *frame = thread.top;
	const ZBScriptInstruction *step = nullptr;
	for (; frame; frame = frame->caller) {
		// The top frame is at its own recorded step. A caller in the same loop waits at the call
		// it made; one behind a first frame called native code, so its recorded step counts again.
		step = step ? step : frame->step;
		if (frame->get_slots() == p_slots) {
			break;
		}
		step = frame->flags & ZBScriptFrame::IS_FIRST ? nullptr : frame->call;
	}
	if (!frame || frame->code->places.size() == 0) {
		return INT_MAX;
	}
	const LocalVector<int> &places = frame->code->places;
	const int place = int(step - frame->code->instructions.ptr());
	// Finds the last entry that begins at or before the step: with places 0, 4 and 9, instruction
	// 6 belongs to word 1. An unknown frame, or code without places, gives `INT_MAX`.
	int word = int(places.size()) - 1;
	while (word > 0 && places[word] > place) {
		--word;
	}
	return word;
}

// Suspending.

bool ZBScriptInterpreter::_suspend(ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction, bool p_on_signal, Variant &r_state) {
	// Copied out now, because the operands may lie in slots whose values move into the state
	// below.
	Variant object, signal;
	if (p_on_signal) {
		object = p_frame.at(p_instruction.a);
		signal = p_frame.at(p_instruction.b);
	}
	const ZBScriptFunction *function = p_frame.code->function;
	Ref<ZBScriptFunctionState> state;
	state.instance();
	state->function = const_cast<ZBScriptFunction *>(function);
	ZBScriptFunction::SuspendedCall &suspended = state->suspended_call;
	suspended.self = p_frame.instance ? Variant(p_frame.instance->owner) : Variant();
	// A function can be decoded in two forms, with and without an instance. The state notes which
	// one was running, since the saved index counts instructions of that form.
	suspended.is_on_instance = p_frame.code == function->_decoded[true].load();
	// The next instruction, so that resuming does not yield again.
	suspended.ip = int(&p_instruction + 1 - p_frame.code->instructions.ptr());
	suspended.line = p_frame.code->get_line(&p_instruction);
	suspended.script = function->_script;
	suspended.function_name = function->name;
	suspended.script_path = function->_script->get_script_path();
	suspended.defarg = p_frame.omitted_arguments;
	{
		const MutexLock lock(ZBScriptLanguage::lock);
		const auto *current = function->_script->functions.find(function->name);
		// The script may have been given another function of this name while the call ran. Such a
		// state is not listed with the script, and its values are not kept.
		const bool is_retired = !current || current->value() != function;
		if (!is_retired) {
			function->_script->suspended_function_states.add(&state->script_link);
		}
		if (p_frame.instance) {
			suspended.instance = p_frame.instance;
			p_frame.instance->has_suspended = true;
			p_frame.instance->suspended_function_states.add(&state->instance_link);
		}
		// Those of a call that can't go on end here.
		if (!is_retired && (p_frame.instance || !suspended.is_on_instance)) {
			// The values move over: nothing of them is left to destroy here.
			const int count = p_frame.code->slot_count, bytes = count * int(sizeof(Variant));
			if (count > 0) {
				suspended.stack.resize(bytes);
				memcpy(suspended.stack.ptrw(), static_cast<void *>(p_frame.get_slots()), bytes);
			}
			// Written after the bytes have moved: from here on the state owns the values, and
			// `_leave` must not destroy them.
			p_frame.flags |= ZBScriptFrame::IS_EMPTY;
			suspended.stack_size = count;
		}
	}
	// Set before the signal is looked at, so the caller receives the state even if connecting
	// fails.
	r_state = state;
	if (!p_on_signal) {
		return true;
	}

	if (object.get_type() != Variant::OBJECT) {
		return p_frame.fail("First argument of yield() not of type object.");
	}
	if (signal.get_type() != Variant::STRING) {
		return p_frame.fail("Second argument of yield() not a string (for signal name).");
	}
	Object *source = object;
	if (!source) {
		// An identifier without an object shows that there was one once, which tells a freed
		// instance from plain null.
		return p_frame.fail(object.get_object_instance_id() ? "First argument of yield() is a previously freed instance."
															: "First argument of yield() is null.");
	}
	const String signal_name = signal;
	if (signal_name.empty()) {
		return p_frame.fail("Second argument of yield() is an empty string (for signal name).");
	}
	// The bound state keeps itself alive for as long as it is connected.
	const Variant bound = state;
	if (source->connect(signal_name, state.ptr(), "_signal_callback", make_variant_vector(bound), Object::CONNECT_ONESHOT) != OK) {
		return p_frame.fail("Error connecting to signal: " + signal_name + " during yield().");
	}
	return true;
}

// The loop.

const void *const *ZBScriptInterpreter::get_handlers() {
	// The addresses of labels are known only inside the function that has them. `run` therefore
	// has a mode, chosen by a null function, that returns its table as an integer; the static asks
	// for it once.
	static const void *const *const HANDLERS = [] {
		Variant handlers;
		run(thread, nullptr, nullptr, nullptr, 0, handlers);
		return reinterpret_cast<const void *const *>(int64_t(handlers));
	}();
	return HANDLERS;
}

// What the value holds, without asking whether a plain object still lives under this address.
static ALWAYS_INLINE Object *get_object(const Variant &p_value) { return VariantOp::get<VariantOp::ObjectSlot>(p_value).get_object(); }

// Copies a value out of a container, which may go with what the result replaces.
__attribute__((noinline)) static void give_shared(Variant &r_ret, const Variant &p_value) {
	Variant value = p_value;
	r_ret = std::move(value);
}

// Passing the value twice turns the test for two into a test for one.
static ALWAYS_INLINE bool is_inline(const Variant &p_value) { return VariantOp::are_inline(p_value, p_value); }

// Inline values own nothing, so one can be overwritten by another without destroying anything. For
// the rest, take `a = a[0]`: storing into `a` may free the very array that the element lies in,
// hence the detour through a copy.
static ALWAYS_INLINE void give(Variant &r_ret, const Variant &p_value) {
	if (likely(is_inline(r_ret) && is_inline(p_value))) {
		VariantOp::copy_inline(r_ret, p_value);
	} else {
		give_shared(r_ret, p_value);
	}
}

// For sources that do not vanish with the value they replace; plain assignment is enough then.
static ALWAYS_INLINE void copy(Variant &r_to, const Variant &p_from) {
	if (likely(is_inline(r_to) && is_inline(p_from))) {
		VariantOp::copy_inline(r_to, p_from);
	} else {
		r_to = p_from;
	}
}

// Copies of what is passed, then the other slots of the call.
static ALWAYS_INLINE void pass_arguments(const ZBScriptFrame &p_caller, ZBScriptFrame &p_callee, const int *p_operands) {
	// The first operand is the number of arguments. The slots are raw memory, so other values are
	// constructed in place, not assigned. The count must match what the callee plainly takes, as
	// nothing is checked here.
	const int count = *p_operands;
	Variant *slot = p_callee.get_slots();
	for (int i = 1; i <= count; ++i, ++slot) {
		const Variant &argument = p_caller.at(p_operands[i]);
		if (likely(is_inline(argument))) {
			VariantOp::copy_inline(*slot, argument);
		} else {
			new (slot) Variant(argument);
		}
	}
	p_callee.make_slots(slot);
}

inline const ZBScriptBinding *ZBScriptInterpreter::_find_binding(
		Thread &p_thread, const ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction, QNRScript *p_script) {
	// Each instruction remembers what its name meant for the script it last met. Another script
	// makes `_bind` look it up again. Other threads may swap the binding meanwhile, hence the
	// acquiring reads.
	const ZBScriptBinding *binding = __atomic_load_n(&p_instruction.binding, __ATOMIC_ACQUIRE);
	return likely(binding->script.load(std::memory_order_acquire) == p_script) ? binding
																			   : _bind(p_thread, p_frame, p_instruction, p_script);
}

// Resolves an operand of any kind through the frame's table of bases; the offset is in bytes.
#define ANY(m_operand) (*reinterpret_cast<Variant *>(frame->bases[(m_operand)&ZBScriptCode::BASE_MASK] + (m_operand)))
// For operands known to lie in the frame, which saves the look into the table.
#define SLOT(m_operand) (*reinterpret_cast<Variant *>(reinterpret_cast<char *>(frame + 1) + (m_operand)))
// Every handler ends by jumping to the next one itself; there is no common switch to go back to.
#define DISPATCH() goto * ip->handler
#define NEXT()                                                                                                                             \
	do {                                                                                                                                   \
		++ip;                                                                                                                              \
		DISPATCH();                                                                                                                        \
	} while (0)
// Distances are in bytes and count from the jumping instruction, not from the one behind it.
#define GO_TO(m_distance)                                                                                                                  \
	do {                                                                                                                                   \
		ip = reinterpret_cast<const ZBScriptInstruction *>(reinterpret_cast<const char *>(ip) + (m_distance));                             \
		DISPATCH();                                                                                                                        \
	} while (0)
// The distance for true is in `c`, the one for false in `d`.
#define JUMP_BY(m_condition) GO_TO((m_condition) ? ip->c : ip->d)
// The step is stored before the condition is evaluated, so that native code called in it can ask
// for the current line. Even a success ends here if a recursion is being ended: the call may have
// started the unwinding further up, and this frame has to join in.
#define NEXT_IF(m_succeeded)                                                                                                               \
	do {                                                                                                                                   \
		frame->step = ip;                                                                                                                  \
		if (unlikely(!(m_succeeded) || p_thread.recursion)) {                                                                              \
			goto failed;                                                                                                                   \
		}                                                                                                                                  \
		NEXT();                                                                                                                            \
	} while (0)

#define ARE(m_type, m_a, m_b) (likely((m_a).get_type() == Variant::m_type && (m_b).get_type() == Variant::m_type))
#define INTEGER(m_value) VariantOp::get<int64_t>(m_value)
#define REAL(m_value) VariantOp::get<double>(m_value)

// x and y stand for the operands. Integers are added and multiplied without sign, where running over is defined.
#define CALCULATE(m_a, m_b, m_result, m_operator, m_symbol)                                                                                \
	{                                                                                                                                      \
		const Variant &a = m_a, &b = m_b;                                                                                                  \
		Variant &result = m_result;                                                                                                        \
		if (ARE(INT, a, b)) {                                                                                                              \
			VariantOp::store(result, int64_t(uint64_t(INTEGER(a)) m_symbol uint64_t(INTEGER(b))));                                         \
			NEXT();                                                                                                                        \
		}                                                                                                                                  \
		if (ARE(REAL, a, b)) {                                                                                                             \
			VariantOp::store(result, REAL(a) m_symbol REAL(b));                                                                            \
			NEXT();                                                                                                                        \
		}                                                                                                                                  \
		NEXT_IF(_evaluate(*frame, Variant::m_operator, a, b, result));                                                                     \
	}
// Makes three handlers: for operands of any kind, for operands in the frame, and for a whole
// number stored in the instruction. With 1 as that number, 2 gives 3 and 2.5 gives 3.5. Other
// types go to the general evaluation, which can fail.
#define ARITHMETIC(m_name, m_operator, m_symbol)                                                                                           \
	m_name:                                                                                                                                \
	CALCULATE(ANY(ip->a), ANY(ip->b), ANY(ip->d), m_operator, m_symbol);                                                                   \
	m_name##_IN_FRAME : CALCULATE(SLOT(ip->a), SLOT(ip->b), SLOT(ip->d), m_operator, m_symbol);                                            \
	m_name##_INTEGER : {                                                                                                                   \
		const Variant &a = SLOT(ip->a);                                                                                                    \
		Variant &result = SLOT(ip->d);                                                                                                     \
		if (likely(a.get_type() == Variant::INT)) {                                                                                        \
			VariantOp::store(result, int64_t(uint64_t(INTEGER(a)) m_symbol uint64_t(ip->integer)));                                        \
			NEXT();                                                                                                                        \
		}                                                                                                                                  \
		if (likely(a.get_type() == Variant::REAL)) {                                                                                       \
			VariantOp::store(result, REAL(a) m_symbol double(ip->integer));                                                                \
			NEXT();                                                                                                                        \
		}                                                                                                                                  \
		NEXT_IF(_evaluate_integer(*frame, Variant::m_operator, *ip));                                                                      \
	}

// Only two integers are handled here; a mixed pair goes to the general evaluation.
#define BITWISE(m_name, m_operator, m_symbol)                                                                                              \
	m_name : {                                                                                                                             \
		const Variant &a = ANY(ip->a), &b = ANY(ip->b);                                                                                    \
		if (ARE(INT, a, b)) {                                                                                                              \
			VariantOp::store(ANY(ip->d), int64_t(INTEGER(a) m_symbol INTEGER(b)));                                                         \
			NEXT();                                                                                                                        \
		}                                                                                                                                  \
		NEXT_IF(_evaluate(*frame, Variant::m_operator, a, b, ANY(ip->d)));                                                                 \
	}

// Two integers or two reals are compared directly. A mixed pair takes the slower way, which can
// fail and then leaves no answer to jump by.
#define JUMP_BY_ORDER(m_a, m_b, m_operator, m_symbol)                                                                                      \
	{                                                                                                                                      \
		const Variant &a = m_a, &b = m_b;                                                                                                  \
		if (ARE(INT, a, b)) {                                                                                                              \
			JUMP_BY(INTEGER(a) m_symbol INTEGER(b));                                                                                       \
		}                                                                                                                                  \
		if (ARE(REAL, a, b)) {                                                                                                             \
			JUMP_BY(REAL(a) m_symbol REAL(b));                                                                                             \
		}                                                                                                                                  \
		bool is_true;                                                                                                                      \
		if (unlikely(!_compare(*frame, Variant::m_operator, a, b, is_true))) {                                                             \
			goto failed;                                                                                                                   \
		}                                                                                                                                  \
		JUMP_BY(is_true);                                                                                                                  \
	}
// Comparison and jump are one instruction, so no truth value has to be stored in between. The form
// with a stored number handles only an integer operand directly.
#define COMPARISON(m_name, m_operator, m_symbol)                                                                                           \
	m_name:                                                                                                                                \
	JUMP_BY_ORDER(ANY(ip->a), ANY(ip->b), m_operator, m_symbol);                                                                           \
	m_name##_IN_FRAME : JUMP_BY_ORDER(SLOT(ip->a), SLOT(ip->b), m_operator, m_symbol);                                                     \
	m_name##_INTEGER : {                                                                                                                   \
		const Variant &a = SLOT(ip->a);                                                                                                    \
		if (likely(a.get_type() == Variant::INT)) {                                                                                        \
			JUMP_BY(INTEGER(a) m_symbol ip->integer);                                                                                      \
		}                                                                                                                                  \
		bool is_true;                                                                                                                      \
		if (unlikely(!_compare_integer(*frame, Variant::m_operator, *ip, is_true))) {                                                      \
			goto failed;                                                                                                                   \
		}                                                                                                                                  \
		JUMP_BY(is_true);                                                                                                                  \
	}

// Comparing without sign catches negative indices along with those past the end: -1 becomes the
// largest number there is. These and missing dictionary keys are left to `_get_keyed`.
#define GET_ELEMENT(m_place)                                                                                                               \
	{                                                                                                                                      \
		const Variant &base = m_place(ip->a), &key = m_place(ip->b);                                                                       \
		if (likely(base.get_type() == Variant::ARRAY && key.get_type() == Variant::INT)) {                                                 \
			const Array &elements = VariantOp::get<Array>(base);                                                                           \
			const int64_t index = INTEGER(key);                                                                                            \
			if (likely(uint64_t(index) < uint64_t(elements.size()))) {                                                                     \
				give(m_place(ip->d), elements.begin()[index]);                                                                             \
				NEXT();                                                                                                                    \
			}                                                                                                                              \
		} else if (base.get_type() == Variant::DICTIONARY) {                                                                               \
			if (const Variant *found = VariantOp::find(VariantOp::get<Dictionary>(base), key)) {                                           \
				give(m_place(ip->d), *found);                                                                                              \
				NEXT();                                                                                                                    \
			}                                                                                                                              \
		}                                                                                                                                  \
		NEXT_IF(_get_keyed(*frame, base, key, m_place(ip->d)));                                                                            \
	}
// Here `d` is not a target but a number of instructions: if `_set_held_element` has done the whole
// job, that many following ones are skipped, and `NEXT` adds one more.
#define SET_ELEMENT(m_place)                                                                                                               \
	{                                                                                                                                      \
		Variant &base = m_place(ip->a);                                                                                                    \
		const Variant &key = m_place(ip->b), &value = ANY(ip->c);                                                                          \
		if (likely(base.get_type() == Variant::ARRAY && key.get_type() == Variant::INT)) {                                                 \
			Array &elements = VariantOp::get<Array>(base);                                                                                 \
			const int64_t index = INTEGER(key);                                                                                            \
			if (likely(uint64_t(index) < uint64_t(elements.size()))) {                                                                     \
				copy(elements[int(index)], value);                                                                                         \
				NEXT();                                                                                                                    \
			}                                                                                                                              \
		} else if (base.get_type() == Variant::DICTIONARY) {                                                                               \
			if (Variant *found = VariantOp::find(VariantOp::get<Dictionary>(base), key)) {                                                 \
				copy(*found, value);                                                                                                       \
				NEXT();                                                                                                                    \
			}                                                                                                                              \
		}                                                                                                                                  \
		if (ip->d && _set_held_element(*frame, *ip)) {                                                                                     \
			ip += ip->d;                                                                                                                   \
			NEXT();                                                                                                                        \
		}                                                                                                                                  \
		NEXT_IF(_set_keyed(*frame, base, key, value));                                                                                     \
	}

// Back to a caller in the same loop, when nothing but inline values is in the way. The step hands the result over.
#define RETURN_INLINE(m_is_inline, m_step)                                                                                                 \
	if (likely(!(frame->flags & ~uint32_t(ZBScriptFrame::IS_ENTRY | ZBScriptFrame::HAS_HELD)))) {                                          \
		ZBScriptFrame *caller = frame->caller;                                                                                             \
		const ZBScriptInstruction *call = frame->call;                                                                                     \
		Variant &target = caller->at(call->d);                                                                                             \
		if (likely(is_inline(target) && (m_is_inline))) {                                                                                  \
			m_step;                                                                                                                        \
			frame->destroy_slots();                                                                                                        \
			p_thread.top = caller;                                                                                                         \
			if (frame->flags) {                                                                                                            \
				_leave_instance(*frame);                                                                                                   \
				if (frame->flags & ZBScriptFrame::HAS_HELD) {                                                                              \
					_release_held(*frame);                                                                                                 \
				}                                                                                                                          \
			}                                                                                                                              \
			next = frame;                                                                                                                  \
			frame = caller;                                                                                                                \
			ip = call;                                                                                                                     \
			NEXT();                                                                                                                        \
		}                                                                                                                                  \
	}

void ZBScriptInterpreter::run(Thread &p_thread, const ZBScriptFunction *p_function, ZBScriptInstance *p_instance, const Variant **p_args,
		int p_argcount, Variant &r_ret, ZBScriptFunction::SuspendedCall *p_state) {
	// The request of `get_handlers` for the table of labels. Its order is that of the included
	// list, so the numbers used to look up a handler must follow the same list.
	if (unlikely(!p_function)) {
		static const void *const HANDLERS[] = {
#define OPERATION(m_name) &&m_name,
#include "modules/zbscript/compiler/zbscript_operations.inc"
		};
		r_ret = reinterpret_cast<int64_t>(HANDLERS);
		return;
	}

	String error;
	// Each `run` has an error text of its own; the outer one is put back at both exits, or helpers
	// would later write into a local that is gone.
	String *const outer_error = std::exchange(p_thread.error, &error);
	Variant result;
	ZBScriptFrame *frame = _begin(p_thread, *p_function, p_instance, p_args, p_argcount, p_state);
	// The call did not begin: nothing has to be left, and the result stays as it was passed in.
	if (unlikely(!frame)) {
		p_thread.error = outer_error;
		return;
	}
	const ZBScriptInstruction *ip = frame->call;
	// Where that of the next call begins.
	ZBScriptFrame *next = frame->get_next();
	// The call that begins: its function, and the flags that it needs.
	const ZBScriptCode *callee;
	// Set by the calling operations before they go to `enter`, which is shared by them.
	ZBScriptInstance *callee_instance;
	uint32_t callee_flags;
	DISPATCH();

FAULT:
	_raise_fault(*frame, frame->code->faults[ip->a]);
	goto failed;

MOVE:
	copy(ANY(ip->a), ANY(ip->b));
	NEXT();

LOAD_BOOL:
	// The operand is the value itself here, not a place.
	VariantOp::store(ANY(ip->a), bool(ip->b));
	NEXT();

LOAD_CLASS_CONSTANT : {
	// Bound to the frame's script, so an inherited function sees the constant as the instance's
	// own class has it.
	const ZBScriptBinding *binding = _find_binding(p_thread, *frame, *ip, frame->script);
	if (unlikely(!binding->constant)) {
		_fail_class_constant(*frame);
		goto failed;
	}
	copy(SLOT(ip->d), *binding->constant);
	NEXT();
}

FUNCTION:
	NEXT_IF(ip->function(*frame, *ip));

EVALUATE:
	NEXT_IF(_evaluate(*frame, Variant::Operator(ip->c), ANY(ip->a), ANY(ip->b), ANY(ip->d)));

	ARITHMETIC(ADD, OP_ADD, +)
	ARITHMETIC(SUBTRACT, OP_SUBTRACT, -)
	ARITHMETIC(MULTIPLY, OP_MULTIPLY, *)

DIVIDE : {
	const Variant &a = ANY(ip->a), &b = ANY(ip->b);
	// A zero divisor is left to the general way, which decides what becomes of it.
	if (ARE(REAL, a, b) && likely(REAL(b) != 0)) {
		VariantOp::store(ANY(ip->d), REAL(a) / REAL(b));
		NEXT();
	}
	// Asking for a positive divisor rules out 0 and also -1, with which the smallest integer would
	// overflow.
	if (ARE(INT, a, b) && likely(INTEGER(b) > 0)) {
		VariantOp::store(ANY(ip->d), INTEGER(a) / INTEGER(b));
		NEXT();
	}
	NEXT_IF(_evaluate(*frame, Variant::OP_DIVIDE, a, b, ANY(ip->d)));
}

MODULE : {
	const Variant &a = ANY(ip->a), &b = ANY(ip->b);
	if (ARE(INT, a, b) && likely(INTEGER(b) > 0)) {
		VariantOp::store(ANY(ip->d), INTEGER(a) % INTEGER(b));
		NEXT();
	}
	NEXT_IF(_evaluate(*frame, Variant::OP_MODULE, a, b, ANY(ip->d)));
}

MODULE_INTEGER : {
	const Variant &a = ANY(ip->a);
	if (likely(a.get_type() == Variant::INT)) {
		// The divisor is not tested, so neither 0 nor -1 may be put into this instruction. A
		// negative value looks huge without its sign and is divided in 64 bits: -7 by 3 leaves -1.
		const int64_t value = INTEGER(a), divisor = ip->integer;
		// Dividing small numbers takes a third of the time.
		const bool is_small = uint64_t(value) <= UINT32_MAX && uint64_t(divisor) <= UINT32_MAX;
		VariantOp::store(ANY(ip->d), is_small ? int64_t(uint32_t(value) % uint32_t(divisor)) : value % divisor);
		NEXT();
	}
	NEXT_IF(_evaluate_integer(*frame, Variant::OP_MODULE, *ip));
}

	BITWISE(BIT_AND, OP_BIT_AND, &)
	BITWISE(BIT_OR, OP_BIT_OR, |)
	BITWISE(BIT_XOR, OP_BIT_XOR, ^)

GET_KEYED:
	GET_ELEMENT(ANY);
GET_KEYED_IN_FRAME:
	GET_ELEMENT(SLOT);
SET_KEYED:
	SET_ELEMENT(ANY);
SET_KEYED_IN_FRAME:
	SET_ELEMENT(SLOT);

GET_NAMED : {
	const Variant &base = ANY(ip->a);
	if (likely(base.get_type() == Variant::OBJECT)) {
		Object *object = get_object(base);
		ScriptInstance *instance = object ? object->get_script_instance() : nullptr;
		if (likely(instance && ZBScriptInstance::is_own(*instance))) {
			const ZBScriptInstance *typed = static_cast<ZBScriptInstance *>(instance);
			const ZBScriptBinding *binding = _find_binding(p_thread, *frame, *ip, typed->script.ptr());
			// The binding gives the member's index in this script, negative if it cannot simply be
			// read. Everything else, including null and instances of other languages, goes to
			// `_get_named`.
			if (likely(binding->readable_member >= 0)) {
				give(ANY(ip->d), typed->members.ptr()[binding->readable_member]);
				NEXT();
			}
		}
	}
	NEXT_IF(_get_named(*frame, *ip));
}

SET_NAMED : {
	const Variant &base = ANY(ip->a);
	if (likely(base.get_type() == Variant::OBJECT)) {
		Object *object = get_object(base);
		ScriptInstance *instance = object ? object->get_script_instance() : nullptr;
		if (likely(instance && ZBScriptInstance::is_own(*instance))) {
			ZBScriptInstance *typed = static_cast<ZBScriptInstance *>(instance);
			const ZBScriptBinding *binding = _find_binding(p_thread, *frame, *ip, typed->script.ptr());
			// Separate from the readable index, as a member may be open to one and not to the
			// other. Otherwise `_set_named` decides.
			if (likely(binding->writable_member >= 0)) {
				copy(typed->members.ptrw()[binding->writable_member], ANY(ip->b));
				NEXT();
			}
		}
	}
	NEXT_IF(_set_named(*frame, *ip));
}

TYPED_ASSIGN : {
	const Variant &value = ANY(ip->a);
	// The wanted type is in `c`. A value that has it is copied; another is left to the helper to
	// convert or refuse.
	if (likely(value.get_type() == ip->c)) {
		copy(ANY(ip->d), value);
		NEXT();
	}
	NEXT_IF(_typed_assign(*frame, *ip));
}

CALL_SELF : {
	callee_instance = frame->instance;
	if (unlikely(!callee_instance)) {
		// `NEXT_IF` jumps away whether it succeeds or not, so the lines below can rely on an
		// instance.
		NEXT_IF(_call_former_owner(*frame, *ip));
	}
	const ZBScriptBinding *binding = _find_binding(p_thread, *frame, *ip, callee_instance->script.ptr());
	callee = binding->get_code();
	// No script function has this name, so the call is meant for a method of the engine's class.
	if (unlikely(!callee)) {
		NEXT_IF(_call_own_engine_method(*frame, *ip));
	}
	callee_flags = 0;
	const int *operands = frame->code->operands.ptr() + ip->b;
	ZBScriptFrame *end = callee->get_frame_end(next);
	// The shortest way in is for the plain number of arguments, no observer and enough room. Any
	// failing condition goes to `enter`, which tests them again and treats each one.
	if (unlikely(*operands != callee->plain_argument_count || frame->flags & ZBScriptFrame::IS_OBSERVED ||
				reinterpret_cast<char *>(end) > p_thread.frames_end)) {
		goto enter;
	}
	next->begin(frame, ip, *callee, callee_instance);
	// The frame becomes the top one only after `begin` has linked it, so a walk along the callers
	// meets no half-made frame.
	p_thread.top = next;
	pass_arguments(*frame, *next, operands);
	frame = next;
	next = end;
	ip = callee->instructions.ptr();
	DISPATCH();
}

	// The commonest methods of containers. What else has one of that name takes the usual way.

APPEND : {
	const Variant &base = ANY(ip->a);
	if (likely(base.get_type() == Variant::ARRAY)) {
		// The operand at `b` is the number of arguments, so the first argument comes right behind
		// it. The array is changed in place, and the call's own result is nil.
		const_cast<Array &>(VariantOp::get<Array>(base)).push_back(ANY(frame->code->operands[ip->b + 1]));
		ANY(ip->d).clear();
		NEXT();
	}
	goto CALL_METHOD;
}

HAS : {
	const Variant &base = ANY(ip->a);
	if (likely(base.get_type() == Variant::DICTIONARY)) {
		const bool has = VariantOp::find(VariantOp::get<Dictionary>(base), ANY(frame->code->operands[ip->b + 1])) != nullptr;
		VariantOp::store(ANY(ip->d), has);
		NEXT();
	}
	goto CALL_METHOD;
}

SIZE : {
	const Variant &base = ANY(ip->a);
	if (likely(base.get_type() == Variant::ARRAY)) {
		VariantOp::store(ANY(ip->d), int64_t(VariantOp::get<Array>(base).size()));
		NEXT();
	}
	goto CALL_METHOD;
}

NEW : {
	const ZBScriptBinding *binding = _find_binding(p_thread, *frame, *ip, frame->script);
	// Behind the instruction that loads the class.
	const ZBScriptInstruction *call = ip + 2;
	callee_instance = binding->constant_class ? _begin_new(*frame, *call, binding->constant_class) : nullptr;
	// Without the shortcut the following instructions do the same the long way: they load the
	// class and then call its method.
	if (unlikely(!callee_instance)) {
		NEXT();
	}
	// From here on this is the later call: its operands are passed, its target gets the object,
	// and the loop goes on behind it.
	ip = call;
	callee = binding->constant_class->get_constructor();
	callee_flags = ZBScriptFrame::IS_NEW | ZBScriptFrame::IS_ENTRY;
	goto enter;
}

CALL_METHOD : {
	Variant &base = ANY(ip->a);
	if (likely(base.get_type() == Variant::OBJECT)) {
		// Nobody but this call can change a value in its frame; anything else may let go of the object while its method runs.
		callee_flags = (ip->a & ZBScriptCode::BASE_MASK) != ZBScriptCode::BASE_FRAME ? uint32_t(ZBScriptFrame::HAS_HELD) : 0;
		Object *object = get_object(base);
		ScriptInstance *instance = object ? object->get_script_instance() : nullptr;
		if (likely(instance && ZBScriptInstance::is_own(*instance))) {
			// The usual case: an instance of this language. If its script has the function, the
			// call stays in this loop and counts as an entry into that instance.
			callee_instance = static_cast<ZBScriptInstance *>(instance);
			const ZBScriptBinding *binding = _find_binding(p_thread, *frame, *ip, callee_instance->script.ptr());
			if (likely(binding->function)) {
				callee = &ZBScriptCode::get(*binding->function, true);
				callee_flags |= ZBScriptFrame::IS_ENTRY;
				goto enter;
			}
			// Objects that are scripts themselves are kept out and go to the call by name at the
			// end.
			if (!Object::cast_to<Script>(object)) {
				const MethodBind *method = ClassDB::get_method(object->get_class_name(), frame->get_name(ip->c));
				NEXT_IF(_call_engine_method(*frame, *ip, object, base, method));
			}
		} else if (const MethodBind *method = object && !instance ? _find_engine_method(*frame, *ip, object) : nullptr) {
			NEXT_IF(_call_engine_method(*frame, *ip, object, base, method));
		} else if (QNRScript *script = instance ? nullptr : Object::cast_to<QNRScript>(object)) {
			const ZBScriptBinding *binding = _find_binding(p_thread, *frame, *ip, script);
			// Called on the class itself, a static function runs in its form without an instance.
			if (binding->function && binding->function->is_static()) {
				callee = &ZBScriptCode::get(*binding->function, false);
				callee_instance = nullptr;
				goto enter;
			}
			// A function of that name in the script comes first; otherwise it makes an object. The
			// constructor then runs as a call in this loop, unless `_begin_new` gives no instance.
			const bool is_new = !binding->function && frame->get_name(ip->c) == ZBScriptLanguage::singleton->strings._new;
			callee_instance = is_new ? _begin_new(*frame, *ip, script) : nullptr;
			if (likely(callee_instance)) {
				callee = script->get_constructor();
				callee_flags = ZBScriptFrame::IS_NEW | ZBScriptFrame::IS_ENTRY;
				goto enter;
			}
			NEXT_IF(_call_class(*frame, *ip, *binding, script));
		}
	} else {
		NEXT_IF(_call_builtin_method(*frame, *ip, base));
	}
	NEXT_IF(_call_by_name(*frame, *ip, base));
}

CALL_SUPER : {
	// Starts from the script the function was written in, not from the instance's. If C extends B
	// and B extends A, a function of B running for a C must reach A; starting from C would find
	// B's function again and never end.
	QNRScript *base = frame->code->function->_script->base_ptr;
	if (likely(base)) {
		const ZBScriptBinding *binding = _find_binding(p_thread, *frame, *ip, base);
		if (likely(binding->function)) {
			callee = &ZBScriptCode::get(*binding->function, frame->instance != nullptr);
			callee_instance = frame->instance;
			callee_flags = 0;
			goto enter;
		}
	}
	NEXT_IF(_call_super(*frame, *ip));
}

enter : {
	ZBScriptFrame *end = callee->get_frame_end(next);
	if (unlikely(reinterpret_cast<char *>(end) > p_thread.frames_end)) {
		_report_stack_overflow(p_thread, *callee->function, callee_instance);
		_end_recursion(p_thread, *callee->function);
		// Either the recursion is marked, and this frame is the first to go, or the call is
		// skipped with nil for a result and the script goes on.
		if (p_thread.recursion) {
			goto finished;
		}
		ANY(ip->d).clear();
		NEXT();
	}
	const int *operands = frame->code->operands.ptr() + ip->b;
	// Whoever follows a call follows all that it calls.
	if (likely(*operands == callee->plain_argument_count && callee_instance && !(frame->flags & ZBScriptFrame::IS_OBSERVED))) {
		next->begin(frame, ip, *callee, callee_instance);
		p_thread.top = next;
		if (callee_flags) {
			_enter_object(*next, *frame, callee_flags);
		}
		pass_arguments(*frame, *next, operands);
	} else if (unlikely(!_enter_unusual(p_thread, *frame, *ip, *callee, callee_instance, callee_flags))) {
		// The refused frame is already gone and `frame` still means the caller, so the report
		// names the line of the call.
		_fail_script_call(*frame, *ip);
		goto failed;
	}
	frame = next;
	// What the callee calls in turn begins where its own frame ends.
	next = end;
	ip = callee->instructions.ptr();
	DISPATCH();
}

CALL_BUILTIN:
	NEXT_IF(_call_builtin(*frame, *ip));

DROP:
	// Lets go of a temporary at once rather than at the end of the function.
	ANY(ip->a).clear();
	NEXT();

YIELD:
	// Yielding ends the frame like a return, with the state as its result. The slots have moved
	// out or are destroyed by `_leave`.
	_suspend(*frame, *ip, false, result);
	goto finished;

YIELD_SIGNAL:
	if (unlikely(!_suspend(*frame, *ip, true, result))) {
		goto failed;
	}
	goto finished;

RETURN : {
	const Variant &value = ANY(ip->a);
	// The quick way back needs a frame without flags beyond an entry and a held object; first,
	// new, observed or unwinding frames go through `finished`. The value is copied before the
	// slots are destroyed, since it may lie in one.
	RETURN_INLINE(is_inline(value), VariantOp::copy_inline(target, value));
	result = value;
	goto finished;
}

RETURN_TEMPORARY : {
	Variant &value = SLOT(ip->a);
	RETURN_INLINE(is_inline(value), VariantOp::copy_inline(target, value));
	// A temporary belongs to this frame and dies with it, so it is moved. `RETURN` has to copy,
	// because its operand may be a member or a constant that lives on.
	result = std::move(value);
	goto finished;
}

END:
	RETURN_INLINE(true, VariantOp::make_nil(target));
	goto finished;

JUMP:
	GO_TO(ip->c);

JUMP_TO_DEFAULT_ARGUMENT:
	// Entry 0 is for calls that leave out nothing. Each further one begins one default earlier, so
	// two omitted arguments start at entry 2.
	ip = frame->code->instructions.ptr() + frame->code->default_arguments[frame->omitted_arguments];
	DISPATCH();

TEST : {
	const Variant &condition = ANY(ip->a);
	// Values other than bools are judged by the conversion of `Variant`.
	JUMP_BY(likely(condition.get_type() == Variant::BOOL) ? VariantOp::get<bool>(condition) : bool(condition));
}

	COMPARISON(JUMP_IF_EQUAL, OP_EQUAL, ==)
	COMPARISON(JUMP_IF_NOT_EQUAL, OP_NOT_EQUAL, !=)
	COMPARISON(JUMP_IF_LESS, OP_LESS, <)
	COMPARISON(JUMP_IF_LESS_EQUAL, OP_LESS_EQUAL, <=)
	COMPARISON(JUMP_IF_GREATER, OP_GREATER, >)
	COMPARISON(JUMP_IF_GREATER_EQUAL, OP_GREATER_EQUAL, >=)

ITERATE_BEGIN : {
	bool has_element;
	if (unlikely(!_iterate(*frame, *ip, true, has_element))) {
		goto failed;
	}
	JUMP_BY(has_element);
}

ITERATE : {
	Variant &counter = SLOT(ip->a);
	const Variant &container = SLOT(ip->b);
	if (likely(counter.get_type() == Variant::INT)) {
		// This `next` is the following position and hides the frame pointer of that name within
		// the block.
		const int64_t next = INTEGER(counter) + 1;
		if (container.get_type() == Variant::ARRAY) {
			const Array &elements = VariantOp::get<Array>(container);
			// The size is read anew on each turn, so elements appended by the loop's body are
			// visited too.
			if (next >= elements.size()) {
				GO_TO(ip->d);
			}
			VariantOp::store(counter, next);
			give(SLOT(ip->item), elements.begin()[next]);
			GO_TO(ip->c);
		}
		if (container.get_type() == Variant::INT) {
			// An integer stands for counting up to it: with 3, the item is 2 on the last turn, as
			// 3 is no longer below it.
			if (next >= INTEGER(container)) {
				GO_TO(ip->d);
			}
			VariantOp::store(counter, next);
			VariantOp::store(SLOT(ip->item), next);
			GO_TO(ip->c);
		}
	}
	bool has_element;
	if (unlikely(!_iterate(*frame, *ip, false, has_element))) {
		goto failed;
	}
	JUMP_BY(has_element);
}

ITERATE_RANGE_BEGIN : {
	bool has_element;
	if (unlikely(!_begin_range(*frame, *ip, has_element))) {
		goto failed;
	}
	JUMP_BY(has_element);
}

ITERATE_RANGE : {
	// These three are nobody else's.
	Variant *item = &SLOT(ip->a);
	// Behind the item lie the running value, the turns left and the step. Counting turns needs no
	// comparison with an end and no case for negative steps. After a first 0, with step 3 and 3
	// turns, the item becomes 3, 6 and 9.
	int64_t &turns = INTEGER(item[2]);
	if (turns == 0) {
		GO_TO(ip->d);
	}
	--turns;
	// The sum is kept apart from the item, so a body that assigns to its loop variable does not
	// change the course of the loop.
	const int64_t next = INTEGER(item[1]) += INTEGER(item[3]);
	VariantOp::store(*item, next);
	GO_TO(ip->c);
}

failed:
	// The overflow has been reported once; the frames unwound because of it stay silent.
	if (likely(!p_thread.recursion)) {
		_report_error(*frame->code->function, frame->instance, frame->code->get_line(ip), error);
	}
	// The text belongs to the whole `run`, and the caller goes on in it: an error ends the
	// function it happened in, not those that called it.
	error = String();

finished:
	const bool is_first = frame->flags & ZBScriptFrame::IS_FIRST;
	// What goes with the call may run scripts in its place.
	ZBScriptFrame *const caller = frame->caller;
	// Read from the frame beforehand, since its memory may hold another frame once `_leave`
	// returns.
	ip = frame->call;
	_leave(p_thread, *frame, result);
	if (!is_first) {
		next = frame;
		frame = caller;
		// Still set after leaving means that the marked frame lies further out, so the caller ends
		// as well. `_leave` clears it at the marked frame, and the loop then goes on behind that
		// call.
		if (unlikely(p_thread.recursion)) {
			goto finished;
		}
		NEXT();
	}
	// Reached with the first frame of this `run` gone. If a recursion is still being ended, the
	// native caller's own check in `NEXT_IF` carries the unwinding on.
	p_thread.error = outer_error;
	r_ret = std::move(result);
}
