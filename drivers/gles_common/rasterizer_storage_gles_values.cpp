// What programs get of a material: its textures, and its block of uniforms, laid out as std140 has it: numbers and truth values take four
// bytes, columns of matrices sixteen.
#include "drivers/gles_common/linear_color.h"
#include "drivers/gles_common/rasterizer_storage_gles.h"
#include "servers/visual/shader_language/shader_language_types.h"
#include "servers/visual/visual_server_globals.h"

using Uniform = ShaderLanguage::ShaderNode::Uniform;

// Up to sixteen numbers, column after column.
static void _write_floats(std::initializer_list<float> p_numbers, uint8_t *r_data) {
	// Takes four bytes for each number, so `r_data` needs room for that many: 64 for sixteen
	// numbers.
	memcpy(r_data, p_numbers.begin(), p_numbers.size() * sizeof(float));
}

// Only a `Color` is ever made linear; rectangles, quaternions and planes are plain numbers and are
// written as they are.
static void _write_vec4(const Variant &p_value, bool p_is_linear, uint8_t *r_data) {
	switch (p_value.get_type()) {
		case Variant::COLOR: {
			const Color color = p_value;
			if (p_is_linear) {
				const Color linear = srgb_to_linear(color);
				_write_floats({ linear.r, linear.g, linear.b, linear.a }, r_data);
			} else {
				_write_floats({ color.r, color.g, color.b, color.a }, r_data);
			}
			break;
		}
		case Variant::RECT2: {
			const Rect2 rect = p_value;
			_write_floats({ rect.position.x, rect.position.y, rect.size.x, rect.size.y }, r_data);
			break;
		}
		case Variant::QUAT: {
			const Quat quat = p_value;
			_write_floats({ quat.x, quat.y, quat.z, quat.w }, r_data);
			break;
		}
		default: {
			const Plane plane = p_value;
			_write_floats({ plane.normal.x, plane.normal.y, plane.normal.z, plane.d }, r_data);
			break;
		}
	}
}

// Vectors will do, too: that is how `material_get_param` tells what the shader gives.
static PoolVector<int> _get_integers(const Variant &p_value) {
	// A vector of two becomes one of three and so gains a number, which `_write_value` leaves out
	// when the type has only two components.
	switch (p_value.get_type()) {
		case Variant::VECTOR2:
		case Variant::VECTOR3: {
			const Vector3 vector = p_value;
			return Variant(Array{ vector.x, vector.y, vector.z });
		}
		case Variant::PLANE: {
			const Plane plane = p_value;
			return Variant(Array{ plane.normal.x, plane.normal.y, plane.normal.z, plane.d });
		}
		default: return p_value;
	}
}

// Truth values and integers are gathered in `integers` and written together, while floats are
// written by type further down. The place must have room for the whole type, which the shader's
// offsets have to provide.
static void _write_value(const Variant &p_value, ShaderLanguage::DataType p_type, bool p_is_linear, uint8_t *r_data) {
	const ShaderDataType &type = SHADER_DATA_TYPES[p_type];
	int32_t integers[4] = {};
	if (type.scalar == ShaderLanguage::TYPE_BOOL) {
		// The bits of a number, a component each.
		const int bits = type.component_count == 1 ? bool(p_value) : int(p_value);
		for (int i = 0; i < type.component_count; ++i) {
			// The number 5 is 101 in binary, so a vector of three becomes true, false, true.
			integers[i] = bits >> i & 1;
		}
	} else if (type.scalar != ShaderLanguage::TYPE_FLOAT) {
		if (type.component_count == 1) {
			// The way through 64 bits keeps large unsigned numbers whole: 4294967295 is stored as
			// -1, whose bits the shader reads as the same unsigned number.
			integers[0] = int32_t(int64_t(p_value));
		} else {
			const PoolVector<int> values = _get_integers(p_value);
			// A list that is too short leaves the other components at 0, and one that is too long
			// is cut.
			for (int i = 0; i < MIN(type.component_count, values.size()); ++i) {
				integers[i] = values[i];
			}
		}
	}
	if (type.scalar != ShaderLanguage::TYPE_FLOAT) {
		memcpy(r_data, integers, type.component_count * sizeof(int32_t));
		return;
	}

	switch (p_type) {
		case ShaderLanguage::TYPE_FLOAT: _write_floats({ float(p_value) }, r_data); break;
		case ShaderLanguage::TYPE_VEC2: {
			const Vector2 vector = p_value;
			_write_floats({ vector.x, vector.y }, r_data);
			break;
		}
		case ShaderLanguage::TYPE_VEC3: {
			const Vector3 vector = p_value;
			_write_floats({ vector.x, vector.y, vector.z }, r_data);
			break;
		}
		case ShaderLanguage::TYPE_VEC4: _write_vec4(p_value, p_is_linear, r_data); break;
		case ShaderLanguage::TYPE_MAT2: {
			const Transform2D transform = p_value;
			const Vector2 *axes = transform.elements;
			// Zeros fill each column of two numbers up to sixteen bytes, so the second column
			// begins at byte 16.
			_write_floats({ axes[0].x, axes[0].y, 0, 0, axes[1].x, axes[1].y, 0, 0 }, r_data);
			break;
		}
		case ShaderLanguage::TYPE_MAT3: {
			// Widened to four rows, because a column of three numbers takes sixteen bytes as well.
			// The first three columns make 48 bytes.
			const CameraMatrix matrix{ Transform(Basis(p_value), Vector3()) };
			memcpy(r_data, matrix.matrix, 3 * sizeof(matrix.matrix[0]));
			break;
		}
		default: {
			const CameraMatrix matrix{ Transform(p_value) };
			memcpy(r_data, matrix.matrix, sizeof(matrix.matrix));
			break;
		}
	}
}

