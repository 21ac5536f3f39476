/*
 * Builds OpenGL programs out of a template, a set of conditionals and optional custom code, and
 * keeps them in version_map under a key of the last two. First init cuts the template at its
 * markers; _bind_requested then takes over the requested key, has get_current_version find or
 * build the program, and puts it to use. Custom code carries a count that rises with each change,
 * and a program built at another count is rebuilt when it is next asked for. Uniform values are
 * sent only while this shader is the active one, since OpenGL applies them to the program in use.
 */
#include "drivers/gles_common/shader_gles.h"

#include "core/text/print_string.h"
#include "servers/visual/shader_language/shader_language_types.h"

// Shared by all shaders, as OpenGL has just one program in use at a time.
ShaderGLES *ShaderGLES::active = nullptr;

// At the markers, which stand on lines of their own. One that is missing leaves the rest in one piece, and the later pieces empty.
template <size_t N>
static void _cut(std::string_view p_text, const char *const (&p_markers)[N], std::string_view (&r_pieces)[N + 1]) {
	for (size_t i = 0; i < N; ++i) {
		// The search starts behind the previous marker, so the markers must be listed in the order
		// in which the template has them.
		const size_t marker = p_text.find(p_markers[i]);
		if (marker == std::string_view::npos) {
			r_pieces[i] = p_text;
			return;
		}
		// The line before it may be a directive: it keeps its end.
		r_pieces[i] = p_text.substr(0, marker + 1);
		// In "a\nMATERIAL_UNIFORMS\nb" the marker is found at 1: the piece becomes "a\n" and the
		// rest "\nb". Code put between them so has its lines to itself.
		p_text.remove_prefix(marker + strlen(p_markers[i]));
	}
	r_pieces[N] = p_text;
}

// The view doesn't own its characters, so the CharString must outlive it and stay unchanged. A
// temporary won't do.
static std::string_view _view(const CharString &p_text) { return std::string_view(p_text.get_data(), p_text.length()); }

// Joins the pieces before it splits them into lines, because a piece may end in the middle of one.
// The numbers start at 1 and run through the whole text.
static void _display_error_with_code(const String &p_error, const LocalVector<std::string_view> &p_source) {
	String text;
	for (const std::string_view piece : p_source) {
		text += String::utf8(piece.data(), int(piece.size()));
	}
	const Vector<String> lines = text.split("\n");
	for (int i = 0; i < lines.size(); ++i) {
		print_line(itos(i + 1) + ": " + lines[i]);
	}
	PRINT_ERROR(p_error);
}

ShaderGLES::~ShaderGLES() { finish(); }

// Only names that end in "GLES" take the suffix of the dialect: with "3" as the suffix,
// "CopyShaderGLES" would become "CopyShaderGLES3".
String ShaderGLES::get_shader_name() const {
	const String name = program->name;
	return name.ends_with("GLES") ? name + dialect->suffix : name;
}

// Needs the program and the dialect to be set, and refuses to run while a version is current.
// After finish it can run again.
void ShaderGLES::init() {
	FAIL_IF(version);
	conditional_version = VersionKey();
	new_conditional_version = VersionKey();
	conditional_count = int(program->conditionals.size());
	uniform_count = int(program->uniforms.size());
	// Three markers give four pieces, and the four of the fragment shader give five. The pieces
	// are views into the template, whose text must therefore stay in place as long as programs are
	// built.
	_cut(program->vertex, { "\nMATERIAL_UNIFORMS", "\nVERTEX_SHADER_GLOBALS", "\nVERTEX_SHADER_CODE" }, vertex_code);
	_cut(program->fragment, { "\nMATERIAL_UNIFORMS", "\nFRAGMENT_SHADER_GLOBALS", "\nLIGHT_SHADER_CODE", "\nFRAGMENT_SHADER_CODE" },
			fragment_code);
	// _look_up_names needs this to place the samplers that are counted from the end.
	gl::GetIntegerv(dialect->unit_count, &unit_count);
}

// Deletes the programs but keeps the custom code, so its ids remain known. The version pointer
// leads into version_map and has to be dropped along with the entries. Deleting needs a current
// OpenGL context, also when the destructor is what calls this.
void ShaderGLES::finish() {
	for (auto &[key, built] : version_map) {
		_delete_version(built);
	}
	version_map.clear();
	version = nullptr;
	if (active == this) {
		active = nullptr;
	}
}

