// The rendering server: whatever is drawn lives in it and is named by handles. Scripts reach it as "VisualServer".
//
// The platform makes it once the project's settings exist, calls `init` when there is something to draw on and `finish` before
// that goes away.
#pragma once

#include "core/image.h"
#include "core/list.h"
#include "core/math/transform_2d.h"
#include "core/object.h"
#include "core/rid.h"

class VisualServer : public Object {
	OBJECT_CLASS(VisualServer, Object);

	static VisualServer *singleton;

	bool render_loop_enabled = true;

protected:
	static void _bind_methods();

public:
	enum TextureType : int {
		TEXTURE_TYPE_2D = 0,
		TEXTURE_TYPE_CUBEMAP = 2,
		TEXTURE_TYPE_2D_ARRAY = 3,
		TEXTURE_TYPE_3D = 4,
	};

	enum TextureFlags : int {
		TEXTURE_FLAG_MIPMAPS = 1,
		TEXTURE_FLAG_REPEAT = 2,
		TEXTURE_FLAG_FILTER = 4,
		TEXTURE_FLAG_ANISOTROPIC_FILTER = 8,
		TEXTURE_FLAG_CONVERT_TO_LINEAR = 16,
		TEXTURE_FLAG_MIRRORED_REPEAT = 32,
		TEXTURE_FLAG_USED_FOR_STREAMING = 2048,
		TEXTURE_FLAGS_DEFAULT = TEXTURE_FLAG_MIPMAPS | TEXTURE_FLAG_REPEAT | TEXTURE_FLAG_FILTER,
	};

	// The kinds of shaders.
	enum ShaderMode : int {
		SHADER_SPATIAL,
		SHADER_CANVAS_ITEM,
		SHADER_PARTICLES,
		SHADER_MAX,
	};

	// What one texture takes.
	struct TextureInfo {
		RID texture;
		uint32_t width = 0;
		uint32_t height = 0;
		uint32_t depth = 0;
		Image::Format format = Image::FORMAT_L8;
		int bytes = 0;
		String path;
	};

	// Null before the server is made and after its end.
	static VisualServer *get_singleton() { return singleton; }

	virtual RID texture_create() = 0;
	virtual void texture_allocate(const RID &p_texture, int p_width, int p_height, int p_depth_3d, Image::Format p_format,
			TextureType p_type, uint32_t p_flags = TEXTURE_FLAGS_DEFAULT) = 0;
	virtual void texture_set_data(const RID &p_texture, const Ref<Image> &p_image, int p_layer = 0) = 0;
	virtual Ref<Image> texture_get_data(const RID &p_texture, int p_layer = 0) const = 0;
	virtual void texture_set_flags(const RID &p_texture, uint32_t p_flags) = 0;
	virtual uint32_t texture_get_flags(const RID &p_texture) const = 0;
	virtual Image::Format texture_get_format(const RID &p_texture) const = 0;
	virtual TextureType texture_get_type(const RID &p_texture) const = 0;
	virtual uint32_t texture_get_width(const RID &p_texture) const = 0;
	virtual uint32_t texture_get_height(const RID &p_texture) const = 0;
	virtual uint32_t texture_get_depth(const RID &p_texture) const = 0;
	// Lets a texture say another size than its pixels have.
	virtual void texture_set_size_override(const RID &p_texture, int p_width, int p_height, int p_depth) = 0;
	virtual void texture_set_path(const RID &p_texture, const String &p_path) = 0;
	virtual String texture_get_path(const RID &p_texture) const = 0;
	// Shows another texture's pixels in place of its own; an empty RID ends that.
	virtual void texture_set_proxy(const RID &p_texture, const RID &p_proxy) = 0;
	virtual void texture_debug_usage(List<TextureInfo> *r_info) = 0;
	RID texture_create_from_image(const Ref<Image> &p_image, uint32_t p_flags = TEXTURE_FLAGS_DEFAULT);

	virtual RID viewport_create() = 0;
	virtual void viewport_attach_canvas(const RID &p_viewport, const RID &p_canvas) = 0;
	virtual void viewport_remove_canvas(const RID &p_viewport, const RID &p_canvas) = 0;
	virtual void viewport_set_canvas_transform(const RID &p_viewport, const RID &p_canvas, const Transform2D &p_offset) = 0;
	// Canvases of higher layers are above the others, and higher sublayers above the rest of their layer.
	virtual void viewport_set_canvas_stacking(const RID &p_viewport, const RID &p_canvas, int p_layer, int p_sublayer) = 0;

	virtual RID canvas_create() = 0;
	// Lets a canvas move with another one; an empty RID ends that.
	virtual void canvas_set_parent(const RID &p_canvas, const RID &p_parent, float p_scale) = 0;

	// Covers what of the window is outside of the picture, in pixels from each side.
	virtual void black_bars_set_margins(int p_left, int p_top, int p_right, int p_bottom) = 0;

	// Frees whatever the server knows by this handle.
	virtual void free(const RID &p_rid) = 0;

	// Draws a frame that lasts `p_frame_step` seconds.
	virtual void draw(bool p_swap_buffers = true, double p_frame_step = 0.0) = 0;
	// Waits for a drawing thread, where there is one.
	virtual void sync() = 0;
	// Whether anything changed since the last frame.
	virtual bool has_changed() const = 0;
	virtual void init() = 0;
	virtual void finish() = 0;
	// Shows the image at once: stretched over the window and cropped, or at its own size in the middle.
	virtual void set_boot_image(const Ref<Image> &p_image, const Color &p_color, bool p_scale, bool p_use_filter = true) = 0;
	virtual void set_default_clear_color(const Color &p_color) = 0;
	virtual String get_video_adapter_name() const = 0;
	virtual String get_video_adapter_vendor() const = 0;
	// Whether the renderer lacks what only the better one can do.
	virtual bool is_low_feature_renderer() const = 0;

	// Whether the main loop asks for frames.
	bool is_render_loop_enabled() const { return render_loop_enabled; }
	void set_render_loop_enabled(bool p_enabled) { render_loop_enabled = p_enabled; }

	VisualServer() { singleton = this; }
	~VisualServer() override { singleton = nullptr; }
};
