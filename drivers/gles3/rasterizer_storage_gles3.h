// The storage of the OpenGL 3.3 renderer: what lies in graphics memory for the records of its bases, and the programs that work on it.
// Only the thread that owns the context calls it, but for creating records, which touches no OpenGL.
//
// The renderers of canvases and scenes read the records, `config`, `frame`, `info`, `resources` and `shaders` directly. There is a
// source for each family of records, like _textures or _meshes.
#pragma once

#include "drivers/gles3/gl_name.h"
#include "drivers/gles3/shader_compiler_gles3.h"
#include "drivers/gles3/shaders/blend_shape.glsl.h"
#include "drivers/gles3/shaders/copy.glsl.h"
#include "drivers/gles3/shaders/cubemap_filter.glsl.h"
#include "drivers/gles3/shaders/effect_blur.glsl.h"
#include "drivers/gles3/shaders/particles.glsl.h"
#include "drivers/gles_common/rasterizer_storage_gles.h"

class RasterizerStorageGLES3 : public RasterizerStorageGLES {
public:
	// The window's framebuffer.
	static constexpr GLuint system_fbo = 0;

	// What the context can do, and what the project wants of it. All but the last three are read once, by `initialize`.
	struct Config {
		Set<String> extensions;
		int max_texture_image_units = 0;
		int max_texture_size = 0;
		int max_cubemap_texture_size = 0;

		bool s3tc_supported = true;
		bool latc_supported = false;
		bool rgtc_supported = true;
		bool bptc_supported = false;
		bool etc_supported = false;
		bool etc2_supported = false;
		bool pvrtc_supported = false;
		bool srgb_decode_supported = false;
		// Textures of any size can repeat and have mipmaps.
		bool npot_repeat_supported = true;
		bool framebuffer_float_supported = true;
		bool framebuffer_half_float_supported = true;
		bool use_rgba_2d_shadows = false;

		// The nearest mipmap instead of two.
		bool use_fast_texture_filter = false;
		bool use_anisotropic_filter = false;
		float anisotropic_level = 1;
		bool use_lightmap_filter_bicubic = true;
		// Reflections lie in the layers of an array instead of mipmaps.
		bool use_texture_array_environment = true;
		bool use_depth_prepass = true;
		bool force_vertex_shading = false;
		// Buffers that are written each frame are replaced first, so that nobody waits for the last frame.
		bool should_orphan = true;

		bool shrink_textures_x2 = false;
		bool generate_wireframes = false;
		bool keep_original_textures = false;
	};
	Config config;

	struct Shaders {
		CopyShaderGLES3 copy;
		ShaderCompilerGLES3 compiler;
		CubemapFilterShaderGLES3 cubemap_filter;
		BlendShapeShaderGLES3 blend_shapes;
		EffectBlurShaderGLES3 effect_blur;
		ParticlesShaderGLES3 particles;
		// What draws each kind of shader. The renderers of scenes and canvases put theirs here before the first shader comes; without one
		// the shaders of its kind are only checked.
		ShaderGLES3 *programs[VisualServer::SHADER_MAX] = { nullptr, nullptr, &particles };
	};
	Shaders shaders;

	struct Resources {
		// For samplers without a texture, by what the shader says of them.
		TextureName white_tex;
		TextureName black_tex;
		TextureName normal_tex;
		TextureName aniso_tex;
		TextureName white_tex_3d;
		TextureName white_tex_array;

		// A triangle fan of four over the whole viewport: attribute 0 is the place from -1 to 1, attribute 4 the same from 0 to 1.
		BufferName quadie;
		VertexArrayName quadie_array;

		// Blended vertices. Both have room for `transform_feedback_size` bytes and grow when a mesh needs more.
		BufferName transform_feedback_buffers[2];
		VertexArrayName transform_feedback_array;
		int transform_feedback_size = 0;

		// For ambient occlusion: points in a half sphere, and a 4 by 4 texture of directions to turn them to.
		Vector<Vector3> ssao_kernel;
		TextureName ssao_noise;
	};
	Resources resources;

