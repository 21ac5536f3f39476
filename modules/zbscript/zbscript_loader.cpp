/*
 * Turns script files into QNRScript resources and writes them back as text. Loading reads from
 * p_path but gives the script the identity of p_original_path, and takes either the byte code or
 * the source branch by the ending of the file name. Saving stores the source code and may then
 * have the language reload the script.
 */
#include "modules/zbscript/zbscript_loader.h"

#include "core/files/file_access.h"
#include "modules/zbscript/zbscript_language.h"

Ref<Resource> ResourceFormatLoaderZBScript::load(const String &p_path, const String &p_original_path, Error *r_error) {
	if (r_error) {
		*r_error = ERR_FILE_CANT_OPEN;
	}
	// What can't be read or understood, the script reports itself.
	Ref<QNRScript> script;
	script.instance();
	// Compiled forms get their path before the code is loaded, and code that fails to load gives
	// no resource at all.
	if (p_path.ends_with(".qse") || p_path.ends_with(".qsc")) {
		script->set_script_path(p_original_path);
		script->set_path_while_loading(p_original_path);
		if (script->load_byte_code(p_path) != OK) {
			return Ref<Resource>();
		}
	} else {
		if (script->load_source_code(p_path) != OK) {
			return Ref<Resource>();
		}
		// The path is set before reload(), so that the script already has it while it compiles.
		script->set_script_path(p_original_path);
		script->set_path_while_loading(p_original_path);
		// A script that does not compile is loaded all the same, as an invalid one.
		script->reload();
	}
	// When the file is read again, the first script keeps the path.
	script->try_set_path(p_original_path);
	if (r_error) {
		*r_error = OK;
	}
	return script;
}

void ResourceFormatLoaderZBScript::get_recognized_extensions(List<String> *p_extensions) const {
	p_extensions->push_back("qs");
	p_extensions->push_back("qsc");
	p_extensions->push_back("qse");
}

bool ResourceFormatLoaderZBScript::handles_type(const String &p_type) const { return p_type == "Script" || p_type == "QNRScript"; }

String ResourceFormatLoaderZBScript::get_resource_type(const String &p_path) const {
	const String extension = p_path.get_extension().to_lower();
	return extension == "qs" || extension == "qsc" || extension == "qse" ? "QNRScript" : "";
}

void ResourceFormatLoaderZBScript::get_dependencies(const String &p_path, List<String> *p_dependencies, bool p_add_types) {
	const FileAccessRef file = FileAccess::open(p_path, FileAccess::READ);
	FAIL_IF(!file, "Cannot open file '" + p_path + "'.");
	const String source = file->get_as_utf8_string();
	ZBScriptParser parser;
	// The last argument makes the parser return right after the syntax, so base classes are not
	// resolved and types are not checked. A text with a syntax error yields no dependencies.
	if (source.empty() || parser.parse(source, p_path.get_base_dir(), true, p_path, false, nullptr, true) != OK) {
		return;
	}
	for (const String &dependency : parser.get_dependencies()) {
		p_dependencies->push_back(dependency);
	}
}

Error ResourceFormatSaverZBScript::save(const String &p_path, const Ref<Resource> &p_resource, uint32_t p_flags) {
	const Ref<QNRScript> sqscr = p_resource;
	FAIL_IF_V(sqscr.is_null(), ERR_INVALID_PARAMETER);
	Error err;
	const FileAccessRef file = FileAccess::open_to_replace(p_path, &err);
	FAIL_IF_V(err, err, "Cannot save script file '" + p_path + "'.");
	file->store_string(sqscr->get_source_code());
	file->close();
	// Asked only after closing, so that a failure while the file is being finished counts too. The
	// script is then not reloaded.
	if (file->get_error() != OK) {
		return ERR_CANT_CREATE;
	}
	if (ScriptServer::is_reload_scripts_on_save_enabled()) {
		ZBScriptLanguage::get_singleton()->reload_tool_script(sqscr, false);
	}
	return OK;
}

void ResourceFormatSaverZBScript::get_recognized_extensions(const Ref<Resource> &p_resource, List<String> *p_extensions) const {
	if (recognize(p_resource)) {
		p_extensions->push_back("qs");
	}
}

bool ResourceFormatSaverZBScript::recognize(const Ref<Resource> &p_resource) const {
	return Object::cast_to<QNRScript>(p_resource.ptr()) != nullptr;
}
