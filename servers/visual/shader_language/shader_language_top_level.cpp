/*
 * Turns shader source into a tree below shader, one top-level declaration at a time.
 * compile_source() clears the state of the last run; _parse_top_level() then checks the
 * shader_type line and hands each later declaration to the method for its kind. These methods
 * share one token position, so each must leave it just behind its declaration. Names enter shader
 * as they are parsed, which lets later declarations use them and _check_new_name() refuse a
 * repeat. The first error ends the run.
 */
#include "servers/visual/shader_language/shader_language_types.h"

// Node pointers kept from an earlier compile dangle after this call, since the nodes in
// owned_nodes are freed. next lies inside the node, so the loop reads it before the node goes.
void ShaderLanguage::reset() {
	current_function_name = StringName();
	active_call_scope = CALL_SCOPE_GLOBAL;
	nesting = 0;
	expression_list.clear();
	completion_kind = COMPLETE_NOTHING;
	completion_block = nullptr;
	completion_function = StringName();

	token_position = 0;
	token_line = 1;
	last_token = Token();
	last_token_begin = -1;
	error_set = false;
	error_line = 0;
	error_str = String();

	shader = nullptr;
	while (Node *node = owned_nodes) {
		owned_nodes = node->next;
		memdelete(node);
	}
}

Error ShaderLanguage::compile_source(const String &p_code, const Map<StringName, FunctionInfo> &p_functions,
		const Vector<StringName> &p_render_modes, const Set<String> &p_shader_types) {
	reset();
	source = p_code;
	shader = _new_node<ShaderNode>();
	return _parse_top_level(p_functions, p_render_modes, p_shader_types);
}

String ShaderLanguage::_format_shader_type_list(const Set<String> &p_shader_types) {
	Vector<String> names;
	for (const String &type : p_shader_types) {
		names.push_back("'" + type + "'");
	}
	return String(", ").join(names);
}

Error ShaderLanguage::_parse_top_level(
		const FunctionInfos &p_functions, const Vector<StringName> &p_render_modes, const Set<String> &p_shader_types) {
	const String valid_types = "Valid types are: " + _format_shader_type_list(p_shader_types);
	if (_read_token().type != TK_SHADER_TYPE) {
		return _record_error("Expected 'shader_type' at the beginning of shader. " + valid_types);
	}
	Token token = _read_token();
	if (token.type != TK_IDENTIFIER) {
		return _record_error("Expected identifier after 'shader_type', indicating type of shader. " + valid_types);
	}
	if (!p_shader_types.has(token.text)) {
		return _record_error("Invalid shader type. " + valid_types);
	}
	if (!_expect(TK_SEMICOLON, "Expected ';' after 'shader_type <type>'.")) {
		return ERR_PARSE_ERROR;
	}

	// reset() leaves these alone, and the indices _parse_uniform() takes from them must start at 0
	// for each source.
	value_count = texture_count = 0;
	while (true) {
		token = _read_token();
		Error err = OK;
		// Only the end of the source leaves with OK, so nothing need follow the shader_type line.
		// The token is already consumed: _parse_interface() learns the keyword from its flag, and
		// _parse_constant_or_function() gets the token itself, which may be const, a precision or
		// the type.
		switch (token.type) {
			case TK_EOF: return OK;
			case TK_RENDER_MODE: err = _parse_render_modes(p_render_modes); break;
			case TK_UNIFORM:
			case TK_VARYING: err = _parse_interface(p_functions, token.type == TK_UNIFORM); break;
			default: err = _parse_constant_or_function(p_functions, token); break;
		}
		if (err != OK) {
			return err;
		}
	}
}

// Takes 'unshaded, cull_back;' in two rounds, as a ',' starts another and the ';' ends the list.
// At least one mode is needed.
Error ShaderLanguage::_parse_render_modes(const Vector<StringName> &p_render_modes) {
	while (true) {
		StringName mode;
		_read_completable_identifier(nullptr, COMPLETE_RENDER_MODE, mode);
		if (!mode) {
			return _record_error("Expected identifier for render mode");
		}
		if (!p_render_modes.has(mode)) {
			return _record_error("Invalid render mode: '" + mode + "'");
		}
		// Catches repeats across several render_mode statements too, as they add to the same list.
		// Just equal names clash: blend_mix beside blend_add passes.
		if (shader->render_modes.has(mode)) {
			return _record_error("Duplicate render mode: '" + mode + "'");
		}
		shader->render_modes.push_back(mode);
		const Token token = _read_token();
		if (token.type == TK_SEMICOLON) {
			return OK;
		}
		if (token.type != TK_COMMA) {
			return _record_error("Unexpected token: " + describe_token(token));
		}
	}
}

