// Statements stand at the level that they are given, and the braces around them one further out.
#include "drivers/gles_common/shader_compiler.h"

// A level of zero or less adds nothing. _write_block relies on this when it asks for one level
// less than its own: at level 1 its braces stand at the very start of the line.
static void _indent(int p_level, TextBuffer &r_text) {
	for (int i = 0; i < p_level; ++i) {
		r_text.append('\t');
	}
}

// Writes the braces and the statements between them, and calls itself for blocks that stand
// directly inside. At level 2 the braces get one tab and the statements two; a nested block is
// written at level 3, which puts its braces at two tabs, in line with its neighbours.
void ShaderCompiler::_write_block(const ShaderLanguage::BlockNode *p_block, int p_level, TextBuffer &r_text) {
	_indent(p_level - 1, r_text);
	r_text.append("{\n");
	for (const Node *statement : p_block->statements) {
		if (statement->type == Node::TYPE_BLOCK) {
			_write_block(static_cast<const ShaderLanguage::BlockNode *>(statement), p_level + 1, r_text);
			// The nested block has already written its own tabs and line feeds, and a semicolon
			// after its brace would be an empty statement.
			continue;
		}
		_indent(p_level, r_text);
		_dump_node_code(statement, p_level, r_text);
		// Control flow brings its own semicolon where it needs one, as after "return" or "break",
		// so it gets just the line feed here.
		r_text.append(statement->type == Node::TYPE_CONTROL_FLOW ? "\n" : ";\n");
	}
	_indent(p_level - 1, r_text);
	r_text.append("}\n");
}

// The line that it begins on is indented, and the one that it ends on goes on.
void ShaderCompiler::_write_control_flow(const ShaderLanguage::ControlFlowNode *p_flow, int p_level, TextBuffer &r_text) {
	const Vector<Node *> &expressions = p_flow->expressions;
	// Writes the keyword and its condition in parentheses. An integer i as the condition of a loop
	// gives "while (bool(i))", whereas a switch keeps its number, since GLSL selects by an integer
	// there.
	const auto write_head = [&](const char *p_keyword) {
		r_text.append(p_keyword);
		r_text.append(" (");
		// Any number will do for a loop here, but not in GLSL.
		const bool is_number =
				p_flow->operation != ShaderLanguage::FLOW_SWITCH && expressions[0]->get_datatype() != ShaderLanguage::TYPE_BOOL;
		r_text.append(is_number ? "bool(" : "");
		_dump_node_code(expressions[0], p_level, r_text);
		r_text.append(is_number ? "))" : ")");
	};
	// One level more for the statements leaves the braces at p_level, under the keyword.
	const auto write_block = [&](int p_index) {
		r_text.append("\n");
		_write_block(p_flow->blocks[p_index], p_level + 1, r_text);
	};
	switch (p_flow->operation) {
		case ShaderLanguage::FLOW_IF:
			write_head("if");
			write_block(0);
			// The second block is the else branch. The first ended with a line feed, so "else"
			// starts a line and needs its own tabs.
			if (p_flow->blocks.size() == 2) {
				_indent(p_level, r_text);
				r_text.append("else");
				write_block(1);
			}
			break;
		case ShaderLanguage::FLOW_RETURN:
			r_text.append("return");
			if (!expressions.empty()) {
				r_text.append(" ");
				_dump_node_code(expressions[0], p_level, r_text);
			}
			r_text.append(";");
			break;
		// The first block holds what stands before the first semicolon and the second is the body;
		// the two expressions are the condition and the step. Only the first declaration writes
		// its type, so two counters come out as "for (int i=0,j=1;" and not with a second "int",
		// which GLSL would refuse.
		case ShaderLanguage::FLOW_FOR: {
			r_text.append("for (");
			bool is_first = true;
			for (const Node *statement : p_flow->blocks[0]->statements) {
				// Each name comes as a declaration of its own.
				if (!is_first) {
					r_text.append(",");
				}
				if (statement->type == Node::TYPE_VARIABLE_DECLARATION) {
					_write_variable_declaration(static_cast<const ShaderLanguage::VariableDeclarationNode *>(statement), is_first, r_text);
				} else if (statement->type == Node::TYPE_ARRAY_DECLARATION) {
					_write_array_declaration(static_cast<const ShaderLanguage::ArrayDeclarationNode *>(statement), is_first, r_text);
				} else {
					_dump_node_code(statement, p_level, r_text);
				}
				is_first = false;
			}
			r_text.append(";");
			_dump_node_code(expressions[0], p_level, r_text);
			r_text.append(";");
			_dump_node_code(expressions[1], p_level, r_text);
			r_text.append(")");
			write_block(1);
			break;
		}
		case ShaderLanguage::FLOW_WHILE:
			write_head("while");
			write_block(0);
			break;
		case ShaderLanguage::FLOW_DO:
			r_text.append("do");
			write_block(0);
			// The block before it ended its line, so the closing "while" is indented anew.
			_indent(p_level, r_text);
			write_head("while");
			r_text.append(";");
			break;
		case ShaderLanguage::FLOW_SWITCH:
			write_head("switch");
			write_block(0);
			break;
		case ShaderLanguage::FLOW_CASE:
			r_text.append("case ");
			_dump_node_code(expressions[0], p_level, r_text);
			r_text.append(":");
			// The braces give each case a scope of its own, so two cases may declare the same
			// name.
			write_block(0);
			break;
		case ShaderLanguage::FLOW_DEFAULT:
			r_text.append("default:");
			write_block(0);
			break;
		case ShaderLanguage::FLOW_BREAK: r_text.append("break;"); break;
		case ShaderLanguage::FLOW_CONTINUE: r_text.append("continue;"); break;
		case ShaderLanguage::FLOW_DISCARD:
			// Writing the statement is also what reports its use: whoever registered a flag under
			// DISCARD finds it set after the dump. Without such an entry just the text is written.
			if (const auto *flag = hooks->usage_flag_targets.find("DISCARD")) {
				*flag->value() = true;
			}
			r_text.append("discard;");
			break;
	}
}

