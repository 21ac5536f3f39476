/*
 * Translates the words of a compiled function into the instructions that the interpreter runs,
 * separately for calls with and without an instance. A first pass finds every place that something
 * jumps to; a second decodes word by word and lets a result go straight into the assignment or
 * test behind it. Linking then shortens chains of jumps and turns targets into distances. Broken
 * words become an instruction that reports the fault when it is reached. The finished code is kept
 * in its function and shared between threads, and the first one to be stored wins.
 */
#include "modules/zbscript/compiler/zbscript_code.h"

#include "core/object/core_string_names.h"
#include "core/script/script_debugger.h"
#include "modules/zbscript/runtime/zbscript_interpreter.h"
#include "modules/zbscript/zbscript_binding.h"
#include "modules/zbscript/zbscript_language.h"

namespace {

using Function = ZBScriptFunction;

// How the words of an instruction lie: `length` of them, the opcode included, and `per_item` more for each that the word at `count`
// counts. The interpreter's checks name `space`, which is not always the length.
struct Layout {
	// 0 marks an opcode that can't be decoded; `get_length` makes a fault of it.
	int8_t length = 0;
	int8_t space = 0;
	// Which word has the jump target, and below, which has the count. Word 0 is the opcode itself,
	// so 0 is free to mean that there is none.
	int8_t target = 0;
	int8_t count = 0;
	int8_t per_item = 0;
};

// Indexed by opcode, so the rows must follow the order of the enum. A call with two arguments
// takes 5 + 2 * 1 = 7 words: opcode, count, base, name, the two arguments and the result.
constexpr Layout LAYOUTS[] = {
	{ 5, 5 },			   // OPCODE_EVALUATE
	{ 4, 4 },			   // OPCODE_IS_INSTANCE
	{ 4, 4 },			   // OPCODE_IS_BUILTIN_TYPE
	{ 4, 3 },			   // OPCODE_SET_KEYED
	{ 4, 3 },			   // OPCODE_GET_KEYED
	{ 4, 3 },			   // OPCODE_SET_NAMED
	{ 4, 4 },			   // OPCODE_GET_NAMED
	{ 3, 3 },			   // OPCODE_SET_OWNER_PROPERTY
	{ 3, 3 },			   // OPCODE_GET_OWNER_PROPERTY
	{ 3, 3 },			   // OPCODE_ASSIGN
	{ 2, 2 },			   // OPCODE_ASSIGN_TRUE
	{ 2, 2 },			   // OPCODE_ASSIGN_FALSE
	{ 4, 4 },			   // OPCODE_TYPED_ASSIGN_BUILTIN
	{ 4, 4 },			   // OPCODE_TYPED_ASSIGN_NATIVE
	{ 4, 4 },			   // OPCODE_TYPED_ASSIGN_SCRIPT
	{ 4, 4 },			   // OPCODE_CAST_BUILTIN
	{ 4, 4 },			   // OPCODE_CAST_NATIVE
	{ 4, 4 },			   // OPCODE_CAST_SCRIPT
	{ 4, 2, 0, 2, 1 },	   // OPCODE_CONSTRUCT
	{ 3, 1, 0, 1, 1 },	   // OPCODE_CONSTRUCT_ARRAY
	{ 3, 1, 0, 1, 2 },	   // OPCODE_CONSTRUCT_DICTIONARY
	{ 5, 4, 0, 1, 1 },	   // OPCODE_CALL
	{ 5, 4, 0, 1, 1 },	   // OPCODE_CALL_RETURN
	{ 4, 4, 0, 2, 1 },	   // OPCODE_CALL_BUILTIN
	{}, { 4, 2, 0, 2, 1 }, // OPCODE_CALL_SUPER
	{ 1, 2 },			   // OPCODE_YIELD
	{ 3, 4 },			   // OPCODE_YIELD_SIGNAL
	{ 2, 2 },			   // OPCODE_YIELD_RESUME
	{ 2, 2, 1 },		   // OPCODE_JUMP
	{ 3, 3, 2 },		   // OPCODE_JUMP_IF
	{ 3, 3, 2 },		   // OPCODE_JUMP_IF_NOT
	{ 1, 1 },			   // OPCODE_JUMP_TO_DEFAULT_ARGUMENT
	{ 2, 2 },			   // OPCODE_RETURN
	{ 5, 5, 3 },		   // OPCODE_ITERATE_BEGIN
	{ 5, 4, 3 },		   // OPCODE_ITERATE
	{ 3, 3 },			   // OPCODE_ASSERT
	{ 1, 1 },			   // OPCODE_BREAKPOINT
	{ 2, 2 },			   // OPCODE_LINE
	{ 1, 1 },			   // OPCODE_END
	{ 3, 3, 2 },		   // OPCODE_ITERATE_RANGE_BEGIN
	{ 3, 3, 2 },		   // OPCODE_ITERATE_RANGE
};
// Catches a missing or extra row, but not two rows that have changed places.
static_assert(std::size(LAYOUTS) == Function::OPCODE_MAX);

struct OperatorForms {
	// The general form, or -1 when only EVALUATE can do it.
	int operation = -1;
	// Whether quick forms follow the general one in the enum: one place on for two operands in the
	// frame, two places on for an integer constant. The forms that jump lie in the same way behind
	// `jump`, so none may be moved apart.
	bool has_forms = false;
	// The first of the forms that jump.
	int jump = -1;
};

constexpr OperatorForms get_forms(int p_operator) {
	switch (p_operator) {
		case Variant::OP_ADD: return { ZBScriptCode::ADD, true };
		case Variant::OP_SUBTRACT: return { ZBScriptCode::SUBTRACT, true };
		case Variant::OP_MULTIPLY: return { ZBScriptCode::MULTIPLY, true };
		case Variant::OP_DIVIDE: return { ZBScriptCode::DIVIDE };
		case Variant::OP_MODULE: return { ZBScriptCode::MODULE };
		case Variant::OP_BIT_AND: return { ZBScriptCode::BIT_AND };
		case Variant::OP_BIT_OR: return { ZBScriptCode::BIT_OR };
		case Variant::OP_BIT_XOR: return { ZBScriptCode::BIT_XOR };
		case Variant::OP_EQUAL: return { -1, false, ZBScriptCode::JUMP_IF_EQUAL };
		case Variant::OP_NOT_EQUAL: return { -1, false, ZBScriptCode::JUMP_IF_NOT_EQUAL };
		case Variant::OP_LESS: return { -1, false, ZBScriptCode::JUMP_IF_LESS };
		case Variant::OP_LESS_EQUAL: return { -1, false, ZBScriptCode::JUMP_IF_LESS_EQUAL };
		case Variant::OP_GREATER: return { -1, false, ZBScriptCode::JUMP_IF_GREATER };
		case Variant::OP_GREATER_EQUAL: return { -1, false, ZBScriptCode::JUMP_IF_GREATER_EQUAL };
		default: return {};
	}
}

// Instructions that look something up by name all start with this one empty binding, as nothing
// has been found for them yet.
const ZBScriptBinding NO_BINDING;

} // namespace

