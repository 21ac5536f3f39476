// Writes shaders of the shading language at random: all that it accepts may turn up, but for what no version of GLSL can express.
//
//	RandomShader(seed).write(VisualServer::SHADER_CANVAS_ITEM)
//
// On request, only what the renderer of OpenGL 2.1 accepts.
#pragma once

#include "servers/visual/shader_language/shader_language_builtins.h"
#include "servers/visual/shader_language/shader_types.h"

#include <random>
#include <string>
#include <vector>

// Builds a shader from the top down by random draws. write() puts down the globals and helper
// functions, then the stage functions, whose bodies come from statement() and expression(). These
// call themselves with a smaller depth until just names and literals are left. The list of
// variables is the scope: whoever opens one cuts the list back to its old length at the end, so
// text names only what is visible there. Expressions are asked for by type, and mostly fall back
// on a literal where nothing fits. One generator makes the choices, so an added or dropped draw
// changes the rest of the text for a seed.
class RandomShader {
	using DataType = ShaderLanguage::DataType;

	struct Variable {
		// Pasted into expressions as it stands, so it may also be an element of an array, such as
		// "n7[1]".
		std::string name;
		DataType type;
		// False for uniforms, constants, varyings and array elements. These are read but never
		// assigned, stepped or passed as inout.
		bool is_writable;
	};
	struct Function {
		std::string name;
		DataType type;
		std::vector<DataType> arguments;
		// The first argument is inout, so a call must pass a writable variable there and no other
		// expression.
		bool writes_first;
	};

	std::minstd_rand random;
	const bool is_old;
	std::vector<Variable> variables;
	// The helpers whose text is complete. A body can call only those before it, so no recursion
	// comes about.
	std::vector<Function> functions;
	// Shared by both prefixes of new_name(), so names differ by their number even across scopes.
	int name_count = 0;
	// Of the function being written. body() and statement() read it, so it must be set before the
	// body and put back to void before the stages.
	DataType return_type = ShaderLanguage::TYPE_VOID;

	// From 0 to p_count - 1. The count must be above zero, as it divides.
	int pick(int p_count) { return int(random() % p_count); }
	bool chance(int p_percent) { return pick(100) < p_percent; }
	std::string new_name() { return (chance(10) ? "_a__" : "n") + std::to_string(name_count++); }
	static std::string name_of(DataType p_type) { return SHADER_DATA_TYPES[p_type].name; }
	// This and is_unsigned() rely on the order of the enumeration, where int, ivec, uint and uvec
	// follow one another.
	static bool is_integer(DataType p_type) { return p_type >= ShaderLanguage::TYPE_INT && p_type <= ShaderLanguage::TYPE_UVEC4; }

	static bool is_unsigned(DataType p_type) { return p_type >= ShaderLanguage::TYPE_UINT && p_type <= ShaderLanguage::TYPE_UVEC4; }

	DataType pick_type() {
		DataType type;
		do {
			// Bool comes right after void, which is 0, so the highest draw, TYPE_MAT4 - 1, lands
			// on TYPE_MAT4. Void and samplers never come out. The old renderer draws again instead
			// of taking an unsigned type.
			type = DataType(ShaderLanguage::TYPE_BOOL + pick(ShaderLanguage::TYPE_MAT4));
		} while (is_old && is_unsigned(type));
		return type;
	}
	std::string pick_precision() {
		static const char *const PRECISIONS[] = { "lowp ", "mediump ", "highp " };
		// The blank at the end belongs to the word, so callers can put the type right behind it,
		// also when nothing is chosen.
		return chance(20) ? PRECISIONS[pick(3)] : "";
	}

	// Draws evenly among the visible variables of exactly this type, or gives null. The pointer
	// holds until the list of variables changes. Expressions add none, so it may be kept while one
	// is written.
	const Variable *find(DataType p_type, bool p_writable) {
		std::vector<const Variable *> found;
		for (const Variable &variable : variables) {
			if (variable.type == p_type && (variable.is_writable || !p_writable)) {
				found.push_back(&variable);
			}
		}
		return found.empty() ? nullptr : found[pick(int(found.size()))];
	}