static void _write_default(const Uniform &p_uniform, uint8_t *r_data) {
	const int columns = is_matrix_type(p_uniform.type) ? get_index_count(p_uniform.type) : 1;
	const int rows = p_uniform.default_value.size() / columns;
	for (int i = 0; i < p_uniform.default_value.size(); ++i) {
		const ShaderLanguage::ConstantNode::Value value = p_uniform.default_value[i];
		const bool is_bool = SHADER_DATA_TYPES[p_uniform.type].scalar == ShaderLanguage::TYPE_BOOL;
		// Copying the raw bits serves floats and signed numbers, too. A truth value has to become
		// a whole 0 or 1 of four bytes first.
		const uint32_t bits = is_bool ? value.boolean : value.uint;
		// In a matrix of three by three, value 4 goes to 1 × 16 + 1 × 4 = byte 20. A vector counts
		// as a single column, so its numbers simply follow each other.
		memcpy(r_data + i / rows * 16 + i % rows * 4, &bits, sizeof(bits));
	}
}

// A value comes from the material if it has one, otherwise from the shader's default, and failing
// both, a colour becomes opaque black.
void RasterizerStorageGLES::_update_uniforms(Material *p_material) {
	const Shader *shader = p_material->shader_record;
	LocalVector<uint8_t> block;
	if (!shader || shader->material_block_size == 0) {
		// The empty block is passed on instead of skipping the call, so a material that has lost
		// its uniforms is dealt with as well.
		_upload_uniform_block(p_material, block);
		return;
	}
	const bool is_linear = shader->mode == VisualServer::SHADER_SPATIAL && config.use_linear_colors;
	block.resize(shader->material_block_size);
	for (const auto &[name, uniform] : shader->uniforms) {
		// A negative index means that the uniform has no place in the block, and it must not be
		// used to look up an offset.
		if (uniform.value_index < 0) {
			continue;
		}
		uint8_t *place = block.ptr() + shader->material_offsets[uniform.value_index];
		if (const auto *param = p_material->params.find(name)) {
			_write_value(param->value(), uniform.type, is_linear, place);
		} else if (!uniform.default_value.empty()) {
			_write_default(uniform, place);
		} else if (uniform.hint == Uniform::HINT_COLOR) {
			_write_floats({ 0, 0, 0, 1 }, place);
		}
	}
	_upload_uniform_block(p_material, block);
}

// The hint counts only for 2D textures, since cubes, 3D textures and arrays return before it is
// looked at. For a cube the name is 0, which binds OpenGL's default texture.
GLuint RasterizerStorageGLES::get_default_texture(
		ShaderLanguage::DataType p_type, ShaderLanguage::ShaderNode::Uniform::Hint p_hint, GLenum &r_target) const {
	using Uniform = ShaderLanguage::ShaderNode::Uniform;
	switch (p_type) {
		case ShaderLanguage::TYPE_SAMPLERCUBE: r_target = GL_TEXTURE_CUBE_MAP; return 0;
		case ShaderLanguage::TYPE_SAMPLER3D:
		case ShaderLanguage::TYPE_ISAMPLER3D:
		case ShaderLanguage::TYPE_USAMPLER3D: r_target = GL_TEXTURE_3D; return resources.white_tex_3d;
		case ShaderLanguage::TYPE_SAMPLER2DARRAY:
		case ShaderLanguage::TYPE_ISAMPLER2DARRAY:
		case ShaderLanguage::TYPE_USAMPLER2DARRAY: r_target = GL_TEXTURE_2D_ARRAY; return resources.white_tex_array;
		default: r_target = GL_TEXTURE_2D; break;
	}
	switch (p_hint) {
		case Uniform::HINT_BLACK_ALBEDO:
		case Uniform::HINT_BLACK: return resources.black_tex;
		case Uniform::HINT_NORMAL: return resources.normal_tex;
		case Uniform::HINT_ANISO: return resources.aniso_tex;
		default: return resources.white_tex;
	}
}

