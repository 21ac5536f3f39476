// What viewports are like, and which canvases they show.
#include "servers/visual/visual_server_viewport.h"

#include "core/math/truncation.h"
#include "servers/visual/delete_records.h"
#include "servers/visual/rasterizer/rasterizer.h"
#include "servers/visual/visual_server_canvas.h"
#include "servers/visual/visual_server_globals.h"

// The renderer has ended already, and takes its part with it.
VisualServerViewport::~VisualServerViewport() { delete_records(viewport_owner); }

// The record, its render target and its shadow atlas are made together here and given up together
// in free(). A new viewport isn't active and has no size, so draw_viewports() leaves it out until
// viewport_set_active() and viewport_set_size() have been called.
RID VisualServerViewport::viewport_create() {
	Viewport *viewport = memnew(Viewport);
	viewport->render_target = VSG::storage->render_target_create();
	viewport->shadow_atlas = VSG::scene_render->shadow_atlas_create();
	viewport->self = viewport_owner.make_rid(viewport);
	return viewport->self;
}

void VisualServerViewport::viewport_set_use_arvr(const RID &p_viewport, bool p_use_arvr) {
	Viewport *viewport = viewport_owner.getornull(p_viewport);
	FAIL_IF(!viewport);
	viewport->use_arvr = p_use_arvr;
}

void VisualServerViewport::viewport_set_size(const RID &p_viewport, int p_width, int p_height) {
	FAIL_IF(p_width < 0 && p_height < 0);
	Viewport *viewport = viewport_owner.getornull(p_viewport);
	FAIL_IF(!viewport);
	// Drawing for a headset may change size but not own_size, and _draw_mono() compares the two to
	// find its way back, so both have to change together here.
	viewport->size = viewport->own_size = Size2i(p_width, p_height);
	VSG::storage->render_target_set_size(viewport->render_target, p_width, p_height);
}

void VisualServerViewport::viewport_set_active(const RID &p_viewport, bool p_active) {
	Viewport *viewport = viewport_owner.getornull(p_viewport);
	FAIL_IF(!viewport);
	if (p_active) {
		// The list would otherwise hold the viewport twice and have it drawn twice in a frame, so
		// activating an active one is refused.
		FAIL_IF(active_viewports.find(viewport) != -1);
		active_viewports.push_back(viewport);
	} else {
		active_viewports.erase(viewport);
	}
}

void VisualServerViewport::viewport_set_parent_viewport(const RID &p_viewport, const RID &p_parent_viewport) {
	Viewport *viewport = viewport_owner.getornull(p_viewport);
	FAIL_IF(!viewport);
	// Kept as a handle and not checked here. _sort_active_viewports() asks whether the parent
	// exists before it follows the handle, so a parent may be freed before its children.
	viewport->parent = p_parent_viewport;
}

// The brackets make an empty record for an id that has none, so the result is never null. It
// points into the map, which keeps the ownership; an erased entry would leave such pointers
// dangling.
Hvk_Cave_Info *VisualServerViewport::hvk_get_cave_info(int p_cave_id) { return &cave_infos[p_cave_id]; }

void VisualServerViewport::viewport_set_cave_id(const RID &p_viewport, int p_cave_id) {
	Viewport *viewport = viewport_owner.getornull(p_viewport);
	FAIL_IF(!viewport);
	viewport->cave_id = p_cave_id;
}

int VisualServerViewport::viewport_get_cave_id(const RID &p_viewport) const {
	const Viewport *viewport = viewport_owner.getornull(p_viewport);
	FAIL_NULL_V(viewport, 0);
	return viewport->cave_id;
}

void VisualServerViewport::viewport_set_main_viewport(const RID &p_viewport, bool p_is_main) {
	Viewport *viewport = viewport_owner.getornull(p_viewport);
	FAIL_IF(!viewport);
	viewport->main_viewport = p_is_main;
}

// Only the simpler renderer can do without a picture of its own.
bool VisualServerViewport::_is_drawn_in_window(const Viewport *p_viewport) {
	// On other renderers the flag alone isn't enough: there the picture is drawn into a target
	// apart from the window, and _show_in_window() copies it.
	return p_viewport->render_direct_to_screen && VSG::rasterizer->is_low_end();
}