	std::string literal(DataType p_type) {
		switch (p_type) {
			case ShaderLanguage::TYPE_BOOL: return chance(50) ? "true" : "false";
			case ShaderLanguage::TYPE_INT:
				// The brackets keep the minus apart from an operator in front of it.
				return chance(20) ? "(-" + std::to_string(pick(9)) + ")" : chance(5) ? "0x7FFFFFFF" : std::to_string(pick(9));
			case ShaderLanguage::TYPE_UINT: return "uint(" + std::to_string(pick(9)) + ")";
			case ShaderLanguage::TYPE_FLOAT: {
				// 1e39 is more than a 32-bit float can hold.
				static const char *const FLOATS[] = { "0.5", "(-1.0)", "1e10", "(-2.5e-8)", "3.0", "1e39", "100000000.0" };
				return FLOATS[pick(7)];
			}
			// Vectors and matrices wrap one literal of their scalar type, as in "vec3(0.5)". The
			// scalar cases above end the recursion.
			default: return name_of(p_type) + "(" + literal(SHADER_DATA_TYPES[p_type].scalar) + ")";
		}
	}

	// Tries the shader's own functions first in 30 of 100 cases, then the built-in ones. Arguments
	// get a smaller depth, so nested calls come to an end.
	std::string call(DataType p_type, int p_depth) {
		if (chance(30)) {
			for (const Function &function : functions) {
				if (function.type != p_type || chance(30)) {
					continue;
				}
				std::string arguments;
				for (size_t i = 0; i < function.arguments.size(); ++i) {
					const Variable *out = i == 0 && function.writes_first ? find(function.arguments[i], true) : nullptr;
					if (i == 0 && function.writes_first && !out) {
						// Nothing writable of that type is visible, so the whole call is given up.
						return literal(p_type);
					}
					arguments += (i > 0 ? ", " : "") + (out ? out->name : expression(function.arguments[i], p_depth - 1));
				}
				return function.name + "(" + arguments + ")";
			}
		}
		// Signatures are drawn blindly and most may not fit the type, so the number of tries is
		// bounded and a literal stands in after the last.
		for (int tries = 0; tries < 200; ++tries) {
			const BuiltinSignature &signature = builtin_signatures[pick(builtin_table::SIGNATURE_COUNT)];
			const std::string name = signature.name;
			if (signature.return_type != p_type || signature.scope != ShaderLanguage::CALL_SCOPE_GLOBAL ||
					(is_old && (signature.gles3_only || is_unsigned(signature.argument_types[0])))) {
				continue;
			}
			int count = 0;
			// The list of argument types ends with void.
			while (signature.argument_types[count] != ShaderLanguage::TYPE_VOID) {
				++count;
			}
			std::string arguments;
			for (int i = 0; i < count; ++i) {
				const Variable *out = name == "modf" && i == 1 ? find(signature.argument_types[i], true) : nullptr;
				// A constant would fit functions of other numbers too.
				const bool is_open = i == 0 &&
						(signature.argument_types[0] == ShaderLanguage::TYPE_INT ||
								signature.argument_types[0] == ShaderLanguage::TYPE_UINT);
				out = is_open ? find(signature.argument_types[0], false) : out;
				if (is_open && !out) {
					return literal(p_type);
				}
				// The second argument of modf receives a result. Only variables with the "n" names
				// of new_name() are taken, which leaves out the "_a__" ones and built-ins such as
				// COLOR.
				if (name == "modf" && i == 1 && (!out || out->name[0] != 'n')) {
					return literal(p_type);
				}
				arguments += (i > 0 ? ", " : "") + (out ? out->name : expression(signature.argument_types[i], p_depth - 1));
			}
			return name + "(" + arguments + ")";
		}
		return literal(p_type);
	}

