// What the storages of both OpenGL renderers have in common: the GLSL of shaders and what it says of how to draw, the values and textures
// of materials, textures, surfaces of meshes, the shadows of 2D lights, and what a render target is from the outside. Only the thread
// that owns the context calls it, but for creating records, which touches no OpenGL.
//
// A change of a shader or material only queues the record. `update_dirty_resources` brings all of them up to date before a frame, shaders
// first; who asks earlier for something that depends on it gets it then.
//
// There is a source for each family of records, like _textures or _meshes. A renderer adds what its version of OpenGL does differently.
#pragma once

#include "drivers/gles_common/gl_name.h"
#include "drivers/gles_common/shader_compiler.h"
#include "drivers/gles_common/shader_gles.h"
#include "servers/visual/rasterizer/rasterizer_storage_memory.h"

class RasterizerStorageGLES : public RasterizerStorageMemory {
public:
	// The window's framebuffer.
	static constexpr GLuint system_fbo = 0;

	// What the context can do, and what the project wants of it. All but the last three are read once, when the renderer starts.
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
		// One draw shows many instances.
		bool instancing_supported = true;
		// Vertices can't read textures: bones are moved before anything is drawn.
		bool use_skeleton_software = false;
		// Programs take values in blocks, and attributes that are whole numbers.
		bool has_uniform_blocks = true;
		// Light adds up as what it is, and colours of materials become linear for it.
		bool use_linear_colors = true;

		// Of old drivers alone. Depth can lie in textures, and so do the shadows of omni lights in cubes.
		bool support_depth_texture = true;
		bool support_shadow_cubemaps = true;
		bool use_rgba_3d_shadows = false;
		bool multisample_supported = true;
		bool support_half_float_vertices = true;
		GLenum depth_internalformat = GL_DEPTH_COMPONENT;
		GLenum depth_type = GL_UNSIGNED_INT;
		GLenum depth_buffer_internalformat = GL_DEPTH_COMPONENT24;
		int max_vertex_texture_image_units = 0;
		int max_viewport_dimensions[2] = {};

		// The nearest mipmap instead of two.
		bool use_fast_texture_filter = false;
		bool use_anisotropic_filter = false;
		float anisotropic_level = 1;
		bool use_lightmap_filter_bicubic = true;
		// Reflections lie in the layers of an array instead of mipmaps.
		bool use_texture_array_environment = true;
		bool use_high_quality_reflections = true;
		bool use_depth_prepass = true;
		bool force_vertex_shading = false;
		// Buffers that are written each frame are replaced first, so that nobody waits for the last frame.
		bool should_orphan = true;