// Serves for a single call of `decode`. It writes into the code object directly and grows
// `slot_count` when it needs places that the function's own stack doesn't have.
class ZBScriptDecoder {
	const ZBScriptFunction &function;
	ZBScriptCode &code;
	const bool has_instance;
	const int *words;
	const int size;
	// Settled when decoding: without a debugger, lines and breakpoints leave no instruction
	// behind.
	const bool is_debugged = ScriptDebugger::get_singleton() != nullptr;

	int ip = 0;
	int line;
	// Words that something jumps to, and the instruction that each decoded word became.
	LocalVector<bool> is_target;
	LocalVector<int> places;
	// The instruction before this one, when it gives a temporary value that this one may take; else -1.
	int giver = -1;
	// What a temporary holds: nothing but a plain value; something that was read, and lies elsewhere too; what a call or constructor has
	// given, which may be kept alive by nothing else.
	enum Origin : uint8_t {
		PLAIN,
		READ,
		GIVEN,
	};
	LocalVector<Origin> origins;
	// Whether the giver's result makes an object go that its place has held.
	bool is_giver_releasing = false;
	// The slot that holds nothing, once something needs it.
	int nil = -1;
	// Set while the current instruction is broken. Decoding carries on to the end of it, and
	// `_emit_fault` then replaces what came out.
	bool has_fault = false;

	// The reference lasts only until the next call, which may move the array. `operand` can call
	// this as well, so fetch all operands first and emit after that. `lines` grows in step, one
	// entry for each instruction.
	ZBScriptInstruction &emit(int p_operation) {
		code.instructions.push_back(ZBScriptInstruction());
		code.lines.push_back(line);
		ZBScriptInstruction &instruction = code.instructions[code.instructions.size() - 1];
		instruction.operation = p_operation;
		return instruction;
	}

	// Keeps the first fault of an instruction and ignores those that follow from it. The 0 that it
	// returns serves as an operand until the instruction is thrown away.
	int fault(const String &p_report, const String &p_text = String()) {
		if (!has_fault) {
			has_fault = true;
			code.faults.push_back({ p_report, p_text });
		}
		return 0;
	}
	int _fault_index(int p_index, int p_size, const char *p_size_name) {
		return fault("Index address = " + itos(p_index) + " is out of bounds (" + p_size_name + " = " + itos(p_size) + ").");
	}
	bool _check_name(int p_index, const char *p_variable) {
		if (p_index >= 0 && p_index < function._global_names_count) {
			return true;
		}
		fault("Condition ' " + String(p_variable) + " < 0 || " + p_variable + " >= _global_names_count ' is true. Breaking..:");
		return false;
	}
	bool check_type(int p_type, const char *p_variable) {
		if (p_type >= 0 && p_type < Variant::VARIANT_MAX) {
			return true;
		}
		fault("Condition ' " + String(p_variable) + " < 0 || " + p_variable + " >= Variant::VARIANT_MAX ' is true. Breaking..:");
		return false;
	}

	// True for the compiler's temporaries only. Named variables have an address kind of their own
	// although both lie in the frame, so `_is_in_frame` says less than this.
	static bool _is_temporary(int p_word) { return p_word >> Function::ADDRESS_BITS == Function::ADDRESS_STACK; }
	static bool _is_in_frame(int p_operand) { return (p_operand & ZBScriptCode::BASE_MASK) == ZBScriptCode::BASE_FRAME; }

	int special(int p_index) {
		// Makes room for the special values in the frame, and keeps the code from counting as
		// plain in the constructor of ZBScriptCode.
		code.uses_specials = true;
		return ZBScriptCode::get_operand(ZBScriptCode::BASE_SPECIAL, p_index);
	}

	int operand(int p_word) {
		// The upper bits say where the value lies, the lower ones which it is. The mask leaves no
		// negative index, so checking the upper bound is enough.
		const int index = p_word & Function::ADDRESS_MASK;
		switch (p_word >> Function::ADDRESS_BITS) {
			case Function::ADDRESS_SELF:
				// The same words are decoded again for calls without an instance, where self and
				// members become faults and not operands.
				return has_instance ? special(ZBScriptCode::SPECIAL_SELF) : fault("", "Cannot access self without instance.");
			case Function::ADDRESS_CLASS: return special(ZBScriptCode::SPECIAL_CLASS);
			case Function::ADDRESS_MEMBER: {
				if (!has_instance) {
					return fault("", "Cannot access member without instance.");
				}
				const int count = function._script->get_member_indices().size();
				return index < count ? ZBScriptCode::get_operand(ZBScriptCode::BASE_MEMBERS, index)
									 : _fault_index(index, count, "member_indices.size()");
			}
			case Function::ADDRESS_CLASS_CONSTANT: {
				if (index >= function._global_names_count) {
					return _fault_index(index, function._global_names_count, "_global_names_count");
				}
				// A class constant has to be looked up when running, so it is loaded into a new
				// slot in front of the instruction that uses it. This is why operands must be
				// fetched before that instruction is emitted.
				ZBScriptInstruction &load = emit(ZBScriptCode::LOAD_CLASS_CONSTANT);
				load.c = index;
				load.binding = &NO_BINDING;
				return load.d = ZBScriptCode::get_operand(ZBScriptCode::BASE_FRAME, code.slot_count++);
			}
			case Function::ADDRESS_LOCAL_CONSTANT:
				return index < function._constant_count ? ZBScriptCode::get_operand(ZBScriptCode::BASE_CONSTANTS, index)
														: _fault_index(index, function._constant_count, "_constant_count");
			case Function::ADDRESS_STACK:
			case Function::ADDRESS_STACK_VARIABLE:
				return index < function._stack_size ? ZBScriptCode::get_operand(ZBScriptCode::BASE_FRAME, index)
													: _fault_index(index, function._stack_size, "_stack_size");
			case Function::ADDRESS_GLOBAL: {
				const int count = ZBScriptLanguage::get_singleton()->get_global_array_size();
				return index < count ? ZBScriptCode::get_operand(ZBScriptCode::BASE_GLOBALS, index)
									 : _fault_index(index, count, "ZBScriptLanguage::get_singleton()->get_global_array_size()");
			}
			// One slot serves for every nil of the function, and is added at its first use.
			case Function::ADDRESS_NIL:
				if (nil < 0) {
					nil = ZBScriptCode::get_operand(ZBScriptCode::BASE_FRAME, code.slot_count++);
				}
				return nil;
			default: return fault("Method failed. Returning: 0: Bad code! (unknown addressing mode).");
		}
	}