	std::string arithmetic(DataType p_type, int p_depth) {
		const DataType scalar = SHADER_DATA_TYPES[p_type].scalar;
		// Each operand is one level shallower, which bounds the recursion.
		const auto operand = [&](DataType p_operand) { return expression(p_operand, p_depth - 1); };
		if (p_type == ShaderLanguage::TYPE_BOOL) {
			static const char *const COMPARISONS[] = { " == ", " != ", " < ", " <= ", " > ", " >= " };
			static constexpr DataType NUMBERS[] = { ShaderLanguage::TYPE_INT, ShaderLanguage::TYPE_UINT, ShaderLanguage::TYPE_FLOAT };
			const int number = pick(3);
			// The old renderer has no unsigned numbers, so int takes their place.
			const DataType compared = NUMBERS[is_old && number == 1 ? 0 : number];
			switch (pick(4)) {
				case 0: return "(" + operand(compared) + COMPARISONS[pick(6)] + operand(compared) + ")";
				case 1: return "(" + operand(p_type) + (chance(50) ? " && " : " || ") + operand(p_type) + ")";
				case 2: return "!" + operand(p_type);
				default: {
					const DataType whole = pick_type();
					// Whole vectors and matrices are compared with the first two operators only,
					// as the others order scalars.
					return "(" + operand(whole) + COMPARISONS[pick(2)] + operand(whole) + ")";
				}
			}
		}
		if (scalar == ShaderLanguage::TYPE_BOOL) {
			return literal(p_type);
		}
		static const char *const SIGNS[] = { " + ", " - ", " * ", " / " };
		static const char *const BITS[] = { " % ", " << ", " >> ", " & ", " | ", " ^ " };
		switch (pick(6)) {
			// Bit operators and the remainder exist for integers only. Other types get a plain
			// operand, as in the next two cases where the operator doesn't fit.
			case 0: return is_integer(p_type) ? "(" + operand(p_type) + BITS[pick(6)] + operand(p_type) + ")" : operand(p_type);
			case 1: return is_matrix_type(p_type) ? operand(p_type) : "- " + operand(p_type);
			case 2: return is_integer(p_type) ? "~" + operand(p_type) : operand(p_type);
			case 3: return "(" + operand(scalar) + SIGNS[pick(4)] + operand(p_type) + ")";
			case 4:
				if (p_type >= ShaderLanguage::TYPE_VEC2 && p_type <= ShaderLanguage::TYPE_VEC4) {
					// The square matrix of the same size lies three further in the enumeration:
					// vec2, vec3, vec4, mat2, mat3, mat4. So a vec3 comes from a mat3 times a
					// vec3.
					return "(" + operand(DataType(p_type + 3)) + " * " + operand(p_type) + ")";
				}
				return "(" + operand(p_type) + SIGNS[pick(4)] + operand(scalar) + ")";
			default: return "(" + operand(p_type) + SIGNS[pick(4)] + operand(p_type) + ")";
		}
	}

	// Takes the value out of something larger: a column of a matrix, an element of a vector, or a
	// swizzle.
	std::string component(DataType p_type, int p_depth) {
		const DataType scalar = SHADER_DATA_TYPES[p_type].scalar;
		const int count = SHADER_DATA_TYPES[p_type].component_count;
		const int size = 2 + pick(3);
		if (is_matrix_type(p_type)) {
			return literal(p_type);
		}
		if (scalar == ShaderLanguage::TYPE_FLOAT && count > 1 && chance(30)) {
			// A column of a square matrix has as many components as the matrix has columns, so
			// count bounds the index too.
			return "(" + expression(DataType(p_type + 3), p_depth - 1) + ")[" + std::to_string(pick(count)) + "]";
		}
		const std::string owner = "(" + expression(get_vector_type(scalar, size), p_depth - 1) + ")";
		if (count == 1 && chance(30)) {
			return owner + "[" + std::to_string(pick(size)) + "]";
		}
		std::string letters;
		for (int i = 0; i < count; ++i) {
			// The size of the owner bounds the letter, and 4 more switches from xyzw to rgba. For
			// a vec2 out of a vec3, draws of 1 and 2 + 4 give ".yb". Letters may repeat, as the
			// result is only read.
			letters += "xyzwrgba"[pick(size) + 4 * pick(2)];
		}
		return owner + "." + letters;
	}

