// Shadows of 2D lights: what lights see, and what stands in their way.
#include "drivers/gles_common/rasterizer_storage_gles.h"

// The shadow buffer pairs a depth renderbuffer, which sorts out the nearest occluder, with a
// colour texture that can be read afterwards. A RID is handed out only once the framebuffer has
// proved complete, so a valid RID means a usable buffer.
RID RasterizerStorageGLES::canvas_light_shadow_buffer_create(int p_size) {
	FAIL_IF_V(p_size <= 0, RID());
	CanvasLightShadow *cls = memnew(CanvasLightShadow);
	// Only the width follows the caller; the height is the one the struct starts with. Asking for
	// 8192 where textures end at 4096 gives 4096, without an error.
	cls->size = MIN(p_size, config.max_texture_size);
	gl::ActiveTexture(GL_TEXTURE0);
	gl::BindFramebuffer(GL_FRAMEBUFFER, cls->fbo.make());
	gl::BindRenderbuffer(GL_RENDERBUFFER, cls->depth.make());
	gl::RenderbufferStorage(GL_RENDERBUFFER, GL_DEPTH_COMPONENT24, cls->size, cls->height);
	gl::FramebufferRenderbuffer(GL_FRAMEBUFFER, GL_DEPTH_ATTACHMENT, GL_RENDERBUFFER, cls->depth);
	gl::BindRenderbuffer(GL_RENDERBUFFER, 0);

	gl::BindTexture(GL_TEXTURE_2D, cls->distance.make());
	// Both formats take four bytes a texel. Nearest filtering below hands back stored texels
	// unmixed, which matters when one number is spread over several channels.
	if (config.use_rgba_2d_shadows) {
		gl::TexImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, cls->size, cls->height, 0, GL_RGBA, GL_UNSIGNED_BYTE, nullptr);
	} else {
		gl::TexImage2D(GL_TEXTURE_2D, 0, GL_R32F, cls->size, cls->height, 0, GL_RED, GL_FLOAT, nullptr);
	}
	gl::TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_NEAREST);
	gl::TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
	gl::TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_S, GL_CLAMP_TO_EDGE);
	gl::TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_T, GL_CLAMP_TO_EDGE);
	gl::FramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, cls->distance, 0);

	// The check speaks of the framebuffer that is bound, so it has to come before the system one
	// is bound again.
	const GLenum status = gl::CheckFramebufferStatus(GL_FRAMEBUFFER);
	gl::BindFramebuffer(GL_FRAMEBUFFER, system_fbo);
	if (status != GL_FRAMEBUFFER_COMPLETE) {
		memdelete(cls);
		FAIL_AS_V("Condition \"status != 0x8CD5\" is true. Returned: RID()", true, RID());
	}
	return canvas_light_shadow_owner.make_rid(cls);
}

void RasterizerStorageGLES::canvas_light_occluder_set_polylines(const RID &p_occluder, const PoolVector<Vector2> &p_lines) {
	CanvasOccluder *co = get_canvas_occluder(p_occluder);
	FAIL_IF(!co);
	// Four corners each, numbered with 16 bits.
	constexpr int MAX_LINES = 16384;
	// Two points make a line, and an odd last point is dropped here: 5 points give 2 lines.
	const int line_count = p_lines.size() / 2;
	// 16384 lines make 65536 corners, the last numbered 65535, which is the most a uint16_t holds.
	// Too many lines leave the old occluder untouched, since nothing has been stored yet.
	FAIL_IF(line_count > MAX_LINES);
	co->lines = p_lines;
	const int index_count = line_count * 6;
	if (index_count != co->index_count) {
		co->vertex_id.release();
		co->index_id.release();
		co->index_count = index_count;
	}
	if (index_count == 0) {
		return;
	}

	LocalVector<Vector3> vertices;
	LocalVector<uint16_t> indices;
	vertices.reserve(line_count * 4);
	indices.reserve(index_count);
	const PoolVector<Vector2>::Read points = p_lines.read();
	constexpr float TOP = 16384;
	for (int i = 0; i < line_count; ++i) {
		const Vector2 &from = points[i * 2];
		const Vector2 &to = points[i * 2 + 1];
		// The indices go in before the corners, while the size of the list is still the number of
		// this line's first corner. The second line gets 4, 5, 6, 6, 7, 4: two triangles that
		// share a diagonal.
		for (const int corner : { 0, 1, 2, 2, 3, 0 }) {
			indices.push_back(uint16_t(vertices.size() + corner));
		}
		// Each line becomes an upright wall, from 16384 down to -16384 in z.
		vertices.push_back(Vector3(from.x, from.y, TOP));
		vertices.push_back(Vector3(to.x, to.y, TOP));
		vertices.push_back(Vector3(to.x, to.y, -TOP));
		vertices.push_back(Vector3(from.x, from.y, -TOP));
	}

	// The array keeps the buffer of indices that is bound with it.
	gl::BindVertexArray(co->array_id.make());
	gl::BindBuffer(GL_ARRAY_BUFFER, co->vertex_id.make());
	gl::BufferData(GL_ARRAY_BUFFER, vertices.size() * sizeof(Vector3), vertices.ptr(), GL_STATIC_DRAW);
	gl::EnableVertexAttribArray(VisualServer::ARRAY_VERTEX);
	// The pointer remembers the buffer bound at this moment, so unbinding it at the end does no
	// harm to the array.
	gl::VertexAttribPointer(VisualServer::ARRAY_VERTEX, 3, GL_FLOAT, GL_FALSE, 0, nullptr);
	gl::BindBuffer(GL_ELEMENT_ARRAY_BUFFER, co->index_id.make());
	gl::BufferData(GL_ELEMENT_ARRAY_BUFFER, indices.size() * sizeof(uint16_t), indices.ptr(), GL_DYNAMIC_DRAW);
	gl::BindVertexArray(0);
	gl::BindBuffer(GL_ARRAY_BUFFER, 0);
}