	// The place of a new list of operands.
	int _operand_list(int p_first_word, int p_count) {
		LocalVector<int> list;
		for (int i = 0; i < p_count; ++i) {
			list.push_back(operand(words[p_first_word + i]));
		}
		const int place = int(code.operands.size());
		// The length comes first and the operands behind it, so a list of two takes three entries
		// and `place` points at the 2.
		code.operands.push_back(p_count);
		for (const int operand : list) {
			code.operands.push_back(operand);
		}
		return place;
	}

	// The same for arrays and dictionaries, which take over what lies in temporaries.
	int _element_list(int p_first_word, int p_count) {
		const int place = _operand_list(p_first_word, p_count);
		for (int i = 0; i < p_count; ++i) {
			if (_is_temporary(words[p_first_word + i])) {
				int &element = code.operands[place + 1 + i];
				// The complement marks what may be moved out of its slot. It can be undone by a
				// second one and, unlike a minus sign, marks operand 0 as well.
				element = ~element;
			}
		}
		return place;
	}

	// Sets what this place holds, and tells what it did before.
	Origin _change_origin(int p_operand, Origin p_origin) {
		// Operands are byte offsets, so the division gives the number of the slot.
		const uint32_t slot = uint32_t(p_operand) / sizeof(Variant);
		// Slots that decoding has added lie behind `origins` and count as plain, as does
		// everything outside the frame.
		return _is_in_frame(p_operand) && slot < origins.size() ? std::exchange(origins[slot], p_origin) : PLAIN;
	}

	// Behind an instruction that stores this word's value in a container or an object.
	void _end_store(int p_word, int p_value) {
		if (!_is_temporary(p_word)) {
			return;
		}
		const int last = int(code.instructions.size()) - 1;
		// Looks for the store just before this one. `a[i][j] = v` comes as t = a[i], t[j] = v,
		// a[i] = t; the last step is the current one. Loads and drops may lie between the two and
		// are passed over.
		int set = last - 1;
		while (set > 0 &&
				(code.instructions[set].operation == ZBScriptCode::LOAD_CLASS_CONSTANT ||
						code.instructions[set].operation == ZBScriptCode::DROP)) {
			--set;
		}
		// The earlier store must have gone into the very value that is written back now. If
		// something can jump to this instruction, the two don't always run together and stay
		// unconnected.
		if (set >= 0 && !is_target[ip] && code.instructions[set].a == p_value &&
				(code.instructions[set].operation == ZBScriptCode::SET_KEYED ||
						code.instructions[set].operation == ZBScriptCode::SET_KEYED_IN_FRAME)) {
			// The distance from the inner store to the one that writes back, 1 when nothing lies
			// between them.
			code.instructions[set].d = last - set;
		}
		// The container or object has the value now. Left in the temporary, a call's result would
		// be kept alive until the slot is used again.
		if (_change_origin(p_value, PLAIN) == GIVEN) {
			emit(ZBScriptCode::DROP).a = p_value;
		}
	}

	// An integer constant that an instruction can hold itself.
	const int64_t *_get_integer(int p_word) const {
		// Points into the function's own constants; callers copy the number at once. A bad index
		// gives null here and is reported by `operand`.
		const int index = p_word & Function::ADDRESS_MASK;
		if (p_word >> Function::ADDRESS_BITS != Function::ADDRESS_LOCAL_CONSTANT || index >= function._constant_count) {
			return nullptr;
		}
		const Variant &constant = function._constants_ptr[index];
		return constant.get_type() == Variant::INT ? &VariantOp::get<int64_t>(constant) : nullptr;
	}

	ZBScriptInstruction &_emit_function(ZBScriptInstruction::Function p_function, int p_a = 0, int p_b = 0, int p_c = 0, int p_d = 0) {
		ZBScriptInstruction &instruction = emit(ZBScriptCode::FUNCTION);
		instruction.a = p_a;
		instruction.b = p_b;
		instruction.c = p_c;
		instruction.d = p_d;
		instruction.function = p_function;
		return instruction;
	}

	void evaluate() {
		const int op = words[ip + 1];
		if (op < 0 || op >= Variant::OP_MAX) {
			fault("Condition ' op >= Variant::OP_MAX ' is true. Breaking..:");
			return;
		}
		// Comparisons have no form of their own here and become EVALUATE. `_jump_if` turns them
		// into a jump when a test follows.
		const OperatorForms forms = get_forms(op);
		const int64_t *integer = _get_integer(words[ip + 3]);
		const int a = operand(words[ip + 2]), b = operand(words[ip + 3]), result = operand(words[ip + 4]);
		ZBScriptInstruction &instruction = emit(forms.operation < 0 ? int(ZBScriptCode::EVALUATE) : forms.operation);
		instruction.a = a;
		instruction.b = b;
		// Kept even in the special forms, since `assign` and `_jump_if` find the other forms by
		// it.
		instruction.c = op;
		instruction.d = result;
		// With x and y in the frame, `x + y` becomes ADD + 1, and `x + 1` becomes ADD + 2 with the
		// 1 in the instruction. If x is a member, plain ADD stays.
		if (forms.has_forms && _is_in_frame(a) && _is_in_frame(result)) {
			if (integer) {
				instruction.operation += 2;
				instruction.integer = *integer;
			} else if (_is_in_frame(b)) {
				++instruction.operation;
			}
		} else if (op == Variant::OP_MODULE && integer && *integer > 0) {
			instruction.operation = ZBScriptCode::MODULE_INTEGER;
			instruction.integer = *integer;
		}
	}