void ShaderGLES::_unbind() {
	gl::UseProgram(0);
	active = nullptr;
}

// Checking the program alone is enough, because _build creates the shaders only after it has got a
// program. The zeros let a second call pass without doing anything.
void ShaderGLES::_delete_version(Version &p_version) {
	if (p_version.id) {
		gl::DeleteShader(p_version.vert_id);
		gl::DeleteShader(p_version.frag_id);
		gl::DeleteProgram(p_version.id);
	}
	p_version.id = p_version.vert_id = p_version.frag_id = 0;
	p_version.ok = false;
}

bool ShaderGLES::_bind_requested() {
	// Has to come first, because get_current_version and _build both read the key from here.
	conditional_version = new_conditional_version;
	version = get_current_version();
	if (!is_version_valid()) {
		_unbind();
		FAIL_IF_V(!version, false);
		return false;
	}
	gl::UseProgram(version->id);
	active = this;
	// Uniform values belong to a program object, so those sent to the previous one don't carry
	// over.
	uniforms_dirty = true;
	return true;
}

// Finds the program for the current key, rebuilds it if its custom code has changed, or builds it
// for the first time. A version that failed is returned as it is while its code stays the same, so
// callers have to look at ok as well as at the pointer.
ShaderGLES::Version *ShaderGLES::get_current_version() {
	const bool is_custom = conditional_version.code_version != 0;
	CustomCode *cc = is_custom ? custom_code_map.getptr(conditional_version.code_version) : nullptr;
	Version *found = version_map.getptr(conditional_version);
	if (found) {
		if (!is_custom) {
			return found;
		}
		FAIL_AS_V("Condition \"!cc\" is true. Returned: _v", !cc, found);
		// A program built at count 2 of code that is now at 3 is deleted and built again in the
		// same entry.
		if (found->code_version == cc->version) {
			return found;
		}
		_delete_version(*found);
	} else {
		// Checked before the entry is made, so that an unknown id doesn't leave an empty version
		// in the map.
		FAIL_IF_V(is_custom && !custom_code_map.has(conditional_version.code_version), 0);
		found = &version_map[conditional_version];
		found->uniform_location.resize(uniform_count);
	}
	if (cc) {
		found->code_version = cc->version;
		// Noted even if the build then fails, so that free_custom_shader can find the entry again
		// by its key.
		cc->versions.insert(conditional_version.version);
	}
	found->ok = _build(*found, cc);
	if (!found->ok) {
		// The failed version stays listed, so that it isn't tried again before its code changes.
		_delete_version(*found);
		FAIL_NOW_V(0);
	}
	return found;
}

// On failure it leaves behind whatever objects it has created, and the caller deletes them. The
// head is common to both shaders, and the pieces of custom code go where the markers were.
bool ShaderGLES::_build(Version &p_version, const CustomCode *p_code) {
	// GLSL wants its version directive before anything else but comments and blanks.
	Source head = { dialect->version };
	for (const CharString &define : custom_defines) {
		head.push_back(_view(define));
		head.push_back("\n");
	}
	for (int i = 0; i < conditional_count; ++i) {
		// Bit i stands for conditional i: a version of 5, binary 101, defines the conditionals 0
		// and 2.
		if (conditional_version.version >> i & 1) {
			head.push_back("#define ");
			head.push_back(program->conditionals[i]);
			head.push_back("\n");
		}
	}
	if (p_code) {
		for (const CharString &define : p_code->custom_defines) {
			// No line feed is added here, unlike for the shader's own defines above, so these must
			// bring their own.
			head.push_back(_view(define));
		}
	}
	head.push_back(dialect->declarations);

	// Without custom code its pieces are empty and the template's pieces follow one another
	// directly. It is static because the views must stay valid until the shaders are compiled.
	static const CustomCode NO_CODE;
	const CustomCode &code = p_code ? *p_code : NO_CODE;
	Source vertex = head;
	for (const std::string_view piece : { vertex_code[0], _view(code.uniforms), vertex_code[1], _view(code.vertex_globals), vertex_code[2],
				 _view(code.vertex), vertex_code[3] }) {
		vertex.push_back(piece);
	}
	Source fragment = head;
	for (const std::string_view piece : { fragment_code[0], _view(code.uniforms), fragment_code[1], _view(code.fragment_globals),
				 fragment_code[2], _view(code.light), fragment_code[3], _view(code.fragment), fragment_code[4] }) {
		fragment.push_back(piece);
	}

	p_version.id = gl::CreateProgram();
	FAIL_IF_V(p_version.id == 0, false);
	p_version.vert_id = gl::CreateShader(GL_VERTEX_SHADER);
	p_version.frag_id = gl::CreateShader(GL_FRAGMENT_SHADER);
	String error = _compile(p_version.vert_id, vertex);
	if (!error.empty()) {
		_display_error_with_code(get_shader_name() + ": Vertex Program Compilation Failed:\n" + error, vertex);
		return false;
	}
	error = _compile(p_version.frag_id, fragment);
	if (!error.empty()) {
		error = get_shader_name() + ": Fragment Program Compilation Failed:\n" + error;
	} else {
		error = _link(p_version);
		if (!error.empty()) {
			error = get_shader_name() + ": Program LINK FAILED:\n" + error;
		}
	}
	if (!error.empty()) {
		_display_error_with_code(error, fragment);
		PRINT_ERROR(error);
		return false;
	}
	// Locations exist only once the program is linked.
	_look_up_names(p_version, p_code);
	return true;
}

