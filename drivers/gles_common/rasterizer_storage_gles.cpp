/*
 * Sets up and tears down what both OpenGL renderers share. The limits of the context and the
 * project's settings go into `config`, from which feature queries are answered later. The fallback
 * textures and the quad go into `resources`, and `draw_quad` needs them made first. Freeing tries
 * the two kinds of canvas records kept by this class and leaves all other RIDs to the base class.
 * The destructor unlinks the records from each other before their lists go.
 */
#include "drivers/gles_common/rasterizer_storage_gles.h"

#include "core/engine/project_settings.h"
#include "servers/visual/delete_records.h"

// OpenGL gives null when the query fails, for instance without a current context; that becomes an
// empty string.
static String _get_string(GLenum p_name) {
	const GLubyte *text = gl::GetString(p_name);
	return text ? String::utf8(reinterpret_cast<const char *>(text)) : String();
}

void RasterizerStorageGLES::read_video_adapter() {
	video_adapter_name = _get_string(GL_RENDERER);
	video_adapter_vendor = _get_string(GL_VENDOR);
}

// `config.extensions` must be filled before, or anisotropic filtering counts as missing.
void RasterizerStorageGLES::_read_config() {
	gl::GetIntegerv(GL_MAX_TEXTURE_SIZE, &config.max_texture_size);
	gl::GetIntegerv(GL_MAX_CUBE_MAP_TEXTURE_SIZE, &config.max_cubemap_texture_size);
	// A context that doesn't know this query leaves `count` at 0, and the compiler keeps the limit
	// it had.
	if (int count = 0; gl::GetIntegerv(GL_MAX_VARYING_FLOATS, &count), count > 0) {
		_get_compiler().max_varying_components = count;
	}
	config.use_anisotropic_filter = config.extensions.has("GL_EXT_texture_filter_anisotropic");
	// Both settings are defined before `get` reads the first of them below.
	global_def_hidden("rendering/quality/lightmapping/use_bicubic_sampling", 2, true);
	global_def_hidden("rendering/quality/lightmapping/use_bicubic_sampling.mobile", 2, true);

	const auto get = [](const char *p_name) -> Variant { return ProjectSettings::get_singleton()->get(p_name); };
	config.use_fast_texture_filter = int(get("rendering/quality/filters/use_nearest_mipmap_filter"));
	if (config.use_anisotropic_filter) {
		gl::GetFloatv(GL_MAX_TEXTURE_MAX_ANISOTROPY_EXT, &config.anisotropic_level);
		const int level = get("rendering/quality/filters/anisotropic_filter_level");
		// Between 1 and what the driver can do: with a driver's limit of 16, a setting of 4 stays
		// 4, 0 becomes 1 and 32 becomes 16.
		config.anisotropic_level = MIN(config.anisotropic_level, float(MAX(level, 1)));
	}
	config.force_vertex_shading = get("rendering/quality/shading/force_vertex_shading");
	config.use_lightmap_filter_bicubic = get("rendering/quality/lightmapping/use_bicubic_sampling");
	// Only a setting of exactly 1 turns orphaning off.
	config.should_orphan = int(get("rendering/2d/opengl/legacy_orphan_buffers")) != 1;
}

void RasterizerStorageGLES::_make_plain_texture(TextureName &r_texture, GLenum p_target, uint8_t p_red, uint8_t p_green, uint8_t p_blue) {
	uint8_t pixels[8 * 8][4];
	for (uint8_t(&pixel)[4] : pixels) {
		pixel[0] = p_red;
		pixel[1] = p_green;
		pixel[2] = p_blue;
		pixel[3] = 255;
	}
	gl::ActiveTexture(GL_TEXTURE0);
	gl::BindTexture(p_target, r_texture.make());
	// Software renderers compile programs before they make mipmaps, which takes longer than all else here.
	const bool is_3d = p_target == GL_TEXTURE_3D;
	// Goes down to a single pixel, since a texture with missing levels is incomplete for filters
	// that use mipmaps. The sizes are 8, 4, 2, 1, or 2, 1 in 3D, where 8 by 8 by 8 would read 512
	// pixels from an array of 64.
	for (int level = 0, size = is_3d ? 2 : 8; size > 0; ++level, size /= 2) {
		if (p_target == GL_TEXTURE_2D) {
			gl::TexImage2D(p_target, level, GL_RGB, size, size, 0, GL_RGBA, GL_UNSIGNED_BYTE, pixels);
		} else {
			gl::TexImage3D(p_target, level, GL_RGB, size, size, is_3d ? size : 1, 0, GL_RGBA, GL_UNSIGNED_BYTE, pixels);
		}
	}
	gl::BindTexture(p_target, 0);
}