	struct Texture : RasterizerStorageMemory::Texture {
		// OpenGL's name. The render target's own when this shows one.
		GLuint tex_id = 0;
		GLenum target = GL_TEXTURE_2D;
		// What its pixels are there.
		GLenum gl_format = 0;
		GLenum gl_internal_format = 0;
		GLenum gl_type = 0;
		bool compressed = false;
		// It can turn sRGB into linear colours when it is read, and does.
		bool srgb = false;
		bool using_srgb = false;
		// Its mipmaps can't be made, so none are used.
		bool ignore_mipmaps = false;
		// Bytes of the last image.
		int data_size = 0;
		// A bit for each side that has an image.
		uint16_t stored_cube_sides = 0;

		// Whoever draws it so for the first time tells the owner.
		struct Detector {
			VisualServer::TextureDetectCallback callback = nullptr;
			void *userdata = nullptr;
		};
		Detector detect_3d;
		Detector detect_srgb;
		Detector detect_normal;

		~Texture() override;
	};

	struct Sky : RasterizerStorageMemory::Sky {
		// Both hold two halves of the sky, one above the other. `radiance` has six steps of roughness, as layers of an array or as mipmaps.
		TextureName radiance;
		TextureName irradiance;
	};

	// An attribute of a vertex, as OpenGL is told of it.
	struct Attrib {
		bool enabled = false;
		bool integer = false;
		GLboolean normalized = GL_FALSE;
		GLint size = 0;
		GLenum type = 0;
		// In bytes; the stride is that of the vertex, for indices that of an index.
		GLsizei stride = 0;
		uint32_t offset = 0;
	};

	struct Surface : RasterizerStorageMemory::Surface {
		struct BlendShape {
			BufferName vertex_id;
			VertexArrayName array_id;
		};

		// By `VisualServer::ArrayType`, which is also where the programs find them.
		Attrib attribs[VisualServer::ARRAY_MAX];
		BufferName vertex_id;
		// 0 without indices.
		BufferName index_id;
		// The second one is for instances: whoever draws them adds what each instance has.
		VertexArrayName array_id;
		VertexArrayName instancing_array_id;
		// Lines around the triangles, always with 32 bits; 0 unless they were asked for.
		BufferName index_wireframe_id;
		VertexArrayName array_wireframe_id;
		VertexArrayName instancing_array_wireframe_id;
		int index_wireframe_len = 0;
		LocalVector<BlendShape> blend_shapes;
		CountedBytes total_data_size;

		GLenum get_index_type() const { return has_long_indices() ? GL_UNSIGNED_INT : GL_UNSIGNED_SHORT; }
	};

	struct MultiMesh : RasterizerStorageMemory::MultiMesh {
		// A copy of `data`, as it was when the frame began.
		BufferName buffer;
	};

	struct Skeleton : RasterizerStorageMemory::Skeleton {
		// A copy of `texture_data`, as it was when the frame began.
		TextureName texture;
		int texture_height = 0;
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
		// Where it is in a cycle, from 0 to 1.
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
	struct RenderTarget : RasterizerStorageMemory::RenderTarget {
		// The finished picture. `color` belongs to the texture of it.
		FramebufferName fbo;
		TextureName color;
		TextureName depth;
		// Those of the 3D buffers are the same.
		GLenum color_internal_format = GL_RGBA8;
		GLenum color_type = GL_UNSIGNED_BYTE;

		// For the pictures of shutter glasses.
		FramebufferName hvk_3dvision_fbo;
		TextureName hvk_3dvision_color;
		bool hvk_3dvision_state = false;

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

		// The picture goes into something that others brought.
		struct External {
			// Theirs too, or `own_fbo` around their textures.
			GLuint fbo = 0;
			FramebufferName own_fbo;
			GLuint color = 0;
			GLuint depth = 0;
			RID texture;
		};
		External external;

		int width = 0;
		int height = 0;
		bool flags[RENDER_TARGET_FLAG_MAX] = { false, false, false, false, false, true, false, false };
		bool used_in_frame = false;
		VisualServer::ViewportMSAA msaa = VisualServer::VIEWPORT_MSAA_DISABLED;
		bool use_fxaa = false;
		bool use_debanding = false;
		RID hvk_win_rid;