// What the driver tells and a line feed, so that it is never empty.
template <typename F>
static String _read_log(GLint p_length, F p_read) {
	LocalVector<char> log;
	// One character more than is asked for leaves room for the closing zero. If the driver gives
	// no length, 4096 characters are tried in case it has something to tell after all.
	log.resize((p_length > 0 ? p_length : 4096) + 1);
	p_read(GLsizei(log.size() - 1), log.ptr());
	return String::utf8(log.ptr()) + "\n";
}

// What went wrong, or nothing.
String ShaderGLES::_compile(GLuint p_shader, const Source &p_source) {
	LocalVector<const char *> texts;
	LocalVector<GLint> lengths;
	for (const std::string_view piece : p_source) {
		if (!piece.empty()) {
			texts.push_back(piece.data());
			lengths.push_back(GLint(piece.size()));
		}
	}
	// The lengths are passed along because the pieces are cut out of longer texts and don't end in
	// a zero.
	gl::ShaderSource(p_shader, GLsizei(texts.size()), texts.ptr(), lengths.ptr());
	gl::CompileShader(p_shader);
	GLint status = GL_FALSE;
	gl::GetShaderiv(p_shader, GL_COMPILE_STATUS, &status);
	if (status) {
		return String();
	}
	GLint length = 0;
	gl::GetShaderiv(p_shader, GL_INFO_LOG_LENGTH, &length);
	return _read_log(length, [&](GLsizei p_size, char *r_log) { gl::GetShaderInfoLog(p_shader, p_size, nullptr, r_log); });
}

// What went wrong, or nothing.
String ShaderGLES::_link(const Version &p_version) {
	gl::AttachShader(p_version.id, p_version.frag_id);
	gl::AttachShader(p_version.id, p_version.vert_id);
	// Attribute locations and feedback varyings take effect at the next link, so both must be set
	// before LinkProgram.
	for (const ShaderProgram::Binding &attribute : program->attributes) {
		gl::BindAttribLocation(p_version.id, attribute.index, attribute.name);
	}
	LocalVector<const char *> feedback;
	for (const ShaderProgram::Binding &varying : program->feedback) {
		// A negative index means that the varying is captured in any case. An index of 2 asks for
		// bit 2 of the version, since a varying that the program doesn't declare would make the
		// link fail.
		if (varying.index < 0 || conditional_version.version >> varying.index & 1) {
			feedback.push_back(varying.name);
		}
	}
	if (!feedback.empty()) {
		gl::TransformFeedbackVaryings(p_version.id, GLsizei(feedback.size()), feedback.ptr(), GL_INTERLEAVED_ATTRIBS);
	}
	gl::LinkProgram(p_version.id);
	GLint status = GL_FALSE;
	gl::GetProgramiv(p_version.id, GL_LINK_STATUS, &status);
	if (status) {
		return String();
	}
	GLint length = 0;
	gl::GetProgramiv(p_version.id, GL_INFO_LOG_LENGTH, &length);
	return _read_log(length, [&](GLsizei p_size, char *r_log) { gl::GetProgramInfoLog(p_version.id, p_size, nullptr, r_log); });
}

