// The storage of the OpenGL 3.3 renderer: what lies in graphics memory for the records of its bases, and the programs that work on it.
// Only the thread that owns the context calls it, but for creating records, which touches no OpenGL.
//
// The renderers of canvases and scenes read the records, `config`, `frame`, `info`, `resources` and `shaders` directly. There is a
// source for each family of records, like _textures or _meshes.
#pragma once

#include "drivers/gles3/shader_compiler_gles3.h"
#include "drivers/gles3/shaders/blend_shape.glsl.h"
#include "drivers/gles3/shaders/copy.glsl.h"
#include "drivers/gles3/shaders/cubemap_filter.glsl.h"
#include "drivers/gles3/shaders/particles.glsl.h"
#include "drivers/gles_common/programs/effect_blur.glsl.h"
#include "drivers/gles_common/rasterizer_storage_gles.h"

class RasterizerStorageGLES3 : public RasterizerStorageGLES {
public:
	struct Shaders {
		CopyShaderGLES3 copy;
		ShaderCompilerGLES3 compiler;
		CubemapFilterShaderGLES3 cubemap_filter;
		BlendShapeShaderGLES3 blend_shapes;
		EffectBlurShaderGLES effect_blur{ ShaderGLES3::DIALECT };
		ParticlesShaderGLES3 particles;
	};
	Shaders shaders;

	// Blended vertices. Both have room for `transform_feedback_size` bytes and grow when a mesh needs more.
	BufferName transform_feedback_buffers[2];
	VertexArrayName transform_feedback_array;
	int transform_feedback_size = 0;

	// For ambient occlusion: points in a half sphere, and a 4 by 4 texture of directions to turn them to.
	Vector<Vector3> ssao_kernel;
	TextureName ssao_noise;

	struct Sky : RasterizerStorageMemory::Sky {
		// Both hold two halves of the sky, one above the other. `radiance` has six steps of roughness, as layers of an array or as mipmaps.
		// Filtering takes long, so they are made for the first view that shows the sky.
		TextureName radiance;
		TextureName irradiance;
	};

	struct Surface : RasterizerStorageGLES::Surface {
		// Lines around the triangles, always with 32 bits; 0 unless they were asked for.
		BufferName index_wireframe_id;
		VertexArrayName array_wireframe_id;
		VertexArrayName instancing_array_wireframe_id;
		int index_wireframe_len = 0;
		LocalVector<VertexArrayName> blend_shape_array_ids;
	};

	// Light in the cells of a probe.
	struct GIProbeData : RID_Data {
		int width = 0;
		int height = 0;
		int depth = 0;
		int level_count = 0;
		TextureName texture;
	};

	struct Particles : RasterizerStorageMemory::Particles {
		// Each particle has six times four numbers: colour, velocity and whether it lives, its own data, and the rows of its matrix.
		static constexpr int FLOATS = 24;

		// The first one holds them as they are, the second gets the next step. The arrays read attributes 0 to 5.
		BufferName particle_buffers[2];
		VertexArrayName particle_vaos[2];
		// In particles.
		int buffer_amount = 0;
		// Copies of the last frames, for those that are sorted by depth.
		BufferName particle_buffer_histories[2];
		VertexArrayName particle_vao_histories[2];
		bool particle_valid_histories[2] = {};
		bool histories_enabled = false;

		// Nothing has lived for a while.
		bool inactive = true;
		float inactive_time = 0;
		// Where the particles are in their cycle, from 0 to 1.
		float phase = 0;
		uint32_t cycle_number = 0;
		uint32_t random_seed = 0;
		// Time that was too short for a step.
		float frame_remainder = 0;
		// The next step begins anew.
		bool clear = true;
		SelfList<Particles> particle_element{ this };

		// The amount may have grown since the last step.
		int get_drawn_amount() const { return MIN(amount, buffer_amount); }
	};

	// What a viewport is drawn into. `fbo` and what 3D views are drawn into first exist as long as it has a size; the rest comes when it
	// is first asked for, by the `require_...` calls below.
	struct RenderTarget : RasterizerStorageGLES::RenderTarget {
		// Format of the colours, which the 3D buffers have, too.
		GLenum color_internal_format = GL_RGBA8;
		GLenum color_type = GL_UNSIGNED_BYTE;