	void assign() {
		const int to = operand(words[ip + 1]), from = operand(words[ip + 2]);
		// Fetching the operands may have emitted a load, but a move onto itself needs no
		// instruction.
		if (from == to) {
			return;
		}
		// `x = a + b` comes as t = a + b, x = t. The first instruction now writes to x directly
		// and the second is never made. The temporary stays unwritten, so nothing may read it
		// afterwards.
		if (giver >= 0 && _is_temporary(words[ip + 2]) && code.instructions[giver].d == from) {
			ZBScriptInstruction &instruction = code.instructions[giver];
			if (!_is_in_frame(to) && instruction.operation >= ZBScriptCode::ADD &&
					instruction.operation <= ZBScriptCode::MULTIPLY_INTEGER) {
				// The quick forms write to the frame only.
				instruction.operation = get_forms(instruction.c).operation;
			} else if (!_is_in_frame(to) && instruction.operation == ZBScriptCode::GET_KEYED_IN_FRAME) {
				instruction.operation = ZBScriptCode::GET_KEYED;
			}
			instruction.d = to;
			// The value no longer passes through the temporary, so a later store must not take
			// this slot for the result of a call.
			_change_origin(from, PLAIN);
			// The result would have taken the place of an object that was called or used, which may live only there.
			if (is_giver_releasing || (instruction.operation == ZBScriptCode::CALL_METHOD && instruction.a == from)) {
				// When t still holds the object of an earlier call and `t = g(); x = t` becomes x
				// = g(), nothing would overwrite t any more. The drop lets the old object go at
				// the moment it would have gone before.
				emit(ZBScriptCode::DROP).a = from;
			}
			return;
		}
		ZBScriptInstruction &instruction = emit(ZBScriptCode::MOVE);
		instruction.a = to;
		instruction.b = from;
	}

	void _jump_if(bool p_value) {
		// Fetches the condition first, as this may emit a load; `next` is where the words go on
		// when the jump isn't taken.
		const int condition = operand(words[ip + 1]), target = words[ip + 2], next = ip + 3;
		ZBScriptInstruction *test = nullptr;
		bool value = p_value;
		if (giver >= 0 && _is_temporary(words[ip + 1]) && code.instructions[giver].d == condition &&
				code.instructions[giver].operation == ZBScriptCode::EVALUATE) {
			ZBScriptInstruction &instruction = code.instructions[giver];
			// Has to be read now, because `c` receives a target at the end.
			const int op = instruction.c;
			if (get_forms(op).jump >= 0) {
				test = &instruction;
				test->operation = get_forms(op).jump;
				const int64_t *integer = nullptr;
				if ((instruction.b & ZBScriptCode::BASE_MASK) == ZBScriptCode::BASE_CONSTANTS) {
					// The division gives back the index in the constants, as `_change_origin` does
					// for slots.
					const Variant &constant = function._constants_ptr[instruction.b / int(sizeof(Variant))];
					integer = constant.get_type() == Variant::INT ? &VariantOp::get<int64_t>(constant) : nullptr;
				}
				// The same choice of forms as in `evaluate`: two places on for an integer, one for
				// two operands in the frame. A first operand elsewhere keeps the general form.
				if (_is_in_frame(instruction.a)) {
					if (integer) {
						test->operation += 2;
						test->integer = *integer;
					} else if (_is_in_frame(instruction.b)) {
						++test->operation;
					}
				}
			} else if (op == Variant::OP_NOT) {
				test = &instruction;
				test->operation = ZBScriptCode::TEST;
				// `not x` needs no operation of its own: x is tested and the two ways change
				// places.
				value = !value;
			}
		}
		if (!test) {
			test = &emit(ZBScriptCode::TEST);
			test->a = condition;
			// Tells `follow` that nobody else reads the tested value, so that the assignment in
			// front of the test may be skipped.
			test->integer = _is_temporary(words[ip + 1]);
		}
		// `c` is the way for true and `d` for false, both still positions of words. JUMP_IF_NOT at
		// 10 with the target 40 gives c = 13 and d = 40; with a `not` taken in, they are
		// exchanged.
		test->c = value ? target : next;
		test->d = value ? next : target;
	}

	static ZBScriptCode::Operation _get_method_operation(const StringName &p_method, int p_argument_count) {
		// Only the name and the number of arguments decide, since the type of the base isn't known
		// yet. A script's own method `size` without arguments therefore becomes SIZE too.
		const ZBScriptLanguage::Strings &strings = ZBScriptLanguage::get_singleton()->strings;
		if (p_argument_count == 1 && (p_method == strings.append || p_method == strings.push_back)) {
			return ZBScriptCode::APPEND;
		}
		if (p_argument_count == 1 && p_method == strings.has) {
			return ZBScriptCode::HAS;
		}
		return p_argument_count == 0 && p_method == strings.size ? ZBScriptCode::SIZE : ZBScriptCode::CALL_METHOD;
	}

	void call(bool p_has_result) {
		const int count = words[ip + 1], base_word = words[ip + 2], name = words[ip + 3];
		if (!_check_name(name, "nameg")) {
			return;
		}
		// `free` is no method that a script could have.
		const bool is_on_self = base_word == 0 && has_instance && function._global_names_ptr[name] != CoreNames::get_singleton()->free;
		// The result's word lies behind the arguments. These operands are fetched first, so their
		// loads run before NEW.
		const int result = operand(words[ip + 4 + count]), list = _operand_list(ip + 4, count);
		if (base_word >> Function::ADDRESS_BITS == Function::ADDRESS_CLASS_CONSTANT &&
				function._global_names_ptr[name] == ZBScriptLanguage::get_singleton()->strings._new) {
			// Put in front of the usual load and call, which follow all the same. It knows the
			// class by the index of its name, not by a loaded value.
			ZBScriptInstruction &instruction = emit(ZBScriptCode::NEW);
			instruction.c = base_word & Function::ADDRESS_MASK;
			instruction.binding = &NO_BINDING;
		}
		// Fetched only now, so that the load of a class constant comes behind NEW. CALL_SELF needs
		// no base and leaves it 0.
		const int base = is_on_self ? 0 : operand(base_word);
		ZBScriptInstruction &instruction =
				emit(is_on_self ? ZBScriptCode::CALL_SELF : _get_method_operation(function._global_names_ptr[name], count));
		instruction.a = base;
		instruction.b = list;
		instruction.c = name;
		instruction.d = result;
		instruction.binding = &NO_BINDING;
		if (!p_has_result) {
			// No one takes the result, but an object that was returned must not stay alive in the
			// slot. The drop is also the last instruction, so the call isn't taken for a giver.
			emit(ZBScriptCode::DROP).a = result;
		}
	}

	void iterate(int p_operation) {
		const int counter = operand(words[ip + 1]), container = operand(words[ip + 2]), item = operand(words[ip + 4]);
		ZBScriptInstruction &instruction = emit(p_operation);
		instruction.a = counter;
		instruction.b = container;
		// The way into the loop's body, directly behind the five words of this instruction; `d` is
		// the way out. Both are positions of words until `link`.
		instruction.c = ip + 5;
		instruction.d = words[ip + 3];
		instruction.item = item;
	}