// A mode may lack some of these stages, so a failed find() is skipped. One stage with the name is
// enough to reserve it for the whole source, as a global of that name would compete with the
// built-in inside the stage's function.
bool ShaderLanguage::_is_stage_builtin(const FunctionInfos &p_functions, const StringName &p_name) {
	for (const char *stage : { "vertex", "fragment", "light" }) {
		const auto *function = p_functions.find(stage);
		if (function && function->value().built_ins.has(p_name)) {
			return true;
		}
	}
	return false;
}

// Whether the top level may declare the name.
bool ShaderLanguage::_check_new_name(const FunctionInfos &p_functions, const StringName &p_name) {
	// The null block and empty BuiltIns leave just global names to search, so the built-ins of the
	// stages are asked for separately. A clash is recorded here, and callers only pass on
	// ERR_PARSE_ERROR.
	return (!_find_identifier(nullptr, BuiltIns(), p_name) && !_is_stage_builtin(p_functions, p_name)) ||
			_record_error("Redefinition of '" + p_name + "'");
}

// Reads what uniforms and varyings share, in fixed order: interpolation, precision, type and name,
// as in 'varying flat highp vec3 v'. The name is checked before the rest is parsed, so a repeat is
// reported ahead of a bad hint or array size.
Error ShaderLanguage::_parse_interface(const FunctionInfos &p_functions, bool p_is_uniform) {
	Token token = _read_token();
	DataInterpolation interpolation = INTERPOLATION_SMOOTH;
	if (token.type == TK_INTERPOLATION_FLAT || token.type == TK_INTERPOLATION_SMOOTH) {
		interpolation = token.type == TK_INTERPOLATION_FLAT ? INTERPOLATION_FLAT : INTERPOLATION_SMOOTH;
		token = _read_token();
	}
	const DataPrecision precision = _take_precision(token);
	if (!_is_type(token)) {
		return _record_error("Expected datatype. ");
	}
	const DataType type = _get_type(token);
	if (type == TYPE_VOID) {
		return _record_error("void datatype not allowed here");
	}
	// Relies on the order of DataType: float, the vec and the mat types lie side by side, with
	// bool and the integer types below and the samplers above.
	if (!p_is_uniform && (type < TYPE_FLOAT || type > TYPE_MAT4)) {
		return _record_error("Invalid type for varying, only float,vec2,vec3,vec4,mat2,mat3,mat4 or array of these types allowed.");
	}
	const Token name = _read_token();
	if (name.type != TK_IDENTIFIER) {
		return _record_error("Expected identifier!");
	}
	if (!_check_new_name(p_functions, name.text)) {
		return ERR_PARSE_ERROR;
	}
	return p_is_uniform ? _parse_uniform(name.text, type, precision) : _parse_varying(name.text, { type, interpolation, precision });
}

// p_varying is a copy that lacks just the array size. 'varying vec2 uv[3];' stores 3; without
// brackets the size keeps its default. An unusable size comes back as 0.
Error ShaderLanguage::_parse_varying(const StringName &p_name, ShaderNode::Varying p_varying) {
	const TokenType type = _read_token().type;
	if (type == TK_BRACKET_OPEN) {
		p_varying.array_size = _get_array_size(_read_token());
		if (p_varying.array_size == 0) {
			return _record_error("Expected single integer constant > 0");
		}
		if (!_expect(TK_BRACKET_CLOSE, "Expected ']'") || !_expect(TK_SEMICOLON, "Expected ';'")) {
			return ERR_PARSE_ERROR;
		}
	} else if (type != TK_SEMICOLON) {
		return _record_error("Expected ';' or '['");
	}
	shader->varyings.insert(p_name, p_varying);
	return OK;
}