void ShaderGLES::_look_up_names(Version &p_version, const CustomCode *p_code) {
	// Uniform1i writes to the program in use, so this one has to be in use while the samplers get
	// their units.
	gl::UseProgram(p_version.id);
	for (int i = 0; i < uniform_count; ++i) {
		p_version.uniform_location[i] = gl::GetUniformLocation(p_version.id, program->uniforms[i]);
	}
	for (const ShaderProgram::Binding &sampler : program->samplers) {
		const GLint location = gl::GetUniformLocation(p_version.id, sampler.name);
		if (location >= 0) {
			// Negative indices count back from the last unit: with 16 units, -1 becomes 15.
			gl::Uniform1i(location, sampler.index < 0 ? sampler.index + unit_count : sampler.index);
		}
	}
	for (const ShaderProgram::Binding &block : program->blocks) {
		if (!gl::GetUniformBlockIndex) {
			// The words of `vertex_words.glsl` made single uniforms of them.
			break;
		}
		const GLuint index = gl::GetUniformBlockIndex(p_version.id, block.name);
		if (index != GL_INVALID_INDEX) {
			gl::UniformBlockBinding(p_version.id, index, block.index);
		}
	}
	p_version.texture_uniform_locations.clear();
	if (p_code) {
		for (int i = 0; i < p_code->texture_uniforms.size(); ++i) {
			const CharString name = String(p_code->texture_uniforms[i]).ascii();
			const GLint location = gl::GetUniformLocation(p_version.id, name.get_data());
			// Kept even when it is -1, so that the positions match those in texture_uniforms.
			// OpenGL ignores a value sent to -1.
			p_version.texture_uniform_locations.push_back(location);
			gl::Uniform1i(location, i + base_material_tex_index);
		}
	}
	p_version.value_locations.clear();
	if (p_code) {
		for (int i = 0; i < p_code->values.size(); ++i) {
			const CharString name = String(p_code->values[i].name).ascii();
			// Stays in step with the values of the custom code, as send_values uses one index for
			// both.
			p_version.value_locations.push_back(gl::GetUniformLocation(p_version.id, name.get_data()));
		}
	}
	gl::UseProgram(0);
}

GLint ShaderGLES::get_uniform_location(int p_index) const {
	FAIL_IF_V(!version, -1);
	return _get_uniform(p_index);
}

// A uniform that the program doesn't have gives -1 without complaint, because the driver may have
// dropped an unused one. Setting an existing one while another shader is active is an error. The
// version must not be null.
GLint ShaderGLES::_get_uniform_to_set(int p_which) const {
	const GLint location = _get_uniform(p_which);
	if (location < 0 || !version->ok) {
		return -1;
	}
	FAIL_AS_V("Condition \"get_active()!=this\" is true.", active != this, -1);
	return location;
}

void ShaderGLES::_send(GLint p_location, const Transform2D &p_value) {
	const Vector2 &x = p_value.elements[0];
	const Vector2 &y = p_value.elements[1];
	const Vector2 &origin = p_value.elements[2];
	// Widens the transform to a 4x4 matrix, column by column, with z left as it is. Moving by (5,
	// 7) without turning gives 5, 7, 0, 1 as the last column.
	const GLfloat columns[] = { x.x, x.y, 0, 0, y.x, y.y, 0, 0, 0, 0, 1, 0, origin.x, origin.y, 0, 1 };
	gl::UniformMatrix4fv(p_location, 1, GL_FALSE, columns);
}

// The new id has no code yet. Zero in a version key means no custom code, so it can't serve as an
// id.
uint32_t ShaderGLES::create_custom_shader() {
	custom_code_map[last_custom_code] = CustomCode();
	return last_custom_code++;
}

