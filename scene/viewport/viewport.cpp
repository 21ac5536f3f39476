/*
 * Keeps a viewport node and its counterpart in the rendering server in step. The constructor
 * creates the counterpart, entering the tree gives it parent, world and canvas and starts drawing,
 * leaving the tree undoes that, and the destructor frees it. Setters store a value here for the
 * getters and pass it on to the server. Changes of size also recompute the stretch transform
 * before `size_changed` is emitted, so listeners find the new state.
 */
#include "scene/viewport/viewport.h"

#include "core/engine/os.h"
#include "core/input/input_event.h"
#include "core/math/truncation.h"
#include "scene/2d/canvas_item.h"
#include "scene/3d/camera.h"
#include "scene/gui/viewport_gui.h"
#include "scene/textures/viewport_texture.h"
#include "scene/tree/scene_string_names.h"
#include "scene/tree/scene_tree.h"
#include "scene/worlds/world.h"
#include "scene/worlds/world_2d.h"

// How many shadows a quadrant holds, indexed by `ShadowAtlasQuadrantSubdiv`. The server gets the
// count, not the enum's number, so a new enum value needs an entry here in the same place.
static constexpr int SHADOW_COUNTS[] = { 0, 1, 4, 16, 64, 256, 1024 };

// The class registry makes viewports, too, to look at their defaults, and may do so without servers.
Viewport::Viewport() : texture(memnew(ViewportTexture)), world_2d(memnew(World2D)), gui(memnew(ViewportGUI(this))) {
	VisualServer *server = VisualServer::get_singleton();
	if (server) {
		viewport = server->viewport_create();
		render_target_texture = server->viewport_get_texture(viewport);
	}
	texture->_bind_to(this);
	canvas_layers.insert(nullptr);

	// Two quadrants for few large shadows, two for more and smaller ones: 4 + 4 + 16 + 64 = 88 in
	// all.
	constexpr ShadowAtlasQuadrantSubdiv subdivisions[] = { SHADOW_ATLAS_QUADRANT_SUBDIV_4, SHADOW_ATLAS_QUADRANT_SUBDIV_4,
		SHADOW_ATLAS_QUADRANT_SUBDIV_16, SHADOW_ATLAS_QUADRANT_SUBDIV_64 };
	for (int i = 0; i < 4; ++i) {
		shadow_atlas_quadrant_subdiv[i] = subdivisions[i];
		if (server) {
			server->viewport_set_shadow_atlas_quadrant_subdivision(viewport, i, SHADOW_COUNTS[subdivisions[i]]);
		}
	}

	// The instance id gives each viewport groups of its own, so that an event reaches the nodes of
	// this one and not those of another.
	const String id = uitos(get_instance_id());
	input_group = "_vp_input" + id;
	unhandled_input_group = "_vp_unhandled_input" + id;
	unhandled_key_input_group = "_vp_unhandled_key_input" + id;
}

Viewport::~Viewport() {
	// Textures are reference-counted and may outlive the viewport; without this they would keep a
	// pointer to freed memory.
	for (ViewportTexture *bound : textures) {
		bound->viewport = nullptr;
	}
	// The server is missing if none was running at construction, and may be gone by now. `gui`
	// exists in either case, so it is deleted outside this block.
	if (VisualServer *server = VisualServer::get_singleton(); server && viewport.is_valid()) {
		if (camera_override.rid.is_valid()) {
			server->free(camera_override.rid);
		}
		server->free(viewport);
	}
	memdelete(gui);
}