// Values and samplers are numbered apart, in source order: a float, a sampler2D and a vec4 get
// value index 0, texture index 0 and value index 1. The index that doesn't apply keeps its
// default.
Error ShaderLanguage::_parse_uniform(const StringName &p_name, DataType p_type, DataPrecision p_precision) {
	ShaderNode::Uniform uniform;
	uniform.type = p_type;
	uniform.precision = p_precision;
	if (is_sampler_type(p_type)) {
		uniform.texture_index = texture_count++;
		if (_check_backend_datatype(p_type) != OK) {
			return ERR_PARSE_ERROR;
		}
	} else {
		uniform.value_index = value_count++;
	}

	// The hint comes before the default value, as in ': hint_range(0, 1) = 0.5'. Each optional
	// part ends by reading a new token, so the last check sees what should be the ';'.
	Token token = _read_token();
	if (token.type == TK_COLON) {
		const Error err = _parse_hint(uniform);
		if (err != OK) {
			return err;
		}
		token = _read_token();
	}
	if (token.type == TK_OP_ASSIGN) {
		const Node *value = _parse_reduced_expression(nullptr, BuiltIns());
		if (!value) {
			return ERR_PARSE_ERROR;
		}
		if (value->type != Node::TYPE_CONSTANT) {
			return _record_error("Expected constant expression after '='");
		}
		const ConstantNode *constant = static_cast<const ConstantNode *>(value);
		// Sized first, since _cast_constant() writes through a bare pointer and can't grow the
		// vector.
		uniform.default_value.resize(constant->values.size());
		if (!_cast_constant(constant, p_type, uniform.default_value.ptrw())) {
			return _record_error("Can't convert constant to " + get_datatype_name(p_type));
		}
		token = _read_token();
	}
	shader->uniforms.insert(p_name, uniform);
	return token.type == TK_SEMICOLON ? OK : Error(_record_error("Expected ';'"));
}

// Runs with the ':' consumed. Color and range hints check their own types and return at once; the
// texture hints break out to the shared sampler check at the end.
Error ShaderLanguage::_parse_hint(ShaderNode::Uniform &r_uniform) {
	using Uniform = ShaderNode::Uniform;
	switch (_read_token().type) {
		case TK_HINT_COLOR:
			if (r_uniform.type != TYPE_VEC4) {
				return _record_error("Color hint is for vec4 only");
			}
			r_uniform.hint = Uniform::HINT_COLOR;
			return OK;
		case TK_HINT_RANGE:
			if (r_uniform.type != TYPE_FLOAT && r_uniform.type != TYPE_INT) {
				return _record_error("Range hint is for float and int only");
			}
			r_uniform.hint = Uniform::HINT_RANGE;
			return _parse_range(r_uniform);
		case TK_HINT_ALBEDO_TEXTURE: r_uniform.hint = Uniform::HINT_ALBEDO; break;
		case TK_HINT_BLACK_ALBEDO_TEXTURE: r_uniform.hint = Uniform::HINT_BLACK_ALBEDO; break;
		case TK_HINT_NORMAL_TEXTURE: r_uniform.hint = Uniform::HINT_NORMAL; break;
		case TK_HINT_BLACK_TEXTURE: r_uniform.hint = Uniform::HINT_BLACK; break;
		case TK_HINT_WHITE_TEXTURE: r_uniform.hint = Uniform::HINT_WHITE; break;
		case TK_HINT_ANISO_TEXTURE: r_uniform.hint = Uniform::HINT_ANISO; break;
		default: return _record_error("Expected valid type hint after ':'.");
	}
	return is_sampler_type(r_uniform.type) ? OK : Error(_record_error("This hint is only for sampler types"));
}

// Reads '(min, max)' or '(min, max, step)' into hint_range. For an int, '(-2, 5)' gives -2, 5 and
// a step of 1; for a float without a step the third value keeps its default. The minus sign is a
// token of its own, which read_limit takes for the two limits but which the step may not have.
Error ShaderLanguage::_parse_range(ShaderNode::Uniform &r_uniform) {
	const auto read_limit = [this](float &r_limit, const char *p_no_number) {
		Token token = _read_token();
		const float sign = token.type == TK_OP_SUB ? -1 : 1;
		if (token.type == TK_OP_SUB) {
			token = _read_token();
		}
		r_limit = sign * float(token.constant);
		return token.type == TK_REAL_CONSTANT || token.type == TK_INT_CONSTANT || _record_error(p_no_number);
	};
	float *range = r_uniform.hint_range;
	if (!_expect(TK_PARENTHESIS_OPEN, "Expected '(' after hint_range") || !read_limit(range[0], "Expected integer constant") ||
			!_expect(TK_COMMA, "Expected ',' after integer constant") || !read_limit(range[1], "Expected integer constant after ','")) {
		return ERR_PARSE_ERROR;
	}
	Token token = _read_token();
	if (token.type == TK_COMMA) {
		token = _read_token();
		if (token.type != TK_REAL_CONSTANT && token.type != TK_INT_CONSTANT) {
			return _record_error("Expected integer constant after ','");
		}
		range[2] = float(token.constant);
		token = _read_token();
	} else if (r_uniform.type == TYPE_INT) {
		range[2] = 1;
	}
	return token.type == TK_PARENTHESIS_CLOSE ? OK : Error(_record_error("Expected ','"));
}