		// For the pictures of shutter glasses.
		FramebufferName hvk_3dvision_fbo;
		TextureName hvk_3dvision_color;

		// For cameras of headsets: what the target showed before, and what the camera sees.
		FramebufferName xr_fbo[2];
		TextureName xr_color[2];
		int xr_saved_width = 0;
		int xr_saved_height = 0;

		struct SceneBuffers {
			// 3D views have buffers of their own; `effects_active` tells whether all of them, or only the first two.
			bool active = false;
			bool effects_active = false;
			FramebufferName fbo;
			RenderbufferName depth;
			// Attachments 0 to 5.
			RenderbufferName diffuse;
			RenderbufferName specular;
			RenderbufferName normal_roughness;
			RenderbufferName position;
			RenderbufferName normal;
			RenderbufferName subsurface;

			// What effects read. Attachments 0 to 2.
			FramebufferName effect_fbo;
			TextureName effect;
			TextureName effect_position;
			TextureName effect_normal;
		};
		SceneBuffers scene_buffers;

		struct Effects {
			// The picture, and smaller and smaller ones of it: the second chain begins with half of its size.
			struct MipMaps {
				struct Size {
					FramebufferName fbo;
					int width = 0;
					int height = 0;
				};
				LocalVector<Size> sizes;
				TextureName color;
				// The index of the last one.
				int levels = 0;
			};
			MipMaps mip_maps[2];

			struct SSAO {
				FramebufferName blur_fbo[2];
				TextureName blur_color[2];
			};
			SSAO ssao;
		};
		Effects effects;

		// The brightness that eyes have got used to, in a single pixel.
		struct Exposure {
			FramebufferName fbo;
			TextureName color;
		};
		Exposure exposure;
		uint64_t exposure_last_tick = 0;
	};

	// Names of the records, for drawing. Null for an empty RID; null with a report for an unknown one.
	RECORD_GETTER(Sky, sky)
	RECORD_GETTER(GIProbe, gi_probe)
	RECORD_GETTER(GIProbeData, gi_probe_data)
	RECORD_GETTER(Particles, particles)
	RECORD_GETTER(RenderTarget, render_target)
	RenderTarget *get_current_rt() const { return static_cast<RenderTarget *>(frame.current_rt); }
	static Surface *get_surface(const Mesh *p_mesh, int p_surface) { return static_cast<Surface *>(p_mesh->surfaces[p_surface]); }

	RID sky_create() override { return sky_owner.make_rid(memnew(Sky)); }
	// Makes what surfaces reflect of it, which takes a while.
	void sky_set_texture(const RID &p_sky, const RID &p_cube_map, int p_radiance_size) override;
	// With its reflections, or null while there are none. May draw.
	const Sky *require_sky(const RID &p_sky);
	RID texture_create_radiance_cubemap(const RID &p_source, int p_resolution) const override;
	// Levels without pixels, each half as large as the last, of the texture that is bound.
	static void allocate_2d_mip_levels(
			GLenum p_target, int p_count, GLenum p_internal_format, int p_width, int p_height, GLenum p_format, GLenum p_type);

	// Blends the shapes of a surface, a weight each, and binds the result in place of its own array, which is then drawn at once: the
	// next call writes over it.
	void mesh_render_blend_shapes(const Surface *p_surface, const Vector<float> &p_weights);

	RID gi_probe_dynamic_data_create(int p_width, int p_height, int p_depth, GIProbeCompression p_compression) override;
	void gi_probe_dynamic_data_update(const RID &p_data, int p_depth_slice, int p_slice_count, int p_mipmap, const void *p_texels) override;

	RID particles_create() override { return particles_owner.make_rid(memnew(Particles)); }
	void hvk_particles_set_max_amount(const RID &p_particles, int p_amount) override;
	void particles_set_amount(const RID &p_particles, int p_amount) override;
	void particles_set_custom_aabb(const RID &p_particles, const AABB &p_aabb) override;
	void particles_set_draw_order(const RID &p_particles, VisualServer::ParticlesDrawOrder p_order) override;
	void particles_set_emitting(const RID &p_particles, bool p_emitting) override;
	bool particles_get_emitting(const RID &p_particles) override;
	bool particles_is_inactive(const RID &p_particles) override;
	void particles_request_process(const RID &p_particles) override;
	AABB particles_get_current_aabb(const RID &p_particles) override;
	void update_dirty_resources() override;

