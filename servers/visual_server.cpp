/*
 * Hands the rendering server's methods, constants and signals to ClassDB under the names that
 * scripts use, and builds a texture from an image in one call. Nearly all the bound pointers are
 * to pure virtual methods, so a call by name ends in whichever subclass was made.
 * `texture_create_from_image` is put together from those virtual texture calls. Scripts depend on
 * the names and the order of arguments in the table, so changing an entry breaks its callers even
 * where the C++ side still compiles.
 */
#include "servers/visual_server.h"

#include "core/class_db.h"

// The constructor sets it and the destructor clears it, so only one server may live at a time: a
// second one would take the pointer over, and the end of either would clear it.
VisualServer *VisualServer::singleton = nullptr;

RID VisualServer::texture_create_from_image(const Ref<Image> &p_image, uint32_t p_flags) {
	FAIL_IF_V(!p_image.is_valid(), RID());
	const RID texture = texture_create();
	// Room has to exist before pixels are set. Size and format come from the same image, so the
	// two agree.
	texture_allocate(texture, p_image->get_width(), p_image->get_height(), 0, p_image->get_format(), TEXTURE_TYPE_2D, p_flags);
	FAIL_IF_V(!texture.is_valid(), texture);
	texture_set_data(texture, p_image);
	// The caller owns the handle from here on and gives it back through `free`.
	return texture;
}