void Viewport::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_ENTER_TREE:
			if (is_inside_tree()) {
				_enter_tree();
			}
			break;
		case NOTIFICATION_EXIT_TREE: _exit_tree(); break;
		case NOTIFICATION_READY:
			// Children are ready before their parent, so cameras and listeners further down are
			// already in the tree.
			_choose_listener();
			_choose_camera();
			set_process_internal(true);
			set_physics_process_internal(true);
			break;
		case NOTIFICATION_INTERNAL_PROCESS: gui->step_tooltip(get_process_delta_time()); break;
		case NOTIFICATION_INTERNAL_PHYSICS_PROCESS:
			_show_contacts();
			if (!_picks_during_pause()) {
				_process_picking(false);
			}
			break;
		case NOTIFICATION_WM_MOUSE_EXIT: release_pick_hover(false); break;
		// The release of a held mouse button may go to another window, so no control may keep
		// waiting for it.
		case NOTIFICATION_WM_FOCUS_OUT:
			release_pick_hover(false);
			gui->_drop_mouse_focus();
			break;
	}
}

void Viewport::_enter_tree() {
	VisualServer *server = VisualServer::get_singleton();
	// The nearest viewport above; null for the topmost one.
	parent = get_parent() ? get_parent()->get_viewport() : nullptr;
	if (parent) {
		server->viewport_set_parent_viewport(viewport, parent->viewport);
	}
	server->viewport_set_scenario(viewport, _get_scenario());
	_enter_world_2d();
	add_to_group(SceneStringNames::get_singleton()->_viewports);
	if (get_tree()->is_debugging_collisions_hint()) {
		_begin_showing_contacts();
	}
	// Last, so that drawing starts with scenario and canvas in place.
	server->viewport_set_active(viewport, true);
}

void Viewport::_exit_tree() {
	VisualServer *server = VisualServer::get_singleton();
	gui->_gui_cancel_tooltip();
	_exit_world_2d();
	// An empty RID detaches the world, which may be freed while this node is out of the tree.
	server->viewport_set_scenario(viewport, RID());
	_end_showing_contacts();
	remove_from_group(SceneStringNames::get_singleton()->_viewports);
	server->viewport_set_active(viewport, false);
}

// Goes down through all children but stops at nested viewports, which have canvases of their own.
// The test is on the child and not on the node itself, so the walk can start from a viewport.
static void update_items_below(Node *p_node) {
	if (CanvasItem *item = Object::cast_to<CanvasItem>(p_node)) {
		item->update();
	}
	for (int i = 0; i < p_node->get_child_count(); ++i) {
		Node *child = p_node->get_child(i);
		if (!Object::cast_to<Viewport>(child)) {
			update_items_below(child);
		}
	}
}

void Viewport::update_canvas_items() {
	if (is_inside_tree()) {
		update_items_below(this);
	}
}

Ref<ViewportTexture> Viewport::get_texture() const { return texture; }

void Viewport::set_size(const Vector2 &p_size) {
	// Compared after rounding down: with a size of 640x480, asking for 640.9x480.5 changes nothing
	// and emits nothing.
	if (size != p_size.floor()) {
		size = p_size.floor();
		VisualServer::get_singleton()->viewport_set_size(viewport, truncate_to_int(size.x), truncate_to_int(size.y));
		_update_stretch_transform();
		if (camera) {
			camera->view_changed();
		}
		// Comes last, as listeners may resize or even free the viewport.
		emit_signal("size_changed");
	}
}

void Viewport::set_size_override(bool p_enable, const Vector2 &p_size, const Vector2 &p_margin) {
	if (size_override == p_enable && size_override_size == p_size) {
		return;
	}
	size_override = p_enable;
	// A size that is negative on both axes, such as (-1, -1), keeps the earlier override; one axis
	// of 0 or more is enough to replace it.
	if (p_size.x >= 0 || p_size.y >= 0) {
		size_override_size = p_size;
	}
	size_override_margin = p_margin;
	_update_stretch_transform();
	emit_signal("size_changed");
}

void Viewport::set_size_override_stretch(bool p_enable) {
	if (size_override_stretch != p_enable) {
		size_override_stretch = p_enable;
		_update_stretch_transform();
	}
}

