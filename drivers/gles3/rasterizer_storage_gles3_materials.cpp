/*
 * Copies a material's uniform block into its OpenGL buffer, which is kept while the size of the
 * block stays the same, made anew when it changes, and deleted when the block becomes empty.
 */
#include "drivers/gles3/rasterizer_storage_gles3.h"

void RasterizerStorageGLES3::_upload_uniform_block(Material *p_material, const LocalVector<uint8_t> &p_block) {
	if (p_material->uniform_buffer_size != p_block.size()) {
		if (p_material->uniform_buffer) {
			gl::DeleteBuffers(1, &p_material->uniform_buffer);
			p_material->uniform_buffer = 0;
		}
		p_material->uniform_buffer_size = p_block.size();
	}
	if (p_block.empty()) {
		return;
	}
	if (!p_material->uniform_buffer) {
		gl::GenBuffers(1, &p_material->uniform_buffer);
	}
	gl::BindBuffer(GL_UNIFORM_BUFFER, p_material->uniform_buffer);
	gl::BufferData(GL_UNIFORM_BUFFER, p_block.size(), p_block.ptr(), GL_STATIC_DRAW);
	gl::BindBuffer(GL_UNIFORM_BUFFER, 0);
}