void ShaderGLES::set_custom_shader_code(uint32_t p_code_id, const String &p_vertex, const String &p_vertex_globals,
		const String &p_fragment, const String &p_light, const String &p_fragment_globals, const String &p_uniforms,
		const Vector<StringName> &p_texture_uniforms, const Vector<CharString> &p_custom_defines, const Vector<ValueUniform> &p_values) {
	FAIL_IF(!custom_code_map.has(p_code_id));
	CustomCode &code = custom_code_map[p_code_id];
	code.vertex = p_vertex.ascii();
	code.vertex_globals = p_vertex_globals.ascii();
	code.fragment = p_fragment.ascii();
	code.fragment_globals = p_fragment_globals.ascii();
	code.light = p_light.ascii();
	code.uniforms = p_uniforms.ascii();
	code.texture_uniforms = p_texture_uniforms;
	code.custom_defines = p_custom_defines;
	code.values = p_values;
	// Programs already built aren't touched here: the higher count makes get_current_version
	// rebuild each one when it is next requested.
	++code.version;
	if (active == this && conditional_version.code_version == p_code_id) {
		// Else the next `bind` would find everything as it should be.
		_unbind();
	}
}

void ShaderGLES::free_custom_shader(uint32_t p_code_id) {
	FAIL_IF(!custom_code_map.has(p_code_id));
	// The current program is about to be deleted, so the pointer to it and the binding have to go
	// first.
	if (conditional_version.code_version == p_code_id) {
		conditional_version.code_version = 0;
		version = nullptr;
		uniforms_dirty = true;
		_unbind();
	}
	for (const uint32_t conditionals : custom_code_map[p_code_id].versions) {
		VersionKey key;
		key.version = conditionals;
		key.code_version = p_code_id;
		// An entry can be gone already, since finish empties version_map but leaves these lists
		// alone.
		CONTINUE_IF(!version_map.has(key));
		_delete_version(version_map[key]);
		version_map.erase(key);
	}
	// Comes last because the loop above walks a set that belongs to this entry.
	custom_code_map.erase(p_code_id);
}

// Matrices lie in columns of four numbers.
template <int SIZE>
static void _send_matrix(GLint p_location, const float *p_columns, decltype(gl::UniformMatrix2fv) p_send) {
	float values[SIZE * SIZE];
	for (int i = 0; i < SIZE * SIZE; ++i) {
		// Skips the padding at the end of each column: for SIZE 3 and i 4 it reads 4 / 3 * 4 + 4 %
		// 3 = 5, the second number of the second column.
		values[i] = p_columns[i / SIZE * 4 + i % SIZE];
	}
	p_send(p_location, 1, GL_FALSE, values);
}

// Sends the values of a material's block one by one as single uniforms. Nothing happens without a
// working version, custom code and a block, or while another shader is active.
void ShaderGLES::send_values(const LocalVector<uint8_t> &p_block) {
	const CustomCode *code = version && version->ok && active == this ? custom_code_map.getptr(conditional_version.code_version) : nullptr;
	if (!code || p_block.empty()) {
		return;
	}
	for (int i = 0; i < code->values.size(); ++i) {
		const GLint location = version->value_locations[i];
		const ValueUniform &value = code->values[i];
		// The offset counts bytes from the start of the block, and the block must reach far enough
		// for the value's type.
		const float *floats = reinterpret_cast<const float *>(p_block.ptr() + value.offset);
		const int32_t *integers = reinterpret_cast<const int32_t *>(floats);
		if (location < 0) {
			continue;
		}
		switch (value.type) {
			case ShaderLanguage::TYPE_FLOAT: gl::Uniform1fv(location, 1, floats); break;
			case ShaderLanguage::TYPE_VEC2: gl::Uniform2fv(location, 1, floats); break;
			case ShaderLanguage::TYPE_VEC3: gl::Uniform3fv(location, 1, floats); break;
			case ShaderLanguage::TYPE_VEC4: gl::Uniform4fv(location, 1, floats); break;
			case ShaderLanguage::TYPE_MAT2: _send_matrix<2>(location, floats, gl::UniformMatrix2fv); break;
			case ShaderLanguage::TYPE_MAT3: _send_matrix<3>(location, floats, gl::UniformMatrix3fv); break;
			// Its columns already have four numbers, so the block can be sent as it lies.
			case ShaderLanguage::TYPE_MAT4: gl::UniformMatrix4fv(location, 1, GL_FALSE, floats); break;
			default: {
				// The other types are read as 32-bit integers, and their component count picks the
				// function: three components take SEND[2], which is Uniform3iv.
				constexpr decltype(&gl::Uniform1iv) SEND[] = { &gl::Uniform1iv, &gl::Uniform2iv, &gl::Uniform3iv, &gl::Uniform4iv };
				(*SEND[SHADER_DATA_TYPES[value.type].component_count - 1])(location, 1, integers);
				break;
			}
		}
	}
}