// A '(' behind the name is what tells a function from a constant, so both are read alike up to
// there.
Error ShaderLanguage::_parse_constant_or_function(const FunctionInfos &p_functions, Token p_token) {
	DeclaredType declared;
	if (p_token.type == TK_CONST) {
		declared.is_const = true;
		p_token = _read_token();
	}
	declared.precision = _take_precision(p_token);
	if (!_is_type(p_token)) {
		return _record_error("Expected constant, function, uniform or varying ");
	}
	declared.type = _get_type(p_token);
	if (is_sampler_type(declared.type)) {
		return _record_error("Invalid data type for constants or function return (samplers not allowed)");
	}
	// Looks one token ahead for a '[' to give a clear message, then steps back so that the name
	// can be read with completion.
	const TokenPosition begin = _save_position();
	if (_read_token().type == TK_BRACKET_OPEN) {
		return _record_error("Cannot use arrays as return types");
	}
	_restore_position(begin);
	StringName name;
	_read_completable_identifier(nullptr, COMPLETE_STAGE_FUNCTION, name);
	if (!name) {
		return _record_error("Expected function name after datatype");
	}
	if (!_check_new_name(p_functions, name)) {
		return ERR_PARSE_ERROR;
	}
	p_token = _read_token();
	if (p_token.type == TK_PARENTHESIS_OPEN) {
		return _parse_function(p_functions, declared, name);
	}
	if (declared.type == TYPE_VOID) {
		return _record_error("Expected '(' after function identifier");
	}
	return _parse_constants(p_functions, declared, name, p_token);
}

// Starts at the token behind the first name; p_name and p_token then move along the list. In
// 'const float A = 1.0, B = A * 2.0;' A is stored before the value of B is parsed, so B can use
// it.
Error ShaderLanguage::_parse_constants(const FunctionInfos &p_functions, const DeclaredType &p_declared, StringName p_name, Token p_token) {
	while (true) {
		if (p_token.type != TK_OP_ASSIGN) {
			return _record_error("Expected initialization of constant");
		}
		if (!p_declared.is_const) {
			return _record_error("Expected 'const' keyword before constant definition");
		}
		Node *value = _parse_reduced_expression(nullptr, BuiltIns());
		if (!value || !_check_initializer(value, p_declared, "Expected constant expression after '='")) {
			return ERR_PARSE_ERROR;
		}
		const ShaderNode::Constant constant = { p_name, p_declared.type, p_declared.precision, value };
		// The map finds a constant by name, while the vector keeps source order, in which a value
		// may build on earlier ones.
		shader->constants.insert(p_name, constant);
		shader->ordered_constants.push_back(constant);

		p_token = _read_token();
		if (p_token.type == TK_SEMICOLON) {
			return OK;
		}
		if (p_token.type != TK_COMMA) {
			return _record_error("Expected ',' or ';' after constant");
		}
		p_token = _read_token();
		if (p_token.type != TK_IDENTIFIER) {
			return _record_error("Expected identifier after type");
		}
		p_name = p_token.text;
		if (!_check_new_name(p_functions, p_name)) {
			return ERR_PARSE_ERROR;
		}
		p_token = _read_token();
	}
}

// A name found in p_functions makes a stage function, which sees that stage's built-ins, takes no
// arguments and returns void. Another name makes a helper, with no built-ins and no discard.
Error ShaderLanguage::_parse_function(const FunctionInfos &p_functions, const DeclaredType &p_declared, const StringName &p_name) {
	const auto *stage = p_functions.find(p_name);
	const BuiltIns no_builtins;
	const BuiltIns &builtin_types = stage ? stage->value().built_ins : no_builtins;

	FunctionNode *function = _new_node<FunctionNode>();
	function->name = p_name;
	function->return_type = p_declared.type;
	function->return_precision = p_declared.precision;
	function->can_discard = stage && stage->value().can_discard;
	function->body = _new_node<BlockNode>();
	function->body->parent_function = function;
	// Before the body is read, so that a call of itself is recognised there.
	shader->functions.push_back({ p_name, function, {}, !stage });

	const Error err = _parse_parameters(p_functions, builtin_types, function);
	if (err != OK) {
		return err;
	}
	if (stage && !function->arguments.empty()) {
		return _record_error("Function '" + p_name + "' expects no arguments.");
	}
	if (stage && function->return_type != TYPE_VOID) {
		return _record_error("Function '" + p_name + "' must be of void return type.");
	}
	if (!_expect(TK_CURLY_BRACKET_OPEN, "Expected '{' to begin function")) {
		return ERR_PARSE_ERROR;
	}
	// Set just while the body is parsed. After an error it stays until reset().
	current_function_name = p_name;
	const Error body_err = _parse_statement_block(function->body, builtin_types, false, false, false);
	if (body_err != OK) {
		return body_err;
	}
	// One return somewhere in the body is enough, even inside a single if; not each path is
	// checked.
	if (function->return_type != TYPE_VOID && _block_has_flow_op(function->body, FLOW_RETURN) != OK) {
		return _record_error("Expected at least one return statement in a non-void function.");
	}
	current_function_name = StringName();
	return OK;
}