void Viewport::_update_stretch_transform() {
	stretch_transform = Transform2D();
	// A size of 1280x720 with an override of 600x320 and a margin of 20 shows 640x360. The scale
	// is then 2 and the origin (40, 40), so the override's far corner lands on (1240, 680). The
	// test for 0 avoids dividing by it.
	const Vector2 shown = size_override_size + size_override_margin * 2;
	if (size_override_stretch && size_override && shown.x != 0 && shown.y != 0) {
		const Vector2 scale = size / shown;
		stretch_transform.scale(scale);
		stretch_transform.set_origin(scale * size_override_margin);
	}
	// Also when the transform has gone back to the identity, or the canvases would keep the old
	// stretch.
	_send_global_canvas_transform();
}

Rect2 Viewport::get_visible_rect() const {
	const Vector2 seen = size_override ? size_override_size : size;
	// A viewport that has no size yet answers with that of the window. An override is returned as
	// it is, even when it is zero.
	return Rect2(Vector2(), seen == Vector2() && !size_override ? OS::get_singleton()->get_window_size() : seen);
}

void Viewport::set_attach_to_screen_rect(const Rect2 &p_rect) {
	VisualServer::get_singleton()->viewport_attach_to_screen(viewport, p_rect, 0);
	// Kept here too, because mouse positions are converted with it.
	screen_attach_rect = p_rect;
}

void Viewport::set_main_viewport(bool p_enabled) {
	VisualServer::get_singleton()->viewport_set_main_viewport(viewport, p_enabled);
	main_viewport = p_enabled;
}

void Viewport::set_win_rid(const RID &p_window) {
	win_rid = p_window;
	if (VisualServer *server = VisualServer::get_singleton()) {
		server->viewport_set_window_rid(viewport, win_rid);
	}
}

void Viewport::set_transparent_background(bool p_enable) {
	transparent_bg = p_enable;
	VisualServer::get_singleton()->viewport_set_transparent_background(viewport, transparent_bg);
}

void Viewport::set_vflip(bool p_enable) {
	vflip = p_enable;
	VisualServer::get_singleton()->viewport_set_vflip(viewport, vflip);
}

void Viewport::set_clear_mode(ClearMode p_mode) {
	clear_mode = p_mode;
	// The cast goes by number, so both enums have to list their values in the same order. The
	// assertion compares this one at compile time; the setters below do the same with theirs.
	static_assert(int(CLEAR_MODE_ONLY_NEXT_FRAME) == int(VisualServer::VIEWPORT_CLEAR_ONLY_NEXT_FRAME));
	VisualServer::get_singleton()->viewport_set_clear_mode(viewport, VisualServer::ViewportClearMode(clear_mode));
}

void Viewport::set_update_mode(UpdateMode p_mode) {
	update_mode = p_mode;
	static_assert(int(UPDATE_ALWAYS) == int(VisualServer::VIEWPORT_UPDATE_ALWAYS));
	VisualServer::get_singleton()->viewport_set_update_mode(viewport, VisualServer::ViewportUpdateMode(update_mode));
}

void Viewport::set_usage(Usage p_usage) {
	usage = p_usage;
	static_assert(int(USAGE_3D_NO_EFFECTS) == int(VisualServer::VIEWPORT_USAGE_3D_NO_EFFECTS));
	VisualServer::get_singleton()->viewport_set_usage(viewport, VisualServer::ViewportUsage(usage));
}

void Viewport::set_debug_draw(DebugDraw p_debug_draw) {
	debug_draw = p_debug_draw;
	static_assert(int(DEBUG_DRAW_WIREFRAME) == int(VisualServer::VIEWPORT_DEBUG_DRAW_WIREFRAME));
	VisualServer::get_singleton()->viewport_set_debug_draw(viewport, VisualServer::ViewportDebugDraw(debug_draw));
}

void Viewport::set_keep_3d_linear(bool p_keep_3d_linear) {
	keep_3d_linear = p_keep_3d_linear;
	VisualServer::get_singleton()->viewport_set_keep_3d_linear(viewport, keep_3d_linear);
}

