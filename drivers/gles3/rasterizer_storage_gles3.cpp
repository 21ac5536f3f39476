#include "drivers/gles3/rasterizer_storage_gles3.h"

#include "core/engine/project_settings.h"
#include "servers/visual/delete_records.h"

static String _get_string(GLenum p_name) {
	const GLubyte *text = gl::GetString(p_name);
	return text ? String::utf8(reinterpret_cast<const char *>(text)) : String();
}

String RasterizerStorageGLES3::get_video_adapter_name() const { return _get_string(GL_RENDERER); }

String RasterizerStorageGLES3::get_video_adapter_vendor() const { return _get_string(GL_VENDOR); }

static Variant _get_setting(const char *p_name) { return ProjectSettings::get_singleton()->get(p_name); }

static GLint _get_integer(GLenum p_name) {
	GLint value = 0;
	gl::GetIntegerv(p_name, &value);
	return value;
}

// Some vendors' cards are slower with it.
static bool _is_depth_prepass_slow(const String &p_renderer) {
	const String vendors = _get_setting("rendering/quality/depth_prepass/disable_for_vendors");
	for (const String &vendor : vendors.split(",")) {
		const String name = vendor.strip_edges();
		if (!name.empty() && p_renderer.findn(name) >= 0) {
			return true;
		}
	}
	return false;
}

static void _read_config(RasterizerStorageGLES3::Config &r_config, const String &p_renderer) {
	const GLint extension_count = _get_integer(GL_NUM_EXTENSIONS);
	for (GLint i = 0; i < extension_count; ++i) {
		r_config.extensions.insert(reinterpret_cast<const char *>(gl::GetStringi(GL_EXTENSIONS, i)));
	}
	const auto has = [&r_config](const char *p_extension) { return r_config.extensions.has(p_extension); };
	r_config.latc_supported = has("GL_EXT_texture_compression_latc");
	r_config.bptc_supported = has("GL_ARB_texture_compression_bptc");
	r_config.etc_supported = has("GL_OES_compressed_ETC1_RGB8_texture");
	r_config.pvrtc_supported = has("GL_IMG_texture_compression_pvrtc");
	r_config.srgb_decode_supported = has("GL_EXT_texture_sRGB_decode");
	r_config.use_anisotropic_filter = has("GL_EXT_texture_filter_anisotropic");
	r_config.max_texture_image_units = _get_integer(GL_MAX_TEXTURE_IMAGE_UNITS);
	r_config.max_texture_size = _get_integer(GL_MAX_TEXTURE_SIZE);
	r_config.max_cubemap_texture_size = _get_integer(GL_MAX_CUBE_MAP_TEXTURE_SIZE);
	r_config.use_rgba_2d_shadows = !r_config.framebuffer_float_supported;

	r_config.use_fast_texture_filter = int(_get_setting("rendering/quality/filters/use_nearest_mipmap_filter"));
	if (r_config.use_anisotropic_filter) {
		gl::GetFloatv(GL_MAX_TEXTURE_MAX_ANISOTROPY_EXT, &r_config.anisotropic_level);
		const int level = _get_setting("rendering/quality/filters/anisotropic_filter_level");
		r_config.anisotropic_level = MIN(r_config.anisotropic_level, float(MAX(level, 1)));
	}
	r_config.use_texture_array_environment = _get_setting("rendering/quality/reflections/texture_array_reflections");
	r_config.force_vertex_shading = _get_setting("rendering/quality/shading/force_vertex_shading");
	r_config.use_lightmap_filter_bicubic = _get_setting("rendering/quality/lightmapping/use_bicubic_sampling");
	r_config.use_depth_prepass = _get_setting("rendering/quality/depth_prepass/enable") && !_is_depth_prepass_slow(p_renderer);
	r_config.should_orphan = int(_get_setting("rendering/2d/opengl/legacy_orphan_buffers")) != 1;
}

static void _make_plain_texture(TextureName &r_texture, GLenum p_target, uint8_t p_red, uint8_t p_green, uint8_t p_blue) {
	uint8_t pixels[8 * 8 * 3];
	for (size_t i = 0; i < sizeof(pixels); i += 3) {
		pixels[i] = p_red;
		pixels[i + 1] = p_green;
		pixels[i + 2] = p_blue;
	}
	gl::ActiveTexture(GL_TEXTURE0);
	gl::BindTexture(p_target, r_texture.make());
	if (p_target == GL_TEXTURE_2D) {
		gl::TexImage2D(p_target, 0, GL_RGB, 8, 8, 0, GL_RGB, GL_UNSIGNED_BYTE, pixels);
	} else {
		const bool is_3d = p_target == GL_TEXTURE_3D;
		const int size = is_3d ? 2 : 8;
		gl::TexImage3D(p_target, 0, GL_RGB, size, size, is_3d ? size : 1, 0, GL_RGB, GL_UNSIGNED_BYTE, pixels);
	}
	gl::GenerateMipmap(p_target);
	gl::BindTexture(p_target, 0);
}