	void _iterate_range(int p_operation) {
		const int item = operand(words[ip + 1]);
		ZBScriptInstruction &instruction = emit(p_operation);
		instruction.a = item;
		// As in `iterate`, but the instruction has only three words and no container.
		instruction.c = ip + 3;
		instruction.d = words[ip + 2];
	}

	// Each case puts its operands into variables before it emits. This keeps loads in front of
	// their user and in a fixed order, which C++ doesn't promise for the arguments of a call.
	void _decode_instruction() {
		using Code = ZBScriptCode;
		using Interpreter = ZBScriptInterpreter;
		const int *word = words + ip;
		switch (*word) {
			case Function::OPCODE_EVALUATE: evaluate(); break;
			case Function::OPCODE_IS_INSTANCE: {
				const int value = operand(word[1]), type = operand(word[2]), result = operand(word[3]);
				_emit_function(Interpreter::is_instance, value, type, 0, result);
				break;
			}
			case Function::OPCODE_IS_BUILTIN_TYPE:
				if (check_type(word[2], "var_type")) {
					const int value = operand(word[1]), result = operand(word[3]);
					_emit_function(Interpreter::is_builtin_type, value, word[2], 0, result);
				}
				break;
			case Function::OPCODE_SET_KEYED: {
				const int base = operand(word[1]), key = operand(word[2]), value = operand(word[3]);
				ZBScriptInstruction &instruction =
						emit(_is_in_frame(base) && _is_in_frame(key) ? Code::SET_KEYED_IN_FRAME : Code::SET_KEYED);
				instruction.a = base;
				instruction.b = key;
				instruction.c = value;
				_end_store(word[3], value);
				break;
			}
			case Function::OPCODE_GET_KEYED: {
				const int base = operand(word[1]), key = operand(word[2]), result = operand(word[3]);
				// The quick form writes to the frame, so the result must lie there as well.
				// `assign` goes back to the general form when it redirects the result elsewhere.
				const bool is_quick = _is_in_frame(base) && _is_in_frame(key) && _is_in_frame(result);
				ZBScriptInstruction &instruction = emit(is_quick ? Code::GET_KEYED_IN_FRAME : Code::GET_KEYED);
				instruction.a = base;
				instruction.b = key;
				instruction.d = result;
				break;
			}
			case Function::OPCODE_SET_NAMED:
				if (_check_name(word[2], "indexname")) {
					const int base = operand(word[1]), value = operand(word[3]);
					ZBScriptInstruction &instruction = emit(Code::SET_NAMED);
					instruction.a = base;
					instruction.b = value;
					instruction.c = word[2];
					instruction.binding = &NO_BINDING;
					_end_store(word[3], value);
				}
				break;
			case Function::OPCODE_GET_NAMED:
				if (_check_name(word[2], "indexname")) {
					const int base = operand(word[1]), result = operand(word[3]);
					ZBScriptInstruction &instruction = emit(Code::GET_NAMED);
					instruction.a = base;
					instruction.c = word[2];
					instruction.d = result;
					instruction.binding = &NO_BINDING;
				}
				break;
			case Function::OPCODE_SET_OWNER_PROPERTY:
			case Function::OPCODE_GET_OWNER_PROPERTY:
				// Checked here because no operand stands for the owner, so `operand` can't notice
				// that it is missing.
				if (!has_instance) {
					fault("", "Cannot access self without instance.");
				} else if (_check_name(word[1], "indexname")) {
					const int value = operand(word[2]);
					if (*word == Function::OPCODE_SET_OWNER_PROPERTY) {
						_emit_function(Interpreter::set_owner_property, value, 0, word[1]);
					} else {
						_emit_function(Interpreter::get_owner_property, 0, 0, word[1], value);
					}
				}
				break;
			case Function::OPCODE_ASSIGN: assign(); break;
			case Function::OPCODE_ASSIGN_TRUE:
			case Function::OPCODE_ASSIGN_FALSE: {
				const int to = operand(word[1]);
				ZBScriptInstruction &instruction = emit(Code::LOAD_BOOL);
				instruction.a = to;
				instruction.b = *word == Function::OPCODE_ASSIGN_TRUE;
				break;
			}
			case Function::OPCODE_TYPED_ASSIGN_BUILTIN:
				if (check_type(word[1], "var_type")) {
					const int to = operand(word[2]), from = operand(word[3]);
					ZBScriptInstruction &instruction = emit(Code::TYPED_ASSIGN);
					instruction.a = from;
					instruction.c = word[1];
					instruction.d = to;
				}
				break;
			case Function::OPCODE_TYPED_ASSIGN_NATIVE:
			case Function::OPCODE_TYPED_ASSIGN_SCRIPT: {
				const int type = operand(word[1]), to = operand(word[2]), from = operand(word[3]);
				const bool is_native = *word == Function::OPCODE_TYPED_ASSIGN_NATIVE;
				_emit_function(is_native ? Interpreter::typed_assign_native : Interpreter::typed_assign_script, from, type, 0, to);
				break;
			}
			case Function::OPCODE_CAST_BUILTIN:
				if (check_type(word[1], "to_type")) {
					const int from = operand(word[2]), to = operand(word[3]);
					_emit_function(Interpreter::cast_builtin, from, 0, word[1], to);
				}
				break;
			case Function::OPCODE_CAST_NATIVE:
			case Function::OPCODE_CAST_SCRIPT: {
				const int type = operand(word[1]), from = operand(word[2]), to = operand(word[3]);
				_emit_function(
						*word == Function::OPCODE_CAST_NATIVE ? Interpreter::cast_native : Interpreter::cast_script, from, type, 0, to);
				break;
			}
			case Function::OPCODE_CONSTRUCT:
				if (check_type(word[1], "var_type")) {
					// The result lies behind the arguments: with two of them in word[5].
					const int list = _operand_list(ip + 3, word[2]), result = operand(word[3 + word[2]]);
					_emit_function(Interpreter::construct, 0, list, word[1], result);
				}
				break;
			case Function::OPCODE_CONSTRUCT_ARRAY: {
				// Unlike arguments, elements in temporaries are marked, so that the array can take
				// them over and needs no copy.
				const int list = _element_list(ip + 2, word[1]), result = operand(word[2 + word[1]]);
				_emit_function(Interpreter::construct_array, 0, list, 0, result);
				break;
			}
			case Function::OPCODE_CONSTRUCT_DICTIONARY: {
				// The count is in pairs, so twice as many words follow, and the result comes after
				// those.
				const int list = _element_list(ip + 2, word[1] * 2), result = operand(word[2 + word[1] * 2]);
				_emit_function(Interpreter::construct_dictionary, 0, list, 0, result);
				break;
			}
			case Function::OPCODE_CALL: call(false); break;
			case Function::OPCODE_CALL_RETURN: call(true); break;
			case Function::OPCODE_CALL_BUILTIN: {
				const int list = _operand_list(ip + 3, word[2]), result = operand(word[3 + word[2]]);
				ZBScriptInstruction &instruction = emit(Code::CALL_BUILTIN);
				instruction.b = list;
				instruction.c = word[1];
				instruction.d = result;
				break;
			}
			case Function::OPCODE_CALL_SUPER:
				if (word[1] < 0 || word[1] >= function._global_names_count) {
					fault("", "compiler bug, function name not found");
				} else {
					const int list = _operand_list(ip + 3, word[2]), result = operand(word[3 + word[2]]);
					ZBScriptInstruction &instruction = emit(Code::CALL_SUPER);
					instruction.b = list;
					instruction.c = word[1];
					instruction.d = result;
					instruction.binding = &NO_BINDING;
				}
				break;
			case Function::OPCODE_YIELD: emit(Code::YIELD); break;
			case Function::OPCODE_YIELD_SIGNAL: {
				const int object = operand(word[1]), signal = operand(word[2]);
				ZBScriptInstruction &instruction = emit(Code::YIELD_SIGNAL);
				instruction.a = object;
				instruction.b = signal;
				break;
			}
			case Function::OPCODE_YIELD_RESUME: {
				const int result = operand(word[1]);
				_emit_function(Interpreter::resume_value, 0, 0, 0, result);
				break;
			}
			case Function::OPCODE_JUMP: emit(Code::JUMP).c = word[1]; break;
			case Function::OPCODE_JUMP_IF: _jump_if(true); break;
			case Function::OPCODE_JUMP_IF_NOT: _jump_if(false); break;
			case Function::OPCODE_JUMP_TO_DEFAULT_ARGUMENT: emit(Code::JUMP_TO_DEFAULT_ARGUMENT); break;
			case Function::OPCODE_RETURN:
				// Returning nil is the same as running off the end, and needs no operand.
				if (word[1] >> Function::ADDRESS_BITS == Function::ADDRESS_NIL) {
					emit(Code::END);
				} else {
					const int value = operand(word[1]);
					// Nobody reads the frame after this.
					emit(_is_in_frame(value) ? Code::RETURN_TEMPORARY : Code::RETURN).a = value;
				}
				break;
			case Function::OPCODE_ITERATE_BEGIN: iterate(Code::ITERATE_BEGIN); break;
			case Function::OPCODE_ITERATE: iterate(Code::ITERATE); break;
			case Function::OPCODE_ITERATE_RANGE_BEGIN: _iterate_range(Code::ITERATE_RANGE_BEGIN); break;
			case Function::OPCODE_ITERATE_RANGE: _iterate_range(Code::ITERATE_RANGE); break;
			case Function::OPCODE_ASSERT: {
				// Word 0 means that there is no message. The fact is passed on in `c`, as operand
				// 0 could also be a real place.
				const int condition = operand(word[1]), message = word[2] ? operand(word[2]) : 0;
				_emit_function(Interpreter::assert_condition, condition, message, word[2] != 0);
				break;
			}
			case Function::OPCODE_BREAKPOINT:
				if (is_debugged) {
					_emit_function(Interpreter::break_statement);
				}
				break;
			case Function::OPCODE_LINE:
				// Remembered even without a debugger, since `emit` notes it for every instruction
				// from here on.
				line = word[1];
				if (is_debugged) {
					_emit_function(Interpreter::enter_line, line);
				}
				break;
			case Function::OPCODE_END: emit(Code::END); break;
			// Opcodes outside the table never get here; `get_length` has made them faults.
			default: break;
		}
	}