// Gives the target its place in the window, or else the size of the picture at the origin. A
// rectangle of 640 by 360 at (100, 50) gives a target of that size at (100, 50); after
// viewport_detach() a picture of 1024 by 600 gets 1024 by 600 at (0, 0).
void VisualServerViewport::_place_render_target(const Viewport *p_viewport) {
	const bool is_in_window = _is_drawn_in_window(p_viewport) && p_viewport->screen_rect != Rect2();
	const Rect2 &in_window = p_viewport->screen_rect;
	const Rect2i rect = is_in_window ? Rect2i(truncate_to_int(in_window.position), truncate_to_int(in_window.size))
									 : Rect2i(Point2i(), p_viewport->size);
	VSG::storage->render_target_set_size(p_viewport->render_target, rect.size.x, rect.size.y);
	VSG::storage->render_target_set_position(p_viewport->render_target, rect.position.x, rect.position.y);
}

void VisualServerViewport::viewport_attach_to_screen(const RID &p_viewport, const Rect2 &p_rect, int p_screen) {
	Viewport *viewport = viewport_owner.getornull(p_viewport);
	FAIL_IF(!viewport);
	viewport->screen_rect = p_rect;
	viewport->screen = p_screen;
	// Just a target that is drawn in the window depends on the rectangle now. For others the
	// rectangle is read when the picture is copied.
	if (_is_drawn_in_window(viewport)) {
		_place_render_target(viewport);
	}
}

void VisualServerViewport::viewport_detach(const RID &p_viewport) {
	Viewport *viewport = viewport_owner.getornull(p_viewport);
	FAIL_IF(!viewport);
	// An empty rectangle means shown nowhere. Going through viewport_attach_to_screen() also gives
	// a target that was placed in the window the size of its picture back. The window handle stays
	// as it was.
	viewport_attach_to_screen(p_viewport, Rect2(), 0);
}

void VisualServerViewport::viewport_set_render_direct_to_screen(const RID &p_viewport, bool p_enabled) {
	Viewport *viewport = viewport_owner.getornull(p_viewport);
	FAIL_IF(!viewport);
	if (p_enabled == viewport->render_direct_to_screen) {
		return;
	}
	viewport->render_direct_to_screen = p_enabled;
	VSG::storage->render_target_set_flag(viewport->render_target, RasterizerStorage::RENDER_TARGET_DIRECT_TO_SCREEN, p_enabled);
	// The flag had to be stored before this, since both calls read it. Turning it off must undo a
	// placement in the window, and with the flag false _place_render_target() chooses the size of
	// the picture. Turning it on moves the target only if the renderer can draw in the window.
	if (!p_enabled || _is_drawn_in_window(viewport)) {
		_place_render_target(viewport);
	}
}

void VisualServerViewport::viewport_set_update_mode(const RID &p_viewport, VisualServer::ViewportUpdateMode p_update_mode) {
	Viewport *viewport = viewport_owner.getornull(p_viewport);
	FAIL_IF(!viewport);
	// VIEWPORT_UPDATE_ONCE doesn't last: draw_viewports() changes it to disabled after one
	// picture, so each further picture needs another call.
	viewport->update_mode = p_update_mode;
}

void VisualServerViewport::viewport_set_vflip(const RID &p_viewport, bool p_enabled) {
	Viewport *viewport = viewport_owner.getornull(p_viewport);
	FAIL_IF(!viewport);
	VSG::storage->render_target_set_flag(viewport->render_target, RasterizerStorage::RENDER_TARGET_VFLIP, p_enabled);
}

void VisualServerViewport::viewport_set_clear_mode(const RID &p_viewport, VisualServer::ViewportClearMode p_clear_mode) {
	Viewport *viewport = viewport_owner.getornull(p_viewport);
	FAIL_IF(!viewport);
	// VIEWPORT_CLEAR_ONLY_NEXT_FRAME doesn't last either: _draw_viewport() turns it into
	// VIEWPORT_CLEAR_NEVER once it has cleared the picture.
	viewport->clear_mode = p_clear_mode;
}

RID VisualServerViewport::viewport_get_texture(const RID &p_viewport) const {
	const Viewport *viewport = viewport_owner.getornull(p_viewport);
	FAIL_IF_V(!viewport, RID());
	return VSG::storage->render_target_get_texture(viewport->render_target);
}

