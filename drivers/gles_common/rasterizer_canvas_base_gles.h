// What the 2D renderer draws with: its programs, the state of OpenGL between `canvas_begin` and `canvas_end`, buffers for geometry that
// changes all the time, and the shadows of 2D lights. `RasterizerCanvasGLES` knows items and uses all this to draw them.
//
// Both OpenGL renderers draw canvases with it. An older OpenGL has no blocks of uniforms: there `_send_uniforms` sends what they hold.
#pragma once

#include "drivers/gles_common/programs/canvas.glsl.h"
#include "drivers/gles_common/programs/canvas_shadow.glsl.h"
#include "drivers/gles_common/programs/lens_distorted.glsl.h"
#include "drivers/gles_common/rasterizer_storage_gles.h"
#include "servers/visual/rasterizer/rasterizer_canvas.h"

class RasterizerCanvasBaseGLES : public RasterizerCanvas {
public:
	using Texture = RasterizerStorageGLES::Texture;
	using RenderTarget = RasterizerStorageGLES::RenderTarget;

	struct LightInternal : RID_Data {
		// The block `LightData` of the canvas program.
		struct UBOData {
			float light_matrix[16];
			float light_local_matrix[16];
			float shadow_matrix[16];
			float light_color[4];
			float light_shadow_color[4];
			float light_pos[2];
			float shadowpixel_size;
			float shadow_gradient;
			float light_height;
			float light_outside_alpha;
			float shadow_distance_mult;
			float padding;
		};
		static_assert(sizeof(UBOData) == 256);

		UBOData data = {};
		BufferName ubo;
	};

	// Where a canvas vertex has what.
	enum VertexAttribute : GLuint {
		ATTRIBUTE_POSITION = 0,
		ATTRIBUTE_LIGHT_ANGLE = 2,
		ATTRIBUTE_COLOR = 3,
		ATTRIBUTE_UV = 4,
		ATTRIBUTE_MODULATE = 5,
		ATTRIBUTE_TRANSLATION = 6,
		ATTRIBUTE_BASIS = 7,
		ATTRIBUTE_BONES = 6,
		ATTRIBUTE_WEIGHTS = 7,
		ATTRIBUTE_INSTANCE = 8,
	};
	enum UniformBlock : GLuint {
		BLOCK_CANVAS_ITEM,
		BLOCK_LIGHT,
		BLOCK_MATERIAL,
	};
	// Of a material's first texture; the units of the program's own are in canvas.glsl.
	static constexpr int MATERIAL_TEXTURE_UNIT = 2;

	// Geometry for one draw. All but the points may be missing.
	struct Geometry {
		int vertex_count = 0;
		const Vector2 *vertices = nullptr;
		const Vector2 *uvs = nullptr;
		// One for each vertex, or one for all.
		const Color *colors = nullptr;
		bool single_color = false;
		// Four for each vertex.
		const int *bones = nullptr;
		const float *weights = nullptr;
		int index_count = 0;
		const int *indices = nullptr;
	};

	explicit RasterizerCanvasBaseGLES(RasterizerStorageGLES *p_storage) : storage(p_storage), state(p_storage->dialect) {}
	~RasterizerCanvasBaseGLES() override;

	// Once, after the storage.
	virtual void initialize();

	RID light_internal_create() override;
	void light_internal_update(const RID &p_rid, Light *p_light) override;
	void light_internal_free(const RID &p_rid) override;
	void canvas_begin() override;
	void canvas_end() override;
	void canvas_debug_viewport_shadows(Light *p_lights_with_shadow) override;
	void canvas_light_shadow_buffer_update(const RID &p_buffer, const Transform2D &p_light_xform, int p_light_mask, float p_near,
			float p_far, LightOccluderInstance *p_occluders, CameraMatrix *r_xform_cache) override;
	void reset_canvas() override;
	void draw_black_bars(const int p_margins[4], const RID p_images[4]) override;
	// What is bound to unit 0 as one eye of a headset must see it, in pixels of the current target.
	void draw_lens_distortion_rect(const Rect2 &p_rect, float p_k1, float p_k2, const Vector2 &p_eye_center, float p_upscale);

protected:
	RasterizerStorageGLES *storage;

	// For what is drawn once. It grows for a single draw that needs more.
	struct StreamBuffer {
		BufferName buffer;
		GLenum target = 0;
		uint32_t size = 0;
		// Bytes that were written since it was last replaced.
		uint32_t used = 0;
	};
	struct Data {
		BufferName canvas_quad_vertices;
		VertexArrayName canvas_quad_array;
		BufferName particle_quad_vertices;
		VertexArrayName particle_quad_array;
		StreamBuffer polygon_buffer;
		StreamBuffer polygon_index_buffer;
		// By what vertices have beside their place: 1 colours, 2 texture coordinates, 4 light angles.
		VertexArrayName polygon_buffer_quad_arrays[8];
		VertexArrayName polygon_buffer_pointer_array;
	};
	Data data;
	GLenum buffer_upload_usage = GL_STREAM_DRAW;

	// Which variant of the program draws.
	struct VertexMode {
		// The unit quad, placed by uniforms.
		bool texture_rect = false;
		bool ninepatch = false;
		bool light_angle = false;
		bool modulate = false;
		bool large_vertex = false;

		bool operator==(const VertexMode &) const = default;
	};