		// Where the picture is to go.
		GLuint get_output_fbo() const { return external.fbo ? external.fbo : GLuint(fbo); }
	};

	// What a 2D light sees: four strips of four rows, one for each quarter turn, with the distance of what is nearest.
	struct CanvasLightShadow : RID_Data {
		int size = 0;
		int height = 16;
		FramebufferName fbo;
		RenderbufferName depth;
		TextureName distance;
	};

	// Outlines that throw shadows in 2D: each line is a wall of two triangles across the canvas.
	struct CanvasOccluder : RID_Data {
		VertexArrayName array_id;
		BufferName vertex_id;
		BufferName index_id;
		PoolVector<Vector2> lines;
		// Of `GL_UNSIGNED_SHORT`; 0 for nothing to draw.
		int index_count = 0;
	};

	struct Frame {
		// Null for the window.
		RenderTarget *current_rt = nullptr;
		// The target is to be cleared by whoever draws first.
		bool clear_request = false;
		Color clear_request_color;
		// Seconds, and the same within an hour, a quarter of an hour and a minute.
		float time[4] = {};
		float delta = 0;
		uint64_t count = 0;
	};
	Frame frame;

	// Names of the records, for drawing. Null for an empty RID; null with a report for an unknown one.
#define RECORD_GETTER(m_type, m_name)                                                                                                      \
	m_type *get_##m_name(const RID &p_rid) const { return static_cast<m_type *>(m_name##_owner.getornull(p_rid)); }
	RECORD_GETTER(Texture, texture)
	RECORD_GETTER(Sky, sky)
	RECORD_GETTER(Mesh, mesh)
	RECORD_GETTER(MultiMesh, multimesh)
	RECORD_GETTER(Immediate, immediate)
	RECORD_GETTER(Skeleton, skeleton)
	RECORD_GETTER(Light, light)
	RECORD_GETTER(ReflectionProbe, reflection_probe)
	RECORD_GETTER(GIProbe, gi_probe)
	RECORD_GETTER(GIProbeData, gi_probe_data)
	RECORD_GETTER(LightmapCapture, capture)
	RECORD_GETTER(Particles, particles)
	RECORD_GETTER(RenderTarget, render_target)
	RECORD_GETTER(CanvasLightShadow, canvas_light_shadow)
	RECORD_GETTER(CanvasOccluder, canvas_occluder)
#undef RECORD_GETTER
	static Surface *get_surface(const Mesh *p_mesh, int p_surface) { return static_cast<Surface *>(p_mesh->surfaces[p_surface]); }
	// The one whose pixels it shows.
	Texture *get_shown_texture(const RID &p_texture) const;

	RID texture_create() override { return texture_owner.make_rid(memnew(Texture)); }
	uint32_t texture_get_texid(const RID &p_texture) const override;
	void texture_bind(const RID &p_texture, uint32_t p_number) override;
	void texture_set_flags(const RID &p_texture, uint32_t p_flags) override;
	void texture_set_shrink_all_x2_on_set_data(bool p_shrink) override { config.shrink_textures_x2 = p_shrink; }
	void textures_keep_original(bool p_enable) override { config.keep_original_textures = p_enable; }
	void texture_set_detect_3d_callback(const RID &p_texture, VisualServer::TextureDetectCallback p_callback, void *p_userdata) override;
	void texture_set_detect_srgb_callback(const RID &p_texture, VisualServer::TextureDetectCallback p_callback, void *p_userdata) override;
	void texture_set_detect_normal_callback(
			const RID &p_texture, VisualServer::TextureDetectCallback p_callback, void *p_userdata) override;

	RID sky_create() override { return sky_owner.make_rid(memnew(Sky)); }
	// Makes what surfaces reflect of it, which takes a while.
	void sky_set_texture(const RID &p_sky, const RID &p_cube_map, int p_radiance_size) override;
	RID texture_create_radiance_cubemap(const RID &p_source, int p_resolution) const override;
	// Levels without pixels, each half as large as the last, of the texture that is bound.
	static void allocate_2d_mip_levels(
			GLenum p_target, int p_count, GLenum p_internal_format, int p_width, int p_height, GLenum p_format, GLenum p_type);