	void set_stereo_rendering(bool p_enabled) override { hvk_3dvision_enabled = p_enabled; }
	void hvk_set_3dvision_state(const RID &p_render_target, bool p_state) override;
	void hvk_create_xr_fbo(const RID &p_render_target, const Vector2 &p_size) override;
	void hvk_before_draw_xr_camera(const RID &p_render_target, const Vector2 &p_size) override;
	void after_draw_xr_camera(const RID &p_render_target, const Vector2 &p_size) override;
	// Make what a target has only when somebody needs it; true when it is there. They leave nothing bound to texture unit 0, and the
	// framebuffers as they were.
	bool require_effect_buffers(RenderTarget *p_rt);
	bool require_ssao(RenderTarget *p_rt);
	bool require_exposure(RenderTarget *p_rt);
	bool require_mip_maps(RenderTarget *p_rt);
	// Copies the target's picture into its chain of smaller and softer ones, which must be there: all of it, or a section from 0 to 1.
	// Blending and scissor are off. It leaves another framebuffer and viewport.
	void copy_to_mip_maps(const RenderTarget *p_rt, const Rect2 &p_section);
	// The same for a picture that is in the chain already.
	void blur_mip_maps(const RenderTarget *p_rt, const Rect2 &p_section);

	GLuint get_screen_copy(const RasterizerStorageGLES::RenderTarget *p_rt) const override {
		return static_cast<const RenderTarget *>(p_rt)->effects.mip_maps[0].color;
	}
	bool copy_screen(RasterizerStorageGLES::RenderTarget *p_rt, const Rect2 &p_section) override;

	// Once, with the context current.
	void initialize();
	bool free(const RID &p_rid) override;
	void set_debug_generate_wireframes(bool p_generate) override { config.generate_wireframes = p_generate; }

	RasterizerStorageGLES3() : RasterizerStorageGLES(ShaderGLES3::DIALECT) {
		programs[VisualServer::SHADER_PARTICLES] = &shaders.particles;
	}
	~RasterizerStorageGLES3() override;

protected:
	SelfList<Particles>::List particle_update_list;
	RID_Owner<GIProbeData> gi_probe_data_owner;

	bool hvk_3dvision_enabled = false;

	void _read_capabilities();

	RenderTarget *_create_render_target() override { return memnew(RenderTarget); }
	void _render_target_allocate(RasterizerStorageGLES::RenderTarget *p_rt) override;
	void _render_target_clear(RasterizerStorageGLES::RenderTarget *p_rt) override;
	void _allocate_scene_buffers(RenderTarget *p_rt);
	static void _make_color(TextureName &r_texture, GLenum p_attachment, const RenderTarget *p_rt, int p_width, int p_height);
	PixelFormat _get_pixel_format(Image::Format p_format, VisualServer::TextureType p_type, uint32_t p_flags) const override;

	void _read_as_linear(Texture *p_texture) const;
	void _filter_sky(Sky *p_sky);
	void _make_irradiance(Sky *p_sky, const Texture *p_texture);
	void _make_radiance(Sky *p_sky, const Texture *p_texture);
	RID _filter_cube_map(Texture *p_source, int p_resolution);

	Surface *_create_surface() override { return memnew(Surface); }
	void _upload_surface(RasterizerStorageMemory::Surface *p_surface) override;
	void _make_wireframe(Surface *p_surface, const PoolVector<uint8_t> &p_indices);

	void _require_particle_buffers(Particles *p_particles);
	void _particles_update_histories(Particles *p_particles);
	bool _update_activity(Particles *p_particles);
	void _bind_process_material(const Particles *p_particles);
	void _particles_process(Particles *p_particles, float p_delta);
	void _step_particles(Particles *p_particles);
	void update_particles();

	ShaderCompiler &_get_compiler() override { return shaders.compiler; }
	void _upload_uniform_block(Material *p_material, const LocalVector<uint8_t> &p_block) override;
};