// Starts behind the '('. An empty list is accepted at once, but a ',' must be followed by another
// parameter: '(float a,)' fails at the ')' for want of a type.
Error ShaderLanguage::_parse_parameters(const FunctionInfos &p_functions, const BuiltIns &p_builtin_types, FunctionNode *p_function) {
	Token token = _read_token();
	if (token.type == TK_PARENTHESIS_CLOSE) {
		return OK;
	}
	while (true) {
		FunctionNode::Argument argument;
		// The distance from TK_IN is the qualifier, so these tokens must lie side by side in the
		// order of ArgumentQualifier.
		if (token.type >= TK_IN && token.type <= TK_INOUT) {
			argument.qualifier = ArgumentQualifier(token.type - TK_IN);
			token = _read_token();
		}
		argument.precision = _take_precision(token);
		if (!_is_type(token)) {
			return _record_error("Expected a valid datatype for argument");
		}
		argument.type = _get_type(token);
		if (_check_backend_datatype(argument.type) != OK) {
			return ERR_PARSE_ERROR;
		}
		if (argument.type == TYPE_VOID) {
			return _record_error("void not allowed in argument");
		}
		token = _read_token();
		if (token.type == TK_BRACKET_OPEN) {
			return _record_error("Arrays as parameters are not implemented yet");
		}
		if (token.type != TK_IDENTIFIER) {
			return _record_error("Expected identifier for argument name");
		}
		argument.name = token.text;
		Identifier found;
		// The still empty body serves as the scope. A parameter may share its name with a
		// function, but not with another identifier found, nor with a built-in of one of the
		// stages, even in a helper.
		if ((_find_identifier(p_function->body, p_builtin_types, argument.name, &found) && found.kind != IDENTIFIER_KIND_FUNCTION) ||
				_is_stage_builtin(p_functions, argument.name)) {
			return _record_error("Redefinition of '" + argument.name + "'");
		}
		p_function->arguments.push_back(argument);

		token = _read_token();
		if (token.type == TK_PARENTHESIS_CLOSE) {
			return OK;
		}
		if (token.type == TK_BRACKET_OPEN) {
			return _record_error("Arrays as parameters are not implemented yet");
		}
		if (token.type != TK_COMMA) {
			return _record_error("Expected ',' or ')' after identifier");
		}
		token = _read_token();
	}
}

// Searches nested blocks and, through _flow_has_flow_op(), the blocks of control flow statements.
// OK means found, so results are compared with OK and not tested as truth. An empty block gives
// FAILED.
Error ShaderLanguage::_block_has_flow_op(const BlockNode *p_block, FlowOperation p_operation) {
	for (const Node *statement : p_block->statements) {
		if (statement->type == Node::TYPE_BLOCK && _block_has_flow_op(static_cast<const BlockNode *>(statement), p_operation) == OK) {
			return OK;
		}
		if (statement->type == Node::TYPE_CONTROL_FLOW &&
				_flow_has_flow_op(static_cast<const ControlFlowNode *>(statement), p_operation) == OK) {
			return OK;
		}
	}
	return FAILED;
}

// For 'if (a) { return b; }' the if itself doesn't match FLOW_RETURN, but the return in its block
// does.
Error ShaderLanguage::_flow_has_flow_op(const ControlFlowNode *p_flow, FlowOperation p_operation) {
	if (p_flow->operation == p_operation) {
		return OK;
	}
	for (const BlockNode *block : p_flow->blocks) {
		if (_block_has_flow_op(block, p_operation) == OK) {
			return OK;
		}
	}
	return FAILED;
}
