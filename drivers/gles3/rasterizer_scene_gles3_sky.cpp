// The panorama behind everything.
#include "drivers/gles3/rasterizer_scene_gles3.h"

void RasterizerSceneGLES3::_draw_sky(const Storage::Sky *p_sky, const CameraMatrix &p_projection, const Transform &p_transform,
		bool p_vflip, float p_custom_fov, float p_energy, const Basis &p_sky_orientation) {
	FAIL_IF(!p_sky);
	const Storage::Texture *tex = storage->get_texture(p_sky->panorama);
	FAIL_IF(!tex);
	gl::ActiveTexture(GL_TEXTURE0);
	storage->bind_texture(p_sky->panorama, true);
	gl::DepthMask(GL_TRUE);
	gl::Enable(GL_DEPTH_TEST);
	gl::Disable(GL_CULL_FACE);
	gl::Disable(GL_BLEND);
	gl::DepthFunc(GL_LEQUAL);
	gl::ColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);

	CameraMatrix camera = p_projection;
	if (p_custom_fov != 0) {
		camera.set_perspective(p_custom_fov, p_projection.get_aspect(), p_projection.get_z_near(), p_projection.get_z_far());
	}
	const bool is_asymmetric = camera.matrix[2][0] != 0 || camera.matrix[2][1] != 0;
	struct Vertex {
		Vector3 position;
		Vector3 direction;
	};
	const real_t up = p_vflip ? -1 : 1;
	Vertex vertices[] = {
		{ Vector3(-1, -up, 1), Vector3(0, 1, 0) },
		{ Vector3(1, -up, 1), Vector3(1, 1, 0) },
		{ Vector3(1, up, 1), Vector3(1, 0, 0) },
		{ Vector3(-1, up, 1), Vector3(0, 0, 0) },
	};
	if (!is_asymmetric) {
		const Vector2 extents = camera.get_viewport_half_extents();
		const real_t z_near = p_projection.get_z_near();
		for (Vertex &vertex : vertices) {
			Vector3 &direction = vertex.direction;
			direction = Vector3((direction.x * 2 - 1) * extents.x, (direction.y * 2 - 1) * -extents.y, -z_near);
			direction = p_transform.basis.xform(direction).normalized();
			direction.z = -direction.z;
		}
	}
	gl::BindBuffer(GL_ARRAY_BUFFER, state.sky_verts);
	gl::BufferData(GL_ARRAY_BUFFER, sizeof(vertices), vertices, GL_DYNAMIC_DRAW);
	gl::BindBuffer(GL_ARRAY_BUFFER, 0);

	CopyShaderGLES3 &copy = storage->shaders.copy;
	copy.set_conditional(CopyShaderGLES3::DRAW_XR_CAMERA, xr_camera.is_drawn);
	copy.set_conditional(CopyShaderGLES3::USE_ASYM_PANO, is_asymmetric);
	copy.set_conditional(CopyShaderGLES3::USE_PANORAMA, !is_asymmetric);
	copy.set_conditional(CopyShaderGLES3::USE_MULTIPLIER, true);
	copy.bind();
	if (xr_camera.is_drawn) {
		_bind_xr_window(state.xr_sky_ubo, BLOCK_XR_SKY);
	}
	copy.set_uniform(CopyShaderGLES3::MULTIPLIER, p_energy);
	copy.set_uniform(CopyShaderGLES3::SKY_TRANSFORM, Transform(p_sky_orientation).affine_inverse());
	if (is_asymmetric) {
		copy.set_uniform(
				CopyShaderGLES3::ASYM_PROJ, Color(camera.matrix[2][0], camera.matrix[0][0], camera.matrix[2][1], camera.matrix[1][1]));
		copy.set_uniform(CopyShaderGLES3::PANO_TRANSFORM, p_transform);
	}
	gl::BindVertexArray(state.sky_array);
	gl::DrawArrays(GL_TRIANGLE_FAN, 0, 4);
	gl::BindVertexArray(0);
	for (const CopyShaderGLES3::Conditional conditional : { CopyShaderGLES3::DRAW_XR_CAMERA, CopyShaderGLES3::USE_ASYM_PANO,
				 CopyShaderGLES3::USE_PANORAMA, CopyShaderGLES3::USE_MULTIPLIER }) {
		copy.set_conditional(conditional, false);
	}
}
