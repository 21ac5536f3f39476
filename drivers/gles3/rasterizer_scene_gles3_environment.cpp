// What is behind a view and all around it, as the scene program reads it.
#include "drivers/gles3/rasterizer_scene_gles3.h"
#include "drivers/gles_common/linear_color.h"

using Environment = RasterizerSceneGLES3::Environment;

static void _write(const Color &p_color, float p_alpha, float r_numbers[4]) {
	r_numbers[0] = p_color.r;
	r_numbers[1] = p_color.g;
	r_numbers[2] = p_color.b;
	r_numbers[3] = p_alpha;
}

static void _write(const Color &p_color, float r_numbers[4]) { _write(p_color, p_color.a, r_numbers); }

// Fills the two blocks that hold for a whole view and sends them. They live in state between
// calls, so what a branch leaves out keeps its last value. The structs are sent byte for byte and
// have to match the layout that the shader declares.
void RasterizerSceneGLES3::_setup_environment_data(
		const Environment *p_env, const CameraMatrix &p_projection, const Transform &p_transform, bool p_no_fog) {
	SceneDataUBO &data = state.ubo_data;
	data.projection_matrix = p_projection;
	data.inv_projection_matrix = p_projection.inverse();
	data.camera_inverse_matrix = CameraMatrix(p_transform.affine_inverse());
	data.camera_matrix = CameraMatrix(p_transform);
	data.time = storage->frame.time[0];
	data.z_far = p_projection.get_z_far();

	const Color clear_color = srgb_to_linear(storage->frame.clear_request_color);
	EnvironmentRadianceUBO &radiance = state.env_radiance_data;
	if (p_env) {
		data.bg_energy = p_env->background_energy;
		data.ambient_energy = p_env->ambient_light_energy;
		_write(srgb_to_linear(p_env->ambient_light_color), data.ambient_light_color);
		switch (p_env->background_mode) {
			case VisualServer::ENV_BG_CLEAR_COLOR: _write(clear_color, data.bg_color); break;
			case VisualServer::ENV_BG_COLOR: _write(srgb_to_linear(p_env->background_color), data.bg_color); break;
			// Any other mode, such as a sky, gets black here.
			default: _write(Color(0, 0, 0, 1), data.bg_color); break;
		}
		// Read from right to left: the camera takes a direction from the view to the world, then
		// the sky's own turn is undone. A sky turned by 30 degrees is therefore looked up at -30.
		radiance.radiance_inverse_xform = CameraMatrix(Transform(p_env->background_sky_orientation).affine_inverse() * p_transform);
		radiance.radiance_ambient_contribution = p_env->ambient_light_sky_contribution;
		data.ambient_occlusion_affect_light = p_env->ssao_light_affect;
		data.ambient_occlusion_affect_ao_channel = p_env->ssao_ao_channel_affect;

		// The bool becomes 1 or 0 in the fourth number, and p_no_fog wins over the environment.
		// That leaves no room for the colour's alpha, which goes into fog_density instead.
		_write(srgb_to_linear(p_env->fog_color), p_env->fog_enabled && !p_no_fog, data.fog_color_enabled);
		data.fog_density = p_env->fog_color.a;
		_write(srgb_to_linear(p_env->fog_sun_color), p_env->fog_sun_amount, data.fog_sun_color_amount);
		data.fog_depth_enabled = p_env->fog_depth_enabled;
		data.fog_depth_begin = p_env->fog_depth_begin;
		data.fog_depth_end = p_env->fog_depth_end;
		data.fog_depth_curve = p_env->fog_depth_curve;
		data.fog_transmit_enabled = p_env->fog_transmit_enabled;
		data.fog_transmit_curve = p_env->fog_transmit_curve;
		data.fog_height_enabled = p_env->fog_height_enabled;
		data.fog_height_min = p_env->fog_height_min;
		data.fog_height_max = p_env->fog_height_max;
		data.fog_height_curve = p_env->fog_height_curve;
	} else {
		data.bg_energy = 1;
		data.ambient_energy = 1;
		_write(clear_color, data.ambient_light_color);
		_write(clear_color, data.bg_color);
		radiance.radiance_inverse_xform = CameraMatrix(p_transform);
		radiance.radiance_ambient_contribution = 0;
		data.ambient_occlusion_affect_light = 0;
		// Only the flag is cleared. The other fog numbers keep what the last environment wrote.
		data.fog_color_enabled[3] = 0;
	}

	// The width of one texel in texture coordinates: a map of 4096 gives about 0.00024. Without a
	// map it is 0, which also keeps the division from meeting a zero.
	const float shadow_pixel_size = directional_shadow.size > 0 ? 1.0f / directional_shadow.size : 0;
	data.directional_shadow_pixel_size[0] = data.directional_shadow_pixel_size[1] = shadow_pixel_size;
	if (_msm_in_use()) {
		_bind_texture(UNIT_DIRECTIONAL_SHADOW_MSM, GL_TEXTURE_2D, directional_shadow.moments.msm_color);
	} else {
		_bind_texture(UNIT_DIRECTIONAL_SHADOW, GL_TEXTURE_2D, directional_shadow.map.depth);
		// A lookup now gives the outcome of a comparison and not the depth: 1 where the asked
		// depth is less than the stored one, otherwise 0. The setting goes to the texture bound at
		// the active unit, so _bind_texture has to leave its unit active.
		gl::TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_COMPARE_MODE, GL_COMPARE_REF_TO_TEXTURE);
		gl::TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_COMPARE_FUNC, GL_LESS);
	}

	gl::BindBuffer(GL_UNIFORM_BUFFER, state.scene_ubo);
	gl::BufferData(GL_UNIFORM_BUFFER, sizeof(data), &data, GL_DYNAMIC_DRAW);
	gl::BindBuffer(GL_UNIFORM_BUFFER, state.env_radiance_ubo);
	gl::BufferData(GL_UNIFORM_BUFFER, sizeof(radiance), &radiance, GL_DYNAMIC_DRAW);
	// Clears the general binding only. Buffers that are bound to a block by index stay there.
	gl::BindBuffer(GL_UNIFORM_BUFFER, 0);
}