	std::string step(DataType p_type) {
		const Variable *variable = find(p_type, true);
		if (!variable || is_matrix_type(p_type) || SHADER_DATA_TYPES[p_type].scalar == ShaderLanguage::TYPE_BOOL) {
			return literal(p_type);
		}
		const std::string sign = chance(50) ? "++" : "--";
		return chance(50) ? sign + variable->name : variable->name + sign;
	}

	std::string expression(DataType p_type, int p_depth) {
		const Variable *variable = find(p_type, false);
		if (ShaderLanguage::is_sampler_type(p_type)) {
			// There are no literals of samplers, so one of this type must be declared. write()
			// declares them before all else, and no scope cuts them away.
			return variable->name;
		}
		if (p_depth <= 0 || chance(15)) {
			// The depth is used up, or the expression stays short by chance.
			return variable && chance(75) ? variable->name : literal(p_type);
		}
		switch (pick(9)) {
			case 0:
			case 1:
			case 2: return arithmetic(p_type, p_depth);
			case 3: return component(p_type, p_depth);
			case 4:
				return "(" + expression(ShaderLanguage::TYPE_BOOL, p_depth - 1) + " ? " + expression(p_type, p_depth - 1) + " : " +
						expression(p_type, p_depth - 1) + ")";
			case 5: return step(p_type);
			case 6: {
				const Variable *target = find(p_type, true);
				// The brackets make the assignment a value that can stand inside any other
				// expression.
				return target ? "(" + target->name + " = " + expression(p_type, p_depth - 1) + ")" : literal(p_type);
			}
			default: return call(p_type, p_depth);
		}
	}

	std::string block(int p_depth, bool p_in_loop) {
		const size_t visible = variables.size();
		std::string text = "{\n";
		// Counts down to 0 inclusive, so a block has one to four statements.
		for (int i = pick(4); i >= 0; --i) {
			text += statement(p_depth - 1, p_in_loop);
		}
		variables.resize(visible);
		return text + "}\n";
	}

	std::string array() {
		const DataType type = pick_type();
		const std::string name = new_name();
		const int size = 1 + pick(4);
		const bool is_const = chance(30);
		std::string elements;
		for (int i = 0; i < size; ++i) {
			elements += (i > 0 ? ", " : "") + (is_const ? literal(type) : expression(type, 1));
		}
		const std::string typed_size = "[" + std::to_string(size) + "]";
		static const char *const LENGTHS[] = { "%.length()", "%.length() - 1", "2 * %.length() * 3 + 1" };
		std::string length = LENGTHS[pick(3)];
		// Puts the array's name for the mark. With three elements, the last form comes to 2 * 3 *
		// 3 + 1 = 19.
		length.replace(length.find('%'), 1, name);
		const std::string index = new_name();
		const std::string text = (is_const ? "const " : "") + name_of(type) + " " + name + typed_size + " = " +
				(chance(50) ? "{" + elements + "}" : name_of(type) + typed_size + "(" + elements + ")") + ";\nint " + index + " = " +
				length + ";\n";
		// Later code sees one fixed element, with an index below the size. It is added after the
		// elements are written, so that the array doesn't name itself.
		variables.push_back({ name + "[" + std::to_string(pick(size)) + "]", type, false });
		return text;
	}