	RID multimesh_create() override { return multimesh_owner.make_rid(memnew(MultiMesh)); }
	PoolVector<uint8_t> mesh_surface_get_array(const RID &p_mesh, int p_surface) const override;
	PoolVector<uint8_t> mesh_surface_get_index_array(const RID &p_mesh, int p_surface) const override;
	Vector<PoolVector<uint8_t>> mesh_surface_get_blend_shapes(const RID &p_mesh, int p_surface) const override;
	// Blends the shapes of a surface, a weight each, and binds the result in place of its own array, which is then drawn at once: the
	// next call writes over it.
	void mesh_render_blend_shapes(const Surface *p_surface, const Vector<float> &p_weights);

	RID skeleton_create() override { return skeleton_owner.make_rid(memnew(Skeleton)); }
	RID gi_probe_dynamic_data_create(int p_width, int p_height, int p_depth, GIProbeCompression p_compression) override;
	void gi_probe_dynamic_data_update(const RID &p_data, int p_depth_slice, int p_slice_count, int p_mipmap, const void *p_texels) override;

	RID particles_create() override { return particles_owner.make_rid(memnew(Particles)); }
	void hvk_particles_set_max_amount(const RID &p_particles, int p_amount) override;
	void particles_set_amount(const RID &p_particles, int p_amount) override;
	void particles_set_custom_aabb(const RID &p_particles, const AABB &p_aabb) override;
	void particles_set_draw_order(const RID &p_particles, VisualServer::ParticlesDrawOrder p_order) override;
	bool particles_is_inactive(const RID &p_particles) override;
	void particles_request_process(const RID &p_particles) override;
	AABB particles_get_current_aabb(const RID &p_particles) override;
	void update_dirty_resources() override;

	RID render_target_create() override;
	void render_target_set_size(const RID &p_render_target, int p_width, int p_height) override;
	RID render_target_get_texture(const RID &p_render_target) const override;
	uint32_t render_target_get_depth_texture_id(const RID &p_render_target) const override;
	void render_target_set_external_texture(const RID &p_render_target, uint32_t p_texture_id, uint32_t p_depth_id) override;
	void hvk_render_target_set_external_fbo(const RID &p_render_target, uint32_t p_fbo) override;
	void render_target_set_flag(const RID &p_render_target, RenderTargetFlags p_flag, bool p_value) override;
	void render_target_set_msaa(const RID &p_render_target, VisualServer::ViewportMSAA p_msaa) override;
	void render_target_set_use_fxaa(const RID &p_render_target, bool p_fxaa) override;
	void render_target_set_use_debanding(const RID &p_render_target, bool p_debanding) override;
	bool render_target_was_used(const RID &p_render_target) override;
	void render_target_clear_used(const RID &p_render_target) override;
	void hvk_render_target_set_win_rid(const RID &p_render_target, const RID &p_window) override;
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

	RID canvas_light_shadow_buffer_create(int p_size) override;
	void canvas_light_occluder_set_polylines(const RID &p_occluder, const PoolVector<Vector2> &p_lines) override;
	RID canvas_light_occluder_create() override { return canvas_occluder_owner.make_rid(memnew(CanvasOccluder)); }

	// For coordinates of any size, which scripts may bring.
	static int to_pixel(float p_coordinate) { return std::isnan(p_coordinate) ? 0 : int(CLAMP(p_coordinate, -1e6f, 1e6f)); }