void VisualServerViewport::viewport_set_hide_scenario(const RID &p_viewport, bool p_hidden) {
	Viewport *viewport = viewport_owner.getornull(p_viewport);
	FAIL_IF(!viewport);
	viewport->hide_scenario = p_hidden;
}

void VisualServerViewport::viewport_set_hide_canvas(const RID &p_viewport, bool p_hidden) {
	Viewport *viewport = viewport_owner.getornull(p_viewport);
	FAIL_IF(!viewport);
	viewport->hide_canvas = p_hidden;
}

void VisualServerViewport::viewport_set_disable_environment(const RID &p_viewport, bool p_disabled) {
	Viewport *viewport = viewport_owner.getornull(p_viewport);
	FAIL_IF(!viewport);
	viewport->disable_environment = p_disabled;
}

void VisualServerViewport::viewport_set_disable_3d(const RID &p_viewport, bool p_disabled) {
	Viewport *viewport = viewport_owner.getornull(p_viewport);
	FAIL_IF(!viewport);
	// Kept apart from usage_disables_3d, which belongs to viewport_set_usage(). Either of them
	// forbids the 3D view, so neither setter can undo the other.
	viewport->disable_3d = p_disabled;
}

void VisualServerViewport::viewport_set_keep_3d_linear(const RID &p_viewport, bool p_enable) {
	Viewport *viewport = viewport_owner.getornull(p_viewport);
	FAIL_IF(!viewport);
	viewport->keep_3d_linear = p_enable;
	VSG::storage->render_target_set_flag(viewport->render_target, RasterizerStorage::RENDER_TARGET_KEEP_3D_LINEAR, p_enable);
}

void VisualServerViewport::viewport_attach_camera(const RID &p_viewport, const RID &p_camera) {
	Viewport *viewport = viewport_owner.getornull(p_viewport);
	FAIL_IF(!viewport);
	viewport->camera = p_camera;
}

void VisualServerViewport::hvk_viewport_attach_xr_main_camera(const RID &p_viewport, const RID &p_camera) {
	Viewport *viewport = viewport_owner.getornull(p_viewport);
	FAIL_IF(!viewport);
	viewport->xr_main_camera = p_camera;
}

void VisualServerViewport::hvk_viewport_attach_xr_sub_camera(const RID &p_viewport, const RID &p_camera) {
	Viewport *viewport = viewport_owner.getornull(p_viewport);
	FAIL_IF(!viewport);
	viewport->xr_sub_camera = p_camera;
}

void VisualServerViewport::viewport_set_scenario(const RID &p_viewport, const RID &p_scenario) {
	Viewport *viewport = viewport_owner.getornull(p_viewport);
	FAIL_IF(!viewport);
	viewport->scenario = p_scenario;
}

void VisualServerViewport::viewport_attach_canvas(const RID &p_viewport, const RID &p_canvas) {
	Viewport *viewport = viewport_owner.getornull(p_viewport);
	FAIL_IF(!viewport);
	// Attaching again would put the transform and the stacking back to their defaults, so it is
	// refused.
	FAIL_IF(viewport->canvas_map.has(p_canvas));
	VisualServerCanvas::Canvas *canvas = VSG::canvas->canvas_owner.getornull(p_canvas);
	FAIL_IF(!canvas);
	// The link is kept on both sides, here and in canvas_map, and viewport_remove_canvas() has to
	// undo both. _gather_canvases() uses the canvas of each entry without asking whether it
	// exists, so an entry must not outlive its canvas.
	canvas->viewports.insert(p_viewport);
	viewport->canvas_map[p_canvas] = Viewport::CanvasData();
}

void VisualServerViewport::viewport_remove_canvas(const RID &p_viewport, const RID &p_canvas) {
	Viewport *viewport = viewport_owner.getornull(p_viewport);
	FAIL_IF(!viewport);
	// Looked up before the erase, because p_canvas may be the key of the very entry that goes, as
	// when free() calls. Nothing may read it afterwards.
	VisualServerCanvas::Canvas *canvas = VSG::canvas->canvas_owner.getornull(p_canvas);
	FAIL_IF(!canvas);
	viewport->canvas_map.erase(p_canvas);
	canvas->viewports.erase(p_viewport);
}

