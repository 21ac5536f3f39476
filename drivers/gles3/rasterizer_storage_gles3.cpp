#include "drivers/gles3/rasterizer_storage_gles3.h"

String RasterizerStorageGLES3::get_video_adapter_name() const { return reinterpret_cast<const char *>(gl::GetString(GL_RENDERER)); }

String RasterizerStorageGLES3::get_video_adapter_vendor() const { return reinterpret_cast<const char *>(gl::GetString(GL_VENDOR)); }

void RasterizerStorageGLES3::initialize() {
	shaders.copy.init();
	shaders.blend_shapes.init();
	shaders.cubemap_filter.init();
	shaders.particles.init();
}