	// What isn't listed gives PLAIN, among it the results of operators and of CONSTRUCT.
	static Origin _get_origin(int p_opcode) {
		switch (p_opcode) {
			case Function::OPCODE_GET_KEYED:
			case Function::OPCODE_GET_NAMED:
			case Function::OPCODE_GET_OWNER_PROPERTY: return READ;
			case Function::OPCODE_CONSTRUCT_ARRAY:
			case Function::OPCODE_CONSTRUCT_DICTIONARY:
			case Function::OPCODE_CALL_RETURN:
			case Function::OPCODE_CALL_BUILTIN: return GIVEN;
			default: return PLAIN;
		}
	}

	// Whether this instruction's last step gives a value in `d` that nothing else has seen.
	bool _is_giver(int p_first) const {
		const int last = int(code.instructions.size()) - 1;
		// The instruction may have emitted nothing, and then the last one belongs to the words
		// before it.
		if (last < p_first) {
			return false;
		}
		const ZBScriptInstruction &instruction = code.instructions[last];
		// Stores, jumps and calls without a result are left out: their `d` is a target, a distance
		// or nothing that a later word could take.
		switch (words[ip]) {
			case Function::OPCODE_EVALUATE:
			case Function::OPCODE_IS_INSTANCE:
			case Function::OPCODE_IS_BUILTIN_TYPE:
			case Function::OPCODE_GET_KEYED:
			case Function::OPCODE_GET_NAMED:
			case Function::OPCODE_GET_OWNER_PROPERTY:
			case Function::OPCODE_CONSTRUCT:
			case Function::OPCODE_CONSTRUCT_ARRAY:
			case Function::OPCODE_CONSTRUCT_DICTIONARY:
			case Function::OPCODE_CALL_RETURN:
			// A result outside the frame may be seen by others, so it can't be redirected.
			case Function::OPCODE_CALL_BUILTIN: return _is_in_frame(instruction.d);
			default: return false;
		}
	}

	// The length in words, or 0 after a fault: what follows can't be told apart then.
	int get_length() {
		const int opcode = words[ip];
		// The range is checked first, because the opcode is the index into the table.
		if (opcode < 0 || opcode >= Function::OPCODE_MAX || !LAYOUTS[opcode].length) {
			fault("");
			return 0;
		}
		const Layout &layout = LAYOUTS[opcode];
		const auto fail_space = [&](const String &p_needed) {
			fault("Condition ' (ip + " + p_needed + ") > _code_size ' is true. Breaking..:");
			return 0;
		};
		// Compares with what is left and adds nothing to `ip`. After this all fixed words can be
		// read, the count among them.
		if (layout.length > size - ip) {
			return fail_space(itos(layout.space));
		}
		if (!layout.count) {
			return layout.length;
		}
		const int count = words[ip + layout.count];
		if (count < 0) {
			fault("Condition ' argc < 0 ' is true. Breaking..:");
			return 0;
		}
		// Divides the rest, because multiplying a huge count could overflow. With 10 words left, a
		// length of 3 and 2 per item, 7 / 2 = 3 pairs fit and take 9 words.
		if (count > (size - ip - layout.length) / layout.per_item) {
			return fail_space(layout.per_item == 2 ? "argc * 2 + 2" : "argc + 1");
		}
		return layout.length + count * layout.per_item;
	}

