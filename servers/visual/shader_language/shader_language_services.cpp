/*
 * These helpers serve the rest of the shader parser: they keep and print the first error, resolve
 * names and refuse types that the GLES2 renderer lacks. A failing step calls _record_error and its
 * callers just pass the failure up, so report_error can show the first cause under the numbered
 * source. Name lookup reads the shader's tables and the chain of blocks built so far, so its
 * answer depends on how far parsing has come.
 */
#include "core/text/print_string.h"
#include "servers/visual/shader_language/shader_language_types.h"
#include "servers/visual/visual_server.h"

void ShaderLanguage::report_error(const String &p_path) const {
	const Vector<String> lines = source.split("\n");
	for (int i = 0; i < lines.size(); ++i) {
		print_line(itos(i + 1) + " " + lines[i]);
	}
	err_print_error("", p_path.utf8().get_data(), error_line, error_str.utf8().get_data(), "");
}

// Keeps the first message, since later ones are mostly its consequences. The line is token_line,
// the place reading has reached. The returned Failure converts to what the caller returns, such as
// an Error, false or a null node.
ShaderLanguage::Failure ShaderLanguage::_record_error(const String &p_text) {
	if (!error_set) {
		error_set = true;
		error_line = token_line;
		error_str = p_text;
	}
	return Failure();
}

// Built-ins come first, then locals from the innermost block outwards, arguments, globals and last
// functions. r_identifier may be null when only the answer matters.
bool ShaderLanguage::_find_identifier(
		const BlockNode *p_block, const BuiltIns &p_builtin_types, const StringName &p_identifier, Identifier *r_identifier) const {
	Identifier ignored;
	Identifier &identifier = r_identifier ? *r_identifier : ignored;
	if (const BuiltIns::Element *built_in = p_builtin_types.find(p_identifier)) {
		identifier = { IDENTIFIER_KIND_BUILTIN, built_in->value().type, built_in->value().constant };
		return true;
	}
	if (p_block) {
		while (true) {
			if (const auto *variable = p_block->variables.find(p_identifier)) {
				const BlockNode::Variable &found = variable->value();
				identifier = { IDENTIFIER_KIND_LOCAL, found.type, found.is_const, found.array_size };
				return true;
			}
			// This is the function's outermost block. Its variables were searched just above, so
			// its arguments come next.
			if (p_block->parent_function) {
				break;
			}
			FAIL_IF_V(!p_block->parent_block, false);
			p_block = p_block->parent_block;
		}
		for (const FunctionNode::Argument &argument : p_block->parent_function->arguments) {
			if (argument.name == p_identifier) {
				identifier = { IDENTIFIER_KIND_ARGUMENT, argument.type };
				return true;
			}
		}
	}
	if (const auto *varying = shader->varyings.find(p_identifier)) {
		identifier = { IDENTIFIER_KIND_VARYING, varying->value().type, false, varying->value().array_size };
		return true;
	}
	if (const auto *uniform = shader->uniforms.find(p_identifier)) {
		identifier = { IDENTIFIER_KIND_UNIFORM, uniform->value().type };
		return true;
	}
	if (const auto *constant = shader->constants.find(p_identifier)) {
		identifier = { IDENTIFIER_KIND_CONSTANT, constant->value().type };
		return true;
	}
	const ShaderNode::Function *function = _find_function(p_identifier);
	if (function && function->source_callable) {
		identifier = { IDENTIFIER_KIND_FUNCTION, function->function->return_type };
		return true;
	}
	return false;
}

// The pointer leads into the shader's own list and is good only until that list changes.
ShaderLanguage::ShaderNode::Function *ShaderLanguage::_find_function(const StringName &p_name) const {
	ShaderNode::Function *functions = shader->functions.ptrw();
	for (int i = 0; i < shader->functions.size(); ++i) {
		if (functions[i].name == p_name) {
			return &functions[i];
		}
	}
	return nullptr;
}

// Asked anew each time: the project may change the renderer.
bool ShaderLanguage::_is_using_gles2() {
	const VisualServer *server = VisualServer::get_singleton();
	// Without a server the answer is false, so GLES3 types pass.
	return server && server->is_low_feature_renderer();
}

Error ShaderLanguage::_check_backend_datatype(DataType p_type) {
	// Both ranges depend on the order of DataType.
	const bool is_gles3_only = (p_type >= TYPE_UINT && p_type <= TYPE_UVEC4) || (p_type >= TYPE_ISAMPLER2D && p_type <= TYPE_USAMPLER3D);
	if (is_gles3_only && _is_using_gles2()) {
		_record_error(
				"\"" + get_datatype_name(p_type) + "\" type is only supported on the GLES3 backend, but your project is using GLES2.");
		return ERR_UNAVAILABLE;
	}
	return OK;
}