// Binds to whichever unit is active, so that must be chosen first. On false nothing was bound, and
// the unit still has its former texture.
bool RasterizerStorageGLES::bind_texture(const RID &p_texture, bool p_linear) {
	Texture *texture = texture_owner.owns(p_texture) ? get_shown_texture(p_texture) : nullptr;
	if (!texture) {
		return false;
	}
	// Asks the texture that was named, not the proxy that is shown for it.
	if (get_texture(p_texture)->redraw_if_visible) {
		VSG::request_redraw();
	}
	if (texture->render_target) {
		static_cast<RenderTarget *>(texture->render_target)->mark_used();
	}
	gl::BindTexture(texture->target, texture->tex_id);
	// Comes after the binding, because it sets a parameter of the bound texture.
	set_srgb_decoding(texture, p_linear);
	return true;
}

void RasterizerStorageGLES::set_srgb_decoding(Texture *p_texture, bool p_linear) const {
	const bool is_decoded = p_linear && p_texture->srgb;
	// Compares with the last state, which saves a call when nothing changes. The texture must be
	// bound to the active unit.
	if (config.srgb_decode_supported && is_decoded != p_texture->using_srgb) {
		p_texture->using_srgb = is_decoded;
		gl::TexParameteri(p_texture->target, GL_TEXTURE_SRGB_DECODE_EXT, is_decoded ? GL_DECODE_EXT : GL_SKIP_DECODE_EXT);
	}
}

void RasterizerStorageGLES::bind_material_textures(
		const Material *p_material, const Shader *p_shader, int p_first_unit, bool p_for_canvas) {
	// A sampler left from an earlier material would override the settings of the textures bound
	// now.
	release_samplers();
	// Takes the shorter list, so that neither is read past its end.
	const int count = MIN(p_material->textures.size(), p_shader->sampler_types.size());
	const auto is_linear = [&](int p_index) {
		const Uniform::Hint hint = p_shader->sampler_hints[p_index];
		return !p_for_canvas && (hint == Uniform::HINT_ALBEDO || hint == Uniform::HINT_BLACK_ALBEDO);
	};
	for (int i = 0; i < count && p_first_unit + i < config.max_texture_image_units; ++i) {
		gl::ActiveTexture(GL_TEXTURE0 + p_first_unit + i);
		const RID &rid = p_material->textures[i];
		// The first unit with a texture decides how it is read.
		const int first = p_material->textures.find(rid);
		// Decoding belongs to the texture and not to the unit, so a texture used twice can't be
		// read in both ways by itself. If it is an albedo at index 0 and plain data at index 2,
		// index 0 sets the texture, and the unit of index 2 gets a sampler that says otherwise.
		if (!bind_texture(rid, is_linear(first))) {
			GLenum target;
			const GLuint name = get_default_texture(p_shader->sampler_types[i], p_shader->sampler_hints[i], target);
			gl::BindTexture(target, name);
		} else if (is_linear(i) != is_linear(first)) {
			_bind_sampler(get_shown_texture(rid), p_first_unit + i, is_linear(i));
		}
	}
	gl::ActiveTexture(GL_TEXTURE0);
}

// The texture is bound there already.
void RasterizerStorageGLES::_bind_sampler(const Texture *p_texture, int p_unit, bool p_linear) {
	// Without sRGB pixels both ways of reading give the same, so no sampler is needed.
	if (!config.srgb_decode_supported || !p_texture->srgb || p_unit >= MAX_SAMPLERS) {
		return;
	}
	const GLuint sampler = samplers[p_unit].make();
	// On its unit a sampler object takes the place of the texture's own settings, so these are
	// copied and only the decoding differs.
	for (const GLenum parameter : { GL_TEXTURE_MIN_FILTER, GL_TEXTURE_MAG_FILTER, GL_TEXTURE_WRAP_S, GL_TEXTURE_WRAP_T }) {
		GLint value = 0;
		gl::GetTexParameteriv(p_texture->target, parameter, &value);
		gl::SamplerParameteri(sampler, parameter, value);
	}
	if (config.use_anisotropic_filter) {
		GLfloat value = 1;
		gl::GetTexParameterfv(p_texture->target, GL_TEXTURE_MAX_ANISOTROPY_EXT, &value);
		gl::SamplerParameterf(sampler, GL_TEXTURE_MAX_ANISOTROPY_EXT, value);
	}
	gl::SamplerParameteri(sampler, GL_TEXTURE_SRGB_DECODE_EXT, p_linear ? GL_DECODE_EXT : GL_SKIP_DECODE_EXT);
	gl::BindSampler(p_unit, sampler);
	used_samplers |= 1u << p_unit;
}

void RasterizerStorageGLES::release_samplers() {
	// Each step drops the lowest set bit: 1010 in binary releases unit 1, leaves 1000, releases
	// unit 3 and ends at 0.
	for (; used_samplers != 0; used_samplers &= used_samplers - 1) {
		gl::BindSampler(std::countr_zero(used_samplers), 0);
	}
}
