#include "drivers/gles3/rasterizer_storage_gles3.h"

String RasterizerStorageGLES3::get_video_adapter_name() const { return reinterpret_cast<const char *>(gl::GetString(GL_RENDERER)); }

String RasterizerStorageGLES3::get_video_adapter_vendor() const { return reinterpret_cast<const char *>(gl::GetString(GL_VENDOR)); }

RasterizerStorageGLES3::Texture::~Texture() {
	if (tex_id != 0 && !render_target) {
		gl::DeleteTextures(1, &tex_id);
	}
}

RID RasterizerStorageGLES3::render_target_create() {
	RenderTarget *rt = memnew(RenderTarget);
	Texture *texture = memnew(Texture);
	texture->is_render_target = true;
	texture->render_target = rt;
	rt->texture = texture_owner.make_rid(texture);
	return render_target_owner.make_rid(rt);
}

void RasterizerStorageGLES3::initialize() {
	shaders.copy.init();
	shaders.blend_shapes.init();
	shaders.cubemap_filter.init();
	shaders.particles.init();
}

RasterizerStorageGLES3::Texture *RasterizerStorageGLES3::get_shown_texture(const RID &p_texture) const {
	Texture *texture = get_texture(p_texture);
	return texture && texture_owner.owns(texture->proxy) ? get_texture(texture->proxy) : texture;
}