static void _make_quad(RasterizerStorageGLES3::Resources &r_resources) {
	constexpr float VERTICES[] = { -1, -1, 0, 0, -1, 1, 0, 1, 1, 1, 1, 1, 1, -1, 1, 0 };
	constexpr GLsizei STRIDE = 4 * sizeof(float);
	gl::BindVertexArray(r_resources.quadie_array.make());
	gl::BindBuffer(GL_ARRAY_BUFFER, r_resources.quadie.make());
	gl::BufferData(GL_ARRAY_BUFFER, sizeof(VERTICES), VERTICES, GL_STATIC_DRAW);
	gl::VertexAttribPointer(VisualServer::ARRAY_VERTEX, 2, GL_FLOAT, GL_FALSE, STRIDE, nullptr);
	gl::EnableVertexAttribArray(VisualServer::ARRAY_VERTEX);
	gl::VertexAttribPointer(VisualServer::ARRAY_TEX_UV, 2, GL_FLOAT, GL_FALSE, STRIDE, reinterpret_cast<const void *>(2 * sizeof(float)));
	gl::EnableVertexAttribArray(VisualServer::ARRAY_TEX_UV);
	gl::BindVertexArray(0);
	gl::BindBuffer(GL_ARRAY_BUFFER, 0);
}

void RasterizerStorageGLES3::draw_quad() const {
	gl::BindVertexArray(resources.quadie_array);
	gl::DrawArrays(GL_TRIANGLE_FAN, 0, 4);
	gl::BindVertexArray(0);
}

void RasterizerStorageGLES3::initialize() {
	ProjectSettings *settings = ProjectSettings::get_singleton();
	const char *blend_shape_size = "rendering/limits/buffers/blend_shape_max_buffer_size_kb";
	global_def_hidden(blend_shape_size, 2, 4096, true);
	settings->set_custom_property_info(
			blend_shape_size, PropertyInfo(Variant::INT, blend_shape_size, PROPERTY_HINT_RANGE, "0,8192,1,or_greater"));
	global_def_hidden("rendering/quality/lightmapping/use_bicubic_sampling", 2, true);
	global_def_hidden("rendering/quality/lightmapping/use_bicubic_sampling.mobile", 2, true);
	_read_config(config, get_video_adapter_name());

	shaders.copy.init();
	_make_plain_texture(resources.white_tex, GL_TEXTURE_2D, 255, 255, 255);
	_make_plain_texture(resources.black_tex, GL_TEXTURE_2D, 0, 0, 0);
	_make_plain_texture(resources.normal_tex, GL_TEXTURE_2D, 128, 128, 255);
	_make_plain_texture(resources.aniso_tex, GL_TEXTURE_2D, 255, 128, 0);
	_make_plain_texture(resources.white_tex_3d, GL_TEXTURE_3D, 255, 255, 255);
	_make_plain_texture(resources.white_tex_array, GL_TEXTURE_2D_ARRAY, 255, 255, 255);
	_make_quad(resources);
	// Geometry without colours is white.
	gl::VertexAttrib4f(VisualServer::ARRAY_COLOR, 1, 1, 1, 1);
	gl::Enable(GL_TEXTURE_CUBE_MAP_SEAMLESS);

	shaders.blend_shapes.init();
	shaders.effect_blur.init();
	shaders.cubemap_filter.init();
	shaders.cubemap_filter.set_conditional(
			CubemapFilterShaderGLES3::LOW_QUALITY, !bool(_get_setting("rendering/quality/reflections/high_quality_ggx")));
	shaders.particles.init();
}

bool RasterizerStorageGLES3::has_os_feature(const String &p_feature) const {
	const std::pair<const char *, bool> FEATURES[] = {
		{ "bptc", config.bptc_supported },
		{ "s3tc", config.s3tc_supported },
		{ "etc", config.etc_supported },
		{ "etc2", config.etc2_supported },
		{ "pvrtc", config.pvrtc_supported },
	};
	for (const auto &[name, is_supported] : FEATURES) {
		if (p_feature == name) {
			return is_supported;
		}
	}
	return false;
}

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

bool RasterizerStorageGLES3::free(const RID &p_rid) {
	return _free(gi_probe_data_owner, p_rid) || _free(canvas_light_shadow_owner, p_rid) || _free(canvas_occluder_owner, p_rid) ||
			RasterizerStorageGLES::free(p_rid);
}

RasterizerStorageGLES3::~RasterizerStorageGLES3() {
	delete_records(gi_probe_data_owner);
	delete_records(canvas_light_shadow_owner);
	delete_records(canvas_occluder_owner);
}