void VisualServer::_bind_methods() {
	ClassDB::bind_method({ "force_sync" }, &VisualServer::sync);
	// The values behind the method fill in the last arguments that a script leaves out:
	// `force_draw()` becomes `draw(true, 0.0)`. They repeat the defaults of the header, since a
	// pointer to a method carries none, so both places have to change together.
	ClassDB::bind_method({ "force_draw", "swap_buffers", "frame_step" }, &VisualServer::draw, true, 0.0);
	ClassDB::bind_method({ "sync" }, &VisualServer::sync);
	ClassDB::bind_method({ "draw", "swap_buffers", "frame_step" }, &VisualServer::draw, true, 0.0);

	ClassDB::bind_method({ "texture_create" }, &VisualServer::texture_create);
	ClassDB::bind_method(
			{ "texture_create_from_image", "image", "flags" }, &VisualServer::texture_create_from_image, TEXTURE_FLAGS_DEFAULT);
	// One default for seven arguments: only `flags` may be left out, and becomes 1 | 2 | 4 = 7.
	ClassDB::bind_method({ "texture_allocate", "texture", "width", "height", "depth_3d", "format", "type", "flags" },
			&VisualServer::texture_allocate, TEXTURE_FLAGS_DEFAULT);
	ClassDB::bind_method({ "texture_set_data", "texture", "image", "layer" }, &VisualServer::texture_set_data, 0);
	ClassDB::bind_method({ "texture_get_data", "texture", "cube_side" }, &VisualServer::texture_get_data, 0);
	ClassDB::bind_method({ "texture_set_flags", "texture", "flags" }, &VisualServer::texture_set_flags);
	ClassDB::bind_method({ "texture_get_flags", "texture" }, &VisualServer::texture_get_flags);
	ClassDB::bind_method({ "texture_get_format", "texture" }, &VisualServer::texture_get_format);
	ClassDB::bind_method({ "texture_get_type", "texture" }, &VisualServer::texture_get_type);
	ClassDB::bind_method({ "texture_get_width", "texture" }, &VisualServer::texture_get_width);
	ClassDB::bind_method({ "texture_get_height", "texture" }, &VisualServer::texture_get_height);
	ClassDB::bind_method({ "texture_get_depth", "texture" }, &VisualServer::texture_get_depth);
	ClassDB::bind_method({ "texture_set_size_override", "texture", "width", "height", "depth" }, &VisualServer::texture_set_size_override);
	ClassDB::bind_method({ "texture_set_path", "texture", "path" }, &VisualServer::texture_set_path);
	ClassDB::bind_method({ "texture_get_path", "texture" }, &VisualServer::texture_get_path);
	ClassDB::bind_method({ "texture_set_proxy", "proxy", "base" }, &VisualServer::texture_set_proxy);

	ClassDB::bind_method({ "viewport_create" }, &VisualServer::viewport_create);
	ClassDB::bind_method({ "viewport_attach_canvas", "viewport", "canvas" }, &VisualServer::viewport_attach_canvas);
	ClassDB::bind_method({ "viewport_remove_canvas", "viewport", "canvas" }, &VisualServer::viewport_remove_canvas);
	ClassDB::bind_method({ "viewport_set_canvas_transform", "viewport", "canvas", "offset" }, &VisualServer::viewport_set_canvas_transform);
	ClassDB::bind_method(
			{ "viewport_set_canvas_stacking", "viewport", "canvas", "layer", "sublayer" }, &VisualServer::viewport_set_canvas_stacking);
	ClassDB::bind_method({ "canvas_create" }, &VisualServer::canvas_create);
	ClassDB::bind_method({ "black_bars_set_margins", "left", "top", "right", "bottom" }, &VisualServer::black_bars_set_margins);

	// Takes handles of any kind, textures as well as viewports and canvases.
	ClassDB::bind_method({ "free_rid", "rid" }, &VisualServer::free);
	ClassDB::bind_method({ "has_changed" }, &VisualServer::has_changed);
	ClassDB::bind_method({ "init" }, &VisualServer::init);
	ClassDB::bind_method({ "finish" }, &VisualServer::finish);
	ClassDB::bind_method({ "get_video_adapter_name" }, &VisualServer::get_video_adapter_name);
	ClassDB::bind_method({ "get_video_adapter_vendor" }, &VisualServer::get_video_adapter_vendor);
	ClassDB::bind_method({ "set_boot_image", "image", "color", "scale", "use_filter" }, &VisualServer::set_boot_image, true);
	ClassDB::bind_method({ "set_default_clear_color", "color" }, &VisualServer::set_default_clear_color);
	ClassDB::bind_method({ "is_render_loop_enabled" }, &VisualServer::is_render_loop_enabled);
	ClassDB::bind_method({ "set_render_loop_enabled", "enabled" }, &VisualServer::set_render_loop_enabled);

	// Both accessors are looked up by name, so these strings must match the ones bound above.
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "render_loop_enabled"), "set_render_loop_enabled", "is_render_loop_enabled");

	// The values are 0, 2, 3 and 4, with a gap at 1, so they can't be counted through.
	BIND_ENUM_CONSTANT(TEXTURE_TYPE_2D);
	BIND_ENUM_CONSTANT(TEXTURE_TYPE_CUBEMAP);
	BIND_ENUM_CONSTANT(TEXTURE_TYPE_2D_ARRAY);
	BIND_ENUM_CONSTANT(TEXTURE_TYPE_3D);

	// Single bits, to be joined with |.
	BIND_ENUM_CONSTANT(TEXTURE_FLAG_MIPMAPS);
	BIND_ENUM_CONSTANT(TEXTURE_FLAG_REPEAT);
	BIND_ENUM_CONSTANT(TEXTURE_FLAG_FILTER);
	BIND_ENUM_CONSTANT(TEXTURE_FLAG_ANISOTROPIC_FILTER);
	BIND_ENUM_CONSTANT(TEXTURE_FLAG_CONVERT_TO_LINEAR);
	BIND_ENUM_CONSTANT(TEXTURE_FLAG_MIRRORED_REPEAT);
	BIND_ENUM_CONSTANT(TEXTURE_FLAG_USED_FOR_STREAMING);
	BIND_ENUM_CONSTANT(TEXTURE_FLAGS_DEFAULT);

	BIND_SIGNAL(MethodInfo("frame_pre_draw"));
	BIND_SIGNAL(MethodInfo("frame_post_draw"));
}