	// Must be finished before anything is decoded: a jump may lead backwards to words that would
	// already have been merged with the ones before them.
	void _find_targets() {
		// One more than there are words, since a jump right behind the last word is allowed and
		// means the end.
		is_target.resize(size + 1);
		// A call that leaves out arguments starts at one of these, so they are entries like any
		// jump target.
		for (const int target : function.default_arguments) {
			if (target >= 0 && target <= size) {
				is_target[target] = true;
			}
		}
		int length = 0;
		for (ip = 0; ip < size && (length = get_length()) != 0; ip += length) {
			const int place = LAYOUTS[words[ip]].target;
			const int target = place ? words[ip + place] : 0;
			if (place && target >= 0 && target <= size) {
				is_target[target] = true;
			}
			// A call goes on behind its yield.
			if (words[ip] == Function::OPCODE_YIELD || words[ip] == Function::OPCODE_YIELD_SIGNAL) {
				// `get_length` has made sure that the instruction fits, so this is at most `size`.
				is_target[ip + length] = true;
			}
		}
		// The second pass meets the same faults again and reports them at their instruction.
		has_fault = false;
		code.faults.clear();
	}

	bool _has_bad_target() {
		// Needs a valid opcode, so `decode` asks only after `get_length` has given a length. A
		// target equal to `size` passes and leads to the end.
		const int place = LAYOUTS[words[ip]].target;
		if (place && (words[ip + place] < 0 || words[ip + place] > size)) {
			fault(words[ip] < Function::OPCODE_ITERATE_BEGIN ? "Condition ' to < 0 || to > _code_size ' is true. Breaking..:"
															 : "Condition ' jumpto < 0 || jumpto > _code_size ' is true. Breaking..:");
		}
		return has_fault;
	}

	void _emit_fault(int p_first) {
		// What the instruction had already become.
		code.instructions.resize(p_first);
		code.lines.resize(p_first);
		ZBScriptCode::Fault &fault = code.faults[code.faults.size() - 1];
		if (fault.text.empty()) {
			// Used when the check gave no text of its own.
			fault.text = "Internal Script Error! - opcode #" + itos(words[ip]) + " (report please).";
		}
		emit(ZBScriptCode::FAULT).a = int(code.faults.size()) - 1;
		// The next words are decoded as usual. A broken instruction therefore stops only a call
		// that reaches it.
		has_fault = false;
	}

	// Relies on the order of the enum: TEST and all behind it go one way by `c` and another by
	// `d`. JUMP lies before TEST and uses only `c`.
	bool _has_two_ways(int p_place) const { return code.instructions[p_place].operation >= ZBScriptCode::TEST; }
	bool _is_jump(int p_place) const { return _has_two_ways(p_place) || code.instructions[p_place].operation == ZBScriptCode::JUMP; }

	// Where a jump to this instruction ends up.
	int follow(int p_place) const {
		// The limit ends the search when jumps lead in a circle. Wherever it stops is still a
		// correct target, only a less direct one.
		for (int steps = 0; steps < 16; ++steps) {
			const ZBScriptInstruction &instruction = code.instructions[p_place];
			if (instruction.operation == ZBScriptCode::JUMP) {
				p_place = instruction.c;
				continue;
			}
			if (instruction.operation != ZBScriptCode::LOAD_BOOL || !_is_in_frame(instruction.a)) {
				break;
			}
			// A truth value that is made only to be tested: `_jump_if` marks the tests of temporaries.
			int test_place = p_place + 1;
			// The entry after a LOAD_BOOL exists, because the last instruction is END. One jump
			// between the load and its test is looked through.
			if (code.instructions[test_place].operation == ZBScriptCode::JUMP) {
				test_place = code.instructions[test_place].c;
			}
			const ZBScriptInstruction &test = code.instructions[test_place];
			// The test must read this very slot and be marked as the only reader, for the load is
			// skipped and its value is never written.
			if (test.operation != ZBScriptCode::TEST || test.a != instruction.a || !test.integer) {
				break;
			}
			// The loaded value is known, so the outcome of the test is too: true leads to `c`,
			// false to `d`.
			p_place = instruction.b ? test.c : test.d;
		}
		return p_place;
	}

	void link() {
		const int count = int(code.instructions.size());
		for (int i = 0; i < count; ++i) {
			ZBScriptInstruction &instruction = code.instructions[i];
			if (_is_jump(i)) {
				// From positions of words to numbers of instructions. This has to be done for all
				// of them before `follow`, which goes through the targets of others.
				instruction.c = places[instruction.c];
				instruction.d = places[instruction.d];
			}
		}
		// Collected first and written back afterwards, so that every jump is followed through the
		// same unchanged links.
		LocalVector<Pair<int, int>> ways;
		for (int i = 0; i < count; ++i) {
			const ZBScriptInstruction &instruction = code.instructions[i];
			ways.push_back(
					{ _is_jump(i) ? follow(instruction.c) : instruction.c, _has_two_ways(i) ? follow(instruction.d) : instruction.d });
		}
		for (int i = 0; i < count; ++i) {
			code.instructions[i].c = ways[i].first;
			code.instructions[i].d = ways[i].second;
		}
		// The end of a loop: one jump in place of two.
		for (int i = 0; i < count; ++i) {
			if (code.instructions[i].operation == ZBScriptCode::JUMP && _has_two_ways(code.instructions[i].c)) {
				// The line goes first, since the next statement overwrites the `c` that leads to
				// the source.
				code.lines[i] = code.lines[code.instructions[i].c];
				// Copying works because targets are still absolute here. As distances they would
				// be wrong in another place, so the conversion has to come after this loop.
				code.instructions[i] = ZBScriptInstruction(code.instructions[code.instructions[i].c]);
			}
		}
		const void *const *handlers = ZBScriptInterpreter::get_handlers();
		for (int i = 0; i < count; ++i) {
			ZBScriptInstruction &instruction = code.instructions[i];
			if (_is_jump(i)) {
				// Counted in bytes from the instruction itself: from number 5 to number 8 it is 3
				// times the size of an instruction.
				instruction.c = (instruction.c - i) * int(sizeof(ZBScriptInstruction));
				instruction.d = (instruction.d - i) * int(sizeof(ZBScriptInstruction));
			}
		}
		// Comes last, as the steps before may still exchange an operation, and the handler must
		// belong to the final one.
		for (int i = 0; i < count; ++i) {
			code.instructions[i].handler = handlers[code.instructions[i].operation];
		}
	}

public:
	ZBScriptDecoder(const ZBScriptFunction &p_function, ZBScriptCode &r_code, bool p_has_instance) :
			function(p_function), code(r_code), has_instance(p_has_instance), words(p_function._code_ptr), size(p_function._code_size),
			line(p_function._initial_line) {}

