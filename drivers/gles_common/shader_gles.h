// A GLSL program of a renderer in all its variants: one for each combination of its conditionals and of the material code
// spliced into it. A variant is built when it is first bound, and kept.
//
// Each .glsl file in a renderer's folder shaders/ describes one program; what the build makes of it is `CopyShaderGLES3` and the like:
//
//	shader.set_conditional(CopyShaderGLES3::USE_LOD, true);      only asks for it
//	if (shader.bind()) ...                                       true when uniforms must be sent anew
//	shader.set_uniform(CopyShaderGLES3::MIP_LEVEL, 2.0f);
//
// Only the thread that owns the context calls it.
#pragma once

#include "core/containers/hash_map.h"
#include "core/containers/local_vector.h"
#include "core/containers/set.h"
#include "core/math/camera_matrix.h"
#include "core/math/color.h"
#include "core/math/transform_2d.h"
#include "core/text/string_name.h"
#include "drivers/gles_common/gl.h"
#include "drivers/gles_common/shader_program.h"
#include "servers/visual/shader_language/shader_language.h"

#include <string_view>

class ShaderGLES {
public:
	// A uniform of a material that stands alone, and where its value lies in the material's block.
	struct ValueUniform {
		StringName name;
		ShaderLanguage::DataType type;
		uint32_t offset;
	};

	// What the renderer's version of GLSL begins with, before the defines and behind them.
	struct Dialect {
		// Ends the names of programs that all renderers have.
		const char *suffix;
		const char *version;
		const char *declarations;
		// Negative texture units count down from this number.
		GLenum unit_count;
	};

private:
	union VersionKey {
		struct {
			// A bit for each conditional.
			uint32_t version;
			// Id of the custom code, 0 without.
			uint32_t code_version;
		};
		uint64_t key = 0;

		bool operator==(const VersionKey &p_other) const { return key == p_other.key; }
	};
	struct VersionKeyHash {
		static uint32_t hash(const VersionKey &p_key) { return hash_one_uint64(p_key.key); }
	};

	struct Version {
		// 0 when the variant could not be built.
		GLuint id = 0;
		GLuint vert_id = 0;
		GLuint frag_id = 0;
		LocalVector<GLint> uniform_location;
		LocalVector<GLint> texture_uniform_locations;
		LocalVector<GLint> value_locations;
		// `CustomCode::version` at the time of building.
		uint32_t code_version = 0;
		bool ok = false;
	};

	struct CustomCode {
		CharString vertex;
		CharString vertex_globals;
		CharString fragment;
		CharString fragment_globals;
		CharString light;
		CharString uniforms;
		uint32_t version = 1;
		Vector<StringName> texture_uniforms;
		Vector<ValueUniform> values;
		// Whole lines.
		Vector<CharString> custom_defines;
		// The conditionals of the variants that were built with this code.
		Set<uint32_t> versions;
	};

	// What is compiled, in pieces.
	using Source = LocalVector<std::string_view>;

	static ShaderGLES *active;

	const ShaderProgram *program;
	const Dialect *dialect;
	// The program's texts, cut where the custom code goes.
	std::string_view vertex_code[4];
	std::string_view fragment_code[5];

	Version *version = nullptr;
	VersionKey conditional_version;
	VersionKey new_conditional_version;
	HashMap<VersionKey, Version, VersionKeyHash> version_map;
	HashMap<uint32_t, CustomCode> custom_code_map;
	uint32_t last_custom_code = 1;

	int uniform_count = 0;
	int conditional_count = 0;
	int base_material_tex_index = 0;
	int unit_count = 0;

	static void _unbind();
	static void _delete_version(Version &p_version);
	bool _bind_requested();
	Version *get_current_version();
	bool _build(Version &p_version, const CustomCode *p_code);
	static String _compile(GLuint p_shader, const Source &p_source);
	String _link(const Version &p_version);
	void _look_up_names(Version &p_version, const CustomCode *p_code);

protected:
	ShaderGLES(const ShaderProgram &p_program, const Dialect &p_dialect) : program(&p_program), dialect(&p_dialect) {}

	// -1 when the bound variant has no use for it.
	GLint _get_uniform(int p_which) const {
		FAIL_INDEX_V(p_which, uniform_count, -1);
		FAIL_IF_V(!version, -1);
		return version->uniform_location[p_which];
	}
	void _set_conditional(int p_which, bool p_value) {
		FAIL_INDEX(p_which, conditional_count);
		const uint32_t bit = uint32_t(1) << p_which;
		new_conditional_version.version = p_value ? new_conditional_version.version | bit : new_conditional_version.version & ~bit;
	}
	// -1 too when nothing may be sent.
	GLint _get_uniform_to_set(int p_which) const;