		bool shrink_textures_x2 = false;
		bool generate_wireframes = false;
		bool keep_original_textures = false;
	};

	struct Resources {
		// For samplers without a texture, by what the shader says of them. The last two are only there for shaders that can read them.
		TextureName white_tex;
		TextureName black_tex;
		TextureName normal_tex;
		TextureName aniso_tex;
		TextureName white_tex_3d;
		TextureName white_tex_array;

		// A triangle fan of four over the whole viewport: attribute 0 is the place from -1 to 1, attribute 4 the same from 0 to 1.
		BufferName quadie;
		VertexArrayName quadie_array;
	};
	Resources resources;
	const ShaderGLES::Dialect &dialect;

	// What draws each kind of shader. The renderers of scenes and canvases put theirs here before the first shader comes; without one the
	// shaders of its kind are only checked.
	ShaderGLES *programs[VisualServer::SHADER_MAX] = {};

	struct Texture : RasterizerStorageMemory::Texture {
		// OpenGL's name. The render target's own when this shows one.
		GLuint tex_id = 0;
		GLenum target = GL_TEXTURE_2D;
		// What its pixels are there.
		GLenum gl_format = 0;
		GLenum gl_internal_format = 0;
		GLenum gl_type = 0;
		bool compressed = false;
		// The texture can turn sRGB into linear colours when it is read, and does.
		bool srgb = false;
		bool using_srgb = false;
		// The texture's mipmaps can't be made, so none are used.
		bool ignore_mipmaps = false;
		// The mipmaps were made of the image here. They are made anew before a frame after parts of it were replaced.
		bool has_made_mipmaps = false;
		SelfList<Texture> dirty_item{ this };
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
		// By `VisualServer::ArrayType`, which is also where the programs find them.
		Attrib attribs[VisualServer::ARRAY_MAX];
		BufferName vertex_id;
		// 0 without indices.
		BufferName index_id;
		// The second one is for instances: whoever draws them adds what each instance has.
		VertexArrayName array_id;
		VertexArrayName instancing_array_id;
		// Vertices like the surface's own.
		LocalVector<BufferName> blend_shapes;
		CountedBytes total_data_size;

		GLenum get_index_type() const { return has_long_indices() ? GL_UNSIGNED_INT : GL_UNSIGNED_SHORT; }
	};

	struct MultiMesh : RasterizerStorageMemory::MultiMesh {
		// Where programs find what an instance has: the rows of its transform, its colour, its own data.
		static constexpr GLuint INSTANCE_XFORM = 8;
		static constexpr GLuint INSTANCE_COLOR = 11;
		static constexpr GLuint INSTANCE_CUSTOM = 12;

		// A copy of `data`, as it was when the frame began. 0 where instances are drawn one by one.
		BufferName buffer;

		int get_visible_count() const { return visible_instances < 0 ? size : MIN(visible_instances, size); }
		// For the vertex array that is bound: what all instances have, or a single one.
		void bind_instances() const;
		void set_instance(int p_index) const;
	};

	struct Skeleton : RasterizerStorageMemory::Skeleton {
		// A copy of `texture_data`, as it was when the frame began.
		TextureName texture;
		int texture_height = 0;
	};

	// What a viewport is drawn into. A renderer adds what it needs on the way to the finished picture.
	struct RenderTarget : RasterizerStorageMemory::RenderTarget {
		// The finished picture. `color` belongs to the texture of it.
		FramebufferName fbo;
		TextureName color;
		TextureName depth;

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
		bool used_since_taken = false;
		VisualServer::ViewportMSAA msaa = VisualServer::VIEWPORT_MSAA_DISABLED;
		bool use_fxaa = false;
		bool use_debanding = false;
		// For the pictures of shutter glasses.
		bool hvk_3dvision_state = false;
		RID hvk_win_rid;

		void mark_used() { used_in_frame = used_since_taken = true; }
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

	struct Material;

	struct Shader : RasterizerStorageMemory::Shader {
		// What joining items of a canvas must leave alone.
		enum BatchFlags : uint32_t {
			BATCH_NO_COLOR_BAKING = 1,
			BATCH_NO_VERTEX_BAKING = 2,
			BATCH_NO_ITEM_JOINING = 4,
		};

		struct CanvasItem {
			enum BlendMode : int {
				BLEND_MODE_MIX,
				BLEND_MODE_ADD,
				BLEND_MODE_SUB,
				BLEND_MODE_MUL,
				BLEND_MODE_PREMULTIPLIED_ALPHA,
				BLEND_MODE_DISABLED,
			};
			enum LightMode : int {
				LIGHT_MODE_NORMAL,
				LIGHT_MODE_UNSHADED,
				LIGHT_MODE_LIGHT_ONLY,
			};

			int blend_mode = BLEND_MODE_MIX;
			int light_mode = LIGHT_MODE_NORMAL;
			uint32_t batch_flags = 0;
			bool uses_screen_texture = false;
			bool uses_screen_uv = false;
			bool uses_time = false;
			bool uses_modulate = false;
			bool uses_color = false;
			bool uses_vertex = false;
			bool uses_uv = false;
			bool writes_uv = false;
			bool uses_world_matrix = false;
			bool uses_extra_matrix = false;
			bool uses_projection_matrix = false;
			bool uses_instance_custom = false;
		};

		struct Spatial {
			enum BlendMode : int {
				BLEND_MODE_MIX,
				BLEND_MODE_ADD,
				BLEND_MODE_SUB,
				BLEND_MODE_MUL,
			};
			enum DepthDrawMode : int {
				DEPTH_DRAW_OPAQUE,
				DEPTH_DRAW_ALWAYS,
				DEPTH_DRAW_NEVER,
				DEPTH_DRAW_ALPHA_PREPASS,
			};
			enum CullMode : int {
				CULL_MODE_FRONT,
				CULL_MODE_BACK,
				CULL_MODE_DISABLED,
			};

			int blend_mode = BLEND_MODE_MIX;
			int depth_draw_mode = DEPTH_DRAW_OPAQUE;
			int cull_mode = CULL_MODE_BACK;
			bool uses_alpha = false;
			bool uses_alpha_scissor = false;
			bool unshaded = false;
			bool depth_test_disabled = false;
			bool writes_vertex = false;
			bool writes_depth = false;
			bool uses_discard = false;
			bool uses_sss = false;
			bool uses_screen_texture = false;
			bool uses_depth_texture = false;
			bool uses_time = false;
			bool uses_tangent = false;
			bool ensure_correct_normals = false;
			bool writes_modelview_or_projection = false;
			bool vertex_lighting = false;
			bool world_vertex_coords = false;
			// Its vertices ask for INSTANCE_ID, or its pixels for WORLD_MATRIX: each instance needs a draw of its own.
			bool tells_instances_apart = false;
		};

		// The last compilation succeeded. Otherwise nothing is drawn with it, and materials stay as they were.
		bool valid = false;
		// Grows with each compilation.
		uint32_t version = 1;
		CanvasItem canvas_item;
		Spatial spatial;
		Set<StringName> vertex_uniforms;
		bool vertex_uses_time = false;
		// In `fragment` or in `light`.
		bool fragment_uses_time = false;

		// By the uniform's `texture_index`.
		Vector<ShaderLanguage::DataType> sampler_types;
		Vector<ShaderLanguage::ShaderNode::Uniform::Hint> sampler_hints;
		// Places in bytes in the block of the other uniforms, by `value_index`.
		Vector<uint32_t> material_offsets;
		uint32_t material_block_size = 0;

		// Number of the shader's code in the program of its kind; 0 for none. The kind may have changed since.
		uint32_t custom_code_id = 0;
		VisualServer::ShaderMode custom_code_mode = VisualServer::SHADER_SPATIAL;

		SelfList<Material>::List materials;
		SelfList<Shader> dirty_item{ this };
	};

	struct Material : RasterizerStorageMemory::Material {
		// What `shader` names; null for none.
		Shader *shader_record = nullptr;
		SelfList<Material> shader_item{ this };
		SelfList<Material> dirty_item{ this };

		// By the shader's `texture_index`; empty where neither the material nor the shader has one.
		Vector<RID> textures;
		// OpenGL's name of the block of the other uniforms, 0 for none, and its size in bytes.
		uint32_t uniform_buffer = 0;
		uint32_t uniform_buffer_size = 0;
		// The block itself where OpenGL has no buffers for it.
		LocalVector<uint8_t> uniform_block;

		// Of this one alone, without its next passes.
		bool casts_shadows_cache = false;
		bool is_animated_cache = false;
		// Since the last update it was given another shader, or a parameter that may change its shadows.
		bool has_new_shadows = false;

		// The scene renderer's: a number that is the material's own within a pass, and that pass.
		uint32_t pass_index = 0;
		uint64_t last_pass = 0;
	};

	RID shader_create() override { return shader_owner.make_rid(memnew(Shader)); }
	RID material_create() override { return material_owner.make_rid(memnew(Material)); }
	bool material_is_animated(const RID &p_material) override;
	bool material_casts_shadows(const RID &p_material) override;
	bool material_uses_tangents(const RID &p_material) override;
	bool material_uses_ensure_correct_normals(const RID &p_material) override;

	// Names of the records, for drawing. Null for an empty RID; null with a report for an unknown one.
#define RECORD_GETTER(m_type, m_name)                                                                                                      \
	m_type *get_##m_name(const RID &p_rid) const { return static_cast<m_type *>(m_name##_owner.getornull(p_rid)); }
	RECORD_GETTER(Shader, shader)
	RECORD_GETTER(Material, material)
	RECORD_GETTER(Texture, texture)
	RECORD_GETTER(Mesh, mesh)
	RECORD_GETTER(MultiMesh, multimesh)
	RECORD_GETTER(Immediate, immediate)
	RECORD_GETTER(Skeleton, skeleton)
	RECORD_GETTER(Light, light)
	RECORD_GETTER(ReflectionProbe, reflection_probe)
	RECORD_GETTER(LightmapCapture, capture)
	RECORD_GETTER(RenderTarget, render_target)
	RECORD_GETTER(CanvasLightShadow, canvas_light_shadow)
	RECORD_GETTER(CanvasOccluder, canvas_occluder)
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

	RID multimesh_create() override { return multimesh_owner.make_rid(memnew(MultiMesh)); }
	PoolVector<uint8_t> mesh_surface_get_array(const RID &p_mesh, int p_surface) const override;
	PoolVector<uint8_t> mesh_surface_get_index_array(const RID &p_mesh, int p_surface) const override;
	Vector<PoolVector<uint8_t>> mesh_surface_get_blend_shapes(const RID &p_mesh, int p_surface) const override;
	RID skeleton_create() override { return skeleton_owner.make_rid(memnew(Skeleton)); }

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
	bool render_target_take_use(const RID &p_render_target) override;
	void hvk_render_target_set_win_rid(const RID &p_render_target, const RID &p_window) override;

	RID canvas_light_shadow_buffer_create(int p_size) override;
	void canvas_light_occluder_set_polylines(const RID &p_occluder, const PoolVector<Vector2> &p_lines) override;
	RID canvas_light_occluder_create() override { return canvas_occluder_owner.make_rid(memnew(CanvasOccluder)); }

	// For coordinates of any size, which scripts may bring.
	static int to_pixel(float p_coordinate) { return std::isnan(p_coordinate) ? 0 : int(CLAMP(p_coordinate, -1e6f, 1e6f)); }

	// For samplers that have no texture; 0 where there is none of the kind.
	GLuint get_default_texture(ShaderLanguage::DataType p_type, ShaderLanguage::ShaderNode::Uniform::Hint p_hint, GLenum &r_target) const;
	// What a texture shows, on the active unit; the colours linear or as they are stored. False when it doesn't exist.
	bool bind_texture(const RID &p_texture, bool p_linear);
	// Of the texture that is bound.
	void set_srgb_decoding(Texture *p_texture, bool p_linear) const;
	// Binds the textures of a material that is drawn with the shader, from a texture unit on. What the shader calls a colour becomes
	// linear, but for canvases. Whoever draws something else afterwards releases the samplers.
	void bind_material_textures(const Material *p_material, const Shader *p_shader, int p_first_unit, bool p_for_canvas = false);
	void release_samplers();
	// Four numbers for each instance, from the buffer that is bound.
	static void set_instance_attribute(GLuint p_index, GLenum p_type, GLsizei p_stride, size_t p_offset);
	// A triangle fan over the whole viewport, with the program that is bound.
	void draw_quad() const;
	// For shaders that read what was drawn so far: the target's picture as it was when it was copied last, 0 when there is none.
	virtual GLuint get_screen_copy(const RenderTarget *p_rt) const = 0;
	// Copies it: all, or a section from 0 to 1. Blending and scissor are off. False when the target has no room for a copy. It leaves
	// another framebuffer and viewport.
	virtual bool copy_screen(RenderTarget *p_rt, const Rect2 &p_section) = 0;
	// The target's framebuffer and viewport; where it lies in the window for one that has no buffers of its own.
	virtual void select_target(const RenderTarget *p_rt) const;
	// True when the framebuffer that is bound can be drawn into; false with a report.
	static bool is_framebuffer_complete();

	// Before anything else: any thread may ask for the names.
	void read_video_adapter();
	String get_video_adapter_name() const override { return video_adapter_name; }
	String get_video_adapter_vendor() const override { return video_adapter_vendor; }
	bool has_os_feature(const String &p_feature) const override;
	bool free(const RID &p_rid) override;

	// The one whose pixels canvases show, which may be named by a chain of others. Null for an empty RID; null with a report for an unknown
	// one.
	RasterizerStorageMemory::Texture *get_canvas_texture(const RID &p_texture) const;
	// Null for one that doesn't exist.
	const RasterizerStorageMemory::Skeleton *find_skeleton(const RID &p_skeleton) const {
		return has_skeleton(p_skeleton) ? skeleton_owner.getornull(p_skeleton) : nullptr;
	}

	void update_dirty_resources() override;
	explicit RasterizerStorageGLES(const ShaderGLES::Dialect &p_dialect) : dialect(p_dialect) {}
	~RasterizerStorageGLES() override;

	Config config;

protected:
	RID_Owner<CanvasLightShadow> canvas_light_shadow_owner;
	RID_Owner<CanvasOccluder> canvas_occluder_owner;

	SelfList<Texture>::List _texture_dirty_list;
	SelfList<Shader>::List _shader_dirty_list;
	SelfList<Material>::List _material_dirty_list;

	void _shader_changed(RasterizerStorageMemory::Shader *p_shader) override;
	void _update_shader(RasterizerStorageMemory::Shader *p_shader) override;
	void _material_changed(RasterizerStorageMemory::Material *p_material, const StringName &p_parameter) override;
	void _update_material(Material *p_material);
	void _forget(const RID &p_rid) override;

	// How pixels of an image lie in OpenGL.
	struct PixelFormat {
		Image::Format real_format = Image::FORMAT_L8;
		GLenum format = 0;
		GLenum internal_format = 0;
		GLenum type = 0;
		bool compressed = false;
		bool srgb = false;
		// Which of a texture's channels shaders read as red, green, blue and alpha; null to leave them as they are.
		const GLint *swizzle = nullptr;
	};
	static Ref<Image> _convert(const Ref<Image> &p_image, const PixelFormat &p_format);
	GLuint _make_texture_name(Texture *p_texture);
	void _bind(const Texture *p_texture);
	void _set_sampler(Texture *p_texture);
	void _generate_mipmaps(Texture *p_texture);
	// Before the next frame.
	void _make_mipmaps_anew(Texture *p_texture);
	void _allocate_texture(RasterizerStorageMemory::Texture *p_texture) override;
	void _upload_image(RasterizerStorageMemory::Texture *p_texture, const Ref<Image> &p_image, int p_layer) override;
	void _upload_part(
			RasterizerStorageMemory::Texture *p_texture, const Ref<Image> &p_part, int p_x, int p_y, int p_mipmap, int p_layer) override;
	Ref<Image> _download_image(RasterizerStorageMemory::Texture *p_texture, int p_layer) override;

	RasterizerStorageMemory::Surface *_create_surface() override { return memnew(Surface); }
	void _upload_surface(RasterizerStorageMemory::Surface *p_surface) override;
	// Remembers both buffers; 0 for no indices.
	void _make_array(VertexArrayName &r_array, const Surface *p_surface, GLuint p_vertices, GLuint p_indices) const;
	void _upload_region(RasterizerStorageMemory::Surface *p_surface, int p_offset, const PoolVector<uint8_t> &p_data) override;
	void _upload_multimesh(RasterizerStorageMemory::MultiMesh *p_multimesh) override;
	void _upload_skeleton(RasterizerStorageMemory::Skeleton *p_skeleton) override;

	RID _make_target_texture(RenderTarget *p_rt);
	void _clear_external(RenderTarget *p_rt);
	// What is described here of a target's buffers.
	void _release_target(RenderTarget *p_rt);
	// The finished picture is in `color`, in the format that the image has and that OpenGL calls so.
	void _show_target(RenderTarget *p_rt, Image::Format p_image_format, GLenum p_internal_format, GLenum p_format, GLenum p_type);
	// A texture without pixels, attached to the framebuffer that is bound.
	static void _make_attachment(TextureName &r_texture, GLenum p_attachment, GLenum p_internal_format, int p_width, int p_height,
			GLenum p_format, GLenum p_type, GLint p_filter = GL_NEAREST);
	// New buffers hold anything at all.
	static void _clear_new_buffers(const Color &p_color, bool p_has_depth);
	// Puts back what was drawn into when it began.
	class FramebufferScope {
		GLint framebuffer = 0;

	public:
		FramebufferScope() { gl::GetIntegerv(GL_FRAMEBUFFER_BINDING, &framebuffer); }
		~FramebufferScope() { gl::BindFramebuffer(GL_FRAMEBUFFER, framebuffer); }
		FramebufferScope(const FramebufferScope &) = delete;
		FramebufferScope &operator=(const FramebufferScope &) = delete;
	};

	// Reads the project's settings, and what is the same in all contexts.
	void _read_config();
	// A plain texture of 8 by 8 pixels.
	static void _make_plain_texture(TextureName &r_texture, GLenum p_target, uint8_t p_red, uint8_t p_green, uint8_t p_blue);
	// The textures that any shader can read, and the quad.
	void _make_default_resources();

	// What a renderer does.
	virtual PixelFormat _get_pixel_format(Image::Format p_format, VisualServer::TextureType p_type, uint32_t p_flags) const = 0;
	virtual RenderTarget *_create_render_target() = 0;
	// Makes or deletes all that a target of its size and flags has.
	virtual void _render_target_allocate(RenderTarget *p_rt) = 0;
	virtual void _render_target_clear(RenderTarget *p_rt) = 0;
	virtual ShaderCompiler &_get_compiler() = 0;
	// The material has another block of uniforms, or none.
	virtual void _upload_uniform_block(Material *p_material, const LocalVector<uint8_t> &p_block) = 0;

private:
	String video_adapter_name;
	String video_adapter_vendor;

	// A texture is either read as linear or as it is stored. Where a material wants both, the unit's sampler takes its place.
	static constexpr int MAX_SAMPLERS = 32;
	SamplerName samplers[MAX_SAMPLERS];
	// A bit for each unit that has one.
	uint32_t used_samplers = 0;
	void _bind_sampler(const Texture *p_texture, int p_unit, bool p_linear);

	template <typename F>
	bool _any_pass(const RID &p_material, F p_has);
	const Shader *_get_updated_shader(const Material *p_material);
	void _update_uniforms(Material *p_material);
	// Custom code belongs to the program that draws the kind of shader. Its id is never 0.
	uint32_t _create_custom_code(VisualServer::ShaderMode p_mode);
	void _set_custom_code(const Shader *p_shader, const ShaderCompiler::GeneratedShader &p_code);
	void _free_custom_code(VisualServer::ShaderMode p_mode, uint32_t p_id);
};