	void decode() {
		_find_targets();
		origins.resize(function._stack_size);
		for (int i = 0; i <= size; ++i) {
			// -1 stays for words that begin no instruction, such as operands, and for all that
			// follows a fault of unknown length.
			places.push_back(-1);
		}
		int length = 0;
		for (ip = 0; ip < size; ip += length) {
			const int first = int(code.instructions.size());
			places[ip] = first;
			length = get_length();
			// Someone may arrive here without having run the instruction before, so its result
			// must not be merged into this one.
			if (is_target[ip]) {
				giver = -1;
			}
			// A length of 0 has already set the fault, so such an instruction goes straight to
			// `_emit_fault`, and the loop ends after it.
			if (length && !_has_bad_target()) {
				_decode_instruction();
			}
			if (has_fault) {
				_emit_fault(first);
				giver = -1;
			} else {
				giver = _is_giver(first) ? int(code.instructions.size()) - 1 : -1;
				if (giver >= 0) {
					// Noted for each result, so that a later store or redirection knows whether
					// the slot may hold an object's last reference.
					const Origin origin = _get_origin(words[ip]), replaced = _change_origin(code.instructions[giver].d, origin);
					is_giver_releasing =
							(replaced == GIVEN && words[ip] != Function::OPCODE_EVALUATE) || (replaced == READ && origin == GIVEN);
				}
			}
			if (!length) {
				break;
			}
		}
		// Running off the end is a normal end. So is a jump into what could not be decoded, or into the middle of an instruction.
		const int end = int(code.instructions.size());
		// Always the last instruction, so even an empty function has something to run and a jump
		// to `size` has a place to go.
		emit(ZBScriptCode::END);
		for (int i = 0; i <= size; ++i) {
			if (places[i] < 0) {
				places[i] = end;
			}
		}
		for (const int target : function.default_arguments) {
			// The clamp keeps an entry outside the words from reading past `places`; one beyond
			// the end leads to END.
			code.default_arguments.push_back(places[CLAMP(target, 0, size)]);
		}
		link();
		if (is_debugged) {
			// Only a debugger gets the table. It is given away after `link`, which still reads it.
			code.places = std::move(places);
		}
	}
};

// The bases are lowered by their own mark. An operand carries that mark in its value, so adding
// the whole operand to the base gives the address without masking.
ZBScriptCode::ZBScriptCode(const ZBScriptFunction &p_function, bool p_has_instance) :
		function(&p_function), names(p_function._global_names_ptr), fixed_bases{ uintptr_t(p_function._constants_ptr) - BASE_CONSTANTS,
			uintptr_t(ZBScriptLanguage::singleton->global_array) - BASE_GLOBALS },
		slot_count(p_function._stack_size) {
	ZBScriptDecoder(p_function, *this, p_has_instance).decode();
	// Only right after decoding, which adds slots for nil and for class constants.
	slot_bytes = uint32_t(slot_count * sizeof(Variant));
	// One block holds the frame's head, the slots, the special values if they are used, and the
	// pointers to the arguments of a call.
	const size_t used_bytes = sizeof(ZBScriptFrame) + slot_bytes + (uses_specials ? int(SPECIAL_MAX) : 0) * sizeof(Variant) +
			p_function._call_size * sizeof(Variant *);
	// Rounded up to the alignment of a frame: with an alignment of 16, 100 bytes become (100 + 15)
	// / 16 * 16 = 112.
	frame_bytes = uint32_t((used_bytes + alignof(ZBScriptFrame) - 1) / alignof(ZBScriptFrame) * alignof(ZBScriptFrame));
	// Plain code needs no special values and has no argument with a declared type. Only then is
	// the number of arguments set; otherwise the member keeps its first value.
	bool is_plain = !uses_specials;
	for (const ZBScriptDataType &type : p_function.argument_types) {
		is_plain &= !type.has_type;
	}
	if (is_plain) {
		plain_argument_count = p_function.argument_count;
	}
}

const ZBScriptCode &ZBScriptCode::_decode(const ZBScriptFunction &p_function, bool p_has_instance) {
	// Made without a lock, so two threads may both do the work. The flag is the index of the
	// result: 0 without an instance, 1 with one.
	ZBScriptCode *decoded = memnew(ZBScriptCode(p_function, p_has_instance));
	ZBScriptCode *other = nullptr;
	// Two threads may come at once.
	if (!p_function._decoded[p_has_instance].compare_exchange_strong(other, decoded, std::memory_order_acq_rel)) {
		// The exchange failed and has put the winner's code into `other`. Ours was never visible
		// to anyone, so it can be deleted here.
		memdelete(decoded);
		return *other;
	}
	return *decoded;
}

const ZBScriptCode *ZBScriptBinding::_find_code() const {
	if (function) {
		// The release makes the decoded instructions visible to a thread that acquires this
		// pointer. Storing again does no harm, as the function keeps a single code for calls with
		// an instance.
		code.store(&ZBScriptCode::get(*function, true), std::memory_order_release);
	}
	// The value was written by this same thread, or there is no function and it is whatever was
	// there before, so no stronger order is needed.
	return code.load(std::memory_order_relaxed);
}

const ZBScriptCode *QNRScript::_find_constructor() {
	const ZBScriptLanguage::Strings &strings = ZBScriptLanguage::get_singleton()->strings;
	// The native base is asked for only when the script is valid; an invalid one ends with null
	// below.
	const ZBScriptNativeClass *native_base = valid ? get_native_base() : nullptr;
	// A class may have a function of its own that is called `new`.
	if (!native_base || native_base->get_name() != strings.reference || get_binding(strings._new)->function) {
		// Null isn't stored, so the question is asked anew at the next call. Only a positive
		// answer is kept in `constructor`.
		return nullptr;
	}
	// The initializer runs on the new object, hence the code for calls with an instance.
	const ZBScriptCode *code = &ZBScriptCode::get(*init_function, true);
	constructor.store(code, std::memory_order_release);
	return code;
}
