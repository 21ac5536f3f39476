/*
 * Loads ".shader" files into `Shader` resources and writes their code back as plain text. Reading
 * goes from bytes through a UTF-8 check to `set_code`; saving takes the text from `get_code` and
 * replaces the file.
 */
#include "scene/materials/resource_format_shader.h"

#include "core/files/file_access.h"
#include "scene/materials/shader.h"

Ref<Resource> ResourceFormatLoaderShader::load(const String &p_path, const String &p_original_path, Error *r_error) {
	Error discarded;
	// Lets the code below set the error without asking each time whether the caller wants it.
	Error &error = r_error ? *r_error : discarded;
	error = ERR_FILE_CANT_OPEN;
	Error read_error = OK;
	const Vector<uint8_t> bytes = FileAccess::get_file_as_array(p_path, &read_error);
	if (read_error != OK) {
		return Ref<Resource>();
	}
	// Not an empty shader instead: the next save would empty the file.
	String code;
	error = ERR_FILE_CORRUPT;
	// An empty file skips the parser and loads as a shader without code.
	FAIL_IF_V(!bytes.empty() && code.parse_utf8((const char *)bytes.ptr(), bytes.size()), Ref<Resource>(),
			"Shader '" + p_path + "' is not valid UTF-8.");
	Ref<Shader> shader(memnew(Shader));
	shader->set_code(code);
	error = OK;
	return shader;
}

String ResourceFormatLoaderShader::get_resource_type(const String &p_path) const {
	return p_path.get_extension().to_lower() == "shader" ? "Shader" : "";
}

Error ResourceFormatSaverShader::save(const String &p_path, const Ref<Resource> &p_resource, uint32_t p_flags) {
	const Ref<Shader> shader = p_resource;
	FAIL_IF_V(shader.is_null(), ERR_INVALID_PARAMETER);
	const String source = shader->get_code();
	Error err = OK;
	// The code was fetched before this, so the file is opened only once there is something to
	// write.
	const FileAccessRef file(FileAccess::open_to_replace(p_path, &err));
	FAIL_IF_V(err, err, "Cannot save shader '" + p_path + "'.");
	file->store_string(source);
	file->close();
	// Asked after closing, so that errors from the last writes count, too.
	return file->get_error() == OK ? OK : ERR_CANT_CREATE;
}

bool ResourceFormatSaverShader::recognize(const Ref<Resource> &p_resource) const {
	return p_resource.is_valid() && p_resource->get_class() == "Shader";
}

void ResourceFormatSaverShader::get_recognized_extensions(const Ref<Resource> &p_resource, List<String> *p_extensions) const {
	const Ref<Shader> shader = p_resource;
	// Generated shaders are not offered this format.
	if (shader.is_valid() && shader->has_source_text()) {
		p_extensions->push_back("shader");
	}
}