// Constants are no different: the language keeps them from being changed, also where GLSL wouldn't take them for constant.
void ShaderCompiler::_write_declared_type(ShaderLanguage::DataPrecision p_precision, ShaderLanguage::DataType p_type, TextBuffer &r_text) {
	_write_precision(p_precision, p_type, r_text);
	_write_type(p_type, r_text);
	r_text.append(" ");
}

// Leaves out the closing semicolon, because _write_block adds it for a statement of its own, and a
// for loop may have more names to follow.
void ShaderCompiler::_write_variable_declaration(
		const ShaderLanguage::VariableDeclarationNode *p_declaration, bool p_with_type, TextBuffer &r_text) {
	if (p_with_type) {
		_write_declared_type(p_declaration->precision, p_declaration->datatype, r_text);
	}
	const char *separator = "";
	for (const ShaderLanguage::VariableDeclarationNode::Declaration &declaration : p_declaration->declarations) {
		r_text.append(separator);
		r_text.append(make_identifier(declaration.name));
		if (declaration.initializer) {
			r_text.append("=");
			_dump_node_code(declaration.initializer, 0, r_text);
		}
		separator = ",";
	}
}

void ShaderCompiler::_write_array_declaration(
		const ShaderLanguage::ArrayDeclarationNode *p_declaration, bool p_with_type, TextBuffer &r_text) {
	if (p_with_type) {
		_write_declared_type(p_declaration->precision, p_declaration->datatype, r_text);
	}
	const char *separator = "";
	for (const ShaderLanguage::ArrayDeclarationNode::Declaration &declaration : p_declaration->declarations) {
		r_text.append(separator);
		r_text.append(make_identifier(declaration.name));
		r_text.append("[");
		r_text.append_int(declaration.size);
		r_text.append("]");
		if (!declaration.initializer.empty()) {
			r_text.append("=");
			// GLSL takes the values of an array through a constructor, so the type is repeated:
			// "float a[2]=float[2](" and then the values. The second number is the count of values
			// given, not the declared size.
			_write_type(p_declaration->datatype, r_text);
			r_text.append("[");
			r_text.append_int(declaration.initializer.size());
			r_text.append("](");
			_write_list(declaration.initializer, 0, r_text);
			r_text.append(")");
		}
		separator = ",";
	}
}