	// Once, with the context current.
	void initialize();
	bool free(const RID &p_rid) override;
	bool has_os_feature(const String &p_feature) const override;
	void set_debug_generate_wireframes(bool p_generate) override { config.generate_wireframes = p_generate; }
	// For samplers that have no texture; 0 where there is none of the kind.
	GLuint get_default_texture(ShaderLanguage::DataType p_type, ShaderLanguage::ShaderNode::Uniform::Hint p_hint, GLenum &r_target) const;
	// What a texture shows, on the active unit; the colours linear or as they are stored. False when it doesn't exist.
	bool bind_texture(const RID &p_texture, bool p_linear);
	// Those of a material that is drawn with the shader, from a texture unit on. What the shader calls a colour becomes linear, but for
	// canvases.
	void bind_material_textures(const Material *p_material, const Shader *p_shader, int p_first_unit, bool p_for_canvas = false);
	// A triangle fan over the whole viewport, with the program that is bound.
	void draw_quad() const;
	~RasterizerStorageGLES3() override;
	String get_video_adapter_name() const override;
	String get_video_adapter_vendor() const override;

protected:
	SelfList<Particles>::List particle_update_list;
	RID_Owner<GIProbeData> gi_probe_data_owner;
	RID_Owner<CanvasLightShadow> canvas_light_shadow_owner;
	RID_Owner<CanvasOccluder> canvas_occluder_owner;

	bool hvk_3dvision_enabled = false;

	void _render_target_allocate(RenderTarget *p_rt);
	void _render_target_clear(RenderTarget *p_rt);
	void _allocate_scene_buffers(RenderTarget *p_rt);
	void _clear_external(RenderTarget *p_rt);
	RID _make_target_texture(RenderTarget *p_rt);
	void _forget(const RID &p_rid) override;

	// How pixels of an image lie in OpenGL.
	struct PixelFormat {
		Image::Format real_format = Image::FORMAT_L8;
		GLenum format = 0;
		GLenum internal_format = 0;
		GLenum type = 0;
		bool compressed = false;
		bool srgb = false;
	};
	PixelFormat _get_pixel_format(Image::Format p_format, VisualServer::TextureType p_type, uint32_t p_flags) const;
	static Ref<Image> _convert(const Ref<Image> &p_image, const PixelFormat &p_format);
	GLuint _make_texture_name(Texture *p_texture);
	void _bind(const Texture *p_texture);
	void _set_sampler(Texture *p_texture);
	void _generate_mipmaps(const Texture *p_texture);
	void _allocate_texture(RasterizerStorageMemory::Texture *p_texture) override;
	void _upload_image(RasterizerStorageMemory::Texture *p_texture, const Ref<Image> &p_image, int p_layer) override;
	void _upload_part(
			RasterizerStorageMemory::Texture *p_texture, const Ref<Image> &p_part, int p_x, int p_y, int p_mipmap, int p_layer) override;
	Ref<Image> _download_image(RasterizerStorageMemory::Texture *p_texture, int p_layer) override;

	void _read_as_linear(Texture *p_texture) const;
	void _make_irradiance(Sky *p_sky, const Texture *p_texture);
	void _make_radiance(Sky *p_sky, const Texture *p_texture);
	RID _filter_cube_map(Texture *p_source, int p_resolution);

	Surface *_create_surface() override { return memnew(Surface); }
	void _upload_surface(RasterizerStorageMemory::Surface *p_surface) override;
	void _upload_region(RasterizerStorageMemory::Surface *p_surface, int p_offset, const PoolVector<uint8_t> &p_data) override;
	void _upload_multimesh(RasterizerStorageMemory::MultiMesh *p_multimesh) override;
	void _upload_skeleton(RasterizerStorageMemory::Skeleton *p_skeleton) override;

	void _require_particle_buffers(Particles *p_particles);
	void _particles_update_histories(Particles *p_particles);
	bool _update_activity(Particles *p_particles);
	void _bind_process_material(const Particles *p_particles);
	void _particles_process(Particles *p_particles, float p_delta);
	void _step_particles(Particles *p_particles);
	void update_particles();

	ShaderCompiler &_get_compiler() override { return shaders.compiler; }
	uint32_t _create_custom_code(VisualServer::ShaderMode p_mode) override;
	void _set_custom_code(const Shader *p_shader, const ShaderCompiler::GeneratedShader &p_code) override;
	void _free_custom_code(VisualServer::ShaderMode p_mode, uint32_t p_id) override;
	void _update_uniform_buffer(Material *p_material) override;
};