void VisualServerViewport::viewport_set_canvas_transform(const RID &p_viewport, const RID &p_canvas, const Transform2D &p_offset) {
	Viewport *viewport = viewport_owner.getornull(p_viewport);
	FAIL_IF(!viewport);
	// Without this check the brackets below would add the canvas to the map, while the canvas
	// itself would know nothing of the viewport.
	FAIL_IF(!viewport->canvas_map.has(p_canvas));
	viewport->canvas_map[p_canvas].transform = p_offset;
}

void VisualServerViewport::viewport_set_transparent_background(const RID &p_viewport, bool p_enabled) {
	Viewport *viewport = viewport_owner.getornull(p_viewport);
	FAIL_IF(!viewport);
	VSG::storage->render_target_set_flag(viewport->render_target, RasterizerStorage::RENDER_TARGET_TRANSPARENT, p_enabled);
	viewport->transparent_background = p_enabled;
}

void VisualServerViewport::viewport_set_global_canvas_transform(const RID &p_viewport, const Transform2D &p_transform) {
	Viewport *viewport = viewport_owner.getornull(p_viewport);
	FAIL_IF(!viewport);
	// Stands leftmost in the product of _compose_canvas_transform(), so it acts last, and on each
	// canvas of the viewport.
	viewport->global_canvas_transform = p_transform;
}

void VisualServerViewport::viewport_set_canvas_stacking(const RID &p_viewport, const RID &p_canvas, int p_layer, int p_sublayer) {
	Viewport *viewport = viewport_owner.getornull(p_viewport);
	FAIL_IF(!viewport);
	FAIL_IF(!viewport->canvas_map.has(p_canvas));
	// The layer decides first: layer 1 with sublayer -5 still lies above layer 0 with sublayer 5.
	// _gather_canvases() makes one number of the two for sorting.
	Viewport::CanvasData &data = viewport->canvas_map[p_canvas];
	data.layer = p_layer;
	data.sublayer = p_sublayer;
}

void VisualServerViewport::viewport_set_shadow_atlas_size(const RID &p_viewport, int p_size) {
	Viewport *viewport = viewport_owner.getornull(p_viewport);
	FAIL_IF(!viewport);
	// The copy is for get_shadow_atlas(), which hands out an empty handle at size 0. That is also
	// the size at the start, so views get no atlas until this is called.
	viewport->shadow_atlas_size = p_size;
	VSG::scene_render->shadow_atlas_set_size(viewport->shadow_atlas, p_size);
}

void VisualServerViewport::viewport_set_shadow_atlas_quadrant_subdivision(const RID &p_viewport, int p_quadrant, int p_subdivision) {
	Viewport *viewport = viewport_owner.getornull(p_viewport);
	FAIL_IF(!viewport);
	VSG::scene_render->shadow_atlas_set_quadrant_subdivision(viewport->shadow_atlas, p_quadrant, p_subdivision);
}

void VisualServerViewport::viewport_set_window_rid(const RID &p_viewport, const RID &p_window) {
	Viewport *viewport = viewport_owner.getornull(p_viewport);
	FAIL_IF(!viewport);
	viewport->window_rid = p_window;
}

void VisualServerViewport::viewport_set_msaa(const RID &p_viewport, VisualServer::ViewportMSAA p_msaa) {
	Viewport *viewport = viewport_owner.getornull(p_viewport);
	FAIL_IF(!viewport);
	// Handed on without a copy in the record, as are FXAA, debanding and HDR below.
	VSG::storage->render_target_set_msaa(viewport->render_target, p_msaa);
}

void VisualServerViewport::viewport_set_use_fxaa(const RID &p_viewport, bool p_fxaa) {
	Viewport *viewport = viewport_owner.getornull(p_viewport);
	FAIL_IF(!viewport);
	VSG::storage->render_target_set_use_fxaa(viewport->render_target, p_fxaa);
}

void VisualServerViewport::viewport_set_use_debanding(const RID &p_viewport, bool p_debanding) {
	Viewport *viewport = viewport_owner.getornull(p_viewport);
	FAIL_IF(!viewport);
	VSG::storage->render_target_set_use_debanding(viewport->render_target, p_debanding);
}

void VisualServerViewport::viewport_set_hdr(const RID &p_viewport, bool p_enabled) {
	Viewport *viewport = viewport_owner.getornull(p_viewport);
	FAIL_IF(!viewport);
	VSG::storage->render_target_set_flag(viewport->render_target, RasterizerStorage::RENDER_TARGET_HDR, p_enabled);
}

