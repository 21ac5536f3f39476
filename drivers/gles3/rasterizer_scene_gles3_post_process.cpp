// From the light of a view to the picture that the render target shows.
#include "drivers/gles3/rasterizer_scene_gles3.h"

void RasterizerSceneGLES3::_apply_post_process(const Environment *, const CameraMatrix &) {
	RenderTarget *rt = storage->frame.current_rt;
	gl::DepthMask(GL_FALSE);
	gl::Disable(GL_DEPTH_TEST);
	gl::Disable(GL_CULL_FACE);
	gl::Disable(GL_BLEND);
	gl::DepthFunc(GL_LEQUAL);
	gl::ColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);
	if (!rt || !storage->require_mip_maps(rt)) {
		return;
	}
	const RenderTarget::Effects::MipMaps &picture = rt->effects.mip_maps[0];
	if (rt->scene_buffers.active) {
		gl::BindFramebuffer(GL_READ_FRAMEBUFFER, rt->scene_buffers.fbo);
		gl::ReadBuffer(GL_COLOR_ATTACHMENT0);
		gl::BindFramebuffer(GL_DRAW_FRAMEBUFFER, picture.sizes[0].fbo);
		gl::BlitFramebuffer(0, 0, rt->width, rt->height, 0, 0, rt->width, rt->height, GL_COLOR_BUFFER_BIT, GL_NEAREST);
	}

	gl::BindFramebuffer(GL_FRAMEBUFFER, rt->get_output_fbo());
	gl::Viewport(0, 0, rt->width, rt->height);
	gl::ActiveTexture(GL_TEXTURE0);
	gl::BindTexture(GL_TEXTURE_2D, picture.color);
	CopyShaderGLES3 &copy = storage->shaders.copy;
	copy.set_conditional(CopyShaderGLES3::LINEAR_TO_SRGB, !rt->flags[RasterizerStorage::RENDER_TARGET_KEEP_3D_LINEAR]);
	copy.set_conditional(CopyShaderGLES3::V_FLIP, rt->flags[RasterizerStorage::RENDER_TARGET_VFLIP]);
	copy.set_conditional(CopyShaderGLES3::DISABLE_ALPHA, !rt->flags[RasterizerStorage::RENDER_TARGET_TRANSPARENT]);
	copy.bind();
	storage->draw_quad();
	copy.set_conditional(CopyShaderGLES3::LINEAR_TO_SRGB, false);
	copy.set_conditional(CopyShaderGLES3::V_FLIP, false);
	copy.set_conditional(CopyShaderGLES3::DISABLE_ALPHA, false);
}
