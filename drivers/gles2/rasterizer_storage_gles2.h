// The storage of the OpenGL 2.1 renderer: what it has of its own are 8-bit render targets, skies as cube maps, and the formats of textures.
#pragma once

#include "drivers/gles2/shader_compiler_gles2.h"
#include "drivers/gles2/shaders/copy.glsl.h"
#include "drivers/gles2/shaders/cubemap_filter.glsl.h"

class RasterizerStorageGLES2 : public RasterizerStorageGLES {
public:
	struct Shaders {
		CopyShaderGLES2 copy;
		ShaderCompilerGLES2 compiler;
		CubemapFilterShaderGLES2 cubemap_filter;
	};
	Shaders shaders;

	// 512 numbers from 0 to 1 for the filter of cube maps: how far each sample is along the unit.
	TextureName radical_inverse_vdc_cache_tex;
	// A picture in between for whoever draws into another texture.
	FramebufferName mipmap_blur_fbo;
	TextureName mipmap_blur_color;

	struct Sky : RasterizerStorageMemory::Sky {
		// Each level is the sky as a rougher surface mirrors it. Filtering takes long, so it is made for the first view that shows the sky.
		TextureName radiance;
	};

	// What a viewport is drawn into. `fbo` exists as long as it has a size; the rest comes when it is first asked for. A target that is
	// drawn straight into the window has none of it: its `fbo` is the window's.
	struct RenderTarget : RasterizerStorageGLES::RenderTarget {
		// Where depth can't lie in textures.
		RenderbufferName depth_buffer;

		// 3D views with smooth edges are drawn there first.
		FramebufferName multisample_fbo;
		RenderbufferName multisample_color;
		RenderbufferName multisample_depth;
		bool multisample_active = false;

		// For shaders that read the screen.
		struct CopyScreenEffect {
			FramebufferName fbo;
			TextureName color;
		};
		CopyScreenEffect copy_screen_effect;
		// The same for depths.
		CopyScreenEffect depth_copy;
		// With an alpha, for what is out of focus or turned.
		CopyScreenEffect spare;

		// The picture, and smaller and smaller ones of it: the second chain begins with half of its size.
		struct MipMaps {
			struct Size {
				FramebufferName fbo;
				TextureName color;
				int width = 0;
				int height = 0;
			};
			LocalVector<Size> sizes;
			// The index of the last one.
			int levels = 0;
		};
		MipMaps mip_maps[2];

		// In the window, from its upper left corner.
		int x = 0;
		int y = 0;

		bool is_transparent() const { return flags[RENDER_TARGET_TRANSPARENT]; }
		bool is_direct_to_screen() const { return flags[RENDER_TARGET_DIRECT_TO_SCREEN]; }
	};

	RECORD_GETTER(Sky, sky)
	RECORD_GETTER(RenderTarget, render_target)
	RenderTarget *get_current_rt() const { return static_cast<RenderTarget *>(frame.current_rt); }

	// Once, with the context current.
	void initialize();
	RasterizerStorageGLES2();

	void texture_set_data(const RID &p_texture, const Ref<Image> &p_image, int p_layer) override;
	// Nothing will be seen of these particles, which is said once.
	void particles_set_process_material(const RID &p_particles, const RID &p_material) override;

	RID sky_create() override { return sky_owner.make_rid(memnew(Sky)); }
	void sky_set_texture(const RID &p_sky, const RID &p_cube_map, int p_radiance_size) override;
	// With what surfaces reflect of it, if its picture is there. Null when there is no such sky. Leaves no framebuffer bound.
	const Sky *require_sky(const RID &p_sky);
	// Draws levels of a cube map, each half as large and rougher than the last, down to a single pixel. The size is that of the first one.
	// The filter program has its conditionals, and its source is bound to unit 0. Unit 2 is left with the cube map, and no framebuffer as
	// it was.
	void filter_cube_map(GLuint p_cube_map, int p_first_level, int p_size);

	void render_target_set_position(const RID &p_render_target, int p_x, int p_y) override;
	void render_target_set_flag(const RID &p_render_target, RenderTargetFlags p_flag, bool p_value) override;
	void render_target_set_msaa(const RID &p_render_target, VisualServer::ViewportMSAA p_msaa) override;
	void render_target_set_use_debanding(const RID &p_render_target, bool p_debanding) override;
	void select_target(const RasterizerStorageGLES::RenderTarget *p_rt) const override;
	GLuint get_screen_copy(const RasterizerStorageGLES::RenderTarget *p_rt) const override {
		return static_cast<const RenderTarget *>(p_rt)->copy_screen_effect.color;
	}
	bool copy_screen(RasterizerStorageGLES::RenderTarget *p_rt, const Rect2 &p_section) override;
	// Make what a target has only when somebody needs it; true when it is there. They leave nothing bound to texture unit 0, and the
	// framebuffer as it was.
	bool require_screen_copy(RenderTarget *p_rt);
	bool require_mip_maps(RenderTarget *p_rt);
	bool require_depth_copy(RenderTarget *p_rt);
	bool require_spare(RenderTarget *p_rt);

protected:
	void _read_capabilities();
	bool _can_draw_depth_textures() const;

	PixelFormat _get_pixel_format(Image::Format p_format, VisualServer::TextureType p_type, uint32_t p_flags) const override;
	void _allocate_texture(RasterizerStorageMemory::Texture *p_texture) override;
	void _upload_surface(RasterizerStorageMemory::Surface *p_surface) override;

	RenderTarget *_create_render_target() override { return memnew(RenderTarget); }
	void _render_target_allocate(RasterizerStorageGLES::RenderTarget *p_rt) override;
	void _render_target_clear(RasterizerStorageGLES::RenderTarget *p_rt) override;
	void _allocate_multisample_buffers(RenderTarget *p_rt);
	static GLenum _get_color_format(const RenderTarget *p_rt) { return p_rt->is_transparent() ? GL_RGBA : GL_RGB; }

	ShaderCompiler &_get_compiler() override { return shaders.compiler; }
	void _update_shader(RasterizerStorageMemory::Shader *p_shader) override;
	void _upload_uniform_block(Material *p_material, const LocalVector<uint8_t> &p_block) override { p_material->uniform_block = p_block; }
};