	// Writes one statement, simple when the depth is used up and otherwise often with blocks of
	// its own. p_in_loop tells whether break and continue are allowed here.
	std::string statement(int p_depth, bool p_in_loop) {
		const DataType type = pick_type();
		if (p_depth <= 0 || chance(40)) {
			const Variable *target = find(type, true);
			if (target && chance(60)) {
				const bool is_plain = is_matrix_type(type) || SHADER_DATA_TYPES[type].scalar == ShaderLanguage::TYPE_BOOL || chance(60);
				static const char *const ASSIGNMENTS[] = {
					" += ", " -= ", " *= ", " /= ", " %= ", " <<= ", " >>= ", " &= ", " |= ", " ^= "
				};
				// The first four operators suit floats and integers, the other six integers only,
				// so the order of the list matters.
				return target->name + (is_plain ? " = " : ASSIGNMENTS[pick(is_integer(type) ? 10 : 4)]) + expression(type, 3) + ";\n";
			}
			if (chance(15) && !is_old) {
				return array();
			}
			const std::string name = new_name();
			const bool is_const = chance(20);
			// What stands alone is no call.
			const std::string value = is_const ? "(" + literal(type) + ")" : expression(type, 3);
			const std::string text = (is_const ? "const " : "") + pick_precision() + name_of(type) + " " + name + " = " + value + ";\n";
			// Only now, as the value must not name the variable it declares.
			variables.push_back({ name, type, !is_const });
			return text;
		}
		const std::string condition = "(" + expression(ShaderLanguage::TYPE_BOOL, 2) + ")";
		const std::string name = new_name();
		switch (pick(9)) {
			case 0: return "if " + condition + " (" + expression(type, 2) + ");\n";
			case 1: return "if " + condition + " " + block(p_depth, p_in_loop) + "else " + block(p_depth, p_in_loop);
			case 2: {
				const std::string other = new_name();
				// Neither counter joins the variables, so the body can't change them and the loop
				// ends after four rounds at most.
				return "for (int " + name + " = 0, " + other + " = 1; " + name + " < 4; " + name + "++) " + block(p_depth, true);
			}
			case 3:
				if (is_old) {
					// The program that it becomes part of must come to its end.
					return block(p_depth, false);
				}
				return "while (" + expression(chance(50) ? ShaderLanguage::TYPE_INT : ShaderLanguage::TYPE_BOOL, 2) + ") " +
						block(p_depth, true);
			// With "false" the body runs just once, so it ends for the old renderer too.
			case 4: return "do " + block(p_depth, true) + "while " + (is_old ? "(false)" : condition) + ";\n";
			case 5:
				if (is_old) {
					return block(p_depth, false);
				}
				// The blocks count as outside a loop even when the switch stands in one, so the
				// only breaks that belong to it are those written here.
				return "switch (" + expression(ShaderLanguage::TYPE_INT, 2) + ") {\ncase -1:\n" + block(p_depth, false) +
						"break;\ncase 2:\ndefault:\n" + block(p_depth, false) + "}\n";
			case 6: return p_in_loop ? (chance(50) ? "break;\n" : "continue;\n") : block(p_depth, false);
			case 7:
				if (return_type != ShaderLanguage::TYPE_VOID) {
					return "return " + expression(return_type, 2) + ";\n";
				}
				// Conditional, so that what follows in the function can still be reached.
				return "if " + condition + " { return; }\n";
			default: return "(" + expression(type, 3) + ");\n";
		}
	}

	std::string body(int p_statement_count) {
		const size_t visible = variables.size();
		std::string text = "{\n";
		for (int i = 0; i < p_statement_count; ++i) {
			text += statement(3, false);
		}
		// Before the last return is written, which therefore names arguments and globals but none
		// of the body's own variables.
		variables.resize(visible);
		return text + (return_type != ShaderLanguage::TYPE_VOID ? "return " + expression(return_type, 2) + ";\n" : "") + "}\n\n";
	}

	// With all that the kind of shader offers to the function.
	std::string stage(const StringName &p_name, const ShaderLanguage::FunctionInfo &p_info) {
		const size_t visible = variables.size();
		for (const auto &[name, info] : p_info.built_ins) {
			// Constant built-ins can be read but not assigned.
			variables.push_back({ String(name).utf8().get_data(), info.type, !info.constant });
		}
		const std::string text = "void " + std::string(String(p_name).utf8().get_data()) + "() " + body(6);
		variables.resize(visible);
		return text;
	}

public:
	// The generator turns a seed of 0 into 1, so without the addition the seeds 0 and 1 would give
	// the same shader.
	explicit RandomShader(uint32_t p_seed, bool p_is_old = false) : random(p_seed + 1), is_old(p_is_old) {
		// Neighbouring seeds begin alike.
		random.discard(10);
	}