	struct State {
		// The block `CanvasItemData`.
		struct CanvasItemUBO {
			CameraMatrix projection_matrix;
			float time = 0;
			float padding[3] = {};
		};
		static_assert(sizeof(CanvasItemUBO) == 80);
		CanvasItemUBO canvas_item_ubo_data;
		BufferName canvas_item_ubo;
		CanvasShaderGLES canvas_shader;
		CanvasShadowShaderGLES canvas_shadow_shader;
		LensDistortedShaderGLES lens_shader;
		// What changed since the program got its uniforms, where it has no blocks of them.
		bool has_new_values = false;
		const RasterizerStorageGLES::Material *material = nullptr;
		const LightInternal *light = nullptr;
		// The screen was copied since `reset_canvas`.
		bool canvas_texscreen_used = false;

		VertexMode vertex_mode;
		RID current_tex;
		RID current_normal;
		Texture *current_tex_ptr = nullptr;

		// Uniforms of `canvas_shader`.
		Transform2D final_transform;
		Transform2D extra_matrix;
		Color canvas_item_modulate;
		Vector2 color_texpixel_size;
		float clip_inset = -1;
		bool use_default_normal = false;

		bool using_skeleton = false;
		Transform2D skeleton_transform;
		Transform2D skeleton_transform_inverse;
		Vector2 skeleton_texture_size;

		explicit State(const ShaderGLES::Dialect &p_dialect) :
				canvas_shader(p_dialect), canvas_shadow_shader(p_dialect), lens_shader(p_dialect) {}
	};
	State state;

	// Sends one of the uniforms in `state` when it changes. Other variants get it when they are bound.
	template <typename T>
	void _set_uniform(CanvasShaderGLES::Uniform p_uniform, T &r_current, const T &p_value) {
		if (r_current != p_value) {
			r_current = p_value;
			if (ShaderGLES::get_active() == &state.canvas_shader) {
				state.canvas_shader.set_uniform(p_uniform, p_value);
			}
		}
	}
	void _set_final_transform(const Transform2D &p_transform) {
		_set_uniform(CanvasShaderGLES::MODELVIEW_MATRIX, state.final_transform, p_transform);
	}
	void _set_extra_matrix(const Transform2D &p_matrix) { _set_uniform(CanvasShaderGLES::EXTRA_MATRIX, state.extra_matrix, p_matrix); }
	void _set_modulate(const Color &p_modulate) { _set_uniform(CanvasShaderGLES::FINAL_MODULATE, state.canvas_item_modulate, p_modulate); }
	void _set_texpixel_size(const Vector2 &p_size) {
		_set_uniform(CanvasShaderGLES::COLOR_TEXPIXEL_SIZE, state.color_texpixel_size, p_size);
	}
	void _set_clip_inset(float p_pixels) { _set_uniform(CanvasShaderGLES::CLIP_INSET, state.clip_inset, p_pixels); }

	// Binds the variant for the next draw. False when there is none, because its material's code doesn't compile.
	bool _set_texture_rect_mode(const VertexMode &p_mode);
	bool _set_plain_mode() { return _set_texture_rect_mode(VertexMode()); }
	// The texture that is shown, or null for a white one. An unknown RID is reported.
	Texture *_bind_canvas_texture(const RID &p_texture, const RID &p_normal_map, bool p_force = false);
	void _bind_texture_to_draw(Texture *p_texture, GLuint p_unit);
	void _set_color(const Color &p_color) { gl::VertexAttrib4f(ATTRIBUTE_COLOR, p_color.r, p_color.g, p_color.b, p_color.a); }
	// The texture that is bound repeats, or ends at its edges again.
	static void _set_texture_repeat(bool p_repeat);
	// Without an array of them.
	void _set_no_bones();

	// Makes room behind what was written last, at a multiple of p_alignment, and tells where. The buffer stays bound.
	uint32_t _stream(StreamBuffer &r_buffer, uint32_t p_bytes, uint32_t p_alignment = 4);

	// One draw each.
	void _draw_primitive(int p_points, const Vector2 *p_vertices, const Color *p_colors = nullptr, const Vector2 *p_uvs = nullptr,
			const float *p_light_angles = nullptr);
	void _draw_generic(GLenum p_primitive, const Geometry &p_geometry);
	void _draw_polygon(const Geometry &p_geometry) { _draw_generic(GL_TRIANGLES, p_geometry); }
	// The unit quad. Negative sizes mean what canvas.glsl says.
	void _draw_canvas_quad(const Rect2 &p_rect, const Rect2 &p_source);
	void draw_generic_textured_rect(const Rect2 &p_rect, const Rect2 &p_source);

	// For shaders that read the screen: the whole of it for an empty rectangle, which is in pixels.
	void _copy_texscreen(const Rect2 &p_rect);
	// As OpenGL counts them: from the bottom, unless the target is flipped.
	Rect2 _get_target_rect(const Rect2 &p_rect) const;
	Vector2 _get_target_size() const;
	bool _is_target_transparent() const {
		return storage->frame.current_rt && storage->frame.current_rt->flags[RasterizerStorage::RENDER_TARGET_TRANSPARENT];
	}

	RID_Owner<LightInternal> light_internal_owner;

private:
	void _send_uniforms();
	void _send_values();
	uint32_t _upload_vertices(const Geometry &p_geometry);
};