	static void _send(GLint p_location, float p_value) { gl::Uniform1f(p_location, p_value); }
	static void _send(GLint p_location, double p_value) { gl::Uniform1f(p_location, float(p_value)); }
	static void _send(GLint p_location, bool p_value) { gl::Uniform1i(p_location, p_value); }
	static void _send(GLint p_location, int p_value) { gl::Uniform1i(p_location, p_value); }
	// For a `uint`: OpenGL refuses signed numbers there, and unsigned ones for an `int`.
	static void _send(GLint p_location, uint32_t p_value) { gl::Uniform1ui(p_location, p_value); }
	static void _send(GLint p_location, const Vector2 &p_value) { gl::Uniform2f(p_location, p_value.x, p_value.y); }
	static void _send(GLint p_location, const Vector3 &p_value) { gl::Uniform3f(p_location, p_value.x, p_value.y, p_value.z); }
	static void _send(GLint p_location, const Color &p_value) { gl::Uniform4f(p_location, p_value.r, p_value.g, p_value.b, p_value.a); }
	static void _send(GLint p_location, const Transform &p_value) { _send(p_location, CameraMatrix(p_value)); }
	static void _send(GLint p_location, const Transform2D &p_value);
	static void _send(GLint p_location, const CameraMatrix &p_value) {
		gl::UniformMatrix4fv(p_location, 1, GL_FALSE, &p_value.matrix[0][0]);
	}

public:
	// Defines that every variant built from now on gets, without line ends.
	Vector<CharString> custom_defines;
	// Set by each `bind` that changed something, cleared by whoever sends the uniforms.
	bool uniforms_dirty = true;

	virtual ~ShaderGLES();
	ShaderGLES(const ShaderGLES &) = delete;
	ShaderGLES &operator=(const ShaderGLES &) = delete;

	String get_shader_name() const;
	// Once, before the first `bind`.
	void init();
	// Deletes all variants.
	void finish();

	// Makes what was asked for the program that draws. False when it is that already, and when it can't be built: then nothing
	// is drawn until something else is bound.
	bool bind() {
		if (active == this && version && new_conditional_version == conditional_version) {
			return false;
		}
		return _bind_requested();
	}
	static ShaderGLES *get_active() { return active; }
	bool is_version_valid() const { return version && version->ok; }
	// For what `set_uniform` can't send, such as arrays.
	GLint get_uniform_location(int p_index) const;

	// For materials without a block of uniforms: sends the values in it one by one to the variant that is bound. Materials with the same
	// code share their uniforms, so this is needed whenever another one is drawn.
	void send_values(const LocalVector<uint8_t> &p_block);

	// Code of a material. A change reaches its variants when they are next bound.
	uint32_t create_custom_shader();
	void set_custom_shader_code(uint32_t p_code_id, const String &p_vertex, const String &p_vertex_globals, const String &p_fragment,
			const String &p_light, const String &p_fragment_globals, const String &p_uniforms, const Vector<StringName> &p_texture_uniforms,
			const Vector<CharString> &p_custom_defines, const Vector<ValueUniform> &p_values = Vector<ValueUniform>());
	void set_custom_shader(uint32_t p_code_id) { new_conditional_version.code_version = p_code_id; }
	void free_custom_shader(uint32_t p_code_id);
	// The unit of a material's first texture; the others follow.
	void set_base_material_tex_index(int p_index) { base_material_tex_index = p_index; }

	// What was built so far, failures included.
	int get_version_count() const { return int(version_map.size()); }
};

// The class of one program of a renderer, whose programs are of the class `Base`. `Program` is made from its GLSL file and brings the
// enumerations `Conditional` and `Uniform`.
template <typename Base, typename Program>
class ShaderProgramOf final : public Base, public Program {
public:
	ShaderProgramOf() : Base(Program::PROGRAM) {}
	// Programs of all renderers have to be told whose they are.
	explicit ShaderProgramOf(const ShaderGLES::Dialect &p_dialect) : Base(Program::PROGRAM, p_dialect) {}

	void set_conditional(typename Program::Conditional p_conditional, bool p_value) { this->_set_conditional(p_conditional, p_value); }

	template <typename T>
	void set_uniform(typename Program::Uniform p_uniform, const T &p_value) {
		const GLint location = this->_get_uniform_to_set(p_uniform);
		if (location >= 0) {
			this->_send(location, p_value);
		}
	}
};

template <typename Program>
using ProgramGLES = ShaderProgramOf<ShaderGLES, Program>;