	// Meant for one call per object, as the globals and functions stay listed afterwards and a
	// second text would name things it doesn't declare.
	std::string write(VisualServer::ShaderMode p_mode) {
		using enum ShaderLanguage::DataType;
		static constexpr const char *NAMES[] = { "spatial", "canvas_item", "particles" };
		std::string text = "shader_type " + std::string(NAMES[p_mode]) + ";\n";
		for (int type = TYPE_SAMPLER2D; type <= TYPE_SAMPLEREXT; ++type) {
			if (is_old && type != TYPE_SAMPLER2D && type != TYPE_SAMPLERCUBE && type != TYPE_SAMPLEREXT) {
				continue;
			}
			const std::string name = "s" + std::to_string(type);
			text += "uniform " + pick_precision() + name_of(DataType(type)) + " " + name + ";\n";
			variables.push_back({ name, DataType(type), false });
		}
		for (int i = 0; i < 6; ++i) {
			const DataType type = pick_type();
			const std::string name = new_name();
			text += "uniform " + pick_precision() + name_of(type) + " " + name + (chance(30) ? " = " + literal(type) : "") + ";\n";
			variables.push_back({ name, type, false });
		}
		// Held back until the constants and helpers are written, so only the stage functions name
		// them.
		std::vector<Variable> varyings;
		for (int i = 0; i < 3; ++i) {
			// The seven types from float to mat4.
			const DataType type = DataType(TYPE_FLOAT + pick(7));
			const std::string name = new_name();
			const int size = chance(30) ? 1 + pick(3) : 0;
			text += "varying " + std::string(chance(30) ? "flat " : "") + pick_precision() + name_of(type) + " " + name +
					(size > 0 ? "[" + std::to_string(size) + "]" : "") + ";\n";
			// An array is read through its first element, which exists for each size from 1 to 3.
			varyings.push_back({ name + (size > 0 ? "[0]" : ""), type, false });
		}
		for (int i = 0; i < 4; ++i) {
			const DataType type = pick_type();
			const std::string name = new_name();
			const bool is_sum = SHADER_DATA_TYPES[type].scalar != TYPE_BOOL && chance(70);
			// Nothing writable is visible outside functions, so steps and assignments turn into
			// literals here.
			const std::string value = is_sum ? expression(type, 2) + " + " + expression(type, 2) : literal(type);
			text += "const " + pick_precision() + name_of(type) + " " + name + " = " + value + ";\n";
			variables.push_back({ name, type, false });
			// Three helpers between four constants, so the first helper sees one constant and the
			// last sees three.
			if (i < 3) {
				const DataType first = pick_type();
				Function function = { new_name(), pick_type(), { first, pick_type() }, chance(30) };
				const std::string arguments[] = { new_name(), new_name() };
				const size_t visible = variables.size();
				for (int j = 0; j < 2; ++j) {
					// Both can be written inside the body, whether inout or not, and go out of
					// scope with it.
					variables.push_back({ arguments[j], function.arguments[j], true });
				}
				return_type = function.type;
				text += name_of(function.type) + " " + function.name + "(" + (function.writes_first ? "inout " : "") + name_of(first) +
						" " + arguments[0] + ", " + pick_precision() + name_of(function.arguments[1]) + " " + arguments[1] + ") " + body(3);
				variables.resize(visible);
				// After the body, so that the function can't call itself.
				functions.push_back(function);
				return_type = TYPE_VOID;
			}
		}
		variables.insert(variables.end(), varyings.begin(), varyings.end());
		for (const auto &[name, info] : ShaderTypes::get_singleton()->get_functions(p_mode)) {
			text += stage(name, info);
		}
		return text;
	}
};