void RasterizerStorageGLES::_make_default_resources() {
	_make_plain_texture(resources.white_tex, GL_TEXTURE_2D, 255, 255, 255);
	_make_plain_texture(resources.black_tex, GL_TEXTURE_2D, 0, 0, 0);
	// As a direction, 128 is about 0 and 255 is 1: this normal points straight out of the surface.
	_make_plain_texture(resources.normal_tex, GL_TEXTURE_2D, 128, 128, 255);
	_make_plain_texture(resources.aniso_tex, GL_TEXTURE_2D, 255, 128, 0);
	// Each corner has its place, then its UV, which is (place + 1) / 2. The corners go around the
	// edge, as a triangle fan needs them.
	constexpr float VERTICES[] = { -1, -1, 0, 0, -1, 1, 0, 1, 1, 1, 1, 1, 1, -1, 1, 0 };
	constexpr GLsizei STRIDE = 4 * sizeof(float);
	gl::BindVertexArray(resources.quadie_array.make());
	gl::BindBuffer(GL_ARRAY_BUFFER, resources.quadie.make());
	gl::BufferData(GL_ARRAY_BUFFER, sizeof(VERTICES), VERTICES, GL_STATIC_DRAW);
	// The vertex array remembers the buffer that is bound during this call, so `quadie` has to be
	// bound by now.
	gl::VertexAttribPointer(VisualServer::ARRAY_VERTEX, 2, GL_FLOAT, GL_FALSE, STRIDE, nullptr);
	gl::EnableVertexAttribArray(VisualServer::ARRAY_VERTEX);
	gl::VertexAttribPointer(VisualServer::ARRAY_TEX_UV, 2, GL_FLOAT, GL_FALSE, STRIDE, reinterpret_cast<const void *>(2 * sizeof(float)));
	gl::EnableVertexAttribArray(VisualServer::ARRAY_TEX_UV);
	gl::BindVertexArray(0);
	gl::BindBuffer(GL_ARRAY_BUFFER, 0);
	// Geometry without colours is white.
	gl::VertexAttrib4f(VisualServer::ARRAY_COLOR, 1, 1, 1, 1);
}

// Leaves no vertex array bound, whatever was bound before.
void RasterizerStorageGLES::draw_quad() const {
	gl::BindVertexArray(resources.quadie_array);
	gl::DrawArrays(GL_TRIANGLE_FAN, 0, 4);
	gl::BindVertexArray(0);
}

bool RasterizerStorageGLES::has_os_feature(const String &p_feature) const {
	const std::pair<const char *, bool> FEATURES[] = {
		{ "bptc", config.bptc_supported },
		{ "s3tc", config.s3tc_supported },
		{ "etc", config.etc_supported },
		{ "etc2", config.etc2_supported },
		{ "pvrtc", config.pvrtc_supported },
		{ "skinning_fallback", config.use_skeleton_software },
	};
	for (const auto &[name, is_supported] : FEATURES) {
		if (p_feature == name) {
			return is_supported;
		}
	}
	return false;
}

// False for an RID of another owner, so that calls can be chained. The record is fetched while the
// RID still leads to it, and the RID is gone before the memory is.
template <typename T>
static bool _free(RID_Owner<T> &p_owner, const RID &p_rid) {
	if (!p_owner.owns(p_rid)) {
		return false;
	}
	T *record = p_owner.getornull(p_rid);
	p_owner.free(p_rid);
	memdelete(record);
	return true;
}

bool RasterizerStorageGLES::free(const RID &p_rid) {
	return _free(canvas_light_shadow_owner, p_rid) || _free(canvas_occluder_owner, p_rid) || RasterizerStorageMemory::free(p_rid);
}

RasterizerStorageGLES::~RasterizerStorageGLES() {
	List<RID> shaders;
	shader_owner.get_owned_list(&shaders);
	// Shaders and materials are linked through these lists. Once they are empty, either can be
	// deleted first.
	for (const RID &shader : shaders) {
		get_shader(shader)->materials.clear();
	}
	// The dirty lists are members of this class and are destroyed before the base class is; a
	// record still queued by then would point into a list that is gone.
	_texture_dirty_list.clear();
	_shader_dirty_list.clear();
	_material_dirty_list.clear();
	delete_records(canvas_light_shadow_owner);
	delete_records(canvas_occluder_owner);
}