void VisualServerViewport::viewport_set_usage(const RID &p_viewport, VisualServer::ViewportUsage p_usage) {
	Viewport *viewport = viewport_owner.getornull(p_viewport);
	FAIL_IF(!viewport);
	// A value outside the enumeration is dropped without a report, and the old usage stays.
	if (p_usage < VisualServer::VIEWPORT_USAGE_2D || p_usage > VisualServer::VIEWPORT_USAGE_3D_NO_EFFECTS) {
		return;
	}
	const bool is_2d = p_usage == VisualServer::VIEWPORT_USAGE_2D || p_usage == VisualServer::VIEWPORT_USAGE_2D_NO_SAMPLING;
	RasterizerStorage *storage = VSG::storage;
	// The three flags are written in each call, so none is left over from the usage before. For
	// VIEWPORT_USAGE_3D_NO_EFFECTS they become false, true, false; for
	// VIEWPORT_USAGE_2D_NO_SAMPLING true, true, true; for VIEWPORT_USAGE_3D false, false, false.
	storage->render_target_set_flag(viewport->render_target, RasterizerStorage::RENDER_TARGET_NO_3D, is_2d);
	storage->render_target_set_flag(
			viewport->render_target, RasterizerStorage::RENDER_TARGET_NO_3D_EFFECTS, p_usage != VisualServer::VIEWPORT_USAGE_3D);
	storage->render_target_set_flag(
			viewport->render_target, RasterizerStorage::RENDER_TARGET_NO_SAMPLING, p_usage == VisualServer::VIEWPORT_USAGE_2D_NO_SAMPLING);
	viewport->usage_disables_3d = is_2d;
}

int VisualServerViewport::viewport_get_render_info(const RID &p_viewport, VisualServer::ViewportRenderInfo p_info) {
	FAIL_INDEX_V(p_info, VisualServer::VIEWPORT_RENDER_INFO_MAX, -1);
	const Viewport *viewport = viewport_owner.getornull(p_viewport);
	// _draw_mono() fills these, and they stay as they are while it draws no new picture. An
	// unknown handle gives 0, whereas an index out of range gives -1.
	return viewport ? viewport->render_info[p_info] : 0;
}

void VisualServerViewport::viewport_set_debug_draw(const RID &p_viewport, VisualServer::ViewportDebugDraw p_draw) {
	Viewport *viewport = viewport_owner.getornull(p_viewport);
	FAIL_IF(!viewport);
	viewport->debug_draw = p_draw;
}

void VisualServerViewport::hvk_viewport_set_frame_rate(const RID &p_viewport, bool p_enable, int p_fps) {
	Viewport *viewport = viewport_owner.getornull(p_viewport);
	FAIL_IF(!viewport);
	// While the limit is off, the rate is kept but _is_due() doesn't look at it.
	viewport->frame_rate_limited = p_enable;
	viewport->frame_rate = p_fps;
}

bool VisualServerViewport::free(const RID &p_rid) {
	if (!viewport_owner.owns(p_rid)) {
		return false;
	}
	Viewport *viewport = viewport_owner.getornull(p_rid);
	VSG::storage->free(viewport->render_target);
	VSG::scene_render->free(viewport->shadow_atlas);
	// Ends when the map is empty, and viewport_remove_canvas() erases nothing for a canvas that
	// doesn't exist, so the canvases still attached have to be alive here.
	while (!viewport->canvas_map.empty()) {
		viewport_remove_canvas(p_rid, viewport->canvas_map.back()->key());
	}
	// The list holds the bare pointer, which must be gone before the record is deleted. Other
	// viewports may keep the handle as their parent or in shown, where it is looked up or compared
	// first.
	active_viewports.erase(viewport);
	// The record stays where it is: others may write into it at any time.
	if (viewport->cave_id != NO_CAVE_ID && cave_infos.has(viewport->cave_id)) {
		cave_infos[viewport->cave_id] = Hvk_Cave_Info();
	}
	// This gives up the handle, so that no lookup finds the record any more; the memory from
	// viewport_create() is then released separately.
	viewport_owner.free(p_rid);
	memdelete(viewport);
	return true;
}
