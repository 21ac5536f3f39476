// The form in which a function runs: its code words decoded once, so that running them tests nothing that is known before.
//
// Every operand is the distance of a value from one of a few base addresses of the running call, with the base's number in its low
// bits, which are free because values are 24 bytes long. Constants of classes are copied to slots of their own in front of the
// instruction that uses them. Words that make no sense become a fault, which is reported when the call gets there.
//
// Decoding also joins what the compiler writes as several steps: a result goes straight to where the next instruction would have
// copied it, a comparison jumps by itself, a jump that leads to another goes to the end of the chain, and a loop ends with a copy
// of the test that it begins with. It relies on temporaries: one that was copied or tested is not read again.
#pragma once

#include "core/containers/local_vector.h"
#include "modules/zbscript/runtime/zbscript_function.h"

struct ZBScriptBinding;
struct ZBScriptFrame;

struct ZBScriptInstruction {
	// For what is worth no code of its own. False ends the call with the frame's error.
	using Function = bool (*)(ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction);

	// Where the interpreter runs it; its `Operation` while decoding.
	union {
		const void *handler;
		int64_t operation;
	};
	// Operands, counts and places in tables; what they are stands at each operation.
	int a = 0;
	int b = 0;
	// In jumps where to go on: when the condition holds, and when it does not. Distances in bytes.
	int c = 0;
	int d = 0;
	union {
		int64_t integer;
		int item;
		Function function;
		// An inline cache: what the name stood for the last time. Threads may change it at once.
		mutable const ZBScriptBinding *binding;
	};

	ZBScriptInstruction() : operation(0), integer(0) {}
};
static_assert(sizeof(ZBScriptInstruction) == 32);

class ZBScriptCode {
public:
	enum Operation : int {
#define OPERATION(m_name) m_name,
#include "modules/zbscript/compiler/zbscript_operations.inc"
		OPERATION_MAX,
	};

	enum Base : int {
		BASE_FRAME,
		BASE_MEMBERS,
		// These two are the same in each call of a function.
		BASE_CONSTANTS,
		BASE_GLOBALS,
		// The owner and the script.
		BASE_SPECIAL,
		BASE_MAX,
		BASE_MASK = 7,
	};
	enum {
		SPECIAL_SELF,
		SPECIAL_CLASS,
		SPECIAL_MAX,
	};

	struct Fault {
		// Reported as the engine's own fault first, when it is one.
		String report;
		String text;
	};

	LocalVector<ZBScriptInstruction> instructions;
	// Lists of operands, each after its length. Those that arrays and dictionaries take over are inverted.
	LocalVector<int> operands;
	LocalVector<int> lines;
	// The instruction that each word became; empty without a debugger.
	LocalVector<int> places;
	LocalVector<int> default_arguments;
	LocalVector<Fault> faults;
	const ZBScriptFunction *function;
	const StringName *names = nullptr;
	// Of constants and of globals.
	uintptr_t fixed_bases[2] = {};
	int slot_count = 0;
	// What a call takes of the interpreter's stack, and how much of that are the slots.
	uint32_t frame_bytes = 0;
	uint32_t slot_bytes = 0;
	// How many arguments a call takes that needs no more than copies of them; -1 when there is more to do.
	int plain_argument_count = -1;
	bool uses_specials = false;

	static constexpr int get_operand(int p_base, int p_index) { return p_index * int(sizeof(Variant)) + p_base; }

	ZBScriptCode(const ZBScriptFunction &p_function, bool p_has_instance);
	// Behind a frame of this code that begins there.
	ZBScriptFrame *get_frame_end(ZBScriptFrame *p_frame) const {
		return reinterpret_cast<ZBScriptFrame *>(reinterpret_cast<char *>(p_frame) + frame_bytes);
	}
	int get_line(const ZBScriptInstruction *p_instruction) const { return lines[uint32_t(p_instruction - instructions.ptr())]; }

	static const ZBScriptCode &get(const ZBScriptFunction &p_function, bool p_has_instance) {
		const ZBScriptCode *code = p_function._decoded[p_has_instance].load(std::memory_order_acquire);
		return likely(code) ? *code : _decode(p_function, p_has_instance);
	}

private:
	friend class ZBScriptDecoder;

	static NEVER_INLINE const ZBScriptCode &_decode(const ZBScriptFunction &p_function, bool p_has_instance);
};
