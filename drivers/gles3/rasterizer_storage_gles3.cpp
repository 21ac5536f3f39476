#include "drivers/gles3/rasterizer_storage_gles3.h"

#include "core/engine/project_settings.h"
#include "servers/visual/delete_records.h"

static Variant _get_setting(const char *p_name) { return ProjectSettings::get_singleton()->get(p_name); }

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

void RasterizerStorageGLES3::_read_capabilities() {
	GLint extension_count = 0;
	gl::GetIntegerv(GL_NUM_EXTENSIONS, &extension_count);
	for (GLint i = 0; i < extension_count; ++i) {
		config.extensions.insert(reinterpret_cast<const char *>(gl::GetStringi(GL_EXTENSIONS, i)));
	}
	const auto has = [this](const char *p_extension) { return config.extensions.has(p_extension); };
	config.latc_supported = has("GL_EXT_texture_compression_latc");
	config.bptc_supported = has("GL_ARB_texture_compression_bptc");
	config.etc_supported = has("GL_OES_compressed_ETC1_RGB8_texture");
	config.pvrtc_supported = has("GL_IMG_texture_compression_pvrtc");
	config.srgb_decode_supported = has("GL_EXT_texture_sRGB_decode");
	gl::GetIntegerv(GL_MAX_TEXTURE_IMAGE_UNITS, &config.max_texture_image_units);
	config.use_rgba_2d_shadows = !config.framebuffer_float_supported;
	config.use_texture_array_environment = _get_setting("rendering/quality/reflections/texture_array_reflections");
	config.use_high_quality_reflections = _get_setting("rendering/quality/reflections/high_quality_ggx");
	config.use_depth_prepass = _get_setting("rendering/quality/depth_prepass/enable") && !_is_depth_prepass_slow(get_video_adapter_name());
}

void RasterizerStorageGLES3::initialize() {
	ProjectSettings *settings = ProjectSettings::get_singleton();
	const char *blend_shape_size = "rendering/limits/buffers/blend_shape_max_buffer_size_kb";
	global_def_hidden(blend_shape_size, 2, 4096, true);
	settings->set_custom_property_info(
			blend_shape_size, PropertyInfo(Variant::INT, blend_shape_size, PROPERTY_HINT_RANGE, "0,8192,1,or_greater"));
	_read_capabilities();
	_read_config();

	shaders.copy.init();
	_make_default_resources();
	_make_plain_texture(resources.white_tex_3d, GL_TEXTURE_3D, 255, 255, 255);
	_make_plain_texture(resources.white_tex_array, GL_TEXTURE_2D_ARRAY, 255, 255, 255);
	gl::Enable(GL_TEXTURE_CUBE_MAP_SEAMLESS);

	shaders.blend_shapes.init();
	shaders.effect_blur.init();
	shaders.cubemap_filter.init();
	shaders.cubemap_filter.set_conditional(CubemapFilterShaderGLES3::LOW_QUALITY, !config.use_high_quality_reflections);
	shaders.particles.init();
}

bool RasterizerStorageGLES3::free(const RID &p_rid) {
	if (!gi_probe_data_owner.owns(p_rid)) {
		return RasterizerStorageGLES::free(p_rid);
	}
	GIProbeData *data = get_gi_probe_data(p_rid);
	gi_probe_data_owner.free(p_rid);
	memdelete(data);
	return true;
}

RasterizerStorageGLES3::~RasterizerStorageGLES3() { delete_records(gi_probe_data_owner); }