void Viewport::set_disable_3d(bool p_disable) {
	disable_3d = p_disable;
	VisualServer::get_singleton()->viewport_set_disable_3d(viewport, disable_3d);
}

void Viewport::set_use_arvr(bool p_use) {
	arvr = p_use;
	VisualServer::get_singleton()->viewport_set_use_arvr(viewport, arvr);
}

void Viewport::set_msaa(MSAA p_msaa) {
	// Accepts 0 to 6; a further mode needs a higher bound.
	FAIL_INDEX(p_msaa, 7);
	if (msaa != p_msaa) {
		msaa = p_msaa;
		static_assert(int(MSAA_EXT_4X) == int(VisualServer::VIEWPORT_MSAA_EXT_4X));
		VisualServer::get_singleton()->viewport_set_msaa(viewport, VisualServer::ViewportMSAA(msaa));
	}
}

void Viewport::set_use_render_direct_to_screen(bool p_enable) {
	// A repeated value isn't sent, here and in the setters below. So the member's initial value
	// has to match the state in which the server creates a viewport.
	if (render_direct_to_screen != p_enable) {
		render_direct_to_screen = p_enable;
		VisualServer::get_singleton()->viewport_set_render_direct_to_screen(viewport, render_direct_to_screen);
	}
}

void Viewport::set_use_fxaa(bool p_enable) {
	if (use_fxaa != p_enable) {
		use_fxaa = p_enable;
		VisualServer::get_singleton()->viewport_set_use_fxaa(viewport, use_fxaa);
	}
}

void Viewport::set_use_debanding(bool p_enable) {
	if (use_debanding != p_enable) {
		use_debanding = p_enable;
		VisualServer::get_singleton()->viewport_set_use_debanding(viewport, use_debanding);
	}
}

void Viewport::set_hdr(bool p_enable) {
	if (hdr != p_enable) {
		hdr = p_enable;
		VisualServer::get_singleton()->viewport_set_hdr(viewport, hdr);
	}
}

void Viewport::set_shadow_atlas_size(int p_size) {
	if (shadow_atlas_size != p_size) {
		shadow_atlas_size = p_size;
		VisualServer::get_singleton()->viewport_set_shadow_atlas_size(viewport, shadow_atlas_size);
	}
}

void Viewport::set_shadow_atlas_quadrant_subdiv(int p_quadrant, ShadowAtlasQuadrantSubdiv p_subdiv) {
	FAIL_INDEX(p_quadrant, 4);
	// Both indices are checked before use, as the second one also reads `SHADOW_COUNTS`.
	FAIL_INDEX(p_subdiv, SHADOW_ATLAS_QUADRANT_SUBDIV_MAX);
	if (shadow_atlas_quadrant_subdiv[p_quadrant] != p_subdiv) {
		shadow_atlas_quadrant_subdiv[p_quadrant] = p_subdiv;
		VisualServer::get_singleton()->viewport_set_shadow_atlas_quadrant_subdivision(viewport, p_quadrant, SHADOW_COUNTS[p_subdiv]);
	}
}

Viewport::ShadowAtlasQuadrantSubdiv Viewport::get_shadow_atlas_quadrant_subdiv(int p_quadrant) const {
	// A quadrant outside 0 to 3 is reported and answered as disabled.
	FAIL_INDEX_V(p_quadrant, 4, SHADOW_ATLAS_QUADRANT_SUBDIV_DISABLED);
	return shadow_atlas_quadrant_subdiv[p_quadrant];
}

int Viewport::get_render_info(RenderInfo p_info) const {
	// Equal counts are needed, as the number is passed on unchanged.
	static_assert(int(RENDER_INFO_MAX) == int(VisualServer::VIEWPORT_RENDER_INFO_MAX));
	return VisualServer::get_singleton()->viewport_get_render_info(viewport, VisualServer::ViewportRenderInfo(p_info));
}
