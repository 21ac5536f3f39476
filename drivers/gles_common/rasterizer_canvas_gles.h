// The 2D renderer of both versions of OpenGL. `RasterizerCanvasBatcher` decides what is drawn and in which order; this one brings OpenGL
// into the state that it asks for, and draws batches and commands.
#pragma once

#include "drivers/gles_common/rasterizer_canvas_base_gles.h"
#include "drivers/gles_common/rasterizer_canvas_batcher.h"

// Takes the items of a canvas layer from the visual server and turns them into OpenGL calls. The
// public methods only pass a layer on to the batcher, in a fixed order: begin, then items as often
// as needed, then end. The batcher comes in as a private base and works through the private
// overrides, which set clip, material, blending and light, upload vertices and draw batches. Both
// bases and this class share `state` and `storage`, so what one method sets holds for the draws
// that follow.
class RasterizerCanvasGLES : public RasterizerCanvasBaseGLES, private RasterizerCanvasBatcher {
public:
	using Item = RasterizerCanvas::Item;
	using Light = RasterizerCanvas::Light;
	using Texture = RasterizerStorageGLES::Texture;

	explicit RasterizerCanvasGLES(RasterizerStorageGLES *p_storage);
	// Has to run before the first layer, as batches need the vertex arrays made there.
	void initialize() override;

	void canvas_render_items_begin(const Color &p_modulate, Light *p_light, const Transform2D &p_base_transform) override {
		begin_layer(p_modulate, p_light, p_base_transform);
	}
	void canvas_render_items_end() override { end_layer(); }
	// Color, light and transform stay unnamed because `canvas_render_items_begin()` has already
	// handed them to the layer.
	void canvas_render_items(Item *p_item_list, int p_z, const Color &, Light *, const Transform2D &) override {
		add_layer_items(p_item_list, p_z);
	}

private:
	// One buffer under all the arrays below. Each upload replaces its contents.
	BufferName vertex_buffer;
	// Two triangles for each four vertices.
	BufferName index_buffer;
	// By `VertexFormat`, from `VF_PLAIN` on.
	VertexArrayName batch_vertex_arrays[VF_MAX - VF_PLAIN];
	// `GL_STREAM_DRAW` if the project settings ask for it. Both are hints and change speed, not
	// results.
	GLenum batch_usage = GL_DYNAMIC_DRAW;
	// Whether an upload first gives the buffer an empty store.
	bool sends_null = true;
	// Some drivers flicker with rectangles that uniforms place.
	bool use_nvidia_rect_workaround = false;

	void _begin_items() override;
	void _end_items() override;
	void _use_distance_field(bool p_use) override;
	void _use_clip(const Item *p_owner) override;
	void _use_scissor(const Rect2 &p_rect) override;
	void _use_skeleton(const RID &p_skeleton, const Transform2D &p_transform) override;
	void _use_material(const Material *p_material, const Shader *p_shader) override;
	void _use_blend_mode(int p_mode) override;
	void _use_light(const Light *p_light, bool p_has_shadow, bool p_is_new_mode) override;
	void _end_lights() override;
	void _use_transform(const Transform2D &p_transform, const Color &p_modulate) override;
	// A transform command sets a matrix that also holds for the commands after it; the identity
	// ends that.
	void _reset_extra_matrix() override { _set_extra_matrix(Transform2D()); }
	void _copy_screen(const Rect2 &p_rect) override { _copy_texscreen(p_rect); }
	bool _is_screen_copied() const override { return state.canvas_texscreen_used; }
	bool _is_transparent() const override { return _is_target_transparent(); }
	Vector2 _get_screen_size() const override { return _get_target_size(); }
	// `p_size` is in bytes, and the vertices must have the layout of the batches' current format.
	void _upload_batch_vertices(const void *p_vertices, uint32_t p_size) override;
	// The owner of the clip may be null; commands that ignore or restore the clip then do nothing.
	void render_batches(const Item *p_clip_owner) override;

	void _set_shadow_filter(const Light *p_light);
	void _batch_render_lines(const BatchRecord &p_batch);
	// `p_last` is the batch whose array is still bound, or null if this one must bind its own.
	bool _batch_render_generic(const BatchRecord &p_batch, const BatchRecord *p_last);

	// Command by command.
	void _draw_command(const Item::Command *p_command, const Item *p_clip_owner);
	void _draw_line(const Item::CommandLine &p_line);
	void _draw_polyline(const Item::CommandPolyLine &p_polyline);
	void _draw_rect(const Item::CommandRect &p_rect);
	void _draw_rect_primitive(const Item::CommandRect &p_rect);
	void _draw_ninepatch(const Item::CommandNinePatch &p_patch);
	void _draw_points(const Item::CommandPrimitive &p_primitive);
	void _draw_command_polygon(const Item::CommandPolygon &p_polygon);
	void _draw_mesh(const Item::CommandMesh &p_mesh);
	void _draw_multimesh(const Item::CommandMultiMesh &p_multimesh);
	void _draw_circle(const Item::CommandCircle &p_circle);
	void _draw_surface(const RasterizerStorageGLES::Surface *p_surface, int p_instances = 0);

protected:
	// Not all renderers have some.
	virtual void _draw_particles(const Item::CommandParticles &p_particles) {}
	// Part of the choice of shader, so it must come before the mode is set, and be turned off
	// again after drawing.
	void _set_instancing(bool p_enable, bool p_has_custom_data, bool p_is_particles);
	const Texture *_bind_sized_texture(const RID &p_texture, const RID &p_normal_map);
};
